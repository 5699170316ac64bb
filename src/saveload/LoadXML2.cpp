// The form in XML, of which it uses little: elements with attributes, and plain values as their text.
//
//     element   = <name attributes> value | elements </name>
//     object    = an element with class="..." and uid="..."
//     array     = an element with elements="..." for their count
//     reference = <name uid="..."/>
//     text      = "..." with &lt; &gt; &amp; and %20 for any byte
#include <strings.h>

#include <cstring>
#include <new>

#include "mgcore/MemoryManager.h"
#include "mgcore/StringUtils.h"
#include "saveload/HeapReadersPriv.h"

// Reads one complete tag into m_name, m_attributes, m_closes and m_isEmpty. m_tagRead then says
// that this tag is still waiting to be dealt with, and whoever consumes it clears the flag. It is
// cleared first here, so a damaged tag never counts as waiting.
SaveLoadErr LoadXML2::ReadTag() {
    m_tagRead = false;
    if (!m_in.Match(" <")) return Unexpected();
    m_closes = m_in.Match("/");
    m_isEmpty = false;
    m_in.ReadName(m_name, sizeof m_name);
    m_attributes.Clear();
    if (SaveLoadErr err = m_attributes.Read(m_in, '>', '/')) return err;
    if (m_in.Match("/")) {
        m_isEmpty = true;
        m_in.SkipSpace();
    }
    if (!m_in.Match(">")) return Unexpected();
    m_tagRead = true;
    return kSLDone;
}

// Stops in front of the next tag. Quoted text can't end the search early, since it has &lt; for
// that sign.
SaveLoadErr LoadXML2::SkipText() {
    while (!m_in.IsAtEnd() && m_in.Peek() != '<') m_in.Advance();
    return m_in.IsAtEnd() ? kSLPastEnd : kSLDone;
}

SaveLoadErr LoadXML2::SkipToEndTag(const std::string& name, uint32_t depth) {
    // Each level of elements is one level of recursion. Callers start from the depth of the open
    // elements, so the limit covers both together.
    if (depth > TagStack::kMaxDepth) return kSLDamaged;
    for (;;) {
        if (SaveLoadErr err = SkipText()) return err;
        if (SaveLoadErr err = ReadTag()) return err;
        m_tagRead = false;
        // Nested elements have consumed their own end tags by now, so this one must be the end of
        // the element being skipped. After <a>, the rest <b/><c>1</c></a> passes b, recurses for c
        // and ends at </a>.
        if (m_closes) return name == m_name ? kSLDone : kSLWrongContent;
        if (m_isEmpty) continue;
        // The name is copied because reading the next tag overwrites m_name, and the end tag would
        // then be compared with itself.
        if (SaveLoadErr err = SkipToEndTag(std::string(m_name), depth + 1)) return err;
    }
}

SaveLoadErr LoadXML2::BeginObject(const ISLTagSet& tags, const SLTag** tag, const IAttributeList** attributes) {
    // An empty element has no children, so the end is reported without reading on. Its tag stays
    // waiting for EndObject.
    if (m_tagRead && m_isEmpty) {  // the open element is empty
        *tag = tags.FindById(kEndTag);
        return kSLDone;
    }
    if (SaveLoadErr err = ReadTag()) return err;
    const SLTag* found = m_closes ? tags.FindById(kEndTag) : tags.FindByName(m_name);
    if (!m_closes) {
        if (found->id == kEndTag) {
            // The unknown tag is dealt with. If the flag stayed set after an empty one such as
            // <x/>, the next call would take its parent for empty and end too early.
            m_tagRead = false;
            const SaveLoadErr err = m_isEmpty ? kSLDone : SkipToEndTag(std::string(m_name), m_open.Depth());
            return err ? err : kSLNotFound;
        }
        if (SaveLoadErr err = m_open.Push(*found)) return err;
        if (attributes) *attributes = &m_attributes;
    }
    *tag = found;
    // The tag is still waiting here: an opening one for GetAttributes, IsReference or
    // BeginElements, an end tag for EndObject.
    return kSLDone;
}

