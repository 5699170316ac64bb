// The items of a tree, in the order in which they are shown: the children of an item follow it, one level deeper. Each
// item has a tag, a name by which programs know it, and which no other item has.
#pragma once
#include <string>
#include <unordered_map>
#include <vector>

#include "mgcore/MgTypes.h"
#include "saveload/SaveLoadErr.h"

class LoadFormat;

struct TreeItem {
    enum Flags : uint32_t {
        kClosed = 0x1,  // its children aren't shown
        kDisabled = 0x2,
        kChildOnly = 0x4,  // it can't have children
        kHidden = 0x8,     // neither the item nor its children are shown
    };
    uint32_t flags = 0;
    std::string tag;
    int32_t level = 0;
};

class TreeItems {
public:
    int32_t Count() const { return int32_t(m_items.size()); }
    bool Has(int32_t item) const { return item >= 0 && item < Count(); }
    const TreeItem& At(int32_t item) const { return m_items[size_t(item)]; }

    // For these the items must exist.
    int32_t EndOf(int32_t item) const;     // the first item behind all that it contains
    int32_t ParentOf(int32_t item) const;  // -1 for none
    bool HasChildren(int32_t item) const { return item + 1 < Count() && At(item + 1).level > At(item).level; }
    bool HasShownChild(int32_t item) const;
    bool AreSiblings(int32_t a, int32_t b) const;
    int32_t PlaceOfChild(int32_t parent,
                         // The place for a new child; parent -1: at the top; position -1: last.
                         int32_t position) const;

    // Rows are the items that are shown. Rows beyond the last stand for items beyond the last.
    int32_t RowCount() const { return int32_t(Rows().size()); }
    int32_t ItemInRow(int32_t row) const;
    int32_t RowOf(int32_t item) const;  // for an item that isn't shown, the row before it
    bool IsShown(int32_t item) const;

    int32_t Find(const std::string& tag) const;  // -1 when no item has it
    // Changes the tag so that it is unique and none of the engine's own; exactly: takes it as it is.
    void SetTag(int32_t item, std::string tag, bool exactly = false);

    void SetFlags(int32_t item, uint32_t flags);
    void SetLevel(int32_t item, int32_t level);
    void Insert(int32_t at, int32_t count);  // the new items have no tags, and level 0
    void Remove(int32_t at, int32_t count);
    // order: the old item for each new place from first on.
    void Reorder(int32_t first, const std::vector<int32_t>& order);
    // Loads the items, and corrects levels and tags that a tree can't have.
    SaveLoadErr Load(LoadFormat& reader, int32_t texts);

private:
    const std::vector<int32_t>& Rows() const;
    void ItemsMoved(int32_t from);
    void PlacesMove(int32_t by);
    void RowsChange(int32_t from);  // rows before this item stay

    std::vector<TreeItem> m_items;
    // Results that would otherwise need a walk through all items each time.
    mutable std::vector<int32_t> m_rows;  // the item in each row, as far as known
    mutable int32_t m_inRows = 0;         // the number of items that m_rows covers
    mutable int32_t m_closed = 0;         // the level of the last of them whose children aren't shown
    mutable bool m_placesAreGood = false;
    // The items of tags; each may have moved by up to m_moved.
    mutable std::unordered_map<std::string, int32_t> m_places;
    mutable int32_t m_moved = 0;
    mutable int64_t m_steps = 0;                             // steps that searches have taken from these places
    mutable bool m_hasTwins = false;                         // some items have the same tag
    std::unordered_map<std::string, int32_t> m_nextNumbers;  // numbers to append to tags that are already in use
};
