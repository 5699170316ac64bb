// Tracks open menus. The loop here handles all events of the mouse and the keys. Other work continues, and may delete
// an open menu or change its items: then all menus close, and nothing is chosen.
//
// Open menus form a chain: each knows the submenu that is open from it. One of them is the active menu, which contains
// the mouse or was opened by a key.
#include <algorithm>
#include <optional>

#include "QXManager/Rectangles.h"
#include "QXManager/ScrollBars.h"
#include "menus/MenusPriv.h"
#include "qxrt/Time.h"
#include "windows/EventQueue.h"
#include "windows/Input.h"
#include "windows/TipStrips.h"
#include "windows/TrackingLoop.h"
#include "windows/Windows.h"

bool gMenusAbbreviated;
int32_t gBarsTracked;
MenuItemLink gOpenedBy;

namespace {

constexpr uint32_t kClickMs = 250;  // after a shorter press the menu stays open
constexpr uint32_t kCloseMs = 400;  // how long a submenu stays open after the mouse has left its item

bool IsInside(Point p, const Rect& r) {
    return DPtInRect(PackPoint(p), &r);
}
bool IsIn(const BaseMenu& menu, Point global) {
    if (!menu.window) return false;
    WGlobalToLocal(menu.window, &global);
    return IsInside(global, menu.bounds);
}
bool IsOnScrollBar(const BaseMenu& menu, Point global) {
    Rect bar;
    menu.GetScrollRect(&bar);
    WGlobalToLocal(menu.window, &global);
    return menu.NeedsScrollBar() && IsInside(global, bar);
}
// The window on which is drawn now; null when there is none, even if a window is still set up.
WindHandle PortWindow() {
    return gCurWind && (*gCurWind)->setupDepth > 0 ? gCurWind : nullptr;
}
// The last open menu of the chain.
BaseMenu* Innermost(BaseMenu* menu) {
    while (menu && menu->subTrack) menu = menu->subTrack;
    return menu;
}
WEvent Request(int32_t what, const BaseMenu& menu) {
    WEvent event = {};
    event.what = what;
    event.window = menu.window;
    return event;
}

// Keeps a submenu open while the mouse moves towards it: submenus are beside their items, so the way there may cross
// other items.
class Corridor {
public:
    void Start(Point from, const Rect& submenu) {
        m_on = from.v >= submenu.top && from.v < submenu.bottom;
        m_toLeft = submenu.left < from.h;
        m_submenu = submenu;
        Renew(from);
    }
    void Stop() { m_on = false; }
    bool Holds(Point p) {
        constexpr uint32_t kFar = 24;
        if (!m_on) return false;
        const int32_t edge = m_toLeft ? m_submenu.right : m_submenu.left;
        const int32_t low = std::min<int32_t>(m_nearEdge, edge), high = std::max<int32_t>(m_nearEdge, edge);
        m_on = p.h >= low && p.h <= high && p.v >= m_submenu.top && p.v < m_submenu.bottom;
        if (!m_on || MilliSecs() - m_since < kDeadlineMs) return m_on;
        const int32_t dh = p.h - m_last.h, dv = p.v - m_last.v;
        m_on = static_cast<uint32_t>(dh * dh + dv * dv) > kFar;
        if (m_on) Renew(p);
        return m_on;
    }

private:
    static constexpr uint32_t kDeadlineMs = 100;
    void Renew(Point p) {
        constexpr int32_t kBehind = 3;
        m_last = p;
        m_since = MilliSecs();
        m_nearEdge = p.h + (m_toLeft ? kBehind : -kBehind);
    }

