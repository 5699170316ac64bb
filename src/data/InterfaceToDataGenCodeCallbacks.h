// What compiled code reaches through the routine table alone.
#pragma once
#include "mgcore/MgTypes.h"

class IQXData;

void ReleaseDataInterface(IQXData** slot);  // and empties the slot
MgErr SetInterfaceDataPtr(IQXData* data, void* value);  // shows another value; 1 for an interface with its own
