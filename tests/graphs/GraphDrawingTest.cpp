#include "graphs/GraphDrawing.h"

#include <array>
#include <atomic>
#include <cmath>
#include <random>

#include "controls/Array.h"
#include "controls/Cluster.h"
#include "data/ChartHistory.h"
#include "editor/osupport.h"
#include "graphs/Charts.h"
#include "graphs/DigitalTraces.h"
#include "graphs/GraphAttributes.h"
#include "graphs/GraphInMemory.h"
#include "graphs/GraphOnPanel.h"
#include "graphs/GraphRecords.h"
#include "graphs/GraphZoom.h"
#include "panel/CoordSystems.h"
#include "panel/ObjectData.h"
#include "panel/PanelDrawing.h"
#include "qxrt/Charts.h"
#include "tdcore/QxVariant.h"
#include "tdcore/TDMeasureData.h"
#include "tdcore/TDMeasureDataImp.h"

namespace {

class GraphDrawingThreadTest : public GraphOnPanelTest {
protected:
    void SetValue(const std::vector<double>& values) const {
        ASSERT_EQ(0, Value().SetNumericArray(kTCFloat64, values.data(), int32_t(values.size())));
    }
    void Display() const {
        const ObjCoordSystemScope port(graph);
        oDisplayVal(graph, nullptr, Value().data, 0);
        WindowsFixture::Pump();
    }
};

TEST_F(GraphDrawingThreadTest, AnArrayShowsWhenItsPanelOpensAndWhenItChanges) {
    AddGraph(kWaveformGraph, MakeArrayTD(1, GetFloat64TDR()));
    SetValue({0, 6, 6, 10});
    Show();
    EXPECT_EQ(std::pair(0.0, 3.0), std::pair(x->map.minimum, x->map.maximum));
    EXPECT_EQ(std::pair(0.0, 10.0), std::pair(y->map.minimum, y->map.maximum));
    const auto at = [&](double h, double v) {
        int32_t p[2];
        ScaleMapValuesToPixels32(x->map, kTCFloat64, &h, 0, 1, p, 4);
        ScaleMapValuesToPixels32(y->map, kTCFloat64, &v, 0, 1, p + 1, 4);
        return ColorAt(p[0], p[1]);
    };
    EXPECT_EQ(kWhite, at(1.4, 6));
    EXPECT_EQ(kGrid, at(1, 3.3));
    EXPECT_EQ(kBlack, at(1.4, 3.3));

    SetValue({7, 14, 12, 12});
    Display();
    EXPECT_EQ(std::pair(7.0, 14.0), std::pair(y->map.minimum, y->map.maximum));
    EXPECT_EQ("14 7 10 12 ", Labels(y));
    EXPECT_EQ(kWhite, at(2.4, 12));
    EXPECT_EQ(kBlack, at(1.4, 11.2));  // what was there has gone

    SetValue({});
    Display();
    EXPECT_EQ(kBlack, at(2.4, 11.2));
}

// With a picture of its own, the graph draws the same.
TEST_F(GraphDrawingThreadTest, GraphsMayDrawOffScreen) {
    AddGraph(kWaveformGraph, MakeArrayTD(1, GetFloat64TDR()));
    graph->objFlags |= kGraphOffScreen;
    SetValue({0, 5, 5, 10});
    Show();
    EXPECT_NE(0u, graph->cachedImage);
    EXPECT_EQ(kWhite, ColorAt(150, 60));
    EXPECT_EQ(kBlack, ColorAt(145, 85));
    SetValue({0, 2, 2, 10});
    Display();
    EXPECT_EQ(kBlack, ColorAt(145, 58));
    EXPECT_EQ(kWhite, ColorAt(150, 89));
    graph->OffsetBy({0, 0});
    EXPECT_EQ(0u, graph->cachedImage);
}

// The second y scale has a plot area of its own below the first one.
TEST_F(GraphDrawingThreadTest, StackedPlotAreasShareTheHeightOfTheirGraph) {
    AddGraph(kWaveformGraph, MakeArrayTD(2, GetFloat64TDR()));
    Part* const first = FindPart(graph, kContentPart);
    first->bounds.bottom = 60;
    auto* const second = AddPart<Cosmetic>(graph, kCosmeticClass, kContentPart, {60, 50, 110, 250});
    second->partOrder = 1;
    second->bgColor = 0x400000;
    Scale* const lower = AddScale(graph, {55, 5, 115, 49}, kScaleFlags, kYScalePart);
    lower->partOrder = 1;
    second->masterPart = lower->masterPart = kFramePart;
    ASSERT_EQ(3, SyncScaleTables(graph));
    *ItemAt(graph->graphData->scales, 2) = {kYScalePart, 1, ScaleAttrEntry::kFits, kNoPlotColor, kNoPlotColor, 0, 0, {},
                                            1,           0};
    ASSERT_EQ(0, SetNumPlots(graph, 2));
    ItemAt(graph->graphData->plots, 1)->yScale = 1;
    ASSERT_EQ(0, PlaceGraphScales(graph));
    ASSERT_EQ(0, Value().SetArraySize2D(2, 3));
    const double rows[] = {1, 2, 3, 10, 20, 30};
    std::copy_n(rows, 6, static_cast<double*>(Value().ArrayElementPtr().data));
    Show();
    EXPECT_EQ(std::pair(1.0, 3.0), std::pair(y->map.minimum, y->map.maximum));
    EXPECT_EQ(std::pair(10.0, 30.0), std::pair(lower->map.minimum, lower->map.maximum));
    EXPECT_EQ(kWhite, ColorAt(150, 35));
    EXPECT_EQ(0xFF4242u, ColorAt(150, 85));

    graph->bounds = FindPart(graph, kFramePart)->bounds;
    const Rect larger = {0, 0, 190, 270};
    EXPECT_EQ(0u, graph->Size(&larger, 0));
    EXPECT_EQ(10, first->bounds.top);
    EXPECT_EQ(80, first->bounds.bottom);
    EXPECT_EQ(80, second->bounds.top);
    EXPECT_EQ(150, second->bounds.bottom);
    EXPECT_EQ(std::pair(148, 81), std::pair(lower->map.pixelStart, lower->map.pixelEnd));
    EXPECT_EQ(150, x->bounds.top);
}

TEST_F(GraphDrawingThreadTest, ToolsChangeTheRangesOfScales) {
    AddGraph(kWaveformGraph, MakeArrayTD(1, GetFloat64TDR()));
    SetValue({0, 5, 5, 10});
    Show();
    const auto ranges = [&] {
        const auto round = [](double value) { return std::round(value * 10) / 10; };
        return std::array{round(x->map.minimum), round(x->map.maximum), round(y->map.minimum), round(y->map.maximum)};
    };
    using Ranges = std::array<double, 4>;
    EXPECT_EQ(0, FindPlotAtPoint(graph, {61, 150}));
    EXPECT_EQ(kNoPlot, FindPlotAtPoint(graph, {65, 150}));
    const Point centre = {60, 150}, corner = {35, 200};
    EXPECT_EQ(0, ZoomGraphToRect(graph, centre, {60, 200}, 0));  // no height
    EXPECT_EQ((Ranges{0, 3, 0, 10}), ranges());
    EXPECT_EQ(0, ZoomGraphToRect(graph, corner, centre, 0));
    EXPECT_EQ((Ranges{1.5, 2.3, 4.9, 7.5}), ranges());
    EXPECT_EQ(kBlack, ColorAt(160, 60));
    EXPECT_FALSE(SetGraphTool(graph, kFitTool));
    WindowsFixture::Pump();
    EXPECT_EQ((Ranges{0, 3, 0, 10}), ranges());
    EXPECT_TRUE(SetGraphTool(graph, kZoomInTool));
    EXPECT_EQ(0, ZoomGraphAtPoint(graph, centre, 0, 0));
    EXPECT_EQ((Ranges{0.2, 2.8, 0.5, 9.5}), ranges());
    EXPECT_EQ(0, ZoomGraphAtPoint(graph, centre, 2, 0));
    EXPECT_EQ((Ranges{0, 3, 0.1, 9.9}), ranges());
    EXPECT_EQ(0, ShiftGraphScales(graph, 198, 0, 0));
    EXPECT_EQ(std::pair(3.0, 6.0), std::pair(ranges()[0], ranges()[1]));
}

// A row of the legend: the name, the sample, and whether the plot shows. There are two of them.
TEST_F(GraphDrawingThreadTest, ItsLegendHasASampleOfEachPlot) {
    AddGraph(kWaveformGraph, MakeArrayTD(2, GetFloat64TDR()));
    ASSERT_EQ(0, SetNumPlots(graph, 2));
    const TDImpPtr rows = GetEltTDR(LazyInitTDRTableEntry(452), 11), row = GetEltTDRFromContainer(rows);
    auto* const legend = AddPart<IndexArray>(graph, kArrayClass, kPlotLegendPart, {20, 60, 60, 140});
    ObjListBringToFront(graph->partsList, legend);
    legend->typeDesc = AddTypeToVI(legend->heap, rows);
    AddPart<Cosmetic>(legend, kCosmeticClass, kContentPart, legend->bounds)->masterPart = kFramePart;
    AddPart<Cosmetic>(legend, kCosmeticClass, kFramePart, legend->bounds);
    legend->lastCell = {1, 0};
    const auto make = [&](int32_t classId, BasicObject* owner, const TDImpPtr& type, Rect place) {
        auto* const control = static_cast<DDO*>(NewObject(legend->heap, 0, classId));
        control->owner = owner;
        control->bounds = place;
        control->typeDesc = AddTypeToVI(legend->heap, type);
        return control;
    };
    auto* const cluster = static_cast<StdCluster*>(make(kClusterClass, legend, row, {20, 60, 40, 140}));
    legend->element = cluster;
    AddPart<Cosmetic>(cluster, kCosmeticClass, kFramePart, cluster->bounds);
    cluster->ddoList = NewObjList(legend->heap, 0);
    auto* const pane = static_cast<Pane*>(NewObject(legend->heap, 0, kPaneClass));
    pane->owner = cluster;
    pane->bounds = cluster->bounds;
    pane->zPlaneList = NewObjList(legend->heap, 0);
    cluster->paneHierarchy = pane;
    for (const int32_t left : {60, 100, 130}) {
        DDO* const control = make(kDDOClass, pane, GetBooleanTDR(), {0, int16_t(left - 60), 20, int16_t(left - 40)});
        AddPart<Cosmetic>(control, kCosmeticClass, kFramePart, control->bounds);
        ObjListInsert(&cluster->ddoList, control, ObjList::kAtEnd);
        ObjListInsert(&pane->zPlaneList, control, ObjList::kAtEnd);
    }
    ASSERT_EQ(0, Value().SetArraySize2D(2, 3));
    Show();
    const auto hasColor = [&](int32_t top, uint32_t color) {
        for (int32_t v = top; v < top + 20; v++)
            if (ColorAt(110, v) == color) return true;
        return false;
    };
    EXPECT_TRUE(hasColor(20, kWhite));
    EXPECT_TRUE(hasColor(40, 0xFF4242));
    EXPECT_FALSE(hasColor(20, 0xFF4242));
}

// Writes a ramp that gets longer and higher, until it is told to end.
std::atomic<bool> gEnds;
int64_t Ramps(DSHeader* program, QE*, int64_t state) {
    static int32_t count;
    if (state == kDiagram) count = 2;
    std::vector<double> values(static_cast<size_t>(count++));
    for (size_t i = 0; i < values.size(); i++) values[i] = double(i);
    QXLocalArray array(kTCFloat64);
    array.SetNumericArray(kTCFloat64, values.data(), int32_t(values.size()));
    EXPECT_EQ(0, WriteDCOTransferData(program, 0, array.data, kWriteFromDiagram, nullptr, nullptr, false));
    return gEnds || count > 100'000 ? kEndOfDiagram : -(kDiagram + 1);
}
TEST_F(GraphDrawingThreadTest, ARunningProgramDrawsInIt) {
    const TDImpPtr type = MakeArrayTD(1, GetFloat64TDR());
    program = std::make_unique<LoadedVI>(Ramps, std::vector<Terminal>{{type, true}});
    program->Init();
    panel = MakeFullPanel(program->vi, {0, 0, 160, 280});
    AddGraph(kWaveformGraph, type);
    ASSERT_EQ(0, program->vi.FPData().AddDCO(0, static_cast<FPDCO*>(graph->owner)->data));
    gEnds = false;
    ASSERT_TRUE(OpenFrontPanel(&program->vi, true));
    WindowsFixture::Pump();
    window = HeapGetWindow(program->vi.GetFPHeap());
    ASSERT_EQ(0, program->vi.Execution().Go());
    for (double before = 0; before < 20; before = x->map.maximum)
        ASSERT_TRUE(WindowsFixture::PumpUntil([&] { return x->map.maximum > before; })) << before;
    gEnds = true;
    ASSERT_TRUE(WindowsFixture::PumpUntil([&] { return program->vi.GetExecState() == kVIIsIdle; }));
    WindowsFixture::Pump();
    EXPECT_EQ(x->map.maximum, y->map.maximum);
    int32_t white = 0;
    for (int32_t v = 55; v < 65; v++) white += ColorAt(150, v) == kWhite;  // in the middle of a ramp
    EXPECT_GE(white, 1);
}

// The record of what its program has written lies in the place of a second terminal.
class ChartDrawingThreadTest : public GraphDrawingThreadTest {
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
        record = reinterpret_cast<StripChartRec*>(place);
        *record = {{}, int32_t(type.DataSize()), 1, 8, nullptr, {}};
        record->added.buffer = DSNewHClr(8 + 100 * type.DataSize());
        **reinterpret_cast<int32_t**>(record->added.buffer) = 100;
        ASSERT_EQ(0, InitDisposeProtectedStripChartRec(Header(), offset, 1));
        x->map.maximum = 50;
    }
    void TearDown() override {
        for (ChartHistoryRing* const ring : {&record->shown, &record->added}) {
            for (int32_t i = 0; ring->buffer && i < 100; i++)
                ObjGetTDR(graph).DeflateDataEx(*ring->buffer + 8 + i * record->elementSize, true);
            DSDisposeHandle(ring->buffer);
        }
        EXPECT_EQ(0, InitDisposeProtectedStripChartRec(Header(), offset, 0));
        *record = {};
        GraphDrawingThreadTest::TearDown();
    }
    void OpenChart() {
        ASSERT_TRUE(OpenFrontPanel(&program->vi, true));
        WindowsFixture::Pump();
        window = HeapGetWindow(program->vi.GetFPHeap());
    }
    DSHeader* Header() const { return program->Get(); }
    bool HasPlot(int32_t h) const {  // in that column of pixels
        for (int32_t v = 12; v < 108; v++)
            if (ColorAt(h, v) == kWhite) return true;
        return false;
    }
    int32_t offset = 0;
    StripChartRec* record = nullptr;
};

