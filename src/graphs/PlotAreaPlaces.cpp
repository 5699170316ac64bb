/*
 * Moves and resizes the plot areas of a graph and makes the scales, the viewport and the tree
 * legend follow. The functions that move an edge change the bounds of the parts first and then end
 * in SettlePlotAreas, which derives everything else from those bounds, drops the cached pixmap and
 * asks for a redraw. Moving the legend edge passes the same distance on to the viewport and to the
 * plot areas. The part bounds are the shared state, so the order of reading and resizing matters
 * throughout.
 */
#include "graphs/PlotAreaPlaces.h"

#include <algorithm>

#include "QXManager/Fonts.h"
#include "graphs/Graph.h"
#include "graphs/GraphDrawing.h"
#include "graphs/GraphScales.h"
#include "graphs/GraphSupport.h"
#include "graphs/PlotAreas.h"
#include "graphs/TreeLegend.h"
#include "heapobjs/FindPart.h"
#include "heapobjs/ResizeParts.h"
#include "mgcore/DebugStream.h"
#include "tables/Tree.h"

bool PlotAreaContainerRect(const StdGraph* graph, Rect* r) {
    constexpr int32_t kMargin = 5;
    const Part* const viewport = FindPart(graph, kViewportPart);
    if (!viewport) return false;
    *r = InsetRect(viewport->bounds, kMargin);
    // Hidden bars take no room, so the plot areas may use their strip.
    const Part *const vertical = FindPart(graph, kLegendVerticalBarPart), *across = FindPart(graph, kHorizontalBarPart);
    if (vertical && !vertical->IsHidden()) r->right = int16_t(r->right - RectWidth(&vertical->bounds));
    if (across && !across->IsHidden()) r->bottom = int16_t(r->bottom - RectHeight(&across->bounds));
    return true;
}

template <class Function>
static void ForEachPartWithId(const StdGraph* graph, std::initializer_list<int32_t> ids, const Function& function) {
    graph->ForEachPart([&](BasicObject* object) {
        auto* const part = object->IsKindOf(kPartClass) ? static_cast<Part*>(object) : nullptr;
        if (part && std::find(ids.begin(), ids.end(), part->partID) != ids.end()) function(part);
    });
}
static void Resize(Part* part, Rect r) {
    part->Size(&r, 0);
}
void SettlePlotAreas(StdGraph* graph) {
    // Call this after the plot areas have their final bounds: the trees of a mixed-signal legend
    // copy their tops and bottoms from them. The pixmap is released because it still shows the old
    // places.
    PlaceGraphScales(graph);
    LayoutMixedSignalLegend(graph);
    ReleaseGraphPixmap(graph);
    graph->objFlags |= kGraphRedrawAll;
    oUpdate(graph, 0);
}
void MovePlotAreasSide(StdGraph* graph, bool isRight, int32_t by) {
    const Part* const first = FindPart(graph, kContentPart);
    // A copy from before the loop. The loop resizes the plot areas, and a y scale that is visited
    // later must be compared with the old edges.
    const Rect plots = first ? first->bounds : Rect{};
    ForEachPartWithId(graph, {kContentPart, kYScalePart}, [&](Part* part) {
        Rect r = part->bounds;
        if (part->partID == kYScalePart) {
            // With plots from 50 to 300, a scale whose left is 20 goes with the left edge and one
            // whose left is 300 goes with the right edge.
            const bool isBeside = isRight ? r.left >= plots.right : r.left < plots.left;
            if (isBeside) part->OffsetBy({0, int16_t(by)});
            return;
        }
        int16_t& edge = isRight ? r.right : r.left;
        edge = PinnedAdd16(edge, by);
        Resize(part, r);
    });
    SettlePlotAreas(graph);
}
// The viewport of a mixed-signal graph begins with its plot areas.
static void MoveViewportLeftEdge(StdGraph* graph, int32_t by) {
    // A graph without a viewport just has its plot areas moved.
    if (Part* const viewport = FindPart(graph, kViewportPart)) {
        Rect r = viewport->bounds;
        r.left = PinnedAdd16(r.left, by);
        Resize(viewport, r);
    }
    MovePlotAreasSide(graph, false, by);
}

