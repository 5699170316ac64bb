/*
 * Checks matching, escaping and replacing by regular expressions, on fixed cases and on random
 * texts. Find runs a search through both matching functions and expects them to agree. One random
 * test holds replacing everything at once against replacing match by match; the other holds the
 * offsets of a match against what a single replacement did. All offsets count bytes.
 */
#include <gtest/gtest.h>
#include <pthread.h>

#include <string>
#include <vector>

#include "Fuzz.h"
#include "execsupp/TextResults.h"
#include "mgcore/MemoryManager.h"
#include "qxrt/Strings.h"
#include "qxrt/TextFunctions.h"

using namespace std::string_literals;

namespace {

// Owns its handle, and can't be copied because both copies would dispose it.
class Text {  // a string of a running program
public:
    Text(const std::string& text) { SetText(&m_handle, text); }
    ~Text() { DSDisposeHandle(reinterpret_cast<UHandle>(m_handle)); }
    Text(const Text&) = delete;
    operator LStrHandle() const { return m_handle; }
    // Lets &text stand for the LStrHandle* that a function may change, so the address of the Text
    // itself is not to be had this way.
    LStrHandle* operator&() { return &m_handle; }
    std::string Get() const { return std::string(TextOf(m_handle)); }

private:
    LStrHandle m_handle = nullptr;
};

struct Match {
    MgErr err;
    std::vector<int32_t> offsets;
    bool operator==(const Match&) const = default;
};
void PrintTo(const Match& match, std::ostream* out) {
    *out << match.err << ':';
    for (const int32_t offset : match.offsets) *out << ' ' << offset;
}

enum { kCaseless = 1, kMultiLine = 2, kLiteral = 4 };

// Returns the error and the offsets in pairs of begin and end: the whole match first, then the
// groups.
Match Find(const std::string& pattern, const std::string& subject, int32_t options = 0, int32_t start = 0) {
    const Text p(pattern), s(subject);
    const UHandle result = DSNewHandle(0);
    // The first word is the number of offsets after it. The handle is followed anew on each call,
    // because a search may have moved its block.
    const auto offsets = [result] {
        const auto words = reinterpret_cast<int32_t*>(*result);
        return std::vector<int32_t>(words + 1, words + 1 + words[0]);
    };
    // Braces evaluate from left to right, so the search has filled result before offsets() reads
    // it.
    Match match = {MatchRegExp(p, s, options & kCaseless, options & kMultiLine, options & kLiteral, start, result),
                   offsets()};
    // MatchRegExpEfficient takes no literal flag, so literal searches have nothing to compare
    // with.
    if (!(options & kLiteral)) {
        EXPECT_EQ(match.err, MatchRegExpEfficient(p, s, options & kCaseless, options & kMultiLine, start, result))
            << pattern;
        EXPECT_EQ(match.offsets, offsets()) << pattern;
        EXPECT_EQ(pattern, p.Get());
    }
    DSDisposeHandle(result);
    return match;
}

TEST(RegularExpressionsTest, Matches) {
    // A group that took no part has -1 for both offsets.
    EXPECT_EQ((Match{0, {0, 1, -1, -1}}), Find("a(b)?", "ac"));
    EXPECT_EQ((Match{0, {1, 3, 2, 3}}), Find("a(b)?", "cab"));
    EXPECT_EQ((Match{0, {-1, -1}}), Find("x", "abc"));
    // An empty pattern answers 0 to 0 here, although the search starts at 2.
    EXPECT_EQ((Match{0, {0, 0}}), Find("", "abc", 0, 2));
    EXPECT_EQ((Match{0, {0, 0}}), Find("^$", ""));
    EXPECT_EQ((Match{0, {2, 3}}), Find("B", "b b", kCaseless, 1));
    EXPECT_EQ((Match{0, {2, 3}}), Find("^b", "a\nb", kMultiLine));
    // Taken literally, the dot doesn't match the b, so "abc" at 0 is passed over for "a.c" at 3.
    EXPECT_EQ((Match{0, {3, 6}}), Find("a.c", "abca.c", kLiteral));
    EXPECT_EQ((Match{0, {0, 2}}), Find(".", "\xC3\xA9")) << "a character";
    EXPECT_EQ((Match{0, {0, 1}}), Find(".", "\xE9")) << "a byte of no UTF-8";
    EXPECT_EQ((Match{0, {1, 2}}), Find(".", "\xC3\xA9", 0, 1)) << "a start within a character";
    // The pattern is used up to its zero byte: "a" is still found, along with the error.
    EXPECT_EQ((Match{-4702, {0, 1}}), Find("a\0b"s, "ab"));
    // The errors from here on leave no offsets at all, not even the pair of -1 that means no
    // match.
    EXPECT_EQ((Match{-4614, {}}), Find("(a", "a"));
    EXPECT_EQ((Match{-4600, {}}), Find("a", "a", 0, 5));
    EXPECT_EQ((Match{-4701, {}}), Find("(a|b)*$", std::string(50000, 'a') + "c"));
    // Each of these characters gets a backslash except the x, which has no special meaning.
    const Text special(".?\\[]-~^+*$(){}|x");
    ASSERT_EQ(0, EscapeRegExp(special));
    EXPECT_EQ("\\.\\?\\\\\\[\\]\\-\\~\\^\\+\\*\\$\\(\\)\\{\\}\\|x", special.Get());
}

TEST(RegularExpressionsTest, Replacing) {
    // The next bit after kLiteral, so one options column can hold it together with the flags of
    // Find.
    constexpr int32_t kAll = 8;
    // The column next is where a following search would start in the new text. After an empty
    // match it lies one character further: "x*" by "-" in "ab" gives "-ab" and 2, behind the "a".
    // Replacing all gives "-a-b-" and 6, one past the end. It is -1 when nothing was replaced, and
    // for an empty pattern even when something was. In replacements, $0, unknown groups such as $3
    // and an unclosed ${2 stay as they are, and \$ gives a plain dollar sign.
    const struct {
        std::string pattern, replacement, subject;
        int32_t options, start;
        std::string expected;
        MgErr err;
        int32_t count, next;
    } cases[] = {
        {"x*", "-", "ab", kAll, 0, "-a-b-", 0, 3, 6},
        {"x*", "-", "ab", 0, 0, "-ab", 0, 1, 2},
        {"b", "[$0]", "abab", 0, 2, "aba[$0]", 0, 1, 7},
        {"(a)(b)?", "<$1$2$3\\$1${01}${0}${2>", "ab", 0, 0, "<ab$3$1a${0}${2>", 0, 1, 16},
        {"(a)", "${99999999999}$", "a", 0, 0, "${}$", 0, 1, 4},
        {"a", "", "aaa", kAll, 0, "", 0, 3, 0},
        {"a", "x", "bbb", kAll, 0, "bbb", 0, 0, -1},
        {"a.c", "x", "abc a.c", kLiteral | kAll, 0, "abc x", 0, 1, 5},
        {"", "-", "ab", kAll, 0, "-a-b-", 0, 3, -1},
        {"", "-", "ab", 0, 0, "-ab", 0, 1, -1},
        {"", "new", "", kAll, 0, "new", 0, 1, -1},
        {"(", "x", "ab", kAll, 0, "ab", -4614, 0, -1},
        {"a", "x", "ab", kAll, 3, "ab", -4600, 0, -1},
        {"b\0"s, "x", "ab", kAll, 0, "ax", -4702, 1, 2},
        // Each search sees what was replaced before it.
        {"(?<=a)b|^b", "a", "bbbb", kAll, 0, "aaaa", 0, 4, 4},
        {"(?<!long replacement)b", "long replacement", "bbxb", kAll, 0, "long replacementbxlong replacement", 0, 2, 34},
        {"^a", "", "aaab", kAll, 0, "b", 0, 3, 0},
        {"\\bb", "c", "b bb", kAll, 0, "c cb", 0, 2, 3},
        // Characters stay whole; where the text is no UTF-8, bytes count.
        {"x*", "-", "\xC3\xA9z", kAll, 0, "-\xC3\xA9-z-", 0, 3, 7},
        {"x*", "-", "\xC3\xA9\xFF", kAll, 0, "-\xC3-\xA9-\xFF-", 0, 4, 8},
        {".", "\xFF", "\xC3\xA9\xC3\xA9", kAll, 0, "\xFF\xFF\xFF", 0, 3, 3},
    };
    // Two of the later rows in steps: in "bbbb" the first b becomes a through ^b, and each further
    // b then has an a before it, which gives "aaaa". Replacing the first of two é by \xFF makes
    // the text invalid UTF-8, so the two bytes of the second é are replaced singly, three
    // replacements in all.
    for (const auto& c : cases) {
        Text subject(c.subject);
        // Neither 0 nor -1, so the rows with errors show that both are set on failure too.
        int32_t count = 7, next = 7;
        const std::string what = c.pattern + " by " + c.replacement + " in " + c.subject;
        // The flags are passed as their bits, 2, 4 or 8, and not as 1.
        EXPECT_EQ(c.err, RegExpReplace(Text(c.pattern), Text(c.replacement), &subject, 0, c.options & kMultiLine,
                                       c.options & kLiteral, c.start, c.options & kAll, &count, &next))
            << what;
        EXPECT_EQ(c.expected, subject.Get()) << what;
        EXPECT_EQ(c.count, count) << what;
        EXPECT_EQ(c.next, next) << what;
    }
    EXPECT_EQ(1, RegExpReplace(nullptr, nullptr, nullptr, 0, 0, 0, 0, 0, nullptr, nullptr));
}

// The routine keeps searches short; looking for each match in the whole text as it is by then must give the same.
TEST(RegularExpressionsTest, FuzzedReplacingOneByOneInTheWholeTextGivesTheSame) {
    // Many of these look at what surrounds the match or at where the search started, so an earlier
    // replacement can change whether a later match exists.
    const char* const patterns[] = {"a",     "b*",    "(a|b)c?", "\\bb",          "(?<=ab)a",    "(?<!b)(a)|c",
                                    "^a",    "a$",    "\\Ab",    "(?m)^.b?",      "(?<=^|\\n)b", "\\Gb?a",
                                    "b\\Ka", "(?=a)", "\\Bc",    "(a)(?!b)|(\\n)"};
    const char* const replacements[] = {"", "b", "$1a", "ca$2b", "\n", "abcabcabcabc "};
    Fuzz(2000, [&](FuzzRandom& random) {
        const Text pattern(patterns[random() % std::size(patterns)]),
            replacement(replacements[random() % std::size(replacements)]);
        std::string text;
        // The length is drawn once, 0 to 29; a and b come twice as often as the others.
        for (size_t length = random() % 30; text.size() < length;) text += "aabbc \n"[random() % 7];
        Text all(text), stepwise(text);
        int32_t count, next, steps = 0, start = static_cast<int32_t>(random() % (text.size() + 1));
        const std::string what =
            pattern.Get() + " by " + replacement.Get() + " in " + text + " from " + std::to_string(start);
        ASSERT_EQ(0, RegExpReplace(pattern, replacement, &all, 0, 0, 0, start, 1, &count, &next));
        int32_t expectedNext = -1;
        // Replaces one match per round and goes on behind it. An empty match at the end moves
        // start past the text, where another search would be an error, so the loop ends there.
        for (int32_t found = 1; found && start <= static_cast<int32_t>(stepwise.Get().size()); steps += found) {
            int32_t behind;
            ASSERT_EQ(0, RegExpReplace(pattern, replacement, &stepwise, 0, 0, 0, start, 0, &found, &behind));
            // Without a match behind is -1, which must not become the start or replace the last
            // good position.
            if (found) expectedNext = start = behind;
        }
        ASSERT_EQ(stepwise.Get(), all.Get()) << what;
        ASSERT_EQ(steps, count) << what;
        ASSERT_EQ(expectedNext, next) << what;
    });
}

// Searches look at a piece of a long text first. Replacing looks at all of it.
TEST(RegularExpressionsTest, FuzzedMatchesInLongTextsAreThoseOfTheWholeText) {
    // Many of these depend on what follows the match or on the end of the text, which the end of a
    // piece could be mistaken for.
    const char* const patterns[] = {"b",          "a+b?",      "$",       "(?m)$", "(?m)^b",  "a(?!b)",
                                    "a(?=\\n|$)", "\\Ab|\\Gc", "\\bb\\b", "x*b|$", "(?<=a)b", "(?<!x)b",
                                    "(b)?(\\n)",  "[^x]",      "a.",      "\\xC3", "é*b",     "\\B$",
                                    "\\z",        "c\\R",      "a.*b",    "\\Ka*"};
    Fuzz(3000, [&](FuzzRandom& random) {
        const std::string pattern = patterns[random() % std::size(patterns)];
        const char* const pieces[] = {"a", "a", "b", "b", "c", "\n", "\r\n", " ", "é", "é", "\xC3"};
        // Leaves out up to three of the last pieces: with all 11 a lone \xC3 can make the text
        // invalid UTF-8, with 10 or 9 it stays valid, and with 8 it is plain ASCII.
        const size_t kinds = std::size(pieces) - random() % 4;
        std::string text;
        const auto add = [&](size_t most) {
            for (size_t i = random() % most; i; i--) text += pieces[random() % kinds];
        };
        add(40);
        const auto start = static_cast<int32_t>(random() % (text.size() + 1));
        text.append(1000 + random() % 50, 'x');  // as long as the first piece
        add(40);
        text.append(random() % 2 * 1000, 'x');
        add(10);
        Text subject(text);
        int32_t count, next;
        ASSERT_EQ(0, RegExpReplace(Text(pattern), Text("<>"), &subject, 0, 0, 0, start, 0, &count, &next));
        const Match match = Find(pattern, text, 0, start);
        ASSERT_EQ(0, match.err);
        const int32_t from = match.offsets[0], to = match.offsets[1];
        ASSERT_EQ(count, to >= 0) << pattern << " from " << start << " in " << text;
        // Cuts the match out of the old text at the offsets found; the result must equal what the
        // replacement made.
        const std::string expected = count ? text.substr(0, from) + "<>" + text.substr(to) : text;
        ASSERT_EQ(expected, subject.Get()) << pattern << " from " << start;
    });
}

// The search recurses with the length of the text: it must stop before a small stack ends.
TEST(RegularExpressionsThreadTest, ASmallStackLimitsTheSearch) {
    pthread_attr_t attributes;
    pthread_attr_init(&attributes);
    // 256 KiB. The 9000 characters must end in the same error as the 50000 in Matches, and not in
    // a crash.
    pthread_attr_setstacksize(&attributes, 262144);
    pthread_t thread;
    // Captures nothing, so it converts to the plain function pointer that pthread_create takes.
    const auto search = [](void*) -> void* {
        EXPECT_EQ((Match{-4701, {}}), Find("(a|b)*$", std::string(9000, 'a') + "c"));
        return nullptr;
    };
    ASSERT_EQ(0, pthread_create(&thread, &attributes, search, nullptr));
    pthread_join(thread, nullptr);
    pthread_attr_destroy(&attributes);
}

}  // namespace
