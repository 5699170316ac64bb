// Execution systems that exist only while somebody needs them: a run queue and a thread of its own. Threads of hosts
// get one for the time of a call into a program; what the program starts then runs there, unless it asks for another
// execution system. Threads of the engine join such a call while more is ready than threads are there, and wait for the
// next call when it has ended.
#pragma once
#include "execsys/EContext.h"

constexpr int32_t kExtraSystem = 128000;  // in place of the number of a system
constexpr int32_t kFirstExtraQueue = 26, kExtraQueues = 1024;
constexpr uint32_t kExtraQueueTag = 0x12480000;  // in the high bits of their indices

// The calling thread can run programs while this lives.
class HostThreadScope {
public:
    HostThreadScope();
    ~HostThreadScope();
    HostThreadScope(const HostThreadScope&) = delete;
    HostThreadScope& operator=(const HostThreadScope&) = delete;
    EContext* Context() const { return m_context; }  // null when there are too many, or the systems don't run

private:
    EContext* m_context;
    EContext* const m_outer;      // the thread's own; null for none
    RunQ* m_queue = nullptr;      // borrowed for this scope
    ThThread m_thread = nullptr;  // made known for it
};

void RecruitExtraThread(RunQ* queue);  // for an element that no thread comes for
size_t CountParkedThreads();           // that wait for a call to join
// Where more is ready than threads are there, they take turns. On each tick of the countdown.
void CheckExtraSystems();

RunQ* ExtraRunQ(int32_t index);                              // null for none
void ForEachExtraContext(void (*visit)(EContext& context));  // in use or not; any thread
size_t CountExtraSystems();                                  // in use
