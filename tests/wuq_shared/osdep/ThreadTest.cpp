/*
 * Starts real threads that note down how they were set up, and then compares the notes after
 * joining. The fields of Recorder have no lock: Join orders the writing before the reading, so
 * they may be read only after it. The clock is tested at the end.
 */
#include "wuq_shared/osdep/Thread.h"

#include <sys/prctl.h>

#include <csignal>
#include <string>

#include "wuq_shared/Exception.h"
#include "wuq_shared/osdep/Clock.h"

namespace zd::pemso::osdep {

namespace {

class Recorder final : public Thread {
public:
    // Run writes the fields of this class, so the thread must end before they are destroyed; the
    // destructor of the base would come too late.
    ~Recorder() override { JoinAndReset(); }
    int runs = 0;
    std::string name;
    bool blocked = false;
    size_t stackSize = 0;

private:
    int32_t Run() override {
        Join();  // itself: returns at once
        runs++;
        // The kernel's limit for a thread name, with the terminating zero.
        char current[16];
        prctl(PR_GET_NAME, current);
        name = current;
        sigset_t signals;
        // Without a new set this only reads the mask.
        pthread_sigmask(SIG_SETMASK, nullptr, &signals);
        blocked = sigismember(&signals, SIGTERM) == 1;
        pthread_attr_t attributes;
        pthread_getattr_np(pthread_self(), &attributes);
        pthread_attr_getstacksize(&attributes, &stackSize);
        pthread_attr_destroy(&attributes);
        return 0;
    }
};

}  // namespace

TEST(SharedThreadTest, RunsWhenStartedAndIsJoinedOnce) {
    Recorder thread;
    thread.Join();  // never started
    thread.Start("abcdefghij klmnopqrst", 1 << 20);
    thread.Join();
    thread.Join();
    EXPECT_EQ(1, thread.runs);
    // Too long for 15 characters, so the middle is replaced: 6 + 3 + 6.
    EXPECT_EQ("abcdef...opqrst", thread.name);
    EXPECT_TRUE(thread.blocked);
    EXPECT_GE(thread.stackSize, size_t{1} << 20);
    thread.Start("abc def");
    thread.Start();  // joins the one before
    thread.Join();
    // One run from before, and two from the restarts: an object can be started again after its
    // thread has ended.
    EXPECT_EQ(3, thread.runs);
}

TEST(SharedThreadTest, LeavesNothingToJoinWhenItCannotStart) {
    Recorder thread;
    EXPECT_THROW(thread.Start(size_t{1}), PosixError);        // too small
    EXPECT_THROW(thread.Start(size_t{1} << 60), PosixError);  // no memory for it
    // Must return at once, as a failed Start leaves no thread behind.
    thread.Join();
    EXPECT_EQ(0, thread.runs);
    thread.Start();
    thread.Join();
    EXPECT_EQ(1, thread.runs);
}

TEST(ClockTest, CountsTicksAndSleeps) {
    const int64_t before = GetMonotonicTicks(1000000);
    SleepMilliseconds(3);
    EXPECT_GE(GetMonotonicTicks(1000000) - before, 3);
    TimeValue128 core;
    GetCurrentATime128(&core);
    EXPECT_LE(GetCurrentTimeStamp().seconds - core.seconds, 5);
    EXPECT_LT(kSmallestTime.seconds, core.seconds);
    EXPECT_FALSE(ReadRealTimeFlag("/no/such/file"));
}

}  // namespace zd::pemso::osdep
