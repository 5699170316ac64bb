/*
 * Draws glyphs by number on a small pixmap and judges them by the pixels read back, or asks their
 * images directly through requests. Drawn clears the pixmap, draws one glyph in kBounds and
 * returns the pixels row by row, so pictures can be compared as plain vectors. White stands for
 * untouched ground throughout. Some tests switch the port to black and white before they draw.
 */
#include "glyphs/Glyphs.h"

#include <algorithm>
#include <set>
#include <vector>

#include "QXManager/Images.h"
#include "QXManager/ImagesPriv.h"
#include "QXManager/PixmapFixture.h"

namespace {

struct GlyphsTest : PixmapFixture<60, 50> {
    // Top, left, bottom, right: rows 10 to 39 and columns 15 to 44. That leaves a margin on each
    // side in which stray pixels show, and puts the middle at row 25, column 30.
    static constexpr Rect kBounds = {10, 15, 40, 45};

    // The fill goes into the upper half of a colour pair and the frame into the lower. It is 64
    // bits wide so that the shift by 32 keeps it. The pixel at row v and column h is element v *
    // 60 + h of the result.
    static std::vector<unsigned long> Drawn(int32_t glyph, uint64_t fill = 0x9BC3E6) {
        Clear();
        IDraw(GetGlyphImage(glyph), nullptr, &kBounds, fill << 32 | 0x606060, uint64_t{0xFFFFFF} << 32);
        XImage* image = XGetImage(gDisplay, gPort.drawable, 0, 0, 60, 50, AllPlanes, ZPixmap);
        std::vector<unsigned long> pixels;
        for (int v = 0; v < 50; v++)
            for (int h = 0; h < 60; h++) pixels.push_back(XGetPixel(image, h, v) & 0xFFFFFF);
        XDestroyImage(image);
        return pixels;
    }
};

// Behind these stand some that are a little larger than they are told, like the selected tab.
constexpr int32_t kLastOfButtons = 101;

TEST_F(GlyphsTest, EveryNumberHasAnImageAndButtonsStayInTheirBounds) {
    EXPECT_EQ(0, GetGlyphImage(kFirstGlyph - 1));
    EXPECT_EQ(0, GetGlyphImage(kLastGlyph + 1));
    for (int32_t glyph = kFirstGlyph; glyph <= kLastGlyph; glyph++) {
        ASSERT_NE(0, GetGlyphImage(glyph)) << glyph;
        const std::vector<unsigned long> pixels = Drawn(glyph);
        // The glyphs above the limit have been drawn by now, so they still have to get through the
        // drawing itself.
        if (glyph > kLastOfButtons) continue;
        int outside = 0;
        for (int v = 0; v < 50; v++)
            for (int h = 0; h < 60; h++)
                outside +=
                    !DPtInRect(PackPoint({int16_t(v), int16_t(h)}), &kBounds) && pixels[size_t(v * 60 + h)] != 0xFFFFFF;
        EXPECT_EQ(0, outside) << glyph;
    }
}

TEST_F(GlyphsTest, StatesLookDifferent) {
    const struct {
        const char* what;
        int32_t off, on;
    } cases[] = {{"round push button", 42, 45},
                 {"square push button", 51, 54},
                 {"upright switch", 62, 63},
                 {"level switch", 60, 61},
                 {"toggle", 66, 67},
                 {"round lamp", 84, 85},
                 {"square lamp", 88, 89},
                 {"button with lamp", 90, 91},
                 {"desktop's button", 272, 274},
                 {"radio button", 292, 293},
                 {"check box", 296, 297},
                 {"arrow button", 144, 145},
                 {"flat arrow button", 774, 775},
                 {"triangle", 102, 103},
                 {"right triangle", 122, 123},
                 {"sheet", 240, 241},
                 {"path", 244, 270},
                 {"symbol button", 778, 779},
                 {"slide pointer", 780, 781},
                 {"flat check box", 782, 783},
                 {"slide switch", 821, 824},
                 {"tag", 375, 395},
                 {"pipe", 740, 741},
                 {"bend", 316, 317},
                 {"valve", 304, 308},
                 {"hopper", 352, 354},
                 {"line", 367, 368},
                 {"arrow", 501, 503},
                 {"rendered field", 535, 536},
                 {"rendered switch", 435, 436},
                 {"folder button", 397, 398}};
    for (const auto& c : cases) {
        const std::vector<unsigned long> off = Drawn(c.off);
        // Without this, a glyph that draws nothing would pass as different from its other state.
        EXPECT_NE(off, std::vector<unsigned long>(off.size(), 0xFFFFFF)) << c.what;
        EXPECT_NE(off, Drawn(c.on)) << c.what;
    }
}

// Some signs are images of the resource file.
TEST_F(GlyphsTest, AllButMissingImagesShowSomething) {
    // Compared as whole sets, so the test fails when another glyph turns blank and also when one
    // of these begins to show something.
    const std::set<int32_t> empty = {494, 495, 496};
    std::set<int32_t> found;
    const std::vector<unsigned long> nothing(60 * 50, 0xFFFFFF);
    for (int32_t glyph = kFirstGlyph; glyph <= kLastGlyph; glyph++)
        if (Drawn(glyph) == nothing) found.insert(glyph);
    EXPECT_EQ(empty, found);
}

TEST_F(GlyphsTest, FlatShapesWithoutFillHaveNothingBlack) {
    for (int32_t glyph = 757; glyph <= 769; glyph++) {
        const std::vector<unsigned long> pixels = Drawn(glyph, kNoColor);
        // The frame is 0x606060, so a pixel of 0 could only come from a missing fill that was
        // painted as black.
        EXPECT_EQ(0, std::count(pixels.begin(), pixels.end(), 0)) << glyph;
    }
}

TEST_F(GlyphsTest, SystemBoxesAreWhiteInBlackAndWhite) {
    gPort.mono = 1;
    // Element 25 * 60 + 30 is the middle of the bounds, where the bluish fill must have given way
    // to white.
    for (const int32_t glyph : {379, 491, 492}) EXPECT_EQ(0xFFFFFFu, Drawn(glyph)[25 * 60 + 30]) << glyph;
}

TEST_F(GlyphsTest, PipesAreRoundInBlackAndWhite) {
    // Looks for black, other, black, other at a distance of 1 along a row or 60 down a column. The
    // loop stops 4 steps short of the end, so at + 3 * step stays inside the vector. Black means
    // exactly 0, so the gray of the frame doesn't count.
    const auto hasDots = [](int32_t glyph) {  // somewhere every other pixel is black
        const std::vector<unsigned long> pixels = Drawn(glyph);
        const auto isBlack = [&](size_t at) { return !pixels[at]; };
        for (const size_t step : {1, 60})
            for (size_t at = 0; at + 4 * step < pixels.size(); at++)
                if (isBlack(at) && !isBlack(at + step) && isBlack(at + 2 * step) && !isBlack(at + 3 * step))
                    return true;
        return false;
    };
    for (const int32_t glyph : {740, 742, 312, 316, 322}) {
        // Drawn in colour first, to show that the dots come from the black and white mode and not
        // from the glyph's shape.
        gPort.mono = 0;
        EXPECT_FALSE(hasDots(glyph)) << glyph;
        gPort.mono = 1;
        EXPECT_TRUE(hasDots(glyph)) << glyph;
    }
}

TEST_F(GlyphsTest, PressedButtonsOfTheDesktopAreFilledUpToTheirFrame) {
    for (const int32_t glyph : {274, 275}) {
        const std::vector<unsigned long> pixels = Drawn(glyph);
        // Compares the middle with row 11, column 16, which is one pixel in from the upper left
        // corner of the bounds.
        EXPECT_EQ(pixels[25 * 60 + 30], pixels[11 * 60 + 16]) << glyph;
    }
}

// Panels squeeze their parts to nothing, and leave out either colour.
TEST_F(GlyphsTest, AllDrawInAnySizeWithAnyColors) {
    constexpr uint32_t kGray = 0x606060;
    // Heights by widths: nothing at all, 1 by 1, 2 by 3, 4 by 40 and 48 by 3. Only the return code
    // is checked, so this is about getting through, not about looks.
    for (const Rect& r : {Rect{5, 5, 5, 5}, {5, 5, 6, 6}, {5, 5, 7, 8}, {5, 5, 9, 45}, {1, 9, 49, 12}}) {
        for (const auto& [frame, fill] : {std::pair{kGray, kGray}, {kNoColor, kGray}, {kGray, kNoColor}}) {
            for (int32_t glyph = kFirstGlyph; glyph <= kLastGlyph; glyph++) {
                // The request takes a pointer to a rectangle that it may write to, so each glyph
                // gets a fresh copy. The pointer is set again before the second request for the
                // same reason.
                Rect own = r;
                ProcImageParams params = {};
                params.rect = &own;
                params.foreColor = frame;
                params.backColor = fill;
                EXPECT_EQ(0, IProcImageRequest(GetGlyphImage(glyph), kProcDraw, &params)) << glyph;
                params.rect = &own;
                EXPECT_EQ(0, IProcImageRequest(GetGlyphImage(glyph), kProcHitPoint, &params)) << glyph;
            }
        }
    }
}

TEST_F(GlyphsTest, RoundOnesAreHitWhereTheyAreRound) {
    const auto hit = [](int32_t glyph, Point p) {
        Rect r = kBounds;
        ProcImageParams params = {};
        params.rect = &r;
        params.point = PackPoint(p);
        EXPECT_EQ(0, IProcImageRequest(GetGlyphImage(glyph), kProcHitPoint, &params));
        return params.result != 0;
    };
    constexpr int32_t kOvalGlyph = 21, kBoxGlyph = 9, kOvalFrameGlyph = 36;
    // Points are v, h. From the middle at 25, 30 the oval reaches 15 pixels. The corner is 14 away
    // in both directions, almost 20 in all, and so inside the box but not the oval. The edge is 14
    // to the left and lies on the ring. Column 45 is the right bound itself, which no longer
    // belongs to the box.
    const Point corner = {11, 16}, middle = {25, 30}, edge = {25, 16}, outside = {25, 45};
    EXPECT_TRUE(hit(kBoxGlyph, corner));
    EXPECT_FALSE(hit(kBoxGlyph, outside));
    EXPECT_FALSE(hit(kOvalGlyph, corner));
    EXPECT_TRUE(hit(kOvalGlyph, middle));
    EXPECT_TRUE(hit(kOvalFrameGlyph, edge));
    EXPECT_FALSE(hit(kOvalFrameGlyph, middle));
}

}  // namespace
