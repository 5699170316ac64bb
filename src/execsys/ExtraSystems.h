// Execution systems that exist only while somebody needs them: a run queue and a thread of its own. Threads of hosts
// get one for the time of a call into a program; what the program starts then runs on that thread, unless it asks for
// another execution system.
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

// Helps where a call runs a library that doesn't come back, and its program has more to do. On each tick of the countdown.
void CheckExtraSystems();

RunQ* ExtraRunQ(int32_t index);                              // null for none
void ForEachExtraContext(void (*visit)(EContext& context));  // in use or not; any thread
size_t CountExtraSystems();      // in use
