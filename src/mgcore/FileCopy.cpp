// Copies, moves and removes whole files and folders. Whatever fails, nothing is lost: a new file gets its name in a
// step that replaces nothing, only files that the call itself has made are deleted, and a source is deleted last.
#include <fcntl.h>
#include <unistd.h>

#include <cerrno>
#include <climits>
#include <cstdio>
#include <cstdlib>
#include <string_view>
#include <vector>

#include "mgcore/DebugStream.h"
#include "mgcore/FileManagerPriv.h"
#include "mgcore/FileReplacement.h"
#include "mgcore/FileStreamPriv.h"
#include "mgcore/PathRef.h"
#include "mgcore/QXExcept.h"

namespace {

constexpr size_t kBlockSize = 65536;
constexpr size_t kMostAtOnce = size_t{1} << 30;  // the most that the system copies with one call

// Answers 6 for a source without data, such as a folder or a pipe, which would wait for ever.
MgErr OpenSource(const char* name, AutoDescriptor* source, struct stat* status) {
    source->Reset(open(name, O_RDONLY | O_NONBLOCK | O_CLOEXEC));
    if (!*source || fstat(*source, status)) return ErrnoToMgErr(-1);
    FlushOpenFiles(status);
    if (fstat(*source, status)) return ErrnoToMgErr(-1);
    return S_ISREG(status->st_mode) ? kErrNone : kErrIO;
}

MgErr WriteBlock(int fd, const char* bytes, size_t count, const char* name) {
    while (count) {
        const ssize_t done = write(fd, bytes, count);
        if (done < 0 && errno == EINTR) continue;
        if (done <= 0) {
            const int error = errno;
            DbgMsg(kDWarn) << "The number of bytes actually written to file \"" << name
                           << "\" does not match what was requested.  Error is:" << error;
            return WriteErrorOf(error, kErrIO);
        }
        bytes += done;
        count -= static_cast<size_t>(done);
    }
    return kErrNone;
}

// Whether both names mean the same file, on disks that don't distinguish letter case.
bool IsOtherSpelling(std::string_view from, std::string_view to) {
    struct stat one, other;
    return from.substr(from.rfind('/') + 1) != to.substr(to.rfind('/') + 1) && !lstat(from.data(), &one) &&
           !lstat(to.data(), &other) && one.st_dev == other.st_dev && one.st_ino == other.st_ino &&
           (one.st_nlink == 1 || S_ISDIR(one.st_mode));
}

// Answers the system's error, or 0.
int RenameToFreeName(const char* from, const char* to) {
    if (!renameat2(AT_FDCWD, from, AT_FDCWD, to, RENAME_NOREPLACE)) return 0;
    if (errno == EEXIST && IsOtherSpelling(from, to)) return rename(from, to) ? errno : 0;
    // Some containers answer EPERM in place of ENOSYS.
    if (errno != EINVAL && errno != ENOSYS && errno != EPERM) return errno;
    // This file system, as of another machine, can't check and rename in one step. A second name replaces nothing.
    if (!link(from, to)) {
        if (!unlink(from)) return 0;
        const int error = errno;
        unlink(to);
        return error;
    }
    if (IsThere(to)) return EEXIST;
    return rename(from, to) ? errno : 0;  // a folder, or a disk without second names
}

// For results that don't count: some file systems, as those of memory sticks, keep no permissions.
void Allow(int /* result */) {}

// Copies to a free name. Where the file system has nameless files, the copy gets its name when it is complete. moves:
// the source is deleted next. So the data are written to the disk before the function returns, and 5 tells that
// somebody has written to the source meanwhile.
MgErr Copy(const char* from, const char* to, bool moves, bool isNamelessFirst = true) {
    if (IsThere(to)) return kErrDuplicatePath;
    AutoDescriptor in(-1);
    struct stat status;
    if (MgErr err = OpenSource(from, &in, &status)) return err;
    const FileState before = FileState::Of(in);
    const mode_t permissions = status.st_mode & kPermissionBits;
    const std::string place(to), folder = place.substr(0, place.rfind('/') + 1);
    AutoDescriptor out(isNamelessFirst ? open(folder.c_str(), O_TMPFILE | O_WRONLY | O_CLOEXEC, permissions) : -1);
    bool isNamed = !out;
    if (isNamed) out.Reset(open(to, O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, permissions));
    if (!out) return ErrnoToMgErr(-1);
    int64_t copied;
    MgErr err = CopyData(in, out, to, &copied);
    if (!err) {
        const timespec times[2] = {status.st_atim, status.st_mtim};
        Allow(fchmod(out, permissions));
        Allow(futimens(out, times));
        if (moves && fsync(out) && errno != EINVAL) err = WriteErrorOf(errno, kErrIO);
    }
    if (!err && moves && FileState::Of(in).IsOtherThan(before)) err = kErrFileBusy;
    if (!err && !isNamed) {
        const std::string link = "/proc/self/fd/" + std::to_string(int{out});
        isNamed = !linkat(AT_FDCWD, link.c_str(), AT_FDCWD, to, AT_SYMLINK_FOLLOW);
        if (!isNamed && errno != EEXIST) {  // some file systems can't name the file later
            out.Close();                    // otherwise the disk would need room for two copies
            return Copy(from, to, moves, false);
        }
        if (!isNamed) err = kErrDuplicatePath;
    }
    if (!out.Close() && !err) err = WriteErrorOf(errno, kErrIO);
    if (!err && moves) err = SyncToDisk(folder);
    if (err && isNamed) unlink(to);
    return err;
}

MgErr Remove(const char* name) {
    struct stat status;
    if (MgErr err = GetStatus(name, false, &status)) return err;
    if (S_ISDIR(status.st_mode)) return rmdir(name) ? ErrnoToMgErr(-1) : kErrNone;
    // Asks without opening the file, which would wait for the other end of a pipe, and end the process's locks on the
    // file.
    if (!S_ISLNK(status.st_mode) && faccessat(AT_FDCWD, name, W_OK, AT_EACCESS)) return kErrNoPermission;
    return unlink(name) ? ErrnoToMgErr(-1) : kErrNone;
}

}  // namespace

