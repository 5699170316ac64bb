// An object's tree: the object with everything that belongs to it, such as its parts, lists and texts, and the objects
// in its panes. The tables of saved fields tell what belongs to an object. For the UI thread.
#pragma once
#include "heapobjs/BasicObject.h"

// Copies an object's tree. The copy has no owner. References to objects outside the tree stay the same, or become null
// in another heap. Null, and no copy, when memory runs out. Both heaps have their scratch reserved meanwhile.
constexpr uint32_t kTreeScratch = 25;
BasicObject* CopyObjectTree(ObjectHeap* to, BasicObject* source);
// Disposes of an object's tree, to which nothing may refer any more. Objects to which it only refers stay.
void DisposeObjectTree(BasicObject* object);

// Finds the index of a type in another heap, whose VI may have another table of types; 0 when there is none.
uint32_t TypeInHeap(uint32_t type, const ObjectHeap* from, const ObjectHeap* to);
