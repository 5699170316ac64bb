// The selected objects of a panel: a shortcut menu is about them, the clipboard gets them, and searches select what
// they find. The first one is the main one. For the UI thread.
#pragma once
#include "heapobjs/BasicObject.h"

void EmptyHeapSelection(ObjectHeap* heap);
int32_t HeapSelectionCount(const ObjectHeap* heap);
bool HeapSelectionContains(const ObjectHeap* heap, const BasicObject* object);
bool HeapSelectionContainsObjOrOwner(const BasicObject* object);
bool RemoveFromHeapSelection(ObjectHeap* heap, BasicObject* object);  // whether it was selected
// Answer 0, or kReplyFailed. After an object that can't be selected, nothing is selected.
uint32_t SetHeapSelectionTo(ObjectHeap* heap, BasicObject* object, bool atFront);
uint32_t SetHeapSelection(ObjectHeap* heap, BasicObject* object);
// Selects an object. One that is selected already only moves to the front of the selection.
uint32_t SelectObjInHeap(ObjectHeap* heap, BasicObject* object, bool toFront);
uint32_t AddToHeapSelection(ObjectHeap* heap, BasicObject* object);  // adds it at the end
// Selects the outermost group around the object.
void SelectObjOrGroup(ObjectHeap* heap, BasicObject* object);
// Selects an object as a click does: it replaces a selected owner. onlyIfRelated: false, and no change, unless the
// object, an owner or a part of it is selected.
bool ObjSelect(BasicObject* object, bool onlyIfRelated, bool redraw);

// Messages about the selected objects, which all objects of a panel get.
// The objects move; a menu's command is for the objects.
constexpr int32_t kMoveSelectionMessage = 12, kCommandMessage = 23;
struct MoveSelectionMessage : ObjMessage {
    Point by = {};
};

// Dashed frames around the selected objects. They move while the panel's window has this timer.
constexpr int32_t kSelectionTimer = 17;
void MoveSelectionFrames(ObjectHeap* heap);  // call it when the panel's timer fires
void DrawHeapSelectionFrames(ObjectHeap* heap);
// Makes a pen whose dashes are shifted by `phase` pixels. The caller disposes of it.
int32_t NewDashPen(uint32_t phase);
bool HideHeapSelectionFrames(ObjectHeap* heap);  // whether there were frames; also the next
bool HideObjSelectionFrame(BasicObject* object);
void GetSelectionClipRect(ObjectHeap* heap, Rect* out);  // the area for frames, in the window's coordinates

// Shows an object that a search has found, and its owners.
struct RevealRequest {
    enum Flags : uint32_t { kSelect = 0x1, kSelectOwners = 0x80 };
    BasicObject* target;
    uint32_t flags;
};
void RevealObj(ObjectHeap* heap, BasicObject* object, RevealRequest& request);
