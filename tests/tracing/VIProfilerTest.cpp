#include "tracing/VIProfiler.h"

#include <ctime>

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
    if (withMemory) its.bytes = in.Read<uint32_t>();
    for (int i = 1; i < 6 && withMemory; i++) in.Read<uint32_t>();
    its.count = in.Read<int32_t>();
    its.average = in.ReadFloat64();
    return its;
}
std::string ReadNames(BinDataReader& in) {
    std::string name(in.Read<uint32_t>(), ' '), shown;
    in.ReadBytes(name.data(), name.size());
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
    if (byReference) top.vi.Settings().callees.Remove(&worker.vi);
    for (const LoadedVI* const one : {&worker, &top}) EXPECT_EQ(0, TestSetInsert(const_cast<LoadedVI*>(one)->vi));
    std::vector<uint8_t> snapshot;
    EXPECT_EQ(1, GatherSnapshotData(context, &snapshot)) << "it is off";
    for (const bool withMemory : {false, true}) {
        const double start = Now();
        ASSERT_EQ(0, SetProfilingState(context, true, withMemory));
        RunUntilIdle(top);
        {
            const ProfilePanelTime draws(&top.vi, kDrawingPanel);
            Works(nullptr, nullptr, 0);
        }
        RunUntilIdle(top);
        ASSERT_EQ(0, GatherSnapshotData(context, &snapshot));
        EXPECT_EQ(0, SetProfilingState(context, false, false));
        EXPECT_FALSE(HasExecObservers());

        MemInputBuf buffer(snapshot.data(), snapshot.size());
        BinDataReader in(&buffer, GetSwappingEndianizer());
        EXPECT_EQ(0u, in.Read<uint32_t>());
        in.Read<uint32_t>();
        EXPECT_EQ(withMemory, in.ReadUInt8());
        ASSERT_EQ(2, in.Read<int32_t>());
        EXPECT_EQ(kStandardVI, in.Read<int16_t>());
        EXPECT_EQ("Worker.vi", ReadNames(in));
        const Figures work = ReadFigures(in, withMemory);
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
        EXPECT_DOUBLE_EQ(work.seconds[kWholeTime], all.seconds[kCalledTime]);
        EXPECT_GE(all.seconds[kDrawingPanel], 0.003);
        EXPECT_GE(all.seconds[kOwnTime], all.seconds[kDrawingPanel]);
        EXPECT_LT(all.seconds[kWholeTime], Now() - start) << "no time counts twice";
        ASSERT_EQ(1, in.Read<int32_t>());
        EXPECT_EQ(byReference, in.Read<int16_t>());
        EXPECT_EQ(4, ReadFigures(in, withMemory).count);
        EXPECT_EQ(byReference ? "Call By Ref.#1" : "Worker.vi", ReadNames(in));
        EXPECT_EQ(byReference, in.Read<int32_t>());
        EXPECT_EQ(0u, buffer.BytesLeft());
        EXPECT_EQ(0, in.Status());
    }
    for (LoadedVI* const one : {&worker, &top}) TestSetRemove(one->vi);
}

}  // namespace
