// Tells the user of errors that no program has handled. He may stop the program, unless it has ended by the error.
#include <cstdio>

#include "QXManager/Above.h"
#include "archives/SpecialDirs.h"
#include "debugger/ErrorTools.h"
#include "dialogs/Above.h"
#include "dialogs/Alerts.h"
#include "execsupp/Above.h"
#include "execsupp/CallChain.h"
#include "execsupp/ErrorClusters.h"
#include "execsupp/qxerrors.h"
#include "execsys/Above.h"
#include "execsys/DSHeader.h"
#include "execsys/DataSpace.h"
#include "execsys/PanelTransfer.h"
#include "heapobjs/OHExtension.h"
#include "mgcore/DebugStream.h"
#include "mgcore/PathRef.h"
#include "mgcore/QXExcept.h"
#include "mgcore/ResourceManager.h"
#include "panel/Above.h"
#include "panel/VIDescription.h"
#include "protocols/FPObserver.h"
#include "protocols/PanelConnection.h"
#include "qxrt/Windows.h"
#include "server/CallVI.h"
#include "tdcore/QXDataPtr.h"
#include "tdcore/SharedTDs.h"
#include "tdcore/TDContainer.h"
#include "vi/VI.h"
#include "vi/VISet.h"
#include "windows/PostWork.h"

constexpr int32_t kTexts = 3000;

bool UserSeesErrors() {
    return GetFrontPanelExec() && !gDebugSwitches.unattended;
}

// Stops the VI with all its callers.
static void StopProgramOf(VirtualInstrument* vi) {
    if (!vi->Execution().DataBlock()) return;
    const DSHeader* program = vi->Execution().DataBlock()->Header();
    while (const DSHeader* const caller = CallerDataSpace(program)) program = caller;
    program->vi->Execution().Abort();
}
// Calls the program of the installation that reports errors. False when there is none, or it can't be called.
static bool TellByProgram(const UnhandledError& error, bool* stops) {
    PathRef program;
    if (FGetSpecialDir(kSpecialDirVILib, &program)) return false;
    program.Append("Utility").Append("error.vpk").Append("General Error Handler CORE.vi");
    const TDImpPtr type =
        (MakeClusterTD() << GetBooleanTDR() << GetInt32TDR() << GetStringTDR()).Canonical();  // status, code, source
    QXLocalValue cluster(type);
    *static_cast<uint8_t*>(cluster.Element(0).data) = 1;
    cluster.Element(1).SetInt32(error.code);
    constexpr int32_t kContinueOrStop = 3;
    uint8_t isStopped = 0;
    MgErr err = cluster.Element(2).SetString(error.source);
    if (!err)
        err = CallVIByPath(AutoPath(program), 0,
                           VICallParams()
                               .Input("error in (no error)", type, cluster.data)
                               .Input("type of dialog (OK msg:1)", GetInt32TDR(), &kContinueOrStop)
                               .Output("stop event propagated", GetBooleanTDR(), &isStopped),
                           QXContextGetThisAppRefnum(ContextOfVI(error.vi)));
    if (err && err != kErrNotFound) DbgMsg(kDWarn) << program << " can't tell of an error: " << err;
    *stops = isStopped;
    return !err;
}
// Whether the user sits at another machine. Nobody here might see the report, and the program would wait for ever.
static bool IsOperatedElsewhere(VirtualInstrument& vi) {
    const RemoteFPObserver* const viewer = FindRemoteObserverOfCallers(vi, nullptr);
    return viewer && !viewer->connection.isDebugging;
}
void ShowAutomaticErrorReport(const UnhandledError& error) {
    enum Text : int32_t { kWhere = 1, kProgram, kContinue, kStop };
    const auto text = [](int32_t i) { return GetAppIndString(kTexts, i); };
    DbgMsg(kDWarn) << "Error " << error.code << " in " << error.callers.c_str() << ": " << error.source.c_str();
    if (IsValidVI(error.vi) && IsOperatedElsewhere(*error.vi)) return;
    bool stops = false;
    if (IsValidVI(error.vi) && TellByProgram(error, &stops)) {
        if (stops && IsValidVI(error.vi)) StopProgramOf(error.vi);
        return;
    }
    const std::string message = ErrorInWords(text(kWhere), error.code, error.source) + "\n\n" +
                                MeaningOfError(error.code) + "\n\n" + FillText(text(kProgram), {error.callers});
    // Without an answer the program goes on, as it may hold a machine in a safe state.
    constexpr int32_t kFirstButton = 1, kStopButton = 2;
    const int32_t answer = AskUser(message, {text(kContinue), text(kStop)}, kFirstButton);
    if (answer == kStopButton && IsValidVI(error.vi)) StopProgramOf(error.vi);  // the VI may have gone meanwhile
}

void TellWhyRunEnds(VirtualInstrument& program, const VirtualInstrument& failed, MgErr err) {
    enum Text : int32_t { kStopped = 5, kStoppedByCallee };
    if (err == kErrCancelled || IsOperatedElsewhere(program) || IsRunAwaited(program)) return;
    TryMgErr([&] {
        const std::string text = GetAppIndString(kTexts, &program == &failed ? kStopped : kStoppedByCallee);
        const std::string more = FillText(text, {NameForUsers(program), NameForUsers(failed)});
        // An alert would keep an application without a panel from ending, and so from being started anew.
        ObjectHeap* const panel = program.GetFPHeap();
        if (!panel || WGetWindowState(HeapGetWindow(HeapGetTop(panel))) == kHiddenWindow)
            return void(std::fprintf(stderr, "%s\n\n%s\n", MeaningOfError(err).c_str(), more.c_str()));
        PostWork([err, more] { ErrDialogStd(err, more); });
    });
}
