// How tables, list boxes and trees react to the mouse and the keys: scrolling, moving the lines between rows and
// columns, and typing into cells.
#include <algorithm>
#include <climits>
#include <cstdlib>

#include "QXManager/TextRecord.h"
#include "controls/TextBoxes.h"
#include "execsupp/TextResults.h"
#include "heapobjs/Above.h"
#include "heapobjs/CoordSystems.h"
#include "heapobjs/DocMods.h"
#include "heapobjs/DoitPaths.h"
#include "heapobjs/FindPart.h"
#include "heapobjs/KeptObjects.h"
#include "heapobjs/LabelEditing.h"
#include "heapobjs/OHExtension.h"
#include "heapobjs/ObjRecipe.h"
#include "heapobjs/ObjWatcher.h"
#include "heapobjs/ObjectQueries.h"
#include "heapobjs/ObjectState.h"
#include "heapobjs/ResizeParts.h"
#include "panel/ObjectTips.h"
#include "panes/BarTracking.h"
#include "qxrt/ScrollBars.h"
#include "tables/BaseTable.h"
#include "tables/Grid.h"
#include "tables/TableUndo.h"
#include "windows/EventQueue.h"
#include "windows/Input.h"

// Turns mouse and key events into scrolling, moved lines and typed text. Mouse picks an action
// from the zone under the pointer and ends the path at this control where it takes the action
// itself; Doit then carries it out, with TrackCells for lines and TakeTextEvent for text. The grid
// has one editor, whose position is kept in the numbers of the grid, so cells pass through ToGrid
// and FromGrid on the way. Storing text may be the end of the table, which is why an ObjWatcher is
// asked before members are used again. An open edit is ended, and its text stored, before another
// cell is opened.
bool BaseTable::IsDivider(CellIndex cell, CellZone zone) const {
    const bool isEdited = HeapTakesAllInput(heap), isOfColumn = zone == kOnRightLine || zone == kOnCorner;
    if (cell.row >= 0 && cell.col >= 0) return false;
    return isOfColumn ? isEdited || tableFlags & kColumnsAreSized : isEdited && zone == kOnBottomLine;
}
// The corner where both headers meet never takes text. Elsewhere a panel that takes all input
// allows every cell, while otherwise the control must be operable and a header needs
// kHeadersAreEdited as well.
bool BaseTable::CanEditCell(CellIndex cell) const {
    const bool isHeader = cell.row < 0 || cell.col < 0;
    if (cell.row < 0 && cell.col < 0) return false;
    if (HeapTakesAllInput(heap)) return true;
    return PartIsOperable(this) && (!isHeader || tableFlags & kHeadersAreEdited);
}

// The text that a tip has shown last, and where.
struct CellTip {
    KeptObject grid;
    // In the numbers of the grid, headers included, because EndOldTip hands it to PlaceOf and
    // GetCellInfo as it is.
    CellIndex cell;
    Rect bounds = {};
    std::string text;
};
// One tip is shared by all tables. It is never deleted, so no destructor runs on it at exit.
static CellTip& gTip = *new CellTip;

