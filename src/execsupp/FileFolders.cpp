// Folders for programs: listed, made, deleted, moved and copied.
#include <sys/stat.h>

#include <algorithm>
#include <filesystem>
#include <string>
#include <vector>

#include "archives/ArchiveReading.h"
#include "execsupp/Datalog.h"
#include "execsupp/TextResults.h"
#include "execsys/ExecContext.h"
#include "mgcore/FileManager.h"
#include "mgcore/FileReplacement.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/PathRef.h"
#include "mgcore/QXExcept.h"
#include "mgcore/Strings.h"
#include "qxrt/Errors.h"
#include "qxrt/Files.h"
#include "tdcore/TDArray.h"

namespace {

constexpr uint32_t kOwnerRights = 0700;

bool IsUsable(Path path) {
    return FIsAbsPath(path) && !FIsEmptyPath(path);
}
Path AsPath(const PathRef& path) {
    return const_cast<Path>(&path);
}

struct Entry {
    std::string name;
    bool isFolder, isLink;
};

MgErr ListEntries(Path folder, ConstPStr pattern, std::vector<Entry>* entries, bool archive = false) {
    const AutoDSHandle<> names(DSNewHClr(sizeof(int32_t))), flags(DSNewHandle(0));
    if (!names || !flags) return kErrNoMemory;
    MgErr err;
    if (archive) {
        err = ArchiveListEntriesByPath(folder, names.Get(), flags.Get(), kByName, 0, pattern);
        if (err == kErrBadArg || err == kErrEOF) err = kErrWrongFileType;
    } else {
        err = FListDirPattern(folder, names.Get(), flags.Get(), 0, pattern);
    }
    if (err) return err;
    const uint8_t *at = *names + sizeof(int32_t), *const end = *names + DSGetHandleSize(names.Get());
    for (size_t i = 0; at < end; i++, at += 1 + *at) {
        const uint8_t what = (*flags)[8 * i];
        entries->push_back(
            {std::string(TextOf(at + 1, *at)), !(what & kDirEntryNoFolder), (what & kDirEntryLink) != 0});
    }
    return kErrNone;
}

MgErr StoreNames(const std::vector<std::string>& names, UHandle* array) {
    const TDImpPtr type = MakeArrayTD(1, GetStringTDR());
    if (const MgErr err = SetArraySizeFromTDPtr(type, array, names.size())) return err;
    if (!*array) return kErrNone;
    *reinterpret_cast<int32_t*>(**array) = static_cast<int32_t>(names.size());
    for (size_t i = 0; i < names.size(); i++)
        if (const MgErr err = SetText(reinterpret_cast<LStrHandle*>(ArrayElts(type, *array)) + i, names[i])) return err;
    return kErrNone;
}

MgErr List(Path path, LStrHandle pattern, const DSTM* types, uint32_t recordIndex, UHandle* files, UHandle* folders) {
    if (!FIsAbsPath(path)) return kErrNotAbsolute;
    const int32_t exists = FExists(path);
    if (!exists) return kErrNotFound;
    const std::string_view wanted = TextOf(pattern);
    if (wanted.size() > 255) return kErrBadArg;
    const std::string shortPattern = static_cast<char>(wanted.size()) + std::string(wanted);
    std::vector<Entry> entries;
    const auto* const given = wanted.empty() ? nullptr : reinterpret_cast<ConstPStr>(shortPattern.data());
    if (const MgErr err = ListEntries(path, given, &entries, exists == 1)) return err;
    std::vector<std::string> names[2];
    for (const Entry& entry : entries) {
        if (!entry.isFolder && types) {
            PathRef file = *path;
            if (file.AppendName(entry.name) || !IsDatalogOfType(&file, types, recordIndex, CurrentAppContext()))
                continue;
        }
        names[entry.isFolder].push_back(entry.name);
    }
    const MgErr err = files ? StoreNames(names[0], files) : MgErr{kErrNone};
    return err || !folders ? err : StoreNames(names[1], folders);
}

MgErr CanOpenForWrite(Path path) {
    File file;
    if (const MgErr err = FMOpen(&file, path, kOpenReadWrite, kDenyNeither)) return err;
    return FMClose(file);
}

MgErr SetPermissions(Path path, uint32_t permissions) {
    return FSetAccessRights(path, nullptr, nullptr, &permissions);
}

// Copies or moves the link itself: the folder that it leads to may contain the one that is being copied.
MgErr CopyOrMoveLink(const PathRef& source, const PathRef& target, bool copy) {
    std::error_code error;
    std::filesystem::copy_symlink(source.ToString(PathRefFormatUnix()), target.ToString(PathRefFormatUnix()), error);
    if (error) return ErrnoToMgErr(error.value());
    return copy ? kErrNone : FRemove(AsPath(source));
}

// True when the folder lists the file with exactly this spelling.
bool IsListed(const std::filesystem::path& file) {
    std::error_code error;
    for (std::filesystem::directory_iterator it(file.parent_path(), error), end; !error && it != end;
         it.increment(error))
        if (it->path().filename() == file.filename()) return true;
    return false;
}

// True when both paths lead to the same name of the same file: in capitals and small letters, on disks that don't tell
// them apart, or through a folder that is mounted at two places.
bool HaveOneName(const std::filesystem::path& a, const std::filesystem::path& b) {
    struct stat one, other;
    const auto isSame = [&] { return one.st_dev == other.st_dev && one.st_ino == other.st_ino; };
    if (lstat(a.c_str(), &one) || lstat(b.c_str(), &other) || !S_ISREG(one.st_mode) || !isSame()) return false;
    if (one.st_nlink == 1) return true;
    if (stat(a.parent_path().c_str(), &one) || stat(b.parent_path().c_str(), &other) || !isSame()) return false;
    return a.filename() == b.filename() || !IsListed(a) || !IsListed(b);
}

// Replaces a file in one step, so that there is always a whole file, whoever looks and whatever ends the process. A
// file can't replace a folder.
MgErr ReplaceFile(const PathRef& source, const PathRef& given, bool copy) {
    int32_t isLink = 0;
    if (const MgErr err = FIsShortcut(AsPath(given), &isLink)) return err;
    if (given.IsFile() || !isLink)
        if (const MgErr err = CanOpenForWrite(AsPath(given))) return err;
    AutoPath folder, real;  // the way to the source may lead through the link that is replaced
    const PathRef parent = given.Parent();
    if (const MgErr err = FGetCanonicalPath(AsPath(parent), folder.Var())) return err;
    if (const MgErr err = FGetCanonicalPath(AsPath(source), real.Var())) return err;
    PathRef target = *folder.Get(), fresh;
    if (const MgErr err = target.AppendName(given.ElementName())) return err;
    if (target.Compare(*real.Get(), PathRef::kExact)) return kErrDuplicatePath;  // a link would lead to itself

    const std::filesystem::path from = source.ToString(PathRefFormatUnix()), to = target.ToString(PathRefFormatUnix());
    std::error_code error;
    const auto rename = [&](const std::filesystem::path& name) {
        if (std::filesystem::is_regular_file(std::filesystem::symlink_status(name, error)))
            if (const MgErr err = SyncToDisk(name)) return err;
        std::filesystem::rename(name, to, error);
        AsPath(source)->FlushCache();
        target.FlushCache();
        return error ? ErrnoToMgErr(error.value()) : MgErr{kErrNone};
    };
    if (!copy) {
        const bool isFile = !isLink && std::filesystem::is_regular_file(std::filesystem::symlink_status(from, error));
        if (isFile && !HaveOneName(from, to) && std::filesystem::equivalent(from, to, error))
            return FRemove(AsPath(source));  // both are names of the same file
        const MgErr err = rename(from);
        if (error != std::errc::cross_device_link) return err;
    }
    MgErr err;
    do {
        fresh = *folder.Get();
        fresh.MakeUniquePath("tmp", "new", "");
        const bool takesLink = source.IsFolder() || !source.Exists();
        err = takesLink ? CopyOrMoveLink(source, fresh, copy) : (copy ? FCopy : FMove)(AsPath(source), &fresh);
    } while (err == kErrDuplicatePath);
    if (!err) err = rename(fresh.ToString(PathRefFormatUnix()));
    if (err) copy ? FRemove(&fresh) : FMove(&fresh, AsPath(source));
    return err;
}

// True when the source lies in the target, and a folder in the source lies there as the source does in the target.
bool ComesIntoItself(const PathRef& source, const PathRef& target) {
    if (!source.IsWithin(target)) return false;
    PathRef inner = source;
    inner.Append(target.GetRelativePathFromThisToThat(source, PathRef::kExact));
    return inner.IsFolder();
}
// Links may lead from one folder into the other, and copying a folder into itself would never end.
MgErr CheckIsOutside(const PathRef& target, const PathRef& source) {
    AutoPath from, to;
    if (const MgErr err = FGetCanonicalPath(AsPath(source), from.Var())) return err;
    if (const MgErr err = FGetCanonicalPath(AsPath(target), to.Var())) return err;
    return to.Get()->IsWithin(*from.Get()) ? kErrBadArg : kErrNone;
}
MgErr CopyOrMoveFolderContents(const PathRef& source, const PathRef& target, bool copy, bool replace) {
    FExtInfoRec info;
    std::vector<Entry> entries;
    if (const MgErr err = FGetExtendedInfo(AsPath(source), &info, UINT32_MAX)) return err;
    if (const MgErr err = ListEntries(AsPath(source), nullptr, &entries)) return err;
    MgErr err = FNewDir(AsPath(target), info.permissions | kOwnerRights);
    if (err == kErrDuplicatePath && replace && target.IsFolder() && !(err = CheckIsOutside(target, source)))
        err = SetPermissions(AsPath(target), info.permissions | kOwnerRights);
    if (err) return err;
    // "a/a/a" goes to "a": what comes into itself mustn't take the place of what has yet to leave it.
    const bool stays = copy || ComesIntoItself(source, target);
    std::stable_partition(entries.begin(), entries.end(), [&](const Entry& entry) {
        PathRef to = target;
        return to.AppendName(entry.name) || !source.IsWithin(to);
    });
    for (const Entry& entry : entries) {
        PathRef from = source, to = target;
        if ((err = from.AppendName(entry.name)) || (err = to.AppendName(entry.name))) return err;
        if (entry.isFolder && !entry.isLink)
            err = CopyOrMoveFolderContents(from, to, copy, replace);
        else if (to.Exists() && replace)
            err = ReplaceFile(from, to, copy);
        else if (entry.isLink && (entry.isFolder || !from.Exists()))
            err = CopyOrMoveLink(from, to, copy);
        else
            err = copy ? FCopy(&from, &to) : FMove(&from, &to);
        if (err) return err;
    }
    if ((err = SetPermissions(AsPath(target), info.permissions))) return err;
    // Fails when somebody has written more into the folder meanwhile.
    return stays ? kErrNone : FRemove(AsPath(source));
}

MgErr MoveOrCopyFolder(const PathRef& source, const PathRef& target, bool copy, bool replace) {
    int32_t isLink = 0;
    if (const MgErr err = FIsShortcut(AsPath(source), &isLink)) return err;
    const bool movesLink = isLink && !copy;  // the folder that the link leads to stays
    if (!movesLink)
        if (const MgErr err = CheckIsOutside(target, source)) return err;
    if (movesLink && replace && target.Exists()) return ReplaceFile(source, target, false);
    if (!copy && !target.Exists() && !FMove(AsPath(source), AsPath(target)))
        return kErrNone;  // moved in one step, on the same disk
    return movesLink ? CopyOrMoveLink(source, target, false) : CopyOrMoveFolderContents(source, target, copy, replace);
}

// Moves or copies a file or folder. The target becomes the path where it went.
MgErr MoveOrCopy(const PathRef& source, PathRef* target, bool copy, bool replace) {
    FExtInfoRec info;
    if (const MgErr err = FGetExtendedInfo(AsPath(source), &info, UINT32_MAX)) return err;
    if (source.Compare(*target, PathRef::kExact)) return kErrDuplicatePath;
    if (target->IsFolder())
        if (const MgErr err = target->AppendName(source.ElementName())) return err;
    if (source.Compare(*target, PathRef::kExact)) return kErrDuplicatePath;
    const bool isSpelledAnew = !copy && !info.folder && source.ElementName() != target->ElementName() &&
                               HaveOneName(source.ToString(PathRefFormatUnix()), target->ToString(PathRefFormatUnix()));
    if (target->Exists() && !isSpelledAnew) {
        if (!replace) return kErrDuplicatePath;
        return info.folder ? MoveOrCopyFolder(source, *target, copy, true) : ReplaceFile(source, *target, copy);
    }
    if (target->Parent().IsFile()) return kErrBadArg;
    if (info.folder) return MoveOrCopyFolder(source, *target, copy, replace);
    const MgErr err = copy ? FCopy(AsPath(source), target) : FMove(AsPath(source), target);
    // Somebody else has just made it.
    return err == kErrDuplicatePath && replace ? ReplaceFile(source, *target, copy) : err;
}

MgErr MoveOrCopy(Path source, Path target, Path* newPath, bool copy, bool replace, Path* failedPath) {
    PathRef place;
    const MgErr err = TryMgErr([&]() -> MgErr {
        if (target) place = *target;
        if (!IsUsable(source) || !FIsAbsPath(target)) return kErrNotAbsolute;
        const MgErr moved = MoveOrCopy(*source, &place, copy, replace);
        if (moved) return moved;
        return newPath ? place.CopyToPath(newPath) : MgErr{kErrNone};
    });
    if (err && newPath) *newPath = FNotAPath(*newPath);
    if (err && failedPath) place.CopyToPath(failedPath);
    return err;
}

}  // namespace

