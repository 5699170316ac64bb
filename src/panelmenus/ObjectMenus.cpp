// The shortcut menus of objects on panels. Several objects build a menu together, with items of the application.
#include <iterator>

#include "menus/IconMenu.h"
#include "menus/MenuItems.h"
#include "menus/MenuManager.h"
#include "mgcore/DebugStream.h"
#include "mgcore/MemoryManager.h"
#include "panelmenus/MenuDefinitions.h"
#include "panelmenus/MenuItemText.h"
#include "qxrt/Strings.h"
#include "undo/Above.h"

// Puts shortcut menus together from items and submenus, and finds out which section a choice
// belongs to. Functions that add an item return its position, or 0 on failure; the submenu
// functions take that position and attach nothing for 0. An item carries its section as its
// command, and GetMenuItemCommand reads it back. Submenus made here get a number of their own and
// remember the number of the menu for which they stand. ResetAllMenuBounds disposes of them,
// except those that stand for kept menus, so pointers to them mustn't outlive it.
int32_t AddAppMenuItem(BaseMenu* menu, const AppMenuItem& item, int32_t behind) {
    if (!menu) return 0;
    const int32_t count = MenuCountItems(menu);
    // Positions count from 1, so 0 inserts at the top; a value out of range, such as -1, means the
    // end.
    if (behind < 0 || behind > count) behind = count;
    if (!item.name || !item.name[0]) return MenuInsertSeparator(menu, behind, item.itemID) ? 0 : behind + 1;
    BaseMenuItem* made = nullptr;
    const uint8_t* const tag = item.tag && item.tag[0] ? item.tag : nullptr;
    const uint8_t* const marked = item.nameHasMarks ? item.name : nullptr;
    if (NewListMenuItem(&made, marked, item.itemID, tag, item.data, item.dataSize, item.dataType)) return 0;
    if (!marked) AsListMenuItem(made)->SetName(item.name, 0);
    made->SetCommand(uint32_t(item.section));
    if (item.shortcut && item.shortcut->virtualKey) made->SetShortcut(item.shortcut);
    if (item.mark) made->SetMark(item.mark);
    if (!item.sortedAmong) return MenuInsertItem(menu, made, behind) ? 0 : behind + 1;
    MenuItemRef place(0);
    // Sorting decides the place here, so the position comes from the insertion and needn't be
    // behind + 1.
    return MenuInsertSortedItem(menu, made, behind, item.sortedAmong, true, &place) ? 0 : place.position;
}
int32_t InsertAppMenuItem(int32_t section, BaseMenu* menu, ConstPStr text, uint64_t itemID, int32_t behind) {
    uint8_t name[256] = {}, tag[256] = {};
    AppMenuItem item;
    MenuShortcut shortcut = {};
    // Without a text the name stays empty, and AddAppMenuItem makes a separator of it.
    if (text) ParseMenuItemText(text, name, tag, &shortcut);
    item.section = section;
    item.name = name;
    item.nameHasMarks = true;
    item.tag = tag;
    item.itemID = itemID;
    item.shortcut = &shortcut;
    return AddAppMenuItem(menu, item, behind);
}
int32_t InsertAppMenuItem(int32_t section, BaseMenu* menu, int32_t item, int32_t behind) {
    uint8_t text[256];
    GetAppMenuItemName(item, text);
    // A number without a text adds nothing, except 0, whose empty text becomes a separator.
    return item && !text[0] ? 0 : InsertAppMenuItem(section, menu, text, uint64_t(item), behind);
}

void AddHMenu(BaseMenu* submenu, BaseMenu* menu, int32_t position) {
    if (!menu) return;
    if (position)
        MenuSetItemSubMenu(menu, position, submenu);
    else
        DbgMsg(kDWarn) << "AddHMenu: Adding hierarchical menu to item 0";
}

