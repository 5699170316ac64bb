// Answers for what this component does not have yet. Whoever builds the real thing removes its lines here.
#include "objheap/objheap.h"

// There are no heap objects.
bool ObjIsKindOf(const BasicObject*, int32_t) {
    return false;
}
BasicObject* ObjGetScratch(BasicObject*) {
    return nullptr;
}
