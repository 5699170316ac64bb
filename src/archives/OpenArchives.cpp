/*
 * Shares open archives between their users and lets writers work on temporary copies. OpenArchive
 * looks for the archive in a table of one reader and four writers, or fills a slot, and counts the
 * users; each successful open needs one CloseArchive. When the last user is gone, the slot is
 * flushed at once or kept while caching is on. Flushing a writer closes its copy and, if that was
 * changed, puts it in the archive's place, or rescues it elsewhere if that fails. One recursive
 * mutex guards the table and the caching state.
 */
#include "archives/OpenArchives.h"

#include <cstdio>
#include <map>
#include <mutex>
#include <set>
#include <utility>

#include "archives/Above.h"
#include "archives/ArchiveDirectory.h"
#include "archives/DefaultPaths.h"
#include "archives/QXZip.h"
#include "execsys/CleanupProcs.h"
#include "execsys/EContext.h"
#include "mgcore/DebugStream.h"
#include "mgcore/FileManager.h"
#include "mgcore/FileReplacement.h"
#include "mgcore/ProcessMark.h"
#include "mgcore/QXExcept.h"
#include "mgcore/ResourceManager.h"
#include "mgcore/ServiceRegistry.h"
#include "mgcore/Settings.h"
#include "qxrt/Execution.h"
#include "qxrt/Threads.h"
#include "qxrt/Time.h"

// Limits for the loop in WriteBack: how often it tries, and how many milliseconds it waits between
// two tries.
ArchiveWriteBack gArchiveWriteBack = {10, 200};

