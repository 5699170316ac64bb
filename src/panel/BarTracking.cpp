/*
 * Turns a mouse event on a scroll bar into the position that the user wants.
 */
#include "panel/BarTracking.h"

#include <algorithm>

#include "QXManager/Rectangles.h"
#include "panel/CoordSystems.h"
#include "qxrt/ScrollBars.h"

bool FollowScrollBar(Part* bar, const BarState& at, bool vertical, int32_t step, int32_t page,
                     const ActionRecord& record, int32_t* wanted) {
    enum Code { kUp = 2, kDown, kLeft, kRight, kPageUp, kPageDown, kPageLeft, kPageRight };
    constexpr int32_t kPosition = 0x3FFFFFFF;
    const ObjCoordSystemScope port(bar);
    const int32_t code = TrackSBarEvent(&bar->bounds, PackPoint(record.where), record.event.what, at.value, at.visible,
                                        at.total, nullptr, nullptr, vertical, 0, 1);
    // A negative code carries a position in its low 30 bits; others move from the present value.
    // The upper limit never lies below that value: with 100 in total, 30 visible and a value of
    // 80, a step down stays at 80 and doesn't jump back to 70.
    int64_t value = code < 0 ? code & kPosition : at.value;
    if (code == kUp || code == kLeft) value -= step;
    if (code == kDown || code == kRight) value += step;
    if (code == kPageUp || code == kPageLeft) value -= page;
    if (code == kPageDown || code == kPageRight) value += page;
    *wanted = int32_t(std::clamp<int64_t>(value, 0, std::max(at.total - at.visible, at.value)));
    return code;
}
