/*
 * Checks how points, action records and drawing are moved between an object's own coordinates and
 * those of the panel around it. Scroll gives a pane a content part and an origin, so what lies in
 * the pane is shifted by the content's corner plus the origin, (10 - 5, 20 - 7) = (5, 13). The
 * tests look for this one shift in converted points, in mouse actions, in a panel hosted by
 * another panel and in the pixels of an opened window.
 */
#include "heapobjs/CoordSystems.h"

#include <memory>

#include "DebugCapture.h"
#include "QXManager/Colors.h"
#include "actions/PanelClick.h"
#include "heapobjs/Cosmetic.h"
#include "heapobjs/EventContexts.h"
#include "panel/PanelOpening.h"
#include "panes/PaneHierarchy.h"
#include "vi/VIFactory.h"

namespace {

std::unique_ptr<VirtualInstrument> MakeVI() {
    return std::unique_ptr<VirtualInstrument>(CreateVI(kStandardVI, {}, nullptr));
}
// The result tells where the object's coordinate system begins, not where its bounds lie: the
// scroll bar at (10, 180) gives (0, 0).
Point GlobalOf(BasicObject* object) {
    Point origin = {};
    object->LocalToGlobal(&origin);
    return origin;
}
// The point is evaluated twice and the macro makes two statements, so the argument must have no
// side effects and an if around it needs braces.
#define EXPECT_POINT(vertical, horizontal, point) \
    EXPECT_EQ(vertical, (point).v);               \
    EXPECT_EQ(horizontal, (point).h)

// A pane whose content begins at (10, 20), scrolled by 5 down and 7 to the right.
Pane* Scroll(Pane* pane) {
    AddPart<Part>(pane, kPartClass, kContentPart, {10, 20, 90, 180});
    pane->origin = {-5, -7};
    return pane;
}

TEST(CoordSystemsTest, WhatLiesInAScrolledPaneMovesWithIt) {
    const auto vi = MakeVI();
    Pane* const pane = Scroll(MakePanel(*vi));
    auto* const control = AddToPane<DDO>(pane, kDDOClass, {0, 0, 30, 60});
    Part* const text = AddPart<Part>(control, kPartClass, kTextPart, {0, 0, 10, 10});
    Part* const bar = AddPart<Part>(pane, kPartClass, kVerticalBarPart, {10, 180, 90, 190});
    EXPECT_POINT(5, 13, GlobalOf(control));
    EXPECT_POINT(5, 13, GlobalOf(text));
    EXPECT_POINT(0, 0, GlobalOf(bar));
    Point back = {5, 13};
    text->GlobalToLocal(&back);
    EXPECT_POINT(0, 0, back);

    EXPECT_EQ(pane, FindOwningCoordSystem(vi->GetFPHeap(), text).object);
    EXPECT_EQ(pane, FindOwningPane(text));
    Point point = {5, 13};
    GlobalPointToTopLeftPane(vi->GetFPHeap(), &point);
    EXPECT_POINT(0, 0, point);

    ActionRecord record;
    record.where = {50, 50};
    // (50, 50) less the shift of (5, 13) gives (45, 37), and the way back adds it again.
    ObjConvertArgsFromAncestor(text, pane, record);
    EXPECT_POINT(45, 37, record.where);
    ObjConvertArgsToAncestor(text, pane, record);
    EXPECT_POINT(50, 50, record.where);
    DebugCapture messages;
    // With the roles swapped, going up from the pane never meets the text, which ends in the
    // warning.
    ObjConvertArgsToAncestor(pane, text, record);
    EXPECT_TRUE(messages.Has(kDWarn, "Specified ancestor not found in object's ownership chain"));
}

TEST(CoordSystemsTest, WhatActionsCarryComesBackInThePanelsCoordinates) {
    const auto vi = MakeVI();
    Pane* const pane = Scroll(MakePanel(*vi));
    AddToPane<Cosmetic>(pane, kCosmeticClass, {0, 0, 40, 60});
    NewDoEventContext context;
    ActionRecord record;
    record.rect = {12, 25, 13, 26};  // at the pointer
    EXPECT_EQ(kIdleAction, pane->Mouse({kOtherTool, {12, 25}, 0}, context.First(), record));
    EXPECT_EQ(12, record.rect.top);
    EXPECT_EQ(25, record.rect.left);
    record = {};
    EXPECT_EQ(kTrackAction, pane->Mouse({kPressTool, {12, 25}, 0}, context.First(), record));
    EXPECT_POINT(12, 25, record.track.where);
}

TEST(CoordSystemsTest, APanelInAnotherOneGoesOnThere) {
    const auto outer = MakeVI(), inner = MakeVI();
    Pane* const place = Scroll(MakePanel(*outer));
    auto* const control = AddToPane<DDO>(MakePanel(*inner), kDDOClass, {1, 1, 9, 9});
    EXPECT_POINT(0, 0, GlobalOf(control));
    ObjectHeap* const heap = inner->GetFPHeap();
    uint32_t uid = 100;
    auto* const sub = static_cast<DDO*>(NewObject(outer->GetFPHeap(), 0, kSubPanelClass, &uid));
    // The inner heap names its host by heap and uid, and the host's owner leads on to the scrolled
    // pane. Both links are needed before the inner control gains the shift.
    sub->owner = place;
    *HeapGetParentRec(heap) = {outer->GetFPHeap(), uid};
    EXPECT_POINT(5, 13, GlobalOf(control));
    EXPECT_EQ(sub, HeapGetHost(heap));
    EXPECT_EQ(outer->GetFPHeap(), HeapGetTop(heap));

    // Without the outer heap the inner panel has to give (0, 0) again, although its parent record
    // was filled in above.
    outer->SetFPHeap(nullptr);
    EXPECT_POINT(0, 0, GlobalOf(control));
}

struct PaintedControl final : DDO {
    uint32_t fill;
    void Draw(void*, int32_t) override {
        DSelectNormPen(fill ? fill : 0x0000FF, 0);
        DPaintRect(&bounds);
    }
};
constexpr int32_t kPaintedClass = 399;
HeapClassRegistration<PaintedControl> gPaintedClass(kPaintedClass, "Painted", kDDOClass, "DDO ");

struct CoordSystemPortTest : WindowsFixture {};

TEST_F(CoordSystemPortTest, ObjectsDrawWhereTheyAreAndNotBeyondTheirPane) {
    const auto vi = MakeVI();
    Pane* const pane = Scroll(MakePanel(*vi));
    auto* const control =
        AddToPane<PaintedControl>(pane, kPaintedClass, {0, 0, 40, 60});  // at (5, 13), cut at (10, 20)
    ASSERT_TRUE(OpenFrontPanel(vi.get(), true));
    const WindHandle window = HeapGetWindow(vi->GetFPHeap());
    Pump();
    constexpr uint32_t kBlue = 0x0000FF, kCanvas = 0xE2E2E2;
    // PixelAt takes the horizontal position first, while Rect and Point begin with the vertical
    // one. The control covers rows 5 to 44 and columns 13 to 72, of which only those from row 10
    // and column 20 on are seen.
    EXPECT_EQ(kCanvas, PixelAt(window, 19, 12));
    EXPECT_EQ(kCanvas, PixelAt(window, 22, 9));
    EXPECT_EQ(kBlue, PixelAt(window, 20, 10));
    EXPECT_EQ(kBlue, PixelAt(window, 72, 44));
    EXPECT_EQ(kCanvas, PixelAt(window, 73, 44));

    control->fill = 0x00FF00;
    oUpdate(control, 2);
    Pump();
    EXPECT_EQ(0x00FF00u, PixelAt(window, 20, 10));
    EXPECT_EQ(0x00FF00u, PixelAt(window, 72, 44));

    // At any time, whatever is being drawn.
    {
        const ObjCoordSystemScope port(control);
        DSelectNormPen(0xFF0000, 0);
        // One pixel at (30, 30) in the control's coordinates lands at row 35, column 43.
        const Rect r = {30, 30, 31, 31};
        DPaintRect(&r);
    }
    XSync(gDisplay, 0);
    EXPECT_EQ(0xFF0000u, PixelAt(window, 43, 35));
    DebugCapture messages;
    ObjCoordSystemRestoreGPort();
    EXPECT_TRUE(messages.Has(kDWarn, "ObjCoordSystemRestoreGPort called when no states exist to restore"));
}

}  // namespace
