/*
 * Creates refnum objects, keeps track of which of them are alive, and destroys them. A record is
 * filled completely before it enters the set of live objects, and it must leave that set before
 * its contents go. User-defined refnums also carry session slots, and the first slot is copied to
 * a published area that can be read without the list's mutex. Changes to the slots or to that area
 * need the mutex, because the publishing code allows for a single writer only. The rest answers
 * questions about names, classes, listed VIs and owners.
 */
#include "execsupp/RefObject.h"

#include <algorithm>
#include <new>

#include "execsupp/RefObjectPtrValidityChecker.h"
#include "mgcore/DebugStream.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/Strings.h"
#include "mgcore/qxstring.h"
#include "objmgr/RefnumClasses.h"
#include "tdcore/TDOMIdKinds.h"
#include "tdcore/TDRefnumImp.h"

static RefObjectPtrValidityChecker m_allRefObjectPtrs;

void InitLiveRefObjects() { RefObjPtrSetInit(&m_allRefObjectPtrs); }
void UninitLiveRefObjects() { RefObjPtrSetUninit(&m_allRefObjectPtrs); }
bool IsLiveRefObject(const RefObject* object) {
    return object && m_allRefObjectPtrs.ValidateRefObjectPtr(object);
}

// The kind decides the cast. It must agree with the type that NewRecord allocated, as nothing else
// checks the downcast. Null gives null, so callers can chain these functions.
IORefObject* AsIORefObject(RefObject* object) {
    return object && object->kind != kRefObjUserDefined ? static_cast<IORefObject*>(object) : nullptr;
}
UserDefinedRefObject* AsUserDefinedRefObject(RefObject* object) {
    return object && object->kind == kRefObjUserDefined ? static_cast<UserDefinedRefObject*>(object) : nullptr;
}
const UserDefinedRefObject* AsUserDefinedRefObject(const RefObject* object) {
    return AsUserDefinedRefObject(const_cast<RefObject*>(object));
}

// Making and disposing.

static bool IsText(LStrHandle text, const char* expected) {  // ignores case
    const auto length = static_cast<int32_t>(__builtin_strlen(expected));
    return text && !PtrLenStrCaseCmp((*text)->str, (*text)->cnt, reinterpret_cast<const uint8_t*>(expected), length);
}

static MgErr CopyText(const LStr* text, LStrHandle* copy) {  // an empty copy for null
    // A negative count is treated like an empty text. For "abc" the handle gets 7 bytes: 4 for the
    // count and 3 for the characters, with no terminator.
    const size_t length = text && text->cnt > 0 ? static_cast<size_t>(text->cnt) : 0;
    *copy = reinterpret_cast<LStrHandle>(DSNewHandle(sizeof(int32_t) + length));
    if (!*copy) return kErrNoMemory;
    (**copy)->cnt = static_cast<int32_t>(length);
    if (length) std::copy_n(text->str, length, (**copy)->str);
    return kErrNone;
}

static void DisposeText(LStrHandle* text) { DSDisposeHandleVar(reinterpret_cast<UHandle*>(text)); }

static void DisposeContents(UserDefinedRefObject* object) {
    RefObjFreeSessions(object);
    DisposeText(&object->secondaryName);
    DisposeText(&object->className);
    DSDisposeHandleVar(&object->registryData);
}
static void DisposeContents(IORefObject* object) {
    if (object->visaSession)
        DbgMsg(kDWarnInternal) << "The comment says the VISA sessions should have been closed by now";
    // The object owns one reference to the IVI session and gives it back here. A VISA session is
    // only reported, not closed.
    if (object->iviSession) object->iviSession->Release();
    DisposeText(&object->extraText);
}

template <class T>
static void Delete(void* object) {
    // The address was a RefObject pointer before it became void, so it has to go back to that type
    // before the downcast to T.
    delete static_cast<T*>(static_cast<RefObject*>(object));
}

