/*
 * Makes a table of texts out of a two-dimensional array of strings. DataSize and TextAt read
 * through Shown, which picks the control's own value or the one being drawn for an array, and
 * GetCellInfo describes single cells for drawing. Writing goes through ChangeValue, which checks
 * the type and calls BkUpDSObject before a function may change the array. Headers and looks are
 * kept apart from the value, so code that moves rows has to move them as well. Cutting, pasting
 * and changing lines call KeepForUndo before they touch the value.
 */
#include "tables/TableControl.h"

#include <algorithm>
#include <climits>

#include "QXManager/Pens.h"
#include "QXManager/TextRecord.h"
#include "controls/ArrayBlock.h"
#include "controls/ObjectImages.h"
#include "controls/TextBoxes.h"
#include "dialogs/ExportImageDialog.h"
#include "execsupp/TextResults.h"
#include "heapobjs/Above.h"
#include "heapobjs/Actions.h"
#include "heapobjs/DocMods.h"
#include "heapobjs/DoitPaths.h"
#include "heapobjs/FindPart.h"
#include "heapobjs/HeapLoad.h"
#include "heapobjs/HeapObjSaveTable.h"
#include "heapobjs/LabelEditing.h"
#include "heapobjs/ObjWatcher.h"
#include "heapobjs/ObjectProperties.h"
#include "heapobjs/ObjectQueries.h"
#include "heapobjs/PanelState.h"
#include "mgcore/MemoryManager.h"
#include "panel/KeyFocus.h"
#include "panelmenus/AppMenus.h"
#include "panelmenus/ShortcutMenus.h"
#include "qxrt/Drawing.h"
#include "qxrt/Errors.h"
#include "tables/Grid.h"
#include "tables/TableUndo.h"
#include "tdcore/QXDataPtr.h"
#include "tdcore/SharedTDs.h"
#include "tdcore/TDArray.h"
#include "undo/Backups.h"
#include "windows/EventQueue.h"
#include "windows/Input.h"

static HeapClassRegistration<TableControl> gClass(kTableControlClass, "Table Control", kBaseTableClass, "DDO ");

MgErr TableControl::EndLoadData(HeapLoad& load) {
    // A saved height wins. Only without one do the general row height and that of the header come
    // from RoomForText.
    if (!Cells().looks.HasSavedHeight())
        for (const int32_t row : {kEveryIndex, kHeaderIndex}) SetRowHeight(row, RoomForText({row, 0}, {}));
    return SelectingTable::EndLoadData(load);
}
BasicObject* TableControl::Init(Point place, int16_t templateId) {
    // UseType returns nonzero on failure. The rest of the class expects this type, so there is no
    // table without it.
    if (!SelectingTable::Init(place, templateId) || UseType(MakeArrayTD(2, GetStringTDR()))) return nullptr;
    minDataSel = maxDataSel = pivotDataSel = {kNoIndex, kNoIndex};
    ShowHidePart(this, kValueDisplayPart, false, kEveryOrder, false);
    return this;
}

// The value.

struct TextTable {  // the memory behind the handle
    // The texts run on past the declared length of 1. Cell {r, c} is element r * cols + c, so with
    // 3 columns {2, 1} is element 7.
    int32_t rows, cols;
    LStrHandle texts[1];  // row by row
};
static TextTable* TableIn(UHandle value) {
    return value ? reinterpret_cast<TextTable*>(*value) : nullptr;
}
static struct {  // set while a value is drawn that isn't the control's own, as in arrays
    const TableControl* table;
    const void* value;
} gDrawn;

