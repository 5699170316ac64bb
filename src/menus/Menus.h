// Menus that the engine draws itself: shortcut menus, pull-downs, the lists of rings, bars. For the UI thread.
//
// Items count from 1. Where there is no menu, these functions do nothing and answer 0, false or null, or what stands
// behind them. Who changes the items of an open menu, or deletes it, closes it: nothing is chosen.
#pragma once
#include "menus/MenuShortcuts.h"
#include "qxrt/Rectangles.h"
#include "qxrt/Windows.h"

class BaseMenu;      // BaseMenu.h
class BaseMenuItem;  // MenuItems.h

// An item's position. In menus of icons it may be a row and a column.
struct MenuItemRef {
    MenuItemRef(int32_t itemPosition, int32_t itemColumn = 0) : position(itemPosition), column(itemColumn) {}
    int32_t position, column;
};
constexpr int32_t kLastMenuItem = -1;  // as a position to change, delete or insert behind

// The caller's, to be deleted. Menus that are shown alone may have an id that others have as well, but not 0: from such
// a menu nothing is chosen.
enum ListMenuFlags : uint32_t {
    kMenuShowsTitle = 1,
    kMenuSlides = 2,
};
MgErr NewListMenu(BaseMenu** out, ConstPStr title, int32_t menuID, uint32_t listFlags = 0);
MgErr NewMenuBar(BaseMenu** out, ConstPStr title, int32_t menuID, uint32_t listFlags = 0);
void DisposeMenu(BaseMenu* menu);  // or null
BaseMenu* CloneMenu(const BaseMenu* menu, int32_t newMenuID);

// In a name, "_" stands before the character that chooses the item, "@" before one that isn't part of it, and "__" at
// the start lets the rest be as it is. The name "-" and the tag "APP_SEPARATOR" make a separator.
MgErr NewListMenuItem(BaseMenuItem** out, ConstPStr name, uint64_t itemID = 0, ConstPStr tag = nullptr,
                      const void* data = nullptr, size_t dataSize = 0, uint32_t dataType = 0, bool checked = false);
// The name as it is shown, and from 1 the place of the character that chooses it; 0: none.
int32_t MenuItemDisplayName(ConstPStr name, PStr out, bool showMnemonic, int32_t font);

// Shows the menu until the user has chosen or closed it. False: nothing was chosen, and both outputs are 0. Points and
// rectangles are those of what is drawn on now; without a port they are global.
bool MenuPopUp(BaseMenu* menu, Point where, int32_t* menuID, int32_t* item);
bool MenuPopUpAtPoint(BaseMenu* menu, Point where, int32_t* menuID, int32_t* item, bool limitHeight,
                      int32_t initialItem);
enum MenuPlacement : int32_t {
    kMenuBelow = 2,
    kMenuBeside = 4,
    kMenuAtCorner = 5,  // of the rectangle
    kMenuBesideItem = 6,
};
// limitHeight: to half of the screen, with a scroll bar.
bool MenuPopUpInRect(BaseMenu* menu, const Rect* r, int32_t* menuID, int32_t* item, int32_t placement,
                     int32_t initialItem, bool limitHeight);
bool IsMenuTracked();     // one is open
void StopMenuTracking();  // closes what is open; nothing is chosen

// Items. Inserting takes the item, also when it fails. It goes behind the position: 0 puts it first, kLastMenuItem
// last.
int32_t MenuCountItems(const BaseMenu* menu, bool deep = false);  // deep: those with a name, also of submenus
MgErr MenuInsertItem(BaseMenu* menu, BaseMenuItem* item, MenuItemRef behind);
// Among count items behind the position, or among the last ones for kLastMenuItem; out may be null.
MgErr MenuInsertSortedItem(BaseMenu* menu, BaseMenuItem* item, MenuItemRef behind, int32_t count, bool ascending,
                           MenuItemRef* out);
MgErr MenuInsertSeparator(BaseMenu* menu, MenuItemRef behind, uint64_t itemID = 0);
MgErr MenuReplaceItem(BaseMenu* menu, MenuItemRef position, BaseMenuItem* item);  // takes it, too
void MenuDeleteItem(BaseMenu* menu, MenuItemRef position);
void MenuDeleteAllItems(BaseMenu* menu);
void MenuMoveItem(BaseMenu* menu, int32_t from, int32_t behind);
void MenuSetItemSubMenu(BaseMenu* menu, MenuItemRef position, BaseMenu* submenu);  // borrowed; null: none

BaseMenuItem* MenuGetItem(const BaseMenu* menu, MenuItemRef position);  // null: none, which is reported
int32_t MenuGetItemText(const BaseMenu* menu, MenuItemRef position, PStr out, bool withMnemonic = false);
int32_t MenuGetItemTag(const BaseMenu* menu, int32_t position, PStr out);  // these two answer the length
uint32_t MenuGetItemMark(const BaseMenu* menu, int32_t position);
int32_t MenuGetItemData(const BaseMenu* menu, int32_t position, void* buffer, int32_t size, uint32_t type);
MgErr MenuSetItemInfo(BaseMenu* menu, MenuItemRef position, ConstPStr name, ConstPStr tag, uint32_t mark,
                      const void* data = nullptr, size_t dataSize = 0, uint32_t dataType = 0);
