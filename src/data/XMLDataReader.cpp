/*
 * Reads values from XML text into memory, led by the type of the receiving data rather than by the
 * text. A reader first takes out comments, then moves a cursor through the text. ReadData is the
 * entry for a value: it tries a short way for plain numbers, and otherwise opens the element and
 * lets ReadBody choose a method by type; containers call ReadData again for their elements. A
 * failure is kept in m_error, which stops the tag methods, so callers can often go on without
 * testing it. Positions are offsets, because reading an old waveform changes the text.
 */
#include "data/XMLDataReader.h"

#include <algorithm>
#include <charconv>
#include <cstring>
#include <iterator>

#include "InterfaceToData/ArrayInterface.h"
#include "UDClass/UDClassXML.h"
#include "data/ArrayRoutines.h"
#include "data/MeasurementData.h"
#include "data/PlainTypes.h"
#include "data/SavedNumbers.h"
#include "data/XMLDataFormat.h"
#include "data/XMLDataWriter.h"
#include "mgcore/ATime128.h"
#include "mgcore/DebugStream.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/Numerics.h"
#include "mgcore/QXExcept.h"
#include "qxrt/Paths.h"
#include "qxrt/Strings.h"
#include "qxrt/TypedData.h"
#include "tdcore/Above.h"
#include "tdcore/QXData.h"
#include "tdcore/QXDataPtr.h"
#include "tdcore/TDArray.h"
#include "tdcore/TDAttributes.h"
#include "tdcore/TDCluster.h"
#include "tdcore/TDCollection.h"
#include "tdcore/TDMeasureData.h"
#include "tdcore/TDOMIdKinds.h"
#include "tdcore/TDOMIdRefnum.h"
#include "tdcore/TDRefnumImp.h"
#include "tdcore/TDStringBaseImp.h"
#include "typedesc/DSTM.h"
#include "vi/VI.h"

using std::string_view;

namespace {

constexpr size_t kLeastElement = 16;  // the length of the shortest possible value

// The group of a type. An element can be read into values of any type in its group.
uint16_t Group(uint16_t code) {
    // Unsigned integers and enums fall into the group of the signed integer of the same size, so a
    // U16 element can be read into an I16 or a 16-bit enum, but not into an I32. The subtraction
    // relies on the codes of each family following one another in order of size.
    if (code >= kTCUnitFloat32 && code <= kTCUnitComplexExt) return code & 15;
    if (code >= kTCEnumUInt8 && code <= kTCEnumUInt32) return static_cast<uint16_t>(code - kTCEnumUInt8 + kTCInt8);
    if (code >= kTCUInt8 && code <= kTCUInt64) return static_cast<uint16_t>(code - kTCUInt8 + kTCInt8);
    return code == kTCPict || code == kTCTag ? uint16_t{kTCString} : code;
}

bool IsNumber(uint16_t code) {
    return (code >= kTCInt8 && code <= kTCComplexExt) || (code >= kTCUnitFloat32 && code <= kTCUnitComplexExt);
}

// Keeps a null pointer null. Null data means that nothing is stored and a null prototype that
// there is none, and a plain addition would turn both into wrong addresses.
template <class Pointer>
Pointer Behind(Pointer data, size_t offset) {
    using Byte = std::conditional_t<std::is_const_v<std::remove_pointer_t<Pointer>>, const uint8_t, uint8_t>;
    return data ? static_cast<Byte*>(data) + offset : nullptr;
}

// Removing comments. The text before and behind a comment may together form the beginning of another comment.
constexpr string_view kOpen = "<!--", kClose = "-->";
size_t FindComment(string_view text) {  // the position of the first comment, or the end of the text
    // Searches for the second character, which is much rarer than the first one.
    size_t at = text.find('!');
    while (at != string_view::npos && (!at || text.substr(at - 1, kOpen.size()) != kOpen)) at = text.find('!', at + 1);
    // The search stops at the second character of the opening, so the comment begins one before
    // it: in "a!" with the opening's first character in place of the a, the mark is at 1 and the
    // result is 0.
    return at == string_view::npos ? text.size() : at - 1;
}
// Copies byte by byte and looks at the end of the copy, not of the source. So an opening is also
// found if its first two characters stand before a removed comment and its two dashes behind it.
MgErr CopyWithoutComments(string_view text, size_t at, std::string* copy) {
    copy->assign(text.substr(0, at));
    while (at < text.size()) {
        copy->push_back(text[at++]);
        if (copy->back() != '-' || !string_view(*copy).ends_with(kOpen)) continue;
        copy->resize(copy->size() - kOpen.size());
        // The last bytes of "<!--" may also be the first ones of "-->".
        const string_view rest = text.substr(at);
        const size_t close = rest.find(kClose);
        if (rest.starts_with('>')) at += 1;
        else if (rest.starts_with("->")) at += 2;
        else if (close == string_view::npos) return kErrXMLNoEndTag;
        else at += close + kClose.size();
    }
    return kErrNone;
}

// Removes comments between values, but not within them: pictures contain any bytes, which may look like a comment.
MgErr CopyWithoutCommentsBetweenValues(string_view text, std::string* copy) {
    // Each round copies up to the next comment or, if a value begins before that comment, up to
    // the value's end tag. With a value at 10, a comment sign at 17 and the end tag at 30, it
    // copies up to 30. The comment at 17 is then behind the position, so the next round searches
    // for another one from 30 on.
    size_t comment = 0;
    for (size_t at = 0, next; at < text.size(); at = next) {
        if (comment < at || !at) comment = std::min(text.find(kOpen, at), text.size());
        const size_t value = text.substr(at, comment - at).find("<Val>");
        next = value == string_view::npos ? comment : std::min(text.find("</Val>", at + value), text.size());
        copy->append(text.substr(at, next - at));
        if (next != comment || comment == text.size()) continue;
        next = text.find(kClose, comment + 2);  // "<!-->" is a complete comment
        if (next == string_view::npos) return kErrXMLNoEndTag;
        next += kClose.size();
    }
    return kErrNone;
}
bool HoldsPictures(const TDImpPtr& type) {
    return type.Traverse([](const TDImpPtr& node) { return int32_t{node.IsPict()}; },
                         [](const TDImpPtr&) { return true; });
}

// Sets the error on success too, which would wipe out an earlier one, so it must only be called
// while there is none. The handle is resized, or made if there isn't one, for a length of four
// bytes and the characters without a closing zero: five characters take nine bytes.
void StoreLongString(string_view text, MgErr* err, LStrHandle* value) {
    if ((*err = DSSetHandleSizeOrNewHandle(reinterpret_cast<UHandle*>(value), sizeof(int32_t) + text.size()))) return;
    (**value)->cnt = static_cast<int32_t>(text.size());
    text.copy(reinterpret_cast<char*>((**value)->str), text.size());
}

}  // namespace

