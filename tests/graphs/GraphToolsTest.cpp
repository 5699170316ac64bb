#include <array>
#include <cmath>

#include "graphs/GraphOnPanel.h"
#include "graphs/GraphZoom.h"
#include "tdcore/TDArray.h"

namespace {

using Ranges = std::array<double, 4>;

class GraphToolsThreadTest : public GraphOnPanelTest {
protected:
    void SetUp() override {
        ASSERT_NO_FATAL_FAILURE(GraphOnPanelTest::SetUp());
        AddGraph(kWaveformGraph, MakeArrayTD(1, GetFloat64TDR()));
        const double values[] = {0, 5, 5, 10};
        ASSERT_EQ(0, Value().SetNumericArray(kTCFloat64, values, 4));
        Show();
        ASSERT_EQ((Ranges{0, 3, 0, 10}), Shown());
    }
    Ranges Shown() const {  // rounded to tenths
        const auto round = [](double value) { return std::round(value * 10) / 10; };
        return {round(x->map.minimum), round(x->map.maximum), round(y->map.minimum), round(y->map.maximum)};
    }
};

TEST_F(GraphToolsThreadTest, ADragZoomsPansOrDoesNothing) {
    struct Case {
        int32_t tool;
        Ranges after;
    };
    for (const Case& one :
         {Case{kOperateTool, {0, 3, 0, 10}}, Case{kZoomToRectTool, {1.5, 2.3, 4.9, 7.5}},
          Case{kZoomXTool, {1.5, 2.3, 0, 10}}, Case{kZoomYTool, {0, 3, 4.9, 7.5}}, Case{kPanTool, {0, 3, 0, 10}}}) {
        SetGraphTool(graph, kFitTool);
        ASSERT_EQ((Ranges{0, 3, 0, 10}), Shown());
        graph->graphCursor = int16_t(one.tool);
        Drag({{60, 150}, {50, 170}, {35, 200}});
        if (one.tool == kPanTool) {
            EXPECT_EQ((Ranges{-0.8, 2.2, -2.6, 7.4}), Shown());
            continue;
        }
        EXPECT_EQ(one.after, Shown()) << one.tool;
    }
}

}  // namespace
