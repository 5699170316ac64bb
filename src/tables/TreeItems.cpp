/*
 * Keeps a tree as one flat list in which levels alone tell parents from children, so walks compare
 * levels instead of following links. Two results are remembered beside the list: which item is in
 * each row, and roughly where each tag is. Lookups fill them when needed, even in const methods,
 * and changes to the list must cut them back through RowsChange, PlacesMove or ItemsMoved. Parent
 * searches rely on no item being more than one level deeper than the one before it, which Load
 * enforces for saved items.
 */
#include "tables/TreeItems.h"

#include <algorithm>
#include <cctype>

#include "execsupp/TextResults.h"
#include "mgcore/MemoryManager.h"
#include "saveload/ObjectLoaders.h"

// With levels 0, 1, 2, 1, 0 the end of item 0 is 4 and that of item 1 is 3. An item without
// children ends at the next index.
int32_t TreeItems::EndOf(int32_t item) const {
    int32_t end = item + 1;
    while (end < Count() && At(end).level > At(item).level) end++;
    return end;
}
int32_t TreeItems::ParentOf(int32_t item) const {
    const int32_t level = At(item).level;
    if (!level) return -1;  // saves going through all items before it
    while (--item >= 0 && At(item).level >= level) continue;
    return item;
}
bool TreeItems::HasShownChild(int32_t item) const {
    for (int32_t i = item + 1; i < Count() && At(i).level > At(item).level; i++)
        if (At(i).level == At(item).level + 1 && !(At(i).flags & TreeItem::kHidden)) return true;
    return false;
}
bool TreeItems::AreSiblings(int32_t a, int32_t b) const {
    if (!Has(a) || !Has(b)) return false;
    const auto [first, last] = std::minmax(a, b);
    // A lower level in between means that another parent has begun: with levels 0, 1, 0, 1 the
    // items 1 and 3 aren't siblings.
    for (int32_t i = first; i <= last; i++)
        if (At(i).level < At(first).level) return false;
    return At(last).level == At(first).level;
}
int32_t TreeItems::PlaceOfChild(int32_t parent, int32_t position) const {
    if (parent < 0 && position < 0)
        return Count();  // saves going through the whole tree for each item that is added
    const int32_t level = parent < 0 ? 0 : At(parent).level + 1;
    int32_t at = parent + 1;
    // With levels 0, 1, 2, 1, 0 position 1 under item 0 gives 3. Position -1 matches no count, so
    // the walk goes on to the end of the children, 4.
    for (int32_t children = 0; at < Count() && At(at).level >= level; at++)
        if (At(at).level == level && children++ == position) break;
    return at;
}

// Rows.

const std::vector<int32_t>& TreeItems::Rows() const {
    if (!m_inRows) {
        m_rows.clear();
        m_closed = INT32_MAX;
    }
    for (; m_inRows < Count(); m_inRows++) {
        const TreeItem& item = At(m_inRows);
        // Below a closed item at level 1, levels 2 and 3 are skipped until an item at level 1 or
        // less comes.
        if (item.level > m_closed) continue;
        m_closed = item.flags & (TreeItem::kClosed | TreeItem::kHidden) ? item.level : INT32_MAX;
        if (!(item.flags & TreeItem::kHidden)) m_rows.push_back(m_inRows);
    }
    return m_rows;
}
void TreeItems::RowsChange(int32_t from) {
    if (from >= m_inRows) return;
    m_rows.erase(std::lower_bound(m_rows.begin(), m_rows.end(), from), m_rows.end());
    // Covering starts again right behind the last row that is left, so items there which aren't
    // shown are looked at once more. That row is before the change, so its flags still give the
    // right m_closed.
    m_inRows = m_rows.empty() ? 0 : m_rows.back() + 1;
    if (m_inRows) m_closed = At(m_rows.back()).flags & TreeItem::kClosed ? At(m_rows.back()).level : INT32_MAX;
}
int32_t TreeItems::ItemInRow(int32_t row) const {
    if (row < 0) return row;
    const std::vector<int32_t>& rows = Rows();
    // With 10 items in 3 rows, row 4 stands for item 11; RowOf turns this back into 4.
    return row < int32_t(rows.size()) ? rows[size_t(row)] : row - int32_t(rows.size()) + Count();
}
int32_t TreeItems::RowOf(int32_t item) const {
    if (item < 0) return item;
    const std::vector<int32_t>& rows = Rows();
    if (item >= Count()) return int32_t(rows.size()) + item - Count();
    return int32_t(std::upper_bound(rows.begin(), rows.end(), item) - rows.begin()) - 1;
}
bool TreeItems::IsShown(int32_t item) const {
    return Has(item) && std::binary_search(Rows().begin(), Rows().end(), item);
}

// Tags.

void TreeItems::ItemsMoved(int32_t from) {
    RowsChange(from);
    m_placesAreGood = false;
}
void TreeItems::PlacesMove(int32_t by) {
    constexpr int32_t kMost = 256;
    // Insertions and removals add up rather than cancel out, as m_moved must bound the shift of
    // every item.
    if (by > kMost || (m_moved += by) > kMost) m_placesAreGood = false;
}
int32_t TreeItems::Find(const std::string& tag) const {
    if (!m_placesAreGood) {
        m_places.clear();
        m_hasTwins = false;
        for (int32_t i = 0; i < Count(); i++)
            if (!At(i).tag.empty()) m_hasTwins |= !m_places.try_emplace(At(i).tag, i).second;
        m_placesAreGood = true;
        m_moved = 0;
        m_steps = 0;
    }
    const auto found = tag.empty() ? m_places.end() : m_places.find(tag);
    if (found == m_places.end()) return -1;
    // An item may have moved forward or back, so the search starts at the earliest possible place:
    // 37 for a recorded 40 with 3 moved.
    const int32_t first = std::max(found->second - m_moved, 0);
    int32_t item = first;
    while (item < Count() && At(item).tag != tag) item++;
    m_steps += item - first;
    if (m_steps > Count()) m_placesAreGood = false;  // after many steps it is better to go through all items again
    return item < Count() ? item : -1;
}

