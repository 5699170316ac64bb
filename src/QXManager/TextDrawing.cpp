// Draws texts on the screen, and inverts selections.
#include <algorithm>

#include "QXManager/ColorPixels.h"
#include "QXManager/DrawProcs.h"
#include "QXManager/Fades.h"
#include "QXManager/FontsPriv.h"
#include "QXManager/Pens.h"
#include "QXManager/PostScriptPriv.h"
#include "QXManager/Shapes.h"
#include "QXManager/TextRecordPriv.h"
#include "QXManager/qxpict.h"
#include "mgcore/DebugStream.h"
#include "mgcore/MemoryManager.h"
#include "qxrt/Images.h"

namespace {

// Texts come here either as bytes with a rectangle or as a text record, and both end in DrawPiece,
// which draws one run of one style from a point on the base line. One-line texts are placed
// directly from their measured size. Other layouts go through a record, whose line table must
// exist before lines or highlights can be drawn. Placement is worked out in an unturned frame and
// turned to the screen at the last moment. Pens and clips are changed inside scope objects, and a
// background is painted before the text's own pen is selected.
constexpr uint32_t kWhite = 0xFFFFFF, kDimmedColor = kNoColor + 7, kBarCorner = kNoColor + 0xB;
constexpr uint32_t kBoxLayout = 8;  // layout of text records for one line, a pixel from the edge

uint32_t TextColor(ColorPair colors) {
    return uint32_t(colors);
}
uint32_t BackColor(ColorPair colors) {
    return uint32_t(colors >> 32);
}
// The text colour takes the low 32 bits and the background the high ones: 0x112233 on 0xFFFFFF
// gives 0x00FFFFFF00112233. The background is widened first, since shifting a 32-bit value by 32
// is undefined.
ColorPair Pair(uint32_t text, uint32_t background) {
    return text | uint64_t{background} << 32;
}
// Reduces a colour to one bit: an index other than 0 at depth 1 gives black, index 0 gives white.
// XOR with kWhite then gives the opposite, which callers use as a contrasting background.
uint32_t BlackOrWhite(uint32_t color) {
    return DColorToMIndex(color, 1) ? 0 : kWhite;
}
void Select(uint32_t color) {
    DSelectNormPen(color, BlackOrWhite(color));
}

// Limits drawing to a rectangle until the end of the scope. The earlier clip is copied before it
// is changed. Copying is disabled, as a second destructor would restore the clip twice.
class ClipScope {
public:
    ClipScope(bool needed, const Rect& r) : m_on(needed), m_isWindow(gPort.kind == kWindowImage), m_port(gPort.clip) {
        Rect both;
        if (m_on && m_isWindow) {
            WLimitClipRect(&r, &m_window);
        } else if (m_on) {
            // The new clip is the part shared with the old one, so a scope can shrink the drawing
            // area but not widen it.
            DSectRect(&r, &m_port, &both);
            DSetClip(&both);
        }
    }
    ~ClipScope() {
        if (m_on) m_isWindow ? WRestoreClip(&m_window) : DSetClip(&m_port);
    }
    ClipScope(const ClipScope&) = delete;
    ClipScope& operator=(const ClipScope&) = delete;

private:
    // Remembered from the constructor, so that the destructor undoes the same kind of change even
    // if the port has become another by then.
    const bool m_on, m_isWindow;
    const Rect m_port;
    WClipSave m_window;
};

// kNoColor means that whatever lies beneath stays visible. This changes the current pen, so
// callers open a PenScope first and select the text colour afterwards.
void PaintBackground(const Rect& r, uint32_t color) {
    if (color == kNoColor || DEmptyRect(&r)) return;
    Select(color);
    DPaintRect(&r);
}

// Draws a piece in one style with the current pen, and answers its width. at: a point of the base line, in the frame.
int32_t DrawPiece(const TextFrame& frame, Point32 at, uint32_t textFlags, const uint8_t* bytes, int32_t length,
                  int32_t font) {
    const FontEntry* entry = FindFont(font);
    // A width of 0 leaves the caller's place in the line where it was.
    if (!entry || length < 1) return 0;
    // A result other than null replaces the bytes, and the length changes with it. Measuring and
    // drawing must both use this form, and it has to be disposed of here.
    uint8_t* const shown = TXPassWordStr(textFlags, bytes, &length, font);
    const std::string text = TextForX(*entry, shown ? shown : bytes, length);
    Point32 size;
    TMeasureText(shown ? shown : bytes, length, font, &size);

    const Point32 start = frame.ToScreen(at);
    // If both rotation flags are set, the first one wins.
    const TextTurn turn = frame.flags & kRotatedText1   ? TextTurn::kDownwards
                          : frame.flags & kRotatedText2 ? TextTurn::kUpwards
                                                        : TextTurn::kNone;
    if (gPort.kind == kPrintPageImage) {
        PSDrawTextPiece(start, shown ? shown : bytes, length, font, size, turn);
        entry = FindFont(font);  // it may have made another one
    } else {
        TXDrawTextRun(*entry, start.h - gPort.originH, start.v - gPort.originV, text, turn);
    }
    if (shown) DSDisposePtr(shown);
    // The line is built in the unturned frame and then turned like the text, so it follows rotated
    // text as well.
    const auto drawLine = [&](int32_t v) {
        const Rect32 line = {v, at.h, v + 1, at.h + size.h};
        Rect r;
        Rect32ToRect(&line, &r);
        r = frame.ToScreen(r);
        DPaintRect(&r);
    };
    // The underline lies one pixel under the base line, or on it when the descent is just 1:
    // min(1, 1 - 1) is 0.
    if (entry->style & kUnderline) drawLine(at.v + std::min<int32_t>(1, entry->descent - 1));
    // With an ascent of 12 the line runs 4 pixels above the base line.
    if (entry->style & kStrikeout) drawLine(at.v - entry->ascent / 3);
    return size.h;
}

void DrawOneLine(const Rect& r, uint32_t flags, const uint8_t* bytes, int32_t length, int32_t font, ColorPair colors) {
    TextFrame frame = {r, r, flags};
    // From here on the text is laid out as if it ran horizontally; DrawPiece turns the result
    // back. The rectangle r itself stays in screen coordinates, for the clip and the background.
    if (flags & kRotatedText) DRotateRect(&frame.frame);
    Rect in = frame.frame;
    if (flags & kExtraMargin) DInsetRect(&in, TFontMargin(font), 0);
    // Blanks at the end would push centred text to the left. The loop goes back one byte at a
    // time, which would split the two-byte units of a UTF-16 font.
    if (flags & kAlignCenter && !TIsUTF16Font(font))
        while (length > 0 && TIsBlankChar(bytes + length - 1, font)) length--;

    // The shown form gets a length of its own, because DrawPiece makes that form again from the
    // original bytes and needs their length.
    int32_t shownLength = length;
    uint8_t* const shown = TXPassWordStr(flags, bytes, &shownLength, font);
    Point32 size;
    TMeasureText(shown ? shown : bytes, shownLength, font, &size);
    if (shown) DSDisposePtr(shown);
    int16_t ascent = 0;
    uint16_t style = 0;
    TGetFontMetrics(font, &ascent, nullptr, nullptr);
    TGetFontInfo(font, nullptr, nullptr, &style, nullptr);

    const int32_t edge = (flags & kTextLayout) == kBoxLayout;
    int32_t left = in.left + edge;
    if (flags & kAlignRight) {
        left = in.right - size.h;
    } else if (flags & kAlignCenter) {
        // A text of 40 in a frame 100 wide starts 30 from the left. Text that is too wide starts
        // left of the frame and loses both ends equally.
        left = in.left + (RectWidth(&in) - size.h + edge) / 2;
    }
    // Marks on capitals get the room that the line leaves. Menus and buttons have it around the text.
    const bool isCentred = !(flags & kCenterVertically) != !(flags & kCenterVertically2);
    // The room is negative when the text is higher than the frame.
    const int32_t room = RectHeight(&in) - size.v, marks = TFontMarks(font);
    // Text that isn't centred moves down by the marks' height at most: with marks of 3, a room of
    // 5 gives 3, a room of 1 gives 2 and a negative room gives 0.
    int32_t top = in.top + (isCentred ? room / 2 : std::clamp(room + 1, 0, marks));
    // With a room of 4 and marks of 3, centring would leave 2 pixels above the text; this makes it
    // 3.
    if (isCentred && edge && !(flags & kAlignCenter)) top = std::max(top, in.top + std::min(room, marks));

    // The clip is changed just for text that can reach outside the rectangle: it is too large, or
    // it has a style whose strokes may pass the measured box.
    const bool cut = size.h > RectWidth(&in) || size.v > RectHeight(&in) || style & (kItalic | kUnderline | kStrikeout);
    const ClipScope clip(cut, r);
    const PenScope pen;
    uint32_t color = TextColor(colors), background = BackColor(colors);
    // Dimming applies when kDimmedText is set and the kAnySelection bits are all clear.
    const bool dimmed = (flags & (kAnySelection | kDimmedText)) == kDimmedText;
    bool stippled = false;
    if (dimmed) {
        color = kDimmedColor;
        // A dimmed colour can't be told apart on a black and white screen, or when it maps to the
        // same display colour as the background. A gray pattern pen is used then.
        stippled = DIsBW() || (background != kNoColor && DColorToXColor(color) == DColorToXColor(background));
    }
    // This has to come before the text's pen is chosen, because painting selects the background
    // colour.
    PaintBackground(r, background);
    if (stippled) {
        DSelectPen(gGrayOutPen, 0, kWhite);
    } else {
        Select(color);
    }
    DrawPiece(frame, {top + ascent, left}, flags, bytes, length, font);
}

void DrawLine(const TextRecord& r, const TextFrame& frame, size_t index, int32_t top) {
    const TextLine& line = r.lines[index];
    const int32_t end = ShownEnd(r, index);
    Point32 at = {top + line.ascent, LineLeft(r, line)};
    // Each piece advances the pen by its drawn width. The loop ends at the line's shown end, or as
    // soon as a piece would begin beyond the right edge of the frame.
    for (int32_t start = line.start; start < end && at.h < r.frame.right;) {
        const FontRun& run = RunAt(r, start);
        // A run can go on over several lines, so the piece stops at whichever comes first, the
        // run's end or the line's.
        const int32_t runEnd = std::min(TGetRunEnd(r, start), end);
        Select(run.color);
        at.h += DrawPiece(frame, at, r.flags, r.Bytes() + start, runEnd - start, run.font);
        start = runEnd;
    }
}

void DrawLines(TextRecord& r) {
    const ClipScope clip(true, r.view);
    const PenScope pen;
    uint32_t background = r.background;
    // Active text is redrawn while it changes, and without a background the old characters would
    // stay beneath the new. It gets the opposite of its colour's black or white: white behind dark
    // text.
    if (background == kNoColor && r.Is(kActiveText)) background = BlackOrWhite(r.style.color) ^ kWhite;
    PaintBackground(r.view, background);
    const TextFrame frame = r.Frame();
    int32_t top = r.content.top;
    for (size_t i = 0; i < r.lines.size() && top < r.frame.bottom; i++) {
        // Lines above the frame aren't drawn, but their heights still count, or the visible lines
        // would move up.
        if (top + r.lines[i].height > r.frame.top) DrawLine(r, frame, i, top);
        top += r.lines[i].height;
    }
    if (!r.Is(kHighlightDrawn)) return;
    r.Set(kHighlightDrawn, false);  // the drawing has painted over the old highlight
    TToggleHilite(r);
}

// Fades the text towards its hidden parts, and draws arrows that point there.
void DrawOverflowMarks(TextRecord& r) {
    // Bit 1 stands for text hidden on the left, bit 2 for text hidden on the right; both may be
    // set.
    const int32_t sides = TOverflowSides(r);
    Rect outer;
    TGetOuterRect(&r, &outer);
    const uint32_t background = r.background == kNoColor ? 0xF3F5F6 : r.background;
    uint32_t color;
    DBlendColor(r.style.color, background, &color, 0.5);
    constexpr int32_t kFadedWidth = 30;
    Rect strip = outer;
    // The strip stays inside a narrow box: a box 20 wide gives a strip of 20, not 30. The sum is
    // made in 32 bits before it is narrowed to 16.
    strip.right = int16_t(std::min<int32_t>(outer.left + kFadedWidth, outer.right));
    if (sides & 1) {
        // The fade comes first, as it would otherwise cover the arrow.
        DFadeTowards(strip, background, false);
        DrawArrowTowardsDownLeftOrRight(&strip, color, kLeftShape);
    }
    strip = outer;
    strip.left = int16_t(std::max<int32_t>(outer.right - kFadedWidth, outer.left));
    if (sides & 2) {
        DFadeTowards(strip, background, true);
        DrawArrowTowardsDownLeftOrRight(&strip, color, kRightShape);
    }
}

}  // namespace

