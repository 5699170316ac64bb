/*
 * Keeps a graph's list of bus records in step with the plots in its data, and turns that list into
 * tree rows and into the names on digital y scales. SyncPlotGroups is the path for new data: it
 * compares the groups, fixes y scales and names, rewrites the records and then refreshes trees and
 * scales. The editing functions change the same list, graphData->buses, and InsertBusRecord leaves
 * it to its callers to refresh the trees. Resizing can replace the list's handle or move its
 * records, so pointers into it are fetched again afterwards.
 */
#include "graphs/GraphBuses.h"

#include <algorithm>
#include <cmath>
#include <string>
#include <utility>
#include <vector>

#include "execsupp/TextResults.h"
#include "graphs/Graph.h"
#include "graphs/GraphDrawing.h"
#include "graphs/GraphScales.h"
#include "graphs/GraphSupport.h"
#include "graphs/LegendRows.h"
#include "graphs/PlotAreaPlaces.h"
#include "graphs/PlotBuses.h"
#include "graphs/PlotTypesPriv.h"
#include "graphs/Scale.h"
#include "graphs/ScaleAttributes.h"
#include "graphs/TreeLegend.h"
#include "heapobjs/FindPart.h"
#include "heapobjs/Invalidation.h"
#include "qxrt/MemoryManager.h"
#include "tables/Tree.h"
#include "tdcore/TDContainer.h"
#include "tdcore/TDDataType.h"
#include "typedesc/TDTable.h"

// Buses.

static MgErr SetBusPlots(BusRecord* bus, const std::vector<int32_t>& plots) {
    // The count is followed directly by the indexes, so three plots take 4 + 3 * 4 = 16 bytes. The
    // count is written after the block has its new size.
    const size_t size = offsetof(GraphArray<int32_t>, items) + plots.size() * sizeof(int32_t);
    if (MgErr err = DSSetHSzOrNewHClr(reinterpret_cast<UHandle*>(&bus->plotIndexes), size)) return err;
    (*bus->plotIndexes)->count = int32_t(plots.size());
    std::copy(plots.begin(), plots.end(), (*bus->plotIndexes)->items);
    return kErrNone;
}
// The type of a record comes from the type table, where buses is element 13 of the graph's private
// data, counted from 0. A type whose size isn't that of BusRecord is refused, since the array
// would then be laid out differently from what this code indexes.
static MgErr ResizeBuses(StdGraph* graph, int32_t count) {
    constexpr int32_t kGraphDataType = 452, kBusesElement = 13;
    auto* const handle = reinterpret_cast<UHandle*>(&graph->graphData->buses);
    const TDImpPtr& bus = GetEltTDRFromContainer(GetEltTDR(LazyInitTDRTableEntry(kGraphDataType), kBusesElement));
    if (bus.DataSize() != sizeof(BusRecord)) return kErrBadArg;
    return SetArraySize(bus, handle, count);
}
// Resizes to 0 by type first, because DSDisposeHandle frees just the outer block and not the
// handles inside the records. The list is null afterwards, which ItemCount reads as empty.
void DisposeBusList(StdGraph* graph) {
    ResizeBuses(graph, 0);
    DSDisposeHandle(reinterpret_cast<UHandle>(std::exchange(graph->graphData->buses, nullptr)));
}
// Appends the record, fills it in and then moves it into place, so a failed InitPlotDefaults can
// be undone by cutting off the end. The number for its name is taken before the list grows.
MgErr InsertBusRecord(StdGraph* graph, int32_t position, bool isBus) {
    const int32_t count = ItemCount(graph->graphData->buses), number = CountBuses(graph->graphData->buses);
    if (MgErr err = ResizeBuses(graph, count + 1)) return err;
    BusRecord* const first = (*graph->graphData->buses)->items;
    BusRecord& record = first[count];
    record.isBus = isBus;
    if (MgErr err = InitPlotDefaults(graph, &record.pData, nullptr, number, true, 0)) {
        ResizeBuses(graph, count);
        return err;
    }
    // Without memory for the new name the record keeps the one from InitPlotDefaults; otherwise
    // the exchange hands back the old name to be disposed.
    if (const LStrHandle name = NewPlotText(kBusNameText, "Bus %d", number))
        DSDisposeHandle(reinterpret_cast<UHandle>(std::exchange(record.pData.plotName, name)));
    // With records A B C, the new N and position 1, A B C N becomes A N B C. INT32_MAX is clamped
    // to the count, and then nothing moves.
    std::rotate(first + std::clamp(position, 0, count), first + count, first + count + 1);
    return kErrNone;
}
MgErr AddBus(StdGraph* graph) {
    const MgErr err = InsertBusRecord(graph, INT32_MAX, true);
    if (!err) SyncLegendTrees(graph);
    return err;
}
// Hands the plots to the last record if that is no bus, or else to a new record appended for them,
// and then removes the emptied one.
MgErr UngroupBus(StdGraph* graph, int32_t bus) {
    const GraphList<BusRecord>& buses = graph->graphData->buses;
    if (!ItemAt(buses, bus)) return kErrBadArg;
    int32_t target = ItemCount(buses) - 1;
    // The plots of the last record are in no bus already.
    if (target == bus && !(*buses)->items[bus].isBus) return kErrNone;
    if ((*buses)->items[target].isBus) {
        if (MgErr err = InsertBusRecord(graph, INT32_MAX, false)) return err;
        target++;
    }
    // Takes the first plot each time, so the plots are handed over in their order. A plot is
    // inserted before it is removed: when inserting fails, it still belongs to its bus.
    while (ItemCount((*buses)->items[bus].plotIndexes)) {
        const int32_t plot = (*(*buses)->items[bus].plotIndexes)->items[0];
        if (MgErr err = InsertPlotIntoBus(graph, plot, target, INT32_MAX)) return err;
        if (MgErr err = RemovePlotFromBus(graph, bus, 0)) return err;
    }
    // Fetched after the loop and not before it, since the insertions may have moved the records.
    // The rotation puts the emptied record last, where the resize cuts it off: with bus 1 of four,
    // 0 1 2 3 becomes 0 2 3 1.
    BusRecord* const first = (*buses)->items;
    std::rotate(first + bus, first + bus + 1, first + ItemCount(buses));
    const MgErr err = ResizeBuses(graph, ItemCount(buses) - 1);
    SyncLegendTrees(graph);
    oUpdate(graph, 0);
    return err;
}

