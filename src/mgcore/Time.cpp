/*
 * Reads the system clocks and does arithmetic on three kinds of time: a millisecond tick that
 * wraps at 32 bits, an absolute time in seconds since 1904 with a 64-bit binary fraction, and an
 * elapsed time in seconds and nanoseconds since loading. Ticks and elapsed times come from the
 * monotonic clock, so setting the date doesn't disturb them; the current absolute time follows the
 * wall clock. A packed elapsed time is one 64-bit number: adding and subtracting unpack it, use
 * the functions for the struct and pack the result again.
 */
#include "mgcore/Time.h"

#include <sys/time.h>

#include <ctime>

namespace {

// 66 years with 17 leap days, so 24107 days of 86400 seconds.
constexpr int64_t kSecondsFrom1904To1970 = 2082844800;
constexpr int64_t kFileTicksPerSecond = 10000000;
// 110667 days of 86400 seconds, in ticks of 100 ns.
constexpr int64_t FileTimeEpochOffset = 95616288000000000;  // ticks from 1601 to 1904
constexpr int32_t kNanosPerSecond = 1000000000;

timespec Monotonic() {
    timespec now;
    clock_gettime(CLOCK_MONOTONIC, &now);
    return now;
}

const uint32_t gLoadSeconds = static_cast<uint32_t>(Monotonic().tv_sec);

// part / whole of a second as a binary fraction, rounded down.
uint64_t BinaryFraction(uint64_t part, uint64_t whole) {
    // The shift needs 128 bits. part must be less than whole, or the quotient doesn't fit into 64
    // bits; 500000 of 1000000 gives 2^63, one half.
    return static_cast<uint64_t>((static_cast<unsigned __int128>(part) << 64) / whole);
}

ElapsedTimeSpec Unpack(PackedElapsedTime t) {
    return {static_cast<uint32_t>(t >> 32), static_cast<int32_t>(static_cast<uint32_t>(t))};
}
PackedElapsedTime Pack(const ElapsedTimeSpec& t) {
    // The cast to uint32_t keeps negative nanoseconds from spreading their sign bits over the
    // seconds.
    return uint64_t{t.seconds} << 32 | static_cast<uint32_t>(t.nanoseconds);
}

}  // namespace

int64_t MonotonicMs() {
    const timespec now = Monotonic();
    return int64_t{now.tv_sec} * 1000 + now.tv_nsec / 1000000;
}
int64_t UnwrapMs(uint32_t tick) {
    constexpr int64_t kLateBy = 100;
    timespec roughly;  // cheaper to read, and some milliseconds late
    clock_gettime(CLOCK_MONOTONIC_COARSE, &roughly);
    // A time before now would be wrong: from there the longest delay, 2^31 - 1, would seem to be over.
    const int64_t near = int64_t{roughly.tv_sec} * 1000 + roughly.tv_nsec / 1000000 + kLateBy;
    // Adds the signed 32-bit distance to the full time. If near is 2^32 + 50 and tick is
    // 4294967290, the distance is -56 and the result 2^32 - 6, before the wrap.
    return near + MillisecCmp(tick, static_cast<uint32_t>(near));
}
int64_t UnwrapDate(uint32_t seconds) {
    constexpr int64_t kFirst = kSecondsFrom1904To1970 - 86400;  // a day earlier, for any time zone
    // 100 becomes 4294967396, a time in 2040, while 2082844800 (the start of 1970) stays as it is.
    return seconds && seconds < kFirst ? seconds + (int64_t{1} << 32) : seconds;
}
uint32_t MilliSecs() {
    return static_cast<uint32_t>(MonotonicMs());
}
int32_t MillisecCmp(uint32_t a, uint32_t b) {
    // The difference is taken modulo 2^32, so 5 counts as 6 ms after 4294967295. The sign is right
    // only for ticks less than 2^31 ms apart.
    return static_cast<int32_t>(a - b);
}

void GetCurrentATime128(ATime128* out) {
    *out = {0, 0};
    timeval now;
    // On failure the caller gets the time 0, not an undefined one.
    if (gettimeofday(&now, nullptr) != 0) return;
    out->seconds = now.tv_sec;
    TToStd(&out->seconds);
    out->fraction = BinaryFraction(static_cast<uint64_t>(now.tv_usec), 1000000);
}

void TToStd(int64_t* seconds) {
    // The builtin stores the wrapped sum on overflow, where a plain signed addition would be
    // undefined.
    __builtin_add_overflow(*seconds, kSecondsFrom1904To1970, seconds);
}
void StdToT(int64_t* seconds) {
    __builtin_sub_overflow(*seconds, kSecondsFrom1904To1970, seconds);
}

