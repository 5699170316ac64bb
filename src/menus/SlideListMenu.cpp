#include "menus/SlideListMenu.h"

#include "QXManager/Colors.h"
#include "QXManager/Fonts.h"
#include "menus/BaseMenu.h"
#include "mgcore/QXExcept.h"
#include "qxrt/Drawing.h"

namespace {

class SlideListMenu final : public ListMenu {
public:
    SlideListMenu(ConstPStr menuTitle, int32_t id, bool plainFrame)
        : ListMenu(menuTitle, id, kMenuSlides), m_plainFrame(plainFrame) {
        if (plainFrame) SetFont(gStandardFonts.system);
    }
    BaseMenu* Clone(int32_t newMenuID) const override { return new SlideListMenu(*this, newMenuID); }

    uint32_t GetForeColor() const override { return m_plainFrame ? kFieldText : ListMenu::GetForeColor(); }
    uint32_t GetFillColors(uint32_t* back, bool highlighted) const override {
        if (!m_plainFrame) return ListMenu::GetFillColors(back, highlighted);
        if (back) *back = highlighted ? 0 : 0xFFFFFF;
        return highlighted ? kFieldHighlight : kField;
    }
    int32_t DrawFrame(const Rect& r, bool plain) override {
        if (!m_plainFrame) return ListMenu::DrawFrame(r, plain);
        DSelectNormPen(0, 0);
        DFrameRect(&r);
        return 1;
    }

private:
    static constexpr uint32_t kField = kNoColor + 0x11, kFieldText = kNoColor + 0x12, kFieldHighlight = kNoColor + 0x13;
    SlideListMenu(const SlideListMenu& other, int32_t id) : ListMenu(other, id), m_plainFrame(other.m_plainFrame) {}
    const bool m_plainFrame;
};

}  // namespace

MgErr NewSlideListMenu(BaseMenu** out, ConstPStr title, int32_t menuID, bool plainFrame) {
    *out = nullptr;
    return TryMgErr([&] { *out = new SlideListMenu(title, menuID, plainFrame); });
}
