// What is done to a panel between the begin and the end of a transaction is undone together. For the UI thread.
#pragma once
#include <iosfwd>  // names std::string

#include "heapobjs/ObjectHeap.h"

// Undo actions: what a transaction is called in the menu. See UndoActions.h.
constexpr int32_t kNoUndoRecord = 2, kPurgesUndo = 106;

enum TransactionMode : int32_t { kSingle = 0, kFirstOfGroup = 1, kOneMoreOfGroup = 2 };  // groups are undone as one
MgErr BeginTransaction(VirtualInstrument* vi, int32_t undoAction, ConstPStr name, int32_t mode);
uint32_t EndTransaction(VirtualInstrument* vi);  // 1: it was empty, and is gone; or undo has been purged
// The user has changed something in a panel whose program runs: what that changes in answer is undone by itself. While
// the mouse is being followed nothing happens.
void BeginFollowUpTransaction(ObjectHeap* panel);
void EndMetaTransaction(VirtualInstrument* vi);  // the group
void AbortTransaction(VirtualInstrument* vi);    // undoes it
void PurgeUndo(VirtualInstrument* vi);           // and of what it calls
void ForgetUndo(const ObjectHeap* panel);        // which goes
bool VIUndoEnabled(const VirtualInstrument* vi);

int32_t CurTransactionKind(const VirtualInstrument* vi);  // its undo action; 0: none is open
bool CurTransactionHasChanges(const VirtualInstrument* vi);
bool CurTransactionIsOfGroup(const VirtualInstrument* vi);
void SetCurTransactionName(VirtualInstrument* vi, ConstPStr name);  // an empty one changes nothing

// For the menu: what the next step is called. False: there is nothing to undo or redo.
bool GetUndoItemName(const VirtualInstrument* vi, std::string* name);
bool GetRedoItemName(const VirtualInstrument* vi, std::string* name);
enum UndoMode : int32_t { kUndo = 0, kRedo = 1 };
MgErr UndoRedo(VirtualInstrument* vi, UndoMode mode);  // 1: there is nothing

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
