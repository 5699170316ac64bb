/*
 * Runs small programs through the whole path of a VI: Go, calls between VIs, aborts, clones and
 * calls from host threads. A diagram is a function that is entered with a state; it makes a call
 * by returning what Call gives, and is entered again in the state it named. The test's thread is
 * the main loop, so it must keep running that loop for programs to become idle. What runs reports
 * through gDone and gClosed, and hosts call programs through a ProxyCaller or a VIEntryPoint.
 */
#include "execsys/VIRuns.h"

#include <mutex>
#include <set>
#include <thread>

#include "AppTexts.h"
#include "Texts.h"
#include "context/ExecBehaviors.h"
#include "execsupp/CallChain.h"
#include "execsys/CallSteps.h"
#include "execsys/CallerPriority.h"
#include "execsys/CleanupProcs.h"
#include "execsys/ClonePool.h"
#include "execsys/CodeBlock.h"
#include "execsys/CodeBlocks.h"
#include "execsys/ExtraSystems.h"
#include "execsys/LeakReport.h"
#include "execsys/MarkedPanes.h"
#include "execsys/RunningVIs.h"
#include "execsys/VIEntryPoint.h"
#include "linker/VILinkRefs.h"
#include "mgcore/MGAppInterface.h"
#include "mgcore/Settings.h"
#include "mgcore/Strings.h"
#include "qxrt/ProgramTools.h"
#include "tdcore/Slices.h"
#include "tdcore/TDArray.h"
#include "vi/VIDisposal.h"

