/*
 * Scrolls and sizes the stacked plot areas of a mixed-signal graph, and scrolls the legends beside
 * them. The viewport's scroll position isn't stored: StateOfViewport works it out from the bounds
 * of the parts, and ScrollViewport changes it by moving them. Several functions therefore finish
 * by scrolling to the current position, which applies the limits again after sizes have changed.
 * The legends do store a position, which ScrollLegendArea writes to their trees. TrackViewportBar
 * turns mouse actions on either bar into calls of these two scroll functions.
 */
#include "graphs/GraphViewport.h"

#include <algorithm>

#include "graphs/Graph.h"
#include "graphs/GraphActions.h"
#include "graphs/GraphSplitBar.h"
#include "graphs/GraphSupport.h"
#include "graphs/PlotAreaPlaces.h"
#include "graphs/PlotAreas.h"
#include "graphs/Scale.h"
#include "heapobjs/FindPart.h"
#include "heapobjs/ResizeParts.h"
#include "qxrt/ScrollBars.h"
#include "tables/Tree.h"

namespace {

constexpr int32_t kMargin = 6;  // pixels around the plot areas

// Calls function(part) for each part that scrolls with the viewport.
template <class Function>
void ForEachScrolled(const StdGraph* graph, const Function& function) {
    graph->ForEachPart([&](BasicObject* object) {
        if (!object->IsKindOf(kPartClass)) return;
        auto* const part = static_cast<Part*>(object);
        const int32_t id = part->partID;
        // X scales aren't in this list, so they keep their place while the plot areas move past.
        if (id == kContentPart || id == kYScalePart || id == kPlotSplitBarPart || id == kTreeLegendPart) function(part);
    });
}
// Moves the right and bottom edges while the top left corner stays. Negative amounts shrink the
// part.
void Grow(Part* part, int32_t wider, int32_t higher) {
    Rect r = part->bounds;
    r.right = PinnedAdd16(r.right, wider);
    r.bottom = PinnedAdd16(r.bottom, higher);
    part->Size(&r, 0);
}
Tree* FirstTree(const StdGraph* graph) {
    Part* const part = FindPart(graph, kTreeLegendPart);
    return ObjIsKindOf(part, kTreeClass) ? static_cast<Tree*>(part) : nullptr;
}

}  // namespace

Rect PlotsViewOf(const StdGraph* graph) {
    const Part* const viewport = graph->graphType == kMixedSignalGraph ? FindPart(graph, kViewportPart) : nullptr;
    return viewport ? viewport->bounds : graph->bounds;
}
// With the viewport's top at 100, content from 56 to 506 and room down to 306, the first visible
// row is 106 and the state is {50, 200, 450}. The answer {0, 1, 1} means that there is nothing to
// scroll.
BarState StateOfViewport(const StdGraph* graph) {
    Rect room;
    int32_t top = INT32_MAX, bottom = INT32_MIN;
    if (!PlotAreaContainerRect(graph, &room)) return {0, 1, 1};
    ForEachScrolled(graph, [&](const Part* part) {
        // Y scales and legends scroll along but don't count towards the height of the content.
        if (part->IsHidden() || (part->partID != kContentPart && part->partID != kPlotSplitBarPart)) return;
        top = std::min<int32_t>(top, part->bounds.top);
        bottom = std::max<int32_t>(bottom, part->bounds.bottom);
    });
    // Without a visible plot area or split bar, top and bottom keep their starting values and end
    // here.
    if (top >= bottom) return {0, 1, 1};
    const int32_t first = FindPart(graph, kViewportPart)->bounds.top + kMargin;
    return {std::max(first - top, 0), std::max(room.bottom - first, 1), bottom - top};
}
// The first tree can speak for the others because ScrollLegendArea gives them all the same
// position.
BarState StateOfLegendArea(const StdGraph* graph) {
    const Tree* const tree = FirstTree(graph);
    return tree ? tree->StateOfBar(false) : BarState{0, 1, 1};
}

