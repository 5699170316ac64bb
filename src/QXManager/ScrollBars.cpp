// Scroll bars: their geometry, drawing, and how they follow the mouse.
#include "QXManager/ScrollBars.h"

#include <algorithm>

#include "QXManager/Colors.h"
#include "QXManager/DrawProcs.h"
#include "QXManager/Pens.h"
#include "mgcore/DebugStream.h"
#include "mgcore/Settings.h"
#include "qxrt/Time.h"
#include "windows/EventQueue.h"
#include "windows/Windows.h"

// Lays out, draws and tracks scroll bars, and draws raised and sunken frames for buttons. Drawing
// and tracking both turn value, visible and total into a State and then into rectangles with
// SBarGetRects, so the picture and the mouse tests agree. A press enters through TrackSBar or
// TrackSBarEvent, which hands it to Press and later events to Drag or Repeat; the result tells the
// caller what to scroll before its next call. gTracking keeps the press between calls, so a
// mouse-down event has to come first, and DrawSBar reads it to show a held arrow.
Point gScrollBarSizes = {16, 16};

namespace {

// An odd part from 3 up is the second arrow or the page after the thumb, hence the tests of part &
// 1. Upright bars use 2, 3, 6 and 7; Press adds 2 for level ones. Zero means that tracking is
// over, while kNothingNow keeps it going without a scroll.
enum Part : int32_t { kNoPart = 0, kNothingNow = 1, kUpArrow = 2, kPageUp = 6, kThumb = -1 };
constexpr uint32_t kLight = kNoColor + 4, kShadow = kNoColor + 5, kLighter = kNoColor + 0x36, kDarker = kNoColor + 0x35;
constexpr int32_t kLongestWait = 50;   // ms between steps while the mouse stands still
constexpr int32_t kRepeatDelay = 500;  // ms until a pressed arrow repeats
// The top bit makes a dragged result negative, so it can't be mistaken for a part number, nor for
// zero when the value is 0. The lower 30 bits hold the value, and bit 30 tells level from upright.
constexpr uint32_t kDraggedLevel = 0xC0000000, kDraggedUpright = 0x80000000;

struct Tracking {  // what the mouse does; it can use one bar at a time
    WindHandle window;
    Rect rect;
    Point grab;  // where the mouse holds the thumb, from its corner
    SBarParts parts;
    uint32_t pressedMs;
    int32_t part;
    bool down;  // whether the arrow looks pressed
} gTracking;
bool gInLoop;  // whether TrackSBar runs

struct Colors {
    uint32_t frame, button, track, light, shadow;
    bool own;
};
Colors GetColors(const uint32_t* colors, const uint32_t* buttonColor) {
    Colors c = {colors ? *colors : kNoColor + 0xD,
                uint32_t(GetSetting(kScrollBarColor)),
                uint32_t(GetSetting(kScrollTrackColor)),
                kLight,
                kShadow,
                false};
    if (!buttonColor) return c;
    c.button = c.track = *buttonColor;
    c.own = true;
    DGetHilites(*buttonColor, &c.light, &c.shadow, 0.5, 0.5);
    return c;
}

void Paint(const Rect& r, uint32_t color) {
    if (color == kNoColor || DEmptyRect(&r)) return;
    DSelectNormPen(color, 0xFFFFFF);
    DPaintRect(&r);
}
// Draws lines along the top and left edges in one colour, and along the other edges in another.
void Edges(const Rect& r, uint32_t first, uint32_t second) {
    // A rectangle ends before its right and bottom, so its last pixels are one less. Points hold v
    // before h, and DPolyLine counts lines: 2 for three corners.
    const auto right = int16_t(r.right - 1), bottom = int16_t(r.bottom - 1);
    const Point upper[] = {{bottom, r.left}, {r.top, r.left}, {r.top, right}},
                lower[] = {{bottom, r.left}, {bottom, right}, {r.top, right}};
    DSelectNormPen(first, 0);
    DPolyLine(upper, 2);
    DSelectNormPen(second, 0);
    DPolyLine(lower, 2);
}

int32_t FirstArrow(bool vertical) {
    return vertical ? kUpArrow : kUpArrow + 2;
}
void DrawArrow(const SBarParts& parts, bool second, bool vertical, const Colors& c, bool pressed) {
    // Adding second turns up into down and left into right. A pressed arrow gets its two shades
    // swapped, so the flat frame that SBarDrawButtonFace draws in its light argument comes out in
    // the shadow colour.
    const int32_t direction = (vertical ? kArrowUp : kArrowLeft) + second;
    SBarDrawButtonFace(second ? &parts.arrow2 : &parts.arrow1, pressed ? c.shadow : c.light,
                       pressed ? c.light : c.shadow, pressed, direction, c.frame, c.button);
}
void DrawTrackAndThumb(const SBarParts& parts, const Colors& c) {
    if (c.track != kNoColor) PaintDithered(&parts.track, c.light, c.button);
    if (DEmptyRect(&parts.thumb)) return;
    SBarDrawButtonFace(&parts.thumb, c.light, c.shadow, false, kNoArrow, c.frame, c.button);
}

// The range of a bar. A disabled one shows only its arrows.
struct State {
    int32_t value, visible, total;
    bool disabled;
    bool operator==(const State&) const = default;
};
State Normalized(int32_t value, int32_t visible, int32_t total) {
    if (visible < 1 || total <= visible) return {0, 1, 2, true};
    return {std::clamp(value, 0, total - visible), visible, total, false};
}

int32_t Along(PackedPoint packed, bool vertical) {
    const Point p = UnpackPoint(packed);
    return vertical ? p.v : p.h;
}
int32_t Start(const Rect& r, bool vertical) {
    return vertical ? r.top : r.left;
}
int32_t End(const Rect& r, bool vertical) {
    return vertical ? r.bottom : r.right;
}

struct Step {
    PackedPoint point;
    State state;
    Colors colors;
    bool vertical, feedback;
};

void ShowArrow(const Step& step, bool down) {
    const bool isArrow = gTracking.part >= kUpArrow && gTracking.part < kPageUp;
    if (!isArrow || gTracking.down == down) return;
    // Set even without feedback, because DrawSBar reads it when the owner draws the bar.
    gTracking.down = down;
    if (!step.feedback) return;
    const PenScope pen;
    DrawArrow(gTracking.parts, gTracking.part & 1, step.vertical, step.colors, down);
}

// Sorts the press by its position along the bar alone, so the caller must have checked that it hit
// the bar. With a thumb from 37 to 79 and the second arrow at 184, a press at 100 gives 7 upright
// and 9 level.
int32_t Press(const Step& step) {
    const SBarParts& parts = gTracking.parts;
    const int32_t at = Along(step.point, step.vertical);
    int32_t part = kUpArrow;
    if (at >= End(parts.arrow1, step.vertical)) {
        if (at >= Start(parts.arrow2, step.vertical)) {
            part = kUpArrow + 1;
        } else if (at < Start(parts.thumb, step.vertical)) {
            part = kPageUp;
        } else if (at >= End(parts.thumb, step.vertical)) {
            part = kPageUp + 1;
        } else {
            gTracking.part = kThumb;
            const Point p = UnpackPoint(step.point);
            gTracking.grab = {int16_t(p.v - parts.thumb.top), int16_t(p.h - parts.thumb.left)};
            return kNothingNow;
        }
    }
    gTracking.part = step.vertical ? part : part + 2;
    ShowArrow(step, true);
    return gTracking.part;
}

int32_t Drag(const Step& step) {
    const int32_t trackStart = Start(gTracking.parts.track, step.vertical),
                  room = End(gTracking.parts.track, step.vertical) - trackStart -
                         (End(gTracking.parts.thumb, step.vertical) - Start(gTracking.parts.thumb, step.vertical)),
                  range = step.state.total - step.state.visible;
    const int32_t grab = step.vertical ? gTracking.grab.v : gTracking.grab.h;
    // Subtracting the grab keeps the thumb from jumping to the mouse. The upper bound can't go
    // below 0, as std::clamp needs ordered bounds and room is tested only afterwards.
    const int32_t offset = std::clamp(Along(step.point, step.vertical) - grab - trackStart, 0, std::max(room, 0));
    if (room < 1) return kNothingNow;
    // Rounds to the nearest value. With a track from 16, a grab of 10, room 126 and range 300, the
    // mouse at 100 gives offset 74 and value 176, returned as 0x800000B0 for an upright bar.
    const int32_t value = std::min(int32_t(double(offset) * range / room + 0.5), range);
    if (value == step.state.value) return kNothingNow;
    return int32_t(uint32_t(value & 0x3FFFFFFF) | (step.vertical ? kDraggedUpright : kDraggedLevel));
}

int32_t Repeat(const Step& step) {
    const SBarParts& parts = gTracking.parts;
    const int32_t part = gTracking.part;
    if (part < kPageUp) {
        const bool inside = DPtInRect(step.point, part & 1 ? &parts.arrow2 : &parts.arrow1);
        ShowArrow(step, inside);
        return inside ? part : kNothingNow;
    }
    if (!DPtInRect(step.point, &parts.track)) return kNothingNow;
    const int32_t at = Along(step.point, step.vertical);
    // Paging ends when the thumb reaches the mouse. If a page forward moved the thumb from 37..79
    // to 79..121, a mouse at 100 is now before its end, and the scrolling stops.
    const bool arrived = part & 1 ? at < End(parts.thumb, step.vertical) : at >= Start(parts.thumb, step.vertical);
    return arrived ? int32_t{kNothingNow} : part;
}

}  // namespace