// Appends the new records, sorts all records into the wanted order with the unwanted ones behind,
// and cuts those off. For old records A B C and groups naming 2, -1 and 0, the order is 2, 3, 0:
// the list becomes C N A B and then C N A.
MgErr SetBusGroups(StdGraph* graph, const std::vector<BusGroup>& groups) {
    const GraphList<BusRecord>& buses = graph->graphData->buses;
    const int32_t old = ItemCount(buses);
    // Without this return the code below would dereference a null list. With groups to make, the
    // first insertion creates the list, and the reference above sees the new handle.
    if (!buses && groups.empty()) return kErrNone;
    std::vector<int32_t> order;  // the old indexes of the records, in their new order
    for (const BusGroup& group : groups) {
        if (group.record < 0) {
            if (MgErr err = InsertBusRecord(graph, INT32_MAX, group.isBus)) {
                ResizeBuses(graph, old);
                return err;
            }
        }
        order.push_back(group.record < 0 ? ItemCount(buses) - 1 : group.record);
        // An index outside the list or named twice is refused before anything is reordered; a
        // record placed twice would have two owners for its handles. Cutting back to the old count
        // removes the records added so far.
        if (!ItemAt(buses, order.back()) || std::count(order.begin(), order.end(), order.back()) > 1) {
            ResizeBuses(graph, old);
            return kErrBadArg;
        }
    }
    // These copies share the handles of the records. That works because the two loops below write
    // each record back exactly once.
    const std::vector<BusRecord> all((*buses)->items, (*buses)->items + ItemCount(buses));
    auto next = (*buses)->items;
    for (const int32_t record : order) *next++ = all[size_t(record)];
    for (int32_t i = 0; i < int32_t(all.size()); i++)
        if (std::find(order.begin(), order.end(), i) == order.end()) *next++ = all[size_t(i)];
    MgErr err = ResizeBuses(graph, int32_t(groups.size()));
    for (size_t i = 0; !err && i < groups.size(); i++) {
        BusRecord& bus = (*buses)->items[i];
        bus.isBus = groups[i].isBus;
        err = SetBusPlots(&bus, groups[i].plots);
    }
    // Runs after an error too, since the records have already been reordered by then.
    SyncLegendTrees(graph);
    return err;
}

