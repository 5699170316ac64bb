/*
 * Checks InsertDefDataIntoArray, which opens a gap of default elements in an array, and
 * DeleteFromArray, which takes a range out and can hand it over. Tables of plain numbers cover the
 * arithmetic of dimensions and positions; arrays of strings cover elements that own handles, where
 * moving, copying and releasing matter. For strings a type is first added to a DSTM and its index
 * passed along, while plain numbers go without one. Several tests raise an array's size by hand to
 * look at places behind its end.
 */
#include "Arrays.h"
#include "DebugCapture.h"
#include "tdcore/TDArray.h"

namespace {

using Numbers = PlainArray<int32_t>;
using Texts = std::vector<std::string>;

// The number of dimensions goes into the upper 16 bits and that of the deleted part into the
// lower: 2 and 1 give 0x20001. A lower half of 0 stands for a single element instead of an array.
uint32_t Packed(int32_t nDims, int32_t deletedDims) {
    return static_cast<uint32_t>(nDims << 16 | deletedDims);
}

TEST(ArrayInsertTest, OpensAGapInAnyDimension) {
    const struct {
        std::vector<int32_t> sizes, elements;
        int32_t dimension, position, count;
        std::vector<int32_t> expected;
    } cases[] = {
        {{3}, {1, 2, 3}, 0, 1, 2, {1, 0, 0, 2, 3}},
        {{3}, {1, 2, 3}, 0, 3, 1, {1, 2, 3, 0}},
        {{2, 3}, {1, 2, 3, 4, 5, 6}, 0, 1, 1, {1, 2, 3, 0, 0, 0, 4, 5, 6}},
        {{2, 3}, {1, 2, 3, 4, 5, 6}, 1, 2, 2, {1, 2, 0, 0, 3, 4, 5, 0, 0, 6}},
        {{2, 2, 2}, {1, 2, 3, 4, 5, 6, 7, 8}, 1, 0, 1, {0, 0, 1, 2, 3, 4, 0, 0, 5, 6, 7, 8}},
        {{0, 3}, {}, 0, 0, 1, {0, 0, 0}},
    };
    for (const auto& c : cases) {
        Numbers array(c.sizes, c.elements);
        const auto nDims = static_cast<int32_t>(c.sizes.size());
        // A gap in an inner dimension opens once per outer index: two columns at position 2 of 2 x
        // 3 turn the rows 1 2 3 and 4 5 6 into 1 2 0 0 3 and 4 5 0 0 6.
        EXPECT_EQ(0, InsertDefDataIntoArray(array.Var(), nullptr, -1, nDims, 4, array.Header(), c.dimension, c.position,
                                            c.count));
        EXPECT_EQ(c.expected, array.Elements());
        EXPECT_EQ(c.sizes[c.dimension] + c.count, array.Sizes()[c.dimension]);
    }
}

TEST(ArrayInsertTest, RefusesWhatIsNoPosition) {
    Numbers array({2, 3}, {1, 2, 3, 4, 5, 6}), none;
    // Positions run from 0 up to and including the size, which appends. So 3 is too far for the
    // two rows and 4 for the three columns; a count of 0 and a dimension outside 0 to 1 are
    // refused too.
    const struct {
        int32_t dimension, position, count;
    } cases[] = {{0, 3, 1}, {1, 4, 1}, {0, -1, 1}, {0, 0, 0}, {2, 0, 1}, {-1, 0, 1}};
    for (const auto& c : cases)
        EXPECT_EQ(1, InsertDefDataIntoArray(array.Var(), nullptr, -1, 2, 4, 8, c.dimension, c.position, c.count));
    // Position and count are valid here, but the new size does not fit, which gives 2 instead of
    // 1. The array stays as it was.
    EXPECT_EQ(2, InsertDefDataIntoArray(array.Var(), nullptr, -1, 2, 4, 8, 0, 0, INT32_MAX));
    EXPECT_EQ((std::vector<int32_t>{1, 2, 3, 4, 5, 6}), array.Elements());
    EXPECT_EQ(1, InsertDefDataIntoArray(none.Var(), nullptr, -1, 1, 4, 4, 0, 1, 1));
    EXPECT_EQ(0, InsertDefDataIntoArray(none.Var(), nullptr, -1, 1, 4, 4, 0, 0, 2));
    EXPECT_EQ((std::vector<int32_t>{0, 0}), none.Elements());
    // A new array gets room for 32 elements of 4 bytes behind its 4-byte count, though two are in
    // use.
    EXPECT_EQ(4 + 32 * 4, DSGetHandleSize(none.Get()));
}

TEST(ArrayInsertTest, NewElementsHaveTheirDefaults) {
    DSTM types;
    const TDImpPtr four = MakeStringTD(nullptr, INT32_MIN | 4).Canonical();
    const uint32_t strings = AddType(types, MakeArrayTD(2, GetStringTDR())),
                   fixed = AddType(types, MakeArrayTD(1, four));
    const TDImpPtr bounded = MakeArrayTDWithDims(1, GetStringTDR());
    // The size has to be set before Canonical, whose result is what goes into the types.
    bounded.SetDimSize(0, 4);
    const uint32_t atMostFour = AddType(types, bounded.Canonical());
    const HandleWatch watch;

    TextArray array({2, 2}, {"a", "b", "c", "d"});
    EXPECT_EQ(0, InsertDefDataIntoArray(array.Var(), &types, strings, 2, 8, 8, 1, 1, 1));
    EXPECT_EQ((Texts{"a", "", "b", "c", "", "d"}), array.Texts());

    TextArray full({2}, {"abcd", "efgh"});
    // A string of fixed length has its full length by default, here four zero bytes, and not the
    // empty string.
    EXPECT_EQ(0, InsertDefDataIntoArray(full.Var(), &types, fixed, 1, 8, 8, 0, 1, 1));
    EXPECT_EQ((Texts{"abcd", std::string(4, '\0'), "efgh"}), full.Texts());

    TextArray room({4}, {"a", "b", "old", "c"});  // two elements, and places that held others
    *ArraySizes(*room.Var()) = 2;
    // The new first element moves a and b up by one into the place of "old", and c behind the end
    // stays. The handle keeps its 40 bytes: 8 for the header and 4 places of 8.
    EXPECT_EQ(0, InsertDefDataIntoArray(room.Var(), &types, atMostFour, 1, 8, 8, 0, 0, 1));
    EXPECT_EQ((Texts{"", "a", "b"}), room.Texts());
    EXPECT_EQ(8 + 4 * 8, DSGetHandleSize(*room.Var()));
    *ArraySizes(*room.Var()) = 4;
    EXPECT_EQ((Texts{"", "a", "b", "c"}), room.Texts());
}

TEST(ArrayDeleteTest, RemovesARangeInPlace) {
    // A range is clipped to the array: start -2 with length 3 covers -2, -1 and 0, so one element
    // goes. Start and length of INT32_MAX together must not overflow into a valid range.
    const struct {
        std::vector<int32_t> sizes;
        int32_t dimension, start, length;
        std::vector<int32_t> kept, deleted;
    } cases[] = {
        {{5}, 0, 1, 2, {1, 4, 5}, {2, 3}},
        {{5}, 0, -2, 3, {2, 3, 4, 5}, {1}},
        {{5}, 0, 3, 100, {1, 2, 3}, {4, 5}},
        {{5}, 0, 5, 1, {1, 2, 3, 4, 5}, {}},
        {{5}, 0, INT32_MAX, INT32_MAX, {1, 2, 3, 4, 5}, {}},
        {{5}, 0, 0, 5, {}, {1, 2, 3, 4, 5}},
        {{2, 3}, 1, 1, 1, {1, 3, 4, 6}, {2, 5}},
        {{2, 3}, 0, 0, 1, {4, 5, 6}, {1, 2, 3}},
        {{2, 2, 2}, 1, 1, 1, {1, 2, 5, 6}, {3, 4, 7, 8}},
    };
    for (const auto& c : cases) {
        const auto nDims = static_cast<int32_t>(c.sizes.size());
        int32_t count = 1;
        for (const int32_t size : c.sizes) count *= size;
        std::vector<int32_t> all(count);
        for (int32_t i = 0; i < count; i++) all[i] = i + 1;
        // A single slice may also be handed out with one dimension less: the middle column of 2 x
        // 3 as a plain run 2, 5. That needs a length of 1 and an array of more than one dimension.
        for (const int32_t fewer : {0, 1}) {
            if (fewer && (nDims == 1 || c.length != 1)) continue;
            Numbers array(c.sizes, all), deleted(nDims - fewer);
            EXPECT_EQ(0, DeleteFromArray(array.Var(), -1, array.Var(), Packed(nDims, nDims - fewer), 4, array.Header(),
                                         c.dimension, c.start, c.length, deleted.Header(), deleted.Var(), nullptr, -2));
            EXPECT_EQ(c.kept, array.Elements());
            EXPECT_EQ(c.deleted, deleted.Elements());
            // An array that loses its last element gives up its handle as well.
            EXPECT_EQ(c.kept.empty(), array.Get() == nullptr);
        }
    }
}

TEST(ArrayDeleteTest, ElementsMoveOrAreCopied) {
    DSTM types;
    const uint32_t strings = AddType(types, MakeArrayTD(1, GetStringTDR()));
    const HandleWatch watch;
    for (const bool inPlace : {true, false}) {
        TextArray array({4}, {"a", "b", "c", "d"}), other({4}, {"1", "2", "3", "4"}), deleted({1}, {"old"});
        TextArray& result = inPlace ? array : other;
        // In place, array and result are the same, so each call goes on from what the last one
        // left. Otherwise the source keeps its four strings and every call starts from those.
        const auto remove = [&](int32_t start, int32_t length, UHandle* out) {
            return DeleteFromArray(array.Var(), strings, result.Var(), Packed(1, 1), 8, 8, 0, start, length,
                                   out ? 8 : 0, out, &types, strings);
        };
        EXPECT_EQ(0, remove(1, 2, deleted.Var()));
        EXPECT_EQ((Texts{"a", "d"}), result.Texts());
        EXPECT_EQ((Texts{"b", "c"}), deleted.Texts());
        // Without a place for the deleted part it is dropped.
        EXPECT_EQ(0, remove(0, 1, nullptr));
        EXPECT_EQ(inPlace ? (Texts{"d"}) : (Texts{"b", "c", "d"}), result.Texts());
        EXPECT_EQ(inPlace ? (Texts{"d"}) : (Texts{"a", "b", "c", "d"}), array.Texts());
        // A range outside the array deletes nothing and is no error, but an earlier content of
        // deleted has to go.
        EXPECT_EQ(0, remove(9, 1, deleted.Var()));
        EXPECT_EQ(nullptr, *deleted.Var());
    }
}

TEST(ArrayDeleteTest, HandsOutASingleElement) {
    DSTM types;
    const uint32_t strings = AddType(types, MakeArrayTD(1, GetStringTDR()));
    const HandleWatch watch;
    for (const bool inPlace : {true, false}) {
        TextArray array({2}, {"a", "b"}), other({2}, {"1", "2"}), none({0});
        LongText element("old");
        // Here the deleted part is one string and not an array, so the last variable is the
        // string's own handle and its header size is 0.
        const auto remove = [&](TextArray& from, int32_t start) {
            return DeleteFromArray(from.Var(), strings, (inPlace ? from : other).Var(), Packed(1, 0), 8, 8, 0, start, 1,
                                   0, element.UVar(), &types, strings);
        };
        EXPECT_EQ(0, remove(array, 1));
        EXPECT_EQ("b", element.Str());
        EXPECT_EQ((Texts{"a"}), (inPlace ? array : other).Texts());
        // Unlike an empty range, a single element that does not exist is an error, and the old
        // string is cleared rather than left.
        EXPECT_EQ(1, remove(array, 2));
        EXPECT_EQ(nullptr, element.Get());
        *element.Var() = LongText("old").Release();
        EXPECT_EQ(1, remove(none, 0));
        EXPECT_EQ(nullptr, element.Get());
    }
}

TEST(ArrayDeleteTest, BoundedArraysKeepTheirRoom) {
    DSTM types;
    const TDImpPtr four = MakeStringTD(nullptr, INT32_MIN | 4).Canonical(), type = MakeArrayTDWithDims(1, four);
    // At most three elements, each a string of four characters; the places behind the current size
    // remain part of the array.
    type.SetDimSize(0, 3);
    const uint32_t bounded = AddType(types, type.Canonical());
    const HandleWatch watch;
    TextArray array({3}, {"abcd", "efgh", "ijkl"}), deleted({3}, {"1234", "5678", "9012"});
    EXPECT_EQ(0, DeleteFromArray(array.Var(), bounded, array.Var(), Packed(1, 1), 8, 8, 0, 0, 1, 8, deleted.Var(),
                                 &types, bounded));
    EXPECT_EQ((Texts{"efgh", "ijkl"}), array.Texts());
    EXPECT_EQ((Texts{"abcd"}), deleted.Texts());
    *ArraySizes(*array.Var()) = *ArraySizes(*deleted.Var()) = 3;
    // The place that became free in array holds a default again and no second "ijkl". In deleted
    // one element was written, so its third place is as before.
    EXPECT_EQ(std::string(4, '\0'), array.Texts()[2]);
    EXPECT_EQ("9012", deleted.Texts()[2]);
}

TEST(ArrayDeleteTest, NeverWritesBehindTheResult) {
    const DebugCapture capture;
    Numbers array({4}, {1, 2, 3, 4}), small({2}, {7, 8});
    // Three elements remain, but small has two. The call has to fail before it writes anything.
    EXPECT_EQ(1, DeleteFromArray(array.Var(), -1, small.Var(), Packed(1, 1), 4, 4, 0, 0, 1, 0, nullptr, nullptr, -2));
    EXPECT_EQ((std::vector<int32_t>{7, 8}), small.Elements());
    // Position 0 means that the message starts with this text; at() fails the test if there is no
    // message.
    EXPECT_EQ(0u, capture.Messages().at(0).text.find("ADelete: wild pointer: a="));
    EXPECT_EQ("data/datasupp", capture.Messages()[0].file);
}

}  // namespace