// The name is matched exactly, without slashes or brackets. The result points into the constant
// table, so it stays valid when the reader's text changes.
const XMLElementName* FindXMLElementName(string_view name) {
    // A table of names by their length and some of their characters. Names in the same place are compared one by one.
    static const auto kTable = [] {
        // Entries are numbered from 1, so that 0 can end a chain: first holds the start of the
        // chain for a slot, and next the entry that follows in it. The numbers are bytes, which
        // limits the table to 255 names.
        struct { uint8_t first[256] = {}, next[std::size(kXMLElementNames) + 1] = {}; } table;
        // Goes backwards, because each entry is put in front of its chain, which then has the
        // order of the table. For "I8" the slot is 2 * 37 + 73 * 5 + 56 + 56 * 11 = 1111, which as
        // a byte is 87. The lookup below must use the same formula.
        for (size_t i = std::size(kXMLElementNames); i; i--) {
            const string_view known = kXMLElementNames[i - 1].Name();
            uint8_t& slot = table.first[static_cast<uint8_t>(known.size() * 37 + known[0] * 5 + known.back() +
                                                             known[known.size() / 2] * 11)];
            table.next[i] = slot;
            slot = static_cast<uint8_t>(i);
        }
        return table;
    }();
    // An empty name has no first or last character for the formula.
    if (name.empty()) return nullptr;
    for (size_t i = kTable.first[static_cast<uint8_t>(name.size() * 37 + name[0] * 5 + name.back() +
                                                      name[name.size() / 2] * 11)];
         i; i = kTable.next[i])
        if (kXMLElementNames[i - 1].Name() == name) return &kXMLElementNames[i - 1];
    return nullptr;
}

// Replaces "&lt;", "&gt;" and "&amp;", the only entities that are used. The resulting characters aren't decoded again.
std::string DecodeXMLEntities(string_view text) {
    std::string result;
    result.reserve(text.size());
    for (;;) {
        const size_t mark = text.find('&');
        result.append(text.substr(0, mark));
        if (mark == string_view::npos) return result;
        text.remove_prefix(mark);
        // The lone ampersand has to be last, since it would match before the others. It also lets
        // an unknown entity pass unchanged, and makes sure that every round removes something from
        // the text. "&amp;lt;" becomes "&lt;" and isn't decoded further, because the search goes
        // on behind the replaced entity.
        const struct {
            string_view entity;
            char character;
        } kEntities[] = {{"&lt;", '<'}, {"&gt;", '>'}, {"&amp;", '&'}, {"&", '&'}};
        for (const auto& [entity, character] : kEntities) {
            if (!text.starts_with(entity)) continue;
            result += character;
            text.remove_prefix(entity.size());
            break;
        }
    }
}

// ---- Tags

static_assert(std::size(kXMLElementNames) <= 64);

// Only numbers without comments are read from the caller's memory, which must then outlive the
// reader. Otherwise the text is copied to m_text, which RewriteOldWaveform can change. For types
// with pictures, comments within values are kept. A comment without an end sets m_error here, and
// the first read then fails.
XMLDataReader::XMLDataReader(const void* text, size_t count, uint32_t version, uint64_t context, Holds what)
    : m_version(version), m_context(context) {
    const string_view given(static_cast<const char*>(text), count);
    const size_t comment = FindComment(given);
    if (what == kNumbers && comment == count)
        m_given = given;
    else if (what == kPictures && comment != count)
        m_error = CopyWithoutCommentsBetweenValues(given, &m_text);
    else
        m_error = CopyWithoutComments(given, comment, &m_text);
}
XMLDataReader::~XMLDataReader() {
    if (m_error) DbgMsg(kDPrintf) << "XMLDataReader finished with " << m_error << " error";
}

// Only finds the next tag and leaves the cursor where it is. Text before the tag is passed over
// without a check. The caller chooses the error for a missing tag, while an earlier error is kept.
bool XMLDataReader::NextTag(size_t* open, size_t* close, MgErr err) {
    if (m_error) return false;
    *open = Text().find('<', m_cursor);
    *close = *open == npos ? npos : Text().find('>', *open);
    return *close != npos || Fail(err);
}

// Gives the name without its slash, so the kind must be tested wherever a start and an end tag
// mean different things. The name is a view of the text and becomes invalid when the text is
// rewritten. The cursor only moves on success.
bool XMLDataReader::ReadTag(Tag* tag) {
    size_t open, close;
    if (!NextTag(&open, &close, kErrXMLWrongTag)) return false;
    string_view name = Text().substr(open + 1, close - open - 1);
    tag->kind = kStartTag;
    if (name.ends_with('/')) {
        tag->kind = kEmptyTag;
        name.remove_suffix(1);
    } else if (name.starts_with('/')) {
        tag->kind = kEndTag;
        name.remove_prefix(1);
    }
    tag->name = name;
    m_cursor = close + 1;
    return true;
}

// Restores the error as well as the cursor, so a missing tag is an answer and not a failure. The
// name matches for all kinds of tags; kind is only set if it does.
bool XMLDataReader::PeekTag(string_view name, TagKind* kind) {
    const size_t cursor = m_cursor;
    const MgErr error = m_error;
    Tag tag;
    const bool found = ReadTag(&tag) && tag.name == name;
    if (found && kind) *kind = tag.kind;
    m_cursor = cursor;
    m_error = error;
    return found;
}

// If the tag is another one, the cursor is already behind it, so this can't be used to try out
// several tags; PeekTag can.
bool XMLDataReader::ExpectTag(string_view name, TagKind kind) {
    Tag tag;
    return ReadTag(&tag) && ((tag.name == name && tag.kind == kind) || Fail(kErrXMLWrongElement));
}

