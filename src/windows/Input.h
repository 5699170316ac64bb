// The codes for keys and modifiers in events.
#pragma once
#include "qxrt/Windows.h"

enum EventModifiers : uint32_t {
    kOptionModifier = 0x1,  // also set for the middle button
    kShiftModifier = 0x2,
    kCapsLockModifier = 0x4,
    kControlModifier = 0x10,
    kMenuModifier = 0x20,  // Control; or Alt, if the user prefers that
    kAltModifier = 0x40,
    kKeypadModifier = 0x80,
    kLeftButton = 0x400,
    kDoubleClick = 0x800,
    kTripleClick = 0x1000,
    kMiddleButton = 0x2000,
    kRightButton = 0x4000,
};
// With one of these a letter is a shortcut, and no text.
constexpr uint32_t kCommandModifiers = kMenuModifier | kControlModifier | kAltModifier;

// clang-format off
enum VirtualKey : uint16_t {  // consecutive numbers; for vkAscii, the event has the character
    noVirtualKey, vkClear, vkEnter, vkBreak, vkUp, vkDown, vkLeft, vkRight, vkInsert, vkDelete, vkHome, vkEnd, vkPageUp,
    vkPageDown, vkHelp, vkF1, vkF2, vkF3, vkF4, vkF5, vkF6, vkF7, vkF8, vkF9, vkF10, vkF11, vkF12, vkAscii,
    vkUnicodeChar, vk2ByteChar, vk4ByteChar, vkCut, vkCopy, vkPaste, vkRestore, vkFinish, vkUndo, vkPopupMenuBar,
    vkPopupMenu, vkFocusForward, vkFocusBackward, vkFocusInto, vkFocusOutOf, vkHotKeyFocus, vkAttrFocus, vkEscape,
    vkShift, vkCtrl, vkAlt, vkCmd, vkOpt, vkCaps, vkNum, vkPause, vkScroll, vkReturn, vkPlay, vkVolumeUp, vkVolumeDown,
    vkMute, vkF13, vkF14, vkF15, vkF16, vkF17, vkF18, vkF19, vkF20, vkF21, vkF22, vkF23, vkF24, vkFlashCaret,
    vkMoveIMEComposition, vkEditListbox, vkTab, vkScrollLeft, vkScrollRight, vkScrollDown, vkScrollUp
};
// clang-format on
static_assert(vkAscii == 27 && vkEscape == 45 && vkScrollUp == 79);

void WGetLastMousePoint(Point* out);  // in screen coordinates
bool WIsMappedVKey(uint16_t key);     // whether a keyboard can produce the key
// Sends all clicks to the window of an open menu, wherever the mouse is. Null: no longer.
void WKeepPointer(WindHandle window);
bool WUsesControlAsMeta();  // whether Control is the key for menu shortcuts, or Alt
// The Latin letter on a key that gives a letter of another script, since menu shortcuts use Latin letters. 0: none.
uint32_t WLatinLetterOf(const InputEvent& key);
void WEventToLocal(WEvent* event);  // converts the global point of a key event to the window's coordinates
