// Properties of tables, list boxes and trees, which programs read and change. Each of the five kinds has numbers of its
// own for the same properties.
#include <algorithm>
#include <climits>

#include "QXManager/Colors.h"
#include "QXManager/TextRecord.h"
#include "heapobjs/Above.h"
#include "heapobjs/CoordSystems.h"
#include "heapobjs/DocMods.h"
#include "heapobjs/FindPart.h"
#include "heapobjs/ObjWatcher.h"
#include "heapobjs/ObjectProperties.h"
#include "heapobjs/PartProperties.h"
#include "heapobjs/ResizeParts.h"
#include "heapobjs/TextProperties.h"
#include "qxrt/Errors.h"
#include "tables/BaseTable.h"
#include "tables/DigitalTable.h"
#include "tables/Grid.h"
#include "tables/TableRows.h"
#include "tdcore/QXDataPtr.h"

// Connects the properties of tables, list boxes and trees with the programs that read and write
// them. Rows of kRows tie a handler to the numbers that the five kinds use, and a handler asks the
// PropCall whether it reads or writes. Cell properties work on activeCell, which a program sets
// beforehand and in which kEveryIndex stands for all rows or columns. Changed looks mostly go
// through Store, which names the attributes to take over; fonts go straight to the looks. Cells
// and program values are converted by CellOfValue and CellToValue, and CellAtPoint is offered as a
// method at the end.
CellIndex CellOfValue(const QXDataPtr& value) {
    // Only the upper end is limited here; callers deal with negative numbers themselves.
    const auto index = [](const QXDataPtr& number) { return std::min(number.GetInt32(), kLastIndex); };
    if (!value.data) return {};
    // A plain number is a row, and the column is then 0. A cluster must have exactly two elements,
    // or the default cell is the answer.
    if (!value.type.IsCluster()) return {index(value), 0};
    if (value.ArrayElementCount() != 2) return {};
    return {index(value.Element(0)), index(value.Element(1))};
}
// The counterpart of CellOfValue: a plain number gets only the row, and a value without data or
// with another count of elements stays untouched.
void CellToValue(CellIndex cell, QXDataPtr value) {
    if (!value.data) return;
    if (!value.type.IsCluster()) return value.SetInt32(cell.row);
    if (value.ArrayElementCount() != 2) return;
    value.Element(0).SetInt32(cell.row);
    value.Element(1).SetInt32(cell.col);
}

uint32_t BaseTable::CountInViewProperty(bool rows, PropCall& call) {
    // A program can't ask for less than one row or column; 0 and negative counts become 1.
    if (!call.IsRead()) return SetCountInView(rows, std::max(call.TakeInt32(), 1));
    const uint32_t flags = tableFlags;
    tableFlags &= ~uint32_t{kScrollsByPixel};  // counts as if the first column were seen whole
    const int32_t count = CountInView(rows);
    // Put back before the answer is given, because the flag is the lasting setting of the table
    // and was cleared only for the count.
    tableFlags = flags;
    return call.Give(count);
}