void ResizeGraphParts(StdGraph* graph, int32_t newHeight, int32_t oldHeight) {
    if (newHeight == oldHeight || GetPlotAreaBounds(graph) < 1) return;
    // The last plot area takes the whole change and the others keep their heights: from 200 to
    // 250, it grows by 50.
    const int32_t last = GetPlotAreaBounds(graph) - 1;
    MovePlotAreaEdge(graph, last, newHeight - oldHeight);
}
void MovePlotAreaEdge(StdGraph* graph, int32_t above, int32_t by) {
    constexpr int32_t kLeastHeight = 5;
    Part* const area = FindPart(graph, kContentPart, above);
    if (!area) return;
    by = std::max(by, kLeastHeight - RectHeight(&area->bounds));
    if (!by) return;
    // The old lower edge, kept because Resize changes the bounds. Split bars and x scales are
    // found below it by their position, plot areas and trees by their number.
    const int32_t edge = area->bounds.bottom;
    Rect r = area->bounds;
    r.bottom = PinnedAdd16(r.bottom, by);
    Resize(area, r);
    const Part* const viewport = FindPart(graph, kViewportPart);
    ForEachPartWithId(graph, {kContentPart, kPlotSplitBarPart, kTreeLegendPart, kXScalePart}, [&](Part* part) {
        const bool isBelow = part->partID == kContentPart || part->partID == kTreeLegendPart ? part->partOrder > above
                                                                                             : part->bounds.top >= edge;
        if (part == area || !isBelow) return;
        int32_t down = by;
        if (part->partID == kXScalePart && viewport) {  // plots may scroll out of sight, but not the x scale
            // With the viewport ending at 300 and the scale at 280, a move by 50 is cut to 20. A
            // scale that begins at or below the end of the viewport stays where it is.
            const int32_t room = viewport->bounds.bottom - part->bounds.top;
            down = room > 0 ? std::min(by, room) : 0;
        }
        part->OffsetBy({int16_t(down), 0});
    });
    SettlePlotAreas(graph);
}
void MoveLegendEdge(StdGraph* graph, int32_t by) {
    constexpr int32_t kLeastLegend = 6, kLeastArea = 3;
    Part* const legend = FindPart(graph, kLegendAreaPart);
    Part* const viewport = FindPart(graph, graph->graphType == kMixedSignalGraph ? kViewportPart : kContentPart);
    const Part* const area = FindPart(graph, kContentPart);
    if (!by || !legend || !viewport || !area) return;
    // A move that goes too far is refused as a whole, not shortened: a legend 50 wide can shrink
    // by 43 to 7, but a move by -44 does nothing. The plot area has a limit of its own for moves
    // to the right.
    if (by < 0 && RectWidth(&legend->bounds) + by <= kLeastLegend) return;
    if (by > 0 && RectWidth(&area->bounds) - by <= kLeastArea) return;
    for (Part* const part : {FindPart(graph, kLegendFramePart), legend}) {  // some legends lie in a frame
        if (!part) continue;
        Rect r = part->bounds;
        r.right = PinnedAdd16(r.right, by);
        Resize(part, r);
    }
    MoveViewportLeftEdge(graph, by);
}

void UpdateLegendScrollBars(StdGraph* graph) {
    // The trees are numbered without gaps; the first number that has no tree ends the loop.
    for (int32_t i = 0; Tree* const tree = TreeLegendOf(graph, i); i++) {
        if (!tree->GetGrid() || !FindPart(tree, kVerticalBarPart)) continue;
        tree->ScrollBackToRows();
        // With room for 10 whole rows, 10 rows need no bar and 11 do.
        tree->ShowScrollBar(true, tree->Items().RowCount() > tree->CountWholeInView(true));
    }
}
void LayoutMixedSignalLegend(StdGraph* graph) {
    constexpr int32_t kInset = 10, kAbove = 8, kBeside = 4, kLeastTree = 24;
    Part *const legend = FindPart(graph, kLegendAreaPart), *const frame = FindPart(graph, kLegendFramePart);
    Part* const bar = FindPart(graph, kLegendHorizontalBarPart);
    if (!legend) return;
    // The frame determines the legend area, and the legend area determines the trees and the bar,
    // so this must come before r is read.
    if (frame) Resize(legend, InsetRect(frame->bounds, kInset));
    const Rect r = legend->bounds;
    const int32_t barHeight = bar ? RectHeight(&bar->bounds) : 0;
    // A legend that ends at 300 with a bar 16 high leaves the trees room down to 280. Without a
    // visible bar, INT16_MAX sets no limit.
    const int32_t end = bar && !bar->IsHidden() ? r.bottom - kBeside - barHeight : INT16_MAX;  // of the trees
    if (Tree* const tree = graph->graphType == kMixedSignalGraph ? nullptr : TreeLegendOf(graph, 0))
        Resize(tree, {int16_t(r.top + kAbove), int16_t(r.left + kBeside), int16_t(r.bottom - barHeight - 1),
                      int16_t(r.right - kBeside)});
    // Each tree stands beside the plot area with the same number and takes its height from it.
    for (int32_t i = 0; Tree* const tree = graph->graphType == kMixedSignalGraph ? TreeLegendOf(graph, i) : nullptr;
         i++) {
        const Part* const area = FindPart(graph, kContentPart, i);
        if (!area) continue;
        // One that lies behind the bar keeps its height, since its parts would get lost without any room.
        const int32_t bottom = end - area->bounds.top < kLeastTree ? area->bounds.bottom
                                                                   : std::min<int32_t>(area->bounds.bottom, end);
        // With end at 280, an area from 100 to 300 gets a tree from 100 to 280. One from 260 to
        // 300 would have just 20 pixels left, so its tree goes down to 300.
        Resize(tree, {area->bounds.top, int16_t(r.left + kBeside), int16_t(bottom), int16_t(r.right - kBeside)});
    }
    if (bar)
        Resize(bar, {int16_t(r.bottom - kBeside - barHeight), int16_t(r.left + kBeside), int16_t(r.bottom - kBeside),
                     int16_t(r.right - kBeside)});
    // Comes last, since the number of rows in view depends on the new heights.
    UpdateLegendScrollBars(graph);
}

