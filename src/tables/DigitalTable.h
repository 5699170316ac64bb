// States of digital lines over time: a row for each transition, with the time when it comes as its header, and a column
// for each line, or for several lines that form a digit or a number. The user types into the cells; typing into the row
// or the column behind the last one adds it; where a cell has one digit or letter, the next one goes into the next
// cell.
#pragma once
#include "tables/SelectingTable.h"

class DigitalTable final : public SelectingTable {
public:
    enum Format { kBinary, kOctal, kHex, kDecimal };    // bits 28 and 29 of tableFlags
    static constexpr uint32_t kFirstLineIsRight = 0x1;  // a bit of tableFlags; for binary format

    BasicObject* Init(Point place, int16_t templateId) override;
    MgErr EndLoadData(HeapLoad& load) override;
    void Draw(void* data, int32_t mode) override;
    BasicCell* GetCellInfo(int32_t row, int32_t col) override;
    uint32_t Doit(DoitStep at, uint32_t action, ActionRecord& record) override;
    uint32_t InternalPopUp(ActionRecord& record) override;

    GridAxis Axis(bool rows) const override;
    int32_t DataSize(bool rows) const override;
    std::string CellText(CellIndex cell) const override;
    uint32_t StoreCellText(CellIndex cell, const std::string& text) override;
    MgErr KeepSelected(const QXDataPtr& copy, std::string* text) const override;
    uint32_t CutSelected() override;
    uint32_t PasteOverSelected(const QXDataPtr& value) override;
    Format ShownFormat() const { return Format(tableFlags >> 28 & 3); }
    uint32_t UseFormat(Format format);

protected:
    bool CanEditCell(CellIndex cell) const override;
    bool NextCell(const InputEvent& key, CellIndex* cell) const override;
    CellIndex CellToSelect(Point where, bool isDragged) const override;
    CellIndex CellToEdit(CellIndex clicked) const override;

private:
    struct Lines {  // the lines that form a column
        int32_t first, count;
    };
    bool Step(uint16_t key, CellIndex* cell) const;  // false: the key is for the text
    Lines LinesOf(int32_t column, int32_t lineCount) const;
    Lines LinesOf(const Block& block, int32_t lineCount) const;
    uint32_t EdgesOf(CellIndex cell) const;  // as DigitalCell::Edges, for the ends of the selection
    uint32_t ChangeRows(bool inserts, int32_t row);
    uint32_t ChangeColumns(bool inserts, int32_t column);
    Point32 LargestText() const;
    void FitColumns();
    void FitToFont();
};
