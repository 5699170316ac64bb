// Looks for what cannot be right in a type: a diagnostic that runs when the setting "TDSanityChecking" is on.
#pragma once
#include "tdcore/TDImpPtr.h"

enum TDSanityProblem : uint32_t {
    kSanityCount = 0x1,        // a size or count out of range
    kSanityKind = 0x2,         // a kind, class or flag out of range
    kSanityObjectClass = 0x4,  // a number that no object class has
    kSanitySize = 0x80,        // a size that the settings do not allow, or an empty one
    kSanityName = 0x4000,      // a name without text
    kSanityExtData = 0x20000,
    kSanityStructure = 0x100000,  // something is missing, or does not fit the kind of type
};

uint32_t FindTypeProblems(const TDImpPtr& type);  // of it and of all inside
uint32_t TDSanityCheck(const TDImpPtr& type);     // the same; 0 when the check is off
