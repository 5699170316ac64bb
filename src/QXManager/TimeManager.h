// Converts time stamps to calendar dates and back, for all years from 1600 to 9999. The C library's rules for local
// time are also used for years that it cannot handle. Functions for external code stand in qxrt/Time.h.
#pragma once
#include <ctime>
#include <string>

#include "mgcore/Time.h"

constexpr int64_t kEarliestTime = -9593251200;  // 1600-01-01 00:00:00 UTC, in seconds since 1904
constexpr int64_t kLatestTime = 255485116799;   // 9999-12-31 15:59:59 UTC

// These two answer kErrBadArg, and a time stamp of 0, for a date that does not exist.
MgErr ATime128ToBrokenDownTime(const ATime128& time, tm* fields, bool utc);
MgErr BrokenDownTimeToATime128(const tm& fields, uint64_t fraction, ATime128* time, bool utc);
int32_t LastDayOfMonth(int32_t year, int32_t month);
bool IsSupportedTime(const ATime128& time);
void ClampATime128(ATime128* time);  // moves it to the nearest supported time

// Writes a fraction as "0.75", with exactly so many digits. It is never rounded up to the next second.
std::string ATimeFractionToText(uint64_t fraction, int32_t digits, char decimalPoint);

// The answers of DateCString and TimeCString. Programs ask for them on many threads, so there is no shared buffer.
struct ShortTimeText {
    char text[128];
};
ShortTimeText DateText(uint32_t seconds, int32_t mode);
ShortTimeText ClockText(uint32_t seconds, bool withSeconds);