// Plot areas.

static void MakePlotArea(StdGraph* graph, int32_t yScale, bool isDigital) {
    constexpr uint32_t kGridColor = 0x006600;
    Scale* const scale = FindScale(graph, kYScalePart, yScale);
    ScaleAttrEntry* entry;
    FindPlotAttrEntry(graph, kYScalePart, yScale, &entry);
    // A missing scale or entry is passed over silently, and YScaleFor still returns its number.
    if (!scale || !entry) return;
    scale->objFlags = isDigital ? scale->objFlags & ~uint32_t{Scale::kAnyTicks}  // the names of lines have no ticks
                                : scale->objFlags | Scale::kEndTicks | Scale::kInnerTicks;
    entry->scaleFlavor = isDigital ? ScaleAttrEntry::kDigital : ScaleAttrEntry::kAnalog;
    entry->gridMaxColor = isDigital ? kNoPlotColor : kGridColor;
    ShowHidePart(scale, kTextRingPart, !isDigital);
    // Rows have whole numbers from 1 up, so 0.5 to 1.5 shows one row with half a unit on either
    // side.
    isDigital ? SetScaleRange(scale, kExactRange, 0.5, 1.5) : SetScaleRange(scale, kExactRange, -10, 10);
    ScaleCalcBounds(scale);
}
void MakeDigitalPlotArea(StdGraph* graph, int32_t yScale) {
    MakePlotArea(graph, yScale, true);
}
void MakeAnalogPlotArea(StdGraph* graph, int32_t yScale) {
    MakePlotArea(graph, yScale, false);
}
// The first y scale for digital or for analog plots. Without one an undecided scale is used, and otherwise the first
// scale for curves and the second for lines.
static int32_t YScaleFor(StdGraph* graph, bool isDigital) {
    const int16_t wanted = isDigital ? ScaleAttrEntry::kDigital : ScaleAttrEntry::kAnalog;
    const GraphList<ScaleAttrEntry> scales = graph->graphData->scales;
    const auto find = [&](int16_t flavor) {
        for (int32_t i = 0; i < ItemCount(scales); i++) {
            const ScaleAttrEntry& entry = (*scales)->items[i];
            // Returns the number of the scale, not its index in the list, which holds the x scales
            // as well.
            if (entry.partID == kYScalePart && entry.scaleFlavor == flavor) return int32_t{entry.partOrder};
        }
        return -1;
    };
    if (const int32_t found = find(wanted); found >= 0) return found;
    // Deciding the scale here makes the next call for the same kind of plot find it as a match.
    if (const int32_t free = find(ScaleAttrEntry::kUndecided); free >= 0) {
        MakePlotArea(graph, free, isDigital);
        return free;
    }
    // Reached when the y scales are all decided, and all for the other kind. Scale 0 is then
    // turned into one for curves, even if it showed lines, and scale 1, if there is one, into one
    // for lines. With a single y scale, digital plots get 0 as well.
    MakeAnalogPlotArea(graph, 0);
    if (FindScale(graph, kYScalePart, 1)) MakeDigitalPlotArea(graph, 1);
    return isDigital && FindScale(graph, kYScalePart, 1) ? 1 : 0;
}

// Groups. When there are several digital elements each gets a bus; the lines of a single element are in no bus.

