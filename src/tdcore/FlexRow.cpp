/*
 * Converts rows between an element's layout in memory and its packed flex form. The constructor
 * walks the element type once and turns its scalar parts into a list of leaves, with an offset for
 * both forms. Write and Read then move the rows leaf by leaf, or copy them in one piece when both
 * forms agree. Callers have to ask IsFlat first, because a type that does not fit, or an empty
 * cluster, leaves the list empty.
 */
#include "tdcore/FlexRow.h"

#include <algorithm>
#include <cstring>

#include "tdcore/TDCluster.h"
#include "tdcore/TDNumeric.h"

namespace {

// The data of one field, in a row of elements.
struct Column {
    const uint8_t* from;
    int64_t fromStep;
    uint8_t* to;
    int64_t toStep;
};
// With the size as a template argument memcpy has a constant length and can become one load and
// store. It also copes with fields that are not aligned in flex data.
template <size_t size>
void MoveValues(Column at, int64_t count) {
    for (; count > 0; count--, at.from += at.fromStep, at.to += at.toStep) std::memcpy(at.to, at.from, size);
}
void Move(const Column& column, int64_t count, uint8_t size) {
    switch (size) {
        case 1: return MoveValues<1>(column, count);
        case 2: return MoveValues<2>(column, count);
        case 4: return MoveValues<4>(column, count);
        case 8: return MoveValues<8>(column, count);
        default: return MoveValues<16>(column, count);
    }
}
void MoveBooleans(Column at, int64_t count, uint8_t trueByte) {
    for (; count > 0; count--, at.from += at.fromStep, at.to += at.toStep) *at.to = *at.from ? trueByte : 0;
}

// Writes each byte with a zero behind it. trueByte: replaces true Booleans.
void WritePadded(Column at, int64_t count, uint8_t trueByte) {
    for (; count > 0; count--, at.from += at.fromStep, at.to += at.toStep) {
        // With the low byte first in memory, the number 7 becomes the bytes 07 00 and a true
        // Boolean FF 00.
        const uint16_t value = trueByte && *at.from ? trueByte : *at.from;
        std::memcpy(at.to, &value, sizeof value);
    }
}

constexpr int64_t kBlock = 256;  // so many elements fit into the cache while they are moved field by field

}  // namespace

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
    // With 4-byte alignment, a cluster of a uint8 and an int32 has the memory offsets 0 and 4 and
    // a stride of 8. Its flex offsets are 0 and 2, and its flex size is 6.
    const bool isPadded = size == 1 && inCluster;
    // 64 leaves of at most 16 bytes make 1024 bytes, so the flex offset fits into 16 bits.
    m_leaves[m_count++] = {static_cast<uint32_t>(offset), static_cast<uint16_t>(m_size), size, isBoolean, isPadded};
    m_size += size + isPadded;
    return true;
}

void FlexRow::Write(const uint8_t* elements, int64_t stride, int64_t count, uint8_t* out) const {
    if (IsPlain() && stride == m_stride) {
        std::memcpy(out, elements, static_cast<size_t>(count * stride));
        return;
    }
    // 600 rows are moved as 256, 256 and 88; then count drops below zero and ends the loop.
    for (; count > 0; count -= kBlock, elements += kBlock * stride, out += kBlock * m_size)
        for (int l = 0; l < m_count; l++) {
            const Leaf& leaf = m_leaves[l];
            const int64_t rows = std::min(count, kBlock);
            const Column column{elements + leaf.offset, stride, out + leaf.flexOffset, m_size};
            if (leaf.isPadded)
                WritePadded(column, rows, leaf.isBoolean ? 0xFF : 0);
            else if (leaf.isBoolean)
                MoveBooleans(column, rows, 0xFF);
            else
                Move(column, rows, leaf.size);
        }
}

void FlexRow::Read(const uint8_t* in, uint8_t* elements, int64_t count) const {
    if (IsPlain()) {
        std::memcpy(elements, in, static_cast<size_t>(count * m_stride));
        return;
    }
    for (; count > 0; count -= kBlock, elements += kBlock * m_stride, in += kBlock * m_size)
        for (int l = 0; l < m_count; l++) {
            const Leaf& leaf = m_leaves[l];
            const Column column{in + leaf.flexOffset, m_size, elements + leaf.offset, m_stride};
            // The zero byte behind a padded leaf needs no step of its own, since the column
            // advances by a whole flex element. Any nonzero Boolean byte becomes 1 in memory.
            if (leaf.isBoolean)
                MoveBooleans(column, std::min(count, kBlock), 1);
            else
                Move(column, std::min(count, kBlock), leaf.size);
        }
}
