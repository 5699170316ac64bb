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
    uint32_t highlight = 0;      // behind the text, or kNoColor
    Colors own = {0, 0xFFFFFF};  // of the item, when it isn't selected

    void Draw() const override;
    Rect ContentRect() const override;
    Colors ColorsForTyping() const override { return own; }
    Rect SymbolRect() const;

protected:
    void DrawText() const override;
    CellZone HitTestContent(Point p) const override;
};

struct DragPlace {      // where what is dragged over would go; rows are those that can be seen
    int32_t row = -1;   // in front of this one; -1: it doesn't go between rows
    int32_t into = -1;  // or into an item of a tree
    bool operator==(const DragPlace&) const = default;
    explicit operator bool() const { return row >= 0 || into >= 0; }
};

struct ListboxData {  // what is behind a list box or a tree, besides its value
    ItemTexts texts;
    ItemSymbols symbols;
    std::vector<int32_t> disabled, symbolColumns;  // rows and columns, in order
    // kEveryIndex: none, since it was last asked. Of trees the first one is an item.
    int32_t doubleClickedRow = kEveryIndex, clickedHeader = kEveryIndex;
    CellIndex clickedCell = {-5, -5};
    DragPlace drop;                                        // which is shown
    bool isDropUnmarked = false;                           // its program marks the item itself
    const std::vector<int32_t>* drawnSelection = nullptr;  // while it is drawn: each cell asks
};

class BaseListbox : public BaseTable {
public:
    enum ListFlags : uint32_t {
        kAtLeastOne = 0x1,  // is always selected
        kSeveral = 0x2,     // may be
        kSelectionMode = 0x3,
        kDragsItems = 0x8,
        kCaseCounts = 0x10,  // for typing; the next one: it doesn't
        kAnyCase = 0x20,
        kHasColumns = 0x80,
        kHighlightsCell = 0x100,
        kIndents = 0x200,  // by the high half of an item's symbol
        kShowsSymbols = 0x1000,
        kHasMoreSymbols = 0x8000,  // from 1000 on
        kTakesDrops = 0x4000,
        kEditsItems = 0x10000,  // a click on a selected one
        kShowsFocus = 0x20000,
        kIgnoresDragging = 0x40000,
        kOwnSymbolSizes = 0x80000,
        kHighlightsRow = 0x100000,
    };
    static constexpr uint32_t kSymbolsInColumns = 0x40, kNoRoomWithoutSymbol = 0x80;  // of tableFlags
    static constexpr int32_t kSeparator = -1;                                         // in the place of a symbol
    uint32_t listboxFlags;
    int32_t focusRow;                             // on which keys act; -1 for none, as the next
    int32_t headerImage, lastSelRow, lastSelCol;  // where a range begins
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
    MgErr MakeDragData(DragData& data) override;  // the selected items
    GridAxis Axis(bool rows) const override;
    int32_t LeastTextHeight() const override { return listboxFlags & kShowsSymbols ? 15 : 0; }  // a symbol's

    ListboxData& Data();
    const ListboxData& Data() const { return const_cast<BaseListbox*>(this)->Data(); }

    // Items, by their rows.
    virtual int32_t ItemCount() const = 0;
    virtual const std::string* ItemText(int32_t row) const = 0;  // of its first column; null when it has none
    virtual bool IsSelectable(int32_t row) const = 0;
    int32_t SymbolOf(CellIndex cell) const { return Cells().looks.At(ItemOfCell(cell)).glyph; }

    // The selection: rows in their order. The answers are those of ObjReply.
    virtual std::vector<int32_t> SelectedRows() const = 0;
    virtual uint32_t StoreSelection(const std::vector<int32_t>& rows) = 0;  // all of them can be selected
    virtual uint32_t StoreSeenSelection(const std::vector<int32_t>& rows) { return StoreSelection(rows); }
    bool IsSelected(int32_t row) const;
    // In any order; what can't be selected is left out. What can't be seen stays selected when it is asked to.
    uint32_t Select(std::vector<int32_t> rows, bool keepsUnseen = false);
    uint32_t SelectRange(int32_t from, int32_t to, bool adds);
    uint32_t Toggle(int32_t row);
    bool MayBeEmpty() const { return !(listboxFlags & kAtLeastOne); }
    bool SelectsSeveral() const { return listboxFlags & kSeveral; }
    int32_t FocusRow() const;  // or that of the selected item; -1 for none

    int32_t SymbolImage(int32_t symbol) const;  // 0 for none
    uint32_t SetSymbol(CellIndex cell, int32_t symbol);

    void ShowSymbolsIn(int32_t column, bool show);  // with kSymbolsInColumns

