// The common base of all kinds of menus, for those who implement a kind. Others only need Menus.h.
//
// A menu is laid out when necessary: its bounds are empty until then, and start at 0, 0. An open menu has a window, and
// knows the submenu that is open from it.
#pragma once
#include <functional>
#include <memory>
#include <vector>

#include "menus/MenuItems.h"

class DebugStream;

class BaseMenu {
public:
    BaseMenu(ConstPStr title, int32_t menuID);
    virtual ~BaseMenu();
    BaseMenu& operator=(const BaseMenu&) = delete;

    virtual BaseMenu* Clone(int32_t newMenuID) const = 0;
    virtual bool AcceptsItem(const BaseMenuItem& item) const = 0;
    virtual bool IsBar() const { return false; }
    virtual int32_t ItemRefToPos(MenuItemRef ref) const { return ref.position; }

    // Layout, and the place on the screen.
    virtual void CalcSize(const Rect* screen) = 0;  // sets bounds; screen may be null
    virtual int32_t GetItemsHeight(MenuItemRef first, int32_t count);
    virtual void GetItemRect(int32_t position, Rect* out) = 0;
    virtual void PlaceMenu(const Rect& launch, int32_t placement, const Rect& screen, Rect* out, int32_t initialItem,
                           bool below);
    // Where there is no room below, the place moves above the point from which the menu opens, or else just so far that
    // the menu fits.
    static void FitVertically(const Rect& screen, Rect* place);
    virtual bool LimitHeight(int32_t*) { return false; }  // changes *height to the limit; false when the menu is lower
    virtual bool NeedsScrollBar() const { return hasScrollBar && Count() > scMaxItem; }
    virtual int32_t GetScrollOrigin() const { return 0; }  // submenus open lower by this amount
    virtual int32_t ItemsPerRow() const { return 1; }      // the unit of scrolling
    virtual int32_t CellsToScroll() const { return Count(); }
    // Code: the part of the scroll bar, as from TrackSBarEvent; true when the menu has scrolled.
    bool ScrollBy(int32_t code);

    virtual void Draw() = 0;  // draws in the menu's window
    virtual uint32_t GetForeColor() const;
    virtual uint32_t GetFillColors(uint32_t* back, bool highlighted = false) const;
    virtual int32_t DrawFrame(const Rect& r, bool plain);  // returns the width of the frame

    // The answers to weMenuTrack, weMenuKey and weMouseWheel are stored in the event.
    virtual int32_t HandleWindowEvent(WEvent* event) = 0;
    virtual int32_t NextItemPosFromKey(int32_t position, uint16_t) { return position; }
    virtual int32_t UnhiliteItem();  // leaves an item whose submenu is open highlighted, and returns it
    virtual bool IgnoresPoint(Point) const { return false; }
    virtual bool AcceptsSideArrows() const { return true; }
    virtual void ExpandMenu() {}           // shows the rarely used items
    virtual void MarkItemUsed(int32_t) {}  // called when the item was chosen
    virtual bool CanOpenFromLink() { return true; }
    virtual bool ShowsLastItemEnabled() const { return lastItemEnabled; }

    int32_t Count() const { return static_cast<int32_t>(items.size()); }
    BaseMenuItem* At(int32_t position) const {  // null when there is no such item
        return position < 1 || position > Count() ? nullptr : items[static_cast<size_t>(position) - 1].get();
    }
    void CalcMenuDimensions(const Rect* screen);
    void EnsureLayout();
    int32_t Width() const { return bounds.right - bounds.left; }
    int32_t Height() const { return bounds.bottom - bounds.top; }
    void SetFont(int32_t newFont);
    void EraseBackground(const Rect* r, bool highlighted = false);
    void GetScrollRect(Rect* out) const;
    void CreateMenuWindow(const Rect& global);
    bool SetTopItem(int32_t position);  // false when it is the top item already
    void ItemsChanged();                // makes the layout invalid, and closes an open menu
    std::string GetTitleText() const { return title.substr(1); }
    void Dump(DebugStream& out) const;        // writes the title and the number of items
    void DumpFields(DebugStream& out) const;  // writes a line for each field

