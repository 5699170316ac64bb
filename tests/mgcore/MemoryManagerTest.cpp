#include "mgcore/MemoryManager.h"

#include <cstring>
#include <thread>
#include <vector>

#include "DebugCapture.h"

namespace {

uintptr_t Address(UHandle h) { return reinterpret_cast<uintptr_t>(*h); }

TEST(MemoryManagerTest, AlignsByTheSizeRule) {
    const struct { size_t size, alignment, offset; } cases[] = {
        {0, 8, 0}, {16, 8, 0}, {12, 8, 4}, {1020, 8, 4}, {1024, 64, 8}, {2052, 64, 4}, {2053, 64, 0}, {1 << 20, 4096, 8},
    };
    for (const auto& c : cases) {
        const AutoDSHandle<> h(DSNewHandle(c.size));
        EXPECT_EQ(0u, (Address(h.Get()) + c.offset) % c.alignment) << c.size;
        EXPECT_EQ(static_cast<int64_t>(c.size), DSGetHandleSize(h.Get()));
    }
    const AutoDSHandle<> odd(DSNewAlignedHClr(100, 20, 3));  // 20 becomes 32, 3 becomes 4
    EXPECT_EQ(0u, (Address(odd.Get()) + 4) % 32);
}

TEST(MemoryManagerTest, MovesDataToANewAlignment) {
    const AutoDSHandle<> h(DSNewHClr(100));
    (*h)[99] = 7;
    const struct { size_t alignment, offset; } cases[] = {{4096, 0}, {65536, 4}, {64, 8}, {8, 4}, {131072, 65536 + 8}};
    for (const auto& c : cases) {
        ASSERT_EQ(0, DSSetAlignedHandleSize(h.Get(), 100, c.alignment, c.offset));
        EXPECT_EQ(0u, (Address(h.Get()) + c.offset) % c.alignment) << c.alignment;
        EXPECT_EQ(7, (*h)[99]) << c.alignment;
    }
}

TEST(MemoryManagerTest, ResizingKeepsTheContents) {
    AutoDSHandle<> h(DSNewHandle(12));
    std::memcpy(*h, "hello worlds", 12);
    for (size_t size : {size_t{16}, size_t{5000}, size_t{3 << 20}, size_t{12}}) {
        ASSERT_EQ(0, DSSetHSzClr(h.Get(), size));
        EXPECT_EQ(0, std::memcmp(*h, "hello worlds", 12)) << size;
        if (size > 12) {
            EXPECT_EQ(0, (*h)[size - 1]) << size;
        }
    }
}

TEST(MemoryManagerTest, KnowsLiveHandles) {
    UHandle h = DSNewHandle(8);
    UHandle fake = reinterpret_cast<UHandle>(&h);
    EXPECT_EQ(0, DSCheckHandle(h));
    EXPECT_EQ(0, DSDisposeHandle(h));
    for (UHandle bad : {h, fake, reinterpret_cast<UHandle>(8), reinterpret_cast<UHandle>(reinterpret_cast<char*>(h) + 1)}) {
        EXPECT_EQ(3, DSCheckHandle(bad));
        EXPECT_EQ(3, DSDisposeHandle(bad));
        EXPECT_EQ(0, DSGetHandleSize(bad));
    }
    EXPECT_EQ(0, DSDisposeHandle(nullptr));
}

TEST(MemoryManagerTest, RefusesSizesThatCannotBe) {
    EXPECT_EQ(nullptr, DSNewHandle(SIZE_MAX - 8));
    EXPECT_EQ(nullptr, DSNewAlignedHandle(16, size_t{1} << 63, 0));
    const AutoDSHandle<> h(DSNewHandle(8));
    EXPECT_EQ(2, DSSetAlignedHandleSize(h.Get(), 16, size_t{1} << 62, SIZE_MAX));
    EXPECT_EQ(2, DSSetHandleSize(h.Get(), SIZE_MAX - 40));
    EXPECT_EQ(8, DSGetHandleSize(h.Get()));
}

TEST(MemoryManagerTest, CopiesAndVariables) {
    UHandle var = nullptr;
    ASSERT_EQ(0, DSSetHandleFromBytes(&var, "abc", 3));
    UHandle copy = nullptr;
    ASSERT_EQ(0, DSCopyHandle(&copy, var));
    EXPECT_NE(var, copy);
    EXPECT_EQ(0, std::memcmp(*copy, "abc", 3));
    EXPECT_EQ(0, DSResizeHandleVar(&var, 0));
    EXPECT_EQ(nullptr, var);
    EXPECT_EQ(3, DSCopyHandle(&var, reinterpret_cast<UHandle>(&copy)));

    const AutoDSHandle<> first(copy);
    ASSERT_EQ(0, DSHandToHand(&copy));
    EXPECT_NE(first.Get(), copy);
    EXPECT_EQ(0, std::memcmp(*copy, "abc", 3));
    DebugCapture capture;
    EXPECT_EQ(0, DSCopyHandle(&copy, copy));
    EXPECT_TRUE(capture.Has(kDWarnInternal, "Should call DSHandToHand. This is a no-op"));
    EXPECT_EQ(0, DSCopyHandle(&copy, nullptr));
    EXPECT_EQ(nullptr, copy);
    EXPECT_EQ(0, DSHandToHand(&copy));
    EXPECT_EQ(nullptr, copy);
}

// More handles than several blocks of master pointers hold, so that blocks are added while others check.
TEST(MemoryManagerThreadTest, HandlesStayTrueWhileOthersAreMade) {
    std::vector<std::thread> threads;
    for (int t = 0; t < 8; t++) {
        threads.emplace_back([t] {
            std::vector<UHandle> all(10000);
            for (UHandle& h : all) {
                h = DSNewHandle(8);
                std::memset(*h, t, 8);
            }
            int wrong = 0;
            for (UHandle h : all) wrong += DSCheckHandle(h) != 0 || DSGetHandleSize(h) != 8 || (*h)[7] != t;
            for (UHandle h : all) wrong += DSDisposeHandle(h) != 0;
            EXPECT_EQ(0, wrong);
        });
    }
    for (std::thread& thread : threads) thread.join();
}

}  // namespace
