/*
 * Keeps the objects behind refnums in lists, one shared by the built-in kinds and one for each
 * class name of user-defined objects, and gives them cookies. A search by name builds a key
 * object, picks its list and, under that list's mutex, finds an equal object or inserts the key
 * itself. Lists are sorted by RefObjCompare so that they can be searched by halves, until a list
 * is switched to searching all. A cookie leads back to its object through the index of the list
 * and that list's jar. InitRefObjList has to run before objects can be added.
 */
#include "execsupp/RefObjList.h"

#include <algorithm>
#include <memory>
#include <mutex>
#include <shared_mutex>

#include "execsupp/CallChain.h"
#include "execsupp/RefObjectPtrValidityChecker.h"
#include "execsupp/ValidatedValues.h"
#include "mgcore/ConfigManager.h"
#include "mgcore/DebugStream.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/ServiceRegistry.h"
#include "mgcore/Settings.h"
#include "mgcore/Strings.h"
#include "objmgr/RefnumClasses.h"
#include "tdcore/Above.h"
#include "typedesc/DSTM.h"

namespace {

// Lists live until UnInitRefObjList, so that their addresses can be used without the table's mutex.
struct Lists {
    RefObjList defaultList;
    std::shared_mutex mutex;  // guards the vector and its growth
    // The list at position i has the index i + 1. Lists aren't removed before the end, so an index
    // that was stored in a cookie keeps its meaning.
    std::vector<std::unique_ptr<RefObjList>> ofClasses;
    int32_t binarySearchFrom = 64;  // longer lists are searched by halves
    bool dataIsCookie = false;
    bool useMutexOptimizations = false;
    // Raised before it is used, so the first number given is kRetiredGeneration + 1 and differs
    // from the mark of the retired ones.
    uint64_t generation = kRetiredGeneration;  // the last one given; atomic
    // Advances with each search of FindRefObjBySession that finds nothing.
    uint32_t serial = 0;                       // atomic
};
Lists* gLists;

int32_t ReadSetting(CfgTypeOf<int32_t> type, const char* name, int32_t value) {
    CfgGetDefault(type, name, &value);
    return value;
}

int32_t CountOf(const RefObjList& list) {
    return (*list.objects)->cnt;
}
RefObject* ObjectAt(const RefObjList& list, int32_t i) {
    return static_cast<RefObject*>((*list.objects)->obj[i]);
}

class MaybeLocked {  // does nothing without a mutex
public:
    // Null is passed when the caller holds the lock already.
    explicit MaybeLocked(ThReaderWriterMutex mutex) : m_mutex(mutex) {
        if (m_mutex) ThReaderWriterMutexAcquireWriteLock(m_mutex);
    }
    ~MaybeLocked() {
        if (m_mutex) ThReaderWriterMutexReleaseWriteLock(m_mutex);
    }
    MaybeLocked(const MaybeLocked&) = delete;
    MaybeLocked& operator=(const MaybeLocked&) = delete;

private:
    ThReaderWriterMutex m_mutex;
};

// False may leave the list half-built; the caller then passes it to Stop.
bool Start(RefObjList* list, int32_t index) {
    list->index = index;
    list->objects = reinterpret_cast<HObjListHandle>(DSNewHClr(sizeof(HObjList)));
    return list->objects && !list->jar.Create() && !ThReaderWriterMutexCreate(&list->mutex);
}

// Also takes what a failed Start left, so the objects, the jar and the mutex are tested before
// they are released. Objects are taken from the end, which spares moving the others up.
void Stop(RefObjList* list) {
    while (list->objects && CountOf(*list))
        DisposeRefObject(static_cast<RefObject*>(HObjListDelete(list->objects, kHObjListEnd)));
    DSDisposeHandleVar(reinterpret_cast<UHandle*>(&list->objects));
    DSDisposeHandleVar(reinterpret_cast<UHandle*>(&list->className));
    if (list->jar.IsValid()) list->jar.Dispose();
    if (list->mutex) ThReaderWriterMutexDestroy(list->mutex);
    list->mutex = nullptr;
}

// Order.

template <class T>
int32_t Order(T a, T b) {
    // A difference of two 64-bit numbers might not fit into the result.
    return a < b ? -1 : a > b;
}
uint64_t GenerationRank(const UserDefinedRefObject* object) {  // the retired ones come last
    // Generations 3, 7 and retired rank as 3, 7 and UINT64_MAX, so among equal names those in use
    // stand in front of those that can be reused.
    return object->generation == kRetiredGeneration ? UINT64_MAX : object->generation;
}
bool IsCaseSensitive(const RefObject* object) {
    return object->caseSensitive || object->kind == kRefObjIVI;
}

// Compares all but the secondary names. Names are compared without case first, since names of both sorts share a list.
int32_t CompareIdentity(const RefObject* a, const RefObject* b) {
    if (const int32_t order = LHStrCaseCmp(a->name, b->name)) return order;
    // As the kind is compared before the exact spelling, both objects have the same kind from here
    // on, and the fixed rule for kRefObjIVI applies to both or to neither.
    if (a->kind != b->kind) return a->kind - b->kind;
    if (IsCaseSensitive(a))
        if (const int32_t order = LHStrCmp(a->name, b->name)) return order;
    const UserDefinedRefObject *x = AsUserDefinedRefObject(a), *y = AsUserDefinedRefObject(b);
    if (!x) return 0;
    if (const int32_t order = LHStrCaseCmp(x->className, y->className)) return order;
    if (const int32_t order = Order(x->owner, y->owner)) return order;
    // Generations count for variables alone. In other classes, two objects that differ just in
    // their generation are the same.
    return IsVariableClassName(x->className) ? Order(GenerationRank(x), GenerationRank(y)) : 0;
}

// Compares the interfaces of variables with equal identities. An open session also counts as one of its class's
// ancestors.
int32_t CompareInterfaces(const RefObject* a, const RefObject* b) {
    const UserDefinedRefObject *x = AsUserDefinedRefObject(a), *y = AsUserDefinedRefObject(b);
    // Outside the classes of variables, secondary names don't tell objects apart.
    if (!x || !IsVariableClassName(x->className)) return 0;
    const int32_t order = LHStrCaseCmp(x->secondaryName, y->secondaryName);
    if (!order) return 0;
    const auto isOpen = [](const UserDefinedRefObject* object) {
        return !object->sessions.empty() && !object->closing;
    };
    if (isOpen(x)) return RefObjMatchesClassDef(x, y->secondaryName) ? order : 0;
    return isOpen(y) && !RefObjMatchesClassDef(y, x->secondaryName) ? 0 : order;
}

bool HasName(const RefObject* object) {
    return object->name && (*object->name)->cnt;
}

struct Place {
    bool found;
    int32_t position;  // where the object is or belongs
};

Place RefObjListLinearSearch(const RefObjList& list, const RefObject* key) {
    for (int32_t i = 0; i < CountOf(list); i++)
        if (!RefObjCompare(key, ObjectAt(list, i))) return {true, i};
    // The order has no meaning in a list that is searched this way, so a new object simply goes to
    // the front.
    return {false, 0};
}

Place RefObjListSearch(const RefObjList& list, const RefObject* key) {
    // An object without a name is not looked for: each new one counts as different and goes to the
    // front.
    if (!HasName(key)) return {false, 0};
    const int32_t count = CountOf(list);
    void** const objects = (*list.objects)->obj;
    const auto isBefore = [key](const void* object) {
        return CompareIdentity(static_cast<const RefObject*>(object), key) < 0;
    };
    // Both ways give the first object that isn't before the key, but halving needs a sorted list.
    // With a limit of 64, a list of 63 objects is walked and one of 64 is halved.
    void** const first = count < gLists->binarySearchFrom ? std::find_if_not(objects, objects + count, isBefore)
                                                          : std::partition_point(objects, objects + count, isBefore);
    auto i = static_cast<int32_t>(first - objects), place = i;
    // Goes through all objects of equal identity, even behind the place for the key, since an open
    // session may count as equal out of order. Example: positions 4 to 6 have the interfaces A, C
    // and E, none open, and the key has D. The place moves from 4 to 5 and 6, stays there at E,
    // and the result is "not found, 6".
    for (; i < count && !CompareIdentity(key, ObjectAt(list, i)); i++) {
        const int32_t order = CompareInterfaces(key, ObjectAt(list, i));
        if (!order) return {true, i};
        if (order > 0) place = i + 1;
    }
    return {false, place};
}

bool IsSorted(const RefObjList& list) {
    for (int32_t i = 1; i < CountOf(list); i++)
        if (RefObjCompare(ObjectAt(list, i - 1), ObjectAt(list, i)) > 0) return false;
    return true;
}

// Nothing here sets the flag back: from now on objects are inserted at the front whatever their
// names, so the list is no longer sorted and halving could miss them.
void SearchAllLocked(RefObjList* list, const RefObject* object) {
    if (list->searchesAll) return;
    DbgMsg(kDDump) << "UserDefinedRefObj wrong/mixed case sensitivity, refObj named: " << object->name
                   << " tagType: " << object->kind;
    DPrintfCallChain("FindRefObjCore() wrong/mixed case sensitivity");
    list->searchesAll = true;
}

// Moves an object to its new place after its generation has changed.
void MoveLocked(RefObjList* list, const RefObject* object) {
    // Such a list has no order that would have to be restored.
    if (list->searchesAll) return;
    int32_t i = HObjListSearch(list->objects, object);
    if (i < 0) return;
    // The other objects are still in order, so swapping with neighbours is enough. An object that
    // was retired moves towards the end, one that was given a number towards the front; the loop
    // for the other direction then ends at once.
    for (; i + 1 < CountOf(*list) && RefObjCompare(object, ObjectAt(*list, i + 1)) > 0; i++)
        HObjListSwap(list->objects, i, i + 1);
    for (; i > 0 && RefObjCompare(object, ObjectAt(*list, i - 1)) < 0; i--) HObjListSwap(list->objects, i, i - 1);
}

// The caller holds the list's mutex, and the position comes from a search under the same lock. The
// cookie is made before the insertion and given back when that fails, so that none stays behind
// for an object outside the list.
MgErr AddLocked(RefObjList* list, RefObject* object, int32_t position) {
    if (!EnterLiveRefObject(object)) return kErrNoMemory;
    const MagicCookie cookie = list->jar.NewCookie(object);
    if (!cookie) {
        DbgMsg(kDWarnInternal) << "failed to create a cookie for a new refobj";
        return kErrNoMemory;
    }
    if (const MgErr err = HObjListInsert(list->objects, object, position)) {
        DbgMsg(kDWarnInternal) << "failed to insert a new refobj into the list";
        list->jar.DisposeCookie(cookie);
        return err;
    }
    // The cookie is stored first and the index last, with release: whoever loads a nonzero index
    // with acquire also sees the cookie that belongs to it. IsValidRefObj depends on this order.
    __atomic_store_n(&object->cookie.cookie, cookie, __ATOMIC_RELAXED);
    __atomic_store_n(&object->cookie.refListVectorIndex, list->index, __ATOMIC_RELEASE);
    // This check walks the whole list after each insertion, hence the setting.
    if (GetSetting("RefObject.CheckRefObjListSortedAndLog") && !list->searchesAll && !IsSorted(*list))
        DbgMsg(kDDump) << "RefObjList NOT sorted after inserting refObj:" << static_cast<const void*>(object);
    return kErrNone;
}

MgErr FindRefObjCore(RefObjList* list, RefObject* object, RefObject** out) {  // the caller holds the list's mutex
    if (object->kind == kRefObjUserDefined) {
        const bool caseSensitive = object->caseSensitive != 0;
        // The first object decides the case rule of the list. If one with the other rule follows,
        // "Abc" and "abc" would be one name for the first and two for the second, so the sorted
        // search is given up for the whole list.
        if (!CountOf(*list))
            list->caseSensitive = caseSensitive;
        else if (list->caseSensitive != caseSensitive)
            SearchAllLocked(list, object);
    }
    const Place place = list->searchesAll ? RefObjListLinearSearch(*list, object) : RefObjListSearch(*list, object);
    // A key that isn't found goes into the list itself, and *out then equals object. When another
    // object was found, the key still belongs to the caller.
    if (!place.found) {
        if (const MgErr err = AddLocked(list, object, place.position)) return err;
    }
    *out = place.found ? ObjectAt(*list, place.position) : object;
    // Counts each successful search, including the one that has just added the object.
    if (IORefObject* io = AsIORefObject(*out)) __atomic_fetch_add(&io->useCount, 1, __ATOMIC_RELAXED);
    return kErrNone;
}

bool NoLists() {
    if (gLists) return false;
    DbgMsg(kDAbort) << "RefObjList not initialized";
    return true;
}

RefObjList* ListOf(const RefObject* object, bool create) {
    const UserDefinedRefObject* const sessions = AsUserDefinedRefObject(object);
    return GetRefObjList(object->kind, sessions ? sessions->className : nullptr, create);
}

RefObjList* ListAt(int32_t index) {  // null when there is none
    // Index 0 marks an object that is in no list; the lists of classes count from 1.
    if (!gLists || !index || index < kDefaultRefObjList) return nullptr;
    if (index == kDefaultRefObjList) return &gLists->defaultList;
    const std::shared_lock hold(gLists->mutex);
    const auto position = static_cast<size_t>(index) - 1;
    return position < gLists->ofClasses.size() ? gLists->ofClasses[position].get() : nullptr;
}

// The caller holds the table's mutex, shared or exclusive. Class names are compared without case,
// so two spellings of one name share a list.
RefObjList* FindClassListLocked(LStrHandle className) {
    for (const auto& list : gLists->ofClasses)
        if (!LHStrCaseCmp(list->className, className)) return list.get();
    return nullptr;
}

RefObjList* CreateRefObjList(LStrHandle className) {
    const std::lock_guard hold(gLists->mutex);
    if (RefObjList* list = FindClassListLocked(className)) return list;  // another thread was faster
    auto made = std::make_unique<RefObjList>();
    made->searchesAll = !OMHasOrderedNames(className);
    // With 3 lists in the vector, the new one gets index 4 and lands at position 3, where
    // ListAt(4) looks for it. The exclusive lock keeps the size from changing in between.
    if (!CopyLStr(className, &made->className) &&
        Start(made.get(), static_cast<int32_t>(gLists->ofClasses.size()) + 1)) {
        gLists->ofClasses.push_back(std::move(made));
        return gLists->ofClasses.back().get();
    }
    Stop(made.get());
    return nullptr;
}

}  // namespace

