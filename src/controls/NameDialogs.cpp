/*
 * Finds the VI that lets the user browse or filter names, and runs it as a modal dialog on a
 * control. FindBrowser and FindFilter go through the possible places in order and may return an
 * empty path or one they haven't tested. RunDialogVI therefore tests it again, and quietly does
 * nothing if there is no such VI. The VI works on the control through its refnum, so no name is
 * returned here.
 */
#include "controls/NameDialogs.h"

#include <cstdio>
#include <filesystem>

#include "IO/TagVariants.h"
#include "archives/PseudoPaths.h"
#include "archives/SpecialDirs.h"
#include "dialogs/Above.h"
#include "dialogs/Alerts.h"
#include "heapobjs/Above.h"
#include "heapobjs/BasicObject.h"
#include "heapobjs/OHExtension.h"
#include "mgcore/PathRef.h"
#include "mgcore/QXExcept.h"
#include "mgcore/ResourceManager.h"
#include "qxrt/Archives.h"
#include "qxrt/FileIO.h"
#include "tdcore/SharedTDs.h"
#include "typedesc/ObjectClasses.h"
#include "vi/VI.h"
#include "vi/VICallParams.h"
#include "vi/VISet.h"

static bool IsInstalled(const PathRef& path) {
    return path.Depth() && FExistsUseContainer(AutoPath(path), nullptr, 0) == 1;
}

// Finds a program of a driver. Drivers have a folder for each version of the engine that they know: the engine's own
// version counts, or else the last one before it.
static PathRef FindInVersionFolder(const PathRef& versions, const char* archive, const char* program) {
    constexpr std::pair kOwn{22, 3};
    // Pairs compare the major number first, so 9.5 comes before 22.1, which text order would
    // reverse. Of 9.5, 22.1 and 23.0, the folder 22.1 wins.
    std::pair best{0, 0};
    std::string folder;
    std::error_code failed;
    // With an error code instead of exceptions, a missing folder just skips the loop and gives an
    // empty path.
    std::filesystem::directory_iterator entry(versions.ToString(PathRefFormatUnix()), failed);
    for (; !failed && entry != std::filesystem::directory_iterator(); entry.increment(failed)) {
        const std::string name = entry->path().filename();
        std::pair version{0, 0};
        int end = 0;
        // The whole name must be a version: for "22.1-old" end is 4 but the size 8, and "22"
        // yields only one number.
        if (sscanf(name.c_str(), "%d.%d%n", &version.first, &version.second, &end) != 2 || size_t(end) != name.size() ||
            version > kOwn || version <= best)
            continue;
        best = version;
        // Kept as spelled, since "22.01" and "22.1" give the same pair but are different folders.
        folder = name;
    }
    return folder.empty() ? PathRef() : PathRef(versions).Append(folder).Append(archive).Append(program);
}
static PathRef InDialogFolder(const char* folder, const char* name, const char* more = nullptr) {
    PathRef path = CreatePseudoPath(kPseudoResource, "dialog", folder, name);
    if (more) path.Append(more);
    return ResolvePseudoPath(path, 0);
}

static PathRef FindBrowser(int32_t tagType, const std::string& tagClass) {
    if (tagType >= int32_t{kTagFirstPlivex} && tagType <= int32_t{kTagLastPlivex}) {
        constexpr const char* kProgram = "plivexseldlg.vi";
        const PathRef versions("/usr/local/zuldix/share/zddaq/Qarnix", PathRefFormatUnix());
        // The driver's own folder goes first. If neither program is installed, the general search
        // below still follows.
        for (const PathRef& path :
             {FindInVersionFolder(versions, "QXPlivex.rsc", kProgram), InDialogFolder("zddaqio", kProgram)})
            if (IsInstalled(path)) return path;
    }
    PathRef path;
    const bool isVariable = tagType == kTagOfClass && tagClass == "Variable";
    constexpr const char* kVariables = "Variable_Browse_Main.vi";
    if (!GetRunTimeDialogVIPath(isVariable ? kVariables : "seldialog.vi", &path)) return path;
    // Only variables have a second place to look; otherwise the empty path means no dialog.
    return isVariable ? InDialogFolder("variable", "dynamic-api", kVariables) : PathRef();
}
static PathRef FindFilter() {
    constexpr const char* kProgram = "VisaQxFilter.vi";
    AutoPath shared{PathRef(PathRef::kAbsolute)};
    if (!FGetZDSharedDir(0, shared)) {
        const PathRef versions = PathRef{Path(shared)}.Append("ZD-VISA").Append("Qarnix");
        PathRef path = FindInVersionFolder(versions, "VisaQxFilter.rsc", kProgram);
        if (IsInstalled(path)) return path;
    }
    return InDialogFolder("VisaQxFilter.vpk", kProgram);
}

static void RunDialogVI(const PathRef& path, uint32_t control) {
    const BasicObject* const object = ObjectOfRefnum(control);
    if (!object || !IsInstalled(path)) return;
    uint8_t isChosen = 0;  // whether the VI has changed the control
    VICallParams params;
    params.Input("Ref In", QXObjClassType(QXObjClassTableIndex(GetQXObjClass(object))), &control);
    params.Output("okout", GetBooleanTDR(), &isChosen);
    VirtualInstrument* const vi = HeapGetVI(object->heap);
    // Only the call that sets the flag clears it, so a nested one leaves it to the outer call.
    const bool isFirst = vi && !(vi->flags3 & vi3AsksForNames);
    if (isFirst) vi->flags3 |= vi3AsksForNames;
    const MgErr err = CallVIByPath(AutoPath(path), kCallAsDialog | kCallIsModal, params);
    // The VI may have gone while the dialog was open.
    if (isFirst && IsValidVI(vi)) vi->flags3 &= ~vi3AsksForNames;
    if (!err) return;
    DbgMsg(kDWarn) << path << " can't be called: " << err;
    OneButtonAlertStd(GetAppIndString(14545, 22), {}, {});
}
void BrowseNames(uint32_t control, int32_t tagType, const std::string& tagClass) {
    // The search runs inside TryMgErr too, so its errors are handled like those of the call.
    TryMgErr([&] { RunDialogVI(FindBrowser(tagType, tagClass), control); });
}
void FilterNames(uint32_t control) {
    TryMgErr([&] { RunDialogVI(FindFilter(), control); });
}
