#include "graphs/DigitalTraces.h"

#include "graphs/GraphInMemory.h"
#include "graphs/GraphOnPanel.h"
#include "tdcore/TDMeasureData.h"

namespace {

class DigitalTracesThreadTest : public GraphOnPanelTest {};

TEST_F(DigitalTracesThreadTest, ALineIsAtTheTopOfItsRowWhileItIsHigh) {
    AddGraph(kDigitalGraph, MakeDigitalWaveformTD());
    const QXDataPtr states = GraphInMemoryTest::Element(GraphInMemoryTest::Element(Value(), 2), 1);
    GraphInMemoryTest::SetRows<uint8_t>(states, 2, {0, 1, 0, 0, 1, 0, 1, 1});
    ItemAt(graph->graphData->scales, 1)->flags |= ScaleAttrEntry::kLinesApart | ScaleAttrEntry::kLockedDigital;
    Show();
    ASSERT_EQ(2, ItemCount(graph->graphData->plots));
    const auto isDrawn = [&](double sample, double row) {  // anywhere within a sixth of a row
        int32_t h, v;
        ScaleMapValuesToPixels32(x->map, kTCFloat64, &sample, 0, 1, &h, 0);
        ScaleMapValuesToPixels32(y->map, kTCFloat64, &row, 0, 1, &v, 0);
        const auto color = ItemAt(graph->graphData->plots, row > 1.5 ? 0 : 1)->color;
        for (int32_t i = v - 8; i <= v + 8; i++) {
            if (ColorAt(h, i) == color) return true;
        }
        return false;
    };
    // Row 2 is the last line, row 1 the first one.
    struct {
        double sample;
        bool isHigh[2];
    } const cases[] = {{0.5, {false, true}}, {1.5, {false, false}}, {2.5, {true, false}}, {3.5, {true, true}}};
    for (const auto& one : cases) {
        for (int32_t row = 1; row <= 2; row++) {
            EXPECT_EQ(one.isHigh[row - 1], isDrawn(one.sample, row + 0.42)) << one.sample << " " << row;
            EXPECT_EQ(!one.isHigh[row - 1], isDrawn(one.sample, row - 0.42)) << one.sample << " " << row;
        }
    }
}

}  // namespace