// Takes the text by its length, not up to a zero byte. The length must not be negative, since the
// cast would make it a huge count.
static std::string TextOfCell(const BasicCell& cell) {
    return std::string(reinterpret_cast<const char*>(cell.text), size_t(cell.textLength));
}
// The tip stays only while the same cell has the same bounds and the same text. A tip that belongs
// to another grid is left alone.
void BaseTable::EndOldTip() {
    Grid* const grid = GetGrid();
    if (!grid || !gTip.grid.Is(grid)) return;
    Rect bounds;
    // A cell that has no place any more gives null here and so counts as changed.
    const BasicCell* const cell =
        grid->PlaceOf(gTip.cell, &bounds) ? GetCellInfo(gTip.cell.row, gTip.cell.col) : nullptr;
    if (cell && DEqualRect(&bounds, &gTip.bounds) && TextOfCell(*cell) == gTip.text) return;
    gTip = {};
    EndTextTip();
}
static void ShowTipOfCutText(Grid* grid, CellIndex index, Point where) {
    constexpr int32_t kMissing = 2, kMissingBelow = 6;  // pixels that may be cut off while a line can still be read
    Rect bounds, visible, seen;
    if (grid->IsEditing() || !grid->PlaceOf(index, &bounds, &visible)) return;
    BasicCell* const cell = grid->owner->GetCellInfo(index.row, index.col);
    if (!cell || !cell->showsText || cell->textLength < 1) return;
    cell->bounds = bounds;
    const Rect area = cell->TextArea(), text = cell->TextBounds();
    // What counts is the part of the text area that is in view, and the mouse must be over just
    // that part.
    if (!DSectRect(&area, &visible, &seen) || !DPtInRect(PackPoint(where), &seen)) return;
    // With an area in view from 20 to 36, a text from 18 to 42 gets no tip, as 18 + 2 reaches 20
    // and 42 - 6 reaches 36. On the left nothing may be missing, not even one pixel.
    if (text.top + kMissing >= seen.top && text.left >= seen.left && text.right - kMissing <= seen.right &&
        text.bottom - kMissingBelow <= seen.bottom)
        return;
    gTip = {KeptObject(grid), index, bounds, TextOfCell(*cell)};
    ShowTextTip(grid, text, cell->text, cell->textLength, cell->font);
}

// The base class answers first, and a hit test or an answer of 0 is passed on untouched. Past that
// point the action may be replaced by one that this control takes itself.
uint32_t BaseTable::Mouse(const ToolRecord& tool, DoitStep at, ActionRecord& record) {
    constexpr int32_t kIBeam = 11, kColumnLineCursor = 46, kRowLineCursor = 47, kRowsPerNotch = 3;
    const uint32_t action = DDO::Mouse(tool, at, record);
    if (!action || tool.kind == kHitTestTool) return action;
    const auto takeItself = [&](uint32_t answer) {
        EndAtControl(at, this);
        return answer;
    };
    if (action == kWheelAction) {
        // The vertical direction is turned round and tripled: a value of 1 becomes -3, so a first
        // row of 5 goes to 2 in Doit. The horizontal value stays as it is.
        record.scroll = {-record.scroll.vertical * kRowsPerNotch, record.scroll.horizontal};
        return takeItself(kScrollAction);
    }
    Grid* const grid = record.partID == kGridPart ? GetGrid() : nullptr;
    CellIndex cell;
    CellZone zone;
    if (!grid || !grid->CellAt(tool.where, &cell, &zone)) return action;
    // The tip needs the number with headers, and the questions below need the one without them.
    const CellIndex inGrid = cell;
    cell = FromGrid(cell);
    const bool isSized = IsDivider(cell, zone);
    // The mouse only hovers here. The tip comes even when the control can't be operated; the
    // cursor changes only when it can.
    if (tool.kind == kOtherTool && action == kIdleAction) {
        if (!isSized) ShowTipOfCutText(grid, inGrid, tool.where);
        if (!CanOperateForAction(this, kEventAction, record)) return action;
        record.cursor = isSized             ? zone == kOnBottomLine ? kRowLineCursor : kColumnLineCursor
                        : CanEditCell(cell) ? kIBeam
                                            : 0;
        return action;
    }
    if (tool.kind != kPressTool || action != kTrackAction) return action;
    // Asked before CanEditCell, because a header may be editable too and a press on its line must
    // move the line.
    if (isSized) return takeItself(kTrackAction);
    if (!CanEditCell(cell) || zone == kOnSymbol || zone == kOnExpander) return takeItself(kTrackAction);
    record.text = {heap, this, nullptr, 0, 0, 0};
    const Label* const editor = grid->Editor();
    // The text record stays null unless the press is inside the open editor. TakeTextEvent
    // compares it with the editor's record to tell a press on another cell from one that moves the
    // caret.
    if (IsCellEdited() && DPtInRect(PackPoint(tool.where), &editor->bounds)) record.text.record = editor->textRec;
    return takeItself(kEventAction);
}

