// The types of the application server's properties and methods have a numbering of their own, which programs store.
// Some of them are built in code, the others stand in the table of fixed types.
#pragma once
#include "tdcore/TDImpPtr.h"

constexpr uint32_t GetCompatibilityTableSize() {
    return 501;
}

// Null, and a report, for a number that has no type.
const TDImpPtr& GetCompatibilityTableTDR(uint32_t index);
