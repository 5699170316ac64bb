/*
 * Draws buttons, marks, progress bars, texts and simple shapes into a white pixmap and compares
 * single rows or pixels with what they should show. Row turns a row of pixels into letters, so an
 * expected picture can be written down as a string. Rectangles are given as top, left, bottom,
 * right, and their last row and column are one less than bottom and right.
 */
#include "QXManager/SystemLook.h"

#include "QXManager/Shapes.h"
#include "TextFixture.h"

namespace {

struct SystemLookTest : TextFixture {
    // '#' for the colour, of one row.
    static std::string Row(int v, int from, int to, uint32_t color) {
        std::string row;
        XImage* image = XGetImage(gDisplay, gPort.drawable, from, v, unsigned(to - from), 1, AllPlanes, ZPixmap);
        for (int h = 0; h < to - from; h++) row += (XGetPixel(image, h, 0) & 0xFFFFFF) == color ? '#' : '.';
        XDestroyImage(image);
        return row;
    }
};

TEST_F(SystemLookTest, ShowsMarks) {
    const Rect r = {20, 20, 33, 33};
    SysDrawRadioButton(&r, kSysOn);
    EXPECT_NE(std::string::npos, Row(26, 23, 30, 0).find("####"));
    SysDrawRadioButton(&r, kSysOff);
    EXPECT_EQ(".........", Row(26, 22, 31, 0));
    Rect square = {50, 20, 66, 36};
    SysDrawSquareMark(&square, false);
    // The mark is inset by 3 on each side of the 16 pixels, which leaves 10, from 23 to 33. The
    // function also changes the rectangle it was given, as the next check shows.
    EXPECT_EQ(".##########.", Row(58, 22, 34, 0));
    EXPECT_EQ(23, square.left);
    const Rect broad = {80, 20, 93, 140};  // as programs may size it
    SysDrawCheckBox(&broad, kSysOn);
    // The box is 120 wide, and its mark is looked for around the middle, 80.
    EXPECT_NE(std::string::npos, Row(86, 72, 88, 0).find("##"));
    EXPECT_EQ(std::string(120, '.'), Row(94, 20, 140, 0)) << "the mark stays in its box";
}

TEST_F(SystemLookTest, ArrowButtonsAreRaisedUntilTheyArePressed) {
    const Rect r = {20, 20, 36, 36};
    const auto brightness = [](int h, int v) {
        XImage* const image = XGetImage(gDisplay, gPort.drawable, h, v, 1, 1, AllPlanes, ZPixmap);
        const auto green = int(XGetPixel(image, 0, 0) >> 8 & 0xFF);
        XDestroyImage(image);
        return green;
    };
    SysDrawArrowFace(&r, false, 2);
    // The light falls from above and from the left. 35 is the last row and column of the button.
    EXPECT_GT(brightness(28, 21), brightness(28, 35));
    EXPECT_GT(brightness(21, 28), brightness(35, 28));
    SysDrawArrowFace(&r, true, 2);
    EXPECT_LE(brightness(28, 20), brightness(28, 35));
}

TEST_F(SystemLookTest, ProgressIsCutAtTheEnd) {
    const Rect r = {10, 10, 20, 50};
    uint32_t color = kNoColor + 8;
    // Replaces the value in place by a real colour, which Row can compare with pixels.
    DResolveColor(&color);
    SysDrawProgressChunks(&r, false);
    // Chunks of 6 pixels with gaps of 2 begin one pixel inside: 11-17, 19-25 and so on up to 49.
    // An upright bar counts in the same way from its bottom, so 48 is coloured and 42 lies in the
    // first gap.
    EXPECT_EQ(".######..######..######..######..######.", Row(15, 10, 50, color));
    Clear();
    const Rect upright = {10, 10, 50, 20};
    SysDrawProgressChunks(&upright, true);
    EXPECT_EQ("..........", Row(49, 10, 20, color));
    EXPECT_EQ("##########", Row(48, 10, 20, color));
    EXPECT_EQ("..........", Row(42, 10, 20, color));
    EXPECT_EQ("##########", Row(40, 10, 20, color));
}

TEST_F(SystemLookTest, DrawsTextOfPressedButtonsLower) {
    const Rect r = {10, 10, 30, 100}, lower = {11, 11, 31, 101};
    TextRecord* text = TNew(&r, 0, Bytes("Press"), 5, gStandardFonts.application, 0, kNoColor);
    SysDrawTextInLook(text, 0);
    const std::string normal = Shown(r);
    EXPECT_NE(std::string::npos, normal.find('#'));
    Clear();
    SysDrawTextInLook(text, 1);
    // The same picture, one pixel further down and to the right.
    EXPECT_EQ(normal, Shown(lower));
    TDispose(text);
}

TEST_F(SystemLookTest, ShapesHaveEdges) {
    const struct {
        Rect r;
        // An inset of 3 from both sides of a height of 5 would leave nothing, so it is reduced to
        // 1. A negative width makes the rectangle larger.
        int32_t width, expected, left;
    } insets[] = {
        {{0, 0, 5, 40}, 3, 1, 1}, {{0, 0, 3, 3}, 3, 0, 0}, {{0, 0, 20, 20}, 3, 3, 3}, {{0, 0, 9, 9}, -2, -2, -2}};
    for (const auto& c : insets) {
        Rect r = c.r;
        EXPECT_EQ(c.expected, InsetByBevel(&r, c.width));
        EXPECT_EQ(c.left, r.left);
    }
    const Rect r = {10, 10, 30, 30};
    DrawRect(&r, 0xFF0000, 0x0000FF, 0, 2, 0);
    EXPECT_EQ("..################..", Row(20, 10, 30, 0x0000FF));
    DrawRect(&r, 0xFF0000, 0x0000FF, kPlainShape, 2, 0);
    EXPECT_EQ("##................##", Row(20, 10, 30, 0xFF0000));
    DrawRect(&r, 0xFF0000, 0x0000FF, kSolidShape, 2, 0);
    EXPECT_EQ("####################", Row(20, 10, 30, 0xFF0000));

    Point corners[3];
    const Rect square = {0, 0, 10, 10};
    ASSERT_TRUE(MakeTri(&square, kUpShape, corners));
    // The far corners are at 9, the last pixel inside, not at 10.
    EXPECT_EQ(PackPoint({9, 0}), PackPoint(corners[0]));
    EXPECT_EQ(PackPoint({0, 5}), PackPoint(corners[1]));
    EXPECT_EQ(PackPoint({9, 9}), PackPoint(corners[2]));
    DebugCapture reports;
    const Rect empty = {};
    EXPECT_FALSE(MakeTri(&empty, kUpShape, corners));
    EXPECT_TRUE(reports.Has(kDPrintf, "MakeTri empty rect"));
}

}  // namespace
