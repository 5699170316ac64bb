/*
 * Drives the file dialog the way a user would, from inside its own event loop. A test arms an
 * action with Answer and then makes a call that blocks in the dialog. The posted action runs
 * there, sends keys or clicks, and has to end the dialog by a choice or Escape, or the call would
 * not return. Answer holds a single pending action, so a follow-up is armed from within the one
 * that runs, before the key or click that opens the next window. What was chosen is checked after
 * the call. A few tests at the end of the chain need no dialog and check filters, patterns and the
 * list of recent folders directly.
 */
#include "dialogs/FileDialog.h"

#include "AppTexts.h"
#include "BIMG/SavedImage.h"
#include "ConfigFixture.h"
#include "Fuzz.h"
#include "QXManager/TextRecord.h"
#include "TempFolder.h"
#include "archives/Above.h"
#include "archives/ArchiveEditing.h"
#include "archives/OpenArchives.h"
#include "dialogs/DialogService.h"
#include "dialogs/DialogUser.h"
#include "dialogs/Dialogs.h"
#include "dialogs/FolderList.h"
#include "execsys/Programs.h"
#include "heapobjs/FindPart.h"
#include "heapobjs/LabelEditing.h"
#include "heapobjs/MultiLabel.h"
#include "menus/Menus.h"
#include "mgcore/PathExtensions.h"
#include "mgcore/Settings.h"
#include "mgcore/StringUtils.h"
#include "panel/Above.h"
#include "panelmenus/Above.h"
#include "protocols/AskedQuestion.h"
#include "tables/BaseTable.h"
#include "tdcore/QXDataPtr.h"
#include "tdcore/TDArray.h"

namespace {

// The folder shows as "..", a.txt, b.vi, c.txt and sub, in this order, and tests count on these
// row numbers and first letters. A new file here would shift them.
class FileDialogThreadTest : public DialogUserTest {
protected:
    void SetUp() override {
        // A failed base setup ends this one too, as the resource file read below would not be
        // there.
        ASSERT_NO_FATAL_FAILURE(DialogUserTest::SetUp());
        m_texts = std::make_unique<AppTexts>();
        UHandle extensions = nullptr;
        ASSERT_EQ(0, RGet(MGApp()->GetAppResFile(), FourCC("EXTL"), 0, &extensions));
        // The list is detached from the resource file before it is handed over, since TearDown
        // disposes of it separately through DisposeExtensionLists.
        ASSERT_EQ(0, RDetach(extensions));
        SetExtensionLists(extensions, nullptr);
        // The name with a leading dot is there to be left out: the listings that tests expect do
        // not contain it.
        for (const char* name : {"a.txt", "b.vi", "c.txt", ".hidden"}) folder.Write(name, "x");
        std::filesystem::create_directory(folder / "sub");
        std::ofstream(folder / "sub/inner.txt") << "x";
        request.start = PathRef(folder.Path(), PathRefFormatUnix());
    }
    void TearDown() override {
        // The lists and texts go before the base class takes down what they were set up on.
        DisposeExtensionLists();
        m_texts.reset();
        DialogUserTest::TearDown();
    }
    using Keys = std::vector<std::pair<KeySym, unsigned>>;
    static Keys Typed(const std::string& text) {
        Keys keys;
        // X gives Latin-1 characters key symbols equal to their codes, so 'b' is simply 0x62. This
        // holds for ASCII text; the state 0 means that no modifier is down.
        for (const char c : text) keys.emplace_back(c == '.' ? XK_period : KeySym(c), 0);
        return keys;
    }
    // The folder's own path would be long; the answer is relative to it.
    std::string Choose(Keys keys, MgErr expected = 0) {
        // Return ends the keys, so an empty list means that the user accepts what the dialog
        // offers.
        keys.emplace_back(XK_Return, 0);
        // The captures by reference are valid because the dialog call below blocks while this
        // runs.
        Answer([&](WindHandle window) {
            for (const auto& [symbol, state] : keys) {
                SendKey(window, symbol, state);
                // Armed before the pump, because a key that raises an alert does not get back here
                // until the alert is closed. Without an alert the look finds the dialog itself and
                // does nothing.
                Answer([&](WindHandle now) {  // in the loop of an alert
                    if (now == window) return;
                    alerts++;
                    Press(now, vkEscape);
                });
                WindowsFixture::Pump();
            }
            // A refused choice leaves the dialog open. Escape then ends it, and the call returns
            // kErrCancelled.
            if (!WIsVisible(window)) return;
            Press(window, vkEscape);
        });
        PathRef chosen;
        EXPECT_EQ(expected, FileDialogSinglePath(request, &chosen));
        // With the folder /t, the choice /t/sub/inner.txt gives "sub/inner.txt", /t itself gives
        // "." and a file beside it gives "../new". No choice gives an empty string.
        return chosen.IsAPath() ? std::filesystem::path(chosen.ToString()).lexically_relative(folder.Path()) : "";
    }

