#include "wuq_shared/String.h"

#include <clocale>
#include <functional>
#include <string>
#include <utility>

#include "wuq_shared/CharsetConversion.h"
#include "wuq_shared/Exception.h"

namespace zd::pemso {

namespace {

class ScopedLocale {
public:
    explicit ScopedLocale(const char* name) : m_before(std::setlocale(LC_CTYPE, nullptr)) {
        EXPECT_NE(nullptr, std::setlocale(LC_CTYPE, name));
    }
    ~ScopedLocale() { std::setlocale(LC_CTYPE, m_before.c_str()); }

private:
    std::string m_before;
};

template <class F>
std::string Refusal(F run) {
    try {
        run();
        return "none";
    } catch (const exception::Exception& caught) {
        return caught.what();
    }
}

}  // namespace

TEST(SharedStringTest, GrowsTwofoldAndFitsAssignments) {
    NarrowString text;
    EXPECT_EQ(0u, text.Capacity());
    EXPECT_STREQ("", text.CStr());
    text.Append("a");
    EXPECT_EQ(2u, text.Capacity());
    text.Append("bcd");
    EXPECT_EQ(8u, text.Capacity());
    text.Reserve(30);
    text.Assign("0123456789");
    EXPECT_EQ(10u, text.Capacity());
    text.Reserve(15);
    text.Assign("abcdefghij");
    EXPECT_EQ(15u, text.Capacity());
    EXPECT_EQ(10u, NarrowString(text).Capacity());
    text.Assign("");
    EXPECT_EQ(0u, text.Capacity());
    text.Append(0, 'x');
    EXPECT_STREQ("", text.CStr());
}

TEST(SharedStringTest, CopesWithItsOwnText) {
    NarrowString text("abcdef");
    text.Append(text.CStr() + 3);
    EXPECT_STREQ("abcdefdef", text.CStr());
    text.Append(text);
    EXPECT_STREQ("abcdefdefabcdefdef", text.CStr());
    text.Assign(text.CStr() + 1, 4);
    EXPECT_STREQ("bcde", text.CStr());
    text.Replace(1, 1, text);
    EXPECT_STREQ("bbcdede", text.CStr());
    const NarrowString moved = std::move(text);
    EXPECT_STREQ("bbcdede", moved.CStr());
}

TEST(SharedStringTest, EditsInTheMiddle) {
    const struct {
        const char* what;
        std::function<void(WideString&)> edit;
        std::wstring expected;
    } cases[] = {
        {"longer", [](WideString& s) { s.Replace(1, 2, WideString(L"12345")); }, L"a12345de"},
        {"shorter", [](WideString& s) { s.Replace(1, 3, WideString(L"123"), 1, 1); }, L"a2e"},
        {"past the end", [](WideString& s) { s.Replace(5, 9, WideString(L"12")); }, L"abcde12"},
        {"erase", [](WideString& s) { s.Erase(1, 3); }, L"ae"},
        {"erase nothing", [](WideString& s) { s.Erase(5); }, L"abcde"},
        {"erase by pointers", [](WideString& s) { s.Erase(s.begin(), s.begin() + 2, true); }, L"cde"},
        {"longer by filling", [](WideString& s) { s.Resize(7, L'-'); }, L"abcde--"},
        {"cut", [](WideString& s) { s.Resize(2); }, L"ab"},
        {"substring", [](WideString& s) { s = s.Substr(2, 99); }, L"cde"},
        {"joined", [](WideString& s) { s = s + s; }, L"abcdeabcde"},
    };
    for (const auto& c : cases) {
        WideString text(L"abcde");
        c.edit(text);
        EXPECT_EQ(c.expected, text.CStr()) << c.what;
    }
}

TEST(SharedStringTest, RefusesBadPositionsAndSizes) {
    NarrowString text("abcde");
    const std::string offset = "Out of range: String offset out of range";
    EXPECT_EQ(offset, Refusal([&] { text.Erase(6); }));
    EXPECT_EQ(offset, Refusal([&] { text.Substr(6); }));
    EXPECT_EQ(offset, Refusal([&] { text.Replace(0, 1, NarrowString("x"), 2); }));
    EXPECT_EQ("Out of range", Refusal([] { WideString(0x3FFFFFFF, L'x'); }));
    EXPECT_EQ("Out of range", Refusal([&] { text.Append(0xFFFFFFFF, 'x'); }));
    EXPECT_STREQ("abcde", text.CStr());
}

TEST(SharedStringTest, Searches) {
    const NarrowString text("abcabc");
    const struct {
        const char* what;
        uint32_t found, expected;
    } cases[] = {
        {"element", text.Find('b'), 1},
        {"element from", text.Find('b', 2), 4},
        {"element from the end", text.Find('b', 6), kNpos},
        {"text", text.Find("ca"), 2},
        {"text from", text.Find("abc", 1), 3},
        {"longer text", text.Find("abcabca"), kNpos},
        {"empty text", text.Find("", 3), 3},
        {"last element", text.RFind('b'), 4},
        {"last element up to", text.RFind('b', 3), 1},
        {"last text", text.RFind("abc"), 3},
        {"last text up to", text.RFind("abc", 2), 0},
        {"no last text", text.RFind("abd"), kNpos},
        {"last empty text", text.RFind(""), 6},
        {"one of", text.FindFirstOf("xc"), 2},
        {"none of", text.FindFirstNotOf("ab"), 2},
        {"last of", text.FindLastOf("ab"), 4},
        {"last of up to", text.FindLastOf("ab", 2), 1},
        {"last none of", text.FindLastNotOf("abc"), kNpos},
        {"in nothing", NarrowString().RFind('a'), kNpos},
    };
    for (const auto& c : cases) EXPECT_EQ(c.expected, c.found) << c.what;
    EXPECT_EQ(2u, WideString(L"ab\u0162b").Find(L"\u0162b"));
}

TEST(SharedStringTest, ComparesWithoutCaseOrExactly) {
    EXPECT_TRUE(NarrowString("abc") == "ABC");
    EXPECT_TRUE(NarrowString("ab") < "ABC");
    EXPECT_GT(NarrowString("abd").Compare("ABC"), 0);
    EXPECT_EQ('B' - 'C', NarrowString("ab").Compare("aC"));
    EXPECT_TRUE(WideString(L"abc") == L"aBc");
    EXPECT_EQ(-1, WideString(L"ab").Compare(L"aZ"));
    EXPECT_TRUE(Utf8String("\xC3\xA9x") == Utf8String("\xC3\xA9X"));
    EXPECT_TRUE(Utf8String("ab") < Utf8String("ABC"));
    EXPECT_THROW(Utf8String("\xFF").Compare(Utf8String("a")), exception::InvalidSequence);

    EXPECT_FALSE(NarrowString("abc").EqualsExact(NarrowString("ABC")));
    EXPECT_TRUE(ExactLess()(NarrowString("B"), NarrowString("a")));
    EXPECT_TRUE(ExactLess()(NarrowString("a"), NarrowString("\xC3")));
}

TEST(SharedStringTest, ConvertsThroughTheLocale) {
    {
        const ScopedLocale locale("C.UTF-8");
        EXPECT_STREQ(L"a\u00E9?b", WideString("a\xC3\xA9\xFF"
                                              "b")
                                       .CStr());
        NarrowString text("a");
        text.Append(L"\u00E9\u20AC");
        EXPECT_STREQ("a\xC3\xA9\xE2\x82\xAC", text.CStr());
    }
    const ScopedLocale locale("C");  // what services start with; their texts are UTF-8, or else Latin 1
    EXPECT_STREQ("a\xCE\xB1", NarrowString(L"a\u03B1").CStr());
    EXPECT_STREQ(L"a\u00E9\u00FCb", WideString("a\xC3\xA9\xFC" "b").CStr());
}

TEST(SharedStringTest, ConvertsUtf8WhateverTheLocale) {
    const ScopedLocale locale("C");
    EXPECT_STREQ("\xC3\xA9\xE2\x82\xAC", Utf8String(WideString(L"\u00E9\u20AC")).CStr());
    EXPECT_STREQ(L"\u00E9\u20AC", Utf8String("\xC3\xA9\xE2\x82\xAC").ToWide().CStr());
    EXPECT_THROW(Utf8String("\xC3").ToWide(), exception::InvalidSequence);
}

TEST(CharsetConversionTest, NamesItsEncodings) {
    wchar_t wide[4];
    wchar_t* end = wide + 4;
    const std::string latin = "a\xE9";
    EXPECT_EQ(2u, ConvertToWide(latin.data(), latin.data() + 2, "ISO-8859-1", wide, &end));
    EXPECT_EQ(L"a\u00E9", std::wstring(wide, end));
    EXPECT_THROW(ConvertToWide(latin.data(), latin.data() + 2, "no such", wide, &end), exception::InvalidLocale);

    const char16_t utf16[] = u"a\U0001F600\u00E9";
    end = Utf16LeToWide(utf16, utf16 + 4, wide, wide + 4);
    EXPECT_EQ(std::wstring({'a', 0x1F600, 0xE9}), std::wstring(wide, end));
    EXPECT_EQ(nullptr, Utf16LeToWide(utf16, utf16 + 2, wide, wide + 4));  // half of a pair
    EXPECT_EQ(nullptr, Utf16LeToWide(utf16, utf16 + 4, wide, wide + 1));
}

}  // namespace zd::pemso
