// References to VIs: their reservation for calls, the counting of these calls, and their end. A reference that is
// released while calls are under way is only closed; the last call that ends frees it.
#include <algorithm>
#include <new>

#include "execsys/Above.h"
#include "execsys/DataSpace.h"
#include "execsys/EContext.h"
#include "execsys/Reservations.h"
#include "mgcore/DebugStream.h"
#include "panel/PanelLoading.h"
#include "panel/PanelUnloading.h"
#include "qxrt/References.h"
#include "server/Above.h"
#include "server/CallVI.h"
#include "server/ReferencesPriv.h"
#include "typedesc/ObjectClasses.h"
#include "vi/Above.h"
#include "vi/Clones.h"
#include "vi/VI.h"
#include "vi/VIDisposal.h"
#include "windows/MainLoop.h"
#include "windows/PostWork.h"

static uint32_t ServerClassOfKind(uint16_t kind) {
    switch (kind) {
        case kMethodVI:
            return kMethodVIRefClass;
        case kFacadeVI:
            return kFacadeVIRefClass;
        case kUnsupportedVI:
            return kPolymorphicVIRefClass;
        case kSubSystemVI:
            return kSubsystemVIRefClass;
        default:
            return kVIRefClass;
    }
}
uint32_t GetVIServerClass(const VirtualInstrument& vi) {
    return ServerClassOfKind(vi.GetKind());
}

VIRef::VIRef(AppRefCore* itsOwner, VirtualInstrument* vi, uint32_t flags, uint32_t options, uint32_t itsClass)
    : ServerRef(Kind::kVI), owner(itsOwner), serverClass(itsClass), m_vi(vi), m_flags(flags), m_options(options) {}
VIRef::~VIRef() = default;

// A VI that leaves memory takes the lock first: as long as the caller has it, the VI exists.
DataSpace* VIRef::TargetLocked() const {
    const VirtualInstrument* const vi = VI();
    return m_calls && m_calls->target ? m_calls->target : vi ? vi->Execution().DataBlock() : nullptr;
}
DataSpace* VIRef::Target() const {
    const RefLock lock(TheRefs().mutex);
    return TargetLocked();
}
VirtualInstrument* VIRef::TargetVI() const {
    const RefLock lock(TheRefs().mutex);
    const DataSpace* const target = TargetLocked();
    return target ? target->Header()->vi : VI();
}
ProxyCaller* VIRef::Caller() const {
    return m_calls ? m_calls->caller.get() : nullptr;
}
ProxyCallerAsyncRef* VIRef::CallOfCaller() const {
    return m_calls ? m_calls->request.get() : nullptr;
}

Held<VIRef> VIRefs::New(MgErr* err, VirtualInstrument* vi, uint32_t flags, uint32_t options, AppRefCore* its) try {
    *err = kErrNoMemory;
    const Held<AppRefCore> owner = its ? Held<AppRefCore>(its) : ApplicationOf(ContextOfVI(vi));
    auto ref =
        Held<VIRef>::Adopt(new VIRef(owner.get(), vi, flags | VIRef::kLocalFlags, options, GetVIServerClass(*vi)));
    {
        RefTables& its = TheRefs();
        const RefLock lock(its.mutex);
        std::vector<VIRef*>& refs = its.vis[vi].refs;
        MakeRoomForOne(refs);
        ref->refnum = its.NewNumberLocked(ref.get());
        if (!ref->refnum) return {};
        refs.push_back(ref.get());
    }
    if (!(options & kOpenAllowsPurge)) SetPurgeability(*vi, false);
    *err = kErrNone;
    return ref;
} catch (const std::bad_alloc&) {
    return {};
}

Held<VIRef> VIRefs::OwnRef(VirtualInstrument* vi) {
    RefTables& its = TheRefs();
    {
        const RefLock lock(its.mutex);
        const auto found = its.vis.find(vi);
        if (found != its.vis.end() && found->second.own) return Held<VIRef>(found->second.own);
    }
    MgErr err;
    Held<VIRef> made = New(&err, vi, VIRef::kIsOwnRef, kOpenOwnRef | kOpenAllowsPurge | kOpenTrusted | kOpenAnyVI);
    if (err) return made;
    const RefLock lock(its.mutex);
    RefsOfVI& known = its.vis[vi];
    if (!known.own) known.own = made.get();
    return Held<VIRef>(known.own);  // another thread may have been faster; the VI then forgets the second reference
}

