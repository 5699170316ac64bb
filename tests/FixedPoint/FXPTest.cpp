/*
 * Checks the arithmetic of FXP, whose value is its bits times 2 to the power of integer word
 * length minus word length. Many checks compare bits, both lengths and the sign through Is, so a
 * right value in a wrong format fails too; others turn the result into a double. The cases gather
 * at the edges: ties in rounding, the limits of 64 bits and operands far apart. Random sums are
 * held against 128-bit integers.
 */
#include "FixedPoint/FXP.h"

#include <cmath>
#include <ostream>
#include <random>

// GoogleTest calls it to show a value when a check fails. It finds it by argument-dependent
// lookup, so it must stay out of the unnamed namespace below.
void PrintTo(const FXP& x, std::ostream* out) {
    *out << x.ToDouble() << " (" << x.WordLength() << ", " << x.IntegerWordLength()
         << (x.IsSigned() ? ", signed)" : ")");
}

namespace {

using Q = QuantizationMode;

struct Is {  // a value with its format
    uint64_t bits;
    int32_t wl, iwl;
    bool isSigned;
    bool operator==(const FXP& x) const {
        return x.Bits() == bits && x.WordLength() == wl && x.IntegerWordLength() == iwl && x.IsSigned() == isSigned;
    }
};
constexpr uint64_t N(int64_t bits) { return static_cast<uint64_t>(bits); }

TEST(FXPTest, DoublesComeInExactly) {
    // One signed bit is enough: -1 times 2^(0-1) is -0.5.
    EXPECT_EQ((Is{N(-1), 1, 0, true}), FXP::FromDouble(-0.5));
    EXPECT_EQ((Is{N(-3), 3, 3, true}), FXP::FromDouble(-3));
    EXPECT_EQ((Is{0, 1, 1, true}), FXP::FromDouble(-0.0));
    EXPECT_EQ((Is{0, 1, 1, false}), FXP::FromDouble(NAN));
    EXPECT_EQ((Is{~uint64_t{0}, 64, 32767, false}), FXP::FromDouble(INFINITY));
    for (double x : {1.0 / 3, -1e300, 5e-324, 12345.678, -0x1p63}) EXPECT_EQ(x, FXP::FromDouble(x).ToDouble());
    // The value is 2^-1101, less than half of the smallest double, 2^-1074, so it becomes 0.
    EXPECT_EQ(0.0, FXP(1, 1, -1100, false).ToDouble());
}

TEST(FXPTest, RoundsByTheMode) {
    // At a delta of 0.5: what modes 0 to 6 make of a value.
    const struct { double value; double expected[7]; } cases[] = {
        {5.625, {5.5, 5.5, 5.5, 5.5, 5.5, 5.5, 6.0}},
        {5.25, {5.0, 5.0, 5.5, 5.0, 5.0, 5.0, 5.5}},
        {-5.25, {-5.0, -5.5, -5.0, -5.0, -5.0, -5.5, -5.0}},
        {5.75, {6.0, 5.5, 6.0, 6.0, 5.5, 5.5, 6.0}},
        {0x1p-90, {0, 0, 0, 0, 0, 0, 0.5}},
        {-0x1p-90, {0, -0.5, 0, 0, 0, -0.5, 0}},
    };
    // Eight bits with seven before the point leave steps of 0.5. 5.25 is 10.5 steps, a tie: mode 0
    // takes the even 10 and gives 5.0, mode 2 goes up to 5.5. Bits far below the step still count:
    // mode 6 makes 0.5 of 2^-90.
    for (const auto& c : cases)
        for (int mode = 0; mode <= 6; mode++)
            EXPECT_EQ(c.expected[mode], FXP::FromDouble(c.value).Convert(8, 7, true, kSaturate, Q(mode)).ToDouble())
                << c.value << " mode " << mode;
}

TEST(FXPTest, SaturatesOrWraps) {
    // Five bits with three before the point give steps of 0.25, from -4 to 3.75 if signed and from
    // 0 to 7.75 if not. Wrapping goes by 8: 12.5 - 16 is -3.5, and -1 + 8 is 7.
    const struct { double value; bool isSigned; double saturated, wrapped; bool overflow; } cases[] = {
        {12.5, true, 3.75, -3.5, true}, {-4.25, true, -4.0, 3.75, true}, {3.75, true, 3.75, 3.75, false},
        {-4.0, true, -4.0, -4.0, false}, {-1.0, false, 0.0, 7.0, true}, {0x1p100, true, 3.75, 0.0, true},
    };
    for (const auto& c : cases) {
        bool overflow;
        const FXP x = FXP::FromDouble(c.value);
        EXPECT_EQ(c.saturated,
                  x.Convert(5, 3, c.isSigned, kSaturate, Q::Truncate, nullptr, nullptr, &overflow).ToDouble());
        EXPECT_EQ(c.overflow, overflow) << c.value;
        EXPECT_EQ(c.wrapped, x.Convert(5, 3, c.isSigned, kWrap, Q::Truncate, nullptr, nullptr, &overflow).ToDouble());
        EXPECT_EQ(c.overflow, overflow) << c.value;
    }
    bool overflow;
    // The 64 bits stay the same, but as an unsigned number they no longer mean -5, so it is an
    // overflow.
    EXPECT_EQ(N(-5), FXP::FromInt64(-5).Convert(64, 64, false, kWrap, Q::Truncate, nullptr, nullptr, &overflow).Bits());
    EXPECT_TRUE(overflow);
    EXPECT_EQ(uint64_t{1} << 63, FXP(1, 1, 64, false).Convert(64, 64, false, kSaturate, Q::Truncate).Bits());
    // The limits aren't multiples of 0.25 and move inwards, to -1.0 and 1.0. Rounding -1.1 down
    // would give -1.25, outside the range.
    const FXP low = FXP::FromDouble(-1.1), high = FXP::FromDouble(1.1);
    EXPECT_EQ(-1.0, FXP::FromInt64(-3).Convert(5, 3, true, kSaturate, Q::Truncate, &low, &high).ToDouble());
    EXPECT_EQ(1.0, FXP::FromInt64(3).Convert(5, 3, true, kSaturate, Q::Truncate, &low, &high).ToDouble());
}

TEST(FXPTest, ComparesAnyFormats) {
    EXPECT_EQ(0, FXP::One().Compare(FXP(N(1) << 63, 64, 1, false)));
    EXPECT_EQ(-1, FXP::FromInt64(-1).Compare(FXP(0, 8, 8, false)));
    // A detour through double would turn 2^-5001 into 0 and lose its sign.
    EXPECT_EQ(-1, FXP(1, 1, -5000, false).Compare(FXP::One()));
    EXPECT_EQ(1, FXP(N(-1), 1, -5000, true).Compare(FXP::FromInt64(-1)));
}

TEST(FXPTest, AddsExactlyOrRounds) {
    const FXP a(42, 8, 5, false), b(6, 4, 2, false);  // 5.25 and 1.5
    EXPECT_EQ((Is{27, 5, 3, false}), a.Add(b, Q::ShouldntQuantize));
    EXPECT_EQ((Is{15, 4, 2, false}), a.Subtract(b, Q::ShouldntQuantize));
    const FXP half = FXP::FromDouble(-0.5);
    EXPECT_EQ((Is{N(-1), 1, 1, true}), half.Add(half, Q::Truncate));
    EXPECT_EQ((Is{0, 1, 1, false}), half.Subtract(half, Q::Truncate));
    const FXP all(~uint64_t{0}, 64, 64, false);
    // The sum 2^64 needs 65 integer bits but a single significant one, hence a word length of 1.
    EXPECT_EQ((Is{1, 1, 65, false}), all.Add(FXP::One(), Q::Truncate));
    const FXP tiny(1, 1, -63, false);  // 2^-64
    EXPECT_EQ((Is{~uint64_t{0}, 64, 64, false}), all.Add(tiny, Q::RoundHalfEven));
    EXPECT_EQ((Is{1, 1, 65, false}), all.Add(tiny, Q::RoundTowardPosInf));
    // Rounding 2^64 - 1 - 2^-64 down gives 2^64 - 2, which is 2^63 - 1 in steps of 2.
    EXPECT_EQ((Is{~uint64_t{0} >> 1, 63, 64, false}), all.Subtract(tiny, Q::Truncate).Add(FXP::Zero(), Q::Truncate));
}

TEST(FXPTest, FarOperandsTouchOnlyTheLastBit) {
    const FXP quarter(uint64_t{1} << 63, 64, -1, false);  // not far at all, though its format is
    EXPECT_EQ((Is{5, 3, 1, false}), FXP::FromInt64(1).Add(quarter, Q::RoundHalfEven));
    EXPECT_EQ((Is{3, 2, 0, false}), FXP::FromInt64(1).Subtract(quarter, Q::Truncate));
    // The step of high is 1, and low is 5 times 2^-154. Rounding up gives 201: the last bit of
    // high's own format moves, though 64 bits had room for finer steps.
    const FXP high(200, 8, 8, false), low(5, 3, -151, false);
    EXPECT_EQ((Is{200, 8, 8, false}), high.Add(low, Q::RoundHalfEven));
    EXPECT_EQ(201, high.Add(low, Q::RoundTowardPosInf).ToDouble());
    EXPECT_EQ(199, high.Subtract(low, Q::Truncate).ToDouble());
    EXPECT_EQ(1 - 0x1p-7, FXP(128, 8, 1, false).Subtract(low, Q::RoundTowardNegInf).ToDouble());
    EXPECT_EQ(-200, low.Subtract(high, Q::RoundHalfUp).ToDouble());
    EXPECT_EQ(-0x1p63, low.Subtract(FXP((uint64_t{1} << 63) + 1, 64, 64, false), Q::RoundTowardPosInf).ToDouble());
}

// Random sums against 128-bit arithmetic.
TEST(FXPTest, SumsAgreeWithIntegers) {
    std::mt19937_64 random(7);
    for (int i = 0; i < 20000; i++) {
        // The random shift, from 0 to 63, mixes small and large numbers; unshifted ones would
        // nearly all be close to 64 bits long.
        const int64_t a = static_cast<int64_t>(random()) >> random() % 64,
                      b = static_cast<int64_t>(random()) >> random() % 64;
        const __int128 exact = __int128{a} + b;
        const FXP sum = FXP::FromInt64(a).Add(FXP::FromInt64(b), Q::RoundTowardNegInf);
        // FromInt64 can't take such a sum, so both sides are compared as doubles.
        if (exact < INT64_MIN || exact > INT64_MAX) {
            ASSERT_EQ(static_cast<double>(exact), static_cast<double>(sum.ToDouble())) << a << " + " << b;
        } else {
            ASSERT_EQ(0, sum.Compare(FXP::FromInt64(static_cast<int64_t>(exact)))) << a << " + " << b;
        }
    }
}

TEST(FXPTest, NegatesAndTakesFractions) {
    EXPECT_EQ((Is{N(-(int64_t{1} << 62)), 64, 65, true}), FXP((uint64_t{1} << 63) + 1, 64, 64, false).Negate());
    EXPECT_EQ((Is{N(-((int64_t{1} << 62) + 2)), 64, 65, true}), FXP((uint64_t{1} << 63) + 3, 64, 64, false).Negate());
    EXPECT_EQ((Is{128, 8, 8, false}), FXP(N(-128), 8, 8, true).Negate());
    EXPECT_EQ((Is{N(-200), 9, 5, true}), FXP(200, 8, 4, false).Negate());
    // The fraction keeps the sign: -5.25 leaves -0.25, not 0.75.
    EXPECT_EQ((Is{N(-1), 3, 1, true}), FXP::FromDouble(-5.25).FractionalPart());
    EXPECT_EQ((Is{1, 2, 0, false}), FXP::FromDouble(5.25).FractionalPart());
    EXPECT_EQ((Is{3, 3, 0, false}), FXP::FromDouble(100.375).FractionalPart());
    EXPECT_TRUE(FXP::FromDouble(-5).FractionalPart().IsZero());
}

TEST(FXPTest, FindsTheSmallestFormatForARange) {
    // The step is the largest power of two that isn't above delta: for 100 to 1000 by 3 it is 2,
    // and 1000 takes 10 integer bits, so 9 bits are left.
    const struct { double least, most, delta; bool isSigned; int32_t wl, iwl; } cases[] = {
        {0, 255, 1, false, 8, 8},     {0, 256, 1, false, 9, 9},       {-128, 127, 1, true, 8, 8},
        {-129, 127, 1, true, 9, 9},   {-128, 128, 1, true, 9, 9},     {0, 1, 0.125, false, 4, 1},
        {100, 1000, 3, false, 9, 10}, {-0.5, 0, 0.125, true, 3, 0},   {0, 0, 1, false, 1, 1},
    };
    for (const auto& c : cases) {
        bool isSigned;
        int32_t wl, iwl;
        FXP::FormatForRange(FXP::FromDouble(c.least), FXP::FromDouble(c.most), FXP::FromDouble(c.delta), &isSigned, &wl,
                            &iwl);
        EXPECT_TRUE(isSigned == c.isSigned && wl == c.wl && iwl == c.iwl)
            << c.least << " to " << c.most << ": " << wl << "/" << iwl;
    }
    EXPECT_EQ(3, FXP::DecimalDigitsNeeded(8, 8));
    // Four integer bits reach 15, which has two digits, and four fractional bits need four more,
    // as in 0.0625.
    EXPECT_EQ(2 + 4, FXP::DecimalDigitsNeeded(8, 4));
}

}  // namespace
