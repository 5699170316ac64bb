// Mouse and keys in an open list. The tracking loop sends weMenuTrack and weMenuKey to the list, which stores its
// answer in the event: the item that is now highlighted, or a MenuPart.
#include <algorithm>
#include <cmath>
#include <cstring>

#include "QXManager/Rectangles.h"
#include "menus/MenusPriv.h"
#include "mgcore/DebugStream.h"
#include "mgcore/Strings.h"
#include "qxrt/Time.h"
#include "windows/EventQueue.h"
#include "windows/Input.h"
#include "windows/Windows.h"

namespace {

constexpr uint32_t kHoverMs = 400;  // time over an item before its submenu opens
constexpr uint32_t kScrollMs = 50;  // time between two scroll steps

uint32_t gScrolledMs, gArrivedMs;  // the time of the last step, and of the mouse's arrival at the row

struct TypeAhead {  // the typed beginning of a name
    std::string text;
    uint32_t lastMs = 0;
} gTypeAhead;

// Whether the arrow keys may stop at the item.
bool CanStopAt(const BaseMenuItem* item) {
    return item && item->IsVisible() && !item->IsRarelyUsed() && (item->IsSelectable() || gMenuManager.allowDisabled);
}
bool HasSelectableSubMenu(const BaseMenuItem* item) {
    return item && item->GetSubMenu() && item->IsSelectable();
}

}  // namespace

int32_t ListMenu::HandleWindowEvent(WEvent* event) {
    switch (event->what) {
        case weWindDraw:
            Draw();
            break;
        case weMenuTrack:
            if (!gMenuManager.inactive) Track(&MenuTrackOf(*event));
            break;
        case weMenuKey:
            Key(&MenuEventOf(*event));
            break;
        case weMouseWheel:
            Wheel(event->input.wheelDelta);
            break;
        default:
            break;
    }
    return 0;
}

// The mouse.

int32_t ListMenu::HitTest(Point where, int32_t highlighted) {
    const bool isInside = DPtInRect(PackPoint(where), &bounds);
    const Rect rows = GetRowArea();
    if (!isInside) {
        if (!hasScrollBar) return 0;
        lastItem = 0;
        if (where.v < rows.top && scTopItem >= 2) return kUpArrowRow;
        return where.v >= rows.bottom && LastVisible() < Count() ? kDownArrowRow : 0;
    }
    if (where.v < rows.top) return 0;
    const int32_t position = ItemAtY(where.v - rows.top);
    if (position > Count()) return kExpandRow;
    if (position == scTopItem && CanScrollUp()) return kUpArrowRow;
    if (position && position == LastVisible() && CanScrollDown()) return kDownArrowRow;
    if (position != 1 || highlighted) return position;
    // When the menu opens with its corner under the mouse, the user hasn't pointed at the first item.
    constexpr int32_t kNear = 18;
    const int32_t dh = where.h - bounds.left, dv = where.v - bounds.top;
    return dh * dh + dv * dv > kNear ? position : 0;
}

void ListMenu::Track(MenuTrackEvent* event) {
    const int32_t old = event->item;
    int32_t now = 0;
    if (event->inSubMenu)
        MenuFindSubMenuItemPos(this, subTrack, &now);
    else
        now = HitTest(event->where, old);
    if (now != old) {
        RedrawRows(old, now);
        if (now >= 0) PostMenuHilite(now ? menuID : 0, now);
    }
    event->item = now;
    event->opensSubMenu = event->canChoose = 0;
    const uint32_t time = MilliSecs();
    if (now == kExpandRow) return;
    if (now < 0) {
        if (now != old) gScrolledMs = time;
        if (time - gScrolledMs <= kScrollMs) return;
        AutoScroll(now == kDownArrowRow, event->where);
        gScrolledMs = time;
        return;
    }
    const BaseMenuItem* const item = At(now);
    event->canChoose = item && item->IsSelectable();
    if (now != old) gArrivedMs = time;
    if (!HasSelectableSubMenu(item)) return;
    event->opensSubMenu = 1;
    if (now != old || subTrack == item->GetSubMenu() || time - gArrivedMs <= kHoverMs) return;
    OpenItemSubMenu(now);
    event->item = kOpenedSubMenu;
}

// Scrolls faster the farther the mouse is from the edge.
void ListMenu::AutoScroll(bool down, Point where) {
    int32_t step = 1;
    if (NeedsScrollBar()) {
        const int32_t distance = down ? where.v - bounds.bottom : bounds.top - where.v;
        step += 2 * std::max(distance, 0) / std::max(fontHeight, 1);
    }
    const int32_t position = down ? LastVisible() + step - !hasScrollBar : scTopItem - step + !hasScrollBar;
    ScrollToItem(std::clamp(position, 1, Count()));
}

