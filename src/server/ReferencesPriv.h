// The numbers of references, and what there is of each VI and application. Everything here is guarded by one mutex,
// which is taken after that of the calls in the background, and before those of jars and allocators. Records may go under
// it: what they do then takes no lock.
#pragma once
#include <map>
#include <mutex>
#include <unordered_map>
#include <vector>

#include "mgcore/CookieManager.h"
#include "server/References.h"

struct RefsOfVI {
    std::vector<VIRef*> refs;  // in the order of their making; borrowed, as all here
    std::vector<QXObjRef*> objects;  // by uid, kind, index, flags and access
    VIRef* own = nullptr;            // by which the VI knows itself
    uint32_t current = 0;            // through which a request runs
};
struct RefsOfApplication {
    Held<AppRefCore> application;
    std::vector<uint32_t> refnums;  // that programs have
};

class RefTables {
public:
    std::mutex mutex;
    std::unordered_map<const VirtualInstrument*, RefsOfVI> vis;
    std::map<uint64_t, RefsOfApplication> applications;  // by context

    // 0 when memory runs out. The number holds the record.
    uint32_t NewNumberLocked(ServerRef* record);
    Held<ServerRef> FindLocked(uint32_t refnum) const;
    Held<ServerRef> ForgetNumberLocked(uint32_t refnum);  // with the reference that the number had; null for none
    void ForgetVIIfUnusedLocked(const VirtualInstrument* vi);

private:
    CookieJar<ServerRef*> m_jar;  // there while it has cookies
};
RefTables& TheRefs();
using RefLock = std::lock_guard<std::mutex>;

struct VIRefs {  // what only this component does with references to VIs
    // 2: memory has run out.
    static Held<VIRef> New(MgErr* err, VirtualInstrument* vi, uint32_t flags, uint32_t options);
    static Held<VIRef> OwnRef(VirtualInstrument* vi);  // by which the VI knows itself; any thread
    static void Forget(VIRef& ref) { __atomic_store_n(&ref.m_vi, nullptr, __ATOMIC_RELEASE); }
};
struct ObjRefs {  // and with those to objects
    struct Key {
        uint32_t uid;
        int32_t subKind, index;
        uint32_t flags, access;
    };
    // The one that there is already, if the VI keeps it. classId 0: asked for when somebody wants to know. Null without memory; any
    // thread.
    static Held<QXObjRef> FindOrMake(VirtualInstrument* vi, const Key& key, int32_t classId);
    static void Release(QXObjRef& ref);
    static Held<QXObjRef> Implicit(VirtualInstrument* vi, uint32_t uid);  // which the VI keeps; any thread
    static void Forget(QXObjRef& ref) { __atomic_store_n(&ref.m_vi, nullptr, __ATOMIC_RELEASE); }
};
