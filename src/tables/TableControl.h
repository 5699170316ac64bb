// A table of texts: the user types into its cells, selects a block of them, and cuts, copies and pastes it. Its value
// is an array of strings with two dimensions; typing beyond it makes it larger.
#pragma once
#include <functional>
#include <optional>

#include "tables/SelectingTable.h"

struct TableControlCell final : BasicCell {
    enum Marking { kNone, kColumnBefore, kRowBefore, kCornerBefore, kSelected } marking = kNone;
    uint32_t selectionColor = 255;

protected:
    void DrawText() const override;

private:
    void DrawMarking() const;
};

constexpr uint32_t kSetCell = 0x6337C00, kSetCell2 = 0x6337C06;  // two methods that do the same

class TableControl final : public SelectingTable {
public:
    MgErr EndLoadData(HeapLoad& load) override;
    BasicObject* Init(Point place, int16_t templateId) override;
    void Draw(void* data, int32_t mode) override;
    void* DataPtr(BasicObject* object, int32_t mode) override;
    BasicCell* GetCellInfo(int32_t row, int32_t col) override;
    uint32_t Doit(DoitStep at, uint32_t action, ActionRecord& record) override;
    uint32_t InternalPopUp(ActionRecord& record) override;

    int32_t DataSize(bool rows) const override;
    std::string CellText(CellIndex cell) const override;
    uint32_t StoreCellText(CellIndex cell, const std::string& text) override;
    MgErr KeepSelected(const QXDataPtr& copy, std::string* text) const override;
    uint32_t CutSelected() override;
    uint32_t PasteOverSelected(const QXDataPtr& value) override;
    // Marks the cell for which the shortcut menu was opened, unless it is among the selected ones.
    void SelectMenuCell();

protected:
    bool NextCell(const InputEvent& key, CellIndex* cell) const override;
    const void* DataOfIndexDisplay(const Part* display) const override;

private:
    bool CellByArrow(const InputEvent& key, CellIndex* cell) const;  // false: the key is for the text
    uint32_t FocusIndexDisplay(int32_t order, ActionRecord& record);
    // Leaves the display of an index with Tab.
    uint32_t LeaveIndexDisplay(int32_t order, uint32_t reply, ActionRecord& record);
    UHandle Shown() const;  // the value: a count of rows, one of columns, and the texts row by row
    LStrHandle TextAt(CellIndex cell) const;
    TableControlCell::Marking MarkingOf(CellIndex cell) const;
    void AddMenuOfEditedPanel(ActionRecord& record);
    // Inserts or removes rows and columns with their headers and looks.
    uint32_t ChangeLines(CellIndex at, int32_t rows, int32_t cols);
    uint32_t ChangeValue(const std::function<MgErr(UHandle* value, const TDImpPtr& type)>& change);

    std::optional<CellIndex> m_menuCell;  // for which the shortcut menu was opened
};
