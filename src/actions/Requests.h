// Requests: whatever the user, a program or the engine changes on a panel goes through here. A request has an action,
// the path to the object that is to take it, and what goes with it. Around it the VI is in a transaction, which undo
// can take back as a whole. For the UI thread.
#pragma once
#include "heapobjs/Actions.h"

struct VIActionRecord {                             // of actions on the VI itself
    Path stringsFile = nullptr, logFile = nullptr;  // of kImportStringsAction
    uint32_t options = 0;
    MgErr err = 0;
};

// Reply bits that end a request: see ObjReply.
struct PanelRequest {
    VirtualInstrument* vi = nullptr;  // or null: the heap's
    ObjectHeap* heap = nullptr;       // null: for the VI itself
    DoitStep path;                    // of no path: the panel as a whole
    uint32_t action = 0;
    ActionRecord* record = nullptr;      // with a heap
    VIActionRecord* viRecord = nullptr;  // without one
    bool undo = false;
    ConstPStr name = nullptr;  // of the transaction, in the menu; null for none
    int32_t mode = 0;          // 1: the first of several that are undone together; 2: one more of them
};
// What the object answered. kReplyFailed: nothing has changed. *changed, which may be null: whether there is anything
// to undo.
uint32_t DoTransaction(const PanelRequest& request, uint32_t* changed = nullptr);

uint32_t HeapDoit(ObjectHeap* heap, DoitStep path, uint32_t action, ActionRecord& record);  // without undo
uint32_t HeapDoitEx(ObjectHeap* heap, DoitStep path, uint32_t action, ActionRecord& record, ConstPStr name = nullptr);
// The same, or a part of the request that the VI is at work on.
uint32_t HeapDoitWithin(ObjectHeap* heap, DoitStep path, uint32_t action, ActionRecord& record);
uint32_t VIDoit(VirtualInstrument* vi, uint32_t action, VIActionRecord& record);

// The innermost heap on the path, and the control or subpanel in it that the path leads to; null for the panel itself.
void DoitRecFindHeapAndObject(ObjectHeap* heap, DoitStep path, ObjectHeap** outHeap, BasicObject** outObject);
