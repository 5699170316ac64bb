#include "events/PanelEvents.h"

#include <utility>

#include "heapobjs/FPDCO.h"
#include "heapobjs/OHExtension.h"
#include "panel/DoitPaths.h"
#include "vi/FPDCODataInterface.h"
#include "vi/VI.h"
#include "windows/EventQueue.h"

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

// Keys that only move the focus, or change what others do, are no events of their own.
static bool IsSilentKey(uint16_t virtualKey) {
    return virtualKey == 72 || virtualKey == 74 || (virtualKey >= 28 && virtualKey <= 44 && virtualKey != 29);
}
static bool RaiseKeyEvent(const EventSource& source, const WEvent& key) {
    if (key.what == weKeyUp) return RaiseEvent<KeyUpD>(source, kKeyUpEvent, key.input, 0u);
    return RaiseEvent<KeyEventD>(source, key.what == weKey ? kKeyDownEvent : kKeyRepeatEvent, key.input, 0u);
}
bool RaiseKeyEvents(ObjectHeap* heap, const WEvent& key) {
    if (!FPHeapHasEventHandling(heap) || (key.what != weKeyUp && IsSilentKey(key.input.virtualKey))) return false;
    const bool isRaised = RaiseKeyEvent(EventsOfPanel(heap), key);
    const BasicObject* control = HeapExtension(heap)->keyFocus;
    while (control && !control->IsKindOf(kDDOClass)) control = control->owner;
    return (control && RaiseKeyEvent(EventsOfControl(control), key)) || isRaised;
}

bool RaiseControlNotifyEvent(ObjectHeap* heap, const BasicObject* control, uint32_t type) {
    return FPHeapHasEventHandling(heap) && RaiseEvent<PlainEventD>(EventsOfControl(control), type);
}

bool OpenDocumentApplicationEvent(Path document) {
    return RaiseEvent<OSOpenDocD>(EventSource(), kOSOpenDocumentEvent, document);
}
