#include "heapobjs/Animations.h"

#include <algorithm>
#include <climits>
#include <vector>

#include "QXManager/Animation.h"
#include "QXManager/Port.h"
#include "context/Above.h"
#include "context/UserProcTimer.h"
#include "heapobjs/OHExtension.h"
#include "heapobjs/ObjectState.h"
#include "qxrt/Images.h"
#include "qxrt/Time.h"
#include "windows/Windows.h"

static bool IsAnimated(int32_t image) {
    return image && IGetImageType(image) == kAnimatedImage;
}

template <class Function>
static void ForEachShownImage(const Cosmetic* part, const Function& function) {
    if (part->partID != kTabImagesPart) {
        if (IsAnimated(part->image)) function(part->image);
        return;
    }
    for (int32_t i = 0; i < part->ImageCount(); i++) {
        if (IsAnimated(part->ImageAt(i))) function(part->ImageAt(i));
    }
}

int32_t ALGetCosmeticFrameDelay(const Cosmetic* part, uint32_t nowMs) {
    int32_t delay = INT_MAX;
    ForEachShownImage(part, [&](int32_t image) { delay = std::min(delay, IGetCurFrameDelay(image, nowMs)); });
    return delay;
}
bool ALCosmeticHasAnimation(const Cosmetic* part) {
    if (!part || ObjIsHidden(part, false)) return false;
    for (int32_t i = 0; i < part->ImageCount(); i++) {
        if (IsAnimated(part->ImageAt(i))) return true;
    }
    return false;
}

namespace {

struct Moving {
    ObjectHeap* heap;
    Cosmetic* part;
    uint32_t uid;

    bool Lives() const {
        return IsValidObjHeap(heap) && IsHeapObject(part) && part->heap == heap && part->uid == uid &&
               part->IsKindOf(kCosmeticClass);
    }
};
std::vector<Moving> gMoving;
// The time of the next tick. Ticks for other times are outdated, and do nothing.
uint32_t gDueMs;
bool gIsTicking;

void Tick(uint64_t dueMs, uint64_t, uint64_t, uint64_t);
void TickAt(uint32_t now, int32_t delay) {
    delay = std::max(delay, 1);
    const uint32_t due = now + uint32_t(delay);
    if (gIsTicking && MillisecCmp(gDueMs, due) <= 0) return;
    gIsTicking = !PostUserProcAfterDelay(uint32_t(delay), Tick, due);
    gDueMs = due;
}

void Tick(uint64_t dueMs, uint64_t, uint64_t, uint64_t) {
    if (uint32_t(dueMs) != gDueMs) return;
    gIsTicking = false;
    const uint32_t now = MilliSecs();
    int32_t next = INT_MAX;
    // Drawing an image again puts it back into the list.
    std::vector<Moving> changed;
    for (size_t i = 0; i < gMoving.size();) {
        const Moving moving = gMoving[i];
        const bool shows = moving.Lives() && HeapGetWindow(moving.heap) && !ObjIsHidden(moving.part, true);
        bool hasChanged = false;
        if (shows)
            ForEachShownImage(moving.part,
                              [&](int32_t image) { hasChanged |= ITimeToUpdateAnimation(image, now) != 0; });
        const int32_t delay = shows && !hasChanged ? ALGetCosmeticFrameDelay(moving.part, now) : INT_MAX;
        if (hasChanged) changed.push_back(moving);
        if (delay == INT_MAX) {
            gMoving.erase(gMoving.begin() + ptrdiff_t(i));
        } else {
            next = std::min(next, delay);
            i++;
        }
    }
    if (next != INT_MAX) TickAt(now, next);
    for (const Moving& moving : changed) {
        if (moving.Lives()) oUpdate(moving.part->partID == kTabImagesPart ? moving.part->owner : moving.part, 0);
    }
    if (!changed.empty()) WUpdate(kEveryWindow);
}

}  // namespace

void ALAddAnimationToList(Cosmetic* part) {
    if (!AnimationsAreOn()) return;
    const uint32_t now = MilliSecs();
    const int32_t delay = ALGetCosmeticFrameDelay(part, now);
    if (delay == INT_MAX) return;
    const auto isIt = [part](const Moving& moving) { return moving.part == part && moving.heap == part->heap; };
    if (std::none_of(gMoving.begin(), gMoving.end(), isIt)) gMoving.push_back({part->heap, part, part->uid});
    TickAt(now, delay);
}
void StopAnimations() {
    gMoving.clear();
    gIsTicking = false;
}
