// Programs that load each other's files and run until they are idle.
#pragma once
#include <memory>

#include "archives/OpenArchives.h"
#include "context/Contexts.h"
#include "execsys/CleanupProcs.h"
#include "execsys/Programs.h"
#include "mgcore/ResourceManager.h"
#include "qxrt/Time.h"
#include "typedesc/InstrTypes.h"
#include "vi/VISet.h"
#include "windows/MainLoop.h"

class LoadingProgramsThreadTest : public ExecSystemThreadTest {
protected:
    LoadingProgramsThreadTest() {
        EXPECT_EQ(0, GetMainLoopService()->Acquire());
        EXPECT_EQ(0, InitCleanupProcManager());
        EXPECT_EQ(0, GetResourceManagerService()->Acquire());
        EXPECT_EQ(0, GetArchiveService()->Acquire());
        Start();
        EXPECT_EQ(0, NewTypeManager());
        context = std::make_unique<TestContext>();
    }
    ~LoadingProgramsThreadTest() override {
        CloseContext();
        DisposeTypeManager();
        GetArchiveService()->Release();
        GetResourceManagerService()->Release();
        FinishExec();
        DisposeCleanupProcManager();
        GetMainLoopService()->Release();
    }
    void CloseContext() {  // those who need more for it do it sooner
        if (context) CleanUpTestSet(*context);
        context.reset();
        DeliverWhatIsPosted();
    }
    static void RunUntilIdle(VirtualInstrument& vi) {
        ASSERT_EQ(0, vi.Execution().Go());
        for (const uint32_t start = MilliSecs(); vi.GetExecState() != kVIIsIdle;) {
            ASSERT_GT(20000u, MilliSecs() - start) << "it does not end";
            PostUserProcEvent([](uint64_t, uint64_t, uint64_t, uint64_t) { QuitMainLoop(1); }, 0, 0, 0, 0);
            RunMainLoop();
        }
    }
    std::unique_ptr<TestContext> context;
};
