/*
 * Builds a ListMenu that takes its font, colours and one-pixel frame from fixed choices of its
 * own. The class stays local to the source, so NewSlideListMenu is the way to a first menu and
 * Clone the way to further ones.
 */
#include "menus/SlideListMenu.h"

#include "QXManager/Colors.h"
#include "QXManager/Fonts.h"
#include "menus/BaseMenu.h"
#include "mgcore/QXExcept.h"
#include "qxrt/Drawing.h"

namespace {

class SlideListMenu final : public ListMenu {
public:
    SlideListMenu(ConstPStr menuTitle, int32_t id) : ListMenu(menuTitle, id, kMenuSlides) {
        SetFont(gStandardFonts.system);
    }
    BaseMenu* Clone(int32_t newMenuID) const override { return new SlideListMenu(*this, newMenuID); }

    uint32_t GetForeColor() const override { return kFieldText; }
    uint32_t GetFillColors(uint32_t* back, bool highlighted) const override {
        // A caller that needs the fill colour alone passes null for back.
        if (back) *back = highlighted ? 0 : 0xFFFFFF;
        return highlighted ? kFieldHighlight : kField;
    }
    int32_t DrawFrame(const Rect& r, bool) override {
        DSelectNormPen(0, 0);
        DFrameRect(&r);
        return 1;
    }

private:
    static constexpr uint32_t kField = kNoColor + 0x11, kFieldText = kNoColor + 0x12, kFieldHighlight = kNoColor + 0x13;
    SlideListMenu(const SlideListMenu& other, int32_t id) : ListMenu(other, id) {}
};

}  // namespace

MgErr NewSlideListMenu(BaseMenu** out, ConstPStr title, int32_t menuID) {
    *out = nullptr;
    // The assignment comes last, so *out stays null if the construction throws.
    return TryMgErr([&] { *out = new SlideListMenu(title, menuID); });
}