void ScrollViewport(StdGraph* graph, int32_t to) {
    const BarState at = StateOfViewport(graph);
    // Positive amounts move the parts down. In a state of {50, 200, 450}, a request for 400 is
    // limited to 250, and the parts move by 50 - 250 = -200.
    const auto by = int16_t(at.value - std::clamp(to, 0, std::max(at.total - at.visible, 0)));
    if (!by) return;
    ForEachScrolled(graph, [&](Part* part) { part->OffsetBy({by, 0}); });
    LayoutMixedSignalLegend(graph);
    // The kept picture shows the plot areas at their old places, so it is dropped and a full
    // redraw is requested.
    ReleaseGraphPixmap(graph);
    graph->objFlags |= kGraphRedrawAll;
    oUpdate(graph, 0);
}
void ScrollLegendArea(StdGraph* graph, int32_t to) {
    const BarState at = StateOfLegendArea(graph);
    to = std::clamp(to, 0, std::max(at.total - at.visible, 0));
    if (to == at.value) return;
    // Parts that aren't trees are passed over; the first missing number ends the loop.
    for (int32_t i = 0; Part* const part = FindPart(graph, kTreeLegendPart, i); i++) {
        if (!part->IsKindOf(kTreeClass)) continue;
        auto* const tree = static_cast<Tree*>(part);
        // The position is in pixels, so the flag has to be set along with it.
        tree->tableFlags |= BaseTable::kScrollsByPixel;
        tree->scrollPosH = to;
    }
    for (const int32_t id : {kLegendAreaPart, kLegendHorizontalBarPart})
        if (Part* const part = FindPart(graph, id)) oUpdate(part, 0);
}
// One call makes one step of 8 pixels, when the point is within 12 pixels of an edge or beyond it.
// ScrollViewport stops the step at the ends of the content.
void ScrollViewportTowards(StdGraph* graph, Point where) {
    constexpr int32_t kReach = 12, kStep = 8;
    const Part* const viewport = FindPart(graph, kViewportPart);
    if (!viewport) return;
    const int32_t value = StateOfViewport(graph).value;
    if (where.v < viewport->bounds.top + kReach) ScrollViewport(graph, value - kStep);
    if (where.v > viewport->bounds.bottom - kReach) ScrollViewport(graph, value + kStep);
}

// Negative amounts shrink the viewport. Parts to its right or below it move by the change, and
// those that span it change their size.
void GrowViewport(StdGraph* graph, int32_t wider, int32_t higher) {
    const Part* const viewport = FindPart(graph, kViewportPart);
    if (!viewport || (!wider && !higher)) return;
    // Noted before the loop, because the viewport grows within it. X scales have to be compared
    // with the old edge, whatever the order of the parts.
    const int32_t bottom = viewport->bounds.bottom;
    oUpdate(graph, 0);
    graph->ForEachPart([&](BasicObject* object) {
        if (!object->IsKindOf(kPartClass)) return;
        auto* const part = static_cast<Part*>(object);
        switch (part->partID) {
            case kFramePart:
            case kViewportPart:
                return Grow(part, wider, higher);
            case kHorizontalBarPart:
                part->OffsetBy({int16_t(higher), 0});
                return Grow(part, wider, 0);
            case kLegendVerticalBarPart:
                part->OffsetBy({0, int16_t(wider)});
                return Grow(part, 0, higher);
            case kInnerFramePart:
                part->OffsetBy({int16_t(higher), int16_t(wider)});
                return;
            case kXScalePart:
                // Scales above the viewport stay where they are; those below make way.
                if (part->bounds.top >= bottom) part->OffsetBy({int16_t(higher), 0});
                return;
            default:
                return;
        }
    });
    MovePlotAreasSide(graph, true, wider);
    // Comes after the parts have their final places, since the graph's bounds are derived from
    // them.
    GraphBoundsFromParts(graph);
    oUpdate(graph, 0);
}

// Sizes a plot area and moves those below it. The graph grows when they need more room, and shrinks when room is left.
void SizeStackedPlotArea(StdGraph* graph, int32_t plotArea, int32_t width, int32_t height) {
    const Part* const area = FindPart(graph, kContentPart, plotArea);
    if (!area) return;
    constexpr int32_t kFarthest = 30000;  // coordinates end soon after it, and parts beyond couldn't be moved back
    // The limit affects growth only: at a right edge of 29900, a request for 250 more pixels gets
    // 100, while a negative difference passes unchanged.
    const int32_t wider = std::min(width - RectWidth(&area->bounds), std::max(kFarthest - graph->bounds.right, 0)),
                  higher = std::min(height - RectHeight(&area->bounds), std::max(kFarthest - graph->bounds.bottom, 0));
    if (higher) MovePlotAreaEdge(graph, plotArea, higher);
    const BarState at = StateOfViewport(graph);
    const int32_t room = at.visible - at.total;
    // If 400 pixels are visible and the content is now 340 high, the viewport shrinks by 60.
    // Without spare room it grows as much as the area did, and it keeps its height when the area
    // shrank but the content still fills it.
    GrowViewport(graph, wider, room > 0 ? -room : higher > 0 ? higher : 0);
    ScrollViewport(graph, StateOfViewport(graph).value);
}

