/*
 * Checks arrays through IQXArray: resizing, reshaping, selecting parts, access to elements and
 * views with steps, then the helpers for shapes and moves beneath them. Most tests build a small
 * array numbered from 1, change it and read sizes and elements back in memory order, so a
 * misplaced element shows as a wrong number. Failing calls are checked by their error code, and
 * some also by the data they must leave alone. The tests with strings and nested arrays look at
 * ownership when elements are copied, replaced or dropped.
 */
#include "DebugCapture.h"
#include "InterfaceToData/ArrayInterface.h"
#include "Interfaces.h"
#include "Texts.h"
#include "tdcore/TDContainer.h"
#include "tdcore/Values.h"

namespace {

using Numbers = std::vector<int32_t>;
using Sizes = std::vector<uint64_t>;
// As a selector this keeps a whole dimension; as the index of a single element it is out of range.
constexpr uint64_t kAll = IQXArray::kAll;

// Counting starts at 1, so a 0 in a result can only be an element that was added. Sizes {2, 2}
// give the rows 1 2 and 3 4.
InterfaceRef<IQXArray> NumberArray(const Sizes& sizes) {
    Numbers numbers(SizeProduct64(sizes.data(), static_cast<uint32_t>(sizes.size())));
    for (size_t i = 0; i < numbers.size(); i++) numbers[i] = static_cast<int32_t>(i) + 1;
    return NewArray(GetInt32TDR(), sizes, numbers);
}

// An element keeps its indices, not its offset. From {2, 2} to {3, 3} the 3 stays at [1][0] and so
// moves from offset 2 to offset 3, and the gap before it is cleared.
TEST(QXArrayInterfaceTest, ResizingKeepsIndices) {
    const struct {
        Sizes from, to;
        Numbers after;
    } cases[] = {
        {{3}, {5}, {1, 2, 3, 0, 0}},
        {{3}, {2}, {1, 2}},
        {{2, 2}, {3, 3}, {1, 2, 0, 3, 4, 0, 0, 0, 0}},
        {{3, 3}, {2, 2}, {1, 2, 4, 5}},
        {{2, 3}, {3, 2}, {1, 2, 4, 5, 0, 0}},
        {{3, 2}, {2, 3}, {1, 2, 0, 3, 4, 0}},
        {{2, 2, 2}, {3, 2, 3}, {1, 2, 0, 3, 4, 0, 5, 6, 0, 7, 8, 0, 0, 0, 0, 0, 0, 0}},
        {{2, 3, 2}, {2, 2, 2}, {1, 2, 3, 4, 7, 8, 9, 10}},
        {{2, 2, 3}, {1, 3, 2}, {1, 2, 4, 5, 0, 0}},
        {{2, 3}, {2, 3}, {1, 2, 3, 4, 5, 6}},
        {{2, 3}, {0, 3}, {}},
    };
    for (const auto& c : cases) {
        const auto array = NumberArray(c.from);
        EXPECT_EQ(0, array->Resize(c.to.data()));
        EXPECT_EQ(c.after, EltsOf<int32_t>(array.Get()))
            << ::testing::PrintToString(c.from) << ::testing::PrintToString(c.to);
        // Once one size is 0 the array is empty and every size reads as 0: {0, 3} comes back as
        // {0, 0}.
        EXPECT_EQ(c.after.empty() ? Sizes(c.to.size()) : c.to, SizesOf(array.Get()));
    }
    // What is wide and flat can become high and narrow without room for both.
    const auto wide = NumberArray({1, 200000});
    // Room for the larger of both sizes in each dimension would be 200000 x 200000 elements, or
    // 160 GB. Only [0][0] lies in both shapes, so only its value is checked.
    EXPECT_EQ(0, wide->Resize(Sizes{200000, 1}.data()));
    EXPECT_EQ(1, EltsOf<int32_t>(wide.Get())[0]);
}

// Unlike Resize, this keeps the offset and lets the indices change: in {3, 2} the 3 is found at
// [1][0]. With {4, 2} there are 8 places, so two zeros follow the six numbers.
TEST(QXArrayInterfaceTest, ReshapingKeepsTheOrder) {
    const auto array = NumberArray({2, 3});
    EXPECT_EQ(0, array->Reshape(Sizes{3, 2}.data()));
    EXPECT_EQ((Numbers{1, 2, 3, 4, 5, 6}), EltsOf<int32_t>(array.Get()));
    EXPECT_EQ(0, array->Reshape(Sizes{4, 2}.data()));
    EXPECT_EQ((Numbers{1, 2, 3, 4, 5, 6, 0, 0}), EltsOf<int32_t>(array.Get()));
}

// A single size above 0x7FFFFFFF gives 1. Sizes that fit one by one but ask for too much together
// give 2, such as 0x40000000 squared, which is 2^60 elements.
TEST(QXArrayInterfaceTest, RefusesImpossibleSizes) {
    const struct {
        Sizes sizes;
        MgErr err;
    } cases[] = {
        {{UINT64_MAX, 1}, 1}, {{1, 0x80000000}, 1}, {{0x40000000, 0x40000000}, 2}, {{0x7FFFFFFF, 0x7FFFFFFF}, 2}};
    const auto array = NumberArray({2, 2});
    for (const auto& c : cases) {
        EXPECT_EQ(c.err, array->Resize(c.sizes.data()));
        EXPECT_EQ(c.err, array->Reshape(c.sizes.data()));
        // A refused call must leave the old elements and their order as they were.
        EXPECT_EQ((Numbers{1, 2, 3, 4}), EltsOf<int32_t>(array.Get()));
    }
    UHandle handle = nullptr;
    // Made as not resizable, the array refuses even a size that would fit.
    const auto fixed = NewInterface<IQXArray>(GetInt32ArrayTDR(), &handle, kRefer, false);
    EXPECT_EQ(42, fixed->Resize(Sizes{2}.data()));
    EXPECT_EQ(42, fixed->Reshape(Sizes{2}.data()));
}

// A null handle is a valid empty array with both sizes 0.
TEST(QXArrayInterfaceTest, EmptyArrays) {
    UHandle handle = nullptr;
    const auto array = NewInterface<IQXArray>(MakeArrayTD(2, GetFloat64TDR()), &handle);
    EXPECT_EQ((Sizes{0, 0}), SizesOf(array.Get()));
    EXPECT_TRUE(array->IsEmpty());
    const ArraySpecifierBuffer specifier(2);
    EXPECT_EQ(0, array->GetArraySpecifier(specifier.Get()));
    EXPECT_EQ(nullptr, specifier->data);
    // The outer stride is one element as well, not the product 0 * 8 that the empty inner
    // dimension would give.
    EXPECT_EQ(8, specifier->dims[0].stride);
    EXPECT_EQ(8, specifier->dims[1].stride);
    IQXData* element = nullptr;
    // With nothing in the array even index 0 is out of range, for elements and for parts.
    EXPECT_EQ(1304, array->GetElement(Sizes{0, 0}.data(), false, &element));
    IQXArray* part = nullptr;
    EXPECT_EQ(1304, array->Index(Sizes{0, kAll}.data(), &part));
}

// Each fixed selector drops its dimension. In the 3 x 4 array {1, kAll} is the second row and
// {kAll, 2} the third column. With both fixed, one dimension of size 1 remains: {2, 1} is 2 * 4 +
// 1 + 1 = 10. Fixing nothing is refused with 42.
TEST(QXArrayInterfaceTest, SelectsElements) {
    const struct {
        Sizes selectors;
        MgErr err;
        Sizes sizes;
        Numbers elements;
    } cases[] = {
        {{1, kAll}, 0, {4}, {5, 6, 7, 8}}, {{kAll, 2}, 0, {3}, {3, 7, 11}},       {{2, 1}, 0, {1}, {10}},
        {{kAll, kAll}, 42, {}, {}},        {{3, kAll}, 1304, {}, {}},
    };
    const auto array = NumberArray({3, 4});
    for (const auto& c : cases) {
        InterfaceRef<IQXArray> part;
        ASSERT_EQ(c.err, array->Index(c.selectors.data(), part.Var()));
        if (c.err) continue;
        EXPECT_EQ(c.sizes, SizesOf(part.Get()));
        EXPECT_EQ(c.elements, EltsOf<int32_t>(part.Get()));
    }
    InterfaceRef<IQXArray> plane;
    // The source array is a temporary that goes at the end of this statement, yet the plane must
    // stay readable. It takes row 1 of both blocks, so the second half starts at 1 * 6 + 1 * 3 + 1
    // = 10.
    EXPECT_EQ(0, NumberArray({2, 2, 3})->Index(Sizes{kAll, 1, kAll}.data(), plane.Var()));
    EXPECT_EQ((Numbers{4, 5, 6, 10, 11, 12}), EltsOf<int32_t>(plane.Get()));
}

// With false the element is the array's own memory, with true a value apart from it. The copy is
// taken while [1][0] is still 3, so it brings 3 to [0][1] although the array shows 9 by then.
TEST(QXArrayInterfaceTest, ElementsInPlaceAndCopied) {
    const auto array = NumberArray({2, 2});
    InterfaceRef<IQXData> shown, copy;
    EXPECT_EQ(0, array->GetElement(Sizes{1, 0}.data(), false, shown.Var()));
    EXPECT_EQ(0, array->GetElement(Sizes{1, 0}.data(), true, copy.Var()));
    EXPECT_EQ(0, static_cast<IQXInt32*>(shown.Get())->SetValue(9));
    EXPECT_EQ((Numbers{1, 2, 9, 4}), EltsOf<int32_t>(array.Get()));
    EXPECT_EQ(0, array->SetElement(Sizes{0, 1}.data(), copy.Get()));
    EXPECT_EQ((Numbers{1, 3, 9, 4}), EltsOf<int32_t>(array.Get()));
    EXPECT_EQ(1304, array->SetElement(Sizes{0, 2}.data(), copy.Get()));
    EXPECT_EQ(1304, array->SetElement(Sizes{0, kAll}.data(), copy.Get()));
    // A string does not fit an array of numbers; this is error 1, unlike the 1304 for a bad index.
    EXPECT_EQ(1, array->SetElement(Sizes{0, 0}.data(), NewString("x").Get()));
}

// The cast is unchecked, so the array must hold strings. The text is copied out before the element
// is released.
std::string TextAt(IQXArray* array, const Sizes& indices) {
    InterfaceRef<IQXData> element;
    EXPECT_EQ(0, array->GetElement(indices.data(), false, element.Var()));
    return StrOf(static_cast<IQXString*>(element.Get()));
}

// Every array has strings of its own; the sanitizer tells of those freed twice or never.
TEST(QXArrayInterfaceTest, ElementsThatOwnMemory) {
    // No elements are passed because handles must not be copied as raw bytes; the array starts
    // with empty strings.
    const auto array = NewArray<LStrHandle>(GetStringTDR(), {2, 2}, {});
    const char* const texts[] = {"a", "b", "c", "d"};
    for (uint64_t i = 0; i < 4; i++)
        EXPECT_EQ(0, array->SetElement(Sizes{i / 2, i % 2}.data(), NewString(texts[i]).Get()));
    // Replaces "a", whose memory has to be freed here. The new text comes from a temporary, so the
    // array needs its own copy.
    EXPECT_EQ(0, array->SetElement(Sizes{0, 0}.data(), NewString("A").Get()));

    InterfaceRef<IQXData> clone;
    InterfaceRef<IQXArray> row;
    EXPECT_EQ(0, array->Clone(clone.Var()));
    // Clone and row are taken before the resize and must keep "d" after the array has dropped it.
    EXPECT_EQ(0, array->Index(Sizes{1, kAll}.data(), row.Var()));
    int32_t equal;
    EXPECT_EQ(0, array->Equals(clone.Get(), &equal));
    EXPECT_TRUE(equal);
    // Drops "b" at [0][1] and "d" at [1][1], moves "c" from offset 2 to offset 1 and adds an empty
    // string at [2][0].
    EXPECT_EQ(0, array->Resize(Sizes{3, 1}.data()));
    EXPECT_EQ("A", TextAt(array.Get(), {0, 0}));
    EXPECT_EQ("c", TextAt(array.Get(), {1, 0}));
    EXPECT_EQ("", TextAt(array.Get(), {2, 0}));
    EXPECT_EQ("d", TextAt(static_cast<IQXArray*>(clone.Get()), {1, 1}));
    EXPECT_EQ("d", TextAt(row.Get(), {1}));
    EXPECT_EQ(0, array->Equals(clone.Get(), &equal));
    EXPECT_FALSE(equal);
    // Only "A" stays; "c" and the empty string are dropped, and Clear then drops the rest.
    EXPECT_EQ(0, array->Reshape(Sizes{1, 1}.data()));
    array->Clear();
    EXPECT_TRUE(array->IsEmpty());
}

// An inner array that is resized in place belongs to element 0 of the outer one. Setting element 1
// from it has to copy the inner array too, since two elements with one handle would both free it.
TEST(QXArrayInterfaceTest, ArraysInClustersInArrays) {
    const TDImpPtr cluster = (MakeClusterTD() << GetInt32TDR() << GetInt32ArrayTDR()).Canonical();
    const auto array = NewArray<uint8_t>(cluster, {2}, {});
    InterfaceRef<IQXData> element, inner;
    EXPECT_EQ(0, array->GetElement(Sizes{0}.data(), false, element.Var()));
    EXPECT_EQ(0, static_cast<IQXCluster*>(element.Get())->GetElement(1, false, inner.Var()));
    EXPECT_EQ(0, static_cast<IQXArray*>(inner.Get())->Resize(Sizes{3}.data()));
    EXPECT_EQ(0, array->SetElement(Sizes{1}.data(), element.Get()));  // a copy
    inner.Reset();
    element.Reset();
    EXPECT_EQ(0, array->GetElement(Sizes{1}.data(), false, element.Var()));
    EXPECT_EQ(0, static_cast<IQXCluster*>(element.Get())->GetElement(1, false, inner.Var()));
    EXPECT_EQ((Sizes{3}), SizesOf(static_cast<IQXArray*>(inner.Get())));
}

// New elements of this type read as four zero bytes, not as an empty text. That must hold when
// both dimensions grow and also when one grows while the other shrinks.
TEST(QXArrayInterfaceTest, ArraysWhoseElementsKeepRoom) {
    const auto array = NewArray<LStrHandle>(MakeStringTD(nullptr, 4 | INT32_MIN).Canonical(), {1, 1}, {});
    EXPECT_EQ(0, array->Resize(Sizes{2, 2}.data()));
    EXPECT_EQ(std::string(4, '\0'), TextAt(array.Get(), {1, 1}));
    EXPECT_EQ(0, array->Resize(Sizes{3, 1}.data()));
    EXPECT_EQ(std::string(4, '\0'), TextAt(array.Get(), {2, 0}));
}

TEST(QXArrayInterfaceTest, ViewsWithSteps) {
    int32_t numbers[] = {1, 2, 3, 4, 5, 6};
    const TDImpPtr type = MakeSubArrayTD(2, GetInt32TDR());
    // Element [i][j] lies at numbers[2 - i + 3 * j], as the strides are -4 and 12 bytes. The rows
    // are therefore 3 6, 2 5 and 1 4.
    uint64_t view[] = {reinterpret_cast<uint64_t>(numbers + 2), 3, static_cast<uint64_t>(-4), 2,
                       12};  // transposed, from the end
    const auto array = NewInterface<IQXArray>(type, view, kRefer, false);
    EXPECT_EQ((Sizes{3, 2}), SizesOf(array.Get()));
    InterfaceRef<IQXData> element, clone;
    EXPECT_EQ(0, array->GetElement(Sizes{0, 1}.data(), false, element.Var()));
    EXPECT_EQ(6, static_cast<IQXInt32*>(element.Get())->GetValue());
    // Index [2][0] is numbers[0], so writing through the view changes the memory it shows.
    EXPECT_EQ(0, array->SetElement(Sizes{2, 0}.data(), element.Get()));
    EXPECT_EQ(6, numbers[0]);
    EXPECT_EQ(42, array->Resize(Sizes{1, 1}.data()));
    const DebugCapture debug;
    EXPECT_EQ(0, array->Clone(clone.Var()));
    // The clone is dense and in the order of the view's indices, which is why EltsOf can read it.
    EXPECT_EQ((Numbers{3, 6, 2, 5, 6, 4}), EltsOf<int32_t>(static_cast<IQXArray*>(clone.Get())));
    InterfaceRef<IQXArray> column;
    EXPECT_EQ(0, array->Index(Sizes{kAll, 1}.data(), column.Var()));
    EXPECT_EQ((Numbers{6, 5, 4}), EltsOf<int32_t>(column.Get()));
}

// The result combines 1 for a dimension that grows with 2 for one that shrinks: {2, 3} to {3, 2}
// does both and gives 3. Both functions must agree on every case.
TEST(ArrayInterfaceTest, ComparesSizes) {
    const struct {
        SubArrayDim current[2], wanted[2];
        int32_t change;
    } cases[] = {{{{2, 0}, {3, 0}}, {{2, 0}, {3, 0}}, 0}, {{{2, 0}, {3, 0}}, {{2, 0}, {4, 0}}, 1},
                 {{{2, 0}, {3, 0}}, {{2, 0}, {2, 0}}, 2}, {{{2, 0}, {3, 0}}, {{3, 0}, {2, 0}}, 3}};
    const auto array = NumberArray({2, 3});
    UHandle* handle;
    EXPECT_EQ(0, FindArrayHandle(array.Get(), &handle));
    for (const auto& c : cases) {
        EXPECT_EQ(c.change, CompareShapes(c.current, c.wanted, 2));
        const uint64_t sizes[] = {static_cast<uint64_t>(c.wanted[0].size), static_cast<uint64_t>(c.wanted[1].size)};
        EXPECT_EQ(c.change, CompareArrayDimSizes(handle, sizes, 2));
    }
    const UHandle none = nullptr;
    // A null handle counts as growing even towards 0 x 0, although no size differs.
    EXPECT_EQ(kGrows, CompareArrayDimSizes(&none, Sizes{0, 0}.data(), 2));
}

// Only as many sizes as the count says are multiplied, so one of {2, 0, 5} gives 2. A null pointer
// gives 0.
TEST(ArrayInterfaceTest, Products) {
    const int32_t some[] = {2, 0, 5}, none = 0;
    EXPECT_EQ(0u, SizeProduct32(some, 3));
    EXPECT_EQ(0u, SizeProduct32(&none, 1));
    EXPECT_EQ(2u, SizeProduct32(some, 1));
    EXPECT_EQ(0u, SizeProduct32(nullptr, 1));
    const uint64_t many[] = {uint64_t{1} << 32, uint64_t{1} << 32, 1, 0};
    EXPECT_EQ(UINT64_MAX, SizeProduct64(many, 3));  // not the 0 that it would wrap to
    // A zero wins even when the product has already overflowed before it is reached.
    EXPECT_EQ(0u, SizeProduct64(many, 4));
}

// The flag must match the direction of the change: growth is refused with 1 under false and done
// under true. With elements of one byte, row 1 moves from offset 2 to offset 3 and the freed place
// is zeroed.
TEST(ArrayInterfaceTest, MovesOnlyOneWay) {
    uint8_t bytes[16] = {1, 2, 3, 4};
    const SubArrayDim before[] = {{2, 2}, {2, 1}};
    uint64_t after[] = {reinterpret_cast<uint64_t>(bytes), 3, 3, 3, 1};
    auto* specifier = reinterpret_cast<ArraySpecifier*>(after);
    EXPECT_EQ(1, MoveElementsInArrayForResize(before, specifier, 2, false));
    EXPECT_EQ(0, MoveElementsInArrayForResize(before, specifier, 2, true));
    EXPECT_EQ((std::vector<uint8_t>{1, 2, 0, 3, 4, 0}), std::vector<uint8_t>(bytes, bytes + 6));
    // Now the rows shrink from 2 to 1 while the columns still grow from 2 to 3, and such a mixed
    // change is refused.
    after[1] = 1;
    EXPECT_EQ(1, MoveElementsInArrayForResize(before, specifier, 2, true));
    EXPECT_EQ(1, MoveElementsInArrayForResize(nullptr, specifier, 2, true));
}

}  // namespace
