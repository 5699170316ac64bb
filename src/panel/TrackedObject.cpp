/*
 * Remembers which object is being tracked and answers whether a given boolean is that object. The
 * kept object is read without a lock, while a boolean's pointer, VI and control index are
 * published under a mutex and only compared, never followed. A separate repeat timer tells when
 * the next step is due.
 */
#include "panel/TrackedObject.h"

#include <mutex>

#include "heapobjs/FPDCO.h"
#include "heapobjs/OHExtension.h"
#include "panel/KeptObjects.h"
#include "qxrt/Time.h"

static KeptObject& Tracked() {  // its panel may close while the button is held
    static KeptObject& tracked = *new KeptObject;
    return tracked;
}

static struct {
    std::mutex mutex;  // guards the others
    const BasicObject* object;
    const VirtualInstrument* vi;
    int32_t dcoIndex;  // -1 within another control
} gPublishedBool;

void SetTrackedObj(BasicObject* object) {
    Tracked() = KeptObject(object);
    if (object && ObjClassId(object) != kBooleanClass) return;
    const VirtualInstrument* const vi = object ? HeapGetVI(object->heap) : nullptr;
    const BasicObject* const controller = object ? object->owner : nullptr;
    const int32_t index =
        ObjIsKindOf(controller, kFPDCOClass) ? static_cast<const FPDCO*>(controller)->GetDCOIndex() : -1;
    const std::lock_guard lock(gPublishedBool.mutex);
    gPublishedBool.object = object;
    gPublishedBool.vi = vi;
    gPublishedBool.dcoIndex = index;
}
BasicObject* GetTrackedObj() {
    return Tracked().Get();
}
bool IsBoolTracked(const BasicObject* object) {
    const std::lock_guard lock(gPublishedBool.mutex);
    return object && gPublishedBool.object == object;
}
bool IsBoolTracked(const VirtualInstrument* vi, int32_t dcoIndex) {
    const std::lock_guard lock(gPublishedBool.mutex);
    return gPublishedBool.object && gPublishedBool.vi == vi && gPublishedBool.dcoIndex == dcoIndex;
}

// A nonzero start begins the count anew; pass 0 afterwards, or it keeps restarting. With start
// 1000 and an interval of 100, 1100 isn't due yet but 1101 is, and the next interval counts from
// 1101.
bool RepeatTimerDue(uint32_t start, uint32_t intervalMs) {
    static uint32_t last;
    if (start) last = start;
    const uint32_t now = MilliSecs();
    if (MillisecCmp(now, last + intervalMs) <= 0) return false;
    last = now;
    return true;
}
