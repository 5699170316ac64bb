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

// Counted, beginning with the one reference of who made it.
class Counted {
public:
    void AddRef() const { __atomic_add_fetch(&m_count, 1, __ATOMIC_RELAXED); }
    void Release() const {
        if (!__atomic_sub_fetch(&m_count, 1, __ATOMIC_ACQ_REL)) delete this;
    }
    bool AddRefIfHeld() const {  // false: it is going already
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
    static Held Adopt(T* record) {  // with the reference that the caller has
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

// What stands behind a number. No two kinds have the same one.
class ServerRef : public Counted {
public:
    enum class Kind : uint8_t { kApplication, kVI, kObject, kTarget, kProject };
    const Kind kind;

protected:
    explicit ServerRef(Kind ofKind) : kind(ofKind) {}
};

enum RequestOptions : uint32_t {
    kLocalRequest = 0x200,  // otherwise the settings say what is allowed
    kGoOnAfterErrors = 0x1000,
};
struct ServerRequest {
    uint32_t options = kLocalRequest;
    uint64_t caller = 0;                         // the context that asks
    const VirtualInstrument* program = nullptr;  // whose node asks; it may have gone before a request that waits runs
    int32_t classId = 0;  // by which the program knows what it asks, of typedesc/ObjectClasses.h; 0: it doesn't say
    std::string errorText;
    AsyncRef** pending = nullptr;  // takes the request when it answers 55; null: it is not to go on by itself
};
struct VectorRequest : ServerRequest {  // for properties, in their order
    PropEntry* entries = nullptr;
    int32_t count = 0;
    MgErr error = kErrNone;  // the first one, and the entry that it came with, from 1
    int32_t errorIndex = 0;
};
struct MethodRequest : ServerRequest {
    uint32_t id = 0;
    PropEntry* parameters = nullptr;  // the first one is the answer
    int32_t count = 0;
};

enum OpenOptions : uint32_t {
    kOpenNoAutoFlag = 0x1,
    kOpenAnyVI = 0x2,
    kOpenKeepInMemory = 0x4,
    kOpenForCalls = 0x8,      // reserves it; for reentrant VIs
    kOpenShowDialogs = 0x10,  // of loading
    kOpenNoProgress = 0x20,
    kOpenSharedClones = 0x40,     // with the next two: calls run in the clones that all callers share
    kOpenCallAndForget = 0x80,    // calls run in the background,
    kOpenCallAndCollect = 0x100,  // and with this one somebody gets their results later
    kOpenRunsInBackground = kOpenCallAndForget | kOpenCallAndCollect,
    kOpenDispatches = 0x80000,
    kOpenNotStrict = 0x100000,  // although a type is given
    kOpenTrusted = 0x200000,    // the settings don't count
    kOpenOwnRef = 0x400000,     // by which the VI knows itself
    kOpenReserve = 0x800000,
    kOpenAllowsPurge = 0x1000000,  // doesn't keep the VI in memory
    kOpenInternal = 0x2000000,
    kOpenLoadsPanel = 0x4000000,  // with the reservation
    kOpenAnyKind = 0x8000000,
    kOpenNoDialogsAtAll = 0x20000000,
    kOpenStatic = 0x40000000,  // part of a program
    kOpenDirect = 0x80000000,  // calls enter the VI's memory, without a caller of its own
};
class VIRef;
struct OpenRequest : ServerRequest {
    TDImpPtr type;  // the reference is strict when it says what terminals the VI has
    uint32_t open = 0;
    uint32_t application = 0;  // as the caller knows it: there may be several behind one connection
    VirtualInstrument* opener = nullptr;
    Held<VIRef> ref;
};
struct CastRequest : ServerRequest {
    TDImpPtr input, target;
    uint32_t mode = 0;
    uint32_t refnum = 0;  // the answer
};
class QXObjRef;
struct FindObjRequest : ServerRequest {  // for an object on the panel of a VI, or within another object
    enum Kind : uint32_t { kByName = 0, kByNames = 1, kByOrder = 2, kByResource = 3 } kind = kByName;
    VIRef* vi = nullptr;
    QXObjRef* object = nullptr;
    std::vector<std::string> names;  // of the containers around it, and its own
    uint32_t order = 0;
    TDImpPtr type;        // the class that it has to have
    uint32_t refnum = 0;  // the answer
};

// An application: this one, by one of its contexts, or one on another machine. Those that this engine does not serve
// answer 1043.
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
    virtual MgErr ReleaseVIRef(VIRef& ref) = 0;            // for good; on the UI thread
    virtual void NoteAppRefsGone() = 0;                    // programs have none any more
    virtual MgErr ReleaseObjRef(class QXObjRef& ref) = 0;  // unless its VI keeps it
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
        kIsClosing = 0x10000,  // the number isn't good for anything any more
        kIsStrict = 0x20000,
        kLocalFlags = 0x20040000,  // of every reference to a VI of this application
        kLoadedPanel = 0x80000,
        kIsOwnRef = 0x100000,
        kHoldsFlags3 = 0x200000,  // these two: as long as one reference has it, the VI has a flag
        kHoldsFlags6 = 0x400000,
        kRaisedExecState = 0x1000000,
        kIsBeingReleased = 0x2000000,
        kClosesWithRun = 0x4000000,  // which may outlive who has started it
        kKeptByEngine = 0x8000000,
        kStartedRun = 0x10000000,
        kIsRefused = 0x80000000,
    };
    enum Reservation : uint32_t { kNotReserved, kForEditing, kForCalls };

    const Held<AppRefCore> owner;  // null for a VI without an application
    uint32_t refnum = 0;
    const uint32_t serverClass;

    VirtualInstrument* VI() const { return __atomic_load_n(&m_vi, __ATOMIC_ACQUIRE); }  // null when it has gone
    VirtualInstrument* TargetVI() const;  // the clone that is reserved for it, or the VI
    DataSpace* Target() const;            // where its calls run; the VI's own memory until it is reserved
    uint32_t GetFlags() const { return __atomic_load_n(&m_flags, __ATOMIC_ACQUIRE); }
    void SetFlags(uint32_t flags) { __atomic_or_fetch(&m_flags, flags, __ATOMIC_ACQ_REL); }
    void ClearFlags(uint32_t flags) { __atomic_and_fetch(&m_flags, ~flags, __ATOMIC_ACQ_REL); }
    bool IsOpen() const { return VI() && !(GetFlags() & kIsClosing); }
    uint32_t Options() const { return m_options; }
    Reservation GetReservation() const { return Reservation(__atomic_load_n(&m_reservation, __ATOMIC_ACQUIRE)); }
    // Refuses with 1027 while calls through it are under way, and editing always. Others: the VI can't be called now.
    MgErr SetReservation(Reservation wanted);
    ProxyCaller* Caller() const;  // while it is reserved, unless its calls are direct; on the UI thread, as the next
    ProxyCallerAsyncRef* CallOfCaller() const;
    // Of a call on another machine; VIRefFinishNativeCall answers it.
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
    CallSetup* m_calls = nullptr;  // while it is reserved for calls
};

// An object of a panel, or a part of one that is no object: a plot, a cursor.
class QXObjRef : public ServerRef {
public:
    enum Flags : uint32_t {
        kIsClosing = 0x10000,
        kIsStrict = 0x20000,
        kInherited = 0x20040000,  // from the reference that it was found through
        kKeptByVI = 0x80000,      // released with the last reference of its VI
        kImplicit = 0x200C0000,
    };
    const Held<AppRefCore> owner;
    uint32_t refnum = 0;

