/*
 * Turns the mouse, keys and buttons into changes of a graph's cursors and annotations. A hit test
 * gives the mark's index and a step, which DoitMark passes to a MarkDrag built anew for each call
 * of the tracking. What a drag must remember between calls is in gDrag and in the hit flags of the
 * mark itself. Cursor events can run programs that delete the mark or the whole graph, so after
 * raising one the code looks at both again. Nudging by keys and buttons takes a path of its own,
 * without gDrag.
 */
#include "graphs/MarkTracking.h"

#include <algorithm>
#include <cstdlib>
#include <memory>
#include <utility>

#include "graphs/CursorLegend.h"
#include "graphs/Graph.h"
#include "graphs/GraphZoom.h"
#include "graphs/MarkMenus.h"
#include "graphs/PlotKinds.h"
#include "graphs/Scale.h"
#include "heapobjs/CoordSystems.h"
#include "heapobjs/FindPart.h"
#include "heapobjs/OHExtension.h"
#include "heapobjs/ObjWatcher.h"
#include "heapobjs/TrackedObject.h"
#include "mgcore/Settings.h"
#include "panel/PanelEvents.h"
#include "qxrt/ObjectReferences.h"
#include "typedesc/ObjectClasses.h"
#include "windows/EventQueue.h"

// Set by the hit test and read while dragging: a mark held by its vertical line keeps its y, one
// held by its horizontal line keeps its x.
static constexpr uint32_t kHitFlags = CursorData::kKeepsX | CursorData::kKeepsY;

// Finding the mark under the mouse.

static int32_t NameAt(const StdGraph* graph, MarkType type, Point where) {
    const GraphList<CursorData> marks = MarksOf(graph, type);
    for (int32_t i = 0; i < ItemCount(marks); i++) {
        const CursorData& mark = (*marks)->items[i];
        const Rect place = MarkLabelRect(mark);
        if (mark.flags & CursorData::kShowsName && !(mark.flags & CursorData::kHidden) &&
            DPtInRect(PackPoint(where), &place))
            return i;
    }
    return -1;
}

// The mouse may miss a point by 5 pixels and a line by 4. A point counts more than any line.
static MarkHit MarkAt(const StdGraph* graph, MarkType type, Point where) {
    // Lines start at kFarther, so one comparison ranks both kinds: a line hit exactly counts 0 + 6
    // = 6 and loses to a point missed by 5.
    constexpr int32_t kNearPoint = 5, kNearLine = 4, kFarther = kNearPoint + 1;
    const bool isWaveform = graph->graphType == kWaveformGraph || graph->graphType == kTransposedWaveformGraph;
    TDImpPtr plotted = ObjGetTDR(graph);
    const int32_t kind = isWaveform ? ClassifyPlotData(graph->graphType, &plotted) : 0;
    const bool hasOnePlot = kind == kValueArray || kind == kSteppedArray;
    MarkHit best;
    // Larger than any distance below, which is at most 4 + 6 = 10.
    int32_t bestDistance = 1000;
    const GraphList<CursorData> marks = MarksOf(graph, type);
    for (int32_t i = 0; i < ItemCount(marks); i++) {
        const CursorData& mark = (*marks)->items[i];
        if (mark.flags & CursorData::kHidden) continue;
        const int32_t dh = std::abs(mark.loc32.h - where.h), dv = std::abs(mark.loc32.v - where.v);
        int32_t distance;
        uint32_t flags = 0;
        // The point is tested first, then the vertical line, then the horizontal one. A place near
        // both lines that doesn't count as the point therefore moves the mark sideways.
        if ((mark.glyph || mark.flags & CursorData::kLines) && dh <= kNearPoint && dv <= kNearPoint) {
            distance = std::max(dh, dv);
        } else if (mark.flags & CursorData::kFullVertical && dh <= kNearLine) {
            distance = dh + kFarther;
            flags = CursorData::kKeepsY;
        } else if (mark.flags & CursorData::kFullHorizontal && dv <= kNearLine) {
            distance = dv + kFarther;
            flags = CursorData::kKeepsX;
        } else {
            continue;
        }
        // Such a mark can't change to another plot: it is locked to its own, or there is just one.
        const bool staysOnPlot = mark.flags & CursorData::kSnaps && (mark.flags & CursorData::kLocked || hasOnePlot);
        // On a waveform graph, a mark that stays on its plot must be held within 4 pixels
        // sideways, so its horizontal line can't be grabbed far from the point. Among equally near
        // marks the first one stays.
        if (distance >= bestDistance || (isWaveform && staysOnPlot && dh > kNearLine)) continue;
        const bool isMixed = graph->graphType == kMixedSignalGraph;
        // Lines are hit only inside the plot area. A mixed signal graph is tested against its
        // viewport, other graphs against the content of the mark's own port.
        const Part* const area = FindPart(graph, isMixed ? kViewportPart : kContentPart, isMixed ? 0 : mark.port);
        if (!area || !DPtInRect(PackPoint(where), &area->bounds)) continue;
        bestDistance = distance;
        // A cursor of several plots only moves sideways.
        if (mark.flags & CursorData::kOfSeveralPlots) flags = CursorData::kKeepsY;
        best = {i, type == kCursorMarks ? kCursorStep : kAnnotationStep, flags};
    }
    return best;
}

