// The menus of panels' windows. They are updated before they open, and the user's choices are carried out. For the UI
// thread.
#pragma once
#include "qxrt/Windows.h"

class BaseMenu;
class ObjectHeap;

// The menu bar above a panel, as long as the panel has a window; null: there is none.
BaseMenu* GetHeapMenuBar(const ObjectHeap* heap);
void SetHeapMenuBar(ObjectHeap* heap, BaseMenu* bar);  // bar: borrowed; it may be disposed of at any time

int32_t UpdateMenusForWindow(WindHandle window);  // call it before they open; 0: they must not open

// Turns a key into weMenuSelect, or opens a menu, in which nothing may be chosen. mayAsk: whether programs are asked
// first.
bool TranslateMenuKey(WEvent* key, ObjectHeap* heap, bool mayAsk);
// Gives every control its default value, unless the program is working on them; typed text is accepted first. byUser:
// programs get events for the changed values.
uint32_t RevertPanelToDefaults(ObjectHeap* heap, bool byUser);
int32_t TrackWindowMenuBar(const WEvent* event, ObjectHeap* heap);       // event: a click on the bar
int32_t HandleMenuSelection(const WEvent& selection, ObjectHeap* heap);  // 0: the command is unknown
