/*
 * Turns presses, pointer moves and keys over a graph into work, in two halves that meet in the
 * path of steps and the ActionRecord. StdGraph::Mouse lets DDO::Mouse find the part below the
 * pointer, then may end the path with a step of its own, whose kind and index tell what was hit.
 * StdGraph::Doit gets such a path and picks a tracker, a menu or a mark by that kind; other paths
 * go on to DDO::Doit, for some parts through a function that also updates legends or scales.
 * Operations can delete the graph, so a watcher is asked before members are used again.
 */
#include "graphs/GraphActions.h"

#include <algorithm>
#include <functional>

#include "graphs/CursorLegend.h"
#include "graphs/Graph.h"
#include "graphs/GraphMarks.h"
#include "graphs/GraphSupport.h"
#include "graphs/GraphUnits.h"
#include "graphs/GraphViewport.h"
#include "graphs/GraphZoom.h"
#include "graphs/MarkMenus.h"
#include "graphs/MarkTracking.h"
#include "graphs/PlotLegend.h"
#include "graphs/ScaleLegend.h"
#include "graphs/ScaleRangeEvents.h"
#include "graphs/TreeLegend.h"
#include "heapobjs/FindPart.h"
#include "heapobjs/ObjWatcher.h"
#include "heapobjs/ObjectQueries.h"
#include "heapobjs/ObjectState.h"
#include "heapobjs/UnitLabels.h"
#include "mgcore/DebugStream.h"
#include "mgcore/Settings.h"
#include "tables/BaseTable.h"
#include "tables/Grid.h"
#include "windows/EventQueue.h"
#include "windows/Input.h"

// A finished press and an aborted one give the same phase, so a tracker that must tell them apart
// has to look at the event itself. Events that aren't listed, such as keys, neither begin nor end
// a drag.
TrackPhase PhaseOf(const ActionRecord& record) {
    switch (record.event.what) {
        case weMouseDown:
            return TrackPhase::Begin;
        case weMouseMove:
            return TrackPhase::Move;
        case weMouseIdle:
            return TrackPhase::Idle;
        case weMouseUp:
        case weAbortTrack:
            return TrackPhase::End;
        default:
            return TrackPhase::None;
    }
}
uint32_t RepeatIntervalMs() {
    // The setting is read at the first call and then kept, so a later change has no effect. Values
    // beyond the limits move to the nearer one: 0 becomes 10 and 20000 becomes 10000.
    static const int32_t interval = std::clamp(GetSetting("graphRepeatIntervalMs"), 10, 10000);
    return uint32_t(interval);
}

// Not for the operating tool, which has no case here and would log a warning; PlotAreaClick asks
// CursorOverMarks for that one. The modifiers matter only for zooming in and out, whose shapes
// they swap.
int32_t CursorOfTool(const StdGraph* graph, uint32_t modifiers) {
    constexpr int32_t kPan = 42, kRect = 53, kAlongX = 54, kAlongY = 55, kIn = 56, kOut = 57;
    const bool turned = modifiers & kZoomsTheOtherWay;
    switch (graph->graphCursor) {
        case kPanTool:
            return kPan;
        case kZoomToRectTool:
            return kRect;
        case kZoomXTool:
            return kAlongX;
        case kZoomYTool:
            return kAlongY;
        case kZoomInTool:
            return turned ? kOut : kIn;
        case kZoomOutTool:
            return turned ? kIn : kOut;
        default:
            DbgMsg(kDWarn) << "invalid graph cursor";
            return 0;
    }
}