// A name of either type wins over every mark. MarkAt gives just the nearest mark of a type, so
// when that one is fixed, the search goes on with the next type and not with the next nearest
// mark.
MarkHit HitGraphMarks(StdGraph* graph, Point where, bool marks) {
    const auto canMove = [&](MarkType type, int32_t index) {
        const CursorData* const mark = ItemAt(MarksOf(graph, type), index);
        return mark && !(mark->flags & CursorData::kFixed);
    };
    for (const MarkType type : kMarkTypes) {
        const int32_t index = NameAt(graph, type, where);
        if (canMove(type, index)) return {index, type == kCursorMarks ? kCursorLabelStep : kAnnotationLabelStep, 0};
    }
    for (const MarkType type : kMarkTypes) {
        const MarkHit hit = MarkAt(graph, type, where);
        if (!canMove(type, hit.mark)) continue;
        CursorData& mark = *ItemAt(MarksOf(graph, type), hit.mark);
        // MoveMark reads these flags from the mark, since the MarkHit doesn't reach it. Both are
        // cleared first, so that nothing is left of an earlier hit.
        if (marks) mark.flags = (mark.flags & ~kHitFlags) | hit.flags;
        return hit;
    }
    return {};
}
// Unlike HitGraphMarks, this also finds fixed annotations, and it changes no flags.
int32_t AnnotationAt(StdGraph* graph, Point where) {
    const int32_t named = NameAt(graph, kAnnotationMarks, where);
    return named >= 0 ? named : MarkAt(graph, kAnnotationMarks, where).mark;
}

// Dragging marks. Only one mouse button is pressed at a time.

static struct {
    Point32 offset;  // from the pointer to the dragged mark, or to its name
    Point pointer;   // its last place
    // While it is active, the drag goes on although the pointer rests.
    ScaleScroll scroll;
} gDrag;

// Asked before an event is raised, so that no control reference is made when no program listens.
static bool HearsOfCursors(StdGraph* graph, uint32_t type) {
    return FPHeapHasEventHandling(graph->heap) && IsEventRegistered(EventsOfControl(graph), type);
}
static uint32_t RefOfCursor(const StdGraph* graph, int32_t index) {
    constexpr int32_t kCursorOfGraph = 2;
    uint32_t ref = 0;
    QXObjUIDGetImplicitControlRef(HeapGetVI(graph->heap), graph->uid, kCursorRefClass, index, kCursorOfGraph, &ref);
    return ref;
}
// Programs may delete the mark or the graph here. Callers must not use a mark pointer that they
// got before the call.
static void TellOfCursor(StdGraph* graph, int32_t index, uint32_t type) {
    const CursorData* const mark = ItemAt(graph->graphData->cursors, index);
    if (mark && HearsOfCursors(graph, type))
        RaiseEvent<CursorEventD>(EventsOfControl(graph), type, uint32_t(index), RefOfCursor(graph, index),
                                 uint32_t(mark->plot), mark->index, mark->x, mark->y);
}