    std::string title;           // the title, after a byte with its length
    int32_t menuID, itemMenuID;  // itemMenuID: given to items that have no menu ID
    Rect bounds = {};
    int32_t minWidth = 0, coerceWidth = 0, coerceHeight = 0;  // 0: no limit
    uint32_t iconSize = 0;
    WindHandle window = nullptr;  // null while the menu is closed
    bool ownsWindow = false;      // false for bars, which are drawn in a panel's window
    void* data = nullptr;         // for the kind of menu, which also frees it
    uint32_t userData[4] = {};
    MenuLink subTrack, parent;
    int32_t scMaxItem = 0, scTopItem = 0;  // the number of visible rows, and the first of them
    int32_t lastItem = 0;                  // the highlighted item; below 0: a MenuPart
    bool enabled = true, hasScrollBar = false, lastItemEnabled = false, onLeftSide = false;
    bool flagBit5 = false, flagBit6 = false;
    bool stopsAtEnds = false;  // the arrow keys stop at the first and last item
    bool inTracking = false;
    std::function<bool()> isWanted;  // asked while the menu is open: it closes, and nothing is chosen, after false
    int32_t font = -1, fontHeight = 0;
    Rect launchRect = {};  // global: the item or other area from which the menu was opened
    std::vector<std::unique_ptr<BaseMenuItem>> items;

protected:
    BaseMenu(const BaseMenu& other, int32_t newMenuID);

private:
    friend class MenuLink;
    const MenuLink* m_links = nullptr;
};

// The nearest menu of the class from which this one was opened, and the ID of the item there; null when there is none.
template <class MenuClass>
MenuClass* MenuFindParentMenuByClassID(const BaseMenu* menu, uint64_t* itemID) {
    *itemID = 0;
    for (; menu && menu->parent; menu = menu->parent) {
        auto* const found = dynamic_cast<MenuClass*>(menu->parent.Get());
        int32_t position = 0;
        if (!found) continue;
        if (MenuFindSubMenuItemPos(found, menu, &position)) *itemID = found->At(position)->GetItemID();
        return found;
    }
    return nullptr;
}

enum MenuPart : int32_t {  // values that stand for something other than an item's position
    kNextTitle = -2,
    kPreviousMenu = -3,
    kCancelMenu = -4,
    kOpenedSubMenu = -5,
    kDownArrowRow = -6,
    kUpArrowRow = -7,
    kExpandRow = -8,
};

class ListMenu : public BaseMenu {
public:
    ListMenu(ConstPStr title, int32_t menuID, uint32_t listFlags);
    BaseMenu* Clone(int32_t newMenuID) const override { return new ListMenu(*this, newMenuID); }
    bool AcceptsItem(const BaseMenuItem& item) const override;

    void CalcSize(const Rect* screen) override;
    int32_t GetItemsHeight(MenuItemRef first, int32_t count) override;
    void GetItemRect(int32_t position, Rect* out) override;
    void PlaceMenu(const Rect& launch, int32_t placement, const Rect& screen, Rect* out, int32_t initialItem,
                   bool below) override;
    bool LimitHeight(int32_t* height) override;
    void Draw() override;
    uint32_t GetFillColors(uint32_t* back, bool highlighted) const override;
    int32_t HandleWindowEvent(WEvent* event) override;
    int32_t NextItemPosFromKey(int32_t position, uint16_t key) override;
    int32_t UnhiliteItem() override;
    bool AcceptsSideArrows() const override { return false; }
    void ExpandMenu() override;
    void MarkItemUsed(int32_t position) override;
    bool CanOpenFromLink() override;
    bool ShowsLastItemEnabled() const override;

    bool ShowsTitle() const { return m_listFlags & kMenuShowsTitle; }
    int32_t GetRowHeight() const;
    int32_t GetShortcutLeft() const { return m_shortcutLeft; }
    int32_t GetShortcutRight() const { return m_shortcutRight; }
    bool CanScrollUp() const { return scTopItem >= 2 && !hasScrollBar; }
    bool CanScrollDown() const { return scMaxItem && scTopItem + scMaxItem <= Count() && !hasScrollBar; }
    bool IsScrollable() const { return hasScrollBar || CanScrollUp() || CanScrollDown(); }
    void ScrollToItem(int32_t position);  // makes the item visible; 0: the first items
    int32_t FindItemByMnemonic(uint32_t character) const;
    // The character by which the key chooses an item; 0 when it can't.
    uint32_t MnemonicOf(const InputEvent& key) const;

