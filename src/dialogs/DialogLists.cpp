// Lists in dialogs.
#include <algorithm>
#include <utility>

#include "dialogs/DialogLists.h"
#include "dialogs/Dialogs.h"
#include "heapobjs/DocMods.h"
#include "heapobjs/OHExtension.h"
#include "heapobjs/ObjectQueries.h"
#include "mgcore/StringUtils.h"
#include "tables/Listbox.h"

static Listbox* ListOf(ObjectHeap* dialog, int32_t item) {
    return static_cast<Listbox*>(DlgGetItemOfClass(dialog, item, kListboxControlClass));
}
static std::string Text(ConstPStr text) {
    return text ? std::string(reinterpret_cast<const char*>(text + 1), text[0]) : std::string();
}

// Replaces all rows of a list. The old rows' symbols go with them, and none of the new rows is disabled.
static void ReplaceRows(Listbox* list, ItemTexts rows) {
    if (const int32_t count = list->ItemCount()) list->Cells().looks.Move({0, 0}, -count, 0);
    list->Data().disabled.clear();
    list->ReplaceItems(std::move(rows));
}

int32_t DlgGetListRowCount(ObjectHeap* dialog, int32_t item) {
    const Listbox* const list = ListOf(dialog, item);
    return list ? list->ItemCount() : 0;
}
void DlgDeleteList(ObjectHeap* dialog, int32_t item) {
    Listbox* const list = ListOf(dialog, item);
    if (!list) return;
    list->StoreSelection({});
    ReplaceRows(list, {});
}
MgErr DlgInsertListItem(ObjectHeap* dialog, int32_t item, int32_t row, ConstPStr text, int32_t symbol) {
    Listbox* const list = ListOf(dialog, item);
    if (!list) return kErrBadArg;
    const int32_t count = list->ItemCount();
    if (row < 0 || row > count) row = count;
    list->MoveItems(row, 1);
    return DlgReplaceListItem(dialog, item, row, text, symbol);
}
MgErr DlgReplaceListItem(ObjectHeap* dialog, int32_t item, int32_t row, ConstPStr text, int32_t symbol) {
    Listbox* const list = ListOf(dialog, item);
    if (!list || row < 0 || row >= list->ItemCount()) return kErrBadArg;
    list->SetCellText({row, 0}, Text(text));
    constexpr int32_t kLine = -1, kNumber = 0xFFFFFF;  // the number's other bits are flags, which are set separately
    list->SetSymbol({row, 0}, symbol == kLine ? symbol : symbol & kNumber);
    oUpdate(list, 0);
    return kErrNone;
}
void DlgDeleteListItem(ObjectHeap* dialog, int32_t item, int32_t row) {
    Listbox* const list = ListOf(dialog, item);
    if (list && list->ItemCount()) list->MoveItems(std::clamp(row, 0, list->ItemCount() - 1), -1);
}
int32_t DlgFindListItem(ObjectHeap* dialog, int32_t item, ConstPStr text) {
    const Listbox* const list = ListOf(dialog, item);
    for (int32_t row = 0; list && row < list->ItemCount(); row++)
        if (*list->ItemText(row) == Text(text)) return row;
    return -1;
}

void DlgEnableListItem(ObjectHeap* dialog, int32_t item, int32_t row, uint32_t enable) {
    Listbox* const list = ListOf(dialog, item);
    if (!list || row < 0 || row >= list->ItemCount()) return;
    std::vector<int32_t> disabled = list->Data().disabled;
    std::erase(disabled, row);
    if (!enable) disabled.push_back(row);
    list->DisableItems(std::move(disabled));
}
int32_t DlgIsListItemEnabled(ObjectHeap* dialog, int32_t item, int32_t row) {
    const Listbox* const list = ListOf(dialog, item);
    return list && list->IsSelectable(row);
}
int32_t DlgGetListItemGlyph(ObjectHeap* dialog, int32_t item, int32_t row) {
    const Listbox* const list = ListOf(dialog, item);
    return list && row >= 0 && row < list->ItemCount() ? list->SymbolOf({row, 0}) : 0;
}
void DlgSetListItemGlyph(ObjectHeap* dialog, int32_t item, int32_t row, int32_t symbol) {
    Listbox* const list = ListOf(dialog, item);
    if (!list || row < 0 || row >= list->ItemCount()) return;
    list->SetSymbol({row, 0}, symbol);
    oUpdate(list, 0);
}
void DlgSetListTopRow(ObjectHeap* dialog, int32_t item, int32_t row) {
    Listbox* const list = ListOf(dialog, item);
    if (!list || row < 0) return;
    list->SetFirstInView(true, std::clamp(row, 0, std::max(list->LastFirstInView(true), 0)));
    oUpdate(list, 0);
}

