/*
 * Reads channel values with one library call, straight into the output where the types match and
 * through temporary buffers where they don't. Each kvsLoadBuf decides this when it is built;
 * ReadKVRFLoadBuffers then lines up the targets in channel order, reads, and lets the buffers
 * convert. Texts take their own path through ReadKVRFStrings, which copies them and frees the
 * library's memory.
 */
#include "kvrf/LoadBuffers.h"

#include <algorithm>

#include "execsupp/TextResults.h"
#include "kvrf/KvsNames.h"
#include "kvrf/KvsTypes.h"
#include "mgcore/Numerics.h"
#include "qxrt/Errors.h"

kvsLoadBuf::kvsLoadBuf(uint64_t channel, void* destination, uint64_t count, const TDImpPtr& element, uint32_t type)
    : m_channel(channel), m_destination(destination), m_count(count), m_element(element), m_type(type) {
    const uint32_t stored = type & 0xFFFF;
    const bool room = !element.IsFixedPoint() || element.DataSize() == KVRFDataTypeSize(kKvsFixedPoint);
    // A match needs no buffer. Only the output's code loses the unit bit 0x10, so a stored 10 goes
    // straight into a variable of type 26, while a stored 26 is buffered and converted.
    if (IsKvsFlat(element) && room && (element.TypeCode() & ~0x10u) == stored) return;
    if (element.IsBoolean() && stored == kKvsUInt8) return;
    // Codes above 27 include strings, Booleans, time stamps and fixed-point numbers, which must
    // have matched above, as they aren't converted.
    if (!element.IsNumeric() || !room || !stored || stored > kKvsUnitExtended) ThrowKvsError(kErrKvsWrongType);
    m_buffer.Reset(DSNewPClr(count * KVRFDataTypeSize(type) + 4));
    if (!m_buffer) ThrowKvsError(kErrNoMemory);
}

void kvsLoadBuf::Convert() {
    if (!m_buffer) return;
    const int32_t code = m_element.BasicNumericCode();
    const uint32_t size = m_element.DataSize(), from = KVRFDataTypeSize(m_type);
    const auto stored = static_cast<int32_t>(m_type & 0xFFFF);
    auto* destination = static_cast<uint8_t*>(m_destination);
    // A run needs elements that lie as close as their code says. Otherwise each one is converted
    // on its own, with steps of, say, 2 bytes in the buffer and 8 in the output.
    if (code && size == static_cast<uint32_t>(NumTypeSize(code))) {
        ConvertNumRun(stored, m_buffer.Get(), code, destination, m_count);
    } else {
        const TDImpPtr& type = MapKVSDataTypeToTDR(m_type);
        const uint8_t* source = m_buffer.Get();
        for (uint64_t i = 0; i < m_count; i++, source += from, destination += size) {
            if (code)
                ConvertNum(stored, source, code, destination);
            else
                m_element.ConvertFrom(type, source, destination);
        }
    }
    m_buffer.Reset();
}

KvsRange::KvsRange(const int64_t* offset, const int64_t* count) {
    if ((offset && *offset < 0) || (count && *count < -1)) ThrowKvsError(kErrBadArg);
    if (offset) this->offset = static_cast<uint64_t>(*offset);
    if (count) this->count = *count;
}

uint64_t CountKVRFValues(const KvsRange& range, uint64_t file, uint64_t channel) {
    auto count = static_cast<uint64_t>(range.count);
    // count goes in as the number wanted, with -1 as the largest unsigned value, and comes back as
    // the number to be read.
    KvsObjRawGetCntIM(&count, range.offset, 1, file, channel, 1);
    return count;
}

uint32_t KVRFTypeOfChannel(uint64_t file, uint64_t channel) {
    uint32_t type = 0;
    KvsObjRawGetType(&type, file, channel);
    CheckKVRFDataType(type);
    return type;
}

void ReadKVRFLoadBuffers(uint64_t file, const KvsRange& range, loadBufsVect* buffers) {
    if (buffers->empty()) return;
    // The library fills the places from the first channel with values up to a null, except for texts, and may have more
    // channels than were asked for.
    uint64_t objects = 0;
    KvsFileBufGetObjCnt(&objects, file);
    std::vector<void*> targets;
    targets.reserve(objects + buffers->size() + 1);
    std::vector<std::vector<uint8_t>> unwanted;
    for (uint64_t channel = FirstKvsChannel(file); channel != kKvsNone && channel != buffers->front().Channel();
         channel = NextKvsChannel(file, channel)) {
        // Channels before the first wanted one still need a place, or their values would land in
        // the wrong targets. Those without values or with texts take none.
        const uint64_t count = CountKVRFValues(range, file, channel);
        const uint32_t type = count ? KVRFTypeOfChannel(file, channel) : uint32_t{kKvsString};
        if (type == kKvsString) continue;
        if (count > INT32_MAX) ThrowKvsError(kErrBadArg);
        // The inner vectors keep their memory when the outer one grows, so these pointers stay
        // valid for the read.
        targets.push_back(unwanted.emplace_back(count * KVRFDataTypeSize(type)).data());
    }
    for (const kvsLoadBuf& buffer : *buffers) targets.push_back(buffer.Target());
    // New places are null. With 5 objects and 3 targets there are 6 places, the last 3 null; at
    // least one null ends the list.
    targets.resize(std::max<uint64_t>(objects, targets.size()) + 1);
    KvsFileBufReadMulti(targets.data(), 0, range.offset, range.count, file);
    for (kvsLoadBuf& buffer : *buffers) buffer.Convert();
    buffers->clear();
}

void ReadKVRFStrings(uint64_t file, uint64_t channel, uint64_t offset, uint64_t count, void* destination,
                     const TDImpPtr& element) {
    if (!element.IsString()) ThrowKvsError(kErrKvsWrongType);
    KvsMemHolder<char*> texts;
    KvsMemHolder<uint32_t> lengths;
    uint64_t delivered = count;
    KvsObjRawGetString64A(&texts, &lengths, offset, &delivered, file, channel, 1);
    if (!texts.Get() || !lengths.Get()) return;
    auto* const strings = static_cast<LStrHandle*>(destination);
    MgErr err = kErrNone;
    // The first error ends the copying but not the loop, which still has to free the remaining
    // texts.
    for (uint64_t i = 0; i < delivered; i++) {
        char*& text = texts.Get()[i];
        if (!err && i < count && text) {
            if (lengths.Get()[i] > INT32_MAX - 4)
                err = kErrNoMemory;
            else
                err = SetText(strings + i, {text, lengths.Get()[i]});
        }
        if (text) KvsMemFree.Status(reinterpret_cast<void**>(&text));
    }
    CheckKvs(err);
}

void UpdateKVRFEndOfData(bool* atEnd, const KvsRange& range, uint64_t file, uint64_t channel) {
    // A caller can pass the same flag for several channels: once false, it stays false. Offset 90
    // and count 10 reach the end of 100 values, but not of 120.
    if (!*atEnd || range.count == -1) return;
    uint64_t total = kKvsNone;
    KvsObjRawGetCntAll(&total, file, channel);
    *atEnd = range.offset + static_cast<uint64_t>(range.count) >= total;
}
