// References by which programs know applications, VIs, and the objects of their panels. A program has a number. Behind
// it stands a record, which the one who works on it keeps by a Held: the number may be released meanwhile, on any
// thread. The record of a VI or an object that has left memory says so by a null VI.
//
//     const Held<VIRef> ref = ResolveVIRef(refnum);
//     if (!ref || !ref->IsOpen()) return kErrNoVIRef;
//
// References are opened and reserved, and requests run, on the UI thread. Any thread may look numbers up, release and
// compare them, and prepare and finish calls.
#pragma once
#include <string>
#include <utility>
#include <vector>

#include "mgcore/Path.h"
#include "qxrt/Errors.h"
#include "tdcore/TDImpPtr.h"

class AsyncRef;
class BasicObject;
class DataSpace;
class ObjectHeap;
class PathRef;
class ProxyCaller;
class ProxyCallerAsyncRef;
class QualifiedName;
class VirtualInstrument;
struct CallSetup;
struct PropEntry;

// A record with a count of its references. It begins with the reference of its maker.
class Counted {
public:
    void AddRef() const { __atomic_add_fetch(&m_count, 1, __ATOMIC_RELAXED); }
    void Release() const {
        if (!__atomic_sub_fetch(&m_count, 1, __ATOMIC_ACQ_REL)) delete this;
    }
    bool AddRefIfHeld() const {  // false: the record is being destroyed
        uint32_t count = __atomic_load_n(&m_count, __ATOMIC_RELAXED);
        while (count &&
               !__atomic_compare_exchange_n(&m_count, &count, count + 1, true, __ATOMIC_ACQ_REL, __ATOMIC_RELAXED)) {
        }
        return count;
    }
    Counted(const Counted&) = delete;
    Counted& operator=(const Counted&) = delete;

protected:
    Counted() = default;
    virtual ~Counted() = default;

private:
    mutable uint32_t m_count = 1;
};

template <class T>
class Held {
public:
    Held() = default;
    explicit Held(T* record) : m_record(record) {
        if (m_record) m_record->AddRef();
    }
    static Held Adopt(T* record) {  // takes over the caller's reference
        Held held;
        held.m_record = record;
        return held;
    }
    Held(const Held& other) : Held(other.m_record) {}
    Held(Held&& other) noexcept : m_record(std::exchange(other.m_record, nullptr)) {}
    Held& operator=(Held other) noexcept {
        std::swap(m_record, other.m_record);
        return *this;
    }
    ~Held() {
        if (m_record) m_record->Release();
    }
    T* get() const { return m_record; }
    T* operator->() const { return m_record; }
    T& operator*() const { return *m_record; }
    explicit operator bool() const { return m_record != nullptr; }

private:
    T* m_record = nullptr;
};

// The record behind a number. Numbers of all kinds are different.
class ServerRef : public Counted {
public:
    enum class Kind : uint8_t { kApplication, kVI, kObject, kTarget, kProject };
    const Kind kind;

protected:
    explicit ServerRef(Kind ofKind) : kind(ofKind) {}
};

enum RequestOptions : uint32_t {
    kLocalRequest = 0x200,  // comes from this application; for others the settings say what is allowed
    kGoOnAfterErrors = 0x1000,
};
struct ServerRequest {
    uint32_t options = kLocalRequest;
    uint64_t caller = 0;  // the context that makes the request
    // The VI whose node makes the request; may have gone before a waiting request runs.
    const VirtualInstrument* program = nullptr;
    int32_t classId = 0;  // the class, of typedesc/ObjectClasses.h, as the program knows it; 0: unknown
    std::string errorText;
    AsyncRef** pending = nullptr;  // gets the request when the answer is 55; null: the request can't go on by itself
};
struct VectorRequest : ServerRequest {  // for properties, in their order
    PropEntry* entries = nullptr;
    int32_t count = 0;
    MgErr error = kErrNone;  // the first error, and the number of its entry, from 1
    int32_t errorIndex = 0;
};
struct MethodRequest : ServerRequest {
    uint32_t id = 0;
    PropEntry* parameters = nullptr;  // the first one is for the answer
    int32_t count = 0;
};

