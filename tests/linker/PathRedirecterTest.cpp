/*
 * Checks that ComponentFolders moves paths between the application's folder and those that the ini
 * files of its components name.
 */
#include "linker/PathRedirecter.h"

#include <filesystem>

#include "ConfigFixture.h"

namespace {

using PathRedirecterTest = ConfigTest;

TEST_F(PathRedirecterTest, ComponentsKeepFilesInTheirOwnFolders) {
    for (const char* one : {"app/ComponentSpecifications", "one", "two/lib"})
        std::filesystem::create_directories(folder / one);
    for (const auto& [file, to] : {std::pair{"1.ini", "one"}, {"2.ini", "two"}, {"3.txt", "three"}})
        folder.Write(std::string("app/ComponentSpecifications/") + file,
                     "[testRT]\nReplacePath=\"" + (folder / to) + "\"\n");
    // Only two has lib/a.vi, so app/lib/a.vi must lead there although one is a component as well.
    folder.Write("two/lib/a.vi", "");
    const ComponentFolders components(PathRef(folder / "app", PathRefFormatUnix()));
    const auto redirect = [&](const std::string& path, Redirection direction) {
        return components.Redirect(PathRef(path, PathRefFormatUnix()), direction).ToString(PathRefFormatUnix());
    };
    EXPECT_EQ(folder / "two/lib/a.vi", redirect(folder / "app/lib/a.vi", Redirection::kToComponent));
    EXPECT_EQ(folder / "app/b.vi", redirect(folder / "app/b.vi", Redirection::kToComponent)) << "nobody has it";
    // On the way back the file needn't exist: one/lib/c.vi was never written and still becomes
    // app/lib/c.vi.
    EXPECT_EQ(folder / "app/lib/c.vi", redirect(folder / "one/lib/c.vi", Redirection::kToApplication));
    EXPECT_EQ("/elsewhere", redirect("/elsewhere", Redirection::kToApplication));
}

}  // namespace
