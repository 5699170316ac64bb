// Choosing from list boxes and trees, by mouse and by keys.
//
//     a click      selects the item alone; with Control it comes or goes, with Shift all from the last one on
//     moving       the selection follows where one item always is selected
//     arrows ...   move the focus, and the selection with it; with Control the focus alone
//     letters      the next item that begins with what was typed within a second
#include <algorithm>

#include "actions/DragManager.h"
#include "context/UserProcTimer.h"
#include "editor/DocMods.h"
#include "events/PanelEvents.h"
#include "heapobjs/Actions.h"
#include "heapobjs/OHExtension.h"
#include "heapobjs/ObjWatcher.h"
#include "panel/DoitPaths.h"
#include "panel/KeyFocus.h"
#include "panel/PanelQueries.h"
#include "qxrt/Time.h"
#include "tables/Grid.h"
#include "tables/Listbox.h"
#include "windows/EventQueue.h"
#include "windows/Input.h"

static constexpr uint32_t kDDOKind = FourCC("DDO ");
static constexpr uint32_t kDoubleClickMs = 500;

bool BaseListbox::CanEditCell(CellIndex cell) const {
    return cell.row < 0 && cell.col >= 0 && HeapTakesAllInput(heap);
}
bool BaseListbox::NextCell(uint16_t, CellIndex*) const {
    return false;  // Return ends the text
}

// What is being typed, until a second has passed.
static struct {
    std::string text;
    uint32_t lastMs;
} gTyped;

// The press that is being followed. A click on what was selected already changes nothing until the button is up, since
// it may begin to drag the items.
static struct {
    bool follows, editsLater, drags, selectsLater;
    CellIndex cell;
} gPress;

namespace {
struct LaterEdit {  // of a cell whose item was clicked once more
    explicit LaterEdit(BaseListbox* object) : listbox(object), watcher(object) {}
    BaseListbox* const listbox;
    const ObjWatcher watcher;
    CellIndex cell;
};
LaterEdit* gLaterEdit;  // any key and any click forgets it
}  // namespace

static void ForgetLaterEdit() {
    delete std::exchange(gLaterEdit, nullptr);
}
static void EditNow(uint64_t which, uint64_t, uint64_t, uint64_t) {
    if (reinterpret_cast<uint64_t>(gLaterEdit) != which || !which) return;
    BaseListbox* const listbox = gLaterEdit->watcher ? gLaterEdit->listbox : nullptr;
    const CellIndex cell = gLaterEdit->cell;
    ForgetLaterEdit();
    if (listbox && HeapGetWindow(listbox->heap) && ObjIsShown(listbox) && PartIsOperable(listbox))
        listbox->EditCell(cell);
}

uint32_t BaseListbox::Press(int32_t row, uint32_t modifiers) {
    const bool adds = modifiers & kControlModifier, extends = modifiers & kShiftModifier;
    if (row < 0 || row >= ItemCount()) return adds || extends || !MayBeEmpty() ? 0 : Select({});
    focusRow = row;
    listboxFlags |= kShowsFocus;
    if (!SelectsSeveral()) return adds && MayBeEmpty() ? Toggle(row) : Select({row});
    if (extends) return SelectRange(std::max(lastSelRow, 0), row, adds);
    lastSelRow = row;
    return adds ? Toggle(row) : Select({row});
}

void BaseListbox::RaiseDoubleClick(int32_t row, const ActionRecord& record) {
    if (FPHeapHasEventHandling(heap))
        RaiseEvent<ListBoxDblClkD>(EventsOfControl(this), kListBoxDoubleClickEvent, record.event.input.where,
                                   record.event.input.modifiers, uint32_t(row));
}

