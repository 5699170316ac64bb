/*
 * Feeds made-up X events to the window library and checks which events come out, for which window
 * and with what values. Some go through the server with XSendEvent, others straight onto the local
 * queue with XPutBackEvent. The fixture's handler writes what arrives into a string; Seen() pumps,
 * then returns and empties it, so a check covers just what came since the previous call. A test
 * therefore calls Seen() after opening windows, to be rid of what that causes. While the mouse is
 * tracked, events are fetched with WGetTrackEvent instead, and the handler must get none of them.
 */
#include "windows/Input.h"

#include <X11/Xatom.h>
#include <X11/keysym.h>

#include "InUTF8.h"
#include "QXManager/support.h"
#include "WindowsFixture.h"
#include "windows/EventQueue.h"
#include "windows/TrackingLoop.h"
#include "windows/WindowsPriv.h"

namespace {

struct InputTest : WindowsFixture {
    void SetUp() override {
        WindowsFixture::SetUp();
        s_onEvent = [this](WEvent* event) {
            // weMouseIdle is left out, as it comes when nothing happens and would make the text
            // depend on timing.
            if (event->what >= weMouseDown && event->what <= weKeyUp && event->what != weMouseIdle) Note(*event);
            if (event->what == wePopupClick || event->what == weMouseWheel || event->what == weCloseBox) Note(*event);
            return 0;
        };
    }
    void Note(const WEvent& event) {
        char text[100];
        const InputEvent& input = event.input;
        // One word for each event: the window's letter, the event code, then character and
        // modifiers in hex. So a1:1:400 is a press in window a, with character 1 and modifiers
        // 0x400.
        snprintf(text, sizeof text, "%c%d:%x:%x ", static_cast<char>(WGetRefCon(event.window)), event.what,
                 input.character, input.modifiers);
        m_seen += text;
        m_last = event;
    }
    std::string Seen() {
        Pump();
        return std::exchange(m_seen, {});
    }
    // Serves for keys and motion too: in Xlib these event structs have the same layout up to
    // state, and a key event has its keycode where a button event has its button. For motion that
    // place holds is_hint, so callers pass 0.
    static XEvent Button(WindHandle window, int type, unsigned button, unsigned state, unsigned long time, int x = 5) {
        XEvent event = {};
        event.type = type;
        event.xbutton.display = gDisplay;
        event.xbutton.window = WGetXWindow(window);
        event.xbutton.x = x;
        event.xbutton.y = 6;
        event.xbutton.button = button;
        event.xbutton.state = state;
        event.xbutton.time = time;
        return event;
    }
    static void Send(WindHandle window, XEvent event) { XSendEvent(gDisplay, WGetXWindow(window), 0, 0, &event); }
    static void Key(WindHandle window, int type, KeySym symbol, unsigned state, unsigned long time) {
        XEvent event = Button(window, type, XKeysymToKeycode(gDisplay, symbol), state, time);
        Send(window, event);
    }

