#include <memory>

#include "actions/RunningPanel.h"
#include "events/Above.h"
#include "heapobjs/MultiCosmetic.h"
#include "qxrt/Controls.h"
#include "vi/VIFactory.h"

namespace {

using PanelExportsThreadTest = PanelProgramsTest;
TEST_F(PanelExportsThreadTest, ExternalCodeResizesControlsWithinTheirLimits) {
    const std::unique_ptr<VirtualInstrument> vi(CreateVI(kStandardVI, {}, nullptr));
    auto* const control = AddToPane<DDO>(MakeFullPanel(*vi)->GetPane(), kBooleanClass, {10, 10, 40, 60});
    AddPart<Cosmetic>(control, kCosmeticClass, kButtonPart, {10, 10, 40, 60});
    const uint32_t ref = RefOfPanelObject(vi.get(), control->uid);
    int32_t width = 0, height = 0, kind = 0;
    EXPECT_EQ(0, GetObjSizeFromRef(ref, &width, &height));
    EXPECT_EQ(50, width);
    EXPECT_EQ(30, height);
    width = 10;
    height = -1000;
    EXPECT_EQ(0, ResizeObjFromRef(ref, &width, &height));
    EXPECT_EQ(10, width);
    EXPECT_GT(0, height);
    EXPECT_LT(-30, height) << "something stays";
    int32_t now = 0, nowHigh = 0;
    EXPECT_EQ(0, GetObjSizeFromRef(ref, &now, &nowHigh));
    EXPECT_EQ(60, now);
    EXPECT_EQ(30 + height, nowHigh);
    EXPECT_EQ(0, IsDialogControlFromRef(ref, &kind));
    EXPECT_EQ(-1, kind);
    EXPECT_EQ(1, IsDialogControlFromRef(ref, nullptr));
    EXPECT_EQ(53, GetObjSizeFromRef(0, &width, &height));
}

}  // namespace