uint32_t BaseListbox::TrackCells(ActionRecord& record) {
    static bool isSizing;
    Grid* const grid = GetGrid();
    if (!grid) return kReplyFailed;
    const int32_t event = record.event.what;
    const uint32_t modifiers = record.event.input.modifiers;
    CellIndex cell;
    CellZone zone;
    grid->CellAt(record.where, &cell, &zone);
    cell = FromGrid(cell);
    if (event == weMouseDown) {
        ForgetLaterEdit();
        gTyped = {};
        isSizing = (zone == kOnBottomLine || zone == kOnRightLine || zone == kOnCorner) &&
                   (cell.row < 0 || cell.col < 0) && tableFlags & kColumnsAreSized;
        gPress = {};
        const ObjWatcher self(this);
        const uint32_t stored = EndCellEdit();
        if (!self || (SetKeyFocus(heap, this, 0, nullptr), !self)) return stored;
        if (isSizing) return stored | BaseTable::TrackCells(record);
        gPress.cell = Data().clickedCell = cell;
        if (cell.row < 0 || zone == kNotInCell) return stored | kReplyTrackOn;
        gPress.editsLater = listboxFlags & kEditsItems && zone == kInContent && IsSelected(cell.row) &&
                            !(modifiers & (kDoubleClick | kControlModifier | kShiftModifier));
        gPress.drags = listboxFlags & kDragsItems && !(listboxFlags & kIgnoresDragging) && IsSelectable(cell.row);
        gPress.follows = !gPress.drags && !MayBeEmpty() && !(listboxFlags & kIgnoresDragging) &&
                         !(SelectsSeveral() && modifiers & kControlModifier);
        if (modifiers & kDoubleClick && cell.row < ItemCount()) {
            Data().doubleClickedRow = cell.row;
            RaiseDoubleClick(cell.row, record);
            return stored | kReplyTrackOn;
        }
        gPress.selectsLater = gPress.drags && IsSelected(cell.row) && !(modifiers & kShiftModifier);
        return stored | (gPress.selectsLater ? 0 : Press(cell.row, modifiers)) | kReplyTrackOn;
    }
    if (isSizing) return BaseTable::TrackCells(record);
    const bool isUp = event == weMouseUp;
    if (!isUp && event != weAbortTrack) {
        if (gPress.drags && IsDragGesture(record.track.where, record.where, record.track.startMs))
            return IsSelected(gPress.cell.row) ? uint32_t{kReplyStartDrag} : 0;
        if (!(cell == gPress.cell)) gPress.editsLater = false;
        if (!gPress.follows || cell.row < 0 || cell.row >= ItemCount()) return kReplyTrackOn;
        focusRow = cell.row;
        return Select({cell.row}) | kReplyTrackOn;
    }
    const uint32_t selected = isUp && gPress.selectsLater ? Press(gPress.cell.row, modifiers) : 0;
    Data().clickedHeader = isUp && cell.row < 0 && cell == gPress.cell ? cell.col : kEveryIndex;
    if (isUp && gPress.editsLater) {
        gLaterEdit = new LaterEdit(this);
        gLaterEdit->cell = cell;
        if (PostUserProcAfterDelay(kDoubleClickMs, EditNow, reinterpret_cast<uint64_t>(gLaterEdit))) ForgetLaterEdit();
    }
    return selected;
}

// Keys.

void BaseListbox::MoveFocus(int32_t row) {
    focusRow = row;
    listboxFlags |= kShowsFocus;
    ScrollToCell({row, 0}, true);
    oUpdate(this, 0);
}

