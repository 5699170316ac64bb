#include "panel/FPDataAllocContext.h"

#include "mgcore/MemoryManager.h"

MgErr AllocObjectData(BasicObject* object) {
    struct Allocation : ObjTraversal {
        bool failed = false;
    } all;
    all.options = ObjTraversal::kBefore;
    all.function = [](BasicObject* part, ObjTraversal& walk, ObjTraversal::Options) {
        if (!part->InspectState()) return uint32_t{0};
        static_cast<Allocation&>(walk).failed = true;
        return uint32_t{kReplyStopHere};
    };
    oTraverse(object, all);
    return all.failed ? kErrNoMemory : kErrNone;
}
