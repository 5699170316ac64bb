// What the sources of the memory manager share.
//
// A handle is a master pointer: a word that holds the address of the data. All master pointers lie in one range of
// addresses, so that a comparison tells a handle from anything else. A free one is odd, or 0 while it was never used.
//
//     handle's block:   [AlignRecord] | HandleBlockHeader | [front guard] | data (capacity bytes) | [back guard]
//     pointer block:    [PtrBlockHeader, whose end is the front guard] | data | [back guard]
#pragma once
#include "mgcore/AddressSanitizer.h"
#include "mgcore/MemoryManager.h"

constexpr size_t kGuardSize = 8;
constexpr size_t kPtrExtra = 3 * kGuardSize;  // the size word and both guards

// Bits of a guard mode.
enum : uint8_t { kGuardReserve = 1, kGuardWrite = 2, kGuardCheck = 4 };

// Read once, before threads start, since the layout of all blocks depends on them.
struct MemorySettings {
    uint8_t handleMode = 0, ptrMode = 0, newMode = 0;
    uint8_t checkLevel = 2;   // which operations check that a handle is one: 2 all, 1 resizing, 0 none
    bool plain = true;        // no block has guards
    uint8_t handleGuard = 0;  // the bytes of a guard, in front of a handle's data and behind them
};
extern MemorySettings gMemorySettings;
void ReadMemorySettings();  // reads them from the environment

struct AlignRecord {
    uint16_t alignment;  // 0 for an alignment that doesn't fit; such data move with every resize
    uint16_t offset;
};

struct [[gnu::packed, gnu::aligned(4)]] HandleBlockHeader {  // may lie four bytes past a multiple of 8
    uint64_t size;
    uint64_t capacity;
    uint64_t spare;  // further bytes behind the capacity into which the data may grow
    uint64_t base;  // start of the allocation when there is an AlignRecord, else 0
};
static_assert(sizeof(HandleBlockHeader) == 32);

struct Placement {
    size_t alignment;
    size_t offset;  // data + offset is a multiple of the alignment
    bool operator==(const Placement&) const = default;
};

inline HandleBlockHeader* HeaderOf(const uint8_t* data) {
    return reinterpret_cast<HandleBlockHeader*>(const_cast<uint8_t*>(data) - gMemorySettings.handleGuard) - 1;
}
uint8_t* BlockOf(const uint8_t* data);  // the allocation that holds a handle's data
inline Placement PlacementOf(const uint8_t* data) {
    const uint64_t base = HeaderOf(data)->base;
    if (!base) return {8, 8};
    const auto* record = reinterpret_cast<const AlignRecord*>(base);
    return {record->alignment, record->offset};
}

// The range of the master pointers.
struct MasterPointers {  // atomic; written under the zone's lock
    uintptr_t first;
    uintptr_t usedBytes;
};
extern MasterPointers gMasterPointers;

inline bool IsMasterPointer(UHandle h) {
    const uintptr_t offset = reinterpret_cast<uintptr_t>(h) - __atomic_load_n(&gMasterPointers.first, __ATOMIC_RELAXED);
    return offset < __atomic_load_n(&gMasterPointers.usedBytes, __ATOMIC_RELAXED) && offset % sizeof(uintptr_t) == 0;
}
inline uintptr_t LoadMaster(UHandle h) {
    return __atomic_load_n(reinterpret_cast<const uintptr_t*>(h), __ATOMIC_RELAXED);
}
inline void StoreMaster(UHandle h, uintptr_t value) {
    __atomic_store_n(reinterpret_cast<uintptr_t*>(h), value, __ATOMIC_RELAXED);
}
inline bool HoldsData(uintptr_t master) {
    return master && !(master & 1);
}

// A chain of free master pointers: each holds the address of the next one with bit 0 set, the last one only bit 0.
struct MasterChain {
    uintptr_t head = 1;
    uint32_t count = 0;

    void Push(UHandle h) {
        StoreMaster(h, head);
        head = reinterpret_cast<uintptr_t>(h) | 1;
        count++;
    }
    UHandle Pop() {
        UHandle h = reinterpret_cast<UHandle>(head & ~uintptr_t{1});
        head = LoadMaster(h);
        count--;
        return h;
    }
};

// Blocks of small handles, by size class. They come from the C library, which wastes nothing for these sizes: class c
// has 16 * c + 8 bytes. Each free block begins with the address of the next one.
constexpr size_t kSmallHandle = 1024;  // handles with fewer bytes are small
constexpr size_t kSmallClasses = (kSmallHandle + sizeof(HandleBlockHeader) + 4) / 16 + 1;
constexpr size_t SmallBlockSize(size_t blockClass) {
    return 16 * blockClass + 8;
}
constexpr uint32_t SmallChainLength(size_t blockClass) {  // the length of chains that threads exchange: 16 KB
    return static_cast<uint32_t>(16384 / SmallBlockSize(blockClass));
}
struct SmallBlock {
    SmallBlock* next;
    SmallBlock* nextChain;  // in the first block of a chain: the next chain that no thread owns
};
struct SmallChain {
    SmallBlock* head = nullptr;
    uint32_t count = 0;
    uint32_t most = 0;  // the length of two chains; 0 until the first use

    void Push(void* block) {
        auto* first = static_cast<SmallBlock*>(block);
        first->next = head;
        head = first;
        count++;
    }
    SmallBlock* Pop() {
        SmallBlock* first = head;
        head = first->next;
        count--;
        return first;
    }
};

