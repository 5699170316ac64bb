// Connects the core of types with the engine: settings, the managers that it uses, the table of fixed types. Types can
// only be used while this service runs.
#pragma once
#include "tdcore/TDImpPtr.h"

class IServiceObject;
IServiceObject* GetTDComponentService();

// These check all types inside a type, too.
bool TDContainsFloat(const TDImpPtr& type);  // doesn't look into the types that refnums refer to
bool TDContainsStringOrPath(const TDImpPtr& type);
bool TDContainsTagRefnum(const TDImpPtr& type);

// The types of data that panel objects have besides their value. Interned. Null without memory, or for a type without
// numbers.
TDImpPtr MakeArrayAttrClusterTD(const TDImpPtr& element,
                                uint32_t nDims);        // a cluster: three numbers for each dimension, and the element
TDImpPtr MakeRingClusterTD(const TDImpPtr& value);      // a cluster: the items and their values
TDImpPtr MakeMinMaxIncClusterTD(const TDImpPtr& type);  // type: a number, or a cluster that begins with one
TDImpPtr GetMinMaxIncElementTD(const TDImpPtr& type);   // the plain number, as a writable type
