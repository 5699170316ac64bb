// The dialog that asks for a panel of another machine, and stays until the panel is open.
#include <algorithm>

#include "context/UserProcTimer.h"
#include "dialogs/Dialogs.h"
#include "execsupp/qxerrors.h"
#include "heapobjs/OHExtension.h"
#include "mgcore/ResourceManager.h"
#include "mgcore/StringUtils.h"
#include "protocols/PanelsByName.h"
#include "server/References.h"
#include "windows/EventQueue.h"
#include "windows/Input.h"

namespace {

// Numbers of the dialog's items. ShowWhetherItWaits walks from kServer to kTakesControl, so these
// four must stay next to each other.
enum Item : int32_t { kServer = 1, kPort, kVI, kTakesControl, kConnect, kClose, kStatus, kHelp, kProgress };
constexpr int32_t kPanelTexts = 27002, kBeingOpened = 2, kCancelled = 21;

// What the user entered last; the dialog shows it again.
struct ConnectionRecord {
    std::string server, vi;
    int32_t port = 8000;
    bool takesControl = false;
    ObjectHeap* dialog = nullptr;
    // Also tells which attempt counts: DialogsRequest::Finish and ShowProgress do nothing for a
    // request that isn't the one held here.
    Held<AsyncRef> pending;  // the request under way, if any

