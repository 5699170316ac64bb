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

struct TableCells {  // what a control keeps besides its value
    CellLooks looks;
    std::vector<std::string> rowHeaders, columnHeaders;
};

class BaseTable : public DDO {
public:
    enum Flags : uint32_t {
        kHeadersAreEdited = 0x2,  // the user may edit headers
        kColumnsAreSized = 0x4,   // the user may change the width of columns
        kReturnIsText = 0x8,      // Return is typed into the text; else it goes on to the next cell
        kNoRowLines = 0x10,
        kNoColumnLines = 0x20,
        kRowsFitText = 0x200,
        kScrollsByPixel = 0x400,  // scrolls to the side by pixels, not by columns
    };
    enum ObjectFlags : uint32_t {
        kShowsSelection = 0x20000,
        kShowsColumnHeaders = 0x40000,
        kShowsRowHeaders = 0x80000,
        kScrollsWhileSelecting = 0x200000,
    };
    uint32_t tableFlags;
    int32_t tdOffset;
    int32_t indexPosRow, indexPosCol;  // the first row and column in view
    int32_t scrollPosV, scrollPosH;    // in pixels, with the headers; up to date for kScrollsByPixel only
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
    uint32_t Message(int32_t code, ObjMessage& message) override;
    void Draw(void* data, int32_t mode) override;
    bool GetScrollPosition(int32_t* right, int32_t* down) override;
    uint32_t LocateObject(ObjRecipe& place) override;  // answers the row and column of a cell; -1: the headers
    // Properties for programs, see heapobjs/ObjectProperties.h.
    uint32_t CountInViewProperty(bool rows, PropCall& call);
    uint32_t EditPositionProperty(bool onlyNow, PropCall& call);

    TableCells& Cells();
    const TableCells& Cells() const { return const_cast<BaseTable*>(this)->Cells(); }
    Grid* GetGrid() const;  // null for a damaged table
    bool HasHeader(bool ofRows) const { return objFlags & (ofRows ? kShowsRowHeaders : kShowsColumnHeaders); }
    virtual GridAxis Axis(bool rows) const { return Cells().looks.Axis(rows, HasHeader(!rows)); }
    CellIndex ToGrid(CellIndex cell) const { return {cell.row + HasHeader(false), cell.col + HasHeader(true)}; }
    CellIndex FromGrid(CellIndex cell) const { return {cell.row - HasHeader(false), cell.col - HasHeader(true)}; }

    // Looks and the active cell belong to the item in a row. In trees the item of a row can change.
    virtual CellIndex ItemOfCell(CellIndex cell) const { return cell; }
    virtual CellIndex CellOfItem(CellIndex item) const { return item; }

    virtual int32_t LeastTextHeight() const { return 0; }  // for rows that fit their texts
    virtual int32_t DataSize(bool rows) const = 0;         // the count of rows or columns that scrolling can show
    virtual std::string CellText(CellIndex) const { return {}; }
    // Answers what has changed, as ObjReply.
    virtual uint32_t StoreCellText(CellIndex, const std::string&) { return 0; }

    // Scrolling. Positions count from the first row or column that is no header.
    int32_t FirstInView(bool rows) const { return rows ? indexPosRow : indexPosCol; }
    void SetFirstInView(bool rows, int32_t index);
    void ScrollToCell(CellIndex cell, bool rows);
    void ScrollBackToRows();                    // call it when rows have gone: the others fill the room
    void EndOldTip();                           // ends a tip with a cell's full text when another text is there now
    int32_t CountInView(bool rows) const;       // counts the last one even when it is cut off
    int32_t CountWholeInView(bool rows) const;  // leaves out the last one when it is cut off; at least 1
    int32_t LastFirstInView(bool rows) const;   // the end of scrolling by the user
    // Scrolls by one row or column, ten times a second, while the mouse is held near an edge of the cells. With sinceMs
    // it waits a little first, and keeps there when the mouse has come; 0: it isn't near an edge.
    void ScrollNearEdge(Point where, bool rows, uint32_t* sinceMs = nullptr);
    BarState StateOfBar(bool vertical) const;
    uint32_t LayoutScrollBars();
    uint32_t ShowScrollBar(bool vertical, bool show);
    uint32_t SetCountInView(bool rows, int32_t count);  // makes the control as large as that needs

