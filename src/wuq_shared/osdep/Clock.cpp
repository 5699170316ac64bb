#include "wuq_shared/osdep/Clock.h"

#include <cerrno>
#include <cstdio>
#include <ctime>

namespace zd::pemso::osdep {

constexpr int64_t kNanosPerSecond = 1000000000;

TimeValue128 GetCurrentTimeStamp() {
    timespec now;
    clock_gettime(CLOCK_REALTIME, &now);
    int64_t seconds = now.tv_sec;
    TToStd(&seconds);
    return {static_cast<uint64_t>((static_cast<unsigned __int128>(now.tv_nsec) << 64) / kNanosPerSecond), seconds};
}

int64_t GetMonotonicTicks(int64_t tickNs) {
    timespec now;
    if (clock_gettime(CLOCK_MONOTONIC, &now)) return 0;
    const __int128 nanos = static_cast<__int128>(now.tv_sec) * kNanosPerSecond + now.tv_nsec;
    return static_cast<int64_t>(nanos / tickNs);
}

void SleepMilliseconds(uint32_t milliseconds) {
    timespec left{milliseconds / 1000, milliseconds % 1000 * 1000000L};
    while (clock_nanosleep(CLOCK_MONOTONIC, 0, &left, &left) == EINTR) {
    }
}

bool ReadRealTimeFlag(const char* file) {
    std::FILE* stream = std::fopen(file, "re");
    if (!stream) return false;
    const bool realTime = std::fgetc(stream) == '1';
    std::fclose(stream);
    return realTime;
}

bool IsRealTimeKernel() {
    static const bool realTime = ReadRealTimeFlag("/sys/kernel/realtime");
    return realTime;
}

}  // namespace zd::pemso::osdep
