#include <algorithm>
#include <deque>
#include <mutex>
#include <vector>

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

static constexpr EventSource kSomeControl{nullptr, 5, kOfControl};
static std::vector<uint32_t> MakeQueues(size_t count) {
    std::vector<uint32_t> queues(count);
    for (uint32_t& queue : queues) {
        AllocEventQueue(0, &queue);
        const EventRegistration all[] = {{queue, InterfaceEvent(kSomeControl, kMouseMoveEvent), true}};
        ChangeEventRegistrations(all);
    }
    return queues;
}
static void DropQueues(const std::vector<uint32_t>& queues) {
    for (const uint32_t queue : queues) DestroyEventQueue(queue);
}

BENCH(EventToManyQueues, "a thousand events, each to 100 queues") {
    constexpr size_t kQueues = 100;
    constexpr int32_t kEvents = 1000;
    bench.Ours([] {
        const std::vector<uint32_t> queues = MakeQueues(kQueues);
        for (int32_t i = 0; i < kEvents; i++) RaiseEvent<MouseMoveD>(kSomeControl, kMouseMoveEvent, Point{1, 2});
        DropQueues(queues);
    });
    bench.Against("a shared pointer copied into 100 deques, each under its mutex", [] {
        struct Queue {
            std::mutex mutex;
            std::deque<EventPtr> events;
        };
        std::deque<Queue> queues(kQueues);
        for (int32_t i = 0; i < kEvents; i++) {
            const EventPtr event =
                std::make_shared<EventOf<MouseMoveD>>(MakeEventD(kSomeControl, kMouseMoveEvent), Point{1, 2});
            for (Queue& queue : queues) {
                const std::lock_guard hold(queue.mutex);
                queue.events.push_back(event);
            }
        }
        Keep(queues.back().events.size());
    });
}

BENCH(EventsFlushed, "200,000 events into four queues, and half of them flushed") {
    constexpr int32_t kEvents = 50000;
    static const EventPtr event =
        std::make_shared<EventOf<MouseMoveD>>(MakeEventD(kSomeControl, kMouseMoveEvent), Point{1, 2});
    bench.Ours([] {
        const std::vector<uint32_t> queues = MakeQueues(4);
        for (int32_t i = 0; i < kEvents; i++) OccurEvent(event);
        uint32_t flushed = 0, i = 0;
        FlushEvents(
            queues, [&](uint32_t, uint32_t, uint64_t) { return i++ % 2 == 0; }, &flushed);
        Keep(flushed);
        DropQueues(queues);
    });
    bench.Against("one vector, and std::erase_if", [] {
        std::mutex mutex;
        std::vector<EventPtr> events;
        for (int32_t i = 0; i < 4 * kEvents; i++) {
            const std::lock_guard hold(mutex);
            events.push_back(event);
        }
        uint32_t i = 0;
        Keep(std::erase_if(events, [&](const EventPtr&) { return i++ % 2 == 0; }));
    });
}
