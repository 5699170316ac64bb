// Information about files, folders and volumes, and the parts of it that can be set.
#include <dirent.h>
#include <fcntl.h>
#include <sys/statvfs.h>
#include <unistd.h>
#include <utime.h>

#include <algorithm>
#include <cerrno>
#include <climits>
#include <cstdlib>
#include <cstring>
#include <numeric>
#include <vector>

#include "mgcore/DebugStream.h"
#include "mgcore/FileManagerPriv.h"
#include "mgcore/FileStreamPriv.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/PathExtensions.h"
#include "mgcore/PathItemElementPriv.h"
#include "mgcore/PathTextFormatPriv.h"
#include "mgcore/QXExcept.h"
#include "mgcore/StringUtils.h"
#include "mgcore/Strings.h"
#include "mgcore/Time.h"
#include "mgcore/UnixUserUtil.h"

// Answers questions about files, folders and volumes with stat and statvfs data, and writes back
// owner, permissions and modification date. Most functions turn the path into a FileName, check
// its error, and only then ask the system. The short FInfoRec calls convert to and from
// FExtInfoRec and leave the work to the extended ones. The volume functions climb from folder to
// parent until they find what they need. The PathRef methods near the end call the functions above
// them, and Size() and Volume() turn error codes into exceptions.
static constexpr uint32_t kNoType = FourCC("????"), kOwnCreator = FourCC("QRNX");
static constexpr uint32_t kSpecialAnswerMs = 4;

// ---- What is there

int32_t FExists(Path path) {
    const FileName name(path);
    struct stat status;
    // The second argument makes GetStatus() follow links, so a link whose target is missing counts
    // as absent. So does whatever can't be asked about, for instance for lack of permission.
    if (name.Error() || GetStatus(name, true, &status)) return 0;
    // 2 is a folder and 1 anything else, including pipes and devices.
    return S_ISDIR(status.st_mode) ? 2 : 1;
}

int32_t FIsNotRegularFile(Path path) {
    const FileName name(path);
    struct stat status;
    // A missing file answers 0 as well, so 0 alone doesn't prove that a regular file is there.
    return !name.Error() && !GetStatus(name, true, &status) && !S_ISREG(status.st_mode);
}

// The shared argument check of questions that have one output. The path is tested first, so with
// two bad arguments only the relative path is reported.
static MgErr CheckQuestion(Path path, int32_t* out, const char* relative, const char* null) {
    if (!FIsAbsPath(path))
        DbgMsg(kDWarnInternal) << relative;
    else if (!out)
        DbgMsg(kDWarnInternal) << null;
    else
        return kErrNone;
    return kErrBadArg;
}

MgErr FIsShortcut(Path path, int32_t* isShortcut) {
    if (MgErr err = CheckQuestion(path, isShortcut, "FIsShortcut: relative path passed in!",
                                  "FIsShortcut: NULL isShortcut passed in!"))
        return err;
    const FileName name(path);
    struct stat status;
    *isShortcut = 0;
    if (name.Error()) return name.Error();
    // Asks about the link itself; if it were followed, S_ISLNK could not be true.
    if (MgErr err = GetStatus(name, false, &status)) return err;
    *isShortcut = S_ISLNK(status.st_mode);
    return kErrNone;
}

// Answers 0 for any absolute path without looking at the disk, so a file that doesn't exist gives
// no error.
MgErr FIsHiddenFile(Path path, int32_t* isHidden) {
    const MgErr err = CheckQuestion(path, isHidden, "FIsHiddenFile: relative path passed in!",
                                    "FIsHiddenFile: NULL isHidden passed in!");
    if (!err) *isHidden = 0;
    return err;
}

// ---- Information records

static int64_t ToFileDate(time_t time) {
    // TToStd() converts in place, hence the 64-bit copy.
    int64_t seconds = time;
    TToStd(&seconds);
    return seconds;
}

