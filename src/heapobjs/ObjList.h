// Lists of objects, which are objects themselves. The first element is the frontmost one. A list has its elements in
// itself and moves when it gets more of them: whoever has it gives the address of its pointer.
#pragma once
#include "heapobjs/BasicObject.h"

class ObjList : public BasicObject {
public:
    static constexpr int32_t kAtEnd = 0x7FFFFFFF;
    int32_t count;

    BasicObject* At(int32_t index) const {  // null for an empty list; a report, and the first, outside of it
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
    BasicObject* m_elements[1];  // and more
};

class CrossList final : public ObjList {  // of objects that others have
public:
    void RedirectToScratch() override { BasicObject::RedirectToScratch(); }
    void RemoveReferencesTo(BasicObject*) override {}
    void Invalidate(int32_t) override {}
};

// With so many elements, all null; or room for them when it is to be empty.
ObjList* NewObjList(ObjectHeap* heap, int32_t elements, int32_t listClass = kListClass, bool empty = false);
bool IsValidObjList(const ObjList* list);
MgErr ObjListInsert(ObjList** list, BasicObject* element, int32_t index);  // pinned; kAtEnd appends
BasicObject* ObjListDelete(ObjList* list, int32_t index);                  // what was there; null for an empty list
int32_t ObjListSearch(const ObjList* list, const BasicObject* element);    // the last one; -1 without one
bool ObjListRemove(ObjList* list, BasicObject* element);
int32_t ObjListReplace(ObjList* list, BasicObject* old, BasicObject* replacement);  // where; -1 when it isn't there
bool ObjListBringToFront(ObjList* list, BasicObject* element);                      // false when it is there already
bool ObjListSendToBack(ObjList* list, BasicObject* element);
