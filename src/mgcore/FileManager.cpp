// Open files. The stream is all that there is to one: no table is kept. Locks are those that the system keeps for a
// process as a whole, so that one process may open a file several times; it loses them when it closes any of these.
#include "mgcore/FileManager.h"

#include <fcntl.h>
#include <stdio_ext.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdarg>
#include <cstdio>
#include <cstring>
#include <memory>
#include <new>

#include "mgcore/DebugStream.h"
#include "mgcore/FileManagerPriv.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/PathManager.h"
#include "mgcore/PathRef.h"
#include "mgcore/PathTextFormatPriv.h"
#include "mgcore/QXExcept.h"
#include "mgcore/ServiceRegistry.h"
#include "mgcore/Strings.h"
#include "mgcore/ThMutex.h"
#include "mgcore/UnixUserUtil.h"

static ThMutex gFileManagerMutex;  // held where the process's mask has to be changed to read it

namespace {
class FileManager_Service final : public RefcountedServiceObject_T<FileManager_Service> {
    const char* GetName() const override { return "FileManager"; }
    void GetDependencies(IServiceDependencyList& list) override {
        list.Add(GetPathManagerService());
        list.Add(GetUnixUserUtilService());
        list.Add(GetMemoryManagerService());
    }
    MgErr Initialize() override { return ThMutexCreate(&gFileManagerMutex, "FileManager"); }
    MgErr Uninitialize() override {
        ThMutexDestroy(gFileManagerMutex);
        gFileManagerMutex = nullptr;
        return kErrNone;
    }
};
}  // namespace

IServiceObject* GetFileManagerService() {
    return FileManager_Service::Instance();
}

// ---- Errors and names

MgErr ErrnoToMgErr(int32_t error) {
    switch (error < 0 ? errno : error) {
        case 0:
            return kErrNone;
        case ENOENT:
            return kErrNotFound;
        case EINVAL:
        case EBADF:
            return kErrBadArg;
        case ENOMEM:
            return kErrNoMemory;
        case EEXIST:
            return kErrDuplicatePath;
        case ENFILE:
        case EMFILE:
            return kErrTooManyFiles;
        case ETXTBSY:
            return kErrFileBusy;
        case ENOSPC:
            return kErrDiskFull;
        case ESPIPE:
            return kErrEOF;
        case EPERM:
        case EAGAIN:
        case EACCES:
        case EDEADLK:
        case ENOLCK:
            return kErrNoPermission;
    }
    return kErrIO;
}

MgErr WriteErrorOf(int32_t error, MgErr otherwise) {
    return error == ENOSPC || error == EDQUOT ? MgErr{kErrDiskFull} : otherwise;
}

MgErr GetStatus(const char* name, bool followLinks, struct stat* status) {
    if (!(followLinks ? stat(name, status) : lstat(name, status))) return kErrNone;
    return errno == ENOTDIR ? MgErr{kErrNotFound} : ErrnoToMgErr(-1);
}

FileName::FileName(Path path, bool changes) {
    if (!FIsAbsPath(path)) {
        m_error = kErrBadArg;
        return;
    }
    if (changes) path->FlushCache();
    m_error = TryMgErr([&] { return WritePathText(*path, GetDisplayTextFormat(), {}, &m_text); });
    if (m_text.find('\0') != m_text.npos) m_error = kErrBadArg;
    if (path->IsOfRootKind(PathRef::kUNC)) m_text.clear();  // would mean a file in the current folder
    if (m_text.size() <= kMostPathText) return;
    DbgMsg(kDWarn) << "path name exceeds maximum length of 4096 characters";
    m_text.clear();
}

int AutoDescriptor::Release() {
    const int fd = m_fd;
    m_fd = -1;
    return fd;
}

bool AutoDescriptor::Close() {
    const int fd = Release();
    return fd < 0 || !close(fd);
}

// ---- Opening