static bool BeginsWith(const std::string& text, const std::string& typed, bool caseCounts) {
    const auto same = [caseCounts](char a, char b) {
        return caseCounts ? a == b : std::tolower(uint8_t(a)) == std::tolower(uint8_t(b));
    };
    return text.size() >= typed.size() && std::equal(typed.begin(), typed.end(), text.begin(), same);
}
// The same letter again goes on to the next item that begins with it.
uint32_t BaseListbox::TypeAhead(uint32_t character) {
    constexpr uint32_t kKeptMs = 1000;
    constexpr size_t kLongest = 255;
    if (MilliSecs() - gTyped.lastMs > kKeptMs) gTyped.text.clear();
    if (character > 255 || gTyped.text.size() >= kLongest || (character == ' ' && gTyped.text.empty())) return 0;
    gTyped.text += char(character);
    gTyped.lastMs = MilliSecs();
    const bool isRepeated = gTyped.text.find_first_not_of(gTyped.text[0]) == std::string::npos;
    const std::string wanted = isRepeated ? gTyped.text.substr(0, 1) : gTyped.text;
    const bool caseCounts = !(listboxFlags & kAnyCase);
    const int32_t count = ItemCount(), start = std::clamp(FocusRow(), -1, std::max(count - 1, -1));
    const auto matches = [&](int32_t row) {
        const std::string* const text = ItemText(row);
        return text && IsSelectable(row) && BeginsWith(*text, wanted, caseCounts);
    };
    if (!isRepeated && start >= 0 && matches(start)) return 0;
    for (int32_t i = 1; i <= count; i++) {
        const int32_t row = int32_t((int64_t{start} + i) % count);
        if (!matches(row)) continue;
        MoveFocus(row);
        lastSelRow = row;
        return Select({row});
    }
    return 0;
}

uint32_t BaseListbox::TakeKey(const ActionRecord& record) {
    const InputEvent& key = record.event.input;
    const int32_t count = ItemCount(), inView = std::max(CountInView(true) - 1, 1), top = indexPosRow;
    const bool adds = key.modifiers & kControlModifier, extends = key.modifiers & kShiftModifier;
    int32_t row = FocusRow();
    const bool hasRow = row >= 0 && row < count;
    if (!hasRow) row = 0;
    switch (key.virtualKey) {
        case vkEnter:
        case vkFinish:
            listboxFlags &= ~uint32_t{kShowsFocus};
            gTyped = {};
            return 0;
        case vkUp:
            row -= hasRow;
            break;
        case vkDown:
            row += hasRow;
            break;
        case vkHome:
            row = 0;
            break;
        case vkEnd:
            row = count - 1;
            break;
        case vkPageUp:
            row = row == top ? row - inView : top;
            break;
        case vkPageDown:
            row = row >= top + inView - 1 ? row + inView : top + inView;
            break;
        case vkReturn:
            Data().doubleClickedRow = hasRow ? row : kEveryIndex;
            gTyped = {};
            return 0;
        case vkAscii:
            if (adds && SelectsSeveral() && (key.character | 0x20) == 'a') return SelectRange(0, count - 1, false);
            if (key.character == '\r' || key.character == '\n') {
                Data().doubleClickedRow = hasRow ? row : kEveryIndex;
                return 0;
            }
            if (key.character == ' ' && (gTyped.text.empty() || MilliSecs() - gTyped.lastMs > 1000)) {
                if (!hasRow || (!SelectsSeveral() && !MayBeEmpty())) return 0;
                lastSelRow = row;
                return adds ? Toggle(row) : SelectsSeveral() ? SelectRange(row, row, true) : Select({row});
            }
            return key.modifiers & kMenuModifier ? 0 : TypeAhead(key.character);
        default:
            return 0;
    }
    if (!count) return 0;
    row = std::clamp(row, 0, count - 1);
    MoveFocus(row);
    if (!SelectsSeveral()) return Select({row});
    if (extends) return SelectRange(std::max(lastSelRow, 0), row, false);
    if (adds) return 0;
    lastSelRow = row;
    return Select({row});
}

uint32_t BaseListbox::Doit(DoitStep at, uint32_t action, ActionRecord& record) {
    const bool isForItself = at && at->part == kObjectItself && at->kind == kDDOKind;
    const bool isKey = record.event.what == weKey || record.event.what == weKeyRepeat;
    const bool isForList = isForItself && action == kEventAction && isKey && !IsCellEdited();
    const ObjWatcher self(this);
    const uint32_t reply = BaseTable::Doit(at, action, record);
    if (self && isForItself && !(reply & kReplyFailed) && gDragRecord) return reply | DoDragAction(action, record);
    if (!self || !isForList || reply & (kReplyFailed | kReplyNotTaken) || !PartIsOperable(this)) return reply;
    ForgetLaterEdit();
    return reply | TakeKey(record);
}
