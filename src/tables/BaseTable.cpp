/*
 * Loads, copies, scrolls, sizes and draws what tables and listboxes have in common. Looks and
 * header texts live in cells; the position lives in indexPosRow, indexPosCol and scrollPosH, which
 * SetFirstInView changes. Scrolling measures with GridAxis and asks the grid which region of data
 * is visible. LayoutScrollBars gives the grid the room that the shown bars leave, so it has to
 * follow a change of size or of a bar. The table counts data from 0, but the axes and regions of
 * the grid count headers too, hence the additions of HasHeader.
 */
#include "tables/BaseTable.h"

#include <algorithm>
#include <climits>
#include <cstring>

#include "QXManager/Fonts.h"
#include "QXManager/ScrollBars.h"
#include "QXManager/TextRecord.h"
#include "heapobjs/Blinking.h"
#include "heapobjs/DocMods.h"
#include "heapobjs/FindPart.h"
#include "heapobjs/HeapLoad.h"
#include "heapobjs/HeapObjSaveTable.h"
#include "heapobjs/OHExtension.h"
#include "heapobjs/ObjectDrawing.h"
#include "heapobjs/ObjectQueries.h"
#include "heapobjs/ObjectState.h"
#include "heapobjs/PanelState.h"
#include "heapobjs/ResizeParts.h"
#include "heapobjs/Templates.h"
#include "heapobjs/TypedValues.h"
#include "qxrt/Time.h"
#include "saveload/ObjectLoaders.h"
#include "tables/Grid.h"
#include "tdcore/QXDataPtr.h"
#include "tdcore/SharedTDs.h"
#include "tdcore/TDArray.h"

// The classes from which those of objects derive.
static const HeapClass kBaseClasses[] = {
    {kBaseTableClass, "Base Table Control", kDDOClass, sizeof(BaseTable), FourCC("DDO "), nullptr, nullptr},
    {kBaseListboxClass, "Base Listbox Control", kBaseTableClass, sizeof(BaseTable), FourCC("DDO "), nullptr, nullptr},
};
// The table class is registered first, because the listbox class derives from it. The variable is
// there only to make this happen during static initialization.
[[maybe_unused]] static const bool gBaseClassesAreKnown =
    (RegisterHeapClass(&kBaseClasses[0]), RegisterHeapClass(&kBaseClasses[1]), true);

// Fields.

static const SaveField kFields[] = {
    Saved<&BaseTable::tableFlags>("tableFlags", kSaveInt32),
    Saved<&BaseTable::tdOffset>("tdOffset", kSaveInt32),
    Saved<&BaseTable::indexPosRow>("indexPosRow", kSaveInt32),
    Saved<&BaseTable::indexPosCol>("indexPosCol", kSaveInt32),
    Saved<&BaseTable::scrollPosV>("scrollPosV", kSaveInt32),
    Saved<&BaseTable::scrollPosH>("scrollPosH", kSaveInt32),
    Saved<&BaseTable::selectionColor>("selectionColor", kSaveColor),
    Saved<&BaseTable::borderColor>("borderColor", kSaveColor),
    SavedByClass("attributeList"),
    SavedByClass("rowHeaders"),
    SavedByClass("columnHeaders"),
    SavedByClass("activeCell"),
};
const HeapObjSaveTable& BaseTable::Table() {
    static const HeapObjSaveTable table(kFields, &DDO::Table());
    return table;
}

// Made at the first call, so a null cells is a normal state. The reference holds until Dispose.
TableCells& BaseTable::Cells() {
    if (!cells) cells = new TableCells;
    return *cells;
}

SaveLoadErr LoadCellIndex(LoadFormat& reader, CellIndex* index) {
    static const SLTag kItems[] = {{0, "row"}, {1, "col"}, kEndOfTags};
    struct Loader final : ISpecificObjectLoader {
        explicit Loader(CellIndex& to) : ISpecificObjectLoader(nullptr, 0, kItems), index(to) {}
        SaveLoadErr LoadItem(LoadFormat& from, const SLTag& item) override {
            return from.ReadInt32(item.id ? &index.col : &index.row);
        }
        CellIndex& index;
    };
    return Loader(*index).Load(reader);
}

