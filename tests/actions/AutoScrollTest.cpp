/*
 * Checks tables of pointer places against the scroll steps they should give, both near the two
 * ends of a range and just outside a pane.
 */
#include "actions/AutoScroll.h"

#include <gtest/gtest.h>

TEST(AutoScrollTest, StepsOfDataGrowTowardsTheEdge) {
    const struct {
        int32_t place, step;
    } cases[] = {{-20, -20}, {5, -20}, {20, -10}, {40, 0}, {160, 0}, {180, 10}, {195, 20}, {260, 20}};
    for (const auto& c : cases) EXPECT_EQ(c.step, StepNearEdge(0, 200, c.place)) << c.place;
}

TEST(AutoScrollTest, ObjectsScrollBesideThePaneAlone) {
    constexpr Rect kSeen = {0, 0, 100, 200}, kObjects = {10, 10, 90, 190};
    // The far edges count as outside: 99 down gives no step, 100 gives 10, 120 gives 30, and 131
    // is too far away.
    const struct {
        Point where, by;
    } cases[] = {{{0, 0}, {0, 0}},      {{99, 199}, {0, 0}},    {{50, -10}, {0, -10}},
                 {{50, -20}, {0, -30}}, {{50, -40}, {0, 0}},    {{100, 50}, {10, 0}},
                 {{120, 50}, {30, 0}},  {{-5, 205}, {-10, 10}}, {{131, 50}, {0, 0}}};
    for (const auto& c : cases) {
        const Point by = StepsBesidePane(kSeen, kObjects, c.where);
        EXPECT_EQ(c.by.v, by.v) << c.where.v << ' ' << c.where.h;
        EXPECT_EQ(c.by.h, by.h) << c.where.v << ' ' << c.where.h;
    }
    // With all objects above the pane, a pointer below it gets 0 and one above it still gets -10.
    constexpr Rect kFarAbove = {-300, 0, -126, 200};
    EXPECT_EQ(0, StepsBesidePane(kSeen, kFarAbove, {105, 50}).v) << "the objects are far away";
    EXPECT_EQ(-10, StepsBesidePane(kSeen, kFarAbove, {-5, 50}).v);
}
