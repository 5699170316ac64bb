// The texts that describe items of the application's menus: "name", "name:tag", "name:tag:key".
//
// A key is a character, or the name of one, as in "vkF5"; before it may stand the names of others to be held, as in
// "Ctrl+Shift+O". The menu key is Mk; characters alone have it by themselves. In names the marks of NewListMenuItem
// count.
#pragma once
#include "menus/MenuShortcuts.h"

// Each output may be null. False: the key has none of the known names, so there is no shortcut.
bool ParseMenuItemText(ConstPStr text, PStr name, PStr tag, MenuShortcut* shortcut);
