/*
 * Keeps the values behind data value references, in one internal and one external store for each
 * application context. GetDVRStores finds or makes the pair; New puts a value into an entry and
 * takes a cookie for it as refnum; AddRef, Lock and Release count references in the entry, and the
 * last Release frees the value. Entries and closed stores are reused, so a refnum is good only
 * while the entry's counter word carries it. The service must be initialized first, since it makes
 * the mutex and reads the cache size.
 */
#include "sync/DataValueStores.h"

#include <algorithm>
#include <map>
#include <new>
#include <utility>

#include "context/ContextIds.h"
#include "execsys/DSHeader.h"
#include "execsys/EContext.h"
#include "execsys/LeakReport.h"
#include "execsys/UnitAccess.h"
#include "mgcore/ConfigManager.h"
#include "mgcore/DebugStream.h"
#include "mgcore/QuietLock.h"
#include "mgcore/ServiceRegistry.h"
#include "mgcore/Settings.h"
#include "mgcore/ThMutex.h"
#include "objmgr/RefnumPredicates.h"
#include "tdcore/TDArray.h"
#include "tdcore/TDDataType.h"
#include "tdcore/TDOMIdImp.h"
#include "typedesc/DSTM.h"
#include "vi/VI.h"

namespace {

ThMutex gDVRStoresMutex;  // exists from the first start on; guards the stores and the reading of the settings
// A context whose stores couldn't be made may have a null here; the next request tries again.
std::map<uint64_t, DVRStores*> gStores;
// Stores of closed contexts are kept for reuse rather than freed, because a thread may still have
// a pointer to one.
DVRStores* gUnusedStores;
std::atomic<uint64_t> gGeneration{1};  // changes when stores go: threads then forget the store that they used last
std::atomic<bool> gIsRunning{false}, gChecksTypes{false}, gHasReadChecksTypes{false}, gIsRegistered{false};
int32_t gCacheSize;

DVRStores* FindStores(uint64_t context) {
    if (!gIsRunning) return nullptr;
    const ThMutexScope lock(gDVRStoresMutex);
    const auto found = gStores.find(context);
    return found == gStores.end() ? nullptr : found->second;
}

uint32_t RefnumOf(const void* argument) {
    return static_cast<uint32_t>(reinterpret_cast<uintptr_t>(argument));
}
void DVRInternalCleanup(void* refnum, VirtualInstrument* vi) {
    if (DVRStores* const stores = FindStores(ContextOfVI(vi))) stores->internal.End(RefnumOf(refnum));
}
void DVRExternalCleanup(void* refnum, VirtualInstrument* vi) {
    if (DVRStores* const stores = FindStores(ContextOfVI(vi))) stores->external.End(RefnumOf(refnum));
}
const LeakKind kStoreKind(DVRInternalCleanup, 15, "Data Value Reference"),
    kExternalStoreKind(DVRExternalCleanup, 16, "External Data Value Reference");
template <class T>
void SetCleanup(const DVRStoreValue<T>& entry, int32_t mode) {
    // The cleanup gets the refnum, not the entry's address. If it comes late, the lookup finds
    // nothing, instead of hitting an entry in new use.
    RTSetCleanupProcWithVI(DVRStore<T>::kIsExternal ? DVRExternalCleanup : DVRInternalCleanup,
                           reinterpret_cast<void*>(uintptr_t{entry.Refnum()}), mode);
}

// Differences between the two kinds of values.
bool HasCallback(QxVariant*) {
    return false;
}
bool HasCallback(const ExternalDataValueReferenceData& value) {
    return value.postLock || value.preUnlock;
}
bool NeedsLock(QxVariant*) {
    return true;
}
bool NeedsLock(const ExternalDataValueReferenceData& value) {
    // Callbacks force a lock even when noLock is set: noLock = 1 with a postLock gives true,
    // noLock = 1 without callbacks gives false.
    return HasCallback(value) || !value.noLock;
}
void ReleaseValue(QxVariant* value) {
    if (value) QxVariantDestroy(value);
}
void ReleaseValue(ExternalDataValueReferenceData& value) {
    if (value.release) value.release(&value);
}

void ReleaseStores(uint64_t context) {
    DVRStores* stores = nullptr;
    {
        const ThMutexScope lock(gDVRStoresMutex);
        const auto found = gStores.find(context);
        if (found == gStores.end()) return;
        stores = found->second;
        // The stores leave the map and the generation rises under one lock, so later calls find
        // them neither in the map nor in what a thread remembers.
        gStores.erase(found);
        gGeneration++;
    }
    if (!stores) return;            // there was no memory for them
    stores->external.ReleaseAll();  // without the lock, since external code is called
    stores->internal.ReleaseAll();
    const ThMutexScope lock(gDVRStoresMutex);
    stores->nextUnused = gUnusedStores;
    gUnusedStores = stores;
}

// Call it with the lock. Null when memory runs out.
DVRStores* NewStores() {
    // place points at the link, not the element, so an element can be unlinked without its
    // predecessor. Stores are reused only with the cache size now in force, because Create sizes
    // the cache once.
    for (DVRStores** place = &gUnusedStores; *place; place = &(*place)->nextUnused)
        if ((*place)->external.CacheSize() == gCacheSize) return std::exchange(*place, (*place)->nextUnused);
    auto stores = std::make_unique<DVRStores>();
    return stores->internal.Create() || stores->external.Create() ? nullptr : stores.release();
}

class DataValueReferencesService final : public RefcountedServiceObject_T<DataValueReferencesService> {
    const char* GetName() const override { return "DataValueReferences"; }
    MgErr Initialize() override {
        if (!gDVRStoresMutex)
            if (const MgErr err = ThMutexCreate(&gDVRStoresMutex, "gDVRStoresMutex")) return err;
        gCacheSize = std::clamp(GetSetting("EDVRCacheSize"), 0, 1024);
        gChecksTypes = gHasReadChecksTypes = gIsRegistered = false;
        gIsRunning = true;
        return kErrNone;
    }
    MgErr Uninitialize() override {
        if (!gIsRunning.exchange(false)) return kErrNone;
        // Each round takes the first context left, and ReleaseStores removes it from the map. No
        // iterator is kept, since the lock isn't held while values are released. The loop ends,
        // because GetDVRStores adds nothing once gIsRunning is false.
        for (uint64_t context; FindAnyStores(&context);) ReleaseStores(context);
        return kErrNone;
    }
    static bool FindAnyStores(uint64_t* context) {
        const ThMutexScope lock(gDVRStoresMutex);
        if (gStores.empty()) return false;
        *context = gStores.begin()->first;
        return true;
    }
};

}  // namespace

