/*
 * Runs the legend in which a tree lists the plots and buses of a plot area. It draws plot samples
 * over the tree's cells and translates a mouse position back to an entry, one number that stands
 * for a plot or a bus. Dragging an entry marks the plot area under the mouse, and releasing it
 * moves the plot to that y scale. Other user actions pass through OperateTreeLegend, which
 * compares the tree before and after and carries the differences over to the graph. The rest
 * switches between the tree and the plot legend and serves the properties of the frame.
 */
#include "graphs/TreeLegend.h"

#include <algorithm>
#include <charconv>

#include "QXManager/DrawProcs.h"
#include "controls/Array.h"
#include "execsupp/TextResults.h"
#include "graphs/CursorLegend.h"
#include "graphs/Graph.h"
#include "graphs/GraphActions.h"
#include "graphs/GraphBuses.h"
#include "graphs/GraphDrawing.h"
#include "graphs/GraphMarks.h"
#include "graphs/GraphScales.h"
#include "graphs/GraphSupport.h"
#include "graphs/GraphViewport.h"
#include "graphs/GraphZoom.h"
#include "graphs/PlotAreaPlaces.h"
#include "graphs/PlotAreas.h"
#include "graphs/PlotBuses.h"
#include "graphs/Scale.h"
#include "graphs/ScaleAttributes.h"
#include "heapobjs/CoordSystems.h"
#include "heapobjs/Cosmetic.h"
#include "heapobjs/DocMods.h"
#include "heapobjs/FindPart.h"
#include "heapobjs/OHExtension.h"
#include "heapobjs/ObjWatcher.h"
#include "heapobjs/ObjectDrawing.h"
#include "heapobjs/PartProperties.h"
#include "mgcore/MemoryManager.h"
#include "panel/PanelCursors.h"
#include "qxrt/Errors.h"
#include "qxrt/Strings.h"
#include "tables/Grid.h"
#include "tables/Tree.h"
#include "windows/ClipScope.h"
#include "windows/EventQueue.h"

// A mixed-signal graph has the tree whatever its flags say. A digital graph needs
// kGraphTreeLegend, which UseTreeLegend sets and clears.
bool HasTreeLegend(const StdGraph* graph) {
    return graph->graphType == kMixedSignalGraph ||
           (graph->graphType == kDigitalGraph && graph->objFlags & kGraphTreeLegend);
}
Tree* TreeLegendOf(const StdGraph* graph, int32_t plotArea) {
    Part* const part = FindPart(graph, kTreeLegendPart, plotArea);
    return ObjIsKindOf(part, kTreeClass) ? static_cast<Tree*>(part) : nullptr;
}
static uint32_t ColorOfPlotArea(const StdGraph* graph, int32_t plotArea) {
    const Part* const area = FindPart(graph, kContentPart, plotArea);
    return ObjIsKindOf(area, kCosmeticClass) ? static_cast<const Cosmetic*>(area)->bgColor : kNoPlotColor;
}
// Packs plots and buses into one number: plot 3 stays 3, bus 0 becomes -2 and bus 3 becomes -5.
// Code below therefore takes an entry less than kNoPlot for a bus and gets its index back as -2 -
// entry. A row with both indexes counts as its plot.
static int32_t EntryOf(const BusRow& row) {
    return row.plot >= 0 ? row.plot : row.bus >= 0 ? -2 - row.bus : kNoPlot;
}

// Without a legend area the bounds of the whole graph serve instead. A visible horizontal bar
// takes its height off the bottom.
Rect TreeLegendArea(const StdGraph* graph) {
    constexpr int32_t kInset = 4;
    const Part *const legend = FindPart(graph, kLegendAreaPart), *const bar = FindPart(graph, kLegendHorizontalBarPart);
    if (!legend) return graph->bounds;
    Rect r = InsetRect(legend->bounds, kInset);
    if (bar && !bar->IsHidden()) r.bottom = int16_t(r.bottom - RectHeight(&bar->bounds));
    return r;
}

