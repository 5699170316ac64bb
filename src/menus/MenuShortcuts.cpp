/*
 * Builds, checks and compares the key combinations of menu items, and spells them out for display.
 * Shortcuts made from given keys and those made from events pass through the same step, which
 * splits the modifiers into those that menus show and the rest, so that both can be compared field
 * by field. Texts come from the application, with English ones as a fallback. Nothing is stored
 * here, but results depend on the keyboard and on whether Control serves as the menu key at the
 * time of the call.
 */
#include "menus/MenuShortcuts.h"

#include <algorithm>
#include <climits>
#include <cstring>
#include <cwchar>
#include <cwctype>
#include <iterator>

#include "mgcore/MGAppInterface.h"
#include "mgcore/Strings.h"
#include "windows/Input.h"

namespace {

// Both makers also drop these bits from otherModifiers, so a modifier is never in both fields.
constexpr uint32_t kMenuBits = kMenuModifier | kShiftModifier;

// These numbers are what the application is asked for, so they have to agree with its texts. Key
// 5, Down, has number 20.
enum AppStrings : int32_t {
    kMetaText = 70,
    kControlAsMetaText = 71,
    kControlText = 72,
    kShiftText = 73,
    kSpaceText = 75,
    kKeyTexts = 15,       // plus the number of a key below vkAscii
    kLaterKeyTexts = -3,  // plus the number of a key from vkScroll to vkF24
};

// The label of a key; empty when no key has one.
const char* KeyName(uint32_t key) {
    // The virtual key is the index, so the order matters. The assertion below checks only the
    // lengths of the tables, not whether names are in the right place.
    static constexpr const char* kNames[] = {"",      "Clear",  "Enter",  "Break", "Up",  "Down",    "Left",
                                             "Right", "Insert", "Delete", "Home",  "End", "Page Up", "Page Down",
                                             "Help",  "F1",     "F2",     "F3",    "F4",  "F5",      "F6",
                                             "F7",    "F8",     "F9",     "F10",   "F11", "F12"};
    static constexpr const char* kLaterNames[] = {
        "Pause", "Scroll Lock", "Return", "Play", "Volume Up", "Volume Down", "Mute", "F13", "F14", "F15",
        "F16",   "F17",         "F18",    "F19",  "F20",       "F21",         "F22",  "F23", "F24"};
    static_assert(vkPause + std::size(kLaterNames) == vkF24 + 1 && std::size(kNames) == vkAscii);
    if (key < vkAscii) return kNames[key];
    return key >= vkPause && key <= vkF24 ? kLaterNames[key - vkPause] : "";
}

void AppendAppText(int32_t number, const char* standard, PStr out) {
    uint8_t text[256];
    GetMenuText(number, standard, text);
    PStrCat(out, text);
}

bool IsIn(uint32_t key, uint32_t first, uint32_t last) {
    return key >= first && key <= last;
}
bool IsFunctionKey(uint32_t key) {
    return IsIn(key, vkF1, vkF12) || IsIn(key, vkF13, vkF24);
}
bool IsMapped(uint32_t key) {
    return WIsMappedVKey(static_cast<uint16_t>(key));
}

// A key that the keyboard lacks becomes 0, which IsValidShortcut refuses. The character is kept as
// it is.
void Make(MenuShortcut* out, uint32_t virtualKey, uint32_t character, uint32_t modifiers, uint32_t ignored) {
    *out = {IsMapped(virtualKey) ? virtualKey : 0, character, modifiers & kMenuBits,
            modifiers & ~(MenuShortcutIgnoredModifiers() | ignored)};
}

}  // namespace

// The standard text is used when there is no application or when GetAppString returns a nonzero
// result.
void GetMenuText(int32_t number, const char* standard, PStr out) {
    uint8_t text[256];
    CToPStr(standard, text);
    if (!MGApp() || MGApp()->GetAppString(number, out, text)) PStrCpy(out, text);
}

