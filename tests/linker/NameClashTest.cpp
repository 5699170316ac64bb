/*
 * Checks when HidesOtherFile says that a VI in memory stands in the way of another file at a
 * wanted path. One test asks while a second thread keeps replacing the VI's file, the other goes
 * through symbolic links, hard links and missing files.
 */
#include "linker/NameClash.h"

#include <thread>

#include "TempFolder.h"
#include "linker/LinkIds.h"

namespace {

TEST(NameClashThreadTest, AVIsOwnFileIsNoOtherWhileItIsReplaced) {
    const TempFolder folder;
    const std::string file = folder.Write("a.vi", "old");
    const LinkIdentity inMemory = LinkId("a.vi", 1, file.c_str());
    std::thread writer([&] {
        // A rename replaces the file in one step, so the path always leads to a file, old or new.
        // The file last ends the loop of the reader.
        for (int32_t i = 0; i < 200; i++) std::filesystem::rename(folder.Write("new", "new"), file);
        folder.Write("last", "");
    });
    int32_t clashes = 0;
    while (!std::filesystem::exists(folder / "last"))
        clashes += HidesOtherFile(inMemory, PathRef(file, PathRefFormatUnix()));
    writer.join();
    EXPECT_EQ(0, clashes);
    EXPECT_TRUE(HidesOtherFile(inMemory, PathRef(folder / "last", PathRefFormatUnix())));
}

TEST(NameClashTest, ALinkLeadsToTheSameFileUnlessItIsOneOfABackup) {
    const TempFolder folder;
    for (const char* const name : {"work", "backup"}) std::filesystem::create_directory(folder / name);
    const std::string file = folder.Write("work/a.vi", "a");
    std::filesystem::create_directory_symlink("work", folder / "link");
    std::filesystem::create_symlink("work/a.vi", folder / "a.vi");
    std::filesystem::create_hard_link(file, folder / "backup/a.vi");
    std::filesystem::create_hard_link(file, folder / "work/A.vi");  // as on disks that take names in any case
    const LinkIdentity inMemory = LinkId("a.vi", 1, file.c_str());
    // work/A.vi and backup/a.vi are hard links to the same file, yet the one in another folder
    // counts as another file. Paths that lead nowhere hide nothing.
    const std::pair<const char*, bool> cases[] = {{"link/a.vi", false},  {"a.vi", false},      {"work/A.vi", false},
                                                  {"backup/a.vi", true}, {"none/a.vi", false}, {"a.vi/in.vi", false}};
    for (const auto& [wanted, isOther] : cases)
        EXPECT_EQ(isOther, HidesOtherFile(inMemory, PathRef(folder / wanted, PathRefFormatUnix()))) << wanted;
}

}  // namespace
