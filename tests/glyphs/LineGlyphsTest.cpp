/*
 * Checks the images of lines: how they store their end points, what bounds they give and where
 * they are hit. The fixture sends its requests through one parameter block, so results of one
 * request, such as the flattened data or the rectangle, are there for the next. The last tests
 * call the functions that build and map the polygons of a line, without any image.
 */
#include "glyphs/LineGlyphs.h"

#include <gtest/gtest.h>

#include <array>

#include "DebugCapture.h"
#include "glyphs/Glyphs.h"
#include "heapobjs/PanelImages.h"
#include "mgcore/MemoryManager.h"

namespace {

constexpr int32_t kLevelLine = 367, kBroadLine = 237;

struct LineGlyphsTest : testing::Test {
    LineGlyphsTest() { params.rect = &r; }
    ~LineGlyphsTest() override { IRelease(image); }
    int32_t Ask(uint32_t request) { return IProcImageRequest(image, request, &params); }
    // The end points belong to the image, so the tests move those of a duplicate, not those of the
    // image GetGlyphImage returns. Whoever calls this releases it.
    static int32_t OwnImage(int32_t glyph) {
        int32_t own;
        EXPECT_EQ(0, IDuplicate(GetGlyphImage(glyph), &own));
        return own;
    }
    const int32_t image = OwnImage(kLevelLine);
    Rect r = {0, 0, 10, 20};
    ProcImageParams params = {};
};

TEST_F(LineGlyphsTest, StoredStateComesBackAndAShortOneChangesNothing) {
    ASSERT_EQ(0, Ask(kProcInit));
    ASSERT_EQ(0, Ask(kProcFlatten));
    const AutoDSHandle<> stored(params.flatData);
    ASSERT_EQ(12, DSGetHandleSize(stored.Get()));
    const uint8_t expected[] = {0, 3, 0, 1, 0, 4, 0, 0, 0, 4, 0, 19};
    EXPECT_TRUE(std::equal(expected, expected + 12, *stored.Get()));

    // Moves the ends away from the stored ones first. Otherwise a refused state and a restored one
    // would look the same.
    params.point1 = PackPoint({7, 7});
    params.point2 = PackPoint({9, 9});
    ASSERT_EQ(0, Ask(kProcSetEndPoints));
    EXPECT_EQ(0, DSSetHandleSize(stored.Get(), 11));
    // Eleven bytes are one too few. The request must refuse them before it touches anything, so
    // the first end keeps its v of 7.
    EXPECT_EQ(1, Ask(kProcUnflatten));
    Point ends[2];
    IProcImagePoints(image, ends, nullptr);
    EXPECT_EQ(7, ends[0].v);
    // Growing the handle doesn't bring back the byte that was cut off, so it is written again. It
    // is the low byte of the second end's h.
    EXPECT_EQ(0, DSSetHandleSize(stored.Get(), 12));
    (*stored.Get())[11] = 19;
    EXPECT_EQ(0, Ask(kProcUnflatten));
    IProcImagePoints(image, ends, nullptr);
    EXPECT_EQ(19, ends[1].h);
}

TEST_F(LineGlyphsTest, BoundsHoldTheWholeLineAndHitsAreNearIt) {
    const int32_t broad = OwnImage(kBroadLine);
    IProcImageSetWords(broad, PackPoint({50, 10}), PackPoint({10, 50}), &r);
    EXPECT_LE(r.left, 10);
    // The right bound is exclusive: a line that reaches column 50 needs at least 51.
    EXPECT_GE(r.right, 51);
    const auto hit = [&](Point p) { return IPtInImage(PackPoint(p), broad, &r); };
    // The line runs where v + h is 60. So 30, 30 is on it, 31, 31 about 1.4 pixels off, and 15, 15
    // about 21.
    EXPECT_TRUE(hit({30, 30}));
    EXPECT_TRUE(hit({31, 31}));
    EXPECT_FALSE(hit({15, 15}));
    IRelease(broad);
}

TEST_F(LineGlyphsTest, AtTheEdgeOfAllCoordinatesBoundsStayBounds) {
    IProcImageSetWords(image, PackPoint({-32768, -32768}), PackPoint({32767, 32767}), &r);
    // An exclusive bound past 32767 would be 32768, which an int16 can't hold, so the bounds must
    // stop at the limit and not wrap round.
    EXPECT_TRUE(DEqualRect(&r, std::array{Rect{-32768, -32768, 32767, 32767}}.data()));
    // Starts at 7 so that the clearing on failure can be seen.
    int32_t stored = 7;
    EXPECT_NE(0, LoadPanelImage(nullptr, INT32_MIN, &stored)) << "a number that files can hold";
    EXPECT_EQ(0, stored);
}

// Arrows: what the body leaves to the head, and its corners.
TEST(LinePolysTest, HeadsLieAtTheEnds) {
    const Point from = {20, 0}, to = {20, 100};
    EXPECT_EQ(0, MakeLinePolys(from, to, 1, 0, true, false).count);
    const PolyList arrow = MakeLinePolys(from, to, 4, 0x100, true, false);
    ASSERT_EQ(2, arrow.count);
    // The body ends at 89, while the head runs from its tip at 100 back to 88. They overlap by
    // one, which leaves no gap between them.
    EXPECT_EQ(89, arrow.points[2].h);
    EXPECT_EQ(100, arrow.points[5].h);
    EXPECT_EQ(88, arrow.points[6].h);
    const PolyList notched = MakeLinePolys(from, to, 4, 0xB00, true, false);
    ASSERT_EQ(3, notched.count);
    EXPECT_EQ(4, notched.records[1].corners);
    EXPECT_EQ(15, notched.pointCount);
}

TEST(LinePolysTest, AFlatLineLiesInTheMiddleOfAnotherPlace) {
    PolyList list = MakeLinePolys({5, 0}, {5, 10}, 2, 0, true, false);
    Point end = {5, 10};
    // The old place has no height, so v can't be scaled by it. The line goes to the middle of rows
    // 105 to 124 instead, at 114, while h doubles from 10 to 20.
    MapPolyList(&list, {5, 0, 5, 10}, {105, 0, 125, 20}, &end, nullptr);
    EXPECT_EQ(114, end.v);
    EXPECT_EQ(20, end.h);
}

}  // namespace