namespace {

// The pointer's shape shows how the mark below it can be moved.
int32_t CursorOverMarks(StdGraph* graph, Point where) {
    constexpr int32_t kFree = 51, kNothing = 52, kSideways = 46, kUpAndDown = 47;
    const MarkHit hit = HitGraphMarks(graph, where, false);
    if (!hit) return kNothing;
    // Keeping y is tested first, so a mark with both flags shows the sideways shape.
    return hit.flags & CursorData::kKeepsY ? kSideways : hit.flags & CursorData::kKeepsX ? kUpAndDown : kFree;
}

// Decides what a click or a move over a plot area means, and writes the answer into the path and
// the record. It keeps references to the tool and the record, so it must not outlive the call of
// Mouse that makes it.
class PlotAreaClick {
public:
    PlotAreaClick(StdGraph* graph, Part* area, const ToolRecord& tool, DoitStep at, ActionRecord& record)
        : m_graph(graph), m_area(area), m_tool(tool), m_at(at), m_record(record) {}
    uint32_t Answer(uint32_t action) {
        const bool operates = m_graph->graphCursor == kOperateTool;
        switch (m_tool.kind) {
            case kPressTool:
                // With a palette tool the marks aren't tested at all: the press belongs to the
                // tool, and the index tells in which plot area it began.
                if (!operates) return Track(kToolStep, m_area->partOrder);
                if (const MarkHit hit = HitGraphMarks(m_graph, m_tool.where, true)) return Track(hit.step, hit.mark);
                return action;
            case kPopUpTool: {
                // The palette's tool isn't asked here, so annotations have their menu whichever
                // tool is active. A negative number means that none was hit, and the action passed
                // in is kept.
                const int32_t annotation = AnnotationAt(m_graph, m_tool.where);
                if (annotation < 0) return action;
                End(kAnnotationStep, annotation);
                return kAnnotationMenuAction;
            }
            case kOtherTool:
                m_record.cursor =
                    operates ? CursorOverMarks(m_graph, m_tool.where) : CursorOfTool(m_graph, m_tool.modifiers);
                // The rectangle has a single pixel, since the shape holds for this point only and
                // another mark may begin beside it. For v 20 and h 30 it is {20, 30, 21, 31}.
                m_record.rect = {m_tool.where.v, m_tool.where.h, int16_t(m_tool.where.v + 1),
                                 int16_t(m_tool.where.h + 1)};
                return kIdleAction;
            default:
                return action;
        }
    }

private:
    // Ends the path at the graph and adds one step behind it. Doit recognizes this pair: the
    // graph's own step with kObjectItself, then one whose kind it knows.
    void End(uint32_t step, int32_t index) {
        EndAtControl(m_at, m_graph);
        InitDoitRec(m_at.Next(), m_area, step, kObjectItself, index);
    }
    // Besides the path, a drag needs the record to name the plot area, the graph as the tracked
    // object and the point where the press began.
    uint32_t Track(uint32_t step, int32_t index) {
        End(step, index);
        m_record.partID = m_area->partID;
        m_record.partOrder = m_area->partOrder;
        m_record.track = {m_graph->heap, m_graph, m_tool.where, 0};
        return kTrackAction;
    }

