#include "events/PanelEvents.h"

#include <utility>

#include "heapobjs/FPDCO.h"
#include "heapobjs/OHExtension.h"
#include "panel/DoitPaths.h"
#include "vi/FPDCODataInterface.h"
#include "vi/VI.h"

bool FPHeapHasEventHandling(const ObjectHeap* heap) {
    const VirtualInstrument* const vi = heap && heap->kind == kPanelHeap ? HeapGetVI(heap) : nullptr;
    return vi && vi->GetExecState() != kVIIsIdle;
}

EventSource EventsOfControl(const BasicObject* control) {
    return {control->heap, control->uid, kOfControl};
}
EventSource EventsOfPanel(ObjectHeap* heap) {
    return {heap, 0, kOfVI};
}

bool RaiseValueChange(BasicObject* control) {
    const EventSource source = EventsOfControl(control);
    BasicObject* const controller = FindDCOOwner(control);
    if (!ObjIsKindOf(controller, kFPDCOClass) || static_cast<FPDCO*>(controller)->ddo != control) return false;
    FPDCOData* const data = static_cast<FPDCO*>(controller)->data;
    if (!data || !std::exchange(data->hasOld, false)) return false;
    return RaiseEvent<ValueChangedD>(source, kValueChangeEvent, data->old.data, data->operate.data, data->Type());
}

bool RaiseControlNotifyEvent(ObjectHeap* heap, const BasicObject* control, uint32_t type) {
    return FPHeapHasEventHandling(heap) && RaiseEvent<PlainEventD>(EventsOfControl(control), type);
}

bool OpenDocumentApplicationEvent(Path document) {
    return RaiseEvent<OSOpenDocD>(EventSource(), kOSOpenDocumentEvent, document);
}
