/*
 * Exercises the block types: void ones that only align, aligned ones of a given size, and repeated
 * ones that hold a number of equal elements. The tests follow them through layout, default values,
 * copying, conversion and saving, with counts large enough to overflow. Expected offsets rest on a
 * maximum alignment of 8, which the fixture sets in the global switches and takes back afterwards.
 */
#include "tdcore/TDBlock.h"

#include "DebugCapture.h"
#include "Values.h"
#include "tdcore/TDCluster.h"
#include "tdcore/TD80ReadWrite.h"
#include "tdcore/TDNumeric.h"
#include "tdcore/TDTypeFactory.h"
#include "tdcore/TDUtility.h"

using namespace std::string_literals;

namespace {

TDImpPtr Repeated(uint32_t count, const TDImpPtr& element) {
    const auto block = MakeRepeatedBlockTD();
    block.SetRepeatCount(count);
    block.SetEltTD(element);
    return block.Canonical();
}

class TDBlockTest : public testing::Test {
protected:
    TDBlockTest() {
        gTDSwitches.defaultMaxAlignment = 8;
        RegisterBlockFactories();
    }
    ~TDBlockTest() override {
        gTDSwitches = m_saved;
        ClearTypeFactories();
    }

private:
    // Initialized before the constructor body runs, so it holds the switches as they were before
    // the maximum alignment is overwritten.
    const TDSwitches m_saved = gTDSwitches;
};

TEST_F(TDBlockTest, TakeRoomAndAlign) {
    const TDImpPtr marker = MakeVoidBlockTD(GetFloat64TDR()).StrippedCopy();
    // The marker takes no room but moves the next offset from 1 up to 8, where the last byte then
    // lies.
    ASSERT_EQ(0, marker.SetBlockAlignment(8));
    const TDImpPtr cluster = (MakeClusterTD() << GetUInt8TDR() << marker << GetUInt8TDR()).Canonical();
    EXPECT_EQ(8u, cluster.EltOffset(2));
    EXPECT_EQ(8u, GetEltTDR(cluster, 1)->Alignment(nullptr));

    // In the last case 0xFFFFFFFF elements of 8 bytes would wrap in 32 bits, so the size stops at
    // 0x80000000.
    const struct { const char* what; TDImpPtr type; uint32_t size, alignment; bool valid; } cases[] = {
        {"aligned", MakeAlignedBlockTD(792, 4), 792, 4, true},
        {"repeated", Repeated(3, GetInt16TDR()), 6, 2, true},
        {"none", Repeated(0, GetInt16TDR()), 0, 2, false},
        {"shared aligned", GetTypeFactory(kTCAlignedBlock)->Prototype(kTCAlignedBlock), 0, 1, true},
        {"count from a bad file", Repeated(0xFFFFFFFF, GetFloat64TDR()), 0x80000000, 8, true},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(c.size, c.type.DataSize()) << c.what;
        EXPECT_EQ(c.alignment, c.type->Alignment(nullptr)) << c.what;
        EXPECT_EQ(c.valid, c.type.IsValid()) << c.what;
        EXPECT_TRUE(c.type.IsFixedSize() || !c.type.IsRepeatedBlock()) << c.what;
    }
    // Eight bytes are enough, because the refusal with 2 has to come before anything is written.
    int64_t unused;
    EXPECT_EQ(2, cases[4].type.InflateDefData(&unused, false, true));
    // Endless values without room end at once.
    EXPECT_EQ(0, Repeated(0xFFFFFFFF, GetVoidTDR()).ResetToDefaultData(&unused));

    EXPECT_EQ(0x100u, MakeAlignedBlockTD(8, 4).CmpTD(MakeAlignedBlockTD(8, 8)));
    EXPECT_EQ(0x1000u, cases[1].type.CmpTD(cases[2].type));
    EXPECT_EQ(0xFFFFFFFFu, GetInt32TDR().BlockSize());
    EXPECT_EQ(42, MakeAlignedBlockTD(8, 4).SetBlockSize(9));
}

// Files say how many, and how long: a few bytes could ask for all memory that there is.
TEST_F(TDBlockTest, ManyLongTextsAreNotMade) {
    // Three texts of 16 MB can be had, but 2^20 of them would come to 2^44 bytes and give error 2.
    for (const uint32_t count : {3, 1 << 20}) {
        const TDImpPtr type = Repeated(count, MakeStringTD(nullptr, 1 << 24));
        std::vector<void*> value(count);
        EXPECT_EQ(count == 3 ? 0 : 2, type.InflateDefData(value.data(), false, true));
        // Runs after a failed inflate too, to give back texts made before the failure; the vector
        // starts out with null handles.
        type.DeflateDataEx(value.data(), true);
    }
}

TEST_F(TDBlockTest, RepeatedValuesOwnTheirData) {
    const TDImpPtr type = Repeated(3, GetStringTDR());
    // Three texts, "a", "" and "bc", each behind its four-byte length. Their number is not saved,
    // since the type knows it.
    const std::string saved = "\0\0\0\1a\0\0\0\0\0\0\0\2bc"s;
    Value a(type), b(type);
    ASSERT_EQ(0, Load(type, saved, a.Data()));
    ASSERT_EQ(0, type.CopyData(a.Data(), b.Data()));
    // Clearing the source shows that the copy has texts of its own.
    ASSERT_EQ(0, type.ResetToDefaultData(a.Data()));
    EXPECT_EQ(saved, Saved(type, b.Data()));
    EXPECT_EQ(saved.size(), FlatSize(type, b.Data()));
    EXPECT_EQ("\0\0\0\0\0\0\0\0\0\0\0\0"s, Saved(type, a.Data()));
}

TEST_F(TDBlockTest, ConvertOnlyWhereTheBytesFit) {
    const int16_t source[4] = {1, -2, 3, 4};
    int32_t wide[4] = {};
    ASSERT_EQ(0, Repeated(2, GetInt16TDR()).CopyDataConvert(Repeated(2, GetInt32TDR()), source, wide));
    EXPECT_EQ(-2, wide[1]);
    DebugCapture capture;
    EXPECT_EQ(1, Repeated(2, GetInt16TDR()).CopyDataConvert(Repeated(3, GetInt32TDR()), source, wide));
    EXPECT_TRUE(capture.Has(kDWarn, "CopyDataConvert elts=3, eltsSrc=2"));
    EXPECT_EQ(1, MakeAlignedBlockTD(8, 4).CopyDataConvert(MakeAlignedBlockTD(4, 4), source, wide));
    EXPECT_TRUE(capture.Has(kDWarn, "CopyDataConvert sz=4, szSrc=8"));
    EXPECT_EQ(1, MakeVoidBlockTD(GetInt16TDR()).CopyDataConvert(GetInt16TDR(), source, wide));
}

TEST_F(TDBlockTest, SurviveSavingButForTheAlignmentOfVoidBlocks) {
    RegisterNumericFactories();
    const TDImpPtr marker = MakeVoidBlockTD(GetInt16TDR());
    const TDImpPtr aligned = marker.StrippedCopy();
    aligned.SetBlockAlignment(4);
    // A record begins with its own length: ten bytes for the aligned block, with 792 as 0x318 and
    // then the alignment 4. The six bytes of the void block have no place for an alignment, so the
    // plain marker is what comes back.
    const struct { TDImpPtr type, read; std::string record; } cases[] = {
        {MakeAlignedBlockTD(792, 4), {}, "\0\x0A\0\x63\0\0\3\x18\0\4"s},
        {Repeated(3, GetInt16TDR()), {}, "\0\x0A\0\x64\0\0\0\3\0\0"s},
        {aligned, marker, "\0\6\0\x62\0\0"s},
    };
    PersistTDData persist(kRunningVersion);
    for (const auto& c : cases) {
        AutoDSHandle<> flat;
        TDImpPtr read;
        ASSERT_EQ(0, FlattenOneType(persist, c.type, flat.Var()));
        const std::string bytes(reinterpret_cast<char*>(*flat), DSGetHandleSize(flat.Get()));
        EXPECT_NE(std::string::npos, bytes.find(c.record));
        ASSERT_EQ(0, UnFlattenOneType(persist, flat.Get(), &read));
        // Identity, not mere equality: reading has to end at the shared type.
        EXPECT_TRUE(read.IsSame((c.read ? c.read : c.type).Canonical()));
    }
}

}  // namespace
