/*
 * Sends a million events from eight threads to one reader, through the program's event queue and
 * through a deque under a mutex. Deliver serves both: it starts the posting threads, takes events
 * on the calling thread until all have come, and then joins. Make stores the thread and a running
 * number in the event, from which Deliver checks the order.
 */
#include "windows/EventQueue.h"

#include <deque>
#include <mutex>
#include <thread>
#include <vector>

#include "Bench.h"

namespace {

// kThreads must divide kEvents, here into 125000 for each thread. With a remainder, fewer events
// would be posted than Deliver waits for, and its loop would not end.
constexpr uint64_t kThreads = 8, kEvents = 1000000;

// Checks that the events of each thread arrive in their order.
template <class Post, class Take>
void Deliver(Post post, Take take) {
    std::vector<std::thread> threads;
    for (uint64_t thread = 0; thread < kThreads; thread++)
        threads.emplace_back([=] {
            for (uint64_t i = 0; i < kEvents / kThreads; i++) post(thread, i);
        });
    uint64_t next[kThreads] = {};
    for (uint64_t left = kEvents; left;) {
        WEvent event;
        if (!take(&event)) continue;
        // next holds the number due from each thread: a lost, repeated or overtaken event ends the
        // program, while events of different threads may mix.
        if (next[event.data[0]]++ != event.data[1]) abort();
        left--;
    }
    for (std::thread& thread : threads) thread.join();
}
WEvent Make(uint64_t thread, uint64_t i) {
    WEvent event = {};
    event.what = weUser;
    event.window = kApplicationWindow;
    event.data[0] = thread;
    event.data[1] = i;
    return event;
}

}  // namespace

BENCH(PostedEvents, "a million events from 8 threads") {
    bench.Ours([] {
        if (InitEventQueue()) abort();
        Deliver([](uint64_t thread, uint64_t i) { PostEventToQueue(Make(thread, i), false); },
                [](WEvent* out) { return GetNextQueuedEvent(out); });
        DisposeEventQueue();
    });
    // Ours also wakes the main loop, and checks for each event whether it is held back.
    bench.Against("std::mutex and std::deque", [] {
        // Static, so the lambdas need no capture. A run takes out all that it posted, which leaves
        // the deque empty for the next.
        static std::mutex mutex;
        static std::deque<WEvent> events;
        Deliver(
            [](uint64_t thread, uint64_t i) {
                const WEvent event = Make(thread, i);
                const std::lock_guard hold(mutex);
                events.push_back(event);
            },
            [](WEvent* out) {
                const std::lock_guard hold(mutex);
                if (events.empty()) return false;
                *out = events.front();
                events.pop_front();
                return true;
            });
    });
}