void ListMenu::Wheel(float delta) {
    const auto rows = static_cast<int32_t>(std::ceil(std::clamp(delta, -1e4f, 1e4f)));
    if (!rows || (!hasScrollBar && !(rows > 0 ? CanScrollUp() : CanScrollDown()))) return;
    const int32_t before = scTopItem;
    scTopItem = std::clamp(scTopItem - rows, 1, std::max(Count() - scMaxItem + 1, 1));
    if (scTopItem == before || !window) return;
    WInvalRect(window, &bounds);
    WUpdate(window);
}

void ListMenu::OpenItemSubMenu(int32_t position) {
    const BaseMenuItem* const item = At(position);
    if (item->GetFlag(kItemPromoted)) {
        gOpenedBy = {};
    } else {
        gOpenedBy.menu = this;
        gOpenedBy.position = position;
    }
    Rect r;
    GetItemRect(position, &r);
    r.left = bounds.left;
    r.right = bounds.right;
    OpenSubMenu(this, WToGlobal(window, r), item->GetSubMenu(), false);
}

int32_t ListMenu::UnhiliteItem() {
    int32_t owner = 0;
    if (subTrack) MenuFindSubMenuItemPos(this, subTrack, &owner);
    if (owner != lastItem) RedrawRows(lastItem, owner);
    if (owner > 0) PostMenuHilite(menuID, owner);
    return lastItem = owner;
}

// The keys.

void ListMenu::Key(MenuEvent* event) {
    const auto position = static_cast<int32_t>(event->item);
    constexpr uint32_t kNotForMenus = kMenuModifier | kOptionModifier;
    event->menuID = 0;
    event->opensSubMenu = 0;
    switch (event->virtualKey) {
        case vkEnter:
        case vkRight:
        case vkReturn:
            return ChooseByKey(event, std::max(position, 1));
        case vkUp:
        case vkDown:
        case vkHome:
        case vkEnd:
        case vkPageUp:
        case vkPageDown: {
            int32_t next = NextItemPosFromKey(std::max(position, 0), event->virtualKey);
            if (next == kExpandRow) {
                ExpandMenu();
                next = NextItemPosFromKey(0, vkDown);
            }
            HiliteItem(next, position);
            event->item = next;
            return;
        }
        case vkLeft:
            event->item = kPreviousMenu;
            return;
        case vkAscii:
        case vk2ByteChar:
        case vk4ByteChar:
        case vkPopupMenuBar:
            if (!(event->modifiers & kNotForMenus)) TypeMnemonic(event, position);
            return;
        case vkEscape:
            if (!(event->modifiers & kNotForMenus)) event->item = kCancelMenu;
            return;
        default:
            return;
    }
}

void ListMenu::ChooseByKey(MenuEvent* event, int32_t position) {
    const BaseMenuItem* const item = At(position);
    if (HasSelectableSubMenu(item)) {
        OpenItemSubMenu(position);
        event->item = kOpenedSubMenu;
        event->opensSubMenu = 1;
        return;
    }
    if (event->virtualKey == vkRight) {
        event->item = kNextTitle;
        return;
    }
    const bool isEnabled = item && item->IsSelectable();
    if (item && (isEnabled || gMenuManager.allowDisabled) && !gMenuManager.inactive) {
        event->menuID = menuID;
        event->item = position;
    } else if (gMenuSettings.cancelsOnDisabled) {
        event->item = kCancelMenu;
    }
}

void ListMenu::TypeMnemonic(MenuEvent* event, int32_t position) {
    const int32_t found = FindItemByMnemonic(event->character);
    if (!found) {
        if (const int32_t typed = HasNoMnemonics() ? TypeAheadSelect(*this, *event, position) : 0) {
            HiliteItem(typed, position);
            event->item = typed;
        } else {
            WBeep();
        }
        return;
    }
    if (!HasSelectableSubMenu(At(found))) {
        if (At(found)->GetSubMenu()) return WBeep();
        HiliteItem(found, position);
        event->menuID = menuID;
        event->item = found;
        return;
    }
    if (At(found)->IsRarelyUsed()) ExpandMenu();
    if (gMenuSettings.abbreviates && gMenuSettings.promotes && !CanOpenFromLink()) MarkItemUsed(found);
    HiliteItem(found, position);
    lastItem = found;
    OpenItemSubMenu(found);
    event->item = kOpenedSubMenu;
    event->opensSubMenu = 1;
}

void ListMenu::HiliteItem(int32_t position, int32_t previous) {
    if (gMenuManager.inactive || !CanStopAt(At(position))) return;
    const int32_t top = scTopItem;
    lastItem = position;
    ScrollToItem(position);  // draws everything if it scrolls
    if (scTopItem == top) RedrawRows(previous, position);
    PostMenuHilite(menuID, position);
}

