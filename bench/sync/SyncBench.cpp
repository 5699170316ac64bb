/*
 * Compares locks on data value references, and a real-time FIFO, with standard containers behind
 * mutexes. For the locks, TwoValues prepares a header and a lock record once; each Increment then
 * locks both values, changes them through the pointers that the lock has stored, and unlocks.
 * OnThreads drives both competitors in the same way. A service is acquired before its references
 * or FIFOs are made.
 */
#include <deque>
#include <filesystem>
#include <memory>
#include <mutex>
#include <thread>
#include <unordered_map>
#include <vector>

#include "Bench.h"
#include "TestApp.h"
#include "execsys/DSHeader.h"
#include "mgcore/MGAppInterface.h"
#include "mgcore/ServiceRegistry.h"
#include "sync/DataValueReferences.h"
#include "sync/RTFIFO.h"
#include "tdcore/SharedTDs.h"
#include "typedesc/DSTM.h"

namespace {

// A program that locks two values at the same time.
struct TwoValues {
    // The header is given the caller's type map, so the map has to outlive this object;
    // CompareDataValueLocks declares it before the programs, which are therefore destroyed first.
    TwoValues(DSTM* types, uint32_t type) {
        header->typeMap = types;
        header->topQE.owner = header.get();
        record->count = 2;
        for (uint32_t i = 0; i < 2; i++) {
            int32_t value = 0;
            NewDataValueReference(header.get(), &record->elements[i].refnum, &value, type);
            // The record now holds addresses inside this object, so a TwoValues must stay where it
            // was built. The caller keeps each one behind a unique_ptr.
            record->elements[i].output = &values[i];
            record->elements[i].type = type;
        }
    }
    // The pointers in values are null until the first lock fills them, and are used only between
    // lock and unlock.
    void Increment() {
        DataValueReferenceLock(record, &header->topQE, nullptr, 0);
        for (void* value : values) ++*static_cast<int32_t*>(value);
        DataValueReferenceUnlock(record, &header->topQE);
    }

    std::unique_ptr<DSHeader> header = std::make_unique<DSHeader>();
    // The record ends in a variable number of elements, so raw bytes hold it: 16 for its start and
    // two elements. A larger count needs more room both here and in values. Fields that the
    // constructor doesn't set stay zero.
    alignas(64) uint8_t bytes[16 + 2 * sizeof(DVRLockElement)] = {};
    DVRLockRecord* const record = reinterpret_cast<DVRLockRecord*>(bytes);
    void* values[2] = {};
};

// Index 0 runs on the calling thread, so a count of 1 starts no thread and 4 starts three. It
// returns when all have finished.
void OnThreads(size_t count, const std::function<void(size_t)>& run) {
    std::vector<std::thread> threads;
    for (size_t i = 1; i < count; i++) threads.emplace_back(run, i);
    run(0);
    for (std::thread& thread : threads) thread.join();
}

// Each thread has its own values.
void CompareDataValueLocks(Bench& bench, size_t threads) {
    constexpr int32_t kTimes = 500000;
    TestApp app;
    GetDataValueReferencesService()->Acquire();
    DSTM types;
    uint32_t type;
    types.AddTD(GetInt32TDR(), 0, &type);
    std::vector<std::unique_ptr<TwoValues>> programs;
    for (size_t i = 0; i < threads; i++) programs.push_back(std::make_unique<TwoValues>(&types, type));
    bench.Ours([&] {
        OnThreads(threads, [&](size_t thread) {
            for (int32_t i = 0; i < kTimes; i++) programs[thread]->Increment();
        });
    });

    struct Value {
        std::mutex mutex;
        int32_t value = 0;
    };
    // This one mutex guards the map for all threads, so their look-ups compete although their
    // values are separate.
    std::mutex mutex;
    std::unordered_map<size_t, std::shared_ptr<Value>> known;
    for (size_t i = 0; i < 2 * threads; i++) known[i] = std::make_shared<Value>();
    const auto find = [&](size_t key) {
        const std::lock_guard lock(mutex);
        // The copied shared pointer keeps the value alive after the map is unlocked. The key must
        // exist: only 0 to 2 * threads - 1 are filled in.
        return known.find(key)->second;
    };
    // The alternative takes as many locks. Ours also checks each reference and its type, and remembers which program
    // has the value.
    bench.Against("a map of shared pointers to values with a mutex", [&] {
        OnThreads(threads, [&](size_t thread) {
            for (int32_t i = 0; i < kTimes; i++) {
                // Thread 1 uses the keys 2 and 3, for example.
                const auto a = find(2 * thread), b = find(2 * thread + 1);
                const std::scoped_lock lock(a->mutex, b->mutex);
                a->value++;
                b->value++;
            }
        });
    });
    GetDataValueReferencesService()->Release();
}

}  // namespace

BENCH(DataValueLock, "500000 times two values locked, changed and unlocked") {
    CompareDataValueLocks(bench, 1);
}
BENCH(DataValueLockThreads, "the same on each of 4 threads") {
    CompareDataValueLocks(bench, 4);
}

BENCH(RTFIFO, "a million elements of 8 bytes written and read") {
    constexpr int64_t kTimes = 1000000;
    TestApp app;
    // The path is derived from the executable, so the working directory doesn't matter.
    MGSetAppPath((std::filesystem::read_symlink("/proc/self/exe").parent_path() / "../standins/").c_str());
    GetRealTimeFIFOsService()->Acquire();
    RTFIFOSysInit();
    uint32_t refnum;
    RTFIFOCreateCore(GetInt64TDR(), 16, 1, 0, nullptr, 0, 8, 0, 0, true, false, nullptr, &refnum, nullptr, false);
    bench.Ours([refnum] {
        int64_t value;
        // Each write is followed by its read, so the FIFO holds one element at most.
        for (int64_t i = 0; i < kTimes; i++) {
            RTFIFOWrite(&refnum, &i, 0, nullptr, 0, 0, 0);
            RTFIFORead(&refnum, &value, 0, nullptr, 0, 0, 0);
            Keep(value);
        }
    });
    std::mutex mutex;
    std::deque<int64_t> elements;
    // Ours also looks up the refnum, and calls the library of the FIFOs, which contains the lock.
    bench.Against("std::deque under a mutex", [&] {
        for (int64_t i = 0; i < kTimes; i++) {
            {
                // The inner block ends this lock before the next one; a thread must not lock a
                // std::mutex that it already holds.
                const std::lock_guard lock(mutex);
                elements.push_back(i);
            }
            const std::lock_guard lock(mutex);
            Keep(elements.front());
            elements.pop_front();
        }
    });
    GetRealTimeFIFOsService()->Release();
    // Later benchmarks in this process shouldn't inherit the path.
    MGSetAppPath(nullptr);
}