int64_t CountVIReferences(const VirtualInstrument& vi) {
    RefTables& its = TheRefs();
    const RefLock lock(its.mutex);
    const auto found = its.vis.find(&vi);
    if (found == its.vis.end()) return 0;
    return std::count_if(found->second.refs.begin(), found->second.refs.end(),
                         [](const VIRef* ref) { return !(ref->Options() & kOpenAllowsPurge); });
}
bool VIHasReferences(const VirtualInstrument& vi) {
    return CountVIReferences(vi) > 0;
}

// Functions for reservations.

static MgErr CheckCallable(const VIRef& ref, const VirtualInstrument& vi) {
    const uint16_t kind = vi.GetKind();
    if (!IsStandardLikeVI(kind) && kind != kUnsupportedVI && kind != kPxCalleeVI) return kErrVIKind;
    if (!(ref.Options() & kOpenTrusted)) {
        if (ref.GetFlags() & VIRef::kIsRefused) return kErrNoAccess;
        if (ref.GetFlags() & VIRef::kIsRestricted) return kErrRestricted;
    }
    if (vi.GetInstrState() & viShowsOtherValues) return kErrNotInThisState;
    if (!vi.GetExecState() || !vi.Execution().DataBlock()) return kErrNotExecutable;
    // False for a VI that is suspended in a call.
    const bool runsByItself = (vi.GetExecState() & (kVIRuns | kVIIsReserved)) == kVIRuns;
    return runsByItself && !vi.IsReentrant() ? MgErr{kErrNotInThisState} : MgErr{kErrNone};
}

static MgErr SetUpDirectCalls(const VIRef& ref, VirtualInstrument& vi, CallSetup* calls) {
    calls->target = vi.Execution().DataBlock();
    const bool sharesClones = vi.flags & viUsesClonePool && ref.GetFlags() & VIRef::kCallsOwnMemory;
    MgErr err = kErrNone;
    if (vi.IsReentrant() && !vi.IsClone() && !sharesClones) {
        calls->clone = ProgramClone::Make(&err, calls->target, {vi.Identity(), 0, static_cast<int32_t>(ref.refnum)});
        if (err) return err;
        calls->target = calls->clone->Space();
    }
    ReserveUnreserveDS(calls->target, true);
    calls->reserved = calls->target;
    return kErrNone;
}
static MgErr SetUpProxyCalls(const VIRef& ref, VirtualInstrument& vi, CallSetup* calls) {
    MgErr err;
    calls->caller = ProxyCaller::Make(&err, &vi, ref.Options() & kOpenDispatches);
    if (err) return err;
    calls->request =
        Held<ProxyCallerAsyncRef>::Adopt(new ProxyCallerAsyncRef(ref.owner.get(), ref.refnum, calls->caller.get()));
    calls->target = calls->caller->Callee()->dataSpace;
    return kErrNone;
}

MgErr VIRef::SetReservation(Reservation wanted) try {
    if (GetReservation() == wanted) return kErrNone;
    if (const MgErr err = VIRefs::GiveUp(*this)) return err;
    if (wanted == kNotReserved) return kErrNone;
    if (wanted != kForCalls) return wanted == kForEditing ? MgErr{kErrReservation} : MgErr{kErrBadArg};
    VirtualInstrument* const vi = VI();
    if (!vi) return kErrNoVIRef;
    if (const MgErr err = CheckCallable(*this, *vi)) return err;

    auto calls = std::make_unique<CallSetup>();
    ReserveUnreserveVI(vi, true);
    MgErr err =
        m_options & kOpenDirect ? SetUpDirectCalls(*this, *vi, calls.get()) : SetUpProxyCalls(*this, *vi, calls.get());
    if (!err && m_options & kOpenLoadsPanel) err = LoadPanelHeap(*calls->target->Header()->vi);
    if (!err && m_options & kOpenRunsInBackground)
        calls->pool = AsyncCallPool::Make(&err, vi, refnum, m_options & kOpenCallAndCollect);
    if (err) {
        VIRefs::TakeDown(*vi, std::move(calls));
        return err;
    }
    const RefLock lock(TheRefs().mutex);
    m_calls = calls.release();
    __atomic_store_n(&m_reservation, uint32_t{kForCalls}, __ATOMIC_RELEASE);
    return kErrNone;
} catch (const std::bad_alloc&) {
    return kErrNoMemory;
}

void VIRefs::TakeDown(VirtualInstrument& vi, std::unique_ptr<CallSetup> calls) {
    if (calls->pool) calls->pool->Close();
    if (calls->reserved) ReserveUnreserveDS(calls->reserved, false);
    calls.reset();
    ReserveUnreserveVI(&vi, false);
}

