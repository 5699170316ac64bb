/*
 * Checks how two error clusters merge into one: which of them stays, and when both are kept as
 * records of a JSON list. The cases build owned clusters, merge the second into the first and
 * compare the first one's text with records spelled out by a helper. Later cases feed merged lists
 * back in, to show that known records are not added again. The last ones cover escaping and texts
 * that merely look like a list.
 */
#include "data/ErrorMerge.h"

#include "Texts.h"
#include "mgcore/StringUtils.h"

namespace {

// Owns its source handle: the text is released into it and the destructor disposes it. Copying is
// deleted because two owners would dispose the same handle twice. An empty text gives a null
// source, which Text() turns back into "".
struct Error : ErrorCluster {
    Error(bool isError, int32_t number, const std::string& text)
        : ErrorCluster{isError, number, text.empty() ? nullptr : LongText(text).Release()} {}
    Error(const Error&) = delete;
    Error& operator=(const Error&) = delete;
    ~Error() { DSDisposeHandle(reinterpret_cast<UHandle>(source)); }
    std::string Text() const { return source ? StrOf(source) : ""; }
};
// Spells out one record exactly as expected, with its line breaks and indentation. The source goes
// in unescaped, so it suits only texts without quotes, backslashes or control characters.
std::string Record(const char* status, int32_t code, const std::string& source) {
    return std::string("{\n    \"status\": ") + status + ",\n    \"code\": " + std::to_string(code) +
           ",\n    \"source\": \"" + source + "\"\n}";
}
const std::string kList = "<JSONErrorMultiple_1.0>[";

TEST(MergeErrorClusters, TheFirstErrorStays) {
    const struct {
        Error first, second;
        uint8_t status;
        int32_t code;
        std::string text;
    } cases[] = {
        {{false, 0, ""}, {false, 0, "b"}, 0, 0, ""},
        {{false, 0, "a"}, {false, 5, "b"}, 0, 5, "b"},
        {{false, 4, "a"}, {true, 5, "b"}, 1, 5, "b"},
        {{false, 4, "a"}, {false, 0, "b"}, 0, 4, "a"},
        {{true, 4, "a"}, {false, 5, "b"}, 1, 4, "a"},
        {{false, 4, "a"}, {false, 5, "b"}, 0, 4, kList + Record("false", 4, "a") + "," + Record("false", 5, "b") + "]"},
        {{true, 4, "a"}, {true, 5, ""}, 1, 4, kList + Record("true", 4, "a") + "," + Record("true", 5, "") + "]"},
    };
    // Code 0 with status false counts as no error, so a second code 5 replaces it. A true status
    // replaces a mere warning, but a warning after an error is dropped. Two of the same rank, such
    // as warnings 4 and 5, become a list under the first code.
    for (auto& c : cases) {
        auto& first = const_cast<Error&>(c.first);
        EXPECT_EQ(0, MergeErrorClusters(&first, const_cast<Error*>(&c.second)));
        EXPECT_EQ(c.text, first.Text());
        EXPECT_TRUE(first.status == c.status && first.code == c.code) << c.text;
    }
    EXPECT_EQ(1, MergeErrorsAsJSON(nullptr, &cases[0].second));
}

TEST(MergeErrorClusters, ListsJoin) {
    Error one(true, 1, "a"), two(true, 2, "b"), three(true, 3, "c"), four(true, 4, "d");
    EXPECT_EQ(0, MergeErrorClusters(&one, &two));
    EXPECT_EQ(0, MergeErrorClusters(&three, &four));
    EXPECT_EQ(kJSONErrorList, JSONErrorKind(&one.source));
    EXPECT_EQ(0, MergeErrorClusters(&one, &three));
    Error single(true, 5, "e");
    // The text is written into the very handle it is read from, so the source must be used before
    // it is replaced.
    EXPECT_EQ(0, ErrorToJSON(single, &single.source, false));
    EXPECT_EQ("<JSONErrorSingle_1.0>" + Record("true", 5, "e"), single.Text());
    EXPECT_EQ(kOneJSONError, JSONErrorKind(&single.source));
    // A marked single record joins the list as its record, not as an escaped text inside a new
    // one.
    EXPECT_EQ(0, MergeErrorClusters(&one, &single));
    std::string expected = kList;
    for (int i = 1; i <= 5; i++)
        expected += Record("true", i, std::string(1, static_cast<char>('a' + i - 1))) + (i < 5 ? "," : "]");
    EXPECT_EQ(expected, one.Text());
}

// A loop keeps its errors, hands them to parallel nodes and merges what they answer.
TEST(MergeErrorClusters, AnErrorThatComesBackSeveralTimesIsOne) {
    Error errors(true, 1, "a");
    // Builds a separate cluster from the text first, so passing errors itself merges a copy and
    // not the object with itself.
    const auto merge = [&errors](const Error& other) {
        Error back(true, other.code, other.Text());
        EXPECT_EQ(0, MergeErrorClusters(&errors, &back));
    };
    merge(errors);
    EXPECT_EQ("a", errors.Text());
    merge(Error(true, 2, "b"));
    const std::string both = kList + Record("true", 1, "a") + "," + Record("true", 2, "b");
    for (int32_t round = 0; round < 3; round++) {
        merge(errors);
        merge(Error(true, 2, "b"));
        merge(Error(true, 1, "a"));
        EXPECT_EQ(both + "]", errors.Text());
    }
    merge(Error(true, 1, kList + Record("true", 3, "a") + "," + Record("true", 1, "a") + "]"));  // one of them is new
    EXPECT_EQ(both + "," + Record("true", 3, "a") + "]", errors.Text());
    // Adds 1496 records to the three already there, so that finding duplicates is also tried on a
    // long list.
    for (int32_t code = 4; code < 1500; code++) merge(Error(true, code, "c"));
    const std::string many = errors.Text();
    merge(errors);
    EXPECT_EQ(many.size(), errors.Text().size());
    Error newest(true, 1, "d");  // those of the rounds before come behind it, on two ways
    std::string before;
    // The first way merges the list into a plain text, the second into the list made from it. The
    // second must add nothing, so the size stays that of the first result.
    for (int32_t way = 0; way < 2; way++) {
        before = newest.Text();
        Error back(true, 1, many);
        EXPECT_EQ(0, MergeErrorClusters(&newest, &back));
    }
    EXPECT_EQ(before.size(), newest.Text().size());
}

TEST(MergeErrorClusters, SubstitutionTextsAndEscapes) {
    const struct { const char *source, *expected; } cases[] = {
        {"prefix<err>detail<x>", "    \"substitutionText\": \"detail<x>\",\n    \"source\": \"prefix\"\n}"},
        {"a<b<ERR>c", "    \"source\": \"a<b<ERR>c\"\n}"},
        {"\"\\\n\x01", "    \"source\": \"\\\"\\\\\\n\\u0001\"\n}"},
        {"Ger\xE4t.vi", "t.vi\"\n}"},  // in an old encoding
    };
    for (const auto& c : cases) {
        const Error error(true, 1, c.source);
        LongText text;
        EXPECT_EQ(0, ErrorToJSON(error, text.Var(), true));
        const std::string json = text.Str(), expected = c.expected;
        // Only the end of the JSON is compared. The minimum keeps the start from wrapping below
        // zero when the JSON is shorter than expected.
        EXPECT_EQ(expected, json.substr(json.size() - std::min(json.size(), expected.size())));
        EXPECT_TRUE(IsValidUTF8(json));
    }
}

// A text that only begins like a list is a text like any other.
TEST(MergeErrorClusters, MarkersAloneAreText) {
    for (const std::string& text :
         {std::string("<JSONErrorMultiple_1.0>"), kList, kList + "x", std::string("<JSONErrorSingle_1.0>oops")}) {
        Error error(true, 1, text), other(true, 2, "b");
        EXPECT_EQ(kPlainSource, JSONErrorKind(&error.source));
        EXPECT_EQ(0, MergeErrorClusters(&error, &other));
        // The whole text, marker included, becomes the source of an ordinary record.
        EXPECT_EQ(kList + Record("true", 1, text) + "," + Record("true", 2, "b") + "]", error.Text());
    }
}

}  // namespace
