// Numbers all sends of notifiers, so that a program knows which one it has seen last. The program keeps 32 bits of the
// number, but a month may bring more sends: a kept number stands for the latest send with these bits. A number that is
// kept again and again never becomes older than half of that range.
#pragma once
#include <algorithm>
#include <atomic>
#include <cstdint>

class SendNumbers {
public:
    explicit SendNumbers(uint64_t last = 0) : m_last(last) {}

    uint64_t Next() {  // by one thread at a time
        const uint64_t next = m_last + 1;
        return m_last = static_cast<uint32_t>(next) ? next : next + 1;  // 0 means that nothing has been seen
    }
    uint32_t Keep(uint64_t number) const {
        constexpr uint64_t kOldest = uint64_t{1} << 31;
        const uint64_t last = m_last;
        if (last > number + kOldest) number = last - kOldest;
        return std::max(static_cast<uint32_t>(number), 1u);
    }
    uint64_t Whole(uint32_t kept) const {
        const uint64_t last = m_last;
        const uint32_t age = static_cast<uint32_t>(last) - kept;
        return age <= last ? last - age : kept;
    }

private:
    std::atomic<uint64_t> m_last;
};
