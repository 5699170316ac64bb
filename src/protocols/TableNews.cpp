/*
 * Expresses the present state of a table, list or tree as properties and method calls that give
 * another panel the same state. ForEachLook makes a set of cells active in the table itself and
 * then names the properties to take over, so that the receiver can read the values there. ForItems
 * packs all items of a tree into two calls. Both do nothing for a tree with hidden items.
 * ChoosesCells and ChangesItems sort single property and method ids by the same numbers.
 */
#include "protocols/TableNews.h"

#include <algorithm>
#include <iterator>

#include "tables/TableRows.h"
#include "tables/Tree.h"
#include "tdcore/QXData.h"
#include "tdcore/SharedTDs.h"
#include "tdcore/TDArray.h"
#include "tdcore/TDCluster.h"

namespace {

constexpr uint32_t kL = kListboxIds, kT = kTableIds, kM = kMulticolumnIds, kD = kDigitalIds, kR = kTreeIds;
// The position in this list is the index into kActiveCell and into the first column numbers of
// kOfCells, so all three must keep the same order.
constexpr int32_t kKinds[] = {kListboxRefClass, kTableRefClass, kMulticolumnListboxRefClass, kDigitalTableRefClass,
                              kTreeRefClass};
constexpr uint32_t kActiveCell[std::size(kKinds)] = {kL + 0x29, kT + 0xF, kM + 0xE, kD + 0x12, kR + 9};
// The properties of an attribute have consecutive ids. For the font in a table these are kT + 0x27
// to kT + 0x2C.
constexpr struct {
    uint32_t attribute, count;          // so many properties have it
    uint32_t first[std::size(kKinds)];  // 0: that kind has none
} kOfCells[] = {
    {kCellTextColor, 1, {kL + 0x1D, kT + 0x10, kM + 0xF, kD + 0x13, kR + 0x15}},
    {kCellBackColor, 1, {kL + 0x2E, kT + 0x11, kM + 0x10, kD + 0x14, kR + 0x14}},
    {kCellWidth, 1, {0, kT + 0x13, kM + 0x12, 0, kR + 0x18}},
    {kCellHeight, 1, {kL + 0x2A, kT + 0x14, kM + 0x13, 0, kR + 0x17}},
    {kCellTextMode, 1, {kL + 0x36, kT + 0x2E, kM + 0x2D, 0, kR + 0x3C}},
    {kCellFont, 6, {kL + 0x17, kT + 0x27, kM + 0x26, 0, kR + 0x35}},  // its name, and five numbers
};

// Sets no value: the receiver has to fetch it from the table, where the right cells are active at
// that moment.
PropEntry Property(uint32_t id, const TDImpPtr& type) {
    PropEntry entry;
    entry.id = id;
    entry.type = type;
    return entry;
}
// A listbox chooses by a single number. The others use a pair whose first part is a string for
// trees and a number for the rest.
TDImpPtr TypeOfCell(int32_t refClass) {
    if (refClass == kListboxRefClass) return GetInt32TDR();
    return (MakeClusterTD() << (refClass == kTreeRefClass ? GetStringTDR() : GetInt32TDR()) << GetInt32TDR())
        .Canonical();
}

// Only saved panels have hidden items, and nothing could hide them on the viewer's panel.
bool HasHidden(const TreeItems& items) {
    for (int32_t i = 0; i < items.Count(); i++)
        if (items.At(i).flags & TreeItem::kHidden) return true;
    return false;
}

}  // namespace

bool ChoosesCells(uint32_t property) {
    // The subtraction below is unsigned, so one comparison checks both ids: smaller ids wrap
    // around to huge numbers and fail.
    constexpr uint32_t kColorsOfCells = kM + 0x3E;  // and the next one
    return std::ranges::count(kActiveCell, property) || property - kColorsOfCells < 2 || property == kR + 0xD ||
           property == kR + 0x13 || property == kR + 0x42;
}
bool ChangesItems(uint32_t method) {
    return (method >= 0x756A3803 && method <= 0x756A3809) || method == 0x756A380C || method == 0x756A380E ||
           method == 0x756A3817;
}

