/*
 * Keeps the texts, symbols and disabled items of a list box, changes its selection and describes
 * its cells for drawing. The selection isn't stored here: it is the control's value in its owner's
 * data, which SelectedRows reads afresh and StoreSelection writes. Select, SelectRange and Toggle
 * first bring the rows into order and drop what can't be selected. Whatever changes the number of
 * items goes through ReplaceItems, which trims the row numbers kept elsewhere to the new count.
 * For drawing, GetCellInfo fills one shared cell, with FillCell setting its looks and ListboxCell
 * painting it. Lists of rows and columns are kept sorted, since they are searched by halving.
 */
#include "tables/Listbox.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <utility>

#include "QXManager/Colors.h"
#include "QXManager/Fonts.h"
#include "QXManager/Pens.h"
#include "heapobjs/DocMods.h"
#include "heapobjs/FindPart.h"
#include "heapobjs/HeapLoad.h"
#include "heapobjs/HeapObjSaveTable.h"
#include "heapobjs/OHExtension.h"
#include "heapobjs/ObjWatcher.h"
#include "heapobjs/ObjectDrawing.h"
#include "heapobjs/ObjectQueries.h"
#include "heapobjs/PanelImages.h"
#include "heapobjs/PanelState.h"
#include "heapobjs/ResizeParts.h"
#include "heapobjs/Templates.h"
#include "heapobjs/TypedValues.h"
#include "mgcore/StringUtils.h"
#include "panel/PanelEvents.h"
#include "qxrt/Drawing.h"
#include "qxrt/Errors.h"
#include "qxrt/Images.h"
#include "tables/Grid.h"
#include "tables/TableUndo.h"
#include "tdcore/QXDataPtr.h"
#include "tdcore/SharedTDs.h"
#include "tdcore/TDArray.h"
#include "undo/Backups.h"

static HeapClassRegistration<Listbox> gClass(kListboxControlClass, "Listbox Control", kBaseListboxClass, "DDO ");

// Fields.

static const SaveField kBaseFields[] = {
    Saved<&BaseListbox::listboxFlags>("listboxFlags", kSaveInt32),
    SavedByClass("focusRow"),
    SavedByClass("headerImage"),
    SavedByClass("lastSelRow"),
    SavedByClass("lastSelCol"),
    SavedByClass("table"),
    SavedByClass("baseListboxItemStrings"),
    SavedByClass("baseListboxDoubleClickedRow"),
    SavedByClass("baseListboxClickedColumnHeader"),
};
const HeapObjSaveTable& BaseListbox::Table() {
    // Built on the first call and linked to the table of BaseTable, so that the inherited fields
    // are found as well.
    static const HeapObjSaveTable table(kBaseFields, &BaseTable::Table());
    return table;
}
static const SaveField kFields[] = {
    SavedByClass("listboxClickedCell"),
    SavedByClass("listboxDisabledItems"),
    SavedByClass("listboxGlyphColumns"),
};
const HeapObjSaveTable& Listbox::SaveTable() const {
    static const HeapObjSaveTable table(kFields, &BaseListbox::Table());
    return table;
}

// Made on first use and owned by this object: Dispose deletes it and CompleteCopy duplicates it.
ListboxData& BaseListbox::Data() {
    if (!listData) listData = new ListboxData;
    return *listData;
}

