/*
 * Answers questions about a menu from its tree: the state of one item and the tags below it, or
 * the tag and path of the item that has a given shortcut. Both functions resolve the reference and
 * read the tree under MenuTreeLock, and keep what they find in local values. The program's handles
 * are filled after the lock is released, and the first text or array that can't be stored ends the
 * answer with its error.
 */
#include "panelmenus/MenuQuestions.h"

#include <string>
#include <vector>

#include "menus/BaseMenu.h"
#include "mgcore/StringUtils.h"
#include "panelmenus/MenuRefs.h"
#include "qxrt/Errors.h"

MgErr RTMGetMenuItemInfo(uint32_t menu, LStrHandle tag, LStrHandle* name, uint8_t* enabled, uint8_t* checked,
                         MenuKeyCluster* key, LStrArrayHandle* below) {
    const std::string wanted = Trimmed(tag);
    // The answers are cleared before the search, so a program that gets kErrNoMenu or
    // kErrNoMenuItem doesn't read old values.
    if (name && *name) (**name)->cnt = 0;
    if (enabled) *enabled = 0;
    if (checked) *checked = 0;
    if (key) ShortcutToCluster({}, key);
    if (below && *below) LStrArraySetSize(below, 0);
    std::string text;
    std::vector<std::string> tags;
    MenuShortcut shortcut = {};
    uint32_t flags = 0;
    {
        const MenuTreeLock lock;
        MenuRef* const ref = ResolveMenuRef(menu);
        BaseMenu* const bar = ref ? ref->GetMenu(false) : nullptr;
        if (!bar) return kErrNoMenu;
        const BaseMenu* listed = bar;
        if (wanted.empty()) {
            text = bar->GetTitleText();
            flags = bar->enabled ? uint32_t{kItemEnabled} : 0;
        } else {
            int32_t position = 0;
            const BaseMenu* const found = FindRTMItem(bar, wanted, &position);
            if (!found) return kErrNoMenuItem;
            const BaseMenuItem& item = *found->At(position);
            text = item.GetName() ? PStrToStdString(item.GetName()) : std::string();
            // For a reserved tag the application's text replaces the item's own; if there is none,
            // GetAppItemName leaves the text as it is.
            if (RTMReservedTagIndex(wanted)) GetAppItemName(wanted, &text);
            flags = item.GetFlags();
            shortcut = *item.GetShortcut();
            listed = item.GetSubMenu();
        }
        // Position 0 ends the list. An item without a tag still adds an empty text, so entry i
        // belongs to logical position i.
        for (int32_t i = 0, at; listed && (at = LogicalItemPosition(listed, i)); i++) {
            const ConstPStr itemTag = listed->At(at)->GetTag();
            tags.push_back(itemTag ? PStrToStdString(itemTag) : std::string());
        }
    }
    if (enabled) *enabled = (flags & kItemEnabled) != 0;
    if (checked) *checked = (flags & kItemChecked) != 0;
    if (key) ShortcutToCluster(shortcut, key);
    if (MgErr err = OutText(text, name)) return err;
    if (!below) return kErrNone;
    if (MgErr err = LStrArraySetSize(below, int32_t(tags.size()))) return err;
    for (size_t i = 0; i < tags.size(); i++)
        if (MgErr err = OutText(tags[i], &(**below)->elt[i])) return err;
    return kErrNone;
}

static const BaseMenuItem* FindShortcut(const BaseMenu* menu, const MenuShortcut& shortcut) {
    for (int32_t i = 1; menu && i <= menu->Count(); i++) {
        const BaseMenuItem* const item = menu->At(i);
        if (!item) continue;
        // A virtual key of 0 means that the item has no shortcut, so it is never compared.
        if (item->GetShortcut()->virtualKey && ShortcutsEqual(item->GetShortcut(), &shortcut)) return item;
        if (const BaseMenuItem* const found = FindShortcut(item->GetSubMenu(), shortcut)) return found;
    }
    return nullptr;
}
MgErr RTMGetMenuShortcutInfo(uint32_t menu, const MenuKeyCluster* key, LStrHandle* tag, LStrHandle* path) {
    std::string found, place;
    {
        const MenuTreeLock lock;
        MenuRef* const ref = ResolveMenuRef(menu);
        BaseMenu* const bar = ref ? ref->GetMenu(false) : nullptr;
        if (!bar) return kErrNoMenu;
        if (!key) return kErrNoShortcut;
        MenuShortcut shortcut;
        // A shortcut that is unusable or not found is no error: both answers are then empty, since
        // GetRTMTagPath finds nothing for an empty tag.
        const BaseMenuItem* const item =
            ShortcutFromCluster(*key, &shortcut) && shortcut.virtualKey ? FindShortcut(bar, shortcut) : nullptr;
        if (item && item->GetTag()) found = PStrToStdString(item->GetTag());
        place = GetRTMTagPath(bar, found);
    }
    const MgErr err = OutText(found, tag);
    return err ? err : OutText(place, path);
}