    bool m_on = false, m_toLeft = false;
    Rect m_submenu = {};
    Point m_last = {};
    int32_t m_nearEdge = 0;
    uint32_t m_since = 0;
};

// Keeps a submenu open for a while after the mouse has moved to another item of the menu in front.
class LeftSubMenu {
public:
    void Leave(BaseMenu* owner) {
        if (m_owner == owner) return;
        m_owner = owner;
        m_sinceMs = MilliSecs();
    }
    void Return() { m_owner = nullptr; }
    void ReturnTo(const BaseMenu* menu) {  // from a submenu of it
        for (const BaseMenu* at = menu->parent; at; at = at->parent)
            if (m_owner == at) return Return();
    }
    void CloseWhenDue() {
        if (!m_owner || MilliSecs() - m_sinceMs <= kCloseMs) return;
        BaseMenu* const owner = m_owner;
        Return();
        CloseSubMenu(owner);
    }

private:
    MenuLink m_owner;
    uint32_t m_sinceMs = 0;
};

// Handles one choice, from opening the first menu to closing all of them.
class Tracker {
public:
    enum class Mode { kPopUp, kPullDown, kPullDownByKeys };
    // root: the menu that pops up, or the bar. launch: the area from which it was opened, in global coordinates.
    Tracker(BaseMenu* root, const Rect& launch, Mode mode) : m_root(root), m_launch(launch), m_mode(mode) {}
    PullDown Run(int32_t initialItem);
    void Abort() { m_state = State::kAborted; }
    bool IsAborted() const { return m_state == State::kAborted; }
    void PassOutsideClick() const;  // call it after all menus are closed
    bool Shows(const BaseMenu* menu) const;

private:
    enum class State {
        kOpened,  // the highlight doesn't change until the mouse has been over a menu
        kByMouse,
        kByKeys,  // the mouse is ignored until it moves over a menu or another title
        kEnded,
        kAborted,  // ends without a choice
    };
    bool IsPopUp() const { return m_mode == Mode::kPopUp; }
    // Whether the menu leaves a click there to the panel from which it was opened.
    bool IsForPanel(Point global) const { return IsPopUp() && m_root && m_root->IgnoresPoint(global); }
    BaseMenu* First() const { return IsPopUp() || !m_root ? m_root.Get() : m_root->subTrack.Get(); }
    BaseMenu* MenuAt(Point global) const;
    bool IsOnOtherTitle(Point global) const;
    bool StaysOpen() const { return gMenuSettings.hotMenus || (m_active && m_active->hasScrollBar); }
    bool IsOpen() const { return m_state < State::kEnded && m_root && m_active; }
    void End() { m_state = std::max(m_state, State::kEnded); }
    void Choose(int32_t menuID, int32_t item);

    void Handle(const WEvent& event);
    void Press(const WEvent& event);
    void Release(const WEvent& event);
    void Move(const WEvent& event);
    void Ask(Point global, bool isOverOwner);
    void Activate(BaseMenu* menu);
    bool OpensSubMenu(int32_t item) const;
    void Key(const WEvent& event);
    void Back(int32_t code);
    void EnterSubMenu();