// The cell into which the user types, or would type.
uint32_t BaseTable::EditPositionProperty(bool onlyNow, PropCall& call) {
    Grid* const grid = GetGrid();
    if (!grid) return call.Fail(kErrNoPart);
    if (call.IsRead()) {
        const CellIndex none = {kEveryIndex, kEveryIndex};
        // With onlyNow a program reads kEveryIndex twice while nobody types. Otherwise it gets the
        // last position, which the grid keeps.
        CellToValue(onlyNow && !IsCellEdited() ? none : EditedCell(), call.Value());
        return 0;
    }
    CellIndex cell = CellOfValue(call.Value());
    if (cell.row == kEveryIndex) {  // as programs read it while nobody types
        if (IsCellEdited()) FinishKeyFocusEdit(heap);
        return kReplyRedrawn;
    }
    // A cluster may name a header row, while the plain number of a list box starts at 0. The
    // column may be a header in both cases.
    cell = {std::max(cell.row, call.Value().type.IsCluster() ? kHeaderIndex : 0), std::max(cell.col, kHeaderIndex)};
    // The limit is the count itself, so one place past the end is allowed: ten rows take 0 to 10.
    if (ObjClassId(this) == kDigitalTableClass)  // nobody can type beyond these cells
        cell = {std::clamp(cell.row, 0, DataSize(true)), std::min(cell.col, DataSize(false))};
    // Nobody types, so only the position is noted, in the numbers of the grid. Reading the
    // property gives it back, but no cell is opened.
    if (!IsCellEdited()) {
        const CellIndex place = ToGrid(cell);
        grid->labelPosRow = place.row;
        grid->labelPosCol = place.col;
        return 0;
    }
    // The same cell stays open with what has been typed; its text is just selected.
    if (cell == EditedCell()) {
        TSetSelection(grid->Editor()->textRec, 0, INT_MAX);
        return 0;
    }
    const ObjWatcher self(this);
    // Storing may be the end of the table, so the new cell is opened only when the watcher still
    // finds it.
    const uint32_t stored = EndCellEdit();
    return self ? stored | EditCell(cell) | kReplyRedrawn : stored;
}

// For changes to the whole table: asks for all of it to be drawn anew and answers that its look
// has changed.
uint32_t Redrawn(BaseTable* table) {
    oUpdate(table, 0);
    return kReplyLookChanged | kReplyRedrawn;
}
static uint32_t BarShows(BaseTable* table, bool isVertical, PropCall& call) {
    if (!call.IsRead()) return table->ShowScrollBar(isVertical, call.TakeBool());
    return call.Give(!PartIsHidden(table, isVertical ? kVerticalBarPart : kHorizontalBarPart));
}
// One handler for all on and off properties. The bit is in tableFlags or objFlags, and isInverted
// is for bits that mean off: with kNoRowLines clear, a program reads true.
static uint32_t Flag(BaseTable* table, bool ofTable, uint32_t bit, bool isInverted, PropCall& call) {
    uint32_t& word = ofTable ? table->tableFlags : table->objFlags;
    const bool now = bool(word & bit) != isInverted;
    if (call.IsRead()) return call.Give(now);
    // Writing the present value changes and redraws nothing. Past this line the bit is known to
    // differ, so flipping it is enough.
    if (call.TakeBool() == now) return 0;
    // The edited cell is taken before the flip, as showing a header shifts the numbers of the
    // grid. Row 0 has grid row 0 without column headers and 1 with them; the position is written
    // anew below, so typing stays in its cell.
    Grid* const grid = table->IsCellEdited() ? table->GetGrid() : nullptr;
    const CellIndex edited = table->EditedCell();
    word ^= bit;
    if (grid) grid->labelPosRow = table->ToGrid(edited).row, grid->labelPosCol = table->ToGrid(edited).col;
    // Object flags decide on headers, which take room from the cells, so the bars are laid out
    // again.
    if (!ofTable) table->LayoutScrollBars();
    if (ofTable && bit == BaseTable::kRowsFitText) table->FitAllRows();
    return Redrawn(table);
}
static uint32_t FirstInView(BaseTable* table, PropCall& call) {
    if (call.IsRead()) return CellToValue({table->indexPosRow, table->indexPosCol}, call.Value()), 0;
    const CellIndex first = CellOfValue(call.Value());
    // Both numbers are checked before either is used, so a bad column doesn't leave the rows
    // scrolled.
    if (first.row < 0 || first.col < 0) return call.Fail(kErrBadValue);
    table->SetFirstInView(true, first.row);
    table->SetFirstInView(false, first.col);
    return kReplyRedrawn;
}
// The pointer to a member picks the row or the column headers, so both properties share this code.
static uint32_t HeaderTexts(BaseTable* table, std::vector<std::string> TableCells::*headers, PropCall& call) {
    std::vector<std::string>& texts = table->Cells().*headers;
    if (call.IsRead()) return call.Fail(TextsToArray(texts, call.Value()));
    const UHandle* const given = call.Array(&TDImpPtr::IsString, sizeof(UHandle));
    // The call holds the error already, and the old texts stay.
    if (call.error) return 0;
    texts = TextsOfArray(given ? *given : nullptr);
    // A new header text may need a higher row.
    table->FitAllRows();
    return Redrawn(table);
}
static uint32_t ActiveCell(BaseTable* table, PropCall& call) {
    if (call.IsRead()) return CellToValue(table->activeCell, call.Value()), 0;
    const CellIndex cell = CellOfValue(call.Value());
    // Numbers below kEveryIndex are raised to it, so a program can choose all cells but can't
    // produce the value that HasGone looks for.
    table->activeCell = {std::max(cell.row, kEveryIndex), std::max(cell.col, kEveryIndex)};
    return 0;
}
static uint32_t SelectionColor(BaseTable* table, PropCall& call) {
    if (call.IsRead()) return call.Give(int32_t(table->selectionColor));
    const uint32_t color = uint32_t(call.TakeInt32());
    // The color is tested before it is stored, so a bad value leaves the old one.
    if (!IsPenColor(color)) return call.Fail(kErrBadValue);
    table->selectionColor = color;
    return Redrawn(table);
}
static uint32_t AreaPlace(BaseTable* table, PropPair which, PropCall& call) {
    const Grid* const grid = table->GetGrid();
    if (!grid) return call.Fail(kErrNoPart);
    // The place of the cells alone, not of the whole control. The pair argument tells whether a
    // program gets both numbers or one of them.
    const Rect area = grid->CellArea();
    return GivePair(call, which, area.left, area.top);
}
static uint32_t AreaSize(BaseTable* table, PropPair which, PropCall& call) {
    const Grid* const grid = table->GetGrid();
    if (!grid) return call.Fail(kErrNoPart);
    const Rect area = grid->CellArea();
    return GivePair(call, which, RectWidth(&area), RectHeight(&area));
}
static uint32_t CellPlace(BaseTable* table, PropPair which, PropCall& call) {
    const Grid* const grid = table->GetGrid();
    Rect bounds = {};
    // The active cell is kept as an item, so it is turned into the cell that shows it and then
    // into grid numbers. Without a grid the place is 0, 0.
    if (grid) grid->PlaceOf(table->ToGrid(table->CellOfItem(table->activeCell)), &bounds);
    return GivePair(call, which, bounds.left, bounds.top);
}

