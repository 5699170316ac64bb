/*
 * Checks how the file of a saved link is located: where the link says, in other spellings of that
 * path, and then along the search path. FileLocator finds the place, ResFileLocator also opens the
 * file and compares the library it belongs to, and XMLFileLocator reads a description. The
 * LoadState passed to them carries results from one search to the next: folders where something
 * was found, replacements and what was sought in vain. Tests that need a search path write it with
 * Put before they locate anything by it.
 */
#include "linker/FileLocator.h"

#include <gtest/gtest.h>

#include <sys/stat.h>

#include <clocale>
#include <filesystem>

#include "ConfigFixture.h"
#include "Texts.h"
#include "archives/ArchiveEditing.h"
#include "archives/OpenArchives.h"
#include "archives/ProgramZip.h"
#include "linker/LinkIds.h"
#include "linker/LinkObj.h"
#include "linker/SearchIndex.h"
#include "mgcore/PathExtensions.h"
#include "mgcore/ResFiles.h"
#include "mgcore/ResourceManager.h"
#include "mgcore/Settings.h"
#include "qxrt/Resources.h"

namespace {

class FileLocatorTest : public ConfigTest {
protected:
    // Gives the path that was found, or "error" with the number. The way it was found is compared
    // after a success alone, so kNotLocated beside an expected error is not checked.
    std::string Found(const LinkIdentity& wanted, LoadState& load, LocatedHow how) {
        FileLocator locator(wanted, load);
        const MgErr err = locator.Locate();
        if (err) return "error " + std::to_string(err);
        EXPECT_EQ(how, locator.GetHow());
        return PathRef(locator.GetFound().GetPath()).ToString(PathRefFormatUnix());
    }
    void WriteVI(const std::string& name, const std::string& owner) const {  // which belongs to that library
        uint32_t file = 0;
        const AutoPath path(PathRef(folder / name, PathRefFormatUnix()));
        EXPECT_EQ(0, RCreateFile(path, 0, FourCC("QRNX"), FourCC("QXIN"), 0600));
        EXPECT_EQ(0, ROpenFile(path, 0, &file, nullptr, nullptr));
        // For the owner M this gives the bytes 0, 0, 0, 1, then the length 1 and the letter. The
        // explicit 4 is needed because the literal starts with a zero. The length has to fit into
        // one byte. Callers must have acquired the resource manager before.
        const std::string owners = std::string("\0\0\0\1", 4) + static_cast<char>(owner.size()) + owner;
        EXPECT_EQ(0, RAdd(HandleOf(owners), file, FourCC("LIBN"), 0, nullptr));
        EXPECT_EQ(0, RCloseFile(file));
    }
};

TEST_F(FileLocatorTest, LooksWhereItShouldBeAndThenSearches) {
    std::filesystem::create_directories(folder / "lib/deep/er");
    // A link back to the top of the tree: a search that followed it blindly would go round without
    // end.
    std::filesystem::create_directory_symlink(folder.Path() / "lib", folder / "lib/deep/round");
    folder.Write("here.vi", "");
    folder.Write("lib/deep/er/moved.vi", "");
    folder.Write("lib/deep/er/near.vi", "");
    Put("[testRT]\n" + GetConfigTokenName(kVISearchPathSetting) + "=\"<foundvi>:" + (folder / "lib/*") + "\"\n");
    LoadState load(LinkId("top"));
    EXPECT_EQ(folder / "here.vi", Found(LinkId("here.vi", 1, (folder / "here.vi").c_str()), load, kLocatedInPlace));

    const LinkIdentity moved = LinkId("moved.vi", 1, "/old/moved.vi");
    EXPECT_EQ(folder / "lib/deep/er/moved.vi", Found(moved, load, kLocatedElsewhere));
    // The load remembers the new place under the old identity, so later links to the same VI can
    // be redirected.
    EXPECT_EQ(folder / "lib/deep/er/moved.vi",
              PathRef(load.GetReplacement(moved).GetPath()).ToString(PathRefFormatUnix()));
    // One folder, that of moved.vi: here.vi lay where it should and adds none. "<foundvi>" stands
    // for such folders.
    ASSERT_EQ(1u, load.GetFoundFolders().size());
    EXPECT_EQ(folder / "lib/deep/er/near.vi", Found(LinkId("near.vi", 1, "/old/near.vi"), load, kLocatedElsewhere));

    const LinkIdentity missing = LinkId("missing.vi", 1, "/old/missing.vi");
    EXPECT_EQ("error 7", Found(missing, load, kNotLocated));
    folder.Write("lib/missing.vi", "");
    EXPECT_EQ("error 7", Found(missing, load, kNotLocated));  // this load has searched for it
    // The flag forbids the search, and the failure must not be noted as a search in vain: once the
    // flag is cleared, the same state finds the file.
    LoadState other(LinkId("top"), kLoadSearchesNot);
    EXPECT_EQ("error 7", Found(missing, other, kNotLocated));
    other.flags = 0;
    EXPECT_EQ(folder / "lib/missing.vi", Found(missing, other, kLocatedElsewhere));
}

TEST_F(FileLocatorTest, SettingsNameTheFoldersWhereSomethingWasFound) {
    std::filesystem::create_directories(folder / "lib/deep");
    folder.Write("lib/moved.vi", "");
    folder.Write("lib/deep/near.vi", "");
    // Both spellings must work. The setting lists lib without a star, which doesn't cover
    // lib/deep, so near.vi can be reached only through the folder of moved.vi.
    for (const char* const found : {"<foundvi>/*", "/<foundvi>/*"}) {
        Put("[testRT]\n" + GetConfigTokenName(kVISearchPathSetting) + "=\"" + found + ":" + (folder / "lib") + "\"\n");
        LoadState load(LinkId("top"));
        const LinkIdentity near = LinkId("near.vi", 1, "/old/near.vi");
        // The result doesn't matter here: the call makes lib a folder where something was found.
        Found(LinkId("moved.vi", 1, "/old/moved.vi"), load, kLocatedElsewhere);
        EXPECT_EQ(folder / "lib/deep/near.vi", Found(near, load, kLocatedElsewhere)) << found;
    }
}

TEST_F(FileLocatorTest, WhatATopVIUsesMayLieAnywhereBelowIt) {
    std::filesystem::create_directories(folder / "program/parts/deep");
    folder.Write("program/parts/deep/moved.vi", "");
    // Not used by name, but it has to exist while find runs: a load within another takes "<topvi>"
    // from the outer one. The inner VI lies in "elsewhere", from where nothing leads to the file.
    const LoadState outer(LinkId("top.vi", 1, (folder / "program/top.vi").c_str()));
    const auto find = [&](const char* path) {
        LoadState inner(LinkId("part.vi", 1, (folder / "elsewhere/part.vi").c_str()));
        // Without a path the load keeps its usual search paths.
        if (path) inner.SetSearchPaths({PathRef(path, PathRefFormatUnix())});
        return Found(LinkId("moved.vi", 1, "/old/moved.vi"), inner, kLocatedElsewhere);
    };
    const std::string place = folder / "program/parts/deep/moved.vi";
    EXPECT_EQ(place, find(nullptr));
    // A star reaches any depth, and the last path names the very folder. The paths below fail
    // because they lack the star or lead to another folder.
    for (const char* const path : {"/<topvi>/*", "<topvi>/*", "<topvi>/parts/*", "/<topvi>/parts/deep"})
        EXPECT_EQ(place, find(path)) << path;
    for (const char* const path : {"<topvi>", "<topvi>/parts", "<topvi>/other/*"})
        EXPECT_EQ("error 7", find(path)) << path;
    Put("[testRT]\n" + GetConfigTokenName(kVISearchPathSetting) + "=\"<topvi>/*:<foundvi>:/srv/drivers/*\"\n");
    EXPECT_EQ(place, find(nullptr));
}

TEST_F(FileLocatorTest, PeopleWriteBlanksBetweenFolders) {
    std::filesystem::create_directories(folder / "lib");
    folder.Write("lib/moved.vi", "");
    // The blank after the colon must be dropped, or the second entry wouldn't begin with
    // "<topvi>".
    Put("[testRT]\n" + GetConfigTokenName(kVISearchPathSetting) + "=\"/nowhere: <topvi>/*\"\n");
    LoadState load(LinkId("top.vi", 1, (folder / "top.vi").c_str()));
    EXPECT_EQ(folder / "lib/moved.vi", Found(LinkId("moved.vi", 1, "/old/moved.vi"), load, kLocatedElsewhere));
}

// Each folder is searched once, on the first way that leads to it.
TEST_F(FileLocatorTest, FoldersMayLinkToEachOther) {
    constexpr int kFolders = 12;
    // Counting from 10 gives names of equal length, 10 to 21.
    const auto name = [&](int i) { return folder / ("ring/" + std::to_string(10 + i)); };
    for (int i = 0; i < kFolders; i++) std::filesystem::create_directories(name(i));
    // Every folder links to all twelve, itself included. The number of ways grows twelvefold with
    // each level, so the search ends in time only if it knows folders by more than their path.
    for (int i = 0; i < kFolders; i++)
        for (int to = 0; to < kFolders; to++)
            std::filesystem::create_directory_symlink(name(to), name(i) + "/to" + std::to_string(to));
    folder.Write("ring/15/last.vi", "");
    // The function is asked as the search goes on, and false stops it.
    const SearchIndex index(folder / "ring", [](const std::string&) { return true; });
    const std::vector<std::string> found = index.Find("last.vi");
    ASSERT_EQ(1u, found.size());
    // The index may have come to the file through links, so the path is resolved before it is
    // compared.
    EXPECT_EQ(folder / "ring/15/last.vi", std::filesystem::canonical(found[0]));
    int steps = 0;
    // The third question is answered with false, and an index that was stopped must say that it
    // isn't complete.
    EXPECT_FALSE(SearchIndex(folder / "ring", [&](const std::string&) { return ++steps < 3; }).IsComplete());

    folder.Write("other.vi", "");  // beside the folder that is searched, and links lead above it
    std::filesystem::create_directory_symlink("..", folder / "ring/up");
    std::filesystem::create_directory_symlink("/", folder / "ring/root");
    // A false answer would leave the index incomplete. Being complete thus shows that no path
    // outside ring was asked about and that the count, which goes on from the search above, stayed
    // below 100.
    const auto isWithin = [&](const std::string& next) { return next.starts_with(folder / "ring") && ++steps < 100; };
    const SearchIndex within(folder / "ring", isWithin);
    EXPECT_TRUE(within.IsComplete());
    EXPECT_TRUE(within.Find("other.vi").empty());
}

// Programs come from systems that don't mind the case of names.
TEST_F(FileLocatorTest, NamesMayDifferInTheirCase) {
    std::filesystem::create_directories(folder / "Sub");
    folder.Write("Sub/Name.vi", "");
    folder.Write("two.vi", "");
    folder.Write("TWO.vi", "");
    // Searching is off, so a match must come from comparing the names along the given path,
    // folders included.
    LoadState load(LinkId("top"), kLoadSearchesNot);
    EXPECT_EQ(folder / "Sub/Name.vi",
              Found(LinkId("name.vi", 1, (folder / "sub/name.VI").c_str()), load, kLocatedInPlace));
    // The same holds on the way to an archive and for what lies inside it.
    folder.Write("Sub/pack.zip", MakeZip(folder, {{"packed.vi", ""}}));
    EXPECT_EQ(folder / "Sub/pack.zip/packed.vi",
              Found(LinkId("packed.vi", 1, (folder / "sub/pack.zip/packed.vi").c_str()), load, kLocatedInPlace));
    // Two.vi fits both two.vi and TWO.vi. Neither is exact, so none is chosen.
    EXPECT_EQ("error 7", Found(LinkId("Two.vi", 1, (folder / "Two.vi").c_str()), load, kNotLocated));

    // Copied, since a later setlocale may overwrite the string it returned. The locale belongs to
    // the whole process and is put back at the end.
    const std::string before = setlocale(LC_CTYPE, nullptr);
    // In the plain C locale letters such as Ö have no lower case, so the names below wouldn't
    // match.
    ASSERT_TRUE(setlocale(LC_CTYPE, "C.UTF-8"));
    folder.Write("Öl.vi", "");
    // The names in the folder were read before Öl.vi was written, and this load would go on using
    // the old list.
    load.GetSearchIndexes().ForgetNames();
    EXPECT_EQ(folder / "Öl.vi", Found(LinkId("öl.vi", 1, (folder / "öl.vi").c_str()), load, kLocatedInPlace));
    // Shows that letters are compared properly, not that any letter beyond ASCII passes for
    // another.
    EXPECT_EQ("error 7", Found(LinkId("äl.vi", 1, (folder / "äl.vi").c_str()), load, kNotLocated));
    setlocale(LC_CTYPE, before.c_str());
}

TEST_F(FileLocatorTest, FilesSayWhichLibraryTheyBelongTo) {
    EXPECT_EQ(0, GetResourceManagerService()->Acquire());
    std::filesystem::create_directories(folder / "a");
    std::filesystem::create_directories(folder / "b");
    WriteVI("a/x.vi", "M");
    WriteVI("b/x.vi", "L");
    const std::string before = setlocale(LC_CTYPE, nullptr);
    ASSERT_TRUE(setlocale(LC_CTYPE, "C.UTF-8"));
    WriteVI("a/ö.vi", "M");
    Put("[testRT]\n" + GetConfigTokenName(kVISearchPathSetting) + "=\"" + (folder / "*") + "\"\n");
    // A name without a library takes on the owner that the file states. For L:x.vi the file at
    // a/x.vi belongs to M, so the search goes on to b/x.vi. No file belongs to N, and a null
    // result means not found.
    const struct {
        const char *name, *path, *found;
    } cases[] = {{"x.vi", "a/x.vi", "M:x.vi"},  // saved before it came into a library
                 {"X.vi", "a/X.vi", "M:x.vi"},   {"M:x.vi", "a/x.vi", "M:x.vi"},
                 {"M:X.vi", "a/X.vi", "M:X.vi"},  // as the library lists it
                 {"M:Ö.vi", "a/Ö.vi", "M:Ö.vi"},
                 {"L:x.vi", "a/x.vi", "L:x.vi"},  // another one has taken its place
                 {"N:x.vi", "a/x.vi", nullptr}};
    for (const auto& c : cases) {
        LoadState load(LinkId("top"));
        ResFileLocator locator(LinkId(c.name, 1, (folder / c.path).c_str()), load);
        EXPECT_EQ(c.found ? kErrNone : kErrNotFound, locator.Locate()) << c.name;
        // After a failure the locator still gives the name that was asked for.
        EXPECT_EQ(c.found ? c.found : c.name, locator.GetFound().GetDisplayString());
        // TakeResFile hands the open file over, and the caller has to close it. Without a file,
        // closing what it returned gives an error.
        const uint32_t file = locator.TakeResFile();
        EXPECT_EQ(c.found ? MgErr{0} : MgErr{kErrWrongFileType}, RCloseFile(file));
    }
    setlocale(LC_CTYPE, before.c_str());
    EXPECT_EQ(0, GetResourceManagerService()->Release());
}

TEST_F(FileLocatorTest, AVIOfAFolderIsFoundByItsName) {
    folder.Write("a.vi", "");
    LinkIdentity vi = LinkId("L:a.vi", 1, nullptr), none = LinkId("b.vi", 1, nullptr);
    const LinkIdentity place = LinkId("folder", 1, folder.Path().c_str());
    // The library in the name plays no part in the file name: L:a.vi is found as a.vi. The
    // identity keeps its qualified name and gains the path.
    EXPECT_EQ(0, FindVIFileInFolder(place, &vi));
    EXPECT_EQ("L:a.vi", vi.GetDisplayString());
    EXPECT_EQ(folder / "a.vi", PathRef(vi.GetPath()).ToString(PathRefFormatUnix()));
    EXPECT_EQ(7, FindVIFileInFolder(place, &none));
}

TEST_F(FileLocatorTest, StatechartsHaveTheirDescriptionAndTheirVIs) {
    EXPECT_EQ(0, GetResourceManagerService()->Acquire());
    // Set before the archive is made, and given back by DisposeExtensionLists at the end, since
    // the lists are shared by the whole process.
    SetExtensionLists(HandleOf(std::string("\1\0\0\0QXSCqxsc\0\0\0\0", 16)), nullptr);
    PathRef chart(folder / "chart.qxsc", PathRefFormatUnix());
    uint32_t archive = 0;
    ASSERT_EQ(0, CreateArchive(&chart, false));
    ASSERT_EQ(0, OpenArchive(&chart, &archive, kOpenArchiveToWrite));
    int32_t id = 0;
    EXPECT_EQ(0, ArchiveAddMemoryFile(archive, HandleOf(std::string("<Library/>")), 5, 4,
                                      ShortText("ZD_Embedded_Library.xml"), FourCC("LIBR"), 0x22308000, &id, 0, 0));
    WriteVI("piece.vi", "Old.qxsc");  // as the statechart was called then
    // The VI is first written as a file of its own, so that its bytes can be put into the archive.
    const std::string piece = folder.Read("piece.vi");
    EXPECT_EQ(0, ArchiveAddMemoryFile(archive, HandleOf(piece), 5, 4, ShortText("piece.vi"), FourCC("QXIN"), 0x22308000,
                                      &id, 0, 0));
    EXPECT_EQ(0, CloseArchive(archive, 0));
    {
        LoadState load(LinkId("top"));
        // The path leads through the archive as if it were a folder. The VI still names Old.qxsc
        // as its owner, but being inside chart.qxsc counts for more, so it is found under the new
        // name.
        ResFileLocator locator(LinkId("chart.qxsc:piece.vi", 1, (folder / "chart.qxsc/piece.vi").c_str()), load);
        EXPECT_EQ(0, locator.Locate());
        EXPECT_EQ("chart.qxsc:piece.vi", locator.GetFound().GetDisplayString());
    }
    {
        LoadState load(LinkId("top.vi", 1, (folder / "top.vi").c_str()));
        // The old folder is gone, so the archive itself has to be found from the folder of top.vi,
        // and then the VI within it.
        ResFileLocator moved(LinkId("chart.qxsc:piece.vi", 1, "/old/chart.qxsc/piece.vi"), load);
        EXPECT_EQ(0, moved.Locate());
        EXPECT_EQ(folder / "chart.qxsc/piece.vi", PathRef(moved.GetFound().GetPath()).ToString(PathRefFormatUnix()));
        ResFileLocator missing(LinkId("no.qxsc:piece.vi", 1, "/old/no.qxsc/piece.vi"), load);
        EXPECT_EQ(7, missing.Locate());
        EXPECT_TRUE(load.HasSearchedFor(LinkId("no.qxsc"))) << "nobody is asked for its other VIs";
        std::filesystem::create_directories(folder / "unpacked/no.qxsc");
        WriteVI("unpacked/no.qxsc/other.vi", "no.qxsc");
        LoadState later(LinkId("top.vi", 1, (folder / "top.vi").c_str()));
        // Noted as sought in vain beforehand. This saves asking for the statechart again, but must
        // not hide a VI that lies in an unpacked folder of that name.
        later.AddSearchedFor(LinkId("no.qxsc", 1, "/old/no.qxsc"));
        ResFileLocator unpacked(LinkId("no.qxsc:other.vi", 1, "/old/no.qxsc/other.vi"), later);
        EXPECT_EQ(0, unpacked.Locate());
    }
    {
        LoadState load(LinkId("top"));
        XMLFileLocator locator(LinkId("chart.qxsc", 1, (folder / "chart.qxsc").c_str()), load);
        ASSERT_EQ(0, locator.Locate());
        const AutoDSHandle<>& bytes = locator.GetBytes();
        // The bytes in a handle have no closing zero to rely on, so the end comes from its size.
        EXPECT_EQ("<Library/>", std::string(*bytes, *bytes + DSGetHandleSize(bytes.Get())));
    }
    DisposeExtensionLists();
    GetResourceManagerService()->Release();
}

// A pipe would be waited for, and a folder is no VI.
TEST_F(FileLocatorTest, WhatIsNoFileIsNotOpened) {
    EXPECT_EQ(0, GetResourceManagerService()->Acquire());
    std::filesystem::create_directories(folder / "folder.vi");
    std::filesystem::create_directories(folder / "lib");
    // The link's target doesn't exist, so the name is there but no file is behind it.
    std::filesystem::create_symlink("gone", folder / "broken.vi");
    // Opening a pipe to read waits for a writer, and none comes here: a mistake would make the
    // test hang rather than fail. far.vi is missing from its place and can be met through the
    // search path, so the search needs the same care.
    for (const char* const name : {"pipe.vi", "lib/far.vi", "pipe.qxlib"})
        ASSERT_EQ(0, mkfifo((folder / name).c_str(), 0600));
    Put("[testRT]\n" + GetConfigTokenName(kVISearchPathSetting) + "=\"" + (folder / "lib/*") + "\"\n");
    for (const char* const name : {"folder.vi", "broken.vi", "pipe.vi", "far.vi"}) {
        LoadState load(LinkId("top"));
        ResFileLocator locator(LinkId(name, 1, (folder / name).c_str()), load);
        EXPECT_NE(kErrNone, locator.Locate()) << name;
    }
    LoadState load(LinkId("top"));
    // Descriptions are read by another locator, which must refuse a pipe as well.
    XMLFileLocator locator(LinkId("pipe.qxlib", 1, (folder / "pipe.qxlib").c_str()), load);
    EXPECT_NE(kErrNone, locator.Locate());
    GetResourceManagerService()->Release();
}

}  // namespace