// Moves a bar between plot areas. These always fill the viewport: when nothing is hidden below, the area under the bar
// takes up the room.
void MoveSplitBar(StdGraph* graph, const GraphSplitBar& bar, int32_t by) {
    Part* const above = FindPart(graph, kContentPart, bar.cRectAbove);
    Part* const below = bar.cRectBelow < 0 ? nullptr : FindPart(graph, kContentPart, bar.cRectBelow);
    if (!above || !by) return;
    const BarState at = StateOfViewport(graph);
    // The last bar has no area below to fill a gap, so it moves up only as far as content is
    // hidden: with 450 in total and 400 visible, -80 becomes -50.
    if (!below) by = std::max(by, std::min(at.visible - at.total, 0));
    // Moving the lower areas up would leave a gap at the bottom, as with 420 in total, 400 visible
    // and -50. The two neighbours then exchange height, and the total stays the same.
    if (below && by < 0 && at.total + by < at.visible) {
        constexpr int32_t kLeastHeight = 5;
        by = std::max(by, std::min(kLeastHeight - RectHeight(&above->bounds), 0));
        for (Part* const area : {above, below}) {
            Rect r = area->bounds;
            int16_t& edge = area == below ? r.top : r.bottom;
            edge = PinnedAdd16(edge, by);
            area->Size(&r, 0);
        }
        return SettlePlotAreas(graph);
    }
    MovePlotAreaEdge(graph, bar.cRectAbove, by);
    ScrollViewport(graph, StateOfViewport(graph).value);
}

// An ID other than the vertical bar's is taken for the legends' bar.
static BarState StateOf(const StdGraph* graph, int32_t bar) {
    return bar == kLegendVerticalBarPart ? StateOfViewport(graph) : StateOfLegendArea(graph);
}
void DrawViewportBar(const StdGraph* graph, const Part* bar) {
    const BarState at = StateOf(graph, bar->partID);
    DrawSBar(&bar->bounds, at.value, at.visible, at.total, nullptr, nullptr, bar->partID == kLegendVerticalBarPart, 0);
}
uint32_t TrackViewportBar(StdGraph* graph, int32_t id, const ActionRecord& record) {
    constexpr uint32_t kStepsFarther = 0x2;  // a modifier key
    constexpr int32_t kStep = 4;
    Part* const bar = FindPart(graph, id);
    if (!bar || PhaseOf(record) == TrackPhase::None) return 0;
    const BarState at = StateOf(graph, id);
    const bool isVertical = id == kLegendVerticalBarPart, farther = record.event.input.modifiers & kStepsFarther;
    int32_t wanted;
    // With the modifier a step is an eighth of the visible length, 25 for 200 pixels. A page is
    // one pixel short of that length, so a row stays in view, and the lower bounds keep both
    // amounts from being 0.
    if (!FollowScrollBar(bar, at, isVertical, farther ? std::max(at.visible / 8, 1) : kStep,
                         std::max(at.visible - 1, 1), record, &wanted))
        return 0;
    if (wanted != at.value) isVertical ? ScrollViewport(graph, wanted) : ScrollLegendArea(graph, wanted);
    oUpdate(bar, 0);
    return kReplyTrackOn;
}

// Shows or hides a scroll bar of the viewport. The plot areas and the other bar make or take the room.
uint32_t ShowViewportBar(StdGraph* graph, int32_t id, bool show) {
    // The sizes below change relative to the present ones, so they may only follow an actual
    // change. When ShowHidePart answers false, nothing is resized.
    const Part* const bar = FindPart(graph, id);
    if (!bar || !ShowHidePart(graph, id, show)) return 0;
    Part *const vertical = FindPart(graph, kLegendVerticalBarPart), *const across = FindPart(graph, kHorizontalBarPart);
    const bool hasBoth = vertical && across && !vertical->IsHidden() && !across->IsHidden();
    // Shows or hides the corner between the two scroll bars.
    if (FindPart(graph, kInnerFramePart)) ShowHidePart(graph, kInnerFramePart, hasBoth);
    // A bar that appears takes room and one that goes gives it back: for a vertical bar 16 wide,
    // the horizontal bar and the plot areas change by -16 or 16.
    const int32_t sign = show ? -1 : 1;
    if (id == kLegendVerticalBarPart) {
        const int32_t by = sign * RectWidth(&bar->bounds);
        if (across) Grow(across, by, 0);
        MovePlotAreasSide(graph, true, by);
    } else if (id == kHorizontalBarPart) {
        if (vertical) Grow(vertical, 0, sign * RectHeight(&bar->bounds));
        ScrollViewport(graph, StateOfViewport(graph).value);  // plot areas that were scrolled beyond the end come back
    } else {
        LayoutMixedSignalLegend(graph);
    }
    oUpdate(graph, 0);
    return kReplyResized;
}
