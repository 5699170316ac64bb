/*
 * Checks how a digital graph turns line states into plots, numbers, texts and levels, using a
 * graph that is held in memory and read through its plot object. MakeTable or MakePacked stores
 * the value, and Read then makes plots from the graph as it stands. MakePacked calls Read itself,
 * while after MakeTable a test may first set the flags of the y scale. When the flags change
 * later, Read has to run again. Digits and levels are checked by calling their functions directly,
 * without a graph.
 */
#include "graphs/DigitalPlotTypes.h"

#include "DebugCapture.h"
#include "Texts.h"
#include "graphs/DigitalTexts.h"
#include "graphs/DigitalTraces.h"
#include "graphs/GraphInMemory.h"
#include "tdcore/TDMeasureData.h"

namespace {

class DigitalPlotsTest : public GraphInMemoryTest {
protected:
    // The states go sample by sample, with as many bytes in a row as there are lines: 5 lines and
    // 10 states make 2 samples. Without times, the time stamps stay as MakeGraph leaves them.
    void MakeTable(int32_t lines, const std::vector<uint8_t>& states, const std::vector<uint32_t>& times = {},
                   int32_t plots = 8) {
        MakeGraph(kDigitalGraph, MakeDigitalTableTD(), plots);
        if (!times.empty()) SetNumbers<uint32_t>(Element(Value(), 0), times);
        SetRows<uint8_t>(Element(Value(), 1), lines, states);
    }
    DigitalBaseType& Digital() { return *plots->DigitalPlots(plots->FirstPlot()); }
    void Read() {
        plots = GraphTypeObjectForGraph(graph);
        ASSERT_TRUE(plots);
    }
    std::string TextAt(int32_t position, int32_t plot, int32_t format) {
        PlotData record = {};
        // The code of the format sits in mBits from bit 10 upwards.
        record.mBits = format << 10;
        AutoDSHandle<LStrHandle> text(plots->GetPointValueString(position, plot, record));
        return StrOf(text.Get());
    }
    // Older digital data: two bytes for each sample, and perhaps the lines of each plot.
    void MakePacked(int32_t bytesPerSample, const std::vector<uint8_t>& bytes, int32_t maskColumns = 0,
                    const std::vector<int32_t>& mask = {}) {
        const TDImpPtr number = GetFloat64TDR();
        const TDImpPtr packed =
            (MakeClusterTD() << number << number << MakeArrayTD(1, GetUInt8TDR()) << GetInt32TDR()).Canonical();
        const TDImpPtr masked = (MakeClusterTD() << packed << MakeArrayTD(2, GetInt32TDR())).Canonical();
        MakeGraph(kDigitalGraph, masked, 40);
        const QXDataPtr data = Element(Value(), 0);
        SetNumbers<uint8_t>(Element(data, 2), bytes);
        Element(data, 3).SetInt32(bytesPerSample);
        if (maskColumns) SetRows<int32_t>(Element(Value(), 1), maskColumns, mask);
        Read();
    }
    AutoPlotTypes plots;
};

TEST_F(DigitalPlotsTest, LinesAreOneBusOrPlotsOfTheirOwn) {
    MakeTable(5, {1, 0, 4, 3, 2, 0, 0, 0, 0, 1});
    Read();
    EXPECT_EQ(1, plots->PlotCount());
    // The last line is the lowest bit. States 1, 4 and 2 count as one, 0 and 3 as zero, so 1 0 4 3
    // 2 is 10101, or 21.
    EXPECT_EQ(21u, Digital().GetPlotSamples(0).ValueAt(0));
    EXPECT_EQ("1", TextAt(1, 0, DigitalFormat::kUnsigned));
    ScaleRow(1).flags = ScaleAttrEntry::kLinesApart;
    Read();
    EXPECT_EQ(5, plots->PlotCount());
    EXPECT_EQ("Z", TextAt(0, 0, DigitalFormat::kBinary));  // the first plot is the last line
    EXPECT_EQ("1", TextAt(0, 4, DigitalFormat::kHex));
    EXPECT_EQ("", TextAt(2, 4, DigitalFormat::kHex));
}

TEST_F(DigitalPlotsTest, ValuesAreCutIntoDigits) {
    const uint8_t states[] = {1, 0, 0, 1, 1, 1, 0, 1, 1, 1, 2, 2, 2, 2, 0, 1, 0, 5};
    const auto text = [&](int32_t from, int32_t count, int32_t code) {
        return FormatDigitalStates(states + from, count, {code, {}});
    };
    // Digits are cut from the end, four lines for each: 10 0111 0111 gives 277. Four lines in
    // state 2 give Z, and one line in state 5 makes its digit unknown.
    EXPECT_EQ("277", text(0, 10, DigitalFormat::kHex));
    EXPECT_EQ("1Z", text(9, 5, DigitalFormat::kHex));
    EXPECT_EQ("?", text(14, 4, DigitalFormat::kHex));
    EXPECT_EQ("1Z", text(9, 2, DigitalFormat::kBinary));
    EXPECT_EQ("", text(0, 10, DigitalFormat::kNone));
    PlotData damaged = {};
    damaged.mBits = PlotData::kValueFormat;
    EXPECT_EQ(DigitalFormat::kNone, DigitalFormatOf(damaged).code);
}

TEST_F(DigitalPlotsTest, TimeStampsSayHowLongASampleLasts) {
    MakeTable(1, {0, 1, 0, 1, 1, 1}, {10, 20, 20, 30});
    Read();
    const DigitalBaseType& digital = Digital();
    EXPECT_EQ(4, digital.SampleCount());
    // A sample lasts from its stamp until the next one. Two are stamped 20, so the later one, 2,
    // holds from there; before 10 there is none, and the last one has no end.
    struct {
        int64_t position;
        int32_t sample;
    } const cases[] = {{5, -1}, {10, 0}, {19, 0}, {20, 2}, {29, 2}, {30, 3}, {1000, 3}};
    for (const auto& one : cases) EXPECT_EQ(one.sample, digital.SampleAt(one.position)) << one.position;
    EXPECT_EQ(1, digital.NextSampleAt(10.5, -1));
    EXPECT_EQ(3, digital.NextSampleAt(21, 1));
    EXPECT_EQ(4, digital.NextSampleAt(31, 1));
}

TEST_F(DigitalPlotsTest, PackedLinesAreNeverReadBeyondTheirSample) {
    MakePacked(2, {0x01, 0x04, 0xFF, 0xFF, 0, 0, 7});
    EXPECT_EQ(16, plots->PlotCount());
    EXPECT_EQ(3, Digital().SampleCount());
    EXPECT_EQ(1u, Digital().GetPlotSamples(10).ValueAt(0));
    EXPECT_EQ(0u, Digital().GetPlotSamples(9).ValueAt(0));

    MakePacked(2, {0x08, 0x02, 0xFF, 0xFF}, 4, {3, -1, 9, 40, 1 << 30, -5, -5, -5});
    EXPECT_EQ(2, plots->PlotCount());
    EXPECT_EQ(3u, Digital().GetPlotSamples(0).ValueAt(1));  // line 40 keeps its place
    EXPECT_EQ(3, Digital().GetPlotSamples(0).lines);
    EXPECT_EQ("3", TextAt(0, 0, DigitalFormat::kHex));
    EXPECT_EQ(0u, Digital().GetPlotSamples(1).ValueAt(1));

    // A size has to be positive, and 5 is more than the four bytes there are, so no sample is
    // whole.
    for (const int32_t size : {0, -1, INT32_MIN, 5, INT32_MAX}) {
        MakePacked(size, {1, 2, 3, 4});
        EXPECT_EQ(0, plots->PlotCount()) << size;
    }
}

TEST_F(DigitalPlotsTest, RowsAreCountedFromTheBottomOfTheirScale) {
    MakeTable(2, {0, 1, 1, 1, 0, 0}, {}, 2);
    ScaleRow(1).flags = ScaleAttrEntry::kLinesApart | ScaleAttrEntry::kLockedDigital;
    Read();
    // Plot 0 is at the top, in row 2. A row reaches half a unit to both sides of its number, so
    // two rows span 0.5 to 2.5.
    EXPECT_EQ(std::pair(2, 1), std::pair(plots->RowOfDigitalPlot(0), plots->RowOfDigitalPlot(1)));
    PlotDataRange range;
    range.scaleKind = kYScalePart;
    range.scale = plots->GetPlotScale(kYScalePart, 0);
    plots->GetDataRange(range);
    EXPECT_EQ(std::pair(0.5, 2.5), std::pair(range.minimum, range.maximum));
    range = {kXScalePart, plots->GetPlotScale(kXScalePart, 0), false};
    Plot(1).mBits |= 2 << 4;
    plots->GetDataRange(range);
    EXPECT_EQ(std::pair(0.0, 3.0), std::pair(range.minimum, range.maximum));  // the last sample has a width

    double x, y, z;
    EXPECT_EQ(kPointPinned, plots->GetPointValue(0, 7, &x, &y, &z));
    EXPECT_EQ(std::pair(2.0, 2 - 0.5 + 0.4), std::pair(x, y));  // low, in a row of 10 pixels
    EXPECT_EQ(kPointFound, plots->GetPointValue(1, 1, &x, &y, &z));
    EXPECT_EQ(1 + 0.5 - 0.3, y);
    EXPECT_EQ(kNoPlotGiven, plots->GetPointValue(-1, 1, &x, &y, &z));

    PixelSearch search;
    search.point = {88, 12};
    int32_t plot = kNoPlot, index = -1;
    EXPECT_EQ(kPointFound, plots->FindNearestPoint(search, &plot, &index, nullptr));
    EXPECT_EQ(std::pair(1, 1), std::pair(plot, index));
}

TEST_F(DigitalPlotsTest, BusesOfTheGraphCollectTheirLines) {
    MakeTable(3, {1, 0, 0, 1, 1, 1}, {}, 3);
    ScaleRow(1).flags = ScaleAttrEntry::kLinesApart;
    graph->objFlags |= kGraphShowsBuses;
    BusRecord bus = {};
    bus.isBus = 1;
    SetGraphList(&bus.plotIndexes, std::vector<int32_t>{0, 1, 2});
    SetGraphList(&graph->graphData->buses, std::vector<BusRecord>{bus});
    Read();
    // Plot 0 is the last line, so going from the last member to the first gives the lines in the
    // order of the table: 1, 0, 0.
    EXPECT_EQ((std::vector<uint8_t>{1, 0, 0}), GetBusStates(bus, *plots, 0));
    EXPECT_EQ(4, plots->RowOfDigitalPlot(-2));
    EXPECT_EQ(3, plots->RowOfDigitalPlot(0));
    PlotData format = {};
    format.mBits = DigitalFormat::kBinary << 10;
    AutoDSHandle<LStrHandle> text(GetDigitalBusStr(graph, 0, 0, format, *plots));
    EXPECT_EQ("100", StrOf(text.Get()));
    EXPECT_EQ(nullptr, GetDigitalBusStr(graph, 0, 1, format, *plots));
    (*bus.plotIndexes)->items[1] = 77;  // out of a damaged file
    EXPECT_TRUE(GetBusStates(bus, *plots, 0).empty());
}

TEST_F(DigitalPlotsTest, LevelsFollowTheStates) {
    // States 3 and 4 together are a bus, yet 0 and 1 are mixed. An empty list counts as a bus, and
    // 200 falls to low like 6.
    struct {
        std::vector<uint8_t> states;
        DigitalLevel level;
    } const cases[] = {{{0, 0}, DigitalLevel::Zero}, {{1}, DigitalLevel::One},      {{3, 6}, DigitalLevel::Low},
                       {{4, 4}, DigitalLevel::High}, {{2}, DigitalLevel::Floating}, {{5}, DigitalLevel::Unknown},
                       {{3, 4}, DigitalLevel::Bus},  {{0, 1}, DigitalLevel::Mixed}, {{}, DigitalLevel::Bus},
                       {{200}, DigitalLevel::Low}};
    for (const auto& one : cases) {
        EXPECT_EQ(one.level, ClassifyDigitalLevel(one.states.data(), static_cast<int32_t>(one.states.size())));
    }
}

}  // namespace
