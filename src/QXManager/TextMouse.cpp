// The mouse in a text, and scrolling.
#include <algorithm>

#include "QXManager/Colors.h"
#include "QXManager/TextRecordPriv.h"
#include "mgcore/DebugStream.h"
#include "windows/EventQueue.h"
#include "windows/Input.h"
#include "windows/Windows.h"

namespace {

// The text in which the mouse is followed. Programs go on meanwhile, and may close its panel.
const TextRecord* gTrackedText;

int32_t LetterWidth(const TextRecord& r) {
    Point32 size;
    // The zero in the literal completes the letter in UTF-16. A width of at least 1 keeps the
    // arrows working when nothing could be measured.
    TMeasureText(reinterpret_cast<const uint8_t*>("M\0"), TIsUTF16Font(r.style.font) ? 2 : 1, r.style.font, &size);
    return std::max(size.h, 1);
}

// These two tell how far the content can be moved: to the right and down, and to the left and up.
Point32 MostBack(const TextRecord& r) {
    // With the frame's top at 10 and the content's at -40, 50 pixels are possible. Neither value
    // is below 0, which Limited needs for its ranges.
    return {std::max(r.frame.top - r.content.top, 0), std::max(r.frame.left + 1 + TTextMargin(r) - r.content.left, 0)};
}
Point32 MostOn(const TextRecord& r) {
    return {std::max(r.content.bottom - r.frame.bottom, 0),
            std::max(r.content.right + TTextMargin(r) - r.frame.right, 0)};
}
// Limits a movement of the content to what is possible.
Point32 Limited(const TextRecord& r, int32_t dv, int32_t dh) {
    const Point32 back = MostBack(r), on = MostOn(r);
    // Positive values move the content down and right, towards its beginning. Where 50 pixels are
    // left, a wish for 80 becomes 50.
    return {std::clamp(dv, -on.v, back.v), std::clamp(dh, -on.h, back.h)};
}

// Pixels from the top of the view to the next line that begins below it.
int32_t LineStepDown(const TextRecord& r) {
    // With lines of 10 pixels, the frame at 0 and the content at -25, the line ends are -15, -5
    // and 5, so the step is 5. From -20 it is a whole line, 10.
    int32_t bottom = r.content.top;
    for (const TextLine& line : r.lines) {
        bottom += line.height;
        if (bottom > r.frame.top) break;
    }
    return std::max(bottom - r.frame.top, 0);
}
int32_t LineStepUp(const TextRecord& r) {
    int32_t top = r.content.top;
    for (const TextLine& line : r.lines) {
        // A line that ends exactly at the top of the frame is the one to go back to, hence >=.
        // With lines of 10 and the content at -20, the step is 10; at -25 the cut line is
        // completed with 5.
        if (top + line.height >= r.frame.top) break;
        top += line.height;
    }
    return std::max(r.frame.top - top, 0);
}

// Moves one line or letter towards a mouse outside the frame. The result tells whether the mouse
// was outside, even if the content could not move further.
bool TAutoScroll(TextRecord& r, Point screen) {
    const Point p = r.Frame().FromScreen(screen);
    if (r.Is(kTooSmall) || DPtInRect(PackPoint(p), &r.frame)) return false;
    const int32_t dv = p.v < r.frame.top ? LineStepUp(r) : p.v >= r.frame.bottom ? -LineStepDown(r) : 0;
    const int32_t dh = p.h < r.frame.left ? LetterWidth(r) : p.h >= r.frame.right ? -LetterWidth(r) : 0;
    TScrollText(r, Limited(r, dv, dh), true, 0);
    return true;
}

// Changes the selection, and inverts only what this adds or takes away. atLineStart: for a caret at the start of a
// line.
void TSetSelShown(TextRecord& r, int32_t anchor, int32_t moving, bool atLineStart) {
    const int32_t oldStart = r.selStart, oldEnd = r.selEnd, start = std::min(anchor, moving),
                  end = std::max(anchor, moving);
    const bool shown = r.Is(kHighlightDrawn), extends = oldStart != oldEnd && start != end;
    const bool sharesAnEnd = oldStart == start || oldEnd == end;
    // Must come before selStart and selEnd change, as the old highlight is taken away by their old
    // values.
    if (shown && !(extends && sharesAnEnd)) HiliteSelection(r, false);
    r.backwards = moving < anchor;
    r.selStart = start;
    r.selEnd = end;
    r.Set(kAtLineStart, atLineStart);
    r.Set(kHighlightDrawn, true);
    // Inverting just the difference works if both selections have content and share an end. From
    // 5-10 to 5-14, only 10-14 is inverted; from 5-10 to 12-14, the old one is removed and the new
    // one drawn whole.
    if (!shown || !(extends && sharesAnEnd)) return HiliteSelection(r, true);
    const auto change = [&](int32_t a, int32_t b, bool atStart) {
        if (a != b) THiliteRange(r, std::min(a, b), atStart, std::max(a, b), atStart, r.highlight);
    };
    // Since one end is shared, at most one of these two calls inverts something, and none does if
    // the selection stays the same.
    change(oldStart, start, true);
    change(oldEnd, end, false);
}

// Finds the word of the character under the mouse, which may lie in front of the offset. For a blank it is empty.
void WordUnderMouse(const TextRecord& r, int32_t character, int32_t offset, int32_t* start, int32_t* end) {
    TWordBounds(r, character, start, end);
    if (*start == *end) *start = *end = offset;
}

// Sets the selection for a click and the anchor from which TDragTo goes on. kTextDragFollows tells
// the caller to pass on the movements of the mouse.
int32_t ClickText(TextRecord& r, Point p, uint32_t modifiers) {
    TXCalText(r);
    if (!r.laidOut) {
        DbgMsg(kDWarnInternal) << "no lines after the layout";
        return kOutsideText;
    }
    if (!r.Is(kActiveText)) {
        r.Set(kActiveText, true);
        // The click that activates a text starts a new selection instead of extending the old one.
        modifiers &= ~uint32_t{kShiftModifier};
        if (r.background == kNoColor || r.flags & kOwnerPaints) DDrawTextRecPlain(&r);
    }
    if (r.selStart == r.selEnd) THideCaret(r, true);
    // The view ends before its bottom and right: with a bottom of 50, 60 becomes 49. The inner max
    // keeps the limits in order when the view is empty.
    p.v = int16_t(std::clamp<int32_t>(p.v, r.view.top, std::max(r.view.bottom - 1, int(r.view.top))));
    p.h = int16_t(std::clamp<int32_t>(p.h, r.view.left, std::max(r.view.right - 1, int(r.view.left))));
    bool atLineStart;
    int32_t character;
    // Must be found before the scrolling below, after which p would lie on other text.
    const int32_t offset = TPointToOffsetInternal(r, p, &atLineStart, &character);
    r.Set(kAtLineStart, atLineStart);  // the line that was clicked comes into view, not the one above it
    TScrollToOffset(&r, r.flags & kHexText ? character : offset, true);
    int32_t result = kTextDragFollows;
    if (modifiers & kShiftModifier) {
        const int32_t anchor = r.AnchorEnd();
        // A selection of words keeps the first one, unless a program has selected something else.
        if (!r.Is(kWordDrag) || (anchor != r.anchorStart && anchor != r.anchorEnd)) {
            r.Set(kWordDrag, false);
            r.anchorStart = r.anchorEnd = anchor;
        }
        TSetSelShown(r, anchor, offset, atLineStart);
    } else if (modifiers & kTripleClick) {
        r.Set(kWordDrag, false);
        TSetSelShown(r, 0, r.Length(), false);
        // No drag may follow, as it would replace the selection of the whole text.
        result = kInText;
    } else if (modifiers & kDoubleClick) {
        // The word is kept as the anchor, so that TDragTo can extend it on either side without
        // losing it.
        WordUnderMouse(r, character, offset, &r.anchorStart, &r.anchorEnd);
        TSetSelShown(r, r.anchorStart, r.anchorEnd, atLineStart);
        r.Set(kWordDrag, true);
    } else {
        r.Set(kHalfByte | kWordDrag, false);
        r.anchorStart = r.anchorEnd = offset;
        TSetSelShown(r, offset, offset, atLineStart);
    }
    r.ForgetColumn();
    TSyncCurRun(r);
    TUpdateCaret(r, 1000, true);
    return result;
}

void TrackBar(TextRecord& r, Point p, bool vertical) {
    gTrackedText = &r;
    for (;;) {
        // Found anew in every pass, because scrolling changes the value and a new layout the
        // total.
        const TextBar bar = GetBar(r, vertical);
        const int32_t code =
            TrackSBar(&bar.rect, PackPoint(p), bar.value, bar.visible, bar.total, nullptr, nullptr, vertical, 0, 1);
        // The text may be gone by now, so r must not be touched before this test.
        if (gTrackedText != &r) return;
        if (!code) break;
        TScrollByCode(r, code, false, 0);
    }
    gTrackedText = nullptr;
    if (r.Is(kActiveText) || !(r.flags & kOwnerPaints)) return;
    Rect outer;
    TGetOuterRect(&r, &outer);
    WInvalRect(gCurWind, &outer);
}

}  // namespace