// The last tag may not have been consumed yet: the end of the element, when its last child has been read, or its own
// tag when it is empty.
SaveLoadErr LoadXML2::EndObject(const SLTag& tag) {
    // In all other cases the end tag still lies ahead. For <n>5</n>, reading the 5 leaves </n> to
    // be read here.
    if (!m_tagRead || !(m_closes || m_isEmpty)) {
        if (SaveLoadErr err = SkipText()) return err;
        if (SaveLoadErr err = ReadTag()) return err;
        if (!m_closes) return kSLWrongContent;
    }
    if (std::strcmp(m_name, tag.name) != 0) return kSLWrongContent;
    m_tagRead = false;
    m_in.SkipSpace();
    return m_open.Pop(tag);
}
SaveLoadErr LoadXML2::SkipObject(const SLTag& tag) {
    // A waiting tag must be that of the element to be skipped.
    if (m_tagRead && std::strcmp(m_name, tag.name) != 0) return kSLBadArg;
    // An empty element, or one whose end tag has been read, has nothing left to pass over.
    const bool isDone = m_tagRead && (m_isEmpty || m_closes);
    m_tagRead = false;
    const SaveLoadErr err = isDone ? kSLDone : SkipToEndTag(tag.name, m_open.Depth());
    return err ? err : m_open.Pop(tag);
}

SaveLoadErr LoadXML2::GetAttributes(const IAttributeList** out) {
    // BeginObject has read the attributes already. Clearing the flag makes the next BeginObject go
    // on to the first child. For an empty element it stays set, so that BeginObject reports the
    // end and EndObject accepts the tag.
    if (!m_isEmpty) m_tagRead = false;
    *out = &m_attributes;
    return kSLDone;
}
// An object with a body has an end tag of its own, while a reference is a single empty tag.
SaveLoadErr LoadXML2::IsReference(bool* out) {
    *out = m_tagRead && m_isEmpty;
    return kSLDone;
}
SaveLoadErr LoadXML2::ReadReferenceUID(int32_t* uid) {
    if (!m_tagRead) return kSLDamaged;
    return m_isEmpty && !m_attributes.GetInt(kUIDAttribute, uid) ? kSLDone : kSLWrongContent;
}
SaveLoadErr LoadXML2::BeginElements(int32_t* count) {
    // The count comes from the attributes of the waiting tag, so this must run before another tag
    // is read.
    if (m_attributes.GetInt(kElementsAttribute, count)) return kSLWrongContent;
    if (!m_isEmpty) m_tagRead = false;
    return kSLDone;
}

SaveLoadErr LoadXML2::ReadBool(bool* out) {
    BeginValue();
    m_in.SkipSpace();
    char text[256];
    m_in.ReadName(text, sizeof text);
    // Case doesn't matter here, unlike in LoadVerboseTT. The next tag must follow the word at
    // once.
    if (m_in.Peek() != '<' || (strcasecmp(text, "True") != 0 && strcasecmp(text, "False") != 0)) return kSLWrongContent;
    *out = (text[0] | 0x20) == 't';
    return kSLDone;
}
// Numbers of 32 bits have their bytes in the reverse order.
SaveLoadErr LoadXML2::ReadFloat32(float* out) {
    uint8_t bytes[4];
    if (SaveLoadErr err = ReadFloatBytes(bytes, sizeof bytes)) return err;
    // Copied without the Endianizer that LoadVerboseTT uses, so the bytes get into memory in the
    // order of the text.
    std::memcpy(out, bytes, sizeof bytes);
    return kSLDone;
}
SaveLoadErr LoadXML2::ReadColor(uint32_t* out) {
    BeginValue();
    m_in.SkipSpace();
    return m_in.ReadHex(out) ? kSLDone : BadValue();
}

