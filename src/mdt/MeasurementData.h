// The flavors of measurement data, and how values go from one to the other.
#pragma once
#include "tdcore/TDManagers.h"

MgErr InitMDTClasses();  // at start-up; 2 when memory runs out
void UninitMDTClasses();
IMDTBase* GetMDTClass(int16_t flavor);  // null for a flavor that does not exist
IMDTManagerForTDCore* GetMDTManager();  // what the type core is given

// No source gives the destination its default value. For dynamic data a type outside measurement data is given as its
// negated type code.
MgErr CopyConvertMeasureData(const void* source, void* destination, int16_t sourceFlavor, int16_t destinationFlavor,
                             uint32_t flags);
MgErr CopyConvertDynamicData(const void* source, void* destination, int16_t sourceFlavor, int16_t destinationFlavor,
                             uint32_t flags);