    // Adds up over several dialogs, so a test that compares it sets it to 0 before each one.
    int alerts = 0;
    TempFolder folder;
    // Keeps its changes from one dialog to the next within a test. A field that a later step does
    // not want has to be cleared there.
    FileDialogRequest request;

private:
    std::unique_ptr<AppTexts> m_texts;
};

TEST_F(FileDialogThreadTest, FilesAreChosenByKeys) {
    folder.Write("Notes.txt", "x");
    EXPECT_EQ("b.vi", Choose(Typed("b")));  // the list finds it by its first letter
    EXPECT_EQ("Notes.txt", Choose(Typed("n")));
    // Three steps in the list: "s" finds sub, Return opens it, "i" finds inner.txt. The Return
    // that Choose adds then takes the file.
    EXPECT_EQ("sub/inner.txt", Choose([] {
                  Keys keys = Typed("s");
                  keys.emplace_back(XK_Return, 0);  // opens it
                  keys.emplace_back(XK_i, 0);
                  return keys;
              }()));
    request.options = kChoosesFiles | kChangesFolder | kForSaving;
    EXPECT_EQ("new.txt", Choose(Typed("new.txt")));
    // "new" fits neither pattern and gets the extension of the first one, giving new.log.
    // "new.txt" already fits the second and stays as typed.
    request.pattern = "*.log;*.txt";
    EXPECT_EQ("new.log", Choose(Typed("new")));
    EXPECT_EQ("new.txt", Choose(Typed("new.txt")));
    request.options = kChoosesFolders | kChangesFolder | kMustExist;
    // The pattern of the previous step would otherwise still apply to this request.
    request.pattern.clear();
    // Without a key nothing in the list is picked, so the open folder itself is the answer.
    EXPECT_EQ(".", Choose({}));
}

TEST_F(FileDialogThreadTest, WhatMayNotBeChosenIsRefused) {
    request.options = kChoosesFiles | kChangesFolder | kMustExist;
    request.name = "missing.txt";
    // With the focus in the name, Return tries missing.txt, which kMustExist refuses. Choose then
    // presses Escape, hence the cancelled result.
    Choose({{XK_Tab, 0}}, kErrCancelled);  // to the name
    request.options = kChoosesFiles | kForSaving;
    // The name is still missing.txt, which a save would accept, but here its folder does not exist
    // and the user may not change to another.
    request.start = PathRef(folder / "none", PathRefFormatUnix());
    Choose({}, kErrCancelled);
    EXPECT_FALSE(FileDialogIsOpen());
}

// There "Open" goes into folders, and another button chooses.
TEST_F(FileDialogThreadTest, WhereFoldersCanBeChosenOpenTakesTypedNames) {
    constexpr int32_t kName = 2, kOpen = 8;
    constexpr uint32_t kFolders = kChoosesFolders | kChangesFolder | kMustExist;
    // The last column counts refusals: a name that is taken raises no alert, and a refused one
    // raises exactly one. In the last case c.txt exists but is a file where folders are asked for.
    const struct {
        uint32_t options;
        const char *typed, *chosen;
        int alerts;
    } cases[] = {{kFolders | kChoosesFiles, "c.txt", "c.txt", 0},
                 {kFolders | kChoosesFiles, "sub/inner.txt", "sub/inner.txt", 0},
                 {kFolders | kChoosesFiles, "none", "", 1},
                 {kFolders, "c.txt", "", 1}};
    for (const auto& [options, typed, expected, refusals] : cases) {
        request.options = options;
        alerts = 0;
        Answer([&](WindHandle window) {
            auto* const dialog = reinterpret_cast<ObjectHeap*>(WGetRefCon(window));
            // Typing has to land in the name; in the list the same letters would search for an
            // entry.
            DlgSetKbdFocus(dialog, kName, 0, INT_MAX);
            for (const auto& [symbol, state] : Typed(typed)) SendKey(window, symbol, state);
            WindowsFixture::Pump();
            Rect button;
            DlgGetItemRect(dialog, kOpen, &button, 0);
            // Has to be armed before the click, since an alert runs its own loop inside it.
            Answer([this, window](WindHandle now) {
                // After a successful choice the dialog is gone and there may be no active window.
                // Counting that as an alert would spoil the expected 0.
                if (now == window || !now) return;
                alerts++;
                Press(now, vkEscape);
            });
            Click(window, (button.left + button.right) / 2, (button.top + button.bottom) / 2);
            WindowsFixture::Pump();
            // Refusals leave the dialog waiting, and the call below would never return.
            if (WIsVisible(window)) Press(window, vkEscape);
        });
        PathRef chosen;
        const MgErr err = FileDialogSinglePath(request, &chosen);
        // An error is compared as an empty path, which matches the cases that expect no choice.
        EXPECT_EQ(*expected ? folder / expected : "", err ? "" : chosen.ToString()) << typed;
        EXPECT_EQ(refusals, alerts) << typed;
    }
}

// The user reads that an archive cannot be written, and chooses this folder for it; or nothing, and reads where it is.
TEST_F(FileDialogThreadTest, AnArchiveThatCannotBeWrittenGoesWhereTheUserWants) {
    const auto pathOf = [&](const char* name) { return PathRef(folder / name, PathRefFormatUnix()); };
    // When the user chooses, two windows come: the alert and the dialog. When he cancels, a third
    // one follows that tells where the archive is.
    for (const bool chooses : {true, false}) {
        // Both files are put back for each round: the first round leaves an a.vpk, which would
        // exist already in the second.
        folder.Write("sub/tarc.vpk", "precious");
        std::filesystem::remove(folder / "a.vpk");
        std::vector<WindHandle> windows;
        // Returns before the user has answered; the windows come while events are pumped below.
        // That is why the answers can be armed after this call.
        OfferRescuedArchive(pathOf("sub/tarc.vpk"), pathOf("a.vpk"), kErrNoPermission);
        // With no window to compare with, the first visible one is taken.
        AnswerNext(nullptr, [&](WindHandle alert) {
            windows.push_back(alert);
            // Each wait is armed before the key that closes the present window, and gets that
            // window passed so that it is not mistaken for the next one.
            AnswerNext(alert, [&](WindHandle dialog) {
                windows.push_back(dialog);
                if (!chooses)
                    AnswerNext(dialog, [&](WindHandle last) {
                        windows.push_back(last);
                        Press(last, vkReturn, '\r');
                    });
                Press(dialog, chooses ? vkReturn : vkEscape, chooses ? '\r' : 0);
            });
            Press(alert, vkReturn, '\r');
        });
        // Both conditions are needed: the count is reached as soon as the last window is seen,
        // while the dialog may still be closing.
        EXPECT_TRUE(
            WindowsFixture::PumpUntil([&] { return windows.size() == (chooses ? 2u : 3u) && !FileDialogIsOpen(); }));
        // The contents have to arrive under the new name, or stay readable at the old place when
        // nothing was chosen.
        EXPECT_EQ("precious", folder.Read(chooses ? "a.vpk" : "sub/tarc.vpk"));
    }
}

TEST_F(FileDialogThreadTest, APathToElsewhereIsNoNameInThisFolder) {
    // Without kChangesFolder a typed path must not lead out of the folder either.
    request.options = kChoosesFiles | kForSaving;  // the user has to stay
    request.name = "../new.txt";
    Answer([](WindHandle window) {
        // Return raises the refusal in a loop of its own, so the answer to it is posted first.
        // Return comes back when the alert is closed, and Escape then ends the dialog.
        Answer([window](WindHandle alert) {
            if (alert && alert != window) Press(alert, vkEscape);
        });
        Press(window, vkReturn, '\r');
        Press(window, vkEscape);
    });
    PathRef chosen;
    EXPECT_EQ(kErrCancelled, FileDialogSinglePath(request, &chosen));
}

TEST_F(FileDialogThreadTest, AFolderThatHasGoneIsNoFileToSave) {
    request.options = kChoosesFiles | kChangesFolder | kForSaving;
    request.start = PathRef(folder / "sub", PathRefFormatUnix());
    Answer([this](WindHandle window) {
        // Goes while the dialog is showing it, so the check made at Return has to look at the disk
        // again.
        std::filesystem::remove_all(folder / "sub");
        AnswerNext(window, [=](WindHandle alert) {
            // Posted while the alert is still up, but reached when the dialog's loop runs again,
            // where the active window is the dialog.
            Answer([](WindHandle now) { Press(now, vkEscape); });
            Press(alert, vkEscape);
        });
        Press(window, vkReturn, '\r');
    });
    PathRef chosen;
    EXPECT_EQ(kErrCancelled, FileDialogSinglePath(request, &chosen));
}

// Or after thinking better of it.
TEST_F(FileDialogThreadTest, AfterMakingAFolderTheUserTypesTheName) {
    constexpr int32_t kNewFolder = 6;
    // Escape makes no folder, so the file lands in the starting one. Return accepts the offered
    // name "New Folder", and the dialog moves into it. The explicit pair in the first entry gives
    // the list its element type.
    for (const auto& [key, expected] : {std::pair(vkEscape, "new.txt"), {vkReturn, "New Folder/new.txt"}}) {
        Answer([this, key](WindHandle window) {
            Rect button;
            DlgGetItemRect(reinterpret_cast<ObjectHeap*>(WGetRefCon(window)), kNewFolder, &button, 0);
            // Waits for the window that asks for the folder's name, and is armed before the click
            // that opens it.
            AnswerNext(window, [key](WindHandle asked) { Press(asked, uint16_t(key)); });
            Click(window, (button.left + button.right) / 2, (button.top + button.bottom) / 2);
            WindowsFixture::Pump();
            // No focus is set on purpose: after either answer, typing has to go to the file name
            // by itself.
            for (const auto& [symbol, state] : Typed("new.txt")) SendKey(window, symbol, state);
            WindowsFixture::Pump();
            Press(window, vkReturn, '\r');
        });
        PathRef chosen;
        EXPECT_EQ(0, ChooseFileForLog("Where?", "", request.start, &chosen));
        EXPECT_EQ(folder / expected, chosen.ToString());
    }
}

TEST_F(FileDialogThreadTest, KeysBeginAnewInEachFolder) {
    for (const char* name : {"sub/m1", "sub/m2", "sub/m3", "sub/m4", "sub/m5"}) folder.Write(name, "x");
    Answer([](WindHandle window) {
        auto* const dialog = reinterpret_cast<ObjectHeap*>(WGetRefCon(window));
        const auto selected = [dialog] {
            uint8_t name[256];
            // The text comes as a Pascal string, a length byte and up to 255 characters, which is
            // what the 256 bytes are for.
            DlgGetSelectedListItemText(dialog, 1, nullptr, name);
            return PStrToStdString(name);
        };
        // "s" and Return open sub, then "m" finds the first of five. If the earlier "s" were kept,
        // the search would be for "sm" and find nothing.
        for (const KeySym key : {XK_s, XK_Return, XK_m}) SendKey(window, key);
        WindowsFixture::Pump();
        EXPECT_EQ("m1", selected());
        // Control and Up go to the parent folder, where the selection falls on sub and not on the
        // first row.
        SendKey(window, XK_Up, ControlMask);
        WindowsFixture::Pump();
        EXPECT_EQ("sub", selected()) << "the folder that was left";
        Press(window, vkEscape);
    });
    PathRef chosen;
    EXPECT_EQ(kErrCancelled, FileDialogSinglePath(request, &chosen));
}

TEST_F(FileDialogThreadTest, TheOpenCommandShowsWhatIsInArchives) {
    const AutoPath path(PathRef(folder / "pack.vpk", PathRefFormatUnix()));
    uint32_t archive = 0;
    ASSERT_EQ(0, CreateArchive(path, false));
    ASSERT_EQ(0, OpenArchive(path, &archive, kOpenArchiveToWrite));
    EXPECT_EQ(0, ArchiveAddMemoryFile(archive, DSNewHClr(4), 5, 4, AsPStr("tool.vi"), FourCC("QXIN"), 0x22308000,
                                      nullptr, 0, 0));
    // The archive is closed before the dialog reads it, so that the file added above is in it.
    EXPECT_EQ(0, CloseArchive(archive, 0));
    // The menu command takes no request, so the default directory decides where its dialog begins.
    ASSERT_EQ(0, SetDefaultDialogDirectory(request.start));
    std::string name;
    Answer([&](WindHandle window) {
        // The archive behaves like a folder: "p" finds it, Return goes into it and "t" finds
        // tool.vi. The name field then shows the selected entry.
        for (const KeySym key : {XK_p, XK_Return, XK_t}) SendKey(window, key);
        WindowsFixture::Pump();
        name = DlgGetCtrlValText(reinterpret_cast<ObjectHeap*>(WGetRefCon(window)), 2);
        Press(window, vkEscape);
    });
    constexpr uint32_t kOpen = 634;
    EXPECT_EQ(1, DoAppMenuCommand(0, 0, kOpen, nullptr));
    EXPECT_EQ("tool.vi", name);
    // One that the request begins in isn't the name of anything in it.
    request.start = PathRef(path);
    request.options = kChoosesArchives | kOpensArchives | kChangesFolder | kMustExist;
    // Tab leaves the list for the name, so Return takes the archive itself and not an entry in it.
    EXPECT_EQ("pack.vpk", Choose({{XK_Tab, 0}}));
}

TEST_F(FileDialogThreadTest, TheEndOfALongPathShowsWhileItIsTyped) {
    request.options = kChoosesFiles | kChangesFolder | kForSaving;
    const std::string name(100, 'm');
    Answer([&](WindHandle window) {
        for (const auto& [symbol, state] : Typed(name)) SendKey(window, symbol, state);
        WindowsFixture::Pump();
        const Label* const label = EditedLabel(reinterpret_cast<ObjectHeap*>(WGetRefCon(window)));
        const Rect& r = label->bounds;
        // Asks which character lies near the left edge of the field, 2 pixels in. An offset above
        // 0 means that the start of the text has moved out of view.
        EXPECT_LT(0, TPointToOffset(label->textRec, {int16_t(r.top + 5), int16_t(r.left + 2)})) << "it has scrolled";
        // Near the right edge it is the end of the text, after all 100 letters.
        EXPECT_EQ(100, TPointToOffset(label->textRec, {int16_t(r.top + 5), int16_t(r.right - 2)}));
        Press(window, vkReturn, '\r');
    });
    PathRef chosen;
    EXPECT_EQ(0, FileDialogSinglePath(request, &chosen));
    // Scrolling is a matter of display; the name that is returned keeps all its letters.
    EXPECT_EQ(folder / name, chosen.ToString());
}

TEST_F(FileDialogThreadTest, AfterARefusalTheUserTypesAnotherName) {
    constexpr int32_t kList = 1, kName = 2;
    // The item is where the keys go: in the name they are typed, in the list "a" selects a.txt.
    // File names on Linux end at 255 bytes, so the 256 letters are one too many.
    const struct {
        int32_t item;
        std::string typed;
    } refused[] = {// two files that stay, a missing folder, and a name that no file can have
                   {kName, "a.txt"},
                   {kList, "a"},
                   {kName, "none/a.txt"},
                   {kName, std::string(256, 'x')}};
    request.options = kChoosesFiles | kChangesFolder | kForSaving;
    for (const auto& first : refused) {
        Answer([&](WindHandle window) {
            DlgSetKbdFocus(reinterpret_cast<ObjectHeap*>(WGetRefCon(window)), first.item, 0, INT_MAX);
            for (const auto& [symbol, state] : Typed(first.typed)) SendKey(window, symbol, state);
            WindowsFixture::Pump();
            AnswerNext(window, [](WindHandle question) { Press(question, vkEscape); });
            Press(window, vkReturn, '\r');
            // Typed without touching the focus or the old text. If the refused name were not
            // replaced, the result would be something like "a.txtnew.txt".
            for (const auto& [symbol, state] : Typed("new.txt")) SendKey(window, symbol, state);
            WindowsFixture::Pump();
            Press(window, vkReturn, '\r');
        });
        PathRef chosen;
        EXPECT_EQ(0, FileDialogSinglePath(request, &chosen)) << first.typed;
        EXPECT_EQ(folder / "new.txt", chosen.ToString()) << first.typed;
    }
    request.options = kChoosesFolders | kChangesFolder | kForSaving;
    // An existing sub is refused and not entered, so "new" ends up beside it. ".." is followed, so
    // there it ends up one level higher. A file cannot be taken as a folder.
    for (const auto& [existing, chosen] : {std::pair("sub", "new"), {"..", "../new"}, {"a.txt", "new"}}) {
        Keys keys = Typed(existing);
        keys.emplace_back(XK_Return, 0);
        for (const auto& key : Typed("new")) keys.push_back(key);
        EXPECT_EQ(chosen, Choose(keys));
    }
}

TEST_F(FileDialogThreadTest, RelativePathsBeginWhereTheUserWas) {
    ASSERT_EQ(0, SetDefaultDialogDirectory(request.start));
    request.options = kChoosesFiles | kChangesFolder;
    // Resolved against the default directory set above. The file does not exist, which is allowed
    // because kMustExist is not set, and Return alone accepts it.
    request.start = PathRef("sub/new.dat", PathRefFormatUnix());
    EXPECT_EQ("sub/new.dat", Choose({}));
}

// What shows in the dialog when it opens.
TEST_F(FileDialogThreadTest, FiltersShowFilesOfTheirTypes) {
    folder.Write("d.vim", "x");
    const auto shown = [this] {
        std::string names;
        Answer([&](WindHandle window) {
            auto* const dialog = reinterpret_cast<ObjectHeap*>(WGetRefCon(window));
            for (int32_t row = 0; row < DlgGetListRowCount(dialog, 1); row++) {
                uint8_t name[256];
                // Reading a row's text goes through the selection, so each row is selected in
                // turn. The dialog is cancelled afterwards, so this chooses nothing.
                DlgSetSelectedListItem(dialog, 1, row, 0);
                DlgGetSelectedListItemText(dialog, 1, nullptr, name);
                names += PStrToStdString(name) + " ";
            }
            Press(window, vkEscape);
        });
        PathRef chosen;
        EXPECT_EQ(kErrCancelled, FileDialogSinglePath(request, &chosen));
        return names;
    };
    // The parent comes first, then files and folders together by name.
    EXPECT_EQ(".. a.txt b.vi c.txt d.vim sub ", shown());
    request.filters = kNewVIFilters;
    EXPECT_EQ(".. b.vi sub ", shown());
    // The extension of the proposed name picks the filter: .vim files now show and .vi files do
    // not.
    request.name = "other.vim";
    EXPECT_EQ(".. d.vim sub ", shown());
    request.name = "";
    // A pattern goes before the filters, although these are still set.
    request.pattern = "*.txt";
    EXPECT_EQ(".. a.txt c.txt sub ", shown());

    request.options = kChoosesFiles | kChangesFolder | kForSaving;
    // With the pattern empty again, the filters decide the extension that is added to "new".
    request.pattern = "";
    EXPECT_EQ("new.vi", Choose(Typed("new")));
    request.filters = kNoFileFilters;
    // Without filters the extension is taken from this name: "some.vit" turns "new" into new.vit.
    request.typeName = "some.vit";
    EXPECT_EQ("new.vit", Choose(Typed("new")));
    request.filters = 9999;
    // The request fails with 15 and sets no path.
    EXPECT_EQ("", Choose({}, 15)) << "the application has no such filters";
}

TEST_F(FileDialogThreadTest, AnotherPatternShowsItsFiles) {
    constexpr int32_t kPattern = 11;
    request.pattern = "*.vi";
    int32_t rows = 0;
    WindHandle front = nullptr, dialog = nullptr;
    Answer([&](WindHandle window) {
        dialog = window;
        auto* const heap = reinterpret_cast<ObjectHeap*>(WGetRefCon(window));
        // The range from 0 to INT_MAX covers the old "*.vi", so the typed pattern replaces it.
        DlgSetKbdFocus(heap, kPattern, 0, INT_MAX);
        SendKey(window, XK_asterisk, ShiftMask);
        for (const auto& [symbol, state] : Typed(".txt")) SendKey(window, symbol, state);
        WindowsFixture::Pump();
        // Remembers which window is in front after Return. If it were an alert, it would be closed
        // here and the comparison below would fail.
        Answer([&](WindHandle now) {
            if ((front = now) != window) Press(now, vkEscape);
        });
        // In this field Return applies the pattern and leaves the dialog open, so the rows can be
        // counted before Escape.
        Press(window, vkReturn, '\r');
        WindowsFixture::Pump();
        rows = DlgGetListRowCount(heap, 1);
        Press(window, vkEscape);
    });
    PathRef chosen;
    EXPECT_EQ(kErrCancelled, FileDialogSinglePath(request, &chosen));
    EXPECT_EQ(dialog, front) << "nothing has to be told";
    EXPECT_EQ(4, rows) << "two files between two folders";
}

TEST_F(FileDialogThreadTest, RingsAndTheWheelWork) {
    XWarpPointer(gDisplay, 0, DefaultRootWindow(gDisplay), 0, 0, 0, 0, 0, 0);  // else the real mouse chooses there
    for (int i = 0; i < 40; i++) folder.Write("more" + std::to_string(i), "x");
    request.filters = kNewVIFilters;
    int32_t rows = 0, first = 0;
    Answer([&](WindHandle window) {
        auto* const dialog = reinterpret_cast<ObjectHeap*>(WGetRefCon(window));
        // Takes the window as an argument because the posted procedure is a plain function and
        // cannot capture it.
        const auto choose = [](uint64_t to, uint64_t, uint64_t, uint64_t) {
            for (const KeySym key : {XK_Up, XK_Return}) SendKey(reinterpret_cast<WindHandle>(to), key);  // all files
        };
        // Posted before the click, which keeps control while the menu is tracked. The condition
        // ties the keys to that time; sent earlier they would reach the dialog and not the menu.
        PostUserProcEvent(choose, reinterpret_cast<uint64_t>(window), 0, 0, 0, false,
                          [](uint64_t, uint64_t, uint64_t, uint64_t) { return !IsMenuTracked(); });
        Rect ring;
        DlgGetItemRect(dialog, 10, &ring, 0);
        Click(window, ring.right - 8, (ring.top + ring.bottom) / 2);  // its arrow
        WindowsFixture::Pump();
        rows = DlgGetListRowCount(dialog, 1);
        // Button 5 is the wheel turned down under X. Two turns move the list by two rows, hence
        // the 2 expected below.
        for (int i = 0; i < 2; i++) SendButton(window, ButtonPress, 200, 100, Button5);
        WindowsFixture::Pump();
        const auto* const list = static_cast<const BaseTable*>(DialogItem(dialog, 1));
        first = list->FirstInView(true);
        // As many turns as there are rows are more than enough to reach the end, where the list
        // has to stop with its last row in full view.
        for (int i = 0; i < rows; i++) SendButton(window, ButtonPress, 200, 100, Button5);
        WindowsFixture::Pump();
        EXPECT_EQ(list->LastFirstInView(true), list->FirstInView(true)) << "the last file would be cut off";
        Press(window, vkEscape);
    });
    PathRef chosen;
    EXPECT_EQ(kErrCancelled, FileDialogSinglePath(request, &chosen));
    // The 40 new files and the five usual rows: "..", a.txt, b.vi, c.txt and sub.
    EXPECT_EQ(45, rows);
    EXPECT_EQ(2, first);
}

TEST_F(FileDialogThreadTest, ItGrowsWithItsWindow) {
    enum : int32_t { kList = 1, kName, kOK = 8 };
    const auto placeOf = [](WindHandle window, int32_t item) {
        Rect r;
        DlgGetItemRect(reinterpret_cast<ObjectHeap*>(WGetRefCon(window)), item, &r, 0);
        return r;
    };
    const auto sizeOf = [](WindHandle window) {
        Rect r;
        WGetRect(window, &r);
        return std::pair(RectWidth(&r), RectHeight(&r));
    };
    Answer([&](WindHandle window) {
        const auto first = sizeOf(window);
        // The dialog opens at its smallest size, so the layout below has only to cope with
        // growing.
        EXPECT_EQ(first.first, (*window)->minimumSize.h);
        EXPECT_EQ(first.second, (*window)->minimumSize.v);
        const Rect list = placeOf(window, kList), name = placeOf(window, kName), ok = placeOf(window, kOK);
        Rect place;
        WGetContentRect(window, &place);
        // Rectangles hold 16-bit coordinates, so the sum is cast back from int.
        place.right = int16_t(place.right + 100);
        place.bottom = int16_t(place.bottom + 50);
        WSize(window, &place, 0, 0);
        WindowsFixture::Pump();
        EXPECT_EQ(std::pair(first.first + 100, first.second + 50), sizeOf(window));
        const Rect larger = placeOf(window, kList), wider = placeOf(window, kName), moved = placeOf(window, kOK);
        // The list takes up the added space in both directions. The name widens and moves down,
        // and the button moves without changing its size.
        EXPECT_EQ(std::pair(100, 50), std::pair(larger.right - list.right, larger.bottom - list.bottom));
        EXPECT_EQ(100, RectWidth(&wider) - RectWidth(&name));
        EXPECT_EQ(50, wider.top - name.top);
        EXPECT_EQ(std::pair(100, 50), std::pair(moved.left - ok.left, moved.top - ok.top));
        EXPECT_EQ(RectWidth(&ok), RectWidth(&moved));
        Press(window, vkEscape);
    });
    PathRef chosen;
    EXPECT_EQ(kErrCancelled, FileDialogSinglePath(request, &chosen));
}

TEST(FileFilters, FuzzedListsAreReadOrRefused) {
    TestApp app;
    const AppTexts texts;
    UHandle data = nullptr;
    ASSERT_EQ(0, RGet(app.resFile, FourCC("FDFL"), kNewVIFilters, &data));
    // Kept as a copy, so that each round damages the intact list and not the result of an earlier
    // round.
    const std::string list(reinterpret_cast<const char*>(*data), size_t(DSGetHandleSize(data)));
    const uint32_t own = app.resFile;
    uint32_t read = 0;
    Fuzz(3000, [&](FuzzRandom& random) {
        std::string bytes = Damaged(list, random);
        // Three rounds in four keep their length; the others are cut to a random shorter one, so
        // that lists ending in the middle of an entry are tried too.
        bytes.resize(random() % 4 ? bytes.size() : random() % bytes.size());
        UHandle damaged = DSNewHandle(int64_t(bytes.size()));
        std::memcpy(*damaged, bytes.data(), bytes.size());
        // A file in memory takes the place of the application's own for this round, so
        // GetFileFilters finds the damaged list under number 1. The real one is put back at the
        // end of the round.
        ASSERT_EQ(0, RCreateMemFile(&app.resFile, 0, 0));
        ASSERT_EQ(0, RAdd(damaged, app.resFile, FourCC("FDFL"), 1, nullptr));
        std::vector<FileFilter> filters;
        // Success is 0, so this counts the damaged lists that were still read.
        read += !GetFileFilters(1, &filters);
        for (const FileFilter& filter : filters) {
            // The answer does not matter; it has to cope with whatever was read.
            filter.Shows({"a.vi", 0, FourCC("QXIN")});
            // An extension may be added, but the typed name has to stay at the front.
            EXPECT_EQ(0u, filter.Complete("a").find('a'));
        }
        RCloseFile(app.resFile);
        app.resFile = own;
    });
    // If all lists were refused, the filters would never have been tried.
    EXPECT_LT(0u, read);
}

TEST_F(FileDialogThreadTest, PackedLibrariesOpenInADialogOfTheirOwn) {
    // One library holds a single exported program, the other just text. Their first letters differ
    // from each other and from the other files, so one key finds each.
    SavedImage image("tools.qxlibp");
    image.Save<LoadedVI::Run>("tool.vi", 7);
    image.exports = {"tool.vi"};
    folder.Write("tools.qxlibp", image.Bytes());
    folder.Write("upset.qxlibp", "damaged");
    request.options |= kOpensPackedLibraries;
    const auto choose = [this](KeySym first, const std::function<void(WindHandle)>& then) {
        Answer([=](WindHandle window) {
            SendKey(window, first);
            WindowsFixture::Pump();
            // The second dialog opens over the first when Return is pressed, so the wait for it
            // comes before.
            AnswerNext(window, then);
            Press(window, vkReturn, '\r');
        });
        PathRef chosen;
        const MgErr err = FileDialogSinglePath(request, &chosen);
        // Errors become their number as text, so that one comparison covers both outcomes. The 1
        // skips the slash after the folder.
        return err ? std::to_string(err) : chosen.ToString().substr(std::string(folder.Path()).size() + 1);
    };
    // The first row stands for the library as a whole; one row further down is the program in it.
    EXPECT_EQ("tools.qxlibp", choose(XK_t, [](WindHandle w) { Press(w, vkReturn, '\r'); }));
    const auto second = [](WindHandle window) {
        Press(window, vkDown);
        Press(window, vkReturn, '\r');
    };
    EXPECT_EQ("tools.qxlibp/tool.vi", choose(XK_t, second));
    // Nobody presses Escape in the first dialog. That the call returns shows that cancelling the
    // second ends both.
    EXPECT_EQ("43", choose(XK_t, [](WindHandle w) { Press(w, vkEscape); }));
    EXPECT_EQ("43", choose(XK_u, [](WindHandle w) { Press(w, vkEscape); })) << "an alert tells that it is damaged";
    EXPECT_FALSE(FileDialogIsOpen());
}

TEST_F(FileDialogThreadTest, LibrariesOfProgramsAskForFiles) {
    AutoPath path(request.start);
    const auto ask = [&](KeySym key) {
        Answer([=](WindHandle window) {
            SendKey(window, key);
            WindowsFixture::Pump();
            // Escape has already closed the dialog, and then there is nothing to confirm.
            if (WIsVisible(window)) Press(window, vkReturn, '\r');
        });
        // The same path goes in as the start and comes back as the choice, so a cancelled dialog
        // has to leave it as it was.
        return ExtFileDialog(AsPStr("Which?"), path, nullptr, AsPStr("*.txt"), request.options, -1, nullptr);
    };
    EXPECT_EQ(kErrCancelled, ask(XK_Escape));
    EXPECT_EQ(std::string(folder.Path()), PathRef(path).ToString());
    EXPECT_EQ(0, ask(XK_c));
    EXPECT_EQ("c.txt", PathRef(path).ElementName());
}

// Does not use the fixture, so no display is open. The call has to return at once, as no user
// could answer.
TEST(FileDialogTest, WithoutADisplayItIsCancelled) {
    std::vector<PathRef> chosen;
    EXPECT_EQ(kErrCancelled, FileDialog({}, &chosen));
}

// The blocks that compiled code fills.
TEST_F(FileDialogThreadTest, ProgramsAskForFiles) {
    ASSERT_EQ(0, GetDialogService()->Acquire());
    AskedForFile block;
    const AutoPath start(request.start);
    block.start = start;
    Program program({LoadedVI::Run});
    block.caller = &program->topQE;
    int32_t procedure = 0;
    // The call answers 1 at once while the program waits. The error and the path are written into
    // the block as events are pumped, so the block has to outlive that.
    const auto ask = [&](const std::function<void(WindHandle)>& answer) {
        EXPECT_EQ(1u, ExecPostedProcRecPost(program.Get(), &block, procedure, 0));
        // No answer is armed where no dialog is expected; it would stay pending and meet a later
        // one.
        if (answer) Answer(answer);
        WindowsFixture::Pump();
        return block.err;
    };

    AutoPath one{PathRef()};
    block.chosen = one.Var();
    constexpr int32_t kOfSelectMode = 4, kOK = 8;
    // The button's text then follows the select mode, and reads "Open" for this one.
    block.buttonIndex = kOfSelectMode;
    EXPECT_EQ(0, ask([](WindHandle window) {
                  auto* const dialog = reinterpret_cast<ObjectHeap*>(WGetRefCon(window));
                  const auto* const text = static_cast<MultiLabel*>(FindPart(DialogItem(dialog, kOK), kButtonTextPart));
                  EXPECT_EQ("Open", PStrToStdString(CPStrIndex(text->buf, 0)));
                  SendKey(window, XK_b);
                  WindowsFixture::Pump();
                  Press(window, vkReturn, '\r');
              }));
    block.buttonIndex = 0;
    EXPECT_TRUE(block.exists);
    EXPECT_EQ("b.vi", PathRef(one).ElementName());

    constexpr int32_t kAsksWhenThereIsNone = 13;
    const AutoPath empty{PathRef(PathRef::kAbsolute)};
    // Here an empty path as the start makes the program ask. The settings of the block are put
    // back afterwards, because the next calls use it again.
    procedure = kAsksWhenThereIsNone;
    block.hasSelectMode = false;
    block.start = empty;
    EXPECT_EQ(0, ask([](WindHandle window) {
                  SendKey(window, XK_c);
                  WindowsFixture::Pump();
                  Press(window, vkReturn, '\r');
              }));
    EXPECT_EQ("c.txt", PathRef(one).ElementName());
    procedure = 0;
    block.hasSelectMode = true;
    block.start = start;

    constexpr int32_t kSeveralFiles = 18;
    // For several files the result goes into an array of paths, so the block points to array data
    // and not to a path variable.
    QXLocalArray several(MakeArrayTD(1, GetPathTDR()));
    block.selectMode = kSeveralFiles;
    block.chosen = several.data;
    EXPECT_EQ(0, ask([](WindHandle window) {
                  auto* const dialog = reinterpret_cast<ObjectHeap*>(WGetRefCon(window));
                  // Row 0 is "..", so rows 1 and 3 are a.txt and c.txt, and the second element is
                  // c.txt.
                  const int32_t rows[] = {1, 3};
                  DlgSelectMultiListItems(dialog, 1, 2, rows, 1);
                  Press(window, vkReturn, '\r');
              }));
    ASSERT_EQ(2, several.ArrayElementCount());
    EXPECT_EQ("c.txt", PathRef(*static_cast<Path*>(several.Element(1).data)).ElementName());

    // An unknown mode fails with 1 before a dialog opens.
    block.selectMode = 21;
    EXPECT_EQ(1, ask(nullptr));
    GetDialogService()->Release();
}

TEST_F(FileDialogThreadTest, WhoAsksWhileAnotherProgramDoesGetsAnError) {
    ASSERT_EQ(0, GetDialogService()->Acquire());
    const AutoPath start(request.start);
    AutoPath chosen[] = {AutoPath(PathRef()), AutoPath(PathRef())};
    Program first({LoadedVI::Run}), second({LoadedVI::Run});
    AskedForFile blocks[2];
    // Posts without pumping, so it can be used from inside the first program's dialog.
    const auto ask = [&](const Program& program, int i) {
        blocks[i].start = start;
        blocks[i].chosen = chosen[i].Var();
        blocks[i].caller = &program->topQE;
        EXPECT_EQ(1u, ExecPostedProcRecPost(program.Get(), &blocks[i], 0, 0));
    };
    ask(first, 0);
    Answer([&](WindHandle) {
        ask(second, 1);
        // The second program gets its error while the first dialog is still open, so it is checked
        // before Escape closes that one.
        Answer([&](WindHandle now) {
            EXPECT_EQ(6, blocks[1].err);
            Press(now, vkEscape);
        });
    });
    WindowsFixture::Pump();
    EXPECT_EQ(kErrCancelled, blocks[0].err);
    GetDialogService()->Release();
}

TEST_F(FileDialogThreadTest, WhatCannotWaitIsAskedOverAnotherDialog) {
    MgErr errs[2] = {};
    Answer([&](WindHandle window) {
        FileDialogRequest other = request;
        PathRef chosen;
        // Another dialog is open, so this fails with 6 at once and needs no answer.
        errs[0] = FileDialogSinglePath(other, &chosen);
        // The flag is set on a copy, so the outer request stays as it was.
        other.opensOverOthers = true;
        AnswerNext(window, [](WindHandle above) { Press(above, vkEscape); });
        errs[1] = FileDialogSinglePath(other, &chosen);
        // Closing the upper dialog must not make the lower one count as closed.
        EXPECT_TRUE(FileDialogIsOpen());
        Press(window, vkEscape);
    });
    PathRef chosen;
    EXPECT_EQ(kErrCancelled, FileDialogSinglePath(request, &chosen));
    EXPECT_EQ(6, errs[0]);
    EXPECT_EQ(kErrCancelled, errs[1]);
    EXPECT_FALSE(FileDialogIsOpen());
}

TEST_F(FileDialogThreadTest, PatternsStandBetweenSemicolons) {
    // An empty pattern fits nothing, whether it stands between two semicolons or is the whole
    // text.
    EXPECT_TRUE(FitsPatterns("a.txt", "*.log;;*.txt"));
    EXPECT_FALSE(FitsPatterns("a.vi", "*.log;;*.txt"));
    EXPECT_FALSE(FitsPatterns("a.vi", ""));
}

using RecentFoldersTest = ConfigTest;

TEST_F(RecentFoldersTest, SettingsKeepThem) {
    const auto made = [&](const std::string& name) {
        std::filesystem::create_directory(folder / name);
        return PathRef(folder / name, PathRefFormatUnix());
    };
    Put("[testRT]\n");
    RecentFolders folders(kRecentFoldersSetting);
    folders.Load();
    // Adds more than the list keeps, so "old" has to drop out. The colon in "a:b" has to survive
    // being written and read.
    for (const char* name : {"old", "a:b", "c", "d", "e", "f", "gone", "new"}) folders.Add(made(name));
    EXPECT_EQ(0, folders.Save());
    std::filesystem::remove(folder / "gone");
    folders.Load();
    // Of the eight, "old" was pushed out and "gone" is no longer on the disk when loading. The six
    // left run from the oldest to the newest.
    ASSERT_EQ(6u, folders.List().size());
    EXPECT_EQ("a:b", folders.List().front().ElementName());
    EXPECT_EQ("new", folders.List().back().ElementName());

    while (!folders.List().empty()) folders.Remove(folders.List().front());
    // Saving an empty list has to take the entry out of the settings, and not leave the old
    // folders there.
    EXPECT_EQ(0, folders.Save());
    EXPECT_EQ(std::string::npos, Text().find("token92"));
}

}  // namespace
