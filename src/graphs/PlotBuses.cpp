/*
 * Keeps the buses of a digital or mixed-signal graph, where each record holds a list of plot
 * indexes, and derives the rows of the tree legend from them. The first functions insert, remove
 * and move plots in those lists. RowsOfPlotArea builds the rows anew at each call from the
 * records, the plots and the y scales; the functions that turn a row into a plot or bus and back
 * all go through it, so they agree on the numbering. When just visible rows are wanted, it also
 * asks the tree which items are shown.
 */
#include "graphs/PlotBuses.h"

#include <algorithm>
#include <string>
#include <utility>

#include "graphs/Graph.h"
#include "graphs/GraphDrawing.h"
#include "graphs/PlotAreas.h"
#include "graphs/PlotTypes.h"
#include "graphs/ScaleAttributes.h"
#include "graphs/TreeLegend.h"
#include "heapobjs/FindPart.h"
#include "mgcore/DebugStream.h"
#include "qxrt/MemoryManager.h"
#include "tables/Tree.h"
#include "tables/TreeItems.h"

static GraphList<BusRecord> BusesOf(const StdGraph* graph) {
    return graph->graphData ? graph->graphData->buses : nullptr;
}

static MgErr SetIndexCount(GraphList<int32_t>* list, int32_t count) {
    // The bytes before the items plus four for each index. The count is written after the resize
    // has succeeded, so it does not exceed the room.
    const size_t size = offsetof(GraphArray<int32_t>, items) + size_t(count) * sizeof(int32_t);
    if (MgErr err = DSSetHSzOrNewHClr(reinterpret_cast<UHandle*>(list), size)) return err;
    (**list)->count = count;
    return kErrNone;
}

MgErr InsertPlotIntoBus(StdGraph* graph, int32_t plot, int32_t bus, int32_t position) {
    if (bus < 0) {
        DbgMsg(kDWarn) << "Atempting to get a bus with index < 0.";
        return kErrBadArg;
    }
    BusRecord* const record = ItemAt(BusesOf(graph), bus);
    if (!record) {
        DbgMsg(kDWarn) << "Tried to insert plot into a non-existant bus";
        return kErrBadArg;
    }
    const int32_t count = ItemCount(record->plotIndexes);
    if (SetIndexCount(&record->plotIndexes, count + 1)) {
        DbgMsg(kDWarn) << "busOrg array size could not be increased";
        return kErrNoMemory;
    }
    // Fetched after the resize, which may have moved the list.
    int32_t* const items = (*record->plotIndexes)->items;
    // A position outside the list is pulled to its nearest end: with 3 plots, 9 appends and -1
    // inserts in front.
    const int32_t at = std::clamp(position, 0, count);
    // Copies from the back because the ranges overlap: 9 inserted at 1 turns 4, 5, 6 into 4, 9, 5,
    // 6.
    std::copy_backward(items + at, items + count, items + count + 1);
    items[at] = plot;
    return kErrNone;
}
MgErr RemovePlotFromBus(StdGraph* graph, int32_t bus, int32_t position) {
    BusRecord* const record = ItemAt(BusesOf(graph), bus);
    const int32_t count = record ? ItemCount(record->plotIndexes) : 0;
    // Unlike the insertion, a removal does not adjust a wrong position but refuses it.
    if (position < 0 || position >= count) return kErrBadArg;
    int32_t* const items = (*record->plotIndexes)->items;
    // The gap is closed before the list shrinks, or the last plot would be cut off instead of the
    // removed one.
    std::copy(items + position + 1, items + count, items + position);
    if (!SetIndexCount(&record->plotIndexes, count - 1)) return kErrNone;
    DbgMsg(kDWarn) << "busOrg array size could not be decreased";
    return kErrNoMemory;
}
bool FindPlotInBusOrg(GraphList<BusRecord> buses, int32_t plot, int32_t* bus, int32_t* position) {
    for (int32_t i = 0; i < ItemCount(buses); i++) {
        const GraphList<int32_t> plots = (*buses)->items[i].plotIndexes;
        for (int32_t k = 0; k < ItemCount(plots); k++) {
            // The first match wins. Without a match, bus and position are left as they were.
            if ((*plots)->items[k] != plot) continue;
            *bus = i;
            *position = k;
            return true;
        }
    }
    return false;
}
MgErr MovePlotToBus(StdGraph* graph, int32_t plot, int32_t bus, int32_t position) {
    int32_t oldBus, oldPosition;
    if (!FindPlotInBusOrg(BusesOf(graph), plot, &oldBus, &oldPosition)) {
        DbgMsg(kDWarn) << "Error: couldn't find plotIdx in busOrg";
        return kErrBadArg;
    }
    // A wrong bus is turned down before the plot is taken out of its old one, so the plot stays
    // where it was.
    if (!ItemAt(BusesOf(graph), bus)) return InsertPlotIntoBus(graph, plot, bus, position);  // reports the error
    // The new position counts in the list without the plot: moving plot 4 to position 2 in 4, 5, 6
    // gives 5, 6, 4.
    if (MgErr err = RemovePlotFromBus(graph, oldBus, oldPosition)) return err;
    const MgErr err = InsertPlotIntoBus(graph, plot, bus, position);
    oUpdate(graph, 0);
    return err;
}

