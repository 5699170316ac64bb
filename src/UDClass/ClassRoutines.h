// What only compiled code calls, beside qxrt/ClassValues.h.
#pragma once
#include "qxrt/ClassValues.h"
#include "tdcore/QualifiedName.h"

MgErr UDClassInstGetParentDefault(UDClassInst* const* value, UDClassInst** parentDefault);  // which is borrowed
// Calls of methods that run in clones take one when they begin, as other calls do: the data space stays as it is.
MgErr UDClassGetDSFromHTable(DataSpace** program, void** clones);
void UDClassDisposeDSHTable(void** clones);

// Of the class in a file. An empty name stands for that of the file. On the UI thread.
MgErr LoadDefaultInstance(Path path, const QualifiedName& name, uint64_t context, uint32_t options,
                          UDClassInst** value);
