// Web addresses in labels. Those that open when they are clicked look like links.
//
//     see http://example.org/a, page 2        the comma doesn't belong to it
//     http://example.org/a<the manual>        shows only "the manual", unless the text is dimmed
//     <http://example.org/a b>                may have blanks
#pragma once
#include <string_view>

#include "heapobjs/Label.h"

constexpr uint32_t kOpensLinks = 0x8000;  // a bit of a label's flags
bool TakesLinks(const Label* label);      // true for comments, and for labels beside their object

struct LinkInText {
    int32_t start = 0, end = 0;            // the place of the address; start == end: there is no link
    int32_t shownStart = 0, shownEnd = 0;  // the place of the text shown for it; equal: the address itself is shown
    int32_t wholeEnd = 0;                  // the end of the address with the text shown for it
    explicit operator bool() const { return end > start; }
};
// Finds the first link that ends behind the offset.
LinkInText FindLink(std::string_view text, int32_t from);
// Finds the link at an offset of the shown text, where texts can replace addresses. Dimmed texts show the addresses.
LinkInText FindShownLink(std::string_view text, int32_t offset, bool isDimmed);

// Copies the label's text, and gives links their look. The caller disposes of the copy. Null when there are no links to
// show.
TextRecord* HyperlinkLabelCopy(const Label* label);
// A label may show one letter in red wherever it occurs: "a" with the first flag, "b" with the second.
constexpr uint32_t kShowsLetter = 0x2000000, kShowsLetterB = 0x4000000;  // bits of a label's flags
void HighlightLetters(TextRecord* text, char letter);
// Opens the link at the place of a click. False when there is none.
bool OpenLinkAt(const Label* label, Point where);
