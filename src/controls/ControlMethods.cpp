// What programs have controls do, beyond reading and writing their properties.
#include <algorithm>

#include "actions/DragManager.h"
#include "controls/ObjectImages.h"
#include "events/EventRecords.h"
#include "heapobjs/Annex.h"
#include "heapobjs/DDO.h"
#include "heapobjs/OHExtension.h"
#include "heapobjs/ObjWatcher.h"
#include "heapobjs/ObjectDrawing.h"
#include "heapobjs/ObjectProperties.h"
#include "heapobjs/ObjectQueries.h"
#include "panel/KeyFocus.h"
#include "qxrt/Errors.h"
#include "tdcore/QXDataPtr.h"
#include "tdcore/TDImp.h"

// Gives the control its default value again. The program gets it without an event.
static uint32_t Reinitialize(DDO* control, MethodCall& call) {
    if (FindOwningCollection(control)) return call.Fail(kErrInCollection);
    BasicObject* const owner = control->owner;
    const TDImpPtr type = ObjGetTDR(control);
    void* const value = owner && type ? owner->DataPtr(control, kDataWritten) : nullptr;
    if (!value) return call.Fail(kErrNotServed);
    const void* const before = owner->DataPtr(control, kDataDefault);
    const QXLocalValue empty(type);
    if (const MgErr err = type.CopyData(before ? before : empty.data, value)) return call.Fail(err);
    return kReplyValueChanged | oDisplayVal(control, nullptr, value, 0);
}

// Parameters: the data | 0 copies or moves it as the user's keys say, 1 copies, 2 moves. Without the second the control
// decides.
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

// Ends the user's edit in the control, or in one of its parts, as a cell.
static uint32_t EndEdit(DDO* control, MethodCall&) {
    const BasicObject* const focus = HeapExtension(control->heap)->keyFocus;
    if (focus && (focus == control || IsOwnerOf(control, focus))) FinishKeyFocusEdit(control->heap);
    return 0;
}

static constexpr MethodRow kRows[] = {
    {0x6331C00, By<Reinitialize>},
    {0x6331C01, 0x6331C04, RefuseCall<kErrNotWhileRunning>},
    {0x6331C05, By<ImageMethod, false>},
    {0x6331C06, 0x6331C07, RefuseCall<kErrNotSupported>},
    {0x6331C08, RefuseCall<kErrNotServed>},
    {0x6331C0B, RefuseCall<kErrNotServed>},
    {0x6331C0C, By<ImageMethod, true>},
    {0x6331C0D, RefuseCall<kErrNotServed>},
    {0x6331C0E, By<StartDragOf>},
    {0x6331C0F, RefuseCall<kErrNotSupported>},
    {0x6331C11, 0x6331C13, RefuseCall<kErrNotSupported>},
    {0x6331C14, By<EndEdit>, kMethodForViewers},
    {0x6331C15, RefuseCall<kErrNotSupported>},
};
static const MethodRows gMethods(kControlRefClass, kRows);