int32_t DlgGetSelectedMultiListItem(ObjectHeap* dialog, int32_t item, int32_t after) {
    const Listbox* const list = ListOf(dialog, item);
    if (!list) return -1;
    const std::vector<int32_t> rows = list->SelectedRows();
    const auto found = std::upper_bound(rows.begin(), rows.end(), after);
    return found == rows.end() ? -1 : *found;
}
int32_t DlgGetNumSelectedListItems(ObjectHeap* dialog, int32_t item) {
    const Listbox* const list = ListOf(dialog, item);
    return list ? int32_t(list->SelectedRows().size()) : 0;
}
void DlgSetSelectedListItem(ObjectHeap* dialog, int32_t item, int32_t row, uint32_t scroll) {
    Listbox* const list = ListOf(dialog, item);
    if (!list || row >= list->ItemCount()) return;
    list->Select(row < 0 ? std::vector<int32_t>() : std::vector<int32_t>{row});
    if (row >= 0) list->focusRow = list->lastSelRow = row;  // keys and Shift go on from there
    if (scroll && row >= 0) list->ScrollToCell({row, 0}, true);
    oUpdate(list, 0);
}
int32_t DlgGetDoubleClickListItem(ObjectHeap* dialog, int32_t item, int32_t* row) {
    Listbox* const list = ListOf(dialog, item);
    if (!list) return false;
    const int32_t clicked = std::exchange(list->Data().doubleClickedRow, kEveryIndex);
    if (row) *row = clicked;
    return clicked != kEveryIndex;
}

void DlgClearList(ObjectHeap* dialog, int32_t item, uint32_t reset) {
    if (reset) return DlgDeleteList(dialog, item);
    if (Listbox* const list = ListOf(dialog, item)) ReplaceRows(list, {});
}
MgErr DlgReplaceList(ObjectHeap* dialog, int32_t item, CPStrHandle texts) {
    Listbox* const list = ListOf(dialog, item);
    if (!list) return kErrNone;
    ItemTexts rows;
    if (texts && (*texts)->cnt > 0) {
        rows.Resize((*texts)->cnt, 1);
        const uint8_t* next = (*texts)->str;
        for (int32_t row = 0; row < (*texts)->cnt; row++, next += next[0] + 1) rows.At(row, 0) = Text(next);
    }
    ReplaceRows(list, std::move(rows));
    return kErrNone;
}
int32_t DlgSetListItemGlyphFlags(ObjectHeap* dialog, int32_t item, int32_t row, uint32_t flags) {
    constexpr int32_t kNone = -1, kNumber = 0xFFFFFF;
    const int32_t symbol = DlgGetListItemGlyph(dialog, item, row);
    if (symbol == kNone) return symbol;
    DlgSetListItemGlyph(dialog, item, row, int32_t(flags << 24) | (symbol & kNumber));
    return 0;
}
MgErr DlgMCListChangeGlyphs(ObjectHeap* dialog, int32_t item, int32_t first, int32_t count, const int32_t* symbols,
                            int32_t column) {
    Listbox* const list = ListOf(dialog, item);
    if (!symbols) {
        DbgMsg(kDWarn) << "NULL glyphs passed to DlgMCListChangeGlyphs!";
        return kErrBadArg;
    }
    if (!list || first < 0 || column < 0) return kErrNone;
    for (int32_t i = 0; i < std::min(count, list->ItemCount() - first); i++)
        list->SetSymbol({first + i, column}, symbols[i]);
    oUpdate(list, 0);
    return kErrNone;
}

