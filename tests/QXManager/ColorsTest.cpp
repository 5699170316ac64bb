/*
 * Checks how color values are resolved, matched to a palette index and turned back, ordered for
 * the color menu, and lightened or darkened. Values with a zero top byte are plain red, green and
 * blue; a top byte of 1 marks a number to be looked up, or no color at all. The conversions depend
 * on the globals gDisplayColors, gAppPalette and gMenuColors8, so a test sets what it needs first
 * and these are reset afterwards.
 */
#include "QXManager/Colors.h"

#include <gtest/gtest.h>

#include <cstring>

#include "DebugCapture.h"
#include "mgcore/MemoryManager.h"

namespace {

struct ColorsTest : testing::Test {
    ~ColorsTest() override { gDisplayColors = {}; }
};

TEST_F(ColorsTest, SystemColorsAreResolved) {
    DebugCapture capture;
    // An unknown number, such as 0x01000041, returns 1 and leaves the low 24 bits as the color.
    const struct {
        uint32_t color, resolved;
        int32_t result;
    } cases[] = {
        {0x123456, 0x123456, 0},   {0x01000015, 0xCCCCCC, 0}, {0x01000000, 0x01000000, 0}, {0x01000038, 0x0000FF, 0},
        {0x0100002B, 0xFFFF80, 0}, {0x0100003E, 0xFFFFFF, 0}, {0x01000041, 0x000041, 1},   {0x02000005, 0x000005, 1},
    };
    for (const auto& c : cases) {
        uint32_t color = c.color;
        EXPECT_EQ(c.result, DResolveColor(&color)) << std::hex << c.color;
        EXPECT_EQ(c.resolved, color) << std::hex << c.color;
    }
    EXPECT_TRUE(capture.Has(kDWarnInternal, "bad reserved field in color.  Color = 0x02000005."));
}

TEST_F(ColorsTest, PensTakeOnlyColors) {
    const struct {
        uint32_t color, kept;
        bool valid;
    } cases[] = {
        {0xFFFFFF, 0xFFFFFF, true},   {0x1000000, 0x1000000, true},  {0x1000001, 0, false}, {0x1000002, 0, false},
        {0x1000040, 0x1000040, true}, {0x100003E, 0x100003E, false}, {0x1000041, 0, false}, {0x2000000, 0, false},
    };
    for (const auto& c : cases) {
        // Starts at 2, so the check fails if the function leaves it unset, whichever answer is
        // expected.
        uint8_t valid = 2;
        EXPECT_EQ(c.kept, DColorToPenColor(c.color, &valid)) << std::hex << c.color;
        EXPECT_EQ(c.valid, valid) << std::hex << c.color;
    }
}

TEST_F(ColorsTest, TheNearestOfThePalette) {
    // In the large palette the first 216 entries step each component by 0x33: 0x336699 is 1 * 36 +
    // 2 * 6 + 3 = 51. Some grays lie behind them, so 0x808080 gets 218. Depth 4 gives the small
    // palette's index even when the large one is set.
    const struct {
        uint32_t color;
        int32_t depth;
        bool large;
        uint32_t index;
    } cases[] = {
        {0x336699, 8, true, 51},  {0x808080, 8, true, 218}, {0x999999, 24, true, 129}, {0xFFFFFF, 8, true, 215},
        {0, 8, true, 0},          {0x1A1A19, 8, true, 216}, {0x191A1A, 8, true, 216},  {0x4C1919, 8, true, 36},
        {0x00194C, 8, true, 1},   {0x808080, 4, true, 62},  {0x808080, 8, false, 62},  {0x606060, 8, false, 126},
        {0xFFFFFF, 4, true, 124}, {0xE6E6E6, 8, true, 220}, {0x00FF00, 8, true, 30},
    };
    for (const auto& c : cases) {
        gDisplayColors.largePalette = c.large;
        EXPECT_EQ(c.index, DColorToIndex(c.color, c.depth, nullptr)) << std::hex << c.color << " at " << c.depth;
    }
    gDisplayColors.mono = true;
    EXPECT_EQ(0u, DColorToIndex(0xFFFFFE, 1, nullptr));
    uint32_t found = 0;
    EXPECT_EQ(1u, DColorToIndex(0xFFFFFF, 1, &found));
    EXPECT_EQ(0xFFFFFFu, found);
}

TEST_F(ColorsTest, AnIndexOutsideThePaletteIsBlack) {
    // One leading word, then two colors for an index: the first for depth 4, the second for 24.
    // Index 1 is words 3 and 4; index 2 would start at word 5, past the end, and gives 0.
    AutoDSHandle palette(DSNewHandle(5 * 4));
    const uint32_t words[] = {0, 0x111111, 0x222222, 0x333333, 0x444444};
    memcpy(*palette.Get(), words, sizeof words);
    gAppPalette = palette.Get();
    EXPECT_EQ(0x333333u, DIndexToColor(1, 4));
    EXPECT_EQ(0x444444u, DIndexToColor(1, 24));
    EXPECT_EQ(0u, DIndexToColor(2, 24));
    EXPECT_EQ(0u, DIndexToColor(-1, 24));
    gAppPalette = nullptr;
}

TEST_F(ColorsTest, TheColorMenuHasItsOwnOrder) {
    const struct {
        uint32_t color, index;
    } twoColors[] = {{0, 1}, {0xFFFFFF, 0}, {0xFF0000, 1}, {0x00FF00, 0}, {0x01000015, 0}};
    for (const auto& c : twoColors) EXPECT_EQ(c.index, DColorToMIndex(c.color, 1)) << std::hex << c.color;
    EXPECT_EQ(0xFFFFFFu, MIndexToDColor(0, 1));
    // Entry 1 of the menu is red. The second handle maps palette indexes to menu indexes, and red
    // is 5 * 36 = 180 in the large palette, so byte 180 holds 1.
    AutoDSHandle colors(DSNewHClr(2 * 4)), menuIndexes(DSNewHClr(216));
    const uint32_t red = 0xFF0000;
    memcpy(*colors.Get() + 4, &red, sizeof red);
    (*menuIndexes.Get())[180] = 1;
    gMenuColors8 = {colors.Get(), menuIndexes.Get(), nullptr};
    EXPECT_EQ(red, MIndexToDColor(1, 8));
    EXPECT_EQ(0u, MIndexToDColor(2, 8));
    EXPECT_EQ(1u, DColorToMIndex(red, 24));
    EXPECT_EQ(180u, DMIndexToIndex(1, 8));
    gMenuColors8 = {};
}

TEST_F(ColorsTest, HighlightsAndShadows) {
    uint32_t light, dark;
    DCalcHiliteColor(0, &light, &dark);
    EXPECT_EQ(0x808080u, light);
    EXPECT_EQ(0u, dark);
    DGetHilites(0x1000000, &light, &dark, 0.5, 0.5);
    EXPECT_EQ(0x1000000u, light);
    EXPECT_EQ(0x1000000u, dark);
    DGetHilites(0x804020, &light, nullptr, 0.5, 0.5);
    // Halfway to white, with the fraction dropped: 0x80 gives 128 + 127 / 2 = 191, or 0xBF.
    EXPECT_EQ(0xBF9F8Fu, light);
    DBlendColor(0x102030, 0xFFFFFF, &light, 7);
    EXPECT_EQ(0xFFFFFFu, light);
    gDisplayColors.depth = 4;
    DGetHilites(0x804020, &light, &dark, 0.5, 0.5);
    EXPECT_EQ(0xE4E4E4u, light);
    EXPECT_EQ(0x666666u, dark);
    EXPECT_EQ(0xFFFFFFu, DMostDistinctColor(0xFFFFFF, 0x202020, 0));
    EXPECT_EQ(0x202020u, DMostDistinctColor(0x1000000, 0x202020, 0));
}

TEST_F(ColorsTest, HueLightnessSaturation) {
    float h, l, s;
    rgb2hls(0xFF0000, &h, &l, &s);
    EXPECT_EQ(0, h);
    EXPECT_EQ(0.5f, l);
    EXPECT_EQ(1, s);
    EXPECT_EQ(0x808080u, hls2rgb(nullptr, 0, 0.5f, 0));
    for (uint32_t color : {0x00FF00u, 0x0000FFu, 0x123456u, 0xFEDCBAu, 0xFF0080u, 0x777777u, 0u, 0xFFFFFFu}) {
        rgb2hls(color, &h, &l, &s);
        EXPECT_EQ(color, hls2rgb(nullptr, h, l, s)) << std::hex << color;
    }
}

}  // namespace
