#include "graphs/SpecialGrids.h"

#include "graphs/GraphOnPanel.h"

namespace {

class SpecialGridsThreadTest : public GraphOnPanelTest {
protected:
    int64_t PixelsOfGrid(double fromPhase, double toPhase) {
        constexpr int16_t kNicholsPlot = 301;
        AddGraph(kNicholsPlot, MakeArrayTD(1, (MakeClusterTD() << GetFloat64TDR() << GetFloat64TDR()).Canonical()));
        graph->graphData->flags |= GraphPrivateData::kShowsSpecialGrid;
        graph->objFlags &= ~uint32_t{kGraphFitX | kGraphFitY};
        for (int32_t i = 0; i < 2; i++) {
            ScaleAttrEntry* const entry = ItemAt(graph->graphData->scales, i);
            entry->flags = 0;
            entry->gridMaxColor = kWhite;
        }
        EXPECT_EQ(0, SetScaleRange(x, kExactRange, fromPhase, toPhase));
        EXPECT_EQ(0, SetScaleRange(y, kExactRange, -40, 40));
        Show();
        const std::vector<uint32_t> picture = Picture();
        return std::count(picture.begin(), picture.end(), uint32_t{kWhite});
    }
};

TEST_F(SpecialGridsThreadTest, ContoursAreDrawnForEachHalfTurn) {
    EXPECT_GT(PixelsOfGrid(-360, 0), 1000);
}
// A half turn more is no other number there.
TEST_F(SpecialGridsThreadTest, PhasesBeyondAllMeasureEndIt) {
    PixelsOfGrid(1e19, 1e19 + 1e4);
}

}  // namespace
