/*
 * Plays a user who works with open menus and checks what gets chosen, for menus that pop up and
 * for a menu bar. The calls that open a menu return when it has closed, so a case first queues its
 * steps with Do(), Wait() and Until(), then calls Begin() and opens the menu, and the steps run
 * during that call. Steps therefore look up windows and item places themselves, as these exist
 * only then. Points are written {v, h} and rectangles {top, left, bottom, right}, on a screen 240
 * high and 320 wide.
 */
#include <X11/keysym.h>

#include <clocale>

#include "MenusFixture.h"
#include "menus/MenusPriv.h"
#include "windows/WindowsPriv.h"

namespace {

struct MenuTrackingTest : MenusFixture {
    // Lets the user do his steps; "menu:item" or "none".
    std::string Choice(BaseMenu* menu, Point where = {10, 20}) {
        Begin();
        // Neither starts at 0, so when nothing is chosen the call has to clear at least one of
        // them for the comparison below to hold.
        int32_t id = 9, item = 9;
        const bool isChosen = MenuPopUp(menu, where, &id, &item);
        EXPECT_EQ(isChosen, id && item);
        // Every menu of the case is checked after each run. A case that disposes of a menu must
        // therefore take it out of m_menus first.
        for (const BaseMenu* each : m_menus) EXPECT_EQ(nullptr, each->window);
        EXPECT_FALSE(IsMenuTracked());
        return isChosen ? std::to_string(id) + ":" + std::to_string(item) : "none";
    }
    std::string Choice(BaseMenu* menu, std::initializer_list<KeySym> keys) {
        Do([] { Move({235, 315}); });  // the mouse is elsewhere
        // The key is captured by value because the step runs after the loop variable is gone.
        for (const KeySym key : keys) Do([=, this] { Key(key); });
        return Choice(menu);
    }
    void WaitForClick() { Wait(300); }  // a shorter one only opens the menu
};

TEST_F(MenuTrackingTest, TheMouseChooses) {
    BaseMenu* const menu = List(5, "A,B,-,C,D");
    MenuDisableItem(menu, 4);
    // This comes right after the opening and is taken for the click that opened the menu, so it
    // chooses nothing. The same click after the wait does.
    Do([&] { Click(Over(menu, 2)); });
    WaitForClick();
    Do([&] { Click(Over(menu, 4)); });
    Do([&] { Click(Over(menu, 3)); });
    Do([&] {
        EXPECT_NE(nullptr, menu->window) << "neither a short click nor one on a disabled item closes it";
        Click(Over(menu, 2));
    });
    EXPECT_EQ("5:2", Choice(menu));

    gMenuSettings.hotMenus = false;  // opened by a press that goes on
    // There is no press in this step: the button counts as held since before the menu opened, and
    // the release chooses. Over a disabled item it closes the menu without a choice.
    Do([&] { Button(ButtonRelease, Over(menu, 5)); });
    EXPECT_EQ("5:5", Choice(menu));
    Do([&] { Button(ButtonRelease, Over(menu, 4)); });
    EXPECT_EQ("none", Choice(menu));
}

TEST_F(MenuTrackingTest, AClickOpensAMenuOnASlowDisplay) {
    BaseMenu* const menu = List(5, "A,B,C");
    const uint32_t pressedMs = MilliSecs();
    for (const uint32_t heldMs : {80, 400}) {
        // The events carry their own times. 300 ms really pass before the release in both runs,
        // but it says 80 or 400 ms after the press, and that is what decides whether the click was
        // short.
        Button(ButtonPress, {200, 250}, Button1, pressedMs);
        Pump();
        WaitForClick();
        Do([&, heldMs] { Button(ButtonRelease, Over(menu, 2), Button1, pressedMs + heldMs); });
        // After 80 ms the release only opens the menu, so a second click has to choose C. After
        // 400 ms the release has already chosen B and no further step may be left over.
        if (heldMs < 250) Do([&] { Click(Over(menu, 3)); });
        EXPECT_EQ(heldMs < 250 ? "5:3" : "5:2", Choice(menu)) << heldMs;
    }
}

// At the lower edge of the screen menus move up, under the mouse.
TEST_F(MenuTrackingTest, ASlowClickDoesntChooseWhatCameUnderTheMouse) {
    BaseMenu* const menu = List(5, "A,B,C,D");
    const Point pressed = {202, 250};
    // An empty rectangle at the mouse stands for a plain popup. The ring is a control that the
    // mouse is in, as 202 lies between 194 and 210 and 250 between 210 and 290.
    const Rect none = {202, 250, 202, 250}, ring = {194, 210, 210, 290};
    const struct {
        Rect launch;
        int32_t shown;
        int16_t moved;
        int32_t chosen;
    } cases[] = {{none, 0, 0, 0}, {none, 0, 5, 3}, {ring, 1, 2, 0}, {ring, 1, 5, 3}, {ring, 4, 0, 4}};
    for (const auto& c : cases) {
        const uint32_t pressedMs = MilliSecs();
        Button(ButtonPress, pressed, Button1, pressedMs);
        Pump();
        Do([&] {
            Rect r;
            WGetContentRect(menu->window, &r);
            // The case proves something only if the menu really has come to lie under the mouse.
            EXPECT_TRUE(DPtInRect(PackPoint(pressed), &r));
            Button(ButtonRelease, {pressed.v, int16_t(pressed.h + c.moved)}, Button1, pressedMs + 400);
        });
        // Nothing was chosen, so the menu is still open and the call below would not return
        // without this key.
        if (!c.chosen) Do([&] { Key(XK_Escape); });
        Begin();
        int32_t id, item;
        MenuPopUpInRect(menu, &c.launch, &id, &item, 0, c.shown, false);
        EXPECT_EQ(c.chosen, item) << c.shown << " " << c.moved;
    }
}

TEST_F(MenuTrackingTest, MenusOpenWhereTheirControlIsOnTheScreen) {
    BaseMenu* const menu = List(5, "A,B");
    const auto open = [&](Rect control) {
        // The step fills this in while MenuPopUpInRect() runs below, so the reference is still
        // good.
        Rect place = {};
        Do([&] {
            WGetContentRect(menu->window, &place);
            Key(XK_Escape);
        });
        Begin();
        int32_t id, item;
        EXPECT_FALSE(MenuPopUpInRect(menu, &control, &id, &item, kMenuBelow, 0, true));
        return place;
    };
    const Rect expected = open({60, 40, 80, 140});
    Rect panel;
    WGetContentRect(m_panel, &panel);
    const WSetupScope setup(m_panel);
    // From here the top left corner of the panel has the coordinates v = 700 and h = 500, and the
    // control has to be given in these.
    DSetOrigin(PackPoint({700, 500}));  // as on a panel that is scrolled
    Rect control = {60, 40, 80, 140};
    // The same place on the screen as in the first call: left becomes 40 - panel.left + 500 and
    // top 60 - panel.top + 700. Both menus must then open at the same place.
    DOffsetRect(&control, 500 - panel.left, 700 - panel.top);
    const Rect place = open(control);
    EXPECT_TRUE(DEqualRect(&expected, &place)) << place.top << " " << place.left;
}

TEST_F(MenuTrackingTest, AClickBesideItClosesTheMenu) {
    BaseMenu* const menu = List(5, "A,B");
    s_wanted = {weMouseDown, weMouseUp};
    Do([&] { Click({200, 250}); });
    EXPECT_EQ("none", Choice(menu));
    // The click reaches the window after the menu has closed, so events have to be handled once
    // more before the log is compared.
    Pump();
    EXPECT_EQ("p1 p2 ", s_log) << "and acts on the window there";
}

TEST_F(MenuTrackingTest, AMenuClosesWhenTheUserTurnsToAnotherProgram) {
    BaseMenu* const menu = List(5, "A,B");
    gAtoms.netActiveWindow = XInternAtom(gDisplay, "_NET_ACTIVE_WINDOW", 0);  // a window manager was there before
    // A second connection to the display acts as the other program.
    Display* const other = XOpenDisplay(nullptr);
    const ::Window window = XCreateSimpleWindow(other, DefaultRootWindow(other), 0, 0, 50, 50, 0, 0, 0);
    XMapWindow(other, window);
    // X refuses the focus to a window that isn't viewable, so the server must have mapped it
    // before the step below.
    XSync(other, 0);
    // The panel has to own the focus first, otherwise there would be no loss of it to notice.
    XSetInputFocus(gDisplay, WGetXWindow(m_panel), RevertToPointerRoot, CurrentTime);
    Pump();
    Do([=] {
        XSetInputFocus(other, window, RevertToPointerRoot, CurrentTime);
        XSync(other, 0);
    });
    EXPECT_EQ("none", Choice(menu));
    // The window goes with its connection, so the focus is taken off it beforehand.
    XSetInputFocus(other, PointerRoot, RevertToPointerRoot, CurrentTime);
    XCloseDisplay(other);
}

TEST_F(MenuTrackingTest, SubMenusFollowTheMouse) {
    BaseMenu *const menu = List(5, "A,More,C,D,E"), *const sub = List(6, "x,y,z"), *const empty = List(7, "");
    BaseMenu* const other = List(8, "u");
    MenuSetItemSubMenu(menu, 2, sub);
    MenuSetItemSubMenu(menu, 3, other);
    MenuSetItemSubMenu(menu, 5, empty);
    const auto isOpen = [=] { return sub->window != nullptr; };
    Do([&] { Move(Over(menu, 2)); });
    // Resting on the item opens its submenu after a delay, hence Until(). The clicks further down
    // open theirs at once and the next step can check it directly.
    Until(isOpen);
    Do([&] { Move(Over(sub, 3)); });
    Wait(60);
    Do([&] {
        EXPECT_EQ(3, sub->lastItem);
        EXPECT_EQ(2, menu->lastItem) << "shows where it came from";
        // Leaving for an item without a submenu doesn't close the open one immediately: it is
        // still there after 100 ms and goes some time later.
        Move(Over(menu, 4));
    });
    Wait(100);
    Do([&] { EXPECT_TRUE(isOpen()) << "for a while"; });
    Until([=] { return !isOpen(); });
    Do([&] { Click(Over(menu, 3)); });
    Do([&] {
        EXPECT_NE(nullptr, other->window) << "at once";
        Click(Over(menu, 2));
    });
    Do([&] {
        EXPECT_TRUE(isOpen()) << "also while another one is open";
        Click(Over(sub, 1));
    });
    EXPECT_EQ("6:1", Choice(menu));
}

TEST_F(MenuTrackingTest, TheWayToASubMenuLeadsOverOtherItems) {
    BaseMenu *const menu = List(5, "A long name,More,C,D,E"), *const sub = List(6, "x,y,z,u,v");
    MenuSetItemSubMenu(menu, 2, sub);
    Do([&] { Click(Over(menu, 2)); });
    Until([=] { return sub->window != nullptr; });
    Point p;
    // The mouse goes down and to the right, by 9 and 7 pixels a step and by 36 and 28 in the end.
    // It crosses the items below, yet the second must stay highlighted as long as the mouse keeps
    // moving towards the submenu.
    for (int step = 1; step <= 4; step++) {
        Do([&, step] {
            // Each place is counted from the item and not from the last place, so the steps don't
            // add up errors.
            p = Over(menu, 2);
            Move({static_cast<int16_t>(p.v + 9 * step), static_cast<int16_t>(p.h + 7 * step)});
        });
        Wait(30);
        Do([&] { EXPECT_EQ(2, menu->lastItem); });
    }
    Until([&] { return menu->lastItem > 2; });  // he stopped there
    // An Escape closes one level, and the submenu may still be open at this time.
    Do([&] { Key(XK_Escape); });
    Do([&] { Key(XK_Escape); });
    EXPECT_EQ("none", Choice(menu));
}

TEST_F(MenuTrackingTest, TheKeysChoose) {
    BaseMenu *const menu = List(5, "_Alpha,-,_Beta,_More,Disabled"), *const sub = List(6, "one,two,three");
    MenuSetItemSubMenu(menu, 4, sub);
    MenuDisableItem(menu, 5);
    const struct {
        std::initializer_list<KeySym> keys;
        const char* chosen;
    } cases[] = {{{XK_Down, XK_Down, XK_Return}, "5:3"},
                 {{XK_Down, XK_Up, XK_Up, XK_Return}, "5:3"},
                 {{XK_End, XK_Right, XK_Down, XK_KP_Enter}, "6:2"},
                 {{XK_End, XK_Right, XK_Left, XK_Home, XK_Return}, "5:1"},
                 {{XK_b}, "5:3"},
                 {{XK_m, XK_t, XK_h, XK_Return}, "6:3"},  // "th" finds the third
                 {{XK_Down, XK_Escape}, "none"},
                 {{XK_m, XK_Escape, XK_Escape}, "none"}};
    for (const auto& c : cases) EXPECT_EQ(c.chosen, Choice(menu, c.keys)) << &c - cases;
}

TEST_F(MenuTrackingTest, AMenuThatGoesOrChangesCloses) {
    BaseMenu *const menu = List(5, "A,More"), *sub = List(6, "x,y");
    MenuSetItemSubMenu(menu, 2, sub);
    // Reads sub when its steps run, so it must not be used again once sub has been disposed of.
    const auto open = [&] {
        Do([&] { Click(Over(menu, 2)); });
        Until([&] { return sub->window != nullptr; });
    };
    open();
    // A change to the submenu ends the whole choice, not just the submenu.
    Do([&] { MenuDeleteItem(sub, 1); });
    EXPECT_EQ("none", Choice(menu));
    open();
    Do([&] {
        DisposeMenu(sub);
        // sub was made last, so it is the last entry. Choice() looks at every menu in the list
        // afterwards and would otherwise touch one that is gone.
        m_menus.pop_back();
    });
    EXPECT_EQ("none", Choice(menu));
    Do([&] {
        DisposeMenu(menu);
        m_menus.clear();
    });
    EXPECT_EQ("none", Choice(menu));
    Pump();
    EXPECT_EQ("p", Order()) << "no window of theirs is left";
}

TEST_F(MenuTrackingTest, AnOpenMenuShowsWhatHappensToItsItems) {
    BaseMenu* const menu = List(5, "A,B,C");
    MenuDisableItem(menu, 2);
    Point second;
    Do([&] {
        // Taken before the first item gets its longer name and used again after it, so the second
        // item has to stay under this point when the menu is laid out anew.
        second = Over(menu, 2);
        MenuSetItemInfo(menu, 1, ShortText("Another name"), nullptr, 0);
        MenuEnableItem(menu, 2);
        Click(second);  // a short one leaves it open
    });
    WaitForClick();
    Do([&] { Click(second); });
    EXPECT_EQ("5:2", Choice(menu));
}

TEST_F(MenuTrackingTest, NamesOfDisabledItemsLookEngraved) {
    BaseMenu* const menu = List(5, "MMM,MMM");
    MenuDisableItem(menu, 2);
    // An engraved name has a light copy beside it, so some pixel is brighter than the ground. The
    // ground is taken near the corner, where no letter is, and both names are equal so that just
    // the state of the items can differ.
    const auto hasLightEdge = [menu](int32_t item) {
        Rect r = {};
        menu->GetItemRect(item, &r);
        const uint32_t ground = PixelAt(menu->window, r.left + 2, r.top + 2);
        for (int x = r.left + 2; x < r.right - 2; x++)
            for (int y = r.top + 2; y < r.bottom - 2; y++)
                if (PixelAt(menu->window, x, y) > ground) return true;
        return false;
    };
    Do([&] {
        EXPECT_FALSE(hasLightEdge(1));
        EXPECT_TRUE(hasLightEdge(2));
        Key(XK_Escape);
    });
    EXPECT_EQ("none", Choice(menu));
}

TEST_F(MenuTrackingTest, MenusCloseWithTheirPanelAndWhenSomebodyClosesTheirWindow) {
    BaseMenu *const menu = List(5, "A,More,C"), *const sub = List(6, "x,y");
    MenuSetItemSubMenu(menu, 2, sub);
    const WindHandle panel = Make('q', kFloaterStyle);
    Pump();
    // The focus is on another panel, so in the last round it is the end of the panel the menu
    // belongs to that closes it, and not a lost focus.
    WSetFocus(m_panel);
    // Pointers to the handles, because the menus get new windows in each round and the value is
    // read when the step runs. The panel comes last, as it isn't made again.
    for (WindHandle* const gone : {&sub->window, &menu->window, const_cast<WindHandle*>(&panel)}) {
        Do([&] { Click(Over(menu, 2)); });
        Until([&] { return sub->window != nullptr; });
        Do([=] { WDestroy(*gone); });
        const WSetupScope setup(panel);
        EXPECT_EQ("none", Choice(menu));
    }
}

TEST_F(MenuTrackingTest, AScrollBarChoosesNothing) {
    std::string names = "1";
    for (int i = 2; i <= 100; i++) names += "," + std::to_string(i);
    BaseMenu* const menu = List(5, names);
    const auto lowerArrow = [=] {
        Rect r;
        menu->GetScrollRect(&r);
        // Near the lower end of the scroll bar, in the middle of its width. The rectangle is in
        // the coordinates of the menu's window, the mouse needs those of the screen.
        Point p = {int16_t(r.bottom - 6), int16_t((r.left + r.right) / 2)};
        WLocalToGlobal(menu->window, &p);
        return p;
    };
    const auto open = [&] {
        const Rect ring = {60, 40, 80, 140};
        int32_t id, item;
        Move({235, 315});
        Begin();
        // Item 50 is shown by the ring, so the list opens scrolled and has room to scroll further.
        // It returns false both after the Escape and after the deletion.
        EXPECT_FALSE(MenuPopUpInRect(menu, &ring, &id, &item, 0, 50, true));
    };
    int32_t top = 0;
    WaitForClick();
    Do([&] {
        top = menu->scTopItem;
        Click(lowerArrow());
    });
    Until([&] { return menu->scTopItem == top + 1; });
    // A release over the bar would choose an item if the bar were taken for part of the list. It
    // must leave the menu open and item 50 highlighted.
    Do([&] { Button(ButtonRelease, lowerArrow()); });
    Do([&] {
        EXPECT_EQ(50, menu->lastItem) << "and highlights none";
        Key(XK_Escape);
    });
    open();

    Do([&] { Button(ButtonPress, lowerArrow()); });
    // top is still the value of the first opening. The ring shows the same item again, so the list
    // starts from the same place and a greater value means that the held arrow works.
    Until([&] { return menu->scTopItem > top; });
    // The menu changes while the button is still down on the arrow, and the choice has to end
    // without waiting for the release.
    Do([&] { MenuDeleteItem(menu, 3); });  // while it is held
    open();
}

TEST_F(MenuTrackingTest, LongMenusScroll) {
    std::string names = "1";
    for (int i = 2; i <= 100; i++) names += "," + std::to_string(i);
    BaseMenu* const menu = List(5, names);
    Do([&] {
        Rect r;
        WGetContentRect(menu->window, &r);
        EXPECT_LE(r.bottom, 240);
        EXPECT_LT(menu->scMaxItem, 12);
        Key(XK_End);
    });
    Do([&] {
        EXPECT_EQ(100, menu->lastItem);
        // The last page is full: with 11 rows, for example, it starts at 101 - 11 = 90 and ends at
        // 100.
        EXPECT_EQ(101 - menu->scMaxItem, menu->scTopItem);
        // Without a scroll bar the top row is an arrow when there is more above. Resting on it
        // scrolls back, which Until() follows below 85.
        Move(Over(menu, menu->scTopItem));  // the arrow
    });
    Until([&] { return menu->scTopItem < 85; });
    Do([&] {
        Move(Over(menu, menu->scTopItem + 3));
        // The wheel arrives as a button press too, but over an item it must not choose.
        Button(ButtonPress, Over(menu, menu->scTopItem + 3), Button5);
    });
    WaitForClick();
    Do([&] { Click(Over(menu, menu->scTopItem + 2)); });
    // Kept in a variable because scTopItem changes during the call, and the order in which the
    // arguments of one comparison are evaluated isn't fixed.
    const std::string chosen = Choice(menu);
    EXPECT_EQ("5:" + std::to_string(menu->scTopItem + 2), chosen);

    // With a scroll bar, as rings have it.
    const Rect ring = {60, 40, 80, 140};
    int32_t id, item;
    Do([&] {
        EXPECT_TRUE(menu->NeedsScrollBar());
        EXPECT_EQ(50, menu->lastItem);
        Rect r;
        WGetContentRect(menu->window, &r);
        EXPECT_EQ(77, r.top) << "below the ring";
        Key(XK_Page_Down);
    });
    Do([&] { Key(XK_Return); });
    Begin();
    EXPECT_TRUE(MenuPopUpInRect(menu, &ring, &id, &item, 0, 50, true));
    // Page Down goes on by one row less than a page. With 11 rows that leads from 50 to 60.
    EXPECT_EQ(50 + menu->scMaxItem - 1, item);
    EXPECT_FALSE(menu->hasScrollBar) << "only while it was open";
}

TEST_F(MenuTrackingTest, KeysGoOnFromWhatARingShows) {
    BaseMenu* const menu = List(5, "A,B,C,D,E");
    const Rect ring = {60, 40, 80, 140};
    const struct {
        std::vector<KeySym> keys;
        int32_t chosen;
    } kCases[] = {{{XK_Return}, 3}, {{XK_Down, XK_Return}, 4}, {{XK_Up, XK_Return}, 2}};
    for (const auto& c : kCases) {
        // In the second round the mouse passes over item 5 and leaves again. Nothing is
        // highlighted then, but the keys must still count from the ring's item 3 and not from 5 or
        // from the start.
        for (const bool comesOverIt : {false, true}) {
            Do([&] { EXPECT_EQ(3, menu->lastItem); });
            if (comesOverIt) {
                Do([&] { Move(Over(menu, 5)); });
                Until([&] { return menu->lastItem == 5; });
                Do([] { Move({235, 315}); });
                // Waits until the highlight has gone, otherwise the keys could go on from item 5.
                Until([&] { return !menu->lastItem; });
            }
            for (const KeySym key : c.keys) Do([=, this] { Key(key); });
            Move({235, 315});  // the mouse is elsewhere
            Begin();
            int32_t id, item;
            EXPECT_TRUE(MenuPopUpInRect(menu, &ring, &id, &item, 0, 3, true));
            EXPECT_EQ(c.chosen, item);
        }
    }
}

TEST_F(MenuTrackingTest, KeysStayOnWhatCanBeChosen) {  // where they don't go round
    BaseMenu* const menu = List(5, "1,2,3,4,5,6,7,8");
    for (const int32_t item : {1, 7, 8}) MenuDisableItem(menu, item);
    menu->stopsAtEnds = true;
    // Sets the page size directly, as no window is opened here that would give one.
    menu->scMaxItem = 4;
    const struct {
        int32_t from;
        uint16_t key;
        // Only 2 to 6 can be chosen, so each way ends there: a page down from 5 would reach the
        // disabled 7 or 8 and gives 6, Home gives 2 and not 1. The start may itself be disabled,
        // as with 7 in the last case.
        int32_t to;
    } kCases[] = {{2, vkUp, 2},     {3, vkUp, 2},       {6, vkDown, 6},   {5, vkDown, 6},
                  {3, vkPageUp, 2}, {4, vkHome, 2},     {2, vkPageUp, 2}, {5, vkPageDown, 6},
                  {3, vkEnd, 6},    {6, vkPageDown, 6}, {7, vkEnd, 6}};
    for (const auto& c : kCases) EXPECT_EQ(c.to, menu->NextItemPosFromKey(c.from, c.key)) << c.from << " key " << c.key;
}

TEST_F(MenuTrackingTest, RarelyUsedItemsComeWhenTheyAreWanted) {
    gMenuSettings.abbreviates = true;
    BaseMenu* const menu = List(5, "A,B,C,D");
    // B and D are hidden at first, so C is the last item to be seen and the row that shows the
    // rest lies 20 pixels below it.
    for (const int32_t i : {2, 4}) menu->At(i)->SetRarelyUsed(true);
    int32_t before = 0;
    Do([&] {
        before = menu->Height();
        const Point last = Over(menu, 3);
        // Too soon after the opening to have an effect. The same click after the wait unfolds the
        // menu.
        Click({static_cast<int16_t>(last.v + 20), last.h});
    });
    WaitForClick();
    Do([&] {
        const Point last = Over(menu, 3);
        Click({static_cast<int16_t>(last.v + 20), last.h});  // the row with the arrows
    });
    Do([&] {
        EXPECT_GT(menu->Height(), before);
        Click(Over(menu, 2));
    });
    EXPECT_EQ("5:2", Choice(menu));
    EXPECT_FALSE(menu->At(2)->GetFlag(kItemRarelyUsed)) << "from now on it shows";
    EXPECT_TRUE(menu->At(4)->GetFlag(kItemRarelyUsed));
    // B now belongs to the short menu, so three times Down leads over A and B to C.
    EXPECT_EQ("5:3", Choice(menu, {XK_Down, XK_Down, XK_Down, XK_Return}));
}

TEST_F(MenuTrackingTest, MenusStayOnTheScreen) {
    BaseMenu* const menu = List(5, "A,B,C,D,E,F");
    const Rect screen = {0, 0, 240, 320};
    const struct {
        Rect launch;
        int32_t initialItem;
        const char* name;
    } cases[] = {{{10, 20, 10, 20}, 0, "fits"},
                 {{10, 318, 10, 318}, 0, "at the right"},
                 {{230, 20, 230, 20}, 0, "at the bottom"},
                 {{120, 20, 140, 80}, 3, "over the third"},
                 {{2, 20, 22, 80}, 6, "over the last, at the top"},
                 {{220, 20, 238, 80}, 1, "over the first, at the bottom"},
                 {{100, 350, 120, 390}, 0, "of a panel that lies half outside"}};
    for (const auto& c : cases) {
        Rect r;
        // The placement sets the bounds to the height it gave the menu, so each case has to start
        // from the full size again.
        MenuResetBounds(menu);
        MenuPlaceMenu(menu, &c.launch, kMenuAtCorner, &screen, &r, c.initialItem);
        EXPECT_TRUE(DRectInRect(&r, &screen)) << c.name << r.top << " " << r.bottom;
        EXPECT_EQ(MenuGetBounds(menu)->bottom, RectHeight(&r)) << c.name;
        if (c.initialItem != 3) continue;
        Rect third;
        menu->GetItemRect(3, &third);
        // The third item has to lie on the control that shows it. 6 pixels are allowed for borders
        // and different heights.
        EXPECT_NEAR(c.launch.top, r.top + third.top, 6);
    }
    // 20 letters with 19 separators between them, too many for the screen, so the menu has to
    // scroll.
    BaseMenu* const mixed = List(6, "A,-,B,-,C,-,D,-,E,-,F,-,G,-,H,-,I,-,J,-,K,-,L,-,M,-,N,-,O,-,P,-,Q,-,R,-,S,-,T");
    Rect r;
    MenuPlaceMenu(mixed, &cases[4].launch, kMenuAtCorner, &screen, &r, 20);
    EXPECT_TRUE(DRectInRect(&r, &screen)) << "separators are higher when it scrolls: " << r.bottom;
    // Hidden separators take no room, and the scrolling has to count this in: with the last item
    // scrolled to, its lower edge must still be inside the window.
    for (const int32_t hidden : {2, 4, 6, 8}) mixed->At(hidden)->SetFlag(kSeparatorHidden, true);
    MenuResetBounds(mixed);
    MenuPlaceMenu(mixed, &cases[0].launch, kMenuAtCorner, &screen, &r, 0);
    static_cast<ListMenu*>(mixed)->ScrollToItem(mixed->Count());
    Rect last;
    mixed->GetItemRect(mixed->Count(), &last);
    EXPECT_LE(last.bottom, RectHeight(&r)) << "so are hidden ones";
}

// Puts a bar with the ID 60 into a window of its own. File opens menu 61 and Edit menu 62, Run is
// disabled, and Command has no submenu and is chosen itself. Results read "menu:item:item ID", so
// 62:3:103 is Paste. Press() starts with the mouse on a title and PressKeys() from the keyboard;
// both run the steps queued before them.
struct MenuBarTest : MenusFixture {
    void SetUp() override {
        MenusFixture::SetUp();
        NewMenuBar(&m_bar, ShortText("bar"), 60);
        // The bar is the first entry, which ABarThatGoesLeavesItsWindow relies on when it takes it
        // out.
        m_menus.push_back(m_bar);
        Fill(m_bar, "_File,_Edit,_Run,_Command");
        m_file = List(61, "_New,_Open");
        m_edit = List(62, "_Undo,-,_Paste");
        MenuSetItemSubMenu(m_bar, 1, m_file);
        MenuSetItemSubMenu(m_bar, 2, m_edit);
        MenuDisableItem(m_bar, 3);
        m_window = Make('b', kFloaterStyle, {40, 20, 100, 300});
        Pump();
        m_place = {0, 0, 22, 280};
        Draw();
    }
    void Draw() {
        const WSetupScope setup(m_window);
        Bar().DrawBar(m_place, 0);
    }
    MenuBar& Bar() { return static_cast<MenuBar&>(*m_bar); }
    Point Title(int32_t title) {  // global
        Point p = Over(m_bar, title);
        // The bar is drawn into m_window and has no window of its own then, so its item places are
        // local to m_window.
        if (!m_bar->window) WLocalToGlobal(m_window, &p);
        return p;
    }
    static std::string Text(bool isChosen, int32_t id, int32_t item, uint64_t itemID) {
        return isChosen ? std::to_string(id) + ":" + std::to_string(item) + ":" + std::to_string(itemID) : "none";
    }
    std::string Press(int32_t title) {
        Begin();
        int32_t id, item;
        uint64_t itemID;
        Point where = Title(title);
        // Select() takes the point in the coordinates of the window that is current, like m_place.
        WGlobalToLocal(m_window, &where);
        const WSetupScope setup(m_window);
        const bool isChosen = Bar().Select(m_place, where, &id, &item, &itemID);
        return Text(isChosen, id, item, itemID);
    }
    std::string PressKeys(uint32_t mnemonic, std::initializer_list<KeySym> keys) {
        for (const KeySym key : keys) Do([=, this] { Key(key); });
        Begin();
        int32_t id, item;
        uint64_t itemID;
        const WSetupScope setup(m_window);
        // A mnemonic of 0 enters the bar without opening a menu; a letter goes straight to its
        // title.
        const bool isChosen = Bar().Keyboard(m_place, mnemonic, &id, &item, &itemID);
        return Text(isChosen, id, item, itemID);
    }