static std::string Trimmed(const std::string& text) {
    const auto isSpace = [](char c) { return std::isspace(uint8_t(c)) != 0; };
    const auto first = std::find_if_not(text.begin(), text.end(), isSpace);
    // Stopping at first makes a text of spaces alone come out empty.
    const auto last = std::find_if_not(text.rbegin(), std::make_reverse_iterator(first), isSpace).base();
    return {first, last};
}
void TreeItems::SetTag(int32_t item, std::string tag, bool exactly) {
    std::string& own = m_items[size_t(item)].tag;
    if (!exactly) {
        tag = Trimmed(tag);
        if (tag.starts_with("TREE_")) tag.insert(0, "_");
        // Without this, Find would meet the item's own tag and number it needlessly.
        if (!tag.empty() && own == tag) return;
        if (tag.empty() || Find(tag) >= 0) {
            // A second "Plot" becomes "Plot_1", and an empty tag "_1". The counter saves trying
            // the numbers again that are already used.
            int32_t& number = m_nextNumbers.try_emplace(tag, 1).first->second;
            std::string numbered;
            do {
                numbered = tag + "_" + std::to_string(number++);
            } while (Find(numbered) >= 0);
            tag = std::move(numbered);
        }
    }
    if (own == tag) return;
    // The one entry of a shared tag may stand for another item, so it can't just be erased.
    if (!own.empty() && m_hasTwins) m_placesAreGood = false;
    if (m_placesAreGood) {  // kept up to date, so that changing many tags doesn't go through all items each time
        m_places.erase(own);
        if (!tag.empty()) {
            const auto [place, isNew] = m_places.try_emplace(tag, item);
            place->second = std::min(place->second, item);
            m_hasTwins |= !isNew;
        }
    }
    // A tag becomes free here, so a lower number may be available again.
    if (!own.empty()) m_nextNumbers.clear();
    own = std::move(tag);
}

// Changes.

void TreeItems::SetFlags(int32_t item, uint32_t flags) {
    m_items[size_t(item)].flags = flags;
    RowsChange(item);
}
void TreeItems::SetLevel(int32_t item, int32_t level) {
    m_items[size_t(item)].level = level;
    RowsChange(item);
}
void TreeItems::Insert(int32_t at, int32_t count) {
    if (at < Count()) PlacesMove(count);
    RowsChange(at);
    m_items.insert(m_items.begin() + std::clamp(at, 0, Count()), size_t(count), {});
}
void TreeItems::Remove(int32_t at, int32_t count) {
    at = std::clamp(at, 0, Count());
    const int32_t end = at + std::clamp(count, 0, Count() - at);
    if (m_hasTwins) m_placesAreGood = false;
    PlacesMove(end - at);
    // The tags must leave the map while the items still exist to be read.
    for (int32_t i = at; m_placesAreGood && i < end; i++) m_places.erase(At(i).tag);
    RowsChange(at);
    m_items.erase(m_items.begin() + at, m_items.begin() + end);
    m_nextNumbers.clear();
}
void TreeItems::Reorder(int32_t first, const std::vector<int32_t>& order) {
    std::vector<TreeItem> moved;
    moved.reserve(order.size());
    // order must name each old index of the range once; with first 2 and {4, 2, 3}, item 4 comes
    // to place 2.
    for (const int32_t item : order) moved.push_back(std::move(m_items[size_t(item)]));
    std::move(moved.begin(), moved.end(), m_items.begin() + first);
    ItemsMoved(first);
}

// Loading saved items.

SaveLoadErr TreeItems::Load(LoadFormat& reader, int32_t texts) {
    static const SLTag kItems[] = {{0, "nodeFlags"}, {1, "tag"}, {2, "indentLevel"}, kEndOfTags};
    struct ItemLoader final : ISpecificObjectLoader {
        explicit ItemLoader(TreeItem& to) : ISpecificObjectLoader(nullptr, 0, kItems), item(to) {}
        SaveLoadErr LoadItem(LoadFormat& from, const SLTag& field) override {
            if (field.id == 0) return from.ReadInt32(reinterpret_cast<int32_t*>(&item.flags));
            if (field.id == 2) return from.ReadInt32(&item.level);
            AutoDSHandle<LStrHandle> text;
            if (SaveLoadErr err = from.ReadLStr(text.Var())) return err;
            item.tag = TextOf(text.Get());
            return kSLDone;
        }
        TreeItem& item;
    };
    struct Loader final : IGenericArrayLoader {
        SaveLoadErr SetSize(int32_t count) override {
            items.assign(size_t(count), {});
            return kSLDone;
        }
        SaveLoadErr LoadElement(LoadFormat& from, int32_t index) override {
            return ItemLoader(items[size_t(index)]).Load(from);
        }
        std::vector<TreeItem> items;
    } loader;
    if (SaveLoadErr err = loader.Load(reader)) return err;
    // The items are replaced after loading has succeeded, so a failure leaves the old ones.
    m_items = std::move(loader.items);
    m_items.resize(std::max(m_items.size(), size_t(std::max(texts, 0))));
    int32_t most = 0;
    for (TreeItem& item : m_items) {
        // Saved levels 2, 0, 3 become 0, 0, 1.
        item.level = std::clamp(item.level, 0, most);
        most = item.level + 1;
    }
    m_nextNumbers.clear();
    ItemsMoved(0);
    return kSLDone;
}
