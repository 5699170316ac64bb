/*
 * Checks functions that change the shape of arrays in handles: AdjustArray inserts and removes
 * elements, AdjustArrayDims changes the number of dimensions, and ReplaceArraySubset overwrites a
 * part. Numbers builds an array as its sizes followed by its values, and Words reads the whole
 * block back, so sizes and elements are compared at once. Other tests use arrays of strings, whose
 * elements own handles and must be moved, copied or released with care. Refused calls are checked
 * for their error codes.
 */
#include "heapobjs/ObjectData.h"

#include <gtest/gtest.h>

#include <vector>

#include "Texts.h"
#include "data/Arrays.h"
#include "execsupp/TextResults.h"
#include "mgcore/MemoryManager.h"
#include "tdcore/SharedTDs.h"
#include "tdcore/TDArray.h"

namespace {

using Ints = std::vector<int32_t>;

// An array of numbers; the header ends where they begin.
UHandle Numbers(const Ints& sizes, const Ints& values) {
    const UHandle array = DSNewHClr(4 * (sizes.size() + values.size()));
    std::copy(sizes.begin(), sizes.end(), reinterpret_cast<int32_t*>(*array));
    std::copy(values.begin(), values.end(), reinterpret_cast<int32_t*>(*array) + sizes.size());
    return array;
}
Ints Words(UHandle array) {
    const auto* const words = reinterpret_cast<const int32_t*>(*array);
    return Ints(words, words + DSGetHandleSize(array) / 4);
}

TEST(AdjustArrayTest, ElementsComeAndGo) {
    const int32_t nine = 9;
    // A delta above 0 inserts before the position and one below 0 removes from it on, for each
    // dimension. Positions behind the end count as the end, so 10 in an array of 2 appends. Deltas
    // are cut to what is there: -5 at 4 of 6 elements removes 2 and comes back as -2. If the first
    // sign is negative, a later positive delta becomes 0. In "both", 1 x 2 elements become 2 x 3:
    // a new first row and a new last column, all 9.
    const struct {
        const char* what;
        Ints sizes, values, positions, deltas, expected, deltasUsed;
        const void* fill;
    } cases[] = {
        {"into nothing", {}, {}, {0}, {3}, {3, 0, 0, 0}, {3}, nullptr},
        {"into the middle", {3}, {1, 2, 3}, {1}, {2}, {5, 1, 9, 9, 2, 3}, {2}, &nine},
        {"behind the end", {2}, {1, 2}, {10}, {1}, {3, 1, 2, 9}, {1}, &nine},
        {"more than there are", {6}, {1, 2, 3, 4, 5, 6}, {4}, {-5}, {4, 1, 2, 3, 4}, {-2}, nullptr},
        {"behind the last", {2}, {1, 2}, {2}, {-1}, {2, 1, 2}, {0}, nullptr},
        {"a row", {2, 2}, {1, 2, 3, 4}, {1, 0}, {1, 0}, {3, 2, 1, 2, 9, 9, 3, 4}, {1, 0}, &nine},
        {"a column", {2, 2}, {1, 2, 3, 4}, {0, 1}, {0, 1}, {2, 3, 1, 9, 2, 3, 9, 4}, {0, 1}, &nine},
        {"both", {1, 2}, {1, 2}, {0, 2}, {1, 1}, {2, 3, 9, 9, 9, 1, 2, 9}, {1, 1}, &nine},
        {"away both", {2, 3}, {1, 2, 3, 4, 5, 6}, {0, 1}, {-1, -1}, {1, 2, 4, 6}, {-1, -1}, nullptr},
        {"the first sign decides", {1, 2}, {1, 2}, {0, 0}, {-1, 5}, {0, 2}, {-1, 0}, nullptr},
        {"away all", {2, 2}, {1, 2, 3, 4}, {0, 0}, {0, -9}, {2, 0}, {0, -2}, nullptr},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        const auto nDims = static_cast<uint32_t>(c.positions.size());
        // A null handle stands for an empty array, and the call has to create the block.
        UHandle array = c.sizes.empty() ? nullptr : Numbers(c.sizes, c.values);
        // The call writes the deltas it really used back into its argument, so the table is
        // copied.
        Ints positions = c.positions, deltas = c.deltas;
        EXPECT_EQ(0, AdjustArray(MakeArrayTD(nDims, GetInt32TDR()), &array, positions.data(), deltas.data(), c.fill));
        EXPECT_EQ(c.expected, Words(array));
        EXPECT_EQ(c.deltasUsed, deltas);
        DSDisposeHandle(array);
    }
}

TEST(AdjustArrayTest, ElementsKeepWhatTheyOwn) {
    // Declared before text, so it is destroyed after it.
    const HandleWatch watch;
    const TDImpPtr type = MakeArrayTD(2, GetStringTDR());
    UHandle array = nullptr;
    int32_t positions[] = {0, 0}, deltas[] = {2, 2};
    LongText text("text");
    const LStrHandle fill = text.Get();
    ASSERT_EQ(0, AdjustArray(type, &array, positions, deltas, &fill));
    // A column without fill goes between the two: 2 x 2 becomes 2 x 3. In row order the old texts
    // are now at 0, 2, 3 and 5, and the new places 1 and 4 are null.
    deltas[0] = 0, deltas[1] = positions[1] = 1;
    ASSERT_EQ(0, AdjustArray(type, &array, positions, deltas));
    // The elements begin behind two sizes of 4 bytes. The pointer holds only until the next call,
    // which may move the block.
    const auto* const elements = reinterpret_cast<LStrHandle*>(*array + 8);
    for (const int i : {0, 2, 3, 5}) EXPECT_EQ("text", TextOf(elements[i])) << i;
    for (const int i : {1, 4}) EXPECT_FALSE(elements[i]) << i;
    // Removes the first row and the empty column, which leaves 1 x 2 texts. Two filled rows then
    // make it 3 x 2.
    deltas[0] = -1, deltas[1] = -1;
    ASSERT_EQ(0, AdjustArray(type, &array, positions, deltas));
    deltas[0] = 2, deltas[1] = 0;
    ASSERT_EQ(0, AdjustArray(type, &array, positions, deltas, &fill));
    // Only the first row, 2 texts, remains. The 4 texts of the other rows have to be released.
    EXPECT_EQ(0, AdjustArrayDims(type, &array, 2, 1));
    EXPECT_EQ(2, *reinterpret_cast<int32_t*>(*array));
    MakeArrayTD(1, GetStringTDR()).DeflateDataEx(&array, true);
}

TEST(AdjustArrayTest, WhatCanNotBeIsRefused) {
    const TDImpPtr type = MakeArrayTD(2, GetInt32TDR());
    UHandle array = Numbers({1, 2}, {1, 2});
    // Each size alone still fits, since 1 and 2 both grow to INT32_MAX. Their product, about
    // 4.6e18 elements, is more than a block can hold, and the array must stay as it was.
    int32_t positions[] = {0, 0}, deltas[] = {INT32_MAX - 1, INT32_MAX - 2};
    EXPECT_EQ(2, AdjustArray(type, &array, positions, deltas));
    EXPECT_EQ((Ints{1, 2, 1, 2}), Words(array));
    // The header now claims 5 x 2 elements in a block with room for 2. The call has to notice this
    // before it moves elements, or it would read behind the block.
    reinterpret_cast<int32_t*>(*array)[0] = 5;  // more than there is room for
    deltas[0] = -1, deltas[1] = 0;
    EXPECT_EQ(1, AdjustArray(type, &array, positions, deltas));
    DSDisposeHandle(array);

    // At most 3 elements. The block grows although its type is bounded.
    const TDImpPtr bounded = MakeArrayTD(1, GetInt32TDR()).StrippedCopy();
    ASSERT_EQ(0, bounded.SetDimSize(0, 3));
    array = Numbers({1}, {1});
    // 1 + 3 is more than the 3 allowed elements, while 1 + 2 just fits. The new zeros go before
    // the old element because the position is still 0.
    deltas[0] = 3;
    EXPECT_EQ(2, AdjustArray(bounded, &array, positions, deltas));
    deltas[0] = 2;
    EXPECT_EQ(0, AdjustArray(bounded, &array, positions, deltas));
    EXPECT_EQ((Ints{3, 0, 0, 1}), Words(array));
    DSDisposeHandle(array);
}

// Its block always has all 3 elements, and each of them may own something.
TEST(AdjustArrayTest, ABoundedArrayOwnsWhatLiesBehindItsEnd) {
    const TDImpPtr type = MakeArrayTD(1, GetStringTDR()).StrippedCopy();
    ASSERT_EQ(0, type.SetDimSize(0, 3));
    const HandleWatch watch;
    LongText text("text");
    const LStrHandle fill = text.Get();
    UHandle array = nullptr, copy = nullptr;
    int32_t position = 0, delta = 2;
    ASSERT_EQ(0, AdjustArray(type, &array, &position, &delta, &fill));
    // One size of 4 bytes, 4 more to align the handles, and 3 handles of 8 bytes, although only 2
    // elements are in use.
    EXPECT_EQ(8 + 3 * 8, DSGetHandleSize(array));
    ASSERT_EQ(0, type.CopyData(&array, &copy));
    delta = -1;
    ASSERT_EQ(0, AdjustArray(type, &array, &position, &delta));
    *reinterpret_cast<int32_t*>(*copy) = 1;  // as code does that needs only the first one
    // The second place of the copy is behind its end now but still owns a text. The insertion
    // moves the first text there, so the old one must be released or its handle is lost.
    delta = 1;
    ASSERT_EQ(0, AdjustArray(type, &copy, &position, &delta));
    EXPECT_EQ("text", TextOf(reinterpret_cast<LStrHandle*>(*copy + 8)[1]));
    for (UHandle* const one : {&array, &copy}) type.DeflateDataEx(one, true);
}

TEST(AdjustArrayTest, DimensionsComeAndGo) {
    // New dimensions are added in front with size 1, but with 0 if the array is empty. Taking
    // dimensions away keeps the first part along each of them: 1 x 2 x 2 becomes the first row,
    // {1, 2}. With 0 x 7 there is no first row, so the size is 0 and not 7.
    const struct {
        Ints sizes, values;
        uint32_t dims;
        Ints expected;
    } cases[] = {{{5}, {1, 2, 3, 4, 5}, 3, {1, 1, 5, 1, 2, 3, 4, 5}},
                 {{1, 2, 2}, {1, 2, 3, 4}, 1, {2, 1, 2}},
                 {{0}, {}, 2, {0, 0}},
                 {{0, 7}, {}, 1, {0}}};
    for (const auto& c : cases) {
        UHandle array = Numbers(c.sizes, c.values);
        const auto nDims = static_cast<uint32_t>(c.sizes.size());
        EXPECT_EQ(0, AdjustArrayDims(MakeArrayTD(nDims, GetInt32TDR()), &array, nDims, c.dims));
        EXPECT_EQ(c.expected, Words(array));
        DSDisposeHandle(array);
    }
}

TEST(ReplaceArraySubsetTest, APartIsReplacedWhereItFits) {
    const TDImpPtr type = MakeArrayTD(2, GetInt32TDR());
    const UHandle array = Numbers({3, 3}, {1, 2, 3, 4, 5, 6, 7, 8, 9}), part = Numbers({2, 2}, {20, 30, 50, 60});
    // The part has to fit completely, as the array doesn't grow: 2 + 2 is more than 3. INT32_MAX +
    // 2 would overflow 32 bits and must not pass as a small number. The comparison below also
    // shows that these calls left the array unchanged.
    for (const Ints& outside : {Ints{-1, 0}, Ints{2, 0}, Ints{0, 2}, Ints{INT32_MAX, 0}})
        EXPECT_EQ(1, ReplaceArraySubset(type, array, outside.data(), part));
    // Row 0, column 1: the part covers columns 1 and 2 of the first two rows.
    const int32_t position[] = {0, 1};
    EXPECT_EQ(0, ReplaceArraySubset(type, array, position, part));
    EXPECT_EQ((Ints{3, 3, 1, 20, 30, 4, 50, 60, 7, 8, 9}), Words(array));
    DSDisposeHandle(array);
    DSDisposeHandle(part);
}

}  // namespace