bool SBarParts::operator==(const SBarParts& other) const {
    return DEqualRect(&arrow1, &other.arrow1) && DEqualRect(&arrow2, &other.arrow2) &&
           DEqualRect(&track, &other.track) && DEqualRect(&thumb, &other.thumb);
}

SBarParts SBarGetRects(const Rect& r, int32_t value, int32_t visible, int32_t total, bool vertical) {
    SBarParts parts = {};
    // Equal total and visible would divide by zero below. The value is not checked here: it must
    // lie between 0 and total - visible, as Normalized ensures.
    if (total == visible || total <= 0) return parts;
    const int32_t start = Start(r, vertical), end = End(r, vertical),
                  across = vertical ? RectWidth(&r) : RectHeight(&r);
    // Each arrow takes at most a quarter of the length, which leaves at least half for the track.
    // A bar 16 wide and 200 long gets arrows of 16 and a track of 168.
    const int32_t arrow = std::min(across, (end - start) / 4), trackStart = start + arrow, trackEnd = end - arrow;
    const int32_t track = trackEnd - trackStart;
    int32_t thumb = int32_t(int64_t{visible} * track / total);
    // The thumb is at least as long as the bar is wide. On a track no longer than that it takes
    // half instead, so that it still has room to move.
    if (across > thumb) thumb = across >= track ? track / 2 : across;
    // Divides by what can be scrolled, so the greatest value puts the thumb at the track's end.
    // Value 50 with 100 of 400 visible gives a thumb of 42 at 16 + 126 * 50 / 300 = 37.
    const int32_t thumbStart = trackStart + int32_t(double(track - thumb) * value / (double(total) - visible));
    const auto piece = [&](int32_t from, int32_t to) {
        Rect out = r;
        vertical ? DSetRect(&out, r.left, from, r.right, to) : DSetRect(&out, from, r.top, to, r.bottom);
        return out;
    };
    return {piece(start, trackStart), piece(trackEnd, end), piece(trackStart, trackEnd),
            piece(thumbStart, thumbStart + thumb)};
}
bool SBarIsThumbTracking() {
    return gTracking.part == kThumb;
}

