#include "panel/TrackedObject.h"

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
