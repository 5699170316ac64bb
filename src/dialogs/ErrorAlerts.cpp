// Shows one error alert at a time: errors that occur while the user reads an alert mostly have the same cause.
#include <string>

#include "dialogs/Alerts.h"
#include "execsupp/qxerrors.h"
#include "mgcore/DebugStream.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/PathRef.h"
#include "mgcore/QXExcept.h"
#include "mgcore/ResourceManager.h"
#include "mgcore/StringUtils.h"
#include "qxrt/Errors.h"

// Counted in bytes, over the description and the path together.
static constexpr size_t kLongestMessage = 4096;
static bool gIsOpen;  // used on the UI thread only

// Turns the code into its description and hands that to show, which puts up the alert. Code zero
// does nothing. Nor does a call made while an earlier alert is open, so that second error isn't
// shown later either.
template <class Function>
static void ShowError(MgErr code, const char* caller, const Function& show) {
    if (!code || gIsOpen) return;
    gIsOpen = true;
    // Clears the flag on the early return below as well; otherwise no later error would be shown.
    const struct Scope {
        ~Scope() { gIsOpen = false; }
    } scope;
    AutoDSHandle<LStrHandle> text;
    if (GetErrorHandleOrUnspecified(code, text.Var()) || !text.Get()) {
        DbgMsg(kDWarn) << "ErrDescriptionLStr failed, for error code " << code;
        return;
    }
    // An exception from the alert ends here as a logged code, so callers that report an error
    // don't get another one.
    const MgErr err = TryMgErr([&] { show(LStrHandleToStdString(text.Get())); });
    if (err) DbgMsg(kDWarn) << "Exception in " << caller << ". Err=" << err;
}

void ErrDialog(MgErr code, const PathRef* path) {
    ShowError(code, "ErrDialog", [&](std::string text) {
        if (path) text += "\n\n" + path->ToString();
        // The path comes last, so a text that is too long loses the end of the path first.
        if (text.size() > kLongestMessage) text.resize(kLongestMessage);
        OneButtonAlert(kMessageIsCText, text.c_str());
    });
}
void ErrDialogStd(MgErr code, const std::string& more) {
    constexpr int32_t kMemoryHint = 11530, kMemoryDocument = 95, kMainDocument = 0;
    ShowError(code, "ErrDialogStd", [&](const std::string& text) {
        const std::string message = text + "\n\n" + more;
        // Lack of memory adds a hint to the message, and both special codes name a help page to go
        // with it.
        if (code == kErrNoMemory)
            OneButtonAlertWithHelpStd(message + "\n\n" + GetAppIndString(kMemoryHint, 1), {}, kMemoryDocument,
                                      "VI_Memory_Usage.html");
        else if (code == kErrOlderFile)
            OneButtonAlertWithHelpStd(message, {}, kMainDocument, "upgrade_issues.html");
        else
            OneButtonAlertStd(message, {}, {});
    });
}
