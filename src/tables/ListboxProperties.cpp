// Properties of list boxes and trees, which programs read and change.
#include <algorithm>
#include <cstring>
#include <utility>

#include "heapobjs/Above.h"
#include "heapobjs/Annex.h"
#include "heapobjs/DocMods.h"
#include "heapobjs/FindPart.h"
#include "heapobjs/ObjectProperties.h"
#include "heapobjs/PanelImages.h"
#include "heapobjs/PartProperties.h"
#include "heapobjs/ResizeParts.h"
#include "heapobjs/SystemControls.h"
#include "qxrt/Errors.h"
#include "qxrt/ImageData.h"
#include "tables/Grid.h"
#include "tables/Listbox.h"
#include "tables/TableRows.h"
#include "tdcore/QXDataPtr.h"
#include "tdcore/TDArray.h"
#include "undo/Backups.h"

// Serves one flag or a group. A group reads as true only if all its bits are set, and writing sets
// or clears all of them: with just kDragsItems set, the row for both drag flags reads false.
uint32_t BaseListbox::FlagProperty(uint32_t bits, PropCall& call) {
    const bool now = (listboxFlags & bits) == bits;
    if (call.IsRead()) return call.Give(now);
    // Indicators refuse to have dragging switched on; switching it off is still accepted.
    if (call.TakeBool() && bits & (kDragsItems | kTakesDrops) && objFlags & kObjIndicator)
        return call.Fail(kErrIsIndicator);
    const uint32_t wanted = call.TakeBool() ? listboxFlags | bits : listboxFlags & ~bits;
    // Writing the present state causes no redraw.
    if (wanted == listboxFlags) return 0;
    listboxFlags = wanted;
    return Redrawn(this);
}

static uint32_t Mode(BaseListbox* list, PropCall& call) {
    if (call.IsRead()) return call.Give(int32_t(list->listboxFlags & BaseListbox::kSelectionMode));
    const int32_t mode = call.TakeInt32();
    // Unlike the menu, which turns the value into an array when needed, the property refuses a
    // mode with kSeveral while the value is a single one.
    if (mode < 0 || mode > 3 || (mode & BaseListbox::kSeveral && !ObjGetTDR(list).IsArray()))
        return call.Fail(kErrBadValue);
    list->listboxFlags = (list->listboxFlags & ~uint32_t{BaseListbox::kSelectionMode}) | uint32_t(mode);
    return kReplyLookChanged;
}
static uint32_t KeyMode(BaseListbox* list, PropCall& call) {
    constexpr uint32_t kModes = BaseListbox::kCaseCounts | BaseListbox::kAnyCase;
    if (call.IsRead()) return call.Give(int32_t(list->listboxFlags >> 4 & 3));
    const int32_t mode = call.TakeInt32();
    // Two bits could hold 3 as well, but that would set kCaseCounts and kAnyCase together, so it
    // is refused.
    if (mode < 0 || mode > 2) return call.Fail(kErrBadValue);
    list->listboxFlags = (list->listboxFlags & ~kModes) | uint32_t(mode) << 4;
    return kReplyLookChanged;
}
static uint32_t ShowsSymbols(BaseListbox* list, PropCall& call) {
    // With symbols by column, the property speaks about the active column instead of the whole
    // list.
    if (!(list->tableFlags & BaseListbox::kSymbolsInColumns))
        return list->FlagProperty(BaseListbox::kShowsSymbols, call);
    const CellIndex active = list->activeCell;
    // The active cell must name an entire column, with kEveryIndex as its row. For anything else
    // reading gives false and writing is ignored without an error.
    if (active.row != kEveryIndex || active.col < 0) return call.IsRead() ? call.Give(false) : 0;
    const bool has = std::ranges::binary_search(list->Data().symbolColumns, active.col);
    if (call.IsRead()) return call.Give(has);
    if (call.TakeBool() == has) return 0;
    list->ShowSymbolsIn(active.col, !has);
    return Redrawn(list);
}
static uint32_t IsArray(BaseListbox* list, PropCall& call) {
    // The error code of UseSeveral is handed on as it is, kErrNone included.
    return call.IsRead() ? call.Give(ObjGetTDR(list).IsArray()) : call.Fail(list->UseSeveral(call.TakeBool()));
}
static uint32_t DragMode(BaseListbox* list, PropCall& call) {  // 0: copies and moves, 1: only copies, 2: only moves
    constexpr uint32_t kDragModes = 0xC;
    Annex* const annex = FindAnnex(list);
    if (!annex) return call.IsRead() ? call.Give(0) : call.Fail(kErrNoPart);
    const uint32_t bits = annex->annexDDOFlag & kDragModes;
    // Only one of the two bits set means a restriction: 0x8 reads as 1 and 0x4 as 2. None or both
    // read as 0.
    if (call.IsRead()) return call.Give(bits == 0x8 ? 1 : bits == 0x4 ? 2 : 0);
    const int32_t mode = call.TakeInt32();
    // Modes out of range are ignored here without an error.
    if (mode < 0 || mode > 2) return 0;
    annex->annexDDOFlag = (annex->annexDDOFlag & ~kDragModes) | (mode == 1 ? 0x8 : mode == 2 ? 0x4 : 0);
    return kReplyLookChanged;
}
static uint32_t DropSwitch(BaseListbox* list, PropCall& call) {
    // These bits switch dropping off, so true clears them. Both are written together, while
    // reading looks at 0x10 alone.
    constexpr uint32_t kDropSwitches = 0x30;
    Annex* const annex = FindAnnex(list);
    // Without an annex nothing has been switched off, so reading gives true, but there is no place
    // to store a change.
    if (!annex) return call.IsRead() ? call.Give(true) : call.Fail(kErrNoPart);
    const bool now = !(annex->annexDDOFlag & 0x10);
    if (call.IsRead()) return call.Give(now);
    if (call.TakeBool() != now)
        annex->annexDDOFlag =
            call.TakeBool() ? annex->annexDDOFlag & ~kDropSwitches : annex->annexDDOFlag | kDropSwitches;
    return 0;
}

