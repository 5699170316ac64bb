// Where panels are edited: what is selected follows the mouse as outlines, and lies where the button goes up. Another
// panel gets copies. For the UI thread.
#pragma once
#include "heapobjs/Actions.h"

enum GrabOption : uint32_t {  // of ActionRecord::options: the keys of the press
    kGrabCopies = 0x1,
    kGrabAlongAxis = 0x2,  // that of the first move; and what else is selected stays so
    kGrabWaits = 0x800,    // also what is selected already goes only when it is clear that the user moves it
};
enum GrabLimit : uint32_t {  // of ActionRecord::grab.options
    kGrabKeepsOwner = 0x2,   // it only moves, within what it is in
    kGrabNeverCopies = 0x4,
    kGrabKeepsInside = 0x8,     // the mouse takes it no further than to the edge of its panel
    kGrabKeepsPanel = 0x20007,  // any of these
};

// A press on record.grab.object, which comes to the selection; on nothing for null. kReplyFailed: it can't be selected.
// A dialog hears of kGrabAction at the end, whatever has come of it.
uint32_t GrabObjects(ObjectHeap* clicked, const ActionRecord& record);
bool GrabHasMoved(uint32_t startMs, bool waits, Point by);

// A tree under the mouse takes the objects for its dialog, which hears of kGrabAction. No outlines lie over it.
bool GrabRuns();
void SetTreeDragTarget(BasicObject* tree);
bool IsTreeDragTarget(const BasicObject* tree);
