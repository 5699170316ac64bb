/*
 * Zeroes memory; from 1 MiB up it drops whole pages, which Linux supplies zeroed on the next touch
 * if they are private and anonymous.
 */
#include "mgcore/ClearMemory.h"

#include <sys/mman.h>

#include <cstdint>
#include <cstring>

void ClearMemory(void* bytes, size_t size) {
    constexpr size_t kLarge = 1 << 20;
    constexpr uintptr_t kPage = 4096;
    auto* const start = static_cast<uint8_t*>(bytes);
    if (size >= kLarge) {
        // Bytes up to the next page boundary: an address ending in 0xF10 gives 0xF0, an aligned
        // one 0.
        const size_t before = -reinterpret_cast<uintptr_t>(start) & (kPage - 1);
        const size_t pages = (size - before) & ~(kPage - 1);
        if (!madvise(start + before, pages, MADV_DONTNEED)) {  // fails for pages that are locked in memory
            std::memset(start, 0, before);
            std::memset(start + before + pages, 0, size - before - pages);
            return;
        }
    }
    std::memset(start, 0, size);
}
