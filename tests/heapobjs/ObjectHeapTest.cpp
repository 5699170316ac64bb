/*
 * Exercises the heap that holds panel objects: looking up classes, making, growing and disposing
 * of objects, watching them, nesting heaps, scratch numbers and copying a whole heap. The fixture
 * gives each test a fresh heap, and All() lists its objects as BroadcastCall() visits them, so
 * that order and leftovers can be compared directly. Several tests keep pointers to things already
 * disposed of on purpose, to see that lookups and watchers tell them from living ones.
 */
#include "heapobjs/ObjectHeap.h"

#include <gtest/gtest.h>

#include "DebugCapture.h"
#include "Texts.h"
#include "heapobjs/CLStrObj.h"
#include "heapobjs/OHExtension.h"
#include "heapobjs/ObjList.h"
#include "heapobjs/ObjWatcher.h"

namespace {

class ObjHeapTest : public testing::Test {
protected:
    // A test may have disposed of the heap itself, so it is checked before it is disposed of here.
    ~ObjHeapTest() override {
        if (IsValidObjHeap(heap)) DisposeHeapWithData(heap);
    }
    BasicObject* New(int32_t classId = kBasicObjectClass) { return NewObject(heap, 0, classId); }
    std::vector<BasicObject*> All() {
        std::vector<BasicObject*> all;
        BroadcastCall(heap, [&](BasicObject* object) { all.push_back(object); });
        return all;
    }
    // Made without an extension class, so All() finds just the objects that a test has made.
    ObjectHeap* heap = NewObjHeap(kPrintHeap, 0, 4);
};

TEST(HeapClassesTest, ClassesAreKindsOfTheirAncestors) {
    EXPECT_TRUE(ClassIdIsKindOf(kCrossListClass, kListClass));
    EXPECT_TRUE(ClassIdIsKindOf(kCrossListClass, kListClass));  // the second time from the cache
    EXPECT_FALSE(ClassIdIsKindOf(kListClass, kCrossListClass));
    EXPECT_TRUE(ClassIdIsKindOf(2, 2));  // even without a class
    EXPECT_TRUE(ClassIdIsKindOf(9999, 9999));
    EXPECT_FALSE(ObjIsKindOf(nullptr, kBasicObjectClass));
    EXPECT_EQ(kCrossListClass, HeapClassByName(ShortText("CrossList"))->id);
    // Names must match in case.
    EXPECT_EQ(nullptr, HeapClassByName(ShortText("Crosslist")));
    EXPECT_EQ(nullptr, HeapClassById(-1));
    // Ids run from 0 to kHeapClasses - 1; one past either end gives null instead of reading
    // outside the table.
    EXPECT_EQ(nullptr, HeapClassById(kHeapClasses));
}

TEST_F(ObjHeapTest, ObjectsAreInTheOrderOfTheirMakingAndTheirRoomIsUsedAgain) {
    BasicObject *a = New(), *b = New(), *c = New();
    EXPECT_EQ((std::vector{a, b, c}), All());
    EXPECT_EQ(kBasicObjectClass, ObjClassId(b));
    EXPECT_TRUE(IsHeapObject(b));
    DisposeObject(b);
    EXPECT_FALSE(IsHeapObject(b));
    EXPECT_EQ((std::vector{a, c}), All());
    BasicObject* d = New();
    // The new object gets the address of the disposed one but comes last in the order, so the
    // order follows the making and not the addresses.
    EXPECT_EQ(b, d);
    EXPECT_EQ(0u, d->objFlags);
    EXPECT_EQ((std::vector{a, c, d}), All());
    // Each object is disposed of during its own visit, so the walk must not depend on it to reach
    // the next.
    BroadcastCall(heap, [](BasicObject* object) { DisposeObject(object); });
    EXPECT_TRUE(All().empty());
}

// The next one of its size lies where it was, and has its id, too.
TEST_F(ObjHeapTest, AnotherObjectInItsPlaceIsNotTheOneThatWasWatched) {
    BasicObject* const object = New();
    const ObjWatcher watcher(object), other(New());
    EXPECT_TRUE(watcher);
    DisposeObject(object);
    // Same address, different object: a watcher that compared addresses alone would still hold
    // here.
    EXPECT_EQ(object, New());
    EXPECT_FALSE(watcher);
    EXPECT_TRUE(other);
    DisposeHeapWithData(heap);
    // Disposing of the heap ends the watch on objects that were never disposed of singly.
    EXPECT_FALSE(other);
}

TEST_F(ObjHeapTest, AnObjectGrowsInItsPlaceOfTheOrder) {
    BasicObject *first = New(), *object = New(), *last = New();
    object->objFlags = 77;
    BasicObject* const before = object;
    // The pointer is passed by address because growing can move the object. A size of 8 leaves it
    // in place, 5000 doesn't.
    EXPECT_EQ(0, SetObjSize(heap, &object, 8));
    EXPECT_EQ(before, object);
    EXPECT_EQ(0, SetObjSize(heap, &object, 5000));
    EXPECT_NE(before, object);
    EXPECT_EQ(77u, object->objFlags);
    EXPECT_EQ(5000u, ObjSize(object));
    // The object has moved, yet it still comes between its neighbours.
    EXPECT_EQ((std::vector{first, object, last}), All());
}

TEST_F(ObjHeapTest, RefusesWhatCannotBeMade) {
    DebugCapture messages;
    EXPECT_EQ(nullptr, NewObject(heap, 0, 0));
    EXPECT_EQ(nullptr, NewObject(heap, 0, 2));
    EXPECT_EQ(nullptr, NewObject(heap, 0, 100000));
    EXPECT_EQ(nullptr, NewObjectByClassName(heap, ShortText("no such class")));
    EXPECT_EQ(nullptr, ObjToObj(heap, nullptr));
    // A size of 1 is too small for a list, so the object is made with the size of its class and a
    // warning is given, instead of being refused.
    BasicObject* object = NewObject(heap, 1, kListClass);
    EXPECT_TRUE(messages.Has(kDWarnInternal, "Under-allocation of List object requested: 1 < 48"));
    EXPECT_EQ(sizeof(ObjList), ObjSize(object));
    // The refused calls above have left nothing behind in the heap.
    EXPECT_TRUE(All() == std::vector{object});
}

TEST_F(ObjHeapTest, HeapsAreKnownWhileTheyLive) {
    ObjectHeap *a = NewObjHeap(kPanelHeap, kExtensionClass, 4), *b = NewObjHeap(kPanelHeap, kExtensionClass, 4);
    // Asking for several heaps in turn, twice over, shows that an answer remembered for one isn't
    // given for another.
    for (int i = 0; i < 2; i++) {
        EXPECT_TRUE(IsValidObjHeap(a));
        EXPECT_TRUE(IsValidObjHeap(b));
        EXPECT_TRUE(IsValidObjHeap(heap));
    }
    EXPECT_FALSE(IsValidObjHeap(nullptr));
    HeapWatcher onA, onB, onNone;
    InitHeapWatcher(&onA, a, 5);
    InitHeapWatcher(&onB, b, 6);
    InitHeapWatcher(&onNone, nullptr, 0);
    EXPECT_EQ(0, HeapSetParentHeapAndObjID(b, a, 3));  // a panel within another one
    {
        DebugCapture messages;
        // Since b already lies within a, this would close a circle, and a walk up to the top heap
        // would never end. It is refused with 1, as is a heap within itself.
        EXPECT_EQ(1, HeapSetParentHeapAndObjID(a, b, 3)) << "which it can't show itself";
        EXPECT_EQ(1, HeapSetParentHeapAndObjID(a, a, 3));
    }
    EXPECT_EQ(a, HeapGetTop(b));

    DebugCapture messages;
    DisposeHeapWithData(a);
    EXPECT_TRUE(messages.Has(kDWarn, "DisposeObjHeap: conditions that caused CAR #279915 have appeared"));
    // With its parent gone, b is its own top and keeps no pointer to the disposed heap.
    EXPECT_EQ(b, HeapGetTop(b));
    EXPECT_FALSE(IsValidObjHeap(a));
    EXPECT_EQ(nullptr, HeapWatcherGetHeap(&onA));
    EXPECT_EQ(b, HeapWatcherGetHeap(&onB));
    EXPECT_EQ(nullptr, HeapWatcherGetHeap(&onNone));
    // Releasing has to work for a watcher whose heap is gone and for one that never had any.
    for (HeapWatcher* watcher : {&onA, &onB, &onNone}) ReleaseHeapWatcher(watcher);
    // The pointer is stale, so it has to be looked up among the known heaps before anything is
    // read through it.
    DisposeObjHeap(a);
    EXPECT_TRUE(messages.Has(kDWarnInternal, "DisposeObjHeap: unknown heap"));
    DisposeHeapWithData(b);
}

TEST_F(ObjHeapTest, EveryReservationHasScratchOfItsOwn) {
    BasicObject* object = New();
    // True means a new set of scratch numbers. Asking again for the same reason gives false and
    // keeps the numbers, but it counts, so it takes two releases at the end.
    EXPECT_TRUE(ReserveScratch(heap, 1));
    SetObjScratchNumber(object, 11);
    EXPECT_FALSE(ReserveScratch(heap, 1));  // the same one
    EXPECT_EQ(11u, ObjScratchNumber(object));
    BasicObject* later;
    {
        AutoReserveScratch second(heap, 2);
        // Reservation 2 starts from 0, while the 11 is kept beneath it and returns once 2 has been
        // released.
        EXPECT_EQ(0u, ObjScratchNumber(object));
        SetObjScratchNumber(object, 22);
        AutoReserveScratch third(heap, 3);
        EXPECT_EQ(3u, CurrentScratchReason(heap));
        later = New();
        SetObjScratchNumber(later, 33);
        BasicObject* grown = later;
        EXPECT_EQ(0, SetObjSize(heap, &grown, 200));  // which keeps its scratch
        later = grown;
        EXPECT_EQ(33u, ObjScratchNumber(later));
        third.Release();
        EXPECT_EQ(22u, ObjScratchNumber(object));
        // The object was made during reservation 3, so the one before knows no number for it and
        // gives 0.
        EXPECT_EQ(0u, ObjScratchNumber(later));
        DebugCapture messages;
        // This one is still holding reservation 2, and a scope can hold only one at a time.
        second.Reserve(4);
        EXPECT_TRUE(messages.Has(kDWarn, "Multiple reserves invalid"));
    }
    EXPECT_EQ(11u, ObjScratchNumber(object));
    EXPECT_EQ(0u, ObjScratchNumber(later));
    // The first release merely undoes the second ReserveScratch(heap, 1) and so gives false; the
    // next one ends the reservation.
    EXPECT_FALSE(ReleaseScratch(heap, 1));
    EXPECT_TRUE(ReleaseScratch(heap, 1));
    EXPECT_EQ(0u, CurrentScratchReason(heap));
}

TEST_F(ObjHeapTest, ACopyOfAHeapHasItsOwnObjects) {
    ObjectHeap* panel = NewObjHeap(kPanelHeap, kExtensionClass, 4);
    OHExtension* extension = HeapExtension(panel);
    ObjList* list = NewObjList(panel, 0);
    CLStrObj* texts = nullptr;
    ASSERT_EQ(0, CLStrObjSetString(panel, &texts, *LongText("help"), 1));
    ASSERT_EQ(0, ObjListInsert(&list, texts, 0));
    texts->owner = list;
    extension->root = list;
    extension->excluded = NewObjList(panel, 0);
    BasicObject* alone = NewObject(panel, 0, kBasicObjectClass);
    ASSERT_EQ(0, ObjListInsert(&extension->excluded, alone, 0));

    ObjectHeap* copy = nullptr;
    {
        // The panel must have its scratch reserved for cloning before the call. The copy comes
        // back with a reservation of its own, which is released here.
        AutoReserveScratch scratch(panel, kCloneScratch);
        ASSERT_EQ(0, CloneObjHeap(panel, &copy));
        EXPECT_TRUE(ReleaseScratch(copy, kCloneScratch));
    }
    OHExtension* copied = HeapExtension(copy);
    ASSERT_NE(nullptr, copied);
    EXPECT_NE(extension->volatileFields, copied->volatileFields);
    auto* copiedList = static_cast<ObjList*>(copied->root);
    ASSERT_NE(list, copiedList);
    EXPECT_EQ(copy, copiedList->heap);
    auto* copiedTexts = static_cast<CLStrObj*>(copiedList->At(0));
    EXPECT_EQ(copiedList, copiedTexts->owner);
    // The original goes first, so the text read below must belong to the copy and not be shared.
    DisposeHeapWithData(panel);
    LongText text;
    EXPECT_EQ(0, CLStrObjGetString(copiedTexts, 1, text.Var()));
    EXPECT_EQ("help", text.Str());
    int objects = 0;
    BroadcastCall(copy, [&](BasicObject*) { objects++; });
    // The two lists, the texts and the lone object already make four in the original, not counting
    // its extension. So not all that hangs from excluded is taken over.
    EXPECT_EQ(3, objects);
    DisposeHeapWithData(copy);
}

}  // namespace
