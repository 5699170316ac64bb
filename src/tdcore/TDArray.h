// Array types. So far only what others ask of them.
#pragma once
#include "tdcore/TDImpPtr.h"

int32_t ArrayNumDims(const TDImpPtr& array);                 // 0 for what is no array
int32_t ArrayDimSize(const TDImpPtr& array, int32_t index);  // -1 variable; the top bit set: fixed; otherwise the bound
// Makes room for count elements, the new ones with default data. The caller writes the sizes of the dimensions.
MgErr SetArraySizeFromTDPtr(const TDImpPtr& array, UHandle* handle, int32_t count);
TDImpPtr ArrayTypeOfSubArray(const TDImpPtr& subArray);     // null when it cannot be told
