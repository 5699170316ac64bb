// A cookie is a slot (bits 0 to 19) and the generation in which the slot was filled (bits 20 to 31, never 0). The slots
// stand in a tree that only grows until its jar goes, so that lookups walk it without a lock:
//
//     slot bits   16-19       11-15       6-10        0-5
//                 16 pointers 32 pointers 32 pointers leaf of 64 entries
//
// An entry's first word holds its generation and its reference count; disposing clears it before anything else of the
// entry changes. Who reads a record without the lock looks at that word again afterwards.
//
// Generations come again after 4095 new cookies. So slots rest when they have been freed, and the one that has rested
// longest is taken: whoever keeps the number of a file that was closed doesn't reach another one by it until millions
// have been opened.
#include "mgcore/CookieManager.h"

#include <cstring>

#include "mgcore/DebugStream.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/ThMutex.h"
#include "mgcore/Time.h"

namespace {

constexpr uint32_t kSlotBits = 20;
constexpr uint32_t kSlots = 1u << kSlotBits;
constexpr uint32_t kSlotMask = kSlots - 1;  // also the mask of the reference count
constexpr uint32_t kInUse = UINT32_MAX;
constexpr uint32_t kLeafEntries = 64;
constexpr uint32_t kMostResting = 4 * 4095 + 4;  // no multiple of 4095, nor a little less than one

struct CookieEntry {
    uint32_t generationAndCount;  // 0 when free
    uint32_t next;                // kInUse, or the slot that was freed next
    uint64_t info[1];             // whole words, the last one filled up
};

template <class T>
T Load(const T& place) {
    return __atomic_load_n(&place, __ATOMIC_ACQUIRE);
}
template <class T>
void Store(T& place, T value) {
    __atomic_store_n(&place, value, __ATOMIC_RELEASE);
}

void LoadInfo(const CookieEntry* entry, void* out, size_t size) {
    auto* to = static_cast<uint8_t*>(out);
    for (const uint64_t* word = entry->info; size; ++word) {
        const uint64_t value = Load(*word);
        const size_t bytes = size < sizeof value ? size : sizeof value;
        std::memcpy(to, &value, bytes);
        to += bytes;
        size -= bytes;
    }
}

void StoreInfo(CookieEntry* entry, const void* info, size_t size) {  // info null: zeros
    auto* from = static_cast<const uint8_t*>(info);
    for (uint64_t* word = entry->info; size; ++word) {
        uint64_t value = 0;
        const size_t bytes = size < sizeof value ? size : sizeof value;
        if (from) {
            std::memcpy(&value, from, bytes);
            from += bytes;
        }
        Store(*word, value);
        size -= bytes;
    }
}

}  // namespace

class PouchTree {
public:
    static PouchTree* New(uint32_t entrySize) {
        auto* tree = reinterpret_cast<PouchTree*>(DSNewPClr(sizeof(PouchTree)));
        if (tree) tree->m_entrySize = entrySize;
        return tree;
    }
    static void Delete(PouchTree* tree) {
        if (!tree) return;
        FreeLevel(tree->m_root, 0);
        DSDisposePtr(reinterpret_cast<UPtr>(tree));
    }

    // Finds the entry of a slot; null when its part of the tree doesn't exist. Takes no lock.
    CookieEntry* Find(uint32_t slot) const {
        if (slot < kLeafEntries) return EntryOf(Load(m_firstLeaf), slot);
        const void* node = Load(m_root);
        for (const Level& level : kLevels) {
            if (!node) return nullptr;
            node = Load(static_cast<void* const*>(node)[slot >> level.shift & (level.pointers - 1)]);
        }
        return EntryOf(const_cast<void*>(node), slot);
    }