// Start and end.

MgErr InitRefObjList(bool useMutexOptimizations) {
    // A second call succeeds without reading the settings again.
    if (gLists) return kErrNone;
    auto lists = std::make_unique<Lists>();
    if (!Start(&lists->defaultList, kDefaultRefObjList)) {
        Stop(&lists->defaultList);
        return kErrNoMemory;
    }
    lists->ofClasses.reserve(40);
    lists->binarySearchFrom = ReadSetting(FourCC("I32 "), "UserDefinedRefObj.BinarySearch.LinearThreshhold", 64);
    lists->dataIsCookie = ReadSetting(FourCC("Bool"), "UDRefnumDataIsCookie", false) != 0;
    // The argument is just the default of the setting. The cookie table is started when the answer
    // is yes; if that fails, the optimizations are off and the start goes on. UnInitRefObjList
    // shuts the table down by the same flag.
    lists->useMutexOptimizations =
        ReadSetting(FourCC("Bool"), "RTUseMutexOptimizations", useMutexOptimizations) && CookieTableInit();
    InitLiveRefObjects();
    // UnInitRefObjList does nothing while gLists is null, so this has to come before the step
    // whose failure it undoes.
    gLists = lists.release();
    const MgErr err = InitValidatedValues();
    if (err) UnInitRefObjList();
    return err;
}

