// The oldest binary form. Numbers are big-endian.
//
//     tag = id (i8 | 80 i16 | 81 i32), count of the payload's bytes (u8 | FF u16 | FE u32), the payload
//     element = a tag with a value as payload | a tag without one, and an object, an array or a reference
//     object = tag -3 with attributes as payload, elements, tag -3 without payload
//     array = tag -4 with an i32 count, elements, tag -4 without payload
//     reference = tag -5 with an i32 UID
//     attributes = pairs of numbers: i8 | 80 u16 | 81 i32
//
// An element that goes on with an object, an array or a reference may have attributes as payload, too.
#include "saveload/HeapReadersPriv.h"

void LoadBinary::Consume() {
    m_tagId = kEndTag;
    m_size = 0;
}

SaveLoadErr LoadBinary::ReadTag() {
    int32_t id;
    uint32_t size;
    if (!ReadVarInt8(m_in, &id) || !ReadVarCount(m_in, &size)) return kSLPastEnd;
    m_payload = m_in.Take(size);
    if (!m_payload) return kSLPastEnd;
    m_tagId = id;
    m_size = size;
    return kSLDone;
}

SaveLoadErr LoadBinary::ParseAttributes() {
    m_attributes.Clear();
    LoadContext in(m_payload, m_size);
    const auto next = [&in] {  // 0 for a number that is cut off
        const uint8_t* first = in.Take(1);
        const uint32_t more = !first ? 0 : *first == 0x80 ? 2 : *first == 0x81 ? 4 : 0;
        if (!more) return first ? int32_t{int8_t(*first)} : 0;
        const uint8_t* bytes = in.Take(more);
        if (!bytes) in.Take(in.BytesLeft());
        uint32_t value = 0;
        for (uint32_t i = 0; bytes && i < more; i++) value = value << 8 | bytes[i];
        return int32_t(value);
    };
    while (!in.IsAtEnd()) {
        const int32_t attribute = next();
        if (SaveLoadErr err = m_attributes.Add(attribute, next())) return err;
    }
    return kSLDone;
}

SaveLoadErr LoadBinary::ReadMarker() {
    if (m_markerRead) return kSLDone;
    if (SaveLoadErr err = ReadTag()) return err;
    m_markerRead = true;
    return kSLDone;
}

SaveLoadErr LoadBinary::GetAttributes(const IAttributeList** out) {
    if (SaveLoadErr err = ReadMarker()) return err;
    if (SaveLoadErr err = ParseAttributes()) return err;
    *out = &m_attributes;
    return kSLDone;
}
SaveLoadErr LoadBinary::EndObjectBody() {
    if (m_tagId != kObjectTag || m_size) return kSLWrongContent;
    Consume();
    return kSLDone;
}

SaveLoadErr LoadBinary::IsReference(bool* out) {
    const bool wasRead = m_markerRead;
    if (SaveLoadErr err = ReadMarker()) return err;
    if (m_tagId != kObjectTag && m_tagId != kReferenceTag) return wasRead ? kSLDamaged : kSLWrongContent;
    *out = m_tagId == kReferenceTag;
    return kSLDone;
}
SaveLoadErr LoadBinary::ReadMarkerNumber(int32_t id, int32_t* out) {
    if (SaveLoadErr err = ReadMarker()) return err;
    if (m_tagId != id) return kSLWrongContent;
    if (SaveLoadErr err = ReadNumbers(out, 1)) return err;
    Consume();
    m_markerRead = false;
    return kSLDone;
}
SaveLoadErr LoadBinary::ReadReferenceUID(int32_t* uid) {
    return ReadMarkerNumber(kReferenceTag, uid);
}
SaveLoadErr LoadBinary::BeginElements(int32_t* count) {
    return ReadMarkerNumber(kArrayTag, count);
}
SaveLoadErr LoadBinary::EndArray() {
    if (SaveLoadErr err = ReadMarker()) return err;
    if (m_tagId != kArrayTag || m_size) return kSLWrongContent;
    Consume();
    m_markerRead = false;
    return kSLDone;
}

SaveLoadErr LoadBinary::ReadBool(bool* out) {
    if (m_size != 1) return kSLWrongContent;
    *out = m_payload[0] != 0;
    return kSLDone;
}
SaveLoadErr LoadBinary::ReadInteger(int32_t* out, uint32_t size) {
    if (m_size != size) return kSLWrongContent;
    if (size == 4) return ReadNumbers(out, 1);
    if (size == 1) *out = int8_t(m_payload[0]);
    if (size == 2) *out = int16_t(m_payload[0] << 8 | m_payload[1]);
    return kSLDone;
}

// Whether the element goes on with a marker. If not, the payload is the element's value, whatever it looks like.
static bool GoesOnWithMarker(LoadContext in) {
    int32_t id;
    uint32_t size;
    return ReadVarInt8(in, &id) && ReadVarCount(in, &size) && size &&
           (id == kObjectTag || id == kArrayTag || id == kReferenceTag);
}

SaveLoadErr LoadBinary::BeginObject(const ISLTagSet& tags, const SLTag** tag, const IAttributeList** attributes) {
    m_markerRead = false;
    if (SaveLoadErr err = ReadTag()) return err;
    if (IsMarker() && !m_size) {
        m_markerRead = true;
        *tag = tags.FindById(kEndTag);
        return kSLDone;
    }
    const SLTag* found = tags.FindById(m_tagId);
    if (found->id == kEndTag) {
        const SaveLoadErr err = SkipTag(m_open.Depth());
        return err ? err : kSLNotFound;
    }
    m_attributes.Clear();
    if (m_size && GoesOnWithMarker(m_in))
        if (SaveLoadErr err = ParseAttributes()) return err;
    if (SaveLoadErr err = m_open.Push(*found)) return err;
    if (attributes) *attributes = &m_attributes;
    *tag = found;
    return kSLDone;
}

// Skips the rest of an object or array.
SaveLoadErr LoadBinary::SkipChildren(uint32_t depth) {
    for (;;) {
        if (SaveLoadErr err = ReadTag()) return err;
        const bool ends = IsMarker() && !m_size;
        if (SaveLoadErr err = ends ? kSLDone : SkipTag(depth + 1)) return err;
        if (ends) return Consume(), kSLDone;
    }
}

// Skips a value, or a marker with its children. An element without a value goes on with a marker, or is an empty text.
SaveLoadErr LoadBinary::SkipTag(uint32_t depth) {
    const bool isMarker = IsMarker(), hasValue = m_size != 0;
    Consume();
    if (depth > TagStack::kMaxDepth) return kSLDamaged;
    if (isMarker) return hasValue ? SkipChildren(depth) : kSLDone;
    if (hasValue || !GoesOnWithMarker(m_in)) return kSLDone;
    if (SaveLoadErr err = ReadTag()) return err;
    return SkipTag(depth + 1);
}

// The current tag is the element's own when nothing of it has been read, or the marker behind that. There is none while
// the element's children are being read.
SaveLoadErr LoadBinary::SkipObject(const SLTag& tag) {
    if (SaveLoadErr err = m_tagId == kEndTag ? SkipChildren(m_open.Depth()) : SkipTag(m_open.Depth())) return err;
    m_markerRead = false;
    return m_open.Pop(tag);
}

SaveLoadErr LoadBinary::EndObject(const SLTag& tag) {
    m_markerRead = false;
    Consume();
    return m_open.Pop(tag);
}