IServiceObject* GetDataValueReferencesService() {
    return DataValueReferencesService::Instance();
}

// Entries.

template <class T>
MgErr DVRStore<T>::Create() {
    // A cache that can't be allocated isn't an error: m_cacheSize becomes 0, and lookups go
    // through the jar.
    if constexpr (kIsExternal)
        m_cache.reset(gCacheSize ? new (std::nothrow) Slot[static_cast<size_t>(gCacheSize)] : nullptr);
    m_cacheSize = m_cache ? gCacheSize : 0;
    const MgErr err = ThMutexCreate(&m_mutex, "DVRStore");
    return err ? err : m_jar.Create();
}

template <class T>
DVRStore<T>::~DVRStore() {
    if (m_jar.IsValid()) m_jar.Dispose();
    if (m_mutex) ThMutexDestroy(m_mutex);
}

template <class T>
void DVRStore<T>::ReleaseAll() {
    CookieList left = {};
    m_jar.GetCookieList(&left);
    for (int32_t i = 0; i < CookieListCount(&left); i++) {
        const uint32_t refnum = CookieListGetAt(&left, i);
        Entry* const entry = LookUp(refnum);
        if (!entry) continue;
        // The word has the refnum in its upper 32 bits and the count in the lower. Refnum 5 with 3
        // references is 0x500000003; it is cut to 0x500000001, so that the Release below destroys
        // the value. Holders that release this refnum later find a count of 0 or another refnum,
        // and change nothing.
        const uint64_t last = uint64_t{refnum} << 32 | 1;  // another reference is held by somebody else
        for (uint64_t word = entry->references; word > last && word >> 32 == refnum;)
            if (entry->references.compare_exchange_weak(word, last)) break;
        Release(entry, refnum);
    }
    CookieListDispose(&left);
    m_hasCallbacks = false;
}

template <class T>
typename DVRStore<T>::Entry* DVRStore<T>::TakeFree() {
    const ThMutexScope lock(m_mutex);
    if (Entry* const entry = m_free) {
        m_free = entry->nextFree;
        return entry;
    }
    auto entry = std::unique_ptr<Entry>(new (std::nothrow) Entry);
    if (!entry || !(entry->unit = NewCountingUnitAccessRecord())) return nullptr;
    return entry.release();
}

