/*
 * Lays out, draws and tracks a menu whose items stand in a grid of pictures. Positions in the item
 * list count from 1 and run row by row; in the caller's area they differ from cells, which skip
 * items without a picture, so layout, hit testing and keys convert between the two. Column and row
 * counts are computed on demand from the item count or the area's width, while the scroll fields
 * hold whole rows of cells. Mouse and key events end in a highlight, which redraws the old cell,
 * the name line and the new frame. Changes of the grid fill it up with null items, move them and
 * trim the rest.
 */
#include "menus/IconMenu.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <tuple>

#include "QXManager/Colors.h"
#include "QXManager/Fades.h"
#include "QXManager/Fonts.h"
#include "QXManager/Pens.h"
#include "QXManager/Rectangles.h"
#include "QXManager/ScrollBars.h"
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

// The picture starts 4 from the cell's left and top edge, so the highlight frame, which grows by
// 3, stays inside the cell and is erased by painting the cell. Labels add their margin on both
// sides: a 32 wide icon has a 48 wide cell without labels and a 104 wide one with them.
constexpr int32_t kLeastIcon = 32, kCellMargin = 16, kIconInset = 4, kLabelMargin = 28;
// The order is top, left, bottom, right, as in every Rect here.
constexpr Rect kInsets = {4, 6, 8, 8};  // the margins between frame and cells
constexpr uint32_t kBackground = 0xF8F8F8, kFrameColor = 0x100003F;
constexpr uint32_t kHoverMs = 400;  // time before a submenu opens

int32_t LabelFont() {
    return gMenuSettings.labelFont >= 0 ? gMenuSettings.labelFont : gStandardFonts.application;
}
int32_t LabelHeight() {
    // Two lines, which is the most that DrawLabel leaves in a label.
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
    // The text color is in the low half, the background in the high half. Without the cast the
    // shift by 32 would be undefined for a 32-bit value.
    DDrawTextInRect(&r, flags, reinterpret_cast<const uint8_t*>(text.data()), int32_t(text.size()), font,
                    color | uint64_t{kNoColor} << 32);
}
const IconMenuItem* AsIcon(const BaseMenuItem* item) {
    return static_cast<const IconMenuItem*>(item);  // the menu accepts no other kind of item
}
std::string NameOf(const BaseMenuItem* item) {
    return item && item->GetName() ? PStrToStdString(item->GetName()) : std::string();
}

}  // namespace

IconMenuItem::IconMenuItem(ConstPStr name, uint64_t itemID, int32_t image) : BaseMenuItem(name, itemID) {
    // The mark holds the picture's number, so a mark of 0 means no picture to IsBlank, HasCell and
    // Draw.
    SetMark(uint32_t(image));
}
int32_t IconMenuItem::GetHeight() const {
    return GetMenu() ? std::max(int32_t(GetMenu()->iconSize), kLeastIcon) + 2 * kMenuMargin : 0;
}
// The rectangle is the picture's place from IconRect, not the whole cell; frames and fills reach a
// little beyond it.
void IconMenuItem::Draw(const Rect* r, uint32_t) {
    constexpr uint32_t kSelectedFrame = 0x3366FF, kSelectedFill = 0xCCE8FF;
    const ColorPair colors = fore | uint64_t{back} << 32;
    Rect place = *r;
    // With a shape the picture is fitted into the place and the selected look is left out, even if
    // the flag is set.
    if (!DEmptyRect(&pictureShape)) {
        DFitRectAspect(&pictureShape, r, &place);
    } else if (GetFlag(kItemSelected)) {
        Paint(InsetRect(*r, -1), kSelectedFill);
        Frame(*r, 2, kSelectedFrame);
    }
    if (GetMark()) IDraw(int32_t(GetMark()), nullptr, &place, colors, colors);
    if (IsChecked())
        for (const int32_t grow : {-1, 0, 1}) Frame(*r, grow, frameColor);
    // A disabled item with no picture, no check and no plain flag has drawn nothing that could be
    // grayed.
    if (IsEnabled() || (!GetMark() && !IsChecked() && !GetFlag(kItemPlain))) return;
    // For a checked item the gray reaches just to the outermost check frame; otherwise it covers
    // the picture and the inset around it.
    const Rect gray = InsetRect(*r, IsChecked() && !GetFlag(kItemPlain) ? -1 : -kIconInset);
    DGrayOutRect(&gray, GetMenu() ? GetMenu()->GetFillColors(nullptr) : kBackground);
}

