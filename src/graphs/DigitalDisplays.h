// The digital displays beside a chart: one for each plot, with its last value. For the UI thread.
#pragma once
#include "mgcore/MgTypes.h"

class StdGraph;

int32_t PlotsOfChart(StdGraph* chart);  // the number that its type and its history have; at least 1
// Shows or hides the displays. Missing ones are made as copies of the first. A display without a plot stays hidden.
// Answers reply bits.
uint32_t ShowChartDisplays(StdGraph* chart, bool show);
// Call it when the number of plots may have changed: displays go and come back with them.
void DisplaysFollowPlots(StdGraph* chart);
void DisplaysShowNewest(StdGraph* chart);