// Control is ignored only while it serves as the menu key, because kMenuModifier then already
// stands for it.
uint32_t MenuShortcutIgnoredModifiers() {
    return kAltModifier | kMenuModifier | kOptionModifier | (WUsesControlAsMeta() ? kControlModifier : 0u);
}
void MakeShortcut(MenuShortcut* out, int16_t virtualKey, uint32_t character, uint32_t modifiers) {
    constexpr uint32_t kIgnored = kKeypadModifier | kMenuBits | kCapsLockModifier;
    // Without the step through 16 bits, a negative key would be sign-extended: -1 has to become
    // 65535, not 4294967295.
    Make(out, static_cast<uint16_t>(virtualKey), character, modifiers, kIgnored);
}
void MakeShortcutFromEvent(MenuShortcut* out, const WEvent* event) {
    constexpr uint32_t kIgnored = 0x200 | kKeypadModifier | kMenuBits | kCapsLockModifier;
    const uint32_t key = event->input.virtualKey;
    // Characters of several bytes count as vkAscii, because only for that key do the comparisons
    // look at the character.
    const bool isCharacter = key == vk2ByteChar || key == vk4ByteChar;
    Make(out, isCharacter ? uint32_t{vkAscii} : key, event->input.character, event->input.modifiers, kIgnored);
}

// Text keys pass without a look at the keyboard. Keys outside these ranges, such as Enter, Help
// and Pause, can't be shortcuts.
bool IsValidShortcut(const MenuShortcut* shortcut) {
    const uint32_t key = shortcut->virtualKey;
    if (key == vkAscii) return true;
    return (IsIn(key, vkBreak, vkPageDown) || IsIn(key, vkPlay, vkMute) || IsFunctionKey(key)) && IsMapped(key);
}
// A function key is enough alone; other keys need the menu modifier. So F5 is usable and Shift+Up
// isn't. A text key also needs a character, which can't be Backspace.
bool ShortcutIsUsable(const MenuShortcut* shortcut) {
    constexpr uint32_t kBackspace = 8;
    if (!IsValidShortcut(shortcut)) return false;
    if (IsFunctionKey(shortcut->virtualKey)) return true;
    const bool isText = shortcut->virtualKey == vkAscii;
    return shortcut->menuModifiers & kMenuModifier &&
           !(isText && (!shortcut->character || shortcut->character == kBackspace));
}

// Characters such as ? may need Shift just to be typed, so Shift is dropped for them. Letters,
// Tab, Space and characters above 255 keep it, as there it makes a different shortcut. The test
// for 255 comes first so that IsAlpha gets a single byte.
uint32_t EffectiveShortcutModifiers(const MenuShortcut* shortcut) {
    const uint32_t modifiers = shortcut->menuModifiers;
    if (shortcut->virtualKey != vkAscii || !(modifiers & kMenuModifier)) return modifiers;
    const uint32_t c = shortcut->character;
    const bool keepsShift = c > 255 || IsAlpha(static_cast<int32_t>(c)) || c == '\t' || c == ' ';
    return keepsShift ? modifiers : modifiers & ~uint32_t{kShiftModifier};
}
// Compares what is stored, apart from otherModifiers: unlike in ShortcutsMatch, s and S differ
// here.
bool ShortcutsEqual(const MenuShortcut* a, const MenuShortcut* b) {
    return a->virtualKey == b->virtualKey && a->menuModifiers == b->menuModifiers &&
           (a->virtualKey != vkAscii || a->character == b->character);
}
// Larger values hold the bytes of a character, the first in the low bits. In a UTF-8 locale,
// 0xA9C3 (é) becomes 0x89C3 (É). What can't be converted is returned unchanged.
uint32_t UpperCaseOfKey(uint32_t character) {
    if (IsIn(character, 'a', 'z')) return character - 'a' + 'A';  // also in Turkish, whose capital i has a dot
    if (character <= 255) return static_cast<uint32_t>(ToUpper(static_cast<int32_t>(character)));
    char bytes[MB_LEN_MAX] = {};
    memcpy(bytes, &character, sizeof character);
    wchar_t wide = 0;
    mbstate_t state = {};
    // Errors are reported as huge values of size_t, so one comparison catches both invalid and
    // incomplete characters.
    if (mbrtowc(&wide, bytes, sizeof character, &state) > sizeof character) return character;
    uint32_t upper = 0;
    state = {};
    const size_t length = wcrtomb(bytes, static_cast<wchar_t>(towupper(static_cast<wint_t>(wide))), &state);
    // Catches a failed conversion as well as an upper case too long for 32 bits, before the copy
    // below could overrun.
    if (length > sizeof upper) return character;
    memcpy(&upper, bytes, length);
    return upper;
}
// Uses at most four bytes of the first character; an empty text leaves 0, which ShortcutIsUsable
// refuses for text keys.
uint32_t ShortcutCharacter(const std::string& text) {
    uint32_t character = 0;
    if (!text.empty())
        memcpy(&character, text.data(), std::min(MBCharLength(text.data(), text.size()), sizeof character));
    return UpperCaseOfKey(character);
}
// Letters match in either case, but menu+S doesn't match menu+Shift+S. While Control is the menu
// key, a difference in that bit alone doesn't count.
bool ShortcutsMatch(const MenuShortcut* a, const MenuShortcut* b) {
    const uint32_t counts = WUsesControlAsMeta() ? ~uint32_t{kControlModifier} : ~0u;
    return a->virtualKey == b->virtualKey && !((a->otherModifiers ^ b->otherModifiers) & counts) &&
           EffectiveShortcutModifiers(a) == EffectiveShortcutModifiers(b) &&
           (a->virtualKey != vkAscii || UpperCaseOfKey(a->character) == UpperCaseOfKey(b->character));
}

