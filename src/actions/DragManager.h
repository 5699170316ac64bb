// Drag and drop, one drag at a time: data leave a control and follow the mouse, until another control or its program
// takes them. Programs get events for each step. For the UI thread.
#pragma once
#include <memory>

#include "heapobjs/DragRecord.h"
#include "panel/DragData.h"
#include "qxrt/Windows.h"

bool DragRuns();  // true until the last program has answered
// The dragged data, or null. They stay until the source's program has handled the end of the drag.
std::shared_ptr<const DragData> GetDraggedData();
// Whether the user drags the object's own data. A program may start a drag of other data from the object.
bool DragsOwnData(const BasicObject* source);

// Starts a drag for a program, a little later. data: an array of the type TypeOfDragData.
MgErr StartDrag(ObjectHeap* heap, BasicObject* source, UHandle data, DragOperations operations);
// Starts a drag for the user, who holds the mouse button on the object. The object gives its data in MakeDragData, and
// gets kDragEndedAction at the end. press: where the button went down, on the screen. The event is the last one of the
// mouse.
void DragFromObject(BasicObject* source, Point press, const WEvent& event);

// Whether a press has become a drag.
bool IsDragGesture(Point press, Point now, uint32_t pressedAtMs);