MgErr VIRefs::GiveUp(VIRef& ref) {
    std::unique_ptr<CallSetup> calls;
    {
        const RefLock lock(TheRefs().mutex);
        if (ref.m_callCount) return kErrReservation;
        __atomic_store_n(&ref.m_reservation, uint32_t{VIRef::kNotReserved}, __ATOMIC_RELEASE);
        calls.reset(std::exchange(ref.m_calls, nullptr));
    }
    VirtualInstrument* const vi = ref.VI();
    if (!calls || !vi) return kErrNone;
    const uint64_t context = ContextOfVI(vi);
    TakeDown(*vi, std::move(calls));
    TellDebuggerOfClones(context);
    return kErrNone;
}

MgErr VIRefCheckLoadOptions(const VIRef& ref) {
    if (!(ref.Options() & kOpenNoDialogsAtAll)) return kErrMayShowDialogs;
    return ref.Options() & kOpenStatic ? MgErr{kErrBadArg} : kErrNotLoadable;
}

static void AbortStartedRun(const VIRef& ref) {
    if (ref.GetFlags() & VIRef::kStartedRun && ref.VI()) ref.TargetVI()->Execution().Abort();
}
void EndCallsByReference(VirtualInstrument& vi) {
    std::vector<Held<VIRef>> refs;
    {
        RefTables& its = TheRefs();
        const RefLock lock(its.mutex);
        const auto found = its.vis.find(&vi);
        if (found == its.vis.end()) return;
        for (VIRef* const ref : found->second.refs)
            if (ref->GetReservation()) refs.emplace_back(ref);
    }
    for (const Held<VIRef>& ref : refs) {
        if (ProxyCallerAsyncRef* const call = ref->CallOfCaller()) call->UserCancel();
        AbortVIRefCall(*ref);
        AbortStartedRun(*ref);
        if (const Held<AsyncCallPool> pool = VIRefs::PoolOf(*ref)) pool->AbortAll();
        VIRefs::GiveUp(*ref);
    }
}

// Functions for calls.

void VIRefs::CountCall(VIRef& ref) {
    const RefLock lock(TheRefs().mutex);
    ref.m_callCount++;
}
Held<VIRef> VIRefs::HolderOf(const VirtualInstrument& vi) {
    if (!vi.IsClone()) return {};
    RefTables& its = TheRefs();
    const RefLock lock(its.mutex);
    const auto found = its.vis.find(vi.GetMasterVI());
    if (found != its.vis.end())
        for (VIRef* const ref : found->second.refs)
            if (ref->m_calls && ref->m_calls->target == vi.Execution().DataBlock()) return Held<VIRef>(ref);
    return {};
}
bool VIRefs::BeginOwnCall(VIRef& ref) {
    const RefLock lock(TheRefs().mutex);
    CallSetup* const calls = ref.m_calls;
    if (!calls || calls->isInCall || calls->request->GetStage() != ProxyCallerAsyncRef::kIdle) return false;
    ref.m_callCount++;
    return calls->isInCall = true;
}
bool VIRefs::TakeForRequest(const VIRef& ref, uint32_t* stage) {
    const RefLock lock(TheRefs().mutex);
    uint32_t idle = ProxyCallerAsyncRef::kIdle;
    return ref.m_calls && !ref.m_calls->isInCall &&
           __atomic_compare_exchange_n(stage, &idle, uint32_t{ProxyCallerAsyncRef::kRunning}, false, __ATOMIC_ACQ_REL,
                                       __ATOMIC_ACQUIRE);
}
void VIRefs::EndOwnCall(VIRef& ref) {
    {
        const RefLock lock(TheRefs().mutex);
        if (ref.m_calls) ref.m_calls->isInCall = false;
    }
    EndCall(ref.refnum);
}
bool VIRefs::IsInOwnCall(const VIRef& ref) {
    const RefLock lock(TheRefs().mutex);
    return ref.m_calls && ref.m_calls->isInCall;
}
Held<AsyncCallPool> VIRefs::PoolOf(const VIRef& ref) {
    const RefLock lock(TheRefs().mutex);
    return ref.m_calls ? ref.m_calls->pool : Held<AsyncCallPool>();
}