SaveLoadErr BaseListbox::LoadObjectData(HeapLoad& load, const SLTag& tag, const SaveField& field) {
    int32_t unused;
    switch (tag.id) {
        case SaveTag("baseListboxItemStrings"):
            return Data().texts.Load(load.reader);
        case SaveTag("table"):
            return Data().symbols.Load(load);
        case SaveTag("headerImage"):
            return LoadImageField(load, &headerImage);
        case SaveTag("focusRow"):
        case SaveTag("lastSelRow"):
        case SaveTag("lastSelCol"):
        case SaveTag("baseListboxDoubleClickedRow"):
        // These are forgotten: there was no click since the panel was opened.
        case SaveTag("baseListboxClickedColumnHeader"):
            // The number must be read even though it is dropped, or the reader would stand in the
            // wrong place for the next field.
            return load.reader.ReadInt32(&unused);
        default:
            return BaseTable::LoadObjectData(load, tag, field);
    }
}
MgErr BaseListbox::EndLoadData(HeapLoad& load) {
    // The flags are loaded as a whole, so kShowsFocus may come in with them; it is taken out
    // because no row has the focus after loading.
    focusRow = lastSelRow = -1;
    lastSelCol = 0;
    listboxFlags &= ~uint32_t{kShowsFocus};
    return BaseTable::EndLoadData(load);
}
static SaveLoadErr LoadNumbers(LoadFormat& reader, std::vector<int32_t>* numbers) {
    UHandle array = nullptr;
    const SaveLoadErr err = Load1DArray(reader, GetInt32TDR(), &array);
    if (!err && array) {
        // The array begins with its length, followed by the numbers: 2, 7, 4 holds 7 and 4. A
        // negative length counts as empty. Sorting is needed because IsSelectable and FillCell use
        // binary_search on the results.
        const auto* const data = reinterpret_cast<const int32_t*>(*array);
        numbers->assign(data + 1, data + 1 + std::max(data[0], 0));
        std::sort(numbers->begin(), numbers->end());
    }
    // The numbers have been copied by now, so the handle is given up here, on the path of an error
    // as well.
    MakeArrayTD(1, GetInt32TDR()).DeflateDataEx(&array, true);
    return err;
}
SaveLoadErr Listbox::LoadObjectData(HeapLoad& load, const SLTag& tag, const SaveField& field) {
    if (tag.id == SaveTag("listboxClickedCell")) return LoadCellIndex(load.reader, &Data().clickedCell);
    if (tag.id == SaveTag("listboxDisabledItems")) return LoadNumbers(load.reader, &Data().disabled);
    if (tag.id == SaveTag("listboxGlyphColumns")) return LoadNumbers(load.reader, &Data().symbolColumns);
    return BaseListbox::LoadObjectData(load, tag, field);
}

MgErr BaseListbox::Dispose(int32_t mode) {
    // Both members are cleared as they are released, so nothing that runs in BaseTable::Dispose
    // can meet the old pointer or image.
    delete std::exchange(listData, nullptr);
    QXDisposeImage(std::exchange(headerImage, 0));
    return BaseTable::Dispose(mode);
}
MgErr BaseListbox::CompleteCopy(BasicObject* source, int32_t mode) {
    // At this point the copy still has the source's pointer and image. They are taken out first,
    // so that a copy that fails in BaseTable and is then disposed of doesn't release what belongs
    // to the source.
    const ListboxData* const its = std::exchange(listData, nullptr);
    const int32_t image = std::exchange(headerImage, 0);
    if (const MgErr err = BaseTable::CompleteCopy(source, mode)) return err;
    if (its) listData = new ListboxData(*its);
    headerImage = image;
    return image ? QXCopyImage(&headerImage) : MgErr{kErrNone};
}

BasicObject* BaseListbox::Init(Point place, int16_t templateId) {
    if (!BaseTable::Init(place, templateId)) return nullptr;
    ObjTemplate from(FourCC("BLbx"), templateId);
    if (!from) return nullptr;
    // The template holds the flags first and the image number behind them, so the two reads can't
    // change places. Number 0 means that the headers have no image.
    listboxFlags = from.Data().ReadUInt32();
    const int32_t image = from.Data().ReadInt32();
    headerImage = image ? GetPanelImage(image) : 0;
    focusRow = -1;
    tableFlags |= kScrollsByPixel;
    return this;
}
BasicObject* Listbox::Init(Point place, int16_t templateId) {
    // The value starts as a single row number. UseType returns nonzero on failure, and then the
    // whole Init fails.
    return !BaseListbox::Init(place, templateId) || UseType(GetInt32TDR()) ? nullptr : this;
}
uint32_t BaseListbox::SetIndicator(bool indicator) {
    const uint32_t changed = BaseTable::SetIndicator(indicator);
    // An indicator can't be dragged from or dropped on. The two flags don't come back when it is
    // made a control again.
    if (changed && indicator) listboxFlags &= ~uint32_t{kDragsItems | kTakesDrops};
    return changed;
}

// Items.

