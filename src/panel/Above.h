// What panels ask of their controls and dialogs, of the application, and of those who show them on other machines. For
// the UI thread.
#pragma once
#include <string>

#include "heapobjs/Actions.h"

class PathRef;
struct QXDataPtr;

// Controls.
// Turns tab controls to the pages of their values, when a panel opens.
void ShowPagesOfValues(ObjectHeap* panel);
void ShowFacades(ObjectHeap* panel);  // shows the panels of controls that are made of VIs
// The page whose tab lies there; null for other places.
BasicObject* PageOfTabAt(BasicObject* object, Point inWindow);
void AskForNamesAgain(ObjectHeap* panel);  // instruments may have come or gone while the panel was closed
void RemovePasswords(const BasicObject* control, QXDataPtr value);  // value: a copy of the control's value
// Reply bits; controls without selections change nothing.
uint32_t CutSelectedData(BasicObject* control);
MgErr CopyImageToClipboard(BasicObject* object);

// Makes a copy of the control in a type definition's file follow that definition. Answers the object that stands for
// the copy on the panel; null, and the copy has been disposed of, when that fails.
BasicObject* FollowTypeDefinition(BasicObject* copy, const VirtualInstrument& definition);

// Finds a control whose value must be within its range before the program may run, and isn't. Answers its name; empty
// for none.
std::string FindControlOutOfRange(const ObjectHeap* panel);

// Dialogs: panels that run as such get their keys and events first.
bool DlgDispatchKeyEvent(ObjectHeap* heap, WEvent* key);  // true: the dialog took the key
// Asks the user for the file that a panel is logged to; kErrCancelled when he cancels. The dialog opens over other
// dialogs.
MgErr ChooseFileForLog(const std::string& prompt, const std::string& name, const PathRef& folder, PathRef* chosen);
void ChooseTextStyle(ObjectHeap* heap);  // for the text that the user is editing, or else for new texts
void ShowDebugOptions();                 // shows the switches that developers may change
void BadMarginAlert();                   // tells the user that the margins leave no room on the page

// Help.
void FollowContextHelp(ObjectHeap* heap, DoitStep path, Point where);  // the mouse has moved to the path's end
void RefreshContextHelp(const BasicObject* object);                    // the object's texts have changed
void ForgetContextHelp(const ObjectHeap* heap);                        // the panel closes
// A panel, a dialog or an alert is in front now. Beside a modal dialog the help window shows only when the dialog's
// controls have descriptions, and moves where it covers nothing of it. Null: no panel is open any more.
void PlaceHelpWindowForDialog(WindHandle front);
bool VIHasOnlineHelp(VirtualInstrument& vi);  // true when the author has named a help document

// The application.
void NotifyWindowsChanged();  // a panel has closed: an application ends with its last one. Any thread
// The last one has closed, or closes now; the end tells all programs first, and then stops them.
bool ApplicationEndsWithPanels(const ObjectHeap* closing = nullptr);
void ChangeInstrState(VirtualInstrument& vi, uint64_t state);  // also updates the panel, the program and the clones
MgErr SendDebugPrintingToTarget(uint64_t context, bool on);    // does nothing off line
bool IsRunAwaited(const VirtualInstrument& vi);  // a program or a host has started the VI, and waits for its end
bool IsCalledByHost(const VirtualInstrument& vi);
void EndCallOfHost(const VirtualInstrument& vi);  // the user has closed its window: nobody else could end it

// Panels of an application in the windows of a host: see qxrt/HostWindows.h.
struct HostedWindow {
    unsigned long xWindow = 0;  // 0: the panel gets a window of its own
    bool hidesMenuBar = false, hidesToolbar = false;
};
// Finds the host's window for a panel. xWindow: the window that a program wants; for 0 the host is asked, and gets the
// word.
HostedWindow AttachPanelToHost(const ObjectHeap* panel, unsigned long xWindow, uint64_t word);
enum class HostedState : uint32_t { kNormal = 1, kMinimized = 2, kMaximized = 3, kClosed = 4 };
void TellHostOfWindow(const ObjectHeap* panel, HostedState state);

// Other machines.
bool VIHasRemoteFPObserver(const VirtualInstrument* vi);  // true: it shows a VI of another machine, and controls it

void DrawPanelNotice(ObjectHeap* heap, const Rect& outdated);  // draws the panel's notice, if it has one
// A call wants to show the panel of its VI. True: a viewer on another machine, who operates the caller's panel, sees it
// until it is hidden.
bool ShowPanelToViewer(VirtualInstrument& vi);
void ShowWhatRunsOnTarget(VirtualInstrument& vi);  // the panel opens; its program may run on a target
void HidePanelFromViewers(VirtualInstrument& vi);
void LetGoOfOwnPanel(VirtualInstrument& vi);  // a target that runs the VI hears that its user has closed the panel
// Asks the user when others view the panel, or when he operates one of another machine; false: the panel stays open.
bool MayClosePanelForViewers(VirtualInstrument& vi);
void UnlockForViewer(const ObjectHeap* panel);  // programs have handled the panel's events; see panel/PanelLocks.h
// Handles a click on a panel that others view. True: the click was for the notice, or the user can't operate the panel,
// since a viewer does.
bool ClickOnViewedPanel(ObjectHeap* heap, Point where);
void TellDebuggerOfPanel(const VirtualInstrument& vi);  // the panel opens on the debugger's machine

// True when programs have references to controls of the panel: what they have set there must stay. References that the
// engine makes by itself don't count.
bool HasReferencesToControls(const VirtualInstrument& vi);