MgErr FPListFolder(Path path, LStrHandle pattern, const DSTM* types, uint32_t recordIndex, UHandle* files,
                   UHandle* folders) {
    const MgErr err = TryMgErr([&] { return List(path, pattern, types, recordIndex, files, folders); });
    if (!err) return kErrNone;
    for (UHandle* const names : {files, folders})
        if (names) StoreNames({}, names);
    return err;
}

MgErr FPCreateFolder(Path path) {
    if (!IsUsable(path)) return kErrNotAbsolute;
    const MgErr err = FNewDir(path, FGetDefPerm(0777));
    return err == kErrDuplicatePath ? err : FCreateFolderChain(path);
}

MgErr FPDeleteWithContents(Path path, int32_t recursive) {
    if (!IsUsable(path)) return kErrNotAbsolute;
    return TryMgErr([&]() -> MgErr {
        int32_t isLink = 0;
        if (const MgErr err = FIsShortcut(path, &isLink)) return err;
        if (isLink || FExists(path) == 1) return FRemove(path);  // what a link leads to stays
        std::vector<Entry> entries;
        const MgErr listed = ListEntries(path, nullptr, &entries);
        if (listed) return listed == kErrNoPermission ? FRemove(path) : listed;
        if (!entries.empty() && !recursive) return kErrIO;
        for (const Entry& entry : entries) {
            PathRef inner = *path;
            if (const MgErr err = inner.AppendName(entry.name)) return err;
            if (const MgErr err = FPDeleteWithContents(&inner, 1)) return err;
        }
        return FRemove(path);
    });
}

MgErr FPMove(Path source, Path target, Path* newPath, uint8_t replace, Path* failedPath) {
    return MoveOrCopy(source, target, newPath, false, replace, failedPath);
}
MgErr FPCopy(Path source, Path target, Path* newPath, uint8_t replace, Path* failedPath) {
    return MoveOrCopy(source, target, newPath, true, replace, failedPath);
}