using List = BaseListbox;
static constexpr auto kFlagProperty = &List::FlagProperty;
// The position of a number in a row matters. The first, third and fifth share their leading digits
// with the numbers registered further down for list boxes, multicolumn list boxes and trees, so
// one row serves several classes with the same function.
static constexpr TableRow kRows[] = {
    {By<&BaseTable::CountInViewProperty, true>, {0x06337401, 0, 0x18D99009, 0, 0x756A3C03}},
    {By<&BaseTable::CountInViewProperty, false>, {0, 0, 0x18D9900A, 0, 0x756A3C04}},
    {By<Mode>, {0x06337403, 0, 0x18D9900D, 0, 0x756A3C0C}},
    {By<KeyMode>, {0x06337404, 0, 0x18D99034, 0, 0x756A3C0B}},
    {By<ShowsSymbols>, {0x06337406, 0, 0x18D99006, 0, 0x756A3C0A}},
    {By<kFlagProperty, List::kDragsItems | List::kTakesDrops>, {0x0633741F, 0, 0x18D9902E, 0, 0x756A3C23}},
    {By<kFlagProperty, List::kEditsItems>, {0x06337420, 0, 0x18D9902F, 0, 0x756A3C3D}},
    {By<IsArray>, {0x06337425, 0, 0x18D99033, 0, 0x756A3C41}},
    {By<kFlagProperty, List::kDragsItems>, {0x06337430, 0, 0x18D99037, 0, 0x756A3C46}},
    {By<kFlagProperty, List::kTakesDrops>, {0x06337431, 0, 0x18D99038, 0, 0x756A3C47}},
    {By<DragMode>, {0x06337432, 0, 0x18D99039, 0, 0x756A3C49}},
    {By<DropSwitch>, {0x06337433, 0, 0x18D9903A, 0, 0x756A3C4A}},
    {By<kFlagProperty, List::kHighlightsRow>, {0x06337434, 0, 0x18D9903B, 0, 0x756A3C4B}},
};
static const TableProperties<kRows> gProperties;

