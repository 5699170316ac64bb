// The two newer binary forms. Numbers are big-endian.
//
//     tag = 0 u16: 3 bits size code S | 1 bit A | 2 bits kind | 10 bits id + 31, or 1023 when the id follows as i32
//           A = 1: count, and so many pairs of an attribute and its value
//           S = 6: count of the payload's bytes; S = 1 to 4: so many; S = 0 and 7: none, which is false and true
//           the payload
//     count = u8 up to 253 | FF u16 | FE u32
//     attribute = i8 | 80 i16 | 81 i32        value = i16 | 8000 i32
//
// Elements with children end with a tag of their own. In the newest form values of some kinds can stand in a second
// stream at the end, whose length is the last u32, and can be given as the difference to the last of their kind less 1.
#include "mgcore/DebugStream.h"
#include "mgcore/Endianizer.h"
#include "saveload/HeapReadersPriv.h"

template <class T>
static bool Take(LoadContext& in, T* out) {
    const uint8_t* bytes = in.Take(sizeof *out);
    if (!bytes) return false;
    __builtin_memcpy(out, bytes, sizeof *out);
    *out = ReverseBytes(*out);
    return true;
}
template <class Stored, class T>
static bool TakeAs(LoadContext& in, T* out) {
    Stored value;
    if (!Take(in, &value)) return false;
    *out = T(value);
    return true;
}

bool ReadVarCount(LoadContext& in, uint32_t* out) {
    if (!TakeAs<uint8_t>(in, out)) return false;
    if (*out == 0xFF) return TakeAs<uint16_t>(in, out);
    return *out != 0xFE || Take(in, out);
}
bool ReadVarInt8(LoadContext& in, int32_t* out) {
    if (!TakeAs<int8_t>(in, out)) return false;
    if (*out == -128) return TakeAs<int16_t>(in, out);
    return *out != -127 || Take(in, out);
}
static bool ReadVarInt16(LoadContext& in, int32_t* out) {
    if (!TakeAs<int16_t>(in, out)) return false;
    return *out != -32768 || Take(in, out);
}

SaveLoadErr LoadBinary2::ReadAttribute(int32_t* attribute, int32_t* value) {
    return ReadVarInt8(m_in, attribute) && ReadVarInt16(m_in, value) ? kSLDone : kSLPastEnd;
}

SaveLoadErr LoadBinary2::ReadTag() {
    uint16_t header;
    if (!Take(m_in, &header)) return kSLPastEnd;
    const uint8_t sizeCode = uint8_t(header >> 13);
    int32_t id = (header & 1023) - 31;
    if ((header & 1023) == 1023 && !Take(m_in, &id)) return kSLPastEnd;
    m_kind = header >> 10 & 3;
    if (header & 0x1000) {
        uint32_t count;
        if (!ReadVarCount(m_in, &count)) return kSLPastEnd;
        for (; count; count--) {
            int32_t attribute, value;
            if (SaveLoadErr err = ReadAttribute(&attribute, &value)) return err;
            if (SaveLoadErr err = m_attributes.Add(attribute, value)) return err;
        }
    }
    uint32_t size = sizeCode < 5 ? sizeCode : 0;
    if (sizeCode == 5) {
        DbgMsg(kDWarn) << "Bad dataSizeSpec " << DbgFmtHex("0x%08x", uint32_t{sizeCode});
        return kSLDamaged;
    }
    if (sizeCode == 6 && !ReadVarCount(m_in, &size)) return kSLPastEnd;
    m_payload = m_in.Take(size);
    if (!m_payload) return kSLPastEnd;
    m_size = size;
    m_sizeCode = sizeCode;
    m_tagId = id;
    return kSLDone;
}

SaveLoadErr LoadBinary2::GetAttributes(const IAttributeList** out) {
    *out = &m_attributes;
    return kSLDone;
}

// Checks that the element ends here. The closing tag is left for EndObject.
SaveLoadErr LoadBinary2::EndObjectBody() {
    if (m_tagId == kEndTag && ReadTag()) return kSLWrongContent;
    return m_kind == kCloses && m_tagId == m_open.TopId() ? kSLDone : kSLWrongContent;
}

SaveLoadErr LoadBinary2::IsReference(bool* out) {
    if (m_kind != kComplete && m_kind != kOpens) return kSLWrongContent;
    *out = m_kind == kComplete;
    return kSLDone;
}
SaveLoadErr LoadBinary2::ReadReferenceUID(int32_t* uid) {
    return m_kind == kComplete ? m_attributes.GetInt(kUIDAttribute, uid) : kSLWrongContent;
}
SaveLoadErr LoadBinary2::BeginElements(int32_t* count) {
    const SaveLoadErr err = m_attributes.GetInt(kElementsAttribute, count);
    Reset();
    return err;
}

