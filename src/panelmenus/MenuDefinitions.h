// The definitions from which the application's menus are made.
#pragma once
#include <initializer_list>
#include <span>

#include "panelmenus/AppMenus.h"

struct MenuDefinition {
    int32_t menuID, titleItem;
    std::initializer_list<uint16_t> items;
};
std::span<const MenuDefinition> GetMenuDefinitions();
const MenuDefinition* FindMenuDefinition(int32_t menuID);  // null: there is none

constexpr int32_t kLastMenuBar = 11;
constexpr int32_t kAppMenuItems = 2000;  // items of the application have lower numbers
MgErr MakeAppMenu(int32_t menuID);       // makes a menu from its definition; in the list it replaces an older one
MgErr MakeEmptyAppMenu(int32_t menuID, const char* title = " ");

void ShutDownQXMenuMgr();
void ApplyCustomShortcuts();