void ScreenDrawTextInRect(const Rect* r, uint32_t flags, const uint8_t* bytes, int32_t length, int32_t font,
                          ColorPair colors, ColorPair highlight) {
    gTextErr = 0;
    if (!r) {
        DbgMsg(kDWarn) << "bad parameter";
        return;
    }
    // While a port records, the call is stored with its arguments and nothing is drawn. Calls with
    // an empty rectangle or no text are stored too, since those tests come later.
    if (gPort.recording) return IRecord(18, length, r, flags, bytes, font, colors, highlight);
    if (DEmptyRect(r)) return;
    // Without text the background is still painted, which clears what was there.
    if (length < 1 || !bytes) {
        const PenScope pen;
        return PaintBackground(*r, BackColor(colors));
    }
    if (!TIsValidFont(font)) font = gStandardFonts.application;
    uint32_t layout = flags & kTextLayout;
    // The rectangle is the caller's and can't grow here, so a text that wants to fit its box is
    // drawn as a single line.
    if (layout == kFitToText) {
        DbgMsg(kDWarnInternal) << "TBox and autosize can cause infinite inval loop";
        flags &= ~uint32_t{kTextLayout | kDimmedText};
        layout = kOneLine;
    }
    if (layout == kOneLine || layout == kBoxLayout) return DrawOneLine(*r, flags, bytes, length, font, colors);
    // Other layouts may need several lines, so a temporary record does the work. Dimming isn't
    // passed on to it.
    TextRecord* const text =
        TNew(r, flags & ~uint32_t{kDimmedText}, bytes, length, font, TextColor(colors), BackColor(colors));
    if (!text) return;
    DDrawTextRecPlain(text);
    TDispose(text);
}

