/*
 * Tests occurrences, the handlers armed on them, the timers built on top and the heap that orders
 * due times. Raising an occurrence only queues the callbacks of armed handlers; they run when the
 * thread or group is serviced, or at once inside OnOccurrence if a raise was missed. Most tests
 * let callbacks append one letter to a shared string and compare that string to see what ran and
 * in which order. The timer tests use counters instead, because their callbacks arrive on another
 * thread.
 */
#include "mgcore/OccurrenceManager.h"

#include <atomic>
#include <map>
#include <string>
#include <thread>
#include <vector>

#include "DebugCapture.h"
#include "mgcore/DueHeapPriv.h"
#include "mgcore/OccurrenceTimer.h"
#include "mgcore/ServiceRegistry.h"
#include "mgcore/ThThread.h"
#include "mgcore/Time.h"

namespace {

std::string gCalls;  // of the callbacks, each adding its name

// The argument is the name itself, passed as an untyped pointer and only read here.
void AddName(void* name) {
    gCalls += static_cast<const char*>(name);
}

class OccurrenceThreadTest : public testing::Test {
protected:
    OccurrenceThreadTest() {
        // The thread service comes first and this thread is registered before the occurrence
        // manager starts; the destructor releases the two in reverse order.
        EXPECT_EQ(0, GetThThreadService()->Acquire());
        ThRegisterStartUpThread();
        EXPECT_EQ(0, GetOccurrenceManagerService()->Acquire());
        occ = AllocOccur();
        gCalls.clear();
    }
    ~OccurrenceThreadTest() override {
        GetOccurrenceManagerService()->Release();
        GetThThreadService()->Release();
    }
    // The handler keeps the bare pointer, so the name has to outlive it; the tests pass literals.
    MagicCookie Handler(const char* name) { return AllocOccurHdlr(occ, AddName, const_cast<char*>(name)); }
    // What ran, after servicing this thread's group.
    std::string Serviced() {
        // Runs what is pending and returns the string while emptying it, so each call shows only
        // what ran since it was last emptied.
        OccServiceCurrentThread();
        return std::exchange(gCalls, "");
    }
    // Services until as many letters have come as calls were expected, which works because each
    // name is one letter. It gives up after 10 seconds, and the comparison in the test then fails.
    std::string ServicedInTime(size_t calls) {
        const uint32_t start = MilliSecs();
        while (gCalls.size() < calls && MillisecCmp(MilliSecs(), start) < 10000) {
            OccServiceCurrentThread();
            ThSleep(1);
        }
        return std::exchange(gCalls, "");
    }
    MagicCookie occ;
};

TEST_F(OccurrenceThreadTest, FiresOncePerArming) {
    const MagicCookie a = Handler("a"), b = Handler("b");
    EXPECT_EQ(0, OnOccurrence(a, 0));
    EXPECT_EQ(0, OnOccurrence(b, 0));
    EXPECT_EQ("", Serviced());
    EXPECT_EQ(0, Occur(occ));
    EXPECT_EQ("", gCalls);  // not inside Occur
    EXPECT_TRUE(OccGroupHasWork(0));
    EXPECT_EQ("ab", Serviced());  // the newest handler was fired first, and the last one fired runs first
    // Neither handler has been armed again, so nothing runs now, but the raise is remembered for
    // the next arming.
    EXPECT_EQ(0, Occur(occ));
    EXPECT_EQ("", Serviced());

    EXPECT_EQ(0, OnOccurrence(a, 0));  // raised since: runs at once
    EXPECT_EQ("a", std::exchange(gCalls, ""));
    // The 1 makes the handler ignore the raise it has missed, whereas a with 0 ran inside
    // OnOccurrence.
    EXPECT_EQ(0, OnOccurrence(b, 1));
    EXPECT_EQ("", gCalls);
    Occur(occ);
    // The raise has already queued b, and cancelling still takes it back before the service.
    EXPECT_EQ(0, CancelOnOccur(b));
    EXPECT_EQ("", Serviced());
    EXPECT_EQ(0, DeallocOccurHdlr(a));
    // A handler that is gone and a cookie of 0 are both refused with 1.
    EXPECT_EQ(1, OnOccurrence(a, 0));
    EXPECT_EQ(1, OnOccurrence(0, 0));
}

TEST_F(OccurrenceThreadTest, StrictHandlersSeeEveryRaise) {
    const MagicCookie strict = AllocOccurHdlrStrict(occ, AddName, const_cast<char*>("s")), plain = Handler("p");
    for (int i = 0; i < 3; i++) Occur(occ);
    // The strict handler uses up one of the three missed raises with each arming and runs at once
    // three times; its next arming waits. The plain one sees the three raises as one, which gives
    // "spss".
    for (int i = 0; i < 5; i++) {
        OnOccurrence(strict, 0);
        OnOccurrence(plain, 0);
    }
    EXPECT_EQ("spss", Serviced());
}

TEST_F(OccurrenceThreadTest, DisposalFiresAsTimedOut) {
    const MagicCookie a = Handler("a");
    OnOccurrence(a, 0);
    // Disposing of an occurrence fires the handler that waits on it, marked as timed out. Raising
    // it afterwards is error 1, except through OccurIfValid, which accepts that it is gone.
    EXPECT_EQ(0, DeallocOccur(occ));
    EXPECT_FALSE(OccurIsValid(occ));
    EXPECT_EQ(1, Occur(occ));
    EXPECT_EQ(0, OccurIfValid(occ));
    EXPECT_EQ("a", Serviced());
    EXPECT_TRUE(HandlerTimedOut(a));
    // Arming on an occurrence that no longer exists returns 69, yet the callback has run at once,
    // as the next line shows.
    EXPECT_EQ(69, OnOccurrence(a, 0));
    EXPECT_EQ("a", gCalls);

    const MagicCookie other = AllocOccur();
    // Binding gives the handler a new occurrence and callback under the same cookie, and a later
    // normal firing resets its timed-out state.
    EXPECT_EQ(0, BindOccurHdlr(a, other, AddName, const_cast<char*>("o")));
    EXPECT_EQ(0, OnOccurrence(a, 0));
    Occur(other);
    gCalls.clear();
    EXPECT_EQ("o", Serviced());
    EXPECT_FALSE(HandlerTimedOut(a));
    DebugCapture capture;
    // Takes the callback away while the handler is armed. That is allowed with a warning, and the
    // raise below skips the call with a second one.
    OnOccurrence(a, 0);
    BindOccurHdlr(a, other, nullptr, nullptr);
    EXPECT_TRUE(
        capture.Has(kDWarn, "ARMED AND DANGEROUS! This occurrence is about to fire with a NULL callback proc!"));
    Occur(other);
    EXPECT_EQ("", Serviced());
    EXPECT_TRUE(capture.Has(kDWarn, "NULL callback for occurrence handler " + std::to_string(a) + "; skipped call"));
}

TEST_F(OccurrenceThreadTest, WhoHearsAMessageMayServiceOccurrences) {
    // The message procedure itself services occurrences, so a message sent while holding a lock
    // that servicing needs would hang here. The two calls below cause one "m" each or two in all.
    SetDebugOutputProc([](const char*, int32_t, int32_t, uint32_t, const char*, void*) {
        OccServiceCurrentThread();
        gCalls += "m";
    });
    const MagicCookie silent = AllocOccurHdlr(occ, nullptr, nullptr);
    EXPECT_EQ(0, BindOccurHdlr(silent, 0, nullptr, nullptr));
    SetDebugOutputProc(nullptr);
    EXPECT_EQ("mm", gCalls);
}

TEST_F(OccurrenceThreadTest, TimesComeInOrder) {
    MagicCookie handlers[4];
    const char* const names[] = {"c", "a", "d", "b"};
    for (int i = 0; i < 4; i++) handlers[i] = Handler(names[i]);
    // Armed in the order c, a, d, b but due after 600, 0, 3600000 and 300 ms, so due times and not
    // arming decide on "abc".
    OnOccurrenceWithTimeout(handlers[0], 0, 600);  // far apart, for machines that are busy
    OnOccurrenceWithTimeout(handlers[1], 0, 0);
    OnOccurrenceWithTimeout(handlers[2], 0, 3600000);
    OnOccurrenceWithTimeout(handlers[3], 0, 300);
    EXPECT_EQ("abc", ServicedInTime(3));
    EXPECT_TRUE(HandlerTimedOut(handlers[0]));
    EXPECT_FALSE(HandlerTimedOut(handlers[2]));

    // The occurrence comes before the time-out.
    EXPECT_EQ(0, OccurAtTime(occ, MilliSecs() + 3600000));
    // The second call brings the raise forward from an hour to 10 ms. It reaches d long before its
    // time-out, so d does not count as timed out.
    EXPECT_EQ(0, OccurAtTime(occ, MilliSecs() + 10));
    EXPECT_EQ("d", ServicedInTime(1));
    EXPECT_FALSE(HandlerTimedOut(handlers[2]));
    EXPECT_EQ(0, OccurAtTime(occ, MilliSecs() + 20));
    EXPECT_EQ(0, CancelOccurAtTime(occ));
    EXPECT_EQ(1, OccurAtTime(0, 5));
}

// Global because the hook captures nothing.
int gNearlyFull;

TEST_F(OccurrenceThreadTest, InterruptSafeRaisesWaitForTheNextService) {
    OnOccurrence(Handler("a"), 0);
    EXPECT_EQ(0, InterruptSafeOccur(occ));
    // Two raises before one service still run the handler once, as it was armed once.
    EXPECT_EQ(0, InterruptSafeOccur(occ));
    EXPECT_EQ("a", Serviced());
    EXPECT_FALSE(OccGroupHasWork(0));

    gNearlyFull = 0;
    OccSetNearlyFullHook([] { gNearlyFull++; });
    std::vector<MagicCookie> all(1024);
    int errors = 0;
    for (MagicCookie& one : all) {
        one = AllocOccur();
        // Of 1024 raises without a service, 1023 are taken and the last is refused with 70. The
        // hook has been called ten times by then.
        errors += InterruptSafeOccur(one) == 70;
    }
    OccSetNearlyFullHook(nullptr);
    EXPECT_EQ(1, errors);
    EXPECT_EQ(10, gNearlyFull);
    // Index 1022 is the last raise that was taken. Its handler is made only afterwards and still
    // fires, because the raise takes effect at the next service.
    const MagicCookie last = AllocOccurHdlr(all[1022], AddName, const_cast<char*>("z"));
    OnOccurrence(last, 0);
    EXPECT_EQ("z", Serviced());
}

TEST_F(OccurrenceThreadTest, NoRaiseIsLostBetweenThreads) {
    constexpr int kRaises = 2000;
    // A plain int is enough: the callback runs only on this thread, either inside OnOccurrence or
    // while servicing.
    int calls = 0;
    const auto count = [](void* arg) { ++*static_cast<int*>(arg); };
    const MagicCookie strict = AllocOccurHdlrStrict(occ, count, &calls);
    std::thread raisers[2];
    for (std::thread& raiser : raisers)
        raiser = std::thread([this] {
            for (int i = 0; i < kRaises; i++) Occur(occ);
        });
    std::thread signaller([] {
        const MagicCookie other = AllocOccur();
        for (int i = 0; i < kRaises; i++) InterruptSafeOccur(other);
    });
    const uint32_t start = MilliSecs();
    // The strict handler has to be armed once for each of the 4000 raises, so arming and servicing
    // alternate until all are counted or 20 seconds have passed.
    while (calls < 2 * kRaises && MillisecCmp(MilliSecs(), start) < 20000) {
        OnOccurrence(strict, 0);
        OccServiceCurrentThread();
    }
    for (std::thread& raiser : raisers) raiser.join();
    signaller.join();
    EXPECT_EQ(2 * kRaises, calls);
    // The signaller may have raised more after the last service, so one more is needed before the
    // group can be without work.
    OccServiceCurrentThread();
    EXPECT_FALSE(OccGroupHasWork(0));
}

TEST_F(OccurrenceThreadTest, GroupsLearnOfTheirWork) {
    const uint32_t group = OccAllocThreadGroup();
    EXPECT_LE(2048u, group);  // others may have some
    uint32_t woken = 0;
    // The procedure stores the group's number, which must already be there when Occur returns,
    // before any service.
    OccSetThreadGroupWakeProc(
        group, [](void* out, uint32_t which) { *static_cast<uint32_t*>(out) = which; }, &woken);
    EXPECT_EQ(0, OccSetThreadGroup(0, group));
    OnOccurrence(Handler("g"), 0);
    Occur(occ);
    EXPECT_EQ(group, woken);
    EXPECT_EQ(0, OccServiceGroup(group));
    EXPECT_EQ("g", gCalls);
    EXPECT_EQ(0, OccSetThreadGroup(0, 0));
    // Setting no procedure gives the group back, and the next allocation returns the same number.
    // The thread has returned to group 0 before that.
    OccSetThreadGroupWakeProc(group, nullptr, nullptr);
    EXPECT_EQ(group, OccAllocThreadGroup());
    OccSetThreadGroupWakeProc(group, nullptr, nullptr);
    EXPECT_EQ(1, OccSetThreadGroup(2048, 0));
    EXPECT_EQ(1, OccSetThreadGroupWakeProc(4096, nullptr, nullptr));
}

TEST_F(OccurrenceThreadTest, StopsWhileRaisesAreDue) {
    for (int i = 0; i < 200; i++) {
        OccurAtTime(occ, MilliSecs() + 1);
        ThSleepUntil(MilliSecs() + 1, MilliSecs());
        // Spins for 0 to 98000 ticks of the processor's counter, so that over the rounds Release
        // meets the due raise at different moments.
        for (const int64_t start = __builtin_ia32_rdtsc(); int64_t(__builtin_ia32_rdtsc()) - start < i % 50 * 2000;) {
        }
        GetOccurrenceManagerService()->Release();
        ASSERT_EQ(0, GetOccurrenceManagerService()->Acquire());
        // The old cookie belonged to the service that was stopped, so each round needs a new
        // occurrence.
        occ = AllocOccur();
    }
}

// What embeds a timer: its callback counts, and may take its time.
struct TimerOwner {
    OccurrenceTimer timer;
    // Atomic because the callback runs on another thread than the one that waits.
    std::atomic<int> calls{0}, returned{0};
    int lastsMs = 0;
    uint32_t calledMs = 0;
    static void Call(void* arg) {
        auto* const owner = static_cast<TimerOwner*>(arg);
        // Written before calls goes up, so a thread that has seen the new count may read this
        // plain field.
        owner->calledMs = MilliSecs();
        owner->calls++;
        if (owner->lastsMs) ThSleep(uint32_t(owner->lastsMs));
        owner->returned++;
    }
    bool IsCalled(int times) const {
        const uint32_t start = MilliSecs();
        while (calls < times && MillisecCmp(MilliSecs(), start) < 10000) ThSleep(1);
        // Compares for equality, so a call too many fails as well as one too few.
        return calls == times;
    }
};

TEST_F(OccurrenceThreadTest, TimersCallOnceWhicheverThreadStartsThem) {
    TimerOwner owner;
    EXPECT_EQ(68, OccurrenceTimerStart(&owner.timer, 0));
    EXPECT_EQ(0, OccurrenceTimerCancel(&owner.timer));
    EXPECT_EQ(1, OccurrenceTimerSetup(&owner.timer, nullptr, nullptr));
    EXPECT_EQ(0, OccurrenceTimerSetup(&owner.timer, TimerOwner::Call, &owner));
    const MagicCookie occurrence = owner.timer.occurrence;
    // A second setup succeeds but changes nothing: the occurrence stays the same, and the call
    // counted below still goes to the first callback.
    EXPECT_EQ(0, OccurrenceTimerSetup(&owner.timer, AddName, nullptr));
    EXPECT_EQ(occurrence, owner.timer.occurrence);

    EXPECT_EQ(0, OccurrenceTimerStart(&owner.timer, 0));
    EXPECT_TRUE(owner.IsCalled(1));
    EXPECT_EQ(0, OccurrenceTimerStart(&owner.timer, 100000));
    const uint32_t start = MilliSecs();
    // Starting again replaces the 100000 ms with 60, and the timer fires although the thread that
    // started it has ended.
    std::thread([&] { EXPECT_EQ(0, OccurrenceTimerStart(&owner.timer, 60)); }).join();  // a thread that is gone then
    EXPECT_TRUE(owner.IsCalled(2));
    EXPECT_GE(MillisecCmp(owner.calledMs, start), 60);
    EXPECT_EQ(0, OccurrenceTimerStart(&owner.timer, 20));
    // A negative time stops the pending start, so the count is still 2 after 40 ms.
    EXPECT_EQ(0, OccurrenceTimerStart(&owner.timer, -1));
    ThSleep(40);
    EXPECT_EQ(2, owner.calls);
    OccurrenceTimerDispose(&owner.timer);
}

TEST_F(OccurrenceThreadTest, DisposingOfATimerWaitsForItsCallback) {
    auto owner = std::make_unique<TimerOwner>();
    owner->lastsMs = 50;
    EXPECT_EQ(0, OccurrenceTimerSetup(&owner->timer, TimerOwner::Call, owner.get()));
    EXPECT_EQ(0, OccurrenceTimerStart(&owner->timer, 0));
    // Returns as soon as the callback has begun, while it still sleeps for 50 ms. Disposal
    // therefore has something to wait for.
    EXPECT_TRUE(owner->IsCalled(1));
    OccurrenceTimerDispose(&owner->timer);
    EXPECT_EQ(1, owner->returned);

    struct Suicide {
        OccurrenceTimer timer;
        // Points outside the object, since the callback frees the object itself.
        std::atomic<bool>* gone;
        static void Call(void* arg) {
            std::unique_ptr<Suicide> self(static_cast<Suicide*>(arg));
            // Disposal from within the timer's own callback must not wait for that callback, or it
            // would not end.
            OccurrenceTimerDispose(&self->timer);
            *self->gone = true;
        }
    };
    std::atomic<bool> gone{false};
    auto* const suicide = new Suicide{{}, &gone};
    EXPECT_EQ(0, OccurrenceTimerSetup(&suicide->timer, Suicide::Call, suicide));
    EXPECT_EQ(0, OccurrenceTimerStart(&suicide->timer, 0));
    while (!gone) ThSleep(1);
}

TEST(DueHeapTest, GivesTheNextWhateverLeaves) {
    std::vector<DueEntry> entries(500);
    // The model: ordered by due time, then by order. As order rises with each insertion, no two
    // keys are equal and erasing removes one entry.
    std::multimap<std::pair<int64_t, int64_t>, DueEntry*> expected;
    DueHeap heap;
    uint32_t random = 7;
    int64_t order = 0;
    for (int i = 0; i < 20000; i++) {
        random = random * 1664525 + 1013904223;
        DueEntry* entry = &entries[(random >> 8) % entries.size()];
        // Erased by the due time and order the entry still has, so this must come before Insert
        // changes them. Remove is called on unlinked entries too.
        if (entry->linked) expected.erase({entry->due, entry->order});
        heap.Remove(entry);
        // True for three values of the top two bits out of four, so about a quarter of the steps
        // only remove.
        if (random >> 30) {
            // Due times have just 64 values for up to 500 entries, so equal ones are common and
            // order decides between them.
            heap.Insert(entry, random >> 20 & 63, ++order);
            expected.insert({{entry->due, entry->order}, entry});
        }
        ASSERT_EQ(expected.empty() ? nullptr : expected.begin()->second, heap.First());
    }
}

}  // namespace
