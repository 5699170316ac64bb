// The items of a tree, in the order in which they are shown: what is in an item follows it, one level deeper. Each has
// a tag, a name by which programs know it, and which no other item has.
#pragma once
#include <string>
#include <unordered_map>
#include <vector>

#include "mgcore/MgTypes.h"
#include "saveload/SaveLoadErr.h"

class LoadFormat;

struct TreeItem {
    enum Flags : uint32_t {
        kClosed = 0x1,  // what is in it isn't shown
        kDisabled = 0x2,
        kChildOnly = 0x4,  // nothing can be in it
        kHidden = 0x8,     // it isn't shown either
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

    // The items must be there.
    int32_t EndOf(int32_t item) const;     // behind all that is in it
    int32_t ParentOf(int32_t item) const;  // -1 for none
    bool HasChildren(int32_t item) const { return item + 1 < Count() && At(item + 1).level > At(item).level; }
    bool HasShownChild(int32_t item) const;
    bool AreSiblings(int32_t a, int32_t b) const;
    int32_t PlaceOfChild(int32_t parent,
                         int32_t position) const;  // of a new one; parent -1: at the top; position -1: last

    // Rows are those items that are shown. Rows beyond the last stand for items beyond the last.
    int32_t RowCount() const { return int32_t(Rows().size()); }
    int32_t ItemInRow(int32_t row) const;
    int32_t RowOf(int32_t item) const;  // of one that isn't shown the row before it
    bool IsShown(int32_t item) const;

    int32_t Find(const std::string& tag) const;  // -1 when no item has it
    // Changed so that it is none of the engine's and no other item's, unless it is to be exactly this.
    void SetTag(int32_t item, std::string tag, bool exactly = false);

    void SetFlags(int32_t item, uint32_t flags);
    void SetLevel(int32_t item, int32_t level);
    void Insert(int32_t at, int32_t count);  // without tags, at level 0
    void Remove(int32_t at, int32_t count);
    void Reorder(int32_t first, const std::vector<int32_t>& order);  // from there on: which item comes next
    // With levels and tags that a tree can have, whatever the stream says.
    SaveLoadErr Load(LoadFormat& reader, int32_t texts);

private:
    const std::vector<int32_t>& Rows() const;
    void ItemsMoved(int32_t from);
    void PlacesMove(int32_t by);
    void RowsChange(int32_t from);  // those before it stay

    std::vector<TreeItem> m_items;
    // What would take a walk through all items each time.
    mutable std::vector<int32_t> m_rows;  // the item in each, as far as they are known
    mutable int32_t m_inRows = 0;         // the items that they tell of
    mutable int32_t m_closed = 0;         // the level of the last one whose content isn't shown
    mutable bool m_placesAreGood = false;
    mutable std::unordered_map<std::string, int32_t> m_places;  // of tags, or at most m_moved from there
    mutable int32_t m_moved = 0;
    mutable int64_t m_steps = 0;                             // that searches have taken from there
    mutable bool m_hasTwins = false;                         // with the same tag
    std::unordered_map<std::string, int32_t> m_nextNumbers;  // behind tags that were wanted again
};