enum OpenOptions : uint32_t {
    kOpenNoAutoFlag = 0x1,
    kOpenAnyVI = 0x2,
    kOpenKeepInMemory = 0x4,
    kOpenForCalls = 0x8,      // reserves the reference; for reentrant VIs
    kOpenShowDialogs = 0x10,  // while the VI is loaded
    kOpenNoProgress = 0x20,
    // With kOpenCallAndForget or kOpenCallAndCollect: calls run in clones that all callers share.
    kOpenSharedClones = 0x40,
    kOpenCallAndForget = 0x80,    // calls run in the background, and their results are forgotten
    kOpenCallAndCollect = 0x100,  // calls run in the background, and their results are collected later
    kOpenRunsInBackground = kOpenCallAndForget | kOpenCallAndCollect,
    kOpenDispatches = 0x80000,
    kOpenNotStrict = 0x100000,  // not strict, although a type is given
    kOpenTrusted = 0x200000,    // allowed whatever the settings say
    kOpenOwnRef = 0x400000,     // the reference by which the VI knows itself
    kOpenReserve = 0x800000,
    kOpenAllowsPurge = 0x1000000,  // doesn't keep the VI in memory
    kOpenInternal = 0x2000000,
    kOpenLoadsPanel = 0x4000000,  // loads the panel with the reservation
    kOpenAnyKind = 0x8000000,
    kOpenNoDialogsAtAll = 0x20000000,
    kOpenStatic = 0x40000000,  // the reference is part of a program
    kOpenDirect = 0x80000000,  // calls enter the VI's memory, without a caller of the reference's own
};
class VIRef;
struct OpenRequest : ServerRequest {
    TDImpPtr type;  // a type with terminals makes the reference strict
    uint32_t open = 0;
    uint32_t application = 0;  // the application's number for the caller: there may be several behind one connection
    VirtualInstrument* opener = nullptr;
    Held<VIRef> ref;
};
struct CastRequest : ServerRequest {
    TDImpPtr input, target;
    uint32_t mode = 0;
    uint32_t refnum = 0;  // the answer
};
class QXObjRef;
struct FindObjRequest : ServerRequest {  // asks for an object on the panel of a VI, or within another object
    enum Kind : uint32_t { kByName = 0, kByNames = 1, kByOrder = 2, kByResource = 3 } kind = kByName;
    VIRef* vi = nullptr;
    QXObjRef* object = nullptr;
    std::vector<std::string> names;  // the names of the containers around the object, and its own
    uint32_t order = 0;
    TDImpPtr type;        // the expected class
    uint32_t refnum = 0;  // the answer
};

// An application: this one, by one of its contexts, or one on another machine. Requests that this engine doesn't serve
// answer kErrNotServed.
class AppRefCore : public ServerRef {
public:
    const uint64_t context;
    uint32_t selfRefnum = 0;

    virtual MgErr OpenVIRefByName(const QualifiedName& name, OpenRequest& request) = 0;
    virtual MgErr OpenVIRefByPath(Path path, OpenRequest& request) = 0;
    virtual MgErr VIAttrVector(VIRef& ref, VectorRequest& request) = 0;
    virtual MgErr AppAttrVector(uint32_t refnum, VectorRequest& request) = 0;
    virtual MgErr VIDoMethod(VIRef& ref, MethodRequest& request) = 0;
    virtual MgErr AppDoMethod(uint32_t refnum, MethodRequest& request) = 0;
    virtual MgErr GetObjRef(FindObjRequest&) { return kErrNotServed; }
    virtual MgErr ReleaseAppRef(uint32_t refnum) = 0;
    virtual MgErr ReleaseVIRef(VIRef& ref) = 0;            // ends the reference for good; on the UI thread
    virtual void NoteAppRefsGone() = 0;                    // called when programs have no reference to it any more
    virtual MgErr ReleaseObjRef(class QXObjRef& ref) = 0;  // does nothing for a reference that the VI keeps
    virtual MgErr ReleaseObjRefCore(QXObjRef& ref) = 0;
    virtual MgErr ReleaseProjRef(uint32_t, bool) { return kErrNotServed; }
    virtual MgErr ReleaseTargetRef(uint32_t, bool) { return kErrNotServed; }
    virtual MgErr ObjAttrVector(QXObjRef& ref, VectorRequest& request) = 0;
    virtual MgErr ObjDoMethod(QXObjRef& ref, MethodRequest& request) = 0;
    virtual MgErr ObjRefTypeCast(QXObjRef& ref, CastRequest& request) = 0;
    virtual MgErr ProjAttrVector(uint32_t, VectorRequest&) { return kErrNotServed; }
    virtual MgErr ProjDoMethod(uint32_t, MethodRequest&) { return kErrNotServed; }
    virtual MgErr ProjRefTypeCast(uint32_t, CastRequest&) { return kErrNotServed; }
    virtual MgErr VIRefTypeCast(VIRef& ref, CastRequest& request) = 0;
    virtual MgErr TargetAttrVector(uint32_t, VectorRequest&) { return kErrNotServed; }
    virtual MgErr TargetDoMethod(uint32_t, MethodRequest&) { return kErrNotServed; }
    virtual MgErr TargetRefTypeCast(uint32_t, CastRequest&) { return kErrNotServed; }
    virtual bool IsSameApp(const AppRefCore& other) const = 0;
    virtual bool IsLocal() const = 0;
    virtual void Dump(const char* title) const = 0;

protected:
    explicit AppRefCore(uint64_t itsContext) : ServerRef(Kind::kApplication), context(itsContext) {}
};

