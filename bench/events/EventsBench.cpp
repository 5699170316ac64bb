#include <algorithm>
#include <deque>
#include <mutex>
#include <vector>

#include "Bench.h"
#include "events/DynamicEvents.h"
#include "events/EventRecords.h"
#include "events/UserEvents.h"
#include "execsys/ExecServices.h"
#include "tdcore/SharedTDs.h"
#include "tdcore/TDContainerRefnum.h"
#include "typedesc/DSTM.h"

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
    // Our entries also have the event's time, number and kind, and the lock of its panel: 56 bytes instead of 16.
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
    // Ours finds the receivers of each event. The flush has to find out each time which of the four queues has the
    // newest event.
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

BENCH(UserEvents, "200,000 user events with a number, each posted, taken and done") {
    constexpr int32_t kEvents = 200000;
    bench.Ours([] {
        static ExecServices services;
        static const MgErr started = GetEventService()->Acquire();
        static DSTM& types = *new DSTM;
        static uint32_t number = 0, refnum = 0;
        if (!number) {
            types.AddTD(GetInt32TDR(), 0, &number);
            types.AddTD(MakeUserEventRefnumTD(GetInt32TDR()), 0, &refnum);
        }
        Keep(started);
        uint32_t event = UserEventCreate(nullptr, &types, number, 0), registration = 0;
        DynEventRegInfo** const record = DynEventAllocRegInfo(1, 0, &registration);
        DynEventEntry& entry = (*record)->entries[0];
        entry.type = kUserEventCode;
        entry.source = kSourceUserEvent;
        entry.types = &types;
        entry.valueType = static_cast<int32_t>(refnum);
        entry.parameterType = -1;
        entry.value = &event;
        DynEventRegister(nullptr, registration, record, 1, 0);
        EventQueue* const queue = QueueOfRegistration(registration);
        for (int32_t i = 0; i < kEvents; i++) {
            UserEventPost(nullptr, event, &types, number, &i, 1, 0);
            Keep(queue->Look(true).data);
            queue->Done();
        }
        DynEventFreeRegInfo(nullptr, 1, &registration, 0, 0, 0);
        UserEventDestroy(nullptr, event, 0);
    });
    // Ours also keeps the user event alive, locks the table of its receivers, and locks the queue again at the end.
    bench.Against("a deque of std::function under a mutex", [] {
        std::mutex mutex;
        std::deque<std::function<void()>> events;
        int32_t sum = 0;
        for (int32_t i = 0; i < kEvents; i++) {
            {
                const std::lock_guard hold(mutex);
                events.emplace_back([&sum, i, more = uint64_t{1}] { sum += i + static_cast<int32_t>(more); });
            }
            std::function<void()> event;
            {
                const std::lock_guard hold(mutex);
                event = std::move(events.front());
                events.pop_front();
            }
            event();
        }
        Keep(sum);
    });
}
