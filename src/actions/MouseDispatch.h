// What the mouse does on a panel. For the UI thread.
#pragma once
#include "heapobjs/Actions.h"

// Asks the panel's objects which action an event of the mouse calls for, and has it done. *event is as before in the
// end. The action. eventsOnly: the program is told, and nothing else happens.
uint32_t DoMouse(WEvent* event, ObjectHeap* heap, bool eventsOnly);
