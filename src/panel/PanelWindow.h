// What the window of a front panel does with its events. For the UI thread.
#pragma once
#include "qxrt/Windows.h"

// The procedure of all windows that show an ObjectHeap. Input that mustn't be handled while a program handles an event
// of the panel waits, and comes in its order. 0: nobody wanted the event, or it waits.
int32_t PanelWindowProc(WEvent* event, uint64_t heap, Wind_t* window);