    // The same, but makes missing parts; null when memory runs out. Call it under the jar's mutex.
    CookieEntry* FindOrMake(uint32_t slot) {
        void** place = &m_root;
        for (const Level& level : kLevels) {
            if (!*place) {
                void* made = DSNewPClr(level.pointers * sizeof(void*));
                if (!made) return nullptr;
                Store(*place, made);
            }
            place = static_cast<void**>(*place) + (slot >> level.shift & (level.pointers - 1));
        }
        if (!*place) {
            void* leaf = DSNewPClr(size_t{kLeafEntries} * m_entrySize);
            if (!leaf) return nullptr;
            Store(*place, leaf);
            if (slot < kLeafEntries) Store(m_firstLeaf, leaf);
        }
        return EntryOf(*place, slot);
    }

    // Calls visit(cookie, entry) for all live cookies, in the order of their slots, until it answers false.
    template <class Visit>
    void ForEachInUse(Visit visit) const {
        VisitLevel(m_root, 0, 0, visit);
    }

    void CollectMagicCookies(CountedCookies* list, int32_t expected) const {
        list->cnt = 0;
        ForEachInUse([&](MagicCookie cookie, CookieEntry*) {
            if (list->cnt == expected) return false;
            list->cookies[list->cnt++] = cookie;
            return true;
        });
        if (list->cnt != expected) DbgMsg(kDWarn) << "PouchTree::CollectMagicCookies: cookie count discrepancy";
    }

private:
    struct Level {
        uint32_t shift, pointers;
    };
    static constexpr Level kLevels[] = {{16, 16}, {11, 32}, {6, 32}};
    static constexpr size_t kLeafLevel = 3;

    CookieEntry* EntryOf(void* leaf, uint32_t slot) const {
        if (!leaf) return nullptr;
        return reinterpret_cast<CookieEntry*>(static_cast<uint8_t*>(leaf) + size_t{slot % kLeafEntries} * m_entrySize);
    }

    static void FreeLevel(void* node, size_t depth) {
        if (!node) return;
        if (depth < kLeafLevel)
            for (uint32_t i = 0; i < kLevels[depth].pointers; ++i) FreeLevel(static_cast<void**>(node)[i], depth + 1);
        DSDisposePtr(static_cast<UPtr>(node));
    }

    template <class Visit>
    bool VisitLevel(void* node, size_t depth, uint32_t firstSlot, Visit& visit) const {
        if (!node) return true;
        if (depth < kLeafLevel) {
            for (uint32_t i = 0; i < kLevels[depth].pointers; ++i)
                if (!VisitLevel(static_cast<void**>(node)[i], depth + 1, firstSlot | i << kLevels[depth].shift, visit))
                    return false;
            return true;
        }
        for (uint32_t i = 0; i < kLeafEntries; ++i) {
            CookieEntry* entry = EntryOf(node, i);
            if (entry->next == kInUse && !visit(firstSlot | i | (Load(entry->generationAndCount) & ~kSlotMask), entry))
                return false;
        }
        return true;
    }

    void* m_firstLeaf;  // the leaf for slots 0 to 63, which most jars never leave
    void* m_root;
    uint32_t m_entrySize;
};

struct JarRecord {
    ThMutex mutex;        // "JarRights": guards all changes but those of reference counts
    uint32_t generation;  // of the next cookie, 1 to 4095
    uint32_t firstNew;    // no cookie has had this slot or a later one; earlier slots are live or rest
    PouchTree* tree;
    uint32_t infoSize;
    uint32_t entrySize;
    uint32_t firstFreed, lastFreed;  // valid if any slots rest
    uint32_t liveCount;
    int32_t refCounted;
};
static_assert(sizeof(JarRecord) == 48);

// A jar with its own master pointer: at its end the engine takes back all handles, and some jars are asked even after
// that.
struct JarBlock {
    JarRecord* master;
    JarRecord record;
};

