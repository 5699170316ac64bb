#include <iterator>

#include "qxrt/Events.h"

// The event type for each kind of event: its code without the upper three bits, which tell how the event is delivered.
static constexpr uint8_t kEventTypes[] = {
    0,  1,  66, 48, 5,  37, 36, 39, 43, 42, 29, 31, 32, 33, 41, 40, 64, 62, 38, 49, 60, 58, 56, 28, 30, 47, 4, 35, 59,
    57, 63, 61, 34, 0,  0,  0,  0,  51, 50, 11, 10, 14, 15, 24, 25, 19, 23, 16, 17, 18, 27, 52, 55, 54, 53, 9, 8,  20,
    22, 45, 46, 21, 26, 0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  6,  13, 12, 3,  2,  44, 7,  0,  0, 0};

void EventToEventTypeEnum(int32_t event, uint32_t* type) {
    constexpr uint32_t kKind = 0x1FFFFFFF, kUserEvent = 1000, kUserEventType = 65;
    const uint32_t kind = static_cast<uint32_t>(event) & kKind;
    if (!type) return;
    *type = kind < std::size(kEventTypes) ? kEventTypes[kind] : kind == kUserEvent ? kUserEventType : 0;
}