MgErr VIRefs::BeginCall(uint32_t refnum, DataSpace** target, Held<AsyncCallPool>* pool) {
    RefTables& its = TheRefs();
    const RefLock lock(its.mutex);
    VIRef* const ref = its.PeekVIRefLocked(refnum);
    if (!ref || !ref->IsOpen()) return kErrNoVIRef;
    if (pool && !(ref->m_options & kOpenRunsInBackground)) return kErrNotForBackground;
    if (ref->m_reservation != VIRef::kForCalls) return kErrReservation;
    if (pool)
        *pool = ref->m_calls->pool;
    else
        *target = ref->m_calls->target;
    ref->m_callCount++;
    return kErrNone;
}

MgErr VIRefs::BeginUse(uint32_t refnum, DataSpace** target) {
    RefTables& its = TheRefs();
    const RefLock lock(its.mutex);
    VIRef* const ref = its.PeekVIRefLocked(refnum);
    if (!ref || !ref->IsOpen()) return kErrNoVIRef;
    if (ref->owner && !ref->owner->IsLocal()) return kErrForbidden;
    DataSpace* const itsMemory = ref->TargetLocked();
    const VirtualInstrument* const vi = itsMemory ? itsMemory->Header()->vi : ref->VI();
    if (!vi) return kErrNoVIRef;
    if (!(vi->GetExecState() & (kVIRuns | kVIIsReserved | kVIDataSpaceRuns))) return kErrNotInThisState;
    if (!itsMemory) return kErrNoVIRef;
    ref->m_callCount++;
    *target = itsMemory;
    return kErrNone;
}

// Frees a closed reference. This happens a little later on the UI thread, too: the caller may still use parts of the
// reference.
static void FreeWhenClosed(uint64_t refnum, uint64_t, uint64_t, uint64_t) {
    const Held<VIRef> ref = ResolveVIRef(static_cast<uint32_t>(refnum));
    if (ref && ref->GetFlags() & VIRef::kIsClosing && !VIRefs::CountCalls(*ref)) VIRefs::Release(*ref);
}
int32_t VIRefs::CountCalls(const VIRef& ref) {
    const RefLock lock(TheRefs().mutex);
    return ref.m_callCount;
}

std::vector<DataSpace*> VIRefs::ListCalled() {
    RefTables& its = TheRefs();
    const RefLock lock(its.mutex);
    std::vector<DataSpace*> all;
    for (const auto& [vi, known] : its.vis)
        for (const VIRef* const ref : known.refs)
            if (ref->m_callCount && ref->m_calls && ref->m_calls->target) all.push_back(ref->m_calls->target);
    return all;
}
std::vector<DataSpace*> ListCalledByReference() {
    return VIRefs::ListCalled();
}

MgErr VIRefs::EndCall(uint32_t refnum) {
    bool isLast;
    MgErr callError;
    {
        RefTables& its = TheRefs();
        const RefLock lock(its.mutex);
        VIRef* const ref = its.PeekVIRefLocked(refnum);
        if (!ref || !ref->m_callCount) return kErrGeneric;
        isLast = !--ref->m_callCount && ref->GetFlags() & VIRef::kIsClosing;
        callError = std::exchange(ref->m_callError, kErrNone);
    }
    if (isLast) PostUserProcEvent(FreeWhenClosed, refnum, 0, 0, 0);
    return callError;
}

MgErr VIRefPrepNativeCall(uint32_t refnum, DataSpace** target) {
    *target = nullptr;
    return VIRefs::BeginCall(refnum, target, nullptr);
}
MgErr VIRefFinishNativeCall(uint32_t refnum) {
    const MgErr err = VIRefs::EndCall(refnum);
    if (err == kErrGeneric) DbgMsg(kDWarn) << "VIRefFinishCallInternal: bad viRef";
    return err;
}

// Functions for the end of references.

void VIRefs::Free(VIRef& ref) {
    VirtualInstrument* const vi = ref.VI();
    {
        RefTables& its = TheRefs();
        const RefLock lock(its.mutex);
        if (const auto found = its.vis.find(vi); found != its.vis.end()) {
            std::erase(found->second.refs, &ref);
            if (found->second.own == &ref) found->second.own = nullptr;
        }
        its.ForgetNumberLocked(ref.refnum);
        its.ForgetVIIfUnusedLocked(vi);
    }
    if (vi && !(ref.m_options & kOpenAllowsPurge)) SetPurgeability(*vi, true);
}

Held<VIRef> NewStandInVIRef(MgErr* err, AppRefCore& owner, VirtualInstrument& standIn, uint32_t options) {
    return VIRefs::New(err, &standIn, 0, options | kOpenAllowsPurge | kOpenTrusted, &owner);
}
void FreeStandInVIRef(VIRef& ref) {
    VIRefs::GiveUp(ref);
    VIRefs::Free(ref);
    VIRefs::Forget(ref);
}