void DrawTreeLegendSamples(StdGraph* graph, Part* part) {
    Tree* const tree = ObjIsKindOf(part, kTreeClass) ? static_cast<Tree*>(part) : nullptr;
    const Grid* const grid = tree ? tree->GetGrid() : nullptr;
    const AutoPlotTypes plots = grid && graph->graphData ? GraphTypeObjectForGraph(graph) : nullptr;
    if (!plots) return;
    const std::vector<BusRow> rows = RowsOfPlotArea(graph, part->partOrder, true);
    const uint32_t background = ColorOfPlotArea(graph, part->partOrder);
    for (int32_t row = tree->FirstInView(true); row < int32_t(rows.size()); row++) {
        const CellIndex at = tree->ToGrid({row, 0});
        Rect bounds, visible;
        if (!grid->PlaceOf(at, &bounds, &visible)) break;
        const int32_t entry = EntryOf(rows[size_t(row)]);
        const auto* const cell = static_cast<const ListboxCell*>(tree->GetCellInfo(at.row, at.col));
        if (entry == kNoPlot || !cell) continue;
        // The cell's rectangle for the picture is relative to the cell's own place, not to this row.
        Rect sample = cell->SymbolRect();
        DOffsetRect(&sample, bounds.left - cell->bounds.left, bounds.top - cell->bounds.top);
        Rect seen;
        if (!DSectRect(&sample, &visible, &seen)) continue;
        // Only the visible part may be painted, or a row that is partly scrolled away would spill
        // over its surroundings. The background comes first because the sample is drawn on top of
        // it.
        const ClipScope clipped(seen);
        PaintRectOrGreyOut(sample, background, false);
        plots->DrawLegendSample(entry, sample);
    }
}

int32_t LegendEntryAt(const StdGraph* graph, Part* part, Point where, bool* onSample) {
    *onSample = false;
    Tree* const tree = ObjIsKindOf(part, kTreeClass) ? static_cast<Tree*>(part) : nullptr;
    CellIndex cell;
    CellZone zone;
    if (!tree || !tree->GetGrid() || !tree->GetGrid()->CellAt(where, &cell, &zone)) return kNoPlot;
    *onSample = zone == kOnSymbol;
    return EntryOf(PlotAtRow(graph, part->partOrder, tree->FromGrid(cell).row, true));
}

// Dragging an entry to another plot area.

