/*
 * Keeps a block of cells selected in a table and turns mouse, keys and program calls into changes
 * of it. Mouse claims a press for tracking, TrackCells follows the mouse, BeginSelection sets the
 * starting place, and ExtendSelection spans the block from pivotDataSel to the cell reached. The
 * stored indices may reach past the value; Selected clips them to what is there. Ending an edit or
 * moving the key focus may cost the table its life, so ObjWatcher is asked before members are used
 * again.
 */
#include "tables/SelectingTable.h"

#include <algorithm>
#include <climits>

#include "actions/DragManager.h"
#include "controls/DataClipboard.h"
#include "heapobjs/Above.h"
#include "heapobjs/Actions.h"
#include "heapobjs/DoitPaths.h"
#include "heapobjs/FindPart.h"
#include "heapobjs/HeapLoad.h"
#include "heapobjs/HeapObjSaveTable.h"
#include "heapobjs/LabelEditing.h"
#include "heapobjs/ObjWatcher.h"
#include "heapobjs/ObjectDrawing.h"
#include "heapobjs/ObjectQueries.h"
#include "heapobjs/PropCall.h"
#include "panel/KeyFocus.h"
#include "qxrt/Rectangles.h"
#include "qxrt/Time.h"
#include "tables/CellTexts.h"
#include "tables/Grid.h"
#include "tdcore/QXDataPtr.h"
#include "windows/EventQueue.h"
#include "windows/Input.h"
#include "windows/Selections.h"

// A field added here needs its branch in LoadObjectData, under the same name, or its data goes to
// BaseTable.
static const SaveField kFields[] = {SavedByClass("minDataSel"), SavedByClass("maxDataSel"),
                                    SavedByClass("pivotDataSel")};
const HeapObjSaveTable& SelectingTable::SaveTable() const {
    static const HeapObjSaveTable table(kFields, &BaseTable::Table());
    return table;
}
SaveLoadErr SelectingTable::LoadObjectData(HeapLoad& load, const SLTag& tag, const SaveField& field) {
    if (tag.id == SaveTag("minDataSel")) return LoadCellIndex(load.reader, &minDataSel);
    if (tag.id == SaveTag("maxDataSel")) return LoadCellIndex(load.reader, &maxDataSel);
    if (tag.id == SaveTag("pivotDataSel")) return LoadCellIndex(load.reader, &pivotDataSel);
    return BaseTable::LoadObjectData(load, tag, field);
}

// Showing the value.

void SelectingTable::FollowNewValue() {
    objFlags &= ~kDisplayPending;
    const bool scrollsAlone = !FindOwningArray(this);
    if (scrollsAlone && DataSize(true) < m_drawnRows) ScrollBackToRows();
    const int32_t columns = DataSize(false);
    // With 10 columns drawn and column 6 first in view, a value of 4 columns scrolls back to
    // column 0, while one of 8 leaves the view alone, since column 6 still exists. A value without
    // columns doesn't count.
    const bool haveGone = columns && columns < m_drawnColumns && indexPosCol >= columns;
    if (scrollsAlone && haveGone && !IsCellEdited()) SetFirstInView(false, 0);
    EndOldTip();
}
uint32_t SelectingTable::DisplayVal(const void*, const void* value, int32_t) {
    if (!value) {
        DbgMsg(kDWarn) << "NULL pointer passed in for new data in table's DisplayVal";
        return kReplyFailed;
    }
    if (!ObjIsShown(this)) {
        // Draw makes up for this, so several values that arrive unseen need just one adjustment.
        objFlags |= kDisplayPending;
        return 0;
    }
    FollowNewValue();
    oUpdate(this, 0);
    return kReplyRedrawn;
}
void SelectingTable::Draw(void* data, int32_t mode) {
    // Must come before the counts are renewed: FollowNewValue compares the new value with the last
    // one drawn and would otherwise never see it shrink.
    if (objFlags & kDisplayPending) FollowNewValue();
    m_drawnRows = DataSize(true);
    // When 5 columns are followed by none and then by 3, the count stays 5 in between, and 3 is
    // still seen as fewer.
    if (const int32_t columns = DataSize(false)) m_drawnColumns = columns;  // many programs empty it first
    BaseTable::Draw(data, mode);
}

