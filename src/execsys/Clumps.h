// How control moves between the clumps of running programs.
#pragma once
#include "execsys/DSHeader.h"

// An input of a clump has arrived. 0: it still waits for others, or was put on its run queue; 1: it runs next on this
// thread; 2: it is ready, and the running code is to give control back. system: on whose queue it goes, -1 for its own;
// only with enqueue. Without fromCode it is left where it is.
int32_t CondSchedClmp(QE* clump, int32_t system, bool enqueue, bool fromCode, QE* current);

// The entry of a data space, which lets in one caller at a time.
MgErr InitVIEntry(DSHeader* header);
void DisposeVIEntry(DSHeader* header);

// A call of another program. The callee's header: it runs on this thread next, and the caller's run procedure answers
// its state; null: the caller waits, or the callee runs elsewhere, and the run procedure answers 0. The caller may run
// again before that, so its resume state is stored first. A clone belongs to its caller and needs no lock.
DSHeader* EnterDS(DSHeader* callee, QE* caller);
DSHeader* EnterReentrantDS(DSHeader* callee, QE* caller);
// Its end. The caller, which goes on here; null: it was put on its run queue. Another caller's call may go on here
// instead
// (*continuesEntry). The run procedure answers the state of what goes on, or 0.
QE* ReleaseDS(DSHeader* callee, bool* continuesEntry);
QE* ReleaseReentrantDS(DSHeader* callee, bool* continuesEntry);

// Starts the element that runs a program without a caller.
int32_t StartTopLevelElement(DSHeader* header, int32_t priority, bool enqueue);
