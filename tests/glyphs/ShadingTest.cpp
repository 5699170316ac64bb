/*
 * Checks mixed colours as numbers, then paints pipes, gradients, bends and smooth lines on a 40 by
 * 40 pixmap and reads single pixels back. Most tests count the different colours along a row or
 * column, since the exact shades matter less than whether they change, stay or leave the white
 * ground showing.
 */
#include "glyphs/Shading.h"

#include <cstring>
#include <set>

#include "QXManager/ColorPixels.h"
#include "QXManager/PixmapFixture.h"
#include "mgcore/MemoryManager.h"

namespace {

struct ShadingTest : PixmapFixture<40, 40> {
    // Takes h before v, the other way round from Point and Rect.
    static uint32_t At(int h, int v) {
        XImage* image = XGetImage(gDisplay, gPort.drawable, h, v, 1, 1, AllPlanes, ZPixmap);
        const auto color = uint32_t(XGetPixel(image, 0, 0) & 0xFFFFFF);
        XDestroyImage(image);
        return color;
    }
};

// Its light shade has a hue of nearly 360 degrees and its dark one of 0: between them lies no cyan.
TEST(ShadesTest, AMixOfHuesGoesTheShortWayRound) {
    // Halfway between the two hues as plain numbers would be about 180 degrees, which is cyan.
    // Going the short way keeps red high and the other two channels near zero.
    const uint32_t mixed = MixShades(0xFF0002, 0xFF0200, 0.5);
    EXPECT_GT(mixed >> 16, 0xF0u);
    EXPECT_LT(mixed & 0xFFFF, 0x0400u);
    EXPECT_EQ(0xBF4040u, MixShades(0x808080, 0xFF0000, 0.5) & 0xFFFFFF);  // a gray takes the other's hue
    EXPECT_EQ(kNoColor, Shades(kNoColor).mid);
}

TEST_F(ShadingTest, PipesAreLightestAlongTheirAxis) {
    const Shades shades(0x4080C0);
    ShadePipe({0, 0, 40, 40}, kUprightShape, shades, 5);
    EXPECT_EQ(shades.mid, At(0, 20));
    EXPECT_EQ(shades.light, At(20, 20));
    EXPECT_NE(0xFFFFFFu, At(39, 39));
    std::set<uint32_t> row, column;
    for (int i = 0; i < 40; i++) {
        // An upright pipe changes its shade across, along h, and keeps it from top to bottom.
        row.insert(At(i, 7));
        column.insert(At(7, i));
    }
    EXPECT_EQ(1u, column.size());
    EXPECT_GT(row.size(), 15u);

    Clear();
    GradientBands({5, 5, 10, 10}, 0x123456, 0xFFFFFF, kLevelShape, -3);  // one band
    EXPECT_EQ(At(5, 5), At(9, 9));
    EXPECT_EQ(0xFFFFFFu, At(10, 9));
}

TEST_F(ShadingTest, DisplaysWithAPaletteMixItsColors) {
    const AutoDSHandle<> palette(DSNewHClr(4 + 221 * 8));
    // The first 216 entries are a cube of six levels per channel, 51 apart, and five grays from 25
    // to 229 follow. Entry 37, for example, has levels 1, 0 and 1, which is 0x330033. Each entry
    // takes the same colour in both of its words.
    for (int index = 0; index < 221; index++) {
        const auto level = [=](int place) { return uint32_t(index / place % 6 * 51); };
        const uint32_t gray = uint32_t(index - 216) * 51 + 25;
        const uint32_t color = index < 216 ? level(36) << 16 | level(6) << 8 | level(1) : gray * 0x10101;
        for (int word : {0, 4}) memcpy(*palette.Get() + 4 + index * 8 + word, &color, sizeof color);
    }
    ASSERT_EQ(0, DSetAppColors(palette.Get(), palette.Get(), nullptr));
    gPort.depth = 8;
    GradientBands({0, 0, 40, 40}, 0, 0xFFFFFF, kLevelShape, 5);
    // The palette is global. It is taken out again so that it doesn't stay in force for later
    // tests.
    gAppPalette = nullptr;
    int plain = 0, mixed = 0;
    for (int h = 0; h < 40; h++) {
        // The gradient runs along h, so a column of one colour hit a palette entry directly, and
        // one with several was mixed from entries.
        std::set<uint32_t> column;
        for (int v = 0; v < 8; v++) column.insert(At(h, v));
        (column.size() == 1 ? plain : mixed)++;
    }
    EXPECT_GT(plain, 10);
    EXPECT_GT(mixed, 10);
}

TEST_F(ShadingTest, BendsHaveNoGapsAndARoundCorner) {
    SweepShade({0, 0, 40, 40}, 0, 0, kRightShape, Shades(0x4080C0), 5);
    for (int i = 0; i < 40; i++) {
        EXPECT_NE(0xFFFFFFu, At(i, 2)) << i;
        EXPECT_NE(0xFFFFFFu, At(38, i)) << i;
        EXPECT_NE(0xFFFFFFu, At(i, i)) << i;
    }
    // Seen from the upper right corner this pixel is about 54 away, while both ends of the
    // diagonal are 39. A quarter round of radius 40 covers those and leaves this one white.
    EXPECT_EQ(0xFFFFFFu, At(1, 38));
}

TEST_F(ShadingTest, SlantedLinesAreSmoothAndLevelOnesCrisp) {
    // Points are v, h. The slanted line stays within rows 2 to 12 and the level one near row 30,
    // so the two groups of rows below don't mix.
    const Point slanted[] = {{2, 2}, {12, 37}}, level[] = {{30, 2}, {30, 37}};
    DSelectNormPen(0, 0);
    DSmoothPolyLine(slanted, 1);
    DSmoothPolyLine(level, 1);
    std::set<uint32_t> upper, lower;
    for (int h = 0; h < 40; h++) {
        for (int v = 0; v < 15; v++) upper.insert(At(h, v));
        for (int v = 28; v < 33; v++) lower.insert(At(h, v));
    }
    EXPECT_GT(upper.size(), 4u);
    // Just the line and the ground: a level line must not get the in-between shades of smoothing.
    EXPECT_EQ(2u, lower.size());
}

}  // namespace
