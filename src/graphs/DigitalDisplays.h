// The digital displays beside a chart: one for each of its plots, with the last value that has come. For the UI thread.
#pragma once
#include "mgcore/MgTypes.h"

class StdGraph;

int32_t PlotsOfChart(StdGraph* chart);  // as its type and its history say; at least 1
// Those that a chart lacks are made after its first one. Displays without a plot don't show. Reply bits.
uint32_t ShowChartDisplays(StdGraph* chart, bool show);
void HideDisplaysWithoutPlot(StdGraph* chart);  // after its plots have become fewer