// Takes no lock and destroys the mutexes of the lists, so no other thread may still be using them.
// The objects are disposed of while the validated values and the table of live objects still
// exist.
void UnInitRefObjList() {
    if (!gLists) return;
    for (const auto& list : gLists->ofClasses) Stop(list.get());
    Stop(&gLists->defaultList);
    UninitValidatedValues();
    UninitLiveRefObjects();
    if (gLists->useMutexOptimizations) CookieTableShutdown();
    delete gLists;
    gLists = nullptr;
}

bool IsRefObjListInitialised() {
    return gLists != nullptr;
}
// Like RTUseMutexOptimizations, this is false before the start and after the end.
bool UDRefnumDataIsCookie() {
    return gLists && gLists->dataIsCookie;
}
bool RTUseMutexOptimizations() {
    return gLists && gLists->useMutexOptimizations;
}

// Lists.

RefObjList* GetRefObjList(int32_t kind, LStrHandle className, bool create) {
    if (!gLists || kind < kRefObjIVI || kind > kRefObjUserDefined) return nullptr;
    if (kind != kRefObjUserDefined) return &gLists->defaultList;
    {
        // The shared lock must end with this block: CreateRefObjList locks the same mutex
        // exclusively and could not get it while this thread still holds it. It therefore searches
        // once more.
        const std::shared_lock hold(gLists->mutex);
        if (RefObjList* list = FindClassListLocked(className)) return list;
    }
    return create ? CreateRefObjList(className) : nullptr;
}

