/*
 * Counts reservations along the calls of VIs, and keeps the marks of callers whose callees can't
 * be reserved. A reservation or release is one VIReservation pass: it stamps its number on the VIs
 * and data spaces that it reaches, so recursion ends and shared callees count once. VisitDS
 * follows the calls of a program and goes over to VisitVI for clones; deferred procedures run when
 * the pass is destroyed. The marks travel the other way, from a changed VI to its callers.
 */
#include "execsys/Reservations.h"

#include <algorithm>
#include <new>
#include <utility>
#include <vector>

#include "context/ContextIds.h"
#include "execsys/ClonePool.h"
#include "execsys/CodeProcs.h"
#include "execsys/DataSpace.h"
#include "execsys/Debuggee.h"
#include "execsys/ExecSystem.h"
#include "execsys/SubVICalls.h"
#include "linker/VILinkObj.h"
#include "linker/VILinkRefs.h"
#include "mgcore/DebugStream.h"
#include "tdcore/TDFunction.h"
#include "vi/BadVI.h"
#include "vi/VI.h"
#include "vi/VISettings.h"
#include "vi/VIState.h"

// A walk that visits each VI and each data space once, however many ways lead there.
class VIReservation {
public:
    VIReservation(bool reserve, bool onlyClones) : m_reserve(reserve), m_onlyClones(onlyClones), m_outer(gCurrent) {
        static uint32_t lastPass;
        // Skips 0 when the counter wraps round, so that no pass has the number 0.
        if (!++lastPass) ++lastPass;
        m_pass = lastPass;
        gCurrent = this;
    }
    ~VIReservation() {
        gCurrent = m_outer;
        // The outer pass is current again by now, so a procedure can't add to the list that is
        // being walked here. A reservation that it makes is a new pass with its own number.
        for (const auto& [procedure, argument] : m_deferred) procedure(argument);
    }
    VIReservation(const VIReservation&) = delete;
    VIReservation& operator=(const VIReservation&) = delete;

    void VisitVI(VirtualInstrument* vi) {
        VIExecutionInterface& execution = vi->Execution();
        // The stamp is set before the callees are visited; a VI that leads back to itself stops
        // here.
        if (std::exchange(execution.m_reservationPass, m_pass) == m_pass) return;
        if (!m_reserve)
            execution.VIIsReservedClear();
        else if (execution.ReservedCount())
            execution.IncDecReservedCount(1);
        else
            execution.VIIsReserved(false);
        VisitCallees(vi);
    }
    void VisitCallees(VirtualInstrument* vi) {
        for (VirtualInstrument* const callee : vi->Settings().callees.All())
            if (!m_onlyClones || callee->IsClone()) VisitVI(callee);
    }

    // Counts nothing, but leaves the same stamps as VisitVI, so it needs a pass of its own: a
    // later visit in the same pass would skip these VIs. A callee with the stamp may answer true,
    // because a false found elsewhere ends the whole walk anyway.
    bool CanVisitCallees(VirtualInstrument* vi) {
        const auto& callees = vi->Settings().callees.All();
        return std::all_of(callees.begin(), callees.end(), [this](VirtualInstrument* callee) {
            VIExecutionInterface& execution = callee->Execution();
            if (std::exchange(execution.m_reservationPass, m_pass) == m_pass) return true;
            const bool runsAlone = execution.GetExecState() & kVIRuns && !callee->IsReentrant();
            return !runsAlone && CanVisitCallees(callee);
        });
    }

    void VisitDS(DataSpace* dataSpace) {
        DSHeader* const program = dataSpace ? dataSpace->Header() : nullptr;
        if (!program || !program->vi) return;
        VirtualInstrument* const vi = program->vi;
        const bool isProxy = vi->GetKind() == kPxCallerVI;
        if (!IsStandardLikeVI(vi->GetKind()) && !isProxy && vi->GetKind() != kUnsupportedVI) return;
        // Two calls that lead to the same data space in one pass count once. Two passes count it
        // twice, and it then takes two releases to free it.
        if (std::exchange(program->passMarker, static_cast<int32_t>(m_pass)) == static_cast<int32_t>(m_pass)) return;
        if (CountDS(program)) FirstOrLast(program);
        if (isProxy) {
            VisitDS(program->calleeOfProxy);
            return;
        }
        // The VI stays reserved between two turns of a continuous run.
        if (vi->IsClone() && !program->topQE.restart) VisitVI(vi);
        for (const SubVICall& call : SubVICallsOf(program)) {
            if (!call.dataSpace)
                DbgMsg(m_onlyClones ? kDWarnInternal : kDPrintf) << "subVIDSPatchPtr->ds is NULL";
            else if (!m_onlyClones || call.dataSpace->Header()->vi->IsClone())
                VisitDS(call.dataSpace);
        }
        if (m_onlyClones) return;
        for (VirtualInstrument* const callee :
             vi->Settings().callees.All())  // methods are chosen by the values of the call
            if (FunctionFirstDynamicInput(callee->Settings().interfaceType) != 0xFFFF)
                VisitDS(callee->Execution().DataBlock());
    }

