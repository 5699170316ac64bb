// The cells of tables, list boxes and trees. None of them is an object of its own: a class of controls has one cell
// object, which it fills whenever somebody asks for a cell, and which is good until the next is asked for. The caller
// places the cell, has it drawn, or asks what lies under a point.
#pragma once
#include "QXManager/Rectangles.h"

// The place of a cell. In a table's own numbers cells count from 0, and headers have -1. The grid that shows them
// counts the headers, too, when they are shown: its first row and column have 0.
struct CellIndex {
    int32_t row = 0, col = 0;
    bool operator==(const CellIndex&) const = default;
};
constexpr int32_t kHeaderIndex = -1, kEveryIndex = -2, kNoIndex = -3;
// The highest index from panels and programs: one more for a header still fits into 32 bits.
constexpr int32_t kLastIndex = 1 << 30;

enum CellZone : int32_t {
    kOnBottomLine = 502,
    kOnRightLine = 503,
    kOnCorner = 504,
    kInContent = 505,
    kNotInCell = 506,
    kBesideContent = 507,
    kOnSymbol = 508,  // this and the next one: in list boxes and trees
    kOnExpander = 509,
};

struct CellLine {      // the line between a cell and the next one
    int32_t kind = 1;  // 0 none, 1 a line, 2 a double one
    uint32_t color = 0;
    int32_t Thickness() const { return kind == 2 ? 3 : kind; }
};

struct BasicCell {
    CellIndex index;  // counted by the grid
    Rect bounds = {0, 0, 17, 35};
    int32_t width = 35, height = 17;  // with its lines
    CellLine bottomLine, rightLine;
    uint32_t backColor = 0xFFFFFF, textColor = 0;
    int32_t face = 0;               // an image behind it, in these colours; 0 for none
    uint32_t textMode = 0x2;        // TextFlags
    const uint8_t* text = nullptr;  // borrowed from the control's value
    int32_t textLength = 0, font = -1;
    bool showsText = true;  // false: the user can't edit the text, either

    BasicCell() = default;
    virtual ~BasicCell() = default;
    BasicCell(const BasicCell&) = delete;
    BasicCell& operator=(const BasicCell&) = delete;

    virtual void Draw() const;
    virtual CellZone HitTest(Point p) const;
    virtual Rect ContentRect() const;  // the cell without its lines
    virtual Rect TextArea() const;     // where the text may be
    Rect TextBounds() const;           // the room that the text takes there
    Rect TextBackground() const;       // the text with a margin, but within the cell
    struct Colors {
        uint32_t text, back;
    };
    virtual Colors ColorsForTyping() const { return {textColor, backColor}; }

protected:
    virtual void DrawText() const;
    virtual CellZone HitTestContent(Point p) const;
    void DrawLines() const;
};

// Measures the text with all its lines.
Point32 MeasureCellText(const uint8_t* text, int32_t length, int32_t font);
bool HasLineEnd(const uint8_t* text, int32_t length);
