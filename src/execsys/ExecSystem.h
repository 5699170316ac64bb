// The execution systems: 0 is the user interface's, whose one thread runs the main loop; 1 is the standard one;
// programs can be assigned to 2 to 5 as well. Threads start when a program of their system and priority is to run.
#pragma once
#include "execsys/EContext.h"
#include "mgcore/MgTypes.h"
#include "qxrt/Execution.h"

class IServiceObject;
// The service without which no program runs. It is started on the user interface's thread.
IServiceObject* GetExecutionService();

constexpr int32_t kPredefinedQueues = 26;
constexpr int32_t kSubroutinePriority = 5;

MgErr InitExecSystem();  // on the user interface's thread
void FinishExec();       // on the user interface's thread; waits for running programs

int32_t RunQIndexFor(int32_t priority, int32_t execSystem);  // execSystem -1: the standard one
RunQ* RunQFromIndex(int32_t index);                          // never null while the systems run
RunQ* OwnRunQ(int32_t index);                                // null when another queue serves the index
void ForEachContext(void (*visit)(EContext& context));       // visits the contexts of all queues; on any thread
RunQ* RunQFor(const QE* element);                            // the queue of an element that becomes ready

// Starts the threads for programs of this priority and execution system. Call it before such a program starts.
MgErr StartThreadsFor(int32_t priority, int32_t execSystem);
// Adds at most so many threads, within the capacity; while the queue runs.
MgErr AddThreads(RunQ* queue, int32_t count);

// Called around the aborting of programs: calls take only their locked paths meanwhile. Waits until no thread is in a
// path without a lock.
void BeginExecReset();
void EndExecReset();

void DumpExecSystems();  // writes their state to the debug output
