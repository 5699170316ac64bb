// Choosing from list boxes and trees, by mouse and by keys.
//
//     a click      selects the item alone; with Control it comes or goes, with Shift all from the last one on
//     moving       the selection follows where one item always is selected
//     arrows ...   move the focus, and the selection with it; with Control the focus alone
//     letters      the next item that begins with what was typed within a second
#include <algorithm>

#include "actions/DragManager.h"
#include "context/UserProcTimer.h"
#include "heapobjs/Above.h"
#include "heapobjs/Actions.h"
#include "heapobjs/DocMods.h"
#include "heapobjs/DoitPaths.h"
#include "heapobjs/FindPart.h"
#include "heapobjs/GiveToProgram.h"
#include "heapobjs/LabelEditing.h"
#include "heapobjs/OHExtension.h"
#include "heapobjs/ObjWatcher.h"
#include "heapobjs/ObjectQueries.h"
#include "mgcore/StringUtils.h"
#include "panel/KeyFocus.h"
#include "panel/PanelEvents.h"
#include "qxrt/Rectangles.h"
#include "qxrt/Time.h"
#include "tables/Grid.h"
#include "tables/ListStyles.h"
#include "tables/Listbox.h"
#include "tables/TableUndo.h"
#include "windows/EventQueue.h"
#include "windows/Input.h"

static constexpr uint32_t kDoubleClickMs = 500;

bool BaseListbox::CanEditCell(CellIndex cell) const {
    return cell.row < 0 && cell.col >= 0 && HeapTakesAllInput(heap);
}
// Programs may have changed the items, or chosen others.
bool BaseListbox::CanGoOnInCell(CellIndex cell) const {
    return PartIsOperable(this) && cell.row < ItemCount() && IsSelected(cell.row);
}
bool BaseListbox::ItemsAreWritten() const {
    return HeapTakesAllInput(heap) && !ObjIsKindOf(owner, kGraphClass);
}
// Goes on to another cell only while the panel is edited; else Return ends the text.
bool BaseListbox::NextCell(const InputEvent& key, CellIndex* cell) const {
    if (!ItemsAreWritten() || (key.virtualKey == vkReturn && tableFlags & kReturnIsText)) return false;
    const uint16_t arrow = key.modifiers & kShiftModifier ? key.virtualKey : uint16_t{noVirtualKey};
    CellIndex next = *cell;
    if (key.virtualKey == vkReturn)
        ++(next.row < 0 ? next.col : next.row);
    else if (arrow == vkUp || arrow == vkDown)
        next.row += arrow == vkDown ? 1 : -1;
    else if (arrow == vkLeft || arrow == vkRight)
        next.col += arrow == vkRight ? 1 : -1;
    const bool isCell = next.row >= -int32_t{HasHeader(false)} && next.col >= -int32_t{HasHeader(true)} &&
                        (next.row >= 0 || next.col >= 0) && (next.col <= 0 || listboxFlags & kHasColumns);
    if (next == *cell || !isCell) return false;
    *cell = next;
    return true;
}

// The press that is being followed. A click on what was selected already changes nothing until the button is up, since
// it may begin to drag the items.
static struct {
    bool sizes;  // the user sizes a row or a column; then the other members mean nothing
    bool hasLeft, editsLater, drags, selectsLater;
    uint32_t modifiers;
    Sweep sweep;
    CellIndex cell;
    Point where;
} gPress;

namespace {
struct LaterEdit {  // a cell that will be edited, since its selected item was clicked once more
    explicit LaterEdit(BaseListbox* object) : listbox(object), watcher(object) {}
    BaseListbox* const listbox;
    const ObjWatcher watcher;
    CellIndex cell;
};
LaterEdit* gLaterEdit;  // forgotten on any key and any click
}  // namespace

static void ForgetLaterEdit() {
    delete std::exchange(gLaterEdit, nullptr);
}
static void EditNow(uint64_t which, uint64_t, uint64_t, uint64_t) {
    if (reinterpret_cast<uint64_t>(gLaterEdit) != which || !which) return;
    BaseListbox* const listbox = gLaterEdit->watcher ? gLaterEdit->listbox : nullptr;
    const CellIndex cell = gLaterEdit->cell;
    ForgetLaterEdit();
    if (listbox && HeapGetWindow(listbox->heap) && ObjIsShown(listbox) && listbox->CanGoOnInCell(cell))
        listbox->EditCellInView(cell);  // the list isn't scrolled under the mouse
}

