/*
 * Draws digital lines in a window and reads the pixels back, to see at which edge of its row a
 * line runs at a given time. AddLines makes the graph, the tests fill its table and call Show, and
 * IsDrawn comes last, since it goes through the maps of both scales.
 */
#include "graphs/DigitalTraces.h"

#include "graphs/GraphInMemory.h"
#include "graphs/GraphOnPanel.h"
#include "tdcore/TDMeasureData.h"

namespace {

class DigitalTracesThreadTest : public GraphOnPanelTest {
protected:
    void AddLines() {
        AddGraph(kDigitalGraph, MakeDigitalWaveformTD());
        ItemAt(graph->graphData->scales, 1)->flags |= ScaleAttrEntry::kLinesApart | ScaleAttrEntry::kLockedDigital;
    }
    QXDataPtr OfTable(uint32_t element) const {  // 0 times, 1 states
        return GraphInMemoryTest::Element(GraphInMemoryTest::Element(Value(), 2), element);
    }
    // A row is about 48 pixels high. The tests look 0.42 above and below its middle, 40 pixels
    // apart, so 8 pixels to either side can't reach the other edge.
    bool IsDrawn(double position, double row, int32_t plot) const {  // anywhere within a sixth of a row
        int32_t h, v;
        ScaleMapValuesToPixels32(x->map, kTCFloat64, &position, 0, 1, &h, 0);
        ScaleMapValuesToPixels32(y->map, kTCFloat64, &row, 0, 1, &v, 0);
        const uint32_t color = ItemAt(graph->graphData->plots, plot)->color;
        for (int32_t i = v - 8; i <= v + 8; i++) {
            if (ColorAt(h, i) == color) return true;
        }
        return false;
    }
};

TEST_F(DigitalTracesThreadTest, ALineIsAtTheTopOfItsRowWhileItIsHigh) {
    AddLines();
    GraphInMemoryTest::SetRows<uint8_t>(OfTable(1), 2, {0, 1, 0, 0, 1, 0, 1, 1});
    Show();
    ASSERT_EQ(2, ItemCount(graph->graphData->plots));
    // Row 2 is the last line, row 1 the first one.
    struct {
        // Positions lie in the middle of a sample. In sample 0 the first line is 0 and the second
        // 1, so row 1 is low and row 2 high.
        double sample;
        bool isHigh[2];
    } const cases[] = {{0.5, {false, true}}, {1.5, {false, false}}, {2.5, {true, false}}, {3.5, {true, true}}};
    for (const auto& one : cases) {
        for (int32_t row = 1; row <= 2; row++) {
            EXPECT_EQ(one.isHigh[row - 1], IsDrawn(one.sample, row + 0.42, 2 - row)) << one.sample << " " << row;
            EXPECT_EQ(!one.isHigh[row - 1], IsDrawn(one.sample, row - 0.42, 2 - row)) << one.sample << " " << row;
        }
    }
}

// What begins within a pixel of another change may last for long.
TEST_F(DigitalTracesThreadTest, APulseDoesNotHideWhatFollows) {
    AddLines();
    // The pulse from 1000 to 1001 is narrower than a pixel, and the line is low again until 3000.
    // Positions 1500 and 2500 fail if that fall is dropped.
    GraphInMemoryTest::SetNumbers<uint32_t>(OfTable(0), {0, 1000, 1001, 3000, 4000});
    GraphInMemoryTest::SetRows<uint8_t>(OfTable(1), 1, {0, 1, 0, 1, 0});
    Show();
    for (const auto& [position, isHigh] : {std::pair{500, false}, {1500, false}, {2500, false}, {3500, true}}) {
        EXPECT_EQ(isHigh, IsDrawn(position, 1.42, 0)) << position;
        EXPECT_EQ(!isHigh, IsDrawn(position, 0.58, 0)) << position;
    }
}

}  // namespace
