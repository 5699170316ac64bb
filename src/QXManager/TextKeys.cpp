// The keyboard in a text, and finding words, by which the keyboard and the mouse move.
#include <algorithm>
#include <cctype>
#include <cwchar>
#include <cwctype>

#include "QXManager/TextRecordPriv.h"
#include "mgcore/DebugStream.h"
#include "windows/Input.h"

namespace {

// Turns a key press into a move of the selection or an edit of the text, and finds the ends of
// words. TKey is the way in: it hides the caret, passes the key to a handler, then scrolls to the
// moving end of the selection and updates the caret. Handlers that work with lines or words call
// TXCalText first, because they read the line table. A word is a row of characters of one class
// within one line and one font run. kAtLineStart tells which of two lines has the caret where a
// line is wrapped, and kHalfByte links the two digits of a hexadecimal byte across two key
// presses.
enum CharClass : uint32_t {  // the low half tells the words apart
    kWordChar = 0x1,
    kBlankChar = 0x2,
    kPunctuation = 0x4,
    kControlChar = 0x8,
    kOtherChar = 0x400,
    kDigitChar = 0x20000,
    kNumberSeparator = 0x40000,  // may stand inside a number
    kOtherPunctuation = 0x80000,
};

// The order of the tests counts: '+' and '-' must be caught before ispunct, so that "-5" is one
// word. Bits above the low half only refine a class: '7' gets kWordChar | kDigitChar, but joins a
// word with 'a' once WordClassAt has masked them off.
uint32_t TCharClass(uint32_t c) {
    if (c > 0xFF) return iswalnum(c) ? kWordChar : iswspace(c) ? kBlankChar : kOtherChar;
    const int code = int(c);
    if (c >= '0' && c <= '9') return kWordChar | kDigitChar;
    if (isalnum(code)) return kWordChar;
    if (isspace(code)) return kBlankChar;
    if (iscntrl(code)) return kControlChar;
    if (c == '+' || c == '-') return kWordChar;
    if (c == ',' || c == '.') return kPunctuation | kNumberSeparator;
    if (ispunct(code)) return kPunctuation | kOtherPunctuation;
    // The rest of Latin 1 belongs to words such as "Größe", "20°C" and "m²", but for quotes and the blank that doesn't
    // break, which may divide thousands.
    if (c == 0xA0) return kOtherChar | kNumberSeparator;
    return wcschr(L"¡¿«»", wchar_t(c)) ? kOtherChar : kWordChar;
}

// The offset must lie before the end of the text and at the start of a character, since the bytes
// there are read without a check.
uint32_t ClassAt(const TextRecord& r, int32_t offset) {
    const int32_t length = NextChar(r, offset) - offset;
    const uint8_t* const at = r.Bytes() + offset;
    if (length == 2 && TIsUTF16Font(RunAt(r, offset).font)) return TCharClass(uint32_t(at[0] | at[1] << 8));
    wchar_t wide;
    mbstate_t state = {};
    // mbrtowc has to use up exactly the bytes that NextChar found. If the two disagree, for
    // instance because the C locale has another encoding than the font, the first byte alone
    // decides the class.
    if (length > 1 && mbrtowc(&wide, reinterpret_cast<const char*>(at), size_t(length), &state) == size_t(length))
        return TCharClass(uint32_t(wide));
    return TCharClass(*at);
}
// The class of a character within words. A separator between digits belongs to their number.
uint32_t WordClassAt(const TextRecord& r, int32_t offset, int32_t first, int32_t end) {
    const uint32_t own = ClassAt(r, offset);
    const int32_t next = NextChar(r, offset);
    // In "1,234" the comma has a digit on both sides and becomes a word character, so the number
    // is one word. In "1, 2" a blank follows it and it stays punctuation. Neighbours outside first
    // and end don't count, as they belong to another line or run.
    const bool inNumber = own & kNumberSeparator && next < end && ClassAt(r, next) & kDigitChar && offset > first &&
                          ClassAt(r, PrevChar(r, offset)) & kDigitChar;
    return inNumber ? uint32_t{kWordChar} : own & 0xFFFF;
}

// The length itself is a valid offset: it is the place behind the last character.
bool InText(const TextRecord& r, int32_t offset) {
    if (offset >= 0 && offset <= r.Length()) return true;
    DbgMsg(kDWarnInternal) << "Index to the character must be within the text";
    return false;
}
// Without a line table the whole text counts as one line. At a wrap point this takes the line that
// begins there, not the one that ends there.
int32_t TLineStartBefore(const TextRecord& r, int32_t offset) {
    return r.lines.empty() ? 0 : r.lines[LineOf(r, offset, true)].start;
}
int32_t TLineEndAfter(const TextRecord& r, int32_t offset) {
    return r.lines.empty() ? r.Length() : LineEnd(r, LineOf(r, offset, true));
}

// The nearest ends that words around an offset can have: no word goes beyond a line or a style.
int32_t WordLimitAfter(const TextRecord& r, int32_t offset) {
    return std::min(TGetRunEnd(r, offset), TLineEndAfter(r, offset));
}
int32_t WordLimitBefore(const TextRecord& r, int32_t offset) {
    return std::max(r.runs.empty() ? 0 : RunAt(r, offset).start, TLineStartBefore(r, offset));
}

// Finds the line around the offset, between two line ends.
void WholeLine(const TextRecord& r, int32_t offset, int32_t* start, int32_t* end) {
    *start = *end = offset;
    while (*start > 0 && !IsLineEndAt(r, PrevChar(r, *start))) *start = PrevChar(r, *start);
    while (*end < r.Length() && !IsLineEndAt(r, *end)) *end = NextChar(r, *end);
}

}  // namespace

