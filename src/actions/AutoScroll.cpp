/*
 * Scrolls the pane under the mouse in small timed steps during a drag. Follow finds that pane,
 * converts the point to its coordinates and gets a step for each axis, from StepNearEdge for data
 * or from StepsBesidePane for objects. IsDue then decides whether this call scrolls, and remembers
 * the edge state between calls.
 */
#include "actions/AutoScroll.h"

#include "QXManager/Rectangles.h"
#include "heapobjs/CoordSystems.h"
#include "heapobjs/OHExtension.h"
#include "heapobjs/SuperCluster.h"
#include "panes/Pane.h"
#include "panes/PaneObjects.h"
#include "qxrt/Time.h"

// With 0 and 200, place 10 gives -20, 20 gives -10, 30 to 170 give 0, and 190 gives 20.
int16_t StepNearEdge(int32_t first, int32_t last, int32_t place) {
    constexpr int32_t kNear = 30, kVeryNear = 15;
    constexpr int16_t kSlow = 10, kFast = 20;
    if (place < first + kNear) return place < first + kVeryNear ? -kFast : -kSlow;
    if (place > last - kNear) return place > last - kVeryNear ? kFast : kSlow;
    return 0;
}

static int16_t StepBeside(int32_t first, int32_t last, int32_t firstObject, int32_t lastObject, int32_t place,
                          int16_t step) {
    // A visible length of 200 lets scrolling go on while the view's edge is less than 250 beyond
    // the objects.
    const int32_t farthest = (last - first) * 5 / 4;
    if (place < first) return first > firstObject - farthest ? int16_t(-step) : int16_t{0};
    return place >= last && last < lastObject + farthest ? step : int16_t{0};
}
Point StepsBesidePane(const Rect& seen, const Rect& objects, Point where) {
    constexpr int32_t kFar = 30, kNear = 15;
    constexpr int16_t kSlow = 10, kFast = 30;
    // Up to about 15 outside the pane the step is 10, up to about 30 it is 30, and farther away
    // nothing scrolls.
    const Rect far = InsetRect(seen, -kFar), near = InsetRect(seen, -kNear);
    if (!DPtInRect(PackPoint(where), &far)) return {};
    const int16_t step = DPtInRect(PackPoint(where), &near) ? kSlow : kFast;
    return {StepBeside(seen.top, seen.bottom, objects.top, objects.bottom, where.v, step),
            StepBeside(seen.left, seen.right, objects.left, objects.right, where.h, step)};
}

// Whether to scroll now. Begins after a moment, so that moving the mouse across the edge doesn't scroll.
bool AutoScroll::IsDue(bool isAtEdge) {
    constexpr uint32_t kIntervalMs = 50, kFirstMs = 4 * kIntervalMs;
    const bool hasCome = isAtEdge && !m_isAtEdge;
    m_isAtEdge = isAtEdge;
    const uint32_t now = MilliSecs();
    if (hasCome) m_dueMs = now + kFirstMs;
    if (!isAtEdge || MillisecCmp(now, m_dueMs) < 0) return false;
    // Counted from now, not from the last due time, so late calls don't cause a burst of steps.
    m_dueMs = now + kIntervalMs;
    return true;
}
void AutoScroll::Follow(ObjectHeap* panel, Point where, bool objects) {
    const OHExtension* const extension = HeapExtension(panel);
    const BasicObject* const root = extension ? extension->root : nullptr;
    BasicObject* const panes =
        ObjIsKindOf(root, kFrontPanelClass) ? static_cast<const SuperCluster*>(root)->paneHierarchy : nullptr;
    BasicObject* const found = panes ? panes->PaneAtPoint(where) : nullptr;
    Point by = {};
    if (ObjIsKindOf(found, kPaneClass)) {
        auto* const pane = static_cast<Pane*>(found);
        pane->GlobalToLocal(&where);
        pane->ParentPointToObjCoords(&where);
        const Rect seen = GetPaneVisibleRect(pane);
        by = objects
                 ? StepsBesidePane(seen, BoundsOfObjects(pane), where)
                 : Point{StepNearEdge(seen.top, seen.bottom, where.v), StepNearEdge(seen.left, seen.right, where.h)};
        if (!PaneScrolls(pane, true)) by.v = 0;
        if (!PaneScrolls(pane, false)) by.h = 0;
    }
    // Asked even with zero steps, because IsDue must notice that the mouse has left the edge. A
    // nonzero step implies that found is a pane.
    if (IsDue(by.v || by.h)) ScrollPane(static_cast<Pane*>(found), by.v, by.h);
}