namespace {

// At most this many archives can be in use for writing at once; one more gets kErrFileBusy.
constexpr int32_t kWriters = 4;
constexpr uint32_t kFileChanged = 32;

// One slot of the table. It owns both paths, and copy is set for writers only. A slot with no
// users need not be free: it may be kept for the next open, and a kChanged one still holds changes
// that the archive lacks.
struct OpenOne {
    enum Mode { kFree, kReading, kWriting, kChanged };  // changed: the copy differs from the archive
    uint32_t refNum = 0;
    Mode mode = kFree;
    int32_t users = 0;
    Path path = nullptr;
    Path copy = nullptr;  // where it is changed; it may lie on a larger disk
    bool hasDates = false;
    uint32_t dates[2] = {};
    FileState copied;  // the archive, when the copy was made
};

// Recursive, because functions that lock call one another, as CloseArchive does with
// IsArchiveCaching, and because callers may hold an ArchiveLock around several calls.
std::recursive_mutex gMutex;
OpenOne gOpen[1 + kWriters];  // the first is for reading
// The depth counts calls of BeginArchiveCaching that have not been ended. gLastWriter runs from 0
// to 3, and starts at -1 so that writer 0 is taken first.
int32_t gCachingDepth, gLastWriter = -1;
int32_t gKeepsWriters = 1;              // a setting
std::map<uint32_t, int32_t> gOutdated;  // readers that gave way to others: how many still use each
std::set<const DataSpace*> gPrograms;   // that have switched caching on

MgErr TemporaryPath(const OpenOne& one, Path* path) {
    if (!(*path = FEmptyPath(nullptr))) return kErrNoMemory;
    if (const MgErr err = GetAppFolder(kTempFolder, *path)) return err;
    // The number is that of the writer: gOpen[1] gives 0 and gOpen[4] gives 3. As a slot uses its
    // name again, an old copy must be gone before the next one is made.
    return (*path)->AppendName("tarc" + ProcessMark() + "_" + std::to_string(&one - gOpen - 1) + ".vpk");
}

void Forget(OpenOne* one) {
    FDestroyPath(&one->path);
    FDestroyPath(&one->copy);
    *one = OpenOne();
}

void RemoveCopy(Path copy) {
    const MgErr err = FRemove(copy);
    if (err && err != kErrNotFound) DbgMsg(kDWarn) << "error removing \"" << *copy << "\": " << err;
}

// The name of the copy is used again. What could not be written must not go with it.
void Rescue(Path copy, Path archive, MgErr why) {
    // The first try uses the archive's own name, then come "rescued.vpk", "rescued2.vpk" and so on
    // up to "rescued99.vpk", all in the folder of the copy. A name that cannot be used leads to
    // the next one.
    for (int i = 0; i < 100; i++) {
        AutoPath target;
        *target.Var() = FEmptyPath(nullptr);
        if (!target.Get() || FDirName(copy, target)) return;
        const std::string name = i < 2 ? "rescued.vpk" : "rescued" + std::to_string(i) + ".vpk";
        const MgErr named = i ? target.Get()->AppendName(name) : target.Get()->AppendName(archive->ElementName());
        if (named || FMove(copy, target)) continue;
        DbgMsg(kDWarn) << "The changes of " << *archive << " are in " << *target.Get();
        TryMgErr([&] { OfferRescuedArchive(PathRef(target.Get()), PathRef(archive), why); });
        return;
    }
}

FileState StateOf(Path archive) {
    return FileState::Of(PathRef(archive).ToString(PathRefFormatUnix()));
}

// The copy becomes the archive, and other names of the old file keep that. In one step, as nobody may be killed between
// two.
MgErr MoveInPlace(Path copy, Path archive) {
    AutoPath beside;
    *beside.Var() = FEmptyPath(nullptr);
    if (!beside.Get()) return kErrNoMemory;
    MgErr err = FDirName(archive, beside);
    if (!err) err = beside.Get()->AppendName(copy->ElementName() + ".new");
    // The move may have to copy between disks and take long, so it goes to a name beside the
    // archive first. The rename then stays within one folder and replaces the archive at once.
    if (!err) err = FMove(copy, beside);
    if (err) return err;
    const auto nameOf = [](Path path) { return PathRef(path).ToString(PathRefFormatUnix()); };
    if (!rename(nameOf(beside).c_str(), nameOf(archive).c_str())) return kErrNone;
    // The error is fetched before FMove, which may change errno. Moving the file back puts it
    // where the next attempt, or Rescue, looks for it.
    err = ErrnoToMgErr(-1);
    FMove(beside, copy);
    return err;
}

// copied: the archive, when the copy was made. 5 when it is another one now, of another process, say.
MgErr WriteBack(Path copy, Path archive, const FileState& copied) {
    constexpr uint32_t kPatienceMs = 15000;  // with those who replace other files there, one of whom may have stopped
    const uint32_t start = MilliSecs();
    MgErr err = kErrNone;
    int32_t attempt = 0;
    do {
        if (attempt) ThSleep(static_cast<uint32_t>(gArchiveWriteBack.pauseMs));
        // The archive is looked at anew before each attempt. If it has become another file, the
        // loop ends with kErrFileBusy instead of overwriting it; if it is gone, the copy is put
        // there all the same.
        const FileState now = StateOf(archive);
        err = kErrFileBusy;
        if (now.hasName && now.IsOtherThan(copied)) break;
        // In one step: whoever is killed leaves the old one or the new one.
        err = GetSetting("SaveBackIntoOriginalFile") ? FCopyThenRemoveUnlessChanged(copy, archive, &copied)
                                                     : MoveInPlace(copy, archive);
        // Time limits only the waiting for a busy file; other errors are tried again until the
        // attempts run out.
        if (err == kErrFileBusy && MilliSecs() - start >= kPatienceMs) break;
    } while (++attempt < gArchiveWriteBack.attempts && err);
    if (err || attempt > 1)
        DbgMsg(kDPrintf) << "MoveTmpFileToDestCore " << (err ? "failed" : "succeeded") << " after " << attempt
                         << " attempts on " << *archive;
    // Whatever the reason, the copy has to leave its name now, since the caller is about to give
    // up the slot.
    if (err) Rescue(copy, archive, err);
    return err;
}

// The slot is given up in any case; the users decide who closes the file. Without users it is
// closed here. A single user closes it through CloseArchive, which no longer finds the number in
// the table. With three, gOutdated starts at 3, and the third CloseArchive brings it to 0 and
// closes the file.
MgErr FlushReader(OpenOne* one) {
    if (one->users > 1) DbgMsg(kDPrintf) << "Multiple people are referencing an archive being flushed.";
    MgErr err = kErrNone;
    if (!one->users)
        err = RCloseFile(one->refNum);
    else if (one->users > 1)  // the last of them closes the file
        TryMgErr([&] { gOutdated[one->refNum] = one->users; });
    Forget(one);
    return err;
}

MgErr FlushWriter(OpenOne* one, bool keep) {
    if (one->users)
        DbgMsg(kDWarn) << "Flushing cached archive while someone still has the refnum. Flushing \"" << *one->path
                       << "\"";
    const Path copy = one->copy;
    uint32_t attributes = 0;
    // The attributes must be read before closing, as afterwards they no longer tell whether there
    // were changes.
    RGetFileAttrs(one->refNum, &attributes);
    MgErr err = RCloseFile(one->refNum);
    if (err && attributes & kFileChanged) {  // they are lost, but the copy is as it was before them
        // With the flag cleared, the second close has no changes to write and can release the
        // file.
        RSetFileAttrs(one->refNum, attributes & ~kFileChanged);
        RCloseFile(one->refNum);
    } else if (attributes & kFileChanged) {
        one->mode = OpenOne::kChanged;
    }
    // A kept writer is opened again under a new number, with its changes already in the copy. It
    // stays kChanged, so that a later flush writes the archive even if nothing more is changed. If
    // it does not open, it is written back now as if it were not to be kept.
    if (keep && !ROpenFile(copy, 0, &one->refNum, nullptr, nullptr)) return err;
    if (one->mode == OpenOne::kChanged) {
        const MgErr written = WriteBack(copy, one->path, one->copied);
        if (!err) err = written;
    } else {
        RemoveCopy(copy);
    }
    Forget(one);
    return err;
}

MgErr Flush(OpenOne* one, bool keep) {
    if (one->mode == OpenOne::kFree) return kErrNone;
    return one->mode == OpenOne::kReading ? FlushReader(one) : FlushWriter(one, keep);
}

// The next of the writers that nobody uses; 5 when there is none.
MgErr TakeWriter(OpenOne** writer) {
    // The search goes round, starting after the writer taken last, so slots are reused in turn:
    // after 3 comes 0. A slot without users may still hold changes of another archive; these are
    // written first, and an error there makes the new open fail.
    for (int32_t i = 0; i < kWriters; i++) {
        gLastWriter = (gLastWriter + 1) % kWriters;
        *writer = &gOpen[1 + gLastWriter];
        if (!(*writer)->users) return Flush(*writer, false);
    }
    return kErrFileBusy;
}

MgErr CopyArchive(Path archive, Path copy) {
    uint32_t file = 0;
    // The archive is opened and closed before it is copied, so that one that cannot be opened this
    // way fails now and not after the changes have been made.
    MgErr err = ROpenFile(archive, 0, &file, nullptr, nullptr);  // whether it may be written
    if (!err) err = RCloseFile(file);
    if (!err) {
        FRemove(copy);
        err = FCopy(archive, copy);
    }
    if (err) DbgMsg(kDPrintf) << "CopyToTmpArc: err=" << err;
    return err;
}

// For a reader, archive and file are the same path; for a writer, file is the copy. The slot is
// remembered under archive, so later opens find it by the path they know.
MgErr Open(OpenOne* one, Path archive, Path file, uint32_t mode) {
    uint32_t type = 0;
    if (const MgErr err = ZipPathInZip(file) ? ZipOpenResFileInZip(nullptr, &one->refNum, *file, mode, &type)
                                             : ROpenFile(file, mode, &one->refNum, &type, nullptr))
        return FExists(file) == 2 ? MgErr{kErrNotFound} : err;
    MgErr err = type == kArchiveType ? ArchiveDirectory(one->refNum).Error() : MgErr{kErrBadArg};
    // Until FPathToPath has replaced it, this is the caller's path. That is why a failure sets it
    // to null before Forget, which would destroy it.
    one->path = archive;
    if (!err) err = FPathToPath(&one->path);
    if (err) {
        RCloseFile(one->refNum);
        one->path = nullptr;
        Forget(one);
        return err;
    }
    one->users = 1;
    one->mode = mode == kOpenArchiveToRead ? OpenOne::kReading : OpenOne::kWriting;
    return kErrNone;
}

OpenOne* FindOpen(uint32_t refNum) {
    for (OpenOne& one : gOpen)
        if (one.mode != OpenOne::kFree && one.refNum == refNum) return &one;
    return nullptr;
}

void StopCaching(void* program) {
    const ArchiveLock lock;
    // The program is erased only once, so the depth goes down once, whether caching is switched
    // off by a call or by the cleanup.
    if (gPrograms.erase(static_cast<DataSpace*>(program))) EndArchiveCaching();
}

class ArchiveService final : public RefcountedServiceObject_T<ArchiveService> {
public:
    const char* GetName() const override { return "Archive"; }
    // Uninitialize closes resource files, so their service must still be there then.
    void GetDependencies(IServiceDependencyList& list) override { list.Add(GetResourceManagerService()); }

private:
    MgErr Initialize() override {
        gKeepsWriters = GetSetting("gCachedArc.extreme");
        return kErrNone;
    }
    MgErr Uninitialize() override {
        const ArchiveLock lock;
        MgErr err = kErrNone;
        for (OpenOne& one : gOpen) {
            // Slots are flushed here even with users left, and a failure does not stop the others.
            // The first error is returned.
            if (one.users) DbgMsg(kDWarn) << "CleanUpCache: gCachedArc.path non-NULL";
            const MgErr flushed = Flush(&one, false);
            if (!err) err = flushed;
        }
        gCachingDepth = 0;
        gLastWriter = -1;
        gOutdated.clear();
        gPrograms.clear();
        ZipDirCacheClear();
        return err;
    }
};

}  // namespace

