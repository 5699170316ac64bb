// Visits the references to applications, VIs and objects in a value, also in its parts.
#pragma once
#include "tdcore/TDImpPtr.h"

// refnum: the reference in the value, never 0. An error ends the walk. The visitor must not change references in sets,
// or in the keys of maps.
using RefnumVisitor = MgErr (*)(uint32_t* refnum, const TDImpPtr& type, void* argument);

bool TypeHoldsObjRefs(const TDImpPtr& type);  // without such a type no value has to be visited
MgErr VisitAllObjRefs(const TDImpPtr& type, void* value, RefnumVisitor visitor, void* argument);
