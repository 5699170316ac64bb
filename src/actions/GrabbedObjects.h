// Objects that the user moves or copies on panels, so that it can be undone. Corners are those of what shows of an
// object, in the window. For the UI thread.
#pragma once
#include "heapobjs/BasicObject.h"

class Pane;

Rect GetObjOutline(BasicObject* object);  // in the window
// Null: it stays on its pane, as what lies in other objects does in any case. Reply bits.
uint32_t MoveObjectTo(BasicObject* object, Pane* pane, Point corner);
BasicObject* CopyObjectTo(BasicObject* source, Pane* pane, Point corner);  // with its value; null when that fails
