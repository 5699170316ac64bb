/*
 * Maps the numbers that programs hold to counted records, in one set of tables behind one mutex. A
 * number owns one reference to its record, and a lookup adds another in a Held, so a record in use
 * outlives its number. ApplicationOf makes the record of an application on first demand, and
 * NewAppRef needs that entry to exist. When a context or a VI goes, its lists tell which numbers
 * to remove. Methods whose names end in Locked expect the caller to hold the mutex.
 */
#include "server/References.h"

#include <algorithm>
#include <new>

#include "context/Above.h"
#include "context/ContextService.h"
#include "context/QXContext.h"
#include "events/Above.h"
#include "mgcore/DebugStream.h"
#include "mgcore/MemoryManager.h"
#include "objmgr/RefnumPredicates.h"
#include "server/AppRequests.h"
#include "server/AppServices.h"
#include "server/Application.h"
#include "server/ProjectRefs.h"
#include "server/ReferencesPriv.h"
#include "server/TargetRefs.h"
#include "tdcore/TDOMIdImp.h"
#include "vi/Above.h"
#include "vi/VI.h"

RefTables& TheRefs() {
    static RefTables& refs = *new RefTables;  // never destroyed: programs may still run while the process ends
    return refs;
}

// Creates the jar with the first number. 0 means that the jar or the number couldn't be made.
uint32_t RefTables::NewNumberLocked(ServerRef* record) {
    if (!m_jar.IsValid() && m_jar.Create()) return 0;
    const uint32_t refnum = m_jar.NewCookie(record);
    // This reference belongs to the number, and the caller keeps its own. It is added only on
    // success, because without a number ForgetNumberLocked would never give it back.
    if (refnum) record->AddRef();
    return refnum;
}
Held<ServerRef> RefTables::FindLocked(uint32_t refnum) const {
    ServerRef* record = nullptr;
    if (!refnum || !m_jar.IsValid() || m_jar.GetCookieInfo(refnum, &record)) return {};
    // The reference is added while the mutex is held. Otherwise another thread could free the
    // number and destroy the record between the lookup and the count.
    return Held<ServerRef>(record);
}
// Adds no reference, unlike FindLocked: the pointer is good only under the lock, unless the caller
// holds the record in another way.
VIRef* RefTables::PeekVIRefLocked(uint32_t refnum) const {
    ServerRef* record = nullptr;
    if (!refnum || !m_jar.IsValid() || m_jar.GetCookieInfo(refnum, &record)) return nullptr;
    return record->kind == ServerRef::Kind::kVI ? static_cast<VIRef*>(record) : nullptr;
}
Held<ServerRef> RefTables::ForgetNumberLocked(uint32_t refnum) {
    ServerRef* record = nullptr;
    if (!refnum || !m_jar.IsValid() || m_jar.DisposeCookie(refnum, &record)) return {};
    // Takes over the number's reference without counting. A record with a count of 2, one for its
    // maker and one for the number, still has 2 here and drops to 1 when the result goes.
    return Held<ServerRef>::Adopt(record);
}
std::vector<Held<ServerRef>> RefTables::TakeProjectRefsLocked(uint64_t context) {
    std::vector<Held<ServerRef>> taken;
    AutoDSHandle<CountedCookieHandle> all;
    if (!m_jar.IsValid() || MCGetCookieList(m_jar.GetJar(), all.Var())) return taken;
    // Walks the list fetched beforehand and not the jar itself, from which the loop removes
    // numbers.
    for (int32_t i = 0; i < (*all)->cnt; i++) {
        const uint32_t refnum = (*all)->cookies[i];
        const Held<ServerRef> one = FindLocked(refnum);
        if (one && one->kind == ServerRef::Kind::kProject &&
            static_cast<const ProjRef&>(*one).owner->context == context)
            taken.push_back(ForgetNumberLocked(refnum));
    }
    return taken;
}
// The entry stays as long as it lists a reference or an object or has a window hold. A VI without
// an entry is no error.
void RefTables::ForgetVIIfUnusedLocked(const VirtualInstrument* vi) {
    const auto found = vis.find(vi);
    if (found != vis.end() && found->second.refs.empty() && found->second.objects.empty() && !found->second.windowHolds)
        vis.erase(found);
}

