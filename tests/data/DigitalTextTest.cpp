/*
 * Tests DigitalGroupText, which turns a group of digital states into a number, a letter or "?".
 * Text passes the states on as pointer and count. Without a fixed-point format the code selects
 * the notation, so 1010 reads as 10, A or 12.
 */
#include "data/DigitalText.h"

#include <gtest/gtest.h>

#include "mgcore/NumToText.h"

namespace {

std::string Text(std::initializer_list<uint8_t> states, int32_t code, const DigitalFixedPoint* fixedPoint = nullptr) {
    return DigitalGroupText(states.begin(), static_cast<int32_t>(states.size()), code, fixedPoint);
}

TEST(DigitalText, GroupsAreNumbersLettersOrUnknown) {
    EXPECT_EQ("10", Text({1, 0, 1, 0}, kUnsignedCode));
    EXPECT_EQ("A", Text({1, 0, 1, 0}, kHexCode));
    EXPECT_EQ("12", Text({1, 0, 1, 0}, kOctalCode));
    EXPECT_EQ("1010", Text({1, 0, 1, 0}, kBinaryCode));
    EXPECT_EQ("L", Text({3, 3, 3}, kHexCode));
    EXPECT_EQ("?", Text({1, 0, 5}, kHexCode));
    EXPECT_EQ("", Text({}, kHexCode));
}

TEST(DigitalText, FixedPointNumbersAreReadFromTheLastStates) {
    const DigitalFixedPoint small = {4, 2, true, -1, 0}, positive = {4, 2, false, -1, 0}, tooLong = {65, 2, true, 6, 0};
    // Four bits with two before the point: the last states 0101 are 5, and 5 / 4 = 1.25.
    EXPECT_EQ("1.25", Text({0, 0, 0, 1, 0, 1}, 0, &small));
    // Signed 1101 is -3, so -0.75; the leading ones only repeat the sign. Unsigned, the same bits
    // give 13 / 4 = 3.25.
    EXPECT_EQ("-0.75", Text({1, 1, 1, 1, 0, 1}, 0, &small));
    EXPECT_EQ("?", Text({0, 1, 1, 1, 0, 1}, 0, &small));  // beyond its range
    EXPECT_EQ("3.25", Text({0, 0, 1, 1, 0, 1}, 0, &positive));
    EXPECT_EQ("?", Text({0, 0, 1}, 0, &tooLong));
}

TEST(DigitalText, FormatsOutOfDamagedFilesGiveShortTexts) {
    uint8_t states[70] = {};
    states[69] = 1;
    const int32_t odd[] = {-1, 0, 1, 64, 65, 1024, 32767, INT32_MAX, INT32_MIN};
    for (const int32_t word : odd)
        for (const int32_t integer : odd)
            for (const int32_t digits : odd) {
                const DigitalFixedPoint format = {word, integer, true, digits, digits};
                // No combination of odd values, negative or huge, may lead to a text beyond 1200
                // characters.
                EXPECT_LE(DigitalGroupText(states, 70, 0, &format).size(), 1200u)
                    << word << " " << integer << " " << digits;
            }
}

}  // namespace
