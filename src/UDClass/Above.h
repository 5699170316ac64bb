// What classes need of the panels that show their values, and of the calls that such values are kept for.
#pragma once
#include <vector>

#include "tdcore/TDImpPtr.h"

class VirtualInstrument;

// The panel's objects of these UIDs, or all of it without any, if it is loaded: what they show of classes has changed.
void RedrawClassObjects(VirtualInstrument& vi, const std::vector<int32_t>& uids);
// The values that the loaded panel's controls keep beside those of its program: what new elements of arrays get.
void VisitValuesOfControls(VirtualInstrument& vi, void (*visit)(const TDImpPtr& type, void* data, void* argument),
                           void* argument);

// Values that are kept for later calls of VIs, the first one of each call; the first error, after all of them.
MgErr ForEachRegisteredParams(MgErr (*function)(TDImpPtr& type, void* data, void* argument), void* argument);
