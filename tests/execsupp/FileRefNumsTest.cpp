/*
 * Opens, shares and closes files through refnums and checks that nobody hangs and that written
 * data stays. A refnum is turned into a file for a single operation or held by an OpenFile for a
 * while, and RTFPClose ends it for all threads. The threaded tests use an atomic to bring a reader
 * or writer to the right point before the file is closed. Others fill a small disk, deny access to
 * other processes or end the process in the middle of writing.
 */
#include "execsupp/FileRefNums.h"

#include <sys/mman.h>

#include <atomic>
#include <chrono>
#include <future>
#include <thread>

#include "DebugCapture.h"
#include "execsupp/FileText.h"
#include "execsupp/Files.h"

namespace {

using FileRefNums = FileRoutines;

TEST_F(FileRefNums, OpenAsTheOperationSays) {
    m_folder.Write("old", "abc");
    std::filesystem::permissions(m_folder / "old", std::filesystem::perms(0640));
    mkdir((m_folder / "folder").c_str(), 0700);
    // The rows build on each other: old keeps its text through the refused and the plain openings
    // until the row that replaces it. A null in the last column means a folder, which has no text
    // to read.
    const struct { const char* name; uint16_t operation; MgErr expected; const char* contents; } cases[] = {
        {"none", kFileOpen, 7, ""},          {"none", kFileReplace, 7, ""},  {"old", kFileCreate, 10, "abc"},
        {"old", kFileOpen, 0, "abc"},        {"old", kFileOpenOrCreate, 0, "abc"}, {"new1", kFileCreate, 0, ""},
        {"new2", kFileOpenOrCreate, 0, ""},  {"old", kFileReplace, 0, ""},   {"folder", kFileOpen, 1059, nullptr},
        {"new3", kFileReplaceOrCreateAsked, 0, ""},
    };
    for (const auto& c : cases) {
        // The value is no valid refnum, so one that a refused opening leaves untouched doesn't
        // pass as open.
        MagicCookie refnum = 99;
        EXPECT_EQ(c.expected, RTFPOpen(At(c.name), c.operation, 0, kDenyNeither, nullptr, 0, &refnum, 0, nullptr))
            << c.name << c.operation;
        EXPECT_EQ(!c.expected, FIsARefNum(refnum)) << c.name;
        EXPECT_EQ(c.expected ? 1 : 0, RTFPClose(refnum));
        if (c.contents) { EXPECT_EQ(c.contents, m_folder.Read(c.name)); }
    }
    // Replacing has emptied the file but has not made a new one with default permissions.
    EXPECT_EQ(std::filesystem::perms(0640), std::filesystem::status(m_folder / "old").permissions());
    MagicCookie refnum;
    EXPECT_EQ(1430, FPOpenFilePrim(AutoPath(P("relative")), 0, 0, &refnum, 0));
    EXPECT_EQ(1, FPOpenFilePrim(At("old"), 0, 8, &refnum, 0));
    EXPECT_EQ(0, FPOpenFilePrim(At("old"), 0, 0, nullptr, 0));  // only asks
}

TEST_F(FileRefNums, TellTheirPathWhileSomebodyReads) {
    const MagicCookie refnum = Open("f");
    // The future of an async call waits for its thread when it is destroyed. Declared out here it
    // does so after the reading has ended, so a question that got stuck fails the test instead of
    // hanging it.
    std::future<std::string> asked;
    {
        const OpenFile reading(refnum);
        asked = std::async(std::launch::async, [&] {
            AutoPath path;
            FPRefnumToPath(refnum, path.Var());
            return std::string(TextOf(*path.Get()));
        });
        EXPECT_EQ(std::future_status::ready, asked.wait_for(std::chrono::seconds(10)));
    }
    EXPECT_EQ(m_folder / "f", asked.get());
    EXPECT_EQ(0, RTFPClose(refnum));
}

TEST_F(FileRefNums, KnowTheirFile) {
    const MagicCookie refnum = Open("f");
    AutoPath path;
    EXPECT_EQ(0, FPRefnumToPath(refnum, path.Var()));
    EXPECT_EQ(m_folder / "f", TextOf(*path.Get()));
    LongText text;
    // The error is handed back unchanged, and the text becomes the path that belongs to the
    // refnum.
    EXPECT_EQ(6, SetFileIOErrorText(text.Var(), refnum, nullptr, 6));
    EXPECT_EQ(m_folder / "f", text.Str());
    EXPECT_EQ(1, FPIsARefnumDSP(nullptr, refnum, 2, 0));
    EXPECT_EQ(0, RTFPClose(refnum));
    EXPECT_EQ(0, FPIsARefnumDSP(nullptr, refnum, 2, 0));
    // For a closed refnum this one answers 0 and gives no path, while FRefNumToPath below reports
    // 1.
    EXPECT_EQ(0, FPRefnumToPath(refnum, path.Var()));
    EXPECT_FALSE(FIsAPath(path));
    EXPECT_EQ(1, FRefNumToPath(refnum, path));
    File file;
    EXPECT_EQ(0, FMOpen(&file, At("f"), kOpenReadOnly, kDenyNeither));
    MagicCookie lent;
    EXPECT_EQ(0, FNewRefNum(At("f"), file, &lent));  // and not given back
    EXPECT_EQ(0, FMClose(file));
    // Without an error the text is left alone, so it still holds the path from above. An error
    // without refnum or path clears it.
    EXPECT_EQ(0, SetFileIOErrorText(text.Var(), 0, nullptr, 0));
    EXPECT_TRUE(text.Get());
    EXPECT_EQ(7, SetFileIOErrorText(text.Var(), 0, nullptr, 7));
    EXPECT_FALSE(text.Get());
}

TEST_F(FileRefNums, DenyingAccessKeepsContentsAndPosition) {
    // Opening with this mode empties the file. If access is denied by opening it again, the same
    // mode must not be used, or "abc" would be lost.
    const MagicCookie refnum = Open("f", kFileOpenOrCreate, kOpenWriteOnlyTruncate);
    File file;
    EXPECT_EQ(0, FRefNumToFD(refnum, &file));
    EXPECT_EQ(0, FMWrite(file, 3, nullptr, "abc"));
    EXPECT_EQ(1, FPDenyAccess(refnum, 3));
    EXPECT_EQ(0, FPDenyAccess(refnum, kDenyReadWrite));
    // The file is asked for again, as denying access may have put another one behind the refnum.
    // The "d" has to land at position 3.
    EXPECT_EQ(0, FRefNumToFD(refnum, &file));
    EXPECT_EQ(0, FMWrite(file, 1, nullptr, "d"));
    EXPECT_EQ(0, FPFlush(refnum));
    EXPECT_EQ("abcd", m_folder.Read("f"));
    const MagicCookie again = Open("f");
    EXPECT_EQ(0, FPDenyAccess(again, kDenyReadWrite)) << "it keeps out other processes";
    EXPECT_EQ(0, RTFPClose(again));
    // Without its name the file can't be found again, so the change is refused, but the refnum
    // stays valid and can be closed.
    unlink((m_folder / "f").c_str());
    EXPECT_EQ(7, FPDenyAccess(refnum, kDenyNeither));
    EXPECT_EQ(0, RTFPClose(refnum));
}

TEST_F(FileRefNums, ClosingTellsOfAFullDisk) {
    const SmallDisk disk(m_folder / "disk");
    if (!disk.IsMounted()) GTEST_SKIP() << "only root can mount a disk";
    m_folder.Write("disk/filler", std::string(60000, 'x'));
    const MagicCookie refnum = Open("disk/f");
    File file;
    EXPECT_EQ(0, FRefNumToFD(refnum, &file));
    const std::string small(1000, 'y');  // stays in memory until later
    MgErr err = kErrNone;
    for (int i = 0; i < 10 && !err; i++) err = FMWrite(file, 1000, nullptr, small.data());
    const MgErr closed = RTFPClose(refnum);
    // The disk may refuse a write or only the closing. Either way the first error has to be the
    // one for a full disk.
    EXPECT_EQ(9, err ? err : closed);
    EXPECT_FALSE(FIsARefNum(refnum));
}

// Programs that open a file for each record write it once more when the disk was full.
TEST_F(FileRefNums, ARecordThatWasRefusedAtClosingLeavesNoHalf) {
    const SmallDisk disk(m_folder / "disk");
    if (!disk.IsMounted()) GTEST_SKIP() << "only root can mount a disk";
    m_folder.Write("disk/filler", std::string(60000, 'x'));
    // If a page has 4096 bytes, 136 records take 4080 of them, so the next one finds room for 16
    // of its 30 bytes and is cut there when no further page is left.
    const std::string record(30, 'y');  // which doesn't end where a page of the disk does
    const auto append = [&] {
        const MagicCookie refnum = Open("disk/f");
        File file;
        EXPECT_EQ(0, FRefNumToFD(refnum, &file));
        EXPECT_EQ(0, FMSeek(file, 0, kFromEnd));
        const MgErr err = FMWrite(file, static_cast<uint32_t>(record.size()), nullptr, record.data());
        const MgErr closed = RTFPClose(refnum);
        return err ? err : closed;
    };
    size_t written = 0;
    MgErr err = kErrNone;
    // The limit ends the loop if the disk never gets full.
    while (!err && written < 10000) {
        err = append();
        if (!err) written++;
    }
    EXPECT_EQ(9, err);
    // The refused record must not leave a part behind, or the one appended later would start in
    // the middle of a line.
    EXPECT_EQ(written * record.size(), m_folder.Read("disk/f").size());
    unlink((m_folder / "disk/filler").c_str());
    EXPECT_EQ(0, append());
    EXPECT_EQ((written + 1) * record.size(), m_folder.Read("disk/f").size());
}

TEST_F(FileRefNums, AFileThatOthersDeleteMeanwhileIsMadeAnew) {
    PlainArray<uint8_t> bytes({20}, std::vector<uint8_t>(20, 'z'));
    std::atomic<bool> ends{false};
    // The file can vanish between any two steps of a write by path, for instance after it was
    // found and before it is opened. None of the writes may fail for that.
    std::thread others([&] {
        while (!ends) unlink((m_folder / "f").c_str());
    });
    for (int i = 0; i < 1000; i++)
        EXPECT_EQ(0, FPWriteBinary(AsFile(At("f")), 1, bytes.Var(), &m_map, Type("array u8"), nullptr, 0, 0));
    ends = true;
    others.join();
}

// A file that is closed while another thread works with it.
using FileRefNumsThread = FileRoutines;
TEST_F(FileRefNumsThread, ClosingEndsTheWaitForAPipe) {
    ASSERT_EQ(0, mkfifo((m_folder / "pipe").c_str(), 0600));
    const int other = open((m_folder / "pipe").c_str(), O_RDWR);  // so that it never ends
    const MagicCookie refnum = Open("pipe", kFileOpen, kOpenReadOnly);
    EXPECT_EQ(3, write(other, "abc", 3));
    std::atomic<int> ready = 0;
    std::thread reader([&] {
        const OpenFile file(refnum);
        char bytes[10] = {};
        uint32_t got;
        ready = 1;
        // Ten bytes are asked for and three are there, so the read waits for the rest until the
        // file is closed. It then answers 1 but still hands over the three.
        EXPECT_EQ(1, FMRead(file.Get(), 10, &got, bytes));
        EXPECT_EQ("abc", std::string(bytes, got));
    });
    while (!ready) std::this_thread::yield();
    EXPECT_EQ(0, RTFPClose(refnum));
    EXPECT_FALSE(FIsARefNum(refnum));
    reader.join();
    close(other);
}

TEST_F(FileRefNumsThread, ClosingEndsAWaitThatBeginsJustThen) {
    ASSERT_EQ(0, mkfifo((m_folder / "pipe").c_str(), 0600));
    const int other = open((m_folder / "pipe").c_str(), O_RDWR);
    for (int round = 0; round < 60 && !HasFailure(); round++) {
        const MagicCookie refnum = Open("pipe", kFileOpen, kOpenReadOnly);
        std::atomic<int> ready = 0;
        std::thread reader([&] {
            char byte;
            // The reader reports 1 when it runs, and the closing thread sets 2, so opening and
            // closing start at nearly the same moment.
            ready = 1;
            while (ready < 2) std::this_thread::yield();
            const OpenFile file(refnum);
            // If closing came first there is no file to read. Otherwise the read waits at an empty
            // pipe and closing has to end it.
            if (file) FMRead(file.Get(), 1, nullptr, &byte);
        });
        while (!ready) std::this_thread::yield();
        std::future<MgErr> closed = std::async(std::launch::async, [&] {
            ready = 2;
            return RTFPClose(refnum);
        });
        EXPECT_EQ(std::future_status::ready, closed.wait_for(std::chrono::seconds(20))) << "round " << round;
        // After a failure one byte goes into the pipe to wake the reader, so that the threads end
        // and the test can report instead of hanging.
        if (HasFailure()) {
            EXPECT_EQ(1, write(other, "x", 1));
        }
        EXPECT_EQ(0, closed.get());
        reader.join();
    }
    close(other);
}

TEST_F(FileRefNumsThread, ClosingWaitsForThoseWhoUseTheFile) {
    for (int round = 0; round < 20; round++) {
        const MagicCookie refnum = Open("f");
        std::atomic<int> ready = 0;
        const auto write = [&] {
            ready++;
            // Each round takes the file anew and lets it go after one write. The loop ends as soon
            // as the refnum is closed, and no write that has begun may fail.
            for (;;) {
                const OpenFile file(refnum);
                if (!file) return;
                EXPECT_EQ(0, FMWrite(file.Get(), 3, nullptr, "abc"));
            }
        };
        std::thread first(write), second(write);
        while (ready < 2) std::this_thread::yield();
        EXPECT_EQ(0, RTFPClose(refnum));
        first.join();
        second.join();
    }
    // Each write is whole or not there at all, so the size is a multiple of 3.
    EXPECT_EQ(0u, m_folder.Read("f").size() % 3);
}

TEST_F(FileRefNums, WhatIsWrittenWhileTheProcessEndsStays) {
    // Shared memory lets the parent see the count of the child after fork; an ordinary variable
    // would be a separate copy.
    void* const page = mmap(nullptr, 4096, PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0);
    ASSERT_NE(MAP_FAILED, page);
    auto& written = *new (page) std::atomic<uint32_t>(0);
    for (int run = 0; run < 8; run++) {
        written = 0;
        const pid_t child = fork();
        if (!child) {
            // Each run empties the file first, so the size checked below comes from this run
            // alone.
            const MagicCookie refnum = Open("f", kFileReplaceOrCreate);
            std::thread([&] {
                const LongText text("abc");
                const LStrHandle data = text.Get();
                while (!FPWriteTextToByteStream(refnum, &data, GetStringTDR(), false)) written++;
                // When writing is refused the thread just stays, and the process ends through the
                // exit of the main thread.
                for (;;) pause();
            }).detach();
            while (written < 100) usleep(100);
            // Unlike _exit this runs the exit handlers, and it does so while the other thread is
            // still writing.
            exit(0);
        }
        int status = -1;
        waitpid(child, &status, 0);
        EXPECT_EQ(0, status);
        // The count rises after a write was answered with success, so the file may hold more than
        // is counted but never less: 100 writes need at least 300 bytes.
        EXPECT_LE(3 * written, m_folder.Read("f").size());
    }
    munmap(page, 4096);
}

}  // namespace