    std::string m_seen;
    WEvent m_last = {};
};

TEST_F(InputTest, ClicksAreCountedWhereTheyAre) {
    const WindHandle window = Make('a', 4);
    // A Point has v first, so this origin is h 200, v 100, and a click at x 5, y 6 is expected at
    // h 205, v 106. The global place ignores the origin: the window's left edge is at 40, which
    // gives 45.
    WSetOrigin(window, {100, 200});
    Seen();
    const auto click = [&](unsigned button, unsigned long time, int x, unsigned state = 0) {
        Send(window, Button(window, ButtonPress, button, state, time, x));
        // X reports the state from before the event, so a release still shows its own button as
        // held: 0x80 << 1 is 0x100, Button1Mask.
        Send(window, Button(window, ButtonRelease, button, 0x80u << button, time + 10, x));
        return Seen();
    };
    EXPECT_EQ("a1:1:400 a2:1:400 ", click(1, 1000, 5));
    EXPECT_EQ(205, m_last.input.where.h);
    EXPECT_EQ(106, m_last.input.where.v);
    EXPECT_EQ(45, m_last.input.globalWhere.h) << "no window manager has put a frame around it";
    // Each press is measured against the one before: 400 ms apart still counts on, to 0x800 for
    // the second and 0x1000 for the third. From 1800 to 2400 is 600 ms, which starts afresh, and
    // so does a move from x 6 to 20 after only 100 ms.
    EXPECT_EQ("a1:1:c00 a2:1:c00 ", click(1, 1400, 7)) << "double";
    EXPECT_EQ("a1:1:1400 a2:1:400 ", click(1, 1800, 6)) << "third";
    EXPECT_EQ("a1:1:400 a2:1:400 ", click(1, 2400, 6)) << "too late";
    EXPECT_EQ("a1:1:400 a2:1:400 ", click(1, 2500, 20)) << "too far";
    // The character is the button, but numbered unlike in X: its button 3 comes out as 2, and its
    // button 2 as 3.
    EXPECT_EQ("a22:2:4000 a2:2:4000 ", click(3, 2600, 20));
    EXPECT_EQ("a1:3:2001 a2:3:2001 ", click(2, 2700, 20));
    // X sends the wheel as buttons 4 to 7. The press makes the one wheel event and the release
    // none, or there would be two words here.
    EXPECT_EQ("a53:0:0 ", click(4, 2800, 20));
    EXPECT_EQ(1.0f, m_last.input.wheelDelta);
    EXPECT_EQ("a53:0:2 ", click(5, 2900, 20, ShiftMask));
    EXPECT_EQ(-5.0f, m_last.input.wheelDelta);
    EXPECT_EQ(0, m_last.input.wheelAxis);
    EXPECT_EQ("a53:0:0 ", click(6, 3000, 20));
    EXPECT_EQ("a53:0:0 ", click(7, 3100, 20));
    EXPECT_EQ(1.0f, m_last.input.wheelDelta) << "to the right";
    EXPECT_EQ(1, m_last.input.wheelAxis);
}

TEST_F(InputTest, AClickTellsWhereItsWindowIs) {
    const WindHandle window = Make('a', 4);
    Seen();
    XEvent press = Button(window, ButtonPress, 1, 0, 1000);
    press.xbutton.x_root = 105;
    press.xbutton.y_root = 206;
    // Put back locally, the event isn't marked as sent by a program, as those from XSendEvent are,
    // so its root position can be believed. The window's place follows from it: 105 - 5 is 100 and
    // 206 - 6 is 200.
    XPutBackEvent(gDisplay, &press);
    EXPECT_EQ("a1:1:400 ", Seen());
    EXPECT_EQ(105, m_last.input.globalWhere.h);
    EXPECT_EQ(206, m_last.input.globalWhere.v);
    Rect place;
    WGetContentRect(window, &place);
    EXPECT_EQ(100, place.left);
    EXPECT_EQ(200, place.top);
}

TEST_F(InputTest, KeysRepeatAndHaveTheirCodes) {
    const WindHandle window = Make('a', 4);
    Seen();
    Key(window, KeyPress, XK_a, 0, 10);
    Key(window, KeyRelease, XK_a, 0, 20);  // X repeats a held key so
    Key(window, KeyPress, XK_a, 0, 20);
    Key(window, KeyRelease, XK_a, 0, 30);
    // The release and press at 20 melt into one repeat, code 7. The release at 30 has no press at
    // its time and so is a real one, code 8.
    EXPECT_EQ("a6:61:0 a7:61:0 a8:61:0 ", Seen());
    EXPECT_EQ(vkAscii, m_last.input.virtualKey);
    // The release is already in the local queue while its press still has to come from the server,
    // so looking through the local queue alone would take this for a real release.
    XEvent released = Button(window, KeyRelease, XKeysymToKeycode(gDisplay, XK_a), 0, 35);
    XPutBackEvent(gDisplay, &released);
    Key(window, KeyPress, XK_a, 0, 35);  // still on its way
    WMainLoop(0, 1);
    EXPECT_EQ("a7:61:0 ", Seen()) << "a busy server sends them one by one";
    XEvent pressed = Button(window, KeyPress, XKeysymToKeycode(gDisplay, XK_a), 0, 0);
    for (const Time time : {36, 38}) {
        released.xkey.time = pressed.xkey.time = time;
        XPutBackEvent(gDisplay, &pressed);
        EXPECT_TRUE(IsAutoRepeat(released));
        // Takes the press out again, which IsAutoRepeat must have left in the queue. After the
        // loop no press is there to match the release at 38.
        XNextEvent(gDisplay, &pressed);
    }
    EXPECT_FALSE(IsAutoRepeat(released)) << "it goes up in the same moment";
    for (const Time time : {36, 38}) {  // an input method gives them back late
        // The releases at 36 and 38 were both judged to be repeats above, so both presses must
        // still count as such, not only the latest.
        pressed.xkey.time = time;
        XPutBackEvent(gDisplay, &pressed);
        EXPECT_EQ("a7:61:0 ", Seen());
    }
    XEvent next = Button(window, KeyPress, XKeysymToKeycode(gDisplay, XK_b), 0, 41);
    released.xkey.time = 40;
    XPutBackEvent(gDisplay, &next);
    // Any request to the server would raise this number. The press of another key is already
    // waiting, which settles the answer without a round trip.
    const unsigned long requests = NextRequest(gDisplay);
    EXPECT_FALSE(IsAutoRepeat(released));
    EXPECT_EQ(requests, NextRequest(gDisplay)) << "who types quickly doesn't wait for a slow display";
    Key(window, KeyRelease, XK_b, 0, 42);
    Seen();
    // CurrentTime is 0, so the release and the press after it have equal times, just as a repeat
    // has. Zero is no real time and must not pair them.
    for (const int type : {KeyPress, KeyRelease, KeyPress, KeyRelease}) Key(window, type, XK_a, 0, CurrentTime);
    EXPECT_EQ("a6:61:0 a8:61:0 a6:61:0 a8:61:0 ", Seen()) << "typed by a program, twice";
    // XLookupString would make the control character 1 of this; 0x41 is the letter A.
    Key(window, KeyPress, XK_a, ShiftMask | ControlMask, 40);
    EXPECT_EQ("a6:41:33 ", Seen()) << "the plain character";
    const struct {
        KeySym symbol;
        VirtualKey key;
        uint32_t modifiers;
    } cases[] = {{XK_Return, vkReturn, 0},
                 {XK_KP_Enter, vkEnter, kKeypadModifier},
                 {XK_F5, vkF5, 0},
                 {XK_Escape, vkEscape, 0},
                 {XK_Left, vkLeft, 0}};
    for (const auto& c : cases) {
        Key(window, KeyPress, c.symbol, 0, 50);
        Seen();
        EXPECT_EQ(c.key, m_last.input.virtualKey);
        EXPECT_EQ(c.modifiers, m_last.input.modifiers);
    }
    // Left is still down from the last case, for which no release was sent. With no release at 60
    // either, this press must count as a new one and not as a repeat.
    Key(window, KeyPress, XK_Left, 0, 60);
    Seen();
    EXPECT_EQ(weKey, m_last.what) << "it may have gone up in another window, as one that has closed an alert";
}

TEST_F(InputTest, ModalWindowsComeFirst) {
    const WindHandle behind = Make('a', 4 | kCloseBoxStyle);
    const WindHandle modal = Make('M', kModalStyle | kDecoratedStyle, {100, 100, 120, 120});
    Seen();
    // All three mouse events for the window behind are swallowed. The key below is sent to the
    // same window, but is led to the modal one instead of being lost.
    Send(behind, Button(behind, ButtonPress, 1, 0, 10));
    Send(behind, Button(behind, MotionNotify, 0, 0, 10));
    Send(behind, Button(behind, ButtonRelease, 1, Button1Mask, 10));
    EXPECT_EQ("", Seen());
    Key(behind, KeyPress, XK_a, 0, 10);
    EXPECT_EQ("M6:61:0 ", Seen());
    EXPECT_EQ(modal, WGetFocusWindow());
    Make('b', kDecoratedStyle);  // a program opens a panel meanwhile
    WActivate(behind, 1);
    Seen();
    EXPECT_EQ(modal, WGetFocusWindow());
    EXPECT_TRUE(WIsActive(modal)) << "what is typed there goes on";
    EXPECT_FALSE(WIsActive(behind));
    WDestroy(modal);
    Seen();
    Send(behind, Button(behind, ButtonRelease, 1, Button1Mask, 10));
    EXPECT_EQ("a2:1:400 ", Seen()) << "its press has closed a menu";
    Send(behind, Button(behind, ButtonPress, 1, 0, 10));
    EXPECT_EQ("a1:1:400 ", Seen());
}

TEST_F(InputTest, PanelsInPagesTakeTheKeysWithAClick) {
    Display* const browser = XOpenDisplay(nullptr);
    const Window page = XCreateSimpleWindow(browser, DefaultRootWindow(browser), 0, 0, 200, 200, 0, 0, 0);
    XMapWindow(browser, page);
    // The page must exist on the server before the other connection makes a child in it, and
    // requests of two connections have no order between them.
    XSync(browser, 0);
    Make('o', kDecoratedStyle);
    const unsigned long room = WCreateChildWindow(page, 100, 100);
    const Rect r = {0, 0, 100, 100};
    const WindHandle panel = WCreateEx(4, nullptr, Handle, &r, 0, 1, 'a', room);
    Seen();
    // The click's time goes along when the focus is asked for, and the server ignores a request
    // older than the last change of focus. Time 1 is older than the browser's call, so the page
    // keeps the keys; CurrentTime means now, and the panel's room gets them.
    const auto keysAfterClick = [&](unsigned long time) {
        Send(panel, Button(panel, ButtonPress, 1, 0, time));
        Send(panel, Button(panel, ButtonRelease, 1, Button1Mask, time));
        Seen();
        return XFocus();
    };
    XSetInputFocus(browser, page, RevertToParent, CurrentTime);
    XSync(browser, 0);
    Seen();
    EXPECT_EQ(page, keysAfterClick(1)) << "the browser got them since then";
    EXPECT_EQ(room, keysAfterClick(CurrentTime));
    // Closing the browser's connection destroys the page and all windows inside it, so the panel
    // and its room have to go first.
    WDestroy(panel);
    WDestroyChildWindow(room);
    XCloseDisplay(browser);
}

TEST_F(InputTest, WhatOpensWhileAMenuIsUpIsActiveAfterIt) {
    Make('a', kDecoratedStyle);
    for (const uint32_t style : {uint32_t{kDecoratedStyle}, kModalStyle | kDecoratedStyle}) {
        // The menu is up but not activated, and is destroyed only after the other window has
        // opened. That window may be plain or modal, and must end up with the focus in both cases.
        const WindHandle menu = Make('m', kModalStyle | kFloaterStyle, {50, 40, 90, 100}, false);
        WShowEx(menu, 0);
        const WindHandle opened = Make('b', style, {100, 100, 140, 160});
        Seen();
        WDestroy(menu);
        Seen();
        EXPECT_TRUE(WIsActive(opened)) << style;
        EXPECT_EQ(opened, WGetFocusWindow()) << style;
        WDestroy(opened);
        Seen();
    }
}

TEST_F(InputTest, TabGoesFromWindowToWindowWhileControlIsHeld) {
    const WindHandle c = Make('c', kDecoratedStyle), b = Make('b', kDecoratedStyle);
    XWarpPointer(gDisplay, 0, DefaultRootWindow(gDisplay), 0, 0, 0, 0, 0, 0);  // else they may hear of the mouse
    Seen();
    const auto tab = [](uint32_t shift = 0) {
        Key(WGetFocusWindow(), KeyPress, XK_Tab, ControlMask | shift, 10);
        Pump();
        return static_cast<char>(WGetRefCon(WGetFocusWindow()));
    };
    Make('a', kDecoratedStyle);
    Make('f', kFloaterStyle | kDecoratedStyle);
    Seen();
    WActivate(b, 1);
    Seen();
    ASSERT_EQ("fbac", Order());
    // The floater f is passed over, so from b the round is a, c, b. The order must stay fixed
    // while Control is held: if it were read anew after the step to a, b would be next and c never
    // reached.
    EXPECT_EQ('a', tab());
    EXPECT_EQ('c', tab());
    EXPECT_EQ('b', tab());
    EXPECT_EQ("", Seen()) << "no window gets the key";
    EXPECT_EQ('a', tab());
    Key(c, KeyRelease, XK_Control_L, ControlMask, 20);
    Seen();
    EXPECT_EQ('b', tab()) << "the last one before";
    // The fourth letter is the window furthest back. Shift goes round the other way and so arrives
    // there.
    const std::string last = Order().substr(3);
    EXPECT_EQ(last[0], tab(ShiftMask));
}

TEST_F(InputTest, DeferredWindowsGetNoInput) {
    const WindHandle window = Make('a', 4);
    Seen();
    // In this state the press is withheld, while the mouse move still comes through.
    WSetDeferState(window, 2);
    Send(window, Button(window, ButtonPress, 1, 0, 10));
    Send(window, Button(window, MotionNotify, 0, 0, 20));
    EXPECT_EQ("a3:0:0 ", Seen());
}

TEST_F(InputTest, AClickDoesNotWaitForAllThatTheMouseDidBefore) {
    const WindHandle window = Make('a', 4);
    Seen();
    const auto move = [&](int count) {
        for (int x = 1; x <= count; x++) Send(window, Button(window, MotionNotify, 0, 0, 10, x));
    };
    move(3);
    const std::string one = "a3:0:0 ";
    EXPECT_EQ(one + one + one, Seen()) << "each, while there are few";
    std::vector<int> way;
    // Takes the place of the fixture's handler, so the test pumps without Seen(). Moves are noted
    // by position and the press as -1.
    s_onEvent = [&](WEvent* event) {
        if (event->what == weMouseMove) way.push_back(event->input.where.h);
        if (event->what == weMouseDown) way.push_back(-1);
        return 0;
    };
    move(50);
    Send(window, Button(window, ButtonPress, 1, 0, 20));
    Pump();
    ASSERT_GT(way.size(), 1u);
    EXPECT_LT(way.size(), 10u);
    EXPECT_EQ(-1, way.back());
    // Moves may be merged, 50 into fewer than 9, but the last position has to be delivered before
    // the press, or the press would come with the mouse seemingly elsewhere.
    EXPECT_EQ(50, way[way.size() - 2]);
}

TEST_F(InputTest, TheTrackerGetsTheMouse) {
    const WindHandle window = Make('a', 4), other = Make('b', 4, {100, 100, 140, 140});
    Seen();
    const auto next = [](uint32_t timeoutMs) {
        WEvent event;
        WGetTrackEvent(&event, timeoutMs);
        return event;
    };
    // Without a tracking loop the answer is an abort at once, so a caller's loop ends.
    EXPECT_EQ(weAbortTrack, next(0).what);
    WEvent click = {weMouseDown, 0, window, 0, 0, {}};
    PostEventToQueue(click, false);  // from before
    WStartTracking(window, false);
    EXPECT_TRUE(WIsTracking());
    EXPECT_EQ(1, WRootLevelDepth());
    // The tracked window's left edge is at 40 and the other's at 100, so the last move, to x 3, is
    // 100 + 3 - 40 = 63.
    for (int x = 1; x < 4; x++) Send(other, Button(other, MotionNotify, 0, Button1Mask, 10, x));
    XSync(gDisplay, 0);
    const WEvent move = next(1000);
    EXPECT_EQ(weMouseMove, move.what) << "only the last one";
    EXPECT_EQ(window, move.window);
    EXPECT_EQ(63, move.input.where.h) << "in the tracked window";
    // Static, because a lambda passed as a plain function pointer can't capture; it is reset by
    // hand since it keeps its value if the test runs again.
    static bool isDone;
    isDone = false;
    PostUserProcEvent([](uint64_t, uint64_t, uint64_t, uint64_t) { isDone = true; }, 0, 0, 0, 0);
    for (int x = 1; x < 6; x++) {
        Send(other, Button(other, MotionNotify, 0, Button1Mask, 10, x));
        XSync(gDisplay, 0);
        EXPECT_EQ(weMouseMove, next(1000).what);
    }
    EXPECT_TRUE(isDone) << "programs don't wait until the mouse rests";
    EXPECT_EQ(weMouseIdle, next(0).what);
    Key(window, KeyPress, XK_Escape, 0, 20);
    XSync(gDisplay, 0);
    EXPECT_EQ(vkEscape, next(1000).input.virtualKey);
    Key(window, KeyPress, XK_Shift_L, Button1Mask, 30);
    XSync(gDisplay, 0);
    while (next(0).what != weKey) {
    }
    EXPECT_TRUE(next(0).input.modifiers & kShiftModifier) << "also while the mouse rests";
    const Point held = next(0).input.where;
    // Both key events carry x 5, but in different windows. The position reported while idle must
    // stay that of the mouse and not follow the key's.
    Key(other, KeyRelease, XK_Shift_L, Button1Mask | ShiftMask, 40);
    XSync(gDisplay, 0);
    while (next(0).what != weKeyUp) {
    }
    EXPECT_EQ(held.h, next(0).input.where.h) << "whichever window has the keys";
    click.what = weMouseWheel;
    WSendEvent(&click);
    EXPECT_EQ(weMouseWheel, next(1000).what) << "what others send to the window, too";
    // Aborting for a window that isn't the tracked one changes nothing; the next event is still an
    // idle one.
    WAbortIfTracking(other);
    EXPECT_EQ(weMouseIdle, next(0).what);
    WAbortIfTracking(window);
    EXPECT_EQ(weAbortTrack, next(1000).what);
    WEndTrack();
    EXPECT_EQ(0, WRootLevelDepth());
    // The window's own handler has heard nothing of all this, not even the click that was queued
    // before tracking began.
    EXPECT_EQ("", Seen());
}

// The environment names an input method whose process doesn't run.
struct MissingInputMethodTest : InUTF8<InputTest> {
    void SetUp() override {
        // Set before the base class sets up, so that whatever it starts already finds the
        // variable; taken away after it has torn down.
        setenv("XMODIFIERS", "@im=nobody", 1);
        InUTF8::SetUp();
    }
    void TearDown() override {
        InUTF8::TearDown();
        unsetenv("XMODIFIERS");
    }
};
TEST_F(MissingInputMethodTest, AccentsAreTypedAllTheSame) {
    const WindHandle window = Make('a', 4);
    EXPECT_TRUE((*window)->inputContext);
}

// Its process is stopped: it has said that it is there, and answers nobody.
TEST_F(MissingInputMethodTest, OneThatHangsStopsNoPanel) {
    Display* const other = XOpenDisplay(nullptr);
    ASSERT_TRUE(other);
    const Window root = DefaultRootWindow(other), window = XCreateSimpleWindow(other, root, 0, 0, 1, 1, 0, 0, 0);
    // Input method servers are found through the root window's XIM_SERVERS property, a list of
    // atoms, each of them a selection that the server owns. This connection owns one but never
    // reads its events, so requests to it stay unanswered.
    const Atom server = XInternAtom(other, "@server=nobody", 0), servers = XInternAtom(other, "XIM_SERVERS", 0);
    XChangeProperty(other, root, servers, XA_ATOM, 32, PropModeReplace, reinterpret_cast<const uint8_t*>(&server), 1);
    XSetSelectionOwner(other, server, window, CurrentTime);
    XSync(other, 0);
    const uint32_t start = MilliSecs();
    const WindHandle typed = Make('a', 4);
    EXPECT_TRUE((*typed)->inputContext) << "that of the X library";
    Seen();
    Key(typed, KeyPress, XK_a, 0, 1000);
    EXPECT_EQ("a6:61:0 ", Seen());
    // Covers opening the window as well as typing: waiting for the silent server may take less
    // than three seconds in all.
    EXPECT_GT(3000u, MilliSecs() - start);
    // A property of the root window outlives the connection that set it, and later tests would
    // find a server that is gone.
    XDeleteProperty(other, root, servers);
    XCloseDisplay(other);
}

}  // namespace
