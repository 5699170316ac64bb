// Methods by which programs run other VIs and abort them.
#include <algorithm>
#include <vector>

#include "context/AppState.h"
#include "debugger/VIDebugger.h"
#include "execsys/CleanupProcs.h"
#include "execsys/CodeProfile.h"
#include "execsys/DataSpace.h"
#include "execsys/Reservations.h"
#include "execsys/Resets.h"
#include "linker/ExplainVI.h"
#include "mgcore/Settings.h"
#include "panel/Above.h"
#include "qxrt/References.h"
#include "server/CallRequest.h"
#include "server/CallVI.h"
#include "server/ReferencesPriv.h"
#include "server/SerialRequests.h"
#include "server/ServerTexts.h"
#include "server/VIMethodsPriv.h"
#include "vi/VI.h"

namespace {

class VIRun;
std::vector<const VIRun*>& gRuns = *new std::vector<const VIRun*>;  // those under way; for the UI thread

// A run for whose end a program waits, or with which the reference is closed; or a run in the memory that a reference
// has reserved for its calls, which counts as a call.
class VIRun final : public AsyncRef {
public:
    VIRun(const VIRef& ref, const Held<VIRef>& holder, bool closesRef)
        : AsyncRef(ref.owner.get()),
          refnum(ref.refnum),
          program(ref.TargetVI()),
          m_name(GetVIDisplayName(program)),
          m_holder(holder),
          m_closesRef(closesRef) {}
    const char* GetClassName() const override { return "ThisAppVIMethAsyncRef"; }

    MgErr Start(VirtualInstrument& vi) {
        gRuns.push_back(this);
        // The reference is taken before the start, since the run may end at once.
        AddRef();
        if (m_holder) VIRefs::CountCall(*m_holder);
        MgErr err = SetCleanupProcForVI(&vi, HasEnded, this, kCleanOnIdle);
        if (!err) err = SetCleanupProcForVI(&vi, WasAborted, this, kCleanOnReset);
        if (!err) err = vi.Execution().Go();
        if (!err) return kErrNone;
        std::erase(gRuns, this);
        SetCleanupProcForVI(&vi, HasEnded, this, kCleanRemove);
        SetCleanupProcForVI(&vi, WasAborted, this, kCleanRemove);
        if (m_holder) VIRefs::EndCall(m_holder->refnum);
        Release();
        return err;
    }
    const uint32_t refnum;
    const VirtualInstrument* const program;  // only for comparisons
    void UserCancel() override {  // the caller doesn't wait any more, and the program needn't go on
        const Held<VIRun> own(this);
        if (m_hasEnded) return;  // the VI may run again for another caller
        if (std::exchange(callback, nullptr)) Release();
        const Held<VIRef> ref = ResolveVIRef(refnum);
        if (ref && ref->VI() && !(ref->Options() & kOpenForCalls)) ref->TargetVI()->Execution().Abort();
    }

private:
    static void WasAborted(void* self) { static_cast<VIRun*>(self)->m_wasAborted = true; }
    static void HasEnded(void* self) {
        const auto its = Held<VIRun>::Adopt(static_cast<VIRun*>(self));
        its->m_hasEnded = true;
        std::erase(gRuns, its.get());
        std::string text;
        const Held<VIRef> ref = ResolveVIRef(its->refnum);
        if (ref) ref->ClearFlags(VIRef::kStartedRun);
        // Needed also when the reference was closed meanwhile.
        SetCleanupProcForVI(nullptr, WasAborted, self, kCleanRemove);
        if (its->m_wasAborted) AddServerText(&text, kTextAborted, {its->m_name});
        if (its->m_holder) {
            its->m_holder->ClearFlags(VIRef::kStartedRun);
            VIRefs::EndCall(its->m_holder->refnum);
        }
        its->Finish(its->m_wasAborted ? MgErr{kErrCallAborted} : MgErr{kErrNone}, text);
        if (its->m_closesRef) PostVIRefRelease(its->refnum);
    }
    const std::string m_name;
    const Held<VIRef> m_holder;  // whose memory it is; null for the VI's own
    const bool m_closesRef;
    bool m_wasAborted = false, m_hasEnded = false;
};

// Marks the VI and its callees as running. One pass reserves all callees, so that VIs that call each other count once.
void SetHierarchyRunning(VirtualInstrument& vi) {
    for (VirtualInstrument* one = &vi; one; one = one->NextClone()) one->Execution().SetVIRunning();
    ReserveUnreserveSubVIs(&vi, true);
}
void SetHierarchyIdle(VirtualInstrument& vi) {
    for (VirtualInstrument* one = &vi; one; one = one->NextClone()) one->Execution().SetVIIdle();
    ReserveUnreserveSubVIs(&vi, false);
}
bool CodeRuns(const VirtualInstrument& vi) {
    const DSHeader* const program = ProgramOf(&vi);
    return program && program->IsReserved();
}

}  // namespace

bool IsRunAwaited(const VirtualInstrument& vi) {
    return std::ranges::any_of(gRuns, [&vi](const VIRun* run) { return run->program == &vi && run->callback; });
}

