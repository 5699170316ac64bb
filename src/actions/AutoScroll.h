// Panes scroll while something is dragged to their edges. For the UI thread.
#pragma once
#include "heapobjs/BasicObject.h"

class AutoScroll {
public:
    // The mouse is there, in the window; called again and again while it stays. Under data a pane scrolls while the
    // mouse is near its edges, so that all of its controls can be reached; under objects only when it leaves the pane,
    // so that they can be placed anywhere in it.
    void FollowData(ObjectHeap* panel, Point where) { Follow(panel, where, false); }
    void FollowObjects(ObjectHeap* panel, Point where) { Follow(panel, where, true); }

private:
    void Follow(ObjectHeap* panel, Point where, bool objects);
    bool IsDue(bool isAtEdge);
    bool m_isAtEdge = false;
    uint32_t m_dueMs = 0;
};
// How far, for a place between the first and the last pixel that can be seen. 0: it isn't near an edge.
int16_t StepNearEdge(int32_t first, int32_t last, int32_t place);
// How far for a point beside what can be seen. What is seen may go beyond the objects by a little more than its size.
Point StepsBesidePane(const Rect& seen, const Rect& objects, Point where);
