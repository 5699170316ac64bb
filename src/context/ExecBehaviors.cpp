/*
 * Carries out the commands to run, stop, pause and continue a VI, through a behavior that depends
 * on its context. ExecBehaviorOf picks the context's own behavior, or else one default that
 * contexts share. DefaultExecBehavior checks the VI's state and then calls Start, Resume, Retry or
 * Reset; the behavior for a virtual target replaces some of these steps and refuses to run.
 * SetTargetExecBehavior exchanges a context's behavior, after programs still in use have been
 * reset or their reset has been posted.
 */
#include "context/ExecBehaviors.h"

#include <map>

#include "QXManager/Above.h"
#include "context/Above.h"
#include "context/QXContext.h"
#include "debugger/VIDebugger.h"
#include "execsys/CleanupProcs.h"
#include "execsys/DataSpace.h"
#include "execsys/NestedRuns.h"
#include "execsys/ProxyCaller.h"
#include "execsys/SuspendedCalls.h"
#include "mgcore/DebugStream.h"
#include "mgcore/QXExcept.h"
#include "mgcore/ResourceManager.h"
#include "mgcore/ThMutex.h"
#include "mgcore/Time.h"
#include "qxrt/Errors.h"
#include "vi/Above.h"
#include "vi/VI.h"
#include "vi/VIDisposal.h"
#include "vi/VISet.h"
#include "windows/MainLoop.h"
#include "windows/PostWork.h"

namespace {

constexpr int32_t kTargetTexts = 6001;

// One bit for each state: Bits({1, 5, 13}) is 2 + 32 + 8192, or 0x2022. States must be below 32.
constexpr uint32_t Bits(std::initializer_list<uint32_t> states) {
    uint32_t bits = 0;
    for (const uint32_t state : states) bits |= 1u << state;
    return bits;
}
bool IsIn(const VirtualInstrument& vi, uint32_t states) {
    // The shift comes before the &: for state 5, 0x2022 >> 5 is 0x101, whose lowest bit is 1, so
    // the state is in the set.
    return states >> vi.GetExecState() & 1;
}
constexpr uint32_t kRunning = Bits({2, 6, 14}), kStartable = Bits({1, 5, 13});

// Hands err back, so that a caller can log and return in one statement.
MgErr Refuse(const VirtualInstrument& vi, const char* why, MgErr err) {
    DbgMsg(kDPrintf) << "DoRunCommand: " << DbgStringVI(&vi).c_str() << why << DbgFmtHex("0x%08x", vi.GetExecState());
    return err;
}

// Finds the top-level program among the callers of a VI. A VI that was run by hand counts as one.
DSHeader* TopOfCallers(VirtualInstrument& vi) {
    // If A calls B and B calls C, the way from C leads over the owner of its caller to B, then to
    // A, whose caller is its own topQE, and A is the answer. Null means that the VI has no data or
    // that the chain ends without a caller.
    const DataSpace* const space = vi.Execution().DataBlock();
    for (DSHeader* program = space ? space->Header() : nullptr; program;) {
        const QE* caller;
        {
            // Held only while caller is read, so this walk doesn't hold the locks of two programs
            // at once.
            const ThMutexScope lock(program->entryMutex);
            caller = program->caller;
        }
        if (!caller) return nullptr;
        const bool isTop = caller == &program->topQE || caller == &program->auxQE;
        if (isTop || program->vi->GetExecState() == kVIIsSuspended) return program;
        program = caller->owner;
    }
    return nullptr;
}

}  // namespace

MgErr DefaultExecBehavior::Init(QXContext* owner, uint32_t) {
    m_owner = owner;
    return kErrNone;
}
MgErr DefaultExecBehavior::Uninit() {
    return kErrNone;
}
// On this machine there is nothing to transfer, so this and DownloadApp simply succeed.
bool DefaultExecBehavior::CanDownloadApp(VirtualInstrument&, std::string*) {
    return true;
}
MgErr DefaultExecBehavior::DownloadApp(VirtualInstrument&) {
    return kErrNone;
}

// Goes from busy states to unsuitable ones: a busy VI gives kErrNotInThisState, one from a clone
// pool kErrVIKind unless it already runs at top level, and state 0 kErrNotExecutable. State 0
// isn't in the first set, so it gets as far as the last line.
MgErr DefaultExecBehavior::CheckRunCommand(VirtualInstrument& vi) {
    if (IsIn(vi, Bits({2, 4, 6, 8, 14, 15}))) return Refuse(vi, " can not be run. eState=", kErrNotInThisState);
    if (vi.GetInstrState() & viShowsOtherValues) return kErrNotInThisState;
    const DataSpace* const space = vi.Execution().DataBlock();
    const bool isPooled = space && space->Header()->sharesInvariant && vi.GetMasterVI()->flags & viUsesClonePool;
    if (isPooled && vi.GetExecState() != kVIRunsTopLevel) return kErrVIKind;
    return vi.GetExecState() ? kErrNone : MgErr{kErrNotExecutable};
}