static bool IsRunByReference(const VirtualInstrument& vi) {
    RefTables& its = TheRefs();
    const RefLock lock(its.mutex);
    const auto found = its.vis.find(&vi);
    return found != its.vis.end() && found->second.isRunByOne;
}
static bool NeedsPanel(const VirtualInstrument& vi) {
    RefTables& its = TheRefs();
    const RefLock lock(its.mutex);
    const auto found = its.vis.find(&vi);
    return found != its.vis.end() &&
           std::any_of(found->second.refs.begin(), found->second.refs.end(),
                       [](const VIRef* ref) { return (ref->GetFlags() & VIRef::kLoadedPanel) != 0; });
}

MgErr VIRefs::Release(VIRef& ref) {
    return ref.owner ? ref.owner->ReleaseVIRef(ref) : ReleaseHere(ref);
}
MgErr VIRefs::ReleaseHere(VIRef& ref) {
    if (__atomic_fetch_or(&ref.m_flags, uint32_t{VIRef::kIsBeingReleased}, __ATOMIC_ACQ_REL) & VIRef::kIsBeingReleased)
        return kErrNone;
    VirtualInstrument* const vi = ref.VI();
    if (!vi) {
        Free(ref);
        return kErrNone;
    }
    const bool mayClose = !(ref.GetFlags() & VIRef::kIsOwnRef), hadPanel = ref.GetFlags() & VIRef::kLoadedPanel;
    const bool wasRun = IsRunByReference(*vi) || vi->Execution().EndsWithCallers();
    {
        const VIHold hold(*vi);
        // The program that waits for the end of a started run can't stop it without the reference.
        AbortStartedRun(ref);
        GiveUp(ref);
        Free(ref);
    }
    // Events that the panel handles just now end first.
    if (mayClose && CanPurgeVI(*vi) && vi->GetKind() != kClipboardVI) {
        if (vi->GetFPHeap())
            PostCloseVI(*vi);
        else
            CloseVI(*vi);
    } else if (mayClose && wasRun && RunsForNobody(*vi)) {
        CloseVIAfterRun(*vi);
        if (!IsPanelOpen(*vi)) vi->Execution().EndWithCallers();
    } else if (hadPanel && !vi->IsClone() && !NeedsPanel(*vi)) {  // references to the master also need a clone's
        vi->flags6 &= ~vi6PanelIsReferred;
        DisposeHeapIfIdle(*vi);
    }
    return kErrNone;
}

MgErr VIRefRelease(uint32_t refnum) {
    const Held<VIRef> ref = ResolveVIRef(refnum);
    if (!ref) return kErrNoVIRef;
    if (ref->GetFlags() & (VIRef::kIsOwnRef | VIRef::kKeptByEngine)) return kErrNone;
    const MgErr err = VIRefs::CloseRef(*ref);
    if (err) return err;
    DontCloseWithProgram(VIRefRelease, refnum);
    if (VIRefs::CountCalls(*ref)) {
        if (!(ref->Options() & kOpenCallAndCollect) && !(ref->GetFlags() & VIRef::kStartedRun)) return kErrNone;
        PostWork([refnum] {
            const Held<VIRef> its = ResolveVIRef(refnum);
            if (!its) return;
            AbortStartedRun(*its);
            const Held<AsyncCallPool> pool = VIRefs::PoolOf(*its);
            if (pool && pool->collects) pool->AbortForGood();
        });
        return kErrNone;
    }
    if (IsUIThreadContext()) return VIRefs::Release(*ref);
    PostUserProcEvent(FreeWhenClosed, refnum, 0, 0, 0);  // without a main loop the reference is freed with its VI
    return kErrNone;
}
MgErr VIRefs::CloseRef(VIRef& ref) {
    const uint32_t before = __atomic_fetch_or(&ref.m_flags, uint32_t{VIRef::kIsClosing}, __ATOMIC_ACQ_REL);
    return before & VIRef::kIsClosing ? MgErr{kErrNoVIRef} : MgErr{kErrNone};
}

MgErr PostVIRefRelease(uint32_t refnum) {
    return refnum ? PostWork([refnum] { VIRefRelease(refnum); }) : MgErr{kErrNone};
}
MgErr VIRefPtrRelease(uint32_t* refnum) {
    return refnum && *refnum ? VIRefRelease(std::exchange(*refnum, 0u)) : MgErr{kErrNone};
}