// Symbols that programs supply as image data.

static bool IsImage(const QXDataPtr& value) {
    return value.data && value.type.IsCluster() && value.type.DataSize() == sizeof(ImageData);
}
static MgErr GiveSymbol(const ItemSymbols& symbols, int32_t symbol, const QXDataPtr& to) {
    auto* const out = static_cast<ImageData*>(to.data);
    // What the program's cluster held is released before it is overwritten; otherwise its handles
    // would be lost. Clearing it next means that a symbol without an image gives empty image data.
    IDisposeImageData(out);
    *out = {};
    const int32_t image = symbols.At(symbol);
    return image ? IImageToImageDataWithMask(image, out, 0xFFFFFF) : MgErr{kErrNone};
}
static MgErr TakeSymbol(ItemSymbols& symbols, int32_t symbol, const QXDataPtr& from) {
    const auto* const its = static_cast<const ImageData*>(from.data);
    int32_t image = 0;
    // The handle begins with the number of elements. Without a handle or with no elements the
    // image stays 0, and the symbol is then reset in the same way as by ResetSymbol.
    if (its->image && *reinterpret_cast<const int32_t*>(*its->image) > 0)
        if (const MgErr err = QXImageFromData(its, &image)) return err;
    return symbols.Set(symbol, image);
}
// The common end of the methods that change symbols: an error is reported without a redraw.
static uint32_t SymbolsHaveChanged(BaseListbox* list, MgErr err, MethodCall& call) {
    if (err) return call.Fail(err);
    oUpdate(list, 0);
    return kReplyRedrawn;
}

static uint32_t GetSymbol(BaseListbox* list, MethodCall& call) {
    const ItemSymbols& symbols = list->Data().symbols;
    const QXDataPtr number = ParameterOf(call, 1), image = ParameterOf(call, 2);
    if (!number.data) return call.Fail(kErrMissingParameter);
    const int32_t symbol = number.GetInt32();
    // Valid numbers run from 0 to Count() - 1.
    if (symbol < 0 || symbol >= symbols.Count()) return call.Fail(kErrBadMethodArg);
    // The image is optional: if the program passes none, the call just succeeds.
    return IsImage(image) ? call.Fail(GiveSymbol(symbols, symbol, image)) : 0;
}
static uint32_t GetSymbols(BaseListbox* list, MethodCall& call) {
    const ItemSymbols& symbols = list->Data().symbols;
    QXDataPtr array = ParameterOf(call, 1);
    if (!array.data) return 0;
    // The array is resized first, so that each symbol has an element, and the index of an element
    // is the number of its symbol.
    if (const MgErr err = array.SetArraySize(symbols.Count())) return call.Fail(err);
    for (int32_t i = 0; i < symbols.Count(); i++) {
        const QXDataPtr element = array.Element(i);
        if (!IsImage(element)) return call.Fail(kErrBadArg);
        if (const MgErr err = GiveSymbol(symbols, i, element)) return call.Fail(err);
    }
    return 0;
}
static uint32_t SetSymbol(BaseListbox* list, MethodCall& call) {
    const QXDataPtr number = ParameterOf(call, 1), image = ParameterOf(call, 2);
    if (!number.data || !IsImage(image)) return call.Fail(kErrMissingParameter);
    return SymbolsHaveChanged(list, TakeSymbol(list->Data().symbols, number.GetInt32(), image), call);
}
static uint32_t SetSymbols(BaseListbox* list, MethodCall& call) {
    ItemSymbols& symbols = list->Data().symbols;
    const QXDataPtr array = ParameterOf(call, 1);
    if (!array.data) return 0;
    const int64_t count = array.ArrayElementCount();
    // The length is checked before the old symbols are cleared, so an array that is too long
    // changes nothing.
    if (count > ItemSymbols::kMost) return call.Fail(kErrBadMethodArg);
    symbols.Clear();
    MgErr err = kErrNone;
    for (int32_t i = 0; i < count && !err; i++) {
        const QXDataPtr element = array.Element(i);
        err = IsImage(element) ? TakeSymbol(symbols, i, element) : MgErr{kErrBadArg};
    }
    return SymbolsHaveChanged(list, err, call);
}
static uint32_t ResetSymbol(BaseListbox* list, MethodCall& call) {
    ItemSymbols& symbols = list->Data().symbols;
    const QXDataPtr number = ParameterOf(call, 1);
    if (!number.data) return call.Fail(kErrMissingParameter);
    // A symbol that has no image needs neither a change nor a redraw.
    return symbols.At(number.GetInt32()) ? SymbolsHaveChanged(list, symbols.Set(number.GetInt32(), 0), call) : 0;
}
static uint32_t ResetSymbols(BaseListbox* list, MethodCall& call) {
    list->Data().symbols.Clear();
    return SymbolsHaveChanged(list, kErrNone, call);
}

