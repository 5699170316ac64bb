#include "mgcore/linux/tracing/ThreadInfoMap.h"

#include <cstring>

namespace LinuxTracing {

void ThreadInfoMap::Update(uint32_t threadId, const std::string& name, int32_t priorityClass, uint64_t time,
                           bool sleeps) {
    m_threads[threadId] = {priorityClass, name, time, sleeps};
}

bool ThreadInfoMap::IsSleeping(uint32_t threadId) const {
    const auto found = m_threads.find(threadId);
    return found != m_threads.end() && found->second.sleeps;
}

std::vector<uint32_t> ThreadInfoMap::Serialize() const {
    std::vector<uint32_t> out;
    for (const auto& [id, info] : m_threads) {
        std::string text;
        if (IsIdleThreadId(id))
            text = "Null Thread [CPU " + std::to_string(~id) + "]";
        else if (!info.name.empty())
            text = info.name + " (" + std::to_string(id) + ")";
        out.insert(out.end(), {id, static_cast<uint32_t>(info.priorityClass), static_cast<uint32_t>(text.size())});
        const size_t start = out.size();
        out.resize(start + (text.size() + 3) / 4);
        if (!text.empty()) std::memcpy(&out[start], text.data(), text.size());
    }
    return out;
}

}  // namespace LinuxTracing
