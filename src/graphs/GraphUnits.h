// The labels beside a graph's scales that name their units. Data are in base units; a scale shows them in that of its
// label, by its multiplier and offset. For the UI thread.
#pragma once
#include <functional>

#include "heapobjs/Part.h"
#include "tdcore/TDImpPtr.h"

class StdGraph;

constexpr bool IsUnitLabel(int32_t partID) {
    return partID == kXUnitLabelPart || partID == kYUnitLabelPart || partID == kZUnitLabelPart;
}
// After the graph's data got another type: a label whose unit no longer fits names that of the data, and is blank when
// they have none. Reply bits.
uint32_t SyncGraphUnitLabels(StdGraph* graph);
uint32_t SyncUnitLabels(StdGraph* graph, const TDImpPtr& number, int32_t partID);
uint32_t SyncUnitLabel(StdGraph* graph, const TDImpPtr& number, int32_t partID, int32_t order);

// Changes a label's text by operate, which answers reply bits, and its scale follows. A text that is no such unit
// becomes what it was; a program that wrote it gets an error.
uint32_t OperateUnitLabel(StdGraph* graph, const Part* label, const std::function<uint32_t()>& operate,
                          PropCall* program);