// Null for index 0, for an index without a list and while nothing is initialized, so callers have
// to test the result.
ThReaderWriterMutex GetRefObjMutex(int32_t listIndex) {
    if (listIndex < kDefaultRefObjList)
        DbgMsg(kDWarn) << "GetRefObjMutex: unsupported refListVectorIndex value of " << listIndex;
    const RefObjList* const list = ListAt(listIndex);
    return list ? list->mutex : nullptr;
}

// Makes the two setters below ignore the default list.
static RefObjList* ClassListAt(int32_t index) {
    return index > 0 ? ListAt(index) : nullptr;
}
void SetRefObjListCaseSensitivity(int32_t listIndex, bool caseSensitive) {
    RefObjList* const list = ClassListAt(listIndex);
    if (!list) return;
    const ThWriteScope hold(list->mutex);
    list->caseSensitive = caseSensitive;
}
void SetRefObjListLinearSearch(int32_t listIndex) {
    RefObjList* const list = ClassListAt(listIndex);
    if (!list) return;
    const ThWriteScope hold(list->mutex);
    list->searchesAll = true;
}

// Zero means the same object. One without a name comes before whatever it is compared with, even
// another unnamed one, so unnamed objects are not merged.
int32_t RefObjCompare(const RefObject* a, const RefObject* b) {
    if (!HasName(a)) return -1;
    const int32_t order = CompareIdentity(a, b);
    return order ? order : CompareInterfaces(a, b);
}

