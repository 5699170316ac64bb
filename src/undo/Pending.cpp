// There is no undo yet: nothing is recorded, and nothing can be taken back.
#include "undo/Backups.h"
#include "undo/Transactions.h"
#include "undo/UndoActions.h"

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
MgErr BkUpDSObject(ObjectHeap*, BasicObject*, int32_t, int32_t) {
    return kErrNone;
}
int32_t UndoItem(VirtualInstrument*, ObjectHeap*, DoitStep, uint32_t, const ActionRecord*) {
    return kNoUndoRecord;
}
