/*
 * Converts texts from UTF-8 to a code page and back and checks both results, then the inputs that
 * can't be converted. The second conversion reads what the first wrote, so the back column shows
 * what a round trip loses. Broken bytes, or a character the page lacks, become a question mark and
 * the call still returns 0; an unknown page returns 1.
 */
#include <gtest/gtest.h>

#include "DebugCapture.h"
#include "Texts.h"
#include "mgcore/Strings.h"

namespace {

TEST(CodePagesTest, ConvertsWhatItCan) {
    using namespace std::string_literals;
    const struct {
        std::string utf8;
        int32_t page;
        std::string other, back;
    } cases[] = {
        {"\xC3\xA9", 28591, "\xE9", "\xC3\xA9"},
        {"a\x80", 1252, "a?", "a?"},
        {"a\xE2\x82", 1252, "a?", "a?"},
        {"\xE2\x82\xAC!", 28605, "\xA4!", "\xE2\x82\xAC!"},
        {"\xE2\x82\xAC!", 28591, "?!", "?!"},
        {"\xC3\xA9", 10017, "?", "?"},
        {"\xD0\x84", 10017, "\xB8", "\xD0\x84"},
        {"\xC5\x82", 10029, "\xB8", "\xC5\x82"},
        {"\xC3\xBE", 10079, "\xDF", "\xC3\xBE"},
        {"Nam", 1258, "Nam", "Nam"},
        {"h\xFF!", 1200, "h\0?\0!\0"s, "h?!"},
        {std::string(3000, 'x') + "\xFF", 65001, std::string(3000, 'x') + "?", std::string(3000, 'x') + "?"},
    };
    for (const auto& c : cases) {
        const LongText source(c.utf8);
        LongText other, back;
        EXPECT_EQ(0, ConvertUTF8StringToCodePage(source.Get(), other.Var(), c.page));
        EXPECT_EQ(c.other, other.Str()) << c.page;
        EXPECT_EQ(0, ConvertCodePageStringToUTF8(other.Get(), back.Var(), c.page));
        EXPECT_EQ(c.back, back.Str()) << c.page;
    }
    // Bytes for page 1200, read directly: a lone last byte and half a surrogate pair each become
    // one question mark. The b is written \x62 because a plain b after \xD8 would be read as a
    // third hex digit.
    const std::pair<std::string, const char*> halfCharacters[] = {{"A\0B"s, "A?"}, {"A\0\0\xD8\x62\0c\0"s, "A?bc"}};
    for (const auto& [text, expected] : halfCharacters) {
        const LongText utf16(text);
        LongText utf8;
        EXPECT_EQ(0, ConvertCodePageStringToUTF8(utf16.Get(), utf8.Var(), 1200));
        EXPECT_EQ(expected, utf8.Str());
    }
    LongText out("old");
    EXPECT_EQ(0, ConvertUTF8StringToSystem(nullptr, out.Var()));
    EXPECT_EQ(nullptr, out.Get());
    DebugCapture capture;
    const LongText text("x");
    EXPECT_EQ(1, ConvertUTF8StringToCodePage(text.Get(), out.Var(), 99999));
    EXPECT_TRUE(capture.Has(2, "bad conversion specs"));
}

}  // namespace
