/*
 * Parses the texts that describe menu items into a name, a tag and a shortcut. ParseMenuItemText
 * cuts the first two off at colons and hands the rest to ParseKey, which takes it word by word
 * between plus signs. A word is tried as a modifier, then as a named key, and last as a single
 * character.
 */
#include "panelmenus/MenuItemText.h"

#include <cstring>
#include <string_view>

#include "qxrt/Strings.h"
#include "windows/Input.h"

namespace {

struct KeyName {
    std::string_view name;
    uint32_t value;
};
constexpr KeyName kKeys[] = {{"vkBreak", vkBreak},   {"vkDelete", vkDelete}, {"vkDown", vkDown},
                             {"vkEnd", vkEnd},       {"vkEnter", vkEnter},   {"vkF1", vkF1},
                             {"vkF2", vkF2},         {"vkF3", vkF3},         {"vkF4", vkF4},
                             {"vkF5", vkF5},         {"vkF6", vkF6},         {"vkF7", vkF7},
                             {"vkF8", vkF8},         {"vkF9", vkF9},         {"vkF10", vkF10},
                             {"vkF11", vkF11},       {"vkF12", vkF12},       {"vkHome", vkHome},
                             {"vkInsert", vkInsert}, {"vkLeft", vkLeft},     {"vkPageDown", vkPageDown},
                             {"vkPageUp", vkPageUp}, {"vkRight", vkRight},   {"vkUp", vkUp}};
constexpr uint32_t kCommandModifier = 8;
constexpr KeyName kModifiers[] = {{"Caps", kCapsLockModifier}, {"Cmd", kCommandModifier}, {"Ctrl", kControlModifier},
                                  {"Mk", kMenuModifier},       {"Opt", kOptionModifier},  {"Shift", kShiftModifier}};

// 0 means not found, so no entry of a table may have the value 0.
uint32_t Find(const KeyName* first, const KeyName* last, std::string_view name) {
    while (first != last && first->name != name) first++;
    return first == last ? 0 : first->value;
}

// Without the end character the whole rest is the part, and nothing is left.
std::string_view CutAt(char end, std::string_view* rest) {
    const size_t length = rest->find(end);
    const std::string_view part = rest->substr(0, length);
    rest->remove_prefix(length == rest->npos ? rest->size() : length + 1);
    return part;
}

bool ParseKey(std::string_view text, MenuShortcut* out) {
    *out = {};
    uint32_t modifiers = 0, key = 0, character = 0;
    while (!text.empty()) {
        std::string_view word;
        if (text[0] == '+') {  // a "+" in the place of a name is the key itself
            word = text.substr(0, 1);
            // In "Ctrl++" the cut at the first plus leaves "+", which becomes the key.
            text.remove_prefix(text.size() > 1 && text[1] == '+' ? 2 : 1);
        } else {
            word = CutAt('+', &text);
        }
        if (const uint32_t modifier = Find(kModifiers, std::end(kModifiers), word)) {
            modifiers |= modifier;
        } else if (const uint32_t named = Find(kKeys, std::end(kKeys), word)) {
            key = named;
        } else if (word.size() == 1) {
            key = vkAscii;
            character = static_cast<uint32_t>(ToUpper(static_cast<uint8_t>(word[0])));
        } else {
            return false;
        }
    }
    // A character alone or with Shift gets the menu key: "o" becomes Mk with O, while
    // "Ctrl+Shift+O" goes without.
    if (key == vkAscii && !(modifiers & ~uint32_t{kShiftModifier})) modifiers |= kMenuModifier;
    constexpr uint32_t kMenuBits = kMenuModifier | kShiftModifier;
    // Modifiers without a key give an empty shortcut, yet the text counts as understood.
    if (key) *out = {key, character, modifiers & kMenuBits, modifiers & ~kMenuBits};
    return true;
}

void Copy(std::string_view text, PStr out) {
    if (!out) return;
    // The parts come from a Pascal string, so they have at most 255 bytes and the length fits its
    // byte.
    memcpy(out + 1, text.data(), text.size());
    out[0] = static_cast<uint8_t>(text.size());
}

}  // namespace

bool ParseMenuItemText(ConstPStr text, PStr name, PStr tag, MenuShortcut* shortcut) {
    uint8_t copy[256];  // a copy, since an output may be the text itself
    memcpy(copy, text, text[0] + size_t{1});
    std::string_view rest(reinterpret_cast<const char*>(copy) + 1, copy[0]);
    // A final star is dropped, unless it is the whole text.
    if (rest.size() > 1 && rest.ends_with('*')) rest.remove_suffix(1);
    Copy(CutAt(':', &rest), name);
    Copy(CutAt(':', &rest), tag);
    MenuShortcut parsed;
    // The rest isn't cut at a further colon, so in "Name:TAG::" the key is the colon.
    const bool isKnown = ParseKey(rest, &parsed);
    if (shortcut) *shortcut = parsed;
    return isKnown;
}
