// Keys for the window of a panel: programs, menus, external code and the panel's controls are asked in this order. For
// the UI thread.
#pragma once
#include "qxrt/KeyboardHook.h"

class ObjectHeap;

int32_t HandleWindowKey(WEvent* event, ObjectHeap* heap);  // 0: nobody wanted the key, or a program is being asked
