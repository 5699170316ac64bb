// The lines of a text, and where each of its bytes lies. Only lines that a change can have touched are laid out again:
// from the one in front of it until a line begins where an old one did.
#include <algorithm>
#include <cstring>
#include <new>

#include "QXManager/FontsPriv.h"
#include "QXManager/TextRecordPriv.h"
#include "mgcore/DebugStream.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/Strings.h"

namespace {

// Splits a text into lines and converts between byte offsets, lines and points. Edits are recorded
// by TNoteChange or NoteAll, and TXCalText later brings the line table, the content rectangle and,
// for texts that fit their frame, the frame itself up to date. Much of the rest reads that table,
// so a function that takes a const record needs TXCalText to have run before. The content moves
// against the frame when the text scrolls. Frames are unrotated; TextFrame turns points and
// rectangles to and from the screen, where the view lies.
constexpr int32_t kWidest = 16000;  // pixels of a line before it is wrapped

int32_t FrameLeft(const TextRecord& r) {
    return r.frame.left + 1 + TTextMargin(r);
}
int32_t Width(const Rect32& r) {
    return r.right - r.left;
}

// Steps through the text with the font of each character. It looks up the properties of fonts only once for each run,
// since long texts are laid out with it.
class Walker {
public:
    // The offset must be the start of a character. At the end of the text no character is read, so
    // callers test AtEnd or compare At before they use one.
    Walker(const TextRecord& r, int32_t offset)
        : m_record(r), m_text(r.Bytes()), m_length(r.Length()), m_hidden(r.flags & kPasswordText), m_at(offset) {
        Look();
    }
    int32_t At() const { return m_at; }
    int32_t Next() const { return m_at + m_size; }
    bool AtEnd() const { return m_at >= m_length; }
    // The ideographic space 0x3000 counts only in UTF-16 text; in a multi-byte font m_char holds
    // just the first byte.
    bool IsBlank() const { return m_char == ' ' || m_char == '\t' || (m_char == 0x3000 && m_isUTF16); }
    // A line may be broken behind these characters. The lower bound also keeps out zero, for which
    // strchr would find the end of its string.
    bool IsBreak() const { return m_char < 0x80 && m_char > ' ' && strchr("+,-/:\\", int(m_char)); }
    bool IsLineEnd() const { return m_char == '\n' || m_char == '\r'; }
    // Goes from the cheapest source to the dearest: the star of a password, one width for the
    // whole font, the table of widths, and only then a measurement. The table is indexed by a
    // single byte, so it can't serve the longer characters of a multi-byte font.
    int32_t Width() const {
        if (m_hidden) return m_starWidth;
        if (m_fixedWidth) return m_fixedWidth;
        if (m_widths && (m_char < 0x80 || !m_isMultiByte)) return m_widths[m_char];
        Point32 size;
        TMeasureText(m_text + m_at, m_size, m_font, &size);
        return size.h;
    }
    // A new font can only begin at the end of a run, so inside a run the next character is read
    // without looking anything up.
    void Step() {
        m_at += m_size;
        m_at >= m_runEnd ? Look() : Read();
    }

private:
    void Read() {
        if (AtEnd()) return;
        m_char = m_text[m_at];
        m_size = 1;
        // An odd byte at the end of UTF-16 text is taken as a character of one byte, so the walk
        // ends exactly at the length.
        if (m_isUTF16 && m_at + 1 < m_length) {
            m_char |= uint32_t{m_text[m_at + 1]} << 8;
            m_size = 2;
        } else if (m_isMultiByte && m_char >= 0x80) {
            m_size = NextChar(m_record, m_at) - m_at;
        }
    }
    void Look() {
        m_font = RunAt(m_record, m_at).font;
        m_runEnd = TGetRunEnd(m_record, m_at);
        // For a font without an entry the flags and tables stay off, and Width falls back on
        // measuring each character.
        const FontEntry* const entry = FindFont(m_font);
        m_isUTF16 = entry && entry->flags & kUTF16Text16;
        m_isMultiByte = entry && entry->flags & kMultiByteFont;
        m_fixedWidth = entry && !m_isUTF16 ? entry->fixedWidth : 0;
        m_widths = entry && !m_isUTF16 && entry->flags & kHasWidths ? entry->widths.get() : nullptr;
        if (m_hidden) {
            Point32 size;
            // The literal holds a star and a zero byte, which together are also a star in UTF-16
            // with the low byte first.
            TMeasureText(reinterpret_cast<const uint8_t*>("*\0"), m_isUTF16 ? 2 : 1, m_font, &size);
            m_starWidth = size.h;
        }
        Read();
    }

