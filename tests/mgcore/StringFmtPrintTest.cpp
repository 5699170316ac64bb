/*
 * Checks the formatter, from single conversions to wrong formats and buffers that are too small,
 * and the number conversions NumToText and NumToStr. Most tests walk through a table of formats or
 * codes with the expected text. Format and Number turn the calls that fill a buffer into strings,
 * and Format also checks that counting without a buffer gives the same length. The path text and
 * the decimal point belong to the process, so the tests that change them put them back.
 */
#include <cmath>

#include "DebugCapture.h"
#include "Texts.h"
#include "mgcore/Formatter.h"
#include "mgcore/NumToText.h"
#include "mgcore/Path.h"
#include "mgcore/Strings.h"
#include "qxrt/TextFunctions.h"

namespace {

using std::string;

// The result, with its final zero, must fit into 512 bytes. Every format runs twice, so a wrong
// one also reports its error twice.
template <class... Args>
string Format(const char* format, Args... args) {
    char buffer[512];
    const int32_t length = SPrintf(buffer, format, args...);
    EXPECT_EQ(length, SPrintf(nullptr, format, args...)) << "counting only";
    EXPECT_EQ(0, buffer[length]);
    return {buffer, static_cast<size_t>(length)};
}

TEST(FormatterTest, WritesIntegers) {
    EXPECT_EQ("   42|42   |-0042", Format("%5d|%-5d|%05d", 42, 42, -42));
    EXPECT_EQ("FF 10 101 4294967295 FFFFFFFF", Format("%x %o %b %u %x", 255, 8, 5, -1, -1));
    EXPECT_EQ("-1 18446744073709551615 7", Format("%Id %llu %ld", int64_t{-1}, int64_t{-1}, 7));
    const int16_t word = -3;
    const uint8_t byte = 200;
    // Braces name the type of a value that is passed by pointer; with {*} the type is itself an
    // argument ahead of the pointer. The 16-bit -3 gives FFFD, four digits, because its own width
    // counts and not that of an int.
    EXPECT_EQ("-3 FFFD 200 200", Format("%{iW}d %{iW}x %{*}d %{uBd", &word, &word, kNumU8, &byte, &byte));
    EXPECT_EQ("-2147483648 -9223372036854775808", Format("%d %Id", INT32_MIN, INT64_MIN));
}

TEST(FormatterTest, WritesReals) {
    // A number too wide for its field changes to an exponent and loses digits until it fits:
    // 123456789.00 needs 12 places, so %8.2f writes 1.23E+8. Without a width, 1e17 is still
    // written out, but 1e20 is not. A prefix such as "%,;" sets the decimal separator and "%;"
    // sets it back.
    const struct { const char* format; double value; const char* text; } cases[] = {
        {"%.6f", 3.14159265, "3.141593"}, {"%f", 1e20, "1.000000E+20"}, {"%8.2f", 123456789.0, " 1.23E+8"},
        {"%f", 0, "0.000000"}, {"%e", 1234.5, "1.234500E+3"}, {"%10e", 1234.5, " 1.2345E+3"},
        {"%7e", 1234.5, " 1.2E+3"}, {"%.2G", 1234.5, "1.23E+3"}, {"%08.1f", -2.5, "-00002.5"},
        {"%-8.1f|", 2.25, "2.2     |"}, {"%,;%.2f", 1.5, "1,50"}, {"%,;%;%.2f", 1.5, "1.50"},
        {"%.3f", INFINITY, "Inf"}, {"%6f", -INFINITY, "  -Inf"}, {"%e", NAN, "NaN"},
        {"%.17e", 0.1, "1.0000000000000001E-1"}, {"%f", 1e-17, "0.000000"}, {"%f", 1e-19, "1.000000E-19"},
        {"%f", 1e17, "100000000000000000.000000"},
    };
    for (const auto& c : cases) EXPECT_EQ(c.text, Format(c.format, c.value)) << c.format;
    const double complex[] = {1.5, -2};
    const float single[] = {1.5f, 0};
    EXPECT_EQ("1.50 -2.00 i|1.5 +0.0 i", Format("%.2{cD}f|%.1{cS}f", complex, single));
    // Both parts must fit into the space for one number.
    const double large[] = {1e22, 1e250};
    // 1e250 would need 251 digits, so only that part changes to an exponent. The number takes 23 +
    // 1 + 7 + 2 = 33 characters; the rest is padding.
    EXPECT_EQ("10000000000000000000000 +1E+250 i", Format("%-400.0{cD}f", large).substr(0, 33));
}

TEST(FormatterTest, WritesText) {
    const LongText longText("long");
    const LStrHandle null = nullptr;
    // %h takes a pointer and a length, so only "ref" of "reference" is written.
    const struct { const char* text; int32_t length; } reference{"reference", 3};
    EXPECT_EQ("abc|  abc||abcdef  |", Format("%.3s|%5.3s|%.0s|%-8s|", "abcdef", "abcdef", "abcdef", "abcdef"));
    EXPECT_EQ("short long long long ref",
              Format("%p %Ip %P %H %h", ConstPStr(ShortText("short")), *longText, *longText, longText.Get(),
                     &reference));
    // A null handle and a null C string give nothing, but a null path gives NULL.
    EXPECT_EQ("||NULL", Format("%H|%s|%z", null, static_cast<const char*>(nullptr), nullptr));
    // With 2 or 4 as width, %c writes that many bytes of the number, lowest first: 0x4142 gives B
    // (0x42), then A (0x41).
    EXPECT_EQ("A A BA QRNX", Format("%c %6c %2c %4c", 65, 65, 0x4142, 0x584E5251));
    const int16_t sides[] = {1, 2, -3, 4};
    // %q and %Q split a number into its upper and lower 16 bits: 0x50003 is (5,3), and an upper
    // half of 0xFFFF is -1.
    EXPECT_EQ("(5,3) hv(-1,3) (1, 2, -3, 4) tlbr(1, 2, -3, 4)",
              Format("%q %Q %r %R", 0x50003, -0x10000 + 3, sides, sides));
    EXPECT_EQ("0x00000000DEADBEEF", Format("%a", int64_t{0xDEADBEEF}));
}

TEST(FormatterTest, WritesPathsThatAreNotTooLong) {
    const std::string before = StrOf(GetPathTooLongText());
    SetPathTooLongText(ShortText("<path too long>"));
    // 252 characters are the longest path that is written; one more and the replacement text
    // appears.
    for (const auto& [length, text] :
         {std::pair<size_t, string>{252, "/" + string(251, 'x')}, {253, "<path too long>"}}) {
        Path path = nullptr;
        ASSERT_EQ(0, FTextToPath(("/" + string(length - 1, 'x')).c_str(), static_cast<int32_t>(length), &path));
        EXPECT_EQ(text, Format("%z", path));
        FDestroyPath(&path);
    }
    SetPathTooLongText(ShortText(before));
}

TEST(FormatterTest, ReadsEscapes) {
    // Up to two hexadecimal digits follow the backslash, and letters count only as capitals: \41
    // is A, but \4a is character 4 and then an a. A percent sign or a backslash at the very end
    // stands for itself.
    const struct { const char *format, *text; } cases[] = {
        {"a\\tb", "a\tb"}, {"\\41\\9x", "A\tx"}, {"\\s\\\\\\%", " \\%"}, {"100%", "100%"}, {"%%", "%"}, {"\\", "\\"},
        {"\\4", "\4"}, {"\\4a", "\4a"},
    };
    for (const auto& c : cases) EXPECT_EQ(c.text, Format(c.format)) << c.format;
    char separator = '.';
    const char* at = ".2f";
    // A failed parse leaves the pointer where it was. A successful one, with 2C as the code of the
    // comma, moves it behind the semicolon.
    EXPECT_FALSE(ParseDecimalSeparatorSpec(&at, at + 3, &separator));
    EXPECT_STREQ(".2f", at);
    at = "\\2C;x";
    EXPECT_TRUE(ParseDecimalSeparatorSpec(&at, at + 5, &separator));
    EXPECT_EQ(',', separator);
    EXPECT_STREQ("x", at);
}

TEST(FormatterTest, TakesArgumentsByPosition) {
    EXPECT_EQ("b a", Format("%2$s %1$s", "a", "b"));
    // %2$.0s writes nothing, but it gives argument 2 a type. Arguments can only be fetched in
    // order, so a gap would leave the later ones out of reach, and the table below shows that it
    // is refused.
    EXPECT_EQ("x 0001.5 7 7", Format("%4$s %3$06.1f %1$d %1$d%2$.0s", 7, "", 1.5, "x"));
}

TEST(FormatterTest, RefusesWrongFormats) {
    // After an unknown conversion the text ends, but what came before it stays. The second and
    // third format fail before anything is written. The number and the text come from the same
    // argument in the third, which clashes.
    const struct { const char* format; int32_t severity; const char *report, *text; } cases[] = {
        {"a%1$s %s", 0, "Can't mix ANSI and %n$ specifiers", "a "},
        {"%2$d", 0, "Not all parameters between 1 and 1 specified", ""},
        {"%1$d%1$s", 0, "Parameter 0 type info [-2] redefined (was [-1])", ""},
        {"%11$d", 4, "Unknown Conversion", ""},
        {"ab%n", 4, "Unknown Conversion", "ab"},
        {"ab%X", 4, "Unknown Conversion", "ab"},
        {"ab%5", 4, "Unknown Conversion", "ab"},
    };
    for (const auto& c : cases) {
        DebugCapture capture;
        EXPECT_EQ(c.text, Format(c.format, "x", "y")) << c.format;
        EXPECT_TRUE(capture.Has(c.severity, c.report)) << c.format;
    }
}

TEST(FormatterTest, SizesHandles) {
    UHandle text = HPrintf(nullptr, "%s %ld", "abc", 5);
    ASSERT_NE(nullptr, text);
    // The size includes the final zero: "abc 5" needs 6 bytes. The second call keeps the same
    // handle and shrinks it to 2.
    EXPECT_EQ(6u, DSGetHandleSize(text));
    EXPECT_STREQ("abc 5", reinterpret_cast<const char*>(*text));
    EXPECT_EQ(text, HPrintf(text, "x"));
    EXPECT_EQ(2u, DSGetHandleSize(text));
    DSDisposeHandle(text);
}

TEST(FormatterTest, CutsWhatDoesNotFit) {
    char buffer[8] = "-------";
    // When the text is cut, the result is the size of the buffer, although only two letters and
    // the final zero were written. The byte behind them stays, and with size 0 nothing is touched.
    EXPECT_EQ(3, SPrintfN(buffer, 3, "abcdef"));
    EXPECT_STREQ("ab", buffer);
    EXPECT_EQ('-', buffer[3]);
    EXPECT_EQ(0, SPrintfN(buffer, 0, "x"));
    EXPECT_STREQ("ab", buffer);
    EXPECT_EQ(3, SPrintfN(buffer, 8, "%2$s%1$s", "c", "ab")) << "both passes";
    ShortText p;
    // A Pascal string holds at most 255 characters. The x would be the 300th, so only spaces
    // remain.
    EXPECT_EQ(255, PPrintf(p, "%300s", "x"));
    EXPECT_EQ(string(255, ' '), p.Str());
    EXPECT_EQ(2, PPrintfp(p, ShortText("%d"), 42));
    LongText text("");
    EXPECT_EQ(0, LStrPrintf(text.Get(), "%d items", 3));
    EXPECT_EQ("3 items", text.Str());
}

string Number(double value, int32_t code, int32_t* variable = nullptr) {
    char buffer[kNumTextSize];
    return {buffer, static_cast<size_t>(NumToTextEx(&value, kNumDouble, code, buffer, sizeof buffer, '.', variable))};
}

TEST(NumToTextTest, WritesEngineeringAndSINotation) {
    // The code is a notation plus a number of decimals. Rounding comes before the choice of
    // prefix: 999.96 becomes 1000.0 and so 1.0k. Beyond the prefixes, as with 1e30, an exponent is
    // written instead.
    const struct { double value; int32_t code; const char* text; } cases[] = {
        {0.0012, kSICode + 1, "1.2m"}, {12340, kEngineeringCode + 2, "12.34E+3"}, {1e30, kSICode + 1, "1.0E+30"},
        {999.96, kSICode + 1, "1.0k"}, {9.96, kSICode + 1, "10.0"}, {-0.5, kSICode, "-500m"}, {NAN, kSICode + 3, "NaN"},
        {0, kEngineeringCode + 1, "0.0E+0"}, {1e-7, kEngineeringCode + 3, "100.000E-9"}, {1e24, kSICode, "1Y"},
    };
    for (const auto& c : cases) EXPECT_EQ(c.text, Number(c.value, c.code)) << c.value;

    SetDecimalPointChar(',');  // of the process, which external code gets
    char external[kNumTextSize];
    const double number = -1.5;
    EXPECT_EQ("-1,5", string(external, size_t(NumToText(&number, kNumDouble, -1, external, sizeof external))));
    SetDecimalPointChar('.');

    // With 0 in the variable, the exponent goes there and not into the text: 12345 gives 12.3 and
    // 3. With 100 it stays in the text, and as a number even for the SI code.
    int32_t exponent = 0;
    EXPECT_EQ("12.3", Number(12345, kEngineeringCode + 1, &exponent));
    EXPECT_EQ(3, exponent);
    exponent = 100;
    EXPECT_EQ("12.3E+3", Number(12345, kSICode + 1, &exponent));
}

TEST(NumToTextTest, WritesWideIntegersAndComplexNumbers) {
    const auto text = [](auto value, int32_t type, int32_t code) {
        char buffer[kNumTextSize];
        const int32_t length = NumToTextEx(&value, type, code, buffer, sizeof buffer, '.', nullptr);
        return string(buffer, static_cast<size_t>(length));
    };
    // A positive code counts all digits and a negative one the decimals: -12345 with 4 gives
    // -1.235E+4, 42 with -2 gives 42.00. For the 8-bit types only the lowest byte of the value is
    // read, so -1 is 255 when taken as unsigned.
    const struct { uint64_t value; int32_t type, code; const char* text; } cases[] = {
        {uint64_t(-12345), kNumI64, 4, "-1.235E+4"}, {~uint64_t{0}, kNumU64, 3, "1.84E+19"},
        {999999, kNumI64, 3, "1.00E+6"}, {42, kNumI64, -2, "42.00"}, {42, kNumU64, 5, "4.2000E+1"},
        {7, kNumI64, 1, "7E+0"}, {0, kNumI64, 2, "0.0E+0"}, {1234567, kNumU64, kSICode + 2, "1.23M"},
        {uint64_t(-1), kNumI8, kUnsignedCode, "255"}, {uint64_t(-1), kNumI8, 3, "-1.00E+0"},
    };
    for (const auto& c : cases) EXPECT_EQ(c.text, text(c.value, c.type, c.code));

    struct Complex { double re, im; };
    EXPECT_EQ("1.50 +0.00 i", text(Complex{1.5, 0}, kNumComplexDouble, -2));
    EXPECT_EQ("1.5 -2.0 i", text(Complex{1.5, -2}, kNumComplexDouble, kRectangularCode + 1));
    // Magnitude and angle in radians: 2i has length 2 and angle pi/2, rounded to 1.6.
    EXPECT_EQ("2.0 arg 1.6", text(Complex{0, 2}, kNumComplexDouble, -101));
    EXPECT_EQ("1.5k +2.0m i", text(Complex{1500, 0.002}, kNumComplexDouble, kSICode + 1));
    // The rectangular code needs a complex number; a real one gives no text. For hexadecimal, -1.5
    // is rounded to the integer -2.
    EXPECT_EQ("", text(1.5, kNumDouble, kRectangularCode + 1));
    EXPECT_EQ("FFFFFFFFFFFFFFFE", text(-1.5, kNumDouble, kHexCode));
    DebugCapture capture;
    text(1.5, kNumDouble, 70);
    EXPECT_TRUE(capture.Has(2, "Bad k_code: 70"));
}

TEST(NumToStrTest, KeepsTheLowDigits) {
    char buffer[80];
    // The width of the type decides: a 32-bit -5 has eight hexadecimal digits. In base 10 it is
    // written with a sign instead.
    EXPECT_EQ(8, NumToStr(-5, buffer, 80, 16));
    EXPECT_STREQ("FFFFFFFB", buffer);
    NumToStr(int64_t{-5}, buffer, 80, 10);
    EXPECT_STREQ("-5", buffer);
    EXPECT_EQ(64, NumToStr(~uint64_t{0}, buffer, 80, 2));

    DebugCapture capture;
    // Two digits and the final zero fit, and the low digits win: 1000 leaves "00". For -12 both
    // digits fit, so only the sign is lost.
    EXPECT_EQ(2, NumToStr(1000, buffer, 3, 10));
    EXPECT_STREQ("00", buffer);
    EXPECT_TRUE(capture.Has(2, "Incomplete conversion in NumToStr: buffer provided was not large enough to "
                               "represent the number in base 10."));
    NumToStr(-12, buffer, 3, 10);
    EXPECT_STREQ("12", buffer);
    EXPECT_TRUE(capture.Has(2, "Unable to include sign in NumToStr: buffer too small."));
    bool ok = true;
    // One byte has room for the final zero only, so no digit is written and ok turns false.
    EXPECT_EQ(0, NumToStr(5, buffer, 1, 10, &ok));
    EXPECT_FALSE(ok);
    const int64_t value = -1;
    // The type decides how many bytes are read: the low 32 bits of -1, unsigned, are 4294967295.
    NumToStrByType(&value, buffer, 80, 10, false, kNumU32);
    EXPECT_STREQ("4294967295", buffer);
}

}  // namespace
