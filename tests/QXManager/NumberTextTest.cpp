/*
 * Runs tables of texts through NumberLength, which finds how far a number reaches, and TextToNum,
 * which reads a whole text as a real, an integer or a complex number. The decimal sign is passed
 * in with each call. TextToNum returns whether the text was good, but the tests also fix what it
 * stores when it was not.
 */
#include "QXManager/NumberText.h"

#include <cmath>

#include "mgcore/NumToText.h"

TEST(NumberText, FindsTheEndOfANumber) {
    // An exponent counts only with digits: "1.5E" ends after 3 characters and "1e+" after 1, while
    // "1.5E 3" takes all 6. A space before the E ends the number.
    const struct {
        const char* text;
        size_t length;
    } kCases[] = {{"1.5E", 3}, {"1.5E 3", 6}, {"1.5 E3", 3}, {"-nan", 0}, {"nan", 3}, {"+ nan", 5}, {"- inf", 5},
                  {".", 0},    {".5x", 2},   {"5.", 2},     {"+ 7 ", 3}, {"x", 0},   {"", 0},      {"1e+", 1}};
    for (const auto& test : kCases) EXPECT_EQ(test.length, NumberLength(test.text, '.')) << test.text;
}

TEST(NumberText, ReadsReals) {
    // A letter behind the number scales it, so "1.5k" is 1500. Bad text stores NaN, but a number
    // too large stores infinity.
    const struct {
        const char* text;
        bool good;
        double value;
    } kCases[] = {{"1.5k", true, 1500}, {" 2.5 m ", true, 0.0025}, {"7", true, 7},           {"3da", true, 30},
                  {"1,5", false, NAN},  {"5 apples", false, NAN}, {"-inf", true, -INFINITY}, {"1e400", false, INFINITY},
                  {"", false, NAN},     {"0.1", true, 0.1},       {"1.1u", true, 1.1e-6}};
    for (const auto& test : kCases) {
        double value = 0;
        EXPECT_EQ(test.good, TextToNum(test.text, kNumDouble, &value, -6, '.')) << test.text;
        // NaN is not equal to itself, so it needs a test of its own.
        if (std::isnan(test.value)) EXPECT_TRUE(std::isnan(value)) << test.text;
        else EXPECT_EQ(test.value, value) << test.text;
    }
    double value = 0;
    // With a comma as the decimal sign, the text refused above is good.
    EXPECT_TRUE(TextToNum("1,5", kNumDouble, &value, -6, ','));
    EXPECT_EQ(1.5, value);
}

TEST(NumberText, ReadsIntegers) {
    // Digits before a wrong character are still stored, so "1FZ" fails with 31. Without any digit
    // the 99 set below stays.
    const struct {
        const char* text;
        int32_t code;
        bool good;
        int32_t value;
    } kCases[] = {{"1F  ", kHexCode, true, 31}, {"1FZ", kHexCode, false, 31}, {"-12", kDecimalCode, true, -12},
                  {"2k", kDecimalCode, true, 2000}, {"101", kBinaryCode, true, 5}, {"Z", kHexCode, false, 99}};
    for (const auto& test : kCases) {
        int32_t value = 99;
        EXPECT_EQ(test.good, TextToNum(test.text, kNumI32, &value, test.code, '.')) << test.text;
        EXPECT_EQ(test.value, value) << test.text;
    }
}

TEST(NumberText, ReadsComplexNumbers) {
    // "2 ARG 0" gives size and angle. Of two signs the second counts, so "1+-2i" has -2. A bad
    // text makes the real part NaN, while the other part is still written, as the 2 in "1+2".
    const struct {
        const char* text;
        bool good;
        double real, imaginary;
    } kCases[] = {{"3", true, 3, 0},        {"2i", true, 0, 2},
                  {"1 + 2i", true, 1, 2},   {"1-2i", true, 1, -2},
                  {"2 ARG 0", true, 2, 0},  {"1k + 1m i", true, 1000, 0.001},
                  {"1+2", false, NAN, 2},   {"2k+3mi", true, 2000, 0.003},
                  {"-5ki", true, 0, -5000}, {"1e-3-infi", true, 0.001, -INFINITY},
                  {"1+-2i", true, 1, -2},   {"1.00 +-2.00 i", true, 1, -2},
                  {"1+-i", false, NAN, 0}};
    for (const auto& test : kCases) {
        double value[2] = {};
        EXPECT_EQ(test.good, TextToNum(test.text, kNumComplexDouble, value, -6, '.')) << test.text;
        if (test.good) EXPECT_EQ(test.real, value[0]) << test.text;
        else EXPECT_TRUE(std::isnan(value[0])) << test.text;
        EXPECT_EQ(test.imaginary, value[1]) << test.text;
    }
}
