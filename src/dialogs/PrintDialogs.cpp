// Dialogs about printing.
#include <climits>

#include "QXManager/Above.h"
#include "QXManager/PrintSettings.h"
#include "dialogs/Alerts.h"
#include "dialogs/Dialogs.h"
#include "dialogs/PrintDialogs.h"
#include "heapobjs/OHExtension.h"
#include "mgcore/DebugStream.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/ResourceManager.h"
#include "mgcore/StringUtils.h"
#include "panel/Above.h"
#include "panel/VIPrinting.h"
#include "qxrt/Errors.h"
#include "windows/EventQueue.h"
#include "windows/Input.h"

namespace {

constexpr int32_t kPrintTexts = 302;
// Positions in the list of texts: the papers take 20 to 26, one after another.
constexpr int32_t kNoRoom = 12, kFirstPaper = 20, kPapers = 7;
constexpr uint32_t kPageSetup = 7710, kPrintSetup = 2600, kPrintJob = 2401;

// Number items exchange doubles, whatever type the caller wants. The result is 0 if the call
// writes nothing.
double Number(ObjectHeap* dialog, int32_t item) {
    double value = 0;
    DlgGetCtrlVal(dialog, item, kNumberValue, &value);
    return value;
}
void SetNumber(ObjectHeap* dialog, int32_t item, double value) {
    DlgSetCtrlVal(dialog, item, kNumberValue, &value);
}
bool IsOn(ObjectHeap* dialog, int32_t item) {
    uint8_t value = 0;
    DlgGetCtrlVal(dialog, item, kBooleanValue, &value);
    return value;
}
void SetOn(ObjectHeap* dialog, int32_t item, bool on) {
    const uint8_t value = on;
    DlgSetCtrlVal(dialog, item, kBooleanValue, &value);
}
// Returns the value that the dialog's handler gave to DlgQuit: 1 for OK and 0 for cancel in the
// dialogs below.
uint32_t RunDialog(ObjectHeap* dialog, int32_t okItem) {
    SetReturnButton(dialog, okItem);
    return DlgBoxLoop(dialog);
}
// Gives 0 when no item has changed. The item enums here start at 1, so 0 matches none of them.
int32_t ChangedItem(const WEvent& event) {
    return ItemHasChanged(event) ? ItemEventOf(event).item : 0;
}

namespace PageSetup {
// The order matters: kLeft to kCentimetres are greyed as one run, and each radio group is given by
// its first and last item.
enum Item : int32_t {
    kHeaders = 1,
    kUsualMargins,
    kOwnMargins,
    kLeft,
    kRight,
    kTop,
    kBottom,
    kInches,
    kCentimetres,
    kPaper,
    kOK,
    kCancel
};

// The margin numbers and their units can be used with own margins alone, so items 4 to 9 are
// greyed together for the usual ones.
void ChooseMargins(ObjectHeap* dialog, bool own) {
    DlgSetRadioGroup(dialog, kUsualMargins, kOwnMargins, own ? kOwnMargins : kUsualMargins);
    for (int32_t item = kLeft; item <= kCentimetres; item++) DlgGrayControl(dialog, item, own ? 0 : 2);
}
// data is the VI's print record, which the printer's own style dialog edits directly. What it
// changes is therefore not undone by Cancel here.
int32_t HandleEvent(WEvent* event, ObjectHeap* dialog, void* data) {
    const int32_t item = ChangedItem(*event);
    if (item == kUsualMargins || item == kOwnMargins) ChooseMargins(dialog, item == kOwnMargins);
    if (item == kInches || item == kCentimetres) DlgSetRadioGroup(dialog, kInches, kCentimetres, item);
    if (item == kPaper && !DSCheckHandle(static_cast<UHandle>(data))) {  // the record may have gone with its VI
        POpen(HeapGetWindow(dialog));
        PStyleDialog(static_cast<PrintRecordHandle>(data));
        PClose();
    }
    if (item == kOK) DlgQuit(dialog, 1);
    if (item == kCancel || event->what == weDlgCancel) DlgQuit(dialog, 0);
    return 0;
}
}  // namespace PageSetup

}  // namespace

// Without a VI there is nothing to ask, which counts as success. Cancelling also returns kErrNone,
// so the result doesn't tell whether settings have changed.
MgErr VIPageSetup(VirtualInstrument* vi, WindHandle window) {
    if (!vi) return kErrNone;
    POpen(window);
    if (const MgErr err = PError()) {
        DbgMsg(kDPrintf) << "POpen failed!";
        PClose();
        ErrDialog(kErrNoPrinter);
        return err;
    }
    // Makes a print record if there is none.
    if (MgErr err = SetPrintWord(*vi, &PrintRecord::options, 0, 0)) return err;
    // Watches the VI while the dialog runs; it is tested before anything is written back.
    const AskedVI asked(*vi);
    const PrintRecordHandle record = GetPrintRecord(*vi);
    ObjectHeap* const dialog = LoadEngineDialog(kPageSetup, PageSetup::HandleEvent, record);
    if (!dialog) return kErrNoMemory;
    PrintMarginSettings settings;
    GetPrintMarginSettings(vi, &settings, true);
    {
        using namespace PageSetup;
        // The record is read before the event loop starts, as it may be gone afterwards.
        SetOn(dialog, kHeaders, (*record)->options & kPageHeaders);
        SetNumber(dialog, kLeft, settings.margins.left);
        SetNumber(dialog, kRight, settings.margins.right);
        SetNumber(dialog, kTop, settings.margins.top);
        SetNumber(dialog, kBottom, settings.margins.bottom);
        DlgSetRadioGroup(dialog, kInches, kCentimetres, settings.isInches ? kInches : kCentimetres);
        // Comes after the numbers are filled in and sets both the radio buttons and the greying,
        // which the handler later keeps in step.
        ChooseMargins(dialog, settings.isCustom);
        if (RunDialog(dialog, kOK) && asked) {
            // The controls hold doubles, the settings floats.
            const auto margin = [dialog](int32_t item) { return static_cast<float>(Number(dialog, item)); };
            settings.isCustom = IsOn(dialog, kOwnMargins);
            settings.isInches = IsOn(dialog, kInches);
            settings.isCentimetres = !settings.isInches;
            // The structure's order is top, left, bottom, right, which differs from the order of
            // the items.
            settings.margins = {margin(kTop), margin(kLeft), margin(kBottom), margin(kRight)};
            // All bits are set or none, and the mask kPageHeaders picks the one that counts, so
            // the other options keep their state.
            const uint32_t headers = IsOn(dialog, kHeaders) ? ~uint32_t{0} : 0;
            SetPrintMarginSettings(vi, &settings);
            SetPrintWord(*vi, &PrintRecord::options, kPageHeaders, headers);
        }
    }
    DlgUnload(dialog);
    PClose();
    return kErrNone;
}

