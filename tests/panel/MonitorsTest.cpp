// Where windows open and stay when there are two monitors.
#include "Monitors.h"

#include "AppTexts.h"
#include "QXManager/ConfigUITypes.h"
#include "dialogs/Alerts.h"
#include "dialogs/DialogUser.h"
#include "dialogs/Dialogs.h"
#include "heapobjs/OHExtension.h"
#include "panel/WindowState.h"
#include "qxrt/Help.h"
#include "vi/VIFactory.h"

namespace {

class MonitorsThreadTest : public DialogUserTest {
protected:
    bool StartDisplay() const override { return StartMonitors(); }

    // Names the monitor that holds the whole content of the window. One that lies across both or
    // outside them gives its place and size instead, which then show in the failure message.
    static std::string MonitorOf(WindHandle window) {
        Rect r;
        WGetContentRect(window, &r);
        const bool isOnMain = DRectInRect(&r, &kMainMonitor), isOnSmall = DRectInRect(&r, &kSmallMonitor);
        return isOnMain    ? "main"
               : isOnSmall ? "small"
                           : "none: " + std::to_string(r.left) + "," + std::to_string(r.top) + " " +
                                 std::to_string(RectWidth(&r)) + "x" + std::to_string(RectHeight(&r));
    }
    std::unique_ptr<VirtualInstrument> m_vi;
    // Replaces the VI of the call before, so an extension or window taken from the earlier panel
    // must not be used afterwards.
    ObjectHeap* NewPanel() {
        m_vi.reset(CreateVI(kStandardVI, {}, nullptr));
        MakeFullPanel(*m_vi);
        return m_vi->GetFPHeap();
    }
    WindHandle Open() {
        EXPECT_TRUE(OpenFrontPanel(m_vi.get(), true));
        WindowsFixture::Pump();
        return HeapGetWindow(m_vi->GetFPHeap());
    }
    // The panel and its window have to go before the base class takes down what they were opened
    // on.
    void TearDown() override {
        m_vi.reset();
        DialogUserTest::TearDown();
    }
};

// Points are vertical first. {300, 499} and {300, 500} lie on either side of the border, yet {50,
// 450} belongs to the main monitor: distance decides, not the side. The point at 32767 would show
// a distance that wraps in 16 bits.
TEST_F(MonitorsThreadTest, APointBelongsToTheNearestOne) {
    const struct {
        Point point;
        const Rect& monitor;
    } kCases[] = {{{300, 499}, kSmallMonitor}, {{300, 500}, kMainMonitor},    {{0, 0}, kSmallMonitor},
                  {{50, 450}, kMainMonitor},   {{900, 100}, kSmallMonitor},   {{-40, 900}, kMainMonitor},
                  {{300, 2000}, kMainMonitor}, {{300, -2000}, kSmallMonitor}, {{32767, 32767}, kMainMonitor}};
    for (const auto& c : kCases) {
        Rect r;
        WGetScreenRect(c.point, &r);
        EXPECT_TRUE(DEqualRect(&c.monitor, &r)) << c.point.v << ' ' << c.point.h;
    }
}

TEST_F(MonitorsThreadTest, WhatHasNoPlaceOpensOnTheMainOne) {
    const AppTexts texts;
    // Set before the question is asked, because AskUser returns only when it has been answered.
    // Escape chooses Cancel, the button with index 0.
    Answer([](WindHandle alert) {
        EXPECT_EQ("main", MonitorOf(alert)) << "a question";
        Press(alert, vkEscape);
    });
    EXPECT_EQ(0, AskUser("Stop it?", {"Cancel", "Run"}, 1));
    ObjectHeap* const dialog = LoadEngineDialog(1800, nullptr, nullptr);
    ASSERT_TRUE(dialog);
    EXPECT_EQ("main", MonitorOf(HeapGetWindow(dialog))) << "a dialog";
    DlgUnload(dialog);

    HeapExtension(NewPanel())->pBounds = {};
    EXPECT_EQ("main", MonitorOf(Open())) << "a panel";
    HeapExtension(NewPanel())->pRuntimeType = kRunCentered;
    // Opened without the run look, which is switched on afterwards: that step has to centre the
    // window.
    ASSERT_TRUE(OpenFrontPanel(m_vi.get(), false));
    SetVIWindowState(m_vi->GetFPHeap(), kEnterRunLook);
    EXPECT_EQ("main", MonitorOf(HeapGetWindow(m_vi->GetFPHeap()))) << "a program's panel";
}

TEST_F(MonitorsThreadTest, TheHelpWindowComesBackToWhereItsUserLeftIt) {
    ASSERT_EQ(0, GetConfigUITypesService()->Acquire());  // its place is a setting
    const auto open = [] {
        uint8_t on = 1;
        ControlHelpWindow(nullptr, &on);
        // The help window isn't handed out, so it is looked for as the first visible window that
        // stays on top. The result is null if there is none.
        WindHandle help = WFirstWindow();
        while (help && !(WGetStyle(help) & kOnTopStyle && WIsVisible(help))) help = WNextWindow(help);
        return help;
    };
    const WindHandle first = open();
    ASSERT_TRUE(first);
    EXPECT_EQ("main", MonitorOf(first));
    WMove(first, 50, 250);
    // The place has to outlive the window, since the second one is made anew.
    WDestroy(first);
    const WindHandle second = open();
    ASSERT_TRUE(second);
    EXPECT_EQ("small", MonitorOf(second));
    WDestroy(second);
    GetConfigUITypesService()->Release();
}

TEST_F(MonitorsThreadTest, PanelsOfAMissingOneOpenAndRunInFullView) {
    const struct {
        Point saved;
        const char* monitor;
    } kCases[] = {{{100, 3000}, "main"}, {{900, 100}, "small"}, {{50, -3000}, "small"}, {{2000, 3000}, "main"}};
    for (const auto& c : kCases) {
        OHExtension& opened = *HeapExtension(NewPanel());
        opened.origin = c.saved;
        EXPECT_EQ(c.monitor, MonitorOf(Open())) << "opened at " << c.saved.v << ' ' << c.saved.h;
        ClosePanel(m_vi->GetFPHeap());
        WindowsFixture::Pump();
        // The window was moved into view, but the saved origin stays as it was.
        EXPECT_TRUE(opened.origin.v == c.saved.v && opened.origin.h == c.saved.h) << "it may be there again";
        OHExtension& run = *HeapExtension(NewPanel());
        // Begins at the left edge of the main monitor, so the answer "small" proves that the run
        // look moved the window to the stored place.
        run.origin = {50, 500};
        const WindHandle window = Open();
        run.pRuntimeType = kRunAtPlace;
        run.pUseStoredPos = 1;
        run.pRuntimeTop = c.saved.v;
        run.pRuntimeLeft = c.saved.h;
        SetVIWindowState(m_vi->GetFPHeap(), kEnterRunLook);
        EXPECT_EQ(c.monitor, MonitorOf(window)) << "run at " << c.saved.v << ' ' << c.saved.h;
    }
}

TEST_F(MonitorsThreadTest, APanelKeepsItsShareOfTheScreenWhereItIs) {
    constexpr uint16_t kFollowsScreen = 0x400;
    // One place on the small monitor and one on the main one; the main one's size counts for both.
    for (const Point place : {Point{250, 50}, Point{300, 900}}) {
        OHExtension& panel = *HeapExtension(NewPanel());
        panel.origin = place;
        m_vi->windowFlags |= kFollowsScreen;
        panel.screenRes = {600, 600};
        const WindHandle window = Open();
        const std::string monitor = MonitorOf(window);
        Rect r;
        WGetContentRect(window, &r);
        EXPECT_EQ(200, RectWidth(&r)) << "that of the main monitor hasn't changed";
        // Each drawing scales the panel by 600 over the size put in here: 200 becomes 133 at 900
        // and 200 again at 400. After two such pairs the width must be exactly 200, so rounding
        // may not add up.
        for (const int16_t before : {900, 400, 900, 400}) {  // a projector comes and goes
            panel.screenRes = {before, before};
            WInvalRect(window, nullptr);
            WindowsFixture::Pump();
        }
        WGetContentRect(window, &r);
        EXPECT_EQ(200, RectWidth(&r));
        // Vertical first: the height grows by 600/400 from 100 to 150, the width by 600/300 from
        // 200 to 400.
        panel.screenRes = {400, 300};
        // The new size is worked out when the window is drawn, so it has to be made invalid and
        // the events pumped before measuring.
        WInvalRect(window, nullptr);
        WindowsFixture::Pump();
        WGetContentRect(window, &r);
        EXPECT_NEAR(150, RectHeight(&r), 2);
        EXPECT_NEAR(400, RectWidth(&r), 2);
        EXPECT_EQ(monitor, MonitorOf(window));
    }
}

}  // namespace
