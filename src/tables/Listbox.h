// List boxes: the user chooses one of their items, or several, by mouse, by keys, or by typing how it begins.
//
// What list boxes and trees have in common is BaseListbox. It knows items by their rows; what the value says of them is
// for the classes that derive from it.
#pragma once
#include "tables/BaseTable.h"
#include "tables/ListboxItems.h"

struct DragRecord;  // heapobjs/DragRecord.h
enum class Sweep;

struct ListboxCell : BasicCell {
    int32_t symbol = 0;  // an image; 0 for none
    int32_t indent = 0;  // in pixels
    Point symbolSize = {16, 16};
    bool keepsSymbolRoom = false, isSeparator = false, hasFocus = false, focusOnWholeCell = false;
    uint32_t highlight = 0;      // the colour behind the text, or kNoColor
    Colors own = {0, 0xFFFFFF};  // the item's colours when it isn't selected

    void Draw() const override;
    Rect ContentRect() const override;
    Colors ColorsForTyping() const override { return own; }
    Rect SymbolRect() const;

protected:
    void DrawText() const override;
    CellZone HitTestContent(Point p) const override;
};

struct DragPlace {      // where dragged items would go; rows are those that can be seen
    int32_t row = -1;   // in front of this row; -1: not between rows
    int32_t into = -1;  // into this item of a tree; -1: into none
    bool operator==(const DragPlace&) const = default;
    explicit operator bool() const { return row >= 0 || into >= 0; }
};

struct ListboxData {  // what a list box or a tree keeps besides its value
    ItemTexts texts;
    ItemSymbols symbols;
    std::vector<int32_t> disabled, symbolColumns;  // rows and columns, in ascending order
    int32_t columnsBefore = 0;                     // of the last items: many programs empty a list before they fill it
    // The last clicks, until a program asks for them; kEveryIndex: none. In trees doubleClickedRow is an item.
    int32_t doubleClickedRow = kEveryIndex, clickedHeader = kEveryIndex;
    CellIndex clickedCell = {-5, -5};
    DragPlace drop;                                        // the place that is marked
    bool isDropUnmarked = false;                           // the program marks the place itself
    const std::vector<int32_t>* drawnSelection = nullptr;  // kept while the list is drawn, as each cell needs it
};

class BaseListbox : public BaseTable {
public:
    enum ListFlags : uint32_t {
        kAtLeastOne = 0x1,  // one item at least is always selected
        kSeveral = 0x2,     // several items may be selected
        kSelectionMode = 0x3,
        kDragsItems = 0x8,
        kCaseCounts = 0x10,  // case counts in typing; with the next one it doesn't
        kAnyCase = 0x20,
        kHasColumns = 0x80,
        kHighlightsCell = 0x100,
        kIndents = 0x200,  // the high half of an item's symbol indents it
        kShowsSymbols = 0x1000,
        kHasMoreSymbols = 0x8000,  // has symbols from 1000 on
        kTakesDrops = 0x4000,
        kEditsItems = 0x10000,  // a click on a selected item edits its text
        kShowsFocus = 0x20000,
        kIgnoresDragging = 0x40000,
        kOwnSymbolSizes = 0x80000,
        kHighlightsRow = 0x100000,
    };
    static constexpr uint32_t kSymbolsInColumns = 0x40, kNoRoomWithoutSymbol = 0x80;  // bits of tableFlags
    static constexpr int32_t kSeparator = -1;                                         // takes the place of a symbol
    uint32_t listboxFlags;
    int32_t focusRow;                             // the row on which keys act; -1 for none; the same for lastSelRow
    int32_t headerImage, lastSelRow, lastSelCol;  // lastSel: where a range begins
    ListboxData* listData;                        // owned; see Data

    const HeapObjSaveTable& SaveTable() const override { return Table(); }
    static const HeapObjSaveTable& Table();
    BasicObject* Init(Point place, int16_t templateId) override;
    SaveLoadErr LoadObjectData(HeapLoad& load, const SLTag& tag, const SaveField& field) override;
    MgErr EndLoadData(HeapLoad& load) override;
    MgErr Dispose(int32_t mode) override;
    MgErr CompleteCopy(BasicObject* source, int32_t mode) override;
    uint32_t SetIndicator(bool indicator) override;
    uint32_t DisplayVal(const void* old, const void* value, int32_t form) override;
    void Draw(void* data, int32_t mode) override;
    uint32_t Mouse(const ToolRecord& tool, DoitStep at, ActionRecord& record) override;
    uint32_t Doit(DoitStep at, uint32_t action, ActionRecord& record) override;
    uint32_t InternalPopUp(ActionRecord& record) override;
    MgErr MakeDragData(DragData& data) override;  // for the selected items
    GridAxis Axis(bool rows) const override;
    // The height of a symbol.
    int32_t LeastTextHeight() const override { return listboxFlags & kShowsSymbols ? 15 : 0; }

