#include "undo/Transactions.h"

#include "heapobjs/OHExtension.h"
#include "vi/VI.h"

uint32_t VIBeginObjOperation(VirtualInstrument* vi) {
    if (vi->flags7 & vi7ObjOperation) return 0;
    vi->flags7 |= vi7ObjOperation;
    return 1;
}
void VIEndObjOperation(VirtualInstrument* vi) {
    vi->flags7 &= ~vi7ObjOperation;
}

ObjOperationScope::ObjOperationScope(ObjectHeap* heap) {
    VirtualInstrument* const vi = heap ? HeapGetVI(heap) : nullptr;
    InitHeapWatcher(&m_watcher, vi ? heap : nullptr, 0);
    m_began = vi && VIBeginObjOperation(vi);
}
void ObjOperationScope::End() {
    ObjectHeap* const heap = HeapWatcherGetHeap(&m_watcher);
    if (heap && m_began) VIEndObjOperation(HeapGetVI(heap));
    m_began = false;
    ReleaseHeapWatcher(&m_watcher);
}
