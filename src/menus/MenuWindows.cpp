// The windows of open menus, and the events that are sent to menus and to other windows.
#include <algorithm>

#include "QXManager/Rectangles.h"
#include "menus/MenusPriv.h"
#include "windows/EventQueue.h"
#include "windows/Input.h"
#include "windows/MainLoop.h"
#include "windows/Windows.h"

PointerShapeScope::PointerShapeScope() : m_before(WSetCursorAll(-1)) {}
PointerShapeScope::~PointerShapeScope() {
    WSetCursorAll(m_before);
}

Rect WToGlobal(WindHandle window, const Rect& r) {
    Point corner = {r.top, r.left};
    if (window) WLocalToGlobal(window, &corner);
    Rect global = r;
    DOffsetRect(&global, corner.h - r.left, corner.v - r.top);
    return global;
}

// Opening and closing.

void CloseSubMenu(BaseMenu* menu) {
    const MenuLink held(menu);
    CloseMenuChain(menu->subTrack, menu);
    if (held) menu->subTrack = nullptr;
}

// Other windows are told when a menu's window closes, and may then delete menus.
void CloseMenuChain(BaseMenu* menu, BaseMenu* returnTo) {
    if (!menu) return;
    const MenuLink held(menu), next(returnTo);
    CloseSubMenu(menu);
    if (!held) return;
    const WindHandle window = menu->window;
    if (!window || !menu->ownsWindow) return;
    menu->window = nullptr;
    menu->ownsWindow = false;
    WSetHandler(window, nullptr);
    WDestroy(window);
    if (held && menu->scMaxItem != menu->Count()) MenuResetBounds(menu);
    // The closed window was getting all clicks.
    if (IsMenuTracked() && next && next->window) WKeepPointer(next->window);
}

// Opens a submenu beside its item, or below the title of a bar; on the other side or above when there is no room.
void OpenSubMenu(BaseMenu* menu, const Rect& item, BaseMenu* submenu, bool below) {
    constexpr int32_t kOverlap = 5, kMargin = 4;
    CloseSubMenu(menu);
    if (submenu->window) return;  // it is already open from another item
    Rect screen, r;
    WGetScreenRect({item.top, item.left}, &screen);
    submenu->CalcMenuDimensions(&screen);
    submenu->PlaceMenu(item, below ? kMenuAtCorner : kMenuBeside, screen, &r, 0, false);
    r = submenu->bounds;
    const int32_t width = RectWidth(&r), height = RectHeight(&r);
    int32_t h = item.left, v = item.bottom;
    if (below) {
        submenu->onLeftSide = false;
        if (item.bottom + height > screen.bottom && item.top - (screen.top + kMargin) > height) v = item.top - height;
    } else {
        const int32_t right = item.right - kOverlap, left = item.left + kOverlap - width;
        submenu->onLeftSide = menu->onLeftSide ? left > screen.left : right + width > screen.right;
        h = submenu->onLeftSide ? left : right;
        v = std::min(item.top + menu->GetScrollOrigin(), screen.bottom - kMargin - height);
    }
    h = std::max(std::min(h, screen.right - kMargin - width), screen.left + kMargin);
    v = std::max(std::min(v, screen.bottom - height), screen.top + kMargin);
    DOffsetRect(&r, h, v);
    submenu->parent = menu;
    submenu->launchRect = item;
    submenu->CreateMenuWindow(r);
    if (!submenu->window) return;
    menu->subTrack = submenu;
    WUpdate(submenu->window);
}

// Sending events.

void SendToMenu(BaseMenu* menu, WEvent* event) {
    if (!menu || !menu->window) return;
    const HeldWindow held(menu->window);
    const WSetupScope setup(menu->window);
    menu->HandleWindowEvent(event);
}
int32_t SendMenuTrackRequest(WEvent* event, WindHandle window, Point global, bool inSubMenu, int32_t item) {
    *event = {};
    event->what = weMenuTrack;
    event->window = window;
    MenuTrackOf(*event) = {global, global, item, inSubMenu, 0, 1};
    WGlobalToLocal(window, &MenuTrackOf(*event).where);
    return WSendEvent(event);
}
// The event is posted, so that its receivers may do anything with the menu.
void PostMenuHilite(int32_t menuID, int32_t item) {
    if (gMenuManager.inactive) return;
    WEvent event = {};
    event.what = weMenuSelecting;
    event.window = kApplicationWindow;
    event.type = 1;
    MenuEventOf(event).menuID = menuID;
    MenuEventOf(event).item = item;
    PostEventToQueue(event, true);
}
int32_t SendMenuActivationEvent(WindHandle window, int32_t menuID, int32_t item, bool hasKey, const WEvent* key) {
    WEvent event = {};
    event.what = weMenuInit;
    event.window = window;
    event.type = 1;
    MenuInitOf(event) = {menuID, item, hasKey, hasKey ? key : nullptr};
    return WSendEvent(&event);
}

void PassClickToWindow(const WEvent* event, bool keep, bool wasDown) {
    if (!event || !gMenuSettings.passesClicks || LoopNesting() > 1) return;
    if (event->what != weMouseDown && event->what != weMouseUp && event->what != wePopupClick) return;
    const WindHandle window = event->input.target;
    if (!window || !WIsWindow(window) || (event->what == weMouseUp && (keep || !wasDown))) return;
    if (event->window && event->window != window && WIsWindow(event->window) && WGetStyle(event->window) & kModalStyle)
        return;  // the other window is modal and in front
    WActivate(window, 1);
    if (!WIsWindow(window)) return;
    WBringToFront(window);
    WEvent click = *event;
    if (click.what == weMouseUp) click.what = weMouseDown;
    click.window = window;
    click.type = 1;
    click.input.where = click.input.globalWhere;
    WGlobalToLocal(window, &click.input.where);
    PostEventToQueue(click, false);
}