// Null stands for a table without cells: there is no value, its handle is empty, or the type isn't
// a two-dimensional array of texts. Since sizes and texts both start here, they belong to the same
// value while an array draws its elements.
UHandle TableControl::Shown() const {
    const TDImpPtr type = ObjGetTDR(this);
    if (!IsArrayOfTexts(type, 2)) return nullptr;
    const void* const value = gDrawn.table == this ? gDrawn.value : ShownValueOf(this);
    return value ? *static_cast<const UHandle*>(value) : nullptr;
}
int32_t TableControl::DataSize(bool rows) const {
    const TextTable* const table = TableIn(Shown());
    return !table ? 0 : std::max(rows ? table->rows : table->cols, 0);
}
LStrHandle TableControl::TextAt(CellIndex cell) const {
    TextTable* const table = TableIn(Shown());
    if (!table || cell.row < 0 || cell.col < 0 || cell.row >= table->rows || cell.col >= table->cols) return nullptr;
    // The product is made in 64 bits, since an int32_t could overflow in a large table.
    return table->texts[int64_t{cell.row} * table->cols + cell.col];
}
static const std::string* HeaderAt(const std::vector<std::string>& headers, int32_t index) {
    return index >= 0 && size_t(index) < headers.size() ? &headers[size_t(index)] : nullptr;
}
// A negative row means the header of cell.col, a negative column that of cell.row. The corner,
// where both are negative, has no text, and neither has a header beyond the stored ones.
std::string TableControl::CellText(CellIndex cell) const {
    if (cell.row >= 0 && cell.col >= 0) return std::string(TextOf(TextAt(cell)));
    const std::string* const header =
        cell.row < 0 ? HeaderAt(Cells().columnHeaders, cell.col) : HeaderAt(Cells().rowHeaders, cell.row);
    return header && (cell.row >= 0 || cell.col >= 0) ? *header : std::string();
}

// Changes the stored value by means of the given function, which gets the address of the handle,
// since resizing may replace it. Nothing is touched unless the type fits and BkUpDSObject returns
// 0. The table is redrawn even after an error, because the change may have stopped halfway, as
// when the array has grown but its text couldn't be stored.
uint32_t TableControl::ChangeValue(const std::function<MgErr(UHandle* value, const TDImpPtr& type)>& change) {
    auto* const value = owner ? static_cast<UHandle*>(owner->DataPtr(this, kDataWritten)) : nullptr;
    const TDImpPtr type = ObjGetTDR(this);
    if (!value || !IsArrayOfTexts(type, 2) || BkUpDSObject(heap, this, 0)) return kReplyFailed;
    const MgErr err = change(value, type);
    oUpdate(this, 0);
    return err ? uint32_t{kReplyFailed} : uint32_t{kReplyValueChanged | kReplyRedrawn};
}
// Expects indices of 0 or more; StoreCellText has turned headers away before.
static MgErr SetText(UHandle value, CellIndex cell, const std::string& text) {
    TextTable* const table = TableIn(value);
    if (!table || cell.row >= table->rows || cell.col >= table->cols) return kErrBadArg;
    QXDataPtr element = {GetStringTDR(), &table->texts[int64_t{cell.row} * table->cols + cell.col]};
    return element.SetString(text);
}

uint32_t TableControl::StoreCellText(CellIndex cell, const std::string& text) {
    if ((cell.row < 0 && cell.col < 0) || cell.row < kHeaderIndex || cell.col < kHeaderIndex) return 0;
    // An unchanged text ends here, so it neither reports a new value nor calls for a backup.
    if (CellText(cell) == text) return 0;
    if (cell.row < 0 || cell.col < 0) return StoreHeader(cell, text);
    const uint32_t reply = ChangeValue([&](UHandle* value, const TDImpPtr& type) {
        // How far the array must grow to hold the cell. For {5, 1} in a table of 3 rows and 2
        // columns, that is 3 rows and no column, added behind the last ones.
        const int32_t rows = std::max(cell.row + 1 - DataSize(true), 0),
                      cols = std::max(cell.col + 1 - DataSize(false), 0);
        if (const MgErr err = ResizeArrayAt({type, value}, {DataSize(true), DataSize(false)}, {rows, cols})) return err;
        return SetText(*value, cell, text);
    });
    if (!(reply & kReplyFailed)) FitRow(cell.row);
    return reply;
}

