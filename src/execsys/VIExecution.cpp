/*
 * Starts, aborts and ends the runs of a VI, and keeps its state, reservations and priority. Go
 * takes what a run needs with LocalGoRights, then starts the top-level element; EndRights gives
 * everything back if that fails. VIIsReserved and VIIsReservedClear count the reservations, and
 * the last to go makes a VI idle that doesn't run. UpdatePriority carries priorities from callers
 * down to callees.
 */
#include "execsys/VIExecution.h"

#include <algorithm>
#include <initializer_list>

#include "context/ExecBehaviors.h"
#include "context/QXContext.h"
#include "debugger/VIDebugger.h"
#include "execsys/CallerPriority.h"
#include "execsys/Clumps.h"
#include "execsys/DataSpace.h"
#include "execsys/ExecSystem.h"
#include "execsys/Parameters.h"
#include "execsys/Priorities.h"
#include "execsys/Reservations.h"
#include "execsys/Resets.h"
#include "mgcore/DebugStream.h"
#include "qxrt/Errors.h"
#include "vi/BadVI.h"
#include "vi/Notifications.h"
#include "vi/VI.h"
#include "vi/VIDisposal.h"
#include "vi/VISettings.h"

namespace {

// A set of states, with a bit for each.
constexpr uint32_t States(std::initializer_list<uint32_t> states) {
    uint32_t set = 0;
    for (const uint32_t state : states) set |= 1u << state;
    return set;
}
// The state must be below 32. States({0, 3}) is 9, and 9 >> 3 & 1 finds state 3 in it.
constexpr bool IsIn(uint32_t state, uint32_t set) {
    return set >> state & 1;
}
constexpr uint32_t kCannotRun = 0;
constexpr uint32_t kRunningStates =
    States({kVIRuns, kVIIsReserved | kVIRuns, kVIRunsTopLevel, kVIReservedRunning, kVIIsSuspended});
constexpr uint32_t kIdleStates = States({kVIIsIdle, kVIIsReserved | kVIIsIdle, kVIReservedRunning | kVIIsIdle});
// Besides the running states these are state 0, which a bad VI gets, and a plain reservation. A
// reserved VI that also has kVIIsIdle can still start.
constexpr uint32_t kCannotStart =
    kRunningStates | States({kCannotRun, kVIIsReserved, kVIDataSpaceRuns, kVIReservedRunning | kVIRuns});
constexpr uint32_t kCanAbort = States({kVIRuns, kVIIsReserved | kVIRuns, kVIReservedRunning | kVIRuns, kVIIsSuspended});

}  // namespace

bool VIExecutionInterface::DataSpaceRuns() const {
    return m_dataBlock && m_dataBlock->Header()->isBusy;
}
// With free run on, an idle VI counts as running, too.
bool VIExecutionInterface::IsRunning() const {
    const uint32_t state = GetExecState();
    return IsIn(state, kRunningStates) || DataSpaceRuns() || (m_freeRun && IsIn(state, kIdleStates));
}

// While reservations are counted, a reserved bit that is set can't be lost here, whatever state is
// asked for. To clear it, the count must reach 0 first, as in VIIsReservedClear.
void VIExecutionInterface::SetExecState(uint32_t state, bool notify) {
    const uint32_t old = m_state;
    if (old & kVIIsReserved && m_reservedCount) state |= kVIIsReserved;
    if (state == old) return;
    m_state = state;
    if (notify) BroadcastNotification(VINotificationEvent(kVIExecStateIsChanged, m_vi, old & 15, state & 15));
}

void VIExecutionInterface::SetVIIdle() {
    const uint32_t old = GetExecState();
    if (!old) DbgMsg(kDWarnInternal) << "SetVIIdle on a previously viBad VI";
    const bool isBad = IsVIBad(*m_vi, kAnyBadReason);  // the VI may have become bad during its run
    SetExecState(isBad ? m_state & ~15u : (m_state & ~uint32_t{kVIRuns}) | kVIIsIdle);
    BroadcastNotification(VINotificationEvent(kVIExecStateSetVIIdle, m_vi, old));
    SetFreeRun(false);
    m_endsWithCallers = false;
    if (const std::shared_ptr<VIDebugger> debugger = FindVIDebugger(m_vi)) debugger->RunHasEnded();
}

void VIExecutionInterface::SetFreeRun(bool on) {
    if (m_freeRun == on) return;
    m_freeRun = on;
    BroadcastNotification(VINotificationEvent(kVIExecStateIsFreeRun, m_vi, on));
}

