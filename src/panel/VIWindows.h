// The windows of VIs. A window that shows a panel has its heap as reference value. For the UI thread, unless a line
// says otherwise.
#pragma once
#include <string>

#include "qxrt/Windows.h"

class LinkObj;
class ObjectHeap;
class VirtualInstrument;

ObjectHeap* HeapFromWindow(WindHandle window);  // null: it shows none, or that has gone

// While a program needs the panel as it is, input to it waits; it comes in its order after as many ends as there were
// begins. Any thread. The end answers how many are left.
void DeferPanelEvents(VirtualInstrument* vi);
uint32_t EndDeferPanelEvents(VirtualInstrument* vi);

// What stands above the panel: the VI's title, or else its name, at most 255 bytes.
std::string BuildVIWindowTitle(const VirtualInstrument& vi);
void UpdateVIWindowTitle(VirtualInstrument* vi);
void RequestVIWindowTitleUpdate(VirtualInstrument* vi);  // soon; any thread

// The user has clicked the close box. A program that waits in the panel is asked for first: true when nothing is left
// that keeps it open.
bool StopForClosing(ObjectHeap* heap);
// The panel closes. Its VI leaves memory, when nobody needs it.
void ClosePanelFromCloseBox(ObjectHeap* heap);

bool VIPanelHasKeyFocus(const VirtualInstrument* vi);
bool CompareVIsByName(const VirtualInstrument* a, const VirtualInstrument* b);  // whether a comes first
// The application context for which a menu command is: of the panel; without one of the frontmost VI that users see; 0
// when there is none.
uint64_t GetCommandContext(ObjectHeap* heap, WindHandle window);
uint64_t VILinkObjectContext(const LinkObj* object);  // 0 for what is no VI's

// From whose menu the user opened something last. Any thread may ask.
struct MenuLaunchVI {
    std::string name;  // qualified; empty for none
    uint64_t context = 0;
};
void RememberMenuLaunchVI(const ObjectHeap* heap);  // null: none
MenuLaunchVI GetMenuLaunchVI();