bool IsArrayOfTexts(const TDImpPtr& type, uint32_t dimensions) {
    const TDRead<TDArrayImp> array(type);
    return array && array->NumDims() == dimensions && array->Elt().IsString();
}
// A null array gives no texts. A null element gives an empty text, so that those behind it keep
// their index.
std::vector<std::string> TextsOfArray(UHandle array) {
    std::vector<std::string> out;
    const int32_t count = array ? *reinterpret_cast<const int32_t*>(*array) : 0;
    // The elements start one pointer size into the block, not right behind the count: with
    // pointers of 8 bytes, 4 bytes of padding follow the 4 of the count.
    const auto* const elements = array ? reinterpret_cast<const LStrHandle*>(*array + sizeof(void*)) : nullptr;
    for (int32_t i = 0; i < count; i++) {
        const LStrHandle text = elements[i];
        out.emplace_back(text ? reinterpret_cast<const char*>((*text)->str) : "", text ? size_t((*text)->cnt) : 0);
    }
    return out;
}
// Without data there is nothing to fill, which counts as success. When a text can't be set, the
// array already has its new size and the texts before that one.
MgErr TextsToArray(const std::vector<std::string>& texts, QXDataPtr value) {
    if (!value.data) return kErrNone;
    if (const MgErr err = value.SetArraySize(int32_t(texts.size()))) return err;
    for (size_t i = 0; i < texts.size(); i++)
        if (const MgErr err = value.Element(int32_t(i)).SetString(texts[i])) return err;
    return kErrNone;
}

SaveLoadErr BaseTable::LoadObjectData(HeapLoad& load, const SLTag& tag, const SaveField& field) {
    constexpr uint32_t kWidePositions = 0x08002061;
    switch (tag.id) {
        case SaveTag("attributeList"):
            return Cells().looks.Load(load);
        case SaveTag("activeCell"):
            if (SaveLoadErr err = LoadCellIndex(load.reader, &activeCell)) return err;
            activeCell = {std::clamp(activeCell.row, kEveryIndex, kLastIndex),
                          std::clamp(activeCell.col, kEveryIndex, kLastIndex)};
            return kSLDone;
        case SaveTag("rowHeaders"):
        case SaveTag("columnHeaders"): {
            const TDImpPtr type = MakeArrayTD(1, GetStringTDR());
            UHandle array = nullptr;
            const SaveLoadErr err = Load1DArray(load.reader, GetStringTDR(), &array);
            if (!err)
                (tag.id == SaveTag("rowHeaders") ? Cells().rowHeaders : Cells().columnHeaders) = TextsOfArray(array);
            // Frees the array after success and failure alike; TextsOfArray has copied the texts
            // by then.
            type.DeflateDataEx(&array, true);
            return err;
        }
        case SaveTag("scrollPosV"):
        case SaveTag("scrollPosH"): {
            // Files older than kWidePositions hold 16 bits here, so reading the field with its
            // usual 32 would run into the data behind it.
            if (load.version >= kWidePositions) return DDO::LoadObjectData(load, tag, field);
            int16_t position;
            if (SaveLoadErr err = load.reader.ReadInt16(&position)) return err;
            (tag.id == SaveTag("scrollPosV") ? scrollPosV : scrollPosH) = position;
            return kSLDone;
        }
        default:
            return DDO::LoadObjectData(load, tag, field);
    }
}
MgErr BaseTable::EndLoadData(HeapLoad& load) {
    // Files may hold numbers that are no index: a first row of -5 becomes 0 here, before anything
    // measures with it.
    indexPosRow = std::clamp(indexPosRow, 0, kLastIndex);
    indexPosCol = std::clamp(indexPosCol, 0, kLastIndex);
    scrollPosH = std::max(scrollPosH, 0);
    return DDO::EndLoadData(load);
}
MgErr BaseTable::Dispose(int32_t mode) {
    delete std::exchange(cells, nullptr);
    return DDO::Dispose(mode);
}
MgErr BaseTable::CompleteCopy(BasicObject* source, int32_t mode) {
    // At this point the pointer still leads to the cells of the source. It is taken out first,
    // since after a failed DDO::CompleteCopy this object's Dispose would otherwise delete cells
    // that it doesn't own.
    const TableCells* const its = std::exchange(cells, nullptr);
    if (const MgErr err = DDO::CompleteCopy(source, mode)) return err;
    if (its) cells = new TableCells(*its);
    return kErrNone;
}