    void Defer(void (*procedure)(void*), void* argument) { m_deferred.emplace_back(procedure, argument); }

    static VIReservation* gCurrent;

private:
    // Counts a reservation. True for the first one of a data space, and for the end of the last one.
    bool CountDS(DSHeader* program) {
        // True only when the count was 0. Two reservations take it from 0 to 2 and answer true,
        // false; the two releases answer false, true.
        if (m_reserve) return !program->reservationCount++;
        // A release too many leaves the count alone. At -1 the next reservation would not be taken
        // for the first, and FirstOrLast would be left out.
        if (program->reservationCount < 1) {
            DbgMsg(kDWarnInternal) << "unexpected val in ReserveUnreserveDS_Internal, val:" << program->reservationCount
                                   << ", in " << GetVIDisplayName(program->vi).c_str();
            return false;
        }
        return !--program->reservationCount;
    }
    void FirstOrLast(DSHeader* program) {
        if (const auto clear = CodeOperationOf<void(DSHeader*)>(program, kForgetPanelInput);
            clear && !(program->vi->flags & viCodeReleased))
            clear(program);
        Debuggee::DisposeUnusedNodes(program);
        if (m_reserve && program->paramTable) program->searchKey = ContextSearchKey(ContextOfVI(program->vi));
        if (m_reserve) StartThreadsFor(program->priority, program->execSystem);  // calls may be queued there
        const VIFlags flags = program->vi->flags;
        // The clones of a pool come here too, through ReservePool, and must stop before the part
        // that deals with pools.
        if (program->vi->IsClone()) return;
        // Put off until the pass has ended, since each clone of the pool gets a pass of its own. A
        // clone that two of them call is thus counted once for each, both when reserving and when
        // releasing.
        if (program->clonePool)
            Defer(m_reserve ? ReservePool : UnreservePool, program->clonePool);
        else if (m_reserve && flags & viUsesClonePool && flags & viReentrant)
            // The pool's clones are reserved later; without a pool the calls take turns.
            AllocateClonePool(program->dataSpace);
    }
    static void ReservePool(void* pool) {
        for (DataSpace* const clone : static_cast<ClonePool*>(pool)->Clones()) ReserveUnreserveCloneDS(clone, true);
    }
    static void UnreservePool(void* pool) {
        for (DataSpace* const clone : static_cast<ClonePool*>(pool)->Clones()) ReserveUnreserveCloneDS(clone, false);
    }

    const bool m_reserve, m_onlyClones;
    uint32_t m_pass;
    VIReservation* const m_outer;
    std::vector<std::pair<void (*)(void*), void*>> m_deferred;
};
VIReservation* VIReservation::gCurrent;

void ReserveUnreserveVI(VirtualInstrument* vi, bool reserve) {
    // The pass is a temporary that ends with this statement, so the deferred procedures have run
    // when the function returns.
    VIReservation(reserve, false).VisitVI(vi);
}
void ReserveUnreserveSubVIs(VirtualInstrument* vi, bool reserve) {
    VIReservation pass(reserve, false);
    pass.VisitCallees(vi);
    // The master is visited in the same pass, so callees that were reached through the clone
    // aren't counted again through it.
    if (vi->IsClone()) pass.VisitVI(vi->GetMasterVI());
}
void ReserveUnreserveDS(DataSpace* dataSpace, bool reserve) {
    VIReservation(reserve, false).VisitDS(dataSpace);
}
void ReserveUnreserveCloneDS(DataSpace* dataSpace, bool reserve) {
    VIReservation(reserve, true).VisitDS(dataSpace);
}

bool CanReserveSubVIs(VirtualInstrument* vi) {
    return VIReservation(true, false).CanVisitCallees(vi);
}

static bool gIsReservabilityChanging;
bool IsReservabilityChanging() {
    return gIsReservabilityChanging;
}
static void SetNotReservable(VirtualInstrument& caller, bool on) {
    VIExecutionInterface& execution = caller.Execution();
    // An unchanged mark ends the matter, also when the callers of callers lead back to this one.
    if (execution.IsSubVINotReservable() == on) return;
    const bool outer = std::exchange(gIsReservabilityChanging, true);  // the callers of this caller may follow
    execution.SetSubVINotReservable(on);
    if (caller.linkObj) caller.linkObj->TestBroken();
    // Nothing else depends on the caller's state.
    else if (const uint32_t state = caller.GetExecState(); !state || state == kVIIsIdle)
        execution.SetExecState(IsVIBad(caller, kAnyBadReason) ? 0 : uint32_t{kVIIsIdle});
    // Goes back to the old value, not to false: a nested change must not clear the flag while the
    // outer one is still at work.
    gIsReservabilityChanging = outer;
}

