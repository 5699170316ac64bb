/*
 * Covers the calls through which external code, holding only a reference number, reads and changes
 * the size of a panel control and asks which kind of dialog control it looks like. The tests build
 * a panel in memory, put controls on its pane and turn the uid of each into a reference. The look
 * is mostly told by which image sits on which part, so the second test adds parts with images and
 * compares the kind that comes back.
 */
#include <memory>

#include "actions/RunningPanel.h"
#include "events/Above.h"
#include "heapobjs/MultiCosmetic.h"
#include "heapobjs/PanelImages.h"
#include "qxrt/Controls.h"
#include "tables/Tree.h"
#include "vi/VIFactory.h"

namespace {

using PanelExportsThreadTest = PanelProgramsTest;
TEST_F(PanelExportsThreadTest, ExternalCodeResizesControlsWithinTheirLimits) {
    const std::unique_ptr<VirtualInstrument> vi(CreateVI(kStandardVI, {}, nullptr));
    // Rectangles are top, left, bottom, right, so this one is 60 - 10 = 50 wide and 40 - 10 = 30
    // high.
    auto* const control = AddToPane<DDO>(MakeFullPanel(*vi)->GetPane(), kBooleanClass, {10, 10, 40, 60});
    AddPart<Cosmetic>(control, kCosmeticClass, kButtonPart, {10, 10, 40, 60});
    const uint32_t ref = RefOfPanelObject(vi.get(), control->uid);
    int32_t width = 0, height = 0, kind = 0;
    EXPECT_EQ(0, GetObjSizeFromRef(ref, &width, &height));
    EXPECT_EQ(50, width);
    EXPECT_EQ(30, height);
    // Both numbers go in as changes and come back as the changes that were made. The 10 is granted
    // in full, so the width becomes 60, while -1000 is cut to something above -30.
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
    // Without a place for the answer the call fails with 1, and the reference 0 below gives 53.
    EXPECT_EQ(1, IsDialogControlFromRef(ref, nullptr));
    EXPECT_EQ(53, GetObjSizeFromRef(0, &width, &height));
}

TEST_F(PanelExportsThreadTest, ExternalCodeLearnsWhatControlsLookLike) {
    const std::unique_ptr<VirtualInstrument> vi(CreateVI(kStandardVI, {}, nullptr));
    SuperCluster* const panel = MakeFullPanel(*vi);
    const auto kindOf = [&](const BasicObject* control) {
        // No case expects -2, so a call that leaves the kind untouched can't pass for -1.
        int32_t kind = -2;
        EXPECT_EQ(0, IsDialogControlFromRef(RefOfPanelObject(vi.get(), control->uid), &kind));
        return kind;
    };
    constexpr Rect kPlace = {10, 10, 40, 60};
    const struct {
        int32_t heapClass, kind;
        std::vector<std::pair<int16_t, int32_t>> images;  // of which part
    } cases[] = {{kNumericClass, 0, {{kFramePart, 301}}},
                 {kNumericClass, 3, {{2, 622}, {3, 623}, {10, 239}, {9, 301}}},
                 {kRingClass, 3, {{2, 622}, {3, 623}, {12, 239}, {9, 301}}},
                 {kRingClass, 2, {{28, 277}}},
                 {kStringClass, 1, {{11, 302}}},
                 {kPathClass, 15, {{9, 302}}},
                 {kSlideClass, 4, {{23, 628}, {8, 640}, {31, 346}}},
                 {kSlideClass, 5, {{8, 656}, {31, 658}}},
                 {kListboxControlClass, 6, {{9, 300}}},
                 {kTableControlClass, 7, {{9, 300}}},
                 {kBooleanClass, 10, {{21, 272}}},
                 {kBooleanClass, 11, {{21, 296}}},
                 {kBooleanClass, 12, {{21, 292}}},
                 {kRadioButtonsClass, 16, {{9, 303}}},
                 {kComboBoxClass, 17, {{9, 302}, {79, 664}}},
                 {kScrollbarClass, 18, {}},
                 {kTernaryClass, 20, {}},
                 {kStringClass, -1, {{11, 346}}}};
    for (const auto& c : cases) {
        auto* const control = AddToPane<DDO>(panel->GetPane(), c.heapClass, kPlace);
        for (const auto& [part, image] : c.images)
            AddPart<Cosmetic>(control, kCosmeticClass, part, kPlace)->image = GetPanelImage(image);
        EXPECT_EQ(c.kind, kindOf(control)) << c.heapClass;
    }
    auto* const tree = AddToPane<Tree>(panel->GetPane(), kTreeClass, kPlace);
    EXPECT_EQ(-1, kindOf(tree));
    // A tree is told by this flag, without an image.
    tree->treeFlags |= Tree::kFixedExpanders;
    EXPECT_EQ(8, kindOf(tree));
    auto* const tabs = AddToPane<DDO>(panel->GetPane(), kTabControlClass, kPlace);
    // The image sits on a part of the tab row, one level below the control that is asked about.
    auto* const row = AddPart<DDO>(tabs, kTabArrayClass, kTabPagePart, kPlace);
    AddPart<Cosmetic>(row, kCosmeticClass, kFramePart, kPlace)->image = GetPanelImage(301);
    EXPECT_EQ(9, kindOf(tabs));
    auto* const splitter = AddToPane<Grouper>(panel->GetPane(), kSplitterClass, kPlace);
    auto* const bar = AddPart<MultiCosmetic>(splitter, kMultiCosmeticClass, kSplitterBarPart, kPlace);
    EXPECT_EQ(-1, kindOf(splitter));
    // For a splitter the index of its bar decides.
    bar->index = 2;
    EXPECT_EQ(19, kindOf(splitter));
}

}  // namespace
