// Master pointers. Each thread keeps a chain of free ones, and exchanges whole chains with the zone when it has too
// many or none: most handles are made and freed without a common lock. A free master pointer holds the address of the
// next one with bit 0 set; the last one holds just bit 0.
#include <pthread.h>
#include <sys/mman.h>
#include <sys/resource.h>

#include <cstdlib>
#include <vector>

#include "mgcore/DebugStream.h"
#include "mgcore/MemoryManagerPriv.h"

#if defined(__SANITIZE_ADDRESS__)
#include <sanitizer/lsan_interface.h>
#endif

MasterPointers gMasterPointers;
__thread ThreadMemory* tMemory;
uint32_t gMasterEpoch;

namespace {

constexpr uintptr_t kChainEnd = 1;
constexpr uint32_t kChainLength = 256;  // the length of the chains that are exchanged
constexpr uint32_t kLeastKept = 4096;   // for each thread: neighbours stay together, and so do their cache lines
constexpr size_t kCommitBytes = 1 << 20;
constexpr size_t kAtStart = 50000;
constexpr uint32_t kMostIdle = 32;  // the limit for idle threads whose free blocks are kept

struct Zone {
    pthread_mutex_t mutex = PTHREAD_MUTEX_INITIALIZER;  // guards the fields below, and the growth of gMasterPointers
    std::vector<MasterChain> full;                      // chains of kChainLength
    MasterChain loose;                                  // the rests of ended threads
    size_t reservedBytes = 0, committedBytes = 0;
    ThreadMemory* threads = nullptr;  // the records of all threads that have ever been
    ThreadMemory* idle = nullptr;     // the records of threads that have ended
    uint32_t idleCount = 0;
    uint32_t counters[kMemCounters] = {};  // added to the counters of the threads
};
pthread_key_t gKey;  // its destructor takes back the chains of an ended thread
bool gKeyMade;       // guarded by the zone's mutex

Zone& TheZone() {  // never destroyed: threads may outlive static objects
    static Zone* const zone = new Zone;
    return *zone;
}

// The most that a thread keeps when the pool is on. Otherwise, or if it is less, kLeastKept counts.
int32_t gPoolThreshold = 100000;
bool gUsePool;

class ZoneLock {
public:
    ZoneLock() { pthread_mutex_lock(&TheZone().mutex); }
    ~ZoneLock() { pthread_mutex_unlock(&TheZone().mutex); }
};

bool ReserveLocked(Zone& zone) {
    if (zone.reservedBytes) return true;
    // Reserves addresses only, no memory: for 8000 million handles, or as many as the process may have with their data.
    size_t bytes = size_t{1} << (kAddressSanitizer ? 32 : 36);
    rlimit limit;
    if (!getrlimit(RLIMIT_AS, &limit) && limit.rlim_cur / 8 < bytes)
        bytes = limit.rlim_cur / 8 / kCommitBytes * kCommitBytes;
    for (; bytes >= kCommitBytes; bytes = bytes / 4 / kCommitBytes * kCommitBytes) {
        void* range = mmap(nullptr, bytes, PROT_NONE, MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0);
        if (range == MAP_FAILED) continue;
        __atomic_store_n(&gMasterPointers.first, reinterpret_cast<uintptr_t>(range), __ATOMIC_RELAXED);
        zone.reservedBytes = bytes;
        return true;
    }
    return false;
}

bool CommitLocked(Zone& zone) {
    if (!ReserveLocked(zone) || zone.committedBytes == zone.reservedBytes) return false;
    void* more = reinterpret_cast<void*>(gMasterPointers.first + zone.committedBytes);
    if (mprotect(more, kCommitBytes, PROT_READ | PROT_WRITE)) return false;
#if defined(__SANITIZE_ADDRESS__)
    __lsan_register_root_region(more, kCommitBytes);
#endif
    zone.committedBytes += kCommitBytes;
    return true;
}

// Makes a chain of master pointers that were never used; empty when memory runs out.
MasterChain NewChainLocked(Zone& zone) {
    MasterChain chain;
    const uintptr_t used = gMasterPointers.usedBytes;
    constexpr uintptr_t kBytes = kChainLength * sizeof(uintptr_t);
    static_assert(kCommitBytes % kBytes == 0);
    if (used == zone.committedBytes && !CommitLocked(zone)) return chain;
    try {
        // Room for all possible chains: giving chains back never needs memory.
        zone.full.reserve((used / kBytes + 64) / 64 * 64);
    } catch (const std::bad_alloc&) {
        return chain;
    }
    const uintptr_t first = gMasterPointers.first + used;
    for (uintptr_t at = first + kBytes; at > first;)  // so that the lowest one is used first
        chain.Push(reinterpret_cast<UHandle>(at -= sizeof(uintptr_t)));
    __atomic_store_n(&gMasterPointers.usedBytes, used + kBytes, __ATOMIC_RELAXED);
    return chain;
}

bool CheckFreeMasterChain(const MasterChain& chain) {
    uintptr_t at = chain.head;
    for (uint32_t i = 0; i < chain.count && at != kChainEnd; i++) at = LoadMaster(reinterpret_cast<UHandle>(at & ~1ul));
    return at == kChainEnd;
}

// Checks the chains if memory checking is on, and describes the damage; null for none. The caller reports it without
// the lock, since the receiver may make handles.
const char* FindDamageLocked(const Zone& zone) {
    if (!IsMemoryChecking()) return nullptr;
    bool sound = CheckFreeMasterChain(zone.loose);
    for (const MasterChain& chain : zone.full) sound = sound && CheckFreeMasterChain(chain);
    return sound ? nullptr : "freemaster chain isn't NULL terminated!";
}

MasterChain Cut(MasterChain* from) {
    MasterChain chain;
    while (chain.count < kChainLength) chain.Push(from->Pop());
    return chain;
}

MasterChain TakeChain() {
    const char* damage;
    MasterChain chain;
    {
        ZoneLock lock;
        Zone& zone = TheZone();
        damage = FindDamageLocked(zone);
        if (!zone.full.empty()) {
            chain = zone.full.back();
            zone.full.pop_back();
        }
        while (zone.loose.count && chain.count < kChainLength) chain.Push(zone.loose.Pop());
        if (!chain.count) chain = NewChainLocked(zone);
    }
    if (damage) DbgMsg(kDAbort) << damage;
    return chain;
}

void GiveBackLocked(Zone& zone, MasterChain* free) {
    while (free->count) {
        if (free->count < kChainLength) {
            zone.loose.Push(free->Pop());
            continue;
        }
        zone.full.push_back(Cut(free));
    }
}

void ReleaseSmallBlocks(ThreadMemory* memory) {
    for (SmallChain& chain : memory->small) ReleaseSmallBlocks(&chain);
}

// Keeps the thread's memory for the next new thread: it always belongs to one thread, and so do its cache lines.
void EndThread(void* memory) {
    auto* mine = static_cast<ThreadMemory*>(memory);
    tMemory = nullptr;
    ZoneLock lock;
    Zone& zone = TheZone();
    if (zone.idleCount >= kMostIdle) {
        if (mine->epoch == gMasterEpoch) GiveBackLocked(zone, &mine->free);
        ReleaseSmallBlocks(mine);
    }
    mine->nextIdle = zone.idle;
    zone.idle = mine;
    zone.idleCount++;
}

// The key's destructor must not be called after the library has been unloaded.
[[gnu::destructor]] void ForgetThreads() {
    if (gKeyMade) pthread_key_delete(gKey);
}

[[gnu::noinline]] ThreadMemory* BeginThread() {
    ZoneLock lock;
    Zone& zone = TheZone();
    ThreadMemory* mine = zone.idle;
    if (mine) {
        zone.idle = mine->nextIdle;
        zone.idleCount--;
    } else {
        mine = new (std::nothrow) ThreadMemory;
        if (!mine) return nullptr;
        mine->next = zone.threads;
        zone.threads = mine;
    }
    if (!gKeyMade) gKeyMade = !pthread_key_create(&gKey, EndThread);
    if (gKeyMade) pthread_setspecific(gKey, mine);
    return tMemory = mine;
}

}  // namespace

