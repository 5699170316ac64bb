#include "panel/TrackedObject.h"

#include "qxrt/Time.h"

static BasicObject* gTracked;
static const BasicObject* gPublishedBool;  // atomic

void SetTrackedObj(BasicObject* object) {
    gTracked = object;
    if (!object || ObjClassId(object) == kBooleanClass) __atomic_store_n(&gPublishedBool, object, __ATOMIC_RELEASE);
}
BasicObject* GetTrackedObj() {
    return gTracked;
}
bool IsBoolTracked(const BasicObject* object) {
    return object && __atomic_load_n(&gPublishedBool, __ATOMIC_ACQUIRE) == object;
}

bool RepeatTimerDue(uint32_t start, uint32_t intervalMs) {
    static uint32_t last;
    if (start) last = start;
    const uint32_t now = MilliSecs();
    if (MillisecCmp(now, last + intervalMs) <= 0) return false;
    last = now;
    return true;
}
