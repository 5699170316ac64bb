/*
 * Checks writing typed values as JSON and reading them back, by way of a type map and an index
 * into it. The helpers return either the JSON or the error number as a string, so one expected
 * text covers both outcomes. Most reading cases go through a round trip that also repeats the read
 * without a target, which must give the same result. The cases cover number ranges, the shape of
 * arrays, the names of cluster members and paths into a text. A fuzzed run at the end checks that
 * damaged texts leave valid data behind.
 */
#include "data/JSONText.h"

#include <cmath>
#include <limits>

#include "Arrays.h"
#include "DebugCapture.h"
#include "Fuzz.h"
#include "XMLValues.h"
#include "dataformats/JSONGenerator.h"
#include "execsys/GencodeCallbacksRegistry.h"
#include "gencode/CallbackModules.h"
#include "qxrt/Strings.h"
#include "tdcore/NamedTypes.h"
#include "tdcore/TDArray.h"
#include "tdcore/TDCluster.h"
#include "typedesc/DSTM.h"

using namespace std::string_literals;

namespace {

// The members are filled by position: {1} turns on nullAsDefault, {0, 1} turns on strict and {0,
// 0, 0} also takes away the extended numbers, which are otherwise allowed.
struct Flags {
    uint8_t nullAsDefault = 0, strict = 0, extended = 1;
};

class JSONTextTest : public testing::Test {
protected:
    // Leaving out the flag allows NaN and Infinity, so a null pointer is passed for extended and a
    // pointer to 0 otherwise. After an error the text must still be null, and its number is
    // returned instead.
    static std::string Write(const TDImpPtr& type, const void* data, bool extended = true) {
        DSTM map;
        uint32_t index;
        EXPECT_EQ(0, map.AddTD(type, 0, &index));
        LongText text;
        const uint8_t flag = extended;
        const MgErr err =
            FlattenJSONDSTM(&map, text.Var(), static_cast<int32_t>(index), data, extended ? nullptr : &flag);
        EXPECT_EQ(err != 0, !text);
        return err ? std::to_string(err) : text.Str();
    }
    template <class T>
    static std::string WriteIn(const TDImpPtr& type, const T& value,
                               bool extended = true) {  // in a cluster, without its braces
        // A bare number is refused at the top level, so the value is wrapped in a cluster with one
        // member, whose data is just the value itself.
        const TDImpPtr cluster = (MakeClusterTD() << Named(type, "v")).Canonical();
        const std::string text = Write(cluster, &value, extended);
        // For {"v":5}, which has 7 characters, this takes 7 - 6 = 1 character from position 5, the
        // "5". An error number does not start that way and is returned whole.
        return text.starts_with("{\"v\":") ? text.substr(5, text.size() - 6) : text;
    }
    // A null data pointer only checks the text, and a null path stands for the whole text.
    static MgErr Read(const std::string& text, const TDImpPtr& type, void* data, const Flags& flags = {},
                      const UHandle* path = nullptr) {
        DSTM map;
        uint32_t index;
        EXPECT_EQ(0, map.AddTD(type, 0, &index));
        const LongText source(text);
        const LStrHandle handle = source.Get();
        return UnFlattenJSONDSTM(&map, static_cast<int32_t>(index), data, &handle, path, &flags.nullAsDefault,
                                 &flags.strict, &flags.extended);
    }
    // The value that was read, or the error.
    static std::string Again(const std::string& text, const TDImpPtr& type, const Flags& flags = {}) {
        // Uses the generator directly to write the result, because bare values are allowed there,
        // unlike in FlattenJSONDSTM.
        Value value(type);
        const MgErr err = Read(text, type, value.Data(), flags);
        EXPECT_EQ(err, Read(text, type, nullptr, flags));  // a check finds the same
        if (err) return std::to_string(err);
        JSONGenerator generator;
        generator.AllowExtendedValues(true);
        JSONWriteValue(true, generator, type, value.Data());
        return std::string(generator.Text());
    }
    static TDImpPtr Pair(const char* first, const char* second) {
        return (MakeClusterTD() << Named(GetInt32TDR(), first) << Named(GetStringTDR(), second)).Canonical();
    }

private:
    StartTypes m_types;
};

TEST_F(JSONTextTest, ValuesAreWritten) {
    constexpr double kInfinite = std::numeric_limits<double>::infinity();
    EXPECT_EQ("-128", WriteIn(GetInt8TDR(), int8_t{-128}));
    EXPECT_EQ("18446744073709551615", WriteIn(GetUInt64TDR(), UINT64_MAX));
    // The float is widened to double before it is written, so the digits show the value it really
    // holds and not 0.1.
    EXPECT_EQ("0.10000000149011611938", WriteIn(GetFloat32TDR(), 0.1f));
    EXPECT_EQ("NaN", WriteIn(GetFloat64TDR(), std::nan("")));
    EXPECT_EQ("-Infinity", WriteIn(GetFloat64TDR(), -kInfinite));
    EXPECT_EQ("-375010", WriteIn(GetFloat64TDR(), std::nan(""), false));
    EXPECT_EQ("-375011", WriteIn(GetFloatExtTDR(), static_cast<long double>(kInfinite), false));
    EXPECT_EQ("0", WriteIn(GetFloatExtTDR(), 0.0L));
    // Extended numbers get five decimals, and a small one an exponent: 0.0000012345 becomes
    // 1.23450E-6. Zero is written as a plain 0.
    EXPECT_EQ("3.14159", WriteIn(GetFloatExtTDR(), 3.14159265L));
    EXPECT_EQ("100.00000", WriteIn(GetFloatExtTDR(), 100.0L));
    EXPECT_EQ("1.23450E-6", WriteIn(GetFloatExtTDR(), 0.0000012345L));
    EXPECT_EQ("true", WriteIn(GetBooleanTDR(), uint8_t{4}));
    EXPECT_EQ("\"\"", WriteIn(GetStringTDR(), LStrHandle{}));
    // The s suffix keeps the part behind the zero byte, which would otherwise end the text. The
    // slash stays unescaped.
    EXPECT_EQ("\"a/b\\t\\u0000\\u001F\\\"\"", WriteIn(GetStringTDR(), LongText("a/b\t\0\x1F\""s).Get()));
    // The literal is split because "a" would otherwise be read as another hex digit of the escape.
    EXPECT_EQ("\"\xC3\xBF" "a\"", WriteIn(GetStringTDR(), LongText("\xFF" "a").Get()));  // tests run without a locale
    EXPECT_EQ("\"?!\"", WriteIn(GetStringTDR(), LongText("\xF4\x90\x80\x80!").Get()));   // beyond the last character
    // These types have no JSON form and are refused. The array gives 16 zero bytes as storage,
    // although the data should not matter for the error.
    for (const TDImpPtr& type :
         {GetPathTDR(), GetVariantTDR(), XMLKinds::Enum(kTCUInt8, {"a"}), GetComplex64TDR(), GetTimestampTDR()})
        EXPECT_EQ("-375000", WriteIn(type, std::array<uint64_t, 2>{}));
    EXPECT_EQ("-375001", Write(GetInt32TDR(), ""));
}

TEST_F(JSONTextTest, ClustersNeedAllNamesOrNone) {
    const struct {
        int32_t number;
        LStrHandle text;
    } record{5, nullptr};
    EXPECT_EQ("{\"a\":5,\"b\":\"\"}", Write(Pair("a", "b"), &record));
    // Names that differ only in case are different names.
    EXPECT_EQ("{\"x\":5,\"X\":\"\"}", Write(Pair("x", "X"), &record));
    // Without names the members are called by their position. A mixture of named and unnamed
    // members is refused, as are two equal names, since a reader could not tell them apart.
    EXPECT_EQ("{\"0\":5,\"1\":\"\"}", Write(Pair("", ""), &record));
    EXPECT_EQ("{\"a\\\"\":5,\"b\":\"\"}", Write(Pair("a\"", "b"), &record));
    for (const TDImpPtr& type : {Pair("a", ""), Pair("", "b"), Pair("x", "x")})
        EXPECT_EQ("-375002", Write(type, &record));
    EXPECT_EQ("{}", Write(GetEmptyClusterTDR(), &record));
}

TEST_F(JSONTextTest, ArraysAreNested) {
    const TDImpPtr flags = MakeArrayTD(1, GetBooleanTDR()), matrix = MakeArrayTD(2, GetInt32TDR());
    PlainArray<uint8_t> two({2}, {1, 0});
    EXPECT_EQ("[true,false]", Write(flags, two.Var()));
    // These three have no elements but differ in shape: 3 by 0 gives three empty rows, 0 by 5
    // gives no row, and an array without a handle gives [[]].
    PlainArray<int32_t> numbers({2, 2}, {1, 2, 3, 4}), flat({3, 0}, {}), none(2), zero({0, 5}, {});
    EXPECT_EQ("[[1,2],[3,4]]", Write(matrix, numbers.Var()));
    EXPECT_EQ("[[],[],[]]", Write(matrix, flat.Var()));
    EXPECT_EQ("[[]]", Write(matrix, none.Var()));
    EXPECT_EQ("[]", Write(matrix, zero.Var()));
    TDImpPtr deep = GetInt32TDR();
    // 127 nested clusters are still written, and one more gives -1. Each has a single member, so
    // one int32 is enough data for the whole nest.
    for (int i = 0; i < 127; i++) deep = (MakeClusterTD() << deep).Canonical();
    const int32_t number = 1;
    EXPECT_TRUE(Write(deep, &number).starts_with("{\"0\":{"));
    EXPECT_EQ("-1", Write((MakeClusterTD() << deep).Canonical(), &number));
}

TEST_F(JSONTextTest, NumbersMustFit) {
    // Fractions are cut toward zero before the range is checked, so 255.5 fits a uint8 as 255 and
    // -0.5 as 0, but 256 and -1 do not. A number too large for its float type is an error, while
    // one too small, such as 1e-999, becomes 0. Infinity for an integer is out of range, NaN is of
    // the wrong kind. Broken syntax is reported before a mismatch of types, as for [1,].
    const struct {
        const char* text;
        const TDImpPtr& type;
        const char* expected;
    } cases[] = {
        {"5", GetInt32TDR(), "5"},
        {"5.7", GetInt32TDR(), "5"},
        {"-2.9", GetInt32TDR(), "-2"},
        {"1e2", GetInt32TDR(), "100"},
        {"-0", GetInt32TDR(), "0"},
        {"2147483648", GetInt32TDR(), "-375012"},
        {"1e10", GetInt32TDR(), "-375012"},
        {"2147483647.9", GetInt32TDR(), "2147483647"},
        {"-1", GetUInt8TDR(), "-375012"},
        {"-0.5", GetUInt8TDR(), "0"},
        {"255.5", GetUInt8TDR(), "255"},
        {"256", GetUInt8TDR(), "-375012"},
        {"9223372036854775808", GetInt64TDR(), "-375012"},
        {"9.3e18", GetInt64TDR(), "-375012"},
        {"18446744073709551615", GetUInt64TDR(), "18446744073709551615"},
        {"18446744073709551616", GetUInt64TDR(), "-375012"},
        {"-1", GetUInt64TDR(), "-375012"},
        {"1.8e19", GetUInt64TDR(), "18000000000000000000"},
        {"1.9e19", GetUInt64TDR(), "-375012"},
        {"-9223372036854775809", GetUInt64TDR(), "-375012"},
        {"1e999", GetFloat64TDR(), "-375012"},
        {"1e39", GetFloat32TDR(), "-375012"},
        {"1e-999", GetFloat64TDR(), "0"},
        {"0.5", GetFloat32TDR(), "0.5"},
        {"1e400", GetFloatExtTDR(), "1.00000E+400"},
        {"NaN", GetFloat64TDR(), "NaN"},
        {"-Infinity", GetFloatExtTDR(), "-Infinity"},
        {"Infinity", GetInt32TDR(), "-375012"},
        {"NaN", GetInt32TDR(), "-375005"},
        {"\"1\"", GetInt32TDR(), "-375005"},
        {"1", GetBooleanTDR(), "-375005"},
        {"null", GetBooleanTDR(), "-375005"},
        {"true", GetBooleanTDR(), "true"},
        {"1", GetStringTDR(), "-375005"},
        {"\"a\\u0000b\"", GetStringTDR(), "\"a\\u0000b\""},
        {"1", GetPathTDR(), "-375000"},
        {"\"Z\\u00FCrich\"", GetStringTDR(), "\"Z\xC3\xBCrich\""},
        {"", GetInt32TDR(), "-375003"},
        {"[1,]", GetInt32TDR(), "-375003"},
    };
    for (const auto& c : cases) EXPECT_EQ(c.expected, Again(c.text, c.type)) << c.text;
    // Without extended numbers the word itself is the error, even where the target is an integer.
    const Flags plain{0, 0, 0};
    EXPECT_EQ("-375010", Again("NaN", GetFloat64TDR(), plain));
    EXPECT_EQ("-375011", Again("Infinity", GetInt32TDR(), plain));
    // The zero byte belongs to the text by its length, so it counts as something left over after
    // the number.
    EXPECT_EQ(-375003, Read("1\0"s, GetInt32TDR(), nullptr));
}

TEST_F(JSONTextTest, ArraysMustBeRectangular) {
    const TDImpPtr matrix = MakeArrayTD(2, GetInt32TDR()), texts = MakeArrayTD(1, GetStringTDR());
    for (const char* same : {"[[1,2],[3,4]]", "[[]]"}) EXPECT_EQ(same, Again(same, matrix));
    // Rows of different length, or a number where a row should be, give -375009. Where the nesting
    // itself has the wrong depth, the error is -375008.
    EXPECT_EQ("-375009", Again("[[1,2],[3]]", matrix));
    EXPECT_EQ("-375009", Again("[[1,2],3]", matrix));
    for (const char* bad : {"[1,2]", "[[[1]]]"}) EXPECT_EQ("-375008", Again(bad, matrix)) << bad;
    for (const char* empty : {"[]", "[[],[]]"})
        EXPECT_EQ("[[]]", Again(empty, matrix)) << empty;  // as arrays without elements are written
    EXPECT_EQ("-375005", Again("{}", matrix));
    EXPECT_EQ("-375009", Again("[[[1]],[2]]", MakeArrayTD(3, GetInt32TDR())));
    // A byte order mark and white space between the parts are skipped, and 3.5 is cut to 3.
    EXPECT_EQ("[1,-2,3]", Again("\xEF\xBB\xBF [ 1 ,-2\n,\t3.5 ] ", MakeArrayTD(1, GetInt32TDR())));
    // Null leaves an element empty, whatever was there before.
    Value value(texts);
    ASSERT_EQ(0, Read("[\"a\",\"b\"]", texts, value.Data()));
    ASSERT_EQ(0, Read("[null,\"c\"]", texts, value.Data(), {1}));
    EXPECT_EQ("[\"\",\"c\"]", Write(texts, value.Data()));
    ASSERT_EQ(0, Read("[]", texts, value.Data()));
    // An empty array leaves no handle behind, even though the value held one before.
    EXPECT_EQ(nullptr, value.As<UHandle>());
    Value pairs(MakeArrayTD(1, Pair("a", "b")));
    ASSERT_EQ(0, Read("[{\"a\":1,\"b\":\"x\"}]", pairs.Type(), pairs.Data()));
    // Elements are cleared before they are read, so null members become 0 and "". In a cluster
    // outside an array, a null keeps the old member instead.
    ASSERT_EQ(0, Read("[{\"a\":null,\"b\":null}]", pairs.Type(), pairs.Data(), {1}));
    EXPECT_EQ("[{\"a\":0,\"b\":\"\"}]", Write(pairs.Type(), pairs.Data()));
}

TEST_F(JSONTextTest, ArraysWithALimitForgetWhatTheyHeld) {
    // A limit of 2 lets the array shrink to nothing. A fixed size of 2 cannot, so the old 5 and 6
    // must give way to zeros.
    for (const auto& [limit, empty] : {std::pair{2, "[]"}, {TDArrayBaseImp::Fixed(2), "[0,0]"}}) {
        const TDImpPtr type = MakeArrayTDWithDims(1, GetInt32TDR());
        ASSERT_EQ(0, type.SetDimSize(0, limit));
        Value value(type.Canonical());
        EXPECT_EQ(0, Read("[5,6]", value.Type(), value.Data()));
        EXPECT_EQ(0, Read("[]", value.Type(), value.Data()));
        EXPECT_EQ(empty, Write(value.Type(), value.Data()));
    }
}

TEST_F(JSONTextTest, TextsKeepTheLengthOfTheirType) {
    const TDImpPtr limited = MakeStringTD(nullptr, 2), fixed = MakeStringTD(nullptr, TDArrayBaseImp::Fixed(4));
    // A limit of 2 only cuts, so "hello" becomes "he". A fixed length of 4 also fills up with zero
    // bytes, so "a" gets three of them and null gives four.
    EXPECT_EQ("[\"he\",\"\"]", Again("[\"hello\",null]", MakeArrayTD(1, limited), {1}));
    EXPECT_EQ("[\"hell\",\"a\\u0000\\u0000\\u0000\",\"\\u0000\\u0000\\u0000\\u0000\"]",
              Again("[\"hello\",\"a\",null]", MakeArrayTD(1, fixed), {1}));
}

TEST_F(JSONTextTest, ClustersFindTheirMembers) {
    const TDImpPtr type = Pair("a", "b");
    const std::string all = "{\"a\":1,\"b\":\"x\"}";
    EXPECT_EQ(all, Again(all, type));
    // Order does not matter and the unknown "c" is skipped. The first "b" counts; the second is a
    // number and would be an error if it were read into the string.
    EXPECT_EQ(all, Again("{\"b\":\"x\",\"c\":[{}],\"a\":1,\"b\":2}", type));
    EXPECT_EQ("-375006", Again("{\"a\":1}", type));
    // The strict flag makes a member that the type does not know an error.
    EXPECT_EQ("-375007", Again("{\"a\":1,\"b\":\"x\",\"c\":0}", type, {0, 1}));
    EXPECT_EQ("-375005", Again("{\"a\":null,\"b\":\"x\"}", type));
    EXPECT_EQ("-375002", Again(all, Pair("a", "")));
    Value value(type);
    ASSERT_EQ(0, Read(all, type, value.Data()));
    // The null leaves "a" at the 1 of the read before, although nulls are allowed as defaults.
    ASSERT_EQ(0, Read("{\"a\":null,\"b\":\"y\"}", type, value.Data(), {1}));
    EXPECT_EQ("{\"a\":1,\"b\":\"y\"}", Write(type, value.Data()));
}

TEST_F(JSONTextTest, PathsLeadToOneValue) {
    const std::string text = "{\"a\":[10,20,30],\"\":7}";
    // Returns the number found or the error code. The two cannot be mixed up because the numbers
    // in the text are positive and the errors negative.
    const auto at = [&](const std::vector<const char*>& steps) {
        LStrArrayHandle path = nullptr;
        LStrArraySetSize(&path, static_cast<int32_t>(steps.size()));
        // The string is released into the array, which holds it from then on.
        for (size_t i = 0; i < steps.size(); i++) (*path)->elt[i] = LongText(steps[i]).Release();
        int32_t number = 0;
        const MgErr err = Read(text, GetInt32TDR(), &number, {}, reinterpret_cast<UHandle*>(&path));
        LStrArraySetSize(&path, 0);
        return err ? err : number;
    };
    EXPECT_EQ(20, at({"a", "1"}));
    // Leading digits are enough for an index, so "1x" is element 1. An empty step is a valid name
    // in an object but no index into an array.
    EXPECT_EQ(20, at({"a", "1x"}));
    EXPECT_EQ(7, at({""}));
    // Fails for an index past the end, an unknown name, an empty, overlong or negative index, and
    // a step below a plain number.
    for (const std::vector<const char*>& nowhere :
         {std::vector<const char*>{"a", "3"}, {"x"}, {"a", ""}, {"a", "00000000001"}, {"a", "-1"}, {"a", "0", "0"}})
        EXPECT_EQ(-375004, at(nowhere));
}

TEST_F(JSONTextTest, CompiledCodeFindsTheRoutines) {
    // Compiled code finds the routines by module and position, so the writer has to stay at 0 and
    // the reader at 1.
    EXPECT_EQ(49, gencode::GetJSONCallbacks()->GetModuleID());
    EXPECT_EQ(ROUTINE(FlattenJSONDSTM), gencode::GetJSONCallbacks()->GetRoutine(0));
    EXPECT_EQ(ROUTINE(UnFlattenJSONDSTM), gencode::GetJSONCallbacks()->GetRoutine(1));
}

TEST_F(JSONTextTest, FuzzedTextsDoNoHarm) {
    const TDImpPtr type =
        (MakeClusterTD() << Named(MakeArrayTD(2, GetFloat64TDR()), "m") << Named(MakeArrayTD(1, Pair("a", "b")), "r")
                         << Named(GetUInt64TDR(), "u") << Named(GetFloatExtTDR(), "e") << Named(GetBooleanTDR(), "f"))
            .Canonical();
    const std::string good =
        R"({"m":[[1.5,-2e3],[NaN,0]],"r":[{"a":1,"b":"x\u00e4\n"},{"a":-1,"b":""}],"u":18446744073709551615,"e":1e-999,"f":true})";
    ASSERT_EQ(0, Read(good, type, nullptr));
    EXPECT_LT(0u, Fuzz(5000, [&](FuzzRandom& random) {
        std::string text = good;
        // Starting from 0 to 3 and running up to 4 makes between one and four edits.
        for (uint32_t i = random() % 4; i < 4; i++) {
            const size_t at = random() % text.size(), length = random() % 12;
            switch (random() % 3) {
                case 0: text.erase(at, length); break;
                // The literal has 14 characters, so the 15th choice is its closing zero byte,
                // which puts a zero into the text as well.
                case 1: text[at] = "[]{}\",:\\u0e-.\xC3"[random() % 15]; break;
                default: text.insert(at, good.substr(random() % good.size(), length)); break;
            }
            // An empty text would make the next remainder a division by zero.
            if (text.empty()) text = "[";
        }
        Value value(type);
        // The result is ignored because either outcome is fine. What matters is that the data is
        // valid afterwards, also when the read stopped halfway.
        Read(text, type, value.Data(), {static_cast<uint8_t>(random() & 1)});
        EXPECT_EQ(0u, type.VerifyData(value.Data()));
    }));
}

}  // namespace
