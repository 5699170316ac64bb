// What is done to a panel between the begin and the end of a transaction is undone together. For the UI thread.
#pragma once
#include "objheap/objheap.h"
#include "vi/VIFlags.h"

constexpr VIFlags3 vi3InTransaction = MakeVIFlags3(0x200);
constexpr VIFlags3 vi3AbortTransaction = MakeVIFlags3(0x8000000);       // it is to be undone when the action ends
constexpr VIFlags7 vi7ObjOperation = MakeVIFlags7(0x4);                 // its panel changes without undo
constexpr VIFlags7 vi7PurgeUndo = MakeVIFlags7(0x40);                   // when the transaction ends
constexpr VIFlags7 vi7SuppressTransactions = MakeVIFlags7(0x80000000);  // requests are part of the open one

constexpr int32_t kNoUndoRecord = 2, kPurgesUndo = 106;  // undo actions

MgErr BeginTransaction(VirtualInstrument* vi, int32_t undoAction, ConstPStr name, int32_t mode);
uint32_t EndTransaction(VirtualInstrument* vi);  // 1: it was empty, and is gone
MgErr BeginFollowUpTransaction(VirtualInstrument* vi, int32_t undoAction);
void AbortTransaction(VirtualInstrument* vi);  // undoes it
void PurgeUndo(VirtualInstrument* vi);
bool CurTransactionHasChanges(const VirtualInstrument* vi);

// Objects may be made, resized and disposed of within an operation, of which undo knows nothing. 1: the caller has to
// end it; 0: it was within one already.
uint32_t VIBeginObjOperation(VirtualInstrument* vi);
void VIEndObjOperation(VirtualInstrument* vi);

// For the length of a scope, in which the panel may go.
class ObjOperationScope {
public:
    explicit ObjOperationScope(ObjectHeap* heap);  // null, or a heap without a VI: nothing happens
    ~ObjOperationScope() { End(); }
    ObjOperationScope(const ObjOperationScope&) = delete;
    ObjOperationScope& operator=(const ObjOperationScope&) = delete;
    void End();

private:
    HeapWatcher m_watcher;
    bool m_began;
};
