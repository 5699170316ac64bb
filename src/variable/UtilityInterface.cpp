/*
 * Loads the deployment library on request, calls its create function, and later calls its release
 * function before unloading it. One mutex serializes starting and stopping, so the library handle
 * and the release pointer change only under it, while the atomic running flag is read without
 * waiting. Errors thrown while folders are looked up become codes in StartDeploymentTargetEnd,
 * which also undoes a half-finished start. Stopping has an effect only after a successful start.
 */
#include "variable/UtilityInterface.h"

#include <atomic>
#include <mutex>
#include <string>
#include <utility>
#include <vector>

#include "extcode/ExternalCode.h"
#include "mgcore/DebugStream.h"
#include "mgcore/PathRef.h"
#include "mgcore/QXExcept.h"
#include "mgcore/StringUtils.h"
#include "qxrt/FileIO.h"
#include "qxrt/Variables.h"
#include "variable/Status.h"

namespace zd::variable {

namespace {

using CreateProc = MgErr (*)(const std::vector<std::wstring>* handlerFolders, const char* configuration);
using ReleaseProc = void (*)(uintptr_t, uintptr_t, uintptr_t, uintptr_t, uintptr_t, uintptr_t);

std::mutex gMutex;  // guards starting and stopping
std::atomic<bool> gRuns;
ExtLib_t* gLibrary;
ReleaseProc gRelease;

PathRef FolderOf(MgErr (*find)(Path)) {  // throws the code of a failure
    const AutoPath folder{PathRef(PathRef::kAbsolute)};
    if (const MgErr err = find(folder)) ThrowMgErr(err, "StartDeploymentTargetEnd");
    return PathRef(Path(folder));
}

MgErr Start(const char* configuration) {
    const std::vector<std::wstring> handlers = {
        StdStringToWString(FolderOf(FResDir).Append("ScanEngineHandlers").ToString(PathRefFormatUnix()), 0)};
    PathRef file = FolderOf(FAppPath);
    // Declared out here because the create function gets a pointer into this text, which must
    // outlive the branch that fills it.
    std::string fileText;
    if (configuration) fileText = file.Append(configuration).ToString(PathRefFormatUnix());

    PathRef library = FolderOf([](Path path) { return FGetZDSharedDir(0, path); });
    library.Append("DeploymentFramework").Append("libzddp_target_end.so");
    if (const MgErr err = LoadExternalLib(library.ToString(PathRefFormatUnix()).c_str(), &gLibrary, nullptr)) {
        // Null tells StartDeploymentTargetEnd that there is nothing to unload.
        gLibrary = nullptr;
        return err;
    }
    ExtProc create = nullptr, release = nullptr;
    // Both functions are looked up before the first is called, so a library without a release
    // function is never started.
    MgErr err = LoadExternalFunc("CreateDeploymentTarget", gLibrary, &create);
    if (!err) err = LoadExternalFunc("ReleaseDeploymentTarget", gLibrary, &release);
    if (err) return err;
    gRelease = reinterpret_cast<ReleaseProc>(release);
    return reinterpret_cast<CreateProc>(create)(&handlers, configuration ? fileText.c_str() : nullptr);
}

}  // namespace

UtilityInterface& UtilityInterface::Instance() {
    static UtilityInterface instance;
    return instance;
}

UtilityInterface::StartResult UtilityInterface::StartDeploymentTargetEnd(const char* configuration) {
    constexpr MgErr kRefusals[] = {static_cast<MgErr>(0x80DF000B), static_cast<MgErr>(0x80DF001F)};
    const std::lock_guard lock(gMutex);
    if (gRuns) return kRunsOrRefused;
    const MgErr err = TryMgErr([&] { return Start(configuration); });
    gRuns = !err;
    if (!err) return kStarted;
    // Covers a missing function as well as a create call that failed. The exchange leaves no stale
    // handle for the next start.
    if (gLibrary) UnloadExternalLib(std::exchange(gLibrary, nullptr));
    DbgMsg(kDPrintf) << "Failed to start zddp_target_end or failed to apply config. Error code was " << err;
    return err == kRefusals[0] || err == kRefusals[1] ? kRunsOrRefused : kFailed;
}

void UtilityInterface::StopDeploymentTargetEnd(uintptr_t a, uintptr_t b, uintptr_t c, uintptr_t d, uintptr_t e,
                                               uintptr_t f) {
    const std::lock_guard lock(gMutex);
    if (!gRuns) return;
    // Cleared first, so IsDeploymentTargetEndRunning already answers false while the release call
    // is under way.
    gRuns = false;
    gRelease(a, b, c, d, e, f);
    UnloadExternalLib(std::exchange(gLibrary, nullptr));
}

bool UtilityInterface::IsDeploymentTargetEndRunning() {
    return gRuns;
}

}  // namespace zd::variable

void* zd_variable_GetUtilityInterface() {
    return &zd::variable::UtilityInterface::Instance();
}
