// The items of a menu: inserting and finding them, and keeping groups and separators in order.
#include <algorithm>
#include <cstring>

#include "menus/IconMenu.h"
#include "menus/MenusPriv.h"
#include "mgcore/DebugStream.h"
#include "mgcore/QXExcept.h"
#include "qxrt/Strings.h"
#include "windows/Windows.h"

namespace {

int32_t gDelaysSeparators;  // while above 0, separators aren't updated

bool IsOutside(const BaseMenu& menu, int32_t position) {
    if (position >= 1 && position <= menu.Count()) return false;
    DbgMsg(kDWarn) << "ItemPos " << position << " out of range [1.." << menu.Count() << "]";
    return true;
}
// The position that ref stands for; 0 when it isn't in the menu.
int32_t Resolve(const BaseMenu* menu, MenuItemRef ref) {
    if (!menu) return 0;
    int32_t position = menu->ItemRefToPos(ref);
    if (position == kLastMenuItem) position = menu->Count();
    return !position || IsOutside(*menu, position) ? 0 : position;
}
std::unique_ptr<BaseMenuItem>& Place(BaseMenu& menu, int32_t position) {
    return menu.items[static_cast<size_t>(position) - 1];
}
void Adopt(BaseMenu& menu, BaseMenuItem* item) {
    if (!item) return;
    item->SetMenu(&menu);
    if (!item->GetMenuID()) item->SetMenuID(menu.itemMenuID);
    // Sets it again, so that a submenu that leads back here is refused.
    if (BaseMenu* const submenu = item->GetSubMenu()) {
        item->SetSubMenu(nullptr);
        item->SetSubMenu(submenu);
    }
}
void Copy(ConstPStr text, PStr out) {
    if (!out) return;
    out[0] = 0;
    if (text) PStrCpy(out, text);
}

void ShowChange(BaseMenu* menu) {  // redraws an open menu after an item's look has changed
    if (!menu->ownsWindow) return;
    WInvalRect(menu->window, &menu->bounds);
    WUpdate(menu->window);
}

// Searches the menu, and with deep its submenus. The first match counts.
template <class IsIt>
int32_t Find(BaseMenu* menu, bool deep, BaseMenu** found, const IsIt& isIt) {
    for (int32_t i = 1; menu && i <= menu->Count(); i++) {
        const BaseMenuItem* const item = menu->At(i);
        if (!item) continue;
        if (isIt(*item)) {
            if (found) *found = menu;
            return i;
        }
        if (!deep || !item->GetSubMenu()) continue;
        if (const int32_t position = Find(item->GetSubMenu(), true, found, isIt)) return position;
    }
    return 0;
}

}  // namespace

int32_t MenuCountItems(const BaseMenu* menu, bool deep) {
    if (!menu) return 0;
    if (!deep) return menu->Count();
    int32_t count = 0;
    for (const auto& item : menu->items)
        if (item) count += item->HasName() + MenuCountItems(item->GetSubMenu(), true);
    return count;
}

// Changes.

MgErr MenuInsertItem(BaseMenu* menu, BaseMenuItem* item, MenuItemRef behind) {
    std::unique_ptr<BaseMenuItem> taken(item);
    if (!menu) return kErrBadArg;
    if (item && !menu->AcceptsItem(*item)) {
        DbgMsg(kDWarnInternal) << "Menu item is incompatible with owning menu class.";
        menu->ItemsChanged();
        return kErrBadArg;
    }
    if (behind.column && behind.position >= 0)
        if (auto* const icons = dynamic_cast<IconMenu*>(menu))
            return icons->PutItem(std::move(taken), behind.position, behind.column);
    const int32_t position = menu->ItemRefToPos(behind), count = menu->Count();
    const bool isBad = position > count;
    if (isBad) DbgMsg(kDWarnInternal) << "Invalid menu item insertion point";
    menu->items.insert(menu->items.begin() + (position < 0 || isBad ? count : position), std::move(taken));
    Adopt(*menu, item);
    menu->ItemsChanged();
    return isBad ? kErrBadArg : kErrNone;
}

