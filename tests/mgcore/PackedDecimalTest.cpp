/*
 * Checks the conversions between x87 long doubles, packed decimals and text in both directions.
 * The Text helpers write a number out and Scanned reads it back, testing the validity result on
 * the way, so the random tests can chain them into round trips. A positive code asks for that many
 * significant digits with an exponent, zero or a negative one for that many digits after the
 * point. The random tests use fixed seeds, so a failure repeats.
 */
#include "mgcore/PackedDecimal.h"

#include <cmath>
#include <cstdlib>
#include <cstring>
#include <random>
#include <string>

#include "DebugCapture.h"

namespace {

using std::string;

// The length is taken from the conversion's result, so no terminating null is needed. The size
// must not exceed 256, the room in the buffer.
string Text(const PackedDecimal& number, int32_t code, int32_t size = 256, char separator = '.') {
    char buffer[256];
    return string(buffer, static_cast<size_t>(PackedDecimalToText(number, code, buffer, size, separator)));
}
string Text(long double value, int32_t code) {
    PackedDecimal number;
    X87ToPackedDecimal(value, code, &number);
    char direct[256];
    EXPECT_EQ(Text(number, code), string(direct, static_cast<size_t>(RealToText(value, code, code, direct, 256, '.'))));
    return Text(number, code);
}
PackedDecimal Scanned(const string& text, int32_t expected = 1, char separator = '.') {
    PackedDecimal number;
    const auto length = static_cast<int32_t>(text.size());
    EXPECT_EQ(expected, TextToPackedDecimal(text.data(), length, &number, separator)) << text;
    return number;
}

TEST(PackedDecimalTest, RoundsToTheRequestedDigits) {
    // Ties go to the even digit: 0.5 gives 0, while 1.5 and 2.5 both give 2. The sign survives
    // rounding to zero, and 1e308 with code -1 is too long for plain digits and falls back to the
    // exponent form with one decimal.
    const struct { long double value; int32_t code; const char* text; } cases[] = {
        {999.6L, 3, "1.00E+3"},   {-0.004L, -2, "-0.00"}, {0.006L, -2, "0.01"},      {0.004L, -2, "0.00"},
        {0.5L, 0, "0"},           {1.5L, 0, "2"},         {2.5L, 0, "2"},            {0.125L, -2, "0.12"},
        {9.996L, -2, "10.00"},    {-0.0L, 3, "-0.00E+0"}, {0.1L, -20, "0.10000000000000000000"},
        {NAN, -2, "NaN"},         {-INFINITY, 4, "-Inf"}, {1e308L, -1, "1.0E+308"},
         {123456789012345678.0L, 0, "123456789012345678"}, {0x1p-16445L, 2, "3.6E-4951"}, {1e4932L, 1, "1E+4932"},
    };
    for (const auto& c : cases) EXPECT_EQ(c.text, Text(c.value, c.code));
    PackedDecimal number;
    X87ToPackedDecimal(999.6L, 3, &number);
    // Rounding 999.6 to three digits carries, so the digits become 100 and the exponent 1, which
    // is 100 * 10^1. Digits lie two to a byte, lowest first, and digitField is one less than their
    // count here.
    EXPECT_EQ(2, number.digitField);
    EXPECT_EQ(1, number.exponent);
    EXPECT_EQ(0x00, number.digits[0]);
    EXPECT_EQ(0x01, number.digits[1]);
}

TEST(PackedDecimalTest, LaysOutWhatFits) {
    PackedDecimal number = Scanned("123.45");
    EXPECT_EQ(5, number.digitField);
    number.digitField = 4;  // as if made from a number
    // A small size costs digits first: 1.23E+2 becomes 1.2E+2 at size 10, plain 123 at 8 and a
    // cut-off 12 at 2.
    const struct { int32_t code, size; char separator; const char* text; } cases[] = {
        {-2, 256, '.', "123.45"}, {-3, 256, '.', "123.450"}, {0, 256, '.', "123"}, {1, 256, '.', "1E+2"},
        {3, 256, '.', "1.23E+2"}, {8, 256, '.', "1.2345000E+2"}, {-2, 256, ',', "123,45"}, {3, 10, '.', "1.2E+2"},
        {3, 8, '.', "123"}, {3, 2, '.', "12"},
    };
    for (const auto& c : cases) EXPECT_EQ(c.text, Text(number, c.code, c.size, c.separator)) << c.code << ' ' << c.size;
    number.exponent = 300;
    EXPECT_EQ("1.23E+304", Text(number, -2));
}

TEST(PackedDecimalTest, ReadsText) {
    // The separator passed below is a comma, yet a point is accepted too. An invalid text can
    // still yield a value, as 1.2.3 gives 1.2, and of twenty digits just 18 are counted.
    const struct { const char* text; int32_t valid; long double value; int32_t digits; } cases[] = {
        {"123.45", 1, 123.45L, 5}, {"-2.5e+3", 1, -2500, 2}, {"0.000123", 1, 0.000123L, 3}, {"0-5", 1, -5, 1},
        {"12345678901234567890", 1, 12345678901234567800.0L, 18}, {"1,5", 1, 1.5L, 2}, {"1.5", 1, 1.5L, 2},
        {" 12", 0, 12, 2}, {"1.2.3", 0, 1.2L, 2}, {"12 3", 1, 120, 2}, {"7e5 ", 0, 700000, 1}, {"7 e 5", 1, 700000, 1},
        {"Infinity", 0, INFINITY, 1}, {"-iNF", 1, -INFINITY, 1}, {"0", 1, 0, 1}, {"", 0, 0, 1}, {"+", 0, 0, 1},
        {"x", 0, 0, 1}, {"1e", 1, 1, 1}, {"0.0", 1, 0, 0},
    };
    for (const auto& c : cases) {
        const PackedDecimal number = Scanned(c.text, c.valid, ',');
        EXPECT_EQ(c.value, PackedDecimalToX87(number)) << c.text;
        EXPECT_EQ(c.digits, number.digitField) << c.text;
    }
    EXPECT_EQ(8191, Scanned("1e99999").exponent);
    EXPECT_EQ(1.5e-400L, PackedDecimalToX87(Scanned("15e-401")));
}

TEST(PackedDecimalTest, AllDigitsOfATextCount) {
    // 36893488147419103232 is 2^65, where neighbouring long doubles lie 4 apart. One more rounds
    // back down, but 2.1 more is just past the midpoint and rounds up to the value ending in 236.
    // Eighteen digits could not tell the two apart.
    const struct { const char* text; int32_t valid; long double value; } cases[] = {
        {"3.14159265358979323846264338", 1, 3.14159265358979323846264338L},
        {"-0.00123456789012345678987654e5", 1, -123.456789012345678987654L},
        {"36893488147419103233", 1, 0x1p65L}, {"36893488147419103234.1", 1, 36893488147419103236.0L},
        {"100000000000000000000000", 1, 1e23L}, {"12345678901234567899x", 0, 12345678901234567899.0L},
    };
    for (const auto& c : cases) {
        long double value;
        EXPECT_EQ(c.valid, TextToReal(c.text, static_cast<int32_t>(strlen(c.text)), &value, '.')) << c.text;
        EXPECT_EQ(c.value, value) << c.text;
    }
}

TEST(PackedDecimalTest, ReportsDamage) {
    DebugCapture capture;
    PackedDecimal number = Scanned("12");
    number.digits[0] = 0x1A;
    Text(number, 2);
    EXPECT_TRUE(capture.Has(0, "sign 0, exp 0, mdigits 2, m 0x1a 0x00 0x00 0x00 0x00 0x00 0x00 0x00 0x00"));
    EXPECT_TRUE(capture.Has(4, "bad pdr, exp fmt"));
}

// Numbers of all sizes against the C library's exact conversions.
TEST(PackedDecimalTest, IsExactBothWays) {
    std::mt19937_64 random(1);
    for (int i = 0; i < 30000; i++) {
        // The x87 format stores its leading bit, so bit 63 must be set for a normal number.
        // Exponents from 1 to 0x7FFD leave out zeros, infinities and NaNs.
        const uint64_t bits = random(), significand = random() | uint64_t{1} << 63;
        const uint16_t exponent = static_cast<uint16_t>(1 + bits % 0x7FFD);
        long double value = 0;
        std::memcpy(&value, &significand, 8);
        std::memcpy(reinterpret_cast<char*>(&value) + 8, &exponent, 2);
        if (i % 2) value = static_cast<double>(bits >> (bits % 64)) / (1 << (bits % 20));  // ties, too

        const int32_t digits = static_cast<int32_t>(1 + random() % 18);
        char expected[64];
        snprintf(expected, sizeof expected, "%.*Le", digits - 1, value);
        const string text = Text(value, digits);
        const size_t mark = text.find('E');
        ASSERT_EQ(string(expected, strchr(expected, 'e')), text.substr(0, mark));
        // C writes at least two exponent digits, e+03 against E+3, so the exponents are compared
        // as numbers.
        ASSERT_EQ(atoi(strchr(expected, 'e') + 1), atoi(text.c_str() + mark + 1)) << expected;

        // Below 10^18 the integer fits the 18 digits that are kept. The exponents from -4960 to
        // 4939 reach into the subnormals and past the largest long double.
        snprintf(expected, sizeof expected, "%llue%d", static_cast<unsigned long long>(bits % 1000000000000000000),
                 static_cast<int>(random() % 9900) - 4960);
        ASSERT_EQ(strtold(expected, nullptr), PackedDecimalToX87(Scanned(expected))) << expected;
    }
}

TEST(PackedDecimalTest, SinglesComeBackFrom9DigitsAndDoublesFrom17) {
    std::mt19937_64 random(2);
    for (int i = 0; i < 30000; i++) {
        const uint64_t bits = random();
        double d;
        float f;
        std::memcpy(&d, &bits, 8);
        std::memcpy(&f, &bits, 4);
        if (std::isfinite(d)) {
            ASSERT_EQ(d, static_cast<double>(PackedDecimalToX87(Scanned(Text(d, 17)))));
        }
        if (std::isfinite(f)) {
            ASSERT_EQ(f, static_cast<float>(PackedDecimalToX87(Scanned(Text(f, 9)))));
        }
    }
}

}  // namespace