class VIRef final : public ServerRef {
public:
    enum Flags : uint32_t {
        kIsRestricted = 0x1,
        kCallsOwnMemory = 0x8000,
        kIsClosing = 0x10000,  // the number isn't valid any more
        kIsStrict = 0x20000,
        kLocalFlags = 0x20040000,  // every reference to a VI of this application has them
        kLoadedPanel = 0x80000,
        kIsOwnRef = 0x100000,
        kHoldsFlags3 = 0x200000,  // as long as one reference has this flag, or the next one, the VI has a flag, too
        kHoldsFlags6 = 0x400000,
        kRaisedExecState = 0x1000000,
        kIsBeingReleased = 0x2000000,
        kClosesWithRun = 0x4000000,  // closed with the run, which may go on longer than the program that has started it
        kKeptByEngine = 0x8000000,
        kStartedRun = 0x10000000,
        kIsRefused = 0x80000000,
    };
    enum Reservation : uint32_t { kNotReserved, kForEditing, kForCalls };

    const Held<AppRefCore> owner;  // null for a VI without an application
    uint32_t refnum = 0;
    const uint32_t serverClass;

    VirtualInstrument* VI() const { return __atomic_load_n(&m_vi, __ATOMIC_ACQUIRE); }  // null when the VI has gone
    VirtualInstrument* TargetVI() const;  // the clone that is reserved for the reference, or the VI
    // The memory in which its calls run; the VI's own until the reference is reserved.
    DataSpace* Target() const;
    uint32_t GetFlags() const { return __atomic_load_n(&m_flags, __ATOMIC_ACQUIRE); }
    void SetFlags(uint32_t flags) { __atomic_or_fetch(&m_flags, flags, __ATOMIC_ACQ_REL); }
    void ClearFlags(uint32_t flags) { __atomic_and_fetch(&m_flags, ~flags, __ATOMIC_ACQ_REL); }
    bool IsOpen() const { return VI() && !(GetFlags() & kIsClosing); }
    uint32_t Options() const { return m_options; }
    Reservation GetReservation() const { return Reservation(__atomic_load_n(&m_reservation, __ATOMIC_ACQUIRE)); }
    // kErrReservation: calls through the reference are under way; also for any reservation for editing. Other errors:
    // the VI can't be called now.
    MgErr SetReservation(Reservation wanted);
    // Null unless it is reserved for calls with a caller; on the UI thread, as CallOfCaller.
    ProxyCaller* Caller() const;
    ProxyCallerAsyncRef* CallOfCaller() const;
    // The error of a call on another machine, which VIRefFinishNativeCall answers.
    void SetCallError(MgErr err) { __atomic_store_n(&m_callError, err, __ATOMIC_RELEASE); }
    MgErr TakeCallError() { return __atomic_exchange_n(&m_callError, kErrNone, __ATOMIC_ACQ_REL); }

private:
    friend struct VIRefs;
    VIRef(AppRefCore* itsOwner, VirtualInstrument* vi, uint32_t flags, uint32_t options, uint32_t itsClass);
    ~VIRef() override;
    DataSpace* TargetLocked() const;

    VirtualInstrument* m_vi;
    uint32_t m_flags;
    const uint32_t m_options;
    uint32_t m_reservation = kNotReserved;
    int32_t m_callCount = 0;
    MgErr m_callError = kErrNone;
    CallSetup* m_calls = nullptr;  // exists while the reference is reserved for calls
};

// An object of a panel, or a part that is no object itself: a plot, a cursor.
class QXObjRef : public ServerRef {
public:
    enum Flags : uint32_t {
        kIsClosing = 0x10000,
        kIsStrict = 0x20000,
        kInherited = 0x20040000,  // passed on by the reference through which it was found
        kKeptByVI = 0x80000,      // released with the last reference of its VI
        kImplicit = 0x200C0000,
    };
    const Held<AppRefCore> owner;
    uint32_t refnum = 0;

