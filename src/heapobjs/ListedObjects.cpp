/*
 * Climbs from the owner to the nearest enclosing cluster-class object, then hands the owner those
 * shown objects that this container owns directly, panes excepted.
 */
#include "heapobjs/ListedObjects.h"

#include "heapobjs/ObjList.h"
#include "heapobjs/ObjectQueries.h"

void TakeListedObjects(BasicObject* owner, const ObjList* shown) {
    const BasicObject* container = owner->owner;  // the cluster or panel
    while (container && !container->IsKindOf(kClusterClass)) container = container->owner;
    for (int32_t i = 0; container && shown && i < shown->count; i++) {
        BasicObject* const object = shown->At(i);
        const bool isListed = object && object->owner == container && !object->IsKindOf(kPaneClass);
        // An ancestor of the owner is skipped, because adopting it would close the owner chain
        // into a loop.
        if (isListed && !IsOwnerOf(object, owner)) object->owner = owner;
    }
}
