#include "context/TargetFolders.h"

#include <mutex>

#include "archives/PseudoPaths.h"
#include "context/AddOns.h"
#include "mgcore/ConfigManager.h"
#include "mgcore/DebugStream.h"
#include "mgcore/QXExcept.h"

static constexpr char kInfoFile[] = "TargetInfo.ini";

namespace {

std::mutex gMutex;  // guards the variables below
PathRef& Targets() {
    static auto& targets = *new PathRef;
    return targets;
}

PathRef Join(const PathRef& folder, const PathRef& path) {
    return path.IsOfRootKind(PathRef::kRelative) ? PathRef(folder).Append(path) : path;
}

PathRef Real(PathRef path) {
    PseudoPathToPath(&path, nullptr);
    return path;
}

void CheckFolder(const PathRef& folder, MgErr isMissing, MgErr isFile, const char* detail) {
    if (folder.IsFolder()) return;
    DbgMsg(kDPrintf) << folder << " is no folder";
    ThrowMgErr(folder.Exists() ? isFile : isMissing, detail);
}

// Finds a folder's TargetInfo.ini, which may also lie at the same place in an add-on. Empty when there is none.
PathRef LocateTargetInfoAcrossQXAddons(const PathRef& folder) {
    LibraryDirectoryList roots{GetApplicationLibrary()};
    for (const PathRef& addOn : DiscoverAddOns()) roots.push_back(addOn);
    PathRef relative, found;
    for (const PathRef& root : roots) {
        if (!root.Depth() || !folder.IsWithin(root)) continue;
        relative = root.GetRelativePathFromThisToThat(folder, PathRef::kExact);
        break;
    }
    if (!relative.IsAPath()) return found;
    for (const PathRef& root : roots) {
        const PathRef file = PathRef(root).Append(relative).Append(kInfoFile);
        if (!file.IsFile()) continue;
        if (found.IsAPath())
            DbgMsg(kDWarnInternal) << "LocateTargetInfoAcrossQXAddons: duplicate TargetInfo.ini file: \"" << file
                                   << "\"; first one at \"" << found << '"';
        else
            found = file;
    }
    return found;
}

}  // namespace

MgErr InitTargetDir() {
    const MgErr err = TryMgErr([]() -> MgErr {
        const PathRef own = GetApplicationLibrary();
        PathRef path;
        if (CfgGetDefault(FourCC("Path"), "QXTargets", &path)) path = PathRef(PathRef::kRelative).Append("Targets");
        if (!path.IsAPath()) return kErrBadTargetsSetting;
        path = Join(own, path);
        if (!path.IsFolder()) DbgMsg(kDPrintf) << path << " does not exist!";
        const std::lock_guard hold(gMutex);
        Targets() = path;
        return kErrNone;
    });
    if (err)
        DbgMsg(kDWarn) << "InitTargetDir: Failed to build path to Targets folder. err = " << DbgFmtHex("0x%08x", err);
    return err;
}
PathRef FQXTargetsDir() {
    const std::lock_guard hold(gMutex);
    return Targets();
}

PathRef LeafQXTargetDir(const std::string& className, const PathRef& given) {
    if (given.Depth()) {
        const PathRef folder = Join(FQXTargetsDir(), given);
        if (!folder.IsOfRootKind(PathRef::kAbsolute))
            ThrowMgErr(kErrNoTargetPath, "LeafQXTargetDir(): Bad Target folder Path");
        CheckFolder(folder, kErrNoTargetFolder, kErrNoTargetFolder, "LeafQXTargetDir(): Invalid Target Path");
        return folder;
    }
    if (className.empty()) return PathRef(PathRef::kAbsolute);
    PathRef chosen;
    if (!CfgGetDefault(FourCC("Path"), className.c_str(), &chosen) && chosen.Depth() && chosen.IsFolder())
        return chosen;
    const PathRef targets = FQXTargetsDir();
    if (targets.IsAPath()) {
        for (const PathRef& folder :
             {PathRef(targets).Append(className), PathRef(targets).Append("ZD").Append(className)})
            if (folder.IsFolder()) return folder;
    }
    DbgMsg(kDPrintf) << "Target " << className.c_str() << " has no VI.LIB and no palette menus!";
    return PathRef(PathRef::kAbsolute);
}

TargetFolder ReadTargetDir(const PathRef& asked, PathRef* parent, PathRef* library) {
    *parent = *library = PathRef();
    TargetFolder folder{asked, {}, nullptr};
    CheckFolder(asked, kErrNoTargetFolder, kErrNoTargetFolder, "TargetDir(): Specified Target Dir is not folder!");
    PathRef file = PathRef(asked).Append(kInfoFile);
    if (!file.IsFile()) {
        const PathRef elsewhere = LocateTargetInfoAcrossQXAddons(asked);
        if (elsewhere.IsAPath()) {
            file = elsewhere;
            folder.directory = elsewhere.Parent();
        }
    }
    *library = folder.directory;
    ConfigManager* opened = nullptr;
    if (const MgErr err = CfgOpenConfigFile(AutoPath(file), &opened))
        ThrowMgErr(err, "TargetDir(): Failed to Create ConfigManager");
    if (!opened) return folder;
    folder.settings = HoldSettings(opened);
    opened->Release();
    opened->SetSectionName("Qarnix");  // independent of the application's name

    PathRef said;
    if (!opened->Read(FourCC("Path"), std::string("libdir"), &said)) {
        const bool isRelative = said.IsOfRootKind(PathRef::kRelative);
        *library = Join(folder.directory, Real(said));
        if (!isRelative)
            CheckFolder(*library, kErrNoTargetLibrary, kErrTargetLibraryIsFile, "TargetDir(): libDir is not a folder");
        else if (!library->Exists())
            *library = PathRef();
    }
    said = PathRef();
    if (opened->Read(FourCC("Path"), std::string("ParentDir"), &said)) return folder;
    if (!said.IsAPath()) ThrowMgErr(kErrNoParentFolder, "TargetDir(): Bad Parent Path");
    said = Real(said);
    if (said.IsOfRootKind(PathRef::kRelative) && !said.HasUpDirs()) {
        DbgMsg(kDWarnInternal) << "Direction of Parental Hierarchy is not upward !!";
        ThrowMgErr(kErrParentIsBelow, "TargetDir(): Parent of a folder must not be within child");
    }
    *parent = Join(folder.directory, said);
    CheckFolder(*parent, kErrNoParentFolder, kErrParentIsFile, "TargetDir(): specified Parent folder is not found");
    return folder;
}
