/*
 * Checks the 16-byte stored form of extended numbers, the sorting of numbers into finite, infinite
 * and NaN, and the conversions to integers, which round and then pin to the range of the target.
 */
#include "mgcore/FloatingPointSupport.h"

#include <cmath>
#include <cstring>

#include "mgcore/FloatingPointConstants.h"
#include "mgcore/Numerics.h"

namespace {

TEST(FloatingPointSupportTest, StoredExtendedNumbersComeBack) {
    // The stored form is big-endian: sign and exponent 0x3FFF, then a fraction of zeros without
    // the leading one bit.
    const uint8_t one[16] = {0x3F, 0xFF};
    uint8_t stored[16];
    const long double numbers[] = {1, -0.0L, 0, -1.5L, 0x1p-16445L, -0x1p-16445L, 0x1p-16382L, 1e4932L,
                                   FPConstExtNegInf()};
    for (long double number : numbers) {
        long double back = 0;
        FlattenExtended(&number, stored);
        if (number == 1) {
            EXPECT_EQ(0, std::memcmp(one, stored, 16));
        }
        stored[12] = 0xAA;  // ignored
        UnflattenExtended(stored, &back);
        // Compares bytes because == can't tell -0 from 0.
        EXPECT_EQ(0, std::memcmp(&number, &back, kExtendedSize)) << number;
    }
}

TEST(FloatingPointSupportTest, Classifies) {
    const double minusInfinity = FPConstDoubleNegInf(), nan = FPConstDoubleNaN();
    // The exponent is all ones, but the explicit integer bit is clear. The processor takes no such
    // pattern for an infinity, so it counts as NaN.
    const uint8_t pseudoInfinity[10] = {0, 0, 0, 0, 0, 0, 0, 0, 0xFF, 0x7F};
    const long double infinity = FPConstExtPosInf();
    EXPECT_EQ(kFloatNegInf, ClassifyFloatNumber(&minusInfinity, kNumDouble));
    EXPECT_EQ(kFloatNaN, ClassifyFloatNumber(&nan, kNumDouble));
    EXPECT_EQ(kFloatNaN, ClassifyFloatNumber(pseudoInfinity, kNumExtended));
    EXPECT_EQ(kFloatPosInf, ClassifyFloatNumber(&infinity, kNumExtended));
    // For an integer type the bits don't matter: each value is finite.
    EXPECT_EQ(kFloatFinite, ClassifyFloatNumber(&nan, kNumU64));
}

TEST(FloatingPointSupportTest, ConvertsForCompiledCode) {
    EXPECT_EQ(127, Float64ToInt8(127.6));
    EXPECT_EQ(-128, Float64ToInt8(-128.4));
    // Ties go to the even neighbour, so 2.5 gives 2.
    EXPECT_EQ(2, Float64ToInt8(2.5));
    EXPECT_EQ(127, Float64ToInt8(NAN));
    EXPECT_EQ(0, Float64ToUInt8(-0.3));
    EXPECT_EQ(4294967295u, Float64ToUInt32(4294967294.6));
    EXPECT_EQ(INT64_MAX, Float64ToInt64(9223372036854775807.0));
    EXPECT_EQ(INT64_MIN, Float64ToInt64(-1e300));
    EXPECT_EQ(uint64_t{1} << 63, Float64ToUInt64(0x1p63));
    EXPECT_EQ(~uint64_t{0}, Float64ToUInt64(1e30));
    // 2^64 - 6 needs the 64-bit mantissa and lies above INT64_MAX, so neither a double nor a
    // signed conversion would do.
    EXPECT_EQ(~uint64_t{0} - 5, Float80ToUInt64(0x1p64L - 6));
    EXPECT_EQ(18446744073709551616.0, UInt64ToFloat64(~uint64_t{0}));
    uint8_t byte;
    EXPECT_EQ(0, X87StoreNumeric(kNumU8, {300, 0}, &byte));
    EXPECT_EQ(255, byte);
    EXPECT_EQ(0, X87StoreNumeric(kNumU8, {-5, 0}, &byte));
    EXPECT_EQ(0, byte);
}

}  // namespace
