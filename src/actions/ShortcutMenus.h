// The menus that a click with the right button opens on a panel. For the UI thread.
#pragma once
#include "heapobjs/Actions.h"

uint32_t ShowShortcutMenu(ObjectHeap* heap, DoitStep path, ActionRecord& record);
