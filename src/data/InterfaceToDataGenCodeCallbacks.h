// Arrays and other data behind interfaces, as compiled code works with them.
#pragma once
#include "InterfaceToData/ArrayInterface.h"

void ReleaseDataInterface(IQXData** slot);  // and empties the slot
MgErr SetInterfaceDataPtr(IQXData* data, void* value);  // shows another value; 1 for an interface with its own

// Of any array interface. GetArraySpecifierCopy answers a block for DSDisposePtr, and so do the lists of sizes; an
// array without elements has none: null. The indices may be missing: then it is the first element's address.
MgErr GetArraySpecifierCopy(IQXArray* array, uint32_t nDims, ArraySpecifier** out);
MgErr GetArrayElementAddress(IQXArray* array, const uint64_t* indices, uint8_t** out);
MgErr GetArrayInterfaceDimSizes(IQXArray* array, uint32_t* nDims, uint64_t** sizes);
MgErr GetArrayInterfaceDimSizes32(IQXArray* array, uint32_t* nDims, int32_t** sizes);

// ArrayResizeTD on the arrays behind two interfaces; like may be null.
MgErr ArrayResize(const TDImpPtr& element, int32_t nDims, IQXArray* array, IQXArray* like);