uint32_t gKeptMasters = kLeastKept;

ThreadMemory* RenewThreadMemory() {
    ThreadMemory* mine = tMemory ? tMemory : BeginThread();
    const uint32_t epoch = __atomic_load_n(&gMasterEpoch, __ATOMIC_RELAXED);
    if (mine && mine->epoch != epoch) {
        mine->free = {};
        mine->epoch = epoch;
    }
    return mine;
}

bool FillMasterChain(MasterChain* chain) {
    *chain = TakeChain();
    return chain->count != 0;
}

void ShortenMasterChain(MasterChain* free) {
    const MasterChain chain = Cut(free);
    ZoneLock lock;
    TheZone().full.push_back(chain);
}

void ReturnMasterPointerToZone(UHandle h) {
    ZoneLock lock;
    TheZone().loose.Push(h);
}

MgErr ReserveMasterPointers() {
    ZoneLock lock;
    Zone& zone = TheZone();
    while (zone.committedBytes < kAtStart * sizeof(uintptr_t))
        if (!CommitLocked(zone)) return kErrNoMemory;
    return kErrNone;
}

void FreeMasterPointers() {
    ZoneLock lock;
    Zone& zone = TheZone();
    if (!zone.reservedBytes) return;
    __atomic_store_n(&gMasterPointers.usedBytes, 0, __ATOMIC_RELAXED);
    __atomic_add_fetch(&gMasterEpoch, 1, __ATOMIC_RELAXED);
    zone.full = {};
    zone.loose = {};
    for (ThreadMemory* idle = zone.idle; idle; idle = idle->nextIdle) ReleaseSmallBlocks(idle);
    void* first = reinterpret_cast<void*>(gMasterPointers.first);
#if defined(__SANITIZE_ADDRESS__)
    for (size_t at = 0; at < zone.committedBytes; at += kCommitBytes)
        __lsan_unregister_root_region(static_cast<char*>(first) + at, kCommitBytes);
#endif
    munmap(first, zone.reservedBytes);
    zone.reservedBytes = zone.committedBytes = 0;
}

