/*
 * Checks how panel objects are drawn and what drawing accepts: greyed controls, the color behind
 * an object, draw states and lists of colors. The fixture covers a control with a part that paints
 * itself black, so that a test can count pixels in the window. States and color lists are checked
 * without a window.
 */
#include "panel/PanelDrawing.h"

#include <cstring>
#include <memory>

#include "DebugCapture.h"
#include "QXManager/Colors.h"
#include "QXManager/Pens.h"
#include "actions/PanelClick.h"
#include "heapobjs/Cosmetic.h"
#include "mgcore/MemoryManager.h"
#include "panel/PanelOpening.h"
#include "vi/VIFactory.h"

namespace {

struct BlackPart final : Part {
    void Draw(void*, int32_t) override {
        const PenScope pen;
        DSelectNormPen(0, 0);
        DPaintRect(&bounds);
    }
};
constexpr int32_t kBlackClass = 396;
// Registered while the program starts, so the class is known when a fixture makes its first part.
HeapClassRegistration<BlackPart> gBlackClass(kBlackClass, "Black", kPartClass, "COSM");

struct PanelDrawingTest : WindowsFixture {
    std::unique_ptr<VirtualInstrument> vi{CreateVI(kStandardVI, {}, nullptr)};
    SuperCluster* panel = MakeFullPanel(*vi);
    DDO* control = AddToPane<DDO>(panel->GetPane(), kDDOClass, {10, 10, 20, 20});
    Part* part = AddPart<BlackPart>(control, kBlackClass, kFramePart, {10, 10, 20, 20});
};

TEST_F(PanelDrawingTest, AGreyedControlLosesEveryOtherPixel) {
    ASSERT_TRUE(OpenFrontPanel(vi.get(), true));
    const WindHandle window = HeapGetWindow(vi->GetFPHeap());
    // Pumps first, so that a pending update is painted before the 10 by 10 pixels are read.
    const auto blackPixels = [&] {
        Pump();
        int black = 0;
        for (int y = 10; y < 20; y++)
            for (int x = 10; x < 20; x++) black += !PixelAt(window, x, y);
        return black;
    };
    EXPECT_EQ(100, blackPixels());
    control->objFlags |= kObjGreyed;
    oUpdate(control, 2);
    // Half of the 100 pixels keep their black; the others show what lies behind.
    EXPECT_EQ(50, blackPixels());
}

TEST_F(PanelDrawingTest, TheCanvasIsTheFirstOpaqueColorBehindAnObject) {
    Pane* const pane = panel->GetPane();
    auto* const content = AddPart<Cosmetic>(pane, kCosmeticClass, kContentPart, {0, 0, 100, 200});
    content->bgColor = 0x112233;
    ObjectHeap* heap = nullptr;
    const BasicObject* found = nullptr;
    // The search goes outwards from the part. It takes the color from the content of the pane, but
    // names the pane itself as the object found.
    EXPECT_EQ(0x112233u, GetObjCanvasColor(part, 0xFFFFFF, &heap, &found));
    EXPECT_EQ(pane, found);
    EXPECT_EQ(0x112233u, PanelBackgroundColor(pane->heap));
    content->bgColor = kNoColor;
    // Without any opaque color the given default comes back, and both results are reset to null
    // instead of keeping the last find.
    EXPECT_EQ(0xFFFFFFu, GetObjCanvasColor(part, 0xFFFFFF, &heap, &found));
    EXPECT_EQ(nullptr, found);
    EXPECT_EQ(nullptr, heap);
}

TEST(DrawStateTest, OnlySomeStatesAreKnown) {
    ObjectHeap* const heap = NewObjHeap(kPanelHeap, kExtensionClass, 0);
    for (const int32_t state : {1, 2, 4, 68, 8}) EXPECT_EQ(state, CheckDrawState(heap, state));
    DebugCapture messages;
    // An unknown state is returned unchanged, too; the warning is the only difference.
    EXPECT_EQ(3, CheckDrawState(heap, 3));
    EXPECT_TRUE(messages.Has(kDWarn, "incorrect value of drawState"));
    DisposeHeapWithData(heap);
}

TEST(ColorListTest, EveryColorMustBeOneToDrawWith) {
    EXPECT_EQ(0, ValidateColorList(nullptr));
    // A color may use its lower 24 bits. 0xFF8000 fits, while 0x1000000 has a bit above them and
    // gives 1077. A list that is null is valid.
    for (const auto& [color, expected] : {std::pair{0u, 0}, {0xFF8000u, 0}, {0x1000000u, 1077}, {0x7000000u, 1077}}) {
        uint8_t bytes[8 + 16] = {1};  // the count, and the one record
        // The record starts at 8, behind the count and its padding, and its color lies 8 further
        // on.
        std::memcpy(bytes + 16, &color, 4);
        UHandle list = nullptr;
        ASSERT_EQ(0, DSSetHandleFromBytes(&list, bytes, sizeof bytes));
        EXPECT_EQ(expected, ValidateColorList(list)) << color;
        DSDisposeHandle(list);
    }
}

}  // namespace