// Cookies.

static RefObject* Resolve(const RefObjCookie& cookie, RefObjList** list) {
    *list = ListAt(cookie.refListVectorIndex);
    // Index 0 is an empty cookie and passes silently; other indexes without a list are reported.
    if (!*list && cookie.refListVectorIndex)
        DbgMsg(kDWarnInternal) << "RefObjCookieToRefObj : unsupported/unexpected/bad refListVectorIndex";
    RefObject* object = nullptr;
    return *list && cookie.cookie && !(*list)->jar.GetCookieInfo(cookie.cookie, &object) ? object : nullptr;
}

RefObject* RefObjCookieToRefObj(const RefObjCookie& cookie) {
    RefObjList* list;
    return Resolve(cookie, &list);
}

// The position is good only while the list's mutex is held. With lock it is released on return, so
// a caller who goes on to use the position holds the mutex itself and passes false, as
// RefObjDisposeByCookie does.
bool RefObjCookieToListPosition(const RefObjCookie& cookie, bool lock, RefObject** object, int32_t* position) {
    *position = -1;
    *object = nullptr;
    const RefObjList* const list = cookie.cookie ? ListAt(cookie.refListVectorIndex) : nullptr;
    if (!list) return false;
    const MaybeLocked hold(lock ? list->mutex : nullptr);
    *object = RefObjCookieToRefObj(cookie);
    if (*object) *position = HObjListSearch(list->objects, *object);
    return *position >= 0;
}

// The pointer may be stale, so the object is read only after it was found alive, and within the
// read scope. Its cookie must then lead back to the same address, which fails for an object that
// is in no list.
bool IsValidRefObj(const RefObject* object) {
    const RefObjReadScope reading;
    if (!IsLiveRefObject(object)) return false;
    // Initializers in braces are evaluated from left to right, so the index is loaded first, as
    // the stores in AddLocked require.
    const RefObjCookie cookie = {__atomic_load_n(&object->cookie.refListVectorIndex, __ATOMIC_ACQUIRE),
                                 __atomic_load_n(&object->cookie.cookie, __ATOMIC_RELAXED)};
    return cookie.refListVectorIndex && RefObjCookieToRefObj(cookie) == object;
}

static ThReaderWriterMutex MutexOfLive(const RefObject* object) {  // null when the object isn't alive
    const RefObjReadScope reading;
    if (!IsLiveRefObject(object)) return nullptr;
    const int32_t index = __atomic_load_n(&object->cookie.refListVectorIndex, __ATOMIC_ACQUIRE);
    return index ? GetRefObjMutex(index) : nullptr;
}

// While this waits for the mutex, the object may go, and an object of another list may get its address.
RefObjHold::RefObjHold(const RefObject* object) : m_mutex(nullptr) {
    // Each round locks the mutex that the object has now and then asks again. If it is the same
    // and the object is valid, it is kept. If it is the same but the object isn't valid, the hold
    // stays empty. If it is another one, the lock is released and the next round tries again.
    while (ThReaderWriterMutex mutex = MutexOfLive(object)) {
        ThReaderWriterMutexAcquireWriteLock(mutex);
        const bool same = MutexOfLive(object) == mutex;
        if (same && IsValidRefObj(object)) m_mutex = mutex;
        if (m_mutex) return;
        ThReaderWriterMutexReleaseWriteLock(mutex);
        if (same) return;
    }
}
RefObjHold::~RefObjHold() {
    if (m_mutex) ThReaderWriterMutexReleaseWriteLock(m_mutex);
}

