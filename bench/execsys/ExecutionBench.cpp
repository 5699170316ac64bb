/*
 * Measures two kinds of handover in the execution system against standard library counterparts:
 * programs that repeatedly give up their thread, and doubles that pass through a queue. In the
 * first, both sides count finished programs down in gLeft, which the measuring thread sets before
 * it starts the work and then watches until it is zero. Each benchmark holds an ExecServices for
 * its whole length, so that the run queues and refnums have their services.
 */
#include <condition_variable>
#include <deque>
#include <functional>
#include <mutex>
#include <thread>
#include <vector>

#include "Bench.h"
#include "ExecServices.h"
#include "execsys/Clumps.h"
#include "tdcore/SharedTDs.h"
#include "typedesc/DSTM.h"

namespace {

constexpr int32_t kPrograms = 64, kTurns = 2000;

std::atomic<int32_t> gLeft;

void WaitForAll() {
    while (gLeft) std::this_thread::yield();
}

// A pool with as many threads, which take work from one queue.
class Pool {
public:
    explicit Pool(int32_t threads) {
        for (int32_t i = 0; i < threads; i++) m_threads.emplace_back([this] { Run(); });
    }
    ~Pool() {
        {
            const std::lock_guard lock(m_mutex);
            // Set under the lock, so that a thread which has just tested the condition and is
            // about to sleep can't miss the notification.
            m_ends = true;
        }
        m_wake.notify_all();
        for (std::thread& thread : m_threads) thread.join();
    }
    void Post(std::function<void()> task) {
        {
            const std::lock_guard lock(m_mutex);
            m_tasks.push_back(std::move(task));
        }
        m_wake.notify_one();
    }

private:
    void Run() {
        for (std::unique_lock lock(m_mutex);;) {
            m_wake.wait(lock, [this] { return m_ends || !m_tasks.empty(); });
            // Once the wait is over, an empty queue means that the pool ends. Tasks still queued
            // at that time are run first.
            if (m_tasks.empty()) return;
            const std::function<void()> task = std::move(m_tasks.front());
            m_tasks.pop_front();
            // The task runs unlocked because it may call Post, which takes the same non-recursive
            // mutex.
            lock.unlock();
            task();
            lock.lock();
        }
    }
    std::mutex m_mutex;
    std::condition_variable m_wake;
    std::deque<std::function<void()>> m_tasks;
    bool m_ends = false;
    std::vector<std::thread> m_threads;
};

// States run from 1 to 2000: state 1 returns -2, to be resumed at 2, and state 2000 counts the
// program off and returns 0.
int64_t Yield(DSHeader*, QE*, int64_t state) {
    if (state < kTurns) return -(state + 1);
    gLeft--;
    return 0;
}

}  // namespace

BENCH(ClumpsTakeTurns, "64 programs that give control back 2000 times each, on the threads of one run queue") {
    const ExecServices services;
    CProcs code = {{}, {Yield}};
    std::vector<DSHeader> headers(kPrograms);
    for (DSHeader& header : headers) {
        header.cprocs = &code;
        header.priority = 1;
        header.topQE.owner = header.topQE.codeOwner = &header;
    }
    bench.Ours([&] {
        gLeft = kPrograms;
        for (DSHeader& header : headers) {
            header.topQE.resumeState = 1;
            EnqPrRunQ(2, &header.topQE);
        }
        WaitForAll();
    });
    Pool pool(OwnRunQ(2)->Contexts());
    // Refers to itself, so that each turn posts the next: run(1) to run(2000) make 2000 tasks per
    // program, as many as the calls of Yield.
    std::function<void(int32_t)> run = [&](int32_t turn) {
        if (turn < kTurns)
            pool.Post([&run, turn] { run(turn + 1); });
        else
            gLeft--;
    };
    bench.Against("std::function through a pool", [&] {
        gLeft = kPrograms;
        for (int32_t i = 0; i < kPrograms; i++) pool.Post([&run] { run(1); });
        WaitForAll();
    });
}

// Ours is slower: it looks up the refnum, of which a queue may have several, and its buffer can have elements of any
// type.
BENCH(QueueOfDoubles, "a million numbers in and out of a queue") {
    constexpr int32_t kNumbers = 1000000;
    const ExecServices services;
    DSTM types;
    uint32_t type = 0, refnum = 0;
    types.AddTD(GetFloat64TDR(), 0, &type);
    QueueObtain(nullptr, nullptr, &types, static_cast<int32_t>(type), 1, nullptr, &refnum, -1, 0);
    RelaunchData record = {};
    InitRelaunchData(
        &record, nullptr, refnum, 0, [](void*) {}, nullptr, 0, 0);
    bench.Ours([&] {
        double value = 1;
        // The queue grows to a million elements before the first is taken, as the deque does
        // below.
        for (int32_t i = 0; i < kNumbers; i++) QueueEnqueue(nullptr, refnum, 2, &value, -1, &record);
        for (int32_t i = 0; i < kNumbers; i++) QueueDequeue(nullptr, refnum, &value, -1, &record, 0);
    });
    std::mutex mutex;
    std::deque<double> numbers;
    bench.Against("std::deque under a mutex", [&] {
        for (int32_t i = 0; i < kNumbers; i++) {
            const std::lock_guard lock(mutex);
            numbers.push_back(i);
        }
        for (int32_t i = 0; i < kNumbers; i++) {
            const std::lock_guard lock(mutex);
            Keep(numbers.front());
            numbers.pop_front();
        }
    });
    UninitRelaunchData(&record);
    QueueRelease1(nullptr, refnum, 0, nullptr, nullptr, -1, nullptr, 0);
}