const std::string* Listbox::ItemText(int32_t row) const {
    // The pointer leads into the stored texts, so don't keep it over a call that changes them.
    // Null means that there is no such row.
    return Data().texts.Has(row, 0) ? &Data().texts.At(row, 0) : nullptr;
}
bool Listbox::IsSelectable(int32_t row) const {
    return row >= 0 && row < ItemCount() && SymbolOf({row, 0}) != kSeparator &&
           !std::binary_search(Data().disabled.begin(), Data().disabled.end(), row);
}
std::string Listbox::CellText(CellIndex cell) const {
    if (cell.row >= 0 && cell.col >= 0)
        return Data().texts.Has(cell.row, cell.col) ? Data().texts.At(cell.row, cell.col) : "";
    // A negative row asks for a column header and a negative column for a row header. In the
    // corner both are negative, so the index is too and the text is empty.
    const std::vector<std::string>& headers = cell.row < 0 ? Cells().columnHeaders : Cells().rowHeaders;
    const int32_t index = cell.row < 0 ? cell.col : cell.row;
    return index >= 0 && size_t(index) < headers.size() ? headers[size_t(index)] : std::string();
}
uint32_t Listbox::SetCellText(CellIndex cell, const std::string& text) {
    constexpr uint32_t kTextsChanged = 0x80000100;
    constexpr int32_t kMost = 1 << 24;
    // The limit also keeps the row + 1 and column + 1 below from overflowing.
    if (cell.row < kHeaderIndex || cell.col < kHeaderIndex || std::max(cell.row, cell.col) >= kMost)
        return kReplyFailed;
    if (CellText(cell) == text) return 0;
    if (cell.row < 0 || cell.col < 0) return StoreHeader(cell, text);
    ItemTexts& texts = Data().texts;
    // The texts grow just enough to hold the cell and never shrink here: with 3 rows and 2
    // columns, writing to {5, 0} makes 6 rows and 2 columns.
    if (!texts.Has(cell.row, cell.col)) {
        KeepForUndo(this);
        if (!texts.Resize(std::max(texts.Rows(), cell.row + 1), std::max(texts.Columns(), cell.col + 1)))
            return kReplyFailed;
    }
    texts.At(cell.row, cell.col) = text;
    SetHeapDocMod(heap, kTextsChanged);
    FitRow(cell.row);
    oUpdate(this, 0);
    return kReplyLookChanged | kReplyRedrawn;
}

uint32_t Listbox::ReplaceItems(ItemTexts texts) {
    constexpr uint32_t kTextsChanged = 0x80000100;
    const bool isShorter = texts.Rows() < ItemCount();
    // The width is remembered only while there are items. A list that goes from 5 columns to empty
    // and then to 3 is so still compared with 5, and counts as narrower.
    if (ItemCount()) Data().columnsBefore = DataSize(false);
    Data().texts = std::move(texts);
    const int32_t count = ItemCount();
    const auto hasGone = [count](int32_t row) { return row >= count; };
    std::erase_if(Data().disabled, hasGone);
    std::vector<int32_t> rows = SelectedRows();
    // The value is written only if a selected row has gone. This goes past Select, so the
    // selection can become empty even where the user couldn't empty it.
    const uint32_t reply = std::erase_if(rows, hasGone) ? StoreSelection(rows) : 0;
    // A focus of -1 stays -1, and an emptied list gives -1 too.
    focusRow = std::min(focusRow, count - 1);
    SetHeapDocMod(heap, kTextsChanged);
    FitAllRows();
    if (isShorter || indexPosRow >= count) ScrollBackToRows();
    const bool isNarrower = count && DataSize(false) < Data().columnsBefore;
    // Goes back to the first column only if the list has got narrower and the first visible column
    // no longer exists.
    if (isNarrower && indexPosCol >= DataSize(false)) SetFirstInView(false, 0);
    EndOldTip();
    oUpdate(this, 0);
    return reply | kReplyLookChanged | kReplyRedrawn;
}
uint32_t Listbox::DisableItems(std::vector<int32_t> disabled) {
    std::sort(disabled.begin(), disabled.end());
    disabled.erase(std::unique(disabled.begin(), disabled.end()), disabled.end());
    // Must be stored before the selection is looked through, because IsSelectable searches this
    // list.
    Data().disabled = std::move(disabled);
    std::vector<int32_t> rows = SelectedRows();
    const bool changes = std::erase_if(rows, [this](int32_t row) { return !IsSelectable(row); });
    oUpdate(this, 0);
    // StoreSelection is called directly, so disabling the only selected item leaves nothing
    // selected, whatever MayBeEmpty says.
    return (changes ? StoreSelection(rows) : 0) | kReplyLookChanged | kReplyRedrawn;
}
// Inserts count rows at a position, or removes -count rows from there on when count is negative,
// and renumbers all that refers to rows. Headers aren't moved here; InsertRow and RemoveRow do
// that.
uint32_t Listbox::MoveItems(int32_t at, int32_t count) {
    ItemTexts texts = std::move(Data().texts);
    if (count > 0)
        texts.InsertRows(at, count);
    else
        texts.RemoveRows(at, -count);
    Cells().looks.Move({at, 0}, count, 0);
    // Read before ReplaceItems, which judges the value by the new count while it still has the old
    // row numbers.
    std::vector<int32_t> selected = SelectedRows();
    for (std::vector<int32_t>* const rows : {&selected, &Data().disabled, ItemsThatGo()})
        if (rows) MoveRows(rows, at, count);
    // MoveCellIndex returns false for a row that has been removed, which then becomes -1. With at
    // 3 and count -2, row 6 becomes 4, while 3 and 4 become -1. Negative rows stay as they are.
    for (int32_t* const row : {&focusRow, &lastSelRow, &Data().doubleClickedRow}) {
        CellIndex cell = {*row, 0};
        *row = *row < 0 || MoveCellIndex(&cell, {at, 0}, count, 0) ? cell.row : -1;
    }
    if (!MoveCellIndex(&activeCell, {at, 0}, count, 0)) activeCell.row = kNoIndex;
    const uint32_t reply = ReplaceItems(std::move(texts));
    if (IsCellEdited()) {
        CellIndex edited = EditedCell();
        const bool stays = MoveCellIndex(&edited, {at, 0}, count, 0);
        // The label gets its new row before FitEditor, which goes by that position. If the edited
        // row itself was removed, editing ends instead.
        GetGrid()->labelPosRow = ToGrid(edited).row;
        stays ? GetGrid()->FitEditor() : GetGrid()->EndEdit();
    }
    // Written last, so that the renumbered rows replace whatever ReplaceItems has made of the old
    // ones.
    return reply | StoreSelection(selected);
}

