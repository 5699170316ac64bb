// Lines between two points, and the marks that look like cut in. A line's key:
//
//     0x0000FF  its width; 0 is 1
//     0x000100  an arrow's head at its second point    0x001000  cut into the panel
//     0x000200  and one at the first                   0x004000  broader in pictures, another image in black and white
//     0x000400  the head is as long as the line        0x0F0000  how a new one runs
//     0x000800  heads have a notch                     0x800000  smooth even where lines are not
#include "glyphs/LineGlyphs.h"

#include <algorithm>
#include <cmath>
#include <cstring>

#include "QXManager/DrawProcs.h"
#include "QXManager/Pens.h"
#include "QXManager/SystemLook.h"
#include "glyphs/GlyphKinds.h"
#include "glyphs/Glyphs.h"
#include "mgcore/DebugStream.h"
#include "mgcore/Endianizer.h"
#include "mgcore/Settings.h"
#include "qxrt/MemoryManager.h"

namespace {

constexpr uint32_t kHead = 0x100, kBothHeads = 0x200, kWedge = 0x400, kNotch = 0x800, kChiseled = 0x1000,
                   kHeavy = 0x4000, kSmooth = 0x800000;
constexpr double kQuarter = 3.14159265358979323846 / 2;

// Limits the value before the conversion, since a double outside the range of int16_t has no
// defined result. The fraction is cut off, not rounded; Moved rounds first for that reason.
int16_t ToPixel(double at) {
    return int16_t(std::clamp(at, -32768.0, 32767.0));
}
Point Moved(Point p, double dh, double dv) {
    return {ToPixel(std::round(p.v + dv)), ToPixel(std::round(p.h + dh))};
}
// Appends one polygon and repeats its first corner to close it. The record counts the corners
// without that repeat, so a polygon takes corners + 1 points. There is no check for room here:
// MakeLinePolys adds at most three polygons of four corners, which is 15 points.
void Add(PolyList* list, std::initializer_list<Point> corners) {
    list->records[list->count++] = {int32_t(corners.size()), 0};
    for (const Point p : corners) list->points[list->pointCount++] = p;
    list->points[list->pointCount++] = *corners.begin();
}
// The records hold no offsets; the start of each polygon is found by stepping over those before
// it, including their closing points.
template <class F>
void ForEachPolygon(const PolyList& list, F function) {
    const Point* points = list.points;
    for (int32_t i = 0; i < list.count; i++) {
        function(list.records[i], points);
        points += list.records[i].corners + 1;
    }
}

}  // namespace

// The angle is the direction in which the head points, in radians, with v growing downwards. For
// angle 0, a tip at h 100, v 50, width 8 and length 12, the back corners are at h 88, v 54 and v
// 46. A notch of 3 adds a fourth corner at h 91, v 50, between them.
void AddArrowHead(PolyList* list, Point tip, double angle, double width, double length, double notch) {
    const double dh = std::cos(angle), dv = std::sin(angle), acrossH = std::cos(angle + kQuarter) * width / 2,
                 acrossV = std::sin(angle + kQuarter) * width / 2;
    const Point left = Moved(tip, -dh * length + acrossH, -dv * length + acrossV),
                right = Moved(tip, -dh * length - acrossH, -dv * length - acrossV);
    if (notch == 0) return Add(list, {tip, left, right});
    Add(list, {tip, left, Moved(tip, -dh * (length - notch), -dv * (length - notch)), right});
    // A positive notch cuts into the head and makes the outline concave, which the shape value
    // tells the polygon calls. A negative one moves the back corner outwards.
    list->records[list->count - 1].shape = notch > 0;
}

