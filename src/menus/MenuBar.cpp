// Bars of titles. A title opens a pull-down menu, or is a command itself. While the bar is being used, the mouse and
// the arrow keys go from title to title.
#include <algorithm>

#include "QXManager/Colors.h"
#include "QXManager/Fonts.h"
#include "menus/MenusPriv.h"
#include "mgcore/DebugStream.h"
#include "windows/EventQueue.h"
#include "windows/Input.h"
#include "windows/TrackingLoop.h"
#include "windows/Windows.h"

namespace {

constexpr int32_t kMaxNumMenuBarItems = 50;
constexpr uint32_t kLight = kNoColor + 4, kGray = kNoColor + 5;
constexpr uint32_t kIdleMs = 50;

class TrackingScope {  // gets the events while no menu is open
public:
    explicit TrackingScope(BaseMenu* bar) : m_bar(bar), m_panel(bar->window) {
        WEndTrack();
        WStartTrack(0);
        WKeepPointer(bar->window);
    }
    ~TrackingScope() {
        WKeepPointer(nullptr);
        WEndTrack();
    }
    TrackingScope(const TrackingScope&) = delete;
    TrackingScope& operator=(const TrackingScope&) = delete;
    bool NextEvent(WEvent* event) const {  // false when the bar or its panel no longer exists
        WGetTrackEvent(event, kIdleMs);
        return m_bar && !m_panel.IsGone();
    }

private:
    const MenuLink m_bar;
    const HeldWindow m_panel;
};

// Marks the bar as being used, in the window of its panel.
class BarScope {
public:
    explicit BarScope(MenuBar* bar) : m_bar(bar), m_window(bar->window), m_panel(gCurWind) {
        gBarsTracked++;
        gOpenedBy = {};
        bar->window = gCurWind;
        bar->inTracking = true;
        gMenusAbbreviated = gMenuSettings.abbreviates;
    }
    ~BarScope() {
        gBarsTracked--;
        if (!m_bar) return;
        m_bar->window = m_window;
        m_bar->inTracking = false;
    }
    BarScope(const BarScope&) = delete;
    BarScope& operator=(const BarScope&) = delete;
    bool IsGone() const { return !m_bar || m_panel.IsGone(); }  // true when the bar or its panel no longer exists

private:
    const MenuLink m_bar;
    const WindHandle m_window;
    const HeldWindow m_panel;
};

}  // namespace

// Layout: the width of a title is that of its name and a gap. positions: where each title begins, and where the last
// one ends.

void MenuBar::GetTitlePositions(std::vector<int32_t>* out) const {
    Point32 gap = {};
    TMeasureText(reinterpret_cast<const uint8_t*>("W"), 1, font, &gap);
    if (Count() > kMaxNumMenuBarItems) DbgMsg(kDWarnInternal) << "Menu contains more than kMaxNumMenuBarItems items.";
    out->assign(1, bounds.left);
    for (int32_t i = 1; i <= std::min(Count(), kMaxNumMenuBarItems); i++) {
        const auto* const item = static_cast<const ListMenuItem*>(At(i));
        out->push_back(out->back() + (item ? item->TextWidth(font) + std::max(gap.h, 6) : 0));
    }
}
int32_t MenuBar::TitleAt(Point where) const {
    if (!DPtInRect(PackPoint(where), &bounds)) return 0;
    std::vector<int32_t> positions;
    GetTitlePositions(&positions);
    const auto end = std::lower_bound(positions.begin() + 1, positions.end(), where.h);
    return end == positions.end() ? 0 : static_cast<int32_t>(end - positions.begin());
}
int32_t MenuBar::TitleAtPoint(Point global) const {
    if (window) WGlobalToLocal(window, &global);
    return TitleAt(global);
}
int32_t MenuBar::GetItemsHeight(MenuItemRef, int32_t) {
    return gMenuManager.GetItemHeight();
}
void MenuBar::CalcSize(const Rect*) {
    bounds = {};
    std::vector<int32_t> positions;
    GetTitlePositions(&positions);
    DSetRect(&bounds, 0, 0, positions.back(), GetItemsHeight(0, 0));
}
void MenuBar::GetItemRect(int32_t position, Rect* out) {
    std::vector<int32_t> positions;
    GetTitlePositions(&positions);
    if (position < 1 || position >= static_cast<int32_t>(positions.size())) return;
    const auto i = static_cast<size_t>(position);
    // Ends above the bar's lower edge.
    DSetRect(out, positions[i - 1], bounds.top + 1, positions[i], bounds.bottom - 2);
}
void MenuBar::SetLayout(const Rect& r) {
    if (!TIsValidFont(font)) SetFont(MenuFont());
    bounds = r;
}

