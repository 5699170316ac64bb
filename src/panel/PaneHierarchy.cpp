/*
 * Finds panes in two directions: up the owners from an object, and down from the root of a panel
 * through splitter bars.
 */
#include "panel/PaneHierarchy.h"

#include "heapobjs/OHExtension.h"
#include "heapobjs/Pane.h"

bool IsPane(const BasicObject* object) {
    return ObjIsKindOf(object, kPaneClass);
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

static BasicObject* PaneRootOf(const ObjectHeap* heap) {
    const OHExtension* extension = HeapExtension(heap);
    BasicObject* root = extension ? extension->root : nullptr;
    // A cluster as root keeps its panes in paneHierarchy, while another root is taken as it is. A
    // heap without an extension has no root here.
    return ObjIsKindOf(root, kClusterClass) ? static_cast<StdCluster*>(root)->paneHierarchy : root;
}
Pane* GetHeapRootPane(const ObjectHeap* heap) {
    BasicObject* const root = PaneRootOf(heap);
    return IsPane(root) ? static_cast<Pane*>(root) : nullptr;
}
// Of a splitter bar the first part is what lies left of it or above.
Pane* GetTopLeftPane(const ObjectHeap* heap) {
    BasicObject* at = PaneRootOf(heap);
    while (at && !IsPane(at)) {
        BasicObject* first = nullptr;
        if (at->IsKindOf(kGrouperClass)) {
            static_cast<Grouper*>(at)->ForEachPart([&](BasicObject* part) {
                // The first pane or splitter bar wins, and other parts are passed over. When a
                // group has neither, the walk ends with null.
                if (!first && (IsPane(part) || part->IsKindOf(kSplitterClass))) first = part;
            });
        }
        at = first;
    }
    return static_cast<Pane*>(at);
}
