// The numbers of references, and the references to each VI and application. One mutex guards everything here. It is
// taken after the mutex of calls in the background, and before those of jars and allocators. Records may be destroyed
// under it: their destructors take no lock.
#pragma once
#include <map>
#include <mutex>
#include <unordered_map>
#include <vector>

#include "execsys/ClonePool.h"
#include "execsys/ProxyCaller.h"
#include "mgcore/CookieManager.h"
#include "server/AsyncCalls.h"
#include "server/CallRequest.h"
#include "server/References.h"
#include "vi/VI.h"

struct RefsOfVI {
    std::vector<VIRef*> refs;        // in the order of their making; these pointers don't hold the records
    std::vector<QXObjRef*> objects;  // by uid, kind, index, flags and access
    VIRef* own = nullptr;            // the reference by which the VI knows itself
    uint32_t current = 0;            // the reference through which a request runs just now
    uint32_t windowHolds = 0;        // the number of programs that need the window of the VI's panel
    bool isRunByOne = false;         // a run was started through one of the references
};
struct RefsOfApplication {
    Held<AppRefCore> application;
    std::vector<uint32_t> refnums;  // the numbers that programs have
    std::vector<uint32_t> targets;  // references to the machine of the application
};

class RefTables {
public:
    std::mutex mutex;
    std::unordered_map<const VirtualInstrument*, RefsOfVI> vis;
    std::map<uint64_t, RefsOfApplication> applications;  // by context

    // The number holds the record. 0 when memory runs out.
    uint32_t NewNumberLocked(ServerRef* record);
    Held<ServerRef> FindLocked(uint32_t refnum) const;
    VIRef* PeekVIRefLocked(uint32_t refnum) const;  // valid as long as the lock is held
    // Answers the number's own hold on the record; null for an unknown number.
    Held<ServerRef> ForgetNumberLocked(uint32_t refnum);
    void ForgetVIIfUnusedLocked(const VirtualInstrument* vi);
    // Takes the references to projects of an application, which are only listed here.
    std::vector<Held<ServerRef>> TakeProjectRefsLocked(uint64_t context);

private:
    CookieJar<ServerRef*> m_jar;  // made for the first reference; it stays, so that old numbers don't find new records
};
RefTables& TheRefs();
using RefLock = std::lock_guard<std::mutex>;

// The parts of a reference that is reserved for calls.
struct CallSetup {
    std::unique_ptr<ProgramClone> clone;  // for a reentrant VI that is called directly
    std::unique_ptr<ProxyCaller> caller;
    Held<ProxyCallerAsyncRef> request;
    Held<AsyncCallPool> pool;
    bool isInCall = false;  // a call for which a program waits is under way
    DataSpace* target = nullptr;
    DataSpace* reserved = nullptr;  // the memory that was reserved for direct calls
};

// Call it when the program has closed the reference itself, or other code will. release: the exported function that
// would have closed it.
void DontCloseWithProgram(MgErr (*release)(uint32_t refnum), uint32_t refnum);
// Closes the reference when this VI stops, not with the program that has opened it.
MgErr CloseVIRefWith(VirtualInstrument& vi, uint32_t refnum);

template <class T>
// Adding an element can't fail then; some programs open very many references.
void MakeRoomForOne(std::vector<T>& all) {
    if (all.size() == all.capacity()) all.reserve(2 * all.size() + 1);
}

struct VIRefs {  // functions for references to VIs that only this component uses
    // 2: memory has run out.
    static Held<VIRef> New(MgErr* err, VirtualInstrument* vi, uint32_t flags, uint32_t options,
                           AppRefCore* owner = nullptr);  // null: the application of the VI's context
    static Held<VIRef> OwnRef(VirtualInstrument* vi);     // the reference by which the VI knows itself; any thread
    static void Forget(VIRef& ref) { __atomic_store_n(&ref.m_vi, nullptr, __ATOMIC_RELEASE); }
    static MgErr GiveUp(VIRef& ref);  // ends the reservation; kErrReservation while calls are under way
    // Leads the reference to another VI, reserved as before if that can be.
    static MgErr Follow(VIRef& ref, VirtualInstrument& vi);
    static CallSetup* SetupLocked(const VIRef& ref) { return ref.m_calls; }
    static void TakeDown(VirtualInstrument& vi, std::unique_ptr<CallSetup> calls);

    // Counts a call, on any thread. With pool: a call in the background, which gets the pool.
    static MgErr BeginCall(uint32_t refnum, DataSpace** target, Held<AsyncCallPool>* pool);
    static MgErr EndCall(uint32_t refnum);  // kErrGeneric: no call is under way
    // For code that uses the memory of a running program, and ends that like a call. kErrNotInThisState: the program
    // doesn't run.
    static MgErr BeginUse(uint32_t refnum, DataSpace** target);
    static void CountCall(VIRef& ref);
    // The reference that has reserved a clone for its calls; null for other VIs.
    static Held<VIRef> HolderOf(const VirtualInstrument& vi);
    // For a call in the reference's caller; false while another call is under way there.
    static bool BeginOwnCall(VIRef& ref);
    static void EndOwnCall(VIRef& ref);
    // False while a call is under way in the reference's caller.
    static bool TakeForRequest(const VIRef& ref, uint32_t* stage);
    static bool IsInOwnCall(const VIRef& ref);
    static int32_t CountCalls(const VIRef& ref);
    static std::vector<DataSpace*> ListCalled();
    static Held<AsyncCallPool> PoolOf(const VIRef& ref);

    static MgErr CloseRef(VIRef& ref);  // closes the reference for programs; kErrNoVIRef: it was closed before
    static MgErr Release(VIRef& ref);   // on the UI thread, when no call is under way
    static MgErr ReleaseHere(VIRef& ref);
    static void Free(VIRef& ref);  // frees the number
};
struct ObjRefs {  // the same for references to objects
    struct Key {
        uint32_t uid;
        int32_t subKind, index;
        uint32_t flags, access;
    };
    // Finds the reference that the VI keeps, or makes one. classId 0: is determined when it is needed. Null when memory
    // runs out; any thread.
    static Held<QXObjRef> FindOrMake(VirtualInstrument* vi, const Key& key, int32_t classId);
    // Makes the reference strict when its type tells the type of the object's value. kErrCannotCast: the object has
    // values of another type, or the type is for another library's controls.
    static MgErr TakeStrictType(const TDImpPtr& type, const BasicObject* object, uint32_t* flags);
    static MgErr Release(QXObjRef& ref);                                  // kErrNoObject: another thread was faster
    static Held<QXObjRef> Implicit(VirtualInstrument* vi, uint32_t uid);  // the VI keeps the reference; any thread
    static void Forget(QXObjRef& ref) { __atomic_store_n(&ref.m_vi, nullptr, __ATOMIC_RELEASE); }
};
