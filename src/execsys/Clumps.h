// How control moves between the clumps of running programs.
#pragma once
#include "execsys/DSHeader.h"
#include "qxrt/Execution.h"

// Counts an input of a clump that has arrived. 0: the clump still waits for others, or was put on its run queue; 1: it
// runs next on this thread; 2: it is ready, and the running code is to give control back. system: the execution system
// of the queue, -1 for the clump's own; only used with enqueue. Without fromCode, a clump with a single input doesn't
// become the current element.
int32_t CondSchedClmp(QE* clump, int32_t system, int32_t enqueue, int32_t fromCode, QE* current);

// The entry of a data space, which lets in one caller at a time.
MgErr InitVIEntry(DSHeader* header);
void DisposeVIEntry(DSHeader* header);

// Calls another program. Answers the callee's header when it runs next on this thread, and the caller's run procedure
// answers its state. Null: the caller waits, or the callee runs elsewhere, and the run procedure answers 0. The caller
// may run again before that, so its resume state is stored first. A clone belongs to its caller and needs no lock.
DSHeader* EnterDS(DSHeader* callee, QE* caller);
DSHeader* EnterReentrantDS(DSHeader* callee, QE* caller, int32_t locks);
// Calls a clone from the pool of a program whose calls share clones; the header is the master's. EnterWaited continues
// a call for which there was no clone at first; false: the call has been aborted.
DSHeader* EnterPooledDS(DSHeader* callee, QE* caller, int32_t locks);
bool EnterWaited(DSHeader* clone, QE* caller);
// Ends a call. The answer is the address of the caller's element, which goes on here, or one of these values. The run
// procedure answers the state of the element that goes on, or 0.
enum ReleaseResult : int64_t {
    kNextCallRuns = 0,  // the call of another caller runs on this thread
    kCallerIsQueued = 1,
};
int64_t ReleaseDS(DSHeader* callee);
int64_t ReleaseReentrantDS(DSHeader* callee, int32_t locks);
int64_t ReleasePooledDS(DSHeader* callee, int32_t locks);

// Calls a subroutine, which runs inside of its caller: no other element runs on the thread meanwhile. An entry is the
// part of a header from its entryMutex on. Answers the state of the callee. 0: it is busy, and the caller tries again,
// with the callee's code, when it has given control back; -1: a clone was to run, and there is none.
int32_t CallSubroutine(QE* caller, VIEntry* entry);
QE* ReturnFromSubroutine(VIEntry* entry);  // answers the caller, which goes on; null when it waits
int32_t StartCloneRun(DSHeader* callee, QE* caller);

void GoOn(QE* element);  // puts an element that has waited in a call back on the run queue from which it called

// Starts the element that runs a program without a caller.
int32_t StartTopLevelElement(DSHeader* header, int32_t priority, bool enqueue);

// Hooks that are called when an error has ended the run of a program. 1: the hook is null, registered already, or not
// registered.
using GoHook = void (*)(void* argument);
MgErr RegisterGoHook(GoHook hook);
MgErr UnregisterGoHook(GoHook hook);  // waits until no other thread is in the hook, 5 s at most
void CallGoHooks(void* argument);
