// How the application's menus are made of their definitions.
#pragma once
#include <initializer_list>
#include <span>

#include "panelmenus/AppMenus.h"

struct MenuDefinition {
    int32_t menuID, titleItem;
    std::initializer_list<uint16_t> items;
};
std::span<const MenuDefinition> GetMenuDefinitions();
const MenuDefinition* FindMenuDefinition(int32_t menuID);  // null: none

constexpr int32_t kLastMenuBar = 11;
constexpr int32_t kAppMenuItems = 2000;  // their numbers are lower
MgErr MakeAppMenu(int32_t menuID);       // of its definition, in the list; an older one goes
MgErr MakeEmptyAppMenu(int32_t menuID, const char* title = " ");

void ShutDownQXMenuMgr();
void ApplyCustomShortcuts();