int32_t ListMenu::NextItemPosFromKey(int32_t position, uint16_t key) {
    const int32_t count = Count();
    int32_t step = 0;
    switch (key) {
        case vkUp:
        case vkDown:
            if (!IsBar()) step = key == vkUp ? -1 : 1;
            break;
        case vkLeft:
        case vkRight:
            if (IsBar()) step = key == vkLeft ? -1 : 1;
            break;
        case vkHome:
        case vkEnd:
            if (!IsBar()) step = key == vkHome ? 1 - position : count - position;
            break;
        case vkPageUp:
        case vkPageDown:
            if (!IsBar()) step = key == vkPageUp ? 1 - scMaxItem : scMaxItem - 1;
            break;
        default:
            DbgMsg(kDWarnInternal) << "A menu got a key that doesn't move.";
            return position;
    }
    const bool jumpsUp = key == vkHome || key == vkPageUp, jumpsDown = key == vkEnd || key == vkPageDown;
    if (!step && (jumpsUp || jumpsDown) && !IsBar() && !CanStopAt(At(position))) step = jumpsUp ? 1 : -1;
    if (!step) return position;
    const bool stops = stopsAtEnds || NeedsScrollBar();
    int32_t at = position;
    for (int32_t pass = 0; pass <= count; pass++) {
        if (pass) step = jumpsUp ? 1 : jumpsDown ? -1 : step;
        int32_t next = at + step;
        if (next > count) {
            if (stops && !jumpsDown) return position;
            if (!stops && !IsBar() && HasHiddenItems() && next == count + 1) return kExpandRow;
            next = jumpsDown ? count : 1;
        } else if (next < 1) {
            if (stops && !jumpsUp) return position;
            next = jumpsUp ? 1 : count;
        }
        at = next;
        if (CanStopAt(At(at))) return at;
    }
    return position;
}

int32_t ListMenu::FindItemByMnemonic(uint32_t character) const {
    if (!character || gMenuManager.inactive) return 0;
    const uint32_t sought = UpperCaseOfKey(character);
    for (int32_t i = 1; i <= Count(); i++) {
        const auto* const item = static_cast<const ListMenuItem*>(At(i));
        if (item && item->GetMnemonicChar() == sought) return item->IsEnabled() || gMenuManager.allowDisabled ? i : 0;
    }
    return 0;
}
// A key with a letter of another script also stands for its Latin letter.
uint32_t ListMenu::MnemonicOf(const InputEvent& key) const {
    if (key.virtualKey != vkAscii && key.virtualKey != vk2ByteChar && key.virtualKey != vk4ByteChar) return 0;
    if (FindItemByMnemonic(key.character)) return key.character;
    const uint32_t latin = WLatinLetterOf(key);
    return FindItemByMnemonic(latin) ? latin : 0;
}
bool ListMenu::HasNoMnemonics() const {
    return !gMenuManager.inactive && std::none_of(items.begin(), items.end(), [](const auto& item) {
        return item && static_cast<const ListMenuItem&>(*item).GetMnemonicChar();
    });
}

// Finding an item by typing the beginning of its name.

static bool BeginsWith(std::string_view name, std::string_view prefix) {  // the case of letters doesn't matter
    const auto take = [](std::string_view* text) {
        constexpr size_t kLongest = sizeof(MenuShortcut::character);
        const uint32_t character = ShortcutCharacter(std::string(text->substr(0, kLongest)));
        text->remove_prefix(MBCharLength(text->data(), text->size()));
        return character;
    };
    while (!prefix.empty())
        if (name.empty() || take(&name) != take(&prefix)) return false;
    return true;
}
static int32_t FindItemByPrefix(const BaseMenu& menu, const std::string& prefix, int32_t start, int32_t step) {
    const int32_t count = menu.Count();
    if (start > count) start = 1;
    if (start < 1) start = count;
    for (int32_t i = 0, at = start; i < count; i++, at = (at + step - 1 + count) % count + 1) {
        const BaseMenuItem* const item = menu.At(at);
        if (!CanStopAt(item) || !item->HasName()) continue;
        if (BeginsWith({reinterpret_cast<const char*>(item->GetName()) + 1, item->GetName()[0]}, prefix)) return at;
    }
    return 0;
}
int32_t TypeAheadSelect(const BaseMenu& menu, const MenuEvent& key, int32_t position) {
    constexpr uint32_t kPauseMs = 1000;
    constexpr size_t kLongest = 255;
    const bool isLonger = key.virtualKey == vk2ByteChar || key.virtualKey == vk4ByteChar;
    if (!key.character || (!isLonger && (key.virtualKey != vkAscii || key.character > 255))) return 0;
    if (key.character == '\t') {
        const int32_t step = key.modifiers & kShiftModifier ? -1 : 1;
        return FindItemByPrefix(menu, "", std::max(position, 0) + step, step);
    }
    const uint32_t now = MilliSecs();
    if (now - gTypeAhead.lastMs >= kPauseMs) gTypeAhead.text.clear();
    gTypeAhead.lastMs = now;
    for (uint32_t rest = key.character; rest && gTypeAhead.text.size() < kLongest; rest >>= 8)
        gTypeAhead.text += static_cast<char>(rest);
    return FindItemByPrefix(menu, gTypeAhead.text, 1, 1);
}
void ForgetTypeAhead() {
    gTypeAhead.text.clear();
}

