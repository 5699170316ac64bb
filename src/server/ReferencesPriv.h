// The numbers of references, and what there is of each VI and application. Everything here is guarded by one mutex,
// which is taken after that of the calls in the background, and before those of jars and allocators. Records may go
// under it: what they do then takes no lock.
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
    std::vector<VIRef*> refs;        // in the order of their making; borrowed, as all here
    std::vector<QXObjRef*> objects;  // by uid, kind, index, flags and access
    VIRef* own = nullptr;            // by which the VI knows itself
    uint32_t current = 0;            // through which a request runs
    uint32_t windowHolds = 0;        // by programs that need its panel's window
    bool isRunByOne = false;         // a run was started through one of them
};
struct RefsOfApplication {
    Held<AppRefCore> application;
    std::vector<uint32_t> refnums;  // that programs have
    std::vector<uint32_t> targets;  // to the machine that it runs on
};

class RefTables {
public:
    std::mutex mutex;
    std::unordered_map<const VirtualInstrument*, RefsOfVI> vis;
    std::map<uint64_t, RefsOfApplication> applications;  // by context

    // 0 when memory runs out. The number holds the record.
    uint32_t NewNumberLocked(ServerRef* record);
    Held<ServerRef> FindLocked(uint32_t refnum) const;
    VIRef* PeekVIRefLocked(uint32_t refnum) const;        // as long as the lock is held
    Held<ServerRef> ForgetNumberLocked(uint32_t refnum);  // with the reference that the number had; null for none
    void ForgetVIIfUnusedLocked(const VirtualInstrument* vi);
    // Nothing else knows those to the projects of an application.
    std::vector<Held<ServerRef>> TakeProjectRefsLocked(uint64_t context);

private:
    CookieJar<ServerRef*> m_jar;  // made for the first one; it stays, so that old numbers don't reach new records
};
RefTables& TheRefs();
using RefLock = std::lock_guard<std::mutex>;

// What a reference that is reserved for calls has for them.
struct CallSetup {
    std::unique_ptr<ProgramClone> clone;  // of a reentrant VI that is called directly
    std::unique_ptr<ProxyCaller> caller;
    Held<ProxyCallerAsyncRef> request;
    Held<AsyncCallPool> pool;
    bool isInCall = false;  // that somebody waits for
    DataSpace* target = nullptr;
    DataSpace* reserved = nullptr;  // what was reserved for direct calls
};

// The program has closed the reference itself, or somebody else does. release: the exported function that would.
void DontCloseWithProgram(MgErr (*release)(uint32_t refnum), uint32_t refnum);
MgErr CloseVIRefWith(VirtualInstrument& vi, uint32_t refnum);  // when that one stops, and not with the program

template <class T>
void MakeRoomForOne(std::vector<T>& all) {  // so that adding it can't fail; some programs open very many references
    if (all.size() == all.capacity()) all.reserve(2 * all.size() + 1);
}

struct VIRefs {  // what only this component does with references to VIs
    // 2: memory has run out.
    static Held<VIRef> New(MgErr* err, VirtualInstrument* vi, uint32_t flags, uint32_t options,
                           AppRefCore* owner = nullptr);  // null: the application of the VI's context
    static Held<VIRef> OwnRef(VirtualInstrument* vi);     // by which the VI knows itself; any thread
    static void Forget(VIRef& ref) { __atomic_store_n(&ref.m_vi, nullptr, __ATOMIC_RELEASE); }
    static MgErr GiveUp(VIRef& ref);  // its reservation; 1027 while calls are under way
    static MgErr Follow(VIRef& ref, VirtualInstrument& vi);  // leads there, reserved as before if that VI can be
    static CallSetup* SetupLocked(const VIRef& ref) { return ref.m_calls; }
    static void TakeDown(VirtualInstrument& vi, std::unique_ptr<CallSetup> calls);

    // Calls are counted on any thread. With a pool it is one in the background, and the answer is the pool.
    static MgErr BeginCall(uint32_t refnum, DataSpace** target, Held<AsyncCallPool>* pool);
    static MgErr EndCall(uint32_t refnum);  // 42: there is none
    // For somebody who uses the memory of a program that runs, and ends that as a call. 1000: it doesn't run.
    static MgErr BeginUse(uint32_t refnum, DataSpace** target);
    static void CountCall(VIRef& ref);
    static bool BeginOwnCall(VIRef& ref);  // in the reference's caller; false while another one is under way there
    static void EndOwnCall(VIRef& ref);
    static bool TakeForRequest(const VIRef& ref, uint32_t* stage);  // unless there is such a call
    static bool IsInOwnCall(const VIRef& ref);
    static int32_t CountCalls(const VIRef& ref);
    static Held<AsyncCallPool> PoolOf(const VIRef& ref);

    static MgErr CloseRef(VIRef& ref);  // nobody gets anything from it any more; 1026: it was closed before
    static MgErr Release(VIRef& ref);   // on the UI thread, when no call is under way
    static MgErr ReleaseHere(VIRef& ref);
    static void Free(VIRef& ref);  // its number
};
struct ObjRefs {  // and with those to objects
    struct Key {
        uint32_t uid;
        int32_t subKind, index;
        uint32_t flags, access;
    };
    // The one that there is already, if the VI keeps it. classId 0: asked for when somebody wants to know. Null without
    // memory; any thread.
    static Held<QXObjRef> FindOrMake(VirtualInstrument* vi, const Key& key, int32_t classId);
    // A type that tells what values the object has makes the reference strict. 1057: it has others, or the type is of
    // another library's controls.
    static MgErr TakeStrictType(const TDImpPtr& type, const BasicObject* object, uint32_t* flags);
    static MgErr Release(QXObjRef& ref);                                  // 1055: another thread was faster
    static Held<QXObjRef> Implicit(VirtualInstrument* vi, uint32_t uid);  // which the VI keeps; any thread
    static void Forget(QXObjRef& ref) { __atomic_store_n(&ref.m_vi, nullptr, __ATOMIC_RELEASE); }
};
