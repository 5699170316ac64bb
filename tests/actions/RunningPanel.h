// For tests in which programs run while their panels are open.
#pragma once
#include "actions/PanelClick.h"
#include "context/UserProcTimer.h"
#include "controls/DataClipboard.h"
#include "execsys/LoadedVI.h"
#include "execsys/PanelTransfer.h"
#include "execsys/Programs.h"
#include "panel/PanelOpening.h"
#include "tdcore/SharedTDs.h"

// Programs, windows and types. The programs go before what they need.
class PanelProgramsTest : public ExecSystemThreadTest {
protected:
    void SetUp() override {
        ASSERT_TRUE(StartDisplay());
        ASSERT_EQ(0, GetMainLoopService()->Acquire());
        ASSERT_EQ(0, GetWindowManagerService()->Acquire());
        ASSERT_TRUE(WStartUserInterface());
        ASSERT_EQ(0, NewTypeManager());
        Start();
    }
    void TearDown() override {
        if (program && program->vi.Execution().IsRunning()) {  // a test that failed has left it
            program->vi.Execution().Abort();
            WindowsFixture::PumpUntil([this] { return program->vi.GetExecState() == kVIIsIdle; }, 60000);
        }
        program.reset();
        ForgetCopiedData();      // menus look at the clipboard, which brings what lies there onto a panel
        DisposeUserProcTimer();  // which belongs to the UI thread's occurrences
        FinishExec();
        SetFrontPanelExec(nullptr);
        DisposeTypeManager();
        GetWindowManagerService()->Release();
        GetMainLoopService()->Release();
    }
    virtual bool StartDisplay() const { return StartXServer(); }

    std::unique_ptr<LoadedVI> program;
};

class RunningPanelTest : public PanelProgramsTest {  // its program waits for its one control
protected:
    void SetUp() override {
        ASSERT_NO_FATAL_FAILURE(PanelProgramsTest::SetUp());
        program = std::make_unique<LoadedVI>(UntilItIsTrue, std::vector<Terminal>{{GetBooleanTDR(), false}});
        program->Init();
    }
    WindHandle Open() {
        EXPECT_TRUE(OpenFrontPanel(&program->vi, true));
        WindowsFixture::Pump();
        return HeapGetWindow(program->vi.GetFPHeap());
    }
    bool Runs() const { return program->vi.Execution().IsRunning(); }
    bool Ends() const {
        return WindowsFixture::PumpUntil([&] { return program->vi.GetExecState() == kVIIsIdle; });
    }

private:
    // The click may come before the program has begun, which takes the value then.
    static int64_t UntilItIsTrue(DSHeader* program, QE*, int64_t state) {
        uint8_t isTrue = 0;
        ReadDCOTransferData(program, 0, &isTrue, kReadAlways, nullptr, nullptr);
        return isTrue ? kEndOfDiagram : -state;
    }
};
