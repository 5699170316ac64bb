// What undo calls a request, and whether it can be undone. For the UI thread.
#pragma once
#include "heapobjs/Actions.h"

int32_t UndoItem(VirtualInstrument* vi, ObjectHeap* heap, DoitStep path, uint32_t action, const ActionRecord* record);
