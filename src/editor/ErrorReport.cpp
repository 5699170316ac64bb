// Tells the user of an error that no program has handled. He may stop the program that had it.
#include "QXManager/Alerts.h"
#include "debugger/ErrorTools.h"
#include "execsupp/Above.h"
#include "execsupp/CallChain.h"
#include "execsupp/qxerrors.h"
#include "execsys/DSHeader.h"
#include "execsys/DataSpace.h"
#include "execsys/PanelTransfer.h"
#include "mgcore/DebugStream.h"
#include "mgcore/ResourceManager.h"
#include "mgcore/StringUtils.h"
#include "vi/VI.h"
#include "vi/VISet.h"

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
void ShowAutomaticErrorReport(const UnhandledError& error) {
    enum Text : int32_t { kWhere = 1, kProgram = 2, kContinue = 3, kStop = 4 };
    constexpr int32_t kTexts = 3000;
    const auto text = [](int32_t i) { return GetAppIndString(kTexts, i); };
    DbgMsg(kDWarn) << "Error " << error.code << " in " << error.callers.c_str() << ": " << error.source.c_str();
    uint8_t meaning[256];
    GetErrorTextOrUnspecified(error.code, meaning);
    const std::string message = Filled(text(kWhere), {std::to_string(error.code), error.source}) + "\n\n" +
                                PStrToStdString(meaning) + "\n\n" + Filled(text(kProgram), {error.callers});
    // It goes on when the alert is closed: a program may hold a machine in a safe state.
    constexpr int32_t kFirstButton = 1, kStopButton = 2;
    const int32_t answer = AskUser(message, {text(kContinue), text(kStop)}, kFirstButton);
    if (answer == kStopButton && IsValidVI(error.vi)) StopProgramOf(error.vi);  // it may have gone meanwhile
}