// Shortcuts.

namespace {

struct Found {
    const BaseMenu* menu = nullptr;
    int32_t position = 0;  // 0: not found
    bool isEnabled = false;
};
bool HasShortcut(const BaseMenuItem& item, const MenuShortcut& key) {
    if (ShortcutsMatch(item.GetShortcut(), &key)) return true;
    MenuShortcut second;
    if (item.GetDataType() != FourCC("MKey") || item.GetDataSize() != sizeof second) return false;
    memcpy(&second, item.GetData(), sizeof second);
    return ShortcutsMatch(&second, &key);
}
// Finds the first enabled item with this shortcut, or else the first one. In a menu that can't be opened, no item
// counts as enabled.
Found FindShortcut(const BaseMenu& menu, const MenuShortcut& key) {
    Found first;
    for (int32_t i = 1; i <= menu.Count(); i++) {
        const BaseMenuItem* const item = menu.At(i);
        if (!item) continue;
        Found found;
        if (HasShortcut(*item, key))
            found = {&menu, i, menu.enabled};
        else if (item->GetSubMenu())
            found = FindShortcut(*item->GetSubMenu(), key);
        found.isEnabled &= item->IsEnabled();
        if (found.isEnabled) return found;
        if (!first.position) first = found;
    }
    return first;
}

// Finds the item for a key, after the window has updated its menus. other: another meaning of the key, which counts
// when no item has the first one.
Found FindKey(BaseMenu* menu, const MenuShortcut& key, WindHandle window, const MenuShortcut* other = nullptr) {
    if (!menu || !ShortcutIsUsable(&key)) return {};
    const MenuLink held(menu);
    if (window) SendMenuActivationEvent(window, 0, 1, false, nullptr);
    const Found found = held ? FindShortcut(*menu, key) : Found{};
    return held && other && !found.position ? FindShortcut(*menu, *other) : found;
}

}  // namespace

int32_t MenuKey(BaseMenu* menu, const MenuShortcut* key, bool acceptDisabled, uint64_t* itemID, int32_t* menuID,
                WindHandle window) {
    Found found = FindKey(menu, *key, window);
    if (!found.isEnabled && !acceptDisabled) found = {};
    if (itemID) *itemID = found.position ? found.menu->At(found.position)->GetItemID() : 0;
    if (menuID) *menuID = found.position ? found.menu->menuID : 0;
    return found.position;
}

bool MenuTranslateShortcut(BaseMenu* menu, WEvent* event, const Rect* bar) {
    if (!menu || event->what != weKey) return false;
    if (menu->IsBar() && bar && event->input.virtualKey == vkPopupMenuBar) {
        const MenuLink held(menu);
        const WSetupScope panel(event->window);
        const uint32_t character = event->input.character;
        SendMenuActivationEvent(event->window, 0, 1, true, nullptr);
        MenuEvent chosen = {};
        uint64_t itemID = 0;
        int32_t item = 0;
        if (held) static_cast<MenuBar*>(menu)->Keyboard(*bar, character, &chosen.menuID, &item, &itemID);
        chosen.item = item;
        chosen.command = static_cast<uint32_t>(itemID);
        event->what = weMenuSelect;
        MenuEventOf(*event) = chosen;
        return true;
    }
    MenuShortcut key;
    MakeShortcutFromEvent(&key, event);
    MenuShortcut latin;
    const uint32_t letter = WLatinLetterOf(event->input);
    if (letter) MakeShortcut(&latin, vkAscii, letter, event->input.modifiers);
    if (letter && !event->input.character) key = latin;  // the key has no character of its own in the user's language
    const Found found = FindKey(menu, key, event->window, letter ? &latin : nullptr);
    if (!found.position) return false;
    // The shortcut of a disabled item does nothing, but nobody else gets the key.
    event->what = found.isEnabled ? int32_t{weMenuSelect} : int32_t{kNoEvent};
    MenuEventOf(*event) = {};
    if (!found.isEnabled) return true;
    MenuEventOf(*event).menuID = found.menu->menuID;
    MenuEventOf(*event).item = found.position;
    MenuEventOf(*event).command = static_cast<uint32_t>(found.menu->At(found.position)->GetItemID());
    return true;
}
