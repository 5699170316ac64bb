/*
 * Checks how panes scroll, how their objects follow a new size, how splitters share out the room
 * and how the mouse works on both. The first tests call the panes directly, on panels without a
 * window. Those of PaneWindowTest open the panel, send it events and pump before they read origins
 * or pixels. Points and rectangles give the vertical value first, and an origin is the negative of
 * the distance scrolled, so 50 down is an origin.v of -50.
 */
#include "panes/Pane.h"

#include <cstring>
#include <memory>

#include "QXManager/Images.h"
#include "QXManager/ScrollBars.h"
#include "controls/Scrollbar.h"
#include "controls/Slide.h"
#include "heapobjs/EventContexts.h"
#include "heapobjs/PanelImages.h"
#include "heapobjs/PropCallHelper.h"
#include "panel/PanelOpening.h"
#include "panes/GuideLines.h"
#include "panes/PaneHierarchy.h"
#include "panes/PaneSizing.h"
#include "panes/SplitPanel.h"
#include "tdcore/SharedTDs.h"
#include "tdcore/TDCluster.h"
#include "vi/VIState.h"

namespace {

TEST(PaneTest, ScrollsAsFarAsThereIsSomethingToShow) {
    const auto vi = MakeVI();
    Pane* const pane = Furnish(MakeFullPanel(*vi)->GetPane());
    AddToPane<Cosmetic>(pane, kCosmeticClass, {20, 20, 290, 100});
    // The two bars take 16 pixels each from the pane of 100 by 200.
    EXPECT_RECT((Rect{0, 0, 84, 184}), GetPaneVisibleRect(pane));
    // The document reaches 10 pixels beyond the lowest object, 290 + 10, and is at least as wide
    // as the view.
    EXPECT_RECT((Rect{0, 0, 300, 184}), GetPaneDocBounds(pane));

    // A hidden control takes no room.
    auto* const controller = AddToPane<FPDCO>(pane, kFPDCOClass);
    auto* const control = static_cast<DDO*>(NewObject(pane->heap, 0, kDDOClass));
    controller->ddo = control;
    control->owner = controller;
    control->bounds = {500, 500, 600, 600};
    control->objFlags |= kObjHidden;
    Rect objects;
    pane->GetRect(&objects, 8);
    EXPECT_RECT((Rect{20, 20, 290, 100}), objects);
    EXPECT_RECT((Rect{0, 0, 300, 184}), GetPaneDocBounds(pane));

    // The step of 20 to the right has no effect, since the document is no wider than the view.
    ScrollPane(pane, 50, 20);
    EXPECT_RECT((Rect{50, 0, 134, 184}), GetPaneVisibleRect(pane));
    ScrollPane(pane, 1000, 0);
    // The view stops where its lower edge meets that of the document: 300 - 84 = 216.
    EXPECT_RECT((Rect{216, 0, 300, 184}), GetPaneVisibleRect(pane));
    // With this flag the limits of the document don't hold, so the view goes 200 to the right of
    // an object that ends at 100.
    ScrollPane(pane, 0, 200, kScrollAnywhere);
    EXPECT_EQ(-200, pane->origin.h);
    RevealPaneRect(pane, {10, 30, 20, 40});
    // The rectangle was above the view and to the left of it, so the view moves until their top
    // left corners meet.
    EXPECT_RECT((Rect{10, 30, 94, 214}), GetPaneVisibleRect(pane));

    SetPaneOrigin(pane, {32000, -32000});
    // Origins are held within 30000 either way, which leaves some distance to the limits of 16-bit
    // coordinates.
    EXPECT_EQ(30000, pane->origin.v);
    EXPECT_EQ(-30000, pane->origin.h);
}

TEST(PaneTest, SharesItsRoomWithTheBars) {
    const auto vi = MakeVI();
    Pane* const pane = Furnish(MakeFullPanel(*vi)->GetPane());
    Rect r = {0, 0, 150, 300};
    EXPECT_EQ(0u, pane->Size(&r, 0));
    EXPECT_RECT((Rect{0, 0, 134, 284}), pane->ContentRect());
    // True stands for the vertical bar at the right edge, false for the horizontal one at the
    // bottom.
    EXPECT_RECT((Rect{0, 284, 134, 300}), pane->Bar(true)->bounds);
    EXPECT_RECT((Rect{134, 0, 150, 284}), pane->Bar(false)->bounds);

    // Without room for it the bar hides, and comes back.
    pane->minPaneSize = {100, 1};
    r = {0, 0, 110, 300};
    pane->Size(&r, 0);
    EXPECT_TRUE(pane->Bar(false)->IsHidden());
    EXPECT_RECT((Rect{0, 0, 110, 284}), pane->ContentRect());
    r = {0, 0, 150, 300};
    pane->Size(&r, 0);
    EXPECT_FALSE(pane->Bar(false)->IsHidden());

    EXPECT_EQ(0u, SetPaneScrollbarMode(pane, kBarNever, true));
    EXPECT_EQ(kBarNever, GetPaneScrollbarMode(pane, true));
    // The content grows into the room of the hidden bar, while the bounds of the pane stay as they
    // were.
    EXPECT_RECT((Rect{0, 0, 134, 300}), pane->ContentRect());
    EXPECT_RECT(r, pane->bounds);
    EXPECT_FALSE(PaneScrolls(pane, true));

    // The panel gets smaller by the bar that shows only where it is edited.
    EXPECT_EQ(0u, SetPaneScrollbarMode(pane, kBarWhileEdited, false));
    EXPECT_TRUE(pane->Bar(false)->IsHidden());
    // The content keeps its size here, as the panel gives up the 16 pixels of the bar instead: 150
    // - 16 = 134.
    EXPECT_RECT((Rect{0, 0, 134, 300}), pane->ContentRect());
    EXPECT_RECT((Rect{0, 0, 134, 300}), HeapExtension(pane->heap)->pBounds);
    EXPECT_EQ(0u, SetPaneScrollbarMode(pane, kBarAlways, false));
    EXPECT_RECT((Rect{0, 0, 134, 300}), pane->ContentRect());
    EXPECT_RECT((Rect{0, 0, 150, 300}), HeapExtension(pane->heap)->pBounds) << "and as large as before with it";
}

TEST(PaneTest, ObjectsKeepTheirDistanceFromTheEdgesThatItNames) {
    // The origin moves with the edges that are named. With bottom and right it takes up the growth
    // of 40 and 80. With none it makes up for the move of the pane's corner by 10 and 20, so that
    // the objects stay where they are in the window.
    static constexpr struct {
        uint32_t flags;
        Point origin;
    } kCases[] = {
        {Pane::kKeepsTop | Pane::kKeepsLeft, {5, 7}},
        {Pane::kKeepsBottom | Pane::kKeepsRight, {5 + 40, 7 + 80}},
        {0, {5 - 10, 7 - 20}},
    };
    for (const auto& one : kCases) {
        const auto vi = MakeVI();
        Pane* const pane = MakeFullPanel(*vi)->GetPane();
        pane->paneFlags = one.flags;
        pane->origin = {5, 7};
        const Rect r = {10, 20, 150, 300};  // 40 higher, 80 wider
        pane->Size(&r, 0);
        EXPECT_EQ(one.origin.v, pane->origin.v) << one.flags;
        EXPECT_EQ(one.origin.h, pane->origin.h) << one.flags;
    }
}

// A pane of 100 by 200 pixels becomes twice as high and half as wide again.
TEST(PaneTest, ObjectsFollowItsSize) {
    constexpr uint32_t kFromCorner = Pane::kKeepsTop | Pane::kKeepsLeft;
    // When all objects scale, heights double and widths grow by half, so {10, 10, 40, 50} becomes
    // {20, 15, 80, 75}, whatever the edges are. With one growing object, that one takes up all 100
    // pixels each way, and those beside and below it move by 100 and keep their size.
    static constexpr struct {
        bool all;
        uint32_t edges;
        Rect grown, beside, below;
    } kCases[] = {
        {true, kFromCorner, {20, 15, 80, 75}, {20, 150, 80, 210}, {160, 15, 180, 45}},
        {true, 0, {20, 15, 80, 75}, {20, 150, 80, 210}, {160, 15, 180, 45}},
        {false, kFromCorner, {10, 10, 140, 150}, {10, 200, 40, 240}, {180, 10, 190, 30}},
    };
    for (const auto& one : kCases) {
        const auto vi = MakeVI();
        Pane* const pane = MakeFullPanel(*vi)->GetPane();
        auto* const grows = AddToPane<Cosmetic>(pane, kCosmeticClass, {10, 10, 40, 50});
        auto* const beside = AddToPane<Cosmetic>(pane, kCosmeticClass, {10, 100, 40, 140});
        auto* const below = AddToPane<Cosmetic>(pane, kCosmeticClass, {80, 10, 90, 30});
        pane->paneFlags = one.edges | (one.all ? uint32_t{Pane::kScalesObjects} : 0);
        if (!one.all) pane->growObj = grows;
        const Rect r = {0, 0, 200, 300};
        pane->Size(&r, 0);
        EXPECT_RECT(one.grown, grows->bounds);
        EXPECT_RECT(one.beside, beside->bounds);
        EXPECT_RECT(one.below, below->bounds);
        // The growing object is now 130 high in a pane of 200, so 70 pixels are fixed. The pane
        // can shrink until the object is 5 high, which makes 75.
        EXPECT_EQ(one.all ? 1 : 5 + 200 - 130, PaneHierCalcSizeRestrictions(pane, false).minimum.v);
    }
}

TEST(PaneTest, KeepsItsSizeWithAnObjectThatDoes) {
    constexpr uint32_t kSizedByOwner = 0x20;
    const auto vi = MakeVI();
    Pane* const pane = MakeFullPanel(*vi)->GetPane();  // of 100 by 200
    pane->growObj = AddToPane<Cosmetic>(pane, kCosmeticClass, {10, 10, 40, 50});
    pane->growObj->objFlags |= kSizedByOwner;
    const SizeLimits limits = PaneHierCalcSizeRestrictions(pane, false);
    // A growing object that can't be sized fixes the pane too, so both limits equal its present
    // size.
    for (const Point size : {limits.minimum, limits.maximum}) EXPECT_EQ(PackPoint({100, 200}), PackPoint(size));
}

// Controls of 20 by 20 in a pane that becomes twice as high and three times as wide.
TEST(PaneTest, ControlsKeepTheShapeThatTheyMustHave) {
    // The height could grow to 40 and the width to 60. Scrollbars, and slides with images, grow
    // along their axis alone. Knobs stay square and so take the smaller factor, and numbers keep
    // their height. The slide with image number 0 and no thumb grows both ways.
    static constexpr struct {
        int32_t classId;
        uint32_t flags;
        int16_t partID;
        int32_t image, thumb;
        Point size;  // afterwards
    } kCases[] = {
        {kScrollbarClass, StdScroll::kIsHorizontal, kHousingPart, 0, 0, {20, 60}},
        {kScrollbarClass, 0, kHousingPart, 0, 0, {40, 20}},
        {kSlideClass, StdSlide::kIsHorizontal, kHousingPart, 640, 628, {20, 60}},
        {kSlideClass, 0, kHousingPart, 641, 629, {40, 20}},
        {kSlideClass, 0, kHousingPart, 0, 0, {40, 60}},
        {kKnobClass, 0, kHousingPart, 0, 0, {40, 40}},
        {kNumericClass, 0, kFramePart, 0, 0, {20, 60}},
        {kRingClass, 0, kFramePart, 0, 0, {40, 60}},
        {kColorBoxClass, 0, kFramePart, 0, 0, {40, 60}},
    };
    for (const auto& one : kCases) {
        const auto vi = MakeVI();
        Pane* const pane = MakeFullPanel(*vi)->GetPane();  // of 100 by 200
        const Rect place = {30, 40, 50, 60};
        auto* const control = AddToPane<DDO>(pane, one.classId, place);
        control->objFlags |= one.flags;
        // The parts are added before the pane is sized, because the shape that a control must keep
        // depends on their images.
        if (one.thumb) AddPart<Cosmetic>(control, kCosmeticClass, kThumbPart, {})->image = GetPanelImage(one.thumb);
        auto* const main = AddPart<Cosmetic>(control, kCosmeticClass, one.partID, place);
        main->image = GetPanelImage(one.image);
        pane->paneFlags = Pane::kKeepsTop | Pane::kKeepsLeft | Pane::kScalesObjects;
        const Rect r = {0, 0, 200, 600};
        pane->Size(&r, 0);
        EXPECT_EQ(one.size.v, RectHeight(&main->bounds)) << one.classId << " " << one.flags;
        EXPECT_EQ(one.size.h, RectWidth(&main->bounds)) << one.classId << " " << one.flags;
    }
}
TEST(PaneTest, SlidesShrinkWhateverTheirValueIs) {
    const auto vi = MakeVI();
    Pane* const pane = MakeFullPanel(*vi)->GetPane();  // of 100 by 200
    const Rect place = {30, 40, 50, 140};
    auto* const slide = AddToPane<DDO>(pane, kSlideClass, place);
    auto* const track = AddPart<Cosmetic>(slide, kCosmeticClass, kHousingPart, place);
    // The fill is 2 pixels wide, as for a value near one end, and follows the housing on all
    // sides. It would have almost nothing left to give, yet it must not keep the track from
    // shrinking from 100 to 50.
    auto* const fill = AddPart<Cosmetic>(slide, kCosmeticClass, kThumbFillPart, {30, 40, 50, 42});
    fill->masterPart = kHousingPart;
    fill->howGrow = kStretchLeft | kStretchRight | kStretchTop | kStretchBottom;
    pane->paneFlags = Pane::kKeepsTop | Pane::kKeepsLeft | Pane::kScalesObjects;
    const Rect r = {0, 0, 100, 100};
    pane->Size(&r, 0);
    EXPECT_EQ(50, RectWidth(&track->bounds));
}
TEST(PaneTest, ControlsInGroupsScaleLikeOthers) {
    const auto vi = MakeVI();
    Pane* const pane = MakeFullPanel(*vi)->GetPane();  // of 100 by 200
    const Rect place = {30, 40, 50, 60};
    auto* const group = AddToPane<Grouper>(pane, kGrouperClass, {20, 40, 50, 100});
    AddPart<Cosmetic>(group, kCosmeticClass, 0, {20, 80, 40, 100});
    // One number lies directly on the pane and one in the group, both at the same place, so that
    // their results can be compared.
    DDO* const numbers[] = {AddToPane<DDO>(pane, kNumericClass, place), AddPart<DDO>(group, kNumericClass, 0, place)};
    for (DDO* const number : numbers) AddPart<Cosmetic>(number, kCosmeticClass, kFramePart, place);
    pane->paneFlags = Pane::kKeepsTop | Pane::kKeepsLeft | Pane::kScalesObjects;
    const Rect r = {0, 0, 200, 400};
    pane->Size(&r, 0);
    // The middle of the number goes from 40 to 80 while its height stays 20, hence 70 to 90. Its
    // width doubles.
    EXPECT_RECT((Rect{70, 80, 90, 120}), numbers[0]->bounds) << "numbers keep their height";
    EXPECT_RECT(numbers[0]->bounds, numbers[1]->bounds);
    // The group encloses what its members have become: the number at {70, 80, 90, 120} and the
    // other part at {40, 160, 80, 200}.
    EXPECT_RECT((Rect{40, 80, 90, 200}), group->bounds);
}
TEST(PaneTest, GroupsThatKeepTheirSizeMoveInOnePiece) {
    const auto vi = MakeVI();
    Pane* const pane = MakeFullPanel(*vi)->GetPane();  // of 100 by 200
    const Rect place = {30, 40, 50, 60};
    std::vector<DDO*> numbers;
    // Either of these flags alone must keep the group from being scaled.
    for (const uint32_t keepsItsSize : {0x10000, 0x40000}) {
        auto* const group = AddToPane<Grouper>(pane, kGrouperClass, {20, 40, 50, 100});
        group->objFlags |= keepsItsSize;
        AddPart<Cosmetic>(group, kCosmeticClass, 0, {20, 80, 40, 100});
        numbers.push_back(AddPart<DDO>(group, kNumericClass, 0, place));
        AddPart<Cosmetic>(numbers.back(), kCosmeticClass, kFramePart, place);
    }
    pane->paneFlags = Pane::kKeepsTop | Pane::kKeepsLeft | Pane::kScalesObjects;
    const Rect r = {0, 0, 200, 400};
    pane->Size(&r, 0);
    for (DDO* const number : numbers) {
        // The middle of the group goes from (35, 70) to (70, 140) at an unchanged size of 30 by
        // 60, which gives {55, 110, 85, 170}. The number keeps its distance of 10 from the top of
        // the group and isn't scaled by itself.
        EXPECT_RECT((Rect{65, 110, 85, 130}), number->bounds);
        EXPECT_RECT((Rect{55, 110, 85, 170}), static_cast<Part*>(number->owner)->bounds);
    }
}
TEST(PaneTest, LinesStayStraight) {
    constexpr int32_t kLineGlyph = 232;
    // One line is level, one is upright and one rises from the lower left to the upper right. The
    // last shows whether the ends stay at their own corners.
    static constexpr Point kEnds[][2] = {{{50, 10}, {50, 90}}, {{10, 30}, {90, 30}}, {{80, 10}, {20, 70}}};
    const auto vi = MakeVI();
    Pane* const pane = MakeFullPanel(*vi)->GetPane();  // of 100 by 200
    Cosmetic* lines[3];
    for (int i = 0; i < 3; i++) {
        lines[i] = AddToPane<Cosmetic>(pane, kCosmeticClass, {});
        lines[i]->image = GetPanelImage(kLineGlyph);
        IProcImageSetWords(lines[i]->image, PackPoint(kEnds[i][0]), PackPoint(kEnds[i][1]), &lines[i]->bounds);
    }
    pane->paneFlags = Pane::kKeepsTop | Pane::kKeepsLeft | Pane::kScalesObjects;
    // Each step is rounded to pixels. If the next one started from the rounded result, the errors
    // would add up over 200 steps and the ends would miss their doubled positions.
    for (int16_t width = 200; width <= 400; width++) {  // as a window grows that is dragged
        const Rect r = {0, 0, 100, width};
        pane->Size(&r, 0);
    }
    for (int i = 0; i < 3; i++) {
        Point now[2];
        ASSERT_EQ(0, IProcImagePoints(lines[i]->image, now, nullptr));
        for (int j = 0; j < 2; j++) {
            EXPECT_EQ(kEnds[i][j].v, now[j].v) << i;
            EXPECT_EQ(2 * kEnds[i][j].h, now[j].h) << i;
            // The bounds must still enclose both ends, which are kept in the image and not in the
            // bounds.
            EXPECT_TRUE(DPtInRect(PackPoint(now[j]), &lines[i]->bounds)) << i;
        }
    }
}

// A window that is dragged by its edge grows by a pixel or two at a time.
TEST(PaneTest, ObjectsKeepTheirShareInSmallSteps) {
    for (const bool all : {true, false}) {
        const auto vi = MakeVI();
        Pane* const pane = MakeFullPanel(*vi)->GetPane();  // of 100 by 200
        const Rect first = {20, 10, 40, 190}, middle = {60, 80, 80, 120};
        auto* const grows = AddToPane<Cosmetic>(pane, kCosmeticClass, first);
        auto* const small = AddToPane<Cosmetic>(pane, kCosmeticClass, middle);
        pane->paneFlags = Pane::kKeepsTop | Pane::kKeepsLeft | (all ? uint32_t{Pane::kScalesObjects} : 0);
        if (!all) pane->growObj = grows;
        // The pane is sized once for each pixel, up to and including the last width.
        const auto drag = [&](int16_t from, int16_t to) {
            for (int16_t width = from; width != to;) {
                width = int16_t(width + (to > from ? 1 : -1));
                const Rect r = {0, 0, 100, width};
                pane->Size(&r, 0);
            }
        };
        drag(200, 400);
        // If all scale, 80 to 120 doubles to 160 to 240. Otherwise the small object keeps its
        // width of 40 and stays at the middle of the one that grows, which moves from 100 to 200.
        EXPECT_RECT((all ? Rect{60, 160, 80, 240} : Rect{60, 180, 80, 220}), small->bounds);
        drag(400, 200);
        // On the way back the objects must arrive exactly where they began, so rounding may leave
        // nothing behind in either direction.
        EXPECT_RECT(middle, small->bounds);
        EXPECT_RECT(first, grows->bounds);
    }
}

TEST(PaneTest, ProgramsScrollAndAsk) {
    const auto vi = MakeVI();
    Pane* const pane = Furnish(MakeFullPanel(*vi)->GetPane());
    const TDImpPtr pair = (MakeClusterTD() << GetInt16TDR() << GetInt16TDR()).Canonical();
    PropRequest place(pair), least(pair), bar(GetUInt16TDR()),
        seen((MakeClusterTD() << GetInt16TDR() << GetInt16TDR() << GetInt16TDR() << GetInt16TDR()).Canonical());
    // The cluster holds two 16-bit numbers next to each other, the horizontal one first, unlike in
    // a Point.
    const auto set = [](PropRequest& request, int16_t h, int16_t v) {
        const int16_t values[] = {h, v};
        std::memcpy(request.value.data, values, sizeof values);
    };
    set(place, 5, -7);
    place.Write(pane, {0x18166805});
    // The program gives the corner of the view, and the origin is its negative.
    EXPECT_EQ(7, pane->origin.v);
    EXPECT_EQ(-5, pane->origin.h);
    seen.Read(pane, {0x18166808});
    // Left, top, right and bottom of the view, which is 184 wide and 84 high beside the bars.
    const int16_t expected[] = {5, -7, 5 + 184, -7 + 84};
    EXPECT_EQ(0, std::memcmp(expected, seen.value.data, sizeof expected));
    // This property can be read but not written.
    seen.Write(pane, {0x18166808});
    EXPECT_EQ(1029, seen.error);

    set(least, 10, 0);
    least.Write(pane, {0x18166804});
    // The height of 0 is refused, and the valid width of 10 that came with it isn't taken over
    // either.
    EXPECT_EQ(1442, least.error);
    EXPECT_EQ(1, pane->minPaneSize.h);

    bar.value.SetInt32(kBarNever);
    bar.Write(pane, {0x18166807});
    EXPECT_TRUE(pane->Bar(true)->IsHidden());
    // Each bar has a property of its own, so the other one still answers that it is always shown.
    bar.Read(pane, {0x18166806});
    EXPECT_EQ(kBarAlways, bar.value.GetInt32());
}

// Older panels have the setting for all panes, and not in each.
TEST(PaneTest, EachPaneStopsScrollingToTheOriginByItself) {
    const SplitPanel split;
    OHExtension& panel = *HeapExtension(split.panel->heap);
    panel.scrollOrigin = 1;
    PropRequest scrolls(GetBooleanTDR());
    // Gives one digit for each of a, b and c.
    const auto answers = [&] {
        std::string all;
        for (Pane* const pane : {split.a, split.b, split.c}) {
            scrolls.Read(pane, {0x1816680C});
            all += scrolls.value.GetInt32() ? '1' : '0';
        }
        return all;
    };
    const auto write = [&](Pane* pane, uint8_t value) {
        *static_cast<uint8_t*>(scrolls.value.data) = value;
        scrolls.Write(pane, {0x1816680C});
    };
    EXPECT_EQ("111", answers());
    write(split.a, 1);
    EXPECT_EQ("111", answers());
    write(split.a, 0);
    // Once a differs, the setting of the panel can no longer speak for all. It is cleared, and b
    // and c must keep the answer that they had from it.
    EXPECT_EQ("011", answers());
    EXPECT_FALSE(panel.scrollOrigin);
    write(split.a, 1);
    // As all panes agree again, the setting goes back to the panel.
    EXPECT_TRUE(panel.scrollOrigin);
}

TEST(PaneHierarchyTest, WalkersFindPanes) {
    const SplitPanel split;
    const ObjectHeap* const heap = split.panel->heap;
    PaneHWGetAllPanes panes;
    panes.Walk(heap);
    EXPECT_EQ((std::vector<Pane*>{split.a, split.b, split.c}), panes.found);
    PaneHWGetAllSplitters bars;
    bars.Walk(heap);
    EXPECT_EQ((std::vector<Splitter*>{split.upright, split.level}), bars.found);
    EXPECT_EQ(split.a, GetTopLeftPane(heap));
    EXPECT_EQ(split.a, GetBottomLeftPane(heap));
    EXPECT_EQ(split.c, GetBottomRightPane(heap));
    EXPECT_EQ(split.a, GetBiggestPane(heap));
    // The root of a divided panel is a splitter, so there is no root pane.
    EXPECT_EQ(nullptr, GetHeapRootPane(heap));
    // The level bar covers 48 to 52. A point on it goes to the nearer pane, with the border at its
    // middle, 50.
    EXPECT_EQ(split.b, split.upright->PaneAtPoint({49, 150}));
    EXPECT_EQ(split.c, split.upright->PaneAtPoint({50, 150}));

    const auto vi = MakeVI();
    Pane* const pane = MakeFullPanel(*vi)->GetPane();
    for (Pane* (*const find)(const ObjectHeap*) :
         {GetTopLeftPane, GetBottomLeftPane, GetBottomRightPane, GetBiggestPane})
        EXPECT_EQ(pane, find(pane->heap));
}

TEST(SplitterTest, SharesOutTheRoom) {
    // The panel grows from 204 to 304 in width. If the second side keeps its 100 pixels, the bar
    // begins at 304 - 100 - 4 = 200. If both scale, it begins at half of 304.
    static constexpr struct {
        uint32_t sizing;
        int16_t barLeft;
    } kCases[] = {{Splitter::kFirstKeepsSize, 100}, {Splitter::kSecondKeepsSize, 200}, {Splitter::kBothScale, 152}};
    for (const auto& one : kCases) {
        SplitPanel split;
        split.upright->splitterFlags |= one.sizing;
        const Rect r = {0, 0, 200, 304};
        EXPECT_EQ(0u, split.panel->Size(&r, 0));
        EXPECT_RECT((Rect{0, one.barLeft, 200, int16_t(one.barLeft + 4)}), split.upright->BarRect());
        EXPECT_RECT((Rect{0, 0, 200, one.barLeft}), split.a->bounds);
        EXPECT_RECT((Rect{52, int16_t(one.barLeft + 4), 200, 304}), split.c->bounds);
        EXPECT_RECT(r, split.upright->bounds);
    }
    SplitPanel split;
    const SizeLimits limits = PaneHierCalcSizeRestrictions(split.upright, false);
    // Side by side the widths add up, with the bar between them. The height comes from the right
    // side, where two panes of at least 10 lie above each other with a bar of 4.
    EXPECT_EQ(20 + 4 + 20, limits.minimum.h);
    EXPECT_EQ(10 + 4 + 10, limits.minimum.v);
    EXPECT_EQ(INT16_MAX, limits.maximum.h);
}

TEST(SplitterTest, TheBarStaysWhenOnlyTheOtherSideOfTheWindowChanges) {
    // All positions are tried, as a ratio that doesn't round back to the same pixel would show at
    // some of them and not at others.
    for (int16_t left = 20; left <= 180; left++) {
        SplitPanel split;
        split.upright->splitterFlags |= Splitter::kBothScale;
        const Rect bar = {0, left, 100, int16_t(left + 4)};
        split.upright->partsList->At(0)->Size(&bar, 0);
        split.a->bounds.right = left;
        // The ratio is worked out from the present geometry, so the bar and the pane must be moved
        // first.
        UpdateSplitterRatio(split.upright);
        const Rect higher = {0, 0, 150, 204};
        EXPECT_EQ(0u, split.panel->Size(&higher, 0));
        EXPECT_EQ(left, split.upright->BarRect().left);
    }
}

constexpr int32_t kSquareClass = 387;
constexpr uint32_t kSquareColor = 0x0000FF;
// Fills its bounds with one color, so that single pixels tell whether it was drawn.
struct Square final : DDO {
    void Draw(void*, int32_t) override {
        DSelectNormPen(kSquareColor, 0);
        DPaintRect(&bounds);
    }
};
// Registers the class before the tests run, as AddToPane makes its objects by class number.
HeapClassRegistration<Square> gSquareClass(kSquareClass, "Square", kDDOClass, "DDO ");

struct PaneWindowTest : WindowsFixture {};

TEST_F(PaneWindowTest, TheMouseScrollsByBarAndWheel) {
    const auto vi = MakeVI();
    Pane* const pane = Furnish(MakeFullPanel(*vi)->GetPane());
    AddToPane<Cosmetic>(pane, kCosmeticClass, {20, 20, 290, 100});
    ASSERT_TRUE(OpenFrontPanel(vi.get(), true));
    Pump();
    const WindHandle window = HeapGetWindow(vi->GetFPHeap());
    const Rect bar = pane->Bar(true)->bounds;
    const auto x = bar.left + 8;
    Click(window, x, bar.bottom - 4);  // its lower arrow
    Pump();
    EXPECT_EQ(-32, pane->origin.v);
    Click(window, x, bar.top + 4);
    Pump();
    // Going back by 32 would end at 0, but the object begins at 20 and 10 pixels of margin are
    // enough above it.
    EXPECT_EQ(-10, pane->origin.v);  // nothing more is above the first object

    // A turn of the wheel scrolls by 30, from 10 to 40.
    Click(window, 150, 50, 5);  // the wheel, towards the user
    Pump();
    EXPECT_EQ(-40, pane->origin.v);
    SetPaneScrollbarMode(pane, kBarNever, true);
    Click(window, 150, 50, 5);
    Pump();
    EXPECT_EQ(-40, pane->origin.v);

    // The thumb of the other bar, which can't move.
    SendButton(window, ButtonPress, 80, pane->Bar(false)->bounds.top + 5);
    SendButton(window, ButtonRelease, 150, pane->Bar(false)->bounds.top + 5);
    Pump();
    EXPECT_EQ(0, pane->origin.h);

    // An object this wide gives the pane something to scroll to sideways.
    AddToPane<Cosmetic>(pane, kCosmeticClass, {20, 20, 40, 400});
    const int onBar = pane->Bar(false)->bounds.top + 5;
    // Buttons 6 and 7 scroll sideways anywhere in the pane, while 4 and 5 do so over the
    // horizontal bar. The way back stops at -10 for the same margin as above.
    for (const auto& [button, y, origin] :
         {std::tuple(7u, 50, -30), {6u, 50, -10}, {5u, onBar, -40}, {4u, onBar, -10}}) {
        Click(window, 150, y, button);
        Pump();
        EXPECT_EQ(origin, pane->origin.h) << button;
    }
}

TEST_F(PaneWindowTest, WhatCameIntoViewIsDrawn) {
    const auto vi = MakeVI();
    Pane* const pane = Furnish(MakeFullPanel(*vi)->GetPane());
    SetPaneColor(pane, 0xFFFFFF);
    // Stripes of 10 pixels with gaps of 10, wider than the view, so a shift by 10 exchanges black
    // and white in each sample.
    for (int16_t top = 0; top < 300; top = int16_t(top + 20))
        AddToPane<Square>(pane, kSquareClass, {top, 0, int16_t(top + 10), 400});
    ASSERT_TRUE(OpenFrontPanel(vi.get(), true));
    Pump();
    const WindHandle window = HeapGetWindow(vi->GetFPHeap());
    const auto rows = [&](int x) {  // which are black
        std::string text;
        for (int y = 2; y < 84; y += 10) text += PixelAt(window, x, y) == kSquareColor ? '#' : '.';
        return text;
    };
    EXPECT_EQ("#.#.#.#.#", rows(5));
    ScrollPane(pane, 130, 60);
    Pump();
    // The first sample now shows row 2 + 130 = 132, which is in a gap.
    EXPECT_EQ(".#.#.#.#.", rows(5));
    // Near the right edge the picture came into view by the sideways scroll, and so had to be
    // drawn anew.
    EXPECT_EQ(".#.#.#.#.", rows(180));
    // Two scrolls follow each other without drawing in between. They add up to 130 - 20 + 10 =
    // 120, so the first sample is on a stripe again.
    ScrollPane(pane, -20, -50);
    ScrollPane(pane, 10, 3);
    WInvalRect(window, nullptr);
    Pump();
    EXPECT_EQ("#.#.#.#.#", rows(5));
    EXPECT_EQ("#.#.#.#.#", rows(180));
}

TEST_F(PaneWindowTest, TheBarsFollowWhatMoves) {
    const auto vi = MakeVI();
    Pane* const pane = Furnish(MakeFullPanel(*vi)->GetPane());
    auto* const square = AddToPane<Square>(pane, kSquareClass, {20, 20, 60, 60});
    ASSERT_TRUE(OpenFrontPanel(vi.get(), true));
    Pump();
    const WindHandle window = HeapGetWindow(vi->GetFPHeap());
    // Takes a column of pixels down the vertical bar, where a change of its thumb shows.
    const auto look = [&] {
        std::vector<uint32_t> pixels;
        for (int y = 0; y < 84; y += 4) pixels.push_back(PixelAt(window, pane->Bar(true)->bounds.left + 5, y));
        return pixels;
    };
    const auto before = look();
    // Updating before and after the move covers both the old and the new place of the square.
    oUpdate(square, 0);
    square->bounds = {220, 20, 260, 60};
    oUpdate(square, 0);
    Pump();
    const auto moved = look();
    EXPECT_NE(before, moved);
    WInvalRect(window, nullptr);
    Pump();
    // Drawing everything again must change nothing, or the first update had left out some of the
    // bar.
    EXPECT_EQ(look(), moved);
}

TEST_F(PaneWindowTest, TheBarFollowsTheMouseAsFarAsThePanesAllow) {
    const SplitPanel split;
    ASSERT_TRUE(OpenFrontPanel(split.vi.get(), true));
    Pump();
    const WindHandle window = HeapGetWindow(split.panel->heap);
    const auto drag = [&](int from, int to) {
        SendButton(window, ButtonPress, from, 30);
        SendButton(window, ButtonRelease, to, 30);
        Pump();
        return split.upright->BarRect().left;
    };
    EXPECT_EQ(100, drag(103, 103)) << "a click doesn't move it";
    // The bar keeps its distance from the mouse: 28 pixels of movement take it from 100 to 128.
    EXPECT_EQ(128, drag(102, 130));
    EXPECT_EQ(128, split.a->bounds.right);
    EXPECT_EQ(132, split.b->bounds.left);
    // The mouse may go further, but b and c need 20 pixels of width beside the bar of 4.
    EXPECT_EQ(204 - 20 - 4, drag(130, 500));
    EXPECT_EQ(20, drag(182, -50));

    PropRequest place(GetInt16TDR());
    place.value.SetInt32(60);
    place.Write(split.upright, {0x7A90C801});
    EXPECT_EQ(60, split.upright->BarRect().left);
    place.value.SetInt32(10);
    place.Write(split.upright, {0x7A90C801});
    // Dragging stops at the least size, but a program that asks for less gets an error and the bar
    // stays.
    EXPECT_EQ(1358, place.error);
    EXPECT_EQ(60, split.upright->BarRect().left);

    SetSplitterLocked(split.upright, true);
    EXPECT_EQ(60, drag(62, 100));
}

TEST_F(PaneWindowTest, WhatShowsFollowsTheMouse) {
    const auto vi = MakeVI();
    SuperCluster* const panel = MakeFullPanel(*vi);
    Pane* const pane = Furnish(panel->GetPane());
    AddToPane<Cosmetic>(pane, kCosmeticClass, {20, 20, 290, 400});
    ASSERT_TRUE(OpenFrontPanel(vi.get(), true));
    NewDoEventContext context;
    ActionRecord record;
    // Passes one mouse event to the action. A reply of 1 means that it goes on, and 0 that it is
    // done.
    const auto drag = [&](int32_t what, Point where) {
        record.event.what = what;
        record.where = where;
        return panel->Doit(context.First(), kTrackAction, record);
    };
    const ToolRecord tool = {kScrollTool, {10, 50}, 0};
    ASSERT_EQ(uint32_t{kTrackAction}, panel->Mouse(tool, context.First(), record));
    EXPECT_EQ(1u, drag(weMouseDown, {10, 50}));
    EXPECT_EQ(1u, drag(weMouseMove, {4, 20}));
    EXPECT_EQ(-6, pane->origin.v);
    EXPECT_EQ(-30, pane->origin.h);
    EXPECT_EQ(1u, drag(weMouseMove, {95, 20}));
    EXPECT_EQ(-6, pane->origin.v) << "the mouse is outside";
    // The move outside didn't scroll but still counts as the last position, so this one scrolls by
    // 80 - 95 = -15, from -6 to -21.
    EXPECT_EQ(1u, drag(weMouseMove, {80, 20}));
    EXPECT_EQ(-21, pane->origin.v);
    SetPaneScrollbarMode(pane, kBarNever, false);
    EXPECT_EQ(0u, drag(weMouseUp, {70, 10}));
    // Releasing the button scrolls once more, by 70 - 80 = -10.
    EXPECT_EQ(-31, pane->origin.v);
    EXPECT_EQ(-30, pane->origin.h) << "the user can't scroll there";
    EXPECT_EQ(uint32_t{kReplyFailed}, drag(weAbortTrack, {70, 10}));
}

TEST_F(PaneWindowTest, LinesShowWhatFollowsItsSize) {
    const auto vi = MakeVI();
    Pane* const pane = Furnish(MakeFullPanel(*vi)->GetPane());
    SetPaneColor(pane, 0xFFFFFF);
    pane->growObj = AddToPane<Cosmetic>(pane, kCosmeticClass, {20, 20, 60, 60});
    ASSERT_TRUE(OpenFrontPanel(vi.get(), true));
    Pump();
    const WindHandle window = HeapGetWindow(vi->GetFPHeap());
    // Taken before the panel is edited, at a spot where a line will run later.
    const uint32_t background = PixelAt(window, 20, 5);
    vi->SetInstrState(vi->GetInstrState() | viPanelIsEdited);
    InvalGrowObjLines(pane);
    Pump();
    // The lines run along all four edges of the growing object, at 20 and 60 each way, and go on
    // beyond it through the pane.
    for (const Point on : {Point{5, 20}, {80, 60}, {20, 100}, {60, 5}})
        EXPECT_NE(background, PixelAt(window, on.h, on.v)) << on.h;
    // One pixel beside the line the background must be untouched.
    EXPECT_EQ(background, PixelAt(window, 21, 5));
}

}  // namespace
