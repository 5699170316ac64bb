/*
 * Drives the context help window and the online help through real windows and checks what the user
 * or a program gets to see. Help may come later than the mouse move that causes it, so a test
 * moves the mouse and pumps events until the window's picture changes or an event arrives in a
 * queue. The tests find the window by its style, and those that open it close it again before
 * EndProgram. Documents go to a FakeDesktop, which keeps what was opened for the checks.
 */
#include "help/ContextHelp.h"

#include "AppTexts.h"
#include "FakeDesktop.h"
#include "controls/IOName.h"
#include "controls/Refnum.h"
#include "controls/TypeDef.h"
#include "dialogs/Above.h"
#include "dialogs/Dialogs.h"
#include "events/EventRecords.h"
#include "events/ProgramEvents.h"
#include "heapobjs/ObjNames.h"
#include "help/HelpDocuments.h"
#include "help/OnlineHelp.h"
#include "mgcore/PathTexts.h"
#include "panel/Above.h"
#include "panel/EventPanel.h"
#include "panel/TextOnPanel.h"
#include "panel/WindowPicture.h"
#include "qxrt/Help.h"
#include "tdcore/TDContainerRefnum.h"
#include "vi/VIDisposal.h"
#include "vi/VISettings.h"
#include "vicontrols/SubPanel.h"