// Lets the system copy where it can; on some file systems the copy then shares the disk blocks. That copies nothing
// from files of unknown size, as those below /proc.
MgErr CopyData(int source, int destination, const char* name, int64_t* copied) {
    *copied = 0;
    for (ssize_t done; (done = copy_file_range(source, nullptr, destination, nullptr, kMostAtOnce, 0)) > 0;)
        *copied += done;
    char block[kBlockSize];
    for (;;) {
        const ssize_t got = read(source, block, sizeof block);
        if (got == 0) return kErrNone;
        if (got < 0 && errno != EINTR) return kErrIO;
        if (got < 0) continue;
        if (MgErr err = WriteBlock(destination, block, static_cast<size_t>(got), name)) return err;
        *copied += got;
    }
}

bool IsThere(const char* name) {
    struct stat status;
    return !GetStatus(name, false, &status);
}

MgErr FCopy(Path source, Path destination) {
    const FileName from(source), to(destination, true);
    return from.Error() || to.Error() ? MgErr{kErrBadArg} : Copy(from, to, false);
}

MgErr FCopyThenRemove(Path source, Path destination) {
    return FCopyThenRemoveUnlessChanged(source, destination, nullptr);
}
MgErr FCopyThenRemoveUnlessChanged(Path source, Path destination, const FileState* known) {
    const FileName from(source, true), to(destination, true);
    if (from.Error() || to.Error()) return kErrBadArg;
    AutoDescriptor in(-1);
    struct stat status, old;
    if (MgErr err = OpenSource(from, &in, &status)) return err;
    if (!stat(to, &old) && old.st_dev == status.st_dev && old.st_ino == status.st_ino) return kErrDuplicatePath;
    FileReplacement replacement;
    int64_t size;
    MgErr err = replacement.Begin(to.Text(), FGetDefPerm(kPermissionBits));
    if (!err) err = CopyData(in, replacement.Descriptor(), to, &size);
    if (!err && known) err = replacement.LockUnlessChanged(*known);
    if (!err) err = replacement.Finish();
    return err ? err : Remove(from);
}

MgErr FMove(Path source, Path destination) {
    const FileName from(source, true), to(destination, true);
    if (from.Error() || to.Error()) return kErrBadArg;
    return TryMgErr([&]() -> MgErr {
        std::string target = to.Text();
        char link[PATH_MAX];
        const ssize_t length = readlink(to, link, sizeof link);  // a link stays, and its target is replaced
        if (length > 0) {
            const std::string_view text(link, static_cast<size_t>(length));
            target = text.starts_with('/') ? "" : target.substr(0, target.rfind('/') + 1);
            target += text;
        }
        if (target.size() >= PATH_MAX) return kErrBadArg;
        const int error = RenameToFreeName(from, target.c_str());
        if (error != EXDEV) return ErrnoToMgErr(error);
        if (MgErr failed = Copy(from, target.c_str(), true)) return failed;
        const MgErr failed = Remove(from);
        if (failed) unlink(target.c_str());
        return failed;
    });
}

MgErr FRemove(Path path) {
    const FileName name(path, true);
    return name.Error() ? name.Error() : Remove(name);
}

MgErr FNewDir(Path path, uint32_t permissions) {
    const FileName name(path, true);
    if (name.Error()) return name.Error();
    permissions &= kPermissionBits;
    if (mkdir(name, permissions)) return ErrnoToMgErr(-1);
    // The process's mask doesn't count, but rights that the folder above hands down do, such as the group of its files.
    struct stat made;
    const mode_t inherited = stat(name, &made) ? 0 : made.st_mode & 07000;
    Allow(chmod(name, permissions | inherited));
    SyncToDisk(name.Text());
    return kErrNone;
}

MgErr FCreateFolderChain(Path path) {
    if (!FIsAbsPath(path)) return kErrBadArg;
    return TryMgErr([&]() -> MgErr {
        std::vector<PathRef> missing;
        int32_t found;
        for (PathRef folder = *path; (found = FExists(&folder)) == 0 && folder.Depth(); folder = folder.Parent())
            missing.push_back(folder);
        if (found == 1) return kErrGeneric;  // a file has the name
        const uint32_t permissions = FGetDefPerm(kPermissionBits);
        for (; !missing.empty(); missing.pop_back()) {
            const MgErr err = FNewDir(&missing.back(), permissions);
            if (err && FExists(&missing.back()) != 2) return err;  // another process may have made it just now
        }
        return kErrNone;
    });
}