static MgErr CountEntries(const char* name, int64_t* count) {
    DIR* folder;
    // A signal can interrupt opening, which is then simply repeated.
    do folder = opendir(name);
    while (!folder && errno == EINTR);
    if (!folder) return ErrnoToMgErr(-1);
    *count = -2;  // "." and ".." don't count
    // readdir answers null both at the end and on failure, and only errno tells them apart, so it
    // is cleared before each call. An interrupted call is repeated without being counted. A folder
    // with three files yields five entries, and -2 + 5 = 3.
    for (errno = 0; readdir(folder) || errno == EINTR; errno = 0)
        if (!errno) ++*count;
    // Taken before closedir, which may change errno.
    const MgErr err = ErrnoToMgErr(-1);
    closedir(folder);
    return err;
}

MgErr FGetExtendedInfo(Path path, FExtInfoRec* info, uint32_t) {
    const FileName name(path);
    if (name.Error() || !info) return kErrBadArg;
    *info = {};
    struct stat status;
    if (MgErr err = GetStatus(name, true, &status)) return err;
    // Streams that are open on this file may hold data that its size doesn't show yet. When some
    // were flushed, the status is out of date and is read again.
    if (S_ISREG(status.st_mode) && FlushOpenFiles(&status)) GetStatus(name, true, &status);
    info->type = info->creator = kNoType;
    info->folder = S_ISDIR(status.st_mode);
    if (info->folder) {
        // For a folder the size is the number of its entries, not bytes.
        if (MgErr err = CountEntries(name, &info->size)) return err;
    } else {
        info->size = status.st_size;
        // The type comes from the extension of the name alone; the contents aren't read. Without a
        // known extension both fields keep kNoType.
        if (const uint32_t type = HasRezExt(path)) {
            info->type = type;
            info->creator = kOwnCreator;
        }
    }
    info->permissions = status.st_mode & kPermissionBits;
    // Both dates are the time of the last modification, cut to 32 bits.
    info->cDate = info->mDate = static_cast<uint32_t>(ToFileDate(status.st_mtime));
    UidToUserName(status.st_uid, info->owner);
    GidToGroupName(status.st_gid, info->group);
    return kErrNone;
}

// Copies the fields that both records have.
template <class From, class To>
static void ConvertInfo(const From& from, To* to) {
    to->type = from.type;
    to->creator = from.creator;
    to->permissions = from.permissions;
    // The casts follow the field of the target: they widen towards the extended record and cut
    // towards the short one.
    to->size = static_cast<decltype(to->size)>(from.size);
    to->rfSize = static_cast<decltype(to->rfSize)>(from.rfSize);
    to->cDate = from.cDate;
    to->mDate = from.mDate;
    to->folder = from.folder;
    to->invisible = from.invisible;
    // Copies as many bytes as the target holds, so the three arrays must be equally long in both
    // records.
    memcpy(to->location, from.location, sizeof to->location);
    memcpy(to->owner, from.owner, sizeof to->owner);
    memcpy(to->group, from.group, sizeof to->group);
}

MgErr FGetInfo(Path path, FInfoRec* info) {
    FExtInfoRec extended;
    if (!info) return kErrBadArg;
    if (MgErr err = FGetExtendedInfo(path, &extended, UINT32_MAX)) return err;
    // Too large a size is reported, but the call still succeeds with the low 32 bits:
    // 5,000,000,000 becomes 705,032,704. Callers that may meet such files need FGetExtendedInfo().
    if (extended.size > INT32_MAX)
        DbgMsg(kDWarnInternal) << "Converting 64-bit to 32-bit, but size is too big! size=" << extended.size;
    ConvertInfo(extended, info);
    return kErrNone;
}