    MenuLink m_root, m_active;
    const Rect m_launch;
    const Mode m_mode;
    const uint32_t m_startMs = MilliSecs();
    const WEvent m_opening = gXLastMouseEvent;
    State m_state = State::kOpened;
    int32_t m_initialItem = 0;
    Corridor m_corridor;
    LeftSubMenu m_left;
    std::optional<WEvent> m_outside;  // the click outside that closed the menus
    PullDown m_result;
};
Tracker* gTracker;

BaseMenu* Tracker::MenuAt(Point global) const {
    BaseMenu* found = nullptr;
    for (BaseMenu* menu = First(); menu; menu = menu->subTrack)
        if (IsIn(*menu, global)) found = menu;
    return found;
}
bool Tracker::IsOnOtherTitle(Point global) const {
    return !MenuAt(global) && !IsPopUp() && !IsInside(global, m_launch) && !m_root->IgnoresPoint(global);
}
bool Tracker::Shows(const BaseMenu* menu) const {
    for (const BaseMenu* at = m_root; at; at = at->subTrack)
        if (at == menu) return true;
    return false;
}
void Tracker::Choose(int32_t menuID, int32_t item) {
    m_result.menuID = menuID;
    m_result.item = item;
    End();
}

PullDown Tracker::Run(int32_t initialItem) {
    m_active = First();
    if (!m_active) return {};
    m_initialItem = initialItem;
    if (m_active->hasScrollBar || initialItem) m_active->lastItem = initialItem;
    for (BaseMenu* menu = m_active; menu; menu = menu->subTrack)
        if (menu->window) WUpdate(menu->window);
    if (m_mode == Mode::kPullDownByKeys && IsOpen()) EnterSubMenu();
    const HeldWindow panel(gCurWind);  // the panel from which the menu was opened
    while (m_state < State::kEnded) {
        constexpr uint32_t kIdleMs = 50;
        WEvent event;
        WGetTrackEvent(&event, kIdleMs);
        if (panel.IsGone() || (m_root && m_root->isWanted && !m_root->isWanted())) Abort();
        if (!IsOpen()) break;
        Handle(event);
        if (m_state < State::kEnded) m_left.CloseWhenDue();
    }
    return IsAborted() || !m_root || !m_active ? PullDown{} : m_result;
}

void Tracker::Handle(const WEvent& event) {
    switch (event.what) {
        case weAbortTrack:
            return Abort();
        case weMouseDown:
        case wePopupClick:
            return Press(event);
        case weMouseUp:
            return Release(event);
        case weMouseMove: {
            const Point where = event.input.globalWhere;
            if (m_state == State::kByKeys && !MenuAt(where) && !IsOnOtherTitle(where)) return;
            return Move(event);
        }
        case weMouseIdle:
            if (m_state != State::kByKeys) Move(event);
            return;
        case weKey:
        case weKeyRepeat:
            return Key(event);
        case weMouseWheel: {
            if (event.input.wheelAxis) return;
            WEvent wheel = event;
            wheel.window = m_active->window;
            return SendToMenu(m_active, &wheel);
        }
        default:
            return;
    }
}

// The mouse.

void Tracker::Press(const WEvent& event) {
    const Point where = event.input.globalWhere;
    if (m_state == State::kByKeys) m_state = State::kByMouse;
    m_corridor.Stop();  // the mouse has reached the submenu
    BaseMenu* const menu = MenuAt(where);
    if (menu) {
        if (!IsOnScrollBar(*menu, where)) return Move(event);
        Point local = where;
        WGlobalToLocal(menu->window, &local);
        return MenuTrackScrollBar(menu, local, event.what);
    }
    if (IsInside(where, m_launch) && !IsForPanel(where)) {
        // A finger that taps another title moves the mouse there, which opens the menu, and then presses.
        const bool hasCome = m_mode == Mode::kPullDown && m_opening.what != weMouseDown &&
                             IsInside(m_opening.input.globalWhere, m_launch);
        if (hasCome && MilliSecs() - m_startMs < kClickMs) return;
        if (gMenusAbbreviated) return First()->ExpandMenu();
        return End();
    }
    if (!IsPopUp() && !m_root->IgnoresPoint(where)) return Move(event);
    m_outside = event;
    End();
}

void Tracker::Release(const WEvent& event) {
    const Point where = event.input.globalWhere;
    // On a slow display the menu opens long after the click.
    const bool isOfOpening = WIsReleaseOf(event, m_opening);
    const bool wasShort = (isOfOpening ? WHeldMs() : MilliSecs() - m_startMs) < kClickMs;
    // A menu that doesn't fit beside its title covers it: who has pressed the title didn't mean the item there.
    const bool isOnTitle = isOfOpening && !IsPopUp() && IsInside(where, m_launch);
    if (StaysOpen() && (wasShort || isOnTitle)) return;
    BaseMenu* const menu = MenuAt(where);
    if (menu && IsOnScrollBar(*menu, where)) return;
    if (menu) Move(event);
    if (!IsOpen()) return;
    const int32_t item = m_active->lastItem;
    // A menu at the edge of the screen comes under the mouse: a click there doesn't mean the item, unless it is the
    // present value of a ring.
    const bool isUnmeant = isOfOpening && item != m_initialItem && WIsWherePressed(where);
    if (menu == m_active && item == kExpandRow) return m_active->ExpandMenu();
    if (menu == m_active && OpensSubMenu(item)) {  // a click opens the submenu at once
        if (m_active->subTrack != m_active->At(item)->GetSubMenu()) {
            WEvent open = Request(weMenuKey, *m_active);
            MenuEventOf(open).item = item;
            MenuEventOf(open).virtualKey = vkRight;
            SendToMenu(m_active, &open);
        }
        if (StaysOpen()) return;
    } else if (menu == m_active && item > 0 && m_active->enabled && !isUnmeant &&
               (m_active->ShowsLastItemEnabled() || gMenuManager.allowDisabled)) {
        if (gMenuSettings.abbreviates && gMenuSettings.promotes && !m_active->CanOpenFromLink())
            m_active->MarkItemUsed(item);
        return Choose(m_active->menuID, item);
    }
    if (!StaysOpen()) End();
}

void Tracker::Move(const WEvent& event) {
    const Point where = event.input.globalWhere;
    BaseMenu* const menu = MenuAt(where);
    if (IsOnOtherTitle(where)) {
        m_result.toOtherTitle = true;
        return End();
    }
    if (menu) m_state = State::kByMouse;
    if (menu && IsOnScrollBar(*menu, where)) return;
    // Keeps the present value of a ring highlighted.
    if ((m_initialItem || m_active->hasScrollBar) && m_state == State::kOpened) return;
    if (menu && menu->subTrack && m_corridor.Holds(where)) return;
    if (menu && menu != m_active) Activate(menu);
    // While the mouse is outside, the item whose submenu is open stays highlighted.
    const bool isOverOwner = m_active->subTrack && (!menu || IsInside(where, m_active->subTrack->launchRect));
    Ask(where, isOverOwner);
    if (isOverOwner && menu && m_active && m_active->subTrack && m_active->subTrack->window) {
        Rect r;
        WGetContentRect(m_active->subTrack->window, &r);
        m_corridor.Start(where, r);
    }
}

// A click that only closes the menu isn't passed to the panel from which it was opened.
void Tracker::PassOutsideClick() const {
    if (m_outside && (m_outside->input.target != WActiveDocWind(0) || IsForPanel(m_outside->input.globalWhere)))
        PassClickToWindow(&*m_outside, false, true);
}

// Makes another menu active, to which the mouse has moved. The submenu that it has left stays open for a while.
void Tracker::Activate(BaseMenu* menu) {
    m_active->UnhiliteItem();
    m_corridor.Stop();
    m_active = menu;
    m_left.ReturnTo(menu);
}

void Tracker::Ask(Point global, bool isOverOwner) {
    if (!m_active->enabled || !m_active->window) return;
    WEvent event;
    SendMenuTrackRequest(&event, m_active->window, global, isOverOwner, m_active->lastItem);
    if (!IsOpen()) return;
    const MenuTrackEvent& answer = MenuTrackOf(event);
    if (answer.item == kOpenedSubMenu) return m_left.Return();
    if (answer.item < 0 && answer.item > kDownArrowRow) return;
    m_active->lastItem = answer.item;
    m_active->lastItemEnabled = answer.canChoose;
    int32_t owner = 0;
    if (!m_active->subTrack || !MenuFindSubMenuItemPos(m_active, m_active->subTrack, &owner)) return;
    if (answer.item == owner)
        m_left.Return();
    else
        m_left.Leave(m_active);
}
bool Tracker::OpensSubMenu(int32_t item) const {
    const BaseMenuItem* const its = m_active->enabled ? m_active->At(item) : nullptr;
    return its && its->GetSubMenu() && its->IsSelectable();
}

// The keys.

void Tracker::Key(const WEvent& event) {
    const bool isOfBar = event.input.virtualKey == vkPopupMenuBar || event.input.virtualKey == vkF10;
    if (isOfBar && !(event.input.modifiers & ~uint32_t{kCapsLockModifier})) return End();
    const bool isSide = event.input.virtualKey == vkLeft || event.input.virtualKey == vkRight;
    if (isSide && m_active->hasScrollBar && !m_active->AcceptsSideArrows()) return;
    m_state = State::kByKeys;
    m_left.Return();
    m_corridor.Stop();
    if (BaseMenu* const open = Innermost(m_active); open != m_active && open->lastItem > 0) m_active = open;
    if (m_active->lastItem < 0 || m_active->lastItem > m_active->Count()) m_active->lastItem = 0;
    if (!m_active->lastItem && m_active == m_root) m_active->lastItem = m_initialItem;  // the mouse has left the menu
    WEvent request = Request(weMenuKey, *m_active);
    MenuEventOf(request).item = m_active->lastItem;
    MenuEventOf(request).modifiers = event.input.modifiers;
    MenuEventOf(request).character = event.input.character;
    MenuEventOf(request).virtualKey = event.input.virtualKey;
    if (const auto* const list = dynamic_cast<const ListMenu*>(m_active.Get()))
        if (const uint32_t mnemonic = list->MnemonicOf(event.input)) MenuEventOf(request).character = mnemonic;
    SendToMenu(m_active, &request);
    if (!IsOpen()) return;
    const auto item = static_cast<int32_t>(MenuEventOf(request).item);
    if (MenuEventOf(request).menuID) return Choose(MenuEventOf(request).menuID, item);
    switch (item) {
        case kOpenedSubMenu:
            return EnterSubMenu();
        case kNextTitle:
        case kPreviousMenu:
        case kCancelMenu:
            return Back(item);
        default:
            m_active->lastItem = item;
    }
}

void Tracker::EnterSubMenu() {
    m_active = Innermost(m_active);
    m_state = State::kByKeys;
    WEvent first = Request(weMenuKey, *m_active);
    MenuEventOf(first).virtualKey = vkDown;
    SendToMenu(m_active, &first);
    if (m_active && MenuEventOf(first).item >= 0) m_active->lastItem = static_cast<int32_t>(MenuEventOf(first).item);
}

// Closes the innermost submenu, or for kNextTitle all of them. If a bar's pull-down would close, the bar handles the
// key.
void Tracker::Back(int32_t code) {
    BaseMenu* last = nullptr;
    for (BaseMenu* menu = m_root; menu && menu->subTrack; menu = menu->subTrack) last = menu;
    if (code == kNextTitle) last = m_root;
    if (!last) return End();
    if (last == m_root && !IsPopUp()) {
        m_result.code = code;
        return End();
    }
    CloseSubMenu(last);
    m_active = last;
}

// Prepares the windows for a choice. However that ends, the menus are closed and the mouse is released.
class TrackingScope {
public:
    TrackingScope(Tracker* tracker, WindHandle window) : m_setup(PortWindow() ? PortWindow() : window) {
        WEndTrack();
        WStartTrack(0);
        WKeepPointer(window);
        WMenuBarState();  // also hides a tip, which could cover the menu
        gTracker = tracker;
        ForgetTypeAhead();
    }
    ~TrackingScope() {
        gTracker = nullptr;
        WKeepPointer(nullptr);
        WEndTrack();
    }
    TrackingScope(const TrackingScope&) = delete;
    TrackingScope& operator=(const TrackingScope&) = delete;

private:
    const WSetupScope m_setup;
};

}  // namespace

