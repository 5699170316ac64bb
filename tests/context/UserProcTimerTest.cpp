/*
 * Checks that delayed calls run on the main loop in the order they fall due, without starving
 * other work or each other. The callbacks are plain functions without captures, so they share a
 * static string that the fixture clears before each test. Quit, itself a posted call, ends the
 * loops.
 */
#include "context/UserProcTimer.h"

#include <string>
#include <thread>

#include "ConfigFixture.h"
#include "mgcore/OccurrenceManager.h"
#include "mgcore/ThThread.h"
#include "mgcore/Time.h"
#include "windows/MainLoop.h"

namespace {

class UserProcTimerThreadTest : public ConfigTest {
protected:
    UserProcTimerThreadTest() {
        EXPECT_EQ(0, GetThThreadService()->Acquire());
        ThRegisterStartUpThread();
        EXPECT_EQ(0, GetOccurrenceManagerService()->Acquire());
        EXPECT_EQ(0, GetMainLoopService()->Acquire());
        Called().clear();
    }
    ~UserProcTimerThreadTest() override {
        // Goes before the services are released; the first test leaves a call pending for 60000
        // ms.
        DisposeUserProcTimer();
        GetMainLoopService()->Release();
        GetOccurrenceManagerService()->Release();
        GetThThreadService()->Release();
    }
    static std::string& Called() {
        static std::string called;
        return called;
    }
    static void Note(uint64_t letter, uint64_t, uint64_t, uint64_t) { Called() += static_cast<char>(letter); }
    static void Quit(uint64_t, uint64_t, uint64_t, uint64_t) { QuitMainLoop(0); }
};

TEST_F(UserProcTimerThreadTest, CallsComeInTheOrderOfTheirTimes) {
    const int64_t start = MonotonicMs();
    std::thread([] {
        // Posted first but due last: Quit at 600 ms ends the loop before it, so "z" must not
        // appear. Calls with equal delays keep their order of posting.
        EXPECT_EQ(0, PostUserProcAfterDelay(60000, Note, 'z'));
        EXPECT_EQ(0, PostUserProcAfterDelay(600, Quit, 0));
        EXPECT_EQ(0, PostUserProcAfterDelay(300, Note, 'c'));
        EXPECT_EQ(0, PostUserProcAfterDelay(0, Note, 'a'));
        EXPECT_EQ(0, PostUserProcAfterDelay(0, Note, 'b'));
    }).join();
    RunMainLoop();
    EXPECT_EQ("abc", Called());
    EXPECT_LE(600, MonotonicMs() - start);
}

TEST_F(UserProcTimerThreadTest, CallsThatFollowEachOtherLeaveRoomForEvents) {
    static int64_t end;
    end = MonotonicMs() + 20000;
    static constexpr UserProc kAgain = [](uint64_t, uint64_t, uint64_t, uint64_t) {
        // A bound for failure: if the posted event never gets its turn, the loop ends with 1 after
        // 20 seconds instead of running on.
        if (MonotonicMs() > end) return QuitMainLoop(1);
        PostUserProcAfterDelay(0, kAgain, 0);
        if (Called().empty()) PostUserProcEvent(Quit, 0, 0, 0, 0);
        Called() = "a";
    };
    EXPECT_EQ(0, PostUserProcAfterDelay(0, kAgain, 0));
    EXPECT_EQ(0, RunMainLoop());
}

TEST_F(UserProcTimerThreadTest, ACallThatRunsALoopHoldsUpNoOther) {
    const UserProc waits = [](uint64_t, uint64_t, uint64_t, uint64_t) {
        // Runs a loop inside a call until "a" is noted. If that call had to wait for this one, the
        // loop would give up after 10 seconds and the text would be "wa".
        for (const int64_t start = MonotonicMs(); Called().empty() && MonotonicMs() - start < 10000;)
            if (!DoPostedWork()) WaitForWork(5);
        Called() += 'w';
    };
    EXPECT_EQ(0, PostUserProcAfterDelay(20, waits, 0));
    EXPECT_EQ(0, PostUserProcAfterDelay(20, Note, 'a'));
    EXPECT_EQ(0, PostUserProcAfterDelay(60, Quit, 0));
    RunMainLoop();
    EXPECT_EQ("aw", Called());
}

}  // namespace
