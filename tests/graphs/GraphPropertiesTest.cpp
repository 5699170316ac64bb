/*
 * Writes and reads graph properties by their numbers and compares the outcome with the graph's
 * fields, its plots and scales, and the pixels on the window. A path of several numbers leads
 * through an inner object, such as the active plot or a scale, to one of its settings. ShowPlots
 * builds the shown graph that the tests start from, and Check runs tables of integer settings
 * against it. Settings stay in the graph between cases, so a plot chosen by one case is the one
 * that the following cases change.
 */
#include "graphs/GraphProperties.h"

#include <algorithm>

#include "controls/Array.h"
#include "graphs/GraphOnPanel.h"
#include "heapobjs/FindPart.h"
#include "heapobjs/ObjectProperties.h"
#include "heapobjs/PropCallHelper.h"

namespace {

class GraphPropertiesThreadTest : public GraphOnPanelTest {
protected:
    // An XY graph takes one array of pairs, other kinds here a two-dimensional array of numbers.
    // The plots are numbered 0 to 2, which is why 3 is refused as the active plot further down.
    void ShowPlots(int16_t graphType = kWaveformGraph) {
        AddGraph(graphType, graphType == kXYGraph
                                ? MakeArrayTD(1, (MakeClusterTD() << GetFloat64TDR() << GetFloat64TDR()).Canonical())
                                : MakeArrayTD(2, GetFloat64TDR()));
        Show();
        ASSERT_EQ(0, SetNumPlots(graph, 3));
    }
    struct Case {
        std::vector<uint32_t> path;
        int32_t value;
        MgErr error = kErrNone;
        // 0 stands for the value itself, so a case can't use this field to expect a 0 after
        // writing something else.
        int32_t readsAs = 0;  // where it isn't the value
    };
    // Reads the setting, writes the new value and reads again. A refused write must leave the
    // setting as it was, so the value from before is what such a case expects.
    void Check(const std::vector<Case>& cases) const {
        for (const Case& one : cases) {
            SCOPED_TRACE(testing::Message() << std::hex << one.path.back() << std::dec << " " << one.value);
            PropRequest number(GetInt32TDR());
            number.Read(graph, one.path);
            const int32_t before = number.value.GetInt32();
            number.value.SetInt32(one.value);
            number.Write(graph, one.path);
            // Checked before the next Read, which reports its own result in the same field.
            EXPECT_EQ(one.error, number.error);
            number.Read(graph, one.path);
            EXPECT_EQ(one.error ? before : one.readsAs ? one.readsAs : one.value, number.value.GetInt32());
        }
        // Lets the window redraw once with what the cases left behind.
        WindowsFixture::Pump();
    }
};

// kActivePlot holds the number of a plot; paths that begin with kPlot reach the settings of that
// plot.
constexpr uint32_t kPlot = 0x6343404, kActivePlot = 0x6343403;

TEST_F(GraphPropertiesThreadTest, PlotsThatHaveNotBeenDrawnYetCanBeChosen) {
    ShowPlots();
    // A hidden graph isn't drawn, so the new plots have to be counted without a drawing.
    graph->objFlags |= kObjHidden;
    const int32_t sizes[] = {5, 2};
    QXDataPtr value = Value();
    ASSERT_EQ(0, value.SetArraySize2D(sizes[0], sizes[1]));
    // The sizes of the dimensions lie at the start of the array's block, ahead of its numbers.
    std::memcpy(*value.GetHandle(), sizes, sizeof sizes);
    graph->DisplayVal(nullptr, value.data, 0);
    // Five rows make plots 0 to 4, although ShowPlots had set up three.
    Check({{{kActivePlot}, 4}, {{kActivePlot}, 5, kErrBadValue}});
}

TEST_F(GraphPropertiesThreadTest, PlotsHaveNumbersThatAreChecked) {
    ShowPlots();
    // The order matters: the second case makes plot 1 active, and the cases after it all change
    // that plot. Accepted and refused numbers stand side by side where a range ends, as with 5 and
    // 6 or 16 and 17.
    Check({{{kActivePlot}, 3, kErrBadValue},
           {{kActivePlot}, 1},
           {{kPlot, 0x632B401}, 0xFF8000},
           {{kPlot, 0x632B401}, 0x7FFFFFFF, kErrBadValue},
           {{kPlot, 0x632B402}, 5},
           {{kPlot, 0x632B402}, 6, kErrBadValue},
           {{kPlot, 0x632B402}, -1, kErrBadValue},
           {{kPlot, 0x632B403}, 16},
           {{kPlot, 0x632B403}, 17, kErrBadValue},
           {{kPlot, 0x632B404}, -1, kErrBadValue},
           {{kPlot, 0x632B406}, 5},
           {{kPlot, 0x632B407}, 3},
           {{kPlot, 0x632B407}, 4, kErrBadValue},  // only of XY graphs
           {{kPlot, 0x632B408}, -4},
           {{kPlot, 0x632B408}, 1, kErrBadValue},  // itself
           {{kPlot, 0x632B408}, 2},
           {{kPlot, 0x632B40A}, 1, kErrBadValue},
           {{kPlot, 0x632B40D}, 5}});
    // A reference into the plots' block, good as long as no step below changes the number of
    // plots.
    const PlotData& plot = *ItemAt(graph->graphData->plots, 1);
    EXPECT_EQ(0xFF8000u, plot.color);
    EXPECT_EQ(19, plot.pointStyle);

    PropRequest text(GetStringTDR());
    ASSERT_EQ(0, text.value.SetString("Pressure"));
    text.Write(graph, {kPlot, 0x632B400});
    EXPECT_EQ(0, text.error);
    // The name is found in the plot's legend row, and "Pressure" has 8 letters.
    EXPECT_EQ(8, (*ItemAt(graph->graphData->plotLegend, 1)->name)->cnt);

    PropRequest shows(GetBooleanTDR());
    // Nothing has set this boolean, so it goes out as false and hides the plot.
    shows.Write(graph, {kPlot, 0x632B40B});
    EXPECT_TRUE(plot.flags & PlotData::kHidden);

    // All looks at once, up to the first one that can't be.
    auto looks = MakeClusterTD();
    for (int32_t i = 0; i < 8; i++) looks << GetInt32TDR();
    PropRequest all(looks.Canonical());
    const int32_t values[] = {0x00FF00, 2, 0, 1, 0x0000FF, 9, 0, -1};
    for (int32_t i = 0; i < 8; i++) all.value.Element(i).SetInt32(values[i]);
    all.Write(graph, {kPlot, 0x632B40C});
    EXPECT_EQ(kErrBadValue, all.error);
    // The elements are taken in order and not undone: the color, which comes first, is the new
    // one. None of the eight numbers is 5, so the width is still the one from before.
    EXPECT_EQ(0x00FF00u, plot.color);
    EXPECT_EQ(5, plot.width);
    // Written past the check that the property makes, so reading through the active plot has to
    // notice the bad number itself.
    graph->activePlot = 1000;  // out of a file
    text.Read(graph, {kPlot, 0x632B400});
    EXPECT_EQ(1055, text.error);
}

TEST_F(GraphPropertiesThreadTest, GraphsHaveToolsScalesAndPlotAreas) {
    ShowPlots();
    // Besides values in and out of range, the last case writes a setting that can only be read.
    Check({{{0x6341C0F}, 8, kErrBadValue},
           {{0x6341C0F}, 2},
           {{0x6341C10}, 1, kErrBadValue},
           {{0x6341C11}, 0},
           {{0x6341C09}, 0x123456},
           {{0x6341C06}, 0x202020},
           {{0x6341C1B}, 0x303030},
           {{0x6341C02}, 80},
           {{0x6341C18}, 5, kErrReadOnly}});
    EXPECT_EQ(0x123456u, ItemAt(graph->graphData->scales, 0)->gridMaxColor);
    EXPECT_EQ(80, RectHeight(&FindPart(graph, kContentPart)->bounds));
    // The scale has followed the plot area from a height of 100 to 80; its ends span 3 pixels
    // less, here 77. The absolute value is needed because a vertical scale may run against the
    // pixels' direction.
    EXPECT_EQ(80 - 3, std::abs(y->map.pixelEnd - y->map.pixelStart));

    auto corners = MakeClusterTD();
    for (int32_t i = 0; i < 4; i++) corners << GetInt16TDR();
    PropRequest place(corners.Canonical());
    // The corners are given the wrong way round. Elements 0 and 2 are horizontal and make 200 - 60
    // = 140, elements 1 and 3 are vertical and make 90 - 20 = 70.
    const int32_t exchanged[] = {200, 90, 60, 20};
    for (int32_t i = 0; i < 4; i++) place.value.Element(i).SetInt32(exchanged[i]);
    place.Write(graph, {0x6341C19});
    const Rect area = FindPart(graph, kContentPart)->bounds;
    EXPECT_EQ(std::pair(140, 70), std::pair(RectWidth(&area), RectHeight(&area)));

    PropRequest number(GetFloat64TDR());
    number.value.SetDouble(1e3);
    // The first number of the path leads to the scale, the second to the setting of it.
    number.Write(graph, {0x6341C0C, 0x632F006});  // the end of the y scale
    EXPECT_EQ(0, number.error);
    EXPECT_EQ(1e3, y->map.UpperEnd());

    PropRequest transposed(GetBooleanTDR());
    *static_cast<uint8_t*>(transposed.value.data) = 1;
    transposed.Write(graph, {0x6341C04});
    EXPECT_EQ(kTransposedWaveformGraph, graph->graphType);
    // Programs may ask for what the class has, and write it while they run.
    for (const uint32_t id : {0x6341C0Fu, 0x6343404u, 0x6332000u})
        EXPECT_TRUE(QXObjClassPropertyInfo(graph->RefClass(), id)) << id;

    graph->graphType = kMixedSignalGraph;  // which has no other kind
    transposed.Write(graph, {0x6341C04});
    EXPECT_EQ(kMixedSignalGraph, graph->graphType);
    // The request still holds the 1 that was written, so a false shows that the read has filled it
    // in.
    transposed.Read(graph, {0x6341C04});
    EXPECT_FALSE(*static_cast<uint8_t*>(transposed.value.data));
}

TEST_F(GraphPropertiesThreadTest, XYGraphsHaveSpecialGrids) {
    ShowPlots(kXYGraph);
    // Fitting to the data would replace the ranges that the loop puts into the scales.
    graph->objFlags &= ~uint32_t{kGraphFitAll};
    // Turns both grid settings on or off, lets the window redraw and counts the pixels in the
    // grid's color.
    const auto gridPixels = [&](bool shows) {
        PropRequest request(GetBooleanTDR());
        *static_cast<uint8_t*>(request.value.data) = shows;
        request.Write(graph, {0x2DB0B001});
        request.Write(graph, {0x2DB0B002});
        WindowsFixture::Pump();
        const std::vector<uint32_t> picture = Picture();
        return std::count(picture.begin(), picture.end(), kGrid);
    };
    // One row for each special kind, as left, right, bottom and top of the ranges that show its
    // grid well.
    constexpr double kRanges[][4] = {{-3, 1, -2, 2}, {-360, 0, -40, 40}, {-5, 1, -4, 4}, {-1, 1, -1, 1}};
    for (int32_t kind = 1; kind <= 4; kind++) {
        SCOPED_TRACE(kind);
        PropRequest number(GetInt32TDR());
        number.value.SetInt32(kind);
        number.Write(graph, {0x2DB0B000});
        // The setting counts the special kinds from 1, so 1 is kFirstSpecialXYGraph itself.
        EXPECT_EQ(kFirstSpecialXYGraph + kind - 1, graph->graphType);
        const auto& [left, right, bottom, top] = kRanges[kind - 1];
        y->map.minimum = bottom;
        y->map.maximum = top;
        // The first two factors make the x range extremely narrow or wide, and drawing merely has
        // to come to an end there. Only with the plain range are the pixels compared.
        for (const double wide : {1e-9, 1e12, 1.0}) {  // of the range
            x->map.minimum = left * wide;
            x->map.maximum = right * wide;
            // The plain count is taken first, as the declarations run from left to right, and the
            // special grid is left switched on.
            const auto plain = gridPixels(false), special = gridPixels(true);
            if (wide == 1) {
                EXPECT_GT(special, plain + 500);
            }
        }
    }
}

// Recorded drawing; its origin is the corner of the plot area.
TEST_F(GraphPropertiesThreadTest, ProgramsPutPicturesBehindPlots) {
    constexpr uint32_t kPictureBehind = 0x6343416, kRed = 0xFF0000;
    ShowPlots();
    // The length is given because the data is full of zero bytes, and without it the string would
    // end at the first one.
    const std::string drawing(
        "\0\1\0\0\0\x8\0\xFF\0\0\0\0\0\0"          // red
        "\0\xA\0\0\0\x8\0\x14\0\x1E\0\x28\0\x32",  // a rectangle: 20, 30, 40, 50
        28);
    PropRequest picture(GetStringTDR());
    picture.value.SetString(drawing);
    picture.Write(graph, {kPictureBehind});
    EXPECT_EQ(0, picture.error);
    WindowsFixture::Pump();
    // The rectangle spans 30 to 50 across and 20 to 40 down from the plot area's corner. Two
    // points lie just within opposite corners and two just beyond them, so a picture shifted by a
    // few pixels fails.
    EXPECT_EQ(kRed, ColorAt(kPlotArea.left + 31, kPlotArea.top + 21));
    EXPECT_EQ(kRed, ColorAt(kPlotArea.left + 48, kPlotArea.top + 38));
    EXPECT_EQ(kBlack, ColorAt(kPlotArea.left + 52, kPlotArea.top + 42));
    EXPECT_EQ(kBlack, ColorAt(kPlotArea.left + 28, kPlotArea.top + 18));
}

TEST_F(GraphPropertiesThreadTest, SettingsNeedTheirCluster) {
    ShowPlots();
    PropRequest number(GetInt32TDR());
    for (const uint32_t id : {0x6341C0D, 0x6341C0E}) {  // all of a scale, which damaged programs want as a number
        number.Read(graph, {id});
        number.Write(graph, {id});
        // The error is that of the write, since it comes after the read in the same request.
        EXPECT_EQ(kErrBadArg, number.error);
    }
    const TDImpPtr i32 = GetInt32TDR(), two = (MakeClusterTD() << i32 << i32).Canonical();
    const TDImpPtr three = (MakeClusterTD() << i32 << i32 << i32).Canonical(), text = GetStringTDR();
    PropRequest texts((MakeClusterTD() << i32 << two << three << text << i32 << text).Canonical());
    texts.Read(graph, {0x6341C0D});
    // A text is a handle, and it starts out empty. A single byte stored there for a boolean would
    // leave a broken pointer.
    EXPECT_FALSE(*static_cast<LStrHandle*>(texts.value.Element(5).data)) << "no truth is written over it";
}

}  // namespace