    StdGraph* const m_graph;
    Part* const m_area;
    const ToolRecord& m_tool;
    const DoitStep m_at;
    ActionRecord& m_record;
};

// False for places that are scrolled out of a mixed-signal graph.
bool IsVisibleThere(const StdGraph* graph, Point where) {
    // Only a mixed-signal graph is tested against its viewport. For other types, or when that part
    // is missing, each place counts as visible.
    const Part* const viewport = graph->graphType == kMixedSignalGraph ? FindPart(graph, kViewportPart) : nullptr;
    return !viewport || DPtInRect(PackPoint(where), &viewport->bounds);
}

// True between the tree at the left and the plots.
bool IsOnLegendEdge(const StdGraph* graph, const Part* hit, Point where) {
    constexpr int32_t kReach = 4;
    const bool isMixed = graph->graphType == kMixedSignalGraph;
    const Part* const legend = HasTreeLegend(graph) ? FindPart(graph, kLegendAreaPart) : nullptr;
    const Part* const plots = FindPart(graph, isMixed ? kViewportPart : kContentPart);
    if (!legend || !plots || legend->IsHidden()) return false;
    // In a mixed-signal graph the position alone decides. In others the hit part must also be a
    // frame or the legend, so a press just inside the plots stays with the plots.
    const bool isBetween = isMixed || hit->partID == kFramePart || hit->partID == kLegendFramePart || hit == legend;
    // The edge reaches from kReach left of the legend's right side to kReach right of the plots'
    // left side, both ends included. With these sides at 100 and 106, h from 96 to 110 is on it.
    return isBetween && where.v >= legend->bounds.top && where.v < legend->bounds.bottom &&
           where.h >= legend->bounds.right - kReach && where.h <= plots->bounds.left + kReach;
}

const Part* PartAt(const StdGraph* graph, int64_t index) {
    const ObjList* const parts = graph->partsList;
    // The 64-bit index is compared with the count before it is narrowed; narrowing first could
    // turn a huge index into a valid one.
    BasicObject* const part = parts && index >= 0 && index < parts->count ? parts->At(int32_t(index)) : nullptr;
    return ObjIsKindOf(part, kPartClass) ? static_cast<const Part*>(part) : nullptr;
}

// Opens the menu of a plot or a cursor, when the click was on its row in a legend.
uint32_t LegendMenuAction(StdGraph* graph, Part* legend, const ToolRecord& tool, DoitStep at, uint32_t action) {
    const auto open = [&](uint32_t step, int32_t index, uint32_t menuAction) {
        EndAtControl(at, graph);
        InitDoitRec(at.Next(), legend, step, kObjectItself, index);
        return menuAction;
    };
    if (tool.kind != kPopUpTool && tool.kind != kPressTool) return action;
    if (legend->partID == kPlotLegendPart) {
        // A disabled legend counts as a click beside all samples. Here a plain press opens the
        // menu just as the pop-up tool does.
        const int32_t plot = ObjIsDisabled(legend, true) ? -1 : PlotSampleAt(graph, legend, tool.where);
        return plot < 0 ? action : open(kPlotStep, plot, kLegendMenuAction);
    }
    // In the cursor legend only the pop-up tool opens a menu, and a press keeps the action it came
    // with.
    if (tool.kind != kPopUpTool || !legend->IsKindOf(kTreeClass)) return action;
    auto* const rows = static_cast<BaseTable*>(legend);
    CellIndex cell = {kNoIndex, kNoIndex};
    CellZone zone;
    const bool isOnCell = rows->GetGrid() && rows->GetGrid()->CellAt(tool.where, &cell, &zone);
    // Without a grid, or beside its cells, the row is -1 and the menu opens all the same.
    return open(kCursorRowStep, isOnCell ? rows->FromGrid(cell).row : -1, kCursorLegendMenuAction);
}

// A click on a plot's sample opens the plot's menu, or begins to drag the plot to another plot area. The tree handles
// all other clicks itself.
uint32_t TreeLegendAction(StdGraph* graph, Part* tree, const ToolRecord& tool, DoitStep at, ActionRecord& record,
                          uint32_t action) {
    if ((tool.kind != kPopUpTool && tool.kind != kPressTool) || ObjIsDisabled(tree, true)) return action;
    const Rect area = TreeLegendArea(graph);
    // Answers 0 instead of the given action, so that a click outside this area does nothing.
    if (!DPtInRect(PackPoint(tool.where), &area)) return 0;
    bool onSample;
    const int32_t entry = LegendEntryAt(graph, tree, tool.where, &onSample);
    if (action == kTrackAction && graph->graphType == kDigitalGraph) record.track.object = tree;  // its rows are dragged
    // The pop-up tool needs no more than an entry, but a press must be on the sample; elsewhere in
    // the row it stays with the tree.
    if (entry == kNoPlot || (tool.kind == kPressTool && !onSample)) return action;
    // In graphs of other types a press on a sample isn't dragged but opens the menu.
    const bool isDragged = tool.kind == kPressTool && graph->graphType == kMixedSignalGraph;
    EndAtControl(at, graph);
    InitDoitRec(at.Next(), tree, isDragged ? kLegendEntryStep : kPlotStep, kObjectItself, entry);
    if (!isDragged) return kLegendMenuAction;
    record.track = {graph->heap, graph, tool.where, 0};
    return kTrackAction;
}

}  // namespace