IconMenu::IconMenu(ConstPStr menuTitle, int32_t id, int32_t columns, bool hasLabels)
    : BaseMenu(menuTitle, id), m_columns(columns), m_hasLabels(hasLabels) {}
IconMenu::IconMenu(const IconMenu& other, int32_t newMenuID)
    : BaseMenu(other, newMenuID),
      m_columns(other.m_columns),
      m_hasLabels(other.m_hasLabels),
      m_isResized(other.m_isResized),
      m_place(other.m_place) {}

bool IconMenu::AcceptsItem(const BaseMenuItem& item) const {
    // The cast gives null for other kinds of item. AsIcon casts without a check and relies on this
    // refusal.
    return dynamic_cast<const IconMenuItem*>(&item);
}
int32_t IconMenu::ItemRefToPos(MenuItemRef ref) const {
    // A column below 1 means that the reference already holds a plain position. With 4 columns,
    // row 2 and column 3 give (2 - 1) * 4 + 3 = 7.
    return ref.column < 1 ? ref.position : (ref.position - 1) * Columns() + ref.column;
}

// The layout.

int32_t IconMenu::Columns() const {
    // A menu made for 5 columns that has 3 items is 3 columns wide, so adding items can widen the
    // grid until m_columns is reached. The minimum of 1 lets an empty menu be divided by this
    // number.
    return std::max(std::min(m_columns, Count()), 1);
}
int32_t IconMenu::Rows() const {
    return (Count() + Columns() - 1) / Columns();
}
// Whether the item has a cell. The full grid has one for each item. In an area that the caller has given, only items
// with a picture get a cell.
bool IconMenu::HasCell(int32_t position) const {
    const BaseMenuItem* const item = At(position);
    return !m_isResized || (item && item->GetMark() && item->IsVisible());
}
int32_t IconMenu::ItemInCell(int32_t cell) const {
    // In the full grid the number is returned unchanged, even beyond the last item, so callers
    // must still test the item.
    if (!m_isResized || cell < 1) return cell;
    // Counts down the items that have a cell. If items 1 and 3 have one and item 2 has not, cell 2
    // gives item 3. A cell past the last one gives 0.
    for (int32_t i = 1; i <= Count(); i++)
        if (HasCell(i) && !--cell) return i;
    return 0;
}
int32_t IconMenu::CellOf(int32_t position) const {
    if (!m_isResized) return position;
    int32_t cell = 0;
    // The reverse of ItemInCell: with the same items, position 3 gives cell 2 and position 2 gives
    // 0.
    for (int32_t i = 1; i <= position; i++) cell += HasCell(i);
    return HasCell(position) ? cell : 0;
}
int32_t IconMenu::ShownColumns() const {
    if (!m_isResized) return Columns();
    // Depends on hasScrollBar, so UpdateScrolls must have settled that first. An area 200 wide
    // without a scroll bar leaves 186, which holds 3 cells of 48.
    const int32_t width = RectWidth(&m_place) - kInsets.left - kInsets.right - (hasScrollBar ? gScrollBarSizes.h : 0);
    return std::max(std::min(width / CellWidth(), Count()), 1);
}
int32_t IconMenu::ShownRows() const {
    int32_t cells = 0;
    for (int32_t i = 1; i <= Count(); i++) cells += HasCell(i);
    return (cells + ShownColumns() - 1) / ShownColumns();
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
int32_t IconMenu::VisibleRows() const {
    // CalcSize and PlaceMenu set scMaxItem to a multiple of the columns, so this division leaves
    // no remainder.
    return NeedsScrollBar() ? scMaxItem / ShownColumns() : ShownRows();
}
int32_t IconMenu::FirstRow() const {
    // scTopItem is the first visible cell, counted from 1, while rows count from 0 here: with 4
    // columns, cell 9 starts row 2.
    return NeedsScrollBar() ? (scTopItem - 1) / ShownColumns() : 0;
}
int32_t IconMenu::StripHeight() const {
    // One named item is enough for the line to take up room, so the grid does not move as the
    // highlight passes between items with and without names. Places in the list can be null.
    const bool hasNames =
        std::any_of(items.begin(), items.end(), [](const auto& item) { return item && item->HasName(); });
    return hasNames ? GetMenuFontHeight(MenuFont()) + 2 : 0;
}
int32_t IconMenu::AroundCells() const {
    return StripHeight() + kInsets.top + kInsets.bottom + 1;
}
Rect IconMenu::WholeSize() const {
    int32_t widest = std::max(minWidth, TextWidth(MenuFont(), GetTitleText()));
    // Each name must fit on the line above the cells, so a long name can make the menu wider than
    // its columns need.
    for (const auto& item : items) widest = std::max(widest, TextWidth(MenuFont(), NameOf(item.get())));
    const int32_t margins = kInsets.left + kInsets.right;
    const int32_t width = std::max(ShownColumns() * CellWidth(), widest) + margins;
    const int32_t height = ShownRows() * CellHeight() + AroundCells();
    // Coordinates are 16 bits wide; larger sizes are cut to the maximum instead of wrapping to
    // negative ones.
    return {0, 0, int16_t(std::min(height, INT16_MAX)), int16_t(std::min(width, INT16_MAX))};
}
void IconMenu::CalcSize(const Rect*) {
    if (!m_isResized) {
        bounds = WholeSize();
        return;
    }
    // Must come first, since the scroll bar takes width and so changes the number of columns used
    // below.
    UpdateScrolls();
    bounds = m_place;
    const int32_t columns = ShownColumns(), rows = std::max((Height() - AroundCells()) / CellHeight(), 1);
    scMaxItem = rows * columns;
    // Keeps the old top row if possible, starts at the beginning of a row and leaves no blank rows
    // at the end. With 3 columns, 7 rows and 4 of them visible, top cell 14 is in row 4, which is
    // limited to 3, so cell 10 becomes the top.
    scTopItem = std::clamp((scTopItem - 1) / columns, 0, std::max(ShownRows() - rows, 0)) * columns + 1;
}
void IconMenu::GetItemRect(int32_t position, Rect* out) {
    const int32_t cell = position <= Count() ? CellOf(position) - 1 : -1;
    // Without a cell, *out keeps what the caller put there.
    if (cell < 0) return;
    // Rows scrolled out of view get a rectangle above or below the visible cells; Hilite tests for
    // this before it draws.
    const int32_t row = cell / ShownColumns() - FirstRow(), column = cell % ShownColumns();
    const int32_t top = bounds.top + kInsets.top + StripHeight() + row * CellHeight(),
                  left = bounds.left + kInsets.left + column * CellWidth();
    *out = {int16_t(top), int16_t(left), int16_t(top + CellHeight()), int16_t(left + CellWidth())};
}
int32_t IconMenu::GetItemsHeight(MenuItemRef, int32_t count) {
    // The first item is ignored, so the result holds for items that begin at the start of a row.
    return (count + ShownColumns() - 1) / ShownColumns() * CellHeight();
}
void IconMenu::PlaceMenu(const Rect& launch, int32_t placement, const Rect& screen, Rect* out, int32_t initialItem,
                         bool below) {
    hasScrollBar = false;
    CalcMenuDimensions(&screen);
    if (m_isResized) {
        BaseMenu::PlaceMenu(launch, placement, screen, out, initialItem, below);
        // Sets the bounds back to the caller's area after the base class has placed the menu, and
        // brings the scroll values in line with it.
        return CalcSize(&screen);
    }
    const int32_t columns = Columns(), around = AroundCells();
    // At least one row is shown, however low the screen is. The inner maximum keeps the upper
    // limit from falling below the lower one in an empty menu, which std::clamp does not allow.
    const int32_t rows = std::clamp((RectHeight(&screen) - around) / CellHeight(), 1, std::max(Rows(), 1));
    const bool scrolls = rows < Rows();
    // The bounds are cut to whole rows and widened for the scroll bar before the base class
    // chooses a place for them.
    if (scrolls) {
        bounds.bottom = int16_t(around + rows * CellHeight());
        bounds.right = int16_t(bounds.right + gScrollBarSizes.h);
    }
    BaseMenu::PlaceMenu(launch, placement, screen, out, initialItem, below);
    FitVertically(screen, out);
    if (!scrolls) return;
    hasScrollBar = true;
    scMaxItem = rows * columns;
    const int32_t row = std::max(initialItem - 1, 0) / columns;
    // Brings the initial item near the middle. With 4 columns, 20 rows and 6 visible ones, item 50
    // is in row 12, so row 9 comes to the top and scTopItem is 37.
    scTopItem = std::clamp(row - rows / 2, 0, Rows() - rows) * columns + 1;
}
void IconMenu::ScrollToRow(int32_t row) {
    // The last allowed top row is the one that still fills the view, so scrolling past either end
    // stops there.
    const int32_t last = std::max(ShownRows() - VisibleRows(), 0);
    if (NeedsScrollBar()) SetTopItem(std::clamp(row, 0, last) * ShownColumns() + 1);
}

// Menus in an area that the caller has given.

void IconMenu::SetResized(bool on) {
    m_isResized = on;
    hasScrollBar = false;
    // CalcSize does not use its argument. Switched on, this takes the area last stored in m_place;
    // switched off, the bounds return to the full grid at 0, 0.
    CalcSize(nullptr);
}
void IconMenu::ResizeTo(const Rect& r) {
    // The old area is needed as well, because a smaller menu leaves part of it uncovered.
    const Rect before = bounds;
    m_place = r;
    CalcSize(nullptr);
    // Without a window the new layout is still kept, but there is nothing to redraw.
    if (!window) return;
    WInvalRect(window, &before);
    WInvalRect(window, &bounds);
}
bool IconMenu::ResizeChangesColumns(const Rect& r) {
    // The three fields on which the number of columns depends are copied, changed for a trial and
    // put back. UpdateScrolls changes just one of them, so bounds and scroll position stay as they
    // were.
    const auto now = std::tuple(m_isResized, m_place, hasScrollBar);
    const int32_t columns = ShownColumns();
    m_isResized = true;
    m_place = r;
    UpdateScrolls();
    const bool changes = ShownColumns() != columns;
    std::tie(m_isResized, m_place, hasScrollBar) = now;
    return changes;
}
void IconMenu::FitResizedHeight(const Rect& r, Rect* out) {
    // The area and the missing scroll bar must be set before WholeSize, which takes the number of
    // columns from them. This works for a menu switched to the caller's area; in the full grid the
    // width has no influence.
    m_place = r;
    hasScrollBar = false;
    *out = WholeSize();
    // The area gets the computed height, so CalcSize finds room for all rows and adds no scroll
    // bar. Unlike ResizeTo, this invalidates nothing in the window.
    m_place.bottom = int16_t(std::min(m_place.top + out->bottom, INT16_MAX));
    CalcSize(nullptr);
}
void IconMenu::UpdateScrolls() {
    // Measures without the scroll bar. One left from an earlier size would narrow the columns, add
    // rows and could thereby keep itself in place.
    hasScrollBar = false;
    hasScrollBar = RectHeight(&m_place) < WholeSize().bottom;  // a scroll bar leaves room for fewer columns
}
Rect IconMenu::IconRect(int32_t position) const {
    Rect cell = {};
    // GetItemRect is not const in the base class, but this override changes nothing in the menu.
    // For an item without a cell the rectangle stays at zero.
    const_cast<IconMenu*>(this)->GetItemRect(position, &cell);
    const int32_t left = cell.left + kIconInset + (m_hasLabels ? kLabelMargin : 0), top = cell.top + kIconInset;
    return {int16_t(top), int16_t(left), int16_t(top + IconSize()), int16_t(left + IconSize())};
}

// Mouse and keys.

bool IconMenu::CanChoose(int32_t position) const {
    const BaseMenuItem* const item = At(position);
    return item && !AsIcon(item)->IsBlank() && (item->IsEnabled() || gMenuManager.allowDisabled);
}
int32_t IconMenu::PosAtPoint(Point where) const {
    const int32_t h = where.h - bounds.left - kInsets.left, v = where.v - bounds.top - kInsets.top - StripHeight();
    // Negative distances must be refused before dividing, since -5 / 48 is 0 and would count as
    // the first column. The upper limits leave out the scroll bar and the margins.
    if (h < 0 || v < 0 || h / CellWidth() >= ShownColumns() || v / CellHeight() >= VisibleRows()) return 0;
    // With 4 columns and first row 2, a point in visible row 1 and column 3 gives cell (1 + 2) * 4
    // + 3 + 1 = 16.
    const int32_t position = ItemInCell((v / CellHeight() + FirstRow()) * ShownColumns() + h / CellWidth() + 1);
    const BaseMenuItem* const item = At(position);
    // A disabled item still gives its position; Track finds out separately whether it can be
    // chosen.
    return item && !AsIcon(item)->IsBlank() ? position : 0;
}
bool IconMenu::ShowsLastItemEnabled() const {
    return CanChoose(lastItem);
}

// The next item in one direction, going around in its row or column. Only if there is none, the next row or column is
// searched.
int32_t IconMenu::Search(int32_t position, int32_t rowStep, int32_t columnStep) const {
    // With nothing highlighted, the first arrow key takes the first cell instead of stepping past
    // it.
    if (!position && CanChoose(ItemInCell(1))) return ItemInCell(1);
    const int32_t rows = ShownRows(), columns = ShownColumns(), cell = std::max(CellOf(position) - 1, 0);
    // cells counts the steps along the direction of the key, lines the rows or columns beside it
    // that are tried afterwards.
    const int32_t cells = rowStep ? rows : columns, lines = rowStep ? columns : rows;
    // The first line starts one step away and ends at the starting cell itself. An item that can
    // be chosen and is alone in its row therefore keeps the highlight, and further lines are tried
    // only if the start cannot be chosen. Those begin at step 0.
    for (int32_t line = 0; line < lines; line++)
        for (int32_t i = line ? 0 : 1; i < cells + (line ? 0 : 1); i++) {
            const int32_t row = cell / columns + (rowStep ? rowStep * i : line),
                          column = cell % columns + (rowStep ? line : columnStep * i);
            // Adding the number of rows or columns before the remainder avoids negative values:
            // from row 0 of 3, one step up gives (-1 + 3) % 3 = 2. Cells missing from the last row
            // hold no item and are passed over.
            const int32_t found = ItemInCell((row + rows) % rows * columns + (column + columns) % columns + 1);
            if (CanChoose(found)) return found;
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
            for (int32_t i = 1; i <= Count(); i++)
                if (CanChoose(i)) return i;
            return position;
        case vkEnd:
            for (int32_t i = Count(); i >= 1; i--)
                if (CanChoose(i)) return i;
            return position;
        default:
            return position;
    }
}

int32_t IconMenu::HandleWindowEvent(WEvent* event) {
    if (event->what == weWindDraw) Draw();
    if (event->what == weMenuTrack) Track(&MenuTrackOf(*event));
    if (event->what == weMenuKey) Key(&MenuEventOf(*event));
    if (event->what == weMouseWheel)
        ScrollToRow(FirstRow() - int32_t(std::ceil(std::clamp(event->input.wheelDelta, -1e4f, 1e4f))));
    return 0;
}
void IconMenu::Track(MenuTrackEvent* event) {
    int32_t now = PosAtPoint(event->where);
    // The item whose submenu contains the mouse stays highlighted.
    if (event->inSubMenu) MenuFindSubMenuItemPos(this, subTrack, &now);
    BaseMenuItem* const item = At(now);
    // The waiting time starts again only when another item is reached, so small movements within a
    // cell do not delay the submenu.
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
        // The event reports kOpenedSubMenu instead of a position, so the item is remembered here
        // for the next highlight.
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
        // Enter on an item that cannot be chosen leaves the event as it is, and the menu stays
        // open.
        if (!CanChoose(position)) return;
        if (item->GetSubMenu()) {
            Rect cell;
            GetItemRect(position, &cell);
            OpenSubMenu(this, WToGlobal(window, cell), item->GetSubMenu(), false);
            event->item = kOpenedSubMenu;
        } else {
            // The position is already in the event; the menu's number completes the choice.
            event->menuID = menuID;
        }
    } else {
        int32_t next = position;
        // Keys that are no characters move the highlight. Characters search by name, unless a menu
        // or option key is held, and beep when nothing matches.
        if (event->virtualKey != vkAscii && event->virtualKey != vk2ByteChar && event->virtualKey != vk4ByteChar)
            next = NextItemPosFromKey(position, event->virtualKey);
        else if (!(event->modifiers & (kMenuModifier | kOptionModifier)) &&
                 !(next = TypeAheadSelect(*this, *event, position)))
            WBeep();
        if (!next) next = position;
        // Scrolls just far enough to show the row: with 6 visible rows from row 0, going to row 8
        // makes row 3 the first. This comes before Hilite, which draws frames only around visible
        // cells.
        const int32_t row = std::max(CellOf(next) - 1, 0) / ShownColumns();
        if (row < FirstRow()) ScrollToRow(row);
        if (row >= FirstRow() + VisibleRows()) ScrollToRow(row - VisibleRows() + 1);
        if (next != position) Hilite(next);
        event->item = next;
    }
}
int32_t IconMenu::UnhiliteItem() {
    int32_t open = 0;
    // An item whose submenu is open keeps its highlight and is returned; otherwise the result is
    // 0.
    if (subTrack) MenuFindSubMenuItemPos(this, subTrack, &open);
    if (window && lastItem != open) {
        const WSetupScope setup(window);
        Hilite(open);
    }
    return lastItem = open;
}

