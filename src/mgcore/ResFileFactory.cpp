/*
 * Opens, shares and creates resource files. Opening by path goes from OpenBytes, which gives
 * access to the bytes, to OpenFile, which builds a QXResFile on them; unique pointers own both
 * until the caller gets the bare pointer. Files opened read-only may enter a table that counts
 * their users: ROpenFile raises the count and EndSharing lowers it, both under gShareMutex. Start
 * has to come before the first opening and Stop after the last closing.
 */
#include "mgcore/ResFileFactory.h"

#include <map>
#include <memory>

#include "mgcore/ConfigManager.h"
#include "mgcore/DebugStream.h"
#include "mgcore/FileManagerPriv.h"
#include "mgcore/MGAppInterface.h"
#include "mgcore/PathRef.h"
#include "mgcore/ProcessLocations.h"
#include "mgcore/QXExcept.h"
#include "mgcore/ResFileIO.h"
#include "mgcore/WholeFile.h"
#include "mgcore/qxresfile.h"
#include "qxrt/Files.h"

namespace {

struct LexicalOrder {
    bool operator()(const PathRef& a, const PathRef& b) const { return a.Ordering(b, PathRef::kExactLexical) < 0; }
};
// The table does not own the file; the user who closes it last deletes it. users counts the
// openings that have not been ended.
struct SharedFile {
    QXResFile* file;
    uint32_t users;
};
using ShareTable = std::map<PathRef, SharedFile, LexicalOrder>;

ThMutex gShareMutex;      // guards the table; lock it before the mutex of the files
ShareTable* gShareTable;  // null when nothing is shared

MgErr OpenBytes(Path path, uint32_t permission, std::unique_ptr<ResFileIO>* io) {
    // Asked before opening, because opening a pipe can wait until somebody writes to it.
    if (FIsNotRegularFile(path)) return kErrIO;
    File file = nullptr;
    const MgErr err = FMOpen(&file, path, permission, kDenyNeither);
    if (err) return err == kErrBadArg && FIsAbsPath(path) ? MgErr{kErrNotFound} : err;
    *io = std::make_unique<ResFileIO>(file, permission == kOpenReadOnly);
    return kErrNone;
}

MgErr OpenFile(std::unique_ptr<ResFileIO> io, std::unique_ptr<QXResFile>* file, uint32_t* type, uint32_t* creator) {
    auto made = std::make_unique<QXResFile>();
    if (const MgErr err = made->Open(io.get())) return err;
    // Open has succeeded, so the file holds the object now and io must let go of it, or it would
    // be deleted twice. After an error above, io deletes it.
    io.release();
    const ResHeader header = made->GetHeader();
    if (type) *type = header.fileType;
    if (creator) *creator = header.creator;
    *file = std::move(made);
    return kErrNone;
}

void ClearOut(ResFile** file, uint32_t* type, uint32_t* creator) {
    if (file) *file = nullptr;
    if (type) *type = 0;
    if (creator) *creator = 0;
}

}  // namespace

MgErr ResFileFactory::Start() {
    int32_t share = 1, weak = 0;
    CfgGetDefault(FourCC("Bool"), "ShareReadOnlyResourceFiles", &share);
    CfgGetDefault(FourCC("Bool"), "UseWeakRsrcFileValidation", &weak);
    gUseWeakRsrcFileValidation = weak;
    if (const MgErr err = ThMutexCreate(&gResFileMutex, "ResFile")) return err;
    if (!share) return kErrNone;
    if (const MgErr err = ThMutexCreate(&gShareMutex, "ResFileShare")) return err;
    gShareTable = new ShareTable;
    return kErrNone;
}

// No thread may open or close files any more when this runs, since the mutexes go first. Files
// that are still in the table are not deleted with it.
void ResFileFactory::Stop() {
    ThMutexDestroy(gShareMutex);
    ThMutexDestroy(gResFileMutex);
    gShareMutex = gResFileMutex = nullptr;
    delete gShareTable;
    gShareTable = nullptr;
}

MgErr ResFileFactory::ROpenFile(Path path, uint32_t permission, ResFile** file, uint32_t* type, uint32_t* creator) {
    ClearOut(file, type, creator);
    if (!path || !file || permission > kOpenReadOnly) return kErrBadArg;
    return TryMgErr([&]() -> MgErr {
        std::unique_ptr<QXResFile> made;  // destroyed after the lock is free: closing a file takes it, too
        // Held until the new file is in the table. Otherwise two threads that open the same path
        // at once could both miss it and make two objects.
        QuietLock lock(gShareMutex);
        const bool mayShare = gShareTable && permission == kOpenReadOnly;
        if (mayShare) {
            const auto found = gShareTable->find(*path);
            if (found != gShareTable->end()) {
                found->second.users++;
                *file = found->second.file;
                const ResHeader header = found->second.file->GetHeader();
                if (type) *type = header.fileType;
                if (creator) *creator = header.creator;
                return kErrNone;
            }
        }
        std::unique_ptr<ResFileIO> io;
        if (const MgErr err = OpenBytes(path, permission, &io)) return err;
        if (const MgErr err = OpenFile(std::move(io), &made, type, creator)) return err;
        // Entered only after opening has succeeded, and while made still owns the file, so that an
        // exception from emplace frees it. Files opened for writing or with another extension stay
        // out of the table.
        if (mayShare && path->CopyExtension() == "rsc") gShareTable->emplace(*path, SharedFile{made.get(), 1});
        *file = made.release();
        return kErrNone;
    });
}

