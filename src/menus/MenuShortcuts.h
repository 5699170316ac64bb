// Keys that choose menu items.
#pragma once
#include <string>

#include "qxrt/Windows.h"

struct MenuShortcut {
    uint32_t virtualKey;     // 0: no shortcut
    uint32_t character;      // for vkAscii; a character of several bytes has its first byte in the low bits
    uint32_t menuModifiers;  // kMenuModifier and kShiftModifier
    uint32_t otherModifiers;
};

// Without such a key on the keyboard, the virtual key becomes 0.
void MakeShortcut(MenuShortcut* out, int16_t virtualKey, uint32_t character, uint32_t modifiers);
void MakeShortcutFromEvent(MenuShortcut* out, const WEvent* event);
uint32_t ShortcutCharacter(const std::string& text);  // the first character, in upper case
uint32_t UpperCaseOfKey(uint32_t character);

bool IsValidShortcut(const MenuShortcut* shortcut);   // whether a menu item may have it
bool ShortcutIsUsable(const MenuShortcut* shortcut);  // also excludes keys by which text is typed
bool ShortcutsEqual(const MenuShortcut* a, const MenuShortcut* b);
bool ShortcutsMatch(const MenuShortcut* a, const MenuShortcut* b);  // true when they are the same key for the user
uint32_t EffectiveShortcutModifiers(const MenuShortcut* shortcut);  // without the Shift key if the character implies it
uint32_t MenuShortcutIgnoredModifiers();

// Shortcuts as menus show them, such as Ctrl+Shift+S. Buffers have room for 256 bytes. spaceAsName: uses a word for the
// space bar.
void ShortcutText(const MenuShortcut* shortcut, PStr out, bool spaceAsName);
// Returns the end of the text.
char* AppendShortcutKeyText(const MenuShortcut* shortcut, char* buffer, bool spaceAsName);
void AppendMenuKeyName(PStr buffer);

// Gets a text of the application, or the standard text if the application has none.
void GetMenuText(int32_t number, const char* standard, PStr out);
