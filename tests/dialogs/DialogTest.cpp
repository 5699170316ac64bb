/*
 * Loads dialogs from resources and operates them both as a user does, with keys and clicks, and as
 * a program does, by item numbers. The fixture's dialog has a procedure that notes changed items
 * and ends the dialog with the item's number, so the result of DlgBoxLoop tells which event
 * arrived. That loop blocks; what the user does is registered with Answer before and runs inside
 * it. Keys and clicks take effect when events are pumped, so Pump stands between an input and a
 * check of its result. Later tests use the ready-made dialogs for times, pictures, colours,
 * properties and options in the same way.
 */
#include "actions/Above.h"
#include "dialogs/Dialogs.h"

#include <set>

#include "AppTexts.h"
#include "DebugCapture.h"
#include "QXManager/Colors.h"
#include "QXManager/Fonts.h"
#include "QXManager/TextRecord.h"
#include "QXManager/Zone.h"
#include "TempFolder.h"
#include "context/ContextService.h"
#include "controls/ColorMenu.h"
#include "controls/Ring.h"
#include "controls/String.h"
#include "dialogs/Alerts.h"
#include "dialogs/DialogUser.h"
#include "dialogs/ExportImageDialog.h"
#include "dialogs/OptionsDialog.h"
#include "dialogs/TimeDialog.h"
#include "heapobjs/DDO.h"
#include "heapobjs/DoitPaths.h"
#include "heapobjs/EventContexts.h"
#include "heapobjs/FindPart.h"
#include "heapobjs/Label.h"
#include "heapobjs/PartIds.h"
#include "help/OnlineHelp.h"
#include "mgcore/ResFiles.h"
#include "mgcore/Settings.h"
#include "mgcore/StringUtils.h"
#include "panel/TextOnPanel.h"
#include "panel/VIWindows.h"
#include "panel/WindowPicture.h"
#include "panelmenus/MenuDefinitions.h"
#include "saveload/SavedVI.h"
#include "tdcore/QXDataPtr.h"
#include "tdcore/TDArray.h"
#include "vi/VIDisposal.h"

using namespace std::string_literals;

namespace {

// Keeps dialog 1800 loaded for each test. A test may unload it and put another one into the member
// dialog; TearDown unloads whatever is there at the end.
class DialogThreadTest : public DialogUserTest {
protected:
    // The texts are made before the dialog is loaded and dropped after it is unloaded, and the
    // base class frames both.
    void SetUp() override {
        ASSERT_NO_FATAL_FAILURE(DialogUserTest::SetUp());
        m_texts = std::make_unique<AppTexts>();
        dialog = LoadEngineDialog(1800, Handle, this);
        ASSERT_TRUE(dialog);
    }
    void TearDown() override {
        // Must also cope with a dialog that has gone already, as one test ends after its VI has
        // been disposed of.
        DlgUnload(dialog);
        m_texts.reset();
        DialogUserTest::TearDown();
    }
    // The procedure of the fixture's dialogs; data is the fixture itself. Cancelling ends the
    // dialog with 99. A change of the name is just noted, while a change of another item ends the
    // dialog with that item's number.
    static int32_t Handle(WEvent* event, ObjectHeap* dialog, void* data) {
        auto& test = *static_cast<DialogThreadTest*>(data);
        if (event->what == weDlgCancel) DlgQuit(dialog, 99);
        if (!ItemHasChanged(*event)) return 0;
        test.changed.push_back(ItemEventOf(*event).item);
        // Emptied before it is called, because the callback may run a second dialog with this same
        // procedure, which must not call it again.
        if (test.onChange) std::exchange(test.onChange, nullptr)();
        // Read after the callback: if that ran another dialog, the last entry is the item chosen
        // there.
        if (test.changed.back() != kName) DlgQuit(dialog, uint32_t(test.changed.back()));
        return 0;
    }
    // Clicks the middle of the item and pumps, so the procedure has run when this returns, and the
    // dialog may have ended.
    void ClickItem(int32_t item) const {
        Rect r;
        DlgGetItemRect(dialog, item, &r, 0);
        Click(HeapGetWindow(dialog), (r.left + r.right) / 2, (r.top + r.bottom) / 2);
        WindowsFixture::Pump();
    }

