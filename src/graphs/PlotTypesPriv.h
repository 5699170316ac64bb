// Shared by the sources of plot types.
#pragma once
#include "graphs/GraphData.h"

class StdGraph;

// The list of names for plots; a number follows each.
enum PlotNameText : int32_t {
    kPlotNameTexts = 314,
    kPlotNameText = 2,
    kBusNameText = 3,
    kWaveformNameText = 4,
    kLineNameText = 5,
};

// The text of the list, or where it has none the format, with the number. The caller's; null without memory.
LStrHandle NewPlotText(int32_t text, const char* format, int32_t number);

bool GraphListsBuses(const StdGraph* graph);              // with the plots of each
int32_t NthBus(const GraphPrivateData* data, int32_t n);  // the index of its record; -1 without one
