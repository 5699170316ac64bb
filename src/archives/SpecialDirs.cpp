/*
 * Finds the folders of the installation, the user and the system, and works out paths that depend
 * on them. FGetSpecialDir looks a selector up in the table kFolders, lets the function of that row
 * fill in the caller's path and appends the row's subfolder; the extra libraries, the private
 * instance cache and one of the named places are built on it. Work on paths runs inside TryMgErr,
 * which turns what is thrown into an error code. Unless noted otherwise, the path handed in may
 * already be changed when an error comes back.
 */
#include "archives/SpecialDirs.h"

#include <strings.h>

#include <algorithm>
#include <cstdlib>
#include <filesystem>
#include <string>

#include "archives/DefaultPaths.h"
#include "execsys/CleanupProcs.h"
#include "execsys/DataSpace.h"
#include "execsys/EContext.h"
#include "linker/FileLocator.h"
#include "mgcore/DebugStream.h"
#include "mgcore/DirectoryIterator.h"
#include "mgcore/MGAppInterface.h"
#include "mgcore/PathRef.h"
#include "mgcore/QXExcept.h"
#include "mgcore/Settings.h"
#include "mgcore/SystemDirs.h"
#include "mgcore/VersionText.h"
#include "qxrt/Archives.h"
#include "qxrt/Errors.h"
#include "qxrt/PseudoPaths.h"
#include "tdcore/QXData.h"
#include "vi/VI.h"

// Fixes the folder at compile time, which gives GetAppFolder the one-argument form that the
// table's plain function pointers need.
template <AppFolder folder>
static MgErr Recorded(Path path) {
    return GetAppFolder(folder, path);
}

// Makes a known selector fail with kErrNotSupported and leaves the path alone; a selector without
// a row gives kErrBadArg instead.
static MgErr NotAvailable(Path) {
    return kErrNotSupported;
}
// The result is kErrNone even when nobody with a program is asking, so callers have to look at the
// path and not only at the error.
static MgErr TopVI(Path path) {  // of the program that asks; not-a-path for others
    const QE* const element = GetCurrentQE();
    const DataSpace* const program = element ? TopLevelDataSpace(element->owner) : nullptr;
    *path = program ? RealPath(program->Header()->vi->Identity()) : PathRef();
    return kErrNone;
}
// The table appends the last folder: with VXIPNPPATH set to /opt/vxi, selector 9 gives
// /opt/vxi/linux and selector 10 gives /opt/vxi/glinux.
static MgErr InstrumentDrivers(Path path) {
    const char* root = getenv("VXIPNPPATH");
    *path = PathRef(root ? root : "/usr/local/vxipnp", PathRefFormatUnix());
    return kErrNone;
}
static MgErr ReleaseResources(Path path) {  // of this release alone, where there are some
    if (MgErr err = FResDir(path)) return err;
    // Append changes the object it is called on, so it works on a copy; path keeps the common
    // folder when the release has none of its own.
    const PathRef own = PathRef(*path).Append("Qarnix-22.0");
    if (own.IsFolder()) *path = own;
    return kErrNone;
}
static MgErr OnlyC(Path path) {
    *path = PathRef(PathRef::kAbsolute).Append("c");
    return kErrNone;
}
// RegisterNamedFolders keeps this apart from the recorded kTempFolder: the one is os_temp, the
// other qx_temp.
static MgErr Temporary(Path path) {
    *path = PathRef("/tmp", PathRefFormatUnix());
    return kErrNone;
}

// Callers pass the numbers, so rows can be added but not renumbered. 2, 11 to 13 and 20 have no
// row and count as invalid.
static constexpr struct {
    int32_t selector;
    MgErr (*folder)(Path path);
    const char* below;  // a folder in it, or null
} kFolders[] = {
    {0, FLibDir, "menus"},
    {kSpecialDirVILib, FLibDir, "vi.lib"},
    {3, FLibDir, "help"},
    {kSpecialDirProject, FLibDir, "project"},
    {5, FLibDir, nullptr},
    {kSpecialDirTopVI, TopVI, nullptr},
    {7, FLibDir, "instr.lib"},
    {kSpecialDirUserLib, FLibDir, "user.lib"},
    {9, InstrumentDrivers, "linux"},
    {10, InstrumentDrivers, "glinux"},
    {14, NotAvailable, nullptr},
    {kSpecialDirErrors, Recorded<kErrorsFolder>, nullptr},
    {16, ReleaseResources, nullptr},
    {17, Recorded<kRVIFolder>, nullptr},
    {18, Recorded<kExamplesFolder>, nullptr},
    {19, FResDir, "PlugInControls"},
    {kSpecialDirUserData, Recorded<kDefaultDataFolder>, nullptr},
    {22, NotAvailable, nullptr},
    {23, OnlyC, nullptr},
    {24, OnlyC, nullptr},
    {25, FLibDir, nullptr},
    {kSpecialDirShared, Recorded<kSecondSharedFolder>, nullptr},
    {27, Temporary, nullptr},
    {28, NotAvailable, nullptr},  // execution targets keep none yet
};