// The value is the distance the content has been moved: with the view's top at 10 and the
// content's at -40 it is 50. Horizontally the margin and one pixel belong to the content, so its
// value is 0 when the content starts at left + 1 + margin.
TextBar GetBar(const TextRecord& r, bool vertical) {
    const Rect& v = r.view;
    const Point size = BarSizes(r);
    if (vertical) {
        return {{v.top, v.right, v.bottom, int16_t(v.right + size.h)},
                v.top - r.content.top,
                RectHeight(&v),
                r.content.bottom - r.content.top};
    }
    return {{v.bottom, v.left, int16_t(v.bottom + size.v), v.right},
            v.left - r.content.left + TTextMargin(r) + 1,
            RectWidth(&v),
            r.content.right - r.content.left + 1 + 2 * TTextMargin(r)};
}

// Must be called before a text goes away. The loops of TrackBar and TClick compare the pointer
// after waiting, and then leave the text alone.
void ForgetTrackedText(const TextRecord* text) {
    if (gTrackedText == text) gTrackedText = nullptr;
}

// Scroll bars are followed to the end within this call. After kTextDragFollows, the caller has to
// call TDragTo itself, as TClick does.
int32_t TPress(TextRecord* text, Point p, uint32_t modifiers) {
    gTextErr = 0;
    const int32_t part = TFindPart(text, p);
    if (part == kInVerticalBar || part == kInHorizontalBar) {
        TXCalText(*text);
        TrackBar(*text, p, part == kInVerticalBar);
    }
    return part == kInText ? ClickText(*text, p, modifiers) : part;
}
void TDragTo(TextRecord* text, Point p) {
    gTextErr = 0;
    if (!GivenText(text)) return;
    TextRecord& r = *text;
    TXCalText(r);  // the text may have changed
    // The text may have become shorter since the press, so the anchor is cut to its length.
    const int32_t anchorStart = std::min(r.anchorStart, r.Length()), anchorEnd = std::min(r.anchorEnd, r.Length());
    bool atLineStart;
    int32_t character;
    const int32_t offset = TPointToOffsetInternal(r, p, &atLineStart, &character);
    int32_t start = offset, end = offset;
    if (r.Is(kWordDrag)) WordUnderMouse(r, character, offset, &start, &end);
    // The first word stays selected. If it is 5-10, a drag into a word at 1-4 selects from 10 back
    // to 1, one into 12-16 selects 5-16, and one to 7 leaves 5-10. Without kWordDrag both anchors
    // are equal, and this is a plain selection.
    if (offset < anchorStart) {
        TSetSelShown(r, anchorEnd, std::min(start, offset), atLineStart);
    } else {
        TSetSelShown(r, anchorStart, offset > anchorEnd ? std::max(end, offset) : anchorEnd, atLineStart);
    }
    Rect outer;
    TGetOuterRect(&r, &outer);
    // Scrolling waits until the mouse has left the bars too, not just the frame.
    if (!DPtInRect(PackPoint(p), &outer)) TAutoScroll(r, p);
    TSyncCurRun(r);
    TUpdateCaret(r, 1000, true);
}

