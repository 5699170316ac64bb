#include "execsys/CPUFeatures.h"

#include <gtest/gtest.h>

TEST(CPUFeaturesTest, MasksAndLevelsOfProcessors) {
    const struct {
        uint64_t features;
        uint32_t mask;
        int32_t level;
    } cases[] = {
        {0, 0, 0},
        {uint64_t{1} << 5 | uint64_t{1} << 25, 0x1, 1},
        {uint64_t{0xFF} << 31, 0x3FC, 3},
        {uint64_t{1} << 39, 0x4000, 0},
        {uint64_t{3} << 42, 0xA000, 5},
        {~uint64_t{0}, 0xEFFF, 7},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(c.mask, SIMDFeatureMaskOf(c.features)) << c.features;
        EXPECT_EQ(c.level, CpuExtOf(c.features)) << c.features;
    }
    EXPECT_EQ(5, CpuExtOf(~uint64_t{0}, 5));
    EXPECT_EQ(0, CpuExtOf(~uint64_t{0}, 0));
    EXPECT_EQ(MaxCpuExt(), CpuExtOf(0, INT32_MAX)) << "every level from there down is searched";
}
