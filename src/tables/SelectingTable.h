// A table in which the user selects a block of cells with the mouse, and cuts, copies and pastes it.
//
// Selected are the cells from the first to the last. All rows: the first and the last have kEveryIndex; none, but the
// place in front of the first: the last has kNoIndex. The same with columns.
#pragma once
#include "tables/BaseTable.h"

class SelectingTable : public BaseTable {
public:
    CellIndex minDataSel, maxDataSel, pivotDataSel;

    const HeapObjSaveTable& SaveTable() const override;
    SaveLoadErr LoadObjectData(HeapLoad& load, const SLTag& tag, const SaveField& field) override;
    void Draw(void* data, int32_t mode) override;
    uint32_t DisplayVal(const void* old, const void* value, int32_t form) override;
    uint32_t Mouse(const ToolRecord& tool, DoitStep at, ActionRecord& record) override;
    uint32_t Doit(DoitStep at, uint32_t action, ActionRecord& record) override;
    // Cut, copy and paste the selected cells. KeepSelected removes all others from a copy of the value; text: the same
    // cells for other programs.
    virtual MgErr KeepSelected(const QXDataPtr& copy, std::string* text) const = 0;
    virtual uint32_t CutSelected() = 0;
    virtual uint32_t PasteOverSelected(const QXDataPtr& value) = 0;
    uint32_t SelectionProperty(bool isSize, PropCall& call);

protected:
    struct Block {  // a block of cells within the value; one without columns may lie behind the last
        int32_t row = 0, col = 0, rows = 0, cols = 0;
    };
    Block Selected() const;
    Block SelectedOrAll() const;  // all cells when none is selected
    // For other programs. A single cell stands alone, so that it can be pasted into other texts.
    std::string TextOfCells(const Block& block) const;
    // Copies the selected cells, or the cell behind the selected place; all of them when the selection isn't shown.
    MgErr CopySelectedText() const;
    void SelectNothing();   // keeps the place where the block was
    bool m_isBetweenCells;  // whether the selected place is one where cells were cut; else it is a cell itself

    virtual CellIndex CellToSelect(Point where, bool isDragged) const;
    virtual CellIndex CellToEdit(CellIndex clicked) const { return clicked; }
    uint32_t TrackCells(ActionRecord& record) override;
    SizedLines LinesSizedWith(int32_t line, bool rows) const override;
    // Moves with Tab through the cells that can be seen. False: it has passed the last of them, or the first, and
    // starts anew.
    bool GoByTab(bool isBackward, CellIndex* cell) const;

private:
    void ExtendSelection(CellIndex to);
    uint32_t BeginSelection(ActionRecord& record);
    void FollowNewValue();
    int32_t m_drawnRows, m_drawnColumns;
};

MgErr CopyCellsAsText(const BaseTable& table);                  // copies them to the clipboard
uint32_t CellsToClipboard(BaseTable* table, MethodCall& call);  // does this as a method for programs
