#include "linker/ExtFuncLinks.h"

#include "ConfigFixture.h"
#include "extcode/LibraryNames.h"
#include "linker/LinkIds.h"
#include "linker/LoadState.h"

namespace {

class ExtFuncLinksTest : public ConfigTest {
protected:
    // Whether the function is found; path: where the library was when the program was saved.
    bool Finds(const char* library, const char* function, const std::string& path, LoadState& load) {
        QualifiedName name;
        EXPECT_EQ(0, name.Insert(MakeExtFuncName(library, function, false, false), 0));
        auto* const object = new ExtFuncLinkObj(LinkId("x", 1, path.c_str()).WithQualifiedName(name));
        object->LoadLibrary(library, function, load);
        const bool isFound = object->GetFunction();
        object->Complete();
        object->Remove();
        return isFound;
    }
};

TEST_F(ExtFuncLinksTest, LibrariesAreFoundWhereProgramsAreAndUnderTheNamesOfThisSystem) {
    const auto own = std::filesystem::read_symlink("/proc/self/exe").parent_path() / "tests/adder.so";
    std::filesystem::create_directories(folder / "program/parts");
    std::filesystem::copy_file(own, folder / "program/libcounter.so");
    std::filesystem::copy_file(own, folder / "program/parts/libfar.so");
    const PathRef program(folder / "program", PathRefFormatUnix());
    LoadState load(LinkId("top"), kLoadQuietly);
    load.SetSearchPaths({PathRef(program).Append("*"), program});
    const struct {
        const char* library;
        std::string path;
        bool isFound;
    } cases[] = {{"counter.dll", folder / "program/counter.dll", true},  // as it was called elsewhere
                 {"counter.dll", "/old/counter.dll", true},
                 {"libfar.so", "/old/libfar.so", true},
                 {"libfar.so", "", true},  // saved without a folder
                 {"libnone.so", "", false}};
    for (const auto& c : cases) EXPECT_EQ(c.isFound, Finds(c.library, "qxsnInitNew", c.path, load)) << c.path;
    EXPECT_TRUE(Finds("libc.so.6", "getpid", "/old/libc.so.6", load)) << "the system has it";
}

}  // namespace
