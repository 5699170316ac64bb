// What programs have controls do, beyond reading and writing their properties.
#include <algorithm>

#include "actions/DragManager.h"
#include "controls/ObjectImages.h"
#include "events/EventRecords.h"
#include "heapobjs/Annex.h"
#include "heapobjs/DDO.h"
#include "heapobjs/ObjWatcher.h"
#include "heapobjs/ObjectDrawing.h"
#include "heapobjs/ObjectQueries.h"
#include "heapobjs/PropCall.h"
#include "qxrt/Errors.h"
#include "tdcore/QXDataPtr.h"
#include "tdcore/TDImp.h"

// It has its default value again. Its program gets that without an event.
static uint32_t Reinitialize(DDO* control, MethodCall& call) {
    if (FindOwningCollection(control)) return call.Fail(kErrInCollection);
    BasicObject* const owner = control->owner;
    const TDImpPtr type = ObjGetTDR(control);
    void* const value = owner && type ? owner->DataPtr(control, 0) : nullptr;
    if (!value) return call.Fail(kErrNotServed);
    const void* const before = owner->DataPtr(control, 1);
    const QXLocalValue empty(type);
    if (const MgErr err = type.CopyData(before ? before : empty.data, value)) return call.Fail(err);
    return kReplyValueChanged | oDisplayVal(control, nullptr, value, 0);
}

// The data | copying, moving or both; otherwise as the control says.
static uint32_t StartDragOf(DDO* control, MethodCall& call) {
    const auto given = [&](int32_t i) { return i < call.count ? call.parameters[i] : PropEntry(); };
    const PropEntry data = given(1);
    if (!data.data || !data.type || data.type.CmpTD(TypeOfDragData(), kCmpTypedefAloneIsFine))
        return call.Fail(kErrBadArg);
    const Annex* const annex = FindAnnex(control);
    const uint32_t options = annex ? annex->annexDDOFlag : 0;
    DragOperations operations = options & Annex::kDragModeOn    ? DragOperations::kCopy
                                : options & Annex::kDragModeOff ? DragOperations::kMove
                                                                : DragOperations::kCopyOrMove;
    if (const PropEntry wanted = given(2); wanted.data && wanted.type)
        operations = DragOperations(std::clamp(QXDataPtr{wanted.type, wanted.data}.GetInt32(), 0, 2));
    return call.Fail(StartDrag(control->heap, control, *static_cast<UHandle*>(data.data), operations));
}

// What only editors have.
static MgErr FindRefusal(uint32_t id) {
    static constexpr struct {
        uint32_t first, last;
        MgErr error;
    } kRefused[] = {
        {0x3E90C00, 0x3E90C02, kErrNotWhileRunning},  // of tabs
        {0x6331C01, 0x6331C04, kErrNotWhileRunning},  // of all controls, as the next
        {0x6331C08, 0x6331C08, kErrNotServed},         {0x6331C0B, 0x6331C0B, kErrNotServed},
        {0x6331C0D, 0x6331C0D, kErrNotServed},         {0x633F400, 0x633F401, kErrNotServed},  // of knobs and slides
        {0x6327409, 0x6327409, kErrNoObjectMethod},      {0x6331C09, 0x6331C0A, kErrNoObjectMethod},
        {0x6331C10, 0x6331C10, kErrNoObjectMethod},      {0x6331C16, 0x6331C17, kErrNoObjectMethod},
        {0x24DEB000, 0x24DEB000, kErrNotWhileRunning},                                        // of tabs
        {0x5E48E400, 0x5E48E400, kErrNotServed},       {0x699BE000, 0x699BE003, kErrNotServed},  // of references
    };
    for (const auto& [first, last, error] : kRefused)
        if (id >= first && id <= last) return error;
    return kErrNotSupported;
}
uint32_t HandleControlMethod(BasicObject* control, MethodCall& call) {
    enum Id : uint32_t { kReinitialize = 0x6331C00, kStartDrag = 0x6331C0E };
    switch (call.id) {
        case kReinitialize:
            return Reinitialize(static_cast<DDO*>(control), call);
        case kStartDrag:
            return StartDragOf(static_cast<DDO*>(control), call);
        case kGetImageParts:
        case kGetImage:
            return HandleImageMethod(control, call);
        default:
            return call.Fail(FindRefusal(call.id));
    }
}

// Panels have none but those that only editors have.
uint32_t HandlePanelMethod(BasicObject*, MethodCall& call) {
    constexpr uint32_t kFirst = 0x6348400, kLastUnknown = 0x6348401, kLastOfEditor = 0x634840A, kOfControls = 0x6327400;
    if (call.id == kOfControls) return call.Fail(kErrNotOfPanels);
    if (call.id < kFirst || call.id > kLastOfEditor) return call.Fail(kErrNotSupported);
    return call.Fail(call.id <= kLastUnknown ? kErrTypeNotSupported : kErrNotServed);
}
