// Functions that the makers of run queues share.
#pragma once
#include <memory>

#include "execsys/ExecSystem.h"

// Makes a queue with so many contexts, and room for more. Null when memory runs out.
std::unique_ptr<RunQ> NewRunQueue(uint32_t index, int32_t execSystem, int32_t priority, int32_t count,
                                  int32_t capacity);
// Adds contexts until there are so many, if the queue has room.
MgErr AddEContexts(RunQ* queue, int32_t execSystem, int32_t priority, int32_t count);
void SetRest(RunQ* queue, EContext* context, EContext::Rest rest);
void DeleteContexts(RunQ* queue);  // also deletes the mutex; call it when the threads have ended
// Ends the threads that were started for a queue. EndContexts waits for them until that time of MonotonicMs(); false
// when one hangs, and the queue is still in use.
void AskContextsToEnd(RunQ* queue);
constexpr int64_t kForEver = INT64_MAX;
bool EndContexts(RunQ* queue, int64_t untilMs = kForEver);
// The number for each queue; 0 when the settings want no thread but the user interface's.
int32_t UsualThreads();
extern uint32_t gLongestHangMs;  // how long an application waits for hanging threads
// Like EndContexts; call it when no host's thread uses these systems any more.
bool DisposeExtraSystems(int64_t untilMs);

// Whether closing the paths without a lock also makes the stores of all threads visible to each other. Set at the
// start.
extern bool gResetsFenceThreads;

// Called when a handler of a queue's threads has fired; any of these threads may run it.
void GroupWakeProc(void* queue, uint32_t);