    ListboxData& Data();
    const ListboxData& Data() const { return const_cast<BaseListbox*>(this)->Data(); }

    // Items are known by their rows here.
    virtual int32_t ItemCount() const = 0;
    // The text in the first column; null when there is none.
    virtual const std::string* ItemText(int32_t row) const = 0;
    virtual bool IsSelectable(int32_t row) const = 0;
    int32_t SymbolOf(CellIndex cell) const { return Cells().looks.At(ItemOfCell(cell)).glyph; }

    // The selection: rows in their order. The answers are those of ObjReply.
    virtual std::vector<int32_t> SelectedRows() const = 0;
    virtual uint32_t StoreSelection(const std::vector<int32_t>& rows) = 0;  // all of these rows can be selected
    virtual uint32_t StoreSeenSelection(const std::vector<int32_t>& rows) { return StoreSelection(rows); }
    bool IsSelected(int32_t row) const;
    // Takes rows in any order, and leaves out those that can't be selected. keepsUnseen: selected items that can't be
    // seen stay selected, and so do disabled ones among the rows.
    uint32_t Select(std::vector<int32_t> rows, bool keepsUnseen = false);
    uint32_t SelectRange(int32_t from, int32_t to, bool adds);
    uint32_t Toggle(int32_t row);
    bool MayBeEmpty() const { return !(listboxFlags & kAtLeastOne); }
    bool SelectsSeveral() const { return listboxFlags & kSeveral; }
    int32_t FocusRow() const;  // the row of the focus, or of the selected item; -1 for none

    bool CanGoOnInCell(CellIndex cell) const override;

    int32_t SymbolImage(int32_t symbol) const;  // 0 for none
    uint32_t SetSymbol(CellIndex cell, int32_t symbol);

    void ShowSymbolsIn(int32_t column, bool show);  // for kSymbolsInColumns

    MgErr UseSeveral(bool several);  // makes the value an array, or a single item

    // Properties for programs, see heapobjs/ObjectProperties.h.
    uint32_t FlagProperty(uint32_t bits, PropCall& call);

protected:
    struct CellState {
        bool isHighlighted, isDisabled;
    };
    void FillCell(ListboxCell& cell, CellIndex index, CellState state) const;  // fills in all but its text
    bool CanEditCell(CellIndex cell) const override;
    // True when the user edits the panel; a graph's legends get their items from the graph.
    bool ItemsAreWritten() const;
    bool NextCell(const InputEvent& key, CellIndex* cell) const override;
    Option OptionOf(int32_t item) override;
    virtual bool IsItemDisabled(int32_t row) const = 0;
    virtual uint32_t DisableItem(int32_t row, bool disable) = 0;
    virtual uint32_t InsertRow(int32_t row, bool behind) = 0;  // inserts an empty row
    virtual uint32_t RemoveRow(int32_t row) = 0;
    uint32_t TrackCells(ActionRecord& record) override;
    uint32_t TakeFocusByPress();  // ends what the user was typing, here or elsewhere
    virtual void RaiseDoubleClick(int32_t row, const ActionRecord& record);

    // Dragging: see ListboxDragging.cpp. dragged has rows of a list box, or items of a tree.
    virtual MgErr DescribeDragged(const std::vector<int32_t>& dragged, DragData& data) const = 0;
    virtual DragPlace PlaceForDrop(Point where) const;
    virtual bool AcceptsDrag(const DragRecord& drag, DragPlace place) const = 0;
    virtual uint32_t TakeDrop(const DragRecord& drag, DragPlace place, uint32_t modifiers) = 0;
    virtual uint32_t RemoveDragged(const std::vector<int32_t>& dragged) = 0;  // after they were moved elsewhere
    // Asks a program about the place; the place is marked when the program agrees, and otherwise takes no drop.
    virtual bool AsksAboutPlace(DragPlace, uint32_t) { return false; }
    void ShowDropPlace(DragPlace place);
    const std::vector<int32_t>* OwnDraggedItems() const;  // null: they come from another control
    // Own items that are dragged anywhere; for functions that move items.
    std::vector<int32_t>* ItemsThatGo() const;
    void KeepDraggedItems() const;                        // when the drop has moved them already

private:
    void BuildMenu(ActionRecord& record, CellIndex at);
    uint32_t DoMenuItem(int32_t item, CellIndex at);
    uint32_t ChangeItem(int32_t item, CellIndex at);
    uint32_t ChangeColumns(int32_t at, bool inserts);
    uint32_t UseSelectionMode(uint32_t mode);
    MgErr MayUseSeveral(bool several) const;

