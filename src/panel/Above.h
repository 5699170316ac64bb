// What the windows of panels ask of those who show them on other machines, or call their VIs. For the UI thread.
#pragma once
#include "qxrt/Windows.h"

class ObjectHeap;
class VirtualInstrument;

void DrawPanelNotice(ObjectHeap* heap, const Rect& outdated);  // over the panel, when there is something to say
bool HasPanelNotice(const ObjectHeap* heap);
// A call shows the panel of what it calls. True: to somebody elsewhere, who operates the caller's, until it is hidden.
bool ShowPanelToViewer(VirtualInstrument& vi);
void ShowWhatRunsOnTarget(VirtualInstrument& vi);  // if its program runs on a real-time target: its panel has opened
void HidePanelFromViewers(VirtualInstrument& vi);
bool MayClosePanelForViewers(VirtualInstrument& vi);  // asks the user when there are some; false: it stays open
void ViewersEventIsHandled(const ObjectHeap* panel);  // which may be gone; see panel/PanelLocks.h
// True: the click was for the notice, or the user can't operate the panel, since somebody elsewhere does.
bool ClickOnViewedPanel(ObjectHeap* heap, Point where);
// The user holds this button of a program elsewhere; 0: none any more.
MgErr FPSendSetTrackingObj(const VirtualInstrument& vi, uint32_t uid);
void EndCallOfHost(const VirtualInstrument& vi);        // the user has closed its window: nobody else could end it
void TellDebuggerOfPanel(const VirtualInstrument& vi);  // elsewhere: it opens here
