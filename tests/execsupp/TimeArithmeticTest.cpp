/*
 * Checks the conversion of numbers to and from 128-bit timestamps, and their sums, differences and
 * order. A timestamp is an unsigned fraction in units of 2^-64 s followed by signed whole seconds,
 * and its value is the sum of both, so -1.5 is written {kHalf, -2}. ToTime and FromTime wrap the
 * two directions of one conversion call, and the tests compare the results bit by bit.
 */
#include <gtest/gtest.h>

#include <cmath>
#include <cstring>
#include <ostream>

#include "DebugCapture.h"
#include "qxrt/Numerics.h"
#include "qxrt/Time.h"

// This and PrintTo stand outside the unnamed namespace because gtest finds them by
// argument-dependent lookup, which would not look in there.
static bool operator==(const ATime128& a, const ATime128& b) {
    return a.seconds == b.seconds && a.fraction == b.fraction;
}
static void PrintTo(const ATime128& t, std::ostream* out) {
    *out << t.seconds << " s, " << t.fraction;
}

namespace {

constexpr uint64_t kHalf = uint64_t{1} << 63;
constexpr int16_t kTimeStamp = 84;

template <class T>
ATime128 ToTime(int16_t type, T number) {
    // The odd start value makes a conversion that writes nothing, or just one half, show up as a
    // wrong result.
    ATime128 t = {7, 7};
    ConvertTime(&t, type, &number, 1);
    return t;
}
template <class T>
T FromTime(int16_t type, ATime128 t) {
    T number = 0;
    ConvertTime(&t, type, &number, 0);
    return number;
}

TEST(TimeArithmeticTest, NumbersToTimeStamps) {
    const ATime128 largest = {UINT64_MAX, INT64_MAX}, smallest = {0, INT64_MIN},
                   largestFromExtended = {0, INT64_MAX - UINT32_MAX};
    EXPECT_EQ((ATime128{kHalf, -2}), ToTime(kNumDouble, -1.5));
    EXPECT_EQ((ATime128{0, -3}), ToTime(kNumI8, int8_t{-3}));
    EXPECT_EQ((ATime128{0, INT64_MAX}), ToTime(kNumI64, INT64_MAX)) << "no double on the way";
    // 2^63 is one more than the seconds can hold, so it is held at INT64_MAX with no fraction.
    EXPECT_EQ((ATime128{0, INT64_MAX}), ToTime(kNumU64, kHalf));
    for (const double great : {1e19, 1e300, HUGE_VAL, std::nan(""), -std::nan("")})
        EXPECT_EQ(largest, ToTime(kNumDouble, great)) << great;
    for (const double small : {-0x1p63, -1e300, -HUGE_VAL}) EXPECT_EQ(smallest, ToTime(kNumDouble, small)) << small;
    // An extended number that is too great ends at a lower limit than a double does, and NaN
    // counts as too great in both.
    for (const long double great : {0x1p63L, HUGE_VALL, std::nanl("")})
        EXPECT_EQ(largestFromExtended, ToTime(kNumExtended, great));
    for (const long double small : {-0x1p63L, -HUGE_VALL}) EXPECT_EQ(smallest, ToTime(kNumExtended, small));
    EXPECT_EQ((ATime128{1, 0}), ToTime(kNumExtended, 0x1.8p-64L));
    EXPECT_EQ((ATime128{UINT64_MAX, -1}), ToTime(kNumExtended, -0x1p-64L));
    // This is 2^61 - 1 whole seconds and a quarter, which needs 63 significant bits; a double on
    // the way would lose the quarter.
    EXPECT_EQ((ATime128{uint64_t{1} << 62, (int64_t{1} << 61) - 1}), ToTime(kNumExtended, 0x1p61L - 0.75L));
}

TEST(TimeArithmeticTest, TimeStampsToNumbers) {
    EXPECT_EQ(-1, FromTime<int32_t>(kNumI32, {kHalf, -1}));
    EXPECT_EQ(1, FromTime<int32_t>(kNumI32, {UINT64_MAX, 1}));
    EXPECT_EQ(255, FromTime<uint8_t>(kNumU8, {0, 300}));
    EXPECT_EQ(-128, FromTime<int8_t>(kNumI8, {0, -300}));
    EXPECT_EQ(0, FromTime<uint16_t>(kNumU16, {0, -5}));
    // Unlike the narrower types above, which stop at their limits, a uint32_t keeps the low 32
    // bits: 2^32 + 7 gives 7.
    EXPECT_EQ(7u, FromTime<uint32_t>(kNumU32, {0, (int64_t{1} << 32) + 7}));
    EXPECT_EQ(0u, FromTime<uint64_t>(kNumU64, {kHalf, -1}));
    EXPECT_EQ(-0.5, FromTime<double>(kNumDouble, {kHalf, -1}));
    EXPECT_EQ(1.25f, FromTime<float>(kNumSingle, {kHalf / 2, 1}));
    for (const long double x : {0.0L, -0x1p63L, 0x1p-64L, -0x1.23456789p30L, 1.5L}) {
        const long double back = FromTime<long double>(kNumExtended, ToTime(kNumExtended, x));
        EXPECT_EQ(x, back);
    }
    // The 64 bits of the mantissa hold 63 bits of seconds and one of the fraction, which gives
    // 2^63 - 0.5. Rounding up would give 2^63.
    EXPECT_EQ(0x1.fffffffffffffffep62L, FromTime<long double>(kNumExtended, {UINT64_MAX, INT64_MAX}))
        << "cut off, not rounded";
    DebugCapture capture;
    EXPECT_EQ(0, FromTime<double>(kNumComplexDouble, {0, 5}));
    EXPECT_TRUE(capture.Has(kDWarn, "Conversion from timestamp to 13 type not supported"));
}

TEST(TimeArithmeticTest, SumsDifferencesAndOrder) {
    const ATime128 t = {kHalf + kHalf / 2, 10}, later = {kHalf + kHalf / 2, 11};
    const double seconds = 1.5;
    ATime128 out;
    AddAbsTime(&t, kNumDouble, &seconds, &out);
    // 10.75 + 1.5 = 12.25: the fractions 0.75 and 0.5 overflow 64 bits, leave 0.25 and carry one
    // second.
    EXPECT_EQ((ATime128{kHalf / 2, 12}), out);
    SubAbsTime(&out, kNumDouble, &seconds, &out);
    EXPECT_EQ(t, out);
    double difference;
    SubAbsTime(&t, kTimeStamp, &later, &difference);
    EXPECT_EQ(-1, difference);

    const int64_t eleven = 11;
    // The fraction counts in the comparison: 10.75 is below 11, and 11.75 on the next line is
    // above it, although its whole seconds are equal to 11.
    EXPECT_EQ(-1, CmpTime(kTimeStamp, &t, kNumI64, &eleven));
    EXPECT_EQ(1, CmpTime(kTimeStamp, &later, kNumI64, &eleven));
    EXPECT_EQ(0, CmpTime(kTimeStamp, &t, kTimeStamp, &t));
    DebugCapture capture;
    EXPECT_EQ(-1, CmpTime(50, nullptr, kNumI64, &eleven));
    EXPECT_TRUE(capture.Has(kDWarn, "Bad xtype in CmpTime"));
}

}  // namespace