// Drawing.

void IconMenu::DrawCell(int32_t position) {
    BaseMenuItem* const item = At(position);
    // An empty place draws nothing and shows the background that Draw has painted.
    if (!item) return;
    Rect cell;
    GetItemRect(position, &cell);
    if (!item->GetFlag(kItemPlain)) Paint(cell, kBackground);
    const Rect icon = IconRect(position);
    item->Draw(&icon, 0);
    if (m_hasLabels) DrawLabel(*item, cell, icon);
}

// Draws the name in at most two lines, and in only one if the first line would end within a word. "..." replaces the
// rest of a long name.
void IconMenu::DrawLabel(const BaseMenuItem& item, const Rect& cell, const Rect& icon) {
    const ConstPStr tag = item.GetAltTag();
    std::string text = tag && tag[0] ? PStrToStdString(tag) : NameOf(&item);
    // Fetches the address anew at each call, because assigning to text can move its characters.
    const auto bytes = [&text] { return reinterpret_cast<const uint8_t*>(text.data()); };
    const Rect below = {int16_t(icon.bottom + 2), cell.left, cell.bottom, cell.right};
    TextRecord* const label =
        TNew(&below, kAlignCenter | kWrapWords, bytes(), int32_t(text.size()), LabelFont(), GetForeColor(), kNoColor);
    if (!label) return;
    int32_t end = 0, most = 2;
    if (TGetLineCount(label) > 1) {
        TGetLineRange(label, 0, nullptr, &end);
        // A first line that ends in none of these characters was broken inside a word, so the
        // label is cut to that line.
        if (end > 0 && !std::strchr(" \t+,-/:\\\n\r", text[size_t(end) - 1])) most = 1;
        // Cutting starts at the end of the last line that may stay, not at the end of the whole
        // name.
        if (most > 1) TGetLineRange(label, 1, nullptr, &end);
    }
    const std::string whole = text;
    while (TGetLineCount(label) > most && end > 3) {
        // Goes back by a whole character, since one can take several bytes. Each try is cut from
        // the unchanged name, so the dots do not pile up, and a few bytes are kept even if the
        // label stays too long.
        end = TPrevChar(reinterpret_cast<const uint8_t*>(whole.data()), end, LabelFont());
        text = whole.substr(0, size_t(end)) + "...";
        if (TSetText(label, bytes(), int32_t(text.size()))) break;
    }
    DDrawTextRecPlain(label);
    TDispose(label);
}
void IconMenu::Draw() {
    Paint(bounds, kBackground);
    const int32_t columns = ShownColumns(), first = FirstRow() * columns;
    // The last row can have cells without an item, and DrawCell passes over these.
    for (int32_t i = 1; i <= VisibleRows() * columns; i++) DrawCell(ItemInCell(first + i));
    if (NeedsScrollBar()) {
        Rect bar;
        GetScrollRect(&bar);
        DInsetRect(&bar, 1, 1);
        DrawSBar(&bar, scTopItem - 1, scMaxItem, CellsToScroll(), nullptr, nullptr, 1, 0);
    }
    // Comes after the cells, which would paint over the frame, and also fills in the name line
    // that the background has erased.
    Hilite(lastItem);
    if (!m_isResized) DrawFrame(bounds, false);  // a frame around the caller's area is the caller's business
}
void IconMenu::Hilite(int32_t position) {
    if (!window) return;
    const auto shows = [this](int32_t one) {
        const int32_t cell = CellOf(one) - 1, row = cell / ShownColumns() - FirstRow();
        return cell >= 0 && row >= 0 && row < VisibleRows();
    };
    // Drawing the old cell again removes its frame. A cell scrolled out of view is left out, since
    // its rectangle lies outside the visible rows.
    if (lastItem != position && shows(lastItem)) DrawCell(lastItem);
    const int32_t top = bounds.top + kInsets.top;
    const Rect strip = {int16_t(top), int16_t(bounds.left + kInsets.left), int16_t(top + StripHeight()),
                        int16_t(bounds.right - kInsets.right - (NeedsScrollBar() ? gScrollBarSizes.h : 0))};
    // Painted even when nothing can be chosen, so the name of the item before does not stay.
    if (StripHeight()) Paint(strip, kBackground);
    if (CanChoose(position)) {
        DrawText(strip, kAlignCenter | kCenterVertically, NameOf(At(position)), MenuFont(), GetForeColor());
        if (shows(position) && !At(position)->GetFlag(kItemPlain)) Frame(IconRect(position), 3, kFrameColor);
    }
    PostMenuHilite(menuID, position);
    // Set last, because the old value is needed above to find the cell to restore.
    lastItem = position;
}

