/*
 * Turns the mapped pixel positions of one plot into a line and markers in the current port.
 * DrawPlot settles colours and pen, then gives the points to DrawLine, which splits them at gaps
 * and into pieces, has AppendRun add the corners of stepped lines, and sends the pieces through
 * DrawRun. Markers follow with a pen of their own and so lie on top of the line. The fills share
 * RunLengthToGap, AppendRun, SelectPlotPen and PrintPlotColour, so their edges get the same kinds
 * of corners as the lines.
 */
#include "graphs/PlotDrawing.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <unordered_set>

#include "QXManager/Colors.h"
#include "QXManager/DrawProcs.h"
#include "QXManager/Images.h"
#include "QXManager/Pens.h"
#include "QXManager/PostScript.h"
#include "QXManager/Shapes.h"
#include "graphs/PlotLines.h"
#include "graphs/PlotPoints.h"
#include "heapobjs/Blinking.h"
#include "mgcore/DebugStream.h"

// DrawPlot compares this by address, and only while it draws the plot's own points, so a sample
// keeps its normal colours.
const PlotData* gBlinkingPlot;

// Gives the number of points before the first gap, or count when there is none; a negative count
// is taken as zero. Callers advance by the result plus one to skip the gap itself.
int32_t RunLengthToGap(const Point32* points, int32_t count) {
    return int32_t(std::find_if(points, points + std::max(count, 0), IsGap) - points);
}

// Appends a line with steps in the middle between two points. Where the line turns back, such steps would cross it:
// there it first goes along the other axis.
template <int32_t Point32::*along, int32_t Point32::*across>
static void AppendMiddleSteps(std::vector<Point32>* out, const Point32* points, int32_t count) {
    for (int32_t i = 1; i < count; i++) {
        const Point32 &from = points[i - 1], &to = points[i];
        const bool rises = from.*along<to.*along, falls = from.*along> to.*along;
        // The first segment has no predecessor and takes the step in the middle. A later one does
        // so only if the segment before it moved the same way along the axis.
        const bool goesOn =
            i == 1 || (rises && points[i - 2].*along < from.*along) || (falls && points[i - 2].*along > from.*along);
        Point32 corner = from;
        if (goesOn) {
            // With steps in the middle of x, a segment from h 10, v 5 to h 20, v 9 gets the
            // corners h 15, v 5 and h 15, v 9. Where the line turns back it gets the single corner
            // h 10, v 9.
            corner.*along += (to.*along - from.*along) / 2;
            out->push_back(corner);
        }
        corner.*across = to.*across;
        out->push_back(corner);
        out->push_back(to);
    }
}
void AppendRun(std::vector<Point32>* out, const Point32* points, int32_t count, uint8_t interp, bool backward) {
    if (count < 1) return;
    // An index, not an iterator, because appending may move the vector's storage. Points that the
    // caller put in earlier stay out of the reversal below.
    const auto first = ptrdiff_t(out->size());
    out->push_back(points[0]);
    switch (interp) {
        case kVerticalFirst:
        case kHorizontalFirst:
            for (int32_t i = 1; i < count; i++) {
                const Point32 &from = points[i - 1], &to = points[i];
                // Point32 lists v before h, so the vertical-first corner has the new v and the old
                // h.
                out->push_back(interp == kVerticalFirst ? Point32{to.v, from.h} : Point32{from.v, to.h});
                out->push_back(to);
            }
            break;
        case kStepInMiddleOfX:
            AppendMiddleSteps<&Point32::h, &Point32::v>(out, points, count);
            break;
        case kStepInMiddleOfY:
            AppendMiddleSteps<&Point32::v, &Point32::h>(out, points, count);
            break;
        default:
            out->insert(out->end(), points + 1, points + count);
    }
    // Reversing the finished corners, instead of walking the points from the back, leaves each
    // step where the forward line has it. FillBetween relies on this for its second edge.
    if (backward) std::reverse(out->begin() + first, out->end());
}

// In output modes 0 to 3, a colour that resolves to white is replaced by 0 while this object
// lives. Resolving works on a copy, so other colours keep their given form. The variable must
// outlive the object, as the destructor writes the old value back.
PrintPlotColour::PrintPlotColour(uint32_t* color) : m_color(color), m_saved(*color) {
    const int32_t target = DGetOutputMode();
    uint32_t plain = *color;
    if (target < 0 || target > 3 || plain == kNoColor) return;
    DResolveColor(&plain);
    if (plain == 0xFFFFFF) *color = 0;
}
PrintPlotColour::~PrintPlotColour() {
    *m_color = m_saved;
}

