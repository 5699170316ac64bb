/*
 * Times handles against malloc, realloc and plain memory reads. Work takes the functions that
 * allocate and release, so that handles and malloc go through the same sequence of sizes, and
 * OnThreads repeats such a job on several threads. Further benchmarks cover large arrays, bulk
 * allocation and growth, and the last two query a million handles that are made before the timing.
 */
#include <cstdlib>
#include <cstring>
#include <thread>
#include <vector>

#include "Bench.h"
#include "mgcore/MemoryManager.h"

// Always has a thousand blocks of 16 bytes to 1 KB, and replaces them one after the other.
template <class New, class Free>
static void Work(New makeNew, Free release) {
    constexpr size_t kLive = 1000, kRounds = 1000;
    // The element type is whatever makeNew returns, a UHandle or a void*.
    std::vector<decltype(makeNew(size_t{}))> all(kLive);
    for (size_t round = 0; round < kRounds; round++) {
        for (size_t i = 0; i < kLive; i++) {
            // In the first round the slots are still empty and there is nothing to release.
            if (round) release(all[i]);
            // Sizes run from 16 to 16 + 1008 = 1024 bytes; slot 1 gets 53 in round 0 and 154 in
            // round 1.
            Keep(all[i] = makeNew(16 + (i * 37 + round * 101) % 1009));
        }
    }
    for (auto one : all) release(one);
}
// Each thread gets its own copy of run, and the call returns when all have ended.
template <class Run>
static void OnThreads(int count, Run run) {
    std::vector<std::thread> threads;
    for (int i = 0; i < count; i++) threads.emplace_back(run);
    for (std::thread& thread : threads) thread.join();
}
static void WorkWithHandles() {
    Work([](size_t size) { return DSNewHandle(size); }, [](UHandle h) { DSDisposeHandle(h); });
}
static void WorkWithMalloc() {
    Work([](size_t size) { return std::malloc(size); }, [](void* p) { std::free(p); });
}

BENCH(HandleNewDispose, "a million handles of 16 bytes to 1 KB, a thousand at a time") {
    bench.Ours(WorkWithHandles);
    bench.Against("malloc and free", WorkWithMalloc);
}

BENCH(HandleNewDisposeThreads, "the same on each of 8 threads") {
    bench.Ours([] { OnThreads(8, WorkWithHandles); });
    bench.Against("malloc and free", [] { OnThreads(8, WorkWithMalloc); });
}

// The memory that a program uses in each iteration of a loop, on its own thread.
BENCH(HandlesOfLoop, "four arrays of 1 MB made, filled and freed 100 times on another thread") {
    constexpr size_t kSize = 1 << 20, kArrays = 4;
    // array(i) must give a pointer to a data pointer, since the memset goes through one
    // dereference; a handle has this form too.
    const auto turns = [](auto array, auto release) {
        OnThreads(1, [=] {
            for (int turn = 0; turn < 100; turn++) {
                decltype(array(size_t{})) all[kArrays];
                for (size_t i = 0; i < kArrays; i++) std::memset(*(all[i] = array(i)), turn, kSize);
                Keep(all);
                for (auto one : all) release(one);
            }
        });
    };
    bench.Ours([=] { turns([](size_t) { return DSNewHandle(kSize); }, [](UHandle h) { DSDisposeHandle(h); }); });
    std::vector<std::vector<uint8_t>> kept(kArrays, std::vector<uint8_t>(kSize));
    // Pointers to the kept arrays, so that &data[i] has the same form as a handle. The vector is
    // complete before the timing, so these addresses stay put.
    std::vector<uint8_t*> data;
    for (auto& one : kept) data.push_back(one.data());
    bench.Against("arrays that are kept", [&] { turns([&](size_t i) { return &data[i]; }, [](uint8_t**) {}); });
}

BENCH(HandleBulk, "100000 handles of 64 bytes made, then freed") {
    constexpr size_t kCount = 100000, kSize = 64;
    bench.Ours([] {
        std::vector<UHandle> all(kCount);
        for (UHandle& h : all) h = DSNewHandle(kSize);
        for (UHandle h : all) DSDisposeHandle(h);
    });
    bench.Against("malloc and free", [] {
        std::vector<void*> all(kCount);
        for (void*& p : all) Keep(p = std::malloc(kSize));
        for (void* p : all) std::free(p);
    });
}

// Ours is slower: at 1 MB it moves the data once, to the start of a page, which takes three quarters of the time.
BENCH(HandleGrow, "a handle grown to 8 MB in steps of 64 KB") {
    constexpr size_t kStep = 65536, kSteps = 128;
    bench.Ours([] {
        UHandle h = DSNewHandle(8);
        for (size_t i = 1; i <= kSteps; i++) {
            // The data is reached through h again after each resize, as the block may have moved.
            // The byte written is the last one: 65535 at first, 8388607 at the end.
            DSSetHandleSize(h, i * kStep);
            (*h)[i * kStep - 1] = 1;
        }
        DSDisposeHandle(h);
    });
    bench.Against("realloc", [] {
        auto* p = static_cast<char*>(std::malloc(8));
        for (size_t i = 1; i <= kSteps; i++) {
            p = static_cast<char*>(std::realloc(p, i * kStep));
            p[i * kStep - 1] = 1;
            Keep(p);
        }
        std::free(p);
    });
}

// A million handles, whose sizes can also be read without a check.
struct ManyHandles {
    std::vector<UHandle> all;
    ManyHandles() : all(1000000) {
        for (UHandle& h : all) h = DSNewHandle(16);
    }
    // A copy of this object would dispose the same handles again, so the benchmarks hold one and
    // capture it by reference.
    ~ManyHandles() {
        for (UHandle h : all) DSDisposeHandle(h);
    }
    void ReadUnchecked() const {
        int64_t sum = 0;
        // Takes the 64-bit word 32 bytes before the data as the size, so it depends on the layout
        // of the blocks and must change with it.
        for (UHandle h : all) sum += *reinterpret_cast<const int64_t*>(*h - 32);
        Keep(sum);
    }
};

// Ours is slower: it first checks that this is a valid handle.
BENCH(HandleGetSize, "sizes of a million handles against reading them unchecked") {
    const ManyHandles handles;
    bench.Ours([&] {
        int64_t sum = 0;
        for (UHandle h : handles.all) sum += DSGetHandleSize(h);
        Keep(sum);
    });
    bench.Against("the size word", [&] { handles.ReadUnchecked(); });
}

BENCH(HandleCheck, "a million handles checked") {
    const ManyHandles handles;
    bench.Ours([&] {
        int32_t sum = 0;
        // Adds the results up so that each check is used.
        for (UHandle h : handles.all) sum += DSCheckHandle(h);
        Keep(sum);
    });
    bench.Against("reading the size word", [&] { handles.ReadUnchecked(); });
}