// Finding.

MgErr FindOrAddRefObj(RefObject* object, RefObject** out, bool lock) {
    *out = nullptr;
    if (NoLists()) return kErrGeneric;
    RefObjList* const list = ListOf(object, true);
    if (!list) return kErrNoMemory;
    const MaybeLocked hold(lock ? list->mutex : nullptr);
    // When *out differs from object afterwards, the list has not taken object over and the caller
    // still has to drop it.
    return FindRefObjCore(list, object, out);
}

// Makes a complete object to search with, because it is inserted as it is when no equal one
// exists. Owner and case flag are used for user-defined types alone.
static MgErr NewKey(RefObject** object, const LStr* name, const TDImpPtr& type, uint64_t owner, int32_t caseFlag) {
    if (type && type->IsUDRefnum()) return NewUserDefinedRefObject(object, name, type, owner, caseFlag, false);
    if (type && type->IsVisaRefnum()) return NewRefObject(object, name, nullptr, nullptr, kRefObjVisa, 0, false, false);
    if (type && type->IsIVIRefnum()) return NewRefObject(object, name, nullptr, nullptr, kRefObjIVI, 0, false, false);
    return kErrBadArg;
}

// Finds an object by its name. The cookie is taken while the list's mutex is held, as another thread may dispose of the
// object at once.
static MgErr FindByName(const LStr* name, const TDImpPtr& type, bool lock, uint64_t owner, int32_t caseFlag,
                        RefObject** out, RefObjCookie* cookie, bool* created) {
    *out = nullptr;
    if (created) *created = false;
    if (NoLists()) return kErrGeneric;
    RefObject* made;
    if (const MgErr err = NewKey(&made, name, type, owner, caseFlag)) return err;
    RefObjList* const list = ListOf(made, true);
    MgErr err = kErrNoMemory;
    if (list) {
        const MaybeLocked hold(lock ? list->mutex : nullptr);
        err = FindRefObjCore(list, made, out);
        if (*out && cookie) *cookie = (*out)->cookie;
    }
    // This covers a key that met an equal object as well as a failure, after which *out is still
    // null.
    if (*out != made)
        DropRefObject(made);
    else if (created)
        *created = true;
    return err;
}

static bool IsEmpty(const LStr* name) {
    return !name || name->cnt <= 0;
}

MgErr FindOrAddRefObjForTD(const LStr* name, RefObject** out, const TDImpPtr& type, bool allowEmpty, bool lock,
                           bool* created, uint64_t owner, int32_t caseFlag) {
    // An empty name that isn't allowed gives a null object without an error, so callers have to
    // test both.
    if (allowEmpty || !IsEmpty(name)) return FindByName(name, type, lock, owner, caseFlag, out, nullptr, created);
    *out = nullptr;
    if (created) *created = false;
    return kErrNone;
}
MgErr FindOrAddRefObjEx(const LStr* name, RefObject** out, const TDImpPtr& type, bool lock, bool* created,
                        uint64_t owner, int32_t caseFlag) {
    return FindByName(name, type, lock, owner, caseFlag, out, nullptr, created);
}
MgErr FindOrAddRefObjCookieEx(const LStr* name, RefObjCookie* out, const TDImpPtr& type, bool* created, uint64_t owner,
                              int32_t caseFlag) {
    RefObject* object;
    // FindByName writes the cookie only when it has an object, so clearing it here keeps an old
    // one from surviving a failure.
    ClearRefObjCookie(out);
    return FindByName(name, type, true, owner, caseFlag, &object, out, created);
}
// Adds an object when there is none of that name, although it is called Find.
MgErr FindRefObjTDR(const LStr* name, RefObject** out, const TDImpPtr& type, uint64_t owner) {
    return FindOrAddRefObjForTD(name, out, type, false, true, nullptr, owner, kCaseOfClass);
}
MgErr FindRefObjCookieTDR(const LStr* name, RefObjCookie* out, const TDImpPtr& type, uint64_t owner) {
    ClearRefObjCookie(out);
    return IsEmpty(name) ? MgErr{kErrNone} : FindOrAddRefObjCookieEx(name, out, type, nullptr, owner, kCaseOfClass);
}
MgErr FindRefObj(const LStr* name, RefObject** object, const DSTM* types, uint32_t index) {
    if (!object || !types) return kErrBadArg;
    return FindRefObjTDR(name, object, DSTMGetTD(*types, index)->type, kDefaultRefObjOwner);
}
MgErr FindRefObjCookie(const LStr* name, RefObjCookie* out, const DSTM* types, uint32_t index) {
    if (!out || !types) return kErrBadArg;
    return FindRefObjCookieTDR(name, out, DSTMGetTD(*types, index)->type, kDefaultRefObjOwner);
}

