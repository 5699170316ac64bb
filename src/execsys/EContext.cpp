/*
 * Keeps one context pointer for each thread and answers questions about the calling thread from
 * it.
 */
#include "execsys/EContext.h"

#include <cstdlib>
#include <cstring>

static thread_local EContext* gCurrentContext;

EContext* GetCurrentEContext() {
    return gCurrentContext;
}
void SetCurrentEContext(EContext* context) {
    gCurrentContext = context;
}
void* NewL1CacheBlock() {
    constexpr size_t kAlignment = 64, kSize = 32768;
    // aligned_alloc wants a size that is a multiple of the alignment: 32768 is 512 * 64.
    void* const block = std::aligned_alloc(kAlignment, kSize);
    if (block) std::memset(block, 0, kSize);
    return block;
}
QE* GetCurrentQE() {
    return gCurrentContext ? gCurrentContext->currentElement : nullptr;
}
bool IsUIThreadContext() {
    return gCurrentContext && !gCurrentContext->queueIndex;
}
