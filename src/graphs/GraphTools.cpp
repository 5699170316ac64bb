// The tools of a graph's palette: panning and zooming with the mouse. Only one mouse button is pressed at a time, so
// that all graphs share a single record.
#include <algorithm>

#include "graphs/Graph.h"
#include "graphs/GraphActions.h"
#include "graphs/GraphDrawing.h"
#include "graphs/GraphSplitBar.h"
#include "graphs/GraphViewport.h"
#include "graphs/GraphZoom.h"
#include "graphs/PlotAreaPlaces.h"
#include "graphs/Scale.h"
#include "graphs/ScaleAttributes.h"
#include "heapobjs/CoordSystems.h"
#include "heapobjs/FindPart.h"
#include "heapobjs/OHExtension.h"
#include "heapobjs/ObjWatcher.h"
#include "heapobjs/TrackedObject.h"
#include "menus/MenuItems.h"
#include "menus/Menus.h"
#include "mgcore/ResourceManager.h"
#include "mgcore/StringUtils.h"
#include "panel/PanelCursors.h"
#include "panel/PanelLocks.h"
#include "qxrt/Time.h"
#include "windows/ClipScope.h"
#include "windows/EventQueue.h"

namespace {

enum class AxisLock { Free, Undecided, Horizontal, Vertical };

// Drawing the rectangle a second time removes it, so shows must match what is on the screen, and
// anchor and last must not change while it is visible.
struct {
    Point anchor, last;
    AxisLock lock;
    bool shows;  // a rectangle from anchor to last is visible
} gTool;

bool DrawsRectangle(const StdGraph* graph) {
    return graph->graphCursor >= kZoomToRectTool && graph->graphCursor <= kZoomYTool;
}

// Draws the rectangle, or removes it when called again.
void DrawRectangle(const StdGraph* graph) {
    const ClipScope visible(PlotsViewOf(graph));
    // The x zoom applies to all plot areas, so each gets its own rectangle over its full height.
    // The other tools draw a single one between the two corners.
    if (graph->graphCursor != kZoomXTool) return DrawZoomFeedback(gTool.anchor, gTool.anchor, gTool.last);
    for (int32_t i = 0; const Part* const area = FindPart(graph, kContentPart, i); i++) {
        const auto top = int16_t(area->bounds.top + 1), bottom = int16_t(area->bounds.bottom - 1);
        const Point anchor = {top, gTool.anchor.h};
        DrawZoomFeedback(anchor, anchor, {bottom, gTool.last.h});
    }
}
void ShowRectangle(StdGraph* graph, bool shows) {
    // Without this test, a repeated call would draw where it should remove, or the other way
    // round.
    if (gTool.shows == shows) return;
    gTool.shows = shows;
    const ObjCoordSystemScope port(graph);
    DrawRectangle(graph);
}

bool Contains(const Rect& r, Point p) {
    return DPtInRect(PackPoint(p), &r);
}

uint32_t Pan(StdGraph* graph, const Part& area, TrackPhase phase, const ActionRecord& record) {
    constexpr int32_t kHolding = 43, kResting = 42;
    const WindHandle window = HeapGetWindow(graph->heap);
    const Point where = record.where;
    if (phase == TrackPhase::Begin) {
        // The key counts only at the press. With it, the first movement decides along which axis
        // the plots may move.
        const bool keepsAxis = record.event.input.modifiers & kZoomsTheOtherWay;
        gTool = {where, where, keepsAxis ? AxisLock::Undecided : AxisLock::Free, false};
        SetObjCursor(kHolding, window);
        return kReplyTrackOn;
    }
    if (phase == TrackPhase::End) {
        SetObjCursor(kResting, window);
        graph->objFlags &= ~uint32_t{kGraphNewXRange};
        return 0;
    }
    // Outside of the plot area the ranges return to where they were.
    const Point to = Contains(area.bounds, where) ? where : gTool.anchor;
    // The steps add up to the distance from the anchor. After steps of 10 and 5 to the right,
    // leaving the plot area makes to the anchor again and gives a step of -15, which undoes both.
    int32_t dh = to.h - gTool.last.h, dv = to.v - gTool.last.v;
    // Horizontal wins when the first step goes both ways: dh 1 and dv 9 still lock the horizontal
    // axis.
    if (gTool.lock == AxisLock::Undecided && (dh || dv)) gTool.lock = dh ? AxisLock::Horizontal : AxisLock::Vertical;
    if (gTool.lock == AxisLock::Horizontal) dv = 0;
    if (gTool.lock == AxisLock::Vertical) dh = 0;
    gTool.last = to;
    const MgErr err = ShiftGraphScales(graph, -dh, -dv, area.partOrder);
    if (graph->IsChart()) graph->objFlags |= kGraphNewXRange;  // so that new values don't move the range back
    return err ? kReplyFailed : kReplyTrackOn;
}

// Zooms at the pointer for as long as the button is held.
uint32_t ZoomAtPoint(StdGraph* graph, const Part& area, TrackPhase phase, const ActionRecord& record) {
    if (phase == TrackPhase::End) return 0;
    const bool begins = phase == TrackPhase::Begin;
    // The press hands the current time to the timer, later calls hand it 0. The first zoom comes
    // at once, whatever the timer answers.
    const bool isDue = RepeatTimerDue(begins ? MilliSecs() : 0, RepeatIntervalMs());
    // When a release is already waiting, no further zoom is made, so that the graph doesn't go on
    // zooming after the button is up.
    if (!begins && (!isDue || IsReleaseHeld(HeapGetTop(graph->heap)))) return kReplyTrackOn;
    const uint32_t modifiers = record.event.input.modifiers;
    return ZoomGraphAtPoint(graph, record.where, modifiers, area.partOrder) ? kReplyFailed : kReplyTrackOn;
}

// Must run while the rectangle is hidden, because it changes the corners. Along the axis that the
// tool leaves alone, the rectangle then spans the plot area, one pixel inside its edges.
void StretchOverArea(const StdGraph* graph, const Rect& area) {
    if (graph->graphCursor == kZoomXTool) {
        gTool.anchor.v = int16_t(area.top + 1);
        gTool.last.v = int16_t(area.bottom - 1);
    } else if (graph->graphCursor == kZoomYTool) {
        gTool.anchor.h = int16_t(area.left + 1);
        gTool.last.h = int16_t(area.right - 1);
    }
}
// Zooms to the rectangle. Along an axis that the tool leaves alone, the range stays as it is.
MgErr ZoomToRectangle(StdGraph* graph, const Part& area) {
    Point first = gTool.anchor, last = gTool.last;
    // Replaces one axis of both corners by the pixel ends of a scale, so that the zoom maps the
    // present range onto itself. The clamp keeps the values within a Point.
    const auto useScale = [&](const Scale* scale, int16_t Point::*axis) {
        if (!scale) return false;
        first.*axis = int16_t(std::clamp(scale->map.pixelStart, -kPixelLimit, kPixelLimit));
        last.*axis = int16_t(std::clamp(scale->map.pixelEnd, -kPixelLimit, kPixelLimit));
        return true;
    };
    if (graph->graphCursor == kZoomXTool) {
        const Scale* ofArea = nullptr;
        for (int32_t i = 0; const Scale* const scale = FindScale(graph, kYScalePart, i); i++) {
            ScaleAttrEntry* entry;
            FindPlotAttrEntry(graph, kYScalePart, i, &entry);
            // The first y scale of this plot area is taken. A scale without an entry counts as
            // belonging to plot area 0.
            if (!ofArea && (entry ? entry->port : 0) == area.partOrder) ofArea = scale;
        }
        if (!useScale(ofArea, &Point::v)) return kErrBadArg;
    }
    if (graph->graphCursor == kZoomYTool && !useScale(FindScale(graph, kXScalePart), &Point::h)) return kErrBadArg;
    return ZoomGraphToRect(graph, first, last, area.partOrder);
}

uint32_t DrawOutRectangle(StdGraph* graph, const Part& area, TrackPhase phase, const ActionRecord& record) {
    constexpr int32_t kReach = 16;  // when the pointer is farther outside, the rectangle stays as it is
    const Rect inner = InsetRect(area.bounds, 1);
    switch (phase) {
        case TrackPhase::Begin: {
            const Point start = ClampPointToRect(record.where, inner, false);
            gTool = {start, start, AxisLock::Free, false};
            return kReplyTrackOn;
        }
        case TrackPhase::End: {
            // Has to be read before ShowRectangle clears it. A click without movement has drawn
            // nothing and so doesn't zoom, and neither does an aborted drag.
            const bool isDrawn = gTool.shows;
            ShowRectangle(graph, false);
            if (!isDrawn || record.event.what == weAbortTrack) return 0;
            return ZoomToRectangle(graph, area) ? uint32_t{kReplyFailed} : 0;
        }
        default: {
            if (!Contains(InsetRect(area.bounds, -kReach), record.where)) return kReplyTrackOn;
            const Point corner = ClampPointToRect(record.where, inner, false);
            if (corner.h == gTool.last.h && corner.v == gTool.last.v) return kReplyTrackOn;
            // The order matters: the old rectangle is removed with its old corners, then the
            // corners change, and then the new one is drawn.
            ShowRectangle(graph, false);
            gTool.last = corner;
            StretchOverArea(graph, area.bounds);
            ShowRectangle(graph, true);
            return kReplyTrackOn;
        }
    }
}

constexpr int32_t kZoomMenu = 136;
BaseMenu* NewZoomMenu(const StdGraph* graph) {
    constexpr int32_t kZoomMenuTexts = 11123, kItems = 6;
    BaseMenu* menu = nullptr;
    if (NewListMenu(&menu, nullptr, kZoomMenu)) return nullptr;
    for (int32_t i = 1; i <= kItems; i++) {
        BaseMenuItem* item = nullptr;
        // Tool numbers lie one above the item numbers: item 1 is checked for tool 2.
        // ChooseZoomTool adds the 1 again.
        const bool checked = graph->graphCursor - 1 == i;
        const AsPStr name(GetAppIndString(kZoomMenuTexts, i));
        // When an item fails, the menu is returned with the items that it has so far.
        if (NewListMenuItem(&item, name, 0, nullptr, nullptr, 0, 0, checked) ||
            MenuInsertItem(menu, item, kLastMenuItem))
            break;
    }
    return menu;
}
uint32_t ChooseZoomTool(StdGraph* graph, Part* button) {
    BaseMenu* const menu = NewZoomMenu(graph);
    if (!menu) return kReplyFailed;
    const ObjWatcher lives(graph);
    int32_t menuID = 0, item = 0;
    bool chosen;
    {
        // The bounds of the button are in the graph's coordinates, so the menu has to be placed
        // while these are set.
        const ObjCoordSystemScope port(graph);
        chosen = MenuPopUp(menu, {button->bounds.top, button->bounds.right}, &menuID, &item);
    }
    DisposeMenu(menu);
    // The graph may be gone by the time the menu closes.
    if (lives && chosen) SetGraphTool(graph, item + 1);
    return 0;
}

}  // namespace