namespace {

struct DropTarget {
    int32_t yScale = -1, plotArea = -1;
    bool operator==(const DropTarget&) const = default;
};

bool IsDigital(const StdGraph* graph, int32_t entry) {
    const PlotData* const plot = ItemAt(graph->graphData->plots, entry);
    return entry < kNoPlot || (plot && plot->mBits & PlotData::kShowsValues);
}
DropTarget TargetNow(const StdGraph* graph, int32_t entry) {
    const GraphPrivateData& data = *graph->graphData;
    const BusRecord* const bus = entry < kNoPlot ? ItemAt(data.buses, -2 - int64_t{entry}) : nullptr;
    const int32_t* const first = bus ? ItemAt(bus->plotIndexes, 0) : nullptr;
    const PlotData* const plot = ItemAt(data.plots, bus ? (first ? *first : 0) : entry);
    if (!plot) return {};
    return {plot->yScale, PlotAreaOfPlot(graph, *plot)};
}
// The first visible part under the mouse whose scale accepts the entry wins; a refusal doesn't end
// the search. Plot areas and trees lead to the y scale of their area, while a y scale part stands
// for itself.
DropTarget TargetAt(const StdGraph* graph, int32_t entry, Point where) {
    DropTarget target;
    graph->ForEachPart([&](const BasicObject* object) {
        if (target.yScale >= 0 || !object->IsKindOf(kPartClass) || object->IsHidden()) return;
        const auto* const part = static_cast<const Part*>(object);
        const bool isArea = part->partID == kContentPart || part->partID == kTreeLegendPart;
        if (!DPtInRect(PackPoint(where), &part->bounds) || (!isArea && part->partID != kYScalePart)) return;
        ScaleAttrEntry* entryOfScale = nullptr;
        if (isArea)
            entryOfScale = ItemAt(graph->graphData->scales, FindYScaleEntry(graph, part->partOrder));
        else
            FindPlotAttrEntry(graph, kYScalePart, part->partOrder, &entryOfScale);
        // The flavour that refuses this entry: analog for a digital entry, digital for the others.
        // A scale with a different flavour accepts both.
        const int32_t other = IsDigital(graph, entry) ? ScaleAttrEntry::kAnalog : ScaleAttrEntry::kDigital;
        if (entryOfScale && entryOfScale->scaleFlavor != other) target = {entryOfScale->partOrder, entryOfScale->port};
    });
    return target;
}

DropTarget gShownTarget;                                      // only one mouse button is pressed at a time
void MarkTarget(StdGraph* graph, const DropTarget& target) {  // calling it again removes the frame
    const Part* const area = target.plotArea < 0 ? nullptr : FindPart(graph, kContentPart, target.plotArea);
    if (!area) return;
    const ObjCoordSystemScope port(graph);
    const Rect r = InsetRect(area->bounds, 1);
    DrawZoomFeedback({r.top, r.left}, {r.top, r.left}, {r.bottom, r.right});
}
// gShownTarget has to name the frame on the screen, because drawing the same frame again is what
// erases it. Hence the old frame is drawn once more before the variable changes.
void ShowTarget(StdGraph* graph, const DropTarget& target) {
    if (target == gShownTarget) return;
    MarkTarget(graph, gShownTarget);
    gShownTarget = target;
    MarkTarget(graph, target);
}

}  // namespace

uint32_t DragLegendEntry(StdGraph* graph, int32_t entry, const ActionRecord& record) {
    constexpr int32_t kGoesThere = 81, kGoesNowhere = 79;
    const WindHandle window = HeapGetWindow(graph->heap);
    const DropTarget now = TargetNow(graph, entry), target = TargetAt(graph, entry, record.where);
    const bool isOther = target.yScale >= 0 && target != now;
    switch (PhaseOf(record)) {
        case TrackPhase::Begin:
            gShownTarget = {};
            return kReplyTrackOn;
        case TrackPhase::None:
            return kReplyTrackOn;
        case TrackPhase::Move:
        case TrackPhase::Idle:
            // Takes an outdated frame away before the viewport can scroll, since it can only be
            // erased where it was drawn.
            if (isOther ? target != gShownTarget : gShownTarget != DropTarget()) ShowTarget(graph, {});
            ScrollViewportTowards(graph, record.where);
            ShowTarget(graph, isOther ? target : DropTarget());
            SetObjCursor(isOther ? kGoesThere : kGoesNowhere, window);
            return kReplyTrackOn;
        case TrackPhase::End:
            break;
    }
    // The frame has to go before the plot areas are rearranged, and also when the drag is aborted.
    ShowTarget(graph, {});
    SetObjCursor(-1, window);
    if (!isOther || record.event.what == weAbortTrack) return 0;
    if (MovePlotToYScale(graph, entry, target.yScale)) return kReplyFailed;
    MarksFollowPlotScale(graph, entry);
    SyncLegendTrees(graph);
    SettlePlotAreas(graph);
    return kReplyLookChanged;
}

// What the user does to the rows of a tree.

