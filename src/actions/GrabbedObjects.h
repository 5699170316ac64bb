// Moves and copies objects on panels for the user, with undo. Corners are those of the object's visible area, in the
// window's coordinates. For the UI thread.
#pragma once
#include "heapobjs/BasicObject.h"

class Pane;

Rect GetObjOutline(BasicObject* object);  // in the window's coordinates
// Moves an object. Null: it stays on its pane. Objects inside of others always do. Answers reply bits.
uint32_t MoveObjectTo(BasicObject* object, Pane* pane, Point corner);
BasicObject* CopyObjectTo(BasicObject* source, Pane* pane, Point corner);  // also copies the value; null on failure
