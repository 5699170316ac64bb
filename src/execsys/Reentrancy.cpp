/*
 * Switches the viCallsRunInClones flag of a VI and rebuilds the clones that depend on it. The VI
 * is listed with its direct and indirect callers; if one of them is in use, nothing changes.
 * Otherwise all their clones are disposed of, the flags are set, and the clones are created anew
 * in the opposite order.
 */
#include "execsys/Reentrancy.h"

#include <algorithm>
#include <unordered_set>

#include "execsys/VIProgram.h"
#include "linker/VILinkRefs.h"
#include "mgcore/QXExcept.h"
#include "vi/VI.h"
#include "vi/VIDisposal.h"
#include "vi/VISettings.h"

// Lists the VI behind all VIs that lead to it.
static void ListWithCallers(VirtualInstrument& vi, std::vector<VirtualInstrument*>* list,
                            std::unordered_set<const VirtualInstrument*>* seen) {
    if (vi.IsClone() || !seen->insert(&vi).second) return;
    for (VirtualInstrument* const caller : vi.Settings().callers.All()) ListWithCallers(*caller, list, seen);
    // Callers go in first: if A calls B and B calls C, a change of C lists A, B, C. Walked
    // backwards, C gets its clones before its callers do.
    list->push_back(&vi);
}
MgErr ChangeVIReentrancy(VirtualInstrument& vi, bool isReentrant) {
    if (vi.IsClone() || !vi.Program() || !vi.Program()->space) return kErrNone;
    return TryMgErr([&]() -> MgErr {
        std::vector<VirtualInstrument*> list;
        std::unordered_set<const VirtualInstrument*> seen;
        ListWithCallers(vi, &list, &seen);
        const auto isInUse = [](const VirtualInstrument* one) { return IsVIInUse(*one); };
        if (std::any_of(list.begin(), list.end(), isInUse)) return kErrBadArg;
        std::erase_if(list, [](VirtualInstrument* one) { return !one->Program() || !one->Program()->space; });
        for (VirtualInstrument* const one : list) one->Program()->DisposeClones();
        vi.flags = (isReentrant ? vi.flags | viCallsRunInClones : vi.flags & ~viCallsRunInClones) & ~viHasClones;
        MgErr result = FollowReentrancy(vi.Program()->space->Header());
        std::for_each(list.rbegin(), list.rend(), [&result](VirtualInstrument* one) {
            const MgErr err = one->Program()->CreateClones();
            // The first error is kept, but the remaining programs still get their clones.
            if (!result) result = err;
        });
        // It may wait for itself now.
        CauseTypePropForRecursiveCycles(vi, kPropSelf | kPropOthers, vi.Identity());
        return result;
    });
}
