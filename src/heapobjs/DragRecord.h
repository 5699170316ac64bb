// What is dragged over an object, dropped on it, or has been dragged from it: with kDragTool, kDragOverAction,
// kGrabAction and kDragEndedAction. For the UI thread.
//
// An object that can use what is dragged says so in Mouse: it answers kDragOverAction and makes itself the target. It
// then gets that action for each move of the mouse, until another object does or the drag leaves, and kGrabAction when
// the button goes up. When it can't hold all of what it is given, it says that it copies: else the rest would be lost.
#pragma once
#include "heapobjs/BasicObject.h"

constexpr uint32_t kDragOverAction = 34, kDragEndedAction = 127;
// The answer to kTrackAction of an object that the user begins to drag; it then gives its data in MakeDragData.
constexpr uint32_t kReplyStartDrag = 0x80000000;

enum class DragResult : int32_t { kNothing, kMoved, kCopied };

struct DragRecord {
    const DragData* data = nullptr;  // panel/DragData.h; null: nothing
    BasicObject* source = nullptr;   // null: it has gone, or was none
    BasicObject* target = nullptr;
    bool copies = false;                       // what is dragged stays where it was
    bool leaves = false;                       // with kDragOverAction: the object shows nothing of it any more
    DragResult result = DragResult::kNothing;  // with kDragEndedAction: what has come of it
};
inline DragRecord* gDragRecord;  // of what is being handled; null while nothing is dragged
