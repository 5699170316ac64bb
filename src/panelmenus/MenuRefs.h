// What references to menus stand for: the bar of a VI, or a shortcut menu before it opens. Who uses one holds
// MenuTreeLock, since it may be released on another thread.
#pragma once
#include <memory>

#include "menus/MenuItems.h"
#include "panelmenus/MenuQuestions.h"
#include "panelmenus/MenuTrees.h"

class VirtualInstrument;

class MenuRef {
public:
    virtual ~MenuRef() = default;
    virtual VirtualInstrument* GetVI() const { return nullptr; }
    virtual uint32_t GetViewersMenu() const { return 0; }  // his reference, when only he has the menu
    virtual bool IsShortcutMenuOf(const VirtualInstrument&) const { return false; }
    // Null: it has gone. toChange: a VI without a menu of its own gets one, on the UI thread.
    virtual BaseMenu* GetMenu(bool toChange) = 0;
    virtual void Redraw() {}
    virtual bool TakesShortcuts() const { return true; }
    virtual bool MayChange(const BaseMenu* submenu) const = 0;  // false: it is the application's
    virtual bool IsAppItem(const std::string& tag) const = 0;
    virtual MgErr Insert(BaseMenu* menu, MenuTags* tags, ProgramMenuItem* item, int32_t* behind) = 0;
    virtual void Delete(BaseMenu* menu, int32_t position) = 0;
    virtual MgErr MakeSubMenu(BaseMenu* menu, int32_t position, BaseMenu** submenu) = 0;
};
MgErr NewMenuRef(std::unique_ptr<MenuRef> menu, uint32_t* ref);
void DisposeMenuRefs();                 // at the end
MenuRef* ResolveMenuRef(uint32_t ref);  // null: 1160

std::string Trimmed(LStrHandle text);  // names and tags that programs give lose the spaces before them
MgErr OutText(const std::string& text, LStrHandle* out);  // for a program, unless it doesn't want it

// Of a program's shortcut: the key's name or its character, and what is held. False: no menu may have that.
bool ShortcutFromCluster(const MenuKeyCluster& cluster, MenuShortcut* shortcut);
void ShortcutToCluster(const MenuShortcut& shortcut, MenuKeyCluster* cluster);

// The menu of a VI.
void SetVIMenuTrackingBlocked(VirtualInstrument* vi, bool isBlocked);
void RegisterMenuPrimitives();
