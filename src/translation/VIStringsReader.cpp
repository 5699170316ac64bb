/*
 * Parses translators' files into trees of StringsElement. VIStringsFile goes over the text once
 * and notes where each section starts, parsing just the headings; Section later builds the tree of
 * one VI from the noted offset and line. Reader serves both with a single position that moves
 * forward: Element reads an opening tag, Content the text and children up to the end tag, and Text
 * resolves doubled marks and line break elements. Faults are thrown as StringsFailure with their
 * place, but the constructor catches them and leaves them to Section.
 */
#include "translation/VIStringsReader.h"

#include <algorithm>
#include <cstdlib>

#include "mgcore/Strings.h"
#include "mgcore/UTF8Mark.h"

namespace {

// A tag that isn't listed ends the parsing with kUnknownTag. Elements keep views of these
// constants and not of the file's text, so their tags stay valid when the file is gone.
constexpr std::string_view kTags[] = {"VI",
                                      "DESC",
                                      "CONTENT",
                                      "TITLE",
                                      "STEXT",
                                      "LABEL",
                                      "FONT",
                                      "MLABEL",
                                      "STRING",
                                      "STRINGS",
                                      "PART",
                                      "PARTS",
                                      "CONTROL",
                                      "GROUPER",
                                      "LBLABEL",
                                      "DEFAULT",
                                      "PRIV",
                                      "ITEMS",
                                      "PLOTS",
                                      "CURSORS",
                                      "ROW_HEADER",
                                      "COL_HEADER",
                                      "CELL_FONTS",
                                      "SAME_AS_LABEL",
                                      "NO_TITLE",
                                      "CR",
                                      "CRLF",
                                      "LF",
                                      "CLUSTER",
                                      "ARRAY",
                                      "NON_STRING",
                                      "PATH",
                                      "SEP",
                                      "HELP_PATH",
                                      "HELP_TAG",
                                      "RTM_PATH",
                                      "BDCONTENT",
                                      "NODE",
                                      "TIP",
                                      "PROMPT",
                                      "MTCH_PTN",
                                      "PTN_LBEL",
                                      "STRT_PTH",
                                      "PAGE",
                                      "PAGE_CAPTIONS",
                                      "PAGE_CAP_FONT",
                                      "MENU_ITEM_NAME",
                                      "SCALE_NAMES",
                                      "SHORT_ITEM_NAME",
                                      "PTH_BTN_LBL",
                                      "ANNOTATIONS",
                                      "RTM_STRINGS",
                                      "WIRE",
                                      "SET",
                                      "MAP"};
// Element gives these the text up to the next opening bracket, and no children.
constexpr std::string_view kWithoutEnd[] = {"FONT", "SEP", "SAME_AS_LABEL", "NO_TITLE", "NON_STRING"};
constexpr std::string_view kDiagram = "BDCONTENT", kEnd = "</VI>";

bool IsOneOf(std::string_view tag, std::string_view const* first, std::string_view const* last) {
    return std::find(first, last, tag) != last;
}

// Refers to the text without copying it, so the text has to outlive the Reader. After a failure
// the depth isn't restored, and the Reader shouldn't be used again.
class Reader {
public:
    Reader(const std::string& text, size_t offset, int32_t line) : m_text(text), m_at(offset), m_line(line) {}

    size_t Offset() const { return m_at; }
    int32_t Line() const { return m_line; }
    bool AtEnd() const { return m_at >= m_text.size(); }
    void SkipBlanks() {
        while (!AtEnd() && (Char() == ' ' || Char() == '\t' || Char() == '\r' || Char() == '\n')) Next();
    }
    StringsElement Element();  // the next character is the element's "<"
    StringsElement Opening();
    // Goes behind the end of the section. False: the section has no end.
    bool SkipSection() {
        // Goes from one opening bracket to the next and counts the line breaks between. A doubled
        // bracket is passed as one mark, so an escaped end tag within a text doesn't end the
        // section; of three brackets in a row, the third can start the real end tag.
        for (;;) {
            const size_t end = std::min(m_text.find('<', m_at), m_text.size());
            m_line += int32_t(std::count(m_text.begin() + ptrdiff_t(m_at), m_text.begin() + ptrdiff_t(end), '\n'));
            m_at = end;
            if (AtEnd()) return false;
            if (Take(kEnd)) return true;
            m_at += m_at + 1 < m_text.size() && m_text[m_at + 1] == '<' ? 2 : 1;
        }
    }

private:
    [[noreturn]] void Fail(int32_t code) const { throw StringsFailure{code, m_at, m_line}; }
    char Char() const { return m_text[m_at]; }
    // The line goes up when its line feed is passed, so CR and LF together count once.
    void Next() { m_line += m_text[m_at++] == '\n'; }
    // Neither this nor Take counts lines, so they must not be used for line breaks.
    void Expect(char c) {
        if (AtEnd()) Fail(kTextEnds);
        if (Char() != c) Fail(kBadSyntax);
        m_at++;
    }
    bool Take(std::string_view text) {
        // At the end of the text this compares with nothing and gives false; a position beyond the
        // end would make compare throw std::out_of_range.
        if (m_text.compare(m_at, text.size(), text)) return false;
        m_at += text.size();
        return true;
    }
    std::string_view Tag();
    std::string Value();
    std::string Text(bool isQuoted);  // reads up to an element, or the closing quotes
    void Content(StringsElement* element);

