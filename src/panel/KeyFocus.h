// Which object of a panel gets the keys, and the text that is being edited in it. A panel that is shown in another one
// has a focus of its own; the panels around it have theirs at the control that shows it. For the UI thread.
#pragma once
#include "heapobjs/Above.h"  // SetKeyFocus, and what else objects ask for

BasicObject* FocusOf(const ObjectHeap* heap);   // null when nobody has it
ObjectHeap* PanelShownIn(BasicObject* object);  // null for other objects than subpanels, and empty ones
MgErr CommitHeapKeyFocus(ObjectHeap* heap);     // as the Enter key does: the object may keep the focus
void ClearKeyFocus(ObjectHeap* heap);           // nobody has it, whatever was typed

uint32_t OfferKeyFocus(BasicObject* control, ActionRecord& record);  // to that one, as Tab does