// The displays of the indices have no data of their own: they work directly on indexPosRow and
// indexPosCol. A number typed there changes the member without scrolling, and Doit makes up for
// that.
void* TableControl::DataPtr(BasicObject* object, int32_t mode) {
    const auto* const part = ObjIsKindOf(object, kPartClass) ? static_cast<const Part*>(object) : nullptr;
    if (part && part->owner == this && part->partID == kValueDisplayPart)
        return const_cast<void*>(DataOfIndexDisplay(part));
    return BaseTable::DataPtr(object, mode);
}
const void* TableControl::DataOfIndexDisplay(const Part* display) const {
    const TDImpPtr type = ObjGetTDR(display);  // a damaged panel may have any type here
    // The display reads and writes an int32_t through this pointer, so a type of another kind or
    // size gets no data.
    if (!type.IsNumeric() || type.DataSize() != sizeof(int32_t)) return nullptr;
    // Order 1 is the display of the row, 0 that of the column. The focus methods below count on
    // this.
    return display->partOrder ? &indexPosRow : &indexPosCol;
}

// Looks.

void TableControlCell::DrawMarking() const {
    if (marking == kNone) return;
    const Rect r = {bounds.top, bounds.left, int16_t(bounds.bottom - 1), int16_t(bounds.right - 1)};
    const PenScope pen;
    DSelectNormPen(selectionColor, 0);
    if (marking == kSelected) return DFrameRect(&r);
    // One path draws all three marks of a place, first up the left edge, then along the top.
    // kColumnBefore has no way to the right and gives an upright line, kRowBefore has no way down
    // and gives a level one, and kCornerBefore gives a small angle with sides of 2.
    const int32_t down = marking == kColumnBefore ? RectHeight(&r) - 1 : marking == kCornerBefore ? 2 : 0;
    const int32_t right = marking == kRowBefore ? RectWidth(&r) - 1 : marking == kCornerBefore ? 2 : 0;
    DMoveTo(r.left, r.top + down);
    DLineTo(r.left, r.top);
    DLineTo(r.left + right, r.top);
}
void TableControlCell::DrawText() const {
    DrawMarking();  // below the text, since the marks of capitals reach into it
    BasicCell::DrawText();
}

TableControlCell::Marking TableControl::MarkingOf(CellIndex cell) const {
    enum Place { kOutside, kBefore, kWithin };
    // Places one index against the selection in its direction. If everything is selected but there
    // is nothing, index 0 shows the place. With kNoIndex as the end, the place is in front of
    // first.
    const auto place = [](int32_t first, int32_t last, int32_t index, int32_t count) {
        if (first == kEveryIndex)
            return !count ? index ? kOutside : kBefore : index >= 0 && index < count ? kWithin : kOutside;
        if (last == kNoIndex) return index == first ? kBefore : kOutside;
        return index >= first && index <= last ? kWithin : kOutside;
    };
    if (!(objFlags & kShowsSelection)) return TableControlCell::kNone;
    const Place row = place(minDataSel.row, maxDataSel.row, cell.row, DataSize(true));
    const Place col = place(minDataSel.col, maxDataSel.col, cell.col, DataSize(false));
    if (row == kOutside || col == kOutside) return TableControlCell::kNone;
    // After whole rows were cut at row 2, row 2 is kBefore and each existing column is kWithin, so
    // its cells together show a line along their top.
    if (row == kWithin) return col == kWithin ? TableControlCell::kSelected : TableControlCell::kColumnBefore;
    return col == kWithin ? TableControlCell::kRowBefore : TableControlCell::kCornerBefore;
}