namespace {

struct LegendItem {
    std::string tag, name;
    int32_t level;
};
// Copies the strings, so the list stays valid when the tree changes or is replaced. A row without
// a text in column 0 gets an empty name.
std::vector<LegendItem> ItemsOf(const Tree& tree) {
    std::vector<LegendItem> items;
    for (int32_t i = 0; i < tree.Items().Count(); i++) {
        const TreeItem& item = tree.Items().At(i);
        items.push_back(
            {item.tag, tree.Data().texts.Has(i, 0) ? tree.Data().texts.At(i, 0) : std::string(), item.level});
    }
    return items;
}
// Names are left out, so a renamed row isn't taken for a moved one. Lists of different lengths are
// unequal.
bool HaveSameOrder(const std::vector<LegendItem>& one, const std::vector<LegendItem>& other) {
    return std::equal(one.begin(), one.end(), other.begin(), other.end(),
                      [](const LegendItem& a, const LegendItem& b) { return a.tag == b.tag && a.level == b.level; });
}

// PLOT_12 with the prefix PLOT_ gives 12. from_chars leaves number untouched if no digits follow
// or the value is too large, so these cases give -1 too.
int32_t NumberBehind(std::string_view tag, std::string_view prefix) {  // -1: the tag begins otherwise
    int32_t number = -1;
    if (tag.starts_with(prefix)) std::from_chars(tag.data() + prefix.size(), tag.data() + tag.size(), number);
    return number;
}

// Takes over the order of the rows after the user has moved some.
MgErr TakeOrder(StdGraph* graph, const std::vector<LegendItem>& items) {
    struct Bus {
        int32_t level;
        // An index rather than a pointer, since groups can move its elements when it grows.
        size_t group;
    };
    std::vector<BusGroup> groups;
    std::vector<Bus> around;  // the buses that an item lies in: one may have been dropped into another
    for (const LegendItem& item : items) {
        // Example: BUS_0 at level 0, BUS_1 at 1, PLOT_4 at 2, PLOT_5 at 1. PLOT_4 joins BUS_1;
        // PLOT_5 first removes BUS_1 from around, as it has the same level, and joins BUS_0. The
        // groups end up side by side, not nested.
        const int32_t bus = NumberBehind(item.tag, "BUS_"), plot = NumberBehind(item.tag, "PLOT_");
        while (!around.empty() && around.back().level >= item.level) around.pop_back();
        if (bus >= 0) {
            around.push_back({item.level, groups.size()});
            groups.push_back({bus, true, {}});
        }
        if (plot < 0) continue;
        if (!around.empty()) {
            groups[around.back().group].plots.push_back(plot);
            continue;
        }
        // The plot lies outside of all buses. Neighbours from the same loose record stay together
        // in one group, while a plot dragged out of a bus starts a group of its own.
        int32_t oldBus = -1, position;
        FindPlotInBusOrg(graph->graphData->buses, plot, &oldBus, &position);
        const BusRecord* const old = ItemAt(graph->graphData->buses, oldBus);
        const bool wasLoose = old && !old->isBus;
        const bool goesOn = !groups.empty() && !groups.back().isBus && wasLoose && groups.back().record == oldBus;
        if (!goesOn) {
            // A record may serve only one group. If PLOT_0 and PLOT_1 come from loose record 2 and
            // BUS_1 now stands between them, PLOT_0 keeps record 2 and PLOT_1 gets a group with
            // -1.
            const bool isTaken = std::any_of(groups.begin(), groups.end(),
                                             [&](const BusGroup& group) { return group.record == oldBus; });
            groups.push_back({wasLoose && !isTaken ? oldBus : -1, false, {}});
        }
        groups.back().plots.push_back(plot);
    }
    // Waits until the end, because erasing earlier would shift the indexes kept in around, and a
    // bus gets its plots only after its own row.
    std::erase_if(groups, [](const BusGroup& group) { return group.plots.empty(); });
    return SetBusGroups(graph, groups);
}

MgErr TakeName(StdGraph* graph, int32_t plotArea, int32_t row, const std::string& name) {
    AutoDSHandle<LStrHandle> text;
    if (const MgErr err = SetText(text.Var(), name)) return err;
    const BusRow its = PlotAtRow(graph, plotArea, row, false);
    constexpr LStr kNoName = {};
    SetPlotOrBusName(graph, plotArea, row, text ? **text.Get() : kNoName);
    CursorLegendPlotNameChanged(graph, EntryOf(its));
    return kErrNone;
}

}  // namespace

