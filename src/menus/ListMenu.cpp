// Lists of rows: their size, their place on the screen, and their drawing. While a list is scrolled, all its rows have
// the same height, and arrows replace the first and last visible row, unless there is a scroll bar.
#include <algorithm>
#include <typeinfo>

#include "QXManager/Colors.h"
#include "QXManager/Fonts.h"
#include "QXManager/ScrollBars.h"
#include "QXManager/TextRecord.h"
#include "menus/MenusPriv.h"
#include "mgcore/DebugStream.h"
#include "qxrt/Images.h"
#include "windows/Windows.h"

namespace {

constexpr int32_t kEdge = kFrameInset + 1;  // the margin around the rows
int32_t gCheckMark;                         // an image that belongs to the caller

int32_t TextWidth(const char* text, int32_t length, int32_t font) {
    Point32 size = {};
    TMeasureText(reinterpret_cast<const uint8_t*>(text), length, font, &size);
    return size.h;
}
int32_t ShortcutWidth(const BaseMenuItem& item, int32_t font) {
    uint8_t text[256];
    ShortcutText(item.GetShortcut(), text, true);
    return TextWidth(reinterpret_cast<const char*>(text) + 1, text[0], font);
}
void SetHeight(Rect* r, int32_t height) {
    r->bottom = static_cast<int16_t>(r->top + height);
}

}  // namespace

ListMenu::ListMenu(ConstPStr menuTitle, int32_t id, uint32_t listFlags)
    : BaseMenu(menuTitle, id), m_listFlags(listFlags) {}
ListMenu::ListMenu(const ListMenu& other, int32_t id)
    : BaseMenu(other, id),
      m_listFlags(other.m_listFlags),
      m_shortcutLeft(other.m_shortcutLeft),
      m_shortcutRight(other.m_shortcutRight) {}
bool ListMenu::AcceptsItem(const BaseMenuItem& item) const {
    return typeid(item) == typeid(ListMenuItem);
}

void ListMenu::SetCheckMarkImage(int32_t image) {
    gCheckMark = image;
}
int32_t ListMenu::GetCheckMarkImage() {
    return gCheckMark;
}
int32_t ListMenu::GetCheckMarkWidth() {
    constexpr int32_t kStandard = 12;
    Rect r = {};
    return gCheckMark && IIsImageInUse(gCheckMark) && IGetRect(gCheckMark, &r) ? RectWidth(&r) : kStandard;
}

// The size.

int32_t ListMenu::GetRowHeight() const {
    return fontHeight + 2 * kMenuMargin;
}
int32_t ListMenu::HeightAt(int32_t position, bool uniform) const {
    const BaseMenuItem* const item = At(position);
    if (!item) return GetRowHeight();
    if ((!item->IsVisible() && !uniform) || item->IsRarelyUsed()) return 0;
    return uniform ? GetRowHeight() : item->GetHeight();
}
bool ListMenu::HasHiddenItems() const {
    return MenusAbbreviated() &&
           std::any_of(items.begin(), items.end(), [](const auto& item) { return item && item->IsRarelyUsed(); });
}

