/*
 * Checks how call stacks are recorded and how their addresses are turned into names. The first two
 * tests compare chains recorded with different numbers of skipped frames; the last one overwrites
 * recorded addresses with chosen ones, so that the decoded names are known beforehand.
 */
#include "mgcore/StackChain.h"

#include <dlfcn.h>

namespace {

// Never inlined, so it is a frame of its own: with skip 0, address 0 lies here, 1 in the test and
// 2 in the caller of the test.
[[gnu::noinline]] uint64_t RecordHere(StackChain& chain, int32_t skip) {
    const uint64_t count = chain.Record(skip);
    asm volatile("");  // keeps this frame on the stack
    return count;
}

TEST(StackChainTest, SkipsTheInnermostFrames) {
    StackChainFS<36> whole, fewer;
    ASSERT_GT(RecordHere(whole, 0), 2u);
    ASSERT_GT(RecordHere(fewer, 2), 0u);
    // The second frame is this test, at another place; the third is its caller in both.
    EXPECT_EQ(whole.Addresses()[2], fewer.Addresses()[0]);
    EXPECT_EQ(whole.Count(), fewer.Count() + 2);
}

TEST(StackChainTest, KeepsNothingWhenAllIsSkipped) {
    StackChainFS<16> chain;
    // INT32_MAX shows that a huge skip does not overflow into a small one; a negative skip still
    // records.
    for (int32_t skip : {14, 15, INT32_MAX}) EXPECT_EQ(0u, chain.Record(skip)) << skip;
    EXPECT_GT(chain.Record(INT32_MIN), 0u);
}

TEST(StackChainTest, NamesFramesAndDropsThoseOfSignals) {
    StackChainFS<16> chain;
    ASSERT_GT(chain.Record(0), 2u);
    const uint64_t count = chain.Count();
    char* known = static_cast<char*>(dlsym(RTLD_DEFAULT, "gnu_get_libc_version"));
    // One byte into the function gives offset 1. The next entry is the signal function, which is
    // dropped, and the third points to data on the stack, which has no name.
    chain.Addresses()[0] = known + 1;
    chain.Addresses()[1] = dlvsym(RTLD_DEFAULT, "pthread_kill", "GLIBC_2.34");
    chain.Addresses()[2] = &chain;
    ASSERT_NE(nullptr, chain.Addresses()[1]);

    const StackFrameList named = DecodeStack(chain, true);
    // One frame fewer, so the unnamed third address moves up to index 1.
    ASSERT_EQ(count - 1, named.Count());
    EXPECT_STREQ("gnu_get_libc_version", named.begin()[0].name);
    EXPECT_EQ(1u, named.begin()[0].offset);
    EXPECT_STREQ("<unknown>", named.begin()[1].name);

    // Without names nothing is dropped: the count stays and each frame keeps its raw address.
    const StackFrameList bare = DecodeStack(chain, false);
    ASSERT_EQ(count, bare.Count());
    EXPECT_STREQ("<unknown>", bare.begin()[0].name);
    EXPECT_EQ(reinterpret_cast<uint64_t>(known + 1), bare.begin()[0].address);
    EXPECT_EQ(0u, bare.begin()[0].offset);
}

}  // namespace
