// The objects of a panel that are selected: what a shortcut menu is for, what goes to the clipboard, what a search has
// found. The first one is the main one. For the UI thread.
#pragma once
#include "heapobjs/BasicObject.h"

void EmptyHeapSelection(ObjectHeap* heap);
int32_t HeapSelectionCount(const ObjectHeap* heap);
bool HeapSelectionContains(const ObjectHeap* heap, const BasicObject* object);
bool HeapSelectionContainsObjOrOwner(const BasicObject* object);
bool RemoveFromHeapSelection(ObjectHeap* heap, BasicObject* object);  // whether it was there
// These answer 0, or kReplyFailed. An object that can't be selected leaves nothing selected.
uint32_t SetHeapSelectionTo(ObjectHeap* heap, BasicObject* object, bool atFront);
uint32_t SetHeapSelection(ObjectHeap* heap, BasicObject* object);
uint32_t SelectObjInHeap(ObjectHeap* heap, BasicObject* object, bool toFront);  // one that is selected only moves
uint32_t AddToHeapSelection(ObjectHeap* heap, BasicObject* object);             // as the last one
void SelectObjOrGroup(ObjectHeap* heap, BasicObject* object);                   // the outermost group that it is in
// As a click does. An object within one that is selected takes its place. False, and nothing changes, when
// onlyIfRelated is set and the object has nothing to do with those that are selected.
bool ObjSelect(BasicObject* object, bool onlyIfRelated, bool redraw);

// What `Message` tells the objects of a panel of those that are selected.
constexpr int32_t kMoveSelectionMessage = 12, kCommandMessage = 23;  // they move; a menu's command is for them
struct MoveSelectionMessage : ObjMessage {
    Point by = {};
};

// Dashed frames around them, which move while the panel's window has this timer.
constexpr int32_t kSelectionTimer = 17;
void MoveSelectionFrames(ObjectHeap* heap);  // it has fired in the window of that panel
void DrawHeapSelectionFrames(ObjectHeap* heap);
int32_t NewDashPen(uint32_t phase);              // its dashes are so many pixels further; the caller's to destroy
bool HideHeapSelectionFrames(ObjectHeap* heap);  // whether they were there, as the next
bool HideObjSelectionFrame(BasicObject* object);
void GetSelectionClipRect(ObjectHeap* heap, Rect* out);  // where frames may be drawn; global

// Shows an object that a search has found, and its owners.
struct RevealRequest {
    enum Flags : uint32_t { kSelect = 0x1, kSelectOwners = 0x80 };
    BasicObject* target;
    uint32_t flags;
};
void RevealObj(ObjectHeap* heap, BasicObject* object, RevealRequest& request);
