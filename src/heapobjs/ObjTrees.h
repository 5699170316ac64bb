// An object with everything that belongs to it: its parts, lists, texts, what lies in its panes. What that is the
// tables of what is saved of the classes tell. For the UI thread.
#pragma once
#include "heapobjs/BasicObject.h"

// The copy hangs nowhere. What it refers to outside of the source it refers to as well, unless it is in another heap.
// Null, and nothing is left of it, when memory runs out. Both heaps have their scratch reserved meanwhile.
constexpr uint32_t kTreeScratch = 25;
BasicObject* CopyObjectTree(ObjectHeap* to, BasicObject* source);
// Who refers to it has let go of it. What it only refers to stays.
void DisposeObjectTree(BasicObject* object);

// The index of the same type in another heap, whose VI may have another table; 0 without one.
uint32_t TypeInHeap(uint32_t type, const ObjectHeap* from, const ObjectHeap* to);
