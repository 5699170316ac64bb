#include "mgcore/FileReplacement.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <sys/vfs.h>
#include <sys/xattr.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <climits>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <string_view>
#include <vector>

#include "mgcore/DebugStream.h"
#include "mgcore/FileLocksPriv.h"
#include "mgcore/FileManagerPriv.h"
#include "mgcore/FileStreamPriv.h"
#include "qxrt/Time.h"

namespace {

std::string FolderOf(const std::string& fileName) {
    return fileName.substr(0, fileName.rfind('/') + 1);
}

// For results that don't count: some file systems, as those of memory sticks, keep no rights.
void Allow(int /* result */) {}

// Copies access lists and other extended attributes.
void CopyNotes(const std::string& from, int to) {
    constexpr size_t kMost = 65536;  // the system's limit for the names and for each value
    if (listxattr(from.c_str(), nullptr, 0) <= 0) return;
    std::vector<char> names(kMost), value(kMost);
    const ssize_t length = listxattr(from.c_str(), names.data(), kMost);
    for (ssize_t at = 0; at < length;) {
        const char* const name = names.data() + at;
        const ssize_t size = getxattr(from.c_str(), name, value.data(), kMost);
        if (size >= 0) Allow(fsetxattr(to, name, value.data(), static_cast<size_t>(size), 0));
        at += static_cast<ssize_t>(std::string_view(name).size() + 1);
    }
}

bool IsLater(const timespec& a, const timespec& b) {
    return a.tv_sec != b.tv_sec ? a.tv_sec > b.tv_sec : a.tv_nsec > b.tv_nsec;
}
// Gives the file a later date, so that other writers notice the change. The clock of files ticks slowly, and may have
// been ahead.
void DateAfter(int fd, const timespec& before) {
    struct stat status;
    if (fstat(fd, &status) || IsLater(status.st_mtim, before)) return;
    timespec times[2] = {{0, UTIME_OMIT}, before};
    if (++times[1].tv_nsec == 1'000'000'000) times[1] = {times[1].tv_sec + 1, 0};
    Allow(futimens(fd, times));
}

}  // namespace

// On network disks this would lock the data: readers would fail, and the locks of deny modes, even our own, would be in
// its way.
bool IsOnNetworkDisk(int fd) {
    constexpr uint32_t kNFS = 0x6969, kSMB = 0x517B, kCIFS = 0xFF534D42, kSMB2 = 0xFE534D42;
    struct statfs disk;
    if (fstatfs(fd, &disk)) return false;
    const auto type = static_cast<uint32_t>(disk.f_type);
    return type == kNFS || type == kSMB || type == kCIFS || type == kSMB2;
}

// Repeats attempt for some seconds; it answers the system's error, or 0.
template <class Attempt>
static MgErr WaitForLock(useconds_t pause, Attempt attempt) {
    constexpr uint32_t kPatienceMs = 5000;  // replacing a file takes a few milliseconds
    const uint32_t start = MilliSecs();
    while (const int error = attempt()) {
        if (error != EAGAIN && error != EACCES && error != EINTR) return kErrNone;
        if (MilliSecs() - start >= kPatienceMs) return kErrFileBusy;
        usleep(pause);
    }
    return kErrNone;
}
static MgErr LockHere(int fd) {
    constexpr useconds_t kPause = 50;  // a process that locks again and again lets go only for moments
    return WaitForLock(kPause, [fd] { return flock(fd, LOCK_EX | LOCK_NB) ? errno : 0; });
}
MgErr LockWhole(int fd) {
    return IsOnNetworkDisk(fd) ? MgErr{kErrNone} : LockHere(fd);
}
void UnlockWhole(int fd) {
    if (!IsOnNetworkDisk(fd)) flock(fd, LOCK_UN);
}

// Locks a byte that nobody reads: some kinds of shares keep readers from locked parts.
static int LockFarByte(File file, short type) {
    struct flock byte {};
    byte.l_type = type;
    byte.l_start = kFarByte;
    byte.l_len = 1;
    return file->Lock(byte, LockForOpening);
}
MgErr LockForChange(File file, bool isOnNetworkDisk) {
    constexpr useconds_t kPause = 500;  // each attempt is a question to the other machine
    if (!isOnNetworkDisk) return LockHere(FDescriptor(file));
    return WaitForLock(kPause, [file] { return LockFarByte(file, F_WRLCK); });
}
void UnlockAfterChange(File file, bool isOnNetworkDisk) {
    isOnNetworkDisk ? LockFarByte(file, F_UNLCK) : flock(FDescriptor(file), LOCK_UN);
}

MgErr FolderLock::Take(const std::string& fileName) {
    const std::string folder = FolderOf(fileName);
    m_folder.Reset(open(folder.empty() ? "." : folder.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
    return m_folder ? LockWhole(m_folder) : MgErr{kErrNone};
}

int ReserveSpace(int fd, int64_t size) {
    if (!size) return 0;
    sigset_t all, before;
    sigfillset(&all);
    pthread_sigmask(SIG_SETMASK, &all, &before);
    const int error = posix_fallocate(fd, 0, size);
    pthread_sigmask(SIG_SETMASK, &before, nullptr);
    return error;
}

MgErr SyncToDisk(const std::string& name) {
    const AutoDescriptor file(open(name.empty() ? "." : name.c_str(), O_RDONLY | O_NONBLOCK | O_CLOEXEC));
    const bool isSynced = !file || !fsync(file) || errno == EINVAL || errno == EROFS;
    return isSynced ? MgErr{kErrNone} : WriteErrorOf(errno, kErrIO);
}

FileState FileState::Of(int fd) {
    struct stat status;
    if (fstat(fd, &status)) return {};
    return {status.st_nlink != 0, status.st_size, status.st_mtim};
}
FileState FileState::Of(const std::string& name) {
    struct stat status;
    if (stat(name.c_str(), &status)) return {};
    return {true, status.st_size, status.st_mtim};
}
bool FileState::IsOtherThan(const FileState& before) const {
    return size != before.size || IsLater(modified, before.modified);
}

bool IsFileCalled(int fd, const std::string& name) {
    struct stat open, named;
    return !fstat(fd, &open) && !stat(name.c_str(), &named) && open.st_dev == named.st_dev &&
           open.st_ino == named.st_ino;
}

// ---- The new file

// A link to nowhere is only followed where the system follows it, too, and not when somebody else has put it into a
// folder like /tmp.
std::string FileBehindLinks(const std::string& name) {
    char next[PATH_MAX];
    if (realpath(name.c_str(), next)) return next;
    std::string file = name;
    struct stat status;
    while (stat(file.c_str(), &status) && errno == ENOENT) {
        const ssize_t length = readlink(file.c_str(), next, sizeof next);
        if (length <= 0) break;
        const std::string_view target(next, static_cast<size_t>(length));
        file = (target.starts_with('/') ? "" : FolderOf(file)).append(target);
    }
    return file;
}

// Only a privileged process can give a file away. Otherwise the group may still fit, which is enough when it had all
// rights of the owner.
void FileReplacement::CopyRights(const struct stat& former) {
    const uint32_t owner = former.st_mode >> 6 & 7, group = former.st_mode >> 3 & 7, others = former.st_mode & 7;
    if (fchown(m_new, former.st_uid, former.st_gid)) {
        struct stat made;
        const bool keepsGroup = !fchown(m_new, UINT32_MAX, former.st_gid);
        const bool isOurs = !fstat(m_new, &made) && made.st_uid == former.st_uid;
        if (!isOurs && owner & ~(keepsGroup ? group : others)) m_keepsPlace = true;
    }
    Allow(fchmod(m_new, former.st_mode & 07777));
    CopyNotes(m_target, m_new);
}

MgErr FileReplacement::MakeNew(const struct stat* former, uint32_t permissions) {
    const std::string folder = FolderOf(m_target);
    m_keepsPlace = former && former->st_nlink != 1;
    const bool isNameless = former && !former->st_nlink;
    if (!isNameless) m_new.Reset(open(folder.empty() ? "." : folder.c_str(), O_TMPFILE | O_RDWR | O_CLOEXEC, 0600));
    if (!m_new && !isNameless && errno != EACCES && errno != EROFS &&
        errno != ENOSPC) {  // not every file system has nameless files
        std::string temporary = folder + "qxrt$$.TMPXXXXXX";
        m_new.Reset(mkostemp(temporary.data(), O_CLOEXEC));
        if (m_new) m_temporary = std::move(temporary);
    }
    if (!m_new && former && (m_keepsPlace || errno == EACCES || errno == EPERM || errno == EROFS)) {
        m_keepsPlace = true;
        m_new.Reset(memfd_create("replacement", MFD_CLOEXEC));
    }
    if (!m_new) return ErrnoToMgErr(-1);
    if (!former)
        Allow(fchmod(m_new, permissions));
    else if (!m_keepsPlace)
        CopyRights(*former);
    return kErrNone;
}

void FileReplacement::SetPermissions(uint32_t permissions) {
    Allow(m_keepsPlace ? chmod(m_target.c_str(), permissions) : fchmod(m_new, permissions));
}

MgErr FileReplacement::Begin(const std::string& name, uint32_t permissions) {
    m_target = FileBehindLinks(name);
    struct stat former;
    if (stat(m_target.c_str(), &former))
        return IsThere(m_target.c_str()) ? kErrNotFound : MakeNew(nullptr, permissions);
    if (!S_ISREG(former.st_mode)) return kErrIO;
    if (faccessat(AT_FDCWD, m_target.c_str(), W_OK, AT_EACCESS)) return ErrnoToMgErr(-1);
    return MakeNew(&former, permissions);
}

MgErr FileReplacement::BeginWithCopy(int former, const FileState& known) {
    struct stat status, named;
    char name[PATH_MAX];
    const std::string link = "/proc/self/fd/" + std::to_string(former);
    const ssize_t length = readlink(link.c_str(), name, sizeof name);
    if (length <= 0 || fstat(former, &status)) return ErrnoToMgErr(-1);
    m_target.assign(name, static_cast<size_t>(length));
    if (!status.st_nlink) {
        const std::string_view end = " (deleted)";  // the system adds this to the name of a deleted file
        if (m_target.ends_with(end)) m_target.resize(m_target.size() - end.size());
        // The file was replaced, perhaps before its owner could look at it.
        if (IsThere(m_target.c_str())) return kErrFileBusy;
        if (known.hasName) return kErrNotFound;
    }
    m_former = former;
    m_known = known;
    if (status.st_nlink) {
        if (const MgErr err = m_lock.Take(m_target)) return err;
        if (stat(m_target.c_str(), &named) || named.st_dev != status.st_dev || named.st_ino != status.st_ino)
            return kErrFileBusy;
    }
    if (const MgErr err = MakeNew(&status, 0)) return err;
    if (m_keepsPlace)  // its other names may lie in other folders
        if (const MgErr err = LockWhole(former)) return err;
    if (FileState::Of(former).IsOtherThan(known)) return kErrFileBusy;
    const AutoDescriptor source(open(link.c_str(), O_RDONLY | O_CLOEXEC));  // opened again for a position of its own
    int64_t copied;
    return source ? CopyData(source, m_new, m_target.c_str(), &copied) : ErrnoToMgErr(-1);
}

// The new content is on the disk before the lock is taken: so others wait only for a moment, even for a large file.
MgErr FileReplacement::LockUnlessChanged(const FileState& known) {
    if (fsync(m_new) && errno != EINVAL) return WriteErrorOf(errno, kErrIO);
    if (const MgErr err = m_lock.Take(m_target)) return err;
    const FileState now = FileState::Of(m_target);
    if (now.hasName && now.IsOtherThan(known)) return kErrFileBusy;
    if (now.hasName) DateAfter(m_new, now.modified);
    return kErrNone;
}

// ---- Its place

// For file systems that can't name a file later, and for systems without /proc.
MgErr FileReplacement::CopyToName() {
    std::string temporary = FolderOf(m_target) + "qxrt$$.TMPXXXXXX";
    AutoDescriptor named(mkostemp(temporary.data(), O_CLOEXEC));
    struct stat made;
    if (!named || fstat(m_new, &made)) return ErrnoToMgErr(-1);
    m_temporary = std::move(temporary);
    int64_t copied;
    if (lseek(m_new, 0, SEEK_SET)) return ErrnoToMgErr(-1);
    if (const MgErr err = CopyData(m_new, named, m_temporary.c_str(), &copied)) return err;
    if (!m_keepsPlace) {  // in the other case the file is only a safety copy, and needs no rights
        Allow(fchown(named, made.st_uid, made.st_gid));
        Allow(fchmod(named, made.st_mode & 07777));
        CopyNotes(m_target, named);
    }
    if (fsync(named) && errno != EINVAL) return WriteErrorOf(errno, kErrIO);
    lseek(named, 0, SEEK_SET);
    m_new.Reset(named.Release());
    return kErrNone;
}

// Names the new file, in the folder of the old one.
MgErr FileReplacement::GiveName() {
    while (m_temporary.empty()) {
        static std::atomic<uint32_t> count;
        char name[64];
        std::snprintf(name, sizeof name, "qxrt$$.TMP%x-%x", static_cast<uint32_t>(getpid()), count++);
        const std::string link = "/proc/self/fd/" + std::to_string(int{m_new}), temporary = FolderOf(m_target) + name;
        if (linkat(AT_FDCWD, link.c_str(), AT_FDCWD, temporary.c_str(), AT_SYMLINK_FOLLOW)) {
            if (errno != EEXIST) return CopyToName();
            continue;
        }
        m_temporary = temporary;
        // Opened again by its name: the old descriptor still counts as nameless.
        AutoDescriptor named(open(temporary.c_str(), O_RDWR | O_CLOEXEC));
        struct stat made;
        // Nobody may change the file later, not even its owner.
        if (!named && errno == EACCES && !fstat(m_new, &made)) {
            Allow(fchmod(m_new, 0600));
            named.Reset(open(temporary.c_str(), O_RDWR | O_CLOEXEC));
            Allow(fchmod(m_new, made.st_mode & 07777));
        }
        if (!named) return ErrnoToMgErr(-1);
        m_new.Reset(named.Release());
    }
    return kErrNone;
}

// Writes the new content over the old file. Steps that may fail for lack of room come before the first byte is
// overwritten. Meanwhile the new content has a name of its own, if the folder allows it: so it is safe whatever happens
// to the process or the disk.
MgErr FileReplacement::WriteOver(bool isLocked) {
    AutoDescriptor opened(m_former < 0 ? open(m_target.c_str(), O_RDWR | O_CLOEXEC) : -1);
    const int to = m_former < 0 ? int{opened} : m_former;
    struct stat before, made;
    if (to < 0) return ErrnoToMgErr(-1);
    if (const MgErr err = isLocked ? MgErr{kErrNone} : LockWhole(to)) return err;
    if (m_former >= 0 && FileState::Of(to).IsOtherThan(m_known)) return kErrFileBusy;
    if (fstat(to, &before) || fstat(m_new, &made)) return ErrnoToMgErr(-1);
    const int noRoom = ReserveSpace(to, made.st_size);
    if (noRoom && noRoom != EINVAL && noRoom != EOPNOTSUPP) {  // these come from file systems that can't reserve room
        // Nothing has been changed yet: the date is restored, so that the owner may try again.
        const timespec times[2] = {{0, UTIME_OMIT}, before.st_mtim};
        Allow(ftruncate(to, before.st_size));
        Allow(futimens(to, times));
        return WriteErrorOf(noRoom, kErrIO);
    }
    const bool isSafe = before.st_nlink && (!fsync(m_new) || errno == EINVAL) && !GiveName();
    if (isSafe) SyncToDisk(FolderOf(m_target));
    int64_t copied;
    if (lseek(m_new, 0, SEEK_SET) || lseek(to, 0, SEEK_SET)) return ErrnoToMgErr(-1);
    MgErr err = CopyData(m_new, to, m_target.c_str(), &copied);
    if (!err && ftruncate(to, made.st_size)) err = ErrnoToMgErr(-1);
    if (err) {
        if (isSafe) DbgMsg(kDWarn) << m_target.c_str() << " is damaged; all of it is in " << m_temporary.c_str();
        if (isSafe) m_temporary.clear();
        return err;
    }
    DateAfter(to, before.st_mtim);
    return fsync(to) && errno != EINVAL ? WriteErrorOf(errno, kErrIO) : MgErr{kErrNone};
}

MgErr FileReplacement::Finish(bool synced, bool isLocked) {
    if (m_keepsPlace) return WriteOver(isLocked);
    if (fsync(m_new) && errno != EINVAL) return WriteErrorOf(errno, kErrIO);
    if (const MgErr err = GiveName()) return err;
    if (rename(m_temporary.c_str(), m_target.c_str())) {
        // Something is mounted on the file, as in containers, or it is somebody else's in a folder like /tmp.
        m_keepsPlace = errno == EBUSY || errno == EPERM;
        return m_keepsPlace ? WriteOver(isLocked) : ErrnoToMgErr(-1);
    }
    m_temporary.clear();
    m_keepsPlace = false;
    if (synced) SyncToDisk(FolderOf(m_target));
    return kErrNone;
}

FileReplacement::~FileReplacement() {
    if (!m_temporary.empty()) unlink(m_temporary.c_str());
    if (m_keepsPlace && m_former >= 0) UnlockWhole(m_former);
}
