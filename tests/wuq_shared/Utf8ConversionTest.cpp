#include "wuq_shared/Utf8Conversion.h"

#include <memory>
#include <string>

#include "wuq_shared/Exception.h"

namespace zd::pemso {

static std::wstring Decoded(const std::string& text) {
    std::unique_ptr<wchar_t, void (*)(void*)> wide(Utf8ToWideAlloc(text.data(), text.size()), operator delete);
    return wide.get();
}

static std::string Encoded(const std::wstring& text) {
    std::unique_ptr<char, void (*)(void*)> bytes(
        WideToUtf8Alloc(text.data(), text.data() + text.size()), operator delete);
    return bytes.get();
}

TEST(Utf8ConversionTest, ConvertsEverySequenceFormBothWays) {
    const struct {
        std::string bytes;
        uint32_t value;
    } cases[] = {
        {"\x7F", 0x7F},
        {"\xC2\x80", 0x80},
        {"\xE0\xA0\x80", 0x800},
        {"\xED\xA0\x80", 0xD800},
        {"\xF4\x90\x80\x80", 0x110000},
        {"\xF7\xBF\xBF\xBF", 0x1FFFFF},
        {"\xF8\x88\x80\x80\x80", 0x200000},
        {"\xFC\x84\x80\x80\x80\x80", 0x4000000},
        {"\xFD\xBF\xBF\xBF\xBF\xBF", 0x7FFFFFFF},
    };
    for (const auto& c : cases) {
        // Behind and before runs that are converted at once.
        const std::string run = "sixteen letters!";
        const std::wstring wide =
            L"sixteen letters!" + std::wstring(1, static_cast<wchar_t>(c.value)) + L"sixteen letters!";
        EXPECT_EQ(wide, Decoded(run + c.bytes + run)) << std::hex << c.value;
        EXPECT_EQ(run + c.bytes + run, Encoded(wide)) << std::hex << c.value;
        wchar_t value;
        const std::vector<char> whole(c.bytes.begin(), c.bytes.end());  // nothing behind the sequence is read
        EXPECT_EQ(static_cast<int32_t>(whole.size()), DecodeUtf8Char(&value, whole.data()));
        EXPECT_EQ(c.value, static_cast<uint32_t>(value));
    }
    EXPECT_EQ("a?b", Encoded({'a', static_cast<wchar_t>(0x80000000), 'b'}));
}

TEST(Utf8ConversionTest, RefusesMalformedText) {
    for (const char* text : {"\xC0\x80", "\xE0\x80\x80", "\xF0\x8F\xBF\xBF", "\xF8\x87\xBF\xBF\xBF",
                             "\xFC\x83\xBF\xBF\xBF\xBF", "\x80", "\xFE", "\xFF", "ab\xE2\x82", "\xE2(\xA1"}) {
        EXPECT_THROW(Decoded(text), exception::InvalidSequence) << text;
    }
    EXPECT_THROW(DecodeUtf8Char(nullptr, "\xE2\x82"), exception::InvalidSequence);
}

TEST(Utf8ConversionTest, KeepsToTheRoom) {
    char bytes[3] = {};
    EXPECT_EQ(-2, EncodeUtf8Char(bytes, bytes + 2, 0x20AC));
    EXPECT_EQ(0, bytes[0]);
    EXPECT_EQ(3, EncodeUtf8Char(bytes, bytes + 3, 0x20AC));
    EXPECT_EQ("\xE2\x82\xAC", std::string(bytes, 3));
    const wchar_t euros[] = {0x20AC, 0x20AC};
    EXPECT_THROW(WideToUtf8(euros, euros + 2, bytes, bytes + 3), exception::BufferOverflow);
    EXPECT_THROW(WideToUtf8(euros, euros + 2, bytes + 1, bytes), exception::InvalidArgument);
    EXPECT_EQ(3u, CountUtf8Bytes(euros, euros + 2, 5));
    wchar_t wide[1];
    EXPECT_THROW(Utf8ToWide("ab", &"ab"[2], wide, wide + 1), exception::BufferOverflow);
    const std::string two = "ab";
    EXPECT_EQ(1u, Utf8ToWidePart(two.data(), two.data() + 2, wide, wide + 1));
}

}  // namespace zd::pemso
