/*
 * Checks the text functions that programs call: tables, tokens, parts of strings, sorting, numbers
 * and dates. Inputs are built as handles or plain bytes, a function writes into a LongText, an
 * array handle or a number, and the test compares the result along with the error code or the
 * place where reading stopped. Functions that work on typed data get a DSTM and an index that
 * AddType made in it. The decimal point and the locale variables outlast a single call, so the
 * tests that change them set them back.
 */
#include "qxrt/TextFunctions.h"

#include <gtest/gtest.h>

#include <cmath>
#include <thread>
#include <vector>

#include "DebugCapture.h"
#include "LocaleFolder.h"
#include "QXManager/TimeManager.h"
#include "Texts.h"
#include "mgcore/Strings.h"
#include "qxrt/FileIO.h"
#include "qxrt/Numerics.h"
#include "tdcore/TDArray.h"
#include "tdcore/TDFixedPoint.h"
#include "typedesc/DSTM.h"

// The C library looks for the time zone behind a lock of its own, which the thread sanitizer doesn't see.
extern "C" __attribute__((visibility("default"))) const char* __tsan_default_suppressions() {
    // The sanitizer's runtime finds this function by its name, which needs C linkage and default
    // visibility. It then drops race reports that have tzset in a stack.
    return "race:tzset";
}

