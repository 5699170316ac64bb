#include <cstdlib>
#include <vector>

#include "Bench.h"
#include "mgcore/MemoryManager.h"

BENCH(HandleNewDispose, "100000 handles of 64 bytes made, then freed") {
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

BENCH(HandleGetSize, "sizes of a million handles against reading them unchecked") {
    constexpr size_t kCount = 1000000;
    static std::vector<UHandle> all;
    for (size_t i = 0; i < kCount; i++) all.push_back(DSNewHandle(16));
    bench.Ours([] {
        int64_t sum = 0;
        for (UHandle h : all) sum += DSGetHandleSize(h);
        Keep(sum);
    });
    bench.Against("the size word", [] {
        int64_t sum = 0;
        for (UHandle h : all) sum += *reinterpret_cast<const int64_t*>(*h - 32);
        Keep(sum);
    });
    for (UHandle h : all) DSDisposeHandle(h);
    all.clear();
}
