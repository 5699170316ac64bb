/*
 * Checks lists of heap objects and the lists of texts that an object can have. Fill numbers new
 * objects in objFlags and appends them, and Order turns these numbers into letters, so that an
 * order can be compared as a word such as "abcd". Functions that may let a list grow take the
 * address of its pointer, which can change with the call. The texts go through CLStrObj, which
 * grows to the position it is given and can be trimmed.
 */
#include "heapobjs/ObjList.h"

#include <gtest/gtest.h>

#include "DebugCapture.h"
#include "Texts.h"
#include "heapobjs/CLStrObj.h"

namespace {

class ObjListTest : public testing::Test {
protected:
    ~ObjListTest() override { DisposeHeapWithData(heap); }
    std::string Order() const {
        std::string order;
        for (int32_t i = 0; i < list->count; i++) order += char('a' + list->At(i)->objFlags);
        return order;
    }
    void Fill(int n) {
        for (int i = 0; i < n; i++) {
            BasicObject* object = NewObject(heap, 0, kBasicObjectClass);
            object->objFlags = uint32_t(i);
            objects.push_back(object);
            ASSERT_EQ(0, ObjListInsert(&list, object, ObjList::kAtEnd));
        }
    }
    // The heap has to be declared before the list, which is created in it.
    ObjectHeap* heap = NewObjHeap(kPrintHeap, 0, 0);
    ObjList* list = NewObjList(heap, 0);
    std::vector<BasicObject*> objects;
};

TEST_F(ObjListTest, InsertsAndRemovesWhereItIsTold) {
    Fill(4);
    EXPECT_EQ("abcd", Order());
    // An object may be in the list twice. Search and Remove both take the last place: without the
    // later a, "abacd" is "abcd" again, not "bacd".
    EXPECT_EQ(0, ObjListInsert(&list, objects[0], 2));
    EXPECT_EQ("abacd", Order());
    EXPECT_EQ(2, ObjListSearch(list, objects[0]));  // the last one
    EXPECT_TRUE(ObjListRemove(list, objects[0]));
    EXPECT_EQ("abcd", Order());
    EXPECT_EQ(objects[3], ObjListDelete(list, ObjList::kAtEnd));
    // Negative positions count from the end: in "abc", -3 is the first element.
    EXPECT_EQ(objects[0], ObjListDelete(list, -3));
    EXPECT_FALSE(ObjListRemove(list, objects[0]));
    EXPECT_EQ("bc", Order());
    EXPECT_EQ(1, ObjListReplace(list, objects[2], objects[0]));
    // After the first call objects[2] is no longer in the list, so there is no place to return.
    EXPECT_EQ(-1, ObjListReplace(list, objects[2], objects[0]));
    EXPECT_EQ("ba", Order());
    ObjListDelete(list, 0);
    ObjListDelete(list, 0);
    EXPECT_EQ(nullptr, ObjListDelete(list, 0));
    // Behind the end of the list, here an empty one, the object is appended.
    EXPECT_EQ(0, ObjListInsert(&list, objects[1], 5));
    EXPECT_EQ("b", Order());
}

TEST_F(ObjListTest, BringsElementsToTheFrontAndTheBack) {
    Fill(4);
    // The front is index 0. The others keep their order, and the result says whether the object
    // had to move.
    EXPECT_TRUE(ObjListBringToFront(list, objects[2]));
    EXPECT_EQ("cabd", Order());
    EXPECT_FALSE(ObjListBringToFront(list, objects[2]));
    EXPECT_TRUE(ObjListSendToBack(list, objects[0]));
    EXPECT_EQ("cbda", Order());
    EXPECT_FALSE(ObjListSendToBack(list, objects[0]));
}

TEST_F(ObjListTest, GrowsAsLongAsItGetsElements) {
    Fill(100);
    ASSERT_EQ(100, list->count);
    for (int i = 0; i < 100; i++) ASSERT_EQ(objects[size_t(i)], list->At(i));
    DebugCapture messages;
    // An index behind the end gives the first element along with a warning, not a null pointer.
    EXPECT_EQ(objects[0], list->At(100));
    EXPECT_TRUE(messages.Has(kDWarn, "Out of bounds TypedObjList access (index: 100, nObj: 100)"));
}

TEST_F(ObjListTest, TextsOfAnObject) {
    CLStrObj* texts = nullptr;
    LongText text("some"), read;
    // The list doesn't exist yet. Setting position 3 creates it with 4 places, of which the first
    // three are empty.
    ASSERT_EQ(0, CLStrObjSetString(heap, &texts, *text, 3));
    EXPECT_EQ(4, CLStrObjCount(texts));
    EXPECT_EQ(0, CLStrObjGetString(texts, 3, read.Var()));
    EXPECT_EQ("some", read.Str());
    // Empty places and positions outside the list are no errors, but they must clear read, which
    // still holds "some".
    for (const int32_t empty : {0, 4, -1}) {
        EXPECT_EQ(0, CLStrObjGetString(texts, empty, read.Var()));
        EXPECT_EQ("", read.Str()) << empty;
    }
    ASSERT_EQ(0, CLStrObjSetString(heap, &texts, nullptr, 5));
    // Trimming removes empty places from the end only: "some" at 3 keeps 4 places. Once that is
    // empty too, the list itself goes and the pointer becomes null.
    CLStrObjTrim(&texts);
    EXPECT_EQ(4, CLStrObjCount(texts));
    ASSERT_EQ(0, CLStrObjSetString(heap, &texts, nullptr, 3));
    CLStrObjTrim(&texts);
    EXPECT_EQ(nullptr, texts);
}

}  // namespace