    const TextRecord& m_record;
    const uint8_t* const m_text;
    const int32_t m_length;
    const bool m_hidden;
    int32_t m_at, m_size = 1;
    uint32_t m_char = 0;
    // Properties of the present run.
    int32_t m_font = 0, m_runEnd = 0, m_fixedWidth = 0, m_starWidth = 0;
    const uint8_t* m_widths = nullptr;
    bool m_isUTF16 = false, m_isMultiByte = false;
};

// The number of bytes on each line of hexadecimal text, the same for all fonts and bytes in the text.
int32_t HexBytesPerLine(const TextRecord& r, int32_t width) {
    int32_t widest = 1;  // of two bytes and the blank behind them
    const auto addFont = [&widest](int32_t font) {
        // Tries 0x00, 0x11 and so on to 0xFF, so each digit is measured four times in a row and
        // the widest one sets the width of a pair.
        for (int digit = 0; digit < 16; digit++) {
            const auto byte = uint8_t(digit * 0x11);
            const uint8_t bytes[] = {byte, byte};
            int32_t length = sizeof bytes;
            const AutoDSPtr<uint8_t> shown(TXPassWordStr(kHexText, bytes, &length, font));
            Point32 size = {};
            if (shown) TMeasureText(shown.Get(), length, font, &size);
            widest = std::max(widest, size.h);
        }
    };
    if (r.runs.empty()) addFont(r.style.font);
    for (const FontRun& run : r.runs) addFont(run.font);
    // With 100 pixels and a widest pair of 30, three pairs fit, which makes 6 bytes. At least one
    // byte is put on a line, or the layout would never advance.
    return std::max(width / widest * 2, 1);
}
int32_t FindHexLineEnd(const TextRecord& r, int32_t start, int32_t width, int32_t bytes) {
    const int32_t rest = r.Length() - start;
    if (rest <= bytes) return r.Length();
    // A last byte may fit as well: it has no blank after it.
    return rest == bytes + 1 && TRangeWidth(r, start, r.Length()) <= width ? r.Length() : start + bytes;
}

// Whether the letters of a second line would lie below the frame. Who only measures a text gives it no height.
bool ShowsOneLine(const TextRecord& r) {
    // The second baseline lies at twice the ascent plus one descent. With ascent 10 and descent 3,
    // a frame less than 23 pixels high shows one line only.
    const FontEntry* const font = FindFont(RunAt(r, 0).font);
    const int32_t height = RectHeight(&r.frame);
    return font && height > 0 && height < 2 * font->ascent + font->descent;
}

// Finds the end of the line that begins here. width 0: only at the end of a line of the text.
int32_t FindLineEnd(const TextRecord& r, int32_t start, int32_t width, bool words) {
    // Single bytes can't be searched in UTF-16 text, where 0x0A may be half of another character,
    // such as U+010A.
    if (!width && !TIsUTF16Font(r.style.font) && r.runs.empty()) {  // a fast search, for long texts
        const uint8_t* const text = r.Bytes();
        const uint8_t* const end = text + r.Length();
        const uint8_t* at = text + start;
        while (at < end && *at != '\n' && *at != '\r') at++;
        return at < end ? AfterLineEnd(r, int32_t(at - text)) : r.Length();
    }
    // Summed in 64 bits, since the width of a long text could overflow 32.
    int64_t used = 0;
    int32_t lastBreak = start;
    // Blanks at its start don't end the only line that shows: the frame would look empty.
    bool endsAtBlanks = start > 0 || !ShowsOneLine(r);
    for (Walker at(r, start); !at.AtEnd(); at.Step()) {
        if (at.IsLineEnd()) return AfterLineEnd(r, at.At());
        if (!width) continue;
        used += at.Width();
        const bool blank = at.IsBlank();
        if (used > width && !(blank && words)) {  // blanks at the end of a line need no room
            // Say each character is 10 pixels wide and the width is 20. In "ab cd" the blank
            // passes the limit without ending the line and sets lastBreak to 3; the 'c' then ends
            // the line there.
            if (words && lastBreak > start) return lastBreak;
            // A word wider than the line is cut in front of the character that doesn't fit. If
            // that is the first one, it is taken all the same, since MakeLines needs each line to
            // advance.
            return at.At() > start ? at.At() : at.Next();
        }
        if ((blank && endsAtBlanks) || at.IsBreak()) lastBreak = at.Next();
        endsAtBlanks |= !blank;
    }
    return r.Length();
}

// Marks on capitals reach into the line above. Only the first line has room for them. Answers how much it needs.
int32_t SetLineHeight(const TextRecord& r, TextLine& line, int32_t end) {
    int32_t ascent = 0, descent = 0, withMarks = 0;
    const auto addFont = [&](int32_t font) {
        const FontEntry* const entry = FindFont(font);
        if (!entry) return;
        ascent = std::max<int32_t>(ascent, entry->ascent);
        descent = std::max<int32_t>(descent, entry->descent);
        withMarks = std::max(withMarks, entry->ascent + entry->marks);
    };
    int32_t at = line.start;
    // The loop runs at least once, so an empty line gets the height of the font at its place.
    do {
        addFont(RunAt(r, at).font);
        at = TGetRunEnd(r, at);
    } while (at < end);
    // Leaves room for the font of what is typed next.
    if (!r.runs.empty() && r.selStart >= line.start && r.selEnd <= end) addFont(r.style.font);
    line.ascent = int16_t(ascent);
    line.height = int16_t(ascent + descent);
    // The marks of a small font may fit under the ascent of a larger one. With ascent 10 and marks
    // 4 beside ascent 12 and marks 1, the line needs 14 - 12 = 2 pixels more.
    return withMarks - ascent;
}
// Takes two widths: centerWidth leaves out the blanks at the end, and width has them unless the
// line was wrapped. So blanks typed at the end of a right-aligned line move its letters, but
// blanks at a wrap point don't.
void MeasureLine(const TextRecord& r, TextLine& line, int32_t end) {
    SetLineHeight(r, line, end);
    int32_t shownEnd = end;
    if (!(r.flags & kHexText))
        while (shownEnd > line.start && IsLineEndAt(r, PrevChar(r, shownEnd))) shownEnd = PrevChar(r, shownEnd);
    int32_t lettersEnd = shownEnd;
    while (lettersEnd > line.start) {
        const int32_t previous = PrevChar(r, lettersEnd);
        const int32_t font = RunAt(r, previous).font;
        // An incomplete UTF-16 character at the end of the text is no blank, and the test also
        // keeps TIsBlankChar from reading beyond the text.
        if (previous + (TIsUTF16Font(font) ? 2 : 1) > r.Length() || !TIsBlankChar(r.Bytes() + previous, font)) break;
        lettersEnd = previous;
    }
    // A wrapped line has no line end to strip and isn't the end of the text.
    const bool wrapped = shownEnd == end && end < r.Length();
    line.centerWidth = TRangeWidth(r, line.start, lettersEnd);
    line.width = wrapped || lettersEnd == shownEnd ? line.centerWidth : TRangeWidth(r, line.start, shownEnd);
}

// Makes the lines. width 0: they are as wide as the text.
void MakeLines(TextRecord& r, int32_t width, bool words) {
    std::vector<TextLine> old;
    size_t kept = 0;
    const int32_t hexBytes = r.flags & kHexText && width ? HexBytesPerLine(r, width) : 0;
    const bool hasNewHexLines = hexBytes && r.lines.size() > 1 && r.lines[1].start != hexBytes;  // in another font
    // Old lines can be reused only if there are some and the change has a known range; NoteAll
    // sets changeStart to -1 to rule that out.
    const bool everything = !r.laidOut || r.changeStart < 0 || r.lines.empty() || hasNewHexLines;
    if (!everything) {
        const auto behind = std::upper_bound(r.lines.begin(), r.lines.end(), r.changeStart,
                                             [](int32_t at, const TextLine& line) { return at < line.start; });
        kept = size_t(std::max<ptrdiff_t>(behind - r.lines.begin() - 2, 0));
        old.assign(r.lines.begin() + ptrdiff_t(kept), r.lines.end());
    }
    r.lines.resize(kept);
    int32_t start = old.empty() ? 0 : old[0].start;
    size_t next = 0;  // index in the old lines
    for (;;) {
        // Old starts are compared as they are after the change, so lengthChange is added: after 3
        // bytes were inserted, a line from 40 now begins at 43. Lines that begin before changeEnd
        // are dropped, since their bytes may have changed.
        while (next < old.size() &&
               (old[next].start + r.lengthChange < start || old[next].start + r.lengthChange < r.changeEnd))
            next++;
        // From a common start on, both layouts are the same, so the rest is copied with moved
        // offsets. The first old line starts at the same place by construction and proves nothing,
        // hence next > 0.
        if (next < old.size() && next > 0 && old[next].start + r.lengthChange == start) {
            for (; next < old.size(); next++) {
                r.lines.push_back(old[next]);
                r.lines.back().start += r.lengthChange;
            }
            return;
        }
        const int32_t end = start >= r.Length() ? start
                            : hexBytes          ? FindHexLineEnd(r, start, width, hexBytes)
                                                : FindLineEnd(r, start, width, words);
        r.lines.push_back({start, 0, 0, 0, 0});
        MeasureLine(r, r.lines.back(), end);
        // A text that ends with a line end has an empty line behind it: "a\n" gives lines at 0 and
        // 2. That empty line has end equal to start, which stops the loop.
        const bool more =
            end < r.Length() || (end > start && !(r.flags & kHexText) && IsLineEndAt(r, PrevChar(r, end)));
        if (!more) return;
        start = end;
    }
}

void SetContentHeight(TextRecord& r) {
    // Measures the first line anew, because it may be a kept one to which an earlier call has
    // already added the room for marks.
    int32_t marks = SetLineHeight(r, r.lines[0], LineEnd(r, 0));
    int64_t height = 0;
    for (const TextLine& line : r.lines) height += line.height;
    // The room for marks moves no text out of the frame that fits there. Frames can be a pixel lower than their text.
    const int64_t room = RectHeight(&r.frame) + 1 - height;
    // In a frame 20 pixels high, text of 18 leaves room for 3 pixels of marks, even if the font
    // asks for 5. Several lines that overflow the frame anyway get all they ask for.
    if (!r.FitsToText() && (room >= 0 || r.lines.size() == 1)) marks = int32_t(std::clamp<int64_t>(room, 0, marks));
    r.lines[0].ascent = int16_t(r.lines[0].ascent + marks);
    r.lines[0].height = int16_t(r.lines[0].height + marks);
    r.content.bottom = int32_t(std::min<int64_t>(r.content.top + height + marks, INT32_MAX / 2));
}
int32_t WidestLine(const TextRecord& r) {
    int32_t widest = 0;
    for (const TextLine& line : r.lines) widest = std::max(widest, line.width);
    return widest;
}

// First lays the text out as wide as it is. Only if a line then exceeds kWidest does the limited
// form wrap the text at the width of the frame.
void LayOutUnwrapped(TextRecord& r, bool limited) {
    MakeLines(r, 0, false);
    if (limited && WidestLine(r) > kWidest) {
        r.content.right = std::max(r.frame.right - TTextMargin(r), r.content.left + 1);
        // The lines just made are unwrapped ones. Without this, MakeLines would keep those in
        // front of the change.
        r.changeStart = -1;
        MakeLines(r, std::clamp(Width(r.content), 1, kWidest), true);
    } else {
        r.content.right = r.content.left + WidestLine(r);
    }
    SetContentHeight(r);
}

// Makes the record as large as its text. The edge or centre to which the text is aligned stays in place.
void FitFrame(TextRecord& r) {
    const int32_t margin = TTextMargin(r), width = Width(r.content);
    int32_t left = r.frame.left;
    if (r.flags & kAlignRight) {
        // With a right edge at 100, a width of 40 and a margin of 2, left becomes 55, and the
        // right edge comes out at 100 again.
        left = r.frame.right - width - 1 - 2 * margin;
    } else if (r.flags & kAlignCenter) {
        left = CentredStart(r.frame.left, r.frame.right, width + 1 + 2 * margin);
    }
    // The fields are in the order top, left, bottom, right. The frame ends one pixel above the
    // bottom of the content, which SetContentHeight allows for when it counts the room.
    Rect32 fitted = {r.frame.top, left, r.content.bottom - 1, left + 1 + width + 2 * margin};
    Rect32ToRect(&fitted, &r.frame);
    r.content.left = left + 1 + margin;
    r.content.right = r.content.left + width;
    if (!r.IsRotated()) {
        r.view = r.frame;
        return;
    }
    // The old view is needed to place the new one, as only its size follows from the turned frame.
    const Rect old = r.view;
    r.view = r.frame;
    DRotateRect(&r.view);
    const int32_t height = RectHeight(&r.view);
    const bool runsUp = r.flags & kRotatedText2, isRight = r.flags & kAlignRight;
    // The edge where the aligned side of the text lies must stay. Text that runs down begins at
    // the top, and text that runs up ends there, so the top stays for left-aligned text in the
    // first case and right-aligned text in the second.
    int32_t top = runsUp == isRight ? old.top : old.bottom - height;
    if (!isRight && r.flags & kAlignCenter) top = CentredStart(old.top, old.bottom, height);
    DOffsetRect(&r.view, old.left - r.view.left, top - r.view.top);
}

// Scrolls back when a text has become so short that the view would show empty room.
void KeepInView(TextRecord& r) {
    const int32_t margin = TTextMargin(r);
    int32_t dh = std::max(r.frame.right - r.content.right - margin, 0);
    int32_t dv = std::max(r.frame.bottom - r.content.bottom, 0);
    // Moves no further than the text has been scrolled: with 50 pixels empty on the right but only
    // 30 scrolled away on the left, it moves by 30.
    dh = std::min(dh, FrameLeft(r) - r.content.left);
    dv = std::min(dv, r.frame.top - r.content.top);
    DOffsetRect32(&r.content, dh, dv);
}

}  // namespace

