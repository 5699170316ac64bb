/*
 * Draws with the fixture's Paint on a window and on pixmaps, and checks by the pixels read back
 * where the drawing landed. IOpen makes an image the current port and keeps the earlier one in a
 * save record, and IClose with that same record brings port, window, origin and clip back.
 */
#include "ImagesFixture.h"

namespace {

using ImagePortsTest = ImagesFixture;

TEST_F(ImagePortsTest, WindowsAreDrawnOnInTheirCoordinatesAndClip) {
    // Rects run top, left, bottom, right. With this origin the point (100, 200) is the window's
    // first pixel, so the clip leaves rows 1 and 2 and columns 1 to 3.
    WSetOrigin(m_window, {100, 200});
    const Rect all = {100, 200, 140, 240}, clip = {101, 201, 103, 204};
    WClipSave save;
    WSetClipRect(&clip, &save);
    Paint(all, 0);
    EXPECT_EQ(".....\n.###.\n.###.\n.....\n", Shown(5, 4));

    // Left 203 is column 3, the only one inside both clips.
    const Rect limit = {0, 203, 200, 300};  // both apply
    WLimitClip(&limit, nullptr);
    Paint(all, 0xFF0000);
    EXPECT_EQ(".....\n.##r.\n.##r.\n.....\n", Shown(5, 4));
    // The record was filled before the first clip was set, so this one call undoes both.
    WRestoreClip(&save);
    Paint(all, 0x0000FF);
    EXPECT_EQ("bb\n", Shown(2, 1));
}

TEST_F(ImagePortsTest, ImagesAreDrawnOnBetweenOpenAndClose) {
    const Rect clip = {1, 1, 30, 30}, bounds = {100, 50, 102, 54};
    WSetClipRect(&clip, nullptr);
    WSetOrigin(m_window, {0, 0});
    int32_t pixmap;
    ASSERT_EQ(kErrNone, ICreatePixmap(m_window, &bounds, 0, &pixmap, 0));

    IPortSave save;
    IOpen(pixmap, &save);
    Point origin;
    DGetOrigin(&origin);
    EXPECT_EQ(100, origin.v);
    EXPECT_EQ(50, origin.h);
    EXPECT_EQ(m_window, gWindowBehindImage.window);
    Paint(bounds, 0xFFFFFF);
    Paint({101, 51, 200, 53}, 0x00FF00);
    EXPECT_EQ("....\n.gg.\n", Shown(gPort.drawable, 4, 2));

    IPortSave inner;  // an icon cannot be drawn on: everything stays, also when it is closed
    int32_t family;
    ASSERT_EQ(kErrNone, ICreateIconFamily(&family));
    {
        DebugCapture capture;
        IOpen(family, &inner);
        EXPECT_TRUE(capture.Has(kDWarn, "Can't open this kind of image."));
    }
    IClose(family, &inner);
    EXPECT_EQ(pixmap, gPort.image);

    IClose(pixmap, &save);
    int32_t image;
    WindHandle window;
    IGetGPort(&image, &window);
    EXPECT_EQ(m_port, image);
    EXPECT_EQ(m_window, window);
    EXPECT_EQ(nullptr, gWindowBehindImage.window);
    EXPECT_EQ(0, m_record.ownPort);
    Paint({0, 0, 40, 40}, 0);  // clipped as before
    EXPECT_EQ("...\n.##\n", Shown(3, 2));
    EXPECT_EQ(kErrNone, IRelease(pixmap));
}

TEST_F(ImagePortsTest, ImagesOfFewerColorsAreDrawnOnInTheDisplaysOwn) {
    const Rect bounds = {0, 0, 2, 4};
    // Shown looks for full RGB values, which palette indices of 4 or 8 bits would not give.
    for (const int32_t depth : {4, 8}) {
        int32_t pixmap;
        ASSERT_EQ(kErrNone, ICreatePixmap(m_window, &bounds, depth, &pixmap, 0));
        IPortSave save;
        IOpen(pixmap, &save);
        Paint(bounds, 0xFF0000);
        Paint({0, 1, 1, 3}, 0x00FF00);
        EXPECT_EQ("rggr\nrrrr\n", Shown(gPort.drawable, 4, 2)) << depth;
        IClose(pixmap, &save);
        EXPECT_EQ(kErrNone, IRelease(pixmap));
    }
}

}  // namespace
