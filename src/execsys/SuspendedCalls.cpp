/*
 * Stops a program in the middle of a call and lets it go on from the UI thread. SuspendCall notes
 * where the code is to go on and posts CallIsSuspended, which marks the program as suspended
 * unless the caller's abort came first. Retry and Resume both go through ContinueCall, which has
 * the program's code prepare its entry, clears the mark and queues the entry. A retry sets
 * suspendsCall, so that the program comes back to the suspended state after its run.
 */
#include "execsys/SuspendedCalls.h"

#include "execsys/Above.h"
#include "execsys/CodeProcs.h"
#include "execsys/DataSpace.h"
#include "execsys/Resets.h"
#include "mgcore/DebugStream.h"
#include "mgcore/ThMutex.h"
#include "qxrt/Errors.h"
#include "vi/VI.h"
#include "windows/EventQueue.h"

namespace {

enum CodeInfoWord : uint32_t { kReturnState = 49, kRunState = 50 };  // where the code goes on

// Called when the entry stands still. An abort may have come meanwhile: that of the caller ends the call, that of a run
// by hand only the run.
void CallIsSuspended(uint64_t header, uint64_t, uint64_t, uint64_t) {
    auto* const program = reinterpret_cast<DSHeader*>(header);
    VIExecutionInterface& execution = program->vi->Execution();
    QE& entry = program->entryQE;
    ClearResetMarks(program);
    {
        const ThMutexScope lock(program->entryMutex);
        // Without a pending abort the program stands still. With one, it does so only if
        // abortedFromOutside is set; the abort is then used up below, so that it doesn't hit the
        // next run.
        IsSuspended(program) = !entry.rAction || program->abortedFromOutside;
        if (IsSuspended(program)) {
            program->callCount++;
            entry.rAction = 0;
            entry.callState = kNotCalling;
        } else {
            entry.callState = kWaitsForCloneRun;  // the abort lets the entry go on
        }
    }
    if (IsSuspended(program))
        execution.SetExecState(kVIRunsTopLevel);
    else
        execution.SetExecState(kVIReservedRunning);
}

// Only sets the state at which the entry will resume, and leaves queuing to the caller. A zero
// word means that the code has no such state.
QE* GoOnAt(DSHeader* program, CodeInfoWord state) {
    const uint32_t* const info = GetDSCodeInfo(program);
    if (!info || !info[state]) return nullptr;
    program->entryQE.resumeState = info[state];
    return &program->entryQE;
}

}  // namespace

bool SuspendCall(DSHeader* program) {
    // The resume state must be set before the event is posted, as the UI thread may handle that at
    // once.
    if (!GoOnAt(program, kReturnState)) return false;
    return !PostUserProcEvent(CallIsSuspended, reinterpret_cast<uintptr_t>(program), 0, 0, 0);
}

QE* PrepareRetry(DSHeader* program) {
    // The typed values are taken first: if that fails, nothing about the entry has changed yet.
    if (UsePanelValues(program)) return nullptr;
    program->suspendsCall = 1;  // suspends the call again when the run has ended
    return GoOnAt(program, kRunState);
}
QE* PrepareResume(DSHeader* program) {
    if (TakeTypedResults(program)) return nullptr;
    return GoOnAt(program, kReturnState);
}

static MgErr ContinueCall(VirtualInstrument& vi, bool runsAgain) {
    DataSpace* const space = vi.Execution().DataBlock();
    DSHeader* const program = space ? space->Header() : nullptr;
    if (!program || !IsSuspended(program)) return kErrNotInThisState;
    using Prepare = QE*(DSHeader*);
    Prepare* const prepare =
        CodeOperationOf<Prepare>(program, static_cast<CodeOperation>(runsAgain ? kRetryCall : kResumeCall));
    // Runs while the program still counts as suspended, so that a failure leaves it in that state
    // and the user can try again.
    QE* const entry = prepare ? prepare(program) : nullptr;
    if (!entry) {
        DbgMsg(kDWarn) << (runsAgain ? "CodeRetryMsg returned NULL" : "CodeResumeMsg returned NULL");
        return kErrNoMemory;
    }
    {
        // The mark and the call state change under the mutex that CallIsSuspended takes, so others
        // who hold it see both or neither.
        const ThMutexScope lock(program->entryMutex);
        IsSuspended(program) = 0;
        entry->callState = kEntryRunning;
    }
    vi.Execution().SetExecState(runsAgain ? kVIIsSuspended : kVIReservedRunning);
    // Comes last, since the entry may run on another thread as soon as it is queued.
    EnQRunQ(entry);
    return kErrNone;
}
MgErr Retry(VirtualInstrument& vi) {
    return ContinueCall(vi, true);
}
MgErr Resume(VirtualInstrument& vi) {
    return ContinueCall(vi, false);
}

bool IsSuspendOnCall(const VirtualInstrument& vi) {
    return bool(vi.flags & viSuspendOnCall);
}
void SetSuspendOnCall(VirtualInstrument& vi, bool on) {
    // Compared before the flags change, as afterwards both would be equal.
    const bool isNew = on != IsSuspendOnCall(vi);
    vi.flags = on ? vi.flags | viSuspendOnCall : vi.flags & ~viSuspendOnCall;
    if (DataSpace* const space = vi.Execution().DataBlock()) ApplyVIOptions(space->Header());
    for (VirtualInstrument* clone = vi.HasClones() ? vi.NextClone() : nullptr; clone; clone = clone->NextClone())
        SetSuspendOnCall(*clone, on);
    if (isNew) TellOfSuspendOnCall(vi);
}
