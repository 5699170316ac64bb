// What a panel tells its user about viewers and other machines: a text over its middle, until he hides it, a status
// text, and a small picture. On the UI thread.
#pragma once
#include <initializer_list>
#include <string>

#include "protocols/FPObserver.h"

enum PanelText : int32_t {  // indexes of the application's texts
    kRequestRefused = 1,
    kLostControl = 2,
    kRequestWaits = 5,
    kGotControl = 6,
    kPeerHasControl = 7,
    kForTime = 8,
    kServerKeepsControl = 9,
    kServerHasControl = 10,
    kPeerMayNotControl = 11,
    kPeerWaits = 12,
    kPeerKeepsControlFor = 13,
    kPeerTookControl = 14,
    kTakenBackFrom = 15,
    kControlFor = 16,
    kControlWithoutLimit = 17,
    kTimeIsOver = 18,
    kFirstUnit = 19,
    kConnectionEnded = 30,
    kPeerEnded = 31,
    kPeerWasTooSlow = 32,
    kPeerHasClosed = 33,
    kPeerIsClosed = 34,
    kPeerClosedPanel = 35,
    kOnlyOnServer = 46,
    kTargetHasGone = 47,
};
std::string PanelNotice(PanelText text, std::initializer_list<std::string> arguments = {});
std::string DurationText(uint32_t seconds);  // "1 day 2 hours 5 seconds"

void SetAlertString(VirtualInstrument& vi, const std::string& text);  // an empty text takes the notice away
void ShowPanelAlert(VirtualInstrument& vi, bool on);                  // shows the last notice again, or hides it
// Any click hides it; true when the click was on the notice.
bool HidePanelNotice(VirtualInstrument* vi, Point click);
void ShowControlTimeLeft(VirtualInstrument& vi);
// Finds the picture in the lower right corner of a panel. False, and an empty place: the panel has none.
bool GetOverlayImage(ObjectHeap* heap, Rect* place, int32_t* image);
std::string GetRemotePanelStatusText(const ObjectHeap* heap);  // tells who views the panel, and who operates it
bool IsOnPanelStatus(ObjectHeap* heap, Point where);           // whether that text is there
void RedrawAfterRemoteChange(VirtualInstrument& vi);           // redraws the panel's title and buttons
