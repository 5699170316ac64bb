/*
 * Keeps a sorted array of addresses that one writer at a time changes in place under a mutex,
 * while readers search it without one. A reader opens a scope, which counts it in, and trusts a
 * miss only when the change counter and the array stayed the same. A writer that needs room
 * publishes a larger array and gives the old one to FreeWhenUnread, which keeps it while a scope
 * is open. Insertion and removal fail until RefObjPtrSetInit has made the mutex.
 */
#include "execsupp/RefObjectPtrValidityChecker.h"

#include <mutex>
#include <vector>

#include "mgcore/DebugStream.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/Settings.h"
#include "mgcore/ThMutex.h"

// Readers. Threads are spread over several counters, so that they don't slow each other down.

namespace {

struct alignas(64) ReaderCount {
    uint32_t value;
};
constexpr uint32_t kReaderCounts = 16;
ReaderCount gReaders[kReaderCounts];

struct Retired {
    void* block;
    void (*free)(void*);
};
std::mutex gRetiredMutex;  // guards the blocks that wait to be freed
// The vector is never destroyed, so no destructor at exit ends it while blocks may still come in.
std::vector<Retired>& WaitingBlocks() {
    static auto* blocks = new std::vector<Retired>;
    return *blocks;
}

// A thread takes its number at its first call and keeps it. Number 16 gets 16 % 16 = 0 and shares
// a counter with number 0, which works because the counters are changed atomically.
uint32_t* OwnReaderCount() {
    static uint32_t threads;
    static thread_local const uint32_t own = __atomic_fetch_add(&threads, 1, __ATOMIC_RELAXED) % kReaderCounts;
    return &gReaders[own].value;
}

// Changing a counter, if only by 0, puts this thread in order with its readers: who opens a scope later sees what this
// thread has done before.
bool AnybodyReads() {
    for (ReaderCount& count : gReaders)
        if (__atomic_fetch_add(&count.value, 0, __ATOMIC_ACQ_REL)) return true;
    return false;
}

}  // namespace

RefObjReadScope::RefObjReadScope() : m_readers(OwnReaderCount()) {
    __atomic_fetch_add(m_readers, 1, __ATOMIC_ACQ_REL);
}
RefObjReadScope::~RefObjReadScope() {
    __atomic_fetch_sub(m_readers, 1, __ATOMIC_ACQ_REL);
}

// The block must be out of reach before the call, since a scope that opens after the look at the
// counters isn't waited for. One open scope holds back all waiting blocks, whatever it reads. The
// free functions run with the mutex held, so they must not call this again.
void FreeWhenUnread(void* block, void (*free)(void* block)) {
    const std::lock_guard hold(gRetiredMutex);
    std::vector<Retired>& waiting = WaitingBlocks();
    try {
        waiting.push_back({block, free});
    } catch (const std::bad_alloc&) {
        return;  // better a lost block than one that is read after its end
    }
    if (AnybodyReads()) return;  // the next call looks again
    for (const Retired& retired : waiting) retired.free(retired.block);
    waiting.clear();
}

// The pointers stand in ascending order at the end of the slots; the slots before them are null. A change moves one
// slot after the other, so that at any moment the slots are in order, and no pointer that stays is missing.

constexpr uint32_t kGrowBy = 32;

struct RefObjectPtrValidityChecker::Pointers {
    uint32_t capacity;
    uintptr_t slots[1];

    // GrowLocked doesn't write the leading slots, so the block must come zeroed.
    static Pointers* New(uint32_t capacity) {
        const size_t size = offsetof(Pointers, slots) + size_t{capacity} * sizeof(uintptr_t);
        auto* made = reinterpret_cast<Pointers*>(DSNewPClr(size));
        if (made) made->capacity = capacity;
        return made;
    }
    static void Free(void* pointers) { DSDisposePtr(static_cast<UPtr>(pointers)); }

    uintptr_t Get(uint32_t i) const { return __atomic_load_n(slots + i, __ATOMIC_ACQUIRE); }
    void Set(uint32_t i, uintptr_t value) { __atomic_store_n(slots + i, value, __ATOMIC_RELEASE); }
    // Binary search for the first slot that isn't below the value. In 0, 0, 10, 20 the value 10
    // gives 2, and 25 gives 4, the capacity, which is no slot. The range shrinks at each step
    // whatever the slots hold, so the search ends even while a writer moves them.
    uint32_t FirstNotBelow(uintptr_t value) const {
        uint32_t begin = 0;
        for (uint32_t count = capacity; count;) {
            const uint32_t half = count / 2;
            const bool below = Get(begin + half) < value;
            begin += below ? half + 1 : 0;
            count = below ? count - half - 1 : half;
        }
        return begin;
    }
    bool Holds(uintptr_t value) const {
        const uint32_t i = FirstNotBelow(value);
        return i < capacity && Get(i) == value;
    }
};

static void Bump(uint32_t* counter, uint32_t by = 1) {  // only one thread writes
    __atomic_store_n(counter, *counter + by, __ATOMIC_RELEASE);
}

void RefObjPtrSetInit(RefObjectPtrValidityChecker* set) {
    if (set->m_mutex || ThReaderWriterMutexCreate(&set->m_mutex)) return;
    // If memory runs out, the first insertion tries again.
    set->m_pointers = RefObjectPtrValidityChecker::Pointers::New(kGrowBy);
    set->m_count = set->m_changes = 0;
}