// Goes to the next end tag, whatever stands before it, and fails if that has another name.
bool XMLDataReader::ExpectEndTag(string_view name) {
    if (m_error) return false;
    const size_t open = Find("</");
    if (open == npos || !Text().substr(open + 2).starts_with(name) || Text().substr(open + 2 + name.size(), 1) != ">")
        return Fail(kErrXMLNoEndTag);
    // Adds the two characters of the opening, the name and the closing bracket: an end tag of Val
    // at 10 puts the cursor at 16.
    m_cursor = open + 3 + name.size();
    return true;
}

// Opens the element of a value. The tag must be exactly a known name, so an empty tag or one with
// attributes is refused, as are the old names that don't open values.
const XMLElementName* XMLDataReader::ReadTypeTag() {
    size_t open, close;
    if (!NextTag(&open, &close, kErrXMLNoElement)) return nullptr;
    const XMLElementName* const element = FindXMLElementName(Text().substr(open + 1, close - open - 1));
    if (!element || !element->opensValue) return Fail(kErrXMLNoElement), nullptr;
    m_cursor = close + 1;
    // An element without an end tag is refused before any of it is read.
    size_t& end = m_lastEndTags[element - kXMLElementNames];
    if (!end) end = Text().rfind(element->endTag);
    if (end == npos || end < m_cursor) return Fail(kErrXMLNoEndTag), nullptr;
    return element;
}

// Reads an element that holds only text. The content is a view of the reader's text, still with
// its entities, so callers decode it where it matters and must use it before the text changes.
bool XMLDataReader::ReadPlainElement(string_view name, bool mayBeEmptyTag, string_view* content) {
    size_t open, close;
    if (!NextTag(&open, &close, kErrXMLWrongTag)) return false;
    const string_view tag = Text().substr(open + 1, close - open - 1);
    if (mayBeEmptyTag && tag.size() == name.size() + 1 && tag.ends_with('/') && tag.starts_with(name)) {
        *content = {};
        m_cursor = close + 1;
        return true;
    }
    if (tag != name) return Fail(kErrXMLWrongTag);
    m_cursor = close + 1;
    // Must be found before ExpectEndTag moves the cursor; both look for the same end tag, and the
    // content ends in front of it.
    const size_t end = Find("</");
    if (!ExpectEndTag(name)) return false;
    *content = Text().substr(close + 1, end - close - 1);
    return true;
}

// A name element is required even if the caller passes null and doesn't want the name. ReadData
// does so, since it reads values by their position.
bool XMLDataReader::ReadNameElement(std::string* name) {
    string_view content;
    if (!ReadPlainElement("Name", true, &content)) return false;
    if (name) *name = DecodeXMLEntities(content);
    return true;
}
// Also reads the end tag of the element around the value, so callers must not expect it again.
bool XMLDataReader::ReadVal(string_view* content, string_view elementName) {
    return ReadPlainElement("Val", true, content) && ExpectEndTag(elementName);
}
// Like ReadPlainElement, but without blanks and tabs at both ends; line breaks stay.
bool XMLDataReader::ReadTextElement(string_view name, string_view* text) {
    if (!ReadPlainElement(name, true, text)) return false;
    const size_t first = std::min(text->find_first_not_of(" \t"), text->size());
    text->remove_prefix(first);
    // For text of blanks only, nothing is left by now, and the search gives npos. Adding 1 makes
    // that 0, so nothing more is removed. For " 12 " the text is "12 " here, its last digit is at
    // 1, and 3 - 2 = 1 character is removed.
    text->remove_suffix(text->size() - (text->find_last_not_of(" \t") + 1));
    return true;
}

// Accepts digits only, so a sign or a blank is an error and a count can't be written as a negative
// number. Empty content counts as 0.
bool XMLDataReader::ReadCount(string_view name, int32_t* count) {
    string_view text;
    if (!ReadPlainElement(name, false, &text)) return false;
    if (text.find_first_not_of("0123456789") != npos) return Fail(kErrXMLBadNumber);
    *count = 0;
    return text.empty() || ReadNumberText(text, kNumI32, count) || Fail(kErrXMLBadNumber);
}

// Passes over one element with all that it contains, and checks that its tags are properly nested,
// but not that their names are known. At an end tag there is no element to skip: the cursor stays
// and it fails.
bool XMLDataReader::SkipElement(std::string* name) {
    const size_t start = m_cursor;
    Tag tag;
    if (!ReadTag(&tag)) return false;
    if (name) *name = tag.name;
    if (tag.kind == kEndTag) {
        m_cursor = start;
        return Fail(kErrXMLWrongElement);
    }
    // The names of the open elements, innermost last. An end tag must have the name of the last
    // one, and the element is finished when none is left. An empty tag opens nothing.
    std::vector<string_view> open;
    if (tag.kind == kStartTag) open.push_back(tag.name);
    while (!open.empty()) {
        // Skips the value, since pictures may contain any bytes.
        if (open.back() == "Val") m_cursor = std::min(Find("</Val>"), Text().size());
        if (!ReadTag(&tag)) return false;
        if (tag.kind == kStartTag) {
            open.push_back(tag.name);
        } else if (tag.kind == kEndTag) {
            if (tag.name != open.back()) return Fail(kErrXMLWrongElement);
            open.pop_back();
        }
    }
    return true;
}

// Measures from the cursor, so what stands before the element's start tag is included, and Skip
// with the result gets behind the element. A result of 0 means failure, with the error set; the
// cursor stays in either case.
uint32_t XMLDataReader::ElementLength() {
    const size_t start = m_cursor;
    const bool found = SkipElement();
    const size_t length = m_cursor - start;
    m_cursor = start;
    return found ? static_cast<uint32_t>(length) : 0;
}
// The limit keeps the cursor within the text. Other methods subtract it from the text's size,
// which would wrap around if it were greater.
void XMLDataReader::Skip(uint32_t byteCount) { m_cursor += std::min<size_t>(byteCount, Text().size() - m_cursor); }