// Makes the body and heads of a line. A width below 2 gives no body, so the caller has to draw
// that line with the pen. Notches are made only when drawn is true: hit tests need convex
// polygons, and bounds do not change with a notch.
PolyList MakeLinePolys(Point from, Point to, int32_t width, uint32_t key, bool drawn, bool flat) {
    PolyList list;
    double headLength = 12, headWidth = 8;
    if (flat) {
        headLength = key & kWedge ? 12 : 4;
        headWidth = key & kWedge ? 4 : width;
    }
    const double dh = double(to.h) - from.h, dv = double(to.v) - from.v, angle = std::atan2(dv, dh);
    if (width >= 2) {
        // The offset is rounded once and used at both ends, which keeps the two long sides
        // parallel. A level line of width 4 gets corners 2 above and 2 below its ends.
        const double acrossH = std::round(std::cos(angle + kQuarter) * width / 2),
                     acrossV = std::round(std::sin(angle + kQuarter) * width / 2);
        // This must come before the length of a wedge is set to that of the line; with that length
        // the body would shrink to about a pixel. The usual head of 12 makes the body stop 11
        // before the tip, so that its square end does not show beside the point.
        const double back = key & kHead ? headLength - 1 : 0;  // the line ends within the arrow's head
        const Point end = Moved(to, -std::round(std::cos(angle) * back), -std::round(std::sin(angle) * back));
        Add(&list, {Moved(from, -acrossH, -acrossV), Moved(from, acrossH, acrossV), Moved(end, acrossH, acrossV),
                    Moved(end, -acrossH, -acrossV)});
    }
    if (!(key & kHead)) return list;
    if (key & kWedge) headLength = std::hypot(dh, dv);
    // A quarter of the head's length, so 3 for the usual 12; a wedge may be very long and takes a
    // quarter of its width instead, 2 for 8.
    const double notch = key & kNotch && drawn ? 0.25 * (key & kWedge ? headWidth : headLength) : 0;
    AddArrowHead(&list, to, angle, headWidth, headLength, notch);
    // Reached only with kHead set, as the function has returned otherwise; kBothHeads alone adds
    // nothing.
    if (key & kBothHeads) AddArrowHead(&list, from, angle, headWidth, headLength, notch);
    return list;
}

// Enlarges the rectangle to hold all points; an empty rectangle adds nothing to the result. Points
// are pixels, while bottom and right are exclusive, so 1 is taken off on the way in and added
// again at the end.
void PolyListBounds(Rect* r, const PolyList& list) {
    int32_t top = 15000, left = 15000, bottom = -15000, right = -15000;
    if (!DEmptyRect(r)) {
        top = r->top;
        left = r->left;
        bottom = r->bottom - 1;
        right = r->right - 1;
    }
    for (int32_t i = 0; i < list.pointCount; i++) {
        const Point p = list.points[i];
        top = std::min<int32_t>(top, p.v);
        left = std::min<int32_t>(left, p.h);
        bottom = std::max<int32_t>(bottom, p.v);
        right = std::max<int32_t>(right, p.h);
    }
    *r = {int16_t(top), int16_t(left), ToPixel(bottom + 1), ToPixel(right + 1)};
}

// Moves and scales the points from one rectangle to the other, and also the two extra points if
// they are given. From a left of 10 and width 20 to a left of 100 and width 40, h 15 becomes 110.
void MapPolyList(PolyList* list, const Rect& from, const Rect& to, Point* first, Point* second) {
    // A dimension of one pixel keeps its size, and is centred.
    const auto axis = [](int32_t fromStart, int32_t fromLength, int32_t toStart, int32_t toLength) {
        const bool flat = fromLength <= 1;
        const double scale = flat ? 1 : double(toLength) / fromLength;
        // A level line one pixel high that goes into rows 100 to 108 lands on 104, the middle one.
        // The same test keeps a length of 0 out of the division above.
        const int32_t start = flat ? toStart + (toLength - 1) / 2 : toStart;
        return [=](int32_t at) { return ToPixel((at - fromStart) * scale + start); };
    };
    const auto v = axis(from.top, RectHeight(&from), to.top, RectHeight(&to)),
               h = axis(from.left, RectWidth(&from), to.left, RectWidth(&to));
    const auto map = [&](Point* p) { *p = {v(p->v), h(p->h)}; };
    for (int32_t i = 0; i < list->pointCount; i++) map(&list->points[i]);
    for (Point* p : {first, second})
        if (p) map(p);
}

