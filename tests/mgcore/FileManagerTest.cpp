/*
 * Drives the file calls against real files and devices and compares results, positions, contents
 * and what other processes may do with the file. The usual path is to open through At into m_file,
 * to read, write, seek or lock, and to read the file back with m_folder, past the handle, so that
 * bytes still held in memory show as missing. Child processes play other programs and hosts that
 * end early. A replaced pwrite can make one descriptor hang.
 */
#include "mgcore/FileManager.h"

#include <sys/stat.h>
#include <sys/syscall.h>
#include <termios.h>

#include <atomic>
#include <cerrno>
#include <csignal>
#include <cstdlib>
#include <cstring>
#include <functional>
#include <thread>
#include <vector>

#include "DebugCapture.h"
#include "FilesForTests.h"
#include "mgcore/AutoDescriptor.h"
#include "mgcore/PathRef.h"
#include "qxrt/Threads.h"
#include "qxrt/Time.h"

bool FlushOpenFiles(const struct stat* one);  // null at the end of a process

// The file of a disk that is silent, as one on the network may be for minutes; -1: none.
static std::atomic<int> gSilent{-1};
static std::atomic<bool> gWaits;
// Takes the place of the C library's pwrite in the test program. A write to the descriptor in
// gSilent announces itself through gWaits and sleeps until gSilent changes. The rest goes by
// syscall, since calling pwrite here would call itself.
extern "C" ssize_t pwrite(int file, const void* bytes, size_t count, off_t at) {
    gWaits = file == gSilent;
    gWaits.notify_all();
    if (file == gSilent) gSilent.wait(file);
    return syscall(SYS_pwrite64, file, bytes, count, at);
}