// Changes of the grid. A cell without an item is empty, and so is one whose item has neither a picture nor a name.

bool IconMenu::IsCellEmpty(int32_t position) const {
    const BaseMenuItem* const item = At(position);
    return !item || AsIcon(item)->IsBlank();
}
bool IconMenu::IsRowEmpty(int32_t row) const {
    // Places beyond the last item count as empty, so a last row that is not full can be empty,
    // too.
    for (int32_t i = (row - 1) * Columns() + 1; i <= row * Columns(); i++)
        if (!IsCellEmpty(i)) return false;
    return true;
}
bool IconMenu::IsColumnEmpty(int32_t column) const {
    for (int32_t i = column; i <= Count(); i += Columns())
        if (!IsCellEmpty(i)) return false;
    return true;
}

MgErr IconMenu::PutItem(std::unique_ptr<BaseMenuItem> item, int32_t row, int32_t column) {
    constexpr int32_t kMostCells = 10000;
    // Dividing instead of multiplying keeps huge arguments from overflowing.
    if (row < 1 || column < 1 || row > kMostCells / column) {
        DbgMsg(kDWarn) << "Invalid row or column";
        return kErrGeneric;
    }
    return TryMgErr([&]() -> MgErr {
        int32_t columns = Columns(), rows = Rows();
        // Limits the whole grid, since all cells in between exist, too.
        if (std::max(row, rows) > kMostCells / std::max(column, columns)) return kErrGeneric;
        // Fills the last row with null items, so that each row has the same length and the
        // positions below can be computed: 7 items in 3 columns become 9.
        items.resize(size_t(rows) * size_t(columns));
        int32_t added = std::max(column - columns, 0);
        if (!added && row <= rows) {  // the next empty cell of the row makes room for the new item
            const auto target = items.begin() + (row - 1) * columns + column - 1, end = items.begin() + row * columns;
            const auto isEmpty = [](const auto& one) { return !one || AsIcon(one.get())->IsBlank(); };
            const auto empty = std::find_if(target, end, isEmpty);
            if (empty == end)
                added = 1;
            else
                std::rotate(target, empty, empty + 1);
        }
        rows = std::max(rows, row);
        items.resize(size_t(rows) * size_t(columns));
        // Works from the last row up, so that inserted cells do not shift the places still to be
        // computed in the rows above.
        for (int32_t i = rows; added && i >= 1; i--) {
            // The new item's row opens at the target, the others grow at their end. For the full
            // rows A B C and D E F with target row 1, column 2, this gives A _ B C and D E F _.
            const int32_t at = (i - 1) * columns + (i == row && column <= columns ? column - 1 : columns);
            for (int32_t k = 0; k < added; k++) items.emplace(items.begin() + at);
        }
        columns += added;
        // With a single item, a width of 1 would put the next appended item below it; 2 leaves
        // room beside it.
        m_columns = rows == 1 ? std::max(columns, 2) : columns;
        // Uses the new number of columns, since the rows have already been widened.
        const MgErr err = MenuReplaceItem(this, (row - 1) * columns + column, item.release());
        TrimEmptyCells();
        return err;
    });
}
MgErr IconMenu::InsertRow(int32_t row) {
    if (row < 1 || row > Rows()) {
        DbgMsg(kDWarnInternal) << "There is no row " << row << " in a menu of " << Rows();
        return row < 1 ? kErrBadArg : kErrNone;
    }
    const int32_t columns = Columns();
    for (int32_t i = 0; i < columns; i++) items.emplace(items.begin() + (row - 1) * columns);
    // Fixes the current width. With m_columns 5 and 3 items the grid has 3 columns, but the 6
    // places after the insertion would otherwise spread over 5 and break up the rows.
    m_columns = columns;
    ItemsChanged();
    return kErrNone;
}
void IconMenu::DeleteCell(MenuItemRef ref, bool closesRow) {
    const int32_t position = ItemRefToPos(ref), columns = Columns();
    if (position < 1 || position > Count()) return;
    const int32_t last = std::min((position - 1) / columns * columns + columns, Count());
    items[size_t(position) - 1].reset();
    // Moves the hole to the end of its row: in D E F, deleting D leaves E F _. The number of
    // places stays the same, so other rows do not move.
    if (closesRow) std::rotate(items.begin() + position - 1, items.begin() + position, items.begin() + last);
    ItemsChanged();
}
MgErr IconMenu::RemoveRow(int32_t row) {
    if (row < 1 || row > Rows()) return kErrBadArg;
    // A row that still has items is left alone, and this is not reported as an error.
    if (!IsRowEmpty(row)) return kErrNone;
    const int32_t columns = Columns(), first = (row - 1) * columns;
    items.erase(items.begin() + first, items.begin() + std::min(first + columns, Count()));
    TrimEmptyCells();
    return kErrNone;
}
void IconMenu::DeleteColumn(int32_t column) {
    const int32_t columns = Columns();
    // Starts in the last row, so that erasing does not shift the positions in the rows above. That
    // row may end before this column.
    for (int32_t i = (Rows() - 1) * columns + column; i >= 1; i -= columns)
        if (i <= Count()) items.erase(items.begin() + i - 1);
    // Callers must go on to TrimEmptyCells, which reports the change. If the only column goes,
    // this is 0 and Columns still gives 1.
    m_columns = columns - 1;
}
MgErr IconMenu::RemoveColumn(int32_t column) {
    if (column < 1 || column > Columns()) return kErrBadArg;
    if (!IsColumnEmpty(column)) return kErrNone;
    DeleteColumn(column);
    TrimEmptyCells();
    return kErrNone;
}
void IconMenu::TrimEmptyCells() {
    // In the caller's area empty places have no cells, so the stored grid is kept as it is.
    if (m_isResized) return ItemsChanged();
    while (Count() > 1 && IsCellEmpty(Count())) items.pop_back();
    while (Columns() > 1 && IsColumnEmpty(Columns())) DeleteColumn(Columns());
    ItemsChanged();
}

