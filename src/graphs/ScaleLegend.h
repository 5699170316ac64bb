// The legend of a graph's scales. Each row has the scale's name, buttons for fitting it to the data now and always, and
// one that opens a menu for its looks. For the UI thread.
#pragma once
#include <functional>

#include "heapobjs/Actions.h"

class Part;
class StdGraph;

void DrawScaleLegendImages(StdGraph* graph, Part* legend);  // draws them on its buttons

// Lets the user work in the legend, and updates the scales.
uint32_t OperateScaleLegend(StdGraph* graph, const ActionRecord& record, const std::function<uint32_t()>& operate);
// which: a row, or a whole axis, such as kAllXScales.
uint32_t ShowScaleFormatMenu(StdGraph* graph, int32_t which, Point where);