// Finds the end of an element whose start tag has been read, without checking what is in it. Inner
// elements of the same name are counted: for an array within an array, open goes from 1 to 2, back
// to 1, and reaches 0 at the right end tag.
bool XMLDataReader::SkipToEnd(string_view name) {
    if (m_error) return false;
    const std::string tail = std::string(name) + '>';
    uint32_t open = 1;
    for (size_t at = m_cursor; (at = Text().find(tail, at)) != npos; at += tail.size()) {
        // The search finds only the end of a tag, so what stands before it decides: a bracket for
        // a start tag, a bracket and a slash for an end tag. A longer name with the same ending
        // has neither and is ignored.
        if (Text().substr(0, at).ends_with('<')) {
            open++;
        } else if (Text().substr(0, at).ends_with("</") && !--open) {
            m_cursor = at + tail.size();
            return true;
        }
    }
    return Fail(kErrXMLNoEndTag);
}

// ---- Values

// Opens variants around a value, which are allowed for values of all types.
bool XMLDataReader::OpenVariantWrappers(uint32_t* count, bool* isEmpty) {
    // Counts the wrappers whose end tags the caller must still read. A variant may also end
    // without a value, which sets isEmpty.
    constexpr string_view kVariant = "QxVariant>";
    for (*count = 0, *isEmpty = false;; ++*count) {
        const size_t open = Text().find('<', m_cursor);
        // One character more than the start tag has is enough to recognise the end tag and the
        // empty tag too, which both have a slash in addition.
        const string_view tag = open == npos ? string_view() : Text().substr(open + 1, kVariant.size() + 1);
        if (!tag.starts_with("QxVariant") && !tag.starts_with("/QxVariant")) return true;
        if (!tag.starts_with(kVariant)) {
            if (tag != "/QxVariant>" && tag != "QxVariant/>") return true;
            // Without an open wrapper, an empty variant or an end tag stands where a value is
            // needed.
            if (!*count) return Fail(kErrXMLWrongElement);
            *isEmpty = true;
            // An end tag belongs to a wrapper that was already counted, so it is taken off again:
            // one wrapper that ends at once leaves a count of 0. An empty tag was never counted,
            // so the count stays.
            m_cursor = open + 1 + tag.size();
            *count -= tag[0] == '/';
            return true;
        }
        m_cursor = open + 1 + kVariant.size();
        if (!ReadNameElement()) return false;
    }
}

namespace {

// Reads text of a fixed form. Literals let the compiler compare whole words.
struct PlainText {
    const char* at;
    const char* const end;

    // The size of a literal includes its closing zero, so one less is compared. White space in
    // front of the literal is passed over, and remains so if the literal doesn't match.
    template <size_t size>
    bool Take(const char (&what)[size]) {
        while (at < end && (*at == '\n' || *at == '\r' || *at == ' ')) at++;
        if (static_cast<size_t>(end - at) < size - 1 || std::memcmp(at, what, size - 1)) return false;
        at += size - 1;
        return true;
    }
    // Reads a whole element: start tag, name, value and end tag. The name must be there, but its
    // text is ignored. Anything unusual, such as an empty name tag or a number that doesn't fit,
    // gives false and is left to the general way.
    template <class T, size_t startSize, size_t endSize>
    bool Read(const char (&startTag)[startSize], const char (&endTag)[endSize], void* value) {
        if (!Take(startTag) || !Take("<Name>")) return false;
        while (at < end && *at != '<') at++;
        T number;
        if (!Take("</Name>") || !Take("<Val>")) return false;
        const auto result = std::from_chars(at, end, number);
        at = result.ptr;
        if (result.ec != std::errc() || !Take("</Val>") || !Take(endTag)) return false;
        // Stored only when the whole element has been read, so a failed try leaves the value as it
        // was for the general way.
        std::memcpy(value, &number, sizeof number);
        return true;
    }
};

}  // namespace

// A short way for the most simple values. It returns false without setting an error and without
// moving the cursor, so ReadData can start again from the same place. The element must have
// exactly the type's name: an I32 element for a U32 value goes the general way.
bool XMLDataReader::ReadPlainNumber(uint16_t code, void* data) {
    const string_view all = Text();
    PlainText text{all.data() + m_cursor, all.data() + all.size()};
    const auto read = [&] {
        switch (code) {
            case kTCInt8: return text.Read<int8_t>("<I8>", "</I8>", data);
            case kTCInt16: return text.Read<int16_t>("<I16>", "</I16>", data);
            case kTCInt32: return text.Read<int32_t>("<I32>", "</I32>", data);
            case kTCInt64: return text.Read<int64_t>("<I64>", "</I64>", data);
            case kTCUInt8: return text.Read<uint8_t>("<U8>", "</U8>", data);
            case kTCUInt16: return text.Read<uint16_t>("<U16>", "</U16>", data);
            case kTCUInt32: return text.Read<uint32_t>("<U32>", "</U32>", data);
            case kTCUInt64: return text.Read<uint64_t>("<U64>", "</U64>", data);
            case kTCFloat32: return text.Read<float>("<SGL>", "</SGL>", data);
            case kTCFloat64: return text.Read<double>("<DBL>", "</DBL>", data);
            case kTCBoolean: return text.Read<uint8_t>("<Boolean>", "</Boolean>", data);
            default: return false;
        }
    };
    if (!read()) return false;
    m_cursor = static_cast<size_t>(text.at - all.data());
    return true;
}

// Reads the next value of any type. Without data it only checks the beginning of the element, up
// to its name. The prototype is handed down to the parts of containers, and may be null.
MgErr XMLDataReader::ReadData(const TDImpPtr& type, void* data, const void* prototype) {
    if (data && !m_error && ReadPlainNumber(type.TypeCode(), data)) return kErrNone;
    const Nesting nesting(*this);
    if (m_error) return m_error;
    uint32_t wrappers = 0;
    bool isEmpty = false;
    // A value that is itself a variant keeps its element, since that is the value and not a
    // wrapper.
    if (!type.IsVariant() && !OpenVariantWrappers(&wrappers, &isEmpty)) return m_error;
    if (!isEmpty) {
        // The position before the start tag, for ReadVariant, which gets the whole element to deal
        // with.
        const size_t start = m_cursor;
        const XMLElementName* const element = ReadTypeTag();
        if (!element || !ReadNameElement() || !data) return m_error;
        const uint16_t code = type.TypeCode();
        if (code == kTCVariant)
            ReadVariant(static_cast<QxVariant**>(data),
                        prototype ? *static_cast<QxVariant* const*>(prototype) : nullptr, *element, start);
        else ReadBody(type, code, *element, data, prototype);
    }
    // Reads one end tag for each wrapper that is still open, also when the innermost one was empty
    // and the data has been left unchanged.
    while (wrappers-- && ExpectTag("QxVariant", kEndTag)) {}
    return m_error;
}