// Tests each polygon as a convex one, so the list must come from MakeLinePolys with drawn false; a
// notched head would not fit that test.
bool PolyListHit(PackedPoint p, const PolyList& list) {
    bool hit = false;
    ForEachPolygon(list, [&](const PolyRec& record, const Point* points) {
        hit = hit || PtInConvexPoly(p, record.corners, points);
    });
    return hit;
}

// Uses the pen that the caller has selected, and passes on the shape of each record for heads with
// a notch.
void PaintPolyList(const PolyList& list, bool fill) {
    ForEachPolygon(list, [fill](const PolyRec& record, const Point* points) {
        (fill ? DFillPoly : DPaintPoly)(points, record.corners, record.shape);
    });
}

// Draws strokes side by side, the first ones blended towards black and the others towards white.
// Only the low byte of widthAndFlags is used, so DrawLine can pass its whole key. Widths outside 2
// to 6 are brought to the nearer limit.
void DrawChiseledLine(PackedPoint from, PackedPoint to, uint32_t widthAndFlags, uint32_t color) {
    int32_t width = widthAndFlags & 0xFF;
    if (width < 2) {
        DbgMsg(kDPrintf) << "Can't draw a chiseled line less than 2 pixels wide, width set to 2";
        width = 2;
    }
    if (width > 6) {
        DbgMsg(kDPrintf) << "Exceeded maximum chiseled line width, width set to " << 6;
        width = 6;
    }
    Point start = UnpackPoint(from), end = UnpackPoint(to);
    // With the left end first, end.h - start.h cannot be negative, and the test for steep needs no
    // absolute value for it.
    if (end.h < start.h) std::swap(start, end);
    // Strokes of a steep line are set apart sideways, others up and down. The other way round, the
    // strokes of an upright or level line would fall on each other.
    const bool steep = start.h == end.h || std::abs(end.v - start.v) > end.h - start.h;
    const int32_t half = width >> 1;
    const PenScope pen;

    constexpr uint32_t kPanelColor = kNoColor + 0x16, kShadow = kNoColor + 5, kLight = kNoColor + 4;
    uint32_t own = color, panel = kPanelColor;
    DResolveColor(&own);
    DResolveColor(&panel);
    // A colour code that resolves to the same colour as the panel gets the two fixed colours for a
    // line two pixels wide, instead of blended ones. kNoColor itself is left out.
    const bool system = width == 2 && color & kNoColor && color != kNoColor && own == panel;
    for (int32_t i = 0; i < width; i++) {
        uint32_t shade;
        if (system) {
            shade = i ? kLight : kShadow;
        } else if (i < half) {
            // For width 6 the fractions passed are 0.11, 0.22 and 0.33 with black, then 0.5, 0.33
            // and 0.17 with white. They are largest next to the middle, where dark and light meet.
            DBlendColor(color, 0, &shade, (i + 1) * 0.33 / half);
        } else {
            DBlendColor(color, 0xFFFFFF, &shade, (width - i) * 0.5 / half);
        }
        // Centres the strokes on the line: width 6 gives -3 to 2, so an even width has one more
        // stroke on the side of the smaller coordinate.
        const int32_t aside = i - half;
        DSelectNormPen(shade, shade);
        DMoveTo(start.h + (steep ? aside : 0), start.v + (steep ? 0 : aside));
        DLineTo(end.h + (steep ? aside : 0), end.v + (steep ? 0 : aside));
    }
}

// Fills the area with the dark colour, then draws light rows from the bottom and light columns
// from the right. Each is shorter than the last, so the two colours meet along diagonals at the
// lower left and upper right corners.
void DrawSizeGrip(const Rect* given) {
    constexpr uint32_t kShadow = kNoColor + 5, kLight = kNoColor + 4;
    const Rect r = InsetRect(*given, 2);
    // The lines below also use r.right and r.bottom themselves, one pixel past what DPaintRect
    // fills, hence the added 1.
    const int32_t width = RectWidth(&r) + 1, height = RectHeight(&r) + 1;
    if (width < 2 || height < 2) return;
    const PenScope pen;
    DSelectNormPen(kShadow, 0);
    DPaintRect(&r);
    DSelectNormPen(kLight, 0xFFFFFF);
    const auto line = [](int32_t h, int32_t v, int32_t toH, int32_t toV) {
        DMoveTo(h, v);
        DLineTo(toH, toV);
    };
    for (int32_t i = 0; i < std::min(width, height) >> 1; i++) {
        if (width >= height) {
            line(r.left + i + 1, r.bottom - i, r.right, r.bottom - i);
            line(r.right - i, r.bottom, r.right - i, r.top + i);
        } else {
            line(r.right - i, r.bottom, r.right - i, r.top + i + 1);
            line(r.right, r.bottom - i, r.left + i, r.bottom - i);
        }
    }
}