uint32_t NewServerRefNumber(ServerRef& record) {
    RefTables& its = TheRefs();
    const RefLock lock(its.mutex);
    return its.NewNumberLocked(&record);
}
bool FreeServerRefNumber(uint32_t refnum) {
    RefTables& its = TheRefs();
    Held<ServerRef> gone;  // released after the lock
    const RefLock lock(its.mutex);
    // Assigned here because the variable has to be declared before the lock: locals are destroyed
    // in reverse order, and a record's destructor should not run under the mutex.
    gone = its.ForgetNumberLocked(refnum);
    return bool(gone);
}

// The kind is compared before the cast, so a number of another kind gives null just like an
// unknown one. Both are logged, while 0 gives null silently.
template <class T>
static Held<T> Resolve(uint32_t refnum, ServerRef::Kind kind, const char* name) {
    if (!refnum) return {};
    RefTables& its = TheRefs();
    {
        const RefLock lock(its.mutex);
        const Held<ServerRef> found = its.FindLocked(refnum);
        if (found && found->kind == kind) return Held<T>(static_cast<T*>(found.get()));
    }
    DbgMsg(kDPrintf) << name << ": couldn't find " << DbgFmtHex("0x%08x", refnum) << " in cookie jar";
    return {};
}
Held<AppRefCore> ResolveQXAppRef(uint32_t refnum) {
    if (refnum != UINT32_MAX) return Resolve<AppRefCore>(refnum, ServerRef::Kind::kApplication, "ResolveQXAppRef");
    // Here -1 means the application of the main context, whichever program asks. Without a main
    // context the answer is null.
    const QXContext* const main = GetMainContext();
    return main ? ApplicationOf(main->GetNumber()) : Held<AppRefCore>();
}
// The numbers of applications, VIs, objects, machines and projects are all different.
static const RefnumTest gTest({kRefnumQXObj}, [](int64_t, int64_t refnum, int64_t) -> int64_t {
    if (!refnum) return 0;
    RefTables& its = TheRefs();
    const RefLock lock(its.mutex);
    const Held<ServerRef> found = its.FindLocked(static_cast<uint32_t>(refnum));
    // A VI's reference must also be open to pass; for the other kinds it is enough that the number
    // is known.
    return found && (found->kind != ServerRef::Kind::kVI || static_cast<const VIRef*>(found.get())->IsOpen());
});
Held<VIRef> ResolveVIRef(uint32_t refnum) {
    return Resolve<VIRef>(refnum, ServerRef::Kind::kVI, "ResolveVIRef");
}
Held<QXObjRef> ResolveQXObjRef(uint32_t refnum) {
    return Resolve<QXObjRef>(refnum, ServerRef::Kind::kObject, "ResolveQXObjRef");
}

Held<TargetRef> ResolveTargetRef(uint32_t refnum) {
    return Resolve<TargetRef>(refnum, ServerRef::Kind::kTarget, "QXTargetRefFromCookie");
}

// The handler around the whole body turns a lack of memory, for the entry or the record, into
// null.
Held<AppRefCore> ApplicationOf(uint64_t context) try {
    if (!QXContext::Find(context)) return {};
    RefTables& its = TheRefs();
    const RefLock lock(its.mutex);
    // The first request for a context inserts an empty entry. If no number can be made below, the
    // entry stays without an application and the next call tries again.
    RefsOfApplication& known = its.applications[context];
    if (!known.application) {
        // Adopt takes the reference that the new record begins with, and the number adds the
        // second. Without a number, leaving the function drops the only one and destroys the
        // record.
        auto made = Held<AppRefCore>::Adopt(new ThisApp(context));
        made->selfRefnum = its.NewNumberLocked(made.get());
        if (!made->selfRefnum) return {};
        known.application = std::move(made);
    }
    return known.application;
} catch (const std::bad_alloc&) {
    return {};
}
// Gives the same number at each call. It isn't listed in refnums, so CountApplicationRefs doesn't
// count it.
uint32_t QXContextGetThisAppRefnum(uint64_t context) {
    const Held<AppRefCore> application = ApplicationOf(context);
    return application ? application->selfRefnum : 0;
}

uint64_t ContextOfAppRefnum(uint32_t application) {
    const Held<AppRefCore> found = ResolveQXAppRef(application);
    return found ? found->context : 0;
}