// All checks come before the first change, so kErrNotInThisState tells Go that nothing was taken.
// After an error from StartThreadsFor the rights are held, and EndRights must give them back.
MgErr VIExecutionInterface::LocalGoRights() {
    const uint32_t state = GetExecState();
    DSHeader* const program = m_dataBlock ? m_dataBlock->Header() : nullptr;
    if (IsIn(state, kCannotStart) || !program || !program->isInitialised) {
        DbgMsg(kDWarn) << "LocalGoRights: " << GetVIDisplayName(m_vi).c_str()
                       << " can not be run. eState=" << DbgFmtHex("0x%08x", state);
        return kErrNotInThisState;
    }
    if (IsStandardLikeVI(m_vi->GetKind()) && !program->paramTable) {
        DbgMsg(kDWarn) << GetVIDisplayName(m_vi).c_str()
                       << " was trying to execute when it had not been compiled correctly";
        return kErrNotInThisState;
    }
    if (!CanReserveSubVIs(m_vi)) {
        DbgMsg(kDWarn) << GetVIDisplayName(m_vi).c_str() << " calls a VI that runs by itself";
        return kErrNotInThisState;
    }
    SetVIRunning();
    UpdateCallersReservability(*m_vi, true);
    if (program->paramTable) program->paramTable->site.flags = 0;
    // Sets program->priority, which chooses the threads below. It asks for threads itself but
    // drops the error; the call at the end reports it.
    UpdatePriority();
    ReserveUnreserveDS(m_dataBlock, true);
    ReserveUnreserveSubVIs(m_vi, true);
    return StartThreadsFor(program->priority, program->execSystem);
}

void VIExecutionInterface::EndRights() {
    ReserveUnreserveDS(m_dataBlock, false);
    SetVIIdle();
    ReserveUnreserveSubVIs(m_vi, false);
    UpdateCallersReservability(*m_vi, false);
    NotifyContext(ContextOfVI(m_vi), kVIHasEnded, m_vi);
}

MgErr VIExecutionInterface::Go() {
    if (TargetExecBehavior& machine = ExecBehaviorOf(*m_vi); !machine.RunsLocally()) return machine.RunVI(*m_vi, false);
    MgErr err = LocalGoRights();
    // Nothing was taken, so EndRights must not run: it would release reservations that this call
    // never made.
    if (err == kErrNotInThisState) return err;
    DSHeader* const program = m_dataBlock->Header();
    if (!err) err = static_cast<MgErr>(StartTopLevelElement(program, program->priority, true));
    if (err) EndRights();
    return err;
}

MgErr VIExecutionInterface::Abort() {
    if (TargetExecBehavior& machine = ExecBehaviorOf(*m_vi); !machine.RunsLocally())
        return machine.AbortVI(*m_vi, false);
    if (!IsIn(GetExecState(), kCanAbort) || !m_dataBlock) return kErrNotInThisState;
    SetFreeRun(false);
    AbortRun(m_dataBlock->Header());
    return kErrNone;
}

// With reservations left, the run goes on until VIIsReservedClear has cleared the last one.
void VIExecutionInterface::EndWithCallers() {
    m_endsWithCallers = m_reservedCount;
    if (!m_endsWithCallers) Abort();
}

// Stays at 0 when there are more releases than reservations.
void VIExecutionInterface::IncDecReservedCount(int32_t delta) {
    m_reservedCount = std::max(0, m_reservedCount + delta);
}

// With running false it counts one more reservation; with true it only adjusts the state. Both
// send kVIExecStateReserved instead of kVIExecStateIsChanged, but a subroutine that runs sends
// nothing.
void VIExecutionInterface::VIIsReserved(bool running) {
    const uint32_t old = m_state;
    const bool isReentrant = m_vi->IsClone() || m_vi->IsReentrant();
    if (running) {
        if (m_vi->flags & viSubroutine) {
            if (!DataSpaceRuns()) SetExecState(m_state & ~uint32_t{kVIDataSpaceRuns}, false);
            return;
        }
        uint32_t state = GetExecState() == kVIRunsTopLevel && !isReentrant ? uint32_t{kVIReservedRunning} : m_state;
        if (!DataSpaceRuns()) state &= ~uint32_t{kVIDataSpaceRuns};
        SetExecState(state, false);
    } else {
        uint32_t state = m_state | kVIIsReserved;
        // A VI that runs at top level keeps its state, and only the count rises. Otherwise one
        // that isn't reentrant loses kVIIsIdle, which puts it into kCannotStart; a reentrant one
        // keeps the bit and can still be started.
        if ((GetExecState() & ~uint32_t{kVIDataSpaceRuns}) == kVIRunsTopLevel)
            state = m_state;
        else if (!isReentrant)
            state &= ~uint32_t{kVIIsIdle};
        IncDecReservedCount(1);
        SetExecState(state, false);
    }
    BroadcastNotification(VINotificationEvent(kVIExecStateReserved, m_vi, old & 15, running));
}

