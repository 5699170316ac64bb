// Keys that choose menu items.
#pragma once
#include <string>

#include "qxrt/Windows.h"

struct MenuShortcut {
    uint32_t virtualKey;     // 0: none
    uint32_t character;      // of vkAscii; one of several bytes has its first one lowest
    uint32_t menuModifiers;  // kMenuModifier and kShiftModifier
    uint32_t otherModifiers;
};

// A key that the keyboard lacks becomes 0.
void MakeShortcut(MenuShortcut* out, int16_t virtualKey, uint32_t character, uint32_t modifiers);
void MakeShortcutFromEvent(MenuShortcut* out, const WEvent* event);
uint32_t ShortcutCharacter(const std::string& text);  // its first one, in upper case
uint32_t UpperCaseOfKey(uint32_t character);

bool IsValidShortcut(const MenuShortcut* shortcut);   // whether a menu may have it
bool ShortcutIsUsable(const MenuShortcut* shortcut);  // and nobody types text with it
bool ShortcutsEqual(const MenuShortcut* a, const MenuShortcut* b);
bool ShortcutsMatch(const MenuShortcut* a, const MenuShortcut* b);  // as a user sees them: one key, one meaning
uint32_t EffectiveShortcutModifiers(const MenuShortcut* shortcut);  // without a shift that the character implies
uint32_t MenuShortcutIgnoredModifiers();

// As menus show them: Ctrl+Shift+S. Buffers have room for 256 bytes. spaceAsName: the word for the space bar.
void ShortcutText(const MenuShortcut* shortcut, PStr out, bool spaceAsName);
char* AppendShortcutKeyText(const MenuShortcut* shortcut, char* buffer, bool spaceAsName);  // the end of what it wrote
void AppendMenuKeyName(PStr buffer);

// A text of the application, or the standard one where it has none.
void GetMenuText(int32_t number, const char* standard, PStr out);
