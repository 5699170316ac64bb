/*
 * Writes values into the history ring of a strip chart record and checks what the ring keeps. The
 * record lies behind a DSHeader in one block of memory, and the calls find it by its offset from
 * the program pointer. The test supplies the ring's buffer itself, writes a vector, then puts in a
 * new ring and writes a matrix, and disposes of each buffer it made.
 */
#include "qxrt/Charts.h"

#include <cstring>

#include "Texts.h"
#include "data/ChartHistory.h"
#include "execsys/DSHeader.h"
#include "tdcore/Values.h"

// A program's memory, with a record behind the header.
TEST(StripChartsTest, HistoriesKeepTheLastValues) {
    const StartTypes types;
    // The division drops any remainder, so the two sizes must add up to a multiple of 8. The words
    // start as zeros.
    std::vector<uint64_t> memory((sizeof(DSHeader) + sizeof(StripChartRec)) / 8);
    auto* const program = reinterpret_cast<DSHeader*>(memory.data());
    constexpr int32_t kRecord = sizeof(DSHeader);
    auto* const record =
        reinterpret_cast<StripChartRec*>(reinterpret_cast<uint8_t*>(memory.data()) + kRecord);
    record->elementSize = record->dataOffset = 4;
    record->shown.total = 17;
    ChartHistoryRing* const ring = &record->added;
    ring->buffer = DSNewHClr(4 + 3 * 4);
    auto* const buffer = reinterpret_cast<int32_t*>(*ring->buffer);
    buffer[0] = 3;

    const int32_t values[] = {1, 2, 3, 4};
    EXPECT_EQ(0, WriteVectStripChartHistoryDataUID(program, values, 0, kRecord, 0, nullptr, 0, 0));
    ASSERT_EQ(0, InitDisposeProtectedStripChartRec(program, kRecord, 1));
    EXPECT_EQ(0, WriteVectStripChartHistoryDataUID(program, values, 4, kRecord, 0, nullptr, 0, 0));
    // Four values meet three slots: total counts all four, held stops at three, and 4 takes the
    // slot of 1 while 2 stays.
    EXPECT_EQ(4, ring->total);
    EXPECT_EQ(3, ring->held);
    EXPECT_EQ(4, buffer[1]);
    EXPECT_EQ(2, buffer[2]);
    DSDisposeHandle(ring->buffer);

    // Rows of a matrix.
    *ring = {0, 0, 0, DSNewHClr(8)};
    *reinterpret_cast<int32_t*>(*ring->buffer) = 2;
    record->dataOffset = 8;
    const UHandle matrix = DSNewHandle(8 + 6 * 4);
    const int32_t words[] = {2, 3, 1, 2, 3, 4, 5, 6};
    std::memcpy(*matrix, words, sizeof words);
    EXPECT_EQ(0, Write2DStripChartHistoryData(program, matrix, kRecord, 1, nullptr, 0, 0, nullptr, 0, 0));
    EXPECT_EQ(3, ring->total);  // its columns
    EXPECT_EQ(2, ring->held);
    EXPECT_EQ(2, reinterpret_cast<int32_t*>(*ring->buffer)[1]);
    DSDisposeHandle(matrix);
    DSDisposeHandle(ring->buffer);
    EXPECT_EQ(0, InitDisposeProtectedStripChartRec(program, kRecord, 0));
    EXPECT_EQ(0, InitDisposeProtectedStripChartRec(program, kRecord, 0));
    EXPECT_EQ(17, record->shown.total) << "that is the panel's";
}
