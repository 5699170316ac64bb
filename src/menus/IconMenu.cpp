#include "menus/IconMenu.h"

#include <algorithm>

#include "QXManager/Colors.h"
#include "QXManager/Fonts.h"
#include "QXManager/Rectangles.h"
#include "QXManager/TextRecord.h"
#include "menus/MenusPriv.h"
#include "mgcore/DebugStream.h"
#include "mgcore/QXExcept.h"
#include "mgcore/StringUtils.h"
#include "qxrt/Images.h"
#include "qxrt/Time.h"
#include "windows/EventQueue.h"
#include "windows/Input.h"
#include "windows/Windows.h"

namespace {

constexpr int32_t kLeastIcon = 32, kCellMargin = 16, kIconInset = 4, kLabelMargin = 28;
constexpr Rect kInsets = {4, 6, 8, 8};  // between the frame and the cells
constexpr uint32_t kBackground = 0xF8F8F8, kFrameColor = 0x100003F;
constexpr uint32_t kHoverMs = 400;  // before a submenu opens

int32_t LabelFont() {
    return gMenuSettings.labelFont >= 0 ? gMenuSettings.labelFont : gStandardFonts.application;
}
int32_t LabelHeight() {
    return 2 * GetMenuFontHeight(LabelFont());
}
int32_t TextWidth(int32_t font, const std::string& text) {
    Point32 size = {};
    TMeasureText(reinterpret_cast<const uint8_t*>(text.data()), int32_t(text.size()), font, &size);
    return size.h;
}
void Paint(const Rect& r, uint32_t color) {
    DSelectNormPen(color, 0);
    DPaintRect(&r);
}
void Frame(Rect r, int32_t grow, uint32_t color) {
    DInsetRect(&r, -grow, -grow);
    DSelectNormPen(color, 0);
    DFrameRect(&r);
}
void DrawText(const Rect& r, uint32_t flags, const std::string& text, int32_t font, uint32_t color) {
    DDrawTextInRect(&r, flags, reinterpret_cast<const uint8_t*>(text.data()), int32_t(text.size()), font,
                    color | uint64_t{kNoColor} << 32);
}
const IconMenuItem* AsIcon(const BaseMenuItem* item) {
    return static_cast<const IconMenuItem*>(item);  // a menu accepts no others
}
std::string NameOf(const BaseMenuItem* item) {
    return item && item->GetName() ? PStrToStdString(item->GetName()) : std::string();
}

}  // namespace

IconMenuItem::IconMenuItem(ConstPStr name, uint64_t itemID, int32_t image) : BaseMenuItem(name, itemID) {
    SetMark(uint32_t(image));
}
int32_t IconMenuItem::GetHeight() const {
    return GetMenu() ? std::max(int32_t(GetMenu()->iconSize), kLeastIcon) + 2 * kMenuMargin : 0;
}
void IconMenuItem::Draw(const Rect* r, uint32_t) {
    const ColorPair colors = fore | uint64_t{back} << 32;
    if (GetMark()) IDraw(int32_t(GetMark()), nullptr, r, colors, colors);
    if (IsChecked())
        for (const int32_t grow : {-1, 0, 1}) Frame(*r, grow, kFrameColor);
    if (!IsEnabled() && (GetMark() || IsChecked())) DHiliteRect(r, colors, colors);
}

IconMenu::IconMenu(ConstPStr menuTitle, int32_t id, int32_t columns, bool hasLabels)
    : BaseMenu(menuTitle, id), m_columns(columns), m_hasLabels(hasLabels) {}
IconMenu::IconMenu(const IconMenu& other, int32_t newMenuID)
    : BaseMenu(other, newMenuID), m_columns(other.m_columns), m_hasLabels(other.m_hasLabels) {}

bool IconMenu::AcceptsItem(const BaseMenuItem& item) const {
    return dynamic_cast<const IconMenuItem*>(&item);
}
int32_t IconMenu::ItemRefToPos(MenuItemRef ref) const {
    return ref.column < 1 ? ref.position : (ref.position - 1) * Columns() + ref.column;
}

// The layout.

