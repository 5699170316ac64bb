// Menus that the engine draws itself: shortcut menus, pull-downs, the lists of rings, bars. For the UI thread.
//
// Items count from 1. All functions accept null for a menu: they then do nothing, and answer 0, false, null, or the
// value in the function's comment. An open menu closes, and nothing is chosen, when it is deleted or its items change.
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
constexpr int32_t kLastMenuItem = -1;  // stands for the last item when changing or deleting one, or inserting behind it

// The caller must delete the menu. Menus that are shown alone may share their ID with others, but it must not be 0:
// nothing can be chosen from such a menu.
enum ListMenuFlags : uint32_t {
    kMenuShowsTitle = 1,
    kMenuSlides = 2,
};
MgErr NewListMenu(BaseMenu** out, ConstPStr title, int32_t menuID, uint32_t listFlags = 0);
MgErr NewMenuBar(BaseMenu** out, ConstPStr title, int32_t menuID, uint32_t listFlags = 0);
void DisposeMenu(BaseMenu* menu);  // menu may be null
BaseMenu* CloneMenu(const BaseMenu* menu, int32_t newMenuID);

// In a name, "_" marks the next character as the one that chooses the item. "@" does so for a character that is not a
// part of the name. After "__" at the beginning the rest is used unchanged. The name "-" and the tag "APP_SEPARATOR"
// make a separator.
MgErr NewListMenuItem(BaseMenuItem** out, ConstPStr name, uint64_t itemID = 0, ConstPStr tag = nullptr,
                      const void* data = nullptr, size_t dataSize = 0, uint32_t dataType = 0, bool checked = false);
// Gives the name as it is shown. The result is the position of the character that chooses the item, from 1; 0 when
// there is none.
int32_t MenuItemDisplayName(ConstPStr name, PStr out, bool showMnemonic, int32_t font);

// Shows the menu until the user has chosen an item or closed it. False when nothing was chosen; both outputs are then
// 0. Points and rectangles are in coordinates of the current port, or global when there is none.
bool MenuPopUp(BaseMenu* menu, Point where, int32_t* menuID, int32_t* item);
bool MenuPopUpAtPoint(BaseMenu* menu, Point where, int32_t* menuID, int32_t* item, bool limitHeight,
                      int32_t initialItem);
enum MenuPlacement : int32_t {
    kMenuBelow = 2,
    kMenuBeside = 4,
    kMenuAtCorner = 5,  // at a corner of the rectangle
    kMenuBesideItem = 6,
};
// limitHeight: limits the menu to half of the screen, with a scroll bar.
bool MenuPopUpInRect(BaseMenu* menu, const Rect* r, int32_t* menuID, int32_t* item, int32_t placement,
                     int32_t initialItem, bool limitHeight);
bool IsMenuTracked();     // true while a menu is open
void StopMenuTracking();  // closes all open menus; nothing is chosen

// Items. A function that inserts an item owns it, even after an error. The item goes behind the given position: 0 puts
// it first, kLastMenuItem last.
int32_t MenuCountItems(const BaseMenu* menu, bool deep = false);  // deep: those with a name, also of submenus
MgErr MenuInsertItem(BaseMenu* menu, BaseMenuItem* item, MenuItemRef behind);
// Inserts an item in order among "count" items behind the position, or among the last ones for kLastMenuItem. out may
// be null.
MgErr MenuInsertSortedItem(BaseMenu* menu, BaseMenuItem* item, MenuItemRef behind, int32_t count, bool ascending,
                           MenuItemRef* out);
MgErr MenuInsertSeparator(BaseMenu* menu, MenuItemRef behind, uint64_t itemID = 0);
MgErr MenuReplaceItem(BaseMenu* menu, MenuItemRef position, BaseMenuItem* item);  // also owns the item
void MenuDeleteItem(BaseMenu* menu, MenuItemRef position);
void MenuDeleteAllItems(BaseMenu* menu);
void MenuMoveItem(BaseMenu* menu, int32_t from, int32_t behind);
// The submenu isn't owned; null removes it.
void MenuSetItemSubMenu(BaseMenu* menu, MenuItemRef position, BaseMenu* submenu);

