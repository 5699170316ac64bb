// Trees: list boxes whose items have others in them, which the user opens and closes. The value is the tag of the
// selected item, or an array of tags.
//
// Rows are what can be seen, and what BaseListbox works with; items are all that there are.
#pragma once
#include "tables/Listbox.h"
#include "tables/TreeItems.h"

struct TreeCell final : ListboxCell {
    int32_t level = -1;    // how many steps the item is drawn to the right; -1: no item
    int32_t expander = 0;  // an image; 0 for none
    bool hasLines = false, linesToChildren = false, isFirst = false;
    uint32_t ends = 0;  // a bit for each level whose line ends in this row
    uint32_t lineColor = 0;

    static constexpr int32_t kStep = 16;
    Rect ExpanderZone() const;

protected:
    void DrawText() const override;
    CellZone HitTestContent(Point p) const override;
};

class Tree final : public BaseListbox {
public:
    enum TreeFlags : uint32_t {
        kExpanders = 0x7,  // which images they have, or none
        kLines = 0x10,
        kAllSelectable = 0x20,
        kFixedExpanders = 0x40,  // the desktop's images; all of its look is fixed
        kParentsSelectable = 0x80,
        kAllChildOnly = 0x100,
        kDropsBetween = 0x200,  // dropping near the upper edge of an item, or on its lower half, goes between items
        kOnlySiblings = 0x400,  // only siblings are selected together
        kNoTopIndent = 0x800,
        kUsualLines = 0x1000,
    };
    uint32_t treeFlags, hierarchyColor;
    TreeItems* items;  // owned; see Items

    const HeapObjSaveTable& SaveTable() const override;
    BasicObject* Init(Point place, int16_t templateId) override;
    SaveLoadErr LoadObjectData(HeapLoad& load, const SLTag& tag, const SaveField& field) override;
    MgErr EndLoadData(HeapLoad& load) override;
    MgErr Dispose(int32_t mode) override;
    MgErr CompleteCopy(BasicObject* source, int32_t mode) override;
    BasicCell* GetCellInfo(int32_t row, int32_t col) override;
    GridAxis Axis(bool rows) const override;
    uint32_t Mouse(const ToolRecord& tool, DoitStep at, ActionRecord& record) override;
    // Answers an item, which may be within a closed one, and its column.
    uint32_t LocateObject(ObjRecipe& place) override;
    uint32_t Doit(DoitStep at, uint32_t action, ActionRecord& record) override;
    uint32_t InternalPopUp(ActionRecord& record) override;

    TreeItems& Items();
    const TreeItems& Items() const { return const_cast<Tree*>(this)->Items(); }
    CellIndex ItemOfCell(CellIndex cell) const override { return {Items().ItemInRow(cell.row), cell.col}; }
    CellIndex CellOfItem(CellIndex item) const override { return {Items().RowOf(item.row), item.col}; }
    int32_t DataSize(bool rows) const override { return rows ? Items().RowCount() : Data().texts.Columns(); }
    std::string CellText(CellIndex cell) const override;
    uint32_t StoreCellText(CellIndex cell, const std::string& text) override;  // asks programs first
    uint32_t SetItemText(int32_t item, int32_t column, const std::string& text, bool isNamedAfterIt);

    int32_t ItemCount() const override { return Items().RowCount(); }
    const std::string* ItemText(int32_t row) const override;
    bool IsSelectable(int32_t row) const override { return IsItemSelectable(Items().ItemInRow(row)); }
    bool IsItemSelectable(int32_t item) const;
    std::vector<int32_t> SelectedRows() const override;
    uint32_t StoreSelection(const std::vector<int32_t>& rows) override;
    uint32_t StoreSeenSelection(const std::vector<int32_t>& rows) override;
    std::vector<std::string> SelectedTags() const;
    uint32_t StoreTags(const std::vector<std::string>& tags);
    bool IsChildOnly(int32_t item) const;

    // Opens or closes an item. Programs are asked first, and told afterwards. 0: it has no children, or is in that
    // state already.
    uint32_t OpenItem(int32_t item, bool open);
    void SetOpen(int32_t item, bool open);
    void SetAllOpen(bool open);
    void ShowItem(int32_t item);  // opens the items around it, and scrolls to it

    struct NewItem {
        std::vector<std::string> texts;  // one for each column
        std::string tag;
        int32_t level = 0, symbol = 0;
        bool isChildOnly = false;
    };
    void InsertItem(int32_t at, const NewItem& item);
    // contentStays: the children of a single removed item move up by one level.
    void RemoveItems(int32_t first, int32_t end, bool contentStays = false);
    // Moves items, which are given in their order, one behind the other. to: a place in the present order of items.
    // False: an item would come into itself.
    bool MoveItems(const std::vector<int32_t>& which, int32_t to, int32_t level, bool withContent = true);
    uint32_t Indent(int32_t item, bool deeper);  // moves its children along; 0: it can't change its level
    // Sorts the children of an item, or the whole tree for -1.
    void Sort(int32_t parent, int32_t column, bool anyCase, bool deep, bool descending);

protected:
    uint32_t TrackCells(ActionRecord& record) override;
    void RaiseDoubleClick(int32_t row, const ActionRecord& record) override;
    bool IsItemDisabled(int32_t row) const override;
    uint32_t DisableItem(int32_t row, bool disable) override;
    uint32_t InsertRow(int32_t row, bool behind) override;
    uint32_t RemoveRow(int32_t row) override;
    MgErr DescribeDragged(const std::vector<int32_t>& dragged, DragData& data) const override;
    DragPlace PlaceForDrop(Point where) const override;
    bool AcceptsDrag(const DragRecord& drag, DragPlace place) const override;
    uint32_t TakeDrop(const DragRecord& drag, DragPlace place, uint32_t modifiers) override;
    uint32_t RemoveDragged(const std::vector<int32_t>& dragged) override;
    bool AsksAboutPlace(DragPlace place, uint32_t modifiers) override;

private:
    class KeepPlaces;
    class HeldDrop;
    class HeldPlace;
    uint32_t ClickCode(int32_t item, CellZone zone) const;
    std::string TagAt(DragPlace place) const;  // the tag by which programs know the place
    struct DropTarget {                        // the place and level for an item that is dropped
        int32_t item = -1, level = 0;
    };
    DropTarget TargetOf(DragPlace place) const;  // item -1: no drop is possible there
    uint32_t MoveDragged(const std::vector<std::string>& tags, DropTarget target);
    uint32_t CopyDragged(const Tree& source, int32_t item, DropTarget target);
    uint32_t SelectItems(const std::vector<std::string>& tags);
    bool ShowsLines() const { return treeFlags & (kLines | kUsualLines); }
    void ReorderItems(int32_t first, const std::vector<int32_t>& order, KeepPlaces& places);
};
