/*
 * Drives the archive functions against real files in a temporary folder and compares the results
 * with literal bytes, ids and error numbers. Each test starts with a new, empty "a.vpk" that the
 * fixture makes; the helpers open it, add entries and read them back. Changes reach the file when
 * the last user of a writable archive closes it, so most checks come after a close and a second
 * opening. Some tests fork processes, limit file sizes, swap the file underneath or hand in
 * damaged directories. A second fixture sends similar work through Libraryn, which takes paths and
 * reports through output arguments.
 */
#include <sys/resource.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>
#include <zlib.h>

#include <csignal>
#include <memory>
#include <set>
#include <sstream>

#include "AppTexts.h"
#include "FuzzTexts.h"
#include "TempFolder.h"
#include "archives/ArchiveEditing.h"
#include "archives/ArchiveReading.h"
#include "archives/DefaultPaths.h"
#include "archives/OpenArchives.h"
#include "archives/QXFileContainer.h"
#include "context/BoundFile.h"
#include "mgcore/DirectoryIterator.h"
#include "mgcore/FileManager.h"
#include "mgcore/PathExtensions.h"
#include "mgcore/PathTexts.h"
#include "mgcore/ResFiles.h"
#include "mgcore/ResourceManager.h"
#include "mgcore/ServiceRegistry.h"
#include "mgcore/Settings.h"
#include "mgcore/Strings.h"

using namespace std::string_literals;

namespace {

// Files of the first two types get a place on the palettes, files of the third do not; the palette
// tests rely on that difference.
constexpr uint32_t kVi = FourCC("QXIN"), kControl = FourCC("QXCC"), kOther = FourCC("CLIB");

// Acquires the resource manager before the archive service and releases them in the reverse order.
// The destructor's body runs before the members are destroyed, so the archive service is released
// while m_folder still exists.
class ArchivesTest : public testing::Test {
protected:
    ArchivesTest() {
        GetResourceManagerService()->Acquire();
        GetArchiveService()->Acquire();
        gArchiveWriteBack = {2, 1};
        EXPECT_EQ(0, CreateArchive(&m_path, false));
    }
    ~ArchivesTest() override {
        EXPECT_EQ(0, GetArchiveService()->Release());
        GetResourceManagerService()->Release();
    }

    // Yields 0 when opening fails, after the failure has been recorded; the test itself goes on.
    uint32_t Open(uint32_t mode) {
        uint32_t archive = 0;
        EXPECT_EQ(0, OpenArchive(&m_path, &archive, mode));
        return archive;
    }
    // Returns the id of the entry. A name that is already there keeps its id and gets the new
    // bytes. The 5 comes back as the modification date, the 4 as the creation date and 0x22308000
    // as the version, and several tests compare with just these numbers.
    int32_t Add(uint32_t archive, const std::string& name, const std::string& bytes, uint32_t type = kOther) {
        int32_t id = 0;
        EXPECT_EQ(0,
                  ArchiveAddMemoryFile(archive, HandleOf(bytes), 5, 4, ShortText(name), type, 0x22308000, &id, 0, 0));
        return id;
    }
    // One complete change: the entry is in the file on return, unless another user still has the
    // archive open for writing or caching is on.
    void AddNow(const std::string& name, const std::string& bytes) {
        const uint32_t archive = Open(kOpenArchiveToWrite);
        Add(archive, name, bytes);
        EXPECT_EQ(0, CloseArchive(archive, 0));
    }
    // Folds failure into the text, so that one comparison covers both: a missing entry reads as
    // "error 7", an empty one as "".
    static std::string Get(uint32_t archive, const std::string& name) {
        AutoDSHandle<> bytes;
        const MgErr err = ArchiveExtractResourceHandle(archive, ShortText(name), bytes.Var());
        return err ? "error " + std::to_string(err) : BytesOf(bytes.Get());
    }
    // Opens for reading, so changes that a writer has not yet closed do not show here, except
    // while caching is on.
    std::string Stored(const std::string& name) {  // in the archive's file
        const uint32_t archive = Open(kOpenArchiveToRead);
        const std::string bytes = Get(archive, name);
        CloseArchive(archive, 0);
        return bytes;
    }
    // Joins the names with a space after each, so "b" and "C" give "b C " and an empty archive
    // gives "".
    std::string Names(int32_t order = kAsStored, const char* pattern = nullptr) {
        const AutoDSHandle<> names(DSNewHandle(0));
        // Has to outlive the call, since PStr only points to it. Without a pattern a null pointer
        // is passed instead of an empty string.
        ShortText wanted(pattern ? pattern : "");
        EXPECT_EQ(0,
                  ArchiveListEntriesByPath(&m_path, names.Get(), nullptr, order, 0, pattern ? PStr(wanted) : nullptr));
        std::string all;
        // The handle starts with the number of names as an int32, and the names follow as strings
        // with a length byte, found by index.
        for (int32_t i = 0; i < *reinterpret_cast<int32_t*>(*names.Get()); i++)
            all += StrOf(CPStrIndex(reinterpret_cast<CPStrHandle>(names.Get()), i)) + " ";
        return all;
    }

