// A numbered list of texts as an object of a heap, such as the description of a control. It exists only while it has
// texts, so its functions get the address of the owner's pointer.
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

int32_t CLStrObjCount(const CLStrObj* object);                        // 0 for null, as the functions below
const LStr* CLStrObjStringAt(const CLStrObj* object, int32_t index);  // null for a missing text
// Copies a text. A missing one gives an empty text.
MgErr CLStrObjGetString(const CLStrObj* object, int32_t index, LStrHandle* text);
// Sets a text. Makes the object when it is missing, and empty texts below the index.
MgErr CLStrObjSetString(ObjectHeap* heap, CLStrObj** object, const LStr* text, int32_t index);
void CLStrObjTrim(CLStrObj** object);  // drops the empty texts at the end; disposes of an empty list
