// Draws cursors and annotations over a picture of the plots. When a mark moves, pieces of this picture are copied back
// and the marks are drawn again, but not the plots.
#include <algorithm>
#include <cmath>
#include <utility>

#include "QXManager/DrawProcs.h"
#include "QXManager/Images.h"
#include "QXManager/Pens.h"
#include "QXManager/Shapes.h"
#include "QXManager/TextRecord.h"
#include "execsupp/TextResults.h"
#include "graphs/Graph.h"
#include "graphs/GraphDrawing.h"
#include "graphs/GraphMarks.h"
#include "graphs/GraphViewport.h"
#include "graphs/PlotLines.h"
#include "graphs/Scale.h"
#include "heapobjs/CoordSystems.h"
#include "heapobjs/FindPart.h"
#include "heapobjs/Invalidation.h"
#include "heapobjs/OHExtension.h"
#include "heapobjs/ObjectState.h"
#include "mgcore/Settings.h"
#include "windows/ClipScope.h"

namespace {

constexpr int32_t kGap = 3, kTickEnd = 5;  // pixels from the point to the beginning of a line, and to the end of a tick

// Marks have 32-bit positions, but Rect and Point hold 16 bits. Without the clamp, a mark far
// outside the graph could wrap round and land in the visible part.
int16_t Pin16(int32_t value) {
    return int16_t(std::clamp(value, -kPixelLimit, kPixelLimit));
}
// Right and bottom lie just outside the box, so 2 before and 3 after give five pixels with the
// point in the middle.
Rect BoxAround(Point32 p, int32_t before, int32_t after) {
    return {Pin16(p.v - before), Pin16(p.h - before), Pin16(p.v + after), Pin16(p.h + after)};
}
// A mark needs a colour and at least one of lines, name or glyph. Both drawing and MarkRedraw ask
// this, so that no places are restored for a mark that isn't on the screen.
bool IsDrawn(const CursorData& mark) {
    constexpr uint32_t kSomething = CursorData::kLines | CursorData::kShowsName;
    return mark.color != kNoPlotColor && !(mark.flags & CursorData::kHidden) && (mark.flags & kSomething || mark.glyph);
}
// Null for a hidden plot area as well as for a number that has none; callers then leave the mark
// out.
const Part* PlotAreaOf(const StdGraph* graph, int32_t number) {
    const Part* const area = FindPart(graph, kContentPart, number);
    return area && !area->IsHidden() ? area : nullptr;
}

void Line(int32_t h, int32_t v, int32_t toH, int32_t toV) {
    DMoveTo(h, v);
    DLineTo(toH, toV);
}
void DrawHorizontal(uint32_t flags, Point32 p, const Rect& area) {
    if (!(flags & CursorData::kHorizontal)) return;
    const bool full = flags & CursorData::kFullHorizontal;
    // The gap keeps the point itself visible. With the point at 100, the short form runs from 97
    // to 95 and from 103 to 105, and the full form goes on to the edges of the area.
    Line(p.h - kGap, p.v, full ? area.left : p.h - kTickEnd, p.v);
    Line(p.h + kGap, p.v, full ? area.right - 1 : p.h + kTickEnd, p.v);
}
void DrawVertical(uint32_t flags, Point32 p, const Rect& area) {
    if (!(flags & CursorData::kVertical)) return;
    const bool full = flags & CursorData::kFullVertical;
    Line(p.h, p.v - kGap, p.h, full ? area.top : p.v - kTickEnd);
    // The last row of pixels is bottom - 1, since a Rect's bottom lies outside it.
    Line(p.h, p.v + kGap, p.h, full ? area.bottom - 1 : p.v + kTickEnd);
}

// Draws an arrow from the edge of the name to the point.
void DrawArrow(const CursorData& mark, const Rect& label) {
    constexpr double kHead = 15, kSpread = 0.3;
    const Point32 p = mark.loc32, centre = mark.txOffset32;
    // A point beneath its own name needs no arrow.
    if (DPtInRect(PackPoint({Pin16(p.v), Pin16(p.h)}), &label)) return;
    const double dh = centre.h - p.h, dv = centre.v - p.v;
    const double reachH = (label.right - label.left) / 2.0, reachV = (label.bottom - label.top) / 2.0;
    // Tells how many times farther the point lies from the centre than the name's edge does. For a
    // name 40 wide and 10 high whose centre is 60 to the right of the point and 10 below it, this
    // is max(60 / 20, 10 / 5) = 3, so the line ends 20 left of the centre, which is the left edge.
    // The lower limits prevent a division by zero for an empty name.
    const double outside =
        std::max({std::fabs(dh) / std::max(reachH, 1.0), std::fabs(dv) / std::max(reachV, 1.0), 1.0});
    Line(p.h, p.v, int32_t(centre.h - dh / outside), int32_t(centre.v - dv / outside));
    // The angle leads from the point towards the name, so the two strokes of the head start at the
    // point and open along the line, 0.3 radians to either side of it.
    const double angle = std::atan2(dv, dh);
    for (const double turned : {angle + kSpread, angle - kSpread})
        Line(p.h, p.v, p.h + int32_t(kHead * std::cos(turned)), p.v + int32_t(kHead * std::sin(turned)));
}

void DrawName(const StdGraph* graph, const CursorData& mark, int32_t cursor) {
    // A mark without a name handle is drawn with an empty text.
    const std::string_view name = mark.name ? TextOf(mark.name) : std::string_view();
    const Rect place = MarkLabelRect(mark);
    constexpr uint32_t kAlignment = kAlignRight | kAlignCenter;
    // Only the alignment bits of the mark's mode are used; the text is kept on one line whatever
    // else the mode holds.
    DDrawTextInRect(&place, (mark.mode & kAlignment) | kUnwrapped, reinterpret_cast<const uint8_t*>(name.data()),
                    int32_t(name.size()), LabelFontOfCursor(graph, cursor), mark.color | uint64_t{kNoPlotColor} << 32,
                    0);
    if (mark.flags & CursorData::kNameIsDragged) DFrameRect(&place);
}

void DrawMark(StdGraph* graph, MarkType type, int32_t index) {
    const CursorData mark = *ItemAt(MarksOf(graph, type), index);
    const Part* const area = PlotAreaOf(graph, mark.port);
    // gapMarker in either coordinate means that the mark has no place in pixels, for instance when
    // its value can't be mapped.
    if (!area || mark.loc32.v == gapMarker || mark.loc32.h == gapMarker) return;
    // One pixel inside the bounds, so that lines across the whole area leave its outermost pixels
    // alone.
    const Rect inner = InsetRect(area->bounds, 1);
    const ClipScope clipped(inner);
    SelectPlotPen(mark.color, mark.lineWidth, mark.lineStyle);
    DrawHorizontal(mark.flags, mark.loc32, inner);
    DrawVertical(mark.flags, mark.loc32, inner);
    // Line width and style belong to the lines; the glyph is drawn with the pen's plain settings.
    SelectPlotPen(mark.color, 0, 0);
    DrawMarkGlyph(mark.loc32.h, mark.loc32.v, mark.glyph);
    if (mark.flags & CursorData::kShowsName) {
        MeasureMarkLabel(graph, type, index);
        DrawName(graph, *ItemAt(MarksOf(graph, type), index), type == kCursorMarks ? index : -1);
        SelectPlotPen(mark.color, 0, 0);
    }
    if (mark.flags & CursorData::kHasArrow) DrawArrow(mark, MarkLabelRect(mark));
}

// Draws a cursor of several plots: a vertical line over all plot areas, with gaps at its points.
void DrawSeveral(StdGraph* graph, GraphTypeObject* plots, const CursorData& mark) {
    struct PointOnPlot {
        int32_t plotArea;
        Point32 at;
    };
    std::vector<PointOnPlot> points;
    // All points are collected before anything is drawn, because the line has to leave gaps for
    // them and they may lie in several plot areas.
    for (const int32_t plot : WatchedPlots(graph, mark)) {
        double y;
        bool between;
        const double x = XOfCursorOnPlot(graph, plots, mark, plot);
        const PointStatus status = PlotValueAt(graph, plots, plot, x, &y, &between);
        // Plots that have no usable value at this x get neither a gap nor a glyph.
        if (status != kPointFound && status != kPointPinned) continue;
        const Scale* const scale = plots->GetPlotScale(kYScalePart, plot);
        if (!scale) continue;
        // PlotValueAt gives the value of the plot, while the map expects the value in the scale's
        // own form.
        const double value = ValueOnScale(scale, y);
        int32_t v;
        ScaleMapValuesToPixels32(scale->map, kNumDouble, &value, 0, 1, &v, sizeof v);
        // The vertical position differs from plot to plot, but the horizontal one is the cursor's
        // own, which keeps the points on one line.
        if (v != gapMarker) points.push_back({PlotAreaOfYScale(graph, scale->partOrder), {v, mark.loc32.h}});
    }
    // The line below is drawn from top to bottom in pieces, which works only when the points come
    // in that order.
    std::sort(points.begin(), points.end(), [](const auto& a, const auto& b) { return a.at.v < b.at.v; });
    for (int32_t i = 0; const Part* const area = FindPart(graph, kContentPart, i); i++) {
        if (area->IsHidden()) continue;
        const Rect inner = InsetRect(area->bounds, 1);
        const ClipScope clipped(inner);
        SelectPlotPen(mark.color, mark.lineWidth, mark.lineStyle);
        int32_t from = inner.top;
        // Draws the piece that ends before the next gap, if the cursor has a full line and the
        // piece has a length.
        const auto lineTo = [&](int32_t end) {
            if (mark.flags & CursorData::kFullVertical && end > from) Line(mark.loc32.h, from, mark.loc32.h, end);
        };
        for (const PointOnPlot& point : points) {
            if (point.plotArea != i || point.at.v <= inner.top || point.at.v >= inner.bottom) continue;
            lineTo(point.at.v - kTickEnd);
            // Gaps that overlap are joined. With inner.top at 10, inner.bottom at 101 and points
            // at 40 and 44, the line runs from 10 to 35; the piece between the points would end at
            // 39 but start at 45, so it is left out, and the last one runs from 49 to 100.
            from = std::max(from, point.at.v + kTickEnd);
        }
        lineTo(inner.bottom - 1);
        // The full line has been drawn above, so only the short flags are passed on and the
        // helpers draw ticks at the points.
        const uint32_t ticks = mark.flags & (CursorData::kShortHorizontal | CursorData::kShortVertical);
        for (const PointOnPlot& point : points) {
            if (point.plotArea != i) continue;
            DrawHorizontal(ticks, point.at, inner);
            DrawVertical(ticks, point.at, inner);
        }
        SelectPlotPen(mark.color, 0, 0);
        for (const PointOnPlot& point : points)
            if (point.plotArea == i) DrawMarkGlyph(point.at.h, point.at.v, mark.glyph);
    }
}

}  // namespace