uint32_t BaseListbox::Press(int32_t row, uint32_t modifiers, Sweep* sweep) {
    const bool adds = modifiers & kControlModifier, extends = modifiers & kShiftModifier;
    *sweep = Sweep::kNothing;
    const ListStyle style = TheListStyle();
    if (style == ListStyle::kPlain) return PressPlain(row, extends, sweep);
    if (style == ListStyle::kExtending) return PressExtending(row, extends, adds, sweep);
    if (style == ListStyle::kWithoutFocus) return PressWithoutFocus(row, extends, adds, sweep);
    if (row < 0 || row >= ItemCount()) return adds || extends || !MayBeEmpty() ? 0 : Select({});
    if (!MayBeEmpty() && !(SelectsSeveral() && adds)) *sweep = Sweep::kSelects;
    focusRow = row;
    listboxFlags |= kShowsFocus;
    oUpdate(this, 0);  // draws the focus, also when the selection stays
    if (!SelectsSeveral()) return adds && MayBeEmpty() ? Toggle(row) : Select({row});
    if (extends) return SelectRange(RangeStart(), row, adds);
    lastSelRow = row;
    return adds ? Toggle(row) : Select({row});
}

void BaseListbox::RaiseDoubleClick(int32_t row, const ActionRecord& record) {
    if (!FPHeapHasEventHandling(heap)) return;
    const EventSource source = EventsOfControl(this);
    RaiseEvent<ListBoxDblClkD>(source, kListBoxDoubleClickEvent, PointForSource(source, record.event.input.where),
                               record.event.input.modifiers, uint32_t(row));
}

uint32_t BaseListbox::TrackCells(ActionRecord& record) {
    if (!GetGrid()) return kReplyFailed;
    const int32_t event = record.event.what;
    if (event == weMouseDown) return PressCell(record);
    if (gPress.sizes) return BaseTable::TrackCells(record);
    if (event != weMouseUp && event != weAbortTrack) return MoveFromCell(record);
    return LetCellGo(record.where, event == weMouseUp);
}
CellIndex BaseListbox::CellUnder(Point where, CellZone* zone) const {
    CellIndex cell;
    GetGrid()->CellAt(where, &cell, zone);
    return FromGrid(cell);
}

uint32_t BaseListbox::TakeFocusByPress() {
    ForgetLaterEdit();
    gTyped.End();
    const ObjWatcher self(this);
    const uint32_t stored = EndCellEdit();
    if (self) SetKeyFocus(heap, this, 0, nullptr);
    return stored;
}

uint32_t BaseListbox::PressCell(ActionRecord& record) {
    const uint32_t modifiers = record.event.input.modifiers;
    CellZone zone;
    const CellIndex cell = CellUnder(record.where, &zone);
    gPress = {};
    gPress.where = record.where;
    gPress.sizes = IsDivider(cell, zone);
    const ObjWatcher self(this);
    const uint32_t stored = TakeFocusByPress();
    if (!self) return stored;
    if (gPress.sizes) return stored | BaseTable::TrackCells(record);
    gPress.cell = cell;
    const bool isDouble = modifiers & kDoubleClick && cell.row >= 0 && cell.row < ItemCount();
    if (!PartIsOperable(this)) {  // nothing is chosen in indicators, but programs may want to know
        if (!isDouble) return stored | kReplyTrackOn;
        Data().doubleClickedRow = ItemOfCell(cell).row;
        RaiseDoubleClick(cell.row, record);
        return stored;
    }
    oUpdate(this, 0);  // draws the focus or the cell, also when the selection stays
    Data().clickedCell = cell.row < 0 || cell.col < 0 ? ListboxData().clickedCell : cell;
    if (cell.row < 0 || zone == kNotInCell) return stored | kReplyTrackOn;
    gPress.editsLater = listboxFlags & kEditsItems && zone == kInContent && IsSelected(cell.row) &&
                        !(modifiers & (kDoubleClick | kControlModifier | kShiftModifier));
    gPress.drags = listboxFlags & kDragsItems && !(listboxFlags & kIgnoresDragging) && IsSelectable(cell.row);
    gPress.modifiers = modifiers;
    if (isDouble) {
        Data().doubleClickedRow = ItemOfCell(cell).row;
        // The second click may lie on another row than the first.
        Sweep none;
        const bool selects = !IsSelected(cell.row) && !(modifiers & (kControlModifier | kShiftModifier));
        const uint32_t selected = selects ? Press(cell.row, modifiers, &none) : 0;
        if (selected & kReplyValueChanged) GiveValueAhead(this);
        RaiseDoubleClick(cell.row, record);
        return stored | selected | kReplyTrackOn;
    }
    gPress.selectsLater =
        TheListStyle() == ListStyle::kUsual && gPress.drags && IsSelected(cell.row) && !(modifiers & kShiftModifier);
    Sweep sweep = Sweep::kNothing;
    const uint32_t selected = gPress.selectsLater ? 0 : Press(cell.row, modifiers, &sweep);
    if (!gPress.drags && !(listboxFlags & kIgnoresDragging)) gPress.sweep = sweep;
    return stored | selected | kReplyTrackOn;
}

