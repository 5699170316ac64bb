// Functions of menus that also accept null.
#include "menus/Menus.h"

#include "QXManager/Fonts.h"
#include "menus/MenusPriv.h"
#include "mgcore/DebugStream.h"
#include "mgcore/QXExcept.h"
#include "windows/Windows.h"

MgErr NewListMenu(BaseMenu** out, ConstPStr title, int32_t menuID, uint32_t listFlags) {
    *out = nullptr;
    return TryMgErr([&] { *out = new ListMenu(title, menuID, listFlags); });
}
MgErr NewMenuBar(BaseMenu** out, ConstPStr title, int32_t menuID, uint32_t listFlags) {
    *out = nullptr;
    return TryMgErr([&] { *out = new MenuBar(title, menuID, listFlags); });
}
void DisposeMenu(BaseMenu* menu) {
    delete menu;
}
BaseMenu* CloneMenu(const BaseMenu* menu, int32_t newMenuID) {
    return menu ? menu->Clone(newMenuID) : nullptr;
}

// type, name, result, result without a menu.
#define QX_MENU_GETTERS(GETTER)                                                      \
    GETTER(ConstPStr, MenuGetTitle, reinterpret_cast<ConstPStr>(menu->title.data()), \
           reinterpret_cast<ConstPStr>("\5Title"))                                   \
    GETTER(int32_t, MenuGetID, menu->menuID, -1)                                     \
    GETTER(int32_t, MenuGetItemMenuID, menu->itemMenuID, -1)                         \
    GETTER(bool, MenuIsEnabled, menu->enabled, false)                                \
    GETTER(bool, MenuIsBar, menu->IsBar(), false)                                    \
    GETTER(int32_t, MenuGetFont, menu->font, gStandardFonts.application)             \
    GETTER(int32_t, MenuGetFontHeight, menu->fontHeight, 0)                          \
    GETTER(BaseMenu*, MenuGetParentMenu, menu->parent.Get(), nullptr)                \
    GETTER(void*, MenuGetData, menu->data, nullptr)                                  \
    GETTER(bool, MenuGetFlagBit5, menu->flagBit5, false)                             \
    GETTER(bool, MenuGetFlagBit6, menu->flagBit6, false)                             \
    GETTER(uint32_t, MenuGetForeColor, menu->GetForeColor(), 0)                      \
    GETTER(const Rect*, MenuGetBounds, &menu->bounds, &kNoBounds)                    \
    GETTER(bool, MenuHasScrollBar, menu->hasScrollBar, false)                        \
    GETTER(bool, MenuNeedsScrollBar, menu->NeedsScrollBar(), false)                  \
    GETTER(WindHandle, MenuGetWindow, menu->window, nullptr)                         \
    GETTER(int32_t, MenuGetLastItem, menu->lastItem, 0)                              \
    GETTER(bool, MenuIsLastItemEnabled, menu->ShowsLastItemEnabled(), false)         \
    GETTER(bool, MenuIsInTracking, menu->inTracking, false)

// name, parameter, action.
#define QX_MENU_SETTERS(SETTER)                                                          \
    SETTER(MenuSetEnabled, bool on, menu->enabled = on)                                  \
    SETTER(MenuSetFont, int32_t font, menu->SetFont(font))                               \
    SETTER(MenuSetParentMenu, BaseMenu* parent, menu->parent = parent)                   \
    SETTER(MenuSetFlagBit6, bool on, menu->flagBit6 = on)                                \
    SETTER(MenuSetFlagBit7, bool on, menu->stopsAtEnds = on)                             \
    SETTER(MenuSetMinWidth, int32_t width, menu->minWidth = width)                       \
    SETTER(MenuSetIconSize, uint32_t size, menu->iconSize = size)                        \
    SETTER(MenuSetHasScrollBar, bool on, menu->hasScrollBar = on)                        \
    SETTER(MenuSetLastItem, int32_t position, menu->lastItem = position)                 \
    SETTER(MenuSetLastItemEnabled, bool on, menu->lastItemEnabled = on)                  \
    SETTER(MenuSetSubTrack, BaseMenu* open, menu->subTrack = open)                       \
    SETTER(MenuSetOnLeftSide, bool on, menu->onLeftSide = on)                            \
    SETTER(MenuCalcMenuDimensions, const Rect* screen, menu->CalcMenuDimensions(screen)) \
    SETTER(MenuCreateMenuWindow, const Rect* global, menu->CreateMenuWindow(*global))    \
    SETTER(MenuEraseBackground, const Rect* r, menu->EraseBackground(r))

static constexpr Rect kNoBounds = {};

#define GETTER(type, name, answer, without) \
    type name(const BaseMenu* menu) {       \
        return menu ? answer : without;     \
    }
QX_MENU_GETTERS(GETTER)
#define SETTER(name, parameter, change)    \
    void name(BaseMenu* menu, parameter) { \
        if (menu) change;                  \
    }
