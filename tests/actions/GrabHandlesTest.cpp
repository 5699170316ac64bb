/*
 * Checks where the handles of a shape lie and which of them a mouse position hits: a line is taken
 * by its two ends, while rectangles and ovals offer none.
 */
#include "actions/GrabHandles.h"

#include <gtest/gtest.h>

#include "heapobjs/RectText.h"

namespace {

TEST(GrabHandlesTest, OnlyLinesAreTakenByTheirHandles) {
    const Rect bounds = {10, 20, 110, 220};
    const struct {
        ShapeKind kind;
        int32_t count;
        Rect firstHandle, lastPoints;  // the first point and the last
    } cases[] = {
        {kRectangleShape, 0, {9, 19, 15, 25}, {10, 20, 110, 220}},
        {kOvalShape, 0, {}, {24, 49, 95, 190}},
        {kLineShape, 2, {7, 17, 13, 23}, {10, 20, 110, 220}},
        {kNoShape, 0, {}, {}},
    };
    for (const auto& c : cases) {
        ShapeHandles its;
        EXPECT_EQ(c.count, HandleGeometry(&its, bounds, c.kind, kUsualHandleSize)) << c.kind;
        EXPECT_EQ(Text(c.firstHandle), Text(its.handles[0])) << c.kind;
        // A line's last point is at index 1, that of the others at 3. An oval's points lie on its
        // curve: 60 - 50 * 0.707 gives 24 and 60 + 50 * 0.707 gives 95.
        const Point last = its.points[c.kind == kLineShape ? 1 : 3];
        EXPECT_EQ(Text(c.lastPoints), Text({its.points[0].v, its.points[0].h, last.v, last.h})) << c.kind;
    }
}

TEST(GrabHandlesTest, TheHandleUnderTheMouse) {
    // Top is greater than bottom, so this is a start and an end and must not be put in order.
    const Rect upwards = {110, 20, 10, 220};  // a line's ends
    const HandleInfo line = {kLineShape, 4};
    EXPECT_EQ(0, HitHandle({110, 21}, upwards, 0, line, 0));
    EXPECT_EQ(1, HitHandle({9, 219}, upwards, 0, line, 0));
    EXPECT_EQ(-1, HitHandle({60, 120}, upwards, 0, line, 0));
    EXPECT_EQ(-1, HitHandle({110, 21}, upwards, 0, line, 0x20)) << "its owner sizes it";
    EXPECT_EQ(-1, HitHandle({110, 21}, upwards, 0, ImageHandleInfo(0, 1), 0)) << "a rectangle";
}

}  // namespace
