// Programs ask who operates them on another machine.
#include "AppTexts.h"
#include "DebugCapture.h"
#include "debugger/ErrorTools.h"
#include "dialogs/DialogService.h"
#include "execsupp/Above.h"
#include "protocols/AskedQuestion.h"
#include "protocols/ServedPanels.h"

namespace {

// Starts a served program from a viewer's side and checks where its questions and error reports
// go. The two tests that ask hang a function on gAsk, let RunFrom start the program, read the
// alert sent to the viewer, then answer it with AnswerTo or hang up. The outcome shows in the
// object behind gAsk once the program no longer runs. The third test runs nothing and compares
// reports before and after control is taken. gAsk and gDebugSwitches are global, so each test sets
// back what it changed.
class ViewerDialogsThreadTest : public ServedPanelsThreadTest {
protected:
    // Takes control and runs the program, which comes to its end at once unless it asks something.
    static uint32_t RunFrom(PanelViewer& viewer) {
        const uint32_t viKey = Attach(viewer);
        TakeControl(viewer, viKey);
        // The stop value goes ahead of the click, so the program finds it when it starts, and
        // nothing but a question keeps it running.
        viewer.Send(kFPClientUserUpdateDCODisplay, viKey, Number(kStop));
        viewer.Send(kFPClientRunButtonClick, viKey);
        return viKey;
    }
    static std::shared_ptr<FPAlertAnswer> AnswerTo(const FPAlert& asked, int32_t button) {
        auto answer = std::make_shared<FPAlertAnswer>();
        // The cookie goes back as it came, which ties the answer to this alert.
        answer->cookie = asked.cookie;
        answer->answer = button;
        return answer;
    }
};

TEST_F(ViewerDialogsThreadTest, AProgramAsksWhoOperatesIt) {
    ASSERT_EQ(0, GetDialogService()->Acquire());
    for (const bool answers : {true, false}) {
        AskedQuestion question("More?");
        gAsk = std::bind_front(&AskedQuestion::Ask, &question);
        PanelViewer viewer(PumpFor);
        const uint32_t viKey = RunFrom(viewer);
        const auto asked = Next<FPAlert>(viewer, kFPServerTwoButtonAlert);
        EXPECT_EQ("More?", asked.text);
        EXPECT_TRUE(vi->Execution().IsRunning());
        // Button 5 counts as yes although it isn't 1. Hanging up counts as no, and must still let
        // the program end.
        if (answers)
            viewer.Send(kFPClientTwoButtonAlertAck, viKey, AnswerTo(asked, 5));
        else
            viewer.HangUp();
        EXPECT_TRUE(PumpFor([&] { return !vi->Execution().IsRunning(); }));
        EXPECT_EQ(answers, question.isYes);
        // gAsk holds the address of question, which dies at the end of this round.
        gAsk = nullptr;
    }
    GetDialogService()->Release();
}

// Nobody sits here who could say whether it may be replaced.
TEST_F(ViewerDialogsThreadTest, AProgramAsksWhoOperatesItForItsFiles) {
    const AppTexts texts;
    ASSERT_EQ(0, GetDialogService()->Acquire());
    constexpr int32_t kUseFile = 13, kReplace = 6;
    const AutoPath there(P(folder / "loop.vi"));
    for (const bool isWanted : {true, false}) {
        AskedForFile file;
        // Made anew each round, so that after a refusal no name is left over from the round
        // before.
        AutoPath chosen{PathRef()};
        file.start = there;
        file.chosen = chosen.Var();
        file.operation = kReplace;
        // Not 0 at first, so a 0 afterwards must come from the question.
        file.err = -1;
        gAsk = [&](DSHeader* program, QE* element, int64_t next) { return file.Ask(program, element, kUseFile, next); };
        PanelViewer viewer(PumpFor);
        const uint32_t viKey = RunFrom(viewer);
        const auto asked = Next<FPAlert>(viewer, kFPServerTwoButtonAlert);
        EXPECT_NE(std::string::npos, asked.text.find("loop.vi")) << asked.text;
        viewer.Send(kFPClientTwoButtonAlertAck, viKey, AnswerTo(asked, isWanted));
        EXPECT_TRUE(PumpFor([&] { return !vi->Execution().IsRunning(); }));
        EXPECT_EQ(isWanted ? 0 : kErrCancelled, file.err);
        EXPECT_EQ(isWanted ? "loop.vi" : "", PathRef(chosen).ElementName());
        gAsk = nullptr;
    }
    GetDialogService()->Release();
}

// Nobody here might ever close the report, and the program would wait for that.
TEST_F(ViewerDialogsThreadTest, ErrorsOfWhatIsOperatedElsewhereArentReportedHere) {
    const DebugCapture messages;
    gDebugSwitches.unattended = 1;
    const auto isReported = [&] {
        // Without this the message of the first call would be found again by the second.
        DebugCapture::Messages().clear();
        ShowAutomaticErrorReport({vi, 7, "Open File", "loop.vi"});
        for (const DebugCapture::Message& message : DebugCapture::Messages())
            if (message.text.find("Should not be putting up") != std::string::npos) return true;
        return false;
    };
    PanelViewer viewer(PumpFor);
    const uint32_t viKey = Attach(viewer);
    EXPECT_TRUE(isReported()) << "he only looks on";
    TakeControl(viewer, viKey);
    EXPECT_FALSE(isReported());
    gDebugSwitches.unattended = 0;
}

}  // namespace
