/*
 * Checks how a control's value and a chart's record behind it become the bytes of a display
 * payload, and how incoming bytes become the control's value. The fixture lays out a chart record
 * by hand in the data space of a program with one number, so that a test can fill the record's two
 * rings and compare whole payloads word by word. Another test goes the other way and reads the
 * value back from two places.
 */
#include "data/PanelBytes.h"

#include <cstring>

#include "DebugCapture.h"
#include "data/ChartHistory.h"
#include "execsys/RunningVIs.h"
#include "tdcore/TDArray.h"
#include "vi/FPDCODataInterface.h"

namespace {

// A program with a number, and a chart's record behind it.
class PanelBytesThreadTest : public VIRunsThreadTest {
protected:
    PanelBytesThreadTest() {
        const TDImpPtr points = MakeArrayTD(1, GetInt32TDR()).Canonical();
        // These types must mirror StripChartRec field by field, since the record is later reached
        // by a plain cast; the check below catches only a difference in total size.
        const TDImpPtr ring =
            (MakeClusterTD() << GetInt32TDR() << GetInt32TDR() << GetInt32TDR() << points).Canonical();
        const TDImpPtr chart =
            (MakeClusterTD() << ring << GetInt32TDR() << GetInt16TDR() << GetInt16TDR() << GetUInt64TDR() << ring)
                .Canonical();
        uint32_t item = 0, list = 0;
        MustBe(!program.space->AddValue(chart, 0, &item) && chart.DataSize() == sizeof(StripChartRec));
        // Sixteen bytes for one entry: two 16-bit numbers, then three 32-bit ones.
        MustBe(!program.space->AddValue(MakeAlignedBlockTD(16, 4), 0, &list));
        const int16_t entry[2] = {0, 1};
        const uint32_t place[3] = {item, program.types.Offset(item), 0};
        std::memcpy(program.space->Value(list), entry, sizeof entry);
        std::memcpy(program.space->Value(list) + sizeof entry, place, sizeof place);
        auto* const info = reinterpret_cast<uint32_t*>(program.space->Value(DSTM::kSecondTable | 1));
        info[15] = 1;
        info[17] = list;
        program.Init();
        MustBe(!program.vi.FPData().Init(program.vi));
        record = reinterpret_cast<StripChartRec*>(program.space->Value(item));
        record->dimensions = 1;
        record->elementSize = record->dataOffset = 4;
    }
    // The words arrive big-endian and are swapped, so that expectations can be plain numbers. The
    // caller owns the payload's handle and must dispose of it.
    std::vector<uint32_t> Build(std::vector<uint32_t>* since) {
        DisplayPayload payload;
        EXPECT_EQ(0, BuildDisplayPayload(program.Get(), 0, 4, true, since, &payload));
        EXPECT_EQ(1u, payload.histories);
        std::vector<uint32_t> words(DSGetHandleSize(payload.bytes) / 4);
        std::memcpy(words.data(), *payload.bytes, words.size() * 4);
        for (uint32_t& word : words) word = __builtin_bswap32(word);
        DSDisposeHandle(payload.bytes);
        return words;
    }
    LoadedVI program{[](DSHeader*, QE*, int64_t) { return kEndOfDiagram; }, {{GetInt32TDR(), false}}};
    StripChartRec* record;
};

TEST_F(PanelBytesThreadTest, AChartGoesWithItsPointsInOrder) {
    const int32_t four[] = {4, 5, 6, 3, 4};  // its size, then the slots: the next one is the third
    for (ChartHistoryRing* const ring : {&record->shown, &record->added}) {
        *ring = {6, 4, 2, DSNewHandle(sizeof four)};
        std::memcpy(*ring->buffer, four, sizeof four);
    }
    // Reading starts at index 2 of the slots 5, 6, 3, 4 and wraps round, which gives 3, 4, 5, 6.
    const std::vector<uint32_t> all = {0, 24, 4, 1, 0, 6, 4, 3, 4, 5, 6}, last = {0, 12, 1, 1, 0, 6, 1, 6};
    std::vector<uint32_t> since;
    EXPECT_EQ(all, Build(&since));
    EXPECT_EQ(6u, since[0]);
    // Six points exist, so whoever has five lacks just the last one.
    since[0] = 5;
    EXPECT_EQ(last, Build(&since));
    since[0] = 7;
    DebugCapture capture;
    EXPECT_EQ(all, Build(&since)) << "there never was such a point";
    // Without since, building uses up the added points: the third word is 4 here and 0 in the next
    // call, so these two lines can't change places.
    EXPECT_EQ(all, Build(nullptr));
    EXPECT_EQ(0u, Build(nullptr)[2]) << "they have been sent";
    record->added.position = 9;
    record->added.held = 1;
    DisplayPayload payload;
    EXPECT_EQ(1, BuildDisplayPayload(program.Get(), 0, 0, true, nullptr, &payload));
    EXPECT_EQ(1, BuildDisplayPayload(program.Get(), 1, 0, true, nullptr, &payload));
}

TEST_F(PanelBytesThreadTest, DamagedBytesLeaveTheOldValue) {
    const uint8_t bytes[] = {0, 0, 1, 2};
    const auto value = [&] {
        int32_t its = 0;
        ReadDCOTransferData(program.Get(), 0, &its, kReadAlways, nullptr, nullptr);
        EXPECT_EQ(its, program.vi.FPData().GetDCORecord(0)->operate.GetInt32());
        return its;
    };
    EXPECT_EQ(0, SetControlFromBytes(program.Get(), 0, bytes, 4, kRunningVersion));
    EXPECT_EQ(0x102, value());
    // Three bytes are too few for an i32.
    EXPECT_NE(0, SetControlFromBytes(program.Get(), 0, bytes, 3, kRunningVersion));
    EXPECT_EQ(0x102, value());
}

}  // namespace
