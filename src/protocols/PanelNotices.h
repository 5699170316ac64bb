// What a panel says about those who see it on other machines: a text over its middle, until it is hidden, and the items
// of its menu. On the UI thread.
#pragma once
#include <initializer_list>
#include <string>

#include "protocols/FPObserver.h"

enum PanelText : int32_t {  // in the application's texts; see there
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
    kOnlyViews = 37,
    kOnlyOnServer = 46,
    kTargetHasGone = 47,
};
std::string PanelNotice(PanelText text, std::initializer_list<std::string> arguments = {});
std::string DurationText(uint32_t seconds);  // "1 day 2 hours 5 seconds"

void SetAlertString(VirtualInstrument& vi, const std::string& text);  // empty: none any more
void ShowPanelAlert(VirtualInstrument& vi, bool on);                  // the last one once more
bool HidePanelNotice(VirtualInstrument* vi, Point click);             // any click does; whether it was on the notice
void ShowControlTimeLeft(VirtualInstrument& vi);
// A picture in the lower right corner marks some panels. False, and an empty place: not this one.
bool GetOverlayImage(ObjectHeap* heap, Rect* place, int32_t* image);
std::string GetRemotePanelStatusText(const ObjectHeap* heap);  // who sees it, and who operates it
void RedrawAfterRemoteChange(VirtualInstrument& vi);           // its title and its buttons
