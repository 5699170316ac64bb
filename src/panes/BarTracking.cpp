/*
 * Turns what the user does on a scroll bar into a new scroll value. FollowScrollBar lets the
 * system track the bar, has ScrollStep translate arrows and page areas into distances, and pins
 * the sum with PinBarValue. Nothing is scrolled here: the caller gets the wanted value.
 */
#include "panes/BarTracking.h"

#include <algorithm>

#include "QXManager/Rectangles.h"
#include "heapobjs/CoordSystems.h"
#include "heapobjs/ObjectDrawing.h"
#include "qxrt/ScrollBars.h"

static constexpr int32_t kPosition = 0x3FFFFFFF;  // the bits of the thumb's position in answers of TrackSBarEvent

int32_t ScrollStep(int32_t code, const BarState& at, int32_t step, int32_t page) {
    enum Code { kUp = 2, kDown, kLeft, kRight, kPageUp, kPageDown, kPageLeft, kPageRight };
    // Negative codes carry the thumb's position, which becomes a distance from the present value.
    if (code < 0) return (code & kPosition) - at.value;
    switch (code) {
        case kUp:
        case kLeft:
            return -step;
        case kDown:
        case kRight:
            return step;
        case kPageUp:
        case kPageLeft:
            return -page;
        case kPageDown:
        case kPageRight:
            return page;
        default:
            return 0;
    }
}
void TurnWheelSideways(ActionRecord& record) {
    if (!record.scroll.horizontal) record.scroll = {0, -record.scroll.vertical};
}
int32_t PinBarValue(int64_t value, const BarState& at) {
    const int32_t last = at.isOpen ? INT32_MAX - at.visible : at.total - at.visible;
    // The present value always stays within the limits, so a bar beyond its end doesn't jump back:
    // with total 100, visible 30 and value 90 the upper limit is 90, not 70.
    return int32_t(std::clamp<int64_t>(value, std::min(0, at.value), std::max({0, last, at.value})));
}
bool FollowScrollBar(Part* bar, const BarState& at, bool vertical, int32_t step, int32_t page,
                     const ActionRecord& record, int32_t* wanted) {
    const ObjCoordSystemScope port(bar);
    const int64_t end = std::max<int64_t>(at.total, int64_t{at.value} + at.visible);
    // A total of 0x7FFFFFFF becomes 0x3FFFFFFF, which just fits.
    const int half = end > kPosition;  // positions that don't fit are halved for the system
    const int32_t code = TrackSBarEvent(&bar->bounds, PackPoint(record.where), record.event.what, at.value >> half,
                                        at.visible > 1 ? at.visible >> half : at.visible, at.total >> half, nullptr,
                                        nullptr, vertical, 0, 1);
    RedrawWhatCovers(bar);  // the system has drawn the bar over what lies in front of it
    const int64_t value =
        code < 0 ? int64_t{code & kPosition} << half : int64_t{at.value} + ScrollStep(code, at, step, page);
    *wanted = PinBarValue(value, at);
    // With code 0, wanted is the present value.
    return code;
}
