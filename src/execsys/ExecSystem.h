// The execution systems: 0 the user interface's, whose one thread runs the main loop; 1 the standard one; 2 to 5 others
// that programs can be assigned to. Threads start when a program of their system and priority is to run.
#pragma once
#include "execsys/EContext.h"
#include "mgcore/MgTypes.h"
#include "qxrt/Execution.h"

class IServiceObject;
// Programs can run while this service does. It is started on the user interface's thread.
IServiceObject* GetExecutionService();

constexpr int32_t kPredefinedQueues = 26;
constexpr int32_t kSubroutinePriority = 5;

MgErr InitExecSystem();  // on the user interface's thread
void FinishExec();       // on the same; waits for what runs

int32_t RunQIndexFor(int32_t priority, int32_t execSystem);  // -1 for the standard one
RunQ* RunQFromIndex(int32_t index);                          // never null while the systems run
RunQ* OwnRunQ(int32_t index);                                // null when another one serves the index
void ForEachContext(void (*visit)(EContext& context));       // of all queues; any thread
RunQ* RunQFor(const QE* element);                            // on which it goes when it is ready

// Starts the threads that a program of this priority and execution system needs; before it is started.
MgErr StartThreadsFor(int32_t priority, int32_t execSystem);
MgErr AddThreads(RunQ* queue, int32_t count);  // up to so many, within its capacity; while the queue runs

// Around the aborting of programs: meanwhile calls take their locked paths only. Waits until no thread is in another.
void BeginExecReset();
void EndExecReset();

void DumpExecSystems();  // to the debug output
