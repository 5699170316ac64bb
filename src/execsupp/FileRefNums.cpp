// Refnums of open files. A cookie has a reference for being open and one for each user; the last one frees the record.
#include "execsupp/FileRefNums.h"

#include <sys/stat.h>

#include <new>
#include <string>
#include <utility>

#include "execsupp/Datalog.h"
#include "execsupp/WriteBuffer.h"
#include "execsys/DSHeader.h"
#include "execsys/EContext.h"
#include "execsys/LeakReport.h"
#include "mgcore/CookieManager.h"
#include "mgcore/DebugStream.h"
#include "mgcore/FileManager.h"
#include "mgcore/FileReplacement.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/PathRef.h"
#include "mgcore/ServiceRegistry.h"
#include "objmgr/RefnumPredicates.h"
#include "qxrt/Errors.h"
#include "qxrt/Execution.h"
#include "tdcore/TDOMIdImp.h"
#include "typedesc/DSTM.h"

namespace {

constexpr int32_t kUnbuffered = kOpenSynchronous;
constexpr uint16_t kMostAccess = 7;

// The table and its jar stay until the process has ended: threads may write that long, and close files that silent
// disks hold up.
RefCountedCookieJar<FileRefNumInfo*>& gJar = *new RefCountedCookieJar<FileRefNumInfo*>;
std::atomic<int32_t> gOpenCount;

void Free(FileRefNumInfo* info) {
    FDestroyPath(&info->path);
    delete info;
}
void Release(MagicCookie refnum, FileRefNumInfo* info) {
    if (gJar.ReleaseCookie(refnum) == 1) Free(info);
}

bool IsAborted(const QE* element) {
    return element && element->rAction;
}

// Call it with the mutex, after a change of what it looks at.
void UpdateWaiting(const FileRefNumInfo& info) {
    if (info.file) FAllowWaiting(info.file, !info.closes && !IsAborted(info.element));
}
void EndWaiting(MagicCookie refnum, bool closes) {
    FileRefNumInfo* info;
    if (!gJar.AcquireCookie(refnum, &info)) return;
    {
        const std::lock_guard<std::mutex> lock(info->mutex);
        info->closes |= closes;
        UpdateWaiting(*info);
        info->turn.notify_all();
    }
    Release(refnum, info);
}
void EndWaitingOfAborted(void* refnum) {
    EndWaiting(static_cast<MagicCookie>(reinterpret_cast<uintptr_t>(refnum)), false);
}

// Whether it is the calling thread's turn now.
bool TakeTurn(FileRefNumInfo& info) {
    const pthread_t self = pthread_self();
    pthread_t nobody{};
    if (info.thread != self && !info.thread.compare_exchange_strong(nobody, self)) return false;
    info.uses++;
    return true;
}
void EndTurn(FileRefNumInfo& info) {
    if (--info.uses) return;
    if (info.element) {
        const std::lock_guard<std::mutex> lock(info.mutex);
        info.element = nullptr;
        UpdateWaiting(info);
    }
    info.thread = pthread_t{};
    if (!info.waiting) return;
    const std::lock_guard<std::mutex> lock(info.mutex);
    info.turn.notify_all();
}
// False: while the thread waited, the refnum was disposed of, or its program aborted.
bool BeginTurn(FileRefNumInfo& info, MagicCookie refnum, bool closes) {
    // Whoever disposes of a refnum may have closed its file before.
    const auto canWait = [&] { return !closes && info.file && FCanWait(info.file); };
    bool isOurs = TakeTurn(info);
    if (!isOurs || canWait()) {
        std::unique_lock<std::mutex> lock(info.mutex);
        QE* const element = canWait() ? GetCurrentQE() : nullptr;
        if (element)
            RTSetCleanupProc(EndWaitingOfAborted, reinterpret_cast<void*>(uintptr_t{refnum}), kCleanOnClumpAbort);
        info.waiting++;
        info.turn.wait(lock, [&] { return isOurs || (isOurs = TakeTurn(info)) || IsAborted(element); });
        info.waiting--;
        if (!isOurs) return false;
        if (info.uses == 1) info.element = element;
        if (IsAborted(info.element)) UpdateWaiting(info);
    }
    if (!info.disposed) return true;
    EndTurn(info);
    return false;
}

int64_t IsFileRefnum(int64_t, int64_t refnum, int64_t) {
    return FIsARefNum(static_cast<MagicCookie>(refnum));
}

bool IsUsable(Path path) {
    return FIsAbsPath(path) && !FIsEmptyPath(path);
}

void SetCleanup(MagicCookie refnum, int32_t mode) {
    RTSetCleanupProc(FileRefnumCleanupProc, reinterpret_cast<void*>(uintptr_t{refnum}), mode);
}

// Closes the file after a failure, and answers the error of that failure.
MgErr CloseAfter(MgErr err, File file) {
    FMClose(file);
    return err;
}

// Opens or creates the file. *refnum is set only when a refnum had to be made for that.
MgErr OpenOrCreateFile(Path path, File* file, uint16_t operation, uint16_t access, uint16_t deny,
                       const TDImpPtr& record, MagicCookie* refnum) {
    const int32_t exists = FExists(path);
    if (exists == 2) return kErrOtherKindOfFile;
    if (!exists && (operation == kFileOpen || operation == kFileReplace)) return kErrNotFound;
    if (exists && (operation == kFileOpen || operation == kFileOpenOrCreate)) return FMOpen(file, path, access, deny);
    const bool replace = operation != kFileCreate && operation != kFileOpenOrCreate;
    const MgErr err = CreateFileForRefnum(path, {replace, access, deny}, record, refnum);
    if (err == kErrDuplicatePath && operation == kFileOpenOrCreate)  // somebody else has just made it
        return FMOpen(file, path, access, deny);
    return err ? err : FRefNumToFD(*refnum, file);
}

MgErr OpenDatalog(MagicCookie refnum, uint16_t access, uint16_t deny) {
    if (access % 4 == kOpenWriteOnly) access -= kOpenWriteOnly;  // writing takes the header, which must be read
    const MgErr err = ConvertDatalogFile(refnum, access, deny);
    if (err) CloseFileRefNum(refnum);
    return err;
}

}  // namespace

