// What programs ask of tables, list boxes and trees, and change. Each of the five kinds has numbers of its own for the
// same properties.
#include <algorithm>
#include <climits>
#include <iterator>

#include "QXManager/Colors.h"
#include "QXManager/TextRecord.h"
#include "heapobjs/CoordSystems.h"
#include "heapobjs/DocMods.h"
#include "heapobjs/FindPart.h"
#include "heapobjs/PartProperties.h"
#include "heapobjs/PropCall.h"
#include "heapobjs/ResizeParts.h"
#include "heapobjs/TextProperties.h"
#include "qxrt/Errors.h"
#include "tables/BaseTable.h"
#include "tables/DigitalTable.h"
#include "tables/Grid.h"
#include "tdcore/QXDataPtr.h"

CellIndex CellOfValue(const QXDataPtr& value) {
    const auto index = [](const QXDataPtr& number) { return std::min(number.GetInt32(), kLastIndex); };
    if (!value.data) return {};
    if (!value.type.IsCluster()) return {index(value), 0};
    if (value.ArrayElementCount() != 2) return {};
    return {index(value.Element(0)), index(value.Element(1))};
}
void CellToValue(CellIndex cell, QXDataPtr value) {
    if (!value.data) return;
    if (!value.type.IsCluster()) return value.SetInt32(cell.row);
    if (value.ArrayElementCount() != 2) return;
    value.Element(0).SetInt32(cell.row);
    value.Element(1).SetInt32(cell.col);
}

