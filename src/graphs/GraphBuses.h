// Digital and mixed-signal graphs group their plots into buses, and list them in trees beside the plot areas. See
// PlotBuses.h for the rows that follow from the groups. For the UI thread.
#pragma once
#include <vector>

#include "graphs/GraphData.h"

class GraphTypeObject;
class Scale;
class StdGraph;

// Brings buses and trees up to date when new data have other groups of plots. The plots of unchanged groups keep their
// looks.
MgErr SyncPlotGroups(StdGraph* graph, GraphTypeObject& plots);
void SyncLegendTrees(StdGraph* graph);  // as the bus records say

// The new record has no plots; a position beyond the end appends it.
MgErr InsertBusRecord(StdGraph* graph, int32_t position, bool isBus);
MgErr AddBus(StdGraph* graph);
MgErr UngroupBus(StdGraph* graph, int32_t bus);  // its plots move to the group of plots without a bus
void DisposeBusList(StdGraph* graph);
struct BusGroup {
    int32_t record;  // its index in the present list; -1: a new record
    bool isBus;
    std::vector<int32_t> plots;
};
MgErr SetBusGroups(StdGraph* graph, const std::vector<BusGroup>& groups);  // replaces the list, in this order
void UseBusList(StdGraph* graph, bool uses);  // true: buses have rows, too, which the user can open and close
void OpenUnlistedBuses(StdGraph* graph);      // shows all plots when the bus list isn't used
void YScaleFollowsRows(StdGraph* graph, int32_t plotArea, int32_t more);  // moves the range by the number of added rows
void FitScaleToPlotNames(Scale* scale);     // call it when digital plots have come, gone or got other names
void ScalesShowPlotNames(StdGraph* graph);  // for all y scales

// Has the plot area of a y scale show digital lines, or curves.
void MakeDigitalPlotArea(StdGraph* graph, int32_t yScale);
void MakeAnalogPlotArea(StdGraph* graph, int32_t yScale);