// ---- The table

OpenFile::OpenFile(MagicCookie refnum, bool closes) : m_info(nullptr), m_refnum(refnum) {
    FileRefNumInfo* info;
    if (!gJar.AcquireCookie(refnum, &info)) return;
    if (BeginTurn(*info, refnum, closes))
        m_info = info;
    else
        Release(refnum, info);
}

OpenFile::~OpenFile() {
    if (!m_info) return;
    EndTurn(*m_info);
    Release(m_refnum, m_info);
}

File OpenFile::Exchange(File file) const {
    const std::lock_guard<std::mutex> lock(m_info->mutex);
    return std::exchange(m_info->file, file);
}

MgErr OpenFile::Written() const {
    return m_info->access & kUnbuffered ? FFlush(m_info->file) : MgErr{kErrNone};
}
MgErr OpenFile::Written(MgErr err, uint64_t start) const {
    if (!err) err = Written();
    if (err) FTakeBack(m_info->file, start);
    return err;
}
uint64_t OpenFile::Position() const {
    uint64_t position;
    return FMTell64(m_info->file, &position) ? UINT64_MAX : position;
}

MgErr NewFileRefNum(Path path, File file, MagicCookie* refnum, uint16_t access, uint32_t dataVersion) {
    if (!refnum) return kErrBadArg;
    *refnum = 0;
    auto* info = new (std::nothrow) FileRefNumInfo;
    if (!info) return kErrNoMemory;
    info->path = path;
    info->file = file;
    info->access = access;
    info->dataVersion = dataVersion;
    const MgErr err = FPathToPath(&info->path);
    if (err) info->path = nullptr;
    if (!err) *refnum = gJar.NewCookie(info);
    if (*refnum) {
        gOpenCount++;
        return kErrNone;
    }
    Free(info);
    return kErrNoMemory;
}

