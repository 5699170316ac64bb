/*
 * Checks the figures of the VI profiler by running programs with a known number of calls and
 * reading the snapshot back field by field. Profiling is switched on for a context, programs run
 * until they are idle, and the snapshot is taken before it is switched off, as there is none
 * without profiling. One test looks at times, for calls by name and by reference; the other counts
 * calls while two callers compete for the same VIs.
 */
#include "tracing/VIProfiler.h"

#include <ctime>
#include <map>

#include "context/Contexts.h"
#include "execsys/ExecObservers.h"
#include "execsys/RunningVIs.h"
#include "mgcore/BinData.h"
#include "vi/VISet.h"

namespace {

double Now() {
    timespec now;
    clock_gettime(CLOCK_MONOTONIC, &now);
    return now.tv_sec + now.tv_nsec * 1e-9;
}
int64_t Works(DSHeader*, QE*, int64_t) {
    // It spins instead of sleeping and gives each call a known least time of 3 ms, from which the
    // tests derive their lower bounds.
    const double start = Now();
    while (Now() - start < 0.003);
    return kEndOfDiagram;
}
int64_t CallsTwice(DSHeader* program, QE* element, int64_t state) {
    return state < kDiagram + 2 ? Call(program, element, 0, state + 1) : int64_t{kEndOfDiagram};
}

struct Figures {
    double seconds[kProfileSlots];
    uint32_t bytes = 0;
    int32_t count = 0;
    double average = 0;
};
Figures ReadFigures(BinDataReader& in, bool withMemory) {
    Figures its;
    for (double& one : its.seconds) one = in.ReadFloat64();
    // With memory there are six numbers between the times and the count. The first is kept, the
    // other five are read only to get past them.
    if (withMemory) its.bytes = in.Read<uint32_t>();
    for (int i = 1; i < 6 && withMemory; i++) in.Read<uint32_t>();
    its.count = in.Read<int32_t>();
    its.average = in.ReadFloat64();
    return its;
}
std::string ReadNames(BinDataReader& in) {
    std::string name(in.Read<uint32_t>(), ' '), shown;
    in.ReadBytes(name.data(), name.size());
    // The second name is read only to move on to the next field.
    in.ReadPStrString(shown, 1);
    return name;
}

class VIProfilerThreadTest : public VIRunsThreadTest {
protected:
    void TellsWhereTheTimeGoes(bool byReference);
};
TEST_F(VIProfilerThreadTest, TellsWhereTheTimeGoes) {
    TellsWhereTheTimeGoes(false);
}
TEST_F(VIProfilerThreadTest, CallsThroughReferencesCountForTheirNodes) {
    TellsWhereTheTimeGoes(true);
}
void VIProfilerThreadTest::TellsWhereTheTimeGoes(bool byReference) {
    const TestContext context;
    LoadedVI worker(Works, {}, {}, {}, "Worker.vi", context);
    LoadedVI top(CallsTwice, {}, {&worker}, {}, "Top.vi", context);
    worker.Init();
    top.Init({&worker});
    // Without this entry the profiler can't assign the calls to a callee known by name. They are
    // then listed under the calling node, as "Call By Ref.#1".
    if (byReference) top.vi.Settings().callees.Remove(&worker.vi);
    for (const LoadedVI* const one : {&worker, &top}) EXPECT_EQ(0, TestSetInsert(const_cast<LoadedVI*>(one)->vi));
    std::vector<uint8_t> snapshot;
    EXPECT_EQ(1, GatherSnapshotData(context, &snapshot)) << "it is off";
    for (const bool withMemory : {false, true}) {
        const double start = Now();
        ASSERT_EQ(0, SetProfilingState(context, true, withMemory));
        RunUntilIdle(top);
        {
            // The time between the construction and the end of this object is kept for the VI and
            // counted with its next call, so the block must close before the second run of Top.
            const ProfilePanelTime draws(&top.vi, kDrawingPanel);
            Works(nullptr, nullptr, 0);
        }
        RunUntilIdle(top);
        // The snapshot comes before the late panel time, which must be forgotten when the second
        // round switches profiling on again.
        ASSERT_EQ(0, GatherSnapshotData(context, &snapshot));
        { const ProfilePanelTime isLate(&top.vi, kHandlingMouse); }  // no call follows in this profile
        EXPECT_EQ(0, SetProfilingState(context, false, false));
        EXPECT_FALSE(HasExecObservers());

        MemInputBuf buffer(snapshot.data(), snapshot.size());
        BinDataReader in(&buffer, GetSwappingEndianizer());
        EXPECT_EQ(0u, in.Read<uint32_t>());
        in.Read<uint32_t>();
        EXPECT_EQ(withMemory, in.ReadUInt8());
        // Two VIs follow. Each has its kind, names and figures, then the number of its callees and
        // an entry for each of them.
        ASSERT_EQ(2, in.Read<int32_t>());
        EXPECT_EQ(kStandardVI, in.Read<int16_t>());
        EXPECT_EQ("Worker.vi", ReadNames(in));
        const Figures work = ReadFigures(in, withMemory);
        // Top ran twice and called Worker twice each time, which makes four calls of at least 3
        // ms, or 12 ms in all.
        EXPECT_EQ(4, work.count);
        EXPECT_GE(work.seconds[kOwnTime], 4 * 0.003);
        EXPECT_GE(work.seconds[kShortestCall], 0.003);
        EXPECT_EQ(0, work.seconds[kCalledTime]);
        EXPECT_DOUBLE_EQ(work.seconds[kOwnTime] / 4, work.average);
        EXPECT_EQ(withMemory, work.bytes != 0);
        EXPECT_EQ(0, in.Read<int32_t>());
        EXPECT_EQ(kStandardVI, in.Read<int16_t>());
        EXPECT_EQ("Top.vi", ReadNames(in));
        const Figures all = ReadFigures(in, withMemory);
        EXPECT_EQ(2, all.count);
        // The whole time of the callee is the called time of its only caller, taken from the same
        // measurement and therefore equal.
        EXPECT_DOUBLE_EQ(work.seconds[kWholeTime], all.seconds[kCalledTime]);
        EXPECT_GE(all.seconds[kDrawingPanel], 0.003);
        EXPECT_EQ(0, all.seconds[kHandlingMouse]) << "that was before";
        // Drawing counts as time of Top's own, not as a call.
        EXPECT_GE(all.seconds[kOwnTime], all.seconds[kDrawingPanel]);
        // Only the time that really passed can serve as an upper bound, since a busy machine may
        // stretch each step.
        EXPECT_LT(all.seconds[kWholeTime], Now() - start) << "no time counts twice";
        ASSERT_EQ(1, in.Read<int32_t>());
        EXPECT_EQ(byReference, in.Read<int16_t>());
        EXPECT_EQ(4, ReadFigures(in, withMemory).count);
        EXPECT_EQ(byReference ? "Call By Ref.#1" : "Worker.vi", ReadNames(in));
        EXPECT_EQ(byReference, in.Read<int32_t>());
        // Nothing is left over, so the layout read here is the whole snapshot.
        EXPECT_EQ(0u, buffer.BytesLeft());
        EXPECT_EQ(0, in.Status());
    }
    for (LoadedVI* const one : {&worker, &top}) TestSetRemove(one->vi);
}

constexpr int32_t kCalls = 400;  // of each callee
int64_t CallsBoth(DSHeader* program, QE* element, int64_t state) {
    // Even calls go to callee 0 and odd ones to callee 1: 0 is Worker, 1 is Shared, 799 is Shared
    // again, and at 800 the program ends with 400 calls of each.
    const int64_t made = state - kDiagram;
    return made < 2 * kCalls ? Call(program, element, uint32_t(made % 2), state + 1) : int64_t{kEndOfDiagram};
}
int64_t CallsOnce(DSHeader* program, QE* element, int64_t state) {
    return state == kDiagram ? Call(program, element, 0, state + 1) : int64_t{kEndOfDiagram};
}
int64_t DoesNothing(DSHeader*, QE*, int64_t) {
    return kEndOfDiagram;
}

// Two programs always want the same VI. One of them also calls it through a VI with shared clones.
TEST_F(VIProfilerThreadTest, CallersThatWaitAndSharedClonesKeepTheirCalls) {
    const TestContext context;
    LoadedVI worker(DoesNothing, {}, {}, {}, "Worker.vi", context);
    LoadedVI shared(CallsOnce, {}, {&worker}, viCallsRunInClones | viUsesClonePool, "Shared.vi", context);
    LoadedVI one(CallsBoth, {}, {&worker, &shared}, {}, "One.vi", context);
    LoadedVI other(CallsBoth, {}, {&worker, &shared}, {}, "Other.vi", context);
    // In another execution system this program can run at the same time as One.vi, so that they
    // meet at Worker.
    other.vi.Settings().execSystem = 2;
    worker.Init();
    shared.Init({&worker});
    for (LoadedVI* const top : {&one, &other}) top->Init({&worker, &shared});
    for (LoadedVI* const each : {&worker, &shared, &one, &other}) EXPECT_EQ(0, TestSetInsert(each->vi));
    ASSERT_EQ(0, SetProfilingState(context, true, false));
    // Both are started before either is waited for, or they would run one after the other.
    for (LoadedVI* const top : {&one, &other}) ASSERT_EQ(0, top->vi.Execution().Go());
    for (LoadedVI* const top : {&one, &other}) WaitUntilIdle(*top);
    std::vector<uint8_t> snapshot;
    ASSERT_EQ(0, GatherSnapshotData(context, &snapshot));
    EXPECT_EQ(0, SetProfilingState(context, false, false));

    MemInputBuf buffer(snapshot.data(), snapshot.size());
    BinDataReader in(&buffer, GetSwappingEndianizer());
    // These are the two leading 32-bit numbers, skipped in one read.
    in.Read<uint64_t>();
    in.ReadUInt8();
    std::map<std::string, int32_t> calls;
    // The status is checked as well, so a damaged count ends the loop with the data.
    for (int32_t vis = in.Read<int32_t>(); vis > 0 && !in.Status(); vis--) {
        in.Read<int16_t>();
        const std::string name = ReadNames(in);
        calls[name] = ReadFigures(in, false).count;
        for (int32_t callees = in.Read<int32_t>(); callees > 0 && !in.Status(); callees--) {
            in.Read<int16_t>();
            // In the entry of a callee the figures come before the names, the other way round than
            // for a VI, so the count is read first.
            const int32_t count = ReadFigures(in, false).count;
            calls[name + " calls " + ReadNames(in)] = count;
            in.Read<int32_t>();
        }
    }
    // Worker has 1600 calls: 400 from each of the two programs and 800 through Shared, which
    // itself was called 400 times by each. The calls of all clones stand under the one name
    // Shared.vi. Comparing whole maps also finds an entry too many.
    const std::map<std::string, int32_t> expected = {{"Worker.vi", 4 * kCalls},
                                                     {"Shared.vi", 2 * kCalls},
                                                     {"Shared.vi calls Worker.vi", 2 * kCalls},
                                                     {"One.vi", 1},
                                                     {"One.vi calls Worker.vi", kCalls},
                                                     {"One.vi calls Shared.vi", kCalls},
                                                     {"Other.vi", 1},
                                                     {"Other.vi calls Worker.vi", kCalls},
                                                     {"Other.vi calls Shared.vi", kCalls}};
    EXPECT_EQ(expected, calls);
    for (LoadedVI* const each : {&worker, &shared, &one, &other}) TestSetRemove(each->vi);
}

}  // namespace
