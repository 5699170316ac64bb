// How the rows of lists and the titles of bars look.
//
//     | check mark | name          | shortcut | arrow of a submenu |
#include <algorithm>

#include "QXManager/Colors.h"
#include "QXManager/Fonts.h"
#include "QXManager/SystemLook.h"
#include "QXManager/TextRecord.h"
#include "menus/MenusPriv.h"
#include "mgcore/DebugStream.h"
#include "qxrt/Images.h"

namespace {

// kGray is also a signal: DrawText embosses text when it gets exactly this color, so a disabled
// look can't be had from a similar gray.
constexpr uint32_t kLight = kNoColor + 4, kGray = kNoColor + 5, kHighlight = kNoColor + 8, kOnHighlight = kNoColor + 9;

// The foreground goes in the low 32 bits and the background in the high 32. The background is
// widened first, since shifting a 32-bit value by 32 is undefined.
ColorPair Pair(uint32_t fore, uint32_t back) {
    return fore | uint64_t{back} << 32;
}
// Takes a Pascal string: text[0] is the length and the characters start at text + 1.
void DrawText(const Rect& r, uint32_t flags, ConstPStr text, int32_t font, uint32_t color) {
    const ColorPair mono = Pair(gMenuManager.textColor, kNoColor);
    DDrawTextInRectEmbossed(&r, flags | kCenterVertically, text + 1, text[0], font, kLight, Pair(color, kNoColor), mono,
                            color == kGray);
}
void Line(int32_t left, int32_t top, int32_t right, int32_t bottom, uint32_t color) {
    DSelectNormPen(color, 0);
    DMoveTo(left, top);
    DLineTo(right, bottom);
}
// Takes h first, although Point stores v first; mixing the two up would mirror the shapes.
Point At(int32_t h, int32_t v) {
    return {static_cast<int16_t>(v), static_cast<int16_t>(h)};
}
// The first corner is repeated to close the outline, and the count passed is one less than the
// number of points, as in the DPolyLine calls below.
void Triangle(Point a, Point b, Point c, uint32_t color) {
    const Point corners[] = {a, b, c, a};
    DSelectNormPen(color, 0);
    DPaintPoly(corners, 3, 0);
}
// Only the right edge is limited to the row, so a wide text can't run past it.
Rect Column(const Rect& r, int32_t left, int32_t right) {
    return {r.top, static_cast<int16_t>(left), r.bottom, static_cast<int16_t>(std::min<int32_t>(right, r.right))};
}

// Centers the arrow vertically. In a row from 0 to 20, top is 7, so an arrow that points up has
// its base at 13 and its tip at 7.
void DrawScrollArrow(const Rect& r, bool up, uint32_t color) {
    constexpr int32_t kLeft = 13, kWidth = 12, kHeight = 6;
    const int32_t left = r.left + kLeft, top = r.top + (RectHeight(&r) - kHeight) / 2;
    const int32_t base = up ? top + kHeight : top, tip = up ? top : top + kHeight;
    Triangle(At(left, base), At(left + kWidth, base), At(left + kWidth / 2, tip), color);
}
// Two V shapes, the second starting where the first has its tip. In a row from 0 to 16 they span 5
// to 8 and 8 to 11.
void DrawChevrons(const Rect& r, uint32_t color) {
    const int32_t center = (r.left + r.right) / 2, top = r.top + (RectHeight(&r) - 6) / 2;
    for (const int32_t v : {top, top + 3}) {
        Line(center - 3, v, center, v + 3, color);
        Line(center, v + 3, center + 3, v, color);
    }
}
// h is the flat left side and the tip is at h + 4. The light edge of a gray arrow is drawn first,
// because the triangle has to cover its inner part.
void DrawSubMenuArrow(const Rect& r, int32_t h, uint32_t color, bool gray) {
    const int32_t v = r.top + RectHeight(&r) / 2 - 1;
    if (gray) {
        Line(h + 1, v + 4, h + 4, v + 1, kLight);
        Line(h + 1, v + 5, h + 5, v + 1, kLight);
    }
    Triangle(At(h, v - 4), At(h, v + 4), At(h + 4, v), color);
}

}  // namespace