// Whoever still has the object's address may read the first fields of the record.
static void Destroy(RefObject* object) {
    DisposeText(&object->name);
    auto* deleteRecord = Delete<IORefObject>;
    // The deleter is chosen while the kind can still be read, so that the record is later deleted
    // as the type it was allocated as.
    if (UserDefinedRefObject* sessions = AsUserDefinedRefObject(object)) {
        DisposeContents(sessions);
        deleteRecord = Delete<UserDefinedRefObject>;
    } else {
        DisposeContents(AsIORefObject(object));
    }
    // isAlive stays true after DisposeRefObject has taken the object out of the set, so here it
    // means that others may have seen the address. Such a record is freed later, though its texts
    // are already gone. A record that never entered the set is deleted at once.
    if (object->isAlive)
        FreeWhenUnread(object, deleteRecord);
    else
        deleteRecord(object);
}

static RefObject* NewRecord(int32_t kind) {
    if (kind == kRefObjUserDefined) return new (std::nothrow) UserDefinedRefObject;
    return new (std::nothrow) IORefObject(kind);
}

MgErr NewRefObject(RefObject** out, const LStr* name, const LStr* className, const LStr* secondaryName, int32_t kind,
                   uint64_t owner, bool caseSensitive, bool alive) {
    *out = nullptr;
    RefObject* const object = NewRecord(kind);
    if (!object) return kErrNoMemory;
    MgErr err = CopyText(name, &object->name);
    if (UserDefinedRefObject* sessions = AsUserDefinedRefObject(object)) {
        sessions->owner = owner;
        sessions->caseSensitive = caseSensitive;
        // A null class name is stored as an empty text, not as a null handle.
        if (!err) err = CopyText(className, &sessions->className);
        if (!err) err = CopyText(secondaryName, &sessions->secondaryName);
    }
    // Entering the set comes last, so that others never find a half-filled object. With alive
    // false the object stays out of the set, and DropRefObject is the way to get rid of it.
    if (!err && (!alive || EnterLiveRefObject(object))) {
        *out = object;
        return kErrNone;
    }
    Destroy(object);
    return kErrNoMemory;
}

MgErr NewUserDefinedRefObject(RefObject** out, const LStr* name, const TDImpPtr& type, uint64_t owner,
                              int32_t caseFlag, bool alive) {
    constexpr size_t kTooLong = 253;
    *out = nullptr;
    const TDOMIdImpPtr& id = GetOMIdPtr(type);
    // A text of 252 characters is copied. One of 253 or more is skipped without an error, and the
    // object then gets an empty text in its place.
    const auto copy = [](const char* text, AutoDSHandle<LStrHandle>* to) {
        return text && __builtin_strlen(text) < kTooLong ? CToLHStr(text, to->Var()) : MgErr{kErrNone};
    };
    AutoDSHandle<LStrHandle> className, secondaryName;
    if (copy(OMIdTypeName(id), &className) || copy(IOClassName(id), &secondaryName)) return kErrNoMemory;

    const auto isText = [](LStrHandle text, const char* expected) {
        return text && !QXSubString(text).Compare(expected);
    };
    // The first condition wins over caseFlag: such a class is case-sensitive even when the flag is
    // 0. Otherwise kCaseOfClass asks the type, 1 means case-sensitive, and other values mean not.
    const bool caseSensitive = (isText(className.Get(), "vorsk") && !isText(secondaryName.Get(), "VORSK Interface")) ||
                               (caseFlag == kCaseOfClass ? OMHasCaseSensitiveNames(type) : caseFlag == 1);
    return NewRefObject(out, name, className ? *className : nullptr, secondaryName ? *secondaryName : nullptr,
                        kRefObjUserDefined, owner, caseSensitive, alive);
}

bool EnterLiveRefObject(RefObject* object) {
    if (object->isAlive) return true;
    object->isAlive = true;  // before others see it
    // When the insertion fails, the assignment takes the mark back and also yields the false that
    // is returned. Destroy then deletes the record directly.
    return RefObjPtrSetInsert(&m_allRefObjectPtrs, object) || (object->isAlive = false);
}
void DropRefObject(RefObject* object) {
    if (object->isAlive)
        DisposeRefObject(object);
    else
        Destroy(object);
}