namespace {
// Raised after the text has been stored. The event's data has a column only for list boxes with
// columns, so the type must fit the flag.
void TellOfCellText(const Listbox* listbox, CellIndex cell, const std::string& text) {
    const EventSource source = EventsOfControl(listbox);
    const EventText typed(text.data(), text.size());
    if (listbox->listboxFlags & BaseListbox::kHasColumns)
        RaiseEvent<MCLCellEditD>(source, kCellEditEvent, typed, cell.row, cell.col);
    else
        RaiseEvent<SCLCellEditD>(source, kCellEditEvent, typed, cell.row);
}
// Text that the user has typed into a cell, while programs are asked about it. They may change it.
class HeldCellText final : public FilterEventData {
public:
    HeldCellText(Listbox* listbox, CellIndex cell) : m_listbox(listbox), m_watcher(listbox), m_cell(cell) {}
    void CarryOut(EventD& answer) override {
        // Time has passed since the question was raised: the control may have been disposed of, or
        // the row removed. The text is then dropped.
        if (!m_watcher || !m_listbox->HasItemFor(m_cell)) return;
        const bool hasColumns = m_listbox->listboxFlags & BaseListbox::kHasColumns;
        const EventText& left =
            hasColumns ? static_cast<const MCLCellEditD&>(answer).text : static_cast<const SCLCellEditD&>(answer).text;
        // Taken from the answer and not from what was typed, because a program may have changed
        // it.
        const std::string text = LStrHandleToStdString(left.Get());
        m_listbox->SetCellText(m_cell, text);
        // The watcher is asked again, since the control may have gone while the text was being
        // set.
        if (m_watcher) TellOfCellText(m_listbox, m_cell, text);
    }

private:
    Listbox* const m_listbox;
    const ObjWatcher m_watcher;
    const CellIndex m_cell;
};
}  // namespace

// Header cells have a negative row and pass at once. Rows behind the last item pass only if
// ItemsAreWritten allows it.
bool Listbox::HasItemFor(CellIndex cell) const {
    return cell.row < ItemCount() || ItemsAreWritten();
}
// The way in for text that the user has typed. Unlike SetCellText, it asks programs first and
// tells them afterwards.
uint32_t Listbox::StoreCellText(CellIndex cell, const std::string& text) {
    if (CellText(cell) == text || !HasItemFor(cell)) return 0;
    const bool tells = FPHeapHasEventHandling(heap);
    // If the question is taken up, nothing is stored now and 0 is returned; HeldCellText stores
    // the text when the answer comes. If not, the text is stored at once below.
    if (tells && IsEventRegistered(EventsOfControl(this), kCellEditQuestion)) {
        const EventSource source = EventsOfControl(this);
        const EventText typed(text.data(), text.size());
        const auto hold = [&] { return std::make_unique<HeldCellText>(this, cell); };
        if (listboxFlags & kHasColumns
                ? RaiseQuestion<MCLCellEditD>(source, kCellEditQuestion, hold, typed, cell.row, cell.col)
                : RaiseQuestion<SCLCellEditD>(source, kCellEditQuestion, hold, typed, cell.row))
            return 0;
    }
    const ObjWatcher self(this);
    const uint32_t reply = SetCellText(cell, text);
    if (tells && self) TellOfCellText(this, cell, text);
    return reply;
}

// The value: a row, or an array of rows in their order.

