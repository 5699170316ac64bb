#include "DebugCapture.h"
#include "actions/RunningPanel.h"
#include "context/QXContext.h"
#include "execsupp/ErrorClusters.h"
#include "execsys/CleanupProcs.h"

namespace {

int64_t Fails(DSHeader* program, QE* element, int64_t state) {
    if (state != kDiagram) {
        gDone++;
        return kEndOfDiagram;
    }
    element->resumeState = kDiagram + 1;
    ErrorCluster error = {};
    EXPECT_EQ(0, SetErrorIOClust(&error, 1, 7, kSourceIsCStr, "Open File", nullptr, 0));
    const int32_t goesOn = ErrorOutOccurred(program, element, &error, 1, 0, 0, 0);
    EXPECT_EQ(0, SetErrorIOClust(&error, 0, 0, 0, nullptr, nullptr, 0));
    if (goesOn) gDone += 10;
    return goesOn ? kEndOfDiagram : 0;
}

class UnhandledErrorsThreadTest : public PanelProgramsTest {
protected:
    void SetUp() override {
        ASSERT_NO_FATAL_FAILURE(PanelProgramsTest::SetUp());
        ASSERT_EQ(0, InitCleanupProcManager());
        MgErr err = -1;
        context = QXContext::Open(&err, "Unhandled errors");
        ASSERT_EQ(0, err);
        program =
            std::make_unique<LoadedVI>(Fails, std::vector<Terminal>{{GetBooleanTDR(), false}}, std::vector<LoadedVI*>{},
                                       viReportsErrors, "Test.vi", context->GetNumber());
        program->Init();
        MakeFullPanel(program->vi);
        ASSERT_TRUE(OpenFrontPanel(&program->vi, false));
    }
    void TearDown() override {
        program.reset();
        context->CloseNow();
        PanelProgramsTest::TearDown();
        DisposeCleanupProcManager();
    }
    int32_t Runs() {
        const int32_t before = gDone;
        EXPECT_EQ(0, program->vi.Execution().Go());
        EXPECT_TRUE(WindowsFixture::PumpUntil([&] { return program->vi.GetExecState() == kVIIsIdle; }));
        return gDone - before;
    }

    QXContext* context = nullptr;
};

TEST_F(UnhandledErrorsThreadTest, AProgramWaitsUntilItsUserHasBeenTold) {
    DebugCapture messages;
    EXPECT_EQ(1, Runs());
    EXPECT_TRUE(messages.Has(kDWarn, "Error 7 in Test.vi: Open File"));
    context->ReportErrors(false);
    EXPECT_EQ(10, Runs()) << "nobody is told";
    context->ReportErrors(true);
    program->vi.flags &= ~viReportsErrors;
    EXPECT_EQ(10, Runs());
}

TEST_F(UnhandledErrorsThreadTest, AnAbortEndsTheWait) {
    DebugCapture messages;
    const auto isPosted = [] { return CountQueuedEvents() > 0; };
    WindowsFixture::Pump();
    ASSERT_FALSE(isPosted());
    ASSERT_EQ(0, program->vi.Execution().Go());
    for (int32_t ms = 0; !isPosted() && ms < 20000; ms++) ThSleep(1);
    EXPECT_EQ(0, program->vi.Execution().Abort());
    EXPECT_TRUE(WindowsFixture::PumpUntil([&] { return program->vi.GetExecState() == kVIIsIdle; }));
    EXPECT_FALSE(messages.Has(kDWarn, "Error 7 in Test.vi: Open File"));
}

}  // namespace