static bool HasCloneOf(const VirtualInstrument& caller, const VirtualInstrument& clone) {
    const DataSpace* const space = caller.Execution().DataBlock();
    const SubVICalls calls = space ? SubVICallsOf(space->Header()) : SubVICalls{};
    return std::any_of(calls.begin(), calls.end(), [&clone](const SubVICall& call) {
        return call.dataSpace && call.dataSpace->Header()->vi == &clone;
    });
}
// True for a reference that is part of the program, and through which the program calls a VI.
static bool IsStaticCall(const LinkRef* ref) {
    // The cast relies on the type test before it.
    return ref->GetType() == FourCC("BSVR") && static_cast<const VIToStaticVILinkRef*>(ref)->IsCall();
}
static bool AreReferredReservable(const VirtualInstrument& caller) {
    if (!caller.linkObj) return true;
    const auto& refs = caller.linkObj->GetHeldLinkRefs();
    return std::all_of(refs.begin(), refs.end(), [](const LinkRef* ref) {
        const VirtualInstrument* const callee =
            IsStaticCall(ref) && ref->GetRefee() ? ref->GetRefee()->GetVI() : nullptr;
        // A reentrant callee passes here, since its clones are what counts; AreCalleesReservable
        // asks for those.
        return !callee || callee->IsReentrant() || IsReservable(*callee);
    });
}
static bool AreCalleesReservable(const VirtualInstrument& caller) {
    if (!AreReferredReservable(caller)) return false;
    // The list comes from the master, but HasCloneOf looks into the data space of the caller
    // itself, which may be a clone.
    const auto& callees = caller.GetMasterVI()->Settings().callees.All();
    return std::all_of(callees.begin(), callees.end(), [&caller](const VirtualInstrument* callee) {
        if (!callee->IsReentrant()) return IsReservable(*callee);
        // Only clones that this caller holds matter. If one caller holds the first clone and
        // another the second, and the second can't be reserved, only the other caller keeps its
        // mark.
        for (const VirtualInstrument* clone = callee->NextClone(); clone; clone = clone->NextClone())
            if (!IsReservable(*clone) && HasCloneOf(caller, *clone)) return false;
        return true;
    });
}

void MarkSubVINotReservable(VirtualInstrument& caller) {
    SetNotReservable(caller, true);
}
void ClearSubVINotReservable(VirtualInstrument& caller) {
    // One callee that can be reserved again isn't enough: the mark stays until the test of all
    // callees succeeds.
    if (caller.Execution().IsSubVINotReservable() && AreCalleesReservable(caller)) SetNotReservable(caller, false);
}

void UpdateCallersReservability(VirtualInstrument& vi, bool mark) {
    // The tests above don't ask a reentrant master either, so its change can't alter the mark of a
    // caller.
    if (vi.IsReentrant() && !vi.IsClone()) return;
    // A copy, because callers known only through references are added below, and the list in the
    // settings must stay as it is.
    std::vector<VirtualInstrument*> callers = vi.GetMasterVI()->Settings().callers.All();
    if (vi.linkObj && !vi.IsClone())
        for (const LinkRef* const ref : vi.linkObj->GetReferringLinkRefs())
            if (VirtualInstrument* const caller = IsStaticCall(ref) ? ref->GetRefer().GetVI() : nullptr;
                caller && std::find(callers.begin(), callers.end(), caller) == callers.end())
                callers.push_back(caller);
    for (VirtualInstrument* const caller : callers) {
        // A VI that calls itself gets no mark on its own account. A clone concerns only the
        // callers that hold it.
        if (caller == &vi || (vi.IsClone() && !HasCloneOf(*caller, vi))) continue;
        if (mark)
            MarkSubVINotReservable(*caller);
        else
            ClearSubVINotReservable(*caller);
    }
}

// Of nested passes, the innermost takes the procedure. If the list can't grow, the answer is
// kErrNoMemory and the procedure won't be called.
MgErr RunAfterCurrentReservation(void (*procedure)(void* argument), void* argument) try {
    if (!VIReservation::gCurrent) return kErrGeneric;
    VIReservation::gCurrent->Defer(procedure, argument);
    return kErrNone;
} catch (const std::bad_alloc&) {
    return kErrNoMemory;
}
