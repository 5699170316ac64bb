/*
 * Runs small programs through the execution system and checks queues, hooks, threads, locks and
 * nested calls. A program's code is a RunProc that gets a state and returns the next step: a
 * negative value gives control back and names the state to resume at, a positive one goes straight
 * on at that state, and 0 leaves the element, which is then finished or waits to be queued.
 * Elements report through gDone, for which the test thread waits with WaitFor. Code that may queue
 * or park its element sets resumeState first, because another thread can pick it up at once.
 * Programs must outlive their elements' runs, so several tests call FinishExec before their locals
 * go.
 */
#include "execsys/ExecSystem.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <unistd.h>

#include <atomic>
#include <chrono>
#include <memory>
#include <string>
#include <thread>
#include <vector>

#include "DebugCapture.h"
#include "execsys/Clumps.h"
#include "execsys/Countdown.h"
#include "execsys/DSHeader.h"
#include "execsys/ElementRunner.h"
#include "execsys/ExecSystemPriv.h"
#include "execsys/ExtraSystems.h"
#include "execsys/NestedRuns.h"
#include "execsys/Programs.h"
#include "execsys/ThreadChecks.h"
#include "execsys/UIThreadTime.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/OccurrenceManager.h"
#include "mgcore/Settings.h"
#include "mgcore/ThThread.h"
#include "mgcore/Time.h"

