// There is no undo yet: nothing is recorded, and nothing can be taken back.
#include "events/PanelEvents.h"
#include "heapobjs/FPDCO.h"
#include "undo/Backups.h"
#include "undo/Transactions.h"
#include "undo/UndoActions.h"
#include "vi/FPDCODataInterface.h"

MgErr BeginTransaction(VirtualInstrument*, int32_t, ConstPStr, int32_t) {
    return kErrNone;
}
uint32_t EndTransaction(VirtualInstrument*) {
    return 1;
}
MgErr BeginFollowUpTransaction(VirtualInstrument*, int32_t) {
    return kErrNone;
}
void AbortTransaction(VirtualInstrument*) {}
void PurgeUndo(VirtualInstrument*) {}
bool CurTransactionHasChanges(const VirtualInstrument*) {
    return false;
}
// Only what the program is to be told of the change is kept: the value before it.
MgErr BkUpDSObject(ObjectHeap*, BasicObject* object, int32_t data, int32_t) {
    while (object && ObjClassId(object) != kFPDCOClass) object = object->owner;
    auto* const controller = static_cast<FPDCO*>(object);
    if (data || !controller || !controller->ddo || !controller->data) return kErrNone;
    if (!FPHeapHasEventHandling(controller->heap) || !IsValueChangeRegistered(controller->ddo)) return kErrNone;
    const MgErr err = controller->data->old.CopyFrom(controller->data->operate);
    controller->data->hasOld = !err;
    return err;
}
int32_t UndoItem(VirtualInstrument*, ObjectHeap*, DoitStep, uint32_t, const ActionRecord*) {
    return kNoUndoRecord;
}