MgErr DefaultExecBehavior::RunVI(VirtualInstrument& vi, bool opensPanel) {
    if (const MgErr err = CheckRunCommand(vi)) return err;
    if (vi.GetExecState() == kVIRunsTopLevel) return Retry(vi);
    // Catches states that CheckRunCommand lets through but from which no run can start.
    if (!IsIn(vi, kStartable)) return Refuse(vi, " unknown eState=", kErrNotInThisState);
    if (!IsStandardLikeVI(vi.GetKind())) return kErrVIKind;
    // Only after all the refusals, so a refused command opens no panel.
    if (opensPanel) ShowPanelOf(vi);
    return Start(vi);
}

// Works as a switch. A running VI keeps running and only its free-run flag is toggled; a startable
// one is started with the flag set; in other states the flag is cleared, and a suspended VI is
// reset. State 0 and a reserved VI are left alone without an error.
MgErr DefaultExecBehavior::RunVIContinuously(VirtualInstrument& vi) {
    VIExecutionInterface& execution = vi.Execution();
    if (!vi.GetExecState() || vi.GetExecState() == kVIIsReserved) return kErrNone;
    if (IsIn(vi, kRunning)) {
        execution.SetFreeRun(!execution.GetFreeRun());
        return kErrNone;
    }
    if (IsIn(vi, kStartable)) {
        if (const MgErr err = CheckRunCommand(vi)) return err;
        // Set before the start, so that the first run already finds it, and taken back if the
        // start fails.
        execution.SetFreeRun(true);
        const MgErr err = Start(vi);
        if (err) execution.SetFreeRun(false);
        return err;
    }
    execution.SetFreeRun(false);
    return vi.GetExecState() == kVIIsSuspended    ? ResetChecked(vi, false)
           : vi.GetExecState() == kVIRunsTopLevel ? Resume(vi)
                                                  : MgErr{kErrNone};
}

// Stops the whole program: for a VI called by others, the one at the top of its callers is reset.
// If no top is found, the VI itself is. A program called from outside is ended through its
// proxyCaller instead.
MgErr DefaultExecBehavior::AbortVI(VirtualInstrument& vi, bool waits) {
    DSHeader* const top = TopOfCallers(vi);
    if (!top || top->viKind != kPxCallerVI) return ResetChecked(top ? *top->vi : vi, waits);
    // The name is needed after the call from outside has ended, and the VI may end with it.
    const std::string name = GetVIDisplayName(&vi);
    // Asked before Abort, because top may be gone afterwards. A VI that needs the UI thread can't
    // end while that thread waits here, so then there is no waiting.
    const bool endsLater = WaitsOnUIThread(*top->vi);
    top->proxyCaller->Abort();
    if (waits && !endsLater) WaitForVIReset(name);
    return kErrNone;
}
// Also a switch: a VI that stands still goes on, another one pauses.
MgErr DefaultExecBehavior::PauseVI(VirtualInstrument& vi) {
    const std::shared_ptr<VIDebugger> debugger = GetVIDebugger(&vi);
    if (!debugger) return kErrNotSupported;
    if (debugger->StandsStill())
        debugger->Continue();
    else
        debugger->Pause();
    return kErrNone;
}
MgErr DefaultExecBehavior::ContinueVI(VirtualInstrument& vi) {
    const std::shared_ptr<VIDebugger> debugger = GetVIDebugger(&vi);
    if (!debugger) return kErrNotSupported;
    // Unlike PauseVI, this leaves a VI that isn't standing still as it is, and reports success.
    if (debugger->StandsStill()) debugger->Continue();
    return kErrNone;
}

MgErr DefaultExecBehavior::Start(VirtualInstrument& vi) {
    return vi.Execution().Go();
}
MgErr DefaultExecBehavior::Resume(VirtualInstrument& vi) {
    // Without the :: this would find the method itself and call it without end. The same holds for
    // Retry below.
    return ::Resume(vi);
}
MgErr DefaultExecBehavior::Retry(VirtualInstrument& vi) {
    return ::Retry(vi);
}

// Protects Reset from VIs that neither run nor are suspended.
MgErr DefaultExecBehavior::ResetChecked(VirtualInstrument& vi, bool waits) {
    if (!IsIn(vi, kRunning | Bits({kVIIsSuspended}))) return kErrNotInThisState;
    Reset(vi, waits);
    return kErrNone;
}

void DefaultExecBehavior::Reset(VirtualInstrument& vi, bool waits) {
    const std::string name = GetVIDisplayName(&vi);  // read before the run ends, since the VI may end with it
    vi.Execution().Abort();
    if (WaitsOnUIThread(*vi.GetMasterVI())) return;  // the VI waits for this thread, and ends later
    if (waits) WaitForVIReset(name);
}