QXDataPtr Listbox::Value(int32_t mode) const {
    // Without an owner the data is null, which SelectedRows takes for no selection and
    // StoreSelection for a failure.
    return {ObjGetTDR(this), owner ? owner->DataPtr(const_cast<Listbox*>(this), mode) : nullptr};
}
std::vector<int32_t> Listbox::SelectedRows() const {
    const QXDataPtr value = Value(2);
    std::vector<int32_t> rows;
    if (!value.data) return rows;
    if (!value.type.IsArray()) {
        if (!value.type.IsNumeric()) return rows;
        const int32_t row = value.GetInt32();
        // A single value below zero means that nothing is selected; StoreSelection writes -1 for
        // that.
        if (row >= 0) rows.push_back(row);
        return rows;
    }
    const UHandle array = value.GetHandle();
    // The length stands at the start of the array. A null handle is an empty array.
    const int32_t count = array ? *reinterpret_cast<const int32_t*>(*array) : 0;
    rows.resize(size_t(std::max(count, 0)));
    int32_t given = 0;
    value.GetNumericArray(kTCInt32, rows.data(), int32_t(rows.size()), &given);
    // A program may have stored them in any order.
    if (!std::is_sorted(rows.begin(), rows.end())) std::sort(rows.begin(), rows.end());
    return rows;
}
uint32_t Listbox::StoreSelection(const std::vector<int32_t>& rows) {
    if (rows == SelectedRows()) return 0;
    QXDataPtr value = Value(0);
    // The old value is backed up for undo before it is overwritten; if that fails, the selection
    // stays unchanged. An equal selection returned above and so leaves no backup.
    if (!value.data || BkUpDSObject(heap, this, 0)) return kReplyFailed;
    // A single value takes the first of the rows, so only an array can hold several.
    if (!value.type.IsArray())
        value.SetInt32(rows.empty() ? -1 : rows[0]);
    else if (value.SetNumericArray(kTCInt32, rows.data(), int32_t(rows.size())))
        return kReplyFailed;
    oUpdate(this, 0);
    return kReplyValueChanged | kReplyRedrawn;
}

bool BaseListbox::IsSelected(int32_t row) const {
    // While the list is drawn, the rows that Draw has read are used, instead of reading the value
    // anew for each cell.
    const std::vector<int32_t>* const drawn = Data().drawnSelection;
    const std::vector<int32_t> rows = drawn ? std::vector<int32_t>() : SelectedRows();
    return std::ranges::binary_search(drawn ? *drawn : rows, row);
}
void BaseListbox::Draw(void* data, int32_t mode) {
    const std::vector<int32_t> rows = SelectedRows();
    // The pointer leads to a local vector, so it has to be put back before returning. The outer
    // one is restored rather than null, which lets one drawing run inside another.
    const std::vector<int32_t>* const outer = std::exchange(Data().drawnSelection, &rows);
    BaseTable::Draw(data, mode);
    Data().drawnSelection = outer;
}
uint32_t BaseListbox::Select(std::vector<int32_t> rows, bool keepsUnseen) {
    const std::vector<int32_t> kept = keepsUnseen ? SelectedRows() : std::vector<int32_t>();
    // With keepsUnseen, rows that are already selected stay even if they can't be selected now;
    // only new ones have to pass IsSelectable.
    std::erase_if(rows, [&](int32_t row) { return !IsSelectable(row) && !std::ranges::binary_search(kept, row); });
    // Refuses to empty a selection that must have an item; the old one stays.
    if (rows.empty() && !MayBeEmpty()) return 0;
    if (!std::is_sorted(rows.begin(), rows.end())) std::sort(rows.begin(), rows.end());
    rows.erase(std::unique(rows.begin(), rows.end()), rows.end());
    // The rows are sorted by now, so the uppermost remains: {7, 3} becomes {3}.
    if (!SelectsSeveral() && rows.size() > 1) rows.resize(1);
    return keepsUnseen && SelectsSeveral() ? StoreSeenSelection(rows) : StoreSelection(rows);
}
uint32_t BaseListbox::SelectRange(int32_t from, int32_t to, bool adds) {
    std::vector<int32_t> rows = adds ? SelectedRows() : std::vector<int32_t>();
    // Both ends are brought into the list and may come in either order: 5 to 2 gives 2 to 5. In an
    // empty list both become 0, and Select drops that row. Disabled items in between are dropped
    // there too.
    from = std::clamp(from, 0, std::max(ItemCount() - 1, 0));
    to = std::clamp(to, 0, std::max(ItemCount() - 1, 0));
    rows.reserve(rows.size() + size_t(std::abs(to - from)) + 1);
    for (int32_t row = std::min(from, to); row <= std::max(from, to); row++) rows.push_back(row);
    return Select(std::move(rows), adds);
}
uint32_t BaseListbox::Toggle(int32_t row) {
    if (!IsSelectable(row)) return 0;
    // Select refuses the empty list where one item must stay selected, so toggling the only one
    // then does nothing.
    if (!SelectsSeveral()) return Select(IsSelected(row) ? std::vector<int32_t>() : std::vector{row});
    std::vector<int32_t> rows = SelectedRows();
    // erase returns how many it removed. If none, the row is put in at its sorted place; if it was
    // the last one and the selection may not be empty, nothing is stored.
    if (!std::erase(rows, row))
        rows.insert(std::lower_bound(rows.begin(), rows.end(), row), row);
    else if (rows.empty() && !MayBeEmpty())
        return 0;
    return StoreSeenSelection(rows);
}
int32_t BaseListbox::FocusRow() const {
    // With single selection, the selected row stands in for a missing focus, so that keys have a
    // place to start from.
    if (focusRow >= 0 || SelectsSeveral()) return focusRow;
    const std::vector<int32_t> rows = SelectedRows();
    return rows.empty() ? -1 : rows[0];
}

