// Wires the type core to the engine: settings, the managers that it asks, the table of fixed types. Types can be used
// as long as this service runs.
#pragma once
#include "tdcore/TDImpPtr.h"

class IServiceObject;
IServiceObject* GetTDComponentService();

// Questions about all that is inside a type.
bool TDContainsFloat(const TDImpPtr& type);  // not looking at what refnums refer to
bool TDContainsStringOrPath(const TDImpPtr& type);
bool TDContainsTagRefnum(const TDImpPtr& type);

// What panel objects keep beside their value, interned. Null when memory runs out, or for a type without numbers.
TDImpPtr MakeArrayAttrClusterTD(const TDImpPtr& element,
                                uint32_t nDims);        // three numbers for each dimension, the element
TDImpPtr MakeRingClusterTD(const TDImpPtr& value);      // the items and their values
TDImpPtr MakeMinMaxIncClusterTD(const TDImpPtr& type);  // of a number, or a cluster that begins with one
TDImpPtr GetMinMaxIncElementTD(const TDImpPtr& type);   // writable: the plain number
