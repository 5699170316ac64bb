/*
 * Shows a control's description and tip in a dialog and writes back the texts that the user has
 * changed. kFields ties each help text to its items in the dialog, and both loops walk it, so
 * filling and reading back stay in step. HandleEvent only ends the loop; the texts are read
 * afterwards, while the dialog is still loaded.
 */
#include "controls/DescriptionDialog.h"

#include <climits>

#include "dialogs/Dialogs.h"
#include "execsupp/ErrorClusters.h"
#include "execsupp/TextResults.h"
#include "heapobjs/DDO.h"
#include "heapobjs/ObjWatcher.h"
#include "heapobjs/ObjectQueries.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/ResourceManager.h"
#include "mgcore/StringUtils.h"
#include "panel/ControlProperties.h"
#include "windows/EventQueue.h"
#include "windows/Input.h"

namespace {

enum Item : int32_t { kOK = 1, kCancel };
struct Field {
    ObjText which;
    int32_t item, caption, text;  // text: the caption with the control's name; the next text is the one without a name
};
constexpr Field kFields[] = {{kDescriptionText, 3, 4, 1}, {kTipStripText, 5, 6, 2}};

int32_t HandleEvent(WEvent* event, ObjectHeap* dialog, void*) {
    const int32_t item = ItemHasChanged(*event) ? ItemEventOf(*event).item : 0;
    if (item == kOK) DlgQuit(dialog, true);
    if (item == kCancel || event->what == weDlgCancel) DlgQuit(dialog, false);
    return 0;
}
std::string HelpTextOf(const DDO* control, ObjText which) {
    const LStr* const text = GetObjDescriptionString(control, which);
    return text ? std::string(TextOf(text->str, text->cnt)) : std::string();
}

}  // namespace

void EditDescriptionAndTip(DDO* control) {
    constexpr int32_t kCaptions = 11230, kWithoutName = 2;
    ObjectHeap* const dialog = LoadEngineDialog(1300, HandleEvent, nullptr);
    if (!dialog) return;
    const bool isEdited = HeapTakesAllInput(control->heap);
    const std::string name = DDOName(GetMainDDO(control));
    for (const Field& field : kFields) {
        // The captions without a name lie two texts further on: 1 becomes 3 and 2 becomes 4.
        const std::string caption = GetAppIndString(kCaptions, field.text + (name.empty() ? kWithoutName : 0));
        DlgSetCtrlValText(dialog, field.caption, FillText(caption, {name}));
        DlgSetCtrlValText(dialog, field.item, HelpTextOf(control, field.which));
        DlgSetTextVScrollbar(dialog, field.item);
        if (!isEdited) DialogItem(dialog, field.item)->objFlags |= kObjIndicator;
    }
    if (isEdited) {
        DlgSetKbdFocus(dialog, kFields[0].item, 0, INT_MAX);
    } else {
        SetReturnButton(dialog, kOK);
        DlgHideControl(dialog, kCancel);
    }
    // Events are handled while the dialog is open and may delete the control, so the watcher has
    // to exist before the loop starts.
    const ObjWatcher lives(control);
    const bool isWanted = DlgBoxLoop(dialog) && isEdited;
    for (const Field& field : kFields) {
        const std::string text = DlgGetCtrlValText(dialog, field.item);
        // The order of the tests matters, as the control may be read only once lives holds. A
        // missing text and an empty field compare equal, because HelpTextOf gives an empty string
        // for no text.
        if (!isWanted || !lives || text == HelpTextOf(control, field.which)) continue;
        const AutoDSHandle<LStrHandle> changed(StdStringToLStrHandle(text));
        if (changed) WriteHelpText(control, *changed.Get(), field.which);
    }
    DlgUnload(dialog);
}