void XMLDataReader::ReadBody(const TDImpPtr& type, uint16_t code, const XMLElementName& element, void* data,
                             const void* prototype) {
    // Two checks come before any value is read: the type must be one that can be read at all, and
    // the element must be of the same group. The type, not the element, then chooses the method.
    const uint16_t group = Group(code);
    switch (group) {
        case kTCBoolean:
        case kTCString:
        case kTCPath:
        case kTCArray:
        case kTCCluster:
        case kTCMeasureData:
        case kTCFixedPoint:
        case kTCRefnum: case kTCSet: case kTCMap: case kTCArrayInterface: break;
        default:
            if (IsNumber(group)) break;
            if (code != kTCAlignedBlock)
                DbgMsg(kDWarnInternal) << "reading unexpected type (" << DbgFmtNum("0x%08x", code) << ")";
            return SetError(kErrUnwritableType);
    }
    // Only the old waveform element has no flavor, so it is exempt from the comparison of flavors
    // below and can be read into any waveform type that has a matching layout after it is
    // rewritten.
    const bool isOldWaveform = code == kTCMeasureData && element.typeCode == kTCMeasureData && !element.flavor;
    // For measurement data the group isn't enough: a Timestamp element and a DBLWaveform element
    // have the same type code and differ only by flavor. Refnums likewise share a code with class
    // instances, which alone use the Object element.
    if (group != Group(element.typeCode) ||
        (code == kTCMeasureData && !isOldWaveform && element.flavor != MeasureDataKind(type)) ||
        (code == kTCRefnum && type.IsUDClassInst() != (element.Name() == "Object")))
        return SetError(kErrXMLWrongElement);

    string_view text;
    switch (code) {
        case kTCEnumUInt8: case kTCEnumUInt16: case kTCEnumUInt32: return ReadEnum(type, element.Name(), data);
        case kTCString: case kTCPict: case kTCTag: return ReadText(type, element.Name(), data);
        case kTCPath: return ReadPath(data);
        case kTCArray: return ReadArray(type, static_cast<UHandle*>(data), prototype);
        case kTCArrayInterface: return ReadArrayInterface(type, *static_cast<IUnknown**>(data), prototype);
        case kTCCluster: return ReadCluster(type, data, prototype);
        case kTCMeasureData: return ReadMeasureData(type, element.Name(), data, prototype);
        case kTCFixedPoint: return ReadFixedPoint(type, data);
        case kTCRefnum: return ReadRefnum(type, data);
        case kTCSet: return ReadSet(type, data);
        case kTCMap: return ReadMap(type, data);
        default:
            // The text is converted to the type's own kind of number, whatever the element was
            // called. The low four bits drop a unit, and a Boolean is read as a byte.
            if (!ReadVal(&text, element.Name())) return;
            if (!ReadNumberText(text, code == kTCBoolean ? uint16_t{kNumU8} : code & 15, data))
                SetError(kErrXMLBadNumber);
    }
}

// The choices in the text must be the items of the type, in the same order. A missing or an
// additional choice fails too, since the next element then has the wrong name.
void XMLDataReader::ReadEnum(const TDImpPtr& type, string_view element, void* data) {
    const TDEnumImpPtr items = type.GetEnum();
    const uint32_t count = items ? items->NumItems() : 0;
    for (uint32_t i = 0; i < count; i++) {
        string_view choice;
        if (!ReadPlainElement("Choice", false, &choice)) return;
        const ConstPStr item = items->ItemName(i);
        const string_view expected(reinterpret_cast<const char*>(item + 1), *item);
        if (choice.find('&') == npos ? choice != expected : DecodeXMLEntities(choice) != expected)
            return SetError(kErrXMLWrongItems);
    }
    string_view text;
    int64_t value;
    if (!ReadVal(&text, element)) return;
    if (!ReadNumberText(text, kNumI64, &value)) return SetError(kErrXMLBadNumber);
    const uint32_t size = type.DataSize();
    // A number outside the range is moved to its nearest limit instead of being refused, so -1
    // becomes 0. The second limit keeps the number within the type's bytes: with 300 items and one
    // byte it is 255.
    value = std::clamp<int64_t>(value, 0, std::min<int64_t>(count, (int64_t{1} << 8 * size) - 1));
    // Copies the first bytes of a 64-bit number, which are its low ones where the low byte comes
    // first in memory.
    std::memcpy(data, &value, size);
}

void XMLDataReader::ReadText(const TDImpPtr& type, string_view element, void* data) {
    string_view text;
    TagKind kind;
    if (type.IsPict() && PeekTag("Val", &kind) && kind == kStartTag) {  // a picture's bytes are written without escapes
        const size_t start = Find("<Val>") + 5;
        const std::string last = "</" + std::string(element) + '>';
        // Starting one before the content lets the first round find an end tag right at its
        // beginning, which is an empty picture. The picture's bytes may look like an end tag of
        // Val themselves, so one only counts if the end tag of the element follows it, with
        // nothing but white space between.
        size_t end = start - 1, behind;
        do {
            end = Text().find("</Val>", end + 1);
            if (end == npos) return SetError(kErrXMLNoEndTag);
            behind = Text().find_first_not_of(" \t\r\n", end + 6);
        } while (behind == npos || !Text().substr(behind).starts_with(last));
        text = Text().substr(start, end - start);
        m_cursor = behind + last.size();
    } else if (!ReadVal(&text, element)) {
        return;
    }
    // Declared outside the condition because text may become a view of it, and is still used
    // below.
    std::string decoded;
    if (!type.IsPict() && text.find('&') != npos) text = decoded = DecodeXMLEntities(text);
    if (static_cast<const TDStringBaseImp&>(*type).IsVariableLength())
        return StoreLongString(text, &m_error, static_cast<LStrHandle*>(data));
    // Other string types can't take the handle directly. The text is first stored as an ordinary
    // string, which is then converted to the type.
    AutoDSHandle<LStrHandle> whole;
    StoreLongString(text, &m_error, whole.Var());
    if (!m_error) m_error = GetStringTDR().CopyDataConvert(type, whole.Var(), data);
}

