/*
 * Checks the conversion of saved history records in place: shorter ones than 40 bytes are refused
 * and left unchanged, longer ones get a new layout and byte order.
 */
#include "vi/HistoryRecord.h"

#include <gtest/gtest.h>

#include <cstring>
#include <numeric>

#include "mgcore/MemoryManager.h"

namespace {

template <class T>
T At(UHandle history, size_t offset) {
    T value;
    std::memcpy(&value, *history + offset, sizeof value);
    return value;
}

TEST(HistoryRecordTest, SavedRecordsOfAnySizeAreConvertedOrLeftAlone) {
    EXPECT_EQ(1, ConvertHistoryResource(nullptr));
    for (const size_t size : {0, 1, 39, 40, 41, 64, 100}) {
        SCOPED_TRACE(size);
        const UHandle history = DSNewHandle(size);
        ASSERT_TRUE(history);
        // Each byte holds its own offset, so a result shows where it came from: 0x10111213 was at
        // 16 and is now at 24, behind eight new zero bytes. The last field ends with byte 0x27, or
        // 39, which is why 40 bytes are needed.
        std::iota(*history, *history + size, uint8_t{0});
        if (size < 40) {
            EXPECT_EQ(1, ConvertHistoryResource(history));
            EXPECT_EQ(size, size_t(DSGetHandleSize(history)));
            for (size_t i = 0; i < size; i++) EXPECT_EQ(i, (*history)[i]);
        } else {
            EXPECT_EQ(0, ConvertHistoryResource(history));
            ASSERT_LE(64u, size_t(DSGetHandleSize(history)));
            EXPECT_EQ(0x00010203u, At<uint32_t>(history, 0));
            EXPECT_EQ(0x08090a0bu, At<uint32_t>(history, 8));
            EXPECT_EQ(0u, At<uint64_t>(history, 16));
            EXPECT_EQ(0x10111213u, At<uint32_t>(history, 24));
            EXPECT_EQ(0x1a1bu, At<uint16_t>(history, 34));
            EXPECT_EQ(0x24252627u, At<uint32_t>(history, 56));
        }
        DSDisposeHandle(history);
    }
}

}  // namespace
