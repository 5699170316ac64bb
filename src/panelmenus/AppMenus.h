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
    kObjectMenu = 109,        // what the user may do with an object; the menus below it come and go
    kColorMenu = 110,         // ColorMenu.h
    kVisibleItemsMenu = 127,  // which parts show
    kProgramMenu = 181,       // the same while the program runs, which may change it
    kObjectMenu2 = 198,
    kExportMenu = 300,
    kFirstDynamicMenu = 307,
};
// They are made when the first one is asked for.
BaseMenu** MenuMgrGetMenuList();       // by number
BaseMenu* MenuMgrGetMenu(int32_t id);  // null: none
int32_t MenuMgrCountMenus();           // one more than the highest number

// Numbers for menus that come and go. -1: memory runs out. Who deletes a menu with such a number gives it back by that.
enum MenuIDType : uint32_t { kFreeMenuID = 0, kApplicationMenu = 1, kKeptMenu = 2, kPopUpMenu = 3, kDynamicMenu = 4 };
int32_t AllocMenuID(uint32_t type);
void FreeMenuID(int32_t id, bool evenFixed = false);
uint32_t GetMenuIDType(int32_t id);
bool SetMenuIDType(int32_t id, uint32_t type);  // false: there is no such number

// The text of an item: its name, and where it has them its tag and its key, as "_Open...:APP_OPEN:O".
void GetAppMenuItemName(int32_t item, PStr text);                // empty when there is none
void ParseAppMenuItemText(ConstPStr text, PStr name, PStr tag);  // each of the two may be null

// The position of the new item; 0: there is no such item, or no menu. It goes behind a position, as MenuInsertItem's.
int32_t InsertAppMenuItem(int32_t section, BaseMenu* menu, int32_t item, int32_t behind = kLastMenuItem);
// With a text of the above form; an empty one or null makes a separator.
int32_t InsertAppMenuItem(int32_t section, BaseMenu* menu, ConstPStr text, uint64_t itemID,
                          int32_t behind = kLastMenuItem);
struct AppMenuItem {
    int32_t section = 0;
    ConstPStr name = nullptr, tag = nullptr;  // without a name it is a separator
    bool nameHasMarks = false;                // those of NewListMenuItem; else "_" is a letter
    uint64_t itemID = 0;
    const MenuShortcut* shortcut = nullptr;
    uint32_t mark = 0;
    const void* data = nullptr;  // of any type but 'MKey'
    size_t dataSize = 0;
    uint32_t dataType = 0;
    int32_t sortedAmong = 0;  // so many items behind the position
};
int32_t AddAppMenuItem(BaseMenu* menu, const AppMenuItem& item, int32_t behind = kLastMenuItem);

// Menus below items. Position 0 changes nothing, so that the result of a search can be given.
void AddHMenu(BaseMenu* submenu, BaseMenu* menu, int32_t position);
// A copy where the menus around it have it already, since a menu has one place. The menu that is now there; a copy
// lives until ResetAllMenuBounds. Null: none.
BaseMenu* AddObjHMenu(BaseMenu* submenu, BaseMenu* menu, int32_t position);
BaseMenu* MakeObjHMenu(BaseMenu* menu, int32_t position, int32_t sourceID,
                       int32_t columns = 0);  // an empty one; with columns it is for pictures
// When no object's menu is needed any more: deletes all menus that were made below them, and empties kObjectMenu,
// kObjectMenu2 and kProgramMenu.
void ResetAllMenuBounds();

int32_t FindMenuItemByName(const BaseMenu* menu, ConstPStr name, bool last);  // the whole name; 0: none
// The section of a chosen item, or of those above it; 0: none. menuID and position become those of the item that it
// stands for.
int32_t GetMenuItemCommand(int32_t* menuID, int32_t* position);
