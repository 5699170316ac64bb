// Upright slides on panels, with values from 0 to 10 from the pixel 90 to 10.
#pragma once
#include "controls/Slide.h"
#include "graphs/ScaleOnPanel.h"

// A unit is 8 pixels, so the middle of the thumb for a value v is at 90 - 8 * v: 2.5 gives 70. The
// thumb, the fill and the track differ in colour, so that a pixel tells which of them is seen.
class SlideOnPanelTest : public ScaleOnPanelTest {
protected:
    static StdSlide* AddSlide(SuperCluster* panel, const TDImpPtr& type, int16_t left) {
        constexpr uint32_t kFlags = Scale::kEndLabels | Scale::kEndTicks | Scale::kInnerLabels | Scale::kInnerTicks;
        auto* const slide = AddControl<StdSlide>(panel, kSlideClass, type, {0, left, 100, int16_t(left + 80)});
        const auto thumb =
            AddPart<Cosmetic>(slide, kCosmeticClass, kThumbPart, {0, int16_t(left + 50), 10, int16_t(left + 70)});
        thumb->image = GetPanelImage(kBarGlyph);
        thumb->fgColor = 0x0000FF;
        // The bottom edge is exclusive: 91 makes pixel 90, the place of the value 0, a part of the
        // track.
        const Rect track = {10, int16_t(left + 56), 91, int16_t(left + 64)};
        const auto fill = AddPart<Cosmetic>(slide, kCosmeticClass, kThumbFillPart, track);
        fill->image = GetPanelImage(kBarGlyph);
        fill->fgColor = 0xFF0000;
        const auto housing = AddPart<Cosmetic>(slide, kCosmeticClass, kHousingPart, track);
        housing->image = GetPanelImage(kBarGlyph);
        housing->fgColor = 0xFFFFFF;
        Scale* const scale = AddScale(slide, {0, left, 100, int16_t(left + 49)}, kFlags);
        // Not ASSERT_EQ, which can't be used in a function that returns a value.
        EXPECT_EQ(0, SetScaleRange(scale, kForceMarkers, 0, 10));
        return slide;
    }
};