uint32_t TrackGraphTool(StdGraph* graph, int32_t plotArea, ActionRecord& record) {
    const Part* const area = FindPart(graph, kContentPart, plotArea);
    const TrackPhase phase = PhaseOf(record);
    if (!area) return 0;
    if (phase == TrackPhase::None) return kReplyTrackOn;
    // Comes before the tool runs, since DrawToolFeedback draws only for the tracked graph.
    if (phase == TrackPhase::Begin) SetTrackedObj(graph);
    switch (graph->graphCursor) {
        case kPanTool:
            return Pan(graph, *area, phase, record);
        case kZoomInTool:
        case kZoomOutTool:
            return ZoomAtPoint(graph, *area, phase, record);
        default:
            return DrawsRectangle(graph) ? DrawOutRectangle(graph, *area, phase, record) : 0;
    }
}
void DrawToolFeedback(const StdGraph* graph) {
    // All graphs share gTool, so the tracked object tells whose rectangle it is.
    if (gTool.shows && GetTrackedObj() == graph && DrawsRectangle(graph)) DrawRectangle(graph);
}

// Dragging the edges between parts. Only one edge is held at a time.
static Point gEdgeAt;

template <class Move>
static uint32_t FollowEdge(const ActionRecord& record, const Move& move) {
    const TrackPhase phase = PhaseOf(record);
    if (phase == TrackPhase::End) return 0;
    // Each move passes on only the step since the last call. Pressed at 100, then moved to 104 and
    // 103, the edge gets 4 and then -1. Events without a phase leave gEdgeAt alone, so no step is
    // lost.
    const Point from = phase == TrackPhase::Begin ? record.where : gEdgeAt;
    if (phase != TrackPhase::None) gEdgeAt = record.where;
    if (phase == TrackPhase::Move) move(Point{int16_t(gEdgeAt.v - from.v), int16_t(gEdgeAt.h - from.h)});
    return kReplyTrackOn;
}
uint32_t TrackLegendEdge(StdGraph* graph, const ActionRecord& record) {
    return FollowEdge(record, [&](Point by) { MoveLegendEdge(graph, by.h); });
}
uint32_t TrackSplitBar(StdGraph* graph, int32_t number, const ActionRecord& record) {
    const Part* const bar = FindPart(graph, kPlotSplitBarPart, number);
    // The class is checked before the cast below. A missing bar ends the drag.
    if (!ObjIsKindOf(bar, kGraphSplitBarClass)) return 0;
    return FollowEdge(record, [&](Point by) { MoveSplitBar(graph, *static_cast<const GraphSplitBar*>(bar), by.v); });
}

uint32_t PressPaletteButton(StdGraph* graph, int32_t id, ActionRecord& record) {
    Part* const button = FindPart(graph, id);
    if (!button || PhaseOf(record) != TrackPhase::Begin) return 0;
    if (id != kZoomToolPart) {
        // Any button other than the zoom and pan buttons selects the operate tool.
        SetGraphTool(graph, id == kPanToolPart ? kPanTool : kOperateTool);
        return 0;
    }
    const ObjWatcher lives(graph);
    SetTrackedObj(button);  // the button looks pressed while its menu is open
    oUpdate(button, 0);
    // Updates the window now, before the menu opens, so the pressed look doesn't have to wait
    // until a choice is made.
    if (const WindHandle window = HeapGetWindow(graph->heap)) WUpdate(window);
    const uint32_t reply = lives ? ChooseZoomTool(graph, button) : 0;
    // Done even when the graph is gone, so that no deleted button stays the tracked object.
    SetTrackedObj(nullptr);
    if (lives) oUpdate(button, 0);
    return reply;
}