MgErr FSetExtendedInfo(Path path, const FExtInfoRec* info) {
    const FileName name(path, true);
    if (name.Error() || !info) return kErrBadArg;
    // The present values are read first so that only real changes are written.
    FExtInfoRec now;
    if (MgErr err = FGetExtendedInfo(path, &now, UINT32_MAX)) return err;
    // With null for owner and group SetRights() gets only the permissions to set. The two names
    // are passed on together when either differs.
    const bool sameOwner = PStrEqual(now.owner, info->owner) && PStrEqual(now.group, info->group);
    if (MgErr err =
            SetRights(name, sameOwner ? nullptr : info->owner, sameOwner ? nullptr : info->group, &info->permissions))
        return err;
    // Writing an unchanged date back would cut the fraction of a second off the file's time.
    if (info->mDate == now.mDate) return kErrNone;  // the record has only 32 bits of the date, and whole seconds
    int64_t seconds = UnwrapDate(info->mDate);
    StdToT(&seconds);
    // The access time is set to the same value, as utime takes both.
    const utimbuf times{seconds, seconds};
    return utime(name, &times) ? ErrnoToMgErr(-1) : kErrNone;
}

MgErr FSetInfo(Path path, FInfoRec* info) {
    if (!info) return kErrBadArg;
    // Fields that the short record lacks stay zero. FSetExtendedInfo() uses only owner, group,
    // permissions and mDate.
    FExtInfoRec extended{};
    ConvertInfo(*info, &extended);
    return FSetExtendedInfo(path, &extended);
}

MgErr FGetFileModDate(Path path, File file, uint32_t* date, int32_t* readOnly) {
    if (!date) return kErrBadArg;
    struct stat status;
    // An open file takes precedence, and the path is then not looked at.
    if (file) {
        if (fstat(FDescriptor(file), &status)) return ErrnoToMgErr(-1);
    } else {
        const FileName name(path);
        if (name.Error()) return name.Error();
        if (MgErr err = GetStatus(name, true, &status)) return err;
    }
    const int64_t seconds = ToFileDate(status.st_mtime);
    // A date outside 32 bits is reported and its low bits are still answered.
    if (seconds < 0 || seconds > UINT32_MAX) DbgMsg(kDWarnInternal) << "Truncating qxtime " << seconds;
    *date = static_cast<uint32_t>(seconds);
    // Looks at the owner's write bit only; whether the current user may write is another question.
    if (readOnly) *readOnly = !(status.st_mode & S_IWUSR);
    return kErrNone;
}

// ---- Volumes

MgErr FMGetVolPath(Path path, Path* mountPoint) {
    if (FileName(path).Error() || !mountPoint) return kErrBadArg;
    // TryMgErr() turns exceptions from the path operations into error codes for these C-style
    // callers.
    return TryMgErr([&]() -> MgErr {
        PathRef volume = *path;
        struct stat status;
        // A file that doesn't exist yet will lie in the folder above.
        while (const MgErr err = GetStatus(FileName(&volume), true, &status)) {
            // Even the root couldn't be asked, so there is nothing left to climb to.
            if (!volume.Depth()) return err;
            volume = volume.Parent();
        }
        // Climbs as long as the folder above is on the same device. For /mnt/usb/a with a disk
        // mounted at /mnt/usb, the step to /mnt shows another device, and /mnt/usb is the answer.
        // A parent that can't be asked also ends the climb.
        while (volume.Depth()) {
            PathRef parent = volume.Parent();
            struct stat above;
            if (GetStatus(FileName(&parent), true, &above) || above.st_dev != status.st_dev) break;
            volume = parent;
        }
        return volume.CopyToPath(mountPoint);
    });
}

MgErr FGetVolInfo(Path* path, VInfoRec* info) {
    if (!path || !info) return kErrBadArg;
    const FileName name(*path);
    struct statvfs volume;
    if (name.Error()) return name.Error();
    if (statvfs(name, &volume)) return ErrnoToMgErr(-1);
    // Sizes that don't fit the 32-bit fields become UINT32_MAX: 1,048,576 blocks of 4,096 bytes
    // are 4,294,967,296, one too many. The multiplication is checked too, since it could wrap
    // around 64 bits to a small number.
    const auto bytes = [&](uint64_t blocks) {
        uint64_t size;
        const bool large = __builtin_mul_overflow(blocks, volume.f_frsize, &size) || size > UINT32_MAX;
        return large ? UINT32_MAX : static_cast<uint32_t>(size);
    };
    *info = {bytes(volume.f_blocks), bytes(volume.f_blocks - volume.f_bfree), bytes(volume.f_bavail)};
    // The path is input and output at once, and is replaced by the mount point only after the
    // volume has been asked.
    return FMGetVolPath(*path, path);
}

