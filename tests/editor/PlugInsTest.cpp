#include "editor/PlugIns.h"

#include "AppTexts.h"
#include "context/AppState.h"
#include "context/QXContext.h"
#include "dialogs/DialogUser.h"
#include "editor/InstalledVI.h"
#include "editor/Quit.h"
#include "execsys/CleanupProcs.h"
#include "qxrt/Files.h"
#include "qxrt/Main.h"
#include "tdcore/NamedTypes.h"

namespace {

int32_t gAnswer;
int64_t Answers(DSHeader* program, QE*, int64_t) {
    Param<int32_t>(program, 0) = gAnswer;
    return kEndOfDiagram;
}

// While it asks, somebody wants to end the application once more.
bool gWantsTwice, gWantedTwice;
int64_t AsksForLong(DSHeader* program, QE* element, int64_t state) {
    const auto quit = [](uint64_t, uint64_t, uint64_t, uint64_t) {
        QuitApplication(false, false);
        gWantedTwice = true;
    };
    if (!gWantsTwice) return Answers(program, element, state);
    if (state == kDiagram) PostUserProcEvent(quit, 0, 0, 0, 0);
    return gWantedTwice ? Answers(program, element, state) : -(kDiagram + 1);
}

struct PlugInsThreadTest : DialogUserTest {
    const AppTexts texts;
    // The loop ends when the application does, or when it has had the time.
    static bool Quits() {
        const auto giveUp = [](uint64_t, uint64_t, uint64_t, uint64_t) { QuitMainLoop(77); };
        const auto quit = [](uint64_t, uint64_t, uint64_t, uint64_t) { QuitApplication(false, false); };
        PostUserProcEvent(quit, 0, 0, 0, 0);
        PostUserProcAfterDelay(300, giveUp, 0);
        return RunMainLoop() != 77;
    }
};

TEST_F(PlugInsThreadTest, TheInstallationMayKeepTheApplication) {
    ASSERT_EQ(0, InitCleanupProcManager());
    MgErr err = -1;
    QXContext* const context = QXContext::Open(&err, "ZD.QX.PlugIN");
    ASSERT_EQ(0, err);
    int32_t result = 1;
    EXPECT_EQ(7, RunPlugIn(PlugIn::kQuit, &result)) << "there is none";
    {
        PathRef path;
        ASSERT_EQ(0, FResDir(&path));
        const InstalledVI program(AsksForLong, {{Named(GetInt32TDR(), "result"), true}},
                                  path.Append("plugins").Append("Quit.vi"), context->GetNumber());
        gAnswer = 5;
        EXPECT_EQ(0, RunPlugIn(PlugIn::kQuit, &result));
        EXPECT_EQ(5, result);
        gAnswer = 0;
        EXPECT_FALSE(Quits());
        gWantsTwice = true;
        EXPECT_FALSE(Quits());
        EXPECT_TRUE(gWantedTwice);
        gWantsTwice = false;
        gAnswer = 1;
        EXPECT_TRUE(Quits());
    }
    SetAppQuitState(0);
    context->CloseNow();
    DisposeCleanupProcManager();
}

}  // namespace
