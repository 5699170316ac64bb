/*
 * Draws Booleans in a real window and judges them by their pixels, not by their fields. The
 * fixture makes the panel; each test fills it through Add() before calling Open(), then takes
 * pictures of the window before and after an event and compares them. One test clicks controls of
 * several looks, the other moves a key from button to button and then to a window behind another.
 */
#include <vector>

#include "AppTexts.h"
#include "actions/RunningPanel.h"
#include "controls/Boolean.h"
#include "heapobjs/MultiCosmetic.h"
#include "heapobjs/PanelImages.h"
#include "heapobjs/PropCallHelper.h"
#include "panel/WindowPicture.h"
#include "tdcore/TDContainer.h"

namespace {

// A panel of Booleans that look as saved ones do.
class BooleanLooksThreadTest : public RunningPanelTest {
protected:
    SuperCluster* panel = nullptr;

    void SetUp() override {
        RunningPanelTest::SetUp();
        panel = MakeFullPanel(program->vi, {0, 0, 200, 300});
    }
    // The control and its button part share one rectangle, so a click in the middle of the place
    // hits the button. Entry 0 is the look when off, entry 1 when on.
    StdBool* Add(Rect place, int32_t off, int32_t on) {
        auto* const boolean = AddControl<StdBool>(panel, kBooleanClass, GetBooleanTDR(), place);
        auto* const face = AddPart<MultiCosmetic>(boolean, kMultiCosmeticClass, kButtonPart, place);
        face->entries = new MultiCosmetic::Entry[2]();
        face->count = 2;
        face->entries[0].image = GetPanelImage(off);
        face->entries[1].image = GetPanelImage(on);
        // The part draws from its own image, so it starts with the one for off.
        face->image = face->entries[0].image;
        face->fgColor = 0xB0B0B0;
        face->bgColor = 0x64C850;
        return boolean;
    }
    // Reads the rectangle row by row. {10, 10, 40, 90} is top, left, bottom, right, so it gives 30
    // rows of 80 pixels, 2400 values. The mask drops whatever lies above the 24 color bits, which
    // would upset a comparison.
    static std::vector<uint32_t> Pixels(WindHandle window, const Rect& r) {
        std::vector<uint32_t> pixels;
        XImage* image = XGetImage(gDisplay, WGetXWindow(window), r.left, r.top, unsigned(RectWidth(&r)),
                                  unsigned(RectHeight(&r)), AllPlanes, ZPixmap);
        for (int v = 0; v < RectHeight(&r); v++)
            for (int h = 0; h < RectWidth(&r); h++) pixels.push_back(uint32_t(XGetPixel(image, h, v)) & 0xFFFFFF);
        XDestroyImage(image);
        return pixels;
    }
};

TEST_F(BooleanLooksThreadTest, AClickShowsTheOtherState) {
    const struct {
        const char* what;
        Rect place;
        int32_t off, on;
    } cases[] = {{"push button", {10, 10, 40, 90}, 51, 54},     {"round button", {10, 100, 50, 140}, 42, 45},
                 {"lamp", {10, 150, 40, 180}, 84, 85},          {"switch", {60, 10, 120, 40}, 62, 63},
                 {"toggle", {60, 60, 120, 90}, 66, 67},         {"check box", {60, 110, 73, 123}, 296, 297},
                 {"radio button", {60, 140, 73, 153}, 292, 293}};
    for (const auto& c : cases) Add(c.place, c.off, c.on);
    const WindHandle window = Open();
    for (const auto& c : cases) {
        const std::vector<uint32_t> before = Pixels(window, c.place);
        // A control that drew nothing would leave one flat color, and the comparison after the
        // click would then prove little.
        EXPECT_NE(before, std::vector<uint32_t>(before.size(), before[0])) << c.what;
        ::Click(window, (c.place.left + c.place.right) / 2, (c.place.top + c.place.bottom) / 2);
        WindowsFixture::Pump();
        EXPECT_NE(before, Pixels(window, c.place)) << c.what;
    }
}

TEST_F(BooleanLooksThreadTest, TheButtonThatReturnPressesHasARing) {
    constexpr uint32_t kKey = 0x633380B;
    const AppTexts texts;
    StdBool* const buttons[] = {Add({10, 10, 40, 90}, 272, 273), Add({60, 10, 90, 90}, 272, 273)};
    const WindHandle window = Open();
    const TDImpPtr& flag = GetBooleanTDR();
    // The key is a cluster of three flags and a string, hence the string is element 3.
    PropRequest key((MakeClusterTD() << flag << flag << flag << GetStringTDR()).Canonical());
    ASSERT_EQ(0, key.value.Element(3).SetString("return"));
    // The second pass gives the same key to the other button, so the picture has to change again.
    for (StdBool* const button : buttons) {
        const std::vector<uint32_t> before = PictureOf(window);
        EXPECT_EQ(kReplyLookChanged, key.Write(button, {kKey}));
        EXPECT_NE(before, PictureOf(window));
        EXPECT_EQ(0u, PixelsLeftBehind(window)) << "only one button has it";
    }

    const std::vector<uint32_t> inFront = PictureOf(window);
    LoadedVI other(nullptr);
    MakeFullPanel(other.vi, {0, 0, 50, 50});
    ASSERT_TRUE(OpenFrontPanel(&other.vi, true));
    // Top 300 and left 400 lie beyond the first panel's 200 by 300.
    const Rect beside = {300, 400, 350, 450};
    WSize(HeapGetWindow(other.vi.GetFPHeap()), &beside, 0, 0);
    EXPECT_NE(inFront, PictureOf(window)) << "the key presses nothing there now";
    EXPECT_EQ(0u, PixelsLeftBehind(window));
    WActivate(window, true);
    // Back in front, the window must match its earlier picture pixel for pixel.
    EXPECT_EQ(inFront, PictureOf(window));
}

}  // namespace