// Finds out by comparison what the user did: it records the rows, lets operate act and looks
// again. Equal tags and levels mean that only names can differ; otherwise rows were moved, added
// or removed.
uint32_t OperateTreeLegend(StdGraph* graph, int32_t plotArea, const std::function<uint32_t()>& operate) {
    const Tree* tree = TreeLegendOf(graph, plotArea);
    if (!tree) return operate();
    const std::vector<LegendItem> before = ItemsOf(*tree);
    const int32_t rows = tree->Items().RowCount();

    const ObjWatcher lives(graph);
    const uint32_t reply = operate();
    // The graph may be gone after operate, so lives is tested before graph is used again. The tree
    // is looked up anew for the same reason.
    if (!lives || reply & kReplyFailed) return reply;
    tree = TreeLegendOf(graph, plotArea);
    if (!tree || !graph->graphData) return reply;
    const std::vector<LegendItem> now = ItemsOf(*tree);
    bool isChanged = false;
    if (HaveSameOrder(now, before)) {
        for (size_t i = 0; lives && i < now.size(); i++) {
            // The index fits before as well, since HaveSameOrder has compared both lists to their
            // ends.
            if (now[i].name == before[i].name) continue;
            if (TakeName(graph, plotArea, int32_t(i), now[i].name)) return reply | kReplyFailed;
            isChanged = true;
        }
    } else if (graph->graphType == kDigitalGraph) {
        if (TakeOrder(graph, now)) return reply | kReplyFailed;
        isChanged = true;
    }
    tree = lives ? TreeLegendOf(graph, plotArea) : nullptr;
    if (!tree) return reply | kReplyLookChanged;
    // The difference is negative if there are fewer rows than before.
    if (const int32_t more = tree->Items().RowCount() - rows) {
        YScaleFollowsRows(graph, plotArea, more);
        isChanged = true;
    }
    if (!isChanged) return reply;
    if (const ScaleAttrEntry* const entry = ItemAt(graph->graphData->scales, FindYScaleEntry(graph, plotArea))) {
        if (Scale* const y = FindScale(graph, kYScalePart, entry->partOrder)) ScaleCalcBounds(y);
    }
    graph->objFlags |= kGraphRedrawAll;
    oUpdate(graph, 0);
    return reply | kReplyLookChanged;
}

// Shows or hides the legend of a digital graph, which is a tree or a plot legend.

bool ShowDigitalLegend(StdGraph* graph, bool show) {
    bool isNew = false;
    // The call stands on the right of |=, which doesn't short-circuit, so the later parts are
    // switched even after an earlier one has changed.
    for (const int32_t part : {kLegendFramePart, kTreeLegendPart, kLegendAreaPart, kLegendHorizontalBarPart})
        isNew |= ShowHidePart(graph, part, show) != 0;
    return isNew;
}

