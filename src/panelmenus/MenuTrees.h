// The menus of running programs, as trees of list menus. An item is the program's own, or stands for one of the
// application's; such items are known by their tags, and follow the application's names and states. For the UI thread.
// Other threads that read a tree hold MenuTreeLock, and so does all code that changes one.
#pragma once
#include <string>
#include <unordered_map>
#include <unordered_set>

#include "panelmenus/MenuFiles.h"

class BaseMenu;

class MenuTreeLock {  // don't hold it while a menu is open or programs are told; may be locked twice
public:
    MenuTreeLock();
    ~MenuTreeLock();
    MenuTreeLock(const MenuTreeLock&) = delete;
    MenuTreeLock& operator=(const MenuTreeLock&) = delete;
};

// The tags in a tree. Letter case doesn't matter.
class MenuTags {
public:
    explicit MenuTags(const BaseMenu* root = nullptr);
    bool Has(const std::string& tag) const;
    void Add(const std::string& tag);
    void Remove(const std::string& tag);
    std::string MakeUnique(const std::string& tag);  // adds the tag, with a number behind it if it is taken

private:
    std::unordered_set<std::string> m_used;
    std::unordered_map<std::string, int32_t> m_next;  // next number to try for each tag
};

bool IsRunTimeMenu(const BaseMenu* menu);
bool IsApplicationMenu(const BaseMenu* menu);  // programs can't look into these, nor change them

// Builds the whole tree, or nothing. The first item is the bar.
MgErr BuildRunTimeMenu(const ProgramMenu& items, const std::string& name, BaseMenu** menu);
MgErr NewRunTimeMenu(const std::string& name, bool isBar, BaseMenu** menu);
void DisposeRunTimeMenu(BaseMenu* menu);                // and all menus below it, except the application's
BaseMenu* CopyMenuAsRunTimeMenu(const BaseMenu* menu);  // the new items stand for those of the menu; null: no memory
bool RefreshLinkedRTMItems(BaseMenu* menu);             // true if anything has changed

// Inserts an item behind a position, as MenuInsertItem does. If its tag is the application's, it stands for that item;
// any other tag may be changed to be unique.
MgErr InsertRTMItem(BaseMenu* menu, MenuTags* tags, ProgramMenuItem* item, int32_t behind);
bool IsRefusedRTMItem(MgErr err);  // true: the item is left out, but others can still be inserted

// The application's items.
void BuildAppMenuDescription();  // call it before items that aren't offered are deleted: programs may know their tags
bool IsRTMAppItemTag(const std::string& tag);
bool GetAppItemName(const std::string& tag, std::string* name);  // false: no such item; the name stays
int32_t RTMReservedTagIndex(const std::string& tag);             // 1 to 9; 0: the tag isn't reserved
std::string GetRTMReservedTag(int32_t index);
bool IsRemovedAppItemTag(const std::string& tag);  // true if only earlier versions had the item
constexpr int32_t kSeparatorTag = 2, kProjectDocumentsTag = 3, kWindowsTag = 4, kWizardsTag = 5, kHelpDocumentsTag = 6,
                  kRecentFilesTag = 8, kRecentProjectsTag = 9;
// Finds the item of the application's menus for which an item stands. False: it is the program's own.
bool RTMMapToAppItem(BaseMenu* menu, int32_t position, BaseMenu** appMenu, int32_t* appPosition);

uint32_t MenuTagHash(const std::string& tag);
std::string GetRTMTagPath(const BaseMenu* menu, const std::string& tag);           // as in "File:Open"; or empty
BaseMenu* FindRTMItem(BaseMenu* menu, const std::string& tag, int32_t* position);  // at any level; null: there is none
ProgramMenu NewRTMenuDataFromMenu(const BaseMenu* menu, bool withUntagged);
// Programs count a group as one item, and count from 0.
int32_t LogicalItemPosition(const BaseMenu* menu, int32_t logical);  // position of its first item, from 1; 0: none