namespace {

// What a bus record should become, worked out from the data before the list is touched.
struct Group {
    bool isBus;
    std::vector<int32_t> plots;
};
// Starts a group when the element differs from that of the previous digital plot; plots that
// aren't digital are skipped and don't end a group. With several elements, digital plots 0 to 7 of
// element 0, 8 of element 1 and 9 to 10 of element 2 give three groups, of which the second is no
// bus.
std::vector<Group> GroupsOf(GraphTypeObject& plots) {
    const bool hasSeveral = plots.IsArrayOfPlots();
    std::vector<Group> groups;
    int32_t element = -1;
    for (int32_t i = 0; i < plots.PlotCount(); i++) {
        if (plots.IsDigitalPlot(i) != 1) continue;
        const int32_t its = plots.GetPlotElementIndex(i);
        if (groups.empty() || (hasSeveral && its != element)) groups.push_back({false, {}});
        element = its;
        groups.back().plots.push_back(i);
    }
    for (Group& group : groups) group.isBus = hasSeveral && group.plots.size() > 1;
    return groups;
}
// Tells whether the records still fit the data, without asking which bus holds a plot, so groups
// rearranged by the user count as fitting. Each plot must come from the same element as before,
// and each digital one must be in some record.
bool IsGroupedSo(const StdGraph* graph, GraphTypeObject& plots) {
    const GraphPrivateData& data = *graph->graphData;
    int64_t members = 0;
    for (int32_t i = 0; i < ItemCount(data.buses); i++) members += ItemCount((*data.buses)->items[i].plotIndexes);
    for (int32_t i = 0; i < plots.PlotCount(); i++) {
        const PlotData* const plot = ItemAt(data.plots, i);
        int32_t bus, position;
        members -= plots.IsDigitalPlot(i) == 1;
        if (!plot || plot->gtoIndex != plots.GetPlotElementIndex(i)) return false;
        if (plots.IsDigitalPlot(i) == 1 && !FindPlotInBusOrg(data.buses, i, &bus, &position)) return false;
    }
    // What remains are members without a digital plot. If the records hold 8 plots and the data
    // now have 6, 2 remain and the groups are rebuilt.
    return !members;
}
// Compares the numbers of rows only, so a changed name isn't noticed. The areas are tried from 0
// up to the first one without a tree.
bool AreRowsCurrent(const StdGraph* graph) {
    for (int32_t area = 0; const Tree* const tree = TreeLegendOf(graph, area); area++)
        if (size_t(tree->Items().Count()) != RowsOfPlotArea(graph, area, false).size()) return false;
    return true;
}

}  // namespace

// A name without its digits: the names that the user hasn't changed differ only in those.
static std::string WithoutNumbers(LStrHandle name) {
    std::string text(name ? TextOf(name) : std::string_view());
    std::erase_if(text, [](char c) { return c >= '0' && c <= '9'; });
    return text;
}
MgErr SyncPlotGroups(StdGraph* graph, GraphTypeObject& plots) {
    // Data without plots leave the groups alone, so they are still there when plots return.
    if (!plots.PlotCount()) return kErrNone;
    if (IsGroupedSo(graph, plots)) {
        if (!AreRowsCurrent(graph)) SyncLegendTrees(graph);  // curves have gone, and the user's groups stay
        return kErrNone;
    }
    GraphPrivateData& data = *graph->graphData;
    const bool isMixed = graph->graphType == kMixedSignalGraph;
    // Comparing the runs shows whether a plot has kept both its element and its place there. If
    // the elements go from 0 0 1 1 to 0 0 0 1, plot 3 stays in element 1, but its run starts at 3
    // instead of 2: it keeps its y scale and gets a new name.
    struct Run {  // a run of plots from the same element
        int32_t element = -1, first = 0;
        void Add(int32_t plot, int32_t its) {
            if (its != element) *this = {its, plot};
        }
        bool operator==(const Run&) const = default;
    } before, now;
    for (int32_t i = 0; i < std::min(plots.PlotCount(), ItemCount(data.plots)); i++) {
        PlotData& plot = (*data.plots)->items[i];
        // The old element has to be read before gtoIndex is overwritten below.
        before.Add(i, plot.gtoIndex);
        now.Add(i, plots.GetPlotElementIndex(i));
        const bool isOfAnother = before.element != now.element;
        plot.gtoIndex = now.element;
        if (!isMixed) continue;
        if (isOfAnother) plot.yScale = uint16_t(YScaleFor(graph, plots.IsDigitalPlot(i) == 1));
        LStrHandle name = plots.GetPlotName(i);
        // In an unchanged run, a name that differs from the new one in more than digits is taken
        // for the user's and stays. After the swap the variable holds the old name, so the
        // disposal below frees whichever name isn't used.
        if (name && (before != now || WithoutNumbers(name) == WithoutNumbers(plot.plotName)))
            std::swap(plot.plotName, name);
        DSDisposeHandle(reinterpret_cast<UHandle>(name));
    }
    const std::vector<Group> groups = GroupsOf(plots);
    const auto wanted = int32_t(groups.size());
    if (ItemCount(data.buses) > wanted)
        if (MgErr err = ResizeBuses(graph, wanted)) return err;
    // New records are numbered behind all others, since each may become a bus.
    for (int32_t i = 0; i < ItemCount(data.buses); i++) (*data.buses)->items[i].isBus = true;
    while (ItemCount(data.buses) < wanted)
        if (MgErr err = InsertBusRecord(graph, INT32_MAX, true)) return err;
    for (int32_t i = 0; i < wanted; i++) {
        const Group& group = groups[size_t(i)];
        BusRecord& bus = (*data.buses)->items[i];
        // A record that was there before keeps the rest of pData, and with it its looks; the flag,
        // the members and the y scale are set anew.
        bus.isBus = group.isBus;
        if (MgErr err = SetBusPlots(&bus, group.plots)) return err;
        const PlotData* const first = group.plots.empty() ? nullptr : ItemAt(data.plots, group.plots[0]);
        // The bus goes to the scale of its first plot, which the loop above may just have changed.
        // The plot can be missing when the graph has fewer plots than the data.
        if (first) bus.pData.yScale = first->yScale;
    }
    SyncLegendTrees(graph);
    ScalesShowPlotNames(graph);
    return kErrNone;
}

