/*
 * Decides whether VIs may leave memory, ends their runs, and destroys them. Holds, panel uses,
 * runs and reservations keep a VI from being purged, as CanPurgeVI checks. A close can be tried at
 * once, by a posted event, or after a run by a cleanup proc that posts such an event.
 * FreeInstruments destroys a whole group: it marks the VIs that leave, gathers its lists while
 * failing is still harmless, cuts the ties to neighbours and the linker, and only then deletes.
 */
#include "vi/VIDisposal.h"

#include <algorithm>
#include <unordered_set>

#include "context/QXContext.h"
#include "execsys/CleanupProcs.h"
#include "execsys/ClonePool.h"
#include "execsys/PostedProcedures.h"
#include "execsys/VIProgram.h"
#include "linker/CloseOperation.h"
#include "linker/VILinkObj.h"
#include "mgcore/DebugStream.h"
#include "mgcore/QXExcept.h"
#include "typedesc/TypeUtilities.h"
#include "vi/Above.h"
#include "vi/NewVI.h"
#include "vi/VI.h"
#include "vi/VISet.h"
#include "vi/VISettings.h"
#include "windows/EventQueue.h"
#include "windows/PostWork.h"

int32_t SetPurgeability(VirtualInstrument& vi, bool purgeable) {
    // false takes a hold and true gives one back, so calls must come in pairs. A surplus true at
    // count 0 gives -1, which is reported and undone: the count is 0 again, but the caller gets
    // -1.
    if (!purgeable) return __atomic_add_fetch(&vi.purgeHoldCount, 1, __ATOMIC_ACQ_REL);
    const int32_t left = __atomic_sub_fetch(&vi.purgeHoldCount, 1, __ATOMIC_ACQ_REL);
    if (left >= 0) return left;
    DbgMsg(kDWarnInternal) << "SetPurgeability TRUE became negative for " << GetVIDisplayName(&vi).c_str();
    __atomic_add_fetch(&vi.purgeHoldCount, 1, __ATOMIC_ACQ_REL);
    return left;
}
bool IsPurgeable(const VirtualInstrument& vi) {
    return !__atomic_load_n(&vi.purgeHoldCount, __ATOMIC_ACQUIRE);
}

bool IsVIInUse(const VirtualInstrument& vi) {
    const DataSpace* const space = vi.Execution().DataBlock();
    if (vi.Execution().IsRunning() || vi.Execution().ReservedCount() || (space && space->Header()->IsReserved()))
        return true;
    if (IsKeptByPostedProc(vi) || (vi.Program() && vi.Program()->HasRunningClone())) return true;
    // A master is in use while one of its clones is. HasClones is false for a clone, so the
    // recursion goes only one level deep.
    for (const VirtualInstrument* clone = vi.HasClones() ? vi.NextClone() : nullptr; clone; clone = clone->NextClone())
        if (IsVIInUse(*clone)) return true;
    return false;
}

static bool IsHeld(const VirtualInstrument& vi) {
    return !IsPurgeable(vi) || vi.GetPanelUse() || vi.GetDIderedaCalls() || vi.GetKind() == kPxCallerVI;
}
bool CanPurgeVI(const VirtualInstrument& vi) {
    return !IsHeld(vi) && !IsVIInUse(vi) && !IsPanelOpen(vi);
}
bool RunsForNobody(const VirtualInstrument& vi) {
    // Calls of a reentrant VI run in its clones, so reservations of the master don't show that
    // somebody waits for its own run; for other VIs they do.
    const bool callsRunInClones = vi.IsReentrant() && !vi.IsClone();
    return !IsHeld(vi) && vi.GetExecState() & kVIRuns && (callsRunInClones || !vi.Execution().ReservedCount());
}

