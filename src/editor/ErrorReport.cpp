// Tells the user of an error that no program has handled. He may stop the program that had it.
#include "QXManager/Alerts.h"
#include "archives/SpecialDirs.h"
#include "dataformats/JSONTree.h"
#include "debugger/ErrorTools.h"
#include "execsupp/Above.h"
#include "execsupp/CallChain.h"
#include "execsupp/ErrorClusters.h"
#include "execsupp/qxerrors.h"
#include "execsys/DSHeader.h"
#include "execsys/DataSpace.h"
#include "execsys/PanelTransfer.h"
#include "mgcore/DebugStream.h"
#include "mgcore/PathRef.h"
#include "mgcore/ResourceManager.h"
#include "mgcore/StringUtils.h"
#include "protocols/FPObserver.h"
#include "protocols/PanelConnection.h"
#include "server/CallVI.h"
#include "tdcore/QXData.h"
#include "tdcore/QXDataPtr.h"
#include "tdcore/SharedTDs.h"
#include "tdcore/TDContainer.h"
#include "vi/VI.h"
#include "vi/VISet.h"

constexpr int32_t kTexts = 3000;

bool UserSeesErrors() {
    return GetFrontPanelExec() && !gDebugSwitches.unattended;
}

// In the texts each %s stands for the next of these.
static std::string Filled(std::string text, std::initializer_list<std::string> parts) {
    size_t at = 0;
    for (const std::string& part : parts) {
        at = text.find("%s", at);
        if (at == text.npos) break;
        text.replace(at, 2, part);
        at += part.size();
    }
    return text;
}
// With all that called it.
static void StopProgramOf(VirtualInstrument* vi) {
    if (!vi->Execution().DataBlock()) return;
    const DSHeader* program = vi->Execution().DataBlock()->Header();
    while (const DSHeader* const caller = CallerDataSpace(program)) program = caller;
    program->vi->Execution().Abort();
}
// The installation may have a program that tells of errors. False: it doesn't, or that can't be called.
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
// A source may say more behind a tag, or hold several errors that a program has merged.
static std::string WhatHappened(const std::string& code, const std::string& source) {
    constexpr int32_t kWhere = 1, kMostShown = 5;
    const auto one = [](const std::string& number, std::string_view text) {
        int32_t start, end;
        const bool hasTag = FindErrorSourceTag(text, &start, &end) != ErrorSourceTag::kNone;
        const std::string place(text.substr(0, hasTag ? size_t(start) : text.npos));
        return Filled(GetAppIndString(kTexts, kWhere), {number, place}) +
               std::string(hasTag ? text.substr(end + 1) : "");
    };
    JSONTree errors;
    if (!source.starts_with("<JSONError") || !errors.Parse(std::string_view(source).substr(source.find('>') + 1)))
        return one(code, source);
    const JSONNode* error = errors.Root();
    int32_t left = 1;
    if (error->isNumbers) return one(code, source);
    if (error->kind == JSONNode::kArray) {
        left = int32_t(error->length);
        error = errors.First(*error);
    }
    std::string all;
    for (int32_t shown = 0; left; left--, error = errors.Next(*error)) {
        if (shown++ == kMostShown) return all + "\n\n...";
        const auto text = [&](const char* name) {
            std::string buffer;
            const JSONNode* const value = error->kind == JSONNode::kObject ? errors.Member(*error, name) : nullptr;
            if (!value) return buffer;
            return std::string(value->kind == JSONNode::kString ? errors.String(*value, &buffer) : errors.Text(*value));
        };
        const std::string detail = text("substitutionText");
        all += (all.empty() ? "" : "\n\n") + one(text("code"), text("source")) + (detail.empty() ? "" : "\n") + detail;
    }
    return all.empty() ? one(code, source) : all;
}

// He sits at another machine: nobody here may see the report, and the program would wait for ever.
static bool IsOperatedElsewhere(VirtualInstrument& vi) {
    const RemoteFPObserver* const viewer = FindRemoteObserverOfCallers(vi, nullptr);
    return viewer && !viewer->connection.isDebugging;
}
void ShowAutomaticErrorReport(const UnhandledError& error) {
    enum Text : int32_t { kProgram = 2, kContinue = 3, kStop = 4 };
    const auto text = [](int32_t i) { return GetAppIndString(kTexts, i); };
    DbgMsg(kDWarn) << "Error " << error.code << " in " << error.callers.c_str() << ": " << error.source.c_str();
    if (IsValidVI(error.vi) && IsOperatedElsewhere(*error.vi)) return;
    bool stops = false;
    if (IsValidVI(error.vi) && TellByProgram(error, &stops)) {
        if (stops && IsValidVI(error.vi)) StopProgramOf(error.vi);
        return;
    }
    uint8_t meaning[256];
    GetErrorTextOrUnspecified(error.code, meaning);
    const std::string message = WhatHappened(std::to_string(error.code), error.source) + "\n\n" +
                                PStrToStdString(meaning) + "\n\n" + Filled(text(kProgram), {error.callers});
    // It goes on when the alert is closed: a program may hold a machine in a safe state.
    constexpr int32_t kFirstButton = 1, kStopButton = 2;
    const int32_t answer = AskUser(message, {text(kContinue), text(kStop)}, kFirstButton);
    if (answer == kStopButton && IsValidVI(error.vi)) StopProgramOf(error.vi);  // it may have gone meanwhile
}
