/*
 * Sends a panel's window what the window system, a user, a menu bar or external code would send
 * it, and checks what becomes of the panel and its program. The fixture's window shows a VI whose
 * program waits meanwhile, so Runs and Ends tell whether an input has reached it. Events are
 * handled when the tests pump them, which is why sizes and pixels are read after a Pump. A test
 * whose program hasn't ended by itself finishes it with EndProgram.
 */
#include "panel/PanelWindow.h"

#include <algorithm>

#include "AppTexts.h"
#include "DebugCapture.h"
#include "QXManager/Fonts.h"
#include "context/Contexts.h"
#include "context/ExecBehaviors.h"
#include "menus/MenuItems.h"
#include "mgcore/Settings.h"
#include "mgcore/StringUtils.h"
#include "panel/EventPanel.h"
#include "panel/PanelLocks.h"
#include "panel/TextOnPanel.h"
#include "panel/Toolbar.h"
#include "panel/VIWindows.h"
#include "panel/WindowAreas.h"
#include "panelmenus/Above.h"
#include "panelmenus/WindowMenus.h"
#include "qxrt/KeyboardHook.h"
#include "vi/VIFactory.h"
#include "windows/Input.h"

namespace {

class PanelWindowThreadTest : public EventPanelTest {
protected:
    // Keeps the upper left corner and moves the other two sides. What it returns are the bounds of
    // the pane, not of the window, so a caller sees whether the panel has followed.
    static Rect Resize(WindHandle panel, int16_t height, int16_t width) {
        Rect place;
        WGetContentRect(panel, &place);
        place.bottom = int16_t(place.top + height);
        place.right = int16_t(place.left + width);
        WSize(panel, &place, 0, 0);
        return BoundsIn(panel);
    }
    // The pane follows its window when the events are handled, so these are pumped before its
    // bounds are read. The root of the heap must be a SuperCluster, since the cast doesn't check
    // it.
    static Rect BoundsIn(WindHandle panel) {
        WindowsFixture::Pump();
        const ObjectHeap* const heap = HeapFromWindow(panel);
        return static_cast<SuperCluster*>(HeapExtension(heap)->root)->GetPane()->bounds;
    }
};

TEST_F(PanelWindowThreadTest, APanelFillsItsWindow) {
    const Rect larger = Resize(window, 300, 400);
    EXPECT_EQ(300, RectHeight(&larger));
    EXPECT_EQ(400, RectWidth(&larger));
    const Rect smaller = Resize(window, 120, 150);
    EXPECT_EQ(120, RectHeight(&smaller));
    EXPECT_EQ(150, RectWidth(&smaller));
    // A size that is set while the window counts as minimized must reach the pane all the same.
    WSetMinimized(window, true);
    const Rect whileMinimized = Resize(window, 200, 250);
    EXPECT_EQ(200, RectHeight(&whileMinimized));
    EXPECT_EQ(250, RectWidth(&whileMinimized));
    XResizeWindow(gDisplay, WGetXWindow(window), 400, 300);  // the window manager, since it is still maximized
    const Rect givenBack = BoundsIn(window);
    EXPECT_EQ(300, RectHeight(&givenBack));
    EXPECT_EQ(400, RectWidth(&givenBack));
    EndProgram();
}

TEST_F(PanelWindowThreadTest, AProgramHearsHowItsPanelHasGotAnotherSize) {
    // Two queues, so that the event for the size and the one for scrolling can be looked at apart,
    // in whatever order they come.
    uint32_t queue = 0;
    ASSERT_EQ(0, AllocEventQueue(0, &queue));
    const EventRegistration sizes{queue, InterfaceEvent(EventsOfPanel(Panel()), kPanelResizeEvent), true};
    ASSERT_EQ(0, ChangeEventRegistrations({&sizes, 1}));
    uint32_t others = 0;
    ASSERT_EQ(0, AllocEventQueue(0, &others));
    const EventRegistration scrolls{others, InterfaceEvent(EventSource(), kVIScrollEvent), true};
    ASSERT_EQ(0, ChangeEventRegistrations({&scrolls, 1}));
    Rect old, place;
    WGetContentRect(window, &old);
    // The corner moves by 10 down and 15 to the right, and the content becomes 310 - 10 = 300 high
    // and 415 - 15 = 400 wide. The 400 comes back below as the width of the visible part.
    place = {int16_t(old.top + 10), int16_t(old.left + 15), int16_t(old.top + 310), int16_t(old.left + 415)};
    WSize(window, &place, 0, 0);
    WindowsFixture::Pump();
    const auto* const sized = static_cast<const PanelSizedD*>(FindEventQueue(queue)->Look(false).data);
    ASSERT_TRUE(sized);
    EXPECT_EQ(PanelChange::kSized, sized->change);
    EXPECT_EQ(0u, sized->previousState) << "normal";
    EXPECT_EQ(place.left, sized->now.left);
    EXPECT_EQ(place.right, sized->now.right) << "on the screen";
    EXPECT_EQ(place.bottom, sized->now.bottom);
    EXPECT_EQ(old.left, sized->before.left);
    EXPECT_EQ(old.right, sized->before.right);
    EXPECT_EQ(old.bottom, sized->before.bottom);
    const auto* const scrolled = static_cast<const VIScrollD*>(FindEventQueue(others)->Look(false).data);
    ASSERT_TRUE(scrolled) << "other parts of it show now";
    EXPECT_EQ(400, scrolled->visible.right - scrolled->visible.left);
    DestroyEventQueue(others);
    // Takes the first event out of the queue and finishes it, so that the next look finds the
    // second one.
    FindEventQueue(queue)->Look(true);
    FindEventQueue(queue)->Done(false, false);
    // A move without a new size. The event after it must give the place the window has been moved
    // to as the one before, not the place where the last sizing ended.
    WMove(window, int16_t(place.left + 40), place.top);
    WindowsFixture::Pump();
    Rect moved;
    WGetContentRect(window, &moved);
    moved.right = int16_t(moved.right + 20);
    WSize(window, &moved, 0, 0);
    const auto* const next = static_cast<const PanelSizedD*>(FindEventQueue(queue)->Look(false).data);
    ASSERT_TRUE(next);
    EXPECT_EQ(moved.left, next->before.left) << "it had moved before";
    DestroyEventQueue(queue);
    EndProgram();
}

TEST_F(PanelWindowThreadTest, APanelMayFollowTheSizeOfTheScreen) {
    Rect screen, now;
    WGetScreenRect({0, 0}, &screen);
    Resize(window, 60, 100);
    ObjectHeap* const heap = HeapFromWindow(window);
    HeapGetVI(heap)->windowFlags |= 0x400;
    // Says that the panel was laid out for a screen half as high and half as wide as this one. So
    // 60 by 100 has to become 120 by 200, give or take what halving an odd size loses.
    HeapExtension(heap)->screenRes = {int16_t(screen.bottom / 2), int16_t(screen.right / 2)};
    // Has the window drawn again. The new size is read after that has been handled.
    WInvalRect(window, nullptr);
    WindowsFixture::Pump();
    WGetContentRect(window, &now);
    EXPECT_NEAR(120, RectHeight(&now), 2);
    EXPECT_NEAR(200, RectWidth(&now), 2);
    EndProgram();
}

// One waits for its program, the other one doesn't.
TEST_F(PanelWindowThreadTest, PanelsSideBySideTakeInputOfTheirOwn) {
    // The program of this VI ends as soon as it is called, so its panel has nobody to wait for.
    LoadedVI other([](DSHeader*, QE*, int64_t) { return int64_t{kEndOfDiagram}; }, {{GetBooleanTDR(), false}});
    other.Init();
    const Rect place = {10, 20, 30, 80};
    StdBool* const second = AddControl<StdBool>(MakeFullPanel(other.vi), kBooleanClass, GetBooleanTDR(), place);
    AddPart<MultiCosmetic>(second, kMultiCosmeticClass, kButtonPart, place);
    ASSERT_TRUE(OpenFrontPanel(&other.vi, true));
    WindowsFixture::Pump();
    const WindHandle otherWindow = HeapGetWindow(other.vi.GetFPHeap());
    // Reads the byte behind the control, which is what a program would get, and not how the button
    // looks.
    const auto isTrue = [](StdBool* control) {
        return *static_cast<const uint8_t*>(control->DataPtr(control, 0)) != 0;
    };

    // Holds back the events of the first panel but not those of the second. Both clicks go to 25,
    // 15, which lies in the button from 20 to 80 across and 10 to 30 down. The first program must
    // still wait although its window was clicked first.
    DeferPanelEvents(&program->vi);
    ::Click(window, 25, 15);
    ::Click(otherWindow, 25, 15);
    WindowsFixture::Pump();
    EXPECT_TRUE(Runs());
    EXPECT_TRUE(isTrue(second));
    // The click that was held back is delivered now, and ends the first program.
    EndDeferPanelEvents(&program->vi);
    EXPECT_TRUE(Ends()) << "the click came";
    other.vi.SetFPHeap(nullptr);
}

TEST_F(PanelWindowThreadTest, AMenuBarLiesAboveThePanel) {
    BaseMenu *bar = nullptr, *menu = nullptr;
    BaseMenuItem *item = nullptr, *title = nullptr;
    uint8_t text[32];
    ASSERT_EQ(0, NewMenuBar(&bar, nullptr, 0));
    ASSERT_EQ(0, NewListMenu(&menu, nullptr, 0));
    CToPStr("Item", text);
    ASSERT_EQ(0, NewListMenuItem(&item, text, 667));
    ASSERT_EQ(0, MenuInsertItem(menu, item, kLastMenuItem));
    ASSERT_EQ(0, NewListMenuItem(&title, text));
    ASSERT_EQ(0, MenuInsertItem(bar, title, kLastMenuItem));
    MenuSetItemSubMenu(bar, 1, menu);
    SetHeapMenuBar(Panel(), bar);
    HeapExtension(Panel())->winFlags = kFrameMenuBar;
    const int height = GetMenuBarHeight();
    ASSERT_GT(height, 10);
    // The bar takes the coordinates above zero: with the origin at -height, a window of 100 +
    // height leaves the pane the range from 0 to 100.
    WSetOrigin(window, {int16_t(-height), 0});
    const Rect content = Resize(window, int16_t(100 + height), 200);
    EXPECT_EQ(0, content.top);
    EXPECT_EQ(100, content.bottom);
    WInvalRect(window, nullptr);
    WindowsFixture::Pump();
    // Counts the pixels in the bar whose lowest colour byte is below 0x60. The last three rows are
    // left out, so nothing dark at the lower edge can pass for the title.
    int dark = 0;
    for (int x = 0; x < 60; x++)
        for (int y = 0; y < height - 3; y++) dark += (WindowsFixture::PixelAt(window, x, y) & 0xFF) < 0x60;
    EXPECT_GT(dark, 10) << "the title";

    // The heap must forget a bar that is disposed of. The click after it lies 5 above the panel,
    // where the bar was, and must not wake the program.
    DisposeMenu(bar);
    EXPECT_EQ(nullptr, GetHeapMenuBar(Panel()));
    ::Click(window, 5, -5);
    WindowsFixture::Pump();
    EXPECT_TRUE(Runs());
    // The submenu is disposed of by itself, after the bar that it hung on.
    DisposeMenu(menu);
    EndProgram();
}

// What the commands in a bar do to the panel's VI.
TEST_F(PanelWindowThreadTest, MenuCommandsRunAndStopThePanelsVI) {
    constexpr uint32_t kRun = 735, kStop = 737;
    BaseMenu* bar = nullptr;
    uint8_t text[32];
    ASSERT_EQ(0, NewMenuBar(&bar, nullptr, 0));
    for (const uint32_t command : {kRun, kStop}) {
        BaseMenuItem* item = nullptr;
        CToPStr("Command", text);
        ASSERT_EQ(0, NewListMenuItem(&item, text, command));
        ASSERT_EQ(0, MenuInsertItem(bar, item, kLastMenuItem));
    }
    SetHeapMenuBar(Panel(), bar);
    // Brings the items up to date and spells out which can be chosen, so one comparison covers
    // both. Items count from 1, in the order in which they were inserted.
    const auto enabled = [&] {
        EXPECT_EQ(1, UpdateMenusForWindow(window));
        return std::string(MenuGetItem(bar, 1)->IsEnabled() ? "run " : "") +
               (MenuGetItem(bar, 2)->IsEnabled() ? "stop" : "");
    };
    // Sends the selection straight to the window, whether or not its item is enabled. The answer
    // is 1 if the panel has taken the command and 0 if it leaves it to others.
    const auto choose = [&](uint32_t command) {
        WEvent event = {};
        event.what = weMenuSelect;
        event.window = window;
        MenuEventOf(event).command = command;
        return WSendEvent(&event);
    };
    EXPECT_EQ("stop", enabled());
    EXPECT_EQ(1, choose(kRun)) << "runs already";
    EXPECT_EQ(1, choose(kStop));
    EXPECT_TRUE(Ends());
    VirtualInstrument& vi = *HeapGetVI(Panel());
    // A VI that is reserved for a caller can't be run by hand, unless it is reentrant. The plain
    // case has to come first, since the loop sets the flag and doesn't clear it.
    for (const bool hasClones : {false, true}) {
        if (hasClones) vi.flags |= viReentrant;
        vi.Execution().VIIsReserved(false);
        EXPECT_EQ(hasClones ? "run " : "", enabled()) << "for its callers";
        vi.Execution().VIIsReservedClear();
    }
    vi.flags &= ~viReentrant;
    // A reference, so that each assignment below changes the VI itself and replaces the button
    // hidden before.
    uint16_t& hidden = vi.hiddenButtons;
    hidden = kNoRunButton;
    // Neither can be chosen: the VI is idle, so there is nothing to stop, and without its button
    // it can't be run.
    EXPECT_EQ("", enabled());
    hidden = kNoAbortButton;
    EXPECT_EQ("run ", enabled());
    // Starts the program again, which is why this test needs EndProgram although the program has
    // ended once.
    EXPECT_EQ(1, choose(kRun));
    EXPECT_TRUE(Runs());
    EXPECT_EQ("", enabled()) << "who has no button for it can't stop it by a key either";
    EXPECT_EQ(0, choose(123456)) << "somebody else's";
    // Both commands are taken, hence the 1, but a window whose style has lost the close box stays
    // open.
    for (const uint32_t close : {635, 636}) {
        (*window)->style &= ~uint32_t{kCloseBoxStyle};
        EXPECT_EQ(1, choose(close));
        WindowsFixture::Pump();
        EXPECT_TRUE(HeapGetWindow(Panel())) << "as without a close box";
    }
    DisposeMenu(bar);
    EndProgram();
}

// The item says whose properties it shows. With a setting it makes the text italic that is being typed.
TEST_F(PanelWindowThreadTest, TheItemOfPropertiesFollowsTheVI) {
    const AppTexts texts;
    BaseMenu* bar = nullptr;
    BaseMenuItem* item = nullptr;
    ASSERT_EQ(0, NewMenuBar(&bar, nullptr, 0));
    ASSERT_EQ(0, NewListMenuItem(&item, AsPStr("Properties"), 646));
    ASSERT_EQ(0, MenuInsertItem(bar, item, kLastMenuItem));
    // Gives the name that the item has after an update, which is no longer the one it was made
    // with.
    const auto update = [&] {
        UpdateAppCommands(Panel(), bar);
        return PStrToStdString(item->GetName()) + (item->IsEnabled() ? "" : " (disabled)");
    };
    EXPECT_EQ("VI Properties", update());
    VirtualInstrument& vi = *HeapGetVI(Panel());
    vi.flags7 |= vi7ShowsRemoteVI;
    EXPECT_EQ("VI Properties (disabled)", update());
    vi.flags7 &= ~vi7ShowsRemoteVI;

    // The command works on the text that is being edited, so a label is entered as the heap's
    // editObject by hand.
    Label* const text = AddText(boolean, kLabelPart, {40, 90, 50, 150});
    text->SetText(reinterpret_cast<const uint8_t*>("abc"), 3);
    HeapExtension(Panel())->editObject = text;
    // Asks the font of the text record, so it sees what will be drawn.
    const auto isItalic = [&] {
        uint16_t style = 0;
        TGetFontInfo(TGetFont(text->textRec), nullptr, nullptr, &style, nullptr);
        return (style & kItalic) != 0;
    };
    SetSetting("QuickBold", 1);
    // The same command twice: the first makes the text italic and the second takes that back.
    for (const bool italic : {true, false}) {
        EXPECT_EQ(1, DoAppMenuCommand(0, 0, 646, Panel()));
        EXPECT_EQ(italic, isItalic());
    }
    // Ends both conditions under which command 646 changes the text's style.
    SetSetting("QuickBold", 0);
    HeapExtension(Panel())->editObject = nullptr;
    DisposeMenu(bar);
    EndProgram();
}

// All panels can be printed, but not what a target's program shows at its end: it ends there.
TEST_F(PanelWindowThreadTest, ItemsForPrintingFollowTheVI) {
    constexpr uint32_t kWindow = 645, kAtCompletion = 739;
    const TestContext context;
    BaseMenu* bar = nullptr;
    ASSERT_EQ(0, NewMenuBar(&bar, nullptr, 0));
    for (const uint32_t command : {kWindow, kAtCompletion}) {
        BaseMenuItem* item = nullptr;
        ASSERT_EQ(0, NewListMenuItem(&item, AsPStr("Print"), command));
        ASSERT_EQ(0, MenuInsertItem(bar, item, kLastMenuItem));
    }
    // Makes a new VI of the given kind each time, and updates the same bar for its panel. So an
    // answer depends on the kind and the context, and not on the VI asked about before.
    const auto offered = [&](VITypes kind) {
        const std::unique_ptr<VirtualInstrument> vi(NewTestVI("a.vi", context, kind));
        MakeFullPanel(*vi);
        UpdateAppCommands(vi->GetFPHeap(), bar);
        return std::string(MenuGetItem(bar, 1)->IsEnabled() ? "window " : "") +
               (MenuGetItem(bar, 2)->IsEnabled() ? "at completion" : "");
    };
    EXPECT_EQ("window at completion", offered(kStandardVI));
    EXPECT_EQ("window ", offered(kGlobalVI));
    EXPECT_EQ("window ", offered(kControlVI));
    EXPECT_EQ("", offered(kProbeVI));
    // Changes the context that the VIs of this test share, so it has to come after the other
    // kinds. A standard VI now loses the second item and keeps the first.
    EXPECT_EQ(0, SetTargetExecBehavior(*context.operator->(), std::make_unique<VirtualTargetExecBehavior>()));
    EXPECT_EQ("window ", offered(kStandardVI));
    DisposeMenu(bar);
    EndProgram();
}

// The hooks capture nothing, so what one of them sees has to be noted outside of the test.
std::string gKeys;

TEST_F(PanelWindowThreadTest, ExternalCodeGetsTheKeysThatNobodyWants) {
    const auto note = [](const KeyboardHookRecord* key, uint32_t answer) {
        gKeys += std::to_string(key->what) + static_cast<char>(key->character);
        return static_cast<int32_t>(answer);
    };
    // A first argument of 1 installs a hook and 0 removes it. A second one is refused with 1 while
    // the first is there, and so is a removal when there is none.
    EXPECT_EQ(0, SetKeyboardHandlerProc(1, note, 0, 0));
    EXPECT_EQ(1, SetKeyboardHandlerProc(1, nullptr, 1, 0));
    Send(weKeyRepeat, 'a', vkAscii);
    Send(weKey, 'b', vkShift);
    // The number is the kind of event, 7 for the repeated key and 6 for the pressed one, followed
    // by its character.
    EXPECT_EQ("7a6b", gKeys);
    EXPECT_EQ(0, SetKeyboardHandlerProc(0, nullptr, 0, 0));
    EXPECT_EQ(1, SetKeyboardHandlerProc(0, nullptr, 0, 0));
    // With 1 as the third argument the hook is asked before the panel. The 5 is handed to it as
    // its answer, and comes back as the result of Send.
    EXPECT_EQ(0, SetKeyboardHandlerProc(1, note, 1, 5));
    EventStructure events(Header(), {{1, 0, kKeyDownEvent, kOfVI, 0}});
    EXPECT_EQ(5, Send(weKey, 'c', vkAscii)) << "before the panel";
    EXPECT_EQ(0, SetKeyboardHandlerProc(0, nullptr, 0, 0));
    // The program waits for keys but has got nothing of 'c'. With the hook gone, 'd' reaches it.
    EXPECT_EQ(-43, events.HandleNext()) << "and before its program";
    Send(weKey, 'd', vkAscii);
    EXPECT_EQ(1, events.HandleNext());
    EndProgram();
}

// A dialog runs inside of the click that opened it.
TEST_F(PanelWindowThreadTest, APanelStaysOpenWhileItsEventsAreBeingHandled) {
    EventStructure events(Header(), {});
    // Static, since a lambda that captures nothing can use it then. It is assigned in a statement
    // of its own because an initializer would run once only, and not for a repeated test.
    static WindHandle panel;
    panel = window;
    // Asks for the window to be closed from inside of the handling of a key. The window must
    // outlast that, as the callers further out still work with it.
    const auto close = [](const KeyboardHookRecord*, uint32_t) {
        WSendCloseBox(panel);
        return 1;
    };
    EXPECT_EQ(0, SetKeyboardHandlerProc(1, close, 1, 0));
    Send(weKey, 'a', vkAscii);
    EXPECT_TRUE(WIsWindow(window));
    EXPECT_EQ(0, SetKeyboardHandlerProc(0, nullptr, 0, 0));
    // Now the close box comes by itself, with no hook installed and the event structure stopped,
    // and the window goes.
    events.Stop();
    Send(weCloseBox);
    WindowsFixture::Pump();
    EXPECT_FALSE(WIsWindow(window));
    EndProgram();
}

}  // namespace
