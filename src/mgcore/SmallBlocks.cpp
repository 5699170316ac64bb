// Free blocks of small handles. Each thread keeps at most two chains of every size class; further chains are kept here
// for any thread, up to a limit, and then go back to the C library.
#include <pthread.h>

#include <cstdlib>

#include "mgcore/MemoryManagerPriv.h"

namespace {

constexpr size_t kMostSharedBytes = 32 << 20;

pthread_mutex_t gMutex = PTHREAD_MUTEX_INITIALIZER;  // guards the variables below
// Each entry is a stack of chains: nextChain in a chain's first block leads to the next chain, and
// next links the blocks within a chain. A chain kept here has exactly SmallChainLength blocks, so
// its count and bytes are known without a walk.
SmallBlock* gChains[kSmallClasses];
size_t gSharedBytes;

size_t ChainBytes(size_t blockClass) {
    return SmallChainLength(blockClass) * SmallBlockSize(blockClass);
}

class Lock {
public:
    Lock() { pthread_mutex_lock(&gMutex); }
    ~Lock() { pthread_mutex_unlock(&gMutex); }
};

SmallBlock* TakeChain(size_t blockClass) {
    Lock lock;
    SmallBlock* chain = gChains[blockClass];
    if (!chain) return nullptr;
    gChains[blockClass] = chain->nextChain;
    gSharedBytes -= ChainBytes(blockClass);
    return chain;
}

// On false the chain still belongs to the caller, who must free it.
bool ShareChain(size_t blockClass, SmallBlock* chain) {
    Lock lock;
    if (gSharedBytes + ChainBytes(blockClass) > kMostSharedBytes) return false;
    chain->nextChain = gChains[blockClass];
    gChains[blockClass] = chain;
    gSharedBytes += ChainBytes(blockClass);
    return true;
}

void FreeAll(SmallBlock* block) {
    while (block) {
        SmallBlock* next = block->next;
        std::free(block);
        block = next;
    }
}

}  // namespace

// The thread's chain must be empty, since its head is overwritten. Without a shared chain the
// caller gets one new block and the chain stays empty.
void* RefillSmallBlocks(SmallChain* chain, size_t blockClass) {
    chain->head = TakeChain(blockClass);
    if (!chain->head) return CMalloc(SmallBlockSize(blockClass));
    chain->count = SmallChainLength(blockClass);
    return chain->Pop();
}

void ShortenSmallChain(SmallChain* chain, size_t blockClass) {
    const uint32_t length = SmallChainLength(blockClass);
    chain->most = 2 * length;
    if (chain->count <= chain->most) return;
    SmallBlock *first = chain->head, *last = first;
    // If length were 32, most would be 64: at 65 blocks the first 32 leave and 33 stay. A count
    // above most ensures that this walk meets no null.
    for (uint32_t i = 1; i < length; i++) last = last->next;
    chain->head = last->next;
    chain->count -= length;
    last->next = nullptr;
    if (!ShareChain(blockClass, first)) FreeAll(first);
}

void ReleaseSmallBlocks(SmallChain* chain) {
    FreeAll(chain->head);
    *chain = {};
}

bool FreeSharedSmallBlocks() {
    bool hasFreed = false;
    // TakeChain holds the lock for one chain at a time, so other threads aren't kept waiting while
    // blocks are freed.
    for (size_t i = 0; i < kSmallClasses; i++)
        for (; SmallBlock* chain = TakeChain(i); hasFreed = true) FreeAll(chain);
    return hasFreed;
}

bool GiveBackFreeBlocks() {
    const bool hasFreed = FreeSharedSmallBlocks();
    // BufferCacheFlush stands on the left so that it runs even when shared blocks were freed.
    return BufferCacheFlush() || hasFreed;
}
