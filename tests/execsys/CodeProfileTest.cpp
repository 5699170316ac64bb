#include "execsys/CodeProfile.h"

#include "execsys/RunningVIs.h"
#include "mgcore/BinData.h"
#include "tdcore/QXData.h"
#include "tdcore/QXDataPtr.h"
#include "tdcore/TDArray.h"


namespace {

class CodeProfileThreadTest : public VIRunsThreadTest {};

std::vector<uint8_t> Saved(int32_t count) {
    std::vector<uint8_t> bytes(200);
    StaticOutputBuf buffer(bytes.data(), bytes.size());
    BinDataWriter out(&buffer, GetSwappingEndianizer());
    out.Write(uint32_t{2});
    for (const uint8_t flag : {1, 0, 1, 0, 1}) out.Write(flag);
    out.Write(count);
    for (uint32_t i = 0; i < 3; i++) {
        for (uint32_t number = 0; number < 4; number++) out.Write(10 * i + number);
        out.WriteLStrString("node " + std::to_string(i));
    }
    bytes.resize(buffer.Count());
    return bytes;
}
MgErr Read(CodeProfile& profile, const std::vector<uint8_t>& bytes) {
    MemInputBuf buffer(bytes.data(), bytes.size());
    QXDataReader in(&buffer, 0, 0, GetSwappingEndianizer());
    return profile.Read(in);
}

TEST_F(CodeProfileThreadTest, SlotsCountAndTimeTheirNodes) {
    LoadedVI program([](DSHeader*, QE*, int64_t) { return kEndOfDiagram; });
    uint32_t item;
    ASSERT_EQ(0, program.space->AddValue(MakeAlignedBlockTD(3 * 32, 8), 0, &item));
    uint32_t* const info = GetDSCodeInfo(program.Get());
    info[46] = 3;
    info[47] = item;
    program.Init();
    auto& profile = program.vi.Program()->profile;
    profile = std::make_unique<CodeProfile>();
    ASSERT_EQ(0, Read(*profile, Saved(3)));
    EXPECT_TRUE(profile->flags[2]);

    const TDImpPtr result = (MakeClusterTD() << GetUInt64TDR() << GetInt64TDR() << GetUInt32TDR() << GetUInt32TDR()
                                             << GetUInt32TDR() << GetUInt32TDR() << GetStringTDR())
                                .Canonical();
    QXLocalValue array(MakeArrayTD(1, result).Canonical());
    const auto number = [&](int32_t slot, int32_t element) {
        return *static_cast<int64_t*>(array.Element(slot).Element(element).data);
    };
    for (const uint32_t kind : {2u, 4u}) {
        profile->timeKind = kind;
        for (uint32_t slot = 0; slot < 3; slot++) GeneratedCodeProfiler::InitCallback(program.Get(), slot);
        for (int32_t i = 0; i < 3; i++) {
            GeneratedCodeProfiler::BeginCallback(program.Get(), 2, kind);
            ThSleep(2);
            GeneratedCodeProfiler::EndCallback(program.Get(), 2, kind);
            GeneratedCodeProfiler::EndCallback(program.Get(), 1, 0);
        }
        ASSERT_EQ(0, GetProfileResults(program.Get(), array));
        ASSERT_EQ(3, array.ArrayElementCount());
        EXPECT_EQ(3, number(1, 0));
        EXPECT_EQ(0, number(1, 1));
        EXPECT_LE(6000000, number(2, 1));
        EXPECT_GT(6000000000, number(2, 1));
        EXPECT_EQ(23, array.Element(2).Element(5).GetInt32());
        std::string name;
        EXPECT_EQ(0, array.Element(2).Element(6).GetString(&name));
        EXPECT_EQ("node 2", name);
        ResetProfileCounters(program.Get());
        ASSERT_EQ(0, GetProfileResults(program.Get(), array));
        EXPECT_EQ(3, number(1, 0)) << "the first two stay";
        EXPECT_EQ(0, number(2, 0));
    }
    CodeProfile damaged;
    EXPECT_EQ(2, Read(damaged, Saved(-1)));
    EXPECT_EQ(74, Read(damaged, Saved(1000000)));
    EXPECT_NE(0, Read(damaged, Saved(4)));
}

TEST_F(CodeProfileThreadTest, CodeThatFindsNoSlotsChangesNothingElse) {
    LoadedVI program([](DSHeader*, QE*, int64_t) { return kEndOfDiagram; });
    program.Init();
    const std::string before(reinterpret_cast<const char*>(program.Get()), 64);
    for (const uint32_t slot : {0u, 1u}) {
        GeneratedCodeProfiler::InitCallback(program.Get(), slot);
        GeneratedCodeProfiler::BeginCallback(program.Get(), slot, 2);
        GeneratedCodeProfiler::EndCallback(program.Get(), slot, 2);
    }
    EXPECT_EQ(before, std::string(reinterpret_cast<const char*>(program.Get()), 64));
}

}  // namespace
