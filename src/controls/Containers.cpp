
/*
 * Answers what a container holds and at which index an object sits in it, choosing by the
 * container's exact class id.
 */
#include "controls/Array.h"
#include "controls/Refnum.h"
#include "controls/TabControl.h"
#include "heapobjs/Above.h"

BasicObject* ContentOfContainer(const BasicObject* object) {
    if (ObjClassId(object) == kRefNumClass) return static_cast<const StdRefNum*>(object)->TypeDisplay();
    return ObjClassId(object) == kArrayClass ? static_cast<const IndexArray*>(object)->Element() : nullptr;
}
int32_t IndexInContainer(const BasicObject* container, const BasicObject* object) {
    const auto placeIn = [object](const ObjList* list) { return list ? ObjListSearch(list, object) : -1; };
    // Must come before the array case: an array without an element would otherwise match a null
    // object.
    if (!object) return -1;
    switch (ObjClassId(container)) {
        case kArrayClass: {
            const auto* const array = static_cast<const IndexArray*>(container);
            // One element object serves the cells, so the index is that of the cell in
            // array->cell.
            return object == array->Element() ? array->NumberOfCell(array->cell) : -1;
        }
        case kTabControlClass:
            return placeIn(static_cast<const TabControl*>(container)->pageList);
        case kPageClass:
            return placeIn(static_cast<const Page*>(container)->zPlaneList);
        default:
            return -1;
    }
}
