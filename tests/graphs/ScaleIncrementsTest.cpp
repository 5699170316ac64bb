/*
 * Checks how the distance between scale markers is chosen, as a difference on linear scales and as
 * a ratio on logarithmic ones, and how comparisons overlook rounding errors. The number format
 * matters too, since hexadecimal and time scales have round steps of their own.
 */
#include "graphs/ScaleIncrements.h"

#include <gtest/gtest.h>

#include <cmath>

#include "QXManager/DisplayFormat.h"

constexpr int16_t kHex = 66, kPlain = 0;

TEST(ScaleIncrementsTest, FindsSimpleSteps) {
    const struct {
        // Both ends count as markers: five over 0 to 10 leave four steps of 2.5. Over 0 to 7, six
        // markers give 2, since steps of 1 would need eight.
        int32_t maxMarkers, precision;
        int16_t format;
        double a, b, increment;
    } kCases[] = {
        {11, -1, kPlain, 0, 10, 1},
        {5, -1, kPlain, 10, 0, 2.5},
        {5, 0, kPlain, 0, 10, 5},  // a quarter would need another digit
        {6, -1, kPlain, 0, 1, 0.2},
        {6, -1, kPlain, 0, 7, 2},
        {8, -1, kPlain, 0, 100, 20},
        {2, -1, kPlain, 3, 10, 7},
        {0, -1, kPlain, 3, 10, 7},
        {9, -1, kPlain, 4, 4, 0},
        {9, -1, kHex, 0, 255, 32},
        {7, 0, kRelativeTimeKCode, 0, 60, 10},
        {7, 0, kRelativeTimeKCode, 0, 3600, 600},
        {7, 0, kRelativeTimeKCode, 0, 7200 * 6, 7200},
        {8, 0, kAbsoluteTimeKCode, 0, 86400 * 7, 86400},
        {9, -1, kPlain, 1e9, 1e9 + 1e-6, (1e9 + 1e-6) - 1e9},  // never above the span
    };
    for (const auto& c : kCases)
        EXPECT_DOUBLE_EQ(GutsOfLinearCalcInc(c.maxMarkers, c.precision, c.format, c.a, c.b), c.increment)
            << c.a << " to " << c.b << " in " << c.maxMarkers;
    // The span of 2e308 is beyond what a double can hold, so it can't simply be subtracted.
    const double wide = GutsOfLinearCalcInc(9, -1, kPlain, -1e308, 1e308);
    EXPECT_TRUE(std::isfinite(wide) && wide > 1e306) << wide;
}

TEST(ScaleIncrementsTest, FindsRatiosOfLogarithmicScales) {
    EXPECT_EQ(LogCalcInc(1, 1000, 4, kPlain), 10);
    EXPECT_EQ(LogCalcInc(1000, 1, 2, kPlain), 1000);
    // Five markers leave four steps, and 1000 to the fourth power is 1e12.
    EXPECT_EQ(LogCalcInc(1, 1e12, 5, kPlain), 1000);
    EXPECT_EQ(LogCalcInc(1, 65536, 5, kHex), 16);
    EXPECT_EQ(LogCalcInc(1, 3600, 4, kRelativeTimeKCode), 60);
    EXPECT_TRUE(std::isfinite(LogCalcInc(1e-308, 1e308, 9, kPlain)));
    double step = 0;
    // The ratio is the next double above 2 and comes back as exactly 2.
    EXPECT_TRUE(TryLogStep(&step, 9, 2.0000000000000004, 3, 2));
    EXPECT_EQ(step, 2);
    EXPECT_FALSE(TryLogStep(&step, 9, 0, 3, 10));
}

TEST(ScaleIncrementsTest, OverlooksRounding) {
    EXPECT_TRUE(NearlyEqual(0.1 + 0.2, 0.3));
    EXPECT_TRUE(NearlyEqual(1e-14, 0));
    EXPECT_FALSE(NearlyEqual(1.000001, 1));
    EXPECT_FALSE(NearlyGreater(0.1 + 0.2, 0.3));
    EXPECT_TRUE(NearlyGreaterOrEqual(0.3, 0.1 + 0.2));
    EXPECT_TRUE(NearlyGreater(-1, -2));
    EXPECT_FALSE(NearlyGreaterOrEqual(-2, -1));
    EXPECT_TRUE(NearlyGreater(1, -1));
    EXPECT_EQ(AddFlushCancellation(0.3, -(0.1 + 0.2)), 0);
    EXPECT_EQ(AddFlushCancellation(3, -2), 1);
    // Only a remainder tiny beside its operands becomes 0. This one is small but genuine, so it
    // stays.
    EXPECT_EQ(AddFlushCancellation(1e-20, -1e-21), 1e-20 - 1e-21);
    EXPECT_EQ(AddFlushCancellationSgl(0.1f + 0.7f, -0.8f), 0);
}
