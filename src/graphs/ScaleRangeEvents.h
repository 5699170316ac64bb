// Tells programs which scales of a graph have got another range since this object was made.
#pragma once
#include <vector>

#include "events/EventRecords.h"
#include "heapobjs/ObjWatcher.h"

class Scale;
class StdGraph;

// Sends a program the present range of a graph's scale. type: one of the two events for ranges.
void RaiseScaleRange(const Scale* scale, uint32_t type);

class ScaleRangeEvents {
public:
    explicit ScaleRangeEvents(StdGraph* graph);
    void Raise();  // while it runs, programs may close the panel

private:
    std::vector<ScaleRange> Ranges() const;
    StdGraph* const m_graph;
    const ObjWatcher m_lives;
    std::vector<ScaleRange> m_before;  // the ranges of all scales; empty when no program has registered for the events
};