Rect MarkLabelRect(const CursorData& mark) {
    const Point32 centre = mark.txOffset32;
    // txOffset32 is the centre of the name. A centre at 100 and a text 20 wide give 89 to 110, one
    // pixel more than the text. Drawing, arrow and MarkRedraw share this rectangle, so a change
    // here affects all three.
    const int32_t left = centre.h - 1 - mark.txSize.h / 2, top = centre.v - mark.txSize.v / 2;
    return {Pin16(top), Pin16(left), Pin16(top + mark.txSize.v), Pin16(left + mark.txSize.h + 1)};
}

void DrawMarkGlyph(int32_t h, int32_t v, int32_t glyph) {
    // Glyph numbers begin at 4. Anything outside 4 to 19, such as 0 for no glyph, draws nothing.
    constexpr int32_t kFirst = 4;
    const Point32 p = {v, h};
    // The larger box is 5 pixels wide and the small one 3, both with the point in the middle.
    const Rect box = BoxAround(p, 2, 3), small = BoxAround(p, 1, 2);
    const Rect within = InsetRect(box, 1);
    // Upright gives a plus and otherwise a diagonal cross. With arm 2 the diagonals run from (h -
    // 2, v - 2) to (h + 2, v + 2) and from (h - 2, v + 2) to (h + 2, v - 2).
    const auto cross = [&](int32_t arm, bool upright) {
        Line(h - arm, upright ? v : v - arm, h + arm, upright ? v : v + arm);
        Line(upright ? h : h - arm, v + arm, upright ? h : h + arm, v - arm);
    };
    switch (glyph - kFirst) {
        case 0:
            return DFrameOval(&box);
        case 1:
            return PaintDisc(&box);
        case 2:
            DFrameOval(&box);
            return DFrameOval(&within);
        case 3:
            DFrameOval(&box);
            return DSetPixel(h, v);
        case 4:
            return DFrameRect(&box);
        case 5:
            return DPaintRect(&box);
        case 6:
            DFrameRect(&box);
            return DFrameRect(&within);
        case 7:
            DFrameRect(&box);
            return DSetPixel(h, v);
        case 8:
            return DPaintRect(&small);
        case 9:
            return DSetPixel(h, v);
        case 10:
            return cross(2, true);
        case 11:
            return cross(1, true);
        case 12:
            return cross(2, false);
        case 13:
            return cross(1, false);
        case 14: {
            const Point corners[] = {{Pin16(v - 2), Pin16(h)},
                                     {Pin16(v), Pin16(h + 2)},
                                     {Pin16(v + 2), Pin16(h)},
                                     {Pin16(v), Pin16(h - 2)},
                                     {Pin16(v - 2), Pin16(h)}};
            return DPolyLine(corners, 4);
        }
        case 15:
            return DFrameRect(&small);
        default:
            return;
    }
}