int32_t IconMenu::Columns() const {
    return std::max(std::min(m_columns, Count()), 1);
}
int32_t IconMenu::Rows() const {
    return (Count() + Columns() - 1) / Columns();
}
int32_t IconMenu::IconSize() const {
    return std::max(int32_t(iconSize), kLeastIcon);
}
int32_t IconMenu::CellWidth() const {
    return IconSize() + kCellMargin + (m_hasLabels ? 2 * kLabelMargin : 0);
}
int32_t IconMenu::CellHeight() const {
    return IconSize() + kCellMargin + (m_hasLabels ? LabelHeight() : 0);
}
int32_t IconMenu::StripHeight() const {
    const bool hasNames =
        std::any_of(items.begin(), items.end(), [](const auto& item) { return item && item->HasName(); });
    return hasNames ? GetMenuFontHeight(MenuFont()) + 2 : 0;
}
void IconMenu::CalcSize(const Rect*) {
    int32_t widest = std::max(minWidth, TextWidth(MenuFont(), GetTitleText()));
    for (const auto& item : items) widest = std::max(widest, TextWidth(MenuFont(), NameOf(item.get())));
    const int32_t margins = kInsets.left + kInsets.right;
    const int32_t width = std::max(Columns() * CellWidth(), widest) + margins;
    bounds = {0, 0, int16_t(Rows() * CellHeight() + StripHeight() + kInsets.top + kInsets.bottom + 1), int16_t(width)};
}
void IconMenu::GetItemRect(int32_t position, Rect* out) {
    if (position < 1 || position > Count()) return;
    const int32_t row = (position - 1) / Columns(), column = (position - 1) % Columns();
    const int32_t top = kInsets.top + StripHeight() + row * CellHeight(), left = kInsets.left + column * CellWidth();
    *out = {int16_t(top), int16_t(left), int16_t(top + CellHeight()), int16_t(left + CellWidth())};
}
int32_t IconMenu::GetItemsHeight(MenuItemRef, int32_t count) {
    return (count + Columns() - 1) / Columns() * CellHeight();
}
Rect IconMenu::IconRect(int32_t position) const {
    Rect cell = {};
    const_cast<IconMenu*>(this)->GetItemRect(position, &cell);
    const int32_t left = cell.left + kIconInset + (m_hasLabels ? kLabelMargin : 0), top = cell.top + kIconInset;
    return {int16_t(top), int16_t(left), int16_t(top + IconSize()), int16_t(left + IconSize())};
}

// What the user does.

bool IconMenu::CanChoose(int32_t position) const {
    const BaseMenuItem* const item = At(position);
    return item && !AsIcon(item)->IsBlank() && (item->IsEnabled() || gMenuManager.allowDisabled);
}
int32_t IconMenu::PosAtPoint(Point where) const {
    const int32_t h = where.h - kInsets.left, v = where.v - kInsets.top - StripHeight();
    if (h < 0 || v < 0 || h / CellWidth() >= Columns()) return 0;
    const int32_t position = v / CellHeight() * Columns() + h / CellWidth() + 1;
    const BaseMenuItem* const item = At(position);
    return item && !AsIcon(item)->IsBlank() ? position : 0;
}
bool IconMenu::ShowsLastItemEnabled() const {
    return CanChoose(lastItem);
}

// The next one in that direction; behind the last cell of a row or column the next one follows.
int32_t IconMenu::Search(int32_t position, int32_t rowStep, int32_t columnStep) const {
    const int32_t rows = Rows(), columns = Columns();
    int32_t row = std::max(position - 1, 0) / columns, column = std::max(position - 1, 0) % columns;
    if (!position && CanChoose(1)) return 1;
    for (int32_t i = 0; i < rows * columns; i++) {
        row += rowStep;
        column += columnStep;
        if (row < 0 || row >= rows) {
            row = (row + rows) % rows;
            column = (column + 1) % columns;
        }
        if (column < 0 || column >= columns) {
            column = (column + columns) % columns;
            row = (row + 1) % rows;
        }
        if (CanChoose(row * columns + column + 1)) return row * columns + column + 1;
    }
    return position;
}
int32_t IconMenu::NextItemPosFromKey(int32_t position, uint16_t key) {
    if (!Count()) return position;
    switch (key) {
        case vkUp:
            return Search(position, -1, 0);
        case vkDown:
            return Search(position, 1, 0);
        case vkLeft:
            return Search(position, 0, -1);
        case vkRight:
            return Search(position, 0, 1);
        case vkHome:
            return CanChoose(1) ? 1 : Search(1, 0, 1);
        case vkEnd:
            return CanChoose(Count()) ? Count() : Search(Count(), 0, -1);
        default:
            return position;
    }
}

