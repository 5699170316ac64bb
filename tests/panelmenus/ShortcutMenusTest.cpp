/*
 * Drives the shortcut menus of panels, controls and graphs from the opening click to the finished
 * choice. A test first posts the keys for the menu, then opens it with a right click or a Show
 * call, and where a program takes part it answers the questions through an EventStructure. The
 * keys come first because they are held back until a menu is tracked. Events come back from Take
 * under the numbers given at registration, and answering with Done(true) refuses the menu or the
 * choice, while a plain Done lets it go on.
 */
#include "panelmenus/ShortcutMenus.h"

#include <X11/keysym.h>

#include <fstream>

#include "AppTexts.h"
#include "Texts.h"
#include "controls/ArrayOnPanel.h"
#include "graphs/Annotations.h"
#include "graphs/Graph.h"
#include "graphs/GraphDrawing.h"
#include "graphs/MarkMenus.h"
#include "graphs/PlotLegend.h"
#include "heapobjs/Annex.h"
#include "heapobjs/EventContexts.h"
#include "heapobjs/FPDCO.h"
#include "menus/BaseMenu.h"
#include "menus/Menus.h"
#include "mgcore/StringUtils.h"
#include "panel/EventPanel.h"
#include "panel/KeyFocus.h"
#include "panelmenus/MenuDefinitions.h"
#include "panelmenus/MenuRefs.h"
#include "panelmenus/RunTimeMenus.h"
#include "tdcore/TDArray.h"
#include "typedesc/Table.h"
#include "vi/FPDCODataInterface.h"
#include "vi/VIState.h"

namespace {

class ShortcutMenusThreadTest : public EventPanelTest {
protected:
    void SetUp() override {
        EventPanelTest::SetUp();
        ShutDownQXMenuMgr();  // other tests have menus without texts
    }
    void TearDown() override {
        // Members are destroyed only after TearDown, so m_texts still exists while the menus are
        // taken down.
        CleanUpRTMenus();
        ShutDownQXMenuMgr();
        EventPanelTest::TearDown();
    }
    void RightClick(int x, int y) { ::Click(window, x, y, 3); }
    // In the menu that is going to open.
    void ChooseFirst() { Press({XK_Home, XK_Return}); }
    // The first Return opens the submenu of the first item, and the second pair of keys then works
    // inside that submenu.
    void ChooseFirstBelowFirst() { Press({XK_Home, XK_Return, XK_Home, XK_Return}); }
    void ChooseLast() { Press({XK_End, XK_Return}); }
    void ChooseLastBelowFirst() { Press({XK_Home, XK_Return, XK_End, XK_Return}); }
    // Home and Down reach the second item, "Attributes", and Return opens it; the same three keys
    // open the item behind "Color"; the last Home and Return take the first style.
    void ChooseFirstStyle() {  // of an annotation: below "Attributes", behind "Color"
        Press({XK_Home, XK_Down, XK_Return, XK_Home, XK_Down, XK_Return, XK_Home, XK_Return});
    }
    void CloseIt() { Press({XK_Escape, XK_Escape}); }
    // Writes one byte straight into the stored default, so it fits only a control whose data is
    // that wide. The value the control currently has stays as it is, which lets a test see when
    // the default is applied.
    void SetDefault(uint8_t value) {
        *static_cast<uint8_t*>(static_cast<FPDCO*>(boolean->owner)->data->defaultValue.data) = value;
    }
    // Pumps until an event is there and returns its number. If the wait runs out, the negative
    // result of the last Take comes back, which matches no registered number, so the caller's
    // check fails instead of hanging.
    int32_t Next(EventStructure& events) {
        int32_t which = -43;
        WindowsFixture::PumpUntil([&] { return (which = events.Take()) >= 0; });
        return which;
    }

private:
    const OpenTable m_table;  // of a graph's records
    AppTexts m_texts;

