#include "QXManager/TextFitting.h"

#include "mgcore/PathTexts.h"

TEST(TextFittingTest, PathsLoseTheirMiddle) {
    const struct {
        const char* path;
        uint32_t limit;
        const char* expected;
    } cases[] = {
        {"/aaa/bbbb/cccc/dddd/eee", 23, "/aaa/bbbb/cccc/dddd/eee"},
        {"/aaa/bbbb/cccc/dddd/eee", 22, "/aaa/bbb.../dddd/eee"},
        {"/aaa/bbbb/cccc/dddd/eee", 18, "/aaa/b.../dddd/eee"},
        {"/aaa/bbbb/cccc/dddd/eee", 16, "/aaa/...ddd/eee"},
        {"/aaa/bbbb/cccc/dddd/eee", 13, "/aaa/...d/eee"},
        {"/aaa/bbbb/cccc/dddd/eee", 11, ".../eee"},
        {"/aaa/bbbb/cccc/dddd/eee", 6, "..."},
        {"/aaa/bbbb/cccc/dddd/eee", 2, ""},
        {"/abc/def", 7, ".../def"},
        {"/abcdefgh", 8, "..."},
    };
    for (const auto& c : cases) {
        TrimFromCenterAbbreviationStyle style(PathRefFormatUnix(), 0);
        std::vector<std::string> texts;
        EXPECT_EQ(
            0, PathRef::Abbreviate({PathRef(), P(c.path)}, &texts, style, PathRef::CharCountMeasurementStyle(c.limit)));
        EXPECT_EQ((std::vector<std::string>{"", c.expected}), texts) << c.limit;
        EXPECT_EQ(1, PathRef::Abbreviate({P("/")}, &texts, style, PathRef::CharCountMeasurementStyle(1)));
    }
}
