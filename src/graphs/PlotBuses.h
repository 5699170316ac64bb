// Digital and mixed-signal graphs group their plots into buses. The tree beside a plot area has a row for each bus,
// followed by rows for its plots.
#pragma once
#include <string>
#include <vector>

#include "graphs/GraphData.h"

class StdGraph;

// A position beyond the end appends the plot.
MgErr InsertPlotIntoBus(StdGraph* graph, int32_t plot, int32_t bus, int32_t position);
MgErr RemovePlotFromBus(StdGraph* graph, int32_t bus, int32_t position);
MgErr MovePlotToBus(StdGraph* graph, int32_t plot, int32_t bus, int32_t position);  // also draws the graph again
bool FindPlotInBusOrg(GraphList<BusRecord> buses, int32_t plot, int32_t* bus, int32_t* position);
int32_t CountBuses(GraphList<BusRecord> buses);
// withSingles: also counts records of a single plot that is in no bus. -1: there is none.
int32_t NthBusRecord(GraphList<BusRecord> buses, int32_t n, bool withSingles);

// The index of its first y scale in the graph's list; -1: none.
int32_t FindYScaleEntry(const StdGraph* graph, int32_t plotArea);
bool IsDigitalPlotArea(const StdGraph* graph, int32_t plotArea);

// A row in the tree of a plot area. Rows are counted from 0.
struct BusRow {
    int32_t bus = -1, plot = -1;  // plot -1: the bus's own row; both -1: the row of the plot area
};
std::string TagOfLegendRow(const BusRow& row);  // the tag that the row has in its tree
std::vector<BusRow> RowsOfPlotArea(const StdGraph* graph, int32_t plotArea, bool visibleOnly);
bool IsRowShown(const StdGraph* graph, const BusRow& row);  // true unless its bus or its plot area is closed
int32_t PlotAreaOfBus(const StdGraph* graph, const BusRecord& bus);
int32_t RowOfBus(const StdGraph* graph, int32_t bus, bool visibleOnly);  // -1: the bus has no row
int32_t RowOfPlot(const StdGraph* graph, int32_t plot, bool visibleOnly);
BusRow PlotAtRow(const StdGraph* graph, int32_t plotArea, int32_t row, bool visibleOnly);
MgErr SetPlotOrBusName(StdGraph* graph, int32_t plotArea, int32_t row, const LStr& name);

void ClampPlotScaleIndices(StdGraph* graph);  // corrects the numbers of scales that don't exist
