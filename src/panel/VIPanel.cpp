// How a VI keeps its panel, a heap of objects.
#include <new>

#include "events/ProgramEvents.h"
#include "heapobjs/HeapObjMap.h"
#include "heapobjs/KeptObjects.h"
#include "heapobjs/OHExtension.h"
#include "heapobjs/SuperCluster.h"
#include "panel/PanelLinks.h"
#include "panel/PanelLocks.h"
#include "undo/Transactions.h"
#include "vi/Above.h"
#include "vi/VI.h"

// Replaces the panel and disposes of the old one; null just removes it. A heap without an
// extension is refused before anything changes. Passing the present heap again disposes of
// nothing.
MgErr VirtualInstrument::SetFPHeap(ObjectHeap* heap) {
    OHExtension* extension = heap ? HeapExtension(heap) : nullptr;
    if (heap && !extension) return kErrBadArg;
    KeptObject host;  // the subpanel that has shown the panel, and is empty now
    const ObjectHeap* const before = m_panelHeap;
    if (m_panelHeap && m_panelHeap != heap) {
        // The host is found while the old heap still exists, but redrawn only after m_panelHeap
        // has changed. KeptObject gives null if the subpanel has gone by then.
        host = KeptObject(HeapGetHost(m_panelHeap));
        UnlinkPanel(*this);
        UnregisterVI(m_panelHeap);
        ForgetPanelLocks(m_panelHeap);
        DisposeHeapWithData(m_panelHeap);
        if (m_heapObjMap) m_heapObjMap->Clear();
        flags3 &= ~vi3InTransaction;  // operations on the old panel end with it
        flags7 &= ~(vi7ObjOperation | vi7SuppressTransactions);
    }
    __atomic_store_n(&m_panelHeap, heap, __ATOMIC_RELEASE);
    if (before && before != heap) UnregisterVI(before);  // again: new programs may have found the old panel
    if (BasicObject* const subPanel = host.Get()) oUpdate(subPanel, 0);
    // A heap that names this VI already is in the map, so its objects aren't added twice.
    if (!heap || extension->vi == this) return kErrNone;
    extension->vi = this;
    AddHeapObjectsToMap(heap, this);
    return kErrNone;
}
HeapObjVector* VirtualInstrument::GetHeapObjMap() {
    if (!m_heapObjMap) m_heapObjMap = new (std::nothrow) HeapObjVector(this);
    return m_heapObjMap;
}

// The panel goes first, because SetFPHeap still clears the map.
void VirtualInstrument::DisposePanel() {
    SetFPHeap(nullptr);
    ForgetRefsOfVI(this);
    delete std::exchange(m_heapObjMap, nullptr);
}

BasicObject* VIUIDToObj(VirtualInstrument* vi, uint32_t uid) {
    // The map is made on demand, so null here means that memory ran out.
    const HeapObjVector* map = vi->GetHeapObjMap();
    return map ? map->GetObjID(int32_t(uid)) : nullptr;
}

MgErr MakeEmptyPanel(VirtualInstrument& vi, uint16_t options) {
    ObjectHeap* const heap = NewObjHeap(kPanelHeap, kExtensionClass, 0);
    if (!heap) return kErrNoMemory;
    // From here on the VI holds the heap, so the later failures don't dispose of it.
    if (MgErr err = vi.SetFPHeap(heap)) return err;
    auto* const panel = static_cast<SuperCluster*>(NewObject(heap, 0, kFrontPanelClass));
    if (!panel) return kErrNoMemory;
    OHExtension* const extension = HeapExtension(heap);
    extension->root = panel;
    extension->winFlags = options;
    return panel->Create() ? kErrNone : MgErr{kErrNoMemory};
}