template <class T>
void DVRStore<T>::GiveBack(Entry* entry) {
    const ThMutexScope lock(m_mutex);
    entry->nextFree = m_free;
    m_free = entry;
}

template <class T>
MgErr DVRStore<T>::New(const T& value, Entry** made) {
    *made = nullptr;
    Entry* const entry = TakeFree();
    if (!entry) return kErrNoMemory;
    const uint32_t refnum = m_jar.NewCookie(entry);
    if (!refnum) {
        GiveBack(entry);
        return kErrNoMemory;
    }
    entry->value = value;
    entry->deleted = 0;
    // The refnum is in the jar already, but AddRef and Find reject it until this word carries it.
    // So value and deleted have to be written first.
    entry->references = uint64_t{refnum} << 32 | 1;
    if (GetCurrentQE()) SetCleanup(*entry, kCleanOnIdleWithVI);
    if (!NeedsLock(value)) Cache(entry);
    *made = entry;
    return kErrNone;
}

template <class T>
typename DVRStore<T>::Entry* DVRStore<T>::LookUp(uint32_t refnum) const {
    Entry* entry = nullptr;
    return refnum && !m_jar.GetCookieInfo(refnum, &entry) ? entry : nullptr;
}

template <class T>
typename DVRStore<T>::Entry* DVRStore<T>::Find(uint32_t refnum) const {
    // No reference is added, so the entry may go at any moment. To use the value, a caller needs
    // AddRef or must hold a reference already.
    if (Entry* const entry = FindCached(refnum)) return entry;
    Entry* const entry = LookUp(refnum);
    const uint64_t word = entry ? entry->references.load() : 0;
    return word >> 32 == refnum && static_cast<uint32_t>(word) ? entry : nullptr;
}

template <class T>
typename DVRStore<T>::Entry* DVRStore<T>::AddRef(uint32_t refnum) {
    Entry* const entry = LookUp(refnum);
    if (!entry) return nullptr;
    uint64_t word = entry->references;
    do {
        // A count of 0 can't be raised again, as the value is being destroyed. A full count is
        // refused because the carry would reach the refnum: 0x5FFFFFFFF + 1 is 0x600000000, refnum
        // 6 without references.
        if (word >> 32 != refnum || !static_cast<uint32_t>(word) || static_cast<uint32_t>(word) == UINT32_MAX)
            return nullptr;
    } while (!entry->references.compare_exchange_weak(word, word + 1));
    return entry;
}

template <class T>
void DVRStore<T>::Release(Entry* entry, uint32_t refnum) {
    uint64_t word = entry->references;
    do {
        if (word >> 32 != refnum || !static_cast<uint32_t>(word)) return;
    } while (!entry->references.compare_exchange_weak(word, word - 1));
    // word is the value before the subtraction, so a count of 1 means that this was the last
    // reference, and just one thread sees it.
    if (static_cast<uint32_t>(word) == 1) Destroy(entry);
}

template <class T>
void DVRStore<T>::Destroy(Entry* entry) {
    MarkDeleted(*entry);  // the entry may have lost its references without being deleted
    ReleaseValue(entry->value);
    entry->value = {};
    SetUnitAccessActive(entry->unit, 1);  // nobody holds the lock
    // After GiveBack another thread can take the entry and give it a new refnum, so the cookie has
    // to be released first.
    m_jar.ReleaseCookie(entry->Refnum());
    GiveBack(entry);
}

template <class T>
bool DVRStore<T>::MarkDeleted(Entry& entry) {
    if (entry.deleted.exchange(1)) return false;
    Uncache(entry.Refnum());
    SetCleanup(entry, kCleanRemove);
    return true;
}

template <class T>
void DVRStore<T>::End(uint32_t refnum) {
    // With no other holder the count goes from 1 to 2, then to 1 and 0, and the value is
    // destroyed. If one clump has it locked, the count goes from 2 to 3, then to 2 and 1, and the
    // value lives until the unlock.
    Entry* const entry = AddRef(refnum);
    if (!entry) return;
    if (MarkDeleted(*entry)) Release(entry);
    Release(entry);
}

template <class T>
bool DVRStore<T>::LockToMove(Entry* entry) {
    const UnitTrial answer = TryUnit(entry->unit, GetCurrentQE());
    if (answer == kUnitNowHasIt) AddRef(entry->Refnum());  // every lock has a reference
    return answer != kUnitOfOthers;
}

