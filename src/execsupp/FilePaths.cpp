// Paths for programs, and what they lead to.
#include <unistd.h>

#include <string>
#include <vector>

#include "QXManager/TimeManager.h"
#include "archives/DefaultPaths.h"
#include "archives/QXLibp.h"
#include "archives/SpecialDirs.h"
#include "execsupp/FileRefNums.h"
#include "execsupp/TextResults.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/PathRef.h"
#include "mgcore/QXExcept.h"
#include "mgcore/Strings.h"
#include "mgcore/Time.h"
#include "qxrt/Archives.h"
#include "qxrt/Errors.h"
#include "tdcore/TDArray.h"
#include "typedesc/DSTM.h"

namespace {

constexpr uint32_t kUnknownCode = FourCC("????");
constexpr size_t kCodeSize = 4;

// Makes the path in the variable, or not-a-path when that fails.
template <class Make>
MgErr MakePath(Path* path, Make make) {
    if (!path) return kErrBadArg;
    if (!*path) *path = FNotAPath(nullptr);
    if (!*path) return kErrNoMemory;
    const MgErr err = make(*path);
    if (err) FNotAPath(*path);
    return err;
}

std::vector<std::string_view> NamesOf(UHandle names) {
    const TDImpPtr type = MakeArrayTD(1, GetStringTDR());
    const int32_t count = names ? *reinterpret_cast<int32_t*>(*names) : 0;
    std::vector<std::string_view> result;
    for (int32_t i = 0; i < count; i++)
        result.push_back(TextOf(reinterpret_cast<LStrHandle*>(ArrayElts(type, names))[i]));
    return result;
}

MgErr PathFromNames(UHandle names, bool relative, PathRef* path) {
    std::vector<std::string_view> kept;
    for (const std::string_view name : NamesOf(names)) {
        if (!name.empty() || kept.empty() || kept.back().empty()) {
            if (name.empty() && !relative) return kErrBadArg;  // there is nothing above the root
            kept.push_back(name);
        } else {
            kept.pop_back();
        }
    }
    const bool isShare = !relative && !kept.empty() && kept[0].starts_with('\\');
    *path = PathRef(relative ? PathRef::kRelative : isShare ? PathRef::kUNC : PathRef::kAbsolute);
    for (const std::string_view name : kept) {
        if (name.empty())
            path->AppendUpDir();
        else if (const MgErr err = path->AppendName(name))
            return err;
    }
    return kErrNone;
}

MgErr NamesFromPath(const PathRef& path, UHandle* names) {
    const TDImpPtr type = MakeArrayTD(1, GetStringTDR());
    const uint32_t depth = path.IsAPath() ? path.Depth() : 0;
    // An empty array keeps its handle, which some callers own.
    if (SetArraySizeFromTDPtr(type, names, depth, true)) return kErrNoMemory;
    *reinterpret_cast<int32_t*>(**names) = static_cast<int32_t>(depth);
    for (uint32_t i = 0; i < depth; i++)
        if (SetText(reinterpret_cast<LStrHandle*>(ArrayElts(type, *names)) + i, path.ItemAt(static_cast<int32_t>(i))))
            return kErrNoMemory;
    return kErrNone;
}

void Clear(LStrHandle* text) {
    if (text) DSDisposeHandleVar(reinterpret_cast<UHandle*>(text));
}

bool IsBadName(LStrHandle name) {
    return name && ((*name)->cnt < 0 || (*name)->cnt > 255);
}

MgErr StoreCode(uint32_t code, LStrHandle* text) {
    return text ? SetText(text, {reinterpret_cast<const char*>(&code), kCodeSize}) : MgErr{kErrNone};
}

MgErr BuildPath(Path base, const void* name, const TDImpPtr& type, Path path) {
    if (base && !FIsAPath(base)) return kErrBadArg;
    const AutoPath empty(base ? nullptr : FEmptyPath(nullptr));
    Path const from = base ? base : empty.Get();
    if (type.IsPath()) return FAddPath(from, *static_cast<const Path*>(name), path);
    std::string text;
    if (type.IsString()) {
        text = TextOf(*static_cast<const LStrHandle*>(name));
    } else if (type.IsSubString()) {
        const auto& view = *static_cast<const SubStringRec*>(name);
        text = TextOf(view.data, view.length);
    } else {
        return kErrBadArg;
    }
    // "~" begins a file's name here, and is nobody's home.
    if (text.starts_with('~') && !FIsEmptyPath(from)) text.insert(0, "./");
    AutoPath added;
    const MgErr err = FTextToPath(text.data(), static_cast<int32_t>(text.size()), added.Var());
    return err ? err : FAddPath(from, added, path);
}

}  // namespace