void ListMenu::CalcSize(const Rect* screen) {
    const int32_t markWidth = GetCheckMarkWidth();
    int32_t text = 0, shortcut = 0, height = 2 * kEdge + (ShowsTitle() ? GetRowHeight() : 0);
    bool hasSubMenus = false, anyHidden = false;
    for (const auto& item : items) {
        if (!item || !item->IsVisible()) continue;
        if (item->IsRarelyUsed()) {
            anyHidden = true;
            continue;
        }
        text = std::max(text, static_cast<const ListMenuItem&>(*item).TextWidth(font));
        height += item->GetHeight();
        hasSubMenus |= item->GetSubMenu() != nullptr;
        if (item->ShowsShortcut())
            shortcut = std::max({shortcut, ShortcutWidth(*item, font), TextWidth("WW", 2, font)});
    }
    const int32_t gap = std::max(TextWidth("W", 1, font), 6), arrow = (markWidth + 1) / 5 * 3;
    m_shortcutLeft = text + markWidth + 2 + kMenuMargin;
    int32_t width;
    if (shortcut) {
        m_shortcutLeft += gap;
        m_shortcutRight = m_shortcutLeft + shortcut + (hasSubMenus ? arrow : 0);
        width = shortcut + gap + text + markWidth + (hasSubMenus ? arrow : (markWidth + 1) / 5);
    } else {
        const int32_t extra = hasSubMenus ? arrow + 8 : markWidth + gap + 1;
        m_shortcutLeft = m_shortcutRight = m_shortcutLeft + extra;
        width = text + extra + (hasSubMenus ? markWidth : 0);
    }
    width += markWidth + 6 + (NeedsScrollBar() ? gScrollBarSizes.h : 0);
    if (anyHidden) height += GetRowHeight();
    Rect all;
    screen ? void(all = *screen) : WGetScreenRect({0, 0}, &all);
    DSetRect(&bounds, 0, 0, std::clamp(std::max(width, minWidth), 0, RectWidth(&all)),
             std::clamp(height, 0, RectHeight(&all)));
}

int32_t ListMenu::GetItemsHeight(MenuItemRef first, int32_t count) {
    int32_t from = first.position;
    if (from < 1 || from > Count()) from = 1;
    if (count < 1 || count > Count()) count = Count();
    const bool uniform = IsScrollable();
    int32_t height = 2 * kEdge + (ShowsTitle() ? GetRowHeight() : 0);
    for (int32_t i = from; i < from + count && i <= Count(); i++) height += HeightAt(i, uniform);
    return height;
}
int32_t ListMenu::RowsThatFit(int32_t height, int32_t first, bool uniform) const {
    int32_t rows = 0, used = 2 * kEdge + (ShowsTitle() ? GetRowHeight() : 0);
    uniform |= IsScrollable();
    for (int32_t i = std::max(first, 1); i <= Count(); i++, rows++) {
        const BaseMenuItem* const item = At(i);
        if (item && !item->IsVisible() && !uniform) continue;
        used += uniform || !item ? GetRowHeight() : item->GetHeight();
        if (used > height) break;
    }
    return std::max(rows, 1);
}
bool ListMenu::LimitHeight(int32_t* height) {
    Rect screen;
    WGetScreenRect({0, 0}, &screen);
    CalcMenuDimensions(nullptr);
    *height = Height();
    const int32_t most = RectHeight(&screen) / 2;
    if (*height <= most) return false;
    const bool before = hasScrollBar;
    hasScrollBar = true;
    *height = GetItemsHeight(1, RowsThatFit(most, 1, true));
    hasScrollBar = before;
    return true;
}

// The place on the screen.

void ListMenu::PlaceMenu(const Rect& launch, int32_t placement, const Rect& screen, Rect* out, int32_t initialItem,
                         bool below) {
    BaseMenu::PlaceMenu(launch, placement, screen, out, initialItem, below);
    if (hasScrollBar)
        PlaceWithScrollBar(launch, screen, out, initialItem);
    else if (initialItem >= 1)
        PlaceOverItem(launch, screen, out, initialItem, below);
    else
        PlaceAtLaunch(launch, placement, screen, out);
}

