// The types in the properties and methods of the application server have numbers of their own, which programs store.
// Some of these types are built in code, the others are in the table of fixed types.
#pragma once
#include "tdcore/TDImpPtr.h"

constexpr uint32_t GetCompatibilityTableSize() {
    return 501;
}

// Null for a number without a type, which is reported.
const TDImpPtr& GetCompatibilityTableTDR(uint32_t index);
