#include "execsys/VIRuns.h"

#include "execsys/CleanupProcs.h"
#include "execsys/DataSpace.h"
#include "execsys/Programs.h"
#include "tdcore/QualifiedName.h"
#include "tdcore/SharedTDs.h"
#include "tdcore/TDBlock.h"
#include "typedesc/DSTM.h"
#include "vi/VIKinds.h"
#include "windows/MainLoop.h"

namespace {

std::atomic<int32_t> gClosed;

class VIRunsThreadTest : public ExecSystemThreadTest {
protected:
    VIRunsThreadTest()
        : vi(LinkIdentity::Intern(QualifiedName::Empty(), 0, nullptr)), code(VINormalInitCProcsHelper(1)) {
        EXPECT_EQ(0, GetMainLoopService()->Acquire());
        EXPECT_EQ(0, InitCleanupProcManager());
        for (const TDImpPtr& type : {GetVoidTDR(), MakeAlignedBlockTD(204, 8)}) {
            uint32_t index = 0;
            EXPECT_EQ(0, types.AddTD(type, 0, &index));
        }
        MgErr err = -1;
        space = DataSpace::Create(&err, &vi, &types, code.get());
        EXPECT_EQ(0, err);
        Start();
        EXPECT_EQ(0, DSSetUpRunQueue(space->Header()));
        vi.SetExecState(1);
        gClosed = 0;
    }
    ~VIRunsThreadTest() override {
        FinishExec();
        NormalVIDisposeProc(space->Header());
        DisposeCleanupProcManager();
        GetMainLoopService()->Release();
    }
    void RunUntilIdle() {
        EXPECT_EQ(0, RunVI(space->Header()));
        EXPECT_EQ(kErrCannotRun, RunVI(space->Header())) << "it runs";
        while (vi.GetExecState() != 1) {
            PostUserProcEvent([](uint64_t, uint64_t, uint64_t, uint64_t) { QuitMainLoop(1); }, 0, 0, 0, 0);
            RunMainLoop();
        }
    }
    StandardVI vi;
    DSTM types;
    CProcsPtr code;
    std::unique_ptr<DataSpace> space;
};

TEST_F(VIRunsThreadTest, AProgramRunsAndLeavesNothingOpen) {
    code->runProcs[0] = [](DSHeader* program, QE* element, int64_t state) -> int64_t {
        if (state == 2) return NormalVIRunProc(program, element);
        EXPECT_EQ(1, state);
        program->caller = element;  // as code does that enters its own data space
        RTSetCleanupProc([](void*) { gClosed++; }, program, kCleanOnIdle);
        program->caller = nullptr;
        gDone++;
        return 2;
    };
    for (int32_t run = 1; run <= 3; run++) {
        RunUntilIdle();
        EXPECT_EQ(run, gDone);
        EXPECT_EQ(run, gClosed);
    }
}

TEST_F(VIRunsThreadTest, WithoutCodeItOnlyEnds) {
    RunUntilIdle();
    vi.SetExecState(0);  // it is broken
    EXPECT_EQ(kErrCannotRun, RunVI(space->Header()));
}

}  // namespace
