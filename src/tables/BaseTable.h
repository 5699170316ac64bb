// What tables, list boxes and trees have in common: a grid of cells with headers and scroll bars, the looks of the
// cells, the active one, which programs ask about and change, and the text that is typed into one. Cells have the
// numbers that CellIndex tells; GetCellInfo takes those of the grid.
#pragma once
#include <initializer_list>
#include <string>
#include <vector>

#include "heapobjs/DDO.h"
#include "panes/BarTracking.h"
#include "tables/CellLooks.h"

class Grid;
class LoadFormat;
struct QXDataPtr;

struct TableCells {  // what is behind a control, besides its value
    CellLooks looks;
    std::vector<std::string> rowHeaders, columnHeaders;
};

class BaseTable : public DDO {
public:
    enum Flags : uint32_t {
        kHeadersAreEdited = 0x2,  // by the user
        kColumnsAreSized = 0x4,   // the same
        kReturnIsText = 0x8,      // else it goes on to the next cell
        kNoRowLines = 0x10,
        kNoColumnLines = 0x20,
        kRowsFitText = 0x200,
        kScrollsByPixel = 0x400,  // to the side
    };
    enum ObjectFlags : uint32_t {
        kShowsSelection = 0x20000,
        kShowsColumnHeaders = 0x40000,
        kShowsRowHeaders = 0x80000,
        kScrollsWhileSelecting = 0x200000,
    };
    uint32_t tableFlags;
    int32_t tdOffset;
    int32_t indexPosRow, indexPosCol;  // the first ones in view
    int32_t scrollPosV, scrollPosH;    // in pixels, with their headers; up to date for kScrollsByPixel only
    uint32_t selectionColor, borderColor;
    CellIndex activeCell;
    TableCells* cells;  // owned; see Cells

    const HeapObjSaveTable& SaveTable() const override { return Table(); }
    static const HeapObjSaveTable& Table();
    BasicObject* Init(Point place, int16_t templateId) override;
    SaveLoadErr LoadObjectData(HeapLoad& load, const SLTag& tag, const SaveField& field) override;
    MgErr EndLoadData(HeapLoad& load) override;
    MgErr Dispose(int32_t mode) override;
    MgErr CompleteCopy(BasicObject* source, int32_t mode) override;
    uint32_t Size(const Rect* r, int32_t changedPart) override;
    uint32_t Mouse(const ToolRecord& tool, DoitStep at, ActionRecord& record) override;
    uint32_t Doit(DoitStep at, uint32_t action, ActionRecord& record) override;
    void Draw(void* data, int32_t mode) override;
    bool GetScrollPosition(int32_t* right, int32_t* down) override;
    uint32_t LocateObject(ObjRecipe& place) override;  // of a cell: its row and column; -1: the headers
    // What programs ask, see heapobjs/ObjectProperties.h.
    uint32_t CountInViewProperty(bool rows, PropCall& call);
    uint32_t EditPositionProperty(bool onlyNow, PropCall& call);

    TableCells& Cells();
    const TableCells& Cells() const { return const_cast<BaseTable*>(this)->Cells(); }
    Grid* GetGrid() const;  // null for a damaged one
    bool HasHeader(bool ofRows) const { return objFlags & (ofRows ? kShowsRowHeaders : kShowsColumnHeaders); }
    virtual GridAxis Axis(bool rows) const { return Cells().looks.Axis(rows, HasHeader(!rows)); }
    CellIndex ToGrid(CellIndex cell) const { return {cell.row + HasHeader(false), cell.col + HasHeader(true)}; }
    CellIndex FromGrid(CellIndex cell) const { return {cell.row - HasHeader(false), cell.col - HasHeader(true)}; }

    // Looks and the active cell stay with what is in a row, which in trees can be another one later.
    virtual CellIndex ItemOfCell(CellIndex cell) const { return cell; }
    virtual CellIndex CellOfItem(CellIndex item) const { return item; }

    virtual int32_t LeastTextHeight() const { return 0; }  // of rows that fit their texts
    virtual int32_t DataSize(bool rows) const = 0;         // how many can be seen by scrolling
    virtual std::string CellText(CellIndex) const { return {}; }
    virtual uint32_t StoreCellText(CellIndex, const std::string&) { return 0; }  // ObjReply: what has changed

