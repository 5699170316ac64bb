// The questions of panel objects to the layers above them: to those who show and operate panels, to the classes of
// controls, and to those who keep references to objects. For the UI thread.
#pragma once
#include "heapobjs/Actions.h"

class DDO;
class FPDCO;
class QXObjRef;
class StdCluster;
struct DSHeader;
struct EventSource;
struct TransferBuffer;

// Makes the reference by which programs know an object, with the rights of the reference that the request came through,
// which may be null. subType and index name a part of a graph or a list; 0 and -1: the object itself.
MgErr GetObjRefnum(BasicObject* object, int32_t subType, int32_t index, uint32_t classId, const QXObjRef* through,
                   uint32_t* refnum);
BasicObject* ObjectOfRefnum(uint32_t refnum);  // null for a deleted object, and for a part that is no object
int32_t SubKindOfRef(const QXObjRef* ref);     // the kind of part that it names, as for GetQXObjClass; 0 for null
int32_t SubIndexOfRef(const QXObjRef* ref);    // the plot, cursor or the like that it names; -1: the object itself
void ReleaseRefsOfObject(const BasicObject* object);  // call it before disposal: the UID may be used again
MgErr GetRefOfVI(VirtualInstrument* vi, const QXObjRef* through, uint32_t* refnum);

// Events for programs: see panel/PanelEvents.h. Functions that raise an event answer whether any program got it.
bool FPHeapHasEventHandling(const ObjectHeap* heap);  // whether a program runs behind the panel
EventSource EventsOfControl(const BasicObject* control);
// Raises the event for a new value, once for each change before which BkUpDSObject was called while the program ran,
// even if the program has ended since. For a cluster, the event also names the elements that have changed.
bool RaiseValueChange(BasicObject* control);
bool IsValueChangeRegistered(const BasicObject* control);  // also true for a control inside it
bool RaiseControlNotifyEvent(ObjectHeap* heap, const BasicObject* control, uint32_t type);  // an event without data
bool RaiseSelectionChange(ObjectHeap* heap);  // the event has references to all selected objects
// withRect: the event tells the visible part of the panel, unless the panel is split.
bool FireVIScroll(VirtualInstrument* vi, bool withRect);

// Keys: see panel/KeyFocus.h.
//
// Gives a key that the user presses on a panel to the control that has it as its shortcut, else to the control with the
// focus. Tab moves the focus to the next control. Answers whether any control used the key.
bool HandlePanelKey(const WEvent& key, ObjectHeap* heap);
// Gives an object the focus; kErrBadArg when it refuses. text: the part of the object whose text is to be edited, or
// null. Uses the path of the current event when that leads to the object, else looks for one.
MgErr SetKeyFocus(ObjectHeap* heap, BasicObject* object, uint32_t flags, BasicObject* text);
BasicObject* FindKeyNavigationOwner(const ObjectHeap* heap);  // the object with the focus, also in a subpanel
// Whether a text was typed that the program hasn't got yet, also in a subpanel.
bool HasNewText(const ObjectHeap* heap);
MgErr FinishKeyFocusEdit(ObjectHeap* heap);  // accepts the typed text, and removes the focus
// Moves the focus to the next control that accepts it, or to the previous one, and answers that control's reply,
// without kReplyNotTaken. For panels, and for clusters in which Tab goes round.
uint32_t ChooseNewKbdFocus(StdCluster* root, ActionRecord& record);
// Gives a container the focus, after a key that leads out of it. reply: the answer of the object inside to that key.
uint32_t TakeFocusFromInside(BasicObject* container, uint32_t reply);
void KeyMapForgetObject(const BasicObject* object);  // call it before the object's disposal

// Dialogs.
// Whether the panel runs as a dialog, where a click gives any control the focus.
bool PanelFocusOnClick(const ObjectHeap* heap);
// Tells a dialog's procedure about an object that was operated: the action, and the object's reply. path may be false.
void DlgDispatchEvent(ObjectHeap* heap, DoitStep path, uint32_t reply, ActionRecord* record, uint32_t action);

// Windows.
bool GetIconPaneRect(ObjectHeap* heap, Rect* pane, Rect* icon);  // false, and empty rectangles: the panel has no icon
struct FrameSize {
    int16_t height, width;
};
// Adds the window's frame to the size of its content. frameFlags: FrameFlags of panel/WindowAreas.h. noBars: without
// scroll bars, as for panels.
FrameSize ContentToWindowSize(uint16_t frameFlags, FrameSize size, bool noBars);
void InvalidateToolbar(ObjectHeap* heap);  // call it when the state of its buttons has changed
void ShowNewTextStyle();                   // shows the font for new texts in the toolbars of edited panels
// Shows a text that doesn't fit into its place. Objects call it at every move of the mouse over them. The place has the
// object's coordinates.
void ShowTextTip(BasicObject* object, Rect place, const uint8_t* text, int32_t length, int32_t font);
bool HasPanelNotice(const ObjectHeap* heap);  // whether a notice lies over the panel

// Changes the signature of an interface's method, since a control becomes an indicator, or the other way round.
void FlipMethodTerminal(const FPDCO& control);  // the control before its change

// Values.
//
// Shows the value that a program has written last to a control, before the program asks how it is shown. False:
// the control has gone, as events that this raises may close the panel.
bool ShowNewestValue(BasicObject* inControl);
uint32_t ShowEnteredNumber(DDO* control);              // coerces the control's value to its range, and shows it
bool IsLatchedBoolean(const BasicObject* control);     // whether it goes back by itself once a program has read it
bool IsHeldUntilReleased(const BasicObject* control);  // whether the user presses a Boolean that goes back after that
// Resets a latched Boolean to its default value after a program has read it. A Boolean that latches until it is
// released keeps its value as long as the user presses it. state: bit 0 the value that was read, bit 1 the default.
void LatchedBoolTxDataHasBeenRead(DSHeader* program, int32_t control, TransferBuffer* buffer, const void* observer,
                                  uint32_t unused, uint32_t state, int32_t staysWhilePressed);
// Tells the machine on which the program runs that the user holds this button; 0: no button any more.
MgErr FPSendSetTrackingObj(const VirtualInstrument& vi, uint32_t uid);
// Adds the menu items that all controls offer, or carries out the chosen one; see InternalPopUp.
uint32_t DataMenuPopUp(DDO* control, ActionRecord& record);

// The styles and contents of controls.
int32_t ObjStyleId(const BasicObject* object);  // the look out of a palette, see controls/ObjectStyles.cpp; 0: none
int32_t PagesOfTabControl(const BasicObject* tabControl);
int32_t ObjectsOnPage(const BasicObject* tabControl, int32_t page);
BasicObject* ObjectOnPage(const BasicObject* tabControl, int32_t page, int32_t index);  // null for none
// Whether the tab control shows this page.
bool IsCurrentPage(const BasicObject* page);
bool IsPageEnabled(const BasicObject* page);
uint32_t TypeDefStamp(const BasicObject* typeDef);  // the stamp of its definition; 0: unchanged since it was placed
uint32_t SubPanelFlags(const BasicObject* object);  // 0 for other objects
bool IsSystemTree(const BasicObject* tree);         // whether the tree looks like those of the desktop