namespace {

enum What {
    kVerticalBar_,
    kHorizontalBar_,
    kRowHeadersShow,
    kColumnHeadersShow,
    kSelectionColor,
    kEditPosition,
    kEditPositionNow,
    kFirstInView,
    kRowHeaderTexts,
    kColumnHeaderTexts,
    kActiveCell,
    kCellTextColors,
    kCellBackground,
    kCellSizes,       // both, width, height
    kCellOuterSizes,  // the same with the line, for trees
    kFitsText,
    kByPixel,
    kReturnIsTyped,
    kRowLines,
    kColumnLines,
    kFrameSize,
    kAreaPlace,
    kAreaSize,
    kCellPlace,
    kCellFonts,
    kAllFonts,
    kCellJustification,
    kAllJustification,
};
struct Entry {
    What what;
    uint32_t count;   // consecutive numbers
    uint32_t ids[5];  // of list boxes, tables, multicolumn list boxes, digital tables, trees; 0: they don't have it
};
constexpr uint32_t kListbox = 0x06337400, kTable = 0x06338000, kMulticolumn = 0x18D99000, kDigital = 0x7494C000,
                   kTree = 0x756A3C00;
constexpr Entry kEntries[] = {
    {kVerticalBar_, 1, {kListbox + 5, kTable + 4, kMulticolumn + 7, kDigital + 5, kTree + 1}},
    {kHorizontalBar_, 1, {0, kTable + 5, kMulticolumn + 8, kDigital + 6, kTree + 2}},
    {kRowHeadersShow, 1, {0, kTable + 6, kMulticolumn + 0x31, kDigital + 7, kTree + 0x3F}},
    {kColumnHeadersShow, 1, {kListbox + 0x23, kTable + 7, kMulticolumn + 0xB, kDigital + 8, kTree + 5}},
    {kSelectionColor, 1, {kListbox + 0x26, kTable + 8, kMulticolumn + 0x14, kDigital + 0xE, kTree + 8}},
    {kEditPosition, 1, {kListbox + 0x21, kTable + 9, kMulticolumn + 0x30, kDigital + 0xB, kTree + 0x3E}},
    {kEditPositionNow, 1, {kListbox + 0x35, kTable + 0x31, kMulticolumn + 0x3C, kDigital + 0x27, kTree + 0x4C}},
    {kFirstInView, 1, {0, kTable + 0xA, kMulticolumn + 0xC, kDigital + 0xA, 0}},
    {kRowHeaderTexts, 1, {0, kTable + 0xD, kMulticolumn + 0x32, 0, kTree + 0x40}},
    {kColumnHeaderTexts, 1, {0, kTable + 0xE, kMulticolumn + 5, 0, kTree + 0}},
    {kActiveCell, 1, {0, kTable + 0xF, kMulticolumn + 0xE, kDigital + 0x12, 0}},
    {kCellTextColors, 1, {0, kTable + 0x10, kMulticolumn + 0xF, kDigital + 0x13, kTree + 0x15}},
    {kCellBackground, 1, {kListbox + 0x2E, kTable + 0x11, kMulticolumn + 0x10, kDigital + 0x14, kTree + 0x14}},
    {kCellSizes, 3, {0, kTable + 0x12, kMulticolumn + 0x11, 0, 0}},
    {kFitsText, 1, {kListbox + 0x28, kTable + 0x16, kMulticolumn + 0x15, 0, kTree + 6}},
    {kByPixel, 1, {0, kTable + 0x17, kMulticolumn + 0x16, 0, 0}},
    {kReturnIsTyped, 1, {kListbox + 0x27, kTable + 0x18, kMulticolumn + 0x17, 0, kTree + 7}},
    {kRowLines, 1, {kListbox + 0x2F, kTable + 0x2F, kMulticolumn + 0x36, 0, kTree + 0x22}},
    {kColumnLines, 1, {0, kTable + 0x30, kMulticolumn + 0x35, 0, kTree + 0x21}},
    {kFrameSize, 3, {kListbox + 0xD, kTable + 0x1A, kMulticolumn + 0x19, kDigital + 2, kTree + 0x28}},
    {kAreaPlace, 3, {kListbox + 0x10, kTable + 0x1D, kMulticolumn + 0x1C, kDigital + 0x16, kTree + 0x2B}},
    {kAreaSize, 3, {kListbox + 0x13, kTable + 0x20, kMulticolumn + 0x1F, kDigital + 0x19, kTree + 0x2E}},
    {kCellPlace, 3, {kListbox + 0x2B, kTable + 0x23, kMulticolumn + 0x22, kDigital + 0x1C, kTree + 0x31}},
    {kCellFonts, 8, {kListbox + 0x16, kTable + 0x26, kMulticolumn + 0x25, 0, kTree + 0x34}},
    {kAllFonts, 8, {0, 0, 0, kDigital + 0x1F, 0}},
    {kCellJustification, 1, {kListbox + 0x36, kTable + 0x2E, kMulticolumn + 0x2D, 0, kTree + 0x3C}},
    {kAllJustification, 1, {kListbox + 0x1E, 0, 0, 0, 0}},
};
// Sizes whose numbers don't follow each other: height of list boxes, and size, height, width of trees.
struct LoneSize {
    uint32_t id;
    What what;
    int32_t part;
};
constexpr LoneSize kLoneSizes[] = {
    {kListbox + 0x2A, kCellSizes, kSecondOfPair},  {kTree + 0x16, kCellSizes, kWholePair},
    {kTree + 0x17, kCellSizes, kSecondOfPair},     {kTree + 0x18, kCellSizes, kFirstOfPair},
    {kTree + 0x25, kCellOuterSizes, kWholePair},   {kTree + 0x26, kCellOuterSizes, kSecondOfPair},
    {kTree + 0x27, kCellOuterSizes, kFirstOfPair},
};

bool Find(uint32_t id, What* what, int32_t* part) {
    for (const LoneSize& one : kLoneSizes)
        if (one.id == id) return *what = one.what, *part = one.part, true;
    for (const Entry& entry : kEntries)
        for (const uint32_t first : entry.ids)
            if (first && id - first < entry.count) return *what = entry.what, *part = int32_t(id - first), true;
    return false;
}

constexpr bool IsReadOnly(What what) {
    return what >= kAreaPlace && what <= kCellPlace;
}

}  // namespace

static uint32_t GivePlace(const PropCall& call, int32_t part, const Rect& r) {
    return GivePair(call, PropPair(part), r.left, r.top);
}

