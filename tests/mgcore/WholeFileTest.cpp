#include "mgcore/WholeFile.h"

#include "TempFolder.h"

namespace {

namespace fs = std::filesystem;

TEST(WholeFileTest, ReplacesWhatALinkLeadsToAndKeepsItsPermissions) {
    const TempFolder folder;
    const std::string name = folder.Write("file", "old");
    fs::permissions(name, fs::perms{0640});
    fs::create_symlink("file", folder / "link");
    EXPECT_EQ(0, WriteWholeFile(folder / "link", "new"));
    EXPECT_EQ("new", folder.Read("file"));
    EXPECT_TRUE(fs::is_symlink(folder / "link"));
    EXPECT_EQ(fs::perms{0640}, fs::status(name).permissions());
    EXPECT_EQ(0, WriteWholeFile(folder / "made", "x"));
    EXPECT_EQ(3, folder.Count());
}

TEST(WholeFileTest, FailsWithoutATrace) {
    const TempFolder folder;
    EXPECT_EQ(7, WriteWholeFile(folder / "none/file", "x"));
    fs::create_directory(folder / "sub");
    fs::create_symlink("none", folder / "link");
    EXPECT_EQ(6, WriteWholeFile(folder / "sub", "x"));
    EXPECT_EQ(7, WriteWholeFile(folder / "link", "x"));
    EXPECT_EQ(2, folder.Count());
}

}  // namespace
