// Functions for tracking the mouse in controls and in texts, and for dragging over panels.
#pragma once
#include "heapobjs/Actions.h"

class KeptPath;
struct DragRecord;

constexpr uint32_t kTrackingIntervalMs = 50;

// Handles a click later, when its panel isn't being changed any more.
void ClickLater(ObjectHeap* heap, const WEvent& click);
// Raises the events for the user's input during tracking. True: a program must allow the input first, and the control
// gets it after the answer.
bool TellPrograms(ObjectHeap* heap, const BasicObject* object, WEvent* event);

struct UnderMouse {
    ObjectHeap* panel = nullptr;  // null when the mouse isn't on a panel
    Point where = {};             // in the panel's window
};
UnderMouse PanelAt(Point global);
// Sends an action to the object that accepts the drag. The place has the coordinates of the panel's window.
uint32_t SendToDropTarget(ObjectHeap* panel, const KeptPath& path, uint32_t action, DragRecord& drag,
                          const WEvent& event, Point where);
