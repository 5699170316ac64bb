/*
 * Checks that copied images equal their originals and outlive them, that masks mark opaque pixels,
 * and that tiles keep to a fixed grid. Images are built by the two helpers, drawn to the window
 * and read back as text, one letter for each pixel: '.' is white, '#' black, and r, g and b are
 * the colors. The images in use are counted before and after the copies, so a reference left over
 * shows up as well.
 */
#include "ImagesFixture.h"
#include "QXManager/Colors.h"
#include "mgcore/MemoryManager.h"

namespace {

constexpr ColorPair kPlain = uint64_t{0xFFFFFF} << 32;

struct ImageCopiesTest : ImagesFixture {
    // The 128 bytes are 32 rows of 32 one-bit pixels, so the first byte covers the eight leftmost
    // pixels of the top row.
    static int32_t NewIcon(uint8_t firstPixels) {
        UHandle data = DSNewHClr(128);
        (*data)[0] = firstPixels;
        int32_t icon;
        EXPECT_EQ(kErrNone, ICreateDataImage(kIcon1, data, &icon));
        return icon;
    }
    int32_t NewPixmap(uint32_t color) const {
        const Rect bounds = {0, 0, 2, 2};
        int32_t pixmap;
        EXPECT_EQ(kErrNone, ICreatePixmap(m_window, &bounds, 0, &pixmap, 0));
        IPortSave save;
        IOpen(pixmap, &save);
        Paint(bounds, color);
        IClose(pixmap, &save);
        return pixmap;
    }
    static bool Equal(int32_t a, int32_t b) {
        int32_t equal = -1;
        EXPECT_EQ(kErrNone, ICompare(a, b, &equal));
        return equal;
    }
};

TEST_F(ImageCopiesTest, CopiesLookTheSameAndLiveOn) {
    const Rect bounds = {0, 0, 3, 3}, part = {0, 0, 1, 2};
    const int32_t others = ICountImagesInUse();
    int32_t family, picture, piece;
    ASSERT_EQ(kErrNone, ICreateIconFamily(&family));
    ASSERT_EQ(kErrNone, ISetIconFamily(family, NewIcon(0xF0), 0, 0));
    const int32_t pixmap = NewPixmap(0x00FF00), base = NewPixmap(0xFF0000);
    ASSERT_EQ(kErrNone, ICreateSubImage(base, &part, &piece));
    ASSERT_EQ(kErrNone, ICreatePict(nullptr, &bounds, 0, nullptr, 0, &picture));
    ISetImageRecordedFlag(pixmap, true);  // so the picture has a copy of its own
    Region region = DRectRgn(&part);
    IPortSave save;
    IOpen(picture, &save);
    const Rect to = {1, 1, 3, 3};
    IDraw(pixmap, nullptr, &to, kPlain, kPlain);
    DSelectNormPen(0x0000FF, 0);
    DPaintRgn(region);
    IClose(picture, &save);
    DDestroyRgn(region);
    EXPECT_EQ(0, IGetUsedInQXPict(pixmap));

    // The order matters: the pixmap is released before the picture that drew it is copied, and the
    // picture comes last because its pixels are checked after the loop.
    for (const int32_t image : {NewIcon(0x81), family, pixmap, piece, picture}) {
        const uint32_t kind = IGetImageType(image);
        int32_t copy;
        ASSERT_EQ(kErrNone, IDuplicate(image, &copy)) << kind;
        EXPECT_TRUE(Equal(image, copy)) << kind;
        ASSERT_EQ(kErrNone, IRelease(image)) << kind;
        // White wipes out what the previous image left, so that the check below can't pass on old
        // pixels.
        Paint({0, 0, 40, 40}, 0xFFFFFF);
        Rect r;
        IGetRect(copy, &r);
        IDraw(copy, nullptr, &r, kPlain, kPlain);
        EXPECT_NE("...\n...\n...\n", Shown(3, 3)) << kind;
        EXPECT_EQ(kErrNone, IRelease(copy)) << kind;
    }
    EXPECT_EQ("bb.\n.gg\n.gg\n", Shown(3, 3));  // of the picture, the last one
    EXPECT_EQ(others + 1, ICountImagesInUse());  // the base
    int32_t cursor, copy;
    ASSERT_EQ(kErrNone, ICreateSystemCursor(1, &cursor));
    DebugCapture capture;
    EXPECT_EQ(kErrBadArg, IDuplicate(cursor, &copy));
    EXPECT_FALSE(Equal(NewPixmap(0xFF0000), NewPixmap(0x0000FF)));
    EXPECT_FALSE(Equal(NewIcon(1), NewIcon(2)));
}

TEST_F(ImageCopiesTest, MasksTellWhatIsOpaque) {
    const Rect r = {0, 0, 32, 32};
    const int32_t icon = NewIcon(0xA0);
    int32_t solid;
    UHandle mask;
    ASSERT_EQ(kErrNone, IIsSolid(icon, &r, kPlain, kPlain, &mask, &solid));
    EXPECT_TRUE(solid);
    // Without a background color the 0 bits are transparent, so the mask repeats the icon's bits:
    // 0xA0 for the first row, and 0 in byte 4, where the second row starts.
    ASSERT_EQ(kErrNone, IIsSolid(icon, &r, uint64_t{kNoColor} << 32, kPlain, &mask, &solid));
    EXPECT_FALSE(solid);
    ASSERT_NE(nullptr, mask);
    EXPECT_EQ(128, DSGetHandleSize(mask));
    EXPECT_EQ(0xA0, (*mask)[0]);
    EXPECT_EQ(0, (*mask)[4]);
    DSDisposeHandle(mask);
}

TEST_F(ImageCopiesTest, TilesLieOnAGrid) {
    const Rect clip = {1, 1, 4, 4};
    WSetClipRect(&clip, nullptr);
    const int32_t tile = NewPixmap(0);
    IPortSave save;
    IOpen(tile, &save);
    Paint({0, 0, 1, 1}, 0xFF0000);
    IClose(tile, &save);
    // The red corner of the 2 by 2 tile lands on (2, 2), at even coordinates. Tiles are thus
    // counted from the origin; counted from the corner of the clip, red would be at (1, 1).
    ITileImage(tile, &clip);
    EXPECT_EQ(".....\n.###.\n.#r#.\n.###.\n", Shown(5, 4));
}

}  // namespace
