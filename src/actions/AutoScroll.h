// Scrolls panes while an object or data are dragged to their edges. For the UI thread.
#pragma once
#include "heapobjs/BasicObject.h"

class AutoScroll {
public:
    // Call these repeatedly while dragging, with the mouse's place in the window. Dragged data scroll a pane when the
    // mouse is near its edges, so that all controls can be reached. Dragged objects scroll it only when the mouse
    // leaves the pane, so that they can be placed anywhere in it.
    void FollowData(ObjectHeap* panel, Point where) { Follow(panel, where, false); }
    void FollowObjects(ObjectHeap* panel, Point where) { Follow(panel, where, true); }

private:
    void Follow(ObjectHeap* panel, Point where, bool objects);
    bool IsDue(bool isAtEdge);
    bool m_isAtEdge = false;
    uint32_t m_dueMs = 0;
};
// The step for a place between the first and the last visible pixel. 0: it isn't near an edge.
int16_t StepNearEdge(int32_t first, int32_t last, int32_t place);
// The steps for a point beside the visible area. That area may go beyond the objects by a little more than its size.
Point StepsBesidePane(const Rect& seen, const Rect& objects, Point where);