    // The cast loses nothing: port starts as 8000, and Connect clamps what the user enters to 0 to
    // 65535.
    uint16_t Port() const { return static_cast<uint16_t>(port); }
} gRecord;

// Adds the text below what is already there, after a blank line. Connect empties the item first,
// so texts of one attempt stay together.
void ShowStatus(const std::string& text) {
    const std::string before = DlgGetCtrlValText(gRecord.dialog, kStatus);
    DlgSetCtrlValText(gRecord.dialog, kStatus, before.empty() ? text : before + "\n\n" + text);
}
void ShowWhetherItWaits(bool waits) {
    constexpr int32_t kTexts = 27000, kConnectText = 27, kCancelText = 28;
    for (int32_t item = kServer; item <= kTakesControl; item++) DlgGrayControl(gRecord.dialog, item, waits ? 2 : 0);
    DlgSetBoolTextStd(gRecord.dialog, kConnect, GetAppIndString(kTexts, waits ? kCancelText : kConnectText));
}

// Shows that connecting goes on, since it may take minutes.
void ShowProgress(uint64_t dots, uint64_t request, uint64_t, uint64_t) {
    // The dots go from 1 to 7, then (7 + 1) % 8 gives 0, an empty text, and they begin again.
    constexpr uint64_t kMostDots = 8;
    // The timer can't be called back, so one that outlives its request or the dialog ends here and
    // posts no successor.
    if (!gRecord.dialog || reinterpret_cast<uint64_t>(gRecord.pending.get()) != request) return;
    DlgSetCtrlValText(gRecord.dialog, kProgress, std::string(dots, '.'));
    PostUserProcAfterDelay(1000, ShowProgress, (dots + 1) % kMostDots, request);
}

void HasEnded(MgErr err) {
    // This may let go of the last hold on the request that is just calling, so Finish must not use
    // its own members after HasEnded.
    gRecord.pending = {};
    if (!gRecord.dialog) return;
    DlgSetCtrlValText(gRecord.dialog, kProgress, "");
    if (!err) {
        DlgQuit(gRecord.dialog, 1);
        return;
    }
    uint8_t text[256];
    GetErrorTextOrUnspecified(err, text);
    ShowStatus(PStrToStdString(text));
    ShowWhetherItWaits(false);
}
class DialogsRequest final : public AsyncRef {
public:
    DialogsRequest() : AsyncRef(nullptr) {}
    const char* GetClassName() const override { return "DialogsRequest"; }
    void Finish(MgErr err, const std::string&) override {
        // A request that was cancelled is no longer pending; its late result must neither quit the
        // dialog nor change its status.
        if (gRecord.pending.get() == this) HasEnded(err);
    }
};

void Cancel() {
    // Empties pending before the panel is closed, so that a result which arrives because of the
    // closing is ignored. Without a pending request there is nothing to close.
    if (!std::exchange(gRecord.pending, {})) return;
    DlgSetCtrlValText(gRecord.dialog, kProgress, "");
    FPCloseRemotePanel(gRecord.vi, gRecord.server, gRecord.Port());
}
void Connect() {
    double port = 0;
    uint8_t takesControl = 0;
    DlgGetCtrlVal(gRecord.dialog, kPort, kNumberValue, &port);
    DlgGetCtrlVal(gRecord.dialog, kTakesControl, kBooleanValue, &takesControl);
    gRecord.server = DlgGetCtrlValText(gRecord.dialog, kServer);
    gRecord.vi = DlgGetCtrlValText(gRecord.dialog, kVI);
    TrimBlanks(&gRecord.server);  // copied text often ends with one, which nobody sees
    TrimBlanks(&gRecord.vi, kTrimTrailing);
    // 70000 becomes 65535 and -5 becomes 0; a fraction is cut off.
    gRecord.port = static_cast<int32_t>(std::clamp(port, 0.0, 65535.0));
    gRecord.takesControl = takesControl;
    ShowWhetherItWaits(true);
    DlgSetCtrlValText(gRecord.dialog, kStatus, "");  // the result of the last attempt would leave no room
    // Must be set before the call below, which gets the pointer: Finish heeds no request but the
    // pending one.
    gRecord.pending = Held<AsyncRef>::Adopt(new DialogsRequest);
    const MgErr err =
        FPOpenRemotePanel(gRecord.vi, gRecord.server, gRecord.Port(), takesControl, gRecord.pending.get());
    // kErrInProgress means that the result comes later, through Finish. Any other value is the
    // result itself, and kErrNone then quits the dialog at once.
    if (err != kErrInProgress) return HasEnded(err);
    ShowStatus(GetAppIndString(kPanelTexts, kBeingOpened));
    ShowProgress(1, reinterpret_cast<uint64_t>(gRecord.pending.get()), 0, 0);
}

void EnableConnecting(uint64_t, uint64_t, uint64_t, uint64_t) {
    // Runs from the event queue, so the dialog may have gone since it was posted.
    if (!gRecord.dialog) return;
    const bool isComplete =
        !DlgGetCtrlValText(gRecord.dialog, kServer).empty() && !DlgGetCtrlValText(gRecord.dialog, kVI).empty();
    DlgGrayControl(gRecord.dialog, kConnect, isComplete ? 0 : 2);
}
int32_t HandleEvent(WEvent* event, ObjectHeap* dialog, void*) {
    const int32_t item = ItemHasChanged(*event) ? ItemEventOf(*event).item : 0;
    // Posted, since the text doesn't have the typed character yet.
    PostUserProcEvent(EnableConnecting, 0, 0, 0, 0, true);
    // One button serves for both: while a request is pending it cancels, otherwise it connects.
    if (item == kConnect && gRecord.pending) {
        Cancel();
        ShowStatus(GetAppIndString(kPanelTexts, kCancelled));
        ShowWhetherItWaits(false);
    } else if (item == kConnect) {
        Connect();
    }
    if (item == kClose || event->what == weDlgCancel) {
        Cancel();
        DlgQuit(dialog, 0);
    }
    return 0;
}

}  // namespace

void FPShowConnectionDialog() {
    // There is one gRecord, thus one dialog at a time; a second call leaves the open one alone.
    if (gRecord.dialog) return;
    constexpr uint32_t kDialog = 7900;
    ObjectHeap* const dialog = gRecord.dialog = LoadEngineDialog(kDialog, HandleEvent, nullptr);
    if (!dialog) return;
    const double port = gRecord.port;
    const uint8_t takesControl = gRecord.takesControl;
    DlgSetCtrlValText(dialog, kServer, gRecord.server);
    DlgSetCtrlValText(dialog, kVI, gRecord.vi);
    DlgSetCtrlVal(dialog, kPort, kNumberValue, &port);
    DlgSetCtrlVal(dialog, kTakesControl, kBooleanValue, &takesControl);
    EnableConnecting(0, 0, 0, 0);
    DlgSetKbdFocus(dialog, kServer, 0, INT32_MAX);
    SetReturnButton(dialog, kConnect);
    DlgBoxLoop(dialog);
    // Comes before the unloading, so that timers and posted procedures that run later find null
    // and not a dialog that has been freed.
    gRecord.dialog = nullptr;
    DlgUnload(dialog);
}
