#include "actions/Tracking.h"

#include "PanelClick.h"
#include "execsys/LoadedVI.h"
#include "execsys/Programs.h"
#include "panel/PanelOpening.h"

namespace {

// A button that a press and its release turn on: the control of a program's terminal 0.
struct Button final : DDO {
    uint8_t isOn;

    uint32_t Mouse(const ToolRecord& tool, DoitStep at, ActionRecord& record) override {
        if (!at || !DPtInRect(PackPoint(tool.where), &bounds)) return 0;
        InitDoitRec(at, this, FourCC("DDO "), kObjectItself, 0);
        record.track = {heap, this, tool.where, 0};
        return tool.kind == kPressTool ? kTrackAction : kSwallowedAction;
    }
    uint32_t Doit(DoitStep, uint32_t action, ActionRecord& record) override {
        if (action != kTrackAction) return 0;
        if (record.event.what != weMouseUp) return record.event.what == weAbortTrack ? 0 : uint32_t{kReplyTrackOn};
        isOn = DPtInRect(PackPoint(record.where), &bounds) != 0;
        DSHeader* const program = HeapGetVI(heap)->Program()->space->Header();
        EXPECT_EQ(0, WriteDCOTransferData(program, 0, &isOn, kWriteFromPanel, nullptr, nullptr, false));
        return kReplyValueChanged;
    }
};
constexpr int32_t kButtonClass = 400;
HeapClassRegistration<Button> gButtonClass(kButtonClass, "Test Button", kDDOClass, "DDO ");

int64_t UntilItIsTrue(DSHeader* program, QE*, int64_t state) {
    uint8_t isTrue = 0;
    ReadDCOTransferData(program, 0, &isTrue, kReadForDiagram, nullptr, nullptr);
    return isTrue ? kEndOfDiagram : -state;
}

class TrackingThreadTest : public ExecSystemThreadTest {
protected:
    void SetUp() override {
        ASSERT_TRUE(StartXServer());
        ASSERT_EQ(0, GetMainLoopService()->Acquire());
        ASSERT_EQ(0, GetWindowManagerService()->Acquire());
        ASSERT_TRUE(WStartUserInterface());
        Start();
    }
    void TearDown() override {
        FinishExec();
        GetWindowManagerService()->Release();
        GetMainLoopService()->Release();
    }
};

TEST_F(TrackingThreadTest, AClickOnItsButtonEndsARunningProgram) {
    LoadedVI program(UntilItIsTrue, {{GetBooleanTDR(), false}});
    program.Init();
    auto* const button = AddToPane<Button>(MakePanel(program.vi), kButtonClass, {10, 20, 30, 80});
    ASSERT_TRUE(OpenFrontPanel(&program.vi, true));
    const WindHandle window = HeapGetWindow(program.vi.GetFPHeap());
    ASSERT_EQ(0, program.vi.Execution().Go());
    WindowsFixture::Pump();
    Click(window, 5, 5);  // beside it
    SendButton(window, ButtonPress, 25, 15);
    SendButton(window, ButtonRelease, 25, 50);  // let go elsewhere
    WindowsFixture::Pump();
    EXPECT_FALSE(button->isOn);
    EXPECT_TRUE(program.vi.Execution().IsRunning());

    Click(window, 25, 15);
    EXPECT_TRUE(WindowsFixture::PumpUntil([&] { return program.vi.GetExecState() == kVIIsIdle; }));
    EXPECT_TRUE(button->isOn);
}

}  // namespace
