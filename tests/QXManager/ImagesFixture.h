// A window of 40 by 40 pixels on a display, drawn on through an image.
#pragma once
#include <gtest/gtest.h>

#include "DebugCapture.h"
#include "QXManager/Colors.h"
#include "QXManager/DrawProcs.h"
#include "QXManager/ImagesPriv.h"
#include "QXManager/Pens.h"
#include "XServer.h"
#include "windows/Display.h"
#include "windows/Windows.h"
#include "windows/X11.h"

// The window record is filled in by hand, and m_window is the handle to it. Tests draw with Paint
// on the current port, which is m_port unless they open another, and read the result back with
// Shown.
struct ImagesFixture : testing::Test {
    static constexpr int kSize = 40;

    void SetUp() override {
        // Screen is virtual, so a derived fixture can ask for another kind of display before the
        // server starts.
        ASSERT_TRUE(StartXServer(Screen()));
        ASSERT_EQ(0, WOpenDisplay());
        DrawMgrInit();
        ASSERT_EQ(kErrNone, InitImageTable(350));
        m_record.visible = 1;
        m_record.depth = static_cast<int16_t>(gVisualFormat.depth);
        m_record.contentRect = {0, 0, kSize, kSize};
        m_record.xWindow = XCreateSimpleWindow(gDisplay, DefaultRootWindow(gDisplay), 0, 0, kSize, kSize, 0, 0, 0);
        XSetWindowAttributes attributes;
        // Keeps a window manager from moving or framing the window, which would change what is
        // read back.
        attributes.override_redirect = 1;
        XChangeWindowAttributes(gDisplay, m_record.xWindow, CWOverrideRedirect, &attributes);
        XMapWindow(gDisplay, m_record.xWindow);
        ASSERT_EQ(kErrNone, ICreateWindowImage(&m_port, m_window));
        // Paint draws on the current port, so the port must be set first. The white ground is what
        // tests see as '.'.
        ISetGPort(m_port, m_window);
        Paint({0, 0, kSize, kSize}, 0xFFFFFF);
    }
    void TearDown() override {
        // Without a display SetUp has got no further, and the calls below would have nothing to
        // work on.
        if (!gDisplay) return;
        // The port lets go of the window's image before the images are freed. The window follows,
        // and the display closes last.
        ISetGPort(0, nullptr);
        UninitImageMgr();
        XDestroyWindow(gDisplay, m_record.xWindow);
        for (Region region : {m_record.visibleRegion, m_record.clipRegion})
            if (region) DDestroyRgn(region);
        DrawMgrExit();
        WCloseDisplay();
        // The next test opens a display anew and must not find the colours of this one.
        gDisplayColors = {};
    }
    virtual int Screen() const { return 0; }

    static void Paint(const Rect& r, uint32_t color) {
        DSelectNormPen(color, color);
        DPaintRect(&r);
    }
    // What a drawable shows, a row for each line: '.' for white, '#' black, 'r', 'g' and 'b', '?' for others.
    static std::string Shown(unsigned long drawable, int width, int height) {
        std::string rows;
        // XGetImage waits for a reply, so the drawing requests sent before it are done by then.
        // The area must lie within the drawable, or X reports an error.
        XImage* image = XGetImage(gDisplay, drawable, 0, 0, unsigned(width), unsigned(height), AllPlanes, ZPixmap);
        for (int v = 0; v < height; v++, rows += '\n') {
            for (int h = 0; h < width; h++) {
                // Only the 24 colour bits count, as the byte above them may hold anything.
                switch (XGetPixel(image, h, v) & 0xFFFFFF) {
                    case 0xFFFFFF:
                        rows += '.';
                        break;
                    case 0x000000:
                        rows += '#';
                        break;
                    case 0xFF0000:
                        rows += 'r';
                        break;
                    case 0x00FF00:
                        rows += 'g';
                        break;
                    case 0x0000FF:
                        rows += 'b';
                        break;
                    default:
                        rows += '?';
                }
            }
        }
        XDestroyImage(image);
        return rows;
    }
    std::string Shown(int width, int height) const { return Shown(m_record.xWindow, width, height); }

    Wind_t m_record = {};
    // A handle is a pointer to a pointer, so one has to be kept in between.
    Wind_t* m_pointer = &m_record;
    WindHandle m_window = &m_pointer;
    int32_t m_port = 0;
};