namespace {

class ContextHelpThreadTest : public EventPanelTest {
protected:
    // Walks the windows from the first on and takes the first visible one that has the on-top
    // style bit, unless its style is exactly kEventHandlerStyle. A hidden help window gives null,
    // which the tests use as their sign that it is closed.
    static WindHandle HelpWindow() {
        for (WindHandle at = WFirstWindow(); at; at = WNextWindow(at)) {
            uint8_t title[256];
            WGetTitle(at, title);
            if (WGetStyle(at) != kEventHandlerStyle && WGetStyle(at) & kOnTopStyle && WIsVisible(at)) return at;
        }
        return nullptr;
    }
    // Lays the text out as an LStr, a 4 byte length and then the bytes with no terminator, and
    // sets it on object, or on boolean when object is null. A failed ASSERT leaves only this
    // function; the calling test goes on.
    void Describe(const std::string& text, BasicObject* object = nullptr) {
        std::vector<uint8_t> description(4 + text.size());
        const auto length = int32_t(text.size());
        std::memcpy(description.data(), &length, 4);
        std::memcpy(description.data() + 4, text.data(), text.size());
        ASSERT_EQ(0, SetObjDescriptionString(object ? object : boolean,
                                             reinterpret_cast<const LStr*>(description.data()), kDescriptionText));
    }
};

TEST_F(ContextHelpThreadTest, ExplainsWhatTheMousePointsAt) {
    Describe("Stops the <B>measurement</B>.\n\n" + std::string(400, 'x'));

    uint8_t on = 1, isShown = 0;
    Point place = {40, 30};
    ControlHelpWindow(&place, &on);
    GetHelpWindowStatus(&place, &isShown);
    EXPECT_EQ(1, isShown);
    EXPECT_TRUE(place.v == 40 && place.h == 30) << place.v << ' ' << place.h;
    const WindHandle help = HelpWindow();
    ASSERT_TRUE(help);
    WindowsFixture::Pump();  // the real mouse may lie somewhere, too
    std::vector<uint32_t> shown = PictureOf(help);
    MoveTo({20, 40});
    EXPECT_TRUE(WindowsFixture::PumpUntil([&] { return PictureOf(help) != shown; })) << "it shows the text";
    Rect after, screen;
    WGetRect(help, &after);
    WGetScreenRect({0, 0}, &screen);
    // The window starts at 40 and may take a third of the screen, or 100 if that is more: on a
    // screen 900 high the bottom is at most 300 + 40 = 340.
    EXPECT_GE(std::max(screen.bottom / 3, 100) + 40, int32_t{after.bottom}) << "the rest is scrolled";
    shown = PictureOf(help);
    Describe("Stops it");
    RefreshContextHelp(boolean);
    // Nothing is pumped in between, so RefreshContextHelp must have redrawn the window by the time
    // it returns.
    EXPECT_NE(shown, PictureOf(help)) << "there is less to say now";
    Rect covered, moved, both;
    WGetContentRect(help, &covered);
    const WindHandle dialog = WCreateEx(kDecoratedStyle, nullptr, nullptr, &covered, 0, 1, 0, 0);
    WindowsFixture::Pump();
    PlaceHelpWindowForDialog(dialog);
    WGetContentRect(help, &moved);
    EXPECT_FALSE(DSectRect(&covered, &moved, &both));
    WDestroy(dialog);
    // This one fills the screen and leaves no free place; the help window must then stay at least
    // partly on it.
    const WindHandle large = WCreateEx(kDecoratedStyle, nullptr, nullptr, &screen, 0, 1, 0, 0);
    WindowsFixture::Pump();
    PlaceHelpWindowForDialog(large);
    WGetContentRect(help, &moved);
    EXPECT_TRUE(DSectRect(&screen, &moved, &both)) << "some of it still shows";
    WDestroy(large);
    ControlHelpWindow(&place, nullptr);
    shown = PictureOf(help);
    ClosePanel(Panel());
    WindowsFixture::Pump();
    EXPECT_FALSE(HelpWindow()) << "there is no panel any more";
    ControlHelpWindow(nullptr, &on);
    WindowsFixture::Pump();
    EXPECT_NE(shown, PictureOf(help)) << "what it explained has gone";
    on = 0;
    ControlHelpWindow(nullptr, &on);
    GetHelpWindowStatus(nullptr, &isShown);
    EXPECT_EQ(0, isShown);
    EndProgram();
}

TEST_F(ContextHelpThreadTest, HidesWhileAModalDialogExplainsNothing) {
    const AppTexts texts;
    uint8_t on = 1;
    ControlHelpWindow(nullptr, &on);
    ASSERT_TRUE(HelpWindow());
    // Handles no event, so whether there is help depends on the item's description alone.
    const auto ignore = [](WEvent*, ObjectHeap*, void*) { return 0; };
    for (const char* const description : {"", "Ends it"}) {
        ObjectHeap* const dialog = LoadEngineDialog(1800, ignore, nullptr);
        ASSERT_TRUE(dialog);
        DDO* const item = DialogItem(dialog, 1);
        ASSERT_TRUE(item);
        Describe(description, item);
        DlgShow(dialog, 1);
        EXPECT_EQ(*description != 0, HelpWindow() != nullptr) << description;
        DlgUnload(dialog);
        // With the dialog gone, placing for the panel's window brings the help back, whichever way
        // the dialog had left it.
        PlaceHelpWindowForDialog(HeapGetWindow(Panel()));
        EXPECT_TRUE(HelpWindow());
    }
    on = 0;
    ControlHelpWindow(nullptr, &on);
    // The same call must not bring back a window that was switched off rather than hidden for a
    // dialog.
    PlaceHelpWindowForDialog(HeapGetWindow(Panel()));
    EXPECT_FALSE(HelpWindow()) << "the user has closed it";
    EndProgram();
}

TEST_F(ContextHelpThreadTest, DialogsMayExplainTheirItemsThemselves) {
    const AppTexts texts;
    uint8_t on = 1;
    int32_t asked = 0;
    ControlHelpWindow(nullptr, &on);
    // Inside the lambda, asked is the parameter, the pointer given to LoadEngineDialog below, and
    // not the variable outside, which isn't captured.
    const auto explain = [](WEvent* event, ObjectHeap*, void* asked) {
        if (event->what != weDlgHelp) return 0;
        *static_cast<int32_t*>(asked) = ItemEventOf(*event).item;
        return 1;
    };
    ObjectHeap* const dialog = LoadEngineDialog(1800, explain, &asked);
    ASSERT_TRUE(dialog);
    Describe("Ends it", DialogItem(dialog, 2));
    DlgShow(dialog, 1);
    WindowsFixture::Pump();
    Rect item;
    DlgGetItemRect(dialog, 2, &item, 0);
    WEvent move = {};
    move.what = weMouseMove;
    move.window = HeapGetWindow(dialog);
    move.input.where = {int16_t(item.top + 5), int16_t(item.left + 5)};
    WSendEvent(&move);
    EXPECT_TRUE(WindowsFixture::PumpUntil([&] { return asked == 2; }));
    DlgUnload(dialog);
    on = 0;
    ControlHelpWindow(nullptr, &on);
    EndProgram();
}

TEST_F(ContextHelpThreadTest, ProgramsHearOfItWhileItsWindowIsClosed) {
    Describe("Stops it");
    uint32_t queue = 0;
    ASSERT_EQ(0, AllocEventQueue(0, &queue));
    const EventRegistration registration = {queue, InterfaceEvent(EventSource(), kContextHelpUpdatedEvent), true};
    ASSERT_EQ(0, ChangeEventRegistrations({&registration, 1}));
    WindowsFixture::Pump();
    MoveTo({20, 40});
    EventQueue::Front front;
    EXPECT_TRUE(WindowsFixture::PumpUntil([&] { return (front = FindEventQueue(queue)->Look(false)).data; }));
    // The registration alone is enough for the help to be worked out; no window opens for it.
    EXPECT_FALSE(HelpWindow());

    // A type definition has the label of the control that it wraps.
    constexpr Rect kPlace = {10, 90, 30, 150};
    auto* const definition = AddControl<TypeDef>(static_cast<SuperCluster*>(HeapExtension(Panel())->root),
                                                 kTypeDefClass, GetBooleanTDR(), kPlace);
    auto* const inner = AddPart<StdBool>(definition, kBooleanClass, kTypeDefControlPart, kPlace);
    inner->typeDesc = definition->typeDesc;
    AddPart<MultiCosmetic>(inner, kMultiCosmeticClass, kButtonPart, kPlace);
    // Both texts belong to the definition and none to inner, although the two cover the same place
    // and the mouse points at both.
    for (const auto& [part, text] : {std::pair{kLabelPart, "stop2"}, std::pair{kCaptionPart, "Stop"}})
        AddText(definition, int16_t(part), {40, 90, 50, 150})
            ->SetText(reinterpret_cast<const uint8_t*>(text), int32_t(std::strlen(text)));
    EventQueue& events = *FindEventQueue(queue);
    // Takes the earlier event off the queue. Otherwise Look(false), which only looks, would find
    // it and end the wait before the new control is explained.
    events.Look(true);
    events.Done();
    MoveTo({20, 100});
    ASSERT_TRUE(WindowsFixture::PumpUntil([&] { return (front = events.Look(false)).data; }));
    const auto& told = *static_cast<const ContextHelpUpdatedD*>(front.data);
    EXPECT_EQ("stop2", StrOf(told.label.Get()));
    EXPECT_EQ("Stop", StrOf(told.caption.Get()));

    // So has a reference that of the name in it.
    constexpr Rect kOfName = {10, 155, 30, 185};
    auto* const device = AddControl<StdRefNum>(static_cast<SuperCluster*>(HeapExtension(Panel())->root), kRefNumClass,
                                               MakeQXObjRefnumTD().Canonical(), kOfName);
    AddText(AddPart<StdTag>(device, kTagClass, kRefnumNamePart, kOfName), kTextPart, kOfName);
    AddText(device, kLabelPart, {40, 155, 50, 185})->SetText(reinterpret_cast<const uint8_t*>("Device"), 6);
    events.Look(true);
    events.Done();
    MoveTo({20, 165});
    ASSERT_TRUE(WindowsFixture::PumpUntil([&] { return (front = events.Look(false)).data; }));
    EXPECT_EQ("Device", StrOf(static_cast<const ContextHelpUpdatedD*>(front.data)->label.Get()));

    // Beside its controls, a panel in a subpanel explains its own VI.
    std::unique_ptr<VirtualInstrument> other(CreateVI(kStandardVI, {}, nullptr));
    MakeFullPanel(*other, {0, 0, 30, 60});
    SetPurgeability(*other, false);  // this test has it
    ASSERT_EQ(0, LStrFromPtr(other->Settings().description.Var(), 5, reinterpret_cast<const uint8_t*>("Pumps")));
    constexpr Rect kBelow = {55, 90, 95, 160};
    auto* const group =
        AddToPane<Grouper>(static_cast<SuperCluster*>(HeapExtension(Panel())->root)->GetPane(), kGrouperClass, kBelow);
    auto* const subPanel = AddPart<StdSubPanel>(group, kSubPanelClass, 0, kBelow);
    AddPart<Cosmetic>(subPanel, kCosmeticClass, kContentPart, kBelow);
    ASSERT_EQ(0, subPanel->Insert(*other));
    events.Look(true);
    events.Done();
    // This point lies in kBelow, where the inserted panel has no control, so the description of
    // its VI is told.
    MoveTo({75, 120});
    ASSERT_TRUE(WindowsFixture::PumpUntil([&] { return (front = events.Look(false)).data; }));
    EXPECT_EQ("Pumps", StrOf(static_cast<const ContextHelpUpdatedD*>(front.data)->description.Get()));
    DestroyEventQueue(queue);
    EndProgram();
}

TEST_F(ContextHelpThreadTest, VIsHaveDocuments) {
    const FakeDesktop desktop;
    const TempFolder folder;
    folder.Write("a page.html", "");
    folder.Write("notes.txt", "");
    OnlineHelp help;
    EXPECT_FALSE(FindOnlineHelp(program->vi, &help));
    PathRef page = P(folder / "a page.html"), notes = P(folder / "notes.txt");
    EXPECT_EQ(0, SetHelpPath(program->vi, &page));
    // LockMask is the X11 state of Caps Lock, which must not keep F1 from being recognized.
    SendKey(window, XK_F1, LockMask);
    WindowsFixture::Pump();
    // The name is escaped for an address, and the quote and bracket behind it show that nothing
    // follows it.
    EXPECT_NE(std::string::npos, desktop.OpenedPage().find("a%20page.html\">")) << "also with Caps Lock on";
    ASSERT_TRUE(FindOnlineHelp(program->vi, &help));
    EXPECT_EQ(0, OpenOnlineHelp(help));
    EXPECT_NE(std::string::npos, desktop.OpenedPage().find("a%20page.html\">")) << desktop.OpenedPage();
    // No file has this whole name, so the part from # on is a place in the page and stays
    // unescaped.
    EXPECT_EQ(0, HelpOpenDocument(P(folder / "a page.html#there"), ""));
    EXPECT_NE(std::string::npos, desktop.OpenedPage().find("a%20page.html#there\">"));
    folder.Write("Line #3.html", "");
    // Here # belongs to the name of an existing file and becomes %23, while the topic is added
    // behind a # of its own.
    EXPECT_EQ(0, HelpOpenDocument(P(folder / "Line #3.html"), "speed"));
    EXPECT_NE(std::string::npos, desktop.OpenedPage().find("Line%20%233.html#speed\">")) << desktop.OpenedPage();
    std::filesystem::create_directory(folder / "guide");
    folder.Write("guide/page.html", "");
    // index.txt names the document that shows the pages of its folder: guide/page.html is opened
    // as guide.htm with the page after a question mark.
    folder.Write("guide/index.txt", "guide.htm");
    folder.Write("guide.htm", "");
    EXPECT_EQ(0, HelpOpenDocument(P(folder / "guide/page.html"), ""));
    EXPECT_NE(std::string::npos, desktop.OpenedPage().find("/guide.htm?guide/page.html\">")) << desktop.OpenedPage();
    // The file exists but isn't of a kind that is opened here, which gives 53; a missing page
    // gives 7.
    EXPECT_EQ(53, HelpOpenDocument(notes, ""));
    EXPECT_EQ(7, HelpOpenDocument(P(folder / "none.html"), ""));
    EXPECT_EQ(1, ControlOnlineHelp(&page, nullptr, 3, nullptr));
    EXPECT_EQ(1, ControlOnlineHelp(nullptr, nullptr, 0, nullptr)) << "there is no usual document here";

    // A book of the engine's own, which another program shows.
    EXPECT_EQ(0, HelpOpenDocument(P(folder / "QXGraphs.chm"), "Strings.html#Tables"));
    EXPECT_EQ("zdhelplauncher://docs/csh?context=qxcore_qxgraphs_strings_tables", desktop.Opened());
    EXPECT_FALSE(HelpDocumentExists(0));
    PathRef url("zdhelplauncher://docs/csh?context=mine#part", PathRefFormatUnix());
    EXPECT_EQ(0, SetHelpPath(program->vi, &url));
    ASSERT_TRUE(FindOnlineHelp(program->vi, &help));
    EXPECT_EQ(0, OpenOnlineHelp(help));
    EXPECT_EQ("zdhelplauncher://docs/csh?context=mine#part", desktop.Opened());

    PathRef relative("a page.html", PathRefFormatUnix());
    LStrHandle topic = nullptr;
    ASSERT_EQ(0, LStrFromPtr(&topic, 6, "topics"));
    const AutoDSHandle<LStrHandle> owned(topic);
    // The path has no folder, so notes, which lies beside the page, is given along with it. All
    // three commands end at the same page and topic.
    for (const int32_t command : {0, 1, 2}) {
        EXPECT_EQ(0, ControlOnlineHelp(&relative, &topic, command, &notes));
        EXPECT_NE(std::string::npos, desktop.OpenedPage().find("a%20page.html#topics\">")) << command;
    }
    EndProgram();
}

}  // namespace
