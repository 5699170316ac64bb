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
#define QX_VIRTUAL_KEYS(KEY) \
    KEY(noVirtualKey) KEY(vkClear) KEY(vkEnter) KEY(vkBreak) KEY(vkUp) KEY(vkDown) KEY(vkLeft) KEY(vkRight) \
    KEY(vkInsert) KEY(vkDelete) KEY(vkHome) KEY(vkEnd) KEY(vkPageUp) KEY(vkPageDown) KEY(vkHelp) KEY(vkF1) KEY(vkF2) \
    KEY(vkF3) KEY(vkF4) KEY(vkF5) KEY(vkF6) KEY(vkF7) KEY(vkF8) KEY(vkF9) KEY(vkF10) KEY(vkF11) KEY(vkF12) \
    KEY(vkAscii) KEY(vkUnicodeChar) KEY(vk2ByteChar) KEY(vk4ByteChar) KEY(vkCut) KEY(vkCopy) KEY(vkPaste) \
    KEY(vkRestore) KEY(vkFinish) KEY(vkUndo) KEY(vkPopupMenuBar) KEY(vkPopupMenu) KEY(vkFocusForward) \
    KEY(vkFocusBackward) KEY(vkFocusInto) KEY(vkFocusOutOf) KEY(vkHotKeyFocus) KEY(vkAttrFocus) KEY(vkEscape) \
    KEY(vkShift) KEY(vkCtrl) KEY(vkAlt) KEY(vkCmd) KEY(vkOpt) KEY(vkCaps) KEY(vkNum) KEY(vkPause) KEY(vkScroll) \
    KEY(vkReturn) KEY(vkPlay) KEY(vkVolumeUp) KEY(vkVolumeDown) KEY(vkMute) KEY(vkF13) KEY(vkF14) KEY(vkF15) \
    KEY(vkF16) KEY(vkF17) KEY(vkF18) KEY(vkF19) KEY(vkF20) KEY(vkF21) KEY(vkF22) KEY(vkF23) KEY(vkF24) \
    KEY(vkFlashCaret) KEY(vkMoveIMEComposition) KEY(vkEditListbox) KEY(vkTab) \
    KEY(vkScrollLeft) KEY(vkScrollRight) KEY(vkScrollDown) KEY(vkScrollUp)
// clang-format on

enum VirtualKey : uint16_t {  // consecutive numbers; for vkAscii, the event has the character
#define KEY(name) name,
    QX_VIRTUAL_KEYS(KEY)
#undef KEY
};
static_assert(vkAscii == 27 && vkEscape == 45 && vkScrollUp == 79);

void WGetLastMousePoint(Point* out);  // in screen coordinates
bool WIsMappedVKey(uint16_t key);     // whether a keyboard can produce the key
// Sends all clicks to the window of an open menu, wherever the mouse is. Null: no longer.
void WKeepPointer(WindHandle window);
bool WUsesControlAsMeta();  // whether Control is the key for menu shortcuts, or Alt
// The Latin letter on a key that gives a letter of another script, since menu shortcuts use Latin letters. 0: none.
uint32_t WLatinLetterOf(const InputEvent& key);
void WEventToLocal(WEvent* event);  // converts the global point of a key event to the window's coordinates
