// C strings, short strings and packed lists of them.
#include <vector>

#include "DebugCapture.h"
#include "Texts.h"
#include "mgcore/Strings.h"

namespace {

// Results are differences of bytes taken as unsigned: 0xFF against 'a' is 255 - 97 = 158, where
// signed bytes would give a negative number. When b ends first, StrCmp gives just 1 and StrCaseCmp
// the remaining letter.
TEST(StringCStrTest, ComparesByTheFirstDifference) {
    const struct { const char *a, *b; int32_t cmp, caseCmp; } cases[] = {
        {"ab", "abc", -'c', -'c'}, {"abc", "ab", 1, 'c'}, {"abc", "aBc", 'b' - 'B', 0},
        {"", "", 0, 0},            {"\xFF", "a", 0xFF - 'a', 0xFF - 'a'},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(c.cmp, StrCmp(c.a, c.b)) << c.a << ' ' << c.b;
        EXPECT_EQ(c.caseCmp, StrCaseCmp(c.a, c.b)) << c.a << ' ' << c.b;
    }
    EXPECT_EQ(0, StrNCmp("abc", "abd", 2));
    EXPECT_EQ(0, StrNCaseCmp("abC", "ABd", 2));
    // A limit behind both ends is harmless: the comparison stops where "AB" ends.
    EXPECT_EQ(1, StrNCaseCmp("abc", "AB", 9));
}

TEST(StringCStrTest, FindsAndCopies) {
    char buffer[8] = "xxxxxxx";
    // The two bytes behind "ab" are filled with NUL up to the limit of 4, and the rest stays.
    EXPECT_EQ(0, memcmp(StrNCpy(buffer, "ab", 4), "ab\0\0xxx", 8));
    // The limit takes only "abc"; the NUL behind it was already there from the copy before.
    EXPECT_EQ(0, memcmp(StrNCpy(buffer, "abcdef", 3), "abc\0xxx", 8));
    EXPECT_EQ(5u, StrCat(buffer, "de"));
    EXPECT_STREQ("de", StrFindChar(buffer, 'd'));
    // Unlike strchr, a search for NUL doesn't find the terminator.
    EXPECT_EQ(nullptr, StrFindChar(buffer, 0));
    // The blank and the tab within "A b\tC" are passed over. 0 means no match, and two empty
    // strings give it too.
    EXPECT_EQ(1, StrCaseFindSkipBlanks("xA b\tC", "abc"));
    EXPECT_EQ(0, StrCaseFindSkipBlanks("ab", "abc"));
    EXPECT_EQ(0, StrCaseFindSkipBlanks("", ""));
}

TEST(StringCStrTest, CountsUTF8Characters) {
    int32_t count = 0;
    // Characters of 1, 2, 3 and 4 bytes, 10 bytes in all. Byte 2 is the second half of the
    // two-byte one, so a count can't begin there.
    const char text[] = "a\xC3\xA9\xE2\x82\xAC\xF0\x9F\x98\x80";
    EXPECT_EQ(0, UTF8CountChars(text, 0, 10, &count));
    EXPECT_EQ(4, count);
    EXPECT_EQ(1, UTF8CountChars(text, 0, 9, &count)) << "the last one is cut";
    EXPECT_EQ(1675, UTF8CountChars(text, 2, 10, &count)) << "begins within a character";
    EXPECT_EQ(1, UTF8CountChars(text, -1, 10, &count));
}

TEST(StringPStrTest, NeverHoldsMoreThan255Bytes) {
    ShortText text(std::string(200, 'a'));
    // Only 55 of the 200 added bytes fit behind the first 200.
    EXPECT_EQ(255, PStrCat(text, ShortText(std::string(200, 'b'))));
    EXPECT_EQ(std::string(200, 'a') + std::string(55, 'b'), text.Str());
    EXPECT_EQ(255, CToPStr(std::string(300, 'c').c_str(), text));
    EXPECT_EQ(std::string(255, 'c'), text.Str());
    // The limit includes the length byte, so 4 leaves three characters.
    PStrNCpy(text, ShortText("0123456789"), 4);
    EXPECT_EQ("012", text.Str());
}

TEST(StringPStrTest, Compares) {
    // If one text begins the other, the result is only -1 or 1; otherwise it is the difference of
    // the first unequal bytes, as 'z' - 'a' = 25 at the eighth. The long pair differs at its tenth
    // byte, and only by case.
    const struct { const char *a, *b; int32_t cmp, caseCmp; } cases[] = {
        {"", "x", -1, -1}, {"ab", "abc", -1, -1}, {"b", "ab", 1, 1}, {"ABCDEFGHIJ", "ABCDEFGHIj", 'J' - 'j', 0},
        {"0123456z", "0123456a", 'z' - 'a', 'z' - 'a'}, {"\xFFx", "ax", 0xFF - 'a', 0xFF - 'a'},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(c.cmp, PStrCmp(ShortText(c.a), ShortText(c.b))) << c.a << ' ' << c.b;
        EXPECT_EQ(c.caseCmp, PStrCaseCmp(ShortText(c.a), ShortText(c.b))) << c.a << ' ' << c.b;
        EXPECT_EQ(c.caseCmp == 0, PStrCaseEqual(ShortText(c.a), ShortText(c.b)));
    }
}

TEST(StringPStrTest, ReadsNoFurtherThanTheShorterText) {
    // Each vector is exactly as long as its string, so reading a second character of "a" would
    // leave the allocation.
    const std::vector<uint8_t> one = {1, 'a'}, three = {3, 'a', 'b', 'c'};
    EXPECT_EQ(0, PStrEqual(three.data(), one.data()));
    EXPECT_EQ(0, PStrEqual(one.data(), three.data()));
    // The copy lies elsewhere in memory, so the bytes must be compared and not the addresses.
    EXPECT_EQ(1, PStrEqual(one.data(), std::vector<uint8_t>(one).data()));
}

TEST(StringPStrTest, SplitsAtTheFirstPlainSeparator) {
    // A separator behind a backslash doesn't split and loses its backslash: a\;b;c gives "a;b" and
    // "c". Only the result tells "x;" from "x", as the rest is empty for both.
    const struct { const char *text, *first, *rest; int32_t found; } cases[] = {
        {"a\\;b;c", "a;b", "c", 1}, {"abc", "abc", "", 0}, {";x", "", "x", 1}, {"x;", "x", "", 1}, {"", "", "", 0},
    };
    for (const auto& c : cases) {
        ShortText first, rest;
        EXPECT_EQ(c.found, PStrSplitEscaped(ShortText(c.text), ';', first, rest)) << c.text;
        EXPECT_EQ(c.first, first.Str());
        EXPECT_EQ(c.rest, rest.Str());
    }
}

TEST(StringPStrTest, FindsAndReplaces) {
    // The result is the offset just behind the match: "ll" covers 2 and 3, so 4.
    EXPECT_EQ(4, PStrCaseFind(ShortText("Hello"), 0, ShortText("LL")));
    // From offset 3 only "lo" is left. An empty search text isn't found either.
    EXPECT_EQ(-1, PStrCaseFind(ShortText("Hello"), 3, ShortText("LL")));
    EXPECT_EQ(-1, PStrCaseFind(ShortText("Hello"), 0, ShortText("")));
    EXPECT_EQ(1, PStrCaseEndsWith(ShortText("File.TXT"), ".txt"));
    // The ending is longer than the text, so the comparison must not start before it.
    EXPECT_EQ(0, PStrCaseEndsWith(ShortText("t"), "txt"));

    const std::string full(128, 'a');
    // The result is a flag, not a count: "aXbX" has two matches and gives 1. Doubling 128 letters
    // would need 256 bytes, one too many, and gives 0 with an empty output, whereas a text without
    // a match gives 0 and is copied. Matches don't overlap, so "aaa" without "aa" leaves "a".
    const struct { std::string text; const char *find, *replacement; std::string result; int32_t replaced; } cases[] = {
        {"aXbX", "X", "--", "a--b--", 1}, {"abc", "X", "y", "abc", 0}, {full, "a", "bb", "", 0},
        {"abc", "", "y", "abc", 0},       {"aaa", "aa", "", "a", 1},
    };
    for (const auto& c : cases) {
        ShortText out;
        EXPECT_EQ(c.replaced, PStrReplaceAll(out, ShortText(c.text), c.find, c.replacement)) << c.text;
        EXPECT_EQ(c.result, out.Str());
    }
    EXPECT_EQ(0u, PStrHash(nullptr, 0));
    EXPECT_EQ(0x077905A6u, PStrHash(ShortText("printf"), 0)) << "as in the System V ABI";
    // The flag folds letters to upper case before hashing, so the capitals hash the same without
    // it.
    EXPECT_EQ(PStrHash(ShortText("PRINTF"), 0), PStrHash(ShortText("printf"), 1));
}

class CPStrTest : public testing::Test {
protected:
    void Insert(const char* text, int32_t at) { ASSERT_EQ(0, CPStrInsert(*m_list, ShortText(text), at)); }
    // Joins the elements with a bar behind each, which makes empty ones visible, and checks on the
    // way that the handle is exactly as big as its elements need.
    std::string All() {
        std::string all;
        for (int32_t i = 0; i < (**m_list)->cnt; i++) all += StrOf(CPStrIndex(*m_list, i)) + "|";
        EXPECT_EQ(DSGetHandleSize(reinterpret_cast<UHandle>(*m_list)), CPStrSize(**m_list));
        return all;
    }
    AutoDSHandle<CPStrHandle> m_owner{reinterpret_cast<CPStrHandle>(DSNewHClr(4))};
    // Points at the handle inside m_owner, so the owner frees the right one even if a call
    // replaces it; m_owner must therefore be declared first.
    CPStrHandle* m_list = m_owner.Var();
};

TEST_F(CPStrTest, KeepsItsElementsPacked) {
    // A position behind the end appends and a negative one inserts at the front.
    Insert("b", 7);
    Insert("", -1);
    Insert("ccc", 2);
    EXPECT_EQ("|b|ccc|", All());
    // Reading clamps too: index 7 gives the last element.
    EXPECT_EQ("ccc", StrOf(CPStrIndex(*m_list, 7)));
    // The source lies in the list itself and moves when the empty first element grows by three
    // bytes.
    ASSERT_EQ(0, CPStrReplace(*m_list, CPStrIndex(*m_list, 2), 0)) << "by one of its own";
    EXPECT_EQ("ccc|b|ccc|", All());
    ASSERT_EQ(0, CPStrReplace(*m_list, ShortText("x"), 2));
    CPStrRemove(*m_list, 0);
    EXPECT_EQ("b|x|", All());
    // The comparison passed in decides whether "X" finds "x".
    EXPECT_EQ(1, CPStrFind(*m_list, ShortText("X"), PStrCaseCmp));
    EXPECT_EQ(-1, CPStrFind(*m_list, ShortText("X"), PStrCmp));
    EXPECT_EQ(0, CPStrClear(*m_list));
    EXPECT_EQ("", All());
    EXPECT_EQ(0, CPStrSetEmptyCount(m_list, 3));
    EXPECT_EQ("|||", All());
}

TEST_F(CPStrTest, RefusesNullLists) {
    DebugCapture capture;
    EXPECT_EQ(42, CPStrInsert(nullptr, ShortText("a"), 0));
    EXPECT_TRUE(capture.Has(3, "Bad inputs to CPStrInsertEfficient"));
    EXPECT_EQ(1, CPStrSetEmptyCount(nullptr, 3));
}

TEST(CLStrTest, ElementsAreFilledUpToFourBytes) {
    // Behind the count of 3, each element is a four-byte length and its text, filled up to a
    // multiple of four. "hello" takes 4 + 8 bytes from offset 4, so the empty element starts at 16
    // and "x" at 20.
    alignas(4) uint8_t bytes[] = {3, 0, 0, 0, 5, 0, 0, 0, 'h', 'e', 'l', 'l', 'o', 0, 0, 0,
                                  0, 0, 0, 0, 1, 0, 0, 0, 'x', 0, 0, 0};
    auto* list = reinterpret_cast<CLStr*>(bytes);
    EXPECT_EQ('x', CLStrIndex(list, 2)->str[0]);
    // Indices out of range give the nearest element, the last for 9 and the first for -1.
    EXPECT_EQ(CLStrIndex(list, 2), CLStrIndex(list, 9));
    EXPECT_EQ(5, CLStrIndex(list, -1)->cnt);
}

}  // namespace
