// Open menus with a user in front of them. Menus wait for the user, so what he does is a list of steps that run while
// they are open: one after another, each when all events of the one before have been handled.
#pragma once
#include <deque>
#include <memory>

#include "../Texts.h"
#include "../windows/WindowsFixture.h"
#include "QXManager/Fonts.h"
#include "menus/BaseMenu.h"
#include "menus/MenuManager.h"
#include "windows/Input.h"

struct MenusFixture : WindowsFixture {
    using Step = std::function<bool()>;  // false: again, a little later

    void SetUp() override {
        WindowsFixture::SetUp();
        ASSERT_TRUE(WStartUserInterface());
        // Former tests have left the mouse anywhere, and the keys perhaps to another program.
        Move({239, 319});
        XSetInputFocus(gDisplay, PointerRoot, RevertToPointerRoot, CurrentTime);
        m_clock = WCreateEx(kEventHandlerStyle, nullptr, Handle, nullptr, 0, 0, 'T', 0);
        m_panel = Make('p', kFloaterStyle, {170, 200, 230, 300});
        s_onEvent = [this](WEvent* event) {
            if (event->what == weTimer) RunStep();
            return 0;
        };
        Pump();
    }
    void TearDown() override {
        EXPECT_TRUE(m_steps.empty()) << "the menu closed before";
        for (BaseMenu* menu : m_menus) DisposeMenu(menu);
        s_onEvent = nullptr;
        gMenuSettings = {};  // also for tests without this fixture
        WindowsFixture::TearDown();
    }

    // Items are separated by commas.
    BaseMenu* List(int32_t id, const std::string& names, uint32_t flags = 0) {
        BaseMenu* menu;
        NewListMenu(&menu, ShortText("list"), id, flags);
        m_menus.push_back(menu);
        Fill(menu, names);
        return menu;
    }
    static void Fill(BaseMenu* menu, const std::string& names) {
        for (size_t at = 0; at < names.size();) {
            const size_t end = std::min(names.find(',', at), names.size());
            BaseMenuItem* item;
            NewListMenuItem(&item, ShortText(names.substr(at, end - at)), static_cast<uint64_t>(menu->Count()) + 101);
            MenuInsertItem(menu, item, kLastMenuItem);
            at = end + 1;
        }
    }
    static std::string Names(const BaseMenu* menu) {
        std::string names;
        for (int32_t i = 1; i <= menu->Count(); i++) {
            uint8_t name[256] = "\1~";
            if (menu->At(i)) MenuGetItemText(menu, i, name);
            names += (i > 1 ? "," : "") + StrOf(name);
        }
        return names;
    }

    void Do(std::function<void()> step) {
        m_steps.push_back([step] {
            step();
            return true;
        });
    }
    void Until(const std::function<bool()>& condition) { m_steps.push_back(condition); }
    void Wait(uint32_t ms) {
        auto start = std::make_shared<uint32_t>(0);
        Until([=] {
            if (!*start) *start = MilliSecs();
            return MilliSecs() - *start >= ms;
        });
    }
    void Begin() { WStartTimer(m_clock, 10, 1); }

    static Point Over(const BaseMenu* menu, int32_t item) {  // in the middle of an item
        Rect r = {};
        const_cast<BaseMenu*>(menu)->GetItemRect(item, &r);
        Point p;
        RectCentroid(&r, &p);
        if (menu->window) WLocalToGlobal(menu->window, &p);
        return p;
    }
    static void Move(Point to) {
        XWarpPointer(gDisplay, 0, DefaultRootWindow(gDisplay), 0, 0, 0, 0, to.h, to.v);
        XSync(gDisplay, 0);
    }
    static void Button(int type, Point where, unsigned button = Button1, uint32_t time = MilliSecs()) {
        Move(where);
        WindHandle at = WFirstWindow();
        for (Rect r; at; at = WNextWindow(at)) {
            if (!WGetXWindow(at) || !WIsVisible(at)) continue;
            WGetContentRect(at, &r);
            if (DPtInRect(PackPoint(where), &r)) break;
        }
        XEvent event = {};
        event.xbutton.type = type;
        event.xbutton.window = WGetXWindow(at ? at : s_outside);
        Rect r;
        WGetContentRect(at ? at : s_outside, &r);
        event.xbutton.x = where.h - r.left;
        event.xbutton.y = where.v - r.top;
        event.xbutton.button = button;
        event.xbutton.state = type == ButtonRelease ? 0x80u << button : 0;
        event.xbutton.time = time;
        XSendEvent(gDisplay, event.xbutton.window, 0, 0, &event);
        XSync(gDisplay, 0);
    }
    static void Click(Point where) {
        Button(ButtonPress, where);
        Button(ButtonRelease, where);
    }
    void Key(KeySym symbol, unsigned state = 0) {
        for (const int type : {KeyPress, KeyRelease}) {
            XEvent event = {};
            event.xkey.type = type;
            event.xkey.display = gDisplay;
            event.xkey.window = WGetXWindow(m_panel);
            event.xkey.keycode = XKeysymToKeycode(gDisplay, symbol);
            event.xkey.state = state;
            event.xkey.time = MilliSecs() + (type == KeyRelease);
            XSendEvent(gDisplay, event.xkey.window, 0, 0, &event);
        }
        XSync(gDisplay, 0);
    }

    WindHandle m_clock, m_panel;
    std::vector<BaseMenu*> m_menus;
    static inline WindHandle s_outside;  // gets what happens beside all windows

private:
    void RunStep() {
        if (m_steps.empty()) return;
        XSync(gDisplay, 0);
        // Timers are also due between events, on a busy machine even between those of one click.
        if (!XEventsQueued(gDisplay, QueuedAlready)) {
            Step step = m_steps.front();
            if (step()) m_steps.pop_front();
        }
        if (!m_steps.empty()) WStartTimer(m_clock, 10, 1);
    }
    std::deque<Step> m_steps;
};