namespace {

class FileManagerTest : public testing::Test {
protected:
    AutoPath At(const std::string& name) const { return AutoPath(P(m_folder / name)); }
    // Keeps the setuid bit besides the rights and drops the file type. A missing file gives 0.
    uint32_t ModeOf(const std::string& name) const {
        struct stat status {};
        stat((m_folder / name).c_str(), &status);
        return status.st_mode & 07777;
    }
    TempFolder m_folder;
    File m_file = nullptr;
    // Not 0 at the start, so a call that should report 0 but sets nothing is noticed.
    uint32_t m_count = 99;
    char m_buffer[200] = {};
};

TEST_F(FileManagerTest, OpensOnlyWhatIsThereAndLegal) {
    m_folder.Write("f", "text");
    // Open mode 8 and deny mode 3 are out of range and refused with 1. A missing file gives 7,
    // while a path that leads through a plain file, as f/x does, gives 6.
    const struct {
        const char* name;
        uint32_t openMode, denyMode;
        MgErr expected;
    } cases[] = {
        {"missing", 0, 2, 7}, {"f/x", 0, 2, 6}, {"f", 8, 2, 1}, {"f", 0, 3, 1}, {"f", 1, 0, 0}, {"f", 6, 1, 0},
    };
    for (const auto& c : cases) {
        // No real file, so the check below proves that a failed open resets the pointer to null.
        m_file = reinterpret_cast<File>(this);
        EXPECT_EQ(c.expected, FMOpen(&m_file, At(c.name), c.openMode, c.denyMode)) << c.name;
        EXPECT_EQ(c.expected != 0, m_file == nullptr);
        EXPECT_EQ(c.expected ? 1 : 0, FMClose(m_file));
    }
    EXPECT_EQ(1, FMOpen(&m_file, AutoPath(P("relative")), 1, 2));
    // The length is given because the path holds a null byte. The system would stop there and open
    // /tmp/a, hence the refusal.
    EXPECT_EQ(1, FMOpen(&m_file, AutoPath(P(std::string("/tmp/a\0b", 8))), 1, 2)) << "not the file /tmp/a";
    DebugCapture messages;
    // The path has 4095 bytes, 4096 with its null, and its one name is far above the usual limit
    // of 255. The result is 7 as for a missing file; only the message tells the difference.
    EXPECT_EQ(7, FMOpen(&m_file, AutoPath(P("/" + std::string(4094, 'x'))), 1, 2));
    EXPECT_TRUE(messages.Has(kDWarn, "path name exceeds maximum length of 4096 characters"));
}

TEST_F(FileManagerTest, NamesMayHoldAnyOtherByte) {
    std::string name;
    // Bytes 1 to 255 without the slash make 254, just under the usual limit for one name.
    for (int c = 1; c < 256; c++)
        if (c != '/') name += static_cast<char>(c);
    EXPECT_EQ(0, FCreate(&m_file, At(name), 0600, kOpenReadWrite, kDenyReadWrite, nullptr));
    EXPECT_EQ(0, FMClose(m_file));
    EXPECT_EQ(name, std::filesystem::directory_iterator(m_folder.Path())->path().filename().native());
    EXPECT_EQ(0, FMove(At(name), At("plain")));
    EXPECT_EQ(1, FExists(At("plain")));
}

TEST_F(FileManagerTest, ALockedFileStaysWhole) {
    m_folder.Write("f", "precious");
    const ForeignLock lock(m_folder / "f");
    const AutoPath path = At("f");
    for (uint32_t mode = 0; mode < 8; mode++) EXPECT_EQ(8, FMOpen(&m_file, path, mode, kDenyReadWrite));
    // FCreateAlways must get its lock before it empties the file, or a refused call would still
    // destroy the content. FCreate answers 10 instead, because the name exists.
    EXPECT_EQ(8, FCreateAlways(&m_file, path, 0666, 0, kDenyReadWrite, nullptr));
    EXPECT_EQ(10, FCreate(&m_file, path, 0666, 0, kDenyReadWrite, nullptr));
    EXPECT_EQ("precious", m_folder.Read("f"));
    EXPECT_EQ(0, FMOpen(&m_file, path, kOpenReadOnly, kDenyNeither));
    EXPECT_EQ(0, FMClose(m_file));
}

TEST_F(FileManagerTest, CreatesWithExactlyTheseRights) {
    // A usual umask of 022 would leave 0644, but the rights have to arrive as given.
    EXPECT_EQ(0, FCreate(&m_file, At("f"), 0666, kOpenReadWrite, kDenyReadWrite, nullptr));
    EXPECT_EQ(0, FMWrite(m_file, 4, &m_count, "text"));
    EXPECT_EQ(0, FMClose(m_file));
    EXPECT_EQ(0666u, ModeOf("f"));
    EXPECT_EQ(10, FCreate(&m_file, At("f"), 0600, kOpenReadWrite, kDenyReadWrite, nullptr));
    EXPECT_EQ("text", m_folder.Read("f"));
    // With a plain open the mode counts only for new files; here the existing one also changes
    // from 0666 to 0600.
    EXPECT_EQ(0, FCreateAlways(&m_file, At("f"), 0600, kOpenReadWrite, kDenyReadWrite, nullptr));
    EXPECT_EQ(0, FMClose(m_file));
    EXPECT_EQ("", m_folder.Read("f"));
    EXPECT_EQ(0600u, ModeOf("f"));
    m_folder.Write("f", "text");
    EXPECT_EQ(0, FCreateAlways(&m_file, At("f"), 0600, kOpenReadOnly, kDenyNeither, nullptr));
    EXPECT_EQ(0, FMClose(m_file));
    EXPECT_EQ("", m_folder.Read("f")) << "emptied, although it is only read";
}

TEST_F(FileManagerTest, ALongReadLosesNothingThatWasWritten) {
    std::vector<char> rest(100000);
    ASSERT_EQ(0, FCreate(&m_file, At("f"), 0600, kOpenReadWrite, kDenyReadWrite, nullptr));
    EXPECT_EQ(0, FMWrite(m_file, 4, &m_count, "text"));
    // The position is 4, the end of the file, so nothing comes and the answer is 4. The bytes
    // written just before must not be dropped to make room for so large a read.
    EXPECT_EQ(4, FMRead(m_file, 100000, &m_count, rest.data()));
    EXPECT_EQ(0, FMClose(m_file));
    EXPECT_EQ("text", m_folder.Read("f"));
}

TEST_F(FileManagerTest, AFailedWriteHarmsNoLaterCall) {
    m_folder.Write("f", "text");
    ASSERT_EQ(0, FMOpen(&m_file, At("f"), kOpenReadOnly, kDenyNeither));
    EXPECT_EQ(6, FMWriteEOL(m_file));
    EXPECT_EQ(0, FMRead(m_file, 4, &m_count, m_buffer));
    EXPECT_EQ(0, FMClose(m_file));
}

TEST_F(FileManagerTest, ReadsAndWritesInTurn) {
    m_folder.Write("f", "0123456789");
    ASSERT_EQ(0, FMOpen(&m_file, At("f"), kOpenReadWrite, kDenyReadWrite));
    EXPECT_EQ(0, FMRead(m_file, 3, &m_count, m_buffer));
    // Reads and writes share one position: 012 is read, ab replaces 34, and the next read gets 56.
    // That lands over 01 in m_buffer, whose old 2 remains, which gives 562.
    EXPECT_EQ(0, FMWrite(m_file, 2, &m_count, "ab"));
    EXPECT_EQ(0, FMRead(m_file, 2, &m_count, m_buffer));
    EXPECT_STREQ("562", m_buffer);
    EXPECT_EQ(0, FMWrite(m_file, 0, &m_count, nullptr));
    EXPECT_EQ(0u, m_count);
    // Fewer bytes than asked for give 4 along with those that were there, here 789; the next call
    // gives 4 and none.
    EXPECT_EQ(4, FMRead(m_file, 100, &m_count, m_buffer));
    EXPECT_EQ(3u, m_count);
    EXPECT_EQ(4, FMRead(m_file, 100, &m_count, m_buffer));
    EXPECT_EQ(0u, m_count);
    EXPECT_EQ(5, FPrintf(m_file, "-%d-%s", 12, "x"));
    EXPECT_EQ(0, FMWriteEOL(m_file));
    EXPECT_EQ(0, FFlush(m_file));
    EXPECT_EQ("012ab56789-12-x\n", m_folder.Read("f"));
    EXPECT_EQ(0, FMClose(m_file));
    EXPECT_EQ(1, FMWrite(nullptr, 0, &m_count, ""));
}

TEST_F(FileManagerTest, PositionsStayWithinTheFile) {
    m_folder.Write("f", "0123456789");
    ASSERT_EQ(0, FMOpen(&m_file, At("f"), kOpenReadWrite, kDenyReadWrite));
    // Each row starts where the one before ended. A target past the end fails and leaves the
    // position, so 1 from the end stays at 7; one before the start fails and goes to 0. INT64_MAX
    // from 7 would overflow and must count as past the end. Position 10, right behind the last
    // byte, is legal.
    const struct {
        int64_t offset;
        int32_t from;
        MgErr expected;
        uint64_t position;
    } cases[] = {
        {4, kFromStart, 0, 4},  {3, kFromCurrent, 0, 7},         {0, kFromCurrent, 0, 7}, {1, kFromEnd, 4, 7},
        {11, kFromStart, 4, 7}, {INT64_MAX, kFromCurrent, 4, 7}, {-2, kFromEnd, 0, 8},    {-1, kFromStart, 4, 0},
        {-11, kFromEnd, 4, 0},  {10, kFromStart, 0, 10},
    };
    for (const auto& c : cases) {
        uint64_t position;
        EXPECT_EQ(c.expected, FMSeek64(m_file, c.offset, c.from)) << c.offset << " from " << c.from;
        EXPECT_EQ(0, FMTell64(m_file, &position));
        EXPECT_EQ(c.position, position);
    }
    // The position stood at 10 and is drawn back to 6 with the new end.
    EXPECT_EQ(0, FSetEOF(m_file, 6));
    EXPECT_EQ(0, FMTell(m_file, &m_count));
    EXPECT_EQ(6u, m_count);
    EXPECT_EQ(1, FSetEOF(m_file, -1));
    EXPECT_EQ(0, FMClose(m_file));
    EXPECT_EQ("012345", m_folder.Read("f"));
}

TEST_F(FileManagerTest, FilesMayPassFourGigabytes) {
    constexpr int64_t kFar = 5'000'000'000;
    uint64_t size;
    ASSERT_EQ(0, FCreate(&m_file, At("f"), 0600, kOpenReadWrite, kDenyReadWrite, nullptr));
    EXPECT_EQ(0, FSetEOF64(m_file, kFar));
    EXPECT_EQ(0, FMSeek64(m_file, kFar, kFromStart));
    EXPECT_EQ(0, FMWrite(m_file, 3, nullptr, "end"));
    EXPECT_EQ(0, FGetEOF64(m_file, &size));
    EXPECT_EQ(uint64_t{kFar + 3}, size);
    EXPECT_EQ(0, FGetEOF(m_file, &m_count));
    // FGetEOF has room for 32 bits and gives the low ones: 5000000003 - 4294967296 = 705032707.
    EXPECT_EQ(static_cast<uint32_t>(kFar + 3), m_count);
    EXPECT_EQ(0, FMClose(m_file));
}

// Whoever copies a file, or looks into it, leaves it locked: other processes would write into it meanwhile.
TEST_F(FileManagerTest, ALockLastsUntilItsFileIsClosed) {
    m_folder.Write("f", "0123456789");
    File other = nullptr;
    ASSERT_EQ(0, FMOpen(&m_file, At("f"), kOpenReadWrite, kDenyReadWrite));
    EXPECT_EQ('-', MayOthers(m_folder / "f"));
    // With POSIX record locks, closing any descriptor of a file drops all locks the process has on
    // it. Neither the copy nor the second open and close may cost m_file its lock.
    EXPECT_EQ(0, FCopy(At("f"), At("copy")));
    ASSERT_EQ(0, FMOpen(&other, At("f"), kOpenReadOnly, kDenyNeither));
    EXPECT_EQ(0, FMClose(other));
    EXPECT_EQ('-', MayOthers(m_folder / "f"));
    EXPECT_EQ(0, FMClose(m_file));
    EXPECT_EQ('w', MayOthers(m_folder / "f"));
}

// Programs open a file again that they have locked.
TEST_F(FileManagerTest, AProcessIsNotKeptOutByItsOwnLocks) {
    m_folder.Write("f", "0123456789");
    const std::string name = m_folder / "f";
    // A descriptor that only reads cannot get an exclusive record lock, so others may still read
    // beside the reader. The writer makes the lock exclusive. It has to stay so when the reader
    // closes, and to fall back to shared, not vanish, when the writer closes first.
    for (const uint32_t writing : {kOpenReadWrite, kOpenWriteOnly}) {
        File reader = nullptr;
        ASSERT_EQ(0, FMOpen(&reader, At("f"), kOpenReadOnly, kDenyReadWrite));
        EXPECT_EQ('r', MayOthers(name));
        ASSERT_EQ(0, FMOpen(&m_file, At("f"), writing, kDenyReadWrite));
        EXPECT_EQ('-', MayOthers(name));
        EXPECT_EQ(0, FMClose(reader));
        EXPECT_EQ('-', MayOthers(name)) << "the other one still has it";
        ASSERT_EQ(0, FMOpen(&reader, At("f"), kOpenReadOnly, kDenyReadWrite));
        EXPECT_EQ(0, FMClose(m_file));
        EXPECT_EQ('r', MayOthers(name));
        EXPECT_EQ(0, FMClose(reader));
        EXPECT_EQ('w', MayOthers(name));
    }

    File other = nullptr;
    ASSERT_EQ(0, FMOpen(&m_file, At("f"), kOpenReadWrite, kDenyNeither));
    ASSERT_EQ(0, FMOpen(&other, At("f"), kOpenReadWrite, kDenyNeither));
    EXPECT_EQ(0, FLockOrUnlockRange(m_file, kFromStart, 0, 6, 1));
    EXPECT_EQ(0, FLockOrUnlockRange(other, kFromEnd, -6, 4, 1));  // from 4 to 8
    // m_file had 0 to 5 and gives up 2 to 4, but byte 4 is also in the range of other and stays
    // locked. What remains is 0, 1 and 5 of m_file and 4 to 7 of other.
    EXPECT_EQ(0, FLockOrUnlockRange(m_file, kFromStart, 2, 3, 0));
    std::string others;
    for (off_t at = 0; at < 10; at++) others += MayOthers(name, at, 1);
    EXPECT_EQ("--ww----ww", others);
    // Frees 4 to 7 except byte 5, which m_file still holds itself.
    EXPECT_EQ(0, FMClose(other));
    EXPECT_EQ('w', MayOthers(name, 6));
    EXPECT_EQ('-', MayOthers(name, 5, 1));
    ASSERT_EQ(0, FMOpen(&other, At("f"), kOpenReadWrite, kDenyNeither));
    EXPECT_EQ(0, FLockOrUnlockRange(other, kFromStart, 6, 3, 1));
    EXPECT_EQ(0, FLockOrUnlockRange(m_file, kFromStart, 0, 6, 0));
    EXPECT_EQ(0, FMClose(m_file));
    EXPECT_EQ('-', MayOthers(name, 6, 3)) << "who locked first has ended his locks before";
    EXPECT_EQ(0, FMClose(other));
    EXPECT_EQ('w', MayOthers(name));
}

// Half a value would shift all that follow, whatever a program does with the file next.
TEST_F(FileManagerTest, AFailedWriteLeavesNoPart) {
    const SmallDisk disk(m_folder / "disk");
    if (!disk.IsMounted()) GTEST_SKIP() << "only root can mount a disk";
    const std::string old(5000, 'a'), next(4500, 'n'), large(60000, 'x');
    const auto size = [](const std::string& text) { return static_cast<int32_t>(text.size()); };
    // failsAt is where the large write starts; beside the filler the disk cannot take it whole. At
    // 5000 the old text stays untouched. At 0 it is overwritten with x, and the next value of 4500
    // bytes leaves 500 of them.
    const struct {
        const char* name;
        int32_t failsAt;
        std::function<void()> then;
        std::string expected;
    } cases[] = {
        {"the next at once", size(old), [] {}, old + next},
        {"the next at the end", size(old), [&] { FMSeek(m_file, 0, kFromEnd); }, old + next},
        {"over what was there", 0, [] {}, next + std::string(old.size() - next.size(), 'x')},
        {"over what was there, and the next at the end", 0, [&] { FMSeek(m_file, 0, kFromEnd); },
         std::string(old.size(), 'x') + next},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        m_folder.Write("disk/filler", std::string(20000, 'f'));
        m_folder.Write("disk/f", old);
        ASSERT_EQ(0, FMOpen(&m_file, At("disk/f"), kOpenReadWrite, kDenyNeither));
        EXPECT_EQ(0, FMSeek(m_file, c.failsAt, kFromStart));
        EXPECT_EQ(9, FMWrite(m_file, size(large), &m_count, large.data()));
        // More was written than the old file had room for, so it did grow and there is something
        // to cut.
        EXPECT_LT(old.size() - static_cast<size_t>(c.failsAt), m_count);
        // Cuts the file to its old 5000 bytes and sets the position back to the start of the
        // failed value, where the next write goes on unless a seek comes between.
        FTakeBack(m_file, static_cast<uint64_t>(c.failsAt));
        EXPECT_EQ(old.size(), m_folder.Read("disk/f").size());
        // Makes room, so that the next write can succeed.
        std::filesystem::remove(m_folder / "disk/filler");
        c.then();
        EXPECT_EQ(0, FMWrite(m_file, size(next), nullptr, next.data()));
        EXPECT_EQ(0, FMClose(m_file));
        EXPECT_TRUE(c.expected == m_folder.Read("disk/f"));
    }
}

// A program writes the file anew, and the disk fills up behind the place where it has cut off the old end.
TEST_F(FileManagerTest, AFailedWriteLeavesNoPartBehindACut) {
    const SmallDisk disk(m_folder / "disk");
    if (!disk.IsMounted()) GTEST_SKIP() << "only root can mount a disk";
    m_folder.Write("disk/f", std::string(5000, 'a'));
    const std::string large(70000, 'x');
    ASSERT_EQ(0, FMOpen(&m_file, At("disk/f"), kOpenReadWrite, kDenyNeither));
    EXPECT_EQ(0, FMWrite(m_file, 3, nullptr, "new"));
    EXPECT_EQ(0, FSetEOF(m_file, 3));
    // The length to return to is 3, from after the cut, not the 5000 the file was opened with.
    EXPECT_EQ(9, FMWrite(m_file, static_cast<int32_t>(large.size()), nullptr, large.data()));
    FTakeBack(m_file, 3);
    EXPECT_EQ("new", m_folder.Read("disk/f"));
    EXPECT_EQ(0, FMClose(m_file));
}

// They are collected, and the disk may have room for some of them.
TEST_F(FileManagerTest, SmallWritesGetToAFullDiskWhole) {
    const SmallDisk disk(m_folder / "disk");
    if (!disk.IsMounted()) GTEST_SKIP() << "only root can mount a disk";
    for (const bool isOneValue : {false, true}) {
        ASSERT_EQ(0, FCreateAlways(&m_file, At("disk/f"), 0600, kOpenReadWrite, kDenyNeither, nullptr));
        while (!FMWrite(m_file, 7, nullptr, "a line\n")) {
        }
        EXPECT_EQ(9, FMWrite(m_file, 7, nullptr, "a line\n"));
        if (isOneValue) FTakeBack(m_file, 0);
        // Close repeats the error while lines are lost, but has nothing to tell once FTakeBack has
        // undone everything from 0 on.
        EXPECT_EQ(isOneValue ? 0 : 9, FMClose(m_file));
        // 65536 / 7 * 7 = 9362 * 7 = 65534: the last two bytes stay free rather than take part of
        // a line.
        EXPECT_EQ(isOneValue ? 0 : 65536u / 7 * 7, std::filesystem::file_size(m_folder / "disk/f"));
    }
}

TEST_F(FileManagerTest, ARangeIsLockedWhereTheFileIsRead) {
    m_folder.Write("f", "0123456789");
    ASSERT_EQ(0, FMOpen(&m_file, At("f"), kOpenReadWrite, kDenyNeither));
    EXPECT_EQ(0, FMRead(m_file, 4, nullptr, m_buffer));
    // Counts from the position the program sees, 4, and so locks bytes 5 and 6. The descriptor's
    // own offset may be further along if more was read ahead.
    EXPECT_EQ(0, FLockOrUnlockRange(m_file, kFromCurrent, 1, 2, 1));
    EXPECT_EQ(1, FLockOrUnlockRange(m_file, 0, 0, 0, 1));
    const pid_t child = fork();  // sees the locks as another process does
    if (!child) {
        struct flock range {};
        // Asks about the whole file. F_GETLK puts the lock that is in the way into the record, or
        // F_UNLCK if there is none. The child does not inherit record locks, so it finds its
        // parent's.
        range.l_type = F_WRLCK;
        fcntl(open((m_folder / "f").c_str(), O_RDWR), F_GETLK, &range);
        _exit(range.l_type == F_WRLCK && range.l_start == 5 && range.l_len == 2 ? 0 : 1);
    }
    int status;
    waitpid(child, &status, 0);
    EXPECT_EQ(0, status);
    EXPECT_EQ(0, FMClose(m_file));
}

// Also when another opening of the file ends, whose locks go.
TEST_F(FileManagerTest, WhatIsUnlockedStaysOpenToOthers) {
    m_folder.Write("f", "0123456789");
    File other = nullptr;
    ASSERT_EQ(0, FMOpen(&m_file, At("f"), kOpenReadWrite, kDenyNeither));
    // The two ranges meet at byte 2 and are ended by one call over both. Opening and closing other
    // must not bring them back, or the foreign lock could not be had. The second turn starts from
    // what the first left behind.
    for (int turn = 0; turn < 2; turn++) {
        EXPECT_EQ(0, FLockOrUnlockRange(m_file, kFromStart, 0, 2, 1));
        EXPECT_EQ(0, FLockOrUnlockRange(m_file, kFromStart, 2, 5, 1));
        EXPECT_EQ(0, FLockOrUnlockRange(m_file, kFromStart, 0, 7, 0));
        ASSERT_EQ(0, FMOpen(&other, At("f"), kOpenReadWrite, kDenyReadWrite));
        EXPECT_EQ(0, FMClose(other));
        const ForeignLock isTheirs(m_folder / "f");
    }
    EXPECT_EQ(0, FMClose(m_file));
}

TEST_F(FileManagerTest, ALockGuardsWhatIsReadAndWrittenUnderIt) {
    m_folder.Write("f", "0123456789");
    ASSERT_EQ(0, FMOpen(&m_file, At("f"), kOpenReadWrite, kDenyNeither));
    EXPECT_EQ(0, FMRead(m_file, 4, nullptr, m_buffer));
    m_folder.Write("f", "abcdefghij");  // somebody else, while the lock was his
    // Bytes read ahead before the lock are out of date and have to go. The reads then give ef at 4
    // and ab at 0, none of the old digits.
    EXPECT_EQ(0, FLockOrUnlockRange(m_file, kFromStart, 0, 0, 1));
    EXPECT_EQ(0, FMRead(m_file, 2, nullptr, m_buffer));
    EXPECT_EQ(0, FMSeek(m_file, 0, kFromStart));
    EXPECT_EQ(0, FMRead(m_file, 2, nullptr, m_buffer + 2));
    EXPECT_STREQ("efab", m_buffer);
    EXPECT_EQ(0, FMWrite(m_file, 2, nullptr, "XY"));
    // What was written under the lock must be in the file before the lock goes, or others could
    // lock and read old bytes.
    EXPECT_EQ(0, FLockOrUnlockRange(m_file, kFromStart, 0, 0, 0));
    EXPECT_EQ("abXYefghij", m_folder.Read("f"));
    EXPECT_EQ(0, FMClose(m_file));
}

TEST_F(FileManagerTest, ASeekReadsWhatOthersWroteMeanwhile) {
    m_folder.Write("f", "0123456789");
    ASSERT_EQ(0, FMOpen(&m_file, At("f"), kOpenReadOnly, kDenyNeither));
    for (const char* text : {"abcdefghij", "short", "much longer than it was"}) {
        // Lets the handle read ahead the text from before the change, which the read after the
        // seek must not give again. The lengths vary from 5 to 23, so a remembered size would fail
        // too.
        FMRead(m_file, 100, &m_count, m_buffer);
        m_folder.Write("f", text);
        EXPECT_EQ(0, FMSeek(m_file, 0, kFromStart));
        EXPECT_EQ(4, FMRead(m_file, 100, &m_count, m_buffer));
        EXPECT_EQ(text, std::string(m_buffer, m_count));
        EXPECT_EQ(0, FMSeek(m_file, 0, kFromStart));
    }
    EXPECT_EQ(0, FMClose(m_file));
}

TEST_F(FileManagerTest, PartsOfAProgramFindWhatOthersWrite) {
    m_folder.Write("f", "0123456789");
    File other;
    ASSERT_EQ(0, FMOpen(&m_file, At("f"), kOpenReadWrite, kDenyNeither));
    ASSERT_EQ(0, FMOpen(&other, At("f"), kOpenWriteOnly, kDenyNeither));
    EXPECT_EQ(0, FMRead(m_file, 2, nullptr, m_buffer));
    EXPECT_EQ(0, FMWrite(other, 4, nullptr, "abcd"));
    EXPECT_EQ(0, FMRead(m_file, 3, nullptr, m_buffer + 2));
    EXPECT_STREQ("01cd4", m_buffer);
    for (const char* const digit : {"1", "2", "3", "4"}) {
        // Odd digits go through other, even ones through m_file. Each must find the end behind the
        // byte the other handle has just added, or it would overwrite it.
        const File turn = *digit % 2 ? other : m_file;
        EXPECT_EQ(0, FMSeek(turn, 0, kFromEnd));
        EXPECT_EQ(0, FMWrite(turn, 1, nullptr, digit));
    }
    EXPECT_EQ(0, FMClose(other));
    EXPECT_EQ(0, FMClose(m_file));
    EXPECT_EQ("abcd4567891234", m_folder.Read("f"));
}

TEST_F(FileManagerTest, ADeviceAnswersWhatItIsAsked) {
    const int terminal = posix_openpt(O_RDWR | O_NOCTTY);
    ASSERT_EQ(0, grantpt(terminal) | unlockpt(terminal));
    termios raw;
    tcgetattr(terminal, &raw);
    // Raw mode keeps the terminal from waiting for whole lines, echoing or changing bytes.
    cfmakeraw(&raw);
    tcsetattr(terminal, TCSANOW, &raw);
    ASSERT_EQ(0, FMOpen(&m_file, AutoPath(P(ptsname(terminal))), kOpenReadWrite, kDenyNeither));
    EXPECT_EQ(6, write(terminal, "answer", 6));
    EXPECT_EQ(0, FMRead(m_file, 2, nullptr, m_buffer));
    // Four bytes of the answer are still unread and may wait in a buffer. A plain file could be
    // read again after the write, but a device gives its bytes only once.
    EXPECT_EQ(0, FMWrite(m_file, 3, nullptr, "ask"));
    char question[8] = {};
    EXPECT_EQ(3, read(terminal, question, sizeof question)) << "at once";
    EXPECT_EQ(0, FMRead(m_file, 4, nullptr, m_buffer + 2));
    EXPECT_STREQ("answer", m_buffer) << "nothing that had come was lost";
    EXPECT_EQ(0, FMClose(m_file));
    close(terminal);
}

// The child leads a new session without a terminal. A terminal that such a leader opens without
// O_NOCTTY becomes the session's own; /dev/tty could then be opened, which gives 3. Codes 1 and 2
// tell of a failed set-up or open.
TEST_F(FileManagerTest, ADeviceDoesNotBecomeTheTerminalOfAService) {  // which would end with it
    EXPECT_EXIT(
        {
            setsid();
            const int terminal = posix_openpt(O_RDWR | O_NOCTTY);
            if (grantpt(terminal) | unlockpt(terminal)) _exit(1);
            if (FMOpen(&m_file, AutoPath(P(ptsname(terminal))), kOpenReadWrite, kDenyNeither)) _exit(2);
            _exit(open("/dev/tty", O_RDWR | O_CLOEXEC) < 0 ? 0 : 3);
        },
        testing::ExitedWithCode(0), "");
}

// Others follow a log, and a service is ended by a signal.
TEST_F(FileManagerTest, WhatIsWrittenToAnOpenFileIsInIt) {
    ASSERT_EQ(0, FCreate(&m_file, At("f"), 0600, kOpenReadWrite, kDenyNeither, nullptr));
    std::string all;
    for (const char* const line : {"first\n", "second\n", "third\n"}) {
        EXPECT_EQ(0, FMWrite(m_file, static_cast<int32_t>(std::strlen(line)), nullptr, line));
        all += line;
        // Nobody flushes here, so the bytes have to get out by themselves, within 2000 * 5 ms = 10
        // s.
        for (int i = 0; i < 2000 && m_folder.Read("f") != all; i++) ThSleep(5);
        EXPECT_EQ(all, m_folder.Read("f"));
    }
    const pid_t child = fork();
    if (!child) {
        FMWrite(m_file, 5, nullptr, "last\n");
        // SIGKILL runs no exit handlers, so the line must have left the process's memory before
        // this.
        _exit(std::raise(SIGKILL));
    }
    waitpid(child, nullptr, 0);
    EXPECT_EQ(all + "last\n", m_folder.Read("f"));
    EXPECT_EQ(0, FMClose(m_file));
}

TEST_F(FileManagerTest, AHostMayEndWithoutClosingItsFiles) {
    // Exit handlers run but nobody calls FMClose, so bytes still held have to be written on the
    // way out.
    EXPECT_EXIT(
        {
            FCreate(&m_file, At("f"), 0600, kOpenReadWrite, kDenyReadWrite, nullptr);
            FMWrite(m_file, 4, nullptr, "text");
            std::exit(0);
        },
        testing::ExitedWithCode(0), "");
    EXPECT_EQ("text", m_folder.Read("f"));
}

// Services start programs while they write their logs.
TEST_F(FileManagerTest, AChildDoesNotWriteWhatItsParentHasWritten) {
    for (const bool closes : {false, true}) {
        ASSERT_EQ(0, FCreateAlways(&m_file, At("f"), 0600, kOpenReadWrite, kDenyNeither, nullptr));
        EXPECT_EQ(0, FMWrite(m_file, 5, nullptr, "early"));
        // The child gets a copy of the memory, in which early may still be unwritten. It ends only
        // after later is in the file, so writing that copy at close or exit would bring early
        // back.
        const pid_t child = fork();
        if (!child) {
            for (int i = 0; i < 2000 && m_folder.Read("f") != "later"; i++) ThSleep(5);
            if (closes) FMClose(m_file);
            std::exit(0);
        }
        EXPECT_EQ(0, FMSeek(m_file, 0, kFromStart));
        EXPECT_EQ(0, FMWrite(m_file, 5, nullptr, "later"));
        EXPECT_EQ(0, FMClose(m_file));
        waitpid(child, nullptr, 0);
        EXPECT_EQ("later", m_folder.Read("f")) << closes;
    }
}

// Its other threads go on writing until the very end.
using FileManagerThread = FileManagerTest;
TEST_F(FileManagerThread, WhatWasWrittenBeforeTheEndIsInTheFile) {
    ASSERT_EQ(0, FCreate(&m_file, At("f"), 0600, kOpenReadWrite, kDenyNeither, nullptr));
    std::atomic<uint32_t> written = 0;
    std::atomic<bool> ends = false;
    std::thread writer([&] {
        // Counts only after FMWrite has returned, so written never runs ahead of what was
        // accepted. A flush beside the running writer must put at least the bytes counted before
        // it into the file.
        for (; !ends; written += 50) FMWrite(m_file, 50, nullptr, m_buffer);
    });
    for (int round = 0; round < 300; round++) {
        const uint32_t before = written;
        FlushOpenFiles(nullptr);
        EXPECT_LE(before, std::filesystem::file_size(m_folder / "f"));
    }
    ends = true;
    writer.join();
    EXPECT_EQ(0, FMClose(m_file));
}

TEST_F(FileManagerThread, ASilentDiskHoldsUpNoOthers) {
    File silent = nullptr, other = nullptr;
    ASSERT_EQ(0, FCreate(&m_file, At("log"), 0600, kOpenReadWrite, kDenyNeither, nullptr));
    ASSERT_EQ(0, FCreate(&silent, At("silent"), 0600, kOpenReadWrite, kDenyNeither, nullptr));
    gSilent = FDescriptor(silent);
    EXPECT_EQ(0, FMWrite(silent, 4, nullptr, "text"));
    // FMWrite has returned, so the bytes are written by another thread. This waits until that
    // thread hangs in pwrite; only then do the next calls run beside a blocked write.
    gWaits.wait(false);
    EXPECT_EQ(0, FMWrite(m_file, 5, nullptr, "line\n"));
    EXPECT_EQ("line\n", m_folder.Read("log"));
    EXPECT_EQ(0, FMOpen(&other, At("log"), kOpenReadWrite, kDenyReadWrite));
    EXPECT_EQ(0, FMClose(other));
    // The new value ends the wait in pwrite, and the notification wakes the thread to look at it;
    // the close needs that write to finish.
    gSilent = -1;
    gSilent.notify_all();
    EXPECT_EQ(0, FMClose(silent));
    EXPECT_EQ("text", m_folder.Read("silent"));
    EXPECT_EQ(0, FMClose(m_file));
}

TEST_F(FileManagerTest, WhoOpensAFileFindsWhatWasJustWritten) {
    File reader = nullptr;
    FInfoRec info;
    ASSERT_EQ(0, FCreate(&m_file, At("f"), 0600, kOpenReadWrite, kDenyNeither, nullptr));
    for (int32_t size = 1; size < 100; size++) {
        EXPECT_EQ(0, FMWrite(m_file, 1, nullptr, "x"));
        // Odd sizes are checked by name with FGetInfo, even ones through a second open. Either has
        // to see the byte m_file wrote a moment ago.
        if (size % 2) {
            EXPECT_EQ(0, FGetInfo(At("f"), &info));
            EXPECT_EQ(size, info.size);
        } else {
            ASSERT_EQ(0, FMOpen(&reader, At("f"), kOpenReadOnly, kDenyNeither));
            FMRead(reader, 200, &m_count, m_buffer);
            EXPECT_EQ(size, static_cast<int32_t>(m_count));
            EXPECT_EQ(0, FMClose(reader));
        }
    }
    EXPECT_EQ(0, FMClose(m_file));
}

TEST_F(FileManagerTest, AFullDiskIsTold) {
    const AutoPath full(P("/dev/full"));
    ASSERT_EQ(0, FMOpen(&m_file, full, kOpenWriteOnlyTruncate, kDenyNeither));
    const std::string text(100000, 'x');
    // /dev/full refuses all bytes with ENOSPC. Both the large write and the single byte below have
    // to report it in the call itself, not first at the close.
    EXPECT_EQ(9, FMWrite(m_file, 100000, &m_count, text.data()));
    FMClose(m_file);
    ASSERT_EQ(0, FMOpen(&m_file, full, kOpenWriteOnly, kDenyNeither));
    EXPECT_EQ(9, FMWrite(m_file, 1, &m_count, "x"));
    EXPECT_EQ(0, FMClose(m_file));
    EXPECT_EQ(9, ErrnoToMgErr(EDQUOT)) << "the user's share of it";
}

TEST_F(FileManagerTest, SetsTheRightsThatAreGiven) {
    m_folder.Write("f", "");
    chmod((m_folder / "f").c_str(), 04755);
    const uint32_t bits = 0640;
    EXPECT_EQ(0, FSetAccessRights(At("f"), nullptr, nullptr, &bits));
    // The setuid bit is not among the rights given and stays: 04755 becomes 04640.
    EXPECT_EQ(04640u, ModeOf("f"));
    EXPECT_EQ(6, FSetAccessRights(At("f"), nullptr, reinterpret_cast<ConstPStr>("\6nobody?"), &bits));
    uint8_t owner[256], group[256];
    uint32_t permissions;
    EXPECT_EQ(0, FGetAccessRights(At("f"), owner, group, &permissions));
    EXPECT_EQ(bits, permissions);
    EXPECT_EQ(7, FGetAccessRights(At("missing"), owner, group, &permissions));
    EXPECT_EQ(0, FSetAccessRights(At("f"), owner, group, nullptr));
    const mode_t mask = umask(027);
    // 0777 without the bits of 027 is 0750. The mask belongs to the whole process, so it is put
    // back.
    EXPECT_EQ(0750u, FGetDefPerm(0777));
    umask(mask);
}

// The engine's threads still use the numbers when a host has closed all descriptors, and a log is opened first.
TEST_F(FileManagerTest, WhatAHostHasClosedIsOpenedAgainInItsPlace) {
    const auto openAgain = [] {
        closefrom(3);  // as such a host does
        const auto openFor = [](OwnFile place) {
            return WithHighNumber(open("/dev/null", O_WRONLY | O_CLOEXEC), place);
        };
        constexpr OwnFile kPlaces[] = {OwnFile::kMainLoopWake, OwnFile::kSockets, OwnFile::kSocketsWake,
                                       OwnFile::kLogs};
        int before[std::size(kPlaces)], others = 0;
        for (size_t i = 0; i < std::size(kPlaces); i++) before[i] = openFor(kPlaces[i]);
        for (const int file : before) close(file);
        // Opens in reverse order, logs first. Were numbers given out in the order of opening, they
        // would now be swapped; each place has to get its earlier one. The mismatches are counted
        // into the exit code.
        for (size_t i = std::size(kPlaces); i-- > 0;) others += before[i] != openFor(kPlaces[i]);
        _exit(others);
    };
    EXPECT_EXIT(openAgain(), testing::ExitedWithCode(0), "");
}

}  // namespace
