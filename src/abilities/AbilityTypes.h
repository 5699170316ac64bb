// The types that VIs of controls and nodes exchange with the engine: points, menus, terminals, errors.
#pragma once
#include "tdcore/TDImpPtr.h"

// Finds a type by its name: "Boolean", "I32", "U32", "string", "path", "picture", "variant", a record as "Menu Item 2",
// or "entry 80" of the fixed types; "[]" in front makes it an array. Unknown names are reported, and give null. Valid
// until the type manager stops; any thread.
TDImpPtr GetAbilityTDR(const char* name);
