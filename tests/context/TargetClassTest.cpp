/*
 * Checks how target classes turn folders, TargetInfo.ini files and symbolic paths into real places
 * and back. A class is registered from a directory or a list of libraries, its ParentDir entries
 * form a chain of folders, and lookups go through chain and libraries in order with the first
 * match winning. The fixture points the settings for add-ons, targets and extra libraries at a
 * temporary folder, and Below cuts that folder off again so that results read as short relative
 * texts.
 */
#include "context/TargetClass.h"

#include <gtest/gtest.h>

#include "ConfigFixture.h"
#include "DebugCapture.h"
#include "archives/DefaultPaths.h"
#include "archives/PseudoPaths.h"
#include "context/AddOns.h"
#include "context/LogicalFolders.h"
#include "context/TargetFolders.h"
#include "mgcore/QXExcept.h"

namespace {

PathRef P(const std::string& text) {
    return PathRef(text, PathRefFormatUnix());
}

class TargetClassTest : public ConfigTest {
protected:
    TargetClassTest() {
        Put("[testRT]\nQXAddons.CustomLocation=" + folder / "addons" + "\nQXTargets=" + folder / "Targets" +
            "\nLocalHost.LibraryPaths=\"" + folder / "more" + "\"\n");
    }
    // Registered classes are not owned by the fixture, so they must be dropped here or the next
    // test would meet them.
    ~TargetClassTest() override { DisposeTargetClasses(); }
    void Folder(const std::string& name) { std::filesystem::create_directories(folder / name); }
    void File(const std::string& name, const std::string& text = "") {
        std::filesystem::create_directories(std::filesystem::path(folder / name).parent_path());
        folder.Write(name, text);
    }
    std::string Below(const PathRef& path) {
        // The prefix ends in a slash, so "<folder>/app" becomes "app". Text outside the folder
        // stays whole, and something that is no path reads "none".
        const std::string text = path.IsAPath() ? path.ToString(PathRefFormatUnix()) : "none", top = folder / "";
        return text.starts_with(top) ? text.substr(top.size()) : text;
    }
    std::string Below(const std::vector<PathRef>& paths) {
        std::string all;
        // A blank follows every entry, including the last, which is why the expected lists end in
        // one.
        for (const PathRef& path : paths) all += Below(path) + " ";
        return all;
    }
    std::string Below(const std::vector<TargetFolder>& folders) {
        std::string all;
        for (const TargetFolder& one : folders) all += Below(one.directory) + " ";
        return all;
    }
    void RegisterLocal(const std::vector<PathRef>& directories) {
        TargetClassSource source;
        source.directories = directories;
        EXPECT_EQ(0, RegisterTargetClass(kLocalHostClass, source));
    }
};

TEST_F(TargetClassTest, ItemsAreFoundInTheSecondLibrary) {
    File("app/vi.lib/u/a.vi");
    File("more/vi.lib/u/a.vi");
    File("more/vi.lib/u/b.vi");
    RegisterLocal({P(folder / "app"), P(folder / "more")});
    EXPECT_EQ("app more ", Below(*GetLibraryDirectories(0)));
    // a.vi lies in both libraries and comes from the first; b.vi is found in the second. c.vi is
    // in neither and is placed in the last library. An unknown symbol or a plain path comes back
    // unchanged.
    const struct {
        const char *symbolic, *real;
    } cases[] = {{"/<vilib>/u/a.vi", "app/vi.lib/u/a.vi"},  {"/<vilib>/u/b.vi", "more/vi.lib/u/b.vi"},
                 {"/<vilib>/u/c.vi", "more/vi.lib/u/c.vi"}, {"/<LIBDIR>/vi.lib/u/b.vi", "more/vi.lib/u/b.vi"},
                 {"/<nothing>/b.vi", "/<nothing>/b.vi"},    {"/plain/b.vi", "/plain/b.vi"}};
    for (const auto& c : cases) EXPECT_EQ(c.real, Below(ResolvePseudoPath(P(c.symbolic), 0))) << c.symbolic;
    const AutoPath outside(P("/<vilib>/u/b.vi")), unknown(P("/<nothing>/b.vi"));
    // The pointer is never followed by the test; it merely carries the number 7. No class was set
    // for that number here, and the local libraries answer.
    void* const chain = reinterpret_cast<void*>(7);  // of a context, as external code has it
    EXPECT_EQ(1, PseudoPathToPath(outside, chain));
    EXPECT_EQ("more/vi.lib/u/b.vi", Below(PathRef(outside.Get())));
    EXPECT_EQ(0, PseudoPathToPath(unknown, chain));
    EXPECT_FALSE(FIsAPath(unknown));

    // A folder, unlike a file, resolves to its place in each library, and the wildcard is kept.
    const std::vector<PathRef> folders = ResolvePseudoFolder(P("/<vilib>/*"), 0);
    EXPECT_EQ("app/vi.lib/* more/vi.lib/* ", Below(folders));

    PathRef symbolic, real;
    ASSERT_TRUE(AbsPathIsInPseudoPathDir(P(folder / "more/vi.lib/u/b.vi"), 1, &symbolic, &real));
    EXPECT_EQ("/<vilib>", symbolic.ToString(PathRefFormatUnix()));
    EXPECT_EQ("more/vi.lib", Below(real));

    LogicalDirectory::Ptr found;
    // Held in a variable because the navigator is built on the list itself, which must stay alive
    // while it is in use.
    const std::shared_ptr<const LibraryDirectoryList> libraries = GetLibraryDirectories(0);
    const LibraryDirectoriesNavigator navigator(*libraries);
    EXPECT_EQ(1, navigator.FindLogicalDirectory(P("/plain"), &found));
    ASSERT_EQ(0, navigator.FindLogicalDirectory(P("/<vilib>/u"), &found));
    ASSERT_TRUE(found);
    EXPECT_EQ("app/vi.lib/u more/vi.lib/u ", Below(found->GetPaths()));
    // a.vi exists twice but is listed once, from the first library. Extensions are compared with
    // their case, so "VI" matches nothing.
    EXPECT_EQ("app/vi.lib/u/a.vi more/vi.lib/u/b.vi ", Below(found->GetFilesWithExtension("vi")));
    EXPECT_EQ("", Below(found->GetFilesWithExtension("VI")));
    // No error here: a known symbol with no such folder below it gives 0 and a null result,
    // whereas a path without a symbol gives 1. Callers must test both.
    ASSERT_EQ(0, navigator.FindLogicalDirectory(P("/<vilib>/none"), &found));
    EXPECT_FALSE(found);

    for (const char* const place : {"/<vilib>/*", "/<vilib>/u"}) {
        TargetFileSearch search;
        search.folders = {P(place)};
        PathRef path("b.vi", PathRefFormatUnix());
        EXPECT_EQ(0, LocateFileInTarget(*GetTargetClassConfiguration(kLocalHostClass), &path, search)) << place;
        EXPECT_EQ("more/vi.lib/u/b.vi", Below(path));
    }
}

TEST_F(TargetClassTest, FoldersNameTheirParents) {
    File("Targets/Box/TargetInfo.ini", "[Qarnix]\nlibdir=libs\nParentDir=../Common\nOS=8\n");
    Folder("Targets/Box/libs");
    File("Targets/Common/TargetInfo.ini", "[Qarnix]\nlibdir=none\nCPU=3\nOS=2\n");
    File("Targets/Common/tools/a1.vi");
    EXPECT_EQ(0, InitTargetDir());
    const PathRef leaf = LeafQXTargetDir("Box");
    EXPECT_EQ("Targets/Box", Below(leaf));
    EXPECT_EQ("/", Below(LeafQXTargetDir("Other")));
    const TargetClassPtr box = BuildTargetClassConfiguration("Box", leaf);
    ASSERT_TRUE(box);
    EXPECT_EQ("Targets/Box Targets/Common ", Below(box->folders));
    EXPECT_EQ("Targets/Box/libs ", Below(box->libraries));
    int32_t value = 0;
    const TargetFolder* found = nullptr;
    // OS is 8 in Box and 2 in Common, and the nearer folder wins. CPU stands only in Common, so
    // the search goes on to the parent and reports that folder through found.
    EXPECT_EQ(0, box->QueryChainCfgAccess(FourCC("I32 "), "OS", &value, &found));
    EXPECT_EQ(8, value);
    EXPECT_EQ(0, box->QueryChainCfgAccess(FourCC("I32 "), "CPU", &value, &found));
    EXPECT_EQ(3, value);
    EXPECT_EQ(&box->folders[1], found);
    EXPECT_EQ(20, box->QueryChainCfgAccess(FourCC("I32 "), "GPU", &value, &found));

    PathRef path("tools/a*.vi", PathRefFormatUnix());
    EXPECT_EQ(0, LocateFileInTarget(*box, &path));
    EXPECT_EQ("Targets/Common/tools/a1.vi", Below(path));
    // Without folders to search, the name is tried directly in the chain's folders, and a1.vi lies
    // one level deeper. Naming "tools" then finds it in the parent.
    path = PathRef("a1.vi", PathRefFormatUnix());
    EXPECT_EQ(7, LocateFileInTarget(*box, &path));
    TargetFileSearch search;
    search.folders = {PathRef("tools", PathRefFormatUnix())};
    EXPECT_EQ(0, LocateFileInTargetFolder(leaf, &path, search));
    EXPECT_EQ("Targets/Common/tools/a1.vi", Below(path));
    path = PathRef();
    EXPECT_EQ(1406, LocateFileInTarget(*box, &path));
}

TEST_F(TargetClassTest, PathsAreStoredByTheFoldersOfTheirMachine) {
    File("Box/TargetInfo.ini", "[Qarnix]\nlibdir=libs\n");
    Folder("Box/libs");
    TargetClassSource source;
    source.directory = P(folder / "Box");
    EXPECT_EQ(0, RegisterTargetClass("Box", source));
    SetContextClass(7, "Box");
    void* const chain = reinterpret_cast<void*>(7);
    // This VI does not exist on disk; the class set for 7 is enough to shorten the path to the
    // symbol and to expand it again.
    const AutoPath path(P(folder / "Box/libs/vi.lib/a.vi"));
    EXPECT_EQ(1, PathToPseudoOrRelPath(path, nullptr, 1, chain));
    EXPECT_EQ("/<vilib>/a.vi", PathRef(path.Get()).ToString(PathRefFormatUnix()));
    EXPECT_EQ(1, PseudoPathToPath(path, chain));
    EXPECT_EQ("Box/libs/vi.lib/a.vi", Below(PathRef(path.Get())));
}

TEST_F(TargetClassTest, FoldersThatNameEachOtherEndTheChain) {
    File("a/TargetInfo.ini", "[Qarnix]\nParentDir=../b\n");
    File("b/TargetInfo.ini", "[Qarnix]\nParentDir=../a\n");
    std::filesystem::create_directory_symlink(folder / "a", folder / "link");
    File("c/TargetInfo.ini", "[Qarnix]\nParentDir=../link\n");
    // The chain ends when a folder comes round again: a, b, then a once more. Folders are told
    // apart by what they are and not by their text, so in the next case b's parent a is recognised
    // as the link already passed.
    EXPECT_EQ("a b ", Below(BuildTargetClassConfiguration("", P(folder / "a"))->folders));
    EXPECT_EQ("c link b ", Below(BuildTargetClassConfiguration("", P(folder / "c"))->folders));
}

TEST_F(TargetClassTest, LinksBetweenSupportFoldersHideNoLibrary) {
    Folder("linux");
    Folder("app");
    std::filesystem::create_directory_symlink(folder / "linux", folder / "unix");
    RegisterLocal({P(folder / "linux"), P(folder / "unix"), P(folder / "app")});
    // unix leads to the same folder as linux and is dropped as a repeat, while app behind it must
    // still be reached.
    EXPECT_EQ("linux app ", Below(*GetLibraryDirectories(0)));
    TargetClassSource again;
    again.directory = PathRef(PathRef::kAbsolute);  // no folder was found for it
    // An empty directory does not count as a different one, which would have been refused with
    // 1415.
    EXPECT_EQ(0, RegisterTargetClass(kLocalHostClass, again));
}

TEST_F(TargetClassTest, DamagedFoldersAreRefused) {
    // Each text spoils one entry: a parent that is not written as a neighbour, one that does not
    // exist, one that is a file, then a library that does not exist and one that is a file. The
    // errors are thrown, and TryMgErr turns them into codes.
    const struct {
        const char* text;
        MgErr err;
    } cases[] = {{"ParentDir=below\n", 1414},
                 {"ParentDir=../none\n", 1412},
                 {"ParentDir=../file\n", 1413},
                 {"libdir=/none/at/all\n", 1410},
                 {"libdir=/etc/passwd\n", 1411}};
    File("file");
    const DebugCapture messages;
    for (const auto& c : cases) {
        File("t/TargetInfo.ini", std::string("[Qarnix]\n") + c.text);
        EXPECT_EQ(c.err, TryMgErr([&] { BuildTargetClassConfiguration("", P(folder / "t")); })) << c.text;
    }
    // A starting folder that does not exist gives null instead of an error.
    EXPECT_EQ(nullptr, BuildTargetClassConfiguration("", P(folder / "missing")));
}

TEST_F(TargetClassTest, ClassesStayWhileTheyAreInUse) {
    Folder("one");
    Folder("two");
    TargetClassSource source;
    source.directory = P(folder / "one");
    EXPECT_EQ(0, RegisterTargetClass("Box", source));
    EXPECT_EQ(0, RegisterTargetClass("Box", source));
    source.directory = P(folder / "two");
    EXPECT_EQ(1415, RegisterTargetClass("Box", source));
    const TargetClassPtr chain = GetTargetClassConfiguration("Box");
    ASSERT_TRUE(chain);
    AddTargetClassUse("Box");
    EXPECT_EQ(42, RemoveTargetClass("Box"));
    RefreshTargetClassConfiguration("Box");
    // Refreshing puts a new configuration in place of the old one. Whoever holds the old pointer
    // keeps a complete, unchanged configuration.
    EXPECT_NE(chain, GetTargetClassConfiguration("Box"));
    EXPECT_EQ("one ", Below(chain->folders));
    ReleaseTargetClassUse("Box");
    EXPECT_EQ(1417, RemoveTargetClass("Box"));
    EXPECT_EQ(nullptr, GetTargetClassConfiguration("Box"));
}

TEST_F(TargetClassTest, TheNewestUsableVersionOfAnAddOnCounts) {
    const auto info = [](const std::string& version, const std::string& more = "") {
        return R"({"addonname": "A", "APIVERSION": "1", "MinimumSupportedQXVersion": ")" + version + "\"" + more + "}";
    };
    // Of the four versions, v2 wins: v3 asks for a newer program, v4 is for 32 bits and v1 is
    // older.
    File("addons/tools/v1/qxaddoninfo.json", info("21.0"));
    File("addons/tools/v2/qxaddoninfo.json", info("22.3"));
    File("addons/tools/v3/qxaddoninfo.json", info("23.0"));
    File("addons/tools/v4/qxaddoninfo.json", info("22.3", R"(, "SupportedBitness": "32")"));
    File("addons/old/v/qxaddoninfo.json", info("22"));
    // Cut to one byte, 261 would become 5 and look old enough, so the number must be compared in
    // full.
    File("addons/wrapping/v/qxaddoninfo.json", info("261.0"));
    // The JSON here is well formed, and so is the next; one is refused for its size and the other
    // for the depth of its nesting.
    File("addons/large/v/qxaddoninfo.json", info("1.0") + std::string(70000, ' '));
    File("addons/deep/v/qxaddoninfo.json", info("1.0", ", \"x\": " + std::string(20, '[') + std::string(20, ']')));
    EXPECT_EQ("addons/tools/v2 ", Below(DiscoverAddOns()));
    RegisterLocal({GetApplicationLibrary()});
    EXPECT_EQ(Below(GetApplicationLibrary()) + " more addons/tools/v2 ", Below(*GetLibraryDirectories(0)));

    // They lie in the folder that several products share, which may be elsewhere on the next machine.
    setenv("ZD_SHARED_PATH", (folder / "addons").c_str(), 1);
    EXPECT_EQ(0, InitDefaultPaths());
    const auto stored = [&](const std::string& name) {
        AutoPath path(P(folder / name));
        PathToPseudoOrRelPath(path, nullptr, 1, nullptr);
        return PathRef(path).ToString(PathRefFormatUnix());
    };
    // The file lies below both a library and the shared folder, and the library's symbol is
    // preferred. Outside vi.lib the shared folder's symbol applies.
    EXPECT_EQ("/<vilib>/tool.vi", stored("addons/tools/v2/vi.lib/tool.vi"));
    EXPECT_EQ("/<zdshared>/tools/v2/tool.vi", stored("addons/tools/v2/tool.vi"));
    File("addons/tools/v2/vi.lib/tool.vi");
    EXPECT_TRUE(PathsEqualAfterPseudoLookup(P("/<vilib>/tool.vi"), P(folder / "addons/tools/v2/vi.lib/tool.vi"), 0));
    // The default paths and the environment outlast this test, so both are put back.
    ForgetDefaultPaths();
    unsetenv("ZD_SHARED_PATH");
}

}  // namespace