IServiceObject* GetArchiveService() {
    return ArchiveService::Instance();
}

ArchiveLock::ArchiveLock() {
    gMutex.lock();
}
ArchiveLock::~ArchiveLock() {
    gMutex.unlock();
}

MgErr OpenedArchive::Close() {
    // Nothing is closed after a failed open, and a second call does nothing, because the number
    // has been cleared.
    const MgErr err = m_refNum && !m_error ? CloseArchive(m_refNum, 0) : kErrNone;
    m_refNum = 0;
    return err;
}

MgErr OpenArchive(Path path, uint32_t* refNum, uint32_t mode) {
    *refNum = 0;
    if (mode > kOpenArchiveToRead || !FIsAbsPath(path)) return kErrBadArg;
    const ArchiveLock lock;
    for (OpenOne& one : gOpen) {
        if (one.mode == OpenOne::kFree || !FPathsEqual(one.path, path)) continue;
        // A reader cannot be turned into a writer, since it has the archive itself open and not a
        // copy. It gives up its slot, and its users go on with their number.
        if (one.mode == OpenOne::kReading && mode == kOpenArchiveToWrite) {
            FlushReader(&one);
            continue;
        }
        // A read request may get the writer of the same archive, and so sees changes that are not
        // written yet. A slot kept without users is taken up again here as well.
        one.users++;
        *refNum = one.refNum;
        return kErrNone;
    }
    OpenOne* one = gOpen;
    AutoPath copy;
    MgErr err;
    if (mode == kOpenArchiveToRead) {
        // There is one slot for reading, so another archive displaces the present one even if it
        // has users; FlushReader sees to them.
        Flush(one, false);
        err = Open(one, path, path, mode);
    } else {
        err = TakeWriter(&one);
        if (!err) err = TemporaryPath(*one, copy.Var());
        // The state is taken before the copy is made. A change by others during the copying thus
        // shows up as a difference in WriteBack; taken afterwards, it would go unnoticed.
        const FileState copied = StateOf(path);
        if (!err) err = CopyArchive(path, copy);
        if (!err) {
            err = Open(one, path, copy, mode);
            one->copied = copied;
            if (err)
                RemoveCopy(copy);
            else
                std::swap(one->copy, *copy.Var());
        } else if (FExists(path) == 2) {
            err = kErrNotFound;
        }
    }
    if (!err) *refNum = one->refNum;
    return err;
}