// Answers the length for any offset at or beyond the end, so loops that step with it can't run
// past the text.
int32_t NextChar(const TextRecord& r, int32_t offset) {
    const int32_t length = r.Length();
    return offset < length ? TCharToByteOffset(r.Bytes(), length, offset, RunAt(r, offset).font) : length;
}
// The character in front belongs to the run of the byte at offset - 1, not to that of the offset.
// The search stops at the start of that run, for bytes before it may have another encoding.
int32_t PrevChar(const TextRecord& r, int32_t offset) {
    if (offset <= 0) return 0;
    const FontRun& run = RunAt(r, offset - 1);
    return std::max(TPrevChar(r.Bytes(), offset, run.font), r.runs.empty() ? 0 : std::min(run.start, offset - 1));
}
// False if the character at the offset isn't wholly inside the text, so callers may pass the
// length.
bool IsLineEndAt(const TextRecord& r, int32_t offset) {
    const int32_t font = RunAt(r, offset).font;
    return offset >= 0 && offset + (TIsUTF16Font(font) ? 2 : 1) <= r.Length() && TIsLineEnd(r.Bytes() + offset, font);
}
// The offset must be at a line end. Two different line end characters in a row, such as "\r\n",
// are one line end, but two equal ones are two, with an empty line between them.
int32_t AfterLineEnd(const TextRecord& r, int32_t offset) {
    const int32_t next = NextChar(r, offset);
    const bool pair = IsLineEndAt(r, next) && r.Bytes()[next] != r.Bytes()[offset];
    return pair ? NextChar(r, next) : next;
}

