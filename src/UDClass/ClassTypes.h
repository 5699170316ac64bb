// What classes a type names, at any depth.
#pragma once
#include <vector>

#include "UDClass/OMUDClass.h"

std::vector<TDOMIdImpPtr> ListClassIds(const TDImpPtr& type);  // each once

// Whether a program can have values of the type now: 1527 when a class is not in memory, 1531 when it is broken.
MgErr TDRContainsUnresolvedForDiagUDClass(const TDImpPtr& type);

// The class of a type of instances; null while it is not in memory, or when the type is another one.
OMUDClassRef FindClassOfType(const TDImpPtr& type);
