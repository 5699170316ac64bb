/*
 * Checks copying and disposing of an object together with what belongs to it. The fixture builds a
 * cluster with parts, a pane, a number and a description, and with one pointer that leads out of
 * the tree. CopyObjectTree has to copy what is inside and turn pointers between these objects to
 * the copies. Pointers that lead outside stay within the same heap but are cleared in another one.
 */
#include "heapobjs/ObjTrees.h"

#include <memory>

#include "actions/PanelClick.h"
#include "heapobjs/CLStrObj.h"
#include "heapobjs/ClusterPane.h"
#include "heapobjs/Cosmetic.h"
#include "heapobjs/HeapObjSaveTable.h"
#include "heapobjs/ObjNames.h"
#include "tdcore/SharedTDs.h"
#include "vi/VIFactory.h"

namespace {

// Visits the whole heap, so objects left behind by a copy show up even if nothing points to them.
size_t CountObjects(ObjectHeap* heap) {
    size_t count = 0;
    BroadcastCall(heap, [&](BasicObject*) { count++; });
    return count;
}

// A cluster with a text part, a pane with one number in it, and a description.
class ObjTreesTest : public testing::Test {
protected:
    ObjTreesTest() {
        cluster = AddToPane<StdCluster>(panel->GetPane(), kClusterClass, {10, 10, 60, 90});
        part = AddPart<Cosmetic>(cluster, kCosmeticClass, kFramePart, {10, 10, 60, 90});
        Pane* const pane = GivePane(cluster);
        number = AddToPane<DDO>(pane, kNumericClass, {1, 2, 3, 4});
        // The number is now in two lists, that of the pane and this one. A copy must have one new
        // number in both, not two.
        EXPECT_EQ(0, ObjListInsert(&cluster->ddoList, number, 0));
        pane->growObj = panel;  // outside of it
        // Has the layout of an LStr, the length followed by the bytes, so that it can be passed as
        // one.
        struct {
            int32_t length = 2;
            char bytes[2] = {'h', 'i'};
        } text;
        EXPECT_EQ(0, SetObjDescriptionString(cluster, reinterpret_cast<const LStr*>(&text), kDescriptionText));
    }
    std::unique_ptr<VirtualInstrument> vi{CreateVI(kStandardVI, {}, nullptr)};
    SuperCluster* panel = MakeFullPanel(*vi);
    ObjectHeap* heap = panel->heap;
    StdCluster* cluster;
    Cosmetic* part;
    DDO* number;
};

TEST_F(ObjTreesTest, ACopyHasAllThatBelongsToItAndNothingElse) {
    const size_t before = CountObjects(heap);
    auto* const copy = static_cast<StdCluster*>(CopyObjectTree(heap, cluster));
    ASSERT_NE(nullptr, copy);
    // The copy isn't placed anywhere yet, so it has no owner, while its parts are owned by the
    // copy.
    EXPECT_EQ(nullptr, copy->owner);
    EXPECT_NE(part, copy->partsList->At(0));
    EXPECT_EQ(copy, copy->partsList->At(0)->owner);
    Pane* const pane = copy->GetPane();
    ASSERT_NE(nullptr, pane);
    EXPECT_NE(cluster->GetPane(), pane);
    EXPECT_EQ(panel, pane->growObj);
    ASSERT_EQ(1, pane->zPlaneList->count);
    EXPECT_EQ(pane->zPlaneList->At(0), copy->ddoList->At(0));
    EXPECT_NE(number, copy->ddoList->At(0));
    const LStr* const text = GetObjDescriptionString(copy, kDescriptionText);
    ASSERT_NE(nullptr, text);
    EXPECT_NE(GetObjDescriptionString(cluster, kDescriptionText), text);
    EXPECT_EQ('h', text->str[0]);

    // Disposing must stop at pointers that lead out of the tree: the panel is the growObj of the
    // copied pane and has to survive.
    DisposeObjectTree(copy);
    EXPECT_EQ(before, CountObjects(heap));
    EXPECT_TRUE(IsHeapObject(number));
    EXPECT_TRUE(IsHeapObject(panel));
}

TEST_F(ObjTreesTest, InAnotherHeapItRefersToNothingOfTheFirst) {
    ObjectHeap* const other = NewObjHeap(kPanelHeap, kExtensionClass, 0);
    auto* const copy = static_cast<StdCluster*>(CopyObjectTree(other, cluster));
    ASSERT_NE(nullptr, copy);
    // The panel is in the first heap, and a pointer to it would tie the copy to a heap that can go
    // before it.
    EXPECT_EQ(nullptr, copy->GetPane()->growObj);
    BroadcastCall(other, [&](BasicObject* object) { EXPECT_TRUE(!object->owner || object->owner->heap == other); });
    DisposeHeapWithData(other);
    // Disposing of the other heap must leave the original as it was.
    EXPECT_EQ(number, cluster->GetPane()->zPlaneList->At(0));
}

}  // namespace
