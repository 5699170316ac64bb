// What the makers of run queues share.
#pragma once
#include <memory>

#include "execsys/ExecSystem.h"

// With so many contexts, and room for more. Null when memory runs out.
std::unique_ptr<RunQ> NewRunQueue(uint32_t index, int32_t execSystem, int32_t priority, int32_t count,
                                  int32_t capacity);
MgErr AddEContexts(RunQ* queue, int32_t execSystem, int32_t priority, int32_t count);  // up to so many, if it has room
void DeleteContexts(RunQ* queue);  // and its mutex; their threads have ended
// Ends the threads that were started for a queue. The second form waits for them: for ever, or as long as somebody has
// patience; false when that was not enough, and they use the queue still.
void AskContextsToEnd(RunQ* queue);
class Patience;
bool EndContexts(RunQ* queue, Patience* patience = nullptr);
bool DisposeExtraSystems(Patience* patience);  // as EndContexts; no host's thread uses them any more

// With calls of libraries and disks that may never come back. It lasts while the process writes, and ten minutes
// while it computes what it may write then.
extern uint32_t gLongestRestMs;
class Patience {
public:
    bool IsOver();

private:
    uint32_t m_sinceMs = 0;
    uint64_t m_written = 0;
    int64_t m_computedMs = 0;
    int32_t m_turns = 0;  // in which it only computed
};

// Whether closing the paths without a lock makes all threads see it, and makes their own marks visible. Set at the start.
extern bool gResetsFenceThreads;

// Runs when a handler of a queue's threads has fired; any of them may run it.
void GroupWakeProc(void* queue, uint32_t);
