/*
 * Checks the objects that read plots out of a graph's value, whatever the type of that value. A
 * test makes a graph of some type, fills its value, and gets the matching object from
 * GraphTypeObjectForGraph. It then asks for points, ranges, names or the nearest point. Type and
 * value both belong to the shared graph, so after another MakeGraph or a change of graphType the
 * object has to be fetched again. Searches by pixel within one given plot also need MapToPixels
 * first.
 */
#include "graphs/PlotTypes.h"

#include <array>

#include "DebugCapture.h"
#include "Texts.h"
#include "graphs/GraphInMemory.h"
#include "graphs/PlotKinds.h"
#include "tdcore/TDMeasureData.h"

namespace {

TDImpPtr ArrayOf(const TDImpPtr& element, uint32_t dimensions = 1) {
    return MakeArrayTD(dimensions, element);
}
template <class... Types>
TDImpPtr Cluster(const Types&... elements) {
    TDWMultiContainer cluster = MakeClusterTD();
    (cluster << ... << elements);
    return cluster.Canonical();
}

class PlotTypesTest : public GraphInMemoryTest {
protected:
    using Point = std::array<double, 3>;  // x, y, the status
    // The coordinates start at -1, so an expected -1 shows that GetPointValue wrote nothing. The
    // object is fetched anew for each call, so a changed graph type or flag takes effect at once.
    Point At(int32_t plot, int32_t index) const {
        double x = -1, y = -1, z = -1;
        const PointStatus status = GraphTypeObjectForGraph(graph)->GetPointValue(plot, index, &x, &y, &z);
        return {x, y, double(status)};
    }
    const TDImpPtr number = GetFloat64TDR(), numbers = ArrayOf(number);
};

TEST_F(PlotTypesTest, RowsOrColumnsOfAnArrayArePlots) {
    MakeGraph(kWaveformGraph, ArrayOf(GetInt32TDR(), 2), 4);
    // Three rows of four make three plots. Plot 1 is {5, 6, 7, 8}, so its sample 3 is 8, and index
    // 10 of plot 2 is pinned to its last sample, 12. The graph has a fourth plot, but the data
    // have none for it. Transposed, plot 3 is the column {4, 8, 12}.
    SetRows<int32_t>(Value(), 4, {1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12});
    EXPECT_EQ(3, GraphTypeObjectForGraph(graph)->PlotCount());
    EXPECT_EQ((Point{3, 8, kPointFound}), At(1, 3));
    EXPECT_EQ((Point{3, 12, kPointPinned}), At(2, 10));
    EXPECT_EQ((Point{-1, -1, kNotItsPlot}), At(3, 0));
    EXPECT_EQ((Point{-1, -1, kNoPlotGiven}), At(-1, 0));
    graph->graphType = kTransposedWaveformGraph;
    EXPECT_EQ(4, GraphTypeObjectForGraph(graph)->PlotCount());
    EXPECT_EQ((Point{2, 12, kPointFound}), At(3, 2));
}

TEST_F(PlotTypesTest, RecordsSayWhereTheirValuesBegin) {
    const TDImpPtr stepped = Cluster(number, GetFloat32TDR(), ArrayOf(GetInt32TDR()));
    MakeGraph(kWaveformGraph, ArrayOf(stepped), 2);
    QXDataPtr value = Value();
    EXPECT_FALSE(GraphTypeObjectForGraph(graph)->HasData());
    ASSERT_EQ(0, value.SetArraySize(2));
    // Record 0 starts at 5 with step 0, record 1 at 15 with step 0.5. Sample 2 therefore lies at 5
    // + 2 * 1 = 7 and at 15 + 2 * 0.5 = 16.
    for (int32_t i = 0; i < 2; i++) {
        Element(value.Element(i), 0).SetDouble(10 * i + 5);
        Element(value.Element(i), 1).SetDouble(0.5 * i);
        SetNumbers<int32_t>(Element(value.Element(i), 2), {7, 8, 9});
    }
    EXPECT_TRUE(GraphTypeObjectForGraph(graph)->HasData());
    EXPECT_EQ((Point{7, 9, kPointFound}), At(0, 2));  // a step of 0 counts as 1
    EXPECT_EQ((Point{16, 9, kPointFound}), At(1, 2));
    // Only the start of 15 is dropped. The step still counts, so sample 2 lies at 1.
    graph->objFlags |= kGraphIgnoresX0;
    EXPECT_EQ((Point{1, 9, kPointFound}), At(1, 2));
}

TEST_F(PlotTypesTest, WaveformsStartAtTheirTime) {
    MakeGraph(kWaveformGraph, MakeFloat64WaveformTD(), 1);
    Element(Value(), 0).SetDouble(100);
    Element(Value(), 1).SetDouble(0.25);
    SetNumbers<double>(Element(Value(), 2), {1, 2, 3});
    EXPECT_EQ((Point{100.5, 3, kPointFound}), At(0, 2));

    const AutoPlotTypes plots = GraphTypeObjectForGraph(graph);
    PlotDataRange range;
    // The caller says which scale is meant, and GetDataRange adds to what the range already holds.
    range.scaleKind = kXScalePart;
    range.scale = plots->GetPlotScale(kXScalePart, 0);
    plots->GetDataRange(range);
    EXPECT_EQ(std::tuple(true, 100.0, 100.5), std::tuple(range.found, range.minimum, range.maximum));
    Element(Value(), 1).SetDouble(-0.25);  // backwards, beside the others
    // The range still holds 100 to 100.5. The samples now run from 100 down to 99.5 and widen it
    // at its lower end.
    plots->GetDataRange(range);
    EXPECT_EQ(std::pair(99.5, 100.5), std::pair(range.minimum, range.maximum));
}

TEST_F(PlotTypesTest, PointsAreArraysOrPairsOrComplexNumbers) {
    MakeGraph(kXYGraph, Cluster(numbers, ArrayOf(GetInt32TDR())), 1);
    SetNumbers<double>(Element(Value(), 0), {1, 2, 3, 4, 5});
    SetNumbers<int32_t>(Element(Value(), 1), {10, 20, 30});
    // Five x values and three y values make three points, so index 4 is pinned to the last
    // complete one.
    EXPECT_EQ((Point{3, 30, kPointPinned}), At(0, 4));

    MakeGraph(kXYGraph, ArrayOf(Cluster(ArrayOf(GetComplex64TDR()))), 2);
    ASSERT_EQ(0, Value().SetArraySize(2));
    QXDataPtr second = Element(Value().Element(1), 0);
    ASSERT_EQ(0, second.SetArraySize(2));
    const float parts[] = {1, 2, 3, 4};
    // Complex numbers lie in memory as real and imaginary part in turn, so these four floats are
    // the points {1, 2} and {3, 4}. The first record keeps an empty array, in which no point is in
    // reach.
    std::memcpy(second.ArrayElementPtr().data, parts, sizeof parts);
    EXPECT_EQ((Point{3, 4, kPointFound}), At(1, 1));
    EXPECT_EQ((Point{0, 0, kNothingInReach}), At(0, 1));

    MakeGraph(kXYGraph, ArrayOf(Cluster(number, GetInt32TDR(), number)), 2);  // x, magnitude, phase
    ASSERT_EQ(0, Value().SetArraySize(2));
    // One record of three numbers serves two plots with the same x: plot 0 takes the 2, plot 1 the
    // 3.
    for (uint32_t i = 0; i < 3; i++) Element(Value().Element(1), i).SetDouble(i + 1);
    EXPECT_EQ((Point{1, 2, kPointFound}), At(0, 1));
    EXPECT_EQ((Point{1, 3, kPointFound}), At(1, 1));
}

TEST_F(PlotTypesTest, MappedPointsFollowTheScalesOfTheirPlot) {
    MakeGraph(kWaveformGraph, numbers, 1);
    // Of these fourteen samples, at x 0 to 13, the x scale shows 0 to 10. Sample 2 has the value
    // 10, the top of the y scale, and so lies at row 0.
    SetNumbers<double>(Value(), {0, 5, 10, 0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10});
    const AutoPlotTypes plots = GraphTypeObjectForGraph(graph);
    ASSERT_EQ(0, plots->MapToPixels());
    ASSERT_EQ(11, Plot(0).cnt);  // those in view
    const Point32 third = (*Plot(0).mapped)->items[2];
    EXPECT_EQ(std::pair(20, 0), std::pair(third.h, third.v));

    PlotDataRange range;
    range.scaleKind = kYScalePart;
    range.scale = plots->GetPlotScale(kYScalePart, 0);
    // A hidden plot adds nothing to the range, so found stays false and the next call starts a new
    // one.
    Plot(0).flags = PlotData::kHidden;
    plots->GetDataRange(range);
    EXPECT_FALSE(range.found);
    Plot(0).flags = 0;
    plots->GetDataRange(range);
    EXPECT_EQ(std::pair(0.0, 10.0), std::pair(range.minimum, range.maximum));
    // Logarithmic scales begin above 0.
    range = {kXScalePart, plots->GetPlotScale(kXScalePart, 0), true};
    plots->GetDataRange(range);
    // Sample 0 lies at x 0 and is left out, so the range begins with sample 1.
    EXPECT_EQ(std::pair(1.0, 13.0), std::pair(range.minimum, range.maximum));
}

TEST_F(PlotTypesTest, TheNearestPointIsFoundByPixelAndByValue) {
    MakeGraph(kWaveformGraph, ArrayOf(number, 2), 2);
    SetRows<double>(Value(), 5, {1, 1, 1, 1, 1, 8, 8, 8, 8, 8});
    AutoPlotTypes plots = GraphTypeObjectForGraph(graph);
    int32_t plot = kNoPlot, index = -1;
    double distance = -1;
    PixelSearch search;
    // The point is row 25, column 31. Sample 3 of plot 1 lies at row 20, column 30, and the
    // distance is a square: 5 * 5 + 1 * 1 = 26.
    search.point = {25, 31};
    EXPECT_EQ(kPointFound, plots->FindNearestPoint(search, &plot, &index, &distance));
    EXPECT_EQ(std::tuple(1, 3, 26.0), std::tuple(plot, index, distance));
    // Confined to one plot, the search takes that plot from the variable passed in, which must be
    // set beforehand.
    search.allPlots = false;
    plot = 0;
    EXPECT_EQ(kNoPlotData, plots->FindNearestPoint(search, &plot, &index, nullptr));  // not mapped yet
    ASSERT_EQ(0, plots->MapToPixels());
    search.point.h = 99;
    EXPECT_EQ(kPointPinned, plots->FindNearestPoint(search, &plot, &index, nullptr));
    EXPECT_EQ(4, index);

    ValueSearch value;
    // The search by value gives sample 2 here, although sample 3 is closer to 2.6.
    value.x = 2.6;
    plot = 1;
    EXPECT_EQ(kPointFound, plots->FindPointAtValue(value, &plot, &index, nullptr));
    EXPECT_EQ(2, index);
    value.x = 1e300;
    EXPECT_EQ(kPointPinned, plots->FindPointAtValue(value, &plot, &index, nullptr));
    EXPECT_EQ(4, index);
    plot = 2;
    EXPECT_EQ(kNotItsPlot, plots->FindPointAtValue(value, &plot, &index, nullptr));

    MakeGraph(kXYGraph, Cluster(numbers, numbers), 1);
    std::vector<double> xs(3000), ys(3000, 5);
    // The samples are 1/300 apart, so x 7.001 is closest to sample 2100 at 7. At ten pixels per
    // unit, column 70 begins at 6.95, which is sample 2085.
    for (size_t i = 0; i < xs.size(); i++) xs[i] = static_cast<double>(i) / 300;
    SetNumbers<double>(Element(Value(), 0), xs);
    SetNumbers<double>(Element(Value(), 1), ys);
    plots = GraphTypeObjectForGraph(graph);
    plot = kNoPlot;
    value = {7.001, 5};
    EXPECT_EQ(kPointFound, plots->FindPointAtValue(value, &plot, &index, nullptr));
    EXPECT_EQ(std::pair(0, 2100), std::pair(plot, index));
    search = {};
    search.point = {50, 70};
    EXPECT_EQ(kPointFound, plots->FindNearestPoint(search, &plot, &index, &distance));
    EXPECT_EQ(std::pair(2085, 0.0), std::pair(index, distance));  // the first one in that pixel
}

TEST_F(PlotTypesTest, GroupsAskTheMemberThatHasThePlot) {
    const TDImpPtr waveforms = ArrayOf(MakeFloat64WaveformTD()), digital = MakeDigitalWaveformTD();
    MakeGraph(kMixedSignalGraph, Cluster(waveforms, numbers, digital), 5);
    ASSERT_EQ(0, Element(Value(), 0).SetArraySize(2));
    SetNumbers<double>(Element(Value(), 1), {4, 5, 6});
    SetRows<uint8_t>(Element(Element(Element(Value(), 2), 2), 1), 2, {0, 1, 1, 1});
    ScaleRow(1).flags = ScaleAttrEntry::kLinesApart;
    const AutoPlotTypes plots = GraphTypeObjectForGraph(graph);
    ASSERT_EQ(5, plots->PlotCount());
    EXPECT_EQ((Point{1, 5, kPointFound}), At(2, 1));
    EXPECT_EQ(1, plots->GetPlotElementIndex(2));
    EXPECT_EQ(2, plots->GetPlotElementIndex(4));
    EXPECT_EQ(std::pair(0, 1), std::pair(plots->IsDigitalPlot(2), plots->IsDigitalPlot(3)));
    AutoDSHandle<LStrHandle> name(plots->GetPlotName(4));
    EXPECT_EQ("Bus 2->Line 1", StrOf(name.Get()));
    DebugCapture capture;
    EXPECT_EQ(-1, plots->GetPlotElementIndex(5));
    EXPECT_EQ((Point{0, 0, kPointFound}), At(9, 0));
}

TEST_F(PlotTypesTest, AGraphWithoutAValueHasEmptyPlots) {
    MakeGraph(kWaveformGraph, ArrayOf(Cluster(number, number, numbers)), 0);
    // The type alone decides which object is made, so there is one even though no record exists.
    AutoPlotTypes plots = GraphTypeObjectForGraph(graph, true);
    ASSERT_TRUE(plots);
    EXPECT_FALSE(plots->HasData());
    graph->graphType = kXYGraph;  // which can't show it
    EXPECT_FALSE(GraphTypeObjectForGraph(graph));
}

}  // namespace
