// Menus of running programs, as trees of list menus. Items are the program's own, or stand for the application's: those
// are known by their tags, and keep the application's names and states. For the UI thread; whoever reads a tree on
// another one, and whoever changes one, holds MenuTreeLock.
#pragma once
#include <string>
#include <unordered_map>
#include <unordered_set>

#include "panelmenus/MenuFiles.h"

class BaseMenu;

class MenuTreeLock {  // not while a menu is open or programs are told; may be held twice
public:
    MenuTreeLock();
    ~MenuTreeLock();
    MenuTreeLock(const MenuTreeLock&) = delete;
    MenuTreeLock& operator=(const MenuTreeLock&) = delete;
};

// The tags that a tree has, without regard to case.
class MenuTags {
public:
    explicit MenuTags(const BaseMenu* root = nullptr);
    bool Has(const std::string& tag) const;
    void Add(const std::string& tag);
    void Remove(const std::string& tag);
    std::string MakeUnique(const std::string& tag);  // with a number behind it when it is taken; adds it

private:
    std::unordered_set<std::string> m_used;
    std::unordered_map<std::string, int32_t> m_next;  // numbers to try
};

bool IsRunTimeMenu(const BaseMenu* menu);
bool IsApplicationMenu(const BaseMenu* menu);  // which programs neither see into nor change

// The whole tree, or nothing. Its first item is the bar.
MgErr BuildRunTimeMenu(const ProgramMenu& items, const std::string& name, BaseMenu** menu);
MgErr NewRunTimeMenu(const std::string& name, bool isBar, BaseMenu** menu);
void DisposeRunTimeMenu(BaseMenu* menu);                // with all below it that is no application menu
BaseMenu* CopyMenuAsRunTimeMenu(const BaseMenu* menu);  // its items stand for those of the other; null: no memory
bool RefreshLinkedRTMItems(BaseMenu* menu);             // whether anything has changed

// Behind a position, as MenuInsertItem. The item's tag may change; the application's items are known by it.
MgErr InsertRTMItem(BaseMenu* menu, MenuTags* tags, ProgramMenuItem* item, int32_t behind);
bool IsRefusedRTMItem(MgErr err);  // the others can still be inserted

// The application's items.
void BuildAppMenuDescription();  // before what isn't offered is deleted: programs may know its tags
bool IsRTMAppItemTag(const std::string& tag);
bool GetAppItemName(const std::string& tag, std::string* name);  // false: there is none; the name stays
int32_t RTMReservedTagIndex(const std::string& tag);             // 1 to 9; 0: none of these
std::string GetRTMReservedTag(int32_t index);
bool IsRemovedAppItemTag(const std::string& tag);  // earlier versions had it
constexpr int32_t kSeparatorTag = 2, kProjectDocumentsTag = 3, kWindowsTag = 4, kWizardsTag = 5, kHelpDocumentsTag = 6,
                  kRecentFilesTag = 8, kRecentProjectsTag = 9;
// The item of the application's menus that one stands for. False: it is the program's own.
bool RTMMapToAppItem(BaseMenu* menu, int32_t position, BaseMenu** appMenu, int32_t* appPosition);

uint32_t MenuTagHash(const std::string& tag);
std::string GetRTMTagPath(const BaseMenu* menu, const std::string& tag);  // with those above it: "File:Open"; or empty
BaseMenu* FindRTMItem(BaseMenu* menu, const std::string& tag, int32_t* position);  // anywhere below; null: nowhere
ProgramMenu NewRTMenuDataFromMenu(const BaseMenu* menu, bool withUntagged);
// Programs count a group as one item, from 0.
int32_t LogicalItemPosition(const BaseMenu* menu, int32_t logical);  // of its first item, from 1; 0: there is none
