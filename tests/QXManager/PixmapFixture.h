// A white pixmap as the port.
#pragma once
#include <gtest/gtest.h>

#include "DebugCapture.h"
#include "QXManager/Colors.h"
#include "QXManager/DrawProcs.h"
#include "QXManager/Pens.h"
#include "XServer.h"
#include "windows/Display.h"
#include "windows/X11.h"

template <int width, int height>
struct PixmapFixture : testing::Test {
    void SetUp() override {
        ASSERT_TRUE(StartXServer());
        ASSERT_EQ(0, WOpenDisplay());
        gPort = {};
        // Drawing goes by gPort, so image, kind, depth and bounds have to be there before
        // DSetDrawProcs. Bounds are top, left, bottom, right, hence the height comes first.
        gPort.image = 1;
        gPort.kind = kPixmapImage;
        gPort.depth = gVisualFormat.depth;
        gPort.bounds = {0, 0, height, width};
        gPort.drawable =
            XCreatePixmap(gDisplay, DefaultRootWindow(gDisplay), width, height, static_cast<unsigned>(gPort.depth));
        DrawMgrInit();
        DSetDrawProcs();
        DSetClip(nullptr);
        Clear();
        DMoveTo(0, 0);
    }
    void TearDown() override {
        // Also runs when SetUp has failed. Without a display there is nothing to undo.
        if (!gDisplay) return;
        DrawMgrExit();
        if (gPort.clipRegion) DDestroyRgn(gPort.clipRegion);
        XFreePixmap(gDisplay, gPort.drawable);
        // Emptied before DSetDrawProcs, so that no procedure is left for a pixmap that is gone.
        gPort = {};
        DSetDrawProcs();
        WCloseDisplay();
        gDisplayColors = {};
    }

    static void Clear() {
        const Rect all = DMapRectToQX(&gPort.bounds);
        DSelectNormPen(0xFFFFFF, 0xFFFFFF);
        DPaintRect(&all);
        // Tests start with a black pen, not the white one used for clearing.
        DSelectNormPen(0, 0);
    }
};
