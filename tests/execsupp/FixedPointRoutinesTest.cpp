/*
 * Checks division, square roots and conversion of reals for fixed-point numbers, against values
 * worked out by hand and against wider arithmetic on random numbers with fixed seeds. Division and
 * roots give an overflow word, 64 bits in two halves and a rounding word for the part below the
 * lowest bit, where 0x80000000 is exactly half. Divide and Root wrap the long argument lists and
 * gather these outputs in a Result, which the tests compare as a whole or by parts.
 */
#include "qxrt/FixedPoint.h"

#include <gtest/gtest.h>

#include <cmath>
#include <cstring>
#include <ostream>
#include <random>

#include "DebugCapture.h"

namespace {

using UInt128 = unsigned __int128;

struct Result {
    // Starts at 7 so that an output the routine leaves alone is told from a zero it wrote.
    uint32_t overflow = 7, high = 7, low = 7, rounding = 7;
    bool operator==(const Result&) const = default;
    uint64_t Bits() const { return uint64_t{high} << 32 | low; }
};
void PrintTo(const Result& r, std::ostream* out) {
    *out << std::hex << r.overflow << " : " << r.high << ' ' << r.low << " : " << r.rounding;
}

// Stands for bits * 2^exponent; a signed one holds two's complement, so ~5 is -6.
struct Number {
    uint64_t bits;
    int32_t exponent;
    bool isSigned;
};

// Takes 32, 6432 or 6464 for the widths of the two operands; the first form passes low words only.
Result Divide(int32_t form, const Number& x, const Number& y, int32_t exponent) {
    Result r;
    const auto high = [](const Number& n) { return static_cast<uint32_t>(n.bits >> 32); };
    const auto low = [](const Number& n) { return static_cast<uint32_t>(n.bits); };
    if (form == 32)
        RTFXPDiv32by16(low(x), x.exponent, x.isSigned, low(y), y.exponent, y.isSigned, &r.overflow, &r.high, &r.low,
                       exponent, &r.rounding);
    else if (form == 6432)
        RTFXPDiv64by32(high(x), low(x), x.exponent, x.isSigned, low(y), y.exponent, y.isSigned, &r.overflow, &r.high,
                       &r.low, exponent, &r.rounding);
    else
        RTFXPDiv64by64(high(x), low(x), x.exponent, x.isSigned, high(y), low(y), y.exponent, y.isSigned, &r.overflow,
                       &r.high, &r.low, exponent, &r.rounding);
    return r;
}

TEST(FixedPointRoutinesTest, Division) {
    const uint32_t all = ~uint32_t{0};
    for (const int32_t form : {32, 6432, 6464}) {
        EXPECT_EQ((Result{0, 0, 2, 0}), Divide(form, {6, 0, false}, {3, 0, false}, 0)) << form;
        EXPECT_EQ((Result{0, 0, 0, 0x80000000}), Divide(form, {1, 0, false}, {2, 0, false}, 0)) << form;
        // -6 / 3 is -2: the sign fills the overflow word and the high half, and ~1 is the low word
        // of -2.
        EXPECT_EQ((Result{all, all, ~1u, 0}), Divide(form, {~uint64_t{5}, 0, true}, {3, 0, false}, 0)) << form;
        EXPECT_EQ((Result{0, 0, 2, 0}), Divide(form, {~uint64_t{5}, 0, true}, {~uint64_t{2}, 0, true}, 0)) << form;
        // Dividing by zero puts the sign of the dividend in the overflow word: 0x7FFFFFFF for 6,
        // all ones for -1.
        EXPECT_EQ((Result{0x7FFFFFFF, 0, 0, 0}), Divide(form, {6, 0, true}, {0, 0, true}, 0)) << form;
        EXPECT_EQ((Result{all, 0, 0, 0}), Divide(form, {~uint64_t{0}, 0, true}, {0, 0, false}, 0)) << form;
        // 64 * 2^-500 is far below the lowest bit, yet rounding is not 0, so the result does not
        // pass for exact.
        EXPECT_EQ((Result{0, 0, 0, 2}), Divide(form, {64, 0, false}, {1, 0, false}, 500)) << form;
        // In units of 2^-2 the third is 4/3: 1, and a rest below half.
        const Result third = Divide(form, {1, 0, false}, {3, 0, false}, -2);
        EXPECT_EQ(1u, third.low) << form;
        EXPECT_TRUE(third.rounding > 0 && third.rounding < 0x80000000) << form;
    }
    DebugCapture capture;
    // This form counts only 16 bits of the divisor, so 0x10000 is a zero to it.
    EXPECT_EQ((Result{0, 0, 0, 0}), Divide(32, {5, 0, false}, {0x10000, 0, false}, 0));
    EXPECT_TRUE(capture.Has(kDWarnInternal, "Division by zero!"));
}

TEST(FixedPointRoutinesTest, DivisionAgreesWithWideIntegers) {
    std::mt19937_64 random(1);
    for (int32_t i = 0; i < 30000; i++) {
        const int32_t form = i % 3 == 0 ? 32 : i % 3 == 1 ? 6432 : 6464;
        const uint64_t x = random() >> (form == 32 ? 32 : 0) >> random() % 32;
        // Cut to the width of the divisor, 16, 32 or 64 bits; the lowest bit is set so that it is
        // never zero.
        const uint64_t y = (random() >> (form == 32 ? 48 : form == 6432 ? 32 : 0) >> random() % 16) | 1;
        const int32_t shift = static_cast<int32_t>(random() % 100) - 40;  // the quotient is x / y * 2^shift
        // Shifts the dividend left by at most 59 or the divisor by at most 40, so neither leaves
        // 128 bits.
        const UInt128 over = shift > 0 ? UInt128{x} << shift : x, under = shift > 0 ? UInt128{y} : UInt128{y} << -shift;
        const UInt128 quotient = over / under, rest = over % under;
        // The exponents give 5 - 2 - (3 - shift), which is shift.
        const Result r = Divide(form, {x, 5, false}, {y, 2, false}, 3 - shift);
        ASSERT_EQ(static_cast<uint64_t>(quotient), r.Bits()) << x << " / " << y << " << " << shift;
        ASSERT_EQ(quotient >> 64 != 0, r.overflow != 0) << x << " / " << y << " << " << shift;
        // Only the place of the rest is compared: 0 none, 1 below half, 2 half, 3 above. For 1 / 2
        // the rest 1 equals under - rest, so part is 2.
        const int32_t part = !rest ? 0 : rest < under - rest ? 1 : rest == under - rest ? 2 : 3;
        ASSERT_EQ(part, !r.rounding                ? 0
                        : r.rounding < 0x80000000  ? 1
                        : r.rounding == 0x80000000 ? 2
                                                   : 3)
            << x << " / " << y << " << " << shift;
    }
}

// The number is value * 2^lowest and its root comes in units of 2^exponent; the calls keep highest
// at or above the exponent of the top bit set.
Result Root(uint64_t value, int32_t lowest, int32_t highest, int32_t exponent, int32_t workBytes = 4096) {
    Result r;
    uint32_t work[1024];
    RTFXPSqrt(static_cast<uint32_t>(value >> 32), static_cast<uint32_t>(value), lowest, highest, &r.overflow, &r.high,
              &r.low, exponent, &r.rounding, work, workBytes);
    return r;
}

TEST(FixedPointRoutinesTest, SquareRoots) {
    EXPECT_EQ((Result{0, 0, 2, 0}), Root(4, 0, 2, 0));
    // For roots the rounding word tells only the side of the half: 1.414 gives 0x40000000 and
    // 2.646 gives 0xC0000000, not their digits.
    EXPECT_EQ((Result{0, 0, 1, 0x40000000}), Root(2, 0, 2, 0));
    EXPECT_EQ((Result{0, 0, 2, 0xC0000000}), Root(7, 0, 3, 0));
    EXPECT_EQ((Result{0, 0, 1, 0x80000000}), Root(9, 0, 3, 1)) << "3 is one and a half times 2";
    EXPECT_EQ((Result{0, 0, 0, 0}), Root(4, 0, 2, 5));
    EXPECT_EQ((Result{0, 0, ~0u, 0xC0000000}), Root(~uint64_t{0}, 0, 63, 0));
    EXPECT_EQ((Result{0, 0, 3, 0}), Root(9 << 1, -3, 2, -1)) << "the square root of 18/8 is 3/2";
    // 2^127 is the greatest whose root has 64 bits; one bit more of result and it has 65.
    EXPECT_EQ((Result{0, 0x80000000, 0, 0}), Root(1, 126, 126, 0));
    EXPECT_EQ((Result{1, 0, 0, 0}), Root(1, 126, 126, -1));
    for (uint64_t value : {2ull, 3ull, 0x123456789ABCDEFull}) {  // a long root has the bits of a short one, and more
        const Result exact = Root(value, 0, 62, -31), more = Root(value, 0, 62, -31 - 100);
        const long double root = std::sqrt(static_cast<long double>(value));
        EXPECT_EQ(static_cast<uint64_t>(std::ldexp(root, 31)), exact.Bits());
        EXPECT_EQ(1u, more.overflow);
        // more has 131 bits behind the point and middle 91, and Bits keeps the lowest 64 of each.
        // Moved up by the difference of 40, middle must agree with more above its last 40 bits.
        const Result middle = Root(value, 0, 62, -31 - 60);
        EXPECT_EQ(middle.Bits() << 40, more.Bits() >> 40 << 40);
    }
    DebugCapture capture;
    // 15 bytes of work space are too few: the outputs keep their 7s and a warning is logged.
    EXPECT_EQ(Result(), Root(4, 0, 2, 0, 15));
    EXPECT_TRUE(capture.Has(kDWarnInternal, "No enough memory in the VI data space for sqrt"));
}

TEST(FixedPointRoutinesTest, RealsToFixedPoint) {
    constexpr int32_t kWrap = 1, kSaturate = 2, kHalfUp = 2, kHalfEven = 3, kTruncate = 1;
    // 300 wraps to 300 - 256 = 44 but saturates at 255. Infinity and NaN go to the limits even
    // when wrapping is asked for, and negative results are extended to all 64 bits.
    const struct {
        long double value;
        int32_t wl, iwl, isSigned, onOverflow, rounding;
        uint64_t bits;
        uint8_t overflow;
    } cases[] = {
        {2.5, 8, 8, 1, kSaturate, kHalfEven, 2, 0},
        {-2.5, 8, 8, 1, kSaturate, kHalfUp, static_cast<uint64_t>(-2), 0},
        {300, 8, 8, 0, kSaturate, kHalfEven, 255, 1},
        {300, 8, 8, 0, kWrap, kHalfEven, 44, 1},
        {INFINITY, 8, 8, 1, kWrap, kTruncate, 127, 1},
        {-INFINITY, 8, 8, 1, kWrap, kTruncate, static_cast<uint64_t>(-128), 1},
        {NAN, 8, 4, 1, kWrap, kTruncate, 127, 1},
        {-NAN, 8, 4, 1, kWrap, kTruncate, 127, 1},
    };
    for (const auto& c : cases) {
        Result r;
        uint8_t overflow = 7;
        RTFXPFloat32ToFXP(&r.high, &r.low, &overflow, c.wl, c.iwl, c.isSigned, c.onOverflow, c.rounding,
                          static_cast<float>(c.value));
        EXPECT_EQ(c.bits, r.Bits()) << static_cast<double>(c.value);
        EXPECT_EQ(c.overflow, overflow) << static_cast<double>(c.value);
        RTFXPFloatExtToFXP(&c.value, &r.high, &r.low, &overflow, c.wl, c.iwl, c.isSigned, c.onOverflow, c.rounding);
        EXPECT_EQ(c.bits, r.Bits()) << static_cast<double>(c.value);
        EXPECT_EQ(c.overflow, overflow) << static_cast<double>(c.value);
    }
    // All 64 bits of an extended number count, also below zero: -(2^64 - 1) / 2 is a tie.
    Result r;
    // With one bit of fraction this is -(2^63 - 1/2) units, midway between -2^63 and -(2^63 - 1):
    // rounding to even gives the first, half up the second.
    const long double odd = -18446744073709551615.0L / 4;
    RTFXPFloatExtToFXP(&odd, &r.high, &r.low, nullptr, 64, 63, 1, kSaturate, kHalfEven);
    EXPECT_EQ(static_cast<uint64_t>(INT64_MIN), r.Bits());
    RTFXPFloatExtToFXP(&odd, &r.high, &r.low, nullptr, 64, 63, 1, kSaturate, kHalfUp);
    EXPECT_EQ(static_cast<uint64_t>(-INT64_MAX), r.Bits());
}

// Doubles that fit take a short way: its bits are those of the long one, which extended numbers always go.
TEST(FixedPointRoutinesTest, DoublesRoundAsExtendedNumbers) {
    constexpr int32_t kSaturate = 2;
    std::mt19937_64 random(5);
    for (int turn = 0; turn < 200000; turn++) {
        const auto wordLength = static_cast<int32_t>(1 + random() % 64),
                   integers = static_cast<int32_t>(random() % 80) - 8, isSigned = static_cast<int32_t>(random() % 2),
                   rounding = static_cast<int32_t>(1 + random() % 6);
        // Around the range of the format, often with few bits, so that there are ties.
        const auto digits = static_cast<double>(static_cast<int64_t>(random()) >> (random() % 64));
        // The lowest bit of digits weighs between 2^3 and 2^-62 units of the format. At 2^-1, for
        // example, odd digits make a tie.
        const double value = std::ldexp(digits, integers - wordLength - static_cast<int>(random() % 66) + 3);
        const long double extended = value;
        Result fast, exact;
        uint8_t fastOverflow = 7, overflow = 7;
        RTFXPFloat64ToFXP(&fast.high, &fast.low, &fastOverflow, wordLength, integers, isSigned, kSaturate, rounding,
                          value);
        RTFXPFloatExtToFXP(&extended, &exact.high, &exact.low, &overflow, wordLength, integers, isSigned, kSaturate,
                           rounding);
        ASSERT_EQ(exact.Bits(), fast.Bits()) << value << " in " << wordLength << "." << integers << " by " << rounding;
        ASSERT_EQ(overflow, fastOverflow) << value << " in " << wordLength << "." << integers << " by " << rounding;
    }
}

TEST(FixedPointRoutinesTest, RootsAreTheGreatestThatFit) {
    std::mt19937_64 random(6);
    for (int turn = 0; turn < 100000; turn++) {
        // Small numbers give perfect squares below 2^32, where a root one too low would show;
        // otherwise a random number below 2^61 is taken.
        const uint64_t whole = random() >> (16 + random() % 46),
                       square = whole * whole >> 32 ? random() >> 3 : whole * whole;
        const uint64_t root = Root(square, 0, 62, 0).Bits();
        // The products are wide so that a far too large root cannot wrap round and pass.
        ASSERT_LE(UInt128{root} * root, square);
        ASSERT_GT(UInt128{root + 1} * (root + 1), square);
    }
}

}  // namespace
