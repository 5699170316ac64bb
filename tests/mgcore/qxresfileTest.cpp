/*
 * Checks resource files: the exact bytes that are written, what is accepted or refused on reading,
 * and what becomes of a file when saving fails or others change it too. Many tests start from
 * kSample, or from a copy with a few bytes patched, and open it through OpenResFile. Changes stay
 * in memory until RUpdateFile or until the object is closed at the end of its block, which is why
 * several tests end a block before they look at the file again. After a refused save the bytes on
 * disk must be the old ones.
 */
#include "mgcore/qxresfile.h"

#include <sys/resource.h>
#include <unistd.h>

#include <chrono>
#include <csignal>
#include <filesystem>
#include <map>
#include <optional>
#include <random>

#include "DebugCapture.h"
#include "FilesForTests.h"
#include "ResFiles.h"
#include "TempFolder.h"
#include "qxrt/Errors.h"

using namespace std::string_literals;

namespace {

// 32 bytes: the mark with version 3 and two codes, then as big-endian words the offset and size of
// the map and the offset and size of the data. An empty file consists of the header alone, so both
// sizes are 0 and both offsets 32.
const std::string kEmptyFile = "RSRC\r\n\0\3testQRNX\0\0\0\x20\0\0\0\0\0\0\0\x20\0\0\0\0"s;

// Data -1 "abcde"; Data 7 "xy", named "Two", with the attribute 16; Last 2 "lasts", named "One".
const std::string kHeader = "RSRC\r\n\0\3testQRNX\0\0\0\x40\0\0\0\x94\0\0\0\x20\0\0\0\x20"s;
// The data take 32 bytes, each item with its length before it and zeros up to a multiple of 4. The
// map repeats the header; then it has, counted from its start, the attributes at 40, the offsets
// of the type list (52) and of the names (140) at 44 and 48, and the number of types less one at
// 52. An entry has 20 bytes: id, offset of the name or -1, attributes, offset of the data and a
// zero word. "Data 7" starts at 100, so its data offset is at 112.
const std::string kSample = kHeader +
                            "\0\0\0\5abcde\0\0\0"
                            "\0\0\0\2xy\0\0"
                            "\0\0\0\5lasts\0\0\0"s +
                            kHeader +
                            "\0\0\0\0\0\0\0\0\0\0\0\x20\0\0\0\x34\0\0\0\x8C"
                            "\0\0\0\1"
                            "Data\0\0\0\1\0\0\0\x1C"
                            "Last\0\0\0\0\0\0\0\x44"
                            "\xFF\xFF\xFF\xFF\xFF\xFF\xFF\xFF\0\0\0\0\0\0\0\0\0\0\0\0"
                            "\0\0\0\7\0\0\0\0\0\0\0\x10\0\0\0\x0C\0\0\0\0"
                            "\0\0\0\2\0\0\0\4\0\0\0\0\0\0\0\x14\0\0\0\0"
                            "\3Two\3One"s;
constexpr size_t kMap = 64;  // where its map begins

// The patch overwrites as many bytes as it has, so nothing behind it moves.
std::string Patched(std::string bytes, size_t offset, const std::string& patch) {
    return bytes.replace(offset, patch.size(), patch);
}
std::string Big32(size_t value) {
    std::string bytes;
    for (int shift = 24; shift >= 0; shift -= 8) bytes += static_cast<char>(value >> shift);
    return bytes;
}

TEST(qxresfileTest, WritesTheBytesOfItsFormat) {
    const auto fill = [](OpenResFile& res) {
        EXPECT_EQ(kErrNone, res.Add("Data", 7, "xy", "Two"));
        EXPECT_EQ(kErrNone, res.Add("Last", 2, "lasts", "One"));
        // This one is added last but comes first in kSample: the order in the file does not follow
        // the order of adding.
        EXPECT_EQ(kErrNone, res.Add("Data", -1, "abcde"));
        EXPECT_EQ(kErrNone, res.Find("Data", 7)->SetAttrs(16)) << "it stays marked as changed";
        EXPECT_EQ(kErrResCannotAdd, res.Add("Data", 7, "again"));
        EXPECT_EQ(kErrBadArg, res.Find("Data", 7)->SetAttrs(1)) << "could not be opened again";
    };
    AutoFile file = TempFile(kEmptyFile);
    {
        OpenResFile res(file.get(), OpenResFile::kReadWrite);
        ASSERT_EQ(kErrNone, res.result);
        fill(res);
    }
    // The end of the block has closed the file, which wrote the changes without a call of
    // RUpdateFile.
    EXPECT_EQ(kSample, BytesOf(file.get()));

    OpenResFile inMemory;
    fill(inMemory);
    EXPECT_EQ(kSample, inMemory.Image());

    OpenResFile res(file.get(), OpenResFile::kReadWrite);
    for (auto [type, id] : {std::pair{"Data", 7}, {"Data", -1}, {"Last", 2}}) {
        Resource* resource = nullptr;
        uint32_t code;
        std::memcpy(&code, type, 4);
        EXPECT_EQ(kErrNone, res->Get(code, id, &resource));
        EXPECT_EQ(kErrNone, res->Remove(resource));
    }
    EXPECT_EQ(kErrNone, res->RUpdateFile());
    EXPECT_EQ(kEmptyFile, BytesOf(file.get()));
}

TEST(qxresfileTest, ReadsFilesAndImages) {
    const std::string prefix = "#!program\n";
    // The last four bytes say where the resource file begins, here 10, the length of the prefix.
    const std::string embedded = prefix + kSample + Big32(prefix.size());
    std::string version2 = kSample;
    // Version 2 has zeros where version 3 has the line end, so four bytes change, and they do so
    // in both copies of the header.
    for (size_t header : {size_t{0}, kMap}) version2.replace(header + 4, 4, "\0\0\0\2"s);
    const struct {
        const char* what;
        std::string bytes;
        MgErr readOnly, readWrite;
    } cases[] = {
        {"sample", kSample, 0, 0},
        {"version 2", version2, 0, 0},
        {"within a program", embedded, 0, kErrWrongFileType},
        {"version 4", Patched(kSample, 7, "\4"), kErrTooNew, kErrTooNew},
        {"other file", std::string(100, 'x'), kErrWrongFileType, kErrWrongFileType},
        {"header cut short", kSample.substr(0, 31), kErrEOF, kErrEOF},
    };
    for (const auto& c : cases) {
        AutoFile file = TempFile(c.bytes);
        // Bit 0 of i chooses the mode and bit 1 the source: 0 and 1 open the file, 2 and 3 an
        // image in memory.
        for (int i = 0; i < 4; ++i) {
            const OpenResFile::Mode mode = i & 1 ? OpenResFile::kReadOnly : OpenResFile::kReadWrite;
            OpenResFile res = i & 2 ? OpenResFile(c.bytes, mode) : OpenResFile(file.get(), mode);
            ASSERT_EQ(i & 1 ? c.readOnly : c.readWrite, res.result) << c.what << i;
            if (res.result) continue;
            EXPECT_EQ("abcde", res.Get("Data", -1)) << c.what << i;
            EXPECT_EQ("xy", res.Get("Data", 7));
            EXPECT_EQ("lasts", res.Get("Last", 2));
            EXPECT_EQ("error 15", res.Get("Last", 3));
            Resource *named, *second, *byHandle;
            EXPECT_EQ(kErrNone, res->GetNamed(FourCC("Data"), ShortText("Two"), &named));
            // Indexes start at 1 and follow the ids, so 2 is "Data 7" after "Data -1".
            EXPECT_EQ(kErrNone, res->GetInd(FourCC("Data"), 2, &second));
            EXPECT_EQ(kErrNone, res->FindByHandle(named->GetHandle(), &byHandle));
            EXPECT_EQ(res.Find("Data", 7), named);
            EXPECT_EQ(named, second);
            EXPECT_EQ(named, byHandle);
            EXPECT_EQ("xy", BytesOf(named->GetHandle()));
        }
    }
}

TEST(qxresfileTest, TellsWhatIsWrongWithADamagedFile) {
    // Each row names the check that must notice its patch, so renumbering the checks or changing
    // their order breaks this table. Several values miss a limit by a single step: a map size of
    // 0x95 ends at 64 + 149 = 213 in a file of 212 bytes, a data size of 0x21 runs into the map,
    // and a name length of 4 at 144 needs 149 bytes of a map of 148.
    const struct {
        int32_t failed;
        bool inHeader;
        size_t offset;
        std::string patch;
    } cases[] = {
        {2, true, 16, Big32(0x80000000)},
        {3, true, 20, Big32(80)},
        {3, true, 20, Big32(0x95)},
        {4, true, 24, Big32(31)},
        {5, true, 28, Big32(0x21)},
        {5, true, 28, Big32(0xFFFFFFE0)},
        {6, true, 20, Big32(0)},
        {10, true, 28, Big32(0x1C)},
        {7, false, 8, "Test"},
        {8, false, 40, Big32(1)},
        {11, false, 44, Big32(51)},
        {11, false, 44, Big32(0x91)},
        {12, false, 48, Big32(0x8D)},
        {12, false, 48, Big32(0x98)},
        {12, false, 48, Big32(84)},
        {13, false, 52, Big32(0xFFFFFFFF)},
        {13, false, 52, Big32(0x7FFFFFFF)},
        {14, false, 48, Big32(88) + Big32(2)},
        {15, false, 52, Big32(2)},
        {16, false, 60, Big32(0xFFFFFFFF)},
        {16, false, 60, Big32(2)},
        {17, false, 64, Big32(0x1D)},
        {17, false, 64, Big32(0x08)},
        {17, false, 64, Big32(0x44)},
        {17, false, 64, Big32(0xFFFFFFFC)},
        {18, false, 76, Big32(0x1C)},
        {19, false, 88, Big32(64)},
        {20, false, 104, Big32(8)},
        {20, false, 104, Big32(0xFFFFFFFE)},
        {21, false, 140, "\0"s},
        {21, false, 144, "\4"},
        {22, false, 92, Big32(2)},
        {22, false, 92, Big32(0x20)},
        {23, false, 60, Big32(0)},
    };
    for (const auto& c : cases) {
        DebugCapture messages;
        OpenResFile res(Patched(kSample, c.offset + (c.inHeader ? 0 : kMap), c.patch), OpenResFile::kReadOnly);
        EXPECT_EQ(kErrGeneric, res.result) << c.failed << " at " << c.offset;
        const std::string number = std::to_string(c.failed);
        const std::string text = c.inHeader
                                     ? "QXResFile::ReadRsrcHeader: header validationErr=" + number
                                     : "QXResFile::Open: map validation failure " + number + " for \"memory image\"";
        EXPECT_TRUE(messages.Has(kDWarn, text)) << text << " at " << c.offset;
    }
}

TEST(qxresfileTest, DamagedDataFailAlone) {
    // The length of "Data -1" becomes 29, while only 32 - 4 = 28 bytes of data follow it. The file
    // opens all the same, and just reading this resource fails.
    const std::string bytes = Patched(kSample, 32, Big32(29));
    for (OpenResFile::Mode mode : {OpenResFile::kReadOnly, OpenResFile::kReadWrite}) {
        OpenResFile res(bytes, mode);
        EXPECT_EQ("error 4", res.Get("Data", -1));
        EXPECT_EQ("xy", res.Get("Data", 7));
    }
}

class WeakValidation {
public:
    // The flag is global, so the destructor must clear it even when an ASSERT leaves the test
    // early; otherwise later tests would run with weak checks.
    WeakValidation() { gUseWeakRsrcFileValidation = true; }
    ~WeakValidation() { gUseWeakRsrcFileValidation = false; }
};

TEST(qxresfileTest, WeakValidationAcceptsOddFilesAndRewritesThemSoundly) {
    // Strict validation refuses each of these three changes, with the numbers 8, 19 and 23 in the
    // table above.
    std::string odd = Patched(kSample, kMap + 40, Big32(1));  // attributes that nobody knows
    odd = Patched(odd, kMap + 88, Big32(64));
    odd = Patched(odd, kMap + 60, Big32(0));  // an entry that belongs to no type
    AutoFile file = TempFile(odd);
    {
        // Declared before res, the flag outlasts it, so closing the file still happens under the
        // weak rules.
        WeakValidation weak;
        OpenResFile res(file.get(), OpenResFile::kReadWrite);
        ASSERT_EQ(kErrNone, res.result);
        EXPECT_EQ("error 15", res.Get("Data", 7));
        EXPECT_EQ(kErrNone, res.Add("More", 1, "more"));
        EXPECT_EQ(kErrNone, res->RUpdateFile());

        // Some rules hold even now: the lists must lie within the map of 148 bytes, the header in
        // the map must match, and the file must be whole.
        EXPECT_EQ(kErrIO, OpenResFile(Patched(kSample, kMap + 44, Big32(0x95)), OpenResFile::kReadOnly).result);
        EXPECT_EQ(kErrGeneric, OpenResFile(Patched(kSample, kMap + 64, Big32(0x94)), OpenResFile::kReadOnly).result);
        EXPECT_EQ(kErrGeneric, OpenResFile(Patched(kSample, kMap, "X"), OpenResFile::kReadOnly).result);
        EXPECT_EQ(kErrEOF, OpenResFile(kSample.substr(0, kSample.size() - 1), OpenResFile::kReadOnly).result);

        std::string farData = Patched(kSample, kMap + 112, Big32(0x10000000));  // where "Data 7" lies
        // Both headers claim 0x20000000 bytes of data, so the far offset passes as valid and the
        // error comes only on reading.
        for (size_t header : {size_t{0}, kMap}) farData = Patched(farData, header + 28, Big32(0x20000000));
        const AutoFile farFile = TempFile(farData);
        OpenResFile read(farFile.get(), OpenResFile::kReadOnly);
        EXPECT_EQ("error 4", read.Get("Data", 7));
        EXPECT_EQ("lasts", read.Get("Last", 2));
    }
    // Normal validation applies again, so the rewritten file has to satisfy the strict checks.
    OpenResFile res(file.get(), OpenResFile::kReadOnly);
    ASSERT_EQ(kErrNone, res.result);
    EXPECT_EQ("abcde", res.Get("Data", -1));
    EXPECT_EQ("lasts", res.Get("Last", 2));
    EXPECT_EQ("more", res.Get("More", 1));
}

// Random changes, compared with what the file should hold.
TEST(qxresfileTest, KeepsWhatItWasGiven) {
    struct Stored {
        std::string data, name;
    };
    constexpr uint32_t kTypes[] = {FourCC("Here"), FourCC("Then"), FourCC("More")};
    DebugCapture messages;  // of releasing what changed
    std::mt19937 random(7);
    for (int round = 0; round < 20; ++round) {
        // The model of what the file should hold. Three types with ids from -4 to 7 give just 36
        // keys, so that the steps keep meeting resources that exist.
        std::map<std::pair<uint32_t, int32_t>, Stored> expected;
        AutoFile file = TempFile(kEmptyFile);
        std::optional<OpenResFile> res(std::in_place, file.get(), OpenResFile::kReadWrite);
        for (int step = 0; step < 300; ++step) {
            const uint32_t type = kTypes[random() % 3];
            const int32_t id = static_cast<int32_t>(random() % 12) - 4;
            const std::string data(random() % 8 ? random() % 40 : random() % 6000, static_cast<char>(random()));
            const uint32_t size = static_cast<uint32_t>(data.size());
            // Two names in three are empty; the others have up to 255 bytes, the most that a
            // length byte can tell.
            const std::string name(random() % 3 ? 0 : random() % 256, static_cast<char>('a' + random() % 26));
            const auto found = expected.find({type, id});
            // 0 saves and 1 opens the file again. Any other action adds the resource if it is
            // missing; if it exists, 2 to 4 replace it, 5 to 7 remove it, and 8 and 9 release it.
            const int action = static_cast<int>(random() % 10);
            Resource* resource = nullptr;
            if (action == 0) {
                ASSERT_EQ(kErrNone, (*res)->RUpdateFile());
            } else if (action == 1) {
                // Closing writes what is pending, so the file opened next must agree with the
                // model without an explicit save.
                res.reset();
                res.emplace(file.get(), OpenResFile::kReadWrite);
                ASSERT_EQ(kErrNone, res->result);
            } else if (found == expected.end()) {
                ASSERT_EQ(kErrNotInFile, (*res)->Get(type, id, &resource));
                ASSERT_EQ(kErrNone, (*res)->AddCopy(data.data(), size, type, id, ShortText(name)));
                expected[{type, id}] = {data, name};
            } else {
                ASSERT_EQ(kErrNone, (*res)->Get(type, id, &resource));
                ShortText storedName;
                ASSERT_EQ(kErrNone, resource->GetInfo(nullptr, nullptr, storedName));
                ASSERT_EQ(found->second.name, storedName.Str());
                ASSERT_EQ(found->second.data, BytesOf(resource));
                if (action < 5) {
                    ASSERT_EQ(kErrNone, (*res)->ReplaceFromPtr(data.data(), size, type, id));
                    found->second.data = data;
                } else if (action < 8) {
                    ASSERT_EQ(kErrNone, (*res)->Remove(resource));
                    expected.erase(found);
                } else {
                    uint32_t attributes;
                    resource->GetAttrs(&attributes);
                    // A changed resource refuses its release, as the new data exist nowhere else;
                    // an unchanged one can be read again from the file.
                    ASSERT_EQ(attributes & kResChanged ? kErrBadArg : kErrNone, resource->Release());
                }
            }
        }
    }
}

TEST(qxresfileTest, AFullDiskLeavesTheOldFile) {
    AutoFile file = TempFile(kSample);
    {
        OpenResFile res(file.get(), OpenResFile::kReadWrite);
        EXPECT_EQ(kErrNone, res->Remove(res.Find("Data", -1)));
        EXPECT_EQ(kErrNone, res.Add("More", 1, std::string(100000, 'x')));

        // Writing beyond the limit raises SIGXFSZ, which would end the process; when it is
        // ignored, the write fails with an error instead. The limit of 50000 bytes lies below the
        // 100000 of the new resource.
        std::signal(SIGXFSZ, SIG_IGN);
        rlimit old;
        getrlimit(RLIMIT_FSIZE, &old);
        const rlimit small = {50000, old.rlim_max};
        setrlimit(RLIMIT_FSIZE, &small);
        const MgErr updated = res->RUpdateFile(), closed = res->Close();
        // The limit holds for the whole process, so it is lifted before anything else writes,
        // including the next attempt when res is destroyed.
        setrlimit(RLIMIT_FSIZE, &old);
        EXPECT_EQ(kErrIO, updated);
        EXPECT_EQ(kErrIO, closed);
        EXPECT_EQ(kSample, BytesOf(file.get()));
        EXPECT_EQ("xy", res.Get("Data", 7)) << "it is still open";
    }
    OpenResFile res(file.get(), OpenResFile::kReadOnly);
    EXPECT_EQ("error 15", res.Get("Data", -1)) << "the next attempt succeeded";
    EXPECT_EQ("lasts", res.Get("Last", 2));
}

// It is written in its place, for which the disk needs room twice.
TEST(qxresfileTest, AFileOfSeveralNamesIsSavedOnceThereIsRoom) {
    namespace fs = std::filesystem;
    const TempFolder folder;
    const SmallDisk disk(folder / "disk");
    if (!disk.IsMounted()) GTEST_SKIP() << "needs root";
    folder.Write("disk/f", kSample);
    // With two names, putting a new file in place of one would leave the old contents under the
    // other.
    fs::create_hard_link(folder / "disk/f", folder / "disk/other");
    fs::last_write_time(folder / "disk/f", fs::file_time_type::clock::now() - std::chrono::hours(1));
    folder.Write("disk/filler", std::string(16384, 'x'));
    OpenResFile res(AutoFile(fopen((folder / "disk/f").c_str(), "r+")).get(), OpenResFile::kReadWrite);
    EXPECT_EQ(kErrNone, res.Add("More", 1, std::string(28000, 'x')));
    // The failure must come before the file itself is overwritten, since writing in place leaves
    // no old file to fall back on.
    EXPECT_EQ(kErrDiskFull, res->RUpdateFile());
    EXPECT_EQ(kSample, folder.Read("disk/other"));
    fs::remove(folder / "disk/filler");
    EXPECT_EQ(kErrNone, res->RUpdateFile());
    EXPECT_LT(28000u, fs::file_size(folder / "disk/other"));
}

TEST(qxresfileTest, WhoHasAFileOpenKeepsItWhileOthersChangeIt) {
    const TempFolder folder;
    folder.Write("f", kSample);
    const auto open = [&] { return AutoFile(fopen((folder / "f").c_str(), "r+")); };
    OpenResFile reader(open().get(), OpenResFile::kReadOnly);
    // Both start from the same state of the file; writer saves first, so what late holds is then
    // out of date.
    OpenResFile writer(open().get(), OpenResFile::kReadWrite), late(open().get(), OpenResFile::kReadWrite);
    EXPECT_EQ(kErrNone, writer->Remove(writer.Find("Data", -1)));
    EXPECT_EQ(kErrNone, writer->RUpdateFile());
    // The reader was opened before the save and goes on with the contents of that time.
    EXPECT_EQ("abcde", reader.Get("Data", -1));
    EXPECT_EQ("xy", reader.Get("Data", 7));
    EXPECT_EQ(kErrNone, late.Add("More", 1, "late"));
    EXPECT_EQ(kErrFileBusy, late->RUpdateFile()) << "it would undo what the other one did";
    // A writer is not refused because of its own earlier save.
    EXPECT_EQ(kErrNone, writer.Add("More", 1, "again"));
    EXPECT_EQ(kErrNone, writer->RUpdateFile());
    OpenResFile now(open().get(), OpenResFile::kReadOnly);
    EXPECT_EQ("error 15", now.Get("Data", -1));
    EXPECT_EQ("xy", now.Get("Data", 7));
    EXPECT_EQ("again", now.Get("More", 1));
    EXPECT_EQ(1, folder.Count());
}

TEST(qxresfileTest, WhoComesLateIsToldWhateverHappenedToTheFile) {
    const TempFolder folder;
    const auto open = [&](const char* name) { return AutoFile(fopen((folder / name).c_str(), "r+")); };
    folder.Write("f", kSample);
    std::filesystem::create_hard_link(folder / "f", folder / "other");
    {
        // The two names are one file, so the conflict has to be noticed by the file and not by its
        // path.
        OpenResFile first(open("f").get(), OpenResFile::kReadWrite), late(open("other").get(), OpenResFile::kReadWrite);
        EXPECT_EQ(kErrNone, first.Add("More", 1, "first"));
        EXPECT_EQ(kErrNone, late.Add("More", 1, "later"));
        EXPECT_EQ(kErrNone, first->RUpdateFile());
        EXPECT_EQ(kErrFileBusy, late->RUpdateFile());
        EXPECT_EQ(kErrNone, first.Add("More", 2, "again"));
        EXPECT_EQ(kErrNone, first->RUpdateFile());
    }
    // late was closed with a change that it could not save; the contents show that closing did not
    // write it either.
    OpenResFile now(open("other").get(), OpenResFile::kReadWrite);
    EXPECT_EQ("first", now.Get("More", 1));
    EXPECT_EQ("again", now.Get("More", 2));
    EXPECT_EQ("lasts", now.Get("Last", 2));
    EXPECT_EQ(kErrNone, now.Add("More", 3, "lost"));
    for (const char* name : {"f", "other"}) std::filesystem::remove(folder / name);
    EXPECT_EQ(kErrNotFound, now->RUpdateFile()) << "nobody could ever read it";
}

// Between opening the file and looking at it.
TEST(qxresfileTest, AFileThatWasReplacedAtOnceIsNotWritten) {
    const TempFolder folder;
    folder.Write("f", kSample);
    folder.Write("new", kEmptyFile);
    const AutoFile file(fopen((folder / "f").c_str(), "r+"));
    // The opened file has lost its name, which now leads to another file, before OpenResFile sees
    // either of them.
    std::filesystem::rename(folder / "new", folder / "f");
    OpenResFile late(file.get(), OpenResFile::kReadWrite);
    EXPECT_EQ(kErrNone, late.Add("More", 1, "late"));
    EXPECT_EQ(kErrFileBusy, late->RUpdateFile()) << "nobody would ever read it";
}

// As copying another file over it does.
TEST(qxresfileTest, WhatOthersWroteInPlaceStays) {
    const TempFolder folder;
    folder.Write("f", kSample);
    OpenResFile late(AutoFile(fopen((folder / "f").c_str(), "r+")).get(), OpenResFile::kReadWrite);
    EXPECT_EQ(kErrNone, late.Add("More", 1, "late"));
    // The name is the same and the contents are new, so late must notice the writing itself and
    // not just a file that was replaced.
    folder.Write("f", kEmptyFile);
    EXPECT_EQ(kErrFileBusy, late->RUpdateFile());
    EXPECT_EQ(kEmptyFile, folder.Read("f"));
}

TEST(qxresfileTest, ResourcesThatShareTheirBytesPartWithoutHarm) {
    // Both entries now have the data offset 0. When closing rewrites the file, moving the bytes of
    // one must not damage the other, so "Data 7" reads as abcde from now on.
    AutoFile file = TempFile(Patched(kSample, kMap + 112, Big32(0)));  // "Data 7" lies where "Data -1" does
    {
        OpenResFile res(file.get(), OpenResFile::kReadWrite);
        EXPECT_EQ(kErrNone, res.Add("More", 1, "more"));
    }
    OpenResFile res(file.get(), OpenResFile::kReadOnly);
    EXPECT_EQ("abcde", res.Get("Data", -1));
    EXPECT_EQ("abcde", res.Get("Data", 7));
    EXPECT_EQ("lasts", res.Get("Last", 2));
    EXPECT_EQ("more", res.Get("More", 1));
}

TEST(qxresfileTest, AnUnmarkedResourceThatGrewHarmsNoOther) {
    AutoFile file = TempFile(kSample);
    {
        OpenResFile res(file.get(), OpenResFile::kReadWrite);
        // The handle grows from 2 to 5000 bytes without a call of Changed. Removing "Data -1" then
        // makes the file be written anew, and the room counted for "Data 7" must agree with the
        // bytes written for it, or "Last 2" would not be found intact.
        DSSetHSzClr(res.Find("Data", 7)->GetHandle(), 5000);
        EXPECT_EQ(kErrNone, res->Remove(res.Find("Data", -1)));
    }
    OpenResFile res(file.get(), OpenResFile::kReadOnly);
    EXPECT_EQ("lasts", res.Get("Last", 2));
}

TEST(qxresfileTest, ReadOnlyFilesRefuseChanges) {
    DebugCapture messages;
    OpenResFile res(kSample, OpenResFile::kReadOnly);
    // Finding and reading still work, while each call below that would change the file or a
    // resource is refused.
    Resource* resource = res.Find("Data", 7);
    EXPECT_EQ(kErrNoPermission, res.Add("More", 1, "more"));
    EXPECT_EQ(kErrNoPermission, res->Remove(resource));
    EXPECT_EQ(kErrNoPermission, res->ReplaceFromPtr("x", 1, FourCC("Data"), 7));
    EXPECT_EQ(kErrNoPermission, resource->Changed());
    EXPECT_EQ(kErrNoPermission, resource->SetAttrs(4));
    EXPECT_EQ(kErrNoPermission, res->RPreAllocFile(1));
    EXPECT_EQ(kErrNoPermission, res->RSetFileAttrs(0));
    EXPECT_EQ("xy", res.Get("Data", 7));
}

TEST(qxresfileTest, AFileThatIsCutWhileItIsOpenGivesErrors) {
    for (const bool isLarge : {false, true}) {  // a small file has been read
        const std::string data(isLarge ? 2000000 : 1000000, 'x');
        OpenResFile made;
        made.Add("Data", 1, "first");
        made.Add("Data", 2, data);
        const AutoFile file = TempFile(made.Image());
        OpenResFile res(file.get(), OpenResFile::kReadOnly);
        // "first" ends before byte 41 and survives the cut at 60. The second resource starts at 44
        // and loses nearly everything, which is felt only with the large file, whose data are read
        // when they are asked for.
        EXPECT_EQ(0, ftruncate(fileno(file.get()), 60));
        EXPECT_EQ("first", res.Get("Data", 1));
        EXPECT_EQ(isLarge ? "error 4" : data, res.Get("Data", 2));
    }
}

TEST(qxresfileTest, HandlesAndObjectsHaveOneOwner) {
    DebugCapture messages;
    OpenResFile res(kSample, OpenResFile::kReadWrite), other;
    Resource* resource = res.Find("Data", 7);
    UHandle handle = resource->GetHandle();
    // The handle still belongs to res, and a handle can be in one file only.
    EXPECT_EQ(kErrResCannotAdd, other->Add(handle, FourCC("Data"), 1, nullptr));
    EXPECT_EQ(resource, QXResFile::FindInAnyFile(handle));
    EXPECT_EQ(kErrNone, resource->Detach());
    // After Detach the caller owns the object and the handle separately: the object is deleted
    // here, while the handle goes to the other file below.
    std::unique_ptr<Resource> detached(resource);
    EXPECT_EQ(nullptr, QXResFile::FindInAnyFile(handle));
    EXPECT_EQ("xy", res.Get("Data", 7)) << "read again";
    EXPECT_EQ(kErrNone, other->Add(handle, FourCC("Data"), 1, nullptr));
    // The added resource has not been saved, so there is nothing from which it could be read
    // again.
    EXPECT_EQ(kErrBadArg, other.Find("Data", 1)->Release());
    EXPECT_EQ(kErrNotInFile, other.Find("Data", 1)->Detach());
    EXPECT_EQ("xy", other.Get("Data", 1));

    UHandle image, again;
    EXPECT_EQ(kErrNone, res->TakeMemImage(&image));
    EXPECT_EQ(kErrGeneric, res->TakeMemImage(&again));
    EXPECT_EQ("lasts", res.Get("Last", 2)) << "it goes on using the image";
    // res uses the image until it is closed, and owned is destroyed before res, so closing has to
    // come first.
    res->Close();
    AutoDSHandle<> owned(image);
    EXPECT_EQ(kSample, BytesOf(image));
}

TEST(qxresfileTest, FindsUnusedIds) {
    OpenResFile res;
    EXPECT_EQ(128, res->UniqueID(FourCC("Data")));
    // The comma operator makes sure that the resource is added before an id is asked for.
    const int32_t first = (res.Add("Data", 1, ""), res->UniqueID(FourCC("Data")));
    res.Add("Data", first, "");
    const int32_t second = res->UniqueID(FourCC("Data"));
    EXPECT_EQ(first + 1, second);
    // The id is merely proposed: no resource was made for it.
    EXPECT_EQ("error 15", res.Get("Data", second));
}

}  // namespace