MgErr MemCheck() {
    const char* damage;
    {
        ZoneLock lock;
        const Zone& zone = TheZone();
        damage = FindDamageLocked(zone);
        if (gMasterPointers.usedBytes > zone.committedBytes) damage = "MemCheck error, m.p. block chain error 1";
    }
    if (damage) DbgMsg(kDAbort) << damage;
    return kErrNone;
}

void GetMemCounters(MemCounters* out) {
    ZoneLock lock;
    uint32_t sums[kMemCounters];
    for (int i = 0; i < kMemCounters; i++) {
        sums[i] = TheZone().counters[i];
        for (const ThreadMemory* thread = TheZone().threads; thread; thread = thread->next)
            sums[i] += __atomic_load_n(&thread->counters[i], __ATOMIC_RELAXED);
    }
    *out = {sums[kHandlesAllocated], sums[kPtrsAllocated], sums[kResizes], sums[kMoves]};
}

void SetMemCounters(const MemCounters& counters) {
    MemCounters now;
    GetMemCounters(&now);
    ZoneLock lock;
    uint32_t* sums = TheZone().counters;  // the threads go on counting: the difference is added here, and may wrap
    sums[kHandlesAllocated] += counters.handles - now.handles;
    sums[kPtrsAllocated] += counters.pointers - now.pointers;
    sums[kResizes] += counters.resizes - now.resizes;
    sums[kMoves] += counters.moves - now.moves;
}

static void SetPool(bool use, int32_t threshold) {
    ZoneLock lock;
    gUsePool = use;
    gPoolThreshold = threshold;
    const uint32_t least = kLeastKept;
    const uint32_t keep = use && threshold > 0 ? static_cast<uint32_t>(threshold) : 0;
    __atomic_store_n(&gKeptMasters, keep > least ? keep : least, __ATOMIC_RELAXED);
}
void SetUseMasterPointerPool(bool use) {
    SetPool(use, gPoolThreshold);
}
bool GetUseMasterPointerPool() {
    return gUsePool;
}
void SetMasterPointerPoolBucketThreshold(int32_t threshold) {
    SetPool(gUsePool, threshold);
}
int32_t GetMasterPointerPoolBucketThreshold() {
    return gPoolThreshold;
}
