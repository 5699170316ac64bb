/*
 * Runs lists of paths through Abbreviate with a style and a character limit and compares the texts
 * it returns, one for each path in list order.
 */
#include "mgcore/PathAbbreviation.h"

#include "mgcore/PathTexts.h"

TEST(PathAbbreviationTest, KeepsWhatTellsPathsApart) {
    // Without full paths, x and y suffice to tell two paths apart, but paths that both end in x
    // need /usr/.../x, ten of the twelve characters allowed. A last name that is too long keeps
    // its end, as in ...ef.
    const struct {
        std::list<PathRef> paths;
        bool full;
        uint32_t limit;
        std::vector<std::string> expected;
    } cases[] = {
        {{P("/usr/local/lib/x"), P("/opt/local/lib/x")}, false, 12, {"/usr/.../x", "/opt/.../x"}},
        {{P("/usr/local/x"), P("/opt/y")}, false, 12, {"x", "y"}},
        {{P("/a/abcdef")}, false, 5, {"...ef"}},
        {{P("/a/abcdef")}, false, 3, {"..."}},
        {{P("/a/b/c/d")}, true, 40, {"/a/b/c/d"}},
        {{P("/abc/b/c/d")}, true, 6, {"/.../d"}},
        {{P("/abcdef/bcdefg")}, true, 8, {"bcdefg"}},
        {{P("/")}, true, 0, {""}},
        {{P("/"), P("/")}, false, 5, {"/", "/"}},
    };
    for (const auto& c : cases) {
        PathRef::TrimFromFrontAbbreviationStyle style;
        style.SetShowFullPaths(c.full);
        std::vector<std::string> texts;
        EXPECT_EQ(0, PathRef::Abbreviate(c.paths, &texts, style, PathRef::CharCountMeasurementStyle(c.limit)));
        EXPECT_EQ(c.expected, texts);
    }
}
