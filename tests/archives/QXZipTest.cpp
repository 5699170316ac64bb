/*
 * Checks reading, listing and changing of zips on disk, of archives inside them and of zips kept
 * scrambled in resource files. The fixture builds its input with minizip in a temporary folder of
 * its own, then goes through the functions under test. Its helpers turn contents, listings and
 * error codes into plain texts, so one comparison covers both success and failure. Both services
 * have to be acquired before an archive or resource file is touched. The later tests feed in
 * damaged bytes and let several threads change one zip.
 */
#include "archives/QXZip.h"

#include <minizip/zip.h>

#include <algorithm>
#include <thread>

#include "FuzzTexts.h"
#include "TempFolder.h"
#include "archives/ArchiveEditing.h"
#include "archives/ArchiveReading.h"
#include "archives/DefaultPaths.h"
#include "archives/OpenArchives.h"
#include "archives/PathUtils.h"
#include "archives/QXFileContainer.h"
#include "context/BoundFile.h"
#include "mgcore/FileManager.h"
#include "mgcore/PathTexts.h"
#include "mgcore/QXExcept.h"
#include "mgcore/ResFiles.h"
#include "mgcore/ResourceManager.h"
#include "mgcore/ServiceRegistry.h"

namespace {

struct Item {
    std::string name, bytes;
    // Null means that the entry has no comment. Entries that have one can be listed before the
    // others.
    const char* comment = nullptr;
};

class QXZipTest : public testing::Test {
protected:
    QXZipTest() {
        GetResourceManagerService()->Acquire();
        GetArchiveService()->Acquire();
    }
    // The services are released in the reverse order of their acquisition. The archive service
    // must report 0 here, so a test that leaves it in a bad state fails even if its own checks
    // passed.
    ~QXZipTest() override {
        EXPECT_EQ(0, GetArchiveService()->Release());
        GetResourceManagerService()->Release();
    }
    void MakeZip(const std::string& name, const std::vector<Item>& items) {
        void* zip = nullptr;
        ASSERT_EQ(0, ZipOpen(&zip, In(name), kZipCreate));
        for (const Item& item : items) {
            zip_fileinfo info = {};
            // An arbitrary date that is not zero, since minizip would otherwise work one out from
            // the separate time fields. ReadsEntries expects this 77 again as the modification
            // date.
            info.dosDate = 77;
            // 0x10 is the folder attribute of DOS, which zips keep in the low byte of the external
            // attributes.
            if (item.name.ends_with('/')) info.external_fa = 0x10;
            ASSERT_EQ(0, zipOpenNewFileInZip(zip, item.name.c_str(), &info, nullptr, 0, nullptr, 0, item.comment,
                                             Z_DEFLATED, 6));
            ASSERT_EQ(0, zipWriteInFileInZip(zip, item.bytes.data(), static_cast<unsigned>(item.bytes.size())));
            ASSERT_EQ(0, zipCloseFileInZip(zip));
        }
        ASSERT_EQ(0, ZipCloseWriter(zip));
    }
    // The archive stays in the test's folder as made.vpk, and some tests go on to use it there. A
    // second call in the same test makes it anew under the same name.
    std::string ArchiveBytes(const std::string& name, const std::string& bytes) {  // a VI archive with one file
        PathRef path = In("made.vpk");
        EXPECT_EQ(0, CreateArchive(&path, false));
        uint32_t archive = 0;
        int32_t id = 0;
        EXPECT_EQ(0, OpenArchive(&path, &archive, kOpenArchiveToWrite));
        EXPECT_EQ(0,
                  ArchiveAddMemoryFile(archive, HandleOf(bytes), 5, 4, ShortText(name), FourCC("CLIB"), 0, &id, 0, 0));
        // Closing comes before reading, so that the bytes are those of a finished archive.
        EXPECT_EQ(0, CloseArchive(archive, 0));
        return m_folder.Read("made.vpk");
    }
    PathRef In(const std::string& name) const { return P(m_folder / name); }
    // Gives the bytes of an entry, "zip error N" if the zip does not open, or "error N" if the
    // entry cannot be extracted. With a destination the bytes go to that file and the result is
    // empty, just as for an empty entry.
    std::string Raw(const std::string& zipName, const std::string& inner, const PathRef& to = PathRef()) {
        void* zip = nullptr;
        if (const MgErr err = ZipOpen(&zip, In(zipName), kZipRead)) return "zip error " + std::to_string(err);
        ZipExtracted out;
        const MgErr err = ZipExtractFile(zip, P(inner), to, &out, true);
        EXPECT_EQ(0, ZipCloseReader(zip));
        // Takes over the handle before the result is chosen, so it is freed after a failure too.
        const AutoDSHandle<> bytes(out.bytes);
        return err ? "error " + std::to_string(err) : out.bytes ? BytesOf(out.bytes) : "";
    }
    std::string List(const std::string& path) {
        const AutoDSHandle<> names(DSNewHandle(0)), records(DSNewHandle(0));
        if (const MgErr err = ZipListDir(In(path), names.Get(), records.Get())) return "error " + std::to_string(err);
        return Listed(names.Get(), records.Get(), 8);
    }
    // The names are a count of four bytes followed by texts that each begin with a length byte;
    // the records have a fixed size, and their first byte is shown as a number. For "sub:128
    // b.txt:1 " the names take 4 + 4 + 6 = 14 bytes and two records of 8 take 16. Call it after a
    // successful listing, as it reads the count without checking that there is one.
    static std::string Listed(UHandle names, UHandle records, size_t recordSize) {
        std::string all;
        const int32_t count = *reinterpret_cast<int32_t*>(*names);
        EXPECT_EQ(static_cast<int64_t>(recordSize) * count, DSGetHandleSize(records));
        const uint8_t* name = *names + 4;
        for (int32_t i = 0; i < count; i++, name += 1 + *name)
            all += StrOf(name) + ":" + std::to_string((*records)[recordSize * static_cast<size_t>(i)]) + " ";
        // The walk must end exactly at the end of the handle: neither missing nor surplus bytes go
        // unnoticed.
        EXPECT_EQ(DSGetHandleSize(names), name - *names);
        return all;
    }

