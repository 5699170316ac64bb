// The paths of events. Events are handled inside of others: a click may open a dialog, which handles clicks of its own.
// So each event has its own path, from the panel's root to the object that the event is for. For the UI thread.
#pragma once
#include "heapobjs/Actions.h"

class NewDoEventContext {  // makes a new path the current one, until the scope ends
public:
    NewDoEventContext();
    ~NewDoEventContext();
    NewDoEventContext(const NewDoEventContext&) = delete;
    NewDoEventContext& operator=(const NewDoEventContext&) = delete;
    DoitStep First() { return m_path.First(); }

private:
    DoitPath m_path;
    DoitPath* const m_previous;
};
// Answers the first position of the current path; false when no event is being handled.
DoitStep CurrentDoEventContext();
int32_t DoEventContextSlotsLeft(DoitStep at);  // the number of steps that fit in from this position on

// Lets further requests to the VI join its current transaction, which would refuse them otherwise. 1: the caller must
// call EndSuppressTransactions.
uint32_t SuppressTransactions(VirtualInstrument* vi);
uint32_t EndSuppressTransactions(VirtualInstrument* vi);

// Functions that change objects without recording it for undo.
void MoveObjByOffset(BasicObject* object, Point offset);
void SizeObjInOperation(BasicObject* object, const Rect* r, int32_t changedPart);
void DrawHeapInOperation(ObjectHeap* heap);
void DrawObjectNow(BasicObject* object, void* data, int32_t mode);
// Shows a value at once, ahead of pending updates. Answers the reply of the object's DisplayVal.
uint32_t DisplayObjNow(BasicObject* object, const void* old, const void* value, int32_t form);