BaseMenuItem* MenuGetItem(const BaseMenu* menu, MenuItemRef position);  // reports a missing item, and answers null
int32_t MenuGetItemText(const BaseMenu* menu, MenuItemRef position, PStr out, bool withMnemonic = false);
int32_t MenuGetItemTag(const BaseMenu* menu, int32_t position, PStr out);  // this one and GetItemText answer the length
uint32_t MenuGetItemMark(const BaseMenu* menu, int32_t position);
int32_t MenuGetItemData(const BaseMenu* menu, int32_t position, void* buffer, int32_t size, uint32_t type);
MgErr MenuSetItemInfo(BaseMenu* menu, MenuItemRef position, ConstPStr name, ConstPStr tag, uint32_t mark,
                      const void* data = nullptr, size_t dataSize = 0, uint32_t dataType = 0);
void MenuSetItemID(BaseMenu* menu, int32_t position, uint64_t itemID);
void MenuEnableItem(BaseMenu* menu, int32_t position);
void MenuDisableItem(BaseMenu* menu, int32_t position);
void MenuCheckItem(BaseMenu* menu, int32_t position, bool on);
void MenuSetItemShortcut(BaseMenu* menu, int32_t position, const MenuShortcut* shortcut, bool shown = true);

// Find the position of an item; 0 when there is none. deep: also searches submenus. found may be null.
int32_t MenuFindItem(const BaseMenu* menu, uint64_t itemID);
int32_t MenuFindItemByID(BaseMenu* menu, uint64_t itemID, bool deep, BaseMenu** found = nullptr);
// The case of letters doesn't matter.
int32_t MenuFindItemByTag(BaseMenu* menu, ConstPStr tag, bool deep, BaseMenu** found = nullptr);
int32_t MenuFindItemByName(BaseMenu* menu, ConstPStr name, bool deep, BaseMenu** found = nullptr,
                           bool withSubMenuItems = false);
bool MenuFindSubMenuItemPos(const BaseMenu* menu, const BaseMenu* submenu, int32_t* position);
BaseMenu* MenuFindSubMenuByID(BaseMenu* menu, int32_t menuID, bool deep);
uint64_t MenuGetItemIDAt(BaseMenu* menu, int32_t menuID, int32_t position);  // menuID: the ID of a submenu, or 0
void MenuDetachSubMenuEverywhere(BaseMenu* menu, BaseMenu* submenu);

// Groups of items that represent a list, such as recent files.
MgErr MenuGroupItems(BaseMenu* menu, int32_t position, int32_t count, ConstPStr tag);
MgErr MenuUngroupItems(BaseMenu* menu, int32_t position);
MgErr MenuInsertGroup(BaseMenu* menu, ConstPStr tag, int32_t behind, uint64_t itemID, BaseMenu* source,
                      int32_t sourcePosition, int32_t most);
MgErr MenuDeleteGroup(BaseMenu* menu, int32_t position);
int32_t MenuGetGroupOffset(const BaseMenu* menu, int32_t position);
int32_t MenuCountEntries(const BaseMenu* menu);  // a group counts as one
// Lets an item stand for one of another menu, which is found by its ID or tag.
bool MenuLinkItem(BaseMenu* menu, int32_t position, BaseMenu* source, int32_t sourcePosition, bool copy);
bool MenuResolveLinkedItem(BaseMenu* menu, int32_t position, BaseMenu** found, int32_t* foundPosition);

void MenuCleanUpSeparators(BaseMenu* menu, bool deep);      // deletes separators that separate nothing
void MenuHideSeparators(BaseMenu* menu);                    // hides these, also in submenus: programs count them
void MenuUpdateAdvancedSeparators(BaseMenu* menu);          // hides separators between hidden items
void MenuDelayAdvancedSeparators(BaseMenu* menu, bool on);  // switch it on while many items change

// The menu itself.
ConstPStr MenuGetTitle(const BaseMenu* menu);  // "Title" without a menu
int32_t MenuGetID(const BaseMenu* menu);       // this one and the next answer -1 without a menu
int32_t MenuGetItemMenuID(const BaseMenu* menu);
void MenuSetItemMenuID(BaseMenu* menu, int32_t menuID);
bool MenuIsEnabled(const BaseMenu* menu);
void MenuSetEnabled(BaseMenu* menu, bool on);
bool MenuIsBar(const BaseMenu* menu);
int32_t MenuGetFont(const BaseMenu* menu);  // without a menu the application's font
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
void MenuSetFlagBit7(BaseMenu* menu, bool on);  // makes the arrow keys stop at the first and last item
uint32_t MenuGetForeColor(const BaseMenu* menu);
uint32_t MenuGetFillColors(const BaseMenu* menu, uint32_t* back);
void MenuGetColors(const BaseMenu* menu, uint32_t (&colors)[4]);

