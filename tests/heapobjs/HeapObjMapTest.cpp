/*
 * Checks how the map of a VI gives UIDs to the objects of its panel heap and finds objects by
 * them. PanelOfVI ties a new heap to a VI, and the tests create, dispose, resize and renumber
 * objects in it. They look at the uid in the object as well as at the entry in the map, because
 * the two have to agree.
 */
#include "heapobjs/HeapObjMap.h"

#include <gtest/gtest.h>

#include <memory>

#include "DebugCapture.h"
#include "heapobjs/OHExtension.h"
#include "vi/Above.h"
#include "vi/VIFactory.h"

namespace {

struct PanelOfVI {
    PanelOfVI() { EXPECT_EQ(0, vi->SetFPHeap(heap)); }
    BasicObject* New(uint32_t uid = 0) { return NewObject(heap, 0, kBasicObjectClass, &uid); }
    const std::unique_ptr<VirtualInstrument> vi{CreateVI(kStandardVI, {}, nullptr)};
    ObjectHeap* const heap = NewObjHeap(kPanelHeap, kExtensionClass, 4);
    HeapObjVector& map = *vi->GetHeapObjMap();
};

TEST(HeapObjMapTest, ObjectsOfAPanelGetTheLowestFreeUIDs) {
    PanelOfVI panel;
    EXPECT_EQ(1u, panel.heap->extension->uid);
    BasicObject *two = panel.New(), *three = panel.New(), *seven = panel.New(7);
    EXPECT_EQ(2u, two->uid);
    EXPECT_EQ(3u, three->uid);
    // Count reaches up to the highest UID in use, gaps included: 7 with 1, 2, 3 and 7 taken, and 3
    // once seven is gone.
    EXPECT_EQ(7, panel.map.Count());
    EXPECT_EQ(seven, HeapUIDToObj(panel.heap, 7));
    EXPECT_EQ(nullptr, HeapUIDToObj(panel.heap, 5));
    DisposeObject(two);
    EXPECT_EQ(nullptr, VIUIDToObj(panel.vi.get(), 2));
    EXPECT_EQ(2u, panel.New()->uid);
    DisposeObject(seven);
    EXPECT_EQ(3, panel.map.Count());

    // The call takes the address of the pointer because the object may move; the map has to follow
    // it.
    ASSERT_EQ(0, SetObjSize(panel.heap, &three, 500));
    EXPECT_EQ(three, HeapUIDToObj(panel.heap, 3));
}

TEST(HeapObjMapTest, WhoeverHasTheUIDOfANewObjectMoves) {
    PanelOfVI panel;
    BasicObject *old = panel.New(5), *fresh = panel.New(5);
    EXPECT_EQ(5u, fresh->uid);
    // The extension has UID 1, so 2 is the lowest free one.
    EXPECT_EQ(2u, old->uid);
    EXPECT_EQ(old, panel.map.GetObjID(2));
    panel.map.ExchangeUIDs(2, 5);
    EXPECT_EQ(5u, old->uid);
    EXPECT_EQ(fresh, panel.map.GetObjID(2));
    DebugCapture messages;
    // No object has UID 4, so both UIDs stay as they are and one message is reported.
    panel.map.ExchangeUIDs(2, 4);
    EXPECT_EQ(2u, fresh->uid);
    EXPECT_EQ(1u, messages.Messages().size());
    panel.map.TransferUID(fresh, old);
    EXPECT_EQ(0u, fresh->uid);
    EXPECT_EQ(old, panel.map.GetObjID(2));
    EXPECT_EQ(0u, panel.map.AddObjectWithID(fresh, 0xFFFFFFFF));  // files may say anything
}

}  // namespace