// Draws the text twice: first in embossColor, one pixel lower and further right, then in its own
// colour on top. The background is painted with the lower copy. Without emboss, or with a null
// rectangle, there is one ordinary call.
void DDrawTextInRectEmbossed(const Rect* r, uint32_t flags, const uint8_t* text, int32_t length, int32_t font,
                             uint32_t embossColor, ColorPair colors, ColorPair highlight, bool emboss) {
    if (emboss && r) {
        Rect lower = *r;
        DOffsetRect(&lower, 1, 1);
        DDrawTextInRect(&lower, flags, text, length, font, Pair(embossColor, BackColor(colors)), highlight);
        colors = Pair(TextColor(colors), kNoColor);  // a background would cover the lower text
    }
    DDrawTextInRect(r, flags, text, length, font, colors, highlight);
}

void DDrawTextRecPlain(TextRecord* text) {
    DDrawTextRec(text, 0);
}
void ScreenDrawTextRec(TextRecord* text, int32_t barStyle) {
    gTextErr = 0;
    if (!GivenText(text)) return;
    if (gPort.recording) return IRecord(19, text);
    TextRecord& r = *text;
    // A single line in one style, neither active nor showing a selection, can be drawn without
    // computing its line table.
    const bool plain =
        r.Layout() == kOneLine && r.runs.size() < 2 && !(r.flags & kShowsSelection) && !r.Is(kActiveText);
    if (!plain) TXCalText(r);
    if (r.Is(kTooSmall)) {
        const PenScope pen;
        return PaintBackground(r.view, r.background);
    }
    if (TIsSimpleText(r)) {
        const FontRun& style = RunAt(r, 0);
        // The layout is forced to kBoxLayout, which ScreenDrawTextInRect draws directly. A layout
        // of several lines would make it create another record.
        DDrawTextInRect(&r.view, (r.flags & ~uint32_t{kTextLayout}) | kBoxLayout, r.Length() ? r.Bytes() : nullptr,
                        r.Length(), style.font, Pair(style.color, r.background), kBlackOnWhite);
    } else if (r.laidOut) {
        DrawLines(r);
    } else {
        DbgMsg(kDWarnInternal) << "line table hasn't been computed";
    }
    TDrawScrollBars(r, barStyle);
    if (TNeedsOverflowMarks(r)) DrawOverflowMarks(r);
}