    MgErr UseSeveral(bool several);  // the value becomes an array, or a single one

    // What programs ask, see heapobjs/ObjectProperties.h.
    uint32_t FlagProperty(uint32_t bits, PropCall& call);

protected:
    struct CellState {
        bool isHighlighted, isDisabled;
    };
    void FillCell(ListboxCell& cell, CellIndex index, CellState state) const;  // all but its text
    bool CanEditCell(CellIndex cell) const override;
    bool ItemsAreWritten() const;  // by the user, who edits the panel; those of a graph's legends come from the graph
    bool NextCell(const InputEvent& key, CellIndex* cell) const override;
    Option OptionOf(int32_t item) override;
    virtual bool IsItemDisabled(int32_t row) const = 0;
    virtual uint32_t DisableItem(int32_t row, bool disable) = 0;
    virtual uint32_t InsertRow(int32_t row, bool behind) = 0;  // an empty one
    virtual uint32_t RemoveRow(int32_t row) = 0;
    uint32_t TrackCells(ActionRecord& record) override;
    virtual void RaiseDoubleClick(int32_t row, const ActionRecord& record);

    // Dragging: see ListboxDragging.cpp. Items are those that the class keeps.
    virtual MgErr DescribeDragged(const std::vector<int32_t>& dragged, DragData& data) const = 0;
    virtual DragPlace PlaceForDrop(Point where) const;
    virtual bool AcceptsDrag(const DragRecord& drag, DragPlace place) const = 0;
    virtual uint32_t TakeDrop(const DragRecord& drag, DragPlace place, uint32_t modifiers) = 0;
    virtual uint32_t RemoveDragged(const std::vector<int32_t>& dragged) = 0;  // they are elsewhere now
    // A program is asked about the place, and shows it when it agrees; otherwise nothing can be dropped there.
    virtual bool AsksAboutPlace(DragPlace, uint32_t) { return false; }
    void ShowDropPlace(DragPlace place);
    const std::vector<int32_t>* OwnDraggedItems() const;  // null: what comes is none of its own
    std::vector<int32_t>* ItemsThatGo() const;            // the same, wherever they are; for who moves items
    void KeepDraggedItems() const;                        // the drop has moved them already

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
    uint32_t LetCellGo(Point where, bool isUp);  // else the press has been taken away
    uint32_t Press(int32_t row, uint32_t modifiers, Sweep* sweep);
    uint32_t SweepOver(int32_t row, int32_t from, Sweep* sweep);
    uint32_t TakeKey(const ActionRecord& record);
    uint32_t TypeAhead(uint32_t character);
    void MoveFocus(int32_t row);
    uint32_t MoveCell(uint16_t key);
    bool IsSelectAll(const InputEvent& key) const;
    int32_t FindNextMatch(int32_t from, bool forward, const std::string& typed) const;
    void ChooseByReturn(int32_t row);
    int32_t RangeStart() const;                       // where one goes on that the user extends
    bool Navigate(uint16_t key, int32_t* row) const;  // false: it is no such key, or there is nothing

    // The ways to select that settings choose instead: see ListStyles.h.
    uint32_t PressPlain(int32_t row, bool extends, Sweep* sweep);
    uint32_t PressExtending(int32_t row, bool extends, bool toggles, Sweep* sweep);
    uint32_t PressWithoutFocus(int32_t row, bool extends, bool toggles, Sweep* sweep);
    uint32_t SelectFromLast(int32_t row, Sweep* sweep);
    uint32_t TakeKeyPlain(const InputEvent& key);
    uint32_t TakeKeyWithoutFocus(const InputEvent& key);
    int32_t FindClosestText(const std::string& typed) const;
    uint32_t GoTo(int32_t row);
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
    uint32_t StoreCellText(CellIndex cell, const std::string& text) override;  // unless programs are asked first
    uint32_t SetCellText(CellIndex cell, const std::string& text);
    uint32_t ReplaceItems(ItemTexts texts);            // the selection and the looks stay at their rows
    uint32_t DisableItems(std::vector<int32_t> rows);  // and no others
    // Rows come there, empty ones, or go: what belongs to the others moves with them.
    uint32_t MoveItems(int32_t at, int32_t count);
    int32_t ItemCount() const override { return Data().texts.Rows(); }
    const std::string* ItemText(int32_t row) const override;
    bool IsSelectable(int32_t row) const override;
    std::vector<int32_t> SelectedRows() const override;
    uint32_t StoreSelection(const std::vector<int32_t>& rows) override;

    // What programs ask, see heapobjs/ObjectProperties.h.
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
    uint32_t ReorderItems(const std::vector<int32_t>& order);  // which row comes next
    QXDataPtr Value(int32_t mode) const;
};
