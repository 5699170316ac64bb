// The texts that describe items of the application's menus: "name", "name:tag", "name:tag:key". A key is a character or
// a name such as "vkF5". Modifiers may stand in front of it, as in "Ctrl+Shift+O"; Mk is the menu key, which characters
// without modifiers have by themselves. The marks of NewListMenuItem count in names.
#pragma once
#include "menus/MenuShortcuts.h"

// Splits such a text. Outputs may be null. False: the key has an unknown name, so there is no shortcut.
bool ParseMenuItemText(ConstPStr text, PStr name, PStr tag, MenuShortcut* shortcut);
