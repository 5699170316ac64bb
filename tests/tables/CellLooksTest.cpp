/*
 * Checks CellLooks by doing the same changes to a plain array and comparing each cell, or by
 * tracing a few sets by hand. A look is for a set of cells, where kEveryIndex stands for a whole
 * row or column and -1 for the header. Besides the looks of the cells, the tests limit how many
 * entries the list may keep, since sets that later ones cover must not pile up. The random numbers
 * have fixed seeds, so a failure comes back in the same round.
 */
#include "tables/CellLooks.h"

#include <gtest/gtest.h>

#include <random>

#include "heapobjs/TextProperties.h"
#include "panel/TextOnPanel.h"

namespace {

CellLook Colored(CellIndex cells, uint32_t color) {
    CellLook look;
    look.cells = cells;
    // The attributes say which fields of the look count, so this one changes the back colour and
    // leaves sizes and fonts alone.
    look.attributes = kCellBackColor;
    look.backColor = color;
    return look;
}

// Whatever sets of cells get colours one after the other, each cell has the last that it was given, also when rows come
// and go between them, and what nobody can see any more is forgotten.
TEST(CellLooks, TheLastColorOfEachCellCounts) {
    constexpr int kCells = 5;
    std::mt19937 random(7);
    // The results are -2 to 5: -1 is the header, 0 to 4 are compared below, and 5 lies just beyond
    // them.
    const auto any = [&random] { return int32_t(random() % (kCells + 3)) - 2; };  // also headers, and all of them
    // The indices are one higher than those of the cells, so that the header, -1, has a place at
    // 0. White is what a cell has before it gets a colour.
    uint32_t expected[kCells + 1][kCells + 1];
    std::fill_n(&expected[0][0], (kCells + 1) * (kCells + 1), 0xFFFFFFu);
    CellLooks looks;
    for (int i = 0; i < 5000; i++) {
        const CellIndex set = {any(), any()};
        const uint32_t color = random() % 4;
        looks.Set(Colored(set, color));
        for (int32_t row = -1; row < kCells; row++)
            for (int32_t col = -1; col < kCells; col++)
                if ((set.row == row || set.row == kEveryIndex) && (set.col == col || set.col == kEveryIndex))
                    expected[row + 1][col + 1] = color;
        // A row is inserted for a moment and coloured with 9, which the sets above don't use, as
        // theirs are 0 to 3. If anything of it outlived its removal, the comparison at the end of
        // the round would find a 9.
        const int32_t added = int32_t(random() % kCells);
        looks.Move({added, 0}, 1, 0);
        looks.Set(Colored({added, any()}, 9));
        // Rows from the inserted one on are one lower now. With added = 2, what was expected in
        // row 1 is still there, and what was expected in row 2 is in row 3.
        for (int32_t row = -1; row < kCells; row++)
            ASSERT_EQ(expected[row + 1][1], looks.At({row + (row >= added), 0}).backColor) << i << ": " << row;
        looks.Move({added, 0}, -1, 0);
        for (int32_t row = -1; row < kCells; row++)
            for (int32_t col = -1; col < kCells; col++)
                ASSERT_EQ(expected[row + 1][col + 1], looks.At({row, col}).backColor)
                    << i << ": " << row << ", " << col;
    }
    // Each index has 8 possible values, so there are at most 64 different sets, however many of
    // the 5000 rounds have run.
    EXPECT_LE(looks.List().size(), size_t{(kCells + 3) * (kCells + 3)});
}

// Row 3 and column 5 cross in one cell, so each covers a part of the other again and again. The
// last round gives the row 999 and then the column 1000, which therefore wins where they cross.
TEST(CellLooks, RowsAndColumnsInTurnDoNotAddUp) {
    CellLooks looks;
    for (uint32_t i = 0; i < 1000; i++) {
        looks.Set(Colored({3, kEveryIndex}, i));
        looks.Set(Colored({kEveryIndex, 5}, i + 1));
    }
    EXPECT_LT(looks.List().size(), 10u);
    EXPECT_EQ(999u, looks.At({3, 4}).backColor);
    EXPECT_EQ(1000u, looks.At({3, 5}).backColor);
}

// An axis has to agree with the sum of the heights before each row, in both directions: from the
// index to the pixel and back.
TEST(CellLooks, RowsAreWhereTheirHeightsSay) {
    std::mt19937 random(11);
    CellLooks looks;
    CellLook look;
    look.attributes = kCellHeight;
    look.height = 20;
    looks.Set(look);
    // The first height is that of the header, and 100 rows follow.
    int32_t heights[101];
    std::fill(std::begin(heights), std::end(heights), 20);
    for (int i = 0; i < 40; i++) {
        const int32_t row = int32_t(random() % 100) - 1;
        look.cells = {row, kEveryIndex};
        // Heights are 2 to 61, so that the first and the last pixel of a row differ.
        look.height = heights[row + 1] = int32_t(random() % 60) + 2;
        looks.Set(look);
    }
    for (const bool hasHeader : {false, true}) {
        const GridAxis axis = looks.Axis(true, hasHeader);
        int64_t top = 0;
        for (int32_t i = 0; i < 100; i++) {
            // With a header, index 0 of the axis is the header and has heights[0]. Without one,
            // index 0 is the first row, which has heights[1].
            const int32_t height = heights[i + !hasHeader];
            ASSERT_EQ(top, axis.Start(i)) << i;
            ASSERT_EQ(height, axis.Size(i));
            ASSERT_EQ(i, axis.IndexAt(top));
            ASSERT_EQ(i, axis.IndexAt(top + height - 1));
            top += height;
        }
        // Far beyond the rows with heights of their own, the two directions must still fit
        // together.
        EXPECT_EQ(1'000'000, axis.IndexAt(axis.Start(1'000'000)));
    }
    look.cells = {3, kEveryIndex};
    // This is 1048576, but the axis gives no more than 16000 for it.
    look.height = 1 << 20;
    looks.Set(look);
    EXPECT_EQ(16000, looks.Axis(true, false).Size(3));
}

TEST(CellLooks, MoveWithTheirRows) {
    CellLooks looks;
    looks.Set(Colored({3, kEveryIndex}, 1));
    looks.Set(Colored({5, 2}, 2));
    // One row is inserted at 3: the coloured row goes to 4, the cell in row 5 to row 6, and the
    // new row is white.
    looks.Move({3, 0}, 1, 0);
    EXPECT_EQ(0xFFFFFFu, looks.At({3, 0}).backColor);
    EXPECT_EQ(1u, looks.At({4, 0}).backColor);
    EXPECT_EQ(2u, looks.At({6, 2}).backColor);
    // A negative count removes rows together with their looks, and what lies below moves up again.
    looks.Move({4, 0}, -1, 0);
    EXPECT_EQ(0xFFFFFFu, looks.At({4, 0}).backColor);
    EXPECT_EQ(2u, looks.At({5, 2}).backColor);
}

// Each change of a set leaves alone what others have given its cells.
using CellFontsTest = TextOnPanelTest;
TEST_F(CellFontsTest, EachCellHasTheLastSizeAndStyle) {
    constexpr int kCells = 4;
    constexpr uint16_t kBold = 1;
    std::mt19937 random(5);
    const auto any = [&random] { return int32_t(random() % (kCells + 1)) - 1; };
    struct {
        int16_t size;
        uint16_t style;
    } expected[kCells][kCells];
    CellLooks looks;
    FontChange change;
    // All cells start from a known font, so that the comparison doesn't depend on the default one.
    change.change = kChangeSize | kChangeStyle;
    change.size = 9;
    change.clearStyle = 0xFFFF;
    looks.SetFont({kEveryIndex, kEveryIndex}, change);
    for (auto& row : expected)
        std::fill(std::begin(row), std::end(row), std::remove_reference_t<decltype(row[0])>{9, 0});
    for (int i = 0; i < 600; i++) {
        // Here any() is just a die: it is negative once in five times, and then the set is a whole
        // row or column.
        const CellIndex set = {any() < 0 ? kEveryIndex : int32_t(random() % kCells),
                               any() < 0 ? kEveryIndex : int32_t(random() % kCells)};
        const bool isSize = random() % 2;
        change = {};
        change.change = isSize ? kChangeSize : kChangeStyle;
        change.size = int16_t(9 + random() % 4);
        (random() % 2 ? change.setStyle : change.clearStyle) = kBold;
        looks.SetFont(set, change);
        for (int32_t row = 0; row < kCells; row++) {
            for (int32_t col = 0; col < kCells; col++) {
                auto& its = expected[row][col];
                const bool isIn =
                    (set.row == kEveryIndex || set.row == row) && (set.col == kEveryIndex || set.col == col);
                if (isIn && isSize) its.size = change.size;
                // A change that clears bold leaves setStyle at 0, so setStyle is the new style in
                // both cases.
                if (isIn && !isSize) its.style = change.setStyle;
                int16_t size;
                uint16_t style;
                TGetFontInfo(looks.At({row, col}).font, nullptr, &size, &style, nullptr);
                ASSERT_EQ(its.size, size) << i << ": " << row << ", " << col;
                ASSERT_EQ(its.style, style & kBold) << i << ": " << row << ", " << col;
            }
        }
    }
    // Four rows or every row, by four columns or every column, make 25 different sets.
    EXPECT_LE(looks.List().size(), size_t{(kCells + 1) * (kCells + 1)});
}

}  // namespace