    void Press(std::initializer_list<KeySym> wanted) {
        // Static because the callback has no captures and runs after Press has returned. There is
        // one list for all calls: a second Press before the first keys were sent would replace
        // them, so keep one sequence pending at a time.
        static std::vector<KeySym> keys;
        keys = wanted;
        const auto press = [](uint64_t shown, uint64_t, uint64_t, uint64_t) {
            for (const KeySym key : keys) SendKey(reinterpret_cast<WindHandle>(shown), key);
        };
        // The last function tells whether the event must still wait. It is true while no menu is
        // tracked, so the keys go out once the menu is there to receive them.
        PostUserProcEvent(press, reinterpret_cast<uint64_t>(window), 0, 0, 0, false,
                          [](uint64_t, uint64_t, uint64_t, uint64_t) { return !IsMenuTracked(); });
    }
};

TEST_F(ShortcutMenusThreadTest, MenusOpenAtTheMouse) {
    // Moves the window away from the origin so that local and global coordinates differ; otherwise
    // a menu placed by local coordinates could pass too.
    WMove(window, 40, 30);
    WindowsFixture::Pump();
    static Rect menu;
    menu = {};
    // While the menu is tracked it is the front window. This callback is posted before the
    // Escapes, so that it measures the menu before they close it.
    const auto look = [](uint64_t, uint64_t, uint64_t, uint64_t) { WGetContentRect(WFirstWindow(), &menu); };
    PostUserProcEvent(look, 0, 0, 0, 0, false, [](uint64_t, uint64_t, uint64_t, uint64_t) { return !IsMenuTracked(); });
    CloseIt();
    RightClick(25, 15);
    WindowsFixture::Pump();
    // A Point has its vertical part first, so the click at x 25, y 15 becomes {15, 25}.
    Point mouse = {15, 25};
    WLocalToGlobal(window, &mouse);
    EXPECT_NEAR(mouse.v, menu.top, 3);
    EXPECT_NEAR(mouse.h, menu.left, 3);
    EndProgram();
}

TEST_F(ShortcutMenusThreadTest, BesideControlsThereIsNone) {
    static bool opened;
    opened = false;
    const auto note = [](uint64_t, uint64_t, uint64_t, uint64_t) { opened = true; };
    const auto isClosed = [](uint64_t, uint64_t, uint64_t, uint64_t) { return !IsMenuTracked(); };
    // The note and the Escapes are posted once and stay pending through the first two clicks, as
    // neither opens a menu. Only the third click releases them.
    PostUserProcEvent(note, 0, 0, 0, 0, false, isClosed);
    CloseIt();
    RightClick(150, 80);
    WindowsFixture::Pump();
    EXPECT_FALSE(opened);
    program->vi.windowFlags |= kNoShortcutMenus;
    RightClick(25, 15);
    WindowsFixture::Pump();
    EXPECT_FALSE(opened) << "the program offers none";
    program->vi.windowFlags &= ~kNoShortcutMenus;
    // The same click with the flag cleared shows that the note does work, so that the two checks
    // for false above mean something.
    RightClick(25, 15);
    WindowsFixture::Pump();
    EXPECT_TRUE(opened);
    EndProgram();
}

TEST_F(ShortcutMenusThreadTest, ProgramsAreAskedAboutTheMenuAndTheChoice) {
    // The first number of each entry is what Take returns. The program as a whole is asked before
    // the control, hence 1 before 2 below.
    EventStructure events(Header(), {{1, 0, kShortcutMenuActivationQuestion, kOfVI, 0},
                                     {2, 0, kShortcutMenuActivationQuestion, kOfControl, boolean->uid},
                                     {3, 0, kShortcutMenuSelectionQuestion, kOfControl, boolean->uid},
                                     {4, 0, kAppShortcutMenuSelectionEvent, kOfControl, boolean->uid},
                                     {5, 0, kControlNotification3, kOfControl, boolean->uid}});
    SetDefault(1);
    RightClick(25, 15);
    ASSERT_EQ(1, Next(events));
    EXPECT_EQ(25, events.Event<PopUpActivationD>().where.h);
    events.Done();
    ASSERT_EQ(2, Next(events));
    events.Done(true);
    WindowsFixture::Pump();
    EXPECT_EQ(-43, events.Take()) << "it has refused the menu";

    // A failing ASSERT in here leaves only the lambda, not the test.
    const auto open = [&] {
        RightClick(25, 15);
        for (const int32_t expected : {1, 2}) {
            ASSERT_EQ(expected, Next(events));
            events.Done();
        }
    };
    CloseIt();
    open();
    // A menu closed without a choice reports 5. A refused choice, further down, leaves no event at
    // all, neither 4 nor 5.
    ASSERT_EQ(5, Next(events));
    events.Done();

    ChooseFirst();
    open();
    ASSERT_EQ(3, Next(events));
    EXPECT_LT(0, (*events.Event<PopUpSelectedD>().tag.Get())->cnt);
    events.Done(true);
    WindowsFixture::Pump();
    EXPECT_EQ(-43, events.Take());
    EXPECT_TRUE(Runs()) << "it has refused the choice";

    ChooseFirst();
    open();
    ASSERT_EQ(3, Next(events));
    events.Done();
    ASSERT_EQ(4, Next(events));
    events.Done();
    EXPECT_TRUE(Ends()) << "the control has its default value, true";
}

TEST_F(ShortcutMenusThreadTest, OfAnElementTheArrayIsAsked) {
    auto* const panel = static_cast<SuperCluster*>(HeapExtension(Panel())->root);
    IndexArray* const array = AddNumberArray(panel, 1, 1, 1);
    MoveObjByOffset(array, {40, 0});
    // The click lands on the element, but the events are registered for the array. The numbers are
    // not in the order of arrival: 2, the question about the menu, comes before 1.
    EventStructure events(Header(), {{1, 0, kShortcutMenuSelectionQuestion, kOfControl, array->uid},
                                     {2, 0, kShortcutMenuActivationQuestion, kOfControl, array->uid}});
    ::Click(window, 60, 60);
    WindowsFixture::Pump();
    ASSERT_TRUE(FocusOf(Panel()));
    ChooseFirst();
    RightClick(60, 60);
    ASSERT_EQ(2, Next(events));
    EXPECT_TRUE(FocusOf(Panel())) << "the user may leave the menu without a choice";
    events.Done();
    ASSERT_EQ(1, Next(events));
    EXPECT_FALSE(FocusOf(Panel())) << "the choice may put another element where the user was typing";
    events.Done(true);
    EndProgram();
}

TEST_F(ShortcutMenusThreadTest, NothingIsLeftOfMenusBelowOthers) {
    // Counts the dynamic menu IDs in use, skipping those marked free.
    const auto count = [] {
        int32_t menus = 0;
        for (int32_t id = kFirstDynamicMenu; id < MenuMgrCountMenus(); id++) menus += GetMenuIDType(id) != kFreeMenuID;
        return menus;
    };
    // The rectangle is top, left, bottom, right, so the click at x 30, y 60 below falls inside the
    // graph.
    auto* const graph = AddControl<StdGraph>(static_cast<SuperCluster*>(HeapExtension(Panel())->root), kGraphClass,
                                             MakeArrayTD(1, GetFloat64TDR()), {40, 10, 80, 80});
    ASSERT_EQ(0, EnsureGraphData(graph));
    // Taken after the graph exists, so that only what the three openings leave behind can make a
    // difference.
    const int32_t before = count();
    for (int32_t i = 0; i < 3; i++) {
        CloseIt();
        RightClick(30, 60);
        WindowsFixture::Pump();
    }
    EXPECT_EQ(before, count());
    EndProgram();
}

// Beside all controls the panel has nothing to offer; its program has.
TEST_F(ShortcutMenusThreadTest, ProgramsAddItemsOfTheirOwn) {
    EventStructure events(Header(), {{1, 0, kShortcutMenuActivationQuestion, kOfVI, 0},
                                     {2, 0, kUserShortcutMenuSelectionEvent, kOfVI, 0}});
    // With nothing offered by the panel here, the item inserted below is the first one.
    ChooseFirst();
    RightClick(150, 60);
    ASSERT_EQ(1, Next(events));
    MenuRef* const menu = ResolveMenuRef(events.Event<PopUpActivationD>().menu);
    ASSERT_TRUE(menu);
    BaseMenu* const items = menu->GetMenu(true);
    MenuTags tags(items);
    ProgramMenuItem item = {0, "Start again", "START", kItemEnabled};
    int32_t behind = 0;
    EXPECT_EQ(0, menu->Insert(items, &tags, &item, &behind));
    // The menu opens only after this answer, so the item must have been inserted by now.
    events.Done();
    ASSERT_EQ(2, Next(events));
    EXPECT_EQ("START", StrOf(events.Event<PopUpSelectedD>().tag.Get()));
    EXPECT_EQ(60, events.Event<PopUpSelectedD>().where.v);
    events.Done();
    EndProgram();
}

TEST_F(ShortcutMenusThreadTest, ProgramsAreAskedAboutChoicesInMenusOfGraphs) {
    auto* const graph = AddControl<StdGraph>(static_cast<SuperCluster*>(HeapExtension(Panel())->root), kGraphClass,
                                             MakeArrayTD(1, GetFloat64TDR()), {40, 10, 80, 80});
    ASSERT_EQ(0, EnsureGraphData(graph));
    ASSERT_EQ(0, SetNumPlots(graph, 1));
    ASSERT_EQ(0, AddAnnotation(graph, {.name = "Here"}));
    constexpr uint32_t kPlotMenuSelectionEvent = 0x4000004E;
    EventStructure events(Header(), {{1, 0, kPlotMenuSelectionQuestion, kOfControl, graph->uid},
                                     {2, 0, kPlotMenuSelectionEvent, kOfControl, graph->uid},
                                     {3, 0, kPlotAttributeChangeEvent, kOfControl, graph->uid},
                                     {4, 0, kCursorMenuSelectionQuestion, kOfControl, graph->uid},
                                     {5, 0, kCursorMenuSelectionEvent, kOfControl, graph->uid}});
    (*graph->graphData->plots)->items[0].pointStyle = 13;
    (*graph->graphData->plots)->items[0].lineStyle = 2;
    const auto isHidden = [&] { return ((*graph->graphData->plots)->items[0].flags & PlotData::kHidden) != 0; };
    // The first round refuses and the second accepts. Showing that nothing happens uses up the
    // whole wait, so it is short; the long one ends as soon as the plot is hidden. A refused round
    // that still sent 2 or 3 would break the next check for 1.
    for (const bool refuses : {true, false}) {
        ChooseFirst();
        ShowPlotMenu(graph, 0, {50, 20});
        EXPECT_FALSE(isHidden());
        ASSERT_EQ(1, Next(events));
        events.Done(refuses);
        EXPECT_EQ(!refuses, WindowsFixture::PumpUntil(isHidden, refuses ? 50 : 5000));
    }
    ASSERT_EQ(3, Next(events));
    EXPECT_EQ(0u, events.Event<PlotAttrChgD>().plot);
    // Read as raw bytes, so a change of the layout fails here as well. The point style stored as
    // 13 reaches programs as 10, while line style 2 keeps its number.
    const auto* const its = reinterpret_cast<const uint8_t*>(&events.Event<PlotAttrChgD>().now);  // as programs see it
    EXPECT_EQ(std::pair(10, 2), std::pair(int{its[4]}, int{its[6]})) << "the style of its points, and that of its line";
    events.Done();
    ASSERT_EQ(2, Next(events));
    events.Done();

    // Refuses each choice, so the annotation stays unchanged for the next one. The tag is read
    // before the answer, while the event is still the current one; any event other than 4 gives an
    // empty tag, which fails the comparison.
    const auto choose = [&] {
        ShowAnnotationMenu(graph, 0, {50, 20});
        const int32_t which = Next(events);
        const std::string tag = which == 4 ? LStrHandleToStdString(events.Event<PopUpSelectedD>().tag.Get()) : "";
        events.Done(true);
        return tag;
    };
    ChooseLastBelowFirst();
    EXPECT_EQ("APP_SC_ANNOTATION_SNAPTOPLOT_Plot 0", choose());
    ChooseFirstStyle();
    EXPECT_EQ("APP_SC_CURSOR_STYLE", choose()) << "what has no tag has that of the item above it";

    const auto annotation = [&]() -> CursorData& { return (*graph->graphData->annotations)->items[0]; };
    // With one plot the chosen last item is "Free"; with three, that position holds a plot. A
    // choice applied by position alone would lock the annotation to it, so kLocked is watched. The
    // next event must be 4, which shows that the outdated choice sent no 5.
    annotation().flags |= CursorData::kSnaps;
    ChooseLastBelowFirst();
    ShowAnnotationMenu(graph, 0, {50, 20});
    ASSERT_EQ(4, Next(events));
    ASSERT_EQ(0, SetNumPlots(graph, 3));  // the last of them stands where "Free" stood
    events.Done();
    EXPECT_FALSE(WindowsFixture::PumpUntil([&] { return annotation().flags & CursorData::kLocked; }, 50));

    const auto annotations = [&] { return ItemCount(graph->graphData->annotations); };
    for (const bool refuses : {true, false}) {
        // The last item removes the annotation: one is left after the refusal, none after the
        // accepted round.
        ChooseLast();
        ShowAnnotationMenu(graph, 0, {50, 20});
        EXPECT_EQ(1, annotations());
        ASSERT_EQ(4, Next(events));
        events.Done(refuses);
        EXPECT_EQ(!refuses, WindowsFixture::PumpUntil([&] { return !annotations(); }, refuses ? 50 : 5000));
    }
    ASSERT_EQ(5, Next(events));
    events.Done();

    ChooseFirstBelowFirst();  // a new cursor
    ShowCursorMenu(graph, -1, {50, 20});
    EXPECT_EQ(0, ItemCount(graph->graphData->cursors));
    // Choices in this menu arrive under the numbers of the plot menu, 1 and 2, whereas those of
    // the annotation menu came as 4 and 5.
    ASSERT_EQ(1, Next(events));
    events.Done();
    EXPECT_TRUE(WindowsFixture::PumpUntil([&] { return ItemCount(graph->graphData->cursors) == 1; }));
    ASSERT_EQ(2, Next(events));
    events.Done();
    EndProgram();
}

// It lists what the control offers, in its own order, and items for the program.
TEST_F(ShortcutMenusThreadTest, ControlsBringMenusOfTheirOwn) {
    const auto item = [](uint32_t level, const char* name, const char* tag) {
        return ProgramMenuItem{level, name, tag, kItemEnabled};
    };
    // The first number is the depth. "Menubar" is the root and not an item, "Pump" and "Halt" are
    // the two items shown, and the entries of level 2 form the submenu of "Pump". The nameless one
    // is recognised by its tag and becomes the built-in item for copying data.
    const ProgramMenu menu = {item(0, "Menubar", ""), item(1, "Pump", "PUMP"), item(2, "Start", "START"),
                              item(2, "", "APP_SC_COPY_DATA"), item(1, "Halt", "HALT")};
    const std::string file = testing::TempDir() + "/pump.rtm";
    // Octal 15 is 13, the length of the text after it. The four bytes need an explicit length, as
    // a plain string would end at the first zero. The stream is a temporary, so the file is closed
    // and complete at the end of this statement.
    std::ofstream(file, std::ios::binary)
        << "\15Run-Time Menu" << std::string("\1\3\0\0", 4) << FlattenRTMenuData(menu);
    auto* const annex = AddPart<Annex>(boolean, kAnnexClass, kAnnexPart, {});
    // The length of the path takes a single byte, so it must not exceed 255.
    const std::string list = std::string("\1\0\0\0", 4) + char(file.size()) + file;
    ASSERT_EQ(0, DSSetHandleFromBytes(reinterpret_cast<UHandle*>(&annex->rtPopupString), list.data(), list.size()));
    annex->objFlags |= Annex::kMenuFromFile;
    EventStructure events(Header(), {{1, 0, kShortcutMenuActivationQuestion, kOfVI, 0}});
    RightClick(25, 15);
    ASSERT_EQ(1, Next(events));
    const BaseMenu* const shown = ResolveMenuRef(events.Event<PopUpActivationD>().menu)->GetMenu(false);
    EXPECT_EQ(2, MenuCountItems(shown));
    const BaseMenu* const below = MenuGetItem(shown, 1)->GetSubMenu();
    ASSERT_EQ(2, MenuCountItems(below));
    EXPECT_EQ("Start", PStrToStdString(MenuGetItem(below, 1)->GetName()));
    EXPECT_EQ(uint64_t{kCopyDataItem}, MenuGetItem(below, 2)->GetItemID());
    // Refusing keeps the menu from opening, so no keys had to be posted to close it.
    events.Done(true);
    EndProgram();
}

// The panel closes while a program thinks about the menu.
TEST_F(ShortcutMenusThreadTest, ThePanelMayCloseMeanwhile) {
    EventStructure events(Header(), {{1, 0, kShortcutMenuActivationQuestion, kOfControl, boolean->uid}});
    RightClick(25, 15);
    ASSERT_EQ(1, Next(events));
    // The panel goes away while the question is still unanswered. The plain Done that follows
    // would otherwise let the menu open.
    program->vi.SetFPHeap(nullptr);
    events.Done();
    WindowsFixture::Pump();
    EXPECT_FALSE(IsMenuTracked());
    EndProgram();
}

}  // namespace
