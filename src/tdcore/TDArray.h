// Array types. So far only what others ask of them.
#pragma once
#include "tdcore/TDImpPtr.h"

int32_t ArrayNumDims(const TDImpPtr& array);                // 0 for what is no array
TDImpPtr ArrayTypeOfSubArray(const TDImpPtr& subArray);     // null when it cannot be told
