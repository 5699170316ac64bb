/*
 * Checks reading and writing files through buffers, through plain calls that mix both, and the
 * listing of folders. An input buffer may read ahead, but when it is destroyed it leaves the
 * file's position behind the last byte consumed. An output buffer shows its result, and its first
 * error, when it is closed. Errors are compared by number: 4 for reading past the end, 7 for what
 * isn't found, 9 for a full disk.
 */
#include "mgcore/FileBuffers.h"

#include <cstring>

#include "DebugCapture.h"
#include "FilesForTests.h"
#include "mgcore/BinData.h"

using namespace std::string_literals;

namespace {

class FileBuffersTest : public testing::Test {
protected:
    // The caller owns the file and must close it.
    File Open(const std::string& name, uint32_t mode = kOpenReadWrite) const {
        File file = nullptr;
        EXPECT_EQ(0, FMOpen(&file, AutoPath(P(m_folder / name)), mode, kDenyNeither));
        return file;
    }
    static uint64_t Position(File file) {
        // Starts with a value that no test expects, so that a call which sets nothing is noticed.
        uint64_t position = 99;
        EXPECT_EQ(0, FMTell64(file, &position));
        return position;
    }
    TempFolder m_folder;
};

std::string Text(const uint8_t* bytes, size_t count) { return bytes ? std::string(bytes, bytes + count) : "(null)"; }

TEST_F(FileBuffersTest, ReadsAndLeavesTheFileBehindWhatWasConsumed) {
    m_folder.Write("f", "abcdef" + std::string(5000, 'x'));
    const File file = Open("f");
    {
        FileInputBuf in(file);
        MgErr err;
        size_t got;
        EXPECT_EQ(5006u, in.Size());
        EXPECT_EQ("abc", Text(in.GetBytes(3, &err, nullptr, true), 3));  // only looks
        EXPECT_EQ(0u, in.Position());
        EXPECT_EQ("ab", Text(in.GetBytes(2, &err), 2));
        EXPECT_EQ("cdef", Text(in.GetBytes(4, &err), 4));
        EXPECT_EQ(5000u, in.BytesLeft());
        // 4990 bytes are looked at but not consumed, so the position stays at 6 here and also in
        // the file once the buffer is gone.
        EXPECT_TRUE(in.GetBytes(4990, &err, &got, true));
        EXPECT_EQ(6u, in.Position());
    }
    EXPECT_EQ(6u, Position(file));
    {
        DebugCapture capture;
        // Starts where the first buffer stopped, with 5000 bytes left. After 4999 of them a
        // request for 9 yields the last one without an error, as its count is asked for.
        FileInputBuf in(file);
        MgErr err;
        size_t got;
        EXPECT_TRUE(in.GetBytes(4999, &err));
        EXPECT_EQ("x", Text(in.GetBytes(9, &err, &got), 1));
        EXPECT_EQ(1u, got);
        EXPECT_EQ(0, err);
        EXPECT_FALSE(in.GetBytes(1, &err));
        EXPECT_EQ(4, err);
        EXPECT_EQ(0u, in.Size());
    }
    // The buffers were given an open file and leave the closing to its owner.
    EXPECT_EQ(0, FMClose(file));
}

TEST_F(FileBuffersTest, AHugeCountTakesNoMoreMemoryThanTheFileHas) {
    m_folder.Write("f", "abcdef");
    DebugCapture capture;
    FileInputBuf in(AutoPath(P(m_folder / "f")));
    MgErr err;
    // 2^46 bytes are 64 TiB. The error must be the one for the end of the file, not one for lack
    // of memory.
    EXPECT_FALSE(in.GetBytes(size_t{1} << 46, &err));
    EXPECT_EQ(4, err);
    // The constructor can't return the error of opening, so the first read reports it.
    FileInputBuf missing(AutoPath(P(m_folder / "g")));
    EXPECT_FALSE(missing.GetBytes(1, &err));
    EXPECT_EQ(7, err);
}

TEST_F(FileBuffersTest, WritesWhatWasReserved) {
    const std::string large(100000, 'y');
    FileOutputBuf out(AutoPath(P(m_folder / "f")));
    BinDataWriter writer(&out, GetSwappingEndianizer());
    // Written with the high byte first, as 1 and then 2.
    writer.WriteUInt16(0x0102);
    writer.WriteBytes(large.data(), large.size());
    writer.WriteUInt8(3);
    EXPECT_EQ(100003u, out.Count());
    EXPECT_EQ(0, out.Close());
    EXPECT_EQ("\1\2" + large + "\3", m_folder.Read("f"));
}

TEST_F(FileBuffersTest, AFullDiskIsReported) {
    const SmallDisk disk(m_folder / "disk");
    if (!disk.IsMounted()) GTEST_SKIP() << "only root can mount a disk";
    DebugCapture capture;
    m_folder.Write("disk/f", "old");
    FileOutputBuf out(AutoPath(P(m_folder / "disk/f")));
    BinDataWriter writer(&out, GetSwappingEndianizer());
    const std::string block(3000, 'y');
    // 90000 bytes go to a disk of 65536. Errors on the way aren't looked at, because Close returns
    // them.
    for (int i = 0; i < 30; i++) writer.WriteBytes(block.data(), block.size());
    EXPECT_EQ(9, out.Close());
    // The old text survives, so new bytes must not replace the file's content before all of them
    // are written.
    EXPECT_EQ("old", m_folder.Read("disk/f"));
}

TEST_F(FileBuffersTest, FilesCanBeReadAndWrittenInTurns) {
    m_folder.Write("f", "0123456789");
    const File file = Open("f");
    char two[3] = {};
    size_t got;
    // Reading and writing share one position: 2 bytes read, "ab" over 2 and 3, which leaves 10 - 4
    // = 6, "45" read, "cd" over 6 and 7. Bytes read ahead must not shift the place of the next
    // write.
    EXPECT_EQ(0, ReadFromFile(file, two, 2, &got));
    EXPECT_EQ(0, WriteToFile(file, "ab", 2));
    EXPECT_EQ(6u, BytesLeftInFile(file));
    EXPECT_EQ(0, ReadFromFile(file, two, 2, &got));
    EXPECT_STREQ("45", two);
    EXPECT_EQ(0, WriteToFile(file, "cd", 2));
    // Only "89" is left. Unlike GetBytes with a count, this call reports the end and still says
    // how much it read.
    EXPECT_EQ(4, ReadFromFile(file, two, 3, &got));
    EXPECT_EQ(2u, got);
    EXPECT_EQ(0, FMClose(file));
    EXPECT_EQ("01ab45cd89", m_folder.Read("f"));
}

struct Listing {
    // The names start with a 4-byte count, which Names() skips, followed by Pascal strings. An
    // entry takes 8 bytes, and Flags() shows the first byte of each.
    AutoDSHandle<> names{DSNewHandle(4)}, entries{DSNewHandle(0)};
    std::string Names() const { return std::string(*names + 4, *names + DSGetHandleSize(names.Get())); }
    std::string Flags() const {
        std::string flags;
        for (int64_t at = 0; at < DSGetHandleSize(entries.Get()); at += 8)
            flags += std::to_string((*entries)[at]) + ' ';
        return flags;
    }
};

TEST_F(FileBuffersTest, ListsFolders) {
    for (const char* name : {"b", "a.txt", ".hidden"}) m_folder.Write(name, "");
    mkdir((m_folder / "d").c_str(), 0700);
    symlink("d", (m_folder / "e").c_str());
    symlink("nowhere", (m_folder / "lost").c_str());
    Listing all, some;
    const AutoPath folder(P(m_folder.Path()));
    EXPECT_EQ(0, FListDir(folder, all.names.Get(), all.entries.Get()));
    EXPECT_EQ("\7.hidden\5a.txt\1b\1d\1e\4lost", all.Names());
    // In the order of the names: files have 1 and folders 0, a link adds 4 and a leading dot adds
    // 8. So ".hidden" is 1 + 8, "e" a link to a folder, and "lost", which leads nowhere, is 1 + 4.
    EXPECT_EQ("9 1 1 0 4 5 ", all.Flags());
    EXPECT_EQ(0, FListDirPattern(folder, some.names.Get(), nullptr, 0, reinterpret_cast<ConstPStr>("\5*.txt")));
    EXPECT_EQ("\5a.txt", some.Names());
    // A file can't be listed and gives 7; a path that isn't absolute gives 1.
    EXPECT_EQ(7, FListDir(AutoPath(P(m_folder / "b")), some.names.Get(), nullptr));
    EXPECT_EQ(1, FListDir(AutoPath(P("b")), some.names.Get(), nullptr));
}

}  // namespace