// Places the menu below the launch rectangle, or above it if there is more room.
void ListMenu::PlaceWithScrollBar(const Rect& launch, const Rect& screen, Rect* out, int32_t initialItem) {
    int32_t height = Height();
    const int32_t over = out->bottom - screen.bottom, underTop = screen.top - (launch.top - 1 - height);
    out->top = static_cast<int16_t>(launch.bottom - 1);
    if (over > 0 && underTop <= 0) {
        out->top = static_cast<int16_t>(launch.top - 1 - height);
    } else if (over > 0 && underTop < over) {
        out->top = static_cast<int16_t>(screen.top + GetRowHeight());
        height = launch.top - 1 - out->top;
    } else if (over > 0) {
        height = screen.bottom - out->top;
    }
    height = std::max(height, 2 * kEdge + GetRowHeight());
    out->top = static_cast<int16_t>(std::max(std::min<int32_t>(out->top, screen.bottom - height), int32_t{screen.top}));
    hasScrollBar = false;
    int32_t rows = RowsThatFit(height, 1, false);
    if (rows < Count()) {
        hasScrollBar = true;
        rows = RowsThatFit(height, 1, true);
    }
    scMaxItem = rows;
    scTopItem = std::clamp(initialItem - rows / 2, 1, std::max(Count() - rows + 1, 1));
    CalcMenuDimensions(&screen);
    SetHeight(&bounds, height);
    if (Width() > RectWidth(&screen)) bounds.right = static_cast<int16_t>(RectWidth(&screen) - 1);
    SetHeight(out, height);
    out->right = static_cast<int16_t>(out->left + Width());
    if (out->right > screen.right) DOffsetRect(out, screen.right - out->right, 0);
}

// Places the menu so that an item covers the launch rectangle. below: one row lower.
void ListMenu::PlaceOverItem(const Rect& launch, const Rect& screen, Rect* out, int32_t k, bool below) {
    const int32_t frame = 2 * kEdge, above = launch.top - screen.top, under = screen.bottom - launch.bottom;
    const auto limited = [&](int32_t room) {  // separators are as high as other rows when not all rows are visible
        return RowsThatFit(room, 1, RowsThatFit(room, 1, false) < Count());
    };
    int32_t rows = Count(), top = 1, height = Height(), v;
    k = std::min(k, Count());
    if (k != 1 && above < GetRowHeight() + frame) {
        rows = std::min(rows, limited(under - frame));
        top = k - 1;
        v = launch.bottom;
    } else if (k < Count() && under < GetRowHeight() + frame) {
        rows = std::min(rows, limited(above - frame));
        top = k + 2 - rows;
        v = INT32_MIN;
    } else {
        const int32_t room = RectHeight(&screen);
        if (room < height + frame) rows = std::min(rows, std::max(RowsThatFit(room - frame, 1, true) - 1, 1));
        if (rows < Count()) top = k - rows / 2;
        v = launch.top;
    }
    top = std::clamp(top, 1, std::max(Count() - rows + 1, 1));
    scMaxItem = rows;
    scTopItem = top;
    height = GetItemsHeight(top, rows);
    if (v == INT32_MIN) {
        v = launch.top - height;
    } else if (v == launch.top) {
        v += below ? GetItemsHeight(1, 1) : k > top ? frame - GetItemsHeight(top, k - top) : 0;
    }
    v = std::max(std::min(v, screen.bottom - height), int32_t{screen.top});
    out->top = static_cast<int16_t>(v);
    SetHeight(&bounds, height);
    SetHeight(out, height);
}

void ListMenu::PlaceAtLaunch(const Rect& launch, int32_t placement, const Rect& screen, Rect* out) {
    int32_t height = Height();
    int32_t below = screen.bottom - out->top;
    if (height > below) {
        if (placement != kMenuBeside && gMenusAbbreviated) {
            gMenusAbbreviated = false;  // it couldn't be expanded later, for lack of room
            CalcMenuDimensions(&screen);
            height = Height();
        }
        DOffsetRect(out, 0, -std::clamp(height - below, 0, std::max(out->top - screen.top, 0)));
        // If the menu fits above the launch rectangle, it doesn't cover that.
        if (!DEmptyRect(&launch) && placement == kMenuBelow && launch.top - screen.top >= height)
            out->top = static_cast<int16_t>(launch.top - height);
    }
    const int32_t rows =
        GetItemsHeight(1, Count()) > RectHeight(&screen) ? RowsThatFit(RectHeight(&screen), 1, true) : Count();
    scMaxItem = rows;
    if (rows < Count()) height = GetItemsHeight(1, rows);
    SetHeight(&bounds, height);
    SetHeight(out, height);
}