bool Listbox::IsItemDisabled(int32_t row) const {
    return std::ranges::binary_search(Data().disabled, row);
}
uint32_t Listbox::DisableItem(int32_t row, bool disable) {
    std::vector<int32_t> rows = Data().disabled;
    // Erased first in either case, so the row can't be in the list twice.
    std::erase(rows, row);
    if (disable) rows.push_back(row);
    return DisableItems(std::move(rows));
}
uint32_t Listbox::InsertRow(int32_t row, bool behind) {
    // behind counts as 0 or 1: behind row 4, the new row is 5. The headers are moved separately
    // because they aren't part of the item texts.
    MoveHeaders({row + behind, 0}, 1, 0);
    return MoveItems(row + behind, 1);
}
uint32_t Listbox::RemoveRow(int32_t row) {
    MoveHeaders({row, 0}, -1, 0);
    return MoveItems(row, -1);
}

// Symbols.

int32_t BaseListbox::SymbolImage(int32_t symbol) const {
    // The lower 16 bits are the symbol's number, the upper ones its indentation: 0x20005 is symbol
    // 5, indented by 2 steps.
    const int32_t number = int16_t(symbol);
    const int32_t own = Data().symbols.At(number);
    constexpr int32_t kFirstOfMore = 1000, kItsImage = 10000;
    // An own image goes before the others. Without one, numbers from 1000 on are taken from the
    // panel images if the flag is set, so 1003 is image 10003.
    if (number >= kFirstOfMore && !own && listboxFlags & kHasMoreSymbols)
        return GetPanelImage(kItsImage + number - kFirstOfMore);
    return number < 1 ? 0 : own ? own : BuiltInSymbol(number);
}
void BaseListbox::ShowSymbolsIn(int32_t column, bool show) {
    std::vector<int32_t>& columns = Data().symbolColumns;
    // Removed first, then put in at its sorted place, so the list has no duplicates and FillCell
    // can search it by halving.
    std::erase(columns, column);
    if (show) columns.insert(std::ranges::lower_bound(columns, column), column);
}
uint32_t BaseListbox::SetSymbol(CellIndex cell, int32_t symbol) {
    uint32_t reply = kReplyLookChanged;
    const int32_t item = ItemOfCell(cell).row;
    CellLook look;
    look.attributes = kCellGlyph;
    look.cells = {item, kEveryIndex};
    if (symbol == kSeparator) {
        // A separator can't be selected, so the row leaves the selection.
        std::vector<int32_t> rows = SelectedRows();
        if (std::erase(rows, cell.row)) reply |= StoreSelection(rows);
    } else if (SymbolOf(cell) != kSeparator) {
        look.cells = {item, tableFlags & kSymbolsInColumns ? cell.col : 0};
    } else {
        // look has no glyph set yet, so this clears the separator in every column before the one
        // cell gets its symbol.
        Cells().looks.Set(look);  // the separator was a look of the whole row
        look.cells = {item, tableFlags & kSymbolsInColumns ? cell.col : 0};
    }
    look.glyph = symbol;
    Cells().looks.Set(look);
    return reply;
}

// Cells.

GridAxis BaseListbox::Axis(bool rows) const {
    const GridAxis axis = BaseTable::Axis(rows);
    const Grid* const grid = rows || listboxFlags & kHasColumns ? nullptr : GetGrid();
    if (!grid) return axis;
    const Rect area = grid->CellArea();
    // A list box without columns has one column, which takes all the width that the row headers
    // leave.
    return axis.WithSize(RectWidth(&area) - axis.HeaderSize());
}

