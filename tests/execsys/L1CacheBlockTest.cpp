#include "execsys/L1CacheBlock.h"

#include <gtest/gtest.h>

#include <cstring>

#include "data/ArrayBlocker.h"

TEST(L1CacheBlockTest, HoldsTheMemoryOfABlocker) {
    void* block = NewL1CacheBlock();
    EXPECT_EQ(0u, reinterpret_cast<uintptr_t>(block) % 64);
    std::memset(block, 0xFF, kBlockMemoryBytes);
    FreeL1CacheBlock(&block);
    EXPECT_EQ(nullptr, block);
    FreeL1CacheBlock(&block);
}