// Properties of the active cell, or of the row, the column or all cells that it stands for.

static constexpr CellIndex kAllCells = {kEveryIndex, kEveryIndex};

// A row below kEveryIndex marks an active cell that no longer exists. Reading still goes on, and a
// write ends without an error.
static bool HasGone(CellIndex cell, const PropCall& call) {  // then nothing is written
    return !call.IsRead() && cell.row < kEveryIndex;
}
// Only the fields named in attributes are meant to be taken over, so the other fields of the look
// may be old.
static uint32_t Store(BaseTable* table, CellLook look, uint32_t attributes) {
    look.attributes = attributes;
    table->SetCellLook(look);
    return kReplyLookChanged | kReplyRedrawn;
}
static uint32_t CellColor(BaseTable* table, bool isText, PropCall& call) {
    constexpr uint32_t kColorChanged = 0x80000200;
    if (HasGone(table->activeCell, call)) return 0;
    CellLook look = table->Cells().looks.At(table->activeCell);
    // Refers to the local copy; the table changes only when Store is called.
    uint32_t& its = isText ? look.textColor : look.backColor;
    if (call.IsRead()) return call.Give(int32_t(its));
    const uint32_t color = uint32_t(call.TakeInt32());
    // A background may be kNoColor, but a text may not.
    if (!IsPenColor(color) || (isText && color == kNoColor)) return call.Fail(kErrBadValue);
    its = color;
    SetHeapDocMod(table->heap, kColorChanged);
    return Store(table, look, isText ? kCellTextColor : kCellBackColor);
}
// The size of a cell without its lines, as programs know it; isOuter: with the lines.
static uint32_t CellSize(BaseTable* table, bool isOuter, PropPair which, PropCall& call) {
    const CellIndex cell = table->activeCell;
    if (HasGone(cell, call)) return 0;
    const CellLooks& looks = table->Cells().looks;
    CellLook look = looks.At(cell);
    const bool isTable = ObjClassId(table) == kTableControlClass;
    // What a line takes: nothing for outer sizes, 3 pixels at the headers of a table control, 1
    // elsewhere. A header column stored as 50 therefore reads as 47, or as 50 with its lines.
    const auto lineOf = [&](int32_t index) { return isOuter ? 0 : isTable && index == kHeaderIndex ? 3 : 1; };
    const int32_t lineV = lineOf(cell.row), lineH = lineOf(cell.col);
    // Width belongs to the whole column and height to the whole row, so each is looked up with
    // kEveryIndex in the other direction.
    int32_t width = looks.At({kEveryIndex, cell.col}).width - lineH;
    int32_t height = looks.At({cell.row, kEveryIndex}).height - lineV;
    if (call.IsRead()) return GivePair(call, which, width, height);
    const int32_t oldWidth = width, oldHeight = height;
    // May replace just one of the two numbers. Comparing with the old ones below keeps the other
    // from being stored again.
    TakePair(call, which, &width, &height);
    uint32_t reply = 0;
    const auto setWidth = [&](int32_t col) {
        look.cells = {kEveryIndex, col};
        // Adds the line that was taken off for reading, so 47 is stored as 50 again. The sum is
        // kept within 16 bits.
        look.width = PinnedAdd16(width, lineOf(col));
        reply |= Store(table, look, kCellWidth);
    };
    const auto setHeight = [&](int32_t row) {
        look.cells = {row, kEveryIndex};
        look.height = PinnedAdd16(height, lineOf(row));
        reply |= Store(table, look, kCellHeight);
    };
    if (width != oldWidth) {
        // All columns are set first and the header afterwards, or its own size would be
        // overwritten. In a table control 60 is stored as 61 for the columns and as 63 for the
        // header, and both read as 60.
        setWidth(cell.col);
        if (isTable && cell.col == kEveryIndex) setWidth(kHeaderIndex);  // the line of headers is thicker
    }
    if (height != oldHeight) {
        setHeight(cell.row);
        if (isTable && cell.row == kEveryIndex) setHeight(kHeaderIndex);
    }
    return reply;
}
static uint32_t CellFont(BaseTable* table, bool ofAll, int32_t attribute, PropCall& call) {
    constexpr uint32_t kFontChanged = 0x80000400;
    // Some kinds have a single font for all cells and ignore the active one.
    const CellIndex cell = ofAll ? kAllCells : table->activeCell;
    if (HasGone(cell, call)) return 0;
    CellLooks& looks = table->Cells().looks;
    CellLook look = looks.At(cell);
    if (call.IsRead()) return call.Fail(FontToPropValue(look.font, look.textColor, attribute, call.Value()));
    FontChange change;
    if (!call.prop->data) return 0;
    // The value is parsed before anything is changed, so a bad one leaves font and color as they
    // were.
    if (const MgErr err = ParseFontValue(call.Value(), attribute, &change)) return call.Fail(err);
    if (change.change) looks.SetFont(cell, change);
    SetHeapDocMod(table->heap, kFontChanged);
    if (change.hasColor) {
        // The copy still has the font from before SetFont, which does no harm because Store names
        // the text color alone.
        look.textColor = change.color;
        Store(table, look, kCellTextColor);
    }
    // FitRow wants the row as it is shown, so the item is turned back into a cell.
    table->FitRow(table->CellOfItem(cell).row);
    return Redrawn(table);
}
static uint32_t CellJustification(BaseTable* table, bool ofAll, PropCall& call) {
    constexpr uint32_t kJustification = kAlignRight | kAlignCenter;
    const CellIndex cell = ofAll ? kAllCells : table->activeCell;
    if (HasGone(cell, call)) return 0;
    CellLook look = table->Cells().looks.At(cell);
    if (call.IsRead()) return call.Give(JustifyModeToDiagVal(look.textMode));
    const int32_t mode = DiagValToJustifyMode(call.TakeInt32());
    // A negative mode means that the program's number stands for no alignment.
    if (mode < 0) return call.Fail(kErrBadValue);
    const uint32_t now = look.textMode;
    // Only the two alignment bits are replaced; the rest of the text mode stays.
    look.textMode = (now & ~kJustification) | (uint32_t(mode) & kJustification);
    return look.textMode == now ? 0 : Store(table, look, kCellTextMode);
}