Rect ListboxCell::SymbolRect() const {
    constexpr int16_t kMargin = 2;
    Point32 letter;
    TMeasureText(reinterpret_cast<const uint8_t*>("M"), 1, font, &letter);
    // Centers the symbol on the first line of text, not on the cell, but never above the cell's
    // top. With a letter height of 20 and a symbol of 16 it begins 2 pixels down; with 12 it would
    // begin 2 above, so it starts at the top.
    const int32_t top = std::max(bounds.top + letter.v / 2 - symbolSize.v / 2, int32_t{bounds.top});
    const int32_t left = bounds.left + indent + kMargin;
    // Without a symbol the width is 0, unless room is kept so that the text lines up with other
    // rows.
    const int32_t width = symbol || keepsSymbolRoom ? symbolSize.h : 0;
    return {PinnedAdd16(top, 0), PinnedAdd16(left, 0), PinnedAdd16(top, symbolSize.v), PinnedAdd16(left, width)};
}
Rect ListboxCell::ContentRect() const {
    Rect content = BasicCell::ContentRect();
    if (symbol || keepsSymbolRoom) content.left = SymbolRect().right;
    return content;
}
CellZone ListboxCell::HitTestContent(Point p) const {
    const Rect place = SymbolRect();
    return DPtInRect(PackPoint(p), &place) ? kOnSymbol : BasicCell::HitTestContent(p);
}
void ListboxCell::DrawText() const {
    // Only set when the text alone is highlighted; the background must be painted before the text
    // goes over it.
    if (const Rect place = TextBackground(); highlight != kNoColor && !DEmptyRect(&place)) {
        const PenScope pen;
        DSelectNormPen(highlight, highlight);
        DPaintRect(&place);
    }
    BasicCell::DrawText();
    if (!symbol) return;
    // Draws the symbol in the middle at its own size, or smaller if there is no room for that.
    const Rect room = SymbolRect();
    Rect size = {}, place;
    IGetRect(symbol, &size);
    DOffsetRect(&size, -size.left, -size.top);
    DFitRectAspect(&size, &room, &place);
    const uint32_t color = highlight == kNoColor ? textColor : own.text;  // only the text is highlighted
    // The text color is in the lower half and the background color in the upper half.
    const ColorPair colors = color | uint64_t{backColor} << 32;
    IDraw(symbol, nullptr, &place, colors, colors);
}
void ListboxCell::Draw() const {
    // A separator is drawn as a line through the middle; text, symbol and focus frame are left
    // out.
    if (isSeparator) {
        const PenScope pen;
        if (backColor != kNoColor) {
            DSelectNormPen(backColor, backColor);
            DPaintRect(&bounds);
        }
        DrawLines();
        DSelectNormPen(textColor, 0);
        DMoveTo(bounds.left, (bounds.top + bounds.bottom) / 2);
        DLineTo(bounds.right, (bounds.top + bounds.bottom) / 2);
        return;
    }
    BasicCell::Draw();
    if (!hasFocus) return;
    Rect frame = bounds;
    if (!focusOnWholeCell) {
        // Two pixels are added here and one is taken off below, so the frame ends one pixel beyond
        // the text at the right and bottom.
        frame = TextBackground();
        frame.right += 2;
        frame.bottom += 2;
    }
    frame.right--;
    frame.bottom--;
    const PenScope pen;
    DSelectPen(gGrayPen, 0, 0xFFFFFF);
    DFrameRect(&frame);
}