// A template has: u32 flags | its two colours | i32 how many looks follow, of 40 bytes each:
// i32 row, column, height, width, text mode, glyph | two colours | u32 which font: 1 system, 2 dialogs | u32 attributes
BasicObject* BaseTable::Init(Point place, int16_t templateId) {
    if (!DDO::Init(place, templateId)) return nullptr;
    ObjTemplate from(FourCC("BTbl"), templateId);
    if (!from) return nullptr;
    tableFlags = from.Data().ReadUInt32();
    selectionColor = from.ReadColor();
    borderColor = from.ReadColor();
    activeCell = {};
    const int32_t count = from.Data().ReadInt32();
    for (int32_t i = 0; i < count && !from.Data().Status(); i++) {
        CellLook look;
        // Items in braces are evaluated from left to right, so the row is read before the column.
        // Arguments of a function call would have no such fixed order.
        look.cells = {from.Data().ReadInt32(), from.Data().ReadInt32()};
        look.height = from.Data().ReadInt32();
        look.width = from.Data().ReadInt32();
        look.textMode = from.Data().ReadUInt32();
        look.glyph = from.Data().ReadInt32();
        look.textColor = from.ReadColor();
        look.backColor = from.ReadColor();
        from.Data().ReadUInt32();
        look.attributes = from.Data().ReadUInt32();
        // A look that the template doesn't hold completely is dropped, and the same status then
        // ends the loop.
        if (!from.Data().Status()) Cells().looks.Set(look);
    }
    return LayoutScrollBars() & kReplyFailed ? nullptr : this;
}

void BaseTable::FillPlainCell(BasicCell& cell, CellIndex index) const {
    const CellLook look = Cells().looks.At(index);
    cell.index = ToGrid(index);
    cell.height = look.height;
    cell.width = look.width;
    cell.font = look.font;
    cell.textColor = look.textColor;
    cell.backColor = look.backColor;
    cell.textMode = look.textMode | 0x2;
    // The first number is 0 when the flag turns these lines off, 2 for headers, whose index is
    // negative, and 1 for other cells.
    cell.bottomLine = {tableFlags & kNoRowLines ? 0 : index.row < 0 ? 2 : 1, borderColor};
    cell.rightLine = {tableFlags & kNoColumnLines ? 0 : index.col < 0 ? 2 : 1, borderColor};
}

Grid* BaseTable::GetGrid() const {
    Part* const part = FindPart(this, kGridPart);
    return ObjIsKindOf(part, kGridClass) ? static_cast<Grid*>(part) : nullptr;
}

// Scrolling.

