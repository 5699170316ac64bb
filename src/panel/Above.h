// What panels ask of their controls and dialogs, of the application, and of those who show them on other machines. For
// the UI thread.
#pragma once
#include <string>

#include "heapobjs/Actions.h"

class PathRef;
struct QXDataPtr;

// Controls.
void ShowPagesOfValues(ObjectHeap* panel);                          // which opens: those of tab controls
void ShowFacades(ObjectHeap* panel);                                // which has opened: of controls made of VIs
BasicObject* PageOfTabAt(BasicObject* object, Point inWindow);      // of a tab control's row of tabs; null for others
void RemovePasswords(const BasicObject* control, QXDataPtr value);  // of a copy of its value
uint32_t CutSelectedData(BasicObject* control);                     // reply bits; controls without selections keep all
MgErr CopyImageToClipboard(BasicObject* object, bool besideText);   // for other programs, also the text that is there

// A copy of the control in a type definition's file follows that from now on: the object that stands for it, or null,
// and the copy has gone.
BasicObject* FollowTypeDefinition(BasicObject* copy, const VirtualInstrument& definition);

// The name of one whose value has to be within its range before the program may run, and isn't. Empty for none.
std::string FindControlOutOfRange(const ObjectHeap* panel);

// Dialogs: panels that run as such get their keys and events first.
bool DlgDispatchKeyEvent(ObjectHeap* heap, WEvent* key);  // true: it took the key
// The user chooses where a panel is logged; 43: he doesn't. It opens over other dialogs.
MgErr ChooseFileForLog(const std::string& prompt, const std::string& name, const PathRef& folder, PathRef* chosen);
void ChooseTextStyle(ObjectHeap* heap);  // of the text that the user is editing there, else of new ones
void ShowDebugOptions();                 // the switches that developers may change
void BadMarginAlert();                   // they leave no room on the page

// Help.
void FollowContextHelp(ObjectHeap* heap, DoitStep path, Point where);  // the mouse has moved there in the window
void RefreshContextHelp(const BasicObject* object);                    // its texts have changed
void ForgetContextHelp(const ObjectHeap* heap);                        // the panel closes
// A panel, a dialog or an alert is in front now. Beside a modal dialog the help window shows only when the dialog's
// controls have descriptions, and moves where it covers nothing of it. Null: no panel is open any more.
void PlaceHelpWindowForDialog(WindHandle front);
bool VIHasOnlineHelp(VirtualInstrument& vi);  // a document that its author has named

// The application.
void NotifyWindowsChanged();  // a panel has closed: an application of its own ends with its last one. Any thread
void ChangeInstrState(VirtualInstrument& vi, uint64_t state);  // the panel, the program and the clones follow
MgErr SendDebugPrintingToTarget(uint64_t context, bool on);    // nothing happens off line
void EndCallOfHost(const VirtualInstrument& vi);  // the user has closed its window: nobody else could end it

// Panels of an application in the windows of a host: see qxrt/HostWindows.h.
struct HostedWindow {
    unsigned long xWindow = 0;  // 0: the panel has a window of its own
    bool hidesMenuBar = false, hidesToolbar = false;
};
// xWindow: the one that a program wants it to live in; for 0 the host is asked, which gets the word.
HostedWindow AttachPanelToHost(const ObjectHeap* panel, unsigned long xWindow, uint64_t word);
enum class HostedState : uint32_t { kNormal = 1, kMinimized = 2, kMaximized = 3, kClosed = 4 };
void TellHostOfWindow(const ObjectHeap* panel, HostedState state);

// Other machines.
bool VIHasRemoteFPObserver(const VirtualInstrument* vi);  // it shows a VI of another machine, and has its control

void DrawPanelNotice(ObjectHeap* heap, const Rect& outdated);  // over the panel, when there is something to say
// A call shows the panel of what it calls. True: to somebody elsewhere, who operates the caller's, until it is hidden.
bool ShowPanelToViewer(VirtualInstrument& vi);
void ShowWhatRunsOnTarget(VirtualInstrument& vi);  // if its program runs on a real-time target: its panel has opened
void HidePanelFromViewers(VirtualInstrument& vi);
// Asks the user when others see it, or he operates one of another machine; false: it stays open.
bool MayClosePanelForViewers(VirtualInstrument& vi);
void ViewersEventIsHandled(const ObjectHeap* panel);  // which may be gone; see panel/PanelLocks.h
// True: the click was for the notice, or the user can't operate the panel, since somebody elsewhere does.
bool ClickOnViewedPanel(ObjectHeap* heap, Point where);
void TellDebuggerOfPanel(const VirtualInstrument& vi);  // elsewhere: it opens here

// What programs have set there must stay. References that the engine makes by itself don't count.
bool HasReferencesToControls(const VirtualInstrument& vi);