// The fill is only the background for images of check marks; EraseBackground paints the row
// itself.
struct RowColors {
    uint32_t text, fill;
};

// Settles the colors first, then picks one way to draw: scroll arrow, separator, title of a bar or
// row of a list. The arrow comes first because such a row shows nothing of the item itself.
void ListMenuItem::Draw(const Rect* r, uint32_t look) {
    auto* const menu = dynamic_cast<ListMenu*>(GetMenu());
    if (!menu || DEmptyRect(r)) {
        DbgMsg(kDWarnInternal) << "A menu item has no place to be drawn.";
        return;
    }
    const BaseMenu* const submenu = GetSubMenu();
    const bool isArrow = look & (kLookUpArrow | kLookDownArrow);
    // An enabled item is gray too when its submenu is disabled or empty, as there would be nothing
    // to choose in it.
    const bool gray =
        !isArrow && (!IsEnabled() || !IsSelectable() || (submenu && (!submenu->enabled || !submenu->Count())));
    const bool isHighlighted = look & (kLookHighlighted | kLookPressed) && !gray;
    RowColors colors = {kOnHighlight, kHighlight};
    if (!isHighlighted) colors = {menu->GetForeColor(), menu->GetFillColors(nullptr, false)};
    if (gray) colors.text = kGray;
    // In other cases the background that is already there stays, so whoever draws a row without
    // these looks must have painted it.
    if (isHighlighted || look & kLookOverOthers) menu->EraseBackground(r, isHighlighted);
    if (isArrow) return DrawScrollArrow(*r, look & kLookUpArrow, colors.text);
    if (IsSeparator()) return DrawSeparator(*r);
    menu->IsBar() ? DrawTitle(*r, colors.text) : DrawContent(*r, colors, gray);
}

// A gray line with a light one beside it looks engraved. In a list row from 0 to 10 they are at 4
// and 5, on both sides of the middle.
void ListMenuItem::DrawSeparator(const Rect& r) {
    const int32_t h = (r.left + r.right) / 2, v = r.top + RectHeight(&r) / 2 - 1;
    if (GetMenu()->IsBar()) {
        Line(h, r.top + 4, h, r.bottom - 4, kGray);
        Line(h + 1, r.top + 4, h + 1, r.bottom - 4, kLight);
    } else {
        Line(r.left + 2, v, r.right - 4, v, kGray);
        Line(r.left + 2, v + 1, r.right - 4, v + 1, kLight);
    }
}
void ListMenuItem::DrawTitle(const Rect& r, uint32_t color) {
    if (!HasName()) return;
    DrawText(r, kAlignCenter, GetName(), GetMenu()->font, color);
    // DrawText centers the name by itself, so the same left edge is worked out again here to put
    // the underline below the right character.
    const int32_t left = r.left + (RectWidth(&r) - TextWidth(GetMenu()->font)) / 2;
    DrawMnemonic(At(left, r.top + (RectHeight(&r) - GetMenu()->fontHeight) / 2), color);
}

