// What only compiled code calls, beside qxrt/ClassValues.h.
#pragma once
#include "qxrt/ClassValues.h"

MgErr UDClassInstGetParentDefault(UDClassInst* const* value, UDClassInst** parentDefault);  // which is borrowed
// Calls of methods that run in clones take one when they begin, as other calls do: the data space stays as it is.
MgErr UDClassGetDSFromHTable(DataSpace** program, void** clones);
void UDClassDisposeDSHTable(void** clones);