int32_t CountBuses(GraphList<BusRecord> buses) {
    int32_t count = 0;
    for (int32_t i = 0; i < ItemCount(buses); i++) count += (*buses)->items[i].isBus != 0;
    return count;
}
int32_t NthBusRecord(GraphList<BusRecord> buses, int32_t n, bool withSingles) {
    for (int32_t i = 0; i < ItemCount(buses); i++) {
        const BusRecord& bus = (*buses)->items[i];
        if (bus.isBus || (withSingles && ItemCount(bus.plotIndexes) == 1)) {
            // For a bus, a single plot and another bus, n = 1 answers record 2, or record 1 with
            // singles. The answer is an index among all records, or -1 when n is too large or
            // negative.
            if (n-- == 0) return i;
        }
    }
    return -1;
}

int32_t FindYScaleEntry(const StdGraph* graph, int32_t plotArea) {
    const GraphList<ScaleAttrEntry> scales = graph->graphData ? graph->graphData->scales : nullptr;
    for (int32_t i = 0; i < ItemCount(scales); i++) {
        const ScaleAttrEntry& entry = (*scales)->items[i];
        // If several y scales share a plot area, the first entry stands for it.
        if (entry.partID == kYScalePart && entry.port == plotArea) return i;
    }
    return -1;
}
bool IsDigitalPlotArea(const StdGraph* graph, int32_t plotArea) {
    const int32_t row = FindYScaleEntry(graph, plotArea);
    // An area without a y scale is not digital. The check of row also covers a graph without data,
    // for which it is -1.
    return row >= 0 && (*graph->graphData->scales)->items[row].scaleFlavor == ScaleAttrEntry::kDigital;
}

// The rows of the trees.

std::string TagOfLegendRow(const BusRow& row) {
    // The plot is tested first because the row of a plot in a bus has both numbers: bus 2 with
    // plot 7 gives PLOT_7, bus 2 alone gives BUS_2. IsRowShown finds tree items by these tags, so
    // the items must carry the same ones.
    return row.plot >= 0  ? "PLOT_" + std::to_string(row.plot)
           : row.bus >= 0 ? "BUS_" + std::to_string(row.bus)
                          : "AREA";
}

static const Tree* TreeOfPlotArea(const StdGraph* graph, int32_t plotArea) {
    Part* const part = FindPart(graph, kTreeLegendPart, plotArea);
    return ObjIsKindOf(part, kTreeClass) ? static_cast<const Tree*>(part) : nullptr;
}