BasicCell* TableControl::GetCellInfo(int32_t row, int32_t col) {
    // Cell and header text are used again by the next call, so the result holds only until then.
    // The header needs a lasting string because CellText returns a copy, while the texts of other
    // cells are pointed to within the value itself.
    static TableControlCell& cell = *new TableControlCell;
    static std::string header;
    const CellIndex index = FromGrid({row, col});
    FillPlainCell(cell, index);
    cell.selectionColor = selectionColor;
    cell.marking = MarkingOf(index);
    if (index.row < 0 || index.col < 0) {
        header = CellText(index);
        cell.text = reinterpret_cast<const uint8_t*>(header.data());
        cell.textLength = int32_t(header.size());
    } else {
        const LStrHandle text = TextAt(index);
        cell.text = text ? (*text)->str : nullptr;
        cell.textLength = text ? (*text)->cnt : 0;
    }
    return &cell;
}

void TableControl::Draw(void* data, int32_t mode) {
    const PanelStateScope drawn(gDrawn);
    // Has to be set before the base class draws, since SelectingTable::Draw already asks for the
    // sizes of the value and remembers them.
    if (data) gDrawn = {this, data};
    SelectingTable::Draw(data, mode);
}

// Moving from cell to cell. The displays of the indices of the first cell in view come before the cells, the row's
// first.

bool TableControl::NextCell(const InputEvent& event, CellIndex* cell) const {
    const uint16_t key = event.virtualKey;
    if (CellByArrow(event, cell)) return true;
    // The result of GoByTab doesn't matter here: after the last cell, Tab starts anew at the
    // first. When the displays of the indices are visible, Doit catches that case earlier.
    if (key == vkFocusForward || key == vkFocusBackward) return GoByTab(key == vkFocusBackward, cell), true;
    if (key != vkReturn || tableFlags & kReturnIsText) return false;
    const int32_t column = cell->col;
    // Return goes down, or to the right among column headers. With rows 0 to 4 and columns 0 to 1
    // in view and both bars hidden, it leads from {4, 0} to {0, 1} and from {4, 1} to {0, 0}.
    // Where a bar is visible, the next cell may lie outside the view.
    ++(cell->row < 0 ? cell->col : cell->row);
    const auto isBehind = [this](int32_t index, bool rows) {
        return index >= FirstInView(rows) + CountWholeInView(rows) &&
               PartIsHidden(this, rows ? kVerticalBarPart : kHorizontalBarPart);
    };
    if (isBehind(cell->row, true)) *cell = {indexPosRow, cell->col + 1};
    if (cell->col != column && isBehind(cell->col, false))
        *cell = {cell->row < 0 ? cell->row : indexPosRow, indexPosCol};
    return true;
}
// Moves to another cell when Shift is held with an arrow; without Shift, arrows move within the text.
bool TableControl::CellByArrow(const InputEvent& key, CellIndex* cell) const {
    const uint16_t arrow = key.virtualKey;
    // Relies on the codes of the four arrows lying next to each other, from vkUp to vkRight.
    if (arrow < vkUp || arrow > vkRight || !(key.modifiers & kShiftModifier)) return false;
    const bool rows = arrow == vkUp || arrow == vkDown;
    CellIndex next = *cell;
    int32_t& index = rows ? next.row : next.col;
    index += arrow == vkDown || arrow == vkRight ? 1 : -1;
    const bool isOutOfSight = index >= FirstInView(rows) + CountWholeInView(rows) &&
                              PartIsHidden(this, rows ? kVerticalBarPart : kHorizontalBarPart);
    // The lowest index is -1 where that side has a header, else 0. The caller's cell is written
    // only after these checks, because NextCell goes on with it after false.
    if (index < -int32_t{HasHeader(!rows)} || isOutOfSight || !CanEditCell(next)) return false;
    *cell = next;
    return true;
}
uint32_t TableControl::FocusIndexDisplay(int32_t order, ActionRecord& record) {
    const ObjWatcher self(this);
    FinishKeyFocusEdit(heap);
    // Looked up only now, since finishing the edit may have removed the table together with its
    // displays.
    BasicObject* const display = self ? FindPart(this, kValueDisplayPart, order) : nullptr;
    return ObjIsKindOf(display, kDDOClass) ? OfferKeyFocus(display, record) : 0;
}
// Tab runs from the row's display to the column's and on to the first cell in view. Backward it
// runs from the column's to the row's, and from there to the last cell in view, which GoByTab
// finds by stepping back from the first. A key that the display used up brings the focus back to
// the table.
uint32_t TableControl::LeaveIndexDisplay(int32_t order, uint32_t reply, ActionRecord& record) {
    if (!IsKey(record.event)) return reply;
    if (reply & kReplyKeyUsed) return TakeFocusFromInside(this, reply);
    const bool isBackward =
        record.event.input.virtualKey == vkFocusBackward || record.event.input.modifiers & kShiftModifier;
    if (order == int32_t{!isBackward}) return FocusIndexDisplay(!order, record);
    const ObjWatcher self(this);
    FinishKeyFocusEdit(heap);
    if (!self) return 0;
    CellIndex cell = {indexPosRow, indexPosCol};
    if (isBackward) GoByTab(true, &cell);
    return EditCell(cell) | kReplyTrackOn;
}

