#include "menus/LinePictMenus.h"

#include <algorithm>
#include <iterator>

#include "QXManager/Colors.h"
#include "QXManager/Pens.h"
#include "menus/BaseMenu.h"
#include "mgcore/QXExcept.h"

namespace {

class PictureMenu final : public ListMenu {
public:
    PictureMenu(int32_t id, int32_t width, const MenuPicture& picture)
        : ListMenu(nullptr, id, 0), m_width(width), m_picture(picture) {}
    BaseMenu* Clone(int32_t newMenuID) const override { return new PictureMenu(*this, newMenuID); }
    void CalcSize(const Rect* screen) override {
        minWidth = m_width + GetCheckMarkWidth() + 2 * kMargin;
        ListMenu::CalcSize(screen);
    }

protected:
    void DrawRow(int32_t position, const Rect& r, uint32_t look) override {
        constexpr uint32_t kOnHighlight = kNoColor + 9;
        ListMenu::DrawRow(position, r, look);
        const Rect place = {r.top, int16_t(r.left + GetCheckMarkWidth() + kMargin), r.bottom,
                            int16_t(r.right - kMargin)};
        const PenScope pen;
        m_picture(position, place, look & (kLookHighlighted | kLookPressed) ? kOnHighlight : GetForeColor());
    }

private:
    static constexpr int32_t kMargin = 5;
    PictureMenu(const PictureMenu& other, int32_t id)
        : ListMenu(other, id), m_width(other.m_width), m_picture(other.m_picture) {}
    const int32_t m_width;
    const MenuPicture m_picture;
};

constexpr int32_t kLineLength = 90;
void DrawLine(const Rect& r, uint32_t color, int32_t width, int32_t style) {
    PenState state = {};
    state.fore = color;
    state.width = int16_t(width);
    state.style = uint32_t(style);
    std::fill(std::begin(state.pattern), std::end(state.pattern), uint8_t{0xFF});
    DSetPenState(gPlotPen, kPenAll, &state);
    DSelectPen(gPlotPen, 0, 0xFFFFFF);
    const int32_t v = (r.top + r.bottom) / 2;
    DMoveTo(r.left, v);
    DLineTo(std::min<int32_t>(r.right, r.left + kLineLength), v);
}
// Marks the thinnest line, which looks like the next one on screens; on paper they differ.
void DrawHairlineMarks(const Rect& r) {
    const int32_t v = (r.top + r.bottom) / 2, middle = (r.left + std::min<int32_t>(r.right, r.left + kLineLength)) / 2;
    for (const int32_t h : {middle - 5, middle + 5}) {
        DMoveTo(h, v - 4);
        DLineTo(h, v + 4);
    }
}

}  // namespace

MgErr NewPictureMenu(BaseMenu** out, int32_t menuID, int32_t items, int32_t width, const MenuPicture& picture) {
    *out = nullptr;
    if (MgErr err = TryMgErr([&] { *out = new PictureMenu(menuID, width, picture); })) return err;
    for (int32_t i = 0; i < items; i++) {
        static constexpr uint8_t kBlank[] = {1, ' '};
        BaseMenuItem* item = nullptr;
        MgErr err = NewListMenuItem(&item, kBlank);
        if (!err) err = MenuInsertItem(*out, item, kLastMenuItem);
        if (!err) continue;
        DisposeMenu(*out);
        *out = nullptr;
        return err;
    }
    return kErrNone;
}
MgErr NewLineStylePictMenu(int32_t menuID, BaseMenu** out) {
    return NewPictureMenu(out, menuID, 5, kLineLength,
                          [](int32_t item, const Rect& r, uint32_t color) { DrawLine(r, color, 1, item - 1); });
}
MgErr NewLineWidthPictMenu(int32_t menuID, BaseMenu** out) {
    return NewPictureMenu(out, menuID, 6, kLineLength, [](int32_t item, const Rect& r, uint32_t color) {
        DrawLine(r, color, item - 1, 0);
        if (item == 1) DrawHairlineMarks(r);
    });
}
