// Menus that running programs have of their own, and those they may change: by references. For the UI thread.
#pragma once
#include "mgcore/MgTypes.h"

class BaseMenu;
class BasicObject;
class ObjectHeap;

// For the program that is asked before a shortcut menu opens. object: null for the panel. Items that the application
// adds get the section appItemSection; those of the program are known by BaseMenuItem::GetMenuID, 1000.
constexpr int32_t kProgramItems = 1000;
MgErr NewPopUpMenuRef(BaseMenu* menu, uint32_t appItemSection, ObjectHeap* heap, BasicObject* object, uint32_t* ref);
void MenuRefRelease(uint32_t ref);  // any thread
