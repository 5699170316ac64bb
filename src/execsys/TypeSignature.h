// Types as text in the names of generated routines. The compiler writes the same text into compiled code, so it never
// changes: "[1,iL]" is an array of 32-bit integers.
#pragma once
#include <string>

#include "tdcore/TDImpPtr.h"

std::string TypeSignature(const TDImpPtr& type, bool withClassNames = false);

// The routines that compiled code may have for the elements of collections of a type.
enum GeneratedRoutine : int32_t {
    kNewElement,
    kResetElement,
    kDisposeElement,
    kCopyElement,
    kEqualElements,
    kCompareElements,
    kElementIsLess
};
std::string RoutineSignature(GeneratedRoutine routine, const TDImpPtr& element);