// Selecting by mouse. A press marks a place, and opens the cell for typing; once the mouse reaches another cell, it
// marks a block.

// Finds the cell to select. Headers stand for their whole row or column; so does the room beside the cells while the
// mouse is dragged.
CellIndex SelectingTable::CellToSelect(Point where, bool isDragged) const {
    Grid* const grid = GetGrid();
    if (!grid) return {kNoIndex, kNoIndex};
    const Rect area = grid->CellArea(), inside = {int16_t(area.top + 1), int16_t(area.left + 1),
                                                  int16_t(area.bottom - 1), int16_t(area.right - 1)};
    // Taken before the point is pinned into the cells, which hides on which side it was. Pinning
    // lets a press on the frame, or a drag beyond it, find the nearest cell.
    const bool isLeft = where.h <= area.left, isAbove = where.v <= area.top;
    DPinRect(PackPoint(where), &inside, &where);
    CellIndex cell;
    CellZone zone;
    grid->CellAt(where, &cell, &zone);
    cell = FromGrid(cell);
    // A press on the left frame means the first column in view. A drag out there gives
    // kEveryIndex, which ExtendSelection turns into column 0.
    if (isLeft) cell.col = isDragged ? kEveryIndex : indexPosCol;
    if (isAbove) cell.row = isDragged ? kEveryIndex : indexPosRow;
    return {cell.row < 0 ? kEveryIndex : cell.row, cell.col < 0 ? kEveryIndex : cell.col};
}

uint32_t SelectingTable::Mouse(const ToolRecord& tool, DoitStep at, ActionRecord& record) {
    constexpr int32_t kSelectsColumn = 48, kSelectsRow = 49, kSelectsAll = 50;
    const uint32_t action = BaseTable::Mouse(tool, at, record);
    const bool isOnFrame = record.partID == kFramePart;
    Grid* const grid = GetGrid();
    if (!action || !grid || !(objFlags & kShowsSelection) || (!isOnFrame && record.partID != kGridPart)) return action;
    CellIndex cell;
    CellZone zone;
    const bool isInCell = grid->CellAt(tool.where, &cell, &zone);
    const bool isPointedAt =
        tool.kind == kOtherTool && action == kIdleAction && CanOperateForAction(this, kEventAction, record);
    // Only pointing sets a cursor, and only where BaseTable chose none. It tells whether a press
    // would select a row, a column or everything.
    if (isPointedAt && isInCell && !record.cursor) {
        cell = FromGrid(cell);
        record.cursor = cell.row >= 0 ? cell.col < 0 ? kSelectsRow : 0 : cell.col < 0 ? kSelectsAll : kSelectsColumn;
        return action;
    }
    const bool isInText = action == kEventAction && record.text.record;  // the click goes to a text that is being typed
    if (tool.kind != kPressTool || isInText || (action != kEventAction && !isOnFrame)) return action;
    record.track.heap = heap;
    record.track.object = this;
    EndAtControl(at, this);
    return kTrackAction;
}

// Spans the block in either direction: a pivot of 4 gives 2 to 4 with index 2, and 4 to 7 with
// index 7. Negative indices count as 0. A pivot of kEveryIndex leaves its direction alone, which
// keeps whole rows whole while they are dragged over.
void SelectingTable::ExtendSelection(CellIndex to) {
    const auto extend = [](int32_t pivot, int32_t index, int32_t* first, int32_t* last) {
        if (pivot == kEveryIndex) return;
        index = std::max(index, 0);
        *first = std::min(std::max(pivot, 0), index);
        *last = std::max(pivot, index);
    };
    extend(pivotDataSel.row, to.row, &minDataSel.row, &maxDataSel.row);
    extend(pivotDataSel.col, to.col, &minDataSel.col, &maxDataSel.col);
    oUpdate(this, 0);
}