// The places of the rows.

Rect ListMenu::GetRowArea() const {
    Rect r = bounds;
    DInsetRect(&r, kEdge, kEdge);
    if (NeedsScrollBar()) r.right = static_cast<int16_t>(r.right - gScrollBarSizes.h);
    if (ShowsTitle()) r.top = static_cast<int16_t>(r.top + GetRowHeight());
    return r;
}
void ListMenu::GetItemRect(int32_t position, Rect* out) {
    if (position < 1 || position > Count()) return;
    EnsureLayout();
    *out = GetRowArea();
    const bool uniform = IsScrollable();
    for (int32_t i = std::max(scTopItem, 1); i < position; i++)
        out->top = static_cast<int16_t>(std::min<int32_t>(out->top + HeightAt(i, uniform), INT16_MAX));
    SetHeight(out, HeightAt(position, uniform));
}
int32_t ListMenu::ItemAtY(int32_t y) const {
    const bool uniform = IsScrollable();
    int32_t bottom = 0;
    for (int32_t i = std::max(scTopItem, 1); i <= LastVisible(); i++)
        if ((bottom += HeightAt(i, uniform)) > y) return i;
    return y < bottom + GetRowHeight() && HasHiddenItems() ? Count() + 1 : 0;
}

// Drawing.

uint32_t ListMenu::GetFillColors(uint32_t* back, bool highlighted) const {
    constexpr uint32_t kHighlight = kNoColor + 8;
    const uint32_t fill = BaseMenu::GetFillColors(back, highlighted);
    if (highlighted && back) *back = 0;
    return highlighted ? kHighlight : fill;
}
bool ListMenu::IsDrawnHighlighted(int32_t position) const {
    const BaseMenuItem* const item = At(position);
    return item && ((enabled && item->IsEnabled()) || gMenuManager.allowDisabled);
}

void ListMenu::DrawTitleBar(const Rect& r) {
    constexpr uint32_t kTitle = kNoColor + 0x3A, kTitleFill = kNoColor + 0x38;
    if (title.size() < 2) return;
    DSelectNormPen(kTitleFill, 0xFFFFFF);
    DPaintRect(&r);
    const auto* const text = reinterpret_cast<const uint8_t*>(title.data());
    DDrawTextInRect(&r, kAlignCenter | kCenterVertically, text + 1, text[0], gStandardFonts.system,
                    kTitle | uint64_t{kNoColor} << 32, uint64_t{kNoColor} << 32);
}
void ListMenu::DrawRow(int32_t position, const Rect& r, uint32_t look) {
    if (position == scTopItem && CanScrollUp()) look = (look & kLookOverOthers) | kLookUpArrow;
    if (position == LastVisible() && CanScrollDown()) look = (look & kLookOverOthers) | kLookDownArrow;
    if (BaseMenuItem* const item = At(position))
        item->Draw(&r, look);
    else if (look & kLookOverOthers)
        EraseBackground(&r);
}
void ListMenu::Draw() {
    EnsureLayout();
    EraseBackground(nullptr);
    DrawFrame(bounds, false);
    Rect r = GetRowArea();
    if (ShowsTitle()) {
        Rect bar = r;
        bar.bottom = r.top;
        bar.top = static_cast<int16_t>(r.top - GetRowHeight());
        DrawTitleBar(bar);
    }
    const bool uniform = IsScrollable();
    for (int32_t i = std::max(scTopItem, 1); i <= LastVisible(); i++) {
        SetHeight(&r, HeightAt(i, uniform));
        if (!DEmptyRect(&r)) DrawRow(i, r, i == lastItem && IsDrawnHighlighted(i) ? kLookHighlighted : 0u);
        r.top = r.bottom;
    }
    if (HasHiddenItems()) {
        SetHeight(&r, GetRowHeight());
        DrawExpandRow(r, lastItem == kExpandRow && enabled, *this);
    }
    if (!NeedsScrollBar()) return;
    GetScrollRect(&r);
    DInsetRect(&r, 1, 1);
    DrawSBar(&r, scTopItem - 1, scMaxItem, Count(), nullptr, nullptr, 1, 0);
}

