// How objects with others below them let a walk pass.
#pragma once
#include "heapobjs/BasicObject.h"

// The object itself comes last, unless the walk has ended below it or a derived class has more to add.
inline uint32_t EndTraverse(BasicObject* object, ObjTraversal& walk, uint32_t reply, bool callerDoesAfter) {
    if (callerDoesAfter) return reply;
    if (!(reply & kReplyEndsWalk) && walk.options & ObjTraversal::kAfter)
        reply |= walk.function(object, walk, ObjTraversal::kAfter);
    return reply & ~uint32_t{kReplySkipChildren};
}

// For a class that has more below it than its Base knows of: more calls its argument with one after the other, null for
// none, until it answers false. Then the object may have gone.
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
