#include "vi/VIDisposal.h"

#include <algorithm>
#include <new>
#include <unordered_set>

#include "context/QXContext.h"
#include "execsys/CleanupProcs.h"
#include "execsys/ClonePool.h"
#include "execsys/VIProgram.h"
#include "libraries/QXLibrary.h"
#include "linker/VILinkObj.h"
#include "mgcore/DebugStream.h"
#include "mgcore/ThThread.h"
#include "mgcore/Time.h"
#include "typedesc/TypeUtilities.h"
#include "vi/Above.h"
#include "vi/AutoFlag.h"
#include "vi/VI.h"
#include "vi/VISet.h"
#include "vi/VISettings.h"
#include "windows/MainLoop.h"

int32_t SetPurgeability(VirtualInstrument& vi, bool purgeable) {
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

// Itself, or for a program that calls it.
static bool Runs(const VirtualInstrument* vi) {
    const DataSpace* const space = vi->Execution().DataBlock();
    if (vi->Execution().IsRunning() || vi->Execution().ReservedCount() || (space && space->Header()->IsReserved()))
        return true;
    for (const VirtualInstrument* clone = vi->HasClones() ? vi->NextClone() : nullptr; clone;
         clone = clone->NextClone())
        if (Runs(clone)) return true;
    return false;
}

bool CanPurgeVI(const VirtualInstrument& vi) {
    if (!IsPurgeable(vi) || vi.GetPanelUse() || vi.GetDIderedaCalls()) return false;
    if (vi.flags3 & vi3KeptInMemory || vi.flags5 & vi5KeptForPanel) return false;
    if (vi.GetKind() == kPxCallerVI && !(vi.flags4 & vi4CallHasEnded)) return false;
    return !Runs(&vi);
}

namespace {

using VIs = std::unordered_set<const VirtualInstrument*>;

// With what calls them, all the way up.
template <class Visit>
void ForEachCaller(const std::vector<VirtualInstrument*>& vis, Visit visit) {
    std::vector<VirtualInstrument*> open = vis;
    VIs seen(vis.begin(), vis.end());
    while (!open.empty()) {
        VirtualInstrument* const vi = open.back();
        open.pop_back();
        visit(*vi);
        for (VirtualInstrument* const caller : vi->Settings().callers.All())
            if (seen.insert(caller).second) open.push_back(caller);
    }
}

// Code that does not come back, such as a call of a library that waits, cannot be ended.
bool EndRuns(const std::vector<VirtualInstrument*>& vis) {
    constexpr int64_t kLongestMs = 10000;
    const int64_t start = MonotonicMs();
    while (std::any_of(vis.begin(), vis.end(), Runs)) {
        if (MonotonicMs() - start > kLongestMs) return false;
        ForEachCaller(vis, [](VirtualInstrument& vi) {
            vi.Execution().Abort();
            EndCallsByReference(vi);
        });
        WMainLoop(false);
        ThSleep(1);
    }
    return true;
}

bool IsCalledByOthers(const VirtualInstrument& vi, const VIs& leaving) {
    const auto& callers = vi.Settings().callers.All();
    return std::any_of(callers.begin(), callers.end(),
                       [&leaving](const VirtualInstrument* one) { return !leaving.contains(one); });
}

void LeaveCallers(VirtualInstrument& vi) {
    const std::vector<VirtualInstrument*> callers = vi.Settings().callers.All(), callees = vi.Settings().callees.All();
    for (VirtualInstrument* const caller : callers) caller->Settings().callees.Remove(&vi);
    for (VirtualInstrument* const callee : callees) callee->Settings().callers.Remove(&vi);
}

void PostedCloseVIProc(uint64_t vi, uint64_t, uint64_t, uint64_t) {
    auto& closing = *reinterpret_cast<VirtualInstrument*>(vi);
    SetPurgeability(closing, true);
    CloseVI(closing);
}
void FlushEventsOf(const VirtualInstrument& vi) {
    FlushQueuedEvents(
        [](const WEvent& event, uint64_t leaving) {
            return event.what == weUserProc && event.data[1] == leaving &&
                   event.data[0] == reinterpret_cast<uintptr_t>(PostedCloseVIProc);
        },
        reinterpret_cast<uintptr_t>(&vi));
}

void Dispose(VirtualInstrument& vi) {
    vi.purgeHoldCount = 0;
    vi.flags3 |= vi3DisposingVI;
    ForgetRefsOfVI(&vi);  // other threads reach its memory by them
    vi.SetProgram(nullptr);
    LeaveCallers(vi);
    TestSetRemove(vi);
    FlushEventsOf(vi);
    const uint64_t context = ContextOfVI(&vi);
    NotifyContext(context, kVIGoes, &vi);
    delete &vi;
}

}  // namespace

bool DisposeInstruments(const std::vector<VirtualInstrument*>& vis) {
    const VIs leaving(vis.begin(), vis.end());
    for (const VirtualInstrument* const vi : vis) {
        if (vi->IsClone()) return false;  // it belongs to its caller
        if (!IsCalledByOthers(*vi, leaving)) continue;
        DebugStream message(QX_SOURCE_NAME, __LINE__, kDWarn);
        DbgOutVI(message << "Others still call ", vi);
        return false;
    }
    if (!EndRuns(vis)) {
        DbgMsg(kDWarn) << "Programs that do not end stay in memory";
        return false;
    }
    for (VirtualInstrument* const vi : vis) {
        vi->flags6 |= vi6LeavesMemory;
        NotifyContext(ContextOfVI(vi), kVIIsDisposed, vi);
        CallCleanupProcsOfVI(vi);
    }
    // Clones need what they were made from, wherever they are called.
    for (VirtualInstrument* const vi : vis)
        if (VIProgram* const program = vi->Program()) program->DisposeClones();
    // Their references reach into the memory of each other.
    for (VirtualInstrument* const vi : vis) RemoveLinkObjsOf(*vi);
    for (VirtualInstrument* const vi : vis) Dispose(*vi);
    CloseUnusedLibraries();
    GarbageCollectTypesOnVIDispose();
    return true;
}
bool DisposeInstrument(VirtualInstrument& vi) {
    return DisposeInstruments({&vi});
}

bool CloseVI(VirtualInstrument& vi) {
    return !vi.IsClone() && CanPurgeVI(vi) && !IsCalledByOthers(vi, {&vi}) && DisposeInstrument(vi);
}
void PostCloseVI(VirtualInstrument& vi) {
    if (vi.IsClone()) return;
    SetPurgeability(vi, false);
    if (PostUserProcEvent(PostedCloseVIProc, reinterpret_cast<uintptr_t>(&vi), 0, 0, 0)) SetPurgeability(vi, true);
}

void PurgeTestSet(uint64_t context) {
    // Those that are needed, and all that they call.
    VIs needed;
    std::vector<const VirtualInstrument*> open;
    std::vector<uint64_t> contexts;
    for (const QXContext* const one : QXContext::All())
        if (!context || one->GetNumber() == context) contexts.push_back(one->GetNumber());
    for (const QXContext* const one : QXContext::All())
        for (TestSetIterator all(one->GetNumber()); const VirtualInstrument* const vi = all.Next();)
            if (!CanPurgeVI(*vi) && needed.insert(vi->GetMasterVI()).second) open.push_back(vi);
    while (!open.empty()) {
        const VirtualInstrument* const vi = open.back();
        open.pop_back();
        for (const VirtualInstrument* const callee : vi->Settings().callees.All())
            if (needed.insert(callee).second) open.push_back(callee);
    }
    for (const uint64_t one : contexts) {
        std::vector<VirtualInstrument*> unneeded;
        for (TopDownTestSetIterator all(one); VirtualInstrument* const vi = all.Next();)
            if (!vi->IsClone() && !needed.contains(vi)) unneeded.push_back(vi);
        if (!unneeded.empty()) DisposeInstruments(unneeded);
    }
}
void PostPurgeTestSet() {
    PostUserProcEvent([](uint64_t, uint64_t, uint64_t, uint64_t) { PurgeTestSet(); }, 0, 0, 0, 0, true);
}

bool CleanUpTestSet(uint64_t context) {
    std::vector<VirtualInstrument*> all;
    for (TopDownTestSetIterator each(context); VirtualInstrument* const vi = each.Next();)
        if (!vi->IsClone()) all.push_back(vi);
    return all.empty() || DisposeInstruments(all);
}