// Programs may forbid grabbing a cursor. When they agree, the press of the button comes once more.
namespace {

// Names a cursor by values that can be compared later, when the graph may be gone. The default
// value has index -1 and equals no real cursor.
struct CursorOfGraph {
    const ObjectHeap* heap = nullptr;
    uint32_t uid = 0;
    int32_t cursor = -1;
    bool operator==(const CursorOfGraph&) const = default;
};
// The cursor that the next press may grab without a question. It holds for one press.
CursorOfGraph gMayBeGrabbed;

class HeldGrab final : public HeldWindowEvent {
public:
    HeldGrab(const CursorOfGraph& cursor, const WEvent& press)
        : HeldWindowEvent(const_cast<ObjectHeap*>(cursor.heap), press), m_cursor(cursor) {}

private:
    // Marks the press as a repeated one and leaves the permission that AsksWhetherToGrab looks for
    // when it arrives.
    bool Change(EventD&, WEvent* event) override {
        event->what = weMouseDownRepost;
        gMayBeGrabbed = m_cursor;
        return true;
    }
    const CursorOfGraph m_cursor;
};

}  // namespace

// True means that the press is held back and the drag must not begin yet. False lets it begin at
// once, also when no program listens for the question.
static bool AsksWhetherToGrab(StdGraph* graph, int32_t index, const ActionRecord& record) {
    const CursorOfGraph cursor = {graph->heap, graph->uid, index};
    // The permission is used up even when it was for another cursor. Without it, the repeated
    // press would raise the same question again.
    if (std::exchange(gMayBeGrabbed, {}) == cursor) return false;
    const CursorData* const mark = ItemAt(graph->graphData->cursors, index);
    if (!mark || !HearsOfCursors(graph, kCursorGrabQuestion)) return false;
    return RaiseQuestion<CursorEventD>(
        EventsOfControl(graph), kCursorGrabQuestion, [&] { return std::make_unique<HeldGrab>(cursor, record.event); },
        uint32_t(index), RefOfCursor(graph, index), uint32_t(mark->plot), mark->index, mark->x, mark->y);
}
void RaiseCursorMove(StdGraph* graph, int32_t cursor) {
    TellOfCursor(graph, cursor, kCursorMoveEvent);
}

namespace {

// Handles one step of a drag. It holds the mark's index instead of a pointer, and m_lives tells
// whether the graph has outlived the events raised on the way.
class MarkDrag {
public:
    MarkDrag(StdGraph* graph, GraphStep step, int32_t index, ActionRecord& record)
        : m_graph(graph),
          m_type(step == kCursorStep || step == kCursorLabelStep ? kCursorMarks : kAnnotationMarks),
          m_isName(step == kCursorLabelStep || step == kAnnotationLabelStep),
          m_index(index),
          m_record(record),
          m_lives(graph) {}

