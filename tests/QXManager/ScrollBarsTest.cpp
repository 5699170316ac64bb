/*
 * Checks where the parts of a scroll bar lie, what a press or a drag on them answers, and which
 * pixels are drawn. The geometry is tested without a display. The other tests draw into a pixmap
 * of 100 by 100 with an upright bar along its left edge, mostly showing 10 of 40 units, so the
 * arrows take 0-16 and 84-100 and the thumb is 17 pixels long. A press keeps state between calls,
 * so each one must be followed by its weMouseUp.
 */
#include "QXManager/ScrollBars.h"

#include "PixmapFixture.h"
#include "mgcore/Settings.h"
#include "windows/EventQueue.h"

namespace {

std::string Spans(const SBarParts& parts) {  // of an upright bar
    std::string text;
    for (const Rect& r : {parts.arrow1, parts.track, parts.thumb, parts.arrow2})
        text += std::to_string(r.top) + "-" + std::to_string(r.bottom) + " ";
    return text;
}

TEST(ScrollBarGeometryTest, PlacesTheParts) {
    // With a bar of 100 by 16 the track is 68 long and the thumb 68 * 10 / 40 = 17. At the last
    // value, 30, it ends with the track: 84 - 17 = 67. In the bar of 40 the arrows shrink to 10,
    // the thumb of 16 leaves 4 pixels to move in, and value 2 of 3 puts it 2 pixels down, at 12.
    const struct {
        Rect r;
        int32_t value, visible, total;
        const char* expected;
    } cases[] = {
        {{0, 0, 100, 16}, 0, 10, 40, "0-16 16-84 16-33 84-100 "},
        {{0, 0, 100, 16}, 30, 10, 40, "0-16 16-84 67-84 84-100 "},
        {{0, 0, 40, 16}, 2, 1, 4, "0-10 10-30 12-28 30-40 "},  // the thumb is as long as the bar is wide
        {{0, 0, 20, 16}, 0, 1, 9, "0-5 5-15 5-10 15-20 "},
        {{0, 0, 100, 16}, 0, 10, 10, "0-0 0-0 0-0 0-0 "},
    };
    for (const auto& c : cases) EXPECT_EQ(c.expected, Spans(SBarGetRects(c.r, c.value, c.visible, c.total, true)));
}

struct ScrollBarsTest : PixmapFixture<100, 100> {
    int32_t Track(int32_t event, int16_t v, int32_t value) const {
        return TrackSBarEvent(&m_bar, PackPoint({v, 5}), event, value, 10, 40, nullptr, nullptr, 1, 0, 1);
    }
    unsigned long Pixel(int v, int h) const {
        XImage* image = XGetImage(gDisplay, gPort.drawable, h, v, 1, 1, AllPlanes, ZPixmap);
        const unsigned long pixel = XGetPixel(image, 0, 0);
        XDestroyImage(image);
        return pixel;
    }
    Rect m_bar = {0, 0, 100, 16};
};

TEST_F(ScrollBarsTest, SaysWhatThePressedPartDoes) {
    const struct {
        const char* what;
        int16_t at;
        int32_t expected;
    } cases[] = {
        {"the upper arrow", 3, 2}, {"above the thumb", 20, 6}, {"below it", 70, 7}, {"the lower arrow", 95, 3}};
    // At value 15 the thumb begins near 16 + 51 * 15 / 30 = 41, so 20 lies above it and 70 below.
    for (const auto& c : cases) {
        EXPECT_EQ(c.expected, Track(weMouseDown, c.at, 15)) << c.what;
        EXPECT_EQ(1, Track(weMouseIdle, c.at, 15)) << "it repeats later";
        EXPECT_EQ(0, Track(weMouseUp, c.at, 15)) << c.what;
        EXPECT_EQ(0, Track(weMouseIdle, c.at, 15)) << "the press has ended";
    }
    EXPECT_EQ(0, TrackSBarEvent(&m_bar, 0, weMouseDown, 0, 10, 10, nullptr, nullptr, 1, 0, 1)) << "nothing to scroll";
}

// Everything fits, and the arrow has scrolled back what was scrolled before.
TEST_F(ScrollBarsTest, AnArrowComesUpWhenNothingIsLeftToScroll) {
    const auto track = [this](int32_t event, int32_t value) {
        return TrackSBarEvent(&m_bar, PackPoint({3, 5}), event, value, 10, 10, nullptr, nullptr, 1, 0, 1);
    };
    DrawSBar(&m_bar, 0, 10, 10, nullptr, nullptr, 1, 0);
    const unsigned long released = Pixel(0, 0);
    EXPECT_EQ(2, track(weMouseDown, 1));
    EXPECT_NE(released, Pixel(0, 0));
    // The value is now 0 with 10 of 10 visible. The press must end here by itself, or the arrow
    // would stay drawn as pressed.
    EXPECT_EQ(0, track(weMouseIdle, 0));
    EXPECT_EQ(released, Pixel(0, 0));
    DrawSBar(&m_bar, 0, 10, 10, nullptr, nullptr, 1, 0);
    EXPECT_EQ(released, Pixel(0, 0));
}

TEST_F(ScrollBarsTest, UsersChooseTheColorOfItsButtons) {
    SetSetting(kScrollBarColor, 0x336699);
    DrawSBar(&m_bar, 0, 10, 40, nullptr, nullptr, 1, 0);
    // Changed again before the check, so that 0x336699 does not stay in the settings for later
    // tests.
    SetSetting(kScrollBarColor, 0x01000031);
    EXPECT_EQ(0x336699u, Pixel(25, 8) & 0xFFFFFF) << "the thumb";
}

TEST_F(ScrollBarsTest, OthersGiveItTheirColors) {
    constexpr uint32_t kBlue = 0x336699, kNone = 0x01000000;
    DrawSBar(&m_bar, 0, 10, 40, nullptr, &kBlue, 1, 0);
    EXPECT_EQ(kBlue, Pixel(25, 8) & 0xFFFFFF);
    EXPECT_NE(kBlue, Pixel(17, 8) & 0xFFFFFF) << "the second ring of its thumb";
    Clear();
    DrawSBar(&m_bar, 0, 10, 40, nullptr, &kNone, 1, 0);
    // Both rows lie between the thumb, which ends at 33, and the lower arrow at 84.
    for (const int v : {60, 61}) EXPECT_EQ(0xFFFFFFu, Pixel(v, 8) & 0xFFFFFF) << "there is no track";
}

TEST_F(ScrollBarsTest, FollowsTheDraggedThumb) {
    // A result below zero carries a position in its low 30 bits; others are part codes or 0, shown
    // here as -1.
    const auto position = [](int32_t result) { return result < 0 ? result & 0x3FFFFFFF : -1; };
    EXPECT_EQ(1, Track(weMouseDown, 20, 0));
    EXPECT_TRUE(SBarIsThumbTracking());
    EXPECT_EQ(-1, position(Track(weMouseIdle, 20, 0))) << "where it is";
    // The mouse has moved 26 pixels from the press. The thumb has 68 - 17 = 51 pixels for 30
    // values, and 26 * 30 / 51 gives 15. Positions beyond the ends are cut to 30 and 0.
    EXPECT_EQ(15, position(Track(weMouseMove, 46, 0)));
    EXPECT_EQ(30, position(Track(weMouseMove, 500, 15)));
    EXPECT_EQ(0, position(Track(weMouseMove, -500, 30)));
    EXPECT_EQ(0, Track(weMouseUp, 0, 0));
    EXPECT_FALSE(SBarIsThumbTracking());
}

TEST_F(ScrollBarsTest, DrawsOnlyWhatChanged) {
    DrawSBar(&m_bar, 0, 10, 40, nullptr, nullptr, 1, 0);
    const unsigned long arrow = Pixel(3, 3), thumb = Pixel(25, 5);
    EXPECT_NE(0xFFFFFFu, arrow & 0xFFFFFF);
    Clear();
    UpdateSBar(&m_bar, 0, 10, 40, 0, 10, 40, nullptr, nullptr, 1, 0);
    EXPECT_EQ(0xFFFFFFu, Pixel(25, 5) & 0xFFFFFF);
    // The first three numbers are the new state, the next three the old one. The pixmap was
    // cleared, so whatever is not white was drawn by this call.
    UpdateSBar(&m_bar, 30, 10, 40, 0, 10, 40, nullptr, nullptr, 1, 0);
    EXPECT_EQ(thumb, Pixel(75, 5));
    EXPECT_EQ(0xFFFFFFu, Pixel(3, 3) & 0xFFFFFF) << "the arrows stay as they are";
}

}  // namespace
