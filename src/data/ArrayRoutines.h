// Array routines for the engine itself, and helpers that their sources share. qxrt/Arrays.h has those for compiled
// code.
#pragma once
#include "qxrt/Arrays.h"
#include "tdcore/TDImpPtr.h"

class HandleAllocationInterface;

MgErr SetFlatVectorSize(int32_t elementSize, int32_t headerSize, UHandle* array, int32_t count);  // as FlatVectorResize
// Resizes an array. Every new element gets its default value, even where SetArraySizeFromTDR leaves zeros. The caller
// stores the sizes.
MgErr SetArraySzAndInflateNewEltTD(const TDImpPtr& element, int32_t nDims, UHandle* array, int64_t count);

// Prepares an array for elements that are read from a text. sizes: those of the dimensions; count: their product. Old
// elements are released. An array without elements becomes null, unless keepSizes is true. Arrays of fixed and bounded
// size keep their block: kErrBadArg when it is too small, kErrGeneric when its sizes differ.
MgErr SizeArrayToRead(const TDImpPtr& type, UHandle* array, const int32_t* sizes, size_t count, bool keepSizes);

MgErr TransposeConjugate(UHandle* matrix);  // as TransposeArray, for complex doubles, which become their conjugates

// Answers -1, 0 or 1; with a NaN the difference between the classes of the two floating-point values. 0 for types other
// than numbers.
int32_t CompareNumeric(const TDImpPtr& type, const void* a, const void* b);
// False when something has written beyond the data of a handle in the value. Always true while memory isn't checked.
bool CheckMMGuardBytes(const void* data, const TDImpPtr& type);
bool IsUDClassInstType(const TDImpPtr& type);

// Remains of a node that no longer exists. Compiled code may still call them.
void LockFlat(const void*, const void*, const DSTM* types, uint32_t index);
void UnlockUnflat(const void*, const void*, const DSTM* types, uint32_t index);

// Helpers for the sources of these routines.
HandleAllocationInterface& ArrayAllocator();  // for blocks of flat elements; a setting selects the one with a cache
// The capacity of a flat array for so many elements. Small arrays get some spare room.
size_t RoundUpArrayEltNum(size_t count, size_t elementSize);
// Counts the elements of an array with these sizes; 0 if sizes is null. kErrBadArg for a negative size, kErrNoMemory
// when no block can be so large.
MgErr CountArrayElts(int32_t nDims, const int32_t* sizes, size_t headerSize, size_t elementSize, size_t* count);
void ReleaseElts(const TDImpPtr& element, uint8_t* first, size_t count);  // releases everything that these elements own
// Gives elements their default values. The first `used` places have old values. After a failure none of the places has
// a value.
MgErr MakeDefaultElts(const TDImpPtr& element, uint8_t* first, size_t count, size_t used);
// Copies up to *count elements of a view, one behind the other. Reduces *count, and moves *to behind the copies.
MgErr CopySubArrayElts(const TDImpPtr& element, int64_t* count, const uint8_t* from, uint8_t** to, int32_t nDims,
                       const SubArrayDim* dims);
bool AnySize(int32_t nDims, const int32_t* sizes);  // true when one of them isn't 0
inline int32_t* ArraySizes(UHandle array) {
    return reinterpret_cast<int32_t*>(*array);
}
