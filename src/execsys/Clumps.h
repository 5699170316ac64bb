// How control moves between the clumps of running programs.
#pragma once
#include "execsys/DSHeader.h"
#include "qxrt/Execution.h"

// An input of a clump has arrived. 0: it still waits for others, or was put on its run queue; 1: it runs next on this
// thread; 2: it is ready, and the running code is to give control back. system: on whose queue it goes, -1 for its own;
// only with enqueue. Without fromCode it is left where it is.
int32_t CondSchedClmp(QE* clump, int32_t system, int32_t enqueue, int32_t fromCode, QE* current);

// The entry of a data space, which lets in one caller at a time.
MgErr InitVIEntry(DSHeader* header);
void DisposeVIEntry(DSHeader* header);

// A call of another program. The callee's header: it runs on this thread next, and the caller's run procedure answers
// its state; null: the caller waits, or the callee runs elsewhere, and the run procedure answers 0. The caller may run
// again before that, so its resume state is stored first. A clone belongs to its caller and needs no lock.
DSHeader* EnterDS(DSHeader* callee, QE* caller);
DSHeader* EnterReentrantDS(DSHeader* callee, QE* caller, int32_t locks);
// As a clone from the pool of a program whose calls share them; the header is the master's. The second form continues a
// call for which there was no clone at first; false: it has been aborted.
DSHeader* EnterPooledDS(DSHeader* callee, QE* caller, int32_t locks);
bool EnterWaited(DSHeader* clone, QE* caller);
// Its end. The address of the caller's element, which goes on here, or one of these. The run procedure answers the
// state of what goes on, or 0.
enum ReleaseResult : int64_t {
    kNextCallRuns = 0,  // on this thread, that of another caller
    kCallerIsQueued = 1,
};
int64_t ReleaseDS(DSHeader* callee);
int64_t ReleaseReentrantDS(DSHeader* callee, int32_t locks);
int64_t ReleasePooledDS(DSHeader* callee, int32_t locks);

// Calls of subroutines, which run inside of their caller: no other element runs on the thread meanwhile. An entry is
// the part of a header from its entryMutex on. The answer is the state of the callee; 0: it is busy, and the caller
// tries again, with the callee's code, when it has given control back; -1: a clone was to run, and there is none.
int32_t CallSubroutine(QE* caller, VIEntry* entry);
QE* ReturnFromSubroutine(VIEntry* entry);  // the caller, which goes on; null when it waits
int32_t StartCloneRun(DSHeader* callee, QE* caller);

void GoOn(QE* element);  // puts one that waited in a call back on the run queue from which it called

// Starts the element that runs a program without a caller.
int32_t StartTopLevelElement(DSHeader* header, int32_t priority, bool enqueue);

// Who wants to know of programs whose run an error has ended. 1: null, or registered already, or not registered.
using GoHook = void (*)(void* argument);
MgErr RegisterGoHook(GoHook hook);
MgErr UnregisterGoHook(GoHook hook);  // waits until no other thread is in it, 5 s at most
void CallGoHooks(void* argument);
