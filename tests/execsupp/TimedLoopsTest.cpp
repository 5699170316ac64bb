#include "execsupp/TimedLoops.h"

#include <gtest/gtest.h>

#include "Texts.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/Strings.h"

namespace {

TEST(TimedLoopsTest, WithoutTheirLibraryTheyReportIt) {
    TimedLoopNode node = {};
    TimedLoopAlarm alarm = {};
    EXPECT_EQ(-823, ScheduleWait(&node, 0, 0, 0, 0, 0));
    ErrorCluster error = {};
    EXPECT_EQ(7, TimedLoopReserveUnreserveProc(nullptr, &alarm, &error, 100, 1, nullptr, nullptr, 0, 1));
    EXPECT_EQ(1, error.status);
    EXPECT_EQ(-823, error.code);
    EXPECT_EQ("Loading tlsched_library", StrOf(error.source));
    EXPECT_EQ(-823, TimedLoopActivateAlarm(&alarm, &node, 0, 0, 0));
    DSDisposeHandle(reinterpret_cast<UHandle>(error.source));
}

TEST(TimedLoopsTest, ATurnTakesWhatTheLastOneLeft) {
    TimedLoopNode first = {}, next = {};
    first.period[1] = 100;
    first.turns[0] = 3;
    first.error.status = 1;
    first.error.code = 42;
    CToLHStr("Loop", &first.error.source);
    EXPECT_EQ(0, DataNodeSpecialCopy(&first, &next, 0));
    EXPECT_EQ(0u, next.period[1]);
    EXPECT_EQ(3u, next.turns[0]);
    EXPECT_EQ("Loop", StrOf(next.error.source));
    first.error.status = 0;
    first.error.code = 0;
    EXPECT_EQ(0, DataNodeSpecialCopy(&first, &next, 1));
    EXPECT_EQ(100u, next.period[1]);
    EXPECT_EQ(0, next.error.code);
    EXPECT_EQ("", StrOf(next.error.source));
    DSDisposeHandle(reinterpret_cast<UHandle>(first.error.source));
    DSDisposeHandle(reinterpret_cast<UHandle>(next.error.source));
}

}  // namespace
