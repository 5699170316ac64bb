/*
 * Checks which objects a heap has selected after clicks and calls, and the moving dashes drawn
 * around them. The selection is a list in the heap's extension, which each test has to create
 * before anything is selected. The first tests compare the list, whose order counts; the last one
 * opens real windows and reads their pixels, so it has to pump messages before it can see a
 * change.
 */
#include "heapobjs/Selection.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <memory>

#include "actions/PanelClick.h"
#include "panel/PanelOpening.h"
#include "vi/VIFactory.h"

namespace {

// The members' initializers run before the constructor, so the pane exists when the list and the
// objects are made. The part lies within the first object, for tests of nested selections.
struct SelectionTest : testing::Test {
    SelectionTest() {
        HeapExtension(pane->heap)->selection = NewObjList(pane->heap, 0);
        for (Grouper*& one : objects) one = AddToPane<Grouper>(pane, kGrouperClass, {0, 0, 10, 10});
        part = AddPart<Part>(objects[0], kPartClass, kTextPart, {});
    }
    std::vector<BasicObject*> Selected() const {
        const ObjList* list = HeapExtension(pane->heap)->selection;
        std::vector<BasicObject*> all;
        for (int32_t i = 0; i < list->count; i++) all.push_back(list->At(i));
        return all;
    }
    // Appends one by one, so the selection has the order of the argument.
    void Select(std::vector<BasicObject*> all) {
        EmptyHeapSelection(pane->heap);
        for (BasicObject* one : all) ObjListInsert(&HeapExtension(pane->heap)->selection, one, ObjList::kAtEnd);
    }
    using List = std::vector<BasicObject*>;

    std::unique_ptr<VirtualInstrument> vi{CreateVI(kStandardVI, {}, nullptr)};
    Pane* pane = MakePanel(*vi);
    Grouper* objects[3];
    Part* part;
};

TEST_F(SelectionTest, AClickKeepsWhatIsSelectedWithTheObject) {
    Grouper *const a = objects[0], *const b = objects[1], *const c = objects[2];
    Select({a, b});
    // The clicked object comes to the front, and the others stay selected. With true, an object
    // that isn't selected yet is refused; with false it replaces the whole selection.
    EXPECT_TRUE(ObjSelect(b, true, false));
    EXPECT_EQ((List{b, a}), Selected());
    EXPECT_FALSE(ObjSelect(c, true, false)) << "it has nothing to do with them";
    EXPECT_EQ((List{b, a}), Selected());
    EXPECT_TRUE(ObjSelect(c, false, false));
    EXPECT_EQ(List{c}, Selected());
}

TEST_F(SelectionTest, AnObjectTakesThePlaceOfWhatItIsIn) {
    Select({objects[0], objects[1]});
    // The part itself isn't in the list, but its owner is. Selecting the part then leaves it alone
    // there, without its owner and without the other object; SelectObjOrGroup goes the opposite
    // way, up to the owner.
    EXPECT_TRUE(HeapSelectionContainsObjOrOwner(part));
    EXPECT_TRUE(ObjSelect(part, true, false));
    EXPECT_EQ(List{part}, Selected());
    SelectObjOrGroup(pane->heap, part);
    EXPECT_EQ(List{objects[0]}, Selected());
    EXPECT_TRUE(RemoveFromHeapSelection(pane->heap, objects[0]));
    EXPECT_EQ(0, HeapSelectionCount(pane->heap));
}

// Draws its outline as a plain frame, so that the test knows which pixels to look at. Nothing is
// drawn when the mode asks to erase.
struct Framed final : Part {
    void DrawOutline(Point, uint32_t mode) override {
        constexpr uint32_t kErase = 0x20;
        if (!(mode & kErase)) DFrameRect(&bounds);
    }
};
constexpr int32_t kFramedClass = 395;
// Registers the class before any test runs, so that AddToPane can make a Framed by its number.
HeapClassRegistration<Framed> gFramedClass(kFramedClass, "Framed", kPartClass, "COSM");

struct SelectionFramesTest : WindowsFixture {};

TEST_F(SelectionFramesTest, DashesMoveAroundWhatIsSelected) {
    const std::unique_ptr<VirtualInstrument> vi(CreateVI(kStandardVI, {}, nullptr));
    Pane* const pane = MakePanel(*vi);
    auto* const object = AddToPane<Framed>(pane, kFramedClass, {10, 10, 50, 50});
    HeapExtension(pane->heap)->selection = NewObjList(pane->heap, 0);
    HeapExtension(pane->heap)->pBounds = {0, 0, 100, 200};
    ASSERT_TRUE(OpenFrontPanel(vi.get(), true));
    const WindHandle window = HeapGetWindow(pane->heap);
    Pump();
    // Row 10 is the top edge of the object, and 16 pixels of it are read from its left corner.
    // Black pixels count as dashes.
    const auto topEdge = [&] {
        std::string dashes;
        for (int x = 10; x < 26; x++) dashes += PixelAt(window, x, 10) ? ' ' : '-';
        return dashes;
    };
    EXPECT_EQ(std::string(16, ' '), topEdge());
    EXPECT_EQ(0u, SetHeapSelection(pane->heap, object));
    DrawHeapSelectionFrames(pane->heap);
    const std::string first = topEdge();
    // Half of the pixels are black wherever the pattern stands just now, so the test needs no
    // fixed phase.
    EXPECT_EQ(8, std::count(first.begin(), first.end(), '-')) << first;
    EXPECT_TRUE(PumpUntil([&] { return topEdge() != first; }));

    // Also when something is selected on another panel.
    const std::unique_ptr<VirtualInstrument> other(CreateVI(kStandardVI, {}, nullptr));
    Pane* const otherPane = MakePanel(*other);
    auto* const otherObject = AddToPane<Framed>(otherPane, kFramedClass, {10, 10, 50, 50});
    HeapExtension(otherPane->heap)->selection = NewObjList(otherPane->heap, 0);
    ASSERT_TRUE(OpenFrontPanel(other.get(), true));
    Pump();
    EXPECT_EQ(0u, SetHeapSelection(otherPane->heap, otherObject));
    DrawHeapSelectionFrames(otherPane->heap);
    // Takes the panel away whose dashes were drawn last. Those of the first panel must go on
    // moving.
    other->SetFPHeap(nullptr);
    const std::string before = topEdge();
    EXPECT_TRUE(PumpUntil([&] { return topEdge() != before; }));

    const std::string second = topEdge();
    EXPECT_EQ(8, std::count(second.begin(), second.end(), '-')) << second;

    EXPECT_TRUE(HideHeapSelectionFrames(pane->heap));
    // Hiding comes first: the repaint then wipes the dashes off, and none are drawn again.
    WInvalRect(window, nullptr);
    EXPECT_TRUE(PumpUntil([&] { return topEdge() == std::string(16, ' '); }));
}

}  // namespace