int32_t IconMenu::HandleWindowEvent(WEvent* event) {
    if (event->what == weWindDraw) Draw();
    if (event->what == weMenuTrack) Track(&MenuTrackOf(*event));
    if (event->what == weMenuKey) Key(&MenuEventOf(*event));
    return 0;
}
void IconMenu::Track(MenuTrackEvent* event) {
    int32_t now = PosAtPoint(event->where);
    BaseMenuItem* const item = At(now);
    if (now != event->item) {
        m_arrivedMs = MilliSecs();
        Hilite(now);
    }
    event->canChoose = CanChoose(now);
    event->opensSubMenu = item && item->GetSubMenu() && item->IsSelectable() && !gMenuManager.inactive;
    if (event->opensSubMenu && !event->inSubMenu && MilliSecs() - m_arrivedMs > kHoverMs) {
        Rect cell;
        GetItemRect(now, &cell);
        OpenSubMenu(this, WToGlobal(window, cell), item->GetSubMenu(), false);
        lastItem = now;
        now = kOpenedSubMenu;
    }
    event->item = now;
}
void IconMenu::Key(MenuEvent* event) {
    const auto position = int32_t(event->item);
    BaseMenuItem* const item = At(position);
    if (event->virtualKey == vkEscape) {
        event->item = kCancelMenu;
    } else if (event->virtualKey == vkEnter || event->virtualKey == vkReturn) {
        if (!CanChoose(position)) return;
        if (item->GetSubMenu()) {
            Rect cell;
            GetItemRect(position, &cell);
            OpenSubMenu(this, WToGlobal(window, cell), item->GetSubMenu(), false);
            event->item = kOpenedSubMenu;
        } else {
            event->menuID = menuID;
        }
    } else {
        const int32_t next = NextItemPosFromKey(position, event->virtualKey);
        if (next != position) Hilite(next);
        event->item = next;
    }
}
int32_t IconMenu::UnhiliteItem() {
    int32_t open = 0;
    if (subTrack) MenuFindSubMenuItemPos(this, subTrack, &open);
    if (window && lastItem != open) {
        const WSetupScope setup(window);
        Hilite(open);
    }
    return lastItem = open;
}

// Drawing.

void IconMenu::DrawCell(int32_t position) {
    Rect cell;
    GetItemRect(position, &cell);
    Paint(cell, kBackground);
    BaseMenuItem* const item = At(position);
    if (!item) return;
    const Rect icon = IconRect(position);
    item->Draw(&icon, 0);
    if (!m_hasLabels) return;
    const std::string& label = AsIcon(item)->label;
    const Rect below = {int16_t(icon.bottom + 2), cell.left, cell.bottom, cell.right};
    DrawText(below, kAlignCenter | kWrapWords, label.empty() ? NameOf(item) : label, LabelFont(), GetForeColor());
}
void IconMenu::Draw() {
    Paint(bounds, kBackground);
    for (int32_t i = 1; i <= Count(); i++) DrawCell(i);
    Hilite(lastItem);
    DrawFrame(bounds, false);
}
void IconMenu::Hilite(int32_t position) {
    if (!window) return;
    if (lastItem > 0 && lastItem != position) DrawCell(lastItem);
    const Rect strip = {kInsets.top, kInsets.left, int16_t(kInsets.top + StripHeight()),
                        int16_t(bounds.right - kInsets.right)};
    if (StripHeight()) Paint(strip, kBackground);
    if (CanChoose(position)) {
        DrawText(strip, kAlignCenter | kCenterVertically, NameOf(At(position)), MenuFont(), GetForeColor());
        Frame(IconRect(position), 3, kFrameColor);
    }
    PostMenuHilite(menuID, position);
    lastItem = position;
}

MgErr NewIconMenu(BaseMenu** out, ConstPStr title, int32_t menuID, int32_t columns, bool hasLabels) {
    *out = nullptr;
    return TryMgErr([&] { *out = new IconMenu(title, menuID, columns, hasLabels); });
}
MgErr NewIconMenuItem(BaseMenuItem** out, ConstPStr name, uint64_t itemID, int32_t image) {
    *out = nullptr;
    return TryMgErr([&] { *out = new IconMenuItem(name, itemID, image); });
}
