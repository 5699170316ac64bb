/*
 * Checks that long paths are shortened in their middle to a number of letters, and that texts can
 * be measured before any window exists, with and without a display. The second test starts and
 * stops the engine once for each case, because the display is chosen from the environment at the
 * start.
 */
#include "QXManager/TextFitting.h"

#include <cstdlib>

#include "Texts.h"
#include "appcore/EngineCore.h"
#include "mgcore/PathTexts.h"
#include "qxrt/Texts.h"
#include "windows/WindowsFixture.h"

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
    // The full path has 23 letters. With a limit of 18, "/aaa/b.../dddd/eee" takes just 18; other
    // results may be shorter than their limit. Below three letters not even the dots fit, and the
    // text is empty.
    for (const auto& c : cases) {
        TrimFromCenterAbbreviationStyle style(PathRefFormatUnix(), 0);
        std::vector<std::string> texts;
        EXPECT_EQ(
            0, PathRef::Abbreviate({PathRef(), P(c.path)}, &texts, style, PathRef::CharCountMeasurementStyle(c.limit)));
        EXPECT_EQ((std::vector<std::string>{"", c.expected}), texts) << c.limit;
        EXPECT_EQ(1, PathRef::Abbreviate({P("/")}, &texts, style, PathRef::CharCountMeasurementStyle(1)));
    }
}

// Of hosts and programs that show nothing. Where there is no display, sizes are estimated.
TEST(TextFittingTest, TextsHaveASizeBeforeAnythingShows) {
    ASSERT_TRUE(StartXServer());
    // Copied, because the result of getenv need not outlive the calls of setenv and unsetenv
    // below.
    const std::string display = getenv("DISPLAY");
    for (const bool hasDisplay : {true, false}) {
        hasDisplay ? setenv("DISPLAY", display.c_str(), 1) : unsetenv("DISPLAY");
        ASSERT_EQ(0, StartEngineCore(0, nullptr, nullptr));
        LongText text("Some text");
        int32_t size[2] = {};
        EXPECT_EQ(0, GetTextRect(text.Get(), 1, nullptr, 0, size));
        EXPECT_LT(5, size[0]);
        EXPECT_LT(20, size[1]);
        EXPECT_EQ(hasDisplay, gDisplay != nullptr);
        StopEngineCore();
    }
    // The last round has removed the variable, which later tests need.
    setenv("DISPLAY", display.c_str(), 1);
}
