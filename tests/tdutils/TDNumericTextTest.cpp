/*
 * Checks how numbers of any type are written as text and read back, which formats suit them, and
 * how the properties of fixed-point types are read and set. Format makes the fixed-point types,
 * and tables of cases hold the type, the format code and the expected result. Values go in as
 * doubles and are converted to the type before they are written. Reading is checked on the raw
 * word, where one step is the smallest fraction of the type, so limits and rounding show exactly.
 */
#include "tdutils/TDNumericText.h"

#include <cmath>

#include "tdcore/TDCluster.h"
#include "tdcore/TDFixedPoint.h"
#include "tdcore/TDMeasureData.h"
#include "tdcore/TDNumeric.h"
#include "tdcore/Values.h"

namespace {

// The bits of the fraction are what the integer part leaves: 8 bits with 4 for the integer have
// steps of 1/16. The type is not made canonical, and the last test changes one through its
// properties.
TDImpPtr Format(bool isSigned, int32_t wordLength, int32_t integerWordLength) {
    const TDWFixedPoint type = MakeFixedPointTD();
    type->SetEncoding(isSigned, wordLength, integerWordLength);
    return type;
}

TEST(TDNumericTextTest, WhichFormatsSuitAType) {
    // The answers are graded from 0 to 2. With 8 bits of fraction, 'f' gets 2 at 11 places but 1
    // at 10. 'd' gets 2 for a fixed-point type without a fraction and 1 for one with it.
    const struct {
        TDImpPtr type;
        char conversion;
        int32_t precision, answer;
    } cases[] = {
        {Format(true, 16, 8), 'f', 11, 2}, {Format(true, 16, 8), 'f', 10, 1},  {Format(true, 16, 8), 'd', -1, 1},
        {Format(true, 16, 8), 'x', -1, 2}, {Format(true, 16, 16), 'd', -1, 2}, {GetFloat64TDR(), 'x', -1, 0},
        {GetFloat64TDR(), 'd', -1, 1},     {GetFloat64TDR(), 'f', 0, 1},       {GetFloat64TDR(), 'f', -1, 2},
        {GetComplex128TDR(), 'd', -1, 0},  {GetInt32TDR(), 'x', -1, 2},        {GetInt32TDR(), 'f', 2, 1},
        {GetInt32TDR(), 'T', -1, 1},       {GetTimestampTDR(), 'T', -1, 2},    {GetStringTDR(), 'd', -1, 0},
    };
    for (const auto& c : cases)
        EXPECT_EQ(c.answer, TDSupportsFormat(c.type, c.conversion, c.precision)) << c.type.TypeCode() << c.conversion;
}

TEST(TDNumericTextTest, WritesAndReadsValues) {
    const TDImpPtr small = Format(false, 8, 4), negative = Format(true, 8, 4);
    // 5.625 in steps of 1/16 is the word 90, or 0x5A, which gives "5Ax2^-4" and in binary
    // "0101.1010". With two places the tie goes to the even digit, 5.62. Code 65 has no negative
    // numbers, so -3.5 becomes 0, while code 64 gives -4. Code 200 is none that is known and gives
    // an empty text.
    const struct {
        TDImpPtr type;
        double value;
        int16_t code;
        const char* text;
    } cases[] = {
        {small, 5.625, 0, "6"},
        {small, 5.625, -2, "5.62"},
        {small, 5.625, 3, "5.62E+0"},
        {small, 5.625, 66, "5Ax2^-4"},
        {small, 5.625, 68, "0101.1010"},
        {small, 5.625, 65, "6"},
        {negative, -3.5, 64, "-4"},
        {negative, -3.5, 65, "0"},
        {Format(true, 32, 16), 1234.5, 102, "1.23k"},
        {Format(true, 32, 16), 1234.5, 133, "1.23E+3"},
        {small, 1, 200, ""},
        {GetInt32TDR(), -12, 64, "-12"},
        {GetFloat64TDR(), 2.5, -2, "2.50"},
    };
    for (const auto& c : cases) {
        Value value(c.type);
        ASSERT_EQ(0, GetFloat64TDR().CopyDataConvert(c.type, &c.value, value.Data()));
        // Starts as an empty text, so a case that writes nothing can be compared as well. The
        // length returned does not count the zero at the end.
        char text[64] = "";
        EXPECT_EQ(std::strlen(c.text),
                  static_cast<size_t>(TDNumericToText(c.type, value.Data(), c.code, text, sizeof text, '.')));
        EXPECT_STREQ(c.text, text);
    }
    Value value(small);
    // The largest value is 255/16, or 15.9375, so 99 is held at the limit, with all 8 bits set.
    // That counts as read, whereas a letter behind the number does not.
    EXPECT_TRUE(TDNumericFromText(small, "99", 2, value.Data(), 64, '.'));
    EXPECT_EQ(0xFFu, value.As<uint64_t>());
    EXPECT_FALSE(TDNumericFromText(small, "1x", 2, value.Data(), 64, '.'));
    double real = 0;
    EXPECT_TRUE(TDNumericFromText(GetFloat64TDR(), "1,5", 3, &real, -2, ','));
    EXPECT_EQ(1.5, real);
    // An empty text is no number for a float and leaves the value as it was. For the fixed-point
    // type in the table below it reads as 0.
    EXPECT_FALSE(TDNumericFromText(GetFloat64TDR(), "", 0, &real, -2, ','));
    EXPECT_EQ(1.5, real);
    // Too large a number stops at the limit: 12 becomes 0x7F, which is 7.9375. Hex digits alone
    // are a whole number: FD is -3, and in steps of 1/16 that is -48. With "x2^-4" they are the
    // word itself, -3. 2.7 is cut to 2, not rounded.
    const struct {
        TDImpPtr type;
        const char* text;
        int16_t code;
        uint64_t word;
        const char* left;  // null: all is read
    } reads[] = {
        {negative, "12", 64, 0x7F, nullptr},
        {negative, "12abc", 64, 9, "abc"},
        {Format(true, 8, 8), "2.7", 0, 2, nullptr},
        {Format(true, 32, 32), "5k", 0, 5000, nullptr},
        {negative, "FD", 66, uint64_t(-48), nullptr},
        {negative, "FDx2^-4", 66, uint64_t(-3), nullptr},
        {negative, "", 0, 0, nullptr},
        {negative, "1", 200, 9, nullptr},
        {negative, "-", 0, 9, "-"},
        {negative, "+", 0, 9, "+"},
        {negative, "n", 0, 9, "n"},
        {negative, "k", 0, 9, "k"},
        {negative, "-", 66, 9, "-"},
        {negative, "-inf", 0, uint64_t(-128), nullptr},
    };
    for (const auto& c : reads) {
        // 9 marks a word that was not touched. A case that expects 9 therefore expects failure
        // too, so no case may have 9 as its true result.
        uint64_t word = 9;
        const char* end = nullptr;
        const bool good = TDNumericFromText(c.type, c.text, std::strlen(c.text), &word, c.code, '.', &end);
        EXPECT_EQ(c.word, word) << c.text;
        EXPECT_EQ(c.word != 9, good) << c.text;
        // An end that is null and one at the end of the text both mean that nothing is left.
        EXPECT_EQ(c.left ? std::string(c.left) : "", std::string(end ? end : ""));
    }
    const TDWFixedPoint status(Format(true, 8, 8));
    status->SetEncodingFlags(status->EncodingFlags() | TDFixedPointImp::kIncludeOverflow);
    // The second word tells of an overflow and starts out set, so the test sees that reading
    // clears it.
    uint64_t overflowed[] = {127, 1};
    EXPECT_TRUE(TDNumericFromText(status, "2", 1, overflowed, 0, '.'));
    EXPECT_EQ(0u, overflowed[1]) << "what is read anew has not overflowed";
}

TEST(TDNumericTextTest, PropertiesOfFixedPointTypes) {
    // Allows 64 bits whatever it is asked. Setting needs such limits, and without them it is
    // refused, as the call with a null pointer shows; getting does without.
    struct Limits final : IFixedPointLimits {
        int32_t MaxWordLength(int32_t, int32_t) const override { return 64; }
    } limits;
    const TDImpPtr type = Format(false, 8, 4);
    const auto set = [&](uint32_t property, double value) {
        return SetFixedPointProperties(type, property, false, GetFloat64TDR(), &value, &limits);
    };
    // Starts as NaN, which equals nothing, so a property that is never filled in cannot pass.
    const auto get = [&](uint32_t property) {
        double value = NAN;
        EXPECT_EQ(0u, SetFixedPointProperties(type, property, true, GetFloat64TDR(), &value, nullptr));
        return value;
    };
    // The largest word is 255, and 255/16 is 15.9375.
    EXPECT_EQ(15.9375, get(kFixedPointActualMax));
    EXPECT_EQ(0.0625, get(kFixedPointActualDelta));
    EXPECT_EQ(1u, set(kFixedPointWordLength, 0));
    // 65600 is 65536 + 64: cut to 16 bits it would pass for 64. The length has to be checked
    // before it is narrowed.
    EXPECT_EQ(1u, set(kFixedPointWordLength, 65600));
    EXPECT_EQ(1u, set(kFixedPointIntegerWordLength, 2048));
    // What was refused has changed nothing.
    EXPECT_EQ(8, get(kFixedPointWordLength));
    EXPECT_EQ(1u, set(kFixedPointDesiredDelta, 0));
    // A minimum above the maximum is accepted and takes the maximum along, so the range is never
    // upside down.
    EXPECT_EQ(0u, set(kFixedPointDesiredMin, 20));
    EXPECT_EQ(20, get(kFixedPointDesiredMax));
    double value = 1;
    EXPECT_EQ(1u, SetFixedPointProperties(type, kFixedPointDesiredMin, false, GetFloat64TDR(), &value, nullptr));

    Value range((MakeClusterTD() << GetFloat64TDR() << GetFloat64TDR() << GetFloat64TDR()).Canonical());
    TDGetProperties(GetInt32TDR(), kFixedPointDesiredRange, range.Type(), range.Data());
    // As<double> reads the first of the three numbers, the minimum, which is -2^31 for i32.
    EXPECT_EQ(-2147483648.0, range.As<double>());
    const struct {
        TDImpPtr type;
        uint32_t property;
        double expected;
    } cases[] = {
        {GetInt32TDR(), kFixedPointWordLength, 32},        {GetInt32TDR(), kFixedPointIntegerWordLength, 32},
        {GetInt32TDR(), kFixedPointActualDelta, 1},        {GetFloat64TDR(), kFixedPointIntegerWordLength, 0},
        {Format(false, 8, 4), kFixedPointActualMax, 15.9375},
    };
    for (const auto& c : cases) {
        double number = NAN;
        TDGetProperties(c.type, c.property, GetFloat64TDR(), &number);
        EXPECT_EQ(c.expected, number) << c.property;
    }
}

}  // namespace