MgErr DisposeFileRefNum(MagicCookie refnum) {
    const OpenFile file(refnum, true);
    if (!file) return kErrBadArg;
    file.Exchange(nullptr);  // its owner may have closed it
    file->disposed = true;
    gJar.ReleaseCookie(refnum);  // the reference for being open
    if (!--gOpenCount) ReleaseWriteBuffer();
    return kErrNone;
}

// The system's file is gone even when closing it fails, so the refnum goes too.
MgErr CloseFileRefNum(MagicCookie refnum) {
    EndWaiting(refnum, true);
    const OpenFile file(refnum, true);
    if (!file) return kErrBadArg;
    const File open = file.Exchange(nullptr);
    const MgErr err = open ? FMClose(open) : MgErr{kErrNone};
    const MgErr disposed = DisposeFileRefNum(refnum);
    return err ? err : disposed;
}

void FileRefnumCleanupProc(void* refnum) {
    if (const MgErr err = CloseFileRefNum(static_cast<MagicCookie>(reinterpret_cast<uintptr_t>(refnum))))
        DbgMsg(kDWarn) << "a file that a program left open could not be closed: error " << err;
}
static const LeakKind kFileKind(FileRefnumCleanupProc, 7, "File Reference");

MgErr InitFileIO() {
    if (!gJar.IsValid())
        if (const MgErr err = gJar.Create()) return err;
    for (const int32_t kind : {kRefnumDataLog, kRefnumByteStream})
        if (const MgErr err = RegisterIsARefnumFunction(kind, IsFileRefnum)) return err;
    return kErrNone;
}

// Files that are still open stay so: they belong to others.
void UninitFileIO() {
    CookieList left;
    gJar.GetCookieList(&left);
    for (int32_t i = 0; i < CookieListCount(&left); i++) DisposeFileRefNum(CookieListGetAt(&left, i));
    CookieListDispose(&left);
    ReleaseWriteBuffer();
}

namespace {
class FileIO_Service final : public RefcountedServiceObject_T<FileIO_Service> {
    const char* GetName() const override { return "FileIO"; }
    void GetDependencies(IServiceDependencyList& list) override { list.Add(GetFileManagerService()); }
    MgErr Initialize() override { return InitFileIO(); }
    MgErr Uninitialize() override {
        UninitFileIO();
        return kErrNone;
    }
};
}  // namespace
IServiceObject* GetFileIOService() {
    return FileIO_Service::Instance();
}

// ---- Opening and closing

// A file that is written anew keeps its permissions, and so does a device.
static uint32_t UsualPermissions(Path path, bool replace) {
    struct stat status;
    std::string name;
    const bool isThere = replace && !path->ToStringInFormat(&name, PathRefFormatUnix()) && !stat(name.c_str(), &status);
    return isThere ? status.st_mode & 0777 : FGetDefPerm(0666);
}

MgErr CreateFileForRefnum(Path path, const FileCreation& how, const TDImpPtr& record, MagicCookie* refnum) {
    if (!IsUsable(path)) return kErrNotAbsolute;
    if (how.deny > kDenyNeither || !refnum) return kErrBadArg;
    *refnum = 0;
    File file;
    const uint32_t permissions = how.permissions ? *how.permissions : UsualPermissions(path, how.replace);
    const auto create = how.replace ? FCreateAlways : FCreate;
    FolderLock making;  // who finds the log without its header waits for this
    if (record) making.Take(PathRef(path).ToString(PathRefFormatUnix()));
    const bool isNew = record && !FExists(path);
    if (const MgErr err = create(&file, path, permissions, how.access, how.deny, how.group)) return err;
    uint32_t version = 0;
    if (const MgErr err = record ? WriteNewDatalog(file, record, &version) : MgErr{kErrNone}) {
        if (isNew) FRemove(path);  // without its header the file is no log, and nobody could open or create one there
        return CloseAfter(err, file);
    }
    const MgErr err = NewFileRefNum(path, file, refnum, how.access, version);
    return err ? CloseAfter(err, file) : err;
}