    const std::string& m_text;
    size_t m_at;
    int32_t m_line, m_depth = 0;
};

// The name ends at a space or closing bracket, which is left for the caller.
std::string_view Reader::Tag() {
    const size_t end = m_text.find_first_of(" >", m_at);
    if (end == m_text.npos) Fail(kTextEnds);
    const std::string_view name(m_text.data() + m_at, end - m_at);
    if (name.empty()) Fail(kOtherTag);
    const auto* const known = std::find(std::begin(kTags), std::end(kTags), name);
    if (known == std::end(kTags)) Fail(kUnknownTag);
    m_at = end;
    // Returns the constant, because name points into the text of the file.
    return *known;
}
// A value in double quotes goes through Text with its doubled marks, one in single quotes is taken
// as it stands, and a bare one ends at a space or closing bracket.
std::string Reader::Value() {
    if (Take("\"")) {
        std::string value = Text(true);
        Expect('"');
        return value;
    }
    const bool isStyle = Take("'");
    const size_t end = m_text.find_first_of(isStyle ? "'" : " >", m_at);
    if (end == m_text.npos) Fail(kTextEnds);
    std::string value = m_text.substr(m_at, end - m_at);
    // isStyle adds 1 to step over the closing single quote. Behind a bare value the delimiter
    // stays, since Opening needs it to go on.
    m_at = end + isStyle;
    return value;
}
std::string Reader::Text(bool isQuoted) {
    std::string text;
    for (;;) {
        const size_t end = std::min(m_text.find_first_of("<>\"\r\n", m_at), m_text.size());
        text.append(m_text, m_at, end - m_at);
        m_at = end;
        if (AtEnd()) Fail(kTextEnds);
        const char mark = Char();
        // Real line breaks are dropped but counted. They come before the test for doubled marks,
        // which would otherwise turn two line feeds into one in the text.
        if (mark == '\r' || mark == '\n') {
            Next();
        } else if (m_at + 1 < m_text.size() && m_text[m_at + 1] == mark) {
            // Has to come before the test for the closing quote: in a quoted value, a""b reads as
            // a"b.
            text += mark;
            m_at += 2;
        } else if (mark != '<') {
            // The closing quote stays for Value to take. Elsewhere a single quote or closing
            // bracket is bad syntax and has to be doubled.
            if (mark == '"' && isQuoted) return text;
            Fail(kBadSyntax);
        } else if (Take("<CRLF>")) {
            text += "\r\n";
        } else if (Take("<CR>")) {
            text += '\r';
        } else if (Take("<LF>")) {
            text += '\n';
        } else if (isQuoted) {
            // Quoted values may contain the three line break elements and no others.
            Fail(kBadSyntax);
        } else {
            return text;
        }
    }
}

StringsElement Reader::Opening() {
    StringsElement element;
    // The place of the opening bracket, which Fail and Excerpt later refer to.
    element.offset = m_at;
    element.line = m_line;
    Expect('<');
    element.tag = Tag();
    for (;;) {
        while (Take(" ")) continue;
        if (Take(">")) return element;
        const size_t end = m_text.find_first_of("=> ", m_at);
        if (end == m_text.npos) Fail(kTextEnds);
        // A space or closing bracket before the equals sign means an attribute without a value,
        // which isn't accepted.
        if (m_text[end] != '=') Fail(kBadSyntax);
        const std::string name = m_text.substr(m_at, end - m_at);
        m_at = end + 1;
        // If a name comes twice, emplace keeps the first value.
        element.attributes.emplace(name, Value());
    }
}
void Reader::Content(StringsElement* element) {
    constexpr int32_t kDeepest = 200;
    // Content and Element call each other, so the limit keeps deep nesting from using up the
    // stack: level 200 is read, level 201 fails.
    if (++m_depth > kDeepest) Fail(kBadSyntax);
    element->text = Text(false);
    // Text stops at an opening bracket, so each round starts at a child or at the end tag.
    while (m_text.compare(m_at, 2, "</")) {
        if (m_text.compare(m_at + 1, kDiagram.size(), kDiagram) == 0) {
            // The diagram's elements aren't parsed. The child gets just its attributes, and Next
            // walks to the end of the section so that lines stay counted. The end tag found there
            // is that of VI, so a diagram inside another element fails with kOtherTag.
            const size_t end = m_text.find(kEnd, m_at);
            if (end == m_text.npos) Fail(kTextEnds);
            element->children.push_back(Opening());
            while (m_at < end) Next();
            break;
        }
        element->children.push_back(Element());
    }
    m_at += 2;
    if (Tag() != element->tag) Fail(kOtherTag);
    Expect('>');
    m_depth--;
}
StringsElement Reader::Element() {
    StringsElement element = Opening();
    if (IsOneOf(element.tag, std::begin(kWithoutEnd), std::end(kWithoutEnd))) {
        element.text = Text(false);
        return element;
    }
    Content(&element);
    // Not done behind the outermost element, where the file may end: Text would fail with
    // kTextEnds.
    if (m_depth) Text(false);  // skips blanks between elements
    return element;
}

}  // namespace