void MenuSetItemID(BaseMenu* menu, int32_t position, uint64_t itemID);
void MenuEnableItem(BaseMenu* menu, int32_t position);
void MenuDisableItem(BaseMenu* menu, int32_t position);
void MenuCheckItem(BaseMenu* menu, int32_t position, bool on);
void MenuSetItemShortcut(BaseMenu* menu, int32_t position, const MenuShortcut* shortcut, bool shown = true);

// Where an item is; 0: nowhere. deep: also in submenus. found may be null.
int32_t MenuFindItem(const BaseMenu* menu, uint64_t itemID);
int32_t MenuFindItemByID(BaseMenu* menu, uint64_t itemID, bool deep, BaseMenu** found = nullptr);
int32_t MenuFindItemByTag(BaseMenu* menu, ConstPStr tag, bool deep, BaseMenu** found = nullptr);  // in any case
int32_t MenuFindItemByName(BaseMenu* menu, ConstPStr name, bool deep, BaseMenu** found = nullptr,
                           bool withSubMenuItems = false);
bool MenuFindSubMenuItemPos(const BaseMenu* menu, const BaseMenu* submenu, int32_t* position);
BaseMenu* MenuFindSubMenuByID(BaseMenu* menu, int32_t menuID, bool deep);
uint64_t MenuGetItemIDAt(BaseMenu* menu, int32_t menuID, int32_t position);  // menuID: of a submenu, or 0
void MenuDetachSubMenuEverywhere(BaseMenu* menu, BaseMenu* submenu);

// Groups of items that stand for a list: recent files, the members of something.
MgErr MenuGroupItems(BaseMenu* menu, int32_t position, int32_t count, ConstPStr tag);
MgErr MenuUngroupItems(BaseMenu* menu, int32_t position);
MgErr MenuInsertGroup(BaseMenu* menu, ConstPStr tag, int32_t behind, uint64_t itemID, BaseMenu* source,
                      int32_t sourcePosition, int32_t most);
MgErr MenuDeleteGroup(BaseMenu* menu, int32_t position);
int32_t MenuGetGroupOffset(const BaseMenu* menu, int32_t position);
int32_t MenuCountEntries(const BaseMenu* menu);  // a group counts once
// Lets an item stand for one of another menu, which has its id or its tag.
bool MenuLinkItem(BaseMenu* menu, int32_t position, BaseMenu* source, int32_t sourcePosition, bool copy);
bool MenuResolveLinkedItem(BaseMenu* menu, int32_t position, BaseMenu** found, int32_t* foundPosition);

void MenuCleanUpSeparators(BaseMenu* menu, bool deep);      // deletes those that separate nothing
void MenuUpdateAdvancedSeparators(BaseMenu* menu);          // hides those that separate hidden items
void MenuDelayAdvancedSeparators(BaseMenu* menu, bool on);  // while many items change

// The menu itself.
ConstPStr MenuGetTitle(const BaseMenu* menu);  // "Title" without a menu
int32_t MenuGetID(const BaseMenu* menu);       // these two: -1
int32_t MenuGetItemMenuID(const BaseMenu* menu);
void MenuSetItemMenuID(BaseMenu* menu, int32_t menuID);
bool MenuIsEnabled(const BaseMenu* menu);
void MenuSetEnabled(BaseMenu* menu, bool on);
bool MenuIsBar(const BaseMenu* menu);
int32_t MenuGetFont(const BaseMenu* menu);  // the application's
void MenuSetFont(BaseMenu* menu, int32_t font);
int32_t MenuGetFontHeight(const BaseMenu* menu);
BaseMenu* MenuGetParentMenu(const BaseMenu* menu);
void MenuSetParentMenu(BaseMenu* menu, BaseMenu* parent);
uint32_t MenuGetUserData(const BaseMenu* menu, int32_t index);  // 0 to 3
void MenuSetUserData(BaseMenu* menu, int32_t index, uint32_t value);
void* MenuGetData(const BaseMenu* menu);
bool MenuGetFlagBit5(const BaseMenu* menu);
bool MenuGetFlagBit6(const BaseMenu* menu);
void MenuSetFlagBit6(BaseMenu* menu, bool on);
void MenuSetFlagBit7(BaseMenu* menu, bool on);  // the keys stop at both ends
uint32_t MenuGetForeColor(const BaseMenu* menu);
uint32_t MenuGetFillColors(const BaseMenu* menu, uint32_t* back);
void MenuGetColors(const BaseMenu* menu, uint32_t (&colors)[4]);