void VIExecutionInterface::VIIsReservedClear() {
    IncDecReservedCount(-1);
    if (!m_reservedCount) {
        // A VI that still runs only loses its reservation; its own end makes it idle.
        if (!(m_state & kVIRuns)) SetVIIdle();
        SetExecState(m_state & ~uint32_t{kVIIsReserved | kVIDataSpaceRuns}, false);
    }
    BroadcastNotification(VINotificationEvent(kVIExecStateClearReserved, m_vi, GetExecState()));
    if (!m_reservedCount) NotifyContext(ContextOfVI(m_vi), kVIHasEnded, m_vi);
    // SetVIIdle above clears m_endsWithCallers, so the flag is left only for a VI that still runs
    // without callers.
    if (!m_reservedCount && m_endsWithCallers) EndRunForNobodyLater(*m_vi);
}

bool VIExecutionInterface::IsSubVINotReservable() const {
    return bool(m_vi->flags & viNotReservable);
}
void VIExecutionInterface::SetSubVINotReservable(bool on) {
    m_vi->flags = on ? m_vi->flags | viNotReservable : m_vi->flags & ~viNotReservable;
}

// Each walk has its own number, by which a recursive program is known when the walk comes back to
// it.
void VIExecutionInterface::UpdatePriority() {
    static uint32_t pass;
    UpdatePriority(++pass);
}
void VIExecutionInterface::UpdatePriority(uint32_t pass) {
    if (m_priorityPass == pass || !m_dataBlock) return;
    DSHeader* const program = m_dataBlock->Header();
    uint8_t priority = program->basePriority;
    // The highest of the base priority and the callers' priorities wins: base 1 with callers at 2
    // and 3 gives 3, if all are below kSubroutinePriority. Subroutine priority is neither changed
    // nor handed on.
    if (priority < kSubroutinePriority) {
        for (const VirtualInstrument* const caller : m_vi->Settings().callers.All())
            if (const DataSpace* const space = caller->Execution().DataBlock())
                if (const uint8_t other = space->Header()->priority; other < kSubroutinePriority)
                    priority = std::max(priority, other);
    }
    const uint8_t before = program->priority;
    for (DSHeader* one = program; one; one = one->nextParallel)
        if (one == program || one->poolOfClone) SetPriority(one, priority);  // other clones have only one caller
    StartThreadsFor(priority, program->execSystem);
    if (priority == before) return;  // the callees have the right priority, too
    m_priorityPass = pass;           // they may call this program
    for (VirtualInstrument* const callee : m_vi->Settings().callees.All()) {
        const DataSpace* const its = callee->Execution().DataBlock();
        const uint8_t now = its ? its->Header()->priority.load() : uint8_t{0};
        // Skips callees that this change can't affect. Raised from 1 to 3, a callee at 2 is
        // visited, one at 3 isn't. Lowered from 3 to 1, a callee at 3 may have had it from here
        // and is visited; one at 4 has it from elsewhere.
        const bool hasMoreUrgent = priority > before ? now >= priority : now > before;
        if (!hasMoreUrgent) callee->Execution().UpdatePriority(pass);
    }
    m_priorityPass = 0;  // another caller may get its new priority later
}

// Mostly the caller makes no difference. Then the other callers, of which there may be thousands, aren't looked at.
void FollowCallerPriority(VirtualInstrument& callee, const VirtualInstrument& caller, bool isGone) {
    const DataSpace *const own = callee.Execution().DataBlock(), *const other = caller.Execution().DataBlock();
    if (!own || !other) return;
    const DSHeader& program = *own->Header();
    const uint8_t priority = other->Header()->priority, now = program.priority;
    // A new caller matters only above the present priority. One that is gone matters only if it
    // may have set that priority: with base 1 and now 2, losing a caller at 2 does, losing one at
    // 1 doesn't. The list of callers must be up to date already, since UpdatePriority reads it.
    const bool matters = isGone ? priority >= now && now != program.basePriority : priority > now;
    if (priority < kSubroutinePriority && matters) callee.Execution().UpdatePriority();
}
