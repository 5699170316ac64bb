/*
 * Checks that objects stay in place when panes are joined, divided or copied. A FilledPanel puts
 * one object on each of three panes and notes where they are in the window. Each joining test then
 * changes the hierarchy and compares the owners, the z-plane lists and those noted places.
 */
#include <array>

#include "heapobjs/Adoption.h"
#include "heapobjs/CoordSystems.h"
#include "panes/PaneHierarchy.h"
#include "panes/SplitPanel.h"

namespace {

// Bounds are relative to the pane with its origin, so they may change when an object moves to
// another pane. The place in the window may not.
Rect InWindow(Cosmetic* object) {
    Rect r = object->bounds;
    ObjLocalToGlobalRect(object, &r);
    return r;
}

// An object on each pane, of which one is scrolled.
struct FilledPanel : SplitPanel {
    const std::array<Cosmetic*, 3> objects = {AddToPane<Cosmetic>(a, kCosmeticClass, {10, 10, 20, 20}),
                                              AddToPane<Cosmetic>(b, kCosmeticClass, {5, 30, 15, 40}),
                                              AddToPane<Cosmetic>(c, kCosmeticClass, {7, 50, 17, 60})};
    std::array<Rect, 3> places;

    FilledPanel() {
        a->paneFlags = Pane::kKeepsBottom | Pane::kKeepsRight | Pane::kScalesObjects;
        // As b is scrolled, its object would jump if it came to another pane with its bounds
        // unchanged.
        b->origin = {-3, 20};
        // The places depend on the origin, so they are noted after it is set.
        Note();
    }
    void Note() {
        for (size_t i = 0; i < objects.size(); i++) places[i] = InWindow(objects[i]);
    }
    void ExpectObjectsOn(const std::array<Pane*, 3>& panes) const {
        for (size_t i = 0; i < objects.size(); i++) {
            EXPECT_EQ(panes[i], objects[i]->owner) << i;
            EXPECT_GE(ObjListSearch(panes[i]->zPlaneList, objects[i]), 0) << i;
            EXPECT_RECT(places[i], InWindow(objects[i]));
        }
    }
};

TEST(PaneJoiningTest, APanelWithoutItsSplitterHasOnePane) {
    // The upright bar divides the whole panel, so without it a takes over the room of b and c as
    // well, whichever function is used.
    for (uint32_t (*const take)(Splitter*) : {RemoveSplitter, JoinPanesBeside}) {
        FilledPanel split;
        EXPECT_FALSE(take(split.upright) & kReplyFailed);
        EXPECT_EQ(split.a, GetHeapRootPane(split.panel->heap));
        EXPECT_RECT((Rect{0, 0, 100, 204}), split.a->bounds);
        split.ExpectObjectsOn({split.a, split.a, split.a});
        EXPECT_EQ(uint32_t{Pane::kKeepsBottom | Pane::kKeepsRight}, split.a->paneFlags & 0xF2);
    }
}
TEST(PaneJoiningTest, TheRestStaysDivided) {
    FilledPanel split;
    // Here b takes the room of c and of the bar between them, which makes it 100 high, and the
    // upright bar remains the root.
    EXPECT_FALSE(JoinPanesBeside(split.level) & kReplyFailed);
    EXPECT_EQ(split.upright, GetPaneHierarchy(split.panel->heap));
    EXPECT_EQ(split.b, split.upright->botOrRight);
    EXPECT_RECT((Rect{0, 104, 100, 204}), split.b->bounds);
    split.ExpectObjectsOn({split.a, split.b, split.b});
}
// a | b | c, of which the first two become one.
TEST(PaneJoiningTest, PanesInARowBecomeOneFewer) {
    FilledPanel split;
    split.level->splitterFlags |= Splitter::kIsVertical;
    static_cast<Part*>(split.level->partsList->At(0))->bounds = {0, 152, 100, 156};
    split.b->bounds = {0, 104, 100, 152};
    split.c->bounds = {0, 156, 100, 204};
    // The panes were moved by hand, so the places noted by the constructor no longer hold.
    split.Note();
    EXPECT_FALSE(JoinPanesBeside(split.upright) & kReplyFailed);
    EXPECT_EQ(split.level, GetPaneHierarchy(split.panel->heap));
    EXPECT_EQ(split.a, split.level->topOrLeft);
    // The joined pane is 152 wide: 100 of a, 4 of the bar and 48 of b.
    EXPECT_RECT((Rect{0, 0, 100, 152}), split.a->bounds);
    EXPECT_RECT((Rect{0, 156, 100, 204}), split.c->bounds);
    EXPECT_RECT((Rect{0, 0, 100, 204}), split.level->bounds);
    split.ExpectObjectsOn({split.a, split.a, split.c});
}

TEST(PaneJoiningTest, ACopiedSplitterHasEmptyPanes) {
    FilledPanel split;
    const auto other = MakeVI();
    Pane* const target = MakeFullPanel(*other)->GetPane();
    // The scratch is reserved before copying because the copy is found through the scratch of the
    // original afterwards.
    const AutoReserveScratch scratch(split.panel->heap, kCloneScratch);
    ASSERT_EQ(0, split.upright->CopyToHeap(target->heap, {0, 0}, 0));
    auto* const copy = static_cast<Splitter*>(ObjGetScratch(split.upright));
    ASSERT_TRUE(copy && copy != split.upright);
    for (const Splitter::Side side : {Splitter::kTopOrLeft, Splitter::kBotOrRight}) {
        auto* const pane = static_cast<Pane*>(copy->Child(side));
        ASSERT_TRUE(IsPane(pane));
        EXPECT_EQ(target->heap, pane->heap);
        EXPECT_EQ(0, pane->zPlaneList->count);
        EXPECT_NE(nullptr, pane->Content());
    }
    EXPECT_TRUE(copy->IsVertical());
}

// The bar that comes to a takes the place of that one, which has its upper half from then on.
TEST(PaneJoiningTest, ABarDividesThePaneThatItComesTo) {
    FilledPanel split;
    // This object lies below the new bar, which covers 48 to 52, so it must go to the lower pane.
    auto* const below = AddToPane<Cosmetic>(split.a, kCosmeticClass, {70, 10, 80, 20});
    const Rect place = InWindow(below);
    Splitter* const bar = SplitPanel::Make(split.a, false, {48, 0, 52, 100});
    // The bar must come to the pane without an owner, as adoption gives it its place in the
    // hierarchy.
    bar->owner = nullptr;
    EXPECT_EQ(kAdopted, split.a->Adopt(bar, 0, 1, nullptr));
    EXPECT_EQ(bar, split.upright->topOrLeft);
    ASSERT_EQ(split.a, bar->topOrLeft);
    ASSERT_TRUE(IsPane(bar->botOrRight));
    EXPECT_RECT((Rect{0, 0, 48, 100}), split.a->bounds);
    EXPECT_RECT((Rect{52, 0, 100, 100}), static_cast<Pane*>(bar->botOrRight)->bounds);
    split.ExpectObjectsOn({split.a, split.b, split.c});
    EXPECT_EQ(bar->botOrRight, below->owner);
    EXPECT_RECT(place, InWindow(below));
    EXPECT_TRUE(split.a->paneFlags & Pane::kScalesObjects);
}

}  // namespace