// Decodes up to the closing quote and consumes it. The text a&lt;%20 gives an a, the sign < and a
// blank. A quote inside the text has to be written as %22, since a plain one ends it.
SaveLoadErr LoadXML2::ReadQuoted(std::string* out) {
    out->clear();
    if (!m_in.Match(" \"")) return kSLWrongContent;
    static constexpr struct {
        const char* entity;
        char stands;
    } kEntities[] = {{"&gt;", '>'}, {"&lt;", '<'}, {"&amp;", '&'}};
    try {
        while (!m_in.Match("\"")) {
            const int c = m_in.Peek();
            if (c < 0) return kSLPastEnd;
            uint8_t byte = uint8_t(c);
            if (c == '&') {
                byte = 0;
                for (const auto& one : kEntities) {
                    // Zero means that no entity has matched yet. Without that test &gt;&lt; would
                    // match twice in one pass and lose the first sign.
                    if (!byte && m_in.Match(one.entity)) byte = uint8_t(one.stands);
                }
                if (!byte) return kSLWrongContent;
            } else {
                m_in.Advance();
                if (c == '%' && !m_in.ReadHexBytes(&byte, 1)) return kSLPastEnd;
            }
            *out += char(byte);
        }
        return kSLDone;
    } catch (const std::bad_alloc&) {
        return kSLNoMemory;
    }
}
// The text doesn't state its length, so it is decoded whole and kept in m_text. ReadBytes then
// hands it out, and must be called with exactly this size before another text is read.
SaveLoadErr LoadXML2::ReadDataSize(int32_t* size) {
    if (SaveLoadErr err = ReadQuoted(&m_text)) return err;
    *size = int32_t(m_text.size());
    return kSLDone;
}
SaveLoadErr LoadXML2::ReadBytes(int32_t count, void* out) {
    if (count < 0 || size_t(count) != m_text.size()) return kSLWrongContent;
    std::memcpy(out, m_text.data(), m_text.size());
    // Emptied, so the same text can't be handed out a second time.
    m_text.clear();
    return kSLDone;
}
SaveLoadErr LoadXML2::ReadShortText(PStr out, uint32_t room) {
    BeginValue();
    std::string text;
    if (SaveLoadErr err = ReadQuoted(&text)) return err;
    // A text that is too long is cut to the room and not refused.
    if (text.size() > room) text.resize(room);
    StdStringToPStr(text, out);
    return kSLDone;
}

SaveLoadErr LoadXML2::ReadLStr(LStrHandle* text) {
    BeginValue();
    // A null stands without quotes, so a string whose content is [NULL] is still read as text.
    if (!m_in.Match(" [")) return ReadLStrData(*this, text);
    if (!m_in.Match("NULL]")) return m_in.IsAtEnd() ? kSLPastEnd : kSLWrongContent;
    DSDisposeHandleVar(reinterpret_cast<UHandle*>(text));
    return kSLDone;
}
SaveLoadErr LoadXML2::ReadPStrList(CPStrHandle* out) {
    BeginValue();
    *out = nullptr;
    if (m_in.Match(" [NULL]")) return kSLDone;
    int32_t count;
    if (!m_in.Match(" (") || !m_in.ReadDecimal(&count) || !m_in.Match(")")) return kSLWrongContent;
    // The items are quoted texts, as in (2) "a" "bc". Each is cut to 255 bytes, the most that a
    // length byte can express.
    return ReadShortTexts(count, out, [this](PStr item) { return ReadShortText(item, 255); });
}
SaveLoadErr LoadXML2::ReadPath(Path* path) {
    BeginValue();
    // For paths the null has no brackets. As a path stands in quotes, one that is named NULL is
    // not mistaken for it.
    if (m_in.Match(" NULL")) {
        FDestroyPath(path);
        return kSLDone;
    }
    std::string text;
    if (SaveLoadErr err = ReadQuoted(&text)) return err;
    return ConvertPlatformIndependentTextToPath(path, text.c_str()) ? kSLWrongContent : kSLDone;
}
