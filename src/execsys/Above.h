// What execution asks of the floors above, which know typed data and the classes that programs define.
#pragma once
#include <vector>

#include "mgcore/MgTypes.h"

class DataSpace;
class TDImpPtr;
class VirtualInstrument;

size_t MemoryOfValue(const TDImpPtr& type, const void* value);  // with all that it owns

// The method that runs for a value of a class, in place of the one that is called; value is the variable. 1393: it has
// none, or its class is not in memory; 42: the class has no such method; 1394 and 1530: none that can run.
MgErr FindDispatchTargetDataSpace(const VirtualInstrument& method, const void* value, DataSpace** target);
std::vector<VirtualInstrument*> ListDispatchTargets(const VirtualInstrument& method);  // all that may run; with itself
