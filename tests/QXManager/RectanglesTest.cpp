/*
 * Checks 16-bit rectangle arithmetic down to its rounding, saturation and handling of empty input.
 * A Rect lists top, left, bottom, right, a Point lists v before h, and the bottom and right edges
 * lie just outside the area. The tests are independent, but within one a variable often carries a
 * result into the next check, so the order of lines matters. The helpers at the top let gtest
 * compare whole values and print them on failure.
 */
#include "QXManager/Rectangles.h"

#include <gtest/gtest.h>

#include <ostream>

// Global scope matters: gtest finds operator== and PrintTo through the namespace of Rect and
// Point, so it would miss them in the unnamed one below.
static bool operator==(const Rect& a, const Rect& b) {
    return DEqualRect(&a, &b) != 0;
}
static bool operator==(const Point& a, const Point& b) {
    return a.v == b.v && a.h == b.h;
}
static void PrintTo(const Rect& r, std::ostream* out) {
    *out << r.top << ' ' << r.left << ' ' << r.bottom << ' ' << r.right;
}
static void PrintTo(const Point& p, std::ostream* out) {
    *out << p.v << ' ' << p.h;
}

namespace {

PackedPoint At(int16_t v, int16_t h) {
    return PackPoint({v, h});
}

TEST(RectanglesTest, EdgesAndPoints) {
    const Rect r = {10, 20, 30, 50};
    EXPECT_TRUE(DPtInRect(At(10, 20), &r) && DPtInRect(At(29, 49), &r));
    EXPECT_FALSE(DPtInRect(At(30, 20), &r) || DPtInRect(At(10, 50), &r));
    Point p;
    // Pinning ends on the last point inside, so h 99 becomes 49, not the excluded edge 50.
    DPinRect(At(-5, 99), &r, &p);
    EXPECT_EQ((Point{10, 49}), p);
    Rect reached = r;
    DPtAndRect(At(5, 60), &reached);
    EXPECT_EQ((Rect{5, 20, 30, 60}), reached);
    const Rect cell = {0, 0, 10, 10};
    // Cells are counted by rounding down, not towards zero: -11 / 10 gives -2, and -1 gives -1
    // rather than sharing cell 0.
    const struct { int16_t h, column; } cells[] = {{-11, -2}, {-10, -1}, {-1, -1}, {0, 0}, {9, 0}, {10, 1}};
    for (const auto& c : cells) {
        DPtToCell(At(0, c.h), &cell, &p);
        EXPECT_EQ(c.column, p.h) << c.h;
    }
    EXPECT_EQ(At(30, 25), DRectExitPt(At(20, 25), At(99, 25), &r));
    EXPECT_EQ(At(20, 50), DRectExitPt(At(20, 25), At(20, 99), &r));
    // The diagonal meets the bottom edge after 10 steps, at v 30 and h 30 + 10 = 40.
    EXPECT_EQ(At(30, 40), DRectExitPt(At(20, 30), At(40, 50), &r));
    EXPECT_EQ(At(0, 0), DRectExitPt(At(0, 0), At(20, 25), &r));
}

TEST(RectanglesTest, CommonAreas) {
    Rect a = {0, 0, 10, 10}, b = {5, 20, 15, 30}, out;
    // The columns are apart, so right would be 10, left of 20; it is raised to 20, which leaves a
    // width of zero.
    EXPECT_EQ(0, DSectRect(&a, &b, &out));
    EXPECT_EQ((Rect{5, 20, 10, 20}), out);
    b = {5, 5, 15, 15};
    EXPECT_EQ(1, DSectRect(&a, &b, nullptr));
    EXPECT_EQ(1, DSectRect(&a, &b, &b));
    EXPECT_EQ((Rect{5, 5, 10, 10}), b);
    const Rect empty = {7, 7, 7, 9};
    DUnionRect(&empty, &a);
    EXPECT_EQ((Rect{0, 0, 10, 10}), a);
    a = empty;
    DUnionRect(&b, &a);
    EXPECT_EQ(b, a);
    EXPECT_EQ(kTopLeft, DSharedCorner(&a, &a));
    EXPECT_EQ(kNoCorner, DSharedCorner(&a, nullptr));
}

TEST(RectanglesTest, MovesAndSizes) {
    Rect r = {0, 32760, 10, 32766};
    // The horizontal distance comes first. Both 32770 and 32776 stop at 32767 instead of wrapping,
    // so the width of 6 is lost.
    DOffsetRect(&r, 10, 0);
    EXPECT_EQ((Rect{0, 32767, 10, 32767}), r);
    r = {0, 0, 6, 6};
    DInsetRect(&r, 5, 5);
    EXPECT_EQ((Rect{5, 5, 1, 1}), r);
    r = {-3, -3, 0, 0};
    Point centre;
    // The middle, -1.5, rounds down to -2; centring then moves the edges by 2, from -3 and 0 to -1
    // and 2.
    RectCentroid(&r, &centre);
    EXPECT_EQ((Point{-2, -2}), centre);
    CenterRect(&r);
    EXPECT_EQ((Rect{-1, -1, 2, 2}), r);
    const Rect bounds = {0, 0, 100, 100};
    r = {90, 90, 250, 120};
    PinRectInRect(&bounds, &r);
    EXPECT_EQ((Rect{0, 70, 160, 100}), r);  // too high: by its top
    const Rect small = {0, 0, 2, 2};
    r = {10, 10, 11, 10};
    // Scaling by 2/100 would flatten the height of 1 to nothing, so it is held at 1, while a width
    // of zero stays zero.
    DMapRect(&r, &bounds, &small);
    EXPECT_EQ((Rect{0, 0, 1, 0}), r);

    const struct {
        Rect size, bounds, expected;
    } fits[] = {{{0, 0, 100, 200}, {0, 0, 100, 100}, {25, 0, 75, 100}},
                {{0, 0, 1000, 1}, {0, 0, 10, 10}, {0, 4, 10, 6}},
                {{0, 0, 4, 4}, {0, 0, 10, 10}, {3, 3, 7, 7}}};
    for (const auto& f : fits) {
        DFitRectAspect(&f.size, &f.bounds, &r);
        EXPECT_EQ(f.expected, r);
    }
    r = {0, 0, 100, 100};
    const Rect unit = {0, 0, 20, 20};
    // The side becomes 80, four units of 20, with 10 left over on either side.
    DScaleRectToFit(&r, &unit);
    EXPECT_EQ((Rect{10, 10, 90, 90}), r);
}

TEST(RectanglesTest, QuarterTurns) {
    const Point origin = {0, 0};
    Point p = {0, 10};
    // Direction 0 takes (v, h) to (-h, v), a quarter turn anticlockwise on the screen; direction 1
    // undoes it.
    DRotatePt(&p, &origin, 0);
    EXPECT_EQ((Point{-10, 0}), p);
    DRotatePt(&p, &origin, 1);
    EXPECT_EQ((Point{0, 10}), p);
    Rect r = {0, 0, 10, 20};
    for (int i = 0; i < 4; i++) DRotateRectAbout(&r, &origin, 1);
    EXPECT_EQ((Rect{0, 0, 10, 20}), r);
    DRotateRectAbout(&r, &origin, 0);
    EXPECT_EQ((Rect{-20, 0, 0, 10}), r);
}

}  // namespace