// What an image keeps for its user: a line's ends, v before h. It is stored behind the key, each big-endian.
//
//     u32 key | i16 values[4]
static ProcImageState Reversed(ProcImageState state) {
    // Serves both directions, since reversing the bytes twice gives the first value again.
    state.key = ReverseBytes(state.key);
    for (int16_t& value : state.values) value = ReverseBytes(value);
    return state;
}
// The struct is copied as a whole, so its layout is the stored format: 4 bytes of key and four
// times 2 bytes. Padding or a new field would change stored data.
static_assert(sizeof(ProcImageState) == 12);
// Returns 0 with a new handle that the caller then holds, or 1 with a null handle when there is no
// memory for it.
static int32_t Flatten(const ProcImageState& state, UHandle* out) {
    *out = DSNewHandle(sizeof state);
    if (!*out) return 1;
    const ProcImageState stored = Reversed(state);
    memcpy(**out, &stored, sizeof stored);
    return 0;
}
// Refuses a null or too short handle and leaves the state as it was. Bytes beyond the first 12 are
// ignored. The stored key replaces the one in the state as well.
static int32_t Unflatten(UHandle from, ProcImageState* state) {
    if (!from || size_t(DSGetHandleSize(from)) < sizeof *state) return 1;
    ProcImageState stored;
    memcpy(&stored, *from, sizeof stored);
    *state = Reversed(stored);
    return 0;
}
// A version of 0 means that none was given, and counts as new enough.
static bool IsStoredSince(uint32_t version, uint32_t first) {
    return !version || version >= first;
}

namespace {

// The ends of a line as they are worked on; Keep writes them back into the state, where the order
// is v, h for the first end and then for the second.
struct Line {
    Point from, to;

