// What classes a type names, at any depth.
#pragma once
#include <vector>

#include "UDClass/OMUDClass.h"

std::vector<TDOMIdImpPtr> ListClassIds(const TDImpPtr& type);  // each once

// Whether values of the type hold values of the class, maybe in those of others; as far as these are in memory.
bool HoldsValuesOf(const TDImpPtr& type, const LinkIdentity& udClass);

// The class of a type of instances; null while it is not in memory, or when the type is another one.
OMUDClassRef FindClassOfType(const TDImpPtr& type);