// A table of an unknown class is left alone. For others activeCell changes with each set and gets
// its old value back at the end.
void ForEachLook(BaseTable& table, const std::function<void(const PropEntry&)>& tell) {
    const int32_t refClass = GetQXObjClass(&table);
    const auto kind = std::ranges::find(kKinds, refClass) - std::begin(kKinds);
    if (kind == std::ssize(kKinds)) return;
    const PropEntry chooses = Property(kActiveCell[kind], TypeOfCell(refClass));
    const CellIndex before = table.activeCell;
    const auto choose = [&](CellIndex cells) {
        table.activeCell = cells;
        tell(chooses);
    };
    // Null for all but trees; the checks below use it to tell them apart.
    const TreeItems* const items = refClass == kTreeRefClass ? &static_cast<Tree&>(table).Items() : nullptr;
    if (items && HasHidden(*items)) return;
    // Goes through a copy, so that the list may change while the function is called.
    for (const CellLook& look : std::vector(table.Cells().looks.List())) {
        // Looks may remain for rows behind the last item of a tree; there is no item to show them.
        if (!look.attributes || (items && look.cells.row >= items->Count())) continue;
        choose(look.cells);
        // An id is told if this kind has it and the look sets the attribute. The first of the
        // font's properties is a string, the other five are numbers.
        for (const auto& one : kOfCells)
            for (uint32_t i = 0; i < one.count && one.first[kind] && look.attributes & one.attribute; i++)
                tell(Property(one.first[kind] + i, one.attribute == kCellFont && !i ? GetStringTDR() : GetInt32TDR()));
    }
    for (int32_t i = 0; items && i < items->Count(); i++) {
        if (!(items->At(i).flags & (TreeItem::kDisabled | TreeItem::kChildOnly))) continue;
        choose({i, 0});
        // Both properties are told even if one flag is set, which also gives the viewer the state
        // of the other.
        for (const uint32_t flag : {kR + 0xF, kR + 0x10}) tell(Property(flag, GetBooleanTDR()));
    }
    // Tells the choice as well, so that the viewer's panel ends with the same active cell as this
    // one.
    choose(before);
}

// The first call removes with an empty string, the second adds all items at once, so the order
// mustn't change.
void ForItems(const Tree& tree, const std::function<void(uint32_t, const PropEntry&)>& call) {
    constexpr uint32_t kRemove = 0x756A3803, kAddMany = 0x756A3817;
    const TreeItems& items = tree.Items();
    const ItemTexts& texts = tree.Data().texts;
    const TDImpPtr ofTexts = MakeArrayTD(1, GetStringTDR()).Canonical();
    // Position, tag, texts, symbol, whether it is open, level.
    const TDImpPtr item = (MakeClusterTD() << GetInt32TDR() << GetStringTDR() << ofTexts << GetInt32TDR()
                                           << GetBooleanTDR() << GetInt32TDR())
                              .Canonical();
    const QXLocalValue none(GetStringTDR()), all(MakeArrayTD(1, item).Canonical());
    QXDataPtr list = all;
    // If the list can't get its size, no call is made at all: removing without adding would leave
    // the viewer an empty tree.
    if (HasHidden(items) || list.SetArraySize(items.Count())) return;
    for (int32_t i = 0, level = 0; i < items.Count(); i++) {
        const TreeItem& its = items.At(i);
        const auto columns = texts.Has(i, 0) ? texts.Row(i) : std::span<const std::string>();
        // An item may be at most one level below the one before it, and the first is at 0. Stored
        // levels 0, 2, 3 become 0, 1, 2.
        level = std::min(its.level, i ? level + 1 : 0);  // programs may have changed single levels
        const QXDataPtr one = list.Element(i);
        one.Element(0).SetInt32(i);
        one.Element(1).SetString(its.tag);
        TextsToArray({columns.begin(), columns.end()}, one.Element(2));
        one.Element(3).SetInt32(tree.Cells().looks.At({i, 0}).glyph);
        // The tree stores which items are closed, while the method wants to know which are open.
        one.Element(4).SetInt32(!(its.flags & TreeItem::kClosed));
        one.Element(5).SetInt32(level);
    }
    for (const QXLocalValue* const value : {&none, &all}) {
        PropEntry parameter;
        // Without kRead the entry is a value to pass on, not one to fetch.
        parameter.flags = 0;
        parameter.type = value->type;
        parameter.data = value->data;
        call(value == &none ? kRemove : kAddMany, parameter);
    }
}
