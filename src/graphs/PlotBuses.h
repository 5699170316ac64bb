// Digital graphs and mixed-signal graphs group their plots into buses, which the trees of their plot areas list: a row
// for a bus, then one for each of its plots.
#pragma once
#include <string>
#include <vector>

#include "graphs/GraphData.h"

class StdGraph;

MgErr InsertPlotIntoBus(StdGraph* graph, int32_t plot, int32_t bus, int32_t position);  // beyond the end: appends
MgErr RemovePlotFromBus(StdGraph* graph, int32_t bus, int32_t position);
MgErr MovePlotToBus(StdGraph* graph, int32_t plot, int32_t bus, int32_t position);  // and draws the graph again
bool FindPlotInBusOrg(GraphList<BusRecord> buses, int32_t plot, int32_t* bus, int32_t* position);
int32_t CountBuses(GraphList<BusRecord> buses);
int32_t NthBusRecord(GraphList<BusRecord> buses, int32_t n, bool withSingles);  // of loose plots, too; -1: none

int32_t FindYScaleEntry(const StdGraph* graph, int32_t plotArea);  // the row of its first y scale; -1: none
bool IsDigitalPlotArea(const StdGraph* graph, int32_t plotArea);

// Rows of the tree of a plot area, from 0 on.
struct BusRow {
    int32_t bus = -1, plot = -1;  // plot -1: the row of a bus, or without a bus that of the plot area
};
std::string TagOfLegendRow(const BusRow& row);  // by which its tree knows it
std::vector<BusRow> RowsOfPlotArea(const StdGraph* graph, int32_t plotArea, bool visibleOnly);
bool IsRowShown(const StdGraph* graph, const BusRow& row);  // no bus and no plot area around it is closed
int32_t PlotAreaOfBus(const StdGraph* graph, const BusRecord& bus);
int32_t RowOfBus(const StdGraph* graph, int32_t bus, bool visibleOnly);  // -1: it has none
int32_t RowOfPlot(const StdGraph* graph, int32_t plot, bool visibleOnly);
BusRow PlotAtRow(const StdGraph* graph, int32_t plotArea, int32_t row, bool visibleOnly);
MgErr SetPlotOrBusName(StdGraph* graph, int32_t plotArea, int32_t row, const LStr& name);

void ClampPlotScaleIndices(StdGraph* graph);  // to the scales that there are
