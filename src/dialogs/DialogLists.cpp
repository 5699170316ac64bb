// Lists in dialogs.
#include <algorithm>
#include <utility>

#include "dialogs/DialogLists.h"
#include "dialogs/Dialogs.h"
#include "editor/DocMods.h"
#include "execsupp/TextResults.h"
#include "heapobjs/OHExtension.h"
#include "panel/PanelQueries.h"
#include "tables/Listbox.h"

static Listbox* ListOf(ObjectHeap* dialog, int32_t item) {
    DDO* const control = DialogItem(dialog, item);
    if (ObjIsKindOf(control, kListboxControlClass)) return static_cast<Listbox*>(control);
    DbgMsg(kDWarn) << "Calling Dlg for Base Listbox Control on a non-Base Listbox Control!";
    return nullptr;
}
static std::string Text(ConstPStr text) {
    return text ? std::string(reinterpret_cast<const char*>(text + 1), text[0]) : std::string();
}

int32_t DlgGetListRowCount(ObjectHeap* dialog, int32_t item) {
    const Listbox* const list = ListOf(dialog, item);
    return list ? list->ItemCount() : 0;
}
void DlgClearList(ObjectHeap* dialog, int32_t item, uint32_t reset) {
    Listbox* const list = ListOf(dialog, item);
    if (!list) return;
    if (reset) {
        list->StoreSelection({});
        list->SetFirstInView(true, 0);
    }
    list->ReplaceItems({});
}
void DlgDeleteList(ObjectHeap* dialog, int32_t item) {
    DlgClearList(dialog, item, true);
}
MgErr DlgReplaceList(ObjectHeap* dialog, int32_t item, CPStrHandle texts) {
    Listbox* const list = ListOf(dialog, item);
    if (!list) return kErrNone;
    ItemTexts rows;
    if (texts) rows.Resize((*texts)->cnt, 1);
    for (int32_t i = 0; i < rows.Rows(); i++) rows.At(i, 0) = Text(CPStrIndex(texts, i));
    list->ReplaceItems(std::move(rows));
    return kErrNone;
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
    list->SetSymbol({row, 0}, symbol);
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
MgErr DlgMCListChangeGlyphs(ObjectHeap* dialog, int32_t item, int32_t first, int32_t count, const int32_t* symbols,
                            int32_t column) {
    if (!symbols) {
        DbgMsg(kDWarnInternal) << "NULL glyphs passed to DlgMCListChangeGlyphs!";
        return kErrBadArg;
    }
    Listbox* const list = ListOf(dialog, item);
    if (!list || first < 0 || column < 0 || column >= list->DataSize(false)) return kErrNone;
    const int32_t room = std::max(list->ItemCount() - first, 0);
    for (int32_t i = 0; i < std::min(count, room); i++) list->SetSymbol({first + i, column}, symbols[i]);
    oUpdate(list, 0);
    return kErrNone;
}
void DlgSetListTopRow(ObjectHeap* dialog, int32_t item, int32_t row) {
    Listbox* const list = ListOf(dialog, item);
    if (!list || row < 0) return;
    list->SetFirstInView(true, std::clamp(row, 0, std::max(list->ItemCount() - list->CountInView(true), 0)));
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

int32_t DlgGetSelectedListItemText(ObjectHeap* dialog, int32_t item, int32_t* row, PStr text) {
    const Listbox* const list = ListOf(dialog, item);
    const std::vector<int32_t> rows = list ? list->SelectedRows() : std::vector<int32_t>();
    const std::string* const its = rows.empty() ? nullptr : list->ItemText(rows[0]);
    if (row) *row = rows.empty() ? -1 : rows[0];
    if (text) CToPStr(its ? its->substr(0, 255).c_str() : "", text);
    return !rows.empty();
}
int32_t DlgGetSelectedListItem(ObjectHeap* dialog, int32_t item, int32_t* row, LStrHandle text) {
    int32_t selected;
    const int32_t found = DlgGetSelectedListItemText(dialog, item, &selected, nullptr);
    if (row) *row = selected;
    if (!text) return found;
    const std::string* const its = found ? ListOf(dialog, item)->ItemText(selected) : nullptr;
    return SetText(&text, its ? *its : std::string_view()) ? 0 : found;
}
MgErr DlgSelectMultiListItems(ObjectHeap* dialog, int32_t item, int32_t count, const int32_t* rows, uint32_t select) {
    if (!select) DbgMsg(kDWarnInternal) << "bSelect not supported in DlgSelectMultiListItems -- ignored.";
    Listbox* const list = ListOf(dialog, item);
    if (!list) return kErrBadArg;
    if (!ObjGetTDR(list).IsArray()) {
        DbgMsg(kDWarnInternal) << "Called DlgSelectMultiListItems on scalar SCL!  (Use DlgSetSelectedListItem.)";
        return kErrBadArg;
    }
    std::vector<int32_t> wanted(rows, rows + std::max(count, 0));
    std::erase_if(wanted, [&](int32_t row) { return row < 0 || row >= list->ItemCount(); });
    list->Select(std::move(wanted));
    oUpdate(list, 0);
    return kErrNone;
}
void DlgClearListSelection(ObjectHeap* dialog, int32_t item) {
    Listbox* const list = ListOf(dialog, item);
    if (!list) return;
    list->StoreSelection({});
    oUpdate(list, 0);
}
void DlgSetListMultiSelect(ObjectHeap* dialog, int32_t item, uint32_t several) {
    const Listbox* const list = ListOf(dialog, item);
    if (list) SetDialogListIsSingle(dialog, item, !several || !ObjGetTDR(list).IsArray());
}
int32_t DlgUpdateListNow(ObjectHeap* dialog, int32_t item) {
    Listbox* const list = ListOf(dialog, item);
    if (!list) return 1;
    const WindHandle window = HeapGetWindow(dialog);
    oUpdate(list, 0);
    if (window && WIsVisible(window)) WUpdate(window);
    return 0;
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
    list->Data().disabled.clear();
    list->ReplaceItems(std::move(texts));
    list->DisableItems(std::move(disabled));
}
void SetDialogListIsSingle(ObjectHeap* dialog, int32_t item, bool single) {
    Listbox* const list = ListOf(dialog, item);
    if (!list) return;
    list->listboxFlags &= ~uint32_t{BaseListbox::kSeveral};
    if (!single) list->listboxFlags |= BaseListbox::kSeveral;
}