// For those who show a list themselves.
const Rect* MenuGetBounds(const BaseMenu* menu);  // empty: not laid out; without a menu, too
void MenuResetBounds(BaseMenu* menu);             // an open menu keeps them
void MenuCalcMenuDimensions(BaseMenu* menu, const Rect* screen);
void MenuSetMinWidth(BaseMenu* menu, int32_t width);
void MenuSetIconSize(BaseMenu* menu, uint32_t size);
void MenuSetCoerceSize(BaseMenu* menu, int32_t width, int32_t height);  // 0: free
int32_t MenuGetItemsHeight(BaseMenu* menu, MenuItemRef first, int32_t last);
void MenuSetHasScrollBar(BaseMenu* menu, bool on);
bool MenuHasScrollBar(const BaseMenu* menu);
bool MenuNeedsScrollBar(const BaseMenu* menu);
void MenuGetScrollRect(const BaseMenu* menu, Rect* out);
void MenuTrackScrollBar(BaseMenu* menu, Point where, int32_t event);
void MenuPlaceMenu(BaseMenu* menu, const Rect* launch, int32_t placement, const Rect* screen, Rect* out,
                   int32_t initialItem = 0, bool below = false);
void MenuCreateMenuWindow(BaseMenu* menu, const Rect* global);
WindHandle MenuGetWindow(const BaseMenu* menu);
void MenuDraw(BaseMenu* menu);
void MenuEraseBackground(BaseMenu* menu, const Rect* r);
int32_t MenuHandleWindowEvent(BaseMenu* menu, WEvent* event);
BaseMenu* MenuFindMenuAtPoint(BaseMenu* menu, Point global);  // of the open ones; null: none
int32_t MenuGetLastItem(const BaseMenu* menu);                // that is highlighted; 0: none
void MenuSetLastItem(BaseMenu* menu, int32_t position);
bool MenuIsLastItemEnabled(const BaseMenu* menu);
void MenuSetLastItemEnabled(BaseMenu* menu, bool on);
void MenuSetSubTrack(BaseMenu* menu, BaseMenu* open);
void MenuSetOnLeftSide(BaseMenu* menu, bool on);
bool MenuIsInTracking(const BaseMenu* menu);
void MenuCloseSubMenus(BaseMenu* menu, BaseMenu* returnTo);  // and the menu itself
// Asks an open menu what lies under the mouse: its answer is in MenuTrackOf(*event).
int32_t SendMenuTrackRequest(WEvent* event, WindHandle window, Point global, bool inSubMenu, int32_t item);
// A mouse event that closed a menu acts on the window under it.
void PassClickToWindow(const WEvent* event, bool keep, bool wasDown);

// What the events for menus say, in the place of the mouse's and the keys' data.
struct MenuTrackEvent {  // weMenuTrack asks an open menu what lies under the mouse
    Point where, globalWhere;
    int32_t item;  // that was highlighted; the answer: that is now, or below 0 a MenuPart
    uint32_t inSubMenu, opensSubMenu, canChoose;
};
struct MenuEvent {  // weMenuSelect: an item was chosen; weMenuKey: a key for an open menu
    int32_t menuID;
    uint32_t command;
    int64_t item;  // its position
    uint32_t opensSubMenu, modifiers, character;
    uint16_t virtualKey;
};
struct MenuInitEvent {  // weMenuInit: a window's menus are to be brought up to date
    int32_t menuID, item;
    uint32_t byUser;    // who is about to open them
    const WEvent* key;  // or click that does it, or null
};
inline MenuInitEvent& MenuInitOf(WEvent& event) {
    return reinterpret_cast<MenuInitEvent&>(event.data);
}
inline MenuTrackEvent& MenuTrackOf(WEvent& event) {
    return reinterpret_cast<MenuTrackEvent&>(event.data);
}
inline MenuEvent& MenuEventOf(WEvent& event) {
    return reinterpret_cast<MenuEvent&>(event.data);
}
static_assert(sizeof(MenuTrackEvent) <= sizeof(WEvent::data) && sizeof(MenuEvent) <= sizeof(WEvent::data));

// Bars lie in a panel's window, which they are drawn in and used in while it is set up; r: where.
void MenuBarDraw(BaseMenu* bar, const Rect* r, int32_t highlighted = 0);
// From a press of the mouse, and from the key that leads to the bar: with a character to the title that has it, with 0
// to the first. False: nothing was chosen, and all outputs are 0.
bool MenuBarSelect(BaseMenu* bar, const Rect* r, Point where, int32_t* menuID, int32_t* item, uint64_t* itemID);
bool MenuBarKeyboard(BaseMenu* bar, const Rect* r, uint32_t character, int32_t* menuID, int32_t* item,
                     uint64_t* itemID);
void SetListMenuCheckMarkImage(int32_t image);  // of all lists; 0: the standard one

// Keys. The position of the item that a key chooses, or 0; window: is asked to bring its menus up to date, or null.
int32_t MenuKey(BaseMenu* menu, const MenuShortcut* key, bool acceptDisabled, uint64_t* itemID, int32_t* menuID,
                WindHandle window);
// Makes weMenuSelect of a key that is some item's. bar: where a bar shows, for the key that opens it.
bool MenuTranslateShortcut(BaseMenu* menu, WEvent* event, const Rect* bar = nullptr);

// Asks a window to bring its menus up to date before they show or a key looks for an item: weMenuInit. 0: nobody did,
// below 0: the key has been used.
int32_t SendMenuActivationEvent(WindHandle window, int32_t menuID, int32_t item, bool hasKey, const WEvent* key);