bool BaseTable::GetScrollPosition(int32_t* right, int32_t* down) {
    const GridAxis rows = Axis(true), cols = Axis(false);
    // The distance in pixels from the start of the data to the row or column that is first in
    // view. With a header, index 3 is number 4 of the axis; if that starts at 68 and the headers
    // take 20, the offset is 48. The limit lets two such offsets be added without overflow.
    const auto offset = [](const GridAxis& axis, int32_t index, bool hasHeader) {
        return int32_t(std::min<int64_t>(axis.Start(index + hasHeader) - axis.HeaderSize(), INT_MAX / 2));
    };
    *down = offset(rows, indexPosRow, HasHeader(false));
    *right = tableFlags & kScrollsByPixel ? scrollPosH : offset(cols, indexPosCol, HasHeader(true));
    return true;
}
void BaseTable::SetFirstInView(bool rows, int32_t index) {
    index = std::clamp(index, 0, kLastIndex);
    if (rows) {
        indexPosRow = index;
    } else {
        const GridAxis cols = Axis(false);
        indexPosCol = index;
        // Kept in step with indexPosCol, so that a table that scrolls by pixel begins with the
        // same column.
        scrollPosH = int32_t(std::min<int64_t>(cols.Start(index + HasHeader(true)) - cols.HeaderSize(), INT_MAX / 2));
    }
    if (Grid* const grid = GetGrid()) grid->FitEditor();
    EndOldTip();
    oUpdate(this, 0);
}
// The first row or column from which another one can be seen whole.
static int32_t FirstToSee(const GridAxis& axis, int32_t header, int32_t index, int32_t room) {
    // For rows of 20, no header, a room of 50 and index 5, the end is 120. Position 70 lies in row
    // 3, which starts at 60 and would be cut off, so row 4 is the answer. A row larger than the
    // room would push the result past itself; the minimum then returns the row.
    const int64_t end = axis.Start(index + header + 1);
    int32_t first = axis.IndexAt(end - room) - header;
    if (axis.Start(first + header) < end - room) first++;
    return std::min(first, index);
}
void BaseTable::ScrollToCell(CellIndex cell, bool rows) {
    Grid* const grid = GetGrid();
    if (!grid) return;
    const GridRegions regions = grid->Regions(grid->CellArea());
    const GridRegion* const data = regions.Data();
    const int32_t wanted = rows ? cell.row : cell.col, header = HasHeader(!rows);
    if (!data || wanted < 0) return;
    const GridAxis axis = Axis(rows);
    const int32_t first = (rows ? data->first.row : data->first.col) - header;
    const int32_t room = rows ? RectHeight(&data->rect) : RectWidth(&data->rect);
    // Holds for the first one as well, since scrolling by pixel may have cut off its beginning.
    if (wanted <= first) return SetFirstInView(rows, wanted);
    // The far edge of the cell is already within the room, so nothing moves.
    if (axis.Start(wanted + header + 1) - axis.Start(first + header) <= room) return;
    SetFirstInView(rows, FirstToSee(axis, header, wanted, room));
}
void BaseTable::ScrollBackToRows() {
    const Grid* const grid = GetGrid();
    const GridRegions regions = grid ? grid->Regions(grid->CellArea()) : GridRegions();
    const GridRegion* const data = regions.Data();
    if (!data) return;
    // Without rows the index is -1, and so the result is -1 or less; SetFirstInView then raises it
    // to 0.
    const int32_t last = FirstToSee(Axis(true), HasHeader(false), DataSize(true) - 1, RectHeight(&data->rect));
    if (indexPosRow > last) SetFirstInView(true, last);
}
int32_t BaseTable::CountInView(bool rows) const {
    const Grid* const grid = GetGrid();
    const GridRegions regions = grid ? grid->Regions(grid->CellArea()) : GridRegions();
    const GridRegion* const data = regions.Data();
    if (!data) return 0;
    return rows ? data->last.row - data->first.row + 1 : data->last.col - data->first.col + 1;
}