// Gives the first child with this tag. The pointer holds until the list of children changes.
const StringsElement* StringsElement::Child(std::string_view name) const {
    const auto found = std::find_if(children.begin(), children.end(), [&](const auto& one) { return one.tag == name; });
    return found == children.end() ? nullptr : &*found;
}
std::string StringsElement::Attribute(std::string_view name) const {
    const auto found = attributes.find(name);
    return found == attributes.end() ? std::string() : found->second;
}
int32_t StringsElement::Number(std::string_view name) const {
    const std::string value = Attribute(name);
    char* end;
    const long number = strtol(value.c_str(), &end, 10);
    // A missing or empty attribute gives 0, as strtol then stops at the terminating null. For 12x
    // it stops at the x, which fails.
    if (*end || number < INT32_MIN || number > INT32_MAX) Fail(kBadAttribute);
    return int32_t(number);
}
// The spaces around the names in each list make whole names match only: version isn't found in
// QXversion. For a tag without a list, any attribute is unknown.
bool StringsElement::HasUnknownAttributes() const {
    static constexpr std::pair<std::string_view, std::string_view> kKnown[] = {
        {"VI", " QXversion revision name syntaxVersion "},
        {"CONTROL", " ID type name "},
        {"PART", " ID order type "},
        {"FONT", " color size name style predef "},
        {"PATH", " type "},
        {"RTM_PATH", " type "},
        {"NO_TITLE", " name "},
        {"BDCONTENT", " freeLabelsOnly "},
        {"ARRAY", " nElems "},
        {"CLUSTER", " nElems "},
        {"SET", " nElems "},
        {"MAP", " nElems "},
    };
    if (attributes.empty()) return false;
    const auto* const found =
        std::find_if(std::begin(kKnown), std::end(kKnown), [&](const auto& one) { return one.first == tag; });
    return found == std::end(kKnown) || std::any_of(attributes.begin(), attributes.end(), [&](const auto& one) {
               return found->second.find(" " + one.first + " ") == found->second.npos;
           });
}

VIStringsFile::VIStringsFile(std::string text) : m_text(std::move(text)) {
    // Comes first because the offsets of sections count from behind the mark.
    SkipUTF8Mark(&m_text);
    Reader reader(m_text, 0, 1);
    try {
        for (reader.SkipBlanks(); !reader.AtEnd(); reader.SkipBlanks()) {
            const Place place = {reader.Offset(), reader.Line()};
            const StringsElement section = reader.Opening();
            if (section.tag != "VI") section.Fail(kOtherTag);
            // If two sections have the same name, the first one counts.
            m_sections.emplace(section.Attribute("name"), place);
            // A section without an end is listed all the same; parsing it in Section brings up the
            // fault.
            if (!reader.SkipSection()) break;
        }
    } catch (const StringsFailure& failure) {
        // Sections before the fault stay usable. For other names Section throws this fault instead
        // of kNoSection, as the wanted section may lie behind it.
        m_missing = failure;
    }
}
StringsElement VIStringsFile::Section(const std::string& viName) const {
    const auto found = m_sections.find(viName);
    if (found == m_sections.end()) throw m_missing;
    // Parses anew at each call. The result owns its texts and doesn't depend on this object.
    return Reader(m_text, found->second.offset, found->second.line).Element();
}
std::string VIStringsFile::Excerpt(size_t offset) const {
    constexpr size_t kMostCharacters = 60;
    size_t end = std::min(offset, m_text.size());
    const size_t start = end;
    // Counts characters, not bytes. A step is at least 1 so that the loop advances, and a
    // character cut off by the end of the text may carry end too far, hence the limit in the
    // return.
    for (size_t i = 0; i < kMostCharacters && end < m_text.size(); i++)
        end += std::max<size_t>(MBCharLength(m_text.data() + end, m_text.size() - end), 1);
    return m_text.substr(start, std::min(end, m_text.size()) - start);
}