int32_t TrackSBarEvent(const Rect* r, PackedPoint point, int32_t event, int32_t value, int32_t visible, int32_t total,
                       const uint32_t* colors, const uint32_t* buttonColor, int32_t vertical, int32_t,
                       int32_t feedback) {
    if (r && !feedback && event != weMouseIdle) WInvalRect(gCurWind, r);  // the owner draws the bar
    if (!r) return kNoPart;
    if (visible >= total && value)  // everything fits, but content that was scrolled can be scrolled back
        total = int32_t(std::min(std::abs(int64_t{value}) + visible, int64_t{INT32_MAX}));
    const Step step = {point, Normalized(value, visible, total), GetColors(colors, buttonColor), vertical != 0,
                       feedback != 0};
    if (step.state.disabled) {
        const bool wasHeld = gTracking.part && event != weMouseDown;
        // Has to be cleared before DrawSBar runs, which would otherwise still find the arrow
        // pressed.
        gTracking = {};
        // The press has scrolled to where nothing is left to scroll: its arrow comes up again.
        if (wasHeld && feedback) DrawSBar(r, value, visible, total, colors, buttonColor, vertical, 0);
        return kNoPart;
    }
    const SBarParts parts = SBarGetRects(*r, step.state.value, visible, total, vertical != 0);
    if (event == weMouseDown) {
        gTracking = {gCurWind, *r, {}, parts, MilliSecs(), kNoPart, false};
        return Press(step);
    }
    if (!gTracking.part) return kNoPart;
    const bool moves = event == weMouseMove || event == weMouseIdle || event == weLeaveWindow;
    if (event == weKey || event == weKeyRepeat) return kNothingNow;
    // The caller may have scrolled since the last event. The stored parts are renewed before Drag
    // and Repeat compare the mouse with them; the arrows don't depend on the value and aren't
    // drawn again.
    const bool moved = !(parts == gTracking.parts);
    gTracking.parts = parts;
    gTracking.rect = *r;
    if (moved && feedback) {
        const PenScope pen;
        DrawTrackAndThumb(parts, step.colors);
    }
    // Whatever is neither a move nor a key ends the tracking. ShowArrow needs the stored part and
    // rectangles, so it comes before the reset.
    if (!moves) {
        ShowArrow(step, false);
        gTracking = {};
        return kNoPart;
    }
    if (gTracking.part == kThumb) return Drag(step);
    // The unsigned difference stays right when the clock wraps. pressedMs isn't renewed, so after
    // the first 500 ms each move or idle event can scroll. Leaving the window skips the wait, so
    // Repeat can raise an arrow the mouse has left.
    const bool waits = event != weLeaveWindow && int32_t(MilliSecs() - gTracking.pressedMs) < kRepeatDelay;
    return waits ? int32_t{kNothingNow} : Repeat(step);
}

