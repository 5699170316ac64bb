// What following the mouse in a control and in a text have in common.
#pragma once
#include "heapobjs/Actions.h"

// A click that comes while its panel is being changed waits until that is over.
void ClickLater(ObjectHeap* heap, const WEvent& click);
// Programs hear of what the user does meanwhile, as of everything else. True: one is asked whether he may. The control
// gets it when it comes back.
bool TellPrograms(ObjectHeap* heap, const BasicObject* object, WEvent* event);