    // Scrolling. Positions count from the first row or column that is no header.
    int32_t FirstInView(bool rows) const { return rows ? indexPosRow : indexPosCol; }
    void SetFirstInView(bool rows, int32_t index);
    void ScrollToCell(CellIndex cell, bool rows);
    int32_t CountInView(bool rows) const;       // with the last one that is cut off
    int32_t CountWholeInView(bool rows) const;  // without it, but at least 1
    int32_t LastFirstInView(bool rows) const;   // as far as the user scrolls
    // While the mouse is held near an edge of the cells: one more comes into view there, ten times a second.
    void ScrollNearEdge(Point where, bool rows);
    BarState StateOfBar(bool vertical) const;
    uint32_t LayoutScrollBars();
    uint32_t ShowScrollBar(bool vertical, bool show);
    uint32_t SetCountInView(bool rows, int32_t count);  // makes the control as large as that needs

    // Rows become as high as their texts need, where the user wants that.
    void FitRow(int32_t row);
    void FitAllRows();
    int32_t RoomForText(CellIndex cell, const std::string& text);
    void SetRowHeight(int32_t item, int32_t height);
    void SetCellLook(const CellLook& look);
    void FillPlainCell(BasicCell& cell, CellIndex index) const;  // all but its text

    // Typing. The answers are those of ObjReply.
    bool IsCellEdited() const;
    CellIndex EditedCell() const;
    uint32_t EditCell(CellIndex cell);                                       // scrolls there
    uint32_t EditCellInView(CellIndex cell, ActionRecord* press = nullptr);  // the press puts the caret
    uint32_t EndCellEdit();                                                  // takes over what was typed

protected:
    virtual bool CanEditCell(CellIndex cell) const;
    virtual bool NextCell(const InputEvent& key,
                          CellIndex* cell) const;  // for Tab, Return ...; false: it is for the text
    virtual const void* DataOfIndexDisplay(const Part*) const { return nullptr; }
    virtual uint32_t TrackCells(ActionRecord& record);  // the mouse is held on a cell; this one moves lines
    // Those that Shift gives the same size as this row, or column. kEveryIndex: all.
    struct SizedLines {
        int32_t first, last;
    };
    virtual SizedLines LinesSizedWith(int32_t, bool) const { return {kEveryIndex, kEveryIndex}; }
    bool IsDivider(CellIndex cell, CellZone zone) const;  // the user may move the line there

    // What the shortcut menu of an edited panel turns on and off: see TableOptions.cpp.
    struct Option {
        uint32_t* flags = nullptr;  // null: it is no such item
        uint32_t bits = 0;
        bool isClear = false;  // where it is on
        bool IsOn() const { return !(*flags & bits) == isClear; }
    };
    virtual Option OptionOf(int32_t item);
    void AddOptions(ActionRecord& record, std::initializer_list<int32_t> items);
    void AddDragModes(ActionRecord& record);
    bool DoOption(int32_t item, uint32_t* reply);                // false: it is no such item
    CellIndex CellAt(Point where) const;                         // the corner when none is there
    void MoveHeaders(CellIndex at, int32_t rows, int32_t cols);  // of the one row or column that comes there, or goes
    uint32_t StoreHeader(CellIndex cell, const std::string& text);

private:
    bool HasRoomForBar(bool vertical) const;
    void DrawTableParts(int32_t state);
    uint32_t TrackScrollBar(bool vertical, ActionRecord& record);
    uint32_t TakeTextEvent(ActionRecord& record, uint32_t reply);
};

// A row and a column in a cluster of two numbers; of a list box the row alone.
CellIndex CellOfValue(const QXDataPtr& value);
void CellToValue(CellIndex cell, QXDataPtr value);
bool IsArrayOfTexts(const TDImpPtr& type, uint32_t dimensions);  // damaged panels have other types
std::vector<std::string> TextsOfArray(UHandle array);            // with one dimension
MgErr TextsToArray(const std::vector<std::string>& texts, QXDataPtr value);
SaveLoadErr LoadCellIndex(LoadFormat& reader, CellIndex* index);