    const TempFolder m_folder;
};

TEST_F(QXZipTest, TellsWhichPathsLeadIntoZips) {
    MakeZip("One.zip", {{"b/Two.zip", "x"}});
    m_folder.Write("BIG.ZIP", "x");
    std::filesystem::create_directory(m_folder / "folder.zip");
    // A name that ends in .zip is not enough: a folder or a missing file of that name does not
    // count. The path must also lead into the zip, so One.zip by itself gives 0.
    const struct {
        const char* path;
        int32_t isInZip;
    } cases[] = {{"One.zip", 0},   {"One.zip/x.vi", 1},    {"One.zip/b/Two.zip/c.vi", 1},
                 {"BIG.ZIP/x", 0}, {"folder.zip/x.vi", 0}, {"none.zip/x.vi", 0}};
    for (const auto& c : cases) EXPECT_EQ(c.isInZip, ZipPathInZip(AutoPath(In(c.path)))) << c.path;
    EXPECT_EQ(0, ZipPathInZip(nullptr));

    PathRef zip(PathRef::kAbsolute), inner(PathRef::kRelative);
    // The division is made at the first zip. A second one within it stays part of the inner path.
    EXPECT_EQ(0, ZipDividePath(P("/a/One.zip/b/Two.zip/c.vi"), &zip, &inner));
    EXPECT_EQ("/a/One.zip", TextOf(zip));
    EXPECT_EQ("b/Two.zip/c.vi", TextOf(inner));
}

TEST_F(QXZipTest, ReadsEntries) {
    // Three MiB of one letter pack into very little, so the unpacked size is far from the packed
    // one.
    const std::string large(3 << 20, 'x');
    MakeZip("p.zip", {{"sub/", ""}, {"sub/a.vi", "one"}, {"large", large}, {"empty", ""}});
    EXPECT_EQ("one", Raw("p.zip", "sub/a.vi"));
    EXPECT_EQ(large, Raw("p.zip", "large"));
    EXPECT_EQ("", Raw("p.zip", "empty"));
    // Case matters in a zip on disk. In a zip within a resource file it does not, as
    // ReadsZipsInResourceFiles shows.
    EXPECT_EQ("error 7", Raw("p.zip", "SUB/A.VI"));
    EXPECT_EQ("", Raw("p.zip", "large", In("out")));
    EXPECT_EQ(large, m_folder.Read("out"));

    EXPECT_EQ(0, FileInZip(In("p.zip/sub/a.vi")));
    EXPECT_EQ(7, FileInZip(In("p.zip/b.vi")));
    EXPECT_EQ(7, FileInZip(In("none.zip/b.vi")));
    std::filesystem::create_directory(m_folder / "folder.zip");
    // The first name ending in .zip is a real folder here, so the search has to go on to the
    // second.
    MakeZip("folder.zip/p.zip", {{"a.vi", ""}});
    EXPECT_EQ(0, FileInZip(In("folder.zip/p.zip/a.vi")));
    ArchivedFileInfo info = {};
    // Starts as 1, so that the 0 expected below proves it was written.
    int32_t isReadOnly = 1;
    // The entry is stored as "sub/" but is found without the slash.
    EXPECT_EQ(0, ZipFGetInfo(In("p.zip/sub"), &info, &isReadOnly));
    EXPECT_EQ(kFolderType, info.type);
    EXPECT_EQ(77u, info.modDate);
    EXPECT_EQ(0, isReadOnly);
    EXPECT_EQ(7, ZipFGetInfo(In("p.zip/sub/none"), &info, nullptr));
    EXPECT_EQ(7, ZipFGetInfo(In("elsewhere"), &info, nullptr));
}

TEST_F(QXZipTest, ListsWhatLiesDirectlyInAFolder) {
    // The last three names would lead out of the folder or are absolute, and the listing leaves
    // them out.
    MakeZip("p.zip", {{"sub/", ""}, {"sub/a.vi", ""}, {"b.txt", ""}, {"../evil", ""}, {"..", ""}, {"/abs", ""}});
    MakeZip("deep.zip", {{"sub/a.vi", ""}});
    EXPECT_EQ("sub:128 b.txt:1 ", List("p.zip"));
    EXPECT_EQ("a.vi:1 ", List("p.zip/sub"));
    // "su" begins the stored name "sub/" but is not a whole part of it, so it is no folder.
    EXPECT_EQ("error 7", List("p.zip/su"));
    // A folder without an entry of its own is not listed, even though a file lies in it. The
    // listing is then empty, which is not an error.
    EXPECT_EQ("", List("deep.zip"));
}

TEST_F(QXZipTest, OpensArchivesInZips) {
    MakeZip("p.zip", {{"sub/L.vpk", ArchiveBytes("x.vi", "inside")}, {"bad.vpk", "no archive"}});
    EXPECT_EQ("inside", Raw("p.zip", "sub/L.vpk/x.vi"));
    EXPECT_EQ("error 7", Raw("p.zip", "sub/L.vpk/y.vi"));
    // A file that is no archive gives the same error as a name that is missing from a good one.
    EXPECT_EQ("error 7", Raw("p.zip", "bad.vpk/y.vi"));
    ArchivedFileInfo info = {};
    EXPECT_EQ(0, ZipFGetInfo(In("p.zip/sub/L.vpk/x.vi"), &info, nullptr));
    EXPECT_EQ(FourCC("CLIB"), info.type);
    EXPECT_EQ(1, PathIsArchivedFile(AutoPath(In("p.zip/sub/L.vpk/x.vi"))));
    int32_t isReadOnly = 1;
    EXPECT_EQ(0, GetArchivedPathInfo(AutoPath(In("made.vpk/x.vi")), &info, &isReadOnly));
    EXPECT_EQ(0, isReadOnly);
    EXPECT_EQ(0, PathIsArchivedFile(AutoPath(In("p.zip/sub/L.vpk/y.vi"))));
    uint32_t archive = 0;
    EXPECT_NE(0, OpenArchive(AutoPath(In("p.zip/sub/L.vpk")), &archive, kOpenArchiveToWrite));  // it could not go back
}

// Neither crashes nor hands out bytes that are not those of the entry.
TEST_F(QXZipTest, RefusesDamagedZips) {
    std::string text;
    for (int i = 0; i < 200; i++) text += std::to_string(i * i);
    MakeZip("p.zip", {{"a", text}});
    const std::string good = m_folder.Read("p.zip");
    // Each position gives two bad zips: one with that byte inverted and one cut off just before
    // it. The whole text may still come out, for instance when the byte belongs to a date, but a
    // part or a changed text may not.
    for (size_t i = 0; i < good.size(); i++) {
        std::string changed = good;
        changed[i] = static_cast<char>(~changed[i]);
        for (const std::string& bad : {changed, good.substr(0, i)}) {
            m_folder.Write("bad.zip", bad);
            const std::string got = Raw("bad.zip", "a");
            EXPECT_TRUE(got == text || got.starts_with("error ") || got.starts_with("zip error ")) << i;
            List("bad.zip");
        }
    }
    MakeZip("p.zip", {{"a", "ab"}});
    std::string other = m_folder.Read("p.zip");
    // The method stands twice, at byte 8 of the local header, which begins the file, and at byte
    // 10 of the directory entry. Both are changed so that they agree, and the method itself is
    // what gets refused.
    other[8] = other[other.find("PK\1\2") + 10] = 12;  // packed by bzip2
    m_folder.Write("bad.zip", other);
    EXPECT_EQ("error 6", Raw("bad.zip", "a"));
}

TEST_F(QXZipTest, ReadsZipsInResourceFiles) {
    MakeZip("p.zip", {{"Sub/A.vi", "one"}, {"b", "two", "exported"}});
    uint32_t file = 0;
    ASSERT_EQ(0, RCreateFile(AutoPath(In("f.rsc")), 1, FourCC("QRNX"), FourCC("test"), 0666));
    ASSERT_EQ(0, ROpenFile(AutoPath(In("f.rsc")), 0, &file, nullptr, nullptr));
    // No zip has been added yet, which gives a different error from a zip that lacks the file.
    EXPECT_EQ(15, ZipEmbeddedFileExists(file, P("b")));
    std::string bytes = m_folder.Read("p.zip");
    ZipScramble(reinterpret_cast<uint8_t*>(bytes.data()), bytes.size());
    EXPECT_EQ(std::string::npos, bytes.find("Sub"));
    ASSERT_EQ(0, RAdd(HandleOf(bytes), file, kEmbeddedZipType, 0, nullptr));
    ASSERT_EQ(0, RCloseFile(file));

    // Closed and opened again, so that the zip comes from the stored file.
    ASSERT_EQ(0, ROpenFile(AutoPath(In("f.rsc")), 1, &file, nullptr, nullptr));
    for (int time = 0; time < 2; time++) {  // the second one finds it loaded
        EXPECT_EQ(0, ZipEmbeddedFileExists(file, P("sub/a.VI")));
        EXPECT_EQ(7, ZipEmbeddedFileExists(file, P("a")));
        ZipExtracted out;
        EXPECT_EQ(0, ZipExtractEmbeddedFile(file, P("sub/a.vi"), PathRef(), &out, true));
        const AutoDSHandle<> got(out.bytes);
        EXPECT_EQ("one", BytesOf(out.bytes));
    }
    ArchivedFileInfo info = {};  // by their paths only while an application is bound to it
    EXPECT_EQ(7, ZipFGetInfo(In("f.rsc/Sub/A.vi"), &info, nullptr));
    // The bound file uses the same open file number, so the binding is undone before that file is
    // closed.
    SetBoundFile(1, std::make_shared<RsrcFileBoundFile>(file, 0, In("f.rsc")));
    EXPECT_EQ(0, ZipFGetInfo(In("f.rsc/Sub/A.vi"), &info, nullptr));
    EXPECT_EQ(7, ZipFGetInfo(In("f.rsc/Sub/B.vi"), &info, nullptr));
    // "Sub" has no entry of its own; it is known through the file that lies in it.
    EXPECT_EQ(IBoundFile::kWithItems, GetBoundFileKind(1, In("f.rsc/Sub")));
    SetBoundFile(1, nullptr);
    const AutoDSHandle<> names(DSNewHandle(0)), records(DSNewHandle(0));
    EXPECT_EQ(0, ZipListEmbeddedDir(file, names.Get(), records.Get(), kZipCommentedFirst));
    // The entry with a comment comes first although it was added second. Names are given with
    // their folders here, and a record takes 12 bytes instead of the 8 of a zip on disk.
    EXPECT_EQ("b:16 Sub/A.vi:0 ", Listed(names.Get(), records.Get(), 12));
    EXPECT_EQ(1, ZipEmbeddedFileExists(0, P("b")));
    EXPECT_EQ(0, RCloseFile(file));
}

// Which may lie on a larger disk.
TEST_F(QXZipTest, ChangesAreMadeInTheTemporaryFolderOfTheUser) {
    MakeZip("p.zip", {{"a", "one"}});
    const char* const known = getenv("TMP");
    // The text is copied because setenv may invalidate what getenv returned. Afterwards the old
    // pointer serves just to tell whether the variable was set.
    const std::string before = known ? known : "", chosen = m_folder / "chosen";
    std::filesystem::create_directory(chosen);
    setenv("TMP", chosen.c_str(), 1);
    // The variable must be set before this call, which takes the folder from it.
    EXPECT_EQ(0, InitDefaultPaths());
    EXPECT_EQ(0, ZipCreateDir(In("p.zip/new")));
    m_folder.Write("L.vpk", ArchiveBytes("x.vi", "inside"));
    uint32_t archive = 0;
    PathRef path = In("L.vpk");
    EXPECT_EQ(0, OpenArchive(&path, &archive, kOpenArchiveToWrite));
    // While the archive is open for writing, something of it lies in the chosen folder.
    EXPECT_FALSE(std::filesystem::is_empty(chosen));
    EXPECT_EQ(0, CloseArchive(archive, 1));
    // This removes a folder only if it is empty, so it also checks that nothing was left behind.
    // The next change must then fail for want of a place to work in.
    std::filesystem::remove(chosen);  // it is empty again
    EXPECT_NE(0, ZipCreateDir(In("p.zip/newer")));
    ForgetDefaultPaths();
    known ? setenv("TMP", before.c_str(), 1) : unsetenv("TMP");
}

TEST_F(QXZipTest, MakesFolders) {
    MakeZip("p.zip", {{"a", "one"}, {"L.vpk", ArchiveBytes("x.vi", "inside")}, {"sub/b", "two"}});
    EXPECT_EQ(0, ZipCreateDir(In("p.zip/new")));
    EXPECT_EQ(0, ZipCreateDir(In("p.zip/new/deeper")));
    // Making a folder that exists succeeds without touching a byte. The failures below must leave
    // the zip just as it was.
    const std::string before = m_folder.Read("p.zip");
    EXPECT_EQ(0, ZipCreateDir(In("p.zip/new")));  // it is there
    EXPECT_EQ(before, m_folder.Read("p.zip"));
    EXPECT_NE(0, ZipCreateDir(In("p.zip/a/new")));
    EXPECT_NE(0, ZipCreateDir(In("p.zip/none.vpk/new")));
    EXPECT_EQ(before, m_folder.Read("p.zip"));

    // The folder is made in the archive within the zip, so the archive's entry has to be replaced.
    // The checks that follow make sure that its old content and the neighbouring entries survive.
    EXPECT_EQ(0, ZipCreateDir(In("p.zip/L.vpk/folder")));
    ArchivedFileInfo info = {};
    EXPECT_EQ(0, ZipFGetInfo(In("p.zip/L.vpk/folder"), &info, nullptr));
    EXPECT_EQ(kFolderType, info.type);
    EXPECT_EQ("inside", Raw("p.zip", "L.vpk/x.vi"));
    EXPECT_EQ("one", Raw("p.zip", "a"));
    EXPECT_EQ("two", Raw("p.zip", "sub/b"));
    EXPECT_EQ("a:1 L.vpk:1 new:128 ", List("p.zip"));
    EXPECT_EQ("deeper:128 ", List("p.zip/new"));

    // Other tools take names without this mark for those of an old code page. It stands behind the name's signature.
    EXPECT_EQ(0, ZipCreateDir(In("p.zip/Größe")));
    const std::string zip = m_folder.Read("p.zip");
    // The last occurrence of the name is the one in the directory at the end of the zip, and the
    // search then goes back to the start of its entry. The flags are bytes 8 and 9, low byte
    // first, so an 8 in byte 9 is 0x800, the mark for UTF-8.
    const size_t entry = zip.rfind("PK\1\2", zip.rfind("Größe/"));
    ASSERT_NE(zip.npos, entry);
    EXPECT_EQ(8, zip[entry + 9]);

    MakeZip("empty.zip", {});
    EXPECT_EQ("", List("empty.zip"));
    EXPECT_EQ(0, ZipCreateDir(In("empty.zip/new")));
    EXPECT_EQ("new:128 ", List("empty.zip"));
    // An empty zip is nothing but its end record of 22 bytes, and this text has 22 letters. Going
    // by the length would take it for an empty zip and overwrite it.
    const std::string text = "my only copy, no other";  // as long as an empty zip
    m_folder.Write("text.zip", text);
    EXPECT_EQ(7, ZipCreateDir(In("text.zip/new")));
    EXPECT_EQ("error 7", List("text.zip"));
    EXPECT_EQ(text, m_folder.Read("text.zip"));
    // A missing zip is not created, and the error differs from that for a file that is no zip.
    EXPECT_EQ(1, ZipCreateDir(In("none.zip/new")));
    // Opening a pipe to read normally blocks until someone writes, so the test would hang here if
    // the kind of file were not considered.
    ASSERT_EQ(0, mkfifo((m_folder / "pipe.zip").c_str(), 0600));  // nobody waits for its writer
    EXPECT_EQ(7, ZipCreateDir(In("pipe.zip/new")));
    EXPECT_EQ("error 7", List("pipe.zip"));
}

using QXZipThreadTest = QXZipTest;
// Three threads add eight folders each to the same zip. If two of them started from the same old
// state, the later one would drop the other's folder.
TEST_F(QXZipThreadTest, KeepsTheFoldersThatOthersMakeAtOnce) {
    MakeZip("p.zip", {{"a", "one"}});
    std::vector<std::thread> threads;
    for (const std::string name : {"b", "c", "d"})
        threads.emplace_back([this, name] {
            for (int i = 0; i < 8; i++) EXPECT_EQ(0, ZipCreateDir(In("p.zip/" + name + std::to_string(i)))) << name;
        });
    for (std::thread& thread : threads) thread.join();
    const std::string all = List("p.zip");
    // The listing puts one space behind each name, and no name here contains one, so the spaces
    // count the entries: 1 + 3 * 8 = 25.
    EXPECT_EQ(1 + 3 * 8, std::ranges::count(all, ' ')) << all;
}

TEST_F(QXZipTest, FindsFilesInAnyContainer) {
    MakeZip("p.zip", {{"sub/", ""}, {"L.vpk", ArchiveBytes("x.vi", "inside")}});
    // The kind goes in as the container that is asked for, 0 for any, and comes out as the one
    // that was found; if nothing is found it stays as it was. Existence is 1 for a file and 2 for
    // a folder. The kind of a path goes by where it leads, so p.zip/none is still in a zip
    // although there is no such entry.
    const struct {
        const char* path;
        uint32_t asked;
        int32_t exists;
        uint32_t kind;
        MgErr inContainer;
        uint32_t kindOfPath;
    } cases[] = {
        {"p.zip", kInArchive, 1, kInArchive, 7, kNoContainer},  // the disk comes first
        {"p.zip/sub", 0, 2, kInZip, 7, kInZip},
        {"p.zip/L.vpk", 0, 1, kInZip, 0, kInZip},
        {"p.zip/L.vpk/x.vi", 0, 1, kInZip, 7, kInZip},
        {"p.zip/none", 0, 0, 0, 7, kInZip},
        {"made.vpk/x.vi", 0, 1, kInArchive, 0, kInArchive},
        {"made.vpk/x.vi", kInZip, 0, kInZip, 0, kInArchive},
        {"made.vpk/y.vi", 0, 0, 0, 7, kInArchive},
        {"none", 0, 0, 0, 1, kNoContainer},
    };
    for (const auto& c : cases) {
        const AutoPath path(In(c.path));
        uint32_t kind = c.asked, type = 1;
        EXPECT_EQ(c.exists, FExistsUseContainer(path, &kind, 0)) << c.path;
        EXPECT_EQ(c.kind, kind) << c.path;
        EXPECT_EQ(c.inContainer, FileInContainer(path, &type, 0)) << c.path;
        EXPECT_EQ(c.kindOfPath, ContainerKindOfPath(In(c.path))) << c.path;
    }
    EXPECT_EQ("L.vpk/x.vi", TextOf(RelativePathInContainer(In("p.zip"), In("p.zip/L.vpk/x.vi"))));
    // A path outside the container has no relative form, and the result is then no path at all.
    EXPECT_FALSE(RelativePathInContainer(In("p.zip"), In("q.zip/x")).IsAPath());

    const AutoDSHandle<> names(DSNewHandle(0)), records(DSNewHandle(0));
    for (const char* archive : {"p.zip/L.vpk", "made.vpk"}) {
        EXPECT_EQ(0, ListContainerDirectory(In(archive), names.Get(), records.Get(), 0, kOpenArchiveToRead, 0));
        EXPECT_EQ("x.vi:3 ", Listed(names.Get(), records.Get(), 8)) << archive;
    }
    // An open archive as a file that holds others.
    const OpenedArchive archive(AutoPath(In("made.vpk")), kOpenArchiveToRead);
    uint32_t kind = 0, type = 0;
    ArchivedFileInfo info = {};
    EXPECT_EQ(0, GetContainerFileItemInfo(archive.RefNum(), P("x.vi"), &kind, &info));
    EXPECT_EQ(kInArchive, kind);
    EXPECT_EQ(0, ItemExistsInContainerFile(archive.RefNum(), In("made.vpk"), In("made.vpk/x.vi"), &kind, &type));
    EXPECT_EQ(FourCC("CLIB"), type);
    ZipExtracted out;
    EXPECT_EQ(0, OpenContainerFileItem(archive.RefNum(), P("x.vi"), &out, 0, true));
    const AutoDSHandle<> bytes(out.bytes);
    EXPECT_EQ("inside", BytesOf(out.bytes));
    EXPECT_EQ(0, ListContainerFileContents(archive.RefNum(), names.Get(), records.Get(), 0, 0));
    EXPECT_EQ("x.vi:3 ", Listed(names.Get(), records.Get(), 12));
}

TEST_F(QXZipTest, ConvertsPathsAndText) {
    for (const int32_t kind : {kDisplayText, kFileSystemText}) {
        AutoPath path;
        StringToPath("/a/b c", path.Var(), kind);
        EXPECT_EQ("/a/b c", PathToString(path, kind));
        EXPECT_EQ(L"/a/b c", PathToWideString(path, kind));
    }
    // A null path gives an empty text even with a kind that is neither of the two above. A null
    // destination, in contrast, throws.
    EXPECT_EQ("", PathToString(nullptr, 7));
    EXPECT_THROW(StringToPath("/a", nullptr, kDisplayText), QXExcept);
}

// Damaged where it says what lies where, and in the archive within it.
TEST_F(QXZipTest, FuzzedZipsDoNoHarm) {
    const std::string archive = ArchiveBytes("x.vi", "inside");
    MakeZip("p.zip", {{"sub/", ""}, {"sub/L.vpk", archive}, {"a", std::string(3000, 'a')}, {"b", "", "noted"}});
    const std::string sound = m_folder.Read("p.zip");
    // Everything from here on is the directory of the zip, behind the packed entries.
    const size_t directory = sound.find("PK\1\2");
    uint32_t listed = 0;
    const uint32_t all = Fuzz(60, [&](FuzzRandom& random) {
        std::string bytes = sound;
        // Three rounds in four damage the directory. In the others the archive is damaged before
        // it is packed, so the zip and its checksum are sound and the damage gets through to the
        // code that reads the archive.
        if (random() % 4)
            bytes = bytes.substr(0, directory) + Damaged(bytes.substr(directory), random);
        else
            MakeZip("made.zip", {{"sub/L.vpk", Damaged(archive, random)}}), bytes = m_folder.Read("made.zip");
        m_folder.Write("bad.zip", bytes);
        listed += !List("bad.zip").starts_with("error");
        for (const char* inner : {"a", "b", "sub/L.vpk", "sub/L.vpk/x.vi"}) {
            // What these calls return does not matter; they merely have to come back without harm.
            Raw("bad.zip", inner);
            ArchivedFileInfo info = {};
            ZipFGetInfo(In(std::string("bad.zip/") + inner), &info, nullptr);
        }
        if (random() % 8 == 0) ZipCreateDir(In("bad.zip/new"));
        uint32_t file = 0;
        // Made again in each round, so that it does not hold the zip of the round before.
        ASSERT_EQ(0, RCreateFile(AutoPath(In("f.rsc")), 1, FourCC("QRNX"), FourCC("test"), 0666));
        ASSERT_EQ(0, ROpenFile(AutoPath(In("f.rsc")), 0, &file, nullptr, nullptr));
        ZipScramble(reinterpret_cast<uint8_t*>(bytes.data()), bytes.size());
        EXPECT_EQ(0, RAdd(HandleOf(bytes), file, kEmbeddedZipType, 0, nullptr));
        const AutoDSHandle<> names(DSNewHandle(0)), records(DSNewHandle(0));
        // The handles can be walked only if the listing succeeded.
        if (!ZipListEmbeddedDir(file, names.Get(), records.Get(), static_cast<int32_t>(random() % 4)))
            Listed(names.Get(), records.Get(), 12);
        std::vector<std::pair<std::string, std::string>> comments;
        ZipListEmbeddedComments(file, &comments);
        ZipExtracted out;
        ZipExtractEmbeddedFile(file, P("a"), PathRef(), &out, true);
        const AutoDSHandle<> owned(out.bytes);
        EXPECT_EQ(0, RCloseFile(file));
    });
    // More than a tenth of the rounds must list without an error. Otherwise the damage would be
    // refused at the door and the code behind it would hardly be tried.
    EXPECT_LT(all / 10, listed);
}

}  // namespace