static BaseMenu* StoreDynamicMenu(BaseMenu* menu, int32_t id, int32_t sourceID) {
    gMenuManager.StoreMenu(id, menu);
    MenuSetItemMenuID(menu, sourceID);  // choices in the copy are known by this number
    return menu;
}
int32_t MenuThatItStandsFor(int32_t menuID) {
    if (menuID > 0 && GetMenuIDType(menuID) == kKeptMenu) return -1;
    // A submenu made with source 243 gives 243, whatever its own number is; a number below
    // kFirstDynamicMenu gives itself.
    const BaseMenu* const menu = menuID >= kFirstDynamicMenu ? MenuMgrGetMenu(menuID) : nullptr;
    return menu ? MenuGetItemMenuID(menu) : menuID;
}
// Replaces a menu by a copy if a menu around it has it already.
static MgErr DuplicateMenu(BaseMenu** menu, BaseMenu* around) {
    while (BaseMenu* const above = MenuGetParentMenu(around)) around = above;
    // The search starts at the outermost menu, so that a use in another branch counts too.
    if (around != *menu && !MenuFindSubMenuByID(around, MenuGetID(*menu), true)) return kErrNone;
    const int32_t id = AllocMenuID(kDynamicMenu);
    if (id < 0) return kErrNoMemory;
    BaseMenu* const copy = CloneMenu(*menu, id);
    if (!copy) {
        // No menu has taken the number yet, so it must be given back here.
        FreeMenuID(id);
        return kErrNoMemory;
    }
    *menu = StoreDynamicMenu(copy, id, MenuGetItemMenuID(*menu));
    return kErrNone;
}
// Callers must go on with the returned menu: it may be a copy, and items added to the original
// wouldn't show up here.
BaseMenu* AddObjHMenu(BaseMenu* submenu, BaseMenu* menu, int32_t position) {
    if (position <= 0 || !submenu) return nullptr;
    // After a failure submenu is still the original, which is then attached as it is.
    if (const MgErr err = DuplicateMenu(&submenu, menu))
        DbgMsg(kDWarn) << "AddObjHMenu: duplicate failed with error " << err;
    AddHMenu(submenu, menu, position);
    return submenu;
}
BaseMenu* MakeObjHMenu(BaseMenu* menu, int32_t position, int32_t sourceID, int32_t columns) {
    // The position is checked first, so that a failed insertion uses up no number.
    const int32_t id = position > 0 && menu ? AllocMenuID(kDynamicMenu) : -1;
    if (id < 0) return nullptr;
    static constexpr uint8_t kNoTitle[] = {0};
    BaseMenu* made = nullptr;
    if (columns ? NewIconMenu(&made, kNoTitle, id, columns) : NewListMenu(&made, kNoTitle, id)) {
        FreeMenuID(id);
        return nullptr;
    }
    AddHMenu(StoreDynamicMenu(made, id, sourceID), menu, position);
    return made;
}

void ResetAllMenuBounds() {
    if (!gMenuManager.GetMenuList()) return;
    for (int32_t id = kFirstDynamicMenu; id < MenuMgrCountMenus(); id++) {
        BaseMenu* const menu = GetMenuIDType(id) == kDynamicMenu ? MenuMgrGetMenu(id) : nullptr;
        if (menu && GetMenuIDType(MenuGetItemMenuID(menu)) != kKeptMenu) DisposeMenu(menu);
    }
    // These menus are used again under their fixed numbers, so they are emptied instead of
    // disposed of.
    for (const int32_t id : {kObjectMenu, kObjectMenu2, kProgramMenu}) {
        MenuDeleteAllItems(MenuMgrGetMenu(id));
        MenuResetBounds(MenuMgrGetMenu(id));
    }
}

int32_t FindMenuItemByName(const BaseMenu* menu, ConstPStr name, bool last) {
    int32_t found = 0;
    // If items 2 and 5 have the name, the loop ends after 2, or goes on to 5 if the last one is
    // wanted.
    for (int32_t i = 1; i <= MenuCountItems(menu) && (last || !found); i++) {
        const ConstPStr other = MenuGetItem(menu, i)->GetName();
        if (other && PStrEqual(other, name)) found = i;
    }
    return found;
}

int32_t GetMenuItemCommand(int32_t* menuID, int32_t* position) {
    BaseMenu* const menu = MenuMgrGetMenu(*menuID);
    const int32_t count = MenuCountItems(menu);
    const BaseMenuItem* const item = *position > 0 && *position <= count ? MenuGetItem(menu, *position) : nullptr;
    uint32_t section = item ? item->GetCommand() : 0;
    const BaseMenu* below = menu;
    // An item without a section belongs to that of the item from which its submenu opens, so this
    // climbs until a section is found or no menu is left.
    while (!section && below) {
        BaseMenu* const above = MenuGetParentMenu(below);
        int32_t at = 0;
        if (above && MenuFindSubMenuItemPos(above, below, &at)) section = MenuGetItem(above, at)->GetCommand();
        below = above;
    }
    if (!item) return int32_t(section);
    BaseMenu* source = nullptr;
    int32_t there = 0;
    // A linked item in a group is reported by its position in the menu it comes from, not by its
    // place here.
    if (item->GetGroupOffset() > 0 && MenuResolveLinkedItem(menu, *position, &source, &there)) *position = there;
    *menuID = item->GetMenuID();
    return int32_t(section);
}
