// The same windows under a window manager, which frames them and has the last word on where they are.
#include <X11/Xatom.h>
#include <signal.h>
#include <sys/prctl.h>
#include <sys/wait.h>
#include <unistd.h>

#include "actions/PanelClick.h"
#include "qxrt/Threads.h"
#include "windows/WindowsPriv.h"

namespace {

struct WindowManagerTest : WindowsFixture {
    void SetUp() override {
        WindowsFixture::SetUp();
        m_display = XOpenDisplay(nullptr);
        m_process = fork();
        if (!m_process) {
            // Ends the window manager with the test's process even if that dies before TearDown.
            prctl(PR_SET_PDEATHSIG, SIGTERM);
            execlp("openbox", "openbox", "--sm-disable", static_cast<char*>(nullptr));
            // Reached if the program can't be started. A plain exit would run the handlers and
            // flush the buffers that the child has copied from the test.
            _exit(127);
        }
        // A window that came up earlier might never be framed, so no test starts before a trial
        // window has been.
        ASSERT_TRUE(PumpUntil([&] { return Frames(m_display); }));
    }
    void TearDown() override {
        // Comes first, so the windows still close under the window manager.
        WindowsFixture::TearDown();
        kill(m_process, SIGTERM);
        // Until the process has ended it could still write properties to the root window, after
        // they have been cleared.
        waitpid(m_process, nullptr, 0);
        // The next tests find the server as if it were new.
        int count = 0;
        // The window manager announces itself in properties of the root window. If they stayed,
        // later tests would take it to be still running.
        Atom* const left = XListProperties(m_display, DefaultRootWindow(m_display), &count);
        for (int i = 0; i < count; i++) XDeleteProperty(m_display, DefaultRootWindow(m_display), left[i]);
        if (left) XFree(left);
        XSetInputFocus(m_display, PointerRoot, RevertToPointerRoot, CurrentTime);
        XCloseDisplay(m_display);
        // Restores Xlib's own handler, since a test here installs another that counts errors.
        XSetErrorHandler(nullptr);
    }
    // While it starts, it loses windows.
    static bool Frames(Display* display) {
        const Window window = XCreateSimpleWindow(display, DefaultRootWindow(display), 0, 0, 20, 20, 0, 0, 0);
        XSelectInput(display, window, StructureNotifyMask);
        XMapWindow(display, window);
        XEvent event;
        bool isFramed = false;
        // Waits up to 20 times 5 ms for the frame, which shows as a new parent. The caller then
        // tries again with a fresh window.
        for (int i = 0; i < 20 && !isFramed; i++) {
            isFramed = XCheckTypedWindowEvent(display, window, ReparentNotify, &event);
            if (!isFramed) ThSleep(5);
        }
        XDestroyWindow(display, window);
        XSync(display, 0);
        return isFramed;
    }
    static bool IsFramed(WindHandle window) {
        Rect frame;
        // A title bar makes the frame higher than the content. The mere existence of a frame
        // rectangle is not enough.
        return WGetFrameRect(window, &frame) && RectHeight(&frame) > RectHeight(&(*window)->contentRect);
    }
    // Puts three views side by side: which window the engine holds active, which it gives the
    // keys, and which has the focus in the server. A test that compares the whole text notices
    // when they disagree.
    static std::string Focus(WindHandle a, WindHandle b) {
        Window focus;
        int revert;
        XGetInputFocus(gDisplay, &focus, &revert);
        const auto name = [&](bool isA, bool isB) { return isA ? "a" : isB ? "b" : "none of them"; };
        return std::string("active ") + name(WIsActive(a), WIsActive(b)) + ", keys " +
               name(WGetFocusWindow() == a, WGetFocusWindow() == b) + ", X " +
               name(focus == WGetXWindow(a), focus == WGetXWindow(b));
    }
    // What the user asks of the window manager.
    static void Ask(WindHandle window, const char* what, const unsigned long (&how)[5]) {
        // Goes to the root window as a client message, where a window manager listens for such
        // requests. The five numbers are its data.
        SendToRoot(WGetXWindow(window), XInternAtom(gDisplay, what, 0), how, true);
    }
    static void MaximizeAsUser(WindHandle window, bool on) {
        // The first number is the action, 1 to add the states and 0 to remove them, so the bool
        // can be passed as it is.
        Ask(window, "_NET_WM_STATE", {on, gAtoms.netMaximizedHorz, gAtoms.netMaximizedVert, 0, 0});
    }
    static void RestoreAsUser(WindHandle window) { MaximizeAsUser(window, false); }
    // Gives left, top and size: {60, 50, 110, 150} is "50,60 100x50". If the server has the window
    // elsewhere, the text says so and equals no expected place.
    static std::string Place(WindHandle window) {
        Rect r;
        WGetContentRect(window, &r);
        Window child;
        int x, y;
        XTranslateCoordinates(gDisplay, WGetXWindow(window), DefaultRootWindow(gDisplay), 0, 0, &x, &y, &child);
        const std::string place = std::to_string(r.left) + "," + std::to_string(r.top) + " " +
                                  std::to_string(RectWidth(&r)) + "x" + std::to_string(RectHeight(&r));
        return x == r.left && y == r.top ? place
                                         : place + " but really at " + std::to_string(x) + "," + std::to_string(y);
    }