static void ScrollAcrossTo(BaseTable* table, int32_t pixels) {
    const GridAxis cols = table->Axis(false);
    table->scrollPosH = pixels;
    // IndexAt counts the header, so its size is added and its index taken off again. With a header
    // of 40 and columns of 50 pixels, 60 becomes 100, which is index 2 in the grid and thus column
    // 1. The sum is made in 64 bits and can't overflow.
    table->indexPosCol = cols.IndexAt(int64_t{pixels} + cols.HeaderSize()) - table->HasHeader(true);
    // The open editor has to follow its cell to the new place.
    if (Grid* const grid = table->GetGrid()) grid->FitEditor();
    oUpdate(table, 0);
}

// Whether the user comes back to the cell that he was typing into.
bool BaseTable::GoesOnInCell(const ActionRecord& record) const {
    const Grid* const grid = GetGrid();
    const Label* const editor = grid ? grid->Editor() : nullptr;
    // The event must name the record of the present editor; one that was kept from another editor
    // doesn't reopen the cell. The editor is tested before its record is read.
    return IsKey(record.event) && record.event.input.virtualKey == vkAttrFocus && editor &&
           record.text.record == editor->textRec && CanGoOnInCell(EditedCell()) && !ObjIsHidden(this, true) &&
           !ObjIsDisabled(this, true);
}
// The order matters: coming back to a cell and keys that leave it are handled before the base
// class sees the event, all else after it.
uint32_t BaseTable::Doit(DoitStep at, uint32_t action, ActionRecord& record) {
    constexpr int32_t kPixelsPerNotch = 30;
    const bool isForItself = IsForItself(at);
    const ObjWatcher self(this);
    if (isForItself && action == kEventAction && GoesOnInCell(record)) {
        const uint32_t reply = EditCell(EditedCell());
        // EditCell selects the whole text, so the range that the user had is set again afterwards.
        if (self && IsCellEdited()) SelectTextRange(GetGrid()->Editor(), record.text.start, record.text.end);
        return reply;
    }
    if (isForItself && action == kEventAction && IsKey(record.event) && IsCellEdited()) {
        InputEvent key = record.event.input;
        // Only the copy is changed, so that NextCell sees one code for each key that counts as
        // Return. The event itself stays as it was for the text.
        if (IsReturnKey(record.event)) key.virtualKey = vkReturn;
        CellIndex next = EditedCell();
        const int32_t column = next.col, place = column - indexPosCol;
        if (NextCell(key, &next)) {
            // The old text is stored before the next cell is scrolled to and opened, and the table
            // may be gone after that.
            const uint32_t stored = EndCellEdit();
            if (!self) return stored;
            // A column that is cut off stays so where no bar leads back to the first one.
            const bool isInView = next.col == column && place >= 0 && place < CountInView(false);
            ScrollToCell(next, true);
            // Going down within a column that is in view doesn't scroll sideways unless a
            // horizontal bar shows. A change of column does so in either case.
            if (!isInView || !PartIsHidden(this, kHorizontalBarPart)) ScrollToCell(next, false);
            return stored | EditCellInView(next) | kReplyTrackOn;
        }
        // Reached when NextCell had no use for the key. With kReturnIsText the event stays a
        // Return for the text.
        if (key.virtualKey == vkReturn && !(tableFlags & kReturnIsText))
            record.event.input.virtualKey = vkEnter;  // ends the text
    }
    const uint32_t reply = DDO::Doit(at, action, record);
    // A failed answer of the base class ends other actions, but text events go on, since
    // TakeTextEvent works on that answer.
    if (!self || (reply & kReplyFailed && action != kEventAction)) return reply;
    const bool isBar = record.partID == kHorizontalBarPart || record.partID == kVerticalBarPart;
    if (!isForItself)
        return action == kTrackAction && isBar ? TrackScrollBar(record.partID == kVerticalBarPart, record) : reply;
    switch (action) {
        case kEventAction:
            return TakeTextEvent(record, reply);
        case kTrackAction:
            return TrackCells(record);
        case kScrollAction:
            for (const bool rows : {true, false}) {
                const int32_t by = rows ? record.scroll.vertical : record.scroll.horizontal;
                const BarState bar = StateOfBar(rows);
                const Part* const part = FindPart(this, rows ? kVerticalBarPart : kHorizontalBarPart);
                // With 20 rows and 8 in view the last first row is 12, so 10 + 6 is cut to 12. If
                // a program has scrolled to 15 already, that is the limit instead, and the wheel
                // doesn't jump back.
                const int32_t last = std::max(bar.total - bar.visible, 0);
                // A direction whose bar is missing or hidden doesn't scroll by the wheel either.
                if (!by || !part || part->IsHidden()) continue;
                if (!rows && tableFlags & kScrollsByPixel)
                    ScrollAcrossTo(this, PinBarValue(int64_t{scrollPosH} + int64_t{by} * kPixelsPerNotch, bar));
                else
                    SetFirstInView(rows, std::clamp(FirstInView(rows) + by, 0, std::max(last, FirstInView(rows))));
            }
            return reply | kReplyRedrawn;
        default:
            return reply;
    }
}