int32_t BaseTable::CountWholeInView(bool rows) const {
    const Grid* const grid = GetGrid();
    const GridRegions regions = grid ? grid->Regions(grid->CellArea()) : GridRegions();
    const GridRegion* const data = regions.Data();
    if (!data) return 1;
    const GridAxis axis = Axis(rows);
    const int32_t first = rows ? data->first.row : data->first.col, last = rows ? data->last.row : data->last.col;
    const int32_t room = rows ? RectHeight(&data->rect) : RectWidth(&data->rect);
    // The last row or column counts only when it fits: rows 3 to 7 of 20 pixels each need 100, so
    // a room of 90 gives 4 and a room of 100 gives 5. The result is at least 1, even if a single
    // row is larger than the room.
    const bool isCutOff = axis.Start(last + 1) - axis.Start(first) > room;
    return std::max(last - first + !isCutOff, 1);
}
void BaseTable::ScrollNearEdge(Point where, bool rows, uint32_t* sinceMs) {
    constexpr int32_t kEdge = 10;
    constexpr uint32_t kStepMs = 100, kWaitMs = 400;
    // One time for columns and one for rows, shared by all tables, so a step across doesn't delay
    // a step down.
    static uint32_t lastStepMs[2];
    const Grid* const grid = GetGrid();
    const Part* const frame = FindPart(this, kFramePart);
    if (!grid || !DPtInRect(PackPoint(where), frame ? &frame->bounds : &bounds)) return;
    const Rect& all = grid->bounds;
    // The distance is negative when the pointer is outside the grid but still in the frame; that
    // counts as near, too.
    const bool isBefore = rows ? where.v - all.top < kEdge : where.h - all.left < kEdge;
    const bool isBehind = rows ? all.bottom - where.v < kEdge : all.right - where.h < kEdge;
    // In a grid so small that the pointer is near both edges, neither direction wins and nothing
    // scrolls.
    const bool isNear = isBefore != isBehind;
    // Notes when the pointer came near the edge, and forgets it when the pointer leaves. If it
    // comes at 1000, the first step is possible at 1400 and the next at 1500. Callers that pass
    // null get no wait, just the pause between steps.
    if (sinceMs && (!isNear || !*sinceMs)) *sinceMs = isNear ? MilliSecs() : 0;
    if (!isNear || MilliSecs() - lastStepMs[rows] < kStepMs || (sinceMs && MilliSecs() - *sinceMs < kWaitMs)) return;
    // The end is never before the present position. A table that is scrolled beyond its usual end
    // therefore doesn't jump back; it can only step towards the start.
    const int32_t first = FirstInView(rows), last = std::max(LastFirstInView(rows), first);
    const int32_t next = std::clamp(first + (isBefore ? -1 : 1), 0, last);
    if (next == first) return;
    lastStepMs[rows] = MilliSecs();
    SetFirstInView(rows, next);
}

static int32_t CountWithHeaders(const BaseTable* table, bool rows) {
    const TableCells& cells = table->Cells();
    // There may be more header texts than data, and the user can scroll to those as well.
    return std::max(table->DataSize(rows), int32_t((rows ? cells.rowHeaders : cells.columnHeaders).size()));
}
// Tables have an empty row and column behind the last. The row shows whole where the user may type into it.
int32_t BaseTable::LastFirstInView(bool rows) const {
    // Take 100 rows of which 11 show, the last one cut off. A listbox gives 100 - 10 = 90, a table
    // with typing behind its rows 101 - 10 = 91, and another table 101 - 11 = 90. With few rows
    // the result may be below 0, so callers raise it to the first in view.
    const int32_t count = CountWithHeaders(this, rows);
    if (ObjIsKindOf(this, kBaseListboxClass)) return count - CountWholeInView(rows);
    return count + 1 - (rows && CanEditCell({count, 0}) ? CountWholeInView(rows) : CountInView(rows));
}
BarState BaseTable::StateOfBar(bool vertical) const {
    const int32_t first = FirstInView(vertical), count = CountWithHeaders(this, vertical);
    if (!vertical && tableFlags & kScrollsByPixel) {
        const Grid* const grid = GetGrid();
        const Rect area = grid ? grid->CellArea() : Rect{};
        // In this mode all three numbers are pixels without the headers, and the total ends with
        // the last column, not with the empty one behind it.
        const GridAxis cols = Axis(false);
        return {scrollPosH, std::max(RectWidth(&area) - cols.HeaderSize(), 1),
                int32_t(std::min<int64_t>(cols.Start(count + HasHeader(true)) - cols.HeaderSize(), INT_MAX / 2))};
    }
    // The total is chosen so that total minus visible is the last position. With a last position
    // of 90 and 11 visible it is 101; a table already at 95 gets 106, so its value stays in range.
    // The sum is made in 64 bits, since it can exceed an int32_t.
    const int32_t visible = CountInView(vertical);
    return {first, visible,
            int32_t(std::min<int64_t>(int64_t{std::max(LastFirstInView(vertical), first)} + visible, INT_MAX))};
}

