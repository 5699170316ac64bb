// Emptying graphs and charts, how charts go on when they are full, and showing some of their parts. For the UI thread.
#pragma once
#include "mgcore/MgTypes.h"

class StdGraph;

MgErr ClearGraphData(StdGraph* graph, void* data);  // of a graph the value becomes empty; of a chart its history
MgErr ClearChart(StdGraph* chart);                  // its x scale begins at 0 again
MgErr ClearChartHere(StdGraph* chart);              // as it has been cleared where its program is

// The items of a chart's menu.
enum ChartUpdateMode : int32_t { kStripMode = 1, kScopeMode = 2, kSweepMode = 3 };
// Reply bits. later: the caller draws the chart. whole: all of it is drawn again, not only its data.
uint32_t SetChartUpdateMode(StdGraph* chart, int32_t mode, bool later = false, bool whole = false);

constexpr int32_t kCursorLegendItem = 188, kScaleLegendItem = 296;  // of the graph's menu
uint32_t ToggleGraphLegendPart(StdGraph* graph, int32_t item);      // reply bits, as the next ones
uint32_t ShowGraphLegendPart(StdGraph* graph, int32_t item, bool show);
uint32_t ShowGraphPalette(StdGraph* graph, bool show);
