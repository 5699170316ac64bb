#include "menus/BaseMenu.h"

#include <algorithm>

#include "QXManager/Fonts.h"
#include "QXManager/ScrollBars.h"
#include "menus/MenusPriv.h"
#include "mgcore/DebugStream.h"
#include "qxrt/Strings.h"
#include "windows/EventQueue.h"
#include "windows/Windows.h"

static std::string WithLength(ConstPStr text) {
    return text ? std::string(reinterpret_cast<const char*>(text), text[0] + size_t{1}) : std::string(1, 0);
}

BaseMenu::BaseMenu(ConstPStr menuTitle, int32_t id) : title(WithLength(menuTitle)), menuID(id), itemMenuID(id) {
    SetFont(MenuFont());
}
BaseMenu::BaseMenu(const BaseMenu& other, int32_t id)
    : title(other.title),
      menuID(id),
      itemMenuID(other.itemMenuID),
      bounds(other.bounds),
      minWidth(other.minWidth),
      coerceWidth(other.coerceWidth),
      coerceHeight(other.coerceHeight),
      iconSize(other.iconSize),
      parent(other.parent),
      scMaxItem(other.scMaxItem),
      scTopItem(other.scTopItem),
      lastItem(other.lastItem),
      enabled(other.enabled),
      hasScrollBar(other.hasScrollBar),
      lastItemEnabled(other.lastItemEnabled),
      onLeftSide(other.onLeftSide),
      flagBit5(other.flagBit5),
      flagBit6(other.flagBit6),
      stopsAtEnds(other.stopsAtEnds),
      launchRect(other.launchRect) {
    std::copy(std::begin(other.userData), std::end(other.userData), userData);
    SetFont(other.font);
    items.reserve(other.items.size());
    for (const auto& item : other.items) {
        items.emplace_back(item ? item->Clone() : nullptr);
        if (item) items.back()->SetMenu(this);
    }
}
BaseMenu::~BaseMenu() {
    if (data) DbgMsg(kDWarnInternal) << "Menu still contains custom data - did it get cleaned up properly?";
    MenuGoesOrChanges(this);
    gMenuManager.OnMenuDestroyed(this);
    CloseMenuChain(this, nullptr);
    if (TIsValidFont(font)) TDisposeFont(font);
    items.clear();
    while (m_links) m_links->Set(nullptr);
}

void BaseMenu::SetFont(int32_t newFont) {
    constexpr int32_t kHighest = 48;
    if (newFont == font) return;
    const int32_t old = font;
    const bool exists = TIsValidFont(newFont), isLarge = exists && GetMenuFontHeight(newFont) > kHighest;
    font = !exists ? -1 : isLarge ? TModifyFont(newFont, nullptr, kHighest, 0, 0, kChangeSize) : TRetainFont(newFont);
    fontHeight = exists ? GetMenuFontHeight(font) : 0;
    if (TIsValidFont(old)) TDisposeFont(old);
    bounds = {};
}
void BaseMenu::ItemsChanged() {
    bounds = {};
    MenuGoesOrChanges(this);
}

// Descriptions of open menus, for debugging.

void BaseMenu::Dump(DebugStream& out) const {
    out << "Menu title: " << (title.size() > 1 ? title.data() + 1 : "<none>") << ", numItems: " << Count();
}
void BaseMenu::DumpFields(DebugStream& out) const {
    const auto rect = [&](const char* name, const Rect& r) {
        out << name << r.top << " " << r.left << " " << r.bottom << " " << r.right << "\n";
    };
    const auto numbers = [&](std::initializer_list<std::pair<const char*, int32_t>> all) {
        for (const auto& [name, value] : all) out << name << "=" << value << "\n";
    };
    out << "data=" << data << "\nprivate=" << static_cast<const void*>(&items) << "\n";
    rect("bounds=", bounds);
    numbers({{"minWidth", minWidth},
             {"coerceWidth", coerceWidth},
             {"coerceHeight", coerceHeight},
             {"font", font},
             {"fontHeight", fontHeight}});
    out << "[WINDOW] " << static_cast<const void*>(window) << "\n";
    numbers({{"numItems", Count()}, {"menuId", menuID}});
    rect("launchRect=", launchRect);
    numbers({{"enabled", enabled}});
    out << "[MENU] " << static_cast<const void*>(subTrack.Get()) << "  subTrack\n[MENU] "
        << static_cast<const void*>(parent.Get()) << "  parent\n";
    numbers({{"scMaxItem", scMaxItem},
             {"scTopItem", scTopItem},
             {"lastItem", lastItem},
             {"lastItemEnabled", ShowsLastItemEnabled()},
             {"onLeftSide", onLeftSide},
             {"isBar", IsBar()}});
    out << "title=" << title.data() + 1 << "\n";
}

// The layout.

