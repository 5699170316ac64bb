// Moving objects of a panel with the mouse. For the UI thread.
#pragma once
#include "heapobjs/Actions.h"

uint32_t GrabObjects(ObjectHeap* heap, DoitStep path, ActionRecord& record);
