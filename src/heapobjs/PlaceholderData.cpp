/*
 * Looks for placeholder data by fetching a control's value from its owner and checking it against
 * the control's type. A control without an owner and a VI without a panel count as having none.
 */
#include "heapobjs/PlaceholderData.h"

#include "UDClass/ClassDataVisitor.h"
#include "heapobjs/BasicObject.h"
#include "tdcore/TDImpPtr.h"
#include "vi/VI.h"

bool DCOContainsPlaceholderData(BasicObject* control, bool defaults) {
    if (!control->owner) return false;
    return ContainsPlaceholderData(ObjGetTDR(control),
                                   control->owner->DataPtr(control, defaults ? kDataDefault : kDataIfThere));
}
bool HeapContainsPlaceholderData(ObjectHeap* heap, bool defaults) {
    bool isFound = false;
    BroadcastCall(heap, [&](BasicObject* object) {
        // The broadcast can't be stopped from here, so after a hit the remaining controls skip the
        // check.
        if (!isFound && object->IsKindOf(kDDOClass)) isFound = DCOContainsPlaceholderData(object, defaults);
    });
    return isFound;
}
bool VIContainsPlaceholderData(const VirtualInstrument* vi, bool defaults) {
    ObjectHeap* const panel = vi->GetFPHeap();
    return panel && HeapContainsPlaceholderData(panel, defaults);
}
