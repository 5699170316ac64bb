// Where the samples of charts lie on their plot areas. For the UI thread.
#pragma once
#include "graphs/GraphData.h"

class ChartHistory;
class StdGraph;

// Maps the samples of all plots between two values of the x scale to pixels, moved to the right by shift pixels.
MgErr MapPlots(StdGraph* chart, const ChartHistory& history, double from, double to, int32_t shift);
// Maps the samples of all plots to where they show. Drawing a chart leaves their places out of date.
void MapChart(StdGraph* chart);
