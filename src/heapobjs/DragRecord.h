// The record of a drag for the objects that take part: it goes with kDragTool, kDragOverAction, kGrabAction and
// kDragEndedAction. For the UI thread.
//
// An object that can use the dragged data says so in Mouse: it answers kDragOverAction and makes itself the target. It
// then gets that action for each move of the mouse, until another object does or the drag leaves, and kGrabAction when
// the button goes up. When it can't hold all of the data, it says that it copies: else the rest would be lost.
#pragma once
#include "heapobjs/BasicObject.h"

constexpr uint32_t kDragOverAction = 34, kDragEndedAction = 127;
// An object answers this to kTrackAction when the user begins to drag its data. MakeDragData is called next.
constexpr uint32_t kReplyStartDrag = 0x80000000;

enum class DragResult : int32_t { kNothing, kMoved, kCopied };

struct DragRecord {
    const DragData* data = nullptr;  // the dragged data, see panel/DragData.h, or null
    BasicObject* source = nullptr;   // null: the source was deleted, or isn't an object
    BasicObject* target = nullptr;
    bool copies = false;  // the dragged data stay at their source
    // With kDragOverAction: the drag has left the object, which removes its marks.
    bool leaves = false;
    DragResult result = DragResult::kNothing;  // with kDragEndedAction: the outcome
};
inline DragRecord* gDragRecord;  // the record for the current action; null while nothing is dragged