MgErr MenuInsertSortedItem(BaseMenu* menu, BaseMenuItem* item, MenuItemRef behind, int32_t count, bool ascending,
                           MenuItemRef* out) {
    std::unique_ptr<BaseMenuItem> taken(item);
    if (!menu || !item || !item->GetName()) {
        DbgMsg(kDWarn) << "An item without a name cannot be sorted into a menu.";
        return kErrBadArg;
    }
    uint8_t sought[256], name[256];
    PStrCpy(sought, item->GetName());
    if (sought[0] >= 3 && sought[1] == '_' && sought[2] == '_') {
        memmove(sought + 1, sought + 3, sought[0] - size_t{2});
        sought[0] = static_cast<uint8_t>(sought[0] - 2);
    }
    count = std::clamp(count, 0, menu->Count());
    const int32_t start = behind.position == kLastMenuItem ? menu->Count() - count : menu->ItemRefToPos(behind);
    int32_t at = std::clamp(start, 0, menu->Count());
    const int32_t end = std::min(at + count, menu->Count());
    for (; at < end; at++) {
        Copy(menu->At(at + 1) ? menu->At(at + 1)->GetName() : nullptr, name);
        const int32_t difference = PStrCmp(sought, name);
        if (!difference || (difference < 0) == ascending) break;
    }
    if (out) *out = at;
    return MenuInsertItem(menu, taken.release(), at);
}

MgErr MenuInsertSeparator(BaseMenu* menu, MenuItemRef behind, uint64_t itemID) {
    BaseMenuItem* item;
    const MgErr err = NewListMenuItem(&item, reinterpret_cast<ConstPStr>("\1-"), itemID);
    return err ? err : MenuInsertItem(menu, item, behind);
}

MgErr MenuReplaceItem(BaseMenu* menu, MenuItemRef ref, BaseMenuItem* item) {
    std::unique_ptr<BaseMenuItem> taken(item);
    const int32_t position = Resolve(menu, ref);
    if (!position || (item && !menu->AcceptsItem(*item))) return kErrBadArg;
    Place(*menu, position) = std::move(taken);
    Adopt(*menu, item);
    menu->ItemsChanged();
    return kErrNone;
}
void MenuDeleteItem(BaseMenu* menu, MenuItemRef ref) {
    const int32_t position = Resolve(menu, ref);
    if (!position) return;
    menu->items.erase(menu->items.begin() + position - 1);
    menu->ItemsChanged();
    MenuUpdateAdvancedSeparators(menu);
}
void MenuDeleteAllItems(BaseMenu* menu) {
    if (!menu) return;
    menu->items.clear();
    menu->ItemsChanged();
}
void MenuMoveItem(BaseMenu* menu, int32_t from, int32_t behind) {
    from = Resolve(menu, from);
    if (!from) return;
    if (behind < 0 || behind > menu->Count()) behind = menu->Count();
    const auto items = menu->items.begin();
    if (behind >= from)
        std::rotate(items + from - 1, items + from, items + behind);
    else
        std::rotate(items + behind, items + from - 1, items + from);
    menu->ItemsChanged();
}

void MenuSetItemSubMenu(BaseMenu* menu, MenuItemRef ref, BaseMenu* submenu) {
    const int32_t position = menu ? menu->ItemRefToPos(ref) : 0;
    BaseMenuItem* const item = menu ? menu->At(position) : nullptr;
    if (!item) {
        if (menu) DbgMsg(kDWarn) << "bad itemId (" << position << ")";
        return;
    }
    if (BaseMenu* const old = item->GetSubMenu(); old && old->parent == menu && !submenu) old->parent = nullptr;
    item->SetSubMenu(submenu);
    if (submenu && item->GetSubMenu() == submenu) submenu->parent = menu;
    menu->ItemsChanged();
}

// Single items.

