/*
 * Tests the random numbers and the rounding. One generator advances a state the caller owns, so
 * its numbers can be repeated; the other uses a shared state, which must be seeded first and shut
 * down last.
 */
#include "mgcore/Random.h"

#include <algorithm>
#include <cmath>
#include <thread>
#include <vector>

namespace {

TEST(RandomTest, TheSameStateGivesTheSameNumbers) {
    RandomGenState state = {1234, 15150, 1234};
    double value;
    RandomGenWithState(&value, &state);
    // A Wichmann-Hill step: 1234 * 171 mod 30269 = 29400, and the value is the fraction of the
    // three quotients' sum.
    EXPECT_EQ(29400, state.s1);
    EXPECT_EQ(29705, state.s2);
    EXPECT_EQ(27842, state.s3);
    EXPECT_DOUBLE_EQ(0.8696082804025962, value);

    RandomGenInitState(&state);
    double sum = 0;
    for (int i = 0; i < 10000; i++) {
        RandomGenWithState(&value, &state);
        ASSERT_TRUE(value >= 0 && value < 1);
        sum += value;
    }
    EXPECT_NEAR(5000, sum, 200);
}

// A state that two threads advanced at once would give both the same number.
TEST(RandomThreadTest, ThreadsShareOneSequence) {
    ASSERT_EQ(0, RandomGenSeed());
    std::vector<double> values(8000);
    std::vector<std::thread> threads;
    for (size_t t = 0; t < 4; t++)
        threads.emplace_back([&, t] {
            // Thread t fills places t, t + 4, t + 8 and so on, so no two threads write the same
            // element.
            for (size_t i = t; i < values.size(); i += 4) RandomGen(&values[i]);
        });
    for (std::thread& thread : threads) thread.join();
    EXPECT_EQ(0, RandomGenShutdown());
    std::sort(values.begin(), values.end());
    EXPECT_EQ(values.end(), std::adjacent_find(values.begin(), values.end()));
}

TEST(RandomTest, RoundsToIntegers) {
    // Halves go to the even neighbour.
    EXPECT_EQ(2, RndToNearest(2.5));
    EXPECT_EQ(4, RndToNearest(3.5));
    EXPECT_EQ(-2, RndToNearest(-2.5));
    EXPECT_EQ(INT32_MIN, RndToNearest(1e10));
    EXPECT_EQ(0, RndToNearestNonNegInt64(-0.4));
    EXPECT_EQ(INT64_MIN, RndToNearestNonNegInt64(NAN));
    EXPECT_EQ(uint64_t{1} << 63, RndToNearestUInt64(0x1p63));
    EXPECT_EQ(0u, RndToNearestUInt64(1e20));
    EXPECT_EQ(uint64_t{1} << 63, RndToNearestUInt64(NAN));
}

}  // namespace