namespace {

// The leak report knows its kind by the address of this function, so the program must register
// this very function for cleanup.
void Close(void*) {
    gClosed++;
}

TEST_F(VIRunsThreadTest, AProgramRunsAndLeavesNothingOpen) {
    LoadedVI program([](DSHeader* header, QE*, int64_t) -> int64_t {
        // Registered anew in each run and carried out when the program becomes idle, so both
        // counters must equal the number of the run.
        RTSetCleanupProc([](void*) { gClosed++; }, header, kCleanOnIdle);
        gDone++;
        return kEndOfDiagram;
    });
    program.Init();
    for (int32_t run = 1; run <= 3; run++) {
        RunUntilIdle(program);
        EXPECT_EQ(run, gDone);
        EXPECT_EQ(run, gClosed);
    }
    // State 0 is that of a VI that cannot run, so Go must refuse it.
    program.vi.SetExecState(0);  // it is broken
    EXPECT_EQ(kErrNotInThisState, program.vi.Execution().Go());
}

TEST_F(VIRunsThreadTest, AReportTellsWhatProgramsLeaveOpen) {
    static const LeakKind kind(Close, 99, "Test Reference");
    LoadedVI program([](DSHeader* header, QE*, int64_t) -> int64_t {
        // Asks for the path during a run, as there is a current VI only then. The handle belongs
        // to the caller and is disposed here.
        LStrHandle path = nullptr;
        EXPECT_EQ(0, GetCurrentExecutingVIPath(&path, 0));
        DSDisposeHandle(reinterpret_cast<UHandle>(path));
        RTSetCleanupProc(Close, header, kCleanOnIdle);
        return kEndOfDiagram;
    });
    program.Init();
    // The report is written beside the application, so the path is moved into the test's own
    // folder and taken back afterwards.
    MGSetAppPath((folder / "engine").c_str());
    ASSERT_EQ(1, EnableRefLeakReporting(1));
    RunUntilIdle(program);
    EXPECT_EQ(0, EnableRefLeakReporting(0));
    // Runs once more with reports off. Both runs close their reference, but the report still tells
    // of one leak only.
    RunUntilIdle(program);
    MGSetAppPath(nullptr);
    const std::string report = folder.Read("referenceLeaks.txt");
    EXPECT_NE(report.npos, report.find("CleanupProc = 99;")) << report;
    EXPECT_NE(report.npos, report.find("(Test Reference)"));
    EXPECT_NE(report.npos, report.find("nLeaksThisCall = 1, nLeaksTotal = 1, cleanupTbl size = 0"));
    EXPECT_EQ(2, gClosed);
}

constexpr uint32_t kOwnNumber = LoadedVI::kOwnNumber;
const std::vector<Terminal> kInAndOut = {{GetInt32TDR(), false}, {GetInt32TDR(), true}};

int64_t Twice(DSHeader* program, QE*, int64_t) {
    Param<int32_t>(program, 1) = 2 * Param<int32_t>(program, 0);
    return kEndOfDiagram;
}

TEST_F(VIRunsThreadTest, ValuesGoInAndOutOfCalls) {
    LoadedVI twice(Twice, kInAndOut, {}, {}, "Twice.vi");
    LoadedVI program(
        [](DSHeader* header, QE* element, int64_t state) -> int64_t {
            // The first state passes the input on; later ones feed the last result back in. Three
            // calls take 5 to 10, 20 and 40, and state kDiagram + 3 stores the end result.
            if (state == kDiagram) Wire<int32_t>(header, 0, 0) = Param<int32_t>(header, 0);
            if (state > kDiagram) Wire<int32_t>(header, 0, 0) = Wire<int32_t>(header, 0, 1);
            if (state < kDiagram + 3) return Call(header, element, 0, state + 1);
            Param<int32_t>(header, 1) = Wire<int32_t>(header, 0, 1);
            return kEndOfDiagram;
        },
        kInAndOut, {&twice});
    twice.Init();
    program.Init({&twice});
    const int32_t typed = 5;
    EXPECT_EQ(0, WriteDCOTransferData(program.Get(), 0, &typed, kWriteFromPanel, nullptr, nullptr, false));
    RunUntilIdle(program);
    const FPDCOInfo& output = *GetFPDCOInfo(program.Get(), 1);
    // The panel's copy of the output lies at an offset from the program's header, so this also
    // proves that the value was transferred and not just computed.
    EXPECT_EQ(40, *reinterpret_cast<int32_t*>(reinterpret_cast<uint8_t*>(program.Get()) + output.secondOffset));
    EXPECT_EQ(kVIIsIdle, twice.vi.GetExecState());
    // The reservation that the program took for its calls has been given back.
    EXPECT_EQ(0, twice.Get()->reservationCount);
}

TEST_F(VIRunsThreadTest, ProgramsGiveBackMemoryWhenTheyAsk) {
    LoadedVI program(
        [](DSHeader* header, QE*, int64_t) -> int64_t {
            EXPECT_EQ("typed", StrOf(Param<LStrHandle>(header, 0)));
            return kEndOfDiagram;
        },
        {{GetStringTDR(), false}});
    uint32_t wire = 0;
    // A value that belongs to no terminal, like the data on a wire, which may be thrown away
    // between runs.
    ASSERT_EQ(0, program.space->AddValue(GetStringTDR(), 0, &wire));
    program.Init();
    LStrHandle typed = nullptr;
    CToLHStr("typed", &typed);
    EXPECT_EQ(0, WriteDCOTransferData(program.Get(), 0, &typed, kWriteFromPanel, nullptr, nullptr, false));
    auto* const ofRun = reinterpret_cast<LStrHandle*>(program.space->Value(wire));
    CToLHStr("made in a run", ofRun);
    // Without the flag nothing is freed. With it the wire's string goes, but the typed input
    // stays, as the diagram checks in the run below.
    GiveBackMemory(program.Get());
    EXPECT_NE(nullptr, *ofRun) << "nobody has asked";
    FlagAnxiousDeallocVarProc(program.Get());
    GiveBackMemory(program.Get());
    EXPECT_EQ(nullptr, *ofRun);
    RunUntilIdle(program);
    DSDisposeHandle(reinterpret_cast<UHandle>(typed));
}

// Calls its callee with one number after the other, beginning with its own.
int64_t Sums(DSHeader* program, QE* element, int64_t state) {
    // A third slot of the wire keeps the turn, since local variables do not last from one state to
    // the next.
    int32_t& turn = Wire<int32_t>(program, 0, 2);
    if (state == kDiagram)
        turn = 0;
    else
        EXPECT_EQ(2 * (Param<int32_t>(program, 0) + turn++), Wire<int32_t>(program, 0, 1)) << "of another call";
    Wire<int32_t>(program, 0, 0) = Param<int32_t>(program, 0) + turn;
    // Comes back in the same state after each call, until 300 calls are made with turns 0 to 299.
    if (turn < 300) return Call(program, element, 0, kDiagram + 1);
    gDone++;
    return kEndOfDiagram;
}
// Lets others run in the middle, which find its values changed when they share them.
int64_t TwiceWithABreak(DSHeader* program, QE* element, int64_t state) {
    if (state == kDiagram) {
        // Keeps the low byte of the input in the data space, such as 232 for 1000. If another call
        // shared this space during the break, the check in the next state would find its byte.
        program->dataSpace->Value(kOwnNumber)[0] = static_cast<uint8_t>(Param<int32_t>(program, 0));
        // A negative state gives up the thread and asks to be entered in the next state.
        return -(state + 1);
    }
    EXPECT_EQ(program->dataSpace->Value(kOwnNumber)[0], static_cast<uint8_t>(Param<int32_t>(program, 0)));
    return Twice(program, element, state);
}

TEST_F(VIRunsThreadTest, ManyCallOne) {
    // The same callers run against each way to share a callee: one data space with a line of
    // waiting callers, a pool of clones, and a clone for each call.
    const struct {
        const char* what;
        VIFlags flags;
    } cases[] = {{"one at a time", {}},
                 {"in shared clones", viCallsRunInClones | viUsesClonePool},
                 {"each in its own clone", viCallsRunInClones}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        gDone = 0;
        LoadedVI callee(TwiceWithABreak, kInAndOut, {}, c.flags);
        callee.Init();
        std::vector<std::unique_ptr<LoadedVI>> callers;
        for (int32_t i = 0; i < 8; i++) {
            callers.push_back(std::make_unique<LoadedVI>(Sums, kInAndOut, std::vector<LoadedVI*>{&callee}));
            LoadedVI& caller = *callers.back();
            // Priorities 1 to 3 in turn, so that callers from different queues compete for the
            // callee.
            caller.vi.Settings().priority = static_cast<uint16_t>(1 + i % 3);
            caller.Init({&callee});
            // Clones can be made only when the callers have been initialized, and must be there
            // before they run.
            ASSERT_EQ(0, caller.vi.Program()->CreateClones());
            // The ranges do not overlap: caller 2 passes 2000 to 2299. A result that reached the
            // wrong caller cannot look right.
            const int32_t first = 1000 * i;
            WriteDCOTransferData(caller.Get(), 0, &first, kWriteFromPanel, nullptr, nullptr, false);
        }
        for (const auto& caller : callers) ASSERT_EQ(0, caller->vi.Execution().Go());
        // The callee is reserved as soon as its callers are started.
        EXPECT_TRUE(callee.vi.Execution().GetExecState() & kVIIsReserved);
        for (const auto& caller : callers) WaitUntilIdle(*caller);
        EXPECT_EQ(8, gDone);
        EXPECT_EQ(kVIIsIdle, callee.vi.GetExecState());
        EXPECT_FALSE(IsVIInUse(callee.vi)) << "it may leave memory";
    }
}

TEST_F(VIRunsThreadTest, ACallRunsInTheSystemOfItsVI) {
    // Here gDone holds the number of the queue that the callee saw, not a count.
    constexpr int32_t kOtherSystem = 3, kItsQueue = 12;
    const Diagram tells = [](DSHeader* program, QE*, int64_t) -> int64_t {
        Param<int32_t>(program, 1) = Test_GetCurrentESystemIndex();
        return kEndOfDiagram;
    };
    for (const VIFlags flags : {VIFlags(), viCallsRunInClones | viUsesClonePool, viCallsRunInClones}) {
        LoadedVI callee(tells, kInAndOut, {}, flags);
        // Set before Init, which takes the settings over into the program.
        callee.vi.Settings().execSystem = kOtherSystem;
        LoadedVI program(
            [](DSHeader* own, QE* element, int64_t state) -> int64_t {
                if (state == kDiagram) return Call(own, element, 0, state + 1);
                gDone = Wire<int32_t>(own, 0, 1);
                return kEndOfDiagram;
            },
            {}, {&callee});
        callee.Init();
        program.Init({&callee});
        ASSERT_EQ(0, program.vi.Program()->CreateClones());
        gDone = 0;
        RunUntilIdle(program);
        EXPECT_EQ(kItsQueue, gDone);
    }
}

TEST_F(VIRunsThreadTest, CallsHaveThePriorityOfTheirCallers) {
    LoadedVI last(Twice, kInAndOut), middle(Sums, kInAndOut, {&last}), program(Sums, kInAndOut, {&middle});
    const std::pair<LoadedVI*, LoadedVI*> calls[] = {{&middle, &last}, {&program, &middle}};
    // Both directions of each link are entered, as the priority has to find its way from callers
    // to callees.
    for (const auto& [caller, callee] : calls) {
        ASSERT_EQ(0, caller->vi.Settings().callees.Add(&callee->vi));
        ASSERT_EQ(0, callee->vi.Settings().callers.Add(&caller->vi));
    }
    program.vi.Settings().priority = kThVeryHigh;
    // Callees come first, before the one with the high priority is there. It must still reach the
    // last one, two calls further down.
    for (LoadedVI* const one : {&last, &middle, &program}) one->Init();  // as they are loaded
    EXPECT_EQ(kThVeryHigh, last->priority);
}

TEST_F(VIRunsThreadTest, CallsLoseThePriorityOfACallerThatHasGone) {
    LoadedVI last(Twice), between(Twice), shared(Twice), program(Twice);
    program.vi.Settings().priority = kThVeryHigh;
    last.Init();
    between.Init({&last});
    // One way leads straight from shared to last, the other through between, so the priority must
    // be right whichever way is followed first.
    shared.Init({&last, &between});  // the last one is called in two ways
    program.Init({&shared});
    FollowCallerPriority(shared.vi, program.vi);
    EXPECT_EQ(kThVeryHigh, last->priority);
    // The link goes first, so that the new calculation no longer finds the caller. All three then
    // fall back to priority 1.
    RemoveCallerLink(program.vi, shared.vi);
    FollowCallerPriority(shared.vi, program.vi, true);
    for (const LoadedVI* const one : {&shared, &between, &last}) EXPECT_EQ(1, one->Get()->priority);
}

TEST_F(VIRunsThreadTest, ARunEndsWhenACallCannotBeMade) {
    LoadedVI callee(Twice, kInAndOut, {}, {}, "Missing.vi");
    // The run procedure of a fresh table, used here for a callee whose code has not come. A call
    // that reaches it ends with an error.
    callee.code->runProcs[0] = NewCProcs(1)->runProcs[0];
    LoadedVI program(Sums, kInAndOut, {&callee});
    callee.Init();
    program.Init({&callee});
    const AppTexts texts;
    // The message goes to the standard error output here, where the test can read it.
    testing::internal::CaptureStderr();  // without a panel there is no alert
    RunUntilIdle(program);
    const std::string told = testing::internal::GetCapturedStderr();
    EXPECT_NE(told.npos, told.find("\"Test.vi\" was stopped. The error occurred in \"Missing.vi\".")) << told;
    // The diagram of Sums never reached its end, and the failed call has not left a caller behind.
    EXPECT_EQ(0, gDone);
    EXPECT_EQ(nullptr, program->caller.load());
    // When its code has come it runs.
    RunUntilIdle(callee);
    // With the real procedure in place, the same two programs must work without being initialized
    // again.
    callee.code->runProcs[0] = LoadedVI::Run;
    RunUntilIdle(program);
    EXPECT_EQ(1, gDone);
}

TEST_F(VIRunsThreadTest, AnAbortEndsAllCalls) {
    const Diagram waits = [](DSHeader*, QE* element, int64_t) -> int64_t {
        element->resumeState = kDiagram + 1;
        // Nobody queues this element again, so only an abort can end the run.
        element->callState = kWaits3;  // until the abort
        gDone++;
        return 0;
    };
    for (const VIFlags flags : {VIFlags(), viCallsRunInClones | viUsesClonePool}) {
        gDone = 0;
        LoadedVI last(waits, kInAndOut, {}, flags);
        LoadedVI middle(Sums, kInAndOut, {&last});
        LoadedVI program(Sums, kInAndOut, {&middle});
        last.Init();
        middle.Init({&last});
        program.Init({&middle});
        // Nothing runs yet, so there is nothing to abort.
        EXPECT_EQ(kErrNotInThisState, program.vi.Execution().Abort());
        // The second run shows that the first abort has left all three programs fit to be called.
        // Each run reaches the waiting diagram once, which WaitFor counts.
        for (int32_t run = 1; run <= 2; run++) {
            ASSERT_EQ(0, program.vi.Execution().Go());
            WaitFor(run);
            EXPECT_EQ(0, program.vi.Execution().Abort());
            WaitUntilIdle(program);
            EXPECT_EQ(nullptr, last->caller.load());
        }
    }
}

// Two programs share what they call. It serves the second one as soon as the first one's call has been aborted, while
// the abort still looks at what else that may have called.
std::atomic<bool> gMayEnd;
std::atomic<int32_t> gAnswer;
int64_t TwiceWhenItMay(DSHeader* program, QE*, int64_t state) {
    // An input of 0 goes round until the abort, even when gMayEnd is set. Others wait for gMayEnd
    // only.
    if (!Param<int32_t>(program, 0) || !gMayEnd) return -state;  // 0: until the abort
    Param<int32_t>(program, 1) = 2 * Param<int32_t>(program, 0);
    return kEndOfDiagram;
}
// So many call sites lie between the first and the last that the abort is still going through them
// when the next caller gets the shared program.
constexpr uint32_t kOtherCalls = 4000;
int64_t PassesOn(DSHeader* program, QE* element, int64_t state) {
    const int32_t value = Param<int32_t>(program, 0);
    // An input of 0 calls through site 0, and another one through site 4001, so each program uses
    // an end of the list of its own.
    const uint32_t call = value ? kOtherCalls + 1 : 0;
    if (state > kDiagram) return Param<int32_t>(program, 1) = Wire<int32_t>(program, call, 1), kEndOfDiagram;
    Wire<int32_t>(program, call, 0) = value;
    // Filled with a value that no call gives, so a call that ended without a result would show in
    // gAnswer.
    Wire<int32_t>(program, call, 1) = -1;
    return Call(program, element, call, state + 1);
}
template <int32_t value>
int64_t Asks(DSHeader* program, QE* element, int64_t state) {
    if (state > kDiagram) return gAnswer = Wire<int32_t>(program, 0, 1), kEndOfDiagram;
    Wire<int32_t>(program, 0, 0) = value;
    return Call(program, element, 0, state + 1);
}
TEST_F(VIRunsThreadTest, AnAbortLeavesTheCallsOfOthersAlone) {
    LoadedVI first(TwiceWhenItMay, kInAndOut), other(Twice, kInAndOut), last(TwiceWhenItMay, kInAndOut);
    // Site 0 is first, sites 1 to 4000 are all other, and site 4001 is last.
    std::vector<LoadedVI*> callees(kOtherCalls + 2, &other);
    callees.front() = &first;
    callees.back() = &last;
    LoadedVI shared(PassesOn, kInAndOut, callees);
    LoadedVI aborted(Asks<0>, {}, {&shared}), program(Asks<7>, {}, {&shared});
    for (LoadedVI* const one : {&first, &other, &last}) one->Init();
    shared.Init({&first, &other, &last});
    for (LoadedVI* const one : {&aborted, &program}) one->Init({&shared});
    for (int32_t round = 0; round < 5; round++) {
        gMayEnd = false;
        // The next steps depend on this order: the first program's call must have arrived at its
        // callee, then the second program must stand in line for the shared one, and only then
        // comes the abort.
        ASSERT_EQ(0, aborted.vi.Execution().Go());
        while (!first->caller) ThSleep(1);
        ASSERT_EQ(0, program.vi.Execution().Go());
        while (!shared->waitingCount) ThSleep(1);
        EXPECT_EQ(0, aborted.vi.Execution().Abort());
        // Set after the abort has returned, so the second program's call was surely not over while
        // the abort looked for calls to end.
        gMayEnd = true;
        WaitUntilIdle(aborted);
        WaitUntilIdle(program);
        // The 7 of the second program was doubled, so its call was not aborted along with the
        // other.
        EXPECT_EQ(14, gAnswer);
    }
}

// Has the form of a posted event, as the flag is to change on the main loop while the program
// runs.
void StopsFreeRun(uint64_t vi, uint64_t, uint64_t, uint64_t) {
    reinterpret_cast<VirtualInstrument*>(vi)->Execution().SetFreeRun(false);
}
void BreaksVI(uint64_t vi, uint64_t, uint64_t, uint64_t) {
    reinterpret_cast<VirtualInstrument*>(vi)->flags |= viNotReservable;
}
// The diagram is a function without captures, so it finds the event to post here.
UserProc gInFifthTurn;
TEST_F(VIRunsThreadTest, AContinuousRunGoesOnUntilItIsStoppedOrItsVIIsBroken) {
    for (const UserProc one : {StopsFreeRun, BreaksVI}) {
        gInFifthTurn = one;
        gDone = 0;
        LoadedVI program([](DSHeader* header, QE*, int64_t) -> int64_t {
            const auto vi = reinterpret_cast<uintptr_t>(header->vi);
            // The event must take effect before a sixth run begins, or the count at the end is
            // more than 5.
            if (++gDone == 5) PostUserProcEvent(gInFifthTurn, vi, 0, 0, 0);
            // If the event of the fifth turn had no effect, this ends the loop below and the test
            // fails instead of hanging.
            if (gDone == 50) PostUserProcEvent(StopsFreeRun, vi, 0, 0, 0);
            return kEndOfDiagram;
        });
        program.Init();
        program.vi.Execution().SetFreeRun(true);
        ASSERT_EQ(0, program.vi.Execution().Go());
        while (program.vi.Execution().IsRunning()) RunLoopOnce();
        EXPECT_EQ(5, gDone);
        // A VI that broke must have lost its continuous mode as well, though nobody switched that
        // off.
        EXPECT_FALSE(program.vi.Execution().GetFreeRun());
    }
}

// Each call needs a clone more, until there are too many.
int64_t CallsItself(DSHeader* program, QE* element, int64_t state) {
    // Each level counts once, when its input is 0 or its own call has come back. An input of 20
    // gives 21 levels, from 20 down to 0.
    if (state > kDiagram || !Param<int32_t>(program, 0)) return gDone++, kEndOfDiagram;
    Wire<int32_t>(program, 0, 0) = Param<int32_t>(program, 0) - 1;
    return Call(program, element, 0, state + 1);
}
TEST_F(VIRunsThreadTest, SharedClonesAllowRecursion) {
    LoadedVI program(CallsItself, kInAndOut, {nullptr}, viCallsRunInClones | viUsesClonePool);
    // The callee is the program itself, which did not exist when the list of callees was given.
    // Its data space is entered in the call site afterwards, before Init.
    SubVICallsOf(program.Get()).first->dataSpace = program.space.get();
    program.Init();
    const int32_t depth = 20;
    WriteDCOTransferData(program.Get(), 0, &depth, kWriteFromPanel, nullptr, nullptr, false);
    RunUntilIdle(program);
    EXPECT_EQ(21, gDone);

    // With a limit of 30 the chain for 100 breaks off on its way down. No level has counted by
    // then, so gDone stays at 21.
    SetSetting("DeepestAllowableRecursion", 30);
    const int32_t tooDeep = 100;
    WriteDCOTransferData(program.Get(), 0, &tooDeep, kWriteFromPanel, nullptr, nullptr, false);
    RunUntilIdle(program);
    EXPECT_EQ(21, gDone) << "the error has ended all calls";
    // The input of 100 is still there. With room for it the chain adds 101 levels.
    SetSetting("DeepestAllowableRecursion", 10000);
    RunUntilIdle(program);
    EXPECT_EQ(21 + 101, gDone);
}

int64_t WaitsInTheLastCall(DSHeader* program, QE* element, int64_t state) {
    // The deepest level tells that the chain is complete and then stays there, so the abort meets
    // all 2001 levels at once.
    if (!Param<int32_t>(program, 0)) return gDone = 1, -state;  // until the abort
    return CallsItself(program, element, state);
}
TEST_F(VIRunsThreadTest, ALongChainOfCallsIsAbortedOnASmallStack) {
    LoadedVI program(WaitsInTheLastCall, kInAndOut, {nullptr}, viCallsRunInClones | viUsesClonePool);
    SubVICallsOf(program.Get()).first->dataSpace = program.space.get();
    program.Init();
    const int32_t depth = 2000;
    WriteDCOTransferData(program.Get(), 0, &depth, kWriteFromPanel, nullptr, nullptr, false);
    ASSERT_EQ(0, program.vi.Execution().Go());
    while (!gDone) RunLoopOnce();
    pthread_attr_t attributes;
    pthread_attr_init(&attributes);
    // For 2000 nested calls this leaves about 131 bytes of stack each, so an abort that called
    // itself once per level would run out of it.
    pthread_attr_setstacksize(&attributes, 262144);
    const auto abort = [](void* vi) -> void* {
        EXPECT_EQ(0, static_cast<VirtualInstrument*>(vi)->Execution().Abort());
        return nullptr;
    };
    pthread_t thread;
    // The test's own thread has a larger stack, so the abort is made from a thread with this small
    // one.
    ASSERT_EQ(0, pthread_create(&thread, &attributes, abort, &program.vi));
    pthread_join(thread, nullptr);
    pthread_attr_destroy(&attributes);
    WaitUntilIdle(program);
}

// Hosts call from threads of their own, as many as they like.
TEST_F(VIRunsThreadTest, AnyThreadCallsAProgram) {
    // Covers a callee that serves one at a time, one with a clone for each caller, and one with a
    // pool.
    for (const VIFlags flags : {VIFlags(), viCallsRunInClones, viCallsRunInClones | viUsesClonePool}) {
        LoadedVI twice(TwiceWithABreak, kInAndOut, {}, flags);
        twice.Init();
        LoadedVI program(Sums, kInAndOut, {&twice});
        program.Init({&twice});
        ASSERT_EQ(0, program.vi.Program()->CreateClones());
        std::vector<std::unique_ptr<ProxyCaller>> proxies;
        for (int32_t i = 0; i < 8; i++) {
            MgErr err = -1;
            proxies.push_back(ProxyCaller::Make(&err, &twice.vi));
            ASSERT_EQ(0, err);
            // The input is taken from the proxy's own value, and not from the control of the
            // callee.
            proxies.back()->SetGiven(0, true);
        }
        gDone = 0;
        std::vector<std::thread> hosts;
        for (const auto& proxy : proxies) {
            hosts.emplace_back([&proxy] {
                // At least 200 calls, and more until the program is done, so that calls from hosts
                // and from the program surely overlap.
                for (int32_t i = 0; i < 200 || !gDone; i++) {
                    *static_cast<int32_t*>(proxy->Value(0)) = i;
                    EXPECT_EQ(0, proxy->Call());
                    EXPECT_EQ(2 * i, *static_cast<int32_t*>(proxy->Value(1)));
                }
            });
        }
        ThSleep(5);
        ASSERT_EQ(0, program.vi.Execution().Go());  // calls it, too, but never in a clone of theirs
        for (std::thread& host : hosts) host.join();
        WaitUntilIdle(program);
        if (ClonePool* const pool = twice->clonePool) {
            // Takes a clone as the program's calls do. Clones that proxies hold must not be handed
            // out, and this one must go back before the end.
            DSHeader* const clone = pool->Claim(&twice->topQE);
            for (const auto& proxy : proxies) EXPECT_NE(proxy->Callee(), clone);
            pool->Release(clone);
        } else {
            EXPECT_FALSE(bool(flags & viUsesClonePool));
        }
        // Systems that were made for calls from host threads must be gone when these are over.
        EXPECT_EQ(0u, CountExtraSystems());
        // What is not given the program takes from its control.
        proxies[0]->SetGiven(0, false);
        *reinterpret_cast<int32_t*>(reinterpret_cast<uint8_t*>(proxies[0]->Callee()) +
                                    GetFPDCOInfo(twice.Get(), 0)->dataOffset) = 21;
        // The proxy's value is ignored now; the 21 written into the control of its callee gives
        // 42.
        EXPECT_EQ(0, proxies[0]->Call());
        EXPECT_EQ(42, *static_cast<int32_t*>(proxies[0]->Value(1)));
        // A proxy keeps its callee reserved, so the callee is idle only when all of them are gone.
        proxies.clear();
        EXPECT_EQ(kVIIsIdle, twice.vi.GetExecState());
        EXPECT_FALSE(IsVIInUse(twice.vi));
    }
}

// A library that a program calls may call another program, and then wait for what other threads do.
TEST_F(VIRunsThreadTest, ACallWithinACallRunsNothingElse) {
    // Static, because a diagram cannot capture anything.
    static ProxyCaller* inner[4];
    static std::atomic<int32_t> started;
    started = 0;
    const Diagram calls = [](DSHeader*, QE*, int64_t) -> int64_t {
        // The atomic count hands a different proxy to each of the four programs, as a proxy serves
        // one call at a time.
        ProxyCaller* const caller = inner[started++];
        *static_cast<int32_t*>(caller->Value(0)) = 4;
        EXPECT_EQ(0, caller->Call());
        EXPECT_EQ(8, *static_cast<int32_t*>(caller->Value(1)));
        gDone++;
        // Holds its thread until all four inner calls are over. If an inner call ran another of
        // these programs on its own thread, that one would wait here on top of it, and the outer
        // one could not go on.
        for (const uint32_t start = MilliSecs(); gDone < 4 && MilliSecs() - start < 10000;) ThSleep(1);
        EXPECT_EQ(4, gDone);
        return kEndOfDiagram;
    };
    LoadedVI twice(TwiceWithABreak, kInAndOut, {}, viCallsRunInClones);
    twice.Init();
    std::vector<std::unique_ptr<ProxyCaller>> proxies;
    std::vector<std::unique_ptr<LoadedVI>> programs;
    for (ProxyCaller*& one : inner) {
        MgErr err = -1;
        // The vector owns the proxy; the static array only lends it to the diagrams during this
        // test.
        one = proxies.emplace_back(ProxyCaller::Make(&err, &twice.vi)).get();
        ASSERT_EQ(0, err);
        one->SetGiven(0, true);
        programs.push_back(std::make_unique<LoadedVI>(calls));
        programs.back()->Init();
    }
    for (const auto& program : programs) EXPECT_EQ(0, program->vi.Execution().Go());
    WaitFor(4);
    for (const auto& program : programs)
        for (const uint32_t start = MilliSecs(); program->vi.GetExecState() != kVIIsIdle && MilliSecs() - start < 9000;)
            RunLoopOnce();
    EXPECT_EQ(0u, CountExtraSystems());
}

// Parts of a program that a host calls, on the queue of the call: how many are at work at once, and on which threads.
struct PartsOfACall {
    static constexpr int32_t kParts = 3;
    static std::atomic<int32_t> atWork, most;
    static std::mutex mutex;
    static std::set<std::thread::id> threads;
    static std::vector<std::unique_ptr<Program>>* parts;