    explicit Line(const ProcImageState& state)
        : from{state.values[0], state.values[1]}, to{state.values[2], state.values[3]} {}
    // Places a new line in a rectangle. Ends are pixels within it, so the exclusive sides lose 1:
    // with a top of 10 and a bottom of 21, a level line lies in row 15.
    Line(const Rect& r, uint32_t key) {
        const auto v = int16_t((r.top + r.bottom - 1) / 2), h = int16_t((r.left + r.right - 1) / 2);
        const auto bottom = int16_t(r.bottom - 1), right = int16_t(r.right - 1);
        switch (key & 0xF0000) {
            case kLevelShape:
                from = {v, r.left};
                to = {v, right};
                return;
            case kUprightShape:
                from = {r.top, h};
                to = {bottom, h};
                return;
        }
        // Every other direction gives a diagonal from the bottom to the top.
        const bool toLeft = key & kLeftShape;
        from = {bottom, toLeft ? right : r.left};
        to = {r.top, toLeft ? r.left : right};
    }
    // An image that is shared by all users has no ends: it is drawn like a new line.
    static bool IsShared(const ProcImageState& state) {
        return std::all_of(state.values, state.values + 4, [](int16_t n) { return !n; });
    }
    // Without a rectangle even a shared image falls back on its stored ends, which are all zero.
    static Line Of(const ProcImageState& state, const Rect* r) {
        return r && IsShared(state) ? Line(*r, state.key) : Line(state);
    }
    void Keep(ProcImageState* state) const {
        const int16_t values[] = {from.v, from.h, to.v, to.h};
        std::copy_n(values, 4, state->values);
    }
    // The added 1 gives a level or upright line a thickness of one pixel. Without it the rectangle
    // would be empty and PolyListBounds would disregard it.
    Rect Span() const {
        return {std::min(from.v, to.v), std::min(from.h, to.h), ToPixel(std::max(from.v, to.v) + 1),
                ToPixel(std::max(from.h, to.h) + 1)};
    }
};

int32_t WidthOf(uint32_t key) {
    return std::max<int32_t>(key & 0xFF, 1);
}
void PiccLineUpdateRect(Rect* r, uint32_t key, const Line& line, bool flat) {
    if (!r) return;
    *r = line.Span();
    // Starts from the span because a line of width 1 without heads has no polygons at all.
    PolyListBounds(r, MakeLinePolys(line.from, line.to, WidthOf(key), key, false, flat));
}

// R null: draws the line at its own place.
void DrawLine(const Rect* r, uint32_t key, Line line, uint32_t color, bool flat) {
    const PenScope pen;
    // Comes before the test for kNoColor and before any mapping: a cut line runs between its own
    // ends, whatever rectangle is given.
    if (key & kChiseled) return DrawChiseledLine(PackPoint(line.from), PackPoint(line.to), key, color);
    if (color == kNoColor) return;
    const int32_t width = key & kHeavy && IIsRecording() ? 2 : WidthOf(key);
    PolyList list = MakeLinePolys(line.from, line.to, width, key, true, flat);
    Rect own = line.Span();
    PolyListBounds(&own, list);
    // A rectangle other than the line's own bounds means that it is shown elsewhere or in another
    // size, so polygons and ends are mapped together. The line is a copy, and the stored ends do
    // not change.
    if (r && !DEqualRect(&own, r)) MapPolyList(&list, own, *r, &line.from, &line.to);
    DSelectNormPen(color, 0);
    const bool smooth = GetSetting("SmoothLineDrawing") || key & kSmooth;
    // There is no body polygon at this width, so the pen draws the line; the list then holds heads
    // at most.
    if (width == 1) {
        const Point ends[] = {line.from, line.to};
        (smooth ? DSmoothPolyLine : DPolyLine)(ends, 1);
    }
    PaintPolyList(list, smooth);
}

// Answers the requests for a line. It returns 0 when it has dealt with one, 1 when something
// needed is missing or fails, and kNotAnswered for requests it does not know or when there is no
// state. The template argument only selects the measures of the heads.
template <bool flat>
int32_t AnswerLine(uint32_t request, ProcImageState* state, ProcImageParams* params) {
    if (!state) return kNotAnswered;
    Rect* const r = params->rect;
    const uint32_t key = state->key;
    switch (request) {
        case kProcInit:
            if (!r) return 1;
            Line(*r, key).Keep(state);
            return 0;
        case kProcDraw:
            if (!r) return 1;
            // The ends of a shared image are taken from the rectangle itself. It is passed as
            // null, as mapping would squeeze the line whenever its width or heads reach outside.
            DrawLine(Line::IsShared(*state) ? nullptr : r, key, Line::Of(*state, r), params->foreColor, flat);
            return 0;
        case kProcHitPoint: {
            if (!r) return 1;
            constexpr int32_t kReach = 2;
            const Line line = Line::Of(*state, r);
            params->result =
                PolyListHit(params->point, MakeLinePolys(line.from, line.to, WidthOf(key) + kReach, key, false, flat));
            return 0;
        }
        case kProcBoundsChanged: {
            if (!r || !params->rect2) return 1;
            const Rect& old = *params->rect2;
            // Each end follows the sides it lies nearest to, so the length changes but not the
            // thickness or the heads. If only the right side moves by 20, the right end moves by
            // 20 and the left one stays. The rectangle is then set to the exact bounds of the new
            // line.
            const int32_t top = r->top - old.top, bottom = r->bottom - old.bottom, left = r->left - old.left,
                          right = r->right - old.right;
            Line line(*state);
            const bool downwards = line.from.v < line.to.v, toLeft = line.from.h >= line.to.h;
            line.from = {ToPixel(line.from.v + (downwards ? top : bottom)),
                         ToPixel(line.from.h + (toLeft ? right : left))};
            line.to = {ToPixel(line.to.v + (downwards ? bottom : top)), ToPixel(line.to.h + (toLeft ? left : right))};
            line.Keep(state);
            PiccLineUpdateRect(r, key, line, flat);
            params->point1 = PackPoint(line.from);
            params->point2 = PackPoint(line.to);
            return 0;
        }
        case kProcSolidity:
            params->result = 0;
            params->result2 = 2;
            return 0;
        case kProcHasState:
            // For an older version the answer is 0, so the image counts as one without a state of
            // its own.
            params->result = IsStoredSince(params->version, 0x04502046);
            return 0;
        case kProcFlatten:
            return Flatten(*state, &params->flatData);
        case kProcUnflatten:
            return Unflatten(params->flatData, state);
        case kProcGetEndPoints: {
            const Line line(*state);
            params->point1 = PackPoint(line.from);
            params->point2 = PackPoint(line.to);
            return 0;
        }
        case kProcSetEndPoints: {
            Line line(*state);
            line.from = UnpackPoint(params->point1);
            line.to = UnpackPoint(params->point2);
            line.Keep(state);
            // The ends are kept even if no rectangle was given; the call then has nothing to
            // update.
            PiccLineUpdateRect(r, key, line, flat);
            return 0;
        }
        case kProcIsTranslucent:
            params->result = key & kHeavy;
            return 0;
        case kProcMinSize: {
            const int32_t width = WidthOf(key);
            // A line with a head needs 12 both ways; otherwise width 1 gives 1 and width 3 gives
            // 4.
            const auto size = int16_t(key & kHead ? 12 : width == 1 ? 1 : width + 1);
            params->size = PackPoint({size, size});
            return 0;
        }
        case kProcMonoImage: {
            constexpr int32_t kPlainLine = 235;  // a shared image, which is given the ends of the line
            if (!(key & kHeavy)) return 0;
            const Line line = Line::Of(*state, r);
            const int32_t image = GetGlyphImage(kPlainLine);
            // Every call overwrites the ends in the one shared image, so the result has to be used
            // before the next request of this kind.
            IProcImageSetWords(image, PackPoint(line.from), PackPoint(line.to), nullptr);
            params->result = uint32_t(image);
            return 0;
        }
        case kProcQuery19:
        case kProcDrawsWhenRecording:
            params->result = 1;
            return 0;
    }
    return kNotAnswered;
}

}  // namespace