// The bars lie along the edges of the room between the frame and the cells, and meet in a corner.
uint32_t BaseTable::LayoutScrollBars() {
    Part* const across = FindPart(this, kHorizontalBarPart);
    Part* const upright = FindPart(this, kVerticalBarPart);
    Part* const corner = FindPart(this, kInnerFramePart);
    Grid* const grid = GetGrid();
    if (!across || !upright || !grid) return kReplyFailed;
    Rect h = across->bounds, v = upright->bounds, cellsRect = grid->bounds;
    h.top = int16_t(h.bottom - gScrollBarSizes.v);
    v.left = int16_t(v.right - gScrollBarSizes.h);
    // A hidden bar leaves its strip to the cells and to the other bar. With h.bottom at 200 and
    // bars of 16, the cells end at 184 beside a shown bar and at 200 beside a hidden one.
    const int16_t bottom = across->IsHidden() ? h.bottom : h.top, right = upright->IsHidden() ? v.right : v.left;
    const Rect square = {h.top, v.left, h.bottom, v.right};
    v.bottom = bottom;
    h.right = right;
    cellsRect.bottom = bottom;
    cellsRect.right = right;
    across->Size(&h, 0);
    upright->Size(&v, 0);
    const uint32_t reply = grid->Size(&cellsRect, 0);
    if (corner) {
        corner->Size(&square, 0);
        // The corner is empty room only where both bars show; with one bar, that bar reaches into
        // it.
        const bool shows = !across->IsHidden() && !upright->IsHidden();
        corner->objFlags = shows ? corner->objFlags & ~uint32_t{kObjHidden} : corner->objFlags | kObjHidden;
    }
    grid->FitEditor();
    return reply & kReplyFailed ? uint32_t{kReplyFailed} : 0;
}
uint32_t BaseTable::ShowScrollBar(bool vertical, bool show) {
    Part* const bar = FindPart(this, vertical ? kVerticalBarPart : kHorizontalBarPart);
    if (!bar) {
        DbgMsg(kDWarn) << "Necessary table part not found when trying to show/hide table scrollbar";
        return kReplyFailed;
    }
    // Hidden and show are opposites, so when they differ the bar is already as wanted. Below this
    // line the flag is known to be wrong, and flipping it is enough.
    if (bar->IsHidden() != show) return 0;
    bar->objFlags ^= kObjHidden;
    const uint32_t reply = LayoutScrollBars();
    oUpdate(this, 0);
    return reply | kReplyLookChanged | kReplyRedrawn;
}
uint32_t BaseTable::Size(const Rect* r, int32_t changedPart) {
    // The layout comes second, because it starts from the bounds that the bars and the grid have
    // after DDO::Size.
    const uint32_t reply = DDO::Size(r, changedPart);
    return reply & kReplyFailed || !GetGrid() ? reply : reply | LayoutScrollBars();
}