// The bar is looked up and its state read only after the typed text is stored, because storing can
// change both or end the table.
uint32_t BaseTable::TrackScrollBar(bool vertical, ActionRecord& record) {
    constexpr int32_t kPixelsPerStep = 10;
    const ObjWatcher self(this);
    const uint32_t stored = record.event.what == weMouseDown && IsCellEdited() ? EndCellEdit() : 0;
    Part* const bar = self ? FindPart(this, vertical ? kVerticalBarPart : kHorizontalBarPart) : nullptr;
    if (!bar) return stored;
    const BarState at = StateOfBar(vertical);
    const bool byPixel = !vertical && tableFlags & kScrollsByPixel;
    int32_t wanted;
    // A page leaves one row or column of the old view: 8 in view give 7. By pixels the whole width
    // is used, and the least page is 1. The wanted position is read only when the call answers
    // true.
    if (!FollowScrollBar(bar, at, vertical, byPixel ? kPixelsPerStep : 1, std::max(at.visible - !byPixel, 1), record,
                         &wanted))
        return stored;
    if (wanted != at.value && byPixel) {
        ScrollAcrossTo(this, wanted);
    } else if (wanted != at.value) {
        SetFirstInView(vertical, wanted);
    }
    return stored | kReplyTrackOn;
}

// The line that the user drags, and how far from it the mouse was pressed.
static struct {
    // Set at the press and read by each later step of the same drag, in numbers without headers.
    CellIndex cell;
    bool isOfRow;
    int32_t size, offset;  // size: before dragging
} gDivider;

