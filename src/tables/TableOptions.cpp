// Options of tables, list boxes and trees that shortcut menus turn on and off while the panel is edited.
#include "QXManager/ScrollBars.h"
#include "heapobjs/Annex.h"
#include "heapobjs/DocMods.h"
#include "heapobjs/FindPart.h"
#include "heapobjs/ObjWatcher.h"
#include "heapobjs/ResizeParts.h"
#include "panelmenus/ShortcutMenus.h"
#include "tables/BaseTable.h"
#include "tables/Grid.h"

namespace {

// The order counts: DoOption takes the whole range from kCopies to kEitherDrag for drag modes, so
// no other item may go between them.
enum Item : int32_t { kIndexDisplays = 164, kVerticalBar, kHorizontalBar, kCopies = 1301, kMoves, kEitherDrag };

bool BarShows(const BaseTable* table, bool vertical) {
    return !PartIsHidden(table, vertical ? kVerticalBarPart : kHorizontalBarPart);
}
DragMode DragModeOf(int32_t item) {
    return item == kCopies ? DragMode::On : item == kMoves ? DragMode::Off : DragMode::Default;
}

}  // namespace

// Finds the flag word of this table and the bits in it that belong to a menu item. For other items
// the result is empty, by which DoOption knows that it has no flag to change.
BaseTable::Option BaseTable::OptionOf(int32_t item) {
    switch (item) {
        case 160:
            return {&objFlags, kShowsSelection};
        case 243:
            return {&objFlags, kScrollsWhileSelecting};
        case 384:
            return {&tableFlags, kHeadersAreEdited};
        case 385:
            return {&tableFlags, kColumnsAreSized};
        case 386:
            return {&tableFlags, kRowsFitText};
        case 387:
            return {&tableFlags, kReturnIsText};
        case 388:
            return {&tableFlags, kNoColumnLines, true};
        case 389:
            return {&tableFlags, kNoRowLines, true};
        case 395:
            return {&tableFlags, kScrollsByPixel};
        case 167:
        case 569:
            return {&objFlags, kShowsRowHeaders};
        case 168:
        case 568:
            return {&objFlags, kShowsColumnHeaders};
        default:
            return {};
    }
}

// A second bar needs more room, since the corner between the two takes some.
bool BaseTable::HasRoomForBar(bool vertical) const {
    const Part* const frame = FindPart(this, kFramePart);
    const bool isSecond = !BarShows(this, vertical) && BarShows(this, !vertical);
    // With bars 16 wide, the first one needs a frame of at least 32 by 32, the second one 48 by
    // 48. A bar that shows already counts as a first one, so that it can still be turned off in a
    // smaller frame.
    const int32_t least = (isSecond ? 3 : 2) * gScrollBarSizes.v;
    return frame && RectHeight(&frame->bounds) >= least && RectWidth(&frame->bounds) >= least;
}

void BaseTable::AddOptions(ActionRecord& record, std::initializer_list<int32_t> items) {
    for (const int32_t item : items) {
        if (item == kVerticalBar || item == kHorizontalBar) {
            const bool vertical = item == kVerticalBar;
            AddShortcutItem(record, item, HasRoomForBar(vertical), BarShows(this, vertical));
        } else if (item == kIndexDisplays) {
            AddShortcutItem(record, item, FindPart(this, kValueDisplayPart), !PartIsHidden(this, kValueDisplayPart));
        } else {
            AddShortcutItem(record, item, true, OptionOf(item).IsOn());
        }
    }
}
void BaseTable::AddDragModes(ActionRecord& record) {
    constexpr int32_t kDragModeItem = 1300, kDragModeMenu = 254;
    if (!FindAnnex(this)) return;
    const ShortcutSubmenu modes(record, kDragModeItem, kDragModeMenu);
    for (const int32_t item : {kEitherDrag, kCopies, kMoves})
        AddShortcutItem(record, item, true, GetDragMode(this) == DragModeOf(item));
}

// Returns false, with the reply untouched, for an item that it doesn't know. True means that the
// item was dealt with, even if the table didn't survive it.
bool BaseTable::DoOption(int32_t item, uint32_t* reply) {
    if (item >= kCopies && item <= kEitherDrag) {
        *reply = SetDragMode(this, DragModeOf(item));
        return true;
    }
    const Option option = OptionOf(item);
    const bool isBar = item == kVerticalBar || item == kHorizontalBar;
    if (!option.flags && !isBar && item != kIndexDisplays) return false;
    // Ending the edit may dispose of the table, and option.flags points into it, so the watcher is
    // asked before anything of the table is touched again.
    const ObjWatcher self(this);
    *reply = EndCellEdit();
    if (!self) return true;
    SetHeapDocMod(heap, kPartRestyled);
    if (isBar) {
        const bool vertical = item == kVerticalBar;
        *reply |= ShowScrollBar(vertical, !BarShows(this, vertical));
        return true;
    }
    if (option.flags)
        *option.flags ^= option.bits;
    else
        ShowHidePart(this, kValueDisplayPart, PartIsHidden(this, kValueDisplayPart));
    FitAllRows();
    SetFirstInView(false, indexPosCol);  // brings the position in pixels up to date, too
    *reply |= kReplyLookChanged | kReplyRedrawn;
    return true;
}

CellIndex BaseTable::CellAt(Point where) const {
    Grid* const grid = GetGrid();
    CellIndex cell;
    CellZone zone;
    // The index of the corner also stands for a point outside the cells and for a table without a
    // grid.
    return grid && grid->CellAt(where, &cell, &zone) ? FromGrid(cell) : CellIndex{kHeaderIndex, kHeaderIndex};
}
uint32_t BaseTable::StoreHeader(CellIndex cell, const std::string& text) {
    constexpr int32_t kMostHeaders = 1 << 20;
    std::vector<std::string>& headers = cell.row < 0 ? Cells().columnHeaders : Cells().rowHeaders;
    const int32_t index = cell.row < 0 ? cell.col : ItemOfCell(cell).row;
    if (index < 0 || index >= kMostHeaders) return kReplyFailed;
    // The list grows only as far as needed: storing header 5 when there are 2 makes 6, with empty
    // texts at 2 to 4.
    if (size_t(index) >= headers.size()) headers.resize(size_t(index) + 1);
    headers[size_t(index)] = text;
    SetHeapDocMod(heap, kPartRestyled);
    FitRow(cell.row);
    oUpdate(this, 0);
    return kReplyLookChanged | kReplyRedrawn;
}
// One of rows and cols has to be 0. Only the sign of the other counts: a single header is inserted
// or removed at the place.
void BaseTable::MoveHeaders(CellIndex at, int32_t rows, int32_t cols) {
    std::vector<std::string>& headers = rows ? Cells().rowHeaders : Cells().columnHeaders;
    const size_t place = size_t(rows ? at.row : at.col);
    // Headers behind the end of the list were never stored, so there is nothing to move. A
    // negative place has become a huge number and ends here, too.
    if (place >= headers.size()) return;
    const auto there = headers.begin() + ptrdiff_t(place);
    rows + cols > 0 ? headers.insert(there, std::string()) : headers.erase(there);
}