// Meant to be called in a loop. The first call handles the press at the given point; later ones
// wait for an event and take the point from it. The caller must go on until the result is 0,
// because only then does WEndTrack run and gInLoop get cleared for the next press.
int32_t TrackSBar(const Rect* r, PackedPoint point, int32_t value, int32_t visible, int32_t total,
                  const uint32_t* colors, const uint32_t* buttonColor, int32_t vertical, int32_t style,
                  int32_t feedback) {
    int32_t event = weMouseDown;
    if (gInLoop) {
        WEvent next;
        WGetTrackEvent(&next, kLongestWait);
        event = next.what;
        point = PackPoint(WPtToPort(gCurWind, &next.input.where));  // like the bar, also on a scrolled pane
    } else {
        WStartTrack(0);
        gInLoop = true;
    }
    const int32_t result =
        TrackSBarEvent(r, point, event, value, visible, total, colors, buttonColor, vertical, style, feedback);
    if (!result) {
        gInLoop = false;
        WEndTrack();
    }
    return result;
}

void DrawSBar(const Rect* r, int32_t value, int32_t visible, int32_t total, const uint32_t* colors,
              const uint32_t* buttonColor, int32_t vertical, int32_t) {
    if (!r || DEmptyRect(r)) return;
    Colors c = GetColors(colors, buttonColor);
    // Widens the range as TrackSBarEvent does: value 30 with visible 100 and total 80 makes total
    // 130, so the bar can go back to 0. The 64-bit sum can't overflow.
    if (total <= visible && value) total = int32_t(std::min(std::abs(int64_t{value}) + visible, int64_t{INT32_MAX}));
    const State state = Normalized(value, visible, total);
    SBarParts parts = SBarGetRects(*r, state.value, state.visible, state.total, vertical != 0);
    if (state.disabled && c.track != kNoColor) {
        parts.thumb = {};
        if (colors || buttonColor) {
            DBlendColor(c.frame, c.track, &c.frame, 0.67);
        } else {
            c.frame = kShadow;
        }
    }
    // Window, rectangle and, below, the part must all match, so that another bar drawn during the
    // press keeps its arrows up.
    const bool tracked = gTracking.down && gTracking.window == gCurWind && DEqualRect(&gTracking.rect, r);
    const PenScope pen;
    Paint(*r, c.track);
    DrawTrackAndThumb(parts, c);
    for (const bool second : {true, false})
        DrawArrow(parts, second, vertical != 0, c, tracked && gTracking.part == FirstArrow(vertical != 0) + second);
}

void UpdateSBar(const Rect* r, int32_t value, int32_t visible, int32_t total, int32_t oldValue, int32_t oldVisible,
                int32_t oldTotal, const uint32_t* colors, const uint32_t* buttonColor, int32_t vertical,
                int32_t style) {
    const State now = Normalized(value, visible, total), old = Normalized(oldValue, oldVisible, oldTotal);
    if (!r || now == old) return;
    if (now.disabled != old.disabled) return DrawSBar(r, value, visible, total, colors, buttonColor, vertical, style);
    const SBarParts parts = SBarGetRects(*r, now.value, now.visible, now.total, vertical != 0);
    // A small step may not move the thumb: over 126 pixels and a range of 300, values 50 and 51
    // both put it 21 pixels along.
    if (parts == SBarGetRects(*r, old.value, old.visible, old.total, vertical != 0)) return;
    const PenScope pen;
    DrawTrackAndThumb(parts, GetColors(colors, buttonColor));
}

