#include "actions/AutoScroll.h"

#include "heapobjs/CoordSystems.h"
#include "heapobjs/OHExtension.h"
#include "heapobjs/ObjWatcher.h"
#include "heapobjs/SuperCluster.h"
#include "panes/Pane.h"
#include "qxrt/Time.h"

int32_t AutoScrollStep(int32_t first, int32_t last, int32_t place) {
    constexpr int32_t kNear = 30, kVeryNear = 15, kSlow = 10, kFast = 20;
    if (place < first + kNear) return place < first + kVeryNear ? -kFast : -kSlow;
    if (place > last - kNear) return place > last - kVeryNear ? kFast : kSlow;
    return 0;
}

// Who only passes the edge doesn't want to scroll.
bool AutoScroll::IsDue(bool isNearEdge) {
    constexpr uint32_t kIntervalMs = 50, kFirstMs = 4 * kIntervalMs;
    const bool hasCome = isNearEdge && !m_isNearEdge;
    m_isNearEdge = isNearEdge;
    const uint32_t now = MilliSecs();
    if (hasCome) m_dueMs = now + kFirstMs;
    if (!isNearEdge || MillisecCmp(now, m_dueMs) < 0) return false;
    m_dueMs = now + kIntervalMs;
    return true;
}
bool AutoScroll::Follow(ObjectHeap* panel, Point where) {
    const OHExtension* const extension = HeapExtension(panel);
    const BasicObject* const root = extension ? extension->root : nullptr;
    BasicObject* const panes =
        ObjIsKindOf(root, kFrontPanelClass) ? static_cast<const SuperCluster*>(root)->paneHierarchy : nullptr;
    BasicObject* const found = panes ? panes->PaneAtPoint(where) : nullptr;
    if (!ObjIsKindOf(found, kPaneClass)) return IsDue(false);
    auto* const pane = static_cast<Pane*>(found);
    pane->GlobalToLocal(&where);
    const Rect seen = pane->ContentRect();
    const int32_t down = PaneScrolls(pane, true) ? AutoScrollStep(seen.top, seen.bottom, where.v) : 0;
    const int32_t right = PaneScrolls(pane, false) ? AutoScrollStep(seen.left, seen.right, where.h) : 0;
    if (!IsDue(down || right)) return false;
    const Point before = pane->origin;
    const ObjWatcher watcher(pane);
    ScrollPane(pane, down, right);
    return watcher && (before.v != pane->origin.v || before.h != pane->origin.h);
}