// DDO::Mouse answers first, and the rest only refines an action other than 0, so a click that it
// turns down isn't taken up again here. Hit tests leave early and keep the path that it made.
uint32_t StdGraph::Mouse(const ToolRecord& tool, DoitStep at, ActionRecord& record) {
    const DoitStep behind = at.Peek();
    if (behind) behind->object = nullptr;  // so that it is null when no part is hit
    const uint32_t action = DDO::Mouse(tool, at, record);
    if (!action || !graphData || tool.kind == kHitTestTool) return action;
    // When there is nothing to do the path ends here, but its next step still tells which part was hit.
    BasicObject* const hit = behind ? behind->object : nullptr;
    // Only direct parts of the graph are handled. A part nested in another part has a different
    // owner and keeps the answer it got.
    if (!ObjIsKindOf(hit, kPartClass) || hit->owner != this || ObjIsDisabled(this, true)) return action;
    auto* const part = static_cast<Part*>(hit);
    // Comes before the legends, because the edge overlaps a strip of the tree, where
    // TreeLegendAction would otherwise answer.
    if (IsOnLegendEdge(this, part, tool.where) && (tool.kind == kPressTool || tool.kind == kOtherTool)) {
        constexpr int32_t kSideways = 46;
        record.cursor = kSideways;
        if (tool.kind == kOtherTool) return kIdleAction;
        EndAtControl(at, this);
        InitDoitRec(at.Next(), part, kLegendEdgeStep, kObjectItself, 0);
        record.track = {heap, this, tool.where, 0};
        return kTrackAction;
    }
    if (part->partID == kPlotLegendPart || part->partID == kCursorLegendPart)
        return LegendMenuAction(this, part, tool, at, action);
    if (part->partID == kTreeLegendPart) return TreeLegendAction(this, part, tool, at, record, action);
    // Bars and plot areas that are scrolled out of view can still be hit, so clicks on them are
    // dropped here and below.
    if (part->partID == kPlotSplitBarPart && !IsVisibleThere(this, tool.where)) return 0;
    if (part->partID != kContentPart) return action;
    if (!IsVisibleThere(this, tool.where)) return 0;
    return PlotAreaClick(this, part, tool, at, record).Answer(action);
}

namespace {

struct StepAction {
    uint32_t step, action;  // other actions do nothing at this step
    uint32_t (*run)(StdGraph* graph, int32_t index, ActionRecord& record);
};
// Each row ties a kind of step to the one action it serves. The lambdas fit functions with other
// parameters to run. A new kind needs a row here and a place in Mouse or its helpers that makes
// the step.
constexpr StepAction kStepActions[] = {
    {kToolStep, kTrackAction, TrackGraphTool},
    {kLegendEntryStep, kTrackAction,
     [](StdGraph* graph, int32_t entry, ActionRecord& record) { return DragLegendEntry(graph, entry, record); }},
    {kLegendEdgeStep, kTrackAction,
     [](StdGraph* graph, int32_t, ActionRecord& record) { return TrackLegendEdge(graph, record); }},
    {kPlotStep, kLegendMenuAction,
     [](StdGraph* graph, int32_t plot, ActionRecord& record) { return ShowPlotMenu(graph, plot, record.where); }},
    {kCursorRowStep, kCursorLegendMenuAction,
     [](StdGraph* graph, int32_t row, ActionRecord& record) { return ShowCursorMenu(graph, row, record.where); }},
};

// Has a scale operated, then updates its name in the legend. Programs hear of a new range, since the user may have
// typed one of its ends.
uint32_t OperateScale(StdGraph* graph, const Part* scale, bool isEvent, const std::function<uint32_t()>& operate) {
    const ObjWatcher lives(graph);
    // Kind and number are copied because the scale may be gone after operate, and ranges must be
    // made while the old range still stands.
    const int32_t kind = scale->partID, number = scale->partOrder;
    ScaleRangeEvents ranges(graph);
    const uint32_t reply = operate();
    if (!lives || reply & kReplyFailed) return reply;
    if (reply & kReplyTextEdited) CopyScaleName(graph, kind, number);
    // Tracking and properties aren't events, so they raise nothing here even when the range has
    // changed.
    if (isEvent && reply & kReplyResized) ranges.Raise();
    return reply;
}

// The graph's own buttons and bars follow the mouse.
uint32_t TrackGraphPart(StdGraph* graph, ActionRecord& record, uint32_t reply) {
    // The button or bar alone decides how long the drag lasts. If the bit of the base class
    // stayed, a drag that the bar has finished would go on. For the cursor buttons the full reply
    // is used, so either side can keep tracking on.
    const uint32_t others = reply & ~uint32_t{kReplyTrackOn};
    switch (record.partID) {
        case kPanToolPart:
        case kZoomToolPart:
        case kOperateToolPart:
            return others | PressPaletteButton(graph, record.partID, record);
        case kHorizontalBarPart:
            return others | TrackGraphBar(graph, record.partID, record);
        case kLegendVerticalBarPart:
        case kLegendHorizontalBarPart:
            return others | TrackViewportBar(graph, record.partID, record);
        case kPlotSplitBarPart:
            return others | TrackSplitBar(graph, record.partOrder, record);
        case kCursorButtonsPart:
            return reply | PressCursorButton(graph, record);
        default:
            return reply;
    }
}

// Legends and the buttons for cursors have values of their own, which aren't the graph's.
bool HasOwnValues(const Part& part) {
    constexpr int16_t kParts[] = {kPlotLegendPart, kTreeLegendPart, kScaleLegendPart, kCursorLegendPart,
                                  kCursorButtonsPart};
    return std::find(std::begin(kParts), std::end(kParts), part.partID) != std::end(kParts);
}

}  // namespace