// A menu may have been made before the display was opened, on which its font depends.
void BaseMenu::CalcMenuDimensions(const Rect* screen) {
    if (!TIsValidFont(font)) SetFont(MenuFont());
    CalcSize(screen);
    if (coerceWidth) bounds.right = static_cast<int16_t>(bounds.left + coerceWidth);
    if (coerceHeight) bounds.bottom = static_cast<int16_t>(bounds.top + coerceHeight);
}
void BaseMenu::EnsureLayout() {
    if (DEmptyRect(&bounds)) CalcMenuDimensions(nullptr);
}
int32_t BaseMenu::GetItemsHeight(MenuItemRef first, int32_t count) {
    int32_t from = ItemRefToPos(first);
    if (from < 1 || from > Count()) from = 1;
    const int32_t end = count < 1 || count > Count() - from + 1 ? Count() + 1 : from + count;
    int32_t height = 2 * kFrameInset + 2;
    for (int32_t i = from; i < end; i++)
        if (const BaseMenuItem* const item = At(i); item && item->IsVisible()) height += item->GetHeight();
    return height;
}
void BaseMenu::GetScrollRect(Rect* out) const {
    *out = {};
    if (!hasScrollBar) return;
    *out = bounds;
    out->left = static_cast<int16_t>(out->right - gScrollBarSizes.h);
}

bool BaseMenu::SetTopItem(int32_t position) {
    if (position == scTopItem) return false;
    scTopItem = position;
    if (!window) return true;
    WInvalRect(window, &bounds);
    WUpdate(window);
    return true;
}
bool BaseMenu::ScrollBy(int32_t code) {
    const int32_t step = ItemsPerRow(), last = std::max(CellsToScroll() - scMaxItem, 0);
    int32_t next = scTopItem - 1;
    if (code < 0) next = code & 0x3FFFFFFF;
    if (code == 2 || code == 3) next += code == 3 ? step : -step;
    if (code == 6 || code == 7) next += code == 7 ? scMaxItem : -scMaxItem;
    return SetTopItem(std::clamp(next / step * step, 0, last) + 1);
}

// Opens the menu to the left when there is no room on the right.
static void PlaceBesideLaunchRect(Rect* r, const Rect& screen) {
    constexpr int32_t kMargin = 4;
    int32_t move = screen.right - (r->right + kMargin);
    if (move > 0) {
        move = std::max(0, screen.left + kMargin - r->left);
    } else if (gMenuSettings.hotMenus) {
        move = -2 - RectWidth(r);
    }
    move = std::max(std::min(move, screen.right - r->right), screen.left - r->left);
    DOffsetRect(r, move, 0);
}
void BaseMenu::PlaceMenu(const Rect& launch, int32_t placement, const Rect& screen, Rect* out, int32_t, bool) {
    scMaxItem = Count();
    scTopItem = 1;
    *out = bounds;
    if (hasScrollBar) {
        DOffsetRect(out, launch.left - kFrameInset / 2, launch.bottom);
    } else {
        const bool isBeside = placement == kMenuBeside || placement == kMenuBesideItem;
        DOffsetRect(out, isBeside ? launch.right : launch.left, placement == kMenuBelow ? launch.bottom : launch.top);
    }
    PlaceBesideLaunchRect(out, screen);
}
void BaseMenu::FitVertically(const Rect& screen, Rect* place) {
    constexpr int32_t kMargin = 4;
    const int32_t over = place->bottom + kMargin - screen.bottom, height = RectHeight(place);
    const bool hasRoomAbove = place->top - height - kMargin > screen.top;
    const int32_t move = over < 0 ? 0 : hasRoomAbove ? -height : -over;
    DOffsetRect(place, 0, std::max(move, screen.top - place->top));
}

// The window.

static int32_t HandleMenuWindow(WEvent* event, uint64_t refCon, Wind_t*) {
    auto* const menu = reinterpret_cast<BaseMenu*>(refCon);
    if (!menu) return 0;
    if (event->what != weWindDestroy) return menu->HandleWindowEvent(event);
    menu->window = nullptr;  // the window is being closed by somebody else
    menu->ownsWindow = false;
    MenuGoesOrChanges(menu);
    return 0;
}
void BaseMenu::CreateMenuWindow(const Rect& global) {
    constexpr uint32_t kMenuWindow = kModalStyle | kFloaterStyle;
    Rect r = global;
    DOffsetRect(&r, 0, -2);
    const auto* const name = reinterpret_cast<ConstPStr>(title.size() > 1 ? title.data() : "\12\tAnon Menu");
    lastItem = 0;
    lastItemEnabled = false;
    window = WCreateEx(kMenuWindow, name, HandleMenuWindow, &r, 0, 0, reinterpret_cast<uint64_t>(this), 0);
    ownsWindow = window;
    if (window) WShowEx(window, 0);  // the keyboard focus stays where it is
}

uint32_t BaseMenu::GetForeColor() const {
    return IsBar() ? gMenuSettings.barText : gMenuSettings.text;
}
uint32_t BaseMenu::GetFillColors(uint32_t* back, bool) const {
    if (back) *back = gMenuManager.backColor;
    return IsBar() ? gMenuSettings.barFill : gMenuSettings.fill;
}
void BaseMenu::EraseBackground(const Rect* r, bool highlighted) {
    uint32_t back = 0;
    const uint32_t fill = GetFillColors(&back, highlighted);
    DSelectNormPen(fill, back);
    DPaintRect(r ? r : &bounds);
}
int32_t BaseMenu::DrawFrame(const Rect& r, bool plain) {
    constexpr uint32_t kEdge = 0x1000005;
    if (!plain && NeedsScrollBar()) {
        DSelectNormPen(kEdge, 0);
        DFrameRect(&r);
        return 1;
    }
    DrawFrameStyle(&r, kRaisedFrame);
    return 2;
}
int32_t BaseMenu::UnhiliteItem() {
    lastItem = 0;
    return 0;
}
