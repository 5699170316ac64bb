/*
 * Checks the helpers for standard strings: UTF-8 validation, conversion between encodings,
 * stepping over characters, comparing, hashing, splitting, replacing, and the way to and from the
 * engine's own strings. Several results depend on the LC_CTYPE locale of the process. Tests that
 * need UTF-8 hold a UTF8Locale, and the others count on the "C" locale it leaves behind.
 */
#include "mgcore/StringUtils.h"

#include <clocale>

#include "DebugCapture.h"
#include "Texts.h"
#include "mgcore/Strings.h"

namespace {

using std::string;

class UTF8Locale {
public:
    UTF8Locale() { EXPECT_NE(nullptr, setlocale(LC_CTYPE, "C.utf8")); }
    ~UTF8Locale() { setlocale(LC_CTYPE, "C"); }
};

TEST(StringUtilsTest, ValidatesUTF8) {
    // 0 is plain ASCII, 1 valid with longer characters, 2 invalid. Forms longer than needed are
    // refused, such as E0 80 80, except C0 80 for NUL. ED 9F BF is the last character before the
    // surrogates, which start at ED A0 80 and are refused. Six-byte forms pass from FC 84 on, the
    // first that need six bytes.
    const struct { string text; int32_t expected; } cases[] = {
        {"", 0}, {"plain text, longer than eight", 0}, {"\xC3\xA9", 1}, {"eight ascii \xE2\x82\xAC", 1},
        {"\xE0\x80\x80", 2}, {"\xED\xA0\x80", 2}, {string("\xC0\x80"), 1}, {"\x80", 2}, {"\xFE", 2}, {"a\xE2\x82", 2},
        {"\xF0\x8F\xBF\xBF", 2}, {"\xF0\x90\x80\x80", 1}, {"\xE2(\xA1", 2}, {"\xE0\xA0\x80", 1}, {"\xED\x9F\xBF", 1},
        {"\xF8\x87\xBF\xBF\xBF", 2}, {"\xFC\x83\xBF\xBF\xBF\xBF", 2}, {"\xFC\x84\x80\x80\x80\x80", 1},
    };
    for (const auto& c : cases) EXPECT_EQ(c.expected, ValidateUTF8(c.text.data(), c.text.size())) << c.text;
}

TEST(StringUtilsTest, ConvertsBetweenEncodings) {
    UTF8Locale locale;
    DebugCapture capture;
    // In latin the E9 stands alone, which makes it invalid as UTF-8.
    const string utf8 = "a\xC3\xA9\xF0\x9F\x98\x80", latin = "a\xE9";
    const std::wstring wide = L"a\u00E9\U0001F600";
    EXPECT_EQ(wide, UTF8ToWString(utf8));
    EXPECT_EQ(utf8, WStringToUTF8(wide));
    EXPECT_EQ(wide, StdStringToWString(utf8, kSystemText));
    EXPECT_EQ(utf8, WStringToStdString(wide));
    EXPECT_TRUE(DebugCapture::Messages().empty());
    // A failed conversion gives an empty text and a message, not a part of the text.
    EXPECT_EQ(L"", UTF8ToWString(latin));
    EXPECT_TRUE(capture.Has(2, "Unable to convert from UTF-8 to UTF-32LE"));
    // Text that isn't valid UTF-8 is taken to be in the system's encoding already and comes back
    // unchanged.
    EXPECT_EQ(latin, StdStringToSystem(latin, kUTF8TextIfValid));
    EXPECT_EQ(2, ConvertEncoding("no such thing", "UTF-8", "a", 1, const_cast<string*>(&latin)));
}

TEST(StringUtilsTest, StepsOverCharactersOfTheLocale) {
    // Still in the "C" locale, where each byte is a character.
    EXPECT_EQ(1, MBNextCharIndex("\xC3\xA9x", 0));
    UTF8Locale locale;
    EXPECT_EQ(2, MBNextCharIndex("\xC3\xA9x", 0));
    // A start within a character moves on by one byte, as does one that is cut off, so a loop over
    // bad text still ends.
    EXPECT_EQ(2, MBNextCharIndex("\xC3\xA9x", 1)) << "the middle of one";
    EXPECT_EQ(1, MBNextCharIndex("\xC3", 0)) << "cut off";
    // Two bytes would split the last character, so the cut falls back to 1.
    EXPECT_EQ(1u, MBCutLength("x\xC3\xA9", 3, 2)) << "no half of one";
    EXPECT_EQ(3u, MBCutLength("x\xC3\xA9", 3, 3));
}

TEST(StringUtilsTest, TheCLocaleHoldsNoWideText) {
    DebugCapture capture;
    // The euro sign has no form in this locale, so the whole result is empty.
    EXPECT_EQ("", WStringToStdString(L"\u20AC"));
    EXPECT_TRUE(capture.Has(2, "wcstombs failed: true"));
    EXPECT_EQ(L"ab", StdStringToWString("ab", kUTF8TextIfValid));
}

TEST(StringUtilsTest, ComparesWithoutCase) {
    // Only the sign is returned. The byte E9 sorts before "a", as a negative char does.
    const struct { const char *a, *b; int32_t expected; } cases[] = {
        {"text", "TEXU", -1}, {"text", "TEXT", 0}, {"text", "Textile", -1}, {"b", "A", 1}, {"\xE9", "a", -1},
    };
    for (const auto& c : cases) EXPECT_EQ(c.expected, StdStringCaseCmp(string(c.a), string(c.b))) << c.a << ' ' << c.b;
    EXPECT_EQ(0, StdStringCaseCmp(std::wstring(L"Wide"), std::wstring(L"wIDE")));
    EXPECT_TRUE(StdStringCaseEqual("aBc", "AbC"));
    EXPECT_EQ(TextHash("ABC", false), TextHash("abc", true));
    EXPECT_EQ(0x077905A6u, TextHash("printf", false));
    // Taken as -1 the byte gives 0xFFFFFFFF; folding the top four bits in as F0 and clearing them
    // leaves 0x0FFFFF0F. As 255 it would give just 0xFF.
    EXPECT_EQ(0x0FFFFF0Fu, TextHash("\xFF", false)) << "a negative byte";
}

TEST(StringUtilsTest, SplitsAndJoins) {
    std::vector<string> pieces;
    // Four separators make five pieces, including the empty ones at both ends, so joining puts
    // back four.
    SplitString(",a,,b,", ",", &pieces, kKeepEmptyPieces);
    EXPECT_EQ((std::vector<string>{"", "a", "", "b", ""}), pieces);
    string joined;
    JoinStrings(pieces, "; ", &joined);
    EXPECT_EQ("; a; ; b; ", joined);
    // The earlier pieces are replaced, not added to.
    SplitString(",a,,b,", ",", &pieces, kDropEmptyPieces);
    EXPECT_EQ((std::vector<string>{"a", "b"}), pieces);
    SplitString("", ",", &pieces, kKeepEmptyPieces);
    EXPECT_EQ(1u, pieces.size());
}

TEST(StringUtilsTest, ReplacesAndTrims) {
    const struct { const char *text, *find, *replacement, *all; int64_t next; } cases[] = {
        {"\\a\\", "\\", "\\\\", "\\\\a\\\\", 3}, {"aaa", "a", "", "", 0}, {"abc", "", "x", "abc", -1},
        {"abc", "b", "x", "axc", -1},
    };
    for (const auto& c : cases) {
        string text = c.text;
        EXPECT_EQ(c.next, StdStringReplaceFirst(&text, c.find, c.replacement)) << c.text;
        text = c.text;
        StdStringReplaceAll(&text, c.find, c.replacement);
        EXPECT_EQ(c.all, text);
    }
    string text = " \tx ";
    TrimBlanks(&text, kTrimLeading);
    EXPECT_EQ("x ", text);
    TrimBlanks(&text);
    EXPECT_EQ("x", text);
    // A lone quote passes, being both the first and the last character.
    EXPECT_TRUE(IsQuotedString("\""));
    EXPECT_FALSE(IsQuotedString("\"a'"));
}

TEST(StringUtilsTest, ConvertsTheEnginesStrings) {
    ShortText p;
    StdStringToPStr(string(300, 'a'), p);
    EXPECT_EQ(string(255, 'a'), PStrToStdString(p));
    LStrHandle h = nullptr;
    EXPECT_EQ(0, StdStringToLStrHandleSafe("abc", &h));
    EXPECT_EQ(1, StdStringToLStrHandleSafe("abc", nullptr));
    string text = "x";
    EXPECT_EQ(0, LStrHandleToStdStringSafe(h, &text, true));
    EXPECT_EQ("abc", text);
    // A null handle is an empty text, so the old "abc" must go.
    EXPECT_EQ(0, LStrHandleToStdStringSafe(nullptr, &text));
    EXPECT_EQ("", text);
}

}  // namespace
