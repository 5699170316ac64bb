#include "execsys/CodeMemory.h"

#include <sys/mman.h>

#include <iterator>
#include <map>
#include <mutex>
#include <new>

// Regions lie at multiples of their size, so that the address of a block tells its region. A free range never reaches
// beyond the end of its region.
constexpr size_t kRegion = 4 << 20, kSharedMost = 64 << 10, kAlignment = 64;

static uint8_t* Map(size_t size) {
    void* const start = mmap(nullptr, size, PROT_READ | PROT_WRITE | PROT_EXEC, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
    return start == MAP_FAILED ? nullptr : static_cast<uint8_t*>(start);
}
static size_t OffsetInRegion(const uint8_t* address) {
    return reinterpret_cast<uintptr_t>(address) % kRegion;
}
static uint8_t* MapRegion() {
    uint8_t* const start = Map(2 * kRegion);
    if (!start) return nullptr;
    const size_t before = (kRegion - OffsetInRegion(start)) % kRegion;
    if (before) munmap(start, before);
    munmap(start + before + kRegion, kRegion - before);
    return start + before;
}

namespace {
struct SharedRegions {
    std::mutex mutex;
    std::map<uint8_t*, size_t> free;          // ranges by their start; neighbours are joined
    std::map<const uint8_t*, size_t> mapped;  // all regions, and blocks with a mapping of their own

    void Note(uint8_t* start, size_t size) try { mapped.emplace(start, size); } catch (const std::bad_alloc&) {
        munmap(start, size);
        throw;
    }
    bool Unmap(uint8_t* start, size_t size) {
        mapped.erase(start);
        return !munmap(start, size);
    }
};
}  // namespace
static SharedRegions& Regions() {
    // Never destroyed: VIs of static objects may go after everything else.
    static SharedRegions* const regions = new SharedRegions;
    return *regions;
}
static size_t SharedSize(size_t size) {
    return (size + kAlignment - 1) / kAlignment * kAlignment;
}

uint8_t* NewCodeMemory(size_t size) {
    const size_t wanted = SharedSize(size);
    SharedRegions& regions = Regions();
    const std::lock_guard lock(regions.mutex);
    try {
        if (size > kSharedMost) {
            uint8_t* const block = Map(size);
            if (block) regions.Note(block, size);
            return block;
        }
        auto range = regions.free.begin();
        while (range != regions.free.end() && range->second < wanted) ++range;
        if (range == regions.free.end()) {
            uint8_t* const region = MapRegion();
            if (!region) return nullptr;
            regions.Note(region, kRegion);
            range = regions.free.emplace(region, kRegion).first;
        }
        // Takes the end of the range, so that the start of the range and its node stay.
        range->second -= wanted;
        uint8_t* const block = range->first + range->second;
        if (!range->second) regions.free.erase(range);
        return block;
    } catch (const std::bad_alloc&) {
        return nullptr;
    }
}

void FreeCodeMemory(uint8_t* start, size_t size) {
    SharedRegions& regions = Regions();
    const std::lock_guard lock(regions.mutex);
    if (size > kSharedMost) {
        regions.Unmap(start, size);
        return;
    }
    size = SharedSize(size);
    auto next = regions.free.lower_bound(start);
    if (next != regions.free.end() && next->first == start + size && OffsetInRegion(next->first)) {
        size += next->second;
        next = regions.free.erase(next);
    }
    if (next != regions.free.begin() && OffsetInRegion(start)) {
        const auto before = std::prev(next);
        if (before->first + before->second == start) {
            start = before->first;
            size += before->second;
            regions.free.erase(before);
        }
    }
    if (size == kRegion && !regions.free.empty()) {  // the last region stays for the next program
        regions.Unmap(start, kRegion);
        return;
    }
    try {
        regions.free.emplace(start, size);
    } catch (const std::bad_alloc&) {
        // Without memory for its node the range stays unused.
    }
}

bool IsCodeMemory(const void* address) {
    const auto* const byte = static_cast<const uint8_t*>(address);
    SharedRegions& regions = Regions();
    const std::lock_guard lock(regions.mutex);
    const auto next = regions.mapped.upper_bound(byte);
    return next != regions.mapped.begin() && byte < std::prev(next)->first + std::prev(next)->second;
}

void FreeSpareCodeMemory() {
    SharedRegions& regions = Regions();
    const std::lock_guard lock(regions.mutex);
    std::erase_if(regions.free, [&regions](const auto& range) {
        return range.second == kRegion && regions.Unmap(range.first, kRegion);
    });
}
