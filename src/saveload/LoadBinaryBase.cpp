/*
 * Turns the payload of the current tag into values, for the binary readers that share this base. A
 * reader's ReadTag leaves m_payload pointing into the stream and m_size at the payload's length;
 * the methods here check that length against the wanted type, then copy the bytes out and reverse
 * numbers from big-endian. Reading doesn't use the payload up, so it stays current until the
 * reader drops the tag, as with Reset. The attribute list holds the number pairs that came with a
 * tag.
 */
#include <cstring>
#include <new>

#include "mgcore/Endianizer.h"
#include "mgcore/MemoryManager.h"
#include "saveload/HeapReadersPriv.h"

// Turns a failed allocation into an error code, as callers work with those. Duplicates are kept,
// and GetInt then finds the first.
SaveLoadErr BinaryAttributeList::Add(int32_t attribute, int32_t value) {
    try {
        m_pairs.push_back({attribute, value});
        return kSLDone;
    } catch (const std::bad_alloc&) {
        return kSLNoMemory;
    }
}
SaveLoadErr BinaryAttributeList::GetInt(int32_t attribute, int32_t* out) const {
    for (const Pair& pair : m_pairs) {
        if (pair.attribute != attribute) continue;
        *out = pair.value;
        return kSLDone;
    }
    return kSLNotFound;
}
// A value that the table lacks gives the same error as a missing attribute.
SaveLoadErr BinaryAttributeList::FindValueTag(int32_t attribute, const SLTag* table, const SLTag** out) const {
    int32_t value;
    if (SaveLoadErr err = GetInt(attribute, &value)) return err;
    const SLTag* tag = FindTag(table, value);
    if (tag->id == kEndTag) return kSLNotFound;
    *out = tag;
    return kSLDone;
}

// kEndTag means that no tag is current; SkipObject and EndObjectBody of LoadBinary2 decide by it.
// The attributes must go too, since LoadBinary2::ReadTag only adds to them.
void LoadBinaryBase::Reset() {
    m_tagId = kEndTag;
    m_attributes.Clear();
    m_size = 0;
}

template <class T>
SaveLoadErr LoadBinaryBase::ReadNumbers(T* out, uint32_t count) {
    // The size must fit exactly: four int16_t need 8 bytes. On a mismatch out stays untouched.
    if (m_size != count * sizeof(T)) return kSLWrongContent;
    for (uint32_t i = 0; i < count; i++) {
        T value;
        // The payload can start at any byte of the stream, so it is copied rather than read
        // through a pointer to T, which could be misaligned.
        std::memcpy(&value, m_payload + i * sizeof value, sizeof value);
        out[i] = ReverseBytes(value);
    }
    return kSLDone;
}
// The template's body stands here, so types that other files read, such as int32_t in LoadBinary,
// are instantiated here.
template SaveLoadErr LoadBinaryBase::ReadNumbers(int64_t*, uint32_t);
template SaveLoadErr LoadBinaryBase::ReadNumbers(int32_t*, uint32_t);
template SaveLoadErr LoadBinaryBase::ReadNumbers(int16_t*, uint32_t);

SaveLoadErr LoadBinaryBase::ReadFloat32(float* out) {
    uint32_t bits;
    // The bytes are reversed as an integer and only then taken as a float: 3F 80 00 00 gives 1.0.
    if (SaveLoadErr err = ReadNumbers(&bits, 1)) return err;
    *out = __builtin_bit_cast(float, bits);
    return kSLDone;
}
SaveLoadErr LoadBinaryBase::ReadFloat64(double* out) {
    uint64_t bits;
    if (SaveLoadErr err = ReadNumbers(&bits, 1)) return err;
    *out = __builtin_bit_cast(double, bits);
    return kSLDone;
}
SaveLoadErr LoadBinaryBase::ReadFloatExt(long double* out) {
    // The endianizer knows the size of the stored form, which needn't be sizeof(long double).
    if (m_size != GetSwappingEndianizer()->ExtendedSize()) return kSLWrongContent;
    GetSwappingEndianizer()->ExtendedIn(m_payload, out);
    return kSLDone;
}
SaveLoadErr LoadBinaryBase::ReadColor(uint32_t* out) {
    return ReadNumbers(out, 1);
}
SaveLoadErr LoadBinaryBase::ReadPattern(uint8_t (&out)[8]) {
    if (m_size != sizeof out) return kSLWrongContent;
    std::memcpy(out, m_payload, sizeof out);
    return kSLDone;
}

