// Moves the selected objects of an edited panel: their outlines follow the mouse until the button is released. Dropped
// on another panel, the objects are copied. For the UI thread.
#pragma once
#include "heapobjs/Actions.h"

enum GrabOption : uint32_t {  // bits of ActionRecord::options, from the keys that were held
    kGrabCopies = 0x1,
    kGrabAlongAxis = 0x2,  // moves along the axis of the first move, and keeps the other selected objects selected
    kGrabWaits = 0x800,    // selected objects, too, begin to move only when the user's intention is clear
};
enum GrabLimit : uint32_t {  // bits of ActionRecord::grab.options
    kGrabKeepsOwner = 0x2,   // the object can only be moved within its owner
    kGrabNeverCopies = 0x4,
    kGrabKeepsInside = 0x8,     // the mouse moves it only as far as the panel's edge
    kGrabKeepsPanel = 0x20007,  // each of these bits keeps the object on its panel
};

// Handles a press on record.grab.object: selects the object, and moves the selection. Null object: a press beside all
// objects. kReplyFailed: the object can't be selected. A dialog gets kGrabAction at the end, whatever the result.
uint32_t GrabObjects(ObjectHeap* clicked, const ActionRecord& record);
bool GrabHasMoved(uint32_t startMs, bool waits, Point by);

// A tree under the mouse can take the objects for its dialog, which then gets kGrabAction. No outlines are drawn over
// it.
bool GrabRuns();
void SetTreeDragTarget(BasicObject* tree);
bool IsTreeDragTarget(const BasicObject* tree);