    // Replies kReplyTrackOn to go on with the drag, or 0 to end it. Names and annotations are
    // dragged without asking programs.
    uint32_t Follow() {
        if (!Mark()) return 0;  // a program has deleted the mark
        switch (PhaseOf(m_record)) {
            case TrackPhase::Begin:
                if (m_type == kCursorMarks && !m_isName && AsksWhetherToGrab(m_graph, m_index, m_record)) {
                    // The hit test has already put its flags in the mark. No drag starts now, so
                    // they are taken back, if the question has left the graph and the mark in
                    // place.
                    if (m_lives && Mark()) ForgetLines();
                    return 0;
                }
                if (!m_lives || !Mark()) return 0;
                Begin();
                return m_lives ? uint32_t{kReplyTrackOn} : 0;
            case TrackPhase::End:
                End();
                return 0;
            case TrackPhase::None:
                return kReplyTrackOn;
            default:
                // Until the pointer moves, the mark stays at its values, although new data may change the scales.
                if (PackPoint(std::exchange(gDrag.pointer, m_record.where)) == PackPoint(m_record.where) &&
                    !gDrag.scroll.active)
                    return kReplyTrackOn;
                if (m_isName)
                    MoveName();
                else
                    MoveMark();
                return m_lives ? uint32_t{kReplyTrackOn} : 0;
        }
    }

private:
    // Looks the mark up anew each time, because a pointer wouldn't survive programs that change
    // the list.
    CursorData* Mark() const { return ItemAt(MarksOf(m_graph, m_type), m_index); }
    template <class Change>
    void Redraw(const Change& change) {  // draws the mark's places before and after the change
        MarkRedraw places(m_graph);
        places.Add(*Mark());
        change();
        if (const CursorData* const mark = Mark()) places.Add(*mark);
        places.Draw();
    }
    void Begin() {
        SetTrackedObj(m_graph);
        CursorData* const mark = Mark();
        const Point32 held = m_isName ? mark->txOffset32 : mark->loc32;
        // Pressing at h = 117 on a mark at h = 120 gives the offset 3, so a pointer at 150 puts
        // the mark at 153. Without the offset the mark would jump to the pointer at the first
        // move.
        gDrag = {{held.v - m_record.where.v, held.h - m_record.where.h}, m_record.where, {}};
        if (m_isName) return Redraw([&] { mark->flags |= CursorData::kNameIsDragged; });
        if (m_type == kCursorMarks) {
            TellOfCursor(m_graph, m_index, kCursorGrabEvent);
            // Selecting comes after the event, which may have closed the graph.
            if (m_lives) SelectOnlyCursor(m_graph, m_index);
            return;
        }
        // Grabbing an annotation deselects the others. Its own selection isn't changed here.
        const GraphList<CursorData> marks = MarksOf(m_graph, m_type);
        for (int32_t i = 0; i < ItemCount(marks); i++)
            if (i != m_index) (*marks)->items[i].active = 0;
    }
    void ForgetLines() const {  // clears the flags for the lines that the mouse has hit
        CursorData* const mark = Mark();
        // A mark of several plots retains kKeepsY, as it moves sideways in any case.
        mark->flags &= ~(mark->flags & CursorData::kOfSeveralPlots ? uint32_t{CursorData::kKeepsX} : kHitFlags);
    }
    void End() {
        // A name returns early, since hitting a name sets no line flags. The release event comes
        // last, because the mark may be gone after it.
        CursorData* const mark = Mark();
        if (m_isName) return Redraw([&] { mark->flags &= ~uint32_t{CursorData::kNameIsDragged}; });
        ForgetLines();
        if (m_type == kCursorMarks) TellOfCursor(m_graph, m_index, kCursorReleaseEvent);
    }
    Point32 Wanted() const { return {m_record.where.v + gDrag.offset.v, m_record.where.h + gDrag.offset.h}; }
    // Without a plot area, the answer is the mark's present place.
    Point32 Pinned(Point32 p) const {
        const Part* const area = FindPart(m_graph, kContentPart, Mark()->port);
        if (!area) return Mark()->loc32;
        const Rect r = InsetRect(area->bounds, 1);
        // std::clamp needs a lower bound that isn't above the upper one. In a tiny area, r.top =
        // 11 and r.bottom = 10 become the range 11 to 11.
        return {std::clamp<int32_t>(p.v, r.top, std::max(r.top, r.bottom)),
                std::clamp<int32_t>(p.h, r.left, std::max(r.left, r.right))};
    }
    void MoveName() {
        CursorData* const mark = Mark();
        const Point32 to = Pinned(Wanted());
        if (to.v == mark->txOffset32.v && to.h == mark->txOffset32.h) return;
        Redraw([&] { SetMarkLabelPoint(m_graph, mark, to); });
    }
    void MoveMark() {
        CursorData* const mark = Mark();
        // A copy, because Place changes the mark, while the redraw, the name and the comparisons
        // below need the old state.
        const CursorData before = *mark;
        const bool mayLeave = m_graph->objFlags & kGraphFreeMarks;
        Point32 to = Wanted();
        if (mark->flags & CursorData::kKeepsX) to.h = mark->loc32.h;
        if (mark->flags & CursorData::kKeepsY) to.v = mark->loc32.v;
        // A mark that follows data isn't pinned: its place comes from a point of the plot.
        if (!mayLeave && !FollowsData(*mark)) to = Pinned(to);
        // When the scales scroll under a resting pointer, the pixel stays the same but the values
        // there change, so the step must not end early.
        const bool scrolls = PhaseOf(m_record) == TrackPhase::Idle && gDrag.scroll.active;
        if (to.v == before.loc32.v && to.h == before.loc32.h && !scrolls) return;
        MarkRedraw places(m_graph);
        places.Add(before);
        if (!Place(mark, to)) return;
        KeepNameInPlace(m_graph, mark, before);
        places.Add(*mark);
        // Worked out before the scales scroll, as the mark may be gone afterwards. A change of z
        // alone updates the legend but raises no move event.
        const bool moved = mark->x != before.x || mark->y != before.y || mark->plot != before.plot;
        places.Draw();
        if (m_type == kCursorMarks && mark->plot != before.plot) UpdateCursorPlotName(m_graph, m_index);
        if (m_type == kCursorMarks && (moved || mark->z != before.z)) UpdateCursorLegend(m_graph, m_index);
        if (mayLeave && GetSetting(kCursorsScrollScales) && !ScrollWith(*mark)) return;
        if (moved && m_type == kCursorMarks) TellOfCursor(m_graph, m_index, kCursorMoveEvent);
    }
    // Marks that follow data go to a point of a plot. Others take their values from the wanted
    // pixel, and their pixel is then worked out from those values.
    bool Place(CursorData* mark, Point32 to) const {  // true when the mark has changed
        const CursorData before = *mark;
        const bool needsPlots = FollowsData(*mark) || IsIntensityType(m_graph->graphType);
        const AutoPlotTypes plots = needsPlots ? GraphTypeObjectForGraph(m_graph) : nullptr;
        if (FollowsData(*mark)) {
            if (!PlaceMarkAtPixel(m_graph, plots.get(), mark, to).changed) return false;
            UpdateMarkPixels(m_graph, mark);
            return true;
        }
        mark->loc32 = to;
        UpdateMarkValues(m_graph, mark);
        // The value of a kept direction is put back exactly. Going through a whole pixel would
        // round it, and the mark would drift although it is held by its line.
        if (mark->flags & CursorData::kKeepsX) mark->x = before.x;
        if (mark->flags & CursorData::kKeepsY) mark->y = before.y;
        mark->loc32 = before.loc32;
        UpdateMarkPixels(m_graph, mark);
        // On intensity graphs a free mark is also placed with the plot data. The result isn't
        // needed, since the mark already counts as changed.
        if (needsPlots) PlaceMarkAtPixel(m_graph, plots.get(), mark, to);
        return true;
    }
    // True when AutoScrollScales reports nothing and both graph and mark are still there;
    // otherwise MoveMark ends without a move event.
    bool ScrollWith(const CursorData& mark) {  // scrolls the scales when the mouse is beyond the plot area
        AutoScrollOptions options;
        // A direction in which the mark can't move doesn't scroll either.
        options.x = !(mark.flags & CursorData::kKeepsX);
        options.y = !(mark.flags & (CursorData::kOfSeveralPlots | CursorData::kKeepsY));
        const Point32 mouse = {m_record.where.v, m_record.where.h};
        return !AutoScrollScales(m_graph, mark.port, mouse, &gDrag.scroll, options, nullptr) && m_lives && Mark();
    }

