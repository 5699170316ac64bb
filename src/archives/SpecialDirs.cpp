#include "archives/SpecialDirs.h"

#include <cstdlib>
#include <string>

#include "archives/DefaultPaths.h"
#include "mgcore/DebugStream.h"
#include "mgcore/MGAppInterface.h"
#include "mgcore/PathRef.h"
#include "mgcore/QXExcept.h"

template <AppFolder folder>
static MgErr Recorded(Path path) {
    return GetAppFolder(folder, path);
}

static MgErr NotAvailable(Path) {
    return kErrNotSupported;
}
static MgErr TopVI(Path path) {  // nobody tells which program is the top one yet
    *path = PathRef();
    return kErrNone;
}
static MgErr InstrumentDrivers(Path path) {
    const char* root = getenv("VXIPNPPATH");
    *path = PathRef(root ? root : "/usr/local/vxipnp", PathRefFormatUnix());
    return kErrNone;
}
static MgErr ReleaseResources(Path path) {  // of this release alone, where there are some
    if (MgErr err = FResDir(path)) return err;
    const PathRef own = PathRef(*path).Append("Qarnix-22.0");
    if (own.IsFolder()) *path = own;
    return kErrNone;
}
static MgErr OnlyC(Path path) {
    *path = PathRef(PathRef::kAbsolute).Append("c");
    return kErrNone;
}
static MgErr Temporary(Path path) {
    *path = PathRef("/tmp", PathRefFormatUnix());
    return kErrNone;
}

static constexpr struct {
    int32_t selector;
    MgErr (*folder)(Path path);
    const char* below;  // a folder in it, or null
} kFolders[] = {
    {0, FAppPath, "menus"},
    {kSpecialDirVILib, FAppPath, "vi.lib"},
    {3, FAppPath, "help"},
    {kSpecialDirProject, FAppPath, "project"},
    {5, FAppPath, nullptr},
    {kSpecialDirTopVI, TopVI, nullptr},
    {7, FAppPath, "instr.lib"},
    {kSpecialDirUserLib, FAppPath, "user.lib"},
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
    {25, FAppPath, nullptr},
    {kSpecialDirShared, Recorded<kSecondSharedFolder>, nullptr},
    {27, Temporary, nullptr},
    {28, NotAvailable, nullptr},  // execution targets keep none yet
};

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

MgErr GetExtraVILibDir(Path path) {
    if (MgErr err = FGetSpecialDir(kSpecialDirUserData, path)) return err;
    return TryMgErr([&] { path->Append(std::string(MGApp()->GetReleaseYear()) + "(64-bit)").Append("ExtraVILib"); });
}