// The order matters: steps made by Mouse come first, then keys that move cursors, then parts with
// a function of their own; DDO::Doit gets the rest.
uint32_t StdGraph::Doit(DoitStep at, uint32_t action, ActionRecord& record) {
    const ObjWatcher lives(this);
    const DoitStep next = at ? at.Peek() : DoitStep();
    if (next && at->part == kObjectItself && graphData) {
        const auto index = int32_t(next->index);
        // The first row with this kind settles the matter: a different action answers 0 and isn't
        // passed on to DDO::Doit.
        for (const StepAction& one : kStepActions)
            if (one.step == next->kind) return one.action == action ? one.run(this, index, record) : 0;
        if (IsMarkStep(next->kind)) {
            if (action == kTrackAction && PhaseOf(record) == TrackPhase::Begin) TakeFocusAfterClick();
            if (!lives) return 0;  // a program that was told of the lost focus has closed the panel
            return DoitMark(this, GraphStep(next->kind), index, action, record);
        }
    }
    const bool isKey = IsKey(record.event);
    if (action == kEventAction && isKey && at && at->part == kObjectItself) {
        const uint16_t key = record.event.input.virtualKey;
        // Point holds v before h, and each difference is 1, 0 or -1: Down gives {1, 0}, Left gives
        // {0, -1}, and a key that is no arrow gives {0, 0}.
        const Point by = {int16_t((key == vkDown) - (key == vkUp)), int16_t((key == vkRight) - (key == vkLeft))};
        if (NudgeSelectedCursors(this, by)) return kReplyTrackOn;
    }

    const Part* const part = next && at->part == kPartByIndex && graphData ? PartAt(this, at->index) : nullptr;
    // What the user does in these parts must not count as a new value of the graph, so the bit is
    // removed from the reply. Other actions, such as properties, keep it.
    const bool isUsersEntry = part && HasOwnValues(*part) && (action == kTrackAction || action == kEventAction);
    // Passed on as a function, so that the ones below can act both before and after the base class
    // does its work.
    const auto operate = [&] {
        const uint32_t reply = DDO::Doit(at, action, record);
        return isUsersEntry ? reply & ~uint32_t{kReplyValueChanged} : reply;
    };
    if (part) {
        PropCall* const program = action == kPropertyAction ? record.property : nullptr;
        if (part->partID == kPlotLegendPart) return OperatePlotLegend(this, operate);
        if (part->partID == kTreeLegendPart) return OperateTreeLegend(this, part->partOrder, operate);
        if (part->partID == kScaleLegendPart) return OperateScaleLegend(this, record, operate);
        if (part->partID == kCursorLegendPart) return OperateCursorLegend(this, record, operate);
        if (IsUnitLabel(part->partID)) return OperateUnitLabel(this, part, operate, program);
        if (part->IsKindOf(kScaleClass)) return OperateScale(this, part, action == kEventAction, operate);
    }
    const uint32_t reply = operate();
    // The watcher is asked first, since graphData can't be read once the graph is gone.
    if (!lives || reply & kReplyFailed || action != kTrackAction || !graphData) return reply;
    return TrackGraphPart(this, record, reply);
}