BaseMenuItem* MenuGetItem(const BaseMenu* menu, MenuItemRef ref) {
    if (!menu) return nullptr;
    const int32_t position = menu->ItemRefToPos(ref);
    if (position < 1 || position > menu->Count()) DbgMsg(kDWarnInternal) << "Invalid item position specified";
    return menu->At(position);
}
int32_t MenuGetItemText(const BaseMenu* menu, MenuItemRef ref, PStr out, bool withMnemonic) {
    const BaseMenuItem* const item = MenuGetItem(menu, ref);
    Copy(item ? item->GetName() : nullptr, out);
    if (!item || !item->GetName()) return 0;
    const int32_t length = item->GetName()[0];
    const auto* const row = withMnemonic ? dynamic_cast<const ListMenuItem*>(item) : nullptr;
    const int32_t mnemonic = row ? row->GetMnemonicPos() : 0;
    if (!mnemonic || length == 255) return length;
    if (out) {
        memmove(out + mnemonic + 1, out + mnemonic, static_cast<size_t>(length - mnemonic) + 1);
        out[mnemonic] = '_';
        out[0]++;
    }
    return length + 1;
}
int32_t MenuGetItemTag(const BaseMenu* menu, int32_t position, PStr out) {
    const BaseMenuItem* const item = MenuGetItem(menu, position);
    const ConstPStr tag = item ? item->GetTag() : nullptr;
    Copy(tag, out);
    return tag ? tag[0] : 0;
}
uint32_t MenuGetItemMark(const BaseMenu* menu, int32_t position) {
    const BaseMenuItem* const item = MenuGetItem(menu, position);
    return item ? item->GetMark() : 0;
}
int32_t MenuGetItemData(const BaseMenu* menu, int32_t position, void* buffer, int32_t size, uint32_t type) {
    const BaseMenuItem* const item = MenuGetItem(menu, position);
    const int32_t has = item ? static_cast<int32_t>(item->GetDataSize()) : 0;
    if (!buffer || size <= 0) return has;
    memset(buffer, 0, static_cast<size_t>(size));
    if (!has || item->GetDataType() != type) return 0;
    memcpy(buffer, item->GetData(), static_cast<size_t>(std::min(has, size)));
    return std::min(has, size);
}
MgErr MenuSetItemInfo(BaseMenu* menu, MenuItemRef ref, ConstPStr name, ConstPStr tag, uint32_t mark, const void* data,
                      size_t dataSize, uint32_t dataType) {
    if (menu && !ref.position && !ref.column) return kErrNone;
    BaseMenuItem* const item = MenuGetItem(menu, ref);
    if (!item) return kErrBadArg;
    if (name) item->SetName(name);
    if (tag) item->SetTag(tag);
    if (mark) item->SetMark(mark);
    if (data && dataSize) item->SetData(data, dataSize, dataType);
    if (name) MenuResetBounds(menu);
    ShowChange(menu);
    return kErrNone;
}

static void SetItemEnabled(BaseMenu* menu, int32_t ref, bool on) {
    const int32_t position = Resolve(menu, ref);
    BaseMenuItem* const item = position ? menu->At(position) : nullptr;
    if (!item || item->IsEnabled() == on) return;
    item->SetEnabled(on);
    ShowChange(menu);
}
void MenuEnableItem(BaseMenu* menu, int32_t position) {
    SetItemEnabled(menu, position, true);
}
void MenuDisableItem(BaseMenu* menu, int32_t position) {
    SetItemEnabled(menu, position, false);
}
void MenuCheckItem(BaseMenu* menu, int32_t position, bool on) {
    BaseMenuItem* const item = position ? MenuGetItem(menu, position) : nullptr;
    if (!item) return;
    item->SetChecked(on);
    ShowChange(menu);
}
void MenuSetItemID(BaseMenu* menu, int32_t position, uint64_t itemID) {
    if (!position) return;
    if (BaseMenuItem* const item = MenuGetItem(menu, position)) item->SetItemID(itemID);
}
void MenuSetItemShortcut(BaseMenu* menu, int32_t position, const MenuShortcut* shortcut, bool shown) {
    BaseMenuItem* const item = position ? MenuGetItem(menu, position) : nullptr;
    if (!item) return;
    item->SetShortcut(shortcut);
    item->SetFlag(kItemHidesShortcut, !shown);
    MenuResetBounds(menu);
    ShowChange(menu);
}

// Searches.