// Depends on the font at the start of the text, so the margin may change with that font.
int32_t TTextMargin(const TextRecord& r) {
    return r.flags & kExtraMargin ? TFontMargin(RunAt(r, 0).font) : 0;
}
// Measures run by run, each in its own font, and cuts the range to the text. For passwords and
// hexadecimal text it measures the string that is shown instead of the bytes, which has to be
// disposed of afterwards.
int32_t TRangeWidth(const TextRecord& r, int32_t start, int32_t end) {
    end = std::min(end, r.Length());
    int64_t width = 0;
    for (start = std::max(start, 0); start < end;) {
        const int32_t font = RunAt(r, start).font, runEnd = std::min(TGetRunEnd(r, start), end);
        int32_t length = runEnd - start;
        uint8_t* const shown = TXPassWordStr(r.flags, r.Bytes() + start, &length, font);
        Point32 size;
        TMeasureText(shown ? shown : r.Bytes() + start, length, font, &size);
        if (shown) DSDisposePtr(shown);
        width += size.h;
        start = runEnd;
    }
    return int32_t(std::min<int64_t>(width, INT32_MAX / 2));
}

// The negative start outlasts later calls of TNoteChange, which leave it alone until the next
// layout resets it.
void NoteAll(TextRecord& r) {
    r.dirty = true;
    r.changeStart = -1;
}
// Describes all edits since the last layout as one range. The range is in offsets of the present
// text, and lengthChange leads from old offsets behind it to new ones.
void TNoteChange(TextRecord& r, int32_t start, int32_t removed, int32_t inserted) {
    const int32_t more = inserted - removed;
    if (!r.dirty) {
        r.dirty = true;
        r.changeStart = start;
        r.changeEnd = start + inserted;
        r.lengthChange = more;
    } else if (r.changeStart >= 0) {
        r.changeStart = std::min(r.changeStart, start);
        // The old end and the removed bytes are compared before this edit moves them. Inserting 3
        // bytes at 10 gives 10 to 13; removing 2 at 20 then gives max(13, 22) - 2 = 20 as the end,
        // and lengthChange falls from 3 to 1.
        r.changeEnd = std::max(r.changeEnd, start + removed) + more;
        r.lengthChange += more;
    }
}

