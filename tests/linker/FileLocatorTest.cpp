#include "linker/FileLocator.h"

#include <gtest/gtest.h>

#include <filesystem>

#include "ConfigFixture.h"
#include "appcore/DefaultPaths.h"
#include "linker/LinkIds.h"
#include "linker/LinkObj.h"

namespace {

class FileLocatorTest : public ConfigTest {
protected:
    std::string Found(const LinkIdentity& wanted, LoadState& load, LocatedHow how) {
        FileLocator locator(wanted, load);
        const MgErr err = locator.Locate();
        if (err) return "error " + std::to_string(err);
        EXPECT_EQ(how, locator.GetHow());
        return PathRef(locator.GetFound().GetPath()).ToString(PathRefFormatUnix());
    }
};

TEST_F(FileLocatorTest, LooksWhereItShouldBeAndThenSearches) {
    std::filesystem::create_directories(folder / "lib/deep/er");
    std::filesystem::create_directory_symlink(folder.Path() / "lib", folder / "lib/deep/round");
    folder.Write("here.vi", "");
    folder.Write("lib/deep/er/moved.vi", "");
    folder.Write("lib/deep/er/near.vi", "");
    Put("[testRT]\n" + GetConfigTokenName(3) + "=\"<foundvi>:" + (folder / "lib/*") + "\"\n");
    LoadState load(LinkId("top"));
    EXPECT_EQ(folder / "here.vi", Found(LinkId("here.vi", 1, (folder / "here.vi").c_str()), load, kLocatedInPlace));

    const LinkIdentity moved = LinkId("moved.vi", 1, "/old/moved.vi");
    EXPECT_EQ(folder / "lib/deep/er/moved.vi", Found(moved, load, kLocatedElsewhere));
    EXPECT_EQ(folder / "lib/deep/er/moved.vi",
              PathRef(load.GetReplacement(moved).GetPath()).ToString(PathRefFormatUnix()));
    ASSERT_EQ(1u, load.GetFoundFolders().size());
    EXPECT_EQ(folder / "lib/deep/er/near.vi", Found(LinkId("near.vi", 1, "/old/near.vi"), load, kLocatedElsewhere));

    const LinkIdentity missing = LinkId("missing.vi", 1, "/old/missing.vi");
    EXPECT_EQ("error 7", Found(missing, load, kNotLocated));
    folder.Write("lib/missing.vi", "");
    EXPECT_EQ("error 7", Found(missing, load, kNotLocated));  // this load has searched for it
    LoadState other(LinkId("top"), kLoadSearchesNot);
    EXPECT_EQ("error 7", Found(missing, other, kNotLocated));
    other.flags = 0;
    EXPECT_EQ(folder / "lib/missing.vi", Found(missing, other, kLocatedElsewhere));
}

}  // namespace
