/*
 * Checks how parts move and grow when the rectangle that they refer to changes.
 * AdjustRectForResize works on one rectangle, from the old and new reference and the part's flags;
 * ResizeDDOParts applies such flags to the parts of a control, going from each master to those
 * that follow it. Much of it is about rounding and about limits: halves must not add up over many
 * small steps, and coordinates must stay within 16 bits.
 */
#include "heapobjs/ResizeParts.h"

#include <gtest/gtest.h>

#include <memory>

#include "actions/PanelClick.h"
#include "heapobjs/PanelState.h"
#include "heapobjs/RectText.h"
#include "vi/VIFactory.h"

namespace {

TEST(ResizePartsTest, PartsFollowTheEdgesThatTheirFlagsName) {
    // The reference is 40 high and 80 wide. In the middle case it grows by 40 and 80, so the part
    // moves by half of that, 20 and 40. In proportion, both sizes double, and with them the part's
    // offsets of 10 and 20 and its size of 20 by 40.
    constexpr Rect kOld = {100, 100, 140, 180};
    const struct {
        const char* what;
        uint32_t howGrow;
        Rect reference, part, expected;
    } cases[] = {
        {"nothing", 0, {110, 110, 150, 190}, {110, 110, 120, 130}, {110, 110, 120, 130}},
        {"a reference that only moves", kMoveWithLeft, {110, 90, 150, 170}, {110, 110, 120, 130}, {120, 100, 130, 120}},
        {"left and top edges", 0x5, {90, 95, 140, 180}, {110, 110, 120, 130}, {100, 105, 110, 125}},
        {"right and bottom edges", 0xA, {100, 100, 150, 200}, {110, 110, 120, 130}, {120, 130, 130, 150}},
        {"the middle", 0xF, {100, 100, 180, 260}, {115, 130, 125, 150}, {135, 170, 145, 190}},
        {"stretched", 0xF0, {90, 80, 150, 200}, {110, 110, 130, 170}, {100, 90, 140, 190}},
        {"in proportion", 0xF00, {100, 100, 180, 260}, {110, 120, 130, 160}, {120, 140, 160, 220}},
        {"taller and as much wider", 0x20C0, {100, 100, 150, 180}, {110, 110, 130, 150}, {110, 100, 140, 160}},
        {"large sizes keep their shape", 0x2030, {100, 100, 140, 380}, {100, 100, 400, 400}, {0, 100, 500, 600}},
        {"no further than there is room", 0x20, {100, 100, 140, 32767}, {0, 0, 9, 30000}, {0, 0, 9, 32767}},
    };
    for (const auto& c : cases) {
        Rect out;
        // The result tells whether the rectangle changed, which must agree with the table.
        EXPECT_EQ(Text(c.part) != Text(c.expected), AdjustRectForResize(kOld, c.reference, c.part, &out, c.howGrow))
            << c.what;
        EXPECT_EQ(Text(c.expected), Text(out)) << c.what;
    }
}

// As in a window that the user drags there and back.
TEST(ResizePartsTest, TextsStayInTheMiddleOfButtonsThatGrowPixelByPixel) {
    // Each step of one pixel moves the middle by half a pixel. Rounding every step the same way
    // would shift the text by 0 or 80 instead of 40. Odd and even lengths, and places just beside
    // the middle, try both ways of rounding.
    for (const int16_t length : {20, 21}) {
        for (const int16_t left : {28, 29, 30, 31, 32}) {
            const Rect start = {4, left, 20, int16_t(left + length)};
            Rect button = {0, 0, 24, 80}, text = start;
            const auto widen = [&](int16_t by) {
                // Both are copied first, because the text is the input and the output of the same
                // call.
                const Rect old = button, place = text;
                button.right += by;
                AdjustRectForResize(old, button, place, &text, 0xF);
            };
            for (int i = 0; i < 80; i++) widen(1);
            EXPECT_EQ(left + 40, text.left) << length;
            for (int i = 0; i < 80; i++) widen(-1);
            EXPECT_EQ(Text(start), Text(text));
        }
    }
}

TEST(ResizePartsTest, CoordinatesKeepTheirProportions) {
    EXPECT_EQ(32767, PinnedAdd16(INT32_MAX, 1));
    // Each case is old size, new size, coordinate, result. Halves go away from zero: 1 * 25 / 10 =
    // 2.5 gives 3, and -1 gives -3. An old size of 0 leaves the coordinate as it is instead of
    // dividing by it.
    const int32_t cases[][4] = {{80, 160, 40, 80}, {80, 120, 30, 45}, {80, 81, 80, 81}, {7, 7, 3, 3},
                                {10, 25, 1, 3},    {10, 25, -1, -3},  {0, 9, 4, 4},     {300, 500, 1, 2}};
    for (const auto& [from, to, value, expected] : cases)
        EXPECT_EQ(expected, ScaleCoordinate(from, to, value)) << value;
}

struct ResizedControlTest : testing::Test {
    Part* Add(int16_t id, int16_t master, uint16_t howGrow, Rect bounds) {
        Part* const part = AddPart<Part>(control, kPartClass, id, bounds);
        part->masterPart = master;
        part->howGrow = howGrow;
        return part;
    }
    // Has to stay before the control, whose initializer uses it.
    std::unique_ptr<VirtualInstrument> vi{CreateVI(kStandardVI, {}, nullptr)};
    Grouper* control = AddToPane<Grouper>(MakePanel(*vi), kGrouperClass, {0, 0, 40, 80});
};

TEST_F(ResizedControlTest, AControlTakesItsPartsAlong) {
    // The frame follows the control, and the other three follow the frame. The frame ends 20
    // larger both ways, so the text stretches along, the button moves right by 20, and the label
    // stays with the unmoved top left corner.
    Part* const frame = Add(kFramePart, 0, 0, {10, 0, 40, 60});
    Part* const text = Add(kTextPart, kFramePart, 0xF0, {12, 2, 38, 58});
    Part* const button = Add(kIncrementPart, kFramePart, kMoveWithRight | kMoveWithTop, {10, 60, 40, 80});
    Part* const label = Add(kLabelPart, kFramePart, kMoveWithLeft | kMoveWithTop, {0, 0, 10, 30});
    const Rect larger = {0, 0, 60, 100};
    EXPECT_EQ(0u, ResizeDDOParts(control, &larger, 0));
    EXPECT_EQ(0u, ResizeDDOParts(control, nullptr, kFramePart));
    EXPECT_EQ("10 0 60 80", Text(frame->bounds));
    EXPECT_EQ("12 2 58 78", Text(text->bounds));
    EXPECT_EQ("10 80 40 100", Text(button->bounds));
    EXPECT_EQ("0 0 10 30", Text(label->bounds));
    EXPECT_EQ("0 0 60 100", Text(control->bounds));
}

// A file can say that.
TEST_F(ResizedControlTest, PartsThatFollowEachOtherInACircleAreDoneOnce) {
    Part* const a = Add(kFramePart, kIncrementPart, kMoveWithRight, {0, 0, 10, 10});
    Part* const b = Add(kTextPart, kFramePart, kMoveWithRight, {0, 10, 10, 20});
    Add(kIncrementPart, kTextPart, kMoveWithRight, {0, 20, 10, 30});
    // The frame is changed by hand, so its rectangle from before has to be stored here first; the
    // difference of 5 is what the followers get. The text moves by 5 once, though the circle leads
    // back to the frame.
    gPanelState.lastRect = a->bounds;
    a->bounds.right += 5;
    EXPECT_EQ(0u, ResizeDDOParts(control, nullptr, kFramePart));
    EXPECT_EQ("0 15 10 25", Text(b->bounds));
}

}  // namespace
