#include "graphs/GraphExport.h"

#include <limits>

#include "TempFolder.h"
#include "controls/ObjectImages.h"
#include "execsupp/TextResults.h"
#include "graphs/ChartHistories.h"
#include "graphs/ChartOnPanel.h"
#include "graphs/GraphInMemory.h"
#include "heapobjs/PanelImages.h"
#include "tdcore/TDContainer.h"
#include "tdcore/TDMeasureData.h"

namespace {

const std::string kOnePlot = " - Plot 0\t - Plot 0\t\n";

class GraphExportThreadTest : public ChartOnPanelTest {
protected:
    void TearDown() override { record ? ChartOnPanelTest::TearDown() : GraphOnPanelTest::TearDown(); }
    std::string TextBetween(double first, double last) const {
        SetScaleRange(x, kExactRange, first, last);
        SetScaleRange(y, kExactRange, 0, 9);
        return GraphDataAsText(graph);
    }
    static void Fill(QXDataPtr array, const std::vector<double>& values) {
        ASSERT_EQ(0, array.SetNumericArray(kTCFloat64, values.data(), int32_t(values.size())));
    }
};

TEST_F(GraphExportThreadTest, AChartThatNobodyHasSeenGivesWhatItHasKept) {
    AddChart(kStripChart, GetFloat64TDR(), 4);
    Write({1, 2, 3, 4, 5, 6});
    EXPECT_EQ(kOnePlot + "2\t3\t\n3\t4\t\n4\t5\t\n5\t6\t\n", TextBetween(0, 50));
    EXPECT_EQ(kOnePlot + "4\t5\t\n5\t6\t\n", TextBetween(4, 50));
}

TEST_F(GraphExportThreadTest, APauseBetweenWaveformsIsNoSample) {
    const TDImpPtr type = MakeFloat64WaveformTD();
    AddChart(kStripChart, type);
    for (const double start : {0, 10}) {
        QXLocalValue waveform(type);
        GraphInMemoryTest::Element(waveform, 0).SetDouble(start);
        GraphInMemoryTest::Element(waveform, 1).SetDouble(1);
        Fill(GraphInMemoryTest::Element(waveform, 2), {1, std::numeric_limits<double>::quiet_NaN()});
        EXPECT_EQ(0, AddToChartHistory(graph, waveform.data));
    }
    EXPECT_EQ(kOnePlot + "0\t1\t\n1\tNaN\t\n10\t1\t\n11\tNaN\t\n", TextBetween(0, 50));
}

// Of waveforms only x counts, of points both.
TEST_F(GraphExportThreadTest, GraphsGiveThePointsThatTheirScalesShow) {
    constexpr double kNaN = std::numeric_limits<double>::quiet_NaN();
    const TDImpPtr numbers = MakeArrayTD(1, GetFloat64TDR());
    AddGraph(kWaveformGraph, (MakeClusterTD() << GetFloat64TDR() << GetFloat64TDR() << numbers).Canonical());
    Value().Element(0).SetDouble(0.5);
    Value().Element(1).SetDouble(0.5);
    Fill(Value().Element(2), {5, 6, kNaN, 12, 7});
    EXPECT_EQ(kOnePlot + "1\t6\t\n1.5\tNaN\t\n2\t12\t\n", TextBetween(1, 2));

    AddGraph(kXYGraph, (MakeClusterTD() << numbers << numbers).Canonical());
    Fill(Value().Element(0), {5, 6, kNaN, 7, 8});
    Fill(Value().Element(1), {5, 6, 1, kNaN, 12});
    EXPECT_EQ(kOnePlot + "5\t5\t\n6\t6\t\n", TextBetween(1, 8));

    AddGraph(kWaveformGraph, MakeArrayTD(1, (MakeClusterTD() << numbers).Canonical()));
    ASSERT_EQ(0, Value().SetArraySize(2));
    Fill(Value().Element(0).Element(0), {1, 2});
    Fill(Value().Element(1).Element(0), {4, 5, 6});
    EXPECT_EQ(" - Plot 0\t - Plot 0\t - Plot 1\t - Plot 1\t\n1\t2\t1\t5\t\n\t\t2\t6\t\n", TextBetween(1, 8));
}

TEST_F(GraphExportThreadTest, ANameOfSeveralLinesStaysInItsCell) {
    AddGraph(kWaveformGraph, MakeArrayTD(1, GetFloat64TDR()));
    Fill(Value(), {5, 6});
    ASSERT_EQ(kOnePlot + "0\t5\t\n1\t6\t\n", TextBetween(0, 8));
    ASSERT_EQ(0, SetText(&ItemAt(graph->graphData->plots, 0)->plotName, "Tank\t1\nupper"));
    EXPECT_EQ(" - Tank 1 upper\t - Tank 1 upper\t\n0\t5\t\n1\t6\t\n", TextBetween(0, 8));
}

TEST_F(GraphExportThreadTest, ASimplifiedImageHasNoButtons) {
    AddGraph(kWaveformGraph, MakeArrayTD(1, GetFloat64TDR()));
    std::vector<Cosmetic*> buttons;
    for (const int32_t id : {kPanToolPart, kZoomToolPart, kOperateToolPart}) {
        const auto left = int16_t(200 + 20 * buttons.size());
        buttons.push_back(AddPart<Cosmetic>(graph, kCosmeticClass, int16_t(id), {125, left, 145, int16_t(left + 20)}));
        buttons.back()->image = GetPanelImage(346);  // a plain area
        buttons.back()->fgColor = buttons.back()->bgColor = 0x336699;
    }
    Show();
    const TempFolder folder;
    const auto image = [&](const char* name) {
        ObjectExport request;
        request.path = PathRef(folder / name, PathRefFormatUnix());
        EXPECT_EQ(0, ExportObject(graph, request));
        return folder.Read(name);
    };
    const std::string exported = image("shown.bmp");
    EXPECT_FALSE(buttons[0]->IsHidden()) << "the panel keeps them";
    for (Cosmetic* const button : buttons) button->objFlags |= kObjHidden;
    EXPECT_TRUE(image("hidden.bmp") == exported);
}

// Thousands of points of a long record lie on each pixel.
TEST_F(GraphExportThreadTest, AMarkIsDrawnOnce) {
    AddGraph(kWaveformGraph, MakeArrayTD(1, GetFloat64TDR()));
    std::vector<double> values(100'000);
    for (size_t i = 0; i < values.size(); i++) values[i] = double(i % 2);
    Fill(Value(), values);
    Show();
    constexpr int16_t kDiscs = 5;
    PlotData& plot = *ItemAt(graph->graphData->plots, 0);
    plot.pointStyle = kDiscs;
    plot.color = kNoPlotColor;
    const TempFolder folder;
    ObjectExport request;
    request.isDrawing = true;
    request.path = PathRef(folder / "marks.eps", PathRefFormatUnix());
    EXPECT_EQ(0, ExportObject(graph, request));
    EXPECT_GT(values.size() * 10, folder.Read("marks.eps").size());
}

// Times may be those of a fast clock.
TEST_F(GraphExportThreadTest, DigitalSamplesHaveTheirTimes) {
    AddGraph(kDigitalGraph, MakeDigitalWaveformTD());
    ItemAt(graph->graphData->scales, 1)->flags |= ScaleAttrEntry::kLinesApart;
    const QXDataPtr table = GraphInMemoryTest::Element(Value(), 2);
    GraphInMemoryTest::Element(Value(), 1).SetDouble(1e-9);
    GraphInMemoryTest::SetNumbers<uint32_t>(GraphInMemoryTest::Element(table, 0), {0, 1'500'000'000, 3'000'000'000});
    GraphInMemoryTest::SetRows<uint8_t>(GraphInMemoryTest::Element(table, 1), 1, {0, 1, 2});
    EXPECT_EQ(" - Line 0\t - Line 0\t\n0\t0\t\n1.5\t1\t\n3\tZ\t\n", TextBetween(0, 4));
}

}  // namespace
