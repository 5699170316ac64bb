/*
 * Checks times held as signed whole seconds plus a fraction that is added to them: conversion from
 * and to floating point, and shifts that move bits across both halves.
 */
#include "mgcore/ATime128.h"

#include <gtest/gtest.h>

#include <cmath>

namespace {

// The top bit of the fraction, which counts in units of 2^-64 seconds.
constexpr uint64_t kHalf = uint64_t{1} << 63;

bool Is(const ATime128& value, int64_t seconds, uint64_t fraction) {
    return value.seconds == seconds && value.fraction == fraction;
}

TEST(ATime128Test, SecondsComeAndGo) {
    // Since the fraction is added, -1.5 becomes -2 seconds and a half. 2^-65 is half a unit and
    // gives zero from either side.
    const struct {
        double value;
        int64_t seconds;
        uint64_t fraction;
    } cases[] = {
        {0, 0, 0}, {1.5, 1, kHalf}, {-1.5, -2, kHalf}, {0x1p-65, 0, 0}, {-0x1p-65, 0, 0},
        {INFINITY, INT64_MAX, UINT64_MAX}, {-INFINITY, INT64_MIN, 0}, {NAN, INT64_MAX, UINT64_MAX},
    };
    for (const auto& c : cases) {
        ATime128 time;
        Fixed128FromDouble(&time, c.value);
        EXPECT_TRUE(Is(time, c.seconds, c.fraction)) << c.value;
    }
    EXPECT_EQ(1.5, Fixed128ToExtended({kHalf, 1}));
    EXPECT_EQ(-0x1p63, Fixed128ToExtended({0, INT64_MIN}));
}

TEST(ATime128Test, ShiftsAcrossTheHalves) {
    const struct {
        ATime128 value;
        // Positive counts shift right, negative ones left; initializers name the fraction first.
        int32_t count;
        bool arithmetic;
        int64_t seconds;
        uint64_t fraction;
    } cases[] = {
        {{5, 1}, -64, false, 5, 0}, {{5, -2}, 64, true, -1, static_cast<uint64_t>(-2)}, {{5, -2}, 128, false, 0, 0},
        {{5, -2}, 128, true, -1, UINT64_MAX}, {{5, 1}, -128, false, 0, 0}, {{0, 1}, 1, false, 0, kHalf},
    };
    for (const auto& c : cases) {
        ATime128 value = c.value;
        Fixed128Shift(&value, c.count, c.arithmetic);
        EXPECT_TRUE(Is(value, c.seconds, c.fraction)) << c.count;
    }
}

}  // namespace