// The press only picks the line and remembers the sizes; the later events of the drag change them.
uint32_t BaseTable::TrackCells(ActionRecord& record) {
    constexpr uint32_t kSizesChanged = 0x80000100;
    Grid* const grid = GetGrid();
    if (!grid) return kReplyFailed;
    const int32_t event = record.event.what;
    if (event == weMouseDown) {
        CellZone zone;
        grid->CellAt(record.where, &gDivider.cell, &zone);
        gDivider.cell = FromGrid(gDivider.cell);
        // No line was hit, so nothing has been kept for undo and the answer is 0.
        if (!IsDivider(gDivider.cell, zone)) return 0;
        gDivider.isOfRow = zone == kOnBottomLine;
        const CellLook look = Cells().looks.At(gDivider.isOfRow ? ItemOfCell({gDivider.cell.row, kEveryIndex})
                                                                : CellIndex{kEveryIndex, gDivider.cell.col});
        gDivider.size = gDivider.isOfRow ? look.height : look.width;
        // The offset keeps the line from jumping: a press at 130 on a width of 50 gives 80, and
        // the mouse at 145 then makes the width 65.
        gDivider.offset = (gDivider.isOfRow ? record.where.v : record.where.h) - gDivider.size;
        // Has to come before the first change of size, or undo would keep a changed table.
        KeepForUndo(this);
        SetHeapDocMod(heap, kSizesChanged);
        return kReplyTrackOn;
    }
    const bool ofAll = record.event.input.modifiers & kShiftModifier;
    int32_t size = (gDivider.isOfRow ? record.where.v : record.where.h) - gDivider.offset;
    // A list box keeps the size while the mouse is beside it, or where a column would vanish.
    const bool isInPlace = size > 1 && DPtInRect(PackPoint(record.where), &grid->bounds);
    if (!isInPlace && ObjIsKindOf(this, kBaseListboxClass)) size = gDivider.size;
    const int32_t dragged = gDivider.isOfRow ? gDivider.cell.row : gDivider.cell.col;
    // With Shift this class answers kEveryIndex for both ends, so the loop runs once and sets all
    // lines together.
    const SizedLines lines = ofAll ? LinesSizedWith(dragged, gDivider.isOfRow) : SizedLines{dragged, dragged};
    // An aborted drag sets no further size and only ends the tracking.
    for (int32_t line = lines.first; event != weAbortTrack && line <= lines.last; line++) {
        CellLook look;
        if (gDivider.isOfRow) {
            // kEveryIndex is no real row and so isn't looked up as an item.
            look.cells.row = line == kEveryIndex ? line : ItemOfCell({line, 0}).row;
            look.attributes = kCellHeight;
            look.height = size;
        } else {
            look.cells.col = line;
            look.attributes = kCellWidth;
            look.width = size;
        }
        SetCellLook(look);
    }
    const bool isOver = event == weMouseUp || event == weAbortTrack;
    return isOver ? kReplyLookChanged : uint32_t{kReplyLookChanged | kReplyTrackOn};
}

// Typing.

bool BaseTable::IsCellEdited() const {
    // Both must hold: the grid has its editor open, and the label itself is being edited.
    const Grid* const grid = GetGrid();
    return grid && grid->IsEditing() && LabelIsEdited(grid->Editor());
}
// The grid keeps this position after the editor has closed, so ask IsCellEdited when it matters
// whether someone types.
CellIndex BaseTable::EditedCell() const {
    const Grid* const grid = GetGrid();
    return grid ? FromGrid({grid->labelPosRow, grid->labelPosCol}) : CellIndex{};
}
static uint32_t StoreTypedText(BaseTable* table, CellIndex cell, const std::string& text) {
    if (!ShowNewestValue(table)) return 0;  // the text goes into what the program has written last
    // The item and the old text are taken before the store, which may change both; undo needs them
    // as they were.
    const CellIndex item = table->ItemOfCell(cell);
    const std::string old = table->CellText(cell);
    const ObjWatcher lives(table);
    const uint32_t reply = table->StoreCellText(cell, text);
    if (reply & kReplyFailed) WBeep();
    if (lives && reply & kReplyLookChanged) KeepTextForUndo(table, item, old);
    return reply;
}
// Answers 0 when nothing was open or the text is unchanged, so merely visiting a cell stores
// nothing.
uint32_t BaseTable::EndCellEdit() {
    Grid* const grid = GetGrid();
    if (!grid || !grid->IsEditing()) return 0;
    const CellIndex cell = EditedCell();
    const std::string text(TextOf(grid->Editor()->GetText()));
    const bool isTyped = grid->Editor()->objFlags & kTextHasChanged;
    // Cell, text and changed flag were copied above because the editor closes here. It closes
    // first, so storing doesn't run with an open editor.
    grid->EndEdit();
    return isTyped ? StoreTypedText(this, cell, text) : 0;
}