int32_t MenuFindItem(const BaseMenu* menu, uint64_t itemID) {
    return Find(const_cast<BaseMenu*>(menu), false, nullptr,
                [&](const auto& item) { return item.GetItemID() == itemID; });
}
int32_t MenuFindItemByID(BaseMenu* menu, uint64_t itemID, bool deep, BaseMenu** found) {
    if (!itemID) return 0;
    return Find(menu, deep, found, [&](const auto& item) { return item.GetItemID() == itemID; });
}
int32_t MenuFindItemByTag(BaseMenu* menu, ConstPStr tag, bool deep, BaseMenu** found) {
    if (!tag) return 0;
    const uint32_t hash = tag[0] ? PStrHash(tag, 1) : 0;
    return Find(menu, deep, found, [&](const auto& item) {
        return item.GetTagHash() == hash && item.GetTag() && PStrCaseEqual(item.GetTag(), tag);
    });
}
int32_t MenuFindItemByName(BaseMenu* menu, ConstPStr name, bool deep, BaseMenu** found, bool withSubMenuItems) {
    if (!name) return 0;
    return Find(menu, deep, found, [&](const auto& item) {
        return (withSubMenuItems || !item.GetSubMenu()) && item.IsVisible() && item.GetName() &&
               PStrEqual(item.GetName(), name);
    });
}
int32_t MenuFindItemPos(const BaseMenu* menu, const BaseMenuItem* sought) {
    for (int32_t i = 1; menu && i <= menu->Count(); i++)
        if (menu->At(i) == sought) return i;
    return -1;
}
bool MenuContainsMatchingItem(const BaseMenu* menu, const BaseMenuItem& sought, bool deep, BaseMenuItem::MatchBy by) {
    return Find(const_cast<BaseMenu*>(menu), deep, nullptr,
                [&](const auto& item) { return sought.Matches(&item, by); });
}
bool MenuFindSubMenuItemPos(const BaseMenu* menu, const BaseMenu* submenu, int32_t* position) {
    *position = 0;
    if (!menu || !submenu) return false;
    const auto& items = menu->items;
    const auto found = std::find_if(items.begin(), items.end(),
                                    [&](const auto& item) { return item && item->GetSubMenu() == submenu; });
    if (found == items.end()) return false;
    *position = static_cast<int32_t>(found - items.begin()) + 1;
    return true;
}
BaseMenu* MenuFindSubMenuByID(BaseMenu* menu, int32_t menuID, bool deep) {
    BaseMenu* owner = nullptr;
    const int32_t position = Find(
        menu, deep, &owner, [&](const auto& item) { return item.GetSubMenu() && item.GetSubMenu()->menuID == menuID; });
    return position ? owner->At(position)->GetSubMenu() : nullptr;
}
uint64_t MenuGetItemIDAt(BaseMenu* menu, int32_t menuID, int32_t position) {
    if (!position || !menu) return 0;
    const BaseMenu* const owner = menuID && menuID != menu->menuID ? MenuFindSubMenuByID(menu, menuID, true) : menu;
    const BaseMenuItem* const item = owner ? owner->At(position) : nullptr;
    return item ? item->GetItemID() : 0;
}
void MenuDetachSubMenuEverywhere(BaseMenu* menu, BaseMenu* submenu) {
    if (!menu || !submenu) return;
    if (menu->subTrack == submenu) menu->subTrack = nullptr;
    if (menu->parent == submenu) menu->parent = nullptr;
    for (const auto& item : menu->items)
        if (item) item->DetachSubMenu(submenu);
}

// Groups. The first item of a group stores their number, each other item its distance from the first.

int32_t MenuGetGroupOffset(const BaseMenu* menu, int32_t ref) {
    const int32_t position = Resolve(menu, ref);
    const BaseMenuItem* const item = position ? menu->At(position) : nullptr;
    return item ? item->GetGroupOffset() : 0;
}
int32_t MenuCountEntries(const BaseMenu* menu) {
    int32_t entries = 0;
    for (int32_t i = 1; menu && i <= menu->Count(); entries++) {
        const BaseMenuItem* const item = menu->At(i);
        // A member whose group has no first item any more counts by itself.
        i += item ? std::max(item->GetGroupOffset(), 1) : 1;
    }
    return entries;
}
MgErr MenuGroupItems(BaseMenu* menu, int32_t position, int32_t count, ConstPStr tag) {
    BaseMenuItem* const head = menu ? menu->At(position) : nullptr;
    if (!head || !tag) return kErrBadArg;
    count = std::min(count, menu->Count() - position + 1);
    if (count <= 0) return kErrNone;
    head->SetTag(tag);
    head->SetGroupOffset(count);
    for (int32_t i = 1; i < count; i++)
        if (BaseMenuItem* const item = menu->At(position + i)) item->SetGroupOffset(-i);
    return kErrNone;
}

