/*
 * Runs small programs under the tracing code and compares what listeners were told with exact
 * texts. The fixture loads Top.vi, which calls Worker.vi twice, into a context that may be
 * debugged; a test enables tracing there, runs a program until it is idle, and Fetch turns the
 * collected records into lines. Fetching takes the records away, while VI names and callers of
 * chains stay in the fixture for later fetches. Other tests attach a counting tracer, the facility
 * of the system or the event log.
 */
#include "tracing/DesktopTrace.h"

#include <sched.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>
#include <map>
#include <sstream>

#include "Texts.h"
#include "context/Contexts.h"
#include "events/UserEvents.h"
#include "execsys/ExecObservers.h"
#include "execsys/RunningVIs.h"
#include "mgcore/Settings.h"
#include "mgcore/linux/tracing/TraceFiles.h"
#include "qxrt/EventLog.h"
#include "qxrt/Events.h"
#include "qxrt/Synchronization.h"
#include "qxrt/Tracing.h"
#include "sync/SyncObjects.h"
#include "tdcore/QXDataPtr.h"
#include "tracing/NativeTracer.h"
#include "tracing/TraceTool.h"
#include "tracing/TracingEnvoy.h"
#include "typedesc/TraceTypes.h"
#include "vi/VISet.h"

namespace {

// Writes a text, makes a queue and uses it, and fails.
int64_t Works(DSHeader* program, QE* element, int64_t) {
    // Of the 300 letters 255 arrive in the record, and Fetch prints that length instead of the
    // text.
    const LongText text(std::string(300, 'x')), name("jobs");
    const LStrHandle textHandle = text.Get(), nameHandle = name.Get();
    EXPECT_EQ(0, KWT_TraceUserString(nullptr, 7, &textHandle, 8));
    uint32_t queue = 0, number = 0;
    DSTM types;
    EXPECT_EQ(0, types.AddTD(GetInt32TDR(), 0, &number));
    // The queue takes one element, so the second lossy enqueue overflows and is told as 6.10
    // instead of 6.6. The last arguments 5, 6 and 0 come back as the last word of the records.
    EXPECT_EQ(0, QueueObtain(element, &nameHandle, &types, static_cast<int32_t>(number), 1, nullptr, &queue, 1, 5));
    int32_t value = 1;
    uint8_t overflowed;
    EXPECT_EQ(0, QueueLossyEnqueue(element, queue, &value, &overflowed, 6));
    EXPECT_EQ(0, QueueLossyEnqueue(element, queue, &value, &overflowed, 6));
    EXPECT_EQ(0, QueueRelease1(element, queue, 0, nullptr, &types, -1, nullptr, 0));
    ErrorCluster error = {};
    EXPECT_EQ(0, SetErrorIOClust(&error, 1, 5000, kSourceIsCStr, "Node", program, 9));
    // This is told as 36.1, and only once SetErrorIOKind1 has switched it on. The call after it,
    // without an error, leaves no record.
    EXPECT_EQ(0, SetErrorIOClust(&error, 0x10001, 5001, kSourceIsCStr, "Handled", program, 9));
    EXPECT_EQ(0, SetErrorIOClust(&error, 0, 0, 0, nullptr, nullptr, 0));
    return kEndOfDiagram;
}
int64_t CallsTwice(DSHeader* program, QE* element, int64_t state) {
    // The state tells how far the program is: at kDiagram and kDiagram + 1 it calls callee 0 and
    // is resumed one state later, at kDiagram + 2 it ends.
    return state < kDiagram + 2 ? Call(program, element, 0, state + 1) : int64_t{kEndOfDiagram};
}

class DesktopTraceThreadTest : public VIRunsThreadTest {
protected:
    DesktopTraceThreadTest() {
        // Works uses queues, so their service is held from before the VIs are loaded until they
        // are gone.
        EXPECT_EQ(0, GetQueuesAndNotifiersService()->Acquire());
        context = std::make_unique<TestContext>(uint32_t{kDebuggedWithoutRequest});
        worker = std::make_unique<LoadedVI>(Works, std::vector<Terminal>{}, std::vector<LoadedVI*>{}, VIFlags{},
                                            "Worker.vi", *context);
        top = std::make_unique<LoadedVI>(CallsTwice, std::vector<Terminal>{}, std::vector<LoadedVI*>{worker.get()},
                                         VIFlags{}, "Top.vi", *context);
        worker->Init();
        top->Init({worker.get()});
        for (LoadedVI* const one : {worker.get(), top.get()}) EXPECT_EQ(0, TestSetInsert(one->vi));
    }
    ~DesktopTraceThreadTest() override {
        for (LoadedVI* const one : {worker.get(), top.get()}) TestSetRemove(one->vi);
        // Top refers to worker and both to the context, hence this order. Some tests leave tracing
        // enabled, and the two checks below require that the end of the context switches it off.
        top.reset();
        worker.reset();
        context.reset();
        EXPECT_FALSE(IsTracing());
        EXPECT_FALSE(HasExecObservers());
        GetQueuesAndNotifiersService()->Release();
    }
    // What has been traced, a line for each record: its kind, the VI, and what the record says.
    std::string Fetch(const std::vector<uint32_t>& without = {38, 39, 40}) {
        QXLocalValue traces(GetTraceMasterClusterArrayTDR());
        EXPECT_EQ(0, KWT::GetTraces(static_cast<UHandle*>(traces.data)));
        std::string text;
        for (int32_t i = 0; i < traces.ArrayElementCount(); i++) {
            const QXDataPtr one = traces.Element(i);
            const QXDataPtr events = one.Element(1), legend = one.Element(2), chains = one.Element(3);
            for (int32_t k = 0; k < legend.ArrayElementCount(); k++)
                EXPECT_EQ(0, legend.Element(k).Element(1).Element(0).GetString(
                                 &names[legend.Element(k).Element(0).GetInt32()]));
            newChains = chains.ArrayElementCount();
            // A chain is told once, so its caller is kept for later fetches. A chain nobody told
            // reads as called by 0.
            for (int32_t k = 0; k < newChains; k++)
                callers[chains.Element(k).Element(0).GetInt32()] = chains.Element(k).Element(1).Element(1).GetInt32();
            for (int32_t k = 0; k < events.ArrayElementCount(); k++) {
                const QXDataPtr event = events.Element(k), other = event.Element(8);
                const auto kind = static_cast<uint32_t>(event.Element(1).GetInt32());
                if (std::find(without.begin(), without.end(), kind) != without.end()) continue;
                std::string words;
                EXPECT_EQ(0, event.Element(7).GetString(&words));
                if (words.size() > 20) words = std::to_string(words.size());
                const int32_t chain = event.Element(3).GetInt32();
                text += std::to_string(kind) + "." + std::to_string(event.Element(2).GetInt32()) + " " +
                        names[event.Element(4).GetInt32()] + " " + std::to_string(chain) + "<" +
                        std::to_string(callers[chain]);
                // Word 0 of the kinds 2 to 24 is a refnum, whose value an expected text can't
                // know, so their lines have two words instead of three.
                const int32_t first = kind >= 2 && kind <= 24 ? 1 : 0;  // no refnums
                for (int32_t word = first; word < 3; word++)
                    text += " " + std::to_string(other.Element(word).GetInt32());
                text += " " + words + "\n";
            }
        }
        return text;
    }
    std::unique_ptr<TestContext> context;
    std::unique_ptr<LoadedVI> worker, top;
    std::map<int32_t, std::string> names;
    std::map<int32_t, int32_t> callers;
    int64_t newChains = 0;
};

// What one run of Works leaves. The first line reads: kind 1, subkind 0, in Worker.vi, on chain 2
// that was called from chain 1, with the words 7, 8 and 0 and a text of 255 letters.
const char* const kWork =
    "1.0 Worker.vi 2<1 7 8 0 255\n"
    "2.1 Worker.vi 2<1 3 5 jobs\n"
    "6.6 Worker.vi 2<1 3 6 jobs\n"
    "6.10 Worker.vi 2<1 3 6 jobs\n"
    "3.5 Worker.vi 2<1 3 0 jobs\n"
    "36.0 Worker.vi 2<1 5000 9 1 24\n";

std::string CallOfWorker(const std::string& call) {
    // A record of kind 27 stands before the run and again after it, so the same line opens and
    // closes the call.
    return call + kWork + "28.0 Worker.vi 2<1 0 1 0 \n" + call;
}

TEST_F(DesktopTraceThreadTest, AToolGetsWhatProgramsDid) {
    // At 0 the records 31 and 29, for starts and stops of clumps, don't come, and the expected
    // text has none. The end of the test sets it to 1 again, as the next test needs them.
    SetSetting("UseQXTracingEnvoyToGenerateKWOTEvent", 0);
    RunUntilIdle(*top);
    ASSERT_EQ(0, KWT::Enable(*context));
    EXPECT_EQ("", Fetch()) << "that was before";
    RunUntilIdle(*top);
    const std::string calls = CallOfWorker("27.0 Worker.vi 2<1 3 1 0 \n");
    EXPECT_EQ("25.0 Top.vi 1<0 0 0 0 \n27.0 Top.vi 1<0 3 0 0 \n" + calls + calls +
                  "28.0 Top.vi 1<0 0 0 0 \n27.0 Top.vi 1<0 3 0 0 \n26.0 Top.vi 1<0 0 0 0 \n",
              Fetch());
    // One is the chain of Top, the other that of Worker under Top. The second call uses the same
    // chain as the first.
    EXPECT_EQ(2, newChains);
    EXPECT_EQ("", Fetch());
    EXPECT_EQ(0, newChains) << "each chain is told once";

    bool before = true;
    EXPECT_EQ(0, KWT::SetErrorIOKind1(*context, true, &before));
    EXPECT_FALSE(before);
    RunUntilIdle(*top);
    // "Handled" has three letters more than "Node", hence 27 where kWork has 24. The line breaks
    // at both ends make it match a whole line.
    EXPECT_NE(std::string::npos, Fetch().find("\n36.1 Worker.vi 2<1 5001 9 1 27\n"));

    KWT::Disable(*context);
    RunUntilIdle(*top);
    EXPECT_EQ("", Fetch());
    KWT::TraceOptions options = {0, 0, 0, 0, 0, 0, 0, 0, 0, 0};
    // Only user strings are asked for, so each of the two calls of Worker leaves one line and
    // nothing else.
    options.userStrings = 1;
    ASSERT_EQ(0, KWT::Enable(*context, options));
    EXPECT_EQ(0, KWT::Enable(*context)) << "and nothing changes";
    RunUntilIdle(*top);
    // A name left from the first tracing would satisfy the check on number 2 below.
    names.clear();
    EXPECT_EQ("1.0 Worker.vi 2<1 7 8 0 255\n1.0 Worker.vi 2<1 7 8 0 255\n", Fetch());
    EXPECT_EQ(1u, names.count(2)) << "numbers begin anew";
    EXPECT_EQ(nullptr, KWT::FindContext("no/such"));
    EXPECT_EQ(QXContext::Find(*context), KWT::FindContext("This machine/" + (*context)->GetName()));
    SetSetting("UseQXTracingEnvoyToGenerateKWOTEvent", 1);
}

TEST_F(DesktopTraceThreadTest, ItAlsoTellsWhenTheirPartsRun) {
    ASSERT_EQ(0, KWT::Enable(*context));
    RunUntilIdle(*top);
    // Top does not stay running while Worker does: it starts, stops at its call, and starts again
    // when Worker has returned.
    const std::string starts = "31.0 Top.vi 1<0 3 0 0 \n", stops = "29.0 Top.vi 1<0 3 0 0 \n",
                      call = "27.0 Worker.vi 2<1 3 1 0 \n",
                      calls = starts + stops + call + "31.0 Worker.vi 2<1 3 0 0 \n" + kWork +
                              "28.0 Worker.vi 2<1 0 1 0 \n29.0 Worker.vi 2<1 3 0 0 \n" + call;
    const std::string last = "26.0 Top.vi 1<0 0 0 0 \n29.0 Top.vi 1<0 1 0 0 \n";  // it is idle just before
    std::string told = Fetch();
    // Each fetch removes what it returns, so the pieces are joined until the last record has come,
    // for at most 5000 rounds of a millisecond or more.
    for (int i = 0; i < 5000 && !told.ends_with(last); i++) {
        usleep(1000);
        told += Fetch();
    }
    // Top starts three times for its diagram, twice to make a call and once to find that it has
    // ended. The 31 and 29 with the word 1 frame its beginning and its end.
    EXPECT_EQ("31.0 Top.vi 1<0 1 0 0 \n25.0 Top.vi 1<0 0 0 0 \n29.0 Top.vi 1<0 1 0 0 \n27.0 Top.vi 1<0 3 0 0 \n" +
                  calls + calls + starts + "28.0 Top.vi 1<0 0 0 0 \n" + stops +
                  "27.0 Top.vi 1<0 3 0 0 \n31.0 Top.vi 1<0 1 0 0 \n" + last,
              told);
}

TEST_F(DesktopTraceThreadTest, OnlyWhoMayBeDebuggedIsTraced) {
    const TestContext closed;
    EXPECT_EQ(53, KWT::Enable(closed));
    EXPECT_FALSE(IsTracing());
    bool before;
    EXPECT_EQ(1, KWT::SetErrorIOKind1(closed, true, &before));
    EXPECT_EQ(1, KWT::SetVILibFilter(closed, true));
    const LStrHandle none = nullptr;
    EXPECT_EQ(0, KWT_TraceUserString(nullptr, 0, &none, 0)) << "nobody traces";
    ASSERT_EQ(0, KWT::Enable(*context));
    EXPECT_EQ(42, KWT_TraceUserString(nullptr, 0, &none, 0)) << "no program runs here";
}

// It posts an event of its own, and leaves it open.
int64_t UsesEvents(DSHeader* program, QE*, int64_t) {
    uint32_t number = 0;
    DSTM types;
    EXPECT_EQ(0, types.AddTD(GetInt32TDR(), 0, &number));
    // Nothing destroys this event, which is what record 37 tells in the test below.
    const uint32_t event = UserEventCreate(program, &types, number, 1);
    int32_t value = 5;
    EXPECT_EQ(0, UserEventPost(program, event, &types, number, &value, 1, 2));
    return kEndOfDiagram;
}

TEST_F(DesktopTraceThreadTest, EventsAndWhatProgramsLeaveOpenAreTold) {
    // The service is held around the inner block, so the VI with its open event is gone before the
    // release.
    EXPECT_EQ(0, GetEventService()->Acquire());
    {
        LoadedVI program(UsesEvents, {}, {}, {}, "Events.vi", *context);
        program.Init();
        ASSERT_EQ(0, TestSetInsert(program.vi));
        ASSERT_EQ(0, KWT::Enable(*context));
        RunUntilIdle(program);
        std::string kinds, line;
        // The last 29 may come only after the program is idle, so starts and stops are left out
        // here.
        for (std::istringstream lines(Fetch({29, 31, 38, 39, 40})); std::getline(lines, line);)
            kinds += line.substr(0, line.find('.')) + ' ';
        // 41 and 44 come from creating and posting the event. 37 follows 26, so what is left open
        // is told when the run has ended.
        EXPECT_EQ("25 27 41 44 28 27 26 37 ", kinds);
        TestSetRemove(program.vi);
    }
    GetEventService()->Release();
}

// Uses a queue with this refnum.
constexpr uint32_t kQueue = 77;
int64_t Enqueues(DSHeader*, QE* element, int64_t) {
    // No queue is made. The record is raised directly, so its name can come only from
    // KWT::SetString.
    RaiseTraceEvent(KWT::TraceQueueNotifier, &QXTracer::TraceQueueNotifier, element, 4u, kQueue, 1u, 6u, nullptr);
    return kEndOfDiagram;
}
TEST_F(DesktopTraceThreadTest, NamesOfQueuesGoAfterThem) {
    LoadedVI program(Enqueues, {}, {}, {}, "Queue.vi", *context);
    program.Init();
    ASSERT_EQ(0, TestSetInsert(program.vi));
    ASSERT_EQ(0, KWT::Enable(*context));
    const LongText name("jobs");
    const auto isNamed = [&] {
        RunUntilIdle(program);
        return Fetch().find(" jobs\n") != std::string::npos;
    };
    KWT::SetString(*context, name.Get(), kQueue);
    EXPECT_TRUE(isNamed());
    // A removal takes effect late: the next two fetches still show the name, the third doesn't.
    KWT::SetString(*context, nullptr, kQueue);
    EXPECT_TRUE(isNamed()) << "its last records";
    EXPECT_TRUE(isNamed()) << "and those of who waited for it";
    EXPECT_FALSE(isNamed());
    // One fetch passes after the removal, then the number is named again. Four fetches are more
    // than the two an old name survives, so the pending removal must not take the new name with
    // it.
    KWT::SetString(*context, name.Get(), kQueue);
    KWT::SetString(*context, nullptr, kQueue);
    Fetch();
    KWT::SetString(*context, name.Get(), kQueue);  // another one got the number
    for (int32_t i = 0; i < 4; i++) EXPECT_TRUE(isNamed());
    TestSetRemove(program.vi);
}

// Programs come, run and go while the tool switches tracing on and off, and fetches.
TEST_F(DesktopTraceThreadTest, ProgramsComeAndGoMeanwhile) {
    // Tracing changes while a program is under way: round 0 switches it on, round 1 fetches and
    // switches it off, round 2 runs without it, and so on in threes.
    for (int32_t i = 0; i < 60; i++) {
        auto one = std::make_unique<LoadedVI>(CallsTwice, std::vector<Terminal>{}, std::vector<LoadedVI*>{worker.get()},
                                              VIFlags{}, "Short.vi", *context);
        one->Init({worker.get()});
        ASSERT_EQ(0, TestSetInsert(one->vi));
        ASSERT_EQ(0, one->vi.Execution().Go());
        if (i % 3 == 0) {
            EXPECT_EQ(0, KWT::Enable(*context));
        } else if (i % 3 == 1) {
            Fetch();
            KWT::Disable(*context);
        }
        WaitUntilIdle(*one);
        // Worker outlives this VI and would keep it in its list of callers.
        worker->vi.Settings().callers.Remove(&one->vi);
        TestSetRemove(one->vi);
    }
}

// The callee publishes the context of its thread here and spins until gMayEnd, so the test can act
// in the middle of the run.
std::atomic<EContext*> gRunsOn;
std::atomic<bool> gMayEnd;
int64_t WaitsForTheTest(DSHeader*, QE* element, int64_t) {
    gRunsOn = element->context;
    while (!gMayEnd) sched_yield();
    return kEndOfDiagram;
}

// Or it would be asked for its VI when that has gone.
TEST_F(DesktopTraceThreadTest, AThreadRemembersNoProgramOfARunThatBeganUntraced) {
    gRunsOn = nullptr;
    gMayEnd = false;
    LoadedVI callee(WaitsForTheTest, {}, {}, {}, "Callee.vi", *context);
    LoadedVI caller(
        [](DSHeader* program, QE* element, int64_t state) {
            return state == kDiagram ? Call(program, element, 0, state + 1) : int64_t{kEndOfDiagram};
        },
        {}, {&callee}, {}, "Caller.vi", *context);
    callee.Init();
    caller.Init({&callee});
    ASSERT_EQ(0, caller.vi.Execution().Go());
    while (!gRunsOn) RunLoopOnce();
    // Tracing begins between the call and the return: the start of the callee went unobserved, its
    // end does not.
    EXPECT_EQ(0, KWT::Enable(*context));
    gMayEnd = true;
    WaitUntilIdle(caller);
    KWT::Disable(*context);
    EXPECT_EQ(nullptr, gRunsOn.load()->observedProgram);
}

// A tracer that counts what it hears.
class Counter final : public QXTracer {
public:
    Counter() : QXTracer("Counter") {}
    // They are atomic because programs report from their own threads. running goes up when a clump
    // starts and down when it stops or calls another VI, so it must be 0 again when all is idle.
    std::atomic<int32_t> running{0}, starts{0}, calls{0}, queues{0}, memory{0};

private:
    void TraceQEStart(EContext*, QE*) override {
        running++;
        starts++;
    }
    void TraceQEStop(EContext*, QE*) override { running--; }
    void TraceSubVICall(EContext*, QE*, QE*, uint32_t) override {
        running--;
        calls++;
    }
    // A return counts as a start only if its last argument isn't null. That parameter hides the
    // counter of the same name.
    void TraceSubVIReturn(EContext*, QE*, uint32_t, QE* starts) override { running += starts != nullptr; }
    void TraceQueueNotifier(QE*, uint32_t, uint32_t, uint32_t, uint32_t, const uint32_t*) override { queues++; }
    void TraceMemory(DSHeader*, uint32_t, MgErr, size_t, size_t) override {
        memory++;
        // If this were told too, the callback would call itself without end.
        DSDisposeHandle(DSNewHandle(10));  // not told again
    }
};

TEST_F(DesktopTraceThreadTest, TracersHearOfEventsWhileTheyAreEnabled) {
    // It is never deleted, so a thread that still reports finds it alive.
    static Counter& counter = *new Counter;
    QXTracingEnvoy& envoy = QXTracingEnvoy::Instance();
    RunUntilIdle(*top);
    EXPECT_EQ(0, counter.starts) << "new ones are not enabled";
    envoy.Enable(&counter);
    // Enabling twice counts as once: a single Disable below leaves no observers.
    envoy.Enable(&counter);
    RunUntilIdle(*top);
    EXPECT_EQ(3, counter.calls);
    // Works uses its queue four times, for obtain, two enqueues and release, and it runs twice.
    EXPECT_EQ(8, counter.queues);
    EXPECT_LT(0, counter.memory);
    // Its thread may still be on the way out of the idle program.
    for (const uint32_t start = MilliSecs(); counter.running && MilliSecs() - start < 5000;) ThSleep(1);
    EXPECT_EQ(0, counter.running) << "each start has its end";
    envoy.Disable(&counter);
    EXPECT_FALSE(HasExecObservers());
    const int32_t starts = counter.starts;
    RunUntilIdle(*top);
    EXPECT_EQ(starts, counter.starts);
    envoy.Disable(&counter);
}

TEST_F(DesktopTraceThreadTest, TheFacilityOfTheSystemIsConfiguredByText) {
    QXNativeEventTracer& tracer = QXNativeEventTracer::Instance();
    const TestContext closed;
    EXPECT_EQ(53, tracer.ConfigureFromJSON(closed, "{}"));
    // The cases build on each other in this order. The second text is refused because of its
    // MemoryEvents, and then its VIEvents must not be applied either, so the category stays on
    // from the first.
    const struct {
        const char* text;
        MgErr expected;
        bool isOn;
    } kCases[] = {
        {R"({"VIEvents": true, "EditorEvents": true, "MemoryEvents": false})", 0, true},
        {R"({"VIEvents": false, "MemoryEvents": 1})", -375003, true},
        {"[]", -375001, true},
        {"", -375003, true},
        {R"({"VIEvents": false})", 0, false},
    };
    for (const auto& [text, expected, isOn] : kCases) {
        EXPECT_EQ(expected, tracer.ConfigureFromJSON(*context, text)) << text;
        EXPECT_EQ(isOn, tracer.IsCategoryEnabled(TraceCategory::kVIs, *context)) << text;
    }
    // The first text switched the editor on. The last one doesn't name it, which switches it off.
    EXPECT_FALSE(tracer.IsCategoryEnabled(TraceCategory::kEditor, *context));
    tracer.SetTraceAll(true);
    EXPECT_TRUE(tracer.IsCategoryEnabled(TraceCategory::kEditor, 0));
    // The tracer is one for the whole process, so the setting would reach later tests.
    tracer.SetTraceAll(false);
}

// With the event log: it is one listener more.
TEST_F(DesktopTraceThreadTest, TheEventLogAndTracedContextsDontDisturbEachOther) {
    TraceToolConfigure(1, 0, nullptr);
    // Number 1 is what a VI has without the log, as a check below shows. The two loaded ones get 2
    // and 3 in either order, so the greater less 1 is 2.
    EXPECT_EQ(2u, std::max(top->Get()->traceId.load(), worker->Get()->traceId.load()) - 1);
    ASSERT_EQ(0, KWT::Enable(*context));
    TraceToolEnableLogging(1);
    RunUntilIdle(*top);
    TraceToolEnableLogging(0);
    // No stop follows this start, yet the count of running clumps must be 0 once the log is
    // configured anew.
    TraceToolClumpStart(&top->Get()->entryQE);  // and it stops when nobody listens
    TraceToolConfigure(0, 0, nullptr);
    EXPECT_TRUE(HasExecObservers());
    RunUntilIdle(*top);
    EXPECT_NE("", Fetch());
    KWT::Disable(*context);
    EXPECT_FALSE(HasExecObservers());
    EXPECT_EQ(1u, top->Get()->traceId);
    TraceToolConfigure(1, 0, nullptr);
    EXPECT_EQ(0u, top->Get()->runningClumps) << "its next start is the first one";
    TraceToolConfigure(0, 0, nullptr);
}

TEST_F(DesktopTraceThreadTest, TheEventLogEndsWithTheListOfThreads) {
    const std::filesystem::path marker = folder / "sys/kernel/debug/tracing/trace_zd_vrq_marker";
    // The log goes to a file under the test's own folder instead of the tracing directory of the
    // kernel.
    std::filesystem::create_directories(marker.parent_path());
    std::ofstream(marker).close();
    LinuxTracing::SetTraceRoot(folder.Path().c_str());
    app.realTime = true;
    EventLoggingInit(0);
    TraceToolConfigure(1, 1, nullptr);
    TraceToolEnableLogging(1);
    TraceToolEnableLogging(0);
    TraceToolConfigure(0, 0, nullptr);
    EventLoggingShutdown();
    app.realTime = false;
    LinuxTracing::SetTraceRoot("");
    const std::string log = folder.Read("sys/kernel/debug/tracing/trace_zd_vrq_marker");
    // The length 8 is given because the text holds zero bytes, and a plain C string would end at
    // the first.
    EXPECT_TRUE(log.ends_with(std::string("\x14\0\0\0\4\0\0\0", 8))) << "behind it only the end of logging";
}

}  // namespace
