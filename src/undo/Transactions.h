// Everything that happens to a panel between the begin and the end of a transaction is undone together. For the UI
// thread.
#pragma once
#include <iosfwd>  // for std::string

#include "heapobjs/ObjectHeap.h"

// Undo actions name a transaction in the menu. See UndoActions.h.
constexpr int32_t kNoUndoRecord = 2, kPurgesUndo = 106;

enum TransactionMode : int32_t { kSingle = 0, kFirstOfGroup = 1, kOneMoreOfGroup = 2 };  // a group is undone as a whole
MgErr BeginTransaction(VirtualInstrument* vi, int32_t undoAction, ConstPStr name, int32_t mode);
uint32_t EndTransaction(VirtualInstrument* vi);  // 1: the transaction was empty, and is gone; or undo has been purged
// Begins a transaction for what a running program changes in answer to the user: that is undone by itself. Does nothing
// while the mouse is being followed.
void BeginFollowUpTransaction(ObjectHeap* panel);
void EndMetaTransaction(VirtualInstrument* vi);  // ends the group
void AbortTransaction(VirtualInstrument* vi);    // takes back what it has changed
void PurgeUndo(VirtualInstrument* vi);           // also for all VIs that it calls
void ForgetUndo(const ObjectHeap* panel);        // call it when the panel goes
bool VIUndoEnabled(const VirtualInstrument* vi);

int32_t CurTransactionKind(const VirtualInstrument* vi);  // its undo action; 0: no transaction is open
bool CurTransactionHasChanges(const VirtualInstrument* vi);
bool CurTransactionIsOfGroup(const VirtualInstrument* vi);
void SetCurTransactionName(VirtualInstrument* vi, ConstPStr name);  // an empty name changes nothing

// The name of the next step, for the menu. False: there is nothing to undo or redo.
bool GetUndoItemName(const VirtualInstrument* vi, std::string* name);
bool GetRedoItemName(const VirtualInstrument* vi, std::string* name);
enum UndoMode : int32_t { kUndo = 0, kRedo = 1 };
MgErr UndoRedo(VirtualInstrument* vi, UndoMode mode);  // kErrBadArg: there is nothing to undo or redo

// Within an operation objects may be made, resized and disposed of without undo. 1: the caller has to end the
// operation; 0: an outer one was open already.
uint32_t VIBeginObjOperation(VirtualInstrument* vi);
void VIEndObjOperation(VirtualInstrument* vi);

// An operation as long as a scope, in which the panel may go.
class ObjOperationScope {
public:
    explicit ObjOperationScope(ObjectHeap* heap);  // does nothing for null, or a heap without a VI
    ~ObjOperationScope() { End(); }
    ObjOperationScope(const ObjOperationScope&) = delete;
    ObjOperationScope& operator=(const ObjOperationScope&) = delete;
    void End();

private:
    HeapWatcher m_watcher;
    bool m_began;
};
