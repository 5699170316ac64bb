// The references to applications, VIs and objects in a value, wherever in it they stand.
#pragma once
#include "tdcore/TDImpPtr.h"

// refnum: where it stands in the value, never 0. An error ends the walk. In a set or a key of a map it must not change.
using RefnumVisitor = MgErr (*)(uint32_t* refnum, const TDImpPtr& type, void* argument);

bool TypeHoldsObjRefs(const TDImpPtr& type);  // otherwise no value of the type is looked at
MgErr VisitAllObjRefs(const TDImpPtr& type, void* value, RefnumVisitor visitor, void* argument);