static RefObject* FindIOSession(uint64_t session, bool visa, bool ivi) {  // the last one with the session
    const RefObjList& list = gLists->defaultList;
    // The lock ends on return; from then on another thread may dispose of the object that was
    // found. The same holds for FindUserDefinedSession.
    const ThReadScope hold(list.mutex);
    for (int32_t i = CountOf(list) - 1; i >= 0; i--) {
        const IORefObject* const object = AsIORefObject(ObjectAt(list, i));
        if ((visa && object->visaSession && object->visaSession->HasSession(session)) ||
            (ivi && object->iviSession && object->iviSession->HasSession(session)))
            return ObjectAt(list, i);
    }
    return nullptr;
}
static RefObject* FindUserDefinedSession(uint64_t session, LStrHandle className) {
    // Nothing is created here, so asking for an unknown class leaves no empty list behind.
    const RefObjList* const list = GetRefObjList(kRefObjUserDefined, className, false);
    if (!list) return nullptr;
    const ThReadScope hold(list->mutex);
    for (int32_t i = 0; i < CountOf(*list); i++)
        if (RefObjFindSession(AsUserDefinedRefObject(ObjectAt(*list, i)), session) >= 0) return ObjectAt(*list, i);
    return nullptr;
}

RefObject* FindRefObjBySession(uint64_t session, bool visa, bool ivi, bool userDefined, LStrHandle className,
                               uint32_t* serial) {
    if (!gLists) return nullptr;
    RefObject* found = visa || ivi ? FindIOSession(session, visa, ivi) : nullptr;
    if (!found && userDefined) found = FindUserDefinedSession(session, className);
    // A miss gives the old number and raises it: with 5 stored, two misses give 5 and 6, and a hit
    // with visa or ivi then gives 7. A hit of a search for user-defined sessions alone leaves
    // *serial untouched.
    if (!found)
        *serial = __atomic_fetch_add(&gLists->serial, 1, __ATOMIC_RELAXED);
    else if (visa || ivi)
        *serial = __atomic_load_n(&gLists->serial, __ATOMIC_RELAXED);
    return found;
}

// Disposing and duplicating.

void RefObjDisposeByCookie(RefObjCookie cookie) {
    RefObject* object;
    int32_t position;
    // The caller holds the list's write lock, so no lock is asked for. The position has to be
    // found now, as the search goes through the cookie that is disposed of next.
    if (!RefObjCookieToListPosition(cookie, false, &object, &position)) return;
    RefObjList* const list = ListAt(cookie.refListVectorIndex);
    list->jar.DisposeCookie(cookie.cookie);
    HObjListDelete(list->objects, position);
    __atomic_store_n(&object->cookie.refListVectorIndex, 0, __ATOMIC_RELEASE);
    __atomic_store_n(&object->cookie.cookie, 0, __ATOMIC_RELAXED);
    DisposeRefObject(object);
}

void FreeRefObj(UserDefinedRefObject* object, bool lock, bool dispose) {
    RefObjList* const list = ListAt(object->cookie.refListVectorIndex);
    const MaybeLocked hold(lock && list ? list->mutex : nullptr);
    // Generation 0 is left alone, even when dispose is set.
    if (!object->generation) return;
    if (dispose) return RefObjDisposeByCookie(object->cookie);
    // Without a name a retired object could not be found again, and one that is already retired
    // needs no second pass.
    if (IsUnnamedRefObj(object) || object->generation == kRetiredGeneration) return;
    if (!list || HObjListSearch(list->objects, object) < 0) {
        DbgMsg(kDWarnInternal) << "attempting to free ref obj that is not in the list";
        return;
    }
    // The object stays in the list and keeps its cookie; FindOrAddStamped can hand it out again
    // under the same identity.
    object->generation = kRetiredGeneration;
    MoveLocked(list, object);
}