// The cast relies on Draw, which has checked that the menu is a ListMenu. Columns follow from the
// left: with r.left 0 and a mark 12 wide, the mark takes 3 to 15 and the name starts at 17.
void ListMenuItem::DrawContent(const Rect& r, const RowColors& colors, bool gray) {
    const auto& menu = static_cast<const ListMenu&>(*GetMenu());
    const int32_t markWidth = ListMenu::GetCheckMarkWidth(), markLeft = r.left + kMenuMargin + 1;
    DrawCheckMark(Column(r, markLeft, markLeft + markWidth), colors);
    const int32_t textLeft = markLeft + markWidth + kMenuMargin;
    // A name wider than its column may run on into the shortcut column, up to the end of the row.
    if (HasName()) {
        DrawText(
            Column(r, textLeft, std::max(menu.bounds.left + menu.GetShortcutLeft(), textLeft + TextWidth(menu.font))),
            0, GetName(), menu.font, colors.text);
        DrawMnemonic(At(textLeft, r.top + (RectHeight(&r) - menu.fontHeight) / 2), colors.text);
    }
    if (ShowsShortcut()) {
        uint8_t text[256];
        ShortcutText(GetShortcut(), text, true);
        DrawText(Column(r, menu.bounds.left + menu.GetShortcutLeft(), r.right), 0, text, menu.font, colors.text);
    } else if (GetSubMenu()) {
        // Places the arrow at the right, but not left of GetShortcutRight, and at least 8 before
        // the edge. With r.right 200 and a mark 12 wide that is 184; if the shortcuts end at 195,
        // it is 192.
        const int32_t h = std::max(menu.bounds.left + menu.GetShortcutRight(), r.right - markWidth - 2 * kMenuMargin);
        DrawSubMenuArrow(r, std::min<int32_t>(h, r.right - 8), colors.text, gray);
    }
}

// Underlines the character that chooses the item.
void ListMenuItem::DrawMnemonic(Point text, uint32_t color) {
    // The position counts from 1, and 0 means that no character is underlined.
    if (!m_mnemonicPos) return;
    const int32_t font = GetMenu()->font, length = GetName()[0];
    const int32_t end = std::min(TCharToByteOffset(GetName() + 1, length, m_mnemonicPos - 1, font), length);
    // The underline runs between two measured widths, without and with the character. If they are
    // 14 and 22 and the text starts at 20, it goes from 34 to 41. For the first character the
    // width before it stays 0.
    Point32 before = {}, with = {};
    if (m_mnemonicPos > 1) TMeasureText(GetName() + 1, m_mnemonicPos - 1, font, &before);
    TMeasureText(GetName() + 1, end, font, &with);
    int16_t ascent = 0, descent = 0, leading = 0;
    TGetFontMetrics(font, &ascent, &descent, &leading);
    const int32_t v = text.v + ascent + 1;
    Line(text.h + before.h, v, text.h + with.h - 1, v, color);
}

// A mark of the item's own is shown even if the item isn't checked, and takes precedence over the
// common image. Without a usable image the mark is drawn with lines.
void ListMenuItem::DrawCheckMark(const Rect& column, const RowColors& colors) {
    const int32_t image = GetMark() ? static_cast<int32_t>(GetMark()) : ListMenu::GetCheckMarkImage();
    if (!IsChecked() && !GetMark()) return;
    Rect r;
    if (image && IIsImageInUse(image)) {
        IGetRect(image, &r);
        const int32_t width = RectWidth(&r), height = RectHeight(&r);
        DSetRectCtr(&r, (column.left + column.right) / 2, (column.top + column.bottom) / 2, width, height);
        return IDraw(image, nullptr, &r, Pair(colors.text, colors.fill), Pair(gMenuManager.textColor, kNoColor));
    }
    int32_t width, height;
    SysCheckMarkSize(&width, &height);
    DSetRectCtr(&r, (column.left + column.right) / 2, (column.top + column.bottom) / 2, width, height);
    // For a size of 9 by 9 at the origin the line goes through (0, 4), (3, 8) and (8, 0). The
    // second line, one pixel lower, makes the mark thicker.
    const Point mark[] = {At(r.left, r.top + height / 2), At(r.left + width / 3, r.bottom - 1), At(r.right - 1, r.top)};
    DSelectNormPen(colors.text, 0);
    DPolyLine(mark, 2);
    const Point below[] = {At(r.left, r.top + height / 2 + 1), At(r.left + width / 3, r.bottom),
                           At(r.right - 1, r.top + 1)};
    DPolyLine(below, 2);
}

// Unless highlighted, the row keeps the background that is already painted.
void DrawExpandRow(const Rect& r, bool highlighted, const ListMenu& menu) {
    if (highlighted) {
        DSelectNormPen(kHighlight, 0);
        DPaintRect(&r);
    }
    DrawChevrons(r, highlighted ? kOnHighlight : menu.GetForeColor());
}
