// Handles the mouse on panels. For the UI thread.
#pragma once
#include "heapobjs/Actions.h"

// Asks the panel's objects for the action that an event of the mouse means, carries it out, and answers it. *event is
// unchanged in the end. eventsOnly: only raises events for the program.
uint32_t DoMouse(WEvent* event, ObjectHeap* heap, bool eventsOnly);
