/*
 * Checks what the user sees and decides while files are loaded: the progress window with its
 * buttons, the dialog for a missing file and the messages about a file that can't be used. The
 * first test posts the steps of a load by hand and reads the answers; the later ones let the file
 * locators run with a LoadState and answer their windows. Handlers are set before the call that
 * opens a window, and those that expect several windows set themselves again.
 */
#include "editor/ProgressProc.h"

#include <set>

#include "AppTexts.h"
#include "TempFolder.h"
#include "debugger/ErrorTools.h"
#include "dialogs/DialogUser.h"
#include "dialogs/Dialogs.h"
#include "dialogs/FileDialog.h"
#include "execsupp/qxerrors.h"
#include "linker/Above.h"
#include "linker/FileLocator.h"
#include "linker/LinkIds.h"
#include "linker/LoadState.h"
#include "mgcore/PathExtensions.h"
#include "mgcore/ResFiles.h"
#include "panel/VIWindows.h"
#include "qxrt/Resources.h"

namespace {

class ProgressProcThreadTest : public DialogUserTest {};

// It shows only while a file is searched for, and its buttons are answers to the next step.
TEST_F(ProgressProcThreadTest, TheUserEndsASearchOrTheLoad) {
    const AppTexts texts;
    const LinkIdentity item = LinkId("Main.vi");
    const PathRef folder("/home/me/Measurement Station North/Test Programs 2026/Instrument Drivers/Pumps",
                         PathRefFormatUnix());
    // The answer is kNobodySees before the start and after the end of the progress, so a caller
    // can tell that no one is there to decide.
    EXPECT_EQ(kNobodySees, PostLoadProgress(kSearchesFile, item, folder));
    StartLoadProgress();
    // The progress window has the place already, and a second procedure is refused.
    EXPECT_FALSE(InstallProgressProc([](void*, LoadStep, const LinkIdentity&, const PathRef&) { return 0; }, nullptr));
    // Loading an item opens no window; the first search does.
    EXPECT_EQ(kNothingStops, PostLoadProgress(kLoadsItem, item, PathRef()));
    EXPECT_FALSE(WActiveDocWind(0));
    EXPECT_EQ(kNothingStops, PostLoadProgress(kSearchesFile, item, folder));
    const WindHandle window = WActiveDocWind(0);
    ASSERT_TRUE(window);
    constexpr int32_t kFolder = 2;
    // The folder's path is longer than its field, and the end of it matters most, so the middle is
    // what gives way to the dots.
    const std::string shown = DlgGetCtrlValText(HeapFromWindow(window), kFolder);
    EXPECT_TRUE(shown.find("...") != shown.npos && shown.ends_with("/Pumps")) << "what has no room is left out";
    const struct {
        // Where the button is across the window; all four are clicked at the height 109.
        int32_t h;
        int32_t answer;
    } buttons[] = {{65, kSkipSearch}, {297, kBrowseForFile}, {181, kSearchNoMore}, {440, kStopLoad}};
    // A click is kept until the next step is posted, which returns it. Stopping the load comes
    // last, because that answer holds for the steps after it, as the next check shows.
    for (const auto& button : buttons) {
        Click(window, button.h, 109);
        WindowsFixture::Pump();
        EXPECT_EQ(button.answer, PostLoadProgress(kSearchesFile, item, folder)) << button.h;
    }
    EXPECT_EQ(kStopLoad, PostLoadProgress(kLoadsItem, item, folder));
    // Each end of a load closes the window, and the next search opens it with the same text. The
    // second round shows that this works more than once.
    for (int i = 0; i < 2; i++) {
        PostLoadProgress(kLoadEnds, item, PathRef());
        EXPECT_FALSE(WActiveDocWind(0));
        PostLoadProgress(kSearchesFile, item, folder);
        ASSERT_TRUE(WActiveDocWind(0));
        EXPECT_EQ(shown, DlgGetCtrlValText(HeapFromWindow(WActiveDocWind(0)), kFolder)) << "it opens again";
    }
    EndLoadProgress();
    EXPECT_FALSE(WActiveDocWind(0));
    EXPECT_EQ(kNobodySees, PostLoadProgress(kLoadsItem, item, folder));
}

// Each missing file would open a dialog of its own.
TEST_F(ProgressProcThreadTest, TheUserEndsTheQuestionsForMissingFiles) {
    const AppTexts texts;
    LoadState load(LinkId("Main.vi"), 0);
    load.SetSearchPaths({});
    std::set<WindHandle> questions;
    // It closes each file dialog and remembers its window, then sets itself again, also when there
    // is no window yet. The click at 181, which means no more searching, is its last act.
    std::function<void(WindHandle)> ends = [&](WindHandle window) {
        if (window && FileDialogIsOpen()) {
            questions.insert(window);
            Press(window, vkEscape);
        } else if (window) {
            return Click(window, 181, 109);
        }
        Answer(ends);
    };
    Answer(ends);
    for (const char* name : {"/no/a.vi", "/no/b.vi", "/no/c.vi"})
        EXPECT_NE(0, FileLocator(LinkId(name + 4, 0, name), load).Locate());
    // Three files are missing, but the user is asked for the first one only.
    EXPECT_EQ(1u, questions.size());
    EXPECT_TRUE(load.searchesNoMore);
}

// As when its disk is mounted while the user is asked.
TEST_F(ProgressProcThreadTest, AFileThatHasComeMeanwhileIsTaken) {
    const AppTexts texts;
    const TempFolder folder;
    const std::string file = folder / "late.qxlib";
    LoadState load(LinkId("Main.vi"), kLoadWithoutProgress);
    load.SetSearchPaths({});
    Answer([&](WindHandle window) {
        // The file appears before the dialog is cancelled, so the locator has to look once more
        // after a refusal. It then returns 0 although nothing was chosen.
        folder.Write("late.qxlib", "<Library/>");
        Press(window, vkEscape);
    });
    EXPECT_EQ(0, XMLFileLocator(LinkId("late.qxlib", 0, file.c_str()), load, FourCC("LIBR")).Locate());
}

// He looks first beside what needs it. A VI may have come into another library, and may be called otherwise. A library
// is what its name says.
TEST_F(ProgressProcThreadTest, TheUserShowsWhereAMissingFileIs) {
    const AppTexts texts;
    const TempFolder folder;
    const AutoPath file(PathRef(folder / "new.vi", PathRefFormatUnix()));
    uint32_t opened = 0;
    ASSERT_EQ(0, RCreateFile(file, 0, FourCC("QRNX"), FourCC("QXIN"), 0600));
    ASSERT_EQ(0, ROpenFile(file, 0, &opened, nullptr, nullptr));
    // One library name, "M", with its length before it. It is the reason why the VI is found as
    // "M:new.vi" below, although "L:old.vi" was asked for.
    EXPECT_EQ(0, RAdd(HandleOf(std::string("\0\0\0\1\1M", 6)), opened, FourCC("LIBN"), 0, nullptr));
    EXPECT_EQ(0, RCloseFile(opened));
    folder.Write("new.qxlib", "<Library/>");
    LoadState load(LinkId("Main.vi", 1, (folder / "Main.vi").c_str()), kLoadWithoutProgress);
    load.SetSearchPaths({});
    // The letter picks the entry that begins with it. The loop has to turn before Return, so that
    // the choice has been made when it is confirmed.
    const auto choose = [](WindHandle window) {
        SendKey(window, XK_n);
        WindowsFixture::Pump();
        Press(window, vkReturn, '\r');
    };
    Answer(choose);
    ResFileLocator vi(LinkId("L:old.vi", 0, "/no/old.vi"), load, FourCC("QXIN"));
    EXPECT_EQ(0, vi.Locate());
    EXPECT_EQ("M:new.vi", vi.GetFound().GetDisplayString());
    // The file dialog may still be open when this is called, so it waits for a window that isn't
    // one, which is the alert, and closes that.
    std::function<void(WindHandle)> declines = [&](WindHandle alert) {
        if (alert && !FileDialogIsOpen()) return Press(alert, vkEscape);
        Answer(declines);
    };
    Answer([&](WindHandle window) {
        choose(window);
        Answer(declines);
    });
    XMLFileLocator library(LinkId("old.qxlib", 0, "/no/old.qxlib"), load, FourCC("LIBR"));
    // The user chose new.qxlib in place of old.qxlib. Another name is accepted for a VI but not
    // for a library, so the search ends with 43.
    EXPECT_EQ(43, library.Locate());
}

TEST_F(ProgressProcThreadTest, TheUserReadsWhyAFileCannotBeUsed) {
    const AppTexts texts;
    // Makes qxlib an extension of libraries; the second case needs it to get its own message.
    SetExtensionLists(HandleOf(std::string("\1\0\0\0LIBRqxlib\0\0\0", 16)), nullptr);
    const struct {
        MgErr err;
        // The second and third case have the same code, 7, so the file's extension decides which
        // message is shown.
        const char* file;
        std::string message;
    } cases[] = {{8, "/no/a.vi", MeaningOfError(8)},
                 {7, "/no/new.qxlib", "The file of a library or a class must have the same name"},
                 {7, "/no/a.so", "/no/a.so cannot be used"}};
    gDebugSwitches.unattended = 1;  // messages are printed
    for (const auto& c : cases) {
        testing::internal::CaptureStderr();
        EXPECT_TRUE(AsksAgainAfter(c.err, PathRef(c.file, PathRefFormatUnix())));
        const std::string shown = testing::internal::GetCapturedStderr();
        EXPECT_TRUE(shown.starts_with(c.message)) << shown;
    }
    // Later tests need real dialogs again.
    gDebugSwitches.unattended = 0;
    DisposeExtensionLists();
}

}  // namespace