// The caller knows the object and not its path, so the table is searched by pointer. With two
// users the first call leaves 1 and answers kResFileStaysOpen; the second reaches 0, removes the
// entry and answers kErrNone, as for a file that was never shared.
MgErr ResFileFactory::EndSharing(const QXResFile* file) {
    QuietLock lock(gShareMutex);
    if (!gShareTable) return kErrNone;
    for (auto shared = gShareTable->begin(); shared != gShareTable->end(); ++shared) {
        if (shared->second.file != file) continue;
        if (--shared->second.users) return kResFileStaysOpen;
        gShareTable->erase(shared);
        break;
    }
    return kErrNone;
}

MgErr ResFileFactory::ROpenFileNoCache(UHandle image, uint32_t permission, ResFile** file, uint32_t* type,
                                       uint32_t* creator) {
    ClearOut(file, type, creator);
    if (!file || permission > kOpenReadOnly) return kErrBadArg;
    if (const MgErr err = DSCheckHandle(image)) return err;
    return TryMgErr([&]() -> MgErr {
        auto io = std::make_unique<ResFileIO>(image, permission == kOpenReadOnly);
        ResFileIO* bytes = io.get();
        std::unique_ptr<QXResFile> made;
        if (const MgErr err = OpenFile(std::move(io), &made, type, creator)) return err;
        // The image changes hands only now: after an error above it still belongs to the caller.
        // bytes is needed because io has been moved away by then.
        bytes->SetOwnsImage(true);
        *file = made.release();
        return kErrNone;
    });
}

MgErr ResFileFactory::ROpenFileOrApp(Path path, uint32_t permission, ResFile** file) {
    // An empty or null path means the program's own file, but only if MGGetIsRunTime says yes.
    // Otherwise ROpenFile gets the path as it is and answers kErrBadArg for null.
    if (!MGGetIsRunTime(nullptr) || (path && !FIsEmptyPath(path)))
        return ROpenFile(path, permission, file, nullptr, nullptr);
    return TryMgErr([&] {
        PathRef app;
        Path appPath = &app;
        const char* recorded = GetProgramFile();
        const MgErr err = recorded && *recorded ? FFileSystemCStrToPath(recorded, &appPath) : FAppExePath(appPath);
        return err ? err : ROpenFile(appPath, permission, file, nullptr, nullptr);
    });
}

MgErr ResFileFactory::RCreateMemFile(uint32_t creator, uint32_t type, ResFile** file) {
    ClearOut(file, nullptr, nullptr);
    if (!file) return kErrBadArg;
    return TryMgErr([&]() -> MgErr {
        auto made = std::make_unique<QXResFile>();
        if (const MgErr err = made->OpenNew(creator, type)) return err;
        *file = made.release();
        return kErrNone;
    });
}

MgErr ResFileFactory::RCreateFile(Path path, bool replace, uint32_t creator, uint32_t type, uint32_t permissions) {
    uint8_t bytes[ResHeader::kSize];
    ResHeader::New(type, creator).Write(bytes);
    if (replace) {  // others who have the old file open, and perhaps mapped, keep it
        const FileName name(path, true);
        if (name.Error()) return name.Error();
        return WriteWholeFile(name.Text(), {reinterpret_cast<const char*>(bytes), sizeof bytes}, &permissions);
    }
    File file = nullptr;
    if (const MgErr err = FCreate(&file, path, permissions, kOpenReadWrite, kDenyNeither, nullptr)) return err;
    const MgErr written = FMWrite(file, sizeof bytes, nullptr, bytes);
    // Closing can report a failed write late, so its result counts, too. After either error the
    // new file is removed, and the error of writing goes before that of closing.
    const MgErr closed = FMClose(file);
    if (!written && !closed) return kErrNone;
    FRemove(path);
    return written ? written : closed;
}

MgErr ResFileFactory::RGetFileTypeCreator(Path path, uint32_t* type, uint32_t* creator) {
    ClearOut(nullptr, type, creator);
    if (!path) return kErrBadArg;
    return TryMgErr([&]() -> MgErr {
        std::unique_ptr<ResFileIO> io;
        ResHeader header;
        // Reads just the header and makes no QXResFile, so the share table is not touched; io
        // closes the file at the end.
        if (const MgErr err = OpenBytes(path, kOpenReadOnly, &io)) return err;
        if (const MgErr err = QXResFile::ReadRsrcHeader(*io, &header)) return err;
        if (type) *type = header.fileType;
        if (creator) *creator = header.creator;
        return kErrNone;
    });
}

MgErr ResFileFactory::RGetModDate(Path path, uint32_t* date, int32_t* readOnly) {
    if (!date) {
        DbgMsg(kDWarn) << "ResFileFactory::RGetModDate, modDate==NULL.";
        return kErrBadArg;
    }
    return FGetFileModDate(path, nullptr, date, readOnly);
}
