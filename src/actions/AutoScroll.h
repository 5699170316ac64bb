// Panes scroll while something is dragged near their edges. For the UI thread.
#pragma once
#include "heapobjs/BasicObject.h"

class AutoScroll {
public:
    // The mouse is there, in the window; called again and again while it stays. Whether something has scrolled.
    bool Follow(ObjectHeap* panel, Point where);

private:
    bool IsDue(bool isNearEdge);
    bool m_isNearEdge = false;
    uint32_t m_dueMs = 0;
};
// How far, for a place between the first and the last pixel that can be seen. 0: it isn't near an edge.
int32_t AutoScrollStep(int32_t first, int32_t last, int32_t place);
