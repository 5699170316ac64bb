/*
 * Copies what a table keeps outside its value and hands the undo system functions that exchange
 * the copy with the current state. Since they exchange instead of overwriting, the same function
 * serves undo and redo in turn. KeepForUndo copies everything and so has to run before a change,
 * while KeepTextForUndo gets the old text of one cell or header afterwards. Both find the table
 * again through a KeptObject and do nothing if it is gone.
 */
#include "tables/TableUndo.h"

#include <algorithm>
#include <memory>
#include <utility>

#include "heapobjs/FindPart.h"
#include "heapobjs/KeptObjects.h"
#include "heapobjs/OHExtension.h"
#include "tables/Grid.h"
#include "tables/Tree.h"
#include "undo/StateBackup.h"
#include "undo/Transactions.h"

static BaseListbox* ListOf(BaseTable* table) {
    return ObjIsKindOf(table, kBaseListboxClass) ? static_cast<BaseListbox*>(table) : nullptr;
}
static Tree* TreeOf(BaseTable* table) {
    return ObjClassId(table) == kTreeClass ? static_cast<Tree*>(table) : nullptr;
}

void KeepForUndo(BaseTable* table) {
    const VirtualInstrument* const vi = HeapGetVI(table->heap);
    if (!vi || !CurTransactionKind(vi)) return;
    struct State {
        std::unique_ptr<TableCells> cells;
        std::unique_ptr<ListboxData> list;
        std::unique_ptr<TreeItems> items;
    };
    // Shared, so that copies of the function below exchange one and the same state.
    const auto state = std::make_shared<State>();
    size_t bytes = 0;
    state->cells = std::make_unique<TableCells>(table->Cells());
    if (BaseListbox* const list = ListOf(table)) {
        state->list = std::make_unique<ListboxData>(list->Data());
        // A rough size: 100 rows of 3 columns count as 300 string objects, without the characters
        // that these keep elsewhere.
        bytes += sizeof(std::string) * size_t(state->list->texts.Rows()) * size_t(state->list->texts.Columns());
    }
    if (Tree* const tree = TreeOf(table)) {
        state->items = std::make_unique<TreeItems>(tree->Items());
        bytes += sizeof(TreeItem) * size_t(state->items->Count());
    }
    const auto exchangeAll = [object = KeptObject(table), state] {
        auto* const now = static_cast<BaseTable*>(object.Get());
        if (!now) return;
        if (now->IsCellEdited()) now->GetGrid()->EndEdit();
        // Ownership changes sides: the table gets the kept object, and the state takes over the
        // one that the table had, so neither is freed here.
        const auto exchange = [](auto& kept, auto*& its) {
            auto* const old = std::exchange(its, kept.release());
            kept.reset(old);
        };
        exchange(state->cells, now->cells);
        if (BaseListbox* const list = ListOf(now)) exchange(state->list, list->listData);
        if (Tree* const tree = TreeOf(now)) exchange(state->items, tree->items);
        // The table may have fewer rows now: position 40 becomes 9 when there are 10 rows, and 0
        // when there are none.
        now->SetFirstInView(true, std::min(now->indexPosRow, std::max(now->DataSize(true) - 1, 0)));
    };
    BkUpOther(vi, exchangeAll, bytes);
}

// Null if there is no such text. The pointer is good only until the texts or headers change their
// number.
static std::string* TextBehind(BaseTable* table, CellIndex item) {
    if (item.row >= 0 && item.col >= 0) {
        BaseListbox* const list = ListOf(table);
        return list && list->Data().texts.Has(item.row, item.col) ? &list->Data().texts.At(item.row, item.col)
                                                                  : nullptr;
    }
    std::vector<std::string>& headers = item.row < 0 ? table->Cells().columnHeaders : table->Cells().rowHeaders;
    const int32_t index = item.row < 0 ? item.col : item.row;
    return index >= 0 && size_t(index) < headers.size() ? &headers[size_t(index)] : nullptr;
}
void KeepTextForUndo(BaseTable* table, CellIndex item, const std::string& old) {
    const auto text = std::make_shared<std::string>(old);
    BkUpOther(HeapGetVI(table->heap), [object = KeptObject(table), item, text] {
        auto* const now = static_cast<BaseTable*>(object.Get());
        std::string* const its = now ? TextBehind(now, item) : nullptr;
        if (!its) return;
        its->swap(*text);
        now->FitRow(now->CellOfItem(item).row);
        oUpdate(now, 0);
    });
}