// Opens a cell for typing; the keys go there from now on.
uint32_t BaseTable::EditCell(CellIndex cell) {
    for (const bool rows : {true, false}) ScrollToCell(cell, rows);
    return EditCellInView(cell);
}
// The cell must be in view already. Without a press the whole text is selected; 0 means that the
// grid refused to open the cell.
uint32_t BaseTable::EditCellInView(CellIndex cell, ActionRecord* press) {
    Grid* const grid = GetGrid();
    if (!grid) return kReplyFailed;
    if (!grid->BeginEdit(ToGrid(cell))) return 0;
    Label* const editor = grid->Editor();
    if (!press) {
        SelectTextRange(editor, 0, INT_MAX);
        return kReplyTrackOn;
    }
    // Ties the press to this editor before the label handles it, with an empty range where the
    // mouse is.
    press->text.record = editor->textRec;
    press->text.start = press->text.end = TPointToOffset(editor->textRec, press->where);
    return LabelPartDoit(this, editor, kGridPart, *press, 0);
}

uint32_t BaseTable::LocateObject(ObjRecipe& place) {
    std::vector<int64_t>& indices = place.indices;
    // The lower end is -1 when the matching header is shown: ten rows below column headers allow
    // -1 to 9. Rows ask for the column headers, and columns for the row headers.
    const auto isThere = [&](int64_t index, bool rows) { return index >= -HasHeader(!rows) && index < DataSize(rows); };
    if (indices.size() < 2 || !isThere(indices[0], true) || !isThere(indices[1], false)) return 0;
    const CellIndex cell = {int32_t(indices[0]), int32_t(indices[1])};
    // Takes its two numbers off the front, so that only the rest of the recipe remains.
    indices.erase(indices.begin(), indices.begin() + 2);
    const ObjWatcher self(this);
    if (IsCellEdited()) EndCellEdit();
    // Answers 2 when the cell is open for typing and 1 when it was only scrolled to; 0 means no
    // such cell, or that the table has gone.
    if (self && CanEditCell(cell)) return EditCell(cell) & kReplyTrackOn ? 2 : 1;
    for (const bool rows : {true, false})
        if (self) ScrollToCell(cell, rows);
    return self ? 1 : 0;
}

uint32_t BaseTable::TakeTextEvent(ActionRecord& record, uint32_t reply) {
    Grid* const grid = GetGrid();
    Label* const editor = grid ? grid->Editor() : nullptr;
    if (!editor) return reply;
    const ObjWatcher self(this);
    const bool isPressedAnew = record.event.what == weMouseDown && record.text.record != editor->textRec;
    if (isPressedAnew) {
        // A press on another cell stores the old text first. The grid may be used again only once
        // the watcher has confirmed the table.
        reply |= EndCellEdit();
        CellIndex cell;
        CellZone zone;
        if (!self || !grid->CellAt(record.where, &cell, &zone)) return reply;
        return reply | EditCellInView(FromGrid(cell), &record);
    }
    if (!grid->IsEditing()) return reply;
    grid->FitEditor();  // the cell may have got a new text since it was drawn
    reply = LabelPartDoit(this, editor, kGridPart, record, reply);
    if (!self) return reply;
    if (reply & kReplyTextEdited) {
        // Asked before the store, which may change whether the text is active.
        const bool goesOn = TIsActive(editor->textRec);
        const CellIndex cell = EditedCell();
        reply =
            (reply & ~uint32_t{kReplyTextEdited}) | StoreTypedText(this, cell, std::string(TextOf(editor->GetText())));
        if (self && !goesOn) grid->EndEdit();
    } else if (!TIsActive(editor->textRec)) {
        // The text is no longer active and nothing is to be stored, so the editor just closes.
        grid->EndEdit();
    } else {
        Rect place;
        const CellIndex cell = EditedCell();
        // True when the cell has been scrolled out of view but may still be typed into; typing
        // then brings it back.
        const bool isAway = !grid->PlaceOf(ToGrid(cell), &place) && CanGoOnInCell(cell);
        for (const bool rows : {true, false})
            if (isAway && reply & kReplyTyped) ScrollToCell(cell, rows);  // the user sees what he types
        grid->FitEditor();
    }
    return reply;
}
// Here no key leads to another cell, so all of them go to the text until a derived class says
// otherwise.
bool BaseTable::NextCell(const InputEvent&, CellIndex*) const {
    return false;
}
