/*
 * Tests the JSON writer and the JSON reader. On the writing side it compares WriteDouble with
 * printf's "%.20g" and looks at the indented text of a YAJLDataFormat. On the reading side
 * JSONTree parses whole texts, and its nodes are then asked for strings and members. The tests
 * share nothing, so they can run in any order.
 */
#include <cmath>
#include <cstring>
#include <random>

#include "DebugCapture.h"
#include "dataformats/JSONTree.h"
#include "dataformats/YAJLDataFormat.h"

using namespace std::string_literals;

namespace {

TEST(JSONGeneratorTest, DoublesHaveTwentyDigits) {
    const struct {
        double value;
        const char* text;
    } cases[] = {
        {1, "1"},
        {0, "0"},
        {-0.0, "-0"},
        {0.1, "0.10000000000000000555"},
        {double{0.1f}, "0.10000000149011611938"},
        {1e20, "1e+20"},
        {-1e19, "-10000000000000000000"},
        {1e-5, "1.0000000000000000818e-05"},
        {123.5, "123.5"},
        {0.00025, "0.0002500000000000000052"},
    };
    for (const auto& c : cases) {
        // WriteDouble returns the end of what it wrote, and the string is built from that pointer,
        // not from a terminating zero.
        char text[40];
        EXPECT_EQ(c.text, std::string(text, JSONGenerator::WriteDouble(c.value, text)));
    }
    std::mt19937_64 random(1);
    for (int i = 0; i < 200000; i++) {
        // All numbers, and those with few bits behind the point, among which are ties.
        double value = std::ldexp(static_cast<double>(random() >> 11), static_cast<int>(random() % 90) - 75);
        // Every third value is cut to eighths and then shifted down by 3 to 62 bits, which leaves
        // few significant bits.
        if (i % 3 == 0) value = std::ldexp(std::floor(std::ldexp(value, 3)), -3 - static_cast<int>(random() % 60));
        char text[40], expected[40];
        *JSONGenerator::WriteDouble(value, text) = 0;
        snprintf(expected, sizeof expected, "%.20g", value);
        ASSERT_STREQ(expected, text);
    }
}

TEST(JSONGeneratorTest, BeautifiedObjectsHaveALineForEachMember) {
    YAJLDataFormat json(true);
    {
        // The closing brace is written when this object goes out of scope, so the block must end
        // before GetText.
        const YAJLDataFormat::Map object(json);
        EXPECT_EQ(0, json.GenerateIntegerMember("a", 1));
        EXPECT_EQ(0, json.GenerateBoolMember("b", true));
        EXPECT_EQ(0, json.GenerateStringMember("c", "\1\t/\"", 4));
    }
    EXPECT_EQ("{\n    \"a\": 1,\n    \"b\": true,\n    \"c\": \"\\u0001\\t/\\\"\"\n}\n", json.GetText());
    DebugCapture capture;
    EXPECT_EQ(4, json.GenerateBoolMember("d", true));  // the text is complete
    EXPECT_TRUE(capture.Has(kDPrintf, "GenerateBoolMember: err=4; generating key: \"d\""));
    EXPECT_EQ("", json.GetText());
}

TEST(JSONTreeTest, OnlyWholeValuesAreAccepted) {
    JSONTree tree;
    for (const char* good :
         {"1", " [ ] ", "{\"a\" : [1 , -0.5e+3, {} ] , \"a\":null}", "\"\\u00e4\xC3\xA4\"", "NaN", "[-Infinity]"})
        EXPECT_TRUE(tree.Parse(good)) << good;
    // With its 1001 closing brackets this is well-formed, so only the depth can get it refused.
    const std::string deep(1001, '[');
    for (const std::string& bad : {""s,         " "s,       "[1,]"s,    "{\"a\":1,}"s,  "{a:1}"s,
                                   "[1] 2"s,    "// a\n1"s, "01"s,      "1."s,          ".5"s,
                                   "-"s,        "+1"s,      "1e"s,      "-NaN"s,        "tru"s,
                                   "\"a"s,      "\"\n\""s,  "\"\\x\""s, "\"\\u12g4\""s, "\"\xFF\""s,
                                   "\"\xC3\""s, "[1}"s,     "]"s,       "{\"a\"}"s,     deep + std::string(1001, ']')})
        EXPECT_FALSE(tree.Parse(bad)) << bad;
}

TEST(JSONTreeTest, StringsLoseTheirEscapes) {
    JSONTree tree;
    std::string buffer;
    // A surrogate pair becomes one character of four UTF-8 bytes, while each lone half becomes a
    // question mark.
    ASSERT_TRUE(tree.Parse(R"("\"\\\/\b\n\u00e4\ud83d\ude00\ud83d.\ude00")"));
    EXPECT_EQ("\"\\/\b\n\xC3\xA4\xF0\x9F\x98\x80?.?", tree.String(*tree.Root(), &buffer));
    ASSERT_TRUE(tree.Parse(R"({"a":[1,[2]],"\u0062":3,"b":4})"));
    EXPECT_EQ("3", tree.Text(*tree.Member(*tree.Root(), "b")));  // the first one
    EXPECT_EQ(nullptr, tree.Member(*tree.Root(), "B"));
}

}  // namespace