MgErr FGetVolSpace(Path path, uint64_t* available, uint64_t* total, uint32_t* blockSize) {
    if (!available || !total || !blockSize || !FIsAbsPath(path)) return kErrBadArg;
    // Starts at the path itself and goes up one folder after each failure, so the space for a file
    // that is still to be made can be asked with its future path.
    PathRef existing = *path;
    for (;;) {
        const FileName name(&existing);
        struct statvfs volume;
        if (name.Error()) return name.Error();
        if (!statvfs(name, &volume)) {
            *blockSize = static_cast<uint32_t>(volume.f_frsize);
            *total = uint64_t{volume.f_blocks} * volume.f_frsize;
            *available = uint64_t{volume.f_bavail} * volume.f_frsize;
            return kErrNone;
        }
        if (!existing.Depth()) return ErrnoToMgErr(-1);
        existing = existing.Parent();
    }
}

MgErr FMGetVolInfo(Path path, double* totalBytes, double* availableBytes) {
    uint64_t available, total;
    uint32_t blockSize;
    if (!totalBytes || !availableBytes) return kErrBadArg;
    const MgErr err = FGetVolSpace(path, &available, &total, &blockSize);
    // After an error both outputs keep their old values.
    if (err) return err;
    *totalBytes = static_cast<double>(total);
    *availableBytes = static_cast<double>(available);
    return kErrNone;
}

// ---- Places

// Resolves the part of the text that exists; the rest follows unchanged.
static void CanonicalizePathText(std::string* text) {
    // Each missing part makes realpath fail and set errno, which callers should not notice.
    const int savedErrno = errno;
    // Tries the whole text first, then cuts it at the last slash each time. If /tmp/link leads to
    // /data, then /tmp/link/new/file fails, /tmp/link/new fails, and /tmp/link gives /data; the
    // rest new/file is appended to make /data/new/file. When no part resolves, the text stays as
    // it was.
    for (size_t end = text->size(); end != text->npos && end > 0; end = text->find_last_of('/', end - 1)) {
        char resolved[PATH_MAX];
        if (!realpath(text->substr(0, end).c_str(), resolved)) continue;
        const size_t rest = text->find_first_not_of('/', end);
        std::string joined = resolved;
        // A resolved root already ends with a slash and must not get a second one.
        if (rest != text->npos) joined += (joined.ends_with('/') ? "" : "/") + text->substr(rest);
        *text = joined;
        break;
    }
    errno = savedErrno;
}

MgErr FGetCanonicalPath(Path path, Path* resolved) {
    int32_t unused;
    // CheckQuestion() expects a pointer to a number, so a dummy stands for the output and only its
    // being null or not counts.
    if (MgErr err = CheckQuestion(path, resolved ? &unused : nullptr, "FGetCanonicalPath: relative path passed in!",
                                  "FGetCanonicalPath: NULL resolvedPath passed in!"))
        return err;
    const FileName name(path);
    if (name.Error()) return name.Error();
    // Network paths are copied unchanged, without asking the file system.
    if (path->IsOfRootKind(PathRef::kUNC)) return path->CopyToPath(resolved);
    if (name.Text().empty()) return kErrNotFound;  // the path is too long
    return TryMgErr([&]() -> MgErr {
        std::string text = name.Text();
        CanonicalizePathText(&text);
        PathRef result;
        return ReadPathText(text, PathRefFormatUnix(), &result) ? kErrBadArg : result.CopyToPath(resolved);
    });
}

MgErr FCurrentDirPath(Path* path) {
    char text[PATH_MAX];
    if (!path) return kErrBadArg;
    // getcwd fails when the folder has been deleted or its path doesn't fit the array.
    if (getcwd(text, sizeof text)) return FFileSystemCStrToPath(text, path);
    DbgMsg(kDWarn) << "Can't get current working directory!";
    return kErrNotFound;
}