// Each selector stands in one row, so the first match decides. Selector 7 asks FLibDir and appends
// instr.lib; selector 5 has nothing to append and gives the folder of FLibDir itself.
MgErr FGetSpecialDir(int32_t selector, Path path) {
    if (!path) return kErrBadArg;
    for (const auto& row : kFolders) {
        if (row.selector != selector) continue;
        return TryMgErr([&]() -> MgErr {
            if (MgErr err = row.folder(path)) return err;
            if (row.below) path->Append(row.below);
            return kErrNone;
        });
    }
    DbgMsg(kDWarn) << "FGetSpecialDir: Invalid Special Path Requested";
    return kErrBadArg;
}

// For a release year of 2030 the path ends in 2030(64-bit)/ExtraVILib, below the folder of user
// data. Whether the folder exists is not checked.
MgErr GetExtraVILibDir(Path path) {
    if (MgErr err = FGetSpecialDir(kSpecialDirUserData, path)) return err;
    return TryMgErr([&] { path->Append(std::string(MGApp()->GetReleaseYear()) + "(64-bit)").Append("ExtraVILib"); });
}

// --- Compiled instances

bool UsesPublicInstanceCache() {
    // Worked out at the first call and kept until the process ends, so the cache doesn't move
    // while it is in use. A later change of the setting or of the file takes effect after a
    // restart.
    static const bool isPublic = [] {
        bool isForbidden = false;  // by who runs the machine
        // If the folder can't be found, isForbidden stays false and the setting alone decides.
        TryMgErr([&] {
            const PathRef folder = GetSystemDirRef(kCacheDir);
            isForbidden = PathRef(folder).Append("zuldix").Append("UseLocalInstCacheForAllUsers.ini").IsFile();
        });
        return GetSetting("UsePublicCacheForInstCache") && !isForbidden;
    }();
    return isPublic;
}

MgErr GetInstanceCacheDir(Path path) {
    return TryMgErr([&]() -> MgErr {
        // The parts are put together in a local path and the caller's is set at the end, so it
        // stays as it was on an error. The last folder carries the complete version, which keeps
        // the instances of different versions apart.
        PathRef folder;
        if (UsesPublicInstanceCache())
            folder = GetSystemDirRef(kCacheDir).Append("zuldix");
        else if (const MgErr err = FGetSpecialDir(kSpecialDirUserData, &folder))
            return err;
        *path = folder.Append("InstCache").Append(VersionToString(kRunningVersion, kVersionComplete));
        return kErrNone;
    });
}

// --- Names for folders

MgErr RegisterNamedFolders() {
    // The first folder that can't be found throws out of the whole sequence, so the names after it
    // stay unregistered.
    const auto add = [](const char* name, MgErr (*find)(Path path)) {
        PathRef folder(PathRef::kAbsolute);
        if (const MgErr err = find(&folder)) ThrowMgErr(err, name);
        PathRef::SetStandardLocation(name, folder);  // the first one of a name stays
    };
    const MgErr err = TryMgErr([&] {
        add("qx_resource", FResDir);
        add("qx_main_vilib", [](Path path) { return FGetSpecialDir(kSpecialDirVILib, path); });
        add("qx_temp", Recorded<kTempFolder>);
        add("os_temp", Temporary);
        add("os_app", FAppExePath);
    });
    if (err) DbgMsg(kDWarn) << "Can't form all qxNamedPathRefs: " << err;
    return err;
}

bool IsLinkToAncestor(const PathRef& folder, const std::string& name) {
    // A target with fewer levels than this counts only when it is the holder itself, not when it
    // merely lies around it.
    constexpr uint32_t kLeastDepth = 3;
    std::error_code failed;
    const std::filesystem::path holder = folder.ToString(PathRefFormatUnix()), entry = holder / name;
    if (!std::filesystem::is_symlink(entry, failed)) return false;
    // Both sides are made canonical, so that other links on the way don't hide a match. If
    // /w/x/y/z/q holds a link to /w/x/y/z, the holder lies within the target and the answer is
    // true. A link without an existing target fails here.
    const PathRef target(std::filesystem::canonical(entry, failed), PathRefFormatUnix());
    // A second call of canonical that succeeds would clear the error of the first, so it is left
    // out after a failure.
    const PathRef own(failed ? std::string() : std::filesystem::canonical(holder, failed).string(),
                      PathRefFormatUnix());
    if (failed) return false;
    return own.Compare(target, PathRef::kExact) || (target.Depth() >= kLeastDepth && own.IsWithin(target));
}

