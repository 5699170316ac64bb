// A numbered list of texts as an object of a heap: the description of a control, say. It exists only while it has
// texts, so whoever has one gives the address of the pointer.
#pragma once
#include "heapobjs/BasicObject.h"
#include "qxrt/Strings.h"

class CLStrObj final : public BasicObject {
public:
    LStrArrayHandle strings;  // owned; null for none

    const HeapObjSaveTable& SaveTable() const override;
    SaveLoadErr LoadObjectData(HeapLoad& load, const SLTag& tag, const SaveField& field) override;
    MgErr Dispose(int32_t mode) override;
    MgErr CompleteCopy(BasicObject* source, int32_t mode) override;
    uint32_t Traverse(ObjTraversal& walk) override;
};

int32_t CLStrObjCount(const CLStrObj* object);                                     // 0 for null, as below
const LStr* CLStrObjStringAt(const CLStrObj* object, int32_t index);               // null where there is none
MgErr CLStrObjGetString(const CLStrObj* object, int32_t index, LStrHandle* text);  // empty where there is none
// Makes the object when there is none; texts below the index that are missing are empty.
MgErr CLStrObjSetString(ObjectHeap* heap, CLStrObj** object, const LStr* text, int32_t index);
void CLStrObjTrim(CLStrObj** object);  // drops the empty texts at the end, and with the last text the object