bool IsMenuTracked() {
    return gTracker;
}
void StopMenuTracking() {
    if (gTracker) gTracker->Abort();
}
void MenuGoesOrChanges(const BaseMenu* menu) {
    if (gTracker && gTracker->Shows(menu)) gTracker->Abort();
}
bool MenusAbbreviated() {
    return gMenuSettings.abbreviates && gMenusAbbreviated;
}

PullDown TrackPullDown(BaseMenu* bar, const Rect& title, bool byKeys) {
    Tracker tracker(bar, title, byKeys ? Tracker::Mode::kPullDownByKeys : Tracker::Mode::kPullDown);
    const MenuLink held(bar);
    PullDown result;
    {
        const TrackingScope tracking(&tracker, bar->window);
        result = tracker.Run(0);
    }
    if (held) CloseSubMenu(bar);
    tracker.PassOutsideClick();
    return result;
}

namespace {

// Restores the settings of a menu that a pop-up changes while it is open.
class PopUpScope {
public:
    explicit PopUpScope(BaseMenu* menu)
        : m_menu(menu), m_hasScrollBar(menu->hasScrollBar), m_width(menu->coerceWidth), m_height(menu->coerceHeight) {
        menu->inTracking = true;
        menu->onLeftSide = false;
    }
    ~PopUpScope() {
        if (!m_menu) return;
        CloseMenuChain(m_menu, nullptr);
        m_menu->inTracking = false;
        m_menu->hasScrollBar = m_hasScrollBar;
        m_menu->coerceWidth = m_width;
        m_menu->coerceHeight = m_height;
    }
    PopUpScope(const PopUpScope&) = delete;
    PopUpScope& operator=(const PopUpScope&) = delete;

private:
    const MenuLink m_menu;
    const bool m_hasScrollBar;
    const int32_t m_width, m_height;
};

}  // namespace

