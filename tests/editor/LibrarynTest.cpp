/*
 * Checks how Libraryn lists an archive's directory and hands the other operations on to the table
 * gArchiveCalls. The fixture installs a table of small functions with results that are easy to
 * recognise, and Run makes each call and checks the two ways in which it reports failure. List
 * puts a directory into a resource file in memory, which OpenArchive then hands out through
 * gArchive. Tests share these globals, so the fixture sets the table and takes it away again.
 */
#include "editor/archive.h"
#include "mgcore/PathTexts.h"
#include "mgcore/ResFiles.h"
#include "mgcore/ResourceManager.h"
#include "mgcore/ServiceRegistry.h"
#include "qxrt/Archives.h"

using namespace std::string_literals;

namespace {

// While it is 0, OpenArchive fails with 7.
uint32_t gArchive;  // the one that there is
// Enter raises it and Leave lowers it, so anything but 0 at the end of a test is a group left
// open.
int gOpenGroups;

// Each result can be told from the others: a move gives 5 and a removal gives 8 with a text, whose
// first byte is its length, 6.
const ArchiveCalls kCalls = {
    .OpenArchive = [](Path, uint32_t* refNum, uint32_t) -> MgErr { return (*refNum = gArchive) ? 0 : 7; },
    .CloseArchive = [](uint32_t, int32_t) -> MgErr { return 0; },
    .RemoveVI = [](Path, PStr text) -> MgErr { return std::memcpy(text, "\6locked", 7), 8; },
    .ArchiveCopyOrMoveVI = [](Path, Path, int32_t move, PStr) -> MgErr { return move ? 5 : 0; },
    .ArchiveGetSetInfo = [](Path, void* info, int32_t set) -> MgErr { return *static_cast<int*>(info) = set, 0; },
    .ArchiveCachingEnter = [] { gOpenGroups++; },
    .ArchiveCachingLeave = [] { gOpenGroups--; },
    .ArchiveCachingActive = [] { return false; },
    .ArchiveCachingDrop = [](Path) {},
    .ArchiveEntryStamp1 = [](const uint8_t* entry, uint32_t) -> uint32_t { return entry[0]; },
    .ArchiveEntryStamp2 = [](const uint8_t* entry, uint32_t) -> uint32_t { return entry[1]; },
    .ArchiveEntryType = [](const uint8_t*) { return FourCC("QXIN"); },
};

class LibrarynTest : public testing::Test {
protected:
    LibrarynTest() {
        GetResourceManagerService()->Acquire();
        gArchiveCalls = &kCalls;
    }
    // The count of groups is checked last, so that it covers this final run too.
    ~LibrarynTest() override {
        Run(6);  // empties the list
        gArchiveCalls = nullptr;
        GetResourceManagerService()->Release();
        EXPECT_EQ(0, gOpenGroups);
    }
    // The values 9 and 99 are ones that no test expects, so a result that Libraryn leaves
    // unwritten is noticed. The flag has to be exactly 1 for an error and 0 otherwise.
    MgErr Run(uint16_t operation, const char* path = "/a.vpk") {  // the error code
        PathRef first = P(path);
        uint8_t failed = 9;
        int32_t code = 99;
        EXPECT_EQ(0, Libraryn(operation, &first, nullptr, &m_info, m_list.Get(), &failed, &code, m_text.Var()));
        EXPECT_EQ(code != 0, failed);
        return code;
    }
    // Afterwards gArchive is 0 again, so a later kArchiveList in the same test finds no archive.
    MgErr List(const std::string& directory) {
        RCreateMemFile(&gArchive, FourCC("QRNX"), FourCC("QXAR"));
        RAdd(HandleOf(directory), gArchive, FourCC("ADir"), 0, nullptr);
        const MgErr err = Run(kArchiveList);
        RCloseFile(gArchive);
        gArchive = 0;
        return err;
    }

    AutoDSHandle<ArchiveListHandle> m_list{reinterpret_cast<ArchiveListHandle>(DSNewHClr(4))};
    AutoDSHandle<LStrHandle> m_text;
    // Neither 0 nor 1, the values that ArchiveGetSetInfo can write here.
    int m_info = -1;
};

// The header has 24 bytes with the count in the last one.
std::string Directory(char count, const std::string& entries) {
    return std::string(23, '\0') + count + entries;
}
// 33 bytes and the name, filled up to a multiple of 4: "one.vi" makes 39 and gets one zero more,
// "two" makes 36 and gets none. The leading 1 and 2 are what the two stamp functions return.
std::string Entry(const std::string& version, const std::string& name) {
    std::string entry = "\1\2\0\0\0\0\0\0"s + version + std::string(20, '\0') + static_cast<char>(name.size()) + name;
    return entry + std::string((36 + name.size()) / 4 * 4 - entry.size(), '\0');
}

TEST_F(LibrarynTest, ListsAnArchive) {
    EXPECT_EQ(0, List(Directory(2, Entry("\x10\x00\x80\x00"s, "one.vi") + Entry("\x00\x80\x00\x10"s, "two"))));
    ASSERT_EQ(2, (*m_list)->cnt);
    const ArchiveListItem &one = (*m_list)->items[0], &two = (*m_list)->items[1];
    EXPECT_EQ("one.vi", StrOf(one.name));
    EXPECT_EQ("two", StrOf(two.name));
    EXPECT_EQ(1u, two.dates[0]);
    EXPECT_EQ(2u, two.dates[1]);
    EXPECT_EQ("QXIN", StrOf(two.type));
    EXPECT_EQ("QRNX", StrOf(two.creator));
    EXPECT_EQ(0x10008000u, one.version);
    EXPECT_EQ(0x10008000u, two.version) << "of the other byte order";
}

// In turn: no header at all, a second entry that isn't there, an entry cut from 40 bytes to 36, a
// count of -1, and a second entry cut to 35. The last one shows that a good first entry isn't kept
// either.
TEST_F(LibrarynTest, RefusesDamagedDirectories) {
    const std::string entry = Entry("\x10\x00\x80\x00"s, "one.vi");
    const std::string directories[] = {"", Directory(2, entry), Directory(1, entry.substr(0, 36)),
                                       Directory(-1, entry + entry), Directory(2, entry + entry.substr(0, 35))};
    for (const std::string& directory : directories) {
        EXPECT_EQ(kErrGeneric, List(directory)) << directory.size();
        EXPECT_EQ(0, (*m_list)->cnt);
    }
}

TEST_F(LibrarynTest, PassesTheWorkOn) {
    EXPECT_EQ(0, Run(kArchiveSetInfo));
    EXPECT_EQ(1, m_info);
    EXPECT_EQ(0, Run(kArchiveCopy));
    EXPECT_EQ(5, Run(kArchiveMove));
    EXPECT_EQ(8, Run(kArchiveRemove));
    EXPECT_EQ("locked", StrOf(m_text.Get()));
    // A relative path is refused before RemoveVI is called, or the code would be 8.
    EXPECT_EQ(kErrBadArg, Run(kArchiveRemove, "relative"));
    EXPECT_EQ("locked", StrOf(m_text.Get())) << "untouched";
    EXPECT_EQ(kErrNotFound, Run(kArchiveList));
    EXPECT_EQ(kErrBadArg, Run(6));
    gArchiveCalls = nullptr;
    EXPECT_EQ(kErrNotSupported, Run(kArchiveList));
    gArchiveCalls = &kCalls;
}

}  // namespace
