// Web addresses in labels: those that a label opens when they are clicked look like links.
//
//     see http://example.org/a, page 2        the comma doesn't belong to it
//     http://example.org/a<the manual>        shows only "the manual", unless the text is dimmed
//     <http://example.org/a b>                may have blanks
#pragma once
#include <string_view>

#include "heapobjs/Label.h"

constexpr uint32_t kOpensLinks = 0x8000;  // of labels' flags
bool TakesLinks(const Label* label);      // comments and labels beside their object

struct LinkInText {
    int32_t start = 0, end = 0;            // of the address; the same when there is none
    int32_t shownStart = 0, shownEnd = 0;  // of what is seen in its place; the same: the address itself
    int32_t wholeEnd = 0;                  // with what stands for it
    explicit operator bool() const { return end > start; }
};
// The first one that ends behind the offset.
LinkInText FindLink(std::string_view text, int32_t from);
// The one at an offset of what is seen, where texts stand for addresses; in dimmed texts nothing does.
LinkInText FindShownLink(std::string_view text, int32_t offset, bool isDimmed);

// A copy of the text with its links as they look, which the caller disposes of. Null when there are none to show.
TextRecord* HyperlinkLabelCopy(const Label* label);
// A label may have one letter shown in red, wherever it is: "a", or "b" with the second flag.
constexpr uint32_t kShowsLetter = 0x2000000, kShowsLetterB = 0x4000000;  // of labels' flags
void HighlightLetters(TextRecord* text, char letter);
// Of a click. False when there is no link at that place.
bool OpenLinkAt(const Label* label, Point where);