uint32_t BaseTable::SetCountInView(bool rows, int32_t count) {
    constexpr int64_t kLargest = 16000;
    Part* const frame = FindPart(this, kFramePart);
    Grid* const grid = GetGrid();
    if (!frame || !grid) return kReplyFailed;
    const GridAxis axis = Axis(rows);
    const int32_t first = FirstInView(rows) + HasHeader(!rows);
    // Rows and columns may differ in size, so the sum begins at the first one in view. Headers of
    // 20 and five rows of 16 from there need 100 pixels.
    int64_t size = axis.HeaderSize() + axis.Start(first + std::clamp<int32_t>(count, 1, kLargest)) - axis.Start(first);
    size = std::clamp<int64_t>(size, 5, kLargest);
    Rect place = frame->bounds;
    const Rect area = grid->CellArea();
    const int32_t more = int32_t(size) - (rows ? RectHeight(&area) : RectWidth(&area));
    int16_t& edge = rows ? place.bottom : place.right;
    // Only the difference goes to the frame: cells that have 84 pixels and need 100 move the edge
    // by 16, and whatever lies between frame and cells keeps its size.
    edge = PinnedAdd16(edge, more);
    // Asked for before the change and again after it, so that both the old and the new place are
    // drawn.
    oUpdate(this, 0);
    const Rect old = frame->bounds;
    if (frame->Size(&place, 0) & kReplyFailed) return kReplyFailed;
    gPanelState.lastRect = old;
    const uint32_t reply = Size(nullptr, kFramePart);
    oUpdate(this, 0);
    return reply & kReplyFailed ? reply : uint32_t{kReplyLookChanged | kReplyRedrawn | kReplyResized};
}

// Heights.

void BaseTable::SetCellLook(const CellLook& look) {
    Cells().looks.Set(look);
    oUpdate(this, 0);
}
int32_t BaseTable::RoomForText(CellIndex cell, const std::string& text) {
    const bool isAboveDoubleLine = cell.row == kHeaderIndex && IsKindOf(kTableControlClass);
    // Makes 3 for a usual row with lines and 1 without them. For the header row of a table control
    // it is 3 + 1 + 2 = 6 with lines and 1 + 2 = 3 without.
    const int32_t margin = (tableFlags & kNoRowLines ? 1 : 3 + isAboveDoubleLine) + 2 * isAboveDoubleLine;
    const auto* const bytes = reinterpret_cast<const uint8_t*>(text.data());
    const int32_t font = Cells().looks.At(ItemOfCell(cell)).font;
    return std::max(MeasureCellText(bytes, int32_t(text.size()), font).v, LeastTextHeight()) + margin;
}
// Expects the index of an item, as ItemOfCell gives it, which need not be that of the row. The
// attributes name the height alone, so the fonts and colors of the row stay.
void BaseTable::SetRowHeight(int32_t item, int32_t height) {
    CellLook look;
    look.cells = {item, kEveryIndex};
    look.attributes = kCellHeight;
    look.height = height;
    SetCellLook(look);
}
void BaseTable::FitRow(int32_t row) {
    if (!(tableFlags & kRowsFitText)) return;
    // An index below kHeaderIndex stands for all rows. FitAllRows itself passes kHeaderIndex or
    // more, so the two don't call each other without end.
    if (row < kHeaderIndex) return FitAllRows();
    const CellLooks& looks = Cells().looks;
    int32_t height = 0;
    const auto raise = [&](CellIndex cell, const std::string& text) {
        height = std::max(height, RoomForText(cell, text));
    };
    const int32_t item = ItemOfCell({row, 0}).row;
    // A font that is set for this row or for all rows asks for the height of one line, even if its
    // cells are empty.
    for (const CellLook& look : looks.List())
        if (look.attributes & kCellFont && (look.cells.row == item || look.cells.row == kEveryIndex))
            raise({row, look.cells.col}, {});
    // The header row is as long as the list of its texts, other rows are as long as the data.
    // Starting at kHeaderIndex includes the text of the row header.
    const int32_t count = row == kHeaderIndex ? int32_t(Cells().columnHeaders.size()) : DataSize(false);
    for (int32_t col = kHeaderIndex; col < count; col++) {
        const std::string text = CellText({row, col});
        if (HasLineEnd(reinterpret_cast<const uint8_t*>(text.data()), int32_t(text.size()))) raise({row, col}, text);
    }
    // A height of 0 means that no look sets a font and no text has a line end; the row then stays
    // as it is. Setting the height changes the list of looks, so it waits until the loop over them
    // is over.
    if (height && height != looks.At({item, kEveryIndex}).height) SetRowHeight(item, height);
}
void BaseTable::FitAllRows() {
    if (!(tableFlags & kRowsFitText)) return;
    const int32_t rows = DataSize(true);
    int32_t count = rows;
    // Without columns rows need no room, whatever their number: only headers and earlier heights matter.
    if (!DataSize(false)) {
        // With 1000000 rows and 3 row headers, the last loop visits the header row and 3 others.
        // Later rows are fitted here only if a look gives them a height.
        count = std::min(count, int32_t(Cells().rowHeaders.size()));
        const std::vector<CellLook> looks = Cells().looks.List();  // a copy, since fitting changes the list
        for (const CellLook& look : looks)
            if (look.attributes & kCellHeight && look.cells.row >= count && look.cells.row < rows)
                FitRow(look.cells.row);
    }
    for (int32_t row = kHeaderIndex; row < count; row++) FitRow(row);
}