    virtual VirtualInstrument* GetVI() const { return __atomic_load_n(&m_vi, __ATOMIC_ACQUIRE); }
    virtual ObjectHeap* GetHeap() const;     // null while the panel isn't loaded
    virtual BasicObject* GetObject() const;  // null when it has gone
    uint32_t GetObjUID() const { return m_uid; }
    int32_t GetObjIndex() const { return m_index; }      // -1: the object itself
    int32_t GetObjSubKind() const { return m_subKind; }  // as GetQXObjClass takes it
    int32_t GetClassId() const;                          // by which it was found
    uint32_t GetRefFlags() const { return __atomic_load_n(&m_flags, __ATOMIC_ACQUIRE); }
    uint32_t GetRefAccess() const { return m_access; }

protected:
    friend struct ObjRefs;
    QXObjRef(AppRefCore* itsOwner, VirtualInstrument* vi, uint32_t uid, int32_t classId);

private:
    VirtualInstrument* m_vi;
    const uint32_t m_uid;
    mutable int32_t m_classId;  // 0: not asked for yet
    uint32_t m_flags = 0, m_access = 0;
    int32_t m_index = -1, m_subKind = 0;
};

// Something that ends later.
class AsyncRef : public Counted {
public:
    using Callback = void (*)(AsyncRef* request, void* userData);
    const Held<AppRefCore> owner;  // may be null
    void* userData = nullptr;
    Callback callback = nullptr;  // null: nobody waits
    MgErr error = kErrNone;
    std::string errorText;
    int32_t errorIndex = 0;  // of properties the one that it came with, from 1
    const uint32_t startMs;

