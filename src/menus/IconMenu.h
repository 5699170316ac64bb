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
    // image: shown in the colors, if it has none of its own; 0: an empty place, when there is no name either.
    IconMenuItem(ConstPStr name, uint64_t itemID, int32_t image);
    BaseMenuItem* Clone() const override { return new IconMenuItem(*this); }
    int32_t GetHeight() const override;
    void Draw(const Rect* r, uint32_t look) override;  // into the place of the picture
    bool IsBlank() const { return !GetMark() && !HasName(); }

    uint32_t fore = 0, back = 0xFFFFFF;
    Rect pictureShape = {};           // empty: the picture fills its place, else it keeps these proportions
    uint32_t frameColor = 0x100003F;  // of a checked item
    // The text below the picture, in menus that have such, is the alternate tag, or else the name.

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
    void GetItemRect(int32_t position, Rect* out) override;  // the whole cell
    void Draw() override;
    int32_t HandleWindowEvent(WEvent* event) override;
    int32_t NextItemPosFromKey(int32_t position, uint16_t key) override;
    int32_t UnhiliteItem() override;
    bool ShowsLastItemEnabled() const override;
    void PlaceMenu(const Rect& launch, int32_t placement, const Rect& screen, Rect* out, int32_t initialItem,
                   bool below) override;  // one that is higher than the screen scrolls
    int32_t ItemsPerRow() const override { return ShownColumns(); }
    int32_t CellsToScroll() const override { return ShownRows() * ShownColumns(); }

    // In a place of the caller's, in coordinates of the menu's window: as many columns as fit, without gaps, and a
    // scroll bar when the rows don't. The place counts while the menu is resized.
    void SetResized(bool on);
    void ResizeTo(const Rect& r);
    bool ResizeChangesColumns(const Rect& r);          // whether it would
    void FitResizedHeight(const Rect& r, Rect* size);  // as high as the rows that come of the width

    // Changes of the grid. Those that need not succeed say so with an error.
    MgErr PutItem(std::unique_ptr<BaseMenuItem> item, int32_t row, int32_t column);  // what is there moves to the right
    MgErr InsertRow(int32_t row);                           // an empty one in front of that one
    void DeleteCell(MenuItemRef position, bool closesRow);  // else the cell stays, empty
    MgErr RemoveRow(int32_t row);                           // these two: only when it is empty
    MgErr RemoveColumn(int32_t column);
    void TrimEmptyCells();  // at the end, and empty columns on the right
    bool IsCellEmpty(int32_t position) const;
    bool IsRowEmpty(int32_t row) const;
    bool IsColumnEmpty(int32_t column) const;

    int32_t Columns() const;
    int32_t Rows() const;
    int32_t PosAtPoint(Point where) const;  // 0: no item that can be chosen

private:
    IconMenu(const IconMenu& other, int32_t newMenuID);
    int32_t IconSize() const;
    int32_t CellWidth() const;
    int32_t CellHeight() const;
    int32_t StripHeight() const;  // 0: no item has a name
    int32_t AroundCells() const;  // of the menu's height
    Rect IconRect(int32_t position) const;
    bool HasCell(int32_t position) const;
    int32_t ItemInCell(int32_t cell) const;  // cells and positions differ in a place of the caller's
    int32_t CellOf(int32_t position) const;  // 0: none
    int32_t ShownColumns() const;
    int32_t ShownRows() const;  // with those that one has to scroll to
    Rect WholeSize() const;
    void UpdateScrolls();
    int32_t FirstRow() const;  // that shows
    int32_t VisibleRows() const;
    void ScrollToRow(int32_t row);  // from 0
    void DrawLabel(const BaseMenuItem& item, const Rect& cell, const Rect& icon);
    void DeleteColumn(int32_t column);
    bool CanChoose(int32_t position) const;
    int32_t Search(int32_t position, int32_t rowStep, int32_t columnStep) const;
    void DrawCell(int32_t position);
    void Hilite(int32_t position);  // 0: none
    void Track(MenuTrackEvent* event);
    void Key(MenuEvent* event);

    int32_t m_columns;
    bool m_hasLabels, m_isResized = false;
    Rect m_place = {};
    uint32_t m_arrivedMs = 0;  // when the mouse came to the cell
};

// How many pictures of that size a screen has room for.
int32_t MaxItemsOnScreen(const Rect& screen, int32_t columns, int32_t iconSize);
// Whether a text has room below a picture.
bool CheckShortNameSize(const char* text, int32_t length);

MgErr NewIconMenu(BaseMenu** out, ConstPStr title, int32_t menuID, int32_t columns, bool hasLabels = false);
MgErr NewIconMenuItem(BaseMenuItem** out, ConstPStr name, uint64_t itemID, int32_t image);
