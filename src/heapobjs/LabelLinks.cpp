/*
 * Finds web addresses in a label's text, draws them as links in a copy, and opens the one that is
 * clicked. FindLink parses the text as it is stored. HyperlinkLabelCopy edits a duplicate of the
 * text record, where shown texts replace their addresses, so offsets there differ from the stored
 * ones. A click is located in such a copy, and FindShownLink turns its offset back into a link of
 * the stored text. Its count of removed characters must therefore follow the one in
 * HyperlinkLabelCopy exactly.
 */
#include "heapobjs/LabelLinks.h"

#include <string>

#include "QXManager/Fonts.h"
#include "QXManager/TextRecord.h"
#include "execsupp/TextResults.h"
#include "qxrt/Desktop.h"

// Compares the class ID itself, so a label of a derived class with another ID is refused.
// HyperlinkLabelCopy asks this besides the flag: kOpensLinks alone doesn't make a label show
// links.
bool TakesLinks(const Label* label) {
    constexpr int32_t kNoLinksWithin = 22;
    return ObjClassId(label) == kLabelClass && (!label->partID || label->partID == kOtherLabelPart) &&
           !(label->owner && ObjClassId(label->owner) == kNoLinksWithin);
}

static bool IsLetter(char c) {
    return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z');
}
// Tab through carriage return includes the line ends, so an address that isn't enclosed stops at
// the end of its line.
static bool IsBlank(char c) {
    return c == ' ' || (c >= '\t' && c <= '\r');
}

LinkInText FindLink(std::string_view text, int32_t from) {
    constexpr std::string_view kAfterScheme = "://", kNotAtEnd = "!),.;]<>";
    constexpr size_t kShortest = 5;
    // The scan begins at the start of the text whatever `from` is: begun in the middle, it could
    // take an address inside an earlier link for a link of its own.
    for (size_t colon = text.find(kAfterScheme); colon != std::string_view::npos;
         colon = text.find(kAfterScheme, colon + 1)) {
        size_t start = colon;
        while (start > 0 && IsLetter(text[start - 1])) start--;
        if (start == colon) continue;
        size_t end = colon + kAfterScheme.size();
        const bool isEnclosed = start > 0 && text[start - 1] == '<' && text.find('>', end) != std::string_view::npos;
        LinkInText link;
        if (isEnclosed) {
            end = text.find('>', end);
        } else {
            while (end < text.size() && !IsBlank(text[end]) && text[end] != '<') end++;
            const size_t close = end < text.size() && text[end] == '<' ? text.find('>', end) : std::string_view::npos;
            if (close != std::string_view::npos) {
                link.shownStart = int32_t(end) + 1;
                link.shownEnd = link.wholeEnd = int32_t(close);
                link.wholeEnd++;
            } else {
                while (end > start && kNotAtEnd.find(text[end - 1]) != std::string_view::npos) end--;
            }
        }
        link.start = int32_t(start);
        link.end = int32_t(end);
        if (!link.wholeEnd) link.wholeEnd = link.end;
        if (end - start < kShortest) continue;
        if (link.wholeEnd > from) return link;
        colon = size_t(link.wholeEnd) - 1;  // an address inside a link isn't a link of its own
    }
    return {};
}

void HighlightLetters(TextRecord* text, char letter) {
    constexpr uint32_t kBlack = 0, kRed = 0xFF0000;
    const std::string_view all = TextOf(TGetText(text));
    if (all.empty()) return;
    TSetRangeColor(text, &kBlack, 0, int32_t(all.size()));
    // The most letters to color: each takes longer than the one before, and every drawing of the label does this.
    int32_t left = 1000;
    for (size_t at = all.find(letter); at != all.npos && left--; at = all.find(letter, at + 1))
        TSetRangeColor(text, &kRed, int32_t(at), int32_t(at) + 1);
    TSetRangeColor(text, &kBlack, int32_t(all.size()), int32_t(all.size()));  // the color for typing at the end
}

LinkInText FindShownLink(std::string_view text, int32_t offset, bool isDimmed) {
    LinkInText link = FindLink(text, 0);
    for (int32_t removed = 0; link; link = FindLink(text, link.wholeEnd)) {
        const bool hasText = !isDimmed && link.shownEnd != link.shownStart;
        const int32_t start = link.start - removed, end = isDimmed ? link.wholeEnd : link.end;
        const int32_t length = hasText ? link.shownEnd - link.shownStart : end - link.start;
        if (offset < start) break;
        if (offset < start + length) return link;
        if (hasText) removed += link.wholeEnd - link.start - length;
    }
    return {};
}

