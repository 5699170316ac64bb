/*
 * Reads and writes paths in the Unix, DOS, platform independent, agnostic and command line
 * syntaxes. Names spells out the parsed parts without using a writer, so a fault in writing cannot
 * mask one in reading. The HOME variable and the not-a-path text that the tests change hold for
 * the whole process.
 */
#include "mgcore/PathTextFormatPriv.h"

#include <cstdlib>

#include "mgcore/PathTexts.h"
#include "mgcore/QXExcept.h"

namespace {

// The names of a path behind its kind, each after a "|".
std::string Names(const PathRef& path) {
    // The kind serves as an index, so the letters must stay in the order of the RootKind values.
    // An up level has an empty name, so ../b shows as r||b.
    std::string text(1, "arun0"[path.GetRootKind()]);
    for (uint32_t i = 0; i < path.Depth(); i++) text += "|" + path.ItemAt(static_cast<int32_t>(i));
    return text;
}

constexpr const char *kUnix = PathRefFormatUnix(), *kDos = PathRefFormatDos();
constexpr const char *kIndependent = PathRefFormatPlatformIndependent(), *kAgnostic = PathRefFormatPlatformAgnostic();

TEST(PathTextFormatTest, ReadsEverySyntax) {
    setenv("HOME", "/home/me", 1);
    // The agnostic format picks the syntax by the text: D:\x/y is read as DOS, where a slash is
    // part of a name, and in vol:dir::file:x the doubled colon climbs over dir. In the independent
    // syntax an empty text is the absolute root and a lone slash the relative one.
    const struct {
        const char *format, *text, *expected;
    } cases[] = {
        {kUnix, "", "a"},
        {kUnix, "/", "a"},
        {kUnix, "/a//b/", "a|a|b"},
        {kUnix, "./a/./b/", "r|a|b"},
        {kUnix, "a/../../b", "r||b"},
        {kUnix, "//a", "a|a"},
        {kUnix, "~", "a|home|me"},
        {kUnix, "~/x", "a|home|me|x"},
        {kUnix, "~nosuchuser/x", "r|~nosuchuser|x"},
        {kUnix, "\\\\srv\\share/a", "u|\\\\srv\\share|a"},
        {kIndependent, "", "a"},
        {kIndependent, "/", "r"},
        {kIndependent, "a/b", "r|a|b"},
        {kIndependent, "//srv/share/dir/x", "u|\\\\srv\\share|dir|x"},
        {kIndependent, "//srv/share", "u|\\\\srv\\share"},
        {kDos, "", "a"},
        {kDos, "\\", "a"},
        {kDos, "\\dir", "a|C|dir"},
        {kDos, "C:\\a\\b", "a|C|a|b"},
        {kDos, "C:", "a|C"},
        {kDos, "C:dir", "a|C|dir"},
        {kDos, "a\\..\\..\\b", "r||b"},
        {kDos, "a/b", "r|a/b"},
        {kDos, "\\\\srv\\share\\dir", "u|\\\\srv\\share|dir"},
        {kDos, "\\\\srv", "u|\\\\srv\\"},
        {kAgnostic, "/a/b", "a|a|b"},
        {kAgnostic, "D:\\x/y", "a|D|x/y"},
        {kAgnostic, "a\\b\\c", "r|a|b|c"},
        {kAgnostic, "a/b/c", "r|a|b|c"},
        {kAgnostic, "vol:dir::file:x", "a|vol|file|x"},
        {kAgnostic, ":dir:a:b", "r|dir|a|b"},
    };
    for (const auto& c : cases) EXPECT_EQ(c.expected, Names(PathRef(c.text, c.format))) << c.format << " " << c.text;
    // With / as the home, its slash must not put an empty name before x.
    setenv("HOME", "/", 1);
    EXPECT_EQ("a", Names(P("~")));
    EXPECT_EQ("a|x", Names(P("~/x")));
}

TEST(PathTextFormatTest, WritesEverySyntax) {
    const PathRef share("//srv/share/a", kIndependent);
    // DOS text takes the first name as the drive, so /a/b becomes a:\b. Unix text puts ./ before a
    // leading ~, which would otherwise be read as the home folder.
    const struct {
        PathRef path;
        const char *unix, *independent, *dos;
    } cases[] = {
        {P("/"), "/", "", ""},
        {P("/a/b"), "/a/b", "/a/b", "a:\\b"},
        {P("/a"), "/a", "/a", "a:\\"},
        {P("."), ".", "", "."},
        {P("../a"), "../a", "../a", "..\\a"},
        {P("./~"), "./~", "~", "~"},  // nobody's home
        {share, "\\\\srv\\share/a", "//srv/share/a", "\\\\srv\\share\\a"},
    };
    for (const auto& c : cases) {
        for (int again = 0; again < 2; again++) {  // the second text comes from the cache
            EXPECT_EQ(c.unix, c.path.ToString(kUnix));
            EXPECT_EQ(c.independent, c.path.ToString(kIndependent));
            EXPECT_EQ(c.dos, c.path.ToString(kDos));
        }
    }
}

TEST(PathTextFormatTest, RefusesWhatHasNoPathOrNoText) {
    std::string text;
    EXPECT_EQ(53, P("/a").ToStringInFormat(&text, "pathref_other"));
    EXPECT_EQ(1, P("/").ToStringInFormat(&text, PathRefFormatCommandLine()));
    EXPECT_EQ(1, PathRef(PathRef::kNull).ToStringInFormat(&text, kUnix));
    // The constructor raises the same codes that ToStringInFormat returns.
    EXPECT_EQ(53, TryMgErr([] { PathRef("a", "pathref_other"); }));
    EXPECT_EQ(1, TryMgErr([] { PathRef("", PathRefFormatCommandLine()); }));
}

TEST(PathTextFormatTest, TheNotAPathTextReadsAsNotAPath) {
    EXPECT_EQ("a", Names(PathRef("", kUnix))) << "before there is such a text";
    SetNotAPathString("<Not A Path>");
    // Case is ignored, and the text is recognised even with an unknown format, which gives error
    // 53 for other texts.
    EXPECT_EQ("n", Names(PathRef("<NOT a path>", "pathref_other")));
    EXPECT_EQ("<Not A Path>", PathRef().ToString(kDos));
    // The setting is cleared again so that it does not reach into other tests.
    SetNotAPathString("");
}

}  // namespace