namespace {

bool IsLive(const JarRecord* jar, uint32_t word, MagicCookie cookie) {
    return ((word ^ cookie) & ~kSlotMask) == 0 && (!jar->refCounted || (word & kSlotMask));
}

CookieEntry* FindLive(const JarRecord* jar, MagicCookie cookie) {
    if (cookie < kSlots) return nullptr;
    CookieEntry* entry = jar->tree->Find(cookie & kSlotMask);
    return entry && IsLive(jar, Load(entry->generationAndCount), cookie) ? entry : nullptr;
}

uint32_t CountRestingLocked(const JarRecord* jar) {
    return jar->firstNew - jar->liveCount;
}
void FreeEntryLocked(JarRecord* jar, uint32_t slot, CookieEntry* entry) {
    StoreInfo(entry, nullptr, jar->infoSize);
    entry->next = 0;
    if (CountRestingLocked(jar))
        jar->tree->Find(jar->lastFreed)->next = slot;
    else
        jar->firstFreed = slot;
    jar->lastFreed = slot;
    Store(jar->liveCount, jar->liveCount - 1);
}
CookieEntry* TakeEntryLocked(JarRecord* jar, uint32_t* slot) {  // null when the jar is full or memory runs out
    const uint32_t resting = CountRestingLocked(jar);
    CookieEntry* entry = nullptr;
    if (resting < kMostResting && jar->firstNew < kSlots) entry = jar->tree->FindOrMake(*slot = jar->firstNew);
    if (entry) {
        jar->firstNew++;
    } else if (resting) {
        entry = jar->tree->Find(*slot = jar->firstFreed);
        jar->firstFreed = entry->next;
    }
    return entry;
}

MagicCookieJar MCCreateJar(uint32_t infoSize, int32_t refCounted) {
    const uint64_t unit = refCounted ? 64 : 8;  // counts of different cookies lie in different cache lines
    const uint64_t entrySize = (uint64_t{infoSize} + 8 + unit - 1) / unit * unit;
    if (entrySize > UINT32_MAX) return nullptr;
    AutoDSPtr<JarBlock> jar(reinterpret_cast<JarBlock*>(DSNewPClr(sizeof(JarBlock))));
    if (!jar) return nullptr;
    JarRecord& record = *(jar->master = &jar->record);
    if (ThMutexCreate(&record.mutex, "JarRights")) return nullptr;
    record.generation = MilliSecs() % 4096;
    if (!record.generation) record.generation = 1;
    record.refCounted = refCounted;
    record.infoSize = infoSize;
    record.entrySize = static_cast<uint32_t>(entrySize);
    record.tree = PouchTree::New(record.entrySize);
    if (!record.tree) {
        ThMutexDestroy(record.mutex);
        return nullptr;
    }
    return &jar.Release()->master;
}

}  // namespace

MagicCookieJar MCNewJar() {
    return MCCreateJar(8, 0);
}
MagicCookieJar MCNewBigJar(uint32_t infoSize) {
    return MCCreateJar(infoSize, 0);
}

MgErr MCDisposeJar(MagicCookieJar jar) {
    if (!jar) return kErrNone;
    JarRecord& record = **jar;
    if (record.liveCount) DbgMsg(kDPrintf) << "Disposing jar with " << record.liveCount << " cookies remaining";
    ThMutexDestroy(record.mutex);
    PouchTree::Delete(record.tree);
    DSDisposePtr(reinterpret_cast<UPtr>(jar));
    return kErrNone;
}

MagicCookie MCNewCookie(MagicCookieJar jar, const void* info) {
    if (!jar) return 0;
    JarRecord* record = *jar;
    ThMutexScope lock(record->mutex);
    uint32_t slot = 0;
    CookieEntry* entry = TakeEntryLocked(record, &slot);
    if (!entry) return 0;
    const uint32_t generation = record->generation << kSlotBits;
    record->generation = record->generation == 4095 ? 1 : record->generation + 1;
    entry->next = kInUse;
    Store(record->liveCount, record->liveCount + 1);
    StoreInfo(entry, info, record->infoSize);
    Store(entry->generationAndCount, generation | (record->refCounted ? 1 : 0));
    return generation | slot;
}

