// Lines that mix texts from the left with texts from the right, such as Hebrew and Arabic ones. Offsets follow the
// order in which a text is written; a line's parts follow each other as they are seen.
#include <algorithm>

#include "QXManager/SmoothFonts.h"
#include "QXManager/TextRecordPriv.h"
#include "mgcore/StringUtils.h"

namespace {

// Where the line ends without its closing line end characters. A line that holds nothing else
// gives its own start. Hex texts show such bytes, so they keep them.
int32_t ShownEnd(const TextRecord& r, size_t line) {
    int32_t end = LineEnd(r, line);
    if (!(r.flags & kHexText))
        while (end > r.lines[line].start && IsLineEndAt(r, PrevChar(r, end))) end = PrevChar(r, end);
    return end;
}

// Of the characters between two offsets, and where each begins.
std::wstring Letters(const TextRecord& r, int32_t start, int32_t end, std::vector<int32_t>* places) {
    // Gets exactly one entry per character, so that a letter, its place and later its level share
    // one index.
    std::wstring letters;
    while (start < end) {
        const int32_t runEnd = std::min(TGetRunEnd(r, start), end);
        // The font of a run decides how its bytes are read, so runs are handled one at a time.
        const bool isUTF16 = TIsUTF16Font(RunAt(r, start).font);
        while (start < runEnd) {
            // Moves on by at least one byte, so the loop can't stand still.
            const int32_t next = std::max(NextChar(r, start), start + 1);
            const uint8_t* const bytes = r.Bytes() + start;
            const std::string_view character(reinterpret_cast<const char*>(bytes), size_t(next - start));
            const std::wstring decoded = isUTF16 || bytes[0] < 0x80 ? std::wstring() : ReadUTF8(std::string(character));
            // UTF-16 has the low byte first: D0 05 becomes 0x05D0. Of a decoded UTF-8 character
            // only the first unit is kept, and bytes that can't be decoded count as their first
            // byte.
            letters += isUTF16 && next - start > 1 ? wchar_t(bytes[0] | bytes[1] << 8)
                       : decoded.empty()           ? wchar_t(bytes[0])
                                                   : decoded[0];
            if (places) places->push_back(start);
            start = next;
        }
    }
    return letters;
}

// A quick test that spares ordinary lines the work with levels; it stops at the first letter
// found.
bool RangeHasLettersFromRight(const TextRecord& r, int32_t start, int32_t end) {
    while (start < end) {
        const int32_t runEnd = std::min(TGetRunEnd(r, start), end);
        const std::string_view text(reinterpret_cast<const char*>(r.Bytes()) + start, size_t(runEnd - start));
        if (TIsUTF16Font(RunAt(r, start).font)) {
            for (size_t i = 0; i + 1 < text.size(); i += 2)
                if (IsLetterFromRight(uint32_t(uint8_t(text[i]) | uint8_t(text[i + 1]) << 8))) return true;
        } else if (HasLettersFromRight(text)) {
            return true;
        }
        start = runEnd;
    }
    return false;
}

// That of the first letter of the paragraph, which the line may only go on with.
TextDirection DirectionOf(const TextRecord& r, size_t line) {
    constexpr int32_t kMostBytes = 1000;
    while (line > 0 && !IsLineEndAt(r, PrevChar(r, r.lines[line].start))) line--;
    // From here on line is the first line of the paragraph. Only that line is looked at, and no
    // more than about its first 1000 bytes.
    const int32_t start = r.lines[line].start;
    TextDirection direction = TextDirection::kOfItsLetters;
    LetterLevels(Letters(r, start, std::min(ShownEnd(r, line), start + kMostBytes), nullptr), &direction);
    return direction;
}

// Offsets outside the part count as its nearer end, so callers can pass a selection that reaches
// beyond it.
int32_t WidthInPart(const TextRecord& r, const LinePart& part, int32_t offset) {
    return std::min(TRangeWidth(r, part.start, std::clamp(offset, part.start, part.end)), part.width);
}
// In a part from the right, offsets grow towards the left. With left 100 and width 40, an offset
// 10 pixels into the part is at 130 there, but at 110 in a part from the left.
int32_t PlaceInPart(const TextRecord& r, const LinePart& part, int32_t offset) {
    const int32_t width = WidthInPart(r, part, offset);
    return part.left + (part.fromRight ? part.width - width : width);
}

}  // namespace

