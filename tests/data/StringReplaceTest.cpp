/*
 * Checks replacing a range of a string by position, and replacing text that is searched for, with
 * tables of cases and then with random texts against a simple loop. Empty strings go in as null
 * handles, and null results are read as empty, so the tables can write both as "".
 */
#include <random>

#include "Texts.h"
#include "qxrt/Strings.h"

namespace {

// The pointer is good only while text lives. A temporary made from a table's const char* lasts
// until the end of the full expression, which covers the call.
const uint8_t* Bytes(const std::string& text) { return reinterpret_cast<const uint8_t*>(text.data()); }
int32_t Size(const std::string& text) { return static_cast<int32_t>(text.size()); }
std::string Content(const LongText& text) { return text.Get() ? text.Str() : ""; }
LStrHandle Made(const std::string& text) { return text.empty() ? nullptr : LongText(text).Release(); }

TEST(ReplaceSubString, Ranges) {
    // An offset below 0 or behind the end changes nothing, but one equal to the size appends. A
    // length that reaches too far is cut at the end, and a negative one counts as 0, so "abc" with
    // 1 and -5 becomes "aXbc".
    const struct {
        const char *string, *replacement;
        int32_t offset, length;
        const char *expected, *replaced;
    } cases[] = {
        {"abcdefg", "XY", 2, 3, "abXYfg", "cde"}, {"abc", "XYZ", 1, 1, "aXYZc", "b"}, {"abc", "X", 4, 1, "abc", ""},
        {"abc", "X", -1, 1, "abc", ""},           {"abc", "X", 3, 9, "abcX", ""},      {"abc", "X", 1, -5, "aXbc", ""},
        {"abc", "", 0, 9, "", "abc"},             {"", "new", 0, 0, "new", ""},        {"abc", "", 1, 1, "ac", "b"},
    };
    for (const auto& c : cases) {
        // The old content shows that the replaced part is overwritten even where it is empty.
        LongText string, replaced("old");
        string.Reset(Made(c.string));
        EXPECT_EQ(0, ReplaceSubString(string.Var(), Bytes(c.replacement), Size(c.replacement), c.offset, c.length,
                                      replaced.Var()));
        EXPECT_EQ(c.expected, Content(string));
        EXPECT_EQ(c.replaced, Content(replaced));
    }
    EXPECT_EQ(1, ReplaceSubString(nullptr, nullptr, 0, 0, 0, nullptr));
}

TEST(SearchReplaceString, Cases) {
    // The value behind is the position in the result after the last replacement, or -1 without a
    // match: "banana" from offset 2 has its first "a" at 3, and two new characters end at 5. A
    // negative offset counts as 0. Ignoring case does not join \xC4 and \xE4. If search and
    // replacement are both empty, behind is one past the match, so offset 1 gives 2.
    const struct {
        const char *string, *search, *replacement;
        int32_t offset, all, ignoreCase;
        const char* expected;
        int32_t count, behind;
    } cases[] = {
        {"banana", "a", "bb", 0, 1, 0, "bbbnbbnbb", 3, 9},   // longer
        {"banana", "a", "bb", 2, 0, 0, "banbbna", 1, 5},
        {"banana", "x", "yy", 0, 1, 0, "banana", 0, -1},
        {"banana", "ana", "", 0, 0, 0, "bna", 1, 1},         // shorter
        {"banana", "an", "x", 0, 1, 0, "bxxa", 2, 3},
        {"aaa", "a", "", 0, 1, 0, "", 3, 0},
        {"banana", "an", "NA", 2, 1, 0, "banNAa", 1, 5},     // as long
        {"xabcx", "ABC", "-", 0, 1, 1, "x-x", 1, 2},
        {"x\xC4x", "\xE4", "-", 0, 1, 1, "x\xC4x", 0, -1},
        {"abc", "a", "b", 3, 1, 0, "abc", 0, -1},
        {"abc", "a", "b", -3, 1, 0, "bbc", 1, 1},
        {"ab", "", "-", 0, 1, 0, "-a-b-", 3, 5},             // nothing lies everywhere
        {"ab", "", "-", 1, 0, 0, "a-b", 1, 2},
        {"ab", "", "-", 3, 1, 0, "ab", 0, -1},
        {"ab", "", "", 1, 1, 0, "ab", 2, 3},
        {"ab", "", "", 1, 0, 0, "ab", 1, 2},
        {"", "a", "b", 0, 1, 0, "", 0, -1},                  // no string
        {"", "", "new", 0, 1, 0, "new", 1, 3},
        {"", "", "new", 1, 1, 0, "", 0, -1},
        {"", "", "", 0, 0, 0, "", 1, 1},
        {"", "", "", 1, 1, 0, "", 0, -1},
    };
    for (const auto& c : cases) {
        LongText string;
        string.Reset(Made(c.string));
        // No row expects 7, so an output left unwritten is noticed.
        int32_t count = 7, behind = 7;
        EXPECT_EQ(0, SearchReplaceString(string.Var(), Bytes(c.search), Size(c.search), Bytes(c.replacement),
                                         Size(c.replacement), c.offset, c.all, c.ignoreCase, &count, &behind));
        EXPECT_EQ(c.expected, Content(string)) << c.string << ' ' << c.search;
        EXPECT_TRUE(count == c.count && behind == c.behind)
            << c.string << ' ' << c.search << ' ' << count << ' ' << behind;
    }
}

// Every length against each other, over texts full of near matches.
TEST(SearchReplaceString, AgreesWithPlainReplacing) {
    // The fixed seed gives the same texts on each run, so a failure can be repeated.
    std::mt19937 random(1);
    const auto word = [&](size_t least, size_t most) {
        std::string text(least + random() % (most - least + 1), 'a');
        for (char& c : text) c = "ab"[random() % 2];
        return text;
    };
    for (int i = 0; i < 2000; i++) {
        // The search has at least one letter, or the loop below would never advance; the
        // replacement may be empty.
        const std::string text = word(1, 40), search = word(1, 4), replacement = word(0, 5);
        std::string expected;
        int32_t count = 0, matches = 0;
        // Matches are taken from the left and do not overlap: "aaa" with "aa" replaced by "b"
        // gives "ba" and one match. Near the end compare sees a shorter piece, which cannot be
        // equal.
        for (size_t at = 0; at < text.size();) {
            const bool found = text.compare(at, search.size(), search) == 0;
            expected += found ? replacement : text.substr(at, 1);
            at += found ? search.size() : 1;
            matches += found;
        }
        LongText string(text);
        EXPECT_EQ(0, SearchReplaceString(string.Var(), Bytes(search), Size(search), Bytes(replacement),
                                         Size(replacement), 0, 1, 0, &count, nullptr));
        ASSERT_EQ(expected, Content(string)) << text << ' ' << search << ' ' << replacement;
        ASSERT_EQ(matches, count);
    }
}

}  // namespace