void ATime128GetWords(const ATime128* t, uint32_t* secondsHigh, uint32_t* secondsLow, uint32_t* fractionHigh,
                      uint32_t* fractionLow) {
    if (secondsHigh) *secondsHigh = static_cast<uint32_t>(t->seconds >> 32);
    if (secondsLow) *secondsLow = static_cast<uint32_t>(t->seconds);
    if (fractionHigh) *fractionHigh = static_cast<uint32_t>(t->fraction >> 32);
    if (fractionLow) *fractionLow = static_cast<uint32_t>(t->fraction);
}
int64_t ATime128GetSeconds(const ATime128* t) {
    return t->seconds;
}
uint64_t ATime128GetFraction(const ATime128* t) {
    return t->fraction;
}
void ATime128SetSeconds(ATime128* t, int64_t seconds) {
    t->seconds = seconds;
}
void ATime128SetFraction(ATime128* t, uint64_t fraction) {
    t->fraction = fraction;
}
double ATime128SecondsToDouble(const ATime128* t) {
    return static_cast<double>(t->seconds);
}
double ATime128FractionToDouble(const ATime128* t) {
    // Keeps as many bits as a double has, which never rounds up to 1.
    return static_cast<double>(t->fraction >> 11) * 0x1p-53;
}

void ATime128FromFileTime(ATime128* out, uint32_t high, uint32_t low) {
    // 128 bits hold every unsigned 64-bit tick count and also the negative results for times
    // before 1904.
    const __int128 ticks = static_cast<__int128>(uint64_t{high} << 32 | low) - FileTimeEpochOffset;
    int64_t rest = static_cast<int64_t>(ticks % kFileTicksPerSecond);
    out->seconds = static_cast<int64_t>(ticks / kFileTicksPerSecond);
    // Division truncates towards zero, but the fraction has to count upwards. One tick before 1904
    // gives 0 seconds and rest -1, which becomes -1 seconds and 9999999 ticks.
    if (rest < 0) {
        rest += kFileTicksPerSecond;
        out->seconds--;
    }
    out->fraction = BinaryFraction(static_cast<uint64_t>(rest), kFileTicksPerSecond);
}

void ElapsedNow(ElapsedTimeSpec* out) {
    const timespec now = Monotonic();
    *out = {static_cast<uint32_t>(now.tv_sec) - gLoadSeconds, static_cast<int32_t>(now.tv_nsec)};
}

void ElapsedDiff(const ElapsedTimeSpec* a, const ElapsedTimeSpec* b, ElapsedTimeSpec* out) {
    // A local result lets out be the same object as a or b, as PackedElapsedSub needs. 5.2 s - 3.7
    // s gives 2 s and -500000000 ns, and after the borrow 1 s and 500000000 ns.
    ElapsedTimeSpec result{a->seconds - b->seconds, a->nanoseconds - b->nanoseconds};
    if (result.nanoseconds < 0) {
        result.seconds--;
        result.nanoseconds += kNanosPerSecond;
    }
    *out = result;
}

uint32_t ElapsedSum(const ElapsedTimeSpec* a, const ElapsedTimeSpec* b, ElapsedTimeSpec* out) {
    // With both nanoseconds below 10^9 the sum fits into int32_t, and one carry is enough.
    ElapsedTimeSpec result{a->seconds + b->seconds, a->nanoseconds + b->nanoseconds};
    if (result.nanoseconds >= kNanosPerSecond) {
        result.seconds++;
        result.nanoseconds -= kNanosPerSecond;
    }
    *out = result;
    return result.seconds;
}

// The seconds of a negative difference are rounded down: the nanoseconds always count upwards.
double ElapsedToSeconds(const ElapsedTimeSpec* t) {
    // Reads the seconds as signed: 4294967295 s and 500000000 ns give -0.5.
    return static_cast<int32_t>(t->seconds) + t->nanoseconds / 1e9;
}

void ElapsedClear(ElapsedTimeSpec* t) {
    *t = {0, 0};
}

int32_t ElapsedCompare(const ElapsedTimeSpec* a, const ElapsedTimeSpec* b) {
    // Compares as unsigned, with the seconds in the upper half. A negative difference therefore
    // ranks above the positive ones.
    const PackedElapsedTime x = Pack(*a), y = Pack(*b);
    return x < y ? -1 : x > y;
}

void PackedElapsedNow(PackedElapsedTime* out) {
    ElapsedTimeSpec now;
    ElapsedNow(&now);
    *out = Pack(now);
}
void PackedElapsedInit(PackedElapsedTime* out, int32_t mode) {
    if (mode == 1)
        PackedElapsedNow(out);
    else
        PackedElapsedClear(out);
}
void PackedElapsedClear(PackedElapsedTime* t) {
    *t = 0;
}
void PackedElapsedCopy(PackedElapsedTime* out, const PackedElapsedTime* in) {
    *out = *in;
}
void PackedElapsedAdd(PackedElapsedTime* a, const PackedElapsedTime* b) {
    ElapsedTimeSpec x = Unpack(*a), y = Unpack(*b);
    ElapsedSum(&x, &y, &x);
    *a = Pack(x);
}
void PackedElapsedSub(PackedElapsedTime* a, const PackedElapsedTime* b) {
    ElapsedTimeSpec x = Unpack(*a), y = Unpack(*b);
    ElapsedDiff(&x, &y, &x);
    *a = Pack(x);
}
double PackedElapsedToSeconds(const PackedElapsedTime* t) {
    const ElapsedTimeSpec time = Unpack(*t);
    return ElapsedToSeconds(&time);
}
