// Where the values behind data value references are. Each application context has a store for values of the engine and
// one for external memory. An entry lives until its last reference is dropped: that of its creation, which a deletion
// or the end of the program takes away, and one for each lock, for each wait for a lock, and for each AddRef.
//
// Its memory stays that of an entry, so that who has looked one up may ask it whether it still is that of the refnum.
// Looking up writes nothing: threads that lock different values don't disturb each other. Stores stay as well, and
// serve the next context: the threads of libraries use references also while their context closes, or the engine ends.
#pragma once
#include <atomic>
#include <memory>
#include <type_traits>

#include "mgcore/CookieManager.h"
#include "qxrt/Errors.h"
#include "qxrt/Threads.h"
#include "qxrt/Variant.h"
#include "sync/DataValueReferences.h"
#include "tdcore/TDImpPtr.h"

struct UnitAccessRecord;

template <class T>
struct alignas(64) DVRStoreValue {  // threads that use different values don't share a cache line
    std::atomic<uint64_t> references{0};  // the refnum in the upper half, the number of references in the lower half
    std::atomic<uint32_t> deleted{0};     // set once, by the thread that drops the creation's reference
    UnitAccessRecord* unit = nullptr;     // the lock; it is counted
    DVRStoreValue* nextFree = nullptr;
    T value{};

    uint32_t Refnum() const { return static_cast<uint32_t>(references >> 32); }
};

template <class T>
class DVRStore {
public:
    using Entry = DVRStoreValue<T>;
    static constexpr bool kIsExternal = !std::is_pointer_v<T>;
    enum Answer : int32_t { kGranted = 0, kWaits = 1, kNotDone = 3 };

    MgErr Create();
    ~DVRStore();  // also for a store that could only be made in part
    void ReleaseAll();
    int32_t CacheSize() const { return m_cacheSize; }

    MgErr New(const T& value, Entry** made);  // takes the value over
    Entry* Find(uint32_t refnum) const;       // the entry stays the store's, here and below; null when there is none
    Entry* AddRef(uint32_t refnum);
    void Release(Entry* entry) { Release(entry, entry->Refnum()); }
    void Release(Entry* entry, uint32_t refnum);  // does nothing when the entry serves another refnum by now
    void End(uint32_t refnum);  // call it when the program that made the reference has ended

    // Locks the value. A clump that waits may continue elsewhere before this returns.
    Answer Lock(uint32_t refnum, QE* clump, bool readOnly, Entry** locked);
    Entry* LockedAfterWait(uint32_t refnum, const QE* clump);  // null: the clump was woken without getting the lock
    void Unlock(uint32_t refnum, const QE* clump, bool waited);  // null: this clump didn't lock it for writing
    void CancelLock(uint32_t refnum, QE* clump);
    bool HasCallbacks() const { return m_hasCallbacks; }

    // Deletes a reference, and hands its value to take, which answers an error code. The deleting clump loses its lock.
    // moves: take changes the value, which is impossible while others work on it; they keep it until they unlock it.
    template <class Take>
    MgErr Delete(uint32_t refnum, bool moves, Take take) {
        Entry* const entry = AddRef(refnum);
        if (!entry) return kErrReferenceInvalid;
        const bool isFirst = MarkDeleted(*entry);
        const bool isOurs = isFirst && (!moves || LockToMove(entry));
        const MgErr err = isOurs ? take(entry->value) : MgErr{kErrReferenceInvalid};
        DropLockOfCaller(entry);
        if (isFirst) Release(entry);
        Release(entry);
        return err;
    }

private:
    struct Slot {  // caches an external reference without a lock, until that is deleted
        std::atomic<uint32_t> refnum{0};
        std::atomic<Entry*> entry{nullptr};
    };
    Entry* LookUp(uint32_t refnum) const;  // the entry may serve another refnum by now
    Entry* FindCached(uint32_t refnum) const;
    Entry* TakeFree();
    void GiveBack(Entry* entry);
    void Cache(Entry* entry);
    void Uncache(uint32_t refnum);
    bool MarkDeleted(Entry& entry);
    bool LockToMove(Entry* entry);
    void DropLockOfCaller(Entry* entry);
    void Destroy(Entry* entry);

    RefCountedCookieJar<Entry*> m_jar;
    ThMutex m_mutex = nullptr;  // guards the list
    Entry* m_free = nullptr;
    std::unique_ptr<Slot[]> m_cache;
    int32_t m_cacheSize = 0;
    std::atomic<int32_t> m_cached{0};
    std::atomic<bool> m_hasCallbacks{false};  // set when an entry with a callback has been locked
};

struct DVRStores {
    DVRStore<QxVariant*> internal;
    DVRStore<ExternalDataValueReferenceData> external;
    DVRStores* nextUnused = nullptr;

    template <class F>
    auto With(uint8_t referenceType, F operation) {
        return referenceType ? operation(external) : operation(internal);
    }
};
DVRStores* GetDVRStores(uint64_t context);           // makes missing ones; null when that fails
DVRStores* GetDVRStoresOf(const DSHeader* dataSpace);  // the stores of the program's context

// Whether the value may be used with this type. Always true while types aren't checked.
bool HasDVRType(QxVariant* value, const TDImpPtr& expected);
bool HasDVRType(const ExternalDataValueReferenceData& value, const TDImpPtr& expected);
const TDImpPtr& TypeOfDataSpace(const DSHeader* dataSpace, uint32_t index);  // null for an unknown index