// Properties of list boxes alone.

static std::vector<int32_t> NumbersIn(const QXDataPtr& array) {
    std::vector<int32_t> out;
    if (!array.data || !array.type.IsArray()) return out;
    out.resize(size_t(array.ArrayElementCount()));
    int32_t count = 0;
    array.GetNumericArray(kTCInt32, out.data(), int32_t(out.size()), &count);
    return out;
}
static uint32_t GiveNumbers(const std::vector<int32_t>& numbers, PropCall& call) {
    if (!call.prop->data) return 0;
    const MgErr err = call.Value().SetNumericArray(kTCInt32, numbers.data(), int32_t(numbers.size()));
    return err ? call.Fail(err) : 0;
}

// Compares all columns of the row, so items that differ in just one column still count as
// different.
static bool IsLikeNoOther(const ItemTexts& texts, int32_t row) {
    for (int32_t at = 0; at < texts.Rows(); at++)
        if (at != row && std::ranges::equal(texts.Row(at), texts.Row(row))) return false;
    return true;
}

// Items that have gone, or can't be chosen, aren't selected any more. That concerns what the program has selected last,
// which the panel may not show yet.
uint32_t Listbox::ItemsProperty(PropCall& call) {
    if (call.IsRead()) {
        const MgErr err = Data().texts.Give(call.Value());
        return err ? call.Fail(err) : 0;
    }
    if (!call.prop->data) return 0;
    // The new texts are read into a local table, so that a value that can't be read leaves the
    // items as they are.
    ItemTexts texts;
    if (const MgErr err = texts.Take(call.Value())) return call.Fail(err);
    if (!ShowNewestValue(this)) return 0;
    FindDraggedIn(texts);
    // What the user types stays with its item, or in its row if others have the same texts, such as their state. Many
    // programs empty the list before they fill it anew.
    const int32_t edited = IsCellEdited() ? EditedCell().row : kHeaderIndex;
    // The item is looked for again only if the new list isn't empty, the edited row had a text,
    // and no other item had the same ones. Otherwise place stays equal to edited and the editor
    // keeps its row.
    const bool isKnown = texts.Rows() && Data().texts.Has(edited, 0) && IsLikeNoOther(Data().texts, edited);
    // This must come before ReplaceItems, which takes over the new texts and replaces the old ones
    // that are compared here. If B is edited in A, B, C and the new items are B, C, place becomes
    // 0.
    const int32_t place = isKnown ? texts.FindAgain(Data().texts, edited) : edited;
    const uint32_t reply = ReplaceItems(std::move(texts));
    if (place == edited) return reply;
    if (place >= 0) GetGrid()->labelPosRow = ToGrid({place, 0}).row;
    // A negative place means that the edited item has gone, so its editor is closed. Otherwise the
    // editor is fitted to the row set just before.
    place < 0 ? GetGrid()->EndEdit() : GetGrid()->FitEditor();
    return reply;
}