// Costs next to nothing when the layout is current, so callers run it before each use of the
// lines. It may change the frame and the view of texts that fit their frame.
void TXCalText(TextRecord& r) {
    if (r.laidOut && !r.dirty) return;
    if (!r.text) {
        DbgMsg(kDWarnInternal) << "no text in TXCalText";
        return;
    }
    const uint32_t layout = r.Layout();
    try {
        if (layout == kWrapAnywhere || layout == kWrapWords) {
            if (Width(r.content) < 1) DbgMsg(kDWarnInternal) << "Doc rect is not a valid rectangle";
            MakeLines(r, std::clamp(Width(r.content), 1, kWidest), layout == kWrapWords);
            SetContentHeight(r);
        } else if (r.FitsToText()) {
            // The content starts at the corner of the frame before the lines are made, because
            // FitFrame derives the new frame from it.
            r.content.left = FrameLeft(r);
            r.content.top = r.frame.top;
            LayOutUnwrapped(r, layout == kFitToTextLimited);
            FitFrame(r);
        } else if (layout == kUnwrapped || layout == kUnwrappedLimited) {
            LayOutUnwrapped(r, layout == kUnwrappedLimited);
            // Content narrower than the frame is widened to it, so that LineLeft can align short
            // lines within the whole frame.
            const int32_t room = RectWidth(&r.frame) - 1 - 2 * TTextMargin(r);
            if (Width(r.content) < room) {
                r.content.left = FrameLeft(r);
                r.content.right = r.content.left + room;
            }
        } else {
            const int32_t right = std::max(r.frame.right - TTextMargin(r), FrameLeft(r) + 1);
            r.content = {r.frame.top, FrameLeft(r), r.frame.top, right};
            // In this layout the text is one line, even if it contains line ends.
            r.lines.assign(1, {0, 0, 0, 0, 0});
            MeasureLine(r, r.lines[0], r.Length());
            SetContentHeight(r);
        }
    } catch (const std::bad_alloc&) {
        DbgMsg(kDWarnInternal) << "Couldn't allocate lt";
        // With no lines at all, laidOut and dirty keep their values, so the next call tries again.
        if (r.lines.empty()) return;
    }
    if (!r.FitsToText()) KeepInView(r);
    r.laidOut = true;
    r.dirty = false;
    r.changeStart = r.changeEnd = r.lengthChange = 0;
}

Point BarSizes(const TextRecord& r) {
    // A scaled copy has no selection; these fields hold the sizes of its bars instead.
    if (r.Is(kScaledCopy)) return {int16_t(r.selEnd), int16_t(r.selStart)};
    if (r.flags & kSmallBars) return {11, 11};
    return gScrollBarSizes;
}

