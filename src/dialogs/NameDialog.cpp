/*
 * Runs a small modal dialog with one text item and hands back what the user typed, with true for
 * accept and false for giving up.
 */
#include "dialogs/NameDialog.h"

#include <climits>

#include "dialogs/Dialogs.h"
#include "windows/EventQueue.h"
#include "windows/Input.h"

bool AskForName(uint32_t dialog, int32_t cancelItem, std::string* name) {
    constexpr int32_t kName = 1, kAccept = 2;
    const DialogProc handle = [](WEvent* event, ObjectHeap* asked, void* cancel) {
        // Events that change no item count as 0, so cancelItem must not be 0.
        const int32_t item = ItemHasChanged(*event) ? ItemEventOf(*event).item : 0;
        if (event->what == weDlgCancel || item == *static_cast<const int32_t*>(cancel)) DlgQuit(asked, false);
        if (item == kAccept) DlgQuit(asked, true);
        return 0;
    };
    ObjectHeap* const asked = LoadEngineDialog(dialog, handle, &cancelItem);
    if (!asked) return false;
    DlgSetCtrlValText(asked, kName, *name);
    SetReturnButton(asked, kAccept);
    DlgSetKbdFocus(asked, kName, 0, INT_MAX);
    // The text is read before the unload and after either answer, so *name is set even on false.
    const bool isWanted = DlgBoxLoop(asked);
    *name = DlgGetCtrlValText(asked, kName);
    DlgUnload(asked);
    return isWanted;
}