uint32_t Listbox::SymbolsProperty(PropCall& call) {
    // A negative active column counts as the first one.
    const int32_t column = tableFlags & kSymbolsInColumns ? std::max(activeCell.col, 0) : 0;
    if (call.IsRead()) {
        std::vector<int32_t> symbols;
        symbols.resize(size_t(ItemCount()));
        for (int32_t row = 0; row < ItemCount(); row++) symbols[size_t(row)] = SymbolOf({row, column});
        return GiveNumbers(symbols, call);
    }
    const std::vector<int32_t> symbols = NumbersIn(call.Value());
    if (!ShowNewestValue(this)) return 0;  // lines can't be selected
    CellLook none;
    // This look removes the old symbols of the column, or of all cells if symbols don't go by
    // column. It touches only the glyph, so colors and other attributes of the cells stay.
    none.cells = {kEveryIndex, tableFlags & kSymbolsInColumns ? column : kEveryIndex};
    none.attributes = kCellGlyph;
    Cells().looks.Set(none);
    // A line is a look of its whole row. The first column with symbols decides on it: lines stay when others get new
    // ones, and the symbols of the others stay behind lines.
    const std::vector<int32_t>& columns = Data().symbolColumns;
    std::vector<CellLook> others;
    // With symbols in columns 1 and 3, writing to column 1 replaces the lines, while writing to
    // column 3 leaves them.
    if (column <= (columns.empty() ? 0 : columns.front())) {
        // The loop goes over a copy, because Set changes the list of looks.
        for (CellLook look : std::vector(Cells().looks.List())) {
            look.attributes &= kCellGlyph;
            if (!look.attributes) continue;
            none.cells = look.cells;
            if (look.glyph == kSeparator)
                Cells().looks.Set(none);
            else if (look.cells.row >= 0 && look.cells.col >= 0)
                others.push_back(look);
        }
    }
    uint32_t reply = kReplyLookChanged | kReplyRedrawn;
    // A zero needs no call, as the old symbols were removed above.
    for (size_t row = 0; row < symbols.size(); row++)  // the items for them may come later
        if (symbols[row]) reply |= SetSymbol({int32_t(row), column}, symbols[row]);
    // These are put back after the new lines, so that setting a line doesn't cost the other
    // columns their symbols.
    for (const CellLook& look : others) Cells().looks.Set(look);
    oUpdate(this, 0);
    return reply;
}

uint32_t Listbox::DisabledProperty(PropCall& call) {
    if (call.IsRead()) return GiveNumbers(Data().disabled, call);
    std::vector<int32_t> disabled = NumbersIn(call.Value());
    // All rows are checked before anything changes, so a single bad one refuses the whole array.
    for (const int32_t row : disabled)
        if (row < 0 || row >= ItemCount()) return call.Fail(kErrBadValue);
    return ShowNewestValue(this) ? DisableItems(std::move(disabled)) : 0;
}

