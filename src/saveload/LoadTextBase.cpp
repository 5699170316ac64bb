/*
 * Reads attribute lists and the values that both text forms write alike: integers, floating-point
 * numbers, patterns, rectangles and points. A reader that touches the text itself calls BeginValue
 * first; the others go through such a reader. Results are error codes, where kSLDone counts as
 * zero, so errors are passed on with a plain test. Composite values are gathered in locals and
 * stored only when they are complete.
 */
#include <cstdlib>
#include <cstring>
#include <new>

#include "mgcore/Endianizer.h"
#include "saveload/HeapReadersPriv.h"

// The first pair with the name wins if it occurs twice. An attribute without a name is never
// found. The result points into the list, so it holds only until the list changes.
const TextAttributeList::Pair* TextAttributeList::Find(int32_t attribute) const {
    const char* name = AttributeTag(attribute)->name;
    for (const Pair& pair : m_pairs) {
        if (name && pair.name == name) return &pair;
    }
    return nullptr;
}
// Leaves *out alone when the attribute is missing. The number ends at the first character that
// isn't a digit, so "12ab" gives 12.
SaveLoadErr TextAttributeList::GetInt(int32_t attribute, int32_t* out) const {
    const Pair* pair = Find(attribute);
    if (!pair) return kSLNotFound;
    *out = int32_t(std::strtol(pair->value.c_str(), nullptr, 10));
    return kSLDone;
}
SaveLoadErr TextAttributeList::FindValueTag(int32_t attribute, const SLTag* table, const SLTag** out) const {
    const Pair* pair = Find(attribute);
    // A missing attribute is mapped to the end tag, so that it and an unknown value both end in
    // kSLNotFound.
    const SLTag* tag = pair ? FindTag(table, pair->value.c_str()) : &kEndOfTags;
    if (tag->id == kEndTag) return kSLNotFound;
    *out = tag;
    return kSLDone;
}

// Adds to the pairs already there, so callers clear the list first. It halts in front of the stop
// sign and leaves it to the caller. There are two stop signs because a tag in XML may end with >
// or with />.
SaveLoadErr TextAttributeList::Read(LoadContext& in, char stop, char otherStop) {
    for (;;) {
        in.SkipSpace();
        if (in.IsAtEnd()) return kSLPastEnd;
        if (in.Peek() == stop || in.Peek() == otherStop) return kSLDone;
        char name[256], value[256];
        in.ReadName(name, sizeof name);
        if (!in.Match(" = \"")) return kSLUnexpected;
        uint32_t length = 0;
        for (; !in.IsAtEnd() && in.Peek() != '"'; in.Advance()) {
            // A longer value is cut to 255 characters but still read up to its closing quote, so
            // the next attribute is found.
            if (length < sizeof value - 1) value[length++] = char(in.Peek());
        }
        if (in.IsAtEnd()) return kSLPastEnd;
        in.Advance();
        try {
            // The buffer has no closing null, hence the explicit length.
            m_pairs.push_back({name, {value, length}});
        } catch (const std::bad_alloc&) {
            return kSLNoMemory;
        }
    }
}

bool LoadTextBase::AtEnd() const {
    // Works on a copy, so asking doesn't move the reading position.
    LoadContext rest = m_in;
    rest.SkipSpace();
    return rest.IsAtEnd();
}
bool LoadTextBase::GetPosition(int32_t* line, int32_t* column) const {
    m_in.GetLineAndColumn(line, column);
    return true;
}

SaveLoadErr LoadTextBase::ReadTypeID(int32_t* out) {
    BeginValue();
    int32_t value;
    if (!m_in.Match(" TypeID(") || !m_in.ReadDecimal(&value) || !m_in.Match(")")) return kSLWrongContent;
    *out = value;
    return kSLDone;
}
SaveLoadErr LoadTextBase::ReadInt64(int64_t* out) {
    BeginValue();
    m_in.SkipSpace();
    return m_in.ReadDecimal(out) ? kSLDone : kSLWrongContent;
}
// Reads 64 bits and keeps the lower 32, so an unsigned 4294967295 arrives as -1 instead of
// failing. The width that the caller passes has no meaning in text.
SaveLoadErr LoadTextBase::ReadInteger(int32_t* out, uint32_t) {
    int64_t value;
    if (SaveLoadErr err = ReadInt64(&value)) return err;
    *out = int32_t(value);
    return kSLDone;
}

