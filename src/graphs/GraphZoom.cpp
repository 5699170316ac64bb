/*
 * Changes the ranges of a graph's scales for its fit, zoom and pan tools and for scrolling during
 * a drag. Zooming and shifting are expressed as two pixel positions on a scale; UsePixels turns
 * them into values through the scale's current mapping, and these become the new range.
 * ZoomGraphAtPoint builds a rectangle for ZoomGraphToRect, while ShiftGraphScales and
 * AutoScrollScales share ShiftScales. ChangeRanges surrounds these changes with the redraw and the
 * range events. FitGraphScales works differently: it sets fit flags for a while and lets
 * FitGraphToData find the ranges.
 */
#include "graphs/GraphZoom.h"

#include <algorithm>
#include <cmath>

#include "QXManager/Pens.h"
#include "graphs/Graph.h"
#include "graphs/GraphActions.h"
#include "graphs/GraphDrawing.h"
#include "graphs/Scale.h"
#include "graphs/ScaleAttributes.h"
#include "graphs/ScaleRangeEvents.h"
#include "heapobjs/FindPart.h"
#include "heapobjs/OHExtension.h"
#include "mgcore/ConfigManager.h"
#include "qxrt/Time.h"
#include "tdcore/TDKinds.h"

namespace {

struct PixelRange {
    int32_t start, end;
};
// The values at the two pixels become the ends of the range. When these pixels are too close, nothing changes.
MgErr UsePixels(Scale* scale, PixelRange pixels) {
    if (pixels.start == pixels.end) return kErrNone;
    double ends[2];
    ScaleMapPixels32ToValues(scale->map, kTCFloat64, &pixels.start, sizeof(int32_t), 2, ends, sizeof(double));
    // Different pixels can still map to the same value when the range nears the precision of a
    // double. Such a range, or one that isn't finite, is dropped without an error.
    if (!std::isfinite(ends[0]) || !std::isfinite(ends[1]) || ends[0] == ends[1]) return kErrNone;
    // Sorting the values lets callers pass the pixels in either order, which matters since
    // vertical pixels count downwards.
    return SetScaleRange(scale, kExactRange | kAutoscale, std::min(ends[0], ends[1]), std::max(ends[0], ends[1]));
}

// Calls function(scale) for the scales whose range the user changes on this plot area.
template <class Function>
MgErr ForEachScaleOf(const StdGraph* graph, int32_t scaleKind, int32_t plotArea, const Function& function) {
    Scale* scale;
    for (int32_t i = 0; (scale = FindScale(graph, scaleKind, i)); i++) {
        ScaleAttrEntry* entry;
        FindPlotAttrEntry(graph, scaleKind, i, &entry);
        // A Y scale belongs to one plot area, and one without an entry counts as belonging to area
        // 0. Scales of other kinds serve all plot areas and aren't filtered.
        if (scaleKind == kYScalePart && (entry ? entry->port : 0) != plotArea) continue;
        if (MgErr err = function(scale)) return err;
    }
    return kErrNone;
}

// The events object has to exist before change runs, and it raises the events after the redraw. A
// failed change returns without either, but a failed redraw still raises them, since the ranges
// did change.
template <class Change>
MgErr ChangeRanges(StdGraph* graph, bool redraw, const Change& change) {
    ScaleRangeEvents events(graph);
    if (MgErr err = change()) return err;
    const MgErr err = redraw ? RedrawGraph(graph) : MgErr{kErrNone};
    events.Raise();
    return err;
}

}  // namespace

uint32_t FitGraphScales(StdGraph* graph, bool byUser) {
    const GraphList<ScaleAttrEntry> rows = graph->graphData ? graph->graphData->scales : nullptr;
    // The graph's own fit settings are put back after the fit, so the request has no lasting
    // effect on them.
    const uint32_t before = graph->objFlags & kGraphFitAll;
    for (int32_t i = 0; i < ItemCount(rows); i++) {
        if ((*rows)->items[i].partID != kZScalePart) (*rows)->items[i].flags |= ScaleAttrEntry::kFits;
    }
    graph->objFlags |= kGraphFitX | kGraphFitY;
    graph->lastAutoScale = 0;  // a user or program asks for it, and shouldn't wait
    const ObjWatcher lives(graph);
    ScaleRangeEvents events(graph);
    // Without an owner or data nothing is fitted, but the flags are still restored and the graph
    // is updated.
    const void* const data = graph->owner ? graph->owner->DataPtr(graph, kDataShown) : nullptr;
    if (data && graph->graphData) FitGraphToData(graph, data);
    graph->objFlags = (graph->objFlags & ~uint32_t{kGraphFitAll}) | before;
    for (int32_t i = 0; i < ItemCount(rows); i++) {
        // Unlocked rows lose kFits even if they had it before this call.
        if (!((*rows)->items[i].flags & ScaleAttrEntry::kLocked)) (*rows)->items[i].flags &= ~ScaleAttrEntry::kFits;
    }
    oUpdate(graph, 0);
    if (byUser) events.Raise();
    return kReplyRedrawn;
}