enum MemCounter { kHandlesAllocated, kPtrsAllocated, kResizes, kMoves, kMemCounters };

// The memory that a thread has for itself, so that it can make and free handles without a common lock.
struct alignas(64) ThreadMemory {
    MasterChain free;
    uint32_t epoch = 0;
    uint32_t counters[kMemCounters] = {};  // written by the thread alone; atomic
    ThreadMemory* next;
    ThreadMemory* nextIdle;
    SmallChain small[kSmallClasses];

    void Count(MemCounter counter) { __atomic_store_n(&counters[counter], counters[counter] + 1, __ATOMIC_RELAXED); }
};
extern __thread ThreadMemory* tMemory __attribute__((tls_model("initial-exec")));
extern uint32_t gMasterEpoch;  // atomic; rises when all master pointers are freed: older chains are then invalid
extern uint32_t gKeptMasters;  // atomic; the number of free master pointers that a thread keeps

ThreadMemory* RenewThreadMemory();  // null when memory runs out
inline ThreadMemory* GetThreadMemory() {
    ThreadMemory* mine = tMemory;
    if (mine && mine->epoch == __atomic_load_n(&gMasterEpoch, __ATOMIC_RELAXED)) [[likely]]
        return mine;
    return RenewThreadMemory();
}
inline void CountMemory(MemCounter counter) {
    if (ThreadMemory* mine = GetThreadMemory()) mine->Count(counter);
}

bool FillMasterChain(MasterChain* chain);    // the chain must be empty; false when memory runs out
void ShortenMasterChain(MasterChain* free);  // gives a part back to the zone
void ReturnMasterPointerToZone(UHandle h);

inline UHandle TakeMasterPointer(ThreadMemory* mine) {  // it holds 0; null when memory runs out
    if (!mine || (!mine->free.count && !FillMasterChain(&mine->free))) [[unlikely]]
        return nullptr;
    UHandle h = mine->free.Pop();
    StoreMaster(h, 0);
    return h;
}
inline void ReturnMasterPointer(ThreadMemory* mine, UHandle h) {
    if (!mine) [[unlikely]]
        return ReturnMasterPointerToZone(h);
    mine->free.Push(h);
    if (mine->free.count > __atomic_load_n(&gKeptMasters, __ATOMIC_RELAXED)) [[unlikely]]
        ShortenMasterChain(&mine->free);
}

void* RefillSmallBlocks(SmallChain* chain, size_t blockClass);  // answers a block, or null when memory runs out
void ShortenSmallChain(SmallChain* chain, size_t blockClass);   // for a chain that has grown too long
void ReleaseSmallBlocks(SmallChain* chain);                     // gives the blocks to the C library
bool FreeSharedSmallBlocks();                                   // false when there were none

inline void* TakeSmallBlock(ThreadMemory* mine, size_t blockClass) {
    SmallChain& chain = mine->small[blockClass];
    return chain.head ? chain.Pop() : RefillSmallBlocks(&chain, blockClass);
}
inline void ReturnSmallBlock(ThreadMemory* mine, size_t blockClass, void* block) {
    SmallChain& chain = mine->small[blockClass];
    chain.Push(block);
    if (chain.count > chain.most) [[unlikely]]
        ShortenSmallChain(&chain, blockClass);
}

MgErr ReserveMasterPointers();  // call it before the first handle is made
void FreeMasterPointers();      // call it when no handle exists any more
// Reports damaged chains, at severity 4; always 0.
MgErr MemCheck();

void CallOutOfMemoryProc(size_t size);

// Gives freed blocks that were kept for later use to the C library. False when there were none.
bool GiveBackFreeBlocks();

// All allocations that aren't served from kept blocks pass through this function, so that an event log can record them.
extern MallocHook gMallocHook;  // atomic
inline void* CMalloc(size_t size, bool clear = false) {
    const MallocHook hook = __atomic_load_n(&gMallocHook, __ATOMIC_RELAXED);
    if (hook) [[unlikely]]
        hook(true);
    const auto take = [=] { return clear ? __builtin_calloc(1, size) : __builtin_malloc(size); };
    void* block = take();
    if (!block && GiveBackFreeBlocks()) [[unlikely]]
        block = take();
    if (hook) [[unlikely]]
        hook(false);
    return block;
}

// The cache of large freed blocks of handles.
void BufferCacheCreate();
void BufferCacheDestroy();
void BufferCacheTrim();
bool BufferCacheFlush();  // false when the cache was empty
void ReadBufferCacheConfig();
bool BufferCacheAccepts(uint64_t capacity);
void BufferCacheAdd(uint8_t* data, uint64_t capacity);
uint8_t* BufferCacheTake(size_t size, const Placement& place);  // null when none fits

// Guards. Those of a handle enclose its capacity, those of a pointer block its size.
void WriteGuards(uint8_t* data, size_t size);
bool CheckGuards(const uint8_t* data, bool isHandle);
void ReportGuardViolation(const uint8_t* data, int32_t kind, const char* versionDigits, size_t size, bool isHandle);

extern uint32_t gMemoryChecking;  // atomic
inline bool IsMemoryChecking() {
    return __atomic_load_n(&gMemoryChecking, __ATOMIC_RELAXED);
}

void FillMemStats(MemStatsRecord* record);