void DlgSetListMultiSelect(ObjectHeap* dialog, int32_t item, uint32_t on) {
    Listbox* const list = ListOf(dialog, item);
    if (!list) return;
    SetDialogListIsSingle(dialog, item, !on || !ObjGetTDR(list).IsArray());
    oUpdate(list, 0);
}
static const std::string* SelectedText(ObjectHeap* dialog, int32_t item, int32_t* row) {
    const Listbox* const list = ListOf(dialog, item);
    const std::vector<int32_t> rows = list ? list->SelectedRows() : std::vector<int32_t>();
    const int32_t selected = rows.empty() ? -1 : rows.front();
    if (row) *row = selected;
    return selected >= 0 && selected < list->ItemCount() ? list->ItemText(selected) : nullptr;
}
int32_t DlgGetSelectedListItem(ObjectHeap* dialog, int32_t item, int32_t* row, LStrHandle text) {
    const std::string* const selected = SelectedText(dialog, item, row);
    if (text) StdStringToLStrHandleSafe(selected ? *selected : std::string(), &text);
    return selected != nullptr;
}
int32_t DlgGetSelectedListItemText(ObjectHeap* dialog, int32_t item, int32_t* row, PStr text) {
    const std::string* const selected = SelectedText(dialog, item, row);
    if (text) StdStringToPStr(selected ? *selected : std::string(), text);
    return selected != nullptr;
}
MgErr DlgSelectMultiListItems(ObjectHeap* dialog, int32_t item, int32_t count, const int32_t* rows, uint32_t select) {
    Listbox* const list = ListOf(dialog, item);
    if (!select) DbgMsg(kDWarn) << "bSelect not supported in DlgSelectMultiListItems -- ignored.";
    if (!list || !(list->listboxFlags & BaseListbox::kSeveral)) return kErrBadArg;
    std::vector<int32_t> selected;
    for (int32_t i = 0; i < count; i++)
        if (rows[i] >= 0 && rows[i] < list->ItemCount()) selected.push_back(rows[i]);
    std::ranges::sort(selected);
    selected.erase(std::unique(selected.begin(), selected.end()), selected.end());
    list->Select(std::move(selected));
    oUpdate(list, 0);
    return kErrNone;
}
int32_t DlgGetSelectedListItems(ObjectHeap* dialog, int32_t item, std::vector<int32_t>* rows,
                                std::vector<std::string>* texts) {
    const Listbox* const list = ListOf(dialog, item);
    *rows = list ? list->SelectedRows() : std::vector<int32_t>();
    if (texts) texts->clear();
    for (size_t i = 0; texts && i < rows->size(); i++) {
        const std::string* const text = list->ItemText((*rows)[i]);
        texts->push_back(text ? *text : std::string());
    }
    return !rows->empty() || (list && list->listboxFlags & BaseListbox::kSeveral);
}
int32_t DlgSetSelectedListItems(ObjectHeap* dialog, int32_t item, const std::vector<int32_t>& rows, uint32_t scroll) {
    Listbox* const list = ListOf(dialog, item);
    if (!list) return 0;
    const int32_t first = rows.empty() ? -1 : rows.front();
    DlgSetSelectedListItem(dialog, item, first, scroll);
    if (list->listboxFlags & BaseListbox::kSeveral)
        DlgSelectMultiListItems(dialog, item, int32_t(rows.size()), rows.data(), true);
    return 1;
}
void DlgClearListSelection(ObjectHeap* dialog, int32_t item) {
    DlgSetSelectedListItem(dialog, item, -1, 0);
}
MgErr DlgUpdateListNow(ObjectHeap* dialog, int32_t item) {
    Listbox* const list = ListOf(dialog, item);
    if (!list) return kErrBadArg;
    const WindHandle window = HeapGetWindow(dialog);
    if (!window || !WIsVisible(window)) return kErrNone;
    oUpdate(list, 0);
    WUpdate(window);
    return kErrNone;
}

void SetDialogRows(ObjectHeap* dialog, int32_t item, const std::vector<DialogRow>& rows) {
    Listbox* const list = ListOf(dialog, item);
    if (!list) return;
    list->StoreSelection({});
    ItemTexts texts;
    texts.Resize(int32_t(rows.size()), 1);
    std::vector<int32_t> disabled;
    CellLook look;
    look.attributes = kCellGlyph;
    list->Cells().looks.Set(look);
    for (size_t i = 0; i < rows.size(); i++) {
        const int32_t row = int32_t(i);
        texts.At(row, 0) = rows[i].text;
        if (rows[i].isDisabled) disabled.push_back(row);
        if (!rows[i].symbol) continue;
        look.cells = {row, 0};
        look.glyph = rows[i].symbol;
        list->Cells().looks.Set(look);
    }
    list->SetFirstInView(true, 0);
    list->focusRow = list->lastSelRow = -1;  // keys begin anew
    list->Data().disabled.clear();
    list->ReplaceItems(std::move(texts));
    list->DisableItems(std::move(disabled));
}
void ScrollDialogList(ObjectHeap* dialog, int32_t item, int32_t rows) {
    const Listbox* const list = ListOf(dialog, item);
    if (list) DlgSetListTopRow(dialog, item, std::max(list->FirstInView(true) + rows, 0));
}
void SetDialogListIsSingle(ObjectHeap* dialog, int32_t item, bool single) {
    Listbox* const list = ListOf(dialog, item);
    if (!list) return;
    list->listboxFlags &= ~uint32_t{BaseListbox::kSeveral};
    if (!single) list->listboxFlags |= BaseListbox::kSeveral;
}
