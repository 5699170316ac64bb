/*
 * Checks events that threads wait for: plain ones, where a signal ends a single wait, and timed
 * ones, which end at a due time that can be moved. Signals don't add up, so the tests wait for one
 * to be taken before they give the next. The rest checks the messages for bad handles and for
 * real-time targets without their locks.
 */
#include "mgcore/ThEvent.h"

#include <thread>

#include "DebugCapture.h"
#include "TestApp.h"
#include "mgcore/ThMutex.h"
#include "mgcore/Time.h"

namespace {

class ThEventThreadTest : public testing::Test {
    TestApp m_app;
};

TEST_F(ThEventThreadTest, OneSignalEndsOneWait) {
    ThEvent event;
    // Created as already signalled, so the first wait returns at once and uses the signal up; the
    // next one times out with 123.
    ASSERT_EQ(0, ThEventCreate(&event, "test", 1));
    EXPECT_EQ(0, ThEventWait(event));
    EXPECT_EQ(123, ThEventWaitWithTimeout(event, 0));
    // The result tells whether the event changed: 1 the first time, 0 when it was signalled
    // already. Reset answers in the same way.
    EXPECT_EQ(1, ThEventSignal(event));
    EXPECT_EQ(0, ThEventSignal(event));
    // Two signals were given, but only one wait succeeds.
    EXPECT_EQ(0, ThEventWaitWithTimeout(event, 0));
    EXPECT_EQ(123, ThEventWaitWithTimeout(event, 20));
    ThEventSignal(event);
    EXPECT_EQ(1, ThEventReset(event));
    EXPECT_EQ(0, ThEventReset(event));

    int woken = 0;
    std::thread waiters[4];
    for (std::thread& waiter : waiters)
        waiter = std::thread([&] {
            EXPECT_EQ(0, ThEventWait(event));
            __atomic_add_fetch(&woken, 1, __ATOMIC_SEQ_CST);
        });
    // Each round waits until one more thread has woken. A signal given earlier could meet one not
    // yet taken and be lost, and a thread would wait forever.
    for (int i = 1; i <= 4; i++) {
        EXPECT_EQ(1, ThEventSignal(event));
        while (__atomic_load_n(&woken, __ATOMIC_SEQ_CST) != i) std::this_thread::yield();
    }
    for (std::thread& waiter : waiters) waiter.join();
    ThEventDestroy(event);
}

TEST_F(ThEventThreadTest, ServicesWhileItWaits) {
    ThEvent event;
    ASSERT_EQ(0, ThEventCreate(&event, nullptr, 0));
    struct Work {
        ThEvent event;
        int calls;
    } work = {event, 0};
    // Runs on the waiting thread, between its looks at the event; the wait must notice a signal
    // given from here and stop calling.
    const auto signalAtThird = [](void* arg) {
        auto* w = static_cast<Work*>(arg);
        if (++w->calls == 3) ThEventSignal(w->event);
    };
    EXPECT_EQ(0, ThEventWaitWithProc(event, signalAtThird, 1, &work));
    EXPECT_EQ(3, work.calls);
    EXPECT_EQ(0, ThEventReset(event));  // the wait took the signal
    ThEventDestroy(event);
}

TEST_F(ThEventThreadTest, TimedEventFollowsItsDueTime) {
    ThTmoEvent event;
    ASSERT_EQ(0, ThTmoEventCreate(&event, nullptr));
    const uint32_t start = MilliSecs();
    // The wait may begin with no time set or with one an hour away, and has to follow the change
    // to about 30 ms in either case.
    std::thread mover([event] {
        ThTmoEventChangeTmo(event, MilliSecs() + 3600000);
        ThTmoEventChangeTmo(event, (MilliSecs() + 30) | 1);  // 0 would be no time
    });
    ThTmoEventWait(event);
    // Differences are used because the millisecond clock wraps around.
    EXPECT_GE(MillisecCmp(MilliSecs(), start), 30);
    EXPECT_LT(MillisecCmp(MilliSecs(), start), 3600000);
    ThTmoEventWait(event);  // the time has passed and stays set
    // The thread may still be inside its last call, so it has to end before the event is
    // destroyed.
    mover.join();
    ThTmoEventDestroy(event);
}

TEST_F(ThEventThreadTest, ReportsWhatIsNoEvent) {
    DebugCapture capture;
    // Zeroed memory lacks the mark of a live event, so the wait returns 1 instead of blocking. The
    // calls after it need only return and report.
    uint64_t nothing[16] = {};
    EXPECT_EQ(1, ThEventWait(reinterpret_cast<ThEvent>(nothing)));
    EXPECT_TRUE(capture.Has(kDAbort, "Bad verifier in event."));
    ThMutexDestroy(reinterpret_cast<ThMutex>(nothing));
    ThReaderWriterMutexAcquireWriteLock(nullptr);
    EXPECT_TRUE(capture.Has(kDWarn, "NULL mutex in ThReaderWriterMutexAcquireWriteLock"));
    ThTmoEventWait(nullptr);
    EXPECT_TRUE(capture.Has(kDAbort, "Bad ThTmoEvent in ThTmoEventWait()"));
}

TEST(ThEventTest, RealTimeTargetsNeedTheirLocks) {
    TestApp app;
    // Has to be set before the event is made, as creation is what looks for the locks.
    app.realTime = true;
    DebugCapture capture;
    ThEvent event;
    EXPECT_EQ(2, ThEventCreate(&event, nullptr, 0));
    // A failed creation sets the variable to null.
    EXPECT_EQ(nullptr, event);
    EXPECT_TRUE(capture.Has(kDAbort, "Missing PI locking primitives; librtpi.so not loaded"));
    ThMutex mutex;
    // Mutexes can still be made and locked in the same state.
    ASSERT_EQ(0, ThMutexCreate(&mutex, nullptr));
    { ThMutexScope lock(mutex); }
    ThMutexDestroy(mutex);
}

}  // namespace
