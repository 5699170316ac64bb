/*
 * Serves the value items of a control's shortcut menu in two passes through one entry point: the
 * first adds the items, the second carries out the one chosen. DataMenuPopUp settles which control
 * is meant before the passes part, so both work on the same one. No state is kept here between
 * them, so the error in a cluster and the conditions for a reset are looked up again when the item
 * is carried out. Cut, copy and paste go to the clipboard functions, whose reply bits are handed
 * on to the caller.
 */
#include "controls/DataMenu.h"

#include "controls/Array.h"
#include "controls/DataClipboard.h"
#include "controls/DescriptionDialog.h"
#include "controls/PictureControl.h"
#include "execsupp/ErrorClusters.h"
#include "execsupp/qxerrors.h"
#include "heapobjs/Above.h"
#include "heapobjs/DDO.h"
#include "heapobjs/DoitPaths.h"
#include "heapobjs/Label.h"
#include "heapobjs/OHExtension.h"
#include "heapobjs/ObjectQueries.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/ResourceManager.h"
#include "mgcore/StringUtils.h"
#include "panelmenus/ShortcutMenus.h"
#include "qxrt/Alerts.h"
#include "tables/TableControl.h"
#include "tdcore/QXDataPtr.h"
#include "tdcore/TDContainer.h"

enum : int32_t { kExplainError = 312, kExplainWarning = 313 };

// The handle belongs to message, which must outlive the alert, as the alert gets only the address
// of a plain copy of it. Without a handle no alert appears.
static void ShowText(DDO* control, const std::string& text) {
    uint8_t name[256] = {};
    ObjGetLabelText(GetMainDDO(control), name);
    const AutoDSHandle<LStrHandle> message(StdStringToLStrHandle(text));
    const LStrHandle shown = message.Get();
    constexpr uint32_t kIsLStr = 48;
    constexpr int32_t kAnywhere = 32767;
    if (shown) OneButtonAlert(kIsLStr, &shown, nullptr, kAnywhere, kAnywhere, name);
}
// What an error says: its code, where it came from, and what is known of it.

struct ShownError {
    bool isError = false;
    int32_t code = 0;
    std::string source;
};
// Answers false and leaves the output untouched when the control has no type, owner or data, or is
// no error cluster.
static bool ErrorIn(DDO* control, ShownError* out) {
    const TDImpPtr type = ObjGetTDR(control);
    auto* const value =
        type && control->owner ? static_cast<uint8_t*>(control->owner->DataPtr(control, kDataIfThere)) : nullptr;
    if (!value || !type.IsErrorCluster()) return false;
    // The status is the first element and lies at the start of the cluster, so it needs no offset;
    // those of the code and the source come from the type.
    out->isError = *value;
    out->code = QXDataPtr{GetEltTDR(type, 1), value + type.EltOffset(1)}.GetInt32();
    QXDataPtr{GetEltTDR(type, 2), value + type.EltOffset(2)}.GetString(&out->source);
    return true;
}
// Reads the error afresh rather than taking it from the pass that built the menu; if the value is
// no error cluster, nothing is shown.
static void ExplainError(DDO* control) {
    constexpr int32_t kErrorTexts = 12060, kErrorAt = 1, kWarningAt = 2;
    ShownError error;
    if (!ErrorIn(control, &error)) return;
    const std::string sentence = GetAppIndString(kErrorTexts, error.isError ? kErrorAt : kWarningAt);
    ShowText(control, ErrorInWords(sentence, error.code, error.source) + "\n\n" + MeaningOfError(error.code));
}

// Adds the items that change or copy the value. That of an indicator can only be copied.
static void OfferValueItems(DDO* control, ActionRecord& record) {
    const bool isControl = PartIsOperable(control);
    if (isControl) {
        // The order of a set depends on the value.
        AddShortcutItem(record, kReinitializeItem, !FindOwningCollection(control));
        AddShortcutSeparator(record);
        if (!IsArrayLegend(control))
            AddShortcutItem(record, kCutDataItem, CanCutDataOf(control) && CanCopyDataOf(control));
    }
    AddShortcutItem(record, kCopyDataItem, CanCopyDataOf(control));
    if (isControl) AddShortcutItem(record, kPasteDataItem, CanPasteDataInto(control));
}
static void OfferItems(DDO* control, ActionRecord& record) {
    if (!FindOwningRadioCluster(control)) OfferValueItems(control, record);  // radio buttons have one value together
    if (ShownError error; ErrorIn(control, &error)) {
        AddShortcutSeparator(record);
        // A false status with code 0 is neither error nor warning, so the condition is false. Code
        // 7 with a false status makes it true, as a warning.
        AddShortcutItem(record, error.isError ? kExplainError : kExplainWarning, error.isError || error.code);
    }
    if (IsArrayLegend(control)) return;
    AddShortcutSeparator(record);
    AddShortcutItem(record, kDescriptionItem);
}
static uint32_t Reinitialize(DDO* control) {
    if (ObjIsKindOf(control, kPictureClass)) static_cast<StdPicture*>(control)->ResetView();
    const TDImpPtr type = ObjGetTDR(control);
    const void* const value = control->owner ? control->owner->DataPtr(control, kDataDefault) : nullptr;
    // The owner's default comes first. Without one, an empty value of the type is used, which must
    // live until TakeValue returns. Without a type none can be built, so the nulls are passed on.
    if (value || !type) return control->TakeValue(type, value);
    const QXLocalValue empty(type);
    return control->TakeValue(type, empty.data);
}
static uint32_t DoItem(DDO* control, int32_t item) {
    switch (item) {
        case kReinitializeItem:
            // The same conditions as when the item was added, tested again before the value is
            // replaced.
            return PartIsOperable(control) && !FindOwningCollection(control) ? Reinitialize(control) : 0;
        case kCutDataItem:
            return CutDataOf(control);
        case kCopyDataItem:
            return CopyDataOf(control);
        case kPasteDataItem:
            // Pasting goes by what is selected, so the cell that the menu belongs to has to be
            // selected first.
            if (ObjIsKindOf(control, kTableControlClass)) static_cast<TableControl*>(control)->SelectMenuCell();
            return PasteDataInto(control);
        case kExplainError:
        case kExplainWarning:
            ExplainError(control);
            return 0;
        case kDescriptionItem:
            EditDescriptionAndTip(control);
            return 0;
        default:
            return 0;
    }
}
uint32_t DataMenuPopUp(DDO* control, ActionRecord& record) {
    // A control that is made of VIs offers these items itself, also for the subpanels in it.
    for (const BasicObject* host = HeapGetHost(control->heap); host; host = HeapGetHost(host->heap))
        if (ObjClassId(host) == kDIderedaClass) return 0;
    // A menu on the fields of a waveform is for the whole waveform, and one on an instrument's name for its refnum.
    if ((control->partID == kWrappedValuePart && ObjIsKindOf(control->owner, kMeasurementClass)) ||
        (control->partID == kRefnumNamePart && ObjIsKindOf(control->owner, kRefNumClass)))
        control = static_cast<DDO*>(control->owner);
    // Counted up in both passes, before they part, so that the items are added and looked up under
    // the same section.
    record.popUp.section++;
    if (BuildsShortcutMenu(record)) return OfferItems(control, record), 0;
    const int32_t item = ChosenShortcutItem(record);
    return item ? DoItem(control, item) : 0;
}
