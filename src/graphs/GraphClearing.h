// Empties graphs and charts, sets how charts go on when they are full, and shows or hides some parts. For the UI
// thread.
#pragma once
#include "mgcore/MgTypes.h"

class StdGraph;

MgErr ClearGraphData(StdGraph* graph, void* data);  // empties the value of a graph, or the history of a chart
MgErr ClearChart(StdGraph* chart);                  // the x scale begins at 0 again
MgErr ClearChartHere(StdGraph* chart);              // for a chart that has been cleared on its program's machine

// The update modes, numbered as the items of a chart's menu.
enum ChartUpdateMode : int32_t { kStripMode = 1, kScopeMode = 2, kSweepMode = 3 };
// later: the caller draws the chart. whole: draws the whole chart, not only its data. Answers reply bits.
uint32_t SetChartUpdateMode(StdGraph* chart, int32_t mode, bool later = false, bool whole = false);

constexpr int32_t kCursorLegendItem = 188, kScaleLegendItem = 296;  // items of the graph's menu
uint32_t ToggleGraphLegendPart(StdGraph* graph, int32_t item);      // answers reply bits, as the next functions
uint32_t ShowGraphLegendPart(StdGraph* graph, int32_t item, bool show);
uint32_t ShowGraphPalette(StdGraph* graph, bool show);