// Redraws the row that was highlighted, and the one that is highlighted now.
void ListMenu::RedrawRows(int32_t old, int32_t now) {
    if (!window || old == now) return;
    const WSetupScope setup(window);
    if (old == kExpandRow || now == kExpandRow) Draw();
    Rect r;
    for (const int32_t position : {old, now}) {
        if (position < std::max(scTopItem, 1) || position > LastVisible()) continue;
        GetItemRect(position, &r);
        const bool isHighlighted = position == now && IsDrawnHighlighted(position);
        if (!DEmptyRect(&r)) DrawRow(position, r, kLookOverOthers | (isHighlighted ? kLookHighlighted : 0u));
    }
}

void ListMenu::ScrollToItem(int32_t position) {
    if (position < 0 || position > Count() || !scMaxItem) return;
    const int32_t up = CanScrollUp(), down = CanScrollDown(), before = scTopItem;
    if (position < scTopItem + up)
        scTopItem = position - (position > 1 && !hasScrollBar);
    else if (position > LastVisible() - down)
        scTopItem = position - scMaxItem + 1 + (position < Count() && !hasScrollBar);
    scTopItem = std::clamp(scTopItem, 1, std::max(Count() - scMaxItem + 1, 1));
    if (scTopItem == before || !window) return;
    const WSetupScope setup(window);
    Draw();
}

// Rarely used items.

void ListMenu::ExpandMenu() {
    if (!gMenusAbbreviated) return;
    gMenusAbbreviated = false;
    const Rect before = bounds;
    CalcMenuDimensions(nullptr);
    if (!window) return;
    Rect content, screen;
    WGetContentRect(window, &content);
    WGetScreenRect({content.top, content.left}, &screen);
    content.right = static_cast<int16_t>(content.right + Width() - RectWidth(&before));
    content.bottom =
        static_cast<int16_t>(std::min<int32_t>(content.bottom + Height() - RectHeight(&before), screen.bottom));
    scMaxItem = RowsThatFit(RectHeight(&content), scTopItem, false);
    SetHeight(&bounds, RectHeight(&content));
    WSize(window, &content, 0, 0);
    WInvalRect(window, nullptr);
}
void ListMenu::MarkItemUsed(int32_t position) {
    BaseMenu* menu = this;
    if (position < 0 && (!MenuResolveLinkedItem(this, -position, &menu, &position) || !menu)) {
        DbgMsg(kDWarn) << "Link found but no valid menu / item?";
        return;
    }
    BaseMenuItem* const item = menu->At(position);
    if (!item) return;
    const bool wasHidden = item->GetFlag(kItemRarelyUsed);
    item->SetFlag(kItemPromoted, true);
    item->SetRarelyUsed(false);
    if (wasHidden) MenuUpdateAdvancedSeparators(menu);
}
// When an item is chosen, the items through which its menu was opened are also marked as used.
bool ListMenu::CanOpenFromLink() {
    if (!gBarsTracked || !gOpenedBy.menu) return false;
    const BaseMenuItem* const item = gOpenedBy.menu->At(gOpenedBy.position);
    if (!item || item->GetSubMenu() != this) return false;
    gOpenedBy.menu->MarkItemUsed(gOpenedBy.position);
    return true;
}
bool ListMenu::ShowsLastItemEnabled() const {
    return lastItemEnabled && (!ShowsTitle() || lastItem);
}