constexpr GlyphKind kLine = {.own = AnswerLine<false>};
constexpr GlyphKind kFlatLine = {.look = kFlatLook, .own = AnswerLine<true>};
constexpr GlyphKind kSysLine = {
    .look = kSystemLook,
    .own = [](uint32_t request, ProcImageState* state, ProcImageParams* params) -> int32_t {
        // Only drawing into a rectangle differs from a common line, and it works without a state.
        // All other requests, also a draw without a rectangle, go to the common procedure.
        if (request != kProcDraw || !params->rect) return AnswerLine<false>(request, state, params);
        SysDrawFilledRect6(params->rect);
        return 0;
    },
};

// Stores four numbers for its user.
constexpr GlyphKind kSysBar = {
    .look = kSystemLook,
    .own = [](uint32_t request, ProcImageState* state, ProcImageParams* params) -> int32_t {
        if (!state) return kNotAnswered;
        switch (request) {
            case kProcDraw:
                // A missing rectangle draws nothing but still counts as answered, unlike with
                // lines, which return 1.
                if (params->rect) SysDrawDitheredBar(params->rect);
                return 0;
            case kProcHasState:
                params->result = IsStoredSince(params->version, 0x0800603A);
                return 0;
            case kProcFlatten:
                // Stored in the same 12 bytes as a line, key included, so a change to that format
                // affects both kinds.
                return Flatten(*state, &params->flatData);
            case kProcUnflatten:
                return Unflatten(params->flatData, state);
            case kProcSetValues:
                std::copy_n(params->values, 4, state->values);
                return 0;
        }
        return kNotAnswered;
    },
};
