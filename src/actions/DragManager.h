// One drag at a time: data leave a control, follow the mouse, and another control takes them, or its program does.
// Programs hear of each step. For the UI thread.
#pragma once
#include "heapobjs/DragRecord.h"
#include "panel/DragData.h"
#include "qxrt/Windows.h"

bool DragRuns();                   // until the last program that was asked has answered
const DragData* GetRunningDrag();  // what is dragged; null for nothing
// Whether the user drags what the object has given. A program may drag something else from it.
bool DragsOwnData(const BasicObject* source);

// By a program; the array is as TypeOfDragData says. The drag begins afterwards.
MgErr StartDrag(ObjectHeap* heap, BasicObject* source, UHandle data, DragOperations operations);
// By the user, who holds the mouse on the object: it gives its data in MakeDragData, and gets kDragEndedAction in the
// end. The event is the last of the mouse.
void DragFromObject(BasicObject* source, const WEvent& event);

// Whether a press has become a drag.
bool IsDragGesture(Point press, Point now, uint32_t pressedAtMs);