void BaseListbox::FillCell(ListboxCell& cell, CellIndex index, CellState state) const {
    constexpr int32_t kIndentPixels = 10;
    const CellLook look = Cells().looks.At(ItemOfCell(index));
    const bool isData = index.row >= 0 && index.col >= 0;
    cell.font = look.font;
    cell.textMode = look.textMode | 0x2;
    cell.textColor = look.textColor;
    cell.backColor = look.backColor;
    cell.bottomLine = {tableFlags & kNoRowLines ? 0 : 1, borderColor};
    constexpr int32_t kDropLine = 3;  // the kind of line between the rows where dragged items would go
    // The mark lies under the row before the place of the drop. For a drop at row 0 that is row
    // -1, the header.
    if (Data().drop.row >= 0 && index.row == Data().drop.row - 1) cell.bottomLine = {kDropLine, 0};
    cell.rightLine = {tableFlags & kNoColumnLines || !(listboxFlags & kHasColumns) ? 0 : 1, borderColor};
    const int32_t symbol = isData ? look.glyph : 0;
    // A line goes through all columns, also those that have got symbols since.
    const bool isOnLine = isData && tableFlags & kSymbolsInColumns && SymbolOf({index.row, 0}) == kSeparator;
    // With symbols in several columns, the first column alone decides whether the whole row is a
    // separator.
    cell.isSeparator = isOnLine || symbol == kSeparator;
    if (cell.isSeparator) cell.rightLine.kind = 0;
    const bool showsSymbol = isData && listboxFlags & kShowsSymbols &&
                             (tableFlags & kSymbolsInColumns ? std::binary_search(Data().symbolColumns.begin(),
                                                                                  Data().symbolColumns.end(), index.col)
                                                             : !index.col);
    cell.symbol = showsSymbol && !cell.isSeparator ? SymbolImage(symbol) : 0;
    cell.keepsSymbolRoom = showsSymbol && !(tableFlags & kNoRoomWithoutSymbol);
    // The upper half of the symbol counts steps of 10 pixels, so 2 steps move the symbol and the
    // text behind it by 20.
    cell.indent = listboxFlags & kIndents && showsSymbol ? (symbol >> 16) * kIndentPixels : 0;
    // The picture of a plot needs more room.
    cell.symbolSize = partID == kTreeLegendPart ? Point{19, 29} : Point{16, 16};
    // Only images that were set for this list box give their own size; the others keep the fixed
    // one.
    if (cell.symbol && listboxFlags & kOwnSymbolSizes && Data().symbols.At(int16_t(symbol))) {
        Rect size = {};
        IGetRect(cell.symbol, &size);
        cell.symbolSize = {int16_t(RectHeight(&size)), int16_t(RectWidth(&size))};
    }
    cell.hasFocus =
        isData && !index.col && index.row == focusRow && listboxFlags & kShowsFocus && !gPanelState.noFocusFrames;
    cell.focusOnWholeCell = listboxFlags & kHighlightsRow;
    cell.highlight = kNoColor;
    // Keeps the colors from before dimming or highlighting; DrawText needs the text color for the
    // symbol when only the text is highlighted.
    cell.own = {cell.textColor, cell.backColor};
    cell.face = isData ? 0 : headerImage;
    // Headers are neither dimmed nor highlighted. Below, being disabled goes before being
    // selected.
    if (!isData) return;
    const uint32_t back = look.backColor == kNoColor ? GetObjCanvasColor(this, kCanvasColor) : look.backColor;
    if (state.isDisabled || cell.isSeparator) {
        DBlendColor(look.textColor, back, &cell.textColor, 2.0 / 3);
    } else if (state.isHighlighted) {
        // With kHighlightsRow the color becomes the cell's background; otherwise DrawText paints
        // it behind the text only. The text color is chosen anew so that it stands out from it.
        uint32_t highlight = selectionColor;
        DResolveColor(&highlight);
        cell.textColor = DMostDistinctColor(look.textColor, back, highlight);
        (listboxFlags & kHighlightsRow ? cell.backColor : cell.highlight) = highlight;
    }
}

BasicCell* Listbox::GetCellInfo(int32_t row, int32_t col) {
    // One cell and one text serve all calls, so the result holds only until the next call, and
    // only on the UI thread.
    static ListboxCell& cell = *new ListboxCell;
    static std::string text;
    const CellIndex index = FromGrid({row, col});
    const ListboxData& data = Data();
    // With kHighlightsCell the clicked cell is highlighted, whatever is selected. Otherwise it is
    // the selected rows, in the first column or across all of them.
    const bool isHit = listboxFlags & kHighlightsCell
                           ? index == data.clickedCell
                           : (!index.col || listboxFlags & kHighlightsRow) && IsSelected(index.row);
    FillCell(cell, index, {isHit, std::binary_search(data.disabled.begin(), data.disabled.end(), index.row)});
    cell.index = {row, col};
    text = CellText(index);
    // The cell only points to the text, which is why the string is static and must be assigned
    // before this.
    cell.text = reinterpret_cast<const uint8_t*>(text.data());
    cell.textLength = int32_t(text.size());
    return &cell;
}

uint32_t BaseListbox::DisplayVal(const void*, const void* value, int32_t) {
    if (!value) {
        DbgMsg(kDWarn) << "NULL pointer passed in for new data in base listbox's DisplayVal";
        return kReplyFailed;
    }
    if (!ObjIsShown(this)) return 0;
    // The new value needn't be taken over, because drawing reads the selection from the owner's
    // data again.
    oUpdate(this, 0);
    return kReplyRedrawn;
}
