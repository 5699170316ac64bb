// Calls through references: their cost in addition to that of a plain call; and calls that nobody waits for.
#include <condition_variable>
#include <deque>
#include <future>
#include <mutex>
#include <thread>
#include <unordered_map>

#include "Bench.h"
#include "execsys/CleanupProcs.h"
#include "execsys/ExecServices.h"
#include "execsys/LoadedVI.h"
#include "mgcore/ThThread.h"
#include "qxrt/References.h"
#include "server/References.h"
#include "vi/VIDisposal.h"
#include "windows/MainLoop.h"

namespace {

constexpr int32_t kCalls = 100000;

// Counts the ended calls of either side; atomic because they can end on several threads.
std::atomic<int32_t> gDone;
int64_t CountOne(DSHeader*, QE*, int64_t) {
    gDone++;
    return kEndOfDiagram;
}

// Owns a program and one reference to it, through which the benchmarks make their calls. The
// options choose how the reference may be called.
struct Called {
    Called(uint32_t options, VIFlags flags) {
        GetMainLoopService()->Acquire();
        MustBe(!InitCleanupProcManager());
        program = std::make_unique<LoadedVI>(CountOne, std::vector<Terminal>{}, std::vector<LoadedVI*>{}, flags);
        program->Init();
        SetPurgeability(program->vi, false);  // owned by this object
        OpenRequest request;
        request.open = options | kOpenTrusted | kOpenStatic;
        // The type is passed just for references whose calls run in the background.
        if (options & kOpenRunsInBackground) request.type = program->vi.Settings().conPaneType;
        MustBe(!OpenVIRefCore(program->vi, request));
        refnum = request.ref->refnum;
    }
    ~Called() {
        // Released while the program to which it refers still exists.
        MustBe(!VIRefRelease(refnum));
        program.reset();
        DisposeCleanupProcManager();
        GetMainLoopService()->Release();
    }
    // Prepares a data space and starts the call on it without waiting for its end; the start is
    // skipped if the preparation fails.
    void Call() const {
        DataSpace* call;
        MustBe(!VIRefPrepNativeAsyncCall(refnum, &call) && !VIRefStartAsyncCall(refnum, call, nullptr));
    }
    const ExecServices services;
    std::unique_ptr<LoadedVI> program;
    uint32_t refnum;
};

// Calls the function on another thread, while this one runs the user interface.
template <class Function>
void Beside(Function function) {
    std::atomic<bool> hasEnded{false};
    std::thread caller([&] {
        function();
        hasEnded = true;
        SignalBGTask();
    });
    while (!hasEnded) WMainLoop(false);
    caller.join();
}

// A plain thread pool to compare with: Add puts work at the end of a deque, and the threads take
// it from the front. The mutex guards the deque and m_ends.
class Pool {
public:
    Pool() {
        // At least 2 threads, since hardware_concurrency may return 0.
        for (uint32_t i = 0; i < std::max(2u, std::thread::hardware_concurrency()); i++)
            m_threads.emplace_back([this] { Run(); });
    }
    ~Pool() {
        {
            // The flag changes under the mutex, so that a thread between its test and its wait
            // can't miss it.
            const std::lock_guard lock(m_mutex);
            m_ends = true;
        }
        m_changed.notify_all();
        for (std::thread& thread : m_threads) thread.join();
    }
    void Add(std::function<void()> work) {
        {
            const std::lock_guard lock(m_mutex);
            m_work.push_back(std::move(work));
        }
        m_changed.notify_one();
    }

private:
    void Run() {
        std::unique_lock lock(m_mutex);
        for (;;) {
            m_changed.wait(lock, [this] { return m_ends || !m_work.empty(); });
            // The deque is empty here just when the pool ends, so work that is still queued at
            // that time is finished first.
            if (m_work.empty()) return;
            const std::function<void()> work = std::move(m_work.front());
            m_work.pop_front();
            // Unlocked while the work runs, so that other threads can take the next piece and the
            // work itself may call Add.
            lock.unlock();
            work();
            lock.lock();
        }
    }
    std::mutex m_mutex;
    std::condition_variable m_changed;
    std::deque<std::function<void()>> m_work;
    std::vector<std::thread> m_threads;
    bool m_ends = false;
};

// Compares the preparation of calls, without starting them, on the given number of threads at
// once.
void ComparePreparing(Bench& bench, int32_t threads) {
    const Called called(kOpenDirect | kOpenReserve, {});
    // Uses the calling thread too: 8 threads are 7 new ones and this one, and for 1 no thread is
    // started.
    const auto onAll = [threads](const std::function<void()>& work) {
        std::vector<std::thread> all;
        for (int32_t i = 1; i < threads; i++) all.emplace_back(work);
        work();
        for (std::thread& thread : all) thread.join();
    };
    bench.Ours([&, onAll] {
        onAll([&] {
            for (int32_t i = 0; i < kCalls; i++) {
                DataSpace* target;
                MustBe(!VIRefPrepNativeCall(called.refnum, &target));
                // Pairs each preparation with its end, so that none is left open when the
                // reference is released.
                MustBe(!VIRefFinishNativeCall(called.refnum));
            }
        });
    });
    std::mutex mutex;
    // The entry is there from the start, so the search below finds it and needs no check.
    std::unordered_map<uint32_t, int32_t> calls{{called.refnum, 0}};
    const auto change = [&](int32_t by) {
        const std::lock_guard lock(mutex);
        calls.find(called.refnum)->second += by;
    };
    bench.Against("a look-up under a mutex", [&] {
        onAll([&] {
            // Two changes, each with its own lock: 200,000 locks on each thread.
            for (int32_t i = 0; i < kCalls; i++) change(1), change(-1);
        });
    });
}

}  // namespace

