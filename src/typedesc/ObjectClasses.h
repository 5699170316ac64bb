// The classes of the objects that programs refer to - applications, VIs, controls and others - and how they descend
// from each other. A class has an id, which types store, and a row in the table of classes.
#pragma once
#include <cstdint>

class IQXObjectManagerForTDCore;
class TDImpPtr;

// Finds the row of each class id, by the fixed types. Until then, and after the disposal, no class is known.
void GetObjInfoTableIdx();
void DisposeObjInfoTableIdx();

int32_t QXObjClassTableIndex(
    int32_t classId);  // the row; -1 for an id out of range. Ids without a row have that of Generic
int32_t QXObjClassCount();                    // rows
const char* QXObjClassName(int32_t classId);  // null for an id without a row of its own
const TDImpPtr& QXObjClassType(int32_t row);  // of references to objects of the class
int32_t QXObjClassParent(int32_t row);        // -1 for none
bool QXObjClassIsA(int32_t classId, int32_t ancestorId);
bool QXObjClassIsHeapObject(int32_t classId);  // of what stands on panels and diagrams
int32_t QXObjClassOfHeapClass(int32_t heapClass);  // of most objects of a class of heapobjs/HeapClasses.h; 0 for none
bool QXObjClassHasData(int32_t classId);  // whether references of the class tell the type of the object's data

IQXObjectManagerForTDCore* GetQXObjectManager();
