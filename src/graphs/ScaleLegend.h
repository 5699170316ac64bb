// The legend of a graph's scales: a row for each, with its name, whether it fits the data now and always, and a button
// that opens a menu for how it looks. For the UI thread.
#pragma once
#include <functional>

#include "heapobjs/Actions.h"

class Part;
class StdGraph;

void DrawScaleLegendImages(StdGraph* graph, Part* legend);  // on its buttons

// Has the legend do what the user wants, and the scales follow.
uint32_t OperateScaleLegend(StdGraph* graph, const ActionRecord& record, const std::function<uint32_t()>& operate);
// which: a row, or kAllXScales and so on.
uint32_t ShowScaleFormatMenu(StdGraph* graph, int32_t which, Point where);
