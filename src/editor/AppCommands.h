// What the application does when the user chooses something in its menus. For the UI thread.
#pragma once
#include "mgcore/MgTypes.h"

class BaseMenu;
class ObjectHeap;

// 1: it was one of the application's commands; command: the item's number. heap: of the window, or null.
int32_t DoAppMenuCommand(int32_t menuID, int32_t position, uint32_t command, ObjectHeap* heap);
void UpdateAppCommands(ObjectHeap* heap, BaseMenu* bar);  // before the menus of a bar open
