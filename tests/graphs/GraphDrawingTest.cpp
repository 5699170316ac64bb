#include "graphs/GraphDrawing.h"

#include <array>
#include <cmath>

#include "editor/osupport.h"
#include "graphs/GraphAttributes.h"
#include "graphs/GraphOnPanel.h"
#include "graphs/GraphZoom.h"
#include "panel/CoordSystems.h"
#include "panel/PanelDrawing.h"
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

}  // namespace