void DrawMarkSample(const CursorData& mark, const Rect& r) {
    const PenScope pen;
    const ClipScope clipped(r);
    const Point32 centre = {(r.top + r.bottom) / 2, (r.left + r.right) / 2};
    SelectPlotPen(mark.color, 0, 0);
    DrawMarkGlyph(centre.h, centre.v, mark.glyph);
    // The sample's rectangle stands in for the plot area, so full lines reach its edges and ticks
    // stay near the centre.
    DrawHorizontal(mark.flags, centre, r);
    DrawVertical(mark.flags, centre, r);
}

// The first mark of a list lies on top, and cursors lie over annotations.
bool FixedMarksLieBehind() {
    return GetSetting(kFixedMarksLieBehind);
}
void DrawGraphMarks(StdGraph* graph, GraphTypeObject* plots, MarkPass pass) {
    if (!MarksOf(graph, kCursorMarks) && !MarksOf(graph, kAnnotationMarks)) return;
    const PenScope pen;
    const ClipScope visible(PlotsViewOf(graph));
    AutoPlotTypes own;
    for (const MarkType type : {kAnnotationMarks, kCursorMarks}) {
        const GraphList<CursorData> marks = MarksOf(graph, type);
        for (int32_t i = ItemCount(marks); i-- > 0;) {
            const CursorData& mark = (*marks)->items[i];
            const bool isFixed = mark.flags & CursorData::kFixed;
            // Pass All takes both kinds. Otherwise a mark is drawn when its fixed flag agrees with
            // the pass, so Fixed and Movable together draw each mark once.
            if (!IsDrawn(mark) || (pass != MarkPass::All && isFixed != (pass == MarkPass::Fixed))) continue;
            if (!(mark.flags & CursorData::kOfSeveralPlots)) {
                DrawMark(graph, type, i);
                continue;
            }
            // The plot objects are made at most once per call, and only if a cursor of several
            // plots needs them and the caller gave none.
            if (!plots && !own) own = GraphTypeObjectForGraph(graph);
            DrawSeveral(graph, plots ? plots : own.get(), mark);
        }
    }
}

