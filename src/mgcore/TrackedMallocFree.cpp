/*
 * Allocates and frees blocks, with room for guards around the data if the memory settings ask for
 * it, and tunes the C library's heap. TrackedFree finds the start of a block by the same settings
 * that TrackedMalloc used, so plain and kGuardReserve must not change while blocks are in use.
 */
#include "mgcore/TrackedMallocFree.h"

#include <malloc.h>
#include <sys/resource.h>
#include <unistd.h>

#include <algorithm>
#include <cstdio>
#include <cstdlib>

#include "mgcore/MemoryManagerPriv.h"
#include "mgcore/ServiceRegistry.h"

void* TrackedMalloc(size_t size) {
    const MemorySettings& settings = gMemorySettings;
    if (settings.plain || !(settings.newMode & kGuardReserve)) return CMalloc(size);
    // Otherwise the sum could wrap to a small block for a huge request.
    if (size > SIZE_MAX - kPtrExtra) return nullptr;
    auto* block = static_cast<uint8_t*>(CMalloc(size + kPtrExtra));
    if (!block) return nullptr;
    // The data begins two guard sizes into the block, and the first 8 bytes can hold its size.
    // TrackedFree steps back by the same distance.
    uint8_t* data = block + 2 * kGuardSize;
    if (settings.newMode & kGuardWrite) {
        *reinterpret_cast<uint64_t*>(block) = size;
        WriteGuards(data, size);
    }
    return data;
}

void TrackedFree(void* p) {
    const MemorySettings& settings = gMemorySettings;
    if (!p || settings.plain || !(settings.newMode & kGuardReserve)) return std::free(p);
    auto* data = static_cast<uint8_t*>(p);
    if (settings.newMode & kGuardCheck) CheckGuards(data, false);
    std::free(data - 2 * kGuardSize);
}

// The memory of the machine, or the part that a container or "ulimit" allows.
static int64_t UsableMemory() {
    int64_t memory = int64_t{sysconf(_SC_PHYS_PAGES)} * sysconf(_SC_PAGESIZE);
    for (const auto resource : {RLIMIT_DATA, RLIMIT_AS}) {
        rlimit limit;
        // RLIM_INFINITY is the largest rlim_t, so without a limit the minimum keeps the previous
        // value.
        if (!getrlimit(resource, &limit)) memory = static_cast<int64_t>(std::min<rlim_t>(memory, limit.rlim_cur));
    }
    for (const char* const name : {"/sys/fs/cgroup/memory.max", "/sys/fs/cgroup/memory/memory.limit_in_bytes"}) {
        FILE* const file = std::fopen(name, "re");
        long long limit;  // stays unread for "max", which means no limit
        if (file && std::fscanf(file, "%lld", &limit) == 1) memory = std::min<int64_t>(memory, limit);
        if (file) std::fclose(file);
    }
    return memory;
}

void KeepFreedMemory() {
    constexpr int64_t kLeast = 4 << 20, kMost = 64 << 20;  // for each thread; larger blocks are mapped by the C library
    constexpr int64_t kShare = 256;                        // so much of the usable memory
    if (std::getenv("GLIBC_TUNABLES") || std::getenv("MALLOC_TRIM_THRESHOLD_")) return;  // the user has decided already
    // 8 GB gives 32 MB; 1 GB or less gives 4 MB, and 16 GB or more gives 64 MB.
    const auto kept = static_cast<int>(std::clamp(UsableMemory() / kShare, kLeast, kMost));
    mallopt(M_TRIM_THRESHOLD, kept);
    // Setting a threshold also stops glibc from adjusting it while the process runs.
    mallopt(M_MMAP_THRESHOLD, kept / 2);
}

namespace {

class TrackedMallocFree_Service final : public RefcountedServiceObject_T<TrackedMallocFree_Service> {
    const char* GetName() const override { return "TrackedMallocFree"; }
    void GetDependencies(IServiceDependencyList& list) override { list.Add(GetMemoryManagerService()); }
};

}  // namespace

IServiceObject* GetTrackedMallocFreeService() {
    return TrackedMallocFree_Service::Instance();
}
