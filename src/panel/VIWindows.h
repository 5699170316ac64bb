// The windows of VIs. A window that shows a panel has its heap as reference value. For the UI thread, unless a line
// says otherwise.
#pragma once
#include <string>

#include "execsys/VIExecution.h"
#include "qxrt/Windows.h"

class LinkObj;
class ObjectHeap;
class VirtualInstrument;

ObjectHeap* HeapFromWindow(WindHandle window);  // null: the window shows no panel, or the panel has gone

// Makes the user's input to a panel wait, since a program needs the panel unchanged. The input comes in its order after
// as many calls of the end as of the begin, which answers how many are left. Any thread.
void DeferPanelEvents(VirtualInstrument* vi);
uint32_t EndDeferPanelEvents(VirtualInstrument* vi);

// The title of a VI's window: the VI's own title, or else its name; at most 255 bytes.
std::string BuildVIWindowTitle(const VirtualInstrument& vi);
void UpdateVIWindowTitle(VirtualInstrument* vi);
void RequestVIWindowTitleUpdate(VirtualInstrument* vi);  // updates the title soon; any thread

// True while another program waits for an answer that the user can only give in this panel.
bool OnlyPanelAnswers(ObjectHeap* heap);
// The user has clicked the close box. When a program waits in the panel, he is asked whether to stop it; true when
// nothing keeps the panel open any more.
bool StopForClosing(ObjectHeap* heap);
// Closes the panel, and its VI when nobody else needs it. A program that runs for nobody else is aborted, unless it
// knows of the closing: then it ends by itself, and can first switch off what it has switched on.
void ClosePanelFromCloseBox(ObjectHeap* heap, bool programKnows);
// What a VI shows of its program on another machine. While it shows that the program runs, it can't leave memory.
struct ShownRun {
    uint32_t state = kVIIsIdle;
    bool runsAgain = false;
    uint8_t isBusy = 0;
};
ShownRun SetShownRun(VirtualInstrument& vi, const ShownRun& run);  // answers what it has shown before
// Closes a VI whose program runs on another machine, and goes on there. If others keep the VI, it shows the state of
// that program.
void CloseViewedVILater(VirtualInstrument& vi);

bool VIPanelHasKeyFocus(const VirtualInstrument* vi);
bool CompareVIsByName(const VirtualInstrument* a, const VirtualInstrument* b);  // true when a comes first
// The application context that a menu command is for: that of the panel, or without one that of the frontmost VI that
// users see; 0 for none.
uint64_t GetCommandContext(ObjectHeap* heap, WindHandle window);
uint64_t VILinkObjectContext(const LinkObj* object);  // 0 when the object isn't a VI's

// The VI from whose menu the user has opened something last. Any thread may ask.
struct MenuLaunchVI {
    std::string name;  // the qualified name; empty for none
    uint64_t context = 0;
};
void RememberMenuLaunchVI(const ObjectHeap* heap);  // null: no VI
MenuLaunchVI GetMenuLaunchVI();