// Finds the first item of the item's group, and the number of items in it; 0 when it belongs to no group.
static MgErr FindGroup(const BaseMenu& menu, int32_t* position, int32_t* count) {
    const BaseMenuItem* item = menu.At(*position);
    if (!item) return kErrBadArg;
    const int32_t behindHead = std::max(-item->GetGroupOffset(), 0);
    *position -= behindHead;
    item = menu.At(*position);
    *count = item ? item->GetGroupOffset() : 0;
    if (*count > behindHead) {  // otherwise the group's first item is missing, and this one begins another group
        *count = std::min(*count, menu.Count() - *position + 1);
        return kErrNone;
    }
    DbgMsg(kDWarn) << "groupcount " << *count;
    return kErrGeneric;
}
MgErr MenuUngroupItems(BaseMenu* menu, int32_t position) {
    int32_t count = 0;
    const MgErr err = menu ? FindGroup(*menu, &position, &count) : MgErr{kErrBadArg};
    for (int32_t i = 0; !err && i < count; i++)
        if (BaseMenuItem* const item = menu->At(position + i)) item->SetGroupOffset(0);
    return err;
}
MgErr MenuDeleteGroup(BaseMenu* menu, int32_t position) {
    int32_t count = 0;
    const MgErr err = menu ? FindGroup(*menu, &position, &count) : MgErr{kErrBadArg};
    if (err) return err;
    const auto first = menu->items.begin() + position - 1;
    menu->items.erase(first, first + count);
    menu->ItemsChanged();
    return kErrNone;
}

MgErr MenuInsertGroup(BaseMenu* menu, ConstPStr tag, int32_t behind, uint64_t itemID, BaseMenu* source,
                      int32_t sourcePosition, int32_t most) {
    const BaseMenuItem* const first = source ? source->At(sourcePosition) : nullptr;
    if (!menu || !first || !tag || (!tag[0] && !itemID) || (!first->GetTag() && !first->GetItemID())) return kErrBadArg;
    if (behind < 0) behind = menu->Count();
    const int32_t count = std::min(most, source->Count() - sourcePosition + 1);
    if (count <= 0) return kErrNone;
    if (behind > menu->Count()) return kErrBadArg;
    std::vector<std::unique_ptr<BaseMenuItem>> copies;  // copied first, since both menus may be the same
    MgErr err = TryMgErr([&] {
        for (int32_t i = 0; i < count; i++) {
            const BaseMenuItem* const from = source->At(sourcePosition + i);
            copies.push_back(std::make_unique<ListMenuItem>(from ? from->GetName() : nullptr, i ? 0 : itemID, nullptr));
            if (!from) continue;
            copies.back()->CopyAttributes(*from);
            copies.back()->SetSubMenu(from->GetSubMenu());
        }
    });
    int32_t inserted = 0;
    while (!err && inserted < count) {
        err = MenuInsertItem(menu, copies[size_t(inserted)].release(), behind + inserted);
        inserted += !err;
    }
    if (!err) err = MenuGroupItems(menu, behind + 1, count, tag);
    if (source == menu && sourcePosition > behind) sourcePosition += count;
    if (!err && !MenuLinkItem(menu, behind + 1, source, sourcePosition, false)) err = kErrBadArg;
    while (err && inserted-- > 0) MenuDeleteItem(menu, behind + 1);
    return err;
}