// LoadBinary3 may take the last two numbers as height and width, and makes edges of them after
// this call.
SaveLoadErr LoadBinaryBase::ReadRect(Rect* out) {
    int16_t edges[4];
    if (SaveLoadErr err = ReadNumbers(edges, 4)) return err;
    *out = {edges[0], edges[1], edges[2], edges[3]};
    return kSLDone;
}
SaveLoadErr LoadBinaryBase::ReadLongRect(Rect32* out) {
    int32_t edges[4];
    if (SaveLoadErr err = ReadNumbers(edges, 4)) return err;
    *out = {edges[0], edges[1], edges[2], edges[3]};
    return kSLDone;
}
SaveLoadErr LoadBinaryBase::ReadPoint(Point* out) {
    int16_t vh[2];
    if (SaveLoadErr err = ReadNumbers(vh, 2)) return err;
    *out = {vh[0], vh[1]};
    return kSLDone;
}
SaveLoadErr LoadBinaryBase::ReadLongPoint(Point32* out) {
    int32_t vh[2];
    if (SaveLoadErr err = ReadNumbers(vh, 2)) return err;
    *out = {vh[0], vh[1]};
    return kSLDone;
}

// A longer text is cut without an error. out needs room + 1 bytes, and room may be 255 at most, as
// the length is a single byte.
SaveLoadErr LoadBinaryBase::ReadShortText(PStr out, uint32_t room) {
    out[0] = uint8_t(m_size < room ? m_size : room);
    if (out[0]) std::memcpy(out + 1, m_payload, out[0]);
    return kSLDone;
}

// A payload of the single byte 1 stands for the null list.
SaveLoadErr LoadBinaryBase::ReadPStrList(CPStrHandle* out) {
    *out = nullptr;
    // No real list looks like this: a length of 1 needs another byte behind it.
    if (m_size == 1 && m_payload[0] == 1) return kSLDone;
    int32_t count = 0;
    uint32_t at = 0;
    // Walks from length byte to length byte. For 02 41 42 00, at goes 0, 3, 4 and count ends at 2.
    // A last string that is cut off carries at beyond m_size.
    for (; at < m_size; count++) at += 1u + m_payload[at];
    if (at != m_size) return kSLWrongContent;
    *out = reinterpret_cast<CPStrHandle>(DSNewHandle(sizeof count + m_size));
    if (!*out) return kSLNoMemory;
    // The handle holds the count in the machine's own byte order, then the strings as they were
    // stored. An empty payload gives a list with count 0, not null.
    std::memcpy(**out, &count, sizeof count);
    if (m_size) std::memcpy(reinterpret_cast<uint8_t*>(**out) + sizeof count, m_payload, m_size);
    return kSLDone;
}

// An empty payload stands for the null text. So a text of zeros has one byte more than its length says.
SaveLoadErr LoadBinaryBase::ReadLStr(LStrHandle* text) {
    if (!m_size) {
        DSDisposeHandleVar(reinterpret_cast<UHandle*>(text));
        return kSLDone;
    }
    uint32_t zeros = 0;
    while (zeros < m_size && !m_payload[zeros]) zeros++;
    // Three zeros are a text of two, but 00 41 keeps its length of 2.
    const uint32_t length = m_size - (zeros == m_size);
    if (DSSetHandleSizeOrNewHandle(reinterpret_cast<UHandle*>(text), size_t{length} + sizeof(int32_t)))
        return kSLNoMemory;
    (**text)->cnt = int32_t(length);
    std::memcpy((**text)->str, m_payload, length);
    return kSLDone;
}

SaveLoadErr LoadBinaryBase::ReadPath(Path* path) {
    Path read = nullptr;
    // The path must use up the whole payload. The caller's old path is destroyed only after that,
    // so it survives a failure; an empty payload replaces it with null.
    if (m_size && FUnFlattenPathLen(m_payload, &read, int32_t(m_size)) != int32_t(m_size)) {
        FDestroyPath(&read);
        return kSLWrongContent;
    }
    FDestroyPath(path);
    *path = read;
    return kSLDone;
}

SaveLoadErr LoadBinaryBase::ReadDataSize(int32_t* size) {
    *size = int32_t(m_size);
    return kSLDone;
}
SaveLoadErr LoadBinaryBase::ReadBytes(int32_t count, void* out) {
    // The sign is checked first, since -1 would become 4294967295 in the cast. The count is the
    // one that ReadDataSize gives.
    if (count < 0 || uint32_t(count) != m_size) return kSLWrongContent;
    if (m_size) std::memcpy(out, m_payload, m_size);
    return kSLDone;
}