// Answers where the last character of the word begins, not the place behind it, so callers add
// NextChar. Blanks in front of the word are passed first: in "ab  cd", offset 2 gives 5, the place
// of the 'd'. In hexadecimal text each byte stands alone.
int32_t TWordEnd(const TextRecord& r, int32_t offset) {
    if (!InText(r, offset) || r.flags & kHexText || offset >= r.Length()) return offset;
    if (r.flags & kPasswordText) {
        int32_t start, end;
        WholeLine(r, offset, &start, &end);
        // On an empty line, end equals offset, and the character before it belongs to the previous
        // line. The maximum keeps the result from going back there.
        return std::max(PrevChar(r, end), offset);
    }
    const int32_t first = WordLimitBefore(r, offset), limit = WordLimitAfter(r, offset);
    int32_t at = offset, last = offset;
    const auto pass = [&](uint32_t which) {
        for (; at < limit && WordClassAt(r, at, first, limit) == which; at = NextChar(r, at)) last = at;
    };
    pass(kBlankChar);
    if (at < limit) pass(WordClassAt(r, at, first, limit));
    return last;
}
// Looks at the character in front of the offset, so a caret at the start of a word goes to the
// word before: in "ab  cd", offset 4 gives 0.
int32_t TWordStart(const TextRecord& r, int32_t offset) {
    if (!InText(r, offset) || !offset) return 0;
    const int32_t previous = PrevChar(r, offset);
    if (r.flags & kHexText) return previous;
    if (r.flags & kPasswordText) {
        int32_t start, end;
        WholeLine(r, previous, &start, &end);
        return start;
    }
    // The limits are taken around the previous character, not the offset. At the start of a run or
    // line they would otherwise equal the offset, and the search could not move.
    const int32_t limit = WordLimitBefore(r, previous), end = WordLimitAfter(r, previous);
    int32_t at = offset;
    const auto pass = [&](uint32_t which) {
        while (at > limit && WordClassAt(r, PrevChar(r, at), limit, end) == which) at = PrevChar(r, at);
    };
    pass(kBlankChar);
    if (at > limit) pass(WordClassAt(r, PrevChar(r, at), limit, end));
    return at;
}
// Start and end stay equal to the offset on a blank and at the end of the text. Hexadecimal text
// is taken in pairs of bytes: offset 5 gives 4 to 6, or 4 to 5 if the text has only five bytes.
void TWordBounds(const TextRecord& r, int32_t offset, int32_t* start, int32_t* end) {
    *start = *end = offset;
    if (r.flags & kPasswordText) return WholeLine(r, offset, start, end);
    if (r.flags & kHexText) {
        *start = offset & ~1;
        *end = std::min(*start + 2, r.Length());
        return;
    }
    if (offset >= r.Length() || ClassAt(r, offset) == kBlankChar) return;
    *end = NextChar(r, TWordEnd(r, offset));
    *start = TWordStart(r, NextChar(r, offset));
}
// A line end is a step of its own. In "ab\ncd", going back from 3 stops at 2; without that case
// TWordStart would pass the line end as a blank and run on to 0 when no line table separates the
// lines.
int32_t TWordStep(const TextRecord& r, int32_t offset, int32_t direction) {
    if (direction > 0) {
        if (offset >= r.Length()) return offset;
        return NextChar(r, IsLineEndAt(r, offset) ? offset : TWordEnd(r, offset));
    }
    const int32_t previous = PrevChar(r, offset);
    return offset && IsLineEndAt(r, previous) ? previous : TWordStart(r, offset);
}

