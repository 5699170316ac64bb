// VIs that run while the test is their main loop.
#pragma once
#include "execsys/CleanupProcs.h"
#include "execsys/LoadedVI.h"
#include "execsys/Programs.h"
#include "qxrt/Time.h"
#include "vi/VIDisposal.h"
#include "windows/MainLoop.h"

// Counts cleanup procedures that have run; atomic, as these need not run on the test's thread.
inline std::atomic<int32_t> gClosed;

class VIRunsThreadTest : public ExecSystemThreadTest {
protected:
    // The main loop and the cleanup procedures are there before the systems start, and the
    // destructor stops the systems before it lets them go.
    VIRunsThreadTest() {
        EXPECT_EQ(0, GetMainLoopService()->Acquire());
        EXPECT_EQ(0, InitCleanupProcManager());
        Start();
        gClosed = 0;
    }
    ~VIRunsThreadTest() override {
        FinishExec();
        DisposeCleanupProcManager();
        GetMainLoopService()->Release();
    }
    static void RunLoopOnce() {
        // The quit is posted first, so the loop handles what is waiting and then returns instead
        // of blocking.
        PostUserProcEvent([](uint64_t, uint64_t, uint64_t, uint64_t) { QuitMainLoop(1); }, 0, 0, 0, 0);
        RunMainLoop();
    }
    static void RunUntilIdle(LoadedVI& program) {
        ASSERT_EQ(0, program.vi.Execution().Go());
        EXPECT_EQ(kErrNotInThisState, program.vi.Execution().Go()) << "it runs";
        WaitUntilIdle(program);
    }
    static void WaitUntilIdle(LoadedVI& program) {
        // Programs need the main loop to become idle, so it is run in turns. The unsigned
        // difference stays right when the millisecond counter wraps.
        for (const uint32_t start = MilliSecs(); program.vi.GetExecState() != kVIIsIdle;) {
            ASSERT_GT(20000u, MilliSecs() - start) << "it does not end";
            RunLoopOnce();
        }
        EXPECT_FALSE(IsVIInUse(program.vi)) << "it may leave memory";
    }
};
