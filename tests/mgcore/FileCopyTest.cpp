/*
 * Checks copying, moving, replacing and removing files and making folders, above all that no step
 * loses data. FCopy and FMove refuse a name that is taken, with error 10, while FCopyThenRemove
 * replaces its target. The tests set up files, links and pipes through the system, call one
 * operation and then look at what is left on both sides. A renameat2 of the test's own and a small
 * disk bring about the cases that an ordinary disk doesn't show.
 */
#include <sys/stat.h>
#include <sys/syscall.h>

#include <barrier>
#include <cerrno>
#include <thread>

#include "DebugCapture.h"
#include "FilesForTests.h"
#include "mgcore/FileReplacement.h"

static bool gKnowsNoFlags;  // as disks of other machines
// Being defined in the program, this is called in place of the C library's function of the same
// name. It passes the call to the kernel, except that with gKnowsNoFlags set it answers a call
// with flags as a file system does that doesn't support them.
extern "C" int renameat2(int fromFolder, const char* from, int toFolder, const char* to, unsigned flags) noexcept {
    if (gKnowsNoFlags && flags) return errno = EINVAL, -1;
    return static_cast<int>(syscall(SYS_renameat2, fromFolder, from, toFolder, to, flags));
}

namespace {

class FileCopyTest : public testing::Test {
protected:
    AutoPath At(const std::string& name) const { return AutoPath(P(m_folder / name)); }
    TempFolder m_folder;
};

TEST_F(FileCopyTest, CopiesToAFreeNameOnly) {
    const std::string text(300000, 'x');
    m_folder.Write("a", text);
    chmod((m_folder / "a").c_str(), 0640);
    // The first time is that of the last access, the second that of the last change, which the
    // copy must take over.
    const timespec times[2] = {{1000, 0}, {2000, 5}};
    utimensat(AT_FDCWD, (m_folder / "a").c_str(), times, 0);
    EXPECT_EQ(0, FCopy(At("a"), At("b")));
    EXPECT_EQ(text, m_folder.Read("b"));
    struct stat status;
    ASSERT_EQ(0, stat((m_folder / "b").c_str(), &status));
    EXPECT_EQ(0640u, status.st_mode & 07777);
    EXPECT_EQ(2000, status.st_mtim.tv_sec);
    m_folder.Write("c", "kept");
    // Without the right to read, the file still has to be recognized as taken.
    chmod((m_folder / "c").c_str(), 0200);
    symlink("nowhere", (m_folder / "link").c_str());
    mkfifo((m_folder / "pipe").c_str(), 0600);
    // The file itself, an unreadable file, a link that leads nowhere and a pipe all count as
    // taken. The pipe must not be opened to find out, as that can wait for someone at its other
    // end.
    for (const char* taken : {"a", "c", "link", "pipe"}) EXPECT_EQ(10, FCopy(At("a"), At(taken))) << taken;
    EXPECT_EQ("kept", m_folder.Read("c"));
    for (const char* noData : {"pipe", "."}) EXPECT_EQ(6, FCopy(At(noData), At("new"))) << noData;
    EXPECT_EQ(7, FCopy(At("missing"), At("new")));
    // None of the failed copies may leave an empty file behind.
    EXPECT_EQ(0, FExists(At("new")));
    // Files in /proc give their size as 0 and have text all the same, so a copy must read to the
    // end and not rely on the size.
    EXPECT_EQ(0, FCopy(AutoPath(P("/proc/self/status")), At("status"))) << "its size is 0";
    EXPECT_NE("", m_folder.Read("status"));
}

TEST_F(FileCopyTest, MovesWithoutReplacing) {
    m_folder.Write("a", "text");
    m_folder.Write("taken", "kept");
    EXPECT_EQ(10, FMove(At("a"), At("taken")));
    EXPECT_EQ(10, FMove(At("a"), At("a")));
    EXPECT_EQ("kept", m_folder.Read("taken"));
    EXPECT_EQ(0, FMove(At("a"), At("b")));
    EXPECT_EQ(7, FMove(At("a"), At("c")));
    symlink("target", (m_folder / "link").c_str());
    // A link that leads nowhere is followed here, while FCopy treats it as a taken name. If it
    // leads to a file, as "other" does, the name is taken for FMove too.
    EXPECT_EQ(0, FMove(At("b"), At("link")));
    EXPECT_EQ("text", m_folder.Read("target")) << "the file lies where the link leads";
    symlink("taken", (m_folder / "other").c_str());
    EXPECT_EQ(10, FMove(At("target"), At("other")));
    EXPECT_EQ("kept", m_folder.Read("taken"));
}

TEST_F(FileCopyTest, OfTwoWhoMoveFilesToOneNameOneIsTold) {
    // Makes FMove do without the flag that forbids replacing, so it has to keep the promise by
    // other means.
    gKnowsNoFlags = true;
    for (int round = 0; round < 50; round++) {
        MgErr errors[2];
        std::barrier both(2);
        const auto move = [&](int i) {
            const std::string name = m_folder.Write(std::to_string(i), std::to_string(i));
            const AutoPath from(P(name)), to = At("to");
            // Both threads wait here until the other is ready, so that their moves really overlap.
            both.arrive_and_wait();
            errors[i] = FMove(from, to);
        };
        std::thread other(move, 1);
        move(0);
        other.join();
        // One success and one refusal, 0 + 10. Two successes would mean that one file had replaced
        // the other unnoticed.
        ASSERT_EQ(10, errors[0] + errors[1]);
        // If thread 0 has an error, the file of thread 1 must be there, and the other way round.
        EXPECT_EQ(errors[0] ? "1" : "0", m_folder.Read("to"));
        std::filesystem::remove(m_folder / "to");
    }
    // The other tests in this program go through the same renameat2 and need its flags again.
    gKnowsNoFlags = false;
}

// Two who change copies of one file: the clock of the machine that made it may have been ahead.
TEST_F(FileCopyTest, NobodyReplacesWhatOthersHaveReplacedWhateverItsDate) {
    m_folder.Write("file", "old");
    // The date is far in the future and in the last nanosecond of its second, so neither the clock
    // nor a higher nanosecond can mark a change.
    const timespec times[2] = {{4000000000, 0}, {4000000000, 999999999}};
    utimensat(AT_FDCWD, (m_folder / "file").c_str(), times, 0);
    const FileState known = FileState::Of(m_folder / "file");
    for (const char* text : {"one", "two"}) m_folder.Write(text, text);
    EXPECT_EQ(0, FCopyThenRemoveUnlessChanged(At("one"), At("file"), &known));
    // The state in "known" is from before the first replacement, so the second is refused with 5.
    // Both its source and the first one's text stay.
    EXPECT_EQ(5, FCopyThenRemoveUnlessChanged(At("two"), At("file"), &known));
    EXPECT_EQ("one", m_folder.Read("file"));
    EXPECT_EQ("two", m_folder.Read("two"));
}

// Programs copy and move files that they have open still.
TEST_F(FileCopyTest, TakesWhatWasJustWritten) {
    const SmallDisk disk(m_folder / "disk");
    const struct {
        MgErr (*change)(Path, Path);
        // Covers a copy in the same folder, a move to the small disk and a replacement, each while
        // the source is still open.
        const char* target;
    } cases[] = {{FCopy, "copy"}, {FMove, "disk/moved"}, {FCopyThenRemove, "changed"}};
    for (const auto& [change, target] : cases) {
        File file;
        uint32_t written;
        EXPECT_EQ(0, FCreateAlways(&file, At("f"), 0666, kOpenReadWrite, kDenyNeither, nullptr));
        EXPECT_EQ(0, FMWrite(file, 3, &written, "new"));
        EXPECT_EQ(0, change(At("f"), At(target)));
        EXPECT_EQ("new", m_folder.Read(target)) << target;
        // The file can still be closed properly after its name was moved or removed.
        EXPECT_EQ(0, FMClose(file));
    }
}

TEST_F(FileCopyTest, CopyThenRemoveKeepsOneOfTheFiles) {
    m_folder.Write("a", "new");
    // The old text is longer, so a replacement that only wrote over its beginning would leave a
    // rest.
    m_folder.Write("b", "old and longer");
    EXPECT_EQ(0, FCopyThenRemove(At("a"), At("b")));
    EXPECT_EQ("new", m_folder.Read("b"));
    EXPECT_EQ(0, FExists(At("a")));
    link((m_folder / "b").c_str(), (m_folder / "same").c_str());
    // Both names belong to one file. Copying it onto itself could empty it, and removing the
    // source would then finish the loss, so the call is refused.
    EXPECT_EQ(10, FCopyThenRemove(At("b"), At("same")));
    EXPECT_EQ("new", m_folder.Read("b"));
    EXPECT_EQ(0, FCopyThenRemove(At("b"), At("made")));
    EXPECT_EQ("new", m_folder.Read("made"));
}

TEST_F(FileCopyTest, AFullDiskLosesNothing) {
    const SmallDisk disk(m_folder / "disk");
    if (!disk.IsMounted()) GTEST_SKIP() << "needs the right to mount";
    m_folder.Write("large", std::string(100000, 'x'));
    m_folder.Write("disk/there", "kept");
    // 100000 bytes don't fit on a disk of 65536. The old target must outlast the attempt.
    EXPECT_EQ(9, FCopyThenRemove(At("large"), At("disk/there")));
    EXPECT_EQ("kept", m_folder.Read("disk/there"));
    DebugCapture messages;
    for (MgErr (*change)(Path, Path) : {FCopy, FMove, FCopyThenRemove}) {
        EXPECT_EQ(9, change(At("large"), At("disk/new")));
        // No partly written target may remain, and the source is still there.
        EXPECT_EQ(0, FExists(At("disk/new")));
        EXPECT_EQ(1, FExists(At("large")));
    }
    // A rename can't cross file systems, so the move has to copy the file and then remove its
    // source.
    EXPECT_EQ(0, FMove(At("disk/there"), At("moved"))) << "across file systems";
    EXPECT_EQ("kept", m_folder.Read("moved"));
    EXPECT_EQ(0, FExists(At("disk/there")));
}

TEST_F(FileCopyTest, RemovesFilesLinksPipesAndEmptyFolders) {
    m_folder.Write("f", "text");
    symlink("f", (m_folder / "link").c_str());
    mkfifo((m_folder / "pipe").c_str(), 0600);
    EXPECT_EQ(0, FNewDir(At("folder"), 0777));
    m_folder.Write("folder/inside", "");
    // A folder with something in it is refused, not emptied.
    EXPECT_EQ(6, FRemove(At("folder")));
    EXPECT_EQ(0, FRemove(At("folder/inside")));
    // Removing the link must not touch the file "f" it leads to. The second call finds nothing and
    // gives 7.
    for (const char* name : {"link", "pipe", "folder"}) {
        EXPECT_EQ(0, FRemove(At(name))) << name;
        EXPECT_EQ(7, FRemove(At(name))) << name;
    }
    EXPECT_EQ("text", m_folder.Read("f"));
    // The name has 3 characters with a zero in the middle. Handed to the system as a C string it
    // would end after "f" and remove the wrong file, so it must be refused.
    EXPECT_EQ(1, FRemove(AutoPath(P(m_folder / std::string("f\0x", 3)))));
    EXPECT_EQ(1, FExists(At("f")));
}

TEST_F(FileCopyTest, MakesFoldersWithTheirParents) {
    struct stat status;
    EXPECT_EQ(0, FNewDir(At("open"), 0777));
    ASSERT_EQ(0, stat((m_folder / "open").c_str(), &status));
    EXPECT_EQ(0777u, status.st_mode & 07777) << "whatever the process's mask";
    EXPECT_EQ(10, FNewDir(At("open"), 0777));
    chmod((m_folder / "open").c_str(), 02777);  // what is made in it belongs to its group, on all levels
    EXPECT_EQ(0, FNewDir(At("open/inside"), 0750));
    ASSERT_EQ(0, stat((m_folder / "open/inside").c_str(), &status));
    // 02000 comes from the parent folder, 0750 from the call. Setting the permissions after making
    // the folder must not wipe out the inherited bit.
    EXPECT_EQ(02750u, status.st_mode & 07777);
    EXPECT_EQ(0, FCreateFolderChain(At("a/b/c")));
    // A chain that exists already is a success, unlike FNewDir's error 10 for a name that is
    // taken.
    EXPECT_EQ(0, FCreateFolderChain(At("a/b/c")));
    EXPECT_EQ(2, FExists(At("a/b/c")));
    m_folder.Write("file", "");
    // A file in the way gives 42, whether it is the last part of the path or one further up.
    EXPECT_EQ(42, FCreateFolderChain(At("file")));
    EXPECT_EQ(42, FCreateFolderChain(At("file/x/y")));
}

}  // namespace