// Cut, copy and paste.

static ArrayBlock ArrayBlockOf(const auto& block) {
    return {{block.row, block.col}, {block.rows, block.cols}};
}
// The block is counted in the table's own rows and columns, so the copy must be one of the whole
// value.
MgErr TableControl::KeepSelected(const QXDataPtr& copy, std::string* text) const {
    if (!IsArrayOfTexts(copy.type, 2)) return kErrBadArg;
    const Block block = SelectedOrAll();
    *text = TextOfCells(block);
    return KeepArrayBlock(copy, ArrayBlockOf(block));
}
// Cutting whole rows changes the number of rows alone, whole columns that of columns; other blocks change both.
uint32_t TableControl::CutSelected() {
    const Block block = Selected();
    if (!block.rows || !block.cols) return 0;
    // In a table of 5 rows and 3 columns, a block of rows 1 and 2 with all 3 columns has ofRows
    // true and ofCols false. Both are true when everything is cut.
    const bool ofRows = block.cols == DataSize(false), ofCols = block.rows == DataSize(true);
    KeepForUndo(this);
    const uint32_t reply = ChangeValue([&](UHandle* value, const TDImpPtr& type) {
        return RemoveArrayBlock({type, value}, ArrayBlockOf(block));
    });
    // The looks of the rows below move up with them. When the block held all rows, no row is left
    // that could move up, and the looks stay.
    if (!ofCols && !(reply & kReplyFailed)) Cells().looks.Move({block.row, 0}, -block.rows, 0);
    if (ofRows != ofCols) (ofRows ? minDataSel.col : minDataSel.row) = kEveryIndex;  // they come back as such
    SelectNothing();
    FitAllRows();
    return reply;
}
// Pasted cells go over those that are there, from the first selected one on, and the table grows at its end: all others
// stay in their rows and columns. Only what lies behind selected rows makes room, and behind a place between rows,
// columns or cells. When everything is selected, nothing of it stays.
uint32_t TableControl::PasteOverSelected(const QXDataPtr& pasted) {
    const QXLocalValue cells(ObjGetTDR(this));
    // The copy is made before the undo step and the change, so a value that doesn't fit leaves the
    // table as it was.
    if (!IsArrayOfTexts(cells.type, 2) || QXDataPtr(cells).CopyFrom(pasted)) return kReplyFailed;
    const std::vector<int32_t> sizes = ArraySizes(cells);
    const int32_t rows = DataSize(true), cols = DataSize(false);
    const Block block = objFlags & kShowsSelection ? Selected() : SelectedOrAll();
    const bool isAll = (rows || cols) && block.rows == rows && block.cols == cols;
    const bool isBetween = m_isBetweenCells && !block.rows && !block.cols;
    // A place left by cut cells makes room in both directions, whole rows only downward. A place
    // left by cut columns is known by its kEveryIndex for the rows and makes room to the right.
    const bool movesRows = isBetween || block.cols == cols;
    const bool movesCols = isBetween || (!block.cols && minDataSel.row == kEveryIndex);
    const std::vector<int32_t> start = {block.row, block.col};
    const std::vector<int32_t> end = {movesRows ? block.row + block.rows : rows,
                                      movesCols ? std::min(block.col, cols) : cols};  // what moves begins here
    // Room is made only for what doesn't fit in front of end. With whole rows 1 and 2 of 5
    // selected and 4 rows pasted, end is 3, and 1 + 4 - 3 = 2 rows are inserted. With 1 row pasted
    // none is, and row 2 stays. Pasting 2 rows at a single cell in row 3 of 4 adds 3 + 2 - 4 = 1
    // row at the bottom.
    const std::vector<int32_t> more = {std::max(start[0] + sizes[0] - end[0], 0),
                                       std::max(start[1] + sizes[1] - end[1], 0)};
    KeepForUndo(this);
    const uint32_t reply = ChangeValue([&](UHandle* value, const TDImpPtr& type) {
        QXDataPtr table = {type, value};
        if (isAll) return table.CopyFrom(cells);
        const MgErr err = ResizeArrayAt(table, end, more);
        return err ? err : ReplaceArrayBlock(table, {start, sizes}, cells);
    });
    // Looks move only when rows were pushed down. Rows added at the end have none behind them.
    if (end[0] < rows && !(reply & kReplyFailed)) Cells().looks.Move({end[0], 0}, more[0], 0);
    FitAllRows();
    if (reply & kReplyFailed || !(objFlags & kShowsSelection)) return reply;  // the next copy takes all cells again
    minDataSel = pivotDataSel = {start[0], start[1]};
    maxDataSel = {start[0] + sizes[0] - 1, start[1] + sizes[1] - 1};
    return reply;
}