// Derives view and frame from the outer rectangle and puts the content back to its unscrolled
// place. It makes no lines itself, but notes what the next TXCalText has to do.
void TSetRectInternal(TextRecord& r, const Rect& outer) {
    const Point bars = BarSizes(r);
    const int32_t neededWidth = r.flags & kVerticalBar ? bars.h + 2 : 2;
    const int32_t neededHeight = r.flags & kHorizontalBar ? bars.v : 0;
    r.Set(kTooSmall, RectWidth(&outer) < neededWidth || RectHeight(&outer) < neededHeight);
    r.view = outer;
    if (r.flags & kVerticalBar) r.view.right = int16_t(std::max(outer.right - bars.h, INT16_MIN));
    if (r.flags & kHorizontalBar) r.view.bottom = int16_t(std::max(outer.bottom - bars.v, INT16_MIN));
    // The old sizes must be taken before the frame is overwritten, since they decide below what is
    // laid out again.
    const int32_t oldWidth = RectWidth(&r.frame), oldHeight = RectHeight(&r.frame);
    r.frame = r.view;
    if (r.IsRotated()) DRotateRect(&r.frame);

    const int32_t margin = TTextMargin(r), width = RectWidth(&r.frame), room = std::max(width - 1 - 2 * margin, 1);
    const bool mayBeWider = r.Layout() == kUnwrapped || r.Layout() == kUnwrappedLimited;
    // Unwrapped lines may be wider than the frame, so their content keeps its width. Other layouts
    // take the room there is.
    const int32_t contentWidth = mayBeWider ? std::max(Width(r.content), room) : room;
    int32_t left = FrameLeft(r);
    if (r.flags & kAlignRight) {
        // With room for 100 pixels and content of 160, the content starts 60 pixels further left,
        // so that its end shows.
        left = left + room - contentWidth;
    } else if (r.flags & kAlignCenter) {
        left = left + (room - contentWidth) / 2;
    }
    const int32_t height = r.content.bottom - r.content.top;
    r.content = {r.frame.top, left, r.frame.top + height, left + contentWidth};
    r.ForgetColumn();
    if (width != oldWidth || r.FitsToText()) NoteAll(r);
    if (RectHeight(&r.frame) != oldHeight) TNoteChange(r, 0, 0, 0);  // the first line may have another height or end
}

// The end includes the line end characters, as it is the start of the next line; ShownEnd leaves
// them out.
int32_t LineEnd(const TextRecord& r, size_t line) {
    return line + 1 < r.lines.size() ? r.lines[line + 1].start : r.Length();
}
// Adds up the heights of the lines above, so its cost grows with the index. An index equal to the
// number of lines gives the bottom of the text.
int32_t LineTop(const TextRecord& r, size_t line) {
    int32_t top = r.content.top;
    for (size_t i = 0; i < line && i < r.lines.size(); i++) top += r.lines[i].height;
    return top;
}
size_t LineOf(const TextRecord& r, int32_t offset, bool atLineStart) {
    const auto after = std::upper_bound(r.lines.begin(), r.lines.end(), offset,
                                        [](int32_t at, const TextLine& line) { return at < line.start; });
    const size_t line = after == r.lines.begin() ? 0 : size_t(after - r.lines.begin()) - 1;
    const bool wrapPoint =
        line > 0 && r.lines[line].start == offset && !(r.flags & kHexText) && !IsLineEndAt(r, PrevChar(r, offset));
    return wrapPoint && !atLineStart ? line - 1 : line;
}
int32_t LineLeft(const TextRecord& r, const TextLine& line) {
    if (r.flags & kAlignRight) return r.content.right - line.width;
    // Blanks at the end are left out of centerWidth, so typing one doesn't shift the centred
    // letters.
    if (r.flags & kAlignCenter) return r.content.left + (Width(r.content) - line.centerWidth) / 2;
    return r.content.left;
}
int32_t ShownEnd(const TextRecord& r, size_t line) {
    int32_t end = LineEnd(r, line);
    if (!(r.flags & kHexText))
        while (end > r.lines[line].start && IsLineEndAt(r, PrevChar(r, end))) end = PrevChar(r, end);
    return end;
}
int32_t PlaceInLine(const TextRecord& r, size_t index, int32_t offset) {
    return LineLeft(r, r.lines[index]) + TRangeWidth(r, r.lines[index].start, offset);
}
// Answers the place between characters nearest to h, while character gets the one that h lies on.
// Left of the line both are its start; right of it, they are its shown end and its last character.
int32_t OffsetInLine(const TextRecord& r, size_t index, int32_t h, int32_t* character) {
    const int32_t start = r.lines[index].start, end = ShownEnd(r, index), distance = h - LineLeft(r, r.lines[index]);
    int32_t width = 0;
    if (character) *character = std::max(PrevChar(r, end), start);
    Walker at(r, start);
    for (; at.At() < end; at.Step()) {
        const bool hex = r.flags & kHexText;  // the width of a byte depends on its place in a pair
        const int32_t nextWidth = hex ? TRangeWidth(r, start, at.Next()) : width + at.Width();
        if (nextWidth > distance) {
            if (character) *character = at.At();
            // For a character from 10 to 20, a distance of 14 gives the place before it, and 15
            // the place behind it.
            return distance - width >= nextWidth - distance ? at.Next() : at.At();
        }
        width = nextWidth;
    }
    return at.At();
}
// The point is on the baseline of the line, not at its top. It is in the coordinates of the frame,
// before any rotation.
Point32 TOffsetToPoint(const TextRecord& r, int32_t offset, bool atLineStart) {
    if (r.lines.empty()) {
        DbgMsg(kDWarnInternal) << "No line table";
        return {};
    }
    const size_t index = LineOf(r, offset, atLineStart);
    return {LineTop(r, index) + r.lines[index].ascent, PlaceInLine(r, index, offset)};
}