// Reads a number that stands there twice: first for people, then as the bytes that count.
SaveLoadErr LoadTextBase::ReadFloatBytes(uint8_t* out, size_t size) {
    BeginValue();
    // The readable number is passed over and dropped. Only the hexadecimal bytes count, two digits
    // each, so a double has 16 digits after the %x.
    char readable[2];
    m_in.SkipSpace();
    if (!m_in.ReadToken(readable, sizeof readable)) return kSLWrongContent;
    return m_in.Match(" (%x") && m_in.ReadHexBytes(out, size) && m_in.Match(")") ? kSLDone : kSLWrongContent;
}
SaveLoadErr LoadTextBase::ReadFloat64(double* out) {
    uint8_t bytes[8];
    if (SaveLoadErr err = ReadFloatBytes(bytes, sizeof bytes)) return err;
    GetSwappingEndianizer()->Copy64In(bytes, out);
    return kSLDone;
}
SaveLoadErr LoadTextBase::ReadFloatExt(long double* out) {
    uint8_t bytes[16];
    if (SaveLoadErr err = ReadFloatBytes(bytes, sizeof bytes)) return err;
    GetSwappingEndianizer()->ExtendedIn(bytes, out);
    return kSLDone;
}

SaveLoadErr LoadTextBase::ReadPattern(uint8_t (&out)[8]) {
    BeginValue();
    if (!m_in.Match(" DPat{")) return kSLWrongContent;
    // Eight decimal numbers, each cut to its low byte. They reach the caller only after the
    // closing brace has been found.
    uint8_t bytes[8];
    for (uint8_t& byte : bytes) {
        int32_t value;
        m_in.SkipSpace();
        if (!m_in.ReadDecimal(&value)) return kSLWrongContent;
        byte = uint8_t(value);
    }
    if (!m_in.Match(" }")) return kSLWrongContent;
    std::memcpy(out, bytes, sizeof bytes);
    return kSLDone;
}

SaveLoadErr LoadTextBase::ReadCoordinates(const char* before, int32_t* out, uint32_t count) {
    BeginValue();
    return m_in.ReadNumbers(before, out, count) ? kSLDone : BadValue();
}
// The edges keep their order from the text and are narrowed to 16 bits.
SaveLoadErr LoadTextBase::ReadRect(Rect* out) {
    int32_t edges[4];
    if (SaveLoadErr err = ReadCoordinates(" (", edges, 4)) return err;
    *out = {int16_t(edges[0]), int16_t(edges[1]), int16_t(edges[2]), int16_t(edges[3])};
    return kSLDone;
}
// Long rectangles have left before top, and right before bottom.
SaveLoadErr LoadTextBase::ReadLongRect(Rect32* out) {
    int32_t edges[4];
    // The numbers 10 20 110 70 become top 20, left 10, bottom 70 and right 110.
    if (SaveLoadErr err = ReadCoordinates("(", edges, 4)) return err;
    *out = {edges[1], edges[0], edges[3], edges[2]};
    return kSLDone;
}
// The text has the horizontal value first and the struct the vertical one: 30 40 is stored as 40,
// 30.
SaveLoadErr LoadTextBase::ReadPoint(Point* out) {
    int32_t hv[2];
    if (SaveLoadErr err = ReadCoordinates(" (", hv, 2)) return err;
    *out = {int16_t(hv[1]), int16_t(hv[0])};
    return kSLDone;
}
SaveLoadErr LoadTextBase::ReadLongPoint(Point32* out) {
    int32_t hv[2];
    if (SaveLoadErr err = ReadCoordinates(" (", hv, 2)) return err;
    *out = {hv[1], hv[0]};
    return kSLDone;
}
