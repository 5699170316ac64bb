/*
 * Finds the application's folders once, when the engine starts, and hands out copies of their
 * paths. InitDefaultPaths fills one table, which GetAppFolder reads until ForgetDefaultPaths
 * deletes it. A folder comes from a setting or an environment variable if that names an existing
 * folder, and otherwise from a standard place. The table has no lock, so no other thread may ask
 * while it is filled or deleted.
 */
#include "archives/DefaultPaths.h"

#include <array>
#include <cstdlib>
#include <fstream>
#include <string>

#include "mgcore/ConfigManager.h"
#include "mgcore/DebugStream.h"
#include "mgcore/PathRef.h"
#include "mgcore/QXExcept.h"
#include "mgcore/Settings.h"
#include "mgcore/SystemDirs.h"
#include "qxrt/Files.h"

using Folders = std::array<PathRef, kAppFolderCount>;  // not-a-path for those that there are not
static Folders* gFolders;                              // set and cleared while one thread starts and stops the engine

// A setting that cannot be read, or that names no existing folder, is passed over without an
// error. The standard is not checked, so the result may not exist or may be not-a-path.
static PathRef Configured(const std::string& setting, const PathRef& standard) {
    PathRef folder;
    const bool isSet = !CfgGetDefault(FourCC("Path"), setting.c_str(), &folder) && folder.IsAPath();
    return isSet && folder.IsFolder() ? folder : standard;
}

// Not-a-path stays not-a-path, so a missing parent never yields a path made of the name alone.
// Whether the folder exists is not checked.
static PathRef Below(const PathRef& folder, const char* name) {
    return folder.IsAPath() ? PathRef(folder).Append(name) : PathRef();
}

// Not-a-path unless the text names a folder.
static PathRef FolderFromText(const std::string& text) {
    PathRef folder;
    // Making a path from text may throw; that counts as naming no folder. A relative path is
    // refused too, as it would depend on the current folder.
    const MgErr err = TryMgErr([&] { folder = PathRef(text, PathRefFormatCommandLine()); });
    return !err && folder.IsOfRootKind(PathRef::kAbsolute) && folder.IsFolder() ? folder : PathRef();
}

static void FindSharedFolder(const PathRef& library, Folders* folders) {
    std::string text;
    // The variable comes before the file: once it is set, the file is not read.
    if (const char* chosen = getenv("ZD_SHARED_PATH")) {
        text = chosen;
    } else {
        std::ifstream file("/etc/zuldix/share/share.dir");
        std::getline(file, text);
    }
    PathRef& candidate = (*folders)[kFirstSharedFolder];
    candidate = FolderFromText(text.empty() ? "/usr/local/zuldix/share" : text);
    // The last resort lies beside the library folder: for a library in /opt/app this is
    // /opt/share. The first entry keeps this path even if there is no such folder; the second is
    // set only if there is.
    if (!candidate.IsAPath()) candidate = Below(library.Parent(), "share");
    if (candidate.IsAPath() && candidate.IsFolder())
        (*folders)[kSecondSharedFolder] = candidate;
    else
        DbgMsg(kDPrintf) << "No ZD shared path defined.";
}

static MgErr FindFolders(Folders* folders) {
    PathRef application;
    FAppPath(&application);
    // The library comes first because the standard places of three other folders lie below it.
    const PathRef library = (*folders)[kLibraryFolder] = Configured("libdir", application);
    (*folders)[kUserLibFolder] = Configured(GetConfigTokenName(kUserLibDirSetting), Below(library, "user.lib"));
    (*folders)[kRVIFolder] = Configured(GetConfigTokenName(kRVIDirSetting), Below(library, "rvi"));
    (*folders)[kExamplesFolder] = Configured(GetConfigTokenName(kExamplesDirSetting), Below(library, "examples"));
    (*folders)[kDefaultDataFolder] = Configured(GetConfigTokenName(kDefaultDataDirSetting),
                                                Below(Below(GetSystemDirRef(kHomeDir), "zuldix"), "Qarnix Data"));

    FindSharedFolder(library, folders);
    // This needs the shared folder found just before, since "errors" below it is used when the
    // variable names no folder.
    const char* errors = getenv("ZDERRORSDIR");
    (*folders)[kErrorsFolder] = FolderFromText(errors ? errors : "");
    if (!(*folders)[kErrorsFolder].IsAPath())
        (*folders)[kErrorsFolder] = Below((*folders)[kSecondSharedFolder], "errors");

    const PathRef temporary = GetSystemDirRef(kTempDir);  // TMP may name a folder of another machine, or of a past job
    (*folders)[kTempFolder] =
        Configured(GetConfigTokenName(kTempDirSetting), temporary.IsFolder() ? temporary : FolderFromText("/tmp"));
    // Of all the folders only this one is required. The table is kept even when it is missing, so
    // the others can still be asked for.
    return (*folders)[kTempFolder].Exists() ? kErrNone : kErrNotFound;
}

MgErr InitDefaultPaths() {
    ForgetDefaultPaths();
    return TryMgErr([] {
        // The table is assigned before it is filled, so if filling throws, ForgetDefaultPaths can
        // still delete it.
        gFolders = new Folders;
        return FindFolders(gFolders);
    });
}

void ForgetDefaultPaths() {
    delete gFolders;
    gFolders = nullptr;
}

MgErr GetAppFolder(AppFolder folder, Path path) {
    if (!path) return kErrBadArg;
    // Without a table only the folder for temporary files can be given, straight from the system.
    if (!gFolders) return folder == kTempFolder ? FTempDirPath(&path) : MgErr{kErrNotFound};
    const PathRef& found = (*gFolders)[folder];
    return found.IsAPath() ? found.CopyToPath(&path) : MgErr{kErrNotFound};
}
MgErr FLibDir(Path path) {
    return GetAppFolder(kLibraryFolder, path) ? FAppPath(path) : MgErr{kErrNone};
}