// Makes rows higher whose texts couldn't be read, since the fonts are larger here than where the panel was saved.
uint32_t BaseTable::Message(int32_t code, ObjMessage& message) {
    constexpr int32_t kMissing = 4, kMargin = 3;  // a line can be read when so many pixels are cut off
    constexpr int32_t kLeast = 10;                // lower rows hold no texts, but colors
    const uint32_t reply = DDO::Message(code, message);
    if (code != kFontsMessage || reply & kReplyEndsMessage) return reply;
    const std::vector<CellLook> looks = Cells().looks.List();  // a copy, since setting heights changes the list
    const auto letter = [&](const CellLook& look) {
        const int32_t line = look.cells.row == kHeaderIndex && IsKindOf(kTableControlClass) ? 3 : 0;  // the thick one
        return MeasureCellText(nullptr, 0, Cells().looks.At(look.cells).font).v + line;
    };
    // If a letter needs 16 pixels, heights of 10 and 11 are too low and become 19, while 12 stays.
    const auto isTooLow = [&](const CellLook& look) {
        return look.attributes & kCellHeight && look.height >= kLeast && look.height < letter(look) - kMissing;
    };
    if (std::none_of(looks.begin(), looks.end(), isTooLow)) return reply;
    // Heights that were fine are set again, too. If all rows go from 11 to 19, a later look that
    // gives row 3 a height of 40 would be lost without this.
    for (CellLook look : looks) {  // in their order: the height of all rows replaces earlier ones
        if (!(look.attributes & kCellHeight)) continue;
        if (isTooLow(look)) look.height = letter(look) + kMargin;
        // Narrows the look to its height, so that setting it again leaves fonts and colors alone.
        look.attributes = kCellHeight;
        SetCellLook(look);
    }
    FitAllRows();
    return reply;
}

// Drawing.

void BaseTable::DrawTableParts(int32_t state) {
    // A return in this function ends the work on one object; the walk goes on with the next one.
    ForEachPartFromBack([&](BasicObject* object) {
        if (object->IsHidden() && !gPanelState.drawEverything) return;
        const auto* const part = object->IsKindOf(kPartClass) ? static_cast<const Part*>(object) : nullptr;
        const int32_t id = part ? part->partID : 0;
        if (id == kHorizontalBarPart || id == kVerticalBarPart) {
            const bool vertical = id == kVerticalBarPart;
            // The state is worked out anew at each drawing, so after scrolling an update of the
            // table is enough to move the bars.
            const BarState at = StateOfBar(vertical);
            return DrawSBar(&part->bounds, at.value, at.visible, at.total, nullptr, nullptr, vertical, 0);
        }
        // Index displays show a value that the table supplies; other parts are drawn with null
        // data.
        const void* const data = id == kValueDisplayPart ? DataOfIndexDisplay(part) : nullptr;
        DrawPart(this, const_cast<void*>(data), object, state);
    });
}
void BaseTable::Draw(void*, int32_t mode) {
    if (ObjIsHidden(this, true) && !gPanelState.drawEverything) return;
    DrawTableParts(ObjBlinkDrawState(this, CheckDrawState(heap, mode)));
    // Comes last, so that the marks lie over the parts.
    DrawMarks();
}
