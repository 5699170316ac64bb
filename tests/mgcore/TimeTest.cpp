/*
 * Checks counters that wrap, time stamps counted from 1904 and differences of elapsed times.
 * Conversions get fixed numbers with known answers, while the clocks are compared with each other
 * within a tolerance, as their values differ on each run.
 */
#include "mgcore/Time.h"

#include <thread>

TEST(TimeTest, LaterTicksCompareGreaterAcrossTheWrap) {
    // 4294967291 lies 5 before the wrap at 2^32, so 5 comes 10 ticks after it: the difference
    // modulo 2^32 is read as a signed number.
    EXPECT_EQ(10, MillisecCmp(5, 4294967291u));
    EXPECT_EQ(-10, MillisecCmp(4294967291u, 5));
}

TEST(TimeTest, TheLongestDelayIsNotOverAtOnce) {
    for (int i = 0; i < 20; i++) {
        EXPECT_NEAR(INT32_MAX, UnwrapMs(MilliSecs() + INT32_MAX) - MonotonicMs(), 1000);
        EXPECT_NEAR(-5000, UnwrapMs(MilliSecs() - 5000) - MonotonicMs(), 1000);
        std::this_thread::sleep_for(std::chrono::microseconds(700));  // the cheap clock moves in steps of milliseconds
    }
}

TEST(TimeTest, TimeStampsCountFrom1904) {
    int64_t seconds = 0;
    TToStd(&seconds);
    EXPECT_EQ(2082844800, seconds);
    StdToT(&seconds);
    EXPECT_EQ(0, seconds);

    // A tick is 100 ns, and 95616288000000000 of them lead to the start of 1904. The fraction
    // counts 2^-64 seconds upwards, so a quarter second before that start is -1 and 3/4, that is 3
    // << 62.
    const struct { uint64_t ticks; int64_t seconds; uint64_t fraction; } cases[] = {
        {95616288000000000, 0, 0},
        {95616288000000000 + 25000000, 2, uint64_t{1} << 63},
        {95616288000000000 - 2500000, -1, uint64_t{3} << 62},
    };
    for (const auto& c : cases) {
        ATime128 t;
        ATime128FromFileTime(&t, static_cast<uint32_t>(c.ticks >> 32), static_cast<uint32_t>(c.ticks));
        EXPECT_EQ(c.seconds, t.seconds);
        EXPECT_EQ(c.fraction, t.fraction);
    }
    ATime128 now;
    GetCurrentATime128(&now);
    EXPECT_GT(now.seconds, int64_t{2082844800} + 1700000000);
    EXPECT_LT(ATime128FractionToDouble(&now), 1.0);
}

TEST(TimeTest, ElapsedTimesCarryAndBorrow) {
    const ElapsedTimeSpec a{2, 100}, b{1, 200};
    ElapsedTimeSpec sum{0, 600000000}, difference;
    const ElapsedTimeSpec more{0, 400000000};
    // 600000000 + 400000000 nanoseconds carry into one second and leave 0. The result may go into
    // one of the operands.
    EXPECT_EQ(1u, ElapsedSum(&sum, &more, &sum));
    EXPECT_EQ(0, sum.nanoseconds);
    ElapsedDiff(&a, &b, &difference);
    EXPECT_EQ(0u, difference.seconds);
    EXPECT_EQ(999999900, difference.nanoseconds);
    ElapsedDiff(&b, &a, &difference);
    EXPECT_DOUBLE_EQ(-0.9999999, ElapsedToSeconds(&difference)) << "a difference and its opposite are equally long";
    EXPECT_EQ(1, ElapsedCompare(&a, &b));

    PackedElapsedTime start, end;
    PackedElapsedNow(&start);
    PackedElapsedInit(&end, 1);
    PackedElapsedSub(&end, &start);
    EXPECT_GE(PackedElapsedToSeconds(&end), 0);
    EXPECT_LT(PackedElapsedToSeconds(&end), 60);
}
