// The cells of tables, list boxes and trees. None of them is an object of its own: a class of controls has one cell,
// which it fills whenever somebody asks for one, and which is good until the next is asked for. Who asked places it,
// has it drawn, or asks what lies under a point.
#pragma once
#include "QXManager/Rectangles.h"

// Of a table's own cells: from 0, with -1 for its headers. The grid that shows them counts the headers, too, when they
// are shown: its first row and column have 0.
struct CellIndex {
    int32_t row = 0, col = 0;
    bool operator==(const CellIndex&) const = default;
};
constexpr int32_t kHeaderIndex = -1, kEveryIndex = -2, kNoIndex = -3;
constexpr int32_t kLastIndex = 1 << 30;  // whatever panels and programs say: a header more fits into 32 bits

enum CellZone : int32_t {
    kOnBottomLine = 502,
    kOnRightLine = 503,
    kOnCorner = 504,
    kInContent = 505,
    kNotInCell = 506,
    kBesideContent = 507,
    kOnSymbol = 508,  // of list boxes and trees, as the next
    kOnExpander = 509,
};

struct CellLine {      // between a cell and the next one
    int32_t kind = 1;  // 0 none, 1 a line, 2 a double one
    uint32_t color = 0;
    int32_t Thickness() const { return kind == 2 ? 3 : kind; }
};

struct BasicCell {
    CellIndex index;  // in the grid
    Rect bounds = {0, 0, 17, 35};
    int32_t width = 35, height = 17;  // with its lines
    CellLine bottomLine, rightLine;
    uint32_t backColor = 0xFFFFFF, textColor = 0;
    int32_t face = 0;               // an image behind it, in these colours; 0 for none
    uint32_t textMode = 0x2;        // TextFlags
    const uint8_t* text = nullptr;  // borrowed from the control's value
    int32_t textLength = 0, font = -1;
    bool showsText = true;  // else it can't be edited either

    BasicCell() = default;
    virtual ~BasicCell() = default;
    BasicCell(const BasicCell&) = delete;
    BasicCell& operator=(const BasicCell&) = delete;

    virtual void Draw() const;
    virtual CellZone HitTest(Point p) const;
    virtual Rect ContentRect() const;  // within the lines
    virtual Rect TextArea() const;     // where the text may be
    Rect TextBounds() const;           // what it takes up there
    Rect TextBackground() const;       // with a margin, but within the cell
    struct Colors {
        uint32_t text, back;
    };
    virtual Colors ColorsForTyping() const { return {textColor, backColor}; }

protected:
    virtual void DrawText() const;
    virtual CellZone HitTestContent(Point p) const;
    void DrawLines() const;
};

// Of all its lines.
Point32 MeasureCellText(const uint8_t* text, int32_t length, int32_t font);
bool HasLineEnd(const uint8_t* text, int32_t length);