bool OpenLinkAt(const Label* label, Point where) {
    // The click is measured in the copy because shown texts change the line breaks and offsets.
    // Null also covers labels that don't open links.
    TextRecord* const shown = label->textRec ? HyperlinkLabelCopy(label) : nullptr;
    if (!shown) return false;
    const int32_t offset = TPointToOffset(shown, where);
    TDispose(shown);
    const std::string_view text = TextOf(label->GetText());
    const LinkInText link = FindShownLink(text, offset, TGetFlags(label->textRec) & kDimmedText);
    if (!link) return false;
    WWWOpenURLInBrowser(std::string(text.substr(size_t(link.start), size_t(link.end - link.start))).c_str());
    return true;
}

// Gives words the look of links, unless the user has given them a look of their own: that is assumed for a link with
// several looks, and for one that is the whole text and isn't plain.
static bool IsPlain(int32_t font, uint32_t color) {
    int16_t size = 0, usualSize = 0, weight = 0;  // without a screen there are no fonts
    uint16_t style = 0;
    TGetFontInfo(font, nullptr, &size, &style, &weight);
    TGetFontInfo(gStandardFonts.application, nullptr, &usualSize, nullptr, nullptr);
    return !color && !(style & kPublicStyles) && weight <= 0 && size == usualSize;
}
static bool HasOwnLook(TextRecord* text, int32_t start, int32_t end) {
    const int32_t runs = TGetRunCount(text);
    int32_t font, from, to;
    uint32_t color;
    for (int32_t i = 1; i < runs; i++) {
        TGetRun(text, i, &font, &color, &from, &to);
        // A run that begins exactly at the link's start doesn't count, as the link may still have
        // a single look.
        if (from > start && from < end) return true;
    }
    TGetRun(text, 0, &font, &color, &from, &to);
    return runs < 2 && !start && end == (*TGetText(text))->cnt && !IsPlain(font, color);
}
static void Underline(TextRecord* text, int32_t start, int32_t end) {
    if (HasOwnLook(text, start, end)) return;
    constexpr uint32_t kLinkColor = 0x0000FF;
    const int32_t font = TGetFontRef(text);
    const int32_t underlined = TModifyFont(font, nullptr, 0, kUnderline, 0, kAddStyle);
    TSetRangeFont(text, underlined, start, end, kChangeAll, false);
    TSetRangeColor(text, &kLinkColor, start, end);
    TDisposeFont(underlined);
    TDisposeFont(font);
}
static void Remove(TextRecord* text, int32_t start, int32_t end) {
    TSetSelection(text, start, end);
    TDelete(text);
}

TextRecord* HyperlinkLabelCopy(const Label* label) {
    if (!(label->objFlags & kOpensLinks) || !TakesLinks(label)) return nullptr;
    const std::string_view text = TextOf(label->GetText());
    LinkInText link = FindLink(text, 0);
    TextRecord* const copy = link ? TDuplicate(label->textRec, false) : nullptr;
    if (!copy) return nullptr;
    const bool showsAll = TGetFlags(copy) & kDimmedText;
    for (int32_t removed = 0; link; link = FindLink(text, link.wholeEnd)) {
        const int32_t start = link.start - removed;
        if (showsAll || link.shownEnd == link.shownStart) {
            Underline(copy, start, (showsAll ? link.wholeEnd : link.end) - removed);
            continue;
        }
        const int32_t shown = link.shownEnd - link.shownStart;
        // The end goes first, since removing the address first would shift it. `text` is still the
        // label's own, untouched by the removals, so `removed` converts its offsets to those of
        // the copy.
        Remove(copy, link.shownEnd - removed, link.wholeEnd - removed);
        Remove(copy, start, link.shownStart - removed);
        Underline(copy, start, start + shown);
        removed += link.wholeEnd - link.start - shown;
    }
    // Remove works through the selection, so the copy would otherwise keep that of the last
    // removal.
    TSetSelection(copy, 0, 0);
    return copy;
}