MgErr CloseArchive(uint32_t refNum, int32_t force) {
    const ArchiveLock lock;
    OpenOne* const one = FindOpen(refNum);
    // A number that is not in the table belongs to a reader that gave way, or to a file that this
    // table does not hold. With several users left only the count goes down; the last one closes
    // it.
    if (!one) {
        const auto outdated = gOutdated.find(refNum);
        if (outdated != gOutdated.end() && --outdated->second) return kErrNone;
        if (outdated != gOutdated.end()) gOutdated.erase(outdated);
        return RCloseFile(refNum);
    }
    if (one->users && --one->users) return kErrNone;
    const bool caching = IsArchiveCaching();
    // While caching is on, an unused reader stays open as it is, and so does a writer if the
    // setting says so. Otherwise a writer is closed and opened again, which brings its changes
    // into the copy but not into the archive. Without caching the archive is written at once;
    // force also ends the slot of a reader.
    if (caching && !force && (one->mode == OpenOne::kReading || gKeepsWriters)) return kErrNone;
    return Flush(one, caching && one->mode != OpenOne::kReading);
}

MgErr FlushArchivePath(Path path) {
    const ArchiveLock lock;
    for (OpenOne& one : gOpen) {
        if (one.mode == OpenOne::kFree || !path->IsWithin(*one.path)) continue;
        // An archive in use is not flushed, as its users would lose their number.
        if (one.users) return kErrFileBusy;
        if (const MgErr err = Flush(&one, false)) return err;
    }
    return kErrNone;
}

