// Finds errors in the structure of types. This diagnostic runs when the setting "TDSanityChecking" is on.
#pragma once
#include "tdcore/TDImpPtr.h"

enum TDSanityProblem : uint32_t {
    kSanityCount = 0x1,        // a size or count out of range
    kSanityKind = 0x2,         // a kind, class or flag out of range
    kSanityObjectClass = 0x4,  // an unknown number of an object class
    kSanitySize = 0x80,        // an empty size, or one that the settings forbid
    kSanityName = 0x4000,      // an empty name
    kSanityExtData = 0x20000,
    kSanityStructure = 0x100000,  // a missing part, or one that doesn't fit the kind of type
};

uint32_t FindTypeProblems(const TDImpPtr& type);  // the problems of the type, and of all types within it
uint32_t TDSanityCheck(const TDImpPtr& type);     // as FindTypeProblems, but 0 when the check is off