// The shortcut menu of the table.

void TableControl::SelectMenuCell() {
    if (!(objFlags & kShowsSelection) || !m_menuCell || (m_menuCell->row < 0 && m_menuCell->col < 0)) return;
    const CellIndex at = {std::max(m_menuCell->row, 0), std::max(m_menuCell->col, 0)};  // headers: their first cell
    // A menu opened within the selection leaves it alone, so that its commands reach the whole
    // block.
    if (MarkingOf(at) != TableControlCell::kNone) return;
    // Rows or columns that were cut make room for themselves there.
    const bool ofRows = m_isBetweenCells && minDataSel.col == kEveryIndex;
    const bool ofCols = m_isBetweenCells && minDataSel.row == kEveryIndex;
    minDataSel = pivotDataSel = {ofCols ? kEveryIndex : at.row, ofRows ? kEveryIndex : at.col};
    maxDataSel = {kNoIndex, kNoIndex};
    m_isBetweenCells = false;
}
// Inserts lines with positive numbers and removes them with negative ones. Headers, looks and
// activeCell follow by the same numbers, but only after the array has changed; otherwise they
// would belong to the wrong lines.
uint32_t TableControl::ChangeLines(CellIndex at, int32_t rows, int32_t cols) {
    KeepForUndo(this);
    const uint32_t reply = ChangeValue([&](UHandle* value, const TDImpPtr& type) {
        return ResizeArrayAt({type, value}, {at.row, at.col}, {rows, cols});
    });
    if (reply & kReplyFailed) return reply;
    MoveHeaders(at, rows, cols);
    Cells().looks.Move(at, rows, cols);
    MoveCellIndex(&activeCell, at, rows, cols);
    oUpdate(this, 0);
    return reply;
}

