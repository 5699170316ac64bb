/*
 * Measures the cost of an execution event told to one observer or to none, and of writing records
 * into a trace ring. Each benchmark hands its own code to Ours and a yardstick to Against. The
 * observer is added before its loop and removed after it, so the loop without observers doesn't
 * reach it. The ring benchmarks all go through one function and one ring, and differ only in the
 * number of threads and in whether a mutex surrounds each write.
 */
#include <mutex>
#include <thread>
#include <vector>

#include "Bench.h"
#include "execsys/ExecObservers.h"
#include "tracing/TraceRing.h"

namespace {
class Counter final : public ExecutionObserver {
public:
    void OnQueueElementRequeue(QE*) override { count++; }
    uint64_t count = 0;
};
}  // namespace

BENCH(ExecEventToObserver, "an event of a running program to one observer, a hundred million times") {
    constexpr int32_t kTimes = 100000000;
    // Static, so that both lambdas can use it without capturing it, and never deleted.
    static Counter& counter = *new Counter;
    bench.Ours([] {
        ExecObserverDispatcher& dispatcher = ExecObserverDispatcher::Instance();
        dispatcher.Initialize();
        dispatcher.AddObserver(&counter);
        for (int32_t i = 0; i < kTimes; i++) TellObservers<&ExecutionObserver::OnQueueElementRequeue>(nullptr);
        dispatcher.RemoveObserver(&counter);
    });
    // For each event ours looks at the four places where observers can be registered.
    bench.Against("a virtual call", [] {
        ExecutionObserver* observer = &counter;
        for (int32_t i = 0; i < kTimes; i++) {
            asm volatile("" : "+r"(observer));  // hides from the compiler which observer it is
            observer->OnQueueElementRequeue(nullptr);
        }
    });
}

BENCH(ExecEventToNobody, "the same without an observer") {
    constexpr int32_t kTimes = 100000000;
    bench.Ours([] {
        for (int32_t i = 0; i < kTimes; i++) TellObservers<&ExecutionObserver::OnQueueElementRequeue>(nullptr);
    });
    bench.Against("a relaxed atomic load", [] {
        static std::atomic<uint32_t> count{0};
        for (int32_t i = 0; i < kTimes; i++) Keep(count.load(std::memory_order_relaxed) != 0);
    });
}

static void WriteTraces(uint32_t threads, std::mutex* mutex) {
    constexpr uint32_t kRecords = 4000000;
    // The first call makes the ring, and all later calls write to the same one, whatever their
    // number of threads.
    static auto& ring = *new DoubleBufferedTraceWithoutMutex(51200);
    ring.Enable();
    const auto write = [threads, mutex] {
        const uint32_t payload[5] = {1, 2, 3, 4, 5};
        // The total is divided among the threads: one writes all 4,000,000 records, eight write
        // 500,000 each.
        for (uint32_t i = 0; i < kRecords / threads; i++) {
            // Without a mutex this lock owns nothing, and its end does nothing.
            const std::unique_lock lock = mutex ? std::unique_lock(*mutex) : std::unique_lock<std::mutex>();
            ring.Write(27 << 16, payload, sizeof payload);
        }
    };
    std::vector<std::thread> others;
    // Counts from 1 because the calling thread writes one of the shares itself.
    for (uint32_t i = 1; i < threads; i++) others.emplace_back(write);
    write();
    for (std::thread& one : others) one.join();
}
static std::mutex gRingMutex;
BENCH(TraceRecords, "four million trace records of 20 bytes") {
    bench.Ours([] { WriteTraces(1, nullptr); });
    bench.Against("the same ring under a mutex", [] { WriteTraces(1, &gRingMutex); });
}
BENCH(TraceRecordsOfThreads, "four million trace records of 20 bytes from eight threads") {
    bench.Ours([] { WriteTraces(8, nullptr); });
    bench.Against("the same ring under a mutex", [] { WriteTraces(8, &gRingMutex); });
}
