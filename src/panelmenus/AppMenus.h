// The application's own menus: bars and their pull-downs, and those that panels show for their objects. Each is known
// by a fixed number. The items have numbers of their own, by which resource/menus.txt gives their texts, tags and keys.
// For the UI thread.
//
// Several objects build a shortcut menu together, each in a section of its own. Whoever has the section of the chosen
// item acts on it:
//
//     BaseMenu* const menu = MenuMgrGetMenu(kObjectMenu);
//     const int32_t position = InsertAppMenuItem(section, menu, 1185);
//     if (tree.IsEmpty()) MenuDisableItem(menu, position);
#pragma once
#include <iosfwd>  // names std::string

#include "menus/Menus.h"

enum AppMenuID : int32_t {
    kDefaultMenuBar = 3,
    kFileMenu = 25,
    kWindowsMenu = 28,
    kHelpMenu = 33,
    kRecentFilesMenu = 60,
    kRecentProjectsMenu = 61,
    kObjectMenu = 109,        // what the user may do with an object; menus below it are made when needed
    kColorMenu = 110,         // see ColorMenu.h
    kVisibleItemsMenu = 127,  // which parts of an object show
    kProgramMenu = 181,       // like kObjectMenu, while the program runs, which may change the menu
    kObjectMenu2 = 198,
    kExportMenu = 300,
    kFirstDynamicMenu = 307,
};
// These functions make the menus if they haven't been made.
BaseMenu** MenuMgrGetMenuList();       // the index is the menu's number
BaseMenu* MenuMgrGetMenu(int32_t id);  // null: there is no such menu
int32_t MenuMgrCountMenus();           // one more than the highest number

// Numbers for menus that come and go. AllocMenuID answers -1 when memory runs out. Deleting a menu frees its number.
enum MenuIDType : uint32_t { kFreeMenuID = 0, kApplicationMenu = 1, kKeptMenu = 2, kPopUpMenu = 3, kDynamicMenu = 4 };
int32_t AllocMenuID(uint32_t type);
void FreeMenuID(int32_t id, bool evenFixed = false);
uint32_t GetMenuIDType(int32_t id);
bool SetMenuIDType(int32_t id, uint32_t type);  // false: there is no such number

// The text of an item: its name, and perhaps its tag and its key, as in "_Open...:APP_OPEN:O".
void GetAppMenuItemName(int32_t item, PStr text);                // empty when there is no such item
void ParseAppMenuItemText(ConstPStr text, PStr name, PStr tag);  // outputs may be null

// Inserts an item behind a position, as MenuInsertItem does. Answers its position; 0: there is no such item, or no
// menu.
int32_t InsertAppMenuItem(int32_t section, BaseMenu* menu, int32_t item, int32_t behind = kLastMenuItem);
// Inserts an item with a text of the form above; an empty text or null makes a separator.
int32_t InsertAppMenuItem(int32_t section, BaseMenu* menu, ConstPStr text, uint64_t itemID,
                          int32_t behind = kLastMenuItem);
struct AppMenuItem {
    int32_t section = 0;
    ConstPStr name = nullptr, tag = nullptr;  // null: the item is a separator
    bool nameHasMarks = false;                // the marks of NewListMenuItem; false: "_" is a letter
    uint64_t itemID = 0;
    const MenuShortcut* shortcut = nullptr;
    uint32_t mark = 0;
    const void* data = nullptr;  // any type but 'MKey'
    size_t dataSize = 0;
    uint32_t dataType = 0;
    int32_t sortedAmong = 0;  // number of items behind the position among which to sort it
};
int32_t AddAppMenuItem(BaseMenu* menu, const AppMenuItem& item, int32_t behind = kLastMenuItem);

// Puts a menu below an item. Position 0, the result of a search in vain, changes nothing.
void AddHMenu(BaseMenu* submenu, BaseMenu* menu, int32_t position);
// Puts a menu below an item, or a copy if a menu around it has it already, since a menu can only be in one place.
// Answers the menu that is there now; null: there is none. Copies live until ResetAllMenuBounds.
BaseMenu* AddObjHMenu(BaseMenu* submenu, BaseMenu* menu, int32_t position);
BaseMenu* MakeObjHMenu(BaseMenu* menu, int32_t position, int32_t sourceID,
                       int32_t columns = 0);  // makes an empty menu; with columns it is for pictures
// Deletes all menus that were made below objects' menus, and empties kObjectMenu, kObjectMenu2 and kProgramMenu. Call
// it when no object's menu is needed any more.
void ResetAllMenuBounds();

int32_t FindMenuItemByName(const BaseMenu* menu, ConstPStr name, bool last);  // by the whole name; 0: there is none
// Answers the section of a chosen item, or of an item above it; 0: there is none. If the item stands for another one,
// menuID and position become those of that item.
int32_t GetMenuItemCommand(int32_t* menuID, int32_t* position);
