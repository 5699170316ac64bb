// Shared by the sources of the plot types.
#pragma once
#include "graphs/GraphData.h"

class StdGraph;

// The application's list of names for new plots. A number is added to each.
enum PlotNameText : int32_t {
    kPlotNameTexts = 314,
    kPlotNameText = 2,
    kBusNameText = 3,
    kWaveformNameText = 4,
    kLineNameText = 5,
};

// The text of the list, with the number. If the list has no such text, format is used. The caller owns the result. Null
// without memory.
LStrHandle NewPlotText(int32_t text, const char* format, int32_t number);

bool GraphListsBuses(const StdGraph* graph);              // each with its plots
int32_t NthBus(const GraphPrivateData* data, int32_t n);  // the index of the nth bus's record; -1: there is none