LineParts PartsOfLine(const TextRecord& r, size_t index) {
    const int32_t start = r.lines[index].start, end = ShownEnd(r, index);
    LineParts line;
    // The left edge stays 0 until the order of the parts is known.
    const auto add = [&](int32_t from, int32_t to, bool fromRight) {
        line.parts.push_back({from, to, fromRight, 0, TRangeWidth(r, from, to)});
    };
    std::vector<int8_t> levels;
    std::vector<int32_t> places;
    // Passwords and hex texts are shown in the order of their offsets, whatever letters they hold.
    if (!(r.flags & (kPasswordText | kHexText)) && RangeHasLettersFromRight(r, start, end)) {
        TextDirection direction = DirectionOf(r, index);
        levels = LetterLevels(Letters(r, start, end, &places), &direction);
        line.fromRight = direction == TextDirection::kFromRight;
    }
    if (levels.empty()) {
        // Even an empty line gets one part; OffsetInLine and SpansInLine take the first or last
        // part without asking.
        add(start, end, false);
    } else {
        // One place more than there are levels, so that places[next] also works for the last part.
        places.push_back(end);
        std::vector<int8_t> partLevels;
        for (size_t i = 0; i < levels.size();) {
            // A part ends where the level changes or where the run does, so each has one direction
            // and one style. Odd levels read from the right.
            const int32_t runEnd = TGetRunEnd(r, places[i]);
            size_t next = i + 1;
            while (next < levels.size() && levels[next] == levels[i] && places[next] < runEnd) next++;
            add(places[i], places[next], levels[i] & 1);
            partLevels.push_back(levels[i]);
            i = next;
        }
        // What is nested deepest turns round first.
        for (int8_t level = *std::max_element(partLevels.begin(), partLevels.end()); level > 0; level--)
            for (size_t i = 0; i < partLevels.size(); i++) {
                // Turns round each stretch of parts at this level or deeper. Parts A B C D E with
                // levels 0 1 2 1 0 keep C alone at level 2, then B C D turn round at level 1: A D
                // C B E is seen.
                size_t last = i;
                while (last < partLevels.size() && partLevels[last] >= level) last++;
                std::reverse(line.parts.begin() + ptrdiff_t(i), line.parts.begin() + ptrdiff_t(last));
                // The levels must move with their parts, or the next round would look in the wrong
                // places.
                std::reverse(partLevels.begin() + ptrdiff_t(i), partLevels.begin() + ptrdiff_t(last));
                i = std::max(i, last);
            }
    }
    // Only now, in the order seen, can the parts be laid side by side.
    int32_t left = LineLeft(r, r.lines[index]);
    for (LinePart& part : line.parts) {
        part.left = left;
        left += part.width;
    }
    return line;
}

// A caret stands behind the character before it, or before the one behind it: where directions meet these are two
// places.
int32_t PlaceInLine(const TextRecord& r, size_t index, int32_t offset, bool beforeNext) {
    const LineParts line = PartsOfLine(r, index);
    const int32_t end = ShownEnd(r, index);
    if (line.parts.size() == 1 && offset > end && !line.parts[0].fromRight)  // behind the end of the line
        return line.parts[0].left + TRangeWidth(r, r.lines[index].start, offset);
    offset = std::min(offset, end);
    // At the line's start there is no character before the caret, and at its end none behind, so
    // beforeNext counts only between them. Say "ab" fills 0 to 20 and two Hebrew letters follow at
    // 20 to 36: the offset between them is at 20 as the end of "ab", but at 36 as the start of the
    // Hebrew part.
    const bool asNext = offset == r.lines[index].start || (beforeNext && offset < end);
    for (const LinePart& part : line.parts)
        if (asNext ? offset >= part.start && offset < part.end : offset > part.start && offset <= part.end)
            return PlaceInPart(r, part, offset);
    // Reached on an empty line, whose only part holds no offset.
    return LineLeft(r, r.lines[index]);
}

int32_t OffsetInLine(const TextRecord& r, size_t index, int32_t h, bool* beforeNext, int32_t* character) {
    const LineParts line = PartsOfLine(r, index);
    // The last part is left out of the search and so is the answer for any place beyond the
    // others, even right of the line.
    const auto last = line.parts.end() - 1;
    const LinePart& part =
        *std::find_if(line.parts.begin(), last, [=](const LinePart& each) { return h < each.left + each.width; });
    // Measured from the edge where reading begins.
    const int32_t distance = part.fromRight ? part.left + part.width - h : h - part.left;
    int32_t at = part.start, width = 0;
    // Holds if the place lies beyond all characters of the part, when the loop ends without a hit.
    if (character) *character = std::max(PrevChar(r, part.end), part.start);
    while (at < part.end) {
        const int32_t next = NextChar(r, at);
        const bool hex = r.flags & kHexText;  // whose bytes stand in pairs
        const int32_t nextWidth = hex ? TRangeWidth(r, part.start, next) : width + TRangeWidth(r, at, next);
        if (nextWidth > distance) {
            if (character) *character = at;
            // The nearer side wins, and the middle counts as behind. For a character from 10 to
            // 18, a distance of 15 gives 5 >= 3 and goes behind it, while 13 gives 3 against 5 and
            // stays before it. character is the one hit in both cases.
            if (distance - width >= nextWidth - distance) at = next;
            break;
        }
        at = next;
        width = nextWidth;
    }
    *beforeNext = at == part.start;
    return at;
}

// A selection without gaps in the text may be seen as several spans. With "ab" at 0 to 20, 10
// pixels a letter, and two Hebrew letters of 8 pixels at 20 to 36, selecting "b" and the first
// Hebrew letter gives 10 to 20 and 28 to 36.
std::vector<TextSpan> SpansInLine(const TextRecord& r, size_t index, int32_t from, int32_t to, bool withStart,
                                  bool withEnd) {
    const LineParts line = PartsOfLine(r, index);
    std::vector<TextSpan> spans;
    const auto add = [&](int32_t a, int32_t b) {
        if (a == b) return;
        // In a part from the right the later offset lies further left, so the two are put in
        // order.
        const TextSpan span = {std::min(a, b), std::max(a, b)};
        if (!spans.empty() && spans.back().right == span.left)
            spans.back().right = span.right;
        else
            spans.push_back(span);
    };
    const int32_t left = line.parts.front().left, right = line.parts.back().left + line.parts.back().width;
    // Lines from the right begin at the right, so the margin on the left belongs to their end.
    // Left margin, parts and right margin must be added in this order, because add joins a span
    // only to the one before it.
    if (line.fromRight ? withEnd : withStart) add(std::min(r.content.left, left), left);
    for (const LinePart& part : line.parts)
        if (from < part.end && to > part.start) add(PlaceInPart(r, part, from), PlaceInPart(r, part, to));
    if (line.fromRight ? withStart : withEnd) add(right, std::max(r.content.right, right));
    return spans;
}