SaveLoadErr LoadBinary2::ReadBool(bool* out) {
    if (m_sizeCode != 0 && m_sizeCode != 7) return kSLWrongContent;
    *out = m_sizeCode == 7;
    return kSLDone;
}
template <class T>
static SaveLoadErr SignExtended(const uint8_t* bytes, uint32_t size, T* out) {
    if (size < 1 || size > sizeof *out) return kSLWrongContent;
    uint64_t value = uint64_t(int64_t{int8_t(bytes[0])});
    for (uint32_t i = 1; i < size; i++) value = value << 8 | bytes[i];
    *out = T(value);
    return kSLDone;
}
SaveLoadErr LoadBinary2::ReadInteger(int32_t* out, uint32_t) {
    return SignExtended(m_payload, m_size, out);
}
SaveLoadErr LoadBinary2::ReadInt64(int64_t* out) {
    return SignExtended(m_payload, m_size, out);
}

SaveLoadErr LoadBinary2::BeginObject(const ISLTagSet& tags, const SLTag** tag, const IAttributeList** attributes) {
    Reset();
    if (SaveLoadErr err = ReadTag()) return err;
    const SLTag* found = tags.FindById(m_kind == kCloses ? kEndTag : m_tagId);
    if (m_kind != kCloses) {
        if (found->id == kEndTag) {
            const SaveLoadErr err = SkipTag(m_open.Depth());
            return err ? err : kSLNotFound;
        }
        if (SaveLoadErr err = m_open.Push(*found)) return err;
        if (attributes) *attributes = &m_attributes;
    }
    *tag = found;
    return kSLDone;
}

SaveLoadErr LoadBinary2::SkipChildren(int32_t id, uint32_t depth) {
    for (;;) {
        if (SaveLoadErr err = ReadTag()) return err;
        if (m_kind == kCloses) {
            if (m_tagId != id) return kSLWrongContent;
            Reset();
            return kSLDone;
        }
        if (SaveLoadErr err = SkipTag(depth + 1)) return err;
    }
}

SaveLoadErr LoadBinary2::SkipTag(uint32_t depth) {
    const int32_t id = m_tagId;
    const uint8_t kind = m_kind;
    Reset();
    if (depth > TagStack::kMaxDepth) return kSLDamaged;
    return kind == kOpens ? SkipChildren(id, depth) : kSLDone;
}

// The current tag is the element's own when nothing of it has been read, or only its end is left. There is none while
// the element's children are being read.
SaveLoadErr LoadBinary2::SkipObject(const SLTag& tag) {
    if (m_tagId != kEndTag && m_tagId != tag.id) return kSLDamaged;
    if (SaveLoadErr err = m_tagId == kEndTag ? SkipChildren(tag.id, m_open.Depth()) : SkipTag(m_open.Depth()))
        return err;
    return m_open.Pop(tag);
}

SaveLoadErr LoadBinary2::EndObject(const SLTag& tag) {
    if (m_tagId != tag.id || (m_kind != kComplete && m_kind != kCloses)) return kSLWrongContent;
    Reset();
    return m_open.Pop(tag);
}

LoadBinary3::LoadBinary3(LoadContext& in, uint32_t flags) : LoadBinary2(in), m_flags(flags) {
    if (!(flags & (kUIDsAside | kRectsAside))) return;
    const uint8_t* bytes = in.CutEnd(sizeof(uint32_t));
    uint32_t size = 0;
    if (bytes) {
        LoadContext length(bytes, sizeof size);
        Take(length, &size);
        bytes = in.CutEnd(size);
    }
    m_sideStreamFound = bytes;
    if (bytes) m_side = LoadContext(bytes, size);
}

int32_t LoadBinary3::Decode(Counter counter, int32_t delta) {
    return int32_t(m_previous[counter] += uint32_t(delta) + 1);
}

SaveLoadErr LoadBinary3::ReadAttribute(int32_t* attribute, int32_t* value) {
    constexpr int32_t kNextUID = -8;  // an attribute without a value
    if (!ReadVarInt8(m_in, attribute)) return kSLPastEnd;
    if (*attribute == kNextUID) {
        *attribute = kUIDAttribute;
        *value = 0;
    } else {
        const bool aside = *attribute == kUIDAttribute && m_flags & kUIDsAside;
        if (!ReadVarInt16(aside ? m_side : m_in, value)) return kSLPastEnd;
    }
    if (*attribute == kUIDAttribute && m_flags & kUIDsAsDeltas)
        *value = Decode(m_kind == kComplete && m_flags & kReferencesCountApart ? kReferences : kUIDs, *value);
    return kSLDone;
}

SaveLoadErr LoadBinary3::ReadTypeID(int32_t* out) {
    if (SaveLoadErr err = LoadBinary2::ReadTypeID(out)) return err;
    if (m_flags & kTypeIDsAsDeltas) *out = Decode(kTypeIDs, *out);
    return kSLDone;
}

SaveLoadErr LoadBinary3::ReadRect(Rect* out) {
    Rect rect;
    if (m_flags & kRectsAside) {
        if (!Take(m_side, &rect.top) || !Take(m_side, &rect.left) || !Take(m_side, &rect.bottom) ||
            !Take(m_side, &rect.right))
            return kSLPastEnd;
    } else if (SaveLoadErr err = LoadBinary2::ReadRect(&rect)) {
        return err;
    }
    if (m_flags & kRectsHaveSizes) {
        rect.bottom = int16_t(rect.top + rect.bottom);
        rect.right = int16_t(rect.left + rect.right);
    }
    *out = rect;
    return kSLDone;
}
