/*
 * Tests when a VI may be closed, purged or aborted, and that nothing of it stays behind. A VI is
 * kept by counted holds, by the use of its panel, by callers that are themselves needed and by
 * runs, including runs of clones made for its calls. The first fixture needs only the main loop,
 * where posted closes and purges are carried out. The second also starts the execution system.
 * Since closing frees a VI, the tests ask IsValidVI about the old pointer instead of using it.
 */
#include "vi/VIDisposal.h"

#include "../execsys/LoadedVI.h"
#include "../execsys/Programs.h"
#include "DebugCapture.h"
#include "context/Contexts.h"
#include "execsys/CleanupProcs.h"
#include "qxrt/Time.h"
#include "vi/Clones.h"
#include "vi/VISet.h"
#include "windows/MainLoop.h"

namespace {

class VIDisposalTest : public ConfigTest {
protected:
    VIDisposalTest() { EXPECT_EQ(0, GetMainLoopService()->Acquire()); }
    ~VIDisposalTest() override { GetMainLoopService()->Release(); }
    VirtualInstrument* New(const char* name) {
        VirtualInstrument* const vi = NewTestVI(name, context);
        EXPECT_EQ(0, TestSetInsert(*vi));
        return vi;
    }
    // Both directions have to be recorded: the caller lists its callees, and the callee its
    // callers, which decide whether it is still needed.
    static void Call(VirtualInstrument* caller, VirtualInstrument* callee) {
        EXPECT_EQ(0, caller->Settings().callees.Add(callee));
        EXPECT_EQ(0, callee->Settings().callers.Add(caller));
    }
    TestContext context;
};

TEST_F(VIDisposalTest, HoldsAreCounted) {
    VirtualInstrument& vi = *New("A.vi");
    EXPECT_TRUE(IsPurgeable(vi));
    // The result is the number of holds left. It goes to 1 here, to 2 with the VIHold, back to 1
    // inside the block and to 0 at its end.
    EXPECT_EQ(1, SetPurgeability(vi, false));
    {
        const VIHold hold(vi);
        EXPECT_EQ(1, SetPurgeability(vi, true));
        EXPECT_FALSE(CloseVI(vi));
    }
    const DebugCapture messages;
    EXPECT_EQ(-1, SetPurgeability(vi, true));
    EXPECT_TRUE(messages.Has(kDWarnInternal, "SetPurgeability TRUE became negative for A.vi"));
    // The surplus release is reported but doesn't spoil the count, so the VI can still be closed.
    EXPECT_TRUE(IsPurgeable(vi));
    EXPECT_TRUE(CloseVI(vi));
}

TEST_F(VIDisposalTest, APostedCloseHoldsTheVIUntilThen) {
    VirtualInstrument *one = New("One.vi"), *other = New("Other.vi");
    PostCloseVI(*one);
    PostCloseVI(*other);
    EXPECT_FALSE(CloseVI(*one));
    EXPECT_TRUE(DisposeInstrument(*other));  // what was posted for it goes, too
    // The panel is in use when the posted close is carried out, so the VI survives it and has to
    // be posted again later.
    one->IncrementPanelUse();
    WMainLoop(false);
    EXPECT_TRUE(IsValidVI(one));
    one->DecrementPanelUse();
    PostCloseVI(*one);
    WMainLoop(false);
    EXPECT_FALSE(IsValidVI(one));
}

TEST_F(VIDisposalTest, APurgeTakesWhatNobodyNeeds) {
    VirtualInstrument *shown = New("Shown.vi"), *used = New("Used.vi"), *deeper = New("Deeper.vi");
    VirtualInstrument *unused = New("Unused.vi"), *ring1 = New("Ring1.vi"), *ring2 = New("Ring2.vi");
    Call(shown, used);
    Call(used, deeper);
    Call(unused, deeper);
    Call(ring1, ring2);  // each keeps the other, but nobody else does
    Call(ring2, ring1);
    shown->IncrementPanelUse();
    const DebugCapture messages;
    EXPECT_FALSE(CloseVI(*deeper));
    EXPECT_FALSE(DisposeInstrument(*deeper)) << "others would call memory that has gone";
    PurgeTestSet(context);
    EXPECT_TRUE(IsValidVI(shown) && IsValidVI(used) && IsValidVI(deeper));
    EXPECT_FALSE(IsValidVI(unused) || IsValidVI(ring1) || IsValidVI(ring2));
    // The purged caller has also been taken off the list of the VI that stays, which would
    // otherwise point to freed memory.
    EXPECT_EQ(std::vector{used}, deeper->Settings().callers.All());
    shown->DecrementPanelUse();
    PostPurgeTestSet();
    WMainLoop(false);
    // Once the panel is no longer in use, nothing keeps the chain from Shown.vi down, and the
    // context ends up without VIs.
    EXPECT_EQ(nullptr, context->firstVI);
}

class VIDisposalThreadTest : public ExecSystemThreadTest {
protected:
    VIDisposalThreadTest() {
        EXPECT_EQ(0, GetMainLoopService()->Acquire());
        EXPECT_EQ(0, InitCleanupProcManager());
        Start();
    }
    // Undoes the constructor in reverse: execution ends before the cleanup procs and the main loop
    // that it may still need are given up.
    ~VIDisposalThreadTest() override {
        FinishExec();
        DisposeCleanupProcManager();
        GetMainLoopService()->Release();
    }
};

// A program calls a reentrant one, which waits until it is aborted.
TEST_F(VIDisposalThreadTest, RunningProgramsEndAndLeaveNothingOpen) {
    // Static because lambdas that are passed as plain functions can't capture. It is set back by
    // hand, since it would keep its value if the test were repeated.
    static std::atomic<int32_t> closed;
    closed = 0;
    const TestContext context;
    LoadedVI waits(
        [](DSHeader* program, QE* element, int64_t) -> int64_t {
            RTSetCleanupProc([](void*) { closed++; }, program, kCleanOnReset);
            // The element is parked with a place to resume at, but nothing here wakes it. The
            // count in gDone tells the test that it has got that far.
            element->resumeState = kDiagram + 1;
            element->callState = kWaits3;
            gDone++;
            return 0;
        },
        {}, {}, viCallsRunInClones, "Waits.vi", context);
    LoadedVI calls(
        [](DSHeader* program, QE* element, int64_t state) -> int64_t {
            return state == kDiagram ? Call(program, element, 0, kDiagram + 1) : kEndOfDiagram;
        },
        {}, {&waits}, {}, "Calls.vi", context);
    ASSERT_EQ(0, TestSetInsert(waits.vi));
    waits.Init();
    // The clones have to exist before the caller is initialized, whose call is then bound to one
    // of them, as the check on the data space shows.
    ASSERT_EQ(0, calls.vi.Program()->CreateClones());
    calls.Init({&waits});
    ASSERT_EQ(0, TestSetInsert(calls.vi));
    EXPECT_TRUE(waits.vi.HasClones());
    EXPECT_NE(waits.space.get(), SubVICallsOf(calls.Get()).first->dataSpace);
    // Adds 10 where the other proc adds 1, so the total of 11 shows that each of them ran exactly
    // once.
    EXPECT_EQ(0, SetCleanupProcForVI(
                     &calls.vi, [](void*) { closed += 10; }, nullptr, kCleanOnIdle));
    ASSERT_EQ(0, calls.vi.Execution().Go());
    WaitFor(1);
    PurgeTestSet();
    // The context disposes of both VIs when it closes, so the owners must let go first or they
    // would be deleted twice.
    VirtualInstrument *const first = waits.own.release(), *const second = calls.own.release();
    ASSERT_TRUE(IsValidVI(first) && IsValidVI(second)) << "they run";
    context->CloseNow();
    EXPECT_FALSE(IsValidVI(first) || IsValidVI(second));
    EXPECT_EQ(11, closed);
    EXPECT_EQ(0u, CountCleanupProcs());
}

// The user may run the panel of such a clone by itself.
TEST_F(VIDisposalThreadTest, AProgramStaysWhileACloneForItsCallsRuns) {
    static std::atomic<bool> ends;
    // Once the clone is ended by closing the context, once it ends by itself and the caller can
    // then be closed in the normal way.
    for (const bool isForced : {false, true}) {
        ends = false;
        const TestContext context;
        LoadedVI called([](DSHeader*, QE*, int64_t state) { return ends ? kEndOfDiagram : -state; }, {}, {},
                        viCallsRunInClones, "Called.vi", context);
        LoadedVI calls(nullptr, {}, {&called}, {}, "Calls.vi", context);
        ASSERT_EQ(0, TestSetInsert(called.vi));
        called.Init();
        ASSERT_EQ(0, calls.vi.Program()->CreateClones());
        calls.Init({&called});
        ASSERT_EQ(0, TestSetInsert(calls.vi));
        VirtualInstrument* const clone = called.vi.NextClone();
        ASSERT_EQ(0, clone->Execution().Go());
        called.own.release();
        const VirtualInstrument* const caller = calls.own.release();
        // The caller isn't running itself. The running clone that was made for its call is enough
        // to keep it.
        EXPECT_FALSE(CloseVI(calls.vi));
        ASSERT_TRUE(IsValidVI(caller));
        if (isForced) {
            context->CloseNow();
        } else {
            ends = true;
            // Serves the main loop until the clone has stopped, for 10 seconds at most, so a clone
            // that hangs fails the test instead of blocking it.
            for (const uint32_t start = MilliSecs(); clone->Execution().IsRunning() && MilliSecs() - start < 10000;)
                WMainLoop(false);
            EXPECT_TRUE(CloseVI(calls.vi));
        }
        EXPECT_FALSE(IsValidVI(caller));
    }
}

// Who aborts waits until no thread is about to take a lock, and serves windows and connections meanwhile.
TEST_F(VIDisposalThreadTest, WhatIsToBeAbortedMayGoMeanwhile) {
    static VirtualInstrument *clone, *other;
    static EContext* busy;
    const TestContext context;
    const Diagram waits = [](DSHeader*, QE*, int64_t state) { return -state; };
    LoadedVI first(waits, {}, {}, viCallsRunInClones, "First.vi", context);
    LoadedVI second(waits, {}, {}, {}, "Second.vi", context);
    for (LoadedVI* const program : {&first, &second}) {
        program->Init();
        ASSERT_EQ(0, TestSetInsert(program->vi));
    }
    MgErr err = kErrNone;
    VirtualInstrument* const runs = first.vi.Program()->NewClone(&err, {first.vi.Identity(), 0, 1});
    clone = first.vi.Program()->NewClone(&err, {first.vi.Identity(), 0, 2});
    ASSERT_EQ(0, err);
    ASSERT_EQ(0, runs->Execution().Go());
    first.own.release();
    other = second.own.release();
    busy = GetCurrentEContext();
    // Marks this thread as busy, which makes AbortVIRuns below wait. Only the posted procedure
    // clears the mark, so the abort can go on only after clone and other have gone.
    busy->pauseWord = 1;
    PostUserProcEvent(
        [](uint64_t, uint64_t, uint64_t, uint64_t) {
            clone->GetMasterVI()->Program()->DisposeClone(*clone);
            EXPECT_TRUE(CloseVI(*other));
            busy->pauseWord = 0;
        },
        0, 0, 0, 0);
    // Both entries change during the wait: other is freed, and the first program loses a clone.
    // What was collected before the wait can't be relied on afterwards.
    AbortVIRuns({other, &first.vi});
    EXPECT_FALSE(IsValidVI(clone) || IsValidVI(other));
    context->CloseNow();
}

TEST_F(VIDisposalThreadTest, AContextMayGoWhenItsProgramsHaveEnded) {
    MgErr err = -1;
    // Only the number is kept, because the context releases itself when idle and a pointer to it
    // would then be stale.
    const uint64_t context = QXContext::Open(&err, "Passing", kAutoReleaseWhenIdle)->GetNumber();
    LoadedVI program([](DSHeader*, QE*, int64_t) -> int64_t { return gDone++, kEndOfDiagram; }, {}, {}, {}, "Once.vi",
                     context);
    program.Init();
    ASSERT_EQ(0, TestSetInsert(program.vi));
    VirtualInstrument* const vi = program.own.release();
    ASSERT_EQ(0, vi->Execution().Go());
    // Ends when the context can no longer be found. The limit of 20000 rounds, each with a short
    // sleep, keeps a failure from hanging.
    for (int32_t ms = 0; QXContext::Find(context) && ms < 20000; ms++) {
        WMainLoop(false);
        ThSleep(1);
    }
    EXPECT_EQ(1, gDone);
    EXPECT_FALSE(IsValidVI(vi));
}

}  // namespace
