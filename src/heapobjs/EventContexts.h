// Events are handled inside of others: a click may open a dialog, which handles clicks of its own. Each has a path of
// its own, which leads from the panel's root to what the event is for. For the UI thread.
#pragma once
#include "heapobjs/Actions.h"

class NewDoEventContext {  // the current one, until the scope ends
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
DoitStep CurrentDoEventContext();              // its first step; false when no event is being handled
int32_t DoEventContextSlotsLeft(DoitStep at);  // from this step on

// Within a transaction, requests to the same VI are refused, unless whoever is at work there allows them: then they are
// part of it. 1: it is for the caller to end that.
uint32_t SuppressTransactions(VirtualInstrument* vi);
uint32_t EndSuppressTransactions(VirtualInstrument* vi);

// These change objects without anything for undo.
void MoveObjByOffset(BasicObject* object, Point offset);
void SizeObjInOperation(BasicObject* object, const Rect* r, int32_t changedPart);
void DrawHeapInOperation(ObjectHeap* heap);
void DrawObjectNow(BasicObject* object, void* data, int32_t mode);
// Shows a value at once, whatever else waits to be drawn. What the object's DisplayVal answers.
uint32_t DisplayObjNow(BasicObject* object, const void* old, const void* value, int32_t form);