uint32_t SelectingTable::BeginSelection(ActionRecord& record) {
    const ObjWatcher self(this);
    uint32_t reply = EndCellEdit() | kReplyTrackOn;
    if (!self) return reply;
    const CellIndex hit = CellToSelect(record.where, false);
    oUpdate(this, 0);
    if (record.event.input.modifiers & kShiftModifier) {  // the block begins at its other end
        // Keeps the end of the block that is away from the click. With a block from 3 to 6, a
        // click at 8 or 5 keeps 3, and one at 1 keeps 6. If all rows or columns were selected, the
        // pivot is 0.
        const auto pivot = [](int32_t first, int32_t last, int32_t index) {
            return first < 0 ? 0 : index >= first ? first : std::max(first, last);
        };
        if (hit == CellIndex{kEveryIndex, kEveryIndex}) {
            minDataSel = maxDataSel = hit;
        } else {
            if (hit.row >= 0) pivotDataSel.row = pivot(minDataSel.row, maxDataSel.row, hit.row);
            if (hit.col >= 0) pivotDataSel.col = pivot(minDataSel.col, maxDataSel.col, hit.col);
            // A header click changes one direction only: kEveryIndex makes ExtendSelection skip
            // the other. The real pivot comes back afterwards, because a drag that follows extends
            // from it.
            const CellIndex before = pivotDataSel;
            if (hit.row < 0) pivotDataSel.row = kEveryIndex;
            if (hit.col < 0) pivotDataSel.col = kEveryIndex;
            ExtendSelection(hit);
            pivotDataSel = before;
        }
        return SetKeyFocus(heap, this, 0, nullptr) ? reply & ~uint32_t{kReplyTrackOn} : reply;
    }
    minDataSel = pivotDataSel = hit;
    // With kNoIndex as its end the selection is a mere place, until a drag extends it. A header
    // press selects its whole row or column at once.
    maxDataSel = {hit.row < 0 ? kEveryIndex : kNoIndex, hit.col < 0 ? kEveryIndex : kNoIndex};
    m_isBetweenCells = false;
    CellIndex cell;
    CellZone zone;
    // The point isn't pinned here, so a press on the frame marks a place but opens no cell.
    const bool isInCell = GetGrid()->CellAt(record.where, &cell, &zone);
    const CellIndex clicked = FromGrid(cell), opened = CellToEdit(clicked);
    if (isInCell && CanEditCell(opened))
        return reply | (opened == clicked ? EditCellInView(opened, &record) : EditCell(opened));
    return SetKeyFocus(heap, this, 0, nullptr) ? reply & ~uint32_t{kReplyTrackOn} : reply;
}

uint32_t SelectingTable::TrackCells(ActionRecord& record) {
    // These last from one event of a track to the next; each press sets them anew.
    static bool isSelecting, isDragged;
    static CellIndex last;
    Grid* const grid = GetGrid();
    const int32_t event = record.event.what;
    if (event == weMouseDown) {
        CellIndex cell;
        CellZone zone;
        const bool isInCell = grid && grid->CellAt(record.where, &cell, &zone);
        // A press on a divider belongs to BaseTable, and so does the rest of that track.
        isSelecting = grid && objFlags & kShowsSelection && !(isInCell && IsDivider(FromGrid(cell), zone));
        isDragged = false;
        // Found in the same way as for the later events. With false, a press on the frame would
        // differ from the first drag there and pass for another cell.
        last = CellToSelect(record.where, true);
        return isSelecting ? BeginSelection(record) : BaseTable::TrackCells(record);
    }
    if (!isSelecting) return BaseTable::TrackCells(record);
    if (event == weMouseUp || event == weAbortTrack || !grid) return 0;
    isDragged |= IsDragGesture(record.track.where, record.where, MilliSecs());
    if (!isDragged) return kReplyTrackOn;  // programs may scroll the table during a click
    const Rect area = grid->CellArea();
    if (record.where.h >= area.right || record.where.v >= area.bottom) return kReplyTrackOn;
    const ObjWatcher self(this);
    uint32_t reply = kReplyTrackOn;
    const CellIndex hit = CellToSelect(record.where, true);
    // A click edits the time of a row, dragging selects the row.
    const bool selectsLine = (hit.row < 0 || hit.col < 0) && !(tableFlags & kHeadersAreEdited);
    // Moves within an edited cell are left to its text, and the block starts at the next cell.
    // Without an edit, each move extends it. Events without a move do so only if another cell has
    // come under the mouse, as after scrolling. The exchange stands first because last must be
    // renewed each time.
    if (!(hit == std::exchange(last, hit)) || (event == weMouseMove && (selectsLine || !IsCellEdited()))) {
        if (IsCellEdited()) {
            reply |= EndCellEdit();
            if (!self || SetKeyFocus(heap, this, 0, nullptr) || !self) return reply;
        }
        ExtendSelection(hit);
    }
    if (objFlags & kScrollsWhileSelecting && !IsCellEdited())
        for (const bool rows : {true, false})
            if (!PartIsHidden(this, rows ? kVerticalBarPart : kHorizontalBarPart)) ScrollNearEdge(record.where, rows);
    return reply;
}

