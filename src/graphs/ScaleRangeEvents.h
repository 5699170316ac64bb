// Tells programs which scales of a graph have got another range while this lived: it is made before the change.
#pragma once
#include <vector>

#include "events/EventRecords.h"
#include "heapobjs/ObjWatcher.h"

class Scale;
class StdGraph;

// The range that a graph's scale has now; type: one of the two events for it.
void RaiseScaleRange(const Scale* scale, uint32_t type);

class ScaleRangeEvents {
public:
    explicit ScaleRangeEvents(StdGraph* graph);
    void Raise();  // programs may close the panel meanwhile

private:
    std::vector<ScaleRange> Ranges() const;
    StdGraph* const m_graph;
    const ObjWatcher m_lives;
    std::vector<ScaleRange> m_before;  // of each row of the graph's scales; empty when nobody has registered
};