// The state of printing is remembered, so that the destructor restores a resolution exactly when
// one was set here.
PrinterResolution::PrinterResolution() : m_isSet(DrawingToPrinter()) {
    if (!m_isSet) return;
    int32_t horizontal, vertical;
    PSGetPrinterResolution(&horizontal, &vertical);
    ISetDrawResolution(horizontal, vertical);
}
PrinterResolution::~PrinterResolution() {
    if (m_isSet) IRestoreDrawResolution(nullptr, nullptr);
}

// Leaves gPlotPen selected, so callers open a PenScope first. The width is clamped because
// PenState holds it in 16 bits.
void SelectPlotPen(uint32_t color, int32_t width, int32_t style) {
    PenState state = {};
    state.fore = color;
    state.width = int16_t(std::clamp(width, 0, INT16_MAX));
    constexpr int32_t kLastStyle = 4;
    state.style = style >= 0 && style <= kLastStyle ? uint32_t(style) : 0;  // a damaged panel may have another value
    state.fillRule = 1;
    std::fill(std::begin(state.pattern), std::end(state.pattern), uint8_t{0xFF});
    DSetPenState(gPlotPen, kPenFore | kPenWidth | kPenStyle | kPenFillRule | kPenPattern, &state);
    DSelectPen(gPlotPen, 0, 0xFFFFFF);
}

namespace {

// How many times finer than the screen the target's pixels are, in both directions.
struct Fineness {
    // The ratios are whole numbers of at least 1: 600 against 96 gives 6. A previous resolution of
    // 0 leaves the ratio at 1 and avoids a division by zero.
    Fineness() {
        int32_t v, h, oldV, oldH;
        IGetResolution(&v, &h, kPresentResolution);
        IGetResolution(&oldV, &oldH, kPreviousResolution);
        if (std::max(oldV, oldH) > 0) larger = std::max(1, std::max(v, h) / std::max(oldV, oldH));
        if (oldH > 0) horizontal = std::max(1, h / oldH);
        if (oldV > 0) vertical = std::max(1, v / oldV);
    }
    int32_t larger = 1, horizontal = 1, vertical = 1;
};

// Cuts off the part of a line outside of the rectangle. False when nothing is left.
bool ClipSegment(const Rect32& r, Point32* from, Point32* to) {
    const double h = from->h, v = from->v, dh = double(to->h) - h, dv = double(to->v) - v;
    double begin = 0, end = 1;
    // Narrows the part from begin to end, given as fractions of the segment. With the left edge at
    // 0, a line from h -50 to h 50 has distance -50 and step 100, so begin becomes 0.5. A line
    // parallel to the edge has step 0 and is kept or dropped whole.
    const auto cut = [&](double distance, double step) {  // a point is inside while distance + t * step >= 0
        if (step == 0) return distance >= 0;
        const double t = -distance / step;
        step > 0 ? begin = std::max(begin, t) : end = std::min(end, t);
        return begin <= end;
    };
    if (!cut(h - r.left, dh) || !cut(r.right - h, -dh) || !cut(v - r.top, dv) || !cut(r.bottom - v, -dv)) return false;
    // Both ends are computed from the original values, and an end that is not cut keeps its exact
    // integers. DrawNearArea needs that to recognise segments that join.
    if (end < 1) *to = {int32_t(std::lround(v + end * dv)), int32_t(std::lround(h + end * dh))};
    if (begin > 0) *from = {int32_t(std::lround(v + begin * dv)), int32_t(std::lround(h + begin * dh))};
    return true;
}

// Draws only the part of a line near the plot area. Dashes and smooth edges are drawn one by one, even outside of the
// window: with noise that has been zoomed into, this would take minutes.
void DrawNearArea(const Point32* points, int32_t last, bool smooth) {
    // The margin puts the cut ends outside of the clip rectangle, where they don't show.
    constexpr int32_t kNear = 100;
    const Rect& clip = gPort.clip;
    const Rect32 area = {clip.top - kNear, clip.left - kNear, clip.bottom + kNear, clip.right + kNear};
    std::vector<Point32> line;
    const auto flush = [&] {
        const auto count = int32_t(line.size());
        if (count > 1) smooth ? DSmoothPolyLine32(line.data(), count - 1) : DPolyLine32(line.data(), count - 1);
        line.clear();
    };
    for (int32_t i = 1; i <= last; i++) {
        Point32 from = points[i - 1], to = points[i];
        if (!ClipSegment(area, &from, &to)) {
            flush();
            continue;
        }
        // A start that was moved by clipping differs from the last point, so a new polyline
        // begins. Otherwise a false stroke would link the places where the line left and entered
        // the area.
        const bool goesOn = !line.empty() && line.back().h == from.h && line.back().v == from.v;
        if (!goesOn) {
            flush();
            line.push_back(from);
        }
        line.push_back(to);
    }
    flush();
}

enum LineManner { kPlainLine, kSmoothLine, kDashedLine };

// Here last is the index of the last point, not a count, as for the polyline calls.
void DrawRun(const Point32* points, int32_t last, LineManner manner) {
    if (last < 1) return;
    manner == kPlainLine ? DPolyLine32(points, last) : DrawNearArea(points, last, manner == kSmoothLine);
}

// Draws a line in pieces that share a point, so that no single call into the drawing manager takes long.
void DrawLine(const Point32* points, int32_t count, uint8_t interp, LineManner manner) {
    constexpr int32_t kPiece = 8000;
    std::vector<Point32> line;
    for (int32_t i = 0; i < count;) {
        const int32_t run = RunLengthToGap(points + i, count - i);
        // Steps by one less than the piece size: a run of 8001 points gives pieces of 8000 and 2,
        // which share point 7999. A run of one point draws nothing.
        for (int32_t at = 0; at + 1 < run; at += kPiece - 1) {
            const int32_t piece = std::min(kPiece, run - at);
            // These lines need no added corners, so they are drawn from the caller's array without
            // a copy.
            if (interp == kStraight && manner != kSmoothLine) {
                DrawRun(points + i + at, piece - 1, manner);
                continue;
            }
            line.clear();
            AppendRun(&line, points + i + at, piece, interp);
            DrawRun(line.data(), int32_t(line.size()) - 1, manner);
        }
        i += run + 1;
    }
}

struct Marker {
    Point32 at;
    int32_t size, inset;

