// Opens and closes the windows of front panels. For the UI thread.
#pragma once
#include "qxrt/Windows.h"

class ObjectHeap;
class VirtualInstrument;

struct PanelOpenOptions {
    bool show = true;             // shows the window in front of the others; otherwise it stays hidden, or where it is
    bool openWindow = true;       // false: only loads the panel; an open window may come to the front
    WindHandle window = nullptr;  // the window to use; null: a new one
    uint64_t hostWords[2] = {};   // the X window of a host for the panel; what the host is told when that is 0
};
// Loads the panel if necessary, and opens its window. For a panel in a subpanel the outer panel opens. False: the VI
// has no panel, or there is no display. A master stays in memory as long as the panel of a clone is open.
bool OpenFrontPanel(VirtualInstrument* vi, const PanelOpenOptions& options);
inline bool OpenFrontPanel(VirtualInstrument* vi, bool show) {
    PanelOpenOptions options;
    options.show = show;
    return OpenFrontPanel(vi, options);
}
// For callers with an old pointer: false when the VI has gone. A VI that nobody needs is closed when its panel can't
// open.
bool OpenFrontPanelHeld(VirtualInstrument* vi, bool show);
ObjectHeap* GetFPHeap(VirtualInstrument& vi);  // loads the panel when it isn't in memory; null when that fails

void ClosePanel(ObjectHeap* heap);            // the heap stays loaded
void TellObjectsOfClosing(ObjectHeap* heap);  // also called when the panel leaves its subpanel
void PanelWindowIsGone(ObjectHeap* heap);     // called by the window's procedure, whoever has destroyed the window
// Remembers the window's place, so that it opens there next time. isFirst: the desktop has just placed the window,
// perhaps a little beside the place that was asked for. The next window then asks for that same place again, or windows
// would wander.
void KeepPanelPosition(ObjectHeap* heap, bool isFirst = false);

// The next place for a new window, a step further right and down than the last one. restart: begins at the first place
// again when no panel is open.
Rect StaggerWindowRect(bool restart);
void PinRectToScreen(uint32_t style, Rect* r);  // moves the rectangle when its first corner can't be reached

MgErr SetVITitle(VirtualInstrument& vi, ConstPStr title, bool* changed = nullptr);  // title null: the VI's name

// A panel's place in the window that shows it.
Rect HeapWindowRect(ObjectHeap* heap);
void InvalidateHeap(ObjectHeap* heap);
void ClipToHeap(ObjectHeap* heap, WClipSave* clip);  // until WRestoreClip is called
bool PointInHeap(ObjectHeap* heap, Point point);