MgErr WriteArchiveNow(Path path) {
    const MgErr err = FlushArchivePath(path);
    // An archive in use is no error here: its changes are written at a later flush, once the last
    // user has closed it.
    return err == kErrFileBusy ? MgErr{kErrNone} : err;
}

void BeginArchiveCaching() {
    const ArchiveLock lock;
    gCachingDepth++;
}

void EndArchiveCaching() {
    const ArchiveLock lock;
    // An end without a beginning is reported and ignored, so that it does not cancel the next
    // beginning.
    if (--gCachingDepth < 0) {
        DbgMsg(kDWarn) << "stop arc caching?";
        gCachingDepth = 0;
    }
    // Unused writers are flushed at the end of an inner level too, the unused reader only at the
    // outermost. Going from 2 to 1 writes the changes but keeps the reader; going from 1 to 0
    // closes it as well. Errors are dropped, so whoever needs them calls WriteArchiveNow first.
    for (OpenOne& one : gOpen)
        if (!one.users && (one.mode != OpenOne::kReading || !gCachingDepth)) Flush(&one, false);
}

bool IsArchiveCaching() {
    const ArchiveLock lock;
    return gCachingDepth > 0;
}

MgErr FlushArchiveCache() {
    const ArchiveLock lock;
    MgErr err = kErrNone;
    for (OpenOne& one : gOpen) {
        // Archives in use are passed over. A failure does not keep the others from being flushed,
        // and the first error is returned.
        const MgErr flushed = one.users ? kErrNone : Flush(&one, false);
        if (!err) err = flushed;
    }
    return err;
}

MgErr RTSetArchiveCache(int32_t on) {
    const QE* const element = GetCurrentQE();
    DataSpace* const program = element ? TopLevelDataSpace(element->owner) : nullptr;
    if (!program) return kErrNone;  // nobody would switch it off again
    if (!on) {
        // The cleanup is removed first, as this call does its work.
        RTSetCleanupProc(StopCaching, program, kCleanRemove);
        StopCaching(program);
        return kErrNone;
    }
    bool isNew = false;
    const ArchiveLock lock;
    // A program counts once however often it switches caching on, so a single switch-off ends it.
    MgErr err = TryMgErr([&] { isNew = gPrograms.insert(program).second; });
    if (err || !isNew) return err;
    // Caching begins only when the cleanup is in place. If that fails, the program is taken out
    // again, so that a later call can try anew.
    err = static_cast<MgErr>(RTSetCleanupProc(StopCaching, program, kCleanOnIdle));
    if (err)
        gPrograms.erase(program);
    else
        BeginArchiveCaching();
    return err;
}

uint32_t DateOfOpenArchive(uint32_t archive, bool creation) {
    const ArchiveLock lock;
    OpenOne* const one = FindOpen(archive);
    if (!one) {
        DbgMsg(kDPrintf) << "GetCachedArchive returning NULL";
        return 0;
    }
    // The dates are those of the archive, not of the copy, and are read once for each slot. If
    // reading fails they stay 0 and are not asked for again.
    if (!one->hasDates) {
        FExtInfoRec info = {};
        if (!FGetExtendedInfo(one->path, &info, 0)) {
            one->dates[0] = info.mDate;
            one->dates[1] = info.cDate;
        }
        one->hasDates = true;
    }
    // The index is the flag itself: false gives the modification date at 0, true the creation date
    // at 1.
    return one->dates[creation];
}