void XMLDataReader::ReadPath(void* data) {
    string_view text;
    if (!ReadVal(&text, "Path")) return;
    const std::string decoded = DecodeXMLEntities(text);
    auto* const path = static_cast<Path*>(data);
    if (FTextToPath(decoded.data(), static_cast<int32_t>(decoded.size()), path)) return SetError(kErrXMLBadNumber);
    // The text for a path that isn't one is compared after decoding, since its brackets may be
    // written as entities. The path made from that text is then replaced.
    if (decoded == "<Not A Path>") *path = FNotAPath(*path);
    if (!*path) SetError(kErrNoMemory);
}

// ---- Containers

void XMLDataReader::ReadArray(const TDImpPtr& type, UHandle* array, const void* prototype) {
    // Reads a size for every dimension, then the elements one after another. The sizes are checked
    // before the array is resized, so a wrong one can't ask for a huge amount of memory.
    const auto& arrayType = static_cast<const TDArrayBaseImp&>(*type);
    const uint32_t nDims = arrayType.NumDims();
    const TDImpPtr& element = arrayType.Elt();
    std::vector<int32_t> sizes(nDims);
    for (int32_t& size : sizes)
        if (!ReadCount("Dimsize", &size)) return;
    int32_t overflow = 0;
    const int64_t count = NArrayElts(static_cast<int32_t>(nDims), sizes.data(), &overflow);
    if (overflow || count > INT32_MAX) return SetError(kErrPastEnd);
    // Sizes of 3 and 4 make 12 elements, for which at least 12 * 16 = 192 characters must be left.
    if (static_cast<uint64_t>(count) > (Text().size() - m_cursor) / kLeastElement)
        return SetError(kErrXMLNoElement);  // the text is too short for so many elements

    const MgErr err = SizeArrayToRead(type, array, sizes.data(), static_cast<size_t>(count), true);
    if (err) return SetError(err == kErrGeneric ? MgErr{kErrXMLBadNumber} : err);

    const UHandle sample = prototype ? *static_cast<const UHandle*>(prototype) : nullptr;
    // Only a prototype array that has elements can lend one. Its first element is then the
    // prototype for all elements that are read, however many there are.
    const bool hasSample =
        sample && NArrayElts(static_cast<int32_t>(nDims), reinterpret_cast<const int32_t*>(*sample), &overflow) > 0;
    const uint8_t* const eltPrototype = hasSample ? ArrayElts(type, sample) : nullptr;
    uint8_t* at = count ? ArrayElts(type, *array) : nullptr;
    const uint32_t step = element.DataSize();
    for (int64_t i = 0; i < count && !m_error; i++, at += step) ReadData(element, at, eltPrototype);
    // An empty array still has one element, which only tells the type.
    if (nDims && !sizes[0]) SkipToEnd(type.IsArrayInterface() ? "ArrayInterface" : "Array");
    else ExpectEndTag(type.IsArrayInterface() ? "ArrayInterface" : "Array");
}

void XMLDataReader::ReadArrayInterface(const TDImpPtr& type, IUnknown* array, const void*) {
    // Arrays of the engine are read whole. Those that others provide have no handle, and stay as they are.
    UHandle* handle = nullptr;
    // The handle that is found belongs to the array object, so ReadArray fills the object in
    // place.
    if (!array || FindArrayHandle(array, &handle) < 0) {
        DbgMsg(kDWarnInternal) << "XMLDataReader::_ReadArrayInterface : ap was not a CQXArray";
        // The element must still be passed over, or the next value would be looked for inside it.
        SkipToEnd("ArrayInterface");
        return;
    }
    ReadArray(type, handle, nullptr);
}

// Reads the elements by position, so their number must be that of the type, and their names aren't
// compared. ReadClusterByName is the way for clusters that another version has saved.
void XMLDataReader::ReadCluster(const TDImpPtr& type, void* data, const void* prototype) {
    int32_t count;
    if (!ReadCount("NumElts", &count)) return;
    if (static_cast<uint32_t>(count) != type.NumElts()) return SetError(kErrXMLBadNumber);
    for (uint32_t i = 0; i < type.NumElts() && !m_error; i++) {
        const uint32_t offset = type.EltOffset(i);
        ReadData(GetEltTDR(type, i), Behind(data, offset), Behind(prototype, offset));
    }
    ExpectEndTag("Cluster");
}

void XMLDataReader::ReadSet(const TDImpPtr& type, void* data) {
    GSet*& set = *static_cast<GSet**>(data);
    int32_t count;
    if (!ReadCount("NumElts", &count)) return;
    // An existing set is emptied and used again. A new one is only made if there are members, so
    // an empty element leaves a null set null.
    if (set) set->Clear();
    const TDImpPtr& element = GetEltTDRFromContainer(type);
    if (!set && count && !(set = NewGSet(0, element, m_context))) return SetError(kErrNoMemory);
    QXDataPtr member{element};
    // A single member serves for all insertions, and isn't needed if there are none.
    if (count) m_error = member.Allocate();
    for (int32_t i = 0; i < count && !m_error; i++) {
        if (ReadData(element, member.data, nullptr)) break;
        bool present = false;
        // The insertion leaves a default value for the next member.
        m_error = set->Insert(member.data, kGMove, &present);
        // Members of a set must differ, so a second equal one makes the whole read fail.
        if (!m_error && present) m_error = kErrDuplicateElement;
    }
    // The member is disposed before the end tag is checked, so this happens after a failed read as
    // well.
    if (member.data) member.Dispose();
    // ExpectEndTag also fails if there was an error before it. So a set that was only partly
    // filled is deleted, and the pointer is cleared so that nobody uses or deletes it again.
    if (ExpectEndTag("Set")) return;
    delete set;
    set = nullptr;
}

