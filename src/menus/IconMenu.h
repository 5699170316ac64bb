// Menus of pictures in rows and columns, with the name of the highlighted one above them:
//
//     | Diamond     |
//     | [o] [x] [<>]|
//     | [.] [+]     |
//
// An item's position may be given as its row and column, both from 1. Cells may be empty.
#pragma once
#include "menus/BaseMenu.h"

class IconMenuItem final : public BaseMenuItem {
public:
    // image: drawn in the item's colors if it has none of its own; 0 without a name makes an empty place.
    IconMenuItem(ConstPStr name, uint64_t itemID, int32_t image);
    BaseMenuItem* Clone() const override { return new IconMenuItem(*this); }
    int32_t GetHeight() const override;
    void Draw(const Rect* r, uint32_t look) override;  // draws in the picture's place
    bool IsBlank() const { return !GetMark() && !HasName(); }

    uint32_t fore = 0, back = 0xFFFFFF;
    // Empty: the picture fills its place; otherwise it keeps the proportions of this shape.
    Rect pictureShape = {};
    uint32_t frameColor = 0x100003F;  // the frame of a checked item
    // In menus with texts below the pictures, the alternate tag is shown, or else the name.

private:
    IconMenuItem(const IconMenuItem&) = default;
};

class IconMenu final : public BaseMenu {
public:
    IconMenu(ConstPStr title, int32_t menuID, int32_t columns, bool hasLabels = false);
    BaseMenu* Clone(int32_t newMenuID) const override { return new IconMenu(*this, newMenuID); }
    bool AcceptsItem(const BaseMenuItem& item) const override;
    int32_t ItemRefToPos(MenuItemRef ref) const override;
    void CalcSize(const Rect* screen) override;
    int32_t GetItemsHeight(MenuItemRef first, int32_t count) override;
    void GetItemRect(int32_t position, Rect* out) override;  // gives the whole cell
    void Draw() override;
    int32_t HandleWindowEvent(WEvent* event) override;
    int32_t NextItemPosFromKey(int32_t position, uint16_t key) override;
    int32_t UnhiliteItem() override;
    bool ShowsLastItemEnabled() const override;
    void PlaceMenu(const Rect& launch, int32_t placement, const Rect& screen, Rect* out, int32_t initialItem,
                   bool below) override;  // a menu that is higher than the screen scrolls
    int32_t ItemsPerRow() const override { return ShownColumns(); }
    int32_t CellsToScroll() const override { return ShownRows() * ShownColumns(); }

    // Shows the menu in an area that the caller gives, in coordinates of the menu's window. It has as many columns as
    // fit, no empty cells, and a scroll bar if necessary. SetResized switches this on and off.
    void SetResized(bool on);
    void ResizeTo(const Rect& r);
    bool ResizeChangesColumns(const Rect& r);          // whether ResizeTo would change their number
    void FitResizedHeight(const Rect& r, Rect* size);  // *size becomes as high as all rows need in this width

    // Changes of the grid. Functions that can fail return an error.
    // An item that is there moves to the right.
    MgErr PutItem(std::unique_ptr<BaseMenuItem> item, int32_t row, int32_t column);
    MgErr InsertRow(int32_t row);                           // inserts an empty row in front of the given one
    void DeleteCell(MenuItemRef position, bool closesRow);  // without closesRow the cell stays, but is empty
    MgErr RemoveRow(int32_t row);                           // this one and the next only remove empty rows and columns
    MgErr RemoveColumn(int32_t column);
    void TrimEmptyCells();  // removes empty cells at the end, and empty columns on the right
    bool IsCellEmpty(int32_t position) const;
    bool IsRowEmpty(int32_t row) const;
    bool IsColumnEmpty(int32_t column) const;

    int32_t Columns() const;
    int32_t Rows() const;
    int32_t PosAtPoint(Point where) const;  // 0 when no item there can be chosen

private:
    IconMenu(const IconMenu& other, int32_t newMenuID);
    int32_t IconSize() const;
    int32_t CellWidth() const;
    int32_t CellHeight() const;
    int32_t StripHeight() const;  // the height of the line for the name; 0 when no item has one
    int32_t AroundCells() const;  // the part of the menu's height without cells
    Rect IconRect(int32_t position) const;
    bool HasCell(int32_t position) const;
    int32_t ItemInCell(int32_t cell) const;  // differs from the position in an area that the caller has given
    int32_t CellOf(int32_t position) const;  // 0: the item has no cell
    int32_t ShownColumns() const;
    int32_t ShownRows() const;  // including rows that are reached by scrolling
    Rect WholeSize() const;
    void UpdateScrolls();
    int32_t FirstRow() const;  // the first visible row
    int32_t VisibleRows() const;
    void ScrollToRow(int32_t row);  // row counts from 0
    void DrawLabel(const BaseMenuItem& item, const Rect& cell, const Rect& icon);
    void DeleteColumn(int32_t column);
    bool CanChoose(int32_t position) const;
    int32_t Search(int32_t position, int32_t rowStep, int32_t columnStep) const;
    void DrawCell(int32_t position);
    void Hilite(int32_t position);  // 0: no item
    void Track(MenuTrackEvent* event);
    void Key(MenuEvent* event);

    int32_t m_columns;
    bool m_hasLabels, m_isResized = false;
    Rect m_place = {};
    uint32_t m_arrivedMs = 0;  // the time when the mouse reached the cell
};

// The number of pictures of this size that fit on a screen.
int32_t MaxItemsOnScreen(const Rect& screen, int32_t columns, int32_t iconSize);
// Whether the text fits below a picture.
bool CheckShortNameSize(const char* text, int32_t length);

MgErr NewIconMenu(BaseMenu** out, ConstPStr title, int32_t menuID, int32_t columns, bool hasLabels = false);
MgErr NewIconMenuItem(BaseMenuItem** out, ConstPStr name, uint64_t itemID, int32_t image);