void AbortVIRuns(const std::vector<VirtualInstrument*>& vis) {
    std::vector<VirtualInstrument*> open = vis;
    // The walk climbs to all callers: if A calls B and B calls C, aborting C also aborts B and A.
    // seen keeps recursive VIs from being queued again and again.
    std::unordered_set<const VirtualInstrument*> seen(vis.begin(), vis.end());
    while (!open.empty()) {
        VirtualInstrument* const vi = open.back();
        open.pop_back();
        if (!IsValidVI(vi)) continue;  // an abort serves connections, too, which may close any VI
        // The callers are read before the abort, after which the VI and its lists may be gone.
        for (VirtualInstrument* const caller : vi->Settings().callers.All())
            if (seen.insert(caller).second) open.push_back(caller);
        vi->Execution().Abort();
        if (IsValidVI(vi) && vi->Program()) vi->Program()->AbortClones();
        if (IsValidVI(vi)) EndCallsByReference(*vi);
    }
}

namespace {

bool Leaves(const VirtualInstrument* vi) {
    return bool(vi->flags6 & vi6LeavesMemory);
}

std::unordered_set<VirtualInstrument*> FindNeighboursThatStay(const std::vector<VirtualInstrument*>& vis) {
    std::unordered_set<VirtualInstrument*> stay;
    for (const VirtualInstrument* const vi : vis)
        for (const VIList* const list : {&vi->Settings().callers, &vi->Settings().callees})
            for (VirtualInstrument* const other : list->All())
                if (!Leaves(other)) stay.insert(other);
    return stay;
}
// Takes VIs out of the lists of callers and callees. Walks each list once, however many VIs go.
void LeaveCallersAndCallees(const std::vector<VirtualInstrument*>& vis,
                            const std::unordered_set<VirtualInstrument*>& stay) {
    for (VirtualInstrument* const vi : vis) {
        vi->Settings().callers.RemoveIf([](const VirtualInstrument*) { return true; });
        vi->Settings().callees.RemoveIf([](const VirtualInstrument*) { return true; });
    }
    for (VirtualInstrument* const vi : stay) {
        vi->Settings().callers.RemoveIf(Leaves);
        vi->Settings().callees.RemoveIf(Leaves);
        vi->Execution().UpdatePriority();
    }
}

void PostedCloseVIProc(uint64_t vi, uint64_t, uint64_t, uint64_t) {
    auto& closing = *reinterpret_cast<VirtualInstrument*>(vi);
    SetPurgeability(closing, true);
    CloseVI(closing);
}
void FlushEventsOf(const VirtualInstrument& vi) {
    FlushQueuedEvents(
        [](const WEvent& event, uint64_t leaving) {
            // data[0] and data[1] are the procedure and the first argument that PostCloseVI
            // posted. Such an event carries the bare address of the VI, so it must not outlive the
            // VI.
            return event.what == weUserProc && event.data[1] == leaving &&
                   event.data[0] == reinterpret_cast<uintptr_t>(PostedCloseVIProc);
        },
        reinterpret_cast<uintptr_t>(&vi));
}

void Dispose(VirtualInstrument& vi) {
    vi.purgeHoldCount = 0;
    vi.flags3 |= vi3DisposingVI;
    ForgetRefsOfVI(&vi);  // other threads reach the VI's memory by references
    vi.SetProgram(nullptr);
    TestSetRemove(vi);
    FlushEventsOf(vi);
    const uint64_t context = ContextOfVI(&vi);
    NotifyContext(context, kVIGoes, &vi);
    delete &vi;
}

}  // namespace

void FreeInstruments(const std::vector<VirtualInstrument*>& vis) {
    if (vis.empty()) return;
    std::vector<LinkObj*> links;
    std::unordered_set<VirtualInstrument*> stay;
    for (VirtualInstrument* const vi : vis) vi->flags6 |= vi6LeavesMemory;
    // The lists are built before any VI is changed beyond its mark. If memory runs out, taking
    // back the marks is enough to restore the old state, and the error is thrown.
    if (const MgErr err = TryMgErr([&] {
            for (VirtualInstrument* const vi : vis)
                for (LinkObj* const object : ListLinkObjsOf(*vi)) links.push_back(object);
            stay = FindNeighboursThatStay(vis);
        })) {
        for (VirtualInstrument* const vi : vis) vi->flags6 &= ~vi6LeavesMemory;
        ThrowMgErr(err, "closing VIs");
    }
    // Notices and cleanup procs come while all VIs of the group still have their lists and link
    // objects.
    for (VirtualInstrument* const vi : vis) {
        NotifyContext(ContextOfVI(vi), kVIIsDisposed, vi);
        CallCleanupProcsOfVI(vi);
    }
    // Clones go before their masters, wherever they are called.
    for (VirtualInstrument* const vi : vis)
        if (VIProgram* const program = vi->Program()) program->DisposeClones();
    LeaveCallersAndCallees(vis, stay);
    // All link objects are taken out first, since their references point into each other.
    RemoveLinkObjs(links);
    for (VirtualInstrument* const vi : vis) Dispose(*vi);
    GarbageCollectTypesOnVIDispose();
}