MgErr MCDisposeCookie(MagicCookieJar jar, MagicCookie cookie, void* infoOut) {
    if (!jar) return kErrBadArg;
    JarRecord* record = *jar;
    ThMutexScope lock(record->mutex);
    CookieEntry* entry = FindLive(record, cookie);
    if (!entry) return kErrBadArg;
    // The last release may run at the same time: the thread that clears the count frees the entry.
    uint32_t word = Load(entry->generationAndCount);
    do {
        if (!IsLive(record, word, cookie)) return kErrBadArg;
    } while (
        !__atomic_compare_exchange_n(&entry->generationAndCount, &word, 0, false, __ATOMIC_ACQ_REL, __ATOMIC_ACQUIRE));
    if (infoOut) LoadInfo(entry, infoOut, record->infoSize);
    FreeEntryLocked(record, cookie & kSlotMask, entry);
    return kErrNone;
}

MgErr MCSetCookieInfo(MagicCookieJar jar, MagicCookie cookie, const void* info) {
    if (!jar) return kErrBadArg;
    ThMutexScope lock((*jar)->mutex);
    CookieEntry* entry = FindLive(*jar, cookie);
    if (!entry) return kErrBadArg;
    StoreInfo(entry, info, (*jar)->infoSize);
    return kErrNone;
}

MgErr MCGetCookieInfo(MagicCookieJar jar, MagicCookie cookie, void* infoOut) {
    if (!jar) return kErrBadArg;
    const JarRecord* record = *jar;
    if (record->infoSize != sizeof(uint64_t)) {
        ThMutexScope lock(record->mutex);
        const CookieEntry* entry = FindLive(record, cookie);
        if (!entry) return kErrBadArg;
        LoadInfo(entry, infoOut, record->infoSize);
        return kErrNone;
    }
    uint64_t info = 0;
    const CookieEntry* entry = FindLive(record, cookie);
    if (entry) {
        info = Load(entry->info[0]);
        if (!IsLive(record, Load(entry->generationAndCount), cookie)) entry = nullptr;
    }
    if (!entry) info = 0;
    std::memcpy(infoOut, &info, sizeof info);
    return entry ? kErrNone : kErrBadArg;
}

MgErr MCGetCookieInfoPtr(MagicCookieJar jar, MagicCookie cookie, void** ptrOut) {
    CookieEntry* entry = jar ? FindLive(*jar, cookie) : nullptr;
    *ptrOut = entry ? entry->info : nullptr;
    return entry ? kErrNone : kErrBadArg;
}

int32_t MCIsACookie(MagicCookieJar jar, MagicCookie cookie) {
    if (!jar || !cookie) return 0;
    ThMutexScope lock((*jar)->mutex);
    return FindLive(*jar, cookie) != nullptr;
}

MgErr MCJarSize(MagicCookieJar jar, uint32_t* countOut) {
    if (!jar || !countOut) return kErrBadArg;
    *countOut = Load((*jar)->liveCount);
    return kErrNone;
}

MgErr MCGetCookieList(MagicCookieJar jar, CountedCookieHandle* var) {
    if (!jar || !var) return kErrBadArg;
    ThMutexScope lock((*jar)->mutex);
    const uint32_t count = (*jar)->liveCount;
    const size_t size = sizeof(int32_t) + size_t{count} * sizeof(MagicCookie);
    if (const MgErr err = DSSetHandleSizeOrNewHandle(reinterpret_cast<UHandle*>(var), size)) return err;
    (*jar)->tree->CollectMagicCookies(**var, static_cast<int32_t>(count));
    return kErrNone;
}

MagicCookie MCGetCookieForInfo(MagicCookieJar jar, const void* info) {
    if (!jar) return 0;
    ThMutexScope lock((*jar)->mutex);
    MagicCookie found = 0;
    (*jar)->tree->ForEachInUse([&](MagicCookie cookie, CookieEntry* entry) {
        if (std::memcmp(entry->info, info, (*jar)->infoSize) || !FindLive(*jar, cookie)) return true;
        found = cookie;
        return false;
    });
    return found;
}

MgErr BaseCookieJar::Create(uint32_t infoSize, int32_t refCounted) {
    m_jar = MCCreateJar(infoSize, refCounted);
    return m_jar ? kErrNone : kErrNoMemory;
}