MgErr RunVI(VIRef& ref, MethodRequest& request) {
    const MethodParameters given(request);
    VirtualInstrument& vi = *ref.TargetVI();
    const bool waits = given.Bool(1, true), closesRef = given.Bool(2);
    const auto fail = [&](MgErr err) {
        if (err == kErrNotInThisState && ref.Options() & kOpenStatic) return MgErr{kErrRunsNoMore};
        if (err == kErrNotInThisState) AddServerText(&request.errorText, kTextIsInUse, {PlaceOfVI(vi)});
        if (err != kErrNotExecutable) return err;
        AddServerText(&request.errorText, kTextPathNotOpened, {PlaceOfVI(vi)});
        if (const std::string whyNot = ExplainWhyVINotRunnable(vi); !whyNot.empty())
            request.errorText += "\n" + whyNot;
        return err;
    };
    if (!vi.GetExecState()) return fail(kErrNotExecutable);
    if (ref.GetFlags() & VIRef::kIsRefused) return kErrNoAccess;
    if (ref.GetFlags() & VIRef::kIsRestricted) return kErrRestricted;
    if (GetSetting("numStatusItemsToLog"))
        WriteStatusMessage("kVIMRunInstrument -- Running: %s", GetVIDisplayName(&vi).c_str());
    {
        RefTables& its = TheRefs();
        const RefLock lock(its.mutex);
        its.vis[ref.VI()].isRunByOne = true;
    }
    // The request under way waits for the calling program, and so for this run.
    if (request.options & kAskedFromInside)
        if (const MgErr err = NoteStart(ProgramOf(&vi), ProgramOf(request.program))) return err;
    const Held<VIRef> holder = &vi != ref.VI() ? Held<VIRef>(&ref) : VIRefs::HolderOf(vi);
    if (!waits && !closesRef && !holder) return fail(vi.Execution().Go());
    if (waits && !request.pending) return kErrBadArg;  // the caller would not hear of the end
    const auto run = Held<VIRun>::Adopt(new VIRun(ref, holder, closesRef));
    if (const MgErr err = run->Start(vi)) return fail(err);
    if (waits) ref.SetFlags(VIRef::kStartedRun);
    if (holder) holder->SetFlags(VIRef::kStartedRun);
    if (!waits && closesRef) {  // the VI may run longer than its caller, or than the connection of a client
        ref.SetFlags(VIRef::kClosesWithRun);
        DontCloseWithProgram(VIRefRelease, ref.refnum);
    }
    if (!waits) return kErrNone;
    run->AddRef();  // for the program that waits
    *request.pending = run.get();
    return kErrInProgress;
}

MgErr AbortVI(VIRef& ref, MethodRequest&) {
    const bool hasOwnMemory = ref.Options() & kOpenForCalls;
    if (!ref.TargetVI()->Execution().Abort()) return kErrNone;
    if (!hasOwnMemory && !ref.VI()->Execution().Abort()) return kErrNone;
    // Calls through the reference may just have ended: that is no error.
    ProxyCallerAsyncRef* const call = ref.CallOfCaller();
    const Held<AsyncCallPool> pool = VIRefs::PoolOf(ref);
    if (call) {
        call->UserCancel();
        AbortVIRefCall(ref);
    }
    if (pool) pool->AbortAll();
    return call || pool ? MgErr{kErrNone} : MgErr{kErrNotInThisState};
}

MgErr ControlExecution(VIRef& ref, MethodRequest& request) {
    enum Operation : int32_t { kMarkAsRunning = 1, kMarkAsIdle, kRunAgainAndAgain, kRunOnce, kPause, kContinue };
    VirtualInstrument& vi = *ref.VI()->GetMasterVI();
    const uint32_t state = vi.GetExecState();
    switch (MethodParameters(request).Number(1)) {
        case kMarkAsRunning:
            if (state & kVIRuns || !vi.GetFPHeap()) return kErrRunning;
            SetHierarchyRunning(vi);
            return kErrNone;
        case kMarkAsIdle:
            // A VI whose own code runs becomes idle when that ends.
            if (state & kVIRuns && !CodeRuns(vi)) SetHierarchyIdle(vi);
            return kErrNone;
        case kRunAgainAndAgain:
            vi.Execution().SetFreeRun(true);
            return kErrNone;
        case kRunOnce:
            vi.Execution().SetFreeRun(false);
            return kErrNone;
        case kPause:
        case kContinue: {
            const std::shared_ptr<VIDebugger> debugger = GetVIDebugger(&vi);
            if (!debugger) return kErrNotServed;
            if (MethodParameters(request).Number(1) == kPause)
                debugger->Pause();
            else
                debugger->Continue();
            return kErrNone;
        }
        default:
            return kErrNone;
    }
}

MgErr ReleaseWhenVIStops(VIRef& ref, MethodRequest& request) {
    const auto refnum = static_cast<uint32_t>(MethodParameters(request).Number(1));
    const Held<VIRef> other = ResolveVIRef(refnum);
    if (!other || !other->owner || !other->owner->IsLocal()) return kErrBadArg;
    DataSpace* const target = ref.Target();
    DataSpace* const top = target ? TopLevelDataSpace(target->Header()) : nullptr;
    VirtualInstrument* const runs = top ? top->Header()->vi : nullptr;
    constexpr uint32_t kAnyRun = kVIRuns | kVIIsReserved | kVIDataSpaceRuns;
    if (!runs || !(runs->GetExecState() & kAnyRun)) return kErrBadArg;
    return CloseVIRefWith(*runs, refnum) ? MgErr{kErrGeneric} : MgErr{kErrNone};
}

MgErr ClearProfile(VIRef& ref, MethodRequest&) {
    if (!ref.Target()) return kErrBadArg;
    ResetProfileCounters(ref.Target()->Header());
    return kErrNone;
}

MgErr GrowClonePool(VIRef& ref, MethodRequest& request) {
    const MethodParameters given(request);
    const Held<AsyncCallPool> pool = VIRefs::PoolOf(ref);
    if (!pool) return kErrBadArg;
    const MgErr err = pool->Grow(given.Number(2, -1));
    given.Give(1, pool->CountCallers());
    return err;
}