uint32_t BaseListbox::MoveFromCell(ActionRecord& record) {
    Rect cells = GetGrid()->CellArea();
    cells.bottom--;
    cells.right--;
    Point where = record.where;
    DPinRect(PackPoint(where), &cells, &where);
    CellZone zone;
    CellIndex cell = CellUnder(where, &zone);
    if (gPress.drags && IsDragGesture(record.track.where, record.where, record.track.startMs))
        return IsSelected(gPress.cell.row) ? uint32_t{kReplyStartDrag} : 0;
    // Programs may scroll the list during a click.
    const bool rests = !IsDragGesture(record.track.where, record.where, MilliSecs());
    if (!gPress.hasLeft && (rests || record.event.what == weMouseIdle)) return kReplyTrackOn;
    const int32_t last = ItemCount() - 1;
    gPress.hasLeft |= !DPtInRect(PackPoint(record.where), &cells) || !(cell == gPress.cell);
    if (gPress.cell.row < 0 || last < 0 || !PartIsOperable(this)) return kReplyTrackOn;
    cell = {std::clamp(cell.row, std::min(indexPosRow, last), last), std::max(cell.col, 0)};
    if (!(cell == Data().clickedCell) && (listboxFlags & kHighlightsCell || gPress.cell.row <= last)) {
        Data().clickedCell = cell;
        if (listboxFlags & kHighlightsCell) oUpdate(this, 0);
    }
    const uint32_t selected = SweepOver(cell.row, gPress.cell.row, &gPress.sweep);
    // Without a scroll bar the first item would be lost for a last one that is only cut off a little.
    const bool scrolls = indexPosRow || CountInView(true) < ItemCount() || !PartIsHidden(this, kVerticalBarPart);
    if (scrolls && gPress.hasLeft && !(listboxFlags & kIgnoresDragging)) ScrollNearEdge(record.where, true);
    return selected | kReplyTrackOn;
}

bool BaseListbox::IsDraggedFrom(Point where) const {
    CellZone zone;  // the list may have scrolled since
    return OwnDraggedItems() && CellUnder(gPress.where, &zone) == gPress.cell &&
           !IsDragGesture(gPress.where, where, MilliSecs());
}

