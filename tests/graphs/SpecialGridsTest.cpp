/*
 * Tests the curved grids that certain graphs draw in place of straight lines. ShowGrid makes a
 * graph of one of these types with a fixed range and a white grid; the tests then count white
 * pixels or look for a label in an exported drawing.
 */
#include "graphs/SpecialGrids.h"

#include "TempFolder.h"
#include "controls/ObjectImages.h"
#include "graphs/GraphOnPanel.h"

namespace {

class SpecialGridsThreadTest : public GraphOnPanelTest {
protected:
    static constexpr int16_t kNicholsPlot = 301, kZPlane = 303;
    void ShowGrid(int16_t graphType, double left, double right, double bottom, double top) {
        AddGraph(graphType, MakeArrayTD(1, (MakeClusterTD() << GetFloat64TDR() << GetFloat64TDR()).Canonical()));
        graph->graphData->flags |= GraphPrivateData::kShowsSpecialGrid;
        // Fitting to the data would replace the ranges that are set below.
        graph->objFlags &= ~uint32_t{kGraphFitX | kGraphFitY};
        for (int32_t i = 0; i < 2; i++) {
            ScaleAttrEntry* const entry = ItemAt(graph->graphData->scales, i);
            entry->flags = 0;
            // White is the colour that PixelsOfGrid counts.
            entry->gridMaxColor = kWhite;
        }
        EXPECT_EQ(0, SetScaleRange(x, kExactRange, left, right));
        EXPECT_EQ(0, SetScaleRange(y, kExactRange, bottom, top));
        Show();
    }
    int64_t PixelsOfGrid(double fromPhase, double toPhase) {
        ShowGrid(kNicholsPlot, fromPhase, toPhase, -40, 40);
        const std::vector<uint32_t> picture = Picture();
        return std::count(picture.begin(), picture.end(), uint32_t{kWhite});
    }
};

TEST_F(SpecialGridsThreadTest, ContoursAreDrawnForEachHalfTurn) {
    EXPECT_GT(PixelsOfGrid(-360, 0), 1000);
}
// A half turn more is no other number there.
TEST_F(SpecialGridsThreadTest, PhasesBeyondAllMeasureEndIt) {
    // Doubles near 1e19 are 2048 apart, so a loop that adds 180 would stand still. Coming back at
    // all is what is tested.
    PixelsOfGrid(1e19, 1e19 + 1e4);
}

TEST_F(SpecialGridsThreadTest, ZPlanesNameTheDampingOfTheirLines) {
    // Equal real and imaginary parts mean a damping of 1 / sqrt(2), shown as 0.71.
    ShowGrid(kZPlane, -0.2, 0.5, -0.1, 0.6);
    graph->graphData->flags |= GraphPrivateData::kSpecialGridLabels;
    const TempFolder folder;
    ObjectExport request;
    request.isDrawing = true;
    request.path = PathRef(folder / "grid.eps", PathRefFormatUnix());
    ASSERT_EQ(0, ExportObject(graph, request));
    // Of the line whose poles have equal real and imaginary parts.
    EXPECT_NE(std::string::npos, folder.Read("grid.eps").find("(0.71)"));
}

}  // namespace
