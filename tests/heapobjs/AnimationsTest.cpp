/*
 * Checks that a cosmetic carrying a blinking image counts as animated and that its pixel changes
 * only through the message pump while the panel is open. One decoration goes through open, close
 * and reopen.
 */
#include "heapobjs/Animations.h"

#include <climits>
#include <memory>

#include "actions/RunningPanel.h"
#include "heapobjs/BlinkingImage.h"
#include "panel/PanelOpening.h"
#include "vi/VIFactory.h"

namespace {

using AnimationsThreadTest = PanelProgramsTest;
TEST_F(AnimationsThreadTest, AnImageMovesAsLongAsItsPanelShows) {
    constexpr uint32_t kBlue = 0x0000FF, kGreen = 0x00FF00;
    const std::unique_ptr<VirtualInstrument> vi(CreateVI(kStandardVI, {}, nullptr));
    auto* const decoration = AddToPane<Cosmetic>(MakeFullPanel(*vi)->GetPane(), kCosmeticClass, {10, 10, 11, 12});
    EXPECT_FALSE(ALCosmeticHasAnimation(decoration));
    EXPECT_EQ(INT_MAX, ALGetCosmeticFrameDelay(decoration, 0));
    decoration->image = BlinkingImage();
    EXPECT_TRUE(ALCosmeticHasAnimation(decoration));
    ASSERT_TRUE(OpenFrontPanel(vi.get(), true));
    WindowsFixture::Pump();
    const WindHandle window = HeapGetWindow(vi->GetFPHeap());
    // Going round twice shows that the blinking repeats rather than changing once. The decoration
    // covers row 10, columns 10 and 11, so the sampled pixel is its right one.
    for (const uint32_t color : {kBlue, kGreen, kBlue, kGreen})
        EXPECT_TRUE(WindowsFixture::PumpUntil([&] { return WindowsFixture::PixelAt(window, 11, 10) == color; }))
            << color;
    ClosePanel(vi->GetFPHeap());
    const uint32_t start = MilliSecs();
    WindowsFixture::PumpUntil([start] { return MilliSecs() - start > 250; });
    ASSERT_TRUE(OpenFrontPanel(vi.get(), true));
    // The window is fetched again since the panel was closed in between.
    EXPECT_TRUE(WindowsFixture::PumpUntil(
        [&] { return WindowsFixture::PixelAt(HeapGetWindow(vi->GetFPHeap()), 11, 10) == kBlue; }));
}

}  // namespace