// For callers that show a list themselves.
const Rect* MenuGetBounds(const BaseMenu* menu);  // empty without a layout, and without a menu
void MenuResetBounds(BaseMenu* menu);             // keeps the bounds of an open menu
void MenuCalcMenuDimensions(BaseMenu* menu, const Rect* screen);
void MenuSetMinWidth(BaseMenu* menu, int32_t width);
void MenuSetIconSize(BaseMenu* menu, uint32_t size);
void MenuSetCoerceSize(BaseMenu* menu, int32_t width, int32_t height);  // 0: no fixed size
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
BaseMenu* MenuFindMenuAtPoint(BaseMenu* menu, Point global);  // searches the open menus; null when there is none
int32_t MenuGetLastItem(const BaseMenu* menu);                // the highlighted item; 0: none
void MenuSetLastItem(BaseMenu* menu, int32_t position);
bool MenuIsLastItemEnabled(const BaseMenu* menu);
void MenuSetLastItemEnabled(BaseMenu* menu, bool on);
void MenuSetSubTrack(BaseMenu* menu, BaseMenu* open);
void MenuSetOnLeftSide(BaseMenu* menu, bool on);
bool MenuIsInTracking(const BaseMenu* menu);
void MenuCloseSubMenus(BaseMenu* menu, BaseMenu* returnTo);  // also closes the menu itself
// Asks an open menu which item is under the mouse; the answer is in MenuTrackOf(*event).
int32_t SendMenuTrackRequest(WEvent* event, WindHandle window, Point global, bool inSubMenu, int32_t item);
// Passes a mouse event that has closed a menu to the window under it.
void PassClickToWindow(const WEvent* event, bool keep, bool wasDown);

// The data of events for menus, which replace those of mouse and keys.
struct MenuTrackEvent {  // weMenuTrack asks an open menu which item is under the mouse
    Point where, globalWhere;
    int32_t item;  // the highlighted item; the answer: the new one, or below 0 a MenuPart
    uint32_t inSubMenu, opensSubMenu, canChoose;
};
struct MenuEvent {  // weMenuSelect: an item was chosen; weMenuKey: a key for an open menu
    int32_t menuID;
    uint32_t command;
    int64_t item;  // the position of the item
    uint32_t opensSubMenu, modifiers, character;
    uint16_t virtualKey;
};
struct MenuInitEvent {  // weMenuInit asks a window to update its menus
    int32_t menuID, item;
    uint32_t byUser;    // 1: the user is going to open them
    const WEvent* key;  // the key or click that is the reason, or null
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

// Bars are drawn in the window of a panel, and used while that window is set up; r: the place of the bar.
void MenuBarDraw(BaseMenu* bar, const Rect* r, int32_t highlighted = 0);
// Handle a press of the mouse on the bar, and the key that leads to it: a character chooses the title that has it, 0
// the first one. False when nothing was chosen; all outputs are then 0. isReleased: the button is up by now.
bool MenuBarSelect(BaseMenu* bar, const Rect* r, Point where, int32_t* menuID, int32_t* item, uint64_t* itemID,
                   bool isReleased = false);
bool MenuBarKeyboard(BaseMenu* bar, const Rect* r, uint32_t character, int32_t* menuID, int32_t* item,
                     uint64_t* itemID);
void SetListMenuCheckMarkImage(int32_t image);  // for all lists; 0: the standard image

// The position of the item that a key chooses; 0 when there is none. window: is asked first to update its menus; may be
// null.
int32_t MenuKey(BaseMenu* menu, const MenuShortcut* key, bool acceptDisabled, uint64_t* itemID, int32_t* menuID,
                WindHandle window);
// Replaces a key by weMenuSelect when it is the shortcut of an item. bar: the place of the bar, for the key that opens
// it; null without one.
bool MenuTranslateShortcut(BaseMenu* menu, WEvent* event, const Rect* bar = nullptr);

// Asks a window to update its menus by weMenuInit, before they are shown or searched for a key. 0: nobody did; below 0:
// the key has been handled.
int32_t SendMenuActivationEvent(WindHandle window, int32_t menuID, int32_t item, bool hasKey, const WEvent* key);
