// The windows of VIs. A window that shows a panel has its heap as reference value. For the UI thread, unless a line says
// otherwise.
#pragma once
#include "qxrt/Windows.h"

class ObjectHeap;
class VirtualInstrument;

ObjectHeap* HeapFromWindow(WindHandle window);  // null: it shows none, or that has gone

// While a program needs the panel as it is, input to it waits; it comes in its order after as many ends as there were
// begins. Any thread. The end answers how many are left.
void DeferPanelEvents(VirtualInstrument* vi);
uint32_t EndDeferPanelEvents(VirtualInstrument* vi);
