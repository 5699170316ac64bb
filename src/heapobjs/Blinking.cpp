#include "heapobjs/Blinking.h"

#include <algorithm>
#include <vector>

#include "context/UserProcTimer.h"
#include "heapobjs/OHExtension.h"
#include "heapobjs/ObjectDrawing.h"
#include "heapobjs/ObjectQueries.h"
#include "mgcore/Settings.h"
#include "qxrt/Time.h"

// Open panels with blinking objects: a tick looks only at these. A closed panel is removed at the next tick.
static std::vector<ObjectHeap*> gBlinkingPanels;
static bool gIsHighlighted;
static uint32_t gDueMs, gTick;  // the time and the number of the next tick; ticks with other numbers are outdated

static uint32_t IntervalMs() {
    constexpr int32_t kLeast = 20;
    return uint32_t(std::max(GetSetting("blinkInterval"), kLeast));
}
BlinkColors GetBlinkColors() {
    return {uint32_t(GetSetting("blinkForeground")), uint32_t(GetSetting("blinkBackground"))};
}

static const ObjList* BlinkListOf(const ObjectHeap* heap) {  // null when nothing blinks
    const OHExtension* const extension = heap->kind == kPanelHeap ? HeapExtension(heap) : nullptr;
    const ObjList* const list = extension ? extension->blinkList : nullptr;
    return list && list->count ? list : nullptr;
}

// Draws the blinking objects again, with whatever shows through them or lies in front.
static void RedrawBlinking(ObjectHeap* heap) {
    const ObjList* const list = BlinkListOf(heap);
    for (int32_t i = 0; i < list->count; i++) {
        BasicObject* const object = list->At(i);
        if (object && ObjIsShown(object)) oUpdate(object, 0);
    }
}

static void StartTicking();
static void Tick(uint64_t number, uint64_t, uint64_t, uint64_t) {
    if (number != gTick) return;
    std::erase_if(gBlinkingPanels,
                  [](ObjectHeap* heap) { return !IsValidObjHeap(heap) || !BlinkListOf(heap) || !HeapGetWindow(heap); });
    gIsHighlighted = !gIsHighlighted && !gBlinkingPanels.empty();
    for (ObjectHeap* heap : gBlinkingPanels) RedrawBlinking(heap);
    if (!gBlinkingPanels.empty()) StartTicking();
}
// Always posts a new tick, since the pending one is lost when the user interface has ended meanwhile.
static void StartTicking() {
    const uint32_t now = MilliSecs(), interval = IntervalMs();
    if (MillisecCmp(gDueMs, now) <= 0 || gDueMs - now > interval) gDueMs = now + interval;
    PostUserProcAfterDelay(gDueMs - now, Tick, ++gTick);
}

void PanelMayBlink(ObjectHeap* heap) {
    if (!BlinkListOf(heap)) return;
    if (std::find(gBlinkingPanels.begin(), gBlinkingPanels.end(), heap) == gBlinkingPanels.end())
        gBlinkingPanels.push_back(heap);
    StartTicking();
}

void SetObjBlink(BasicObject* object, bool on) {
    OHExtension* const extension = object->heap->kind == kPanelHeap ? HeapExtension(object->heap) : nullptr;
    if (!extension || FindOwningArray(object) || on == ObjIsBlinking(object)) return;
    if (!on) {
        ObjListRemove(extension->blinkList, object);
        oUpdate(object, 0);
        return;
    }
    if (!extension->blinkList) extension->blinkList = NewObjList(object->heap, 0, kCrossListClass);
    if (!extension->blinkList || ObjListInsert(&extension->blinkList, object, ObjList::kAtEnd)) return;
    PanelMayBlink(object->heap);
}
bool ObjIsBlinking(const BasicObject* object) {
    const ObjList* const list = BlinkListOf(object->heap);
    return list && ObjListSearch(list, object) >= 0;
}

int32_t ObjBlinkDrawState(const BasicObject* object, int32_t state) {
    if (!(state & kDrawAll) || !ObjIsBlinking(object) || FindOwningArray(object)) return state;
    return gIsHighlighted ? kDrawBlinkOn : state;
}
