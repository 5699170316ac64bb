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
