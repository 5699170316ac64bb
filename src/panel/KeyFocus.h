// Which object of a panel gets the keys, and the text that is being edited in it. For the UI thread.
#pragma once
#include "heapobjs/Actions.h"

MgErr FinishKeyFocusEdit(ObjectHeap* heap);  // takes over what was typed so far; the focus stays
MgErr CommitHeapKeyFocus(ObjectHeap* heap);  // the same, and nobody has the focus
// 1: the object doesn't want it. The path of the current event leads to the object.
MgErr SetKeyFocus(ObjectHeap* heap, BasicObject* object, uint32_t flags, uint32_t selection);
bool HandlePanelKey(const WEvent& key, ObjectHeap* heap);
