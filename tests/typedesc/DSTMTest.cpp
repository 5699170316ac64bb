/*
 * Checks at which offsets a DSTM places its values. Entries are added one after another, each
 * aligned behind those before it, while a second table with indexes from 0x40000000 counts its own
 * offsets. A caller can also ask for the layout of another platform.
 */
#include "typedesc/DSTM.h"

#include <gtest/gtest.h>

#include "tdcore/ITargetPlatformAlignment.h"
#include "tdcore/SharedTDs.h"
#include "tdcore/TDBlock.h"

namespace {

struct Packed32 final : ITargetPlatformAlignment {
    uint32_t GetDataSpaceAlignment() const override { return 4; }
    uint32_t GetMaxDataAlignment() const override { return 4; }
    uint32_t GetPlatformAlignmentMode() const override { return 0; }
    uint32_t GetPointerSize() const override { return 4; }
    uint32_t GetPlatformCode() const override { return 'p'; }
    uint32_t GetNumericAlignment(uint16_t typeCode) const override { return typeCode == kTCFloat64 ? 8 : 1; }
};

TEST(DSTMTest, PlacesValuesBehindTheHeader) {
    DSTM map;
    uint32_t header, small, real, nothing, last, other;
    EXPECT_EQ(0u, map.DataSize());
    // Entry 0 takes the 792 bytes of the header although it is an Int32. Behind it one byte lies
    // at 792, the Float64 is aligned up to 800, and the last byte lands on 808 because the entry
    // before it takes no space.
    map.AddTD(GetInt32TDR(), 0, &header);
    map.AddTD(GetInt8TDR(), 0, &small);
    map.AddTD(GetFloat64TDR(), 0, &real);
    map.AddTD(GetInt8TDR(), DSTMEntry::kTakesNoSpace, &nothing);
    map.AddTD(GetInt8TDR(), 0, &last);
    map.AddSecondTD(GetInt8TDR(), 0, &other);
    EXPECT_EQ(0x40000000u, other);
    EXPECT_EQ(792u, map.Offset(small));
    EXPECT_EQ(800u, map.Offset(real));
    EXPECT_EQ(808u, map.Offset(nothing));
    EXPECT_EQ(808u, map.Offset(last));
    EXPECT_EQ(809u, map.DataSize());
    EXPECT_EQ(1u, map.SecondDataSize());

    uint32_t again, there;
    EXPECT_EQ(0, map.AddEntryCopy(map.Get(real), &again));
    EXPECT_TRUE(map.Get(again).type.IsSame(GetFloat64TDR()));
    EXPECT_EQ(816u, map.Offset(again));
    EXPECT_EQ(0, map.AddSecondEntryCopy(map.Get(real), &there));
    EXPECT_EQ(8u, map.Offset(there));

    const Packed32 layout;
    // Here the header adds nothing, and the maximum of 4 wins over the 8 that Float64 asks for:
    // the small byte lies at 0, the Float64 at 4, the last byte at 12 and the copy at 16, ending
    // at 24.
    EXPECT_EQ(4u, map.Offset(real, &layout));
    EXPECT_EQ(800u, map.Offset(real));
    EXPECT_EQ(24u, map.DataSize(&layout));

    EXPECT_EQ(255, DSTMGetTD(map, 0xFFFFFFFF)->type.TypeCode());
    EXPECT_EQ(0xFFFFFFFF, map.Offset(0x40000005));
}

TEST(DSTMTest, RefusesValuesBehindTheLargestOffset) {
    DSTM map;
    uint32_t index;
    const TDImpPtr large = MakeAlignedBlockTD(0x7FFFF000, 1);
    EXPECT_EQ(0, map.AddTD(GetInt32TDR(), 0, &index));
    EXPECT_EQ(0, map.AddTD(large, 0, &index));
    // The end would be 0xFFFFE318, which still fits 32 unsigned bits, so a check for wrapping
    // alone would not catch it.
    EXPECT_EQ(kErrNoMemory, map.AddTD(large, 0, &index));  // would lie over the others
    EXPECT_EQ(0u, index);
    EXPECT_EQ(792u + 0x7FFFF000, map.DataSize());
}

}  // namespace
