#include "sync/SendNumbers.h"

#include <gtest/gtest.h>

// A notifier that is sent once a month, while others send thousands of times a second.
TEST(SendNumbersTest, NewsOfARareSenderIsNewsAfterAnyTime) {
    constexpr uint64_t kRare = 7;
    uint32_t seen = SendNumbers(kRare).Keep(kRare);
    for (uint64_t last = 1'000'000'000; last < 20'000'000'000; last += 1'000'000'000) {
        SendNumbers sends(last);
        EXPECT_GE(sends.Whole(seen), kRare) << "old news after " << last;
        EXPECT_LT(sends.Whole(seen), sends.Next()) << "news after " << last;
        seen = sends.Keep(kRare);  // the program has looked again
    }
}

TEST(SendNumbersTest, NoneIsKeptAsNothingSeen) {
    SendNumbers sends(0xFFFFFFFF);
    const uint64_t next = sends.Next();
    EXPECT_EQ(0x100000001u, next);
    EXPECT_EQ(1u, sends.Keep(next));
    EXPECT_EQ(next, sends.Whole(1));
}
