// Routines on arrays for the engine itself, and what their sources share. qxrt/Arrays.h has those for compiled code.
#pragma once
#include "qxrt/Arrays.h"
#include "tdcore/TDImpPtr.h"

class HandleAllocationInterface;

MgErr SetFlatVectorSize(int32_t elementSize, int32_t headerSize, UHandle* array, int32_t count);  // FlatVectorResize
// Every new element gets its default value, also where SetArraySizeFromTDR leaves zeros. The caller stores the sizes.
MgErr SetArraySzAndInflateNewEltTD(const TDImpPtr& element, int32_t nDims, UHandle* array, int64_t count);

// Makes an array ready for elements that a text tells, with these sizes and their product. Old elements are released.
// An array without elements becomes null, unless its sizes are to be kept. Of fixed and bounded arrays the block stays:
// 1 when it has no room, 42 when other sizes belong into it.
MgErr SizeArrayToRead(const TDImpPtr& type, UHandle* array, const int32_t* sizes, size_t count, bool keepSizes);

MgErr TransposeConjugate(UHandle* matrix);  // as TransposeArray, of complex doubles, which become their conjugates

// -1, 0 or 1; with a NaN the difference of the classes of the floating-point values. 0 for what is not a number.
int32_t CompareNumeric(const TDImpPtr& type, const void* a, const void* b);
// False when something has written past the data of a handle in the value. Always true while nobody checks memory.
bool CheckMMGuardBytes(const void* data, const TDImpPtr& type);
bool IsUDClassInstType(const TDImpPtr& type);

// Left from a node that is gone; compiled code may still call them.
void LockFlat(const void*, const void*, const DSTM* types, uint32_t index);
void UnlockUnflat(const void*, const void*, const DSTM* types, uint32_t index);

// For the sources of these routines.
HandleAllocationInterface& ArrayAllocator();  // of blocks that hold flat elements; a setting gives the one with a cache
// The capacity of flat arrays: enough for so many elements, and for some more when they are small.
size_t RoundUpArrayEltNum(size_t count, size_t elementSize);
// Elements of an array with these sizes, which may be null: none. 1 for a negative size, 2 when no block can hold them.
MgErr CountArrayElts(int32_t nDims, const int32_t* sizes, size_t headerSize, size_t elementSize, size_t* count);
void ReleaseElts(const TDImpPtr& element, uint8_t* first, size_t count);  // all that they own
// The first used places hold some older value. On a failure none of them holds anything.
MgErr MakeDefaultElts(const TDImpPtr& element, uint8_t* first, size_t count, size_t used);
// Copies a view's elements, no more than count, to a run of them; counts down and moves on what is told by address.
MgErr CopySubArrayElts(const TDImpPtr& element, int64_t* count, const uint8_t* from, uint8_t** to, int32_t nDims,
                       const SubArrayDim* dims);
bool AnySize(int32_t nDims, const int32_t* sizes);  // whether one is not 0
inline int32_t* ArraySizes(UHandle array) {
    return reinterpret_cast<int32_t*>(*array);
}
