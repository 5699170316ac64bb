// A VI that stops when it is called: it is run by hand, and its caller goes on with the last results.
#include "context/ExecBehaviors.h"
#include "execsys/PanelTransfer.h"
#include "execsys/RunningVIs.h"
#include "execsys/SuspendingVI.h"
#include "linker/VILinkRefs.h"

namespace {

// Keeps a program whose callee stops on each call. The fixture itself acts as the front panels,
// with functions that show nothing.
class SuspendedCallsThreadTest : public VIRunsThreadTest, public IFrontPanelExec {
protected:
    SuspendedCallsThreadTest() {
        SetFrontPanelExec(this);
        // Must come before Init. Terminal 1 is the result. The callee is initialized before the
        // program that refers to it.
        MakeSuspending(twice, {1});
        twice.Init();
        program.Init({&twice});
    }
    // The panels are taken away while this object is still whole, as the base destructor stops the
    // systems only later.
    ~SuspendedCallsThreadTest() override { SetFrontPanelExec(nullptr); }
    MgErr ScheduleDisplayUpdate(DSHeader*, int32_t) override { return kErrNone; }
    MgErr UpdateForCall(DSHeader*, QE*) override { return kErrNotSupported; }
    void ShowForCall(DSHeader*, uint8_t) override {}
    void CallEnded(DSHeader*, uint8_t) override {}

    // Runs the main loop until the state is reached. After 20 seconds it gives up with a fatal
    // failure, which leaves only this function.
    void WaitForState(const LoadedVI& of, uint32_t state) {
        for (const uint32_t start = MilliSecs(); of.vi.GetExecState() != state;) {
            ASSERT_GT(20000u, MilliSecs() - start) << "state " << of.vi.GetExecState();
            RunLoopOnce();
        }
    }
    // Writes the value as the user would on the panel: control 0 is the input and control 1 the
    // result.
    void Type(int32_t control, int32_t value) {
        EXPECT_EQ(0, WriteDCOTransferData(twice.Get(), control, &value, kWriteFromPanel, nullptr, nullptr, false));
    }
    // Runs the program until its call stands still.
    void StartAndSuspend() {
        ASSERT_EQ(0, program.vi.Execution().Go());
        WaitForState(twice, kVIRunsTopLevel);
    }
    void RunByHand(int32_t value) {
        // RunVI only starts the run. The callee is back at kVIRunsTopLevel when the run is over
        // and the call stands still again.
        Type(0, value);
        EXPECT_EQ(0, ExecBehaviorOf(twice.vi).RunVI(twice.vi, false));
        WaitForState(twice, kVIRunsTopLevel);
    }

