/*
 * Renders small tables of numbers into bitmaps of one byte per pixel and compares them as text,
 * then asks the plot type of an intensity graph about its data. The z scale runs from 0 to 253, so
 * a value v within it gets index v + 1; index 0 stands for what is below and 255 for what is
 * above. Rendered subtracts one again, so these two read as -1 and 254. The bitmap handle is
 * reused between calls and disposed of in TearDown.
 */
#include "graphs/IntensityImages.h"

#include <cmath>

#include "graphs/ColorMarkers.h"
#include "graphs/GraphInMemory.h"
#include "graphs/IntensityColors.h"
#include "qxrt/Numerics.h"

namespace {

class IntensityImagesTest : public GraphInMemoryTest {
protected:
    void SetUp() override {
        ASSERT_NO_FATAL_FAILURE(GraphInMemoryTest::SetUp());
        MakeGraph(kIntensityGraph, MakeArrayTD(2, GetFloat64TDR()), 0);
        z = AddScale(kZScalePart, 0, 0, 100);
        z->map.minimum = 0;
        z->map.maximum = 253;  // so that an index is the value and one
    }
    void TearDown() override {
        DSDisposeHandle(bitmap);
        GraphInMemoryTest::TearDown();
    }
    // The rows of the image, each as its numbers less one.
    std::string Rendered(int32_t columns, const std::vector<double>& values, const IntensityCells& x,
                         const IntensityCells& y, bool transposed, Rect image) {
        SetRows<double>(Value(), columns, values);
        const PlotValue value{Value().type, static_cast<const uint8_t*>(Value().data)};
        EXPECT_EQ(0, RenderIntensityBitmap(*z, value.Array(), x, y, transposed, image, &bitmap));
        int32_t sizes[2];
        // Two 32-bit numbers precede the pixels: the row count and the bytes from one row to the
        // next, which is why the index below starts at 8 and steps by sizes[1].
        std::memcpy(sizes, *bitmap, sizeof sizes);
        std::string rows;
        for (int32_t row = 0; row < sizes[0]; row++) {
            for (int32_t i = 0; i < image.right - image.left; i++) {
                rows += std::to_string((*bitmap)[8 + row * sizes[1] + i] - 1) +
                        (i + 1 < image.right - image.left ? " " : "|");
            }
        }
        return rows;
    }
    Scale* z = nullptr;
    UHandle bitmap = nullptr;
};

TEST_F(IntensityImagesTest, CellsFillPixelsOrShareThem) {
    const std::vector<double> values = {1, 2, 3, 4, 5, 6};  // three along x, two along y
    // IntensityCells holds the first and last cell, then the pixels where they begin and end.
    // Cells 0 to 2 over pixels 0 to 6 get two pixels each.
    EXPECT_EQ("1 1 3 3 5 5|1 1 3 3 5 5|2 2 4 4 6 6|2 2 4 4 6 6|",
              Rendered(2, values, {0, 2, 0, 6}, {0, 1, 0, 4}, false, {0, 0, 4, 6}));
    // The first cell is greater than the last here, so the rows come out in reverse.
    EXPECT_EQ("2 4 6|1 3 5|", Rendered(2, values, {0, 2, 0, 3}, {1, 0, 0, 2}, false, {0, 0, 2, 3}));
    EXPECT_EQ("1 2|3 4|5 6|", Rendered(2, values, {0, 1, 0, 2}, {0, 2, 0, 3}, true, {0, 0, 3, 2}));
    // Where several cells share a pixel, the last one shows.
    EXPECT_EQ("6|", Rendered(2, values, {0, 2, 0, 1}, {0, 1, 0, 1}, false, {0, 0, 1, 1}));
    EXPECT_EQ("5 1|6 2|",
              Rendered(2, values, {2, 3, 0, 2}, {0, 1, 0, 2}, false, {0, 0, 2, 2}));  // goes on at the other end
    // Cells that begin before the image
    EXPECT_EQ("1 3 3 5|", Rendered(2, values, {0, 2, -1, 5}, {0, 0, 0, 1}, false, {0, 0, 1, 4}));
    EXPECT_EQ(16, RenderIntensityBitmap(*z, PlotValue{Value().type, static_cast<const uint8_t*>(Value().data)}.Array(),
                                        {}, {}, false, {}, &bitmap));
}

TEST_F(IntensityImagesTest, ColoursFollowTheRangeOfTheScale) {
    const std::vector<double> values = {-0.1, 0, 253, 253.1, std::nan(""), 100};
    const IntensityCells x = {0, 5, 0, 6}, y = {0, 0, 0, 1};
    // Both ends belong to the range, and a NaN is drawn like a value below it.
    EXPECT_EQ("-1 0 253 254 -1 100|", Rendered(1, values, x, y, false, {0, 0, 1, 6}));
    z->map.minimum = z->map.maximum = 100;
    // With an empty range 253 is above, while 100, the range itself, counts as below.
    EXPECT_EQ("-1 -1 254 254 -1 -1|", Rendered(1, values, x, y, false, {0, 0, 1, 6}));
    z->map.minimum = 0;
    z->map.maximum = 30;
    z->objFlags |= Scale::kDiscreteColors;
    ASSERT_EQ(0, ScaleMarkerArrayResize(z->map, 3));
    for (int32_t i = 0; i < 3; i++) (*z->map.markers)->markers[i].value = 10 * i;
    // With discrete colours a marker's colour holds up to the next marker: 5 lies in the first
    // band, 10 begins the second and 25 is in the third.
    EXPECT_EQ("0 1 2 -1 254|", Rendered(1, {5, 10, 25, -1, 31}, {0, 4, 0, 5}, y, false, {0, 0, 1, 5}));
}

TEST_F(IntensityImagesTest, AGraphAsksForWhatItSees) {
    SetRows<double>(Value(), 20, std::vector<double>(200, 7));
    AutoPlotTypes plots = GraphTypeObjectForGraph(graph);
    ASSERT_TRUE(plots);
    EXPECT_FALSE(plots->NeedsBackground());
    PlotDataRange range;
    range.scaleKind = kYScalePart;
    range.scale = plots->GetPlotScale(kYScalePart, 0);
    plots->GetDataRange(range);
    // 200 values in rows of 20 make ten cells along x and twenty along y.
    EXPECT_EQ(std::pair(0.0, 20.0), std::pair(range.minimum, range.maximum));
    double x = -1, y = -1, value = -1;
    // The last index is 9, so 10 is pinned.
    EXPECT_EQ(kPointPinned, plots->GetPointValue(0, 10, &x, &y, &value));
    EXPECT_EQ(kPointFound, plots->GetPointValue(19, 9, &x, &y, &value));
    EXPECT_EQ(std::tuple(9.0, 19.0, 7.0), std::tuple(x, y, value));
    graph->graphType = kTransposedIntensityGraph;
    // The plot type object is obtained again after the graph type has changed; the two indexes
    // then trade places.
    plots = GraphTypeObjectForGraph(graph);
    EXPECT_EQ(kPointFound, plots->GetPointValue(9, 19, &x, &y, &value));
    SetRows<double>(Value(), 20, {});
    EXPECT_TRUE(GraphTypeObjectForGraph(graph)->NeedsBackground());
}

}  // namespace
