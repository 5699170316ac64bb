// Charts show the last of the values that their program has written, which it keeps in a record of its data space: see
// data/ChartHistory.h. The panel takes over what is new whenever it draws. Charts of
// several waveforms at once, and of images, are not drawn yet.
#pragma once
#include "tdcore/QXDataPtr.h"

class StdGraph;
struct StripChartRec;

StripChartRec* FindChartRecord(const StdGraph* chart);  // null when its program has none
// The plots of a chart get their points, and its scales follow. Whether there is anything to draw.
bool MapChart(StdGraph* chart, bool mayFitScales);
void DrawSweepLine(const StdGraph* chart);  // where the next value of a sweep chart comes
QXDataPtr LastValueOfPlot(StdGraph* graph,
                          int32_t plot);  // of a chart's value, for its digital displays; null data: none
void ClearChart(StdGraph* chart);