bool MenuPopUpInRect(BaseMenu* menu, const Rect* r, int32_t* menuID, int32_t* item, int32_t placement,
                     int32_t initialItem, bool limitHeight) {
    if (menuID) *menuID = 0;
    if (item) *item = 0;
    if (!menu || !menu->Count() || !WStartUserInterface()) return false;
    if (gTracker || menu->window) {  // only one menu can be open at a time
        StopMenuTracking();
        return false;
    }
    const WindHandle port = PortWindow();
    const Rect launch = port ? WToGlobal(port, WRectFromPort(port, r)) : *r;
    Rect screen, place;
    WGetScreenRect({launch.top, launch.left}, &screen);
    const PointerShapeScope arrow;
    Tracker tracker(menu, launch, Tracker::Mode::kPopUp);
    PullDown chosen;
    {
        const PopUpScope popUp(menu);
        gMenusAbbreviated = gMenuSettings.abbreviates;
        int32_t most = 0;
        if (limitHeight && menu->LimitHeight(&most)) {
            menu->coerceWidth = 0;
            menu->coerceHeight = most;
            menu->hasScrollBar = true;
        }
        initialItem = std::clamp(initialItem, 0, menu->Count());
        menu->CalcMenuDimensions(&screen);
        menu->PlaceMenu(launch, placement ? placement : int32_t{kMenuAtCorner}, screen, &place, initialItem, false);
        menu->launchRect = {};
        menu->CreateMenuWindow(place);
        if (!menu->window) return false;
        const TrackingScope tracking(&tracker, menu->window);
        chosen = tracker.Run(initialItem);
    }
    tracker.PassOutsideClick();
    const bool isChosen = chosen.menuID && chosen.item;
    if (menuID) *menuID = isChosen ? chosen.menuID : 0;
    if (item) *item = isChosen ? chosen.item : 0;
    return isChosen;
}
bool MenuPopUpAtPoint(BaseMenu* menu, Point where, int32_t* menuID, int32_t* item, bool limitHeight,
                      int32_t initialItem) {
    const Rect r = {where.v, where.h, where.v, where.h};
    return MenuPopUpInRect(menu, &r, menuID, item, 0, initialItem, limitHeight);
}
bool MenuPopUp(BaseMenu* menu, Point where, int32_t* menuID, int32_t* item) {
    return MenuPopUpAtPoint(menu, where, menuID, item, false, 0);
}

void MenuTrackScrollBar(BaseMenu* menu, Point where, int32_t event) {
    constexpr uint32_t kRepeatMs = 50;
    if (!menu || !menu->window || menu->scMaxItem >= menu->Count()) return;
    const MenuLink held(menu);
    const HeldWindow window(menu->window);
    const WSetupScope setup(window.Get());
    if (event == wePopupClick) event = weMouseDown;
    while (held && held->window == window.Get()) {
        Rect bar;
        menu->GetScrollRect(&bar);
        DInsetRect(&bar, 1, 1);
        const int32_t code = TrackSBarEvent(&bar, PackPoint(where), event, menu->scTopItem - 1, menu->scMaxItem,
                                            menu->CellsToScroll(), nullptr, nullptr, 1, 0, 1);
        if (!code) return;
        menu->ScrollBy(code);
        WEvent more;
        WGetTrackEvent(&more, kRepeatMs);
        if (more.what == weAbortTrack) StopMenuTracking();
        if (gTracker && gTracker->IsAborted()) return;
        event = more.what;
        where = more.input.globalWhere;
        if (held && held->window) WGlobalToLocal(held->window, &where);
    }
}