static void MoveOnto(Part* part, const Part* other) {
    if (part && other)
        part->OffsetBy(
            {int16_t(other->bounds.top - part->bounds.top), int16_t(other->bounds.left - part->bounds.left)});
}
// Gives the legend that takes over the place and the visibility of the one it replaces. graphData
// must exist.
void UseTreeLegend(StdGraph* graph, bool uses) {
    graph->objFlags = uses ? graph->objFlags | kGraphTreeLegend : graph->objFlags & ~uint32_t{kGraphTreeLegend};
    Part *const legend = FindPart(graph, kPlotLegendPart), *const frame = FindPart(graph, kLegendFramePart);
    if (uses) {
        MoveOnto(frame, legend);
        graph->graphData->minPlots = 0;
    } else {
        const bool isArray = ObjIsKindOf(legend, kArrayClass);
        const Point last = isArray ? static_cast<IndexArray*>(legend)->lastCell : Point{};
        // Keeps at least as many plots as the plot legend has cells up to its last one: v = 2 and
        // h = 1 give 3 * 2 = 6.
        graph->graphData->minPlots = isArray ? (last.v + 1) * (last.h + 1) : 0;
        SetNumPlots(graph, ItemCount(graph->graphData->plots));
        MoveOnto(legend, frame);
    }
    // Read before either legend is switched, as the next calls change what PartIsHidden reports.
    const bool isShown = !PartIsHidden(graph, uses ? kPlotLegendPart : kLegendFramePart);
    ShowDigitalLegend(graph, uses && isShown);
    ShowHidePart(graph, kPlotLegendPart, !uses && isShown);
    SettlePlotAreas(graph);
    OpenUnlistedBuses(graph);
    GraphBoundsFromParts(graph);
    oUpdate(graph, 0);
}

// The place and the size of the frame around the tree. The number of rows isn't available.
uint32_t TreeLegendProperty(StdGraph* graph, LegendProp which, PropCall& call) {
    constexpr uint32_t kPlace = 0x632A800, kSizeChanged = 0x80000040;
    constexpr int32_t kLeast = 5, kMost = 16000;
    Part* const frame = FindPart(graph, kLegendFramePart);
    if (!frame) return call.Fail(kErrNoPart);
    // The differences are indexes within the place and the size properties. This relies on the
    // enum's order of Place, Size and Rows: once Rows and above are refused, a negative size means
    // a place property.
    const int32_t place = int32_t(which) - int32_t(LegendProp::Place),
                  size = int32_t(which) - int32_t(LegendProp::Size);
    if (which == LegendProp::Visible) {
        if (call.IsRead()) return call.Give(!frame->IsHidden());
        return ShowDigitalLegend(graph, call.TakeBool()) ? uint32_t{kReplyRedrawn | kReplyLookChanged | kReplyResized}
                                                         : 0;
    }
    if (which == LegendProp::Disabled) {
        Part* const tree = FindPart(graph, kTreeLegendPart);
        if (!tree) return call.Fail(kErrNoPart);
        if (call.IsRead()) return call.Give((tree->objFlags & kObjDisabled) != 0);
        tree->objFlags = call.TakeBool() ? tree->objFlags | kObjDisabled : tree->objFlags & ~kObjDisabled;
        return 0;
    }
    if (which >= LegendProp::Rows) return call.Fail(kErrNoLegendRows);
    if (size < 0) {
        const uint32_t reply = PropertyAs(frame, kPlace, uint32_t(place), call);
        if (!call.IsRead()) SettlePlotAreas(graph);
        return reply;
    }
    int32_t width = RectWidth(&frame->bounds), height = RectHeight(&frame->bounds);
    if (call.IsRead()) return GivePair(call, PropPair(size), width, height);
    // width and height come in with the present values, so a value that isn't set stays as it is.
    TakePair(call, PropPair(size), &width, &height);
    Rect r = frame->bounds;
    // Added in 32 bits and capped: left = 20000 with a width of 16000 makes 36000, too much for
    // int16_t, so right becomes 32767.
    r.right = int16_t(std::min<int32_t>(r.left + std::clamp(width, kLeast, kMost), INT16_MAX));
    r.bottom = int16_t(std::min<int32_t>(r.top + std::clamp(height, kLeast, kMost), INT16_MAX));
    if (DEqualRect(&r, &frame->bounds)) return 0;
    // Called before and after the change of size, so that both the old and the new extent of the
    // frame get redrawn.
    oUpdate(frame, 0);
    frame->Size(&r, 0);
    SettlePlotAreas(graph);
    GraphBoundsFromParts(graph);
    oUpdate(frame, 0);
    SetHeapDocMod(graph->heap, kSizeChanged);
    return kReplyRedrawn | kReplyLookChanged | kReplyResized;
}
