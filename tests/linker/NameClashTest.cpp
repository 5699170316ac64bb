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

}  // namespace
