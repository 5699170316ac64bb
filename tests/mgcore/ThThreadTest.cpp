/*
 * Checks thread records: their names, indices, tagged data, adoption of threads made elsewhere,
 * and priorities under configured policies. The fixture acquires the thread service and registers
 * the test's own thread, and undoes this in reverse order. Tests of policies write their settings
 * before they acquire the service. They change priorities on threads of their own, so that the
 * test's thread keeps its own.
 */
#include "mgcore/ThThread.h"

#include <pthread.h>
#include <sched.h>

#include <cfenv>
#include <limits>
#include <string>
#include <thread>
#include <vector>

#include "ConfigFixture.h"
#include "DebugCapture.h"
#include "TestApp.h"
#include "mgcore/ServiceRegistry.h"
#include "mgcore/ThEvent.h"
#include "mgcore/Time.h"

namespace {

class ThThreadTest : public testing::Test {
protected:
    ThThreadTest() {
        EXPECT_EQ(0, GetThThreadService()->Acquire());
        ThRegisterStartUpThread();
    }
    ~ThThreadTest() override {
        // Must come before the release, while the service still keeps the records.
        ThThreadDestroy(ThGetCurrentThreadRec());  // the start-up record, which is not freed
        GetThThreadService()->Release();
    }
    TestApp m_app;
};

// The name that the system has for a thread made with the given one.
std::string SystemName(const char* name) {
    // Linux allows 15 characters and the terminator.
    char own[16] = "";
    ThThread thread;
    const auto getName = [](void* out) -> void* {
        pthread_getname_np(pthread_self(), static_cast<char*>(out), 16);
        return nullptr;
    };
    EXPECT_EQ(0, ThThreadCreate(&thread, getName, own, name));
    // Destroying waits for the thread to end, so own is complete when it is returned.
    ThThreadDestroy(thread);
    return own;
}

TEST_F(ThThreadTest, NamesFitTheSystem) {
    DebugCapture capture;
    // A name of 20 letters keeps its first and last six around three dots, which makes 15. Blanks
    // become underscores, and a missing name is replaced by a made-up one.
    EXPECT_EQ("abcdef...opqrst", SystemName("abcdefghijklmnopqrst"));
    EXPECT_EQ("exec_worker_1", SystemName("exec worker 1"));
    EXPECT_EQ("exactly15letter", SystemName("exactly15letter"));
    EXPECT_EQ("qx0x", SystemName(nullptr).substr(0, 4));
    EXPECT_TRUE(capture.Has(kDPrintf, "truncated thread name 'abcdefghijklmnopqrst' to 'abcdef...opqrst'"));
}

TEST_F(ThThreadTest, RecordsBelongToTheirThreads) {
    EXPECT_TRUE(ThIsStartUpThread());
    // Null means the calling thread, and the start-up thread has index 0.
    EXPECT_EQ(0u, ThThreadGetIndex(nullptr));
    struct Seen {
        ThThread self;
        ThEvent go, done;
    } seen = {};
    // go holds the new thread until its index and state have been checked; done tells that it has
    // filled in its part.
    ThEventCreate(&seen.go, nullptr, 0);
    ThEventCreate(&seen.done, nullptr, 0);
    ThThread thread;
    const auto look = [](void* arg) -> void* {
        auto* out = static_cast<Seen*>(arg);
        ThEventWait(out->go);
        out->self = ThGetCurrentThreadRec();
        ThThreadSetTaggedData(out->self, out, 7);
        EXPECT_FALSE(ThIsStartUpThread());
        ThEventSignal(out->done);
        return nullptr;
    };
    ASSERT_EQ(0, ThThreadCreate(&thread, look, &seen, "look"));
    EXPECT_EQ(1u, ThThreadGetIndex(thread));
    EXPECT_TRUE(ThThreadActive(thread));
    ThEventSignal(seen.go);
    ThEventWait(seen.done);
    while (ThThreadActive(thread)) ThSleep(1);
    void* value;
    // The record and its tagged data outlast the thread until the record is destroyed. The result
    // is the tag, and the value comes through the pointer.
    EXPECT_EQ(7u, ThThreadGetTaggedData(thread, &value));
    EXPECT_EQ(&seen, value);
    EXPECT_EQ(thread, seen.self);
    ThThreadDestroy(thread);
    ThEventDestroy(seen.go);
    ThEventDestroy(seen.done);
}

// Hosts that look for mistakes in calculations let each division by zero end them.
TEST_F(ThThreadTest, ProgramsDivideByZeroInAnyHost) {
    double quotient = 0;
    const auto divide = [](void* out) -> void* {
        // volatile keeps the division from being worked out at compile time.
        volatile double one = 1, zero = 0;
        *static_cast<double*>(out) = one / zero;
        return nullptr;
    };
    ThThread thread;
    feclearexcept(FE_ALL_EXCEPT);  // what others left would be told now
    // A new thread inherits these traps, so the creation has to switch them off for it; else the
    // division would end the process.
    feenableexcept(FE_DIVBYZERO | FE_INVALID);
    const MgErr err = ThThreadCreate(&thread, divide, &quotient, "divides");
    // Before the assertion, so that a failure doesn't leave the traps on for later tests.
    fedisableexcept(FE_ALL_EXCEPT);
    ASSERT_EQ(0, err);
    // quotient is written by the thread, so it is read only after this.
    ThThreadDestroy(thread);
    EXPECT_EQ(std::numeric_limits<double>::infinity(), quotient);
}

TEST_F(ThThreadTest, AdoptsForeignThreads) {
    ThThread adopted = nullptr;
    std::thread([&] {
        DebugCapture capture;
        // A thread without a record gets 2048, one more than the highest index.
        EXPECT_EQ(2048u, ThThreadGetIndex(nullptr));
        EXPECT_TRUE(capture.Has(kDWarn, "bad ThThread in ThThreadGetIndex()"));
        EXPECT_EQ(0, ThPseudoThreadCreate(&adopted));
        EXPECT_EQ(adopted, ThGetCurrentThreadRec());
        EXPECT_TRUE(ThThreadActive(adopted));
    }).join();
    // The first capture ended with the thread; this one is for the warning about destroying the
    // record from here.
    DebugCapture capture;
    for (int i = 0; i < 2000 && ThThreadActive(adopted); i++) ThSleep(1);  // the system may know it a moment longer
    EXPECT_FALSE(ThThreadActive(adopted));
    ThThreadDestroy(adopted);
    EXPECT_TRUE(capture.Has(kDPrintf, "WARNING: Destroying PseudoThread from another thread"));
}

TEST_F(ThThreadTest, RefusesWhenTheTableIsFull) {
    // Each call makes a further record for this same thread. With the start-up record in the
    // table, 2047 more fill its 2048 places.
    std::vector<ThThread> all;
    ThThread thread;
    while (!ThPseudoThreadCreate(&thread)) all.push_back(thread);
    EXPECT_EQ(2047u, all.size());
    EXPECT_EQ(nullptr, thread);
    // A full table is found before anything is started, so the null function is never called.
    EXPECT_EQ(2, ThThreadCreate(&thread, nullptr, nullptr, nullptr));
    for (ThThread one : all) ThThreadDestroy(one);
    // The calls above made other records the current one of this thread; the fixture's destructor
    // needs the start-up record again.
    ThRegisterStartUpThread();
}

TEST_F(ThThreadTest, DefaultPrioritiesAreAllTheSame) {
    uint8_t distinct[kThPriorityClasses];
    ThThreadGetDistinctPriorityClasses(distinct);
    // Only class 1 counts as distinct, since the others would run just like it.
    EXPECT_EQ((std::vector<uint8_t>{0, 1, 0, 0, 0}), std::vector<uint8_t>(distinct, distinct + 5));
    uint32_t critical = 1;
    ThThreadGetNativePriorityInfo(nullptr, nullptr, nullptr, nullptr, &critical);
    EXPECT_EQ(0u, critical);
    // Asking for more succeeds but has no effect, and the priority reads back as normal.
    EXPECT_EQ(0, ThThreadSetPriority(ThGetCurrentThreadRec(), kThTimeCritical));
    EXPECT_EQ(kThNormal, ThThreadGetPriority(ThGetCurrentThreadRec()));
}

class ThThreadPolicyTest : public ConfigTest {};

TEST_F(ThThreadPolicyTest, PrioritiesFitThePolicyOfTheirClass) {
    Put("[testRT]\nthpolicy_tcrit=fifo\n");
    EXPECT_EQ(0, GetThThreadService()->Acquire());
    uint32_t veryHigh = 1, critical = 1;
    ThThreadGetNativePriorityInfo(nullptr, nullptr, nullptr, &veryHigh, &critical);
    EXPECT_EQ(0u, veryHigh);
    // The policy is in the upper 16 bits and the priority in the lower: 1 << 16 | 98 = 65634. Very
    // high stays 0, as only the critical class was configured.
    EXPECT_EQ(SCHED_FIFO << 16 | 98, int32_t(critical));
    uint8_t distinct[kThPriorityClasses];
    ThThreadGetDistinctPriorityClasses(distinct);
    EXPECT_TRUE(distinct[kThTimeCritical]) << "programs get threads of their own for it";
    GetThThreadService()->Release();
}

// Drivers take their samples on such threads, and ask for no priority.
TEST_F(ThThreadPolicyTest, ThreadsThatALibraryStartsHaveThePriorityOfTheProgram) {
    Put("[testRT]\nthpolicy_tcrit=fifo\nthpri_tcrit=2\n");
    EXPECT_EQ(0, GetThThreadService()->Acquire());
    // A thread of its own, so that the raised priority ends with it.
    std::thread program([] {
        ThThread own;
        EXPECT_EQ(0, ThPseudoThreadCreate(&own));
        EXPECT_EQ(0, ThThreadSetPriority(own, kThTimeCritical));
        const int its = sched_getscheduler(0);  // the usual one where the system admits no other
        // The inner thread asks for nothing and must inherit the policy its starter has at that
        // moment.
        std::thread([its] { EXPECT_EQ(its, sched_getscheduler(0)); }).join();
        EXPECT_EQ(0, ThThreadSetPriority(own, kThNormal));
        EXPECT_EQ(SCHED_OTHER, sched_getscheduler(0)) << "also without the right to real-time priorities";
        ThThreadDestroy(own);
    });
    program.join();
    GetThThreadService()->Release();
}

TEST_F(ThThreadPolicyTest, ProgramsKeepThePolicyOfTheirProcess) {
    std::thread starter([] {  // as chrt does it
        const sched_param none = {};
        // Set before the service is acquired, which has to take it as the policy of the process
        // and leave it alone. The request for a critical priority then returns 0 but changes
        // nothing.
        EXPECT_EQ(0, pthread_setschedparam(pthread_self(), SCHED_BATCH, &none));
        EXPECT_EQ(0, GetThThreadService()->Acquire());
        ThThread own;
        EXPECT_EQ(0, ThPseudoThreadCreate(&own));
        EXPECT_EQ(0, ThThreadSetPriority(own, kThTimeCritical));
        EXPECT_EQ(SCHED_BATCH, sched_getscheduler(0));
        EXPECT_EQ(kThNormal, ThThreadGetPriority(own));
        ThThreadDestroy(own);
        GetThThreadService()->Release();
    });
    starter.join();
}

TEST(ThSleepTest, SleepsUntilATickOnTheWrappingClock) {
    const uint32_t start = MilliSecs();
    // The target has passed, so the given time comes back without a sleep. start - 5 may wrap
    // below zero, which a plain comparison would take for a time far ahead.
    EXPECT_EQ(start, ThSleepUntil(start - 5, start));
    // After a real sleep the result is the time of waking, at least 20 ms on.
    EXPECT_GE(MillisecCmp(ThSleepUntil(start + 20, start), start), 20);
    EXPECT_LT(MillisecCmp(MilliSecs(), start), 20000);
}

}  // namespace
