// The menus of panels' windows: they are brought up to date before they open, and what the user chooses there is done.
// For the UI thread.
#pragma once
#include "qxrt/Windows.h"

class BaseMenu;
class ObjectHeap;

// The menu bar above a panel, as long as the panel has a window; null for none.
BaseMenu* GetHeapMenuBar(const ObjectHeap* heap);
void SetHeapMenuBar(ObjectHeap* heap, BaseMenu* bar);  // borrowed; it may go at any time

int32_t UpdateMenusForWindow(WindHandle window);  // before they open; 0: they may not

// The key becomes weMenuSelect; or it opens a menu, where nothing may be chosen. Programs are asked first, if they may.
bool TranslateMenuKey(WEvent* key, ObjectHeap* heap, bool mayAsk);
// Every control gets its default value, when the program is not at work on them; what was typed is taken over first.
// Programs hear of the values that their user has changed so, not of those that they change themselves.
uint32_t RevertPanelToDefaults(ObjectHeap* heap, bool byUser);
int32_t TrackWindowMenuBar(const WEvent* event, ObjectHeap* heap);       // from a click on it
int32_t HandleMenuSelection(const WEvent& selection, ObjectHeap* heap);  // 0: nobody knows the command