namespace {

// One key press as the handlers see it. The code is already turned for rotated text, Shift sets
// extend, and Option sets words.
struct Key {
    int32_t code;
    uint32_t character;
    bool extend, words, redraw;
};

// Moves one end of the selection, and the other end too, unless the selection is extended.
void MoveTo(TextRecord& r, int32_t offset, bool extend) {
    offset = std::clamp(offset, 0, r.Length());
    // When extending, the anchor stays and the offset may cross it: anchor 5 and offset 2 select 2
    // to 5 with backwards set, so the start is then the end that moves.
    const int32_t anchor = extend ? r.AnchorEnd() : offset;
    r.backwards = offset < anchor;
    r.selStart = std::min(anchor, offset);
    r.selEnd = std::max(anchor, offset);
}

void MoveByLine(TextRecord& r, const Key& key, int32_t direction) {
    TXCalText(r);
    if (r.lines.empty()) return;
    // An unextended move starts from the edge of the selection that faces the direction, not from
    // the end that moved last.
    if (!key.extend) MoveTo(r, direction < 0 ? r.selStart : r.selEnd, false);
    const int32_t from = r.MovingEnd();
    const bool atLineStart = r.Is(kAtLineStart);
    const size_t line = LineOf(r, from, atLineStart);
    // Counts from the start of the text, which may scroll to show the end of a short line.
    const int32_t column = r.caretColumn == kNoColumn ? PlaceInLine(r, line, from) - r.content.left : r.caretColumn;
    // There is no line beyond the first or last one, so the caret goes to the very start or end of
    // the text. The column is forgotten because the caret has left it.
    if (direction < 0 ? !line : line + 1 >= r.lines.size()) {
        MoveTo(r, direction < 0 ? 0 : r.Length(), key.extend);
        r.Set(kAtLineStart, direction < 0);
        r.ForgetColumn();
        return;
    }
    // The column survives the move, so a caret that passes a short line returns to its old column
    // on the next long one.
    const size_t target = line + size_t(direction);
    int32_t offset = OffsetInLine(r, target, r.content.left + column, nullptr);
    // In hexadecimal text, the place behind the last byte of a line is the start of the next.
    if (r.flags & kHexText && target + 1 < r.lines.size()) offset = std::min(offset, PrevChar(r, LineEnd(r, target)));
    MoveTo(r, offset, key.extend);
    r.Set(kAtLineStart, offset == r.lines[target].start);
    r.caretColumn = column;
}

void MoveByCharacter(TextRecord& r, const Key& key, int32_t direction) {
    r.ForgetColumn();
    r.Set(kAtLineStart, true);
    // With a selection, a plain arrow key only collapses it to one edge and moves no further.
    if (!key.extend && r.selStart != r.selEnd) return MoveTo(r, direction < 0 ? r.selStart : r.selEnd, false);
    int32_t offset = r.MovingEnd();
    if (!key.words) {
        offset = direction < 0 ? PrevChar(r, offset) : NextChar(r, offset);
    } else {
        TXCalText(r);
        const auto skipBlanks = [&] {
            while (direction > 0 && offset < r.Length() && TIsBlankChar(r.Bytes() + offset, RunAt(r, offset).font))
                offset = NextChar(r, offset);
        };
        if (key.extend) skipBlanks();  // those behind a selected word stay when it is replaced
        offset = TWordStep(r, offset, direction);
        // A plain word step forward lands on the next word: in "ab  cd" it goes from 0 over 2 to
        // 4. With Shift it stops at 2, and the blanks are passed at the start of the next step.
        if (!key.extend) skipBlanks();
    }
    MoveTo(r, offset, key.extend);
}

// The last place in a line from which typed text doesn't go to the next one.
int32_t LastPlaceIn(const TextRecord& r, size_t line) {
    int32_t end = LineEnd(r, line);
    const int32_t last = PrevChar(r, end);
    const bool isLast = line + 1 == r.lines.size();
    // The place behind the last byte belongs to the next line, except on the last line, where
    // bytes can be appended.
    if (r.flags & kHexText) return isLast ? end : last;
    if (!isLast && !IsLineEndAt(r, last))  // wrapped, mostly at a blank
        return TIsBlankChar(r.Bytes() + last, RunAt(r, last).font) ? last : end;
    while (end > r.lines[line].start && IsLineEndAt(r, PrevChar(r, end))) end = PrevChar(r, end);
    return end;
}

void MoveToLineEnd(TextRecord& r, const Key& key, bool end) {
    TXCalText(r);
    r.ForgetColumn();
    int32_t offset = end ? r.Length() : 0;
    if (!key.words && !r.lines.empty()) {
        // The line must be found with the old kAtLineStart, before it is set below for the new
        // place.
        const size_t line = LineOf(r, r.MovingEnd(), r.Is(kAtLineStart));
        offset = end ? LastPlaceIn(r, line) : r.lines[line].start;
    }
    r.Set(kAtLineStart, !end);
    MoveTo(r, offset, key.extend);
}

// Also serves when nothing is selected, as at the start of the text, where DeleteTowards finds no
// character to select.
void Delete(TextRecord& r) {
    TDeleteSelBytes(r);
    TNormalizeRuns(r);
    r.Set(kAtLineStart, true);
}
// An existing selection is deleted as it is. Otherwise the character or word beside the caret is
// selected first, and words need an up-to-date line table.
void DeleteTowards(TextRecord& r, const Key& key, int32_t direction) {
    if (r.selStart == r.selEnd) {
        if (key.words) TXCalText(r);
        if (direction > 0) {
            r.selEnd = key.words ? TWordStep(r, r.selEnd, 1) : NextChar(r, r.selEnd);
        } else {
            r.selStart = key.words ? TWordStep(r, r.selStart, -1) : PrevChar(r, r.selStart);
        }
    }
    Delete(r);
}

// Inserts a digit of hexadecimal text: two digits make a byte.
void InsertDigit(TextRecord& r, uint32_t c, bool second) {
    if (c >= 0xFF10 && c <= 0xFF19) c -= 0xFF10 - '0';  // full-width digits
    const bool isDigit = c < 0x80 && isxdigit(int(c));
    if (!isDigit) return WBeep();
    auto digit = uint8_t(c <= '9' ? c - '0' : (c | 0x20) - 'a' + 10);
    // A second digit completes the byte in front of the caret: after '4' has put in 0x04, '1'
    // makes 0x41. Moving selStart back by one selects the old byte, so the insertion replaces it.
    second = second && r.selStart == r.selEnd && r.selStart > 0;
    if (second) {
        digit = uint8_t(r.Bytes()[r.selStart - 1] << 4 | digit);
        r.selStart--;
    }
    if (!TInsertBytes(r, &digit, 1, true)) r.Set(kHalfByte, !second);
}

// Inserts a typed character. True when the text got another font for it.
bool InsertCharacter(TextRecord& r, const Key& key) {
    const bool isUnit = key.code == vkUnicodeChar;
    // A typed UTF-16 unit can't be held by another kind of font. An empty text flagged kUTF16Text
    // gets such a font with its first character, whatever kind of key brings it.
    const bool changesFont = !TIsUTF16Font(r.style.font) && (isUnit || (r.flags & kUTF16Text && !r.Length()));
    if (changesFont) {
        // Text without runs is shown in the font of the style. This has to happen before that font
        // is replaced, or the old bytes would be read as UTF-16.
        if (r.Length() && r.runs.empty())  // gives the old text a run of its own
            r.runs.push_back({0, TRetainFont(r.style.font), r.style.color});
        ReplaceFont(&r.style.font, TGetUnicodeFont(r.style.font));
    }
    const char bytes[] = {char(key.character), char(key.character >> 8), char(key.character >> 16),
                          char(key.character >> 24)};
    // The character comes packed with its first byte lowest. A vk4ByteChar whose top byte is zero
    // has three bytes.
    const size_t count = key.code == vkAscii ? 1 : key.code != vk4ByteChar ? 2 : bytes[3] ? 4 : 3;
    std::string typed(bytes, count);
    if (!isUnit && TIsUTF16Font(r.style.font)) typed = UnitsOfText(typed);
    TInsertBytes(r, reinterpret_cast<const uint8_t*>(typed.data()), int32_t(typed.size()), true);
    TNormalizeRuns(r);
    return changesFont && isUnit;
}

// The table needs the arrow codes to be consecutive from vkUp to vkRight. With kRotatedText1 the
// lines run down the screen, so the Up key moves back in the line like vkLeft.
int32_t TurnedKey(const TextRecord& r, int32_t key) {
    if (!r.IsRotated() || key < vkUp || key > vkRight) return key;
    static constexpr int32_t downwards[] = {vkLeft, vkRight, vkDown, vkUp}, upwards[] = {vkRight, vkLeft, vkUp, vkDown};
    return (r.flags & kRotatedText1 ? downwards : upwards)[key - vkUp];
}

}  // namespace

