// What following the mouse in a control and in a text have in common, and over panels with something that is dragged.
#pragma once
#include "heapobjs/Actions.h"

class KeptPath;
struct DragRecord;

constexpr uint32_t kTrackingIntervalMs = 50;

// A click that comes while its panel is being changed waits until that is over.
void ClickLater(ObjectHeap* heap, const WEvent& click);
// Programs hear of what the user does meanwhile, as of everything else. True: one is asked whether he may. The control
// gets it when it comes back.
bool TellPrograms(ObjectHeap* heap, const BasicObject* object, WEvent* event);

struct UnderMouse {
    ObjectHeap* panel = nullptr;  // null: no panel
    Point where = {};             // in its window
};
UnderMouse PanelAt(Point global);
// To the object that takes what is dragged; the place is in the panel's window.
uint32_t SendToDropTarget(ObjectHeap* panel, const KeptPath& path, uint32_t action, DragRecord& drag,
                          const WEvent& event, Point where);