std::vector<BusRow> RowsOfPlotArea(const StdGraph* graph, int32_t plotArea, bool visibleOnly) {
    std::vector<BusRow> rows;
    if (!graph->graphData) return rows;
    const GraphList<PlotData> plots = graph->graphData->plots;
    const GraphList<BusRecord> buses = BusesOf(graph);
    const bool isMixed = graph->graphType == kMixedSignalGraph;
    const auto isHere = [&](int32_t plot) {
        const PlotData* const record = ItemAt(plots, plot);
        // Without mixed signals, all plots count as belonging to the one plot area.
        return record && (!isMixed || PlotAreaOfPlot(graph, *record) == plotArea);
    };
    // The first row stands for the plot area itself, so buses and plots begin at row 1 in a
    // mixed-signal graph.
    if (isMixed) rows.emplace_back();
    const bool isDigital = !isMixed || IsDigitalPlotArea(graph, plotArea);
    // An area that is not digital lists its plots by number, with -1 as the bus.
    for (int32_t i = 0; !isDigital && i < ItemCount(plots); i++) {
        if (isHere(i)) rows.push_back({-1, i});
    }
    for (int32_t i = 0; isDigital && i < ItemCount(buses); i++) {
        const BusRecord& bus = (*buses)->items[i];
        const GraphList<int32_t> members = bus.plotIndexes;
        const int32_t count = ItemCount(members);
        // A bus is listed beside the plot area of its first plot. Its other plots are listed with it, wherever they are
        // drawn.
        const bool isBusHere = bus.isBus && (!isMixed || PlotAreaOfPlot(graph, bus.pData) == plotArea ||
                                             (count && isHere((*members)->items[0])));
        if (isBusHere) rows.push_back({i, -1});
        for (int32_t k = 0; k < count; k++) {
            const int32_t plot = (*members)->items[k];
            // Bus 0 with plots 3 and 1 gives the rows {0, -1}, {0, 3}, {0, 1}; a record that just
            // holds plot 2 adds {1, 2}. Indexes of plots that do not exist get no row.
            if (bus.isBus ? isBusHere && ItemAt(plots, plot) : isHere(plot)) rows.push_back({i, plot});
        }
    }
    const Tree* const tree = visibleOnly ? TreeOfPlotArea(graph, plotArea) : nullptr;
    if (!tree) return rows;
    // The tree must hold its items in the same order as rows. An item is visible if the row that
    // the tree gives for it leads back to the same item; others are dropped. The counter advances
    // once for each row, whether it stays or not.
    int32_t item = 0;
    std::erase_if(rows, [&](const BusRow&) {
        const int32_t row = tree->Items().RowOf(item);
        return tree->Items().ItemInRow(row) != item++;
    });
    return rows;
}

bool IsRowShown(const StdGraph* graph, const BusRow& row) {
    const std::string tag = TagOfLegendRow(row);
    for (int32_t area = 0; const Tree* const tree = TreeOfPlotArea(graph, area); area++) {
        const int32_t item = tree->Items().Find(tag);
        if (item >= 0) return tree->Items().IsShown(item);
    }
    // A row that is in no tree counts as shown, as in a graph without a tree legend.
    return true;
}
int32_t PlotAreaOfBus(const StdGraph* graph, const BusRecord& bus) {
    if (graph->graphType != kMixedSignalGraph) return 0;
    const int32_t* const first = ItemAt(bus.plotIndexes, 0);
    // A bus without plots, or whose first plot does not exist, falls back on the scale in its own
    // plot data.
    const PlotData* const plot = first ? ItemAt(graph->graphData->plots, *first) : nullptr;
    return PlotAreaOfPlot(graph, plot ? *plot : bus.pData);
}

