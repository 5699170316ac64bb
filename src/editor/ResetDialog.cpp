// Waits for programs that are being aborted, which takes a moment. When it takes longer, the user is told.
#include <algorithm>
#include <utility>

#include "actions/BusyCursor.h"
#include "context/Above.h"
#include "dialogs/Alerts.h"
#include "dialogs/Dialogs.h"
#include "execsys/Resets.h"
#include "mgcore/DebugStream.h"
#include "mgcore/ResourceManager.h"
#include "mgcore/Settings.h"
#include "mgcore/Time.h"
#include "windows/MainLoop.h"

static uint32_t DialogDelayMs() {  // 0: there is no dialog
    return uint32_t(std::max(GetSetting("resettingDlgDelay"), 0));
}
static ObjectHeap* ShowDialog(const std::string& text) {
    constexpr uint32_t kDialog = 2299;
    ObjectHeap* const dialog = LoadEngineDialog(kDialog, DlgDefaultProc, nullptr);
    if (!dialog) return nullptr;
    DlgSetCtrlValText(dialog, 1, text);
    DlgMove(dialog, kAnyDialogPlace, kAnyDialogPlace);
    DlgShow(dialog, true);
    return dialog;
}

static bool gIsResetting;
bool IsResettingVI() {
    return gIsResetting;
}

// Waits until the program has stopped, but not for ever: it may be in a library that doesn't return.
void WaitForVIReset(const std::string& name) {
    constexpr uint32_t kMostMs = 10000;
    constexpr int32_t kTurnMs = 10, kText = 2026;
    const std::string text = GetAppStrResource(kText) + name;
    DbgMsg(kDPrintf) << text.c_str();
    const bool wasResetting = std::exchange(gIsResetting, true);  // events are handled while this waits
    const bool wasBusy = EditorStillBusy(1, BusyBehavior::kImmediate);
    ObjectHeap* dialog = nullptr;
    bool isLate = false;
    for (const uint32_t start = MilliSecs(); !ProcessResetList() && MilliSecs() - start < kMostMs;) {
        if (!isLate && DialogDelayMs() && MilliSecs() - start >= DialogDelayMs()) {
            isLate = true;
            dialog = ShowDialog(text);
        }
        WorkWhileWaiting(kTurnMs);
    }
    if (dialog) DlgUnload(dialog);
    EditorStillBusy(wasBusy);
    gIsResetting = wasResetting;
}
