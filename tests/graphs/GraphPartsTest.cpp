/*
 * Clicks on a graph's palette and scroll bar and checks which tool is chosen and which range the x
 * scale shows. The parts are put in front first, then the range is set and the window shown. Later
 * clicks start from the range that earlier ones left.
 */
#include "graphs/GraphOnPanel.h"
#include "graphs/GraphZoom.h"

namespace {

class GraphPartsThreadTest : public GraphOnPanelTest {
protected:
    // The frame covers the places of the palette buttons and part of the bar, and the first part
    // in the list is the frontmost. Moved to index 0, the new part gets the clicks.
    void AddInFront(int32_t classId, int16_t partID, const Rect& place) const {
        Part* const part = AddPart<Cosmetic>(graph, classId, partID, place);
        ObjListRemove(graph->partsList, part);
        ASSERT_EQ(0, ObjListInsert(&graph->partsList, part, 0));
    }
};

TEST_F(GraphPartsThreadTest, ItsPaletteAndItsScrollBarWork) {
    AddGraph(kWaveformGraph, MakeArrayTD(1, GetFloat64TDR()));
    // Their indices run from 0 to 999, which are the ends that the bar stops at.
    std::vector<double> values(1000);
    ASSERT_EQ(0, Value().SetNumericArray(kTCFloat64, values.data(), int32_t(values.size())));
    constexpr Rect kBar = {140, 50, 152, 250};
    AddInFront(kCosmeticClass, kHorizontalBarPart, kBar);
    AddInFront(kMultiCosmeticClass, kOperateToolPart, {0, 60, 10, 80});
    AddInFront(kMultiCosmeticClass, kZoomToolPart, {0, 80, 10, 100});
    AddInFront(kMultiCosmeticClass, kPanToolPart, {0, 100, 10, 120});
    // Otherwise the scale would be fitted to all 1000 values instead of keeping the range of 100.
    graph->objFlags &= ~uint32_t{kGraphFitX};
    SetScaleRange(x, kExactRange, 0, 100);
    Show();
    Click(window, 110, 5);
    WindowsFixture::Pump();
    EXPECT_EQ(kPanTool, graph->graphCursor);
    Click(window, 70, 5);
    WindowsFixture::Pump();
    EXPECT_EQ(kOperateTool, graph->graphCursor);

    Click(window, kBar.right - 4, 146);  // the arrow goes on by a marker
    WindowsFixture::Pump();
    EXPECT_NEAR(20, x->map.minimum, 1);
    Click(window, kBar.right - 30, 146);  // beside the thumb, and with it the whole range
    WindowsFixture::Pump();
    EXPECT_NEAR(119, x->map.minimum, 1);
    EXPECT_NEAR(219, x->map.maximum, 1);
    Click(window, kBar.left + 4, 146);
    WindowsFixture::Pump();
    EXPECT_LT(x->map.minimum, 100);

    // At its ends the graph shows exactly the first and the last value.
    SetScaleRange(x, kExactRange, 12.3, 112.7);
    // A marker's step of 20 down from 12.3 would pass 0, so the range stops there.
    Click(window, kBar.left + 4, 146);
    WindowsFixture::Pump();
    EXPECT_EQ(0, x->map.minimum);
    SetScaleRange(x, kExactRange, 883.3, 983.7);
    Click(window, kBar.right - 4, 146);
    WindowsFixture::Pump();
    EXPECT_EQ(999, x->map.maximum);
}

}  // namespace