// Both parameters give the first state and take the answer, but they stay as they are on cancel.
// Returns 1 for OK, and 0 for cancel or when the dialog can't be loaded.
int32_t RunPrintStyleDialog(uint32_t* landscape, uint32_t* pageSize) {
    enum Item : int32_t { kOK = 1, kCancel, kPaper, kPortrait, kLandscape, kCommand };
    const auto handle = [](WEvent* event, ObjectHeap* dialog, void*) {
        const int32_t item = ChangedItem(*event);
        if (item == kPortrait || item == kLandscape) DlgSetRadioGroup(dialog, kPortrait, kLandscape, item);
        if (item == kOK) DlgQuit(dialog, 1);
        if (item == kCancel || event->what == weDlgCancel) DlgQuit(dialog, 0);
        return 0;
    };
    ObjectHeap* const dialog = LoadEngineDialog(kPrintSetup, handle, nullptr);
    if (!dialog) {
        DbgMsg(kDWarn) << "Failed to load print settings dialog.";
        return 0;
    }
    // INT_MAX appends, so the ring's values 0 to 6 stand for texts 20 to 26, and *pageSize is such
    // a value.
    for (int32_t i = 0; i < kPapers; i++)
        DlgInsertRingItem(dialog, kPaper, AsPStr(GetAppIndString(kPrintTexts, kFirstPaper + i)), nullptr, INT_MAX,
                          false);
    DlgSetRadioGroup(dialog, kPortrait, kLandscape, *landscape ? kLandscape : kPortrait);
    SetNumber(dialog, kPaper, *pageSize);
    auto& command = PrintConfig().command;
    DlgSetCtrlValText(dialog, kCommand, command.Value());
    const bool accepted = RunDialog(dialog, kOK) != 0;
    if (accepted) {
        *landscape = IsOn(dialog, kLandscape);
        *pageSize = static_cast<uint32_t>(Number(dialog, kPaper));
        // The command belongs to the configuration and not to the caller, so it is stored here,
        // and before the unload takes its text away.
        const std::string text = DlgGetCtrlValText(dialog, kCommand);
        command.SetValue(&text);
        command.Save(kCfgSaveUnlessDefault, nullptr);
    }
    DlgUnload(dialog);
    return accepted;
}

// Returns 1 for OK even if the record has gone meanwhile; then nothing is written. Cancel and a
// dialog that can't be loaded give 0.
int32_t RunPrintJobDialog(PrintRecordHandle record) {
    enum Item : int32_t { kAll = 1, kRange, kFrom, kTo, kOK, kCancel };
    const auto handle = [](WEvent* event, ObjectHeap* dialog, void*) {
        const int32_t item = ChangedItem(*event);
        if (item == kAll) DlgSetRadioGroup(dialog, kAll, kRange, kAll);
        // Touching either page number switches to the range, so the user needn't click the radio
        // button first.
        if (item == kRange || item == kFrom || item == kTo) DlgSetRadioGroup(dialog, kAll, kRange, kRange);
        if (item == kOK) DlgQuit(dialog, 1);
        if (item == kCancel || event->what == weDlgCancel) DlgQuit(dialog, 0);
        return 0;
    };
    ObjectHeap* const dialog = LoadEngineDialog(kPrintJob, handle, nullptr);
    if (!dialog) {
        DbgMsg(kDWarn) << "Couldn't load print job dialog";
        return 0;
    }
    DlgSetRadioGroup(dialog, kAll, kRange, kAll);
    const auto result = static_cast<int32_t>(RunDialog(dialog, kOK));
    if (result && !DSCheckHandle(reinterpret_cast<UHandle>(record))) {  // the record may have gone with its VI
        // The two pages may come in either order: 5 and 3 are stored as 3 to 5. With 5 and 0 the
        // range runs from 5 to INT_MAX. The last page must be replaced before the sorting, or 0
        // would become the first page.
        const auto from = static_cast<int32_t>(Number(dialog, kFrom));
        auto to = static_cast<int32_t>(Number(dialog, kTo));
        if (from && !to) to = INT_MAX;  // without a last page, all that follow
        (*record)->firstPage = std::min(from, to);
        (*record)->lastPage = std::max(from, to);
        (*record)->allPages = IsOn(dialog, kAll);
    }
    DlgUnload(dialog);
    return result;
}

void BadMarginAlert() {
    OneButtonAlertStd(GetAppIndString(kPrintTexts, kNoRoom), "", "");
}