// --- Paths in links

MgErr ResolveRelPathForLinker(Path relative, Path reference, Path* result) {
    if (!result) return kErrBadArg;
    return TryMgErr([&]() -> MgErr {
        // Stays an absolute path without names if relative is null; the caller gets that path and
        // no error from this case.
        PathRef found(PathRef::kAbsolute);
        if (!relative) {
            DbgMsg(kDWarn) << "Called with a NULL relPath. Should have called RelOrEmpty variant first.";
        } else if (!relative->IsOfRootKind(PathRef::kRelative) || relative->Depth() == 1) {
            // Paths that aren't relative, and single names, are passed on unchanged, so reference
            // may be null for them.
            found = *relative;
        } else {
            if (!reference) return kErrBadArg;
            found = PathRef(*reference).Append(*relative);
        }
        return found.CopyToPath(result);
    });
}
// name is a Pascal string with its length in the first byte: 4 followed by the letters a.vi gives
// a.vi. It is read only if relative is null.
MgErr ResolveRelPathForLinkerRelOrEmpty(Path relative, Path reference, ConstPStr name, Path* result) {
    if (relative) return ResolveRelPathForLinker(relative, reference, result);
    return TryMgErr([&] {
        PathRef alone(PathRef::kRelative);
        return alone.Append(std::string(reinterpret_cast<const char*>(name + 1), name[0])).CopyToPath(result);
    });
}

// --- What ships with the engine

MgErr GetRunTimeDialogVIPath(const std::string& name, PathRef* path) {
    constexpr char kMark[] = "rtd_";
    return TryMgErr([&]() -> MgErr {
        PathRef common(PathRef::kAbsolute);
        if (const MgErr err = FResDir(&common)) return err;
        // Names are taken with or without the mark: about and rtd_about both lead to rtd_about.
        const std::string plain = name.starts_with(kMark) ? name : kMark + name;
        // For French, the folder French is tried before the common one, and in each
        // French_rtd_about, then rtd_about, then English_rtd_about. Without an application the
        // language is empty and just the common folder is searched.
        const std::string language = MGApp() ? MGApp()->GetLanguage() : "";
        // English files may lie beside the folders of the languages.
        for (const PathRef& folder : {language.empty() ? common : PathRef(common).Append(language), common})
            for (const std::string& one : {language + "_" + plain, plain, "English_" + plain}) {
                *path = PathRef(folder).Append("vidialogs.rsc").Append(one);
                // The file lies inside vidialogs.rsc, so the test has to look into containers.
                // *path already holds the match at this point.
                if (FExistsUseContainer(AutoPath(*path), nullptr, 0) == 1) return kErrNone;
            }
        DbgMsg(kDWarn) << name.c_str() << " not found in vidialogs.rsc below " << common << ", a file may be missing!";
        *path = PathRef();
        return kErrNotFound;
    });
}

MgErr GetInstalledLanguages(LStrArrayHandle* names, LStrArrayHandle* same) {
    if (!names || !same) return kErrBadArg;
    return TryMgErr([&]() -> MgErr {
        PathRef folder(PathRef::kAbsolute);
        if (const MgErr err = FResDir(&folder)) return err;
        std::vector<std::string> folders, found;
        ListDirectoryNames(&folder, false, &folders, nullptr);  // by name, for menus
        for (const std::string& name : folders) {
            const auto has = [&](const char* file) { return PathRef(folder).Append(name).Append(file).Exists(); };
            // The file system can keep French and french apart, but they count as one language;
            // the first in the list stays.
            const bool isKnown = std::any_of(found.begin(), found.end(), [&](const std::string& one) {
                return !strcasecmp(one.c_str(), name.c_str());
            });
            // One of the two resource files is enough to make a folder a language; other folders
            // are passed over.
            if (!isKnown && (has("qxapp.rsc") || has("vidialogs.rsc"))) found.push_back(name);
        }
        if (found.empty()) return kErrNoLanguage;
        // Both lists get the same names. An error on the way can leave the first one filled and
        // the second not.
        for (LStrArrayHandle* const list : {names, same}) {
            if (const MgErr err = LStrArraySetSize(list, static_cast<int32_t>(found.size()))) return err;
            for (size_t i = 0; i < found.size(); i++)
                if (const MgErr err = CToLHStr(found[i].c_str(), &(**list)->elt[i])) return err;
        }
        return kErrNone;
    });
}
