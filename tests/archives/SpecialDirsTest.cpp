/*
 * Checks where the engine finds its standard folders, libraries, run-time dialogs and languages,
 * given an installation, a settings file and environment variables. The first two tests start the
 * real engine, so their variables and settings file must be ready before the start, and they stop
 * it at the end. The third sets up an application interface and the two services by itself
 * instead. All of this is state of the process, which each test has to put back for those that
 * follow.
 */
#include "archives/SpecialDirs.h"

#include <cstdlib>
#include <cstring>

#include "DebugCapture.h"
#include "TempFolder.h"
#include "Texts.h"
#include "appcore/EngineCore.h"
#include "appcore/QXMGAppInterface.h"
#include "archives/ArchiveEditing.h"
#include "archives/DefaultPaths.h"
#include "archives/OpenArchives.h"
#include "context/TargetClass.h"
#include "mgcore/MGAppInterface.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/PathRef.h"
#include "mgcore/ResourceManager.h"
#include "mgcore/ServiceRegistry.h"
#include "mgcore/StringUtils.h"
#include "qxrt/PseudoPaths.h"

namespace {

// Gives the folder as text, or the error as a bare number. The path begins as /old, so a call that
// reports success without setting it would show up.
std::string Special(int32_t selector) {
    PathRef path("/old", PathRefFormatUnix());
    const MgErr err = FGetSpecialDir(selector, &path);
    return err ? std::to_string(err) : path.ToString();
}

}  // namespace