    const TempFolder m_folder;
    // Is built from m_folder and therefore must be declared after it. Tests may point it
    // elsewhere, and the helpers then work on that archive.
    PathRef m_path = P(m_folder / "a.vpk");
};

TEST_F(ArchivesTest, AreIteratedAsFolders) {
    // The suffix s is needed: a plain literal would end at the first zero byte and leave a string
    // of one byte.
    const std::string extensions = "\1\0\0\0QXARvpk\0\0\0\0\0"s;
    SetExtensionLists(HandleOf(extensions), nullptr);
    const uint32_t archive = Open(kOpenArchiveToWrite);
    Add(archive, "one.vi", "1", kVi);
    // This name and the next would lead out of the archive if they were appended to its path. The
    // iterator has to skip both and yield just "one.vi".
    Add(archive, "..", "2");
    Add(archive, "x/../../up.vi", "3", kVi);
    EXPECT_EQ(0, CloseArchive(archive, 0));
    std::filesystem::create_directory(m_folder / "sub");
    m_folder.Write("text.txt", "");

    PathRef folder = P(m_folder.Path()), path;
    // The archive is walked like a folder, with the entry's name appended to the archive's own
    // path. At the end the path is made invalid and the type falls back to kNone, so a stale path
    // can't be taken for another file.
    DirectoryIterator files(&m_path);
    EXPECT_EQ(DirectoryIterator::kFile, files.GetType());
    EXPECT_TRUE(files.Next(&path));
    EXPECT_EQ(P(m_folder / "a.vpk/one.vi").ToString(), path.ToString());
    EXPECT_FALSE(files.Next(&path));  // nothing leads out of an archive
    EXPECT_FALSE(path.IsAPath());
    EXPECT_EQ(DirectoryIterator::kNone, files.GetType());
    // Treated as a plain folder the archive yields nothing, and neither does a path where no file
    // lies.
    EXPECT_FALSE(DirectoryIterator(&m_path, DirectoryIterator::kAsFolder).Next(&path));
    PathRef missing = P(m_folder / "missing");
    EXPECT_FALSE(DirectoryIterator(&missing).Next(&path));

    std::vector<std::string> folders, others;
    // With false the archive counts as a file and only "sub" is a folder. With true, in the call
    // below, the archive joins the subdirectories, which makes two.
    ListDirectoryNames(&folder, false, &folders, &others);
    EXPECT_EQ((std::vector<std::string>{"sub"}), folders);
    EXPECT_EQ((std::vector<std::string>{"a.vpk", "text.txt"}), others);
    std::vector<PathRef> paths;
    ListSubdirectoryPaths(&paths, &folder, true);
    EXPECT_EQ(2, paths.size());
    // If the list were empty, at() would throw and fail the test instead of reading past the end.
    EXPECT_EQ(m_path.ToString(), paths.at(0).ToString());
    // The lists were set for the whole process, not for this fixture, so they are taken back
    // before the next test.
    DisposeExtensionLists();
}

// Who comes too late is told so.
TEST_F(ArchivesTest, ProcessesThatWriteAtOnceLoseNothing) {
    // Each child notes the names whose closing succeeded, and the parent then looks for exactly
    // those. A refused opening or closing is allowed; a reported success that is missing from the
    // file is not.
    constexpr int kProcesses = 3, kTurns = 25;
    pid_t children[kProcesses];
    for (int process = 0; process < kProcesses; process++) {
        children[process] = fork();
        if (children[process]) continue;
        // Set after the fork, so it changes the child's environment and not the parent's.
        // InitDefaultPaths has to follow for the new folder to be used.
        setenv("TMP", m_folder.Path().c_str(), 1);  // what was refused stays there
        InitDefaultPaths();
        std::string written;
        for (int turn = 0; turn < kTurns; turn++) {
            // Process 1 in turn 7 makes "b7". The letter keeps the processes from sharing a name,
            // and as the contents equal the name, the parent can check them without further data.
            const std::string name = std::string(1, static_cast<char>('a' + process)) + std::to_string(turn);
            uint32_t archive = 0;
            if (OpenArchive(&m_path, &archive, kOpenArchiveToWrite)) continue;
            Add(archive, name, name);
            if (!CloseArchive(archive, 0)) written += name + "\n";
        }
        m_folder.Write(std::to_string(process), written);
        // Ends without running destructors or the remaining tests, which belong to the parent; the
        // temporary folder is still in use there.
        _exit(0);
    }
    int count = 0;
    // All children are awaited before the first look into the archive, so that nobody writes while
    // it is checked.
    for (int process = 0; process < kProcesses; process++) {
        int status = -1;
        waitpid(children[process], &status, 0);
        EXPECT_EQ(0, status);
    }
    for (int process = 0; process < kProcesses; process++) {
        std::istringstream names(m_folder.Read(std::to_string(process)));
        for (std::string name; std::getline(names, name); count++) EXPECT_EQ(name, Stored(name));
    }
    // Without this the test would also pass if every single write had been refused.
    EXPECT_LT(0, count);
}

// Each archive is made in a grandchild that may write no more than 40 bytes to a file, so it dies
// in the middle of the work. Afterwards the new path must still be free, and the archive that
// existed must be whole.
TEST_F(ArchivesTest, WhoIsKilledWhileHeMakesOneLeavesNoHalfArchive) {
    AddNow("one", "1");
    PathRef other = P(m_folder / "other.vpk");
    const pid_t child = fork();
    if (!child) {
        const rlimit few = {40, 40};
        // With the default action the signal ends the process at the write that passes the limit.
        // If it were ignored, the write would fail with an error and the grandchild would live on.
        signal(SIGXFSZ, SIG_DFL);
        for (const PathRef* const path : {&other, &m_path}) {
            if (fork()) {
                int status;
                wait(&status);
                // A grandchild that finished normally proves that the limit did not strike; the
                // child then exits with 1 and the parent's check of the status fails.
                if (!WIFSIGNALED(status)) _exit(1);
                continue;
            }
            setrlimit(RLIMIT_FSIZE, &few);
            // True permits an existing file to be replaced, which m_path needs; with false the
            // call would answer 10 and write nothing.
            CreateArchive(const_cast<PathRef*>(path), true);
            _exit(0);
        }
        _exit(0);
    }
    int status = -1;
    waitpid(child, &status, 0);
    EXPECT_EQ(0, status);
    EXPECT_FALSE(FExists(&other));
    EXPECT_EQ("1", Stored("one"));
}

TEST_F(ArchivesTest, NewOnesBelongToThoseWhoShareTheFolder) {
    constexpr gid_t kLaboratory = 4711;
    const std::string shared = m_folder / "shared";
    // UINT32_MAX as the user leaves the owner as he is. The test is skipped where the process may
    // not give files to a foreign group.
    if (mkdir(shared.c_str(), 0775) || chown(shared.c_str(), UINT32_MAX, kLaboratory))
        GTEST_SKIP() << "only root can give it to another group";
    // The set-group bit makes new files in the folder inherit its group. It is set after chown,
    // which can clear it, and chmod is not narrowed by the umask as the mode given to mkdir is.
    ASSERT_EQ(0, chmod(shared.c_str(), 02775));
    PathRef path = P(shared + "/new.vpk");
    EXPECT_EQ(0, CreateArchive(&path, false));
    // The archive exists by now, and without permission to replace it the answer is 10.
    EXPECT_EQ(10, CreateArchive(&path, false));
    struct stat made = {};
    EXPECT_EQ(0, stat((shared + "/new.vpk").c_str(), &made));
    EXPECT_EQ(kLaboratory, made.st_gid);
    // The mask drops the bits for the kind of file and keeps the permissions along with the set-id
    // and sticky bits.
    EXPECT_EQ(FGetDefPerm(0666), made.st_mode & 07777);
}

TEST_F(ArchivesTest, PalettesOfNewOnesHaveIcons) {
    const TestApp app;
    const AppTexts texts;
    EXPECT_EQ(0, CreateArchive(&m_path, true));
    const uint32_t archive = Open(kOpenArchiveToRead);
    RFReader reader(archive);
    std::set<std::string> icons;
    for (const char* const palette : {"paletteMenu", "ctlMenu"})
        for (const auto& [type, expected] : {std::pair(FourCC("icl8"), 1024u), std::pair(FourCC("ICON"), 128u)}) {
            const uint8_t* bytes = nullptr;
            uint32_t size = 0;
            // Stops the test on failure, because the loop goes on to copy size bytes from the
            // pointer.
            ASSERT_EQ(0, reader.GetNamedPtr(type, ShortText(palette), &bytes, &size)) << palette;
            EXPECT_EQ(expected, size);
            icons.emplace(reinterpret_cast<const char*>(bytes), size);
        }
    // Two palettes with two icon types each. The set drops equal ones, so four means that each
    // icon is there and differs from the others.
    EXPECT_EQ(4u, icons.size());
    EXPECT_EQ(0, CloseArchive(archive, 0));
}

TEST_F(ArchivesTest, FilesMoveAsBetweenFolders) {
    AddNow("one", "1");
    AddNow("two", "2");
    // Paths lead through the archive as if it were a folder: "a.vpk/one" is the entry "one" in
    // "a.vpk".
    const auto in = [this](const char* name) { return P(m_folder / name); };
    PathRef one = in("a.vpk/one"), two = in("a.vpk/two"), three = in("a.vpk/three"), out = in("new/out");
    uint32_t archive = Open(kOpenArchiveToWrite), flags = 0;
    EXPECT_EQ(0, SetADEntryFlags(archive, ShortText("one"), kShownFlag, 0));
    EXPECT_EQ(0, CloseArchive(archive, 0));
    // A name that is taken gives 10 and a missing source 7, while renaming an entry to itself is
    // no conflict and succeeds.
    EXPECT_EQ(10, RenameArchiveEntry(&one, &two));
    EXPECT_EQ(0, RenameArchiveEntry(&one, &one));
    EXPECT_EQ(7, RenameArchiveEntry(&three, &one));
    EXPECT_EQ(0, MoveOrCopyArchiveEntry(&one, &three, true, nullptr));
    // The moved entry stays in the place that "one" had, and its flag goes with it, as the check
    // below shows.
    EXPECT_EQ("three two ", Names());
    EXPECT_EQ("1", Stored("three"));
    archive = Open(kOpenArchiveToRead);
    EXPECT_EQ(0, GetADEntryFlags(archive, ShortText("three"), &flags));
    EXPECT_EQ(0, CloseArchive(archive, 0));
    EXPECT_EQ(kShownFlag, flags);

    EXPECT_EQ(0, MoveOrCopyArchiveEntry(&three, &out, true, nullptr));  // into a folder that isn't there yet
    EXPECT_EQ("1", m_folder.Read("new/out"));
    EXPECT_EQ("two ", Names());
    // The source has already left the archive. The move must fail before it makes the folder for
    // its target.
    PathRef missing = in("other/x");
    EXPECT_NE(0, MoveOrCopyArchiveEntry(&three, &missing, true, nullptr));
    EXPECT_FALSE(std::filesystem::exists(m_folder / "other"));
    PathRef fresh = in("new.vpk/out");
    EXPECT_EQ(1, MoveOrCopyArchiveEntry(&out, &fresh, true, nullptr)) << "no type that archives take";
    // A refused move leaves the source where it was.
    EXPECT_EQ("1", m_folder.Read("new/out"));
}

// A bound file answers for items by their relative path. It works with the archive number it was
// given, and the test closes that number itself at the end.
TEST_F(ArchivesTest, ApplicationsAskForWhatTheirFileHolds) {
    AddNow("a.vi", "bytes of a");
    const uint32_t archive = Open(kOpenArchiveToRead);
    RsrcFileBoundFile file(archive, 5, m_path);
    ArchivedFileInfo info{};
    uint32_t date = 0, kind = 0, type = 0;
    const PathRef item("a.vi", PathRefFormatUnix()), none("b.vi", PathRefFormatUnix());
    EXPECT_EQ(0, file.GetItemFileInfo(item, &date, &info));
    EXPECT_EQ(5u, date);
    EXPECT_EQ(kOther, info.type);
    EXPECT_EQ(7, file.GetItemFileInfo(none, nullptr, nullptr));
    // An empty relative path names no entry, yet is answered too, with a later date than the 5
    // that Add gave the entry.
    EXPECT_EQ(0, file.GetItemFileInfo(PathRef(PathRef::kRelative), nullptr, &info));
    EXPECT_LT(5u, info.modDate);
    // Wants the whole path, the archive's own followed by the item; the bare item gives 1 below.
    // Append changes its object, so a copy of m_path is extended.
    EXPECT_EQ(0, file.ItemExists(m_path, PathRef(m_path).Append(item), &kind, &type));
    EXPECT_EQ(kInArchive, kind);
    EXPECT_EQ(1, file.ItemExists(m_path, item, &kind, &type));
    AutoDSHandle<> bytes;
    EXPECT_EQ(0, file.ExtractItemToHandle(item, bytes.Var()));
    EXPECT_EQ("bytes of a", BytesOf(bytes.Get()));
    const std::unique_ptr<IBoundFile> clone = file.Clone();
    EXPECT_EQ(IBoundFile::kOthers, clone->GetKind());
    EXPECT_EQ(archive, clone->GetResFileRefnum());
    CloseArchive(archive, 0);
}

TEST_F(ArchivesTest, KeepsFiles) {
    // 3 << 20 is 3145728 bytes. 255 letters are the most that a name with one length byte can
    // hold.
    const std::string large(3 << 20, 'x'), longName(255, 'n');
    uint32_t archive = Open(kOpenArchiveToWrite);
    EXPECT_EQ(1, Add(archive, "b", ""));
    EXPECT_EQ(2, Add(archive, "C", large));
    EXPECT_EQ(3, Add(archive, longName, "long"));
    EXPECT_EQ(4, Add(archive, "a.x", "one"));
    EXPECT_EQ(4, Add(archive, "a.x", "two"));
    EXPECT_EQ(0, ArchiveRemoveFile(archive, ShortText(longName)));
    // Names are compared with regard to case: "C" is in the archive, "c" is not.
    EXPECT_EQ(15, ArchiveRemoveFile(archive, ShortText("c")));
    SetADEntryFlags(archive, ShortText("b"), 16, 0);
    EXPECT_EQ("error 7", Stored("none"));
    EXPECT_EQ(0, CloseArchive(archive, 0));

    EXPECT_EQ("", Stored("b"));
    // Compared inside EXPECT_TRUE so that a failure does not print megabytes.
    EXPECT_TRUE(large == Stored("C"));
    EXPECT_EQ("two", Stored("a.x"));
    EXPECT_EQ("b C a.x ", Names());
    // The order goes by bytes, where capitals precede small letters: "C", "a.x", "b".
    EXPECT_EQ("C a.x b ", Names(kByName));
    // Only "b" carries a flag. It goes to the front here and to the end below, while "C" and "a.x"
    // keep their stored order.
    EXPECT_EQ("b C a.x ", Names(kFlaggedFirst));
    EXPECT_EQ("C a.x b ", Names(kFlaggedLast));
    EXPECT_EQ("a.x ", Names(kAsStored, "*.x"));
    ArchivedFileInfo info;
    EXPECT_EQ(0, GetArchivedFileInfo(&m_path, ShortText("C"), &info));
    EXPECT_EQ(kOther, info.type);
    EXPECT_EQ(4u, info.creationDate);
    EXPECT_EQ(0, ClearAllDatesFromVPK(&m_path));
    // After clearing, neither the 5 nor the 4 of Add is the answer for the modification date, but
    // a far larger number.
    EXPECT_EQ(0, GetArchivedFileInfo(&m_path, ShortText("C"), &info));
    EXPECT_LT(3000000000u, info.modDate) << "that of the archive";

    archive = Open(kOpenArchiveToWrite);
    const uint8_t* const record = GetADEntryForName(archive, ShortText("a.x"));
    ASSERT_NE(nullptr, record);
    // A record has 32 bytes before its name, and the name starts with its length, here 3.
    EXPECT_EQ(0, std::memcmp(record + 32, "\3a.x", 4));
    EXPECT_EQ(nullptr, GetADEntryForName(archive, ShortText("A.x")));
    for (const char* name : {"b", "C", "a.x"}) EXPECT_EQ(0, ArchiveRemoveFile(archive, ShortText(name)));
    // Numbering starts at 1 again once the archive is empty.
    EXPECT_EQ(1, Add(archive, "new", ""));
    EXPECT_EQ(0, CloseArchive(archive, 0));
}

TEST_F(ArchivesTest, ReadsCompressedFiles) {
    const std::string text = std::string(3000, '\0') + "text";
    std::string packed(200, '\0');
    // On entry the size of the buffer, on return the length of the compressed bytes, to which
    // packed is then cut.
    uLongf size = packed.size();
    compress(reinterpret_cast<Bytef*>(packed.data()), &size, reinterpret_cast<const Bytef*>(text.data()), text.size());
    // The stored form begins with the unpacked size, high byte first: 0x0bbc is 3004, the 3000
    // zeros and the four letters of "text".
    packed = "\0\0\x0b\xbc"s + packed.substr(0, size);
    const struct {
        uint32_t type;
        std::string stored, result;
    } cases[] = {
        {FourCC("CPRF"), "\0\0\0\x09\0\1A"s, "\0\0\0\0\0\0\0\0A"s},
        {FourCC("CPRF"), "\0\0\0\x09\0\1"s, "error 13"},
        {FourCC("CPRF"), "\0\0\0\0\0\1A"s, "error 13"},
        {FourCC("CPRF"), "\xff\xff\xff\xff\0\1A"s, "error 13"},
        {FourCC("ZCRF"), packed, text},
        {FourCC("ZCRF"), "", "error 13"},
        {FourCC("ZCRF"), packed.substr(0, 12), "error 74"},
    };
    const uint32_t archive = Open(kOpenArchiveToWrite);
    for (const auto& c : cases) {
        const int32_t id = Add(archive, "f", "");
        // Add has stored the file uncompressed. Its resources are removed and the prepared ones
        // added under the same id, so the directory entry now leads to them.
        RemoveEntryResources(archive, id);
        EXPECT_EQ(0, RAdd(HandleOf(c.stored), archive, c.type, id, nullptr));
        EXPECT_EQ(c.result, Get(archive, "f"));
    }
    CloseArchive(archive, 0);
}

// Opening an archive for writing twice gives the same number, and each opening needs its own
// close. The reader keeps the old contents throughout, and the file changes with the last close.
TEST_F(ArchivesTest, WritesWhenTheLastUserCloses) {
    AddNow("f", "old");
    const uint32_t reader = Open(kOpenArchiveToRead), writer = Open(kOpenArchiveToWrite),
                   second = Open(kOpenArchiveToWrite);
    EXPECT_EQ(writer, second);
    Add(writer, "f", "new");
    EXPECT_EQ("old", Get(reader, "f")) << "as it was when it was opened";
    EXPECT_EQ(0, CloseArchive(reader, 0));
    // Flushing is refused with 5 while writers have the archive open.
    EXPECT_EQ(5, FlushArchivePath(&m_path));
    EXPECT_EQ(0, CloseArchive(writer, 0));
    // The first close has not ended the use of the shared number, and the change is visible
    // through it before it is in the file.
    EXPECT_EQ("new", Get(second, "f"));
    EXPECT_EQ(0, CloseArchive(second, 0));
    EXPECT_EQ("new", Stored("f"));

    // While archives stay open their changes are seen, but not written.
    const std::string before = m_folder.Read("a.vpk");
    BeginArchiveCaching();
    // The close inside AddNow leaves the file as it is. Stored still finds "newest", while the
    // bytes on disk stay equal until caching ends.
    AddNow("f", "newest");
    EXPECT_EQ("newest", Stored("f"));
    EXPECT_TRUE(before == m_folder.Read("a.vpk"));
    EndArchiveCaching();
    EXPECT_FALSE(before == m_folder.Read("a.vpk"));
    EXPECT_EQ("newest", Stored("f"));
}

TEST_F(ArchivesTest, ReadersKeepTheirsWhenAnotherOneIsRead) {
    AddNow("f", "old");
    PathRef other = P(m_folder / "other.vpk");
    EXPECT_EQ(0, CreateArchive(&other, false));
    const uint32_t first = Open(kOpenArchiveToRead), second = Open(kOpenArchiveToRead);
    // Looks into another archive while both readers are open. The answer 7 says the entry is
    // missing there; what matters is that the readers' archive remains usable.
    EXPECT_EQ(7, FileInArchive(&other, ShortText("f"), nullptr));
    EXPECT_EQ(0, CloseArchive(first, 0));
    EXPECT_EQ("old", Get(second, "f"));
    EXPECT_EQ(0, CloseArchive(second, 0));
    // Closing once more than was opened has to give an error.
    EXPECT_NE(0, CloseArchive(second, 0)) << "the last one has closed the file";
}

TEST_F(ArchivesTest, RescuesWhatCannotBeWritten) {
    // The rescued copy lands in the common temporary folder under the archive's own name, so the
    // process id keeps parallel runs apart.
    const std::string name = "rescue-test" + std::to_string(getpid()) + ".vpk";
    std::filesystem::create_directory(m_folder / "gone");
    PathRef path = P(m_folder / "gone/" + name);
    EXPECT_EQ(0, CreateArchive(&path, false));
    uint32_t archive = 0;
    EXPECT_EQ(0, OpenArchive(&path, &archive, kOpenArchiveToWrite));
    Add(archive, "f", "precious");
    // With the folder gone there is nowhere to write back to. Closing reports an error, but the
    // changed archive must turn up in the temporary folder.
    std::filesystem::remove_all(m_folder / "gone");
    EXPECT_NE(0, CloseArchive(archive, 0));
    PathRef copy;
    // FTempDirPath fills the path that temp points to, so the folder ends up in copy, to which the
    // name is then appended.
    Path temp = &copy;
    EXPECT_EQ(0, FTempDirPath(&temp));
    copy.Append(name);
    EXPECT_EQ(0, FileInArchive(&copy, ShortText("f"), nullptr));
    // The copy lies outside m_folder and has to be removed by hand.
    EXPECT_EQ(0, FRemove(&copy));
}

// Or the changed one takes the archive's place: other names of the old file keep that.
TEST_F(ArchivesTest, WritesIntoTheOriginalFileOrReplacesIt) {
    std::filesystem::create_symlink(m_folder / "a.vpk", m_folder / "link.vpk");
    const std::string before = m_folder.Read("a.vpk");
    // From here on AddNow reaches the archive through the link.
    m_path = P(m_folder / "link.vpk");
    SetSetting("SaveBackIntoOriginalFile", 0);
    AddNow("f", "new");
    // With the setting at 0 the new archive takes the link's place as an ordinary file, and
    // "a.vpk" keeps its old bytes.
    EXPECT_FALSE(std::filesystem::is_symlink(m_folder / "link.vpk"));
    EXPECT_TRUE(before == m_folder.Read("a.vpk"));
    EXPECT_EQ(0, FileInArchive(&m_path, ShortText("f"), nullptr));
    SetSetting("SaveBackIntoOriginalFile", 1);
    // The first half has turned the link into a file, so it is made anew. With the setting at 1
    // the link survives and the bytes of "a.vpk" change.
    std::filesystem::remove(m_folder / "link.vpk");
    std::filesystem::create_symlink(m_folder / "a.vpk", m_folder / "link.vpk");
    AddNow("f", "new");
    EXPECT_TRUE(std::filesystem::is_symlink(m_folder / "link.vpk"));
    EXPECT_FALSE(before == m_folder.Read("a.vpk"));
}

// Two processes add to an archive: what the second one writes has to hold what the first one wrote.
TEST_F(ArchivesTest, KeepsWhatOthersHaveWrittenMeanwhile) {
    // One process plays both: the archive is open here with a change when its file is overwritten
    // by a sound archive holding "theirs". Closing has to notice this.
    const std::string name = "shared-test" + std::to_string(getpid()) + ".vpk";
    PathRef shared = P(m_folder / name), copy;
    AddNow("theirs", "new");
    const std::string changed = m_folder.Read("a.vpk");
    EXPECT_EQ(0, CreateArchive(&shared, false));
    uint32_t archive = 0;
    EXPECT_EQ(0, OpenArchive(&shared, &archive, kOpenArchiveToWrite));
    Add(archive, "ours", "precious");
    m_folder.Write(name, changed);
    // The other's bytes stay untouched, the close answers 5, and "ours" is kept in a copy in the
    // temporary folder.
    EXPECT_EQ(5, CloseArchive(archive, 0));
    EXPECT_TRUE(changed == m_folder.Read(name));
    Path temp = &copy;
    EXPECT_EQ(0, FTempDirPath(&temp));
    copy.Append(name);
    EXPECT_EQ(0, FileInArchive(&copy, ShortText("ours"), nullptr));
    EXPECT_EQ(0, FRemove(&copy));
}

// Which may lie on a larger disk. Closing finds the copy, also when the engine ends.
TEST_F(ArchivesTest, ChangesAreMadeInTheTemporaryFolderOfTheUser) {
    const char* const known = getenv("TMP");
    // The value is copied because setenv may invalidate what getenv returned; afterwards the
    // pointer only tells whether the variable was set.
    const std::string before = known ? known : "", chosen = m_folder / "chosen";
    std::filesystem::create_directory(chosen);
    setenv("TMP", chosen.c_str(), 1);
    EXPECT_EQ(0, InitDefaultPaths());
    const uint32_t archive = Open(kOpenArchiveToWrite);
    // Opening for writing already puts the working copy into the chosen folder, before anything is
    // added.
    EXPECT_FALSE(std::filesystem::is_empty(chosen));
    Add(archive, "f", "precious");
    // The default paths are dropped and TMP is put back before the close, which therefore can't
    // look the folder up again and must know where its copy lies.
    ForgetDefaultPaths();
    known ? setenv("TMP", before.c_str(), 1) : unsetenv("TMP");
    EXPECT_EQ(0, CloseArchive(archive, 0));
    EXPECT_EQ(0, FileInArchive(&m_path, ShortText("f"), nullptr));
    // A successful close also removes the working copy.
    EXPECT_TRUE(std::filesystem::is_empty(chosen));
}

TEST_F(ArchivesTest, FourMayBeChangedAtOnce) {
    uint32_t archives[5] = {};
    for (int i = 0; i < 5; i++) {
        PathRef path = P(m_folder / std::to_string(i));
        EXPECT_EQ(0, CreateArchive(&path, false));
        // The first four, 0 to 3, open; the fifth is refused with 5 as long as the others are
        // being changed.
        EXPECT_EQ(i < 4 ? 0 : 5, OpenArchive(&path, &archives[i], kOpenArchiveToWrite));
        if (i < 4) Add(archives[i], std::to_string(i), "");
    }
    for (int i = 0; i < 4; i++) {
        EXPECT_EQ(0, CloseArchive(archives[i], 0));
        PathRef path = P(m_folder / std::to_string(i));
        EXPECT_EQ(0, FileInArchive(&path, ShortText(std::to_string(i)), nullptr));
    }
}

TEST_F(ArchivesTest, RefusesWhatIsNoSoundArchive) {
    // One entry of 36 bytes: 32 before the name, then the length 3 and "abc". Cutting it to 35
    // takes away the last letter.
    const std::string entry = "\0\0\0\1QXIN"s + std::string(24, '\0') + "\3abc"s, start(8, '\0'), zeros(8, '\0');
    const struct {
        std::string directory;
        MgErr error;
    } cases[] = {
        {start + "\0\0\0\2"s + zeros + "\0\0\0\1"s + entry, 0},
        {start + "\0\0\0\3"s + zeros + "\0\0\0\1"s + entry, 1438},
        {"", 1},
        {start, 42},
        {start + "\0\0\0\2"s + zeros + "\0\0\0\2"s + entry, 42},
        {start + "\0\0\0\2"s + zeros + "\xff\xff\xff\xff"s + entry, 42},
        {start + "\0\0\0\2"s + zeros + "\0\0\0\1"s + entry.substr(0, 35), 42},
    };
    for (const auto& c : cases) {
        uint32_t file = 0;
        // The 1 allows the file of the previous round to be replaced, so each case starts with a
        // new file that holds nothing but its directory.
        EXPECT_EQ(0, RCreateFile(&m_path, 1, kArchiveCreator, kArchiveType, 0600));
        EXPECT_EQ(0, ROpenFile(&m_path, 0, &file, nullptr, nullptr));
        EXPECT_EQ(0, RAdd(HandleOf(c.directory), file, FourCC("ADir"), 0, nullptr));
        EXPECT_EQ(0, RCloseFile(file));
        EXPECT_EQ(c.error, OpenArchive(&m_path, &file, kOpenArchiveToRead));
        if (!c.error) CloseArchive(file, 0);
    }
    uint32_t file = 0;
    // The type of the file is checked too: as kVi it is no archive, whatever it holds.
    EXPECT_EQ(0, RCreateFile(&m_path, 1, kArchiveCreator, kVi, 0600));
    EXPECT_EQ(kErrBadArg, OpenArchive(&m_path, &file, kOpenArchiveToRead));
    PathRef folder = P(m_folder.Path());
    for (const uint32_t mode : {0u, 1u}) EXPECT_EQ(kErrNotFound, OpenArchive(&folder, &file, mode));
}

TEST_F(ArchivesTest, Palettes) {
    const uint32_t archive = Open(kOpenArchiveToWrite);
    const auto grid = [archive] {  // its width and the number of slots
        UHandle data;
        RGet(archive, FourCC("PLM2"), -1, &data);
        return std::to_string((*data)[1]) + "," + std::to_string((*data)[3]);
    };
    const auto isShown = [archive](const char* name, uint32_t type) {
        // Starts with a value that is no valid answer, so that an output left unwritten shows up.
        int32_t exists = -1;
        EXPECT_EQ(0, ExistsPALMEntry(archive, ShortText(name), type, &exists));
        return exists;
    };
    std::string widths;
    for (int i = 1; i <= 26; i++) {
        Add(archive, std::to_string(i) + ".vi", "", kVi);
        // Takes the first digit, the width, after each addition.
        widths += grid().substr(0, 1);
    }
    // The grid grows in width up to 5 and then gets more rows. 5 by 5 is full with the 25th file,
    // so the 26th widens it to 6.
    EXPECT_EQ("12345555555555555555555556", widths);
    Add(archive, "c.ctl", "", kControl);
    Add(archive, "text", "", kOther);
    // The type selects the palette: a control is found among the controls and not among the
    // others, and a file of another type is on neither.
    EXPECT_EQ(1, isShown("c.ctl", kControl));
    EXPECT_EQ(0, isShown("c.ctl", kVi));
    EXPECT_EQ(0, isShown("text", kVi));

    // The new name is longer than the old one, so what follows it has to move; the check for the
    // neighbour "4.vi" shows that it is still found.
    EXPECT_EQ(0, RenamePALMEntry(archive, kVi, ShortText("3.vi"), ShortText("a longer name.vi")));
    EXPECT_EQ(1, isShown("a longer name.vi", kVi));
    EXPECT_EQ(1, isShown("4.vi", kVi));
    EXPECT_EQ(1, RenamePALMEntry(archive, kVi, ShortText("3.vi"), ShortText("x")));

    for (const char* name : {"25.vi", "26.vi", "7.vi"}) EXPECT_EQ(0, ArchiveRemoveFile(archive, ShortText(name)));
    // Of 26 slots the two last disappear with their files, which leaves 24. The slot of "7.vi"
    // stays as a gap and the width does not shrink; the next file fills the gap, so the count
    // remains 24.
    EXPECT_EQ("6,24", grid());
    Add(archive, "again.vi", "", kVi);
    EXPECT_EQ("6,24", grid()) << "in the free place";
    CloseArchive(archive, 0);
}

TEST_F(ArchivesTest, FilesGoInAndOut) {
    PathRef source = P(m_folder / "own.vi"), inside = P(m_folder / "a.vpk/in.vi"), outside = P(m_folder / "out.vi");
    EXPECT_EQ(0, RCreateFile(&source, 0, kArchiveCreator, kVi, 0600));
    uint32_t file = 0;
    EXPECT_EQ(0, ROpenFile(&source, 0, &file, nullptr, nullptr));
    EXPECT_EQ(0, RAdd(HandleOf("icon"), file, FourCC("ICON"), 0, nullptr));
    // These bytes, high byte first, are the version 0x22308000 that the archive's directory
    // reports for the file below.
    EXPECT_EQ(0, RAdd(HandleOf("\x22\x30\x80\0"s), file, FourCC("QXSR"), 0, nullptr));
    EXPECT_EQ(0, RCloseFile(file));

    EXPECT_EQ(0, SaveFileIntoArchive(&inside, &source, 0, nullptr));
    EXPECT_EQ(10, SaveFileIntoArchive(&inside, &source, 0, nullptr));
    EXPECT_EQ(1, PathIsArchivedFile(&inside));
    EXPECT_EQ(0, PathIsArchivedFile(&outside));
    int32_t id = 0;
    // Yields the archive itself and the id of the entry, under which its resources are found;
    // hence it is ended with CloseArchive. OpenArchivedFileAsResFile below yields an ordinary
    // resource file, which RCloseFile ends.
    EXPECT_EQ(0, OpenCtlOrVIPathAsRscFile(&inside, 1, &file, &id, nullptr));
    UHandle icon;
    EXPECT_EQ(0, RGet(file, FourCC("ICON"), id, &icon));
    EXPECT_EQ("icon", BytesOf(icon));
    uint32_t version = 0;
    EXPECT_EQ(0, GetADEntryInfo(file, ShortText("in.vi"), nullptr, nullptr, &version));
    EXPECT_EQ(0x22308000u, version);
    EXPECT_EQ(0, CloseArchive(file, 0));
    PathRef nowhere;
    EXPECT_EQ(0, OpenArchivedFileAsResFile(&inside, &nowhere, &file, nullptr));
    EXPECT_EQ(0, RCloseFile(file));

    // The target is an existing file, so the move is refused and the entry stays for the next
    // call, which succeeds.
    EXPECT_EQ(1, MoveOutOfArchive(&inside, &m_path, kMoveOutOfArchive, nullptr, nullptr));
    EXPECT_EQ(0, MoveOutOfArchive(&inside, &outside, kMoveOutOfArchive, nullptr, nullptr));
    // The way in and out again must give back the same bytes.
    EXPECT_TRUE(m_folder.Read("own.vi") == m_folder.Read("out.vi"));
    EXPECT_EQ(0, PathIsArchivedFile(&inside));
}

// Archives of other tools may have none.
TEST_F(ArchivesTest, FilesGoInAndOutWithoutPalettes) {
    const uint32_t archive = Open(kOpenArchiveToWrite);
    Add(archive, "a.vi", "program", kVi);
    for (const int32_t id : {-1, -2})
        for (const uint32_t type : {FourCC("PLM2"), FourCC("CPST")}) {
            // Takes away both palette resources for ids -1 and -2, four in all. A removed resource
            // no longer belongs to the file, so its handle is disposed of here.
            UHandle data = nullptr;
            ASSERT_EQ(0, RGet(archive, type, id, &data));
            EXPECT_EQ(0, RRemove(data, archive));
            DSDisposeHandle(data);
        }
    // Adding, replacing, and moving out must do their work although there is no palette to bring
    // up to date.
    Add(archive, "c.vi", "another", kVi);
    Add(archive, "b.txt", "text");
    Add(archive, "b.txt", "newer text");
    EXPECT_EQ(0, CloseArchive(archive, 0));
    EXPECT_EQ("newer text", Stored("b.txt"));
    PathRef inside = P(m_folder / "a.vpk/a.vi"), outside = P(m_folder / "out.vi");
    EXPECT_EQ(0, MoveOutOfArchive(&inside, &outside, kMoveOutOfArchive, nullptr, nullptr));
    EXPECT_EQ("program", m_folder.Read("out.vi"));
    EXPECT_EQ("c.vi b.txt ", Names());
}

// Info, list and text live in the fixture and last from one call to the next, so a test can fetch
// the info, change two fields and set it again. The list is emptied in the destructor's body,
// before its own handle is freed with the members.
class LibrarynTest : public ArchivesTest {
protected:
    ~LibrarynTest() override { Run(6, ""); }                                                       // empties the list
    MgErr Run(uint16_t operation, const std::string& path, const std::string& destination = "") {  // the error code
        // An empty path stands for "a.vpk"; others are taken relative to the folder.
        PathRef first = P(path.empty() ? m_folder / "a.vpk" : m_folder / path), second = P(m_folder / destination);
        // Both outputs start with values that no result here has. Afterwards failed must be 1 for
        // any code but 0, and 0 otherwise.
        uint8_t failed = 9;
        int32_t code = 99;
        EXPECT_EQ(0, Libraryn(operation, &first, &second, &m_info, m_list.Get(), &failed, &code, m_text.Var()));
        EXPECT_EQ(code != 0, failed);
        return code;
    }
    AutoDSHandle<ArchiveListHandle> m_list{reinterpret_cast<ArchiveListHandle>(DSNewHClr(4))};
    AutoDSHandle<LStrHandle> m_text, m_type, m_creator;
    ArchiveInfoRecord m_info = {};
};

TEST_F(LibrarynTest, TellsAndSetsWhatIsKnownOfAFile) {
    AddNow("one.vi", "contents");
    EXPECT_EQ(7, Run(kArchiveGetInfo, "a.vpk/none"));
    EXPECT_EQ(0, Run(kArchiveGetInfo, "a.vpk/one.vi"));
    EXPECT_EQ(4u, m_info.creationDate);
    EXPECT_EQ(5u, m_info.modDate);
    EXPECT_EQ("CLIB", StrOf(m_info.type));
    EXPECT_EQ("QRNX", StrOf(m_info.creator));
    EXPECT_EQ(0x22308000u, m_info.version);
    EXPECT_EQ(8u, m_info.size);
    EXPECT_EQ(0, m_info.shown);
    // The other fields still hold what was just read, so setting the info changes these two alone.
    m_info.modDate = 77;
    m_info.shown = 1;
    EXPECT_EQ(0, Run(kArchiveSetInfo, "a.vpk/one.vi"));
    AddNow("two.vi", "others");
    EXPECT_EQ(0, Run(kArchiveMove, "a.vpk/one.vi", "a.vpk/a longer name.vi"));
    EXPECT_EQ(0, Run(kArchiveCopy, "a.vpk/a longer name.vi", "a.vpk/3"));
    for (const std::string name : {"a longer name.vi", "3"}) {
        // Cleared before each question, so that the 77 and the 1 have to come from the entry and
        // not from the round before.
        m_info.modDate = m_info.shown = 0;
        EXPECT_EQ(0, Run(kArchiveGetInfo, "a.vpk/" + name));
        EXPECT_EQ(77u, m_info.modDate);
        EXPECT_EQ(1, m_info.shown);
        EXPECT_EQ("contents", Stored(name));
    }
    // The renamed entry keeps its first place, and the copy goes to the end.
    EXPECT_EQ("a longer name.vi two.vi 3 ", Names());
    EXPECT_EQ(0, Run(kArchiveCopy, "a.vpk/3", "folder/out"));
    EXPECT_EQ("contents", m_folder.Read("folder/out"));
    // m_info does not free its strings, so they are handed to members that do.
    m_type.Reset(m_info.type);
    m_creator.Reset(m_info.creator);
}

TEST_F(LibrarynTest, ManagesAnArchive) {
    AddNow("one.vi", "1");
    PathRef other = P(m_folder / "b.vpk");
    EXPECT_EQ(0, CreateArchive(&other, false));
    EXPECT_EQ(0, Run(kArchiveCopy, "a.vpk/one.vi", "a.vpk/two"));
    // Between two archives a move is a copy followed by a removal: "moved" is in the second and
    // "one.vi" gone from the first.
    EXPECT_EQ(0, Run(kArchiveMove, "a.vpk/one.vi", "b.vpk/moved"));
    EXPECT_EQ("two ", Names());
    EXPECT_EQ(0, FileInArchive(&other, ShortText("moved"), nullptr));
    EXPECT_EQ(10, Run(kArchiveCopy, "a.vpk/two", "b.vpk/moved"));
    EXPECT_EQ(7, Run(kArchiveCopy, "a.vpk/none", "b.vpk/new"));

    EXPECT_EQ(0, Run(kArchiveList, ""));
    ASSERT_EQ(1, (*m_list)->cnt);
    // Refers to memory inside the list's handle and holds only until another call changes the
    // list, so the item is checked before the next Run.
    const ArchiveListItem& item = (*m_list)->items[0];
    EXPECT_EQ("two", StrOf(item.name));
    EXPECT_EQ("CLIB", StrOf(item.type));
    EXPECT_EQ("QRNX", StrOf(item.creator));
    EXPECT_EQ(4u, item.dates[0]);
    EXPECT_EQ(5u, item.dates[1]);
    EXPECT_EQ(0, Run(kArchiveRemove, "a.vpk/two"));
    EXPECT_EQ(15, Run(kArchiveRemove, "a.vpk/two"));
    EXPECT_EQ("", Names());
    EXPECT_EQ(7, Run(kArchiveList, "none"));
    EXPECT_EQ(1, Run(6, ""));
}

TEST_F(ArchivesTest, FuzzedDirectoriesDoNoHarm) {
    // The directory of a real archive is the starting point, since random bytes alone would rarely
    // get past the first checks.
    AddNow("one.vi", "first");
    AddNow("two.ctl", "second");
    std::string sound;
    {
        OpenResFile file(m_folder.Read("a.vpk"), OpenResFile::kReadOnly);
        sound = file.Get("ADir", 0);
    }
    ASSERT_LT(40u, sound.size());
    uint32_t opened = 0;
    const uint32_t all = Fuzz(150, [&](FuzzRandom& random) {
        uint32_t file = 0, archive = 0;
        EXPECT_EQ(0, RCreateFile(&m_path, 1, kArchiveCreator, kArchiveType, 0600));
        EXPECT_EQ(0, ROpenFile(&m_path, 0, &file, nullptr, nullptr));
        EXPECT_EQ(0, RAdd(HandleOf(Damaged(sound, random)), file, FourCC("ADir"), 0, nullptr));
        for (int32_t id = 0; id < 3; id++) EXPECT_EQ(0, RAdd(HandleOf("data"), file, kVi, id, nullptr));
        EXPECT_EQ(0, RCloseFile(file));
        // Being refused is a proper outcome. What does open is read and listed, so that damage
        // which passed the checks has to be survived there.
        if (OpenArchive(&m_path, &archive, random() % 2 ? kOpenArchiveToRead : kOpenArchiveToWrite)) return;
        opened++;
        for (const char* name : {"one.vi", "two.ctl", "none"}) Get(archive, name);
        Names(kAsStored);
        Names(kAsStored, "*.vi");
        CloseArchive(archive, 0);
    });
    // More than a tenth must open, or the rounds would test little but refusal.
    EXPECT_LT(all / 10, opened);
}

}  // namespace