// Makes the tree columns wide enough for the widest name in any tree and, if widen is set, moves
// the legend edge to make room for it.
void FitLegendTrees(StdGraph* graph, bool widen) {
    constexpr int32_t kMargin = 16, kSampleWidth = 16;
    int32_t widest = 0, narrowest = INT32_MAX;
    for (int32_t i = 0; const Tree* const tree = TreeLegendOf(graph, i); i++) {
        narrowest = std::min<int32_t>(narrowest, RectWidth(&tree->bounds));
        for (int32_t item = 0; item < tree->Items().Count(); item++) {
            const std::string& text = tree->Data().texts.At(item, 0);
            const int32_t width = MeasureCellText(reinterpret_cast<const uint8_t*>(text.data()), int32_t(text.size()),
                                                  gStandardFonts.application)
                                      .h;
            // An item's level indents its name, so a short name deep in a tree can need more room
            // than a long one at the top.
            widest = std::max(widest, width + tree->Items().At(item).level * TreeCell::kStep + kSampleWidth);
        }
    }
    CellLook column;  // wide enough for all names, which the user can scroll
    column.cells = {kEveryIndex, 0};
    column.attributes = kCellWidth;
    // At least as wide as the narrowest tree: names of 120 give 122 in trees of 100, but 150 in
    // trees of 150.
    column.width = std::max(widest + 2, narrowest);
    for (int32_t i = 0; Tree* const tree = TreeLegendOf(graph, i); i++) tree->SetCellLook(column);
    Part *const legend = FindPart(graph, kLegendAreaPart), *const bar = FindPart(graph, kLegendHorizontalBarPart);
    // With names of 120 and a legend of 130, the edge moves by 120 + 16 + 1 - 130 = 7.
    // MoveLegendEdge may refuse if the plot area would get too narrow; the names can still be
    // scrolled then.
    if (widen && legend && widest + kMargin >= RectWidth(&legend->bounds))
        MoveLegendEdge(graph, widest + kMargin + 1 - RectWidth(&legend->bounds));
    if (bar) oUpdate(bar, 0);
    UpdateLegendScrollBars(graph);
}
uint32_t ShowMixedSignalLegend(StdGraph* graph, bool show) {
    if (graph->graphType != kMixedSignalGraph) {
        DbgMsg(kDWarnInternal) << "Should only be calling this on a Mixed-Signal Graph";
        return 0;
    }
    const Part *const legend = FindPart(graph, kLegendAreaPart), *const frame = FindPart(graph, kLegendFramePart);
    const bool isNew = ShowHidePart(graph, kLegendAreaPart, show);
    for (const int32_t part : {kLegendFramePart, kTreeLegendPart, kLegendHorizontalBarPart})
        ShowHidePart(graph, part, show);
    // The edge moves only when ShowHidePart answers true for the legend area. Otherwise, showing
    // the legend twice would push the plot areas aside twice.
    if (!isNew || !FindPart(graph, kViewportPart)) return 0;
    // The frame is the outer rectangle where there is one. Showing and hiding use the same
    // distance, so a legend 120 wide moves the edge by 121 and later by -121.
    const int32_t width = RectWidth(&(frame ? frame : legend)->bounds) + 1;
    MoveViewportLeftEdge(graph, show ? width : -width);
    return kReplyResized;
}
