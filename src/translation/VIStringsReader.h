// Texts of VIs as translators write them: one file for many VIs, each in a section.
//
//     <VI syntaxVersion=11 name="Measure.vi"><TITLE>...</TITLE><DESC>text</DESC><CONTENT>its controls</CONTENT></VI>
//
// Elements nest. In texts "<<", ">>" and two double quotes stand for one; line breaks are the elements CR, LF and CRLF,
// real ones don't count. Some elements have no end: what follows is theirs.
#pragma once
#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "mgcore/MgTypes.h"

// What is wrong with a text. Reports and programs know the numbers.
enum StringsError : int32_t {
    kUnknownTag = 1,
    kOtherTag = 2,
    kBadSyntax = 3,
    kTextEnds = 4,
    kUnknownAttribute = 5,  // a warning
    kBadAttribute = 6,
    kOtherPart = 7,
    kOtherClass = 9,
    kOtherVersion = 10,  // a warning, as kDiagramSkipped
    kNoSection = 12,
    kChangeFailed = 13,
    kOtherValue = 14,
    kOtherName = 17,
    kOtherCount = 18,
    kBadName = 19,  // the name of a file or folder
    kDiagramSkipped = 21,
    kHasNoData = 22,
    kSameMember = 23,  // two members of a set are equal
    kSameKey = 24,
};
struct StringsFailure {  // thrown
    int32_t code;
    size_t offset;
    int32_t line;
    std::string object = {};  // the name of the object on the panel
};

struct StringsElement {
    std::string_view tag;
    size_t offset = 0;
    int32_t line = 0;
    std::map<std::string, std::string, std::less<>> attributes;
    std::string text;  // the text before the first child
    std::vector<StringsElement> children;

    const StringsElement* Child(std::string_view name) const;  // null for none
    std::string Attribute(std::string_view name) const;        // empty for none
    int32_t Number(std::string_view name) const;               // 0 for a text that is no number; throws
    bool HasUnknownAttributes() const;
    [[noreturn]] void Fail(int32_t code) const { throw StringsFailure{code, offset, line}; }
};

class VIStringsFile {
public:
    explicit VIStringsFile(std::string text);  // finds the sections, once
    // Throws kNoSection when there is no such section, or the fault in a heading if that ended the search.
    // Elements for diagrams are left out.
    StringsElement Section(const std::string& viName) const;
    std::string Excerpt(size_t offset) const;  // at most 60 characters

private:
    struct Place {
        size_t offset;
        int32_t line;
    };
    std::string m_text;
    std::map<std::string, Place> m_sections;
    StringsFailure m_missing = {kNoSection, 0, 1};
};
