/* The engine's clocks: a millisecond tick, time stamps, and elapsed times for measuring.
 *
 *     ATime128 now;
 *     QXDateRec date;
 *     GetCurrentATime128(&now);
 *     if (!ATime128ToQXDateRec(&now, 0, &date)) printf("%d:%02d\n", date.hour, date.minute);
 */
#ifndef QXRT_TIME_H
#define QXRT_TIME_H

#include "qxrt/MgTypes.h"

/* A monotonic clock that starts again at 0 every 49.7 days: only use differences. */
QX_EXPORT uint32_t MilliSecs(void);
QX_EXPORT int32_t MillisecCmp(uint32_t a, uint32_t b); /* above 0 when a is later */

/* Time stamps: seconds since 1904-01-01 00:00:00 UTC, as a signed 128-bit number in units of 2^-64 seconds. */
typedef struct {
    uint64_t fraction;
    int64_t seconds;
} ATime128;

QX_EXPORT void GetCurrentATime128(ATime128* out);
QX_EXPORT void TToStd(int64_t* seconds); /* converts from seconds since 1970 to seconds since 1904 */
QX_EXPORT void StdToT(int64_t* seconds); /* converts from seconds since 1904 to seconds since 1970 */
/* Outputs may be null. */
QX_EXPORT void ATime128GetWords(const ATime128* t, uint32_t* secondsHigh, uint32_t* secondsLow, uint32_t* fractionHigh,
                                uint32_t* fractionLow);
QX_EXPORT int64_t ATime128GetSeconds(const ATime128* t);
QX_EXPORT uint64_t ATime128GetFraction(const ATime128* t);
QX_EXPORT void ATime128SetSeconds(ATime128* t, int64_t seconds);
QX_EXPORT void ATime128SetFraction(ATime128* t, uint64_t fraction);
QX_EXPORT double ATime128SecondsToDouble(const ATime128* t);  /* only the whole seconds */
QX_EXPORT double ATime128FractionToDouble(const ATime128* t); /* only the fraction, from 0 to 1 */
/* High, low: 100 ns ticks since 1601-01-01. */
QX_EXPORT void ATime128FromFileTime(ATime128* out, uint32_t high, uint32_t low);

/* Time stamps and numbers of seconds, given by their type codes (qxrt/Numerics.h); code 84 is a time stamp. Numbers
 * outside of the range of time stamps are limited to it. */
QX_EXPORT void AddAbsTime(const ATime128* t, int16_t type, const void* seconds, ATime128* out);
/* Subtracts a number of seconds. If type isn't a number, it subtracts another time stamp, and out is a double. */
QX_EXPORT void SubAbsTime(const ATime128* t, int16_t type, const void* subtrahend, void* out);
/* Converts a number to a time stamp, or with toTime 0 the other way. Integers get the seconds, rounded down: I32 and
 * U32 the low bits, the others the nearest value that they can hold. */
QX_EXPORT void ConvertTime(ATime128* t, int16_t type, void* number, int32_t toTime);
QX_EXPORT int32_t CmpTime(int16_t typeOfA, const void* a, int16_t typeOfB, const void* b); /* -1, 0 or 1 */

/* A date, in local time or UTC. Days of the week count from 1 for Sunday, days of the year from 1. */
typedef struct {
    double fraction; /* of a second */
    int32_t second;
    int32_t minute;
    int32_t hour;
    int32_t day;
    int32_t month; /* from 1 */
    int32_t year;
    int32_t weekday;
    int32_t yearDay;
    int32_t isDST; /* daylight saving; below 0 when unknown */
} QXDateRec;
/* Convert dates to time stamps and back. 1 for a date that doesn't exist. */
QX_EXPORT MgErr QXDateRecToATime128(const QXDateRec* date, int32_t utc, ATime128* out);
QX_EXPORT MgErr ATime128ToQXDateRec(const ATime128* t, int32_t utc, QXDateRec* date);

/* A date in local time; it is converted to and from whole seconds since 1904. */
typedef struct {
    int32_t second;
    int32_t minute;
    int32_t hour;
    int32_t day;
    int32_t month;
    int32_t year;
    int32_t weekday;
    int32_t yearDay;
    int32_t isDST;
} DateRec;
QX_EXPORT uint32_t DateToSecs(const DateRec* date);
QX_EXPORT void SecsToDate(uint32_t seconds, DateRec* date);
QX_EXPORT uint32_t TimeInSecs(void); /* the present time */
QX_EXPORT void GetFloat64Time(double* seconds);

/* Format local times. Each function has one buffer, which its next call overwrites. */
QX_EXPORT const char* DateCString(uint32_t seconds, int32_t mode); /* 0 short, 1 long, 2 abbreviated */
QX_EXPORT const char* TimeCString(uint32_t seconds, int32_t withSeconds);
QX_EXPORT const char* ASCIITime(uint32_t seconds); /* date and time */

/* Elapsed time: seconds since the library was loaded, by the monotonic clock. */
typedef struct {
    uint32_t seconds;
    int32_t nanoseconds; /* 0 to 999999999 */
} ElapsedTimeSpec;

QX_EXPORT void ElapsedNow(ElapsedTimeSpec* out);
/* Out is a - b. */
QX_EXPORT void ElapsedDiff(const ElapsedTimeSpec* a, const ElapsedTimeSpec* b, ElapsedTimeSpec* out);
QX_EXPORT uint32_t ElapsedSum(const ElapsedTimeSpec* a, const ElapsedTimeSpec* b,
                              ElapsedTimeSpec* out); /* gets the seconds */
QX_EXPORT double ElapsedToSeconds(const ElapsedTimeSpec* t);
QX_EXPORT void ElapsedClear(ElapsedTimeSpec* t);
QX_EXPORT int32_t ElapsedCompare(const ElapsedTimeSpec* a, const ElapsedTimeSpec* b); /* -1, 0 or 1 */

/* Elapsed time in one word: seconds in the high 32 bits, nanoseconds in the low ones. */
typedef uint64_t PackedElapsedTime;

QX_EXPORT void PackedElapsedNow(PackedElapsedTime* out);
QX_EXPORT void PackedElapsedInit(PackedElapsedTime* out, int32_t mode); /* mode 1: the present time; otherwise 0 */
QX_EXPORT void PackedElapsedClear(PackedElapsedTime* t);
QX_EXPORT void PackedElapsedCopy(PackedElapsedTime* out, const PackedElapsedTime* in);
QX_EXPORT void PackedElapsedAdd(PackedElapsedTime* a, const PackedElapsedTime* b);
QX_EXPORT void PackedElapsedSub(PackedElapsedTime* a, const PackedElapsedTime* b);
QX_EXPORT double PackedElapsedToSeconds(const PackedElapsedTime* t);

#endif
