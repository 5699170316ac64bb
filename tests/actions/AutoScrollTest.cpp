#include "actions/AutoScroll.h"

#include <gtest/gtest.h>

TEST(AutoScrollTest, StepsGrowTowardsTheEdge) {
    const struct {
        int32_t place, step;
    } cases[] = {{-20, -20}, {5, -20}, {20, -10}, {40, 0}, {160, 0}, {180, 10}, {195, 20}, {260, 20}};
    for (const auto& c : cases) EXPECT_EQ(c.step, AutoScrollStep(0, 200, c.place)) << c.place;
}
