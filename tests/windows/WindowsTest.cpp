/*
 * Tests the windows against a running X server: their order, focus, drawing, states and frames,
 * and what happens when a handler destroys its window or throws. A test makes windows with Make,
 * lets Pump deliver the events, and compares s_log or the state that the library and the server
 * report. Where a window manager or a host program is needed, the test opens a second connection
 * and plays that part itself. Requests on that connection need an XSync before Pump, or their
 * effects may not have reached gDisplay yet. A lambda in s_onEvent acts in the middle of a
 * delivery, from where it may call back into the library.
 */
#include "windows/Windows.h"

#include <X11/Xatom.h>
#include <dlfcn.h>

#include <filesystem>
#include <thread>

#include "DebugCapture.h"
#include "LocaleFolder.h"
#include "Monitors.h"
#include "QXManager/Fonts.h"
#include "QXManager/ImagesPriv.h"
#include "Texts.h"
#include "WindowsFixture.h"
#include "mgcore/PathRef.h"
#include "qxrt/Threads.h"
#include "windows/LaunchDocuments.h"
#include "windows/MainLoop.h"
#include "windows/Scrolling.h"
#include "windows/WindowsPriv.h"

namespace {

using WindowsTest = WindowsFixture;
using WindowsThreadTest = WindowsFixture;

// The application window has no X window, so its events pass through the queue to Handle without a
// connection. The log is the reference constant 'a', which Handle gets as the name, followed by
// 1000, the code of weUser.
TEST_F(WindowsTest, NeedNoDisplayForEventsAlone) {
    s_wanted = {weUser};
    WSetHandler(kApplicationWindow, Handle);
    WSetRefCon(kApplicationWindow, 'a');
    PostEventToQueue({weUser, 0, nullptr, 0, 0, {}}, false);
    WMainLoop(0, 1);
    EXPECT_EQ("a1000 ", s_log);
    EXPECT_EQ(nullptr, gDisplay);
}

TEST_F(WindowsTest, TakeTheImagesWithThemThoughThereWasNoDisplay) {
    int32_t icon = 0;
    ASSERT_EQ(0, ICreateDataImage(kIcon1, DSNewHClr(128), &icon));
    // SetUp has acquired the service once, so this is the last release and shuts the window
    // manager down. It is acquired again below because TearDown releases it once more.
    GetWindowManagerService()->Release();
    EXPECT_FALSE(IIsImageInUse(icon));
    ASSERT_EQ(0, GetWindowManagerService()->Acquire());
}

TEST_F(WindowsTest, LieOnEachOtherByTheirLayers) {
    // This one is made hidden and has its place in the order all the same, so "ba" is expected and
    // not "b".
    const WindHandle a = Make('a', 4, {}, false);
    Make('b', 4);
    EXPECT_EQ("ba", Order());
    Make('f', kFloaterStyle);
    Make('g', kFloaterStyle);
    EXPECT_EQ("gfba", Order());
    Make('c', 4);
    EXPECT_EQ("gfcba", Order());
    const WindHandle modal = Make('M', kModalStyle | kDecoratedStyle);
    EXPECT_EQ("Mgfcba", Order());
    // While a modal window is shown, a new window goes right behind it and so in front of the
    // floaters, which gives "Mdgfcba". Once the modal one is hidden, the floaters return to the
    // front, and the order begins with "gfa".
    Make('d', 4);
    EXPECT_EQ("Mdgfcba", Order());
    WBringToFront(a);
    EXPECT_EQ(modal, WActiveDocWind(0)) << "which keeps its place";
    EXPECT_EQ('M', Order()[0]);
    WHide(modal);
    EXPECT_FALSE(WGetFrontModal(nullptr));
    Pump();
    WBringToFront(a);
    EXPECT_EQ(a, WActiveDocWind(0));
    EXPECT_EQ("gfa", Order().substr(0, 3)) << "the floaters are back";
    ::Window root, parent, *children = nullptr;
    unsigned count = 0;
    // XQueryTree lists the children from the bottom to the top, whether they are mapped or not, so
    // the loop runs backwards to compare them with Order, which starts at the front. Children that
    // belong to no window of the library are passed over.
    XQueryTree(gDisplay, DefaultRootWindow(gDisplay), &root, &parent, &children, &count);
    std::string onScreen;
    for (unsigned i = count; i--;)
        if (const WindHandle window = WFindWindowForXWindow(children[i])) onScreen += char(WGetRefCon(window));
    XFree(children);
    EXPECT_EQ(Order(), onScreen) << "no window manager sees to that here";
}

TEST_F(WindowsTest, LearnWhatHappensToThem) {
    s_wanted = {weWindCreate,   weWindDestroy,    weWindShow, weWindHide,
                weWindActivate, weWindDeactivate, weSetFocus, weKillFocus};
    const WindHandle a = Make('a', 4);
    // Make alone brings these events, before any Pump: the window is created (-3), shown (13),
    // activated (9) and given the focus (43).
    EXPECT_EQ("a-3 a13 a9 a43 ", s_log);
    Pump();
    s_log.clear();
    const WindHandle b = Make('b', 4);
    Pump();
    // The old window always hears of its loss before the new one hears of its gain: a10 comes
    // before b9 for the activation, and a42 before b43 for the focus.
    EXPECT_EQ("b-3 b13 a10 b9 a42 b43 ", s_log);
    s_log.clear();
    WDestroy(b);
    // All of this comes from within WDestroy: focus lost, hidden, deactivated, and the end (-4)
    // last, so a handler can still use its window during the first three.
    EXPECT_EQ("b42 b14 b10 b-4 ", s_log);
    EXPECT_FALSE(WIsWindow(b));
    // The handle may be read here only because no turn of the main loop has come since WDestroy;
    // such a turn can free the window.
    EXPECT_EQ(1u, (*b)->disposing) << "somebody may still look at it";
    Pump();
    WActivate(a, 1);
    EXPECT_EQ(a, WGetFocusWindow());
}

TEST_F(WindowsTest, LeaveTheKeysToTheNextOne) {
    const WindHandle panel = Make('a', kDecoratedStyle), other = Make('b', kDecoratedStyle);
    WActivate(panel, 1);
    const WindHandle dialog = Make('M', kModalStyle | kDecoratedStyle),
                     alert = Make('N', kModalStyle | kDecoratedStyle);
    // Three views have to agree: the focus that the server reports, the focus window of the
    // library, and the active state. Checking just one would not notice when the library and the
    // server drift apart.
    const auto hasKeys = [](WindHandle window) {
        Pump();
        Window focus;
        int revert;
        XGetInputFocus(gDisplay, &focus, &revert);
        return focus == WGetXWindow(window) && WGetFocusWindow() == window && WIsActive(window);
    };
    ASSERT_TRUE(hasKeys(alert));
    // Destroying a window without the focus must not start a search for a successor.
    WDestroy(other);
    EXPECT_TRUE(hasKeys(alert)) << "it did not have them";
    WDestroy(alert);
    EXPECT_TRUE(hasKeys(dialog));
    const WindHandle panelOfDialog = Make('p', kModalStyle | kDecoratedStyle, {50, 40, 90, 100}, false);
    WBringToFront(panelOfDialog);
    EXPECT_TRUE(hasKeys(panelOfDialog)) << "it was hidden until then, as panels are";
    WDestroy(panelOfDialog);
    EXPECT_TRUE(hasKeys(dialog));
    WHide(dialog);
    EXPECT_TRUE(hasKeys(panel));

    // Some window managers give the keys to a dialog before WShow has ended, and to nobody after it.
    (*dialog)->shownState = kMaximizedWindow;
    // With shownState set to maximized, WShow also changes the size, and weWindSize arrives while
    // WShow is still at work. The handler uses that moment to give the dialog the focus from
    // outside the library's own path, as such a window manager does.
    s_onEvent = [dialog](WEvent* event) {
        if (event->what == weWindSize) XSetInputFocus(gDisplay, WGetXWindow(dialog), RevertToParent, CurrentTime);
        return 0;
    };
    WShow(dialog);
    // Reset before hasKeys pumps, or a later size event would give the dialog the focus again and
    // hide a failure.
    s_onEvent = nullptr;
    EXPECT_TRUE(hasKeys(dialog));
    Display* const manager = XOpenDisplay(nullptr);
    // Whoever selects SubstructureRedirectMask on the root is the window manager: the server sends
    // it a request instead of mapping a window. This connection never answers, so windows shown
    // from here on stay unmapped until it is closed.
    XSelectInput(manager, DefaultRootWindow(manager), SubstructureRedirectMask);
    XSync(manager, 0);
    WHide(dialog);
    EXPECT_TRUE(hasKeys(panel));
    // The window is made and destroyed while its request to be mapped is still unanswered, so it
    // never had the focus on the server. The panel has to keep it.
    WDestroy(Make('n', kModalStyle | kDecoratedStyle));
    EXPECT_TRUE(hasKeys(panel)) << "the dialog had nothing to ask, and went before it was shown";
    XCloseDisplay(manager);

    const WindHandle question = Make('Q', kModalStyle | kFrontModalStyle | kDecoratedStyle),
                     opened = Make('o', kDecoratedStyle);
    EXPECT_TRUE(hasKeys(question));
    WDestroy(question);
    // The successor is the window opened while the question was up, not the panel that had the
    // focus before the question came.
    EXPECT_TRUE(hasKeys(opened)) << "the user has opened it from the dialog";

    // A floating document comes last in the choice of a successor. When "opened" goes, the older
    // panel gets the keys although the floater lies in front of it; only without the panel do they
    // go to the floater.
    const WindHandle tools = Make('f', kFloaterStyle | kDecoratedStyle | kFloatingDocumentStyle);
    WBringToFront(opened);
    EXPECT_TRUE(hasKeys(opened));
    WDestroy(opened);
    EXPECT_TRUE(hasKeys(panel));
    WDestroy(panel);
    EXPECT_TRUE(hasKeys(tools)) << "no other panel is left";
}

TEST_F(WindowsTest, GiveWhatWasTypedToTheProgramWhenTheUserGoesOnInTheHostsFields) {
    Display* const host = XOpenDisplay(nullptr);
    const Window top = XCreateSimpleWindow(host, DefaultRootWindow(host), 20, 20, 200, 150, 0, 0, 0),
                 place = XCreateSimpleWindow(host, top, 0, 50, 200, 100, 0, 0, 0);
    XMapWindow(host, place);
    XMapWindow(host, top);
    XSync(host, 0);
    const WindHandle panel = WCreateEx(kDecoratedStyle, nullptr, Handle, nullptr, 0, 1, 'p', place);
    XSetInputFocus(host, place, RevertToParent, CurrentTime);
    XSync(host, 0);
    ASSERT_TRUE(PumpUntil([&] { return WIsActive(panel) && WGetFocusWindow() == panel; }));
    s_wanted = {weKillFocus};
    // The focus goes to the parent of the place, not to another window of this library. The panel
    // still has to hear weKillFocus, and exactly once, since the log is compared as a whole.
    XSetInputFocus(host, top, RevertToParent, CurrentTime);
    XSync(host, 0);
    Pump();
    EXPECT_EQ("p" + std::to_string(weKillFocus) + " ", s_log);
    // Closing the host's connection destroys its windows, "place" among them, so the panel has to
    // go first.
    WDestroy(panel);
    Pump();
    XCloseDisplay(host);
}

TEST_F(WindowsTest, KeepTheKeysFromTheirHostWhileTheyArePressedAndFromNobodyElse) {
    // Loaded at run time, so that the tests link and start without the library and only this one
    // is skipped.
    void* const library = dlopen("libXtst.so.6", RTLD_NOW);
    if (!library) GTEST_SKIP() << "needs libXtst";
    const auto press =
        reinterpret_cast<int (*)(Display*, unsigned, int, unsigned long)>(dlsym(library, "XTestFakeButtonEvent"));
    Display* const host = XOpenDisplay(nullptr);
    const Window root = DefaultRootWindow(host), top = XCreateSimpleWindow(host, root, 20, 20, 200, 150, 0, 0, 0),
                 place = XCreateSimpleWindow(host, top, 0, 50, 200, 100, 0, 0, 0),
                 above = XCreateSimpleWindow(host, root, 100, 60, 200, 150, 0, 0, 0);
    for (const Window window : {place, top, above}) XMapWindow(host, window);
    XSync(host, 0);
    const WindHandle panel = WCreateEx(kDecoratedStyle, nullptr, Handle, nullptr, 0, 1, 'p', place);
    // The pointer is at height 100 in both rounds. At x = 150 it is over "above", which spans 100
    // to 300, so the focus may go there. At x = 60 it is left of that and inside "place", which
    // spans 20 to 220: when the host then gives the focus to "top", the panel has to fetch it back
    // for "place".
    for (const auto& [x, takes, keeps] : {std::tuple{150, above, above}, {60, top, place}}) {
        XSetInputFocus(host, place, RevertToParent, CurrentTime);
        XWarpPointer(host, 0, root, 0, 0, 0, 0, x, 100);
        XSync(host, 0);
        ASSERT_TRUE(PumpUntil([&] { return WIsActive(panel) && WGetFocusWindow() == panel; }));
        // Both "place" and "above" contain the point (150, 100); only raised does the latter get
        // the press.
        XRaiseWindow(host, above);
        press(host, 1, 1, 0);
        XSetInputFocus(host, takes, RevertToParent, CurrentTime);
        XSync(host, 0);
        Pump();
        Window focus;
        int revert;
        XGetInputFocus(host, &focus, &revert);
        EXPECT_EQ(keeps, focus) << x;
        // The button is released only after the check, because the rule holds while it is down.
        // Without the release, the next round would begin with a pressed button.
        press(host, 1, 0, 0);
        XSync(host, 0);
    }
    WDestroy(panel);
    Pump();
    XCloseDisplay(host);
    // Unloaded only after the connection is closed, since an extension library can leave a hook on
    // a connection that runs when it closes.
    dlclose(library);
}

TEST_F(WindowsTest, MayBeDestroyedByTheirHandler) {
    const WindHandle window = Make('a', 4);
    Pump();
    s_onEvent = [&](WEvent* event) {
        // WDestroy sends events of its own, which come back to this lambda. Letting only weUser
        // through keeps it from destroying the window again and again.
        if (event->what != weUser) return 0;
        WDestroy(window);
        WSetupSave save;
        // The open bracket is what holds the window: the turn of the loop that follows would
        // otherwise be free to release it. The handle can thus be read until WRestore.
        WSetup(window, &save);
        WMainLoop(0, 1);
        EXPECT_EQ(1u, (*window)->disposing) << "it is drawn on, so it stays";
        WRestore(&save);
        return 7;
    };
    WEvent event = {weUser, 0, window, 0, 0, {}};
    // The 7 has to come through although the window that the event was for has been destroyed
    // meanwhile.
    EXPECT_EQ(7, WSendEvent(&event));
    Pump();
    EXPECT_EQ("", Order());
}

// Each step tells the window something. Its handler destroys it at one of the events, and runs a loop, which would free
// what is still in use.
TEST_F(WindowsTest, MayBeDestroyedAtAnyEvent) {
    // Every code is tried with three styles, 14 times 3, which makes 42 rounds. Each begins and
    // ends without windows, so a failure belongs to the style and the event named in the trace.
    const int32_t codes[] = {weWindCreate,  weWindShow,     weWindActivate, weWindDeactivate, weSetFocus,
                             weKillFocus,   weWindDraw,     weWindSize,     weWindMove,       weWindHide,
                             weWindDestroy, weWindReplaced, weMouseMove,    weWindMinimize};
    for (const uint32_t style : {uint32_t{kDecoratedStyle}, kModalStyle | kDecoratedStyle, uint32_t{kFloaterStyle}}) {
        for (const int32_t code : codes) {
            SCOPED_TRACE(testing::Message() << "style " << style << " event " << code);
            const WindHandle other = Make('o', kDecoratedStyle);
            Pump();
            s_onEvent = [&](WEvent* event) {
                if (event->what != code || WGetRefCon(event->window) != 'a') return 0;
                // WDestroy can send the very event that is being handled, such as weWindHide, so
                // this lambda may be entered again from here.
                WDestroy(event->window);
                for (int i = 0; i < 3; i++) WMainLoop(0, 1);
                return 0;
            };
            const WindHandle made = Make('a', style | kMinimizableStyle);
            // The handler may destroy the window before Make has returned, for instance at
            // weWindCreate. The handle can then be null, which is checked before WIsWindow is
            // asked.
            const auto lives = [made] { return made && WIsWindow(made); };
            const Rect larger = {60, 50, 120, 150};
            const std::function<void()> steps[] = {
                [] { Pump(); },
                [&] { WMove(made, 70, 70); },
                [&] { WSize(made, &larger, 0, 0); },
                [&] { WBringToFront(other); },
                [&] { WBringToFront(made); },
                [&] { WHide(made); },
                [&] { WSetWindowState(made, kNormalWindow, 1); },
                [&] { WSetStyle(made, style ^ kResizableStyle, -4, 0); },
                [] { Pump(); },
                [&] { WSetWindowState(made, kMaximizedWindow, 0); },
                [&] { WActivate(other, 1); },
                [&] { WDestroy(made); },
            };
            // The steps go on only as long as the window lives. For an event that no earlier step
            // brings, the last step destroys it in the ordinary way, so the window is gone at the
            // end of every round.
            for (const auto& step : steps)
                if (lives()) step();
            EXPECT_FALSE(lives());
            // A modal window that is destroyed halfway must not stay behind as the front one, or
            // it would block the others in later rounds.
            EXPECT_FALSE(WGetFrontModal(nullptr));
            s_onEvent = nullptr;
            WDestroy(other);
            Pump();
            EXPECT_EQ("", Order());
        }
    }
}

TEST_F(WindowsTest, MayBeDestroyedWhileOthersDraw) {
    for (const bool all : {false, true}) {
        // The last one made lies in front, so the order of drawing is a, b, c, and windows[1] is
        // b.
        const WindHandle windows[] = {Make('c', 4), Make('b', 4), Make('a', 4)};
        Pump();
        std::string drawn;
        s_onEvent = [&](WEvent* event) {
            if (event->what != weWindDraw) return 0;
            drawn += static_cast<char>(WGetRefCon(event->window));
            // The front window destroys the next one in line and runs the loop, which can free it.
            // The walk over the windows must neither draw b nor stop there: c still has to be
            // drawn. The comparison with "a" makes this happen only once.
            if (drawn == "a") {
                WDestroy(windows[1]);
                WMainLoop(0, 1);
            }
            return 0;
        };
        WInvalRect(kEveryWindow, nullptr);
        // Both ways to draw everything have a walk of their own to get through this: one round
        // goes through WUpdate, the other through WUpdateAll.
        all ? WUpdate(kEveryWindow) : static_cast<void>(WUpdateAll());
        EXPECT_EQ(std::string::npos, drawn.find('b')) << drawn;
        EXPECT_NE(std::string::npos, drawn.find('c')) << drawn;
        s_onEvent = nullptr;
        WDestroy(windows[0]);
        Pump();
    }
}

TEST_F(WindowsTest, GoOnAfterAHandlerThrew) {
    const WindHandle a = Make('a', 4), b = Make('b', 4);
    Pump();
    std::string drawn;
    int32_t throwsAt = weWindDraw;
    s_onEvent = [&](WEvent* event) -> int32_t {
        if (event->what == weWindDraw) drawn += static_cast<char>(WGetRefCon(event->window));
        if (event->what == throwsAt && event->window == b) throw std::bad_alloc();
        return 0;
    };
    WInvalRect(kEveryWindow, nullptr);
    // b lies in front and throws first, so the exception leaves WUpdateAll before a is reached.
    // The second call draws only a, and the third finds nothing left. Were b still out of date, it
    // would throw at every call and a would never be drawn.
    EXPECT_THROW(WUpdateAll(), std::bad_alloc);
    EXPECT_TRUE(WUpdateAll());
    EXPECT_EQ("ba", drawn) << "what threw counts as drawn";
    EXPECT_FALSE(WUpdateAll());
    throwsAt = weKillFocus;
    // b has the focus, so moving it to a sends weKillFocus to b, which throws. The second call
    // succeeds with the same handler, which means that b is not asked to give up the focus again.
    EXPECT_THROW(WSetFocus(a), std::bad_alloc);
    WSetFocus(a);
    EXPECT_EQ(a, WGetFocusWindow());
    throwsAt = weUser;
    PostEventToQueue({weUser, 0, b, 0, 0, {}}, false);
    // This runs after the event that throws. The loop can only return 3 if it got past the
    // exception.
    PostUserProcEvent([](uint64_t, uint64_t, uint64_t, uint64_t) { QuitMainLoop(3); }, 0, 0, 0, 0);
    EXPECT_EQ(3, RunMainLoop()) << "what lacks memory doesn't end it";
    throwsAt = weWindDestroy;
    EXPECT_THROW(WDestroy(b), std::bad_alloc);
    // The exception passes through to the caller of WDestroy, but the window has to be gone
    // nevertheless.
    EXPECT_FALSE(WIsWindow(b));
    WSetupSave save;
    WSetup(a, &save);
    // The calls above were left by exceptions. A null "previous" shows that each of them closed
    // its bracket on the way out; one left open would turn up here.
    EXPECT_EQ(nullptr, save.previous) << "no bracket is open";
    WRestore(&save);
    s_onEvent = nullptr;
}

TEST_F(WindowsTest, LearnOfTheirEndWhileTheirStyleChanges) {
    const WindHandle other = Make('o', kDecoratedStyle), made = Make('a', kDecoratedStyle);
    Pump();
    bool learnt = false;
    s_onEvent = [&](WEvent* event) {
        if (event->what == weWindDestroy && event->window == made) learnt = true;
        // Replacing the X window for the new style takes the focus away, and "other" hears of it.
        // Destroying "made" at that moment falls between its old and its new X window, when its
        // own end could easily be lost.
        if (event->window == other && WIsWindow(made)) WDestroy(made);  // it gets the focus for a moment
        return 0;
    };
    WSetStyle(made, kDecoratedStyle | kResizableStyle, -4, 0);
    // Should that moment not come, the window is destroyed here, so that weWindDestroy is due in
    // either case.
    if (WIsWindow(made)) WDestroy(made);
    EXPECT_TRUE(learnt);
    s_onEvent = nullptr;
    Pump();
}

TEST_F(WindowsTest, EndTheMainLoopWhenTheServerGoesAway) {
    // The test stops this server, so it can't use the common one. Changing DISPLAY here still
    // works because SetUp opens no connection: that happens with the first window.
    XServer server;
    ASSERT_FALSE(server.number.empty());
    setenv("DISPLAY", (":" + server.number).c_str(), 1);
    const WindHandle window = Make('a', kDecoratedStyle);
    Pump();
    server.Stop();
    WInvalRect(window, nullptr);
    // When the connection breaks, the loop has to return 1 instead of letting the process end,
    // which is what Xlib does by default.
    EXPECT_EQ(1, RunMainLoop());
    // What follows does no harm, however much it is.
    WMove(window, 3, 4);
    // Xlib collects requests and writes them when its buffer is full or flushed. The many turns
    // make sure that it would be filled more than once.
    for (int i = 0; i < 2000; i++) {
        WInvalRect(window, nullptr);
        WUpdate(window);
    }
    EXPECT_EQ(nullptr, Make('b', kDecoratedStyle));
    TDisposeFont(TNewFont(reinterpret_cast<ConstPStr>("\4none"), 77, 0, 0));
}

// Nobody else has connected to it yet, and many servers begin anew when their last client goes.
TEST_F(WindowsTest, ComeToADisplayThatIsLate) {
    setenv("XSERVER_RESETS", "1", 1);
    // The variable is set only while this server starts, so that servers started later don't
    // inherit it.
    const XServer server;
    unsetenv("XSERVER_RESETS");
    ASSERT_FALSE(server.number.empty());
    // The late display is a second name for the same server. If its number is 5, the new name is
    // :10005, and the link X10005 leads to the socket X5. Until the link exists, connecting to it
    // fails.
    const std::string late = "1000" + server.number, socket = "/tmp/.X11-unix/X";
    std::filesystem::remove(socket + late);  // a run that was cut off may have left it
    setenv("DISPLAY", (":" + late).c_str(), 1);
    EXPECT_FALSE(WStartUserInterface());
    std::filesystem::create_symlink(socket + server.number, socket + late);
    // The first failure must not be remembered: the same call is tried again until it connects.
    EXPECT_TRUE(PumpUntil([] { return WStartUserInterface(); }));
    Pump();
    EXPECT_GE(DisplayFile(), 0);
    // The link is needed only to connect; an open connection goes on without it.
    std::filesystem::remove(socket + late);
}

TEST_F(WindowsTest, GetTheArrowWhenTheirCursorGoes) {
    const WindHandle window = Make('a', 4);
    int32_t cursor = 0;
    ASSERT_EQ(0, ICreateSystemCursor(2, &cursor));
    EXPECT_EQ(1, ISetCursor(cursor, window));
    WSetCursorAll(cursor);
    EXPECT_EQ(0, INamedImageRelease(cursor));
    // The released image was the cursor of this window and the one set for all windows. Neither
    // may keep its number: the window's field goes back to -1, and the call below must give 0 and
    // not the old number.
    EXPECT_EQ(-1, (*window)->cursor);
    EXPECT_EQ(0, WSetCursorAll(0));
}

TEST_F(WindowsTest, HideFloatersBehindModalOnes) {
    const WindHandle document = Make('d', 4), floater = Make('f', kFloaterStyle),
                     onTop = Make('t', kFloaterStyle | kOnTopStyle);
    EXPECT_TRUE(WIsVisible(floater) && WIsVisible(onTop) && WIsVisible(document));
    const WindHandle modal = Make('M', kModalStyle | kDecoratedStyle);
    // A modal window hides the floaters, except for those with kOnTopStyle, and they come back
    // once it is hidden.
    EXPECT_FALSE(WIsVisible(floater));
    EXPECT_TRUE(WIsVisible(onTop));
    WHide(modal);
    EXPECT_TRUE(WIsVisible(floater));
}

// Else nothing would be left on the screen by which their user could come back.
TEST_F(WindowsTest, StayWhenOnlyFloatingPanelsAreLeftAndTheirUserGoesElsewhere) {
    Display* const manager = XOpenDisplay(nullptr);
    const Window root = DefaultRootWindow(manager), other = XCreateSimpleWindow(manager, root, 0, 0, 50, 50, 0, 0, 0);
    const Atom active = XInternAtom(manager, "_NET_ACTIVE_WINDOW", 0);
    // A window manager tells which window is active by this property of the root. Setting it to a
    // window of this connection looks to the library as if the user had gone to another
    // application.
    const auto workIn = [&](Window window) {
        XChangeProperty(manager, root, active, XA_WINDOW, 32, PropModeReplace,
                        reinterpret_cast<const unsigned char*>(&window), 1);
        XSync(manager, 0);
        Pump();
    };
    const WindHandle floating = Make('f', kFloaterStyle | kFloatingDocumentStyle | kDecoratedStyle),
                     palette = Make('p', kFloaterStyle | kDecoratedStyle);
    workIn(other);
    // Both float, but only the one with kFloatingDocumentStyle counts as a document and stays. The
    // palette goes as usual and returns when the user does.
    EXPECT_TRUE(WIsVisible(floating));
    EXPECT_FALSE(WIsVisible(palette));
    workIn(WGetXWindow(floating));
    EXPECT_TRUE(WIsVisible(palette));
    const WindHandle panel = Make('a', 4);
    workIn(other);
    EXPECT_FALSE(WIsVisible(floating)) << "it hides beside another panel";
    WHide(panel);
    EXPECT_TRUE(WIsVisible(floating));
    // A user time of 0 asks the window manager not to give the window the focus when it is mapped.
    // The floater has just come back while the user works elsewhere, so it needs this.
    const XProperty lastUse(WGetXWindow(floating), gAtoms.netUserTime);
    EXPECT_TRUE(lastUse.count && !lastUse.At(0)) << "it would take the keys from the other application";
    workIn(WGetXWindow(floating));
    XCloseDisplay(manager);
}

TEST_F(WindowsTest, GetAnotherXWindowForAnotherStyle) {
    s_wanted = {weWindReplaced, weWindHide, weWindShow};
    const WindHandle window = Make('a', kDecoratedStyle);
    uint8_t title[256];
    WSetTitle(window, reinterpret_cast<ConstPStr>("\3abc"));
    s_log.clear();
    const unsigned long before = WGetXWindow(window);
    // The close box can be changed on the X window that exists, the resizable style can't. The two
    // calls together log "a97 a13 ", replaced and shown. All of it comes from the second call, and
    // there is no weWindHide, as the window is not hidden for its handler.
    EXPECT_EQ(0, WSetStyle(window, kDecoratedStyle | kCloseBoxStyle, -4, 0));
    EXPECT_EQ(before, WGetXWindow(window));
    EXPECT_EQ(0, WSetStyle(window, kDecoratedStyle | kResizableStyle, -4, 0));
    EXPECT_NE(before, WGetXWindow(window));
    EXPECT_EQ("a97 a13 ", s_log);
    EXPECT_TRUE(WIsVisible(window));
    // The new X window starts without a title, so the library has to carry it over.
    WGetTitle(window, title);
    EXPECT_EQ("abc", StrOf(title));
}

TEST_F(WindowsTest, StaySetUpAfterTheOutermostBracket) {
    const WindHandle a = Make('a', 4), b = Make('b', 4);
    WSetupSave outer, inner;
    WSetup(a, &outer);
    WRestore(&outer);
    // Closing the outermost bracket leaves the window current, but "previous" is null for the next
    // one all the same: a current window is not an open bracket.
    EXPECT_EQ(a, gCurWind);
    WSetup(a, &outer);
    EXPECT_EQ(nullptr, outer.previous);
    const Rect clip = {10, 10, 20, 30};
    WSetClipRect(&clip, nullptr);
    WSetup(b, &inner);
    EXPECT_EQ(b, gCurWind);
    // The origin of a changes while b is set up, so the port can take it over only when the inner
    // bracket closes.
    WSetOrigin(a, {5, 100});
    WRestore(&inner);
    EXPECT_EQ(a, gCurWind);
    EXPECT_EQ(100, gPort.originH);
    // The clip keeps its place in the window while the coordinates move by 5 down and 100 across:
    // {10, 10, 20, 30} becomes {15, 110, 25, 130}.
    const Rect moved = {15, 110, 25, 130};
    EXPECT_TRUE(DEqualRect(&moved, &gPort.clip)) << gPort.clip.top << " " << gPort.clip.left;
    WRestore(&outer);
    // A clip lasts as long as the outermost bracket, unlike the current window.
    EXPECT_FALSE((*a)->hasClip);
}

TEST_F(WindowsTest, DrawOnceWhatIsOutOfDate) {
    std::string drawn;
    WindHandle window = nullptr;
    bool invalidates = false;
    s_onEvent = [&](WEvent* event) {
        if (event->what != weWindDraw) return 0;
        const Rect r = event->rect, inside = {12, 12, 13, 13}, outside = {30, 0, 31, 1};
        drawn += std::to_string(r.top) + "," + std::to_string(r.left) + "," + std::to_string(r.bottom) + "," +
                 std::to_string(r.right) + " ";
        // True for the redraws of the two rectangles below, not for the first one of the whole
        // window, which starts at 0.
        if (r.top == 10) {
            EXPECT_TRUE(WNeedsDraw(&inside));
            EXPECT_FALSE(WNeedsDraw(&outside));
            // This lies inside the common bounds of the two rectangles but in neither of them. The
            // test leaves open what WNeedsDraw says to that; it only demands the same answer after
            // drawing has moved off the screen.
            const Rect between = {22, 12, 23, 13};
            const int32_t needed = WNeedsDraw(&between);
            WClipSave clip;
            IDrawOffscreen(&r, &clip);
            EXPECT_EQ(needed, WNeedsDraw(&between)) << "off the screen";
            ICopyOffscreen(&clip, false);
        }
        // The window is being drawn, so this must not send weWindDraw again, or the handler would
        // call itself without end.
        WUpdate(window);  // does nothing here
        const Rect all = {0, 0, 100, 100};
        DSelectNormPen(0xFF0000, 0);
        DPaintRect(&all);
        if (invalidates) WInvalRect(window, &r);
        return 0;
    };
    window = Make('a', 4);
    Pump();
    EXPECT_EQ("0,0,40,60 ", drawn);
    // Takes the red of the first drawing away without an Expose event, so that red found later can
    // only come from the next drawing.
    XClearWindow(gDisplay, WGetXWindow(window));
    drawn.clear();
    const Rect first = {10, 10, 20, 20}, second = {15, 30, 25, 40};
    WInvalRect(window, &first);
    WInvalRect(window, &second);
    WUpdate(window);
    // Both rectangles are drawn with one event that carries their common bounds, from 10,10 to
    // 25,40. The paint is still clipped to the rectangles themselves: the point at x = 25, y = 12
    // lies between their columns and stays white.
    EXPECT_EQ("10,10,25,40 ", drawn);
    EXPECT_EQ(0xFF0000u, PixelAt(window, 10, 10));
    EXPECT_EQ(0xFFFFFFu, PixelAt(window, 25, 12)) << "between the two";

    drawn.clear();
    // While invalid areas are collected, WUpdateAll finds nothing to do. They become due together
    // when collecting ends, and so give one event again.
    WCollectInvals(window, true);
    WInvalRect(window, &first);
    WInvalRect(window, &second);
    EXPECT_FALSE(WUpdateAll());
    WCollectInvals(window, false);
    // From now on every drawing makes its area invalid again. WUpdateAll repeats it once and then
    // returns; if it went on until nothing was invalid, it would never end.
    invalidates = true;
    EXPECT_TRUE(WUpdateAll());
    EXPECT_EQ("10,10,25,40 10,10,25,40 ", drawn) << "and once more, because drawing made it invalid";
}

TEST_F(WindowsTest, DrawAllThatIsOutOfDateBehindAControlThatWaits) {
    s_onEvent = [](WEvent* event) {
        const Rect all = {0, 0, 100, 100};
        if (event->what != weWindDraw) return 0;
        DSelectNormPen(0xFF0000, 0);
        DPaintRect(&all);
        return 0;
    };
    const WindHandle window = Make('a', 4);
    Pump();
    XClearWindow(gDisplay, WGetXWindow(window));
    const WSetupScope setup(window);
    const Rect control = {10, 10, 20, 20};
    // The bracket clips to the control while the whole window is out of date. WUpdate has to set
    // that clip aside, or the point at 40,30 would stay unpainted, and put it back afterwards.
    WSetClipRect(&control, nullptr);
    WInvalRect(window, nullptr);
    WUpdate(window);
    EXPECT_EQ(0xFF0000u, PixelAt(window, 40, 30));
    EXPECT_TRUE(DEqualRect(&control, &gPort.clip)) << "it goes on where it was";
}

// What the user does waits; so does the size, although the server has exposed what is new.
TEST_F(WindowsTest, OnlyDrawWhileSomebodyWaits) {
    const WindHandle window = Make('a', kDecoratedStyle | kCloseBoxStyle | kResizableStyle);
    Pump();
    int32_t right = 0;
    s_onEvent = [&](WEvent* event) {
        if (event->what == weWindDraw) right = event->rect.right;
        return 0;
    };
    s_wanted = {weMouseDown, weCloseBox, weWindSize, weWindDraw};
    const ::Window xWindow = WGetXWindow(window);
    XEvent event = {};
    event.type = ButtonPress;
    event.xbutton.window = xWindow;
    event.xbutton.button = 1;
    // With an event mask of 0 the server sends the event to the client that created the window,
    // which is this program.
    XSendEvent(gDisplay, xWindow, 0, 0, &event);
    event = {};
    event.type = ClientMessage;
    event.xclient.window = xWindow;
    event.xclient.message_type = XInternAtom(gDisplay, "WM_PROTOCOLS", 0);
    event.xclient.format = 32;
    event.xclient.data.l[0] = long(XInternAtom(gDisplay, "WM_DELETE_WINDOW", 0));
    XSendEvent(gDisplay, xWindow, 0, 0, &event);
    // The last argument asks for an Expose event, so there is something to draw while the press
    // and the request to close wait in front of it.
    XClearArea(gDisplay, xWindow, 0, 0, 10, 10, 1);
    XResizeWindow(gDisplay, xWindow, 200, 150);
    XSync(gDisplay, 0);
    for (int i = 0; i < 5; i++) WorkWhileWaiting(1);
    // Of the five turns only weWindDraw comes through. The other events have to be kept, not
    // dropped: Pump delivers them afterwards in the order in which they were sent, and then draws
    // with the new width of 200.
    EXPECT_EQ("a17 ", s_log);
    s_log.clear();
    right = 0;
    Pump();
    EXPECT_EQ("a1 a18 a11 a17 ", s_log);
    EXPECT_EQ(200, right);

    // Nobody who waits is left before his time.
    s_onEvent = [](WEvent*) -> int32_t { throw std::bad_alloc(); };
    WInvalRect(window, nullptr);
    const DebugCapture messages;
    EXPECT_NO_THROW(WorkWhileWaiting(1));
    s_onEvent = nullptr;
}

TEST_F(WindowsTest, GoOnAfterErrorsOfTheDisplay) {
    const WindHandle window = Make('a', 4);
    DebugCapture capture;
    XMapWindow(gDisplay, 0x1234567);
    // Errors arrive only with a later answer of the server, so the message is due after this and
    // not right after XMapWindow. In it, 8 is the number of the request MapWindow, and 19088743 is
    // 0x1234567 in decimal.
    XSync(gDisplay, 0);
    EXPECT_TRUE(capture.Has(kDWarn, "X error: BadWindow (invalid Window parameter), request 8.0, resource 19088743"));
    Pump();
    // The X window goes without the library having asked for it. The calls below still use its
    // number, and the server answers with errors, which must not be reported, unlike the one for
    // an unknown window above.
    XDestroyWindow(gDisplay, WGetXWindow(window));
    const size_t before = capture.Messages().size();
    EXPECT_TRUE(WScrollRect(window, {55, 45, 85, 95}, 0, 2)) << "the server tells nothing of it";
    WSetTitle(window, reinterpret_cast<ConstPStr>("\1x"));
    WBringToFront(window);
    WMove(window, 1, 2);
    WDestroy(window);
    Pump();
    EXPECT_EQ(before, capture.Messages().size()) << "that of a window which is gone already is none";
}

TEST_F(WindowsTest, FollowTheUserToWhereHeIsByNow) {
    const WindHandle window = Make('a', 4);
    Pump();
    s_wanted = {weWindMove, weWindSize};
    // Fifty changes wait before the library looks at any. It has to tell of one move and one size,
    // with the last values: 40 + 50 = 90 for the left edge and 60 + 50 = 110 for the width, hence
    // 90 to 200.
    for (int i = 1; i <= 50; i++) XMoveResizeWindow(gDisplay, WGetXWindow(window), 40 + i, 50, unsigned(60 + i), 40);
    Pump();
    EXPECT_EQ("a12 a11 ", s_log);
    Rect r;
    WGetContentRect(window, &r);
    const Rect last = {50, 90, 90, 200};
    EXPECT_TRUE(DEqualRect(&last, &r));
}

TEST_F(WindowsTest, KnowTheirPlaceAndTheScreens) {
    const WindHandle window = Make('a', 4, {180, 200, 230, 300});
    const Rect all = {0, 0, 240, 320};
    Rect screen;
    int32_t depth;
    EXPECT_EQ(0, WGetScreenInfo(0, &screen, &depth));
    EXPECT_TRUE(DEqualRect(&all, &screen));
    EXPECT_EQ(24, depth);
    EXPECT_EQ(kErrBadArg, WGetScreenInfo(2, &screen, nullptr));
    int16_t number = 0;
    EXPECT_EQ(0, WScreenIndexOfWindow(window, &number));
    EXPECT_EQ(1, number);
    uint32_t vertical, horizontal;
    Pump();
    WMove(window, 200, 180);
    // The window spans 180 to 230 of a screen that is 240 high, and so lies at its lower edge.
    WEdgeAnchors(&vertical, &horizontal, window);
    EXPECT_EQ(0u, vertical) << "against the lower edge";
    EXPECT_EQ(0u, horizontal);
    Point corner;
    // The vertical anchor 0 counts from the lower edge, 230 - 20 = 210. The horizontal anchor 1
    // keeps the left edge at 200.
    WAnchoredGlobalPoint(&corner, vertical, 1, window, {20, 20});
    EXPECT_EQ(210, corner.v);
    EXPECT_EQ(200, corner.h);
    WSetOrigin(window, {10, 20});
    Point p = {15, 27};
    // The origin is taken off and the place of the window added: 15 - 10 + 180 = 185 down, and 27
    // - 20 + 200 = 207 across. WGlobalToLocal has to undo exactly this.
    WLocalToGlobal(window, &p);
    EXPECT_EQ(185, p.v);
    EXPECT_EQ(207, p.h);
    WGlobalToLocal(window, &p);
    EXPECT_EQ(15, p.v);
    EXPECT_EQ(27, p.h);

    constexpr uint32_t kFloatingPanel = kFloaterStyle | kDecoratedStyle;
    StoreShellInsets(kFloatingPanel, {20, 3, 3, 3});
    // The server itself isn't resized; only the event says so. The point 400,500 lies outside the
    // old 240 by 320 and inside the new 480 by 640, so it shows which size is used.
    XEvent grown = {};  // as when somebody connects another screen
    grown.type = ConfigureNotify;
    grown.xconfigure.event = grown.xconfigure.window = DefaultRootWindow(gDisplay);
    grown.xconfigure.width = 640;
    grown.xconfigure.height = 480;
    XSendEvent(gDisplay, DefaultRootWindow(gDisplay), 0, StructureNotifyMask, &grown);
    Pump();
    const Rect both = {0, 0, 480, 640};
    WGetScreenRect({400, 500}, &screen);
    EXPECT_TRUE(DEqualRect(&both, &screen));
    Rect frame;
    WGetShellRect(kFloatingPanel, &frame);
    // The new screen must not throw away the insets stored above, since they were measured from
    // real frames.
    EXPECT_EQ(20, frame.top) << "frames stay as they were measured";
}

TEST_F(WindowsTest, HaveNoFramesUntilAWindowManagerStarts) {
    Make('a', kDecoratedStyle, {50, 40, 90, 100}, false);
    const auto top = [] {
        Rect frame;
        WGetShellRect(kDecoratedStyle, &frame);
        return frame.top;
    };
    EXPECT_EQ(0, top());
    Display* const manager = XOpenDisplay(nullptr);
    // Taking this mask makes the connection the window manager. It draws no frames, so the height
    // expected now can't have been measured; the library has to assume one as soon as it sees that
    // somebody manages the windows.
    XSelectInput(manager, DefaultRootWindow(manager), SubstructureRedirectMask);
    XSync(manager, 0);
    EXPECT_LT(0, top());
    XCloseDisplay(manager);
}

TEST_F(WindowsTest, GetTheirOwnSizeBackWhereTheyWereMovedWhileTheyWereHidden) {
    const WindHandle window = Make('a', kMinimizableStyle);
    for (const int32_t state : {kHiddenWindow, kMinimizedWindow}) {
        WSetWindowState(window, kMaximizedWindow, 1);
        Pump();
        WSetWindowState(window, state, 1);
        // The state is part of the number, so each round moves the window to a place of its own
        // and can't pass with the place left by the other.
        const auto place = int16_t(10 + state);
        WMove(window, place, 20);
        WSetWindowState(window, kNormalWindow, 1);
        Pump();
        // The new corner goes with the window's own 60 by 40, from the default rectangle of Make,
        // and not with the size of the screen that it had when it was hidden.
        const Rect own = {20, place, 60, int16_t(place + 60)};
        Rect r;
        WGetContentRect(window, &r);
        EXPECT_TRUE(DEqualRect(&own, &r)) << r.left << "," << r.top << " " << RectWidth(&r) << "x" << RectHeight(&r);
    }
}

// No window manager takes them off the screen here when they are minimized.
TEST_F(WindowsTest, KnowTheirStateAndTheirOwnSizeAfterEachOther) {
    const WindHandle window = Make('a', kMinimizableStyle);
    // Each state is set straight after the other, without the normal one between them. The size to
    // return to must not be overwritten by the maximized one on the way.
    for (const int32_t state : {kMinimizedWindow, kMaximizedWindow, kMinimizedWindow, kMaximizedWindow}) {
        WSetWindowState(window, state, 1);
        Pump();
        EXPECT_EQ(state, WGetWindowState(window));
    }
    Rect smaller;
    WGetContentRect(window, &smaller);
    DInsetRect(&smaller, 5, 5);
    // The size changes while the window is maximized. It must not count as the window's own size:
    // that stays 60 wide, as made.
    WSize(window, &smaller, 0, 0);  // as a panel's limits do
    WSetWindowState(window, kNormalWindow, 1);
    Pump();
    EXPECT_EQ(60, RectWidth(&(*window)->contentRect));
}

// There is no window manager that would tell it from a maximized one.
TEST_F(WindowsTest, KeepTheSizeOfTheScreenThatTheirProgramGivesThem) {
    const WindHandle window = Make('a', kMinimizableStyle);
    Rect screen, now;
    WGetScreenInfo(1, &screen, nullptr);
    // The window fills the screen, but its state is normal. Were it judged by its size alone, it
    // would be taken for maximized, and some other size would be put back after it was hidden or
    // minimized.
    WSize(window, &screen, 0, 0);
    Pump();
    for (const int32_t state : {kNormalWindow, kHiddenWindow, kNormalWindow, kMinimizedWindow, kNormalWindow}) {
        WSetWindowState(window, state, 1);
        Pump();
        WGetContentRect(window, &now);
        EXPECT_TRUE(DEqualRect(&screen, &now)) << RectWidth(&now) << "x" << RectHeight(&now);
    }
}

// It lists the states of all windows, but hasn't been asked for this one.
TEST_F(WindowsTest, GetTheirOwnSizeBackUnderAWindowManagerThatStartsLater) {
    const WindHandle window = Make('a', kResizableStyle);
    WSetMaximized(window, true);
    Pump();
    // An empty list of states arrives for a window that the library has maximized by itself. It
    // must not be read as news that the user has restored it.
    SetXProperty(WGetXWindow(window), gAtoms.netState, XA_ATOM, static_cast<const unsigned long*>(nullptr), 0);
    Pump();
    EXPECT_TRUE(WIsMaximized(window));
    WHide(window);
    EXPECT_EQ(kHiddenWindow, WGetWindowState(window));
    // Maximizing a hidden window shows it too. The 60 checked below is the width it was made with,
    // so hiding and maximizing it again has not replaced it.
    WSetMaximized(window, true);
    EXPECT_TRUE(WIsVisible(window));
    WSetMaximized(window, false);
    EXPECT_EQ(60, RectWidth(&(*window)->contentRect));
}

// No window manager puts a frame around them here, and none tells where they are.
TEST_F(WindowsTest, KnowWhereTheServerHasPutThem) {
    const WindHandle window = Make('A', kDecoratedStyle);
    Pump();
    int x = 0, y = 0;
    ::Window child;
    // Asks the server for the real position, since the library's own record is what is being
    // tested.
    XTranslateCoordinates(gDisplay, WGetXWindow(window), DefaultRootWindow(gDisplay), 0, 0, &x, &y, &child);
    Rect place;
    WGetContentRect(window, &place);
    EXPECT_EQ(y, place.top);
    EXPECT_EQ(x, place.left);
    WDestroy(window);
}

TEST_F(WindowsTest, HaveReadableTitlesInOldEncodings) {
    LocaleFolder locales(LC_CTYPE);
    if (!locales.Use("el_GR", "ISO-8859-7")) GTEST_SKIP() << "needs localedef and its sources";
    const WindHandle window = Make('a', kDecoratedStyle);
    // The first byte is the length. 0xD9 is the capital omega in ISO-8859-7 and becomes CE A9 in
    // UTF-8, the encoding of _NET_WM_NAME.
    WSetTitle(window, reinterpret_cast<ConstPStr>("\3\xD9=1"));
    Atom type;
    int format;
    unsigned long count, left;
    unsigned char* title = nullptr;
    XGetWindowProperty(gDisplay, WGetXWindow(window), XInternAtom(gDisplay, "_NET_WM_NAME", 0), 0, 100, 0,
                       AnyPropertyType, &type, &format, &count, &left, &title);
    ASSERT_TRUE(title);
    EXPECT_STREQ("\xCE\xA9=1", reinterpret_cast<const char*>(title));
    XFree(title);
}

// Window managers put windows into frames, which they bring to the screen when they come to it.
TEST_F(WindowsTest, GetTheKeysOnceTheyCanBeSeen) {
    const WindHandle window = Make('a', 4, {50, 40, 90, 100}, false);
    Display* const manager = XOpenDisplay(nullptr);
    const Window frame = XCreateSimpleWindow(manager, DefaultRootWindow(manager), 0, 0, 100, 100, 0, 0, 0);
    XSync(manager, 0);
    // The frame is not mapped, so the window can't be seen even after WShow. The server refuses
    // the focus to such a window with an error, so the library has to wait and set it once the
    // frame appears.
    XReparentWindow(gDisplay, WGetXWindow(window), frame, 0, 0);
    WShow(window);
    Pump();
    const auto hasKeys = [&] {
        Window focus;
        int revert;
        XGetInputFocus(gDisplay, &focus, &revert);
        return focus == WGetXWindow(window);
    };
    EXPECT_FALSE(hasKeys());
    XMapWindow(manager, frame);
    XSync(manager, 0);
    EXPECT_TRUE(PumpUntil(hasKeys));
    // The frame belongs to the other connection and goes when that is closed, with everything in
    // it, so the window is destroyed first.
    WDestroy(window);
    Pump();
    XCloseDisplay(manager);
}

TEST_F(WindowsThreadTest, StayHiddenThoughTheWindowManagerShowsThemLate) {
    Display* const manager = XOpenDisplay(nullptr);
    XSelectInput(manager, DefaultRootWindow(manager), SubstructureRedirectMask);
    XSync(manager, 0);
    const WindHandle window = Make('a', kDecoratedStyle);
    // The request to map the window lies unanswered for 50 ms, in which the main thread hides it.
    // The thread alone uses "manager" until join, as the connection isn't shared between threads
    // here.
    std::thread shows([&] {
        ThSleep(50);
        XMapWindow(manager, WGetXWindow(window));
        XSync(manager, 0);
    });
    WHide(window);
    shows.join();
    Pump();
    // The late mapping has to be recognized as an answer to the earlier WShow and not as a wish to
    // see the window again.
    EXPECT_FALSE(WIsVisible(window));
    XCloseDisplay(manager);
}

// Window managers offer the keys to whichever window was used before, when the last user has gone.
TEST_F(WindowsTest, KeepTheKeysOfFloaters) {
    const WindHandle panel = Make('a', 4), floater = Make('f', kFloaterStyle | kDecoratedStyle);
    Pump();
    WSetFocus(panel);
    Display* const manager = XOpenDisplay(nullptr);
    const auto keysAfterOffer = [&] {
        // First the focus is taken from every window, as when its last owner has gone. Then
        // WM_TAKE_FOCUS offers it to the floater, which has to pass it to the panel where the user
        // was typing.
        XSetInputFocus(manager, PointerRoot, RevertToPointerRoot, CurrentTime);
        XEvent event = {};
        event.xclient.type = ClientMessage;
        event.xclient.window = WGetXWindow(floater);
        event.xclient.message_type = XInternAtom(manager, "WM_PROTOCOLS", 0);
        event.xclient.format = 32;
        event.xclient.data.l[0] = static_cast<long>(XInternAtom(manager, "WM_TAKE_FOCUS", 0));
        XSendEvent(manager, WGetXWindow(floater), 0, 0, &event);
        XSync(manager, 0);
        Pump();
        Window focus;
        int revert;
        XGetInputFocus(gDisplay, &focus, &revert);
        return focus;
    };
    EXPECT_EQ(WGetXWindow(panel), keysAfterOffer());
    // A hidden floater gets the same offer and must not lose it, or nobody would have the keys.
    WHide(floater);
    EXPECT_EQ(WGetXWindow(panel), keysAfterOffer());
    XCloseDisplay(manager);
}

TEST_F(WindowsTest, LeaveMaximizingToTheWindowManager) {
    Display* const manager = XOpenDisplay(nullptr);
    const Atom supported = XInternAtom(manager, "_NET_SUPPORTED", 0), state = XInternAtom(manager, "_NET_WM_STATE", 0);
    // By this property a window manager announces that it handles _NET_WM_STATE. The library then
    // only asks to be maximized. Nobody answers here, so the window has to stay 60 wide and must
    // not call itself maximized.
    XChangeProperty(manager, DefaultRootWindow(manager), supported, XA_ATOM, 32, PropModeReplace,
                    reinterpret_cast<const unsigned char*>(&state), 1);
    XSync(manager, 0);
    const WindHandle window = Make('a', 4);
    Pump();
    WSetMaximized(window, true);
    Pump();
    EXPECT_FALSE(WIsMaximized(window));
    EXPECT_EQ(60, RectWidth(&(*window)->contentRect));
    // Properties of the root outlive the connection that set them. Left there, this one would
    // promise later tests on the same server a window manager that doesn't exist.
    XDeleteProperty(manager, DefaultRootWindow(manager), supported);
    XCloseDisplay(manager);
}

struct WindowsOnMonitorsTest : WindowsTest {
    bool StartDisplay() const override { return StartMonitors(); }
};

// Some window managers change the size first, and tell of the state afterwards.
TEST_F(WindowsOnMonitorsTest, ProgramsRestoreWhatTheUserHasMaximized) {
    Display* const manager = XOpenDisplay(nullptr);
    const auto set = [&](Window of, const char* name, const std::vector<const char*>& values) {
        std::vector<Atom> atoms;
        for (const char* const value : values) atoms.push_back(XInternAtom(manager, value, 0));
        XChangeProperty(manager, of, XInternAtom(manager, name, 0), XA_ATOM, 32, PropModeReplace,
                        reinterpret_cast<const unsigned char*>(atoms.data()), int(atoms.size()));
        XSync(manager, 0);
    };
    set(DefaultRootWindow(manager), "_NET_SUPPORTED", {"_NET_WM_STATE"});
    for (const Rect& monitor : {kMainMonitor, kSmallMonitor}) {
        // 100 wide and 50 high on the monitor of this round, so that a return to the wrong monitor
        // is noticed as well.
        const Rect own = {300, int16_t(monitor.left + 50), 350, int16_t(monitor.left + 150)};
        const WindHandle window = Make('a', kDecoratedStyle, own);
        Pump();
        // The size arrives and is handled by Pump while the window still counts as normal. When
        // the state follows, the library has to remember the size before this one as the window's
        // own.
        XMoveResizeWindow(manager, WGetXWindow(window), monitor.left, monitor.top, unsigned(RectWidth(&monitor)),
                          unsigned(RectHeight(&monitor)));
        XSync(manager, 0);
        Pump();
        set(WGetXWindow(window), "_NET_WM_STATE", {"_NET_WM_STATE_MAXIMIZED_HORZ", "_NET_WM_STATE_MAXIMIZED_VERT"});
        Pump();
        ASSERT_TRUE(WIsMaximized(window));
        WSetWindowState(window, kNormalWindow, 0);
        Pump();
        Rect place;
        WGetContentRect(window, &place);
        EXPECT_TRUE(DEqualRect(&own, &place)) << place.left << ',' << place.top << ' ' << RectWidth(&place);
        WDestroy(window);
    }
    XDeleteProperty(manager, DefaultRootWindow(manager), XInternAtom(manager, "_NET_SUPPORTED", 0));
    XCloseDisplay(manager);
}

// Desktops with shadows and with pictures of their windows: the frame is larger than it looks, and icons stay mapped.
TEST_F(WindowsTest, KnowFramesWithShadowsAndMappedIcons) {
    Display* const manager = XOpenDisplay(nullptr);
    const Window root = DefaultRootWindow(manager);
    // Xlib wants items of format 32 as longs, even where a long has 64 bits, so the words can't be
    // 32-bit integers.
    const auto set = [&](Window of, const char* name, Atom type, const std::vector<long>& words) {
        XChangeProperty(manager, of, XInternAtom(manager, name, 0), type, 32, PropModeReplace,
                        reinterpret_cast<const unsigned char*>(words.data()), static_cast<int>(words.size()));
        XSync(manager, 0);
        Pump();
    };
    const Atom activate = XInternAtom(manager, "_NET_ACTIVE_WINDOW", 0), state = XInternAtom(manager, "WM_STATE", 0);
    XInternAtom(manager, "_NET_FRAME_EXTENTS", 0);
    set(root, "_NET_SUPPORTED", XA_ATOM, {static_cast<long>(activate)});
    const WindHandle window = Make('a', kDecoratedStyle | kMinimizableStyle);
    const Window own = WGetXWindow(window);
    Pump();
    set(own, "_NET_FRAME_EXTENTS", XA_CARDINAL, {1, 2, 12, 3});
    const Window frame = XCreateSimpleWindow(manager, root, 100, 110, 90, 80, 0, 0, 0);
    // The content lies at 100 + 10 = 110 and 110 + 20 = 130. With the extents 1, 2, 12 and 3 for
    // left, right, top and bottom, the visible frame begins at 109,118 and measures 60 + 3 by 40 +
    // 15, which is 63 by 55. The X window of the frame is 90 by 80 and must not be taken for it.
    XReparentWindow(manager, own, frame, 10, 20);
    XMapWindow(manager, frame);
    XSync(manager, 0);
    Pump();
    Rect r;
    ASSERT_TRUE(WGetFrameRect(window, &r));
    EXPECT_EQ("109,118 63x55", std::to_string(r.left) + "," + std::to_string(r.top) + " " +
                                   std::to_string(RectWidth(&r)) + "x" + std::to_string(RectHeight(&r)));

    WSetMinimized(window, true);
    set(own, "WM_STATE", state, {IconicState, 0});
    EXPECT_FALSE(WIsVisible(window));
    // Requests to the window manager are sent to the root, and only those who have selected such a
    // mask there receive them.
    XSelectInput(manager, root, SubstructureNotifyMask);
    XSync(manager, 0);
    WSetMinimized(window, false);
    XEvent event;
    // The first XSync sends out the library's request, the second fetches it for this connection.
    // The loop ends at the first _NET_ACTIVE_WINDOW message or when no message is left.
    while (XSync(gDisplay, 0), XSync(manager, 0), XCheckTypedEvent(manager, ClientMessage, &event))
        if (event.xclient.message_type == activate) break;
    EXPECT_EQ(activate, event.xclient.message_type);
    EXPECT_EQ(own, event.xclient.window);
    s_wanted = {weWindDraw};
    set(own, "WM_STATE", state, {NormalState, 0});
    EXPECT_EQ("a17 ", s_log) << "it shows what has changed meanwhile";

    // This unmapping and mapping comes from outside while WM_STATE still says normal. The library
    // must not go on treating the window as hidden after the first of the two.
    XUnmapWindow(manager, own);
    XReparentWindow(manager, own, root, 100, 110);
    XMapWindow(manager, own);  // as the server does when the window manager has crashed
    XSync(manager, 0);
    Pump();
    EXPECT_TRUE(WIsVisible(window)) << "the user sees it, and it isn't painted";
    WDestroy(window);
    Pump();
    XDeleteProperty(manager, root, XInternAtom(manager, "_NET_SUPPORTED", 0));
    XCloseDisplay(manager);
}

// Window managers put a window into its frame before they give that its size.
TEST_F(WindowsTest, DoNotMeasureUnfinishedFrames) {
    const WindHandle window = Make('a', kDecoratedStyle);
    Pump();
    Rect before, after, r;
    WGetShellRect(kDecoratedStyle, &before);
    Display* const manager = XOpenDisplay(nullptr);
    const Window frame = XCreateSimpleWindow(manager, DefaultRootWindow(manager), 100, 110, 1, 1, 0, 0, 0);
    // The frame is still 1 by 1 with the window already inside. Insets taken now would be
    // nonsense, and they would be kept for all later windows of this style, so WGetFrameRect has
    // to refuse.
    XReparentWindow(manager, WGetXWindow(window), frame, 1, 1);
    XMapWindow(manager, frame);
    XMoveWindow(manager, WGetXWindow(window), 2, 20);
    XSync(manager, 0);
    Pump();
    EXPECT_FALSE(WGetFrameRect(window, &r));
    WGetShellRect(kDecoratedStyle, &after);
    EXPECT_TRUE(DEqualRect(&before, &after)) << "the next windows would be too large";
    WDestroy(window);
    Pump();
    XCloseDisplay(manager);
}

TEST_F(WindowsTest, StayWhereTheirHostHasPutThemAndDoNotTakeItForTheirFrame) {
    Display* const host = XOpenDisplay(nullptr);
    const Window top = XCreateSimpleWindow(host, DefaultRootWindow(host), 20, 20, 200, 150, 0, 0, 0),
                 place = XCreateSimpleWindow(host, top, 80, 60, 100, 60, 0, 0, 0);
    XMapWindow(host, place);
    XMapWindow(host, top);
    XSync(host, 0);
    const WindHandle panel = WCreateEx(kDecoratedStyle, nullptr, Handle, nullptr, 0, 1, 'p', place);
    ASSERT_TRUE(PumpUntil([&] { return WIsVisible(panel); }));
    XResizeWindow(host, place, 110, 70);
    XSync(host, 0);
    // A panel in a host's window follows that window's size. Its offset of 80,60 in the parent
    // must not be measured as a frame, hence the 0 below.
    ASSERT_TRUE(PumpUntil([&] { return RectWidth(&(*panel)->contentRect) == 110; }));
    Rect frame;
    WGetShellRect(kDecoratedStyle, &frame);
    EXPECT_EQ(0, frame.left) << "there is no window manager";

    // 90 wide and 40 high. The size is passed on to the host's window, but the position 7,5 is
    // not: the place stays at 80,60.
    const Rect wanted = {5, 7, 45, 97};
    WSize(panel, &wanted, 0, 0);
    Pump();
    XWindowAttributes now;
    XGetWindowAttributes(host, place, &now);
    EXPECT_EQ("80,60 90x40", std::to_string(now.x) + "," + std::to_string(now.y) + " " + std::to_string(now.width) +
                                 "x" + std::to_string(now.height))
        << "the host decides where a panel lies";
    WDestroy(panel);

    // This window lies directly on the root, unlike the one above. The panel in it has nothing
    // beside it, so moving the panel moves the host's window.
    const Window whole = XCreateSimpleWindow(host, DefaultRootWindow(host), 20, 20, 100, 60, 0, 0, 0);
    XMapWindow(host, whole);
    XSync(host, 0);
    const WindHandle alone = WCreateEx(kDecoratedStyle, nullptr, Handle, nullptr, 0, 1, 'w', whole);
    ASSERT_TRUE(PumpUntil([&] { return WIsVisible(alone); }));
    WMove(alone, 50, 70);
    Pump();
    XGetWindowAttributes(host, whole, &now);
    EXPECT_EQ("50,70", std::to_string(now.x) + "," + std::to_string(now.y)) << "it has a window of the host for itself";
    WDestroy(alone);
    XCloseDisplay(host);
}

TEST_F(WindowsTest, GiveTheirHostItsWindowBackEmpty) {
    Display* const host = XOpenDisplay(nullptr);
    const Window whole = XCreateSimpleWindow(host, DefaultRootWindow(host), 20, 20, 100, 60, 0, 0, 0);
    XMapWindow(host, whole);
    XSync(host, 0);
    const WindHandle panel = WCreateEx(kDecoratedStyle, nullptr, Handle, nullptr, 0, 1, 'w', whole);
    ASSERT_TRUE(PumpUntil([&] { return WIsVisible(panel); }));
    // Set only after the panel has been shown. Changing the background paints nothing by itself,
    // so the color appears only if the window is cleared when the panel goes.
    XSetWindowBackground(host, whole, 0x3366CC);
    XSync(host, 0);
    WDestroy(panel);
    Pump();
    XImage* const left = XGetImage(host, whole, 9, 9, 1, 1, AllPlanes, ZPixmap);
    EXPECT_EQ(0x3366CCu, XGetPixel(left, 0, 0) & 0xFFFFFF) << "a last picture would look alive";
    XDestroyImage(left);
    XCloseDisplay(host);
}

TEST_F(WindowsTest, TimersFireOnceInTheirOrder) {
    std::string fired;
    s_onEvent = [&](WEvent* event) {
        if (event->what != weTimer) return 0;
        fired += std::to_string(event->timer) + " ";
        // Each entry has two characters, so the timer is started again until three have been
        // logged. That it can be started from its own handler shows that it no longer counts as
        // running once it fires.
        if (event->timer == 5 && fired.size() < 6) WStartTimer(event->window, 1, 5);
        return 0;
    };
    WSetHandler(kApplicationWindow, Handle);
    EXPECT_EQ(1u, WStartTimer(kApplicationWindow, 20, 1));
    EXPECT_EQ(0u, WStartTimer(kApplicationWindow, 0, 1)) << "runs already";
    EXPECT_EQ(1u, WStartTimer(kApplicationWindow, 5, 2));
    EXPECT_EQ(1u, WStartTimer(kApplicationWindow, 5, 3));
    EXPECT_EQ(1u, WStartTimer(kApplicationWindow, 5, 4));
    // Of the three timers with 5 ms this one is taken out. The others fire in the order in which
    // they were started, and the one with 20 ms comes last although it was started first.
    EXPECT_EQ(1u, WKillTimer(kApplicationWindow, 4));
    EXPECT_EQ(0u, WKillTimer(kApplicationWindow, 4));
    ASSERT_TRUE(PumpUntil([&] { return fired.size() >= 6; }));
    EXPECT_EQ("2 3 1 ", fired);
    EXPECT_EQ(0u, WKillTimer(kApplicationWindow, -1));
    fired.clear();
    WStartTimer(kApplicationWindow, 1, 5);
    ASSERT_TRUE(PumpUntil([&] { return fired.size() >= 6; }));
    EXPECT_EQ("5 5 5 ", fired) << "a handler starts it again";
    WStartTimer(kApplicationWindow, 0, 6);
    EXPECT_EQ(1, WEventAvail()) << "programs on this thread have to let it fire";
}

// The test is the window manager. It says that the new window has its normal state, and then takes it off the screen.
TEST_F(WindowsTest, AnOldStateDoesNotBringAMinimizedWindowBack) {
    const WindHandle window = Make('a', kDecoratedStyle | kMinimizableStyle);
    WSetWindowState(window, kMinimizedWindow, 0);
    const Window its = WGetXWindow(window);
    const Atom state = XInternAtom(gDisplay, "WM_STATE", 0);
    const long normal[] = {NormalState, 0};
    XChangeProperty(gDisplay, its, state, state, 32, PropModeReplace, reinterpret_cast<const uint8_t*>(normal), 2);
    XSync(gDisplay, 0);
    XEvent told = {};
    while (told.xproperty.atom != state) ASSERT_TRUE(XCheckTypedWindowEvent(gDisplay, its, PropertyNotify, &told));
    // The loop above has taken the events out of the queue up to the change of WM_STATE. This puts
    // that one back at the front, so the library reads the old normal state before it hears of the
    // unmapping.
    XPutBackEvent(gDisplay, &told);  // before the window hears that it is on the screen
    XUnmapWindow(gDisplay, its);
    Pump();
    XWindowAttributes now;
    ASSERT_TRUE(XGetWindowAttributes(gDisplay, its, &now));
    // The server is asked as well, because the library might have mapped the window again in
    // answer to the old state.
    EXPECT_EQ(IsUnmapped, now.map_state);
    EXPECT_FALSE(WIsVisible(window));
}

TEST_F(WindowsTest, NoWindowHearsAnythingWhileTheApplicationEnds) {
    const WindHandle window = Make('a', kDecoratedStyle);
    Pump();
    s_wanted = {weUser};
    const auto quit = [](uint64_t code, uint64_t, uint64_t, uint64_t) { QuitMainLoop(int32_t(code)); };
    EXPECT_EQ(0, PostUserProcEvent(quit, 7, 0, 0, 0));
    // Ending the loop with 7 also ends delivery: the event sent below returns 0 without reaching
    // Handle.
    EXPECT_EQ(7, RunMainLoop());
    WEvent event = {};
    event.what = weUser;
    event.window = window;
    EXPECT_EQ(0, WSendEvent(&event));
    EXPECT_EQ("", s_log);
    const PathRef late("/late.vi", PathRefFormatUnix());
    EXPECT_EQ(0, PostOpenDocument(late, 0));  // the leak checker sees whether its path goes
    // Static because the lambda has to become a plain function pointer and so can't capture
    // anything.
    static bool isCalled;
    const auto call = [](uint64_t, uint64_t, uint64_t, uint64_t) { isCalled = true; };
    EXPECT_EQ(0, PostUserProcEvent(call, 0, 0, 0, 0));
    // Documents and window events are dropped by now, but posted procedures still run.
    WMainLoop(0, 1);
    EXPECT_TRUE(isCalled) << "others may wait for it";
    EXPECT_EQ(0, PostUserProcEvent(quit, 3, 0, 0, 0));
    EXPECT_EQ(0, PostEventToQueue(event, false));
    // The state left by the first end must not make this loop return at once with the old 7; it
    // has to run until it meets the new 3.
    EXPECT_EQ(3, RunMainLoop()) << "the next one runs as ever";
}

TEST_F(WindowsTest, PixmapsThatTheDisplayHasNoMemoryForAreLetGo) {
    const WindHandle window = Make('a', kDecoratedStyle);
    Pump();
    s_wanted = {weWindDraw};
    s_log.clear();
    int32_t lost = 0, kept = 0;
    const Rect r = {0, 0, 9, 9};
    ASSERT_EQ(0, ICreatePixmap(window, &r, 0, &kept, 0));
    ASSERT_EQ(0, ICreatePixmap(window, &r, 0, &lost, 0));
    // Frees the pixmap without telling the library, which leaves the record as it is after the
    // server failed to create one: a number with nothing behind it.
    XFreePixmap(gDisplay, FindRecord(lost)->pixmap.hostPixmap);
    const WSetupScope setup(window);
    WClipSave clip;
    IDrawOffscreen(&r, &clip);
    // The same is done to the pixmap of the drawing in progress, so the copy that follows puts
    // nothing into the window.
    XFreePixmap(gDisplay, gPort.drawable);
    ICopyOffscreen(&clip, false);
    constexpr unsigned kTooWide = 40000;  // for the memory of any server
    // The server refuses this one for lack of memory. That error makes the library see which
    // pixmaps are lost and send weWindDraw for what was drawn in vain.
    XCreatePixmap(gDisplay, DefaultRootWindow(gDisplay), kTooWide, 1, 1);
    EXPECT_TRUE(PumpUntil([] { return !s_log.empty(); })) << "what was drawn with it is missing";
    // Sets the number to 0 only if its pixmap is lost. The other one was made in the same way and
    // must survive.
    IReleaseLost(&lost);
    IReleaseLost(&kept);
    EXPECT_EQ(0, lost);
    EXPECT_NE(0, kept);
    IDrawOffscreen(&r, &clip);
    // After such a failure drawing goes straight to the window instead of into another pixmap that
    // might be lost too.
    EXPECT_EQ(kWindowImage, gPort.kind) << "what is drawn there doesn't show";
    ICopyOffscreen(&clip, true);
    IRelease(kept);
    WDestroy(window);
}

}  // namespace