// Appends, so the buffer must already hold a Pascal string, even if an empty one.
void AppendMenuKeyName(PStr buffer) {
    WUsesControlAsMeta() ? AppendAppText(kControlAsMetaText, "Ctrl+", buffer) : AppendAppText(kMetaText, "M+", buffer);
}
char* AppendShortcutKeyText(const MenuShortcut* shortcut, char* buffer, bool spaceAsName) {
    const uint32_t key = shortcut->virtualKey;
    const bool isSpace = key == vkAscii && shortcut->character == ' ' && spaceAsName;
    uint8_t text[256];
    if (isSpace) {
        GetMenuText(kSpaceText, "Space", text);
    } else if (key < vkAscii) {
        GetMenuText(static_cast<int32_t>(key) + kKeyTexts, KeyName(key), text);
    } else if (IsIn(key, vkPause, vkF24)) {
        GetMenuText(static_cast<int32_t>(key) + kLaterKeyTexts, KeyName(key), text);
    } else {
        const uint32_t character = UpperCaseOfKey(shortcut->character);
        text[0] = 0;
        // Unpacks the bytes from the low end, which restores their order: 0x89C3 gives C3, then
        // 89. A character of 0 gives an empty text.
        for (uint32_t rest = character; rest; rest >>= 8) text[++text[0]] = static_cast<uint8_t>(rest);
    }
    memcpy(buffer, text + 1, text[0]);
    buffer[text[0]] = 0;
    // Points to the terminating zero, so a caller can go on writing there.
    return buffer + text[0];
}
// Shift is shown whenever it is stored, even where EffectiveShortcutModifiers would drop it. With
// standard texts and Control as the menu key, menu+Shift+S gives Ctrl+Shift+S.
void ShortcutText(const MenuShortcut* shortcut, PStr out, bool spaceAsName) {
    out[0] = 0;
    if (shortcut->menuModifiers & kMenuModifier) AppendMenuKeyName(out);
    if (shortcut->menuModifiers & kControlModifier) AppendAppText(kControlText, "Ctrl+", out);
    if (shortcut->menuModifiers & kShiftModifier) AppendAppText(kShiftText, "Shift+", out);
    char key[256];
    uint8_t text[256];
    AppendShortcutKeyText(shortcut, key, spaceAsName);
    CToPStr(key, text);
    PStrCat(out, text);
}
