// What types and typed values ask of the floors above.
#pragma once
#include "tdcore/TDImpPtr.h"

class IMDTManagerForTDCore;

// Of measurement data, see tdcore/TDManagers.h. Null until their flavors are made.
IMDTManagerForTDCore* GetMDTManager();

uint32_t EventTypeItem(uint32_t event);  // of the enumeration that old lists of events are converted to
// With all that the value owns.
void AddSizeOfValue(const void* data, const TDImpPtr& type, uint64_t* blocks, uint64_t* bytes);
// Of classes that programs define: their default isn't zeros. References to such values don't count.
bool HoldsClassInstances(const TDImpPtr& type);