    // Reaches further after the point than before it: size 3 goes from 3 pixels before to 4 after.
    Rect Box() const { return Around(size, (3 * size) >> 1); }
    Rect Around(int32_t before, int32_t after) const {
        return {int16_t(at.v - before), int16_t(at.h - before), int16_t(at.v + after), int16_t(at.h + after)};
    }
    void Cross(int32_t arm, bool upright) const {
        DMoveTo(at.h - arm, upright ? at.v : at.v - arm);
        DLineTo(at.h + arm, upright ? at.v : at.v + arm);
        DMoveTo(upright ? at.h : at.h - arm, at.v + arm);
        DLineTo(upright ? at.h : at.h + arm, at.v - arm);
    }
    void Diamond() const {
        // The first corner is repeated to close the shape; the 4 below is the index of the last
        // corner.
        const Point corners[] = {{int16_t(at.v - size), int16_t(at.h)},
                                 {int16_t(at.v), int16_t(at.h + size)},
                                 {int16_t(at.v + size), int16_t(at.h)},
                                 {int16_t(at.v), int16_t(at.h - size)},
                                 {int16_t(at.v - size), int16_t(at.h)}};
        DPolyLine(corners, 4);
    }
    void Centre() const { DSetPixel(at.h, at.v); }
};
void FrameOval(const Rect& r) {
    DFrameOval(&r);
}
void DrawTwice(const Marker& marker, void (*frame)(const Rect&)) {
    frame(marker.Box());
    frame(InsetRect(marker.Box(), marker.inset));
}
void PaintBox(const Rect& r) {
    DPaintRect(&r);
}

// The markers of a pointStyle, from 4 on.
constexpr int16_t kFirstMarker = 4;
// The position in this table is pointStyle - 4, so the order must not change: style 8 is the entry
// at index 4, a single FramePolyline.
constexpr std::array<void (*)(const Marker&), 16> kMarkers = {
    [](const Marker& m) { FrameOval(m.Box()); },
    [](const Marker& m) {
        const Rect box = m.Box();
        PaintDisc(&box);
    },
    [](const Marker& m) { DrawTwice(m, FrameOval); },
    [](const Marker& m) {
        FrameOval(m.Box());
        m.Centre();
    },
    [](const Marker& m) { FramePolyline(m.Box()); },
    [](const Marker& m) { PaintBox(m.Box()); },
    [](const Marker& m) { DrawTwice(m, FramePolyline); },
    [](const Marker& m) {
        FramePolyline(m.Box());
        m.Centre();
    },
    [](const Marker& m) { PaintBox(m.Around(m.size / 2, m.size)); },
    [](const Marker& m) { m.Centre(); },
    [](const Marker& m) { m.Cross(m.size, true); },
    [](const Marker& m) { m.Cross(m.size / 2, true); },
    [](const Marker& m) { m.Cross(m.size, false); },
    [](const Marker& m) { m.Cross(m.size / 2, false); },
    [](const Marker& m) { m.Diamond(); },
    [](const Marker& m) { FramePolyline(m.Around(m.size / 2, m.size / 2)); },
};

void DrawMarkers(const PlotData& plot, uint32_t color, const Point32* points, int32_t count) {
    const auto style = size_t(plot.pointStyle - kFirstMarker);
    if (plot.pointStyle < kFirstMarker || style >= kMarkers.size()) {
        DbgMsg(kDWarn) << "unknown point style";
        return;
    }
    constexpr int32_t kOutlines[] = {0, 1, 1, 1, 2, 2};  // the width of the outline, by the width of the plot's line
    SelectPlotPen(color, kOutlines[std::clamp<int32_t>(plot.width, 0, 5)], 0);
    const int32_t finer = Fineness().larger;
    // A plot width of 0 to 2 gives size 2, and 5 or more gives 5, multiplied so that markers keep
    // their visible size on finer targets.
    Marker marker = {{}, std::clamp<int32_t>(plot.width, 2, 5) * finer, finer};
    // More than the one and a half sizes that a box extends, so the corners still fit the 16-bit
    // coordinates of Rect and Point.
    const int32_t reach = 2 * marker.size;
    std::unordered_set<uint32_t> drawn;  // in long records thousands of points lie on the same pixel
    for (int32_t i = 0; i < count; i++) {
        marker.at = points[i];
        if (IsGap(marker.at) || std::abs(marker.at.v) > INT16_MAX - reach || std::abs(marker.at.h) > INT16_MAX - reach)
            continue;
        // The range check above guarantees that both coordinates fit in 16 bits, so each pixel has
        // its own key: v 2, h 3 gives 0x20003. The uint16_t cast stops a negative h from
        // overwriting the half that holds v.
        if (drawn.insert(uint32_t(marker.at.v) << 16 | uint16_t(marker.at.h)).second) kMarkers[style](marker);
    }
}

}  // namespace