// The fit tool acts at once and doesn't become the current tool, so it answers false, as does a
// number out of range.
bool SetGraphTool(StdGraph* graph, int32_t tool) {
    if (tool < 0 || tool > kZoomOutTool) return false;
    if (tool == kFitTool) {
        FitGraphScales(graph, true);
        return false;
    }
    graph->graphCursor = int16_t(tool);
    for (const int32_t button : {kOperateToolPart, kZoomToolPart, kPanToolPart}) {
        if (Part* const part = FindPart(graph, button)) oUpdate(part, 0);
    }
    return true;
}

// The corners may come in any order. A rectangle without width or height, such as a click without
// a drag, changes nothing.
MgErr ZoomGraphToRect(StdGraph* graph, Point first, Point second, int32_t plotArea) {
    if (first.h == second.h || first.v == second.v) return kErrNone;
    const Rect r = {std::min(first.v, second.v), std::min(first.h, second.h), std::max(first.v, second.v),
                    std::max(first.h, second.h)};
    return ChangeRanges(graph, true, [&] {
        // This affects every X scale, whatever the plot area; a failure here leaves the Y scales
        // as they are.
        const MgErr err = ForEachScaleOf(graph, kXScalePart, plotArea, [&](Scale* scale) {
            return UsePixels(scale, {r.left, r.right});
        });
        if (err) return err;
        return ForEachScaleOf(graph, kYScalePart, plotArea, [&](Scale* scale) {
            return UsePixels(scale, {r.bottom, r.top});
        });
    });
}

MgErr ZoomGraphAtPoint(StdGraph* graph, Point point, uint32_t modifiers, int32_t plotArea) {
    const Part* const area = FindPart(graph, kContentPart, plotArea);
    const Scale *const x = FindScale(graph, kXScalePart), *y = nullptr;
    // Picks the first Y scale of the plot area. The callback can't fail, so the result needs no
    // check.
    ForEachScaleOf(graph, kYScalePart, plotArea, [&](Scale* scale) {
        if (!y) y = scale;
        return MgErr{kErrNone};
    });
    if (!area || !x || !y) return kErrBadArg;
    // The modifier reverses the tool: zooming in with it held zooms out, and the other way round.
    const bool zoomsIn = (graph->graphCursor == kZoomInTool) != bool(modifiers & kZoomsTheOtherWay);
    // Moves an end by a tenth of its distance to the point, so the point keeps its place. For a
    // scale from 100 to 300 and a point at 150, zooming in gives 105 and 285, and the point is
    // still a quarter of the way along. Zooming out gives 95 and 315.
    const auto moved = [&](int32_t end, int32_t at) {
        const auto by = int32_t(std::lround((at - end) / 10.0));
        // The limit has to be applied before the narrowing to int16_t, because zooming out can
        // push an end far outside the graph.
        return int16_t(std::clamp(zoomsIn ? end + by : end - by, -kPixelLimit, kPixelLimit));
    };
    return ZoomGraphToRect(graph, {moved(y->map.pixelStart, point.v), moved(x->map.pixelStart, point.h)},
                           {moved(y->map.pixelEnd, point.v), moved(x->map.pixelEnd, point.h)}, plotArea);
}

// A shift of 20 on a scale from pixel 100 to 300 takes the values at 120 and 320 as the new ends.
// Working in pixels keeps the shift even on scales that aren't linear.
static MgErr ShiftScales(StdGraph* graph, int32_t dh, int32_t dv, int32_t plotArea) {
    const auto shift = [&](int32_t scaleKind, int32_t by) {
        return ForEachScaleOf(graph, scaleKind, plotArea, [&](Scale* scale) {
            return UsePixels(scale, {scale->map.pixelStart + by, scale->map.pixelEnd + by});
        });
    };
    if (MgErr err = dh ? shift(kXScalePart, dh) : MgErr{kErrNone}) return err;
    return dv ? shift(kYScalePart, dv) : MgErr{kErrNone};
}
MgErr ShiftGraphScales(StdGraph* graph, int32_t dh, int32_t dv, int32_t plotArea) {
    // Returns before ChangeRanges, so a drag without movement causes no redraw.
    if (!dh && !dv) return kErrNone;
    return ChangeRanges(graph, true, [&] { return ShiftScales(graph, dh, dv, plotArea); });
}