void TDrawScrollBars(const TextRecord& r, int32_t barStyle) {
    if (r.Is(kTooSmall) || !(r.flags & (kVerticalBar | kHorizontalBar))) return;
    const Point sizes = BarSizes(r);
    // The bars lie outside the view, along its bottom and right edges. These two rectangles serve
    // to find the corner; the bars' own come from GetBar.
    Rect below = r.view, beside = r.view;
    below.top = r.view.bottom;
    below.bottom = int16_t(below.top + sizes.v);
    beside.left = r.view.right;
    beside.right = int16_t(beside.left + sizes.h);
    for (const uint32_t bar : {kHorizontalBar, kVerticalBar}) {
        if (!(r.flags & bar)) continue;
        const TextBar numbers = GetBar(r, bar == kVerticalBar);
        DrawSBar(&numbers.rect, numbers.value, numbers.visible, numbers.total, nullptr, nullptr, bar == kVerticalBar,
                 barStyle);
    }
    // The corner exists just when both bars do. With a view ending at 200 across and 100 down and
    // bars 16 thick, it covers 200 to 216 and 100 to 116.
    if (~r.flags & (kVerticalBar | kHorizontalBar)) return;
    const PenScope pen;
    PaintBackground({below.top, beside.left, below.bottom, beside.right}, kBarCorner);
}

