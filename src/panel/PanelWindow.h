// The window of a VI's front panel. For the UI thread.
#pragma once
#include "mgcore/MgTypes.h"

class ObjectHeap;
class VirtualInstrument;

// Loads the panel when that has not happened, and brings its window to the front if it is to show. A panel within
// another one opens that one. False: the VI has no panel, or there is no display.
bool OpenFrontPanel(VirtualInstrument* vi, bool show);
void ClosePanel(ObjectHeap* heap);  // the heap stays loaded