// Inverting the same pixels twice restores them, so drawing the old frame again erases it. A
// corner equal to the anchor gives an empty rectangle, which is skipped; this suits the start and
// the end of a drag.
void DrawZoomFeedback(Point anchor, Point oldCorner, Point newCorner) {
    constexpr uint16_t kInverts = 2;
    PenState state = {};
    state.fore = 0xFFFFFF;
    state.mode = kInverts;
    // A pen of its own, since plots and grids share all others.
    const int32_t pen = DNewPen(-1, kPenFore | kPenBack | kPenMode, &state);
    {
        // The inner block ends this scope before DDestroyPen, so the pen is no longer selected
        // when it is destroyed.
        const PenScope before;
        DSelectPen(pen, 0xFFFFFF, 0);
        for (const Point corner : {oldCorner, newCorner}) {
            const Rect r = {std::min(anchor.v, corner.v), std::min(anchor.h, corner.h), std::max(anchor.v, corner.v),
                            std::max(anchor.h, corner.h)};
            if (!DEmptyRect(&r)) DFrameRect(&r);
        }
    }
    DDestroyPen(pen);
}

// The right and bottom edges lie just outside a Rect's pixels: between 10 and 20 the highest
// result is 19, or 20 with edges.
Point ClampPointToRect(Point point, const Rect& r, bool withEdges) {
    const int32_t edge = withEdges ? 0 : 1;
    const auto pin = [](int32_t value, int32_t low, int32_t high) {
        // std::clamp needs low <= high, which an empty rectangle would break; the result is then
        // low.
        return int16_t(std::clamp(value, low, std::max(low, high)));
    };
    return {pin(point.v, r.top, r.bottom - edge), pin(point.h, r.left, r.right - edge)};
}

// Meant to be called repeatedly during a drag, with the same state. A call moves the scales by one
// step at most, when the waiting time is over.
MgErr AutoScrollScales(StdGraph* graph, int32_t plotArea, Point32 mouse, ScaleScroll* state,
                       const AutoScrollOptions& options, Point32* scrolled) {
    const Part* const area = FindPart(graph, kContentPart, plotArea);
    if (!area || mouse.v == gapMarker || mouse.h == gapMarker) return kErrNone;
    const Rect r = InsetRect(area->bounds, 1);
    const auto beyond = [&](int32_t at, int32_t low, int32_t high) {
        // From the centre, the distance to the middle sets the speed. Otherwise it is the distance
        // beyond the edge: with edges at 10 and 200, 215 gives 15, 5 gives -5, and a position
        // between them gives 0.
        if (options.fromCentre) return at - (low + high) / 2;
        return at < low ? at - low : at > high ? at - high : 0;
    };
    const Point32 by = {options.y ? beyond(mouse.v, r.top, r.bottom) : 0,
                        options.x ? beyond(mouse.h, r.left, r.right) : 0};
    if (scrolled) *scrolled = {};
    if (!by.v && !by.h) {
        // Back inside, the state is cleared, so leaving again starts with the full delay.
        state->active = false;
        return kErrNone;
    }
    const uint32_t now = MilliSecs(), interval = RepeatIntervalMs();
    if (!state->active) {  // scrolling begins after a delay
        *state = {true, now + 4 * interval};
        return kErrNone;
    }
    // The signed difference stays right when the millisecond counter wraps: 5 minus 0xFFFFFFF0 is
    // 21, so the step is due.
    if (int32_t(now - state->nextMs) < 0) return kErrNone;
    // Counted from now and not from the last due time, so late calls don't cause a burst of steps.
    state->nextMs = now + interval;
    const MgErr err = ChangeRanges(graph, options.redraw, [&] { return ShiftScales(graph, by.h, by.v, plotArea); });
    // The distance is reported only after a successful shift, so a caller that moves something
    // along stays in step with the scales.
    if (!err && scrolled) *scrolled = by;
    return err;
}