void ForgetApplication(uint64_t context) {
    ForgetAppServices(context);
    // Named values go only when no context is left, not with each application.
    if (QXContext::All().empty()) ForgetNamedValues();
    RefTables& its = TheRefs();
    std::vector<Held<ServerRef>> projects;  // released after the lock: their items learn that no reference is left
    {
        const RefLock lock(its.mutex);
        projects = its.TakeProjectRefsLocked(context);
        if (const auto found = its.applications.find(context); found != its.applications.end()) {
            // Moved out before the erase, which would destroy the lists that the loops below walk.
            // It also keeps the application's record alive while its numbers go.
            const RefsOfApplication gone = std::move(found->second);
            its.applications.erase(found);
            if (gone.application) its.ForgetNumberLocked(gone.application->selfRefnum);
            for (const uint32_t refnum : gone.refnums) its.ForgetNumberLocked(refnum);
            for (const uint32_t refnum : gone.targets) its.ForgetNumberLocked(refnum);
        }
    }
    // By now the numbers are out of the jar, so no new lookup can find these projects while they
    // close.
    for (const Held<ServerRef>& one : projects) static_cast<ProjRef&>(*one).Close();
}

uint32_t NewAppRef(AppRefCore& application) try {
    if (!ContextTakesReferences(application.context)) return 0;
    RefTables& its = TheRefs();
    const RefLock lock(its.mutex);
    // Only an application that ApplicationOf has entered gets further numbers; for others the
    // answer is 0.
    const auto found = its.applications.find(application.context);
    if (found == its.applications.end()) return 0;
    std::vector<uint32_t>& refnums = found->second.refnums;
    // Room is made first so that push_back can't fail once the number exists. A number missing
    // from the list would be overlooked by ForgetApplication.
    MakeRoomForOne(refnums);
    const uint32_t refnum = its.NewNumberLocked(&application);
    if (refnum) refnums.push_back(refnum);
    return refnum;
} catch (const std::bad_alloc&) {
    return 0;
}
uint32_t CountApplicationRefs(uint64_t context) {
    RefTables& its = TheRefs();
    const RefLock lock(its.mutex);
    const auto found = its.applications.find(context);
    return found == its.applications.end() ? 0 : static_cast<uint32_t>(found->second.refnums.size());
}

// Leaves numbers without a VI when the VI goes.
void ForgetRefsOfVI(const VirtualInstrument* vi) {
    RefTables& its = TheRefs();
    const RefLock lock(its.mutex);
    const auto found = its.vis.find(vi);
    if (found == its.vis.end()) return;
    for (VIRef* const ref : found->second.refs) {
        // The record is unlinked before its number goes, since the number may hold the last
        // reference and the plain pointer would then be dangling.
        VIRefs::Forget(*ref);
        its.ForgetNumberLocked(ref->refnum);
    }
    for (QXObjRef* const ref : found->second.objects) {
        ObjRefs::Forget(*ref);
        its.ForgetNumberLocked(ref->refnum);
    }
    its.vis.erase(found);
}

// A uid of 0 asks for the VI itself and gives its own reference; any other uid asks for the
// implicit reference of that object.
uint32_t RefOfPanelObject(VirtualInstrument* vi, uint32_t uid) {
    if (!vi) return 0;
    if (uid) {
        const Held<QXObjRef> ref = ObjRefs::Implicit(vi, uid);
        return ref ? ref->refnum : 0;
    }
    const Held<VIRef> ref = VIRefs::OwnRef(vi);
    return ref ? ref->refnum : 0;
}
// The reverse of RefOfPanelObject, with uid 0 for the VI itself. Use the outputs only after true:
// an unknown number or an application leaves both untouched, and a closed reference sets the uid
// but a null VI.
bool FindPanelObject(uint32_t refnum, VirtualInstrument** vi, uint32_t* uid) {
    RefTables& its = TheRefs();
    Held<ServerRef> found;
    {
        const RefLock lock(its.mutex);
        found = its.FindLocked(refnum);
    }
    if (!found || found->kind == ServerRef::Kind::kApplication) return false;
    if (found->kind == ServerRef::Kind::kVI) {
        const auto& ref = static_cast<const VIRef&>(*found);
        *uid = 0;
        *vi = ref.IsOpen() ? ref.TargetVI() : nullptr;
    } else {
        const auto& ref = static_cast<const QXObjRef&>(*found);
        *uid = ref.GetObjUID();
        *vi = ref.GetRefFlags() & QXObjRef::kIsClosing ? nullptr : ref.GetVI();
    }
    return *vi;
}
