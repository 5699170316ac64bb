/*
 * Checks what can be learned about files and volumes, and how paths and names are worked on. The
 * tests prepare files, links and a small disk, then compare the answers with what they set up;
 * changed information is written back and read again. Dates count seconds from 1904 in 32 bits,
 * while the system counts from 1970. The last tests need no files of their own: they sort
 * listings, strip extensions and locate the running program.
 */
#include <sys/stat.h>

#include <cstring>

#include "DebugCapture.h"
#include "FilesForTests.h"
#include "TestApp.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/PathExtensions.h"
#include "mgcore/QXExcept.h"
#include "mgcore/StringUtils.h"

namespace {

class FileInfoTest : public testing::Test {
protected:
    AutoPath At(const std::string& name) const { return AutoPath(P(m_folder / name)); }
    TempFolder m_folder;
};

TEST_F(FileInfoTest, TellsWhatIsThere) {
    m_folder.Write("f", "");
    mkdir((m_folder / "d").c_str(), 0700);
    symlink("d", (m_folder / "link").c_str());
    symlink("nowhere", (m_folder / "lost").c_str());
    mkfifo((m_folder / "pipe").c_str(), 0600);
    // FExists gives 0 for nothing, 1 for a file and 2 for a folder, and follows links: "link"
    // counts as the folder it leads to, and "lost" doesn't exist although it is a shortcut. A pipe
    // exists like a file but is special.
    const struct {
        const char* name;
        int32_t exists, special, shortcut;
    } cases[] = {
        {"f", 1, 0, 0}, {"d", 2, 1, 0}, {"link", 2, 1, 1}, {"lost", 0, 0, 1}, {"pipe", 1, 1, 0},
    };
    for (const auto& c : cases) {
        int32_t shortcut = 9;
        EXPECT_EQ(c.exists, FExists(At(c.name))) << c.name;
        EXPECT_EQ(c.special, FIsNotRegularFile(At(c.name))) << c.name;
        EXPECT_EQ(c.special, P(m_folder / c.name).IsSpecial()) << c.name;
        EXPECT_EQ(0, FIsShortcut(At(c.name), &shortcut));
        EXPECT_EQ(c.shortcut, shortcut) << c.name;
    }
    // A path that isn't absolute and a null path count as not existing, with no error.
    EXPECT_EQ(0, FExists(AutoPath(P("f"))));
    EXPECT_EQ(0, FExists(nullptr));
}

TEST_F(FileInfoTest, InformationCanBeReadAndSet) {
    UHandle list = DSNewHClr(16);
    // One entry: a 4-byte count of 1, the type QXIN and the extension "vi", filled up with the
    // zeros of the cleared handle. It is why "d.vi" gets the type QXIN below.
    memcpy(*list, "\1\0\0\0QXINvi", 10);
    SetExtensionLists(list, nullptr);
    m_folder.Write("d.vi", "12345");
    const timespec times[2] = {{0, 0}, {1000000000, 0}};
    utimensat(AT_FDCWD, (m_folder / "d.vi").c_str(), times, 0);
    FInfoRec info;
    EXPECT_EQ(0, FGetInfo(At("d.vi"), &info));
    EXPECT_EQ(FourCC("QXIN"), info.type);
    EXPECT_EQ(FourCC("QRNX"), info.creator);
    EXPECT_EQ(5, info.size);
    // 1000000000 + 2082844800, the seconds from 1904 to 1970.
    EXPECT_EQ(3082844800u, info.mDate);
    info.mDate += 60;
    // Nobody may write any more, which FGetFileModDate must show as read-only.
    info.permissions = 0444;
    EXPECT_EQ(0, FSetInfo(At("d.vi"), &info));
    uint32_t date;
    int32_t readOnly;
    EXPECT_EQ(0, FGetFileModDate(At("d.vi"), nullptr, &date, &readOnly));
    EXPECT_EQ(3082844860u, date);
    EXPECT_EQ(1, readOnly);
    // The lists apply to the whole program, so they are removed before other tests look at types.
    DisposeExtensionLists();

    m_folder.Write("other", "");
    m_folder.Write("third", "");
    EXPECT_EQ(0, FGetInfo(AutoPath(P(m_folder.Path())), &info));
    EXPECT_EQ(FourCC("????"), info.type);
    // For a folder the size is the number of things in it: "d.vi", "other" and "third".
    EXPECT_EQ(3, info.size);
    EXPECT_EQ(1, info.folder);
    EXPECT_EQ(7, FGetInfo(At("missing"), &info));
    // A path that goes on below a file is reported like a missing one.
    EXPECT_EQ(7, FGetInfo(At("other/below"), &info));
    EXPECT_EQ(5u, P(m_folder / "d.vi").Size(PathRef::kLogicalSize));
    // A PathRef throws where the functions above return an error; TryMgErr turns the exception
    // back into a number.
    EXPECT_EQ(1, TryMgErr([&] { P(m_folder.Path()).Size(PathRef::kLogicalSize); }));
}

TEST_F(FileInfoTest, ADateThatWasNotChangedStays) {
    m_folder.Write("f", "");
    // Counted from 1904 the date is 2524608000 + 2082844800 = 4607452800, above the 32-bit limit
    // of 4294967295.
    const timespec times[2] = {{2524608000, 5}, {2524608000, 5}};  // 2050, more than the record can hold
    utimensat(AT_FDCWD, (m_folder / "f").c_str(), times, 0);
    FExtInfoRec info;
    EXPECT_EQ(0, FGetExtendedInfo(At("f"), &info, UINT32_MAX));
    info.permissions = 0600;
    // Only the permissions were changed. Writing the record's date back would damage the real one,
    // nanoseconds included, so an unchanged date must be left alone.
    EXPECT_EQ(0, FSetExtendedInfo(At("f"), &info));
    struct stat status {};
    stat((m_folder / "f").c_str(), &status);
    EXPECT_EQ(0600u, status.st_mode & 0777);
    EXPECT_EQ(2524608000, status.st_mtim.tv_sec);
    EXPECT_EQ(5, status.st_mtim.tv_nsec);
}

TEST_F(FileInfoTest, VolumesEndWhereTheyAreMounted) {
    const SmallDisk disk(m_folder / "disk");
    if (!disk.IsMounted()) GTEST_SKIP() << "needs the right to mount";
    mkdir((m_folder / "disk/a").c_str(), 0700);
    AutoPath volume;
    EXPECT_EQ(0, FMGetVolPath(At("disk/a"), volume.Var()));
    EXPECT_EQ(m_folder / "disk", TextOf(*volume));
    VInfoRec info;
    AutoPath path(P(m_folder / "disk/a"));
    // The path is input and output: it enters as a folder on the disk and comes back as the place
    // where the disk is mounted.
    EXPECT_EQ(0, FGetVolInfo(path.Var(), &info));
    EXPECT_EQ(m_folder / "disk", TextOf(*path));
    EXPECT_EQ(65536u, info.total);
    double total, available;
    // Nothing of this path below "disk" exists, so the answer comes from the nearest folder that
    // does.
    EXPECT_EQ(0, FMGetVolInfo(At("disk/not/yet/there"), &total, &available));
    EXPECT_EQ(65536, total);
    EXPECT_GE(total, available);
}

TEST_F(FileInfoTest, CanonicalPathsResolveWhatExists) {
    // The temporary folder may itself be reached through links, so the expected texts start from
    // its resolved path.
    const std::string real = TextOf(P(std::filesystem::canonical(m_folder.Path())));
    mkdir((m_folder / "d").c_str(), 0700);
    symlink("d", (m_folder / "link").c_str());
    symlink("/", (m_folder / "root").c_str());
    const struct {
        const char* name;
        std::string expected;
    } cases[] = {
        {"link", real + "/d"},
        {"link/new/file", real + "/d/new/file"},
        {"root/nosuch", "/nosuch"},
        {"root", "/"},
    };
    for (const auto& c : cases) {
        AutoPath resolved;
        EXPECT_EQ(0, FGetCanonicalPath(At(c.name), resolved.Var()));
        EXPECT_EQ(c.expected, TextOf(*resolved)) << c.name;
    }
    // Names that the system never sees.
    AutoPath resolved;
    // The share comes back unchanged. The other name, with 5000 characters, is longer than Linux
    // allows for a path.
    const AutoPath share(P("\\\\srv\\share/a")), tooLong(P("/" + std::string(5000, 'x')));
    EXPECT_EQ(0, FGetCanonicalPath(share, resolved.Var()));
    EXPECT_EQ("\\\\srv\\share/a", TextOf(*resolved));
    DebugCapture messages;
    EXPECT_EQ(7, FGetCanonicalPath(tooLong, resolved.Var()));
}

TEST_F(FileInfoTest, UniquePathsAreFree) {
    const PathRef path = PathRef(P(m_folder.Path())).MakeUniquePath("txt", "pre", "post");
    EXPECT_EQ(P(m_folder.Path()).Element(), path.Parent().Element());
    EXPECT_TRUE(path.ElementName().starts_with("pre") && path.ElementName().ends_with("post.txt"));
}

TEST(FileNamesTest, SortsListingsWithTheirEntries) {
    // Each name is preceded by its length, after a 4-byte count of 3. The arrays end with a zero
    // of the literal that isn't part of the list, hence the - 1.
    const char names[] = "\3\0\0\0\1c\2aa\1b", sorted[] = "\3\0\0\0\2aa\1b\1c";
    AutoDSHandle<> list(DSNewHandle(sizeof names - 1)), entries(DSNewHandle(24));
    memcpy(*list, names, sizeof names - 1);
    // Entries are 8 bytes each and belong to the names by position only, so sorting has to move
    // them along with their names.
    memcpy(*entries,
           "cccccccc"
           "aaaaaaaa"
           "bbbbbbbb",
           24);
    FSortDirList(list.Get(), entries.Get());
    EXPECT_EQ(0, memcmp(*list, sorted, sizeof names - 1));
    EXPECT_EQ(0, memcmp(*entries,
                        "aaaaaaaa"
                        "bbbbbbbb"
                        "cccccccc",
                        24));
}

TEST(FileNamesTest, TakesExtensionsOff) {
    const struct { const char *name, *stem; } cases[] = {{"ab.vi", "ab"}, {"ab.", "ab"}, {"ab", "ab"}};
    for (const auto& c : cases) {
        uint8_t name[256];
        StdStringToPStr(c.name, name);
        // The result is the number of characters taken off, the dot included: 3 for "ab.vi", 1 for
        // "ab." and 0 for "ab".
        EXPECT_EQ(static_cast<int32_t>(strlen(c.name) - strlen(c.stem)), PStrStripRezExt(name, 0));
        EXPECT_EQ(c.stem, PStrToStdString(name));
        // The name was shortened in place and has to be set again for the second call.
        StdStringToPStr(c.name, name);
        EXPECT_EQ(0, PStrStripRezExt(name, FourCC("QXIN"))) << "not of this type";
    }
    int32_t offset = 1;
    // The search starts at offset 1 and so passes the "*" at 0; it finds the "?" at 3. With a
    // length of 3 that character is out of reach.
    EXPECT_EQ(1, FFindMatchCh("*ab?", &offset, 4));
    EXPECT_EQ(3, offset);
    EXPECT_EQ(0, FFindMatchCh("*ab?", &offset, 3));
}

TEST(ProcessLocationsTest, KnowsTheProgramAndItsFolders) {
    const std::string program = std::filesystem::canonical("/proc/self/exe");
    // Braces are needed here, because AutoPath path(PathRef()) would declare a function.
    AutoPath path{PathRef()};
    EXPECT_EQ(0, FAppExePath(path));
    EXPECT_EQ(program, TextOf(*path));
    EXPECT_EQ(0, FAppPath(path));
    EXPECT_EQ(program.substr(0, program.rfind('/')), TextOf(*path));
    // Room for 3 characters and the closing zero; a longer path is cut, not refused.
    char small[4];
    EXPECT_EQ(0, FAppCStr(small, sizeof small));
    EXPECT_EQ(program.substr(0, 3), small);
    MGSetAppPath("/opt/engine/program");
    // The folder follows from the path that was set, whose last part is dropped, not from where
    // the program really lies.
    EXPECT_EQ(0, FResDir(path));
    EXPECT_EQ("/opt/engine", TextOf(*path));
    MGSetAppPath("");
    EXPECT_EQ(0, FResDir(path));
    EXPECT_EQ("/", TextOf(*path));
}

}  // namespace
