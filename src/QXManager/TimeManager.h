// Time stamps as calendar dates and back, for all years from 1600 to 9999: the C library's rules for local time serve
// also the years that it cannot handle. Functions for external code stand in qxrt/Time.h.
#pragma once
#include <ctime>
#include <string>

#include "mgcore/Time.h"

constexpr int64_t kEarliestTime = -9593251200;  // 1600-01-01 00:00:00 UTC, in seconds since 1904
constexpr int64_t kLatestTime = 255485116799;   // 9999-12-31 15:59:59 UTC

// 0, or 1 for a date that does not exist; the time stamp is 0 then.
MgErr ATime128ToBrokenDownTime(const ATime128& time, tm* fields, bool utc);
MgErr BrokenDownTimeToATime128(const tm& fields, uint64_t fraction, ATime128* time, bool utc);
int32_t LastDayOfMonth(int32_t year, int32_t month);
bool IsSupportedTime(const ATime128& time);
void ClampATime128(ATime128* time);  // into the supported range

// "0.75": exactly so many digits, never rounded up to the next second.
std::string ATimeFractionToText(uint64_t fraction, int32_t digits, char decimalPoint);

// What DateCString and TimeCString answer, for programs, which ask on many threads.
struct ShortTimeText {
    char text[128];
};
ShortTimeText DateText(uint32_t seconds, int32_t mode);
ShortTimeText ClockText(uint32_t seconds, bool withSeconds);