TEST(SpecialDirsTest, FoldersComeFromTheInstallationTheSettingsAndTheEnvironment) {
    EXPECT_EQ("7", Special(kSpecialDirUserData));  // before the engine runs
    TempFolder folder;
    for (const char* name : {"share/errors", "home", "rvi", "own"}) std::filesystem::create_directories(folder / name);
    folder.Write("test.conf", "rviDir=" + (folder / "rvi") + "\nexamplesDir=" + (folder / "none") +
                                  "\nuserLibDir=" + (folder / "own") + "\n");
    const char* formerHome = getenv("HOME");
    // Copied because the setenv below may invalidate the pointer.
    const std::string home = formerHome ? formerHome : "";
    setenv("HOME", (folder / "home").c_str(), 1);
    setenv("ZD_SHARED_PATH", (folder / "share").c_str(), 1);
    // Like TMP below, this names a folder that does not exist. It is passed over: the errors
    // folder is then found below the shared path, and the temporary one is /tmp.
    setenv("ZDERRORSDIR", (folder / "none").c_str(), 1);
    setenv("TMP", (folder / "none").c_str(), 1);  // the engine starts all the same
    ASSERT_EQ(0, StartEngineCore(0, nullptr, (folder / "test.conf").c_str()));

    // Selector 5 is the base from which other expectations are built, so the test does not depend
    // on where its program lies.
    const std::string application = Special(5);
    // A bare number is an expected error. The user.lib of selector 8 stays with the application
    // although the settings name another folder; that one is reached through GetAppFolder further
    // down.
    const struct {
        int32_t selector;
        std::string expected;
    } cases[] = {
        {0, application + "/menus"},
        {1, application + "/vi.lib"},
        {8, application + "/user.lib"},
        {9, "/usr/local/vxipnp/linux"},
        {2, "1"},
        {14, "53"},
        {15, folder / "share/errors"},
        {17, folder / "rvi"},
        {18, application + "/examples"},  // the chosen one does not exist
        {21, folder / "home/zuldix/Qarnix Data"},
        {23, "/c"},
        {26, folder / "share"},
        {27, "/tmp"},
    };
    DebugCapture capture;
    for (const auto& c : cases) EXPECT_EQ(c.expected, Special(c.selector)) << c.selector;
    EXPECT_TRUE(capture.Has(kDWarn, "FGetSpecialDir: Invalid Special Path Requested"));
    EXPECT_EQ(kErrBadArg, FGetSpecialDir(1, nullptr));

    PathRef path;
    EXPECT_EQ(0, GetAppFolder(kUserLibFolder, &path));
    EXPECT_EQ(folder / "own", path.ToString());
    EXPECT_EQ(0, GetExtraVILibDir(&path));
    EXPECT_EQ(folder / "home/zuldix/Qarnix Data/2022(64-bit)/ExtraVILib", path.ToString());
    EXPECT_EQ("/tmp", PathRef::FromStandardLocation("os_temp").ToString());
    EXPECT_EQ(application + "/vi.lib", PathRef::FromStandardLocation("qx_main_vilib").ToString());

    std::filesystem::create_directories(folder / "home/a/b");
    // "up" leads back to a folder above home/a, so following it would never end. "aside" is a link
    // as well but leads elsewhere, and "b" is a plain folder.
    std::filesystem::create_directory_symlink(folder / "home", folder / "home/a/up");
    std::filesystem::create_directory_symlink(folder / "share", folder / "home/a/aside");
    const PathRef inner(folder / "home/a", PathRefFormatUnix());
    EXPECT_TRUE(IsLinkToAncestor(inner, "up"));
    EXPECT_FALSE(IsLinkToAncestor(inner, "aside"));
    EXPECT_FALSE(IsLinkToAncestor(inner, "b"));

    // The reference is a file, so the first ".." takes away its name: ../sub/a.vi seen from
    // /lab/main.vi is /lab/sub/a.vi. A bare name and an absolute path come back unchanged.
    const auto resolve = [](const char* relative) {
        AutoPath result;
        PathRef from(relative, PathRefFormatUnix()), reference("/lab/main.vi", PathRefFormatUnix());
        EXPECT_EQ(0, ResolveRelPathForLinker(&from, &reference, result.Var()));
        return PathRef(result.Get()).ToString(PathRefFormatUnix());
    };
    EXPECT_EQ("/lab/sub/a.vi", resolve("../sub/a.vi"));
    EXPECT_EQ("a.vi", resolve("a.vi")) << "it is beside the refer";
    EXPECT_EQ("/b/a.vi", resolve("/b/a.vi"));
    LStrArrayHandle names = nullptr, same = nullptr;
    EXPECT_EQ(118, GetInstalledLanguages(&names, &same)) << "English texts have no folder of their own";
    StopEngineCore();
    setenv("HOME", home.c_str(), 1);
    unsetenv("ZD_SHARED_PATH");
    unsetenv("ZDERRORSDIR");
    unsetenv("TMP");
}

// An engine in a host has its libraries elsewhere than beside the program.
TEST(SpecialDirsTest, LibrariesLieWhereASettingSays) {
    ASSERT_EQ(0, StartEngineCore(0, nullptr, nullptr));  // the first start of a process names its folders for good
    StopEngineCore();
    const TempFolder folder;
    std::filesystem::create_directories(folder / "lab");
    folder.Write("test.conf", "libdir=" + (folder / "lab") + "\n");
    ASSERT_EQ(0, StartEngineCore(0, nullptr, (folder / "test.conf").c_str()));
    // Selectors 5 and 25 name the library folder itself, the others a folder below it.
    const std::pair<int32_t, const char*> cases[] = {{0, "/menus"},    {1, "/vi.lib"}, {3, "/help"},
                                                     {4, "/project"},  {5, ""},        {7, "/instr.lib"},
                                                     {8, "/user.lib"}, {25, ""}};
    for (const auto& [selector, below] : cases) EXPECT_EQ(folder / "lab" + below, Special(selector)) << selector;
    PathRef path("/<vilib>/a.vi", PathRefFormatUnix());
    EXPECT_TRUE(PseudoPathToPath(&path, nullptr));
    EXPECT_EQ(folder / "lab/vi.lib/a.vi", path.ToString());
    // Mask 1 does not stand in the way of vilib; the path returns to the form it had before the
    // lookup.
    EXPECT_TRUE(PathToPseudoOrRelPath(&path, nullptr, 1, nullptr));
    EXPECT_EQ("/<vilib>/a.vi", path.ToString());
    EXPECT_EQ(folder / "lab", GetApplicationLibrary().ToString());
    StopEngineCore();
}

