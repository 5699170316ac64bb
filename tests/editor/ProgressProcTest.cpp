#include "editor/ProgressProc.h"

#include "AppTexts.h"
#include "dialogs/DialogUser.h"
#include "linker/LinkIds.h"

namespace {

class ProgressProcThreadTest : public DialogUserTest {};

// It shows only while a file is searched for, and its buttons are answers to the next step.
TEST_F(ProgressProcThreadTest, TheUserEndsASearchOrTheLoad) {
    const AppTexts texts;
    const LinkIdentity item = LinkId("Main.vi");
    const PathRef folder("/some/folder", PathRefFormatUnix());
    EXPECT_EQ(kNobodySees, PostLoadProgress(kSearchesFile, item, folder));
    StartLoadProgress();
    EXPECT_FALSE(InstallProgressProc([](void*, LoadStep, const LinkIdentity&, const PathRef&) { return 0; }, nullptr));
    EXPECT_EQ(kNothingStops, PostLoadProgress(kLoadsItem, item, PathRef()));
    EXPECT_FALSE(WActiveDocWind(0));
    EXPECT_EQ(kNothingStops, PostLoadProgress(kSearchesFile, item, folder));
    const WindHandle window = WActiveDocWind(0);
    ASSERT_TRUE(window);
    const struct {
        int32_t h;
        int32_t answer;
    } buttons[] = {{65, kSkipSearch}, {297, kBrowseForFile}, {181, kSearchNoMore}, {440, kStopLoad}};
    for (const auto& button : buttons) {
        Click(window, button.h, 109);
        WindowsFixture::Pump();
        EXPECT_EQ(button.answer, PostLoadProgress(kSearchesFile, item, folder)) << button.h;
    }
    EXPECT_EQ(kStopLoad, PostLoadProgress(kLoadsItem, item, folder));
    EndLoadProgress();
    EXPECT_FALSE(WIsWindow(window));
    EXPECT_EQ(kNobodySees, PostLoadProgress(kLoadsItem, item, folder));
}

}  // namespace
