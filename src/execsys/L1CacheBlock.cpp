/*
 * Hands out cleared blocks on a 64-byte boundary and keeps the allocated address behind each,
 * where the release finds it.
 */
#include "execsys/L1CacheBlock.h"

#include <cstring>

#include "mgcore/MemoryManager.h"

// What was allocated is written down behind the block.
static constexpr size_t kBytes = 32768, kAlignment = 64;

void* NewL1CacheBlock() {
    const UPtr allocated = DSNewPClr(kBytes + kAlignment + sizeof(UPtr));
    if (!allocated) return nullptr;
    const size_t misaligned = reinterpret_cast<uintptr_t>(allocated) % kAlignment;
    // An address that is 16 past a boundary moves up by 48; the spare 64 bytes cover the largest
    // shift, 63.
    const UPtr block = allocated + (misaligned ? kAlignment - misaligned : 0);
    std::memcpy(block + kBytes, &allocated, sizeof allocated);
    return block;
}

void FreeL1CacheBlock(void** block) {
    if (!*block) return;
    UPtr allocated;
    std::memcpy(&allocated, static_cast<UPtr>(*block) + kBytes, sizeof allocated);
    DSDisposePtr(allocated);
    *block = nullptr;
}
