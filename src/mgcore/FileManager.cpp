// Open files.
#include "mgcore/FileManager.h"

#include <fcntl.h>
#include <unistd.h>

#include <cerrno>
#include <cstdarg>
#include <cstdio>
#include <cstring>
#include <new>
#include <utility>

#include "mgcore/DebugStream.h"
#include "mgcore/FileLocksPriv.h"
#include "mgcore/FileManagerPriv.h"
#include "mgcore/FileStreamPriv.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/PathManager.h"
#include "mgcore/PathRef.h"
#include "mgcore/PathTextFormatPriv.h"
#include "mgcore/QXExcept.h"
#include "mgcore/ServiceRegistry.h"
#include "mgcore/Strings.h"
#include "mgcore/ThMutex.h"
#include "mgcore/UnixUserUtil.h"

static ThMutex gFileManagerMutex;  // held while the process's mask is changed to read it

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
    // A negative value means that errno has the error, so callers pass -1 right after the failed
    // call, before anything else can change errno. Functions that return their error, such as
    // LockRange, have it passed on as it is.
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
        case EDQUOT:
            return kErrDiskFull;
        case ESPIPE:
            return kErrEOF;
        case EPERM:
        // A lock that another process holds is reported with EAGAIN or EACCES, so callers see a
        // locked file as kErrNoPermission.
        case EAGAIN:
        case EACCES:
        case EDEADLK:
        case ENOLCK:
            return kErrNoPermission;
    }
    return kErrIO;
}

// A full disk or quota is told apart everywhere; for other errors the caller decides what they
// mean.
MgErr WriteErrorOf(int32_t error, MgErr otherwise) {
    return error == ENOSPC || error == EDQUOT ? MgErr{kErrDiskFull} : otherwise;
}

// The error of a transfer. A thread whose wait was ended gets 1, since the file has been closed.
static MgErr ErrorOf(int32_t error, MgErr otherwise) {
    return error == ECANCELED ? MgErr{kErrBadArg} : WriteErrorOf(error, otherwise);
}

MgErr GetStatus(const char* name, bool followLinks, struct stat* status) {
    if (!(followLinks ? stat(name, status) : lstat(name, status))) return kErrNone;
    // ENOTDIR means that a part of the path is no folder, so nothing can exist under that name.
    // ErrnoToMgErr alone would make it kErrIO.
    return errno == ENOTDIR ? MgErr{kErrNotFound} : ErrnoToMgErr(-1);
}

FileName::FileName(Path path, bool changes) {
    if (!FIsAbsPath(path)) {
        m_error = kErrBadArg;
        return;
    }
    if (changes) path->FlushCache();
    m_error = TryMgErr([&] { return WritePathText(*path, GetDisplayTextFormat(), {}, &m_text); });
    // System calls stop at the first zero, so a name with one inside would mean another, shorter
    // name.
    if (m_text.find('\0') != m_text.npos) m_error = kErrBadArg;
    if (path->IsOfRootKind(PathRef::kUNC)) m_text.clear();  // would mean a file in the current folder
    // A text that is too long is emptied without setting an error here. The system refuses an
    // empty name with ENOENT, which callers then report as kErrNotFound.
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
    // Forgets the number before closing, even if close fails: Linux has freed it by then, and a
    // second close could hit a file that another thread has just opened.
    const int fd = Release();
    return fd < 0 || !close(fd);
}

// Moves a descriptor out of the low numbers. The duplicate gets the first free number from 900
// plus place on and stands for the same opening, so closing the first one loses nothing. If there
// is no such number, for example because the process's limit is lower, the caller keeps the one it
// had.
int WithHighNumber(int fd, OwnFile place) {
    constexpr int kLeast = 900;  // most processes may have 1024 open files
    const int aside = fd < 0 ? -1 : fcntl(fd, F_DUPFD_CLOEXEC, kLeast + static_cast<int>(place));
    if (aside < 0) return fd;
    close(fd);
    return aside;
}

// ---- Opening

