// The types of sets and maps. So far only what others ask of them.
#pragma once
#include "tdcore/TDImpPtr.h"

// The comparison of the types of two collections' elements: 0 when values may go from one to the other.
uint32_t CmpCollectionEltTD(const TDImpPtr& a, const TDImpPtr& b, uint32_t options);
TDImpPtr MapEntryClusterTD(const TDImpPtr& map);  // the interned cluster of key and value
