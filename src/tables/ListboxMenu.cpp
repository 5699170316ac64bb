// The shortcut menu of list boxes and trees while their panel is edited: what they show, how the user selects, and
// commands for the item and the column under the mouse.
#include <algorithm>

#include "execsys/DataSpace.h"
#include "heapobjs/Annex.h"
#include "heapobjs/DocMods.h"
#include "heapobjs/FPDCO.h"
#include "heapobjs/OHExtension.h"
#include "heapobjs/ObjWatcher.h"
#include "heapobjs/ObjectQueries.h"
#include "heapobjs/PanelImages.h"
#include "mgcore/ResourceManager.h"
#include "panelmenus/AppMenus.h"
#include "panelmenus/ShortcutMenus.h"
#include "qxrt/Errors.h"
#include "tables/Listbox.h"
#include "tables/TableUndo.h"
#include "tdcore/QXDataPtr.h"
#include "tdcore/SharedTDs.h"
#include "tdcore/TDArray.h"

namespace {

// The item numbers of the symbols are derived from this count: 3000 stands for none, 3001 to 3041
// for symbols 1 to 41, and kLine becomes 3042. AddSymbols and ChangeItem both rely on this range
// having no gaps.
constexpr int32_t kBuiltInSymbols = 41, kLineImage = 2109;
enum Item : int32_t {
    kEnable = 19,
    kDisable = 20,
    kVisibleItems = 191,
    kInsertRow = 378,
    kInsertColumn,
    kDeleteRow,
    kDeleteColumn,
    kSymbolsInColumn = 390,
    kSymbol = 393,
    kSelection = 893,
    kValueKind = 900,
    kOneValue,
    kSeveralValues,
    kFirstMode = 952,  // in the order of BaseListbox::kSelectionMode
    kLastMode = 955,
    kHighlightsRows = 1204,
    kKeyboard = 1107,
    kFirstKeyMode,  // in the order of BaseListbox::kCaseCounts
    kLastKeyMode = 1110,
    kDragAndDrop = 1304,
    kDrag = 957,
    kDrop = 1289,
    kDragsOut = 1136,
    kNoSymbol = 3000,  // no symbol; the built-in ones and the line follow
    kLine = kNoSymbol + kBuiltInSymbols + 1,
};
enum Menu : int32_t { kSymbolMenu = 96, kSelectionMenu = 133, kKeyboardMenu, kValueMenu = 197, kDragMenu = 255 };

}  // namespace

// The pointer goes with the bits because the options are spread over two words, listboxFlags and
// tableFlags. Items without a case here are left to BaseTable::OptionOf.
BaseTable::Option BaseListbox::OptionOf(int32_t item) {
    constexpr uint32_t kGoesWithSymbols = 0x400;
    switch (item) {
        case 222:
            return {&listboxFlags, kShowsSymbols};
        case 391:
            return {&tableFlags, kSymbolsInColumns};
        case 392:
            return {&tableFlags, kNoRoomWithoutSymbol, true};
        case 473:
            // Two bits belong to this one item, so code that handles an option must treat its bits
            // as a mask and not as a single flag.
            return {&listboxFlags, kHasMoreSymbols | kGoesWithSymbols};
        case 474:
            return {&listboxFlags, kIndents};
        case 477:
            return {&listboxFlags, kHighlightsCell};
        case 899:
            return {&listboxFlags, kEditsItems};
        case kHighlightsRows:
            return {&listboxFlags, kHighlightsRow};
        default:
            return BaseTable::OptionOf(item);
    }
}

