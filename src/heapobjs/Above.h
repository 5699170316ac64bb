// What the objects of panels ask of those who show and operate panels, of the controls that they are, and of those who
// keep references to them. For the UI thread.
#pragma once
#include "heapobjs/Actions.h"

class DDO;
class FPDCO;
class QXObjRef;
class StdCluster;
struct DSHeader;
struct EventSource;
struct TransferBuffer;

// References by which programs know objects. A new one has the rights of the one that the request came through, which
// may be null. subType and index say which part of a graph or a list is meant; 0 and -1: the object itself.
MgErr GetObjRefnum(BasicObject* object, int32_t subType, int32_t index, uint32_t classId, const QXObjRef* through,
                   uint32_t* refnum);
BasicObject* ObjectOfRefnum(uint32_t refnum);  // null when it has gone, and for a part that is none itself
int32_t SubKindOfRef(const QXObjRef* ref);     // of the object that it names, as GetQXObjClass takes it; 0 for null
int32_t SubIndexOfRef(const QXObjRef* ref);    // which plot, cursor or the like; -1: the object itself
void ReleaseRefsOfObject(const BasicObject* object);  // which is being disposed of: another one may get its UID
MgErr GetRefOfVI(VirtualInstrument* vi, const QXObjRef* through, uint32_t* refnum);

// Events for programs: see panel/PanelEvents.h. Those that raise one answer whether somebody got it.
bool FPHeapHasEventHandling(const ObjectHeap* heap);  // whether a program runs behind the panel
EventSource EventsOfControl(const BasicObject* control);
// Once for each change before which BkUpDSObject was called while the program ran. It may have ended since. Of a
// cluster it tells the elements that have changed, too.
bool RaiseValueChange(BasicObject* control);
bool IsValueChangeRegistered(const BasicObject* control);  // or that of something in it
bool RaiseControlNotifyEvent(ObjectHeap* heap, const BasicObject* control, uint32_t type);  // without data
bool RaiseSelectionChange(ObjectHeap* heap);              // with references to all that is selected there
bool FireVIScroll(VirtualInstrument* vi, bool withRect);  // tells what shows of its panel now, unless that is split

// Keys: see panel/KeyFocus.h.
//
// What the user types on a panel: to the control that has the key, else to the one with the focus. Tab goes to the next
// control. Whether somebody wanted it.
bool HandlePanelKey(const WEvent& key, ObjectHeap* heap);
// 1: the object doesn't want it. The text is that of its parts that is to be edited, or null. The path of the current
// event leads to the object; without one it is looked for.
MgErr SetKeyFocus(ObjectHeap* heap, BasicObject* object, uint32_t flags, BasicObject* text);
BasicObject* FindKeyNavigationOwner(const ObjectHeap* heap);  // who has the focus, also in what a subpanel shows
bool HasNewText(const ObjectHeap* heap);     // has been typed, maybe in a subpanel, and the program hasn't got it yet
MgErr FinishKeyFocusEdit(ObjectHeap* heap);  // takes over what was typed so far, and nobody has the focus any more
// The focus goes on to the next control, or the one before, that takes it: the reply of that one, which lacks
// kReplyNotTaken. For panels, and clusters in which Tab goes round.
uint32_t ChooseNewKbdFocus(StdCluster* root, ActionRecord& record);
// What an object within a container answered to a key that leads out of it: the container has the focus now.
uint32_t TakeFocusFromInside(BasicObject* container, uint32_t reply);
void KeyMapForgetObject(const BasicObject* object);  // it is being disposed of

// Dialogs.
bool PanelFocusOnClick(const ObjectHeap* heap);  // runs as a dialog, where a click gives the focus to any control
// What an object that was operated has answered, and to which action. The path may be of no path.
void DlgDispatchEvent(ObjectHeap* heap, DoitStep path, uint32_t reply, ActionRecord* record, uint32_t action);

// Windows.
bool GetIconPaneRect(ObjectHeap* heap, Rect* pane, Rect* icon);  // false, and empty ones: there is none
struct FrameSize {
    int16_t height, width;
};
// With what surrounds the content: FrameFlags of panel/WindowAreas.h. noBars: without scroll bars, as with panels.
FrameSize ContentToWindowSize(uint16_t frameFlags, FrameSize size, bool noBars);
void InvalidateToolbar(ObjectHeap* heap);  // its buttons have changed
void ShowNewTextStyle();                   // that new texts get another font, in the toolbars of panels that are edited
// At every move, by whom the mouse is on: a text that doesn't fit into its place. That has the object's coordinates.
void ShowTextTip(BasicObject* object, Rect place, const uint8_t* text, int32_t length, int32_t font);
bool HasPanelNotice(const ObjectHeap* heap);  // lies over the panel

// A control of an interface's method becomes an indicator, or the other way round: the method's signature follows.
void FlipMethodTerminal(const FPDCO& control);  // which is as it was

// Values.
//
// What a program has written last to a control, before it asks how that is shown. Who hears of it may close the panel.
void ShowNewestValue(BasicObject* inControl);
uint32_t ShowEnteredNumber(DDO* control);  // that stands in its value already: it is brought into its range, and shown
// A program has read a latched Boolean, which goes back to its default value now; one that is to stay until it is
// released keeps its value as long as the user presses it, and goes back then. state: bit 0 what was read, bit 1 the
// default.
void LatchedBoolTxDataHasBeenRead(DSHeader* program, int32_t control, TransferBuffer* buffer, const void* observer,
                                  uint32_t unused, uint32_t state, int32_t staysWhilePressed);
// The user holds this button of a program elsewhere; 0: none any more.
MgErr FPSendSetTrackingObj(const VirtualInstrument& vi, uint32_t uid);
uint32_t DataMenuPopUp(DDO* control, ActionRecord& record);  // what all controls offer; as InternalPopUp

// What controls have in themselves.
int32_t ObjStyleId(const BasicObject* object);  // which look of a palette it has: controls/ObjectStyles.cpp; 0: none
int32_t PagesOfTabControl(const BasicObject* tabControl);
int32_t ObjectsOnPage(const BasicObject* tabControl, int32_t page);
BasicObject* ObjectOnPage(const BasicObject* tabControl, int32_t page, int32_t index);  // null for none
bool IsCurrentPage(const BasicObject* page);                                            // of a tab control: it shows
bool IsPageEnabled(const BasicObject* page);
uint32_t TypeDefStamp(const BasicObject* typeDef);  // of its definition; 0: it is as it was placed
uint32_t SubPanelFlags(const BasicObject* object);  // 0 for other objects
bool IsSystemTree(const BasicObject* tree);         // looks like those of the desktop