namespace {

int64_t Ends(DSHeader*, QE*, int64_t) {
    return 0;
}

TEST(ExecQTest, PrioritiesThenOrder) {
    Program background({Ends}, 0), normal({Ends}, 1), subroutine({Ends}, kSubroutinePriority);
    ExecQ queue;
    QE *const low = &background->topQE, *const a = &normal->topQE, *const b = &normal->auxQE,
              *const high = &subroutine->topQE;
    for (QE* element : {low, a, high, b}) queue.EnQUnprotected(element);
    EXPECT_EQ(4, high->queuedPriority);
    high->callState = 6;
    // The head of the queue is not passed over: three other elements wait, yet the answer is null
    // until the argument is 2.
    EXPECT_EQ(nullptr, queue.DeqUnprotected(1));
    EXPECT_EQ(high, queue.DeqUnprotected(2));
    EXPECT_TRUE(queue.RemQUnprotected(b));
    EXPECT_FALSE(queue.RemQUnprotected(b));
    // The swap queues the element it is given and returns the one that takes its place. Here b
    // goes in behind low's priority level and a comes out; the next call reverses this.
    EXPECT_EQ(a, queue.SwapForHigherUnprotected(b, 0));
    EXPECT_EQ(b, queue.SwapForHigherUnprotected(a, 0));  // they take turns
    EXPECT_TRUE(queue.RemQUnprotected(a));
    // Only the background element is left, and it does not displace one of normal priority. A null
    // answer means that b goes on and was not queued.
    EXPECT_EQ(nullptr, queue.SwapForHigherUnprotected(b, 0));
    b->yields = 1;
    // With yields set, even a lower priority gets its turn. The mark is used up by the swap, so it
    // counts once.
    EXPECT_EQ(low, queue.SwapForHigherUnprotected(b, 0));
    EXPECT_EQ(0, b->yields);
    normal->searchKey = 7;
    queue.EnQUnprotected(low);
    // The key is in the header, so b is found through its program. Afterwards only low remains in
    // the queue.
    EXPECT_EQ(b, queue.DeqMatchingUnprotected(7));
    EXPECT_EQ(nullptr, queue.DeqMatchingUnprotected(7));
    EXPECT_EQ(1u, queue.Count());
}

TEST(ExecQTest, ElementsByTheirIndex) {
    // Three elements in the header and two clumps give the indexes 1 to 5, which leaves 0 and 6
    // outside.
    Program program({Ends}, 1, 1, 2);
    EXPECT_EQ(&program->entryQE, QEFromIdx(program.Get(), kEntryQE));
    EXPECT_EQ(nullptr, QEFromIdx(program.Get(), 0));
    EXPECT_EQ(nullptr, QEFromIdx(program.Get(), 6));
    EXPECT_TRUE(IsValidQE(program.Clump(1)));
    // An element counts as valid only while its index is the one of its place, and 4 is not that
    // of this clump.
    program.Clump(1)->index = 4;
    EXPECT_FALSE(IsValidQE(program.Clump(1)));
}

TEST(GoHooksTest, EachIsCalledOnce) {
    const GoHook hook = [](void* count) { ++*static_cast<int*>(count); };
    EXPECT_EQ(0, RegisterGoHook(hook));
    // A second registration answers 1 and adds nothing, so one removal is enough and the next one
    // finds nothing.
    EXPECT_EQ(1, RegisterGoHook(hook));
    int count = 0;
    CallGoHooks(&count);
    EXPECT_EQ(1, count);
    EXPECT_EQ(0, UnregisterGoHook(hook));
    EXPECT_EQ(1, UnregisterGoHook(hook));
}

// A host frees what its hook uses as soon as it has taken it away.
TEST(GoHooksThreadTest, OneThatIsTakenAwayIsInNoCall) {
    // The state is 1 while the hook runs and 2 when it is about to return. The sleep keeps it at 1
    // long enough for the removal to fall into the call.
    struct Host {
        std::atomic<int32_t> state{0};
        static void Hook(void* its) {
            auto& state = static_cast<Host*>(its)->state;
            state = 1;
            std::this_thread::sleep_for(std::chrono::milliseconds(50));
            state = 2;
        }
        static void TakesItselfAway(void* its) { static_cast<Host*>(its)->state = UnregisterGoHook(TakesItselfAway); }
    } host;
    ASSERT_EQ(0, RegisterGoHook(Host::Hook));
    // The test goes on only when the hook has been entered. Otherwise the removal could come first
    // and the hook would not be called at all.
    std::thread engine(CallGoHooks, &host);
    while (!host.state) std::this_thread::yield();
    // Must return only after the running call has ended, which is why the state is already 2 on
    // the next line.
    EXPECT_EQ(0, UnregisterGoHook(Host::Hook));
    EXPECT_EQ(2, host.state);
    engine.join();

    ASSERT_EQ(0, RegisterGoHook(Host::TakesItselfAway));
    CallGoHooks(&host);
    // The state was 2 before, so 0 proves both that the hook was called and that its removal
    // succeeded from inside. Waiting for its own call would never end.
    EXPECT_EQ(0, host.state) << "without a wait for itself";
}

TEST_F(ExecSystemThreadTest, EveryElementRunsToItsEnd) {
    Start();
    // Gives control back twice.
    const RunProc code = [](DSHeader*, QE*, int64_t state) -> int64_t {
        if (state < 3) return -(state + 1);
        gDone++;
        return 0;
    };
    std::vector<std::unique_ptr<Program>> programs;
    // Spreads the elements over priorities 0 to 4 in systems 1 to 5. Starting threads again for a
    // pair that has them must succeed as well.
    for (int32_t i = 0; i < 200; i++) {
        programs.push_back(std::make_unique<Program>(std::vector<RunProc>{code}, i % 5, i % 5 + 1));
        ASSERT_EQ(0, StartThreadsFor(i % 5, i % 5 + 1));
        EnQRunQ(&(*programs.back())->topQE);
    }
    WaitFor(200);
}

TEST_F(ExecSystemThreadTest, AClumpRunsWhenItsLastInputHasCome) {
    Start();
    ASSERT_EQ(0, StartThreadsFor(1, 1));
    constexpr uint32_t kInputs = 20;
    // Each input lowers the count of the first clump by one. Only the call that brings it from 1
    // to 0 gets true, and its thread goes straight on with that clump.
    const RunProc code = [](DSHeader* header, QE* element, int64_t) -> int64_t {
        if (element->index == kFirstClumpQE) {
            gDone += 1000;
            return 0;
        }
        gDone++;
        QE* const last = QEFromIdx(header, kFirstClumpQE);
        return CondSchedClmp(last, -1, false, true, element) ? last->resumeState : 0;
    };
    Program program({code}, 1, 1, kInputs + 1);
    program.Clump(0)->shortCount = kInputs;
    for (uint32_t i = 1; i <= kInputs; i++) EnQRunQ(program.Clump(i));
    // 20 inputs add 1 each and the last clump adds 1000. A second run of that clump would give
    // 2020.
    WaitFor(1000 + kInputs);
}

// Callers of one program, which only one of them may be in.
struct Callee {
    static constexpr int64_t kStart = 3;
    static DSHeader* header;
    static int32_t calls;  // no lock: the entry is one