    static void PumpFor(uint32_t ms) {
        // The condition never holds, so the whole time is spent on events.
        PumpUntil([] { return false; }, ms);
    }

    pid_t m_process = -1;
    // Stays open: a test's windows would get the same numbers as those that the window manager still works on.
    Display* m_display = nullptr;
};

constexpr uint32_t kPanelStyle = kDecoratedStyle | kCloseBoxStyle | kResizableStyle | kMinimizableStyle;

TEST_F(WindowManagerTest, PutsWindowsWhereTheyAreWanted) {
    const WindHandle window = Make('a', kPanelStyle, {60, 50, 110, 150});
    // Being framed and active means that the window manager has finished with the new window. A
    // move before that could be overridden by its own placement.
    ASSERT_TRUE(PumpUntil([&] { return IsFramed(window) && WIsActive(window); }));
    Pump();
    // Takes left before top, unlike a Rect.
    WMove(window, 70, 80);
    Pump();
    EXPECT_TRUE(PumpUntil([&] { return Place(window) == "70,80 100x50"; }, 1000)) << Place(window);
    const Rect larger = {90, 30, 190, 200};
    WSize(window, &larger, 0, 0);
    EXPECT_TRUE(PumpUntil([&] { return Place(window) == "30,90 170x100"; }, 1000)) << Place(window);
    // Now that the size of a frame is known from the first window, a new one has to land at its
    // wanted place without a correction by the test.
    const WindHandle second = Make('b', kPanelStyle, {60, 50, 110, 150});
    ASSERT_TRUE(PumpUntil([&] { return IsFramed(second); }));
    EXPECT_TRUE(PumpUntil([&] { return Place(second) == "50,60 100x50"; }, 1000)) << Place(second);

    const WindHandle fixed = Make('c', kDecoratedStyle, {60, 50, 110, 150});
    ASSERT_TRUE(PumpUntil([&] { return IsFramed(fixed) && WIsActive(fixed); }));
    Pump();
    Rect content, frame, shell;
    WGetContentRect(window, &content);
    ASSERT_TRUE(WGetFrameRect(window, &frame));
    WGetShellRect(kPanelStyle, &shell);
    // The frame was measured on a resizable window. What the fixed one shows must not replace that
    // for the style of a panel.
    EXPECT_EQ(frame.bottom - content.bottom, shell.bottom) << "a window of a fixed size has a narrower frame";
    WMove(fixed, 70, 80);
    EXPECT_TRUE(PumpUntil([&] { return Place(fixed) == "70,80 100x50"; }, 1000)) << Place(fixed);

    // Made invisible and moved before it is shown, so its place has to survive the first mapping.
    // It has no frame to wait for.
    const WindHandle bare = Make('d', 0, {60, 50, 110, 150}, false);
    WMove(bare, 70, 80);
    WShow(bare);
    EXPECT_TRUE(PumpUntil([&] { return WIsVisible(bare) && Place(bare) == "70,80 100x50"; }, 1000)) << Place(bare);
}

// As after the login: the window manager has the keys in a window of its own then.
TEST_F(WindowManagerTest, AFloatingPanelHasTheKeysThoughNoWindowHadThemBefore) {
    Display* const display = XOpenDisplay(nullptr);
    ASSERT_TRUE(PumpUntil([&] {
        Window focus;
        int revert;
        XGetInputFocus(display, &focus, &revert);
        // 0 and PointerRoot stand for no window. Anything above them is a real one, here one that
        // doesn't belong to the engine.
        return focus > PointerRoot;
    }));
    XCloseDisplay(display);
    const WindHandle panel = Make('f', kFloaterStyle | kDecoratedStyle | kCloseBoxStyle);
    // The same window is passed twice, so every view that is right reads "a".
    EXPECT_TRUE(PumpUntil([&] { return IsFramed(panel) && Focus(panel, panel) == "active a, keys a, X a"; }, 2000))
        << Focus(panel, panel);
}

TEST_F(WindowManagerTest, MaximizesMinimizesAndRestores) {
    // Limits the log to these two kinds of event, so the comparisons below aren't disturbed by
    // others.
    s_wanted = {weWindMinimize, weWindRestore};
    const WindHandle window = Make('a', kPanelStyle, {60, 50, 110, 150});
    ASSERT_TRUE(PumpUntil([&] { return IsFramed(window) && WIsActive(window); }));
    Pump();
    const std::string before = Place(window);
    WSetWindowState(window, kMaximizedWindow, 1);
    EXPECT_TRUE(PumpUntil([&] {
        // The window is 100 wide by itself. More than 300 shows that the new size has arrived and
        // not just the state.
        return WGetWindowState(window) == kMaximizedWindow && RectWidth(&(*window)->contentRect) > 300;
    })) << Place(window);
    WSetWindowState(window, kNormalWindow, 1);
    // Both the state and the exact place have to come back, and they may arrive in different
    // events.
    EXPECT_TRUE(PumpUntil([&] { return WGetWindowState(window) == kNormalWindow && Place(window) == before; }))
        << Place(window) << " before: " << before;
    s_log.clear();
    WSetWindowState(window, kMinimizedWindow, 1);
    // One entry in the log, so the program is told once although the state was set by the engine
    // and confirmed by the window manager.
    EXPECT_TRUE(PumpUntil([&] { return s_log == "a15 " && !WIsVisible(window); })) << s_log;
    EXPECT_EQ(kMinimizedWindow, WGetWindowState(window));
    WSetWindowState(window, kNormalWindow, 1);
    EXPECT_TRUE(PumpUntil([&] { return WGetWindowState(window) == kNormalWindow && WIsVisible(window); })) << s_log;
    EXPECT_TRUE(PumpUntil([&] { return Place(window) == before; })) << Place(window);
}

// As the panel of a kiosk, which has no frame and which its users can't resize.
TEST_F(WindowManagerTest, WindowsOfAFixedSizeFillTheScreenToo) {
    const WindHandle window = Make('a', 0, {60, 50, 110, 150});
    // Has no frame, so being active is the sign that it has come up.
    ASSERT_TRUE(PumpUntil([&] { return WIsActive(window); }));
    Pump();
    WSetWindowState(window, kMaximizedWindow, 1);
    EXPECT_TRUE(PumpUntil([&] { return WIsMaximized(window) && RectWidth(&(*window)->contentRect) > 300; }))
        << Place(window);
    WSetWindowState(window, kNormalWindow, 1);
    // The place is left open, the size must be the old one.
    EXPECT_TRUE(PumpUntil([&] { return !WIsMaximized(window) && Place(window).ends_with(" 100x50"); }))
        << Place(window);

    WSetWindowState(window, kMaximizedWindow, 1);
    EXPECT_TRUE(PumpUntil([&] { return WIsMaximized(window) && RectWidth(&(*window)->contentRect) > 300; }));
    // The fields of the hints count only where their flag is set, so the flag is asked before the
    // width.
    const auto isFixed = [&] {
        XSizeHints hints;
        long supplied;
        return XGetWMNormalHints(gDisplay, WGetXWindow(window), &hints, &supplied) && hints.flags & PMaxSize &&
               hints.max_width == 100;
    };
    // While it fills the screen the limit of 100 must be lifted, or the hints would contradict its
    // size.
    EXPECT_FALSE(isFixed());
    // This time the window manager starts the change. The engine has to notice and set the limit
    // again.
    RestoreAsUser(window);
    EXPECT_TRUE(PumpUntil([&] { return Place(window).ends_with(" 100x50") && isFixed(); })) << Place(window);
}

// Programs hide their panels in any state, and show them in another.
TEST_F(WindowManagerTest, ShowsHiddenWindowsInTheStateThatIsAskedFor) {
    const WindHandle window = Make('a', kPanelStyle, {60, 50, 110, 150});
    ASSERT_TRUE(PumpUntil([&] { return IsFramed(window) && WIsActive(window); }));
    Pump();
    WMove(window, 70, 80);
    ASSERT_TRUE(PumpUntil([&] { return Place(window) == "70,80 100x50"; })) << Place(window);
    for (const uint32_t start = MilliSecs(); MilliSecs() - start < 50;) WMainLoop(0, 1);  // until it has been told so
    // Each row starts from the normal state in which the one before ended, and passes through
    // hidden at a different point.
    const std::vector<int32_t> cases[] = {{kMaximizedWindow, kHiddenWindow, kNormalWindow},
                                          {kMaximizedWindow, kHiddenWindow, kMinimizedWindow, kNormalWindow},
                                          {kHiddenWindow, kMinimizedWindow, kMaximizedWindow, kNormalWindow}};
    for (const auto& states : cases) {
        for (const int32_t state : states) {
            WSetWindowState(window, state, 1);
            EXPECT_TRUE(PumpUntil([&] { return WGetWindowState(window) == state; }, 2000)) << state;
            // Gives late messages about the previous state time to come in, so the next change
            // meets a settled window.
            for (const uint32_t start = MilliSecs(); MilliSecs() - start < 50;) WMainLoop(0, 1);
        }
        // A busy window manager may have put it elsewhere.
        EXPECT_TRUE(PumpUntil([&] { return Place(window).ends_with(" 100x50"); }, 1000)) << Place(window);
    }
}

// The window manager takes the frame off then, and tells of another place.
TEST_F(WindowManagerTest, HiddenWindowsKeepTheirPlace) {
    const WindHandle window = Make('a', kPanelStyle, {60, 50, 110, 150});
    ASSERT_TRUE(PumpUntil([&] { return IsFramed(window) && WIsActive(window); }));
    PumpFor(50);
    // Waits before it reads, so that a wrong place which the window manager reports late would
    // have been taken over by then.
    const auto place = [&] {
        PumpFor(100);
        Rect r;
        WGetContentRect(window, &r);
        return std::to_string(r.left) + "," + std::to_string(r.top) + " " + std::to_string(RectWidth(&r));
    };
    WMove(window, 70, 80);
    EXPECT_EQ("70,80 100", place());
    WHide(window);
    EXPECT_EQ("70,80 100", place());
    // Moved while hidden, when no window manager has a say. The place must be kept until it is
    // shown.
    WMove(window, 90, 100);
    EXPECT_EQ("90,100 100", place());
    WShow(window);
    EXPECT_EQ("90,100 100", place());
    WSetWindowState(window, kMaximizedWindow, 1);
    EXPECT_TRUE(PumpUntil([&] { return RectWidth(&(*window)->contentRect) > 300; }));
    WHide(window);
    // The hidden window tells of the place that it would have without being maximized, not of the
    // screen.
    EXPECT_EQ("90,100 100", place()) << "its own place";
    // Changes the place to come back to. The window still appears maximized and goes to 70,120
    // when it is restored.
    WMove(window, 70, 120);
    WShow(window);
    EXPECT_TRUE(PumpUntil([&] { return WIsMaximized(window) && RectWidth(&(*window)->contentRect) > 300; }));
    PumpFor(100);
    WSetWindowState(window, kNormalWindow, 1);
    EXPECT_EQ("70,120 100", place()) << "the one that it got while it was hidden";
}

// The window manager restores them to the size in which they came.
TEST_F(WindowManagerTest, UsersRestoreMaximizedWindowsThatTheProgramHasChangedOrHidden) {
    const WindHandle window = Make('a', kPanelStyle, {60, 50, 110, 150});
    ASSERT_TRUE(PumpUntil([&] { return IsFramed(window) && WIsActive(window); }));
    PumpFor(50);
    // The second change makes the size fixed, and the third runs with that style, as nothing sets
    // the old one back.
    const std::function<void()> changes[] = {[&] { WSetStyle(window, kPanelStyle & ~kMinimizableStyle, 0, 1); },
                                             [&] { WSetStyle(window, kDecoratedStyle, 0, 1); },
                                             [&] {
                                                 WHide(window);
                                                 WShow(window);
                                             }};
    for (const auto& change : changes) {
        WSetWindowState(window, kMaximizedWindow, 1);
        const auto isLarge = [&] { return WIsMaximized(window) && RectWidth(&(*window)->contentRect) > 300; };
        ASSERT_TRUE(PumpUntil(isLarge));
        change();
        // Leaves time for an unwanted return to the small size, which the check after it would
        // then see.
        PumpFor(100);
        EXPECT_TRUE(PumpUntil(isLarge)) << Place(window);
        RestoreAsUser(window);
        // Both must hold together: with the state alone the window might keep the size of the
        // screen.
        EXPECT_TRUE(PumpUntil([&] { return !WIsMaximized(window) && Place(window).ends_with(" 100x50"); }))
            << Place(window);
    }
}

TEST_F(WindowManagerTest, OnlyWindowsThatAreActivatedComeToTheFrontWithTheirNewState) {
    // The two overlap, and b comes last, so it is the one in front.
    const WindHandle a = Make('a', kPanelStyle, {60, 50, 110, 150}), b = Make('b', kPanelStyle, {90, 80, 150, 190});
    ASSERT_TRUE(PumpUntil([&] { return IsFramed(a) && IsFramed(b) && WIsActive(b); }));
    const struct {
        int32_t before, state;
    } cases[] = {{kNormalWindow, kMaximizedWindow},
                 {kMaximizedWindow, kNormalWindow},
                 {kMinimizedWindow, kNormalWindow},
                 {kMinimizedWindow, kMaximizedWindow},
                 {kHiddenWindow, kNormalWindow}};
    for (const auto& [before, state] : cases) {
        // Every change is made twice from the same start, without and with activation.
        for (const bool activates : {false, true}) {
            const std::string about = std::to_string(before) + " to " + std::to_string(state);
            // The start is restored without activation, and b is then brought to the front, so b
            // has the keys whatever the last turn did.
            WSetWindowState(a, before, 0);
            WBringToFront(b);
            ASSERT_TRUE(PumpUntil([&] { return WGetWindowState(a) == before && WIsActive(b); })) << about;
            PumpFor(50);
            WSetWindowState(a, state, activates);
            PumpFor(50);
            const std::string wanted = activates ? "active a, keys a, X a" : "active b, keys b, X b";
            // The new state must come in either case. The keys go to a just if that was asked for.
            EXPECT_TRUE(PumpUntil([&] { return WGetWindowState(a) == state && Focus(a, b) == wanted; }, 2000))
                << about << ": " << Focus(a, b) << ", not " << wanted;
        }
    }
    const WindHandle dialog = Make('M', kModalStyle | kDecoratedStyle, {70, 60, 100, 100});
    ASSERT_TRUE(PumpUntil([&] { return IsFramed(dialog) && WIsActive(dialog); }));
    WSetWindowState(a, kMaximizedWindow, 1);
    PumpFor(50);
    // The first argument is the dialog, so "a" stands for the dialog in this text and not for the
    // panel.
    EXPECT_TRUE(PumpUntil([&] { return WIsMaximized(a) && Focus(dialog, a) == "active a, keys a, X a"; }, 2000))
        << "the dialog keeps the keys";
}

// On a slow line each size is overtaken by the next one.
TEST_F(WindowManagerTest, AWindowFollowsWhileTheUserDragsItsEdge) {
    const WindHandle window = Make('a', kPanelStyle, {60, 50, 110, 150});
    ASSERT_TRUE(PumpUntil([&] { return IsFramed(window) && WIsActive(window); }));
    PumpFor(50);
    constexpr int kSteps = 20;
    int steps = 0, sizes = 0;
    const auto drag = [&] {
        steps++;
        // Moves the left edge and keeps the right one at 300: after 20 steps the window starts at
        // 100 and is 200 wide.
        XMoveResizeWindow(gDisplay, WGetXWindow(window), 200 - 5 * steps, 100, unsigned(100 + 5 * steps), 50);
        XSync(gDisplay, 0);
        ThSleep(10);
    };
    s_onEvent = [&](WEvent* event) {
        sizes += event->what == weWindSize;
        // Drags again from within the event, so by the time the engine handles one size the server
        // already has the next.
        if (event->what == weWindMove && steps < kSteps) drag();
        return 0;
    };
    drag();
    EXPECT_TRUE(PumpUntil([&] { return RectWidth(&(*window)->contentRect) == 100 + 5 * kSteps; }));
    // The handler refers to variables of this test, which end with it.
    s_onEvent = nullptr;
    // More than 10 of the 20 steps must have been told as sizes while it went on, not just the
    // last.
    EXPECT_LT(kSteps / 2, sizes);
}

TEST_F(WindowManagerTest, AWindowThatTheUserMaximizedClosesWithItsOwnSize) {
    const WindHandle window = Make('a', kPanelStyle, {60, 50, 110, 150});
    ASSERT_TRUE(PumpUntil([&] { return IsFramed(window) && WIsActive(window); }));
    Pump();
    const Rect own = {70, 80, 140, 200};
    WSize(window, &own, 0, 0);
    // {70, 80, 140, 200} is 120 wide and 70 high, which the engine has to keep as the normal size
    // before the user changes it.
    ASSERT_TRUE(PumpUntil([&] { return RectWidth(&(*window)->normalRect) == 120; }));
    MaximizeAsUser(window, true);
    ASSERT_TRUE(PumpUntil([&] { return WIsMaximized(window) && RectWidth(&(*window)->contentRect) > 300; }));
    // Minimized on top of maximized, so the window closes from a state in which its current size
    // is not its own.
    XIconifyWindow(gDisplay, WGetXWindow(window), DefaultScreen(gDisplay));
    ASSERT_TRUE(PumpUntil([&] { return WIsMinimized(window) && !WIsVisible(window); }));
    // Keeps the record of the window readable after WDestroy.
    const HeldWindow held(window);
    WDestroy(window);
    EXPECT_EQ(120, RectWidth(&(*window)->contentRect));
    EXPECT_EQ(70, RectHeight(&(*window)->contentRect));
}

// Programs are told of what the user does with their panels, and not of their own changes.
TEST_F(WindowManagerTest, TellsWhoMinimizedAWindowAndWhoBroughtItBack) {
    std::string told;
    s_onEvent = [&](WEvent* event) {
        if (event->what == weWindMinimize || event->what == weWindRestore)
            told += (event->what == weWindMinimize ? "minimized by " : "restored by ") +
                    std::string(event->size.programmatic ? "engine " : "user ");
        return 0;
    };
    const WindHandle window = Make('a', kPanelStyle, {60, 50, 110, 150});
    // Waits until it has appeared as well, so that nothing from its start is told after the text
    // has been cleared.
    ASSERT_TRUE(PumpUntil([&] { return IsFramed(window) && WIsActive(window) && (*window)->hasAppeared; }));
    Pump();
    told.clear();
    // Asks the window manager directly and bypasses the engine, as a user would. The engine learns
    // of it from the events that follow.
    XIconifyWindow(gDisplay, WGetXWindow(window), DefaultScreen(gDisplay));
    ASSERT_TRUE(PumpUntil([&] { return WIsMinimized(window) && !WIsVisible(window); }))
        << WIsMinimized(window) << WIsVisible(window) << told;
    // Mapping an iconic window is how X asks for its return.
    XMapWindow(gDisplay, WGetXWindow(window));
    ASSERT_TRUE(PumpUntil([&] { return !WIsMinimized(window) && WIsVisible(window); }));
    EXPECT_EQ("minimized by user restored by user ", told);
    told.clear();
    // The same change, but begun by the engine, so the event must be marked as programmatic.
    WSetMinimized(window, true);
    EXPECT_TRUE(PumpUntil([&] { return told == "minimized by engine "; })) << told;
}

// Programs whose panel is to be an icon while they run say so before the window has come to the screen.
TEST_F(WindowManagerTest, ANewWindowStaysMinimized) {
    const WindHandle window = Make('a', kPanelStyle, {60, 50, 110, 150});
    // Comes right after the creation, before any event of the window has been handled. Its late
    // mapping must not undo this.
    WSetWindowState(window, kMinimizedWindow, 0);
    const auto make = [&](char name) {  // each goes to the window manager and back
        const WindHandle other = Make(name, kPanelStyle, {90, 80, 150, 190});
        return PumpUntil([&] { return IsFramed(other) && WIsActive(other); });
    };
    // By the time another window is framed and active, the window manager has also dealt with the
    // earlier one. The third window gives a late return of the first a chance to show.
    ASSERT_TRUE(make('b') && PumpUntil([&] { return !WIsVisible(window); }) && make('c'));
    Pump();
    EXPECT_FALSE(WIsVisible(window));
    EXPECT_EQ(kMinimizedWindow, WGetWindowState(window));
}

TEST_F(WindowManagerTest, GivesTheKeysToOneWindowAndAsksToClose) {
    s_wanted = {weCloseBox};
    const WindHandle a = Make('a', kPanelStyle, {60, 50, 110, 150}), b = Make('b', kPanelStyle, {90, 80, 150, 190});
    // Waits for the inactive side too, as the activation of b and the end of a's are separate
    // events.
    ASSERT_TRUE(PumpUntil([&] { return IsFramed(a) && IsFramed(b) && WIsActive(b) && !WIsActive(a); }));
    Pump();
    WBringToFront(a);
    EXPECT_TRUE(PumpUntil([&] { return WIsActive(a) && !WIsActive(b) && WGetFocusWindow() == a; })) << Focus(a, b);
    const WindHandle dialog = Make('M', kModalStyle | kDecoratedStyle | kCloseBoxStyle, {70, 60, 100, 100});
    ASSERT_TRUE(PumpUntil([&] { return IsFramed(dialog) && WIsActive(dialog); }));
    Pump();
    // The same request that a click on the close box in a frame leads to.
    const auto close = [](WindHandle window) { Ask(window, "_NET_CLOSE_WINDOW", {}); };
    close(a);
    close(dialog);
    // The request to a must be swallowed while the modal dialog is open, so the dialog's is the
    // only entry.
    EXPECT_TRUE(PumpUntil([&] { return s_log == "M18 "; })) << s_log;
    WDestroy(dialog);
    EXPECT_TRUE(PumpUntil([&] { return WIsActive(a) && WGetFocusWindow() == a; })) << Focus(a, b);
    // With the dialog gone the same request gets through to a.
    close(a);
    EXPECT_TRUE(PumpUntil([&] { return s_log == "M18 a18 "; })) << s_log;
}

TEST_F(WindowManagerTest, APanelThatIsHiddenAtOnceTakesNoKeysFromOtherApplications) {
    const WindHandle panel = Make('a', kPanelStyle);
    EXPECT_TRUE(PumpUntil([&] { return WIsActive(panel); }));
    // Belongs to the other connection, so for the engine it is a window of another application.
    const Window editor = XCreateSimpleWindow(m_display, DefaultRootWindow(m_display), 300, 300, 50, 50, 0, 0, 0);
    XMapWindow(m_display, editor);
    XWindowAttributes its;
    EXPECT_TRUE(
        PumpUntil([&] { return XGetWindowAttributes(m_display, editor, &its) && its.map_state == IsViewable; }));
    // The server refuses the focus to a window that isn't viewable, hence the wait before.
    XSetInputFocus(m_display, editor, RevertToParent, CurrentTime);
    XSync(m_display, 0);
    EXPECT_TRUE(PumpUntil([&] { return XFocus() == editor && !WIsActive(panel); }));
    const WindHandle hidden = Make('b', kPanelStyle);
    // No event is handled between creation and hiding, so the window manager may still believe
    // that the window is coming.
    WHide(hidden);
    XEvent offer = {};  // some window managers make it before they hear of that
    offer.xclient = {ClientMessage, 0, 0, gDisplay, WGetXWindow(hidden), gAtoms.wmProtocols, 32, {}};
    // Delivers the offer of the keys by hand, to a window that is hidden by now. Were it accepted,
    // the editor would lose the focus.
    offer.xclient.data.l[0] = long(gAtoms.wmTakeFocus);
    WHandleClientMessage(&offer);
    EXPECT_EQ(editor, XFocus());
    XDestroyWindow(m_display, editor);
}

// The window manager hears of both ends late, and would give the keys to a dialog that is gone.
TEST_F(WindowManagerTest, TheKeysComeBackWhenTwoDialogsCloseOneAfterTheOther) {
    const WindHandle a = Make('a', kPanelStyle, {60, 50, 110, 150}), b = Make('b', kPanelStyle, {90, 180, 150, 290});
    ASSERT_TRUE(PumpUntil([&] { return IsFramed(a) && IsFramed(b) && WIsActive(b); }));
    Pump();
    WBringToFront(a);
    ASSERT_TRUE(PumpUntil([&] { return WIsActive(a); }));
    const auto ask = [&] {
        const WindHandle dialog = Make('M', kModalStyle | kDecoratedStyle, {70, 60, 100, 100});
        EXPECT_TRUE(PumpUntil([&] { return IsFramed(dialog) && WIsActive(dialog); }));
        Pump();
        return dialog;
    };
    for (int32_t i = 0; i < 5; i++) {
        // Both dialogs are fully up before either closes. They then close without events in
        // between, the upper one first.
        const WindHandle first = ask(), second = ask();
        WDestroy(second);
        WDestroy(first);
        // Lets the late reactions of the window manager come in, so that the check sees the final
        // state and not one in passing.
        for (const uint32_t start = MilliSecs(); MilliSecs() - start < 50;) WMainLoop(0, 1);
        ASSERT_TRUE(PumpUntil([&] { return Focus(a, b) == "active a, keys a, X a"; }, 2000)) << Focus(a, b);
    }
}

// The window manager hasn't heard of the dialog's end then, and gives the keys to the window below it.
TEST_F(WindowManagerTest, AWindowCanComeToTheFrontAsSoonAsADialogHasClosed) {
    const WindHandle a = Make('a', kPanelStyle, {60, 50, 110, 150}), b = Make('b', kPanelStyle, {90, 80, 150, 190});
    ASSERT_TRUE(PumpUntil([&] { return IsFramed(a) && IsFramed(b) && WIsActive(b); }));
    // The two swap roles in each turn, so the window to raise is never the one that was raised
    // last.
    WindHandle above = b, next = a;
    for (int32_t i = 0; i < 10; i++) {
        const WindHandle dialog = Make('M', kModalStyle | kDecoratedStyle, {70, 60, 100, 100});
        ASSERT_TRUE(PumpUntil([&] { return IsFramed(dialog) && WIsActive(dialog); }));
        Pump();
        WDestroy(dialog);
        // Follows the end of the dialog without a turn of the loop, so both requests are on their
        // way together.
        WBringToFront(next);
        for (const uint32_t start = MilliSecs(); MilliSecs() - start < 50;) WMainLoop(0, 1);
        ASSERT_TRUE(PumpUntil([&] { return WIsActive(next) && WGetFocusWindow() == next; }, 2000)) << Focus(a, b);
        std::swap(above, next);
    }
}

// The window manager knows only the window of the host. That has a field, for which it wants the keys itself.
TEST_F(WindowManagerTest, APanelInAWindowOfAHostSharesTheKeysWithItsField) {
    // Static because Xlib takes a plain function as its handler, which can't reach a local
    // variable.
    static int errors;
    errors = 0;
    XSetErrorHandler([](Display*, XErrorEvent*) { return ++errors; });  // the host's
    Display* const host = XOpenDisplay(nullptr);
    const Window top = XCreateSimpleWindow(host, DefaultRootWindow(host), 20, 20, 200, 150, 0, 0, 0),
                 place = XCreateSimpleWindow(host, top, 0, 50, 200, 100, 0, 0, 0);
    XSelectInput(host, place, ButtonPressMask);  // the server lets nobody else have them then
    XSelectInput(host, top, PropertyChangeMask | FocusChangeMask);
    XMapWindow(host, place);
    XMapWindow(host, top);
    XSync(host, 0);
    s_wanted = {weCloseBox};
    // The panel lives inside place, a window of the other connection, which itself lies in the
    // host's top window.
    const WindHandle panel = WCreateEx(kPanelStyle, nullptr, Handle, nullptr, 0, 1, 'p', place);
    ASSERT_TRUE(PumpUntil([&] { return WIsVisible(panel); }));
    const auto hasKeys = [&](Window window) {
        return PumpUntil([&] {
            Window focus;
            int revert;
            XGetInputFocus(gDisplay, &focus, &revert);
            return focus == window;
        });
    };
    const auto listens = [&] {  // X gives it what is typed elsewhere in the host's window while the mouse is over it
        XWindowAttributes now;
        XGetWindowAttributes(gDisplay, place, &now);
        return (now.your_event_mask & KeyPressMask) != 0;
    };
    const auto clickField = [&] {
        XSetInputFocus(host, top, RevertToParent, CurrentTime);
        XSync(host, 0);
        return hasKeys(top);
    };
    // Simulates a click on the panel and returns its time, which the host uses for its own late
    // request.
    const auto clickPanel = [&] {
        XEvent now;
        XChangeProperty(host, top, XA_WM_NAME, XA_STRING, 8, PropModeAppend, nullptr, 0);  // tells the server's time
        // Skips notices of other properties, so the time is that of the change just made.
        do XWindowEvent(host, top, PropertyChangeMask, &now);
        while (now.xproperty.atom != XA_WM_NAME);
        for (const int type : {ButtonRelease, ButtonPress}) {  // put back in reverse
            XEvent event = {};
            event.type = type;
            event.xbutton.display = gDisplay;
            event.xbutton.window = place;
            event.xbutton.button = Button1;
            event.xbutton.time = now.xproperty.time;
            XPutBackEvent(gDisplay, &event);
        }
        return now.xproperty.time;
    };
    // The window manager has offered the keys to the host, which takes them when it gets round to it.
    const auto hostIsLate = [&](Time clicked) {
        // Uses the time of the click, as a host does that answers an offer from the window
        // manager. The keys must be with the panel afterwards all the same.
        XSetInputFocus(host, top, RevertToParent, clicked);
        XSync(host, 0);
    };
    const WindHandle progress = Make('f', kFloaterStyle | kDecoratedStyle);
    ASSERT_TRUE(PumpUntil([&] { return WIsVisible(progress); }));
    EXPECT_TRUE(clickField());
    // While the host's field has the keys the panel must stop listening for them, or it would
    // receive what is typed there.
    EXPECT_TRUE(PumpUntil([&] { return !listens(); }));
    // Gives a wrong decision to hide the floating window time to take effect.
    for (const uint32_t start = MilliSecs(); MilliSecs() - start < 50;) WMainLoop(0, 1);
    EXPECT_TRUE(WIsVisible(progress)) << "the user is still here";
    for (int i = 0; i < 2; i++) {  // the second time it has the keys already
        const Time clicked = clickPanel();
        Pump();
        EXPECT_TRUE(hasKeys(place));
        hostIsLate(clicked);
        EXPECT_TRUE(hasKeys(place)) << i;
    }
    EXPECT_TRUE(listens());

    const WindHandle dialog = Make('M', kModalStyle | kDecoratedStyle, {70, 60, 100, 100});
    ASSERT_TRUE(PumpUntil([&] { return IsFramed(dialog) && WIsActive(dialog); }));
    ASSERT_TRUE(hasKeys(WGetXWindow(dialog)));
    Window owner = 0;
    XGetTransientForHint(gDisplay, WGetXWindow(dialog), &owner);
    EXPECT_EQ(top, owner) << "it stays in front of that";
    // The host gets the keys although a dialog is open, then the click on the panel must lead them
    // to the dialog and not to the panel.
    EXPECT_TRUE(clickField());
    const Time clicked = clickPanel();
    Pump();
    hostIsLate(clicked);
    EXPECT_TRUE(hasKeys(WGetXWindow(dialog)));
    XEvent focus;
    XSync(host, 0);
    // Empties the queue of earlier notices, so the one examined below stems from the end of the
    // dialog.
    while (XCheckTypedEvent(host, FocusIn, &focus)) {}
    WDestroy(dialog);
    EXPECT_TRUE(hasKeys(place));
    XSync(host, 0);
    // This detail says that the focus jumped straight from an unrelated window to top. Had it gone
    // at once to place, inside top, the notice would have been of the virtual kind.
    EXPECT_TRUE(XCheckTypedEvent(host, FocusIn, &focus) && focus.xfocus.detail == NotifyNonlinear)
        << "the host's fields get no keys until it hears that the user is back";
    WSetParentWindowForDialogs(place);  // the page of a browser
    const WindHandle ofPage = Make('M', kModalStyle | kDecoratedStyle, {70, 60, 100, 100});
    // The given parent is an inner window, so the engine has to climb to the top one for the hint.
    XGetTransientForHint(gDisplay, WGetXWindow(ofPage), &owner);
    EXPECT_EQ(top, owner) << "other windows are unknown to the window manager";
    WUnsetParentWindowForDialogs(place);
    WDestroy(ofPage);

    // Destroys place along with it. The engine has to ask the panel to close, as its surroundings
    // are gone.
    XDestroyWindow(host, top);
    XSync(host, 0);
    EXPECT_TRUE(PumpUntil([&] { return s_log == "p18 "; })) << s_log;
    WDestroy(panel);
    Pump();
    // Counts errors of the whole process, so a request to a window that the host has destroyed
    // would show here.
    EXPECT_EQ(0, errors);
    XCloseDisplay(host);
}

TEST_F(WindowManagerTest, WhoClicksAPanelGetsTheQuestionFromAnotherWorkspace) {
    const WindHandle panel = Make('a', kPanelStyle, {60, 50, 110, 150});
    ASSERT_TRUE(PumpUntil([&] { return IsFramed(panel) && WIsActive(panel); }));
    // Lies to the right of the panel and doesn't cover the point that is clicked below.
    const WindHandle question = Make('M', kModalStyle | kDecoratedStyle, {70, 160, 100, 200});
    ASSERT_TRUE(PumpUntil([&] { return IsFramed(question) && WIsActive(question); }));
    // A window on another workspace still exists but isn't viewable, so the map state tells
    // whether the user can see it.
    const auto isSeen = [&] {
        XWindowAttributes its;
        return XGetWindowAttributes(gDisplay, WGetXWindow(question), &its) && its.map_state == IsViewable;
    };
    const std::function<void()> ways[] = {[&] { ::Click(panel, 20, 20); },
                                          [&] { Ask(panel, "_NET_CLOSE_WINDOW", {}); }};
    for (const auto& way : ways) {
        // Workspaces count from 0, so this sends it to the second one. The 2 marks the request as
        // the user's own.
        Ask(question, "_NET_WM_DESKTOP", {1, 2, 0, 0, 0});
        ASSERT_TRUE(PumpUntil([&] { return !isSeen(); }));
        PumpFor(50);
        // Either way concerns the panel, which the question blocks. The question has to come to
        // the user's workspace instead of staying out of sight.
        way();
        EXPECT_TRUE(PumpUntil(isSeen)) << &way - ways;
    }
}

}  // namespace