namespace {

constexpr struct {
    int flags;
    const char* streamMode;  // tells only how the stream will be used
} kOpenModes[] = {{O_RDWR, "r+"}, {O_RDONLY, "r"}, {O_WRONLY, "w"}, {O_WRONLY, "w"}};

int FlagsOf(uint32_t openMode) {
    return kOpenModes[openMode % 4].flags | O_CLOEXEC | (openMode & kOpenSynchronous ? O_SYNC : 0);
}

// Also a file that is open for reading alone. Another descriptor would end the process's lock when it is closed.
bool Empty(int fd) {
    const std::string name = "/proc/self/fd/" + std::to_string(fd);
    return !ftruncate(fd, 0) || !truncate(name.c_str(), 0);
}

// A file is emptied only once its lock is ours.
MgErr LockAndEmpty(int fd, uint32_t denyMode, short lockType, bool empties, bool excuseNoAccess) {
    struct flock whole {};
    whole.l_type = lockType;
    whole.l_whence = SEEK_SET;
    if (denyMode != kDenyNeither && fcntl(fd, F_SETLK, &whole) && !(excuseNoAccess && errno == EACCES))
        return ErrnoToMgErr(-1);
    struct stat status;
    if (empties && !fstat(fd, &status) && S_ISREG(status.st_mode) && !Empty(fd)) return ErrnoToMgErr(-1);
    return kErrNone;
}

MgErr MakeStream(AutoDescriptor& fd, uint32_t openMode, File* file) {
    *file = fdopen(fd, kOpenModes[openMode % 4].streamMode);
    if (!*file) return ErrnoToMgErr(-1);
    fd.Release();
    return kErrNone;
}

MgErr Create(File* file, Path path, uint32_t permissions, uint32_t openMode, uint32_t denyMode, ConstPStr group,
             bool replaces) {
    if (!file) return kErrBadArg;
    *file = nullptr;
    if (openMode > 7 || denyMode > kDenyNeither) return kErrBadArg;
    const FileName name(path, true);
    if (name.Error()) return name.Error();
    permissions &= kPermissionBits;
    const int flags = FlagsOf(openMode) | O_CREAT;
    AutoDescriptor fd(open(name, flags | O_EXCL, permissions));
    const bool made = static_cast<bool>(fd);
    if (!made && replaces && errno == EEXIST) fd.Reset(open(name, flags, permissions));
    if (!fd) return ErrnoToMgErr(-1);
    MgErr err = LockAndEmpty(fd, denyMode, F_WRLCK, !made, true);
    if (!err) {
        if (group) SetRights(name, nullptr, group, nullptr);
        SetRights(name, nullptr, nullptr, &permissions);
        err = MakeStream(fd, openMode, file);
    }
    if (err && made) unlink(name);
    return err;
}

}  // namespace

MgErr FMOpen(File* file, Path path, uint32_t openMode, uint32_t denyMode) {
    if (!file) return kErrBadArg;
    *file = nullptr;
    if (openMode > 7 || denyMode > kDenyNeither) return kErrBadArg;
    const FileName name(path, true);
    if (name.Error()) return name.Error();
    AutoDescriptor fd(open(name, FlagsOf(openMode)));
    if (!fd) return ErrnoToMgErr(-1);
    const uint32_t access = openMode % 4;
    if (MgErr err = LockAndEmpty(fd, denyMode, access == kOpenReadOnly ? F_RDLCK : F_WRLCK,
                                 access == kOpenWriteOnlyTruncate, false))
        return err;
    return MakeStream(fd, openMode, file);
}

MgErr FCreate(File* file, Path path, uint32_t permissions, uint32_t openMode, uint32_t denyMode, ConstPStr group) {
    return Create(file, path, permissions, openMode, denyMode, group, false);
}
MgErr FCreateAlways(File* file, Path path, uint32_t permissions, uint32_t openMode, uint32_t denyMode,
                    ConstPStr group) {
    return Create(file, path, permissions, openMode, denyMode, group, true);
}

MgErr FMClose(File file) {
    if (!file) return kErrBadArg;
    return fclose(file) ? WriteErrorOf(errno, kErrIO) : kErrNone;
}

// ---- Reading and writing

// The stream forgets the error, which the next call would report as its own.
static MgErr EndFailedWrite(File file, MgErr otherwise) {
    const MgErr err = WriteErrorOf(errno, otherwise);
    clearerr(file);
    return err;
}

MgErr FMRead(File file, int32_t count, uint32_t* countRead, void* buffer) {
    if (countRead) *countRead = 0;
    if (!file || count < 0 || (count && !buffer)) return kErrBadArg;
    if (__fpending(file) && fflush(file)) return EndFailedWrite(file, kErrIO);  // reading would lose it
    const size_t got = count ? fread(buffer, 1, static_cast<size_t>(count), file) : 0;
    if (countRead) *countRead = static_cast<uint32_t>(got);
    const bool failed = ferror(file), ended = feof(file);
    if (!failed && !ended) return kErrNone;
    if (failed) DbgMsg(kDPrintf) << "FMRead returned err " << errno;
    clearerr(file);
    return failed ? kErrIO : kErrEOF;
}

