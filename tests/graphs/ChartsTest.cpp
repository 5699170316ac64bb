#include "graphs/Charts.h"

#include <array>
#include <cmath>
#include <random>

#include "data/ChartHistory.h"
#include "editor/osupport.h"
#include "graphs/GraphClearing.h"
#include "graphs/GraphOnPanel.h"
#include "heapobjs/PropCallHelper.h"
#include "panel/CoordSystems.h"
#include "panel/PanelDrawing.h"
#include "qxrt/Charts.h"
#include "tdcore/TDMeasureData.h"
#include "tdcore/TDMeasureDataImp.h"

namespace {

// The record of what its program has written lies in the place of a second terminal.
class ChartsThreadTest : public GraphOnPanelTest {
protected:
    void AddChart(int16_t chartType, const TDImpPtr& type) {
        program = std::make_unique<LoadedVI>(
            nullptr, std::vector<Terminal>{{type, true}, {MakeAlignedBlockTD(sizeof(StripChartRec), 8), true}});
        program->Init();
        panel = MakeFullPanel(program->vi, {0, 0, 160, 280});
        AddGraph(chartType, type);
        uint8_t* const place = Header()->dataSpace->Value(GetFPDCOInfo(Header(), 1)->dataItem);
        offset = int32_t(place - reinterpret_cast<uint8_t*>(Header()));
        graph->histDSOffset = uint32_t(offset);
        element = type;
        record = reinterpret_cast<StripChartRec*>(place);
        *record = {{}, int32_t(type.DataSize()), 1, 8, nullptr, {}};
        record->added.buffer = DSNewHClr(8 + 100 * type.DataSize());
        **reinterpret_cast<int32_t**>(record->added.buffer) = 100;
        ASSERT_EQ(0, InitDisposeProtectedStripChartRec(Header(), offset, 1));
        x->map.maximum = 50;
        graph->objFlags &= ~uint32_t{kGraphFitX};
    }
    void TearDown() override {
        for (ChartHistoryRing* const ring : {&record->shown, &record->added}) {
            for (int32_t i = 0; ring->buffer && i < elements; i++)
                element.DeflateDataEx(*ring->buffer + 8 + i * record->elementSize, true);
            DSDisposeHandle(ring->buffer);
        }
        EXPECT_EQ(0, InitDisposeProtectedStripChartRec(Header(), offset, 0));
        *record = {};
        GraphOnPanelTest::TearDown();
    }
    void OpenChart() {
        ASSERT_TRUE(OpenFrontPanel(&program->vi, true));
        WindowsFixture::Pump();
        window = HeapGetWindow(program->vi.GetFPHeap());
    }
    void Display() const {
        const ObjCoordSystemScope port(graph);
        oDisplayVal(graph, nullptr, Value().data, 0);
        WindowsFixture::Pump();
    }
    void Write(const std::vector<double>& values, int32_t plots = 1) const {
        EXPECT_EQ(0, WriteVectStripChartHistoryDataUID(Header(), values.data(), int32_t(values.size()) / plots, offset,
                                                       0, nullptr, 0, 0));
    }
    // Of the plot area, as the window shows it.
    std::vector<uint32_t> Picture() const {
        constexpr Rect kInner = {11, 51, 109, 249};
        const int32_t width = kInner.right - kInner.left, height = kInner.bottom - kInner.top;
        XImage* const image = XGetImage(gDisplay, WGetXWindow(window), kInner.left, kInner.top, uint32_t(width),
                                        uint32_t(height), AllPlanes, ZPixmap);
        std::vector<uint32_t> pixels;
        for (int32_t v = 0; v < height; v++)
            for (int32_t h = 0; h < width; h++) pixels.push_back(uint32_t(XGetPixel(image, h, v) & 0xFFFFFF));
        XDestroyImage(image);
        return pixels;
    }
    // How many pixels change when all of the chart is drawn again. What was added to it lacks nothing.
    size_t PixelsOffWhole() const {
        const std::vector<uint32_t> before = Picture();
        ForgetChartPicture(graph);
        Display();
        const std::vector<uint32_t> after = Picture();
        size_t different = 0;
        for (size_t i = 0; i < before.size(); i++) different += before[i] != after[i];
        return different;
    }
    DSHeader* Header() const { return program->Get(); }
    bool HasPlot(int32_t h) const {  // in that column of pixels
        for (int32_t v = 12; v < 108; v++)
            if (ColorAt(h, v) == kWhite) return true;
        return false;
    }
    int32_t offset = 0, elements = 100;
    TDImpPtr element;  // of the history
    StripChartRec* record = nullptr;
};

TEST_F(ChartsThreadTest, TheLastNumbersShow) {
    AddChart(kStripChart, GetFloat64TDR());
    const auto write = [&](const std::vector<double>& values) {
        EXPECT_EQ(0, WriteVectStripChartHistoryDataUID(Header(), values.data(), int32_t(values.size()), offset, 0,
                                                       nullptr, 0, 0));
    };
    write(std::vector<double>(20, 5));
    OpenChart();
    EXPECT_EQ(50, x->map.maximum);
    EXPECT_TRUE(HasPlot(100));
    EXPECT_FALSE(HasPlot(200));

    std::vector<double> ramp(250);
    for (size_t i = 0; i < ramp.size(); i++) ramp[i] = double(i);
    write(ramp);  // of which the ring keeps 100
    Display();
    EXPECT_EQ(std::pair(219.0, 269.0), std::pair(x->map.minimum, x->map.maximum));
    EXPECT_EQ(std::pair(199.0, 249.0), std::pair(y->map.minimum, y->map.maximum));
    EXPECT_TRUE(HasPlot(200));
    ClearChart(graph);
    WindowsFixture::Pump();
    EXPECT_EQ(std::pair(0.0, 50.0), std::pair(x->map.minimum, x->map.maximum));
    EXPECT_FALSE(HasPlot(200));
}

TEST_F(ChartsThreadTest, WaveformsShowAtTheirTimes) {
    const TDImpPtr type = MakeFloat64WaveformTD();
    AddChart(kStripChart, type);
    const auto write = [&](double start) {
        QXLocalValue waveform(type);
        const TDImpPtr fields = MeasureElementTD(type);
        auto* const place = static_cast<uint8_t*>(waveform.data);
        const std::array<double, 10> samples = {1, 2, 1, 2, 1, 2, 1, 2, 1, 3};
        QXDataPtr{GetEltTDR(fields, 0), place}.SetDouble(start);
        QXDataPtr{GetEltTDR(fields, 1), place + fields.EltOffset(1)}.SetDouble(1);
        QXDataPtr{GetEltTDR(fields, 2), place + fields.EltOffset(2)}.SetNumericArray(kTCFloat64, samples.data(), 10);
        EXPECT_EQ(0, WriteNonFlatVectStripChartHistoryData(Header(), waveform.data, 1, offset, &type, nullptr, 0, 0));
    };
    write(0);
    write(10);
    write(40);
    OpenChart();
    const auto column = [&](double time) {
        int32_t h;
        ScaleMapValuesToPixels32(x->map, kTCFloat64, &time, 0, 1, &h, 4);
        return h;
    };
    EXPECT_EQ(std::pair(1.0, 3.0), std::pair(y->map.minimum, y->map.maximum));
    EXPECT_TRUE(HasPlot(column(9.5)));  // they follow each other
    EXPECT_FALSE(HasPlot(column(30)));
    EXPECT_TRUE(HasPlot(column(45)));
    write(100);
    Display();
    EXPECT_EQ(std::pair(59.0, 109.0), std::pair(x->map.minimum, x->map.maximum));
}

TEST_F(ChartsThreadTest, ScalesMayBeFarWiderThanTheHistory) {
    AddChart(kStripChart, GetFloat64TDR());
    const std::vector<double> values(20, 5);
    OpenChart();
    for (const int16_t kind : {kStripChart, kSweepChart, kScopeChart}) {
        graph->graphType = kind;
        for (const auto& [low, high] : {std::pair(0.0, 1e12),
                                        {-1e9, 50.0},
                                        {std::nan(""), 50.0},
                                        {0.0, HUGE_VAL},
                                        {-1e300, 1e300},
                                        {5.0, 5.0},
                                        {50.0, 0.0}}) {
            x->map.minimum = low;
            x->map.maximum = high;
            EXPECT_EQ(0, WriteVectStripChartHistoryDataUID(Header(), values.data(), 20, offset, 0, nullptr, 0, 0));
            Display();
            EXPECT_LE(ItemAt(graph->graphData->plots, 0)->cnt, 101)
                << low << " " << high;  // those that it still has, and a gap
        }
    }
}

// New values are drawn beside what shows already; the picture is the same as if all of it were drawn.
TEST_F(ChartsThreadTest, WhatIsAddedLooksLikeTheWhole) {
    AddChart(kStripChart, (MakeClusterTD() << GetFloat64TDR() << GetFloat64TDR()).Canonical());
    OpenChart();
    std::mt19937 random(7);
    double at = 0;
    for (const int16_t kind : {kStripChart, kScopeChart, kSweepChart}) {
        SCOPED_TRACE(kind);
        ClearChart(graph);
        graph->graphType = kind;
        y->map.minimum = -1.2;
        y->map.maximum = 1.2;
        graph->objFlags &= ~uint32_t{kGraphFitY};
        for (int32_t round = 0; round < 60; round++) {
            std::vector<double> values;
            for (uint32_t i = 0; i < 1 + random() % 5; i++) {
                at += 0.3;
                values.push_back(std::sin(at));
                values.push_back(std::cos(at * 0.7));
            }
            Write(values, 2);
            Display();
            if (round % 6 == 5) {
                EXPECT_LE(PixelsOffWhole(), 20u) << round;
            }
        }
        EXPECT_GT(x->map.UpperEnd(), 150);
    }
}

TEST_F(ChartsThreadTest, SeveralWaveformsHaveAPlotEach) {
    const TDImpPtr waveform = MakeFloat64WaveformTD();
    AddChart(kStripChart, MakeArrayTD(1, waveform));
    record->elementSize = int32_t(waveform.DataSize());
    element = waveform;
    elements = 200;
    DSDisposeHandle(record->added.buffer);
    record->added.buffer = DSNewHClr(8);
    **reinterpret_cast<int32_t**>(record->added.buffer) = 100;
    const auto write = [&](double start) {
        QXLocalValue row(ObjGetTDR(graph));
        ASSERT_EQ(0, row.SetArraySize(2));
        for (int32_t i = 0; i < 2; i++) {
            const QXDataPtr one = {MeasureElementTD(waveform), row.Element(i).data};
            const std::array<double, 5> samples = {1.0 + i, 2.0 + i, 3.0 + i, 2.0 + i, 1.0 + i};
            one.Element(0).SetDouble(start);
            one.Element(1).SetDouble(1);
            one.Element(2).SetNumericArray(kTCFloat64, samples.data(), 5);
        }
        SpectroInput input;
        input.array = row.GetHandle();
        input.element = waveform;
        input.oneRow = true;
        EXPECT_EQ(0, SpectroAccum(record->elementSize, record->dataOffset, input, &record->added, {}));
    };
    write(0);
    write(5);
    OpenChart();
    EXPECT_EQ(2, ItemCount(graph->graphData->plots));
    EXPECT_EQ(std::pair(1.0, 4.0), std::pair(y->map.minimum, y->map.maximum));
    write(45);
    write(50);
    Display();
    EXPECT_NEAR(54, x->map.maximum, 0.3);
    EXPECT_LE(PixelsOffWhole(), 4u);
    write(3);  // before the end of the last one: they begin anew
    Display();
    double first = 0, last = 0;
    EXPECT_TRUE(GetChartXRange(graph, &first, &last));
    EXPECT_EQ(std::pair(3.0, 7.0), std::pair(first, last));
}

}  // namespace