uint32_t BaseTable::Property(PropCall& call) {
    What what;
    int32_t part;
    if (!Find(call.Id(), &what, &part)) return DDO::Property(call);
    call.partID = partID;
    call.partOrder = partOrder;
    if (!call.IsRead() && IsReadOnly(what)) return call.Fail(kErrReadOnly);
    if (!call.IsRead() && StrictTypeDefBlocksWrite(this, call)) return call.Fail(kErrInStrictTypeDef);

    const auto flag = [&](uint32_t& word, uint32_t bit, bool isInverted) -> uint32_t {
        const bool now = bool(word & bit) != isInverted;
        if (call.IsRead()) return call.Give(now);
        if (call.TakeBool() == now) return 0;
        Grid* const grid = IsCellEdited() ? GetGrid() : nullptr;
        const CellIndex edited = EditedCell();
        word ^= bit;
        if (grid) grid->labelPosRow = ToGrid(edited).row, grid->labelPosCol = ToGrid(edited).col;
        if (&word == &objFlags) LayoutScrollBars();
        if (bit == kRowsFitText) FitAllRows();
        oUpdate(this, 0);
        return kReplyLookChanged | kReplyRedrawn;
    };
    switch (what) {
        case kVerticalBar_:
        case kHorizontalBar_: {
            const int32_t bar = what == kVerticalBar_ ? kVerticalBarPart : kHorizontalBarPart;
            return call.IsRead() ? call.Give(!PartIsHidden(this, bar))
                                 : ShowScrollBar(what == kVerticalBar_, call.TakeBool());
        }
        case kRowHeadersShow:
            return flag(objFlags, kShowsRowHeaders, false);
        case kColumnHeadersShow:
            return flag(objFlags, kShowsColumnHeaders, false);
        case kFitsText:
            return flag(tableFlags, kRowsFitText, false);
        case kByPixel:
            return flag(tableFlags, kScrollsByPixel, false);
        case kReturnIsTyped:
            return flag(tableFlags, kReturnIsText, false);
        case kRowLines:
            return flag(tableFlags, kNoRowLines, true);
        case kColumnLines:
            return flag(tableFlags, kNoColumnLines, true);
        case kEditPosition:
        case kEditPositionNow:
            return EditPositionProperty(what == kEditPositionNow, call);
        case kFirstInView: {
            if (call.IsRead()) return CellToValue({indexPosRow, indexPosCol}, call.Value()), 0;
            const CellIndex first = CellOfValue(call.Value());
            if (first.row < 0 || first.col < 0) return call.Fail(kErrBadValue);
            SetFirstInView(true, first.row);
            SetFirstInView(false, first.col);
            return kReplyRedrawn;
        }
        case kRowHeaderTexts:
        case kColumnHeaderTexts: {
            std::vector<std::string>& texts = what == kRowHeaderTexts ? Cells().rowHeaders : Cells().columnHeaders;
            if (call.IsRead()) {
                const MgErr err = TextsToArray(texts, call.Value());
                return err ? call.Fail(err) : 0;
            }
            const UHandle* const given = call.Array(&TDImpPtr::IsString, sizeof(UHandle));
            if (call.error) return 0;
            texts = TextsOfArray(given ? *given : nullptr);
            FitAllRows();
            oUpdate(this, 0);
            return kReplyLookChanged | kReplyRedrawn;
        }
        case kActiveCell: {
            if (call.IsRead()) return CellToValue(activeCell, call.Value()), 0;
            const CellIndex cell = CellOfValue(call.Value());
            activeCell = {std::max(cell.row, kEveryIndex), std::max(cell.col, kEveryIndex)};
            return 0;
        }
        case kSelectionColor: {
            if (call.IsRead()) return call.Give(int32_t(selectionColor));
            const uint32_t color = uint32_t(call.TakeInt32());
            if (!IsPenColor(color)) return call.Fail(kErrBadValue);
            selectionColor = color;
            oUpdate(this, 0);
            return kReplyLookChanged | kReplyRedrawn;
        }
        case kFrameSize:
            return PartSizeProperty(this, kFramePart, 0, PropPair(part), call);
        case kAreaPlace:
        case kAreaSize: {
            const Grid* const grid = GetGrid();
            if (!grid) return call.Fail(kErrNoPart);
            const Rect area = grid->CellArea();
            return what == kAreaPlace ? GivePlace(call, part, area)
                                      : GivePair(call, PropPair(part), RectWidth(&area), RectHeight(&area));
        }
        case kCellPlace: {
            const Grid* const grid = GetGrid();
            Rect bounds = {};
            if (grid) grid->PlaceOf(ToGrid(CellOfItem(activeCell)), &bounds);
            return GivePlace(call, part, bounds);
        }
        default:
            return CellProperty(what, part, call);
    }
}