template <class Match>
static int32_t FindRow(const StdGraph* graph, int32_t plotArea, bool visibleOnly, const Match& match) {
    const std::vector<BusRow> rows = RowsOfPlotArea(graph, plotArea, visibleOnly);
    const auto found = std::find_if(rows.begin(), rows.end(), match);
    return found == rows.end() ? -1 : int32_t(found - rows.begin());
}
int32_t RowOfBus(const StdGraph* graph, int32_t bus, bool visibleOnly) {
    const BusRecord* const record = ItemAt(BusesOf(graph), bus);
    if (!record) return -1;
    const int32_t areas = graph->graphType == kMixedSignalGraph ? GetPlotAreaBounds(graph) : 1;
    for (int32_t i = 0; i < areas; i++) {
        // Rows of plots in the bus have the same bus number, so the test for a negative plot is
        // needed to find the row of the bus itself. The answer counts within the plot area that
        // lists the bus.
        const int32_t row = FindRow(graph, i, visibleOnly, [&](const BusRow& r) { return r.bus == bus && r.plot < 0; });
        if (row >= 0) return row;
    }
    return -1;
}
int32_t RowOfPlot(const StdGraph* graph, int32_t plot, bool visibleOnly) {
    const PlotData* const record = graph->graphData ? ItemAt(graph->graphData->plots, plot) : nullptr;
    if (!record) return -1;
    const int32_t area = graph->graphType == kMixedSignalGraph ? PlotAreaOfPlot(graph, *record) : 0;
    return FindRow(graph, area, visibleOnly, [&](const BusRow& r) { return r.plot == plot; });
}
BusRow PlotAtRow(const StdGraph* graph, int32_t plotArea, int32_t row, bool visibleOnly) {
    const std::vector<BusRow> rows = RowsOfPlotArea(graph, plotArea, visibleOnly);
    // A row out of range gives a default BusRow, so callers have to check the numbers in it.
    return row >= 0 && size_t(row) < rows.size() ? rows[size_t(row)] : BusRow();
}

MgErr SetPlotOrBusName(StdGraph* graph, int32_t plotArea, int32_t row, const LStr& name) {
    if (!graph->graphData || plotArea < 0 || plotArea >= GetPlotAreaBounds(graph)) return kErrBadArg;
    const GraphList<PlotData> plots = graph->graphData->plots;
    if (!ItemCount(plots)) return kErrBadArg;
    const auto set = [&](LStrHandle* to) { return LStrFromPtr(to, name.cnt, name.str); };
    int32_t plot = -1;
    if (HasTreeLegend(graph)) {
        // Counts all rows, including those hidden in closed branches of the tree.
        const BusRow at = PlotAtRow(graph, plotArea, row, false);
        BusRecord* const bus = at.plot < 0 ? ItemAt(BusesOf(graph), at.bus) : nullptr;
        if (bus) return set(&bus->pData.plotName);
        plot = at.plot;
    } else {
        for (int32_t i = 0; i < ItemCount(plots) && plot < 0; i++) {
            // The row counts down just for plots of this area: with plots in areas 0, 1, 0, row 1
            // of area 0 is plot 2.
            if (PlotAreaOfPlot(graph, (*plots)->items[i]) == plotArea && row-- == 0) plot = i;
        }
    }
    PlotData* const record = ItemAt(plots, plot);
    // A row that names neither a bus nor a plot changes nothing and is not an error.
    if (!record) return kErrNone;
    if (MgErr err = set(&record->plotName)) return err;
    // The legend keeps a copy of the name, which has to follow the one in the plot.
    PlotLegendRow* const legend = ItemAt(graph->graphData->plotLegend, plot);
    return legend ? set(&legend->name) : MgErr{kErrNone};
}

void ClampPlotScaleIndices(StdGraph* graph) {
    int32_t x, y;
    CountScalesByKind(graph, &x, &y, nullptr);
    const GraphList<PlotData> plots = graph->graphData ? graph->graphData->plots : nullptr;
    for (int32_t i = 0; i < ItemCount(plots); i++) {
        PlotData& plot = (*plots)->items[i];
        // With 2 x scales, index 5 becomes 1. Without any scale the upper limit would be -1, below
        // the lower one, which std::clamp does not allow; the inner max makes it 0.
        plot.xScale = uint16_t(std::clamp<int32_t>(plot.xScale, 0, std::max(x - 1, 0)));
        plot.yScale = uint16_t(std::clamp<int32_t>(plot.yScale, 0, std::max(y - 1, 0)));
    }
}