int32_t MaxItemsOnScreen(const Rect& screen, int32_t columns, int32_t size) {
    const int32_t around = GetMenuFontHeight(MenuFont()) + kInsets.top + kInsets.bottom + 1;
    // Counts whole rows without labels, and gives 0 if the screen is too low for one.
    return std::max((RectHeight(&screen) - around) / (std::max(size, kLeastIcon) + kCellMargin), 0) * columns;
}
bool CheckShortNameSize(const char* text, int32_t length) {
    constexpr int32_t kWidest = 87, kLongest = 255;
    // A missing text fits. At most 255 bytes are measured, a negative length counts as 0, and a
    // width of 86 still fits while 87 does not.
    return !text || TextWidth(LabelFont(), std::string(text, size_t(std::clamp(length, 0, kLongest)))) < kWidest;
}

MgErr NewIconMenu(BaseMenu** out, ConstPStr title, int32_t menuID, int32_t columns, bool hasLabels) {
    *out = nullptr;
    // The result was set to null before, so it stays null if the menu cannot be made.
    return TryMgErr([&] { *out = new IconMenu(title, menuID, columns, hasLabels); });
}
MgErr NewIconMenuItem(BaseMenuItem** out, ConstPStr name, uint64_t itemID, int32_t image) {
    *out = nullptr;
    return TryMgErr([&] { *out = new IconMenuItem(name, itemID, image); });
}