MgErr FTempDirPath(Path* path) {
    return path ? FFileSystemCStrToPath("/tmp", path) : MgErr{kErrBadArg};
}
MgErr FGetOSFolderPath(int32_t, Path* path) {
    // No folder is known for any number, so a correct call gets kErrNotFound.
    return path ? kErrNotFound : kErrBadArg;
}

// ---- Names and listings

int32_t FileNameChk(ConstPStr name, uint32_t, uint32_t, uint8_t* exists) {
    if (exists) *exists = 0;
    // Refuses only a null or empty name, with 2; the first byte is the length. The disk isn't
    // consulted, so *exists is always 0.
    return name && name[0] ? 0 : 2;
}

int32_t FFindMatchCh(const char* text, int32_t* offset, int32_t length) {
    if (!text || !offset || *offset < 0) return 0;
    const std::string_view all(text, static_cast<size_t>(std::max(length, 0)));
    // Steps by whole characters, so that a later byte of a multi-byte character can't be taken for
    // one of the three searched ones. In "ab*c" from offset 0 the answer is offset 2; without a
    // match *offset keeps its value.
    for (size_t i = static_cast<size_t>(*offset); i < all.size(); i += PathCharLength(all, i)) {
        if (all[i] != '*' && all[i] != '?' && all[i] != '\\') continue;
        *offset = static_cast<int32_t>(i);
        return 1;
    }
    return 0;
}

// The names handle holds a 32-bit count followed by packed Pascal strings, and entries holds 8
// bytes for each name in the same order. Both are rearranged in place by one common order, so that
// entry and name stay together.
void FSortDirList(UHandle names, UHandle entries) {
    constexpr size_t kEntrySize = 8;
    const size_t size = names ? static_cast<size_t>(DSGetHandleSize(names)) : 0;
    if (size <= sizeof(int32_t)) return;
    TryMgErr([&] {
        // Sorting writes over the handle, so the names are read from a copy. This and the other
        // allocations precede the first write; if memory runs out, both handles are still
        // unchanged.
        const std::vector<uint8_t> old(*names, *names + size);
        int32_t stored;
        memcpy(&stored, old.data(), sizeof stored);
        std::vector<ConstPStr> starts;
        const uint8_t *at = old.data() + sizeof stored, *const end = old.data() + size;
        // A string of length n needs n + 1 bytes: with 3 bytes left, length 2 passes and length 3
        // ends the loop.
        for (; stored > 0 && at < end && *at < end - at; stored--, at += 1 + *at) starts.push_back(at);
        if (stored > 0) return;  // the list is cut short
        std::vector<size_t> order(starts.size());
        std::iota(order.begin(), order.end(), size_t{0});
        // Sorts indices instead of strings, so one result serves both handles: "b", "a" gives the
        // order 1, 0. Being stable, it leaves equal names in their old sequence.
        std::stable_sort(order.begin(), order.end(),
                         [&](size_t a, size_t b) { return PStrCmp(starts[a], starts[b]) < 0; });
        // Without entries, or with too few of them, the names are sorted alone.
        const bool paired = entries && static_cast<size_t>(DSGetHandleSize(entries)) >= starts.size() * kEntrySize;
        const std::vector<uint8_t> oldEntries(paired ? *entries : nullptr,
                                              paired ? *entries + starts.size() * kEntrySize : nullptr);
        uint8_t* to = *names + sizeof stored;
        for (size_t i = 0; i < order.size(); i++) {
            const ConstPStr name = starts[order[i]];
            memcpy(to, name, 1u + *name);
            to += 1 + *name;
            if (paired) memcpy(*entries + i * kEntrySize, &oldEntries[order[i] * kEntrySize], kEntrySize);
        }
    });
}

uint32_t HasRezExt(Path path) {
    const std::string* name = path ? path->FindItem(-1) : nullptr;
    return name ? PathStringTypeFromExtension(*name) : 0;
}
uint32_t PStrHasRezExt(ConstPStr name) {
    return PathStringTypeFromExtension(PStrToStdString(name));
}

