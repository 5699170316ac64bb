// Digital and mixed-signal graphs: how their plots are grouped into buses, and the trees that list them beside the plot
// areas. See PlotBuses.h for the rows that follow from the groups. For the UI thread.
#pragma once
#include <vector>

#include "graphs/GraphData.h"

class GraphTypeObject;
class Scale;
class StdGraph;

// New data may have other groups: then plots, buses and trees follow. Plots of the same group keep their looks.
MgErr SyncPlotGroups(StdGraph* graph, GraphTypeObject& plots);
void SyncLegendTrees(StdGraph* graph);  // as the records say

MgErr InsertBusRecord(StdGraph* graph, int32_t position, bool isBus);  // without plots; beyond the end: appends
MgErr AddBus(StdGraph* graph);
MgErr UngroupBus(StdGraph* graph, int32_t bus);  // its plots come to those of no bus
void DisposeBusList(StdGraph* graph);
struct BusGroup {
    int32_t record;  // of the present list; -1: a new one
    bool isBus;
    std::vector<int32_t> plots;
};
MgErr SetBusGroups(StdGraph* graph, const std::vector<BusGroup>& groups);  // the new list, in this order
void UseBusList(StdGraph* graph, bool uses);  // rows for buses, too, which the user opens and closes
void OpenUnlistedBuses(StdGraph* graph);      // without it all plots show
void YScaleFollowsRows(StdGraph* graph, int32_t plotArea, int32_t more);  // of digital plots: so many have come
void FitScaleToPlotNames(Scale* scale);  // a y scale of digital plots, which have come, gone or got other names
void ScalesShowPlotNames(StdGraph* graph);  // all of them

// A plot area shows digital lines or curves, as its y scale says.
void MakeDigitalPlotArea(StdGraph* graph, int32_t yScale);
void MakeAnalogPlotArea(StdGraph* graph, int32_t yScale);