MgErr FMWrite(File file, int32_t count, uint32_t* countWritten, const void* buffer) {
    if (countWritten) *countWritten = 0;
    if (!file || count < 0 || (count && !buffer)) return kErrBadArg;
    if (!count) return kErrNone;
    const size_t done = fwrite(buffer, 1, static_cast<size_t>(count), file);
    if (countWritten) *countWritten = static_cast<uint32_t>(done);
    return ferror(file) ? EndFailedWrite(file, kErrNoPermission) : kErrNone;
}

MgErr FMWriteEOL(File file) {
    if (!file) return kErrBadArg;
    return putc('\n', file) == EOF ? EndFailedWrite(file, kErrIO) : kErrNone;
}

int32_t FPrintf(File file, const char* format, ...) {
    if (!format || strlen(format) > INT32_MAX) return -1;
    const int32_t formatLength = static_cast<int32_t>(strlen(format));
    va_list args;
    va_start(args, format);
    va_list again;
    va_copy(again, args);
    const int32_t length = SPrintfv(nullptr, -1, format, formatLength, args);
    va_end(args);
    AutoDSPtr<char> text(length > 0 ? reinterpret_cast<char*>(DSNewPtr(static_cast<size_t>(length))) : nullptr);
    if (text) SPrintfv(text.Get(), length, format, formatLength, again);
    va_end(again);
    if (length < 0 || (length && !text)) return -1;
    uint32_t written;
    return FMWrite(file, length, &written, text.Get()) ? -1 : static_cast<int32_t>(written);
}

// What is no disk file has no disk to go to.
MgErr FFlush(File file) {
    if (!file) return kErrBadArg;
    if (fflush(file)) return EndFailedWrite(file, kErrIO);
    const int fd = fileno(file);
    if (fcntl(fd, F_GETFL) & O_SYNC || !fsync(fd) || errno == EINVAL || errno == EROFS) return kErrNone;
    return WriteErrorOf(errno, kErrIO);
}

// ---- Positions

MgErr FMTell64(File file, uint64_t* position) {
    if (!file || !position) return kErrBadArg;
    const off_t at = ftello(file);
    if (at < 0) return ErrnoToMgErr(-1);
    *position = static_cast<uint64_t>(at);
    return kErrNone;
}

MgErr FGetEOF64(File file, uint64_t* size) {
    uint64_t position;
    if (!size) return kErrBadArg;
    if (MgErr err = FMTell64(file, &position)) return err;
    struct stat status;
    if (!fstat(fileno(file), &status) && S_ISREG(status.st_mode)) {
        // What the stream has not written yet ends at its position. Asked this way it keeps its buffer.
        const auto written = static_cast<uint64_t>(status.st_size);
        *size = __fpending(file) ? std::max(written, position) : written;
        return kErrNone;
    }
    if (fseeko(file, 0, SEEK_END)) return ErrnoToMgErr(-1);
    const MgErr err = FMTell64(file, size);
    if (fseeko(file, static_cast<off_t>(position), SEEK_SET)) return ErrnoToMgErr(-1);
    return err;
}

static MgErr GetLowBits(MgErr (*get)(File, uint64_t*), File file, uint32_t* out) {
    uint64_t value;
    if (!out) return kErrBadArg;
    const MgErr err = get(file, &value);
    if (!err) *out = static_cast<uint32_t>(value);
    return err;
}
MgErr FMTell(File file, uint32_t* position) {
    return GetLowBits(FMTell64, file, position);
}
MgErr FGetEOF(File file, uint32_t* size) {
    return GetLowBits(FGetEOF64, file, size);
}

MgErr FMSeek(File file, int32_t offset, int32_t from) {
    return FMSeek64(file, offset, from);
}

// Others may have changed the file since its buffer was read. fflush alone keeps what lies before the position, and
// fseeko goes back into that.
static bool ForgetWhatWasRead(File file) {
    if (fflush(file)) return false;
    if (__freading(file)) file->_IO_read_base = file->_IO_read_ptr = file->_IO_read_end = file->_IO_buf_base;
    return true;
}

MgErr FMSeek64(File file, int64_t offset, int32_t from) {
    if (!file) return kErrBadArg;
    if (!offset && from == kFromCurrent) return kErrNone;
    uint64_t position = 0, end;
    if (from == kFromCurrent)
        if (MgErr err = FMTell64(file, &position)) return err;
    if (MgErr err = FGetEOF64(file, &end)) return err;
    const uint64_t base = from == kFromStart ? 0 : from == kFromCurrent ? position : end;
    int64_t target;
    if (__builtin_add_overflow(static_cast<int64_t>(base), offset, &target) || target > static_cast<int64_t>(end))
        return kErrEOF;
    if (!ForgetWhatWasRead(file)) return EndFailedWrite(file, kErrIO);
    if (fseeko(file, target < 0 ? 0 : target, SEEK_SET)) return ErrnoToMgErr(-1);
    clearerr(file);
    return target < 0 ? kErrEOF : kErrNone;
}

