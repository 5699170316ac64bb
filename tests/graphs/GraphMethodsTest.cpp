/*
 * Converts points between pixels of the plot area and values of its scales, in both directions, by
 * calling graph methods by number. Call lays out the arguments and leaves the answer about being
 * inside in isInside. Points found in one direction are fed to the other, so the steps build on
 * one another.
 */
#include "graphs/GraphOnPanel.h"
#include "heapobjs/PropCallHelper.h"

namespace {

class GraphMethodsThreadTest : public GraphOnPanelTest {
protected:
    struct Pair {
        double first, second;
    };
    MgErr Call(uint32_t id, const Pair& in, Pair* out, std::vector<int32_t> scales = {}) {
        const TDImpPtr pair = (MakeClusterTD() << GetFloat64TDR() << GetFloat64TDR()).Canonical();
        Pair given = in;
        // 2 is neither true nor false, so a 0 or 1 afterwards must come from the method.
        isInside = 2;
        std::vector<QXDataPtr> values = {{GetBooleanTDR(), &isInside}, {pair, &given}, {pair, out}};
        // The references point into this call's own copy of the scale numbers, which lives until
        // CallMethod has returned.
        for (int32_t& scale : scales) values.push_back({GetInt32TDR(), &scale});
        return CallMethod(graph, id, values);
    }
    uint8_t isInside = 2;
};
constexpr uint32_t kPixelToValue = 0x6341800, kValueToPixel = 0x6341801;

TEST_F(GraphMethodsThreadTest, PixelsAndValuesLeadToEachOther) {
    AddGraph(kXYGraph, MakeArrayTD(1, (MakeClusterTD() << GetFloat64TDR() << GetFloat64TDR()).Canonical()));
    Show();
    // Both scales go from 0 to 10, over a plot area of 200 by 100 pixels with its corner at (50, 10).
    Pair found = {};
    // Half of 200 pixels from the left edge is 50 + 100 = 150; a quarter of 100 up from the bottom
    // is 110 - 25 = 85.
    EXPECT_EQ(0, Call(kValueToPixel, {5, 2.5}, &found));
    EXPECT_NEAR(150, found.first, 1);
    EXPECT_NEAR(85, found.second, 1);
    EXPECT_EQ(1, isInside);
    Pair back = {};
    EXPECT_EQ(0, Call(kPixelToValue, found, &back, {0, 0}));
    EXPECT_NEAR(5, back.first, 0.1);
    EXPECT_NEAR(2.5, back.second, 0.1);
    EXPECT_EQ(0, Call(kPixelToValue, {20, 60}, &back));
    EXPECT_EQ(0, isInside) << "beside the plot area";
    EXPECT_EQ(1088, Call(kPixelToValue, found, &back, {0, 1})) << "there is one scale of each kind";
    EXPECT_EQ(1088, Call(kValueToPixel, found, &back, {-1, 0}));

    x->map.multiplier = 0.5;  // it shows 3 to 8
    x->map.offset = 3;
    // 5.5 = 3 + 0.5 * 5 is the middle again, hence the same pixel as before.
    EXPECT_EQ(0, Call(kValueToPixel, {5.5, 2.5}, &found));
    EXPECT_NEAR(150, found.first, 1);
    EXPECT_EQ(0, Call(kPixelToValue, found, &back));
    EXPECT_NEAR(5.5, back.first, 0.05);
}

}  // namespace