TEST_F(ChartDrawingThreadTest, TheLastNumbersShow) {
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

TEST_F(ChartDrawingThreadTest, WaveformsShowAtTheirTimes) {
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

// Attributes of waveforms name their plot, and say whether the x scale shows the time of day.
TEST_F(GraphDrawingThreadTest, WaveformsNameTheirPlots) {
    AddGraph(kWaveformGraph, MakeFloat64WaveformTD());
    graph->objFlags |= kGraphUsesAttributes;
    const TDImpPtr record = MeasureElementTD(Value().type);
    auto* const place = static_cast<uint8_t*>(Value().data);
    const std::array<double, 3> values = {1, 2, 3};
    QXDataPtr samples = {GetEltTDR(record, 2), place + record.EltOffset(2)};
    ASSERT_EQ(0, samples.SetNumericArray(kTCFloat64, values.data(), 3));
    auto** const attributes = reinterpret_cast<QxVariant**>(place + record.EltOffset(4));
    const auto set = [&](const char* name, const std::string& text) {
        QXLocalValue value(GetStringTDR());
        value.SetString(text);
        ASSERT_EQ(0, QxVariant::SetAttributeInHolder(attributes, name, value.data, value.type));
    };
    set("ZD_ChannelName", "pressure");
    set("ZD_ExpXDimension", "t");
    const uint8_t isRelative = 0;
    ASSERT_EQ(0, QxVariant::SetAttributeInHolder(attributes, "ZD_ExpIsRelativeTime", &isRelative, GetBooleanTDR()));
    Show();
    EXPECT_EQ("pressure", StrOf(ItemAt(graph->graphData->plots, 0)->plotName));
    EXPECT_EQ("pressure", StrOf(ItemAt(graph->graphData->plotLegend, 0)->name));
    EXPECT_TRUE(WaveformHasChannelName(graph, 0));
    EXPECT_FALSE(WaveformHasChannelName(graph, 1));
    EXPECT_EQ("T", std::string(x->Format()).substr(x->Format().size() - 1));
    EXPECT_EQ(kWhite, ColorAt(150, 60));
}

// Users type them, and panels may be damaged.
TEST_F(ChartDrawingThreadTest, ScalesMayBeFarWiderThanTheHistory) {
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

// Whatever their records say, once they have been loaded.
TEST_F(GraphDrawingThreadTest, DamagedRecordsAreDrawnWithoutHarm) {
    const TDImpPtr waveforms = MakeArrayTD(1, MakeFloat64WaveformTD());
    AddGraph(kMixedSignalGraph, (MakeClusterTD() << waveforms << MakeDigitalWaveformTD()).Canonical());
    QXDataPtr analog = GraphInMemoryTest::Element(Value(), 0);
    ASSERT_EQ(0, analog.SetArraySize(2));
    for (int32_t i = 0; i < 2; i++)
        GraphInMemoryTest::SetNumbers<double>(GraphInMemoryTest::Element(analog.Element(i), 2),
                                              {1, 5, std::nan(""), 2, 8});
    const QXDataPtr table = GraphInMemoryTest::Element(GraphInMemoryTest::Element(Value(), 1), 2);
    GraphInMemoryTest::SetRows<uint8_t>(GraphInMemoryTest::Element(table, 1), 3,
                                        {0, 1, 2, 9, 1, 0, 3, 4, 5, 255, 0, 1});
    Show();
    std::mt19937 random(1);
    const auto odd = [&](int32_t usual) {
        const int32_t values[] = {INT32_MAX, INT32_MIN, -1, int32_t(random()), 0, int32_t(random() % 300)};
        const uint32_t which = random() % 9;
        return which < 6 ? values[which] : int32_t(random() % uint32_t(usual));
    };
    const auto damage = [&](PlotData& plot) {
        plot.interp = uint8_t(odd(6));
        plot.pointStyle = int16_t(odd(40));
        plot.fillStyle = uint16_t(odd(400));
        plot.width = int16_t(odd(6));
        plot.plotFlags = uint16_t(odd(4));
        plot.xScale = plot.yScale = uint16_t(odd(2));
        plot.mBits = odd(65536);
        plot.gtoIndex = odd(5);
        plot.fxpWordLen = odd(70);
        plot.fxpIntegerLen = odd(70);
        plot.fxpFracDigits = odd(20);
    };
    BusRecord bus = {};
    bus.isBus = 1;
    SetGraphList(&bus.plotIndexes, std::vector<int32_t>{2, 3, 2, 4});
    SetGraphList(&graph->graphData->buses, std::vector<BusRecord>{bus});
    for (int32_t turn = 0; turn < 60; turn++) {
        const GraphPrivateData& data = *graph->graphData;
        for (int32_t i = 0; i < ItemCount(data.plots); i++) damage((*data.plots)->items[i]);
        BusRecord& first = (*data.buses)->items[0];
        damage(first.pData);
        if (int32_t* const member = ItemAt(first.plotIndexes, turn % 4)) *member = odd(5);
        for (int32_t i = 0; i < ItemCount(data.scales); i++) {
            ScaleAttrEntry& entry = (*data.scales)->items[i];
            entry.flags = uint32_t(odd(16));
            entry.port = int16_t(odd(2));
            entry.scaleFlavor = int16_t(odd(3));
        }
        graph->objFlags ^= random() % 2 ? kGraphShowsBuses : kGraphHighlightStates;
        PinGraphRecords(graph);
        Display();
        const ObjCoordSystemScope port(graph);
        const AutoPlotTypes plots = GraphTypeObjectForGraph(graph);
        ASSERT_TRUE(plots);
        for (int32_t i = -3; i < 6; i++) {
            double x, y, z;
            plots->GetPointValue(i, odd(5), &x, &y, &z);
            plots->DrawLegendSample(i, {0, 0, 20, 40});
            RenderDigitalBus(graph, i, *plots);
            const AutoDSHandle<LStrHandle> text(plots->GetPointValueString(odd(5), i, (*data.plots)->items[0]));
        }
    }
}

}  // namespace