static void AddSymbols(ActionRecord& record, int32_t now) {
    constexpr int32_t kNames = 34186, kColumns = 7;
    const ShortcutSubmenu symbols(record, kSymbol, kSymbolMenu, kColumns);
    // Item 3005, for example, is symbol 5 and takes string 6 of the names, as these count from 1.
    // The line comes last, as item 3042 with string 43; it has its own picture and the value
    // kSeparator instead of a number.
    for (int32_t item = kNoSymbol; item <= kLine; item++) {
        const int32_t symbol = item == kLine ? BaseListbox::kSeparator : item - kNoSymbol;
        const int32_t image = item == kLine ? GetPanelImage(kLineImage) : BuiltInSymbol(symbol);
        AddShortcutPicture(record, image, GetAppIndString(kNames, item - kNoSymbol + 1), uint32_t(item), symbol == now);
    }
}
// Adds the items for the cell at the mouse. An item stays available here under the same conditions
// that ChangeItem and UseSeveral check again when it is chosen, so both sides must be changed
// together.
void BaseListbox::BuildMenu(ActionRecord& record, CellIndex at) {
    const uint32_t mode = listboxFlags & kSelectionMode, keys = listboxFlags >> 4 & 3;
    const bool hasColumns = listboxFlags & kHasColumns, isControl = !(objFlags & kObjIndicator);
    // A header or a place below the last item fails this test, and so does each place in an empty
    // list.
    const bool isItem = at.row >= 0 && at.row < ItemCount();
    const bool isColumn = at.col >= 0 && at.col < Data().texts.Columns();
    AddShortcutSeparator(record);
    {
        // The braces around each group end the life of its submenu object before the next group is
        // added.
        const ShortcutSubmenu parts(record, kVisibleItems, kVisibleItemsMenu);
        AddOptions(record, {168, 167, 165, 166, 222, 388, 389});
    }
    {
        const ShortcutSubmenu modes(record, kSelection, kSelectionMenu);
        for (int32_t item = kFirstMode; item <= kLastMode; item++) {
            const uint32_t its = uint32_t(item - kFirstMode);
            // MayUseSeveral returns an error code, so zero means allowed. Modes with kSeveral need
            // an array as the value and are offered if the value is one or may become one.
            AddShortcutItem(record, item, !(its & kSeveral) || !MayUseSeveral(true), its == mode);
        }
        AddShortcutSeparator(record);
        AddOptions(record, {kHighlightsRows});
    }
    {
        const ShortcutSubmenu kinds(record, kValueKind, kValueMenu);
        for (const int32_t item : {kOneValue, kSeveralValues}) {
            const bool several = item == kSeveralValues;
            // The kind in use passes MayUseSeveral at once, so at least that item is available;
            // the other depends on the owner and on the program.
            AddShortcutItem(record, item, !MayUseSeveral(several), ObjGetTDR(this).IsArray() == several);
        }
    }
    {
        const ShortcutSubmenu modes(record, kKeyboard, kKeyboardMenu);
        for (int32_t item = kFirstKeyMode; item <= kLastKeyMode; item++)
            AddShortcutItem(record, item, true, uint32_t(item - kFirstKeyMode) == keys);
    }
    {
        const ShortcutSubmenu dragging(record, kDragAndDrop, kDragMenu);
        AddShortcutItem(record, kDrag, isControl, listboxFlags & kDragsItems);
        AddShortcutItem(record, kDrop, isControl, listboxFlags & kTakesDrops);
        AddShortcutItem(record, kDragsOut, FindAnnex(this), DropEnabled(this));
    }
    AddDragModes(record);

    AddShortcutSeparator(record);
    if (isItem) {
        AddSymbols(record, SymbolOf(at));
        AddShortcutItem(record, IsItemDisabled(at.row) ? kEnable : kDisable);
    }
    // An empty list has no item to point at, yet must be able to get its first row.
    AddShortcutItem(record, kInsertRow, isItem || !ItemCount());
    AddShortcutItem(record, kDeleteRow, isItem);
    if (hasColumns) {
        AddShortcutItem(record, kInsertColumn, isColumn);
        // The last column can't be deleted, so the texts keep at least one.
        AddShortcutItem(record, kDeleteColumn, isColumn && Data().texts.Columns() > 1);
    }
    AddShortcutSeparator(record);
    AddOptions(record, {385, 386, 387, 395, 899, 477, 474, 473, 392});
    if (!hasColumns) return;
    AddOptions(record, {391});
    const std::vector<int32_t>& columns = Data().symbolColumns;
    // The binary search needs symbolColumns in ascending order; whatever changes that list has to
    // keep it sorted.
    const bool has = std::ranges::binary_search(columns, at.col);
    if (tableFlags & kSymbolsInColumns) AddShortcutItem(record, kSymbolsInColumn, isColumn, has);
}

// Carrying out what was chosen.

