// Windows on a display without a desktop. Every window writes what it gets into gLog: its name and the event's.
#pragma once
#include <gtest/gtest.h>

#include <functional>
#include <string>
#include <vector>

#include "XServer.h"
#include "mgcore/ServiceRegistry.h"
#include "qxrt/Time.h"
#include "windows/Display.h"
#include "windows/EventQueue.h"
#include "windows/MainLoop.h"
#include "windows/WindowManager.h"
#include "windows/Windows.h"
#include "windows/X11.h"

// One server and one set of statics serve a whole test, so a derived fixture changes only
// StartDisplay to run the same checks on another display.
struct WindowsFixture : testing::Test {
    void SetUp() override {
        ASSERT_TRUE(StartDisplay());
        ASSERT_EQ(0, GetMainLoopService()->Acquire());
        ASSERT_EQ(0, GetWindowManagerService()->Acquire());
        // The statics outlive a test, and a handler left by the last one would refer to locals
        // that are gone.
        s_log.clear();
        s_wanted.clear();
        s_onEvent = nullptr;
    }
    void TearDown() override {
        GetWindowManagerService()->Release();
        GetMainLoopService()->Release();
        EXPECT_EQ(nullptr, gDisplay);
    }
    virtual bool StartDisplay() const { return StartXServer(); }

    // Logs only the codes in s_wanted but hands every event to s_onEvent, so a test can act on
    // events that it doesn't log.
    static int32_t Handle(WEvent* event, uint64_t name, Wind_t*) {
        for (int32_t code : s_wanted)
            if (code == event->what) s_log += static_cast<char>(name) + std::to_string(code) + " ";
        return s_onEvent ? s_onEvent(event) : 0;
    }
    // Names are letters.
    static WindHandle Make(char name, uint32_t style, Rect r = {50, 40, 90, 100}, bool show = true) {
        return WCreateEx(style, nullptr, Handle, &r, 0, show, static_cast<uint64_t>(name), 0);
    }
    // XSync waits until the server has handled all requests, so that the events they cause are
    // there to be read. The last turn runs even when no event waited.
    static void Pump() {
        if (gDisplay) XSync(gDisplay, 0);
        while (WEventAvail()) WMainLoop(0, 1);
        WMainLoop(0, 1);
    }
    static bool PumpUntil(const std::function<bool()>& condition, uint32_t mostMs = 5000) {
        // The unsigned difference stays right when the count of milliseconds wraps to 0.
        for (const uint32_t start = MilliSecs(); !condition();) {
            if (MilliSecs() - start > mostMs) return false;
            WMainLoop(0, 1);
            WaitForWork(5);
        }
        return true;
    }
    static std::string Order() {  // of the windows that are no event handlers, from the front
        std::string names;
        for (WindHandle at = WFirstWindow(); at; at = WNextWindow(at))
            if (WGetStyle(at) != kEventHandlerStyle) names += static_cast<char>(WGetRefCon(at));
        return names;
    }
    // The window has to be on the screen and contain the point, else XGetImage gives an error and
    // no image.
    static uint32_t PixelAt(WindHandle window, int x, int y) {
        XImage* image = XGetImage(gDisplay, WGetXWindow(window), x, y, 1, 1, AllPlanes, ZPixmap);
        const auto pixel = static_cast<uint32_t>(XGetPixel(image, 0, 0) & 0xFFFFFF);
        XDestroyImage(image);
        return pixel;
    }

    static inline std::string s_log;
    static inline std::vector<int32_t> s_wanted;  // event codes
    static inline std::function<int32_t(WEvent*)> s_onEvent;
};