    // ReleaseDS has three outcomes: another waiting call has been let in and this thread runs it
    // from kStart, the caller was queued and nothing is left to do, or the result is the caller's
    // element, which goes on here at its resumeState.
    static int64_t Run(DSHeader* callee, QE*, int64_t) {
        calls++;
        const int64_t next = ReleaseDS(callee);
        if (next == kNextCallRuns) return kStart;
        return next == kCallerIsQueued ? 0 : reinterpret_cast<const QE*>(next)->resumeState;
    }
    static int64_t Call(DSHeader*, QE* element, int64_t state) {
        if (state > 50) {
            gDone++;
            return 0;
        }
        // Set before EnterDS: if the program is taken, the element waits there and may be resumed
        // by another thread before EnterDS has returned.
        element->resumeState = state + 1;
        return EnterDS(header, element) ? kStart : 0;
    }
};
DSHeader* Callee::header;
int32_t Callee::calls;

TEST_F(ExecSystemThreadTest, AProgramHasOneCallerAtATime) {
    Start();
    for (int32_t level = 0; level < 4; level++) ASSERT_EQ(0, StartThreadsFor(level, 1));
    for (const int32_t system : {-1, 1, 2}) {
        gDone = 0;
        Callee::calls = 0;
        ASSERT_EQ(0, StartThreadsFor(2, system));
        Program callee({Callee::Run}, 2, system);
        Callee::header = callee.Get();
        std::vector<std::unique_ptr<Program>> callers;
        for (int32_t i = 0; i < 20; i++) {
            callers.push_back(std::make_unique<Program>(std::vector<RunProc>{Callee::Call}, 1 + i % 3));
            EnQRunQ(&(*callers.back())->topQE);
        }
        WaitFor(20);
        // The last release may still be at work when the callers have counted themselves, so the
        // results are read under the entry mutex.
        const ThMutexScope lock(callee->entryMutex);
        // Every caller goes through the states 1 to 50 and makes one call in each. As calls has no
        // lock, two callers inside at once could lose a count.
        EXPECT_EQ(20 * 50, Callee::calls);
        EXPECT_EQ(nullptr, callee->caller.load());
    }
}

// Each element has the resource ten times; some of them only look.
struct Unit {
    static UnitAccessRecord* record;
    static int32_t value;