    // These make rows as high as their texts need, where the user wants that.
    void FitRow(int32_t row);
    void FitAllRows();
    int32_t RoomForText(CellIndex cell, const std::string& text);
    void SetRowHeight(int32_t item, int32_t height);
    void SetCellLook(const CellLook& look);
    void FillPlainCell(BasicCell& cell, CellIndex index) const;  // fills in all but its text

    // Typing. The answers are those of ObjReply.
    bool IsCellEdited() const;
    CellIndex EditedCell() const;
    uint32_t EditCell(CellIndex cell);                                       // scrolls to the cell
    uint32_t EditCellInView(CellIndex cell, ActionRecord* press = nullptr);  // the press puts the caret into the text
    uint32_t EndCellEdit();                                                  // stores what was typed
    virtual bool CanGoOnInCell(CellIndex cell) const { return CanEditCell(cell); }  // when the user was typing there

protected:
    virtual bool CanEditCell(CellIndex cell) const;
    virtual bool NextCell(const InputEvent& key,
                          CellIndex* cell) const;  // answers where Tab, Return ... lead; false: the key is for the text
    virtual const void* DataOfIndexDisplay(const Part*) const { return nullptr; }
    virtual uint32_t TrackCells(ActionRecord& record);  // while the mouse is held on a cell; this class moves lines
    // The rows or columns that get the same size as the given one when Shift is held. kEveryIndex: all.
    struct SizedLines {
        int32_t first, last;
    };
    virtual SizedLines LinesSizedWith(int32_t, bool) const { return {kEveryIndex, kEveryIndex}; }
    bool IsDivider(CellIndex cell, CellZone zone) const;  // true when the user may move the line there

    // An item of an edited panel's shortcut menu that turns something on and off: see TableOptions.cpp.
    struct Option {
        uint32_t* flags = nullptr;  // null: the item is no option
        uint32_t bits = 0;
        bool isClear = false;  // true when clear bits mean that it is on
        bool IsOn() const { return !(*flags & bits) == isClear; }
    };
    virtual Option OptionOf(int32_t item);
    void AddOptions(ActionRecord& record, std::initializer_list<int32_t> items);
    void AddDragModes(ActionRecord& record);
    bool DoOption(int32_t item, uint32_t* reply);                // false: the item is no option
    CellIndex CellAt(Point where) const;                         // the corner when no cell is there
    void MoveHeaders(CellIndex at, int32_t rows, int32_t cols);  // for one row or column that is inserted or removed
    uint32_t StoreHeader(CellIndex cell, const std::string& text);

private:
    bool HasRoomForBar(bool vertical) const;
    void DrawTableParts(int32_t state);
    uint32_t TrackScrollBar(bool vertical, ActionRecord& record);
    uint32_t TakeTextEvent(ActionRecord& record, uint32_t reply);
    bool GoesOnInCell(const ActionRecord& record) const;
};

// Read and write a cell as a cluster of two numbers, its row and column; for list boxes the row alone.
CellIndex CellOfValue(const QXDataPtr& value);
void CellToValue(CellIndex cell, QXDataPtr value);
bool IsArrayOfTexts(const TDImpPtr& type, uint32_t dimensions);  // damaged panels have other types
std::vector<std::string> TextsOfArray(UHandle array);            // for an array with one dimension
MgErr TextsToArray(const std::vector<std::string>& texts, QXDataPtr value);
SaveLoadErr LoadCellIndex(LoadFormat& reader, CellIndex* index);