namespace {

int FlagsOf(uint32_t openMode) {
    // The low two bits of the mode choose the entry. The last two are equal because O_TRUNC isn't
    // used: it would empty the file before LockAndEmpty has the lock.
    constexpr int kAccess[] = {O_RDWR, O_RDONLY, O_WRONLY, O_WRONLY};
    return kAccess[openMode % 4] | O_CLOEXEC | O_NOCTTY | (openMode & kOpenSynchronous ? O_SYNC : 0);
}

// Works for files that are open for reading only, too.
bool Empty(int fd) {
    // ftruncate refuses a descriptor that can't write. The name in /proc leads to the same file
    // even if it has been renamed since, and truncate then checks the right to write anew.
    const std::string name = "/proc/self/fd/" + std::to_string(fd);
    return !ftruncate(fd, 0) || !truncate(name.c_str(), 0);
}

// Empties a file, but only after its lock has been taken.
MgErr LockAndEmpty(int fd, uint32_t denyMode, short lockType, bool empties, bool excuseNoAccess) {
    // Start and length 0 mean the whole file, however far it grows.
    struct flock whole {};
    whole.l_type = lockType;
    const int error = denyMode == kDenyNeither ? 0 : LockRange(fd, whole);
    // Only EACCES can be excused, which creating a file asks for and opening one doesn't. A lock
    // refused with EAGAIN is an error in both cases.
    if (error && !(excuseNoAccess && error == EACCES)) return ErrnoToMgErr(error);
    struct stat status;
    // Devices and pipes have nothing to empty, so they are passed over rather than made to fail.
    if (empties && !fstat(fd, &status) && S_ISREG(status.st_mode) && !Empty(fd)) return ErrnoToMgErr(-1);
    return kErrNone;
}

MgErr OpenLocked(AutoDescriptor& fd, uint32_t openMode, uint32_t denyMode, short lockType, bool empties,
                 bool excuseNoAccess, File* file) {
    // If there is no memory for the stream, fd still has the descriptor. Afterwards the stream has
    // it, so fd must let go of it, or it would be closed twice; from then on a failure is cleaned
    // up through FMClose, and *file is null again.
    if (const MgErr err = FOpenDescriptor(fd, openMode, file)) return err;
    const MgErr err = LockAndEmpty(fd.Release(), denyMode, lockType, empties, excuseNoAccess);
    if (err) FMClose(std::exchange(*file, nullptr));
    return err;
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
    // O_EXCL makes it certain whether this call has made the file. That decides two things below:
    // a file that was there before is emptied, and only a new one is removed after a failure.
    AutoDescriptor fd(open(name, flags | O_EXCL, permissions));
    const bool made = static_cast<bool>(fd);
    // O_CREAT stays in the flags, in case the file has vanished since the first attempt. Such a
    // file still counts as not made here, so it is never unlinked.
    if (!made && replaces && errno == EEXIST) fd.Reset(open(name, flags, permissions));
    if (!fd) return ErrnoToMgErr(-1);
    const MgErr err = OpenLocked(fd, openMode, denyMode, F_WRLCK, !made, true, file);
    if (!err) {
        if (group) SetRights(name, nullptr, group, nullptr);
        // The process's mask has reduced the permissions given to open: with 0666 and a mask of
        // 022 the file starts as 0644, and this makes it 0666. The group comes first, since
        // changing it can clear bits. Failures of both calls are ignored, and the file stays open.
        SetRights(name, nullptr, nullptr, &permissions);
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
    // Readers share their lock, while anyone who can write needs an exclusive one. This also fits
    // what the system demands: a shared lock needs an opening that can read, an exclusive one an
    // opening that can write.
    return OpenLocked(fd, openMode, denyMode, access == kOpenReadOnly ? F_RDLCK : F_WRLCK,
                      access == kOpenWriteOnlyTruncate, false, file);
}

MgErr FCreate(File* file, Path path, uint32_t permissions, uint32_t openMode, uint32_t denyMode, ConstPStr group) {
    return Create(file, path, permissions, openMode, denyMode, group, false);
}
MgErr FCreateAlways(File* file, Path path, uint32_t permissions, uint32_t openMode, uint32_t denyMode,
                    ConstPStr group) {
    return Create(file, path, permissions, openMode, denyMode, group, true);
}

// On failure *file is null and the descriptor still belongs to the caller.
MgErr FOpenDescriptor(int fd, uint32_t openMode, File* file) {
    *file = new (std::nothrow) FileStream(fd, openMode);
    return *file ? kErrNone : kErrNoMemory;
}

MgErr FMClose(File file) {
    if (!file) return kErrBadArg;
    // The stream is deleted even if closing it fails, so the file mustn't be used again whatever
    // the result is.
    const int error = file->Close();
    delete file;
    return error ? ErrorOf(error, kErrIO) : kErrNone;
}

// The file mustn't be null, here and in the other functions that pass it on without a check.
int FDescriptor(File file) {
    return file->Descriptor();
}

void FAllowWaiting(File file, bool allow) {
    file->AllowWaiting(allow);
}
bool FCanWait(File file) {
    return file->CanWait();
}

// ---- Reading and writing

MgErr FMRead(File file, int32_t count, uint32_t* countRead, void* buffer) {
    if (countRead) *countRead = 0;
    if (!file || count < 0 || (count && !buffer)) return kErrBadArg;
    size_t got = 0;
    const int error = file->Read(buffer, static_cast<size_t>(count), &got);
    // Also set after an error, so the caller knows how much of the buffer is filled.
    if (countRead) *countRead = static_cast<uint32_t>(got);
    if (error) DbgMsg(kDPrintf) << "FMRead returned err " << error;
    if (error) return ErrorOf(error, kErrIO);
    // A short read is no loss: if 3 of 10 bytes were left, the buffer has them, countRead is 3 and
    // the result is kErrEOF.
    return got < static_cast<size_t>(count) ? kErrEOF : kErrNone;
}

MgErr FReadLine(File file, size_t most, std::string* line) {
    bool ended = false;
    line->clear();
    const int error = file->ReadLine(line, most, &ended);
    return error ? ErrorOf(error, kErrIO) : ended ? MgErr{kErrEOF} : MgErr{kErrNone};
}

MgErr FMWrite(File file, int32_t count, uint32_t* countWritten, const void* buffer) {
    if (countWritten) *countWritten = 0;
    if (!file || count < 0 || (count && !buffer)) return kErrBadArg;
    if (!count) return kErrNone;
    size_t done = 0;
    const int error = file->Write(buffer, static_cast<size_t>(count), &done);
    if (countWritten) *countWritten = static_cast<uint32_t>(done);
    // Unlike in the other transfers, an error without a meaning of its own becomes
    // kErrNoPermission here.
    return error ? ErrorOf(error, kErrNoPermission) : kErrNone;
}

MgErr FMWriteEOL(File file) {
    if (!file) return kErrBadArg;
    size_t done = 0;
    const int error = file->Write("\n", 1, &done);
    return error ? ErrorOf(error, kErrIO) : kErrNone;
}

// Formats twice: first without a buffer to learn the length, then into a block of just that size.
// Each pass uses up its argument list, hence the copy. The result is the number of bytes written,
// or -1.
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
    // An empty text has no block, which is no error: FMWrite accepts a null buffer when the count
    // is 0.
    if (length < 0 || (length && !text)) return -1;
    uint32_t written;
    return FMWrite(file, length, &written, text.Get()) ? -1 : static_cast<int32_t>(written);
}

// Succeeds for devices and pipes, which have no disk.
MgErr FFlush(File file) {
    if (!file) return kErrBadArg;
    if (const int error = file->Flush()) return ErrorOf(error, kErrIO);
    const int fd = file->Descriptor();
    // With O_SYNC each write has already waited for the disk, so fsync is left out. EINVAL comes
    // from files that can't be synchronized, EROFS from those on read-only disks.
    if (fcntl(fd, F_GETFL) & O_SYNC || !fsync(fd) || errno == EINVAL || errno == EROFS) return kErrNone;
    return WriteErrorOf(errno, kErrIO);
}

// Does only the first half of FFlush: without fsync, nothing here waits for the disk.
MgErr FWriteBack(File file) {
    const int error = file->Flush();
    return error ? ErrorOf(error, kErrIO) : kErrNone;
}

void FDropWritten(File file) {
    file->DropWritten();
}

void FTakeBack(File file, uint64_t start) {
    file->TakeBack(start);
}

// ---- Positions

MgErr FMTell64(File file, uint64_t* position) {
    return file && position ? ErrnoToMgErr(file->Tell(position)) : MgErr{kErrBadArg};
}

MgErr FGetEOF64(File file, uint64_t* size) {
    return file && size ? ErrnoToMgErr(file->GetSize(size)) : MgErr{kErrBadArg};
}

// Gives the low 32 bits without an error, so a position of 5 GiB comes out as 1 GiB. Callers with
// files of 4 GiB or more need the 64-bit functions.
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

MgErr FMSeek64(File file, int64_t offset, int32_t from) {
    if (!file) return kErrBadArg;
    // Staying in place succeeds before the position and the size are asked for, so it doesn't
    // depend on either.
    if (!offset && from == kFromCurrent) return kErrNone;
    uint64_t position = 0, end;
    if (from == kFromCurrent)
        if (MgErr err = FMTell64(file, &position)) return err;
    if (MgErr err = FGetEOF64(file, &end)) return err;
    // Any value other than kFromStart and kFromCurrent counts from the end.
    const uint64_t base = from == kFromStart ? 0 : from == kFromCurrent ? position : end;
    int64_t target;
    // A target behind the end leaves the position alone, whereas one before the start moves it to
    // 0; both give kErrEOF. In a file of 100 bytes at position 40, an offset of 70 leaves it at
    // 40, and one of -50 takes it to 0.
    if (__builtin_add_overflow(static_cast<int64_t>(base), offset, &target) || target > static_cast<int64_t>(end))
        return kErrEOF;
    if (const int error = file->Seek(target < 0 ? 0 : static_cast<uint64_t>(target))) return ErrorOf(error, kErrIO);
    return target < 0 ? kErrEOF : kErrNone;
}

MgErr FSetEOF(File file, int32_t size) {
    return FSetEOF64(file, size);
}

MgErr FSetEOF64(File file, int64_t size) {
    return file && size >= 0 ? ErrnoToMgErr(file->SetSize(static_cast<uint64_t>(size))) : MgErr{kErrBadArg};
}

// The file's position isn't that of the descriptor: so relative ranges are counted from the start of the file.
MgErr FLockOrUnlockRange(File file, int32_t from, int32_t offset, int32_t length, int32_t lock) {
    if (!file || from < kFromStart || from > kFromCurrent) return kErrBadArg;
    uint64_t position;
    if (MgErr err = FMTell64(file, &position)) return err;
    struct flock range {};
    range.l_type = lock ? F_WRLCK : F_UNLCK;
    range.l_whence = from == kFromEnd ? SEEK_END : SEEK_SET;
    range.l_start = (from == kFromCurrent ? static_cast<off_t>(position) : 0) + offset;
    // As usual for such locks, 0 reaches to the end and beyond, and a negative length means the
    // bytes before the start. At position 200 with offset 10, a length of 20 covers the bytes 210
    // to 229, and -20 covers 190 to 209.
    range.l_len = length;
    return ErrnoToMgErr(file->Lock(range, LockRange));
}

// ---- Rights

MgErr SetRights(const char* name, ConstPStr owner, ConstPStr group, const uint32_t* permissions) {
    uint32_t uid = UINT32_MAX, gid = UINT32_MAX;  // -1 leaves the owner and the group as they are
    // Both names are looked up before anything is changed, so an unknown one leaves the file as it
    // was.
    if (group && GroupNameToGid(group, &gid)) return kErrIO;
    if (owner && UserNameToUid(owner, &uid)) return kErrIO;
    struct stat status;
    if (MgErr err = GetStatus(name, true, &status)) return err;
    // Changing the owner clears the set-id bits: so permissions are set last.
    if ((owner || group) && chown(name, uid, gid)) return errno == ENOTDIR ? MgErr{kErrNotFound} : ErrnoToMgErr(-1);
    if (!permissions) return kErrNone;
    // The set-id and sticky bits come from the status read before chown, so they survive it: a
    // file with 04755 that is given 0700 ends up with 04700.
    const mode_t mode = (*permissions & kPermissionBits) | (status.st_mode & 07000);
    return chmod(name, mode) ? ErrnoToMgErr(-1) : kErrNone;
}

MgErr FSetAccessRights(Path path, ConstPStr owner, ConstPStr group, const uint32_t* permissions) {
    const FileName name(path);
    if (name.Error()) return name.Error();
    // With nothing to set, this succeeds without looking whether the file exists.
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

// The system tells the mask only while it changes it. Files that other threads make in that moment are private, never
// open to all.
static uint32_t SwapForMask() {
    // Without the mutex, a second thread could read the 077 of the first as the mask and put it
    // back last, which would leave the whole process with 077.
    ThMutexScope lock(gFileManagerMutex);
    const mode_t mask = umask(077);
    umask(mask);
    return mask;
}

uint32_t FGetDefPerm(uint32_t permissions) {
    // No mask has this value, so it stands for one that hasn't been found.
    uint32_t mask = UINT32_MAX;
    if (FILE* status = fopen("/proc/self/status", "re")) {
        char line[256];
        while (mask == UINT32_MAX && fgets(line, sizeof line, status)) sscanf(line, "Umask: %o", &mask);
        fclose(status);
    }
    // Reading /proc changes nothing, so swapping the mask is left for systems that don't show it
    // there. With a mask of 022, 0666 becomes 0644.
    return permissions & ~(mask == UINT32_MAX ? SwapForMask() : mask);
}

LStrHandle FGetDefGroup(LStrHandle groupName) {
    uint8_t name[256];
    GidToGroupName(getegid(), name);
    LStrHandle result = groupName;
    // The name has its length in its first byte, while the result starts with a count of four
    // bytes: "staff" needs 4 + 5 = 9.
    const size_t size = sizeof(int32_t) + name[0];
    // On failure the caller still has its own handle. On success it must go on with the returned
    // one, which may be new.
    if (DSSetHandleSizeOrNewHandle(reinterpret_cast<UHandle*>(&result), size)) return nullptr;
    PToLStr(name, *result);
    return result;
}