void DisposeRefObject(RefObject* object) {
    // Only a call that succeeds in removing the object destroys it. An object that was never
    // entered is not freed here, which is why DropRefObject looks at isAlive first.
    if (RefObjPtrSetRemove(&m_allRefObjectPtrs, object)) Destroy(object);
}

// Sessions.

MgErr RefObjAllocSessions(UserDefinedRefObject* object, int32_t count) {
    if (!object->sessions.empty()) {
        // Asking again for the same count keeps the slots with their contents. With 3 slots, a
        // count of 3 changes nothing, while 5 drops the old slots and the listed VIs and starts
        // afresh.
        if (static_cast<int64_t>(object->sessions.size()) == count) return kErrNone;
        DbgMsg(kDWarnInternal) << "previously allocated sessions were not freed?";
    }
    object->topLevelVIs.clear();
    object->sessions.clear();
    // Must come before the cast, which would turn -1 into an enormous size.
    if (count < 0) return kErrNoMemory;
    try {
        object->sessions.resize(static_cast<size_t>(count));
    } catch (const std::exception&) {
        return kErrNoMemory;
    }
    CookieTableRegister(object, true);
    return kErrNone;
}

void RefObjFreeSessions(UserDefinedRefObject* object) {
    object->sessions.clear();
    // Publishing after the slots are cleared makes readers see a closed object with session 0.
    RefObjPublishSession(object);
    if (const int32_t count = RefObjTopLevelVICount(object)) {
        DbgMsg(kDWarnInternal) << "Why do we have " << count
                               << " toplevel VIs still listed when we are deleting a session???";
        object->topLevelVIs.clear();
    }
    CookieTableRegister(object, false);
}

// Gives null when there are no slots or the index is outside them, and the setters then do
// nothing. The pointer is good only until the slots are next allocated or freed.
static RefObjSession* SessionAt(UserDefinedRefObject* object, int32_t index, const char* setter) {
    if (object->sessions.empty()) {
        DbgMsg(kDWarnInternal) << "Need to allocate session before calling " << setter;
        return nullptr;
    }
    if (index < 0 || static_cast<size_t>(index) >= object->sessions.size()) {
        DbgMsg(kDWarnInternal) << "session index out of range";
        return nullptr;
    }
    return &object->sessions[static_cast<size_t>(index)];
}
void RefObjSetSession(UserDefinedRefObject* object, uint64_t session, int32_t index) {
    RefObjSession* const slot = SessionAt(object, index, "setSession");
    if (!slot) return;
    slot->session = session;
    RefObjPublishSession(object);
}
// The counter is odd while the values change and even when they fit together, for example 4, then
// 5, then 6. The release stores ensure that a reader who sees a new value also sees that the
// counter has moved on.
void RefObjPublishSession(UserDefinedRefObject* object) {
    auto& published = object->published;
    const uint32_t changes = published.changes;  // only the holder of the mutex writes
    // A closing object counts as closed even while its slots still exist.
    const uint32_t isOpen = !object->sessions.empty() && !object->closing;
    __atomic_store_n(&published.changes, changes + 1, __ATOMIC_RELAXED);
    __atomic_store_n(&published.session, isOpen ? object->sessions[0].session : 0, __ATOMIC_RELEASE);
    __atomic_store_n(&published.isOpen, isOpen, __ATOMIC_RELEASE);
    __atomic_store_n(&published.changes, changes + 2, __ATOMIC_RELEASE);
}
bool RefObjReadSession(const RefObject* refnum, uint64_t* session) {
    // Opened before the check for liveness, so that a record that passes the check is not freed
    // while it is being read.
    const RefObjReadScope reading;
    const UserDefinedRefObject* const object = IsLiveRefObject(refnum) ? AsUserDefinedRefObject(refnum) : nullptr;
    *session = 0;
    if (!object) return false;
    for (;;) {
        const uint32_t changes = __atomic_load_n(&object->published.changes, __ATOMIC_ACQUIRE);
        const uint64_t found = __atomic_load_n(&object->published.session, __ATOMIC_ACQUIRE);
        const uint32_t isOpen = __atomic_load_n(&object->published.isOpen, __ATOMIC_ACQUIRE);
        // An odd counter means a write is under way, and a changed one means the two values may
        // come from different writes. If 4 was read first and 6 now, both values are read again.
        if (changes & 1 || __atomic_load_n(&object->published.changes, __ATOMIC_RELAXED) != changes) continue;
        *session = found;
        return isOpen != 0;
    }
}
void RefObjSetSessionId(UserDefinedRefObject* object, const TDOMIdImpPtr& id, const OMClass* omClass, int32_t index) {
    RefObjSession* const slot = SessionAt(object, index, "setId");
    if (!slot) return;
    slot->id = id;
    slot->classDef = GetClassDefForOMClass(omClass);
}
int32_t RefObjFindSession(const UserDefinedRefObject* object, uint64_t session) {
    const auto& sessions = object->sessions;
    const auto found = std::find_if(sessions.begin(), sessions.end(),
                                    [session](const RefObjSession& slot) { return slot.session == session; });
    return found == sessions.end() ? -1 : static_cast<int32_t>(found - sessions.begin());
}

