/*
 * Checks how format texts such as %.3f are parsed into a DisplayFormat and written back, packed
 * into a 16-bit code, split into parts, and how significant digits become a precision. Writing
 * back gives a normal form, so the expected text often differs from the one read. The code holds
 * less than the text, and a format can come back from it changed.
 */
#include "QXManager/DisplayFormat.h"

#include <gtest/gtest.h>

#include "DebugCapture.h"

namespace {

TEST(DisplayFormatTest, ReadsAndWritesConversions) {
    const struct {
        const char* text;
        int32_t error;
        const char* written;
    } cases[] = {
        {"%.3f rest", 0, "%.3f"},
        {"%2$-+^#08.2e", 0, "%-+^#08.2e"},
        {"%_4g", 0, "%_4g"},
        {"%_f", 0, "%_f"},
        {"%.f", 0, "%f"},
        {"%,;", 0, "%."},
        {"%<%H:%M>T", 0, "%T"},
        {"%--f", kFormatRepeatsFlag, ""},
        {"%5", kFormatLacksLetter, ""},
        {"f", kFormatLacksPercent, ""},
        {"", kFormatLacksPercent, ""},
    };
    for (const auto& c : cases) {
        // Parsing ends at the conversion letter, so in the first case the word behind it isn't
        // part of the format.
        std::string_view text = c.text;
        DisplayFormat format;
        EXPECT_EQ(c.error, ParseDisplayFormat(&text, &format)) << c.text;
        EXPECT_EQ(c.written, DisplayFormatToString(format)) << c.text;
    }
}

TEST(DisplayFormatTest, CodesStandForFormats) {
    // Fixed digits are stored negative and cut off at 63; %e stores digits + 1, %p 100 + digits
    // and %t 200 + digits. For %T the fraction digits are the lowest part: 627 is 512 + 0x70 + 3.
    // Day before month isn't kept, so %d/%m/%Y returns as %m/%d/%Y.
    const struct {
        const char* text;
        int16_t code;
        const char* back;
    } cases[] = {
        {"%.3f", -3, "%.3f"},
        {"%f", -6, "%.6f"},
        {"%.70f", -63, "%.63f"},
        {"%.2e", 3, "%.2e"},
        {"%^.2e", 133, "%^.2e"},
        {"%.4p", 104, "%.4p"},
        {"%d", 64, "%.0d"},
        {"%h", 66, "%.0x"},
        {"%b", 68, "%.0b"},
        {"%T", 0x3203, "%<>T"},
        {"%.5t", 205, "%<%H:%M:%S%5u>t"},
        {"%<%H:%M:%S>t", 200, "%<%H:%M:%S%0u>t"},
        {"value %<%H:%M:%S%3u>T", 627, "%<%H:%M:%S%3u>T"},
        {"%<%I:%M %p\n%d/%m/%Y>T", 512 + 0xA90, "%<%I:%M %p\n%m/%d/%Y>T"},
        {"%<%X%2u %x>T", 512 + 0x3090 + 2, "%<%X%2u\n%x>T"},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(c.code, FormatTextToKCode(c.text)) << c.text;
        EXPECT_EQ(c.back, KCodeToFormatText(c.code)) << c.text;
    }
    DebugCapture capture;
    EXPECT_EQ(-2, FormatTextToKCode("%s"));
    EXPECT_TRUE(capture.Has(2, "unknown percentChar: [s]"));
    EXPECT_EQ("%.0f", KCodeToFormatText(-100));
    EXPECT_EQ("%.0f", KCodeToFormatText(300));
    EXPECT_TRUE(capture.Has(2, "Bad k_code: 300"));
}

TEST(DisplayFormatTest, TextsFallIntoParts) {
    bool valid = false;
    // The part %,; counts as one of the four and gives its decimal point to the conversion behind
    // it.
    auto parts = ParseFormatText("100%% of %,;%.2f V", &valid);
    ASSERT_EQ(4u, parts.size());
    EXPECT_EQ("100% of ", parts[0].text);
    EXPECT_EQ("%.2f", parts[2].text);
    EXPECT_EQ(',', parts[2].DecimalPoint());
    EXPECT_EQ(" V", parts[3].text);
    EXPECT_TRUE(valid);
    for (const char* bad : {"", "text", "%<abc>f", "%q", "%5", "%<%Q>T"}) {
        ParseFormatText(bad, &valid);
        EXPECT_FALSE(valid) << bad;
    }
    EXPECT_EQ(3, ParseFormatText("%<%H:%M:%S%3u>T")[0].Precision());
    EXPECT_EQ(5, ParseFormatText("%<%.5X>T")[0].Precision());
    EXPECT_EQ(0, ParseFormatText("%<%H:%M>T")[0].Precision());
}

TEST(DisplayFormatTest, SignificantDigitsBecomeDigitsBehindThePoint) {
    // Three digits are asked for. Rounding can add one in front: 9.996 becomes 10.0, so one
    // decimal is left instead of two. With %p the precision is that of the scaled number, 12.3 for
    // 12345, which leaves one as well.
    const struct {
        char letter;
        bool engineering;
        long double value;
        int32_t precision;
        int64_t rounded;  // in thousandths, when the value has more digits in front
    } cases[] = {
        {'f', false, 12345, 0, 0},      {'f', false, 0.012345L, 4, 0},    {'f', false, 9.996L, 1, 10000},
        {'e', false, 9.996L, 2, 10000}, {'p', false, 12345, 1, 12300000}, {'e', true, 123456, 0, 123000000},
        {'e', true, 0.001234L, 2, 0},   {'d', false, 99.96L, 0, 100000},
    };
    for (const auto& c : cases) {
        DisplayFormat format;
        format.conversion = c.letter;
        format.engineering = c.engineering;
        format.significant = true;
        format.precision = 3;
        long double value = c.value;
        SetSignificantDigits(&format, &value);
        EXPECT_EQ(c.precision, format.precision) << c.letter << c.value;
        if (c.rounded) {
            EXPECT_EQ(c.rounded, static_cast<int64_t>(value * 1000 + 0.5L)) << c.letter << c.value;
        }
    }
    // Zeros in front don't count as digits, and the exponent is left alone.
    char text[] = "12355.7E+12 +0.0123i";
    ZeroExtraDigits(text, sizeof text - 1, 2);
    EXPECT_STREQ("12000.0E+12 +0.0120i", text);
}

}  // namespace
