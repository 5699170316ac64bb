/*
 * Makes a tree show a wanted list of rows, given as blocks. SetLegendRows walks down the blocks
 * while HasLegendRows finds them in the tree by tag and level, and there it refreshes texts,
 * symbols and closed states in place. From the first block that differs, the rest of the tree is
 * removed and InsertRows adds the remaining blocks. Items, texts and cell looks share one row
 * number, so they have to be moved together.
 */
#include "graphs/LegendRows.h"

#include <algorithm>
#include <iterator>

#include "tables/Tree.h"

// Inserts many rows at once, since each single change of a tree's items would walk through all of them.
static void InsertRows(Tree* legend, int32_t at, const std::vector<LegendRow>& rows) {
    ItemTexts& texts = legend->Data().texts;
    const auto count = int32_t(rows.size());
    const int32_t columns = rows.empty() ? 0 : int32_t(rows[0].texts.size());
    // Nothing has been inserted yet when this fails, so items and texts still have the same number
    // of rows.
    if (columns > texts.Columns() && !texts.Resize(texts.Rows(), columns)) return;
    texts.InsertRows(at, count);
    legend->Items().Insert(at, count);
    // Looks are kept by row number. Two rows put at 3 into a tree of 5 move the looks from row 3
    // on; at 5 there is nothing below to move.
    if (at + count < legend->Items().Count()) legend->Cells().looks.Move({at, kEveryIndex}, count, 0);
    for (int32_t i = 0; i < count; i++) {
        const LegendRow& row = rows[size_t(i)];
        legend->Items().SetTag(at + i, row.tag, true);
        legend->Items().SetLevel(at + i, row.level);
    }
    SetLegendTexts(legend, at, rows);
}
bool HasLegendRows(const Tree& legend, int32_t at, const std::vector<LegendRow>& rows) {
    const TreeItems& items = legend.Items();
    // The block must fill the item's whole span: 3 rows at 4 need EndOf(4) to be 7. An empty block
    // doesn't match, which ends the reuse of rows in SetLegendRows.
    if (rows.empty() || !items.Has(at) || items.EndOf(at) != at + int32_t(rows.size())) return false;
    return std::all_of(rows.begin(), rows.end(), [&](const LegendRow& row) {
        const TreeItem& item = items.At(at++);
        return item.tag == row.tag && item.level == row.level;
    });
}
bool SetLegendTexts(Tree* legend, int32_t at, const std::vector<LegendRow>& rows) {
    ItemTexts& texts = legend->Data().texts;
    bool changed = false;
    for (const LegendRow& row : rows) {
        for (int32_t column = 0; column < std::min(int32_t(row.texts.size()), texts.Columns()); column++) {
            std::string& text = texts.At(at, column);
            if (text == row.texts[size_t(column)]) continue;
            text = row.texts[size_t(column)];
            changed = true;
        }
        if (row.symbol >= 0 && legend->Cells().looks.At({at, 0}).glyph != row.symbol) {
            CellLook look;
            look.cells = {at, 0};
            look.attributes = kCellGlyph;
            look.glyph = row.symbol;
            legend->Cells().looks.Set(look);
            changed = true;
        }
        const uint32_t flags = legend->Items().At(at).flags, wanted = row.isClosed ? uint32_t{TreeItem::kClosed} : 0;
        if ((flags & TreeItem::kClosed) != wanted) {
            // Replaces the closed bit alone and keeps the item's other flags.
            legend->Items().SetFlags(at, (flags & ~uint32_t{TreeItem::kClosed}) | wanted);
            changed = true;
        }
        at++;
    }
    return changed;
}
void SetLegendRows(Tree* legend, const std::vector<std::vector<LegendRow>>& blocks) {
    // A tree that is still being loaded may have another number of texts than of items.
    ItemTexts& texts = legend->Data().texts;
    if (!texts.Resize(legend->Items().Count(), texts.Columns())) return;
    int32_t at = 0;
    auto block = blocks.begin();
    // Blocks after the first mismatch are rebuilt even if the tree has them further down, because
    // their row numbers may differ.
    for (; block != blocks.end() && HasLegendRows(*legend, at, *block); ++block) {
        SetLegendTexts(legend, at, *block);
        at += int32_t(block->size());
    }
    std::vector<LegendRow> added;
    for (; block != blocks.end(); ++block) added.insert(added.end(), block->begin(), block->end());
    if (at < legend->Items().Count()) legend->RemoveItems(at, legend->Items().Count());
    InsertRows(legend, at, added);
    legend->FitAllRows();
}
