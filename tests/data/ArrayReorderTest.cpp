/*
 * Checks the operations that rearrange elements: transposing, rotating, reversing and reshaping.
 * Most tests build the expected order with a plain loop or the standard library and compare it
 * with the result, over many sizes of elements and arrays. Counted supplies data in which
 * misplaced bytes show. The variants for views get a SliceRec, a start address with a count and a
 * byte stride per dimension, and have to leave what lies between its elements alone. Reshaping
 * also has to fill new elements with defaults and to replace what the target held.
 */
#include <complex>
#include <numeric>

#include "Arrays.h"
#include "DebugCapture.h"
#include "data/StartWaveforms.h"
#include "tdcore/TDArray.h"
#include "tdcore/TDMeasureData.h"
#include "tdcore/Values.h"

namespace {

// Byte b of element i is i * 31 + (i >> 8) * 7 + b * 113, cut to 8 bits, so element 0 of four
// bytes is 0, 113, 226, 83. The middle term keeps the pattern from repeating after 256 elements:
// element 256 starts with 7 and not with 0.
template <class T>
std::vector<T> Counted(size_t count) {
    std::vector<T> all(count);
    for (size_t i = 0; i < count; i++) {  // every byte differs from its neighbours
        for (size_t b = 0; b < sizeof(T); b++)
            reinterpret_cast<uint8_t*>(&all[i])[b] = static_cast<uint8_t>(i * 31 + (i >> 8) * 7 + b * 113);
    }
    return all;
}

// An element of any size, also of sizes that no integer has. The comparison lets vectors of them
// be compared.
template <size_t size>
struct Bytes {
    uint8_t bytes[size];
    bool operator==(const Bytes&) const = default;
};

// Element r * columns + c has to move to c * rows + r: in 2 x 3 the second element, index 1, goes
// to index 2. The array is built by hand, with two sizes in the first 8 bytes and the elements
// behind them. The handle must stay the same, as the caller's variable is not the only place that
// may hold it.
template <class T>
void ExpectTransposed(int32_t rows, int32_t columns) {
    const std::vector<T> all = Counted<T>(size_t(rows) * columns);
    std::vector<T> expected(all.size());
    for (int32_t r = 0; r < rows; r++)
        for (int32_t c = 0; c < columns; c++) expected[size_t(c) * rows + r] = all[size_t(r) * columns + c];
    AutoDSHandle<> array(DSNewHandle(8 + all.size() * sizeof(T)));
    ArraySizes(array.Get())[0] = rows;
    ArraySizes(array.Get())[1] = columns;
    std::memcpy(*array + 8, all.data(), all.size() * sizeof(T));
    const UHandle before = array.Get();
    EXPECT_EQ(0, TransposeArray(array.Var(), sizeof(T)));
    EXPECT_EQ(before, array.Get());
    EXPECT_EQ(columns, ArraySizes(array.Get())[0]);
    EXPECT_EQ(rows, ArraySizes(array.Get())[1]);
    EXPECT_EQ(0, std::memcmp(*array + 8, expected.data(), all.size() * sizeof(T)))
        << rows << " x " << columns << " of " << sizeof(T);
}

TEST(ArrayTransposeTest, RowsBecomeColumns) {
    // Single rows and columns, squares and oblong arrays, from a few elements to more than a
    // hundred thousand.
    const struct {
        int32_t rows, columns;
    } cases[] = {{2, 3},   {1, 5},   {5, 1},   {3, 3},     {8, 8},    {16, 16},
                 {17, 17}, {16, 40}, {45, 19}, {300, 300}, {257, 530}};
    for (const auto& c : cases) {
        ExpectTransposed<uint8_t>(c.rows, c.columns);
        ExpectTransposed<uint16_t>(c.rows, c.columns);
        ExpectTransposed<uint32_t>(c.rows, c.columns);
        ExpectTransposed<uint64_t>(c.rows, c.columns);
        ExpectTransposed<Bytes<16>>(c.rows, c.columns);
        ExpectTransposed<Bytes<10>>(c.rows, c.columns);
    }
    UHandle none = nullptr;
    EXPECT_EQ(0, TransposeArray(&none, 8));
    // Without elements there is nothing to move, but the sizes still change places.
    PlainArray<int32_t> empty({0, 7}, {});
    EXPECT_EQ(0, TransposeArray(empty.Var(), 4));
    EXPECT_EQ((std::vector<int32_t>{7, 0}), empty.Sizes());
}

TEST(ArrayTransposeTest, ComplexNumbersBecomeConjugates) {
    using Complex = std::complex<double>;
    for (const std::vector<int32_t>& sizes : {std::vector<int32_t>{1, 4}, {4, 1}, {2, 2}, {1, 1}}) {
        std::vector<Complex> all;
        // No imaginary part is 0, so a missing change of sign shows in every element.
        for (int i = 0; i < sizes[0] * sizes[1]; i++) all.emplace_back(i, i + 1);
        PlainArray<Complex> matrix(sizes, all);
        EXPECT_EQ(0, TransposeConjugate(matrix.Var()));
        // A single row or column keeps its order in memory when transposed. Of these sizes just 2
        // x 2 has two elements to exchange.
        if (sizes[0] == 2) std::swap(all[1], all[2]);
        for (Complex& one : all) one = std::conj(one);
        EXPECT_EQ(all, matrix.Elements());
        EXPECT_EQ((std::vector<int32_t>{sizes[1], sizes[0]}), matrix.Sizes());
    }
}

TEST(ArrayRotateTest, GoesAroundTheEnd) {
    // A positive shift moves elements towards the end: by 2, element 0 goes to index 2. Shifts
    // beyond the length wrap, so 7 acts like 2 and -11 like -1.
    const struct {
        int32_t shift;
        std::vector<int32_t> expected;
    } cases[] = {{2, {3, 4, 0, 1, 2}}, {-2, {2, 3, 4, 0, 1}}, {7, {3, 4, 0, 1, 2}},
                 {5, {0, 1, 2, 3, 4}}, {0, {0, 1, 2, 3, 4}},  {-11, {1, 2, 3, 4, 0}}};
    for (const auto& c : cases) {
        std::vector<int32_t> run{0, 1, 2, 3, 4};
        RotateArray(c.shift, 5, run.data(), 4);
        EXPECT_EQ(c.expected, run);
    }
}

// Runs of every size that the two ways to rotate see, and the same spread out in a view.
template <class T>
void ExpectRotated(int32_t count, int32_t shift) {
    const std::vector<T> all = Counted<T>(count);
    // In spread every third place holds an element and the two after it stay zero.
    std::vector<T> expected(count), run = all, spread(3 * size_t(count));
    for (int32_t i = 0; i < count; i++) {
        // The sum is taken in 64 bits, as i + INT32_MAX would overflow. The remainder keeps the
        // sign of the sum, so a negative one gets count added: with count 2 and shift -1, element
        // 0 goes from -1 to 1.
        const int32_t to = static_cast<int32_t>((int64_t{i} + shift) % count);
        expected[to < 0 ? to + count : to] = all[i];
        spread[3 * i] = all[i];
    }
    RotateArray(shift, count, run.data(), sizeof(T));
    EXPECT_TRUE(expected == run) << count << " of " << sizeof(T) << " by " << shift;
    const SliceRec view{reinterpret_cast<uint8_t*>(spread.data()), {{count, 3 * sizeof(T)}}};
    RotateSubArray(shift, &view, sizeof(T));
    for (int32_t i = 0; i < count; i++) run[i] = spread[3 * i];
    EXPECT_TRUE(expected == run) << count << " of " << sizeof(T) << " by " << shift << " in a view";
    // The gaps of the view must still be zero; index 1 and the last index both lie in one.
    EXPECT_TRUE(spread[1] == T{} && spread.back() == T{});
}

TEST(ArrayRotateTest, LongRunsOfAnyElements) {
    // The shifts reach past the shorter runs in both directions, and the extreme ones cannot
    // simply be negated or added to an index.
    for (const int32_t count : {2, 999, 2000, 10007}) {
        for (const int32_t shift : {1, -1, 700, -700, 1000, 4999, INT32_MIN, INT32_MAX}) {
            ExpectRotated<uint8_t>(count, shift);
            ExpectRotated<uint64_t>(count, shift);
            ExpectRotated<Bytes<24>>(count, shift);
        }
    }
}

TEST(ArrayReverseTest, AnyElements) {
    // The argument serves to pass the type; its value is not used.
    const auto check = [](auto element) {
        using T = decltype(element);
        for (const int32_t count : {0, 1, 2, 7, 8, 9, 15, 16, 17, 33, 100}) {
            // expected is built from run, so run has to be declared first and reversed afterwards.
            std::vector<T> run = Counted<T>(count), expected(run.rbegin(), run.rend());
            ReverseArray(count, run.data(), sizeof(T));
            EXPECT_TRUE(expected == run) << count << " of " << sizeof(T);
        }
    };
    check(uint8_t{});
    check(uint16_t{});
    check(uint32_t{});
    check(uint64_t{});
    check(Bytes<3>{});
    check(Bytes<100>{});
}

TEST(ArrayReverseTest, ReportsBadSizes) {
    const DebugCapture capture;
    int32_t run[] = {1, 2, 3};
    const SliceRec view{reinterpret_cast<uint8_t*>(run), {{3, 4}}};
    // A size of 0 or less is reported and the call returns without touching the elements.
    RotateArray(1, 3, run, 0);
    RotateSubArray(1, &view, -4);
    ReverseArray(3, run, -1);
    EXPECT_TRUE(capture.Has(kDWarnInternal, "RotateArray: esz=0?"));
    EXPECT_TRUE(capture.Has(kDWarnInternal, "RotateSubArray: esz=-4?"));
    EXPECT_TRUE(capture.Has(kDWarnInternal, "ReverseArray: esz=-1?"));
    EXPECT_EQ(1, run[0]);
}

TEST(ArrayReshapeTest, KeepsTheOrder) {
    DSTM types;
    const uint32_t number = AddType(types, GetInt32TDR());
    const struct {
        std::vector<int32_t> from, to, expected;
    } cases[] = {{{4}, {2, 3}, {1, 2, 3, 4, 0, 0}},
                 {{2, 3}, {4}, {1, 2, 3, 4}},
                 {{2, 2}, {2, 2}, {1, 2, 3, 4}},
                 {{0}, {2}, {0, 0}}};
    for (const auto& c : cases) {
        std::vector<int32_t> all(std::accumulate(c.from.begin(), c.from.end(), 1, std::multiplies<>()));
        std::iota(all.begin(), all.end(), 1);
        PlainArray<int32_t> from(c.from, all), to(static_cast<int32_t>(c.to.size()));
        const auto fromDims = static_cast<int32_t>(c.from.size()), toDims = static_cast<int32_t>(c.to.size());
        // A copy, because ReshapeArray may write to the sizes, as the next test shows for a
        // negative one.
        std::vector<int32_t> sizes = c.to;
        // The first round creates the result from nothing, the second reuses the array of the
        // first. Elements beyond the source must be 0 both times, and not the 99 written in
        // between.
        for (int i = 0; i < 2; i++) {
            EXPECT_EQ(0, ReshapeArray(&types, number, from.Var(), to.Var(), fromDims, toDims, sizes.data()));
            EXPECT_EQ(c.expected, to.Elements());
            EXPECT_EQ(c.to, to.Sizes());
            std::fill_n(to.Elts(), to.Elements().size(), 99);  // the second time there is something to overwrite
        }
    }
}

TEST(ArrayReshapeTest, ResultsWithoutElements) {
    DSTM types;
    const uint32_t number = AddType(types, GetInt32TDR());
    PlainArray<int32_t> from({6}, {1, 2, 3, 4, 5, 6}), to({1, 1}, {7});
    // A negative size counts as 0 and is corrected in the caller's array.
    int32_t sizes[] = {2, -1};
    EXPECT_EQ(0, ReshapeArray(&types, number, from.Var(), to.Var(), 1, 2, sizes));
    EXPECT_EQ(0, sizes[1]);
    EXPECT_EQ(nullptr, to.Get());
    const SliceRec view{*from.Get() + 4, {{6, 4}}};
    EXPECT_EQ(0, ReshapeSubArray(&types, number, &view, to.Var(), 1, 2, sizes));
    // From a view, sizes of 2 and 0 give an array that has a header but no elements, where
    // ReshapeArray gave no handle. With both sizes 0 there is no handle here either.
    EXPECT_EQ((std::vector<int32_t>{2, 0}), to.Sizes());
    sizes[0] = 0;
    EXPECT_EQ(0, ReshapeSubArray(&types, number, &view, to.Var(), 1, 2, sizes));
    EXPECT_EQ(nullptr, to.Get());
    sizes[0] = sizes[1] = INT32_MAX;
    // The product of the sizes is far too large, which is reported as 2.
    EXPECT_EQ(2, ReshapeArray(&types, number, from.Var(), to.Var(), 1, 2, sizes));
    const DebugCapture capture;
    // A missing result variable is an error of its own, 1, with a message.
    EXPECT_EQ(1, ReshapeSubArray(&types, number, &view, nullptr, 1, 2, sizes));
    EXPECT_EQ(0u, capture.Messages().at(0).text.find("ReshapeSubArray: sp="));
}

TEST(ArrayReshapeTest, CopiesAndReleasesWhatElementsOwn) {
    DSTM types;
    const uint32_t text = AddType(types, GetStringTDR());
    const HandleWatch watch;
    TextArray from({4}, {"a", "b", "c", "d"}), to({3, 2}, {"1", "2", "3", "4", "5", "6"});
    int32_t sizes[] = {1, 5};
    // Five places for four strings: the fifth becomes empty, and the sixth string of the old
    // target is gone. The source keeps its strings, so the target has copies.
    EXPECT_EQ(0, ReshapeArray(&types, text, from.Var(), to.Var(), 1, 2, sizes));
    EXPECT_EQ((std::vector<std::string>{"a", "b", "c", "d", ""}), to.Texts());
    EXPECT_EQ((std::vector<std::string>{"a", "b", "c", "d"}), from.Texts());

    // Every second one, from the end.
    const SliceRec view{reinterpret_cast<uint8_t*>(from.Elts() + 3), {{2, -16}}};
    sizes[1] = 3;
    EXPECT_EQ(0, ReshapeSubArray(&types, text, &view, to.Var(), 1, 2, sizes));
    EXPECT_EQ((std::vector<std::string>{"d", "b", ""}), to.Texts());

    // In place: both kinds of arrays have their strings at the same distance.
    sizes[0] = 3;
    sizes[1] = 1;
    EXPECT_EQ(0, ReshapeArray(&types, text, from.Var(), from.Var(), 1, 2, sizes));
    // The second size now stands where the array of one dimension had a gap before its elements.
    EXPECT_EQ(1, ArraySizes(*from.Var())[1]);
    EXPECT_EQ((std::vector<std::string>{"a", "b", "c"}), from.Texts());
    sizes[0] = 0;
    // The array has two dimensions since the last call, so the source count is 2 now.
    EXPECT_EQ(0, ReshapeArray(&types, text, from.Var(), from.Var(), 2, 2, sizes));
    EXPECT_EQ(nullptr, *from.Var());
}

// Programs divide by the interval of a waveform.
TEST(ArrayReshapeTest, NewWaveformsHaveAnInterval) {
    const StartTypes startTypes;
    const StartWaveforms start;
    DSTM types;
    const TDImpPtr waveform = MakeMeasureDataTD(kMDTFloat64Waveform).Canonical();
    const uint32_t index = AddType(types, waveform);
    Value from(MakeArrayTD(1, waveform)), to(from.Type());
    // The first round creates the array, the second makes it longer. The source is not filled, and
    // each waveform in the result must have a dt of 1, not 0.
    for (int32_t size : {2, 3}) {
        auto* const array = static_cast<UHandle*>(to.Data());
        EXPECT_EQ(0, ReshapeArray(&types, index, static_cast<UHandle*>(from.Data()), array, 1, 1, &size));
        for (int32_t i = 0; i < size; i++)
            EXPECT_EQ(1, reinterpret_cast<const WaveformRec*>(ArrayElts(to.Type(), *array))[i].dt);
    }
}

TEST(ArrayReshapeTest, ViewsOfSeveralDimensions) {
    DSTM types;
    const uint32_t number = AddType(types, GetInt32TDR());
    int32_t all[24];
    std::iota(all, all + 24, 0);
    // A SliceRec with three dimensions. The strides are those of the whole array: 3 * 4 * 4 = 48
    // bytes per plane, 16 per row and 4 per element.
    struct {
        uint8_t* data;
        SubArrayDim dims[3];
    } view{reinterpret_cast<uint8_t*>(all + 1), {{2, 48}, {2, 16}, {2, 4}}};  // of 2 x 3 x 4
    PlainArray<int32_t> to;
    int32_t size = 7;
    // From index 1 the view sees 1, 2, 5, 6 in the first plane and 13, 14, 17, 18 in the second. A
    // size of 7 cuts off the 18.
    EXPECT_EQ(0, ReshapeSubArray(&types, number, reinterpret_cast<const SliceRec*>(&view), to.Var(), 3, 1, &size));
    EXPECT_EQ((std::vector<int32_t>{1, 2, 5, 6, 13, 14, 17}), to.Elements());
}

}  // namespace
