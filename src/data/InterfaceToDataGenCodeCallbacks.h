// Arrays and other data behind interfaces, for compiled code.
#pragma once
#include "InterfaceToData/ArrayInterface.h"

void ReleaseDataInterface(IQXData** slot);              // also sets the slot to null
// The interface shows another value; kErrBadArg if it owns its value.
MgErr SetInterfaceDataPtr(IQXData* data, void* value);

// For any array interface. Callers dispose of the answers of GetArraySpecifierCopy, and of the lists of sizes, with
// DSDisposePtr. They are null for an array without elements. indices null: the first element.
MgErr GetArraySpecifierCopy(IQXArray* array, uint32_t nDims, ArraySpecifier** out);
MgErr GetArrayElementAddress(IQXArray* array, const uint64_t* indices, uint8_t** out);
MgErr GetArrayInterfaceDimSizes(IQXArray* array, uint32_t* nDims, uint64_t** sizes);
MgErr GetArrayInterfaceDimSizes32(IQXArray* array, uint32_t* nDims, int32_t** sizes);

// As ArrayResizeTD, for the arrays behind two interfaces. like may be null.
MgErr ArrayResize(const TDImpPtr& element, int32_t nDims, IQXArray* array, IQXArray* like);
