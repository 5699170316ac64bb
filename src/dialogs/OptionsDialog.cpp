/*
 * Shows one row per setting and lets the user step through its values, then reports the
 * differences. Each option gets a Choice that holds the value picked so far, and the event handler
 * changes these working copies alone. The options themselves are told through their change
 * callbacks after OK, once the dialog is gone; Cancel drops the copies.
 */
#include "dialogs/OptionsDialog.h"

#include "dialogs/DialogLists.h"
#include "dialogs/Dialogs.h"
#include "heapobjs/Actions.h"
#include "heapobjs/PartIds.h"
#include "mgcore/DebugStream.h"
#include "mgcore/StringUtils.h"
#include "windows/EventQueue.h"
#include "windows/Input.h"

namespace {

enum Item : int32_t { kList = 1, kOK, kCancel };

struct Choice {
    // A reference, so the caller's options must outlive the dialog. It stands before value, whose
    // initializer reads it.
    const DialogOption& option;
    uint32_t value = option.value;

    // A value past the end shows the first name, so the list needs at least one entry.
    const std::string& ValueName() const { return option.values[value < option.values.size() ? value : 0]; }
    std::string Text() const { return option.name + " (" + ValueName() + ")"; }
    // Looks at the following values in a circle and takes the first with a name. With {"Off", "",
    // "On"} and value 0, i = 1 meets the empty name and i = 2 gives 2. The last turn comes back to
    // the start, so a sole named value stays chosen.
    void Advance() {
        const auto count = uint32_t(option.values.size());
        for (uint32_t i = 1; i <= count; i++) {
            const uint32_t next = (value + i) % count;
            if (!option.values[next].empty()) return void(value = next);
        }
    }
};
using Choices = std::vector<Choice>;

// False for clicks on the list's scroll bar.
bool IsClickOnRow(const WEvent& event) {
    // The item event is read after this test, and its record after the action has been checked.
    if (event.what != weDlgDoit) return false;
    const DialogItemEvent item = ItemEventOf(event);
    const auto* const record = static_cast<const ActionRecord*>(item.record);
    return item.item == kList && item.action == kTrackAction && record && record->event.what == weMouseDown &&
           record->partID != kVerticalBarPart;
}
int32_t HandleEvent(WEvent* event, ObjectHeap* dialog, void* data) {
    const int32_t item = ItemHasChanged(*event) ? ItemEventOf(*event).item : 0;
    int32_t row;
    if (item == kOK) {
        DlgQuit(dialog, 1);
    } else if (item == kCancel || event->what == weDlgCancel) {
        DlgQuit(dialog, 0);
    } else if (IsClickOnRow(*event) && DlgGetSelectedListItem(dialog, kList, &row, nullptr)) {
        // Rows and choices are filled by the same loop, so a row's number is also its choice's
        // index.
        Choice& choice = static_cast<Choices*>(data)->at(size_t(row));
        choice.Advance();
        DlgReplaceListItem(dialog, kList, row, AsPStr(choice.Text()), 0);
        DlgUpdateListNow(dialog, kList);
    }
    return 0;
}

}  // namespace

void ShowOptionsDialog(const std::vector<DialogOption>& options) {
    Choices choices;
    std::vector<DialogRow> rows;
    for (const DialogOption& option : options) {
        choices.push_back({option});
        rows.push_back({choices.back().Text()});
    }
    ObjectHeap* const dialog = LoadEngineDialog(9900, HandleEvent, &choices);
    if (!dialog) return void(DbgMsg(kDWarn) << "Could not load toggle options dialog");
    SetDialogRows(dialog, kList, rows);
    SetReturnButton(dialog, kOK);
    const bool isWanted = DlgBoxLoop(dialog);
    DlgUnload(dialog);
    // Callbacks run in the order of the options, and a setting that was clicked round to its first
    // value is left alone.
    for (const Choice& choice : choices) {
        if (!isWanted || choice.value == choice.option.value) continue;
        DbgMsg(kDPrintf) << "Switching \"" << choice.option.name.c_str() << "\" to " << choice.ValueName().c_str();
        choice.option.change(choice.value);
    }
}
