/*
 * Checks the arithmetic that puts a menu bar, a toolbar and an icon pane above the content of a
 * panel. The fixture gives a standard VI a panel heap with fixed bounds, and the tests set the
 * heap's window flags and compare the resulting rectangles as text. One test goes from content to
 * window and back, at the limits of 16 bits too, and another nests the panel in a second one. No
 * window is opened for this: flags, bounds and parent heap are enough.
 */
#include "heapobjs/Above.h"
#include "panel/WindowAreas.h"

#include <gtest/gtest.h>

#include <memory>

#include "heapobjs/OHExtension.h"
#include "heapobjs/RectText.h"
#include "vi/VI.h"
#include "vi/VIFactory.h"

namespace {

// Without fonts the titles of a menu bar are 6 pixels high.
struct WindowAreasTest : testing::Test {
    void SetUp() override {
        heap = NewObjHeap(kPanelHeap, kExtensionClass, 0);
        ASSERT_EQ(0, vi->SetFPHeap(heap));
        // Top, left, bottom, right: areas above the content have to end at row 100 and stay
        // between columns 50 and 450.
        HeapExtension(heap)->pBounds = {100, 50, 300, 450};
    }
    std::string AreasWith(uint16_t flags) {
        HeapExtension(heap)->winFlags = flags;
        Rect menus, toolbar, band, pane, icon;
        GetMenuBarRect(heap, &menus);
        GetStatePanelRect(heap, &toolbar, &band);
        GetIconPaneRect(heap, &pane, &icon);
        std::string all;
        for (const Rect& r : {menus, toolbar, band, pane, icon}) all += Text(r) + ", ";
        return all;
    }

    std::unique_ptr<VirtualInstrument> vi{CreateVI(kStandardVI, {}, nullptr)};
    ObjectHeap* heap = nullptr;
};

TEST_F(WindowAreasTest, LieAboveTheContentOfAPanel) {
    const int bar = GetMenuBarHeight();
    const auto rect = [](int top, int left, int bottom, int right) {
        return Text({int16_t(top), int16_t(left), int16_t(bottom), int16_t(right)}) + ", ";
    };
    const std::string none = "0 0 0 0, ";
    EXPECT_EQ(none + none + none + none + none, AreasWith(kFrameHorizScrollBar | kFrameVertScrollBar));
    EXPECT_EQ(none + rect(76, 50, 100, 450) + rect(76, 50, 100, 450) + none + none, AreasWith(kFrameStatePanel));
    EXPECT_EQ(rect(100 - bar, 50, 100, 450) + none + none + none + none, AreasWith(kFrameMenuBar));
    // The icon pane takes 35 columns, 450 - 415, and makes the strip 35 high instead of 24. The
    // band keeps its 24 and is centred in it: 65 + 5 = 70, to 94.
    EXPECT_EQ(none + rect(65, 50, 100, 415) + rect(70, 50, 94, 415) + rect(65, 415, 100, 450) + rect(66, 417, 98, 449),
              AreasWith(kFrameStatePanel | kFrameIconPane));
    HeapExtension(heap)->winFlags = kFrameStatePanel | kFrameMenuBar;
    WEvent click = {};
    click.input.where = {80, 60};
    EXPECT_FALSE(IsFrameAreaHit(click, heap)) << "a panel has its scroll bars in itself";
}

TEST_F(WindowAreasTest, AreAddedToTheContentAndTakenAway) {
    const int above = GetMenuBarHeight() + 24;
    const Rect content = {0, 0, 100, 200};
    const uint16_t all = kFrameStatePanel | kFrameMenuBar | kFrameHorizScrollBar | kFrameVertScrollBar;
    // Scroll bars add 15 at the bottom and the right, so 100 becomes 115 and 200 becomes 215. With
    // true as the last argument they are left out.
    const Rect window = ContentToWindowRect(all, content, false);
    EXPECT_EQ(Text({int16_t(-above), 0, 115, 215}), Text(window));
    EXPECT_EQ(Text(content), Text(WindowToContentRect(all, window, false)));
    EXPECT_EQ(Text({int16_t(-above), 0, 100, 200}), Text(ContentToWindowRect(all, content, true)));
    EXPECT_EQ(32767, ContentToWindowSize(all, {32760, 10}, true).height);
    EXPECT_EQ(0, WindowToContentSize(all, {10, 10}, true).height);
    EXPECT_EQ(-32767, ContentToWindowRect(all, {-32768, 0, 0, 0}, true).top) << "files can say any place";
}

TEST_F(WindowAreasTest, APanelWithinAnotherOneHasNone) {
    const std::unique_ptr<VirtualInstrument> outer(CreateVI(kStandardVI, {}, nullptr));
    ObjectHeap* const around = NewObjHeap(kPanelHeap, kExtensionClass, 0);
    ASSERT_EQ(0, outer->SetFPHeap(around));
    ASSERT_EQ(0, HeapSetParentHeapAndObjID(heap, around, 1));
    HeapExtension(heap)->winFlags = kFrameStatePanel;
    Rect toolbar;
    EXPECT_FALSE(GetStatePanelRect(heap, &toolbar));
    EXPECT_EQ("0 0 0 0", Text(toolbar));
    // Once the outer VI has given up its panel, the same flags give a toolbar again.
    outer->SetFPHeap(nullptr);
    EXPECT_TRUE(GetStatePanelRect(heap, &toolbar)) << "that has gone";
}

}  // namespace
