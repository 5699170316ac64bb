/*
 * Finds panes by going up through owners, or down through the tree of splitters. Walk starts at
 * the panel's root, and VisitPanes of each pane or splitter calls back into the walker, which goes
 * on to the children. The searches for a corner leave out one child at each bar, so a single pane
 * is reached; the search for the biggest compares them all.
 */
#include "panes/PaneHierarchy.h"

#include "heapobjs/Cluster.h"
#include "heapobjs/OHExtension.h"
#include "panes/Pane.h"
#include "panes/Splitter.h"

bool IsPane(const BasicObject* object) {
    return ObjIsKindOf(object, kPaneClass);
}
bool IsPanelPane(const BasicObject* pane) {
    const BasicObject* const owner = IsPane(pane) ? pane->owner : nullptr;
    // The owner decides: a pane of the same class within a cluster is refused.
    return owner && (ObjClassId(owner) == kFrontPanelClass || ObjClassId(owner) == kSplitterClass);
}
Pane* FindOwningPane(BasicObject* object) {
    while (object && !IsPane(object)) object = object->owner;
    return static_cast<Pane*>(object);
}
Pane* FindOutermostPane(BasicObject* object) {
    Pane* outermost = nullptr;
    for (; object; object = object->owner) {
        if (IsPane(object)) outermost = static_cast<Pane*>(object);
    }
    return outermost;
}

BasicObject* GetPaneHierarchy(const ObjectHeap* heap) {
    const OHExtension* const extension = HeapExtension(heap);
    BasicObject* const root = extension ? extension->root : nullptr;
    // A cluster at the root keeps the tree in a field of its own; otherwise the root is the tree.
    BasicObject* const top = ObjIsKindOf(root, kClusterClass) ? static_cast<StdCluster*>(root)->paneHierarchy : root;
    return IsPane(top) || ObjIsKindOf(top, kSplitterClass) ? top : nullptr;
}
Pane* GetHeapRootPane(const ObjectHeap* heap) {
    BasicObject* const root = GetPaneHierarchy(heap);
    return IsPane(root) ? static_cast<Pane*>(root) : nullptr;
}

void PaneHierarchyWalker::VisitTopOrLeft(Splitter& splitter) {
    // A missing child is passed over, and the walk goes on with the other one.
    if (BasicObject* const child = splitter.Child(Splitter::kTopOrLeft)) child->VisitPanes(*this);
}
void PaneHierarchyWalker::VisitBotOrRight(Splitter& splitter) {
    if (BasicObject* const child = splitter.Child(Splitter::kBotOrRight)) child->VisitPanes(*this);
}
void PaneHierarchyWalker::Walk(const ObjectHeap* heap) {
    if (BasicObject* const root = GetPaneHierarchy(heap)) root->VisitPanes(*this);
}

void PaneHWGetBottomLeftPane::VisitTopOrLeft(Splitter& splitter) {
    // Beside an upright bar both children reach the bottom, so only the left one counts; at a
    // level bar only the lower one does. With A on the left and B above C on the right, the answer
    // is A. Mirrored, it is C.
    if (splitter.IsVertical()) PaneHierarchyWalker::VisitTopOrLeft(splitter);
}
void PaneHWGetBottomLeftPane::VisitBotOrRight(Splitter& splitter) {
    if (!splitter.IsVertical()) PaneHierarchyWalker::VisitBotOrRight(splitter);
}
void PaneHWGetBiggestPane::VisitPane(Pane& pane) {
    const Rect content = pane.ContentRect();
    const int32_t its = DEmptyRect(&content) ? 0 : RectWidth(&content) * RectHeight(&content);
    // The test of found lets the first pane in even if its area is 0. Of two with 600, the earlier
    // one stays.
    if (found && its <= area) return;
    found = &pane;
    area = its;
}
void PaneHWColorAllPanes::VisitPane(Pane& pane) {
    SetPaneColor(&pane, color);
}
void PaneHWInvalAllDocBounds::VisitPane(Pane& pane) {
    // Only marks the bounds, without working out new ones during the walk.
    pane.paneFlags |= Pane::kDocBoundsAreOld;
}

template <class Walker>
static Pane* FindPaneBy(const ObjectHeap* heap) {
    Walker walker;
    walker.Walk(heap);
    // The walker ends here, but the pane belongs to the panel and not to it.
    return walker.found;
}
Pane* GetTopLeftPane(const ObjectHeap* heap) {
    return FindPaneBy<PaneHWGetTopLeftPane>(heap);
}
Pane* GetBottomRightPane(const ObjectHeap* heap) {
    return FindPaneBy<PaneHWGetBottomRightPane>(heap);
}
Pane* GetBottomLeftPane(const ObjectHeap* heap) {
    return FindPaneBy<PaneHWGetBottomLeftPane>(heap);
}
Pane* GetBiggestPane(const ObjectHeap* heap) {
    return FindPaneBy<PaneHWGetBiggestPane>(heap);
}