int32_t Listbox::RefClass() const {
    return listboxFlags & kHasColumns ? kMulticolumnListboxRefClass : 0;
}
static uint32_t Width(Listbox* list, PropCall& call) {
    if (call.IsRead()) return call.Give(int32_t(RectWidth(&list->bounds)));
    Part* const frame = FindPart(list, kFramePart);
    if (!frame) return call.Fail(kErrNoPart);
    constexpr int32_t kLowerRightCorner = 3;
    Rect wider = frame->bounds;
    const Point least = UnpackPoint(MinSizeForAttachedParts(list, frame, wider, kLowerRightCorner));
    // The property is the width of the whole control, but the frame is what gets resized, so the
    // difference is added to it. With a control of 100, a frame of 80 and a wanted width of 120,
    // the frame becomes 100 wide. The pinned sum can't overflow 16 bits.
    wider.right = PinnedAdd16(wider.right, std::clamp(call.TakeInt32(), 1, 32767) - RectWidth(&list->bounds));
    if (wider.right <= wider.left) return call.Fail(kErrBadValue);  // its label alone is wider
    // The frame doesn't get narrower than its attached parts need, so the control may end up wider
    // than asked.
    wider.right = std::max(wider.right, PinnedAdd16(wider.left, least.h));
    // Updating before and after the change covers both the old and the new area.
    oUpdate(list, 0);
    const uint32_t reply = frame->Size(&wider, 0) | list->Size(nullptr, kFramePart);
    oUpdate(list, 0);
    return reply | kReplyLookChanged | kReplyResized;
}
static uint32_t TopRow(Listbox* list, PropCall& call) {
    if (call.IsRead()) return call.Give(list->indexPosRow);
    if (call.TakeInt32() < 0) return call.Fail(kErrBadValue);
    list->SetFirstInView(true, call.TakeInt32());
    return kReplyRedrawn;
}
static uint32_t DoubleClickedRow(Listbox* list, PropCall& call) {
    // Reading takes the click: a second read without another double-click gives -1. The maximum
    // keeps lower special indexes from the program.
    return call.Give(std::max(std::exchange(list->Data().doubleClickedRow, kEveryIndex), -1));
}
static uint32_t Header(Listbox* list, PropCall& call) {
    if (call.IsRead())
        return call.prop->data ? call.Fail(call.Value().SetString(list->CellText({kHeaderIndex, 0}))) : 0;
    std::string text;
    if (const MgErr err = call.Value().GetString(&text)) return call.Fail(err);
    // The list of headers is replaced as a whole, so it has just this one afterwards.
    list->Cells().columnHeaders = {text};
    return Redrawn(list);
}
static uint32_t ActiveRow(Listbox* list, PropCall& call) {
    if (call.IsRead()) return call.Give(list->activeCell.row);
    // Values below kEveryIndex are raised to it, and the column always returns to the first.
    list->activeCell = {std::max(call.TakeInt32(), kEveryIndex), 0};
    return 0;
}
static uint32_t FocusRow(Listbox* list, PropCall& call) {
    if (call.IsRead()) return call.Give(list->focusRow);
    // Programs may choose the row before they fill the list.
    if (call.TakeInt32() > std::max(INT16_MAX, list->ItemCount() - 1)) return call.Fail(kErrBadValue);
    // lastSelRow follows the focus, so both refer to the same row afterwards. Anything below -1
    // means no row.
    list->focusRow = list->lastSelRow = std::max(call.TakeInt32(), -1);
    oUpdate(list, 0);
    return kReplyRedrawn;
}
static uint32_t ClickedCell(Listbox* list, PropCall& call) {
    if (call.IsRead()) return CellToValue(list->Data().clickedCell, call.Value()), 0;
    list->Data().clickedCell = CellOfValue(call.Value());
    oUpdate(list, 0);
    return kReplyRedrawn;
}
static uint32_t ColorsOfCells(Listbox* list, uint32_t attribute, PropCall& call) {
    if (call.IsRead()) return call.Fail(kErrNotServed);
    const QXDataPtr colors = call.Value();
    const TDRead<TDArrayImp> type(colors.type);
    if (!colors.data || !type || type->NumDims() != 2) return call.Fail(kErrBadArg);
    const UHandle array = colors.GetHandle();
    // The handle begins with the two sizes, rows first and then columns.
    const auto* const sizes = array ? reinterpret_cast<const int32_t*>(*array) : nullptr;
    const auto count = int32_t(colors.ArrayElementCount());
    for (int32_t i = 0; i < count; i++) {
        const uint32_t color = uint32_t(colors.Element(i).GetInt32());
        // A value that is no color is reported and skipped; the cells after it still get theirs.
        if (!IsPenColor(color)) {
            call.Fail(kErrBadValue);
            continue;
        }
        CellLook look;
        // Elements are stored row by row: with 3 columns, element 7 is row 2, column 1. The
        // division is reached only if there are elements, and then no size is zero.
        look.cells = {i / sizes[1], i % sizes[1]};
        look.attributes = attribute;
        // Both colors are filled in, and the attribute decides which of them counts.
        look.backColor = look.textColor = color;
        list->Cells().looks.Set(look);
    }
    return Redrawn(list);
}
// Tells where the last click was. Each click is told only once.
static uint32_t TakeClick(Listbox* list, int32_t ListboxData::*place, MethodCall& call) {
    // Gives the stored index as it is, kEveryIndex included, whereas the DoubleClickedRow property
    // raises it to at least -1. The click is used up even if the program takes no answer.
    const int32_t answer = std::exchange(list->Data().*place, kEveryIndex);
    if (QXDataPtr value = ParameterOf(call, 0); value.data) value.SetInt32(answer);
    return 0;
}