// Presses, and follows the mouse until it is released. The caller gets kInText then, never
// kTextDragFollows.
int32_t TClick(TextRecord* text, Point p, uint32_t modifiers) {
    const int32_t result = TPress(text, p, modifiers);
    if (result != kTextDragFollows) return result;
    gTrackedText = text;
    WStartTrack(0);
    for (;;) {
        WEvent event;
        WGetTrackEvent(&event, 100);
        // Programs run while this waits, so the text is tested before each use.
        if (gTrackedText != text) break;
        if (IsKey(event)) continue;
        // Idle events count as movements, so that a mouse held still outside the text goes on
        // scrolling it.
        const bool moves = event.what == weMouseDown || event.what == weMouseMove || event.what == weMouseIdle;
        // The release also sets the selection, at its own place, before the loop ends. Other
        // events that are not keys end it at once.
        if (moves || event.what == weMouseUp) TDragTo(text, event.input.where);
        if (!moves) break;
    }
    WEndTrack();
    gTrackedText = nullptr;
    return kInText;
}

// Takes the movement as it is; callers pass it through Limited first. The content is moved even if
// the text is too small to be drawn.
void TScrollText(TextRecord& r, Point32 delta, bool drawBars, int32_t barStyle) {
    if (!delta.h && !delta.v) return;
    DOffsetRect32(&r.content, delta.h, delta.v);
    if (r.Is(kTooSmall)) return;
    // Texts painted by their owner are not drawn here while inactive. The window is told to update
    // this area, and does so at once.
    if (!r.Is(kActiveText) && r.flags & kOwnerPaints) {
        Rect outer;
        TGetOuterRect(&r, &outer);
        WInvalRect(gCurWind, &outer);
        WUpdate(gCurWind);
        return;
    }
    DDrawTextRec(&r, barStyle);
    if (drawBars) TDrawScrollBars(r, barStyle);
}

