// Keeps a few large freed blocks of handles, for code that frees and makes them again and again.
#include <algorithm>
#include <cstdlib>
#include <list>
#include <new>

#include "mgcore/ConfigManager.h"
#include "mgcore/MemoryManagerPriv.h"
#include "mgcore/ThMutex.h"

namespace {

struct Entry {
    uint8_t* data;
    uint64_t capacity;
};

struct BufferCache {
    ThMutex mutex = nullptr;   // guards entries and total
    std::list<Entry> entries;  // newest first
    uint64_t total = 0;        // the sum of the capacities
    int32_t minBufferSize = 16384;
    int32_t maxEntries = 5;
    int32_t cleanUpThreshold = 31457280;

    bool IsTooFull() const { return entries.size() > size_t(maxEntries) || total > uint64_t(cleanUpThreshold); }
};
BufferCache* gCache;  // null unless the memory manager runs

void FreeBlock(uint8_t* data) {
    ASAN_UNPOISON_MEMORY_REGION(data, HeaderOf(data)->capacity);
    std::free(BlockOf(data));
}

bool Trim(BufferCache* cache, bool all) {
    for (bool hasFreed = false;; hasFreed = true) {
        uint8_t* oldest;
        {
            ThMutexScope lock(cache->mutex);
            if (cache->entries.empty() || (!all && !cache->IsTooFull())) return hasFreed;
            oldest = cache->entries.back().data;
            cache->total -= cache->entries.back().capacity;
            cache->entries.pop_back();
        }
        FreeBlock(oldest);
    }
}

}  // namespace

void BufferCacheCreate() {
    if (gCache) return;
    gCache = new BufferCache;
    ThMutexCreate(&gCache->mutex, "BufferCache");
}

void BufferCacheDestroy() {
    if (!gCache) return;
    BufferCacheFlush();
    ThMutexDestroy(gCache->mutex);
    delete gCache;
    gCache = nullptr;
}

void BufferCacheTrim() {
    if (gCache) Trim(gCache, false);
}
bool BufferCacheFlush() {
    return gCache && Trim(gCache, true);
}

void ReadBufferCacheConfig() {
    if (!gCache) return;
    int32_t minBufferSize = gCache->minBufferSize, maxEntries = gCache->maxEntries;
    int32_t cleanUpThreshold = gCache->cleanUpThreshold;
    CfgGetDefault(FourCC("I32 "), "SelectiveDeallocation.BufferCache.MinBufferSize", &minBufferSize);
    CfgGetDefault(FourCC("I32 "), "SelectiveDeallocation.BufferCache.MaxSize", &maxEntries);
    CfgGetDefault(FourCC("I32 "), "SelectiveDeallocation.BufferCache.CleanUpThreshold", &cleanUpThreshold);
    {
        ThMutexScope lock(gCache->mutex);
        gCache->minBufferSize = std::max(minBufferSize, 0);
        gCache->maxEntries = std::max(maxEntries, 0);
        gCache->cleanUpThreshold = std::max(cleanUpThreshold, 0);
    }
    BufferCacheTrim();
}

bool BufferCacheAccepts(uint64_t capacity) {
    return gCache && capacity >= uint64_t(gCache->minBufferSize) && capacity < uint64_t(gCache->cleanUpThreshold);
}

void BufferCacheAdd(uint8_t* data, uint64_t capacity) {
    BufferCache* cache = gCache;
    bool tooFull;
    try {
        // Made without the lock: when memory is full, the cache is emptied.
        std::list<Entry> fresh = {{data, capacity}};
        ThMutexScope lock(cache->mutex);
        cache->entries.splice(cache->entries.begin(), fresh);
        cache->total += capacity;
        ASAN_POISON_MEMORY_REGION(data, capacity);
        tooFull = cache->IsTooFull();
    } catch (const std::bad_alloc&) {
        std::free(BlockOf(data));
        return;
    }
    if (tooFull) BufferCacheTrim();
}

// Only a block of exactly this size can be used: the C library can't shrink one without moving it.
uint8_t* BufferCacheTake(size_t size, const Placement& place) {
    if (!BufferCacheAccepts(size)) return nullptr;
    ThMutexScope lock(gCache->mutex);
    for (auto entry = gCache->entries.begin(); entry != gCache->entries.end(); ++entry) {
        if (entry->capacity != size) continue;
        uint8_t* data = entry->data;
        const Placement held = PlacementOf(data);
        if (!held.alignment || held.alignment % place.alignment || held.offset != place.offset) return nullptr;
        gCache->entries.erase(entry);
        gCache->total -= size;
        ASAN_UNPOISON_MEMORY_REGION(data, size);
        HeaderOf(data)->size = size;                                            // a handle may have used less of it
        // The next owner must not answer for old damage.
        if (gMemorySettings.handleMode & kGuardWrite) WriteGuards(data, size);
        return data;
    }
    return nullptr;
}
