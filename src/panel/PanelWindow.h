// What the window of a front panel does with its events. For the UI thread.
#pragma once
#include "qxrt/Windows.h"

int32_t HandlePanelEvent(WEvent* event, uint64_t heap, Wind_t* window);  // of windows that show an ObjectHeap
