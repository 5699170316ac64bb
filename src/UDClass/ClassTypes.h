// Finds the classes that a type names, at any depth.
#pragma once
#include <vector>

#include "UDClass/OMUDClass.h"

std::vector<TDOMIdImpPtr> ListClassIds(const TDImpPtr& type);  // each class once

// Whether values of the type contain values of the class, also within the data of other classes in memory.
bool HoldsValuesOf(const TDImpPtr& type, const LinkIdentity& udClass);

// Null for any other type, and while the class isn't in memory.
OMUDClassRef FindClassOfType(const TDImpPtr& type);