    // The check mark, which is the same for all lists; 0: the desktop's.
    static void SetCheckMarkImage(int32_t image);
    static int32_t GetCheckMarkImage();
    static int32_t GetCheckMarkWidth();

protected:
    ListMenu(const ListMenu& other, int32_t newMenuID);
    virtual void DrawRow(int32_t position, const Rect& r, uint32_t look);
    bool IsDrawnHighlighted(int32_t position) const;
    void HiliteItem(int32_t position, int32_t previous);  // also scrolls there

private:
    int32_t HeightAt(int32_t position, bool uniform) const;
    int32_t RowsThatFit(int32_t height, int32_t first, bool uniform) const;
    int32_t LastVisible() const { return scTopItem + scMaxItem - 1 < Count() ? scTopItem + scMaxItem - 1 : Count(); }
    bool HasHiddenItems() const;
    Rect GetRowArea() const;
    int32_t ItemAtY(int32_t y) const;
    void PlaceWithScrollBar(const Rect& launch, const Rect& screen, Rect* out, int32_t initialItem);
    void PlaceOverItem(const Rect& launch, const Rect& screen, Rect* out, int32_t initialItem, bool below);
    void PlaceAtLaunch(const Rect& launch, int32_t placement, const Rect& screen, Rect* out);
    void DrawRows();
    void DrawTitleBar(const Rect& r);
    void RedrawRows(int32_t old, int32_t now);

    int32_t HitTest(Point where, int32_t highlighted);
    void Track(MenuTrackEvent* event);
    void Key(MenuEvent* event);
    void ChooseByKey(MenuEvent* event, int32_t position);
    void TypeMnemonic(MenuEvent* event, int32_t position);
    void Wheel(float delta);
    void AutoScroll(bool down, Point where);
    void OpenItemSubMenu(int32_t position);
    bool HasNoMnemonics() const;

    uint32_t m_listFlags;
    int32_t m_shortcutLeft = 0, m_shortcutRight = 0;  // the column of shortcuts
};

class MenuBar final : public ListMenu {
public:
    using ListMenu::ListMenu;
    BaseMenu* Clone(int32_t newMenuID) const override { return new MenuBar(*this, newMenuID); }
    bool IsBar() const override { return true; }
    void CalcSize(const Rect* screen) override;
    int32_t GetItemsHeight(MenuItemRef first, int32_t count) override;
    void GetItemRect(int32_t position, Rect* out) override;
    void Draw() override { DrawBar(bounds, 0); }
    bool IgnoresPoint(Point global) const override { return !TitleAtPoint(global); }

    void DrawBar(const Rect& r, int32_t highlighted);
    int32_t TitleAtPoint(Point global) const;  // 0: no title is there
    // Handle a press of the mouse on the bar, and the keys that lead to it; character 0 means the first title. False
    // when nothing was chosen.
    bool Select(const Rect& r, Point where, int32_t* menuID, int32_t* item, uint64_t* itemID, bool isReleased = false);
    bool Keyboard(const Rect& r, uint32_t character, int32_t* menuID, int32_t* item, uint64_t* itemID);

private:
    MenuBar(const MenuBar& other, int32_t newMenuID) : ListMenu(other, newMenuID) {}
    enum class How { kMouse, kClick, kKeys };  // kClick: the button is up by now
    void GetTitlePositions(std::vector<int32_t>* out) const;
    int32_t TitleAt(Point where) const;
    void DrawTitle(int32_t position, uint32_t look);
    bool TrackBar(int32_t title, How how, int32_t* menuID, int32_t* item);
    int32_t Choose(int32_t title, int32_t* menuID, int32_t* item) const;
    int32_t TrackCommand(int32_t title, int32_t* menuID, int32_t* item);
    int32_t WaitForTitle();
    int32_t Browse(int32_t title, WEvent* click);
    void SetLayout(const Rect& r);
};