void XMLDataReader::ReadMap(const TDImpPtr& type, void* data) {
    GMap*& map = *static_cast<GMap**>(data);
    int32_t count;
    if (!ReadCount("NumElts", &count)) return;
    // As for sets, an existing map is emptied and used again, and a new one is only made for a
    // count above 0.
    if (map) map->Clear();
    QXDataPtr key{GetEltTDR(type, 0)}, value{GetEltTDR(type, 1)};
    if (!map && count && !(map = NewGMap(0, key.type, value.type, m_context))) return SetError(kErrNoMemory);
    if (count) m_error = key.Allocate();
    if (count && !m_error) m_error = value.Allocate();
    // ExpectTag returns false after any error, so the loop needs no test of its own for a failed
    // allocation or insertion.
    for (int32_t i = 0; i < count && ExpectTag("KeyValPair", kStartTag); i++) {
        if (ReadData(key.type, key.data, nullptr) || ReadData(value.type, value.data, nullptr) ||
            !ExpectTag("KeyValPair", kEndTag))
            break;
        bool present = false, same = false;
        m_error = map->Insert(key.data, kGMove, value.data, kGMove, &present, &same);
        // A key may occur only once, even if both of its values are the same.
        if (!m_error && present) m_error = kErrDuplicateKey;
    }
    // Either part may have no data: both for an empty map, and the value if the allocation of the
    // key has failed.
    for (QXDataPtr* part : {&key, &value})
        if (part->data) part->Dispose();
    // As in ReadSet, any error up to here deletes the map, so that no partly filled one remains.
    if (ExpectEndTag("Map")) return;
    delete map;
    map = nullptr;
}

// ---- Measurement data

void XMLDataReader::ReadMeasureData(const TDImpPtr& type, string_view element, void* data, const void* prototype) {
    // A measurement value is written as an element around a value of the type that it is made of,
    // so ReadData does the actual work. An old waveform must first get the text of today's layout.
    // The element's name comes from the constant table, so the rewriting can't invalidate it.
    if (element == "WDT" && !RewriteOldWaveform()) return;
    ReadData(MeasureElementTD(type), data, prototype);
    ExpectEndTag(element);
}

// Rewrites the text of an old waveform. It begins with a number of seconds, and its sixth element is a cluster "hi res
// t0". The new cluster has five elements, and begins with a time stamp.
bool XMLDataReader::RewriteOldWaveform() {
    // Changes m_text from the cursor on and leaves the cursor in place, so that the normal reading
    // can follow. This step finds the first DBL element, which holds the seconds.
    const size_t start = Find("<DBL>"), end = start == npos ? npos : Text().find("</DBL>", start);
    if (end == npos) return Fail(kErrXMLWrongElement);
    const string_view number = Text().substr(start, end - start);
    const size_t first = number.find("<Val>"), last = number.find("</Val>");
    if (first == npos || last == npos || last < first) return Fail(kErrXMLWrongElement);
    double seconds;
    // The number must be read before the text is replaced, since the view of it is invalid
    // afterwards.
    if (!ReadNumberText(number.substr(first + 5, last - first - 5), kNumDouble, &seconds))
        return Fail(kErrXMLBadNumber);
    ATime128 time;
    Fixed128FromDouble(&time, seconds);
    AutoDSHandle<LStrHandle> stamp;
    if (FlattenToXML(stamp.Var(), GetTimestampTDR(), &time, 0, false)) return Fail(kErrXMLWrongElement);
    // The whole DBL element goes, with the 6 characters of its end tag, and the element of a time
    // stamp takes its place.
    m_text.replace(start, end + 6 - start, reinterpret_cast<const char*>((*stamp)->str),
                   static_cast<size_t>((*stamp)->cnt));
    // The remembered end tags are positions in the old text; 0 makes ReadTypeTag search for them
    // again. Nothing searches between here and the removal below, so doing it once is enough.
    std::fill(std::begin(m_lastEndTags), std::end(m_lastEndTags), 0);

    const size_t name = Find("<Name>hi res t0</Name>");
    // The name is inside the cluster that has to go, so the cluster's start tag is the last one
    // before it. One before the cursor would belong to something outside this waveform and is
    // refused.
    const size_t cluster = name == npos ? npos : Text().rfind("<Cluster>", name);
    const size_t clusterEnd = cluster == npos || cluster < m_cursor ? npos : Text().find("</Cluster>", cluster);
    if (clusterEnd == npos) return Fail(kErrXMLWrongElement);
    // Includes the 10 characters of the end tag.
    m_text.erase(cluster, clusterEnd + 10 - cluster);
    // The count of the outer cluster stands before its elements, so it is the first one behind the
    // cursor. The start tag has 9 characters, and the digit at offset 9 is changed from 6 to 5 for
    // the element that was removed.
    const size_t count = Find("<NumElts>6");
    if (count == npos) return Fail(kErrXMLWrongElement);
    m_text[count + 9] = '5';
    return true;
}

// ---- Refnums

void XMLDataReader::ReadRefnum(const TDImpPtr& type, void* data) {
    // Class instances are written as objects with data of their own, and have none of the parts
    // that are read below.
    if (type.IsUDClassInst()) {
        if (const MgErr err = ReadUDClassDataXML(*this, type, data)) SetError(err);
        ExpectEndTag("Object");
        return;
    }
    const uint16_t kind = RefnumKindOf(type);
    string_view text;
    std::string kindName;
    // The kind may be missing, with the value following directly. There is then nothing to
    // compare, and the value is read as the type demands.
    if (!PeekTag("Val")) {
        if (!ReadPlainElement("RefKind", false, &text)) return;
        kindName = text;
        // For a kind beyond the table the name is read, but there is none to compare it with.
        if (kind < kXMLRefnumKinds) {
            if (kindName != kXMLRefnumKindNames[kind]) return SetError(kErrXMLWrongElement);
            if (type.IsUDRefnum()) {
                if (!ReadPlainElement("RefType", false, &text)) return;
                const TDOMIdRead<TDUserDefinedOMIdImp> id(GetOMIdPtr(type));
                if (text != string_view(id && id->TypeName() ? id->TypeName() : ""))
                    return SetError(kErrXMLWrongElement);
            } else if (type.IsQXObjRefnum()) {
                if (!ReadPlainElement("RefType", false, &text)) return;
                if (text != XMLObjectRefnumType(type)) return SetError(kErrXMLWrongElement);
            }
        }
    }
    if (type.IsDotNetRefnum() || type.IsAutoRefnum())
        m_cursor = std::min(Find("<Val>"), Text().size());  // the value is behind the refnum's class
    if (!ReadVal(&text, "Refnum")) return;
    // These refnums are stored by name, and a refnum for that name is looked up. The others are
    // stored as a number.
    if (XMLRefnumHasName(kind)) {
        AutoDSHandle<LStrHandle> name;
        StoreLongString(text, &m_error, name.Var());
        if (m_error) return;
        m_error = FindTagRefnum(type, *name.Get(), data);
        return;
    }
    uint64_t value = 0;
    // The number is written in hexadecimal and must fit in 32 bits, so "0x1F" gives 31. For an RC
    // refnum only the prefix is checked, and the value stays 0.
    if (!text.starts_with("0x") || (!type.IsRCRefnum() && (!ReadHexText(text.substr(2), &value) || value > UINT32_MAX)))
        return SetError(kErrXMLBadNumber);
    std::memcpy(data, &value, std::min<size_t>(type.DataSize(), sizeof value));
}

