/*
 * Runs small programs with probes on their nodes and checks what the probes see, when they stop
 * the program and how they are taken off. CountToFive keeps a number in its data space and asks
 * for probes at one of two nodes after each step; HookProbe ties a custom probe VI or a probe
 * window to a node and UnHookProbe unties it. Custom probes report through gSeen or gDone, while
 * windows get their values on the test's own thread, which therefore has to keep calling
 * RunLoopOnce while it waits.
 */
#include "execsupp/Probes.h"

#include <thread>

#include "../tdcore/Values.h"
#include "AppTexts.h"
#include "Texts.h"
#include "debugger/VIDebugger.h"
#include "execsys/Above.h"
#include "execsys/NodesOfPrograms.h"
#include "execsys/RunningVIs.h"
#include "qxrt/Probes.h"
#include "sync/SyncObjects.h"
#include "sync/SyncRefnumText.h"
#include "tdcore/QXDataPtr.h"
#include "tdcore/TDContainerRefnum.h"
#include "tdutils/tdprint/TDPrint.h"
#include "typedesc/DSTM.h"
#include "vi/FPDCODataInterface.h"
#include "windows/UITasks.h"

namespace {

std::vector<int32_t> gSeen;  // by a custom probe

// Two nodes, which see the number that the program counts up to 5.
int64_t CountToFive(DSHeader* program, QE* element, int64_t state) {
    auto& number = *static_cast<uint64_t*>(static_cast<void*>(program->dataSpace->Value(LoadedVI::kOwnNumber)));
    // A new run counts from 0 again; with 5 left over from the last one it would end before the
    // first node.
    if (state == kDiagram) number = 0;
    if (number == 5) return kEndOfDiagram;
    number++;
    gDone++;
    // The numbers 1, 3 and 5 go to node 2, and 2 and 4 to node 1, so a probe on one node sees only
    // its share.
    return AskAtNode(program, element, 1 + int32_t(number % 2), 21, kProbePoint, 1, 1);
}
int64_t SeeValue(DSHeader* program, QE*, int64_t) {
    gSeen.push_back(Param<int32_t>(program, 1));
    // The Boolean in parameter 0 is the probe's answer: true stops the program, which happens here
    // at 3 alone.
    Param<uint8_t>(program, 0) = gSeen.back() == 3;
    return kEndOfDiagram;
}

class ProbesThreadTest : public VIRunsThreadTest {
protected:
    ProbesThreadTest() : program(CountToFive) {
        gSeen.clear();
        MakeDebuggable(program, 4);
        program.Init();
        // The second pair of the table says where the type and the value of the counter stand.
        // Counting pairs from 0 it is number 1, the one that the tests hook and ask for.
        m_slots[2] = program.types.Offset(LoadedVI::kOwnNumber);
        m_slots[3] = LoadedVI::kOwnNumber;
        program->infoWord3 = 2;
        program->infoPtr4 = m_slots;
    }
    LoadedVI program;

private:
    uint32_t m_slots[4] = {};
};

TEST_F(ProbesThreadTest, ACustomProbeSeesEachValueAndStopsTheProgram) {
    LoadedVI probe(SeeValue, {{GetBooleanTDR(), true}, {GetInt32TDR(), false}}, {}, {}, "Probe.vi");
    probe.code->runProcs[0] = RunWithNodes;
    probe.Init();
    for (const int32_t node : {1, 2}) {
        EXPECT_EQ(0, HookProbe(probe.vi, *program.space, node, 1));
        EXPECT_NE(0, HookProbe(probe.vi, *program.space, node, 1)) << "it is one already";
        // As long as it is hooked, the probe can't be started like a VI of its own.
        EXPECT_EQ(kErrNotInThisState, probe.vi.Execution().Go());
        EXPECT_TRUE(IsCalledFromCustomProbe(probe.vi));
        gSeen.clear();
        const std::shared_ptr<VIDebugger> debugger = GetVIDebugger(&program.vi);
        ASSERT_EQ(0, program.vi.Execution().Go());
        // Only node 2 gets the 3 that pauses the program. The loop must run here, and the time
        // limit turns a missed stop into a failure instead of a hang.
        for (const uint32_t start = MilliSecs(); node == 2 && debugger->state.IsPendingQueueEmpty(); RunLoopOnce())
            ASSERT_GT(20000u, MilliSecs() - start) << "it does not stop";
        if (node == 2) {
            EXPECT_EQ((std::vector<int32_t>{1, 3}), gSeen);
            EXPECT_TRUE(debugger->IsPaused());
            // Taking the result also clears it, so the second call finds nothing.
            EXPECT_TRUE(TakeProbeResult(*program.space, 1));
            EXPECT_FALSE(TakeProbeResult(*program.space, 1));
            debugger->Continue();
        }
        WaitUntilIdle(program);
        EXPECT_EQ((node == 2 ? std::vector<int32_t>{1, 3, 5} : std::vector<int32_t>{2, 4}), gSeen);
        UnHookProbe(probe.vi);
    }
    EXPECT_EQ(kVIIsIdle, probe.vi.GetExecState());
    RunUntilIdle(program);
    // The last round left 1, 3 and 5 in gSeen. A run after the probe was taken off must add
    // nothing to these three.
    EXPECT_EQ(2u + 3 - 2, gSeen.size());
}

TEST_F(ProbesThreadTest, AWindowShowsTheLatestValueAndWhatWasKept) {
    ProbeVI probe(program.vi.Identity());
    probe.SetExecState(kVIIsIdle);
    FPDCOData* const shown = FPDCOData::New(GetFloat64TDR());
    ASSERT_EQ(0, probe.FPData().AddDCO(0, shown));
    ASSERT_EQ(0, EnableAfterProbes(program.vi));
    RunUntilIdle(program);
    // The run kept its values, but no window was hooked yet, so nothing is shown.
    EXPECT_EQ(0, shown->operate.GetDouble());

    ASSERT_EQ(0, HookProbe(probe, *program.space, 2, 1));
    EXPECT_TRUE(IsProbeVIListed(probe));
    // The kept value reaches a window that was hooked only after the run. Number 2 has none to
    // show.
    EXPECT_TRUE(ProbeOne(*program.space, 1, probe));
    EXPECT_FALSE(ProbeOne(*program.space, 2, probe));
    // A wait for 5 is a wait for the last value at node 2; 1 and 3 may show up before it. The
    // assertion leaves only this lambda, not the test.
    const auto waitFor = [&](double value) {
        for (const uint32_t start = MilliSecs(); shown->operate.GetDouble() != value; RunLoopOnce())
            ASSERT_GT(20000u, MilliSecs() - start) << shown->operate.GetDouble();
    };
    waitFor(5);
    // Back to 0, so that the next 5 can't be the old one. With nothing kept any more, it has to
    // come from the run itself.
    shown->operate.SetDouble(0);
    DisableAfterProbes(program.vi);
    EXPECT_FALSE(ProbeOne(*program.space, 1, probe));
    RunUntilIdle(program);
    waitFor(5);
    shown->Release();
}

// What a debugged program tells comes faster than the windows' thread takes it; that thread makes room only when it
// isn't held up itself.
TEST_F(ProbesThreadTest, AWindowClosesWhileAValueForItWaits) {
    ProbeVI probe(program.vi.Identity());
    probe.SetExecState(kVIIsIdle);
    ASSERT_EQ(0, EnableAfterProbes(program.vi));
    RunUntilIdle(program);
    for (int round = 0; round < 20; round++) {
        ASSERT_EQ(0, HookProbe(probe, *program.space, 2, 1));
        // Tasks that do nothing crowd the queue, so that ProbeOne in the other thread is likely to
        // find it full and has to wait.
        for (int i = 0; i < 64; i++) EXPECT_EQ(0, PostUITask([](VirtualInstrument*, uint64_t, uint64_t) {}, nullptr));
        std::atomic<bool> begins{false}, ends{false};
        std::thread shows([&] {
            begins = true;
            ProbeOne(*program.space, 1, probe);
            ends = true;
        });
        while (!begins) std::this_thread::yield();
        // Unhooking must not wait for the other thread, which may itself be waiting for this one
        // to make room.
        UnHookProbe(probe);
        while (!ends) RunLoopOnce();
        // Joined only after ends is set: a join blocks the loop, and ProbeOne could then wait for
        // room without end. What is left in the queue is run before the next round.
        shows.join();
        while (HasUITasks()) RunLoopOnce();
    }
}

TEST_F(ProbesThreadTest, QueuesAreShownByTheirNames) {
    StartTypes start;
    AppTexts texts;
    ASSERT_EQ(0, GetQueuesAndNotifiersService()->Acquire());
    ASSERT_EQ(0, TDPrint::CreateSingletonInstance());
    ASSERT_EQ(0, RegisterSyncRefnumNodes());
    LoadedVI other(CountToFive, {}, {}, {}, "Other.vi", 5),  // of an application of its own
        probe(SeeValue, {{GetBooleanTDR(), true}, {GetInt32TDR(), false}}, {}, {}, "Probe.vi");
    MakeDebuggable(other, 4);
    other.Init();
    probe.Init();
    // The hook is what ties the probe to the other application, in which the queue and its name
    // are known.
    ASSERT_EQ(0, HookProbe(probe.vi, *other.space, 1, 1));

    const LongText name("jobs");
    const LStrHandle nameHandle = name.Get();
    uint32_t queue = 0, number = 0, type = 0;
    DSTM types;
    // QueueObtain gets the index of the element type, while GetToProbeString needs that of the
    // queue refnum to read the same queue variable.
    EXPECT_EQ(0, types.AddTD(GetInt32TDR(), 0, &number));
    EXPECT_EQ(0, types.AddTD(MakeContainerRefnumTDW(kRefnumQueue, GetInt32TDR()).Canonical(), 0, &type));
    QE* const element = &other.space->Header()->entryQE;
    EXPECT_EQ(0, QueueObtain(element, &nameHandle, &types, static_cast<int32_t>(number), 1, nullptr, &queue, -1, 0));
    LongText shown;
    EXPECT_EQ(0, GetToProbeString(&probe.vi, &types, type, &queue, 100, shown.Var()));
    EXPECT_EQ(0u, shown.Str().find("jobs")) << shown.Str();

    EXPECT_EQ(0, QueueRelease1(element, queue, 0, nullptr, &types, -1, nullptr, 0));
    UnHookProbe(probe.vi);
    UnregisterSyncRefnumNodes();
    TDPrint::DisposeSingletonInstance();
    GetQueuesAndNotifiersService()->Release();
}

TEST_F(ProbesThreadTest, AnAbortEndsTheProbeThatTheProgramWaitsFor) {
    LoadedVI probe(
        [](DSHeader*, QE* element, int64_t) -> int64_t {
            gDone = 100;
            // Until rAction is set the probe asks to be called again, so it never ends by itself
            // and the program stays at node 2.
            return element->rAction ? kEndOfDiagram : -kDiagram;
        },
        {{GetBooleanTDR(), true}, {GetInt32TDR(), false}}, {}, {}, "Probe.vi");
    probe.code->runProcs[0] = RunWithNodes;
    probe.Init();
    ASSERT_EQ(0, HookProbe(probe.vi, *program.space, 2, 1));
    ASSERT_EQ(0, program.vi.Execution().Go());
    // The program's own steps raise gDone to 5 at most, so 100 can only mean that the probe is
    // running.
    WaitFor(100);
    EXPECT_EQ(0, program.vi.Execution().Abort());
    WaitUntilIdle(program);

    // One that is taken off while it runs goes when it has ended, and the program goes on.
    gDone = 0;
    // The probe is still hooked after the abort, so this run meets it again. With the old 100 in
    // gDone the wait below would be over at once.
    ASSERT_EQ(0, program.vi.Execution().Go());
    WaitFor(100);
    UnHookProbe(probe.vi);
    EXPECT_NE(0, HookProbe(probe.vi, *program.space, 2, 1)) << "it has not ended yet";
    WaitUntilIdle(program);
    WaitUntilIdle(probe);
}

// The program meets probes that are being closed.
TEST_F(ProbesThreadTest, ProbesComeAndGoWhileTheProgramRuns) {
    LoadedVI endless([](DSHeader* own, QE* element, int64_t) -> int64_t {
        // There is no way to kEndOfDiagram here, so only the abort at the end stops this program.
        return AskAtNode(own, element, 1, 21, kProbePoint, 1, 1);
    });
    MakeDebuggable(endless, 4);
    endless.Init();
    endless->infoWord3 = program->infoWord3;
    // Both programs share the fixture's table, which outlives them.
    endless->infoPtr4 = program->infoPtr4;
    ASSERT_EQ(0, endless.vi.Execution().Go());
    for (int32_t i = 0; i < 300; i++) {
        ProbeVI window(endless.vi.Identity());
        window.SetExecState(kVIIsIdle);
        LoadedVI custom([](DSHeader*, QE*, int64_t) { return kEndOfDiagram; },
                        {{GetBooleanTDR(), true}, {GetInt32TDR(), false}}, {}, {}, "Probe.vi");
        custom.code->runProcs[0] = RunWithNodes;
        custom.Init();
        ASSERT_EQ(0, HookProbe(window, *endless.space, 1, 1));
        ASSERT_EQ(0, HookProbe(custom.vi, *endless.space, 1, 1));
        // Every third round unhooks at once, the others give the program a chance to reach the
        // probes first.
        if (i % 3) ThSleep(0);
        UnHookProbe(window);
        UnHookProbe(custom.vi);
        // The program may still be inside the custom probe after the unhooking, and custom is
        // destroyed at the end of the round.
        WaitUntilIdle(custom);
        ASSERT_FALSE(HasFatalFailure()) << i;
    }
    EXPECT_EQ(0, endless.vi.Execution().Abort());
    WaitUntilIdle(endless);
}

}  // namespace