void PaintDithered(const Rect* r, uint32_t fore, uint32_t back) {
    PenState state = {};
    state.fore = fore;
    state.back = back;
    const int32_t pen = DNewPen(gGrayPen, kPenFore | kPenBack, &state);
    if (!pen) return;
    DSelectPen(pen, 0, 0xFFFFFF);
    DPaintRect(r);
    // Puts another pen in place first, so that the one being destroyed is no longer selected.
    DSelectNormPen(0, 0);
    DDestroyPen(pen);
}

void DrawShadowFrame(const Rect* r, int32_t mode) {
    static constexpr struct {
        int32_t mode;
        uint32_t first, second;
    } kModes[] = {{1, kLighter, kDarker}, {2, kLight, kDarker},    {3, kDarker, kLight},
                  {4, kLighter, kShadow}, {5, kShadow, kLighter},  {8, kLight, kShadow},
                  {16, kShadow, kLight},  {32, kDarker, kLighter}, {888, 0xFF3300, 0xFF3300}};
    for (const auto& known : kModes)
        if (known.mode == mode) return Edges(*r, known.first, known.second);
    DbgMsg(kDWarnInternal) << "Invalid shadow mode";
    Edges(*r, 0x0EF4BF, 0x0EF4BF);
}
void DrawFrameStyle(const Rect* r, int32_t style) {
    // outer and inner are modes of DrawShadowFrame, the inner one drawn a pixel further in; 0
    // leaves it out. A style that isn't listed draws nothing.
    static constexpr struct {
        int32_t style, outer, inner;
    } kStyles[] = {{kRaisedFrame, 1, 8}, {kRaisedFrame2, 2, 4}, {kPressedFrame, 3, 5}, {kSunkenFrame, 16, 32},
                   {kSunkenEdge, 16, 0}, {kMixedFrame, 16, 8},  {888, 888, 888}};
    if (!r || DEmptyRect(r)) return;
    const PenScope pen;
    if (style == kPlainFrame || style == kPlainFrame2) {
        DSelectNormPen(kShadow, 0);
        return DFrameRect(r);
    }
    for (const auto& known : kStyles) {
        if (known.style != style) continue;
        DrawShadowFrame(r, known.outer);
        Rect inner = *r;
        DInsetRect(&inner, 1, 1);
        if (known.inner && !DEmptyRect(&inner)) DrawShadowFrame(&inner, known.inner);
    }
}

void SBarDrawButtonFace(const Rect* r, uint32_t light, uint32_t shadow, bool pressed, int32_t arrow,
                        uint32_t arrowColor, uint32_t fill) {
    if (DEmptyRect(r)) return;
    const PenScope pen;
    Paint(*r, fill);
    if (pressed) {
        DSelectNormPen(light, 0);
        DFrameRect(r);
    } else if (light > kNoColor) {  // a system colour: the edges look like the desktop's
        DrawFrameStyle(r, kRaisedFrame);
    } else {
        DrawShadowFrame(r, 1);
        Rect inner = *r;
        DInsetRect(&inner, 1, 1);
        if (light != kNoColor && !DEmptyRect(&inner)) Edges(inner, light, shadow);
    }
    if (arrow != kNoArrow) SBarDrawArrowGlyph(r, arrow, arrowColor, pressed);
}

void SBarDrawArrowGlyph(const Rect* r, int32_t direction, uint32_t color, bool pressed) {
    const bool upright = direction >= kArrowUp, back = direction == kArrowUp || direction == kArrowLeft;
    const int32_t width = RectWidth(r), height = RectHeight(r);
    if ((upright ? width : height) < 8 || (upright ? height : width) < 7) return;
    const int32_t size = std::min(width, height) - 4, shift = pressed, sign = back ? -1 : 1;
    // The centre of the arrow, along its direction and across it.
    const int32_t base = (upright ? r->bottom - height / 2 : r->right - width / 2) + shift - back;
    const int32_t middle = (upright ? r->left + width / 2 : r->top + height / 2) + shift;
    const auto point = [&](int32_t along, int32_t across) {
        return upright ? Point{int16_t(along), int16_t(across)} : Point{int16_t(across), int16_t(along)};
    };
    // In a 16 by 16 button size is 12. An arrow up has its foot in row 9, from 5 to 11, and its
    // tip in row 6; an arrow down has them in rows 6 and 9. Subtracting back from base makes both
    // fill the same rows.
    const int32_t foot = base - sign * (size / 6), tip = base + sign * ((size / 3 - 1) / 2);
    const Point corners[] = {point(foot, middle + 1 - size / 3), point(foot, middle - 1 + size / 3), point(tip, middle),
                             point(foot, middle + 1 - size / 3)};
    const PenScope pen;
    DSelectNormPen(color, 0);
    DPaintPoly(corners, 3, 0);
    DPolyLine(corners, 3);
}
