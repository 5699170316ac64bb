// Panels stay in memory after their window has closed, until nobody needs them. For the UI thread.
#pragma once

class ObjectHeap;
class VirtualInstrument;

bool DisposableHeap(const ObjectHeap* heap);  // nobody needs it, and its VI could load it again
// With its window. The values stay with the VI. vi: null for the heap's.
void DisposeHeapAndWindows(ObjectHeap* heap, VirtualInstrument* vi = nullptr);

// These unload a panel when it is disposable. True: it has gone.
bool DisposeHeapIfDisposable(ObjectHeap* heap, VirtualInstrument& vi);
bool DisposeHeapIfClosed(VirtualInstrument& vi);  // that of the master, unless it shows in a window
bool DisposeHeapIfIdle(VirtualInstrument& vi);
bool ClosePanelAndDispose(VirtualInstrument& vi);
void ClosePanelLater(VirtualInstrument& vi, bool closeVI);  // only one that is open; the VI may go with it
