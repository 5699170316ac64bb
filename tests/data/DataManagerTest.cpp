/*
 * Tests the functions that create, reset, compare, copy, flatten, measure and free values
 * described by a type. The DSTM calls take the index that AddType returned for a type in a local
 * map, together with a raw pointer, so the memory behind the pointer must have the layout of that
 * type. The round trips read a value from bytes, write it again and compare the two texts. Other
 * tests pass null, shared or damaged input and check what the call leaves in its outputs.
 */
#include "data/DataManager.h"

#include "DebugCapture.h"
#include "data/Arrays.h"
#include "data/DefaultDataBuffer.h"
#include "mgcore/PathRef.h"
#include "qxrt/Strings.h"
#include "qxrt/Variant.h"
#include "tdcore/GCollection.h"
#include "tdcore/TDCollection.h"
#include "tdcore/TDContainerRefnum.h"
#include "tdcore/TDMeasureData.h"
#include "tdcore/TDString.h"
#include "typedesc/OldTD.h"
#include "typedesc/Table.h"
#include "typedesc/TypeText.h"

using namespace std::string_literals;

namespace {

class DataManager : public testing::Test {
protected:
    static TDImpPtr Type(const char* text) { return TypeFromText(text); }
    StartTypes types;
};

TEST_F(DataManager, DefaultValuesAreMadeFreedAndReset) {
    HandleWatch watch;
    DSTM map;
    const uint32_t index = AddType(map, Type("cluster { string, array string, i32 }"));
    // Mirrors the cluster text above field by field, since the calls reach the members through a
    // raw pointer; a changed order here would make them treat the number as a handle.
    struct {
        LStrHandle text;
        UHandle array;
        int32_t number;
    } value = {LongText("abc").Release(), TextArray({2}, {"x", "y"}).Take(), 5};
    EXPECT_EQ(0, InflateDefDataDSTM(&map, index, &value));
    EXPECT_TRUE(!value.text && !value.array && !value.number);
    // Unlike the call before, which left null in both handle fields, this one gives the array a
    // real handle.
    EXPECT_EQ(0, InflateDefDataForCINDSTM(&map, index, &value));
    EXPECT_EQ("", StrOf(value.text));
    ASSERT_TRUE(value.array);

    LStrFromPtr(&value.text, 3, "abc");
    // The string is emptied here and the result is positive. DeflateDataDSTM at the end of the
    // test goes further and must leave both handles null.
    EXPECT_LT(0, DeflateSubDataDSTM(&map, index, &value, &value + 1));
    EXPECT_EQ("", StrOf(value.text));
    LStrFromPtr(&value.text, 3, "abc");
    value.number = 7;
    EXPECT_EQ(0, ResetToDefaultDataDSTM(&map, index, &value));
    EXPECT_EQ(0, value.number);
    EXPECT_LT(0, DeflateDataDSTM(&map, index, &value, &value + 1));
    EXPECT_TRUE(!value.text && !value.array);
}

TEST_F(DataManager, TellsDefaultValues) {
    const OpenTable table;
    struct Case { const char* what; TDImpPtr type; bool expected; std::function<void(Value&)> change; };
    // The type of the argument decides how many bytes are overwritten: set(1) writes four,
    // set(1.0) writes eight, and whatever follows keeps its initial content.
    const auto set = [](auto plain) {
        return [plain](Value& value) { std::memcpy(value.Data(), &plain, sizeof plain); };
    };
    // A case without a change tests the value just as Value builds it. Some pairs differ only in
    // detail: an empty absolute path is a default but an empty relative one is not, and a queue
    // holding 1 still counts as default while a data log refnum holding 1 does not.
    const Case cases[] = {
        {"cluster", Type("cluster { i32, string }"), true, {}},
        {"cluster with a number", Type("cluster { i32, string }"), false, set(1)},
        {"repeated block", Type("array i32"), true, {}},
        {"array with a size", Type("array 2 i32"), false,
         [](Value& value) {
             // Sizes 0 and 3 describe an array without elements, yet the 3 is information that a
             // default value would not have, so the answer is false.
             const int32_t sizes[] = {0, 3};
             DSSetHandleFromBytes(static_cast<UHandle*>(value.Data()), sizes, sizeof sizes);
         }},
        {"empty string", GetStringTDR(), true,
         [](Value& value) { CopyString(nullptr, static_cast<LStrHandle*>(value.Data())); }},
        {"string", GetStringTDR(), false,
         [](Value& value) { LStrFromPtr(static_cast<LStrHandle*>(value.Data()), 1, "a"); }},
        {"empty absolute path", GetPathTDR(), true, [](Value& value) { FEmptyPath(value.As<Path>()); }},
        {"empty relative path", GetPathTDR(), false,
         [](Value& value) { FSetPathType(FEmptyPath(value.As<Path>()), kRelPathType); }},
        {"waveform", MakeFloat64WaveformTD(), true, {}},
        {"old waveform", MakeMeasureDataTD(kMDTOldFloat64Waveform).Canonical(), true, {}},
        {"time stamp", GetTimestampTDR(), false, set(1.0)},
        {"data log file", MakeDataLogRefnumTD(GetInt32TDR()), false, set(1)},
        {"queue", MakeContainerRefnumTDW(kRefnumQueue, GetInt32TDR()), true, set(1)},
        {"variant", GetVariantTDR(), true, {}},
    };
    for (const Case& c : cases) {
        Value value(c.type);
        if (c.change) c.change(value);
        // The free function and the method of the manager are asked about the same value and must
        // agree.
        EXPECT_EQ(c.expected, IsDefaultDefaultValue(c.type, value.Data())) << c.what;
        EXPECT_EQ(c.expected, GetQXDataManager()->IsDefaultDefaultValue(c.type, value.Data())) << c.what;
    }
}

TEST_F(DataManager, ABufferHoldsTheDefault) {
    const OpenTable table;
    HandleWatch watch;
    DefaultDataBuffer waveform(MakeFloat64WaveformTD()), text(MakeStringTD("", 300).Canonical()), kept(GetStringTDR());
    ASSERT_TRUE(waveform.IsValid() && text.IsValid() && kept.IsValid());
    EXPECT_TRUE(IsDefaultDefaultValue(MakeFloat64WaveformTD(), waveform.Data()));
    // The default of this string type, made with 300, comes with a handle already in place, even
    // before any text is stored.
    EXPECT_TRUE(*static_cast<LStrHandle*>(text.Data()));
    LongText taken("x");
    *static_cast<LStrHandle*>(kept.Data()) = taken.Get();
    // Until here the buffer and taken refer to the same handle. Passing false makes the buffer let
    // go without freeing it, so taken can still read the text and remains its owner.
    kept.Release(false);
    EXPECT_EQ("x", taken.Str());
}

TEST_F(DataManager, CopiesStrings) {
    LongText source("hello"), destination, same("world");
    EXPECT_EQ(0, CopyString(source.Get(), destination.Var()));
    EXPECT_EQ("hello", destination.Str());
    // A null source means an empty string: it empties an existing destination here and succeeds
    // with an unset one below. A null destination is the error, with result 1.
    EXPECT_EQ(0, CopyString(nullptr, destination.Var()));
    EXPECT_EQ("", destination.Str());
    EXPECT_EQ(1, CopyString(source.Get(), nullptr));
    LongText made;
    EXPECT_EQ(0, CopyString(nullptr, made.Var()));
    EXPECT_EQ("", made.Str());
}

TEST_F(DataManager, CopiesIntoPreallocatedArrays) {
    const PlainArray<int32_t> source({3}, {1, 2, 3});
    PlainArray<int32_t> room({4}, {9, 9, 9, 9}), missing;
    // Three numbers and the size in front need 4 + 3 * 4 = 16 bytes, so 15 is refused and 20 is
    // enough.
    EXPECT_EQ(1, CopyFlatPreallocArray(15, 4, source.Get(), room.Var(), 1, 4, 0));
    EXPECT_EQ(0, CopyFlatPreallocArray(20, 4, source.Get(), room.Var(), 1, 4, 0));
    EXPECT_EQ((std::vector<int32_t>{1, 2, 3}), room.Elements());
    // A null source sets the size to 0 but keeps the block, which the next line still reads.
    EXPECT_EQ(0, CopyFlatPreallocArray(20, 4, nullptr, room.Var(), 1, 4, 0));
    EXPECT_EQ(0, room.Sizes()[0]);
    // With 0 as the last argument a missing destination is an error; with 1 the call allocates it.
    EXPECT_EQ(1, CopyFlatPreallocArray(40, 4, source.Get(), missing.Var(), 1, 4, 0));
    EXPECT_EQ(0, CopyFlatPreallocArray(40, 4, source.Get(), missing.Var(), 1, 4, 1));
    EXPECT_EQ((std::vector<int32_t>{1, 2, 3}), missing.Elements());
    // The new block has room for 40 elements, 4 + 160 = 164 bytes, although the three copied ones
    // fill only 16.
    EXPECT_EQ(4 + 40 * 4, DSGetHandleSize(missing.Get()));
    PlainArray<int32_t> small({1}, {9});  // a block that is smaller than its owner says
    EXPECT_EQ(1, CopyFlatPreallocArray(40, 4, source.Get(), small.Var(), 1, 4, 0));
}

// Into a string and back, with and without sizes.
TEST_F(DataManager, FlattensAndUnflattens) {
    // The number in each case is how many bytes of sizes stand at the front of the saved text. A
    // string inside a cluster keeps its length whatever the flag says, so its case has 0.
    const struct { const char *type; std::string saved; uint32_t sizes; } cases[] = {
        {"array i16", "\0\0\0\2\0\1\0\2"s, 4},
        {"array 2 i16", "\0\0\0\1\0\0\0\2\0\1\0\2"s, 8},
        {"string", "\0\0\0\3abc"s, 4},
        {"cluster { i16, string }", "\0\1\0\0\0\1x"s, 0},
        {"i32", "\1\2\3\4"s, 0},
    };
    for (const auto& c : cases) {
        DSTM map;
        const uint32_t index = AddType(map, Type(c.type));
        for (const int32_t sizes : {1, 0}) {
            // Without sizes the front is cut off: "array 2 i16" loses 8 bytes and keeps 4. Reading
            // these back must still give sizes 1 and 2, so the leading dimension becomes 1 and the
            // last one takes the elements.
            const std::string text = sizes ? c.saved : c.saved.substr(c.sizes);
            Value value(Type(c.type));
            LongText rest;
            EXPECT_EQ(0, UnFlattenFromLStrDSTM(LongText(text).Get(), &map, index, value.Data(), 0, nullptr, sizes, 0,
                                               rest.Var(), 0));
            EXPECT_EQ("", rest.Str());
            EXPECT_EQ(c.saved, Saved(value.Type(), value.Data())) << c.type;
            // Starts with other text, because flattening has to replace the content of the handle
            // and not append to it.
            LongText back("what was there");
            EXPECT_EQ(0,
                      FlattenInLStrDSTM(back.Var(), &map, index, value.Data(), kRunningVersion, 0, nullptr, sizes, 0));
            EXPECT_EQ(text, back.Str()) << c.type;
            // The handle must fit exactly, 4 bytes of length plus the text; nothing of a longer
            // earlier text may remain allocated.
            EXPECT_EQ(static_cast<int64_t>(4 + text.size()), DSGetHandleSize(reinterpret_cast<UHandle>(back.Get())));
        }
    }
}

TEST_F(DataManager, HandsOutWhatFollows) {
    DSTM map;
    const uint32_t number = AddType(map, GetInt16TDR()), list = AddType(map, Type("array i32")),
                   text = AddType(map, GetStringTDR());
    const LongText source("\0\1rest!"s);
    int16_t value = 0;
    SubStringRec view;
    // With 1 as the last argument the remainder is a view into the source, here two bytes past its
    // start, so it lasts only as long as source does. With 0 it is copied into a string handle.
    EXPECT_EQ(0, UnFlattenFromLStrDSTM(source.Get(), &map, number, &value, 0, nullptr, 1, 0, &view, 1));
    EXPECT_EQ(1, value);
    EXPECT_EQ("rest!", std::string(reinterpret_cast<const char*>(view.data), view.length));
    EXPECT_EQ((*source.Get())->str + 2, view.data);

    Value array(Type("array i32"));  // without sizes; an element and three bytes
    LongText rest;
    EXPECT_EQ(0, UnFlattenFromLStrDSTM(source.Get(), &map, list, array.Data(), 0, nullptr, 0, 0, rest.Var(), 0));
    EXPECT_EQ("\0\0\0\1\0\1re"s, Saved(array.Type(), array.Data()));
    EXPECT_EQ("st!", rest.Str());

    LongText same("\0\1rest!"s);  // a loop that takes value after value from one string
    // Source and remainder are one handle, so the text must be read before the remainder is
    // written over it.
    EXPECT_EQ(0, UnFlattenFromLStrDSTM(same.Get(), &map, number, &value, 0, nullptr, 1, 0, same.Var(), 0));
    EXPECT_EQ("rest!", same.Str());

    Value empty(GetStringTDR());
    // A null source reads as an empty text, and the view of what follows it is null with length 0.
    EXPECT_EQ(0, UnFlattenFromLStrDSTM(nullptr, &map, text, empty.Data(), 0, nullptr, 0, 0, &view, 1));
    EXPECT_EQ(0, view.length);
    EXPECT_FALSE(view.data);
}

TEST_F(DataManager, AStringMayLieInTheHandleOfItsText) {
    HandleWatch watch;
    DSTM map;
    const uint32_t text = AddType(map, GetStringTDR());
    const std::string words(3000, 'w');
    // The length 3000 is 0x0BB8, stored high byte first in four bytes.
    const std::string saved = "\0\0\x0B\xB8"s + words;
    LongText same(words);
    // The value and the output are the same handle, which has to grow by four bytes while its old
    // text is still needed.
    EXPECT_EQ(0, FlattenInLStrDSTM(same.Var(), &map, text, same.Var(), kRunningVersion, 0, nullptr, 1, 0));
    EXPECT_EQ(saved, same.Str());
    LongText rest;
    EXPECT_EQ(0, UnFlattenFromLStrDSTM(same.Get(), &map, text, same.Var(), 0, nullptr, 1, 0, rest.Var(), 0));
    EXPECT_EQ(words, same.Str());

    LongText first("\0\0\0\1abcdefgh"s);
    // The value "a" goes into the handle that also holds the remainder, so "bcdefgh" has to be
    // saved before that handle is shortened.
    EXPECT_EQ(0, UnFlattenFromLStrDSTM(first.Get(), &map, text, first.Var(), 0, nullptr, 1, 0, rest.Var(), 0));
    EXPECT_EQ("a", first.Str());
    EXPECT_EQ("bcdefgh", rest.Str());
}

TEST_F(DataManager, RefusesDamagedText) {
    HandleWatch watch;
    DSTM map;
    const uint32_t index = AddType(map, Type("cluster { string, i32 }"));
    struct {
        LStrHandle text = nullptr;
        int32_t number = 0;
    } value;
    // In the first two cases the string is complete but only two bytes are left for the i32. The
    // third announces 0x7FFFFFFF characters and has one, and the last has no room even for a
    // length.
    const struct {
        std::string text;
        int32_t sizes;
    } cases[] = {{"\0\0\0\1x\0\0"s, 1}, {"\0\0\0\1x\0\0"s, 0}, {"\x7F\xFF\xFF\xFFx"s, 1}, {"", 1}};
    for (const auto& c : cases) {
        // Starts out filled, as does rest, so that the checks can see them cleared by the failing
        // call.
        SubStringRec view = {reinterpret_cast<const uint8_t*>("x"), 1, 1};
        LongText rest("old");
        const LongText source(c.text);
        EXPECT_EQ(116, UnFlattenFromLStrDSTM(source.Get(), &map, index, &value, 0, nullptr, c.sizes, 0, &view, 1));
        // Even where the string was read before the number failed, no part of the value may stay
        // behind.
        EXPECT_TRUE(!value.text && !view.data && !view.length);
        EXPECT_EQ(116, UnFlattenFromLStrDSTM(source.Get(), &map, index, &value, 0, nullptr, c.sizes, 0, rest.Var(), 0));
        EXPECT_FALSE(rest.Get());
    }
}

TEST_F(DataManager, KnowsByteOrdersAndOldVersions) {
    DSTM map;
    const uint32_t number = AddType(map, GetInt16TDR()), boolean = AddType(map, GetBooleanTDR());
    const int16_t value = 0x0102;
    // For 0x0102 order 0 puts the high byte first, 1 and 2 put the low byte first, and the unknown
    // 7 is handled like 0 with a message. Writing and reading with 7 each report once, hence two
    // messages after the loop.
    const struct { uint16_t order; std::string text; } cases[] = {{0, "\1\2"}, {1, "\2\1"}, {2, "\2\1"}, {7, "\1\2"}};
    DebugCapture capture;
    for (const auto& c : cases) {
        LongText text;
        int16_t back = 0;
        EXPECT_EQ(0, FlattenInLStrDSTM(text.Var(), &map, number, &value, kRunningVersion, 0, nullptr, 1, c.order));
        EXPECT_EQ(c.text, text.Str()) << c.order;
        EXPECT_EQ(0, UnFlattenFromLStrDSTM(text.Get(), &map, number, &back, 0, nullptr, 1, c.order, nullptr, 0));
        EXPECT_EQ(value, back);
    }
    ASSERT_EQ(2u, DebugCapture::Messages().size());
    EXPECT_EQ("Unknown endianness, assuming big endian", DebugCapture::Messages()[0].text);
    uint8_t yes = 0;
    // With bit 22 set in this argument a Boolean is read from a 16-bit word, where 0x8000 is true.
    EXPECT_EQ(
        0, UnFlattenFromLStrDSTM(LongText("\x80\0"s).Get(), &map, boolean, &yes, 1 << 22, nullptr, 1, 0, nullptr, 0));
    EXPECT_EQ(1, yes);
    // 16 Booleans to a word; without sizes nobody knows how many of the last ones count.
    Value many(Type("array bool"));
    const uint32_t booleans = AddType(map, many.Type());
    LongText rest;
    // Four bytes are two words, so 32 elements come out. The highest bit is the first element,
    // which makes 0x8000 and 0x0001 set the first and the very last one, with 30 false ones
    // between.
    EXPECT_EQ(0, UnFlattenFromLStrDSTM(LongText("\x80\0\0\1"s).Get(), &map, booleans, many.Data(), 1 << 22, nullptr, 0,
                                       0, rest.Var(), 0));
    EXPECT_EQ("\0\0\0\x20\1"s + std::string(30, '\0') + "\1", Saved(many.Type(), many.Data()));
    EXPECT_EQ("", rest.Str());
}

TEST_F(DataManager, TypeStringsGoWithTheData) {
    DSTM map;
    const TDImpPtr type = Type("cluster { i32 \"a\", string \"b\" }");
    const TDWMultiContainer huge = MakeClusterTD();
    // The names alone add up to 300 * 255 = 76,500 bytes, to get a type that is too much for a
    // type string.
    for (int i = 0; i < 300; i++) huge.AppendEltTD(MakeStringTD(std::string(255, 'n').c_str()));
    const uint32_t index = AddType(map, type), odd = AddType(map, huge.Canonical());
    Value value(type);
    LongText text;
    AutoDSHandle<> typeString;
    EXPECT_EQ(0, FlattenInLStrDSTM(text.Var(), &map, index, value.Data(), kRunningVersion, 0, typeString.Var(), 1, 0));
    TDImpPtr back;
    EXPECT_EQ(0, OldTDHandleToTDR(typeString.Get(), &back, 0));
    EXPECT_TRUE(back.IsSame(type));
    Value much(huge);
    // The type string fails with 1109, yet the data are written: 300 empty strings with four bytes
    // of length each give 1200 zero bytes.
    EXPECT_EQ(1109, FlattenInLStrDSTM(text.Var(), &map, odd, much.Data(), kRunningVersion, 0, typeString.Var(), 1, 0));
    EXPECT_EQ(std::string(1200, '\0'), text.Str());
}

TEST_F(DataManager, FlattensIntoBlocks) {
    uint8_t buffer[5] = {};
    const int32_t value = 0x01020304;
    // The result points just past the last byte written. The high byte comes first, so buffer[3]
    // holds the 4 of 0x01020304.
    EXPECT_EQ(buffer + 4, FlattenDataToBuffer(buffer, sizeof buffer, GetInt32TDR(), &value));
    EXPECT_EQ(4, buffer[3]);
    // An i32 does not fit into three bytes, and null says so.
    EXPECT_FALSE(FlattenDataToBuffer(buffer, 3, GetInt32TDR(), &value));
    const AutoDSHandle<> flat(GetQXDataManager()->FlattenToNewHandle(nullptr, GetInt32TDR(), &value, {}));
    EXPECT_EQ(4, DSGetHandleSize(flat.Get()));
    int32_t back = 0;
    MgErr err;
    EXPECT_EQ(4u, UnflattenDataFromBuffer(buffer, 5, GetInt32TDR(), &back, {}, &err));
    EXPECT_EQ(value, back);
    // The result is 4 although the block has only three bytes, so callers must look at err to
    // notice the failure.
    EXPECT_EQ(4u, UnflattenDataFromBuffer(buffer, 3, GetInt32TDR(), &back, {}, &err));
    EXPECT_EQ(116, err);
}

TEST_F(DataManager, CountsWhatValuesOccupy) {
    // Returns the number of handles and the bytes in use. The bytes include the value itself, so a
    // string costs 8 for its slot even when there is no handle behind it.
    const auto stats = [](Value& value) {
        uint64_t handles = 0, bytes = 0;
        GetQXDataManager()->GetDataStats(value.Data(), value.Type().DataSize(), value.Type(), &handles, &bytes);
        return std::pair(handles, bytes);
    };
    using Stats = std::pair<uint64_t, uint64_t>;
    Value flat(Type("cluster { i64, i64, i64 }"));
    EXPECT_EQ(Stats(0, 24), stats(flat));
    Value empty(Type("cluster { string, i32 }"));
    EXPECT_EQ(Stats(0, 12), stats(empty));
    Value text(GetStringTDR(), LongText("abcd").Release());
    EXPECT_EQ(Stats(1, 8 + 8), stats(text));
    Value numbers(Type("array i16"), PlainArray<int16_t>({3}, {1, 2, 3}).Take());
    EXPECT_EQ(Stats(1, 8 + 4 + 6), stats(numbers));
    Value texts(Type("array string"), TextArray({3}, {"ab", "", "c"}).Take());
    // The handles are the array, "ab" and "c"; the empty string has none and costs just its slot.
    // That makes 8 + 4 + 14 + 8 + 13 = 47 bytes.
    EXPECT_EQ(Stats(3, 8 + 4 + (8 + 6) + 8 + (8 + 5)), stats(texts));

    Value set(MakeSetTD(GetInt32TDR()));
    *static_cast<GSet**>(set.Data()) = NewGSet(0, GetInt32TDR(), 0);
    for (int32_t i = 0; i < 3; i++) EXPECT_EQ(0, set.As<GSet*>()->Insert(&i, kGCopy, nullptr));
    EXPECT_EQ(Stats(4, 8 + 24 + 12), stats(set));
    Value map(MakeMapTD(GetInt32TDR(), GetStringTDR()));
    *static_cast<GMap**>(map.Data()) = NewGMap(0, GetInt32TDR(), GetStringTDR(), 0);
    LongText one("x");
    int32_t key = 1;
    EXPECT_EQ(0, map.As<GMap*>()->Insert(&key, kGCopy, one.Var(), kGCopy, nullptr, nullptr));
    // The string "x" accounts for the separate + 1 among the handles and for the final 5 bytes, a
    // length of four and one character.
    EXPECT_EQ(Stats(3 + 1, 8 + 16 + 4 + 8 + 5), stats(map));
}

TEST_F(DataManager, ListsOfADataSpace) {
    HandleWatch watch;
    DSTM map;
    const uint32_t text = AddType(map, GetStringTDR()), fixed = AddType(map, MakeStringTD("", 4).Canonical());
    void* space[4] = {};
    // Each item pairs a type index with a byte offset, so the plain string lies in space[1] and
    // the other in space[0]. Only the latter gets a handle at once.
    const DataSpaceItem items[] = {{text, 8}, {fixed, 0}};
    EXPECT_EQ(0, InflateDefDataListDSTM(&map, space, items, 2));
    EXPECT_TRUE(space[0] && !space[1]);
    EXPECT_EQ(8, DeflateDataListDSTM(&map, space, items, 2));
    const uint32_t offsets[] = {16, 24};
    EXPECT_EQ(0, NewEmptyPathList(space, offsets, 2));
    EXPECT_TRUE(FIsEmptyPath(static_cast<Path>(space[2])));
    DisposePathList(space, offsets, 2);
    EXPECT_TRUE(!space[2] && !space[3]);
    space[3] = DSNewHandle(3);
    // space[2] is already null here, so the list must accept empty slots. It also has to clear
    // space[3], because the variant call below goes through the same two offsets.
    DisposeHandleList(space, offsets, 2);
    QxVariant* variant = nullptr;
    const int32_t five = 5;
    QxVariantSetContents(&variant, &five, &GetInt32TDR());
    space[2] = variant;
    DisposeVariantList(space, offsets, 2);
    EXPECT_TRUE(!space[2] && !space[3]);
    PlainArray<LStrHandle> texts({2}, {LongText("a").Release(), LongText("b").Release()});
    // Frees the elements but not the array, which keeps its two entries, now null.
    EXPECT_LT(0, DeflateArrayElements(GetStringTDR(), 1, texts.Var()));
    EXPECT_EQ((std::vector<LStrHandle>{nullptr, nullptr}), texts.Elements());
}

TEST_F(DataManager, FlattensToXML) {
    DSTM map;
    const uint32_t index = AddType(map, GetInt32TDR());
    const int32_t value = 17;
    LongText text;
    EXPECT_EQ(0, FlattenQXXMLDSTM(text.Var(), &map, index, &value));
    EXPECT_NE(std::string::npos, text.Str().find("<Val>17</Val>")) << text.Str();
}

}  // namespace