// Scrolls. Codes 2 to 9 come from the arrows and the track of scroll bars: up, down, left and right by a line or
// letter, then by a page. Other codes are positions, of the horizontal bar if bit 30 is set.
void TScrollByCode(TextRecord& r, int32_t code, bool drawBars, int32_t barStyle) {
    if (r.Is(kTooSmall) || code == 0 || code == 1) return;
    TXCalText(r);
    const int32_t height = RectHeight(&r.frame), width = RectWidth(&r.frame);
    int32_t dv = 0, dh = 0;
    switch (code) {
        case 2:
            dv = LineStepUp(r);
            break;
        case 3:
            dv = -LineStepDown(r);
            break;
        case 4:
            dh = LetterWidth(r);
            break;
        case 5:
            dh = -LetterWidth(r);
            break;
        case 6:
            dv = height;
            break;
        case 7:
            dv = -height;
            break;
        case 8:
            dh = width;
            break;
        case 9:
            dh = -width;
            break;
        default: {
            // The lower 30 bits are the position. If 50 pixels lie above the frame and the
            // position is 30, the content moves down by 20.
            const int32_t position = code & 0x3FFFFFFF;
            if (code & 0x40000000) {
                dh = MostBack(r).h - position;
            } else {
                dv = MostBack(r).v - position;
            }
        }
    }
    if (code == 6 || code == 7) {  // scrolls whole lines, and keeps one of them in sight
        const int32_t line = r.lines.empty() ? 0 : r.lines[0].height;
        // In a frame of 100 with lines of 15, a page is 85. Frames of up to two lines move by
        // their full height, since little would be left of the step.
        if (height > 2 * line) dv += code == 7 ? line : -line;
    }
    TScrollText(r, Limited(r, dv, dh), drawBars, barStyle);
    r.ForgetColumn();
}
void TScroll(TextRecord* text, int32_t code) {
    gTextErr = 0;
    if (GivenText(text)) TScrollByCode(*text, code, true, 0);
}

