// Execution systems that exist only while they are needed: a run queue and a thread of its own. A host's thread gets
// one for the time of a call into a program; whatever the program starts then runs there, unless it asks for another
// execution system. Threads of the engine join such a call while more elements are ready than threads are there, and
// wait for the next call when it has ended.
#pragma once
#include "execsys/EContext.h"
#include "mgcore/FloatControls.h"

constexpr int32_t kExtraSystem = 128000;  // stands for the number of a system
constexpr int32_t kFirstExtraQueue = 26, kExtraQueues = 1024;
constexpr uint32_t kExtraQueueTag = 0x12480000;  // in the high bits of the indices of their queues

// The calling thread can run programs while this lives.
class HostThreadScope {
public:
    HostThreadScope();
    ~HostThreadScope();
    HostThreadScope(const HostThreadScope&) = delete;
    HostThreadScope& operator=(const HostThreadScope&) = delete;
    EContext* Context() const { return m_context; }  // null when there are too many, or the systems don't run

private:
    const KeptFloatControls m_floats;
    EContext* m_context;
    EContext* const m_outer;      // the context that the thread had before; null for none
    RunQ* m_queue = nullptr;      // belongs to this scope for now
    ThThread m_thread = nullptr;  // the record of a thread that the engine didn't know
};

void RecruitExtraThread(RunQ* queue);  // finds a thread for an element that waits in the queue of a call
size_t CountParkedThreads();           // threads that wait for a call to join
// Lets elements take turns where more are ready than threads are there. Called on each tick of the countdown.
void CheckExtraSystems();

RunQ* ExtraRunQ(int32_t index);                              // null for an unknown index
void ForEachExtraContext(void (*visit)(EContext& context));  // visits unused contexts, too; on any thread
size_t CountExtraSystems();                                  // only systems in use
