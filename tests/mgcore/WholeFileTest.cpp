/*
 * Checks that writing a whole file follows links to the file they lead to, creates it where it is
 * missing, and leaves nothing behind on failure. Each test works in a folder of its own, and two
 * of them count its entries to find leftovers.
 */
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

// As on devices whose system is read-only and links to a disk that is empty at the first start.
TEST(WholeFileTest, MakesTheFileToWhichLinksLead) {
    const TempFolder folder;
    fs::create_directory(folder / "data");
    fs::create_directory(folder / "app");
    // A relative link counts from the folder that holds it, so this one leads from app to
    // data/next and from there to data/file, which does not exist yet.
    fs::create_symlink("../data/next", folder / "app/link");
    fs::create_symlink(folder / "data/file", folder / "data/next");
    EXPECT_EQ(0, WriteWholeFile(folder / "app/link", "new"));
    EXPECT_EQ("new", folder.Read("data/file"));
    EXPECT_TRUE(fs::is_symlink(folder / "app/link") && fs::is_symlink(folder / "data/next"));
}

TEST(WholeFileTest, FailsWithoutATrace) {
    const TempFolder folder;
    EXPECT_EQ(7, WriteWholeFile(folder / "none/file", "x"));
    fs::create_directory(folder / "sub");
    fs::create_symlink("none/file", folder / "link");
    fs::create_symlink("circle", folder / "circle");
    EXPECT_EQ(6, WriteWholeFile(folder / "sub", "x"));
    EXPECT_EQ(7, WriteWholeFile(folder / "link", "x"));
    EXPECT_EQ(7, WriteWholeFile(folder / "circle", "x"));
    // Just sub, link and circle: neither the missing folder nor a temporary file was made.
    EXPECT_EQ(3, folder.Count());
}

}  // namespace