    virtual void UserCancel() { callback = nullptr; }
    virtual void Finish(MgErr err, const std::string& text);  // calls back
    virtual const char* GetClassName() const = 0;
    virtual void Dump(const char* title) const;
    virtual VirtualInstrument* GetOwnerVI() const { return nullptr; }

    static Held<AsyncRef> Find(const AsyncRef* request);  // of any pointer: null unless it lives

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

// Null for 0 and for what is no such reference. Closing ones are found, too.
Held<AppRefCore> ResolveQXAppRef(uint32_t refnum);  // -1 is this application
Held<VIRef> ResolveVIRef(uint32_t refnum);
Held<QXObjRef> ResolveQXObjRef(uint32_t refnum);
Held<AppRefCore> ApplicationOf(uint64_t context);      // null when the context has gone
uint32_t QXContextGetThisAppRefnum(uint64_t context);  // 0 as well
// Another number for the application, which a program releases. 0 when it takes no references, or memory runs out.
uint32_t NewAppRef(AppRefCore& application);

// For things on other machines. A number holds its record; 0 without memory. A VI there has a stand-in here, which its
// owner disposes of after the reference.
uint32_t NewServerRefNumber(ServerRef& record);
bool FreeServerRefNumber(uint32_t refnum);  // false: there was none any more
Held<VIRef> NewStandInVIRef(MgErr* err, AppRefCore& owner, VirtualInstrument& standIn, uint32_t options);
void FreeStandInVIRef(VIRef& ref);  // on the UI thread

// Whatever it stands for. Any thread; 1 for none.
MgErr ReleaseServerRef(uint32_t refnum);
int64_t CountVIReferences(const VirtualInstrument& vi);  // which keep it in memory

// A relative path leads from the folder of the VI that asks; when it was never saved, or is null, from that of the
// application.
PathRef FullPathFor(Path path, const VirtualInstrument* caller);
// To a VI in memory; on the UI thread, with the answer in the request.
MgErr OpenVIRefCore(VirtualInstrument& vi, OpenRequest& request);

// A VI takes the place of another, as when its file is loaded anew: references to the old one lead to it from now on,
// also reserved ones. Strict ones don't, and those through which a call is under way. For the UI thread.
void UpdateVIRef(uint32_t refnum, VirtualInstrument* vi);
void UpdateVIRefList(VirtualInstrument& vi);  // those that it has find its memory anew
void MergeVIRefs(VirtualInstrument& to, const VirtualInstrument& from);
// Calls that would run in the old memory of the VI run in its own; through how many references.
int32_t VIRefRetargetDataSpace(const VirtualInstrument& vi, DataSpace* old);

MgErr VIRefCheckLoadOptions(const VIRef& ref);  // 1388: dialogs may show while it loads a VI
bool AnyVIRefsOrRequests();

// Of references to it: see typedesc/ObjectClasses.h.
uint32_t GetVIServerClass(const VirtualInstrument& vi);
bool VIHasReferences(const VirtualInstrument& vi);       // which keep it in memory