// Called when the array is full or missing, so the old pointers begin at slot 0. Plain writes are
// enough, because nobody sees the new array before it is stored in m_pointers. A full array of 32
// becomes one of 64, with 33 pointers in slots 31 to 63.
bool RefObjectPtrValidityChecker::GrowLocked(uintptr_t added) {
    Pointers* const old = m_pointers;
    Pointers* const grown = Pointers::New(m_count + kGrowBy);
    if (!grown) return false;
    uint32_t to = kGrowBy - 1;
    const uint32_t position = old ? old->FirstNotBelow(added) : 0;
    for (uint32_t i = 0; i < position; i++) grown->slots[to++] = old->slots[i];
    grown->slots[to++] = added;
    for (uint32_t i = position; i < m_count; i++) grown->slots[to++] = old->slots[i];
    __atomic_store_n(&m_pointers, grown, __ATOMIC_RELEASE);
    if (old) FreeWhenUnread(old, Pointers::Free);
    return true;
}

bool RefObjPtrSetInsert(RefObjectPtrValidityChecker* set, const void* pointer) {
    if (!pointer || !set->m_mutex) return false;
    const auto value = reinterpret_cast<uintptr_t>(pointer);
    const ThWriteScope hold(set->m_mutex);
    auto* const pointers = set->m_pointers;
    if (pointers && pointers->Holds(value)) return false;
    if (!pointers || set->m_count == pointers->capacity) {
        if (!set->GrowLocked(value)) return false;
    } else {
        const uint32_t end = pointers->FirstNotBelow(value);
        // Lower pointers move down a slot, lowest first, so that each is copied before it is
        // overwritten. With 10, 20, 30 in slots 29 to 31, the value 25 gives end = 31: 10 and 20
        // go to slots 28 and 29, then 25 to slot 30.
        for (uint32_t i = pointers->capacity - set->m_count; i < end; i++) {
            pointers->Set(i - 1, pointers->Get(i));
            Bump(&set->m_changes);
        }
        pointers->Set(end - 1, value);
        Bump(&set->m_changes);
    }
    Bump(&set->m_changes);
    Bump(&set->m_count);
    return true;
}

bool RefObjPtrSetRemove(RefObjectPtrValidityChecker* set, const void* pointer) {
    if (!pointer || !set->m_mutex) return false;
    const auto value = reinterpret_cast<uintptr_t>(pointer);
    const ThWriteScope hold(set->m_mutex);
    auto* const pointers = set->m_pointers;
    if (!pointers || !pointers->Holds(value)) return false;
    const uint32_t first = pointers->capacity - set->m_count;
    // Here the copying runs downwards. Removing 20 from 10, 20, 30 in slots 29 to 31 copies 10 to
    // slot 30, then clears slot 29.
    for (uint32_t i = pointers->FirstNotBelow(value); i > first; i--) {
        pointers->Set(i, pointers->Get(i - 1));
        Bump(&set->m_changes);
    }
    pointers->Set(first, 0);
    Bump(&set->m_changes);
    // Adding 4294967295 wraps around and takes one off: 3 becomes 2.
    Bump(&set->m_count, ~uint32_t{0});
    return true;
}

// Pointers fill the array from its end, so the last slot is in use whenever the count isn't 0.
void* RefObjPtrSetAny(const RefObjectPtrValidityChecker* set) {
    return set->m_count ? reinterpret_cast<void*>(set->m_pointers->slots[set->m_pointers->capacity - 1]) : nullptr;
}

void RefObjPtrSetUninit(RefObjectPtrValidityChecker* set) {
    if (!set->m_mutex) return;
    ThReaderWriterMutexDestroy(set->m_mutex);
    set->m_mutex = nullptr;
    if (set->m_count)
        DbgMsg(kDPrintf) << "UnInitRefObjList(): probably some refObjects got leaked, left in m_allRefObjectPtrs";
    __atomic_store_n(&set->m_count, 0, __ATOMIC_RELEASE);
    auto* const pointers = __atomic_exchange_n(&set->m_pointers, nullptr, __ATOMIC_ACQ_REL);
    if (pointers) FreeWhenUnread(pointers, RefObjectPtrValidityChecker::Pointers::Free);
}

int32_t RefObjectPtrValidityChecker::ValidateRefObjectPtr(const void* pointer) {
    const auto value = reinterpret_cast<uintptr_t>(pointer);
    uint32_t tries = 0, restarts = 0, retries = 0;
    {
        const RefObjReadScope reading;
        for (bool stable = false; __atomic_load_n(&m_count, __ATOMIC_ACQUIRE);) {
            const uint32_t changes = __atomic_load_n(&m_changes, __ATOMIC_ACQUIRE);
            const Pointers* const pointers = __atomic_load_n(&m_pointers, __ATOMIC_ACQUIRE);
            tries++;
            // Empty slots hold 0, so without the test of value a null pointer would seem to be
            // held.
            if (value && pointers && pointers->Holds(value)) return 1;
            if (changes != __atomic_load_n(&m_changes, __ATOMIC_ACQUIRE) ||
                pointers != __atomic_load_n(&m_pointers, __ATOMIC_ACQUIRE)) {
                restarts++;
                stable = false;
                continue;
            }
            // A hit counts at once, a miss only after two passes in a row without a change.
            if (stable) break;
            stable = true;
            retries++;
        }
    }
    const bool logOnly = GetSetting("RefObject.ValidityChecker.LogOnly");
    DbgMsg(kDDump) << "RefObjectPtrValidityChecker::ValidateRefObjectPtr p(" << pointer
                   << ") appears to be INVALID; reporting " << (logOnly ? "VALID" : "INVALID")
                   << "; nTotalTries=" << tries << "; nRestarts=" << restarts << "; nArbitraryRetries=" << retries
                   << "; m_count=" << __atomic_load_n(&m_count, __ATOMIC_RELAXED);
    return logOnly;
}
