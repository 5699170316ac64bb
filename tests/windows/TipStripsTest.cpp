/*
 * Shows help tips beside a target rectangle and checks their place, their size, their text, their
 * end and what clicks do around them. Help asks for a tip and Place reads back where its window
 * lies, in the same coordinates as the target. There is one tip at a time: WMenuBarState takes it
 * down and tells whether there was one, while WGetManagerState tells it without a change. Mouse
 * events are made by hand and sent through the server, so they need a Pump before their effect can
 * be seen.
 */
#include "windows/TipStrips.h"

#include <X11/Xatom.h>

#include "QXManager/Fonts.h"
#include "WindowsFixture.h"
#include "qxrt/Threads.h"

namespace {

struct TipStripsTest : WindowsFixture {
    // The default time is the largest that fits, so a tip doesn't go away by itself unless a test
    // gives a shorter one.
    static MgErr Help(WindHandle owner, const std::string& text, const Rect& target, uint32_t timeoutMs = 0xFFFFFFFF) {
        return WShowHelpTip(owner, reinterpret_cast<const uint8_t*>(text.data()), static_cast<int32_t>(text.size()),
                            &target, nullptr, timeoutMs);
    }
    static Rect Place() {
        Rect r;
        WGetContentRect(WTipStripWindow(), &r);
        return r;
    }
};

TEST_F(TipStripsTest, LieBesideTheirTarget) {
    const WindHandle owner = Make('a', 4, {20, 20, 220, 300});
    Pump();
    // A Rect is top, left, bottom, right. The second target ends at 230 and leaves no room below.
    // The third spans 3 to 237, so just the sides are left.
    const struct {
        const char* where;
        Rect target;
    } cases[] = {{"below", {40, 100, 60, 160}}, {"above", {200, 100, 230, 160}}, {"right", {3, 3, 237, 100}}};
    for (const auto& c : cases) {
        ASSERT_EQ(0, Help(owner, "Tip", c.target)) << c.where;
        const Rect tip = Place();
        EXPECT_FALSE(DSectRect(&tip, &c.target, nullptr)) << c.where;
        // The order matters for a tip that lies off in two directions: above and below are decided
        // before the sides.
        const std::string where = tip.top >= c.target.bottom   ? "below"
                                  : tip.bottom <= c.target.top ? "above"
                                  : tip.left >= c.target.right ? "right"
                                                               : "left";
        EXPECT_EQ(c.where, where);
    }
    EXPECT_EQ(owner, WTipStripOwner());
    // The first call takes the tip away and returns true, so the second finds none.
    EXPECT_TRUE(WMenuBarState());
    EXPECT_FALSE(WMenuBarState());
    EXPECT_EQ(nullptr, WTipStripWindow());
}

TEST_F(TipStripsTest, LongTextsHaveSeveralLines) {
    const WindHandle owner = Make('a', 4, {20, 20, 220, 300});
    Pump();
    ASSERT_EQ(0, Help(owner, "short", {40, 100, 60, 160}));
    const Rect one = Place();
    std::string text;
    // 300 characters, too long for one line on the screen, so the tip must get higher and still
    // stay inside.
    for (int i = 0; i < 50; i++) text += "words ";
    ASSERT_EQ(0, Help(owner, text, {40, 100, 60, 160}));
    const Rect tip = Place();
    Rect screen;
    WGetScreenRect({0, 0}, &screen);
    EXPECT_TRUE(DRectInRect(&tip, &screen));
    EXPECT_GT(RectHeight(&tip), RectHeight(&one));
}

TEST_F(TipStripsTest, DontComeOverWindowsBehindADialog) {
    const WindHandle owner = Make('a', kDecoratedStyle, {20, 20, 220, 300});
    const WindHandle dialog = Make('M', kModalStyle | kDecoratedStyle, {100, 100, 180, 200});
    const WindHandle floater = Make('f', kFloaterStyle, {20, 320, 60, 400});
    Pump();
    for (const WindHandle window : {owner, dialog, floater}) {
        // Returns 0 for the window behind the dialog as well, although no tip comes up there. The
        // modal dialog and the floater do get theirs.
        ASSERT_EQ(0, Help(window, "Tip", {40, 100, 60, 160}));
        EXPECT_EQ(window != owner, WMenuBarState());
    }
}

TEST_F(TipStripsTest, ShowTheirTextUntilTheirTimeIsOver) {
    const WindHandle owner = Make('a', 4, {20, 20, 220, 300});
    Pump();
    ASSERT_EQ(0, Help(owner, "A longer tip", {40, 100, 60, 160}, 30));
    const WindHandle tip = WTipStripWindow();
    const Rect r = Place();
    int dark = 0;
    // One pixel in from the corner, as a sample of the background. Whatever differs from it is
    // counted as text.
    const uint32_t background = PixelAt(tip, 1, 1);
    for (int y = 0; y < r.bottom - r.top; y++)
        for (int x = 0; x < r.right - r.left; x++) dark += PixelAt(tip, x, y) != background;
    EXPECT_GT(dark, 50) << "pixels of text";
    // The upper bound fails if the area is filled instead of written on.
    EXPECT_LT(dark, 2000);
    // The 30 ms pass while events are pumped, and the tip must go without any other cause.
    EXPECT_TRUE(PumpUntil([] { return !WGetManagerState(); }));
}

TEST_F(TipStripsTest, GiveClicksToTheirOwner) {
    std::string got;
    s_onEvent = [&](WEvent* event) {
        if (event->what == weMouseDown)
            got += std::to_string(event->input.where.h) + "," + std::to_string(event->input.where.v);
        return 0;
    };
    const WindHandle owner = Make('a', 4, {20, 20, 220, 300});
    Pump();
    ASSERT_EQ(0, Help(owner, "Tip", {40, 100, 60, 160}));
    Pump();
    const Rect r = Place();
    Rect at;
    WGetContentRect(owner, &at);
    XEvent event = {};
    event.xbutton.type = ButtonPress;
    event.xbutton.window = WGetXWindow(WTipStripWindow());
    event.xbutton.x = 2;
    event.xbutton.y = 3;
    event.xbutton.button = 1;
    // The empty mask sends it to the client that created the tip's window, which is the engine.
    XSendEvent(gDisplay, event.xbutton.window, 0, 0, &event);
    Pump();
    // The click at 2,3 in the tip has to arrive in the owner's coordinates: with the tip's left
    // edge at 60 and the owner's at 20 it would be 42 across.
    EXPECT_EQ(std::to_string(r.left + 2 - at.left) + "," + std::to_string(r.top + 3 - at.top), got);
    EXPECT_FALSE(WGetManagerState());
}

// The mouse comes to a text that is cut off, and clicks at once: the tip comes between the two.
TEST_F(TipStripsTest, LeaveTheKeysToTheWindowThatIsClicked) {
    const WindHandle before = Make('a', 4, {20, 20, 120, 300}), clicked = Make('b', 4, {130, 20, 330, 300});
    const auto hasKeys = [](WindHandle window) {
        Window focus;
        int revert;
        XGetInputFocus(gDisplay, &focus, &revert);
        return focus == WGetXWindow(window);
    };
    Pump();
    WActivate(before, 1);
    // The keys must really be elsewhere first, or the final check would prove nothing.
    ASSERT_TRUE(PumpUntil([&] { return hasKeys(before); }));
    Display* const user = XOpenDisplay(nullptr);
    const Window own = XCreateSimpleWindow(user, DefaultRootWindow(user), 0, 0, 1, 1, 0, 0, 0);
    XSelectInput(user, own, PropertyChangeMask);
    // Appending nothing leaves the name as it is but still raises a PropertyNotify, whose time is
    // the server's.
    XChangeProperty(user, own, XA_WM_NAME, XA_STRING, 8, PropModeAppend, nullptr, 0);  // tells the server's time
    XEvent now, press = {};
    XWindowEvent(user, own, PropertyChangeMask, &now);
    XCloseDisplay(user);
    // Puts the tip later than the time that the click will carry.
    ThSleep(2);
    ASSERT_EQ(0, Help(clicked, "Tip", {40, 100, 60, 160}));
    press.xbutton.type = ButtonPress;
    press.xbutton.window = WGetXWindow(clicked);
    press.xbutton.button = Button1;
    // The server ignores a change of focus that is older than the last one. If the tip had touched
    // the focus, this earlier click could no longer give the keys to its window.
    press.xbutton.time = now.xproperty.time;
    XSendEvent(gDisplay, press.xbutton.window, 0, 0, &press);
    Pump();
    EXPECT_TRUE(hasKeys(clicked));
}

}  // namespace