    static int64_t Part(DSHeader*, QE*, int64_t) {
        // The value after counting is this part's own view of how many are at work. The highest
        // one is kept in most.
        const int32_t now = ++atWork;
        {
            // The set needs the lock, and so does the maximum, which is read and written in two
            // steps.
            const std::lock_guard hold(mutex);
            threads.insert(std::this_thread::get_id());
            most = std::max(most.load(), now);
        }
        // Each holds its thread until all are there.
        const bool joined = GetSetting("EnableExcursionFreeExecSystems") != 0;
        // Waits only where threads may join the call. Otherwise one thread has to do all parts,
        // and waiting for the others would block it.
        for (const uint32_t start = MilliSecs(); joined && most < kParts && MilliSecs() - start < 20000;) ThSleep(1);
        atWork--;
        gDone++;
        return 0;
    }
    static void Queue(QE* element) {
        for (const auto& part : *parts) {
            (*part)->topQE.resumeState = 1;
            // Uses the queue that the call itself runs on, and not the one the part was made for.
            EnQOnRunQ(element->context->queue, &(*part)->topQE);
        }
    }
    // Like a call of a library that waits for all of them.
    static int64_t Waits(DSHeader*, QE* element, int64_t) {
        Queue(element);
        for (const uint32_t start = MilliSecs(); gDone < kParts && MilliSecs() - start < 20000;) ThSleep(1);
        return kEndOfDiagram;
    }
    static int64_t LetsThemRun(DSHeader*, QE* element, int64_t state) {
        if (state == kDiagram) Queue(element);
        // Gives up the thread between looks, so the thread of the call can do the parts by itself.
        return gDone < kParts ? -(kDiagram + 1) : kEndOfDiagram;
    }
    static std::thread::id Call(Diagram diagram) {
        // The static pointer refers to this local list. It is valid only until the function
        // returns, which is after the host has been joined.
        std::vector<std::unique_ptr<Program>> all;
        for (int32_t i = 0; i < kParts; i++) all.push_back(std::make_unique<Program>(std::vector<RunProc>{Part}));
        parts = &all;
        gDone = atWork = most = 0;
        threads.clear();
        LoadedVI program(diagram);
        program.Init();
        MgErr err = -1;
        const std::unique_ptr<ProxyCaller> proxy = ProxyCaller::Make(&err, &program.vi);
        EXPECT_EQ(0, err);
        // A thread of its own for the call, so that its id can be told from those of the threads
        // that join.
        std::thread host([&proxy] { EXPECT_EQ(0, proxy->Call()); });
        const std::thread::id id = host.get_id();
        host.join();
        EXPECT_EQ(kParts, gDone);
        EXPECT_EQ(0, Test_GetNumOfExtraExecSystems());
        return id;
    }
};
std::atomic<int32_t> PartsOfACall::atWork, PartsOfACall::most;
std::mutex PartsOfACall::mutex;
std::set<std::thread::id> PartsOfACall::threads;
std::vector<std::unique_ptr<Program>>* PartsOfACall::parts;

TEST_F(VIRunsThreadTest, ThreadsJoinTheCallOfAHost) {
    std::set<std::thread::id> first;
    for (int32_t round = 0; round < 3; round++) {
        const std::thread::id host = PartsOfACall::Call(PartsOfACall::Waits);
        EXPECT_EQ(PartsOfACall::kParts, PartsOfACall::most);
        // The host was held in Waits, so no part can have run on it.
        EXPECT_FALSE(PartsOfACall::threads.contains(host));
        // The threads return to the cache only after the call. They must all be there before the
        // next round, or it might start new ones.
        for (int32_t ms = 0; Test_NumOfThreadsInThreadCache() < PartsOfACall::kParts && ms < 20000; ms++) ThSleep(1);
        EXPECT_EQ(PartsOfACall::kParts, Test_NumOfThreadsInThreadCache());
        if (!round) first = PartsOfACall::threads;
        // From the second round on this shows that the cached threads were used again.
        EXPECT_EQ(first, PartsOfACall::threads) << "they wait for the next call";
    }
    SetSetting("EnableExcursionFreeExecSystems", 0);
    const std::thread::id host = PartsOfACall::Call(PartsOfACall::LetsThemRun);
    // The setting holds for the whole process, so it is put back before the check can fail.
    SetSetting("EnableExcursionFreeExecSystems", 1);
    // With joining switched off, the thread of the host did all parts.
    EXPECT_EQ(std::set{host}, PartsOfACall::threads);
}

// A program that keeps room for slices is given views of its callers' arrays; its panel gets whole arrays.
TEST_F(VIRunsThreadTest, ArraysComeAsSlices) {
    const TDImpPtr array = MakeArrayTD(1, GetInt32TDR());
    LoadedVI sum(
        [](DSHeader* program, QE* element, int64_t) -> int64_t {
            // Runs the step that shows the inputs before the values are used, so that the panel
            // gets its copy of the array.
            element->stage = kShowValues;
            EXPECT_EQ(kGoesOn, NormalVIRunProc(program, element));
            const auto& slice = Param<SliceRec>(program, 0);
            Param<int32_t>(program, 1) = 0;
            // The stride counts bytes, not elements, so the same loop would also read a view that
            // skips elements.
            for (int64_t i = 0; i < slice.dims[0].size; i++)
                Param<int32_t>(program, 1) += *reinterpret_cast<const int32_t*>(slice.data + i * slice.dims[0].stride);
            return kEndOfDiagram;
        },
        {{array, false}, {GetInt32TDR(), true}});
    uint32_t room = 0;
    // Room for a slice in the data space. The control's storage is directed to it below, and that
    // makes the diagram find a SliceRec and not an array handle.
    ASSERT_EQ(0, sum.space->AddValue(GetSliceTDR(array), 0, &room));
    auto* const controls = reinterpret_cast<FPDCOInfo*>(sum.space->Value(DSTM::kSecondTable | 3));
    auto* const info = reinterpret_cast<uint32_t*>(sum.space->Value(DSTM::kSecondTable | 1));
    controls[0].storageOffset = sum.types.Offset(room);
    controls[0].copyBack = 1;  // also when nobody looks
    info[18] = 1;              // the first control of the lists, which is shown on entry
    *reinterpret_cast<uint32_t*>(sum.space->Value(DSTM::kSecondTable | 4)) = 0;
    info[23] = 0;
    // The tables are changed before this, as Init works with what they say.
    sum.Init();
    MgErr err = -1;
    const std::unique_ptr<ProxyCaller> proxy = ProxyCaller::Make(&err, &sum.vi);
    ASSERT_EQ(0, err);
    const int32_t numbers[] = {3, 4, 5, 6};  // the first is their count
    AutoDSHandle<> given(DSNewHandle(sizeof numbers));
    // The handle holds the count 3 and then the elements 4, 5 and 6, whose sum is the 15 expected
    // below.
    std::memcpy(*given.Get(), numbers, sizeof numbers);
    proxy->SetGiven(0, true);
    *static_cast<UHandle*>(proxy->Value(0)) = given.Release();
    EXPECT_EQ(0, proxy->Call());
    EXPECT_EQ(15, *static_cast<int32_t*>(proxy->Value(1)));
    AutoDSHandle<> shown;
    // The panel must have a whole array: the same 16 bytes with count and elements, although the
    // diagram saw only a view.
    EXPECT_EQ(0, ReadDCOTransferData(proxy->Callee(), 0, shown.Var(), kReadAlways, nullptr, nullptr));
    ASSERT_TRUE(shown.Get());
    EXPECT_EQ(0, std::memcmp(*shown.Get(), numbers, sizeof numbers));
}

TEST_F(VIRunsThreadTest, CallersFindResultsThatLieInTheMemoryOfInputs) {
    // No terminal has number 31, so an output marked with it has no partner and must keep a value
    // of its own.
    constexpr uint32_t kInPlaceOf = kPtabOutput | kPtabInPlace, kNobody = 31;
    const TDImpPtr number = GetInt32TDR();
    for (const VIFlags flags : {VIFlags{}, viCallsRunInClones}) {
        LoadedVI twice(
            [](DSHeader* program, QE*, int64_t) -> int64_t {
                // Works in the memory of the input. The outputs 1 and 2 are never written, so a
                // caller finds them only by way of the marks.
                Param<int32_t>(program, 0) *= 2;
                Param<int32_t>(program, 3) = 7;
                Param<int32_t>(program, 4)++;
                return kEndOfDiagram;
            },
            {{number, false}, {number, true}, {number, true}, {number, true}, {number, false}, {GetStringTDR(), true}},
            {}, flags);
        // Output 1 lies in 2, and 2 lies in input 0, so the chain has to be followed to its end.
        // Output 5 names input 0 as well, but a string cannot lie in a number.
        MarkTerminals(twice,
                      {0, kInPlaceOf | 2, kInPlaceOf | 0, kInPlaceOf | kNobody, kPtabOverwritten, kInPlaceOf | 0});
        twice.Init();
        MgErr err = -1;
        const std::unique_ptr<ProxyCaller> proxy = ProxyCaller::Make(&err, &twice.vi);
        ASSERT_EQ(0, err);
        const auto value = [&](int32_t i) -> int32_t& { return *static_cast<int32_t*>(proxy->Value(i)); };
        // The value of the callee's own control, which is used when the proxy gives none.
        const auto usual = [&](uint32_t i) -> int32_t& {
            return *static_cast<int32_t*>(CalleesValue(proxy->Callee(), i));
        };
        usual(0) = usual(4) = 5;
        // The second call without a value must again start from 5 and give 10. Had the first one
        // changed the control in place, it would give 20.
        for (const bool isGiven : {true, false, false}) {
            proxy->SetGiven(0, isGiven);
            // When it is not given, this 21 must have no effect.
            value(0) = 21;
            value(1) = value(2) = 99;  // some callers fill outputs, too
            EXPECT_EQ(0, proxy->Call());
            EXPECT_EQ(isGiven ? 42 : 10, value(1));
            EXPECT_EQ(isGiven ? 42 : 10, value(2));
            EXPECT_EQ(7, value(3)) << "its partner doesn't exist";
            EXPECT_FALSE(*static_cast<LStrHandle*>(proxy->Value(5))) << "a number is no text";
            // Both inputs were overwritten during the call, but the controls must keep what was
            // typed.
            EXPECT_EQ(5, usual(0));
            EXPECT_EQ(5, usual(4));
        }
    }
}

TEST_F(VIRunsThreadTest, CallersFindArraysThatWereCutInPlace) {
    const TDImpPtr array = MakeArrayTD(1, GetInt32TDR());
    LoadedVI cut(
        [](DSHeader* program, QE*, int64_t) -> int64_t {
            // Cuts the array by making the view one element shorter. The data itself is not
            // touched, so the caller's result needs the new count.
            Param<SliceRec>(program, 1).dims[0].size--;
            return kEndOfDiagram;
        },
        {{array, true}, {array, false}});
    // Output 0 lies in the memory of input 1, so here the partner comes after it in the list.
    MarkTerminals(cut, {kPtabOutput | kPtabInPlace | 1, 0});
    uint32_t room = 0;
    ASSERT_EQ(0, cut.space->AddValue(GetSliceTDR(array), 0, &room));
    // As the input has room for a slice, the result has to be made from that slice.
    reinterpret_cast<FPDCOInfo*>(cut.space->Value(DSTM::kSecondTable | 3))[1].storageOffset = cut.types.Offset(room);
    cut.Init();
    MgErr err = -1;
    const std::unique_ptr<ProxyCaller> proxy = ProxyCaller::Make(&err, &cut.vi);
    ASSERT_EQ(0, err);
    const std::vector<int32_t> given = {3, 4, 5, 6}, unwired = {2, 8, 9};  // the first is their count
    const auto put = [&](void* to, const std::vector<int32_t>& numbers) {
        const size_t size = numbers.size() * sizeof numbers[0];
        // Makes the handle or changes its size, so it works for the empty start as well as for
        // later rounds.
        ASSERT_EQ(0, DSSetHandleSizeOrNewHandle(static_cast<UHandle*>(to), size));
        std::memcpy(**static_cast<UHandle*>(to), numbers.data(), size);
    };
    // The array of the control itself, for the calls in which the proxy gives nothing.
    put(CalleesValue(cut.Get(), 1), unwired);
    for (const bool isGiven : {true, false, false}) {
        proxy->SetGiven(1, isGiven);
        put(proxy->Value(1), given);
        EXPECT_EQ(0, proxy->Call());
        const auto* const result = reinterpret_cast<const int32_t*>(**static_cast<UHandle*>(proxy->Value(0)));
        ASSERT_TRUE(result);
        const std::vector<int32_t>& before = isGiven ? given : unwired;
        // The given array goes from 3 elements to 2, and the unwired one from 2 to 1. The last
        // round gives 1 again, so the cut has not reached the control.
        EXPECT_EQ(before[0] - 1, result[0]);
        EXPECT_EQ(before[1], result[1]);
    }
}

// There are as many callers as threads call at the same time.
TEST_F(VIRunsThreadTest, AnEntryPointServesManyThreads) {
    LoadedVI twice(TwiceWithABreak, kInAndOut, {}, viCallsRunInClones);
    twice.Init();
    MgErr err = -1;
    auto entry = VIEntryPoint::Make(&err, &twice.vi);
    ASSERT_EQ(0, err);
    std::vector<std::thread> hosts;
    for (int32_t i = 0; i < 9; i++) {
        hosts.emplace_back([&entry, i] {
            for (int32_t turn = 0; turn < 50; turn++) {
                ProxyCaller* caller;
                // A reserved caller belongs to this thread until it is released, so the result
                // must be read before that.
                ASSERT_EQ(0, entry->Reserve(&caller));
                *static_cast<int32_t*>(caller->Value(0)) = i;
                EXPECT_EQ(0, caller->Call());
                EXPECT_EQ(2 * i, *static_cast<int32_t*>(caller->Value(1)));
                entry->Release(caller);
            }
            gDone++;
        });
    }
    // Runs the main loop while the hosts call, and joins them only afterwards.
    for (const uint32_t start = MilliSecs(); gDone < 9 && MilliSecs() - start < 20000;) RunLoopOnce();
    for (std::thread& host : hosts) host.join();
    EXPECT_EQ(9, gDone);
    ProxyCaller* caller;
    // Closing refuses new callers with the error checked below, though the entry point itself
    // still exists.
    entry->Close();
    EXPECT_EQ(1018, entry->Reserve(&caller));
}

// An abort may come when one call has just ended and the next one begins. Each ends with its result, or with the error.
TEST_F(VIRunsThreadTest, CallsFromOutsideAreAbortedWhole) {
    // Without clones all six hosts call into one data space, so an abort meets one call that runs
    // and others that wait for it.
    LoadedVI twice(TwiceWithABreak, kInAndOut);
    twice.Init();
    MgErr err = -1;
    auto entry = VIEntryPoint::Make(&err, &twice.vi);
    ASSERT_EQ(0, err);
    std::vector<std::thread> hosts;
    for (int32_t i = 0; i < 6; i++)
        hosts.emplace_back([&entry, i] {
            // Has no end of its own: the thread leaves when Reserve fails after the entry point is
            // closed.
            for (int32_t turn = i;; turn++) {
                ProxyCaller* caller;
                if (entry->Reserve(&caller)) break;
                *static_cast<int32_t*>(caller->Value(0)) = turn;
                const MgErr called = caller->Call();
                const int32_t result = *static_cast<int32_t*>(caller->Value(1));
                // A call without an error must have the whole result, and one that was cut off
                // must say so with 1039. An old result passed off as a success would fail here.
                EXPECT_TRUE(called ? called == 1039 : result == 2 * turn) << called << ' ' << result;
                entry->Release(caller);
            }
            gDone++;
        });
    // Aborts once per turn of the main loop for a second, to hit as many different moments of the
    // calls as possible.
    for (const uint32_t start = MilliSecs(); MilliSecs() - start < 1000; RunLoopOnce()) entry->AbortCalls();
    entry->Close();
    for (const uint32_t start = MilliSecs(); gDone < 6 && MilliSecs() - start < 20000;) RunLoopOnce();
    // Looked at before the join, which would wait forever for a call that does not end.
    ASSERT_EQ(6, gDone) << "a call doesn't end";
    for (std::thread& host : hosts) host.join();
}

// The buttons of its panel, and who closes it.
TEST_F(VIRunsThreadTest, WhatIsCalledFromOutsideCanBeAborted) {
    const Diagram waits = [](DSHeader*, QE* element, int64_t) -> int64_t {
        element->resumeState = kDiagram + 1;
        element->callState = kWaits3;  // until the abort
        gDone++;
        return 0;
    };
    LoadedVI inner(waits, kInAndOut);
    LoadedVI called(Sums, kInAndOut, {&inner});
    inner.Init();
    called.Init({&inner});
    MgErr err = -1;
    const auto proxy = ProxyCaller::Make(&err, &called.vi);
    ASSERT_EQ(0, err);
    // The abort is given once to the VI that the host called and once to the one further down.
    // Either way the host's call must end.
    for (LoadedVI* const its : {&called, &inner}) {
        gDone = 0;
        // The value -1 means that the call has not come back yet.
        std::atomic<MgErr> result = -1;
        std::thread host([&] { result = proxy->Call(); });
        WaitFor(1);
        EXPECT_EQ(0, ExecBehaviorOf(its->vi).AbortVI(its->vi, true));
        for (const uint32_t start = MilliSecs(); result == -1 && MilliSecs() - start < 20000;) RunLoopOnce();
        EXPECT_EQ(kErrCallAborted, result);
        // Only after a failure: ends the call by other means, so that the join can return.
        if (result == -1) proxy->Abort();
        host.join();
    }
}

TEST_F(VIRunsThreadTest, ACallFromOutsideNeedNotWait) {
    LoadedVI twice(TwiceWithABreak, kInAndOut);
    twice.Init();
    MgErr err = -1;
    const auto proxy = ProxyCaller::Make(&err, &twice.vi);
    ASSERT_EQ(0, err);
    proxy->SetGiven(0, true);
    *static_cast<int32_t*>(proxy->Value(0)) = 1;
    // Each call doubles what the last one gave.
    const ProxyCaller::Ended again = [](ProxyCaller* caller, MgErr result, void* self) {
        EXPECT_EQ(0, result);
        *static_cast<int32_t*>(caller->Value(0)) = *static_cast<int32_t*>(caller->Value(1));
        // Seven calls double the 1 to 128. The seventh starts no other, so the proxy is at rest
        // when the test reads it.
        if (++gDone < 7) caller->Start(*static_cast<ProxyCaller::Ended*>(self), self);
    };
    // A copy that is not const, whose address can be passed as void*. It must live until the last
    // call has ended.
    ProxyCaller::Ended ended = again;
    ASSERT_EQ(0, proxy->Start(again, &ended));
    WaitFor(7);
    EXPECT_EQ(128, *static_cast<int32_t*>(proxy->Value(1)));
}

// While an abort waits for other threads, its call may end and the next one begin.
TEST_F(VIRunsThreadTest, AnAbortEndsOneCall) {
    static std::atomic<bool> mayEnd;
    mayEnd = false;
    LoadedVI program(
        [](DSHeader*, QE* element, int64_t) -> int64_t {
            // The first call holds its thread until mayEnd is set and then ends normally. The
            // second one waits for an abort.
            if (!gDone) {
                gDone++;
                mayEnd.wait(false);
                return kEndOfDiagram;
            }
            element->resumeState = kDiagram + 1;
            element->callState = kWaits3;  // until the abort
            gDone++;
            return 0;
        },
        kInAndOut);
    program.Init();
    MgErr err = -1;
    const auto proxy = ProxyCaller::Make(&err, &program.vi);
    ASSERT_EQ(0, err);
    std::atomic<MgErr> first = -1, second = -1;
    std::thread host([&] {
        first = proxy->Call();
        second = proxy->Call();
    });
    WaitFor(1);
    static EContext* busy;
    busy = GetCurrentEContext();
    // Makes the abort wait for this thread's context until the word is 0 again. Meanwhile it
    // serves the event that is posted next.
    busy->pauseWord = 1;
    PostUserProcEvent(
        [](uint64_t, uint64_t, uint64_t, uint64_t) {
            mayEnd = true;
            mayEnd.notify_one();
            // When gDone is 2, the second call is at its waiting point while the abort is still
            // under way.
            WaitFor(2);
            busy->pauseWord = 0;
        },
        0, 0, 0, 0);
    proxy->Abort();
    for (const uint32_t start = MilliSecs(); second == -1 && MilliSecs() - start < 20000;) RunLoopOnce();
    // The first call ended by itself and keeps its result, so the one abort falls on the second
    // call only.
    EXPECT_EQ(0, first);
    EXPECT_EQ(kErrCallAborted, second);
    host.join();
}

// Who aborts waits until no thread is about to take a lock, and serves windows and connections meanwhile.
TEST_F(VIRunsThreadTest, WhatIsAbortedMayGoMeanwhile) {
    LoadedVI twice(Twice, kInAndOut);
    twice.Init();
    // Static, so that the event can destroy it.
    static std::unique_ptr<ProxyCaller> proxy;
    MgErr err = -1;
    proxy = ProxyCaller::Make(&err, &twice.vi);
    ASSERT_EQ(0, err);
    static EContext* busy;
    busy = GetCurrentEContext();
    // Holds the abort back until the posted event has run, and the event lets it go on.
    busy->pauseWord = 1;
    PostUserProcEvent(
        [](uint64_t, uint64_t, uint64_t, uint64_t) {
            // Destroys the proxy while its own Abort is still waiting. Abort must not touch the
            // object afterwards.
            proxy.reset();
            busy->pauseWord = 0;
        },
        0, 0, 0, 0);
    proxy->Abort();
    // The proxy is gone, so the event did run inside Abort and not later.
    EXPECT_FALSE(proxy);
}

TEST_F(VIRunsThreadTest, ACallFromOutsideLearnsOfErrors) {
    LoadedVI callee(Twice, kInAndOut, {}, {}, "Missing.vi");
    // As in ARunEndsWhenACallCannotBeMade, the callee has the run procedure of a fresh table. Here
    // the caller is a host, which must get the error as the result of its call.
    callee.code->runProcs[0] = NewCProcs(1)->runProcs[0];
    LoadedVI program(Sums, kInAndOut, {&callee});
    callee.Init();
    program.Init({&callee});
    MgErr err = -1;
    const auto proxy = ProxyCaller::Make(&err, &program.vi);
    ASSERT_EQ(0, err);
    std::atomic<MgErr> result = -1;
    std::thread host([&] { result = proxy->Call(); });
    // The main loop has to run while the host waits, and the time limit keeps a call that never
    // ends from blocking the test here.
    for (const uint32_t start = MilliSecs(); result == -1 && MilliSecs() - start < 20000;) {
        RunLoopOnce();
    }
    EXPECT_EQ(1003, result);
    host.join();
}

TEST_F(VIRunsThreadTest, CallChainsTellCallsFromOutside) {
    // Static, because the diagram cannot capture it. Call returns only when the diagram has
    // written it.
    static std::string chain;
    const Diagram looks = [](DSHeader* program, QE*, int64_t) -> int64_t {
        chain = CallChainText(program);
        return kEndOfDiagram;
    };
    LoadedVI program(looks, kInAndOut, {}, {}, "Called.vi");
    program.Init();
    for (const auto& [reference, expected] :
         {std::pair(0u, "Called.vi->Called.vi.ProxyCaller"),
          std::pair(0x1AB0000Cu, "Called.vi->Called.vi.ACBRProxyCaller.1ab0000c")}) {
        MgErr err = -1;
        // Without a reference the caller appears as a plain ProxyCaller. With one the name changes
        // and ends in the reference in lower-case hexadecimal digits.
        const auto proxy = ProxyCaller::Make(&err, &program.vi, false, reference);
        ASSERT_EQ(0, err);
        EXPECT_EQ(0, proxy->Call());
        EXPECT_EQ(expected, chain);
    }
}

TEST_F(VIRunsThreadTest, CompiledCodeBringsItsProcedures) {
    // mov rax, (the function); jmp rax
    void (*const init)(CProcs**) = [](CProcs** holder) {
        VINormalInitCProcsHelper(holder, 3);
        (*holder)->runProcs[2] = LoadedVI::Run;
    };
    const std::string block = Block("\x48\xB8" + Raw(init) + "\xFF\xE0", {"own"});
    MgErr err = -1;
    const auto code = CodeBlock::Create({reinterpret_cast<const uint8_t*>(block.data()), block.size()}, &err);
    ASSERT_EQ(0, err);
    // Making the table runs the code of the block, which jumps to the function above.
    const CProcsPtr procs = NewCProcs(*code);
    // The number of run procedures is stored in the table itself, as a pointer-sized value.
    EXPECT_EQ(reinterpret_cast<void*>(3), procs->operations[kRunProcCount]);
    EXPECT_EQ(LoadedVI::Run, (&procs->runProcs[0])[2]);
}

TEST_F(VIRunsThreadTest, WhatRunsIsReserved) {
    const Diagram waits = [](DSHeader* program, QE* element, int64_t state) -> int64_t {
        if (state > kDiagram) return kEndOfDiagram;
        LStrArrayHandle names = nullptr;
        int32_t count = 0;
        // The chain begins with the VI that asks and ends at the top. Running by itself the callee
        // gets one name, which is first and last; called by the other it gets two.
        EXPECT_EQ(0, GetCallChain(program, &names, &count, nullptr));
        EXPECT_EQ("Callee.vi", StrOf((*names)->elt[0]));
        EXPECT_EQ(count == 2 ? "Caller.vi" : "Callee.vi", StrOf((*names)->elt[count - 1]));
        LStrArraySetSize(&names, 0);
        // Returns without a call state that an abort would look for, so the test has to queue the
        // entry element by hand to let it go on.
        element->resumeState = state + 1;
        gDone++;
        return 0;
    };
    LoadedVI callee(waits, kInAndOut, {}, {}, "Callee.vi"), caller(Sums, kInAndOut, {&callee}, {}, "Caller.vi");
    callee.Init();
    caller.Init({&callee});
    // First the callee runs on its own. Its caller cannot reserve it then, so it has to show the
    // state of a VI that cannot run.
    ASSERT_EQ(0, callee.vi.Execution().Go());
    EXPECT_EQ(kErrNotInThisState, caller.vi.Execution().Go()) << "what it calls runs by itself";
    EXPECT_EQ(0u, caller.vi.GetExecState()) << "the user sees it";
    WaitFor(1);
    // Lets the waiting diagram go on and end, which makes the caller ready to run again.
    EnQRunQ(&callee->entryQE);
    WaitUntilIdle(callee);
    EXPECT_EQ(kVIIsIdle, caller.vi.GetExecState());
    ASSERT_EQ(0, caller.vi.Execution().Go());
    WaitFor(2);
    EXPECT_EQ(kErrNotInThisState, callee.vi.Execution().Go()) << "it is reserved";
    EXPECT_EQ(0, caller.vi.Execution().Abort());
    // The abort has been given, but the callee's element still waits and needs this push before
    // both can become idle.
    EnQRunQ(&callee->entryQE);
    WaitUntilIdle(caller);
    EXPECT_EQ(kVIIsIdle, callee.vi.GetExecState());
}

TEST_F(VIRunsThreadTest, ExtraSystemsHaveAThreadOfTheirOwn) {
    const int32_t system = StartNewExtraESystem(), other = StartNewExtraESystem();
    // The upper 16 bits mark the number as that of an extra system, and the lower 16 bits hold its
    // index.
    EXPECT_EQ(kExtraQueueTag, static_cast<uint32_t>(system) & 0xFFFF0000);
    EXPECT_NE(system, other);
    Program program({[](DSHeader*, QE*, int64_t) -> int64_t {
        gDone = Test_GetCurrentESystemIndex();
        return 0;
    }});
    EXPECT_EQ(0, EnqPrRunQ(system, &program->topQE));
    // The program stores the index of its system in gDone, so this waits for a value and not for a
    // count.
    WaitFor(system & 0xFFFF);
    EXPECT_EQ(0, StopExtraESystem(system));
    // A second stop finds no such system and returns 1, as does the number 5, which has no tag.
    EXPECT_EQ(1, StopExtraESystem(system));
    EXPECT_EQ(1, StopExtraESystem(5));
}

TEST_F(VIRunsThreadTest, ANodeSaysHowThePanelOpensForItsCall) {
    SetFrontPanelExec(nullptr);  // nor one of an engine that ran before
    LoadedVI callee([](DSHeader*, QE*, int64_t) -> int64_t { return kEndOfDiagram; }, {}, {}, {}, "Callee.vi");
    callee.Init();
    // A caller made by hand: only its owner and its call site are filled in.
    CallSite node = {};
    QE caller = {};
    caller.owner = callee.Get();
    caller.callSite = &node;
    IFrontPanelExec* const panels = GetFrontPanelExec();  // others in this process may have left them
    // Without panels PrepareCall only works out the options and goes on at once.
    SetFrontPanelExec(nullptr);
    constexpr uint32_t kAny = 1, kShows = 1u << 31, kClosesAfter = 1 << 22, kShowsIfClosed = 1 << 23;
    // Closing afterwards adds 2 to the 1 for showing, which gives 3, but means nothing without
    // showing and gives 0. Showing only if closed gives both bits and 0x40 on top.
    const std::pair<uint32_t, uint8_t> cases[] = {
        {kAny | kShows, 1}, {kAny | kShows | kClosesAfter, 3}, {kAny | kShowsIfClosed, 0x43}, {kAny | kClosesAfter, 0}};
    for (const auto& [flags, options] : cases) {
        node.flags = flags;
        callee->caller = &caller;
        callee->entryQE.stage = kCallOptions;
        EXPECT_EQ(kGoesOn, PrepareCall(callee.Get()));
        EXPECT_EQ(options, callee->callOptions) << flags;
        // The caller is a local variable, so the program must not keep its address.
        callee->caller = nullptr;
    }
    SetFrontPanelExec(panels);
}

}  // namespace
