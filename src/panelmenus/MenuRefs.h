// References to menus: to the bar of a VI, or to a shortcut menu before it opens. Code that uses a MenuRef holds
// MenuTreeLock, since another thread may release it.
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
    virtual uint32_t GetViewersMenu() const { return 0; }  // the viewer's reference, if only a viewer has the menu
    virtual bool IsShortcutMenuOf(const VirtualInstrument&) const { return false; }
    // Null: the menu has gone. toChange: makes a menu for a VI that has none of its own; only on the UI thread.
    virtual BaseMenu* GetMenu(bool toChange) = 0;
    virtual void Redraw() {}
    virtual bool TakesShortcuts() const { return true; }
    virtual bool MayChange(const BaseMenu* submenu) const = 0;  // false: the menu belongs to the application
    virtual bool IsAppItem(const std::string& tag) const = 0;
    virtual MgErr Insert(BaseMenu* menu, MenuTags* tags, ProgramMenuItem* item, int32_t* behind) = 0;
    virtual void Delete(BaseMenu* menu, int32_t position) = 0;
    virtual MgErr MakeSubMenu(BaseMenu* menu, int32_t position, BaseMenu** submenu) = 0;
};
MgErr NewMenuRef(std::unique_ptr<MenuRef> menu, uint32_t* ref);
void DisposeMenuRefs();                 // call it when the engine ends
MenuRef* ResolveMenuRef(uint32_t ref);  // null: no such menu, error kErrNoMenu

std::string Trimmed(LStrHandle text);  // removes spaces in front of names and tags that programs give
MgErr OutText(const std::string& text, LStrHandle* out);  // stores a text for a program, unless out is null

// Reads a program's shortcut: a key's name or its character, and its modifiers. False: no menu may have this shortcut.
bool ShortcutFromCluster(const MenuKeyCluster& cluster, MenuShortcut* shortcut);
void ShortcutToCluster(const MenuShortcut& shortcut, MenuKeyCluster* cluster);

// For the menu of a VI.
void SetVIMenuTrackingBlocked(VirtualInstrument* vi, bool isBlocked);
void RegisterMenuPrimitives();
