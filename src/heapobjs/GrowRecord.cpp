#include "heapobjs/GrowRecord.h"

void GrabHandlesPreventGrowing(GrowRecord& grow) {
    grow.growable = 0;
    grow.handlesArea = {};
}

uint32_t PassGrowInfoToOwner(BasicObject* object, uint32_t options, GrowRecord& grow, bool passUp) {
    constexpr int32_t kDiagramRootClass = 22;
    if (!passUp) return 0;
    BasicObject* owner = object->owner;
    return !owner || ObjClassId(owner) == kDiagramRootClass ? 1 : owner->GrowLimits(options, grow, true);
}
