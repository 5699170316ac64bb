#include "execsys/CodeMemory.h"

#include <gtest/gtest.h>

#include <cstring>
#include <random>
#include <vector>

namespace {

// Blocks never overlap, whatever comes and goes in which order, and what all have left is used again.
TEST(CodeMemoryTest, BlocksKeepTheirBytesWhileOthersComeAndGo) {
    struct Block {
        uint8_t* start;
        size_t size;
        uint8_t mark;
    };
    std::vector<Block> blocks;
    std::mt19937 random(7);
    const auto free = [&blocks](size_t index) {
        const Block block = blocks[index];
        for (size_t i = 0; i < block.size; i++) ASSERT_EQ(block.mark, block.start[i]);
        FreeCodeMemory(block.start, block.size);
        blocks[index] = blocks.back();
        blocks.pop_back();
    };
    for (int turn = 0; turn < 4000; turn++) {
        if (blocks.size() > 400 || (!blocks.empty() && random() % 3 == 0)) {
            free(random() % blocks.size());
            continue;
        }
        const size_t size = 48 + random() % (turn % 50 ? 30000 : 200000);
        uint8_t* const start = NewCodeMemory(size);
        ASSERT_NE(nullptr, start);
        blocks.push_back({start, size, static_cast<uint8_t>(random())});
        std::memset(start, blocks.back().mark, size);
    }
    while (!blocks.empty()) free(blocks.size() - 1);
}

}  // namespace
