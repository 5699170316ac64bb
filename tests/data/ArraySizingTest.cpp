/*
 * Checks how the resize and fill routines for array handles compute block sizes, what they keep,
 * what they clear and which error they return. The tests call a routine on a handle variable and
 * then look at the block: its size, the dimension sizes at its start and the elements behind them.
 * Some routines leave writing the dimension sizes to the caller, so several tests store a size by
 * hand before they read elements back. Where elements own handles, a HandleWatch declared ahead of
 * the arrays outlives them and compares handles made with handles freed.
 */
#include <numeric>

#include "Arrays.h"
#include "tdcore/TDDataType.h"
#include "tdcore/TDSubString.h"

namespace {

std::vector<uint8_t> Bytes(UHandle h, size_t from) {
    return {*h + from, *h + DSGetHandleSize(h)};
}

TEST(ArraySizingTest, NumbersStartWhereTheirTypeLies) {
    // A dimension takes 4 bytes, and their sum is rounded up to where the type may lie: one
    // dimension of kTCFloat64 gives 4, padded to 8, plus 3 * 8; three of kTCUnitFloat64 give 12,
    // padded to 16.
    const struct {
        int32_t code, nDims;
        int64_t expected;  // bytes of a block with 3 elements; below 0 an error
    } cases[] = {{kTCFloat64, 1, 8 + 24},
                 {kTCInt16, 1, 4 + 6},
                 {kTCEnumUInt8, 1, 4 + 3},
                 {kTCFloatExt, 1, 4 + 30},
                 {kTCComplex64, 1, 4 + 24},
                 {kTCComplex128, 1, 8 + 48},
                 {kTCComplexExt, 3, 12 + 60},
                 {kTCUnitFloat64, 3, 16 + 24},
                 {0x400A, 1, 8 + 24},
                 {0, 1, -1},
                 {16, 1, -1},
                 {31, 1, -1},
                 {15, 1, -1},
                 {kTCInt32, 0, -1}};
    for (const auto& c : cases) {
        UHandle array = nullptr;
        const MgErr err = NumericArrayResize(c.code, c.nDims, &array, 3);
        EXPECT_EQ(c.expected, err ? -err : DSGetHandleSize(array)) << c.code;
        DSDisposeHandle(array);
    }
}

TEST(ArraySizingTest, NewNumbersAreZero) {
    PlainArray<int32_t> array({2, 2}, {1, 2, 3, 4});
    EXPECT_EQ(0, NumericArrayResize(kTCInt32, 2, array.Var(), 6));
    // The resize makes room but leaves the sizes alone; without this line Elements() would count 2
    // * 2 and miss the new numbers.
    ArraySizes(array.Get())[0] = 3;
    EXPECT_EQ((std::vector<int32_t>{1, 2, 3, 4, 0, 0}), array.Elements());
    // SIZE_MAX / 2 elements of 4 bytes overflow size_t, while 2^60 of them come to 2^62 bytes,
    // which can be computed but not allocated. Both give error 2 and leave the block as it was.
    EXPECT_EQ(2, NumericArrayResize(kTCInt32, 2, array.Var(), SIZE_MAX / 2));
    EXPECT_EQ(2, NumericArrayResizeNoInit(kTCInt32, 2, array.Var(), size_t{1} << 60));
    EXPECT_EQ((std::vector<int32_t>{1, 2, 3, 4, 0, 0}), array.Elements());
    EXPECT_EQ(0, NumericArrayResizeNoInit(kTCInt32, 2, array.Var(), 1));
    EXPECT_EQ(12, DSGetHandleSize(array.Get()));

    PlainArray<int32_t> fresh({-1}, {5});  // a new block holds anything
    // The size field says -1, so what counts as new has to come from the size of the block: the 5
    // stays and the two numbers behind it become 0.
    EXPECT_EQ(0, NumericArrayResize(kTCInt32, 1, fresh.Var(), 3));
    ArraySizes(fresh.Get())[0] = 3;
    EXPECT_EQ((std::vector<int32_t>{5, 0, 0}), fresh.Elements());
}

TEST(ArraySizingTest, AlignsTheFirstNumber) {
    // The alignment is that of the first number, not of the block: with a header of 8 and a
    // multiple of 32 the block itself starts 8 bytes before such a multiple. An alignment of 24 is
    // rounded up to 32, and 0 gives way to the element size. The header of a complex element
    // follows its halves: 8 bytes are two of 4, so it is 4.
    const struct {
        uint32_t alignment, size;
        int32_t complex;
        int header;  // 0: an error
        uint32_t multiple;
    } cases[] = {{24, 8, 0, 8, 32},   {64, 2, 0, 4, 64}, {0, 4, 0, 4, 4},  {9, 16, 1, 8, 16},
                 {128, 8, 1, 4, 128}, {8, 3, 0, 0, 0},   {8, 16, 0, 0, 0}, {8, 4, 1, 0, 0}};
    for (const auto& c : cases) {
        UHandle array = nullptr;
        EXPECT_EQ(c.header ? 0 : 1, AllocateUninitializedNumberic1DArray(&array, 100, c.alignment, c.size, c.complex));
        if (!array) continue;
        EXPECT_EQ(0u, reinterpret_cast<uintptr_t>(*array + c.header) % c.multiple);
        EXPECT_EQ(c.header + 100 * c.size, DSGetHandleSize(array));
        EXPECT_EQ(0, AllocateUninitializedNumberic1DArray(&array, 5000, c.alignment, c.size, c.complex));
        EXPECT_EQ(0u, reinterpret_cast<uintptr_t>(*array + c.header) % c.multiple);
        EXPECT_EQ(5000, *ArraySizes(array));
        DSDisposeHandle(array);
    }
}

TEST(ArraySizingTest, VectorsGrowInSteps) {
    PlainArray<uint8_t> array;
    // &like has the form of an array handle, a pointer to a pointer to a 32-bit size, so setting
    // count is enough to ask for another length.
    int32_t count = 1, *like = &count;
    const auto resize = [&](int32_t to) {
        count = to;
        EXPECT_EQ(0, FlatVectorResize(1, 4, array.Var(), &like));
        return DSGetHandleSize(array.Get());
    };
    EXPECT_EQ(4 + 32, resize(1));
    array.Elts()[0] = 7;
    std::memset(array.Elts() + 1, 9, 31);  // what lies behind the elements means nothing
    EXPECT_EQ(4 + 64, resize(33));
    // The 9s left behind the first element had to be cleared too, since they lie within the longer
    // vector.
    std::vector<uint8_t> expected(64);
    expected[0] = 7;
    EXPECT_EQ(expected, Bytes(array.Get(), 4));
    const uint8_t* data = *array.Get();
    EXPECT_EQ(4 + 64, resize(40));
    EXPECT_EQ(data, *array.Get());
    std::memset(array.Elts(), 1, 40);
    EXPECT_EQ(4 + 32, resize(2));
    expected.assign(32, 0);
    expected[0] = expected[1] = 1;
    EXPECT_EQ(expected, Bytes(array.Get(), 4));
    count = -1;
    EXPECT_EQ(1, FlatVectorResize(1, 4, array.Var(), &like));
    EXPECT_EQ(2, *ArraySizes(array.Get()));

    int32_t three = 3, seven = 7, *a = &three, *b = &seven;
    // The smaller count wins, 3 against 7. A missing model means 0 here, so the next call leaves a
    // null handle.
    EXPECT_EQ(0, FlatVectorResize2(1, 4, array.Var(), &b, &a));
    EXPECT_EQ(3, *ArraySizes(array.Get()));
    EXPECT_EQ(0, FlatVectorResize2(1, 4, array.Var(), &a, nullptr));
    EXPECT_EQ(nullptr, array.Get());
    EXPECT_EQ(0, FlatVectorResize(1, 4, array.Var(), nullptr));
    EXPECT_EQ(nullptr, array.Get());

    // Room grows by 32 elements up to 8 bytes each, by 8 from 9 to 4096 bytes, and not in steps
    // above: five elements of 4096 bytes get room for 8, five of 4097 for exactly 5.
    const struct {
        int32_t elementSize;
        int64_t room;  // for 5 elements
    } rooms[] = {{8, 32}, {9, 8}, {128, 8}, {129, 8}, {4096, 8}, {4097, 5}};
    for (const auto& r : rooms) {
        UHandle wide = nullptr;
        count = 5;
        EXPECT_EQ(0, FlatVectorResize(r.elementSize, 8, &wide, &like));
        EXPECT_EQ(8 + r.room * r.elementSize, DSGetHandleSize(wide)) << r.elementSize;
        DSDisposeHandle(wide);
    }
}

TEST(ArraySizingTest, ArraysWithoutElementsKeepTheirSizes) {
    PlainArray<int32_t> array(2), like({0, 5}, {}), none({0, 0}, {}), full({2, 3}, {1, 2, 3, 4, 5, 6});
    // A block remains as long as one dimension is above 0: {0, 5} keeps its sizes without
    // elements, {0, 0} ends as a null handle.
    EXPECT_EQ(0, FlatArrayResize(4, 8, 2, array.Var(), none.Like()));
    EXPECT_EQ(nullptr, array.Get());
    EXPECT_EQ(0, FlatArrayResize(4, 8, 2, array.Var(), like.Like()));
    EXPECT_EQ((std::vector<int32_t>{0, 5}), array.Sizes());
    EXPECT_EQ(0, FlatArrayResize(4, 8, 2, full.Var(), like.Like()));
    EXPECT_EQ((std::vector<int32_t>{0, 5}), full.Sizes());
    // A missing model sets no limit here, unlike in FlatVectorResize2. The temporary array lives
    // until the end of the statement, so what Like() returns stays valid during the call.
    EXPECT_EQ(0, FlatArrayResize2(4, 8, 2, full.Var(), nullptr, PlainArray<int32_t>({3, 1}, {0, 0, 0}).Like()));
    EXPECT_EQ((std::vector<int32_t>{3, 1}), full.Sizes());
    // The minimum is taken for each dimension, min(2, 4) and min(7, 2), which gives a shape that
    // neither model has.
    EXPECT_EQ(0, FlatArrayResize2(4, 8, 2, full.Var(), PlainArray<int32_t>({2, 7}, {}).Like(),
                                  PlainArray<int32_t>({4, 2}, {}).Like()));
    EXPECT_EQ((std::vector<int32_t>{2, 2}), full.Sizes());
    EXPECT_EQ(0, FlatArrayResize(4, 8, 2, full.Var(), none.Like()));
    EXPECT_EQ(nullptr, full.Get());
    EXPECT_EQ(2, FlatArrayResize(4, 8, 2, full.Var(), PlainArray<int32_t>({INT32_MAX, INT32_MAX}, {}).Like()));
    EXPECT_EQ(1, FlatArrayResize(4, 8, 2, full.Var(), PlainArray<int32_t>({-1, 0}, {}).Like()));
}

TEST(ArraySizingTest, HandlesWithoutACount) {
    UHandle h = nullptr;
    // The last argument decides what a count of 0 leaves: 0 a null handle, 1 a block with just the
    // header.
    EXPECT_EQ(0, FlatHandleResize(4, 4, &h, 0, 0));
    EXPECT_EQ(nullptr, h);
    EXPECT_EQ(0, FlatHandleResize(4, 4, &h, 0, 1));
    EXPECT_EQ(4, DSGetHandleSize(h));
    EXPECT_EQ(0, FlatHandleResize(4, 4, &h, 3, 0));
    EXPECT_EQ(4 + 32 * 4, DSGetHandleSize(h));
    EXPECT_EQ(0, *ArraySizes(h));
    *ArraySizes(h) = 3;
    std::fill_n(ArraySizes(h) + 1, 32, 5);
    EXPECT_EQ(0, FlatHandleResize(4, 4, &h, 2, 0));  // what goes becomes 0 in a block that stays
    EXPECT_EQ(5, ArraySizes(h)[2]);
    // Index 0 is the header, so the two numbers kept lie at 1 and 2, and the 30 behind them must
    // add up to 0.
    EXPECT_EQ(0, std::accumulate(ArraySizes(h) + 3, ArraySizes(h) + 33, 0));
    EXPECT_EQ(0, FlatHandleResize(4, 0, &h, 3, 0));
    EXPECT_EQ(12, DSGetHandleSize(h));
    EXPECT_EQ(0, FlatHandleResize(4, 0, &h, 0, 0));
    EXPECT_EQ(nullptr, h);

    LStrHandle text = nullptr;
    EXPECT_EQ(0, FlatStringResize(&text, 3));
    EXPECT_EQ(std::string(3, '\0'), StrOf(text));
    EXPECT_EQ(0, FlatStringResize(&text, 0));
    EXPECT_EQ(nullptr, text);
}

TEST(ArraySizingTest, TypedElementsComeAndGo) {
    DSTM types;
    const uint32_t text = AddType(types, GetStringTDR());
    const HandleWatch watch;
    TextArray array({2, 2}, {"a", "b", "c", "d"});
    PlainArray<int32_t> wider({1, 3}, {}), empty({0, 2}, {});
    // Elements keep their place in the block, not their row and column: going from 2 by 2 to 1 by
    // 3 keeps the first three and releases "d".
    EXPECT_EQ(0, ArrayResizeDSTM(&types, text, 2, array.Var(), wider.Like()));
    EXPECT_EQ((std::vector<std::string>{"a", "b", "c"}), array.Texts());
    EXPECT_EQ(0, ArrayResizeTD(&GetStringTDR(), 2, array.Var(), empty.Like()));
    EXPECT_EQ(2, ArraySizes(*array.Var())[1]);

    TextArray vector({2}, {"a", "b"});
    int32_t count = 1, *like = &count;
    EXPECT_EQ(0, VectorResizeRT(&types, text, vector.Var(), &like));
    EXPECT_EQ((std::vector<std::string>{"a"}), vector.Texts());
    EXPECT_EQ(0, SetArraySizeDSTM(&types, text, 1, vector.Var(), 3, 0));
    EXPECT_EQ(1, SetArraySizeDSTM(&types, 77, 1, vector.Var(), 3, 0));
    *ArraySizes(*vector.Var()) = 3;
    EXPECT_EQ((std::vector<std::string>{"a", "", ""}), vector.Texts());
}

TEST(ArraySizingTest, EveryNewElementHasItsDefault) {
    DSTM types;
    // The type has a fixed length of 4, so a new element has to be a string of four zero
    // characters and can't stay a null handle.
    const TDImpPtr four = MakeStringTD(nullptr, INT32_MIN | 4).Canonical();
    const uint32_t fixed = AddType(types, four), path = AddType(types, GetPathTDR());
    const HandleWatch watch;
    UHandle array = nullptr;
    EXPECT_EQ(0, SetArraySzAndInflateNewEltDSTM(&types, fixed, 1, &array, 2));
    *ArraySizes(array) = 2;
    auto* texts = reinterpret_cast<LStrHandle*>(*array + 8);
    EXPECT_EQ(std::string(4, '\0'), StrOf(texts[1]));
    // Shrinking to 0 has to release the strings, because the next line frees just the block that
    // held them.
    EXPECT_EQ(0, SetArraySzAndInflateNewEltDSTM(&types, fixed, 1, &array, 0));
    DSDisposeHandleVar(&array);

    EXPECT_EQ(0, SetArraySzAndInflateNewEltDSTM(&types, path, 1, &array, 2));
    *ArraySizes(array) = 2;
    EXPECT_EQ(0, SetArraySzAndInflateNewEltDSTM(&types, path, 1, &array, 0));
    DSDisposeHandleVar(&array);
}

TEST(ArraySizingTest, FillsWithElementsOfAnySize) {
    for (const int32_t size : {1, 2, 3, 8, 10, 24, 96, 191, 192, 193, 2047, 5000}) {
        for (const int32_t count : {1, 2, 7, 100, 999}) {
            // The extra byte at the end must stay 0, which shows a write past the last element.
            std::vector<uint8_t> element(size), filled(size * count + 1), expected;
            for (int32_t i = 0; i < size; i++) element[i] = static_cast<uint8_t>(i * 7 + 1);
            for (int32_t i = 0; i < count; i++) expected.insert(expected.end(), element.begin(), element.end());
            expected.push_back(0);
            FillArrayElts(element.data(), size, filled.data(), count);
            EXPECT_TRUE(expected == filled) << count << " of " << size;
        }
    }
}

TEST(ArraySizingTest, InitArrayCopiesOneValue) {
    DSTM types;
    const uint32_t small = AddType(types, GetInt16TDR()), wide = AddType(types, GetComplex128TDR());
    const uint32_t text = AddType(types, GetStringTDR()), view = AddType(types, GetSubStringTDR());
    const HandleWatch watch;
    PlainArray<int16_t> numbers(2);
    const int16_t five = 5;
    int32_t sizes[] = {2, 3};
    EXPECT_EQ(0, InitArray(&types, small, &five, numbers.Var(), 2, sizes));
    EXPECT_EQ(std::vector<int16_t>(6, 5), numbers.Elements());
    sizes[0] = 3;
    // A negative size counts as 0 and is corrected in the caller's own array.
    sizes[1] = -4;
    EXPECT_EQ(0, InitArray(&types, small, &five, numbers.Var(), 2, sizes));
    EXPECT_EQ(0, sizes[1]);
    EXPECT_EQ((std::vector<int32_t>{3, 0}), numbers.Sizes());
    sizes[0] = 0;
    EXPECT_EQ(0, InitArray(&types, small, &five, numbers.Var(), 2, sizes));
    EXPECT_EQ(nullptr, numbers.Get());
    sizes[0] = sizes[1] = INT32_MAX;
    EXPECT_EQ(2, InitArray(&types, small, &five, numbers.Var(), 2, sizes));

    struct Complex {
        double re, im;
        bool operator==(const Complex&) const = default;
    };
    PlainArray<Complex> many;
    const Complex value{1, 2};
    int32_t count = 5001;  // more than is copied at a time
    EXPECT_EQ(0, InitArray(&types, wide, &value, many.Var(), 1, &count));
    EXPECT_EQ(std::vector<Complex>(5001, value), many.Elements());
    count = 5002;
    // Without a value the array is just resized: index 5000, the last one filled before, still
    // holds its value. A dimension count of -1 works like 1 here.
    EXPECT_EQ(0, InitArray(&types, wide, nullptr, many.Var(), -1, &count));
    EXPECT_EQ(5002, *ArraySizes(many.Get()));
    EXPECT_EQ(value, many.Elts()[5000]);

    TextArray texts({3});
    const LongText word("abc");
    const LStrHandle source = word.Get();
    count = 3;
    EXPECT_EQ(0, InitArray(&types, text, &source, texts.Var(), 1, &count));
    EXPECT_EQ(std::vector<std::string>(3, "abc"), texts.Texts());
    // Points into the characters of word, yet the elements made from it are strings of their own,
    // and the three from before have to be released.
    const SubStringRec part{(*source)->str + 1, 2, 1};
    count = 2;
    EXPECT_EQ(0, InitArray(&types, view, &part, texts.Var(), 1, &count));
    EXPECT_EQ(std::vector<std::string>(2, "bc"), texts.Texts());
}

}  // namespace
