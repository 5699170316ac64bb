/*
 * Checks how a command line is divided between the engine and the user, and which preference file
 * results from it. The words are held in state that the whole process shares and are stored once
 * until ClearCommandLine, so a test that stores some has to clear them before it ends.
 */
#include "mgcore/CommandLine.h"

#include <string>
#include <vector>

#include "TestApp.h"

namespace {

// Puts a blank after each word, so "prog " is a list of one word and "" a list of none.
std::string Joined(void (*get)(int32_t*, char***)) {
    int32_t count;
    char** words;
    get(&count, &words);
    std::string all;
    for (int32_t i = 0; i < count; i++) all.append(words[i]).append(" ");
    return all;
}

TEST(CommandLineTest, SplitsTheWordsAndFindsThePreferenceFile) {
    // Words before "--" go to the engine and those after it to the user, with the program name in
    // both lists. A "-pref" without a word after it names no file, and the last of two counts.
    const struct {
        std::vector<const char*> words;
        const char *engine, *user, *preferences;
    } cases[] = {
        {{"prog", "-pref", "a.conf", "--", "x", "y"}, "prog -pref a.conf ", "prog x y ", "a.conf"},
        {{"prog", "x", "y"}, "prog x y ", "prog ", nullptr},
        {{"prog", "--"}, "prog ", "prog ", nullptr},
        {{"prog", "-pref"}, "prog -pref ", "prog ", nullptr},
        {{"prog", "-pref", "a", "-pref", "b"}, "prog -pref a -pref b ", "prog ", "b"},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(0, SetCommandLine(static_cast<int32_t>(c.words.size()), const_cast<char**>(c.words.data())));
        EXPECT_EQ(c.engine, Joined(GetAppArgs));
        EXPECT_EQ(c.user, Joined(GetUserArgs));
        EXPECT_STREQ(c.preferences, GetPrefFilePath());
        ClearCommandLine();
    }
}

TEST(CommandLineTest, TheHostsPreferenceFileCountsFirst) {
    const char* words[] = {"prog", "-pref", "a.conf"};
    EXPECT_EQ(0, SetCommandLine(3, const_cast<char**>(words)));
    EXPECT_EQ(1, SetCommandLine(3, const_cast<char**>(words))) << "stored once";
    SetPrefFilePath("host.conf");
    EXPECT_STREQ("host.conf", GetPrefFilePath());
    // Null takes the host's choice away, and the one from the command line shows again.
    SetPrefFilePath(nullptr);
    EXPECT_STREQ("a.conf", GetPrefFilePath());
    ClearCommandLine();
}

TEST(CommandLineTest, AllWordsCanGoToTheUser) {
    const char* words[] = {"prog", "a", "--", "b"};
    // Has to come before SetCommandLine. Then even "--" is passed on, and the engine doesn't get
    // the program name either.
    SetAllArgsToUser(true);
    EXPECT_EQ(0, SetCommandLine(4, const_cast<char**>(words)));
    EXPECT_EQ("prog a -- b ", Joined(GetUserArgs));
    EXPECT_EQ("", Joined(GetAppArgs));
    EXPECT_EQ(1, SetCommandLine(4, const_cast<char**>(words))) << "stored once";
    ClearCommandLine();
    EXPECT_EQ(0, SetCommandLine(4, const_cast<char**>(words)));
    EXPECT_EQ("prog b ", Joined(GetUserArgs)) << "the switch is forgotten";
    ClearCommandLine();
}

TEST(CommandLineTest, ARealTimeApplicationHasNone) {
    TestApp app;
    app.realTime = true;
    const char* words[] = {"prog"};
    EXPECT_EQ(53, SetCommandLine(1, const_cast<char**>(words)));
    EXPECT_EQ("", Joined(GetAppArgs));
}

TEST(CommandLineTest, KnowsTheManagersOptions) {
    // The index moves only for "-pref", from 3 to 4, to step over the path that follows it.
    int32_t index = 3;
    EXPECT_TRUE(IsManagerOption("QX_USE_MALLOC=1", &index));
    EXPECT_FALSE(IsManagerOption("xQX_USE_MALLOC=1", &index));
    EXPECT_FALSE(IsManagerOption("file.vi", &index));
    EXPECT_EQ(3, index);
    EXPECT_TRUE(IsManagerOption("-pref", &index));
    EXPECT_EQ(4, index);
}

}  // namespace