    BaseMenu *m_bar, *m_file, *m_edit;
    WindHandle m_window;
    Rect m_place;
};

TEST_F(MenuBarTest, TheMouseGoesFromTitleToTitle) {
    Until([&] { return m_file->window != nullptr; });
    Do([&] { Key(XK_Down); });  // also after a key
    Do([&] { Move(Title(2)); });
    Until([&] { return m_edit->window != nullptr; });
    Do([&] { EXPECT_EQ(nullptr, m_file->window); });
    // Lets the time pass in which a click would still count as the one that opened the menu.
    Wait(300);
    Do([&] { Click(Over(m_edit, 3)); });
    EXPECT_EQ("62:3:103", Press(1));

    Until([&] { return m_file->window != nullptr; });
    Do([&] { Click(Title(2)); });  // a finger comes and presses at once
    Until([&] { return m_edit->window != nullptr; });
    Wait(300);
    Do([&] { Click(Over(m_edit, 3)); });
    EXPECT_EQ("62:3:103", Press(1));

    Until([&] { return m_file->window != nullptr; });
    Do([&] { Click(Title(1)); });
    EXPECT_EQ("none", Press(1)) << "its title closes a menu again";
    Do([&] { Button(ButtonRelease, Title(3)); });
    EXPECT_EQ("none", Press(3)) << "it is disabled";
    // A title without a submenu acts as a command when the button is released on it.
    Do([&] { Button(ButtonRelease, Title(4)); });
    EXPECT_EQ("60:4:104", Press(4));

    BaseMenu* const empty = List(63, "_Tool");
    // Title 4 then has a submenu, but one without items. Neither a window nor the command itself
    // may come of it.
    MenuDeleteItem(empty, 1);
    MenuSetItemSubMenu(m_bar, 4, empty);
    Draw();
    Do([&] {
        EXPECT_EQ(nullptr, empty->window) << "it has no items";
        Button(ButtonRelease, Title(4));
    });
    EXPECT_EQ("none", Press(4));
}

TEST_F(MenuBarTest, TheTitleOfTheOpenMenuStaysHighlighted) {
    // The pixel lies at the edge of the first title, beside its text, and so shows the plain
    // ground of the bar.
    const uint32_t usual = PixelAt(m_window, 2, 4);
    Until([&] { return m_file->window != nullptr; });
    Do([&] {
        Draw();  // as after a change of the bar
        EXPECT_NE(usual, PixelAt(m_window, 2, 4));
        Key(XK_Escape);
    });
    EXPECT_EQ("none", Press(1));
    EXPECT_EQ(usual, PixelAt(m_window, 2, 4));
}

TEST_F(MenuBarTest, AMenuStaysOpenWhileTheMouseIsAtTheEdgeOfItsTitle) {
    Rect title = {};
    m_bar->GetItemRect(1, &title);
    // The top row and the column at the right edge, where rounding or an exclusive border could
    // put the mouse outside the title.
    for (const Point edge : {Point{0, 10}, Point{10, title.right}}) {
        ::Window opened = 0;
        Until([&] { return m_file->window != nullptr; });
        Do([&] {
            // The X window is remembered, because a menu that closes and opens again has a window
            // too, but another one.
            opened = WGetXWindow(m_file->window);
            Point global = edge;
            WLocalToGlobal(m_window, &global);
            Move(global);
        });
        Wait(150);
        Do([&] {
            EXPECT_EQ(opened, m_file->window ? WGetXWindow(m_file->window) : 0) << edge.v << " " << edge.h;
            Key(XK_Escape);
        });
        EXPECT_EQ("none", Press(1));
    }
}

// It covers the title, where the mouse still is.
TEST_F(MenuBarTest, ASlowClickOpensAlsoAMenuThatIsTooLongForTheScreen) {
    std::string names = "1";
    for (int32_t i = 2; i <= 30; i++) names += "," + std::to_string(i);
    BaseMenu* const menu = List(64, names);
    MenuSetItemSubMenu(m_bar, 1, menu);
    Draw();
    const uint32_t pressedMs = MilliSecs();
    Button(ButtonPress, Title(1), Button1, pressedMs);
    Pump();
    Until([&] { return menu->window != nullptr; });
    Do([&] {
        Rect r;
        WGetContentRect(menu->window, &r);
        // Makes sure that the menu really has been moved up over the title, otherwise the release
        // below would prove nothing.
        EXPECT_LT(r.top, Title(1).v);
        // 400 ms make it a slow click, which normally chooses what is under the mouse. It hasn't
        // moved since the press, so the menu has to stay open for the click on item 5.
        Button(ButtonRelease, Title(1), Button1, pressedMs + 400);
    });
    Wait(300);
    Do([&] { Click(Over(menu, 5)); });
    EXPECT_EQ("64:5:105", Press(1));
}

TEST_F(MenuBarTest, ABarThatGoesLeavesItsWindow) {
    Until([&] { return m_file->window != nullptr; });
    Do([&] {
        DisposeMenu(m_bar);
        // The bar is gone, but its two menus are still there and stay in the list.
        m_menus.erase(m_menus.begin());
    });
    EXPECT_EQ("none", Press(1));
    EXPECT_TRUE(WIsWindow(m_window));
}

TEST_F(MenuBarTest, TheBarIsLeftWhenItsPanelGoes) {
    for (const int32_t title : {1, 4, 0}) {  // a pull-down, a command, the keys
        WSetFocus(m_panel);
        // Queued like the other steps, so the window goes 30 ms into the tracking and not at its
        // start.
        Wait(30);
        Do([&] { WDestroy(m_window); });
        EXPECT_EQ("none", title ? Press(title) : PressKeys(0, {}));
        // The next round needs the window again, at the place that SetUp() gave it.
        m_window = Make('b', kFloaterStyle, {40, 20, 100, 300});
        Pump();
    }
}

TEST_F(MenuBarTest, TheKeysGoThere) {
    const struct {
        char mnemonic;
        std::initializer_list<KeySym> keys;
        const char* chosen;
    } cases[] = {{'e', {XK_Down, XK_Return}, "62:3:103"},
                 {'e', {XK_Left, XK_Return}, "61:1:101"},
                 {0, {XK_Right, XK_Down, XK_p}, "62:3:103"},
                 {0, {XK_f, XK_o}, "61:2:102"},
                 {'c', {XK_Return}, "60:4:104"},
                 {0, {XK_Escape}, "none"},
                 {'x', {}, "none"}};
    for (const auto& c : cases) EXPECT_EQ(c.chosen, PressKeys(static_cast<uint8_t>(c.mnemonic), c.keys)) << &c - cases;
}

TEST_F(MenuBarTest, UnderlinedLettersMayBeOfAnyScript) {
    // Copied, as a later setlocale() may overwrite the string it returned.
    const std::string before = std::setlocale(LC_CTYPE, nullptr);
    ASSERT_TRUE(std::setlocale(LC_CTYPE, "C.UTF-8"));
    MenuSetItemInfo(m_bar, 1, ShortText("_\u0424\u0430\u0439\u043B"), nullptr, 0);
    MenuSetItemInfo(m_bar, 4, ShortText("_\u00D6ffnen"), nullptr, 0);
    // A character of two bytes is passed with its first byte in the low half: the small letter is
    // D1 84 in UTF-8, which gives 0x84D1. The title has the capital, D0 A4, so the case must be
    // matched on whole characters.
    EXPECT_EQ("61:1:101", PressKeys(0x84D1, {XK_Return})) << "the small letter, as it is typed";
    EXPECT_EQ("60:4:104", PressKeys(0xB6C3, {XK_Return}));
    EXPECT_EQ("none", PressKeys(0xBFD0, {})) << "another one with the same first byte";
    MenuEvent typed = {};
    typed.virtualKey = vk2ByteChar;
    typed.character = 0xB6C3;
    // Letters typed earlier are kept between calls and would be put in front of this one.
    ForgetTypeAhead();
    EXPECT_EQ(4, TypeAheadSelect(*m_bar, typed, 0)) << "whatever the case";

    constexpr KeyCode kFreeKey = 255;
    KeySym symbols[] = {XK_e, XK_E, XK_Cyrillic_u, XK_Cyrillic_U};  // of two layouts
    // Gives an unused key four symbols: small and capital for the first layout, then for the
    // second.
    XChangeKeyboardMapping(gDisplay, kFreeKey, 4, symbols, 1);
    XSync(gDisplay, 0);
    while (WEventAvail()) WMainLoop(0, 1);
    InputEvent key = {};
    key.virtualKey = vk2ByteChar;
    key.character = 0x83D1;
    key.scanCode = kFreeKey;
    // The Cyrillic letter marks no title, so the key itself is looked up and gives the "e" of the
    // first layout.
    EXPECT_EQ(uint32_t{'e'}, Bar().MnemonicOf(key)) << "the key of _Edit";
    std::setlocale(LC_CTYPE, before.c_str());
}

TEST_F(MenuBarTest, ShortcutsFindTheirItems) {
    MenuShortcut key;
    MakeShortcut(&key, vkAscii, 'v', kMenuModifier);
    MenuSetItemShortcut(m_edit, 3, &key);
    WEvent event = {weKey, 0, m_window, 0, 0, {}};
    event.input.virtualKey = vkAscii;
    event.input.character = 'V';
    event.input.modifiers = kMenuModifier;
    // The call rewrites the event into a menu selection, so each attempt gets its own copy.
    WEvent pressed = event;
    EXPECT_TRUE(MenuTranslateShortcut(m_bar, &pressed));
    EXPECT_EQ(weMenuSelect, pressed.what);
    EXPECT_EQ(62, MenuEventOf(pressed).menuID);
    EXPECT_EQ(3, MenuEventOf(pressed).item);
    EXPECT_EQ(103u, MenuEventOf(pressed).command);
    MenuDisableItem(m_edit, 3);
    pressed = event;
    EXPECT_TRUE(MenuTranslateShortcut(m_bar, &pressed));
    // A disabled item still takes its shortcut. The event is emptied, so that the key doesn't
    // reach the window as input.
    EXPECT_EQ(0, pressed.what) << "used up";
    event.input.modifiers = 0;
    EXPECT_FALSE(MenuTranslateShortcut(m_bar, &event)) << "that is text";
}

TEST_F(MenuBarTest, ShortcutsAreFoundOnKeyboardsWithAnotherScript) {
    constexpr KeyCode kFreeKey = 255;
    KeySym symbols[] = {XK_v, XK_V, XK_Cyrillic_em, XK_Cyrillic_EM};  // of two layouts
    XChangeKeyboardMapping(gDisplay, kFreeKey, 4, symbols, 1);
    XSync(gDisplay, 0);
    while (WEventAvail()) WMainLoop(0, 1);  // the keyboard has changed
    MenuShortcut key;
    MakeShortcut(&key, vkAscii, 'v', kMenuModifier);
    MenuSetItemShortcut(m_edit, 3, &key);
    const auto itemOf = [&](uint32_t character, uint32_t modifiers) {
        WEvent event = {weKey, 0, m_window, 0, 0, {}};
        // A character of 0 stands for a key whose character couldn't be expressed; the scan code
        // is then all there is to go by.
        event.input.virtualKey = character ? vk2ByteChar : vkAscii;
        event.input.character = character;
        event.input.scanCode = kFreeKey;
        event.input.modifiers = modifiers;
        return MenuTranslateShortcut(m_bar, &event) ? MenuEventOf(event).item : 0;
    };
    constexpr uint32_t kTyped = 0xBCD0;
    // The typed letter is in no shortcut, so the key is looked up in the first layout, where it is
    // "v".
    EXPECT_EQ(3, itemOf(kTyped, kMenuModifier));
    EXPECT_EQ(3, itemOf(0, kMenuModifier)) << "the user's language hasn't that character";
    EXPECT_EQ(0, itemOf(kTyped, 0)) << "that is text";
    // Now both items would match, item 3 by the key and item 1 by the character. The character
    // goes first.
    MakeShortcut(&key, vkAscii, kTyped, kMenuModifier);
    MenuSetItemShortcut(m_edit, 1, &key);
    EXPECT_EQ(1, itemOf(kTyped, kMenuModifier)) << "it has the character itself";
}

}  // namespace
