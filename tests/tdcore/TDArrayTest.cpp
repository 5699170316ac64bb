/*
 * Tests array types from construction through comparison, default values, flattening, copying,
 * conversion and sub-array views. ArrayOf builds a type, ArrayValue or Load fills a Value of it,
 * and Saved or Elements reads the result back to compare with literal bytes or vectors. In memory
 * an array is a handle to its int32 sizes, one per dimension, with the elements at ArrayElts
 * behind them; an empty array may be a null handle. The flattened literals hold big-endian sizes
 * followed by the elements, row by row. The last tests cover the helpers that size handles, look
 * up scalar types and pack Booleans.
 */
#include "tdcore/TDArray.h"

#include "DebugCapture.h"
#include "Texts.h"
#include "Values.h"
#include "tdcore/TD80ReadWrite.h"
#include "tdcore/TDDataType.h"
#include "tdcore/TDFixedPoint.h"
#include "tdcore/TDOther.h"

using namespace std::string_literals;

namespace {

// A dimension of -1 is variable, a plain count such as 3 is an upper bound, and Fixed(3) means
// exactly three. The sizes are set before Canonical(), whose result is the type that the tests
// use.
TDImpPtr ArrayOf(const TDImpPtr& element, const std::vector<int32_t>& dims) {
    const TDImpPtr type = MakeArrayTDWithDims(static_cast<uint32_t>(dims.size()), element);
    for (uint32_t i = 0; i < dims.size(); i++) type.SetDimSize(i, dims[i]);
    return type.Canonical();
}
constexpr int32_t Fixed(int32_t size) {
    return TDArrayBaseImp::Fixed(size);
}

// An array value with these sizes and elements.
template <class T>
class ArrayValue : public Value {
public:
    // The resize call takes only the total element count, so the size of each dimension is written
    // separately. That write goes through the handle, which therefore has to exist even when there
    // are no elements. T must match the element's layout in memory.
    ArrayValue(const TDImpPtr& type, const std::vector<int32_t>& sizes, const std::vector<T>& elements) : Value(type) {
        auto* array = static_cast<UHandle*>(Data());
        EXPECT_EQ(0, SetArraySizeFromTDPtr(type, array, elements.size(), true));
        std::memcpy(**array, sizes.data(), sizes.size() * 4);
        std::copy(elements.begin(), elements.end(), reinterpret_cast<T*>(ArrayElts(type, *array)));
    }
};

// The count comes from the stored sizes, not from the size of the handle, so spare room in a
// bounded array is left out. Elements that are handles are copied as pointers: the array still
// owns them, and the vector must not outlive it.
template <class T>
std::vector<T> Elements(const TDImpPtr& type, void* value) {
    const UHandle array = *static_cast<UHandle*>(value);
    if (!array) return {};
    const auto* first = reinterpret_cast<const T*>(ArrayElts(type, array));
    return {first, first + NArrayElts(ArrayNumDims(type), reinterpret_cast<int32_t*>(*array), nullptr)};
}

// The code of a whole array is the product of its dimensions, and it is fixed only if they all
// are: 3 by Fixed(4) is a bound of 12, while Fixed(3) by Fixed(4) is Fixed(12). One variable
// dimension makes it -1, and no dimensions give the empty product, Fixed(1).
TEST(TDArrayTest, SizeCodesOfWholeArrays) {
    const struct {
        std::vector<int32_t> dims;
        int32_t code;
    } cases[] = {{{}, Fixed(1)},      {{-1}, -1},      {{Fixed(3), Fixed(4)}, Fixed(12)},
                 {{3, Fixed(4)}, 12}, {{Fixed(0)}, 0}, {{3, -1}, -1}};
    for (const auto& c : cases) EXPECT_EQ(c.code, DimSizeCode(ArrayOf(GetInt32TDR(), c.dims)));
}

TEST(TDArrayTest, ComparesDimensionsAndElements) {
    const TDImpPtr variable = ArrayOf(GetInt32TDR(), {-1}), fixed = ArrayOf(GetInt32TDR(), {Fixed(3)});
    // The result depends on which side asks: 0x8 is set both ways, and 0x2 joins it when the fixed
    // type is compared with the variable one. A different number of dimensions gives 0x200.
    EXPECT_EQ(0x8u, variable.CmpTD(fixed));
    EXPECT_EQ(0xAu, fixed.CmpTD(variable));
    EXPECT_EQ(0x200u, variable.CmpTD(ArrayOf(GetInt32TDR(), {-1, -1})));
    EXPECT_TRUE(variable.CmpTD(GetStringTDR()) & kTDDifferent);
    EXPECT_EQ(-1, fixed.Compare(variable));
    // Asked to tell losses: elements have no place in a longer array, nor in one of any size.
    const TDImpPtr five = ArrayOf(GetInt32TDR(), {Fixed(5)});
    // The added bit is 0x80000. Three to five sets it and five to three does not; fixed against
    // variable gave plain 0xA above, without the 0x2000 option.
    EXPECT_EQ(0x8000Au, fixed.CmpTD(five, 0x2000));
    EXPECT_EQ(0xAu, five.CmpTD(fixed, 0x2000));
    EXPECT_EQ(0x8000Au, fixed.CmpTD(variable, 0x2000));
    // Types of arrays in arrays compare in a time that follows their depth.
    TDImpPtr numbers = GetInt32TDR(), texts = GetStringTDR();
    // The two types differ only in their innermost element, so the comparison has to go down all
    // 50 levels. Looking at the element twice on each level would take 2^50 steps.
    for (int i = 0; i < 50; i++) {
        numbers = ArrayOf(numbers, {-1});
        texts = ArrayOf(texts, {-1});
    }
    EXPECT_TRUE(numbers.CmpTD(texts) & kTDDifferent);
    EXPECT_TRUE(GetUInt8ArrayTDR().IsSame(MakeArrayTD(1, GetUInt8TDR())));
}

TEST(TDArrayTest, DefaultsHaveRoomForWhatTheTypeAllows) {
    const struct {
        TDImpPtr type;
        int64_t size;
        std::vector<int32_t> sizes;
    } cases[] = {{ArrayOf(GetInt32TDR(), {-1}), 0, {}},
                 {ArrayOf(GetInt32TDR(), {Fixed(2), Fixed(3)}), 8 + 24, {2, 3}},
                 {ArrayOf(GetFloat64TDR(), {10}), 8 + 80, {0}},
                 {ArrayOf(GetFloat64TDR(), {Fixed(2), -1, -1}), 16, {2, 0, 0}}};
    for (const auto& c : cases) {
        Value value(c.type);
        const UHandle array = value.As<UHandle>();
        EXPECT_EQ(c.size, DSGetHandleSize(array));
        EXPECT_TRUE(!array || !std::memcmp(*array, c.sizes.data(), c.sizes.size() * 4));
    }
    UHandle tooLarge = nullptr;  // 2^32 elements
    // In 32 bits this product would wrap to 0 and look like an empty array. The call has to report
    // the error and leave the handle null.
    EXPECT_EQ(kErrNoMemory,
              ArrayOf(GetUInt8TDR(), {Fixed(65536), Fixed(65536)}).InflateDefData(&tooLarge, false, true));
    EXPECT_EQ(nullptr, tooLarge);
}

TEST(TDArrayTest, ValuesComeBackFromTheirSavedForm) {
    const TDImpPtr type = ArrayOf(GetInt16TDR(), {-1, -1});
    ArrayValue<int16_t> value(type, {2, 3}, {1, 2, 3, 4, 5, 6});
    const std::string saved = Saved(type, value.Data());
    // Two sizes of 4 bytes and six elements of 2 bytes, with no padding between them: 20 bytes.
    EXPECT_EQ("\0\0\0\2\0\0\0\3\0\1\0\2\0\3\0\4\0\5\0\6"s, saved);
    EXPECT_EQ(saved.size(), FlatSize(type, value.Data()));

    // The saved 2 by 3 array is fitted to each type by row and column. Bounds of 1 and 5 keep one
    // row of three. Fixed(3) by Fixed(2) drops the third column and fills the absent third row
    // with zeros, giving 1, 2, 4, 5, 0, 0.
    Value same(type), bounded(ArrayOf(GetInt16TDR(), {1, 5})), fixed(ArrayOf(GetInt16TDR(), {Fixed(3), Fixed(2)}));
    EXPECT_EQ(0, Load(type, saved, same.Data()));
    EXPECT_EQ((std::vector<int16_t>{1, 2, 3, 4, 5, 6}), Elements<int16_t>(type, same.Data()));
    EXPECT_EQ(0, Load(bounded.Type(), saved, bounded.Data()));
    EXPECT_EQ((std::vector<int16_t>{1, 2, 3}), Elements<int16_t>(type, bounded.Data()));
    EXPECT_EQ(0, Load(fixed.Type(), saved, fixed.Data()));
    EXPECT_EQ((std::vector<int16_t>{1, 2, 4, 5, 0, 0}), Elements<int16_t>(type, fixed.Data()));
    EXPECT_EQ(0, Load(type, "\0\0\0\0\0\0\0\5"s, same.Data()));
    ASSERT_NE(nullptr, same.As<UHandle>());  // the sizes survive
    EXPECT_EQ(5, reinterpret_cast<int32_t*>(*same.As<UHandle>())[1]);
}

TEST(TDArrayTest, SizesThatTheInputCannotHoldTakeNoMemory) {
    const TDImpPtr strings = ArrayOf(GetStringTDR(), {-1}), table = ArrayOf(GetInt32TDR(), {-1, -1}),
                   nested = ArrayOf(strings, {-1});
    // A saved string or inner array takes at least its 4-byte size, so four remaining bytes cannot
    // hold 0x7F000000 strings or 0x01000000 arrays. The table's sizes either multiply to far more
    // than 32 bits or include a negative one.
    for (const auto& [type, bytes] : {std::pair{strings, "\x7F\0\0\0abcd"s},
                                      {nested, "\x01\0\0\0abcd"s},
                                      {table, "\x7F\xFF\xFF\xFF\x7F\xFF\xFF\xFF"s},
                                      {table, "\xFF\xFF\xFF\xFF\0\0\0\1"s}}) {
        Value value(type);
        EXPECT_EQ(116, Load(type, bytes, value.Data()));
        EXPECT_EQ(nullptr, value.As<UHandle>());
        // With no place to put the data the input is only passed over, and the same sizes must
        // still be refused.
        EXPECT_EQ(116, Load(type, bytes, nullptr));
    }
}

// Values of which the data hold less than their size in memory, and of which they hold nothing.
TEST(TDArrayTest, LongArraysOfSmallSavedValuesAreRead) {
    const TDWFixedPoint number = MakeFixedPointTD();
    number->SetEncodingFlags(number->EncodingFlags() | TDFixedPointImp::kIncludeOverflow);
    const TDImpPtr switches = (MakeClusterTD() << ArrayOf(GetBooleanTDR(), {Fixed(20)})).Canonical();
    constexpr int32_t kCount = 140000;
    // Bytes per saved element: 9 for the number with its overflow byte, an eighth for a packed
    // Boolean, 8 for the cluster (a 4-byte size and two 16-bit words for 20 Booleans) and none for
    // a pointer. A check of the count against the remaining input has to use these, not the sizes
    // in memory.
    for (const auto& [element, version, bytes] : {std::tuple{number.Canonical(), kRunningVersion, size_t{9 * kCount}},
                                                  {GetBooleanTDR(), 0x04502003u, size_t{kCount / 8}},
                                                  {switches, 0x04502003u, size_t{8 * kCount}},
                                                  {MakePtrTD().Canonical(), kRunningVersion, size_t{0}}}) {
        Value array(MakeArrayTD(1, element)), read(array.Type());
        ASSERT_EQ(0, SetArraySize(element, static_cast<UHandle*>(array.Data()), kCount));
        const std::string saved = Saved(array.Type(), array.Data(), 1, version);
        EXPECT_EQ(4 + bytes, saved.size());
        EXPECT_EQ(0, Load(array.Type(), saved, read.Data(), 1, version)) << element.TypeCode();
    }
    Value pointers(MakeArrayTD(1, MakePtrTD().Canonical())), rows(MakeArrayTD(1, pointers.Type()));
    // Saved pointers take no bytes, so the length of the input cannot limit their count; a count
    // this large has to be refused on other grounds.
    EXPECT_EQ(116, Load(pointers.Type(), "\x7F\0\0\0"s, pointers.Data()));
    std::string many = "\0\0\0\x20"s;
    for (int row = 0; row < 32; row++) many += "\1\0\0\0"s;  // 128 MB each
    // Each row claims 0x01000000 pointers of 8 bytes. The 32 rows would need 4 GB in total, from
    // only 132 bytes of input.
    EXPECT_EQ(116, Load(rows.Type(), many, rows.Data()));
}

TEST(TDArrayTest, OldDataPackBooleans) {
    constexpr uint32_t kOld = 0x04502003;
    const TDImpPtr type = ArrayOf(GetBooleanTDR(), {-1, -1});
    std::vector<uint8_t> bits(34);
    // These are the first and last elements of row 0 and the second of row 1, which begins at
    // index 17. A row of 17 bits takes two 16-bit words, filled from the top bit, so the words are
    // 0x8000, 0x8000, 0x4000 and 0.
    bits[0] = bits[16] = bits[18] = 1;
    ArrayValue<uint8_t> value(type, {2, 17}, bits);
    const std::string saved = Saved(type, value.Data(), 1, kOld);
    EXPECT_EQ("\0\0\0\2\0\0\0\x11\x80\0\x80\0\x40\0\0\0"s, saved);
    EXPECT_EQ(saved.size(), FlatSize(type, value.Data(), kOld));
    Value read(type);
    EXPECT_EQ(0, Load(type, saved, read.Data(), 1, kOld));
    EXPECT_EQ(bits, Elements<uint8_t>(type, read.Data()));
    // The running version saves a byte for each Boolean: 8 + 34.
    EXPECT_EQ(42u, Saved(type, value.Data()).size());
}

TEST(TDArrayTest, StringsAreCopiedAndReleased) {
    const TDImpPtr type = ArrayOf(GetStringTDR(), {-1});
    Value value(type), copy(type);
    ASSERT_EQ(0, Load(type, "\0\0\0\3\0\0\0\1a\0\0\0\0\0\0\0\2bc"s, value.Data()));
    ASSERT_EQ(0, type.CopyData(value.Data(), copy.Data()));
    EXPECT_EQ("bc", StrOf(Elements<LStrHandle>(type, copy.Data())[2]));
    // The size stored in the handle has to follow the new count, because Elements goes by it: a 3
    // left there would make it read past the one remaining string.
    ASSERT_EQ(0, SetArraySizeFromTDPtr(type, static_cast<UHandle*>(copy.Data()), 1));
    (*reinterpret_cast<int32_t**>(copy.As<UHandle>()))[0] = 1;
    EXPECT_EQ("a", StrOf(Elements<LStrHandle>(type, copy.Data())[0]));
    EXPECT_EQ(0, type.ResetToDefaultData(copy.Data()));
    EXPECT_EQ(nullptr, copy.As<UHandle>());
}

TEST(TDArrayTest, ConvertsElementsAndRefusesOtherDimensions) {
    const TDImpPtr numbers = ArrayOf(GetInt32TDR(), {-1}), doubles = ArrayOf(GetFloat64TDR(), {-1});
    ArrayValue<int32_t> value(numbers, {3}, {1, -2, 3});
    Value result(doubles), table(ArrayOf(GetInt32TDR(), {-1, -1}));
    EXPECT_EQ(0, numbers.CopyDataConvert(doubles, value.Data(), result.Data()));
    EXPECT_EQ((std::vector<double>{1, -2, 3}), Elements<double>(doubles, result.Data()));
    EXPECT_EQ(1, numbers.CopyDataConvert(table.Type(), value.Data(), table.Data()));

    // Files may give an empty array any other sizes.
    const TDImpPtr space = ArrayOf(GetInt32TDR(), {-1, -1, -1, -1}), wide = ArrayOf(GetFloat64TDR(), {-1, -1, -1, -1});
    // The three large sizes multiply to nearly 2^93, more than 64 bits hold, so the zero has to
    // settle the count before their product can overflow.
    ArrayValue<int32_t> nothing(space, {0, INT32_MAX, INT32_MAX, INT32_MAX}, {});
    Value converted(wide);
    EXPECT_EQ(0, space.CopyDataConvert(wide, nothing.Data(), converted.Data()));
    EXPECT_TRUE(Elements<double>(wide, converted.Data()).empty());
}

TEST(TDSubArrayTest, ViewsFollowTheirSource) {
    const TDImpPtr table = ArrayOf(GetInt32TDR(), {-1, -1}), view = MakeSubArrayTD(2, GetInt32TDR());
    ArrayValue<int32_t> source(table, {3, 4}, {0, 1, 2, 3, 10, 11, 12, 13, 20, 21, 22, 23});
    Value viewed(view), copy(table);
    // An 8-byte data pointer and, for each of two dimensions, 16 bytes of size and stride; Rec
    // below mirrors this layout.
    EXPECT_EQ(40u, view.DataSize());
    ASSERT_EQ(0, table.CopyDataConvert(view, source.Data(), viewed.Data()));
    struct Rec {
        uint8_t* data;
        SubArrayDim dims[2];
    };
    auto& rec = *static_cast<Rec*>(viewed.Data());
    // The view points at the source's first element, just behind the two sizes, and copies
    // nothing. It is valid only while the source handle stays as it is. Strides are in bytes: a
    // row of four int32 is 16.
    EXPECT_EQ(*source.As<UHandle>() + 8, rec.data);
    EXPECT_EQ(16, rec.dims[0].stride);
    rec.dims[0] = {2, 32};  // every other row, the first two columns
    rec.dims[1].size = 2;
    EXPECT_EQ("\0\0\0\2\0\0\0\2\0\0\0\0\0\0\0\1\0\0\0\x14\0\0\0\x15"s, Saved(view, viewed.Data()));
    ASSERT_EQ(0, view.CopyDataConvert(table, viewed.Data(), copy.Data()));
    EXPECT_EQ((std::vector<int32_t>{0, 1, 20, 21}), Elements<int32_t>(table, copy.Data()));
    // The data pointer leads into the very handle that shrinks from 3 by 4 to 2 by 2, so the
    // elements must be read before their memory is given up or overwritten.
    ASSERT_EQ(0, view.CopyDataConvert(table, viewed.Data(), source.Data()));  // into its own source
    EXPECT_EQ((std::vector<int32_t>{0, 1, 20, 21}), Elements<int32_t>(table, source.Data()));

    // Earlier versions have 16 Booleans in a word, and each row begins with a new one.
    constexpr uint32_t kVersion4 = 0x04008000;
    const TDImpPtr flags = ArrayOf(GetBooleanTDR(), {-1, -1}), viewOfFlags = MakeSubArrayTD(2, GetBooleanTDR());
    ArrayValue<uint8_t> set(flags, {2, 1}, {1, 1});
    Value viewedFlags(viewOfFlags);
    ASSERT_EQ(0, flags.CopyDataConvert(viewOfFlags, set.Data(), viewedFlags.Data()));
    EXPECT_EQ("\0\0\0\2\0\0\0\1\x80\0\x80\0"s, Saved(viewOfFlags, viewedFlags.Data(), 1, kVersion4));
    EXPECT_EQ(12u, FlatDataSizeFor(viewOfFlags, viewedFlags.Data(), kVersion4));
}

TEST(TDArrayTest, FixedSizeCopiesKeepTheDestinationsShape) {
    const TDImpPtr table = ArrayOf(GetInt32TDR(), {-1, -1});
    ArrayValue<int32_t> small(table, {2, 2}, {1, 2, 3, 4}), large(table, {3, 3}, std::vector<int32_t>(9, 7));
    // The destination comes before the source here, unlike in CopyData. Elements keep their row
    // and column, so 3 lands at the start of the second row, and places without a source element
    // become zero instead of keeping their 7.
    ASSERT_EQ(0, CopyArrayFixedSize(table, table, large.Data(), small.Data()));
    EXPECT_EQ((std::vector<int32_t>{1, 2, 0, 3, 4, 0, 0, 0, 0}), Elements<int32_t>(table, large.Data()));
}

TEST(TDArrayTest, BooleansOfTheOtherStyleTakeOtherRoom) {
    TDWMultiContainer flags = MakeClusterTD();
    flags << GetStringTDR();
    for (int i = 0; i < 8; i++) flags << GetBooleanTDR();
    for (const int32_t code : {-1, 2, Fixed(2)}) {
        const TDImpPtr type = ArrayOf(flags.Canonical(), {code}), old = OtherBooleansTD(type);
        EXPECT_TRUE(OtherBooleansTD(old).IsSame(type));
        const std::string saved = "\0\0\0\2\0\0\0\1a\1\0\1\0\0\0\0\1\0\0\0\2bc\0\1\0\0\0\0\0\1"s;
        Value value(type), there(old), back(type);
        ASSERT_EQ(0, Load(type, saved, value.Data()));
        // With kCopyOtherBooleans the call is made on the source's type and the destination has
        // the other Boolean style. Without it, as in the copy to same, both sides have the type
        // the call is made on.
        EXPECT_EQ(0, type.CopyData(value.Data(), there.Data(), kCopyOtherBooleans));
        EXPECT_EQ(0, old.CopyData(there.Data(), back.Data(), kCopyOtherBooleans));
        EXPECT_EQ(saved, Saved(type, back.Data())) << code;
        Value same(old), third(type);
        EXPECT_EQ(0, old.CopyData(there.Data(), same.Data()));
        EXPECT_EQ(0, old.CopyData(same.Data(), third.Data(), kCopyOtherBooleans));
        EXPECT_EQ(saved, Saved(type, third.Data())) << code;
    }
}

TEST(TDArrayTest, FixedArraysKeepTheirShape) {
    const TDImpPtr numbers = ArrayOf(GetInt32TDR(), {Fixed(4)}), texts = ArrayOf(GetStringTDR(), {Fixed(2)}),
                   view = MakeSubArrayTD(1, GetInt32TDR());
    Value value(numbers), text(texts);
    ASSERT_EQ(0, Load(numbers, "\0\0\0\4\0\0\0\1\0\0\0\2\0\0\0\3\0\0\0\4"s, value.Data()));
    // Views of the array itself, whatever way they go through it.
    for (int first = 0; first < 4; first++)
        for (int step = -3; step <= 3; step++) {
            const auto before = Elements<int32_t>(numbers, value.Data());
            // The data pointer skips the 4-byte size and then 4 bytes per element. The loop below
            // counts how many steps stay inside the array, at most four, which also ends a step of
            // 0. Starting at 1 with step 2 gives 2, 4, 0, 0.
            struct {
                uint8_t* data;
                SubArrayDim dim;
            } part{*value.As<UHandle>() + 4 + 4 * first, {0, 4 * step}};
            std::vector<int32_t> expected(4);
            for (int at = first; at >= 0 && at < 4 && part.dim.size < 4; at += step)
                expected[part.dim.size++] = before[at];
            // Source and destination overlap, so element order matters: reversing 1, 2, 3, 4 in
            // place from the front would give 4, 3, 3, 4.
            EXPECT_EQ(0, view.CopyDataConvert(numbers, &part, value.Data()));
            EXPECT_EQ(expected, Elements<int32_t>(numbers, value.Data())) << first << " " << step;
            ASSERT_EQ(0, Load(numbers, "\0\0\0\4\0\0\0\1\0\0\0\2\0\0\0\3\0\0\0\4"s, value.Data()));
        }

    const UHandle none = nullptr;
    // A null handle is an empty source, but a fixed array cannot become empty: its elements go
    // back to their defaults, zeros here and empty strings below.
    EXPECT_EQ(0, numbers.CopyData(&none, value.Data()));
    EXPECT_EQ((std::vector<int32_t>{0, 0, 0, 0}), Elements<int32_t>(numbers, value.Data()));
    ASSERT_EQ(0, Load(texts, "\0\0\0\2\0\0\0\1a\0\0\0\1b"s, text.Data()));
    EXPECT_EQ(0, texts.CopyData(&none, text.Data()));
    EXPECT_EQ("\0\0\0\2\0\0\0\0\0\0\0\0"s, Saved(texts, text.Data()));
}

TEST(TDArrayTest, RoomForBoundsIsNotThereForAnyCount) {
    const TDImpPtr type = ArrayOf(MakeStringTD(nullptr, 1 << 27).Canonical(), {-1});
    Value value(type);
    // The input does hold 16 empty strings of 4 bytes each. What is refused is the room in memory:
    // 16 times a bound of 2^27 bytes is 2 GB.
    EXPECT_EQ(kErrBadFlattened, Load(type, "\0\0\0\x10"s + std::string(64, '\0'), value.Data()));
    EXPECT_EQ(nullptr, value.As<UHandle>());

    // With a variable dimension there is none.
    const TDImpPtr rows = ArrayOf((MakeClusterTD() << ArrayOf(GetInt16TDR(), {Fixed(2), -1})).Canonical(), {-1});
    Value read(rows);
    const std::string saved = "\0\0\0\1\0\0\0\2\0\0\0\1\0\3\0\4"s;
    EXPECT_EQ(0, Load(rows, saved, read.Data()));
    EXPECT_EQ(saved, Saved(rows, read.Data()));
}

TEST(TDDataTypeTest, SizesArraysByTheirElement) {
    UHandle array = nullptr;
    EXPECT_EQ(0, SetArraySizeFromTDR(GetInt32TDR(), 1, &array, 0, false));
    EXPECT_EQ(nullptr, array);
    EXPECT_EQ(0, SetArraySize(GetInt32TDR(), &array, 10));
    EXPECT_EQ(44, DSGetHandleSize(array));
    EXPECT_EQ(1, SetArraySizeFromTDR(GetInt32TDR(), 1, &array, -1, false));
    EXPECT_EQ(2, SetArraySizeFromTDR(GetFloat64TDR(), 1, &array, INT64_MAX, false));
    // An array type is refused as the element type here. The refused calls leave the handle alone,
    // so the size that SetArraySize stored is still 10.
    EXPECT_EQ(1, SetArraySizeFromTDR(GetInt32ArrayTDR(), 1, &array, 1, false));
    EXPECT_EQ(10, *reinterpret_cast<int32_t*>(*array));
    EXPECT_EQ(0, DSDisposeHandle(array));
}

TEST(TDDataTypeTest, FindsTheSharedTypeOfACode) {
    // Enum and unit codes lead to the shared type of the plain number underneath.
    EXPECT_TRUE(GetScalarTDRByTypeCode(kTCEnumUInt16).IsSame(GetUInt16TDR()));
    EXPECT_TRUE(GetScalarTDRByTypeCode(kTCUnitComplexExt).IsSame(GetComplexExtTDR()));
    DebugCapture capture;
    for (const uint16_t code : {0x0103, 0x0020}) EXPECT_FALSE(GetScalarTDRByTypeCode(code));
    EXPECT_TRUE(capture.Has(kDWarn, "MakeDefault for type 0x00000103 not supported yet"));
}

TEST(TDDataTypeTest, RowsOfBooleansStartNewWords) {
    uint16_t words[4] = {0xFFFF, 0xFFFF, 0xFFFF, 0xFFFF};
    uint8_t bytes[34], back[34];
    std::memset(bytes, 1, sizeof bytes);
    bytes[1] = 0;
    // The packed words come first in both calls, and the type code names the format to produce,
    // which sets the direction. Clearing bytes[1] clears the second bit from the top, giving
    // 0xBFFF. The 17th element of a row gets a word of its own, whose unused bits must be cleared,
    // as the words start out full.
    EXPECT_EQ(0, ConvertBoolArrayElts(words, bytes, 34, 17, kTCBooleanU16));
    EXPECT_EQ((std::vector<uint16_t>{0xBFFF, 0x8000, 0xFFFF, 0x8000}), std::vector<uint16_t>(words, words + 4));
    EXPECT_EQ(0, ConvertBoolArrayElts(words, back, 34, 17, kTCBoolean));
    EXPECT_EQ(0, std::memcmp(bytes, back, sizeof back));
}

}  // namespace