bool MenuLinkItem(BaseMenu* menu, int32_t position, BaseMenu* source, int32_t sourcePosition, bool copy) {
    if (source == menu && position == sourcePosition) return false;
    BaseMenuItem* const item = menu ? menu->At(position) : nullptr;
    const BaseMenuItem* const from = source ? source->At(sourcePosition) : nullptr;
    const auto hasTag = [](const BaseMenuItem* i) { return i && i->GetTag() && i->GetTag()[0]; };
    if (!hasTag(item) || !hasTag(from)) return false;
    if (!from->GetItemID() && PStrCmp(item->GetTag(), from->GetTag())) return false;
    if (copy) item->CopyAttributes(*from);
    item->SetLinkMenu(source);
    return true;
}
// Finds the nearest item with the same number and tag: in a copy of a menu it has the same position, or one close to
// that.
static int32_t FindLinkedItem(const BaseMenu& menu, const BaseMenuItem& item, int32_t near) {
    BaseMenuItem::MatchBy by;
    by.id = by.tag = true;
    if (!item.GetTag()) return 0;
    for (int32_t away = 0; away <= std::max(near, menu.Count()); away++)
        for (const int32_t at : {near + away, near - away})
            if (item.Matches(menu.At(at), by) && menu.At(at)->GetGroupOffset() >= 0) return at;
    return 0;
}
bool MenuResolveLinkedItem(BaseMenu* menu, int32_t position, BaseMenu** found, int32_t* foundPosition) {
    *found = nullptr;
    *foundPosition = -1;
    const BaseMenuItem* item = menu ? menu->At(position) : nullptr;
    const int32_t behindHead = item ? std::max(-item->GetGroupOffset(), 0) : 0;
    if (behindHead) item = menu->At(position - behindHead);
    if (behindHead && (!item || item->GetGroupOffset() <= behindHead)) return false;
    BaseMenu* const other = item ? item->GetLinkMenu() : nullptr;
    int32_t at = other && other != menu ? FindLinkedItem(*other, *item, position - behindHead) : 0;
    if (other && !at) at = MenuFindItemByID(other, item->GetItemID(), false);
    if (other && !at) at = MenuFindItemByTag(other, item->GetTag(), false);
    if (!at || at + behindHead > other->Count()) return false;
    *found = other;
    *foundPosition = at + behindHead;
    return true;
}

// Separators.

void MenuCleanUpSeparators(BaseMenu* menu, bool deep) {
    if (!menu) return;
    BaseMenuItem::MatchBy tag;
    tag.tag = true;
    const BaseMenuItem* next = nullptr;  // the item behind the present one
    for (int32_t i = menu->Count(); i >= 1; i--) {
        const BaseMenuItem* const item = menu->At(i);
        if (!item) continue;
        if (deep) MenuCleanUpSeparators(item->GetSubMenu(), true);
        const bool isDouble = next && next->IsSeparator() && item->Matches(next, tag);
        if (item->IsSeparator() && (i == 1 || i == menu->Count() || isDouble))
            MenuDeleteItem(menu, i);
        else
            next = item;
    }
    if (menu->Count() && menu->At(1) && menu->At(1)->IsSeparator()) MenuDeleteItem(menu, 1);
    MenuUpdateAdvancedSeparators(menu);
}

// A separator is visible if a visible item precedes it, and the next item after it is visible, too.
static void HideSeparators(const BaseMenu& menu, MenuItemFlags how) {
    BaseMenuItem* pending = nullptr;
    bool seen = false;
    for (const auto& item : menu.items) {
        if (!item) continue;
        if (item->IsSeparator()) {
            item->SetFlag(how, true);
            pending = seen ? item.get() : nullptr;
            continue;
        }
        const bool shows = how != kItemRarelyUsed || !item->IsRarelyUsed();
        if (shows && pending) pending->SetFlag(how, false);
        if (shows) pending = nullptr;
        seen |= shows;
    }
}
void MenuUpdateAdvancedSeparators(BaseMenu* menu) {
    if (menu && gDelaysSeparators <= 0) HideSeparators(*menu, kItemRarelyUsed);
}
void MenuHideSeparators(BaseMenu* menu) {
    if (!menu) return;
    HideSeparators(*menu, kSeparatorHidden);
    for (const auto& item : menu->items)
        if (item) MenuHideSeparators(item->GetSubMenu());
}
void MenuDelayAdvancedSeparators(BaseMenu* menu, bool on) {
    gDelaysSeparators += on ? 1 : -1;
    if (gDelaysSeparators < 0) {
        DbgMsg(kDWarn) << "More changes of separators have ended than begun.";
        gDelaysSeparators = 0;
    }
    if (!gDelaysSeparators) MenuUpdateAdvancedSeparators(menu);
}