// The selected rows or columns, when the given one is among them.
BaseTable::SizedLines SelectingTable::LinesSizedWith(int32_t line, bool rows) const {
    const int32_t first = rows ? minDataSel.row : minDataSel.col, last = rows ? maxDataSel.row : maxDataSel.col;
    const bool isSelected = objFlags & kShowsSelection && first >= 0 && line >= first && line <= last;
    if (!isSelected) return BaseTable::LinesSizedWith(line, rows);
    // Programs may select more than there is.
    const int32_t inView = (rows ? indexPosRow : indexPosCol) + CountWholeInView(rows);
    return {first, std::min(last, std::max({line, inView, DataSize(rows) - 1}))};
}

SelectingTable::Block SelectingTable::Selected() const {
    // Clips one direction to the value. In 5 rows, a selection from 2 to 9 gives 3 rows from 2,
    // and one from 7 to 9 gives none at 5. A negative last index gives a length of 0, unless the
    // first is kEveryIndex.
    const auto range = [](int32_t first, int32_t last, int32_t count, int32_t* from, int32_t* length) {
        *from = first == kEveryIndex ? 0 : std::clamp(first, 0, count);
        const int32_t end = first == kEveryIndex ? count : last < 0 ? *from : std::min(last, count - 1) + 1;
        *length = std::max(end - *from, 0);
    };
    Block out;
    range(minDataSel.row, maxDataSel.row, DataSize(true), &out.row, &out.rows);
    range(minDataSel.col, maxDataSel.col, DataSize(false), &out.col, &out.cols);
    // With 3 columns and column 7 marked, the block is empty but stays at column 7, and a paste
    // widens the table to reach it.
    out.col = std::max(out.col, std::min(minDataSel.col, kLastIndex));  // cells keep their header where none are yet
    return out;
}
SelectingTable::Block SelectingTable::SelectedOrAll() const {
    const Block block = Selected();
    return block.rows && block.cols ? block : Block{0, 0, DataSize(true), DataSize(false)};
}
void SelectingTable::SelectNothing() {
    // minDataSel may hold kEveryIndex in one direction and keeps it, which tells a later paste
    // that whole rows or columns were cut.
    maxDataSel = {kNoIndex, kNoIndex};
    pivotDataSel = minDataSel;
    m_isBetweenCells = true;
}

// The cells as text. Exported texts have a tab behind each last cell, copied ones only where that is empty:
// spreadsheets take the tab for another cell.

static std::string TextIn(const BaseTable& table, int32_t row, int32_t col, int32_t rows, int32_t cols, bool isExport) {
    // A row of "a" and "b" is copied as a, tab, b and exported with one more tab. If the second
    // cell is empty, both forms end with two tabs.
    std::string out;
    for (int32_t r = row; r < row + rows; r++) {
        for (int32_t c = col; c < col + cols; c++) {
            const std::string cell = table.CellText({r, c});
            AddCellText(cell, &out);
            if (isExport || c + 1 < col + cols || cell.empty()) out += '\t';
        }
        out += '\n';
    }
    return out.empty() ? "\n" : out;
}
std::string SelectingTable::TextOfCells(const Block& block) const {
    // An empty single cell goes to TextIn as well and becomes a tab and a line end, so the text is
    // never empty.
    const std::string one = block.rows == 1 && block.cols == 1 ? CellText({block.row, block.col}) : std::string();
    return one.empty() ? TextIn(*this, block.row, block.col, block.rows, block.cols, false) : one;
}
MgErr CopyCellsAsText(const BaseTable& table) {
    return CopyTextToClipboard(TextIn(table, 0, 0, table.DataSize(true), table.DataSize(false), true));
}
MgErr SelectingTable::CopySelectedText() const {
    Block block = Selected();
    const bool isAll = !(objFlags & kShowsSelection);
    // A mere place counts as one cell here. Behind the last row or column nothing is left of
    // count, and no cell is copied.
    const auto widen = [&](int32_t first, int32_t count, int32_t* from, int32_t* length) {
        if (isAll || first < 0) *from = 0;
        *length = isAll || first < 0 ? count : std::min(std::max(*length, 1), count - *from);
    };
    widen(minDataSel.row, DataSize(true), &block.row, &block.rows);
    widen(minDataSel.col, DataSize(false), &block.col, &block.cols);
    return CopyTextToClipboard(TextIn(*this, block.row, block.col, block.rows, block.cols, true));
}

