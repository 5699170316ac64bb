/*
 * Runs small additions through PrepareBlocks and IterateBlocks and checks both the block sizes
 * they hand out and the sums that end up in the arrays. The fixture's Add prepares a run, computes
 * each block at the addresses found in outputPtr, and returns the element counts until a count of
 * 0 ends it. Numbers supplies the arrays and marks spare places with -7, so that padding which
 * leaks into a calculation shows. Refused parameters yield no block either, so those tests read
 * prepareError from the shared m_parameters afterwards.
 */
#include "data/ArrayBlocker.h"

#include <gtest/gtest.h>

#include <cstring>
#include <vector>

#include "DebugCapture.h"
#include "mgcore/MemoryManager.h"
#include "qxrt/Arrays.h"

namespace {

constexpr uint32_t kAlignment = 16;

// An array of 32-bit numbers first, first + 1 and so on, with room for some more, aligned or not.
class Numbers {
public:
    Numbers(int32_t count, int32_t first, int32_t room = 0, bool aligned = true) {
        const size_t size = 4 + 4 * size_t(count + room);
        // The first element lies 4 bytes in, behind the count, so 4 puts the elements on a 64-byte
        // boundary. With 8 it is the second element that lies there, and the first misses
        // kAlignment by 4 bytes.
        m_handle = DSNewAlignedHandle(size, 64, aligned ? 4 : 8);
        Words()[0] = count;
        for (int32_t i = 0; i < count + room; i++) Words()[i + 1] = i < count ? first + i : -7;
    }
    Numbers() = default;
    ~Numbers() { DSDisposeHandle(m_handle); }
    // The destructor disposes of the handle, so a copy would dispose of it a second time.
    Numbers(const Numbers&) = delete;
    int32_t* Words() const { return reinterpret_cast<int32_t*>(*m_handle); }
    UHandle Handle() const { return m_handle; }
    int32_t Count() const { return m_handle ? Words()[0] : 0; }
    // Passes the address of m_handle rather than the handle, so that an output which starts
    // without an array can receive one. The Numbers must therefore outlive the run.
    ArrayParameter As(bool input, bool output, bool writeable = false) {
        return {nullptr, &m_handle, 4, true, input, output, writeable};
    }

private:
    UHandle m_handle = nullptr;
};
// Neither input nor output and without an array: such an operand asks for working memory alone.
constexpr ArrayParameter kScratch = {nullptr, nullptr, 4, false, false, false, false};

class ArrayBlockerTest : public testing::Test {
protected:
    // Runs the loop d = a + b, or a += b without d, by way of every operand's block; answers the counts.
    std::vector<uint32_t> Add(std::vector<ArrayParameter> operands, int32_t most = INT32_MAX,
                              uint32_t perIteration = 8) {
        // The parameters point into operands itself, so the loop below finds each block's new
        // outputPtr there.
        m_parameters = {operands.data(),
                        m_memory,
                        perIteration,
                        kAlignment,
                        static_cast<uint32_t>(operands.size()),
                        7,
                        m_limit,
                        0,
                        0,
                        0};
        std::vector<uint32_t> counts;
        for (uint32_t n = PrepareBlocks(&m_parameters, most); n; n = IterateBlocks(&m_parameters)) {
            counts.push_back(n);
            for (const ArrayParameter& operand : operands)
                EXPECT_EQ(0u, reinterpret_cast<uintptr_t>(operand.outputPtr) % kAlignment);
            const auto a = reinterpret_cast<int32_t*>(operands[0].outputPtr),
                       b = reinterpret_cast<int32_t*>(operands[1].outputPtr);
            // With two operands the sums replace a; a fourth operand takes up memory but no part
            // in the sum.
            const auto to = operands.size() > 2 ? reinterpret_cast<int32_t*>(operands[2].outputPtr) : a;
            for (uint32_t i = 0; i < n; i++) {
                EXPECT_NE(-7, a[i]) << "no padding";
                to[i] = a[i] + b[i];
            }
        }
        // A finished run must stay finished. Where no block was prepared there is nothing to
        // iterate.
        EXPECT_EQ(0u, counts.empty() ? 0 : IterateBlocks(&m_parameters)) << "once more";
        return counts;
    }
    // Both operands rise by one per element, so their sums rise by two: 0 + 1000, 1 + 1001 and so
    // on.
    static void ExpectSums(const Numbers& sums, int32_t count, int32_t first) {
        ASSERT_EQ(count, sums.Count());
        for (int32_t i = 0; i < count; i++) ASSERT_EQ(first + 2 * i, sums.Words()[i + 1]) << i;
    }
    using Counts = std::vector<uint32_t>;
    alignas(64) uint8_t m_memory[kBlockMemoryBytes];
    BlockingParameters m_parameters;
    uint8_t m_limit = 0;
};

TEST_F(ArrayBlockerTest, SpareRoomTakesThePadding) {
    Numbers a(100, 0, 4), b(100, 1000, 4), sums;
    // 100 elements round up to 104, which the four spare places of a and b just cover, so one
    // block in place is enough. The padding of a then holds its last element, 99.
    EXPECT_EQ((Counts{104}), Add({a.As(true, false, true), b.As(true, false, true), sums.As(false, true)}));
    ExpectSums(sums, 100, 1000);
    for (int32_t i = 100; i < 104; i++) EXPECT_EQ(99, a.Words()[i + 1]);
    m_limit = 1;
    // With m_limit at 1 the same 104 places come in two blocks, the last group of 8 apart.
    EXPECT_EQ((Counts{96, 8}), Add({a.As(true, true, true), b.As(true, false, true)}));
    ExpectSums(a, 100, 1000);
}

TEST_F(ArrayBlockerTest, WhatIsNotAsWantedGoesThroughBuffers) {
    Numbers a(100, 0, 0, false), b(100, 1000, 4), sums;
    EXPECT_EQ((Counts{104}), Add({a.As(true, false), b.As(true, false), sums.As(false, true)}));
    ExpectSums(sums, 100, 1000);
    EXPECT_EQ(-7, b.Words()[101]) << "not to be written";
    // In many blocks, with results that go back to an array at its own stride, backwards.
    constexpr int32_t kCount = 10005;
    // Each 64-bit number holds i in its low half and a mark in bit 40 of the high half. Elements
    // of 4 bytes at a stride of -8 touch the low halves, so the marks must survive the writing
    // back.
    std::vector<int64_t> wide(kCount);
    for (int32_t i = 0; i < kCount; i++) wide[kCount - 1 - i] = i | int64_t{1} << 40;
    StridedArray strided = {reinterpret_cast<uint8_t*>(&wide[kCount - 1]), kCount, -8};
    Numbers more(kCount + 50, 5, 0, false);
    const Counts counts = Add({{nullptr, &strided, 4, false, true, true, false}, more.As(true, false)});
    EXPECT_GT(counts.size(), 2u);
    for (int32_t i = 0; i < kCount; i++) ASSERT_EQ((5 + 2 * i) | int64_t{1} << 40, wide[kCount - 1 - i]) << i;
}

TEST_F(ArrayBlockerTest, OnlyTheLastGroupOfAnArrayInPlaceIsCopied) {
    Numbers a(10001, 0), b(10001, 1000);
    // Without spare room 10000 elements run in place, and the one left over goes through a buffer
    // as a group of 8.
    EXPECT_EQ((Counts{10000, 8}), Add({a.As(true, true), b.As(true, false)}));
    ExpectSums(a, 10001, 1000);
    Numbers few(3, 0), others(3, 1000);
    EXPECT_EQ((Counts{8}), Add({few.As(true, true), others.As(true, false)}));
    ExpectSums(few, 3, 1000);
    Numbers scratchToo(9000, 0), third(9000, 1000);
    // The scratch operand has to fit into the block memory, so an array that could run in place is
    // cut into more blocks.
    EXPECT_GT(Add({scratchToo.As(true, true), third.As(true, false), scratchToo.As(true, true), kScratch}).size(), 3u);
    ExpectSums(scratchToo, 9000, 1000);
}

TEST_F(ArrayBlockerTest, TheShortestInputDecides) {
    Numbers a(20, 0, 4), b(13, 1000, 4), sums(50, 0);
    // 13 elements need 16 places. Padding a in place would overwrite its elements 13 to 15, so the
    // second group of 8 is a copy.
    EXPECT_EQ((Counts{8, 8}), Add({a.As(true, false, true), b.As(true, false, true), sums.As(false, true)}));
    ExpectSums(sums, 13, 1000);
    for (int32_t i = 0; i < 20; i++) EXPECT_EQ(i, a.Words()[i + 1]) << "elements are no spare room";
    // The limit of 5 beats both inputs: one group of 8 is computed, but the output gets 5
    // elements.
    EXPECT_EQ((Counts{8}), Add({a.As(true, false), b.As(true, false), sums.As(false, true)}, 5));
    EXPECT_EQ(5, sums.Count());
    Numbers none;
    // An input without a handle has no elements. That gives no blocks and an empty output, but no
    // error.
    EXPECT_EQ((Counts{}), Add({a.As(true, false), none.As(true, false), sums.As(false, true)}));
    EXPECT_EQ(0, m_parameters.prepareError);
    EXPECT_EQ(0, sums.Count());
}

TEST_F(ArrayBlockerTest, RefusesWhatCannotBe) {
    DebugCapture capture;
    Numbers a(100, 0);
    StridedArray strided = {reinterpret_cast<uint8_t*>(a.Words() + 1), 30, 12};
    EXPECT_EQ((Counts{}), Add({a.As(true, false), {nullptr, &strided, 4, false, false, true, false}}));
    EXPECT_EQ(1, m_parameters.prepareError);
    EXPECT_TRUE(capture.Has(kDWarn, "nonsense parameter, output only but not arrayHandle"));
    EXPECT_EQ((Counts{}), Add({a.As(true, false), {nullptr, &strided, 5, false, true, false, false}}));
    EXPECT_EQ(1, m_parameters.prepareError);
    EXPECT_TRUE(capture.Has(kDWarn, "nonsense parameter, size not 1,2,4,8 or 16"));
    EXPECT_EQ((Counts{}), Add({a.As(true, false), a.As(true, false)}, 100, 1 << 20))
        << "no block has room for one iteration";
    EXPECT_EQ(1, m_parameters.prepareError);
    m_parameters.alignment = 24;
    EXPECT_EQ(0u, PrepareBlocks(&m_parameters, 100));
    EXPECT_EQ(1, m_parameters.prepareError);
    // No operands at all is no error, and prepareError goes back from 1 to 0.
    m_parameters.arrayParameters = nullptr;
    EXPECT_EQ(0u, PrepareBlocks(&m_parameters, 100));
    EXPECT_EQ(0, m_parameters.prepareError);
}

// The self-test for hosts, in all its forms: a becomes a + b, the output b + c, or a + b in the last form.
TEST(BlockerTestTest, ComputesInEveryForm) {
    for (int32_t mode = 0; mode < 5; mode++)
        for (const int32_t count : {1, 3, 100, 20001}) {
            const Numbers a(count, 0), b(mode == 3 ? 2 * count + 1 : count, 1000), c(count, 5);
            // The count takes word 0 and word 1 is a gap, so element i starts at word 2 + 2 * i,
            // which was filled with 1001 + 2 * i.
            if (mode == 3) b.Words()[0] = count;  // elements of twice the size, whose header is 8 bytes
            UHandle output = nullptr;
            // Neither 0 nor 1, so a result that is not written shows.
            uint8_t result = 7;
            ASSERT_EQ(0, BlockerTest(mode, &result, a.Handle(), b.Handle(), c.Handle(), &output, 4));
            EXPECT_EQ(1, result) << mode << ' ' << count;
            const auto sums = reinterpret_cast<const int32_t*>(*output);
            ASSERT_EQ(count, sums[0]) << mode;
            for (int32_t i = 0; i < count; i++) {
                const int32_t added = mode == 3 ? 1001 + 2 * i : 1000 + i;
                ASSERT_EQ(i + added, a.Words()[i + 1]) << mode << ' ' << i;
                ASSERT_EQ(added + (mode == 4 ? i : 5 + i), sums[i + 1]) << mode << ' ' << i;
            }
            DSDisposeHandle(output);
        }
    uint8_t result = 7;
    EXPECT_EQ(0, BlockerTest(0, nullptr, nullptr, nullptr, nullptr, nullptr, 4));
    UHandle output = nullptr;
    EXPECT_EQ(0, BlockerTest(0, &result, nullptr, nullptr, nullptr, &output, 4));
    EXPECT_EQ(0, result) << "no block";
}

}  // namespace