    CellIndex CellUnder(Point where, CellZone* zone) const;
    uint32_t PressCell(ActionRecord& record);
    uint32_t MoveFromCell(ActionRecord& record);
    uint32_t LetCellGo(Point where, bool isUp);  // isUp false: the press was taken away
    uint32_t Press(int32_t row, uint32_t modifiers, Sweep* sweep);
    uint32_t SweepOver(int32_t row, int32_t from, Sweep* sweep);
    uint32_t TakeKey(const ActionRecord& record);
    uint32_t TypeAhead(uint32_t character);
    void MoveFocus(int32_t row);
    uint32_t MoveCell(uint16_t key);
    bool IsSelectAll(const InputEvent& key) const;
    int32_t FindNextMatch(int32_t from, bool forward, const std::string& typed, bool caseCounts) const;
    void ChooseByReturn(int32_t row);
    int32_t RangeStart() const;                       // where a selection begins that the user extends
    bool Navigate(uint16_t key, int32_t* row) const;  // false: another key, or an empty list

    // Other ways to select, which settings choose: see ListStyles.h.
    uint32_t PressPlain(int32_t row, bool extends, Sweep* sweep);
    uint32_t PressExtending(int32_t row, bool extends, bool toggles, Sweep* sweep);
    uint32_t PressWithoutFocus(int32_t row, bool extends, bool toggles, Sweep* sweep);
    uint32_t SelectFromLast(int32_t row, Sweep* sweep);
    uint32_t TakeKeyPlain(const InputEvent& key);
    uint32_t TakeKeyWithoutFocus(const InputEvent& key);
    int32_t FindClosestText(const std::string& typed) const;
    uint32_t GoTo(int32_t row);
    bool IsDraggedFrom(Point where) const;  // whether the user has pressed his items here
    uint32_t DragOver(ActionRecord& record);
    uint32_t DoDragAction(uint32_t action, ActionRecord& record);
};

class Listbox final : public BaseListbox {
public:
    const HeapObjSaveTable& SaveTable() const override;
    int32_t RefClass() const override;
    BasicObject* Init(Point place, int16_t templateId) override;
    SaveLoadErr LoadObjectData(HeapLoad& load, const SLTag& tag, const SaveField& field) override;
    BasicCell* GetCellInfo(int32_t row, int32_t col) override;

    int32_t DataSize(bool rows) const override { return rows ? Data().texts.Rows() : Data().texts.Columns(); }
    std::string CellText(CellIndex cell) const override;
    uint32_t StoreCellText(CellIndex cell, const std::string& text) override;  // asks programs first
    // False: a program has removed the item while the user was typing. Who edits the panel adds items so.
    bool HasItemFor(CellIndex cell) const;
    uint32_t SetCellText(CellIndex cell, const std::string& text);
    uint32_t ReplaceItems(ItemTexts texts);            // the selection and the looks stay at their rows
    uint32_t DisableItems(std::vector<int32_t> rows);  // enables all others
    // Inserts empty rows, or removes rows for a negative count. What belongs to the other rows moves with them.
    uint32_t MoveItems(int32_t at, int32_t count);
    int32_t ItemCount() const override { return Data().texts.Rows(); }
    const std::string* ItemText(int32_t row) const override;
    bool IsSelectable(int32_t row) const override;
    std::vector<int32_t> SelectedRows() const override;
    uint32_t StoreSelection(const std::vector<int32_t>& rows) override;

    // Properties for programs, see heapobjs/ObjectProperties.h.
    uint32_t ItemsProperty(PropCall& call);
    uint32_t SymbolsProperty(PropCall& call);
    uint32_t DisabledProperty(PropCall& call);

protected:
    bool IsItemDisabled(int32_t row) const override;
    uint32_t DisableItem(int32_t row, bool disable) override;
    uint32_t InsertRow(int32_t row, bool behind) override;
    uint32_t RemoveRow(int32_t row) override;
    MgErr DescribeDragged(const std::vector<int32_t>& dragged, DragData& data) const override;
    bool AcceptsDrag(const DragRecord& drag, DragPlace place) const override;
    uint32_t TakeDrop(const DragRecord& drag, DragPlace place, uint32_t modifiers) override;
    uint32_t RemoveDragged(const std::vector<int32_t>& dragged) override;

private:
    uint32_t ReorderItems(const std::vector<int32_t>& order);  // order: the old row for each new one
    void FindDraggedIn(const ItemTexts& now) const;
    QXDataPtr Value(int32_t mode) const;
};
