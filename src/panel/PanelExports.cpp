/*
 * Lets callers that hold just a reference number measure, resize and classify an object on a front
 * panel. The three entry points that do so check their output pointers first, then run on the UI
 * thread, where PanelObjectOf looks the object up anew. A reference that leads to no panel object
 * gives kErrNotSupported.
 */
#include <algorithm>
#include <climits>
#include <utility>

#include "QXManager/Rectangles.h"
#include "events/Above.h"
#include "execsys/UIThreadCall.h"
#include "heapobjs/EventContexts.h"
#include "heapobjs/FindPart.h"
#include "heapobjs/GrowRecord.h"
#include "heapobjs/OHExtension.h"
#include "heapobjs/ObjectState.h"
#include "heapobjs/Part.h"
#include "heapobjs/SystemControls.h"
#include "qxrt/Controls.h"
#include "undo/Transactions.h"
#include "vi/VI.h"

static BasicObject* PanelObjectOf(uint32_t ref) {  // null when the reference isn't valid any more
    VirtualInstrument* vi = nullptr;
    uint32_t uid = 0;
    // vi is used only after the lookup has succeeded with a uid other than 0; otherwise heap is
    // null, and so is the result.
    ObjectHeap* const heap = FindPanelObject(ref, &vi, &uid) && uid ? vi->GetFPHeap() : nullptr;
    BasicObject* const object = heap ? HeapUIDToObj(heap, uid) : nullptr;
    return object && heap->kind == kPanelHeap ? object : nullptr;
}
static Rect BodyOf(BasicObject* object) {
    Rect r;
    object->GetRect(&r, 2);
    return r;
}

MgErr GetObjSizeFromRef(uint32_t control, int32_t* width, int32_t* height) {
    if (!width || !height) return kErrBadArg;
    return CallOnUIThread([=]() -> MgErr {
        BasicObject* const object = PanelObjectOf(control);
        if (!object) return kErrNotSupported;
        const Rect body = BodyOf(object);
        *width = RectWidth(&body);
        *height = RectHeight(&body);
        return kErrNone;
    });
}

MgErr ResizeObjFromRef(uint32_t control, int32_t* width, int32_t* height) {
    if (!width || !height) return kErrBadArg;
    return CallOnUIThread([=]() -> MgErr {
        // Both numbers are changes in size, on the way in and out, not sizes. They become 0 at
        // once, so the caller sees no growth after an early return.
        const int32_t wantedHeight = std::exchange(*height, 0), wantedWidth = std::exchange(*width, 0);
        BasicObject* const object = PanelObjectOf(control);
        if (!object) return kErrNotSupported;
        GrowRecord grow = {};
        grow.growPart = object;
        grow.handle = -1;
        object->PrepareGrow(0, grow);
        grow.deltas = {0, 0, Pinned(wantedHeight), Pinned(wantedWidth)};
        Rect r = BodyOf(object);
        if (DEmptyRect(&r)) grow.growable = 0;
        SizeObjectRect(&r, r, grow, 0);
        // The deltas are read back because they, not the numbers asked for, are reported: if 40
        // was asked and deltas.right holds 25 here, the caller gets 25.
        const Rect granted = grow.deltas;
        // Without a change no operation is opened, and the call succeeds with 0 and 0.
        if (granted.bottom || granted.right) {
            ObjOperationScope operation(object->heap);
            if (GrowObject(object, r) & kReplyFailed) return kErrNoMemory;
        }
        *width = granted.right;
        *height = granted.bottom;
        return kErrNone;
    });
}

MgErr IsDialogControlFromRef(uint32_t control, int32_t* kind) {
    if (!kind) return kErrBadArg;
    return CallOnUIThread([=]() -> MgErr {
        const BasicObject* const object = PanelObjectOf(control);
        if (!object) return kErrNotSupported;
        *kind = SystemControlKind(object);
        return kErrNone;
    });
}

void ChangeCurrentScaleToFitVI(const uint32_t*) {}
void ScaleToFitWindowClosed(const uint8_t*) {}
MgErr CreateAndBindCtl() {
    return kErrNotSupported;
}
int32_t OpenShowObj(uint64_t, uint64_t, uint64_t, uint64_t) {
    return 0;
}
