// The types of what nodes and controls made of VIs tell the VIs that make them: points, menus, terminals, errors.
#pragma once
#include "tdcore/TDImpPtr.h"

// By the names that the records have, as "Menu Item 2"; "Boolean", "I32", "U32", "string", "path", "picture" and
// "variant"; "entry 80" of the fixed types; and with "[]" in front an array of any of them. Null, and a report, for
// others. Valid until the type manager stops; any thread.
TDImpPtr GetAbilityTDR(const char* name);