// ---- Built and taken apart

void FPBuildPath(Path base, const void* name, const DSTM* types, uint32_t index, Path* path) {
    MakePath(path, [&](Path out) {
        if (!name || !types) return MgErr{kErrBadArg};
        return TryMgErr([&] { return BuildPath(base, name, DSTMGetTD(*types, index)->type, out); });
    });
}

MgErr FPStripPath(Path path, Path* parent, LStrHandle* name) {
    const MgErr err = TryMgErr([&]() -> MgErr {
        if (!FIsAPath(path) || path->Depth() == 0) return kErrBadArg;
        if (name)
            if (const MgErr failed = SetText(name, path->ElementName())) return failed;
        return parent ? MakePath(parent, [&](Path out) { return FDirName(path, out); }) : MgErr{kErrNone};
    });
    if (!err) return kErrNone;
    MakePath(parent, [&](Path) { return err; });
    Clear(name);
    return err;
}

void FPPathType(Path path, uint16_t* kind) {
    uint32_t type;
    if (FGetPathType(path, &type)) type = kNotAPathType;
    *kind = static_cast<uint16_t>(type == kUNCPathType ? uint32_t{kAbsPathType} : type);
}

MgErr FPArrToPath(UHandle names, uint8_t relative, Path* path) {
    return MakePath(path, [&](Path out) { return TryMgErr([&] { return PathFromNames(names, relative, out); }); });
}
MgErr FArrToPath(UHandle names, int32_t relative, Path path) {
    return FPArrToPath(names, relative != 0, &path);
}

MgErr FPPathToArr(Path path, uint8_t* relative, UHandle* names) {
    const MgErr err = TryMgErr([&]() -> MgErr {
        if (!FIsAPathOrNotAPath(path)) return kErrNoMemory;
        return names ? NamesFromPath(*path, names) : MgErr{kErrNone};
    });
    if (err && names) NamesFromPath(PathRef(), names);
    if (relative) *relative = !err && path->IsOfRootKind(PathRef::kRelative);
    return err;
}
MgErr FPathToArr(Path path, uint32_t* relative, UHandle names) {
    uint8_t flag;
    if (!names) return kErrBadArg;
    UHandle array = names;
    const MgErr err = FPPathToArr(path, &flag, &array);
    if (relative) *relative = flag;
    return err;
}

// ---- Information

MgErr FPInfo(Path path, uint8_t* isFolder, uint64_t* size, void* time, Path* canonical, uint8_t* isShortcut) {
    FExtInfoRec info{};
    int32_t shortcut = 0;
    MgErr err = FIsAPath(path) ? kErrNone : kErrBadArg;
    if (!err && (isFolder || size || time))
        err = FGetExtendedInfo(path, &info, UINT32_MAX);
    else if (!err && !FExists(path))
        err = kErrNotFound;
    if (!err && isShortcut) err = FIsShortcut(path, &shortcut);
    if (canonical) {
        const MgErr failed = MakePath(canonical, [&](Path out) { return err ? err : FGetCanonicalPath(path, &out); });
        if (!err) err = failed;
    }
    if (err) info = {};
    ATime128 stamp{};
    ATime128SetSeconds(&stamp, UnwrapDate(info.mDate));
    if (isFolder) *isFolder = info.folder != 0;
    if (size) *size = static_cast<uint64_t>(info.size);
    if (time) *static_cast<ATime128*>(time) = stamp;
    if (isShortcut) *isShortcut = !err && shortcut;
    return err;
}

MgErr FPAccessRights(Path path, LStrHandle newOwner, LStrHandle newGroup, const int16_t* newPermissions,
                     LStrHandle* owner, LStrHandle* group, uint16_t* permissions) {
    uint8_t names[2][256], newNames[2][256];
    uint32_t rights = newPermissions ? static_cast<uint16_t>(*newPermissions) : 0;
    for (LStrHandle* const name : {&newOwner, &newGroup})  // an empty text names nobody
        if (*name && !(**name)->cnt) *name = nullptr;
    MgErr err = FIsAPath(path) && !IsBadName(newOwner) && !IsBadName(newGroup) ? kErrNone : kErrBadArg;
    if (newOwner && !err) LToPStr(*newOwner, newNames[0]);
    if (newGroup && !err) LToPStr(*newGroup, newNames[1]);
    if (!err && (newOwner || newGroup || newPermissions))
        err = FSetAccessRights(path, newOwner ? newNames[0] : nullptr, newGroup ? newNames[1] : nullptr,
                               newPermissions ? &rights : nullptr);
    if (!err) err = FGetAccessRights(path, names[0], names[1], &rights);
    if (!err && owner) err = SetText(owner, TextOf(names[0] + 1, names[0][0]));
    if (!err && group) err = SetText(group, TextOf(names[1] + 1, names[1][0]));
    if (permissions) *permissions = err ? 0 : static_cast<uint16_t>(rights);
    if (!err) return kErrNone;
    Clear(owner);
    Clear(group);
    return err;
}