uint32_t BaseListbox::UseSelectionMode(uint32_t mode) {
    // Leaving the modes with kSeveral drops the focus row but keeps the value an array. Entering
    // one makes the value an array first; if that fails, the mode stays as it was.
    if (!(mode & kSeveral))
        focusRow = -1;
    else if (UseSeveral(true))
        return kReplyFailed;
    if ((listboxFlags & kSelectionMode) == mode) return 0;
    listboxFlags = (listboxFlags & ~uint32_t{kSelectionMode}) | mode;
    SetHeapDocMod(heap, kPartRestyled);
    return kReplyLookChanged;
}
uint32_t BaseListbox::ChangeColumns(int32_t at, bool inserts) {
    // The state for undo is kept before the texts change. After that the headers, the columns with
    // symbols, the looks and the active cell are all moved by the same place and count, since each
    // of them refers to columns by index.
    KeepForUndo(this);
    ItemTexts& texts = Data().texts;
    if (inserts ? !texts.InsertColumn(at) : !texts.RemoveColumn(at)) return kReplyFailed;
    const int32_t count = inserts ? 1 : -1;
    MoveHeaders({0, at}, 0, count);
    MoveRows(&Data().symbolColumns, at, count);
    Cells().looks.Move({0, at}, 0, count);
    // If the active cell can't be moved along, for instance because its column has gone, the first
    // column becomes the active one.
    if (!MoveCellIndex(&activeCell, {0, at}, 0, count)) activeCell.col = 0;
    return kReplyLookChanged;
}
// Carries out the commands that depend on the cell. An open editor is closed first, and what that
// replies is combined with the reply of each command, so that its effects are not lost.
uint32_t BaseListbox::ChangeItem(int32_t item, CellIndex at) {
    const bool isItem = at.row >= 0 && at.row < ItemCount();
    const bool isColumn = at.col >= 0 && at.col < Data().texts.Columns();
    // Ending the edit may run code that disposes of this list, so no member may be touched
    // afterwards until the watcher confirms that it still exists.
    const ObjWatcher self(this);
    const uint32_t stored = EndCellEdit();
    if (!self) return stored;
    SetHeapDocMod(heap, kLooksChanged);
    if (item >= kNoSymbol && item <= kLine && isItem) {
        KeepForUndo(this);
        return stored | SetSymbol(at, item == kLine ? kSeparator : item - kNoSymbol);
    }
    switch (item) {
        case kEnable:
        case kDisable:
            KeepForUndo(this);
            return isItem ? stored | DisableItem(at.row, item == kDisable) : stored;
        case kInsertRow:
            KeepForUndo(this);
            // In an empty list the row may be negative, and the new item then becomes row 0.
            return isItem || !ItemCount() ? stored | InsertRow(std::max(at.row, 0), false) : stored;
        case kDeleteRow:
            KeepForUndo(this);
            return isItem ? stored | RemoveRow(at.row) : stored;
        case kInsertColumn:
        case kDeleteColumn:
            return isColumn ? stored | ChangeColumns(at.col, item == kInsertColumn) : stored;
        case kSymbolsInColumn:
            if (isColumn) ShowSymbolsIn(at.col, !std::ranges::binary_search(Data().symbolColumns, at.col));
            return stored | kReplyLookChanged;
        default:
            return stored;
    }
}
// The contiguous ranges are decoded first, then single items, then options. What DoOption doesn't
// take goes to ChangeItem, the one step here that needs the cell.
uint32_t BaseListbox::DoMenuItem(int32_t item, CellIndex at) {
    constexpr uint32_t kKeyModes = kCaseCounts | kAnyCase;
    if (item >= kFirstMode && item <= kLastMode) return UseSelectionMode(uint32_t(item - kFirstMode));
    if (item >= kFirstKeyMode && item <= kLastKeyMode) {
        // Item 1110 gives 2, stored as 0x20. Both bits are cleared first, because the modes
        // exclude each other.
        listboxFlags = (listboxFlags & ~kKeyModes) | uint32_t(item - kFirstKeyMode) << 4;
        SetHeapDocMod(heap, kPartRestyled);
        return kReplyLookChanged;
    }
    switch (item) {
        case kOneValue:
        case kSeveralValues:
            // UseSeveral returns an error code, not a reply, so it has to be translated here.
            return UseSeveral(item == kSeveralValues) ? uint32_t{kReplyFailed} : uint32_t{kReplyLookChanged};
        case kDrag:
        case kDrop:
            listboxFlags ^= uint32_t{item == kDrag ? kDragsItems : kTakesDrops};
            return 0;
        case kDragsOut:
            return SetDropEnabled(this, !DropEnabled(this));
        default:
            break;
    }
    uint32_t reply;
    return DoOption(item, &reply) ? reply : ChangeItem(item, at);
}