    StdGraph* const m_graph;
    const MarkType m_type;
    const bool m_isName;
    const int32_t m_index;
    ActionRecord& m_record;
    const ObjWatcher m_lives;
};

}  // namespace

// Gives the reply for the tracking. Colors are changed only when bit 0x100 of the mask is set, and
// then just the fore color is used.
uint32_t DoitMark(StdGraph* graph, GraphStep step, int32_t index, uint32_t action, ActionRecord& record) {
    const bool isAnnotation = step == kAnnotationStep || step == kAnnotationLabelStep;
    switch (action) {
        case kTrackAction:
            return MarkDrag(graph, step, index, record).Follow();
        case kAnnotationMenuAction:
            return ShowAnnotationMenu(graph, index, record.where);
        case kColorAction:
            if (record.colors.mask & 0x100)
                SetMarkColor(graph, isAnnotation ? kAnnotationMarks : kCursorMarks, index, record.colors.fore, true);
            return 0;
        default:
            return 0;
    }
}

// Moving selected cursors by keys and buttons.

static bool HasSelectedCursor(const StdGraph* graph) {
    const GraphList<CursorData> cursors = MarksOf(graph, kCursorMarks);
    for (int32_t i = 0; i < ItemCount(cursors); i++)
        if ((*cursors)->items[i].active) return true;
    return false;
}