// Adds only the pixels that the mark covers: copying the whole plot area would take as long for a point as for a line
// across it.
void MarkRedraw::Add(const CursorData& mark) {
    if (!IsDrawn(mark)) return;
    // Fixed marks that lie behind are part of the kept picture, so copying from it would bring
    // back their old state. One such mark is enough to make Draw redraw the whole graph.
    m_isInPicture |= mark.flags & CursorData::kFixed && FixedMarksLieBehind();
    // Half the line's width with some room to spare, where widths above 5 count as 5. Width 1
    // gives 2 before and 2 after, width 5 gives 4 and 4.
    const int32_t before = (std::min<int32_t>(mark.lineWidth, 5) + 1) / 2 + 1, after = std::max(before - 1, 1) + 1;
    const auto add = [&](const Part* area, Rect r) {
        const Rect inner = InsetRect(area->bounds, 1);
        // Pieces outside the plot area are dropped, since marks are clipped to the same inner
        // rectangle when drawn.
        if (DSectRect(&r, &inner, &r)) m_places.push_back(r);
    };
    const Point32 p = mark.loc32;
    if (mark.flags & CursorData::kOfSeveralPlots) {
        // The heights of the points aren't known here, so a strip over the full height of each
        // plot area is taken, wide enough for the ticks on both sides.
        for (int32_t i = 0; const Part* const area = FindPart(m_graph, kContentPart, i); i++) {
            const Rect& r = area->bounds;
            add(area, {r.top, Pin16(p.h - kTickEnd - before), r.bottom, Pin16(p.h + kTickEnd + after)});
        }
        return;
    }
    const Part* const area = PlotAreaOf(m_graph, mark.port);
    if (!area) return;
    const Rect& r = area->bounds;
    // Holds the glyph and the ticks, which reach kTickEnd pixels from the point.
    add(area, BoxAround(p, kTickEnd + before, kTickEnd + after + 1));
    if (mark.flags & CursorData::kFullHorizontal) add(area, {Pin16(p.v - before), r.left, Pin16(p.v + after), r.right});
    if (mark.flags & CursorData::kFullVertical) add(area, {r.top, Pin16(p.h - before), r.bottom, Pin16(p.h + after)});
    if (mark.flags & CursorData::kShowsName) add(area, InsetRect(MarkLabelRect(mark), -1));
    if (mark.flags & CursorData::kHasArrow) {
        // The strokes of the head are 15 pixels long and may stick out of the box between point
        // and name, so it is widened by slightly more.
        constexpr int32_t kHead = 16;
        const Point32 q = mark.txOffset32;
        add(area, {Pin16(std::min(p.v, q.v) - kHead), Pin16(std::min(p.h, q.h) - kHead),
                   Pin16(std::max(p.v, q.v) + kHead), Pin16(std::max(p.h, q.h) + kHead)});
    }
}
void MarkRedraw::Draw() {
    // Takes the places out of the object, so that a second call without a new Add does nothing.
    const std::vector<Rect> places = std::exchange(m_places, {});
    if (places.empty() || !HeapGetWindow(m_graph->heap) || ObjIsHidden(m_graph, true)) return;
    // The flag is cleared as it is read. The picture itself is out of date here, so it has to be
    // made again along with the plots.
    if (std::exchange(m_isInPicture, false)) {
        m_graph->objFlags |= kGraphRedrawAll;
        return oUpdate(m_graph, 0);
    }
    // Copying needs a kept picture that matches what is on the screen. Charts, greyed graphs and
    // graphs not drawn at present take the slower way at the end.
    if (m_graph->cachedImage && !m_graph->IsChart() && IsDrawnNow(m_graph) && !ObjOrOwnerIsGreyed(m_graph, true)) {
        const ObjCoordSystemScope port(m_graph);
        const ClipScope visible(PlotsViewOf(m_graph));
        // Source and destination are the same rectangle, since the picture uses the graph's
        // coordinates.
        const auto restore = [this](const Rect& r) { IDraw(int32_t(m_graph->cachedImage), &r, &r, 0, 0); };
        for (const Rect& r : places) restore(r);
        // All marks are drawn again. Names that are drawn over themselves would get bolder.
        for (const MarkType type : kMarkTypes) {
            const GraphList<CursorData> marks = MarksOf(m_graph, type);
            for (int32_t i = 0; i < ItemCount(marks); i++) {
                const CursorData& mark = (*marks)->items[i];
                const Part* const area = PlotAreaOf(m_graph, mark.port);
                if (!area || !IsDrawn(mark) || !(mark.flags & CursorData::kShowsName)) continue;
                const Rect name = MarkLabelRect(mark), inner = InsetRect(area->bounds, 1);
                Rect r;
                if (DSectRect(&name, &inner, &r)) restore(r);
            }
        }
        // Fixed marks that lie behind came back with the copied picture, so drawing them again
        // would put them on top of the plots.
        DrawGraphMarks(m_graph, nullptr, FixedMarksLieBehind() ? MarkPass::Movable : MarkPass::All);
        return;
    }
    // Without a usable picture the places are only marked as invalid, and the window's next update
    // draws them.
    const ObjCoordSystemScope coordinates(m_graph, kNoPort);
    for (const Rect& r : places) InvalObj(m_graph->heap, &r);
}