// DoubleClickedRow doesn't look at the direction of the call and relies on being marked read-only
// here.
static constexpr PropRow kListboxRows[] = {
    {0x06337402, By<Width>},
    {0x06337407, By<TopRow>, kPropAnyType, kPropStateFlags},
    {0x06337408, By<DoubleClickedRow>, kPropAnyType, kPropLookFlags | kPropReadOnlyFlag},
    {0x06337409, By<&Listbox::ItemsProperty>, kPropToldThird},
    {0x0633740A, By<&Listbox::SymbolsProperty>},
    {0x0633740B, By<&Listbox::DisabledProperty>},
    {0x06337424, By<Header>},
    {0x06337429, By<ActiveRow>, kPropAnyType, kPropStateFlags},
    {0x06337437, By<FocusRow>, kPropAnyType, kPropStateFlags},
};
// Items, symbols and disabled rows share their functions with the plain list box; only the numbers
// differ.
static constexpr PropRow kMulticolumnRows[] = {
    {0x18D99000, By<&Listbox::ItemsProperty>, kPropToldThird},
    {0x18D99001, By<&Listbox::SymbolsProperty>},
    {0x18D99002, By<&Listbox::DisabledProperty>},
    {0x18D99018, By<ClickedCell>, kPropAnyType, kPropStateFlags},
    {0x18D9903D, By<FocusRow>, kPropAnyType, kPropStateFlags},
    {0x18D9903E, By<ColorsOfCells, kCellBackColor>},
    {0x18D9903F, By<ColorsOfCells, kCellTextColor>},
};
// The methods that change symbols carry kMethodForViewers, and those that only read them don't.
// The tables below follow the same pattern.
static constexpr MethodRow kListboxMethods[] = {
    {0x06337001, By<TakeClick, &ListboxData::doubleClickedRow>},
    {0x06337002, By<GetSymbol>},
    {0x06337003, By<GetSymbols>},
    {0x06337004, By<SetSymbol>, kMethodForViewers},
    {0x06337005, By<SetSymbols>, kMethodForViewers},
    {0x06337006, By<ResetSymbol>, kMethodForViewers},
    {0x06337007, By<ResetSymbols>, kMethodForViewers},
};
static constexpr MethodRow kMulticolumnMethods[] = {
    {0x18D99400, By<TakeClick, &ListboxData::doubleClickedRow>},
    {0x18D99401, By<TakeClick, &ListboxData::clickedHeader>},
    {0x18D99403, By<GetSymbol>},
    {0x18D99404, By<GetSymbols>},
    {0x18D99405, By<SetSymbol>, kMethodForViewers},
    {0x18D99406, By<SetSymbols>, kMethodForViewers},
    {0x18D99407, By<ResetSymbol>, kMethodForViewers},
    {0x18D99408, By<ResetSymbols>, kMethodForViewers},
};
// Trees share the functions for symbols, which work on BaseListbox; TakeClick needs a Listbox and
// is absent here.
static constexpr MethodRow kTreeMethods[] = {
    {0x756A380F, By<GetSymbol>},
    {0x756A3810, By<GetSymbols>},
    {0x756A3811, By<SetSymbol>, kMethodForViewers},
    {0x756A3812, By<SetSymbols>, kMethodForViewers},
    {0x756A3813, By<ResetSymbol>, kMethodForViewers},
    {0x756A3814, By<ResetSymbols>, kMethodForViewers},
};
// Nothing refers to these objects by name afterwards: they tie each table to its class as they are
// constructed.
static const PropRows gListboxProperties(kListboxRefClass, kListboxRows),
    gMulticolumnProperties(kMulticolumnListboxRefClass, kMulticolumnRows);
static const MethodRows gListboxMethods(kListboxRefClass, kListboxMethods),
    gMulticolumnMethods(kMulticolumnListboxRefClass, kMulticolumnMethods), gTreeMethods(kTreeRefClass, kTreeMethods);