    // States 1 to 10 ask for the resource, and 101 to 110 are the same rounds while holding it.
    // From 101 the code releases it and returns 2, so after 110 comes 11, the end.
    static int64_t Use(DSHeader* header, QE* element, int64_t state) {
        const bool looks = header->priority == 1;
        if (state == 11) {
            gDone++;
            return 0;
        }
        element->resumeState = state + 100;  // with the resource
        // The answer 1 means that the element waits and will be resumed at state + 100 when its
        // turn comes. Otherwise it has the resource now and goes there directly.
        if (state < 100)
            return UnitAccess(record, element, looks ? kUnitAcquireShared : kUnitAcquire) == 1 ? 0 : state + 100;
        if (looks)
            EXPECT_LE(0, value);
        else
            value++;
        EXPECT_EQ(3, UnitAccess(record, element, kUnitRelease));
        return state - 99;
    }
};
UnitAccessRecord* Unit::record;
int32_t Unit::value;

TEST_F(ExecSystemThreadTest, AUnitHasOneUserOrSeveralThatShare) {
    Start();
    for (int32_t level = 0; level < 4; level++) ASSERT_EQ(0, StartThreadsFor(level, 1));
    Unit::record = NewUnitAccessRecord();
    Unit::value = 0;
    std::vector<std::unique_ptr<Program>> programs;
    for (int32_t i = 0; i < 40; i++) {
        programs.push_back(std::make_unique<Program>(std::vector<RunProc>{Unit::Use}, i % 4));
        EnQRunQ(&(*programs.back())->topQE);
    }
    WaitFor(40);
    // Of the 40 elements the 10 with priority 1 only look. The other 30 add 1 in each of 10
    // rounds, without a lock of their own.
    EXPECT_EQ(30 * 10, Unit::value);

    const RunProc counts = [](DSHeader*, QE*, int64_t) -> int64_t {
        gDone++;
        return 0;
    };
    Program a({counts}), b({counts}), c({counts});
    EXPECT_EQ(0, UnitAccess(Unit::record, &a->topQE, kUnitAcquireShared));
    EXPECT_EQ(0, UnitAccess(Unit::record, &b->topQE, kUnitAcquireShared));
    EXPECT_EQ(3, UnitAccess(Unit::record, &b->topQE, kUnitAcquire));
    // Has to wait because a and b share the unit. The shared request that follows waits too,
    // although sharing would be possible: it does not overtake an exclusive one.
    EXPECT_EQ(1, UnitAccess(Unit::record, &c->topQE, kUnitAcquire));
    EXPECT_EQ(1, UnitAccess(Unit::record, &c->auxQE, kUnitAcquireShared));
    EXPECT_EQ(4, UnitAccess(Unit::record, &c->topQE, kUnitCancel));
    SetUnitAccessActive(Unit::record, 0);
    EXPECT_EQ(3, UnitAccess(Unit::record, &a->topQE, kUnitAcquire));
    DisposeUnitAccessRecord(Unit::record);
    // The two elements of c that had to wait both run in the end, the cancelled one included. a
    // and b got their answers at once and were never queued, so the count is 40 + 2.
    WaitFor(42);
}

TEST_F(ExecSystemThreadTest, WhoHasThreadsRunsWhileOthersGetNone) {
    Start();
    ASSERT_EQ(0, StartThreadsFor(1, 1));
    std::vector<ThThread> ended;  // which keep their places
    // Creates threads until that fails. They end immediately, but keep their places until
    // ThThreadDestroy is called for them.
    for (ThThread one; !ThThreadCreate(
             &one, [](void*) -> void* { return nullptr; }, nullptr, "");)
        ended.push_back(one);
    // System 3 can't get a thread now and reports 2, while system 1 needs no new one and still
    // succeeds.
    EXPECT_EQ(2, StartThreadsFor(1, 3));
    EXPECT_EQ(0, StartThreadsFor(1, 1));
    for (const ThThread one : ended) ThThreadDestroy(one);
    EXPECT_EQ(0, StartThreadsFor(1, 3));
    const RunProc code = [](DSHeader*, QE*, int64_t) -> int64_t {
        gDone++;
        return 0;
    };
    Program program({code}, 1, 3);
    EnQRunQ(&program->topQE);
    WaitFor(1);
}

TEST_F(ExecSystemThreadTest, TheMainLoopRunsItsOwnElements) {
    Start("execThreadsPerQueue=0\n");
    const RunProc code = [](DSHeader*, QE*, int64_t) -> int64_t {
        // Adds 1 only in the context of the UI thread, so a total of 2 shows where both elements
        // ran, not just that they did.
        gDone += IsUIThreadContext();
        return 0;
    };
    Program ui({code}, 1, 0), other({code}, 3, 4);
    EXPECT_EQ(0, Test_GetCurrentESystemIndex());
    EnQRunQ(&ui->topQE);
    EnqPrRunQ(19, &other->topQE);  // without threads everything comes here
    EXPECT_EQ(0, gDone);
    RunElements(GetCurrentEContext(), false);
    EXPECT_EQ(2, gDone);
    DebugCapture capture;
    EXPECT_EQ(1, EnqPrRunQ(26, &ui->topQE));
    EXPECT_TRUE(capture.Has(3, "bad dsExecSystemIndex in EnqPrRunQ! esIdx:26"));
}

TEST_F(ExecSystemThreadTest, ASynchronousRunEndsWithItsElement) {
    Start();
    // Starts at state 1 and gives control back four times. SynchGo has to come back to the element
    // until its callState is kNotCalling.
    const RunProc code = [](DSHeader* header, QE* element, int64_t state) -> int64_t {
        if (state < 5) return -(state + 1);
        gDone++;
        EXPECT_TRUE(IsInExec());
        element->callState = kNotCalling;
        return header->nClumps;  // 0
    };
    Program program({code});
    program->auxQE.callState = kStarted;
    EXPECT_EQ(0, SynchGo(GetCurrentEContext(), program.Get(), true));
    EXPECT_EQ(1, gDone);
    EXPECT_FALSE(IsInExec());
    EXPECT_EQ(nullptr, GetCurrentQE());
    DebugCapture capture;
    // The element was not started again, so there is nothing to run and the answer is an error.
    EXPECT_EQ(1, SynchGo(GetCurrentEContext(), program.Get(), false));
}

TEST_F(ExecSystemThreadTest, ElementsThatNeverLetGoGetMoreThreads) {
    SetSetting("CDIntervalTicks", 1);
    Start("execThreadsPerQueue=-1\nexecThreadsOfQueue2=2\n");
    SetSetting("CDIntervalTicks", 55);
    EnableThreadCheck(true);
    ASSERT_EQ(0, StartThreadsFor(1, 1));
    // Waits for the third one without looking at its break counter.
    const RunProc code = [](DSHeader*, QE*, int64_t) -> int64_t {
        gDone++;
        while (gDone < 3) ThSleep(1);
        return 0;
    };
    Program a({code}), b({code}), c({code});
    EXPECT_EQ(2, OwnRunQ(2)->Contexts());
    for (const Program* program : {&a, &b, &c}) EnQRunQ(&(*program)->topQE);
    WaitFor(3);
    EXPECT_LT(2, OwnRunQ(2)->Contexts());
}

TEST_F(ExecSystemThreadTest, ThreadNumbersComeFromTheSettings) {
    Start("execThreadsPerQueue=-1\nexecThreadsOfQueue7=0\nexecThreadsOfQueue12=9\n");
    EXPECT_EQ(nullptr, OwnRunQ(7));
    // An index without a queue of its own is served by another queue of the same system: 6 and 7
    // by 2, and 13 by 12.
    EXPECT_EQ(OwnRunQ(2), RunQFromIndex(7));
    EXPECT_EQ(OwnRunQ(2), RunQFromIndex(6));  // in the background of the same system
    EXPECT_EQ(9, OwnRunQ(12)->Contexts());
    EXPECT_EQ(nullptr, OwnRunQ(13)) << "the system knows one priority";
    EXPECT_EQ(OwnRunQ(12), RunQFromIndex(13));
    UHandle array = nullptr;
    ASSERT_EQ(0, ConfigExec(&array, 0));
    auto* values = reinterpret_cast<int32_t*>(*array);
    // Slot 0 holds 27, and the number for queue n is in slot n, as the 9 in slot 12 shows.
    EXPECT_EQ(27, values[0]);
    EXPECT_EQ(9, values[12]);
    EXPECT_EQ(-1, values[26]);
    values[3] = -2;
    values[4] = 12;
    EXPECT_EQ(0, ConfigExec(&array, 2));
    EXPECT_EQ(0, ConfigExec(&array, 1));
    // The pointer is taken from the handle again, since the call may have moved or resized the
    // array.
    values = reinterpret_cast<int32_t*>(*array);
    EXPECT_EQ(-2, values[3]);
    EXPECT_EQ(12, values[4]);
    values[26] = 8;
    EXPECT_EQ(0, ConfigExec(&array, 2));
    EXPECT_EQ(0, ConfigExec(&array, 1));
    // This slot held 12 after the first round. Storing can change other slots than the one that
    // was set, so callers must read the array back.
    EXPECT_EQ(-2, reinterpret_cast<int32_t*>(*array)[4]);
    EXPECT_EQ(1, ConfigExec(&array, 3));
    DSDisposeHandle(array);
}

// It lets go once, and then runs until the other one has run.
TEST_F(ExecSystemThreadTest, AnElementThatNeverLetsGoLeavesTheOthersToOtherThreads) {
    Start();
    ASSERT_EQ(0, StartThreadsFor(1, 1));
    static std::atomic<int32_t> round;
    round = 0;
    const RunProc holds = [](DSHeader*, QE* element, int64_t state) -> int64_t {
        if (state == 1) return -2;
        element->resumeState = 1;
        // gDone is 2 * (i - 1) at this point, or one more if the other element has already
        // finished. The division gives i - 1 in both cases, so the loop ends when round reaches i.
        const int32_t own = gDone / 2;
        while (round <= own) {
        }
        gDone++;
        return 0;
    };
    const RunProc frees = [](DSHeader*, QE*, int64_t) -> int64_t {
        round++;
        gDone++;
        return 0;
    };
    Program a({holds}), b({frees});
    for (int32_t i = 1; i <= 1000 && !HasFailure(); i++) {
        EnQRunQ(&a->topQE);
        EnQRunQ(&b->topQE);
        // The time limit turns a hang into a failure that names the round.
        for (const uint32_t start = MilliSecs(); gDone < 2 * i;) ASSERT_GT(20000u, MilliSecs() - start) << i;
    }
    FinishExec();
}

// One thread is woken for a handler, and the next one for the element that is queued behind it.
TEST_F(ExecSystemThreadTest, AHandlerThatTakesLongHoldsUpNoElement) {
    Start("execThreadsPerQueue=-1\nexecThreadsOfQueue2=2\n");
    ASSERT_EQ(0, StartThreadsFor(1, 1));
    static std::atomic<int32_t> wanted, handled, late;
    static MagicCookie handler;
    wanted = handled = late = 0;
    const MagicCookie occurrence = AllocOccur();
    // Holds its thread until the element queued behind it has run, for 5 seconds at most. If that
    // element had to wait for this thread, the time would run out and late would be counted.
    const OccurProc waits = [](void*) {
        for (const uint32_t start = MilliSecs(); gDone < wanted && MilliSecs() - start < 5000;) ThSleep(1);
        late += gDone < wanted;
        handled++;
    };
    handler = AllocOccurHdlr(occurrence, waits, nullptr);
    // The handler is armed anew in every round. The test waits for this before it fires the
    // occurrence, which would otherwise find no one.
    const RunProc arms = [](DSHeader*, QE*, int64_t) -> int64_t {
        OnOccurrence(handler, 1);
        gDone++;
        return 0;
    };
    const RunProc ends = [](DSHeader*, QE*, int64_t) -> int64_t {
        gDone++;
        return 0;
    };
    Program a({arms}), b({ends});
    for (int32_t i = 1; i <= 100 && !late && !HasFailure(); i++) {
        EnQRunQ(&a->topQE);
        WaitFor(2 * i - 1);
        if (i % 2) ThSleep(1);  // the threads sleep, or still look
        // Must be set before the occurrence fires. With the old value the handler would return at
        // once and test nothing.
        wanted = 2 * i;
        Occur(occurrence);
        EnQRunQ(&b->topQE);
        for (const uint32_t start = MilliSecs(); handled < i;) ASSERT_GT(20000u, MilliSecs() - start);
        WaitFor(2 * i);
    }
    EXPECT_EQ(0, late);
    FinishExec();
    DeallocOccurHdlr(handler);
    DeallocOccur(occurrence);
}

// The element goes on on any thread of the queue, and the one that runs it synchronously learns of its end.
TEST_F(ExecSystemThreadTest, ASynchronousRunMayEndOnAnotherThread) {
    Start();
    ASSERT_EQ(0, StartThreadsFor(1, 1));
    static Program* target;
    // Queues itself three times, for the states 2, 3 and 4, before it ends. After EnQRunQ the
    // element may already run elsewhere, so nothing of it is touched any more.
    const RunProc code = [](DSHeader*, QE* element, int64_t state) -> int64_t {
        if (state < 4) {
            element->resumeState = state + 1;
            EnQRunQ(element);  // as who waits is made ready
            return 0;
        }
        element->callState = kNotCalling;
        return 0;
    };
    // Makes 500 synchronous runs from inside an element, one per state. The inner element is
    // started anew each time, as its end resets callState, and afterwards the outer one must be
    // the current element again.
    const RunProc runs = [](DSHeader*, QE* element, int64_t state) -> int64_t {
        QE& started = (*target)->auxQE;
        started.resumeState = 1;
        started.callState = kStarted;
        EXPECT_EQ(0, SynchGo(GetCurrentEContext(), target->Get(), true));
        EXPECT_EQ(element, GetCurrentQE());
        if (state < 500) return state + 1;
        gDone++;
        return 0;
    };
    Program inner({code}), outer({runs});
    target = &inner;
    EnQRunQ(&outer->topQE);
    WaitFor(1);
    FinishExec();
}

// A part that runs beside others may go on for the thread that calls, or be queued for others. That thread may have
// gone when it is queued again.
TEST_F(ExecSystemThreadTest, ParallelCodeFollowsEachCaller) {
    Start();
    ASSERT_EQ(0, StartThreadsFor(1, 1));
    static Program* callee;
    static int32_t enqueues;
    static std::atomic<uint32_t> system;
    // State 3 is the entry and passes control to the clump, directly or through the queue
    // depending on enqueues. The clump notes its queue and sends entryQE on to state 4, where the
    // program is released and its caller resumed.
    const RunProc parts = [](DSHeader* program, QE* element, int64_t state) -> int64_t {
        if (element->index == kFirstClumpQE) {
            system = GetCurrentEContext()->queueIndex;
            program->entryQE.resumeState = 4;
            EnQRunQ(&program->entryQE);
            return 0;
        }
        if (state == 3) return CondSchedClmp(QEFromIdx(program, kFirstClumpQE), -1, enqueues, 1, element) ? 1 : 0;
        const int64_t next = ReleaseDS(program);
        return next == kCallerIsQueued ? 0 : reinterpret_cast<const QE*>(next)->resumeState;
    };
    const RunProc calls = [](DSHeader*, QE* element, int64_t state) -> int64_t {
        if (state == 1) {
            element->resumeState = 2;
            return EnterDS(callee->Get(), element) ? 3 : 0;
        }
        element->callState = kNotCalling;
        gDone++;
        return 0;
    };
    Program inner({parts}, 1, -1, 1), host({calls}), program({calls});
    callee = &inner;
    enqueues = 0;
    EContext* gone = nullptr;
    std::thread([&] {
        const HostThreadScope thread;
        gone = thread.Context();
        host->auxQE.callState = kStarted;
        EXPECT_EQ(0, SynchGo(thread.Context(), host.Get(), true));
        // Without queueing, the clump has to run in the context of the host's thread. The second
        // call, made from queue 2, must be followed there instead.
        EXPECT_EQ(thread.Context()->queueIndex, system);
    }).join();
    WaitFor(1);
    enqueues = 1;
    EnQRunQ(&program->topQE);
    WaitFor(2);
    EXPECT_EQ(OwnRunQ(2)->index, system);
    // Leaves the element with the context of a thread that has ended. Through codeOwner it runs
    // the code of the calling program, whose state 2 raises gDone to 3, so it must have been given
    // a living context.
    inner->topQE.context = gone;
    inner->topQE.codeOwner = program.Get();
    inner->topQE.resumeState = 2;
    EnQRunQ(&inner->topQE);
    WaitFor(3);
    FinishExec();
}

VIEntry* EntryOf(const Program& program) {
    // The entry is the part of the header that begins at entryMutex, so its address serves for
    // both.
    return reinterpret_cast<VIEntry*>(&program->entryMutex);
}

// Callers of a subroutine run it inside of themselves, one at a time; the others try again.
struct Subroutine {
    static VIEntry* entry;
    static int32_t calls;

