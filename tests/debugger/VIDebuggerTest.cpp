/*
 * Runs small programs under a VIDebugger and checks where they stop, what they have done by then
 * and how they go on. A program asks at each node whether to stop; if so it parks, and the UI
 * thread learns of it in its event loop and puts the node into the pending queue. The test's
 * thread plays the UI thread, so it must run the loop to see a stop. gDone counts the nodes done
 * and tells how far a program has come. Firing, continuing, aborting or taking back the reason for
 * the stop sets it going or ends it.
 */
#include "debugger/VIDebugger.h"

#include "debugger/DebuggerEvents.h"
#include "execsys/Debuggee.h"
#include "execsys/NodesOfPrograms.h"
#include "execsys/Reservations.h"
#include "execsys/RunningVIs.h"
#include "remote/Counters.h"
#include "vi/Clones.h"

namespace {

// Keeps the events in the order of their arrival, which the first test compares as a whole.
class News final : public INotificationEventHandler {
public:
    void HandleEvent(const NotificationEvent& event) override { kinds.push_back(event.kind); }
    std::vector<int32_t> kinds;
};

class VIDebuggerThreadTest : public VIRunsThreadTest {
protected:
    // Returns at once if something is pending already, so a caller that waits for the next stop
    // must have fired the last one. The loop has to run here, as it brings the news of the stop.
    // After 20 seconds the ASSERT fails, but it leaves only this helper and not the test.
    static void WaitForStop(const VIDebugger& debugger) {
        for (const uint32_t start = MilliSecs(); debugger.state.IsPendingQueueEmpty();) {
            ASSERT_GT(20000u, MilliSecs() - start) << "it does not stop";
            RunLoopOnce();
        }
    }
};

TEST_F(VIDebuggerThreadTest, AProgramStopsIsSteppedAndGoesOn) {
    LoadedVI program(CountNodes);
    MakeDebuggable(program, 4);
    program.Init();
    const std::shared_ptr<VIDebugger> debugger = GetVIDebugger(&program.vi);
    const auto news = std::make_shared<News>();
    static constexpr NotificationKind kKinds[] = {kVIPaused, kVIUnpaused, kShowBreakObj, kLastPendingNodeFired,
                                                  kRemoveHiliteVI};
    const MagicCookie notifier = CreateNotifier(news, kKinds);
    const auto ends = std::make_shared<News>();
    static constexpr NotificationKind kEnds[] = {kSingleNodeExecComplete};
    const MagicCookie second = CreateNotifier(ends, kEnds);

    // The stop comes before the marked node: with a breakpoint on 2, only node 1 is done.
    debugger->SetBreakPoint(2, true);
    ASSERT_EQ(0, program.vi.Execution().Go());
    WaitForStop(*debugger);
    EXPECT_EQ(1, gDone);
    EXPECT_TRUE(debugger->StandsStill());
    EXPECT_EQ(2u, debugger->state.FirstPending()->words.firstIdx);
    // Firing what is pending is a single step: node 2 runs, and the program stops before 3 without
    // a breakpoint there.
    debugger->FireAllPending();
    WaitForStop(*debugger);
    EXPECT_EQ(2, gDone);
    EXPECT_EQ(3u, debugger->state.FirstPending()->words.firstIdx);
    EXPECT_EQ(1u, ends->kinds.size());
    // Removed before the program goes on, so the one event counted is that of the step.
    DestroyNotifier(second);
    debugger->Continue();
    WaitUntilIdle(program);
    EXPECT_EQ(3, gDone);
    EXPECT_FALSE(debugger->IsDebugging());

    // It begins paused, and stops before its first node. One who asks for an element that doesn't wait gets nothing.
    debugger->Pause();
    ASSERT_EQ(0, program.vi.Execution().Go());
    WaitForStop(*debugger);
    EXPECT_EQ(3, gDone);
    const int32_t nobody[] = {kEntryQE, 77};
    // The span leaves out the first entry and holds only 77, an element that doesn't wait. The
    // program stays where it is.
    debugger->state.Fire(std::span(nobody + 1, 1));
    EXPECT_NE(0, Debuggee::Start(program.Get(), 77));
    // The abort ends the stop without running the waiting node, so the count stays at 3.
    EXPECT_EQ(0, program.vi.Execution().Abort());
    WaitUntilIdle(program);
    EXPECT_EQ(3, gDone);
    EXPECT_TRUE(debugger->state.IsPendingQueueEmpty());
    DestroyNotifier(notifier);
    // The first five belong to the first run: stop, step, stop, and two for the continuing. The
    // breakpoint brings no kVIPaused. The rest are from the second run, where Pause is announced
    // before the stop, and the abort takes it back.
    EXPECT_EQ((std::vector<int32_t>{kShowBreakObj, kLastPendingNodeFired, kShowBreakObj, kRemoveHiliteVI,
                                    kLastPendingNodeFired, kVIPaused, kShowBreakObj, kVIUnpaused, kRemoveHiliteVI,
                                    kLastPendingNodeFired}),
              news->kinds);
}

TEST_F(VIDebuggerThreadTest, ARunningProgramIsPausedAgainAndAgain) {
    // Never ends by itself: state 20 asks at node 1 and goes to 21, state 21 asks at node 2 and
    // goes back to 20. Only an abort stops it.
    LoadedVI program([](DSHeader* own, QE* element, int64_t state) -> int64_t {
        gDone++;
        return AskAtNode(own, element, 1 + int32_t(state & 1), 20 + ((state + 1) & 1));
    });
    MakeDebuggable(program, 3);
    program.Init();
    const std::shared_ptr<VIDebugger> debugger = GetVIDebugger(&program.vi);
    ASSERT_EQ(0, program.vi.Execution().Go());
    for (int32_t i = 0; i < 100; i++) {
        debugger->Pause();
        WaitForStop(*debugger);
        // Once the stop is known the count must stand still, even while the loop runs.
        const int32_t done = gDone;
        RunLoopOnce();
        ASSERT_EQ(done, gDone);
        debugger->Continue();
        // Sleeps without running the loop: the program must get going without further help from
        // the UI thread.
        for (int32_t ms = 0; gDone == done && ms < 20000; ms++) ThSleep(1);
        ASSERT_LT(done, gDone);
    }
    // The abort follows without waiting for the stop, so it may meet the program before, at or
    // after its parking.
    debugger->Pause();
    EXPECT_EQ(0, program.vi.Execution().Abort());
    WaitUntilIdle(program);
}

// What is called stops with all that called it, and says who that was.
// It has come to a node, and the UI thread has yet to hear of it.
TEST_F(VIDebuggerThreadTest, AStopThatNobodyWantsAnyMoreHoldsNothingUp) {
    LoadedVI program(CountNodes);
    MakeDebuggable(program, 4);
    program.Init();
    const std::shared_ptr<VIDebugger> debugger = GetVIDebugger(&program.vi);
    // Polls the element and doesn't run the loop, so that the program is parked while its stop
    // still waits to be heard of. WaitForStop would lose this moment.
    const auto runToNode = [&] {
        ASSERT_EQ(0, program.vi.Execution().Go());
        QE* const element = QEFromIdx(program.Get(), kEntryQE);
        for (int32_t ms = 0; NodeCheckOf(element) != kIsParked && ms < 20000; ms++) ThSleep(1);
        ASSERT_EQ(kIsParked, NodeCheckOf(element));
    };
    debugger->StartHilitingMode();
    debugger->SetNodeMark2(-1, true);
    runToNode();
    // The end of hiliting takes away the reason for the stop. The parked program must be let go,
    // although the pending queue knows nothing of it yet.
    debugger->EndHiliting();
    WaitUntilIdle(program);
    EXPECT_EQ(3, gDone);
    debugger->SetBreakPoint(2, true);
    runToNode();
    debugger->SetBreakPoint(2, false);
    WaitUntilIdle(program);
    // Taking back the breakpoint does the same, and the second run adds its three nodes to the
    // first three.
    EXPECT_EQ(6, gDone);
    EXPECT_FALSE(debugger->StandsStill());
}

TEST_F(VIDebuggerThreadTest, ACalledProgramTellsItsCallers) {
    LoadedVI callee(CountNodes);
    MakeDebuggable(callee, 4);
    // The callee is initialised first, as the caller's Init is given it.
    callee.Init();
    LoadedVI caller(
        [](DSHeader* program, QE* element, int64_t state) -> int64_t {
            return state == kDiagram ? Call(program, element, 0, kDiagram + 1) : kEndOfDiagram;
        },
        {}, {&callee}, {}, "Caller.vi");
    caller.Init({&callee});
    const std::shared_ptr<VIDebugger> debugger = GetVIDebugger(&callee.vi);
    debugger->SetTmpBreakPoint(3, true);
    ASSERT_EQ(0, caller.vi.Execution().Go());
    WaitForStop(*debugger);
    // The temporary breakpoint on node 3 stops the callee after two nodes.
    EXPECT_EQ(2, gDone);
    EXPECT_TRUE(debugger->IsPaused());
    int32_t node = 0;
    EXPECT_EQ(&caller.vi, debugger->state.GetCallerOfFirstPending(&node));
    EXPECT_EQ(1, node);
    // Reset so that the second way of asking has to fill it in by itself.
    node = 0;
    EXPECT_EQ(&caller.vi, GetCallerForStepOut(callee.Get(), &node));
    EXPECT_EQ(1, node);
    // The abort of the whole run ends its stop as well.
    EXPECT_EQ(0, caller.vi.Execution().Abort());
    WaitUntilIdle(caller);
    EXPECT_EQ(2, gDone);
    EXPECT_FALSE(debugger->StandsStill());
}

// As compiled code does, it asks what its caller wants, and again at its end.
int64_t RunAndAsk(DSHeader* program, QE* element, int64_t state) {
    constexpr int64_t kEntry = 3;
    // Notes the question in the element, to be resumed in state 2, and returns that state to the
    // scheduler.
    const auto ask = [element](RunStage stage) {
        element->stage = stage;
        element->resumeState = 2;
        return int64_t{2};
    };
    if (state == kEndOfDiagram) return ask(kGiveBackMemory);
    // RunWithNodes gets the entry state too, but its answer is then dropped, because the question
    // about the call options comes first.
    const int64_t next = RunWithNodes(program, element, state);
    return state == kEntry ? ask(kCallOptions) : next;
}

TEST_F(VIDebuggerThreadTest, ACallIsSteppedInto) {
    constexpr uint32_t kGivesValues = 1, kStepsInto = 1 << 23;
    LoadedVI callee(CountNodes);
    MakeDebuggable(callee, 4);
    // CountNodes alone doesn't ask for the call options, so the callee would not learn that it is
    // to be stepped into.
    callee.code->runProcs[0] = RunAndAsk;
    callee.Init();
    LoadedVI caller(
        [](DSHeader* program, QE* element, int64_t state) -> int64_t {
            // Asks at node 1, makes the call in state 21 and ends in state 22. The breakpoint on 1
            // therefore stops it just before the call.
            return state == kDiagram ? AskAtNode(program, element, 1, 21)
                   : state == 21     ? Call(program, element, 0, 22)
                                     : int64_t{kEndOfDiagram};
        },
        {}, {&callee}, {}, "Caller.vi");
    MakeDebuggable(caller, 4);
    caller.Init({&callee});
    const std::shared_ptr<VIDebugger> outer = GetVIDebugger(&caller.vi), inner = GetVIDebugger(&callee.vi);
    outer->SetBreakPoint(1, true);
    ASSERT_EQ(0, caller.vi.Execution().Go());
    WaitForStop(*outer);
    // The table is filled in while the caller stands at its node, before the call can read it.
    ParamTable& call = LoadedVI::NodeOf(caller.Get(), 0).table;
    call.tag = ParamTable::kTag;  // the compiler has made it, and linked it to the program's own
    call.count = 0;
    call.site.number = 1;
    caller->paramTable->site.cloneLink = &call;
    SetPTabCallFlags(caller.Get(), 1, kGivesValues | kStepsInto);
    // There is no call with number 9, the only one here being 1, so this must change nothing.
    SetPTabCallFlags(caller.Get(), 9, kStepsInto);
    outer->FireAllPending();
    WaitForStop(*inner);
    // The callee has no breakpoint of its own. It stops before its first node because of the flag
    // on the call.
    EXPECT_EQ(0, gDone);
    int32_t node = 0;
    EXPECT_EQ(&callee.vi, outer->state.GetSubVICallInfo(&node));
    EXPECT_EQ(1, node);
    // Both are let go, or the caller could stop again after the callee's return.
    inner->Continue();
    outer->Continue();
    WaitUntilIdle(caller);
    // The last news may still wait in the loop; after it, the outer debugger must have forgotten
    // the call.
    RunLoopOnce();
    EXPECT_EQ(3, gDone);
    EXPECT_EQ(nullptr, outer->state.GetSubVICallInfo(&node));
    // Takes the link out again before the programs are destroyed.
    caller->paramTable->site.cloneLink = nullptr;
}

// Another machine debugs the program through a mirror of its state.
TEST_F(VIDebuggerThreadTest, AMirrorStepsTheProgram) {
    LoadedVI program(CountNodes);
    MakeDebuggable(program, 4);
    program.Init();
    const std::shared_ptr<VIDebugger> debugger = GetVIDebugger(&program.vi);
    // Set before the mirror exists, so the mirror can know of it only from the flattened state.
    debugger->SetProbe(3, true, false);
    const auto mirror = std::make_shared<VIDebugger>(nullptr, 5, false);
    {
        const MirrorLink connection(debugger->state, mirror->state);
        mirror->SetServerRef(debugger->Id());
        std::vector<uint8_t> flat(debugger->state.FlattenedSize());
        StaticOutputBuf buffer(flat.data(), flat.size());
        BinDataWriter out(&buffer, GetSwappingEndianizer());
        debugger->state.Flatten(out);
        bool changed;
        // Each cut-off form must be refused with 0. Only the full one is accepted, and its size
        // returned.
        for (size_t size = 0; size < flat.size(); size++)
            ASSERT_EQ(0u, mirror->state.Unflatten(flat.data(), size, false, &changed)) << size;
        EXPECT_EQ(flat.size(), mirror->state.Unflatten(flat.data(), flat.size(), false, &changed));
        EXPECT_TRUE(changed);
        EXPECT_TRUE(mirror->state.HasProbe8(3));

        // From here on the link carries the changes: what is set in the mirror holds for the real
        // debugger at once.
        mirror->SetBreakPoint(2, true);
        EXPECT_TRUE(debugger->state.IsStopNode(2));
        ASSERT_EQ(0, program.vi.Execution().Go());
        WaitForStop(*mirror);
        EXPECT_EQ(1, gDone);
        // A step through the mirror empties the real queue, and the mirror then sees the stop
        // before node 3.
        mirror->FireNode(*mirror->state.FirstPending());
        EXPECT_TRUE(debugger->state.IsPendingQueueEmpty());
        WaitForStop(*mirror);
        EXPECT_EQ(2, gDone);
        mirror->Continue();
        WaitUntilIdle(program);
        EXPECT_EQ(3, gDone);
        EXPECT_FALSE(mirror->StandsStill());
    }
}

TEST_F(VIDebuggerThreadTest, MarksOfNodesAreKeptApart) {
    LoadedVI program(CountNodes), other(CountNodes);
    for (LoadedVI* const one : {&program, &other}) {
        MakeDebuggable(*one, 4);
        one->Init();
    }
    VIDebugger& debugger = *GetVIDebugger(&program.vi);
    // Flag 4 goes to the program's own table but not into the debugger's state.
    debugger.ChangeNodeFlag(2, 4, true);
    EXPECT_EQ(0, debugger.state.NodeFlagsOf(2)) << "only the program knows it";
    EXPECT_EQ(4, Debuggee::GetNodeByte(program.Get(), 2, NodeByte::kFlags));
    // Index -1 means nodes 1 to 3. The entries 0 and 4 on either side stay empty.
    debugger.SetProbe(-1, true, true);
    EXPECT_EQ(0, debugger.state.NodeFlagsOf(0));
    EXPECT_EQ(0, debugger.state.NodeFlagsOf(4));
    VIDebugger& second = *GetVIDebugger(&other.vi);
    second.SetBreakPoint(1, true);
    // Merging adds to what is there: the breakpoint is 1 and the probe 16, which makes 17, and the
    // program's table gets the same.
    EXPECT_TRUE(second.state.MergeNodeFlags(debugger.state, false, nullptr));
    EXPECT_EQ(17, second.state.NodeFlagsOf(1));
    EXPECT_EQ(17, Debuggee::GetNodeByte(other.Get(), 1, NodeByte::kFlags));
    EXPECT_EQ(3, debugger.RemoveAllProbes());
    EXPECT_FALSE(debugger.state.AnyProbeMark());
    debugger.ChangeNodeFlag(2, 4, false);
    // The last mark is gone, but the table stays until the program has been reserved and released
    // once more.
    EXPECT_TRUE(program->hasHiliteTable);
    for (const bool reserve : {true, false}) ReserveUnreserveDS(program.space.get(), reserve);  // a run
    EXPECT_FALSE(program->hasHiliteTable);

    MgErr err = kErrNone;
    VirtualInstrument* const clone = program.vi.Program()->NewClone(&err, {program.vi.Identity(), 0, 1});
    ASSERT_TRUE(clone) << err;
    // Flag 1 makes a node stop and 8 is a probe. The original gets 9, while its clone takes over
    // only the 8.
    debugger.ChangeNodeFlag(3, 1 | 8, true);
    EXPECT_EQ(9, debugger.state.NodeFlagsOf(3));
    EXPECT_EQ(8, GetVIDebugger(clone)->state.NodeFlagsOf(3)) << "it has the probe, but stops nowhere";
    program.vi.Program()->DisposeClone(*clone);
}

}  // namespace
