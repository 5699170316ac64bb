#include "mgcore/Time.h"

TEST(TimeTest, ATickBehindTheWrapIsLater) {
    EXPECT_EQ(10, MillisecCmp(5, 4294967291u));
    EXPECT_EQ(-10, MillisecCmp(4294967291u, 5));
    const uint32_t before = MilliSecs();
    EXPECT_GE(MillisecCmp(MilliSecs(), before), 0);
}
