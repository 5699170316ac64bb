/*
 * Runs kernels for doubles through the calls for two operands, one operand, conversion, reduction
 * and comparison, and checks both the numbers and where they are put. Array operands are slices
 * with a count and a byte step per dimension. Results go into a handle or into memory of the
 * caller. The fixture owns two handles, so the result of one call can be an operand of the next.
 */
#include "execsupp/ArrayKernelCalls.h"

#include <gtest/gtest.h>

#include <vector>

#include "mgcore/MemoryManager.h"
#include "qxrt/Arrays.h"

namespace {

// The numbers count separately for each kind of call, which is why adding, incrementing and
// summing can all be 9.
constexpr int32_t kAddDoubles = 9, kAddDoubleToEach = 19, kMaxMinDoubles = 133, kIncrementDoubles = 9,
                  kSumOfDoubles = 9, kDoublesToInt32 = 1, kCoerceDoubles = 7, kTestAndCoerceDoubles = 23;
constexpr int32_t kHeader = 8;  // of doubles with one or two dimensions

// Is passed off as a SliceRec by the cast below, so the order and size of its members must match
// that type. A dimension is a count followed by the step in bytes.
struct View {
    void* data;
    SubArrayDim dims[2];
    operator const SliceRec*() const { return reinterpret_cast<const SliceRec*>(this); }
};

View Vector(std::vector<double>& values) {
    return {values.data(), {{static_cast<int64_t>(values.size()), 8}, {}}};
}

// Takes the count from the first dimension, so it suits arrays of one dimension. The header size
// has to fit the element: 8 for doubles, 4 for int32_t and uint8_t.
template <class T = double>
std::vector<T> Elements(UHandle array, int32_t headerSize = kHeader) {
    const auto first = reinterpret_cast<const T*>(*array + headerSize);
    return {first, first + *reinterpret_cast<const int32_t*>(*array)};
}

class ArrayKernelCallsTest : public testing::Test {
protected:
    ~ArrayKernelCallsTest() override {
        DSDisposeHandle(m_array);
        DSDisposeHandle(m_second);
    }
    UHandle m_array = nullptr, m_second = nullptr;
};

TEST_F(ArrayKernelCallsTest, TheShorterVectorDecides) {
    std::vector<double> five = {1, 2, 3, 4, 5}, three = {10, 20, 30};
    ASSERT_EQ(0, ArrayBinaryKernel(1, 8, kHeader, kAddDoubles, Vector(five), Vector(three), &m_array, nullptr, 1));
    EXPECT_EQ((std::vector<double>{11, 22, 33}), Elements(m_array));
    // The array itself is the longer operand: it stays where it is and becomes shorter.
    ASSERT_EQ(0, ArrayBinaryKernel(1, 8, kHeader, kAddDoubles, Vector(three), Vector(five), &m_array, nullptr, 1));
    std::vector<double> two = {5, 6};
    const UPtr block = *m_array;
    const View own = {*m_array + kHeader, {{3, 8}, {}}};
    // The 3 at the end says that both results are handles. The maxima of {11, 22, 33} and {5, 6}
    // overwrite the operand's own block, and the minima go to m_second.
    ASSERT_EQ(0, ArrayBinaryKernel(1, 8, kHeader, kMaxMinDoubles, own, Vector(two), &m_array, &m_second, 3));
    EXPECT_EQ(block, *m_array);
    EXPECT_EQ((std::vector<double>{11, 22}), Elements(m_array));
    EXPECT_EQ((std::vector<double>{5, 6}), Elements(m_second));

    double place[5] = {};
    // With 0 as the last argument the result goes to this run: 5 is its room on entry, and its
    // length afterwards is 2. The sums are 6 and 8, and the third place stays as it was.
    KernelResultRun run = {place, 5};
    ASSERT_EQ(0, ArrayBinaryKernel(1, 8, kHeader, kAddDoubles, Vector(two), Vector(five), &run, nullptr, 0));
    EXPECT_EQ(2, run.length);
    EXPECT_EQ(8, place[1]);
    EXPECT_EQ(0, place[2]);
}

TEST_F(ArrayKernelCallsTest, OperandsWithGapsAndOtherShapesAreRefused) {
    std::vector<double> values = {1, 2, 3, 4, 5, 6};
    // `rows` is 2 by 3 and `columns` is 3 by 2, so they differ in shape though neither has gaps.
    // `huge` has no gaps either, but 2^20 * 2^12 makes 2^32 elements; it must be refused before
    // its data is read, as there are just six doubles behind it.
    const View strided = {values.data(), {{3, 16}, {}}}, rows = {values.data(), {{2, 24}, {3, 8}}},
               columns = {values.data(), {{3, 16}, {2, 8}}}, huge = {values.data(), {{1 << 20, 1 << 15}, {1 << 12, 8}}};
    double one = 1;
    EXPECT_EQ(53, ArrayBinaryKernel(1, 8, kHeader, kAddDoubles, Vector(values), strided, &m_array, nullptr, 1));
    EXPECT_EQ(53, ArrayBinaryKernel(2, 8, kHeader, kAddDoubles, rows, columns, &m_array, nullptr, 1));
    EXPECT_EQ(53, ArrayUnaryKernel(1, 8, kHeader, kIncrementDoubles, 1, strided, &m_array));
    EXPECT_EQ(53, ArrayConvertKernel(1, 8, 4, kDoublesToInt32, strided, &m_array));
    EXPECT_EQ(53, ArrayReduceKernel(1, 8, kSumOfDoubles, strided, &one));
    EXPECT_EQ(53, ArrayReduceKernel(2, 8, kSumOfDoubles, huge, &one)) << "more elements than a kernel counts";
    EXPECT_EQ(53, ArrayCompareKernel(1, 8, kHeader, 4, kCoerceDoubles, strided, &one, &one, &m_array, nullptr, 1, 1));
    EXPECT_EQ(nullptr, m_array);
    EXPECT_EQ(1, one);

    ASSERT_EQ(0, ArrayBinaryKernel(2, 8, kHeader, kAddDoubleToEach, rows, &one, &m_array, nullptr, 1));
    EXPECT_EQ(2, reinterpret_cast<int32_t*>(*m_array)[0]);
    EXPECT_EQ(3, reinterpret_cast<int32_t*>(*m_array)[1]);
    EXPECT_EQ(7, reinterpret_cast<double*>(*m_array + kHeader)[5]);
}

TEST_F(ArrayKernelCallsTest, OneOperand) {
    std::vector<double> values = {1.5, -2, 1e10}, none;
    ASSERT_EQ(0, ArrayUnaryKernel(1, 8, kHeader, kIncrementDoubles, 1, Vector(values), &m_array));
    EXPECT_EQ((std::vector<double>{2.5, -1, 1e10 + 1}), Elements(m_array));
    void* place = values.data();
    ASSERT_EQ(0, ArrayUnaryKernel(1, 8, kHeader, kIncrementDoubles, 0, Vector(values), &place));
    EXPECT_EQ(2.5, values[0]);
    ASSERT_EQ(0, ArrayConvertKernel(1, 8, 4, kDoublesToInt32, Vector(values), &m_second));
    EXPECT_EQ((std::vector<int32_t>{2, -1, INT32_MAX}), Elements<int32_t>(m_second, 4));
    double sum = 7;
    ASSERT_EQ(0, ArrayReduceKernel(1, 8, kSumOfDoubles, Vector(none), &sum));
    EXPECT_EQ(7, sum);
    // `sum` still holds 7 here, and the result does not include it: a reduction replaces the
    // value, but leaves it alone when there are no elements.
    ASSERT_EQ(0, ArrayReduceKernel(1, 8, kSumOfDoubles, Vector(values), &sum));
    EXPECT_EQ(1e10 + 2.5, sum);
    ASSERT_EQ(0, ArrayUnaryKernel(1, 8, kHeader, kIncrementDoubles, 1, Vector(none), &m_array));
    EXPECT_TRUE(Elements(m_array).empty());
}

TEST_F(ArrayKernelCallsTest, RangesInPlace) {
    std::vector<double> values = {-5, 5, 20, 10}, one = {1};
    ASSERT_EQ(0, ArrayUnaryKernel(1, 8, kHeader, kIncrementDoubles, 1, Vector(values), &m_array));
    const View own = {*m_array + kHeader, {{4, 8}, {}}};
    const double lower = 0, upper = 11;
    ASSERT_EQ(
        0, ArrayCompareKernel(1, 8, kHeader, 4, kTestAndCoerceDoubles, own, &lower, &upper, &m_array, &m_second, 1, 0));
    // The operand was {-4, 6, 21, 11}. Both limits belong to the range, so 11 is marked 1, while
    // -4 and 21 are moved to the nearer limit and marked 0.
    EXPECT_EQ((std::vector<double>{0, 6, 11, 11}), Elements(m_array));
    EXPECT_EQ((std::vector<uint8_t>{0, 1, 0, 1}), Elements<uint8_t>(m_second, 4));
}

}  // namespace
