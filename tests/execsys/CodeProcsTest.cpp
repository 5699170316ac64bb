#include "execsys/CodeProcs.h"

#include "Programs.h"
#include "execsys/DataSpace.h"
#include "execsys/EContext.h"
#include "mgcore/HardWaitBehavior.h"
#include "tdcore/QualifiedName.h"
#include "tdcore/SharedTDs.h"
#include "tdcore/TDBlock.h"
#include "typedesc/DSTM.h"
#include "vi/VIKinds.h"
#include "vi/VISettings.h"

namespace {

// A program with two clumps, as it is when it has been loaded.
class CodeProcsThreadTest : public ExecSystemThreadTest {
protected:
    CodeProcsThreadTest() : vi(LinkIdentity::Intern(QualifiedName::Empty(), 0, nullptr)) {
        for (const TDImpPtr& type :
             {GetVoidTDR(), MakeAlignedBlockTD(204, 8), MakeAlignedBlockTD(2 * kClumpSize, 64)}) {
            uint32_t index = 0;
            EXPECT_EQ(0, types.AddTD(type, 0, &index));
        }
        code.operations[kInitCode] = reinterpret_cast<void*>(NormalVIInitProc);
        MgErr err = -1;
        space = DataSpace::Create(&err, &vi, &types, &code);
        EXPECT_EQ(0, err);
        info = GetDSCodeInfo(space->Header());
        info[9] = 2;
        info[11] = 2;
    }
    StandardVI vi;
    DSTM types;
    CProcs code{};
    std::unique_ptr<DataSpace> space;
    uint32_t* info = nullptr;
};

TEST_F(CodeProcsThreadTest, ALoadedProgramRunsItsClumps) {
    Start();
    vi.Settings().priority = 3;
    vi.Settings().execSystem = 2;
    DSHeader* const program = space->Header();
    ASSERT_EQ(0, DSSetUpRunQueue(program));
    EXPECT_EQ(RunQIndexFor(3, 2), program->dsExecSystemIndex);
    EXPECT_EQ(types.Offset(2), info[10]);
    EXPECT_EQ(3, program->runCategory);
    EXPECT_FALSE(FlagAnxiousDeallocVarProc(program));
    EXPECT_EQ(1, program->panelRequests);
    code.runProcs[0] = [](DSHeader* owner, QE* element, int64_t) -> int64_t {
        if (element->index == kTopQE)
            for (uint32_t i = 0; i < owner->nClumps; i++)
                CondSchedClmp(QEFromIdx(owner, kFirstClumpQE + i), -1, 1, 0, element);
        gDone++;
        return 0;
    };
    ASSERT_EQ(0, StartThreadsFor(3, 2));
    for (uint32_t i : {kTopQE, kFirstClumpQE, kFirstClumpQE + 1}) QEFromIdx(program, i)->resumeState = 1;
    StartTopLevelElement(program, 3, true);
    WaitFor(3);
    FinishExec();
    NormalVIDisposeProc(program);
}

// The thread that tells of a run's end may be stopped before it is out of the program's code.
TEST_F(CodeProcsThreadTest, AProgramStaysUntilItsCodeHasReturned) {
    Start();
    vi.Settings().execSystem = 1;
    ASSERT_EQ(0, DSSetUpRunQueue(space->Header()));
    ASSERT_EQ(0, InitVIEntry(space->Header()));
    static std::atomic<bool> hasReturned;
    hasReturned = false;
    struct Panel : PanelOfProgram {
        ~Panel() override { EXPECT_TRUE(hasReturned) << "the code may be telling it something"; }
    };
    space->panel = new Panel;
    code.runProcs[0] = [](DSHeader*, QE*, int64_t) -> int64_t {
        gDone++;
        ThSleep(50);
        hasReturned = true;
        return 0;
    };
    ASSERT_EQ(0, StartThreadsFor(1, 1));
    space->Header()->topQE.resumeState = 1;
    EnQRunQ(&space->Header()->topQE);
    WaitFor(1);
    space.reset();
    EXPECT_TRUE(hasReturned);
    FinishExec();
}

TEST_F(CodeProcsThreadTest, ClumpsMoveWithTheDataSpace) {
    ASSERT_EQ(0, NormalVIInitProc(space->Header()));
    uint32_t index = 0;
    for (int i = 0; i < 1000; i++) ASSERT_EQ(0, space->AddValue(GetUInt64TDR(), 0, &index));
    EXPECT_EQ(space->Value(2), space->Header()->clumpQEs);
    EXPECT_EQ(space->Header(), QEFromIdx(space->Header(), kFirstClumpQE + 1)->owner);
}

TEST_F(CodeProcsThreadTest, ClonesTakeTurnsByTheSameRecord) {
    vi.flags = viCallsRunInClones;
    space->Header()->unitAccessWanted = 1;
    ASSERT_EQ(0, NormalVIInitProc(space->Header()));
    MgErr err = -1;
    const auto clone = DataSpace::Clone(&err, space.get(), true);
    GetDSCodeInfo(clone->Header())[9] = 0;
    ASSERT_EQ(0, NormalVIInitProc(clone->Header()));
    auto* const record = static_cast<UnitAccessRecord*>(clone->Header()->unitAccessCell);
    EXPECT_EQ(space->Header()->unitAccessCell, record);
    EXPECT_EQ(0, UnitAccess(record, &clone->Header()->entryQE, kUnitAcquire));
    NormalVIDisposeProc(clone->Header());
    NormalVIDisposeProc(space->Header());
    EXPECT_EQ(nullptr, space->Header()->unitAccessCell);
}

// Nothing ends such a wait, not even an abort.
using TimeCriticalWaitTest = ConfigTest;
TEST_F(TimeCriticalWaitTest, OnlyThreadsThatAreSetToHoldUpTheirProgram) {
    EContext urgent{}, usual{};
    urgent.priority = kThTimeCritical;
    for (const bool isOn : {false, true}) {
        if (isOn) Put("[testRT]\nHardWaitTimeCritical=True\n");
        ASSERT_EQ(0, GetHardWaitBehaviorService()->Acquire());
        EXPECT_EQ(isOn, RealWait(&urgent, 1, 1, 0));
        EXPECT_EQ(0, RealWait(&usual, 1, 1, 0));
        EXPECT_EQ(1, RealWait(nullptr, 1, 1, 0));
        GetHardWaitBehaviorService()->Release();
    }
}

TEST_F(CodeProcsThreadTest, RefusesWhatItCannotPrepare) {
    info[9] = 3;  // more clumps than there is room for
    EXPECT_EQ(1, NormalVIInitProc(space->Header()));
    info[9] = 2;
    info[6] = 1;  // a control without a table
    info[8] = 77;
    EXPECT_EQ(1, NormalVIInitProc(space->Header()));
    info[6] = 0;
    info[13] = 1;  // parameters without a table
    EXPECT_EQ(1, NormalVIInitProc(space->Header()));
    EXPECT_EQ(2, (code.operations[kInitCode] = nullptr, Start(), DSSetUpRunQueue(space->Header())));
}

}  // namespace