uint32_t BaseTable::CountInViewProperty(bool rows, PropCall& call) {
    if (!call.IsRead()) return SetCountInView(rows, std::max(call.TakeInt32(), 1));
    const uint32_t flags = tableFlags;
    tableFlags &= ~uint32_t{kScrollsByPixel};  // as if the first column were seen whole
    const int32_t count = CountInView(rows);
    tableFlags = flags;
    return call.Give(count);
}

// Where the text is typed, or would be.
uint32_t BaseTable::EditPositionProperty(bool onlyNow, PropCall& call) {
    Grid* const grid = GetGrid();
    if (!grid) return call.Fail(kErrNoPart);
    if (call.IsRead()) {
        const CellIndex none = {kEveryIndex, kEveryIndex};
        CellToValue(onlyNow && !IsCellEdited() ? none : EditedCell(), call.Value());
        return 0;
    }
    CellIndex cell = CellOfValue(call.Value());
    cell = {std::max(cell.row, call.Value().type.IsCluster() ? kHeaderIndex : 0), std::max(cell.col, kHeaderIndex)};
    if (ObjClassId(this) == kDigitalTableClass)  // nobody can type elsewhere
        cell = {std::clamp(cell.row, 0, DataSize(true)), std::min(cell.col, DataSize(false))};
    if (!IsCellEdited()) {
        const CellIndex place = ToGrid(cell);
        grid->labelPosRow = place.row;
        grid->labelPosCol = place.col;
        return 0;
    }
    if (cell == EditedCell()) {
        TSetSelection(grid->Editor()->textRec, 0, INT_MAX);
        return 0;
    }
    const uint32_t stored = EndCellEdit();
    return stored | EditCell(cell) | kReplyRedrawn;
}

