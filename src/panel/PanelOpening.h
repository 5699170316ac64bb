// The windows of front panels open and close here. For the UI thread.
#pragma once
#include "qxrt/Windows.h"

class ObjectHeap;
class VirtualInstrument;

struct PanelOpenOptions {
    bool show = true;             // and in front of the others; else it stays hidden, or where it is
    bool openWindow = true;       // else the panel is only loaded, and a window that it has may come to the front
    int32_t screen = 0;           // that it is to open on
    bool tellsIfNested = false;   // the user asked for a panel that shows itself within another one
    WindHandle window = nullptr;  // to be used for it; null for a new one
};
// Loads the panel when that has not happened, and opens its window. A panel within another one opens that one. False:
// the VI has no panel, or there is no display.
bool OpenFrontPanel(VirtualInstrument* vi, const PanelOpenOptions& options);
inline bool OpenFrontPanel(VirtualInstrument* vi, bool show) {
    PanelOpenOptions options;
    options.show = show;
    return OpenFrontPanel(vi, options);
}
void ClosePanel(ObjectHeap* heap);  // the heap stays loaded
