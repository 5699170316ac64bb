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
    SetValue({0, 6, 6, 10});
    Show();
    EXPECT_EQ(std::pair(0.0, 3.0), std::pair(x->map.minimum, x->map.maximum));
    EXPECT_EQ(std::pair(0.0, 10.0), std::pair(y->map.minimum, y->map.maximum));
    const auto at = [&](double h, double v) {
        int32_t p[2];
        ScaleMapValuesToPixels32(x->map, kTCFloat64, &h, 0, 1, p, 4);
        ScaleMapValuesToPixels32(y->map, kTCFloat64, &v, 0, 1, p + 1, 4);
        return ColorAt(p[0], p[1]);
    };
    EXPECT_EQ(kWhite, at(1.4, 6));
    EXPECT_EQ(kGrid, at(1, 3.3));
    EXPECT_EQ(kBlack, at(1.4, 3.3));

    SetValue({7, 14, 12, 12});
    Display();
    EXPECT_EQ(std::pair(7.0, 14.0), std::pair(y->map.minimum, y->map.maximum));
    EXPECT_EQ("14 7 10 12 ", Labels(y));
    EXPECT_EQ(kWhite, at(2.4, 12));
    EXPECT_EQ(kBlack, at(1.4, 11.2));  // what was there has gone

    SetValue({});
    Display();
    EXPECT_EQ(kBlack, at(2.4, 11.2));
}

}  // namespace