// Drawing.

void MenuBar::DrawTitle(int32_t position, uint32_t look) {
    BaseMenuItem* const item = At(position);
    Rect r = {};
    GetItemRect(position, &r);
    if (!item || DEmptyRect(&r)) return;
    WClipSave clip;
    WLimitClip(&bounds, &clip);
    item->Draw(&r, look);
    WRestoreClip(&clip);
}
void MenuBar::DrawBar(const Rect& r, int32_t highlighted) {
    // The title of the open menu stays highlighted. Windows may share a bar, but it is open in one of them.
    if (!highlighted && window == gCurWind) MenuFindSubMenuItemPos(this, subTrack, &highlighted);
    if (DEmptyRect(&r) || highlighted < 0 || highlighted > Count()) return;
    SetLayout(r);
    EraseBackground(nullptr);
    for (const auto& [v, color] : {std::pair{r.bottom - 1, kLight}, std::pair{r.bottom - 2, kGray}}) {
        DSelectNormPen(color, 0);
        DMoveTo(r.left, v);
        DLineTo(r.right - 1, v);
    }
    for (int32_t i = 1; i <= std::min(Count(), kMaxNumMenuBarItems); i++)
        DrawTitle(i, i == highlighted && At(i) && At(i)->IsEnabled() ? kLookHighlighted : 0u);
}

// Using the bar.

int32_t MenuBar::Choose(int32_t title, int32_t* chosenMenu, int32_t* chosenItem) const {
    const BaseMenuItem* const item = At(title);
    const bool canBe = item && item->IsEnabled() && !item->GetSubMenu();
    *chosenMenu = canBe ? menuID : 0;
    *chosenItem = canBe ? title : 0;
    return 0;
}
// Tracks a title that is a command. It is chosen when the mouse button is released over it, or by Enter.
int32_t MenuBar::TrackCommand(int32_t title, int32_t* chosenMenu, int32_t* chosenItem) {
    const TrackingScope tracking(this);
    for (WEvent event; tracking.NextEvent(&event);) {
        switch (event.what) {
            case weAbortTrack:
                *chosenMenu = 0;
                return 0;
            case weMouseUp:
                *chosenMenu = 0;
                return TitleAtPoint(event.input.globalWhere) == title ? Choose(title, chosenMenu, chosenItem) : 0;
            case weMouseMove:
                if (TitleAtPoint(event.input.globalWhere) != title) return 0;
                break;
            case weKey:
                if (event.input.virtualKey == vkLeft) return kPreviousMenu;
                if (event.input.virtualKey == vkRight) return kNextTitle;
                if (event.input.virtualKey == vkEscape) return kCancelMenu;
                if (event.input.virtualKey != vkReturn && event.input.virtualKey != vkEnter) break;
                return Choose(title, chosenMenu, chosenItem);
            default:
                break;
        }
    }
    *chosenMenu = 0;
    return 0;
}

// Waits until the mouse is over a title; 0 when the user cancels.
int32_t MenuBar::WaitForTitle() {
    Point where;
    WGetLastMousePoint(&where);
    if (const int32_t title = TitleAtPoint(where)) return title;
    const TrackingScope tracking(this);
    for (WEvent event; tracking.NextEvent(&event);) {
        if (event.what == weAbortTrack || event.what == weMouseUp || event.what == weMouseDown) return 0;
        if (event.what == weKey && event.input.virtualKey == vkEscape) return 0;
        if (event.what != weMouseMove) continue;
        if (const int32_t title = TitleAtPoint(event.input.globalWhere)) return title;
    }
    return 0;
}