bool DisposeInstruments(const std::vector<VirtualInstrument*>& vis) {
    const auto isClone = [](const VirtualInstrument* vi) { return vi->IsClone(); };
    return std::none_of(vis.begin(), vis.end(), isClone) && CloseAnyway(vis);  // clones belong to their callers
}
bool DisposeInstrument(VirtualInstrument& vi) {
    return DisposeInstruments({&vi});
}

bool CloseVI(VirtualInstrument& vi) {
    return !vi.IsClone() && TryClose(vi);
}
void PostCloseVI(VirtualInstrument& vi) {
    if (vi.IsClone()) return;
    // The hold keeps the VI from being purged until the event arrives: a count of 0 becomes 1 here
    // and 0 again in PostedCloseVIProc, or right away when posting fails.
    SetPurgeability(vi, false);
    if (PostUserProcEvent(PostedCloseVIProc, reinterpret_cast<uintptr_t>(&vi), 0, 0, 0)) SetPurgeability(vi, true);
}

void CloseVIAfterRun(VirtualInstrument& vi) {
    const CleanupProc close = [](void* ended) {
        auto* const its = static_cast<VirtualInstrument*>(ended);
        if (!IsValidVI(its)) return;
        // In a free run the proc registers itself anew and still posts a close, so another attempt
        // can follow if this one is refused.
        if (its->Execution().GetFreeRun()) CloseVIAfterRun(*its);  // that was only a turn
        PostCloseVI(*its);
    };
    SetCleanupProcForVI(&vi, close, &vi, kCleanOnIdle);
}
void AbortAndCloseVI(VirtualInstrument& vi) {
    // Arranged first, since the abort may end the run at once, and the VI may be gone when it
    // returns.
    CloseVIAfterRun(vi);
    vi.Execution().Abort();
}
void EndRunForNobodyLater(VirtualInstrument& vi) {
    // By the time the work runs, the VI may be gone, shown or reserved again, so everything is
    // judged anew then.
    PostWork([its = &vi] {
        if (!IsValidVI(its) || IsPanelOpen(*its)) return;
        if (RunsForNobody(*its))
            AbortAndCloseVI(*its);
        else if (!its->Execution().IsRunning())  // who holds a run may give it up before it could be closed
            PostCloseVI(*its);
    });
}

void PurgeTestSet(uint64_t context) {
    const AutoCloseOperation operation;
    for (const QXContext* const one : QXContext::All()) {
        // Context 0 stands for all contexts.
        if (context && one->GetNumber() != context) continue;
        for (TopDownTestSetIterator all(one->GetNumber()); VirtualInstrument* const vi = all.Next();) CloseVI(*vi);
    }
}
void PostPurgeTestSet() {
    PostUserProcEvent([](uint64_t, uint64_t, uint64_t, uint64_t) { PurgeTestSet(); }, 0, 0, 0, 0, true);
}

bool CleanUpTestSet(uint64_t context) {
    std::vector<VirtualInstrument*> special;
    ListSpecialVIs(context, &special);
    if (!special.empty()) DisposeClipboardVI();
    std::vector<VirtualInstrument*> all;
    for (TopDownTestSetIterator each(context); VirtualInstrument* const vi = each.Next();)
        if (!vi->IsClone()) all.push_back(vi);
    const bool haveGone = CloseAnyway(all, ListLinkObjs(kAnyLinkKind, context));
    const AutoCloseOperation operation;  // closes the other items of the context
    // The link objects are listed afresh, as the earlier list may name some that went with the
    // VIs. What closes here doesn't change the answer.
    for (LinkObj* const object : ListLinkObjs(kAnyLinkKind, context)) TryClose(*object);
    return haveGone;
}
