#include "panel/PanelUnloading.h"

#include "events/ProgramEvents.h"
#include "execsys/DataSpace.h"
#include "heapobjs/OHExtension.h"
#include "heapobjs/ObjWatcher.h"
#include "heapobjs/PreserveData.h"
#include "mgcore/DebugStream.h"
#include "panel/Above.h"
#include "panel/PanelLoading.h"
#include "panel/PanelOpening.h"
#include "panel/UpdateQueue.h"
#include "vi/Above.h"
#include "vi/VI.h"
#include "vi/VIDisposal.h"

namespace {

constexpr uint32_t kIsBeingDisposed = 0x8000000;  // a flag of heaps

bool HasPanelOfAClone(const VirtualInstrument& vi) {
    if (!vi.HasClones()) return false;
    for (const VirtualInstrument* clone = vi.NextClone(); clone; clone = clone->NextClone())
        if (clone->GetFPHeap()) return true;
    return false;
}

// True when the state of the VI or its master keeps the panel in memory.
bool KeepsItsPanel(const VirtualInstrument& vi) {
    constexpr uint64_t kMasterKeeps = viIsRemote | viKeepsItsPanel | viPanelIsEdited | viReserved;
    const VirtualInstrument& master = *vi.GetMasterVI();
    if (VIHasRemoteClients(&vi)) return true;
    if (master.flags3 & vi3ClonesKeepPanels || master.GetInstrState() & kMasterKeeps) return true;
    if (!vi.IsClone() && !(vi.GetInstrState() & viIsClosed && vi.GetExecState())) return true;
    return vi.GetInstrState() & (viKeepsItsPanel | viPrintsAtCompletion) || vi.flags & viKeepsPanel ||
           vi.flags3 & (vi3InTransaction | vi3HasNewName | vi3KeepsPanel) || vi.flags4 & vi4KeepsPanel ||
           vi.flags6 & vi6PanelIsReferred || HasReferencesToControls(vi);
}

}  // namespace

bool DisposableHeap(const ObjectHeap* heap) {
    if (!heap) {
        DbgMsg(kDWarnInternal) << "NULL heap passed to DisposableHeap";
        return false;
    }
    const VirtualInstrument* const vi = HeapGetVI(heap);
    if (!vi || HeapGetHost(heap)) return false;  // a subpanel shows the panel, even if nobody sees that now
    if (vi->IsClone() && vi->flags3 & vi3DisposingVI) return true;
    if (IsTransactSourceHeap(heap)) return false;     // other panels still need its values
    if (HasDynamicRegistrations(heap)) return false;  // the user may open it again
    return vi->GetMasterVI()->Identity().GetKind() != kNoLocation && !KeepsItsPanel(*vi) && !HasPanelOfAClone(*vi);
}

void DisposeHeapAndWindows(ObjectHeap* heap, VirtualInstrument* vi) {
    if (heap->flags & kIsBeingDisposed) return;
    if (!vi) vi = HeapGetVI(heap);
    if (heap->kind == kPanelHeap) ClosePanel(heap);
    const OHExtension* const extension = HeapExtension(heap);
    if (extension && extension->volatileFields && extension->volatileFields->window.mWind)
        DbgMsg(kDWarn) << "Disposing of heap with a window";
    heap->flags |= kIsBeingDisposed;
    if (vi && vi->GetFPHeap() == heap)
        vi->SetFPHeap(nullptr);
    else
        DisposeHeapWithData(heap);
}

bool DisposeHeapIfDisposable(ObjectHeap* heap, VirtualInstrument& vi) {
    if (!DisposableHeap(heap)) return false;
    // The panel first takes the last values of the program, to show them when it is loaded again.
    const ObjWatcher panel(HeapExtension(heap));
    if (DataSpace* const program = vi.Execution().DataBlock()) FPObjUpdateFromExec(program->Header());
    if (!panel) return true;  // whoever was told of the values has disposed of it already
    DisposeHeapAndWindows(heap, &vi);
    return true;
}

bool DisposeHeapIfClosed(VirtualInstrument& vi) {
    VirtualInstrument& master = *vi.GetMasterVI();
    ObjectHeap* const heap = master.GetFPHeap();
    return heap && !HeapGetWindow(heap) && DisposeHeapIfDisposable(heap, master);
}
bool DisposeHeapIfIdle(VirtualInstrument& vi) {
    ObjectHeap* const heap = vi.GetFPHeap();
    if (heap && IsVIInUse(vi)) {  // programs have changed the panel for this run
        heap->flags |= kGoesAfterRun;
        return false;
    }
    return heap && !HeapGetWindow(heap) && DisposeHeapIfDisposable(heap, vi);
}
void RenewPanelAfterRun(VirtualInstrument& vi) {
    ObjectHeap* const heap = vi.GetFPHeap();
    if (!heap || !(heap->flags & kGoesAfterRun) || HeapGetWindow(heap) || !DisposableHeap(heap)) return;
    // The file may have gone, or hold the next version of the VI, by now or when the next run calls it.
    const VIHold hold(vi);
    const Point place = HeapExtension(heap)->origin;  // where the user has moved it
    if (CheckFileOf(vi) || !DisposeHeapIfIdle(vi) || !(vi.flags & viShowsWhenCalled) || vi.IsClone()) return;
    if (!LoadPanelHeap(vi)) HeapExtension(vi.GetFPHeap())->origin = place;
}
bool ClosePanelAndDispose(VirtualInstrument& vi) {
    ObjectHeap* const heap = vi.GetFPHeap();
    if (!heap) return false;
    ClosePanel(heap);
    return DisposeHeapIfDisposable(heap, vi);
}
void CloseOpenPanel(VirtualInstrument& vi, bool closeVI) {
    const OHExtension* const extension = vi.GetFPHeap() ? HeapExtension(vi.GetFPHeap()) : nullptr;
    if (!extension || !extension->volatileFields || !extension->volatileFields->window.mWind) return;
    ClosePanelAndDispose(vi);
    if (closeVI) PostCloseVI(vi);
}
