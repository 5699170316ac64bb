/*
 * Polls a caller's test for about 20 microseconds and keeps score in m_left of whether that paid
 * off lately.
 */
#include "mgcore/BriefWatch.h"

#include <algorithm>
#include <chrono>

bool BriefWatch::IsWorthIt() {
    constexpr int32_t kWaitsBetween = 64;
    // m_waits advances only while m_left is 0; every 64th such wait looks again.
    return m_left.load(std::memory_order_relaxed) > 0 || ++m_waits % kWaitsBetween == 0;
}

bool BriefWatch::For(bool (*hasCome)(const void* what), const void* what) {
    constexpr int32_t kMostLeft = 8, kLooksBetween = 16;
    constexpr std::chrono::microseconds kLongest(20);
    const auto end = std::chrono::steady_clock::now() + kLongest;
    bool has = hasCome(what);
    while (!has && std::chrono::steady_clock::now() < end) {
        for (int32_t i = 0; i < kLooksBetween && !has; i++) {
            __builtin_ia32_pause();
            has = hasCome(what);
        }
    }
    // A success allows 8 failures; the eighth in a row brings m_left to 0.
    m_left.store(has ? kMostLeft : std::max(m_left.load(std::memory_order_relaxed) - 1, 0), std::memory_order_relaxed);
    return has;
}