MgErr BaseCookieJar::Dispose() {
    MagicCookieJar jar = m_jar;
    m_jar = nullptr;
    return MCDisposeJar(jar);
}

uint32_t BaseCookieJar::JarSize() const {
    uint32_t count = 0;
    MCJarSize(m_jar, &count);
    return count;
}

bool BaseCookieJar::AcquireCookie(const MagicCookie* cookie, void* infoOut) {
    if (!m_jar) return false;
    const JarRecord* record = *m_jar;
    CookieEntry* entry = record->refCounted ? FindLive(record, *cookie) : nullptr;
    uint32_t word = entry ? Load(entry->generationAndCount) : 0;
    do {
        // A full count refuses too: one more would wrap it to 0.
        if (!entry || !IsLive(record, word, *cookie) || (word & kSlotMask) == kSlotMask) {
            std::memset(infoOut, 0, record->infoSize);
            return false;
        }
    } while (!__atomic_compare_exchange_n(&entry->generationAndCount, &word, word + 1, true, __ATOMIC_ACQ_REL,
                                          __ATOMIC_ACQUIRE));
    LoadInfo(entry, infoOut, record->infoSize);
    if (IsLive(record, Load(entry->generationAndCount), *cookie)) return true;
    std::memset(infoOut, 0, record->infoSize);  // the cookie was disposed meanwhile, whatever its references
    return false;
}

uint32_t BaseCookieJar::ReleaseCookie(const MagicCookie* cookie) {
    JarRecord* record = m_jar ? *m_jar : nullptr;
    CookieEntry* entry = record && record->refCounted ? FindLive(record, *cookie) : nullptr;
    if (!entry) return 0;
    uint32_t word = Load(entry->generationAndCount);
    do {
        if (!IsLive(record, word, *cookie)) return 0;
    } while (!__atomic_compare_exchange_n(&entry->generationAndCount, &word, word - 1, true, __ATOMIC_ACQ_REL,
                                          __ATOMIC_ACQUIRE));
    if ((word & kSlotMask) == 1) {  // from here on no other thread can free or find it
        ThMutexScope lock(record->mutex);
        Store(entry->generationAndCount, 0u);
        FreeEntryLocked(record, *cookie & kSlotMask, entry);
    }
    return word & kSlotMask;
}

MgErr BaseCookieJar::GetCookieList(CookieList* list) const {
    if (!m_jar) return CookieListResize(list, 0);
    AutoDSHandle<CountedCookieHandle> counted;
    if (const MgErr err = MCGetCookieList(m_jar, counted.Var())) {
        CookieListResize(list, 0);
        return err;
    }
    const int32_t count = (*counted)->cnt;
    if (const MgErr err = CookieListResize(list, count)) return err;
    if (count) std::memcpy(*list->cookies, (*counted)->cookies, static_cast<size_t>(count) * sizeof(MagicCookie));
    return kErrNone;
}

void CookieListInit(CookieList* list) {
    *list = {};
}
void CookieListDispose(CookieList* list) {
    CookieListResize(list, 0);
}
int32_t CookieListCount(const CookieList* list) {
    return list->count;
}

MagicCookie CookieListGetAt(const CookieList* list, int32_t index) {
    return index >= 0 && index < list->count ? (*list->cookies)[index] : 0;
}

MgErr CookieListSetAt(CookieList* list, int32_t index, MagicCookie cookie) {
    if (index < 0 || index >= list->count) return kErrBadArg;
    (*list->cookies)[index] = cookie;
    return kErrNone;
}

MgErr CookieListResize(CookieList* list, int32_t count) {
    if (count < 0) return kErrBadArg;
    const int32_t old = list->count;
    list->count = 0;
    if (const MgErr err =
            DSResizeHandleVar(reinterpret_cast<UHandle*>(&list->cookies), size_t(count) * sizeof(MagicCookie)))
        return err;
    list->count = count;
    if (count > old) std::memset(*list->cookies + old, 0, size_t(count - old) * sizeof(MagicCookie));
    return kErrNone;
}