void TableControl::AddMenuOfEditedPanel(ActionRecord& record) {
    constexpr int32_t kVisibleItems = 191;
    AddShortcutSeparator(record);
    {
        const ShortcutSubmenu parts(record, kVisibleItems, kVisibleItemsMenu);
        AddOptions(record, {164, 168, 167, 165, 166, 388, 389});
    }
    AddOptions(record, {160, 243, 384, 385, 386, 387, 395});
    AddDragModes(record);
}
uint32_t TableControl::InternalPopUp(ActionRecord& record) {
    enum : int32_t {
        kEmptyTable = 171,
        kInsertRow = 378,
        kInsertColumn,
        kDeleteRow,
        kDeleteColumn,
        kImage = 1179,
        kDataToClipboard = 1501,
    };
    record.popUp.section++;
    const bool builds = BuildsShortcutMenu(record);
    // The program may have scrolled while the menu was open.
    const CellIndex at = !builds && m_menuCell ? *m_menuCell : CellAt(record.where);
    // Building the menu stores the cell, and carrying out the choice clears it again, so no later
    // menu finds an old one.
    m_menuCell = builds ? std::optional(at) : std::nullopt;
    const int32_t rows = DataSize(true), cols = DataSize(false);
    // The same list enables the items and carries them out, so the two can't disagree. A line may
    // be inserted at index rows or cols, too, which adds it at the end, while deleting needs one
    // that exists. A header has a negative index in one direction and allows only the changes of
    // the other.
    const struct {
        int32_t item, rows, cols;
        bool isPossible;
    } changes[] = {
        {kInsertRow, 1, 0, at.row >= 0 && at.row <= rows},
        {kInsertColumn, 0, 1, at.col >= 0 && at.col <= cols},
        {kDeleteRow, -1, 0, at.row >= 0 && at.row < rows},
        {kDeleteColumn, 0, -1, at.col >= 0 && at.col < cols},
    };
    if (builds) {
        AddShortcutSeparator(record);
        if (PartIsOperable(this)) {
            AddShortcutItem(record, kEmptyTable, rows || cols);
            for (const auto& change : changes) AddShortcutItem(record, change.item, change.isPossible);
        }
        for (const int32_t item : {kDataToClipboard, kImage}) AddShortcutItem(record, item);
        if (record.popUp.phase == kBuildMenu) AddMenuOfEditedPanel(record);
        return 0;
    }
    const int32_t item = ChosenShortcutItem(record);
    if (uint32_t reply; DoOption(item, &reply)) return reply;
    if (item == kDataToClipboard) return CopySelectedText() ? uint32_t{kReplyFailed} : 0;
    if (item == kImage) return ShowExportImageDialog(this), 0;
    // Copying and exporting are done by now. What follows changes the value, so the table must be
    // operable.
    if (!item || !PartIsOperable(this)) return 0;
    const ObjWatcher self(this);
    // The typed text has to be stored while its cell still has its old place, before any line
    // moves.
    uint32_t reply = EndCellEdit();
    if (!self) return reply;
    for (const auto& change : changes)
        if (item == change.item && change.isPossible)
            reply |= ChangeLines(change.rows ? CellIndex{at.row, 0} : CellIndex{0, at.col}, change.rows, change.cols);
    if (item != kEmptyTable) return reply;
    reply |= ChangeValue([](UHandle* value, const TDImpPtr& type) {
        QXDataPtr table = {type, value};
        table.Deflate();
        return table.InitDefault();
    });
    SetFirstInView(true, 0);
    SetFirstInView(false, 0);
    return reply;
}

uint32_t TableControl::Doit(DoitStep at, uint32_t action, ActionRecord& record) {
    const bool isForItself = IsForItself(at);
    const uint16_t key = record.event.input.virtualKey;
    const bool isTab =
        action == kEventAction && IsKey(record.event) && (key == vkFocusForward || key == vkFocusBackward);
    const ObjWatcher self(this);
    // Tab past the last cell in view leads to the row's display, and backward past the first to
    // the column's. GoByTab tries the step on a copy; as long as it stays among the cells, the key
    // goes on to the base class, which starts from the edited cell again.
    if (isForItself && isTab && IsCellEdited() && !PartIsHidden(this, kValueDisplayPart)) {
        CellIndex next = EditedCell();
        if (!GoByTab(key == vkFocusBackward, &next)) {
            const uint32_t stored = EndCellEdit();
            return self ? stored | FocusIndexDisplay(key == vkFocusForward, record) : stored;
        }
    }
    const uint32_t reply = SelectingTable::Doit(at, action, record);
    if (!self || isForItself || record.partID != kValueDisplayPart) return reply;
    if (reply & kReplyValueChanged) {
        SetFirstInView(true, indexPosRow);  // the user has typed into the displays of the first cell's indices
        SetFirstInView(false, indexPosCol);
    }
    // A number typed into these displays only scrolls the table. Its value hasn't changed, so that
    // part of the reply ends here.
    const uint32_t rest = reply & ~uint32_t{kReplyValueChanged};
    return action == kEventAction && reply & kReplyNotTaken ? LeaveIndexDisplay(record.partOrder, rest, record) : rest;
}

