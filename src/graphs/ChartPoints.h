// Where the samples of charts lie on their plot areas. For the UI thread.
#pragma once
#include "graphs/GraphData.h"

class ChartHistory;
class StdGraph;

// The points of all plots between two values of the x scale, moved so many pixels to the right.
MgErr MapPlots(StdGraph* chart, const ChartHistory& history, double from, double to, int32_t shift);
// Drawing doesn't keep the points of all plots in place: this brings them to where they show.
void MapChart(StdGraph* chart);