MgErr RTFPOpen(Path path, uint16_t operation, uint16_t access, uint16_t deny, const DSTM* types, uint32_t index,
               MagicCookie* refnum, int32_t convert, const void* dataSpace) {
    if (!refnum) return kErrBadArg;
    if (convert) {
        const MgErr err = OpenDatalog(*refnum, access, deny);
        if (err)
            *refnum = 0;
        else
            SetCleanup(*refnum, kCleanOnIdle);
        return err;
    }
    *refnum = 0;
    if (!IsUsable(path)) return kErrNotAbsolute;
    if (access > kMostAccess || deny > kDenyNeither) return kErrBadArg;
    TDImpPtr record = types && index != DSTM::kNoValue ? DSTMGetTD(*types, index)->type : TDImpPtr();
    if (!record.IsValid()) record = {};
    if (record) {  // reading the header takes a file that can be read
        if (access % 4 == kOpenWriteOnlyTruncate) return kErrBadArg;
        if (access % 4 == kOpenWriteOnly) access -= kOpenWriteOnly;
    }
    File file;
    MagicCookie made = 0;
    if (const MgErr err = OpenOrCreateFile(path, &file, operation, access, deny, record, &made)) return err;

    DatalogCheck log{};
    MgErr err = record ? CheckDatalogType(file, record, DataSpaceContext(dataSpace), &log) : MgErr{kErrNone};
    if (err && !made && !FolderLock().Take(PathRef(path).ToString(PathRefFormatUnix())))  // it may be complete now
        err = CheckDatalogType(file, record, DataSpaceContext(dataSpace), &log);
    if (!err && !made) err = NewFileRefNum(path, file, &made, access, DatalogDataVersion(log.format));
    if (err) {
        if (made)
            CloseFileRefNum(made);
        else
            FMClose(file);
        return err;
    }
    *refnum = made;
    if (record) OpenFile(made)->context = DataSpaceContext(dataSpace);
    if (log.isOld && access % 4 != kOpenReadOnly) return kDatalogNeedsConversion;
    SetCleanup(made, kCleanOnIdle);
    return kErrNone;
}

MgErr FPOpenFilePrim(Path path, uint16_t operation, uint16_t access, MagicCookie* refnum, uint8_t unbuffered) {
    if (refnum) *refnum = 0;
    if (unbuffered) access += kOpenSynchronous;
    if (!IsUsable(path)) return kErrNotAbsolute;
    if (access > kMostAccess) return kErrBadArg;
    File file;
    MagicCookie made = 0;
    if (const MgErr err = OpenOrCreateFile(path, &file, operation, access, kDenyNeither, {}, &made)) return err;
    if (!made)
        if (const MgErr err = NewFileRefNum(path, file, &made, access, DatalogDataVersion(0)))
            return CloseAfter(err, file);
    if (!refnum) return CloseFileRefNum(made);
    *refnum = made;
    SetCleanup(made, kCleanOnIdle);
    return kErrNone;
}

MgErr RTFPClose(MagicCookie refnum) {
    SetCleanup(refnum, kCleanRemove);
    return CloseFileRefNum(refnum);
}

MgErr FPFlush(MagicCookie refnum) {
    const OpenFile file(refnum);
    return file ? FFlush(file.Get()) : MgErr{kErrBadArg};
}

// Closing a file ends its locks, so the file is opened anew. That must not empty it.
MgErr FPDenyAccess(MagicCookie refnum, uint16_t deny) {
    if (deny > kDenyNeither) return kErrBadArg;
    const OpenFile file(refnum);
    if (!file) return kErrBadArg;
    FExtInfoRec info;
    uint64_t position = 0;
    if (const MgErr err = FGetExtendedInfo(file->path, &info, UINT32_MAX)) return err;
    if (const MgErr err = FMTell64(file.Get(), &position)) return err;
    uint32_t access = file->access;
    if (access % 4 == kOpenWriteOnlyTruncate) access -= kOpenWriteOnlyTruncate - kOpenWriteOnly;
    const MgErr closed = FMClose(file.Exchange(nullptr));
    File again;
    MgErr err = FMOpen(&again, file->path, access, deny);
    file.Exchange(again);
    if (!err) err = FMSeek64(again, static_cast<int64_t>(position), kFromStart);
    if (closed) err = closed;
    if (err) RTFPClose(refnum);
    return err;
}

