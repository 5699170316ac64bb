#include "panel/VIWindows.h"

#include "execsys/EContext.h"
#include "heapobjs/OHExtension.h"
#include "panel/PanelLocks.h"
#include "vi/VI.h"
#include "vi/VISet.h"
#include "windows/EventQueue.h"

ObjectHeap* HeapFromWindow(WindHandle window) {
    auto* const heap = window ? reinterpret_cast<ObjectHeap*>(WGetRefCon(window)) : nullptr;
    return heap && IsValidObjHeap(heap) ? heap : nullptr;
}

void DeferPanelEvents(VirtualInstrument* vi) {
    if (vi) vi->IncrementPanelUse();
}
static void TakeHeldInputOfVI(uint64_t address, uint64_t, uint64_t, uint64_t) {
    const auto* const vi = reinterpret_cast<const VirtualInstrument*>(address);
    ObjectHeap* const panel = IsValidVI(vi) && !vi->GetPanelUse() ? vi->GetFPHeap() : nullptr;
    if (panel) TakeHeldInput(panel);
}
uint32_t EndDeferPanelEvents(VirtualInstrument* vi) {
    if (!vi || !vi->GetPanelUse()) return 0;
    const uint32_t left = vi->DecrementPanelUse();
    const auto address = reinterpret_cast<uint64_t>(vi);
    if (!left && PostUserProcEvent(TakeHeldInputOfVI, address, 0, 0, 0) && IsUIThreadContext())
        TakeHeldInputOfVI(address, 0, 0, 0);  // there is no queue
    return left;
}
