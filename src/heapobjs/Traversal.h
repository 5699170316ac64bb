// Helpers for the Traverse functions of classes with objects below them.
#pragma once
#include "heapobjs/BasicObject.h"

// Ends a traversal: calls the function for the object itself, unless the walk has ended, or a derived class continues
// it.
inline uint32_t EndTraverse(BasicObject* object, ObjTraversal& walk, uint32_t reply, bool callerDoesAfter) {
    if (callerDoesAfter) return reply;
    if (!(reply & kReplyEndsWalk) && walk.options & ObjTraversal::kAfter)
        reply |= walk.function(object, walk, ObjTraversal::kAfter);
    return reply & ~uint32_t{kReplySkipChildren};
}

// Traverses an object that has more objects below it than its Base class knows. `more` calls its argument for each of
// these, or null, until that answers false: the object may be deleted then.
template <class Base, class More>
uint32_t TraverseWithMore(Base* object, ObjTraversal& walk, More more) {
    const bool callerDoesAfter = walk.options & ObjTraversal::kCallerDoesAfter;
    walk.options |= ObjTraversal::kCallerDoesAfter;
    uint32_t reply = object->Base::Traverse(walk);
    if (!callerDoesAfter) walk.options &= ~uint32_t{ObjTraversal::kCallerDoesAfter};
    const auto goOn = [&](BasicObject* below) {
        if (below) reply |= oTraverse(below, walk);
        return !(reply & kReplyEndsWalk);
    };
    if (!(reply & kReplyEndsWalk)) more(goOn);
    return EndTraverse(object, walk, reply, callerDoesAfter);
}
