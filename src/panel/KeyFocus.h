// Which object of a panel gets the keys, and the text that is being edited in it. A panel that is shown in another one
// has a focus of its own; the panels around it have theirs at the control that shows it. For the UI thread.
#pragma once
#include "heapobjs/Actions.h"

class StdCluster;

// What the user types on a panel: to the control that has the key, else to the one with the focus. Tab goes to the next
// control. Whether somebody wanted it.
bool HandlePanelKey(const WEvent& key, ObjectHeap* heap);

// 1: the object doesn't want it. The text is that of its parts that is to be edited, or null. The path of the current
// event leads to the object; without one it is looked for.
MgErr SetKeyFocus(ObjectHeap* heap, BasicObject* object, uint32_t flags, BasicObject* text);
BasicObject* FocusOf(const ObjectHeap* heap);                 // null when nobody has it
ObjectHeap* PanelShownIn(BasicObject* object);                // null for other objects than subpanels, and empty ones
BasicObject* FindKeyNavigationOwner(const ObjectHeap* heap);  // the same, also in what a subpanel shows
bool HasNewText(const ObjectHeap* heap);     // has been typed, maybe in a subpanel, and the program hasn't got it yet
MgErr FinishKeyFocusEdit(ObjectHeap* heap);  // takes over what was typed so far, and nobody has the focus any more
MgErr CommitHeapKeyFocus(ObjectHeap* heap);  // as the Enter key does: the object may keep the focus
void ClearKeyFocus(ObjectHeap* heap);        // nobody has it, whatever was typed

// The focus goes on to the next control, or the one before, that takes it: the reply of that one, which lacks
// kReplyNotTaken. For panels, and clusters in which Tab goes round.
uint32_t ChooseNewKbdFocus(StdCluster* root, ActionRecord& record);
uint32_t OfferKeyFocus(BasicObject* control, ActionRecord& record);  // to that one, as Tab does
// What an object within a container answered to a key that leads out of it: the container has the focus now.
uint32_t TakeFocusFromInside(BasicObject* container, uint32_t reply);