template <class T>
void DVRStore<T>::DropLockOfCaller(Entry* entry) {
    const QE* const caller = GetCurrentQE();
    if (caller && ReleaseUnit(entry->unit, caller)) Release(entry);
}

// Locks.

template <class T>
typename DVRStore<T>::Answer DVRStore<T>::Lock(uint32_t refnum, QE* clump, bool readOnly, Entry** locked) {
    *locked = FindCached(refnum);
    if (*locked) return kGranted;
    // This reference is kept when the answer is kWaits, so the entry can't vanish during the wait.
    // LockedAfterWait takes it over, or Unlock with waited gives it back.
    Entry* const entry = AddRef(refnum);
    if (!entry) return kNotDone;
    // Readers share a value unless it has callbacks, which need the lock exclusively. Values that
    // need no lock but found no place in the cache are shared even for writing.
    const bool shares = NeedsLock(entry->value) ? readOnly && !HasCallback(entry->value) : true;
    const int32_t answer = UnitAccess(entry->unit, clump, shares ? kUnitAcquireShared : kUnitAcquire);
    if (answer == kWaits) return kWaits;
    // A clump whose program is being aborted gets every lock, even if another clump holds it.
    if (answer || (clump->rAction && !HasUnit(entry->unit, clump))) {
        Release(entry);
        return kNotDone;
    }
    if (HasCallback(entry->value)) m_hasCallbacks = true;
    *locked = entry;
    return kGranted;
}

template <class T>
typename DVRStore<T>::Entry* DVRStore<T>::LockedAfterWait(uint32_t refnum, const QE* clump) {
    Entry* const entry = Find(refnum);
    if (!entry) return nullptr;
    if (HasUnit(entry->unit, clump)) {
        if (HasCallback(entry->value)) m_hasCallbacks = true;
        return entry;
    }
    Release(entry);
    return nullptr;
}

template <class T>
void DVRStore<T>::Unlock(uint32_t refnum, const QE* clump, bool waited) {
    if (FindCached(refnum)) return;
    Entry* const entry = LookUp(refnum);
    // A clump that has the lock, or has waited for it, holds a reference. If the entry serves another refnum by now,
    // the clump has not locked it.
    if (entry && (ReleaseUnit(entry->unit, clump) || waited)) Release(entry, refnum);
}

template <class T>
void DVRStore<T>::CancelLock(uint32_t refnum, QE* clump) {
    Entry* const entry = AddRef(refnum);
    if (!entry) return;
    // This ends the wait, but the reference that the clump got in Lock stays until Unlock is
    // called with waited. Only the one taken here is released below.
    UnitAccess(entry->unit, clump, kUnitCancel);
    Release(entry);
}

// The cache. A slot belongs to a refnum as soon as that is written, and is valid when it has an entry, too.

template <class T>
typename DVRStore<T>::Entry* DVRStore<T>::FindCached(uint32_t refnum) const {
    if (!refnum || !m_cached) return nullptr;
    for (int32_t i = 0; i < m_cacheSize; i++) {
        if (m_cache[i].refnum != refnum) continue;
        Entry* const entry = m_cache[i].entry;
        if (entry && m_cache[i].refnum == refnum) return entry;  // another thread may have taken the slot meanwhile
    }
    return nullptr;
}

template <class T>
void DVRStore<T>::Cache(Entry* entry) {
    for (int32_t i = 0; i < m_cacheSize; i++) {
        uint32_t free = 0;
        // Changing refnum from 0 claims the slot; readers skip it until entry is set. free must be
        // 0 again for each slot, since a failed exchange overwrites it. When all slots are taken,
        // the value just isn't cached.
        if (!m_cache[i].refnum.compare_exchange_strong(free, entry->Refnum())) continue;
        m_cache[i].entry = entry;
        m_cached++;
        return;
    }
}

template <class T>
void DVRStore<T>::Uncache(uint32_t refnum) {
    for (int32_t i = 0; i < m_cacheSize; i++) {
        if (m_cache[i].refnum != refnum) continue;
        m_cached--;
        // The entry is cleared before the refnum. In the reverse order another thread could claim
        // the slot in between, and its new entry would be wiped out.
        m_cache[i].entry = nullptr;
        m_cache[i].refnum = 0;
    }
}

template class DVRStore<QxVariant*>;
template class DVRStore<ExternalDataValueReferenceData>;

// The stores of the application contexts.