// Returns 0 for a match, like a comparison. The class of the last slot is tried first and then its
// parents. Without a match the result is the order relative to the slot's own class name, or 1
// when there is no class.
int32_t RefObjMatchesClassDef(const UserDefinedRefObject* object, LStrHandle text) {
    const RefObjClassDefInternal* const own = object->sessions.empty() ? nullptr : object->sessions.back().classDef;
    const QXSubString wanted(text);
    for (const RefObjClassDefInternal* node = own; node; node = node->GetParent())
        if (!wanted.Compare(node->GetName())) return 0;
    return own ? wanted.Compare(own->GetName()) : 1;
}

int32_t RefObjTopLevelVICount(const UserDefinedRefObject* object) {
    return static_cast<int32_t>(object->topLevelVIs.size());
}
bool RefObjHasVI(const UserDefinedRefObject* object, const VirtualInstrument* vi) {
    return std::count(object->topLevelVIs.begin(), object->topLevelVIs.end(), vi) != 0;
}
bool RefObjAddVI(UserDefinedRefObject* object, const VirtualInstrument* vi) {
    // Keeps each VI in the list at most once; false tells the caller that it was there already.
    if (RefObjHasVI(object, vi)) return false;
    object->topLevelVIs.push_back(vi);
    return true;
}
bool RefObjRemoveVI(UserDefinedRefObject* object, const VirtualInstrument* vi) {
    auto& vis = object->topLevelVIs;
    const size_t count = vis.size();
    // A null vi empties the whole list, because erasing then starts at the beginning. The result
    // says whether anything was removed, so it is false for an empty list.
    vis.erase(vi ? std::remove(vis.begin(), vis.end(), vi) : vis.begin(), vis.end());
    return vis.size() != count;
}

// Questions.

bool IsVariableClassName(LStrHandle className) {
    return IsText(className, "Variable") || IsText(className, "DataExchange");
}
UserDefinedRefObject* AsVariableRefObj(RefObject* object) {
    UserDefinedRefObject* const sessions = AsUserDefinedRefObject(object);
    return sessions && IsVariableClassName(sessions->className) ? sessions : nullptr;
}

bool IsUnnamedRefObj(const RefObject* object) {
    static constexpr char kMadeUp[] = "_unnamedTask<";
    constexpr int32_t kLength = sizeof kMadeUp - 1;
    const LStr* const name = object->name ? *object->name : nullptr;
    if (!name || !name->cnt) return true;
    // The length is tested first, so that the comparison does not read past a short name. The
    // prefix has 13 characters: "_unnamedTask<7>" counts as unnamed, but "_unnamedTask" with its
    // 12 does not.
    return name->cnt >= kLength &&
           !PtrLenStrCaseCmp(name->str, kLength, reinterpret_cast<const uint8_t*>(kMadeUp), kLength);
}

RefObject* GetOwningUserDefinedRefObj(RefObject* object) {
    // Climbs until it reaches a user-defined object or an I/O object without an owner. In the
    // second case that I/O object itself is returned, so callers must not assume the result is
    // user-defined. Null gives null.
    while (IORefObject* io = AsIORefObject(object)) {
        if (!io->owningObject) break;
        object = io->owningObject;
    }
    return object;
}