    // Items of dialog 1800. Other dialogs number theirs differently, and tests that load them
    // declare their own constants.
    static constexpr int32_t kName = 1, kFolder = 2, kCancel = 4;
    ObjectHeap* dialog = nullptr;
    std::vector<int32_t> changed;
    // Runs once, at the next change, before the procedure decides whether to end the dialog.
    std::function<void()> onChange;

private:
    std::unique_ptr<AppTexts> m_texts;
};

TEST_F(DialogThreadTest, EndsWithWhatTheUserChose) {
    const DialogKey returnKey = {vkReturn, 0, 0};
    // Makes Return press the folder button, even while the focus is on another button, as the
    // second case shows.
    DlgSetHotKey(dialog, kFolder, &returnKey, -1);
    EXPECT_EQ(kFolder, DlgFindHotKeyItem(dialog, &returnKey));
    DlgSetKbdFocus(dialog, kName, 0, INT_MAX);
    const struct {
        const char* what;
        std::function<void(WindHandle)> act;
        uint32_t result;
    } cases[] = {
        {"Return", [](WindHandle w) { SendKey(w, XK_Return), WindowsFixture::Pump(); }, kFolder},
        {"Return on another button",
         [this](WindHandle w) {
             DlgSetKbdFocus(dialog, kCancel, 0, INT_MAX);
             SendKey(w, XK_Return), WindowsFixture::Pump();
         },
         kFolder},
        {"a click", [this](WindHandle) { ClickItem(kCancel); }, kCancel},
        {"Escape", [](WindHandle w) { SendKey(w, XK_Escape), WindowsFixture::Pump(); }, 99},
        {"the close box", [](WindHandle w) { WSendCloseBox(w); }, 99},
    };
    for (const auto& c : cases) {
        Answer(c.act);
        EXPECT_EQ(c.result, DlgBoxLoop(dialog)) << c.what;
        EXPECT_FALSE(WIsVisible(HeapGetWindow(dialog))) << c.what;
        // Each case gets a newly loaded dialog. The hot key belonged to the one that was unloaded,
        // so it is set again. The lambdas get at the dialog through the fixture and therefore see
        // the new one.
        DlgUnload(dialog);
        dialog = LoadEngineDialog(1800, Handle, this);
        DlgSetHotKey(dialog, kFolder, &returnKey, -1);
    }
}

TEST_F(DialogThreadTest, ExternalCodeOperatesItems) {
    BasicObject* const button = DlgGetItemOfClass(dialog, kFolder, kBooleanClass);
    ASSERT_TRUE(button);
    // An item of another class gives null, so callers can rely on the class of what they get.
    EXPECT_FALSE(DlgGetItemOfClass(dialog, kName, kBooleanClass));
    // ObjBuildDoitPath puts its path into the current context, so the context has to exist first
    // and to outlive the use of the path.
    NewDoEventContext context;
    ASSERT_TRUE(ObjBuildDoitPath(button, {}));
    void* const path = context.First().path;
    EXPECT_EQ(kFolder, DlgObjPathToDItem(dialog, path));
    // A dispatched event takes the same way as one from the user: the procedure runs and notes the
    // item.
    DlgDispatchEvent(dialog, path, kReplyValueChanged, nullptr, 0);
    EXPECT_EQ(std::vector<int32_t>{kFolder}, changed);

    // Static, since a lambda that captures nothing can be a DialogProc and still use it.
    static std::map<int32_t, int32_t> told;  // the item, by the kind of event
    const DialogProc note = [](WEvent* event, ObjectHeap*, void*) {
        if (event->what >= weDlgMouse && event->what <= weDlgHelp) told[event->what] = ItemEventOf(*event).item;
        // The dispatch functions hand on what the procedure returns: 1 for help and 0 for the
        // mouse and the keys, as expected below.
        return int32_t(event->what == weDlgHelp);
    };
    ObjectHeap* const other = LoadEngineDialog(1800, note, nullptr);
    BasicObject* const folder = DlgGetItemOfClass(other, kFolder, kBooleanClass);
    ASSERT_TRUE(ObjBuildDoitPath(folder, {}));
    WEvent key = {};
    EXPECT_EQ(0, DlgDispatchMouseEvent(other, path, 0, &key, 0));
    EXPECT_EQ(0, DlgDispatchKeyEvent(other, path, &key));
    EXPECT_EQ(1, DlgDispatchHelpEvent(folder, 0));
    EXPECT_EQ((std::map<int32_t, int32_t>{{weDlgMouse, kFolder}, {weDlgKey, kFolder}, {weDlgHelp, kFolder}}), told);
    DlgUnload(other);
}

TEST_F(DialogThreadTest, LargeLettersHaveRoom) {
    const int32_t usual = gStandardFonts.dialog;
    // A font of 20 pixels by its X name. Its length goes in front as a byte to make a Pascal
    // string.
    const std::string name = "-misc-fixed-medium-r-normal--20-200-75-75-c-100-iso8859-1";
    gStandardFonts.dialog = TNewFont(ConstPStr((char(name.size()) + name).c_str()), 0, 0, 0);
    ObjectHeap* const large = LoadEngineDialog(1800, Handle, this);
    // The dialog font matters while a dialog is loaded, so the usual one is put back at once. The
    // fixture's dialog was loaded with it and serves for comparison.
    TDisposeFont(std::exchange(gStandardFonts.dialog, usual));
    Rect its, room;
    DlgGetItemRect(dialog, kName, &its, 0);
    DlgGetItemRect(large, kName, &room, 0);
    EXPECT_GT(RectHeight(&room), RectHeight(&its));  // the test's screen is too narrow for a wider one
    DlgUnload(large);
}

TEST_F(DialogThreadTest, ListsAreLowerWhereTheScreenIs) {
    // Dialog 1700 has numbers of its own; kName here hides the fixture's, which is 1.
    constexpr int32_t kList = 1, kName = 2, kFilesCancel = 9, kUsualBottom = 408;
    ObjectHeap* const files = LoadEngineDialog(1700, Handle, this);
    Rect list, name, button;
    DlgGetItemRect(files, kList, &list, 0);
    DlgGetItemRect(files, kName, &name, 0);
    DlgGetItemRect(files, kFilesCancel, &button, 0);
    // The lowest button ends above its usual 408. The list has paid for that, but it is still more
    // than twice as high as a button and doesn't run into the name below it.
    EXPECT_LT(button.bottom, kUsualBottom);
    EXPECT_GT(RectHeight(&list), 2 * RectHeight(&button));
    EXPECT_LE(list.bottom, name.top);
    DlgUnload(files);
}

TEST_F(DialogThreadTest, TextsCanBeReadOnADarkDesktop) {
    uint32_t color = 0, background = 0;
    // The text is a part of the item, so the label has to be found before its record can be asked
    // for the colour.
    TGetFontAndColor(static_cast<Label*>(FindPart(DialogItem(dialog, kName), kTextPart))->textRec, &color, &background);
    EXPECT_GT(color, uint32_t{kNoColor}) << "one of the desktop's colours, like the faces";
}

TEST_F(DialogThreadTest, TheOneBelowMayEndFirst) {
    uint32_t inner = 0;
    // The click on the outer dialog's button calls this from within the outer loop. The inner
    // dialog then runs its own loop on top of it, and the outer one is told to end while the inner
    // one is still open.
    onChange = [&] {  // the click that ends this one opens another one first
        ObjectHeap* const outer = dialog;
        dialog = LoadEngineDialog(1800, Handle, this);
        Answer([&](WindHandle) {
            // Ends the outer dialog with 5 and asks for it to be unloaded. When the inner loop has
            // returned, the outer procedure still calls DlgQuit with 4, the last item noted; the 5
            // must stand nevertheless.
            DlgPostQuit(outer, 5, true);
            WindowsFixture::Pump();
            ClickItem(kCancel);
        });
        inner = DlgBoxLoop(dialog);
    };
    // A copy, because the callback replaces the member with the inner dialog, which TearDown then
    // unloads.
    ObjectHeap* const outer = dialog;
    Answer([this](WindHandle) { ClickItem(kFolder); });
    EXPECT_EQ(5u, DlgBoxLoop(outer));
    EXPECT_EQ(uint32_t{kCancel}, inner);
    EXPECT_FALSE(IsValidObjHeap(outer)) << "it was to be unloaded";
    // Unloading once more what is already gone must do no harm.
    DlgUnload(outer);
}

TEST_F(DialogThreadTest, QuestionsComeInFrontOfEveryDialogThatIsOpen) {
    const Rect place = {300, 300, 400, 400};
    // A window like one that a program shows: modal, and in front of other modal ones. A question
    // that opened behind it could not be answered.
    constexpr uint32_t kStyle = kModalStyle | kFrontModalStyle | kDecoratedStyle;
    const WindHandle ofProgram = WCreateEx(kStyle, nullptr, nullptr, &place, 0, 1, 0, 0);
    WindowsFixture::Pump();
    const auto answer = [=](WindHandle) {
        WindHandle front = nullptr;
        EXPECT_TRUE(WGetFrontModal(&front));
        EXPECT_NE(ofProgram, front) << "which alone gets the mouse and the keys";
        // Goes through the windows from the front and closes the first visible modal one that
        // isn't the program's.
        for (WindHandle at = WFirstWindow(); at; at = WNextWindow(at))
            if (at != ofProgram && WIsVisible(at) && WGetStyle(at) & kModalStyle) return Press(at, vkEscape);
    };
    Answer(answer);
    EXPECT_EQ(0, AskUser("Really?", {"No", "Yes"}, 1));
    Answer(answer);
    ATime128 time = {};
    // 43 is the result of a time dialog that was cancelled.
    EXPECT_EQ(43, PickTimeDialog(&time));
    WDestroy(ofProgram);
}

TEST_F(DialogThreadTest, ATimeThatNobodyChangesStaysExact) {
    // Central European time: summer time ends on the last Sunday of October, when 3:00 becomes
    // 2:00 and the hour from 2:00 to 3:00 comes twice.
    const Zone berlin("CET-1CEST,M3.5.0,M10.5.0/3");
    constexpr int64_t kHalfPastTwo = 3718488600;  // for the second time in that night, when the clocks went back
    constexpr uint64_t kFraction = 0x123456789ABCDEF0;
    ATime128 time = {kFraction, kHalfPastTwo};
    // Return without any change must give back the very same time. Put together again from what is
    // shown, 2:30 could mean either of two moments, and the fraction would be lost.
    Answer([](WindHandle shown) { Press(shown, vkReturn); });
    EXPECT_EQ(0, PickTimeDialog(&time));
    EXPECT_EQ(kHalfPastTwo, time.seconds);
    EXPECT_EQ(kFraction, time.fraction);

    constexpr int64_t kFirst = kHalfPastTwo - 3600;
    // Starts one day before the first 2:30 of that night. Typing 31 changes the day from the 30th,
    // and of the two moments that are possible then, the earlier one is expected, 3600 seconds
    // before kHalfPastTwo.
    time.seconds = kFirst - 86400;
    Answer([](WindHandle window) {
        for (const KeySym key : {XK_3, XK_1, XK_Return}) SendKey(window, key), WindowsFixture::Pump();
    });
    EXPECT_EQ(0, PickTimeDialog(&time));
    EXPECT_EQ(kFirst, time.seconds) << "it was summer time";
}

TEST_F(DialogThreadTest, MayTakeAWindowThatThereIs) {
    // 20 by 20 at first. The dialog makes the window as large as it needs, but leaves its top at
    // 70.
    const Rect place = {70, 60, 90, 80};
    const WindHandle window = WCreateEx(kCloseBoxStyle, nullptr, nullptr, &place, 0, 1, 0, 0);
    ObjectHeap* const other = DlgLoadEx(MGApp()->GetAppResFile(), 1800, nullptr, 0, Handle, this, window, 0);
    ASSERT_TRUE(other);
    EXPECT_EQ(window, HeapGetWindow(other));
    Rect now;
    WGetContentRect(window, &now);
    EXPECT_EQ(70, now.top);
    EXPECT_GT(RectWidth(&now), 300);
    // The dialog takes over the window it is given: unloading destroys it.
    DlgUnload(other);
    EXPECT_FALSE(WIsWindow(window));
}

TEST_F(DialogThreadTest, AnItemGetsTheKeysBackWithTheWindow) {
    DlgSetKbdFocus(dialog, kName, 0, INT_MAX);
    DlgShow(dialog, true);
    WEvent event = {};
    event.window = HeapGetWindow(dialog);
    // In this order: without the window's focus no item has the keys, so 0 is reported; when it
    // returns, the name must have them again without being asked for.
    for (const int32_t what : {weKillFocus, weSetFocus}) {
        event.what = what;
        WSendEvent(&event);
        EXPECT_EQ(what == weSetFocus ? kName : 0, DlgGetKbdFocus(dialog));
    }
}

// As a program's procedure uses them: it may change its mind, and its keys.
TEST_F(DialogThreadTest, ProceduresDecideLast) {
    // Static for the lambda, which captures nothing, and cleared in case the test is repeated in
    // one process.
    static std::vector<int32_t> keys;
    keys.clear();
    const DialogProc decide = [](WEvent* event, ObjectHeap* dialog, void*) {
        if (event->what != weDlgKey) return 0;
        // The record of a key event is the window event it came from, which has the virtual key.
        const InputEvent& key = static_cast<const WEvent*>(ItemEventOf(*event).record)->input;
        keys.push_back(key.virtualKey);
        // With 0 the key goes on to the item as usual; with 1 the procedure has dealt with it.
        if (key.virtualKey != vkEnter) return 0;
        DlgQuit(dialog, 1);
        // The later call replaces the result of the earlier one, so the loop returns 2.
        DlgQuit(dialog, 2);
        return 1;
    };
    // The procedure is given when a dialog is loaded, so the fixture's dialog has to make way for
    // a new one.
    DlgUnload(dialog);
    dialog = LoadEngineDialog(1800, decide, nullptr);
    DlgSetKbdFocus(dialog, kName, 0, INT_MAX);
    Answer([](WindHandle window) {
        for (const KeySym key : {XK_b, XK_Return}) SendKey(window, key), WindowsFixture::Pump();
    });
    EXPECT_EQ(2u, DlgBoxLoop(dialog));
    // The letter arrives as vkAscii, and the Return key as vkEnter rather than vkReturn.
    EXPECT_EQ((std::vector<int32_t>{vkAscii, vkEnter}), keys);
}

TEST_F(DialogThreadTest, TheItemThatGetsTheKeysBringsItsWindow) {
    const Rect place = {70, 60, 90, 80};
    DlgShow(dialog, true);
    // Opening and destroying another window and then deactivating the dialog's leaves it without
    // activation, so what makes it active below is the call that sets the focus.
    const WindHandle other = WCreateEx(kModalStyle | kDecoratedStyle, nullptr, nullptr, &place, 0, 1, 0, 0);
    WDestroy(other);
    WActivate(HeapGetWindow(dialog), false);
    EXPECT_EQ(0, DlgSetKbdFocus(dialog, kName, 0, INT_MAX));
    EXPECT_EQ(HeapGetWindow(dialog), WActiveDocWind(0));
    // An item that is greyed can't get the keys. The call gives 16, the same as for item 99, which
    // doesn't exist.
    DlgGrayControl(dialog, kFolder, 2);
    EXPECT_EQ(16, DlgSetKbdFocus(dialog, kFolder, 0, INT_MAX));
    EXPECT_EQ(16, DlgSetKbdFocus(dialog, 99, 0, INT_MAX));
}

TEST_F(DialogThreadTest, EndsWhenItsWindowOrItsVIGoes) {
    // Destroying the window ends the loop with 0, but the dialog still has to be unloaded.
    Answer([](WindHandle window) { WDestroy(window); });
    EXPECT_EQ(0u, DlgBoxLoop(dialog));
    DlgUnload(dialog);
    EXPECT_FALSE(IsValidObjHeap(dialog));
    dialog = LoadEngineDialog(1800, Handle, this);
    // Disposing of the VI goes further: the dialog's heap is gone with it, without a call of
    // DlgUnload.
    Answer([this](WindHandle) { DisposeInstrument(*HeapGetVI(dialog)); });
    EXPECT_EQ(0u, DlgBoxLoop(dialog));
    EXPECT_FALSE(IsValidObjHeap(dialog));
    EXPECT_EQ(16, DlgSetKbdFocus(dialog, kName, 0, INT_MAX)) << "as after a question";
}

// A text of the application names the page for each dialog.
TEST_F(DialogThreadTest, DialogsHaveHelp) {
    VirtualInstrument& vi = *HeapGetVI(dialog);
    OnlineHelp help;
    // Nothing names a page for this dialog yet.
    EXPECT_FALSE(FindOnlineHelp(vi, &help));

    // The directory of the test program, which has the resource file and the help book beside it.
    const std::filesystem::path own = std::filesystem::read_symlink("/proc/self/exe").parent_path();
    const TempFolder folder;
    // A copy, since texts are added to the file below.
    std::filesystem::copy_file(own / "standins/qxapp.rsc", folder / "app.rsc");
    PathRef path(folder / "app.rsc", PathRefFormatUnix());
    // Named after the temporary folder, so that it doesn't collide with a page of the book or with
    // another run.
    const std::string page = folder.Path().filename().string() + ".html";
    // A reference to the application's own field: opening the file through it makes the copy the
    // application's resource file. The last line puts the usual one back and closes the copy.
    uint32_t& appFile = static_cast<TestApp*>(MGApp())->resFile;
    const uint32_t usual = appFile;
    ASSERT_EQ(0, ROpenFile(&path, 0, &appFile, nullptr, nullptr));
    // Both are Pascal strings, but the length byte of the damaged one claims 255 bytes where far
    // fewer follow.
    const std::string tag = char(page.size()) + page, damaged = "\xFF" + page;
    EXPECT_EQ(0, RAdd(HandleOf(tag), appFile, FourCC("DLGH"), 1800, nullptr));
    EXPECT_EQ(0, RAdd(HandleOf(damaged), appFile, FourCC("DLGH"), 1801, nullptr));
    // A text now names the page, but a page without a file doesn't count as help.
    EXPECT_FALSE(FindOnlineHelp(vi, &help));  // there is no such page
    const std::filesystem::path book = own / "help/html/Qarnix_Dialogs";
    std::filesystem::create_directories(book);
    std::ofstream(book / page) << "page";
    EXPECT_TRUE(FindOnlineHelp(vi, &help));
    EXPECT_EQ(book / page, help.document.ToString(PathRefFormatUnix()));
    std::filesystem::remove(book / page);
    std::string text;
    // The false length must be limited to the bytes that are there, which gives the whole name and
    // nothing beyond it.
    EXPECT_EQ(0, GetAltHelpTagFromRsc(&text, 1801, HelpTopics::kDialogs));
    EXPECT_EQ(page, text);
    // Topics are kept apart: the text for a dialog isn't found among those for errors.
    EXPECT_NE(0, GetAltHelpTagFromRsc(&text, 1800, HelpTopics::kErrors));
    RCloseFile(std::exchange(appFile, usual));
}

TEST_F(DialogThreadTest, ItemsHaveValues) {
    DlgSetCtrlValText(dialog, kName, "a name");
    uint8_t text[256] = {};
    EXPECT_EQ(0, DlgGetCtrlVal(dialog, kName, kPStrValue, text));
    // The \6 is the length. The buffer was cleared, so the text also ends with a zero and can be
    // compared as a C string.
    EXPECT_STREQ("\6a name", reinterpret_cast<const char*>(text));
    const int32_t number = 3;
    EXPECT_EQ(16, DlgSetCtrlVal(dialog, kFolder, kCTextValue, "x")) << "a button has no text for a value";
    EXPECT_EQ(16, DlgSetCtrlVal(dialog, 9, 3, &number)) << "there is no such item";
    // A Pascal string has room for 255 bytes, so the rest of the 300 is dropped when the value is
    // read.
    DlgSetCtrlValText(dialog, kName, std::string(300, 'x'));
    EXPECT_EQ(0, DlgGetCtrlVal(dialog, kName, kPStrValue, text));
    EXPECT_EQ(255, text[0]);
    for (const uint32_t code : {kStringValue, kStringByAddressValue}) {
        // For both codes the argument is the address of a handle. The caller keeps the one it gave
        // and owns the one it got, so both are disposed of below.
        LStrHandle given = nullptr, taken = nullptr;
        EXPECT_EQ(0, StdStringToLStrHandleSafe("a string", &given));
        EXPECT_EQ(0, DlgSetCtrlVal(dialog, kName, code, &given));
        EXPECT_EQ(0, DlgGetCtrlVal(dialog, kName, code, &taken));
        EXPECT_EQ("a string", LStrHandleToStdString(taken));
        for (const LStrHandle text : {given, taken}) DSDisposeHandle(reinterpret_cast<UHandle>(text));
    }

    // What the user is typing counts, and who can't have the keys any more gives them away.
    DlgShow(dialog, true);
    DlgSetCtrlValText(dialog, kName, "");
    DlgSetKbdFocus(dialog, kName, 0, INT_MAX);
    EXPECT_EQ(kName, DlgGetKbdFocus(dialog));
    SendKey(HeapGetWindow(dialog), XK_b);
    WindowsFixture::Pump();
    // The value contains what has been typed although the item still has the keys.
    EXPECT_EQ("b", DlgGetCtrlValText(dialog, kName));
    DlgSetKbdFocus(dialog, kFolder, 0, INT_MAX);
    // Greying the item that has the keys passes them on to the name.
    DlgGrayControl(dialog, kFolder, 2);
    EXPECT_EQ(kName, DlgGetKbdFocus(dialog));
    EXPECT_EQ("b", DlgGetCtrlValText(dialog, kName));
}

TEST_F(DialogThreadTest, ListsAreFilledAndRowsChosen) {
    constexpr int32_t kFiles = 1;
    ObjectHeap* const files = LoadEngineDialog(1700, nullptr, nullptr);
    ASSERT_TRUE(files);
    // The layout of a list of Pascal strings: a count of 4 bytes, lowest first, and then 2 + 3 + 3
    // bytes for "a", "bc" and "de", 12 in all.
    const UHandle names = DSNewHClr(4 + 8);
    std::memcpy(*names, "\3\0\0\0\1a\2bc\2de", 12);
    // Of 0x1000007 just the symbol 7 is read back. The bit above it is set by
    // DlgSetListItemGlyphFlags, which further down turns 5 into 0x1000005.
    EXPECT_EQ(0, DlgInsertListItem(files, kFiles, -1, AsPStr("before"), 0x1000007));
    EXPECT_EQ(7, DlgGetListItemGlyph(files, kFiles, 0));
    // Disables the row so that the replacement can be checked: neither its state nor its symbol
    // may pass to the new row 0.
    DlgEnableListItem(files, kFiles, 0, 0);
    EXPECT_EQ(0, DlgReplaceList(files, kFiles, reinterpret_cast<CPStrHandle>(names)));
    EXPECT_EQ(0, DlgGetListItemGlyph(files, kFiles, 0)) << "that was the row before";
    EXPECT_TRUE(DlgIsListItemEnabled(files, kFiles, 0));
    DSDisposeHandle(names);
    EXPECT_EQ(3, DlgGetListRowCount(files, kFiles));
    // Row 7 doesn't exist and row 2 is named twice, so two rows end up selected, 1 and 2.
    const int32_t wanted[] = {2, 1, 7, 2}, symbols[] = {5, 6};
    EXPECT_EQ(0, DlgSelectMultiListItems(files, kFiles, 4, wanted, 1));
    EXPECT_EQ(2, DlgGetNumSelectedListItems(files, kFiles)) << "there is no row 7";
    int32_t row = 0;
    uint8_t text[256] = {};
    // With several rows selected, this gives the first of them, row 1 with "bc".
    EXPECT_EQ(1, DlgGetSelectedListItemText(files, kFiles, &row, text));
    EXPECT_EQ(row, 1);
    EXPECT_STREQ("\2bc", reinterpret_cast<const char*>(text));
    std::vector<int32_t> rows;
    std::vector<std::string> texts;
    // The order in which rows are chosen doesn't matter; they are read back from top to bottom as
    // 0 and 2.
    EXPECT_EQ(1, DlgSetSelectedListItems(files, kFiles, {2, 0}, 1));
    EXPECT_EQ(1, DlgGetSelectedListItems(files, kFiles, &rows, &texts));
    EXPECT_EQ((std::vector<int32_t>{0, 2}), rows);
    EXPECT_EQ((std::vector<std::string>{"a", "de"}), texts);
    // Two symbols from row 2 on: row 2 gets the 5, and for the 6 there is no row left.
    EXPECT_EQ(0, DlgMCListChangeGlyphs(files, kFiles, 2, 2, symbols, 0));
    EXPECT_EQ(5, DlgGetListItemGlyph(files, kFiles, 2));
    DlgSetListItemGlyphFlags(files, kFiles, 2, 1);
    EXPECT_EQ(0x1000005, DlgGetListItemGlyph(files, kFiles, 2));
    DlgShow(files, true);
    DlgSetSelectedListItem(files, kFiles, 2, 0);
    DlgSetKbdFocus(files, kFiles, 0, 0);
    // The selection is anchored at row 2. The first Shift and Up selects 1 and 2, the second 0 to
    // 2, although the selection was cleared in between: clearing keeps both the anchor and the
    // place that the keys have reached.
    for (const std::vector<int32_t>& extended : {std::vector{1, 2}, {0, 1, 2}}) {
        SendKey(HeapGetWindow(files), XK_Up, ShiftMask);
        WindowsFixture::Pump();
        DlgGetSelectedListItems(files, kFiles, &rows, nullptr);
        EXPECT_EQ(extended, rows) << "Shift extends from there";
        DlgClearListSelection(files, kFiles);  // which changes nothing about that
    }
    DlgSetSelectedListItem(files, kFiles, 2, 0);
    SendKey(HeapGetWindow(files), XK_Up);
    WindowsFixture::Pump();
    DlgGetSelectedListItems(files, kFiles, &rows, nullptr);
    EXPECT_EQ(std::vector{1}, rows) << "keys go on from there, too";
    DlgClearListSelection(files, kFiles);
    // Without a selection the call gives 0, row -1 and an empty text instead of leaving the old
    // ones.
    EXPECT_EQ(0, DlgGetSelectedListItemText(files, kFiles, &row, text));
    EXPECT_EQ(row, -1);
    EXPECT_EQ(0, text[0]);

    EXPECT_EQ(2, DCOIdToDItem(files, DItemToDCOId(files, 2)));
    Rect name, before, other, otherBefore;
    DlgGetItemRect(files, 2, &before, 0);
    DlgGetItemRect(files, 3, &otherBefore, 0);
    // 500 wide, so an item in the middle is as far from the left edge as from the right one. The
    // tolerance of 1 is for widths that can't be halved evenly.
    const Rect middle = {0, 0, 300, 500};
    DlgCenterItemsInRect(files, 2, 2, 2, &middle);
    DlgGetItemRect(files, 2, &name, 0);
    DlgGetItemRect(files, 3, &other, 0);
    EXPECT_EQ(RectWidth(&name), RectWidth(&before));
    EXPECT_NEAR(name.left, 500 - name.right, 1);
    // Centring item 2 takes item 3 along by the same distance, so the layout is kept.
    EXPECT_EQ(name.top - before.top, other.top - otherBefore.top) << "everything moves";
    DlgUnload(files);
}

TEST_F(DialogThreadTest, ItemsOfRingsStayDisabledWhenOthersComeBeforeThem) {
    constexpr int32_t kPlaces = 3;
    ObjectHeap* const files = LoadEngineDialog(1700, nullptr, nullptr);
    ASSERT_TRUE(files);
    EXPECT_EQ(0, DlgClearRingItems(files, kPlaces));
    // The last argument disables the item. It is inserted at 0, and "a" then goes in front of it,
    // so the mark has to move with "b" to place 1.
    EXPECT_EQ(0, DlgInsertRingItem(files, kPlaces, ConstPStr("\1b"), nullptr, 0, true));
    // A place beyond the end, such as INT_MAX, appends.
    EXPECT_EQ(0, DlgInsertRingItem(files, kPlaces, ConstPStr("\1c"), nullptr, INT_MAX, false));
    EXPECT_EQ(0, DlgInsertRingItem(files, kPlaces, ConstPStr("\1a"), nullptr, 0, false));
    const auto* const ring = static_cast<const StdRing*>(DialogItem(files, kPlaces));
    for (int32_t i = 0; i < 3; i++) EXPECT_EQ(i == 1, ring->RingItemDisabled(i)) << i;
    DlgUnload(files);
}

TEST_F(DialogThreadTest, ADoubleClickOnTheSelectedRowIsAChange) {
    constexpr int32_t kFiles = 1;
    int32_t changes = 0;
    // The count is reached through the data pointer, as the procedure can't capture it.
    const DialogProc count = [](WEvent* event, ObjectHeap*, void* changes) {
        *static_cast<int32_t*>(changes) += ItemHasChanged(*event);
        return 0;
    };
    ObjectHeap* const files = LoadEngineDialog(1700, count, &changes);
    ASSERT_TRUE(files);
    EXPECT_EQ(0, DlgInsertListItem(files, kFiles, 0, ConstPStr("\4only"), 0));
    DlgShow(files, true);
    Rect list;
    DlgGetItemRect(files, kFiles, &list, 0);
    // Clicks the first row and gives the number of changes that this click alone caused.
    const auto click = [&] {
        changes = 0;
        Click(HeapGetWindow(files), list.left + 20, list.top + 8);
        WindowsFixture::Pump();
        return changes;
    };
    EXPECT_GT(click(), 0) << "it is selected";
    // The second click on the same row makes a double click. The selection stays as it was, yet
    // the procedure must hear of it, since that is how a row is opened.
    EXPECT_GT(click(), 0);
    int32_t row = -1;
    EXPECT_EQ(1, DlgGetDoubleClickListItem(files, kFiles, &row));
    EXPECT_EQ(0, row);
    DlgUnload(files);
}

// SaveVI takes the code of the VI as a template argument. The dialog just shows the panel, so the
// function does nothing but hand its state back.
int64_t NeverRuns(DSHeader*, QE*, int64_t state) {
    return state;
}

TEST_F(DialogThreadTest, OtherLibrariesHaveVIsForTheirs) {
    const StartTypes types;
    ASSERT_EQ(0, GetContextService()->Acquire());
    const TempFolder folder;
    // Item 1 is a number and item 2 a table of strings with two dimensions. The first value is 7
    // with the highest byte first; the s suffix keeps the zeros in front of it.
    const SavedMore items = {.terminals = {{GetInt32TDR(), false}, {MakeArrayTD(2, GetStringTDR()), false}},
                             .firstValue = "\0\0\0\7"s};
    SaveVI<NeverRuns>(folder, "ask.vi", 1, nullptr, 0, true, false, items);
    const std::string bytes = folder.Read("ask.vi");
    uint32_t file = 0;
    ASSERT_EQ(0, RCreateMemFile(&file, 0, 0));
    // The resource of the dialog is a whole VI. Number 8 gets just the first half of the bytes, to
    // stand for a damaged one.
    ASSERT_EQ(0, RAdd(HandleOf(bytes), file, FourCC("DLG3"), 7, AsPStr("Ask")));
    ASSERT_EQ(0, RAdd(HandleOf(bytes.substr(0, bytes.size() / 2)), file, FourCC("DLG3"), 8, AsPStr("Half")));
    // Loaded twice from one resource, to show that each has data of its own: after 40 is set in
    // the first, the second still has the 7 that was saved.
    ObjectHeap* const two[] = {DlgLoad(file, 7, nullptr, kModalStyle | kDecoratedStyle, Handle, this),
                               DlgLoad(file, 7, nullptr, kModalStyle | kDecoratedStyle, Handle, this)};
    ASSERT_TRUE(two[0] && two[1]);
    int32_t number = 40;
    EXPECT_EQ(0, DlgSetCtrlVal(two[0], 1, kRowValue, &number));
    EXPECT_EQ(0, DlgGetCtrlVal(two[1], 1, kRowValue, &number));
    EXPECT_EQ(7, number) << "as it was saved";
    EXPECT_EQ(0, DlgGetCtrlVal(two[0], 1, kRowValue, &number));
    EXPECT_EQ(40, number);
    DDO* const table = DialogItem(two[0], 2);
    // Writes straight into the table's data: one row with two columns, of which the second becomes
    // "b".
    QXDataPtr cells{MakeArrayTD(2, GetStringTDR()), table->owner->DataPtr(table, 0)};
    ASSERT_EQ(0, cells.SetArraySize2D(1, 2));
    EXPECT_EQ(0, cells.Element(1).SetString("b"));
    // Reading the value gives the cells as an array of the same type, which this local copy holds
    // and frees.
    QXLocalArray texts(cells.type);
    EXPECT_EQ(0, DlgGetCtrlVal(two[0], 2, kCTextValue, texts.data));
    ASSERT_EQ(2, texts.ArrayElementCount());
    std::string second;
    EXPECT_EQ(0, texts.Element(1).GetString(&second));
    EXPECT_EQ("b", second);
    Rect item;
    DlgGetItemRect(two[0], 1, &item, 0);
    EXPECT_TRUE(item.top == 10 && item.left == 10) << item.top << ' ' << item.left;
    // Places of items are those in the window, whichever part of the panel it shows.
    DialogItem(two[0], 1)->OffsetBy({40, 70});
    // The item has moved in the panel and the origin by as much the other way. In the window it is
    // still at 10, 10, and that is the place that counts.
    SetPaneOrigin(DialogRoot(two[0])->GetPane(), {-40, -70});
    DlgGetItemRect(two[0], 1, &item, 0);
    EXPECT_TRUE(item.top == 10 && item.left == 10) << item.top << ' ' << item.left;
    DOffsetRect(&item, 15, 5);
    DlgMoveItemTo(two[0], 1, &item);
    Rect now;
    DlgGetItemRect(two[0], 1, &now, 0);
    EXPECT_TRUE(DEqualRect(&item, &now)) << now.top << ' ' << now.left;
    // Fits the window round item 1 with a margin of 8, so the item is found at 8, 8 afterwards.
    DlgFitWindowToItems(two[0], 1, 1, 8, nullptr);
    DlgGetItemRect(two[0], 1, &now, 0);
    EXPECT_TRUE(now.top == 8 && now.left == 8) << now.top << ' ' << now.left;
    uint8_t title[256];
    WGetTitle(HeapGetWindow(two[0]), title);
    // The title comes from the name of the resource.
    EXPECT_EQ("Ask", PStrToStdString(title));
    Answer([](WindHandle w) { SendKey(w, XK_Escape), WindowsFixture::Pump(); });
    EXPECT_EQ(99u, DlgBoxLoop(two[0]));
    for (ObjectHeap* const one : two) DlgUnload(one);
    {
        const DebugCapture capture;
        // Half a VI must give null and a warning rather than a dialog that works in part.
        EXPECT_FALSE(DlgLoad(file, 8, nullptr, kModalStyle, Handle, this));
        EXPECT_TRUE(capture.Has(kDWarn, "dialog 8 is damaged"));
    }
    EXPECT_EQ(0, RCloseFile(file));
    GetContextService()->Release();
}

TEST_F(DialogThreadTest, ProceduresDrawAndOperateItemsOfTheirOwn) {
    // A dialog can also be described by text. Items are numbered in the order of their lines, so
    // the button is 1 and the user's item is 2.
    constexpr std::string_view kText = "dialog 5 \"Own\"\nbutton 10 60 60 20 \"OK\"\nuser 10 10 60 40\n";
    static constexpr int32_t kOwn = 2;
    uint32_t file = 0;
    ASSERT_EQ(0, RCreateMemFile(&file, 0, 0));
    const UHandle data = DSNewHandle(kText.size());
    std::memcpy(*data, kText.data(), kText.size());
    ASSERT_EQ(0, RAdd(data, file, FourCC("DLG3"), 5, nullptr));
    std::set<int32_t> seen;
    const DialogProc operate = [](WEvent* event, ObjectHeap*, void* seen) {
        // Just the events for items that the procedure runs itself are of interest; for others the
        // usual handling goes on.
        if (event->what < weDlgUserMouse || event->what > weDlgUserDraw) return 0;
        // A copy of what the event carries. The reply is written into the copy, so it has to be
        // copied back into the event below, or nobody would see it.
        DialogItemEvent item = ItemEventOf(*event);
        EXPECT_EQ(kOwn, item.item);
        const bool isMouse = event->what == weDlgUserMouse;
        // The record is a ToolRecord for mouse events alone, so the kind of event is checked
        // first.
        const bool isPress = isMouse && static_cast<const ToolRecord*>(item.record)->kind == kPressTool;
        // The pointer may lie above the item from the start.
        if (!isMouse || isPress) static_cast<std::set<int32_t>*>(seen)->insert(event->what);
        // Answering a press with an action is what makes weDlgUserDoit follow, which the test
        // expects after the click. Moves of the pointer ask for nothing.
        item.reply = isPress ? uint32_t{kButtonAction} : 0;
        std::memcpy(event->data, &item, sizeof item);
        return 1;
    };
    ObjectHeap* const own = DlgLoad(file, 5, nullptr, kModalStyle | kDecoratedStyle, operate, &seen);
    ASSERT_TRUE(own);
    DlgShow(own, true);
    WindowsFixture::Pump();
    // Showing the dialog has drawn the item and done nothing else with it.
    EXPECT_EQ(std::set<int32_t>{weDlgUserDraw}, seen);
    Click(HeapGetWindow(own), 30, 30);
    WindowsFixture::Pump();
    EXPECT_EQ((std::set<int32_t>{weDlgUserMouse, weDlgUserDoit, weDlgUserDraw}), seen);
    DlgUnload(own);
    EXPECT_EQ(0, RCloseFile(file));
}

TEST_F(DialogThreadTest, ATimeIsChosenByItsParts) {
    // Half a second after 23:59:58 on 31 December 2024. A change of the day must leave the half
    // second alone.
    const QXDateRec date = {0.5, 58, 59, 23, 31, 12, 2024, 0, 0, -1};
    ATime128 time;
    ASSERT_EQ(0, QXDateRecToATime128(&date, false, &time));
    const ATime128 before = time;
    Answer([](WindHandle window) {
        // Digits go into the day first: 30 instead of 31 is one day, or 86400 seconds, less.
        for (const KeySym key : {XK_3, XK_0, XK_Return}) SendKey(window, key), WindowsFixture::Pump();
    });
    EXPECT_EQ(0, PickTimeDialog(&time));
    EXPECT_EQ(ATime128GetSeconds(&before) - 86400, ATime128GetSeconds(&time));
    EXPECT_EQ(ATime128GetFraction(&before), ATime128GetFraction(&time));
    time = before;
    Answer([](WindHandle window) {
        // There is no 45th, so the field ends up at 31, and Down takes it to 30.
        for (const KeySym key : {XK_4, XK_5, XK_Down, XK_Return}) SendKey(window, key), WindowsFixture::Pump();
    });
    EXPECT_EQ(0, PickTimeDialog(&time));
    EXPECT_EQ(ATime128GetSeconds(&before) - 86400, ATime128GetSeconds(&time)) << "the day before the 31st";
    Answer([](WindHandle window) { Press(window, vkEscape); });
    EXPECT_EQ(43, PickTimeDialog(&time));
    Answer([](WindHandle window) {
        // Where the button for the present time is in the window.
        constexpr int kNowH = 312, kNowV = 53;
        Click(window, kNowH, kNowV);
        WindowsFixture::Pump();
        SendKey(window, XK_Return);
        WindowsFixture::Pump();
        // If Return hasn't closed the dialog, Escape does, and the test fails with 43 instead of
        // waiting without end.
        if (WIsVisible(window)) Press(window, vkEscape);
    });
    EXPECT_EQ(0, PickTimeDialog(&time)) << "now, and that's all";
    EXPECT_LT(ATime128GetSeconds(&before), ATime128GetSeconds(&time));
}

TEST_F(DialogThreadTest, APictureOfAControlIsSaved) {
    // Items of the dialog that exports pictures. Item 1, which is clicked by its number below,
    // chooses the format again that isn't a drawing.
    enum : int32_t { kDrawing = 2, kClipboard = 5, kFile = 6, kPath = 7, kHideGrid = 8 };
    const TempFolder folder;
    // Static, so that the lambda can use it without a capture. The name has no ending; the file is
    // found as picture.bmp, so the dialog adds it.
    static std::string path;
    path = folder / "picture";
    Answer([](WindHandle window) {
        ObjectHeap* const shown = HeapFromWindow(window);
        const auto click = [=](int32_t item) {
            Rect r;
            DlgGetItemRect(shown, item, &r, 0);
            Click(window, r.left + 6, (r.top + r.bottom) / 2);
            WindowsFixture::Pump();
        };
        const auto isOn = [=](int32_t item) {
            uint8_t on = false;
            DlgGetCtrlVal(shown, item, kBooleanValue, &on);
            return on != 0;
        };
        EXPECT_TRUE(isOn(kClipboard));
        EXPECT_TRUE(DialogItem(shown, kHideGrid)->IsHidden()) << "it is no graph";
        // Choosing a drawing moves the target from the clipboard to the file, and this stays so
        // when the other format is chosen again.
        click(kDrawing);
        EXPECT_TRUE(isOn(kFile)) << "no program takes drawings from the clipboard";
        click(1);
        const AutoPath file(PathRef(path, PathRefFormatUnix()));
        Path its = file;
        EXPECT_EQ(0, DlgSetCtrlVal(shown, kPath, kPathValue, &its));
        SendKey(window, XK_Return);
    });
    ShowExportImageDialog(DialogItem(dialog, kFolder));
    // BM are the first two bytes of a bitmap file.
    EXPECT_EQ("BM", folder.Read("picture.bmp").substr(0, 2));
}

TEST_F(DialogThreadTest, ColorsAreMixed) {
    constexpr int32_t kMoreColors = 1000, kSample = 6;
    // Static, because the function given to the menu can't capture. It gets the colour when the
    // user has agreed.
    static uint32_t chosen;
    const auto take = [](uint32_t fore, uint32_t, uint32_t, void*) {
        chosen = fore;
        return 0;
    };
    ColorMenuSetup(0x102030, 0, kPicksForeground, take, nullptr);
    Answer([](WindHandle window) {
        double sample = 0;
        ObjectHeap* const shown = HeapFromWindow(window);
        EXPECT_EQ(0, DlgGetCtrlVal(shown, kSample, kNumberValue, &sample));
        EXPECT_EQ(0x102030, sample);
        // The first field is the red part: 255 turns 0x102030 into 0xFF2030. Tab leaves the field,
        // and the sample is read after that.
        for (const KeySym key : {XK_2, XK_5, XK_5, XK_Tab}) SendKey(window, key), WindowsFixture::Pump();
        DlgGetCtrlVal(shown, kSample, kNumberValue, &sample);
        EXPECT_EQ(0xFF2030, sample);
        SendKey(window, XK_Return);
    });
    // Acts as if the entry for more colours had been chosen in the menu. The dialog runs within
    // this call, so the reaction has to be registered before.
    ColorMenuFinish(kColorMenu, kMoreColors);
    EXPECT_EQ(0xFF2030u, chosen);
    ColorMenuShutdown();
    ShutDownQXMenuMgr();
}

// The user sees one page of them at a time; the next time it is the one that was there when he chose OK.
TEST_F(DialogThreadTest, PropertiesOfVIsHavePages) {
    // Items of the dialog. The name stands for the first page and the panel's size for the second:
    // an item is hidden while its page isn't the one shown.
    enum Item : int32_t { kPages = 1, kName = 5, kPanelSize = 12, kFileSize = 16 };
    static constexpr int32_t kGeneral = 0, kMemoryUsage = 1;
    LoadedVI program(nullptr);
    // Opens the dialog, expects the page first, turns to the page then and leaves with the key
    // last.
    const auto visit = [&](int32_t first, int32_t then, KeySym last) {
        Answer([=](WindHandle window) {
            ObjectHeap* const shown = HeapFromWindow(window);
            const auto expectPage = [=](int32_t page) {
                EXPECT_EQ(page != kGeneral, DialogItem(shown, kName)->IsHidden());
                EXPECT_EQ(page != kMemoryUsage, DialogItem(shown, kPanelSize)->IsHidden());
            };
            expectPage(first);
            EXPECT_EQ("Test.vi", DlgGetCtrlValText(shown, kName));
            EXPECT_NE("-", DlgGetCtrlValText(shown, kPanelSize + 2)) << "its data";
            EXPECT_EQ("-", DlgGetCtrlValText(shown, kFileSize)) << "it has no file";
            // Sets the row and then reports the change by the item's path, as when the user
            // chooses it; the page has changed when the dispatch returns.
            DlgSetCtrlVal(shown, kPages, kRowValue, &then);
            NewDoEventContext context;
            ASSERT_TRUE(ObjBuildDoitPath(DialogItem(shown, kPages), {}));
            DlgDispatchEvent(shown, context.First().path, kReplyValueChanged, nullptr, 0);
            expectPage(then);
            SendKey(window, last);
        });
        EXPECT_EQ(0, ShowVIPropertiesDialog(&program.vi));
    };
    // Escape forgets the page, so the second visit starts on the general one again. Return keeps
    // it, so the third starts on memory usage, and it ends by putting the general page back.
    visit(kGeneral, kMemoryUsage, XK_Escape);
    visit(kGeneral, kMemoryUsage, XK_Return);
    visit(kMemoryUsage, kGeneral, XK_Return);
}

TEST_F(DialogThreadTest, PropertiesOfVIsLeaveWhatWasTyped) {
    constexpr Rect kPlace = {10, 10, 30, 110};
    LoadedVI program(nullptr);
    auto* const text = AddControl<StdString>(MakeFullPanel(program.vi), kStringClass, GetStringTDR(), kPlace);
    AddText(text, kTextPart, kPlace);
    ASSERT_TRUE(OpenFrontPanel(&program.vi, true));
    WindowsFixture::Pump();
    const WindHandle window = HeapGetWindow(program.vi.GetFPHeap());
    // Types into the control without finishing, so the text is still being edited when the dialog
    // opens. Opening and cancelling it must leave the "a" in the control's data.
    Click(window, 50, 20);
    SendKey(window, XK_a);
    WindowsFixture::Pump();
    Answer([](WindHandle shown) { SendKey(shown, XK_Escape); });
    EXPECT_EQ(0, ShowVIPropertiesDialog(&program.vi));
    EXPECT_EQ("a", LStrHandleToStdString(*static_cast<LStrHandle*>(text->owner->DataPtr(text, 0))));
}

TEST_F(DialogThreadTest, ClicksGoRoundTheValuesOfAnOption) {
    // Gets the values that the dialog reports. Static, as the callbacks capture nothing.
    static std::vector<uint32_t> changes;
    changes.clear();
    const auto note = [](uint32_t value) { changes.push_back(value); };
    // An option without names is Off or On. This one starts at 1, so three clicks end at 0. The
    // other starts at 7, beyond its three names, and one click takes it to 2, "high"; the empty
    // name isn't shown.
    const std::vector<DialogOption> options = {{"echo", 1, note}, {"level", 7, note, {"low", "", "high"}}};
    // Escape comes first, when nothing may have been reported. The list isn't cleared between the
    // rounds, so a report from the first one would also spoil the second.
    for (const KeySym last : {XK_Escape, XK_Return}) {
        Answer([=](WindHandle window) {
            ObjectHeap* const shown = HeapFromWindow(window);
            const auto click = [=](int32_t row) {
                Rect r;
                uint8_t text[256] = {};
                DlgGetItemRect(shown, 1, &r, 0);
                // Rows are 17 apart, and 10 below the top lies in the first one.
                Click(window, r.left + 30, r.top + 10 + 17 * row);
                WindowsFixture::Pump();
                DlgGetSelectedListItemText(shown, 1, nullptr, text);
                return PStrToStdString(text);
            };
            EXPECT_EQ("echo (Off)", click(0));
            EXPECT_EQ("echo (On)", click(0));
            EXPECT_EQ("echo (Off)", click(0));
            EXPECT_EQ("level (high)", click(1));
            SendKey(window, last);
        });
        ShowOptionsDialog(options);
        // Return reports the new values in the order of the options, once each, however many
        // clicks it took.
        EXPECT_EQ(last == XK_Return ? std::vector<uint32_t>({0, 2}) : std::vector<uint32_t>(), changes);
    }
}

TEST_F(DialogThreadTest, PanelsLookTheSameWhenTheyAreDrawnOffTheScreenFirst) {
    const Rect place = {40, 20, 200, 300};
    SetSetting(kDrawOffScreen, false);
    DlgSize(dialog, &place);
    DlgShow(dialog, true);
    // The picture drawn directly is the standard; after the setting has changed, the window is
    // invalidated so that it is drawn anew.
    const std::vector<uint32_t> direct = PictureOf(HeapGetWindow(dialog));
    SetSetting(kDrawOffScreen, true);
    WInvalRect(HeapGetWindow(dialog), nullptr);
    EXPECT_TRUE(direct == PictureOf(HeapGetWindow(dialog)));
    // A window far higher than a screen, of which the lowest 100 rows alone are to be drawn. It
    // must get through this and keep its 20000.
    const Rect huge = {0, 0, 20000, 60}, end = {19900, 0, 20000, 60};
    WSize(HeapGetWindow(dialog), &huge, 0, 0);
    WindowsFixture::Pump();
    WInvalRect(HeapGetWindow(dialog), &end);
    WindowsFixture::Pump();
    Rect now;
    WGetContentRect(HeapGetWindow(dialog), &now);
    EXPECT_EQ(20000, RectHeight(&now));
}

}  // namespace
