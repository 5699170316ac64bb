// What the makers of run queues share.
#pragma once
#include <memory>

#include "execsys/ExecSystem.h"

// With so many contexts, and room for more. Null when memory runs out.
std::unique_ptr<RunQ> NewRunQueue(uint32_t index, int32_t execSystem, int32_t priority, int32_t count,
                                  int32_t capacity);
MgErr AddEContexts(RunQ* queue, int32_t execSystem, int32_t priority, int32_t count);  // up to so many, if it has room
void SetRest(RunQ* queue, EContext* context, EContext::Rest rest);
void DeleteContexts(RunQ* queue);  // and its mutex; their threads have ended
// Ends the threads that were started for a queue. The second form waits for them until that time of MonotonicMs();
// false when one hangs, and they use the queue still.
void AskContextsToEnd(RunQ* queue);
constexpr int64_t kForEver = INT64_MAX;
bool EndContexts(RunQ* queue, int64_t untilMs = kForEver);
int32_t UsualThreads();                     // of a queue; 0 when the settings want none but the user interface's
extern uint32_t gLongestHangMs;             // an application waits no longer for them
bool DisposeExtraSystems(int64_t untilMs);  // as EndContexts; no host's thread uses them any more

// Whether closing the paths without a lock makes all threads see it, and makes their own marks visible. Set at the
// start.
extern bool gResetsFenceThreads;

// Runs when a handler of a queue's threads has fired; any of them may run it.
void GroupWakeProc(void* queue, uint32_t);
