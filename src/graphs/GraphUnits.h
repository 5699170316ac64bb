// The unit labels beside a graph's scales. Data are in base units; a scale converts them to its label's unit by its
// multiplier and offset. For the UI thread.
#pragma once
#include <functional>

#include "heapobjs/Part.h"
#include "tdcore/TDImpPtr.h"

class StdGraph;

// Call it when the graph's data have another type. A label whose unit no longer fits gets the unit of the data, or
// becomes blank if they have none. Answers reply bits.
uint32_t SyncGraphUnitLabels(StdGraph* graph);
uint32_t SyncUnitLabels(StdGraph* graph, const TDImpPtr& number, int32_t partID);
uint32_t SyncUnitLabel(StdGraph* graph, const TDImpPtr& number, int32_t partID, int32_t order);

// Lets operate change a label's text, and then updates the scale. operate answers reply bits. When the new text is no
// suitable unit the old one comes back, and a program that wrote it gets an error.
uint32_t OperateUnitLabel(StdGraph* graph, const Part* label, const std::function<uint32_t()>& operate,
                          PropCall* program);