// The menu is for editing the panel; while the panel runs it has nothing for the user.
uint32_t BaseListbox::InternalPopUp(ActionRecord& record) {
    // This is counted before the early returns, so it advances both while the menu is built and
    // when a choice is carried out, also for the legend of a graph.
    record.popUp.section++;
    const bool isOfGraph = ObjIsKindOf(owner, kGraphClass);  // the graph looks after its legends
    if (BuildsShortcutMenu(record)) {
        if (record.popUp.phase == kBuildMenu && !isOfGraph) BuildMenu(record, CellAt(record.where));
        return 0;
    }
    // Zero means that there is nothing for this object to carry out.
    const int32_t item = ChosenShortcutItem(record);
    if (!item || isOfGraph) return 0;
    // The command may end an edit and with it the life of the list, hence the check before the
    // redraw.
    const ObjWatcher self(this);
    const uint32_t reply = DoMenuItem(item, CellAt(record.where));
    if (self) oUpdate(this, 0);
    return reply;
}

// Changes between one value and an array of them. The type of a container around the control would have to change, too.

MgErr BaseListbox::MayUseSeveral(bool several) const {
    const VirtualInstrument* const vi = HeapGetVI(heap);
    // Keeping the present kind is allowed before the other tests, so asking for what is already
    // there succeeds even while a program exists.
    if (ObjGetTDR(this).IsArray() == several) return kErrNone;
    if (!ObjIsKindOf(owner, kFPDCOClass)) return kErrBadValue;
    // The program has values of the other type.
    return !vi || ProgramOf(vi) ? MgErr{kErrNotWhileRunning} : MgErr{kErrNone};
}
// Converts a selection between the two kinds. An array 4, 7 becomes 4, and an empty one becomes
// -1, or an empty tag for strings. The other way, 4 becomes an array with 4, and a negative row or
// an empty tag becomes an empty array.
static MgErr TakeSelection(const QXDataPtr& from, QXDataPtr to) {
    if (from.type.IsArray()) {
        if (from.ArrayElementCount()) return to.CopyFrom(from.Element(0));
        if (to.type.IsString()) return to.SetString({});
        to.SetInt32(-1);
        return kErrNone;
    }
    std::string tag;
    // A tag that can't be read counts as no selection.
    const bool isNone = from.type.IsString() ? from.GetString(&tag) || tag.empty() : from.GetInt32() < 0;
    if (const MgErr err = to.SetArraySize(!isNone)) return err;
    return isNone ? MgErr{kErrNone} : to.Element(0).CopyFrom(from);
}
MgErr BaseListbox::UseSeveral(bool several) {
    const TDImpPtr type = ObjGetTDR(this);
    if (type.IsArray() == several) return kErrNone;
    if (const MgErr err = MayUseSeveral(several)) return err;
    // Trees select by tag and other lists by row number, which decides the type of an element.
    const TDImpPtr& one = IsKindOf(kTreeClass) ? GetStringTDR() : GetInt32TDR();
    // ChangeType replaces the data, so the written value and the default are copied out before it,
    // in the old type.
    const QXLocalValue now(type), usual(type);
    // The type and the place are looked up anew on each call. The same function therefore reads
    // the old values before ChangeType and reaches the new ones after it.
    const auto valueAt = [this](int32_t mode) { return QXDataPtr{ObjGetTDR(this), owner->DataPtr(this, mode)}; };
    MgErr err = QXDataPtr(now).CopyFrom(valueAt(kDataWritten));
    if (!err) err = QXDataPtr(usual).CopyFrom(valueAt(kDataDefault));
    if (!err) err = ChangeType(several ? MakeArrayTD(1, one) : one);
    if (!err) err = TakeSelection(now, valueAt(kDataWritten));
    if (!err) err = TakeSelection(usual, valueAt(kDataDefault));
    if (err) return err;
    // A single value can't hold several items, so the mode must give up kSeveral too. In the other
    // direction the mode is left alone.
    if (!several) listboxFlags &= ~uint32_t{kSeveral};
    constexpr uint32_t kTypeChanged = 0x80000010;
    SetHeapDocMod(heap, kTypeChanged);
    oUpdate(this, 0);
    return kErrNone;
}