// ---- Fixed-point numbers

bool XMLDataReader::ReadFixedPointFormat(uint32_t* wordLength, int16_t* integerLength, bool* isSigned) {
    string_view text;
    *wordLength = 0;
    *integerLength = 0;
    // The conditions are joined so that the elements are read in this order, and reading stops at
    // the first one that is wrong. An empty length counts as 0.
    const bool lengths =
        ReadTextElement("WordLength", &text) && (text.empty() || ReadNumberText(text, kNumU32, wordLength)) &&
        ReadTextElement("IntegerLength", &text) && (text.empty() || ReadNumberText(text, kNumI16, integerLength));
    if (lengths && ReadTextElement("Sign", &text)) {
        const auto is = [text](const char* word) {
            // The lengths are compared first, because the text is a view without a closing zero.
            // Upper and lower case are the same here.
            return text.size() == std::strlen(word) && !strncasecmp(text.data(), word, text.size());
        };
        *isSigned = is("signed");
        if (*isSigned || is("unsigned")) return true;
    }
    m_error = kErrXMLBadNumber;  // replaces any other error
    return false;
}

void XMLDataReader::ReadFixedPoint(const TDImpPtr& type, void* data) {
    uint32_t wordLength;
    int16_t integerLength;
    bool isSigned;
    if (!ReadFixedPointFormat(&wordLength, &integerLength, &isSigned)) return;
    // Nothing is converted between formats: word length, integer length and sign must all be those
    // of the type.
    if (wordLength != type.NumBits() || integerLength != static_cast<int16_t>(type.IntegerWordLength()) ||
        isSigned != type.IsSigned())
        return SetError(kErrXMLBadNumber);
    string_view text;
    uint64_t value = 0;
    // Reads an optional minus sign and a hexadecimal number. It reports failure by its result
    // only, and the single error for all cases is set below.
    const auto readValue = [&] {
        if (!ReadTextElement("Val", &text)) return false;
        const bool negative = text.starts_with('-');
        text.remove_prefix(negative);
        if (!text.starts_with("0x") && !text.starts_with("0X")) return false;
        if (!ReadHexText(text.substr(2), &value) || (negative && !isSigned)) return false;
        if (negative) value = -value;
        // The bits above the word repeat its sign, or are 0.
        const uint32_t unused = 64 - wordLength;
        // Moves the word to the top and back, which must give the same value. For a signed word of
        // 8 bits, 0x7F passes and so does -0x80, but 0x80 comes back as -128 and is refused. An
        // unsigned one refuses 0x100, which comes back as 0.
        const uint64_t word = value << unused;
        return (isSigned ? static_cast<uint64_t>(static_cast<int64_t>(word) >> unused) : word >> unused) == value;
    };
    std::string name;
    Tag tag;
    bool good = readValue();
    // These three must follow in this order, but what they contain isn't compared with the type.
    // After a failure the remaining ones aren't looked at.
    for (const char* part : {"Minimum", "Maximum", "Delta"}) good = good && SkipElement(&name) && name == part;
    if (!good || !ReadTag(&tag) || tag.kind != kEndTag || tag.name != "FXP") {
        m_error = kErrXMLBadNumber;
        return;
    }
    std::memset(data, 0, type.DataSize());  // the value hasn't overflowed
    std::memcpy(data, &value, sizeof value);
}

// ---- Whole texts

MgErr ReadValueFromXML(LStrHandle text, const TDImpPtr& type, void* data, const void* prototype, uint64_t context) {
    // The strings and vectors of the reader may throw, so all of it runs within TryMgErr. A null
    // text is read as an empty one, as is one with a negative length. The kind of content tells
    // the reader whether it needs a copy and which comments it may remove. The data may be partly
    // read after an error.
    return TryMgErr([&] {
        XMLDataReader reader(text ? (*text)->str : nullptr, text ? static_cast<size_t>(std::max((*text)->cnt, 0)) : 0,
                             kRunningVersion, context,
                             HoldsOnlyNumbers(type) ? XMLDataReader::kNumbers
                             : HoldsPictures(type)  ? XMLDataReader::kPictures
                                                    : XMLDataReader::kAnything);
        return reader.ReadData(type, data, prototype);
    });
}

// Without data the text is read into a temporary value, which checks it completely; ReadData with
// null data would stop behind the first name.
MgErr UnFlattenFromXML(LStrHandle text, const TDImpPtr& type, void* data, const void* prototype, uint64_t context) {
    if (!text) return kErrXMLNoText;
    if (!data) {
        QXDataPtr scratch{type};
        if (scratch.Allocate()) {
            // A failed allocation may still leave some data, which has to be disposed too.
            if (scratch.data) scratch.Dispose();
            return kErrNoMemory;
        }
        const MgErr err = ReadValueFromXML(text, type, scratch.data, prototype, context);
        scratch.Dispose();
        return err;
    }
    const MgErr err = ReadValueFromXML(text, type, data, prototype, context);
    if (!err) return kErrNone;
    // After an error some parts may be new and others old. The data gets the default value of its
    // type, so the caller holds a complete value in spite of the error.
    type.DeflateDataEx(data, true);
    type.InflateDefData(data, false, true);
    return err;
}

// Takes the type from an entry of a type table and the context from the owner, which must be a VI.
// For the rest it acts as UnFlattenFromXML does, also with null data.
MgErr UnFlattenQXXMLDSTM(LStrHandle text, const DSTM* types, uint32_t index, void* data, const void* prototype,
                         const void* owner) {
    return UnFlattenFromXML(text, DSTMGetTD(*types, index)->type, data, prototype,
                            ContextOfVI(static_cast<const VirtualInstrument*>(owner)));
}
