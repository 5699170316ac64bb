/*
 * Checks which kind of plot ClassifyPlotData makes of a data type, depending on the graph that is
 * to show it. Type descriptors are built once, and a table lists for each of them the kind
 * expected on seven graph types. A loop asks for all seven and names the row on failure. The last
 * lines cover what the table can't show: the call without its third argument, and the type that
 * the call hands back.
 */
#include "graphs/PlotKinds.h"

#include <gtest/gtest.h>

#include "DebugCapture.h"
#include "graphs/GraphData.h"
#include "tdcore/SharedTDs.h"
#include "tdcore/TDArray.h"
#include "tdcore/TDMeasureData.h"
#include "tdcore/TDOther.h"

namespace {

TDImpPtr ArrayOf(const TDImpPtr& element, uint32_t dimensions = 1) {
    return MakeArrayTD(dimensions, element);
}
template <class... Types>
TDImpPtr Cluster(const Types&... elements) {
    // The fold appends the elements from left to right, so the order of the arguments is the order
    // in the cluster, and the classification depends on that order.
    TDWMultiContainer cluster = MakeClusterTD();
    (cluster << ... << elements);
    return cluster.Canonical();
}

TEST(PlotKinds, TheTypeAndTheGraphTellHowDataArePlotted) {
    // The number of dimensions matters as well as the element: on a waveform graph numbers give 3
    // and rows give 5. Timestamps serve as x just as numbers do, so both pairs of arrays give 8 on
    // an XY graph.
    const TDImpPtr number = GetFloat64TDR(), numbers = ArrayOf(number), rows = ArrayOf(number, 2),
                   times = ArrayOf(GetTimestampTDR()), complex = GetComplex128TDR();
    // magPhase and packed both have four elements and begin with two numbers. Only the last two
    // tell them apart: two arrays of numbers give 26 on a mixed graph, an array of bytes and an
    // integer give 30.
    const TDImpPtr point = Cluster(number, number), point3 = Cluster(number, number, number),
                   pair = Cluster(numbers, numbers), stepped = Cluster(number, number, numbers),
                   magPhase = Cluster(number, number, numbers, numbers),
                   packed = Cluster(number, number, ArrayOf(GetUInt8TDR()), GetInt32TDR()),
                   masked = Cluster(packed, ArrayOf(GetInt32TDR(), 2));
    const TDImpPtr waveform = MakeFloat64WaveformTD(), complexWaveform = MakeComplex128WaveformTD(),
                   digital = MakeDigitalWaveformTD(), table = MakeDigitalTableTD(),
                   mixed = Cluster(ArrayOf(waveform), digital), withText = Cluster(waveform, GetStringTDR());
    struct {
        const char* what;
        TDImpPtr type;
        // The columns stand in the order of the checks in the loop, and 0 means that the graph has
        // no kind for the type. A new graph type needs a column here, a number in each row and a
        // check below.
        int32_t waveformGraph, xyGraph, chart, digitalGraph, mixedGraph, intensityGraph, intensityChart;
    } const cases[] = {
        {"number", number, 0, 0, 1, 0, 0, 0, 0},
        {"numbers", numbers, 3, 0, 17, 0, 3, 0, 0},
        {"fixed-point numbers", ArrayOf(GetFixedPointTDR()), 0, 0, 0, 0, 0, 0, 0},
        {"clusters of numbers", ArrayOf(Cluster(numbers)), 4, 0, 0, 0, 4, 0, 0},
        {"rows", rows, 5, 0, 20, 0, 5, 19, 16},
        {"points", ArrayOf(point), 0, 6, 18, 0, 6, 0, 0},
        {"arrays of points", ArrayOf(Cluster(ArrayOf(point))), 0, 7, 0, 0, 7, 0, 0},
        {"x and y", pair, 0, 8, 0, 0, 8, 0, 0},
        {"times and y", Cluster(times, numbers), 0, 8, 0, 0, 8, 0, 0},
        {"three arrays", Cluster(numbers, numbers, numbers), 0, 0, 0, 0, 40, 0, 0},
        {"arrays of x and y", ArrayOf(pair), 0, 9, 0, 0, 9, 0, 0},
        {"complex numbers", ArrayOf(complex), 0, 10, 0, 0, 10, 0, 0},
        {"arrays of complex numbers", ArrayOf(Cluster(ArrayOf(complex))), 0, 11, 0, 0, 11, 0, 0},
        {"x0, dx, numbers", stepped, 12, 0, 0, 0, 12, 0, 0},
        {"several of them", ArrayOf(stepped), 13, 0, 0, 0, 13, 0, 0},
        {"x0, dx, plots", Cluster(number, number, ArrayOf(Cluster(numbers))), 14, 0, 0, 0, 14, 0, 0},
        {"x0, dx, rows", Cluster(number, number, rows), 15, 0, 0, 0, 15, 0, 0},
        {"waveform", waveform, 21, 0, 23, 0, 21, 0, 0},
        {"waveforms", ArrayOf(waveform), 22, 0, 24, 0, 22, 0, 0},
        {"complex waveform", complexWaveform, 0, 0, 0, 0, 0, 0, 0},
        {"dynamic data", MakeExpressDynamicTD(), 22, 0, 24, 0, 22, 0, 0},
        {"magnitude and phase", magPhase, 0, 0, 0, 0, 26, 0, 0},
        {"several of them", ArrayOf(magPhase), 0, 0, 0, 0, 27, 0, 0},
        {"points of three", ArrayOf(point3), 0, 28, 18, 0, 28, 0, 0},
        {"arrays of points of three", ArrayOf(Cluster(ArrayOf(point3))), 0, 29, 0, 0, 29, 0, 0},
        {"packed digital data", packed, 0, 0, 0, 30, 30, 0, 0},
        {"several of them", ArrayOf(packed), 0, 0, 0, 31, 31, 0, 0},
        {"with lines", masked, 0, 0, 0, 32, 32, 0, 0},
        {"digital table", table, 0, 0, 0, 34, 34, 0, 0},
        {"digital tables", ArrayOf(table), 0, 0, 0, 35, 35, 0, 0},
        {"digital waveform", digital, 0, 0, 0, 36, 36, 0, 0},
        {"digital waveforms", ArrayOf(digital), 0, 0, 0, 37, 37, 0, 0},
        {"analog and digital", mixed, 0, 0, 0, 0, 40, 0, 0},
        {"with a text", withText, 0, 0, 0, 0, 0, 0, 0},
    };
    for (const auto& one : cases) {
        // A type that couldn't be built ends the test here, before it is classified.
        ASSERT_TRUE(one.type) << one.what;
        const auto kind = [&](int32_t graphType) {
            // ClassifyPlotData may replace the type it is given, so each call gets a copy and the
            // next graph type starts from the same one.
            TDImpPtr type = one.type;
            return ClassifyPlotData(graphType, &type, true);
        };
        EXPECT_EQ(one.waveformGraph, kind(kWaveformGraph)) << one.what;
        EXPECT_EQ(one.xyGraph, kind(kXYGraph)) << one.what;
        EXPECT_EQ(one.chart, kind(kStripChart)) << one.what;
        EXPECT_EQ(one.digitalGraph, kind(kDigitalGraph)) << one.what;
        EXPECT_EQ(one.mixedGraph, kind(kMixedSignalGraph)) << one.what;
        EXPECT_EQ(one.intensityGraph, kind(kIntensityGraph)) << one.what;
        EXPECT_EQ(one.intensityChart, kind(kIntensityScopeChart)) << one.what;
    }
    // The table expects 0 for this type on the same graph with true as third argument. Without it,
    // the text beside the waveform doesn't keep the cluster from being a group.
    TDImpPtr type = withText;
    EXPECT_EQ(kPlotGroup, ClassifyPlotData(kMixedSignalGraph, &type));
    // The array is replaced by its element, so the caller ends up with the type of a single value.
    type = numbers;
    EXPECT_EQ(kValueArray, ClassifyPlotData(kWaveformGraph, &type));
    EXPECT_TRUE(type.IsSame(number));
}

}  // namespace
