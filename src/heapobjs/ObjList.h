// Lists of objects, which are objects themselves. The first element is the frontmost one. A list contains its elements
// and moves when it grows: functions that add elements get the address of the owner's pointer.
#pragma once
#include "heapobjs/BasicObject.h"

class ObjList : public BasicObject {
public:
    static constexpr int32_t kAtEnd = 0x7FFFFFFF;
    int32_t count;

    BasicObject* At(int32_t index) const {  // null for an empty list; for a wrong index, a report and the first element
        return index >= 0 && index < count ? m_elements[index] : AtOutside(index);
    }
    void SetAt(int32_t index, BasicObject* object);
    int32_t Capacity() const;

    bool SwizzleReference(int32_t index, BasicObject* target) override;
    void RedirectToScratch() override;
    void Invalidate(int32_t mode) override;

private:
    friend MgErr ObjListInsert(ObjList**, BasicObject*, int32_t);
    friend BasicObject* ObjListDelete(ObjList*, int32_t);
    friend bool MoveInList(ObjList*, BasicObject*, bool, const char*);
    BasicObject* AtOutside(int32_t index) const;
    BasicObject* m_elements[1];  // the first one; the others follow
};

class CrossList final : public ObjList {  // a list of objects that belong to others
public:
    void RedirectToScratch() override { BasicObject::RedirectToScratch(); }
    void RemoveReferencesTo(BasicObject*) override {}
    void Invalidate(int32_t) override {}
};

// Makes a list with the given number of null elements. empty: the list is empty, with room for so many.
ObjList* NewObjList(ObjectHeap* heap, int32_t elements, int32_t listClass = kListClass, bool empty = false);
bool IsValidObjList(const ObjList* list);
MgErr ObjListInsert(ObjList** list, BasicObject* element, int32_t index);  // pins the index; kAtEnd appends
// Removes the element at the index, and answers it; null for an empty list.
BasicObject* ObjListDelete(ObjList* list, int32_t index);
// Finds the last index of the element; -1 when it isn't in the list.
int32_t ObjListSearch(const ObjList* list, const BasicObject* element);
bool ObjListRemove(ObjList* list, BasicObject* element);
// Replaces an element, and answers its index; -1 when `old` isn't in the list.
int32_t ObjListReplace(ObjList* list, BasicObject* old, BasicObject* replacement);
bool ObjListBringToFront(ObjList* list, BasicObject* element);  // false when it is in front already
bool ObjListSendToBack(ObjList* list, BasicObject* element);
