// Rows for properties that several of the five kinds of tables have, each by an id of its own: see
// heapobjs/ObjectProperties.h.
#pragma once
#include <utility>

#include "heapobjs/ObjectProperties.h"

class BaseTable;

uint32_t Redrawn(BaseTable* table);  // has the table drawn; answers that its look has changed

struct TableRow {
    ObjFunction<PropCall> function;
    // The first id for list boxes, tables, multicolumn list boxes, digital tables and trees; 0: that kind doesn't have
    // the property.
    uint32_t ids[5];
    uint32_t count = 1;  // the number of consecutive ids
    uint32_t flags = kPropLookFlags;
};
constexpr uint32_t kListboxIds = 0x06337400, kTableIds = 0x06338000, kMulticolumnIds = 0x18D99000,
                   kDigitalIds = 0x7494C000, kTreeIds = 0x756A3C00;

template <size_t N>
struct RowsOfTables {
    PropRow rows[N];
};
template <size_t N, size_t... kPlaces>
constexpr RowsOfTables<N> RowsOfKind(const TableRow (&all)[N], int32_t kind, std::index_sequence<kPlaces...>) {
    const auto make = [kind](const TableRow& row) {
        const uint32_t first = row.ids[kind];
        return first ? PropRow(first, first + row.count - 1, row.function, kPropAnyType, row.flags)
                     : PropRow(1, 0, row.function);  // an id that no property has
    };
    return {{make(all[kPlaces])...}};
}
template <const auto& kAll>
class TableProperties {  // registers the rows of a static array for all five kinds
    template <int32_t kKind>
    static constexpr auto kRows = RowsOfKind(kAll, kKind, std::make_index_sequence<std::size(kAll)>());
    const PropRows m_listbox{kListboxRefClass, kRows<0>.rows}, m_table{kTableRefClass, kRows<1>.rows},
        m_multicolumn{kMulticolumnListboxRefClass, kRows<2>.rows}, m_digital{kDigitalTableRefClass, kRows<3>.rows},
        m_tree{kTreeRefClass, kRows<4>.rows};
};
