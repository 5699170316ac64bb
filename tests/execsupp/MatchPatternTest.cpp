/*
 * Splits texts at the first place where a compiled pattern fits, and checks the parts and the
 * offset behind the match. Except in the last test, Search does the work: it hands what
 * MakePattern made to MatchPattern and turns the views it gets into strings. Two tests use long
 * input to bound the stack and the time that matching takes.
 */
#include <gtest/gtest.h>

#include <string>

#include "Texts.h"
#include "qxrt/TextFunctions.h"

namespace {

struct Found {
    std::string before, match, after;
    // Offset just behind the match, so an empty match at the start gives 0. Without a match it is
    // -1, and before holds the whole text.
    int32_t next;
    bool operator==(const Found&) const = default;
};
void PrintTo(const Found& f, std::ostream* out) {
    *out << f.before << '|' << f.match << '|' << f.after << ' ' << f.next;
}

const uint8_t* Bytes(const std::string& text) {
    return reinterpret_cast<const uint8_t*>(text.data());
}
std::string Text(const SubStringRec& view) {
    return {reinterpret_cast<const char*>(view.data), static_cast<size_t>(view.length)};
}

Found Search(const std::string& pattern, const std::string& text, int32_t offset = 0) {
    LongText compiled;
    EXPECT_EQ(0, MakePattern(static_cast<int32_t>(pattern.size()), Bytes(pattern), compiled.Var()));
    SubStringRec parts[3] = {};
    Found found{};
    // With 7 the parts come back as views, which are read while text still exists; the last test
    // passes 0 and gets strings.
    EXPECT_EQ(0, MatchPattern(compiled.Get(), static_cast<int32_t>(text.size()), Bytes(text), offset, &parts[0],
                              &parts[1], &parts[2], &found.next, 7));
    found.before = Text(parts[0]);
    found.match = Text(parts[1]);
    found.after = Text(parts[2]);
    return found;
}

TEST(MatchPatternTest, FindsTheFirstPlace) {
    // A caret holds at the offset, so from 1 it finds the b of abc. For a?b in aab, the try at 0
    // takes one a and then meets another instead of b, so the match starts at 1.
    const struct {
        const char *pattern, *text;
        int32_t offset;
        Found found;
    } cases[] = {
        {"[0-9]+", "abc123def", 0, {"abc", "123", "def", 6}},
        {"^b", "abc", 1, {"a", "b", "c", 2}},
        {"^b", "abc", 0, {"abc", "", "", -1}},
        {"a*", "", 0, {"", "", "", -1}},
        {"a*", "b", 0, {"", "", "b", 0}},
        {"c$", "cbc", 0, {"cb", "c", "", 3}},
        {"*a", "b*a", 0, {"b", "*a", "", 3}},
        {"a?b", "aab", 0, {"a", "ab", "", 3}},
        {"a.*b.*c", "xabbcbcd", 0, {"x", "abbcbc", "d", 7}},
        {"[~0-9 ]+", "12 ab3", 0, {"12 ", "ab", "3", 5}},
        {"[a-Z]", "b-", 0, {"b", "-", "", 2}},
        {"\\5B\\s", "a[ ", 0, {"a", "[ ", "", 3}},
        {"[^a]", "\n", 0, {"\n", "", "", -1}},
        {"[~a]", "\n", 0, {"", "\n", "", 1}},
        {"[]", "a", 0, {"a", "", "", -1}},
        {"b", "ab", 5, {"ab", "", "", -1}},
    };
    for (const auto& c : cases)
        EXPECT_EQ(c.found, Search(c.pattern, c.text, c.offset)) << c.pattern << " in " << c.text;
}

TEST(MatchPatternTest, LongRunsNeedNoStack) {
    std::string pattern;
    for (int i = 0; i < 200000; i++) pattern += "a?";
    const std::string text(200000, 'a');
    // All 200000 optional items take a letter, so a matcher that called itself for each would go
    // that deep.
    EXPECT_EQ(200000, Search(pattern, text).next);
}

// One way after the other, the first of these would take years.
TEST(MatchPatternTest, NoPatternTakesForEver) {
    const std::string many(100000, 'a'), few(4000, 'a');
    EXPECT_EQ(-1, Search("a*a*a*a*a*b$", few).next);
    EXPECT_EQ(-1, Search("^a+a+a+a+a+b", few).next);
    EXPECT_EQ(-1, Search("a*b", many).next);
    const Found found = Search("a*a*a+[ab]?b.*c", many + "xaabbcbcd");
    EXPECT_EQ(many + "x", found.before);
    EXPECT_EQ("aabbcbc", found.match);
    EXPECT_EQ("d", found.after);
    EXPECT_EQ("aab", Search("a*a*a*a*b$", few + "xaab").match);
}

TEST(MatchPatternTest, PartsMayReplaceTheText) {
    LongText compiled, text("key=value"), match, after;
    MakePattern(1, Bytes("="), compiled.Var());
    // The text handle is both source and first result, so the other two parts must not be read
    // from it after it was overwritten.
    EXPECT_EQ(0,
              MatchPattern(compiled.Get(), 9, (*text.Get())->str, 0, text.Var(), match.Var(), after.Var(), nullptr, 0));
    EXPECT_EQ("key", text.Str());
    EXPECT_EQ("=", match.Str());
    EXPECT_EQ("value", after.Str());
}

}  // namespace