// The caller holds the list's mutex.
static MgErr FindOrAddStamped(RefObjList* list, UserDefinedRefObject* object, RefObject** out) {
    // As a retired key it equals a retired variable of the same identity and interface, and passes
    // over those in use. Example: one name has the generations 3, 4 and retired, and 4 was given
    // last. The third object is reused and gets 5. The next call finds none that is retired, so
    // the key itself is added and gets 6.
    object->generation = kRetiredGeneration;
    if (const MgErr err = FindRefObjCore(list, object, out)) return err;
    // On success the caller's pointer may be gone, and only *out counts; after an error the key is
    // still the caller's.
    if (*out != object) DropRefObject(object);
    AsUserDefinedRefObject(*out)->generation = __atomic_add_fetch(&gLists->generation, 1, __ATOMIC_RELAXED);
    // The new number ranks before the retired ones, so the object may have to move in front of
    // them.
    MoveLocked(list, *out);
    return kErrNone;
}

MgErr FindOrAddStampedRefObj(UserDefinedRefObject* object, RefObject** out) {
    *out = nullptr;
    if (NoLists()) return kErrGeneric;
    RefObjList* const list = ListOf(object, true);
    if (!list) return kErrNoMemory;
    const ThWriteScope hold(list->mutex);
    return FindOrAddStamped(list, object, out);
}

static MgErr DuplicateHeld(const RefObject* source, RefObject** out) {  // the caller has a RefObjHold
    const UserDefinedRefObject* const original = AsUserDefinedRefObject(source);
    if (!original) return kErrBadArg;
    RefObject* copy;
    if (const MgErr err = NewRefObject(&copy, original->name ? *original->name : nullptr, *original->className,
                                       *original->secondaryName, kRefObjUserDefined, original->owner,
                                       original->caseSensitive != 0, false))
        return err;
    RefObject* found = nullptr;
    // The copy has the class of the source and so belongs to the same list, whose mutex the
    // caller's hold has locked already.
    const MgErr err = FindOrAddStamped(ListAt(source->cookie.refListVectorIndex), AsUserDefinedRefObject(copy), &found);
    // On failure *out is not touched, so the variable given to DuplicateRefObj keeps its source.
    if (err)
        DropRefObject(copy);
    else
        *out = found;
    return err;
}

MgErr DuplicateRefObjByCookie(RefObjCookie* cookie) {
    if (!cookie || IsNullRefObjCookie(*cookie)) return kErrNoObject;
    const RefObject* const source = RefObjCookieToRefObj(*cookie);
    const RefObjHold hold(source);
    if (!hold) {
        ClearRefObjCookie(cookie);
        return kErrNoObject;
    }
    RefObject* copy = nullptr;
    const MgErr err = DuplicateHeld(source, &copy);
    // The cookie is read while the hold still lasts. If the copy failed, the cookie goes on naming
    // the source.
    if (!err) *cookie = copy->cookie;
    return err;
}

MgErr DuplicateRefObj(RefObject** object) {
    if (!object) {
        DbgMsg(kDWarn) << "Null should never be passed here";
        return kErrGeneric;
    }
    const RefObjHold hold(*object);
    return hold ? DuplicateHeld(*object, object) : kErrNoObject;
}

// The default list.

int32_t GetDefaultListCount() {
    // The count may change before GetDefaultListRefObjAt is called; a position that has become too
    // large gives null there.
    if (!gLists) return 0;
    const ThReadScope hold(gLists->defaultList.mutex);
    return CountOf(gLists->defaultList);
}
RefObject* GetDefaultListRefObjAt(int32_t position) {
    if (gLists) {
        const ThReadScope hold(gLists->defaultList.mutex);
        if (position >= 0 && position < CountOf(gLists->defaultList)) return ObjectAt(gLists->defaultList, position);
    }
    DbgMsg(kDWarn) << "Invalid position in list";
    return nullptr;
}

namespace {
class RefObjList_Service final : public RefcountedServiceObject_T<RefObjList_Service> {
    const char* GetName() const override { return "RefObjList"; }
    // InitRefObjList reads settings, so the configuration has to be there first.
    void GetDependencies(IServiceDependencyList& list) override { list.Add(GetConfigManagerService()); }
    MgErr Initialize() override {
        // The mutex optimizations stay off unless the setting turns them on.
        return InitRefObjList(false);
    }
    MgErr Uninitialize() override {
        UnInitRefObjList();
        return kErrNone;
    }
};
}  // namespace
IServiceObject* GetRefObjListService() {
    return RefObjList_Service::Instance();
}