TEST(SpecialDirsTest, DialogsOfTheEngineAreFoundInEachLanguage) {
    TempFolder folder;
    // The application interface must be set first, since the language is later written through it.
    MGSetApp(GetQXMGAppInterface());
    MGSetAppPath((folder / "engine").c_str());
    std::filesystem::create_directories(folder / "German");
    GetResourceManagerService()->Acquire();
    GetArchiveService()->Acquire();
    // Makes an archive with a single entry of four zero bytes. The lookup goes by names, so the
    // content does not matter.
    const auto write = [&](const char* file, const char* program) {
        PathRef path(folder / file, PathRefFormatUnix());
        const std::string name = program;
        uint32_t archive = 0;
        EXPECT_EQ(0, CreateArchive(&path, false));
        EXPECT_EQ(0, OpenArchive(&path, &archive, kOpenArchiveToWrite));
        EXPECT_EQ(0, ArchiveAddMemoryFile(archive, DSNewHClr(4), 5, 4, AsPStr(name), FourCC("QXIN"), 0x22308000,
                                          nullptr, 0, 0));
        EXPECT_EQ(0, CloseArchive(archive, 0));
    };
    write("vidialogs.rsc", "rtd_choose.vi");
    write("German/vidialogs.rsc", "German_rtd_pick.vi");
    // A dialog is stored under "rtd_" and its name, with the language in front in the folder of
    // that language. German falls back to the common file for choose.vi, while English does not
    // look into the German one for pick.vi.
    const struct {
        const char *language, *name, *found;
    } cases[] = {{"English", "choose.vi", "vidialogs.rsc/rtd_choose.vi"},
                 {"German", "choose.vi", "vidialogs.rsc/rtd_choose.vi"},
                 {"German", "pick.vi", "German/vidialogs.rsc/German_rtd_pick.vi"},
                 {"English", "pick.vi", nullptr}};
    for (const auto& c : cases) {
        // The language is a buffer of the application that is overwritten in place, so the change
        // lasts until the end of the test puts English back.
        strcpy(MGApp()->GetLanguage(), c.language);
        PathRef path;
        EXPECT_EQ(c.found ? kErrNone : kErrNotFound, GetRunTimeDialogVIPath(c.name, &path)) << c.name;
        EXPECT_EQ(c.found ? folder / c.found : "", path.IsAPath() ? path.ToString(PathRefFormatUnix()) : "") << c.name;
    }
    // These folders are made out of alphabetical order on purpose for the comparison below. German
    // is there already and counts although it holds no qxapp.rsc.
    for (const char* const language : {"Korean", "Chinese", "Japanese", "Spanish", "French"}) {
        std::filesystem::create_directories(folder / language);
        folder.Write(std::string(language) + "/qxapp.rsc", "");
    }
    LStrArrayHandle names = nullptr, same = nullptr;
    ASSERT_EQ(0, GetInstalledLanguages(&names, &same));
    std::string all;
    for (int32_t i = 0; i < (*names)->cnt; i++) all += StrOf((*names)->elt[i]) + " ";
    EXPECT_EQ("Chinese French German Japanese Korean Spanish ", all) << "whatever order the disk has";
    // Shrinking both lists to nothing releases their elements while the services are still there.
    for (LStrArrayHandle* const list : {&names, &same}) EXPECT_EQ(0, LStrArraySetSize(list, 0));
    EXPECT_EQ(0, GetArchiveService()->Release());
    GetResourceManagerService()->Release();
    MGSetAppPath(nullptr);
    // The language has to be restored before the interface is taken away, because it is reached
    // through it.
    strcpy(MGApp()->GetLanguage(), "English");
    MGSetApp(nullptr);
}
