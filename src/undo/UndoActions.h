// Names requests for undo, and tells whether they can be undone. For the UI thread.
#pragma once
#include <iosfwd>  // for std::string

#include "heapobjs/Actions.h"

// heap: null for a request to the VI itself.
int32_t UndoItem(VirtualInstrument* vi, ObjectHeap* heap, DoitStep path, uint32_t action, const ActionRecord* record);
std::string NameOfUndoAction(int32_t undoAction);  // for the menu