MgErr FPTypeAndCreator(Path path, LStrHandle newType, LStrHandle newCreator, LStrHandle* type, LStrHandle* creator) {
    if (!FIsAPath(path)) return kErrBadArg;
    for (const LStrHandle code : {newType, newCreator})
        if (code && (*code)->cnt != kCodeSize) return kErrBadArg;
    FExtInfoRec info;
    const MgErr err = FGetExtendedInfo(path, &info, UINT32_MAX);
    ArchivedFileInfo item = {};
    const bool packed = err && !TryMgErr([&] { return QXLibpFGetInfo(*path, &item); }) && item.type;
    if (newType || newCreator) return !err || (packed && !newCreator) ? kErrNotOnThisPlatform : err;
    if (err) info.type = info.creator = kUnknownCode;
    if (packed) {
        info.type = item.type;
        info.creator = item.creator;
    }
    const MgErr stored = StoreCode(info.type, type);
    return stored ? stored : err && !packed ? err : StoreCode(info.creator, creator);
}
MgErr FPGetOrSetTypeAndCreator(Path path, LStrHandle newType, LStrHandle newCreator, LStrHandle* type,
                               LStrHandle* creator) {
    return FPTypeAndCreator(path, newType, newCreator, type, creator);
}

MgErr FPGetVolumeInfo(Path path, Path* volume, uint64_t* total, uint64_t* used, uint64_t* available,
                      uint32_t* sectorSize) {
    uint64_t all = 0, free = 0;
    uint32_t sector = 0;
    MgErr err = FIsAbsPath(path) && !FIsEmptyPath(path) ? kErrNone : MgErr{kErrNotAbsolute};
    if (!err) err = FGetVolSpace(path, &free, &all, &sector);
    if (volume) {
        const MgErr failed = MakePath(volume, [&](Path out) { return err ? err : FMGetVolPath(path, &out); });
        if (!err) err = failed;
    }
    if (err) all = free = sector = 0;
    if (total) *total = all;
    if (used) *used = all - free;
    if (available) *available = free;
    if (sectorSize) *sectorSize = sector;
    return err;
}

// ---- Places

void FPVILib(Path* path) {
    MakePath(path, [](Path out) { return FGetSpecialDir(kSpecialDirVILib, out); });
}
void FPTmpDir(Path* path) {
    MakePath(path, FTmpDir);
}
void FPDefaultFolder(Path* path) {
    MakePath(path, [](Path out) { return GetAppFolder(kDefaultDataFolder, out); });
}
void FPVIPath(Path viPath, Path* path) {
    MakePath(path, [=](Path out) { return viPath ? FPathCpy(out, viPath) : MgErr{kErrBadArg}; });
}
MgErr FTmpDir(Path path) {
    return GetAppFolder(kTempFolder, path);
}

Path FTmpFilePath(const char* pattern, Path path) {
    char name[256];
    AutoPath made(path ? nullptr : FEmptyPath(nullptr));
    const Path result = path ? path : made.Get();
    if (!pattern || !result || FTmpDir(result)) return nullptr;
    SPrintfN(name, sizeof name, pattern, static_cast<int32_t>(getpid()));
    if (result->AppendName(name)) return nullptr;
    *made.Var() = nullptr;
    return result;
}

MgErr FGetZDSharedDir(int32_t kind, Path path) {
    if (kind < 0 || kind > 2) return kErrBadArg;
    return GetAppFolder(kind == 1 ? kFirstSharedFolder : kSecondSharedFolder, path);
}

// ---- Times as text

static LStr* TimeText(LStrHandle* text, const ShortTimeText& time) {
    return text && !SetText(text, time.text) && *text ? **text : nullptr;
}
LStr* DateLStr(LStrHandle* text, uint32_t seconds, int32_t format) {
    return TimeText(text, DateText(seconds, format));
}
LStr* TimeLStr(LStrHandle* text, uint32_t seconds, int32_t withSeconds) {
    return TimeText(text, ClockText(seconds, withSeconds));
}