// The order matters: the values are shifted first, then the pixels are worked out from them, then
// the mark is placed by its new values.
static void NudgeFree(StdGraph* graph, GraphTypeObject* plots, CursorData* mark, Point by) {
    ShiftMarkValues(graph, mark, by);
    UpdateMarkPixels(graph, mark);
    PlaceMarkAtValues(graph, plots, mark);
}
static void NudgeOnPlot(StdGraph* graph, GraphTypeObject* plots, CursorData* mark, Point by) {
    // A cursor without a plot first gets one from its values. If there is still none, isThere
    // below is false and the plot stays as it is.
    if (mark->plot == kNoPlot) PlaceMarkAtValues(graph, plots, mark);
    const int32_t count = plots ? plots->PlotCount() : 0;
    int32_t plot = mark->plot, index = int32_t(mark->index);
    // Up is negative, so by.v = -1 on plot 2 leads to plot 3. The sums have 64 bits, so index
    // 2147483647 plus 1 can't overflow and is refused below.
    const int64_t other = int64_t{plot} - by.v, next = int64_t{index} + by.h;
    const bool isThere = plot >= 0 && other >= 0 && (other < count || IsIntensityType(graph->graphType));
    // Each direction is checked alone: a locked cursor, or one at the last plot, still moves along
    // its points.
    if (isThere && !(mark->flags & CursorData::kLocked)) plot = int32_t(other);
    if (next >= 0 && next <= INT32_MAX) index = int32_t(next);
    MarkValue value = {mark->x, mark->y, mark->z};
    // When there is no such point, the cursor is left unchanged, because nothing has been written
    // to it yet.
    if (GetPlotPointValue(graph, plots, plot, index, &value)) return;
    mark->index = uint32_t(index);
    if (plot != mark->plot) {
        mark->plot = plot;
        // The new plot may use other scales, and UpdateMarkPixels below must map the values with
        // these.
        TakeScalesOfPlot(graph, mark);
    }
    mark->x = value.x;
    mark->y = value.y;
    mark->z = value.z;
    UpdateMarkPixels(graph, mark);
}
// Changes and redraws the cursors but raises no move events; PressCursorButton does that
// afterwards.
bool NudgeSelectedCursors(StdGraph* graph, Point by) {
    if ((!by.h && !by.v) || !HasSelectedCursor(graph)) return false;
    // Built once and shared by all selected cursors, and not at all when none is selected.
    const AutoPlotTypes plots = GraphTypeObjectForGraph(graph);
    MarkRedraw places(graph);
    const GraphList<CursorData> cursors = MarksOf(graph, kCursorMarks);
    for (int32_t i = 0; i < ItemCount(cursors); i++) {
        CursorData* const mark = &(*cursors)->items[i];
        if (!mark->active) continue;
        const CursorData before = *mark;
        places.Add(before);
        FollowsData(*mark) ? NudgeOnPlot(graph, plots.get(), mark, by) : NudgeFree(graph, plots.get(), mark, by);
        KeepNameInPlace(graph, mark, before);
        places.Add(*mark);
        if (mark->plot != before.plot) UpdateCursorPlotName(graph, i);
        UpdateCursorLegend(graph, i, plots.get());
    }
    places.Draw();
    return true;
}

uint32_t PressCursorButton(StdGraph* graph, ActionRecord& record) {
    constexpr uint32_t kFarther = 0x2;  // a modifier key
    if (PhaseOf(record) == TrackPhase::End) return 0;
    const CursorButtons pressed = graph->graphData->cursorButtons;
    const int32_t step = record.event.input.modifiers & kFarther ? 2 : 1;
    // Opposite buttons cancel out, and NudgeSelectedCursors refuses the zero shift. Up with the
    // modifier gives (0 - 1) * 2 = -2.
    const Point by = {int16_t((!!pressed.down - !!pressed.up) * step),
                      int16_t((!!pressed.right - !!pressed.left) * step)};
    if (!NudgeSelectedCursors(graph, by)) return 0;
    const ObjWatcher lives(graph);  // programs may close the panel
    // Events follow when all cursors have moved. The list is read anew in each turn, since a
    // program may have changed it.
    for (int32_t i = 0; lives && i < ItemCount(graph->graphData->cursors); i++)
        if ((*graph->graphData->cursors)->items[i].active) RaiseCursorMove(graph, i);
    return 0;
}