// With kRotatedText1 lines run down the screen and follow each other from right to left, so the
// bottom of the frame becomes the left of the view. With kRotatedText2 they run up and follow from
// left to right.
Rect TextFrame::ToScreen(const Rect& r) const {
    Rect out = r;
    if (flags & kRotatedText1) {
        DSetRect(&out, view.left + frame.bottom - r.bottom, view.top + r.left - frame.left,
                 view.left + frame.bottom - r.top, view.top + r.right - frame.left);
    } else if (flags & kRotatedText2) {
        DSetRect(&out, view.left + r.top - frame.top, view.top + frame.right - r.right,
                 view.left + r.bottom - frame.top, view.top + frame.right - r.left);
    }
    return out;
}
Point32 TextFrame::ToScreen(Point32 p) const {
    if (flags & kRotatedText1) return {view.top + p.h - frame.left, view.left + frame.bottom - p.v};
    if (flags & kRotatedText2) return {view.top + frame.right - p.h, view.left + p.v - frame.top};
    return p;
}
Point TextFrame::FromScreen(Point p) const {
    Point32 turned = {p.v, p.h};
    if (flags & kRotatedText1) {
        // The one is subtracted because a point from the screen stands for a pixel: the column at
        // view.left is the last row of the frame, bottom - 1.
        turned = {frame.bottom - 1 - (p.h - view.left), frame.left + (p.v - view.top)};
    } else if (flags & kRotatedText2) {
        turned = {frame.top + (p.h - view.left), frame.right - 1 - (p.v - view.top)};
    }
    Point32ToPoint(&turned, &p);
    return p;
}

// Needs a current layout. Points above the text give its start and points below it its end; to the
// sides, the nearest place in the line counts.
int32_t TPointToOffsetInternal(const TextRecord& r, Point screen, bool* atLineStart, int32_t* character) {
    bool ignored;
    if (!atLineStart) atLineStart = &ignored;
    if (character) *character = 0;
    *atLineStart = true;
    if (r.Is(kTooSmall)) return 0;
    if (r.lines.empty()) {
        DbgMsg(kDWarnInternal) << "No sysTE";
        return 0;
    }
    const Point p = r.Frame().FromScreen(screen);
    if (p.v < r.content.top) return 0;
    if (p.v >= r.content.bottom) {
        *atLineStart = false;
        if (character) *character = PrevChar(r, r.Length());
        return r.Length();
    }
    size_t index = 0;
    // Stops at the last line even if the heights should not reach the point.
    for (int32_t bottom = r.content.top + r.lines[0].height; p.v >= bottom && index + 1 < r.lines.size();)
        bottom += r.lines[++index].height;
    const int32_t offset = OffsetInLine(r, index, p.h, character);
    *atLineStart = offset == r.lines[index].start;
    return offset;
}
int32_t TPointToOffset(TextRecord* text, Point p) {
    if (!GivenText(text)) return 0;
    TXCalText(*text);
    return TPointToOffsetInternal(*text, p, nullptr);
}

// Answers -1 without a text or when it could not be laid out, which differs from a count.
int32_t TGetLineCount(TextRecord* text) {
    if (!GivenText(text)) return -1;
    TXCalText(*text);
    return text->laidOut ? int32_t(text->lines.size()) : -1;
}
// The pointer leads into the line table and holds only until the lines are made again.
static const TextLine* FindLine(TextRecord* text, int32_t line) {
    if (!GivenText(text)) return nullptr;
    TXCalText(*text);
    return line >= 0 && size_t(line) < text->lines.size() ? &text->lines[size_t(line)] : nullptr;
}
// Both results are set to 0 if there is no such line, and either pointer may be null.
bool TGetLineRange(TextRecord* text, int32_t line, int32_t* start, int32_t* end) {
    const TextLine* const found = FindLine(text, line);
    if (start) *start = found ? found->start : 0;
    if (end) *end = found ? LineEnd(*text, size_t(line)) : 0;
    return found != nullptr;
}
int32_t TGetLineHeight(TextRecord* text, int32_t line) {
    const TextLine* const found = FindLine(text, line);
    return found ? found->height : 0;
}
// Covers the full width of the content, not just the letters, and is in screen coordinates.
MgErr TGetLineRect(TextRecord* text, int32_t line, Rect* out) {
    *out = {};
    const TextLine* const found = FindLine(text, line);
    if (!found) return kErrBadArg;
    const int32_t top = LineTop(*text, size_t(line));
    const Rect32 wide = {top, text->content.left, top + found->height, text->content.right};
    Rect32ToRect(&wide, out);
    *out = text->Frame().ToScreen(*out);
    return kErrNone;
}
// On failure the handle in out is disposed of, including one that the caller passed in. The range
// is written in either case, and is 0 to 0 for a line that doesn't exist.
MgErr TGetLineText(TextRecord* text, int32_t line, LStrHandle* out, int32_t* start, int32_t* end) {
    int32_t first, last;
    const bool found = TGetLineRange(text, line, &first, &last);
    if (start) *start = first;
    if (end) *end = last;
    UHandle* const handle = reinterpret_cast<UHandle*>(out);
    const size_t length = size_t(last - first);
    const MgErr err = found ? DSSetHandleSizeOrNewHandle(handle, sizeof(int32_t) + length) : kErrBadArg;
    if (err) {
        DSDisposeHandleVar(handle);
        return err;
    }
    (**out)->cnt = int32_t(length);
    if (length) memcpy((**out)->str, text->Bytes() + first, length);
    return kErrNone;
}
int32_t TGetTopLine(TextRecord* text, int32_t* line) {
    *line = 0;
    if (!GivenText(text) || text->Is(kTooSmall)) return 0;
    TXCalText(*text);
    int32_t bottom = text->content.top;
    for (const TextLine& each : text->lines) {
        bottom += each.height;
        if (bottom > text->frame.top) break;
        ++*line;
    }
    return text->frame.top - bottom;
}