bool MenuBar::TrackBar(int32_t title, How how, int32_t* chosenMenu, int32_t* chosenItem) {
    if (gBarsTracked) DbgMsg(kDWarnInternal) << "A menu bar is in use while another one is.";
    const BarScope bar(this);
    while (title) {
        *chosenMenu = -1;
        *chosenItem = 0;
        const BaseMenuItem* const item = At(title);
        const bool isEnabled = item && item->IsEnabled();
        BaseMenu* submenu = item ? item->GetSubMenu() : nullptr;
        if (submenu && !isEnabled) return false;
        // An empty menu can't be opened, but the mouse may go on to other titles.
        if (submenu && !submenu->Count()) submenu = nullptr;
        DrawTitle(title, isEnabled ? kLookHighlighted | kLookOverOthers : uint32_t{kLookOverOthers});
        int32_t code = 0;
        if (submenu) {
            Rect r = {};
            GetItemRect(title, &r);
            OpenSubMenu(this, WToGlobal(window, r), submenu, true);
            // All points that TitleAt finds: on a panel without a frame, the mouse comes to rest at the bar's edge.
            DSetRect(&r, r.left, bounds.top, r.right + 1, bounds.bottom);
            const PullDown pullDown = TrackPullDown(this, WToGlobal(window, r), how == How::kKeys);
            if (bar.IsGone()) return false;
            code = pullDown.code;
            if (!code && !pullDown.toOtherTitle) *chosenMenu = pullDown.menuID;
            *chosenItem = pullDown.item;
        } else if (how == How::kClick) {
            code = Choose(title, chosenMenu, chosenItem);
        } else {
            code = TrackCommand(title, chosenMenu, chosenItem);
            if (bar.IsGone()) return false;
        }
        DrawTitle(title, kLookOverOthers);
        if (code == kCancelMenu) return false;
        if (!code && *chosenMenu >= 0) return *chosenItem;
        how = code ? How::kKeys : How::kMouse;
        title = code ? NextItemPosFromKey(title, code == kNextTitle ? vkRight : vkLeft) : WaitForTitle();
        if (bar.IsGone()) return false;
    }
    return false;
}

bool MenuBar::Select(const Rect& r, Point where, int32_t* chosenMenu, int32_t* chosenItem, uint64_t* itemID,
                     bool isReleased) {
    *chosenMenu = *chosenItem = 0;
    *itemID = 0;
    const PointerShapeScope arrow;
    const MenuLink held(this);
    if (DEmptyRect(&r)) {
        DbgMsg(kDWarn) << "Empty menu bar bounds.";
        return false;
    }
    SetLayout(r);
    const int32_t title = TitleAt(where);
    const bool isChosen = title && TrackBar(title, isReleased ? How::kClick : How::kMouse, chosenMenu, chosenItem);
    if (isChosen && held)
        *itemID = MenuGetItemIDAt(this, *chosenMenu, *chosenItem);
    else
        *chosenMenu = *chosenItem = 0;
    return isChosen && held;
}

// Follows the mouse and the keys along the titles until one is opened; 0 when none is. The caller gets the click.
int32_t MenuBar::Browse(int32_t title, WEvent* click) {
    const BarScope bar(this);
    const TrackingScope tracking(this);
    const auto leave = [&](int32_t decision) {
        DrawTitle(title, kLookOverOthers);
        return decision;
    };
    DrawTitle(title, kLookHighlighted | kLookOverOthers);
    for (WEvent event; tracking.NextEvent(&event);) {
        const uint16_t key = event.input.virtualKey;
        switch (event.what) {
            case weAbortTrack:
                return leave(0);
            case weMouseDown:
                if (TitleAtPoint(event.input.globalWhere)) *click = event;
                return leave(0);
            case weKey:
            case weKeyRepeat:
                break;
            default:
                continue;
        }
        if (key == vkEnter || key == vkReturn || key == vkUp || key == vkDown) return title;
        if (key == vkPopupMenuBar || key == vkF10 || key == vkEscape) return leave(0);
        if (key == vkLeft || key == vkRight) {
            const int32_t next = NextItemPosFromKey(title, key);
            leave(0);
            title = next;
            DrawTitle(title, kLookHighlighted | kLookOverOthers);
        } else if (key == vkAscii || key == vk2ByteChar || key == vk4ByteChar) {
            const int32_t next = FindItemByMnemonic(MnemonicOf(event.input));
            if (next) {
                leave(0);
                return next;
            }
            WBeep();
        }
    }
    return 0;
}
bool MenuBar::Keyboard(const Rect& r, uint32_t character, int32_t* chosenMenu, int32_t* chosenItem, uint64_t* itemID) {
    *chosenMenu = *chosenItem = 0;
    *itemID = 0;
    SetLayout(r);
    const MenuLink held(this);
    int32_t title = FindItemByMnemonic(character);
    if (!title && character) {
        WBeep();
        return false;
    }
    if (!title) {
        title = NextItemPosFromKey(0, vkRight);
        if (!title) return false;
        WEvent click = {};
        title = Browse(title, &click);
        if (held && click.what) {
            Point where = click.input.globalWhere;
            if (gCurWind) WGlobalToLocal(gCurWind, &where);
            return Select(r, where, chosenMenu, chosenItem, itemID);
        }
    }
    const bool isChosen = held && title && TrackBar(title, How::kKeys, chosenMenu, chosenItem);
    if (isChosen && held)
        *itemID = MenuGetItemIDAt(this, *chosenMenu, *chosenItem);
    else
        *chosenMenu = *chosenItem = 0;
    return isChosen && held;
}
