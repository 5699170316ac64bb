// A time-out that several steps share.
#pragma once
#include "mgcore/Time.h"
#include "qxrt/NetworkRoutines.h"

inline SplitTimer StartSplitTimer(uint32_t timeoutMs) {
    return {1, MilliSecs(), timeoutMs};
}
// The rest of the time in milliseconds; UINT32_MAX for no limit.
inline uint32_t TimeLeft(const SplitTimer& timer) {
    const uint32_t elapsed = MilliSecs() - timer.startMs;
    if (timer.timeoutMs == UINT32_MAX) return UINT32_MAX;
    return elapsed < timer.timeoutMs ? timer.timeoutMs - elapsed : 0;
}