uint32_t BaseListbox::LetCellGo(Point where, bool isUp) {
    CellZone zone;
    const CellIndex cell = CellUnder(where, &zone);
    Sweep sweep;
    const uint32_t selected = isUp && gPress.selectsLater ? Press(gPress.cell.row, gPress.modifiers, &sweep) : 0;
    Data().clickedHeader = isUp && cell.row < 0 && cell == gPress.cell ? cell.col : kEveryIndex;
    if (isUp && gPress.editsLater && !gPress.hasLeft) {
        gLaterEdit = new LaterEdit(this);
        gLaterEdit->cell = gPress.cell;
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
    return text.starts_with(typed) || (!caseCounts && IsSameNameInAnyCase(text.substr(0, typed.size()), typed));
}
// Searches from the row behind or in front of another one, once around the list. -1: nothing matches.
int32_t BaseListbox::FindNextMatch(int32_t from, bool forward, const std::string& typed, bool caseCounts) const {
    const int32_t count = ItemCount();
    int32_t row = std::clamp(from, forward ? -1 : 0, std::max(count - 1, 0));
    for (int32_t i = 0; i < count; i++) {
        row = forward ? (row + 1) % count : (row + count - 1) % count;
        const std::string* const text = ItemText(row);
        if (text && IsSelectable(row) && BeginsWith(*text, typed, caseCounts)) return row;
    }
    return -1;
}
// Selects the next item that begins with what was typed. Typing the same letter again goes on to the next one.
uint32_t BaseListbox::TypeAhead(uint32_t character) {
    if (!gTyped.Add(character)) return 0;
    const std::string& typed = gTyped.Text();
    size_t letter = 0;  // the number of bytes in the character
    for (uint32_t rest = character; rest; rest >>= 8) letter++;
    const bool isRepeated = std::equal(typed.begin() + long(letter), typed.end(), typed.begin());
    const int32_t now = FocusRow(), from = isRepeated ? now : now - 1;  // the item itself may go on matching
    // Where case doesn't count, "data" still means "data" rather than "Data".
    int32_t row = isRepeated ? -1 : FindNextMatch(from, true, typed, true);
    if (row < 0)
        row = FindNextMatch(from, true, isRepeated ? typed.substr(0, letter) : typed, !(listboxFlags & kAnyCase));
    if (row < 0 || (!isRepeated && row == now)) return 0;
    MoveFocus(row);
    lastSelRow = row;
    return Select({row});
}

bool BaseListbox::IsSelectAll(const InputEvent& key) const {
    return SelectsSeveral() && key.virtualKey == vkAscii && key.modifiers & kControlModifier &&
           (key.character | 0x20) == 'a';
}
// Return has the effect of a double click on the item.
void BaseListbox::ChooseByReturn(int32_t row) {
    if (row >= 0 && row < ItemCount()) Data().doubleClickedRow = ItemOfCell({row, 0}).row;
    gTyped.End();
}
int32_t BaseListbox::RangeStart() const {
    return lastSelRow >= 0 && lastSelRow < ItemCount() ? lastSelRow : 0;
}
bool BaseListbox::Navigate(uint16_t key, int32_t* row) const {
    const int32_t count = ItemCount(), inView = CountWholeInView(true), top = indexPosRow;
    int32_t from = *row;
    if (from < 0 || from >= count) {  // begins with what a program has selected
        const std::vector<int32_t> selected = SelectedRows();
        from = selected.empty() || selected[0] >= count ? -1 : selected[0];
    }
    const bool isRow = from >= 0;
    int32_t to = isRow ? from : 0;
    switch (key) {
        case vkUp:
            to -= isRow;
            break;
        case vkDown:
            to += isRow;
            break;
        case vkHome:
            to = 0;
            break;
        case vkEnd:
            to = count - 1;
            break;
        case vkPageUp:
            to = to == top ? to - inView : top;
            break;
        case vkPageDown:
            to = to >= top + inView - 1 ? to + inView : top + inView;
            break;
        default:
            return false;
    }
    if (!isRow) to = key == vkEnd ? count - 1 : 0;
    *row = std::clamp(to, 0, std::max(count - 1, 0));
    return count > 0;
}

// Moves from the cell that was clicked last.
uint32_t BaseListbox::MoveCell(uint16_t key) {
    CellIndex cell = Data().clickedCell;
    cell.row += (key == vkDown) - (key == vkUp);
    cell.col += (key == vkRight) - (key == vkLeft);
    const bool isMoved = !(cell == Data().clickedCell);
    if (!isMoved || cell.row < 0 || cell.col < 0 || cell.row >= DataSize(true) || cell.col >= DataSize(false)) return 0;
    ScrollToCell(cell, true);
    ScrollToCell(cell, false);
    Data().clickedCell = cell;
    oUpdate(this, 0);
    return kReplyLookChanged | kReplyRedrawn;
}

uint32_t BaseListbox::TakeKey(const ActionRecord& record) {
    InputEvent key = record.event.input;
    gTyped.SetTime(record.event.reserved ? record.event.reserved : MilliSecs());
    // vkFocusInto and vkFocusOutOf come from arrows with Control.
    if (key.virtualKey == vkFocusInto) key.virtualKey = vkDown;
    if (key.virtualKey == vkFocusOutOf) key.virtualKey = vkUp;
    if (listboxFlags & kHighlightsCell) return MoveCell(key.virtualKey);
    if (TheListStyle() == ListStyle::kWithoutFocus) return TakeKeyWithoutFocus(key);
    if (TheListStyle() != ListStyle::kUsual) return TakeKeyPlain(key);
    const bool adds = key.modifiers & kControlModifier, extends = key.modifiers & kShiftModifier;
    int32_t row = FocusRow();
    const bool hasRow = row >= 0 && row < ItemCount();
    switch (key.virtualKey) {
        case vkEnter:
        case vkFinish:
            if (listboxFlags & kShowsFocus) oUpdate(this, 0);
            listboxFlags &= ~uint32_t{kShowsFocus};
            gTyped.End();
            return 0;
        case vkReturn:
            ChooseByReturn(row);
            return 0;
        case vkAscii:
            if (IsSelectAll(key)) return SelectRange(0, ItemCount() - 1, false);
            if (key.character == '\r' || key.character == '\n') {
                ChooseByReturn(row);
                return 0;
            }
            if (key.character == ' ' && (adds || !gTyped.IsGoingOn())) {
                if (!hasRow || (!SelectsSeveral() && !MayBeEmpty())) return 0;
                lastSelRow = row;
                return adds ? Toggle(row) : SelectsSeveral() ? SelectRange(row, row, true) : Select({row});
            }
            [[fallthrough]];
        case vk2ByteChar:
        case vk4ByteChar:
            return key.modifiers & kMenuModifier ? 0 : TypeAhead(key.character);
        default:
            break;
    }
    if (!Navigate(key.virtualKey, &row)) return 0;
    MoveFocus(row);
    if (!SelectsSeveral()) return Select({row});
    if (extends) return SelectRange(RangeStart(), row, false);
    if (adds) return 0;
    lastSelRow = row;
    return Select({row});
}

static bool IsInContainer(const BasicObject* list) {  // the container takes the keys when they leave the list
    const BasicObject* const panel = HeapExtension(list->heap)->root;
    for (const BasicObject* at = list->owner; at && at != panel; at = at->owner)
        if (at->IsKindOf(kDDOClass) && !at->IsKindOf(kTypeDefClass)) return true;
    return false;
}

uint32_t BaseListbox::Doit(DoitStep at, uint32_t action, ActionRecord& record) {
    const bool isForItself = IsForItself(at);
    const bool isKey = IsKey(record.event);
    const bool isForList = isForItself && action == kEventAction && isKey && !IsCellEdited();
    const bool isReturn = IsReturnKey(record.event), isEscape = isKey && record.event.input.virtualKey == vkEscape;
    const bool mayEndText = isForItself && action == kEventAction && (isReturn || isEscape) && IsCellEdited();
    const ObjWatcher self(this);
    if (mayEndText && isReturn && record.event.input.modifiers & kShiftModifier && ItemsAreWritten() &&
        !(tableFlags & kReturnIsText)) {
        if (const int32_t row = EditedCell().row; row >= 0 && row < ItemCount()) {
            KeepForUndo(this);
            InsertRow(row, true);
        }
    }
    const uint32_t reply = BaseTable::Doit(at, action, record);
    if (mayEndText && self && !IsCellEdited() && !SetKeyFocus(heap, this, 0, nullptr))
        return reply | kReplyTrackOn;  // the list takes the next keys
    if (self && isForItself && !(reply & kReplyFailed) && gDragRecord) return reply | DoDragAction(action, record);
    if (!self || !isForList || reply & kReplyFailed || !PartIsOperable(this)) return reply;
    constexpr uint32_t kLeaves = kReplyNotTaken | kReplyKeyUsed;
    // Control and Up leave the list, unless Control moves the focus alone, from item to item up to the first one.
    const bool isHeld = record.event.what == weKeyRepeat;  // then it stops there
    const bool isFocusMoved = SelectsSeveral() && TheListStyle() == ListStyle::kUsual && (FocusRow() > 0 || isHeld);
    const bool staysIn = record.event.input.virtualKey == vkFocusOutOf && (isFocusMoved || !IsInContainer(this));
    if (reply & kReplyNotTaken && !staysIn) return reply;
    ForgetLaterEdit();
    return (reply & ~kLeaves) | TakeKey(record);
}
