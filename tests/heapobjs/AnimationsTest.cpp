#include "heapobjs/Animations.h"

#include <climits>
#include <memory>

#include "TempFolder.h"
#include "actions/RunningPanel.h"
#include "panel/PanelOpening.h"
#include "qxrt/Images.h"
#include "qxrt/Paths.h"
#include "vi/VIFactory.h"

using namespace std::string_literals;

namespace {

// Blue and green in turn, for ever.
int32_t BlinkingImage() {
    const TempFolder folder;
    const std::string colors = "\xFF\0\0\0\xFF\0\0\0\xFF\0\0\0"s, control = "!\xF9\4\0\x0A\0\0\0"s;
    const std::string name =
        folder.Write("image", "GIF89a\2\0\1\0\x91\0\0"s + colors + "!\xFF\xBNETSCAPE2.0\3\1\0\0\0"s + control +
                                  ",\0\0\0\0\2\0\1\0\0\2\2\x84\x0A\0"s + control + ",\1\0\0\0\1\0\1\0\0\2\2\x4C\1\0;"s);
    Path path = nullptr;
    int32_t image = 0;
    EXPECT_EQ(kErrNone, FFileSystemCStrToPath(name.c_str(), &path));
    EXPECT_EQ(kErrNone, IGetFile(path, &image, 0));
    FDestroyPath(&path);
    return image;
}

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
    for (const uint32_t color : {kBlue, kGreen, kBlue, kGreen})
        EXPECT_TRUE(WindowsFixture::PumpUntil([&] { return WindowsFixture::PixelAt(window, 11, 10) == color; }))
            << color;
    ClosePanel(vi->GetFPHeap());
    const uint32_t start = MilliSecs();
    WindowsFixture::PumpUntil([start] { return MilliSecs() - start > 250; });
    ASSERT_TRUE(OpenFrontPanel(vi.get(), true));
    EXPECT_TRUE(WindowsFixture::PumpUntil(
        [&] { return WindowsFixture::PixelAt(HeapGetWindow(vi->GetFPHeap()), 11, 10) == kBlue; }));
}

}  // namespace
