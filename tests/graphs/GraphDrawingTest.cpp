#include "graphs/GraphDrawing.h"

#include "graphs/GraphOnPanel.h"
#include "panel/CoordSystems.h"
#include "panel/PanelDrawing.h"

namespace {

class GraphDrawingThreadTest : public GraphOnPanelTest {
protected:
    void SetValue(const std::vector<double>& values) const {
        ASSERT_EQ(0, Value().SetNumericArray(kTCFloat64, values.data(), int32_t(values.size())));
    }
    void Display() const {
        const ObjCoordSystemScope port(graph);
        oDisplayVal(graph, nullptr, Value().data, 0);
        WindowsFixture::Pump();
    }
};

TEST_F(GraphDrawingThreadTest, AnArrayShowsWhenItsPanelOpensAndWhenItChanges) {
    AddGraph(kWaveformGraph, MakeArrayTD(1, GetFloat64TDR()));
    SetValue({0, 10, 10, 0, 0});
    Show();
    EXPECT_EQ(std::pair(0.0, 4.0), std::pair(x->map.minimum, x->map.maximum));
    EXPECT_EQ(std::pair(0.0, 10.0), std::pair(y->map.minimum, y->map.maximum));
    const auto at = [&](double h, double v) {
        int32_t p[2];
        ScaleMapValuesToPixels32(x->map, kTCFloat64, &h, 0, 1, p, 4);
        ScaleMapValuesToPixels32(y->map, kTCFloat64, &v, 0, 1, p + 1, 4);
        return ColorAt(p[0], p[1]);
    };
    EXPECT_EQ(kWhite, at(1.6, 10));
    EXPECT_EQ(kWhite, at(0.5, 5));
    EXPECT_EQ(kGrid, at(1.6, 8));
    EXPECT_EQ(kBlack, at(1.6, 7));

    SetValue({7, 7, 7, 7, 7, 7, 7, 7, 14});
    Display();
    EXPECT_EQ(8, x->map.maximum);
    EXPECT_EQ(std::pair(7.0, 14.0), std::pair(y->map.minimum, y->map.maximum));
    EXPECT_EQ(kWhite, at(7.5, 10.5));
    EXPECT_EQ(kBlack, at(1.6, 9.1));  // what was there has gone
    EXPECT_EQ("14 7 8 9 10 11 12 13 ", Labels(y));

    SetValue({});
    Display();
    EXPECT_EQ(kBlack, at(7.5, 10.5));
}

}  // namespace