bool TKey(TextRecord* text, int32_t keyCode, uint32_t character, uint32_t modifiers, bool redraw) {
    gTextErr = 0;
    if (!GivenText(text)) return false;
    TextRecord& r = *text;
    const Key key = {TurnedKey(r, keyCode), character, (modifiers & kShiftModifier) != 0,
                     (modifiers & kOptionModifier) != 0, redraw};
    // Must be read before the flag is cleared. As every key clears it, only a digit typed directly
    // after a first digit can complete a byte.
    const bool halfByte = r.Is(kHalfByte);
    r.Set(kHalfByte | kWordDrag, false);
    if (key.code == vkPageUp || key.code == vkPageDown) {
        THideCaret(r, redraw);
        TScrollByCode(r, key.code == vkPageUp ? 6 : 7, true, 0);
        TUpdateCaret(r, 1000, redraw);
        return false;
    }
    THideCaret(r, redraw);
    bool edits = false, newFont = false;
    switch (key.code) {
        case vkUp:
        case vkDown:
            MoveByLine(r, key, key.code == vkUp ? -1 : 1);
            break;
        case vkLeft:
        case vkFocusBackward:
            MoveByCharacter(r, key, -1);
            break;
        case vkRight:
        case vkFocusForward:
            MoveByCharacter(r, key, 1);
            break;
        case vkHome:
        case vkEnd:
            MoveToLineEnd(r, key, key.code == vkEnd);
            break;
        case vkClear:
        case vkDelete:
            edits = true;
            // vkClear removes only what is selected, while vkDelete takes the next character or
            // word if nothing is.
            key.code == vkClear ? Delete(r) : DeleteTowards(r, key, 1);
            break;
        case vkAscii:
        case vkUnicodeChar:
        case vk2ByteChar:
        case vk4ByteChar:
            edits = true;
            // Backspace and the ASCII delete character arrive as characters, and both delete
            // backwards.
            if (key.code == vkAscii && (character == 8 || character == 127)) {
                DeleteTowards(r, key, -1);
            } else if (r.flags & kHexText) {
                InsertDigit(r, character, halfByte);
            } else {
                newFont = InsertCharacter(r, key);
            }
            break;
        default:
            break;
    }
    if (edits) {
        r.ForgetColumn();
        r.backwards = false;
    }
    TSyncCurRun(r);
    // After an edit the scrolling draws nothing itself, because the whole text is drawn next.
    TScrollToOffset(text, r.MovingEnd(), redraw && !edits);
    if (edits && redraw) DDrawTextRecPlain(text);
    TUpdateCaret(r, 1000, redraw);
    return newFont;
}