// Ours is slower: it also checks whether the reference may still be called.
BENCH(PreparedCalls, "100000 calls prepared and finished") {
    ComparePreparing(bench, 1);
}
BENCH(PreparedCallsOnEightThreads, "100000 calls prepared and finished, on each of 8 threads") {
    ComparePreparing(bench, 8);
}

BENCH(ForgottenCalls, "100000 empty calls that nobody waits for") {
    const Called called(kOpenCallAndForget, viHasClones);
    bench.Ours([&] {
        // Reset in each round, since the waits compare it with kCalls.
        gDone = 0;
        Beside([&] {
            for (int32_t i = 0; i < kCalls; i++) called.Call();
            while (gDone < kCalls) ThSleep(0);
        });
    });
    Pool pool;
    bench.Against("a pool with a deque", [&] {
        gDone = 0;
        for (int32_t i = 0; i < kCalls; i++) pool.Add([] { gDone++; });
        while (gDone < kCalls) ThSleep(0);
    });
}

BENCH(CollectedCalls, "100000 empty calls whose ends are collected") {
    const Called called(kOpenCallAndCollect, viHasClones);
    // The calls are started and collected in 1000 batches of 100, so at most 100 await collection
    // at a time.
    constexpr int32_t kAtOnce = 100;
    bench.Ours([&] {
        Beside([&] {
            // The join takes a waiter, but the handler here does nothing: the loop below asks
            // again by itself.
            JoinWaiter waiter{AllocOccur(), 0, UINT32_MAX, 0, 0};
            waiter.handler = AllocOccurHdlr(
                waiter.occurrence, [](void*) {}, nullptr);
            for (int32_t i = 0; i < kCalls; i += kAtOnce) {
                for (int32_t call = 0; call < kAtOnce; call++) called.Call();
                for (int32_t collected = 0; collected < kAtOnce;) {
                    DataSpace* call;
                    // Nonzero means that no call was joined, so nothing is counted and the loop
                    // asks again after giving way to other threads.
                    if (ACBRTryJoin(called.refnum, &call, &waiter, nullptr)) {
                        ThSleep(0);
                        continue;
                    }
                    // Hands back the data space of the joined call before the next one is asked
                    // for.
                    MustBe(!ACBRReturnJoinedDS(called.refnum, call));
                    collected++;
                }
            }
            // The handler is removed before its occurrence, and both after the last batch has been
            // collected.
            DeallocOccurHdlr(waiter.handler);
            DeallocOccur(waiter.occurrence);
        });
    });
    Pool pool;
    bench.Against("futures out of a pool", [&] {
        for (int32_t i = 0; i < kCalls; i += kAtOnce) {
            std::vector<std::future<void>> ends;
            for (int32_t call = 0; call < kAtOnce; call++) {
                // Shared, because std::function needs work that can be copied, and a packaged_task
                // can only be moved.
                const auto task = std::make_shared<std::packaged_task<void()>>([] { gDone++; });
                ends.push_back(task->get_future());
                pool.Add([task] { (*task)(); });
            }
            // Waits until the task has ended, so that one batch is over before the next starts.
            for (std::future<void>& end : ends) end.get();
        }
    });
}
