// Panels stay in memory after their window has closed, until nobody needs them. For the UI thread.
#pragma once

#include <cstdint>

class ObjectHeap;
class VirtualInstrument;

constexpr uint32_t kGoesAfterRun = 0x10000000;  // a flag of heaps: the next run begins with the panel as saved

bool DisposableHeap(const ObjectHeap* heap);  // nobody needs the panel, and its VI can load it again
// Frees a panel with its window. The VI keeps the values. vi null: the VI of the heap.
void DisposeHeapAndWindows(ObjectHeap* heap, VirtualInstrument* vi = nullptr);

// These unload a panel when it is disposable. True: it has gone.
bool DisposeHeapIfDisposable(ObjectHeap* heap, VirtualInstrument& vi);
bool DisposeHeapIfClosed(VirtualInstrument& vi);  // for the master's panel, unless it shows in a window
bool DisposeHeapIfIdle(VirtualInstrument& vi);
void RenewPanelAfterRun(VirtualInstrument& vi);  // what programs have changed there goes, if its file still has it
bool ClosePanelAndDispose(VirtualInstrument& vi);
void CloseOpenPanel(VirtualInstrument& vi, bool closeVI);  // closeVI: the VI closes later
