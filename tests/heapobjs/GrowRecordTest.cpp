/*
 * Checks how a rectangle is resized under the limits of a GrowRecord. The table test puts the
 * wished change into grow.deltas, calls SizeObjectRect, then compares the new rectangle and the
 * deltas, which the call has cut down to what it granted. Rectangles read top, left, bottom,
 * right, so the third delta is for the height and the fourth for the width.
 */
#include "heapobjs/GrowRecord.h"

#include <gtest/gtest.h>

#include "DebugCapture.h"
#include "heapobjs/RectText.h"

namespace {

// With direction 0xF0 both sides move, and the bottom or right takes the odd pixel: 5 more in
// height turn 10..60 into 8..63. With the aspect kept, the smaller scale wins: 20 each way on 50
// by 100 would be 40% and 20%, so 10 and 20 are granted.
TEST(GrowRecordTest, AnObjectGrowsAsFarAsItsRecordAllows) {
    const struct {
        const char* what;
        Rect object, deltas;
        uint16_t modifiers;
        uint32_t direction;
        const char *result, *granted;
    } cases[] = {
        {"plainly", {0, 0, 50, 100}, {0, 0, 5, 7}, 0, 0, "0 0 55 107", "0 0 5 7"},
        {"around its middle", {10, 10, 60, 110}, {0, 0, 5, -5}, 0, 0xF0, "8 12 63 107", "0 0 5 -5"},
        {"at the upper left", {10, 10, 60, 110}, {0, 0, 5, 5}, 0, 0x50, "5 5 60 110", "0 0 5 5"},
        {"not below its least size", {0, 0, 50, 100}, {0, 0, -90, -95}, 0, 0, "0 0 10 20", "0 0 -40 -80"},
        {"not above its largest", {0, 0, 50, 100}, {0, 0, 32000, 32000}, 0, 0, "0 0 1000 1000", "0 0 950 900"},
        {"by whole steps", {0, 0, 50, 100}, {0, 0, 13, -13}, 3, 0, "0 0 58 92", "0 0 8 -8"},
        {"with its aspect", {0, 0, 50, 100}, {0, 0, 20, 20}, 8, 0, "0 0 60 120", "0 0 10 20"},
        {"both ways or not at all", {0, 0, 50, 100}, {0, 0, 0, 20}, 8, 0, "0 0 50 100", "0 0 0 0"},
        {"one way", {0, 0, 50, 100}, {0, 0, 20, 20}, 0x10, 0, "0 0 50 120", "0 0 0 20"},
    };
    for (const auto& c : cases) {
        GrowRecord grow = {};
        grow.growable = 1;
        grow.minHeight = 10;
        grow.minWidth = 20;
        grow.maxHeight = grow.maxWidth = 1000;
        grow.verticalStep = grow.horizontalStep = 8;
        grow.modifiers = c.modifiers;
        grow.deltas = c.deltas;
        Rect r = c.object;
        SizeObjectRect(&r, r, grow, c.direction);
        EXPECT_EQ(c.result, Text(r)) << c.what;
        EXPECT_EQ(c.granted, Text(grow.deltas)) << c.what;
    }
}

TEST(GrowRecordTest, TheLeastSizeMayBeThatOfARectangle) {
    // r is 30 high and 20 wide, so only its width is raised to 25. The height of huge is 65535,
    // more than an int16_t holds, and has to stop at 32767.
    const Rect r = {10, 10, 40, 30}, huge = {-32768, 0, 32767, 5};
    GrowRecord grow = {};
    const auto least = [&](const Rect* from) {
        MinSizeFromRect(grow, from, 25, 25);
        return std::pair{grow.minWidth, grow.minHeight};
    };
    EXPECT_EQ((std::pair<int16_t, int16_t>{25, 30}), least(&r));
    EXPECT_EQ((std::pair<int16_t, int16_t>{25, 25}), least(nullptr));
    EXPECT_EQ((std::pair<int16_t, int16_t>{25, 32767}), least(&huge));
}

TEST(GrowRecordTest, OneWithoutASizeBecomesAPixelWhenItKeepsItsAspect) {
    DebugCapture reports;
    GrowRecord grow = {};
    grow.deltas = {0, 0, 10, 10};
    // A height of 0 leaves no aspect to keep, so the growable case below ends as one pixel at the
    // upper left corner, although the rectangle was 45 wide.
    Rect r = {5, 5, 5, 50};
    SizeObjectRect(&r, r, grow, 0);
    EXPECT_EQ("5 5 5 50", Text(r));  // it can't grow
    grow.growable = 1;
    grow.modifiers = GrowRecord::kKeepAspect;
    SizeObjectRect(&r, r, grow, 0);
    EXPECT_EQ("5 5 6 6", Text(r));
    EXPECT_TRUE(reports.Has(kDWarn, "Bounds are invalid"));
}

}  // namespace
