// Collects what a trace tells about each thread.
#pragma once
#include <map>
#include <string>
#include <vector>

#include "mgcore/MgTypes.h"

namespace LinuxTracing {

class ThreadInfoMap {
public:
    void Update(uint32_t threadId, const std::string& name, int32_t priorityClass, uint64_t time, bool sleeps);
    bool IsSleeping(uint32_t threadId) const;
    void Clear() { m_threads.clear(); }

    // Writes for each thread: its id | its priority class | length of the text | the text, filled up to whole words.
    std::vector<uint32_t> Serialize() const;

private:
    struct Info {
        int32_t priorityClass;
        std::string name;
        uint64_t lastTime;
        bool sleeps;
    };
    std::map<uint32_t, Info> m_threads;
};

// Idle tasks get an id for each processor, since the kernel's id is the same for all.
constexpr uint32_t IdleThreadId(uint32_t cpu) {
    return ~cpu;
}
constexpr bool IsIdleThreadId(uint32_t id) {
    return id >= 0x80000000;
}

}  // namespace LinuxTracing
