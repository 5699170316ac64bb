// The form for people, in parentheses. White space may stand anywhere between the signs.
//
//     element   = ( name / attributes / = value )        the attributes and their slashes may be missing
//     value     = number | text | object | array | reference ...
//     object    = { ( attributes ) elements }            attributes: name="value"
//     array     = [ count elements ]
//     reference = \ UID \                               .
//     text      = ( length ) bytes                       letters and digits stand for themselves, others are %20
#include <cstring>
#include <new>

#include "mgcore/Endianizer.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/StringUtils.h"
#include "saveload/HeapReadersPriv.h"

// Enters the next element and stops behind its equals sign, with the tag pushed for EndObject or
// SkipObject to pop. In front of ] or } it gives the end tag and consumes nothing but white space,
// since EndArray or EndObjectBody takes that sign.
SaveLoadErr LoadVerboseTT::BeginObject(const ISLTagSet& tags, const SLTag** tag, const IAttributeList** attributes) {
    m_in.SkipSpace();
    if (m_in.Peek() == ']' || m_in.Peek() == '}') {
        *tag = tags.FindById(kEndTag);
        return kSLDone;
    }
    if (!m_in.Match("(")) return Unexpected();
    char name[256];
    m_in.SkipSpace();
    if (!m_in.ReadToken(name, sizeof name)) return kSLWrongContent;
    const SLTag* found = tags.FindByName(name);
    if (found->id == kEndTag) {
        // Passes over the whole unknown element. Nothing has been pushed for it, so after
        // kSLNotFound the caller can go on with the next element and must not end this one.
        const SaveLoadErr err = SkipToClose();
        return err ? err : kSLNotFound;
    }
    if (SaveLoadErr err = m_open.Push(*found)) return err;
    m_in.SkipSpace();
    if (m_in.Match("/")) {
        m_attributes.Clear();
        if (SaveLoadErr err = m_attributes.Read(m_in, '/', '/')) return err;
        // Read has stopped at the closing slash; this steps over it.
        m_in.Advance();
        // Points to the one list that all elements share. The next element with attributes, or
        // GetAttributes, overwrites it. Without attributes the caller's pointer stays as it was.
        if (attributes) *attributes = &m_attributes;
    }
    if (!m_in.Match(" =")) return kSLDamaged;
    *tag = found;
    return kSLDone;
}

SaveLoadErr LoadVerboseTT::GetAttributes(const IAttributeList** out) {
    m_attributes.Clear();
    if (!m_in.Match(" {")) return Unexpected();
    // Kept for going back, as a parenthesis after the brace can begin the attributes or the first
    // field.
    const LoadContext body = m_in;
    if (m_in.Match(" (")) {
        const SaveLoadErr err = m_attributes.Read(m_in, ')', ')');
        // Reading without an error is not proof enough: a field such as (title="(3)abc") looks
        // like the attribute title. Only a class or a UID shows that these are the object's
        // attributes.
        if (!err && (m_attributes.Has(kClassAttribute) || m_attributes.Has(kUIDAttribute))) {
            m_in.Advance();
        } else {  // the parenthesis begins the first field, not attributes
            m_in = body;
            m_attributes.Clear();
        }
    }
    *out = &m_attributes;
    return kSLDone;
}
// Takes the brace that GetAttributes opened, if it stands here, and succeeds either way. EndObject
// then insists on the parenthesis.
SaveLoadErr LoadVerboseTT::EndObjectBody() {
    m_in.Match(" } ");
    return kSLDone;
}

// Only looks at the sign, so that ReadReferenceUID or GetAttributes still finds it.
SaveLoadErr LoadVerboseTT::IsReference(bool* out) {
    m_in.SkipSpace();
    if (m_in.Peek() != '\\' && m_in.Peek() != '{') return kSLWrongContent;
    *out = m_in.Peek() == '\\';
    return kSLDone;
}
SaveLoadErr LoadVerboseTT::ReadReferenceUID(int32_t* uid) {
    int32_t value;
    if (!m_in.Match(" \\") || !m_in.ReadDecimal(&value) || !m_in.Match("\\")) return kSLWrongContent;
    *uid = value;
    return kSLDone;
}
SaveLoadErr LoadVerboseTT::BeginElements(int32_t* count) {
    return m_in.Match(" [ ") && m_in.ReadDecimal(count) ? kSLDone : kSLWrongContent;
}
SaveLoadErr LoadVerboseTT::EndArray() {
    return m_in.Match(" ]") ? kSLDone : Unexpected();
}

SaveLoadErr LoadVerboseTT::EndObject(const SLTag& tag) {
    // BeginObject opened nothing when it gave the end tag, so there is nothing to close or pop.
    if (tag.id == kEndTag) return kSLDone;
    if (!m_in.Match(" )")) return Unexpected();
    return m_open.Pop(tag);
}
// Expects the element's opening parenthesis to be consumed, and ends behind the matching one. In a
// = (3)abc) the depth goes 1, 2, 1, 0. Parentheses inside a text don't disturb the count, as they
// are written in the % form there.
SaveLoadErr LoadVerboseTT::SkipToClose() {
    for (int depth = 1; depth; m_in.Advance()) {
        if (m_in.IsAtEnd()) return kSLPastEnd;
        depth += (m_in.Peek() == '(') - (m_in.Peek() == ')');
    }
    return kSLDone;
}
SaveLoadErr LoadVerboseTT::SkipObject(const SLTag& tag) {
    // Pops the tag even if the skipping failed, but reports the failure of the skipping first.
    const SaveLoadErr err = SkipToClose(), popped = m_open.Pop(tag);
    return err ? err : popped;
}