namespace {

const uint8_t* Bytes(const std::string& text) {
    return reinterpret_cast<const uint8_t*>(text.data());
}
int32_t Size(const std::string& text) {
    return static_cast<int32_t>(text.size());
}

// Owns an array of strings for the length of a test. The destructor shrinks the array to nothing,
// so a copy would release the same handle twice; that is why copying is deleted.
class Texts {
public:
    Texts(std::initializer_list<const char*> texts) {
        // The array gets its full size first, because CToLHStr writes through the address of an
        // element that must already exist.
        LStrArraySetSize(&m_array, static_cast<int32_t>(texts.size()));
        size_t i = 0;
        for (const char* text : texts) CToLHStr(text, &(*m_array)->elt[i++]);
    }
    ~Texts() { LStrArraySetSize(&m_array, 0); }
    Texts(const Texts&) = delete;
    Texts& operator=(const Texts&) = delete;
    UHandle Get() const { return reinterpret_cast<UHandle>(m_array); }
    LStrHandle* Elements() const { return (*m_array)->elt; }

private:
    LStrArrayHandle m_array = nullptr;
};

// The index only has a meaning together with the table it came from, so both go to the functions
// under test. A failed AddTD is reported, but the test goes on with index 0 unless the call has
// set another.
uint32_t AddType(DSTM& types, const TDImpPtr& type) {
    uint32_t index = 0;
    EXPECT_EQ(0, types.AddTD(type.Canonical(), 0, &index));
    return index;
}

// Each case is written as text and read back with the same format and delimiter, so both
// directions must agree on sizes and elements. An empty delimiter stands for a tab. From three
// dimensions on, each page has a line with its indices in front and an empty line behind.
TEST(TableTextTest, TablesGoThereAndBack) {
    const struct {
        const char *name, *format, *delimiter;
        std::vector<int32_t> sizes, elements;
        const char* text;
    } cases[] = {
        {"vector", "%d", ";", {3}, {1, 2, 3}, "1;2;3\n"},
        {"matrix", "%d", "", {2, 3}, {1, 2, 3, 4, 5, 6}, "1\t2\t3\n4\t5\t6\n"},
        {"pages", "%d", ", ", {2, 1, 2}, {1, 2, 3, 4}, "[0, 0, 0]\n1, 2\n\n[1, 0, 0]\n3, 4\n\n"},
        {"more pages",
         "%d",
         "",
         {2, 2, 1, 1},
         {1, 2, 3, 4},
         "[0, 0, 0, 0]\n1\n\n[0, 1, 0, 0]\n2\n\n[1, 0, 0, 0]\n3\n\n[1, 1, 0, 0]\n4\n\n"},
    };
    for (const auto& c : cases) {
        DSTM types;
        const auto nDims = static_cast<uint32_t>(c.sizes.size());
        const uint32_t type = AddType(types, MakeArrayTD(nDims, GetInt32TDR()));
        // SliceRec is followed by as many dimensions as the array has, so the storage has room for
        // the pointer and four of them, the most that a case uses.
        alignas(SliceRec) uint8_t storage[sizeof(uint8_t*) + 4 * sizeof(SubArrayDim)];
        auto* view = reinterpret_cast<SliceRec*>(storage);
        view->data = const_cast<uint8_t*>(reinterpret_cast<const uint8_t*>(c.elements.data()));
        int64_t stride = 4;
        // Strides grow from the last dimension to the first. For sizes {2, 3} the columns get 4
        // bytes and the rows 3 * 4 = 12.
        for (size_t i = nDims; i-- > 0; stride *= c.sizes[i]) view->dims[i] = {c.sizes[i], stride};
        LongText text;
        EXPECT_EQ(
            0, ArrayToTable(view, &types, type, 2, Bytes(c.format), text.Var(), Size(c.delimiter), Bytes(c.delimiter)));
        EXPECT_EQ(c.text, text.Str()) << c.name;

        UHandle array = nullptr;
        EXPECT_EQ(0, TableToArray(Size(c.text), Bytes(c.text), 2, Bytes(c.format), &types, type, &array,
                                  Size(c.delimiter), c.delimiter, 0));
        // The array starts with one int32 per dimension and the elements follow directly, so a {2,
        // 3} matrix reads 2, 3, 1, 2, 3, 4, 5, 6.
        const auto* numbers = reinterpret_cast<const int32_t*>(*array);
        EXPECT_EQ(c.sizes, std::vector<int32_t>(numbers, numbers + nDims)) << c.name;
        EXPECT_EQ(c.elements, std::vector<int32_t>(numbers + nDims, numbers + nDims + c.elements.size())) << c.name;
        // An empty text must turn the filled array back into a null handle, which also leaves
        // nothing to dispose of.
        EXPECT_EQ(0, TableToArray(0, nullptr, 0, nullptr, &types, type, &array, 0, nullptr, 0));
        EXPECT_EQ(nullptr, array);
    }
}

TEST(TableTextTest, ReadsWhatPeopleWrite) {
    DSTM types;
    const uint32_t matrix = AddType(types, MakeArrayTD(2, GetInt32TDR())),
                   texts = AddType(types, MakeArrayTD(1, GetStringTDR()));
    UHandle array = nullptr;
    std::string text = "1,2\r\n3\rx,4";
    EXPECT_EQ(0, TableToArray(Size(text), Bytes(text), 0, nullptr, &types, matrix, &array, 1, ",", 0));
    const auto* numbers = reinterpret_cast<const int32_t*>(*array);
    // Three rows of two: \r\n and a lone \r both end a row, the short second row is filled up with
    // 0, and x, which is no number, becomes 0 too.
    EXPECT_EQ((std::vector<int32_t>{3, 2, 1, 2, 3, 0, 0, 4}), std::vector<int32_t>(numbers, numbers + 8));
    const Texts delimiters{",", ", "};
    text =
        "\xEF\xBB\xBF"
        "1, 2,3";  // as spreadsheets and editors save it
    // With the last argument 1 the delimiter is a handle to a list of strings and its size isn't
    // used. The three bytes in front are UTF-8's byte order mark, which must not spoil the first
    // number.
    EXPECT_EQ(0, TableToArray(Size(text), Bytes(text), 0, nullptr, &types, matrix, &array, 0, delimiters.Get(), 1));
    numbers = reinterpret_cast<const int32_t*>(*array);
    EXPECT_EQ((std::vector<int32_t>{1, 3, 1, 2, 3}), std::vector<int32_t>(numbers, numbers + 5));
    const Texts empty{"", ","};
    // An empty string in the list of delimiters is refused with error 1.
    EXPECT_EQ(1, TableToArray(Size(text), Bytes(text), 0, nullptr, &types, matrix, &array, 0, empty.Get(), 1));
    TableToArray(0, nullptr, 0, nullptr, &types, matrix, &array, 0, nullptr, 0);

    text = "a\nb\t\tc d\r\n";
    // For a plain list of strings the line feed inside the first cell is kept, the two tabs
    // enclose an empty second cell, and the line end after the last cell is dropped.
    EXPECT_EQ(0, TableToArray(Size(text), Bytes(text), 0, nullptr, &types, texts, &array, 0, nullptr, 0));
    const auto strings = reinterpret_cast<LStrArrayHandle>(array);
    ASSERT_EQ(3, (*strings)->cnt);
    EXPECT_EQ("a\nb", StrOf((*strings)->elt[0]));
    EXPECT_EQ("c d", StrOf((*strings)->elt[2]));
    TableToArray(0, nullptr, 0, nullptr, &types, texts, &array, 0, nullptr, 0);
}

TEST(TokenizerTest, WalksThroughATextTokenByToken) {
    const Texts signs{"+", "-", "=", "==", "%d"}, numbers{"%d", "%s"}, commas{",", ", "}, none{};
    const struct {
        const char* text;
        const Texts *delimiters, *operators;
        bool allowEmpty;
        // The number beside a token is the operator's place in the list, or -1 for other text. The
        // longer sign wins, so "==" gives 3 and not twice 2. After the 5 in "5-3" the listed "-"
        // is taken by itself; without it in the list, "-3" is one number.
        std::vector<std::pair<std::string, int32_t>> tokens;
    } cases[] = {
        {" a+b ", nullptr, &signs, false, {{"a", -1}, {"+", 0}, {"b", -1}}},
        {"a b", &none, &none, false, {{"a", -1}, {"b", -1}}},
        {"a==b=c", nullptr, &signs, false, {{"a", -1}, {"==", 3}, {"b", -1}, {"=", 2}, {"c", -1}}},
        {"5-3", nullptr, &signs, false, {{"5", 4}, {"-", 1}, {"3", 4}}},
        {"5-3x_1!", nullptr, &numbers, false, {{"5", 0}, {"-3", 0}, {"x_1", 1}, {"!", -1}}},
        {"a,,b,", &commas, nullptr, true, {{"a", -1}, {"", -1}, {"b", -1}, {"", -1}}},
        {"a,, b,", &commas, nullptr, false, {{"a", -1}, {"b", -1}}},
        {"", nullptr, nullptr, false, {}},
    };
    for (const auto& c : cases) {
        std::vector<std::pair<std::string, int32_t>> tokens;
        const std::string text = c.text;
        // Each call starts at the offset that the one before left behind, and a negative offset
        // ends the walk.
        for (int32_t offset = 0, index = 0; offset >= 0;) {
            LongText token;
            EXPECT_EQ(0, TokenizeString(Bytes(text), Size(text), c.delimiters ? c.delimiters->Get() : nullptr,
                                        c.operators ? c.operators->Get() : nullptr, &offset, c.allowEmpty, token.Var(),
                                        &index, nullptr));
            // A last call may find nothing more and gives -2, as for the empty text, so that isn't
            // a token.
            if (index != -2) tokens.emplace_back(token.Get() ? token.Str() : "", index);
            // An offset that never turned negative would keep this loop running; the limit makes
            // that a failure.
            ASSERT_LT(tokens.size(), 10u) << text;
        }
        EXPECT_EQ(c.tokens, tokens) << text;
    }
}

TEST(StringRoutinesTest, PartsOfStrings) {
    const Texts prefixes{"x", "a", "ab"};
    const SliceRec view{reinterpret_cast<uint8_t*>(prefixes.Elements()), {{3, 8}}};
    LongText rest("abc"), character;
    int32_t index = 0;
    // Both "a" and "ab" fit the start of "abc", and the first in the list wins. The source lies in
    // the same string that receives the rest, so this also covers working in place.
    EXPECT_EQ(0, IndexStrip(3, (*rest.Get())->str, &view, &index, rest.Var(), 0));
    EXPECT_EQ(1, index);
    EXPECT_EQ("bc", rest.Str());
    SubStringRec part;
    uint8_t selection = 1;
    // "FALSEx" starts with the second word, so the selection goes from 1 to 0 and only the x is
    // left.
    EXPECT_EQ(0, SelectStrip(6, Bytes("FALSEx"), 4, Bytes("TRUE"), 5, Bytes("FALSE"), &selection, &part, 1));
    EXPECT_EQ(0, selection);
    EXPECT_EQ(1, part.length);

    const std::string lines = "a\r\nb\n\nc";
    const char* const expected[] = {"> a", "> b", "> ", "> c", "> "};
    for (int32_t i = 0; i < 5; i++) {
        EXPECT_EQ(0, IndexLineConcat(2, Bytes("> "), i, Size(lines), Bytes(lines), rest.Var()));
        EXPECT_EQ(expected[i], rest.Str());
    }
    rest = LongText("ab");
    EXPECT_EQ(2, GetNextCharacter(rest.Get(), 1, character.Var()));
    EXPECT_EQ("b", character.Str());
    // At the end of the text the offset stays where it is and the character becomes a null handle.
    EXPECT_EQ(2, GetNextCharacter(rest.Get(), 2, character.Var()));
    EXPECT_EQ(nullptr, character.Get());

    const std::string two = "ab", three = "abc";
    const SubStringRec ab{Bytes(two), 2, 1}, abc{Bytes(three), 3, 1};
    EXPECT_GT(0, SubStrCmp(&ab, &abc));
    EXPECT_FALSE(SubStrEqual(&ab, nullptr));
    const Texts unsorted{"b", "x", "", "y", "a"};
    // A step of 16 bytes takes every second handle: "b", "" and "a" are sorted, while "x" and "y"
    // between them stay put.
    EXPECT_EQ(0, LocaleAwareStringArraySort(unsorted.Elements(), 3, 16));
    EXPECT_EQ("(null)", StrOf(unsorted.Elements()[0]));
    EXPECT_EQ("x", StrOf(unsorted.Elements()[1]));
    EXPECT_EQ("b", StrOf(unsorted.Elements()[4]));
}

TEST(StringRoutinesTest, SortsAsTheUserDoesAlsoWhereAnotherPartOfHisLocaleIsMissing) {
    LocaleFolder locales(LC_COLLATE);
    if (!locales.Use("de_DE")) GTEST_SKIP() << "needs localedef and its sources";
    unsetenv("LC_ALL");  // it would outdo the others
    setenv("LC_COLLATE", "de_DE.UTF-8", 1);
    // No such locale is expected to exist, so setting all categories at once would fail. Sorting
    // must still follow LC_COLLATE: by bytes "ändern" would come after "Zug", in German it comes
    // before.
    setenv("LC_PAPER", "xx_XX.UTF-8", 1);
    const Texts names{"Zug", "ändern", "Amt"};
    EXPECT_EQ(0, LocaleAwareStringArraySort(names.Elements(), 3, 8));
    const char* const sorted[] = {"Amt", "ändern", "Zug"};
    for (int32_t i = 0; i < 3; i++) EXPECT_EQ(sorted[i], StrOf(names.Elements()[i]));
    unsetenv("LC_COLLATE");
    unsetenv("LC_PAPER");
}

TEST(NumberRoutinesTest, FieldsAndBack) {
    LongText text;
    int32_t minus = -1, five = 5;
    const double value = 12345.678;
    const auto is = [&text](const char* expected, MgErr err) {
        EXPECT_EQ(0, err);
        EXPECT_EQ(expected, text.Str());
    };
    // Hexadecimal fields are filled with zeros and decimal ones with spaces, and a negative width
    // adds nothing. Only the low byte of minus counts as an I8, hence FF.
    is("FF", RTMakeIntStr(0, kNumI8, &minus, text.Var(), 16, 1));
    is("-1", RTMakeIntStr(-3, kNumI8, &minus, text.Var(), 10, 1));
    is("0005", RTMakeIntStr(4, kNumI32, &five, text.Var(), 16, 1));
    is("  5", RTMakeIntStr(3, kNumI32, &five, text.Var(), 10, 1));
    is("  12345.7", RTMakeFraStr(9, 1, 0, text.Var(), kNumDouble, &value));
    is("12346", RTMakeFraStr(0, -1, 0, text.Var(), kNumDouble, &value));
    is("1E+4", RTMakeExpStr(0, -1, 0, text.Var(), kNumDouble, &value));
    // The exponent is a multiple of three, so 12345.678 becomes 12.35E+3.
    is("12.35E+3", RTMakeEngStr(0, 2, 0, text.Var(), kNumDouble, &value));
    DSTM types;
    const uint32_t integer = AddType(types, GetInt32TDR());
    is("000005", RTMakeStrTDR(&types, integer, &five, 6, 66, 0, text.Var()));
    EXPECT_EQ(1, RTMakeStrTDR(&types, AddType(types, GetStringTDR()), &five, 6, 66, 0, text.Var()));

    const std::string digits = " -12x", hex = "20000000000000", real = "1.5k";
    const char* at = digits.data();
    EXPECT_EQ(-12, DecStrToNum(&at, 5, kNumI32));
    EXPECT_EQ('x', *at);
    double out = 0;
    at = hex.data();
    // The digits stand for 2 to the power of 53, and in base 16 this must give infinity for a
    // double.
    RTStrToNum64(&at, 14, kNumDouble, 16, 0, &out);
    EXPECT_EQ(INFINITY, out);
    at = digits.data();
    RTStrToNum64(&at, 5, kNumDouble, 10, 0, &out);
    EXPECT_EQ(-12, out);
    at = real.data();
    // Bit 16 goes along with the type here, and the k counts as a factor of 1000 and is read past.
    EXPECT_TRUE(RTSciStrToNum(&at, 4, 0, 1 << 16 | kNumDouble, &out));
    EXPECT_EQ(1500, out);
    EXPECT_EQ(real.data() + 4, at);
    const std::string tie = "1.00000000000000011102230246251565404236316680908203126";  // a bit above the middle of two
    at = tie.data();
    EXPECT_TRUE(RTSciStrToNum(&at, static_cast<int32_t>(tie.size()), 0, kNumDouble, &out));
    // Rounding first to a wider type would land exactly on the middle and then go down to 1; the
    // whole text has to decide.
    EXPECT_EQ(1.0000000000000002, out);
    EXPECT_EQ(tie.data() + tie.size(), at);
    at = digits.data();
    EXPECT_EQ(0, RTStrToNumTDR(&at, 4, 64, 0, &types, integer, &five));
    EXPECT_EQ(-12, five);
    EXPECT_EQ(digits.data() + 4, at);
    uint64_t fixed[2] = {};
    const TDWFixedPoint format = MakeFixedPointTD();
    format->SetEncoding(true, 64, 32);
    const uint32_t fixedType = AddType(types, format);
    const std::string volts = " 2.5 V";
    at = volts.data();
    EXPECT_EQ(0, RTStrToNumTDR(&at, 6, -6, 0, &types, fixedType, fixed));
    // With 32 of the 64 bits before the point, 2.5 is stored as 2.5 * 2^32. Reading stops in front
    // of the unit.
    EXPECT_EQ(0x280000000u, fixed[0]);
    EXPECT_EQ(" V", std::string(at));
    const std::string list = "1,5;7";
    at = list.data();
    SetDecimalPointChar(',');
    EXPECT_EQ(0, RTStrToNumTDR(&at, 5, -6, 1, &types, fixedType, fixed));
    // The decimal point stays set after the call, so it goes back before other code reads numbers.
    SetDecimalPointChar('.');
    EXPECT_EQ(0x180000000u, fixed[0]);
    EXPECT_EQ(";7", std::string(at));
}

TEST(StringRoutinesTest, StringsOfOtherCode) {
    const std::string longer(300, 'x');
    LongText source(longer), inner, back;
    EXPECT_EQ(0, LStrToInnerLStrXStr(source.Get(), inner.Var(), 1));
    // Flag 1 puts a length byte in front, which can count to 255 at most: 300 characters are cut
    // to 255, with \xFF before them.
    EXPECT_EQ(256u, inner.Str().size());
    EXPECT_EQ('\xFF', inner.Str()[0]);
    EXPECT_EQ(0, InnerLStrXStrToLStr(inner.Get(), back.Var(), 1));
    EXPECT_EQ(longer.substr(0, 255), back.Str());
    const LongText withNul(std::string("ab\0c", 4));
    UHandle other = nullptr;
    EXPECT_EQ(0, LStrToXStr(withNul.Get(), &other, 0));
    // With flag 0 a NUL is added behind the four bytes. Reading back stops at the first NUL, so
    // "c" is lost.
    EXPECT_EQ(5, DSGetHandleSize(other));
    EXPECT_EQ(0, XStrToLStr(other, back.Var(), 0));
    EXPECT_EQ("ab", back.Str());
    DSDisposeHandle(other);
    DebugCapture capture;
    EXPECT_EQ(42, LStrToInnerLStrXStr(source.Get(), inner.Var(), 2));
    EXPECT_TRUE(capture.Has(3, "Bad flags passed to LStrToInnerLStrXStr flags=0x00000002"));
}

TEST(TimesAsTextThreadTest, EachProgramGetsItsOwn) {
    constexpr uint32_t kNow = 3850000000;
    constexpr int32_t kLong = 1;
    std::vector<std::thread> programs;
    // The second time is 40 days later, so the two threads expect different dates. If they shared
    // a buffer for the text, one would now and then see the date of the other, and the many rounds
    // give that a chance to happen.
    for (const uint32_t seconds : {kNow, kNow + 40 * 86400}) {
        programs.emplace_back([seconds] {
            const std::string expected = DateText(seconds, kLong).text;
            LongText text;
            int others = 0;
            for (int i = 0; i < 20000; i++) others += !DateLStr(text.Var(), seconds, kLong) || text.Str() != expected;
            EXPECT_EQ(0, others);
        });
    }
    for (std::thread& one : programs) one.join();
}

}  // namespace