// These are the first numbers of the five kinds, in the order of the columns below; a plain 0
// means that a kind lacks the property. A count after the numbers reserves that many in a row: for
// tables the cell place takes 0x23 to 0x25, the font 0x26 to 0x2D, and the alignment follows at
// 0x2E. A new row must not overlap such a range. Trees number the parts of their cell sizes in
// another order and so have separate rows for them.
static constexpr uint32_t kL = kListboxIds, kT = kTableIds, kM = kMulticolumnIds, kD = kDigitalIds, kR = kTreeIds,
                          kReadLook = kPropLookFlags | kPropReadOnlyFlag;
// clang-format off
static constexpr TableRow kRows[] = {
    {By<BarShows, true>, {kL + 5, kT + 4, kM + 7, kD + 5, kR + 1}},
    {By<BarShows, false>, {0, kT + 5, kM + 8, kD + 6, kR + 2}},
    {By<Flag, false, BaseTable::kShowsRowHeaders, false>, {0, kT + 6, kM + 0x31, kD + 7, kR + 0x3F}},
    {By<Flag, false, BaseTable::kShowsColumnHeaders, false>, {kL + 0x23, kT + 7, kM + 0xB, kD + 8, kR + 5}},
    {By<SelectionColor>, {kL + 0x26, kT + 8, kM + 0x14, kD + 0xE, kR + 8}},
    {By<&BaseTable::EditPositionProperty, false>, {kL + 0x21, kT + 9, kM + 0x30, kD + 0xB, kR + 0x3E}, 1, kPropStateFlags},
    {By<&BaseTable::EditPositionProperty, true>, {kL + 0x35, kT + 0x31, kM + 0x3C, kD + 0x27, kR + 0x4C}, 1, kPropStateFlags},
    {By<FirstInView>, {0, kT + 0xA, kM + 0xC, kD + 0xA, 0}, 1, kPropStateFlags},
    {By<HeaderTexts, &TableCells::rowHeaders>, {0, kT + 0xD, kM + 0x32, 0, kR + 0x40}},
    {By<HeaderTexts, &TableCells::columnHeaders>, {0, kT + 0xE, kM + 5, 0, kR + 0}},
    {By<ActiveCell>, {0, kT + 0xF, kM + 0xE, kD + 0x12, 0}, 1, kPropStateFlags},
    {By<CellColor, true>, {0, kT + 0x10, kM + 0xF, kD + 0x13, kR + 0x15}},
    {By<CellColor, false>, {kL + 0x2E, kT + 0x11, kM + 0x10, kD + 0x14, kR + 0x14}},
    {By<CellSize, false>, {0, kT + 0x12, kM + 0x11, 0, 0}, 3},
    {By<CellSize, false, kWholePair>, {0, 0, 0, 0, kR + 0x16}},
    {By<CellSize, false, kFirstOfPair>, {0, 0, 0, 0, kR + 0x18}},
    {By<CellSize, false, kSecondOfPair>, {kL + 0x2A, 0, 0, 0, kR + 0x17}},
    {By<CellSize, true, kWholePair>, {0, 0, 0, 0, kR + 0x25}},
    {By<CellSize, true, kFirstOfPair>, {0, 0, 0, 0, kR + 0x27}},
    {By<CellSize, true, kSecondOfPair>, {0, 0, 0, 0, kR + 0x26}},
    {By<Flag, true, BaseTable::kRowsFitText, false>, {kL + 0x28, kT + 0x16, kM + 0x15, 0, kR + 6}},
    {By<Flag, true, BaseTable::kScrollsByPixel, false>, {0, kT + 0x17, kM + 0x16, 0, 0}},
    {By<Flag, true, BaseTable::kReturnIsText, false>, {kL + 0x27, kT + 0x18, kM + 0x17, 0, kR + 7}},
    {By<Flag, true, BaseTable::kNoRowLines, true>, {kL + 0x2F, kT + 0x2F, kM + 0x36, 0, kR + 0x22}},
    {By<Flag, true, BaseTable::kNoColumnLines, true>, {0, kT + 0x30, kM + 0x35, 0, kR + 0x21}},
    {By<PartSizeProperty, kFramePart, 0>, {kL + 0xD, kT + 0x1A, kM + 0x19, kD + 2, kR + 0x28}, 3},
    {By<AreaPlace>, {kL + 0x10, kT + 0x1D, kM + 0x1C, kD + 0x16, kR + 0x2B}, 3, kReadLook},
    {By<AreaSize>, {kL + 0x13, kT + 0x20, kM + 0x1F, kD + 0x19, kR + 0x2E}, 3, kReadLook},
    {By<CellPlace>, {kL + 0x2B, kT + 0x23, kM + 0x22, kD + 0x1C, kR + 0x31}, 3, kReadLook},
    {By<CellFont, false>, {kL + 0x16, kT + 0x26, kM + 0x25, 0, kR + 0x34}, 8},
    {By<CellFont, true>, {0, 0, 0, kD + 0x1F, 0}, 8},
    {By<CellJustification, false>, {kL + 0x36, kT + 0x2E, kM + 0x2D, 0, kR + 0x3C}},
    {By<CellJustification, true>, {kL + 0x1E, 0, 0, 0, 0}},
};
// clang-format on
static const TableProperties<kRows> gProperties;