    static int64_t Run(DSHeader*, QE* element, int64_t state) {
        // The retry comes here and not to Call, whose resumeState already names the state after
        // the call.
        if (state == 1) return CallSubroutine(element, entry) ? 2 : -1;  // of a caller that had to wait
        calls++;
        // Gives back the caller's element, which goes on at the state that Call stored, on the
        // same thread.
        return ReturnFromSubroutine(entry)->resumeState;
    }
    static int64_t Call(DSHeader* header, QE* element, int64_t state) {
        EXPECT_EQ(header, element->owner);
        if (state > 50) {
            gDone++;
            return 0;
        }
        element->resumeState = state + 1;
        return CallSubroutine(element, entry) ? 2 : -1;
    }
};
VIEntry* Subroutine::entry;
int32_t Subroutine::calls;

TEST_F(ExecSystemThreadTest, ASubroutineRunsInsideItsCallers) {
    Start();
    for (int32_t level = 0; level < 4; level++) ASSERT_EQ(0, StartThreadsFor(level, 1));
    Program callee({Subroutine::Run}, kSubroutinePriority, -1);
    Subroutine::entry = EntryOf(callee);
    Subroutine::calls = 0;
    std::vector<std::unique_ptr<Program>> callers;
    for (int32_t i = 0; i < 20; i++) {
        // Callers have priorities 1 to 3, so one may hold the subroutine while others of higher
        // priority want it.
        callers.push_back(std::make_unique<Program>(std::vector<RunProc>{Subroutine::Call}, 1 + i % 3));
        EnQRunQ(&(*callers.back())->topQE);
    }
    WaitFor(20);
    FinishExec();
    EXPECT_EQ(20 * 50, Subroutine::calls);
    EXPECT_EQ(nullptr, callee->caller.load());
}

// It can't let go there, so its caller does, also when nearly all of his time goes into subroutines.
TEST_F(ExecSystemThreadTest, WhoIsAskedWithinASubroutineLetsGoBehindIt) {
    Start("execThreadsPerQueue=-1\nexecThreadsOfQueue2=1\nExecThreadGrowCapacity=1\n");
    ASSERT_EQ(0, StartThreadsFor(1, 1));
    EnableThreadCheck(true);
    static std::atomic<bool> computes, ends;
    computes = ends = false;
    static const auto isAsked = [] { return GetCurrentEContext()->breakCounter <= 0; };
    // Computes for about 5 ms. When asked to let go it returns -3 and finishes in state 3, where
    // it no longer reacts, so that a request can't put off its end again and again.
    const RunProc subroutine = [](DSHeader*, QE*, int64_t state) -> int64_t {
        constexpr int64_t kLastPart = 3;
        computes = true;
        for (const int64_t start = MonotonicMs(); MonotonicMs() - start < 5;)
            if (isAsked() && state != kLastPart) return -kLastPart;
        return ReturnFromSubroutine(Subroutine::entry)->resumeState;
    };
    // The caller looks at the request between two calls. With a single thread, the control element
    // gets its turn only if this -1 really lets go.
    const RunProc calls = [](DSHeader*, QE* element, int64_t) -> int64_t {
        if (ends) return 0;
        return isAsked() ? -1 : CallSubroutine(element, Subroutine::entry) ? 2 : -1;
    };
    const RunProc counts = [](DSHeader*, QE*, int64_t) -> int64_t { return gDone++, 0; };
    Program callee({subroutine}, kSubroutinePriority, -1), caller({calls}), control({counts}, 3);
    Subroutine::entry = EntryOf(callee);
    EnQRunQ(&caller->topQE);
    while (!computes) ThSleep(1);
    EnQRunQ(&control->topQE);
    WaitFor(1);
    ends = true;
    FinishExec();
}

// A thread that has joined a host's call is asked to leave when that ends. Nobody else can end its subroutine.
TEST_F(ExecSystemThreadTest, ASubroutineEndsBehindTheCallThatItsThreadJoined) {
    Start();
    static std::atomic<bool> computes;
    static Program* beside;
    computes = false;
    // Runs until the context of its thread is no longer active, then asks for state 3. If that
    // were not resumed, the subroutine would stay occupied and gDone would remain 0.
    const RunProc subroutine = [](DSHeader*, QE*, int64_t state) -> int64_t {
        constexpr int64_t kLastPart = 3;
        computes = true;
        while (state != kLastPart)
            if (!GetCurrentEContext()->active) return -kLastPart;
        gDone++;
        return ReturnFromSubroutine(Subroutine::entry)->resumeState;
    };
    const RunProc calls = [](DSHeader*, QE* element, int64_t) -> int64_t {
        return gDone ? 0 : CallSubroutine(element, Subroutine::entry) ? 2 : -1;
    };
    // Directs the caller to the queue of the host's context and waits until it computes on another
    // thread. Only then does the host's own element end, and with it the call that the other
    // thread has joined.
    const RunProc starts = [](DSHeader*, QE* element, int64_t) -> int64_t {
        (*beside)->dsExecSystemIndex = static_cast<int32_t>(GetCurrentEContext()->queueIndex);
        EnQRunQ(&(*beside)->topQE);
        while (!computes) ThSleep(1);
        element->callState = kNotCalling;
        return 0;
    };
    Program callee({subroutine}, kSubroutinePriority, -1), caller({calls}), target({starts});
    Subroutine::entry = EntryOf(callee);
    beside = &caller;
    target->auxQE.callState = kStarted;
    std::thread([&target] {
        const HostThreadScope host;
        EXPECT_EQ(0, SynchGo(host.Context(), target.Get(), true));
    }).join();
    WaitFor(1);
    FinishExec();
}

// In a process of its own, which has no other threads when it begins: one of them might hold a lock.
struct HangingProgram : ExecSystemThreadTest {
    void TestBody() override {
        app.topLevel = true;
        gLongestHangMs = 50;
        Start();
        Program program({[](DSHeader*, QE*, int64_t) -> int64_t {
            gDone++;
            for (;;) pause();
        }});
        if (StartThreadsFor(1, 1)) _exit(1);
        EnQRunQ(&program->topQE);
        // Makes sure that the element is in its endless pause before FinishExec begins. That call
        // has to return although the element never does.
        WaitFor(1);
        FinishExec();
        // Leaves without destructors, as the program still has an element running on a thread.
        _exit(0);
    }
};
TEST(HangingProgramTest, AnApplicationEndsWithoutIt) {
    const auto end = [] {
        // If the end hangs, the signal kills the child, which then does not count as an exit with
        // code 0.
        alarm(60);
        HangingProgram().TestBody();
    };
    EXPECT_EXIT(end(), testing::ExitedWithCode(0), "");
}

}  // namespace
