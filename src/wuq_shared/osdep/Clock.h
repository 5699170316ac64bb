// Clocks, sleeping, and whether the kernel is a real-time one.
#pragma once
#include "qxrt/Time.h"

namespace zd::pemso {

using TimeValue128 = ATime128;
constexpr TimeValue128 kLargestTime{UINT64_MAX, INT64_MAX};
constexpr TimeValue128 kSmallestTime{0, INT64_MIN};

namespace osdep {

TimeValue128 GetCurrentTimeStamp();
int64_t GetMonotonicTicks(int64_t tickNs);  // 0 when the clock can't be read
void SleepMilliseconds(uint32_t milliseconds);

bool IsRealTimeKernel();
bool ReadRealTimeFlag(const char* file);  // whether the file begins with "1"

}  // namespace osdep
}  // namespace zd::pemso
