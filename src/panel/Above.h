// What the windows of panels ask of those who show them on other machines. For the UI thread.
#pragma once
#include "qxrt/Windows.h"

class ObjectHeap;
class VirtualInstrument;

void DrawPanelNotice(ObjectHeap* heap, const Rect& outdated);  // over the panel, when there is something to say
// A call shows the panel of what it calls. True: to somebody elsewhere, who operates the caller's, until it is hidden.
bool ShowPanelToViewer(VirtualInstrument& vi);
void HidePanelFromViewers(VirtualInstrument& vi);
bool MayClosePanelForViewers(VirtualInstrument& vi);  // asks the user when there are some; false: it stays open
void ViewersEventIsHandled(const ObjectHeap* panel);  // which may be gone; see panel/PanelLocks.h
// The user has clicked on a panel that he can't operate, since somebody elsewhere does.
void ClickOnPanelControlledElsewhere(ObjectHeap* heap, Point where);
