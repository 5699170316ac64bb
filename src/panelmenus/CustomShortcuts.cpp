// The keys that users have given to items of the application's menus, in a setting with texts such as
// "APP_OPEN,Ctrl+O". An empty key takes away the key that the item had.
#include <map>

#include "menus/BaseMenu.h"
#include "mgcore/ConfigManager.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/Settings.h"
#include "mgcore/StringUtils.h"
#include "panelmenus/MenuDefinitions.h"
#include "panelmenus/MenuFiles.h"
#include "qxrt/Strings.h"
#include "windows/Input.h"

namespace {

using Keys = std::map<uint64_t, MenuShortcut>;  // the keys are the items' numbers

std::string Upper(std::string text) {
    for (char& c : text) c = char(ToUpper(uint8_t(c)));
    return text;
}
// False for keys that no menu can have.
bool ParseKey(const std::string& text, MenuShortcut* key) {
    uint8_t menuKey[256] = {}, shift[256];
    AppendMenuKeyName(menuKey);
    constexpr int32_t kShiftText = 73;
    GetMenuText(kShiftText, "Shift+", shift);
    const std::string upper = Upper(text);
    size_t start = 0;
    *key = {};
    for (const auto& [prefix, modifier] : {std::pair{menuKey, kMenuModifier}, std::pair{shift, kShiftModifier}}) {
        const std::string name = Upper(PStrToStdString(prefix));
        const size_t at = upper.find(name);
        if (at == upper.npos) continue;
        key->menuModifiers |= modifier;
        start = std::max(start, at + name.size());
    }
    const std::string name = text.substr(start);
    if (name.empty()) return text.empty();
    key->virtualKey = RTMKeyNameToKeyCode(name);
    if (key->virtualKey == vkAscii) key->character = ShortcutCharacter(name);
    key->menuModifiers = EffectiveShortcutModifiers(key);
    if (key->virtualKey >= vkUp && key->virtualKey <= vkRight) key->menuModifiers |= kMenuModifier;
    return key->virtualKey && ShortcutIsUsable(key);
}

bool IsSame(const MenuShortcut& a, const MenuShortcut& b) {
    return a.virtualKey && ShortcutsEqual(&a, &b);
}
void Read(BaseMenu* bar, Keys* keys) {
    AutoDSHandle<CPStrHandle> texts(reinterpret_cast<CPStrHandle>(DSNewHClr(sizeof(int32_t))));
    if (!texts || CfgGetDefault(FourCC("ECPS"), GetConfigTokenName(kMenuShortcutsSetting).c_str(), texts.Get())) return;
    for (int32_t i = 0; i < (*texts.Get())->cnt; i++) {
        const std::string text = PStrToStdString(CPStrIndex(texts.Get(), i));
        const size_t comma = text.find(',');
        BaseMenu* menu = nullptr;
        MenuShortcut key;
        if (!comma || comma == text.npos || !ParseKey(text.substr(comma + 1), &key)) continue;
        const int32_t position = MenuFindItemByTag(bar, AsPStr(text.substr(0, comma)), true, &menu);
        const BaseMenuItem* const item = position ? menu->At(position) : nullptr;
        if (!item || !item->GetItemID() || IsSame(key, *item->GetShortcut())) continue;
        // If two items have the same key, the later one gets it.
        std::erase_if(*keys, [&](const auto& other) { return IsSame(other.second, key); });
        (*keys)[item->GetItemID()] = key;
    }
}
// Drops keys of the user's that other items keep as their own.
void DropTaken(const BaseMenu* menu, Keys* keys) {
    for (int32_t i = 1; menu && i <= menu->Count(); i++) {
        const BaseMenuItem& item = *menu->At(i);
        if (!keys->contains(item.GetItemID()))
            for (auto& [id, key] : *keys)
                if (IsSame(key, *item.GetShortcut())) key = {};
        DropTaken(item.GetSubMenu(), keys);
    }
}

}  // namespace

void ApplyCustomShortcuts() {
    Keys keys;
    BaseMenu* const bar = MenuMgrGetMenu(kDefaultMenuBar);
    Read(bar, &keys);
    if (keys.empty()) return;
    DropTaken(bar, &keys);
    for (int32_t id = 0; id < MenuMgrCountMenus(); id++) {
        BaseMenu* const menu = MenuMgrGetMenu(id);
        if (!menu || !dynamic_cast<ListMenu*>(menu)) continue;
        for (const auto& [item, key] : keys) {
            const int32_t position = MenuFindItem(menu, item);
            if (!position) continue;
            MenuSetItemShortcut(menu, position, &key);
            menu->At(position)->SetData(nullptr, 0, 0);  // the key that it had
        }
    }
}
