// What the window of a front panel does with its events. For the UI thread.
#pragma once
#include "qxrt/Windows.h"

// Of windows that show an ObjectHeap. What may not go on while a program handles an event of the panel waits, and comes
// in its order. 0: the event was for nobody, or waits.
int32_t PanelWindowProc(WEvent* event, uint64_t heap, Wind_t* window);