// ---- What a refnum stands for

MgErr FNewRefNum(Path path, File file, MagicCookie* refnum) {
    return NewFileRefNum(path, file, refnum, kOpenReadWrite, 0);
}
MgErr FDisposeRefNum(MagicCookie refnum) {
    return DisposeFileRefNum(refnum);
}

int32_t FIsARefNum(MagicCookie refnum) {  // doesn't wait for those who use the refnum
    FileRefNumInfo* info;
    if (!gJar.AcquireCookie(refnum, &info)) return 0;
    const bool isOpen = !info->disposed;
    Release(refnum, info);
    return isOpen;
}

int64_t FPIsARefnumDSP(const void* dataSpace, int64_t refnum, int32_t kind, int64_t flags) {
    return CallIsARefnumFunction(kind, static_cast<int64_t>(DataSpaceContext(dataSpace)), refnum, flags);
}

// These functions don't wait for those who read the file: a pipe may deliver nothing for long. The path never changes.
MgErr FRefNumToFD(MagicCookie refnum, File* file) {
    if (!file) return kErrBadArg;
    *file = nullptr;
    FileRefNumInfo* info;
    if (!gJar.AcquireCookie(refnum, &info)) return kErrBadArg;
    {
        const std::lock_guard<std::mutex> lock(info->mutex);
        *file = info->file;
    }
    Release(refnum, info);
    return *file ? kErrNone : kErrBadArg;
}

MgErr FRefNumToPath(MagicCookie refnum, Path path) {
    FileRefNumInfo* info;
    MgErr err = kErrBadArg;
    if (gJar.AcquireCookie(refnum, &info)) {
        if (!info->disposed) err = FPathCpy(path, info->path);
        Release(refnum, info);
    }
    if (err && path) FNotAPath(path);
    return err;
}

MgErr FPRefnumToPath(MagicCookie refnum, Path* path) {
    if (!path) return kErrNone;
    if (!*path) *path = FNotAPath(nullptr);
    if (!*path) return kErrNoMemory;
    const MgErr err = FRefNumToPath(refnum, *path);
    return err == kErrBadArg ? MgErr{kErrNone} : err;
}

MgErr SetFileIOErrorText(LStrHandle* text, MagicCookie refnum, Path path, MgErr error) {
    if (!error || !text) return error;
    const AutoPath own(FNotAPath(nullptr));
    if (own.Get() && !FRefNumToPath(refnum, own)) path = own;
    if (!path || FPathToDSString(path, text)) DSDisposeHandleVar(reinterpret_cast<UHandle*>(text));
    return error;
}

// ---- For the routines

MgErr UnbufferedIOError(MgErr err, MagicCookie refnum, int64_t byteCount, bool transfer) {
    if (err != kErrBadArg) return err;
    const OpenFile file(refnum);
    if (!file || !(file->access & kUnbuffered)) return err;
    uint64_t unused;
    uint32_t sector;
    if (!FGetVolSpace(file->path, &unused, &unused, &sector) && sector && byteCount % sector)
        return kErrNotWholeSectors;
    return transfer ? kErrNotAligned : err;
}

FileArgument::FileArgument(uint64_t file, int32_t isPath, uint16_t operation, uint16_t access, MagicCookie* refnum) {
    if (isPath) {
        m_error = FPOpenFilePrim(reinterpret_cast<Path>(file), operation, access, &m_refnum, 0);
        m_closes = !m_error && !refnum;
    } else {
        m_refnum = static_cast<MagicCookie>(file);  // whoever opens it will see whether it is a refnum
    }
    if (refnum) *refnum = m_refnum;
}

// Some disks say only when a file is closed that they are full.
MgErr FileArgument::Finish(MgErr err) {
    const MgErr closed = m_closes ? RTFPClose(m_refnum) : MgErr{kErrNone};
    m_closes = false;
    return err && err != kErrEOF ? err : closed ? closed : err;
}
