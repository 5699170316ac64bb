// The key focus of panels: which object gets the keys, and which text is being edited in it. A panel in a subpanel has
// a focus of its own; the panels around it have theirs at the subpanel. For the UI thread.
#pragma once
#include "heapobjs/Above.h"  // SetKeyFocus, and other functions that objects call

BasicObject* FocusOf(const ObjectHeap* heap);   // null when no object has the focus
ObjectHeap* PanelShownIn(BasicObject* object);  // null for empty subpanels, and for all other objects
MgErr CommitHeapKeyFocus(ObjectHeap* heap);     // as the Enter key does: the object may keep the focus
void ClearKeyFocus(ObjectHeap* heap);           // without taking over what was typed
void CancelKeyFocusEdit(ObjectHeap* heap);      // likewise, and shows the value again

uint32_t OfferKeyFocus(BasicObject* control, ActionRecord& record);  // offers the focus to the control, as Tab does
