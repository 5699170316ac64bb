// Where the plot areas of a graph lie, and the trees that list the plots of digital and mixed-signal graphs beside
// them:
//
//     legend | plot area 0
//            |------------
//            | plot area 1
//
// For the UI thread.
#pragma once
#include "graphs/GraphData.h"

class StdGraph;

// Call it when plot areas have moved: scales and legends follow.
void SettlePlotAreas(StdGraph* graph);
// Moves the left or the right edge of all plot areas, and the scales at that side.
void MovePlotAreasSide(StdGraph* graph, bool isRight, int32_t by);
bool PlotAreaContainerRect(const StdGraph* graph, Rect* r);  // the rectangle for the plot areas of a mixed-signal graph
void ResizeGraphParts(StdGraph* graph, int32_t newHeight, int32_t oldHeight);
void LayoutMixedSignalLegend(StdGraph* graph);
void UpdateLegendScrollBars(StdGraph* graph);  // each tree shows its upright one when it has more rows than room
void FitLegendTrees(StdGraph* graph, bool widen);
uint32_t ShowMixedSignalLegend(StdGraph* graph, bool show);
// Moves the edge between the trees and the plot areas, or the lower edge of a plot area.
void MoveLegendEdge(StdGraph* graph, int32_t by);
void MovePlotAreaEdge(StdGraph* graph, int32_t above, int32_t by);
