#include "tables/CellLooks.h"

#include <gtest/gtest.h>

#include <random>

namespace {

CellLook Colored(CellIndex cells, uint32_t color) {
    CellLook look;
    look.cells = cells;
    look.attributes = kCellBackColor;
    look.backColor = color;
    return look;
}

// Whatever sets of cells get colours one after the other, each cell has the last that it was given, and what nobody can
// see any more is forgotten.
TEST(CellLooks, TheLastColorOfEachCellCounts) {
    constexpr int kCells = 5;
    std::mt19937 random(7);
    const auto any = [&random] { return int32_t(random() % (kCells + 3)) - 2; };  // also headers, and all of them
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
        for (int32_t row = -1; row < kCells; row++)
            for (int32_t col = -1; col < kCells; col++)
                ASSERT_EQ(expected[row + 1][col + 1], looks.At({row, col}).backColor)
                    << i << ": " << row << ", " << col;
    }
    EXPECT_LE(looks.List().size(), size_t{(kCells + 3) * (kCells + 3)});
}

TEST(CellLooks, RowsAreWhereTheirHeightsSay) {
    std::mt19937 random(11);
    CellLooks looks;
    CellLook look;
    look.attributes = kCellHeight;
    look.height = 20;
    looks.Set(look);
    int32_t heights[101];
    std::fill(std::begin(heights), std::end(heights), 20);
    for (int i = 0; i < 40; i++) {
        const int32_t row = int32_t(random() % 100) - 1;
        look.cells = {row, kEveryIndex};
        look.height = heights[row + 1] = int32_t(random() % 60) + 2;
        looks.Set(look);
    }
    for (const bool hasHeader : {false, true}) {
        const GridAxis axis = looks.Axis(true, hasHeader);
        int64_t top = 0;
        for (int32_t i = 0; i < 100; i++) {
            const int32_t height = heights[i + !hasHeader];
            ASSERT_EQ(top, axis.Start(i)) << i;
            ASSERT_EQ(height, axis.Size(i));
            ASSERT_EQ(i, axis.IndexAt(top));
            ASSERT_EQ(i, axis.IndexAt(top + height - 1));
            top += height;
        }
        EXPECT_EQ(1'000'000, axis.IndexAt(axis.Start(1'000'000)));
    }
    look.cells = {3, kEveryIndex};
    look.height = 1 << 20;
    looks.Set(look);
    EXPECT_EQ(16000, looks.Axis(true, false).Size(3));
}

TEST(CellLooks, MoveWithTheirRows) {
    CellLooks looks;
    looks.Set(Colored({3, kEveryIndex}, 1));
    looks.Set(Colored({5, 2}, 2));
    looks.Move({3, 0}, 1, 0);
    EXPECT_EQ(0xFFFFFFu, looks.At({3, 0}).backColor);
    EXPECT_EQ(1u, looks.At({4, 0}).backColor);
    EXPECT_EQ(2u, looks.At({6, 2}).backColor);
    looks.Move({4, 0}, -1, 0);
    EXPECT_EQ(0xFFFFFFu, looks.At({4, 0}).backColor);
    EXPECT_EQ(2u, looks.At({5, 2}).backColor);
}

}  // namespace