// Tells which cell lies at a point. Parameters: the point, the cell, whether there is one; for list boxes also whether
// the point is on the symbol.
static uint32_t CellAtPoint(BaseTable* table, MethodCall& call) {
    constexpr int32_t kPoint = 1, kCell = 2, kIsInCell = 3, kIsOnSymbol = 4;
    Grid* const grid = table->GetGrid();
    const QXDataPtr point = ParameterOf(call, kPoint);
    // The first three parameters are required, so the count must be above 3; the one for the
    // symbol may be left out.
    if (!grid || call.count <= kIsInCell || !point.data) return call.Fail(kErrBadArg);
    if (!point.type.IsCluster() || point.ArrayElementCount() != 2) return call.Fail(kErrBadArg);
    const Point where = PointIn(table, point);
    CellIndex cell;
    CellZone zone;
    const bool isInCell = grid->CellAt(where, &cell, &zone);
    // Where no cell lies, the program gets kEveryIndex for row and column. Otherwise the number is
    // one without headers, so a header is negative.
    CellToValue(isInCell ? table->FromGrid(cell) : kAllCells, ParameterOf(call, kCell));
    // Results that the caller left without data are skipped and cause no error.
    if (QXDataPtr value = ParameterOf(call, kIsInCell); value.data) value.SetInt32(isInCell);
    if (QXDataPtr value = ParameterOf(call, kIsOnSymbol); value.data) value.SetInt32(zone == kOnSymbol);
    return 0;
}
// The kinds share one function but have a method number each.
static constexpr MethodRow kListboxMethods[] = {{0x06337000, By<CellAtPoint>}};
static constexpr MethodRow kTableMethods[] = {{0x06337C01, By<CellAtPoint>}};
static constexpr MethodRow kMulticolumnMethods[] = {{0x18D99402, By<CellAtPoint>}};
static constexpr MethodRow kDigitalMethods[] = {{0x7494BC00, By<CellAtPoint>}};
// Ties the method tables to the classes of references that programs hold. Trees get no entry here.
static const MethodRows gListboxMethods(kListboxRefClass, kListboxMethods),
    gTableMethods(kTableRefClass, kTableMethods), gMulticolumnMethods(kMulticolumnListboxRefClass, kMulticolumnMethods),
    gDigitalMethods(kDigitalTableRefClass, kDigitalMethods);
