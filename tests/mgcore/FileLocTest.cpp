/*
 * Checks the paths NewFileLoc builds from a kind, a name and USER. Temporary files and logs get
 * the user as suffix, full names keep their own folder, and a path held by somebody else's file
 * gives way to a numbered one. USER is set first in both tests, since the result depends on it.
 */
#include "mgcore/FileLoc.h"

#include <unistd.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <memory>
#include <string>

#include "TestApp.h"

TEST(FileLocTest, SharedFoldersNameTheUser) {
    setenv("USER", "Ann", 1);
    // "log of a nn" already holds the user's name but for case and a blank, so no suffix follows
    // it.
    const struct {
        int kind;
        const char* name;
        bool addTxt;
        const char* expected;
    } cases[] = {
        {kFileLocTemporary, "log", false, "/tmp/log.Ann"},
        {kFileLocLog, "log", true, "/tmp/log.Ann.txt"},
        {kFileLocLog, "log of a nn", false, "/tmp/log of a nn"},
        {kFileLocFullName, "/x/log", true, "/x/log.txt"},
    };
    for (const auto& c : cases) {
        const std::unique_ptr<FileLoc> location(NewFileLoc(c.kind, c.name, c.addTxt));
        EXPECT_STREQ(c.expected, location->GetPath());
        EXPECT_STREQ(c.expected, std::unique_ptr<FileLoc>(location->Clone())->GetPath());
    }
    TestApp app;
    app.realTime = true;
    EXPECT_STREQ("/var/local/zuldix/log/l.Ann",
                 std::unique_ptr<FileLoc>(NewFileLoc(kFileLocLog, "l", false))->GetPath());
    EXPECT_EQ(nullptr, NewFileLoc(kFileLocFullName, std::string(4352, 'x').c_str(), false));
    EXPECT_EQ(nullptr, NewFileLoc(kFileLocLog, nullptr, false));
}

TEST(FileLocTest, AFileOfAnotherUserIsLeftToHim) {
    if (geteuid()) GTEST_SKIP() << "only root can give files away";
    // The process number keeps runs side by side from meeting in /tmp.
    const std::string name = "qxrt-test-" + std::to_string(getpid()), theirs = "/tmp/" + name + ".Ann.txt";
    setenv("USER", "Ann", 1);
    std::ofstream(theirs) << "theirs";
    ASSERT_EQ(0, chown(theirs.c_str(), 1, 1));
    const std::unique_ptr<FileLoc> location(NewFileLoc(kFileLocLog, name.c_str(), true));
    EXPECT_EQ("/tmp/" + name + ".Ann.0.txt", location->GetPath());
    std::filesystem::remove(theirs);
}