MgErr PStrAppendRezExt(PStr name, uint32_t type) {
    std::string text = PStrToStdString(name);
    PathStringAppendTypeExtension(&text, type);
    // The caller's buffer must have room for the lengthened name.
    StdStringToPStr(text, name);
    return kErrNone;
}

int32_t PStrStripRezExt(PStr name, uint32_t type) {
    // Type 0 removes whatever extension there is; another type must match that of the name, or
    // nothing changes and 0 is answered.
    if (type && PStrHasRezExt(name) != type) return 0;
    std::string text = PStrToStdString(name);
    PathStringStripExtension(&text);
    // The answer is the number of bytes removed: a name that shrinks from 8 to 5 gives 3.
    // Shortening the length byte is enough, as the extension stands at the end.
    const int32_t removed = name[0] - static_cast<int32_t>(text.size());
    name[0] = static_cast<uint8_t>(text.size());
    return removed;
}

// ---- The same for class code

static Path AsPath(const PathRef* path) {
    // The file functions take a non-const Path, so only those that leave the path unchanged may be
    // called with this result.
    return const_cast<Path>(path);
}

bool PathRef::Exists() const {
    return FExists(AsPath(this)) != 0;
}
bool PathRef::IsFile() const {
    return FExists(AsPath(this)) == 1;
}
bool PathRef::IsFolder() const {
    return FExists(AsPath(this)) == 2;
}

bool PathRef::IsSpecial() const {
    constexpr char kKey[] = "IsSpecial";
    // Roots and relative paths are answered without a look at the disk or the cache.
    if (!Depth() || IsOfRootKind(kRelative)) return false;
    {
        // The lock covers only the cache. It is released before the file system is asked, which
        // can be slow, so two threads may both ask, and the later answer is stored last.
        ThMutexScope lock(gPathTreeMutex);
        // The type name passed here is what justifies the cast below.
        if (const CachedItem* item = m_element->FindCachedLocked(kKey, "CachedBool"))
            return static_cast<const CachedBool*>(item)->Get();
    }
    const bool special = FIsNotRegularFile(AsPath(this));
    auto answer = std::make_unique<CachedBool>(kSpecialAnswerMs, special);
    ThMutexScope lock(gPathTreeMutex);
    m_element->SetCachedLocked(kKey, std::move(answer));
    return special;
}

uint64_t PathRef::Size(SizeKind kind) const {
    // Of the size kinds only the logical one is served; a folder is refused further down, as its
    // record holds a count of entries.
    if (kind != kLogicalSize)
        ThrowMgErr(kErrNotSupported, "PathRef::Size: Only logical size is supported at the moment");
    FExtInfoRec info;
    if (MgErr err = FGetExtendedInfo(AsPath(this), &info, UINT32_MAX))
        ThrowMgErr(err, "PathRef::Size: Unable to get information about path");
    if (info.folder) ThrowMgErr(kErrBadArg, "PathRef::Size: Can't get the size of a folder, get DirectoryItemCount");
    return static_cast<uint64_t>(info.size);
}

PathRef PathRef::Volume() const {
    PathRef volume;
    // Relies on FMGetVolPath() filling the PathRef that out points to.
    Path out = &volume;
    if (MgErr err = FMGetVolPath(AsPath(this), &out)) ThrowMgErr(err, "PathRef::Volume: Unable to get volume path");
    return volume;
}

PathRef& PathRef::MakeUniquePath(const StringType& extension, const StringType& prefix, const StringType& suffix) {
    // Append() changes this path, so every attempt starts again from the saved folder; otherwise
    // failed names would pile up as nested items. The loop ends at the first name that doesn't
    // exist, and no file is made for it.
    for (const PathRef folder = *this;;) {
        StringType name = prefix + std::to_string(rand()) + suffix;
        if (!extension.empty()) PathStringAppendExtension(&name, extension);
        *this = folder;
        if (!Append(name).Exists()) return *this;
    }
}

MgErr FVolName(Path path, Path destination) {
    if (!path || !destination) return kErrBadArg;
    // Volume() throws on failure, before the assignment, so the destination then keeps its old
    // value.
    return TryMgErr([&] { *destination = path->Volume(); });
}
