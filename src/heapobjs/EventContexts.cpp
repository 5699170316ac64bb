/*
 * Keeps a stack of event paths through one pointer, gCurrentPath, and runs calls to objects inside
 * an ObjOperationScope. Each NewDoEventContext holds its path and the pointer to the one before,
 * so contexts must end in the reverse order of their making. Suppressing transactions is a flag on
 * the VI, not a count.
 */
#include "heapobjs/EventContexts.h"

#include "heapobjs/CoordSystems.h"
#include "heapobjs/OHExtension.h"
#include "undo/Transactions.h"
#include "vi/VI.h"

static DoitPath* gCurrentPath;

NewDoEventContext::NewDoEventContext() : m_previous(std::exchange(gCurrentPath, &m_path)) {}
NewDoEventContext::~NewDoEventContext() {
    gCurrentPath = m_previous;
}
DoitStep CurrentDoEventContext() {
    return {gCurrentPath, 0};
}
int32_t DoEventContextSlotsLeft(DoitStep at) {
    // The step at this position counts too: at index 0 the answer is kMostDoitSteps.
    return at ? kMostDoitSteps - at.index : 0;
}

uint32_t SuppressTransactions(VirtualInstrument* vi) {
    // An inner caller gets 0 and must leave the flag alone, so that the outermost one ends the
    // suppression.
    if (vi->flags7 & vi7SuppressTransactions) return 0;
    if (!(vi->flags3 & vi3InTransaction) && !(vi->flags7 & vi7ObjOperation))
        DbgMsg(kDAbort) << "cannot suppress transaction";
    vi->flags7 |= vi7SuppressTransactions;
    return 1;
}
uint32_t EndSuppressTransactions(VirtualInstrument* vi) {
    if (!(vi->flags7 & vi7SuppressTransactions)) return 0;
    vi->flags7 &= ~vi7SuppressTransactions;
    return 1;
}

void MoveObjByOffset(BasicObject* object, Point offset) {
    ObjOperationScope operation(object->heap);
    object->OffsetBy(offset);
}
void SizeObjInOperation(BasicObject* object, const Rect* r, int32_t changedPart) {
    ObjOperationScope operation(object->heap);
    object->Size(r, changedPart);
}
void DrawHeapInOperation(ObjectHeap* heap) {
    constexpr int32_t kDrawAll = 4;
    const OHExtension* extension = HeapExtension(heap);
    if (extension && extension->root) DrawObjectNow(extension->root, nullptr, kDrawAll);
}
void DrawObjectNow(BasicObject* object, void* data, int32_t mode) {
    ObjOperationScope operation(object->heap);
    object->Draw(data, mode);
}

uint32_t DisplayObjNow(BasicObject* object, const void* old, const void* value, int32_t form) {
    ObjOperationScope operation(object->heap);
    ObjCoordSystemScope port(object);
    return object->DisplayVal(old, value, form);
}