QX_MENU_SETTERS(SETTER)

void MenuSetItemMenuID(BaseMenu* menu, int32_t menuID) {
    if (!menu) return;
    for (const auto& item : menu->items)
        if (item && item->GetMenuID() == menu->itemMenuID) item->SetMenuID(menuID);
    menu->itemMenuID = menuID;
}
static bool IsUserData(int32_t index) {
    if (index >= 0 && index <= 3) return true;
    DbgMsg(kDWarn) << "Menu user data field out of range!";
    return false;
}
uint32_t MenuGetUserData(const BaseMenu* menu, int32_t index) {
    return menu && IsUserData(index) ? menu->userData[index] : 0;
}
void MenuSetUserData(BaseMenu* menu, int32_t index, uint32_t value) {
    if (menu && IsUserData(index)) menu->userData[index] = value;
}
uint32_t MenuGetFillColors(const BaseMenu* menu, uint32_t* back) {
    return menu ? menu->GetFillColors(back, false) : 0;
}
void MenuGetColors(const BaseMenu* menu, uint32_t (&colors)[4]) {
    constexpr uint32_t kNone = 0x1000000;
    const uint32_t all[] = {MenuGetForeColor(menu), kNone, gMenuManager.textColor, kNone};
    for (int i = 0; i < 4; i++) colors[i] = all[i];
}

void MenuResetBounds(BaseMenu* menu) {
    if (menu && !menu->window) menu->bounds = {};
}
void MenuSetCoerceSize(BaseMenu* menu, int32_t width, int32_t height) {
    if (!menu) return;
    menu->coerceWidth = width;
    menu->coerceHeight = height;
}
int32_t MenuGetItemsHeight(BaseMenu* menu, MenuItemRef first, int32_t last) {
    return menu ? menu->GetItemsHeight(first, last) : 0;
}
void MenuGetScrollRect(const BaseMenu* menu, Rect* out) {
    *out = {};
    if (menu) menu->GetScrollRect(out);
}
void MenuPlaceMenu(BaseMenu* menu, const Rect* launch, int32_t placement, const Rect* screen, Rect* out,
                   int32_t initialItem, bool below) {
    *out = {};
    if (!menu) return;
    menu->EnsureLayout();
    menu->PlaceMenu(*launch, placement, *screen, out, initialItem, below);
}
void MenuDraw(BaseMenu* menu) {
    if (!menu || !menu->window) return;
    const WSetupScope setup(menu->window);
    menu->Draw();
}
int32_t MenuHandleWindowEvent(BaseMenu* menu, WEvent* event) {
    return menu ? menu->HandleWindowEvent(event) : 0;
}
BaseMenu* MenuFindMenuAtPoint(BaseMenu* menu, Point global) {
    BaseMenu* found = nullptr;
    for (; menu; menu = menu->subTrack) {
        if (!menu->window) continue;
        menu->EnsureLayout();
        Point p = global;
        WGlobalToLocal(menu->window, &p);
        if (DPtInRect(PackPoint(p), &menu->bounds) || DPtInRect(PackPoint(global), &menu->launchRect)) found = menu;
    }
    return found;
}
void MenuCloseSubMenus(BaseMenu* menu, BaseMenu* returnTo) {
    CloseMenuChain(menu, returnTo);
}

// Bars, and settings of all lists.

static MenuBar* AsBar(BaseMenu* menu) {
    if (menu && !menu->IsBar()) DbgMsg(kDWarnInternal) << "A menu that is no bar is used as one.";
    return menu && menu->IsBar() ? static_cast<MenuBar*>(menu) : nullptr;
}
void MenuBarDraw(BaseMenu* bar, const Rect* r, int32_t highlighted) {
    if (MenuBar* const menu = AsBar(bar)) menu->DrawBar(*r, highlighted);
}
static bool NothingChosen(int32_t* menuID, int32_t* item, uint64_t* itemID) {
    *menuID = *item = 0;
    *itemID = 0;
    return false;
}
bool MenuBarSelect(BaseMenu* bar, const Rect* r, Point where, int32_t* menuID, int32_t* item, uint64_t* itemID,
                   bool isReleased) {
    MenuBar* const menu = AsBar(bar);
    return menu ? menu->Select(*r, where, menuID, item, itemID, isReleased) : NothingChosen(menuID, item, itemID);
}
bool MenuBarKeyboard(BaseMenu* bar, const Rect* r, uint32_t character, int32_t* menuID, int32_t* item,
                     uint64_t* itemID) {
    MenuBar* const menu = AsBar(bar);
    return menu ? menu->Keyboard(*r, character, menuID, item, itemID) : NothingChosen(menuID, item, itemID);
}
void SetListMenuCheckMarkImage(int32_t image) {
    ListMenu::SetCheckMarkImage(image);
}
