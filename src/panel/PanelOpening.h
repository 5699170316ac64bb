// The windows of front panels open and close here. For the UI thread.
#pragma once
#include "qxrt/Windows.h"

class ObjectHeap;
class VirtualInstrument;

struct PanelOpenOptions {
    bool show = true;             // and in front of the others; else it stays hidden, or where it is
    bool openWindow = true;       // else the panel is only loaded, and a window that it has may come to the front
    WindHandle window = nullptr;  // to be used for it; null for a new one
    uint64_t hostWords[2] = {};   // the X window of a host that it is to live in, and what the host is told without one
};
// Loads the panel when that has not happened, and opens its window. A panel within another one opens that one. False:
// the VI has no panel, or there is no display. A master stays in memory as long as the panel of a clone is open.
bool OpenFrontPanel(VirtualInstrument* vi, const PanelOpenOptions& options);
inline bool OpenFrontPanel(VirtualInstrument* vi, bool show) {
    PanelOpenOptions options;
    options.show = show;
    return OpenFrontPanel(vi, options);
}
// For callers that have a pointer from earlier: false when the VI has gone. One that nobody needs goes when it fails.
bool OpenFrontPanelHeld(VirtualInstrument* vi, bool show);
ObjectHeap* GetFPHeap(VirtualInstrument& vi);  // loaded when it isn't in memory; null when that fails

void ClosePanel(ObjectHeap* heap);            // the heap stays loaded
void TellObjectsOfClosing(ObjectHeap* heap);  // or that the panel leaves the control that shows it
void PanelWindowIsGone(ObjectHeap* heap);     // for the window's procedure, whoever has destroyed it
// The next window opens where the present one is. isFirst: that is where the desktop has put it, which may be a little
// beside the place that was asked for; the next one asks for the same place, or they would wander.
void KeepPanelPosition(ObjectHeap* heap, bool isFirst = false);

// The next place for a window, a step further right and down than the last one. restart: the first place again when no
// panel is open.
Rect StaggerWindowRect(bool restart);
void PinRectToScreen(uint32_t style, Rect* r);  // moves it when its first corner can't be reached

MgErr SetVITitle(VirtualInstrument& vi, ConstPStr title, bool* changed = nullptr);  // null: the VI's name

// A panel's place in the window that shows it.
Rect HeapWindowRect(ObjectHeap* heap);
void InvalidateHeap(ObjectHeap* heap);
void ClipToHeap(ObjectHeap* heap, WClipSave* clip);  // until WRestoreClip
bool PointInHeap(ObjectHeap* heap, Point point);