DVRStores* GetDVRStores(uint64_t context) {
    // Each thread remembers the store that it used last, since locking must not take a lock of all threads.
    thread_local struct {
        uint64_t generation, context;
        DVRStores* stores;
    } last = {};
    // The generation is read before the map. If stores go in the meantime, the older number is
    // remembered and doesn't match next time. Counting starts at 1, so the zeroed last doesn't
    // match at first.
    const uint64_t generation = gGeneration;
    if (last.generation == generation && last.context == context) return last.stores;
    if (!gIsRunning) return nullptr;
    const QuietLock lock(gDVRStoresMutex);
    if (!gIsRunning) return nullptr;  // the end of the engine would miss a new store
    try {
        DVRStores*& place = gStores[context];
        if (!place) place = NewStores();
        if (place) last = {generation, context, place};
        return place;
    } catch (const std::bad_alloc&) {
        DbgMsg(kDWarn) << "DVRStore map error " << kErrNoMemory;
        return nullptr;
    }
}
DVRStores* GetDVRStoresOf(const DSHeader* dataSpace) {
    return GetDVRStores(DataSpaceContext(dataSpace));
}

void ReleaseDVRStores(uint64_t context) {
    if (gIsRunning) ReleaseStores(context);
}

bool IsLiveDataValueReference(uint64_t context, uint32_t refnum, uint8_t referenceType) {
    DVRStores* const stores = refnum && referenceType <= kExternalReference ? GetDVRStores(context) : nullptr;
    return stores && stores->With(referenceType, [refnum](auto& store) { return store.Find(refnum) != nullptr; });
}

// Types.

static void ReadChecksTypes() {
    const ThMutexScope lock(gDVRStoresMutex);
    if (gHasReadChecksTypes) return;
    int32_t checks = 0;
    CfgGetDefault(FourCC("Bool"), "DataValueReferenceTypeCheckingEnabled", &checks);
    gChecksTypes = checks != 0;
    // This is set last, so a thread that skips the reading finds gChecksTypes in place.
    gHasReadChecksTypes = true;
}
void SetDataValueReferenceTypeCheckingEnabled(int32_t on) {
    gChecksTypes = on != 0;
}
int32_t GetDataValueReferenceTypeCheckingEnabled() {
    if (gIsRunning && !gHasReadChecksTypes) ReadChecksTypes();
    return gChecksTypes;
}

void DataValueStoreInit(DSHeader* dataSpace) {
    if (!gIsRunning) return;
    if (!gIsRegistered.exchange(true))
        RegisterIsARefnumFunction(kRefnumDataValue, [](int64_t context, int64_t refnum, int64_t referenceType) {
            return int64_t{IsLiveDataValueReference(static_cast<uint64_t>(context), static_cast<uint32_t>(refnum),
                                                    static_cast<uint8_t>(referenceType))};
        });
    GetDataValueReferenceTypeCheckingEnabled();
    if (dataSpace) GetDVRStoresOf(dataSpace);
}

const TDImpPtr& TypeOfDataSpace(const DSHeader* dataSpace, uint32_t index) {
    return dataSpace && dataSpace->typeMap ? dataSpace->typeMap->Get(index).type : GetNullTDR();
}

bool HasDVRType(QxVariant* value, const TDImpPtr& expected) {
    if (!gChecksTypes) return true;
    const TDImpPtr& type = *QxVariantGetType(value);
    // A value is used in place, without conversion, so the layouts must agree, too. If the answer
    // is kTDValueDecides, a second comparison with kCmpTellLosses has to give kTDServes.
    const uint32_t difference = expected.CmpTD(type);
    return (difference <= kTDServes && HasSameLayout(expected, type)) ||
           (difference == kTDValueDecides && expected.CmpTD(type, kCmpTellLosses) == kTDServes);
}

bool HasDVRType(const ExternalDataValueReferenceData& value, const TDImpPtr& expected) {
    if (!gChecksTypes) return true;
    const TDRead<TDArrayBaseImp> array(expected);
    if (!array || array->NumDims() != value.rank || value.rank > std::size(value.dims)) return false;
    const int64_t elementSize = array->Elt().DataSize();
    bool fits = true;
    for (uint32_t i = 0; i < value.rank; i++) {
        if (!value.dims[i].stride) return true;  // a stride of 0 means that external code hasn't set it
        // With elements of 8 bytes, strides of 8 and 4 fail at the second, since elements would
        // overlap. Strides of 4 and 0 pass, because the unset one ends the test before fits is
        // returned.
        fits = fits && elementSize <= value.dims[i].stride;
    }
    return fits;
}