// Programs have to write the position before the size: a new position drops the old size, and the
// size counts from minDataSel. Read back, the size is clipped to the value, but the position is
// not.
uint32_t SelectingTable::SelectionProperty(bool isSize, PropCall& call) {
    const Block block = Selected();
    if (call.IsRead()) return CellToValue(isSize ? CellIndex{block.rows, block.cols} : minDataSel, call.Value()), 0;
    const CellIndex value = CellOfValue(call.Value());
    if (isSize) {
        const auto last = [](int32_t first, int32_t count) {
            // First 2 and count 3 end at 4. The sum is made in 64 bits, since a count near INT_MAX
            // would overflow.
            return count < 1 ? kNoIndex : int32_t(std::min<int64_t>(int64_t{first} + count - 1, INT_MAX));
        };
        maxDataSel = {last(std::max(minDataSel.row, 0), value.row), last(std::max(minDataSel.col, 0), value.col)};
    } else {
        minDataSel = pivotDataSel = value;
        maxDataSel = {value.row < 0 ? value.row : kNoIndex, value.col < 0 ? value.col : kNoIndex};
        m_isBetweenCells = false;
    }
    oUpdate(this, 0);
    return kReplyRedrawn;
}

uint32_t SelectingTable::Doit(DoitStep at, uint32_t action, ActionRecord& record) {
    const bool isForItself = IsForItself(at);
    const int32_t command = record.popUp.itemID;
    // While a cell is edited, these commands go on to BaseTable. Copying changes nothing, so it
    // works even if the table can't be operated.
    if (isForItself && action == kMenuCommandAction && !IsCellEdited() && objFlags & kShowsSelection &&
        command >= kCutCommand && command <= kPasteCommand)
        return PartIsOperable(this) || command == kCopyCommand ? EditDataOf(this, command) : 0;
    // Control with an arrow leads into the cells, and back to the table.
    const bool isKey = isForItself && action == kEventAction && IsKey(record.event);
    const uint16_t key = isKey ? record.event.input.virtualKey : uint16_t{noVirtualKey};
    const CellIndex first = {indexPosRow, indexPosCol};
    if (key == vkFocusInto && !IsCellEdited() && CanOperateForAction(this, action, record) && CanEditCell(first))
        return EditCell(first);
    if (key == vkFocusOutOf && IsCellEdited()) {
        const ObjWatcher self(this);
        const uint32_t stored = EndCellEdit();
        return self ? TakeFocusFromInside(this, stored) | kReplyTrackOn : stored;
    }
    return BaseTable::Doit(at, action, record);
}

// With rows 0 to 9 and columns 2 to 5 in view, Tab leads from {3, 5} to {4, 2}, and from {9, 5} to
// {0, 2} with false. From a header it stays in the same row and returns true.
bool SelectingTable::GoByTab(bool isBackward, CellIndex* cell) const {
    const int32_t firstRow = indexPosRow, lastRow = firstRow + CountWholeInView(true) - 1;
    const int32_t firstCol = indexPosCol, lastCol = firstCol + CountWholeInView(false) - 1;
    const bool isHeader = cell->row < 0 || cell->col < 0;
    // A row header counts as lying just in front of the first column in view. Going backward, the
    // step from firstCol leaves the view and so ends at lastCol.
    const int32_t by = isBackward ? -1 : 1, from = cell->col < 0 ? (isBackward ? firstCol : firstCol - 1) : cell->col;
    cell->col = from + by;
    if (cell->col >= firstCol && cell->col <= lastCol) return true;
    cell->col = isBackward ? lastCol : firstCol;
    if (isHeader) return true;
    cell->row += by;
    if (cell->row >= firstRow && cell->row <= lastRow) return true;
    cell->row = isBackward ? lastRow : firstRow;
    return false;
}
