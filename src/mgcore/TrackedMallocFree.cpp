#include "mgcore/TrackedMallocFree.h"

#include <malloc.h>

#include <cstdlib>

#include "mgcore/MemoryManagerPriv.h"
#include "mgcore/ServiceRegistry.h"

void* TrackedMalloc(size_t size) {
    const MemorySettings& settings = gMemorySettings;
    if (settings.plain || !(settings.newMode & kGuardReserve)) return CMalloc(size);
    if (size > SIZE_MAX - kPtrExtra) return nullptr;
    auto* block = static_cast<uint8_t*>(CMalloc(size + kPtrExtra));
    if (!block) return nullptr;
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

void KeepFreedMemory() {
    constexpr int kLargestInHeap = 32 << 20;  // that the C library allows; larger blocks are mapped
    if (std::getenv("GLIBC_TUNABLES") || std::getenv("MALLOC_TRIM_THRESHOLD_")) return;  // the user has said it
    mallopt(M_MMAP_THRESHOLD, kLargestInHeap);
    mallopt(M_TRIM_THRESHOLD, 2 * kLargestInHeap);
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
