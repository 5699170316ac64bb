// What classes a type names, at any depth.
#pragma once
#include <vector>

#include "UDClass/OMUDClass.h"

std::vector<TDOMIdImpPtr> ListClassIds(const TDImpPtr& type);  // each once

// Whether values of the type hold values of the class, maybe in those of others; as far as these are in memory.
bool HoldsValuesOf(const TDImpPtr& type, const LinkIdentity& udClass);

// Whether a program can have values of the type now: 1527 when a class is not in memory, 1531 when it is broken.
MgErr TDRContainsUnresolvedForDiagUDClass(const TDImpPtr& type);

// The class of a type of instances; null while it is not in memory, or when the type is another one.
OMUDClassRef FindClassOfType(const TDImpPtr& type);