// Builds the rows of each tree from the records and replaces the old ones. The name of the plot
// area and the closed state of rows exist in the old tree alone, so they are read before
// SetLegendRows.
void SyncLegendTrees(StdGraph* graph) {
    const GraphPrivateData& data = *graph->graphData;
    const bool isMixed = graph->graphType == kMixedSignalGraph;
    for (int32_t area = 0; Tree* const tree = TreeLegendOf(graph, area); area++) {
        std::vector<LegendRow> rows;
        for (const BusRow& at : RowsOfPlotArea(graph, area, false)) {
            LegendRow row;
            const BusRecord* const bus = ItemAt(data.buses, at.bus);
            const PlotData* const plot = ItemAt(data.plots, at.plot);
            // In a mixed-signal graph the row of the plot area is at level 0, a bus at 1 and its
            // plots at 2. Digital graphs start one level higher up: a bus at 0, its plots at 1.
            row.level = isMixed && (plot || bus) ? 1 : 0;
            if (plot && bus && bus->isBus) row.level++;
            const bool isArea = !plot && !bus;
            row.tag = TagOfLegendRow(at);
            if (isArea && tree->Items().Count())
                row.texts = {tree->Data().texts.At(0, 0)};  // the row of the plot area keeps its name
            else
                row.texts = {std::string(TextOf(plot ? plot->plotName : bus ? bus->pData.plotName : nullptr))};
            // Rows are matched by tag, not by position, so a closed bus stays closed when it
            // moves. A row that wasn't there before starts open.
            const int32_t item = tree->Items().Find(row.tag);
            row.isClosed = item >= 0 && tree->Items().At(item).flags & TreeItem::kClosed;
            rows.push_back(std::move(row));
        }
        std::vector<std::vector<LegendRow>> blocks;  // a block begins with a row at the top level
        for (LegendRow& row : rows) {
            if (blocks.empty() || !row.level) blocks.emplace_back();
            blocks.back().push_back(std::move(row));
        }
        SetLegendRows(tree, blocks);
        oUpdate(tree, 0);
    }
    FitLegendTrees(graph, false);
}