// Supplies real colours where the record has none: white for missing text colour, and for a
// missing background the opposite of the text's black or white.
uint64_t HighlightColors(const TextRecord& r) {
    const uint32_t color = r.style.color == kNoColor ? kWhite : r.style.color;
    return Pair(color, r.background == kNoColor ? BlackOrWhite(color) ^ kWhite : r.background);
}
// A highlight is hidden in the colours in which it was shown: the text may have others by then.
void HiliteSelection(TextRecord& r, bool show) {
    const bool caret = r.selStart == r.selEnd;
    if (show) r.highlight = HighlightColors(r);
    // An offset where a line wraps belongs to two lines. A range begins at the start of the later
    // one and ends at the end of the earlier one; a caret uses kAtLineStart for both ends.
    THiliteRange(r, r.selStart, !caret || r.Is(kAtLineStart), r.selEnd, caret && r.Is(kAtLineStart), r.highlight);
}
void THiliteRange(const TextRecord& r, int32_t from, bool fromAtStart, int32_t to, bool toAtStart, uint64_t colors) {
    if (!r.laidOut) {
        DbgMsg(kDWarnInternal) << "no lines";
        return;
    }
    const TextFrame frame = r.Frame();
    Rect32 view;
    RectToRect32(&r.frame, &view);
    // Areas are cut to the frame in 32 bits first, because the content of a long text can lie
    // beyond what a 16-bit Rect holds.
    const auto invert = [&](Rect32 area) {
        Rect shown;
        if (!DSectRect32(&area, &view, &area)) return;
        Rect32ToRect(&area, &shown);
        shown = frame.ToScreen(shown);
        DHiliteRect(&shown, colors, kBlackOnWhite);
    };
    const size_t firstLine = LineOf(r, from, fromAtStart), lastLine = LineOf(r, to, toAtStart);
    const int32_t top = LineTop(r, firstLine), bottom = top + r.lines[firstLine].height;
    const int32_t left = PlaceInLine(r, firstLine, from), right = PlaceInLine(r, lastLine, to);
    if (from == to) {
        // The caret is two pixels wide and ends at its character's place, kept within the content.
        // At the left edge it ends one pixel inside, so that a pixel of it remains visible after
        // the cut.
        int32_t caret = std::min(left, r.content.right);
        if (caret <= r.content.left) caret = r.content.left + 1;
        return invert({top, caret - 2, bottom, caret});
    }
    if (firstLine == lastLine) return invert({top, left, bottom, right});
    const int32_t lastTop = LineTop(r, lastLine);
    // A range over several lines takes three areas: the rest of the first line, the full lines
    // between, and the start of the last. They must not overlap, since inverting a pixel twice
    // would bring it back.
    invert({top, left, bottom, r.content.right});
    invert({bottom, r.content.left, lastTop, r.content.right});
    invert({lastTop, r.content.left, lastTop + r.lines[lastLine].height, right});
}