// Returns the pixels by which the content moved, positive for down, and 0 if the line was in view
// already.
int32_t TScrollToLine(TextRecord* text, int32_t line, int32_t where, bool redraw, int32_t barStyle) {
    if (!GivenText(text) || text->Is(kTooSmall)) return 0;
    TextRecord& r = *text;
    TXCalText(r);
    if (r.lines.empty()) return 0;
    // Numbers outside the text mean its first or last line.
    const size_t index = size_t(std::clamp<int64_t>(line, 0, int64_t(r.lines.size()) - 1));
    const int32_t top = LineTop(r, index), bottom = top + r.lines[index].height;
    if (where == kLineIntoView && top >= r.frame.top && bottom <= r.frame.bottom) return 0;
    const bool toTop = where == kLineToTop || (where == kLineIntoView && top < r.frame.top);
    // With a frame from 0 to 100 and a line from 120 to 135, the content moves by -35, so that the
    // line ends at the bottom. Limited may shorten this at the ends of the text.
    const Point32 delta = Limited(r, toTop ? r.frame.top - top : r.frame.bottom - bottom, 0);
    if (redraw) {
        TScrollText(r, delta, true, barStyle);
    } else {
        // Moves the content without drawing; the caller has to draw it.
        DOffsetRect32(&r.content, 0, delta.v);
    }
    return delta.v;
}

// Moves as little as needed to show the offset, and returns whether the content moved.
bool TScrollToOffset(TextRecord* text, int32_t offset, bool redraw) {
    if (!GivenText(text) || text->Is(kTooSmall)) return false;
    TextRecord& r = *text;
    TXCalText(r);
    if (r.lines.empty()) return false;
    const Point32 at = TOffsetToPoint(r, offset, r.Is(kAtLineStart));
    const TextLine& line = r.lines[LineOf(r, offset, r.Is(kAtLineStart))];
    const int32_t top = at.v - line.ascent, bottom = top + line.height;
    int32_t dv = 0, dh = 0;
    // A line higher than the frame can't fit, so its top is shown.
    if (top < r.frame.top || line.height > RectHeight(&r.frame)) {
        dv = r.frame.top - top;
    } else if (bottom > r.frame.bottom) {
        dv = r.frame.bottom - bottom;
    }
    // Only unwrapped lines can reach beyond the frame's sides by design, so others are not moved
    // sideways.
    if (r.Layout() == kUnwrapped || r.Layout() == kUnwrappedLimited) {
        const int32_t margin = TTextMargin(r);
        if (at.h < r.frame.left + 1 + margin) {
            dh = r.frame.left + 1 + margin - at.h;
        } else if (at.h > r.frame.right - margin) {
            // With the frame's right at 200, a margin of 2 and the offset at 230, the content
            // moves by -32.
            dh = r.frame.right - margin - at.h;
        }
    }
    const Point32 delta = Limited(r, dv, dh);
    // Tested after the limits, as they may leave nothing of the wanted movement.
    if (!delta.v && !delta.h) return false;
    if (redraw) {
        TScrollText(r, delta, true, 0);
    } else {
        DOffsetRect32(&r.content, delta.h, delta.v);
    }
    return true;
}