    static int64_t Twice(DSHeader* own, QE*, int64_t state) {
        // A negative state makes the code be entered again in the same state, so with a negative
        // input it goes round without counting in gDone.
        if (Param<int32_t>(own, 0) < 0) return -state;  // until the abort
        Param<int32_t>(own, 1) = 2 * Param<int32_t>(own, 0);
        gDone++;
        return kEndOfDiagram;
    }
    static int64_t CallsTwice(DSHeader* own, QE* element, int64_t state) {
        // Entered again after the call: the result wire is kept for the test and the diagram ends.
        if (state > kDiagram) return gResult = Wire<int32_t>(own, 0, 1), kEndOfDiagram;
        Wire<int32_t>(own, 0, 0) = 4;
        // Cleared, so that a result left from the round before is not taken for a new one.
        Wire<int32_t>(own, 0, 1) = 0;
        const int64_t next = Call(own, element, 0, state + 1);
        element->callSite->flags = 1;
        return next;
    }
    static inline std::atomic<int32_t> gResult;
    // Declared before the program, which keeps a pointer to it, and therefore destroyed after it.
    LoadedVI twice{Twice, {{GetInt32TDR(), false}, {GetInt32TDR(), true}}, {}, {}, "Twice.vi"};
    LoadedVI program{CallsTwice, {}, {&twice}};
};

TEST_F(SuspendedCallsThreadTest, TheCallerGetsWhatTheLastRunGave) {
    // Nothing is suspended yet, so there is no call to repeat.
    EXPECT_EQ(kErrNotInThisState, Retry(twice.vi));
    for (int32_t round = 0; round < 20; round++) {
        ASSERT_NO_FATAL_FAILURE(StartAndSuspend());
        EXPECT_EQ(kErrNotInThisState, twice.vi.Execution().Go()) << "it belongs to its caller";
        // The second run replaces the result of the first. Each round adds two to gDone, so after
        // round 3 it is 8.
        RunByHand(10);
        RunByHand(round);
        EXPECT_EQ(2 * round + 2, gDone);
        if (round % 2) Type(1, 1000);  // results may be typed as well
        // On a suspended VI this lets the call return and starts no continuous run. The Resume
        // that follows is refused, as the call has been let go already.
        EXPECT_EQ(0, ExecBehaviorOf(twice.vi).RunVIContinuously(twice.vi));
        EXPECT_EQ(kErrNotInThisState, Resume(twice.vi)) << "once";
        WaitUntilIdle(program);
        // Even rounds give the last run's result, such as 8 in round 4; odd rounds give the 1000
        // that was typed over it.
        EXPECT_EQ(round % 2 ? 1000 : 2 * round, gResult);
        EXPECT_EQ(kVIIsIdle, twice.vi.GetExecState());
    }
    SetSuspendOnCall(twice.vi, false);
    RunUntilIdle(program);
    // Without the stop the callee doubles the 4 that its caller passes.
    EXPECT_EQ(8, gResult);
}

TEST_F(SuspendedCallsThreadTest, WhoIsLoadedMeanwhileRunsAfterwards) {
    ASSERT_NO_FATAL_FAILURE(StartAndSuspend());
    LoadedVI other(CallsTwice, {}, {&twice});
    other.Init();
    EXPECT_EQ(0, LinkVIs(other.vi, twice.vi));
    // What it calls is held by the suspended call, so it cannot be reserved and the start is
    // refused.
    EXPECT_EQ(kErrNotInThisState, other.vi.Execution().Go());
    EXPECT_EQ(0, Resume(twice.vi));
    WaitUntilIdle(program);
    SetSuspendOnCall(twice.vi, false);
    RunUntilIdle(other);
    // The callee lives on in the fixture while this caller ends with the test, so the link must go
    // first.
    RemoveCallerLink(other.vi, twice.vi);
}

TEST_F(SuspendedCallsThreadTest, AnAbortEndsTheRunByHandOrTheCall) {
    for (int32_t round = 0; round < 10; round++) {
        ASSERT_NO_FATAL_FAILURE(StartAndSuspend());
        // With a negative input the run by hand cannot end by itself, so an abort is sure to find
        // it at work.
        Type(0, -1);
        EXPECT_EQ(0, ExecBehaviorOf(twice.vi).RunVI(twice.vi, false));
        EXPECT_EQ(kVIIsSuspended, twice.vi.GetExecState());
        // With false only the run by hand ends: the callee stands still again and its caller keeps
        // waiting. With true, as below, the whole call ends.
        EXPECT_EQ(0, ExecBehaviorOf(twice.vi).AbortVI(twice.vi, false));
        WaitForState(twice, kVIRunsTopLevel);
        EXPECT_TRUE(program.vi.Execution().IsRunning()) << "it still waits";
        RunByHand(3);
        // Odd rounds abort the program during an endless run by hand. In rounds 3 and 7 that run
        // is aborted just before, so the two aborts follow each other closely.
        if (round % 2) {  // with a run by hand under way
            Type(0, -1);
            EXPECT_EQ(0, ExecBehaviorOf(twice.vi).RunVI(twice.vi, false));
            if (round % 4 == 3) {
                EXPECT_EQ(0, ExecBehaviorOf(twice.vi).AbortVI(twice.vi, false));
            }
            EXPECT_EQ(0, program.vi.Execution().Abort());
        } else {
            EXPECT_EQ(0, ExecBehaviorOf(twice.vi).AbortVI(twice.vi, true));
        }
        WaitUntilIdle(program);
        EXPECT_EQ(kVIIsIdle, twice.vi.GetExecState());
        EXPECT_EQ(nullptr, twice->caller.load());
    }
}

}  // namespace