SaveLoadErr LoadVerboseTT::ReadBool(bool* out) {
    char text[256];
    m_in.SkipSpace();
    // ReadName, since the element's end may follow without a blank.
    m_in.ReadName(text, sizeof text);
    // Only these two spellings in capitals are accepted, so the first letter is enough to tell
    // them apart below.
    if (std::strcmp(text, "TRUE") != 0 && std::strcmp(text, "FALSE") != 0) return kSLWrongContent;
    *out = text[0] == 'T';
    return kSLDone;
}
SaveLoadErr LoadVerboseTT::ReadFloat32(float* out) {
    uint8_t bytes[4];
    if (SaveLoadErr err = ReadFloatBytes(bytes, sizeof bytes)) return err;
    GetSwappingEndianizer()->Copy32In(bytes, out);
    return kSLDone;
}
SaveLoadErr LoadVerboseTT::ReadColor(uint32_t* out) {
    return m_in.Match(" #") && m_in.ReadHex(out) ? kSLDone : kSLWrongContent;
}

// Also used for the number of items in a list.
SaveLoadErr LoadVerboseTT::ReadDataSize(int32_t* size) {
    int32_t value;
    if (!m_in.Match(" (") || !m_in.ReadDecimal(&value) || !m_in.Match(")") || value < 0) return kSLWrongContent;
    // A byte takes at least one character, and a list item more than one, so a count above the
    // remaining characters can't be right. Refusing it here keeps a damaged count from causing a
    // huge allocation.
    if (size_t(value) > m_in.BytesLeft()) return kSLPastEnd;
    *size = value;
    return kSLDone;
}
// The count is of decoded bytes, not of characters: a%20b has a count of 3.
SaveLoadErr LoadVerboseTT::ReadBytes(int32_t count, void* out) {
    uint8_t* byte = static_cast<uint8_t*>(out);
    for (; count > 0; count--, byte++) {
        const int c = m_in.Peek();
        if (c < 0) return kSLPastEnd;
        if (c == '%') {
            m_in.Advance();
            if (!m_in.ReadHexBytes(byte, 1)) return kSLWrongContent;
        } else {
            // Setting bit 0x20 turns capitals into small letters, so one range covers both. Other
            // characters must come in the % form.
            if (!((c >= '0' && c <= '9') || ((c | 0x20) >= 'a' && (c | 0x20) <= 'z'))) return kSLWrongContent;
            *byte = uint8_t(c);
            m_in.Advance();
        }
    }
    return kSLDone;
}
SaveLoadErr LoadVerboseTT::ReadText(std::string* out) {
    int32_t size;
    if (SaveLoadErr err = ReadDataSize(&size)) return err;
    try {
        out->resize(size_t(size));
    } catch (const std::bad_alloc&) {
        return kSLNoMemory;
    }
    // Decodes straight into the string, so after an error it may hold only the first part of the
    // text.
    return ReadBytes(size, out->data());
}

SaveLoadErr LoadVerboseTT::ReadPStr(PStr out) {
    std::string text;
    if (!m_in.Match(" \"")) return Unexpected();
    if (SaveLoadErr err = ReadText(&text)) return err;
    if (!m_in.Match("\"")) return Unexpected();
    // The length of a PStr is one byte, so a longer text is refused. ReadStr31 cuts its text to 31
    // bytes instead.
    if (text.size() > 255) return kSLWrongContent;
    StdStringToPStr(text, out);
    return kSLDone;
}
SaveLoadErr LoadVerboseTT::ReadStr31(PStr out) {
    std::string text;
    if (SaveLoadErr err = ReadText(&text)) return err;
    if (text.size() > 31) text.resize(31);
    StdStringToPStr(text, out);
    return kSLDone;
}

// True when the value begins like a null. *err tells whether it is one.
bool LoadVerboseTT::ReadNull(SaveLoadErr* err) {
    // A text begins with a parenthesis, so a bracket can only mean a null. Without one, *err is
    // not set and the caller reads a normal value.
    if (!m_in.Match(" [")) return false;
    *err = m_in.Match("NULL]") ? kSLDone : kSLWrongContent;
    return true;
}
SaveLoadErr LoadVerboseTT::ReadLStr(LStrHandle* text) {
    SaveLoadErr err;
    if (!ReadNull(&err)) return ReadLStrData(*this, text);
    // A null in the text also frees the string that the caller's handle held before.
    if (!err) DSDisposeHandleVar(reinterpret_cast<UHandle*>(text));
    return err;
}

SaveLoadErr LoadVerboseTT::ReadPStrList(CPStrHandle* out) {
    SaveLoadErr err;
    *out = nullptr;
    if (ReadNull(&err)) return err;
    int32_t count;
    if ((err = ReadDataSize(&count))) return err;
    // Each item has its own length, so a list of two looks like (2)(1)a(2)bc.
    return ReadShortTexts(count, out, [this](PStr item) {
        std::string text;
        const SaveLoadErr failed = ReadText(&text);
        if (!failed) StdStringToPStr(text, item);
        return failed;
    });
}

SaveLoadErr LoadVerboseTT::ReadPath(Path* path) {
    SaveLoadErr err;
    if (ReadNull(&err)) {
        if (!err) FDestroyPath(path);
        return err;
    }
    std::string text;
    if ((err = ReadText(&text))) return err;
    const std::string notAPath = PStrToStdString(GetNotAPathText());
    // Every string starts with an empty one, so without the first test an empty marker would turn
    // each path into "not a path".
    if (!notAPath.empty() && text.starts_with(notAPath)) {
        *path = FNotAPath(*path);
        return *path ? kSLDone : kSLNoMemory;
    }
    return FTextToPath(text.data(), int32_t(text.size()), path) ? kSLWrongContent : kSLDone;
}
