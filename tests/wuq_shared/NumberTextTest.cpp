#include "wuq_shared/NumberText.h"

#include <functional>
#include <string>

#include "wuq_shared/Exception.h"

namespace zd::pemso {

TEST(NumberTextTest, WritesIntegers) {
    const struct {
        WideString text;
        const wchar_t* expected;
    } cases[] = {
        {IntegerToString(uint8_t{255}, 16), L"FF"},
        {IntegerToString(0u, 2), L"0"},
        {IntegerToString(-255, 10), L"-255"},
        {IntegerToString(INT32_MIN, 10), L"-2147483648"},
        {IntegerToString(-1, 16), L"FFFFFFFF"},
        {IntegerToString(uint64_t{35}, 36), L"Z"},
        {IntegerToString(UINT64_MAX, 2), L"1111111111111111111111111111111111111111111111111111111111111111"},
    };
    for (const auto& c : cases) EXPECT_STREQ(c.expected, c.text.CStr());
    for (int32_t base : {0, 1, 37}) EXPECT_THROW(IntegerToString(5u, base), exception::UnableToConvert);
}

// The number as text, or "refused".
template <class F>
static std::string Read(F read) {
    try {
        return std::to_string(read());
    } catch (const exception::UnableToConvert&) {
        return "refused";
    }
}

TEST(NumberTextTest, ReadsIntegers) {
    const struct {
        const char* text;
        int32_t base;
        std::string u64, u32, i32, u8Strict;
    } cases[] = {
        {"255", 10, "255", "255", "255", "255"},
        {"256", 10, "256", "256", "256", "refused"},
        {" 42abc", 10, "42", "42", "42", "refused"},
        {"+7", 10, "7", "7", "7", "7"},
        {"-1", 10, "18446744073709551615", "4294967295", "-1", "255"},
        {"-1", 16, "1", "1", "1", "1"},
        {"0x1F", 16, "31", "31", "31", "31"},
        {"0x", 16, "0", "0", "0", "refused"},
        {"zZ", 36, "1295", "1295", "1295", "refused"},
        {"", 10, "0", "0", "0", "refused"},
        {"abc", 10, "0", "0", "0", "refused"},
        {"2147483648", 10, "2147483648", "2147483648", "refused", "refused"},
        {"-2147483648", 10, "18446744071562067968", "2147483648", "-2147483648", "refused"},
        {"-2147483649", 10, "18446744071562067967", "2147483647", "refused", "refused"},
        {"18446744073709551615", 10, "18446744073709551615", "refused", "refused", "refused"},
        {"18446744073709551616", 10, "refused", "refused", "refused", "refused"},
        {"1", 1, "refused", "refused", "refused", "refused"},
    };
    for (const auto& c : cases) {
        const NarrowString text(c.text);
        EXPECT_EQ(c.u64, Read([&] { return StringToUInt64(text, c.base); })) << c.text;
        EXPECT_EQ(c.u32, Read([&] { return StringToUInt32(WideString(text), c.base); })) << c.text;
        EXPECT_EQ(c.i32, Read([&] { return StringToInt32(WideString(text), c.base); })) << c.text;
        EXPECT_EQ(c.u8Strict, Read([&] { return StringToUInt8Strict(text, c.base); })) << c.text;
    }
    EXPECT_EQ(65535, StringToUInt16Strict(NarrowString("65535"), 10));
}

TEST(NumberTextTest, WritesAndReadsFloats) {
    const struct {
        FloatNotation notation;
        int32_t precision;
        double value;
        const char* expected;
    } cases[] = {
        {kGeneral, 6, 1.5, "1.5"},
        {kGeneral, 6, 1234567, "1.23457e+06"},
        {kScientific, 6, 1.5, "1.500000e+00"},
        {kFixed, 6, 1.5, "1.500000"},
        {kFixed, 0, 2.0, "2"},
    };
    NarrowString text;
    for (const auto& c : cases) {
        FloatToString(&text, "C", c.notation, c.precision, c.value);
        EXPECT_STREQ(c.expected, text.CStr());
    }
    EXPECT_THROW(FloatToString(&text, "C", kGeneral, -1, 1), exception::UnableToConvert);
    EXPECT_THROW(FloatToString(&text, "no such locale", kGeneral, 6, 1), exception::UnableToConvert);
    EXPECT_EQ(2.5, StringToFloat(" 2.5xyz", "C"));
    for (const char* bad : {"xyz", "", "1e999"}) EXPECT_THROW(StringToFloat(bad, "C"), exception::UnableToConvert);
}

}  // namespace zd::pemso
