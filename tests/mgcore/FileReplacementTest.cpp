/*
 * Checks that replacing a file's content leaves a whole file behind whatever happens, and that
 * permission bits, attributes, hard links and, where possible, the owner survive. Replace runs the
 * normal sequence of Begin, a write to the descriptor and Finish; other tests stop between these
 * steps, or kill a forked child there. Afterwards the tests count the folder's entries to see that
 * no temporary name stays. Tests that need a second user or a mount skip themselves without root.
 */
#include "mgcore/FileReplacement.h"

#include <fcntl.h>
#include <grp.h>
#include <sys/mount.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <sys/xattr.h>
#include <unistd.h>

#include <cerrno>
#include <csignal>
#include <cstring>

#include "TempFolder.h"
#include "mgcore/WholeFile.h"
#include "gtest/gtest.h"

// Global to the process: a test that sets it must clear it again, or linkat fails in the tests
// after it.
static bool gGivesNoNamesLater;
// A definition in the program takes precedence over the C library's, so calls from the code under
// test land here as well. It goes through syscall because calling linkat by name would recurse.
extern "C" int linkat(int fromFolder, const char* from, int toFolder, const char* to, int flags) noexcept {
    if (gGivesNoNamesLater) return errno = ENOENT, -1;
    return static_cast<int>(syscall(SYS_linkat, fromFolder, from, toFolder, to, flags));
}

