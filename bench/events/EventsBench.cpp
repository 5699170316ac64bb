#include "Bench.h"
#include "events/EventRecords.h"

BENCH(EventNotRegistered, "a hundred million times whether anybody waits for moves of the mouse: nobody does") {
    constexpr int32_t kTimes = 100000000;
    bench.Ours([] {
        const EventSource source{nullptr, 5, kOfControl};
        for (int32_t i = 0; i < kTimes; i++) Keep(IsEventRegistered(source, kMouseMoveEvent));
    });
    bench.Against("a relaxed atomic load", [] {
        static uint32_t count;
        for (int32_t i = 0; i < kTimes; i++) Keep(__atomic_load_n(&count, __ATOMIC_RELAXED) != 0);
    });
}