// Of the active cell, or of the row, the column or all that it stands for.
uint32_t BaseTable::CellProperty(int32_t what, int32_t part, PropCall& call) {
    constexpr uint32_t kFontChanged = 0x80000400, kColorChanged = 0x80000200;
    CellLooks& looks = Cells().looks;
    const CellIndex all = {kEveryIndex, kEveryIndex};
    const CellIndex cell = what == kAllFonts || what == kAllJustification ? all : activeCell;
    if (!call.IsRead() && cell.row < kEveryIndex) return 0;  // it has gone
    const CellLook now = looks.At(cell);
    CellLook look = now;
    const auto store = [&](uint32_t attributes) {
        look.attributes = attributes;
        SetCellLook(look);
        return uint32_t{kReplyLookChanged | kReplyRedrawn};
    };
    switch (what) {
        case kCellTextColors:
        case kCellBackground: {
            const bool isText = what == kCellTextColors;
            if (call.IsRead()) return call.Give(int32_t(isText ? now.textColor : now.backColor));
            const uint32_t color = uint32_t(call.TakeInt32());
            if (!IsPenColor(color) || (isText && color == kNoColor)) return call.Fail(kErrBadValue);
            (isText ? look.textColor : look.backColor) = color;
            SetHeapDocMod(heap, kColorChanged);
            return store(isText ? kCellTextColor : kCellBackColor);
        }
        case kCellSizes:
        case kCellOuterSizes: {  // as programs know them, without their lines
            const bool isTable = ObjClassId(this) == kTableControlClass;
            const auto lineOf = [&](int32_t index) {
                return what == kCellOuterSizes ? 0 : isTable && index == kHeaderIndex ? 3 : 1;
            };
            const int32_t lineV = lineOf(cell.row), lineH = lineOf(cell.col);
            int32_t width = looks.At({kEveryIndex, cell.col}).width - lineH;
            int32_t height = looks.At({cell.row, kEveryIndex}).height - lineV;
            if (call.IsRead()) return GivePair(call, PropPair(part), width, height);
            const int32_t oldWidth = width, oldHeight = height;
            TakePair(call, PropPair(part), &width, &height);
            uint32_t reply = 0;
            const auto setWidth = [&](int32_t col) {
                look.cells = {kEveryIndex, col};
                look.width = PinnedAdd16(width, lineOf(col));
                reply |= store(kCellWidth);
            };
            const auto setHeight = [&](int32_t row) {
                look.cells = {row, kEveryIndex};
                look.height = PinnedAdd16(height, lineOf(row));
                reply |= store(kCellHeight);
            };
            if (width != oldWidth) {
                setWidth(cell.col);
                if (isTable && cell.col == kEveryIndex) setWidth(kHeaderIndex);  // whose line is thicker
            }
            if (height != oldHeight) {
                setHeight(cell.row);
                if (isTable && cell.row == kEveryIndex) setHeight(kHeaderIndex);
            }
            return reply;
        }
        case kCellFonts:
        case kAllFonts: {
            if (call.IsRead()) {
                const MgErr err = FontToPropValue(now.font, now.textColor, part, call.Value());
                return err ? call.Fail(err) : 0;
            }
            FontChange change;
            if (!call.prop->data) return 0;
            if (const MgErr err = ParseFontValue(call.Value(), part, &change)) return call.Fail(err);
            if (change.change) looks.SetFont(cell, change);
            SetHeapDocMod(heap, kFontChanged);
            uint32_t reply = kReplyLookChanged | kReplyRedrawn;
            if (change.hasColor) {
                look.textColor = change.color;
                reply |= store(kCellTextColor);
            }
            FitRow(CellOfItem(cell).row);
            oUpdate(this, 0);
            return reply;
        }
        default: {
            if (call.IsRead()) return call.Give(JustifyModeToDiagVal(now.textMode));
            const int32_t mode = DiagValToJustifyMode(call.TakeInt32());
            if (mode < 0) return call.Fail(kErrBadValue);
            constexpr uint32_t kJustification = kAlignRight | kAlignCenter;
            look.textMode = (now.textMode & ~kJustification) | (uint32_t(mode) & kJustification);
            return look.textMode == now.textMode ? 0 : store(kCellTextMode);
        }
    }
}

uint32_t BaseTable::Method(MethodCall& call) {
    // Which cell lies at a point: the point, the cell, whether there is one; of list boxes also whether on its symbol.
    static constexpr uint32_t kPointToCell[] = {0x06337000, 0x06337C01, 0x18D99402, 0x7494BC00};
    if (std::find(std::begin(kPointToCell), std::end(kPointToCell), call.id) == std::end(kPointToCell))
        return DDO::Method(call);
    constexpr int32_t kPoint = 1, kCell = 2, kIsInCell = 3, kIsOnSymbol = 4;
    Grid* const grid = GetGrid();
    if (!grid || call.count <= kIsInCell || !call.parameters[kPoint].data) return call.Fail(kErrBadArg);
    const QXDataPtr point = {call.parameters[kPoint].type, call.parameters[kPoint].data};
    if (!point.type.IsCluster() || point.ArrayElementCount() != 2) return call.Fail(kErrBadArg);
    // The point is of the pane, as the places of all objects are.
    const Point where = {PinnedAdd16(point.Element(1).GetInt32(), 0), PinnedAdd16(point.Element(0).GetInt32(), 0)};
    CellIndex cell;
    CellZone zone;
    const bool isInCell = grid->CellAt(where, &cell, &zone);
    const auto give = [&](int32_t i) {
        return i < call.count ? QXDataPtr{call.parameters[i].type, call.parameters[i].data} : QXDataPtr();
    };
    CellToValue(isInCell ? FromGrid(cell) : CellIndex{kEveryIndex, kEveryIndex}, give(kCell));
    if (QXDataPtr value = give(kIsInCell); value.data) value.SetInt32(isInCell);
    if (QXDataPtr value = give(kIsOnSymbol); value.data) value.SetInt32(zone == kOnSymbol);
    return 0;
}
