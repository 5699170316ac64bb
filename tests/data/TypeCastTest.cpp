/*
 * Checks TypeCast, which takes the flat bytes of one value as those of another type. The fixture's
 * helpers enter both types into one map and cast between two values; with a string on one side,
 * the tests can write the bytes as literals. Flat numbers have their high byte first. The cases
 * cover round trips, input of the wrong length, values out of range, the older form of booleans,
 * resource names and casts in place.
 */
#include "data/Arrays.h"
#include "execsupp/RefObjList.h"
#include "mgcore/ServiceRegistry.h"
#include "qxrt/Strings.h"
#include "qxrt/TypedData.h"
#include "tdcore/Above.h"
#include "tdcore/TDArray.h"
#include "tdcore/TDFixedPoint.h"
#include "tdcore/TDRefnumImp.h"
#include "tdcore/TDString.h"
#include "tdcore/Values.h"
#include "typedesc/TDArrayInterface.h"
#include "typedesc/TypeText.h"

using namespace std::string_literals;

namespace {

// Given as a flag to the cast, this bit selects the older form of booleans; the other types here
// are cast without it.
constexpr uint32_t kVersion4 = 1 << 22;

class TypeCasts : public testing::Test {
protected:
    // TypeCast knows types by their index in a map, so both must be added to the same one. The
    // error is returned, not checked, because some tests expect a failure.
    static MgErr Cast(Value& source, Value& destination, uint32_t flags = 0) {
        DSTM map;
        const uint32_t from = AddType(map, source.Type()), to = AddType(map, destination.Type());
        return TypeCast(&map, from, to, source.Data(), destination.Data(), flags, nullptr);
    }
    static std::string ToText(Value& source, uint32_t flags = 0) {
        Value text(GetStringTDR());
        EXPECT_EQ(0, Cast(source, text, flags));
        // An empty result may be a null handle, which StrOf is not asked to read.
        return text.As<LStrHandle>() ? StrOf(text.As<LStrHandle>()) : "";
    }
    static MgErr FromText(const std::string& text, Value& destination, uint32_t flags = 0) {
        // Release gives up the handle, so it outlives the temporary LongText and is held by
        // source.
        Value source(GetStringTDR(), LongText(text).Release());
        return Cast(source, destination, flags);
    }
    static TDImpPtr Type(const char* text) { return TypeFromText(text); }
    // As a member it exists before the test's body starts and outlives the values declared there.
    StartTypes types;
};

// The bytes of a value, and the value that they make.
TEST_F(TypeCasts, ToBytesAndBack) {
    // An outer array or string has no length in front, as the number of bytes tells it: 6 bytes
    // make three i16. A string inside a cluster has its length in four bytes. Clusters are packed,
    // so i16 and i32 take 6 bytes. The s suffix keeps the zero bytes, at which a plain literal
    // would end.
    const struct {
        const char* type;
        std::string bytes;
    } cases[] = {
        {"i32", "\1\2\3\4"s},
        {"dbl", "\x3F\xF0\0\0\0\0\0\0"s},
        {"u8", "\xFF"s},
        {"bool", "\1"s},
        {"array i16", "\0\1\0\2\0\3"s},
        {"array dbl", std::string(24, '\1')},
        {"array u8", "abc"s},
        {"queue i32", "\0\0\1\0"s},
        {"string", "any"s},
        {"ext", std::string(16, '\0')},
        {"cluster { i16, i32 }", "\0\1\0\0\0\2"s},
        {"array cluster { i16, i32 }", "\0\1\0\0\0\2\0\3\0\0\0\4"s},
        {"cluster { string, i16 }", "\0\0\0\2ab\0\1"s},
        {"array cluster { string }",
         "\0\0\0\2ab\0\0\0\x0C"
         "abcdefghijkl"s},
    };
    for (const auto& c : cases) {
        Value value(Type(c.type));
        EXPECT_EQ(0, FromText(c.bytes, value)) << c.type;
        EXPECT_EQ(c.bytes, ToText(value)) << c.type;
    }
}

TEST_F(TypeCasts, ArraysBehindInterfacesGiveTheirElements) {
    Value array(MakeArrayInterfaceTD(1, GetInt16TDR())), none(array.Type());
    // Loading needs the count 2 in front, but the cast gives the elements without it.
    EXPECT_EQ(0, Load(array.Type(), "\0\0\0\2\0\1\0\2"s, array.Data()));
    EXPECT_EQ("\0\1\0\2"s, ToText(array));
    EXPECT_EQ("", ToText(none));
}

TEST_F(TypeCasts, TooFewAndTooManyBytes) {
    Value number(GetInt32TDR(), -1), array(Type("array i16")), cluster(Type("cluster { i16, string }"));
    // Missing bytes are taken as zeros at the low end, so two bytes give 0x01020000, and surplus
    // bytes are dropped.
    EXPECT_EQ(0, FromText("\1\2"s, number));
    EXPECT_EQ(0x01020000, number.As<int32_t>());
    EXPECT_EQ(0, FromText("\1\2\3\4\5\6"s, number));
    EXPECT_EQ(0x01020304, number.As<int32_t>());
    EXPECT_EQ(0, FromText("", number));
    EXPECT_EQ(0, number.As<int32_t>());
    // Seven bytes hold three whole i16; the last byte is left out.
    EXPECT_EQ(0, FromText("\0\1\0\2\0\3\0"s, array));
    EXPECT_EQ("\0\1\0\2\0\3"s, ToText(array));
    // The string claims five bytes but one is there, so it becomes empty without an error. In an
    // array of clusters, below, the same lack gives error 1, and the elements read completely
    // before it stay.
    EXPECT_EQ(0, FromText("\0\1\0\0\0\5a"s, cluster));
    EXPECT_EQ("\0\1\0\0\0\0"s, ToText(cluster));
    Value texts(Type("array cluster { string }"));
    EXPECT_EQ(1, FromText("\0\0\0\1a\0\0\0\5b"s, texts));
    EXPECT_EQ("\0\0\0\1a"s, ToText(texts));
}

TEST_F(TypeCasts, TypesWithoutBytes) {
    // Types without bytes accept input, ignore it and give none back.
    for (const char* type : {"void", "array cluster { void }", "cluster { void }"}) {
        Value value(Type(type));
        EXPECT_EQ(0, FromText("abc", value)) << type;
        EXPECT_EQ("", ToText(value)) << type;
    }
}

TEST_F(TypeCasts, ValuesArePinned) {
    const TDImpPtr fruit = Type("enum u8 { \"a\", \"b\", \"c\", \"d\" }");
    Value one(fruit), many(MakeArrayTD(1, fruit));
    // Four items allow 0 to 3, so 0xFF and the 4 below both become 3.
    EXPECT_EQ(0, FromText("\xFF"s, one));
    EXPECT_EQ(3, one.As<uint8_t>());
    EXPECT_EQ(0, FromText("\1\4\xFF"s, many));
    EXPECT_EQ("\1\3\3"s, ToText(many));

    const TDWFixedPoint fixed = MakeFixedPointTD();
    fixed->SetEncoding(true, 8, 8);
    // Signed, 8 bits wide, with whole steps from -10 to 10: 0xFE is -2 and fits, 0x7F is 127 and
    // becomes 10, 0x80 is -128 and becomes -10.
    fixed->SetRange(8, 8, FXP::FromInt64(-10), FXP::FromInt64(10), FXP::One());
    Value narrow(fixed.Canonical());
    const struct {
        std::string bytes;
        int64_t expected;
    } cases[] = {{"\xFE"s, -2}, {"\5"s, 5}, {"\x7F"s, 10}, {"\x80"s, -10}};
    for (const auto& c : cases) {
        EXPECT_EQ(0, FromText(c.bytes, narrow));
        EXPECT_EQ(c.expected, narrow.As<int64_t>());
    }
    // The last case left -10, which is 0xF6 in 8 bits. It comes first, and zeros fill the rest of
    // the 8 bytes.
    EXPECT_EQ("\xF6\0\0\0\0\0\0\0"s, ToText(narrow));
}

TEST_F(TypeCasts, NewValuesHaveNotOverflowed) {
    const TDWFixedPoint fixed = MakeFixedPointTD();
    fixed->SetEncodingFlags(fixed->EncodingFlags() | TDFixedPointImp::kIncludeOverflow);
    Value numbers(MakeArrayTD(1, fixed.Canonical()));
    // Computed anew at each use, since a cast may move the array. It points one element behind the
    // first, so 16 zero bytes must give at least two elements.
    const auto last = [&] {
        return ArrayElts(numbers.Type(), numbers.As<UHandle>()) + GetEltTDRFromContainer(numbers.Type()).DataSize();
    };
    EXPECT_EQ(0, FromText(std::string(16, '\0'), numbers));
    // The second cast writes into the array that already carries this mark, and must clear it.
    SetFixedPointOverflow(fixed, last(), true);
    EXPECT_EQ(0, FromText(std::string(16, '\0'), numbers));
    EXPECT_FALSE(GetFixedPointOverflow(fixed, last()));
}

TEST_F(TypeCasts, BooleansOfVersion4) {
    // In the old form a single boolean is a 16-bit word whose top bit counts, so 0x7FFF is false.
    // Arrays are packed from the top bit into such words: 18 times true gives FFFF and C000. In
    // reverse, the one byte 0xA0 is filled up to a word and gives 16 booleans, of which the first
    // and third are true.
    Value yes(GetBooleanTDR(), uint8_t{1}),
        many(Type("array bool"), PlainArray<uint8_t>({18}, std::vector<uint8_t>(18, 1)).Take());
    EXPECT_EQ("\1"s, ToText(yes));
    EXPECT_EQ("\x80\0"s, ToText(yes, kVersion4));
    EXPECT_EQ("\xFF\xFF\xC0\0"s, ToText(many, kVersion4));
    EXPECT_EQ(0, FromText("\x7F\xFF"s, yes, kVersion4));
    EXPECT_EQ(0, yes.As<uint8_t>());
    EXPECT_EQ(0, FromText("\xA0"s, many, kVersion4));
    EXPECT_EQ("\1\0\1\0\0\0\0\0\0\0\0\0\0\0\0\0"s, ToText(many));
}

TEST_F(TypeCasts, BetweenNumbersAndIntoFixedRoom) {
    Value real(GetFloat32TDR(), 1.0f), word(GetUInt32TDR()), wide(Type("array u8"));
    EXPECT_EQ(0, Cast(real, word));
    // The bits of 1.0f are carried over; the number is not converted to 1.
    EXPECT_EQ(0x3F800000u, word.As<uint32_t>());
    EXPECT_EQ(0, Cast(real, wide));
    EXPECT_EQ("\x3F\x80\0\0"s, ToText(wide));
    // Strings and pictures limited to 2 bytes keep the first two of the four without an error.
    Value bounded(MakeStringTD("", 2).Canonical());
    EXPECT_EQ(0, Cast(real, bounded));
    EXPECT_EQ("\x3F\x80"s, StrOf(bounded.As<LStrHandle>()));
    Value picture(MakePictTD(nullptr, 2).Canonical());
    EXPECT_EQ(0, Cast(real, picture));
    EXPECT_EQ("\x3F\x80"s, StrOf(picture.As<LStrHandle>()));
    Value matrix(Type("array 2 u8"));
    // Four bytes do not tell how they divide into rows and columns, so two dimensions are refused.
    EXPECT_EQ(1, Cast(real, matrix));
}

TEST_F(TypeCasts, ResourcesGoByTheirNames) {
    ASSERT_EQ(0, GetRefObjListService()->Acquire());
    const TDImpPtr visa = NewRefnumTDOfKind(kRefnumVisa).Canonical();
    ASSERT_TRUE(visa.IsTagRefnum());
    Value port(visa), found(visa);
    // The bytes of such a refnum are its name, so casting it to the same type must find the same
    // refnum again, and text becomes the refnum with that name.
    EXPECT_EQ(0, FindTagRefnum(visa, *LongText("COM5"), port.Data()));
    EXPECT_EQ("COM5", ToText(port));
    EXPECT_EQ(0, Cast(port, found));
    EXPECT_EQ(port.As<uint64_t>(), found.As<uint64_t>());
    EXPECT_EQ(0, FromText("task", found));
    EXPECT_EQ("task", ToText(found));
    Value none(GetInt64TDR());  // no name
    EXPECT_EQ(0, Cast(none, found));
    EXPECT_EQ(0u, found.As<uint64_t>());
    GetRefObjListService()->Release();
}

// Compiled code does that with values that nobody needs any more.
TEST_F(TypeCasts, TheResultMayTakeThePlaceOfItsSource) {
    std::string bytes;
    // Forty pieces of five bytes, each a length of 1 and one character, can be read as strings as
    // well as plain numbers. The 200 bytes make 25 dbl, but 12 cdb with 8 left over.
    for (char i = 1; i <= 40; i++) bytes += "\0\0\0\1"s + i;
    const TDImpPtr three = MakeArrayTDWithDims(1, GetInt16TDR());
    three.SetDimSize(0, 3);
    const TDImpPtr types[] = {Type("array dbl"),
                              Type("array cdb"),
                              Type("array u8"),
                              Type("string"),
                              Type("array cluster { string }"),
                              Type("array string"),
                              Type("cluster { string }"),
                              MakeStringTD("", 2).Canonical(),
                              three.Canonical()};
    for (const TDImpPtr& to : types)
        for (const char* from : {"string", "array u8"}) {
            Value expected(to), source(Type(from));
            ASSERT_EQ(0, FromText(bytes, expected)) << &to - types;
            ASSERT_EQ(0, FromText(bytes, source));
            DSTM map;
            const uint32_t sourceIndex = AddType(map, source.Type()), index = AddType(map, expected.Type());
            // Takes the handle out of source and zeroes it there, so that source does not free
            // what the cast replaces. Each target type is a single handle wide, so the result fits
            // into the same place.
            UHandle place = source.As<UHandle>();
            std::memset(source.Data(), 0, sizeof place);
            // Source and destination are one address, so the bytes must be read before the old
            // content goes. The result has to save like the one cast from a separate source.
            EXPECT_EQ(0, TypeCast(&map, sourceIndex, index, &place, &place, 0, nullptr));
            EXPECT_EQ(Saved(expected.Type(), expected.Data()), Saved(expected.Type(), &place)) << from << &to - types;
            // No Value owns place, so its content is freed by hand.
            expected.Type().DeflateDataEx(&place, true);
        }
}

TEST_F(TypeCasts, NoSourceGivesTheDefault) {
    DSTM map;
    const uint32_t index = AddType(map, GetStringTDR());
    // Starts with content, so the null handle afterwards shows that the default was really stored.
    LStrHandle text = LongText("abc").Release();
    EXPECT_EQ(0, TypeCast(&map, index, index, nullptr, &text, 0, nullptr));
    EXPECT_FALSE(text);
}

}  // namespace