void OpenUnlistedBuses(StdGraph* graph) {
    int32_t scales;
    ScaleAttrEntry* last;
    CountScalesByKind(graph, nullptr, &scales, nullptr);
    FindPlotAttrEntry(graph, kYScalePart, scales - 1, &last);
    // Does nothing while the bus list is in use or the last y scale has its lines apart.
    if (graph->objFlags & kGraphShowsBuses || (last && last->flags & ScaleAttrEntry::kLinesApart)) return;
    if (Tree* const tree = TreeLegendOf(graph, 0)) tree->SetAllOpen(true);
    UpdateLegendScrollBars(graph);
}
void UseBusList(StdGraph* graph, bool uses) {
    // This bit has the same value as kGraphIsChart, so the function is only for digital and
    // mixed-signal graphs.
    graph->objFlags = uses ? graph->objFlags | kGraphShowsBuses : graph->objFlags & ~uint32_t{kGraphShowsBuses};
    ScaleAttrEntry* first;
    FindPlotAttrEntry(graph, kYScalePart, 0, &first);
    if (uses && first) first->flags |= ScaleAttrEntry::kLinesApart;
    OpenUnlistedBuses(graph);
    ScalesFitAgain(graph);
}
void YScaleFollowsRows(StdGraph* graph, int32_t plotArea, int32_t more) {
    // The trees are fitted for any graph, but the range moves only for a digital scale whose graph
    // lists its buses.
    FitLegendTrees(graph, false);
    const ScaleAttrEntry* const entry = ItemAt(graph->graphData->scales, FindYScaleEntry(graph, plotArea));
    if (!entry || entry->scaleFlavor != ScaleAttrEntry::kDigital || !GraphListsBuses(graph)) return;
    Scale* const y = FindScale(graph, kYScalePart, entry->partOrder);
    if (!y) return;
    const Rect oldBounds = y->bounds;
    oUpdate(y, 0);  // it may keep its size with other names
    // Rows are numbered from the bottom, so rows added there raise the numbers of those above.
    // With 3 rows in 0.5 to 3.5 and 2 more, the range 2.5 to 5.5 still has the first row, now 5,
    // at the top.
    y->map.minimum += more;
    y->map.maximum += more;
    CalcScaleMarkers(y, kNewIncrement);
    FitScaleToPlotNames(y);
    AdjustGraphForScale(graph, kYScalePart, y->partOrder, 3, &oldBounds);
}

// The y scale of digital plots shows their names: the first row has the highest number, and the last row 1.
bool StdGraph::HasItemScale(const Scale* scale, int32_t marker, std::string* text, double* value) const {
    ScaleAttrEntry* entry = nullptr;
    if (scale->partID == kYScalePart) FindPlotAttrEntry(this, kYScalePart, scale->partOrder, &entry);
    if (!entry || entry->scaleFlavor != ScaleAttrEntry::kDigital) return false;
    // A caller that only asks whether the scale has names may pass null; the ends of the scale get
    // no name either.
    if (marker < kFirstInnerMarker || !text || !value) return true;
    std::vector<BusRow> rows;
    if (GraphListsBuses(this)) {
        rows = RowsOfPlotArea(this, entry->port, true);
        // The row of the plot area itself has no number on the scale.
        std::erase_if(rows, [](const BusRow& row) { return row.plot < 0 && row.bus < 0; });
    } else {
        for (int32_t i = 0; i < ItemCount(graphData->plots); i++) {
            const PlotData& plot = (*graphData->plots)->items[i];
            if (plot.yScale == scale->partOrder && plot.mBits & PlotData::kShowsValues) rows.push_back({-1, i});
        }
    }
    // With 4 rows, value 4 gives index 0, value 1 gives 3, and 2.6 is rounded to 3 and gives 1.
    // Value 0 gives 4, which is outside: the answer is still true, but the text stays as it was.
    const double row = double(rows.size()) - std::round(*value);
    // Written as a negation so that a NaN is caught too, before the conversion to an index.
    if (!(row >= 0 && row < double(rows.size()))) return true;
    const BusRow& at = rows[size_t(row)];
    const PlotData* const plot = ItemAt(graphData->plots, at.plot);
    const BusRecord* const bus = ItemAt(graphData->buses, at.bus);
    *text = TextOf(plot ? plot->plotName : bus ? bus->pData.plotName : nullptr);
    return true;
}
// Draws nothing if the bounds stay the same, so callers whose names have changed must update the
// scale themselves. Otherwise the old rectangle is invalidated as well, since the new one may not
// cover it.
void FitScaleToPlotNames(Scale* scale) {
    const Rect before = scale->bounds;
    ScaleCalcBounds(scale);
    if (DEqualRect(&before, &scale->bounds)) return;
    InvalObj(scale->heap, &before);
    oUpdate(scale, 0);
}

void ScalesShowPlotNames(StdGraph* graph) {
    const GraphList<ScaleAttrEntry> scales = graph->graphData->scales;
    for (int32_t i = 0; i < ItemCount(scales); i++) {
        const ScaleAttrEntry entry = (*scales)->items[i];
        Scale* const y = entry.partID == kYScalePart ? FindScale(graph, kYScalePart, entry.partOrder) : nullptr;
        if (!y || entry.scaleFlavor != ScaleAttrEntry::kDigital) continue;
        oUpdate(y, 0);
        FitScaleToPlotNames(y);
    }
}
