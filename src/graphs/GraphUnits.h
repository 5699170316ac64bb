// The labels beside a graph's scales that name their units. Data are in base units; a scale shows them in that of its
// label, by its multiplier and offset. For the UI thread.
#pragma once
#include <string>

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

// Around what the user types there. A text that is no such unit becomes what it was.
class UnitLabelEdit {
public:
    UnitLabelEdit(StdGraph* graph, const Part* label);
    uint32_t TakeOver(PropCall* program = nullptr) const;  // reply bits. A program gets an error for what is no unit

private:
    StdGraph* const m_graph;
    const int32_t m_partID, m_number;
    const std::string m_before;
};