MgErr FSetEOF(File file, int32_t size) {
    return FSetEOF64(file, size);
}

MgErr FSetEOF64(File file, int64_t size) {
    if (!file || size < 0) return kErrBadArg;
    uint64_t position;
    if (fflush(file)) return EndFailedWrite(file, kErrIO);
    if (MgErr err = FMTell64(file, &position)) return err;
    if (ftruncate(fileno(file), size)) return ErrnoToMgErr(-1);
    const bool behind = position > static_cast<uint64_t>(size);
    return behind && fseeko(file, size, SEEK_SET) ? ErrnoToMgErr(-1) : kErrNone;
}

// The stream's position is not the descriptor's, so a range from there counts from the start. What is written under a
// lock reaches the file before the lock ends, and what was read before it is read again.
MgErr FLockOrUnlockRange(File file, int32_t from, int32_t offset, int32_t length, int32_t lock) {
    if (!file || from < kFromStart || from > kFromCurrent) return kErrBadArg;
    uint64_t position;
    if (MgErr err = FMTell64(file, &position)) return err;
    const MgErr written = fflush(file) ? EndFailedWrite(file, kErrIO) : MgErr{kErrNone};
    if (written && lock) return written;
    struct flock range {};
    range.l_type = lock ? F_WRLCK : F_UNLCK;
    range.l_whence = from == kFromEnd ? SEEK_END : SEEK_SET;
    range.l_start = (from == kFromCurrent ? static_cast<off_t>(position) : 0) + offset;
    range.l_len = length;
    if (fcntl(fileno(file), F_SETLK, &range)) return ErrnoToMgErr(-1);
    return lock && !ForgetWhatWasRead(file) ? EndFailedWrite(file, kErrIO) : written;
}

// ---- Rights

MgErr SetRights(const char* name, ConstPStr owner, ConstPStr group, const uint32_t* permissions) {
    uint32_t uid = UINT32_MAX, gid = UINT32_MAX;  // stay as they are
    if (group && GroupNameToGid(group, &gid)) return kErrIO;
    if (owner && UserNameToUid(owner, &uid)) return kErrIO;
    struct stat status;
    if (MgErr err = GetStatus(name, true, &status)) return err;
    // Giving a file away takes its set-id bits, so the permissions come last.
    if ((owner || group) && chown(name, uid, gid)) return errno == ENOTDIR ? MgErr{kErrNotFound} : ErrnoToMgErr(-1);
    if (!permissions) return kErrNone;
    const mode_t mode = (*permissions & kPermissionBits) | (status.st_mode & 07000);
    return chmod(name, mode) ? ErrnoToMgErr(-1) : kErrNone;
}

MgErr FSetAccessRights(Path path, ConstPStr owner, ConstPStr group, const uint32_t* permissions) {
    const FileName name(path);
    if (name.Error()) return name.Error();
    return owner || group || permissions ? SetRights(name, owner, group, permissions) : kErrNone;
}

MgErr FGetAccessRights(Path path, PStr owner, PStr group, uint32_t* permissions) {
    const FileName name(path);
    struct stat status;
    if (name.Error() || !owner || !group || !permissions) return kErrBadArg;
    if (MgErr err = GetStatus(name, true, &status)) return err;
    UidToUserName(status.st_uid, owner);
    GidToGroupName(status.st_gid, group);
    *permissions = status.st_mode & kPermissionBits;
    return kErrNone;
}

// The system tells the mask only while it changes it. Files that other threads make meanwhile are private then, never
// open to all.
static uint32_t SwapForMask() {
    ThMutexScope lock(gFileManagerMutex);
    const mode_t mask = umask(077);
    umask(mask);
    return mask;
}

uint32_t FGetDefPerm(uint32_t permissions) {
    uint32_t mask = UINT32_MAX;
    if (FILE* status = fopen("/proc/self/status", "re")) {
        char line[256];
        while (mask == UINT32_MAX && fgets(line, sizeof line, status)) sscanf(line, "Umask: %o", &mask);
        fclose(status);
    }
    return permissions & ~(mask == UINT32_MAX ? SwapForMask() : mask);
}

LStrHandle FGetDefGroup(LStrHandle groupName) {
    uint8_t name[256];
    GidToGroupName(getegid(), name);
    LStrHandle result = groupName;
    const size_t size = sizeof(int32_t) + name[0];
    if (DSSetHandleSizeOrNewHandle(reinterpret_cast<UHandle*>(&result), size)) return nullptr;
    PToLStr(name, *result);
    return result;
}