void DrawPlot(PlotData* plot, GraphList<MappedPoint> points) {
    if (!plot) {
        DbgMsg(kDWarn) << "invalid plot input";
        return;
    }
    const bool own = !points;
    if (own && (plot->flags & PlotData::kHidden)) return;
    if (own) points = plot->mapped;
    const int32_t count = own ? std::min(ItemCount(points), plot->cnt) : ItemCount(points);
    if (count < 1) return;
    uint32_t color = plot->color, pointColor = plot->pointColor;
    if (own && gBlinkingPlot == plot) {
        const BlinkColors blink = GetBlinkColors();
        color = blink.fore;
        pointColor = blink.back;
    }
    const PenScope pen;
    // These must come before SelectPlotPen, which copies the colour into the pen.
    const PrintPlotColour line(&color), marks(&pointColor);
    const Point32* const first = (*points)->items;
    if (plot->interp != kPointsOnly && color != kNoColor) {
        const Fineness finer;
        // When printing, the drawing manager widens lines itself.
        const bool widens = DIsOutputModeActive() && !DrawingToPrinter();
        if (widens && finer.horizontal != finer.vertical)
            DbgMsg(kDWarnInternal) << "Warning: scaling factors do not match in export";
        // In an export four times finer vertically, a width of 2 becomes 8.
        SelectPlotPen(color, std::clamp<int32_t>(plot->width, 0, 5) * (widens ? finer.vertical : 1), plot->lineStyle);
        if (plot->interp > kStepInMiddleOfY) {
            DbgMsg(kDWarn) << "bad interp style";
        } else {
            // Smoothing is left out while an output mode is active, and it takes precedence over
            // dashes. Dashes go through the clipping in DrawNearArea only when the target draws
            // pixels.
            const bool isSmooth = plot->flags & PlotData::kSmooth && !DIsOutputModeActive();
            const bool isDashed = plot->lineStyle && DDrawsPixels();
            DrawLine(first, count, plot->interp, isSmooth ? kSmoothLine : isDashed ? kDashedLine : kPlainLine);
        }
    }
    if (plot->pointStyle && pointColor != kNoColor) DrawMarkers(*plot, pointColor, first, count);
}