namespace {

namespace fs = std::filesystem;

// The result of stat is ignored: for a missing file the zeroed struct comes back, so a comparison
// with a nonzero mode fails instead of reading garbage.
struct stat StatusOf(const std::string& name) {
    struct stat status {};
    stat(name.c_str(), &status);
    return status;
}

MgErr Replace(const std::string& name, const char* text) {
    FileReplacement replacement;
    if (const MgErr err = replacement.Begin(name, 0600)) return err;
    if (write(replacement.Descriptor(), text, strlen(text)) < 0) return -1;
    return replacement.Finish();
}

TEST(FileReplacementTest, AKilledProcessLeavesTheOldFileAlone) {
    const TempFolder folder;
    const std::string name = folder.Write("f", "old");
    int written[2];
    ASSERT_EQ(0, pipe(written));
    const pid_t child = fork();
    if (!child) {
        FileReplacement replacement;
        // The child answers 'y' only when all three new bytes are written but Finish has not run,
        // the point at which the kill must do no harm.
        char done = !replacement.Begin(name, 0600) && write(replacement.Descriptor(), "new", 3) == 3 ? 'y' : 'n';
        if (write(written[1], &done, 1) != 1) _exit(1);
        pause();
    }
    char done = 0;
    // Blocks until the child has reported, so the kill cannot come before the write.
    EXPECT_EQ(1, read(written[0], &done, 1));
    EXPECT_EQ('y', done);
    kill(child, SIGKILL);
    waitpid(child, nullptr, 0);
    EXPECT_EQ("old", folder.Read("f"));
    EXPECT_EQ(1, folder.Count());
    close(written[0]);
    close(written[1]);
}

TEST(FileReplacementTest, SomeFileSystemsGiveNoNamesLater) {
    const TempFolder folder;
    const std::string name = folder.Write("f", "old");
    // Differs from the 0600 that Replace passes to Begin, so the check below shows that the mode
    // comes from the old file.
    chmod(name.c_str(), 0640);
    gGivesNoNamesLater = true;
    EXPECT_EQ(0, Replace(name, "and new"));
    EXPECT_EQ(0, Replace(folder / "g", "first"));
    // The checks above are EXPECT and not ASSERT, so that a failure still reaches this reset.
    gGivesNoNamesLater = false;
    EXPECT_EQ("and new", folder.Read("f"));
    EXPECT_EQ("first", folder.Read("g"));
    EXPECT_EQ(0640u, StatusOf(name).st_mode & 07777);
    EXPECT_EQ(2, folder.Count());
}

TEST(FileReplacementTest, OtherNamesGetTheNewContentToo) {
    const TempFolder folder;
    const std::string name = folder.Write("f", "something old");
    // Renaming a new file over "f" would leave "other" with the old content, so the shared file
    // itself must be written. The old text is longer than the new one, so a missing truncation
    // would show too.
    fs::create_hard_link(name, folder / "other");
    EXPECT_EQ(0, Replace(name, "new"));
    EXPECT_EQ("new", folder.Read("other"));
    EXPECT_EQ("new", folder.Read("f"));
    EXPECT_EQ(2, folder.Count());
}

TEST(FileReplacementTest, ADeletedFileStaysOutOfItsFolder) {
    const TempFolder folder;
    const std::string name = folder.Write("f", "secret");
    const AutoDescriptor file(open(name.c_str(), O_RDWR));
    ASSERT_EQ(0, unlink(name.c_str()));
    FileReplacement replacement;
    // Starts from the present content: writing 3 bytes at offset 0 over "secret" must give
    // "newret", whose tail comes from the copy.
    ASSERT_EQ(0, replacement.BeginWithCopy(file, FileState::Of(file)));
    ASSERT_EQ(3, pwrite(replacement.Descriptor(), "new", 3, 0));
    EXPECT_EQ(0, replacement.Finish());
    char text[8] = {};
    EXPECT_EQ(6, pread(file, text, sizeof text, 0));
    EXPECT_STREQ("newret", text);
    // Finish must not bring the unlinked name back.
    EXPECT_EQ(0, folder.Count());
}

TEST(FileReplacementTest, RightsAndNotesStay) {
    const TempFolder folder;
    const std::string name = folder.Write("f", "old");
    chmod(name.c_str(), 0640);
    // Some file systems refuse user attributes; the last check then expects -1 instead of the
    // length 3.
    const bool hasNotes = !setxattr(name.c_str(), "user.origin", "lab", 3, 0);
    EXPECT_EQ(0, Replace(name, "new"));
    EXPECT_EQ(0640u, StatusOf(name).st_mode & 0777);
    char origin[8] = {};
    EXPECT_EQ(hasNotes ? 3 : -1, getxattr(name.c_str(), "user.origin", origin, sizeof origin));
}

// The system lets root write everything.
TEST(FileReplacementTest, UsersMakeFilesThatNobodyMayChange) {
    if (geteuid()) GTEST_SKIP() << "only root can be two users";
    const TempFolder folder;
    // The other user needs search permission on the parent folder too, or he can't reach the
    // test's folder.
    fs::permissions(folder.Path().parent_path(), fs::perms::others_exec, fs::perm_options::add);
    chmod(folder.Path().c_str(), 0777);
    const pid_t child = fork();
    if (!child) {
        const uint32_t readOnly = 0444;
        // The groups must be set before setuid, because a process that has given up root may no
        // longer change them. Exit code 99 marks a failed setup, 0 a successful write.
        _exit(setgroups(0, nullptr) || setgid(23456) || setuid(23456) ? 99
                                                                      : WriteWholeFile(folder / "f", "new", &readOnly));
    }
    int status;
    waitpid(child, &status, 0);
    EXPECT_EQ(0, status);
    EXPECT_EQ("new", folder.Read("f"));
    EXPECT_EQ(0444u, StatusOf(folder / "f").st_mode & 07777);
    EXPECT_EQ(1, folder.Count());
}

// A file with several names is written over, and that takes its time.
TEST(FileReplacementTest, WhoIsKilledWhileHeWritesOverAFileLeavesAWholeOne) {
    constexpr size_t kSize = 4 << 20;
    for (int round = 0; round < 3; round++) {
        const TempFolder folder;
        const std::string name = folder.Write("f", std::string(kSize, 'a')), text(kSize, 'b');
        fs::create_hard_link(name, folder / "other");
        const int file = open(name.c_str(), O_RDONLY);
        const pid_t child = fork();
        if (!child) {
            FileReplacement replacement;
            if (replacement.Begin(name, 0600)) _exit(1);
            if (write(replacement.Descriptor(), text.data(), kSize) != static_cast<ssize_t>(kSize)) _exit(2);
            _exit(replacement.Finish(false));  // a busy disk may take long
        }
        char first = 'a';
        // Polls through a descriptor on the old file until its first byte turns to 'b', which
        // shows that overwriting has begun. The bound ends the wait if that never happens.
        for (int i = 0; i < 50'000'000 && first != 'b'; i++) ASSERT_EQ(1, pread(file, &first, 1, 0));
        kill(child, SIGKILL);
        waitpid(child, nullptr, 0);
        close(file);
        bool isWhole = false;
        // "f" may be a mixture of both texts after the kill, so the complete new text may be found
        // under any name in the folder.
        for (const auto& entry : fs::directory_iterator(folder.Path()))
            isWhole = isWhole || folder.Read(entry.path().filename()) == text;
        EXPECT_TRUE(isWhole);
    }
}

// As in a container that gets nothing but its settings from outside.
TEST(FileReplacementTest, AMountedFileGetsTheNewContent) {
    const TempFolder folder;
    const std::string name = folder.Write("f", ""), outside = folder.Write("outside", "something old");
    // A rename onto a mount point fails, so the content has to be written into the mounted file
    // itself.
    if (mount(outside.c_str(), name.c_str(), nullptr, MS_BIND, nullptr)) GTEST_SKIP() << "only root can mount a file";
    EXPECT_EQ(0, Replace(name, "new"));
    EXPECT_EQ("new", folder.Read("outside"));
    {
        const AutoDescriptor file(open(name.c_str(), O_RDWR));
        FileReplacement late, replacement;
        EXPECT_EQ(0, late.BeginWithCopy(file, FileState::Of(file)));
        // Changes the file after its state was taken and before Finish, which must notice this and
        // refuse.
        folder.Write("outside", "by others");
        EXPECT_EQ(kErrFileBusy, late.Finish()) << "it would undo what they did";
    }
    EXPECT_EQ("by others", folder.Read("f"));
    umount2(name.c_str(), MNT_DETACH);
    EXPECT_EQ(2, folder.Count());
}

// Somebody who may write the files of others, but cannot give files away.
TEST(FileReplacementTest, TheOwnerKeepsHisFile) {
    if (geteuid()) GTEST_SKIP() << "only root can be two users";
    constexpr uid_t kOwner = 12345, kWriter = 23456, kGroup = 34567;
    const TempFolder folder;
    const fs::path above = folder.Path().parent_path();
    fs::permissions(above, fs::perms::others_exec, fs::perm_options::add);
    // Each case starts with a file of kOwner and kGroup. With 0760 the owner has rwx and the group
    // rw, so as a mere group member he would lose the right to execute; the file must keep its
    // owner.
    const struct {
        uint32_t folder, permissions;
        uid_t ownerAfterwards;
    } cases[] = {
        {0777, 0660, kWriter},  // the former owner has the rights of the group
        {0777, 0760, kOwner},   // he would lose one
        {0755, 0660, kOwner},   // there can be no new file
        {01777, 0666, kOwner},  // as in /tmp, the old one can't go
    };
    for (const auto& c : cases) {
        const std::string name = folder.Write("f", "old and longer");
        chmod(folder.Path().c_str(), c.folder);
        ASSERT_EQ(0, chown(name.c_str(), kOwner, kGroup));
        chmod(name.c_str(), c.permissions);
        const pid_t child = fork();
        if (!child) {
            const gid_t group = kGroup;
            // Membership in kGroup lets the writer use the group's rights and give a new file that
            // group.
            if (setgroups(1, &group) || setgid(kWriter) || setuid(kWriter)) _exit(99);
            _exit(Replace(name, "new"));
        }
        int status;
        waitpid(child, &status, 0);
        EXPECT_EQ(0, status);
        EXPECT_EQ("new", folder.Read("f"));
        EXPECT_EQ(c.ownerAfterwards, StatusOf(name).st_uid);
        EXPECT_EQ(kGroup, StatusOf(name).st_gid);
        EXPECT_EQ(c.permissions, StatusOf(name).st_mode & 07777);
        // Done by root, so the next case starts with a fresh file instead of one with this case's
        // owner and mode.
        fs::remove(name);
    }
}

}  // namespace