// The bars lie inside the outer rectangle but outside the view, so the sides of the view tell them
// apart.
int32_t TFindPart(TextRecord* text, Point p) {
    if (!GivenText(text) || text->Is(kTooSmall)) return kOutsideText;
    Rect outer;
    TGetOuterRect(text, &outer);
    if (!DPtInRect(PackPoint(p), &outer)) return kOutsideText;
    const Rect& view = text->view;
    if (p.h >= view.right && p.v < view.bottom) return kInVerticalBar;
    if (p.v >= view.bottom && p.h < view.right) return kInHorizontalBar;
    return text->flags & kAnySelection ? kInText : kInDisplayText;
}
bool TPtInSelection(TextRecord* text, Point p) {
    if (!GivenText(text) || !(text->flags & ~uint32_t{kDimmedText}) || !text->Is(kActiveText)) return false;
    TextRecord& r = *text;
    if (r.selStart == r.selEnd) return false;
    TXCalText(r);
    const int32_t offset = TPointToOffsetInternal(r, p, nullptr);
    const Point in = r.Frame().FromScreen(p);
    if (offset > r.selStart && offset < r.selEnd) return true;
    // The nearest place is the start of the selection also for points a little left of it, so the
    // position decides. The start is taken on the later line at a wrap point, and the end on the
    // earlier one.
    if (offset == r.selStart) return in.h >= TOffsetToPoint(r, offset, true).h;
    if (offset != r.selEnd) return false;
    const Point32 end = TOffsetToPoint(r, offset, false);
    const TextLine& line = r.lines[LineOf(r, offset, false)];
    // The height has to be tested too, because points below the whole text also give the last
    // offset.
    return in.h <= end.h && in.v < end.v - line.ascent + line.height;
}

// Simple means a single line or kOneLine layout, one font, and no selection, scrolling or fitted
// frame. A text that hasn't been laid out passes without these tests.
bool TIsSimpleText(const TextRecord& r) {
    if (!r.laidOut) return true;
    if ((r.Layout() != kOneLine && r.lines.size() > 1) || r.FitsToText()) return false;
    if (r.Is(kActiveText) || r.flags & kShowsSelection || r.content.top != r.frame.top) return false;
    if (r.Layout() == kUnwrapped && Width(r.content) >= RectWidth(&r.frame) && r.content.left != FrameLeft(r))
        return false;
    return r.runs.size() < 2;
}

// Counts from the first line in view until the wanted number is reached. A line cut off at the
// bottom counts if its upper half shows, and a line higher than the whole rectangle ends the count
// with false.
static bool LinesVisible(TextRecord& r, int32_t wanted) {
    int32_t index;
    TGetTopLine(&r, &index);
    Rect outer;
    TGetOuterRect(&r, &outer);
    const int32_t height = RectHeight(&outer), bottom = r.frame.top + height;
    int32_t top = LineTop(r, size_t(index));
    for (; wanted > 0 && size_t(index) < r.lines.size() && top < bottom; index++) {
        const int32_t line = r.lines[size_t(index)].height;
        if (line > height) return false;
        if (top + line / 2 < bottom) wanted--;
        top += line;
    }
    return wanted <= 0;
}
// A text with fewer than three lines also fails the count, so true doesn't yet mean that something
// is hidden.
bool TNeedsOverflowMarks(TextRecord& r) {
    return !r.Is(kActiveText) && r.flags & kOverflowMarks && !(r.flags & kVerticalBar) && !LinesVisible(r, 3);
}
// Bit 1 stands for text hidden at the left or top, and bit 2 for the right or bottom. Up to 4
// pixels of overhang are ignored.
int32_t TOverflowSides(const TextRecord& r) {
    constexpr int32_t slack = 4;
    int32_t left = r.content.left, width = Width(r.content);
    if (r.lines.size() == 1) {  // the line may be wider than the content, which fits the view
        left = LineLeft(r, r.lines[0]);
        width = r.lines[0].width;
    }
    if (TIsSimpleText(r) && r.flags & (kAlignRight | kAlignCenter)) {  // such a text is drawn without its content
        const int32_t room = RectWidth(&r.frame) - width;
        // A centred line of 120 pixels in a frame from 0 to 100 reaches from -10 to 110 and sets
        // both bits. Right-aligned it reaches from -20 to 100 and sets only the first.
        left = r.frame.left + (r.flags & kAlignRight ? room : room / 2);
    }
    const int32_t right = left + width;
    int32_t sides = 0;
    if (left < r.frame.left - slack || r.content.top < r.frame.top - slack) sides |= 1;
    if (right > r.frame.right + slack || r.content.bottom > r.frame.bottom + slack) sides |= 2;
    return sides;
}
