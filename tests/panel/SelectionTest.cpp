/*
 * Checks how clicks, moves up to an owner and removals change the selection list of a panel's
 * heap. The fixture puts three groupers with the same bounds on one pane, and a text part into the
 * first. Select fills the list directly, past the rules under test, and Selected copies it, so
 * that whole lists can be compared, order included, after each call.
 */
#include "panel/Selection.h"

#include <gtest/gtest.h>

#include <memory>

#include "actions/PanelClick.h"
#include "vi/VIFactory.h"

namespace {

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
    // The clicked object comes to the front and the others stay: {a, b} becomes {b, a}.
    EXPECT_TRUE(ObjSelect(b, true, false));
    EXPECT_EQ((List{b, a}), Selected());
    EXPECT_FALSE(ObjSelect(c, true, false)) << "it has nothing to do with them";
    EXPECT_EQ((List{b, a}), Selected());
    // With false as its second argument, the same call replaces the list.
    EXPECT_TRUE(ObjSelect(c, false, false));
    EXPECT_EQ(List{c}, Selected());
}

TEST_F(SelectionTest, AnObjectTakesThePlaceOfWhatItIsIn) {
    Select({objects[0], objects[1]});
    EXPECT_TRUE(HeapSelectionContainsObjOrOwner(part));
    EXPECT_TRUE(ObjSelect(part, true, false));
    EXPECT_EQ(List{part}, Selected());
    // This goes the other way: asked for the part, it ends with the grouper that owns it.
    SelectObjOrGroup(pane->heap, part);
    EXPECT_EQ(List{objects[0]}, Selected());
    EXPECT_TRUE(RemoveFromHeapSelection(pane->heap, objects[0]));
    EXPECT_EQ(0, HeapSelectionCount(pane->heap));
}

TEST_F(SelectionTest, SomeObjectsCannotBeSelected) {
    vi->flags5 |= MakeVIFlags5(0x1000);
    objects[1]->objFlags |= 0x80000000;
    Select({objects[0]});
    // Besides refusing objects[1], the call empties the list of what was there.
    EXPECT_EQ(0u, SetHeapSelection(pane->heap, objects[1]));
    EXPECT_EQ(List{}, Selected());
}

}  // namespace
