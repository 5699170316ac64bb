/*
 * Checks the size of image rows and the order in which a matrix becomes an array.
 */
#include "qxscene/SceneArrays.h"

#include <gtest/gtest.h>

#include <cstring>

#include "mgcore/MemoryManager.h"

// Seventeen pixels of 1 bit need 3 bytes, rounded up to 4, while 3 pixels of 24 bits stay at 9.
// Other depths, and sizes beyond 32 bits, give -1.
TEST(SceneImagesTest, RowsHaveWholeWordsWhereTheirPixelsAreSmall) {
    constexpr struct {
        int32_t width;
        uint32_t depth;
        int32_t bytes;
    } kCases[] = {{1, 1, 2},  {16, 1, 2},  {17, 1, 4}, {1, 4, 2},   {5, 4, 4},           {3, 8, 4},
                  {3, 24, 9}, {3, 32, 12}, {3, 2, -1}, {3, 33, -1}, {0x60000000, 32, -1}};
    for (const auto& c : kCases) EXPECT_EQ(c.bytes, SceneImageRowBytes(c.width, c.depth)) << c.width << " " << c.depth;
}

TEST(SceneImagesTest, AMatrixIsReadColumnByColumn) {
    struct Matrix final : SceneMatrix {
        float GetElement(int32_t first, int32_t second) const override { return float(10 * first + second); }
        void SetElement(int32_t, int32_t, float) override {}
    } matrix;
    UHandle array = DSNewHandle(1);
    ASSERT_EQ(0, SceneMatrixToArray(&array, &matrix));
    const auto at = [&](size_t i) {
        float value;
        std::memcpy(&value, *array + 8 + 4 * i, sizeof value);
        return value;
    };
    // Element 1 is GetElement(1, 0) and element 4 is GetElement(0, 1), so the first index runs
    // fastest.
    EXPECT_EQ(10, at(1));
    EXPECT_EQ(1, at(4));
    EXPECT_EQ(33, at(15));
    EXPECT_EQ(1, SceneMatrixToArray(&array, nullptr));
    EXPECT_EQ(nullptr, array);
}
