/*
 * Builds a small heap block by hand, opens the table of types on it, whole or with one word
 * damaged, and expects either usable types or a QXExcept.
 */
#include "typedesc/ClassicTDHeapTable.h"

#include "mgcore/Endianizer.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/QXExcept.h"
#include "tdcore/Values.h"
#include "typedesc/OldTD.h"

class OldBlock {
public:
    // Offset 8 leads to the header at 16, whose word at 104 leads to the table at 130: a count of
    // 3, then the offsets 150, 160 and 150, so one record is listed twice.
    OldBlock() : m_handle(DSNewHClr(200)) {
        Put(8, 16);
        Put(16 + 104, 130);
        Put(130, 3);
        for (uint32_t i = 0; i < 3; i++) Put(134 + 4 * i, i == 1 ? 160 : 150);
        const uint8_t i32[] = {0, 4, 0, 3}, i16[] = {0, 4, 0, 2};
        memcpy(*m_handle + 150, i32, 4);
        memcpy(*m_handle + 160, i16, 4);
    }
    void Put(uint32_t offset, uint32_t value) { GetSwappingEndianizer()->Copy32Out(&value, *m_handle + offset); }
    UHandle Get() const { return m_handle.Get(); }

private:
    AutoDSHandle<> m_handle;
};

TEST(ClassicTDHeapTable, ListsEveryTypeAndConvertsItOnce) {
    StartTypes types;
    OldBlock block;
    const ClassicTDHeapTable table(block.Get(), kOldTD7);
    ASSERT_EQ(3, table.Count());
    // Both entries share the record at 150. Swapping it once per entry would undo the first swap
    // and spoil the type below.
    EXPECT_EQ(table[0], table[2]);
    EXPECT_TRUE(ConvertOldTDToTDR(table[0], 0, kOldTD7).IsSame(GetInt32TDR()));
    EXPECT_TRUE(ConvertOldTDToTDR(table[1], 0, kOldTD7).IsSame(GetInt16TDR()));
}

TEST(ClassicTDHeapTable, OffsetsOutsideOfTheBlockAreRefused) {
    // Some values are only caught if sums are checked for wrapping: 0xFFFFFFF0 + 104 is 88 in 32
    // bits, and 0x40000000 entries of 4 bytes come to 0.
    const struct {
        uint32_t at, value;
    } kDamages[] = {{8, 100},          {8, 0xFFFFFFF0}, {120, 198}, {130, 0x40000000},
                    {130, 0xFFFFFFFF}, {134, 198},      {134, 0}};
    for (const auto& damage : kDamages) {
        OldBlock block;
        block.Put(damage.at, damage.value);
        EXPECT_THROW(ClassicTDHeapTable(block.Get(), kOldTD7), QXExcept) << damage.at << " " << damage.value;
    }
    EXPECT_THROW(ClassicTDHeapTable(nullptr, kOldTD7), QXExcept);

    OldBlock overlapping;
    overlapping.Put(146, 0x00080003);  // reaches into the next one
    overlapping.Put(134, 146);
    EXPECT_THROW(ClassicTDHeapTable(overlapping.Get(), kOldTD7), QXExcept);
}
