/*
 * Compares FindNearestPixel with a plain search through all points, over 200 turns of random data,
 * pointers, scales and metrics. Both work on whole pixels, so index and distance must match
 * exactly. The seed is fixed, which makes a failing turn repeatable.
 */
#include "graphs/NearestPoint.h"

#include <gtest/gtest.h>

#include <cmath>
#include <random>

#include "qxrt/Numerics.h"

namespace {

// Against all points as they are drawn.
TEST(NearestPoint, IsTheFirstOfTheNearestPixels) {
    std::mt19937 random(3);
    std::vector<double> x(5000), y(5000);
    // Views the vector in place with a stride of one double; nothing is copied, so the vector has
    // to outlive the run.
    const auto run = [](const std::vector<double>& values) {
        return ValueRun{reinterpret_cast<const uint8_t*>(values.data()), sizeof(double), kNumDouble};
    };
    ScaleMap xScale, yScale;
    xScale.pixelEnd = 400;
    yScale.pixelStart = 300;
    for (int32_t turn = 0; turn < 200; turn++) {
        yScale.mappingMode = turn % 10 == 9 ? kLogarithmicMapping : kLinearMapping;
        // A logarithmic scale can't begin at 0, so the minimum becomes 1 on those turns.
        yScale.minimum = turn % 10 == 9;
        const double spread = turn % 4 ? 10 : 1e5;  // most of them far outside
        for (size_t i = 0; i < x.size(); i++) {
            x[i] = std::uniform_real_distribution(-spread, spread)(random);
            // About one y in fifty is NaN, which makes a gap.
            y[i] = random() % 50 ? std::uniform_real_distribution(-spread, spread)(random) : std::nan("");
        }
        const Point32 point = {int32_t(random() % 600) - 100, int32_t(random() % 600) - 100};
        const int32_t metric = turn % 5 == 4 ? kVerticalDistance : kSquaredDistance;
        int32_t expected = -1;
        double best = 0;
        for (int32_t i = 0; i < int32_t(x.size()); i++) {
            int32_t h, v;
            ScaleMapValuesToPixels32(xScale, kNumDouble, &x[size_t(i)], 0, 1, &h, 0);
            ScaleMapValuesToPixels32(yScale, kNumDouble, &y[size_t(i)], 0, 1, &v, 0);
            const double distance = PointDistance(metric, h - point.h, v - point.v);
            // Gaps are skipped, and a tie keeps the earlier index because an equal distance does
            // not replace the best.
            if (v == gapMarker || (expected >= 0 && distance >= best)) continue;
            expected = i;
            best = distance;
        }
        const NearestPixel found =
            FindNearestPixel(xScale, yScale, run(x), run(y), int32_t(x.size()), point, metric, -1);
        EXPECT_EQ(std::pair(expected, best), std::pair(found.index, found.distance)) << turn;
    }
}

}  // namespace