    virtual VirtualInstrument* GetVI() const { return __atomic_load_n(&m_vi, __ATOMIC_ACQUIRE); }
    virtual ObjectHeap* GetHeap() const;     // null while the panel isn't loaded
    virtual BasicObject* GetObject() const;  // null when the object has gone
    uint32_t GetObjUID() const { return m_uid; }
    int32_t GetObjIndex() const { return m_index; }      // -1: the object itself
    int32_t GetObjSubKind() const { return m_subKind; }  // a kind for GetQXObjClass
    int32_t GetClassId() const;                          // the class by which the object was found
    uint32_t GetRefFlags() const { return __atomic_load_n(&m_flags, __ATOMIC_ACQUIRE); }
    uint32_t GetRefAccess() const { return m_access; }

protected:
    friend struct ObjRefs;
    QXObjRef(AppRefCore* itsOwner, VirtualInstrument* vi, uint32_t uid, int32_t classId);

private:
    VirtualInstrument* m_vi;
    const uint32_t m_uid;
    mutable int32_t m_classId;  // 0: not determined yet
    uint32_t m_flags = 0, m_access = 0;
    int32_t m_index = -1, m_subKind = 0;
};

// A request that ends later.
class AsyncRef : public Counted {
public:
    using Callback = void (*)(AsyncRef* request, void* userData);
    const Held<AppRefCore> owner;  // may be null
    void* userData = nullptr;
    Callback callback = nullptr;  // null: nobody waits for the end
    MgErr error = kErrNone;
    std::string errorText;
    int32_t errorIndex = 0;  // the number of the property with the error, from 1
    const uint32_t startMs;

    virtual void UserCancel() { callback = nullptr; }
    virtual void Finish(MgErr err, const std::string& text);  // calls back
    virtual const char* GetClassName() const = 0;
    virtual void Dump(const char* title) const;
    virtual VirtualInstrument* GetOwnerVI() const { return nullptr; }

    static Held<AsyncRef> Find(const AsyncRef* request);  // takes any pointer; null unless the request exists

protected:
    explicit AsyncRef(AppRefCore* itsOwner);
    ~AsyncRef() override;
};
class MethAsyncRef : public AsyncRef {
public:
    int32_t classId = 0;
    MethodRequest request;

protected:
    using AsyncRef::AsyncRef;
};

// Find the record of a number. Null for 0 and for numbers of other kinds. References that are closing are found, too.
Held<AppRefCore> ResolveQXAppRef(uint32_t refnum);  // -1 is this application
Held<VIRef> ResolveVIRef(uint32_t refnum);
Held<QXObjRef> ResolveQXObjRef(uint32_t refnum);
Held<AppRefCore> ApplicationOf(uint64_t context);      // null when the context has gone
uint32_t QXContextGetThisAppRefnum(uint64_t context);  // 0 when the context has gone
// Makes another number for the application, which a program releases. 0 when the application takes no references any
// more, or memory runs out.
uint32_t NewAppRef(AppRefCore& application);

// Numbers for records of things on other machines. A number holds its record; 0 when memory runs out. A VI there has a
// stand-in here, which its owner disposes of after the reference.
uint32_t NewServerRefNumber(ServerRef& record);
bool FreeServerRefNumber(uint32_t refnum);  // false: the number was free already
Held<VIRef> NewStandInVIRef(MgErr* err, AppRefCore& owner, VirtualInstrument& standIn, uint32_t options);
void FreeStandInVIRef(VIRef& ref);  // on the UI thread

// Releases a reference of any kind. Any thread; kErrBadArg for an unknown number.
MgErr ReleaseServerRef(uint32_t refnum);
int64_t CountVIReferences(const VirtualInstrument& vi);  // counts only references that keep the VI in memory

// Completes a relative path. It begins in the folder of the calling VI; for null, or a VI that was never saved, in that
// of the application.
PathRef FullPathFor(Path path, const VirtualInstrument* caller);
// Opens a reference to a VI in memory; on the UI thread. The request gets the reference.
MgErr OpenVIRefCore(VirtualInstrument& vi, OpenRequest& request);

// Leads references to a VI that takes the place of another, as when its file is loaded anew, also reserved ones. Strict
// references stay, and those through which a call is under way. For the UI thread.
void UpdateVIRef(uint32_t refnum, VirtualInstrument* vi);
void UpdateVIRefList(VirtualInstrument& vi);  // leads the VI's references to its new memory
void MergeVIRefs(VirtualInstrument& to, const VirtualInstrument& from);
// Moves calls from the old memory of the VI to its present one. Answers through how many references.
int32_t VIRefRetargetDataSpace(const VirtualInstrument& vi, DataSpace* old);

// kErrMayShowDialogs: the reference lets dialogs show while it loads a VI.
MgErr VIRefCheckLoadOptions(const VIRef& ref);
bool AnyVIRefsOrRequests();

// The class of references to the VI: see typedesc/ObjectClasses.h.
uint32_t GetVIServerClass(const VirtualInstrument& vi);
bool VIHasReferences(const VirtualInstrument& vi);  // only references that keep the VI in memory
