/*
 * Recomputes the in-use marks of all VIs from scratch: it collects the VIs where use begins, then
 * flags what each of them calls. IsInUseRootVI only reads the marks, so its answer is as old as
 * the last update.
 */
#include "vi/InUseMarks.h"

#include <algorithm>
#include <vector>

#include "context/QXContext.h"
#include "vi/Above.h"
#include "vi/VI.h"
#include "vi/VIHierarchy.h"
#include "vi/VISet.h"
#include "vi/VISettings.h"
#include "windows/EventQueue.h"

static bool IsLeftOut(const VirtualInstrument& vi) {
    return bool(vi.GetMasterVI()->flags2 & vi2PartOfApplication);
}

void UpdateVIInUseMarks() {
    std::vector<VirtualInstrument*> roots;
    for (const QXContext* const context : QXContext::All()) {
        for (TestSetIterator all(context->GetNumber()); VirtualInstrument* const vi = all.Next();) {
            // All marks are cleared before the first is set; in a single pass, this would wipe
            // marks that an earlier root had just given.
            vi->flags2 &= ~vi2InFlaggedHierarchy;
            if (!IsLeftOut(*vi) && (vi->Settings().callers.All().empty() || IsPanelOpen(*vi))) roots.push_back(vi);
        }
    }
    for (VirtualInstrument* const vi : roots)
        if (!(vi->flags2 & vi2InFlaggedHierarchy)) FlagCalleeHierarchy(*vi);
}

void PostUpdateVIInUseMarks() {
    const auto update = [](uint64_t, uint64_t, uint64_t, uint64_t) { UpdateVIInUseMarks(); };
    PostUserProcEvent(update, 0, 0, 0, 0, true);
}

bool IsInUseRootVI(const VirtualInstrument& vi) {
    const auto isInUse = [](const VirtualInstrument* one) { return bool(one->flags2 & vi2InFlaggedHierarchy); };
    const auto& callers = vi.Settings().callers.All();
    return isInUse(&vi) && !IsLeftOut(vi) && std::none_of(callers.begin(), callers.end(), isInUse);
}
