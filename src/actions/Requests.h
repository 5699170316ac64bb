// Requests: all changes to panels by the user, a program or the engine are made by these functions. A request has an
// action, the path to the object for it, and the action's data. The VI is in a transaction meanwhile, which can be
// undone as a whole. For the UI thread.
#pragma once
#include "heapobjs/Actions.h"

struct VIActionRecord {                             // the data for actions on the VI itself
    Path stringsFile = nullptr, logFile = nullptr;  // for kImportStringsAction
    uint32_t options = 0;
    MgErr err = 0;
};

// A request. Some reply bits end it: see ObjReply.
struct PanelRequest {
    VirtualInstrument* vi = nullptr;  // null: the heap's VI
    ObjectHeap* heap = nullptr;       // null: the request is for the VI itself
    DoitStep path;                    // false: the panel as a whole
    uint32_t action = 0;
    ActionRecord* record = nullptr;      // only with a heap
    VIActionRecord* viRecord = nullptr;  // only without a heap
    bool undo = false;
    ConstPStr name = nullptr;  // the transaction's name in the Undo menu item, or null
    int32_t mode = 0;          // 1: the first of several requests that are undone together; 2: another one of them
};
// Carries out a request, and answers the object's reply. kReplyFailed: nothing has changed. *changed: whether there is
// a change to undo; may be null.
uint32_t DoTransaction(const PanelRequest& request, uint32_t* changed = nullptr);

uint32_t HeapDoit(ObjectHeap* heap, DoitStep path, uint32_t action, ActionRecord& record);  // records nothing for undo
uint32_t HeapDoitEx(ObjectHeap* heap, DoitStep path, uint32_t action, ActionRecord& record, ConstPStr name = nullptr);
// Works as HeapDoitEx, or joins the request that the VI is handling now.
uint32_t HeapDoitWithin(ObjectHeap* heap, DoitStep path, uint32_t action, ActionRecord& record);
uint32_t VIDoit(VirtualInstrument* vi, uint32_t action, VIActionRecord& record);

// Finds the innermost heap on the path, and the last control or subpanel in it; null for the panel itself.
void DoitRecFindHeapAndObject(ObjectHeap* heap, DoitStep path, ObjectHeap** outHeap, BasicObject** outObject);
