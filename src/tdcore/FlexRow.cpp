#include "tdcore/FlexRow.h"

#include <cstring>

#include "tdcore/TDCluster.h"
#include "tdcore/TDNumeric.h"

FlexRow::FlexRow(const TDImpPtr& element) : m_stride(element.DataSize()) {
    if (!Add(element, 0, false)) m_count = 0;
}

bool FlexRow::Add(const TDImpPtr& type, size_t offset, bool inCluster) {
    if (type.IsCluster()) {
        for (uint32_t i = 0; i < type.NumElts(); i++)
            if (!Add(GetEltTDR(type, i), offset + type.EltOffset(i), true)) return false;
        return true;
    }
    const uint16_t code = PlainNumericCode(type.TypeCode());
    const bool isNumber = code >= kTCInt8 && code <= kTCComplex128 && code != kTCFloatExt;
    const bool isBoolean = code == kTCBoolean;
    if (m_count == kMostLeaves || !(isNumber || isBoolean || type.IsTimestamp())) return false;
    const auto size = static_cast<uint8_t>(type.DataSize());
    m_leaves[m_count++] = {static_cast<uint32_t>(offset), size, isBoolean, size == 1 && inCluster};
    m_size += size + m_leaves[m_count - 1].isPadded;
    return true;
}

void FlexRow::Write(const uint8_t* elements, int64_t stride, int64_t count, uint8_t* out) const {
    if (IsPlain() && stride == m_stride) {
        std::memcpy(out, elements, static_cast<size_t>(count * stride));
        return;
    }
    for (int64_t i = 0; i < count; i++, elements += stride)
        for (int l = 0; l < m_count; l++) {
            const Leaf& leaf = m_leaves[l];
            const uint8_t* from = elements + leaf.offset;
            switch (leaf.size) {
                case 1: *out = leaf.isBoolean && *from ? 0xFF : *from; break;
                case 2: std::memcpy(out, from, 2); break;
                case 4: std::memcpy(out, from, 4); break;
                case 8: std::memcpy(out, from, 8); break;
                default: std::memcpy(out, from, 16);
            }
            out += leaf.size;
            if (leaf.isPadded) *out++ = 0;
        }
}

void FlexRow::Read(const uint8_t* in, uint8_t* elements, int64_t count) const {
    if (IsPlain()) {
        std::memcpy(elements, in, static_cast<size_t>(count * m_stride));
        return;
    }
    for (int64_t i = 0; i < count; i++, elements += m_stride)
        for (int l = 0; l < m_count; l++) {
            const Leaf& leaf = m_leaves[l];
            uint8_t* to = elements + leaf.offset;
            switch (leaf.size) {
                case 1: *to = leaf.isBoolean ? *in != 0 : *in; break;
                case 2: std::memcpy(to, in, 2); break;
                case 4: std::memcpy(to, in, 4); break;
                case 8: std::memcpy(to, in, 8); break;
                default: std::memcpy(to, in, 16);
            }
            in += leaf.size + leaf.isPadded;
        }
}