// Properties for programs.

static uint32_t ShowsIndices(TableControl* table, PropCall& call) {
    if (call.IsRead()) return call.Give(!PartIsHidden(table, kValueDisplayPart));
    // If the displays already were as the program wants them, nothing is redrawn or reported.
    const bool isNew = ShowHidePart(table, kValueDisplayPart, call.TakeBool());
    return isNew ? uint32_t{kReplyLookChanged | kReplyRedrawn} : 0;
}
static uint32_t SetCell(TableControl* table, MethodCall& call) {
    const QXDataPtr row = ParameterOf(call, 1), col = ParameterOf(call, 2), given = ParameterOf(call, 3);
    if (!row.data || !col.data || !given.data) return call.Fail(kErrBadArg);
    if (FindOwningCollection(table)) return call.Fail(kErrInCollection);
    const CellIndex cell = {row.GetInt32(), col.GetInt32()};
    std::string text;
    // Headers can be set, too, through kHeaderIndex. The upper limit matters because StoreCellText
    // adds 1 to an index and enlarges the array until it holds the cell.
    if (cell.row < kHeaderIndex || cell.col < kHeaderIndex || std::max(cell.row, cell.col) > kLastIndex)
        return call.Fail(kErrBadArg);
    if (const MgErr err = given.GetString(&text)) return call.Fail(err);
    // An unchanged text, or the corner between the headers, gives 0 here, and the call succeeds
    // without a new value.
    const uint32_t reply = table->StoreCellText(cell, text);
    if (reply & kReplyFailed) call.Fail(kErrNoMemory);
    return reply | kReplyRedrawn;
}
uint32_t CellsToClipboard(BaseTable* table, MethodCall& call) {
    return call.Fail(CopyCellsAsText(*table));
}

static constexpr PropRow kRows[] = {
    {0x06338000, By<PropertyAs, kControlValue>, kPropAnyType, kPropStateFlags},
    {0x06338001, By<&BaseTable::CountInViewProperty, false>},
    {0x06338002, By<&BaseTable::CountInViewProperty, true>},
    {0x06338003, By<ShowsIndices>},
    {0x0633800B, 0x0633800C, By<&SelectingTable::SelectionProperty>, kPropAnyType, kPropStateFlags},
    {0x06338015, By<PropertyAs, kControlDefaultValue>, kPropAnyType, kPropStateFlags},
    {0x06338019, By<PropertyAs, kControlSignalValue>, kPropAnyType, kPropStateFlags},
};
// Both numbers for setting a cell lead to the same function, so a change in SetCell concerns the
// callers of either.
static constexpr MethodRow kMethods[] = {
    {kSetCell, By<SetCell>, kMethodForViewers},
    {0x06337C02, RefuseCall<kErrNotSupported>},
    {0x06337C03, By<ExportMethod>},
    {0x06337C04, By<CellsToClipboard>},
    {0x06337C05, RefuseCall<kErrNoSpreadsheet>},
    {kSetCell2, By<SetCell>, kMethodForViewers},
};
static const PropRows gProperties(kTableRefClass, kRows);
static const MethodRows gMethods(kTableRefClass, kMethods);