// Texts for the user: the machine is unknown, or off line.
static void TellOf(int32_t text) {
    OneButtonAlertStd(GetAppIndString(kTargetTexts, text), "", "");
}
MgErr VirtualTargetExecBehavior::DownloadApp(VirtualInstrument&) {
    TellOf(1);
    return kErrBadArg;
}
MgErr VirtualTargetExecBehavior::CheckRunCommand(VirtualInstrument& vi) {
    // The usual check comes first, so a VI that couldn't run here either gets that reason. The
    // others end with kErrNotConnected, which stops RunVI before it opens a panel.
    if (const MgErr err = DefaultExecBehavior::CheckRunCommand(vi)) return err;
    DbgMsg(kDPrintf) << DbgStringVI(&vi).c_str() << " vi is asked to run on Virtual Target";
    return kErrNotConnected;
}
MgErr VirtualTargetExecBehavior::Start(VirtualInstrument&) {
    TellOf(2);
    return kErrNotConnected;
}
void VirtualTargetExecBehavior::Reset(VirtualInstrument& vi, bool) {
    // No run is aborted or waited for; only the state kept here is brought to an end.
    EndRunElsewhere(vi);
}

void EndRunElsewhere(VirtualInstrument& vi) {
    if (DataSpace* const space = vi.Execution().DataBlock()) {
        CallResetCleanupProcs(space);
        CallCleanupProcs(space);
    }
    // The cleanup procedures may have ended the VI, so it is checked again before it is touched.
    if (IsValidVI(&vi)) vi.Execution().SetVIIdle();
}

// The behaviors of contexts that don't use the default one.
static std::map<uint64_t, std::shared_ptr<TargetExecBehavior>>& Behaviors() {
    // No lock guards the map, so its users must not run at the same time. The shared pointers let
    // a behavior outlive its entry while one of its methods still runs.
    static auto& behaviors = *new std::map<uint64_t, std::shared_ptr<TargetExecBehavior>>;
    return behaviors;
}
// The reference to a context's own behavior holds only until SetTargetExecBehavior removes it, so
// it shouldn't be kept.
TargetExecBehavior& ExecBehaviorOf(const VirtualInstrument& vi) {
    static DefaultExecBehavior ofThisMachine;
    const auto own = Behaviors().find(ContextOfVI(&vi));
    return own == Behaviors().end() ? ofThisMachine : *own->second;
}
void ResetTestSet(uint64_t context) {
    if (LoopNesting() > 1) DbgMsg(kDWarnInternal) << "Resetting the entire TestSet is only safe in RootLoop";
    // The first pass resets and ignores refusals; the second logs the VIs that are still in use
    // after it.
    for (TestSetIterator all(context); VirtualInstrument* const vi = all.Next();)
        if (IsVIInUse(*vi)) ExecBehaviorOf(*vi).ResetChecked(*vi, true);
    for (TestSetIterator all(context); const VirtualInstrument* const vi = all.Next();)
        if (IsVIInUse(*vi))
            DbgMsg(kDPrintf) << DbgStringVI(vi).c_str() << "'s state =" << vi->GetExecState() << " is in invalid state";
}

MgErr SetTargetExecBehavior(QXContext& context, std::unique_ptr<TargetExecBehavior> behavior, uint32_t flags) {
    const uint64_t number = context.GetNumber();
    const auto old = Behaviors().find(number);
    if (old == Behaviors().end() && !behavior) return kErrNone;
    MgErr answer = kErrNone;
    bool isBusy = false;
    // Stops at the first VI in use.
    for (TestSetIterator all(number); const VirtualInstrument* const vi = isBusy ? nullptr : all.Next();)
        isBusy = IsVIInUse(*vi);
    if (isBusy && !context.IsClosing()) {
        const bool isNested = LoopNesting() > 1;
        if (!isNested)
            ResetTestSet(number);
        else
            answer = PostWork([number] { ResetTestSet(number); }, LoopKind::kRoot);
        if (isNested && !answer) answer = kErrInProgress;
    }
    // Looked up again, since the reset above may have changed the map and left old invalid.
    if (const auto before = Behaviors().find(number); before != Behaviors().end()) {
        const std::shared_ptr<TargetExecBehavior> gone = std::move(before->second);
        // The entry goes before Uninit is called, so code that runs during Uninit no longer finds
        // the old behavior; gone keeps the object alive until then.
        Behaviors().erase(before);
        TryMgErr([&] { return gone->Uninit(); });
    }
    if (!behavior) return answer;
    if (QXContext::Find(number) != &context) return kErrNoContext;  // ending the old programs has closed the context
    // Sets the new behavior before it connects to its machine: programs that are started meanwhile must not run on this
    // one.
    const std::shared_ptr<TargetExecBehavior> made = std::move(behavior);
    Behaviors()[number] = made;
    const MgErr err = TryMgErr([&] { return made->Init(&context, flags); });
    // kErrInProgress means that connecting goes on, so the behavior stays and the caller gets that
    // code.
    const bool hasFailed = err && err != kErrInProgress;
    // Init may have let other code run, so the entry is compared with made. If another behavior
    // stands there now, it is left in place and only made is ended.
    const auto present = Behaviors().find(number);
    const bool isPresent = present != Behaviors().end() && present->second == made;
    if (isPresent && !hasFailed) return err;
    if (isPresent) Behaviors().erase(present);
    TryMgErr([&] { return made->Uninit(); });
    return hasFailed ? err : MgErr{kErrCancelled};  // another behavior was set meanwhile, or the context was closed
}
